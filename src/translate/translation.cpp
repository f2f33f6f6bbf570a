// From the input program of a shader to its IR.
#include "il/functions.h"
#include "il/il_state.h"
#include "ir/flat_list.h"
#include "ir/graph/flow_graph_builder.h"
#include "ir/program/ir_program.h"
#include "ir/program/translation_context.h"
#include "translate/translator.h"

namespace OXA {
namespace {

// Bodies of interface calls become part of their callers. A recursive one can't, so that a call of it
// fails.
bool IsInlined(const CShaderILFunction& function)
{
    return function.Kind() == ILFunctionKind::InterfaceBody && function.Calls().reachable &&
           !function.Calls().recursive;
}

ProgramPath PathOf(const CILTranslator& translator)
{
    const STranslationSetup& setup = translator.setup;
    const auto denormals = [&](OXA_FLOAT_DENORM_MODE mode) {
        return setup.program ? FindDenormModes(setup, translator, mode) : 0;
    };
    const uint32_t kept = denormals(OXA_FLOAT_DENORM_MODE::Keep);
    return {.isVec4 = setup.isVec4,
            .hasHalfRegisters = setup.HasHalfRegisters(),
            .simdMode = setup.simdMode,
            .hasDiscard = translator.HasDiscard(),
            .keptDenormals = kept,
            .setsDenormals = (kept | denormals(OXA_FLOAT_DENORM_MODE::Flush)) != 0,
            .hasInfinities = setup.client != COMPILER_CLIENT_TYPE::Direct3D9,
            .shader = setup.program,
            .bindings = setup.bindings};
}

} // namespace

RefPtr<CIRProgram> CIRProgram::Create(ICompileHost& host, CILTranslator& translator,
                                      CTranslationContext& context)
{
    RefPtr<CIRProgram> program = MakeRef<CIRProgram>(translator.setup.platform, translator.setup.hardware);
    if (program) {
        // The host must be set before Attach, which copies it into the context. Attach in turn
        // must come before Initialized, as Initialize works with the translator, the context and
        // the path.
        program->host = &host;
        program->Attach(translator, context);
    }
    return Initialized(std::move(program));
}

// Takes the addresses of both objects, so they must live as long as the program uses them.
void CIRProgram::Attach(CILTranslator& newTranslator, CTranslationContext& newContext)
{
    translator = &newTranslator;
    context = &newContext;
    path = PathOf(newTranslator);
    context->host = host;
    context->Attach(home, declarations);
}

void CIRProgram::Reuse(CILTranslator& newTranslator, CTranslationContext& newContext)
{
    Attach(newTranslator, newContext);
    // What is used counts from the base, so the saved total is brought to that scale: 200 saved
    // with a base of 120 gives 80. The base must not lie above the saved count. This follows
    // Attach, which puts the new context in place.
    context->registers.used = savedRegisterCount - context->registers.base;
    isReused = true;
}

ErrorCode CIRProgram::Initialize()
{
    subject = host->Subject();
    isOpenCL = subject.client == COMPILER_CLIENT_TYPE::OpenCL;
    // Direct3D binds nothing for reading that a program may write.
    mayWriteResources =
        subject.client >= COMPILER_CLIENT_TYPE::OpenGL && path.shader && path.shader->use.writesBuffers;
    const bool isVec4 = translator->IsVec4();
    host->FillOptions(isVec4, options);
    // Comes after FillOptions, so that the host's choice does not replace it. Whole inputs are not
    // pruned when single channels are, or when the stage fetches its inputs itself.
    if (options[CompileOption::PruneInputChannels] || translator->FetchesInputs())
        options[CompileOption::PruneInputs] = 0;
    features.Set(IRFeature::LongLatency, isVec4);
    features.enabled = false;

    ErrorCode status = translator->DeclarePayloadRegisters();
    if (Ok(status))
        status = DeclareReturnRegisters();
    if (Ok(status))
        status = translator->PrepareInputRegisters();
    if (!Ok(status))
        return status;

    // Callers take in what is translated before them.
    status = TranslateSubroutines();
    if (Ok(status))
        status = TranslateList(host->Functions(ILFunctionKind::Entry), embedded);
    if (Ok(status))
        status = TranslateList(host->Functions(ILFunctionKind::Main), functions);
    return Ok(status) ? IndexFunctions() : status;
}

// The thread brings nothing for them; they are declared so that they have a definition.
ErrorCode CIRProgram::DeclareReturnRegisters()
{
    constexpr uint32_t kStackRegisters = 9;
    const SPayloadItem undefined{PayloadKind::Undefined};
    ErrorCode status = ErrorCode::Success;
    if (context->returnStackSize) {
        // 18 registers in SIMD4 and 9 otherwise. The size of the return stack only decides whether
        // there is one, not how many registers are declared.
        const uint32_t registers = translator->GetSimdMode() == 4 ? 2 * kStackRegisters : kStackRegisters;
        context->returnStack.Set(context->translated.Take(registers));
        context->DeclareSpecialRegister(status, undefined, context->returnStack(), registers);
    }
    for (uint32_t i = 0; i < context->functionSlots; ++i)
        context->DeclareSpecialRegister(status, undefined, context->firstFunctionSlot + i);
    return status;
}

// Puts callees before callers: a body is ready once none of its inlined callees is left to
// translate. If A calls B and C, and B calls C, the counts are 2, 1 and 0, and the order becomes
// C, B, A. A cycle would never get to 0, so recursive bodies must stay out.
ErrorCode CIRProgram::TranslateSubroutines()
{
    const CShaderILFunctionList* list = host->Functions(ILFunctionKind::InterfaceBody);
    const uint32_t count = list ? list->Size() : 0;
    Array<uint32_t> callees; // of each function: those that must be translated first
    Array<CShaderILFunction*> ready;
    // Counting relies on zeros from Resize. The array is reached by position in the list here and
    // by Index() below, so the two must agree.
    ErrorCode status = callees.Resize(count);
    for (uint32_t i = 0; i < count && Ok(status); ++i) {
        CShaderILFunction* function = list->GetFunction(i);
        if (!function || !IsInlined(*function))
            continue;
        for (const CShaderILFunction* callee : function->Calls().callees)
            callees[i] += IsInlined(*callee);
        if (callees[i] == 0)
            status = ready.PushBack(function);
    }
    // The array grows while it is walked, so its size is read anew each turn. The reference taken
    // below is to the function itself and not to an element, so it survives a PushBack that moves
    // the array.
    for (uint32_t next = 0; next < ready.Size() && Ok(status); ++next) {
        const CShaderILFunction& source = *ready[next];
        // Stored under Number(), while the counts go by Index(). A failed translation gives null
        // and leaves the reason in the status.
        if (RefPtr<CIRFunction> function = TranslateFunction(status, *ready[next]))
            status = subroutines.Insert(source.Number(), std::move(function));
        // A caller must appear here as often as its own list names this body. With fewer entries
        // its count would stay above 0 and it would not be translated.
        for (CShaderILFunction* caller : source.Calls().callers)
            if (IsInlined(*caller) && --callees[caller->Index()] == 0)
                Merge(status, ready.PushBack(caller));
    }
    return status;
}

// Those that are called. A program that has taken in all its functions is as simple as one that never had
// any.
ErrorCode CIRProgram::TranslateList(const CShaderILFunctionList* list, Array<RefPtr<CIRFunction>>& translated)
{
    const uint32_t count = list ? list->Size() : 0;
    ErrorCode status = ErrorCode::Success;
    for (uint32_t i = 0; i < count && Ok(status); ++i) {
        CShaderILFunction* source = list->GetFunction(i);
        // Entry functions are taken whether or not something calls them. One that fails appends a
        // null and ends the loop through the status.
        if (source && (source->Kind() == ILFunctionKind::Entry || source->Calls().reachable))
            Merge(status, translated.PushBack(TranslateFunction(status, *source)));
    }
    return status;
}

RefPtr<CIRFunction> CIRProgram::TranslateFunction(ErrorCode& status, CShaderILFunction& source)
{
    RefPtr<CIRFunction> function = MakeRef<CIRFunction>(*this, source);
    Merge(status, function ? function->Translate() : ErrorCode::OutOfMemory);
    // The status may carry a failure from before the call; the function is dropped then too.
    if (!Ok(status))
        function.Reset();
    return function;
}

ErrorCode CIRFunction::Translate()
{
    CILTranslator& translator = *program.translator;
    flowGraph = MakeRef<CFlowGraph>(program, *this);
    if (!flowGraph)
        return ErrorCode::OutOfMemory;
    // The block is declared before the builder that refers to it, and so outlives it. With a
    // builder set, the translator hands on instructions in portions instead of keeping them all
    // until the end.
    CIRBlock block(program.home);
    CFlowGraphBuilder builder(*flowGraph, block, program.options[CompileOption::LinkBlocks] != 0);
    block.builder = &builder;
    ErrorCode status = translator.TranslateFunction(*source, block);

    // These are called by an operation of their own, which finds them in every function.
    const CShaderILFunctionList* shared = program.host->Functions(ILFunctionKind::Shared);
    // Their instructions go into the same block behind the function's own, so they must be there
    // before the builder runs.
    for (uint32_t i = 0; shared && i < shared->Size() && Ok(status); ++i)
        if (CShaderILFunction* function = shared->GetFunction(i); function && function->Calls().reachable)
            status = translator.TranslateFunction(*function, block);

    return Ok(status) ? builder.Run() : status;
}

} // namespace OXA
