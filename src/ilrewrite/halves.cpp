// Halves beside integers of 16 bits, and in the memory that pointers lead to. Integers and memory have their
// bits, but registers have floats in a wider form: how precise these are is no more than a wish of the
// program's. So each value is either a float, or the bits that the program took for what they are: Content
// tells which, by what the program does to all values that its readers may find.
#include "il/instruction_fields.h"
#include "ilrewrite/functions.h"
#include "ilrewrite/kept_indices.h"
#include "ilrewrite/precision.h"
#include "ilrewrite/rewrites.h"
#include "ilrewrite/value_webs.h"
#include "support/arrays.h"
#include "support/union_find.h"

#include <algorithm>
#include <optional>
#include <utility>

namespace OXA {
namespace {

using Op = ILOpcode;

// What an operation takes its source for, or what it gives.
enum class Form : uint8_t
{
    Any,
    Float,
    Bits,   // 16 of them
    Number, // an integer of 16 bits, or a whole float: what is there does
    Small,  // an integer with no more than those, in a whole register
    Memory, // the 16 bits that stand there, whatever they are
    Copy,   // a result is what some of the sources are
};
constexpr bool IsNarrow(Form form)
{
    return form == Form::Bits || form == Form::Number || form == Form::Small || form == Form::Memory;
}

// What the program does to a web, a bit for each.
enum Use : uint16_t
{
    ForFloats = 1 << 0,    // operations on floats read or write it
    ForWords = 1 << 1,     // operations on integers of 16 bits do
    AsksForWord = 1 << 2,  // operands of others want 16 bits: an integer, or those of a half
    AsksForHalf = 1 << 3,  // operands of operations on floats want a half
    GetsFloat = 1 << 4,    // whole floats are written
    GetsInteger = 1 << 5,  // whole integers are, as somebody computed them
    GetsWhole = 1 << 6,    // whole registers of any other kind are, which may also be floats
    GetsLoaded = 1 << 7,   // 16 bits of memory are, which may also be integers
    GetsMore = 1 << 8,     // anything but what a single load gives is
    GoesToMemory = 1 << 9, // 16 bits of it are stored
};

// What goes from memory to memory may be an integer, though operations on floats read it, too. But where
// several values meet, these would convert each choice anew.
constexpr bool IsCarried(uint16_t uses)
{
    return (uses & GetsLoaded) && (uses & GoesToMemory) && !(uses & GetsMore);
}

// What a web holds, and so its registers.
enum class Content : uint8_t
{
    // What the program put there. No operation computes with it as a float.
    Bits,
    // Whole floats. Where the program takes 16 bits of one, or has them to give, they are converted.
    Floats,
    // Floats and integers, whose ways meet. A half has its 16 bits, and operations on floats convert them:
    // not every integer outlives a conversion. Whole floats are whole.
    Mixed,
};
constexpr Content ContentOf(uint16_t uses)
{
    // Where only operations on floats wrote a value, an operand that asks for 16 bits wants those of a half.
    // And one that asks for a half wants the bits of an integer, if there is nothing else. So does memory.
    const bool hasWords =
        (uses & ForWords) || ((uses & AsksForWord) && (uses & (GetsInteger | GetsWhole | GetsLoaded))) ||
        ((uses & (AsksForHalf | GoesToMemory)) && (uses & GetsInteger) && !(uses & (GetsFloat | GetsWhole)));
    return !(uses & ForFloats) ? Content::Bits : hasWords ? Content::Mixed : Content::Floats;
}

template <class Token>
bool IsHalf(const Token& token)
{
    return token.precision == ILPrecision::Bits16;
}

bool IsLoad(Op opcode) { return InfoOf(opcode).places.access == ILAccess::Reads && MovesHalves(opcode); }
bool IsStored(Op opcode, uint32_t source)
{
    const ILOperandPlaces& places = InfoOf(opcode).places;
    return places.access == ILAccess::Writes && Contains(places.stored, source);
}
// Of those that go to memory side by side, the first one says how large all of them are.
bool StoresHalf(const CShaderInstruction& il, uint32_t source)
{
    const Op opcode = il.GetHeader().opcode;
    while (source != 0 && IsStored(opcode, source - 1))
        --source;
    return MovesHalves(opcode) && IsStored(opcode, source) && IsHalf(il.GetSourceRegister(source));
}

// Conversions to halves in a mode of their own, and what rounds a whole float so.
constexpr std::pair<Op, Op> kRounded[] = {
    {Op::MoveFloatTowardZero, Op::FloatToHalfTowardZero},
    {Op::MoveFloatRoundMode1, Op::FloatToHalfRoundMode1},
    {Op::MoveFloatRoundMode2, Op::FloatToHalfRoundMode2},
    {Op::IntToFloatTowardZero, Op::FloatToHalfTowardZero},
    {Op::IntToFloatRoundMode1, Op::FloatToHalfRoundMode1},
    {Op::IntToFloatRoundMode2, Op::FloatToHalfRoundMode2},
    {Op::UIntToFloatTowardZero, Op::FloatToHalfTowardZero},
    {Op::UIntToFloatRoundMode1, Op::FloatToHalfRoundMode1},
    {Op::UIntToFloatRoundMode2, Op::FloatToHalfRoundMode2},
};

bool TakesInteger(Op opcode, uint32_t source) { return IsInteger(InfoOf(opcode).data[source]); }

// Whether an operation reads no more than 16 bits of a register, whatever its operand says.
bool TakesPart(const CShaderInstruction& il, uint32_t source)
{
    const ILOpcodeInfo& info = InfoOf(il.GetHeader());
    const ILElements elements = info.places.elements;
    return IsShort(info.data.ReadAs(source)) ||
           (IsStored(info.opcode, source) &&
            (elements == ILElements::Words || elements == ILElements::Bytes));
}

// Whether the program wants fewer bits of a copy that needn't be one of a float.
bool MayCopyInteger(const CShaderInstruction& il)
{
    const ILCopied copied = CopiedBy(il);
    return copied.end != 0 && il.UsesPrecision() &&
           InfoOf(il.GetHeader()).data[copied.first] != ILData::Float;
}

// Signs and limits are those of floats where nothing else is said.
bool ChangesFloats(const CShaderInstruction& il, const ILCopied& copied)
{
    if (copied.end == 0 || TakesInteger(il.GetHeader().opcode, copied.first))
        return false;
    bool changes = false;
    for (uint32_t s = copied.first; s < copied.end; ++s)
        changes |= IsModified(il.GetSourceRegister(s));
    for (uint32_t d = 0; d < GetOpcodeNumDestinations(il.GetHeader()); ++d)
        changes |= il.GetDestinationRegister(d).saturate;
    return changes;
}

// Calls the body with each component of a result, and with the source and its component that may come there.
template <class Body>
void ForEachCopy(const CShaderInstruction& il, Body body)
{
    const ILCopied copied = CopiedBy(il);
    const bool takesFirst = il.GetHeader().opcode == Op::PackComponents; // of a source for each component
    for (uint32_t d = 0; copied.end != 0 && d < GetOpcodeNumDestinations(il.GetHeader()); ++d)
        for (uint32_t s = copied.first; s < copied.end; ++s)
            for (uint32_t c = 0; c < kChannelCount; ++c)
                if (!takesFirst || s == c)
                    body(d, c, s, il.GetSourceRegister(s).Selector(takesFirst ? 0 : c));
}

// The value of a source that is a constant.
std::optional<uint32_t> ConstantIn(const CShaderInstruction& il, uint32_t s, uint32_t component)
{
    const SShaderSourceRegisterToken& token = il.GetSourceRegister(s);
    if (token.kind != ILRegister::Immediate)
        return std::nullopt;
    return il.GetSourceImmediateValue(s, token.number == 1 ? 0 : component);
}

// Constants are floats where 16 bits have no room for them.
bool IsFloatConstant(const CShaderInstruction& il, uint32_t s, uint32_t component)
{
    constexpr uint32_t kMost = 0xFFFF, kLeast = 0xFFFF8000;
    const std::optional<uint32_t> value = ConstantIn(il, s, component);
    return value && *value > kMost && *value < kLeast;
}

class HalfConversion
{
public:
    explicit HalfConversion(SShaderILState& program) : program_(program) {}

