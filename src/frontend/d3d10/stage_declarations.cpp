// What the declarations of each stage mean.
#include "frontend/d3d10/translator.h"

#include "il/declare_registers.h"
#include "shader/compute_shader.h"
#include "shader/domain_shader.h"
#include "shader/geometry_shader.h"
#include "shader/hull_shader.h"
#include "shader/pixel_shader.h"

#include <bit>

namespace OXA::Bytecode {
namespace {

using enum Opcode;
using Type = OperandType;
using Mode = SHADER_INTERPOLATION_MODE;
using Group = PendingRegisters::Group;

// A translator whose shader object is of a known class.
template <class Shader>
class StageTranslator : public Translator
{
public:
    // The cast isn't checked at run time. It holds because TranslateBytecode picks the translator
    // by the stage of the shader object.
    StageTranslator(const uint32_t* program, CShader& shader)
        : Translator(program, shader), stage_(static_cast<Shader&>(shader))
    {
    }

protected:
    // Operands that stand for one thing, and have no number.
    static Type TypeOf(const Instruction& instruction) { return instruction.operands[0].Type(); }

    Shader& stage_;
};

// --- Vertex

class VertexTranslator : public StageTranslator<CShader>
{
    using StageTranslator::StageTranslator;

    // Such a declaration succeeds without leaving a register behind, so that the rest of the
    // program is still translated.
    ErrorCode Declare(const Instruction& instruction) override
    {
        // The hardware makes none of them for vertices.
        return instruction.Code() == DclInputSiv ? ErrorCode::Success : Translator::Declare(instruction);
    }
};

// --- Hull and domain

TESSELLATOR_DOMAIN_TYPE DomainOf(const Instruction& instruction)
{
    using enum TESSELLATOR_DOMAIN_TYPE;
    constexpr TESSELLATOR_DOMAIN_TYPE kDomains[] = {Triangle, Isoline, Triangle, Quad};
    // Two bits give 0 to 3, so the index can't leave the table. Code 1 is an isoline and code 3 a
    // quad, while 0, which names no domain, is taken as a triangle.
    return kDomains[Bits(instruction.token, 11, 2)];
}

// Six bits from bit 11 on, so the result lies between 0 and 63.
uint32_t CountControlPoints(const Instruction& instruction) { return Bits(instruction.token, 11, 6); }

// Partitionings and output primitives are numbered from 1 on.
uint32_t TessellatorValue(const Instruction& instruction)
{
    // Codes 1 to 4 become 0 to 3, which the callers cast to their enumerations. Code 0 and codes 5
    // to 7 fall back to 0, the same as code 1.
    const uint32_t code = Bits(instruction.token, 11, 3);
    return code >= 1 && code <= 4 ? code - 1 : 0;
}

// Of registers that belong to the patch or to its control points.
ErrorCode DeclarePatchRange(CShaderInputDecl* declaration, uint32_t first, uint32_t count)
{
    // The count is compared with what is left after the first register, because first + count
    // could wrap around for a huge count. Two registers from kRegisters - 2 on still fit, three
    // are refused. The test comes before the one for null, so a bad range fails in every phase.
    if (first >= PendingRegisters::kRegisters || count > PendingRegisters::kRegisters - first)
        return Refused();
    // An empty range is accepted but declares nothing. Its last register would be first - 1, which
    // wraps around for register 0.
    if (declaration && count != 0)
        DeclareIndexed(*declaration, first, first + count - 1);
    return ErrorCode::Success;
}

// A null declaration is allowed: the pending registers are still flushed, but they are declared
// nowhere.
void FlushInto(PendingRegisters& pending, CShaderInputDecl* declaration)
{
    pending.Flush([&](uint32_t reg, const Group& group) {
        if (declaration)
            DeclareRegister(*declaration, reg, group.usage, group.channels);
    });
}

// A hull program is a row of phases, each with inputs and temporaries of its own. Declarations
// therefore go to the phase that is current when they are read or flushed, while the properties of
// the whole shader, such as domain and partitioning, are set directly.
class HullTranslator : public StageTranslator<CHullShader>
{
    using StageTranslator::StageTranslator;
    using Phase = SHullPhase::Kind;

