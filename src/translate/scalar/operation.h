// What the handlers of the scalar path talk to: one operation of the input program on its way to IR. The
// verbs are those of Vec4Operation, whose header tells what they mean, so that most handlers serve both
// paths.
//
// A value is a register for each component here, and another set of them where 32 channels run as two halves.
// It is named by the first of these: a step repeats its instruction for every component that the program
// writes and for each half, and picks the registers by the swizzles and write masks of its operands.
//
//     op.Compute(IROpcode::Vec4Add).Src(a).Src(b);   // ScalarAdd, up to eight times
//
// Opcodes of the vec4 path mean their twins.
#pragma once

#include "il_instruction.h"
#include "translate/ir_building.h"
#include "translate/operation_row.h"
#include "translate/register_index.h"

#include <array>
#include <optional>
#include <utility>

namespace OXA {

class CScalarTranslationContext;
class CScalarTranslator;
class IStageServices;
struct STranslationSetup;
struct ScalarOperation;

using ScalarRow = OperationRow<ScalarOperation>;

// An instruction for each component and half. It is made when the statement ends.
class ScalarStep
{
public:
    ScalarStep(ScalarStep&& other) : ScalarStep(std::as_const(other)) { other.isHandedOn_ = true; }
    ScalarStep& operator=(const ScalarStep&) = delete;
    ~ScalarStep();

    ScalarStep& Dst(const IRTarget& target);
    ScalarStep& Src(const IRValue& value);
    ScalarStep& ExtraDst(const IRTarget& flag);
    ScalarStep& ExtraSrc(const IRValue& flag);
    ScalarStep& Predicate(const IRValue& flag, bool inverse = false);
    ScalarStep& Precise(bool precise)
    {
        precise_ = precise;
        return *this;
    }
    ScalarStep& NoMask()
    {
        noMask_ = true;
        return *this;
    }
    ScalarStep& Condition(ILComparison comparison)
    {
        comparison_ = comparison;
        return *this;
    }

private:
    friend ScalarOperation;
    ScalarStep(const ScalarStep&) = default;
    ScalarStep(ScalarOperation& op, IROpcode opcode, const SIRArguments& arguments)
        : op_(op), opcode_(opcode), arguments_(arguments)
    {
    }
    template <class Body>
    void ForEachComponent(Body body) const;
    void Make(uint32_t component, uint32_t value, uint32_t half);
    void MakeFirst(uint32_t component, uint32_t value, uint32_t half);
    uint32_t RegisterWritten(uint32_t destination, uint32_t component, uint32_t value, uint32_t half) const;
    IRValue ValueRead(uint32_t source, uint32_t value, uint32_t half) const;
    uint32_t FlagRead(uint32_t component, uint32_t half) const;

    static constexpr uint32_t kMost = 9;
    ScalarOperation& op_;
    const IROpcode opcode_;
    SIRArguments arguments_;
    IRTarget destinations_[4] = {0, 0, 0, 0};
    IRValue sources_[kMost] = {0, 0, 0, 0, 0, 0, 0, 0, 0};
    uint8_t destinationCount_ = 0;
    uint8_t sourceCount_ = 0;
    std::optional<uint32_t> flagWritten_;
    std::optional<uint32_t> flagRead_;
    bool readsPredicate_ = false; // the program's, which has a flag for each component
    bool predicateInverse_ = false;
    bool precise_ = false;
    bool noMask_ = false;
    bool isHandedOn_ = false;
    std::optional<ILComparison> comparison_;
    CIRInstruction* first_ = nullptr; // that the step made
};

using ScalarHandler = void(ScalarOperation& op);

struct ScalarOperation
{
    ScalarOperation(CScalarTranslator& translator, CIRBuilder& ir, const CShaderInstruction& il,
                    const ScalarRow& row);
    // For steps of the stage itself, which belong to no instruction of the program.
    ScalarOperation(CScalarTranslator& translator, CIRBuilder& ir);

    CScalarTranslator& translator;
    CIRBuilder& ir;
    const CShaderInstruction& il;
    const ScalarRow& row;
    // The translator's.
    const STranslationSetup& setup;
    CScalarTranslationContext& context;
    IStageServices& stage;

    // --- Values to compute in
    uint32_t SourceTemporary(uint32_t source) const;
    // Where sources lie that the program has in no register. Nothing else goes there: a swizzle may still
    // read a component when those before it have been computed.
    uint32_t FetchedSource(uint32_t source) const;
    uint32_t ResultTemporary(uint32_t destination = 0) const;
    uint32_t Scratch(uint32_t index) const;
    uint32_t NewValue() const;
    uint32_t Flag(uint32_t index = 0) const { return index; } // a flag register for each component and half
    // The same for the predicate register of the program.
    static constexpr uint32_t kProgramPredicate = ~0u;

    // --- Sources
    uint32_t HalfCount() const;
    uint32_t SourceCount() const;
    void Fetch(uint32_t sources, uint8_t components = 0);
    // The same for steps that compute with the opcode or the like. Constants stay where they are, for most
    // instructions can read them there.
    void FetchFor(IROpcode opcode, uint32_t sources, uint8_t components = 0);
    void FetchSource(uint32_t source) { FetchSource(source, components_); }
    void FetchSource(uint32_t source, uint8_t mask);
    // What those of the mask read, by the source's swizzle.
    uint8_t ComponentsRead(uint32_t source, uint8_t mask) const;
    IRValue Source(uint32_t source) const;
    IRValue SourceFor(IROpcode opcode, uint32_t source);

