/*
 * Compiles a hull shader as a chain of programs, one for each phase, that are built as parts of
 * one kernel. The kernel's driver first settles the dispatch: points, mode, threads and whether
 * inputs are pulled. It then gives each phase a role, with its thread and the places where it
 * waits. Last it compiles the phases in order, each later one naming the first as the kernel it
 * belongs to. Every program lays out its payload and picks its translator from that same dispatch,
 * so the dispatch must be complete before the first one is made.
 */
#include "driver/hull_driver.h"

#include "device/compiler.h"
#include "driver/path_choice.h"
#include "driver/payload_layout.h"
#include "ir/program/scalar_contexts.h"
#include "ir/program/vec4_contexts.h"
#include "native/emitter.h"
#include "shader/hull_compile_state.h"
#include "shader/hull_shader.h"
#include "translate/stage/hull/scalar_translator.h"
#include "translate/stage/hull/vec4_translator.h"

#include <algorithm>

namespace OXA {
namespace {

using Kind = SHullPhase::Kind;
using Mode = SHullDispatch::Mode;

constexpr uint32_t kThreadChannels = 8; // on both paths

// Control points that stay as they are need no threads for eight of them.
SPathChoice ChooseHullPath(const CHullShader& shader, const SHullCompileState& state)
{
    const CShaderCompiler& compiler = *shader.compiler;
    // The first phase for control points decides alone. Without one, the choice falls to the
    // shader as a whole.
    for (const RefPtr<CHullPhase>& phase : shader.properties->programs) {
        if (phase->kind != Kind::ControlPoints)
            continue;
        SPathChoice choice = ChoosePath(*phase);
        // This can only take the scalar start away, never grant it where ChoosePath refused it.
        // OpenGL keeps it on FamD alone.
        choice.startsScalar &= !phase->passesPointsOn && !state.hasDefaultLevels &&
                               (compiler.client != COMPILER_CLIENT_TYPE::OpenGL ||
                                GenerationOf(compiler.platform) == Generation::FamD);
        return choice;
    }
    return ChoosePath(shader);
}

} // namespace

// --- One program

CHullProgramDriver::CHullProgramDriver(CHullPhase& phase, const SHullCompileState& state,
                                       const SHullDispatch& dispatch, const SHullRole& role, bool isScalar)
    : CCompileDriver(phase), phase_(phase), state_(state), dispatch_(dispatch), role_(role),
      isScalar_(isScalar)
{
}

ErrorCode CHullProgramDriver::Compile(CHullProgramDriver* first, SKernelForm form)
{
    // A width of 0 stands for the vec4 path. The first program gets null for the one it is part
    // of.
    form.simdWidth = isScalar_ ? kThreadChannels : 0;
    form.partOf = first;
    const ErrorCode status = BuildKernel(form);
    return Ok(status) ? PackProgram() : status;
}

RefPtr<CTranslationContext> CHullProgramDriver::CreateContext()
{
    SRegisterCounts counts = CountRegisters();
    // Registers for all input points together, as the pitch is the distance between two points.
    counts.inputs = dispatch_.inputPoints * dispatch_.PitchOfInputs();
    if (isScalar_)
        return CScalarHullTranslationContext::Create(counts, dispatch_.HandleRegisters());
    return CVec4HullTranslationContext::Create(counts);
}

RefPtr<CILTranslator> CHullProgramDriver::CreateTranslator(CTranslationContext& context)
{
    STranslationSetup setup = DescribeTranslation(context, !isScalar_, kThreadChannels);
    // True for the first role alone, so later programs are translated as a continuation of a
    // running thread.
    setup.startsThread = role_.startsThread;
    if (isScalar_)
        return Initialized(MakeRef<CScalarHullShaderTranslator>(setup, state_, dispatch_, role_, phase_));
    return Initialized(MakeRef<CVec4HullShaderTranslator>(setup, state_, dispatch_, role_, phase_));
}

ErrorCode CHullProgramDriver::LayoutPayloadRegisters(CTranslationContext& context, CRegisterClasses* classes)
{
    // Items take registers in the order in which they are placed, so this order has to match what
    // the thread receives. Moving one item shifts all those after it.
    CPayloadLayout payload(context, program_);
    payload.Place({PayloadKind::ThreadHeader});
    if (dispatch_.mode == Mode::EightPatches)
        payload.Place({PayloadKind::ScalarHullOutputHandle});
    if (dispatch_.bringsPrimitiveId)
        payload.Place({PayloadKind::ScalarHullPrimitiveId});
    // The scalar path places the handles one register at a time, the vec4 path as a single item
    // that spans them all.
    if (isScalar_)
        for (uint32_t i = 0; i < dispatch_.HandleRegisters(); ++i)
            payload.Place({PayloadKind::ScalarHullInputHandle, i});
    else if (dispatch_.pullsInputs)
        payload.Place({PayloadKind::HullInputHandles}, dispatch_.HandleRegisters());
    // Taken after the header and the handles and before the first value that is pushed, so it
    // marks where pushed data begins.
    payloadStart = context.registers.base;
    if (dispatch_.hasDefaultLevels)
        payload.PlaceDriverValues(
            isScalar_ ? PayloadKind::ScalarHullTessellationLevels : PayloadKind::HullTessellationLevels, 1);
    payload.PlaceConstants(isScalar_ ? PayloadKind::ScalarHullConstants : PayloadKind::HullConstants);
    payload.PlacePreparedValues(shader_.bindings);
    for (uint32_t i = 0; i < dispatch_.InputRegisters(); ++i)
        payload.Place(
            HullInputItem(dispatch_, isScalar_ ? PayloadKind::ScalarHullInput : PayloadKind::HullInput, i));
    // Noted before the header's item takes the register, because BeginKernel writes its copy
    // there.
    headerCopy_ = context.registers.base;
    payload.Place({PayloadKind::HullHeader});
    return payload.Finish(classes);
}

// Messages to scratch memory take an element of the header for a part of their address, where the hardware
// has put the number of the thread.
ErrorCode CHullProgramDriver::BeginKernel(CNativeCodeEmitter& emitter)
{
    constexpr uint32_t kThreadElement = 2;
    constexpr SourceRegion kWhole = {8, 8, 1};
    CNativeEncoder& encoder = emitter.Encoder(AccessMode::Align1);
    // Appends what the encoder holds now. The source map gets an entry for it without a known
    // source, as no instruction of the shader stands behind it.
    const auto append = [&] {
        SNativeInstruction instruction = encoder.Instruction();
        const ErrorCode status = emitter.AppendNativeInstruction(instruction);
        return Ok(status) && emitter.sourceMap
                   ? emitter.sourceMap->Record(1, CInstructionMapRecorder::kUnknown)
                   : status;
    };
    // Saves all eight elements of register 0. This must come before the clearing below, or the
    // copy would lose the thread's number as well.
    encoder.BuildMovNoMask(headerCopy_, 0, 8, kWhole);
    const ErrorCode status = append();
    // Reuses the encoder's instruction, so the first move has to be appended before this line. The
    // two calls after it then redirect the move to write an immediate 0 into element 2 of register
    // 0.
    encoder.BuildMovNoMask(0, 0, 1, kScalarRegion);
    encoder.SetDestination(RegisterFile::General, 0, kThreadElement, NativeType::U32);
    encoder.SetSourceImmediate(0, 0, ImmediateType::U32);
    return Ok(status) ? append() : status;
}

// --- The kernel

RefPtr<CHullCompileDriver> CHullCompileDriver::Create(CHullShader& shader, const SHullCompileState& state)
{
    // Each path that is tried gets a driver of its own, so no dispatch or program is carried from
    // one to the other.
    return CompileOnEitherPath(ChooseHullPath(shader, state), [&](bool isScalar) {
        return Initialized(MakeRef<CHullCompileDriver>(shader, state, isScalar));
    });
}

void CHullCompileDriver::ChooseDispatch()
{
    const SHullProperties& properties = *shader_.properties;
    const SShaderILState& program = *shader_.program;
    // A count of 0 in the state means that the shader's own declaration holds.
    dispatch.inputPoints = state_.controlPoints ? state_.controlPoints : properties.inputControlPoints;
    // With default levels the points pass through, so as many leave as come in.
    dispatch.outputPoints = state_.hasDefaultLevels ? dispatch.inputPoints : properties.outputControlPoints;
    dispatch.hasDefaultLevels = state_.hasDefaultLevels;
    dispatch.insideForEdge = state_.insideForEdge;
    dispatch.exchangesEdges = state_.exchangesEdges;

    using enum TESSELLATOR_DOMAIN_TYPE;
    using enum TESSELLATOR_PARTITIONING_TYPE;
    const SHardwareFlags& hardware = shader_.compiler->flags;
    const bool isOpenGL = shader_.compiler->client == COMPILER_CLIENT_TYPE::OpenGL;
    dispatch.domain = properties.domain;
    dispatch.partitioning = properties.partitioning;
    // OpenGL's clients decide this in the state. For Direct3D it follows from the shader: only
    // quads with integer partitioning.
    dispatch.raisesInside =
        hardware.Has(Workaround::AdjustsInsideTessFactors) &&
        (isOpenGL ? state_.raisesInside : dispatch.domain == Quad && dispatch.partitioning == Integer);
    dispatch.marksSteepPatches = hardware.Has(Workaround::AdjustsFactorsForPartitioning) &&
                                 dispatch.domain != Isoline && dispatch.partitioning != PowerOfTwo;

    // One bit for each register. Direct3D sets all bits below the count, OpenGL only those that
    // are declared. With a count of 4 and only registers 0 and 3 declared, that is 0xF against
    // 0x9.
    const auto rowsOf = [isOpenGL](const auto& declared) {
        uint32_t rows = 0;
        for (uint32_t reg = 0; reg < CountRegistersOf(declared); ++reg)
            rows |= !isOpenGL || declared.IsDeclared(reg) ? 1u << reg : 0;
        return rows;
    };
    dispatch.inputs = rowsOf(*program.extraInputs);
    dispatch.patch.outputs = CountRegistersOf(*program.extraOutputs);
    dispatch.patch.constants = CountRegistersOf(*properties.patchConstantSignature);
    uint32_t parts[3] = {}; // programs of each kind
    const auto grow = [](uint32_t& count, const auto& declared) {
        count = std::max(count, CountRegistersOf(declared));
    };
    // The shader's own declarations were only a start. What phases read back counts as well as
    // what they write, so the patch has room for each row that some phase touches.
    for (const RefPtr<CHullPhase>& phase : properties.programs) {
        const bool isForPoints = phase->kind == Kind::ControlPoints;
        dispatch.inputs |= rowsOf(*phase->program->inputs);
        grow(isForPoints ? dispatch.patch.outputs : dispatch.patch.constants, *phase->program->outputs);
        grow(dispatch.patch.constants, *phase->patchOutputs);
        grow(dispatch.patch.constants, *phase->patchConstants);
        grow(dispatch.patch.outputs, *phase->controlPoints);
        ++parts[static_cast<uint32_t>(phase->kind)];
    }
    // Has to come first, since the thread count, the limit for pushed inputs and the headers
    // depend on the mode.
    ChooseMode(parts);
    if (dispatch.mode == Mode::OnePatch && !shader_.FitsOneThread()) {
        constexpr uint32_t kMostThreads = 16;
        const uint32_t forPoints =
            (dispatch.outputPoints + dispatch.pointsOfThread - 1) / dispatch.pointsOfThread;
        // Points and patch programs run in the same threads, so the larger need wins. 20 points at
        // 8 for each thread need 3 threads, 5 programs of one kind and 2 of the other need 5, so
        // there are 5. The last argument keeps one thread for a shader without output points.
        dispatch.threads = std::max({forPoints, std::min(std::max(parts[1], parts[2]), kMostThreads), 1u});
    }
    // Indexed by the mode, so the order must follow its enumerators.
    constexpr uint32_t kMostPushed[] = {64, 27, 13}; // pairs of registers
    constexpr uint32_t kMostRegisters = 110;         // of the thread, with constants
    const uint32_t constants = (CountRegistersOf(*program.constantRegisters) + 1) / 2;
    // One of three reasons is enough: too many pairs for the mode, too many registers together
    // with the constants, or several threads on hardware with the workaround. Constants count as
    // pairs, rounded up, so 7 rows are 4.
    dispatch.pullsInputs =
        dispatch.inputPoints * dispatch.PairsOfPoint() > kMostPushed[static_cast<uint32_t>(dispatch.mode)] ||
        dispatch.InputRegisters() + constants > kMostRegisters ||
        (dispatch.threads > 1 && hardware.Has(Workaround::HullInSingleThread));
    FindHeaders();
}

// Vertices begin with a header. It is longer where they have distances to planes that clip or cull.
void CHullCompileDriver::FindHeaders()
{
    // Reading is asked of the shader and every phase, but clipping only of phases for control
    // points.
    bool readsDistances = shader_.program->hasClipInputs, clips = false;
    for (const RefPtr<CHullPhase>& phase : shader_.properties->programs) {
        readsDistances |= phase->program->hasClipInputs;
        clips |= phase->kind == Kind::ControlPoints && phase->program->clipDistanceChannels != 0;
    }
    dispatch.inputHeaderRows = readsDistances ? 4 : 2;
    // Drivers of Direct3D know the headers from the vertex shader. Of threads that work on several patches
    // they are told what leaves.
    const bool isOpenGL = shader_.compiler->client == COMPILER_CLIENT_TYPE::OpenGL;
    // Counted in pairs, while inputHeaderRows counts rows: the long header is 2 here and 4 there.
    const bool isLonger = isOpenGL ? readsDistances : clips && dispatch.mode != Mode::OnePatch;
    dispatch.reportedHeaderPairs = isLonger ? 2 : 1;
}

// FamD: threads may work on several patches of Direct3D's shaders, where most of the work is for the patch or
// there are few control points.
void CHullCompileDriver::ChooseMode(const uint32_t (&parts)[3])
{
    const CShaderCompiler& compiler = *shader_.compiler;
    const Generation generation = GenerationOf(compiler.platform);
    // Holds for one patch in each thread. The multi-patch modes below replace it.
    dispatch.pointsOfThread = isScalar ? kThreadChannels : 2;
    if (!isScalar || generation != Generation::FamD || compiler.client == COMPILER_CLIENT_TYPE::OpenGL)
        return;
    uint32_t forPoints = 0, forPatch = 0; // instructions
    bool usesPrimitiveId = false;
    for (const RefPtr<CHullPhase>& phase : shader_.properties->programs) {
        (phase->kind == Kind::ControlPoints ? forPoints : forPatch) += phase->instructions;
        usesPrimitiveId |= phase->program->usesPrimitiveId;
        // Leaves the mode untouched, whatever the instruction counts say.
        if (phase->passesPointsOn)
            return;
    }
    // The primitive id is placed in the payload, too, and the limit is one point lower with it.
    const uint32_t mostPoints = usesPrimitiveId ? 28 : 29;
    constexpr uint32_t kFew = 4;
    // With 120 instructions for the patch, 40 for the points and 16 input points, eight patches
    // share a thread if the shader fits one. If the points had more work, only the second test
    // could still choose a shared thread, and 16 points would fail it.
    if (forPatch > forPoints && dispatch.inputPoints <= mostPoints && shader_.FitsOneThread()) {
        dispatch.mode = Mode::EightPatches;
        dispatch.pointsOfThread = 1;
    } else if (std::max({dispatch.inputPoints, dispatch.outputPoints, parts[1], parts[2]}) <= kFew) {
        dispatch.mode = Mode::TwoPatches;
        dispatch.pointsOfThread = kFew;
    } else {
        return;
    }
    // Reached only in the modes with several patches. It makes the payload layout reserve a place
    // for the id.
    dispatch.bringsPrimitiveId = usesPrimitiveId;
}

ErrorCode CHullCompileDriver::Initialize()
{
    constexpr uint32_t kMostPoints = 32;
    ChooseDispatch();
    // Checked after the dispatch is chosen, because the client's state can replace the declared
    // count of input points.
    if (dispatch.inputPoints > kMostPoints || dispatch.outputPoints > kMostPoints)
        return Refused();

    const Array<RefPtr<CHullPhase>>& phases = shader_.properties->programs;
    Array<SHullRole> roles;
    ErrorCode status = AssignRoles(roles);
    const auto callsMethods = [](const RefPtr<CHullPhase>& phase) { return phase->callsInterfaces; };
    // Set for all programs alike when more phases call methods than there are variants.
    const bool sharesCallDistances =
        std::ranges::count_if(phases, callsMethods) > int32_t{CSubroutinePositions::kVariants};
    uint32_t calling = 0; // programs so far that call methods of the client's choice
    for (uint32_t i = 0; i < phases.Size() && Ok(status); ++i) {
        RefPtr<CHullProgramDriver> driver =
            MakeRef<CHullProgramDriver>(*phases[i], state_, dispatch, roles[i], isScalar);
        if (!driver)
            return ErrorCode::OutOfMemory;
        // Only phases that call methods use up a variant: for no, yes, yes the numbers are 0, 0,
        // 1. From the second phase on programs[0] exists, as a failed PushBack ends the loop. All
        // programs but the last are marked as continued.
        status = driver->Compile(i == 0 ? nullptr : programs[0].Get(),
                                 {.callVariant = callsMethods(phases[i]) ? calling++ : 0,
                                  .sharesCallDistances = sharesCallDistances,
                                  .isContinued = i + 1 != phases.Size()});
        Merge(status, programs.PushBack(std::move(driver)));
    }
    return status;
}

ErrorCode CHullCompileDriver::JoinPlainKernel(CHullCompileDriver& plain)
{
    CHullProgramDriver& first = *programs[0];
    // The first program's scratch size grows to the largest among the plain kernel's programs
    // before the join: 512 against 256 and 1024 becomes 1024. Later programs were built as parts
    // of the first, so only the first ones are joined.
    for (const RefPtr<CHullProgramDriver>& program : plain.programs)
        first.scratchBytes = std::max(first.scratchBytes, program->scratchBytes);
    return first.JoinPlainKernel(*plain.programs[0]);
}

ErrorCode CHullCompileDriver::AssignRoles(Array<SHullRole>& roles) const
{
    uint32_t next[3] = {}; // threads for the programs of each kind
    bool seesPoints = false;
    PatchComponents unseen; // constants that programs wrote since all threads last met
    ErrorCode status = ErrorCode::Success;
    for (const RefPtr<CHullPhase>& phase : shader_.properties->programs) {
        SHullRole role = {.kind = phase->kind, .continuesOutputs = phase->continuesOutputs};
        // Counts the threads given out for this kind, wrapped around at the thread count. With 3
        // threads, four programs run in 0, 1, 2 and 0. One that continues the fourth takes 3 % 3 =
        // 0, the same thread.
        uint32_t& thread = next[static_cast<uint32_t>(phase->kind)];
        // What continues the work of another program runs in the same thread.
        if (!role.IsForControlPoints())
            role.thread = (role.continuesOutputs ? thread - 1 : thread++) % dispatch.threads;
        const bool needsPoints = phase->controlPoints->GetCount() != 0 && !seesPoints;
        const bool needsConstants = (ComponentsOf(*phase->patchConstants) & unseen).any();
        // A single thread runs the programs in order and never has to wait. With several, a wait
        // is needed for control points that no earlier wait covered, or for constants written
        // since the last one.
        role.waits = dispatch.threads > 1 && (needsPoints || needsConstants);
        seesPoints |= role.waits;
        // One wait covers everything written so far. The reset comes before this program's own
        // outputs are added, because those are written after the wait.
        if (role.waits)
            unseen.reset();
        if (!role.IsForControlPoints())
            unseen |= ComponentsOf(*phase->program->outputs);
        Merge(status, roles.PushBack(role));
    }
    // A shader without phases is refused here, which also keeps the accesses to the first and last
    // role within bounds.
    if (!Ok(status) || roles.Empty())
        return Refused();
    // With a single program both marks fall on the same role.
    roles[0].startsThread = true;
    roles.Back().endsThread = true;
    // OpenGL's control points wait for each other, too.
    bool isAwaited = dispatch.threads > 1 && shader_.compiler->client == COMPILER_CLIENT_TYPE::OpenGL;
    // Walks backwards, so each role learns whether a later one waits. Its own wait is added only
    // afterwards, for those before it. If only the last of three waits, the first two are awaited
    // and the last isn't.
    for (uint32_t i = roles.Size(); i-- > 0;) {
        roles[i].isAwaited = isAwaited;
        isAwaited |= roles[i].waits;
    }
    return ErrorCode::Success;
}

} // namespace OXA
