// Whether a shader has what its instructions name. The instructions themselves are well-formed: the program
// checked that when they were added.
#include "device/compiler.h"
#include "il/declarations_indexed_temp.h"
#include "il/instruction_fields.h"
#include "shader/shader.h"
#include "shader/vertex_inputs.h"

namespace OXA {
namespace {

// What a row asks of an operand besides the shader's version. InstructionCheck::Passes turns the
// rule into a test, and a value without a case there is refused.
enum class Rule : uint8_t
{
    Never,
    Always,
    Temporary,
    Input,
    Output,
    Declared, // as one of the row's kinds
    Constant,
    // The answer is left to the shader's HasStageRegister, which gets the kind, the number with
    // its offset, and whether an index is added at run time.
    StageRegister,
    // Of one stage
    ControlPointNumber,
    DomainPoint,
    ThreadNumber,
    // Single kinds
    ConstantBuffer,
    PrimitiveID,
    Rasterizer,
    GeometryInstanceID,
    CycleCounter,
    StencilReference,
};

// One row of the tables below. The shader's version must be at least firstVersion, so 0 admits
// every version that gets this far. Only Rule::Declared reads declaredAs, where one declared kind
// out of the list is enough.
struct RegisterRule
{
    ILRegister kind;
    Rule rule;
    uint32_t firstVersion = 0;
    ILRegister declaredAs[3] = {};
};

using enum ILRegister;

// Kinds that an instruction may write. A kind that is missing here, such as Sampler or Constant,
// is refused as a destination even if the shader declares it.
constexpr RegisterRule kDestinations[] = {
    {Temporary, Rule::Temporary},
    {Input, Rule::Input},
    {Output, Rule::Output},
    {Resource, Rule::Declared, 0, {Resource}},
    {Predicate, Rule::Always, 1},
    {Null, Rule::Always},
    {UAV, Rule::Declared, 2, {UAV}},
    {SharedMemory, Rule::Declared, 2, {SharedMemory}},
    {PrivateMemory, Rule::Declared, 2, {PrivateMemory}},
    {SharedOrPrivateMemory, Rule::Declared, 4, {SharedMemory, PrivateMemory}},
    {AnyMemory, Rule::Always, 4},
    {UAVOrSharedMemory, Rule::Declared, 4, {UAV, SharedMemory}},
    {UAVOrPrivateMemory, Rule::Declared, 4, {UAV, PrivateMemory}},
    {Pointer, Rule::StageRegister, 2},
    {PatchOutput, Rule::StageRegister},
    {StencilReference, Rule::StencilReference, 4},
    {PairedValue, Rule::StageRegister},
};

// Kinds that an instruction may read. Registers that serve as an index are looked up here too,
// even when they index a destination, so a change to a row also changes what may be an index.
constexpr RegisterRule kSources[] = {
    {Temporary, Rule::Temporary},
    {Input, Rule::Input},
    {Output, Rule::Output},
    {Sampler, Rule::Declared, 0, {Sampler}},
    {Resource, Rule::Declared, 0, {Resource}},
    {ConstantBuffer, Rule::ConstantBuffer, 1},
    {Constant, Rule::Constant},
    {Predicate, Rule::Always, 1},
    {Immediate, Rule::Always},
    {PrimitiveID, Rule::PrimitiveID},
    {Rasterizer, Rule::Rasterizer, 2},
    {PatchConstant, Rule::StageRegister},
    {OutputControlPoint, Rule::StageRegister},
    {OutputControlPointID, Rule::ControlPointNumber, 3},
    {ForkInstanceID, Rule::ControlPointNumber, 3},
    {JoinInstanceID, Rule::ControlPointNumber, 3},
    {DomainPoint, Rule::DomainPoint, 3},
    {UAV, Rule::Declared, 2, {UAV}},
    {SharedMemory, Rule::Declared, 2, {SharedMemory}},
    {PrivateMemory, Rule::Declared, 2, {PrivateMemory}},
    {SharedOrPrivateMemory, Rule::Declared, 4, {SharedMemory, PrivateMemory}},
    {AnyMemory, Rule::Declared, 4, {UAV, SharedMemory, PrivateMemory}},
    {UAVOrSharedMemory, Rule::Declared, 4, {UAV, SharedMemory}},
    {UAVOrPrivateMemory, Rule::Declared, 4, {UAV, PrivateMemory}},
    {ThreadID, Rule::ThreadNumber, 2},
    {ThreadGroupID, Rule::ThreadNumber, 2},
    {ThreadIDInGroup, Rule::ThreadNumber, 2},
    {ThreadIndexInGroup, Rule::ThreadNumber, 2},
    {Pointer, Rule::StageRegister, 2},
    {GeometryInstanceID, Rule::GeometryInstanceID, 3},
    {CycleCounter, Rule::CycleCounter, 3},
    {PatchOutput, Rule::StageRegister},
    {CoverageMask, Rule::Always, 3},
    {StageValue, Rule::Always, 3},
    {PairedValue, Rule::StageRegister},
};

// Returns the first match, so a second row for the same kind would have no effect. Null means that
// the kind isn't allowed, and the Passes that takes a pointer refuses it.
template <size_t rows>
const RegisterRule* FindRule(const RegisterRule (&rules)[rows], ILRegister kind)
{
    for (const RegisterRule& rule : rules)
        if (rule.kind == kind)
            return &rule;
    return nullptr;
}

// What both sorts of operands have in common.
struct Operand
{
    ILRegister kind;
    uint32_t number;
    bool isIndexed; // at run time
    bool hasOffset;
    int32_t offset;

