/*
 * Manages shader functions, analyzes how deep their calls lead and finds functions by number. A
 * function owns its instruction list, which is unpacked on demand. AnalyzeCallDepth walks the
 * callees depth first, with Enter and Leave around each function and NoteCall passing results up
 * to the caller; the callee lists must be filled beforehand. A function list holds its functions
 * in the order of addition, next to an index sorted by number.
 */
#include "il/functions.h"

#include "support/status.h"

#include <utility>

namespace OXA {

CShaderILFunction::CShaderILFunction(ILFunctionKind kind, uint32_t number, uint32_t parameter,
                                     const CShaderDebugLocationInfo* locations)
    : kind_(kind), number_(number), parameter_(parameter), locations_(locations)
{
}

CShaderILFunction::~CShaderILFunction() { ReleaseShaderInstructionList(instructions_); }

RefPtr<CShaderILFunction> CShaderILFunction::Create(SHADER_VERSION_TYPE version, ILFunctionKind kind,
                                                    uint32_t number,
                                                    const CShaderDebugLocationInfo* locations)
{
    return Initialized(MakeRef<CShaderILFunction>(kind, number, 0u, locations), version);
}

RefPtr<CShaderILFunction> CShaderILFunction::CreateVariant(SHADER_VERSION_TYPE version, uint32_t parameter,
                                                           uint32_t number,
                                                           const CShaderDebugLocationInfo* locations)
{
    return Initialized(MakeRef<CShaderILFunction>(ILFunctionKind::Entry, number, parameter, locations),
                       version);
}

ErrorCode CShaderILFunction::Initialize(SHADER_VERSION_TYPE version)
{
    instructions_ = CShaderInstructionList::Create(version);
    return SuccessIf(static_cast<bool>(instructions_), ErrorCode::OutOfMemory);
}

// Unpacks on request, so it also works after Pack. Null means either that there is no list or that
// unpacking failed.
CShaderInstructionList* CShaderILFunction::GetInstructions()
{
    return instructions_ && Ok(instructions_->Unpack()) ? instructions_.Get() : nullptr;
}

void CShaderILFunction::SetInstructions(RefPtr<CShaderInstructionList> instructions)
{
    ReleaseShaderInstructionList(instructions_);
    instructions_ = std::move(instructions);
}

// Call depth

void CShaderILFunction::ResetCalls()
{
    // Both parts have to go: a leftover analyzed flag would make the walk reuse old depths, and
    // leftover visits may point to old cycle starts. This empties the lists of callers and callees
    // too.
    calls_ = {};
    visit_ = {};
}

// A depth-first walk without recursion. If A calls B and C, and B calls C, then C is entered at
// depth 2 and gets depthBelow 0, B gets 1 and A gets 2. A's own call to C reuses the result, 1 +
// 0, which doesn't raise A's 2.
void CShaderILFunction::AnalyzeCallDepth()
{
    calls_.reachable = true;
    Enter(nullptr, 0);
    for (CShaderILFunction* current = this;;) {
        Visit& visit = current->visit_;
        if (visit.nextCallee == current->calls_.callees.Size()) {
            CShaderILFunction* caller = visit.caller;
            // Leave has to run before cycleStart is read below, because it clears the field when
            // the cycle starts with this very function; the caller would otherwise be counted as
            // part of the cycle.
            const Depth found = current->Leave();
            if (!caller)
                return;
            caller->NoteCall(found, current->visit_.cycleStart);
            current = caller;
            continue;
        }

        CShaderILFunction* callee = current->calls_.callees[visit.nextCallee++];
        const uint32_t calleeDepth = visit.depth + 1;
        callee->calls_.reachable = true;
        if (callee->visit_.active) {
            // The callee is still on the chain, so this call closes a cycle. It adds no level, or
            // the depth would have no end.
            current->NoteCall({visit.depth, true}, callee);
        } else if (callee->calls_.analyzed) {
            const CallGraph& known = callee->calls_;
            // The callee may have been reached at another depth before, which is why depthBelow is
            // relative and is added to the depth of this call.
            current->NoteCall({calleeDepth + known.depthBelow, known.reachesRecursion},
                              callee->ActiveCycleStart());
        } else {
            callee->Enter(current, calleeDepth);
            current = callee;
        }
    }
}

void CShaderILFunction::Enter(CShaderILFunction* caller, uint32_t depth)
{
    visit_ = {.active = true,
              .depth = depth,
              .nextCallee = 0,
              .caller = caller,
              .cycleStart = nullptr,
              .found = {depth, false}};
}

CShaderILFunction::Depth CShaderILFunction::Leave()
{
    const Depth& found = visit_.found;
    if (const CShaderILFunction* start = visit_.cycleStart) {
        calls_.recursive = true;
        // No caller of the function that a cycle starts with lies on that cycle.
        if (start == this)
            visit_.cycleStart = nullptr;
    }
    calls_.reachesRecursion = found.reachesRecursion;
    // Turns the absolute depth into a distance: a deepest call at 5 seen from depth 2 gives 3.
    calls_.depthBelow = found.deepest - visit_.depth;
    calls_.analyzed = true;
    visit_.active = false;
    return found;
}

void CShaderILFunction::NoteCall(const Depth& call, CShaderILFunction* cycleStart)
{
    Depth& found = visit_.found;
    found.deepest = std::max(found.deepest, call.deepest);
    found.reachesRecursion |= call.reachesRecursion;
    // The start nearest to the beginning of the chain wins, since the functions between it and
    // this one all lie on the cycle.
    if (cycleStart && (!visit_.cycleStart || cycleStart->visit_.depth < visit_.cycleStart->visit_.depth))
        visit_.cycleStart = cycleStart;
}

// A function that was left may still lead back into the chain, through the start of its own cycle.
CShaderILFunction* CShaderILFunction::ActiveCycleStart()
{
    // Being a reference, this stores the result in the visit, so later queries skip the starts
    // already passed. Null means that no start on the way is still active.
    CShaderILFunction*& start = visit_.cycleStart;
    while (start && !start->visit_.active)
        start = start->visit_.cycleStart;
    return start;
}

// Function lists

ErrorCode CShaderILFunctionList::AddFunction(const RefPtr<CShaderILFunction>& function)
{
    if (!function)
        return Refused();
    const uint32_t index = functions_.Size();
    if (!Ok(functions_.PushBack(function)))
        return ErrorCode::OutOfMemory;
    function->SetIndex(index);
    // The main function takes a place in the list but stays out of the index, so FindFunction
    // can't return it.
    if (function->Kind() == ILFunctionKind::Main)
        return ErrorCode::Success;

    const NumberedFunction added{function->Number(), index};
    if (!Ok(byNumber_.PushBack(added))) {
        // Undoes the first insertion, so that the two arrays still agree after a failure.
        functions_.PopBack();
        return ErrorCode::OutOfMemory;
    }
    // The new entry is appended and then rotated into place behind its equals. Adding 2 to the
    // numbers 2, 5, 5 gives 2, 5, 5, 2 and then 2, 2, 5, 5.
    NumberedFunction* last = byNumber_.end() - 1;
    std::rotate(std::upper_bound(byNumber_.begin(), last, added, IsBefore), last, byNumber_.end());
    return ErrorCode::Success;
}

CShaderILFunction* CShaderILFunctionList::FindFunction(uint32_t number) const
{
    // The search ends behind the last entry with this number, so the one before it is the latest
    // added. The index 0 is only a filler, as IsBefore compares numbers alone.
    const NumberedFunction* behind =
        std::upper_bound(byNumber_.begin(), byNumber_.end(), NumberedFunction{number, 0}, IsBefore);
    // The test for the beginning comes first, because there is no entry before it to read.
    if (behind == byNumber_.begin() || behind[-1].number != number)
        return nullptr;
    return functions_[behind[-1].index].Get();
}

} // namespace OXA
