#include "ir/classes/stage/profiling.h"

#include "ir/emit/emit_flags.h"
#include "native/counter_code.h"
#include "native/counter_marks.h"
#include "native/kernel_join.h"

#include <array>

namespace OXA {
namespace {

using enum IROpcode;

// --- What stands in the record

enum class From : uint8_t
{
    Time,
    State,  // of the thread
    Header, // likewise, as it arrived
    Record,
    RecordNumber, // a place among the written records
    Identification,
    Tag,
    Width,
};

struct Field
{
    uint8_t element; // of the record's first register
    From from;
    uint8_t fromElement = 0;
    uint8_t count = 1;
    NativeType type = NativeType::U32; // that all elements are counted in
};

// clang-format off
constexpr Field kThreadsStart[] = {
    {4, From::Time, 0, 2},
    {0, From::RecordNumber},
};
constexpr Field kThreadsEnd[] = {
    {0,  From::Record, 4, 2},
    {4,  From::Time, 0, 2},
    {2,  From::Width},
    {11, From::Time, 8, 1, NativeType::U8}, // whether the counter stopped in between
    {3,  From::Tag},
    {6,  From::State, 2},
    {7,  From::State, 0},
};

constexpr Field kCountersStart[] = {
    {0, From::RecordNumber},
    {1, From::Time},
};
constexpr Field kCountersEnd[] = {
    {0, From::Identification},
    {4, From::Time,  0, 1, NativeType::U16},
    {5, From::State, 0, 1, NativeType::U16},
};

// Times add up from dwords 1 and 3 on: see CCounterCode.
constexpr Field kAccumulatedStart[] = {
    {0, From::RecordNumber},
    {2, From::Time},
    {1, From::Record, 2},
    {3, From::Time, 3},
};
constexpr Field kAccumulatedEnd[] = {
    {0, From::Identification},
    {2, From::State, 0, 1, NativeType::U16},
    {3, From::State, 4, 1, NativeType::U16},
    {3, From::Time},
};

constexpr Field kComputeStart[] = {
    {3, From::Header, 1},
    {4, From::Header, 6},
    {5, From::Header, 7},
    {1, From::Time},
    {0, From::RecordNumber},
};
constexpr Field kComputeEnd[] = {
    {0, From::Identification},
    {2, From::Time},
    {6, From::State, 2},
    {7, From::State, 0},
};
// clang-format on

struct RecordStep
{
    IROpcode opcode;
    std::span<const Field> fields;
    bool ends;
};
constexpr RecordStep kRecordSteps[] = {
    {ProfilingStartMode1, kThreadsStart, false},        {ProfilingWriteMode1, kThreadsEnd, true},
    {ProfilingStartMode2, kCountersStart, false},       {ProfilingWriteMode2, kCountersEnd, true},
    {ProfilingStartMode4, kAccumulatedStart, false},    {ProfilingWriteMode4, kAccumulatedEnd, true},
    {ProfilingStartMode1Compute, kComputeStart, false}, {ProfilingWriteMode1Compute, kComputeEnd, true},
};

const RecordStep* FindRecordStep(IROpcode opcode)
{
    for (const RecordStep& step : kRecordSteps)
        if (step.opcode == opcode)
            return &step;
    return nullptr;
}

// --- The others write a counter.

struct CounterStep
{
    IROpcode opcode;
    CounterKind kind;
};
// Whether times add up depends on the mode.
constexpr CounterStep kCounterSteps[] = {
    {ProfilingStoreTimeDword0, CounterKind::Time},      {ProfilingAddElapsedDword0, CounterKind::Time},
    {ProfilingStoreTimeDword3, CounterKind::UpperTime}, {ProfilingAddElapsedDword3, CounterKind::UpperTime},
    {ProfilingStoreValueKind16, CounterKind::GroupX},   {ProfilingStoreValueKind32, CounterKind::GroupY},
    {ProfilingStoreValueKind64, CounterKind::GroupZ},   {ProfilingStoreChannelMask, CounterKind::ChannelMask},
    {ProfilingIncrementCounter, CounterKind::Passage},
};

constexpr bool ReadsHeader(IROpcode opcode)
{
    return opcode == ProfilingStartMode1Compute ||
           (opcode >= ProfilingStoreValueKind16 && opcode <= ProfilingStoreValueKind64);
}

// --- Native code

class ProfilingCode
{
public:
    ProfilingCode(EmitContext& code, const SProfilingSetup& setup)
        : code_(code), setup_(setup), registers_(CountRecordRegisters(setup.info)),
          first_(code.emitter.Limits().generalRegisters - CountReservedRegisters(setup.info))
    {
        for (uint32_t i = 0; i < record_.size(); ++i)
            record_[i] = first_ + kRecordMessageRegisters + i;
    }

