/*
 * Turns register declarations into bytes and back. The common section is four numbers, an optional
 * ascending list of declared registers and an optional array of indices; resources and constant
 * buffers add a count and raw records. Reading fills a temporary Section, checks it and then swaps
 * it into the target. Writer and reader must keep the same order of fields, since nothing in the
 * stream names them.
 */
#include "il/declaration_stream.h"

#include "il/declarations_elements.h"
#include "support/byte_stream.h"
#include "support/heap.h"
#include "support/status.h"

#include <algorithm>
#include <utility>

namespace OXA {

// A friend of the declarations: reads and writes their state.
class CDeclarationStream
{
public:
    using Finite = CShaderFiniteDecl;

    static ErrorCode WriteSection(const Finite& declaration, ByteWriter& stream)
    {
        const bool hasIndices = declaration.indices_ != nullptr;
        // The loops below read indices_ up to and including highest_, so an array too short for
        // that is refused before anything is written.
        if (hasIndices && declaration.highest_ >= declaration.maxRegisters_)
            return Refused();
        stream.Write(declaration.lowest_);
        stream.Write(declaration.highest_);
        stream.Write(declaration.maxRegisters_);
        stream.Write(declaration.count_);
        stream.Write(declaration.declared_ != nullptr);
        // The numbers are gathered through IsDeclared and not from declared_, which lacks
        // registers declared after Compress; the reader takes exactly count_ of them.
        if (declaration.declared_)
            for (uint32_t number = 0; number <= declaration.highest_; ++number)
                if (declaration.IsDeclared(number))
                    stream.Write(number);
        stream.Write(hasIndices);
        if (hasIndices)
            for (uint32_t number = 0; number <= declaration.highest_; ++number)
                stream.Write(declaration.indices_[number]);
        return ErrorCode::Success;
    }

    // Fills a declaration that was never initialised.
    static ErrorCode ReadSection(Finite& declaration, ByteReader& stream)
    {
        stream.Read(declaration.lowest_);
        stream.Read(declaration.highest_);
        stream.Read(declaration.maxRegisters_);
        stream.Read(declaration.count_);
        bool hasList = false;
        stream.Read(hasList);
        if (hasList) {
            const ErrorCode status =
                ReadWords(declaration.declared_, declaration.count_, declaration.count_, stream);
            if (!Ok(status))
                return status;
            declaration.listedCount_ = declaration.count_;
        }
        bool hasIndices = false;
        stream.Read(hasIndices);
        if (hasIndices) {
            // Bounds the allocation below and keeps highest_ + 1 from wrapping to 0. With highest_
            // 9 and maxRegisters_ 16, ten words are read and the last six become kUndeclared.
            if (declaration.highest_ >= declaration.maxRegisters_ ||
                declaration.maxRegisters_ > Finite::kMostRegisters)
                return Refused();
            const ErrorCode status =
                ReadWords(declaration.indices_, declaration.highest_ + 1, declaration.maxRegisters_, stream);
            if (!Ok(status))
                return status;
        }
        return AcceptIf(stream.IsWhole() && IsConsistent(declaration));
    }

    // growable_ stays, as it isn't part of the stored form. The old arrays move into `other`,
    // whose destructor frees them.
    static void Replace(Finite& declaration, Finite& other)
    {
        std::swap(declaration.lowest_, other.lowest_);
        std::swap(declaration.highest_, other.highest_);
        std::swap(declaration.maxRegisters_, other.maxRegisters_);
        std::swap(declaration.count_, other.count_);
        std::swap(declaration.indices_, other.indices_);
        std::swap(declaration.declared_, other.declared_);
        std::swap(declaration.listedCount_, other.listedCount_);
    }

    // The count is that of the records kept, not of the registers declared.
    template <class Record, class Base>
    static void WriteRecords(const CShaderRecordDecl<Record, Base>* declaration, ByteWriter& stream)
    {
        const uint32_t count = declaration ? declaration->ElementCount() : 0;
        stream.Write(count);
        for (uint32_t number = 0; number < count; ++number)
            stream.Write(declaration->Element(number));
    }

