#include "driver/system_routine_code.h"

#include <algorithm>
#include <span>

namespace OXA {
namespace {

using enum ArchitectureRegister;

// General registers of the routine itself, once the program's are in memory.
constexpr uint32_t kThreadHeader = 0;
constexpr uint32_t kHeader = 1; // of messages
constexpr uint32_t kStaging = 2;
constexpr uint32_t kStagingCount = 4; // a block of the area
constexpr uint32_t kRegisterBytes = 32;
constexpr uint32_t kOffsetUnit = 16;
constexpr uint32_t kOffsetElement = 2; // of a header

// What the control register says of exceptions, by its elements.
constexpr uint32_t kSystemMode = 0x2;
constexpr uint32_t kRaised = 0x80000000;
constexpr uint32_t kLeave = 0x8000;
constexpr uint32_t kSeenExceptions = 0xffffff; // of element 1: those above them are over
constexpr uint32_t kSeenWithoutSurface = 0xfffffff;
constexpr uint32_t kServedByPrebuilt = 0x300; // of the upper half of element 1

constexpr uint32_t kAreasOfRow = 28; // from FamC on, where units lie in rows

struct SSavedRegister
{
    ArchitectureRegister kind;
    uint8_t index;
    NativeType type;
    uint8_t staging; // register, and its first element
    uint8_t element;
    uint8_t count;
    uint16_t offset; // of the block in the area
    bool closesBlock = false;
    bool isRestored = true;
};

// Blocks are four registers long and may overlap those in front, which leave their last registers unused.
constexpr SSavedRegister kSavedRegisters[] = {
    {Address, 0, NativeType::U32, 0, 0, 4, 0x1000},
    {Flag, 0, NativeType::U32, 1, 0, 1, 0x1000},
    {Flag, 1, NativeType::U32, 1, 1, 1, 0x1000, true},
    {State, 0, NativeType::U32, 0, 0, 4, 0x1040, false, false},
    {Control, 0, NativeType::U32, 1, 0, 4, 0x1040},
    {InstructionPointer, 0, NativeType::U32, 2, 0, 1, 0x1040, false, false},
    {Notification, 0, NativeType::U32, 3, 0, 4, 0x1040, true, false},
    {Unnamed176, 0, NativeType::U32, 0, 0, 4, 0x10c0, false, false},
    {Accumulator, 0, NativeType::U32, 1, 0, 8, 0x10c0},
    {Accumulator, 1, NativeType::F32, 2, 0, 8, 0x10c0},
    {TimeCounter, 0, NativeType::U32, 3, 0, 8, 0x10c0, true, false},
    // From FamC on
    {Accumulator, 2, NativeType::U32, 0, 0, 8, 0x1140},
    {Accumulator, 3, NativeType::U32, 1, 0, 8, 0x1140},
    {Accumulator, 4, NativeType::U32, 2, 0, 8, 0x1140},
    {Accumulator, 5, NativeType::U32, 3, 0, 8, 0x1140, true},
    {Accumulator, 6, NativeType::U32, 0, 0, 8, 0x1200},
    {Accumulator, 7, NativeType::U32, 1, 0, 8, 0x1200},
    {Accumulator, 8, NativeType::U32, 2, 0, 8, 0x1200},
    {Accumulator, 9, NativeType::U32, 3, 0, 8, 0x1200, true},
    {ChannelEnable, 0, NativeType::U32, 0, 0, 1, 0x1280},
    {Unnamed96, 0, NativeType::U64, 1, 0, 2, 0x1280, true},
};

std::span<const SSavedRegister> SavedRegisters(Generation generation)
{
    constexpr size_t kUntilFamB = 11;
    return std::span(kSavedRegisters)
        .first(generation < Generation::FamC ? kUntilFamB : std::size(kSavedRegisters));
}

uint32_t CountElements(const SSavedRegister& saved, Generation generation)
{
    return saved.kind == Address && generation >= Generation::FamC ? 8 : saved.count;
}

constexpr NativeOperand Immediate16(uint32_t value) { return Immediate(value).As(ImmediateType::U16); }

} // namespace

// --- Instructions

NativeOperand CSystemRoutineWriter::Architecture(ArchitectureRegister kind, uint32_t index,
                                                 uint32_t element) const
{
    NativeOperand operand = GeneralRegister(emitter_.ArchRegister(kind, index), element);
    operand.file = RegisterFile::Architecture;
    return operand;
}

void CSystemRoutineWriter::Op(NativeOpcode opcode, uint32_t channels, const NativeOperand& destination,
                              std::initializer_list<NativeOperand> sources, const Extras& extras)
{
    if (!Ok(status_))
        return;
    const auto typeOf = [](const NativeOperand& operand) {
        return operand.type == NativeOperand::kOwnType ? NativeType::U32
                                                       : static_cast<NativeType>(operand.type);
    };
    CNativeEncoder& encoder = emitter_.Encoder(AccessMode::Align1);
    encoder.ResetToNop();
    encoder.SetOpcode(opcode);
    encoder.SetExecSize(channels);
    encoder.SetQuarterControl(extras.quarter);
    encoder.SetMaskControl(extras.mask);
    encoder.SetThreadControl(extras.thread);
    encoder.SetCondModifier(extras.condition);
    encoder.SetPredicateControl(extras.predicate);
    encoder.SetFlagRegister(extras.flag);
    encoder.SetDestination(destination.file, destination.reg, destination.element, typeOf(destination));
    uint32_t index = 0;
    for (const NativeOperand& source : sources) {
        if (source.file != RegisterFile::Immediate)
            encoder.SetSourceOperand(index, source.file, source.reg, source.element, typeOf(source));
        else if (source.hasImmediateType)
            encoder.SetSourceImmediate(index, source.reg * 0x10001, ImmediateType::U16);
        else
            encoder.SetSourceImmediate(index, source.reg, static_cast<ImmediateType>(typeOf(source)));
        ++index;
    }
    status_ = emitter_.AppendNativeInstruction(encoder.Instruction(), {.jump = extras.label});
}

// --- Memory

uint32_t CountSaveAreas(Generation generation, const SExecutionLimits& limits)
{
    const uint32_t areas = limits.threadsPerUnit * limits.unitsWithSaveArea;
    if (generation < Generation::FamC)
        return areas;
    constexpr uint32_t kRows = 8, kUnits = 24, kSlices = 4; // rows and units of each slice
    const uint32_t slices = std::min((limits.executionUnits - 1) / kUnits + 1, kSlices);
    return std::max(areas, slices * kRows * kAreasOfRow);
}

// The thread's number is made of its place in an execution unit and of the unit's place, which stand in the
// first bytes of the state register.
void CSystemRoutineWriter::LocateArea(const NativeOperand& result)
{
    if (!area_.hasSurface)
        return;
    const NativeOperand threads = Immediate16(emitter_.Limits().threadsPerUnit);
    const NativeOperand thread = Architecture(State, 0, 0).As(NativeType::U8);
    const NativeOperand unit = Architecture(State, 0, 1).As(NativeType::U8);
    const NativeOperand low = GeneralRegister(result.reg, 2 * result.element).As(NativeType::U16);
    const NativeOperand high = low.At(1);
    const NativeOperand units = Immediate16(area_.bytes / kOffsetUnit);
    if (emitter_.GetGeneration() < Generation::FamC) {
        Op(NativeOpcode::Multiply, 1, low, {unit, threads});
        Op(NativeOpcode::Add, 1, low, {thread, low});
        Op(NativeOpcode::Multiply, 1, result, {low, units});
        return;
    }
    constexpr uint32_t kUnitInRow = 7;
    constexpr uint32_t kRowShift = 3;
    Op(NativeOpcode::And, 1, low, {unit, Immediate16(kUnitInRow)});
    Op(NativeOpcode::Multiply, 1, low, {low, threads});
    Op(NativeOpcode::Add, 1, low, {thread, low});
    Op(NativeOpcode::ShiftRight, 1, high, {unit, Immediate16(kRowShift)});
    Op(NativeOpcode::Multiply, 1, high, {high, Immediate16(kAreasOfRow)});
    Op(NativeOpcode::Add, 1, result, {low, high});
    Op(NativeOpcode::Multiply, 1, result, {result, units});
}

void CSystemRoutineWriter::LocateBlock(uint32_t header, uint32_t offset, const NativeOperand& base)
{
    const NativeOperand place = GeneralRegister(header, kOffsetElement);
    if (area_.hasSurface)
        Op(NativeOpcode::Add, 1, place, {base, Immediate(offset / kOffsetUnit)});
    else
        Move(1, place, Immediate(offset / kOffsetUnit));
}

// The registers behind the header.
void CSystemRoutineWriter::WriteBlock(uint32_t header, uint32_t registers, uint32_t offset,
                                      const NativeOperand& base)
{
    LocateBlock(header, offset, base);
    Send(header, {.payload = 1 + registers, .header = true}, registers, Architecture(Null));
}

void CSystemRoutineWriter::ReadBlock(uint32_t header, uint32_t first, uint32_t registers, uint32_t offset)
{
    LocateBlock(header, offset, Base());
    Send(header, {.payload = 1, .response = registers, .header = true}, registers, GeneralRegister(first));
}

void CSystemRoutineWriter::Send(uint32_t header, const MessageShape& shape, uint32_t registers,
                                const NativeOperand& response)
{
    if (!Ok(status_))
        return;
    const auto size = static_cast<uint32_t>(BlockSizeOf(registers));
    const CMessageDescriptorBuilder& descriptors = emitter_.Descriptors();
    const uint32_t descriptor =
        shape.response ? descriptors.BuildReadDescriptor(shape, DataPortKind::Memory, ReadMessage::Block,
                                                         size, area_.surface)
                       : descriptors.BuildWriteDescriptor(shape, DataPortKind::Memory, WriteMessage::Block,
                                                          size, area_.surface);
    CNativeEncoder& encoder = emitter_.Encoder(AccessMode::Align1);
    encoder.ResetToSend();
    encoder.SetOpcode(NativeOpcode::Send);
    encoder.SetExecSize(16);
    encoder.SetMaskControl(MaskControl::AllChannels);
    encoder.SetMessageTarget(MessageTarget::Memory);
    encoder.SetDestination(response.file, response.reg, 0, NativeType::U16);
    encoder.SetSourceOperand(0, RegisterFile::General, header, 0, NativeType::U32);
    encoder.SetSourceImmediate(1, descriptor, ImmediateType::U32);
    status_ = emitter_.AppendNativeInstruction(encoder.Instruction());
}

// --- General registers

// The header's own offset and one free element are all that the routine has at first.
void CSystemRoutineWriter::SaveGeneralRegisters()
{
    const NativeOperand offset = GeneralRegister(kThreadHeader, kOffsetElement);
    const NativeOperand headerOffset = GeneralRegister(kHeader, kOffsetElement);
    Move(1, Base(), offset);
    LocateArea(offset);
    WriteBlock(kThreadHeader, kStagingCount, kRegisterBytes, offset);

    Move(8, GeneralRegister(kHeader), GeneralRegister(kThreadHeader));
    LocateArea(headerOffset);
    Move(1, offset, Base());
    // Restored with the header, it clears the exception at the end.
    Move(1, Base(), Immediate(area_.hasSurface ? kSeenExceptions : kSeenWithoutSurface));
    Move(8, GeneralRegister(kStaging), GeneralRegister(kThreadHeader));
    WriteBlock(kHeader, 1, 0, headerOffset);

    LocateArea(Base());
    for (uint32_t reg = kStagingCount; reg < emitter_.Limits().generalRegisters; reg += kStagingCount) {
        Move(16, GeneralRegister(kStaging), GeneralRegister(reg));
        Move(16, GeneralRegister(kStaging + 2), GeneralRegister(reg + 2));
        WriteBlock(kHeader, kStagingCount, kRegisterBytes * reg, Base());
    }
}

void CSystemRoutineWriter::RestoreGeneralRegisters()
{
    if (!area_.hasSurface) {
        constexpr uint32_t kMemoryElement = 5;
        Move(1, GeneralRegister(kHeader, kMemoryElement), GeneralRegister(kThreadHeader, kMemoryElement));
    }
    for (uint32_t reg = kStagingCount; reg < emitter_.Limits().generalRegisters; reg += kStagingCount)
        ReadBlock(kHeader, reg, kStagingCount, kRegisterBytes * reg);
    // A move of a register to itself waits until the message has brought it.
    ReadBlock(kHeader, kHeader, kStagingCount, kRegisterBytes);
    Move(8, GeneralRegister(kStagingCount), GeneralRegister(kStagingCount));
    ReadBlock(kThreadHeader, kThreadHeader, 1, 0);
    Move(8, GeneralRegister(kThreadHeader), GeneralRegister(kThreadHeader));
}

// --- Architecture registers

// Those that are enabled at the moment, as a mask.
void CSystemRoutineWriter::SaveChannels(const NativeOperand& result)
{
    const bool switches = emitter_.Hardware().Has(Workaround::SwitchAfterFlagCompare);
    const NativeOperand zeros = GeneralRegister(kHeader).As(NativeType::U16);
    Op(NativeOpcode::Move, 16, zeros, {Immediate16(0)});
    Move(1, Architecture(Flag), Immediate(0));
    const uint32_t quarters = emitter_.Hardware().Has(Workaround::FlagWritesInHalves) ? 1 : 2; // at a time
    for (uint32_t half = 0; half < 2; ++half) {
        for (uint32_t first = 0; first < 2; first += quarters)
            Op(NativeOpcode::Compare, 8 * quarters, Architecture(Null).As(NativeType::U16),
               {zeros, Immediate16(0)},
               {.thread = switches ? ThreadControl::Switch : ThreadControl::Normal,
                .mask = MaskControl::EnabledChannels,
                .quarter = 2 * half + first,
                .flag = half,
                .condition = ConditionModifier::Equal});
        Op(NativeOpcode::Move, 1, GeneralRegister(result.reg, half).As(NativeType::U16),
           {Architecture(Flag, 0, half).As(NativeType::U16)});
    }
}

void CSystemRoutineWriter::SaveArchitectureRegisters()
{
    const Generation generation = emitter_.GetGeneration();
    for (const SSavedRegister& saved : SavedRegisters(generation)) {
        const bool switches = saved.kind == State && generation >= Generation::FamB;
        const uint32_t staging = kStaging + saved.staging;
        Op(NativeOpcode::Move, CountElements(saved, generation),
           GeneralRegister(staging, saved.element).As(saved.type),
           {Architecture(saved.kind, saved.index).As(saved.type)},
           {.thread = switches ? ThreadControl::Switch : ThreadControl::Normal});
        if (saved.kind == Flag && saved.index == 1 && area_.hasSurface) {
            constexpr uint32_t kChannelsElement = 7;
            SaveChannels(GeneralRegister(staging + 1));
            Move(1, GeneralRegister(staging, kChannelsElement), GeneralRegister(staging + 1));
        }
        if (saved.closesBlock)
            WriteBlock(kHeader, kStagingCount, saved.offset, Base());
    }
}

void CSystemRoutineWriter::RestoreArchitectureRegisters()
{
    const Generation generation = emitter_.GetGeneration();
    const std::span<const SSavedRegister> registers = SavedRegisters(generation);
    for (size_t i = registers.size(); i-- > 0;) {
        const SSavedRegister& saved = registers[i];
        const uint32_t staging = kStaging + saved.staging;
        if (saved.closesBlock)
            ReadBlock(kHeader, kStaging, kStagingCount, saved.offset);
        // The rest of the control register still belongs to the routine.
        constexpr uint32_t kRestoredControl = 2;
        if (saved.kind == Control)
            Move(1, Architecture(Control, 0, kRestoredControl), GeneralRegister(staging, kRestoredControl));
        else if (saved.isRestored)
            Op(NativeOpcode::Move, CountElements(saved, generation),
               Architecture(saved.kind, saved.index).As(saved.type),
               {GeneralRegister(staging, saved.element).As(saved.type)});
    }
}

// --- The parts

void CSystemRoutineWriter::WriteExtraMemory()
{
    const uint32_t areas = CountSaveAreas(emitter_.GetGeneration(), emitter_.Limits()) * area_.bytes;
    constexpr uint32_t kBlockBytes = kStagingCount * kRegisterBytes;
    Move(1, Base(), Immediate(areas / kOffsetUnit));
    for (uint32_t offset = 0; offset < area_.extraBytes; offset += kBlockBytes)
        WriteBlock(kHeader, kStagingCount, offset, Base());
    ReadBlock(kHeader, kHeader, 1, area_.extraBytes - kBlockBytes);
    LocateArea(Base());
}

void CSystemRoutineWriter::SaveAndRestore()
{
    const NativeOperand control = Architecture(Control);
    const NativeOperand notification = Architecture(Notification, 0, 1);
    Op(NativeOpcode::NoOperation, 1, Architecture(Null), {Immediate(0)});
    Op(NativeOpcode::Or, 1, control, {control, Immediate(kSystemMode)});
    SaveGeneralRegisters();
    SaveArchitectureRegisters();
    if (area_.extraBytes && area_.hasSurface)
        WriteExtraMemory();
    Move(8, GeneralRegister(kHeader), GeneralRegister(kHeader));
    Op(NativeOpcode::Wait, 1, notification, {notification, Architecture(Null)});
    RestoreArchitectureRegisters();
    RestoreGeneralRegisters();
    Op(NativeOpcode::And, 1, control.At(1), {control.At(1), Base()});
    Op(NativeOpcode::Or, 1, control, {control, Immediate(kLeave)});
    Op(NativeOpcode::And, 1, control, {control, Immediate(~(kRaised | kSystemMode))});
}

void CSystemRoutineWriter::Return()
{
    const NativeOperand control = Architecture(Control);
    Op(NativeOpcode::And, 1, control.At(1), {control.At(1), Immediate(kSeenExceptions)});
    Op(NativeOpcode::And, 1, control, {control, Immediate(~kRaised)});
}

NativeOperand CSystemRoutineWriter::SavedFlag() const
{
    return emitter_.Limits().hasSystemScratch ? Architecture(SystemScratch) : Base();
}

void CSystemRoutineWriter::RestoreFlag()
{
    const bool switches = emitter_.Limits().hasSystemScratch != 0;
    Op(NativeOpcode::Move, 1, Architecture(Flag), {SavedFlag()},
       {.thread = switches ? ThreadControl::Switch : ThreadControl::Normal});
}

void CSystemRoutineWriter::Choose(uint32_t prebuilt)
{
    constexpr uint32_t kUpperHalf = 3; // 16-bit element of the control register
    const bool switches = emitter_.Limits().hasSystemScratch != 0;
    const NativeOperand pointer = Architecture(InstructionPointer).As(NativeType::S32);
    Op(NativeOpcode::Move, 1, SavedFlag(), {Architecture(Flag)},
       {.thread = switches ? ThreadControl::Switch : ThreadControl::Normal});
    Op(NativeOpcode::And, 1, Architecture(Flag).As(NativeType::U16),
       {Architecture(Control, 0, kUpperHalf).As(NativeType::U16), Immediate16(kServedByPrebuilt)});
    Op(NativeOpcode::Jump, 1, pointer, {pointer, Immediate(0).As(NativeType::S32)},
       {.predicate = PredicateControl::AnyOfSixteen, .label = prebuilt});
}

} // namespace OXA