    ErrorCode BeginPhase(Phase kind)
    {
        // Must come before the shader object moves on. The flush asks for the current phase, and
        // registers of the old phase would otherwise be declared in the new one.
        FlushRegisters();
        // The count of the finished phase is kept before it is reset. After phases with 4 and 7
        // temporaries, the third begins with 7 in mostTemporaries_ and 0 in temporaries_.
        mostTemporaries_ = std::max(mostTemporaries_, temporaries_);
        temporaries_ = 0;
        hasTemporaries_ = false;
        return stage_.BeginPhase(kind);
    }

    // Subroutines serve every phase. Their values must not be those of a caller.
    uint32_t ScratchTemporary() override
    {
        const uint32_t own = Translator::ScratchTemporary();
        // If the base class names 3 and an earlier phase had 7 temporaries, a subroutine gets 7
        // and the code of the phase itself gets 3.
        return isInSubroutine_ || isInFunctionBody_ ? std::max(own, mostTemporaries_) : own;
    }

    // Null outside the phases that have them.
    CShaderInputDecl* ControlPoints() const
    {
        SHullPhase* const phase = stage_.CurrentPhase();
        // Fork and join phases read the control points that the control point phase has written,
        // so that phase itself gets null, as does anything before the first phase.
        return phase && phase->kind != Phase::ControlPoints ? phase->controlPoints.Get() : nullptr;
    }
    CShaderInputDecl* PatchConstants() const
    {
        SHullPhase* const phase = stage_.CurrentPhase();
        // Only a join phase reads patch constants, namely those that fork phases have written. In
        // a fork phase the result is null.
        return phase && phase->kind == Phase::Join ? phase->patchConstants.Get() : nullptr;
    }

    void FlushRegisters() override
    {
        FlushInto(patchConstants_, PatchConstants());
        FlushInto(controlPoints_, ControlPoints());
        Translator::FlushRegisters();
    }

    ErrorCode DeclareInput(const Instruction& instruction)
    {
        const uint32_t reg = RegisterOf(instruction);
        // Operands of control points have two indices, first the control point and then the
        // register. For v[4][2] the element is 2.
        const uint32_t element = RegisterOf(instruction, 1);
        switch (TypeOf(instruction)) {
        case Type::Input:
            // Input registers with one index aren't per control point and are left to the base
            // class. With two indices they are treated just like InputControlPoint.
            if (instruction.operands[0].Dimension() != 2)
                return Translator::Declare(instruction);
            [[fallthrough]];
        case Type::InputControlPoint:
            return inputs_.Add(element, GroupOf(instruction));
        case Type::OutputControlPoint:
            // These are outputs of an earlier phase that this one reads back. They are kept apart
            // from inputs_, since both kinds may use the same register numbers.
            return controlPoints_.Add(element, GroupOf(instruction));
        case Type::InputPatchConstant:
            return patchConstants_.Add(reg, GroupOf(instruction));
        case Type::InputPrimitiveId:
            stage_.Current().usesPrimitiveId = true;
            return ErrorCode::Success;
        case Type::OutputControlPointId:
        case Type::InputForkInstanceId:
        case Type::InputJoinInstanceId:
            // The three numbers share one flag, as each tells which instance of its phase is
            // running. Ahead of the first phase there is nothing to mark, and the declaration is
            // accepted without effect.
            if (SHullPhase* const phase = stage_.CurrentPhase())
                phase->readsInstance = true;
            return ErrorCode::Success;
        default:
            return Translator::Declare(instruction);
        }
    }

