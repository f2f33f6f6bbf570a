// Bits that say in which cases a feature of the hardware applies: one bit for each value of each
// question, so that a feature lists the cases it covers and a case is tested with one AND.
#pragma once

#include <cstdint>

namespace OXA::FeatureFlag {

constexpr uint32_t ForLevel(uint32_t level) { return 1u << level; } // 0..2
constexpr uint32_t ForChoice(bool chosen) { return chosen ? 1u << 3 : 1u << 4; }
constexpr uint32_t ForVariant(uint32_t variant) { return 1u << (5 + variant); } // 0..4

constexpr uint32_t kFamA = 1u << 16;
constexpr uint32_t kFamB = 1u << 17;
constexpr uint32_t kFamC = 1u << 18; // and the generation after FamD
constexpr uint32_t kFamD = 1u << 19;

constexpr uint32_t kEveryLevel = ForLevel(0) | ForLevel(1) | ForLevel(2);
constexpr uint32_t kEitherChoice = ForChoice(true) | ForChoice(false);
constexpr uint32_t kEveryVariant = 0x1Fu << 5;
constexpr uint32_t kSpecialCases = 0x3Fu << 10; // only ever used together
constexpr uint32_t kEveryGeneration = kFamA | kFamB | kFamC | kFamD;
constexpr uint32_t kNewerGenerations = kFamC | kFamD;
constexpr uint32_t kAllButOuterLevels = ~(ForLevel(0) | ForLevel(2));

static_assert(kEveryVariant == 0x3E0 && kSpecialCases == 0xFC00 && kEveryGeneration == 0xF0000);
static_assert(kAllButOuterLevels == 0xFFFFFFFA);

} // namespace OXA::FeatureFlag
