// What the instructions of a program use. Translators, compile drivers and output records read it.
#include "device/compiler.h"
#include "il/instruction_fields.h"
#include "shader/shader.h"

namespace OXA {
namespace {

class UsageRecorder
{
public:
    UsageRecorder(const CShader& shader, const CShaderInstruction& instruction)
        : shader_(shader), program_(*shader.program), use_(program_.use), instruction_(instruction),
          header_(instruction.GetHeader())
    {
    }

    void Record()
    {
        RecordOperation();
        if (OpcodeUsesSampler(header_))
            RecordSampling();
        for (uint32_t s = 0, count = ILInstructionFields::NumSources(instruction_); s < count; ++s)
            RecordSource(s);
        for (uint32_t d = 0, count = GetOpcodeNumDestinations(header_); d < count; ++d)
            RecordDestination(d);
        RecordSampleAtomics();
    }

private:
    bool Has(Workaround workaround) const
    {
        return shader_.compiler && shader_.compiler->flags.Has(workaround);
    }

    void RecordOperation()
    {
        using enum ILOpcode;
        const ILOpcode opcode = header_.opcode;
        use_.usesPrecision |= instruction_.UsesPrecision();
        use_.usesNarrowData |= OpcodeUsesNarrowData(header_);
        use_.usesPredicates |= header_.hasPredicate;
        use_.hasFlowControl |= IsFlowControl(opcode) && opcode != Return;
        use_.hasCalls |= opcode == Call || opcode == CallConditional || opcode == Kind5FunctionCall;
        use_.writesBuffers |= WritesMemory(opcode) && !NamesGroup();

        if (InfoOf(opcode).Has(ILOpcodeInfo::ComputesDoubles)) {
            use_.usesDoubles = true;
            use_.needsDoubleExpansion |= InfoOf(opcode).Has(ILOpcodeInfo::ExpandsDoubles);
            OXA_FLOAT_DENORM_MODE& mode =
                program_.denormModes[static_cast<uint32_t>(OXA_FLOAT_PRECISION::Double)];
            if (mode == OXA_FLOAT_DENORM_MODE::Undeclared)
                mode = OXA_FLOAT_DENORM_MODE::Keep;
        }
    }

    // Whether it works on the memory of the thread group, and so on no other.
    bool NamesGroup() const
    {
        bool found = false;
        for (uint32_t d = 0; d < instruction_.GetNumDestinations(); ++d)
            found |= instruction_.GetDestinationRegister(d).kind == ILRegister::SharedMemory;
        for (uint32_t s = 0; s < instruction_.GetNumSources(); ++s)
            found |= instruction_.GetSourceRegister(s).kind == ILRegister::SharedMemory;
        return found;
    }

    void RecordSampling()
    {
        const SShaderSourceRegisterToken& resource =
            instruction_.GetSourceRegister(GetOpcodeResourceSourceIndex(header_));
        const SShaderSourceRegisterToken& sampler =
            instruction_.GetSourceRegister(GetOpcodeSamplerSourceIndex(header_));
        use_.samplers |= 1u << sampler.number % 32;
        if (sampler.number >= 32)
            return;

        // The sampler's first selector names the channel that is gathered.
        constexpr uint32_t kGreen = 1;
        if (Has(Workaround::ReportsSampledResources) && IsGather(header_.opcode) &&
            sampler.Selector(0) == kGreen)
            AddResource(use_.gatheredFromGreen, resource, *program_.resources);
        if (Has(Workaround::ReportsResourceUse) && OpcodeComparesTexels(header_))
            AddResource(use_.compared, resource, *program_.resources);
    }

    // One that is chosen at run time may be any.
    static void AddResource(SResourceSet& set, const SShaderSourceRegisterToken& resource,
                            const CShaderDecl& declared)
    {
        if (!resource.hasIndirect) {
            set.Add(resource.number);
            return;
        }
        for (uint32_t number = 0; number < SResourceSet::kResources; ++number)
            if (declared.IsDeclared(number))
                set.Add(number);
    }

    void RecordSource(uint32_t s)
    {
        const SShaderSourceRegisterToken& source = instruction_.GetSourceRegister(s);
        const bool isIndexed = source.hasIndirect || source.hasAccess;
        const bool hasOffset =
            source.hasIndirectOffset ||
            (source.hasAccess && instruction_.GetSourceAccessRegister(s).hasIndirectOffset);
        switch (source.kind) {
        case ILRegister::Input:
            use_.indexesInputs |= source.hasAccess;
            break;
        case ILRegister::Temporary:
        case ILRegister::Output:
            RecordRegisters(source.kind, isIndexed, hasOffset);
            break;
        case ILRegister::ConstantBuffer:
            use_.indexesConstantBuffers |= isIndexed;
            use_.choosesSurfaces |= source.hasAccess;
            break;
        case ILRegister::Sampler:
            use_.indexesSamplers |= isIndexed;
            if (source.hasIndirect)
                DeclareSamplers();
            if (isIndexed)
                AddDeclaredSamplers();
            break;
        case ILRegister::Resource:
            if (Has(Workaround::ReportsSampledResources) && !IsGather(header_.opcode))
                AddResource(use_.notGathered, source, *program_.resources);
            use_.indexesResources |= isIndexed;
            use_.choosesSurfaces |= isIndexed;
            break;
        case ILRegister::UAV:
            if (InfoOf(header_).places.access == ILAccess::Reads)
                AddResource(use_.readUAVs, source, *program_.uavs);
            use_.indexesResources |= isIndexed;
            break;
        default:
            break;
        }
    }