    void Start(std::span<const Field> fields)
    {
        const bool isMarked = setup_.info.IsMarked();
        for (uint32_t i = 0; i < registers_; ++i)
            SetUp(NativeOpcode::Move, 8)
                .Dst(Record(i))
                .Src(Immediate(isMarked ? ProfilingMark::kRecord + i : 0));
        for (const Field& field : fields)
            Write(field);
        if (isMarked)
            Mark(ProfilingMark::kStart);
    }

    // Each message writes one register, channel by channel. Where the client wants a header in front of all
    // records, the thread with the first one writes that, too.
    void End(std::span<const Field> fields)
    {
        constexpr uint32_t kDwords = 8; // of a register
        const NativeOperand addresses = GeneralRegister(first_), offsets = addresses.Next(), data = Record(0);
        const uint32_t size = registers_ * kDwords;
        if (setup_.info.IsMarked())
            Mark(ProfilingMark::kEnd);
        if (setup_.info.hasHeader)
            SetUp(NativeOpcode::Add, 1).Dst(data).Src(data).Src(Immediate(1));
        SetUp(NativeOpcode::Multiply, 1).Dst(addresses).Src(data).Src(Immediate(size).As(ImmediateType::U16));
        // A dword takes two of the eight elements.
        SetUp(NativeOpcode::Move, 8).Dst(offsets).Src(Immediate(0x77665544).As(ImmediateType::PackedS4));
        SetUp(NativeOpcode::Move, 4).Dst(offsets).Src(Immediate(0x33221100).As(ImmediateType::PackedS4));
        SetUp(NativeOpcode::Add, 8).Dst(addresses).Src(addresses.Element(0)).Src(offsets);
        SetUp(NativeOpcode::Move, 8).Dst(offsets).Src(Immediate(0));
        for (const Field& field : fields)
            Write(field);
        for (uint32_t i = 0; i < registers_; ++i) {
            if (i != 0) {
                SetUp(NativeOpcode::Add, 8).Dst(addresses).Src(addresses).Src(Immediate(kDwords));
                SetUp(NativeOpcode::Move, 8).Dst(data).Src(Record(i));
            }
            SendData(8);
        }
        if (setup_.info.hasHeader)
            WriteHeader(size + (registers_ - 1) * kDwords);
    }

    void Count(CounterKind kind)
    {
        const SCounterLayout& layout = CounterLayoutOf(setup_.info.mode);
        if (!code_.Require(setup_.info.CountsInstructions() && setup_.counter < layout.counters))
            return;
        const SCounterLayout::Slot slot = layout.SlotOf(setup_.counter);
        const NativeOperand counter = Record(slot.reg).At(slot.element).As(layout.type);
        if (kind == CounterKind::Passage) {
            code_.SetUp(NativeOpcode::Add, layout.type, 1).Dst(counter).Src(counter).Src(Immediate(1));
            return;
        }
        if (kind == CounterKind::ChannelMask)
            return StoreChannelMask(counter);
        CCounterCode counters(code_.emitter, setup_.info.mode, record_);
        const uint32_t header = ReadsHeader(code_.ir.opcode) ? code_.Source(0).reg : 0;
        for (SNativeInstruction instruction : counters.Make(setup_.counter, kind, header))
            code_.Check(code_.emitter.AppendNativeInstruction(instruction));
    }

    void FilterThreads()
    {
        const SShaderProfilingInfo& info = setup_.info;
        constexpr uint32_t kWord = 0xFFFF;
        const NativeOperand found = GeneralRegister(first_), wanted = found.At(1);
        ReadState(found, 12, 0xF);
        LeaveIf(found, ConditionModifier::Greater, info.stateHighField & kWord);
        ReadState(found, 8, 0xF);
        SetUp(NativeOpcode::Move, 1).Dst(wanted).Src(Immediate(info.stateMask));
        SetUp(NativeOpcode::ShiftRight, 1).Dst(found).Src(wanted).Src(found);
        SetUp(NativeOpcode::And, 1).Dst(found).Src(found).Src(Immediate(1));
        LeaveIf(found, ConditionModifier::NotEqual, 1);
        ReadState(found, 0, 7);
        LeaveIf(found, ConditionModifier::Greater, info.stateLowField & kWord);
    }

private:
    NativeStep SetUp(NativeOpcode opcode, uint32_t channels)
    {
        return code_.SetUp(opcode, NativeType::U32, channels);
    }
    NativeOperand Record(uint32_t index) const { return GeneralRegister(record_[index]); }
    NativeOperand State() const { return code_.Architecture(ArchitectureRegister::State); }
    NativeOperand Time() const { return code_.Architecture(ArchitectureRegister::TimeCounter); }

