// Sets of registers for the dataflow analyses, where a few of many numbers are members: one to compute with,
// and one that keeps the result for each block.
#pragma once

#include "support/arrays.h"
#include "support/chunk_buffer.h"
#include "support/tree_bit_set.h"

#include <algorithm>
#include <bit>
#include <span>
#include <utility>

namespace OXA {

// The words that have members, in their order. They lie in a store that outlives the set.
class WordSet
{
public:
    WordSet() = default;
    WordSet(std::span<const SetWord> words, uint32_t size)
        : words_(words.data()), count_(static_cast<uint32_t>(words.size())), size_(size)
    {
    }

    // Above every number that may be a member.
    uint32_t Size() const { return size_; }
    std::span<const SetWord> Words() const { return {words_, count_}; }
    // True for equal sets only, and for most of them.
    bool SharesWords(const WordSet& other) const { return words_ == other.words_; }
    bool TestBit(uint32_t bit) const { return (BitsOf(bit / 64) >> (bit % 64) & 1) != 0; }
    // Of the word with that index.
    uint64_t BitsOf(uint32_t index) const
    {
        const SetWord* const word = std::ranges::lower_bound(Words(), index, {}, &SetWord::index).base();
        return word != words_ + count_ && word->index == index ? word->bits : 0;
    }

    template <class Visit>
    void ForEachWord(Visit visit) const
    {
        for (const SetWord& word : Words())
            visit(word);
    }

    // Visits the members that another set lacks.
    template <class Visit>
    void ForEachBeside(const WordSet& other, Visit visit) const
    {
        if (SharesWords(other))
            return;
        const SetWord* next = other.words_;
        const SetWord* const end = other.words_ + other.count_;
        for (const SetWord& word : Words()) {
            while (next != end && next->index < word.index)
                ++next;
            const uint64_t others = next != end && next->index == word.index ? next->bits : 0;
            for (uint64_t bits = word.bits & ~others; bits != 0; bits &= bits - 1)
                visit(word.index * 64 + static_cast<uint32_t>(std::countr_zero(bits)));
        }
    }

    // Visits the members in ascending order.
    class Iterator
    {
    public:
        Iterator(const SetWord* word, const SetWord* end) : word_(word), end_(end) { Enter(); }
        uint32_t operator*() const
        {
            return word_->index * 64 + static_cast<uint32_t>(std::countr_zero(bits_));
        }
        Iterator& operator++()
        {
            bits_ &= bits_ - 1;
            if (bits_ == 0) {
                ++word_;
                Enter();
            }
            return *this;
        }
        bool operator==(const Iterator& other) const { return word_ == other.word_ && bits_ == other.bits_; }

    private:
        void Enter() { bits_ = word_ != end_ ? word_->bits : 0; }
        const SetWord* word_;
        const SetWord* end_;
        uint64_t bits_ = 0;
    };
    Iterator begin() const { return {words_, words_ + count_}; }
    Iterator end() const { return {words_ + count_, words_ + count_}; }

private:
    const SetWord* words_ = nullptr;
    uint32_t count_ = 0;
    uint32_t size_ = 0;
};

inline void KeepMembersOf(const WordSet& others, CTreeBitSet& set)
{
    for (const uint32_t bit : set)
        if (!others.TestBit(bit))
            set.ClearBit(bit);
}

// Has room for all numbers, and knows which words it uses: it is emptied and copied in the time that these
// take.
class WorkingSet
{
public:
    ErrorCode Resize(uint32_t size) { return ResizeWords((size + 63) / 64); }
    // OutOfMemory once a member found no place.
    ErrorCode Status() const { return status_; }

    bool TestBit(uint32_t bit) const { return (words_.Get(bit / 64) >> (bit % 64) & 1) != 0; }
    void SetBit(uint32_t bit)
    {
        if (bit != UINT32_MAX)
            AddWord({bit / 64, uint64_t{1} << (bit % 64)});
    }
    void ClearBit(uint32_t bit)
    {
        if (bit / 64 < words_.Size())
            words_[bit / 64] &= ~(uint64_t{1} << (bit % 64));
    }
    // Returns whether it was a member.
    bool TakeBit(uint32_t bit)
    {
        if (bit / 64 >= words_.Size())
            return false;
        uint64_t& word = words_[bit / 64];
        const uint64_t before = word;
        word &= ~(uint64_t{1} << (bit % 64));
        return word != before;
    }
    void Subtract(const SetWord& word)
    {
        if (word.index < words_.Size())
            words_[word.index] &= ~word.bits;
    }
    bool Meets(const SetWord& word) const { return (words_.Get(word.index) & word.bits) != 0; }
    bool IsEmpty() const
    {
        return std::none_of(used_.begin(), used_.end(),
                            [this](uint32_t index) { return words_[index] != 0; });
    }
    void ClearAll()
    {
        for (const uint32_t index : used_) {
            words_[index] = 0;
            isUsed_[index] = false;
        }
        used_.Clear();
        sorted_ = 0;
    }

