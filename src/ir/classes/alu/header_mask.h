// Message headers with a mask of channels: their last dword has a word for each sixteen of the dispatch.
#pragma once

#include "ir/emit/emit_helpers.h"

namespace OXA {

constexpr uint32_t kMaskDword = 7;

constexpr NativeOperand MaskWord(const NativeOperand& header, uint32_t word = 0)
{
    return GeneralRegister(header.reg, 2 * kMaskDword + word).As(NativeType::U16).Element(0);
}

// The destination becomes a copy of the header.
void CopyHeader(EmitContext& code, uint32_t source);

} // namespace OXA
