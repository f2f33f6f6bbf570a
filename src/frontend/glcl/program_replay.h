// From the program that a driver's builder holds to a shader object.
#pragma once

#include "error_code.h"

namespace OXA {

class CShader;
struct s_shader;

// Fills a new shader object of any stage. What only one stage has is that stage's business.
ErrorCode ReplayProgram(const s_shader& program, CShader& shader);

} // namespace OXA
