// The record of a compiled compute shader.
#pragma once

#include "error_code.h"
#include "output_compute.h"

namespace OXA {

class CComputeCompileDriver;
class CComputeShader;

ErrorCode FillComputeOutput(CComputeShader& shader, CComputeCompileDriver& driver,
                            SCompilerOutputComputeShader_FamA& output);
// Frees the record with all that it points to, and clears the pointer. Null is fine.
void DeleteComputeOutput(SCompilerOutputComputeShader_FamA*& output);

} // namespace OXA