    ErrorCode Run()
    {
        ErrorCode status = ForEach([this](const CShaderInstruction& il) {
            hasBits_ |= TakesOrGivesBits(il);
            mostSources_ = std::max(mostSources_, ILInstructionFields::NumSources(il));
            return ErrorCode::Success;
        });
        if (!Ok(status) || !hasBits_)
            return status;
        status = FindForms();
        for (uint32_t i = 0; i < mostSources_ && Ok(status); ++i)
            status = temporaries_.PushBack(DeclareNewTemporary(program_));
        if (!Ok(status))
            return status;
        number_ = 0;
        return ForEachFunction(program_, [this](CShaderILFunction& function) {
            return RewriteFunction(program_, function, [this](CShaderInstructionList& old, CILEmitter& emit) {
                for (uint32_t i = 0; emit && i < old.GetInstructionCount(); ++i, ++number_)
                    Rewrite(old, i, emit);
            });
        });
    }

    // For clients whose integers always have 32 bits: those of fewer are merely copied.
    ErrorCode RunOnCopies()
    {
        bool copies = false, callsMethods = false;
        ErrorCode status = ForEach([&](const CShaderInstruction& il) {
            copies |= MayCopyInteger(il);
            callsMethods |= il.GetHeader().opcode == Op::InterfaceCall; // which may write anything
            return ErrorCode::Success;
        });
        if (!Ok(status) || !copies)
            return status;
        if (!callsMethods)
            status = FindForms();
        if (!Ok(status))
            return status;
        return ForEach([&](CShaderInstruction& il) {
            if (MayCopyInteger(il) && (callsMethods || !CopiesFloats(il)))
                il.ResetPrecision();
            return ErrorCode::Success;
        });
    }

private:
    ErrorCode FindForms()
    {
        ErrorCode status = webs_.Find(program_);
        if (Ok(status))
            status = ForEach([this](const CShaderInstruction& il) { return JoinCopies(il); });
        if (Ok(status))
            status = uses_.Resize(webs_.Count());
        if (Ok(status))
            status = ForEach([this](const CShaderInstruction& il) { return NoteUses(il); });
        if (Ok(status))
            status = alike_.Initialize(webs_.Count());
        if (Ok(status))
            status = ForEach([this](const CShaderInstruction& il) { return JoinCombined(il); });
        if (Ok(status))
            status = usesOfAlike_.Resize(webs_.Count());
        for (uint32_t web = 0; Ok(status) && web < webs_.Count(); ++web)
            usesOfAlike_[alike_.Find(web)] |= uses_[web] | (IsCarried(uses_[web]) ? ForWords : 0);
        return status;
    }
    template <class Visit>
    ErrorCode ForEach(Visit visit)
    {
        number_ = 0;
        return ForEachFunction(program_, [&](CShaderILFunction& function) {
            return ForEachInstruction(function, [&](CShaderInstruction& il) {
                const ErrorCode status = visit(il);
                ++number_;
                return status;
            });
        });
    }

