// How to write a rule: a function that gets one instruction of the opcodes in its row and returns whether it
// changed something. The row stands in the table at the end of the file:
//
//     // 1 / x * y is y / x.
//     bool FormDivision(CRewritePass& pass, CIRInstruction& product) {...}
//
//     constexpr RewriteRule kRules[] = {
//         {ScalarMultiply, FormDivision, kInSecondRound, Exactness::MayRound, {FormDivisions}},
//     };
//
// A rule that starts from another operation behind one of the sources names its opcode at the end of the row:
// most instructions then cost no call.
//
// For each opcode the first rule that finds something wins, in the order of the tables. Then the rules for
// what the instruction has become look at it, so that a rule must not undo another one.
#pragma once

#include "passes/rewrite/rewrite.h"

#include <span>

namespace OXA {

struct OpcodeRange
{
    constexpr OpcodeRange(IROpcode only) : first(only), last(only) {}
    constexpr OpcodeRange(IROpcode first, IROpcode last) : first(first), last(last) {}

    IROpcode first;
    IROpcode last;
};

// Bits of the rounds in which a rule applies.
constexpr uint8_t kInFirstRound = 1 << static_cast<uint8_t>(RewriteRound::First);
constexpr uint8_t kInSecondRound = 1 << static_cast<uint8_t>(RewriteRound::Second);
constexpr uint8_t kInLastRound = 1 << static_cast<uint8_t>(RewriteRound::Last);
constexpr uint8_t kBeforeLastRound = kInFirstRound | kInSecondRound;
constexpr uint8_t kInEveryRound = kBeforeLastRound | kInLastRound;

// What a rule makes of an instruction's result. Rules that round differently leave instructions alone whose
// result must stay as it is.
enum class Exactness : uint8_t
{
    SameBits,
    MayRound,
};

constexpr CompileOption kNoOption{kCompileOptionCount};

struct RewriteRule
{
    OpcodeRange opcodes;
    bool (*apply)(CRewritePass& pass, CIRInstruction& ir);
    uint8_t rounds;
    Exactness exactness;
    CompileOption options[4] = {kNoOption, kNoOption, kNoOption, kNoOption}; // all of them must be on
    IROpcode operand = IROpcode::None; // one of the first three sources must come from it
};

extern const std::span<const RewriteRule> kProductRules;
extern const std::span<const RewriteRule> kPowerRules;
extern const std::span<const RewriteRule> kLimitRules;
extern const std::span<const RewriteRule> kIntegerRules;
extern const std::span<const RewriteRule> kCompareRules;
extern const std::span<const RewriteRule> kSelectRules;
extern const std::span<const RewriteRule> kElementRules;
extern const std::span<const RewriteRule> kVec4Rules;
extern const std::span<const RewriteRule> kMessageRules;
extern const std::span<const RewriteRule> kDwordPartRules;
extern const std::span<const RewriteRule> kDataMoveRules;

} // namespace OXA
