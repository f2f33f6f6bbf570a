// The fields of an instruction as data. Setting up, storing, reading, hashing, copying and measuring
// an instruction visit the same fields under the same conditions, so these stand here once.
#pragma once

#include "il/opcode_table.h"
#include "il_instruction.h"

#include <type_traits>

namespace OXA {

// One value that every destination, or every source, has. The first operands keep theirs in the
// instruction itself; those of a variable-length instruction continue in an extension array.
template <class T, uint32_t InlineCount, SShaderOpcodeToken CShaderInstruction::*header>
struct ILOperandField
{
    T (CShaderInstruction::*inlineValues)[InlineCount];
    T* CShaderInstruction::*moreValues;
    uint32_t CShaderInstruction::*capacity;
    T initial = {};

    // Null for an operand beyond the capacity, or whose extension has been given back.
    template <class Instruction>
    auto Find(Instruction& instruction, uint32_t index) const
    {
        using Value = std::conditional_t<std::is_const_v<Instruction>, const T, T>;
        // All others have room for the first operands. The capacity lies far from those, where the cache
        // would have to fetch it.
        if (index < InlineCount && !IsVariableLengthOpcode(instruction.*header))
            return static_cast<Value*>(&(instruction.*inlineValues)[index]);
        if (index >= instruction.*capacity)
            return static_cast<Value*>(nullptr);
        if (index < InlineCount)
            return static_cast<Value*>(&(instruction.*inlineValues)[index]);
        Value* more = instruction.*moreValues;
        return more ? more + (index - InlineCount) : nullptr;
    }
    // An operand that doesn't exist answers with the first.
    template <class Instruction>
    auto& At(Instruction& instruction, uint32_t index) const
    {
        auto* value = Find(instruction, index);
        return value ? *value : (instruction.*inlineValues)[0];
    }
    // An operand that doesn't exist answers with 0.
    T Get(const CShaderInstruction& instruction, uint32_t index) const
    {
        const T* value = Find(instruction, index);
        return value ? *value : T{};
    }
    void Set(CShaderInstruction& instruction, uint32_t index, const T& value) const
    {
        if (T* slot = Find(instruction, index))
            *slot = value;
    }
};

// A friend of the instruction: names its fields and tells which of them are present.
struct ILInstructionFields
{
    using I = CShaderInstruction;
    template <class T>
    using OfDestination = ILOperandField<T, I::kInlineDestinations, &I::header_>;
    template <class T>
    using OfSource = ILOperandField<T, I::kInlineSources, &I::header_>;

    static constexpr OfDestination<SShaderDestinationRegisterToken> kDestinationRegister{
        &I::destinations_, &I::moreDestinations_, &I::destinationCapacity_};
    static constexpr OfDestination<SShaderSourceRegisterToken> kDestinationIndirectRegister{
        &I::destinationIndirects_, &I::moreDestinationIndirects_, &I::destinationCapacity_};
    static constexpr OfDestination<int32_t> kDestinationIndirectRegisterOffset{
        &I::destinationIndirectRegisterOffsets_, &I::moreDestinationIndirectRegisterOffsets_,
        &I::destinationCapacity_};
    static constexpr OfDestination<int32_t> kDestinationIndirectOffset{
        &I::destinationIndirectOffsets_, &I::moreDestinationIndirectOffsets_, &I::destinationCapacity_};

    static constexpr OfSource<SShaderSourceRegisterToken> kSourceRegister{&I::sources_, &I::moreSources_,
                                                                          &I::sourceCapacity_};
    static constexpr OfSource<I::Immediates> kImmediates{&I::immediates_, &I::moreImmediates_,
                                                         &I::sourceCapacity_};
    static constexpr OfSource<SShaderSourceRegisterToken> kSourceIndirectRegister{
        &I::sourceIndirects_, &I::moreSourceIndirects_, &I::sourceCapacity_};
    static constexpr OfSource<int32_t> kSourceIndirectRegisterOffset{
        &I::sourceIndirectRegisterOffsets_, &I::moreSourceIndirectRegisterOffsets_, &I::sourceCapacity_};
    static constexpr OfSource<int32_t> kSourceIndirectOffset{
        &I::sourceIndirectOffsets_, &I::moreSourceIndirectOffsets_, &I::sourceCapacity_};
    static constexpr OfSource<SShaderSourceRegisterToken> kSourceAccessRegister{
        &I::sourceAccesses_, &I::moreSourceAccesses_, &I::sourceCapacity_};
    static constexpr OfSource<int32_t> kSourceAccessRegisterOffset{
        &I::sourceAccessRegisterOffsets_, &I::moreSourceAccessRegisterOffsets_, &I::sourceCapacity_};
    static constexpr OfSource<int32_t> kSourceAccessOffset{&I::sourceAccessOffsets_,
                                                           &I::moreSourceAccessOffsets_, &I::sourceCapacity_};
    static constexpr OfSource<uint32_t> kPrintfDataType{&I::printfDataTypes_, &I::morePrintfDataTypes_,
                                                        &I::sourceCapacity_};
    static constexpr OfSource<int32_t> kPrintfDataSize{&I::printfDataSizes_, &I::morePrintfDataSizes_,
                                                       &I::sourceCapacity_, -1};

