/*
 * Compiles a geometry shader for threads that take eight objects on the scalar path, or two
 * objects or a single one on the vec4 path. Create settles the order in which the paths are tried,
 * and Initialize first analyses the emits, then decides the dispatch, then builds. The dispatch is
 * the state that context, translator and payload layout share, so it has to stand before
 * BuildKernel is called. FamA and FamB get another program for clients other than OpenGL, which
 * leaves out the position and is built from the same driver with a few fields switched for the
 * time.
 */
#include "driver/geometry_driver.h"

#include "device/compiler.h"
#include "driver/path_choice.h"
#include "driver/payload_layout.h"
#include "ir/program/scalar_contexts.h"
#include "ir/program/vec4_contexts.h"
#include "native/kernel_join.h"
#include "shader/vertex_compile_state.h"
#include "translate/stage/geometry/scalar_translator.h"
#include "translate/stage/geometry/vec4_translator.h"

#include <algorithm>
#include <bit>
#include <utility>

namespace OXA {
namespace {

constexpr uint32_t kThreadChannels = 8; // of a thread, on both paths

// How the payload calls what it brings.
struct PayloadNames
{
    PayloadKind primitiveId;
    PayloadKind clipPlanes;
    PayloadKind constants;
    PayloadKind inputs;
};
// The initializers go by position, and all members have one type: a swapped pair would compile and
// place the wrong item.
constexpr PayloadNames kVec4Names = {PayloadKind::GeometryPrimitiveId, PayloadKind::GeometryClipPlanes,
                                     PayloadKind::GeometryConstants, PayloadKind::GeometryInput};
constexpr PayloadNames kScalarNames = {
    PayloadKind::ScalarGeometryPrimitiveId, PayloadKind::ScalarGeometryClipPlanes,
    PayloadKind::ScalarGeometryConstants, PayloadKind::ScalarGeometryInput};

} // namespace

CGeometryCompileDriver::CGeometryCompileDriver(CGeometryShader& shader, const SVertexCompileState& state,
                                               bool isScalar)
    : CCompileDriver(shader), isScalar(isScalar), geometryShader_(shader), state_(state)
{
}

RefPtr<CGeometryCompileDriver> CGeometryCompileDriver::Create(CGeometryShader& shader,
                                                              const SVertexCompileState& state)
{
    constexpr uint32_t kMostVertices = 6;
    const auto compile = [&](bool isScalar, bool maySpill = true) {
        const auto driver = MakeRef<CGeometryCompileDriver>(shader, state, isScalar);
        // Set between construction and Initialized, because Initialize already reads it when it
        // describes the kernel.
        if (driver)
            driver->maySpill_ = maySpill;
        return Initialized(driver);
    };
    const CShaderCompiler& compiler = *shader.compiler;
    const Generation generation = GenerationOf(compiler.platform);
    SPathChoice choice = ChoosePath(shader);
    // Threads of FamC have few registers for the points of eight patches.
    choice.startsScalar &= generation >= Generation::FamD || shader.VerticesOfInput() <= kMostVertices;
    // Scratch memory is slower for eight objects than for two.
    if (choice.mayBeScalar && choice.startsScalar &&
        (generation < Generation::FamD || compiler.client != COMPILER_CLIENT_TYPE::OpenGL)) {
        if (RefPtr<CGeometryCompileDriver> driver = compile(true, false))
            return driver;
        // The vec4 path now goes first. mayBeScalar stays as it is, and from here on compile is
        // called with its default, which allows spilling.
        choice.startsScalar = false;
    }
    return CompileOnEitherPath(choice, compile);
}

ErrorCode CGeometryCompileDriver::Initialize()
{
    ErrorCode status = geometryShader_.AnalyseEmits(isScalar, dispatch.emits);
    // Reads what the analysis found about the emits, and so comes after it.
    ChooseDispatch();
    SKernelFigures figures;
    if (Ok(status))
        status = BuildKernel(DescribeKernel(), &figures);
    if (figures.isGivenUp)
        return ErrorCode::Failure; // another path follows
    isSingleBlock = figures.isSingleBlock;
    // Comes after the main kernel, whose rowsOfVertex and isSingleBlock it builds upon.
    if (Ok(status) && GenerationOf(compiler_.platform) <= Generation::FamB &&
        compiler_.client != COMPILER_CLIENT_TYPE::OpenGL)
        status = BuildFirstProgram();
    return Ok(status) ? PackProgram() : status;
}

void CGeometryCompileDriver::ChooseDispatch()
{
    constexpr uint32_t kMostVertices = 16; // of two primitives each
    const auto has = [&](Workaround workaround) { return compiler_.flags.Has(workaround); };
    const SGeometryProperties& properties = *geometryShader_.properties;
    dispatch.vertices = geometryShader_.VerticesOfInput();
    // A shader that declares no invocations runs once.
    dispatch.instances = std::max(properties.invocations, 1u);
    dispatch.rotatesInputs = geometryShader_.RotatesInputs();
    dispatch.hasAdjacency = properties.inputPrimitive == GSHADER_INPUT_PRIMITIVE_TYPE::TriangleAdjacency;
    const bool hasInstances = properties.invocations > 1 || (!isScalar && program_.allowsGeometryInstanceId);
    dispatch.countsInData = !dispatch.emits.isCounted && GenerationOf(compiler_.platform) >= Generation::FamC;
    // A thread of its own for each primitive. Without instances, a patch of 17 vertices needs it;
    // with instances the same patch may share a thread, as both objects read the same vertices.
    // The two workarounds apply either way.
    dispatch.isAlone =
        !isScalar && ((!hasInstances && dispatch.vertices > kMostVertices) ||
                      (program_.usesPrimitiveId && has(Workaround::SingleObjectForPrimitiveId)) ||
                      (dispatch.hasAdjacency && has(Workaround::SingleAdjacencyPrimitive)));
    dispatch.sharesPrimitive = hasInstances && !dispatch.isAlone;

    constexpr uint32_t kLargePatch = 5;
    const bool isLargePatch = TakesPatches() && dispatch.vertices >= kLargePatch;
    constexpr uint32_t kMostRegisters = 123; // that leave a thread enough to work with
    const uint32_t constants =
        (CountRegistersOf(*program_.constantRegisters) + 1) / 2 + (std::popcount(state_.clipPlanes) + 1) / 2;
    // The counts below read vertices, isAlone, sharesPrimitive and rotatesInputs, so those are set
    // above. Inputs that fit alone may still be too many with the constants: 96 registers pass the
    // first test, but 28 more for constants and clip planes make 124, and the payload then brings
    // no inputs.
    dispatch.pullsInputs = CountInputRegisters() > MostInputRegisters() ||
                           (!isScalar && CountInputRegisters() + constants > kMostRegisters) ||
                           (isLargePatch && has(Workaround::PullsLargePatches));
    dispatch.releasesInputs = dispatch.pullsInputs && GenerationOf(compiler_.platform) <= Generation::FamB;
    if (program_.hasClipInputs)
        dispatch.headerRows = 4;
}

bool CGeometryCompileDriver::TakesPatches() const
{
    // Holds as long as the patches stand last in the enumeration, with Patch1 in front.
    return geometryShader_.properties->inputPrimitive >= GSHADER_INPUT_PRIMITIVE_TYPE::Patch1;
}

// Of the payload, if it brings them all. Patches are measured without what only fills a pair.
uint32_t CGeometryCompileDriver::CountInputRegisters() const
{
    // Three vertices with five inputs have three pairs each. That makes 9 registers for a shared
    // or single primitive, 72 on the scalar path with one for each component, and 18 for two
    // primitives on the vec4 path, or 15 if they are patches.
    const uint32_t inputs = program_.inputs->GetCount(), pairs = (inputs + 1) / 2;
    if (dispatch.sharesPrimitive || dispatch.isAlone)
        return dispatch.vertices * pairs;
    if (isScalar)
        return dispatch.vertices * 2 * pairs * kChannelCount;
    return dispatch.vertices * (TakesPatches() ? inputs : 2 * pairs);
}

uint32_t CGeometryCompileDriver::MostInputRegisters() const
{
    constexpr uint32_t kMost = 96, kMostOfPatch = 32, kMostInTwoOrders = 40;
    // Asked first, so patches on the scalar path have this limit too. Six vertices with four
    // inputs take exactly 96 registers; with a fifth input they take 144 and are pulled.
    if (isScalar)
        return kMost;
    if (TakesPatches())
        return kMostOfPatch;
    // Programs that choose a vertex at run time need the turned ones side by side.
    const bool copiesTurned =
        dispatch.rotatesInputs && (program_.use.indexesInputs || program_.inputs->HasIndexing());
    return copiesTurned ? kMostInTwoOrders : kMost;
}

SKernelForm CGeometryCompileDriver::DescribeKernel() const
{
    // Serves both programs. A kernel that may not spill isn't required either, since Create has
    // another way to go on.
    return {.simdWidth = isScalar ? kThreadChannels : 0,
            .channels = ThreadChannels(),
            .hasHalfRegisters = dispatch.isAlone,
            .isRequired = maySpill_};
}

ErrorCode CGeometryCompileDriver::BuildFirstProgram()
{
    // The translator of this build overwrites rowsOfVertex. The exchange below moves its value to
    // firstRowsOfVertex and brings back the one of the main program: with 6 rows before and 5 now,
    // 5 goes to the first program and 6 stays.
    const uint32_t rows = rowsOfVertex;
    dispatch.leavesOutPosition = true;
    SKernelForm form = DescribeKernel();
    form.variant = form.callVariant = 1; // its calls have distances of their own
    form.code = &firstCode;
    SKernelFigures figures;
    const ErrorCode status = BuildKernel(form, &figures);
    // Holds for the record only if both programs consist of one block.
    isSingleBlock &= figures.isSingleBlock;
    // Taken back after a failed build too, so that later readers of the dispatch see the main
    // program.
    dispatch.leavesOutPosition = false;
    firstRowsOfVertex = std::exchange(rowsOfVertex, rows);
    return status;
}

// Each of two programs is followed by its own.
ErrorCode CGeometryCompileDriver::JoinPlainKernel(CCompileDriver& plain)
{
    // The cast requires that the plain driver is one for geometry as well.
    CChunkBuffer& first = static_cast<CGeometryCompileDriver&>(plain).firstCode.Bytes();
    const ErrorCode status = CCompileDriver::JoinPlainKernel(plain);
    return Ok(status) ? JoinKernels(firstCode.Bytes(), first, compiler_.platform) : status;
}

RefPtr<CTranslationContext> CGeometryCompileDriver::CreateContext()
{
    if (isScalar)
        return CScalarGeometryTranslationContext::Create(CountRegisters(), dispatch.vertices,
                                                         dispatch.HandleRegisters());
    // A thread with a single primitive takes two registers for a value. The payload layout and the
    // kernel form follow the same flag, and the three have to agree.
    return CVec4GeometryTranslationContext::Create(
        {.counts = CountRegisters(),
         .vertices = dispatch.vertices,
         .registersPerValue = dispatch.isAlone ? 2u : 1u,
         .dispatch = dispatch.isAlone           ? GeometryDispatch::OnePrimitive
                     : dispatch.sharesPrimitive ? GeometryDispatch::TwoInstances
                                                : GeometryDispatch::TwoPrimitives,
         .pullsInputs = dispatch.pullsInputs});
}

template <class Translator>
RefPtr<CILTranslator> CGeometryCompileDriver::CreateTranslatorOf(CTranslationContext& context)
{
    // Loops are known by their addresses, which hold until a long program is packed behind its translation.
    if (!dispatch.emits.endingLoops.Empty() && !Ok(geometryShader_.AnalyseEmits(isScalar, dispatch.emits)))
        return {};
    RefPtr<Translator> translator = Initialized(
        MakeRef<Translator>(DescribeTranslation(context, !isScalar, ThreadChannels()), state_, dispatch));
    // Read here because the type of the translator is still known. Every translation replaces the
    // value, so it belongs to the program that was built last.
    if (translator)
        rowsOfVertex = translator->RowsOfVertex();
    return translator;
}

RefPtr<CILTranslator> CGeometryCompileDriver::CreateTranslator(CTranslationContext& context)
{
    return isScalar ? CreateTranslatorOf<CScalarGeometryShaderTranslator>(context)
                    : CreateTranslatorOf<CVec4GeometryShaderTranslator>(context);
}

ErrorCode CGeometryCompileDriver::LayoutPayloadRegisters(CTranslationContext& context,
                                                         CRegisterClasses* classes)
{
    const PayloadNames& names = isScalar ? kScalarNames : kVec4Names;
    CPayloadLayout payload(context, program_, dispatch.isAlone);
    payload.Place({PayloadKind::ThreadHeader});
    if (isScalar)
        payload.Place({PayloadKind::ScalarGeometryOutputHandle});
    if (dispatch.BringsPrimitiveId(program_))
        payload.Place({names.primitiveId});
    for (uint32_t i = 0; i < dispatch.HandleRegisters() && isScalar; ++i)
        payload.Place({PayloadKind::ScalarGeometryInputHandle, i});
    // The cast holds because CreateContext makes a vec4 context whenever the path isn't scalar.
    if (dispatch.pullsInputs && !isScalar)
        payload.PlaceRun({PayloadKind::GeometryInputHandles},
                         static_cast<CVec4GeometryTranslationContext&>(context).inputHandleCount);
    // A lone primitive has its registers counted in halves, so a base of 4 means register 2.
    payloadStart = context.registers.base / (dispatch.isAlone ? 2 : 1);

    payload.PlaceDriverValues(names.clipPlanes, (std::popcount(state_.clipPlanes) + 1) / 2);
    payload.PlaceConstants(names.constants);
    payload.PlacePreparedValues(shader_.bindings);
    PlaceInputs(payload);
    return payload.Finish(classes);
}

// The hardware delivers pairs of inputs, and at least one for each vertex. Objects that share a primitive
// have one pair in a register; others have a register for each input, or for each of its components.
void CGeometryCompileDriver::PlaceInputs(CPayloadLayout& payload)
{
    constexpr uint32_t kAllChannels = 0xF;
    const CShaderInputDecl& inputs = *program_.inputs;
    // The highest number is included, and numbers that were never declared are passed over. Pulled
    // inputs are marked as well.
    for (uint32_t reg = 0; reg <= inputs.GetMaxNumber(); ++reg)
        if (inputs.IsDeclared(reg))
            findings.MarkInput(reg, kAllChannels, 0);
    const uint32_t pairs = std::max((inputs.GetCount() + 1) / 2, 1u);
    inputReadLength = dispatch.pullsInputs ? 0 : pairs;
    const uint32_t ofInput = isScalar ? kChannelCount : 1;
    // Registers for one vertex, first those with an input and then those that the hardware fills.
    // Three inputs give 3 of 4 on the vec4 path, 12 of 16 on the scalar path, and 2 of 2 for a
    // shared primitive. Without inputs, one pair still arrives and is skipped.
    const uint32_t declared =
        dispatch.sharesPrimitive ? (inputs.GetCount() + 1) / 2 : ofInput * inputs.GetCount();
    const uint32_t delivered = dispatch.sharesPrimitive ? pairs : 2 * ofInput * pairs;
    // On the vec4 path the places of a vertex are counted with those that stay empty.
    uint32_t place = 0;
    // With three inputs, vertex 1 starts at place 4 on the vec4 path, past the empty one, but at
    // place 12 on the scalar path, where only the registers are skipped.
    for (uint32_t vertex = 0; vertex < dispatch.vertices && !dispatch.pullsInputs; ++vertex) {
        for (uint32_t i = 0; i < declared; ++i)
            payload.PlaceVec4({isScalar ? kScalarNames.inputs : kVec4Names.inputs, vertex, place++});
        payload.Skip(delivered - declared);
        place += isScalar ? 0 : delivered - declared;
    }
}

} // namespace OXA