    // The sum is unsigned, so a negative offset works by wrapping: number 5 with offset -2 gives
    // 3. Number 1 with offset -2 gives 0xFFFFFFFF rather than a negative register.
    uint32_t OffsetNumber() const { return hasOffset ? number + static_cast<uint32_t>(offset) : number; }
};

// Checks one instruction against the declarations of one shader. It keeps references to both and
// copies neither, so it must not outlive them. Passes is the entry; destinations and sources each
// find their row, and both end in the switch over the rules.
class InstructionCheck
{
public:
    InstructionCheck(const CShader& shader, const CShaderInstruction& instruction)
        : shader_(shader), program_(*shader.program), instruction_(instruction),
          header_(instruction.GetHeader())
    {
    }

    bool Passes() const
    {
        if (shader_.version > SHADER_VERSION_TYPE::V5)
            return false;
        // The limits of the first version concern the opcode and not its operands, so they are
        // settled before any register is looked up.
        if (shader_.version == SHADER_VERSION_TYPE::V0 && !IsStraightLine())
            return false;
        for (uint32_t d = 0, count = GetOpcodeNumDestinations(header_); d < count; ++d)
            if (!DestinationPasses(d))
                return false;
        for (uint32_t s = 0, count = ILInstructionFields::NumSources(instruction_); s < count; ++s)
            if (!SourcePasses(s))
                return false;
        return true;
    }

private:
    // The first version has no flow control and few comparisons.
    bool IsStraightLine() const
    {
        const ILOpcode opcode = header_.opcode;
        if (header_.hasPredicate || opcode == ILOpcode::ConditionalMove || opcode == ILOpcode::Discard ||
            IsFlowControl(opcode))
            return false;
        // An opcode that compares nothing is fine by now. Of those that compare, the first version
        // takes just the pairs below: a select with GreaterEqual, or one of two discards with
        // Less.
        if (!OpcodeNeedsComparison(header_))
            return true;
        if (opcode == ILOpcode::CompareSelectFloat)
            return header_.comparison == ILComparison::GreaterEqual;
        return (opcode == ILOpcode::DiscardCompareFloat || opcode == ILOpcode::DiscardPerChannel) &&
               header_.comparison == ILComparison::Less;
    }