    ErrorCode DeclareRange(const Instruction& instruction)
    {
        // The number of registers in the range, not the last one: first register 3 with a count of
        // 4 covers 3 to 6.
        const uint32_t count = instruction.words[0];
        switch (TypeOf(instruction)) {
        case Type::InputControlPoint:
            // The 1 selects the second index, the register. The first is the control point.
            return DeclareIndexRange(instruction, 1);
        case Type::OutputControlPoint:
            return DeclarePatchRange(ControlPoints(), RegisterOf(instruction, 1), count);
        case Type::InputPatchConstant:
            return DeclarePatchRange(PatchConstants(), RegisterOf(instruction), count);
        default:
            return Translator::Declare(instruction);
        }
    }

    ErrorCode Declare(const Instruction& instruction) override
    {
        SHullProperties& properties = *stage_.properties;
        // The phase markers arrive here like declarations, and what follows one of them belongs to
        // its phase. Opcodes that mean nothing special to hull shaders go on to the base class.
        switch (instruction.Code()) {
        case DclInput:
        case DclInputSgv:
        case DclInputSiv:
            return DeclareInput(instruction);
        case DclIndexRange:
            return DeclareRange(instruction);
        case HsControlPointPhase:
            return BeginPhase(Phase::ControlPoints);
        case HsForkPhase:
            return BeginPhase(Phase::Fork);
        case HsJoinPhase:
            return BeginPhase(Phase::Join);
        case DclInputControlPointCount:
            properties.inputControlPoints = CountControlPoints(instruction);
            return ErrorCode::Success;
        case DclOutputControlPointCount:
            properties.outputControlPoints = CountControlPoints(instruction);
            return ErrorCode::Success;
        case DclTessDomain:
            properties.domain = DomainOf(instruction);
            return ErrorCode::Success;
        case DclTessPartitioning:
            properties.partitioning =
                static_cast<TESSELLATOR_PARTITIONING_TYPE>(TessellatorValue(instruction));
            return ErrorCode::Success;
        case DclTessOutputPrimitive:
            properties.outputPrimitive =
                static_cast<TESSELLATOR_OUTPUT_PRIMITIVE_TYPE>(TessellatorValue(instruction));
            return ErrorCode::Success;
        case DclHsMaxTessFactor:
            // The word holds the bits of a float, so it is reinterpreted and not converted:
            // 0x42800000 is 64.0.
            properties.mostTessellation = std::bit_cast<float>(instruction.words[0]);
            return ErrorCode::Success;
        case DclHsForkPhaseInstanceCount:
        case DclHsJoinPhaseInstanceCount:
            // The count belongs to the phase that has already begun, so the marker of the phase
            // has to come first. Without a phase the count is dropped.
            if (SHullPhase* const phase = stage_.CurrentPhase())
                phase->instances = instruction.words[0];
            return ErrorCode::Success;
        default:
            return Translator::Declare(instruction);
        }
    }

    uint32_t mostTemporaries_ = 0; // of the phases before this one
    // Both lists wait for a flush, which hands them to the phase that is current at that time.
    PendingRegisters patchConstants_;
    PendingRegisters controlPoints_;
};

// Domain shaders have no phases. Patch constants therefore go into one declaration for the whole
// shader, and ranges of them can be declared at any point of the program.
class DomainTranslator : public StageTranslator<CDomainShader>
{
    using StageTranslator::StageTranslator;

    void FlushRegisters() override
    {
        // Patch constants have a declaration of their own, apart from what the base class flushes
        // afterwards.
        FlushInto(patchConstants_, stage_.properties->patchConstants.Get());
        Translator::FlushRegisters();
    }