    // --- Forms
    // Only a half is converted on its way: whole operands have the bits of all else.
    Form FormOfTexels(ILRegister kind, uint32_t number, bool isHalf) const
    {
        const ILData data = DataOfTexels(program_, kind, number);
        return data == ILData::Float ? Form::Float : data != ILData::None && isHalf ? Form::Bits : Form::Any;
    }

    Form FormOfSource(const CShaderInstruction& il, uint32_t s) const
    {
        const Op opcode = il.GetHeader().opcode;
        const SShaderSourceRegisterToken& token = il.GetSourceRegister(s);
        const ILCopied copied = CopiedBy(il);
        if (s >= copied.first && s < copied.end)
            return ChangesFloats(il, copied) ? Form::Float : Form::Copy;
        const ILData read = InfoOf(opcode).data.ReadAs(s);
        const bool isStored = IsStored(opcode, s);
        if (isStored && MovesHalves(opcode))
            return StoresHalf(il, s) ? Form::Memory : Form::Any;
        if (isStored && InfoOf(opcode).places.elements == ILElements::Texels) {
            const SShaderDestinationRegisterToken& image = il.GetDestinationRegister(0);
            return FormOfTexels(image.kind, image.number, IsHalf(token));
        }
        if (read == ILData::Float)
            return Form::Float;
        if (!IsHalf(token) || read == ILData::Record)
            return Form::Any;
        // Bits of floats are 0 where the floats are, but have no place in the heads of loops.
        const bool isNumber = opcode == Op::CountedLoop || InfoOf(opcode).Has(ILOpcodeInfo::CarriesTest) ||
                              isStored; // as a whole register
        return isNumber ? Form::Number : Form::Bits;
    }