    template <class Visit>
    static void ForEachDestinationField(Visit visit)
    {
        visit(kDestinationRegister);
        visit(kDestinationIndirectRegister);
        visit(kDestinationIndirectRegisterOffset);
        visit(kDestinationIndirectOffset);
    }
    template <class Visit>
    static void ForEachSourceField(Visit visit)
    {
        visit(kSourceRegister);
        visit(kImmediates);
        visit(kSourceIndirectRegister);
        visit(kSourceIndirectRegisterOffset);
        visit(kSourceIndirectOffset);
        visit(kSourceAccessRegister);
        visit(kSourceAccessRegisterOffset);
        visit(kSourceAccessOffset);
        visit(kPrintfDataType);
        visit(kPrintfDataSize);
    }

    static uint32_t NumSources(const I& instruction)
    {
        const SShaderOpcodeToken& header = instruction.header_;
        return IsVariableLengthOpcode(header) ? instruction.sourceCapacity_ : GetOpcodeNumSources(header);
    }

    // For a copy of an instruction that was compiled.
    static void TakeLength(I& copy, const I& instruction) { copy.length_ = instruction.length_; }

    // The visits below go through the present fields in stored order. `visit` is called with a
    // selector: a function from an instruction to its field. Each field is visited before its value
    // decides about later ones, so that a visitor may also fill the instruction.

    template <class Visit>
    static void VisitDestination(const I& instruction, uint32_t d, Visit&& visit)
    {
        visit([d](auto& i) -> auto& { return kDestinationRegister.At(i, d); });
        const SShaderDestinationRegisterToken token = kDestinationRegister.At(instruction, d);
        if (token.hasIndirect)
            VisitAddress(instruction, kDestinationIndirectRegister, kDestinationIndirectRegisterOffset, d,
                         visit);
        if (token.hasIndirectOffset)
            visit([d](auto& i) -> auto& { return kDestinationIndirectOffset.At(i, d); });
    }

    template <class Visit>
    static void VisitPrintfData(uint32_t s, Visit&& visit)
    {
        visit([s](auto& i) -> auto& { return kPrintfDataType.At(i, s); });
        visit([s](auto& i) -> auto& { return kPrintfDataSize.At(i, s); });
    }

    template <class Visit>
    static void VisitSource(const I& instruction, uint32_t s, Visit&& visit)
    {
        visit([s](auto& i) -> auto& { return kSourceRegister.At(i, s); });
        const SShaderSourceRegisterToken token = kSourceRegister.At(instruction, s);
        if (token.kind == ILRegister::Immediate) {
            for (uint32_t channel = 0; channel < std::min(token.number, kChannelCount); ++channel)
                visit([=](auto& i) -> auto& { return kImmediates.At(i, s).channels[channel]; });
            return;
        }
        if (token.hasAccess)
            VisitAddress(instruction, kSourceAccessRegister, kSourceAccessRegisterOffset, s, visit);
        if (token.hasAccessOffset)
            visit([s](auto& i) -> auto& { return kSourceAccessOffset.At(i, s); });
        if (token.hasIndirect)
            VisitAddress(instruction, kSourceIndirectRegister, kSourceIndirectRegisterOffset, s, visit);
        if (token.hasIndirectOffset)
            visit([s](auto& i) -> auto& { return kSourceIndirectOffset.At(i, s); });
        if (token.hasAddressOffsets)
            for (uint32_t axis = 0; axis < 3; ++axis)
                visit([=](auto& i) -> auto& { return i.addressOffsets_[axis]; });
    }

    template <class Visit>
    static void VisitPredicate(const I& instruction, Visit&& visit)
    {
        if (instruction.header_.hasPredicate)
            visit([](auto& i) -> auto& { return i.predicate_; });
    }

    // The values behind the operands that the program's meaning depends on.
    template <class Visit>
    static void VisitExtras(const I& instruction, Visit&& visit)
    {
        const SShaderOpcodeToken& header = instruction.header_;
        if (OpcodeHasLabel(header))
            visit([](auto& i) -> auto& { return i.label_; });
        if (OpcodeHasStreamOutNumber(header))
            visit([](auto& i) -> auto& { return i.streamOutNumber_; });
        if (header.hasResourceType)
            visit([](auto& i) -> auto& { return i.resourceType_; });
        if (OpcodeHasSinglePassLoopFlag(header))
            visit([](auto& i) -> auto& { return i.singlePassLoop_; });
    }