    bool DestinationPasses(uint32_t d) const
    {
        // Outside compute and pixel shaders, a destination that stores a precision must store the
        // full one.
        const SShaderDestinationRegisterToken& token = instruction_.GetDestinationRegister(d);
        // Registers that hold values of reduced precision.
        if (token.storesPrecision && token.precision != ILPrecision::Full &&
            shader_.stage != SHADER_TYPE::Compute && shader_.stage != SHADER_TYPE::Pixel)
            return false;
        const RegisterRule* rule = FindRule(kDestinations, token.kind);
        // Settled here because the test needs the write mask and saturation, which Operand doesn't
        // carry. The switch in Passes would refuse this rule.
        if (rule && rule->rule == Rule::StencilReference)
            return IsSince(*rule) && shader_.stage == SHADER_TYPE::Pixel &&
                   token.writeMask == SShaderWriteMask::X && !token.saturate && !token.hasIndirect &&
                   !token.hasIndirectOffset;
        // An indexed destination has to pass twice: the register itself by its row in
        // kDestinations, and the register that supplies the index by its row in kSources.
        return Passes(rule, {token.kind, token.number, token.hasIndirect, token.hasIndirectOffset,
                             instruction_.GetDestinationIndirectOffset(d)}) &&
               (!token.hasIndirect || IndexPasses(instruction_.GetDestinationIndirectRegister(d),
                                                  instruction_.GetDestinationIndirectRegisterOffset(d)));
    }

    bool SourcePasses(uint32_t s) const
    {
        const SShaderSourceRegisterToken& token = instruction_.GetSourceRegister(s);
        // Indices come first because the shortcuts below return early. A sampler chosen at run
        // time skips the check of its own declaration, but not that of the register that chooses
        // it.
        if ((token.hasIndirect && !IndexPasses(instruction_.GetSourceIndirectRegister(s),
                                               instruction_.GetSourceIndirectRegisterOffset(s))) ||
            (token.hasAccess && !IndexPasses(instruction_.GetSourceAccessRegister(s),
                                             instruction_.GetSourceAccessRegisterOffset(s))))
            return false;
        const RegisterRule* rule = FindRule(kSources, token.kind);
        // One that is found at run time needs no declaration of its own.
        if (token.hasIndirect && (token.kind == Sampler || token.kind == Resource))
            return true;
        // The number isn't compared with the declared buffers here, just the version. The rule may
        // be dereferenced without a test because kSources has a row for ConstantBuffer; removing
        // that row would break this line.
        if (token.hasAccess && token.kind == ConstantBuffer)
            return IsSince(*rule);
        return Passes(rule, {token.kind, token.number, token.hasIndirect, token.hasIndirectOffset,
                             instruction_.GetSourceIndirectOffset(s)});
    }

    // A register whose value chooses another one. The number of an input is a vertex where there are several,
    // and the offset is the register.
    bool IndexPasses(const SShaderSourceRegisterToken& index, int32_t offset) const
    {
        // With input number 3 and offset 7, the 3 is a vertex, so it is replaced by 0 and input 7
        // is looked up. Without this, the sum would ask for input 10.
        const bool isOfVertex =
            index.hasIndirectOffset && index.kind == Input && ReadsVertices(shader_.stage);
        return Passes(FindRule(kSources, index.kind),
                      {index.kind, isOfVertex ? 0 : index.number, false, index.hasIndirectOffset, offset});
    }

    bool IsSince(const RegisterRule& rule) const
    {
        return static_cast<uint32_t>(shader_.version) >= rule.firstVersion;
    }

    // Refuses the operand here, where its number is at hand.
    bool Passes(const RegisterRule* rule, const Operand& operand) const
    {
        // The null test must stay in front, since both calls after it dereference the rule. The
        // version is compared before the switch, so no case there has to repeat it.
        return Ok(AcceptIf(rule && IsSince(*rule) && Passes(*rule, operand)));
    }

