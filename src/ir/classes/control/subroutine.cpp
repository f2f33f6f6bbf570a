#include "ir/classes/control/subroutine.h"

#include "ir/emit/emit_helpers.h"
#include "ir/values/def_use.h"
#include "ir/values/folding.h"

namespace OXA {
namespace {

using enum IROpcode;

// clang-format off
constexpr SIROperandLayout kOperands[] = {
    {ReturnStackInitialise,              {},  {kReturnStack}},
    {FunctionCall,                       {},  {kNoRegister, kNoRegister, kReturnStack}},
    {FunctionEntry},
    {{FunctionReturn, SubroutineReturn}, {},  {kNoRegister, kReturnStack}},
    {{InterfaceCall, Vec4InterfaceCall}, {},  {kValue, kNoRegister, kNoRegister}},
    {InterfaceReturn,                    {},  {kNoRegister}},
    {InterfaceBody},
};
// clang-format on
static_assert(IsOrdered(kOperands));

// FamB's immediate distances are short. Until it is known that one will do, the return of an
// interface body takes it from a register.
constexpr SIROperandLayout kOperandsOfFamB[] = {{InterfaceReturn, {1}, {kNoRegister}}};

constexpr uint32_t kLastRegister = 127;
constexpr uint32_t kStackPointer = 7; // element of the address register
constexpr int32_t kFrameBytes = 8;

bool HasNarrowJumps(const EmitContext& code) { return code.emitter.GetGeneration() < Generation::FamC; }

// The word that holds the address of the stack's end.
NativeOperand StackEnd(const EmitContext& code, uint32_t stack)
{
    return GeneralRegister(code.emitter.MapRegisterIndex(stack), 2 * code.emitter.MapElementOffset(stack));
}

void MoveStackEnd(EmitContext& code, const NativeOperand& end, int32_t bytes)
{
    code.SetUp(NativeOpcode::Add, NativeType::S16, 1)
        .Dst(end)
        .Src(end)
        .Src(Immediate(static_cast<uint32_t>(bytes)).As(ImmediateType::S16));
}

void PointToStackEnd(EmitContext& code, const NativeOperand& end)
{
    code.SetUp(NativeOpcode::Move, NativeType::U16, 1).Dst(code.Address(kStackPointer)).Src(end);
}

void EmitStackInitialisation(EmitContext& code, uint32_t stack)
{
    constexpr uint32_t kRegisterBytes = 32, kElementBytes = 4;
    const uint32_t start = code.emitter.MapRegisterIndex(stack) * kRegisterBytes +
                           code.emitter.MapElementOffset(stack) * kElementBytes;
    code.SetUp(NativeOpcode::Move, NativeType::U16, 1)
        .Dst(StackEnd(code, stack))
        .Src(Immediate(start + kFrameBytes).As(ImmediateType::U32));
}

} // namespace

void EmitReturnPoint(EmitContext& code)
{
    code.SetUp(NativeOpcode::Move, NativeType::U32, 8)
        .Dst(code.Null())
        .Src(GeneralRegister(kLastRegister))
        .Thread(ThreadControl::Switch);
}

void EmitCallThroughRegister(EmitContext& code, const NativeOperand& returnAddress, uint32_t label)
{
    code.Op(NativeOpcode::Call, NativeType::S32, HasNarrowJumps(code) ? 2 : 0)
        .Dst(returnAddress)
        .Src(code.Null())
        .Src(Immediate(0).As(ImmediateType::S32))
        .Jump(label);
}

ErrorCode CIRSubroutine::Initialize(const SIRArguments& arguments)
{
    noMask = opcode == ReturnStackInitialise;
    if (opcode == InterfaceReturn && home.generation == Generation::FamB)
        return LayOutOperands(kOperandsOfFamB, 1, false);
    return LayOutOperands(kOperands, IsIndirectJump() ? arguments.registers : ReturnStackUnits(width), false);
}

bool CIRSubroutine::IsScratchDestination(uint32_t destination) const
{
    return opcode == InterfaceReturn && destination == 0;
}

ErrorCode CIRSubroutine::SetJumpTable(uint32_t count, const uint32_t* callees)
{
    if (!IsIndirectJump() || !callees)
        return Refused();
    callees_ = {callees, count};
    return ErrorCode::Success;
}

ErrorCode CIRSubroutine::Fold(SIRFolding& propagation)
{
    constexpr uint64_t kNativeBytes = 48; // that an instruction may become
    constexpr uint64_t kReach = 0xFFFF;
    if (opcode != InterfaceReturn || DestinationCount() == 0 || jumpDistance * kNativeBytes >= kReach)
        return ErrorCode::Success;
    if (propagation.chains)
        propagation.chains->Unregister(*this);
    const SIRSource target = Source(0);
    const ErrorCode status = InitOperands({.sources = 1});
    Source(0) = target;
    ++propagation.changes;
    return status;
}

void CIRSubroutine::Emit(EmitContext& code)
{
    if (!code.emitter.Code())
        return code.Fail();
    switch (opcode) {
    case ReturnStackInitialise:
        EmitStackInitialisation(code, Source(0).reg);
        break;
    case FunctionCall:
        EmitCall(code);
        break;
    case FunctionEntry:
        EmitReturnPoint(code);
        break;
    case FunctionReturn:
    case SubroutineReturn:
        EmitReturn(code);
        break;
    case InterfaceCall:
    case Vec4InterfaceCall:
        EmitInterfaceCall(code);
        if (code.emitter.Code()->subroutines.areShared)
            EmitBodyJumps(code);
        break;
    case InterfaceReturn:
        EmitInterfaceReturn(code);
        break;
    case InterfaceBody:
        EmitInterfaceBody(code);
        break;
    default:
        code.Fail();
    }
}

void CIRSubroutine::EmitCall(EmitContext& code) const
{
    const uint32_t label = Source(0).Immediate();
    const uint32_t element = Source(1).Immediate();
    const bool switches = code.emitter.Hardware().Has(Workaround::SwitchAtCall);
    if (element != kOnReturnStack) {
        EmitCallThroughRegister(code, code.Register(Source(2).reg).At(element), label);
        if (switches)
            EmitReturnPoint(code);
        return;
    }
    const NativeOperand end = StackEnd(code, Source(2).reg);
    PointToStackEnd(code, end);
    MoveStackEnd(code, end, kFrameBytes);
    code.Op(NativeOpcode::Call, NativeType::S32, 2)
        .Dst(Indirect(kStackPointer))
        .Src(code.Null())
        .Src(Immediate(0).As(ImmediateType::S32))
        .Jump(label)
        .Thread(switches ? ThreadControl::Switch : ThreadControl::Normal);
}

void CIRSubroutine::EmitReturn(EmitContext& code) const
{
    const uint32_t element = Source(0).Immediate();
    if (element != kOnReturnStack) {
        code.Op(NativeOpcode::Return, NativeType::S32, HasNarrowJumps(code) ? 2 : 0)
            .Dst(code.Null())
            .Src(code.Register(Source(1).reg).At(element).Rows(2, 2, 1));
        return;
    }
    const NativeOperand end = StackEnd(code, Source(1).reg);
    MoveStackEnd(code, end, -kFrameBytes);
    PointToStackEnd(code, end);
    code.Op(NativeOpcode::Return, NativeType::S32, 2).Dst(code.Null()).Src(Indirect(kStackPointer));
    // Channels that are still in the function come here, and their frame is still on the stack.
    MoveStackEnd(code, end, kFrameBytes);
}

void CIRSubroutine::EmitInterfaceCall(EmitContext& code) const
{
    CNativeCode& native = *code.emitter.Code();
    if (!code.Require(Ok(native.subroutines.RecordCall(Source(1).Immediate(), Source(2).Immediate(),
                                                       native.Bytes().Size()))))
        return;
    NativeStep jump = code.Op(NativeOpcode::JumpToRegister, NativeType::U32, HasNarrowJumps(code) ? 1 : 0);
    jump.Quarter(channelGroup)
        .Dst(code.Architecture(ArchitectureRegister::InstructionPointer))
        .Src(code.Source(0).Plain().As(NativeType::S32).Element(SwizzleComponent(Source(0).swizzle, 0)));
    if (HasNarrowJumps(code))
        jump.Thread(ThreadControl::Switch);
}

// See CSubroutinePositions::areShared. Nobody takes the jumps for tables that the interface lacks.
void CIRSubroutine::EmitBodyJumps(EmitContext& code) const
{
    constexpr uint32_t kMostTables = 1024; // or a few words would ask for much code
    Array<uint32_t> labels;                // by table, counted from 1
    uint32_t last = kNoLabel;
    for (uint32_t i = 0; i < callees_.size(); ++i) {
        last = code.emitter.Code()->NewLabelOfBody(callees_[i]);
        if (!code.Require(tables[i] < kMostTables))
            return;
        if (last == kNoLabel || !Ok(labels.SetAt(tables[i], last + 1)))
            return code.Fail(ErrorCode::OutOfMemory);
    }
    for (const uint32_t label : labels) {
        const NativeOperand pointer = code.Architecture(ArchitectureRegister::InstructionPointer);
        code.SetUp(NativeOpcode::Jump, NativeType::S32, 1)
            .Dst(pointer)
            .Src(pointer)
            .Src(Immediate(0).As(ImmediateType::S32))
            .Jump(label ? label - 1 : last);
    }
}

void CIRSubroutine::EmitInterfaceBody(EmitContext& code) const
{
    CNativeCode& native = *code.emitter.Code();
    code.Check(native.subroutines.RecordBody(function, native.Bytes().Size()));
    if (native.subroutines.areShared)
        code.MarkLabel(native.TakeLabelOfBody(function));
}

// The functions that a call may reach follow one another, and each but the last jumps over the rest.
void CIRSubroutine::EmitInterfaceReturn(EmitContext& code) const
{
    const uint32_t label = Source(0).Immediate();
    if (DestinationCount() != 0)
        code.SetUp(NativeOpcode::Move, NativeType::U32, 2)
            .Dst(0)
            .Src(Immediate(0).As(ImmediateType::U32))
            .Jump(label);

    const bool isNarrow = HasNarrowJumps(code);
    const uint32_t channels = home.generation == Generation::FamA ? 1 : isNarrow ? 2 : width;
    NativeStep jump = code.Op(NativeOpcode::Branch, NativeType::U32, channels);
    jump.Quarter(channelGroup).Dst(code.Architecture(ArchitectureRegister::InstructionPointer));
    if (isNarrow)
        jump.Thread(ThreadControl::Switch);
    if (DestinationCount() != 0) {
        jump.Src(code.Destination(0).Plain().As(NativeType::S32));
        return;
    }
    jump.Src(Immediate(0).As(ImmediateType::S32)).Jump(label).Update(label);
    if (isNarrow) {
        jump.Encoder().SetSrcRegFile(1, RegisterFile::Immediate);
        jump.Encoder().SetSrcRegType(1, ImmediateType::S32);
    }
}

} // namespace OXA