    ErrorCode Declare(const Instruction& instruction) override
    {
        SDomainProperties& properties = *stage_.properties;
        const Type type = TypeOf(instruction);
        switch (instruction.Code()) {
        case DclIndexRange:
            // Control points are indexed by point and then by register, so the range runs over
            // index 1. Patch constants have the register as their first index.
            if (type == Type::InputControlPoint)
                return DeclareIndexRange(instruction, 1);
            if (type == Type::InputPatchConstant)
                return DeclarePatchRange(properties.patchConstants.Get(), RegisterOf(instruction),
                                         instruction.words[0]);
            return Translator::Declare(instruction);
        case DclInput:
        case DclInputSgv:
        case DclInputSiv:
            switch (type) {
            case Type::InputPrimitiveId:
                // The primitive number takes no input register. A flag on the program is all that
                // is recorded here.
                stage_.program->usesPrimitiveId = true;
                return ErrorCode::Success;
            case Type::InputControlPoint:
                return inputs_.Add(RegisterOf(instruction, 1), GroupOf(instruction));
            case Type::InputPatchConstant:
                return patchConstants_.Add(RegisterOf(instruction), GroupOf(instruction));
            case Type::InputDomainPoint: // all programs get all of it
                return ErrorCode::Success;
            default:
                return Translator::Declare(instruction);
            }
        case DclInputControlPointCount:
            properties.inputControlPoints = CountControlPoints(instruction);
            return ErrorCode::Success;
        case DclTessDomain:
            properties.domain = DomainOf(instruction);
            return ErrorCode::Success;
        default:
            return Translator::Declare(instruction);
        }
    }

    PendingRegisters patchConstants_;
};

// --- Geometry

GSHADER_INPUT_PRIMITIVE_TYPE InputPrimitiveOf(uint32_t code)
{
    using enum GSHADER_INPUT_PRIMITIVE_TYPE;
    // Indexed by the code in the token. The codes 0, 4 and 5 name no primitive and are filled with
    // points, so that those behind them keep their places.
    constexpr GSHADER_INPUT_PRIMITIVE_TYPE kPrimitives[] = {Point, Point, Line,          Triangle,
                                                            Point, Point, LineAdjacency, TriangleAdjacency};
    constexpr uint32_t kPatches = std::size(kPrimitives); // of 1 to 32 control points
    if (code < kPatches)
        return kPrimitives[code];
    // Patches follow the table without a gap: code 8 is Patch1 and code 39 is Patch1 + 31, a patch
    // of 32 control points. From 40 on the result is a point again.
    return code < kPatches + 32
               ? static_cast<GSHADER_INPUT_PRIMITIVE_TYPE>(static_cast<uint32_t>(Patch1) + code - kPatches)
               : Point;
}

PRIMITIVE_TOPOLOGY_TYPE OutputTopologyOf(uint32_t code)
{
    using enum PRIMITIVE_TOPOLOGY_TYPE;
    constexpr PRIMITIVE_TOPOLOGY_TYPE kTopologies[] = {Undefined,
                                                       PointList,
                                                       LineList,
                                                       LineStrip,
                                                       TriangleList,
                                                       TriangleStrip,
                                                       Undefined,
                                                       Undefined,
                                                       Undefined,
                                                       Undefined,
                                                       LineListAdjacency,
                                                       LineStripAdjacency,
                                                       TriangleListAdjacency,
                                                       TriangleStripAdjacency};
    // The bytecode numbers patches from 33 on, the enumeration from 22 on. Code 33 becomes 22 and
    // code 34 becomes 23. The codes 14 to 32 lie between table and patches and are undefined.
    constexpr uint32_t kPatches = 33; // of 1 control point and more
    constexpr uint32_t kFirstPatch = 22;
    if (code < std::size(kTopologies))
        return kTopologies[code];
    return code >= kPatches ? static_cast<PRIMITIVE_TOPOLOGY_TYPE>(kFirstPatch + code - kPatches) : Undefined;
}

class GeometryTranslator : public StageTranslator<CGeometryShader>
{
    using StageTranslator::StageTranslator;