    // No operation can write the counter, so this only marks the place.
    void Mark(uint32_t mark) { SetUp(NativeOpcode::Move, 1).Dst(Time()).Src(Immediate(mark)); }

    void Write(const Field& field)
    {
        const auto take = [&](const NativeOperand& from) {
            code_.SetUp(NativeOpcode::Move, field.type, field.count)
                .Dst(Record(0).At(field.element))
                .Src(from.At(field.fromElement));
        };
        const uint32_t width = code_.emitter.stage.dispatchWidth;
        switch (field.from) {
        case From::Time:
            return take(Time());
        case From::State:
            return take(State());
        case From::Header:
            return take(GeneralRegister(code_.Source(0).reg));
        case From::Record:
            return take(Record(0));
        case From::RecordNumber:
            return RequestNumber();
        case From::Tag:
            return take(Immediate(setup_.info.tag >> 4));
        case From::Width:
            return take(Immediate(width));
        case From::Identification: {
            constexpr uint32_t kTag = 0xFFFFFF00, kWidths = 0x78;
            const NativeOperand word = Record(0).At(field.element);
            SetUp(NativeOpcode::ShiftRight, 1)
                .Dst(word)
                .Src(State().At(1).As(NativeType::U16))
                .Src(Immediate(8).As(ImmediateType::U16));
            SetUp(NativeOpcode::Or, 1)
                .Dst(word)
                .Src(word)
                .Src(Immediate((setup_.info.tag & kTag) | (width & kWidths) * 2));
            return;
        }
        }
    }

    // --- Messages

    DataPortKind Port() const
    {
        return code_.emitter.GetGeneration() == Generation::FamA ? DataPortKind::Memory
                                                                 : DataPortKind::Surface;
    }
    NativeStep Send(MessageShape shape, WriteMessage message, uint32_t control, uint32_t binding,
                    uint32_t reg, uint32_t channels)
    {
        code_.Require(binding < ResourceBinding::kInPayload);
        code_.emitter.NoteBinding(binding);
        return code_.Send(code_.emitter.Encoder(AccessMode::Align1).TargetOf(Port()),
                          code_.Descriptors().BuildWriteDescriptor(shape, Port(), message, control, binding),
                          {reg, shape.payload}, NativeType::U32, channels);
    }
    uint32_t Binding(uint32_t SStageBindingLayout::*surface)
    {
        const SStageBindingLayout* layout = code_.emitter.stage.layout;
        return code_.Require(layout != nullptr) ? layout->*surface : 0;
    }

    // Buffers of Direct3D have a counter of their own from FamB on. Otherwise it is the first dword of a
    // second buffer. OpenGL's drivers have none there, and each thread writes the first record.
    void RequestNumber()
    {
        constexpr uint32_t kMaskElement = 7, kEightLanes = 16;
        constexpr uint32_t kCount =
            static_cast<uint32_t>(AtomicOperation::Increment) | kEightLanes | kAtomicReturns;
        const bool isOld = code_.emitter.GetGeneration() == Generation::FamA;
        if (setup_.client == COMPILER_CLIENT_TYPE::OpenGL && !isOld)
            return;
        const NativeOperand request = GeneralRegister(first_);
        SetUp(NativeOpcode::Move, 8).Dst(request).Src(Immediate(0));
        const bool hasOwnCounter = !isOld && setup_.client != COMPILER_CLIENT_TYPE::OpenCL;
        if (hasOwnCounter)
            SetUp(NativeOpcode::Move, 1).Dst(request.At(kMaskElement)).Src(Immediate(1));
        Send({.payload = 1, .response = 1, .header = hasOwnCounter},
             hasOwnCounter ? WriteMessage::CounterAtomic : WriteMessage::UntypedAtomic, kCount,
             Binding(hasOwnCounter ? &SStageBindingLayout::baseA : &SStageBindingLayout::baseB), request.reg,
             1)
            .Dst(Record(0));
    }

    // Elements of a structured buffer, of a dword each.
    NativeStep SendData(uint32_t channels)
    {
        constexpr uint32_t kFirstComponent = 0xE | static_cast<uint32_t>(SurfaceLanes::Lanes8) << 4;
        return Send({.payload = 3}, WriteMessage::Untyped, kFirstComponent,
                    Binding(&SStageBindingLayout::baseA), first_, channels);
    }

