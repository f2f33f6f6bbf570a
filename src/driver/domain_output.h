// The record of a compiled domain shader.
#pragma once

#include "error_code.h"
#include "output_domain.h"

namespace OXA {

class CDomainCompileDriver;
class CDomainShader;
struct SVertexCompileState;

ErrorCode FillDomainOutput(CDomainShader& shader, CDomainCompileDriver& driver,
                           const SVertexCompileState& state, SCompilerOutputDomainShader_FamA& output);
ErrorCode FillDomainOutput(CDomainShader& shader, CDomainCompileDriver& driver,
                           const SVertexCompileState& state, SCompilerOutputDomainShader_FamC& output);
ErrorCode FillDomainOutput(CDomainShader& shader, CDomainCompileDriver& driver,
                           const SVertexCompileState& state, SCompilerOutputDomainShader_FamD& output);

// Frees the record with all that it points to, and clears the pointer. Null is fine.
void DeleteDomainOutput(SCompilerOutputDomainShader_FamA*& output);
void DeleteDomainOutput(SCompilerOutputDomainShader_FamC*& output);
void DeleteDomainOutput(SCompilerOutputDomainShader_FamD*& output);

} // namespace OXA
