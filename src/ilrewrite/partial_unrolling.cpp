#include "ilrewrite/partial_unrolling.h"

#include "ilrewrite/functions.h"
#include "ilrewrite/loop_rounds.h"

#include <cstdlib>

namespace OXA {
namespace {

using Op = ILOpcode;

bool IsUpward(ILComparison relation)
{
    return relation == ILComparison::Less || relation == ILComparison::LessEqual;
}

// Whether channels may find different values there.
bool MayDiffer(const SShaderSourceRegisterToken& token)
{
    return token.kind == ILRegister::Temporary || token.kind == ILRegister::Input;
}

bool SeesOtherLanes(const CShaderInstructionList& instructions, const CILLoopAnalysis& loop)
{
    for (uint32_t i = loop.open; i < loop.close; ++i) {
        const ILOpcodeInfo& info = InfoOf(instructions.GetInstruction(i)->GetHeader());
        if (info.Has(ILOpcodeInfo::OfWholeThread) || info.Has(ILOpcodeInfo::ReadsNeighbours))
            return true;
    }
    return false;
}

} // namespace

// From the counter that a new round begins with to the last one that its old rounds test.
uint32_t CPartialUnroller::StepsToLastTest(const CILLoopAnalysis& loop) const
{
    return factor_ - (loop.Counter().definition > loop.compare);
}

// So far from the bound an integer may no longer be for a new round.
uint64_t CPartialUnroller::FindReach(const CILLoopAnalysis& loop) const
{
    const CILValueRecord& counter = loop.Counter();
    const bool mayMeetBound =
        counter.relation == ILComparison::LessEqual || counter.relation == ILComparison::GreaterEqual;
    const int64_t step = static_cast<int32_t>(counter.step);
    return static_cast<uint64_t>(std::abs(step)) * StepsToLastTest(loop) - mayMeetBound;
}

std::optional<int64_t> CPartialUnroller::FindGrowth(const CShaderInstructionList& instructions,
                                                    const CILLoopAnalysis& loop) const
{
    constexpr uint32_t kAround = 12; // that the new loop has at most beside its rounds
    const CILValueRecord& counter = loop.Counter();
    const std::optional<uint64_t> rounds = loop.ComputeTripCount();
    const bool countsDown = counter.definition == loop.compare; // to a bound that it has to meet
    if (!loop.EndsByCounter() || loop.isBottomTested || loop.hasInnerLoop || countsDown ||
        (rounds && *rounds < factor_))
        return {};
    // Steps of floats have to be rounded as they were, and to the same number of bits each time.
    if (counter.type == ILData::Float
            ? program_.use.usesPrecision ||
                  instructions.GetInstruction(counter.definition)->GetHeader().opcode != Op::AddFloat
            : FindReach(loop) > INT32_MAX)
        return {};
    // Lanes that leave the new loop earlier than others would do there what belongs to another round.
    if (MayDiffer(counter.bound.token) && SeesOtherLanes(instructions, loop))
        return {};
    return kAround + int64_t{factor_} * (loop.close - loop.open + 1); // and a step of the counter
}

struct CPartialUnroller::Writer
{
    const CPartialUnroller& unroller;
    CShaderInstructionList& old;
    const CILLoopAnalysis& loop;
    CILEmitter& emit;
    const CILLoopRounds rounds = {old, loop};
    const CILValueRecord& counter = loop.Counter();

    const uint32_t temporary = DeclareNewTemporary(unroller.program_);
    const ILComponent limit = {temporary, 0};
    const ILComponent goesOn = {temporary, 1};
    const ILComponent next = {temporary, 2};
    const ILComponent isWithin = {temporary, 3}; // a round

    void SetWithin(uint32_t value)
    {
        if (loop.hasOtherBreak)
            emit.Op(Op::MoveInt).Dst(isWithin).Src(ILImmediate(value));
    }

    void ReadBound(CILStep& step)
    {
        if (counter.bound.IsImmediate())
            step.Src(ILImmediate(counter.bound.value));
        else
            step.SrcOf(*old.GetInstruction(loop.compare), counter.bound.source,
                       SShaderSwizzle::Replicate(counter.bound.token.Selector(0)));
    }

    // As far from the bound as the new rounds reach. A bound beyond which there are not that many numbers
    // leaves none for them.
    void WriteLimit()
    {
        const bool isSigned = counter.type == ILData::Int, isUpward = IsUpward(counter.relation);
        const auto reach = static_cast<uint32_t>(unroller.FindReach(loop));
        const uint32_t lowest = isSigned ? 0x80000000 : 0, highest = lowest - 1;
        const Op lastOf = isUpward   ? isSigned ? Op::MaximumInt : Op::MaximumUInt
                          : isSigned ? Op::MinimumInt
                                     : Op::MinimumUInt;
        {
            CILStep step = emit.Op(lastOf);
            step.Dst(limit);
            ReadBound(step);
            step.Src(ILImmediate(isUpward ? lowest + reach : highest - reach));
        }
        emit.Op(Op::AddInt).Dst(limit).Src(limit).Src(ILImmediate(isUpward ? 0 - reach : reach));
    }

    void TestInteger()
    {
        const Op compare = counter.type == ILData::Int ? Op::CompareInt : Op::CompareUInt;
        const ILComparison relation = IsUpward(counter.relation) ? ILComparison::Less : ILComparison::Greater;
        emit.Op(Comparing(compare, relation)).Dst(goesOn).Src(rounds.counter).Src(limit);
    }

    // Every step is rounded, so that only taking them tells where they lead. The rounds take the same ones.
    void TestFloat()
    {
        SShaderOpcodeToken add = Op::AddFloat;
        add.precise = true;
        ILComponent from = rounds.counter;
        for (uint32_t i = unroller.StepsToLastTest(loop); i > 0 && emit; --i) {
            emit.Op(add).Dst(next).Src(from).Src(ILImmediate(counter.step));
            from = next;
        }
        CILStep step = emit.Op(Comparing(Op::CompareFloat, counter.relation));
        step.Dst(goesOn).Src(from);
        ReadBound(step);
    }

    void WriteNewLoop()
    {
        const bool isFloat = counter.type == ILData::Float;
        rounds.Begin(emit);
        if (isFloat)
            old.GetInstruction(counter.definition)->GetHeader().precise = true;
        else
            WriteLimit();
        SetWithin(0);
        emit.Op(Op::Loop);
        isFloat ? TestFloat() : TestInteger();
        emit.Op(Testing(Op::BreakConditional, ILTest::Zero)).Src(goesOn);
        SetWithin(1);
        for (uint32_t i = 0; i < unroller.factor_ && emit; ++i)
            rounds.WriteRound(emit);
        SetWithin(0);
        emit.Op(Op::EndLoop);
    }

    void MoveOldLoop()
    {
        if (loop.hasOtherBreak)
            emit.Op(Testing(Op::If, ILTest::Zero)).Src(isWithin);
        emit.Move(old, loop.open);
        if (CShaderInstruction* begin = loop.isCounted ? emit.Last() : nullptr) {
            begin->SetSourceRegister(0, rounds.counter);
            emit.Check(begin->Compile(unroller.program_.version));
        }
        for (uint32_t i = loop.open + 1; i <= loop.close; ++i)
            emit.Move(old, i);
        if (loop.hasOtherBreak)
            emit.Op(Op::EndIf);
    }
};

void CPartialUnroller::Write(CShaderInstructionList& old, const CILLoopAnalysis& loop, CILEmitter& emit) const
{
    Writer writer{*this, old, loop, emit};
    writer.WriteNewLoop();
    writer.MoveOldLoop();
}

} // namespace OXA
