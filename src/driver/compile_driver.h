// One compile of a shader: from its program to a finished kernel, and to what the client must know to
// launch it.
//
// The shader object creates the driver of its stage, which compiles at once, and reads the kernel and the
// figures from it. A stage says what its compiles are made of:
//
//     class CVertexCompileDriver : public CCompileDriver
//     {
//         RefPtr<CTranslationContext> CreateContext() override;                  // register numbers
//         RefPtr<CILTranslator> CreateTranslator(CTranslationContext&) override; // from the program to IR
//         ErrorCode LayoutPayloadRegisters(CTranslationContext&, CRegisterClasses*) override;
//     };
#pragma once

#include "driver/output_record.h"
#include "driver/resource_bindings.h"
#include "ir/program/compile_host.h"
#include "native/code_buffer.h"
#include "native/instruction_map.h"
#include "native/post_pass/post_pass.h"
#include "pipeline/pass_pipeline.h"

namespace OXA {

class CILTranslator;
class CNativeCodeEmitter;
class CShaderCompiler;
struct SRegisterCounts;
struct SShaderILState;
struct STranslationSetup;

class CCompileDriver;

// How a kernel is dispatched.
struct SKernelForm
{
    uint32_t simdWidth = 0;        // see SPipelineRequest
    uint32_t channels = 8;         // that a thread executes at once
    bool hasHalfRegisters = false; // see RegisterLayout::Pairs
    uint32_t variant = 0;          // among the kernels of the shader
    // Among those variants for which function tables have a distance to each method: programs of one kernel
    // take several.
    uint32_t callVariant = variant;
    bool sharesCallDistances = false; // more programs than that call methods
    // Others are given up when they need more registers than there are.
    bool isRequired = true;
    // The kernel for sixteen channels follows, and may start from this one's program.
    bool isWidenedNext = false;
    CNativeCode* code = nullptr;     // null: that of the driver
    uint32_t renderTargets = 0;      // see SEmittedStage
    bool isPlainPixelShader = false; // see SPipelineRequest
    SThreadGroup* threadGroup = nullptr;
    uint32_t privateBytes = 0; // see SPipelineRequest
    // A kernel may be several programs, each with a driver. The first one's has the code of all.
    CCompileDriver* partOf = nullptr;
    bool isContinued = false; // another program follows, so that nothing is finished yet
};

// What is known of a kernel when it is built.
struct SKernelFigures
{
    bool isGivenUp = false; // there is no code
    bool isSingleBlock = false;
    SPipelineResult pipeline;
    uint32_t scratchRegisters = 0;
    uint32_t cyclesPerQuarter = 0;    // see FinishingSteps
    uint32_t firstGroupDimension = 0; // along which a compute thread's lanes count
};

class CCompileDriver : public RefCounted, public ICompileHost
{
public:
    explicit CCompileDriver(CShader& shader);

    // --- What the compile found out for the output record.
    CNativeCode code;
    CInstructionMapRecorder sourceMap; // of a kernel that is measured or debugged
    bool isMeasured;                   // the client reads the map along with the counters
    SCompileFindings findings;
    uint64_t usedCounters = 0;
    uint32_t scratchBytes = 0; // of memory, for each thread

    // Only if the kernel is measured.
    ErrorCode CopyInstructionMaps(SCompilerOutputCommon& output) const;
    // See measured_kernels.h.
    virtual ErrorCode JoinPlainKernel(CCompileDriver& plain);

    // When the last kernel is built: the program keeps only the inputs that it reads.
    ErrorCode CloseProgram();

    // --- For the steps of the compile.
    SCompileSubject Subject() const override;
    CShaderILFunctionList* Functions(ILFunctionKind kind) const override;
    void FillOptions(bool isVec4, SCompileOptions& options) const override;

protected:
    // The program waits for the next compile of its shader in less memory.
    ErrorCode PackProgram();

    ~CCompileDriver() override;

    // The kernels that follow do without these steps.
    void LeaveOut(std::initializer_list<CompileOption> steps);
    // Translates, optimises and emits the program, and finishes the code.
    ErrorCode BuildKernel(const SKernelForm& form, SKernelFigures* figures = nullptr);
    virtual RefPtr<CTranslationContext> CreateContext() = 0;
    virtual RefPtr<CILTranslator> CreateTranslator(CTranslationContext& context) = 0;

    // Native code in front of the first program.
    virtual ErrorCode BeginKernel(CNativeCodeEmitter&) { return ErrorCode::Success; }

    SRegisterCounts CountRegisters() const;
    STranslationSetup DescribeTranslation(CTranslationContext& context, bool isVec4, uint32_t simdMode) const;

    CShader& shader_;
    const CShaderCompiler& compiler_;
    SShaderILState& program_;
    SCompileOptions options_; // of the program that is being compiled

private:
    struct Attempt;

    ErrorCode PrepareEmitter(const SKernelForm& form);
    bool SharesCallDistances(const SKernelForm& form) const;
    ErrorCode Translate(Attempt& attempt, uint32_t spillRoom);
    void PackLongFunctions();
    RefPtr<CIRProgram> ProgramFor(const Attempt& attempt);
    ErrorCode FilterThreads(const CIRProgram& program);
    ErrorCode Emit(Attempt& attempt, const SKernelForm& form, SKernelFigures& figures);
    // For another attempt to reach what the branches of this one didn't. A failure if that is all there is.
    ErrorCode BringTargetsCloser(const SKernelForm& form);
    ErrorCode DivideLoops(const SKernelForm& form, bool& isDivided);
    // As the hardware counts it for each thread.
    uint32_t ScratchSizeFor(uint32_t bytes) const;

    const CShaderResourceBindings resources_;
    uint32_t callVariant_ = 0;
    RefPtr<CNativeCodeEmitter> emitter_;
    MemoryOrder order_; // that some program of the kernel needs
    // Steps that needed too many registers in one of the kernels. The next ones do without them, too.
    CompileOptionSet without_;
    RefPtr<CIRProgram> widened_; // what the next kernel starts from
};

} // namespace OXA