    Form FormOfResult(const CShaderInstruction& il, uint32_t d) const
    {
        const Op opcode = il.GetHeader().opcode;
        const bool isHalf = IsHalf(il.GetDestinationRegister(d));
        const ILOpcodeInfo& info = InfoOf(opcode);
        if (const ILCopied copied = CopiedBy(il); copied.end != 0)
            return ChangesFloats(il, copied) ? Form::Float : Form::Copy;
        if (IsLoad(opcode) && IsHalf(il.GetDestinationRegister(0)))
            return Form::Memory;
        switch (info.data.result) {
        case ILData::Half:
        case ILData::Int16:
        case ILData::UInt16:
            return isHalf ? Form::Bits : Form::Small;
        case ILData::Texel: {
            const SShaderSourceRegisterToken& texture =
                il.GetSourceRegister(std::max<uint32_t>(info.places.resource, 1));
            return d == 0 ? FormOfTexels(texture.kind, texture.number, isHalf) : Form::Any;
        }
        case ILData::Float:
            return Form::Float;
        default:
            const bool isMemory = info.places.memory != 0 || info.places.memoryDestinations != 0;
            return isHalf && !isMemory && info.data.result != ILData::Untyped ? Form::Bits : Form::Any;
        }
    }

    // --- What values are
    // Whether the program may have more in an operand than a float, or copy such a value. In all others there
    // are only floats.
    bool TakesOrGivesBits(const CShaderInstruction& il) const
    {
        bool hasBits = MayCopyInteger(il);
        for (uint32_t d = 0; d < GetOpcodeNumDestinations(il.GetHeader()) && !hasBits; ++d)
            hasBits = IsNarrow(FormOfResult(il, d));
        for (uint32_t s = 0; s < ILInstructionFields::NumSources(il) && !hasBits; ++s)
            hasBits = IsNarrow(FormOfSource(il, s)) || TakesPart(il, s);
        return hasBits;
    }

    // A copy is the same value, unless bits are combined, or signs change.
    ErrorCode JoinCopies(const CShaderInstruction& il)
    {
        if (!InfoOf(il.GetHeader()).data.copied.isBitwise && !ChangesFloats(il, CopiedBy(il)))
            ForEachCopy(il, [&](uint32_t d, uint32_t c, uint32_t s, uint32_t component) {
                webs_.Join(webs_.Read(number_, s, component), webs_.Written(number_, d, c));
            });
        return ErrorCode::Success;
    }
    // What bits are combined to has the content that they have. But those of integers don't become floats so.
    ErrorCode JoinCombined(const CShaderInstruction& il)
    {
        if (!InfoOf(il.GetHeader()).data.copied.isBitwise)
            return ErrorCode::Success;
        ForEachCopy(il, [&](uint32_t d, uint32_t c, uint32_t s, uint32_t component) {
            const uint32_t read = webs_.Read(number_, s, component), written = webs_.Written(number_, d, c);
            if (read != 0 && written != 0 && (uses_[read] & (ForFloats | ForWords)) != ForWords)
                alike_.Merge(read, written);
        });
        return ErrorCode::Success;
    }

