/*
 * Joins two pixel shaders that arrive in separate compiles, through one slot on the compiler that
 * holds the bytecode of the first. JoinPixelShaders runs before a compile and, when the slot holds
 * the shader that is asked for, puts that in front of the client's. NotePixelPair runs after a
 * successful compile and fills or empties the slot. Both take the slot's lock, as compiles may run
 * on several threads.
 */
#include "frontend/d3d10/pixel_pairs.h"

#include "driver/compile_entry.h"
#include "frontend/pixel_phases.h"
#include "ilrewrite/rewrites.h"

#include <algorithm>

namespace OXA {
namespace {

// The caller holds the lock. The second word of the bytecode is its length in words. The slot
// changes only after the copy has its memory, so a failure leaves the former shader in place.
ErrorCode Keep(const uint32_t* bytecode, uint32_t name, SFirstPixelShader& first)
{
    const uint32_t length = bytecode[1];
    Array<uint32_t> copy;
    const ErrorCode status = copy.Resize(length);
    if (!Ok(status))
        return status;
    std::copy_n(bytecode, length, copy.Data());
    first.bytecode = std::move(copy);
    first.name = name;
    return status;
}

ErrorCode Join(const SD3D10Request& request, const Array<uint32_t>& first, RefPtr<CPixelShader>& shader,
               RefPtr<CPixelShader>& phase)
{
    SD3D10Request main = request;
    main.bytecode = first.Data();
    // The roles swap here: the client's shader moves to phase, and shader becomes the one built
    // from the kept bytecode.
    phase = std::exchange(shader, BuildShader<CPixelShader>(main));
    if (!shader)
        return ErrorCode::OutOfMemory; // it was built before
    shader->properties->shadingRate = OXA_SHADING_RATE::Pixel;
    phase->properties->shadingRate = OXA_SHADING_RATE::Sample;
    ErrorCode status = PreparePhase(*shader, *phase);
    if (Ok(status))
        status = shader->compiler->PrepareShader(*shader);
    return Ok(status) ? AddPhase(*shader, *phase) : status;
}

} // namespace

ErrorCode JoinPixelShaders(const SD3D10Request& request, RefPtr<CPixelShader>& shader,
                           RefPtr<CPixelShader>& phase)
{
    if (!HasExtensionView(*shader->program))
        return ErrorCode::Success;
    const ErrorCode status = PrepareProgram(*shader);
    const SPixelPairing& pairing = shader->properties->pairing;
    if (!Ok(status) || !pairing.makesRequests)
        return status;
    const bool isPaired = pairing.rate != OXA_SHADING_RATE::Undeclared || pairing.name || pairing.first;
    if (isPaired && GenerationOf(request.compiler->platform) != Generation::FamD)
        return Refused(); // earlier chips have no phases

    SFirstPixelShader& first = request.compiler->firstPixelShader;
    const LockGuard guard(first.lock);
    // A first shader needs nothing yet; NotePixelPair keeps it once its compile has succeeded.
    if (pairing.name)
        return ErrorCode::Success;
    if (!pairing.first) // a client that begins a pair has to end it
        return AcceptIf(first.bytecode.Empty());
    if (pairing.rate != OXA_SHADING_RATE::Sample)
        return Refused();
    // Without the partner it names, the shader is compiled alone, and that is no error.
    if (first.bytecode.Empty() || first.name != *pairing.first)
        return ErrorCode::Success;
    // The lock stays held meanwhile, because the kept bytecode is read in place.
    return Join(request, first.bytecode, shader, phase);
}

ErrorCode NotePixelPair(const SD3D10Request& request, const CPixelShader& shader, bool isJoined)
{
    const SPixelPairing& pairing = shader.properties->pairing;
    const bool isFirst = !isJoined && pairing.name && pairing.rate == OXA_SHADING_RATE::Pixel;
    if (!isFirst && !isJoined)
        return ErrorCode::Success;
    SFirstPixelShader& first = request.compiler->firstPixelShader;
    const LockGuard guard(first.lock);
    if (isFirst)
        return Keep(request.bytecode, *pairing.name, first);
    if (first.name == pairing.name) // another thread may have begun the next pair
        first.bytecode = {};
    return ErrorCode::Success;
}

} // namespace OXA
