// What the handlers of this path talk to: one operation of the input program on its way to IR.
//
//     // Base e by way of base 2.
//     void TranslateExponentNatural(Vec4Operation& op)
//     {
//         op.Fetch(1);
//         const uint32_t exponent = op.SourceTemporary(0);
//         op.Intermediate(IROpcode::Vec4Multiply, exponent).Src(op.Source(0)).Src(kLog2OfE);
//         op.Compute(IROpcode::Vec4Exp2).Src(exponent);
//         op.Store();
//     }
//
// A handler returns nothing: the builder keeps the first failure, and that ends the compile.
//
// The verbs speak of values, never of channels, so that they hold for both paths. A value is what a register
// of the input program holds. Here that is one register with four components, and a verb is one instruction.
// On the scalar path it is a register for each component, and two of them where 32 channels run as halves: a
// verb repeats its instruction for every component that is written and for each half, and a step hands the
// sources out to all of them. What differs between the paths is thus the opcode and what mixes components
// (sums of products, swizzled intermediates).
//
//     Fetch         values of the program into temporaries, so that a result never overwrites a source
//     Compute       a result: the program's write mask, saturation and predicate
//     Intermediate  a value on the way there: all components, no predicate
//     Compare       a flag for every component
//     Select        a choice by such a flag
//     Store         temporaries into the program's registers, after everything has been read
#pragma once

#include "il_instruction.h"
#include "ir/opcodes.h"
#include "translate/ir_building.h"
#include "translate/operation_row.h"
#include "translate/register_index.h"

namespace OXA {

class CVec4TranslationContext;
class CVec4Translator;
class IStageServices;
struct STranslationSetup;
struct Vec4Operation;

using Vec4Handler = void(Vec4Operation& op);

using Vec4Row = OperationRow<Vec4Operation>;

struct Vec4Operation
{
    Vec4Operation(CVec4Translator& translator, CIRBuilder& ir, const CShaderInstruction& il,
                  const Vec4Row& row);
    // For steps of the stage itself, which belong to no instruction of the program.
    Vec4Operation(CVec4Translator& translator, CIRBuilder& ir);

    CVec4Translator& translator;
    CIRBuilder& ir;
    const CShaderInstruction& il;
    const Vec4Row& row;
    // The translator's.
    const STranslationSetup& setup;
    CVec4TranslationContext& context;
    IStageServices& stage;

    // --- Registers to compute in. Where 16 channels are executed a value takes two, which lie side by side.
    uint32_t RegistersPerValue() const;
    uint32_t SourceTemporary(uint32_t source) const;
    uint32_t ResultTemporary(uint32_t destination = 0) const;
    uint32_t Flag(uint32_t index = 0) const; // 0 has the program's predicate
    // Indices on their way to an operand.
    uint32_t AddressRegister(uint32_t index) const;
    // The same two registers, free between the last operand that is fetched and the first that is stored.
    uint32_t Scratch(uint32_t index) const { return AddressRegister(index); }

    // A value of its own, which holds nothing yet.
    uint32_t NewValue() const;

    // --- Sources
    uint32_t SourceCount() const;
    // How nearly every handler begins: fetches the first sources, prepares destination 0 when a channel of it
    // keeps its value, and loads the predicate into flag 0. Names the components that the operation reads
    // beside those that it writes.
    void Fetch(uint32_t sources, uint8_t components = 0);
    // The same for steps that write nothing of the program's but one result, with the last instruction that
    // reads a source. Temporaries then stay where they are, and such a result goes there at once.
    void FetchFor(IROpcode, uint32_t sources, uint8_t components = 0);
    // One source into its temporary. The mask matters for immediates only.
    void FetchSource(uint32_t source, uint8_t mask = kAllComponents);
    // A source that has been fetched, read as the program reads it.
    IRValue Source(uint32_t source) const;
    // The same for an opcode that may know no modifiers: a move then applies them first. Ask once for a
    // source, and before you create the instruction that reads it.
    IRValue SourceFor(IROpcode opcode, uint32_t source);