    ErrorCode NoteUses(const CShaderInstruction& il)
    {
        NoteCopies(il);
        for (uint32_t s = 0; s < ILInstructionFields::NumSources(il); ++s) {
            const Form form = FormOfSource(il, s);
            const bool isHalf = IsHalf(il.GetSourceRegister(s));
            const uint16_t use = form == Form::Float    ? (isHalf ? ForFloats | AsksForHalf : ForFloats)
                                 : form == Form::Bits   ? AsksForWord
                                 : form == Form::Memory ? GoesToMemory
                                 : form == Form::Any && TakesPart(il, s) ? ForWords
                                                                         : 0;
            for (uint32_t c = 0; c < kChannelCount; ++c)
                uses_[webs_.Read(number_, s, c)] |= use;
        }
        for (uint32_t d = 0; d < GetOpcodeNumDestinations(il.GetHeader()); ++d) {
            const uint16_t use = UseOfResult(il, d);
            const bool isCopy = FormOfResult(il, d) == Form::Copy;
            for (uint32_t c = 0; c < kChannelCount; ++c) {
                uint16_t& uses = uses_[webs_.Written(number_, d, c)];
                const bool isFirstLoad = use == GetsLoaded && !(uses & GetsLoaded);
                uses |= isCopy || isFirstLoad ? use : use | GetsMore;
            }
        }
        return ErrorCode::Success;
    }
    static bool GivesInteger(const CShaderInstruction& il)
    {
        const ILOpcodeInfo& info = InfoOf(il.GetHeader());
        return IsInteger(info.data.result) && !info.places.NameMemory();
    }
    uint16_t UseOfResult(const CShaderInstruction& il, uint32_t d) const
    {
        const bool isWhole = !IsHalf(il.GetDestinationRegister(d));
        switch (FormOfResult(il, d)) {
        case Form::Float:
            return isWhole ? ForFloats | GetsFloat : ForFloats;
        case Form::Any:
            if (!isWhole) // of what memory has, the low bits
                return IsInteger(InfoOf(il.GetHeader()).data.result) ? GetsLoaded : 0;
            return GivesInteger(il) ? GetsInteger : GetsWhole;
        case Form::Bits:
            return InfoOf(il.GetHeader()).data.result != ILData::Half ? ForWords : 0;
        case Form::Small:
            return ForWords;
        case Form::Memory:
            return GetsLoaded;
        case Form::Number: // which only sources are
        case Form::Copy:   // see NoteCopies
            break;
        }
        return 0;
    }
    // A copy leaves something new where its source is no register, or is combined with others. 0 is the same
    // in every form.
    void NoteCopies(const CShaderInstruction& il)
    {
        const Op opcode = il.GetHeader().opcode;
        const bool isBitwise = InfoOf(opcode).data.copied.isBitwise;
        ForEachCopy(il, [&](uint32_t d, uint32_t c, uint32_t s, uint32_t component) {
            const bool isHalf = CopiesHalf(il, d, s);
            const std::optional<uint32_t> constant = ConstantIn(il, s, component);
            const bool isZero = constant == 0u;
            const bool comesAnew = !isZero && webs_.Read(number_, s, component) == 0;
            const bool hasForm = constant || !isHalf || TakesInteger(opcode, s);
            const bool isNew = isBitwise || (hasForm && comesAnew);
            uint16_t& uses = uses_[webs_.Written(number_, d, c)];
            if (comesAnew && !isBitwise)
                uses |= GetsMore;
            if (IsCopiedFloat(il, d, s, component))
                uses |= ForFloats;
            else if (isNew)
                uses |= isHalf                              ? ForWords
                        : IsFloatConstant(il, s, component) ? GetsFloat
                        : constant || isBitwise             ? GetsInteger
                                                            : GetsWhole;
        });
    }
    static bool CopiesHalf(const CShaderInstruction& il, uint32_t d, uint32_t s)
    {
        return IsHalf(il.GetDestinationRegister(d)) || IsHalf(il.GetSourceRegister(s));
    }
    static bool IsCopiedFloat(const CShaderInstruction& il, uint32_t d, uint32_t s, uint32_t component)
    {
        return CopiesHalf(il, d, s) && !TakesInteger(il.GetHeader().opcode, s) &&
               IsFloatConstant(il, s, component);
    }

