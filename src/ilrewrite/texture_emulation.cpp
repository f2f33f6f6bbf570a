#include "ilrewrite/texture_emulation.h"

#include "il/opcode_table.h"
#include "ilrewrite/functions.h"
#include "input_records.h"

#include <optional>

namespace OXA {
namespace {

constexpr uint32_t kOne = 0x3F800000; // as a float

// Where the channels of a texture's sample come from.
struct Selectors
{
    enum Constant : uint32_t
    {
        Zero = 4,
        One = 5,
    };

    uint32_t channels[kChannelCount];

    static bool IsConstant(uint32_t selector) { return selector >= Zero; }
    static uint32_t ValueOf(uint32_t selector) { return selector == One ? kOne : 0; }
    bool IsIdentity() const
    {
        for (uint32_t c = 0; c < kChannelCount; ++c)
            if (channels[c] != c)
                return false;
        return true;
    }
};

bool IsGather(ILOpcode opcode)
{
    return opcode == ILOpcode::Gather || opcode == ILOpcode::GatherOffset ||
           opcode == ILOpcode::GatherCompare || opcode == ILOpcode::GatherOffsetCompare;
}

bool ReadsTexels(const SShaderOpcodeToken& header)
{
    return OpcodeUsesSampler(header) || header.opcode == ILOpcode::LoadTexel ||
           header.opcode == ILOpcode::LoadMultisample || header.opcode == ILOpcode::LoadMultisampleExtended;
}

class TextureEmulation
{
public:
    TextureEmulation(SShaderILState& program, const SCompilerInputStateOpenGL& state,
                     CShaderInstructionList& rewritten)
        : program_(program), state_(state), old_(*program.mainProgram), emit_(rewritten, program.version)
    {
    }

    ErrorCode Run()
    {
        for (uint32_t i = 0; i < old_.GetInstructionCount() && emit_; ++i) {
            const CShaderInstruction& instruction = *old_.GetInstruction(i);
            const std::optional<Selectors> selectors = FindSelectors(instruction);
            emit_.InPlaceOf(instruction);
            if (!selectors)
                emit_.Move(old_, i);
            else if (IsGather(instruction.GetHeader().opcode))
                Gather(i, *selectors);
            else
                Sample(i, *selectors);
        }
        return emit_.Status();
    }

private:
    // Empty for instructions that stay as they are.
    std::optional<Selectors> FindSelectors(const CShaderInstruction& instruction) const
    {
        constexpr uint32_t kIsOn = 1u << 12;
        const SShaderOpcodeToken& header = instruction.GetHeader();
        const uint32_t texture = instruction.GetSourceRegister(GetOpcodeResourceSourceIndex(header)).number;
        if (!ReadsTexels(header) || texture >= SCompilerInputStateOpenGL::kTextures)
            return {};
        const uint32_t swizzle = state_.textureSwizzles[texture];
        const Selectors selectors = {{swizzle & 7, swizzle >> 3 & 7, swizzle >> 6 & 7, swizzle >> 9 & 7}};
        return (swizzle & kIsOn) && !selectors.IsIdentity() ? std::optional(selectors) : std::nullopt;
    }

    // The four texels are of one channel: the swizzle says which, and leaves their order alone.
    void Gather(uint32_t index, const Selectors& selectors)
    {
        CShaderInstruction& gather = *old_.GetInstruction(index);
        const SShaderOpcodeToken& header = gather.GetHeader();
        SShaderSourceRegisterToken& sampler = gather.GetSourceRegister(GetOpcodeSamplerSourceIndex(header));
        const bool compares = InfoOf(header).Has(ILOpcodeInfo::ComparesTexels);
        const uint32_t selector = selectors.channels[compares ? 0 : sampler.Selector(0)];
        if (Selectors::IsConstant(selector)) {
            emit_.Op(ILOpcode::Move)
                .DstOf(gather)
                .Src(ILImmediate(Selectors::ValueOf(selector)))
                .PredicateOf(gather);
            return;
        }
        if (!compares)
            sampler.swizzle = SShaderSwizzle::Replicate(selector);
        emit_.Move(old_, index);
    }

    // The texture's own channels go into a temporary, and from there to where the program wants them.
    void Sample(uint32_t index, const Selectors& selectors)
    {
        CShaderInstruction& sample = *old_.GetInstruction(index);
        CShaderInstruction wanted;
        wanted.CopyDestination(sample, 0, 0);
        SShaderSourceRegisterToken& texture =
            sample.GetSourceRegister(GetOpcodeResourceSourceIndex(sample.GetHeader()));
        uint32_t sampled = 0; // channels of the texture
        uint32_t moved = 0;   // channels of the destination
        uint32_t swizzle = 0;
        uint32_t constants[kChannelCount];
        for (uint32_t c = 0; c < kChannelCount; ++c) {
            const uint32_t selector = selectors.channels[texture.Selector(c)];
            const bool isConstant = Selectors::IsConstant(selector);
            sampled |= isConstant ? 0 : 1u << selector;
            moved |= isConstant ? 0 : 1u << c;
            swizzle |= (isConstant ? c : selector) << 2 * c;
            constants[c] = Selectors::ValueOf(selector);
        }

        if (!sample_)
            sample_ = DeclareNewTemporary(program_);
        sample.SetDestinationRegister(0, {ILRegister::Temporary, *sample_, sampled});
        texture.swizzle = SShaderSwizzle::XYZW;
        emit_.Move(old_, index);

        const SShaderWriteMask written = wanted.GetDestinationRegister(0).WriteMask();
        if (written & moved)
            emit_.Op(ILOpcode::Move)
                .DstOf(wanted, written & moved)
                .Src({ILRegister::Temporary, *sample_, swizzle})
                .PredicateOf(sample);
        if (written & ~moved)
            emit_.Op(ILOpcode::Move)
                .DstOf(wanted, written & ~moved)
                .Src(ILImmediate(constants[0], constants[1], constants[2], constants[3]))
                .PredicateOf(sample);
    }

    SShaderILState& program_;
    const SCompilerInputStateOpenGL& state_;
    CShaderInstructionList& old_;
    CILEmitter emit_;
    std::optional<uint32_t> sample_; // the temporary that takes samples before they are swizzled
};

} // namespace

ErrorCode EmulateTextures(SShaderILState& program, const SCompilerInputStateOpenGL& state)
{
    RefPtr<CShaderInstructionList> rewritten = CShaderInstructionList::Create(program.version);
    if (!rewritten)
        return ErrorCode::OutOfMemory;
    const ErrorCode status = TextureEmulation(program, state, *rewritten).Run();
    program.mainProgram = std::move(rewritten);
    return status;
}

} // namespace OXA
