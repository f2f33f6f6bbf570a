/*
 * Compares the compactor with a second expander from the test tools, at three levels. Random short
 * forms are expanded, shortened again and expanded once more, and both full forms must mean the
 * same. Single moves then probe which immediates fit a short form. At last a small block of code
 * goes through labels, distances and compaction in that order, and the distances and the recorded
 * subroutine position must match the shorter code.
 */
#include "native/compaction.h"

#include "native/code.h"
#include "shared/emission.h"
#include "shared/kernel/expand.h"

#include <gtest/gtest.h>

#include <random>

namespace OXA {
namespace {

using namespace TestTools;
using enum RenderCoreFamily;

// A short form lies in the first two words, so the other two are ignored here. The result has the
// full four words.
SNativeInstruction ReadShort(const SNativeInstruction& instruction, RenderCoreFamily family)
{
    // The cast works by number, so both family enumerations have to keep the same order.
    const std::array<uint32_t, 4> words =
        ExpandCompacted(instruction.word[0], instruction.word[1], static_cast<TestTools::Family>(family),
                        family == RenderCoreFamily::FamD);
    return {{words[0], words[1], words[2], words[3]}};
}

// An immediate as source 0 leaves the fields of the register that could stand there without a meaning.
SNativeInstruction WithoutUnusedBits(SNativeInstruction instruction, RenderCoreFamily family)
{
    const auto opcode = static_cast<NativeOpcode>(NativeFields::kOpcode.Read(instruction));
    const NativeField file = family <= FamB ? NativeField{1, 5, 2} : NativeField{1, 9, 2};
    // The value 3 in the file field marks an immediate. Three-source instructions stay as they
    // are, because their layout has no such field there.
    if (!IsThreeSource(opcode) && file.Read(instruction) == 3)
        instruction.word[2] &= 0xFE000000;
    // The mask has kept the top seven bits of word 2, and the immediate in word 3 is still
    // compared.
    return instruction;
}

// Starts from short forms, so that many of the instructions have one, and changes bits of them, so that
// many have almost one.
TEST(Compaction, ShortFormsMeanTheSame)
{
    // The fixed seed gives the same instructions in each run, so a failure can be repeated.
    std::mt19937 random(1);
    for (const RenderCoreFamily family : kFamilies) {
        const CInstructionCompactor compactor(Platform(family));
        uint32_t shortOnes = 0, changedOnes = 0;
        for (uint32_t i = 0; i < 40000; ++i) {
            constexpr NativeOpcode kOpcodes[] = {NativeOpcode::Move, NativeOpcode::Add,
                                                 NativeOpcode::Send, NativeOpcode::Math,
                                                 NativeOpcode::Jump, NativeOpcode::MultiplyAdd};
            // MultiplyAdd stands last in the list, so taking the remainder by 5 leaves it out for
            // the families up to FamB.
            const auto opcode = static_cast<uint32_t>(kOpcodes[random() % (family <= FamB ? 5 : 6)]);
            SNativeInstruction original = ReadShort(
                {{(static_cast<uint32_t>(random()) & ~0x7Fu) | opcode, static_cast<uint32_t>(random())}},
                family);
            // The flag may still be set from the short form, but Compact is to be given a full
            // instruction.
            NativeFields::kCompacted.Write(original, 0);
            const bool isChanged = i % 2;
            // Flips one of the 128 bits. The remainder is taken before the shift, so the shift
            // stays within 0 to 31.
            if (isChanged)
                original.word[random() % 4] ^= 1u << random() % 32;
            // The flipped bit can be the compaction flag itself, and then this is no full
            // instruction any more.
            if (NativeFields::kCompacted.Read(original))
                continue;
            // Having no short form is no failure here. The two counts after the loop make sure
            // that enough instructions get past this point.
            const std::optional<SNativeInstruction> compacted = compactor.Compact(original);
            if (!compacted)
                continue;
            (isChanged ? changedOnes : shortOnes) += 1;
            ASSERT_TRUE(NativeFields::kCompacted.Read(*compacted));
            ASSERT_EQ(WithoutUnusedBits(ReadShort(*compacted, family), family),
                      WithoutUnusedBits(original, family))
                << std::hex << original.word[0] << ' ' << original.word[1] << ' ' << original.word[2] << ' '
                << original.word[3];
            // The compactor's own expansion must agree with the test tools in each bit, the unused
            // ones included.
            ASSERT_EQ(compactor.Expand(*compacted), ReadShort(*compacted, family));
        }
        // Half of the 40000 rounds leave the instruction unchanged, so more than 15000 of 20000
        // must have a short form. Of the 20000 changed ones, more than 1000 must.
        EXPECT_GT(shortOnes, 15000u);
        EXPECT_GT(changedOnes, 1000u);
    }
}

TEST(Compaction, SmallImmediatesOnly)
{
    // Up to FamB the short form takes 0 to 4095, which is twelve bits without a sign. Later
    // families take -4096 to 4095, thirteen bits with a sign: -4096 becomes 0xFFFFF000 and fits,
    // while 4096 does not.
    for (const RenderCoreFamily family : kFamilies) {
        const bool isOld = family <= FamB;
        for (const auto& [value, isShort] : {std::pair{0, true},
                                             {4095, true},
                                             {4096, false},
                                             {-1, !isOld},
                                             {-4096, !isOld},
                                             {-4097, false}}) {
            Code code(family);
            code.Op(NativeOpcode::Move, 8, [&](CNativeEncoder& move) {
                move.SetDestination(RegisterFile::General, 5, 0, NativeType::U32);
                move.SetSourceImmediate(0, static_cast<uint32_t>(value), ImmediateType::U32);
            });
            EXPECT_EQ(CInstructionCompactor(code.platform).Compact(code.instructions[0]).has_value(), isShort)
                << value;
        }
    }
}

// What points into the code follows it.
TEST(Compaction, DistancesAndSubroutinesFollow)
{
    constexpr uint32_t kMoves = 10, kBytes = sizeof(SNativeInstruction);
    for (const RenderCoreFamily family : kFamilies) {
        Emission emission(family);
        Code code(family);
        // These three serve as templates: 0 opens the block, 1 is a move between registers that
        // has a short form, and 2 closes the block.
        code.Op(NativeOpcode::If, 8, [](CNativeEncoder&) {})
            .Op(NativeOpcode::Move, 8,
                [](CNativeEncoder& move) {
                    move.SetDestination(RegisterFile::General, 5, 0, NativeType::U32);
                    move.SetSourceOperand(0, RegisterFile::General, 2, 0, NativeType::U32);
                })
            .Op(NativeOpcode::EndIf, 8, [](CNativeEncoder&) {});
        const uint32_t end = emission.code.NewLabel();
        // Both distances of the opening instruction lead to the same label, which is not marked
        // until the moves are in.
        ErrorCode status = emission.code.Append(code.instructions[0], {end, end});
        for (uint32_t i = 0; i < kMoves; ++i)
            Merge(status, emission.code.Append(code.instructions[1]));
        Merge(status, emission.code.MarkLabel(end));
        // Recorded in bytes of the full code: eleven instructions of 16 bytes give 176, a position
        // that compaction has to move.
        Merge(status, emission.code.subroutines.RecordBody(0, emission.code.Count() * kBytes));
        Merge(status, emission.code.Append(code.instructions[2], {end}));
        Merge(status, emission.code.BindLabels());
        Merge(status, emission.code.WriteDistances(emission.emitter.GetGeneration(), emission.limits));
        // Comes after the distances are written, so it has to correct them for the instructions it
        // shortens.
        Merge(status, emission.code.Compact(emission.platform, emission.limits));
        ASSERT_EQ(status, ErrorCode::Success);

        // The opening instruction stays whole and the moves shrink to two words each: 16 + 10 * 8
        // = 96 instead of 176.
        const uint32_t distance = kBytes + kMoves * kCompactedBytes;
        ASSERT_EQ(emission.code.Bytes().Size(), distance + kBytes);
        const auto* opening = static_cast<const SNativeInstruction*>(emission.code.Bytes().Flatten());
        // Up to FamB both halves of the word hold the distance in units of 8 bytes, so 96 gives
        // 0x000C000C. Later families hold the 96 bytes as they are.
        EXPECT_EQ(opening->word[3], family <= FamB ? distance / 8 * 0x10001 : distance);
        // Gets a recorded position and hands it back unchanged, so relocating serves here as a way
        // to look at it.
        const auto expectBehindMoves = [&](uint32_t position) {
            EXPECT_EQ(position, distance);
            return position;
        };
        emission.code.subroutines.Relocate(expectBehindMoves, expectBehindMoves);
    }
}

} // namespace
} // namespace OXA
