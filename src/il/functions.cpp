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
    calls_ = {};
    visit_ = {};
}

SCallDepth CShaderILFunction::AnalyzeCallDepth(uint32_t depth, uint32_t weightedDepth)
{
    calls_.reachable = true;
    if (calls_.analyzed)
        return DepthFrom(depth, weightedDepth);

    Enter(nullptr, depth, weightedDepth);
    for (CShaderILFunction* current = this;;) {
        Visit& visit = current->visit_;
        if (visit.nextCallee == current->calls_.callees.Size()) {
            CShaderILFunction* caller = visit.caller;
            const SCallDepth found = current->Leave();
            if (!caller)
                return found;
            caller->NoteCall(found, current->visit_.cycleStart);
            current = caller;
            continue;
        }

        CShaderILFunction* callee = current->calls_.callees[visit.nextCallee++];
        if (!callee)
            continue; // called by a number that no function has
        const uint32_t calleeDepth = visit.depth + 1;
        const uint32_t calleeWeightedDepth = visit.weightedDepth + callee->Weight();
        callee->calls_.reachable = true;
        if (callee->visit_.active) {
            current->NoteCall({visit.depth, visit.weightedDepth, true}, callee);
        } else if (callee->calls_.analyzed) {
            current->NoteCall(callee->DepthFrom(calleeDepth, calleeWeightedDepth),
                              callee->ActiveCycleStart());
        } else {
            callee->Enter(current, calleeDepth, calleeWeightedDepth);
            current = callee;
        }
    }
}

void CShaderILFunction::Enter(CShaderILFunction* caller, uint32_t depth, uint32_t weightedDepth)
{
    visit_ = {.active = true,
              .depth = depth,
              .weightedDepth = weightedDepth,
              .nextCallee = 0,
              .caller = caller,
              .cycleStart = nullptr,
              .found = {depth, weightedDepth, false}};
}

SCallDepth CShaderILFunction::Leave()
{
    const SCallDepth& found = visit_.found;
    if (const CShaderILFunction* start = visit_.cycleStart) {
        calls_.recursive = true;
        calls_.cycleLength = visit_.depth - start->visit_.depth + 1;
        // No caller of the function that a cycle starts with lies on that cycle.
        if (start == this)
            visit_.cycleStart = nullptr;
    }
    calls_.reachesRecursion = found.reachesRecursion;
    calls_.depthBelow = found.deepest - visit_.depth;
    calls_.weightedDepthBelow = found.deepestWeighted - visit_.weightedDepth;
    calls_.analyzed = true;
    visit_.active = false;
    return found;
}

void CShaderILFunction::NoteCall(const SCallDepth& call, CShaderILFunction* cycleStart)
{
    SCallDepth& found = visit_.found;
    found.deepest = std::max(found.deepest, call.deepest);
    found.deepestWeighted = std::max(found.deepestWeighted, call.deepestWeighted);
    found.reachesRecursion |= call.reachesRecursion;
    if (cycleStart && (!visit_.cycleStart || cycleStart->visit_.depth < visit_.cycleStart->visit_.depth))
        visit_.cycleStart = cycleStart;
}

SCallDepth CShaderILFunction::DepthFrom(uint32_t depth, uint32_t weightedDepth) const
{
    return {depth + calls_.depthBelow, weightedDepth + calls_.weightedDepthBelow, calls_.reachesRecursion};
}

// A function that was left may still lead back into the chain, through the start of its own cycle.
CShaderILFunction* CShaderILFunction::ActiveCycleStart()
{
    CShaderILFunction*& start = visit_.cycleStart;
    while (start && !start->visit_.active)
        start = start->visit_.cycleStart;
    return start;
}

// Function lists

ErrorCode CShaderILFunctionList::AddFunction(const RefPtr<CShaderILFunction>& function)
{
    if (!function)
        return ErrorCode::Failure;
    const uint32_t index = functions_.Size();
    if (!Ok(functions_.PushBack(function)))
        return ErrorCode::OutOfMemory;
    function->SetIndex(index);
    if (function->Kind() == ILFunctionKind::Main)
        return ErrorCode::Success;

    const NumberedFunction added{function->Number(), index};
    if (!Ok(byNumber_.PushBack(added))) {
        functions_.PopBack();
        return ErrorCode::OutOfMemory;
    }
    NumberedFunction* last = byNumber_.end() - 1;
    std::rotate(std::upper_bound(byNumber_.begin(), last, added, IsBefore), last, byNumber_.end());
    return ErrorCode::Success;
}

CShaderILFunction* CShaderILFunctionList::FindFunction(uint32_t number) const
{
    const NumberedFunction* behind =
        std::upper_bound(byNumber_.begin(), byNumber_.end(), NumberedFunction{number, 0}, IsBefore);
    if (behind == byNumber_.begin() || behind[-1].number != number)
        return nullptr;
    return functions_[behind[-1].index].Get();
}

} // namespace OXA
