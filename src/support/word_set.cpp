/*
 * Merges a working set into a stored, sorted run of words. Grow builds the union in the scratch
 * array grown_ and leaves the set alone if nothing is new; otherwise it points the set at a stored
 * run. False can also mean a lack of memory, which status_ records.
 */
#include "support/word_set.h"

namespace OXA {

bool WordSetStore::Grow(WordSet& set, const WorkingSet& more)
{
    const std::span<const SetWord> known = set.Words();
    // Enough even if the two share no index.
    const uint32_t most = static_cast<uint32_t>(known.size()) + more.MostWords();
    if (grown_.Size() < most && !Ok(grown_.Resize(most))) {
        status_ = ErrorCode::OutOfMemory;
        return false;
    }
    SetWord* end = grown_.begin();
    auto next = known.begin();
    bool isNew = false;
    if (known.empty()) {
        more.ForEachWord([&end](const SetWord& word) { *end++ = word; });
        isNew = end != grown_.begin();
    } else {
        // Relies on ascending indices on both sides.
        more.ForEachWord([&](const SetWord& word) {
            while (next != known.end() && next->index < word.index)
                *end++ = *next++;
            const uint64_t before = next != known.end() && next->index == word.index ? (next++)->bits : 0;
            isNew |= (word.bits & ~before) != 0;
            *end++ = {word.index, word.bits | before};
        });
    }
    if (!isNew)
        return false;
    end = std::copy(next, known.end(), end);
    const std::span<const SetWord> words(grown_.begin(), end);
    // Sets that grow to the same words share one run.
    for (const std::span<const SetWord>& kept : last_)
        if (std::ranges::equal(words, kept)) {
            set = {kept, set.Size()};
            return true;
        }
    void* const kept = words_.Allocate(static_cast<uint32_t>(words.size_bytes()));
    if (!kept) {
        status_ = ErrorCode::OutOfMemory;
        return false;
    }
    // The newest run goes first; the older of the two is no longer compared.
    std::swap(last_[0], last_[1]);
    last_[0] = {static_cast<const SetWord*>(std::memcpy(kept, words.data(), words.size_bytes())),
                words.size()};
    set = {last_[0], set.Size()};
    return true;
}

} // namespace OXA