    uint16_t UsesOfAlike(uint32_t web) const { return usesOfAlike_[alike_.Find(web)]; }
    Content ContentOf(uint32_t web) const
    {
        return web != 0 ? OXA::ContentOf(UsesOfAlike(web)) : Content::Bits;
    }
    // Whether only floats are copied, which may be rounded on the way. Of others each bit counts.
    bool CopiesFloats(const CShaderInstruction& il) const
    {
        const auto isFloat = [this](uint32_t web) {
            return ContentOf(web) == Content::Floats &&
                   !(UsesOfAlike(web) & (AsksForWord | GetsInteger | GetsWhole));
        };
        bool copiesFloats = true;
        ForEachCopy(il, [&](uint32_t d, uint32_t c, uint32_t s, uint32_t component) {
            copiesFloats &= !il.GetDestinationRegister(d).Writes(c) ||
                            isFloat(webs_.Written(number_, d, c)) ||
                            isFloat(webs_.Read(number_, s, component));
        });
        return copiesFloats;
    }
    template <class Test>
    static SShaderWriteMask ComponentsWhere(Test test)
    {
        uint32_t components = 0;
        for (uint32_t c = 0; c < kChannelCount; ++c)
            components |= uint32_t{test(c)} << c;
        return components;
    }
    SShaderWriteMask Written(uint32_t destination, Content content) const
    {
        return ComponentsWhere(
            [&](uint32_t c) { return ContentOf(webs_.Written(number_, destination, c)) == content; });
    }
    // What operations on floats find with 16 bits. One that asks for a whole float does so, too, where nobody
    // wrote any.
    SShaderWriteMask HalvesRead(const CShaderInstruction& il, uint32_t source) const
    {
        return ComponentsWhere([&](uint32_t c) {
            const uint32_t web = webs_.Read(number_, source, c);
            return ContentOf(web) == Content::Mixed &&
                   (IsHalf(il.GetSourceRegister(source)) ||
                    !(uses_[web] & (GetsFloat | GetsInteger | GetsWhole)));
        });
    }
    // What operations on 16 bits, and memory, find as a float.
    SShaderWriteMask FloatsRead(const CShaderInstruction& il, uint32_t source) const
    {
        const bool isStored = StoresHalf(il, source);
        return ComponentsWhere([&](uint32_t c) {
            return ContentOf(webs_.Read(number_, source, c)) == Content::Floats ||
                   (isStored && IsFloatConstant(il, source, c));
        });
    }
    // Constants that a register with bits gets.
    SShaderWriteMask FloatsCopied(const CShaderInstruction& il, uint32_t source) const
    {
        if (il.GetSourceRegister(source).kind != ILRegister::Immediate)
            return SShaderWriteMask::None;
        uint32_t components = 0;
        ForEachCopy(il, [&](uint32_t d, uint32_t c, uint32_t s, uint32_t component) {
            if (s == source && IsCopiedFloat(il, d, s, component) &&
                ContentOf(webs_.Written(number_, d, c)) == Content::Mixed)
                components |= 1u << component;
        });
        return components;
    }