    // --- Instructions
    ScalarStep Compute(IROpcode opcode, IRDataType type = IRDataType::None);
    ScalarStep ComputeInto(const IRTarget& target, IROpcode opcode);
    ScalarStep Intermediate(IROpcode opcode, uint32_t reg, IRDataType type = IRDataType::None);
    ScalarStep Op(IROpcode opcode, const SIRArguments& arguments = {}) { return {*this, opcode, arguments}; }
    ScalarStep Compare(IROpcode opcode, ILComparison comparison, const IRValue& a, const IRValue& b,
                       uint32_t flag = 0);
    // The same, with a mask for every component.
    ScalarStep CompareInto(const IRTarget& mask, IROpcode opcode, ILComparison comparison, const IRValue& a,
                           const IRValue& b, uint32_t flag = 0);
    ScalarStep Select(const IRTarget& target, const IRValue& a, const IRValue& b, uint32_t flag);
    void Refuse() { ir.Refuse(); }

    // --- Single instructions, whose operands are registers and not values.
    CIRStep One(IROpcode opcode, uint32_t half, const SIRArguments& arguments = {});
    // Calls the body with each component of a mask and each half.
    template <class Body>
    void ForEachRegister(uint8_t components, Body body)
    {
        for (uint32_t half = 0; half < HalfCount(); ++half)
            for (uint32_t component = 0; component < 4; ++component)
                if (components >> component & 1)
                    body(component, half);
    }
    uint32_t RegisterOf(uint32_t value, uint32_t component, uint32_t half) const;
    uint8_t ChannelGroup(uint32_t half) const;
    // For messages that serve eight of sixteen channels: a register for each eight, and back.
    std::array<uint32_t, 2> SplitEighths(uint32_t reg, uint8_t group);
    void JoinEighths(uint32_t into, const std::array<uint32_t, 2>& eighths, uint8_t group);

    // --- 64-bit values. They are computed in joined form, where each is a register.
    IRValue Join(const IRValue& value);
    uint32_t JoinedFor(uint32_t value) const;
    void Split(uint32_t joined, uint32_t into);

    // --- Branches, which all channels of the thread take together.
    static constexpr bool kIsVec4 = false;
    CIRStep Branch(IROpcode opcode);
    void Test(IROpcode opcode, ILComparison comparison, const IRValue& a, const IRValue& b);
    IRValue Tested(uint8_t);
    IRValue Component(uint32_t source, uint32_t number) const;
    // For steps that take one value for all channels: that of the first enabled one, where they may differ.
    IRValue ComponentForAll(uint32_t source, uint32_t number, bool mayDiffer);
    void LoadSourcePredicate(uint32_t source);
    // Into a register of the program, where its predicate lets it.
    ScalarStep MoveIfPassed(const IRTarget& target);

    // Steps that hand a flag on stand in one body: there are few flag registers, so it runs for one component
    // and half after the other.
    template <class Body>
    void ForEach(Body body)
    {
        const uint8_t components = components_;
        for (uint32_t half = 0; half < HalfCount(); ++half)
            for (uint32_t component = 0; component < 4; ++component) {
                if (!(components >> component & 1))
                    continue;
                components_ = static_cast<uint8_t>(1 << component);
                onlyHalf_ = half;
                body();
            }
        components_ = components;
        onlyHalf_.reset();
    }

    // The same for flags of 64-bit values.
    template <class Body>
    void ForEachWide(Body body)
    {
        const uint8_t components = components_;
        for (uint32_t half = 0; half < HalfCount(); ++half)
            for (const uint8_t value : {0b0011, 0b1100}) {
                components_ = components & value;
                onlyHalf_ = half;
                if (components_ != 0)
                    body();
            }
        components_ = components;
        onlyHalf_.reset();
    }

    // --- Results. Nothing needs its old value here: a channel that is not written is not stored.
    void PrepareDestination(uint32_t = 0) {}
    void LoadDestination();
    // What computed the result may then write the register itself, so that nobody finds the result any more,
    // unless the handler said before that it still reads it.
    void Store(uint32_t destination = 0);
    void KeepResult() { keepsResult_ = true; }
    bool KeepsResult() const { return keepsResult_; }
    IRTarget UnpredicatedResult(IRDataType type) const;
    void StoreFrom(const IRTarget&) { Store(); }
    // What comparisons compute: a mask for each component. It may also go to the program's predicate
    // register.
    void StoreMasks();
    void StorePredicate(const IRValue& masks);

    bool IsWanted(uint32_t destination) const;
    void FetchPair(uint32_t sources);
    IRTarget PairTarget(uint32_t destination) const;
    void StorePair() { StoreResults(2); }
    // Each in its own temporary. Of two for one component, the last one stays.
    void StoreResults(uint32_t count);
    void KeepIndex(const RegisterIndex& index);
    KeptIndices keptIndices;

    // What other lanes read must be there, whatever branch this one has taken.
    template <class Body>
    void ForAllLanes(Body body)
    {
        const bool before = std::exchange(ir.noMask, true);
        body();
        ir.noMask = before;
    }

    // For what brings the sources.
    template <class Body>
    void ForLanesRead(Body body)
    {
        ReadsWaitingLanes() ? ForAllLanes(body) : body();
    }
    bool ReadsWaitingLanes() const;

    // For sources, whose components are not those of the result.
    template <class Body>
    void WithComponents(uint8_t components, Body body)
    {
        const uint8_t before = std::exchange(components_, components);
        body();
        components_ = before;
    }

    // The flag that the program's predicate has for a component.
    uint32_t PredicateFlag(uint32_t component, uint32_t half) const;

private:
    friend ScalarStep;
    uint32_t FlagRegister(uint32_t flag, uint32_t component, uint32_t half) const;

    uint8_t components_; // that steps without a mask compute
    std::optional<uint32_t> onlyHalf_;
    bool keepsResult_ = false;
    IRValue sources_[8] = {0, 0, 0, 0, 0, 0, 0, 0}; // values that were fetched
};

} // namespace OXA