    ErrorCode DeclareSystemInput(const Instruction& instruction)
    {
        const Type type = TypeOf(instruction);
        SShaderILState& program = *stage_.program;
        // Flags are only ever added, so a later declaration of another kind doesn't clear an
        // earlier one. Types other than these three are accepted without effect.
        program.usesPrimitiveId |= type == Type::InputPrimitiveId;
        program.allowsGeometryInstanceId |= type == Type::InputGsInstanceId;
        program.allowsCycleCounter |= type == Type::CycleCounter;
        return ErrorCode::Success;
    }

    ErrorCode Declare(const Instruction& instruction) override
    {
        SGeometryProperties& properties = *stage_.properties;
        // Only the two declarations of primitives use this field. For the other opcodes it is read
        // but ignored.
        const uint32_t code = Bits(instruction.token, 11, 6);
        switch (instruction.Code()) {
        case DclGsOutputPrimitiveTopology:
            properties.outputTopology = OutputTopologyOf(code);
            return ErrorCode::Success;
        case DclGsInputPrimitive:
            properties.inputPrimitive = InputPrimitiveOf(code);
            return ErrorCode::Success;
        case DclMaxOutputVertexCount:
            properties.mostVertices = instruction.words[0];
            return ErrorCode::Success;
        case DclInput:
        case DclInputSgv:
            // Two indices mean an input of each vertex, with the vertex first and the register
            // second. Anything with fewer is a value of the whole primitive or of the system, and
            // sets a flag instead of taking a register.
            return instruction.operands[0].Dimension() == 2
                       ? inputs_.Add(RegisterOf(instruction, 1), GroupOf(instruction))
                       : DeclareSystemInput(instruction);
        case DclInputSiv:
            return inputs_.Add(RegisterOf(instruction, 1), GroupOf(instruction, SystemValueOf(instruction)));
        case DclStream: // each vertex names its own
            // Holds for the output declarations that follow, up to the next stream declaration, so
            // their order in the program matters.
            stream_ = instruction.words[0];
            return ErrorCode::Success;
        // Streams share the registers. What they mean counts for the vertices that the hardware reads.
        case DclOutput:
        case DclOutputSgv:
        case DclOutputSiv:
            // With stream 1 rasterized, outputs that are declared while stream_ is 0 only reserve
            // their registers, without a system value. Those after the declaration of stream 1 are
            // declared in full.
            return stream_ == properties.rasterizedStream
                       ? Translator::Declare(instruction)
                       : outputs_.AddMissing(RegisterOf(instruction), GroupOf(instruction));
        case DclGsInstanceCount:
            // A count of 0 is raised to 1, so that the shader runs at least once for each
            // primitive.
            properties.invocations = std::max(instruction.words[0], 1u);
            return ErrorCode::Success;
        default:
            return Translator::Declare(instruction);
        }
    }

    // Starts at 0 because programs with a single stream needn't declare it.
    uint32_t stream_ = 0; // that outputs are declared for
};

// --- Pixel

Mode InterpolationOf(const Instruction& instruction)
{
    using enum SHADER_INTERPOLATION_MODE;
    constexpr Mode kModes[] = {Constant,
                               Constant,
                               Linear,
                               LinearCentroid,
                               LinearNoPerspective,
                               LinearNoPerspectiveCentroid,
                               LinearSample,
                               LinearNoPerspectiveSample};
    // Four bits reach up to 15, but the table ends at 7. Code 4 is LinearNoPerspective, 8 to 15
    // become None, and 0, which names no mode, counts as constant.
    const uint32_t code = Bits(instruction.token, 11, 4);
    return code < std::size(kModes) ? kModes[code] : None;
}

// Outputs that aren't colours have places behind those that are.
constexpr struct
{
    Type type;
    // Direct3D has eight render targets, whose colours take the registers 0 to 7. Depth of
    // whichever kind comes at 8 and the coverage mask at 9, so they can't collide with a colour.
    uint32_t reg;
    SHADER_USAGE usage;
} kSpecialOutputs[] = {
    {Type::OutputDepth, 8, SHADER_USAGE::Depth},
    {Type::OutputDepthGreaterEqual, 8, SHADER_USAGE::DepthGreaterEqual},
    {Type::OutputDepthLessEqual, 8, SHADER_USAGE::DepthLessEqual},
    {Type::OutputCoverageMask, 9, SHADER_USAGE::CoverageMask},
};

class PixelTranslator : public StageTranslator<CPixelShader>
{
    using StageTranslator::StageTranslator;