    // --- The program
    void Rewrite(CShaderInstructionList& old, uint32_t i, CILEmitter& emit)
    {
        CShaderInstruction& il = *old.GetInstruction(i);
        emit.InFrontOf(il);
        SShaderWriteMask arriving[4] = {0, 0, 0, 0}, leaving[4] = {0, 0, 0, 0};
        const uint32_t destinations = GetOpcodeNumDestinations(il.GetHeader());
        for (uint32_t d = 0; d < destinations && d < std::size(arriving); ++d)
            if (const Form form = FormOfResult(il, d); form == Form::Bits || form == Form::Memory)
                arriving[d] = Written(d, Content::Floats);
            else if (form == Form::Float && IsHalf(il.GetDestinationRegister(d)))
                leaving[d] = Written(d, Content::Mixed);
        const bool copies = CopiedBy(il).end != 0; // asked as long as all operands have their sizes
        for (uint32_t s = 0; s < ILInstructionFields::NumSources(il); ++s)
            if (BringIntoForm(FormOfSource(il, s), il, s, emit))
                il.GetSourceRegister(s).precision = ILPrecision::Full;
        if (copies)
            Copy(il);
        const auto* const rounded =
            std::ranges::find(kRounded, il.GetHeader().opcode, &std::pair<Op, Op>::first);
        const bool rounds = rounded != std::end(kRounded) && IsHalf(il.GetDestinationRegister(0));
        if (rounds) {
            arriving[0] = Written(0, Content::Floats);
            WidenFloats(il); // the whole number comes first
            if (!TakesInteger(il.GetHeader().opcode, 0))
                il.GetHeader().opcode = Op::MoveFloat; // which a float is already
        }
        const auto isAny = [](SShaderWriteMask components) { return components != 0; };
        if (std::ranges::any_of(arriving, isAny) || std::ranges::any_of(leaving, isAny))
            KeepIndices(program_, il, emit);
        emit.Move(old, i);
        const CShaderInstruction* const moved = emit.Last();
        if (moved && rounds && arriving[0] != 0)
            ConvertInPlace(*moved, 0, arriving[0], rounded->second, emit);
        for (uint32_t d = 0; d < std::size(arriving); ++d) {
            if (moved && arriving[d] != 0)
                ConvertInPlace(*moved, d, arriving[d], Op::HalfToFloat, emit);
            if (moved && leaving[d] != 0)
                ConvertInPlace(*moved, d, leaving[d], rounds ? rounded->second : Op::FloatToHalf, emit);
        }
    }

    // Brings a source into the form that its operation reads. Returns whether the register then has nothing
    // but the number: otherwise that of an integer may have other bits above it.
    bool BringIntoForm(Form form, CShaderInstruction& il, uint32_t source, CILEmitter& emit) const
    {
        const SShaderWriteMask floats = FloatsRead(il, source), others = OthersRead(il, source, floats);
        switch (form) {
        case Form::Float:
            ReadConverted(il, source, Op::HalfToFloat, HalvesRead(il, source), emit);
            return false;
        case Form::Copy:
            ReadConverted(il, source, Op::FloatToHalf, FloatsCopied(il, source), emit);
            return false;
        case Form::Number:
            if (floats == 0 || others == 0)
                return floats != 0;
            // Where a choice goes by several components, each has a form of its own. Others go by the first.
            if (InfoOf(il.GetHeader()).data.copied.end == 0)
                return floats[il.GetSourceRegister(source).Selector(0)];
            break;
        case Form::Bits:
        case Form::Memory:
            break;
        default:
            return false;
        }
        const bool mayHaveSign = NumberReadBy(program_, il, source) != ILData::UInt;
        ReadConverted(il, source, Op::FloatToHalf, floats, emit);
        return floats != 0 && others == 0 && !mayHaveSign;
    }

    // The components that a source reads beside some.
    SShaderWriteMask OthersRead(const CShaderInstruction& il, uint32_t source, SShaderWriteMask some) const
    {
        const bool isConstant = il.GetSourceRegister(source).kind == ILRegister::Immediate;
        return ComponentsWhere(
            [&](uint32_t c) { return !some[c] && (isConstant || webs_.Read(number_, source, c) != 0); });
    }

