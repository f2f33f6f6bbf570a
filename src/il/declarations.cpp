/*
 * Keeps track of which registers a shader declares, in two ways. The range declaration knows only
 * a lowest and a highest number; the one register by register adds indices_, which gives each
 * declared register an index and holds kUndeclared for the rest. Factories construct an object and
 * let Finish initialise it before registers are declared. Compress then cuts indices_ to size,
 * renumbers it and creates the list of declared registers.
 */
#include "declarations.h"

#include "il/declarations_factory.h"
#include "support/heap.h"
#include "support/status.h"

#include <algorithm>
#include <bit>
#include <cstring>
#include <utility>

namespace OXA {

namespace {

uint32_t* AllocateWords(uint32_t count)
{
    return static_cast<uint32_t*>(AllocateBytes(size_t{count} * sizeof(uint32_t)));
}

} // namespace

// Range declaration

CShaderDecl::CShaderDecl() = default;
CShaderDecl::CShaderDecl(const CShaderDecl&) = default;
CShaderDecl& CShaderDecl::operator=(const CShaderDecl&) = default;
CShaderDecl::~CShaderDecl() = default;

ErrorCode CShaderDecl::Create(CShaderDecl*& declaration)
{
    declaration = new CShaderDecl;
    return Finish(declaration);
}

void CShaderDecl::Delete(CShaderDecl*& declaration) { delete std::exchange(declaration, nullptr); }

// Being noexcept, it may return null: the new expression then skips the constructor and yields
// null, which Finish reports as OutOfMemory.
void* CShaderDecl::operator new(size_t bytes) noexcept { return AllocateBytes(bytes); }
void CShaderDecl::operator delete(void* block) noexcept { FreeBytes(block); }

ErrorCode CShaderDecl::Initialize() { return ErrorCode::Success; }

// Gaps count as declared: after 3 and 8, IsDeclared holds for 5 too and GetCount gives 6.
void CShaderDecl::Declare(uint32_t number)
{
    highest_ = std::max(highest_, number);
    lowest_ = std::min(lowest_, number);
}

bool CShaderDecl::IsDeclared(uint32_t number) const { return lowest_ <= number && number <= highest_; }

void CShaderDecl::UnDeclare(uint32_t) {}

uint32_t CShaderDecl::GetCount() const { return lowest_ <= highest_ ? highest_ - lowest_ + 1 : 0; }

void CShaderDecl::Compress() {}

uint32_t CShaderDecl::GetMaxNumber() const { return highest_; }
uint32_t CShaderDecl::GetMinNumber() const { return lowest_; }
uint32_t CShaderDecl::GetNextUndeclared(uint32_t start) const { return std::max(highest_, start) + 1; }

// Declaration register by register

CShaderFiniteDecl::CShaderFiniteDecl(bool growable, uint32_t maxRegisters)
    : growable_(growable), maxRegisters_(maxRegisters)
{
}

CShaderFiniteDecl::~CShaderFiniteDecl()
{
    FreeBytes(indices_);
    FreeBytes(declared_);
}

ErrorCode CShaderFiniteDecl::Create(uint32_t maxRegisters, CShaderFiniteDecl*& declaration)
{
    declaration = new CShaderFiniteDecl(false, maxRegisters);
    return Finish(declaration);
}

void CShaderFiniteDecl::Delete(CShaderFiniteDecl*& declaration)
{
    delete std::exchange(declaration, nullptr);
}

ErrorCode CShaderFiniteDecl::Initialize()
{
    // A count above kMostRegisters gets no array and is reported like missing memory.
    indices_ = maxRegisters_ <= kMostRegisters ? AllocateWords(maxRegisters_) : nullptr;
    if (!indices_)
        return ErrorCode::OutOfMemory;
    std::fill_n(indices_, maxRegisters_, kUndeclared);
    return ErrorCode::Success;
}

void CShaderFiniteDecl::Declare(uint32_t number)
{
    if (!indices_)
        return;
    if (number >= maxRegisters_ && !(growable_ && Resize(number)))
        return;
    // A repeated declaration keeps its index and doesn't count twice.
    if (indices_[number] != kUndeclared)
        return;
    indices_[number] = count_++;
    CShaderDecl::Declare(number);
}

bool CShaderFiniteDecl::Resize(uint32_t number)
{
    if (!indices_)
        return false;
    if (number < maxRegisters_)
        return true;
    // The number comes straight from the client's program: a senseless one must not claim gigabytes.
    if (number >= kMostRegisters)
        return false;
    // Register 600 gives 1024 entries. Rounding up to a power of two spares a copy for each
    // further register.
    const uint32_t size = std::bit_ceil(number + 1);
    uint32_t* grown = AllocateWords(size);
    if (!grown)
        return false;
    std::fill(std::copy_n(indices_, maxRegisters_, grown), grown + size, kUndeclared);
    FreeBytes(std::exchange(indices_, grown));
    maxRegisters_ = size;
    return true;
}

bool CShaderFiniteDecl::IsDeclared(uint32_t number) const
{
    return indices_ && number < maxRegisters_ && indices_[number] != kUndeclared;
}

void CShaderFiniteDecl::UnDeclare(uint32_t number)
{
    if (!IsDeclared(number))
        return;
    indices_[number] = kUndeclared;
    // With no register left, lowest_ has to go to the top and highest_ to 0, or the next Declare
    // couldn't narrow both to its own number.
    if (--count_ == 0) {
        highest_ = 0;
        lowest_ = maxRegisters_;
        return;
    }
    // Ends because count_ isn't 0: some register between the bounds is still declared. Taking 9
    // from 2, 5 and 9 moves highest_ to 5.
    while (!IsDeclared(highest_))
        --highest_;
    while (!IsDeclared(lowest_))
        ++lowest_;
}

uint32_t CShaderFiniteDecl::GetCount() const { return count_; }

void CShaderFiniteDecl::Compress()
{
    if (declared_ || !indices_)
        return;
    // Without indices_, Declare ignores whatever number comes later.
    if (count_ == 0) {
        FreeBytes(std::exchange(indices_, nullptr));
        return;
    }

    // Both arrays are allocated before anything changes, so without memory the declaration stays
    // as it was, merely uncompressed.
    uint32_t* ranks = AllocateWords(highest_ + 1);
    uint32_t* declared = ranks ? AllocateWords(count_) : nullptr;
    if (!declared) {
        FreeBytes(ranks);
        return;
    }
    // Indices now follow the register number, not the order of declaration: if 7 was declared
    // before 3, they had 0 and 1; afterwards 3 has 0, 7 has 1 and the list is {3, 7}. The old
    // indices_ must stay until the loop ends, as IsDeclared reads it.
    uint32_t rank = 0;
    for (uint32_t number = 0; number <= highest_; ++number) {
        ranks[number] = IsDeclared(number) ? rank : kUndeclared;
        if (IsDeclared(number))
            declared[rank++] = number;
    }
    FreeBytes(std::exchange(indices_, ranks));
    declared_ = declared;
    listedCount_ = count_;
    maxRegisters_ = highest_ + 1;
}

uint32_t CShaderFiniteDecl::GetMaxRegisters() const { return maxRegisters_; }
const uint32_t* CShaderFiniteDecl::GetDeclaredIndexList() const { return indices_; }
const uint32_t* CShaderFiniteDecl::GetListOfDeclared() const { return declared_; }

void CShaderFiniteDecl::GetDeclaredIndexList(const uint32_t*& indices, uint32_t& maxRegisters) const
{
    indices = indices_;
    maxRegisters = maxRegisters_;
}

void CShaderFiniteDecl::GetListOfDeclared(const uint32_t*& numbers, uint32_t& count) const
{
    numbers = declared_;
    // Registers declared after Compress are not in the list.
    count = declared_ ? std::min(count_, listedCount_) : count_;
}

bool CShaderFiniteDecl::GetNextUndeclared(uint32_t start, uint32_t& number)
{
    if (!indices_)
        return false;
    for (uint32_t candidate = start; candidate < maxRegisters_; ++candidate) {
        if (indices_[candidate] == kUndeclared) {
            number = candidate;
            return true;
        }
    }
    // Kept because Resize changes maxRegisters_. With all of 512 registers taken, the array grows
    // to 1024 and 512 is the answer; the caller still has to declare it.
    const uint32_t firstNew = maxRegisters_;
    if (!growable_ || !Resize(firstNew + 1))
        return false;
    number = firstNew;
    return true;
}

CShaderResourceBaseDecl::CShaderResourceBaseDecl(bool growable, uint32_t maxRegisters)
    : CShaderFiniteDecl(growable, maxRegisters)
{
}

} // namespace OXA
