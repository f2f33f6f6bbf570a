#include "ilrewrite/memory_answers.h"

#include "il/instruction_fields.h"
#include "il/nesting.h"
#include "ilrewrite/functions.h"
#include "shader/pixel_shader.h"

#include <algorithm>

namespace OXA {
namespace {

// All functions that others call count as one.
constexpr uint32_t kMain = 0, kCalled = 1, kFirstConstruct = 2;

} // namespace

bool AsksMemory(const CShaderInstruction& il, const CPixelShader& shader)
{
    const SShaderOpcodeToken& header = il.GetHeader();
    if (!IsOrderable(header.opcode))
        return false;
    const auto isWritten = [&](const auto& token) {
        return token.kind == ILRegister::UAV && (shader.properties->use.ChangesMemory() ||
                                                 shader.program->uavs->GetAccessCoherency(token.number));
    };
    bool isAsked = false, hasAnswer = false;
    for (uint32_t i = 0; i < GetOpcodeNumDestinations(header); ++i) {
        isAsked |= isWritten(il.GetDestinationRegister(i));
        hasAnswer |= il.GetDestinationRegister(i).kind != ILRegister::UAV;
    }
    for (uint32_t i = 0; i < GetOpcodeNumSources(header); ++i)
        isAsked |= isWritten(il.GetSourceRegister(i));
    return isAsked && hasAnswer;
}

bool CMemoryAnswers::MaySteer(const CShaderInstruction& loop)
{
    if (!std::exchange(isFound_, true))
        Find();
    return steersAll_ || std::ranges::binary_search(steered_, &loop);
}

// Each walk may find more, for values come back to the begin of a loop.
void CMemoryAnswers::Find()
{
    constexpr uint32_t kMostWalks = 8;
    SShaderILState& program = *shader_.program;
    Merge(status_, webs_.Find(program));
    Merge(status_, following_.Resize(BitOf(Place::Web, webs_.Count())));
    isNew_ = true;
    for (uint32_t walks = 0; isNew_ && Ok(status_) && walks < kMostWalks; ++walks)
        Walk(program);
    steersAll_ |= isNew_;
    std::ranges::sort(steered_);
}

void CMemoryAnswers::Walk(SShaderILState& program)
{
    const CShaderILFunction* const main = program.GetMainFunction();
    isNew_ = false;
    instruction_ = 0;
    constructs_ = kFirstConstruct;
    steered_.Clear();
    Merge(status_, ForEachFunction(program, [&](CShaderILFunction& function) {
              const bool isCalled = &function != main;
              open_.Clear();
              Merge(status_, open_.PushBack({isCalled ? kCalled : kMain,
                                             isCalled && Follows(Place::Construct, kCalled)}));
              return Ok(status_) ? ForEachInstruction(function,
                                                      [this](const CShaderInstruction& il) {
                                                          Visit(il);
                                                          ++instruction_;
                                                          return status_;
                                                      })
                                 : status_;
          }));
}

void CMemoryAnswers::Note(Place place, uint32_t number)
{
    isNew_ |= !Follows(place, number);
    Merge(status_, following_.Set(BitOf(place, number)));
}

void CMemoryAnswers::Visit(const CShaderInstruction& il)
{
    const bool follows = open_.Back().follows || ReadsAnswer(il);
    if (IsFlowControl(il.GetHeader().opcode))
        Steer(il, follows);
    if (follows && CPixelShader::UseOf(il.GetHeader().opcode).discards)
        Discard();
    // Loops that count have their counter as a result, which tells how many rounds there were.
    if (!follows && !open_.Back().follows && !AsksMemory(il, shader_))
        return;
    for (uint32_t d = 0; d < GetOpcodeNumDestinations(il.GetHeader()); ++d) {
        const SShaderDestinationRegisterToken& token = il.GetDestinationRegister(d);
        if (token.kind != ILRegister::Temporary)
            Note(Place::Kind, static_cast<uint32_t>(token.kind));
        for (uint32_t c = 0; c < kChannelCount && token.kind == ILRegister::Temporary; ++c)
            if (token.Writes(c)) {
                if (const uint32_t web = webs_.Written(instruction_, d, c); web != 0) // 0: it never runs
                    Note(Place::Web, web);
                Note(Place::Component, kChannelCount * token.number + c);
            }
    }
}

bool CMemoryAnswers::HoldsAnswer(const SShaderSourceRegisterToken& token) const
{
    if (token.kind != ILRegister::Temporary)
        return Follows(Place::Kind, static_cast<uint32_t>(token.kind));
    for (uint32_t c = 0; c < kChannelCount; ++c)
        if (Follows(Place::Component, kChannelCount * token.number + c))
            return true;
    return false;
}

bool CMemoryAnswers::ReadsAnswer(const CShaderInstruction& il) const
{
    bool reads =
        il.GetHeader().hasPredicate && Follows(Place::Kind, static_cast<uint32_t>(ILRegister::Predicate));
    ForEachIndex(il, [&](const SShaderSourceRegisterToken& token, int32_t) { reads |= HoldsAnswer(token); });
    for (uint32_t s = 0; s < ILInstructionFields::NumSources(il) && !reads; ++s) {
        const SShaderSourceRegisterToken& token = il.GetSourceRegister(s);
        if (token.kind != ILRegister::Temporary)
            reads = HoldsAnswer(token);
        for (uint32_t c = 0; c < kChannelCount; ++c)
            reads |= Follows(Place::Web, webs_.Read(instruction_, s, c));
    }
    // Each round counts on from what the last one left.
    for (uint32_t c = 0; c < kChannelCount && il.GetHeader().opcode == ILOpcode::CountedLoop; ++c)
        reads |= Follows(Place::Web, webs_.Written(instruction_, 0, c));
    return reads;
}

// Functions return at their end only: early returns leave a loop that runs once.
void CMemoryAnswers::Steer(const CShaderInstruction& il, bool follows)
{
    const ILOpcode opcode = il.GetHeader().opcode;
    const ILNesting nesting = NestingOf(opcode);
    steersAll_ |= opcode == ILOpcode::InterfaceCall; // which may write anything
    if (opcode == ILOpcode::Else)
        return;
    if (nesting.opens != ILConstruct::None)
        return Open(il, nesting.opens, follows);
    if (follows && IsCall(opcode))
        Note(Place::Construct, kCalled);
    if (follows && (IsBreak(opcode) || IsContinue(opcode) || IsLoop(nesting.closes)))
        Leave(FindLeft(opcode));
    if (nesting.closes != ILConstruct::None)
        Close();
}

uint32_t CMemoryAnswers::FindLeft(ILOpcode opcode) const
{
    uint32_t i = open_.Size() - 1;
    while (i != 0 && !IsLoop(open_[i].kind) && !(IsBreak(opcode) && open_[i].kind == ILConstruct::Switch))
        --i;
    return i;
}

// Who goes on may do so for want of an answer. In a loop that runs once, this matters from here on only.
void CMemoryAnswers::Leave(uint32_t construct)
{
    const CShaderInstruction* const begin = open_[construct].begin;
    if (!begin || !begin->GetIsSinglePassLoop())
        return Note(Place::Construct, open_[construct].number);
    for (uint32_t i = construct; i < open_.Size(); ++i)
        open_[i].follows = true;
}

// Pixels without an answer go on where the program would have discarded them.
void CMemoryAnswers::Discard()
{
    // Callers go on, too, and so does the phase behind the main function.
    steersAll_ |= open_[0].number == kCalled || shader_.program->FunctionsOf(ILFunctionKind::Entry);
    for (uint32_t i = 0; i < open_.Size(); ++i) {
        if (IsLoop(open_[i].kind))
            Leave(i);
        open_[i].follows = true;
    }
}

void CMemoryAnswers::Open(const CShaderInstruction& il, ILConstruct kind, bool follows)
{
    const uint32_t number = constructs_++;
    if (follows)
        Note(Place::Construct, number);
    follows |= Follows(Place::Construct, number);
    Merge(status_, open_.PushBack({number, follows, kind, &il}));
}

void CMemoryAnswers::Close()
{
    const Construct closed = open_.PopBack();
    if (IsLoop(closed.kind) && Follows(Place::Construct, closed.number))
        Merge(status_, steered_.PushBack(closed.begin));
}

} // namespace OXA
