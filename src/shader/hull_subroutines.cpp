#include "shader/hull_subroutines.h"

#include "il/declarations_functions.h"
#include "il/opcode_table.h"

#include <algorithm>
#include <tuple>
#include <utility>

namespace OXA {
namespace {

ILOpcode LabelOf(ILOpcode call)
{
    return call == ILOpcode::Kind5FunctionCall ? ILOpcode::Kind5FunctionLabel : ILOpcode::Label;
}

} // namespace

ErrorCode HullSubroutines::Initialize()
{
    ErrorCode status = all_.Unpack();
    for (const SSharedBody& shared : declared_.SharedBodies())
        Merge(status, written_.SetAt(shared.copy, shared.number + 1));
    for (uint32_t i = 0; i < all_.GetInstructionCount() && Ok(status); ++i) {
        const CShaderInstruction* const il = all_.GetInstruction(i);
        if (!il)
            return Refused();
        if (const ILOpcode opcode = il->GetHeader().opcode; IsFunctionLabel(opcode))
            status = subroutines_.PushBack({opcode, il->GetLabel(), i, i, false});
        if (!subroutines_.Empty())
            subroutines_.Back().end = i + 1;
    }
    std::ranges::sort(subroutines_, {},
                      [](const Subroutine& s) { return std::tuple(s.label, s.number, s.begin); });
    return status;
}

ErrorCode HullSubroutines::FindCalled(const CShaderInstructionList& program,
                                      Array<CShaderInstruction*>& called)
{
    Array<Subroutine*> found;
    ErrorCode status = ErrorCode::Success;
    const auto visit = [&](const CShaderInstructionList& list, uint32_t begin, uint32_t end) {
        for (uint32_t i = begin; i < end && Ok(status) && !subroutines_.Empty(); ++i)
            if (const CShaderInstruction* const il = list.GetInstruction(i))
                status = NoteCall(*il, found);
    };
    visit(program, 0, program.GetInstructionCount());
    for (uint32_t i = 0; i < found.Size(); ++i) // which may call more of them
        visit(all_, found[i]->begin, found[i]->end);
    std::ranges::sort(found, {}, &Subroutine::begin);
    for (Subroutine* const subroutine : found) {
        subroutine->isCalled = false;
        for (uint32_t i = subroutine->begin; i < subroutine->end; ++i)
            Merge(status, called.PushBack(all_.GetInstruction(i)));
    }
    return status;
}

ErrorCode HullSubroutines::NoteCall(const CShaderInstruction& call, Array<Subroutine*>& called)
{
    const ILOpcode opcode = call.GetHeader().opcode;
    if (!IsCall(opcode))
        return ErrorCode::Success;
    if (opcode != ILOpcode::InterfaceCall)
        return Note(LabelOf(opcode), call.GetLabel(), called);
    ErrorCode status = ErrorCode::Success;
    Merge(status, ForEachBody(*declared_.interfaces, *declared_.functionTables, call.GetLabel(),
                              call.GetSourceImmediateValue(1, 0), [&](uint32_t body) {
                                  const uint32_t written = written_.Get(body);
                                  Merge(status, Note(ILOpcode::InterfaceBodyLabel,
                                                     written ? written - 1 : body, called));
                              }));
    return status;
}

ErrorCode HullSubroutines::Note(ILOpcode label, uint32_t number, Array<Subroutine*>& called)
{
    const auto found =
        std::ranges::lower_bound(subroutines_, std::pair(label, number), {},
                                 [](const Subroutine& s) { return std::pair(s.label, s.number); });
    if (found == subroutines_.end() || found->label != label || found->number != number ||
        std::exchange(found->isCalled, true))
        return ErrorCode::Success;
    return called.PushBack(&*found);
}

} // namespace OXA
