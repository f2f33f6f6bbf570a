// The records that a declaration keeps, one for each register.
#pragma once

#include "declarations.h"
#include "support/arrays.h"
#include "support/heap.h"

#include <algorithm>

namespace OXA {

template <class Record>
class CElementListArray : public Array<Record>, public HeapAllocated
{
};

template <class Record, class Base>
CShaderRecordDecl<Record, Base>::~CShaderRecordDecl()
{
    delete elements_;
}

// The registers come first, as GetMaxRegisters sets the number of records. ResizeElements also
// fails without elements_, so its result covers both allocations.
template <class Record, class Base>
ErrorCode CShaderRecordDecl<Record, Base>::Initialize()
{
    const ErrorCode status = Base::Initialize();
    if (!Ok(status))
        return status;
    elements_ = new CElementListArray<Record>;
    return SuccessIf(ResizeElements(Base::GetMaxRegisters()), ErrorCode::OutOfMemory);
}

template <class Record, class Base>
void CShaderRecordDecl<Record, Base>::Compress()
{
    Base::Compress();
    if (Base::GetCount() == 0) {
        delete elements_;
        elements_ = nullptr;
        return;
    }
    // Cuts the records to the highest declared register, copying no more than exist. Without
    // memory the old array stays, which costs only space.
    Array<Record> compact;
    const uint32_t size = Base::GetMaxNumber() + 1;
    if (!elements_ || !Ok(compact.Resize(size)))
        return;
    std::copy_n(elements_->begin(), std::min(size, elements_->Size()), compact.begin());
    elements_->Swap(compact);
}

template <class Record, class Base>
uint32_t CShaderRecordDecl<Record, Base>::ElementCount() const
{
    return elements_ ? elements_->Size() : 0;
}

template <class Record, class Base>
const Record& CShaderRecordDecl<Record, Base>::Element(uint32_t number) const
{
    // Static, so the reference stays valid after the return; a register without a record reads as
    // all zero.
    static constexpr Record kNone{};
    return number < ElementCount() ? (*elements_)[number] : kNone;
}

// Makes room up to the register when needed, but only below GetMaxRegisters; callers must expect
// null.
template <class Record, class Base>
Record* CShaderRecordDecl<Record, Base>::ElementToWrite(uint32_t number)
{
    return number < Base::GetMaxRegisters() && ResizeElements(number + 1) ? &(*elements_)[number] : nullptr;
}

// Only grows: a smaller count succeeds and leaves the records alone.
template <class Record, class Base>
bool CShaderRecordDecl<Record, Base>::ResizeElements(uint32_t count)
{
    return elements_ && (count <= elements_->Size() || Ok(elements_->Resize(count)));
}

} // namespace OXA
