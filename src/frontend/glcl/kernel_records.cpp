// For drivers that take a compile's result apart: they keep some of what it points to, and give back the
// rest.
#include "driver/output_record.h"
#include "opengl.h"
#include "output_domain.h"
#include "output_geometry.h"
#include "output_hull.h"
#include "shader/function_offsets.h"
#include "support/heap.h"

#include <utility>

namespace OXA {
namespace {

// With all kernels of the record.
template <class Record>
void Free(Record*& record)
{
    // Null is accepted and nothing happens.
    if (!record)
        return;
    // The record's type decides at compile time: some records hold an array of kernels under code,
    // others a single pointer.
    if constexpr (requires { record->code; }) {
        for (void* kernel : record->code.kernels)
            FreeOutputBlock(kernel);
    } else {
        FreeOutputBlock(record->kernel);
    }
    // Comes on top of either form, for those records that have this field.
    if constexpr (requires { record->secondKernel; })
        FreeOutputBlock(record->secondKernel);
    // The record goes last, as the kernel pointers are read from it, and the caller's pointer
    // becomes null. Anything else it points to isn't freed here and stays with the driver.
    FreeBytes(std::exchange(record, nullptr));
}

} // namespace

// The overloads differ only in the record's type, from which Free works out which kernels there
// are.
void DeleteVertexShaderOpenGL(SCompilerOutputVertexShader_FamA*& record) { Free(record); }
void DeleteHullShaderOpenGL(SCompilerOutputHullShader_FamA*& record) { Free(record); }
void DeleteHullShaderOpenGL(SCompilerOutputHullShader_FamC*& record) { Free(record); }
void DeleteHullShaderOpenGL(SCompilerOutputHullShader_FamD*& record) { Free(record); }
void DeleteDomainShaderOpenGL(SCompilerOutputDomainShader_FamA*& record) { Free(record); }
void DeleteDomainShaderOpenGL(SCompilerOutputDomainShader_FamC*& record) { Free(record); }
void DeleteDomainShaderOpenGL(SCompilerOutputDomainShader_FamD*& record) { Free(record); }
void DeleteGeometryShaderOpenGL(SCompilerOutputGeometryShader_FamA*& record) { Free(record); }
void DeletePixelShaderOpenGL(SCompilerOutputPixelShader_FamA*& record) { Free(record); }
void DeleteComputeShaderOpenGL(SCompilerOutputComputeShader_FamA*& record) { Free(record); }

// The offsets must point to a CVFuncOffsets, which the cast can't check. If one of the three
// pointers is null, the call buffer isn't touched. The count is the length of tables and not of
// the call buffer, and the caller isn't told the result of the update.
void UpdateSubroutinesCallBuffer(const void* offsets, uint32_t* callBuffer, uint32_t count,
                                 const uint32_t* tables)
{
    if (offsets && callBuffer && tables)
        (void)static_cast<const CVFuncOffsets*>(offsets)->UpdateCallBuffer(callBuffer, {tables, count});
}

} // namespace OXA