    // Behind the messages, the registers are free. The offsets are still 0.
    void WriteHeader(uint32_t lastAddress)
    {
        constexpr uint32_t kAnswerElement = 5;
        const NativeOperand addresses = GeneralRegister(first_), data = Record(0);
        const uint32_t isFirst = code_.ir.ExtraDestination(0).reg;
        SetUp(NativeOpcode::Compare, 1)
            .Condition(ConditionModifier::Equal, isFirst)
            .Dst(code_.Null())
            .Src(addresses)
            .Src(Immediate(lastAddress));
        const uint32_t request = code_.Descriptors().BuildGatewayDescriptor({.payload = 1, .response = 1},
                                                                            GatewayFunction::Unnamed3);
        code_.Send(MessageTarget::Gateway, request, {first_ + 1, 1}, NativeType::U32, 1).Dst(data);
        SetUp(NativeOpcode::Move, 1).Dst(data).Src(data.At(kAnswerElement));
        SetUp(NativeOpcode::Move, 1).Dst(addresses).Src(Immediate(0));
        SendData(1).If(isFirst);
    }

    // --- Counters

    void StoreChannelMask(const NativeOperand& counter)
    {
        const NativeOperand flags = code_.Architecture(ArchitectureRegister::Flag),
                            saved = GeneralRegister(first_);
        SetUp(NativeOpcode::Move, 1).Dst(saved).Src(flags);
        SetUp(NativeOpcode::Move, 1).Dst(flags).Src(Immediate(0));
        SetFlagsOfEnabledChannels(code_, 0, true);
        const auto type = static_cast<NativeType>(counter.type);
        code_.SetUp(NativeOpcode::Move, type, 1).Dst(counter).Src(flags);
        SetUp(NativeOpcode::Move, 1).Dst(flags).Src(saved);
    }

    // --- Filters

    void ReadState(const NativeOperand& field, uint32_t firstBit, uint32_t mask)
    {
        SetUp(NativeOpcode::ShiftRight, 1).Dst(field).Src(State()).Src(Immediate(firstBit));
        SetUp(NativeOpcode::And, 1).Dst(field).Src(field).Src(Immediate(mask));
    }
    void LeaveIf(const NativeOperand& field, ConditionModifier condition, uint32_t value)
    {
        constexpr uint32_t kFlag = 0; // that the switch looks at
        SetUp(NativeOpcode::Compare, 1)
            .Condition(condition, kFlag)
            .Dst(code_.Null())
            .Src(field)
            .Src(Immediate(value));
        CNativeCodeEmitter& emitter = code_.emitter;
        SNativeInstruction go = MakeKernelSwitch(emitter.Encoder(AccessMode::Align1), emitter.Platform());
        code_.Check(emitter.AppendNativeInstruction(go));
    }

    EmitContext& code_;
    const SProfilingSetup& setup_;
    const uint32_t registers_;
    const uint32_t first_; // of those that nothing else uses
    std::array<uint32_t, 3> record_;
};

} // namespace

RefPtr<CIRInstruction> CreateProfiling(const SIRHome& home, IROpcode opcode, uint32_t width,
                                       const SIRArguments& arguments)
{
    return arguments.profiling ? NewInstruction<CIRProfiling>(home, opcode, width, arguments) : nullptr;
}

ErrorCode CIRProfiling::Initialize(const SIRArguments&)
{
    const RecordStep* step = FindRecordStep(opcode);
    const ErrorCode status = InitOperands(
        {.sources = ReadsHeader(opcode), .extraDestinations = step && step->ends && setup_.info.hasHeader});
    if (Ok(status) && SourceCount() != 0)
        Source(0).span = 1;
    return status;
}

void CIRProfiling::Emit(EmitContext& code)
{
    ProfilingCode profiling(code, setup_);
    if (const RecordStep* step = FindRecordStep(opcode))
        return step->ends ? profiling.End(step->fields) : profiling.Start(step->fields);
    for (const CounterStep& step : kCounterSteps)
        if (step.opcode == opcode)
            return profiling.Count(step.kind);
    code.Fail();
}

ErrorCode EmitThreadFilters(CNativeCodeEmitter& emitter, const SIRHome& home, const SProfilingSetup& setup)
{
    // The context speaks for an instruction.
    const RefPtr<CIRInstruction> start =
        CreateInstruction(home, ProfilingStartMode1, 1, {.profiling = &setup});
    if (!start)
        return ErrorCode::OutOfMemory;
    EmitContext code(emitter, *start);
    ProfilingCode(code, setup).FilterThreads();
    return code.Status();
}

} // namespace OXA
