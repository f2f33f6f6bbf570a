// The record of a compiled hull shader.
#pragma once

#include "error_code.h"
#include "output_hull.h"

namespace OXA {

class CHullCompileDriver;
class CHullShader;

ErrorCode FillHullOutput(CHullShader& shader, CHullCompileDriver& driver,
                         SCompilerOutputHullShader_FamA& output);
ErrorCode FillHullOutput(CHullShader& shader, CHullCompileDriver& driver,
                         SCompilerOutputHullShader_FamC& output);
ErrorCode FillHullOutput(CHullShader& shader, CHullCompileDriver& driver,
                         SCompilerOutputHullShader_FamD& output);

// Frees the record with all that it points to, and clears the pointer. Null is fine.
void DeleteHullOutput(SCompilerOutputHullShader_FamA*& output);
void DeleteHullOutput(SCompilerOutputHullShader_FamC*& output);
void DeleteHullOutput(SCompilerOutputHullShader_FamD*& output);

} // namespace OXA
