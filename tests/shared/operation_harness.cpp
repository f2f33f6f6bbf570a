/*
 * Builds an instruction for an opcode, varies its operands, fills its sources, runs it and
 * compares the outcome with what the opcode's meaning computes. `registers` holds the state before
 * the run: FillSources writes it, Read takes the operation's inputs from it, and ExpectMeaning
 * keeps the state after the run apart in `after`. Place turns an operand and an index into a
 * register and a byte, for filling, reading and judging alike. CreateFor checks that the opcode
 * has a meaning; the later steps dereference it unchecked, so they need an instruction with such
 * an opcode.
 */
#include "shared/operation_harness.h"

#include "ir/classes/factories.h"
#include "ir/type_codes.h"
#include "shared/ir_program_text.h"
#include "shared/plain_instruction.h"

#include <bit>
#include <cstring>

namespace OXA::TestTools {
namespace {

// On the vec4 path a register has the components of two vertices, or two 64-bit values for each of them.
bool IsWideVec4(const CIRInstruction& ir)
{
    return (ir.kind == IRKind::Vec4Alu || ir.kind == IRKind::Vec4Compare) && ir.Has(IRTrait::WideData);
}
// A wide vec4 instruction of width 8 has four values, two for each vertex.
uint32_t ValuesOf(const CIRInstruction& ir) { return IsWideVec4(ir) ? ir.width / 2 : ir.width; }
// The channel whose flag and mask decide about a value. Each vertex has four, and only two wide values.
uint32_t ChannelOf(const CIRInstruction& ir, uint32_t value)
{
    // Values 0, 1, 2 and 3 go by channels 0, 1, 4 and 5.
    return IsWideVec4(ir) ? value / 2 * 4 + value % 2 : value;
}

// Where one value of an operand lies in the register state. It holds only indices, so the same
// place can be looked up before and after a run.
struct Place
{
    Place(const CNativeCodeEmitter& emitter, const CIRInstruction& ir, const SIROperand& operand,
          IRDataType type, uint32_t index, uint8_t swizzle = kIdentitySwizzle)
        : bytes(GetDataTypeBytes(type))
    {
        // A 16-bit value takes a whole dword too and lies in its lower half.
        const uint32_t dwords = bytes == 8 ? 2 : 1;
        // For a wide vec4 operand the index picks a vertex and one of its two values, and the
        // swizzle then picks the component. With 64-bit values and the identity swizzle, index 3
        // gives 4 + 2 = dword 6. Elsewhere values follow each other closely, so a 64-bit index 3
        // also gives dword 6, but a swizzle has no effect.
        const uint32_t dword =
            emitter.MapElementOffset(operand.reg) + operand.element +
            (IsWideVec4(ir) ? index / 2 * 4 + SwizzleComponent(swizzle, index % 2 * dwords) : index * dwords);
        // Values may run on into the following registers: dword 10 is byte 8 of the next one.
        reg = emitter.MapRegisterIndex(operand.reg) + dword / 8;
        byte = dword % 8 * 4;
    }
    uint64_t In(const Registers& state) const
    {
        // Starts from zero because a narrow value fills only the low bytes.
        uint64_t value = 0;
        std::memcpy(&value, reinterpret_cast<const uint8_t*>(state.general[reg].data()) + byte, bytes);
        return value;
    }
    void Set(Registers& state, uint64_t value) const
    {
        // Writes no more than the value's own bytes, so the upper half of a 16-bit value's dword
        // keeps what it had.
        std::memcpy(reinterpret_cast<uint8_t*>(state.general[reg].data()) + byte, &value, bytes);
    }

