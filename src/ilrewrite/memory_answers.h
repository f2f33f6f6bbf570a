// Which loops of a pixel shader may wait for what memory answers.
#pragma once

#include "il/nesting.h"
#include "ilrewrite/value_webs.h"
#include "support/bit_set.h"

namespace OXA {

class CPixelShader;

// Memory doesn't answer pixels without an effect, and what they store doesn't arrive. What nobody writes is
// the same for all.
bool AsksMemory(const CShaderInstruction& il, const CPixelShader& shader);

// Follows answers through the program to the loops whose rounds they steer: pixels without one may never
// leave these. All other loops end by themselves, and neighbours that left them early would have other values
// than the program says. In doubt, a loop waits.
class CMemoryAnswers
{
public:
    explicit CMemoryAnswers(const CPixelShader& shader) : shader_(shader) {}

    // The first question takes walks over the whole program.
    bool MaySteer(const CShaderInstruction& loop);
    ErrorCode Status() const { return status_; }

private:
    // What may follow from an answer.
    enum class Place : uint32_t
    {
        Web,
        Component, // of a temporary, for reads that have no web
        Kind,      // of other registers
        Construct, // its rounds, or whether it runs
    };
    struct Construct
    {
        uint32_t number;
        bool follows;
        ILConstruct kind = ILConstruct::None;
        const CShaderInstruction* begin = nullptr;
    };

    static uint32_t BitOf(Place place, uint32_t number) { return 4 * number + static_cast<uint32_t>(place); }
    bool Follows(Place place, uint32_t number) const { return following_.Test(BitOf(place, number)); }
    void Note(Place place, uint32_t number);

    void Find();
    void Walk(SShaderILState& program);
    void Visit(const CShaderInstruction& il);
    bool HoldsAnswer(const SShaderSourceRegisterToken& token) const;
    bool ReadsAnswer(const CShaderInstruction& il) const;
    void Steer(const CShaderInstruction& il, bool follows);
    void Open(const CShaderInstruction& il, ILConstruct kind, bool follows);
    void Close();
    uint32_t FindLeft(ILOpcode opcode) const;
    void Leave(uint32_t construct);
    void Discard();

    const CPixelShader& shader_;
    CValueWebs webs_;
    CDynamicBitSet following_;
    Array<const CShaderInstruction*> steered_; // loops, by address
    Array<Construct> open_;
    uint32_t instruction_ = 0, constructs_ = 0;
    bool isFound_ = false;
    bool isNew_ = false; // something in this walk
    bool steersAll_ = false;
    ErrorCode status_ = ErrorCode::Success;
};

} // namespace OXA
