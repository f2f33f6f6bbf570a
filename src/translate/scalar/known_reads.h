// Reads that give the same as often as the program asks: within a straight run of instructions one is enough.
// Passes would find the others equal, but only after all of them have worked on each.
#pragma once

#include "support/hash_map.h"

#include <optional>

namespace OXA {

class CKnownReads
{
public:
    // The register that an earlier read of the key filled.
    std::optional<uint32_t> Find(uint64_t key, uint32_t place) const
    {
        // A value from farther back would keep a register all the way.
        constexpr uint32_t kFarthest = 2000; // instructions
        const Read* read = reads_.Find(key);
        return read && read->run == run_ && place - read->place < kFarthest ? std::optional(read->reg)
                                                                            : std::nullopt;
    }
    ErrorCode Note(uint64_t key, uint32_t place, uint32_t reg)
    {
        const Read read = {reg, place, run_};
        if (Read* old = reads_.Find(key)) {
            *old = read;
            return ErrorCode::Success;
        }
        return reads_.Insert(key, read);
    }
    // At branches. Calls would end it, too, but programs with any share no reads: see STranslationSetup.
    void EndRun() { ++run_; }

private:
    struct Read
    {
        uint32_t reg;
        uint32_t place;
        uint32_t run;
    };
    HashMap<uint64_t, Read> reads_;
    uint32_t run_ = 0;
};

} // namespace OXA
