// The OpenGL driver's way into the library.
//
//     void* compiler = nullptr;
//     CreateShaderCompilerOpenGL(&platform, &layout, &adapter, compiler);       // once for a device
//
//     CVertexShaderIfc* program = nullptr;                                      // builder.h
//     CVertexShaderIfc::Create(SHADER_VERSION_TYPE::V4, program);
//     ... declare registers, add instructions ...
//     void* shader = nullptr;
//     CreateVertexShaderOpenGL(program, nullptr, compiler, shader);
//
//     SCompilerOutputVertexShaderOpenGL_FamA* output = nullptr;                 // output_records.h
//     CompileVertexShaderOpenGL(shader, OPTIMIZER_LEVEL::Default, &state, output);
//     ... upload output->core->kernel, launch it as the record says ...
//
//     DeleteCompilerOutputVertexShaderOpenGL(output);
//     DeleteVertexShaderOpenGL(shader);
//     s_shader* builder = program;
//     FreeShaderOpenGL(builder);
//     DeleteShaderCompilerOpenGL(compiler);
//
// Operations that return an int answer 1 for success and 0 for failure; a failed one leaves nothing behind.
// Deleting clears the caller's pointer; null is fine.
//
// A shader may be compiled any number of times, for other states, and by several threads at once. The stage
// behind a vertex shader is compiled first: its declaredInputs are the readOutputs of the vertex shader's
// state.
#pragma once

#include "builder.h"
#include "client_types.h"
#include "export.h"
#include "input_records.h"
#include "output_records.h"
#include "output_system_thread.h"
#include "stored_shaders.h"

