// The code-generation context of a compile: what emitters need besides the IR instruction.
// They make their instructions through ir/emit/emit_helpers.h. The compile driver creates one context for
// all its kernels, gives it the code of each before the emission, and finishes that code behind it:
// see native/finishing.h.
#pragma once

#include "native/arch_register_map.h"
#include "native/code_buffer.h"
#include "native/emitter_stages.h"
#include "native/held_moves.h"
#include "native/message_descriptor.h"

#include <algorithm>

namespace OXA {

class CInstructionMapRecorder;

// How IR registers lie in the general registers.
enum class RegisterLayout : uint8_t
{
    Whole, // one each
    Pairs, // vec4 code of two vertices: two in each, four channels wide
};

class CNativeCodeEmitter : public RefCounted
{
public:
    CNativeCodeEmitter(const PLATFORM_STR& platform, const SHardwareFlags& hardware,
                       const SExecutionLimits& limits);
    ErrorCode Initialize();

    // --- The target
    const PLATFORM_STR& Platform() const { return platform_; }
    Generation GetGeneration() const { return GenerationOf(platform_); }
    const SHardwareFlags& Hardware() const { return hardware_; }
    const SExecutionLimits& Limits() const { return limits_; }
    const CMessageDescriptorBuilder& Descriptors() const { return descriptors_; }
    uint32_t ArchRegister(ArchitectureRegister kind, uint32_t index = 0) const
    {
        return archRegisters_.GetRegisterNumber(kind, index);
    }

    // --- The shader
    SEmittedStage stage;
    // The entry of an output in the binding table; the null surface when the layout has none.
    uint32_t RenderTargetBinding(uint32_t target);
    uint32_t FirstRenderTargetBinding();
    uint32_t NullSurfaceBinding();
    void NoteBinding(uint32_t index) { highestBinding = std::max(highestBinding, index); }
    uint64_t usedCounters = 0;     // hidden ones of buffers, a bit each
    uint32_t highestBinding = 0;   // in the binding table, that a message named
    bool asksAboutTargets = false; // OpenGL: by an entry of their own

    // --- Where IR registers lie
    void SetRegisterLayout(RegisterLayout layout) { registerLayout_ = layout; }
    bool HasRegisterPairs() const { return registerLayout_ == RegisterLayout::Pairs; }
    uint32_t GetIndicesPerRegister() const { return HasRegisterPairs() ? 2 : 1; }
    uint32_t GetExecutionWidth() const { return 8 / GetIndicesPerRegister(); }
    uint32_t MapRegisterIndex(uint32_t reg) const { return HasRegisterPairs() ? reg / 2 : reg; }
    uint32_t MapElementOffset(uint32_t reg) const { return HasRegisterPairs() ? reg % 2 * 4 : 0; }

    // --- Code
    CNativeEncoder& Encoder(AccessMode mode) { return *encoders_[static_cast<size_t>(mode)]; }
    CNativeDecoder& Decoder() { return *decoder_; }

    // The kernel that is being emitted; the compile driver's. Every emission fails without one.
    void SetCode(CNativeCode* code)
    {
        code_ = code;
        heldMoves_.Forget();
    }
    CNativeCode* Code() const { return code_; }
    // Completes the fields that depend on the whole instruction and appends it.
    ErrorCode AppendNativeInstruction(SNativeInstruction& instruction, const JumpLabels& labels = {});
    // The same, but for moves that would write what is there: those are left out. The instruction behind may
    // replace one dword of the result.
    ErrorCode AppendUnlessHeld(SNativeInstruction& instruction, const JumpLabels& labels,
                               uint32_t replacedElement);
    // Learns which IR instruction each native one comes from; null when nobody asks.
    CInstructionMapRecorder* sourceMap = nullptr;
    // Whether any kernel so far sends to a data port.
    bool SendsToDataPort() const { return sendsToDataPort_; }

private:
    void ForgetOtherRuns();

    const PLATFORM_STR platform_;
    const SHardwareFlags& hardware_;
    const SExecutionLimits limits_;
    const CMessageDescriptorBuilder descriptors_;
    const CArchRegisterMap archRegisters_;
    RegisterLayout registerLayout_ = RegisterLayout::Whole;

    const NativeGeneration* native_ = nullptr;
    RefPtr<CNativeEncoder> encoders_[2]; // by AccessMode
    RefPtr<CNativeDecoder> decoder_;
    CNativeCode* code_ = nullptr;
    CHeldMoves heldMoves_;
    uint32_t run_ = 0; // of the code, to which they belong
    bool sendsToDataPort_ = false;
};

// Null for a family without native code, or without memory. The hardware flags outlive the context.
RefPtr<CNativeCodeEmitter> CreateNativeCodeEmitter(const PLATFORM_STR& platform,
                                                   const SHardwareFlags& hardware,
                                                   const SExecutionLimits& limits);

} // namespace OXA