    // --- Instructions. The caller adds the sources.
    // The one that makes the result, in the temporary of destination 0.
    CIRStep Compute(IROpcode opcode, IRDataType type = IRDataType::None);
    // The same into another register.
    CIRStep ComputeInto(const IRTarget& target, IROpcode opcode);
    CIRStep Intermediate(IROpcode opcode, uint32_t reg, IRDataType type = IRDataType::None);
    // None of the program's wishes: neither its predicate nor its precision.
    CIRStep Op(IROpcode opcode, const SIRArguments& arguments = {}) { return ir.Op(opcode, arguments); }
    // Whether the comparison holds. None means not equal.
    CIRStep Compare(IROpcode opcode, ILComparison comparison, const IRValue& a, const IRValue& b,
                    uint32_t flag = 0);
    // `a` where the flag is set, else `b`.
    CIRStep Select(const IRTarget& target, const IRValue& a, const IRValue& b, uint32_t flag);
    // The program asks for something that does not exist here: the compile fails.
    void Refuse() { ir.Refuse(); }

    // --- Branches, which an object takes with all its components.
    static constexpr bool kIsVec4 = true;
    CIRStep Branch(IROpcode opcode);
    // A comparison for a branch. It goes into flag 0, as LoadSourcePredicate does; Tested is what the branch
    // reads. Ask for it before you create the branch.
    void Test(IROpcode opcode, ILComparison comparison, const IRValue& a, const IRValue& b)
    {
        Compare(opcode, comparison, a, b);
    }
    IRValue Tested(uint8_t swizzle) const { return {Flag(), swizzle}; }
    // Of a source that has been fetched.
    IRValue Component(uint32_t source, uint32_t number) const { return Source(source).Channel(number); }
    // For steps that take one value for all objects: that of the first enabled one. The others have none.
    IRValue ComponentForAll(uint32_t source, uint32_t number, bool mayDiffer);

    // Steps that hand a flag on. A flag register here has all components; where it has one, the body runs for
    // each of them.
    template <class Body>
    void ForEach(Body body)
    {
        body();
    }

    // The same for flags of 64-bit values.
    template <class Body>
    void ForEachWide(Body body)
    {
        body();
    }

    // --- 64-bit values. One lies in components x and y, one in z and w, and they are computed there.
    IRValue Join(const IRValue& value) { return value; }
    uint32_t JoinedFor(uint32_t value) const { return value; }
    void Split(uint32_t, uint32_t) {}

    // Sources always have all components here.
    template <class Body>
    void WithComponents(uint8_t, Body body)
    {
        body();
    }

    // --- Results
    // The old value of a destination into its temporary, for the channels that nobody will write.
    void PrepareDestination(uint32_t destination = 0);
    // The same for an operation that reads it.
    void LoadDestination() { PrepareDestination(); }
    void Store(uint32_t destination = 0);
    void KeepResult() {} // it always stays
    // Some instructions don't run under the predicate. Where there is one, their result goes into a register
    // of its own, and StoreFrom lets through what the predicate says.
    IRTarget UnpredicatedResult(IRDataType type) const;
    void StoreFrom(const IRTarget& result);

    // --- Two results, each with its own mask, in the temporaries of destinations 0 and 1. Programs may ask
    // for one of them.
    bool IsWanted(uint32_t destination) const;
    void FetchPair(uint32_t sources);
    // Reads an index before results are stored, for all who ask for it afterwards.
    void KeepIndex(const RegisterIndex& index);
    IRTarget PairTarget(uint32_t destination) const;
    void StorePair();

    // --- The program's predicate, or the one that a source names, into a flag register.
    void LoadPredicate();
    // What the register holds before an instruction changes some of it.
    void LoadOldPredicate(uint32_t flag = 0);
    void LoadSourcePredicate(uint32_t source);
    // The predicate is made from a mask for each component.
    void StorePredicate(const IRValue& masks);

    // --- Some operations take a value as one run of registers. Nothing to do where it is one register.
    void JoinParts(uint32_t reg);
    void SplitParts(uint32_t reg);

    KeptIndices keptIndices;

private:
    uint32_t sourcesInPlace_ = 0; // that are read where the program has them, by bit
    bool resultIsInPlace_ = false;
};

} // namespace OXA