    void RecordDestination(uint32_t d)
    {
        const SShaderDestinationRegisterToken& destination = instruction_.GetDestinationRegister(d);
        const bool hasOffset =
            destination.hasIndirectOffset ||
            (destination.hasIndirect && instruction_.GetDestinationIndirectRegister(d).hasIndirectOffset);
        RecordRegisters(destination.kind, destination.hasIndirect, hasOffset);
        if (destination.kind == ILRegister::Output && destination.precision != ILPrecision::Bits16) {
            const uint32_t output =
                destination.number + static_cast<uint32_t>(instruction_.GetDestinationIndirectOffset(d));
            use_.wholeOutputs |= destination.hasIndirect ? ~0u : 1u << output % 32;
        }
        use_.writesUAVs |= destination.kind == ILRegister::UAV;
        use_.indexesWrittenUAVs |= destination.kind == ILRegister::UAV && destination.hasIndirect;
    }

    void RecordRegisters(ILRegister kind, bool isIndexed, bool hasOffset)
    {
        if (kind == ILRegister::Temporary) {
            use_.indexesTemporaries |= isIndexed;
            use_.offsetsTemporaries |= hasOffset;
        } else if (kind == ILRegister::Output) {
            use_.indexesOutputs |= isIndexed;
            use_.offsetsOutputs |= hasOffset;
        }
    }

    // All that an index can reach. OpenGL declares them itself.
    void DeclareSamplers()
    {
        constexpr uint32_t kIndexedSamplers = 16;
        if (shader_.compiler && shader_.compiler->client == COMPILER_CLIENT_TYPE::OpenGL)
            return;
        for (uint32_t sampler = 0; sampler < kIndexedSamplers; ++sampler)
            program_.samplers->Declare(sampler);
    }

    // Clients bind those that the record lists.
    void AddDeclaredSamplers()
    {
        for (uint32_t sampler = 0; sampler <= program_.samplers->GetMaxNumber(); ++sampler)
            if (program_.samplers->IsDeclared(sampler))
                use_.samplers |= 1u << sampler % 32;
    }

    void RecordSampleAtomics()
    {
        if (!shader_.compiler || GenerationOf(shader_.compiler->platform) < Generation::FamD)
            return;
        const bool isAtomic = InfoOf(header_).Has(ILOpcodeInfo::UpdatesSample);
        const SShaderDestinationRegisterToken& uav = instruction_.GetDestinationRegister(isAtomic);
        if (isAtomic)
            use_.plainUAVs &= ~(1u << uav.number % 32);
        if (isAtomic || header_.opcode == ILOpcode::StoreUavMultisample)
            use_.indexesWrittenSamples |= uav.hasIndirect;
        // One instruction finds the samples of all surfaces that its index reaches in the same way.
        if (use_.plainUAVs != ~0u && (use_.indexesResources || use_.indexesWrittenSamples))
            use_.plainUAVs = 0;
    }

    const CShader& shader_;
    SShaderILState& program_;
    SProgramUse& use_;
    const CShaderInstruction& instruction_;
    const SShaderOpcodeToken& header_;
};

} // namespace

void CShader::RecordInstructionUsage(const CShaderInstruction& instruction)
{
    UsageRecorder(*this, instruction).Record();
}

ErrorCode CShader::PrepareStage()
{
    program->use = {}; // of an attempt that failed
    CShaderInstructionList& instructions = *program->mainProgram;
    if (const ErrorCode status = instructions.Unpack(); !Ok(status))
        return status;
    for (uint32_t i = 0; i < instructions.GetInstructionCount(); ++i) {
        const CShaderInstruction* instruction = instructions.GetInstruction(i);
        if (!instruction)
            return CShaderInstructionList::kNoInstruction;
        if (const ErrorCode status = ValidateInstruction(*instruction); !Ok(status))
            return status;
        RecordInstructionUsage(*instruction);
    }
    return FinishCompile();
}

ErrorCode CShader::PackDeclarations()
{
    program->CompressDeclarations();
    program->isPacked = true;
    return ErrorCode::Success;
}

} // namespace OXA
