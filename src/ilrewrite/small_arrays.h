// Arrays of registers lie in the thread's memory, but for the small ones.
#pragma once

namespace OXA {

class CShader;
class CShaderCompiler;

// Chooses the channels of indexed arrays that stay in registers, for each kind of kernel.
void PromoteIndexedTempArrays(const CShaderCompiler& compiler, CShader& shader);

} // namespace OXA
