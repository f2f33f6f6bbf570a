// Runs the native code of a vec4 instruction and compares every component of its results:
//
//     Vec4Harness harness(RenderCoreFamily::FamA);
//     auto add = harness.Create(IROpcode::Vec4Add, 8);
//     add->Destination(0).writeMask = 0b0101;
//     harness.ExpectResult(*add, 0, [](const Vec4Component& at) { return at.Source(0) + at.Source(1); });
//
// Register layouts, swizzles, modifiers, write masks and predicates are those of the instruction.
#pragma once

#include "shared/emit_harness.h"

namespace OXA::TestTools {

// One component of one vertex, as an operation sees it.
struct Vec4Component
{
    std::array<std::array<uint32_t, 4>, 4> sources{}; // swizzled and modified
    uint32_t component = 0;
    bool flag = false; // of the first extra source, if there is one

    template <class T = uint32_t>
    T Source(uint32_t source, uint32_t otherComponent) const
    {
        return std::bit_cast<T>(sources[source][otherComponent]);
    }
    template <class T = uint32_t>
    T Source(uint32_t source) const
    {
        return Source<T>(source, component);
    }
};

using Vec4Meaning = std::function<uint32_t(const Vec4Component&)>;

// The same function for every component, of sources with the types of its parameters.
template <class Result, class... Sources>
Vec4Meaning Each(Result (*function)(Sources...))
{
    return [function](const Vec4Component& at) {
        return [&]<size_t... kIndex>(std::index_sequence<kIndex...>)
        {
            return std::bit_cast<uint32_t>(function(at.Source<Sources>(kIndex)...));
        }
        (std::index_sequence_for<Sources...>());
    };
}

inline Vec4Meaning Dot(uint32_t components, bool isHomogeneous = false)
{
    return [=](const Vec4Component& at) {
        double sum = isHomogeneous ? at.Source<float>(1, 3) : 0;
        for (uint32_t c = 0; c < components; ++c)
            sum += double{at.Source<float>(0, c)} * at.Source<float>(1, c);
        return std::bit_cast<uint32_t>(static_cast<float>(sum));
    };
}

// 0 for equal bits, 1 for neighbours.
int64_t FloatsApart(uint32_t a, uint32_t b);

class Vec4Harness : public EmitHarness
{
public:
    using EmitHarness::EmitHarness;

    // Chooses everything about the operands that the instruction permits, and the layout of registers.
    // Empty when the generation has no such instruction.
    RefPtr<CIRInstruction> CreateRandom(IROpcode opcode, bool allowsNegation = true);
    uint32_t Next() { return static_cast<uint32_t>(choices_()) >> 8; }
    bool Chance() { return Next() & 1; }
    static bool ReadsFloats(const CIRInstruction& ir);

    // A component of an operand, as the register holds it.
    uint32_t Component(const Registers& state, const SIROperand& operand, uint32_t vertex,
                       uint32_t component) const;
    // What an instruction under the given flag source would let through.
    static bool Passes(const CIRInstruction& ir, const Registers& state, uint32_t vertex, uint32_t component);
    // As the instruction reads them from `registers`.
    Vec4Component Read(const CIRInstruction& ir, uint32_t vertex, uint32_t component) const;

    // Written components are as `meaning` says, or for floats at most `steps` neighbours away; the
    // others are as before.
    void ExpectResult(const CIRInstruction& ir, const Registers& after, uint32_t destination,
                      const Vec4Meaning& meaning, uint32_t steps = 0) const;
    void ExpectResult(CIRInstruction& ir, uint32_t destination, const Vec4Meaning& meaning,
                      uint32_t steps = 0)
    {
        ExpectResult(ir, Run(ir), destination, meaning, steps);
    }

private:
    uint8_t Swizzle() { return Chance() ? ReplicateSwizzle(Next()) : static_cast<uint8_t>(Next()); }

    std::mt19937 choices_;
};

} // namespace OXA::TestTools
