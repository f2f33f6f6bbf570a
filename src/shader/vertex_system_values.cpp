// The hardware of FamC and later can put vertex and instance IDs into any channel of an input. Those that
// have a register to themselves move into a free channel of another one, so that fewer registers are fetched.
#include "device/compiler.h"
#include "il/instruction_fields.h"
#include "shader/vertex_shader.h"

#include <bit>

namespace OXA {
namespace {

uint32_t Bits(SHADER_MASK mask) { return static_cast<uint32_t>(mask); }
SHADER_MASK MaskFrom(uint32_t bits) { return static_cast<SHADER_MASK>(bits); }

bool IsSystemValue(SHADER_USAGE usage)
{
    return usage == SHADER_USAGE::VertexID || usage == SHADER_USAGE::InstanceID;
}

struct InputChannel
{
    uint32_t reg;
    uint32_t channel;
};

// False for a register that holds nothing but vertex and instance IDs, and for one with an empty
// mask.
bool HasOtherValues(const CShaderInputDecl& inputs, uint32_t reg)
{
    for (uint32_t i = 0; i < kChannelCount; ++i) {
        const auto channel = static_cast<SHADER_CHANNEL>(i);
        if (Contains(inputs.GetMask(reg), channel) && !IsSystemValue(inputs.GetUsage(reg, channel)))
            return true;
    }
    return false;
}

// Searches from the lowest register up, so that an ID goes into a gap of a register that is
// fetched anyway, and a new register is opened only when there is none.
InputChannel FindFreeChannel(const CShaderInputDecl& inputs)
{
    constexpr uint32_t kAllChannels = 0xF;
    const uint32_t last = inputs.GetMaxNumber();
    for (uint32_t reg = 0; reg <= last; ++reg) {
        const uint32_t channels = inputs.IsDeclared(reg) ? Bits(inputs.GetMask(reg)) : 0;
        // Undeclared and full registers are skipped. A register with IDs alone counts only if it
        // is the last, which lets the second ID join the first one in a register that was just
        // opened. The lowest clear bit is the free channel: mask 0b0011 gives channel 2, and
        // 0b0101 gives channel 1.
        if (channels != 0 && channels != kAllChannels && (reg == last || HasOtherValues(inputs, reg)))
            return {reg, static_cast<uint32_t>(std::countr_one(channels))};
    }
    return {last + 1, 0};
}

// Hands each source token that reads an input to the visitor, which may change it in place. A
// failed unpacking or a missing instruction ends the walk with an error, and tokens visited before
// that keep their changes.
template <class Visit>
ErrorCode ForEachInput(CShaderInstructionList& program, const Visit& visit)
{
    const ErrorCode status = program.Unpack();
    for (uint32_t i = 0; Ok(status) && i < program.GetInstructionCount(); ++i) {
        CShaderInstruction* instruction = program.GetInstruction(i);
        if (!instruction)
            return Refused();
        // They may choose other registers, too.
        ForEachRegister(*instruction, [&]<class Token>(Token& token, int32_t) {
            // The lambda is built for every token type, but only source tokens have what the
            // visitors use.
            if constexpr (std::is_same_v<Token, SShaderSourceRegisterToken>)
                if (token.kind == ILRegister::Input)
                    visit(token);
        });
    }
    return status;
}

// One of the two IDs: where it was, and where it is.
struct SystemValue
{
    SystemValue(SSystemValueInput& now, SHADER_USAGE usage) : now(now), old(now), usage(usage) {}

    // Refers to the program's own entry, so a write here changes what the rest of the compile
    // sees. The copy below stays as it was, because sources must still be matched against the
    // former place after the move.
    SSystemValueInput& now;
    const SSystemValueInput old;
    const SHADER_USAGE usage;
    bool moves = false;

    bool IsIn(uint32_t reg) const { return old.isDeclared && old.reg == reg; }
    bool IsReadBy(const SShaderSourceRegisterToken& source) const
    {
        // Collects the channels that the four selectors name, whether the instruction uses each of
        // them or not: a swizzle of xyxx gives 0b0011.
        uint32_t selected = 0;
        for (uint32_t channel = 0; channel < kChannelCount; ++channel)
            selected |= 1u << source.Selector(channel);
        return IsIn(source.number) && (selected & Bits(old.channels)) != 0;
    }
};

class SystemValueMover
{
public:
    explicit SystemValueMover(SShaderILState& program) : program_(program), inputs_(*program.inputs) {}

