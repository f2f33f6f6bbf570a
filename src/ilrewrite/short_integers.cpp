// Integers of 8 and 16 bits may leave others above them in their register, as sums and negative ones do. What
// minds them reads the number alone, and so do indices, which have no sign:
//
//     MaximumInt r1 = half r0, x2[half r0.x]      And r7.x = r0.x, 65535
//                                                 BitFieldExtractInt r8 = 16, 0, r0
//                                                 MaximumInt r1 = r8, x2[r7.x]
#include "ilrewrite/loops.h"
#include "ilrewrite/precision.h"
#include "ilrewrite/registers.h"
#include "ilrewrite/rewrites.h"

#include <algorithm>
#include <utility>

namespace OXA {
namespace {

using Op = ILOpcode;

bool HasNumber(ILRegister kind)
{
    return kind == ILRegister::Temporary || kind == ILRegister::Immediate || kind == ILRegister::Constant ||
           kind == ILRegister::ConstantBuffer || kind == ILRegister::Input;
}

bool IsCopied(const CShaderInstruction& il, uint32_t s)
{
    const ILCopied& copied = InfoOf(il.GetHeader()).data.copied;
    return s >= copied.first && s < copied.end;
}

// Sums and copies that are no larger than what they read have the same low bits, whatever lies above.
bool KeepsLowest(const CShaderInstruction& il, uint32_t s)
{
    const SShaderSourceRegisterToken& token = il.GetSourceRegister(s);
    return (IsCopied(il, s) || InfoOf(il.GetHeader()).data.wraps) &&
           BitsOf(il.GetDestinationRegister(0)) <= BitsOf(token) &&
           !token.absolute && // which goes by the sign
           !il.GetDestinationRegister(0).saturate;
}

// What reads the number alone; None where nobody minds the others.
Op ReaderOf(const SShaderILState& program, const CShaderInstruction& il, uint32_t s)
{
    const SShaderSourceRegisterToken& token = il.GetSourceRegister(s);
    if (BitsOf(token) == 32 || !HasNumber(token.kind) || KeepsLowest(il, s))
        return Op::None;
    const ILData read = NumberReadBy(program, il, s);
    if (token.kind == ILRegister::Immediate && read == ILData::UInt8) // which may go into a larger field
        return Op::And;
    if (!ReadsBeyond(read, BitsOf(token)))
        return Op::None;
    return HasSign(read) ? Op::BitFieldExtractInt : Op::And;
}

// Constants have no bits above, but a sign or none, as the program likes.
void SetSign(CShaderInstruction& il, uint32_t source, uint32_t bits, bool hasSign)
{
    const uint32_t mask = ~0u >> (32 - bits), sign = mask & ~(mask >> 1);
    for (uint32_t c = 0; c < il.GetSourceRegister(source).number; ++c) {
        const uint32_t value = il.GetSourceImmediateValue(source, c),
                       number = hasSign && (value & sign) ? value | ~mask : value & mask;
        if (value <= mask || value >= ~(mask >> 1)) // others are larger than they say
            il.SetSourceImmediateValue(source, c, &number);
    }
}

class ShortIntegerReads
{
public:
    explicit ShortIntegerReads(SShaderILState& program) : program_(program) {}

    ErrorCode Run()
    {
        uint32_t most = 0;
        ErrorCode status = ForEachFunction(program_, [&](CShaderILFunction& function) {
            return ForEachInstruction(function, [&](const CShaderInstruction& il) {
                most = std::max(most, CountReads(il));
                return ErrorCode::Success;
            });
        });
        if (!Ok(status) || most == 0)
            return status;
        temporaries_ = DeclareTemporaries(most);
        return ForEachFunction(program_, [this](CShaderILFunction& function) {
            const ErrorCode found = FindConditions(function);
            if (!Ok(found))
                return found;
            return RewriteFunction(program_, function, [this](CShaderInstructionList& old, CILEmitter& emit) {
                for (uint32_t i = 0; emit && i < old.GetInstructionCount(); ++i) {
                    CShaderInstruction& il = *old.GetInstruction(i);
                    emit.InFrontOf(il);
                    ReadNumbers(il, TemporariesFor(il, i, emit), emit);
                    emit.Move(old, i);
                }
            });
        });
    }

private:
    // --- Conditions of loops. Lanes come there from the loop's end and from each `continue`, too, so what
    // they read is read in front of all these, into temporaries that nothing in the loop writes.
    struct Loop
    {
        uint32_t condition; // where it stands
        uint32_t temporaries;
    };

    ErrorCode FindConditions(CShaderILFunction& function)
    {
        Array<ILLoop> found;
        loops_.Clear();
        openLoops_.Clear();
        nextLoop_ = 0;
        conditions_ = CShaderInstructionList::Create(program_.version);
        ErrorCode status = conditions_ ? FindLoops(function, found) : ErrorCode::OutOfMemory;
        for (uint32_t i = 0; i < found.Size() && Ok(status); ++i) {
            const uint32_t place = found[i].closing == Op::EndRepeatLoop ? found[i].end : found[i].begin;
            CShaderInstruction& condition = *function.GetInstructions()->GetInstruction(place);
            status = loops_.PushBack({place, DeclareTemporaries(CountReads(condition))});
            Merge(status, conditions_->AddInstruction(condition));
        }
        return status;
    }

