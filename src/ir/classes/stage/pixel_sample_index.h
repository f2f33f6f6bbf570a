// Threads that run once for each sample.
#pragma once

namespace OXA {

class EmitContext;

// Source 0 has a byte with the sample of every four pixels of the dispatch, source 1 is the thread's
// header: a thread that does not cover all samples begins with the pair that the header names.
void EmitPixelSampleIndex(EmitContext& code, bool coversAllSamples);

} // namespace OXA