    ErrorCode Run()
    {
        // Stays Success without a walk through the program when the IDs don't share a register.
        ErrorCode status = ErrorCode::Success;
        const bool areSeparate = !values_[0].IsIn(values_[1].old.reg) || AreReadSeparately(status);
        Choose(areSeparate);
        // Nothing has been changed up to here, so a failed walk or a shader with nothing to move
        // keeps its declarations.
        if (!Ok(status) || (!values_[0].moves && !values_[1].moves))
            return status;
        // The new places must be known before the sources can be pointed at them.
        Move();
        return RewriteSources();
    }

private:
    // Both may share a register. An instruction that reads them as one vector needs them there.
    bool AreReadSeparately(ErrorCode& status)
    {
        // One source that touches both IDs is enough to keep both where they are. With the IDs in
        // x and y of one register, xyxx blocks the move, while xxxx and yyyy in separate sources
        // don't.
        bool areSeparate = true;
        status = ForEachInput(*program_.mainProgram, [&](const SShaderSourceRegisterToken& source) {
            areSeparate &= !values_[0].IsReadBy(source) || !values_[1].IsReadBy(source);
        });
        return areSeparate;
    }

    // The inputs behind all others, where nothing else is.
    void Choose(bool areSeparate)
    {
        // The highest declared register that holds neither ID. With other inputs in 0 to 2, IDs in
        // 3 and 4 may move, but an ID in 1 stays, since register 2 behind it is needed anyway.
        uint32_t lastOther = 0;
        for (uint32_t reg = 0; reg <= inputs_.GetMaxNumber(); ++reg)
            if (inputs_.IsDeclared(reg) && !values_[0].IsIn(reg) && !values_[1].IsIn(reg))
                lastOther = reg;
        // Only an ID in a single channel moves, since one channel is all it gets. The register can
        // equal lastOther only when no other register is declared and both are 0.
        for (SystemValue& value : values_)
            value.moves = value.old.isDeclared && std::has_single_bit(Bits(value.old.channels)) &&
                          areSeparate && value.old.reg >= lastOther &&
                          !HasOtherValues(inputs_, value.old.reg);
    }

    void Move()
    {
        // Both IDs leave their registers before either gets a new place. Otherwise the first could
        // settle in a register that is kept only by the second, which is about to leave it.
        for (const SystemValue& value : values_) {
            if (!value.moves)
                continue;
            // When both share a register, the first round leaves the other's channel and the
            // second round leaves nothing: 0b0011 becomes 0b0010, then 0, and only then is the
            // register undeclared.
            const uint32_t left = Bits(inputs_.GetMask(value.old.reg)) & ~Bits(value.old.channels);
            inputs_.SetMask(value.old.reg, SHADER_MASK::None); // masks only grow, unless they start over
            inputs_.SetMask(value.old.reg, MaskFrom(left));
            if (left == 0)
                inputs_.UnDeclare(value.old.reg);
        }
        for (const SystemValue& value : values_) {
            if (!value.moves)
                continue;
            // Looked up anew for each ID, because declaring the first one takes a channel. If it
            // opened a new register in channel 0, the second finds channel 1 there.
            const InputChannel place = FindFreeChannel(inputs_);
            // DescribeVertex later reports this register to the client.
            value.now = {true, place.reg, MaskFrom(1u << place.channel)};
            program_.DeclareInput(place.reg, value.usage, value.now.channels);
        }
    }

    ErrorCode RewriteSources()
    {
        return ForEachInput(*program_.mainProgram, [&](SShaderSourceRegisterToken& source) {
            for (const SystemValue& value : values_) {
                if (!value.moves || !value.IsReadBy(source))
                    continue;
                source.number = value.now.reg;
                // All four selectors name the new channel, so the source gives the ID in whichever
                // channel the instruction reads. Mask 0b0100 gives channel 2.
                source.swizzle = SShaderSwizzle::Replicate(std::countr_zero(Bits(value.now.channels)));
                // A rewritten source must not be tested again, as its new place can be the old one
                // of the other ID. If the instance ID moves from register 2 to channel 0 of
                // register 1, where the vertex ID was, a second test would turn it into the vertex
                // ID.
                return;
            }
        });
    }

    SShaderILState& program_;
    CShaderInputDecl& inputs_;
    SystemValue values_[2] = {{program_.instanceId, SHADER_USAGE::InstanceID},
                              {program_.vertexId, SHADER_USAGE::VertexID}};
};

} // namespace

// Does nothing, and succeeds, for other clients and for generations before FamC. PrepareStage
// calls it ahead of the common preparation, which then sees the final registers.
ErrorCode CVertexShader::RelocateSystemValues()
{
    const bool isDirect3D = compiler->client == COMPILER_CLIENT_TYPE::Direct3D10 ||
                            compiler->client == COMPILER_CLIENT_TYPE::Direct3D12;
    const bool isWanted = isDirect3D && GenerationOf(compiler->platform) >= Generation::FamC;
    return isWanted ? SystemValueMover(*program).Run() : ErrorCode::Success;
}

} // namespace OXA