    // An index into the general registers of the state, already mapped by the emitter, not the
    // register number in the IR.
    uint32_t reg;
    uint32_t byte;
    uint32_t bytes;
};

uint32_t DwordsOf(const OperandMeaning& operand, uint32_t width)
{
    // 16-bit values count as a full dword, in step with Place.
    return ElementsOf(operand.extent, width) * (Is64Bit(operand.type) ? 2 : 1);
}

bool ReadsEachChannel(const OperandMeaning& source)
{
    // Only such sources get random modifiers, swizzles, constants or selected elements in
    // ChooseOperands.
    return source.extent == Extent::Channels && !source.isImmediate && !source.isShared;
}

// Hardware may take denormals for zero, or not, as the thread's mode says.
uint64_t WithoutDenormal(IRDataType type, uint64_t value)
{
    // An exponent of zero leaves just the sign: 0x80000001 becomes 0x80000000. Other types pass
    // unchanged.
    return type == IRDataType::F32 && !(value & 0x7F800000) ? value & 0x80000000 : value;
}

} // namespace

// Returns an empty pointer where the opcode has no meaning or no factory, or where
// CreateInstruction yields nothing, so callers must test it. A failed expectation further down is
// reported, but the instruction is still returned.
RefPtr<CIRInstruction> OperationHarness::CreateFor(IROpcode opcode, uint32_t width, bool predicated)
{
    const OperationMeaning* meaning = MeaningOf(opcode);
    if (!meaning || !FactoryOf(TraitsOf(opcode).kind))
        return {};
    RefPtr<CIRInstruction> ir = CreateInstruction(home, opcode, width,
                                                  {.registers = std::max(width / 8, 1u),
                                                   .predicated = predicated,
                                                   .sources = static_cast<uint32_t>(meaning->sources.size()),
                                                   .writesRegister = meaning->compares && Chance()});
    if (!ir)
        return ir;
    EXPECT_GE(home.generation, meaning->first) << TraitsOf(opcode).name << " on a generation that lacks it";
    EXPECT_NE(meaning->judged, Judged::Never) << TraitsOf(opcode).name;
    EXPECT_GE(ir->GetRegularSourceCount(), meaning->sources.size()) << TraitsOf(opcode).name;
    AssignRegisters(*ir);
    for (uint32_t i = 0; i < ir->GetRegularSourceCount() && i < meaning->sources.size(); ++i) {
        const OperandMeaning& source = meaning->sources[i];
        // A register has eight dwords, so a 64-bit source read by 16 channels needs a span of at
        // least four.
        if (!source.isImmediate && !IsWideVec4(*ir)) {
            EXPECT_GE(8u * ir->Source(i).span, DwordsOf(source, width))
                << TraitsOf(opcode).name << " has too few registers for source " << i;
        }
    }
    return ir;
}

// All choices come from the one generator, so adding, removing or reordering a draw changes what a
// given seed produces from there on.
void OperationHarness::ChooseOperands(CIRInstruction& ir)
{
    const OperationMeaning& meaning = *MeaningOf(ir.opcode);
    // Draws one of the comparisons numbered 1 to 6; 0 is left out.
    if (meaning.compares)
        ir.SetComparison(static_cast<Comparison>(1 + Next() % 6));
    // Registers with an odd number hold the flags of channels from 16 on, which nothing else may do.
    const bool isUpperHalf = ir.channelGroup >= 2;
    // Setting the lowest bit moves an even register number to the odd one of its pair.
    if (ir.ExtraDestinationCount())
        ir.ExtraDestination(0).reg |= isUpperHalf;
    if (ir.ExtraSourceCount()) {
        // Up to 16 channels fit in either flag register. A wider instruction needs both and has to
        // start at register 0.
        ir.ExtraSource(0).reg = isUpperHalf || (ir.width <= 16 && Chance());
        ir.SetPredicateInverse(ir.IsPredicated() && Chance(), 0);
    }
    if (ir.DestinationCount() && meaning.results[0].saturates)
        ir.Destination(0).saturate = Chance();
    if (IsWideVec4(ir) && Is64Bit(meaning.results[0].type) && ir.UsesWriteMask(0, false)) {
        // The first 64-bit value of each vertex, the second, or both. Components are masked in
        // pairs since a value covers two.
        constexpr uint8_t kMasks[] = {0b0011, 0b1100, kAllComponents};
        ir.Destination(0).writeMask = kMasks[Next() % 3];
    }
    // Both 64-bit values in their order, one of them twice, or the second one first.
    constexpr uint8_t kPairs[] = {kIdentitySwizzle, 0x44, 0xEE, 0x4E};
    // Rigid sources may still get modifiers, but no swizzle, constant or selected element.
    const bool isRigid =
        ir.Has(IRTrait::FixedSources) || ir.Has(IRTrait::WholeSources) || ir.Has(IRTrait::KeepsSources);
    const uint32_t sources = static_cast<uint32_t>(meaning.sources.size());
    for (uint32_t i = 0; i < sources; ++i) {
        SIRSource& source = ir.Source(i);
        const IRDataType type = meaning.sources[i].type;
        if (!ReadsEachChannel(meaning.sources[i]))
            continue;
        const bool isNumber = IsFloat(type) || IsSigned(type);
        if (isNumber && ir.AcceptsSourceModifiers()) {
            source.absolute = Next() % 4 == 0;
            source.negate = Next() % 4 == 0;
        }
        if (isRigid)
            continue;
        // A constant can stand where a native instruction has room for one.
        const bool hasRoom =
            ir.IsMathFunction() ? sources == 2 && home.generation >= Generation::FamC : sources <= 2;
        // Only the last source can become a constant.
        const bool takesImmediate = hasRoom && i + 1 == sources && type != IRDataType::F16 &&
                                    type != IRDataType::F64 && !IsWideVec4(ir);
        // The zero given to a constant here is a placeholder, which FillSources replaces with one
        // of the values worth trying.
        if (IsWideVec4(ir))
            source.swizzle = Is64Bit(type) ? kPairs[Next() % 4] : static_cast<uint8_t>(Next());
        else if (takesImmediate && Next() % 4 == 0)
            source.MakeImmediate(0);
        else if (ir.kind != IRKind::Vec4Alu && ir.kind != IRKind::Vec4Compare && Next() % 4 == 0) {
            source.elementSelected = true;
            // Elements count dwords, so a 64-bit value has to start at an even one: 7 becomes 6,
            // and the value ends with the register.
            source.element = Next() % 8 & (Is64Bit(type) ? ~1u : ~0u);
        }
    }
    // Either the old value of what a predicate leaves out comes from elsewhere, or the result takes over the
    // registers of a source.
    if (Chance()) {
        // Tied sources get registers from 100 on, four apart, so that ExpectMeaning can tell a
        // kept old value from what the destination held before.
        ir.AddTiedSources();
        for (uint32_t i = 0; i < ir.TiedSourceCount(); ++i)
            ir.TiedSource(i).reg = 100 + 4 * i;
    } else if (ir.DestinationCount() && !ir.RequiresDistinctDestination()) {
        const SIRSource& source = ir.Source(Next() % sources);
        // Sharing registers needs equal spans, and a source read through one selected element is
        // left alone.
        if (source.span == ir.Destination(0).span && !source.elementSelected)
            ir.Destination(0).reg = source.reg;
    }
}

uint32_t OperationHarness::RoundsOf(IROpcode opcode, uint32_t width)
{
    constexpr size_t kMost = 640;
    // Capping at every step also keeps the product from overflowing. Two sources of 20 values give
    // 400 combinations, or 25 rounds at width 16; a third such source reaches the cap of 640, or
    // 40 rounds.
    size_t combinations = 1;
    for (const OperandMeaning& source : MeaningOf(opcode)->sources)
        combinations = std::min(kMost, combinations * source.values.size());
    return static_cast<uint32_t>((combinations + width - 1) / width);
}

void OperationHarness::FillSources(CIRInstruction& ir, uint32_t round)
{
    const OperationMeaning& meaning = *MeaningOf(ir.opcode);
    // Has to come before the values are placed, or it would overwrite them.
    FillRandom();
    for (uint32_t i = 0; i < meaning.sources.size(); ++i) {
        const OperandMeaning& operand = meaning.sources[i];
        SIRSource& source = ir.Source(i);
        size_t before = 1; // combinations of the sources before this one
        for (uint32_t j = 0; j < i; ++j)
            before *= meaning.sources[j].values.size();
        const auto choose = [&](uint32_t element) {
            const size_t count = operand.values.size();
            // Round and element form one running number, whose digits choose the values. With
            // width 8, round 1 and element 3 it is 11; if the first source has 5 values, it takes
            // value 11 % 5 = 1 and the second source number 11 / 5 = 2. RoundsOf stops near 640,
            // so a source behind 1000 combinations would never leave its first value and draws at
            // random instead.
            const size_t number = before < 1000 ? (round * ir.width + element) / before : Next();
            const uint64_t value = operand.values[number % count];
            // The lowest integer has no negative.
            const uint64_t lowest = uint64_t{1} << (8 * GetDataTypeBytes(operand.type) - 1);
            // The mask compares only the type's own bits. For 64-bit types 2 * lowest wraps to
            // zero, and the mask becomes all ones as needed.
            return source.HasModifier() && IsSigned(operand.type) && (value & (2 * lowest - 1)) == lowest
                       ? 5
                       : value;
        };
        if (source.isImmediate || operand.isImmediate) {
            // A constant is the same for all channels, so it takes the choice of element 0.
            source.MakeImmediate(static_cast<uint32_t>(choose(0)));
            continue;
        }
        const uint32_t elements =
            operand.extent == Extent::Channels ? ValuesOf(ir) : ElementsOf(operand.extent, ir.width);
        SIROperand whole = source;
        // Values are laid out from the operand's start and without its swizzle. Selection and
        // swizzle apply when Read fetches them.
        whole.element = 0;
        for (uint32_t element = 0; element < elements; ++element)
            Place(emitter, ir, whole, operand.type, element).Set(registers, choose(element));
    }
}

// Takes the absolute value first and negates afterwards, so both together give a value that is
// never positive.
uint64_t OperationHarness::Modified(const SIRSource& source, IRDataType type, uint64_t value) const
{
    const uint32_t unused = 64 - 8 * GetDataTypeBytes(type);
    if (IsFloat(type)) {
        // For a 16-bit float 48 bits are unused, and the sign is bit 15. Changing just that bit
        // keeps the payload of a NaN.
        const uint64_t sign = uint64_t{1} << (63 - unused);
        return (source.absolute ? value & ~sign : value) ^ (source.negate ? sign : 0);
    }
    // Shifting up and back extends the sign: 16-bit 0xFFFE becomes -2. Unsigned integers go
    // through this as well, so a 32-bit 0x80000000 comes back as 0xFFFFFFFF80000000.
    int64_t number = static_cast<int64_t>(value << unused) >> unused;
    if (source.absolute && number < 0)
        number = -number;
    return static_cast<uint64_t>(source.negate ? -number : number);
}

// Collects the operation's inputs from the state before the run, with channel masks shifted so
// that bit 0 is the instruction's first channel.
OperationRun OperationHarness::Read(const CIRInstruction& ir, const OperationMeaning& meaning,
                                    uint32_t channels) const
{
    OperationRun run{};
    run.width = ir.width;
    run.firstChannel = 8 * ir.channelGroup;
    run.enabled = channels >> run.firstChannel;
    // An instruction without a mask executes in disabled channels too, while `enabled` still tells
    // which ones are on.
    run.executing = ir.noMask ? kAllChannels : channels >> run.firstChannel;
    run.comparison = ir.GetComparison();
    run.saturate = ir.DestinationCount() && ir.Destination(0).saturate;
    // Gathers one bit for each value, not for each channel. A group of 3 starts at channel 24,
    // which is bit 8 of its flag register.
    if (ir.ExtraSourceCount())
        for (uint32_t element = 0; element < ValuesOf(ir); ++element)
            run.flags |=
                uint32_t{registers.Flag(ir.ExtraSource(0), run.firstChannel % 16 + ChannelOf(ir, element))}
                << element;
    for (uint32_t i = 0; i < meaning.sources.size(); ++i) {
        const SIRSource& source = ir.Source(i);
        const OperandMeaning& operand = meaning.sources[i];
        const uint32_t elements =
            operand.extent == Extent::Channels ? ValuesOf(ir) : ElementsOf(operand.extent, ir.width);
        // With a selected element, all channels read index 0, and the element itself is added in
        // Place. Constants are taken without modifiers.
        for (uint32_t element = 0; element < elements; ++element)
            run.sources[i][element] =
                source.isImmediate ? source.Immediate()
                                   : Modified(source, operand.type,
                                              Place(emitter, ir, source, operand.type,
                                                    source.elementSelected ? 0 : element, source.swizzle)
                                                  .In(registers));
    }
    return run;
}

bool OperationHarness::ExpectMeaning(CIRInstruction& ir, uint32_t channels)
{
    const OperationMeaning& meaning = *MeaningOf(ir.opcode);
    // Must be set before the registers are copied into `file` and before the run, as both depend
    // on it. The rounding mode goes in from bit 4 up.
    registers.control[0] = kKeepsTinyHalvesAndDoubles | static_cast<uint32_t>(meaning.rounding) << 4;
    OperationRun run = Read(ir, meaning, channels);
    // Group 1 at width 8 ends at channel 16, so it needs a dispatch of 16 although the instruction
    // is narrow.
    emitter.stage.dispatchWidth = run.firstChannel + ir.width > 8 ? 16 : 8;
    std::vector<uint32_t> file;
    if (meaning.file == NumberedFile::General)
        for (const auto& reg : registers.general)
            file.insert(file.end(), reg.begin(), reg.end());
    else if (meaning.file == NumberedFile::Flags)
        file = {registers.flags[0] | uint32_t{registers.flags[1]} << 16,
                registers.flags[2] | uint32_t{registers.flags[3]} << 16};
    else if (meaning.file == NumberedFile::Control)
        file.assign(registers.control.begin(), registers.control.end());
    else if (meaning.file == NumberedFile::State)
        file.assign(registers.state.begin(), registers.state.end());
    run.file = file;
    // Copied once the file is in place, so both runs differ only in their denormal sources.
    OperationRun flushed = run;
    for (uint32_t i = 0; i < meaning.sources.size(); ++i)
        for (uint64_t& value : flushed.sources[i])
            value = WithoutDenormal(meaning.sources[i].type, value);

    Registers after;
    try {
        after = Run(ir, channels);
    } catch (const ExecutionError& error) {
        ADD_FAILURE() << ToText(ir) << ": " << error.what();
        return false;
    }
    std::string difference;
    // Gathers all differences, so that one failure shows each of them with the sources that led to
    // it.
    const auto differs = [&](const char* what, uint32_t element, uint64_t value, uint64_t wanted) {
        char text[128];
        std::snprintf(text, sizeof text, "%s, element %u: %llx instead of %llx; sources", what, element,
                      static_cast<unsigned long long>(value), static_cast<unsigned long long>(wanted));
        difference += text;
        for (uint32_t i = 0; i < meaning.sources.size(); ++i) {
            std::snprintf(text, sizeof text, " %llx",
                          static_cast<unsigned long long>(run.sources[i][element]));
            difference += text;
        }
        difference += "\n";
    };
    const auto isExecuting = [&](uint32_t element) {
        return (run.executing >> ChannelOf(ir, element) & 1) != 0;
    };
    const auto takesPart = [&](uint32_t element) {
        // The values of a vertex have two components each.
        const bool isMasked = IsWideVec4(ir) && ir.DestinationCount() && Is64Bit(meaning.results[0].type) &&
                              !(ir.Destination(0).writeMask >> element % 2 * 2 & 1);
        return isExecuting(element) && !isMasked &&
               (!ir.IsPredicated() || (run.flags >> element & 1) != ir.GetPredicateInverse());
    };
    for (uint32_t r = 0; r < std::min<uint32_t>(ir.DestinationCount(), meaning.results.size()); ++r) {
        if (ir.IsScratchDestination(r))
            continue;
        const SIRDestination& destination = ir.Destination(r);
        const OperandMeaning& operand = meaning.results[r];
        const bool isEach = operand.extent == Extent::Channels;
        // A channel left out by the predicate shows the tied source's old value, or the
        // destination's own if nothing is tied.
        const SIROperand& old = r < ir.TiedSourceCount() && ir.TiedSource(r).IsRegister()
                                    ? static_cast<const SIROperand&>(ir.TiedSource(r))
                                    : destination;
        const uint32_t elements = isEach ? ValuesOf(ir) : ElementsOf(operand.extent, ir.width);
        for (uint32_t element = 0; element < elements; ++element) {
            const Place place(emitter, ir, destination, operand.type, element);
            const uint64_t value = place.In(after);
            OperationResult expected = meaning.compute(run, element);
            // A result that isn't written per channel is judged whatever the mask or predicate
            // says.
            if (!isEach || takesPart(element)) {
                // The value passes if it suits either reading: denormals kept throughout, or
                // flushed in sources and result alike.
                OperationResult other = meaning.compute(flushed, element);
                other.values[r] = WithoutDenormal(operand.type, other.values[r]);
                if (!IsAsGood(meaning, r, value, expected) &&
                    !IsAsGood(meaning, r, WithoutDenormal(operand.type, value), other))
                    differs(r ? "second result" : "result", element, value, expected.values[r]);
                continue;
            }
            // What an instruction says that it writes whole may hold anything elsewhere.
            // Disabled channels have no old value to take over, only what the register holds for them.
            const bool isDisabled = isEach && !isExecuting(element);
            const uint64_t kept =
                Place(emitter, ir, isDisabled ? destination : old, operand.type, element).In(registers);
            if (value != kept &&
                ir.GetDestinationFootprint(r, place.reg - destination.reg) != Footprint::kWhole)
                differs("channel that takes no part", element, value, kept);
        }
    }
    if (meaning.writesFlag && ir.ExtraDestinationCount() && ir.ExtraDestination(0).IsRegister())
        for (uint32_t element = 0; element < ValuesOf(ir); ++element) {
            const uint32_t place = run.firstChannel % 16 + ChannelOf(ir, element);
            const bool flag = after.Flag(ir.ExtraDestination(0), place);
            const bool isCompared = isExecuting(element);
            const auto compared =
                [&](const OperationRun& values) { // or the predicate, where that is in the way
                    // A channel that the predicate turns off has a predicate bit equal to the
                    // inverse setting, so that is the flag expected.
                    return takesPart(element) ? meaning.compute(values, element).flag
                                              : ir.GetPredicateInverse();
                };
            const bool expected = isCompared ? compared(run) : registers.Flag(ir.ExtraDestination(0), place);
            // A disabled channel must keep its old flag, unless a tied flag source supplies it;
            // then it isn't judged.
            if (flag != expected && (isCompared || ir.TiedExtraSourceCount() == 0) &&
                (!isCompared || flag != compared(flushed)))
                differs("flag", element, flag, expected);
        }
    if (!difference.empty()) {
        code.Reset();
        ADD_FAILURE() << ToText(ir) << " group " << +ir.channelGroup << " channels " << std::hex << channels
                      << "\n"
                      << difference << testing::PrintToString(LinesOf(ir));
    }
    // The call stands first so that stray changes are reported even when a result was already
    // wrong.
    return ExpectNothingElse(ir, after) && difference.empty();
}

// Works on its own copy of the state: whatever the instruction may write is set back to its old
// content, and any difference left is a stray change.
bool OperationHarness::ExpectNothingElse(const CIRInstruction& ir, Registers after) const
{
    for (const SIRDestination& destination : ir.Destinations())
        for (uint32_t reg = destination.reg; reg < destination.reg + destination.span; ++reg) {
            const uint32_t index = emitter.MapRegisterIndex(reg), first = emitter.MapElementOffset(reg);
            // Where a register covers two indices, only four dwords from its offset are set back,
            // and its neighbour's half is still checked.
            std::copy_n(registers.general[index].begin() + first, 8 / emitter.GetIndicesPerRegister(),
                        after.general[index].begin() + first);
        }
    // Flag registers from the destination's upward are exempt, those below it are compared.
    for (uint32_t i = 0; i < ir.ExtraDestinationCount(); ++i)
        for (uint32_t reg = ir.ExtraDestination(i).reg; reg < after.flags.size(); ++reg)
            after.flags[reg] = registers.flags[reg];
    const std::string changes = after.ChangesSince(registers);
    if (!changes.empty())
        ADD_FAILURE() << ToText(ir) << " also changes " << changes;
    // Includes the mode that ExpectMeaning put into the first control register, which the
    // instruction has to leave as it was.
    EXPECT_EQ(after.control, registers.control) << ToText(ir);
    return changes.empty() && after.control == registers.control;
}

} // namespace OXA::TestTools