    // Returns the first one, for the numbers that an instruction reads.
    uint32_t TemporariesFor(const CShaderInstruction& il, uint32_t place, CILEmitter& emit)
    {
        const Op opcode = il.GetHeader().opcode;
        const int32_t change = NestingOf(opcode).Loops();
        if (change > 0)
            emit.Check(openLoops_.PushBack(nextLoop_++));
        if (opcode == Op::Switch) // each label asks for the selector, behind all cases in front
            return DeclareTemporaries(CountReads(il));
        if (openLoops_.Empty())
            return temporaries_;
        const uint32_t number = change < 0 ? openLoops_.PopBack() : openLoops_.Back();
        if (loops_[number].condition == place)
            return loops_[number].temporaries;
        if (change < 0 || IsContinue(opcode))
            ReadCondition(number, emit);
        return temporaries_;
    }
    void ReadCondition(uint32_t loop, CILEmitter& emit)
    {
        const CShaderInstruction& condition = *conditions_->GetInstruction(loop);
        CShaderInstruction il;
        if (CountReads(condition) == 0)
            return;
        emit.Check(il.CopyInstruction(condition));
        ReadNumbers(il, loops_[loop].temporaries, emit);
    }

    // --- Numbers
    uint32_t DeclareTemporaries(uint32_t count)
    {
        const uint32_t first = count != 0 ? DeclareNewTemporary(program_) : 0;
        for (uint32_t i = 1; i < count; ++i)
            DeclareNewTemporary(program_);
        return first;
    }
    uint32_t CountReads(const CShaderInstruction& il) const
    {
        uint32_t count = 0;
        ForEachIndex(
            il, [&count](const SShaderSourceRegisterToken& index, int32_t) { count += BitsOf(index) != 32; });
        for (uint32_t s = 0; s < ILInstructionFields::NumSources(il); ++s)
            count += ReaderOf(program_, il, s) != Op::None;
        return count;
    }

    // Into temporaries that follow each other, which the instruction then has in place of its operands.
    void ReadNumbers(CShaderInstruction& il, uint32_t into, CILEmitter& emit) const
    {
        ForEachIndex(il, [&](SShaderSourceRegisterToken& index, int32_t& element) {
            const uint32_t bits = BitsOf(index);
            if (bits == 32)
                return;
            index.precision = ILPrecision::Full;
            emit.Op(Op::And)
                .Dst({ILRegister::Temporary, into, SShaderWriteMask::X})
                .SrcIndex(index, std::exchange(element, 0))
                .Src(ILImmediate(~0u >> (32 - bits)));
            index = {ILRegister::Temporary, into++, SShaderSwizzle::XXXX};
        });
        for (uint32_t s = 0; s < ILInstructionFields::NumSources(il); ++s)
            if (const Op reader = ReaderOf(program_, il, s); reader != Op::None)
                ReadSource(il, s, reader, into++, emit);
    }

    static void ReadSource(CShaderInstruction& il, uint32_t s, Op reader, uint32_t into, CILEmitter& emit)
    {
        SShaderSourceRegisterToken& token = il.GetSourceRegister(s);
        const uint32_t bits = BitsOf(token);
        const bool hasSign = reader == Op::BitFieldExtractInt;
        if (token.kind == ILRegister::Immediate)
            return SetSign(il, s, bits, hasSign);
        CILStep step = emit.Op(reader);
        step.Dst({ILRegister::Temporary, into, ComponentsRead(token, ChannelsRead(il))});
        if (hasSign)
            step.Src(ILImmediate(bits)).Src(ILImmediate(0)).SrcOf(il, s, SShaderSwizzle::XYZW);
        else
            step.SrcOf(il, s, SShaderSwizzle::XYZW).Src(ILImmediate(~0u >> (32 - bits)));
        if (step.Get()) { // modifiers are those of the number
            SShaderSourceRegisterToken& read = step.Get()->GetSourceRegister(hasSign ? 2 : 0);
            read.negate = read.absolute = false;
            read.precision = ILPrecision::Full;
        }
        token = InPlaceOf(token, into);
    }

    SShaderILState& program_;
    uint32_t temporaries_ = 0; // the first of those for all instructions but heads of loops and switches

    // Of the function that is being rewritten
    Array<Loop> loops_;                         // in the order of their begins
    RefPtr<CShaderInstructionList> conditions_; // theirs, as the program has them
    Array<uint32_t> openLoops_;
    uint32_t nextLoop_ = 0;
};

// Labels are read as their selector is.
ErrorCode FitLabels(CShaderILFunction& function)
{
    Array<uint32_t> selectorBits; // of switches that are open
    return ForEachInstruction(function, [&selectorBits](CShaderInstruction& il) {
        const Op opcode = il.GetHeader().opcode;
        if (opcode == Op::Switch)
            return selectorBits.PushBack(BitsOf(il.GetSourceRegister(0)));
        if (opcode == Op::EndSwitch && !selectorBits.Empty())
            selectorBits.PopBack();
        else if (opcode == Op::Case && !selectorBits.Empty())
            SetSign(il, 0, selectorBits.Back(), false);
        return ErrorCode::Success;
    });
}

} // namespace

ErrorCode FitShortIntegers(SShaderILState& program) { return ForEachFunction(program, FitLabels); }
ErrorCode ReadShortIntegers(SShaderILState& program) { return ShortIntegerReads(program).Run(); }

} // namespace OXA