    // Doesn't call the base class but empties inputs_ and outputs_ itself, since pixel shaders
    // need more for each register: the interpolation of inputs and the render target of outputs.
    void FlushRegisters() override
    {
        inputs_.Flush([&](uint32_t reg, const Group& group) {
            stage_.DeclareInput(reg, group.usage, group.channels, 0, group.interpolation);
        });
        outputs_.Flush([&](uint32_t reg, const Group& group) {
            // A colour goes to the target with the number of its register, so register 3 writes
            // target 3. Depth at register 8 has no target of its own and passes 0.
            const uint32_t target = group.usage == SHADER_USAGE::Color ? reg : 0;
            stage_.DeclareOutput(reg, group.usage, group.channels, target);
        });
    }

    ErrorCode DeclareOutput(const Instruction& instruction)
    {
        // Special outputs are looked up by type first, because their operands carry no register
        // number. They are single values, hence the X channel alone.
        for (const auto& output : kSpecialOutputs)
            if (output.type == TypeOf(instruction))
                return outputs_.Add(output.reg, {output.usage, SHADER_MASK::X});
        return outputs_.Add(RegisterOf(instruction), GroupOf(instruction, SHADER_USAGE::Color));
    }

    ErrorCode Declare(const Instruction& instruction) override
    {
        switch (instruction.Code()) {
        case DclInput:
            // Interpolated inputs have opcodes of their own below. Of the plain ones only the
            // cycle counter has an effect, and the others are accepted without taking a register.
            stage_.program->allowsCycleCounter |= TypeOf(instruction) == Type::CycleCounter;
            return ErrorCode::Success;
        case DclInputSgv:
        case DclInputSiv:
        case DclOutputSgv:
        case DclOutputSiv:
            return ErrorCode::Success;
        case DclInputPs:
            // No system value comes with this opcode, so the usage stays None. The two opcodes
            // below name one.
            return inputs_.Add(RegisterOf(instruction),
                               GroupOf(instruction, SHADER_USAGE::None, InterpolationOf(instruction)));
        case DclInputPsSgv:
        case DclInputPsSiv:
            return inputs_.Add(RegisterOf(instruction), GroupOf(instruction, SystemValueOf(instruction),
                                                                InterpolationOf(instruction)));
        case DclOutput:
            return DeclareOutput(instruction);
        case DclGlobalFlags: {
            constexpr uint32_t kForced = 2;
            // Only one bit of the flags is handled here. The instruction still goes to the base
            // class, which gets to see the others.
            stage_.properties->earlyDepthStencil = Bits(instruction.token, 13, 1) ? kForced : 0;
            return Translator::Declare(instruction);
        }
        default:
            return Translator::Declare(instruction);
        }
    }
};

// --- Compute

constexpr struct
{
    Type type;
    SHADER_USAGE usage;
} kThreadInputs[] = {
    // by their register
    {Type::InputThreadId, SHADER_USAGE::ThreadID},
    {Type::InputThreadGroupId, SHADER_USAGE::ThreadGroupID},
    {Type::InputThreadIdInGroup, SHADER_USAGE::ThreadIDInGroup},
    {Type::InputThreadIdInGroupFlattened, SHADER_USAGE::FlattenedThreadIDInGroup},
};

class ComputeTranslator : public StageTranslator<CComputeShader>
{
    using StageTranslator::StageTranslator;