    bool Passes(const RegisterRule& rule, const Operand& operand) const
    {
        switch (rule.rule) {
        case Rule::Always:
            return true;
        case Rule::Temporary:
            // An index or an offset means the indexed temporaries, which the first version lacks.
            // They are looked up by number alone, without the offset. Temporary 2 with neither is
            // sought among the plain ones, so the same number can pass in one form and fail in the
            // other.
            if (operand.isIndexed || operand.hasOffset)
                return shader_.version != SHADER_VERSION_TYPE::V0 &&
                       program_.indexedTemporaries->IsDeclared(operand.number);
            return program_.temporaries->IsDeclared(operand.number);
        case Rule::Input:
            return IsInRange(*program_.inputs, operand);
        case Rule::Output:
            return IsInRange(*program_.outputs, operand);
        case Rule::Declared:
            return IsMemoryDeclared(rule, operand);
        case Rule::Constant:
            return program_.constantRegisters->IsDeclared(operand.number);
        case Rule::StageRegister:
            return shader_.HasStageRegister(operand.kind, operand.OffsetNumber(), operand.isIndexed);
        case Rule::ControlPointNumber:
            return shader_.stage == SHADER_TYPE::Hull;
        case Rule::DomainPoint:
            return shader_.stage == SHADER_TYPE::Domain;
        case Rule::ThreadNumber: // each is declared as an input
            // The input's number is the distance of the kind from ThreadID, so ThreadID itself is
            // input 0. This ties the order of these kinds in ILRegister to the numbers under which
            // they are declared.
            return shader_.stage == SHADER_TYPE::Compute &&
                   program_.inputs->IsDeclared(static_cast<uint32_t>(operand.kind) -
                                               static_cast<uint32_t>(ThreadID));
        case Rule::ConstantBuffer:
            // These two opcodes pass with any buffer number; all others need that buffer declared.
            return header_.opcode == ILOpcode::InterfaceCall || header_.opcode == ILOpcode::LoadElement ||
                   program_.constantBuffers->IsDeclared(operand.number);
        case Rule::PrimitiveID:
            return program_.usesPrimitiveId;
        case Rule::Rasterizer:
            // OpenGL shaders pass without a declaration; for other clients output 0 must be
            // declared.
            return IsClient(COMPILER_CLIENT_TYPE::OpenGL) || program_.outputs->IsDeclared(0);
        case Rule::GeometryInstanceID:
            return program_.allowsGeometryInstanceId;
        case Rule::CycleCounter:
            return program_.allowsCycleCounter;
        // Rule::StencilReference would end here too, but DestinationPasses answers it earlier and
        // kSources has no such row.
        default:
            return false;
        }
    }

    template <class Declaration>
    bool IsInRange(const Declaration& declaration, const Operand& operand) const
    {
        // The final register isn't known before run time, so it is enough that the declaration has
        // indexing at all. Otherwise the exact register counts: number 2 with offset 3 needs 5 to
        // be declared.
        if (operand.isIndexed)
            return shader_.version != SHADER_VERSION_TYPE::V0 && declaration.HasIndexing();
        return declaration.IsDeclared(operand.OffsetNumber());
    }

    bool IsMemoryDeclared(const RegisterRule& rule, const Operand& operand) const
    {
        // An address space needs no declaration, and an address may be compared before there is memory.
        const bool isSpace =
            operand.kind == UAV || operand.kind == SharedMemory || operand.kind == PrivateMemory;
        if ((isSpace && instruction_.HasAddressSpaceArgument()) ||
            (operand.kind == PrivateMemory && header_.opcode == ILOpcode::AddressCompareNull))
            return true;
        // For UAVOrSharedMemory, either a UAV or shared memory with this number will do. A kind
        // for which the shader has no declaration object is passed over, and the offset plays no
        // part.
        for (ILRegister kind : rule.declaredAs) {
            const CShaderDecl* declaration = kind == None ? nullptr : shader_.FindDeclaration(kind);
            if (declaration && declaration->IsDeclared(operand.number))
                return true;
        }
        return false;
    }

    bool IsClient(COMPILER_CLIENT_TYPE client) const
    {
        // A shader without a compiler belongs to no client, so Rule::Rasterizer then depends on
        // output 0.
        return shader_.compiler && shader_.compiler->client == client;
    }

    const CShader& shader_;
    const SShaderILState& program_;
    const CShaderInstruction& instruction_;
    const SShaderOpcodeToken& header_;
};

} // namespace

ErrorCode CShader::ValidateInstruction(const CShaderInstruction& instruction) const
{
    // The check is a temporary that ends with this statement, so its references stay valid
    // throughout. The first operand that fails decides the result.
    return AcceptIf(InstructionCheck(*this, instruction).Passes());
}

} // namespace OXA
