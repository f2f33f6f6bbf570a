// Sets of registers for the dataflow analyses, where a few of many numbers are members: one to compute with,
// and one that keeps the result for each block.
#pragma once

#include "support/arrays.h"
#include "support/tree_bit_set.h"

#include <algorithm>
#include <bit>

namespace OXA {

// Keeps the words that have members, in their order, in memory of the compile. Without memory it is empty,
// and the pool's status tells so.
class WordSet
{
public:
    explicit WordSet(CObjectAllocator& pool) : pool_(&pool) {}
    WordSet(const WordSet&) = delete;
    WordSet& operator=(const WordSet&) = delete;
    ~WordSet() { CObjectAllocator::Free(words_); }

    // Above every number that may be a member.
    uint32_t Size() const { return size_; }
    void Reset(uint32_t size)
    {
        size_ = size;
        count_ = 0;
    }

    // From a set that tells its words in their order.
    template <class Set>
    void CopyFrom(const Set& set)
    {
        if (const uint32_t most = set.MostWords(); most > capacity_) {
            CObjectAllocator::Free(words_);
            words_ = static_cast<SetWord*>(pool_->Allocate(most * sizeof(SetWord)));
            capacity_ = words_ ? most : 0;
        }
        count_ = 0;
        if (words_)
            set.ForEachWord([this](const SetWord& word) { words_[count_++] = word; });
    }

    // Whether there were new members among them.
    template <class Set>
    bool UnionWith(const Set& set)
    {
        bool isNew = false;
        set.ForEachWord([&](const SetWord& word) {
            SetWord* const known = FindOrInsert(word.index);
            isNew |= known && (word.bits & ~known->bits) != 0;
            if (known)
                known->bits |= word.bits;
        });
        return isNew;
    }

    bool TestBit(uint32_t bit) const
    {
        const SetWord* const word = Find(bit / 64);
        return word && (word->bits >> (bit % 64) & 1) != 0;
    }
    void ClearBit(uint32_t bit)
    {
        if (SetWord* const word = Find(bit / 64))
            word->bits &= ~(uint64_t{1} << (bit % 64));
    }

    template <class Visit>
    void ForEachWord(Visit visit) const
    {
        for (uint32_t i = 0; i < count_; ++i)
            if (words_[i].bits != 0)
                visit(words_[i]);
    }

    // Visits the members in ascending order. Those that it has visited may leave meanwhile.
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
        void Enter()
        {
            while (word_ != end_ && word_->bits == 0)
                ++word_;
            bits_ = word_ != end_ ? word_->bits : 0;
        }
        const SetWord* word_;
        const SetWord* end_;
        uint64_t bits_ = 0;
    };
    Iterator begin() const { return {words_, words_ + count_}; }
    Iterator end() const { return {words_ + count_, words_ + count_}; }

private:
    // The first word that doesn't stand in front of this one.
    SetWord* PlaceOf(uint32_t index) const
    {
        return std::lower_bound(words_, words_ + count_, index,
                                [](const SetWord& known, uint32_t wanted) { return known.index < wanted; });
    }
    SetWord* Find(uint32_t index) const
    {
        SetWord* const word = PlaceOf(index);
        return word != words_ + count_ && word->index == index ? word : nullptr;
    }
    // Null without memory.
    SetWord* FindOrInsert(uint32_t index)
    {
        SetWord* word = PlaceOf(index);
        if (word != words_ + count_ && word->index == index)
            return word;
        if (count_ == capacity_) {
            const uint32_t capacity = std::max(2 * capacity_, 4u);
            auto* const grown = static_cast<SetWord*>(pool_->Allocate(capacity * sizeof(SetWord)));
            if (!grown)
                return nullptr;
            word = grown + (word - words_);
            std::copy(words_, words_ + count_, grown);
            CObjectAllocator::Free(words_);
            words_ = grown;
            capacity_ = capacity;
        }
        std::copy_backward(word, words_ + count_, words_ + count_ + 1);
        ++count_;
        *word = {index, 0};
        return word;
    }

    CObjectAllocator* pool_;
    SetWord* words_ = nullptr;
    uint32_t count_ = 0;
    uint32_t capacity_ = 0;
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
        for (const uint32_t index : used_)
            for (uint64_t bits = words_[index]; bits != 0; bits &= bits - 1)
                if (const uint32_t bit = index * 64 + static_cast<uint32_t>(std::countr_zero(bits));
                    set.TestBit(bit))
                    ClearBit(bit);
    }

    // Brings the words that it uses into their order, for the next ones who ask for them.
    void Sort()
    {
        // Most of them are.
        for (uint32_t i = 1; i < used_.Size(); ++i) {
            const uint32_t index = used_[i];
            uint32_t place = i;
            for (; place > 0 && used_[place - 1] > index; --place)
                used_[place] = used_[place - 1];
            used_[place] = index;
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
    bool operator==(const WordSet& other) const
    {
        uint32_t words = 0, equal = 0;
        ForEachWord([&words](const SetWord&) { ++words; });
        other.ForEachWord([&](const SetWord& word) {
            const bool isSame = words_.Get(word.index) == word.bits;
            words += !isSame;
            equal += isSame;
        });
        return words == equal;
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
    ErrorCode status_ = ErrorCode::Success;
};

} // namespace OXA