    template <class Visit>
    static void VisitIndices(Visit&& visit)
    {
        visit([](auto& i) -> auto& { return i.profileIndex_; });
        visit([](auto& i) -> auto& { return i.ilInstructionIndex_; });
    }

    // All operands with everything that belongs to them.
    template <class Visit>
    static void VisitOperands(const I& instruction, Visit&& visit)
    {
        const SShaderOpcodeToken& header = instruction.header_;
        for (uint32_t d = 0, count = GetOpcodeNumDestinations(header); d < count; ++d)
            VisitDestination(instruction, d, visit);
        VisitPredicate(instruction, visit);
        for (uint32_t s = 0, count = NumSources(instruction); s < count; ++s) {
            if (IsVariableLengthOpcode(header) && kPrintfDataType.Get(instruction, s) != 0)
                VisitPrintfData(s, visit);
            VisitSource(instruction, s, visit);
        }
    }

    // Drivers are compiled against this layout.
    static_assert(offsetof(I, destinations_) == 8 && offsetof(I, destinationIndirects_) == 40);
    static_assert(offsetof(I, predicate_) == 104 && offsetof(I, sources_) == 112);
    static_assert(offsetof(I, immediates_) == 176 && offsetof(I, sourceIndirects_) == 304);
    static_assert(offsetof(I, sourceAccesses_) == 432 && offsetof(I, printfDataTypes_) == 560);
    static_assert(offsetof(I, moreDestinations_) == 624 && offsetof(I, addressOffsets_) == 736);
    static_assert(offsetof(I, resourceType_) == 752 && offsetof(I, destinationCapacity_) == 764);
    static_assert(offsetof(I, singlePassLoop_) == 772 && offsetof(I, ilInstructionIndex_) == 780);

private:
    template <class Registers, class Offsets, class Visit>
    static void VisitAddress(const I& instruction, const Registers& registers, const Offsets& offsets,
                             uint32_t index, Visit&& visit)
    {
        visit([&](auto& i) -> auto& { return registers.At(i, index); });
        if (registers.At(instruction, index).hasIndirectOffset)
            visit([&](auto& i) -> auto& { return offsets.At(i, index); });
    }
};

// The registers that choose elements for an operand. Calls visit(token, element): one may be an element
// itself.
template <class Instruction, class Visit>
void ForEachIndexOfSource(Instruction& il, uint32_t source, Visit& visit)
{
    using F = ILInstructionFields;
    const SShaderSourceRegisterToken& token = il.GetSourceRegister(source);
    if (token.hasIndirect)
        visit(F::kSourceIndirectRegister.At(il, source), F::kSourceIndirectRegisterOffset.At(il, source));
    if (token.hasAccess)
        visit(F::kSourceAccessRegister.At(il, source), F::kSourceAccessRegisterOffset.At(il, source));
}
template <class Instruction, class Visit>
void ForEachIndexOfDestination(Instruction& il, uint32_t destination, Visit& visit)
{
    using F = ILInstructionFields;
    if (il.GetDestinationRegister(destination).hasIndirect)
        visit(F::kDestinationIndirectRegister.At(il, destination),
              F::kDestinationIndirectRegisterOffset.At(il, destination));
}
template <class Instruction, class Visit>
void ForEachIndex(Instruction& il, Visit visit)
{
    for (uint32_t s = 0, count = ILInstructionFields::NumSources(il); s < count; ++s)
        ForEachIndexOfSource(il, s, visit);
    for (uint32_t d = 0, count = GetOpcodeNumDestinations(il.GetHeader()); d < count; ++d)
        ForEachIndexOfDestination(il, d, visit);
}

// Everything in an instruction that names a register: its operands, and the registers that address them, as
// long as the operands say that they have one. Calls visit(token, offset) with the constant offset that
// belongs to a token when it has one. Destination and source tokens differ in type; registers that address
// others are source tokens.
template <class Visit>
void ForEachRegister(CShaderInstruction& il, Visit visit)
{
    using F = ILInstructionFields;
    for (uint32_t s = 0, count = F::NumSources(il); s < count; ++s) {
        ForEachIndexOfSource(il, s, visit);
        visit(il.GetSourceRegister(s), F::kSourceIndirectOffset.At(il, s));
    }
    for (uint32_t d = 0, count = GetOpcodeNumDestinations(il.GetHeader()); d < count; ++d) {
        ForEachIndexOfDestination(il, d, visit);
        visit(il.GetDestinationRegister(d), F::kDestinationIndirectOffset.At(il, d));
    }
}

} // namespace OXA
