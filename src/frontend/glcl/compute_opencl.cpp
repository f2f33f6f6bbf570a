// Kernels of OpenCL, from the runtime's program to the record that it gets.
#include "frontend/glcl/compute_kernel.h"

#include "device/compiler.h"
#include "driver/compile_entry.h"
#include "driver/compute_driver.h"
#include "opencl.h"
#include "shader/compute_compile_state.h"

#include <algorithm>
#include <cstring>
#include <utility>

namespace OXA {
namespace {

// Makes, compiles and deletes OpenCL kernels for the runtime's entry points. A compile entry
// checks the GPU's generation and the input, then hands the arithmetic options to CompileKernel,
// which attaches the compiler, sets options, prepares the program, checks declarations and runs
// the driver. The Fill overloads then copy the driver's results into the record of the respective
// family. The runtime holds a kernel under another interface's pointer type, so each entry that
// uses one has to go through FindKernel. Records belong to the caller until the delete function of
// the same family frees them.
constexpr ErrorCode kNoKernel{};

// The runtime's pointer is that of the interface.
COpenCLKernel* FindKernel(CComputeShaderIfc* shader)
{
    // Undoes CreateComputeShaderOpenCL's cast first, then steps down to the class. Going straight
    // to COpenCLKernel would skip the pointer adjustment that a class with two bases may need.
    // Null stays null; any other pointer must have come from CreateComputeShaderOpenCL.
    return static_cast<COpenCLKernel*>(reinterpret_cast<COpenCLKernelIfc*>(shader));
}

// Both compile entries fill this by position. All four fields are bool, so reordering them would
// exchange options without a compile error.
struct Arithmetic
{
    bool ignoresZeroSign;
    bool ignoresNonFinite;
    bool changesRounding;
    bool fusesMultiplyAdds;
};

// Each option is written whether it is true or false, so that nothing lingers from an earlier
// compile of the same kernel. A failed setting doesn't stop the later ones; the results are merged
// into one status.
ErrorCode SetOptions(CComputeShader& shader, const Arithmetic& arithmetic)
{
    const auto set = [&](CompileOption option, bool value) {
        return shader.SetCompileOption(static_cast<uint32_t>(option), value);
    };
    ErrorCode status = set(CompileOption::IgnoreZeroSign, arithmetic.ignoresZeroSign);
    Merge(status, set(CompileOption::IgnoreNonFinite, arithmetic.ignoresNonFinite));
    Merge(status, set(CompileOption::ChangeRounding, arithmetic.changesRounding));
    Merge(status, set(CompileOption::FuseMultiplyAdds, arithmetic.fusesMultiplyAdds));
    // The program is prepared once for all compiles, of which each has its own arithmetic: some may fuse,
    // which they do later, and some meet operands that are no numbers.
    for (const CompileControl control :
         {CompileControl::FuseMultiplyAdds, CompileControl::SelectToMinMax, CompileControl::MoveToMinMax})
        Merge(status, shader.SetCompileControl(static_cast<uint32_t>(control), false));
    return status;
}

// Looks at the layout of every stage, not just compute. The limit is inclusive: with a last index
// of 10, a surface at 10 fits and one at 11 makes the whole layout unfit.
bool FitsLayout(const CShaderCompiler& compiler)
{
    return std::ranges::all_of(compiler.layout.stages, [&](const SStageBindingLayout& stage) {
        return stage.openCLSurface <= compiler.hardware.lastBindingTableIndex;
    });
}

// Fills the fields that both families' records have under the same names, which is why it is a
// template. It needs a driver that has finished compiling.
template <class Output>
ErrorCode Describe(const CComputeShader& shader, CComputeCompileDriver& driver, Output& output)
{
    output.waitsForThreads = driver.Synchronizes(driver.width);
    output.reachesOtherMemory = driver.figures.pipeline.reachesOtherMemory;
    output.simdWidth = driver.width;
    output.constantRegisters = driver.constantPairs;
    output.driverRegisters = driver.driverValues;
    output.pressure = driver.figures.pipeline.pressure;
    output.privateMemoryBytes = shader.properties->privateBytes;
    output.sharedMemoryBytes = shader.properties->sharedBytes;
    output.scratchBytes = driver.scratchBytes;
    // Has to come before the copy, so that the record gets the code as it stands after this step.
    // If it fails, nothing is copied and its error is returned.
    const ErrorCode status = FillKernelUp(driver.Code(), shader.compiler->hardware);
    return Ok(status) ? CopyPlainKernel(driver.Code(), output.kernel, output.kernelBytes) : status;
}

ErrorCode Fill(CComputeShader& shader, CComputeCompileDriver& driver,
               SCompilerOutputComputeShaderOpenCL_FamC& output)
{
    output.ownRegistersFirst = driver.ownRegistersFirst;
    ErrorCode status = Describe(shader, driver, output);
    // Maps are copied only for measured compiles; otherwise the record's map fields are left as
    // they were.
    if (driver.isMeasured)
        Merge(status, driver.sourceMap.CopyMaps(output.instructionMaps, output.instructionMapBytes));
    return status;
}

ErrorCode Fill(CComputeShader& shader, CComputeCompileDriver& driver,
               SCompilerOutputComputeShaderOpenCL_FamA& output)
{
    output.promotedArrays = driver.figures.pipeline.promotedArrays;
    ErrorCode status = Describe(shader, driver, output);
    // In this family the maps are part of the common record, so the code below copies them there
    // and not into the outer record.
    Merge(status, FillCommonOutput(shader, driver.findings, output.common));
    if (driver.isMeasured)
        Merge(status,
              driver.sourceMap.CopyMaps(output.common.instructionMaps, output.common.instructionMapBytes));
    return status;
}

// Splits the work into two closures for CompileToRecord. They share the driver variable: the first
// sets it and the second dereferences it, so filling is valid only after a compile that succeeded.
template <class Output>
ErrorCode CompileKernel(CShaderCompiler* compiler, COpenCLKernel& kernel, const Arithmetic& arithmetic,
                        const SComputeCompileState& state, Output*& output)
{
    CComputeShader& shader = *kernel.shader;
    RefPtr<CComputeCompileDriver> driver;
    const auto compile = [&] {
        // The order matters: the null test guards both dereferences, and a compiler that can't be
        // attached is refused before its layout is looked at.
        if (!compiler || !kernel.Attach(*compiler) || !FitsLayout(*compiler))
            return Refused();
        // The payload doesn't tell how many groups there are.
        if (shader.properties->groupCount != 0)
            return Refused();
        // Taken anew for each compile, since another compiler may bring another layout, and set
        // before the program is prepared.
        shader.bindings = {true, compiler->layout[SHADER_TYPE::Compute]};
        ErrorCode status = SetOptions(shader, arithmetic);
        if (Ok(status))
            status = PrepareProgram(shader);
        if (Ok(status)) // runtimes may have declared more since that was done
            status = shader.CheckDeclarations();
        if (!Ok(status))
            return status;
        // An empty result is reported as lack of memory.
        driver = CompileComputeKernels(shader, state);
        return driver ? ErrorCode::Success : ErrorCode::OutOfMemory;
    };
    return CompileToRecord(shader, output, compile,
                           [&](Output& record) { return Fill(shader, *driver, record); });
}

// Taking the array by reference keeps its length of 3 in the type. Each pointer is cleared as it
// is freed, so none is left dangling in the record.
void DeleteMaps(uint32_t* (&maps)[3])
{
    for (uint32_t*& map : maps)
        FreeBytes(std::exchange(map, nullptr));
}

} // namespace

// Returns 1 with the kernel in the reference, or 0 with null there. The shader is created without
// a compiler, because each compile brings its own.
int CreateComputeShaderOpenCL(SHADER_VERSION_TYPE version, CComputeShaderIfc*& shader)
{
    shader = nullptr;
    RefPtr<CComputeShader> created = CComputeShader::Create(nullptr, {}, version);
    if (!created)
        return 0;
    created->clientFlag = true;
    // The conversion to the interface must happen here, before the reinterpret_cast: FindKernel
    // expects exactly this base's address. The shader was moved away, so its flag had to be set
    // earlier.
    COpenCLKernelIfc* const kernel = new COpenCLKernel(std::move(created));
    shader = reinterpret_cast<CComputeShaderIfc*>(kernel);
    return kernel != nullptr;
}

void DeleteComputeShaderOpenCL(CComputeShaderIfc*& shader)
{
    // Clears the caller's pointer before deleting. Null is allowed, as deleting null does nothing.
    delete FindKernel(std::exchange(shader, nullptr));
}

ErrorCode CompileComputeShaderOpenCL_FamA(OPTIMIZER_LEVEL, CShaderCompiler* compiler,
                                          CComputeShaderIfc* shader, bool ignoresZeroSign,
                                          bool ignoresNonFinite, bool changesRounding, bool fusesMultiplyAdds,
                                          bool, SCompilerOutputComputeShaderOpenCL_FamA*& output)
{
    // Comes before the output is touched: without a kernel the caller's pointer keeps its value,
    // while later refusals leave it null.
    if (!shader)
        return kNoKernel;
    output = nullptr;
    // FamB itself is still accepted here.
    if (!compiler || GenerationOf(compiler->platform) > Generation::FamB)
        return Refused();
    return CompileKernel(compiler, *FindKernel(shader),
                         {ignoresZeroSign, ignoresNonFinite, changesRounding, fusesMultiplyAdds}, {}, output);
}

ErrorCode CompileComputeShaderOpenCL_FamC(OPTIMIZER_LEVEL, CShaderCompiler* compiler,
                                          CComputeShaderIfc* shader,
                                          const SCompilerInputComputeShaderOpenCL_FamC& input,
                                          SCompilerOutputComputeShaderOpenCL_FamC*& output)
{
    if (!shader)
        return kNoKernel;
    // Cleared before the checks, so that a refusal can't leave the record of an earlier compile in
    // the caller's hands.
    output = nullptr;
    if (!compiler || GenerationOf(compiler->platform) < Generation::FamC ||
        (input.addressBytes != 4 && input.addressBytes != 8))
        return Refused();
    // Known by name only: kernels can't be made for it.
    if (compiler->platform.renderCore == RenderCoreFamily::Next)
        return SuccessIf(Ok(Refused()), ErrorCode::OutOfMemory);
    // The braces follow the field order of Arithmetic. Any nonzero limitsThreads counts as true,
    // and mostThreads is passed on even when it is 0.
    return CompileKernel(
        compiler, *FindKernel(shader),
        {input.ignoresZeroSign, input.ignoresNonFinite, input.changesRounding, input.fusesMultiplyAdds},
        {.addressBytes = input.addressBytes,
         .limitsThreads = input.limitsThreads != 0,
         .mostThreads = input.mostThreads},
        output);
}

void DeleteCompilerOutputComputeShaderOpenCL_FamA(SCompilerOutputComputeShaderOpenCL_FamA*& output)
{
    if (!output)
        return;
    // What the record points to goes first, since those pointers are stored in the record. Freeing
    // it last also clears the caller's pointer.
    ReleaseCommonOutput(output->common);
    FreeBytes(output->kernel);
    FreeBytes(std::exchange(output, nullptr));
}

void DeleteCompilerOutputComputeShaderOpenCL_FamC(SCompilerOutputComputeShaderOpenCL_FamC*& output)
{
    if (!output)
        return;
    // This family keeps its maps directly in the record, so they are freed one by one here.
    DeleteMaps(output->instructionMaps);
    FreeBytes(output->kernel);
    FreeBytes(std::exchange(output, nullptr));
}

// Reports success without looking at its arguments and gives nothing back, as do the three
// overloads below.
ErrorCode DisassembleCompilerOutputComputeShaderOpenCL_FamA(const PLATFORM_STR&, const void*, uint32_t)
{
    return ErrorCode::Success;
}
ErrorCode DisassembleCompilerOutputComputeShaderOpenCL_FamA(const PLATFORM_STR&,
                                                            SCompilerOutputComputeShaderOpenCL_FamA*&,
                                                            CComputeShaderIfc*)
{
    return ErrorCode::Success;
}
ErrorCode DisassembleCompilerOutputComputeShaderOpenCL_FamC(const PLATFORM_STR&, const void*, uint32_t)
{
    return ErrorCode::Success;
}
ErrorCode DisassembleCompilerOutputComputeShaderOpenCL_FamC(const PLATFORM_STR&,
                                                            SCompilerOutputComputeShaderOpenCL_FamC*&,
                                                            CComputeShaderIfc*)
{
    return ErrorCode::Success;
}

} // namespace OXA
