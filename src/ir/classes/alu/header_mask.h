// Message headers with a mask of channels, in the lower word of their last dword. Each half of a wide
// dispatch has a header of its own.
#pragma once

#include "ir/emit/emit_helpers.h"

namespace OXA {

constexpr uint32_t kMaskDword = 7;

constexpr NativeOperand MaskWord(const NativeOperand& header)
{
    return GeneralRegister(header.reg, 2 * kMaskDword).As(NativeType::U16).Element(0);
}

// The destination becomes a copy of the header.
void CopyHeader(EmitContext& code, uint32_t source);

} // namespace OXA