    // Copies a source in front of the instruction that wants it otherwise.
    void ReadConverted(CShaderInstruction& il, uint32_t source, Op convert, SShaderWriteMask converted,
                       CILEmitter& emit) const
    {
        if (converted == 0)
            return;
        const uint32_t into = temporaries_[source];
        SShaderSourceRegisterToken& token = il.GetSourceRegister(source);
        SShaderSourceRegisterToken whole(token.kind, token.number); // perhaps a constant
        whole.hasIndirect = token.hasIndirect;
        whole.hasIndirectOffset = token.hasIndirectOffset;
        const auto copy = [&](Op opcode, SShaderWriteMask components) {
            CILStep step = emit.Op(opcode);
            step.Dst({ILRegister::Temporary, into, components}).SrcOf(il, source);
            if (step.Get())
                step.Get()->SetSourceRegister(0, whole);
        };
        if (OthersRead(il, source, converted) != 0)
            copy(Op::Move, SShaderWriteMask::XYZW);
        copy(convert, converted);
        token.kind = ILRegister::Temporary;
        token.number = into;
        token.hasIndirect = token.hasIndirectOffset = false;
    }

    static void ConvertInPlace(const CShaderInstruction& il, uint32_t destination,
                               SShaderWriteMask components, Op opcode, CILEmitter& emit)
    {
        const SShaderDestinationRegisterToken& token = il.GetDestinationRegister(destination);
        SShaderDestinationRegisterToken written(ILRegister::Temporary, token.number, components);
        SShaderSourceRegisterToken read(ILRegister::Temporary, token.number);
        written.hasIndirect = read.hasIndirect = token.hasIndirect;
        written.hasIndirectOffset = read.hasIndirectOffset = token.hasIndirectOffset;
        CILStep step = emit.Op(opcode);
        step.DstOf(il, destination).Src(read).PredicateOf(il);
        if (CShaderInstruction* const conversion = step.Get()) {
            conversion->SetDestinationRegister(0, written);
            conversion->SetSourceIndirectRegister(0, il.GetDestinationIndirectRegister(destination));
            conversion->SetSourceIndirectRegisterOffset(0,
                                                        il.GetDestinationIndirectRegisterOffset(destination));
            conversion->SetSourceIndirectOffset(0, il.GetDestinationIndirectOffset(destination));
        }
    }

    // Only integers that an operation reads keep their size.
    static void WidenFloats(CShaderInstruction& il)
    {
        const ILCopied copied = CopiedBy(il);
        const auto widen = [](auto& token) { token.precision = ILPrecision::Full; };
        for (uint32_t s = 0; s < GetOpcodeNumSources(il.GetHeader()); ++s)
            if ((s >= copied.first && s < copied.end) || !IsInteger(InfoOf(il.GetHeader()).data.ReadAs(s)))
                widen(il.GetSourceRegister(s));
        for (uint32_t d = 0; d < GetOpcodeNumDestinations(il.GetHeader()); ++d)
            widen(il.GetDestinationRegister(d));
    }

    // Copies of bits have all that they copy, and those of floats all their bits.
    void Copy(CShaderInstruction& il) const
    {
        SShaderOpcodeToken& header = il.GetHeader();
        if (!CopiesFloats(il))
            WidenFloats(il);
        if (Written(0, Content::Floats) != 0 && header.opcode == Op::LaneRead16)
            header.opcode = Op::LaneRead;
        if (Written(0, Content::Floats) != 0 && header.opcode == Op::LaneReadRelative16)
            header.opcode = Op::LaneReadRelative;
    }

    SShaderILState& program_;
    CValueWebs webs_;
    Array<uint16_t> uses_;        // of each web
    UnionFind alike_;             // webs with the same content
    Array<uint16_t> usesOfAlike_; // of all of these together
    bool hasBits_ = false;
    uint32_t mostSources_ = 0;    // of an instruction
    Array<uint32_t> temporaries_; // for their bits
    uint32_t number_ = 0;         // of the instruction
};

} // namespace

ErrorCode ConvertHalfAccesses(SShaderILState& program) { return HalfConversion(program).Run(); }
ErrorCode WidenCopiedIntegers(SShaderILState& program) { return HalfConversion(program).RunOnCopies(); }

} // namespace OXA