    template <class Record, class Base>
    static ErrorCode ReadWithRecords(CShaderRecordDecl<Record, Base>& declaration, bool present,
                                     ByteReader& stream)
    {
        Section section;
        const ErrorCode status = ReadSection(section, stream);
        if (!Ok(status))
            return status;
        uint32_t count = 0;
        if (present)
            stream.Read(count);
        // Tested before Replace, so that a refusal can't leave new registers with old records.
        // Dividing what is left avoids a product that might overflow: with 100 bytes left and
        // records of 12, a count of 8 passes and 9 doesn't.
        if (!present || !stream.IsWhole() || count > stream.Left() / sizeof(Record))
            return Refused();

        Replace(declaration, section);
        // The result isn't tested: the loop reads each record regardless, which keeps the stream
        // in step for what follows, and stores those that have a place.
        declaration.ResizeElements(count);
        for (uint32_t number = 0; number < count; ++number) {
            Record record{};
            stream.Read(record);
            if (number < declaration.ElementCount())
                (*declaration.elements_)[number] = record;
        }
        return ErrorCode::Success;
    }

    // Holds what was read until all of it proves sound.
    class Section : public Finite
    {
    public:
        // Never initialised, so it owns no arrays that ReadSection would overwrite and leak.
        Section() : Finite(false, 0) {}
    };

private:
    // Reads `count` words into a new array of `size`; the rest counts as undeclared.
    static ErrorCode ReadWords(uint32_t*& words, uint32_t count, uint32_t size, ByteReader& stream)
    {
        // Compared before allocating, so a damaged count can't claim more words than the stream
        // still holds. `size` must be at least `count`, and the caller has to bound it.
        if (count > stream.Left() / sizeof(uint32_t))
            return Refused();
        words = static_cast<uint32_t*>(AllocateBytes(size_t{size} * sizeof(uint32_t)));
        if (!words)
            return ErrorCode::OutOfMemory;
        for (uint32_t index = 0; index < count; ++index)
            stream.Read(words[index]);
        std::fill(words + count, words + size, Finite::kUndeclared);
        return ErrorCode::Success;
    }

    // Everything that later indexes something must be in range, and the counts must be true.
    static bool IsConsistent(const Finite& declaration)
    {
        if (!declaration.indices_)
            return declaration.count_ == 0;
        uint32_t count = 0;
        for (uint32_t number = 0; number <= declaration.highest_; ++number) {
            if (!declaration.IsDeclared(number))
                continue;
            // A declared number below lowest_ contradicts the range; numbers above highest_ need
            // no test, because ReadWords left them undeclared.
            if (declaration.indices_[number] >= declaration.maxRegisters_ || number < declaration.lowest_)
                return false;
            // The list must repeat the declared registers in ascending order: with 2 and 5
            // declared, only {2, 5} passes.
            if (declaration.declared_ &&
                (count >= declaration.count_ || declaration.declared_[count] != number))
                return false;
            ++count;
        }
        // Both bounds must be declared registers themselves, as Declare and UnDeclare keep them.
        return count == declaration.count_ && (count == 0 || (declaration.IsDeclared(declaration.lowest_) &&
                                                              declaration.IsDeclared(declaration.highest_)));
    }
};

ErrorCode WriteFiniteDecl(const CShaderFiniteDecl* declaration, ByteWriter& stream)
{
    return declaration ? CDeclarationStream::WriteSection(*declaration, stream) : Refused();
}

ErrorCode ReadFiniteDecl(CShaderFiniteDecl& declaration, ByteReader& stream)
{
    CDeclarationStream::Section section;
    const ErrorCode status = CDeclarationStream::ReadSection(section, stream);
    if (Ok(status))
        CDeclarationStream::Replace(declaration, section);
    return status;
}

void WriteResourceDeclRecords(const CShaderResourceDecl* declaration, ByteWriter& stream)
{
    CDeclarationStream::WriteRecords(declaration, stream);
}

ErrorCode WriteConstantBufferDecl(const CShaderConstantBufferDecl* declaration, ByteWriter& stream)
{
    const ErrorCode status = WriteFiniteDecl(declaration, stream);
    if (Ok(status))
        CDeclarationStream::WriteRecords(declaration, stream);
    return status;
}

// Expects the output of WriteFiniteDecl directly followed by that of WriteResourceDeclRecords.
ErrorCode ReadResourceDecl(CShaderResourceDecl& declaration, bool present, ByteReader& stream)
{
    return CDeclarationStream::ReadWithRecords(declaration, present, stream);
}

ErrorCode ReadConstantBufferDecl(CShaderConstantBufferDecl& declaration, bool present, ByteReader& stream)
{
    return CDeclarationStream::ReadWithRecords(declaration, present, stream);
}

} // namespace OXA
