// How instructions come into being: everyone asks CreateInstruction, which finds the class of the opcode's
// kind in kinds.cpp.
//
// To add an opcode: its row in ir/opcodes says the kind, the properties, the types and the number of sources.
// Operands other than one result and its sources are a row of the kind's layout table, the native code one of
// its emission table, the value of constant sources one of its folding table.
//
// To add a kind: its class derives from CIRInstruction or CIRMessage, has a constructor (home, opcode, width,
// arguments), an Initialize that lays out the operands, and Emit; then a row in kinds.cpp. What holds for the
// whole kind is a row of KindTraits (ir/opcode_traits.cpp), what depends on fields an override.
#pragma once

#include "ir/instruction.h"

#include <concepts>

namespace OXA {

struct MemoryAccess;
struct RenderTargetAccess;
struct SProfilingSetup;
struct SScalarStageAccess;
struct Sampling;
struct SurfaceAccess;

// What an instruction needs to know beside its opcode and width to lay out its operands and to set
// its fields. A kind reads what concerns it and ignores the rest; write .name = value at the call.
struct SIRArguments
{
    uint32_t registers = 1;      // that one value takes at the instruction's width
    bool predicated = false;     // runs under a flag: the first extra source
    uint32_t sources = 0;        // of an opcode that takes any number: the values a phi joins
    bool writesRegister = false; // of a compare: results go to a register, too, not only to the flag

    uint32_t blockRegisters = 1;          // that a spill, a fill or a block copy moves
    IRDataType data = IRDataType::Bits32; // that a spill, a fill or a block transfer moves

    uint32_t parts = 2;           // of a register join or split, each of `registers`
    uint32_t arrayRegisters = 0;  // of a register array or an address table
    bool usesBindingTable = true; // a memory message; otherwise one source more names the memory
    bool dynamicIndex = false;    // a memory message whose last source adds to the binding-table index

    bool dividesOne = false; // a 64-bit quotient: fewer steps will do

    const SProfilingSetup* profiling = nullptr;       // the instruction keeps a copy
    const SurfaceAccess* surface = nullptr;           // likewise
    const MemoryAccess* memory = nullptr;             // likewise
    const RenderTargetAccess* renderTarget = nullptr; // likewise
    const Sampling* sampling = nullptr;               // likewise
    const SScalarStageAccess* stage = nullptr;        // likewise
};

// Empty when memory ran out, or when the kind has no such opcode on this generation.
using IRCreateFunction = RefPtr<CIRInstruction>(const SIRHome& home, IROpcode opcode, uint32_t width,
                                                const SIRArguments& arguments);

IRCreateFunction CreateInstruction;

// Null for a kind without a class: creating its instructions fails.
IRCreateFunction* FactoryOf(IRKind kind);

// The create function of a kind with one class: that class has a constructor (home, opcode, width,
// arguments) and an Initialize(arguments) that lays out the operands.
template <std::derived_from<CIRInstruction> T>
RefPtr<CIRInstruction> NewInstruction(const SIRHome& home, IROpcode opcode, uint32_t width,
                                      const SIRArguments& arguments)
{
    return Initialized(MakePooled<T>(home.pool, home, opcode, width, arguments), arguments);
}

// The create function of a kind whose operations on 64-bit values have a class of their own.
template <class Narrow, class Wide>
RefPtr<CIRInstruction> NewForData(const SIRHome& home, IROpcode opcode, uint32_t width,
                                  const SIRArguments& arguments)
{
    return TraitsOf(opcode).Has(IRTrait::WideData) ? NewInstruction<Wide>(home, opcode, width, arguments)
                                                   : NewInstruction<Narrow>(home, opcode, width, arguments);
}

// Stands for the class of a kind on a generation that lacks it.
struct NoClass
{
};

// The create function of a kind with one class a generation, in their order.
template <class A, class B, class C, class D>
RefPtr<CIRInstruction> NewForGeneration(const SIRHome& home, IROpcode opcode, uint32_t width,
                                        const SIRArguments& arguments)
{
    const auto create = [&]<class T>(T*) -> RefPtr<CIRInstruction> {
        if constexpr (std::is_same_v<T, NoClass>)
            return {};
        else
            return NewInstruction<T>(home, opcode, width, arguments);
    };
    switch (home.generation) {
    case Generation::FamA:
        return create(static_cast<A*>(nullptr));
    case Generation::FamB:
        return create(static_cast<B*>(nullptr));
    case Generation::FamC:
        return create(static_cast<C*>(nullptr));
    case Generation::FamD:
        return create(static_cast<D*>(nullptr));
    case Generation::Unknown:
        break;
    }
    return {};
}

} // namespace OXA
