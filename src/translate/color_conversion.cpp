/*
 * Keeps a table of conversion matrices with their offsets and picks one by two choices: the
 * immediate in source 1 gives the row, the opcode gives the direction.
 */
#include "translate/color_conversion.h"

#include "il_instruction.h"

#include <iterator>

namespace OXA {
namespace {

struct Standard
{
    SColorConversion toLuma;
    SColorConversion toRgb;
};

// The index is the number that the instruction holds, so the order must stay. The chroma rows add
// up to about 0, which leaves grey at the offset 0.5. White gets a luma of 0.8588 + 0.0625 =
// 0.9213 in the first entry and of 1 in the second.
constexpr Standard kStandards[] = {
    // ITU-R BT.601, video range
    {{{{0.256788f, 0.504129f, 0.097906f},
       {-0.148223f, -0.290993f, 0.439216f},
       {0.439216f, -0.367788f, -0.071427f}},
      {0.0625f, 0.5f, 0.5f}},
     {{{1.164383f, 0, 1.596027f}, {1.164383f, -0.391762f, -0.812968f}, {1.164383f, 2.017232f, 0}},
      {0.0625f, 0.5f, 0.5f}}},
    // ITU-R BT.601, full range
    {{{{0.299f, 0.587f, 0.114f}, {-0.16874f, -0.33126f, 0.5f}, {0.5f, -0.41869f, -0.08131f}},
      {0, 0.5f, 0.5f}},
     {{{1, 0, 1.402f}, {1, -0.344f, -0.71414f}, {1, 1.772f, 0}}, {0, 0.5f, 0.5f}}},
    // ITU-R BT.709, video range
    {{{{0.1826f, 0.6142f, 0.062f}, {-0.10064f, -0.3386f, 0.4392f}, {0.4392f, -0.3989f, -0.04f}},
      {0.0625f, 0.5f, 0.5f}},
     {{{1.16438f, 0, 1.793f}, {1.16438f, -0.213f, -0.533f}, {1.16438f, 2.112f, 0}}, {0.0625f, 0.5f, 0.5f}}},
};

} // namespace

const SColorConversion* FindColorConversion(const CShaderInstruction& il)
{
    const uint32_t standard = il.GetSourceImmediateValue(1, 0);
    if (standard >= std::size(kStandards))
        return nullptr;
    // Each opcode but RgbToYuv gets the way back.
    return il.GetHeader().opcode == ILOpcode::RgbToYuv ? &kStandards[standard].toLuma
                                                       : &kStandards[standard].toRgb;
}

} // namespace OXA
