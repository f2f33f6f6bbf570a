#include "native/instruction_format.h"

namespace OXA {

namespace {

constexpr NativeLayout kLayoutAB{
    .maskControl = {0, 9, 1},
    .dependencyControl = {0, 10, 2},
    .nibbleControl = {1, 15, 1},
    .branchControl = {},
    .flagRegister = {2, 25, 2},
    .jumpTarget = {3, 0, 16},
    .updateTarget = {3, 16, 16},
    .destination = {.file = {1, 0, 2}, .type = {1, 2, 3}, .indirect = {{1, 16, 10}, {}, {1, 26, 3}}},
    .sources = {{.file = {1, 5, 2}, .type = {1, 7, 3}, .indirect = {{2, 0, 10}, {}, {2, 10, 3}}},
                {.file = {1, 10, 2}, .type = {1, 12, 3}, .indirect = {{3, 0, 10}, {}, {3, 10, 3}}},
                {}},
    .threeSource = {.flagRegister = {1, 1, 2},
                    .destinationType = {1, 12, 2},
                    .sourceType = {1, 10, 2},
                    .absolute = {{1, 4, 1}, {1, 6, 1}, {1, 8, 1}, {}},
                    .negate = {{1, 5, 1}, {1, 7, 1}, {1, 9, 1}, {}},
                    .isHalf = {},
                    .subregisterWord = {}},
    .jumpsAreImmediates = false,
    .emittersMarkDependencies = false,
    .nop = {{{0x0000007e, 0, 0, 0}}, {{0x0080017e, 0x200f0000, 0x000e0004, 0x000e0004}}},
    .send = {{{0x00000031, 0x00000421, 0, 0}}, {{0x00000131, 0x200f0421, 0x000e0004, 0}}},
};

constexpr NativeLayout kLayoutCD{
    .maskControl = {1, 2, 1},
    .dependencyControl = {0, 9, 2},
    .nibbleControl = {0, 11, 1},
    .branchControl = {0, 28, 1},
    .flagRegister = {1, 0, 2},
    .jumpTarget = {3, 0, 32},
    .updateTarget = {2, 0, 32},
    .destination = {.file = {1, 3, 2}, .type = {1, 5, 4}, .indirect = {{1, 16, 9}, {1, 15, 1}, {1, 25, 4}}},
    .sources = {{.file = {1, 9, 2}, .type = {1, 11, 4}, .indirect = {{2, 0, 9}, {2, 31, 1}, {2, 9, 4}}},
                {.file = {2, 25, 2}, .type = {2, 27, 4}, .indirect = {{3, 0, 9}, {3, 25, 1}, {3, 9, 4}}},
                {}},
    .threeSource = {.flagRegister = {1, 0, 2},
                    .destinationType = {1, 14, 3},
                    .sourceType = {1, 11, 3},
                    .absolute = {{1, 5, 1}, {1, 7, 1}, {1, 9, 1}, {}},
                    .negate = {{1, 6, 1}, {1, 8, 1}, {1, 10, 1}, {}},
                    .isHalf = {{}, {1, 4, 1}, {1, 3, 1}, {}},
                    .subregisterWord = {20, 1}},
    .jumpsAreImmediates = true,
    .emittersMarkDependencies = true,
    .nop = {{{0x0000007e, 0, 0, 0}}, {{0x0000017e, 0x200f0000, 0x000e0004, 0x000e0004}}},
    .send = {{{0x00000031, 0, 0, 0}}, {{0x00000131, 0x000f0000, 0x000e0004, 0}}},
};

using enum MessageTarget;

constexpr NativeGeneration kGenerations[] = {
    {RenderCoreFamily::FamA, &kLayoutAB, {Memory, RenderTarget, ReadPort, BufferReadPort, None, None, None}},
    {RenderCoreFamily::FamB,
     &kLayoutAB,
     {Memory, RenderTarget, ReadPort, BufferReadPort, Surface, None, None}},
    {RenderCoreFamily::FamC,
     &kLayoutCD,
     {Memory, RenderTarget, ReadPort, BufferReadPort, Surface, None, None}},
    {RenderCoreFamily::FamD,
     &kLayoutCD,
     {Memory, RenderTarget, BufferReadPort, BufferReadPort, Surface, CompositeSurface, None}},
};

} // namespace

const NativeGeneration* FindNativeGeneration(RenderCoreFamily family)
{
    for (const NativeGeneration& generation : kGenerations)
        if (generation.family == family)
            return &generation;
    return nullptr;
}

} // namespace OXA