namespace OXA {

// Fails for hardware that the library doesn't know and for a layout whose ranges make no sense.
OXA_EXPORT int CreateShaderCompilerOpenGL(const PLATFORM_STR* platform, const SBindingTableLayout* layout,
                                          const _SOxaAdapterInfo* adapter, void*& compiler);
OXA_EXPORT void DeleteShaderCompilerOpenGL(void*& compiler);

// A shader: a finished program for a compiler. Both stay with the driver and must outlive the shader. The
// state is what the program was made for, and is stored along with it; null for none. Compiles get their own.
OXA_EXPORT int CreateVertexShaderOpenGL(CVertexShaderIfc* program,
                                        const SCompilerInputStateVertexShaderOpenGL* state, void* compiler,
                                        void*& shader);
OXA_EXPORT int CreateVertexShaderOpenGL(s_shader* program, const SCompilerInputStateVertexShaderOpenGL* state,
                                        void* compiler, void*& shader);
OXA_EXPORT int CreateHullShaderOpenGL(CHullShaderIfc* program,
                                      const SCompilerInputStateHullShaderOpenGL* state, void* compiler,
                                      void*& shader);
OXA_EXPORT int CreateHullShaderOpenGL(s_shader* program, const SCompilerInputStateHullShaderOpenGL* state,
                                      void* compiler, void*& shader);
OXA_EXPORT int CreateDomainShaderOpenGL(CDomainShaderIfc* program,
                                        const SCompilerInputStateDomainShaderOpenGL* state, void* compiler,
                                        void*& shader);
OXA_EXPORT int CreateDomainShaderOpenGL(s_shader* program, const SCompilerInputStateDomainShaderOpenGL* state,
                                        void* compiler, void*& shader);
OXA_EXPORT int CreateGeometryShaderOpenGL(CGeometryShaderIfc* program,
                                          const SCompilerInputStateGeometryShaderOpenGL* state,
                                          void* compiler, void*& shader);
OXA_EXPORT int CreateGeometryShaderOpenGL(s_shader* program,
                                          const SCompilerInputStateGeometryShaderOpenGL* state,
                                          void* compiler, void*& shader);
OXA_EXPORT int CreatePixelShaderOpenGL(CPixelShaderIfc* program,
                                       const SCompilerInputStatePixelShaderOpenGL* state, void* compiler,
                                       void*& shader);
OXA_EXPORT int CreatePixelShaderOpenGL(s_shader* program, const SCompilerInputStatePixelShaderOpenGL* state,
                                       void* compiler, void*& shader);
OXA_EXPORT int CreateComputeShaderOpenGL(CComputeShaderIfc* program,
                                         const SCompilerInputStateComputeShaderOpenGL* state, void* compiler,
                                         void*& shader);
OXA_EXPORT int CreateComputeShaderOpenGL(s_shader* program,
                                         const SCompilerInputStateComputeShaderOpenGL* state, void* compiler,
                                         void*& shader);

OXA_EXPORT void DeleteVertexShaderOpenGL(void*& shader);
OXA_EXPORT void DeleteHullShaderOpenGL(void*& shader);
OXA_EXPORT void DeleteDomainShaderOpenGL(void*& shader);
OXA_EXPORT void DeleteGeometryShaderOpenGL(void*& shader);
OXA_EXPORT void DeletePixelShaderOpenGL(void*& shader);
OXA_EXPORT void DeleteComputeShaderOpenGL(void*& shader);

// Compiles for the GPUs of one generation: the type of the record chooses it, and must be that of the
// compiler's platform. The record belongs to the driver. No state is the same as an empty one, but for
// texture coordinates without a mode of their own: they then have perspective.
OXA_EXPORT int CompileVertexShaderOpenGL(void* shader, OPTIMIZER_LEVEL level,
                                         const SCompilerInputStateVertexShaderOpenGL* state,
                                         SCompilerOutputVertexShaderOpenGL_FamA*& output);
OXA_EXPORT int CompileVertexShaderOpenGL(void* shader, OPTIMIZER_LEVEL level,
                                         const SCompilerInputStateVertexShaderOpenGL* state,
                                         SCompilerOutputVertexShaderOpenGL_FamC*& output);
OXA_EXPORT int CompileVertexShaderOpenGL(void* shader, OPTIMIZER_LEVEL level,
                                         const SCompilerInputStateVertexShaderOpenGL* state,
                                         SCompilerOutputVertexShaderOpenGL_FamD*& output);
OXA_EXPORT int CompileHullShaderOpenGL(void* shader, OPTIMIZER_LEVEL level,
                                       const SCompilerInputStateHullShaderOpenGL* state,
                                       SCompilerOutputHullShaderOpenGL_FamA*& output);
OXA_EXPORT int CompileHullShaderOpenGL(void* shader, OPTIMIZER_LEVEL level,
                                       const SCompilerInputStateHullShaderOpenGL* state,
                                       SCompilerOutputHullShaderOpenGL_FamC*& output);
OXA_EXPORT int CompileHullShaderOpenGL(void* shader, OPTIMIZER_LEVEL level,
                                       const SCompilerInputStateHullShaderOpenGL* state,
                                       SCompilerOutputHullShaderOpenGL_FamD*& output);
OXA_EXPORT int CompileDomainShaderOpenGL(void* shader, OPTIMIZER_LEVEL level,
                                         const SCompilerInputStateDomainShaderOpenGL* state,
                                         SCompilerOutputDomainShaderOpenGL_FamA*& output);
OXA_EXPORT int CompileDomainShaderOpenGL(void* shader, OPTIMIZER_LEVEL level,
                                         const SCompilerInputStateDomainShaderOpenGL* state,
                                         SCompilerOutputDomainShaderOpenGL_FamC*& output);
OXA_EXPORT int CompileDomainShaderOpenGL(void* shader, OPTIMIZER_LEVEL level,
                                         const SCompilerInputStateDomainShaderOpenGL* state,
                                         SCompilerOutputDomainShaderOpenGL_FamD*& output);
OXA_EXPORT int CompileGeometryShaderOpenGL(void* shader, OPTIMIZER_LEVEL level,
                                           const SCompilerInputStateGeometryShaderOpenGL* state,
                                           SCompilerOutputGeometryShaderOpenGL_FamA*& output);
OXA_EXPORT int CompileGeometryShaderOpenGL(void* shader, OPTIMIZER_LEVEL level,
                                           const SCompilerInputStateGeometryShaderOpenGL* state,
                                           SCompilerOutputGeometryShaderOpenGL_FamC*& output);
OXA_EXPORT int CompileGeometryShaderOpenGL(void* shader, OPTIMIZER_LEVEL level,
                                           const SCompilerInputStateGeometryShaderOpenGL* state,
                                           SCompilerOutputGeometryShaderOpenGL_FamD*& output);
OXA_EXPORT int CompilePixelShaderOpenGL(void* shader, OPTIMIZER_LEVEL level, SIMD_LEVEL simd,
                                        const SCompilerInputStatePixelShaderOpenGL* state,
                                        SCompilerOutputPixelShaderOpenGL_FamB*& output);
OXA_EXPORT int CompilePixelShaderOpenGL(void* shader, OPTIMIZER_LEVEL level, SIMD_LEVEL simd,
                                        const SCompilerInputStatePixelShaderOpenGL* state,
                                        SCompilerOutputPixelShaderOpenGL_FamC*& output);
OXA_EXPORT int CompilePixelShaderOpenGL(void* shader, OPTIMIZER_LEVEL level, SIMD_LEVEL simd,
                                        const SCompilerInputStatePixelShaderOpenGL* state,
                                        SCompilerOutputPixelShaderOpenGL_FamD*& output);
OXA_EXPORT int CompileComputeShaderOpenGL(void* shader, OPTIMIZER_LEVEL level,
                                          const SCompilerInputStateComputeShaderOpenGL* state,
                                          SCompilerOutputComputeShaderOpenGL_FamA*& output);
OXA_EXPORT int CompileComputeShaderOpenGL(void* shader, OPTIMIZER_LEVEL level,
                                          const SCompilerInputStateComputeShaderOpenGL* state,
                                          SCompilerOutputComputeShaderOpenGL_FamC*& output);
OXA_EXPORT int CompileComputeShaderOpenGL(void* shader, OPTIMIZER_LEVEL level,
                                          const SCompilerInputStateComputeShaderOpenGL* state,
                                          SCompilerOutputComputeShaderOpenGL_FamD*& output);

// Frees the kernel, too, and everything else that the record points to.
OXA_EXPORT void DeleteCompilerOutputVertexShaderOpenGL(SCompilerOutputVertexShaderOpenGL_FamA*& output);
OXA_EXPORT void DeleteCompilerOutputVertexShaderOpenGL(SCompilerOutputVertexShaderOpenGL_FamC*& output);
OXA_EXPORT void DeleteCompilerOutputVertexShaderOpenGL(SCompilerOutputVertexShaderOpenGL_FamD*& output);
OXA_EXPORT void DeleteCompilerOutputHullShaderOpenGL(SCompilerOutputHullShaderOpenGL_FamA*& output);
OXA_EXPORT void DeleteCompilerOutputHullShaderOpenGL(SCompilerOutputHullShaderOpenGL_FamC*& output);
OXA_EXPORT void DeleteCompilerOutputHullShaderOpenGL(SCompilerOutputHullShaderOpenGL_FamD*& output);
OXA_EXPORT void DeleteCompilerOutputDomainShaderOpenGL(SCompilerOutputDomainShaderOpenGL_FamA*& output);
OXA_EXPORT void DeleteCompilerOutputDomainShaderOpenGL(SCompilerOutputDomainShaderOpenGL_FamC*& output);
OXA_EXPORT void DeleteCompilerOutputDomainShaderOpenGL(SCompilerOutputDomainShaderOpenGL_FamD*& output);
OXA_EXPORT void DeleteCompilerOutputGeometryShaderOpenGL(SCompilerOutputGeometryShaderOpenGL_FamA*& output);
OXA_EXPORT void DeleteCompilerOutputGeometryShaderOpenGL(SCompilerOutputGeometryShaderOpenGL_FamC*& output);
OXA_EXPORT void DeleteCompilerOutputGeometryShaderOpenGL(SCompilerOutputGeometryShaderOpenGL_FamD*& output);
OXA_EXPORT void DeleteCompilerOutputPixelShaderOpenGL(SCompilerOutputPixelShaderOpenGL_FamA*& output);
OXA_EXPORT void DeleteCompilerOutputPixelShaderOpenGL(SCompilerOutputPixelShaderOpenGL_FamB*& output);
OXA_EXPORT void DeleteCompilerOutputPixelShaderOpenGL(SCompilerOutputPixelShaderOpenGL_FamC*& output);
OXA_EXPORT void DeleteCompilerOutputPixelShaderOpenGL(SCompilerOutputPixelShaderOpenGL_FamD*& output);
OXA_EXPORT void DeleteCompilerOutputComputeShaderOpenGL(SCompilerOutputComputeShaderOpenGL_FamA*& output);
OXA_EXPORT void DeleteCompilerOutputComputeShaderOpenGL(SCompilerOutputComputeShaderOpenGL_FamC*& output);
OXA_EXPORT void DeleteCompilerOutputComputeShaderOpenGL(SCompilerOutputComputeShaderOpenGL_FamD*& output);
// The same under another name, for the drivers that use it. FamA serves the records of FamB, too.
template <class Output>
void DeleteCompilerOutputPixelShaderOpenGL_impl(Output*& output);
extern template OXA_EXPORT void
DeleteCompilerOutputPixelShaderOpenGL_impl(SCompilerOutputPixelShaderOpenGL_FamA*& output);
extern template OXA_EXPORT void
DeleteCompilerOutputPixelShaderOpenGL_impl(SCompilerOutputPixelShaderOpenGL_FamC*& output);
extern template OXA_EXPORT void
DeleteCompilerOutputPixelShaderOpenGL_impl(SCompilerOutputPixelShaderOpenGL_FamD*& output);

// For drivers that take such a record apart: these free one that it points to, with its kernels, and leave
// everything else to the driver, also the `code` of geometry shaders of FamC and FamD. In front of each block
// stands the address that `free` takes. Maps of measured kernels are such addresses themselves, and
// functionOffsets go by DeleteVFuncOffsetsOpenGL. Records of generations without an overload are those of
// FamA.
OXA_EXPORT void DeleteVertexShaderOpenGL(SCompilerOutputVertexShader_FamA*& record);
OXA_EXPORT void DeleteHullShaderOpenGL(SCompilerOutputHullShader_FamA*& record);
OXA_EXPORT void DeleteHullShaderOpenGL(SCompilerOutputHullShader_FamC*& record);
OXA_EXPORT void DeleteHullShaderOpenGL(SCompilerOutputHullShader_FamD*& record);
OXA_EXPORT void DeleteDomainShaderOpenGL(SCompilerOutputDomainShader_FamA*& record);
OXA_EXPORT void DeleteDomainShaderOpenGL(SCompilerOutputDomainShader_FamC*& record);
OXA_EXPORT void DeleteDomainShaderOpenGL(SCompilerOutputDomainShader_FamD*& record);
OXA_EXPORT void DeleteGeometryShaderOpenGL(SCompilerOutputGeometryShader_FamA*& record);
OXA_EXPORT void DeletePixelShaderOpenGL(SCompilerOutputPixelShader_FamA*& record);
OXA_EXPORT void DeleteComputeShaderOpenGL(SCompilerOutputComputeShader_FamA*& record);

// A program with subroutines calls those that the application chose last. They stand in constant buffer 15,
// which the driver has written anew after each choice: it names a table for each interface. The offsets are
// those of the compile's record; 64 KB are always room enough.
OXA_EXPORT void UpdateSubroutinesCallBuffer(const void* offsets, uint32_t* callBuffer, uint32_t count,
                                            const uint32_t* tables);

// A kernel for the GPU's exceptions. The driver installs it, and gives it the memory that the record asks
// for.
OXA_EXPORT int CreateSystemThread(void* compiler, SYSTEM_THREAD_MODE_ENUM mode,
                                  SSystemThreadKernelOutput*& output);
OXA_EXPORT void DeleteSystemThread(SSystemThreadKernelOutput*& output);

} // namespace OXA
