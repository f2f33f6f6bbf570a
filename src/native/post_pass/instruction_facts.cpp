/*
 * Turns an encoded instruction into the facts that order and time it: the runs of units it reads
 * and writes, its cycles, and whether anything may cross it. CFactsReader::Read first clears the
 * general register numbers from the encoding and looks up the rest in a small table. On a hit it
 * copies the stored facts and puts the registers back in. Otherwise the decoder runs, ReadFacts
 * collects the operands and then the other units, and the result is stored if it holds for other
 * registers too. Stored facts contain latencies of the model, which is not part of the key, so a
 * reader must keep to one model and one generation.
 */
#include "native/post_pass/instruction_facts.h"

#include "native/opcode_table.h"
#include "native/post_pass/send_message.h"

namespace OXA {

namespace {

using enum NativeOpcode;

constexpr uint32_t kRegisterBytes = 32;

// Cuts a run off at end, so that it never reaches into the next kind of unit: GeneralRun(126, 4)
// gives units 126 and 127. The dependency graph relies on this, as it takes the latency of a whole
// run from its first unit.
UnitRun RunOf(uint32_t first, uint32_t count, uint32_t end)
{
    first = std::min(first, end);
    return {static_cast<uint8_t>(first), static_cast<uint8_t>(std::min(count, end - first))};
}

UnitRun GeneralRun(uint32_t reg, uint32_t count)
{
    return RunOf(Unit::kGeneral + reg, count, Unit::kArchitecture);
}

UnitRun FlagRun(uint32_t eightChannels, uint32_t count)
{
    return RunOf(Unit::kFlags + eightChannels, count, Unit::kMemory);
}

uint32_t BytesOf(const CNativeDecoder& instruction, NativeType type)
{
    // FamA counts the halves of 64-bit elements as channels.
    const bool isWhole = Is64Bit(type) && instruction.Family() != RenderCoreFamily::FamA;
    // A type whose size is given as 0 counts as one byte, so that its operand still covers
    // something.
    return isWhole ? 8 : std::max(GetDataTypeSize(type, 1), 1u);
}

UnitRun ArchitectureRun(uint32_t reg, uint32_t byte, uint32_t bytes)
{
    const ArchitectureRegister kind = ClassOf(reg);
    if (kind == ArchitectureRegister::Null)
        return {};
    if (kind == ArchitectureRegister::Flag) {
        constexpr uint32_t kFlagBytes = 4, kLeast = 2;
        // One byte holds the flags of eight channels and so is one unit. Flag register 1 at byte 2
        // starts at 1 * 4 + 2 = 6, which is unit 150, and covers at least units 150 and 151.
        return FlagRun((reg & 0xf) * kFlagBytes + (byte & ~1u), std::max(bytes, kLeast));
    }
    return {static_cast<uint8_t>(Unit::kArchitecture + (reg >> 4)), 1};
}

// Of elements that lie in whole rows of a register file, in the align1 form.
UnitRun RegionRun(uint32_t reg, uint32_t byte, uint32_t lastElement, uint32_t size)
{
    // Rounds up to whole registers. 16 elements of 4 bytes from byte 4 on end at byte 68, and (68
    // + 31) / 32 = 3 registers.
    return GeneralRun(reg, (byte + (lastElement + 1) * size + kRegisterBytes - 1) / kRegisterBytes);
}

// Of an operand that a register number names directly.
UnitRun SourceRun(const CNativeDecoder& instruction, uint32_t source, RegisterFile file, uint32_t reg)
{
    const uint32_t byte = instruction.GetSrcSubRegNumber(source);
    const uint32_t size = BytesOf(instruction, instruction.GetSrcType(source));
    const uint32_t channels = instruction.GetChannels();
    // Comes first, because an architecture register has no place among the general units, even in
    // a send.
    if (file == RegisterFile::Architecture)
        return ArchitectureRun(reg, byte, size * channels);
    if (instruction.IsAnySend() || instruction.IsAlign16() || instruction.Opcode() == Plane)
        return GeneralRun(reg, instruction.GetSrcRegCount(source));

    const uint32_t width = instruction.GetSrcWidth(source); // a power of two
    const uint32_t lastRow = (channels - 1) >> std::countr_zero(width);
    // The furthest element ends the last row. With 16 channels, width 8, horizontal stride 1 and
    // vertical stride 8 it is 7 * 1 + 1 * 8 = 15. A scalar, with width 1 and both strides 0, stays
    // at element 0 however many channels run.
    const uint32_t lastElement = (std::min(width, channels) - 1) * instruction.GetSrcHorzStride(source) +
                                 lastRow * ElementsOf(instruction.GetSrcVertStride(source));
    return RegionRun(reg, byte, lastElement, size);
}

UnitRun DestinationRun(const CNativeDecoder& instruction, RegisterFile file, uint32_t reg)
{
    const bool isArchitecture = file == RegisterFile::Architecture;
    if (!isArchitecture && (instruction.IsAnySend() || instruction.IsAlign16()))
        return GeneralRun(reg, instruction.GetDstRegCount());

    const uint32_t byte = instruction.GetDstSubRegNumber();
    const uint32_t size = BytesOf(instruction, instruction.GetDstType());
    const uint32_t lastElement = (instruction.GetChannels() - 1) * instruction.GetDstHorzStride();
    return isArchitecture ? ArchitectureRun(reg, byte, size * (lastElement + 1))
                          : RegionRun(reg, byte, lastElement, size);
}

// The flag bits of the channels that run.
UnitRun ChannelFlags(const CNativeDecoder& instruction)
{
    // A flag register number stands for 16 bits here, so two units, and a quarter for eight
    // channels. Flag register 1 with quarter 1 and 8 channels gives 2 + 1 = 3, which is unit 147.
    // Beyond 8 channels only the upper bit of the quarter counts.
    const uint32_t first = 2 * instruction.GetFlagRegister(), channels = instruction.GetChannels();
    if (channels <= 8)
        return FlagRun(first + instruction.GetQuarterControl(), 1);
    return FlagRun(first + (instruction.GetQuarterControl() & 2), channels / 8);
}

UnitRun PredicateFlags(const CNativeDecoder& instruction)
{
    const PredicateControl control = instruction.GetPredicateControl();
    // Those that ask for any or all bits look at more than the channels that run.
    return control >= PredicateControl::AnyOfEight && !instruction.IsAlign16()
               ? FlagRun(2 * instruction.GetFlagRegister(), 4)
               : ChannelFlags(instruction);
}

bool IsMathMacro(const CNativeDecoder& instruction)
{
    // Relies on the macros standing last in MathFunction, from DivideMacro on.
    return instruction.Opcode() == Math && instruction.GetMathFunction() >= MathFunction::DivideMacro;
}

bool WritesChannelFlags(const CNativeDecoder& instruction)
{
    // The condition modifier decides only for the rest: math writes flags just when it is a macro,
    // and a send is taken to write none.
    if (instruction.Opcode() == Math)
        return IsMathMacro(instruction);
    return !instruction.IsAnySend() && instruction.GetCondModifier() != ConditionModifier::None;
}

// Registers that change what other instructions do, or change by themselves.
bool IsSensitive(RegisterFile file, uint32_t reg, bool isWritten)
{
    if (file != RegisterFile::Architecture)
        return false;
    // Null holds nothing, and the units of address, accumulator and flag registers already keep
    // their uses in order. The next three are barriers even when only read, other classes only
    // when written.
    switch (ClassOf(reg)) {
    case ArchitectureRegister::Null:
    case ArchitectureRegister::Address:
    case ArchitectureRegister::Accumulator:
    case ArchitectureRegister::Flag:
        return false;
    case ArchitectureRegister::InstructionPointer:
    case ArchitectureRegister::TimeCounter:
    case ArchitectureRegister::Notification:
        return true;
    default:
        return isWritten;
    }
}

bool IsBarrier(const CNativeDecoder& instruction, const NativeOpcodeInfo& info)
{
    // Emitters place no-operations and thread switches where the hardware wants them. The switch of a compare
    // waits for its own flag, wherever it stands.
    const bool isSwitch =
        instruction.GetThreadControl() == ThreadControl::Switch && instruction.Opcode() != Compare;
    return info.traits == 0 || info.Has(kFlowControl) || instruction.Opcode() == Wait || isSwitch;
}

// Whole general registers, always.
void ReadThreeSourceOperands(const CNativeDecoder& instruction, InstructionFacts& facts)
{
    // With floats alone, each source spans as many registers as the destination. The count must
    // not depend on the source fields then, since FormOf clears the last two words from the key
    // under which such facts are reused.
    const bool areAlike = instruction.HasOnlyFloats();
    const uint32_t count = instruction.GetDstRegCount();
    for (uint32_t source = 0; source < 3; ++source)
        facts.reads.Add(GeneralRun(instruction.GetSrcRegNumber(source),
                                   areAlike ? count : instruction.GetSrcRegCount(source)));
    facts.writes.Add(GeneralRun(instruction.GetDstRegNumber(), count));
}

void ReadOperands(const CNativeDecoder& instruction, const NativeOpcodeInfo& info, InstructionFacts& facts)
{
    for (uint32_t source = 0; source < info.SourceCount(); ++source) {
        const RegisterFile file = instruction.GetSrcRegFile(source);
        const uint32_t reg = instruction.GetSrcRegNumber(source);
        const bool isIndirect = instruction.IsSrcIndirect(source);
        const bool isDirect = file != RegisterFile::Immediate && !isIndirect;
        facts.isIrregular |= isIndirect;
        facts.isBarrier |= IsSensitive(file, reg, false);
        // An indirect or immediate source still adds an empty run, so that reads[i] belongs to
        // source i. IsComplete and Read look runs up by that index, and writes[0] is kept for the
        // destination in the same way.
        facts.reads.Add(isDirect ? SourceRun(instruction, source, file, reg) : UnitRun{});
    }
    if (!info.Has(kDestination))
        return;
    const RegisterFile file = instruction.GetDstRegFile();
    const uint32_t reg = instruction.GetDstRegNumber();
    const bool isIndirect = instruction.IsDstIndirect();
    facts.isIrregular |= isIndirect;
    facts.isBarrier |= IsSensitive(file, reg, true);
    facts.writes.Add(isIndirect ? UnitRun{} : DestinationRun(instruction, file, reg));
}

// Two 16-bit floats take the time of one 32-bit element, where all of them lie side by side.
bool HasPackedHalves(const CNativeDecoder& instruction, const NativeOpcodeInfo& info)
{
    const auto isHalf = [](RegisterFile file, NativeType type) {
        return file == RegisterFile::General && type == NativeType::F16;
    };
    if (GenerationOf(instruction.Family()) < Generation::FamC || instruction.IsAnySend() ||
        !isHalf(instruction.GetDstRegFile(), instruction.GetDstType()) || instruction.GetDstHorzStride() != 1)
        return false;
    for (uint32_t source = 0; source < info.SourceCount(); ++source) {
        if (!isHalf(instruction.GetSrcRegFile(source), instruction.GetSrcType(source)))
            return false;
        const uint32_t stride = instruction.GetSrcHorzStride(source);
        // Dense rows start where the one before ended, as with width 8 and vertical stride 8.
        const bool isDense = stride == 1 && ElementsOf(instruction.GetSrcVertStride(source)) ==
                                                instruction.GetSrcWidth(source);
        const bool isScalar =
            stride == 0 && instruction.GetSrcVertStride(source) == VerticalStride::Elements0;
        if (!instruction.IsThreeSource() && !isDense && !isScalar)
            return false;
    }
    return info.SourceCount() != 0;
}

constexpr bool IsSlow(NativeOpcode opcode)
{
    switch (opcode) {
    case ReverseBits:
    case BitExtract:
    case BitMask:
    case BitMerge:
    case MultiplyAccumulate:
    case MultiplyHigh:
    case FirstBitHigh:
    case FirstBitLow:
    case CountBits:
    case Dot4:
    case DotHomogeneous:
    case Dot3:
    case Dot2:
    case Plane:
    case Interpolate:
        return true;
    default:
        return false;
    }
}

bool IsLongMath(const CNativeDecoder& instruction)
{
    // Only means something for the opcode Math, which the callers test first.
    const MathFunction function = instruction.GetMathFunction();
    return function == MathFunction::Divide || function == MathFunction::Power;
}

uint32_t CyclesOf(const CNativeDecoder& instruction, const NativeOpcodeInfo& info)
{
    const uint32_t channels = instruction.GetChannels();
    const uint32_t channelsAtOnce = channels == 16 && HasPackedHalves(instruction, info) ? 16 : 8;
    // 16 channels make two passes, or one with packed halves, and fewer than 8 still take a whole
    // one.
    const uint32_t passes = std::max(channels / channelsAtOnce, 1u);
    if (instruction.Opcode() != Math)
        return passes * kIssueCycles * (IsSlow(instruction.Opcode()) ? 2 : 1);
    const bool isDoubled = GenerationOf(instruction.Family()) >= Generation::FamC;
    // A divide of 16 channels from FamC on, without packed halves, takes 2 * 2 * 2 = 8 times
    // kIssueCycles.
    return passes * kIssueCycles * (IsLongMath(instruction) ? 2 : 1) * (isDoubled ? 2 : 1);
}

void ReadSend(const CNativeDecoder& instruction, const LatencyModel& model, MemoryOrder order,
              InstructionFacts& facts)
{
    const SendMessage message = ReadSendMessage(instruction);
    facts.isSend = true;
    facts.isIrregular |= !message.isKnown || message.target == MessageTarget::Unparsed;
    facts.sendLatency = std::max<uint16_t>(model.sends[static_cast<size_t>(message.target)], model.leastSend);
    facts.isBarrier |= message.endsThread || message.effect == MemoryEffect::Fences ||
                       message.target == MessageTarget::Gateway ||
                       message.target == MessageTarget::StageData || instruction.Opcode() == SendChecked;
    // Messages marked isForReading stay out of the memory order unless order.joinsBindings is set.
    const bool reads =
        message.effect == MemoryEffect::Reads && (!message.isForReading || order.joinsBindings);
    // Two readers of a unit get no edge between them, but two writers do. With joinsReads a read
    // therefore counts as a write of the memory unit, which keeps reads in order among themselves.
    if (reads && !order.joinsReads)
        facts.reads.Add({Unit::kMemory, 1});
    else if (reads || ChangesMemory(message.effect))
        facts.writes.Add({Unit::kMemory, 1});
}

void ReadFacts(const CNativeDecoder& instruction, const LatencyModel& model, MemoryOrder order,
               InstructionFacts& facts)
{
    const NativeOpcodeInfo& info = GetOpcodeInfo(instruction.Family(), instruction.Opcode());
    // Add only appends, so old runs must go first. Three sources, memory, predicate, accumulator
    // and exact places make 7 reads; destination, memory, flags, accumulator and exact places make
    // 5 writes. That is just the room in InstructionFacts, so a further kind needs a larger bound
    // there.
    facts = {};
    facts.cycles = static_cast<uint16_t>(CyclesOf(instruction, info));
    if (instruction.Opcode() == Math)
        facts.mathLatency = IsLongMath(instruction) ? model.longMath : model.math;

    if (instruction.IsThreeSource() && info.Has(kDestination))
        ReadThreeSourceOperands(instruction, facts);
    else
        ReadOperands(instruction, info, facts);
    if (instruction.IsAnySend())
        ReadSend(instruction, model, order, facts);
    if (instruction.GetPredicateControl() != PredicateControl::None)
        facts.reads.Add(PredicateFlags(instruction));
    if (WritesChannelFlags(instruction))
        facts.writes.Add(ChannelFlags(instruction));
    constexpr UnitRun kAccumulator{Unit::kAccumulator, 1};
    if (info.Has(kReadsAccumulator))
        facts.reads.Add(kAccumulator);
    if (info.Has(kWritesAccumulator) && instruction.GetAccWriteControl())
        facts.writes.Add(kAccumulator);
    if (instruction.Opcode() == MultiplyAddMacro || IsMathMacro(instruction)) {
        // Being both read and written, the unit chains these instructions to each other in code
        // order.
        facts.reads.Add({Unit::kExactPlaces, 1});
        facts.writes.Add({Unit::kExactPlaces, 1});
    }
    // Registers that are not known leave empty runs, which give no edges, so an irregular
    // instruction has to hold back everything. This must follow the operands and the message,
    // which set isIrregular.
    facts.isBarrier |= facts.isIrregular || IsBarrier(instruction, info);
    facts.isLoose = instruction.IsThreeSource() && !facts.Writes(Unit::kAccumulator) &&
                    instruction.GetDependencyControl() == DependencyControl::Normal;
}

} // namespace

uint32_t InstructionFacts::LatencyOfWrite(const LatencyModel& model, uint32_t unit) const
{
    // Memory asks for order but no waiting time, so this test must come before the one for sends.
    if (unit == Unit::kMemory)
        return 0;
    if (isSend)
        return sendLatency;
    if (mathLatency != 0)
        return mathLatency;
    if (unit < Unit::kArchitecture)
        return model.general;
    if (unit == Unit::kAccumulator)
        return model.accumulator;
    // Units from kFlags on, kExactPlaces among them, take the flag latency.
    return unit >= Unit::kFlags ? model.flag : model.architecture;
}

CFactsReader::Form CFactsReader::FormOf(const SNativeInstruction& instruction, const NativeLayout& layout)
{
    // The bits become the key: with register numbers set to 0, the same operation on other
    // registers looks the same. The numbers move to sources and destination, from where Read puts
    // them into the runs.
    Form form{.bits = instruction};
    if (IsThreeSource(static_cast<NativeOpcode>(NativeFields::kOpcode.Read(instruction)))) {
        for (uint32_t source = 0; source < 3; ++source)
            form.sources[source] =
                static_cast<int16_t>(NativeFields::kGroupRegister.Read(instruction, source));
        form.destination = static_cast<int16_t>(NativeFields::kThreeSourceRegister.Read(instruction));
        NativeFields::kThreeSourceDword.Write(form.bits, 0);
        form.bits.word[2] = form.bits.word[3] = 0; // only matter where not all are floats
        return form;
    }
    const auto take = [&](NativeField file, NativeField isIndirect, NativeField reg, int16_t& number) {
        if (file.Read(instruction) != static_cast<uint32_t>(RegisterFile::General) ||
            isIndirect.Read(instruction) != 0)
            return;
        number = static_cast<int16_t>(reg.Read(instruction));
        reg.Write(form.bits, 0);
    };
    take(layout.destination.file, NativeFields::kDestinationIndirect, NativeFields::kDestinationRegister,
         form.destination);
    bool hasImmediate = false;
    // A long immediate fills the fields of the source behind it.
    for (uint32_t source = 0; source < 2 && !hasImmediate; ++source) {
        const NativeField file = layout.sources[source].file;
        hasImmediate = file.Read(instruction) == static_cast<uint32_t>(RegisterFile::Immediate);
        take(file, NativeFields::OfSource(NativeFields::kSourceIndirect, source),
             NativeFields::OfSource(NativeFields::kSourceRegister, source), form.sources[source]);
    }
    // The value changes none of the facts except those of sends, which Read does not store.
    if (hasImmediate)
        NativeFields::kImmediate.Write(form.bits, 0);
    return form;
}

// Whether the facts name all registers of the form, and would do so wherever they lay.
bool CFactsReader::IsComplete(const Form& form, const InstructionFacts& facts)
{
    // The strict comparison also turns away runs that end at the last register, since RunOf may
    // have cut them. Four registers from 126 on come out as 2; if stored, that would claim just 2
    // for register 10 as well.
    const auto isNamed = [](int16_t reg, UnitRun run) {
        return reg == Form::kNone ||
               (run.count != 0 && run.first == reg && reg + run.count < int{Unit::kArchitecture});
    };
    return isNamed(form.destination, facts.writes[0]) && isNamed(form.sources[0], facts.reads[0]) &&
           isNamed(form.sources[1], facts.reads[1]) && isNamed(form.sources[2], facts.reads[2]);
}

void CFactsReader::Read(const SNativeInstruction& instruction, CNativeDecoder& decoder,
                        const LatencyModel& model, MemoryOrder order, InstructionFacts& facts)
{
    if (!layout_)
        layout_ = FindNativeGeneration(decoder.Family())->layout;
    const Form form = FormOf(instruction, *layout_);
    // The upper 5 bits choose one of 32 places, so the shift must change with the size of known_.
    // The hash leaves out word[3], but the comparison covers all bits, and forms that share a
    // place merely replace each other.
    const uint32_t hash = (form.bits.word[0] ^ form.bits.word[1] ^ form.bits.word[2]) * 0x9E3779B9;
    Known& known = known_[hash >> 27];
    // A hit does not run the decoder, so after Read it may still hold an earlier instruction.
    if (known.isSet && known.bits == form.bits) {
        facts = known.facts;
        // Counts are stored uncut, and GeneralRun cuts them anew: 4 registers from 126 on become
        // 2.
        for (uint32_t source = 0; source < 3; ++source)
            if (form.sources[source] != Form::kNone)
                facts.reads[source] = GeneralRun(form.sources[source], facts.reads[source].count);
        if (form.destination != Form::kNone)
            facts.writes[0] = GeneralRun(form.destination, facts.writes[0].count);
        return;
    }
    decoder.Decode(instruction);
    ReadFacts(decoder, model, order, facts);
    // What a send does stands in its immediate.
    const bool isPlain = decoder.IsThreeSource() ? decoder.HasOnlyFloats() : !decoder.IsAnySend();
    if (isPlain && IsComplete(form, facts))
        known = {true, form.bits, facts};
}

} // namespace OXA