    template <class Set>
    void UnionWith(const Set& set)
    {
        set.ForEachWord([this](const SetWord& word) { AddWord(word); });
    }
    void SubtractWith(const WordSet& set)
    {
        set.ForEachWord([this](const SetWord& word) { Subtract(word); });
    }
    void SubtractWith(const CTreeBitSet& set)
    {
        uint32_t kept = 0;
        for (const uint32_t index : used_) {
            for (uint64_t bits = words_[index]; bits != 0; bits &= bits - 1)
                if (const uint32_t bit = index * 64 + static_cast<uint32_t>(std::countr_zero(bits));
                    set.TestBit(bit))
                    ClearBit(bit);
            // A block with thousands of calls would leave more and more empty words for the next one.
            isUsed_[index] = words_[index] != 0;
            if (isUsed_[index])
                used_[kept++] = index;
        }
        while (used_.Size() > kept)
            used_.PopBack();
        sorted_ = 0;
    }

    // Brings the words that it uses into their order, for the next ones who ask for them.
    void Sort()
    {
        // Most of them are. Long programs, which are read from their end, may add all in falling order.
        constexpr uint32_t kFar = 64;
        for (uint32_t i = std::max(std::exchange(sorted_, used_.Size()), 1u); i < used_.Size(); ++i) {
            const uint32_t index = used_[i];
            uint32_t place = i;
            for (; place > 0 && used_[place - 1] > index; --place)
                used_[place] = used_[place - 1];
            used_[place] = index;
            if (i - place > kFar) {
                std::sort(used_.begin(), used_.end());
                return;
            }
        }
    }
    uint32_t MostWords() const { return used_.Size(); } // that it may tell
    template <class Visit>
    void ForEachWord(Visit visit) const
    {
        for (const uint32_t index : used_)
            if (words_[index] != 0)
                visit(SetWord{index, words_[index]});
    }
    // The members that another set lacks.
    template <class Visit>
    void ForEachBeside(const WorkingSet& other, Visit visit) const
    {
        for (const uint32_t index : used_)
            for (uint64_t bits = words_[index] & ~other.words_.Get(index); bits != 0; bits &= bits - 1)
                visit(index * 64 + static_cast<uint32_t>(std::countr_zero(bits)));
    }
    uint32_t CountBeside(const WorkingSet& other) const
    {
        uint32_t count = 0;
        for (const uint32_t index : used_)
            count += static_cast<uint32_t>(std::popcount(words_[index] & ~other.words_.Get(index)));
        return count;
    }
    // Those that it has, too.
    template <class Visit>
    void ForEachCommon(const WordSet& other, Visit visit) const
    {
        other.ForEachWord([&](const SetWord& word) {
            for (uint64_t bits = word.bits & words_.Get(word.index); bits != 0; bits &= bits - 1)
                visit(word.index * 64 + static_cast<uint32_t>(std::countr_zero(bits)));
        });
    }

private:
    ErrorCode ResizeWords(uint32_t words)
    {
        const ErrorCode status = words_.Resize(words);
        return Ok(status) ? isUsed_.Resize(words) : status;
    }
    void AddWord(const SetWord& word)
    {
        if (word.index < isUsed_.Size() && isUsed_[word.index])
            words_[word.index] |= word.bits;
        else
            AddNewWord(word);
    }
    void AddNewWord(const SetWord& word)
    {
        if (word.index >= words_.Size())
            Merge(status_, ResizeWords(word.index + 1));
        if (word.index >= isUsed_.Size())
            return;
        words_[word.index] = word.bits;
        isUsed_[word.index] = true;
        Merge(status_, used_.PushBack(word.index));
    }

    Array<uint64_t> words_;
    Array<bool> isUsed_;
    Array<uint32_t> used_;
    uint32_t sorted_ = 0; // so many come first and are in their order
    ErrorCode status_ = ErrorCode::Success;
};

// Neighbouring blocks mostly have the same registers alive. Sets that are equal to one of the two
// before share its words.
class WordSetStore
{
public:
    // All sets end.
    void Clear()
    {
        words_.Reset();
        last_[0] = last_[1] = {};
    }
    // Adds the members of a sorted set. Whether there were new ones among them.
    bool Grow(WordSet& set, const WorkingSet& more);
    // OutOfMemory once a member found no place.
    ErrorCode Status() const { return status_; }

private:
    CChunkBuffer words_;
    std::span<const SetWord> last_[2]; // where blocks begin and end
    Array<SetWord> grown_;             // room for the words of the set at hand
    ErrorCode status_ = ErrorCode::Success;
};

} // namespace OXA
