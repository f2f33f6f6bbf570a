// The native code of IR instructions as readable lines:
//
//     Emission emission(RenderCoreFamily::FamC);
//     auto ir = CreateInstruction(emission, IROpcode::..., 8, {});
//     EXPECT_THAT(emission.LinesOf(*ir), ElementsAre("add(8) r2.0<1>:f32, r3.0<8;8,1>:f32, 1.0:f32"));
#pragma once

#include "ir/instruction.h"
#include "native/emitter.h"
#include "native/instruction_map.h"
#include "shared/ir_home.h"
#include "shared/native_text.h"

#include <gtest/gtest.h>

#include <string>
#include <vector>

namespace OXA::TestTools {

inline SExecutionLimits LimitsOf(RenderCoreFamily family)
{
    const bool isNarrow = family <= RenderCoreFamily::FamB;
    SExecutionLimits limits;
    limits.minJumpDistance = isNarrow ? INT16_MIN : -INT32_MAX;
    limits.maxJumpDistance = isNarrow ? INT16_MAX : INT32_MAX;
    return limits;
}

// As a client gets it, of a kernel that is finished.
inline std::vector<uint32_t> MapOf(CInstructionMapRecorder& recorder)
{
    uint32_t* maps[CInstructionMapRecorder::kMaxMaps] = {};
    uint32_t bytes[CInstructionMapRecorder::kMaxMaps] = {};
    EXPECT_EQ(recorder.FinishVariant(0), ErrorCode::Success);
    EXPECT_EQ(recorder.CopyMaps(maps, bytes), ErrorCode::Success);
    const std::vector<uint32_t> map(maps[0], maps[0] + bytes[0] / sizeof(uint32_t));
    FreeBytes(maps[0]);
    return map;
}

struct Emission : IRHome
{
    explicit Emission(RenderCoreFamily family) : Emission(family, LimitsOf(family)) {}
    explicit Emission(const Device& device) : Emission(device, LimitsOf(device.platform.renderCore)) {}
    template <class Chip>
    Emission(const Chip& chip, const SExecutionLimits& limits)
        : IRHome(chip), limits(limits), emitter(platform, hardware, limits)
    {
        EXPECT_EQ(emitter.Initialize(), ErrorCode::Success);
        emitter.SetCode(&code);
    }

    // What the function appends. A failure shows as a last line.
    template <class Emit>
    std::vector<std::string> LinesFrom(Emit emit)
    {
        const uint32_t first = code.Count();
        const ErrorCode status = emit();
        std::vector<std::string> lines;
        for (const SNativeInstruction& instruction : code.Instructions().subspan(first)) {
            char text[256];
            emitter.Decoder().Decode(instruction);
            WriteInstructionText(emitter.Decoder(), text, sizeof text);
            lines.emplace_back(text);
        }
        if (status != ErrorCode::Success)
            lines.push_back("status " + std::to_string(static_cast<uint32_t>(status)));
        return lines;
    }
    std::vector<std::string> LinesOf(CIRInstruction& ir)
    {
        return LinesFrom([&] { return ir.EmitNativeCode(emitter); });
    }

    const SExecutionLimits limits;
    CNativeCode code;
    CNativeCodeEmitter emitter;
};

} // namespace OXA::TestTools
