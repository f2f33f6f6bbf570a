// Pixel shaders with a second part that runs for each sample, a phase: a shader of its own, which joins the
// main one.
//
//     status = PreparePhase(main, phase);     // then the main shader's own preparation
//     status = AddPhase(main, phase);         // the phase has to live until the compile ends
#pragma once

#include "shader/pixel_shader.h"

namespace OXA {

// The main program declares what its phase uses.
ErrorCode PreparePhase(CPixelShader& main, CPixelShader& phase);
ErrorCode AddPhase(CPixelShader& main, CPixelShader& phase);

} // namespace OXA