    ErrorCode DeclareInput(const Instruction& instruction)
    {
        const Type type = TypeOf(instruction);
        if (type == Type::CycleCounter) {
            stage_.program->allowsCycleCounter = true;
            return ErrorCode::Success;
        }
        // The index of the row is also the register that gets declared: InputThreadIdInGroup is
        // found at 2 and becomes register 2. Reordering the table would therefore move the inputs.
        for (uint32_t reg = 0; reg < std::size(kThreadInputs); ++reg) {
            if (kThreadInputs[reg].type != type)
                continue;
            // The flattened number is a single value, so its operand isn't asked for channels.
            const bool isSingle = type == Type::InputThreadIdInGroupFlattened;
            stage_.DeclareInput(reg, kThreadInputs[reg].usage,
                                isSingle ? SHADER_MASK::X : ChannelsOf(instruction));
            return ErrorCode::Success;
        }
        // An input that is neither the cycle counter nor in the table makes the translation fail,
        // unlike in the stages above, which pass unknown ones on.
        return Refused();
    }

    ErrorCode Declare(const Instruction& instruction) override
    {
        const uint32_t(&words)[3] = instruction.words;
        using Form = SHADER_RESOURCE_RETURN_TYPE;
        switch (instruction.Code()) {
        case DclInput:
            return DeclareInput(instruction);
        case DclThreadGroup:
            stage_.DeclareGroupSize(words[0], words[1], words[2]);
            return ErrorCode::Success;
        case DclTgsmRaw:
            // Raw memory has no structure, so its stride is 0 and the only word is the size in
            // bytes. Structured memory gives the stride first and then the number of elements.
            stage_.DeclareSharedMemory(RegisterOf(instruction), Form::Raw, 0, words[0]);
            return ErrorCode::Success;
        case DclTgsmStructured:
            stage_.DeclareSharedMemory(RegisterOf(instruction), Form::Structured, words[0], words[1]);
            return ErrorCode::Success;
        default:
            return Translator::Declare(instruction);
        }
    }

    ErrorCode Synchronize(const Instruction& instruction) override
    {
        CShaderInstruction il;
        il.SetHeader(ILOpcode::Synchronise);
        // The four bits are copied unchanged, so the scope must keep the bit order of the
        // bytecode.
        il.GetHeader().scope = Bits(instruction.token, 11, 4); // as ILScope
        return Add(il);
    }
};

template <class Stage>
ErrorCode Run(const uint32_t* program, CShader& shader)
{
    // Each translation gets a fresh translator that lives for this one call, so no pending
    // registers or counts carry over. The template also gives all stages one signature, which the
    // table below needs.
    return Stage(program, shader).Run();
}

} // namespace

ErrorCode TranslateBytecode(const uint32_t* program, CShader& shader)
{
    // Pairs the two numberings of stages, that of the shader object and that of the bytecode, with
    // the translator for both.
    constexpr struct
    {
        SHADER_TYPE stage;
        ProgramType type;
        ErrorCode (*run)(const uint32_t*, CShader&);
    } kStages[] = {
        {SHADER_TYPE::Vertex, ProgramType::Vertex, Run<VertexTranslator>},
        {SHADER_TYPE::Hull, ProgramType::Hull, Run<HullTranslator>},
        {SHADER_TYPE::Domain, ProgramType::Domain, Run<DomainTranslator>},
        {SHADER_TYPE::Geometry, ProgramType::Geometry, Run<GeometryTranslator>},
        {SHADER_TYPE::Pixel, ProgramType::Pixel, Run<PixelTranslator>},
        {SHADER_TYPE::Compute, ProgramType::Compute, Run<ComputeTranslator>},
    };
    // The object's stage selects the row, and the type in the program's head has to agree with it.
    // A pixel program for a vertex shader object is refused before any translator is made, and so
    // is a stage without a row.
    for (const auto& row : kStages)
        if (row.stage == shader.stage)
            return Reader(program).Type() == row.type ? row.run(program, shader) : Refused();
    return Refused();
}

} // namespace OXA::Bytecode
