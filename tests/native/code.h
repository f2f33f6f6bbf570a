// Short pieces of native code for tests of the walks over it.
#pragma once

#include "native/decoder.h"
#include "native/encoder.h"
#include "shared/platform.h"

#include <functional>
#include <vector>

namespace OXA::TestTools {

// Builds a list of instructions with chained calls. One encoder is used again for each of them,
// and a finished instruction is copied into the list.
class Code
{
public:
    // The decoder is made from the platform, so platform must stay declared before it.
    explicit Code(RenderCoreFamily family, ProductFamily product = ProductFamily::KRT)
        : platform(Platform(family, product)), decoder(CreateNativeDecoder(platform)),
          encoder_(*FindNativeGeneration(family), AccessMode::Align1)
    {
    }

    using Change = std::function<void(CNativeEncoder&)>;

    // The reset keeps operands of the previous instruction out of this one. The change is called
    // unchecked here, so it must not be empty.
    Code& Op(NativeOpcode opcode, uint32_t channels, const Change& change)
    {
        encoder_.ResetToNop();
        encoder_.SetOpcode(opcode);
        encoder_.SetExecSize(channels);
        change(encoder_);
        instructions.push_back(encoder_.Instruction());
        return *this;
    }
    // Eight 16-bit elements, half a register, so that two moves can fill one.
    Code& Move(uint32_t destination, uint32_t element, uint32_t source, const Change& change = {})
    {
        return Op(NativeOpcode::Move, 8, [&](CNativeEncoder& code) {
            code.SetDestination(RegisterFile::General, destination, element, NativeType::U16);
            code.SetSourceOperand(0, RegisterFile::General, source, 0, NativeType::U16);
            // The change comes last and may replace the operands set above.
            if (change)
                change(code);
        });
    }
    Code& Send(MessageTarget target, uint32_t response, uint32_t payload, uint32_t descriptor,
               const Change& change = {})
    {
        encoder_.ResetToSend();
        encoder_.SetOpcode(NativeOpcode::Send);
        encoder_.SetExecSize(8);
        encoder_.SetMessageTarget(target);
        // Response 0 stands for no destination, so register 0 can't receive one. The lengths come
        // from the descriptor alone.
        if (response)
            encoder_.SetDestination(RegisterFile::General, response, 0, NativeType::U32);
        else
            encoder_.SetDestinationArf(0, 0);
        encoder_.SetSourceOperand(0, RegisterFile::General, payload, 0, NativeType::U32);
        encoder_.SetSourceImmediate(1, descriptor, ImmediateType::U32);
        if (change)
            change(encoder_);
        instructions.push_back(encoder_.Instruction());
        return *this;
    }

    PLATFORM_STR platform;
    RefPtr<CNativeDecoder> decoder;
    // Open to the tests, since the walks mark instructions in place.
    std::vector<SNativeInstruction> instructions;

private:
    CNativeEncoder encoder_;
};

} // namespace OXA::TestTools
