/*
 * Turns atomic additions to one shared place into a single message that adds the sum of the
 * channels' data. Both kinds of access describe themselves in an Addition and go through SumUp,
 * which makes the place readable for the lane that acts, puts a prefix sum where the data stood
 * and, if the result is wanted, adds an update behind the access. Surface accesses are then marked
 * where they stand, while memory messages are rebuilt from the altered original, so SumUp has to
 * come before that copy. Helpers that fail return null or an empty source and rely on the status
 * that Check has recorded.
 */
#include "passes/transform/single_lane_sums.h"

#include "ir/classes/message/memory_message.h"
#include "ir/classes/message/surface_access.h"
#include "ir/values/replacement.h"

namespace OXA {
namespace {

using enum IROpcode;

bool IsOperation(const SurfaceForm& form, AtomicOperation operation)
{
    return form.operation == static_cast<uint8_t>(operation);
}

// A constant is negated in its value, a register by its sign flag. The flag is toggled rather than
// set, so that the negative of -x is x again.
SIRSource Negated(SIRSource source)
{
    if (source.isImmediate)
        source.MakeImmediate(0 - source.Immediate());
    else
        source.negate = !source.negate;
    return source;
}

// Fills only the part that a source has in common with a destination. The rest keeps the defaults
// of a new source.
SIRSource ResultOf(const CIRInstruction& ir, uint32_t destination)
{
    SIRSource source;
    static_cast<SIROperand&>(source) = ir.Destination(destination);
    return source;
}

// FamA keeps counters in a dword of a surface, where an ordinary addition works as well.
RefPtr<CIRInstruction> AsAddition(const CIRSurfaceAccess& counter)
{
    RefPtr<CIRInstruction> addition =
        CreateInstruction(counter.home, SurfaceAtomicAddReturnRaw, counter.width,
                          {.registers = counter.RegistersPerValue(), .surface = &counter.access});
    // SumUpSurface turns this null into OutOfMemory.
    if (!addition)
        return {};
    RunLike(*addition, counter);
    addition->Source(0).MakeImmediate(0);
    // An increment implies its amount, but an addition must be given it.
    addition->Source(1).MakeImmediate(1);
    for (uint32_t i = 0; i < counter.SourceCount(); ++i) // the index and the header
        addition->Source(2 + i) = counter.Source(i);
    // Only the registers are taken over. Size and type stay as CreateInstruction has set them for
    // the new opcode.
    for (uint32_t i = 0; i < counter.DestinationCount(); ++i)
        addition->Destination(i).reg = counter.Destination(i).reg;
    return addition;
}

} // namespace

// VisitOnly lets three kinds in, so what is no memory message must be a surface read or write.
bool CSingleLaneSumsPass::Visit(CIRInstruction& ir)
{
    return ir.kind == IRKind::MemoryMessage ? SumUpMemory(As<CIRMemoryMessage>(ir))
                                            : SumUpSurface(As<CIRSurfaceAccess>(ir));
}

bool CSingleLaneSumsPass::SumUpSurface(CIRSurfaceAccess& access)
{
    const SurfaceForm& form = access.Form();
    // Summing a second time would add a sum of sums; the flag set at the end of this method
    // prevents that. A predicate would leave out channels that the prefix sum, computed without
    // it, still counts.
    if (access.access.isSingleLane || access.access.isPredicated)
        return false;
    if (access.HasCounterSurface() && IsOperation(form, AtomicOperation::Increment)) {
        RefPtr<CIRInstruction> addition = AsAddition(access);
        // A failed allocation stops the chain here, before Replace could get a null instruction.
        return Check(addition ? ErrorCode::Success : ErrorCode::OutOfMemory) &&
               Replace(access, std::move(addition));
    }

    const bool isCounter = form.action == SurfaceAction::CounterMessage;
    const bool subtracts = isCounter && IsOperation(form, AtomicOperation::Subtract);
    // A counter message names no place in its sources: with both bounds at 0 the range is empty,
    // and ReadPlaceInOneChannel finds nothing to do. For other accesses the place is whatever
    // stands in front of the data.
    const Addition addition{.ir = access,
                            .firstPlace = 0,
                            .data = isCounter ? 0 : access.FirstDataSource(),
                            .registersPerValue = access.RegistersPerValue(),
                            .hasPixels = access.HasPixels(),
                            .subtracts = subtracts,
                            .returnsChanged = subtracts};
    // In a wide dispatch, all enabled channels may be in the other half. This one then adds nothing, but to
    // an unknown place: no harm in a view, but a pointer may lead anywhere.
    const bool isPointer = form.address == SurfaceAddress::Address64 || access.access.asksHeader;
    // Sixteen channels in messages of eight rule a pointer out, while sixteen in one message of
    // sixteen let it through.
    const bool isSafe = !isPointer || dispatchedChannels_ <= access.width;
    const bool adds =
        form.action == SurfaceAction::Atomic && IsOperation(form, AtomicOperation::Add) && isSafe;
    if (!isCounter && !(adds && HasOnePlace(addition)))
        return false;
    // SumUp runs while the access still has its own mask, because it asks MayMissChannels. Only
    // then is the mask lifted, so that the one lane acts even if its channel is disabled.
    SumUp(addition);
    access.access.isSingleLane = true;
    access.noMask = true;
    return true;
}

bool CSingleLaneSumsPass::SumUpMemory(CIRMemoryMessage& message)
{
    const SurfaceForm& form = message.Form();
    const bool increments = IsOperation(form, AtomicOperation::Increment);
    const bool subtracts = IsOperation(form, AtomicOperation::Subtract);
    // The binding counts as part of the place, so channels that choose different buffers are not
    // summed up.
    const Addition addition{.ir = message,
                            .firstPlace = message.BindingSource(),
                            .data = message.FirstDataSource(),
                            .registersPerValue = message.RegistersPerValue(),
                            .subtracts = subtracts};
    const bool adds = increments || subtracts || IsOperation(form, AtomicOperation::Add);
    if (form.action != SurfaceAction::Atomic || !adds || message.access.isSingleLane ||
        message.access.isPredicated || !HasOnePlace(addition))
        return false;
    // From here on the old message holds the sum and a new answer register, and the message built
    // below copies both.
    SumUp(addition);

    // In a wide dispatch the message is only sent if some of its channels are enabled.
    MemoryAccess access = message.access;
    access.isSingleLane = true;
    // With 32 channels in messages of 16, one half may be wholly disabled while the other runs.
    // Without a mask its message would still go out, so a flag must hold it back.
    access.isPredicated = dispatchedChannels_ > message.width;
    access.predicate = message.width == 16 ? PredicateControl::AnyOfSixteen : PredicateControl::AnyOfEight;
    // An increment's data source now holds a sum, which only an addition would use. This relies on
    // the order of IROpcode: the addition must stand directly in front of its increment.
    const IROpcode opcode =
        increments ? static_cast<IROpcode>(static_cast<uint32_t>(message.opcode) - 1) : message.opcode;
    RefPtr<CIRInstruction> sum = CreateInstruction(message.home, opcode, message.width, {.memory = &access});
    // The old message can't be restored at this point, so a failure has to end in an error status.
    if (!Check(sum ? ErrorCode::Success : ErrorCode::OutOfMemory))
        return false;
    RunLike(*sum, message);
    sum->noMask = true;
    std::ranges::copy(message.Sources(), sum->Sources().begin());
    sum->Destination(0) = message.Destination(0);
    if (sum->DestinationCount() > 1)
        sum->Destination(1).reg = message.Destination(1).reg;
    if (access.isPredicated) {
        // The message runs without a mask, so this flag is what tells it whether any channel is
        // enabled.
        const CIRInstruction* enabled = Insert(addition, EnabledChannelsToFlag, {});
        if (!enabled)
            return false;
        sum->ExtraSource(0).reg = enabled->ExtraDestination(0).reg;
    }
    As<CIRMemoryMessage>(*sum).accessVersion = message.accessVersion;
    return Replace(message, std::move(sum));
}

// Constants and single elements are the same for all channels. A register needs a definition that
// proves it, so one without a definition counts as different. An empty range passes.
bool CSingleLaneSumsPass::HasOnePlace(const Addition& addition) const
{
    const auto isSame = [&](const SIRSource& source) {
        if (source.isImmediate || source.elementSelected)
            return true;
        const CIRInstruction* definition = DefinitionOf(source);
        // Channels that agree on a value only for a while do so until the block ends.
        return definition && (definition->uniformity == kUniform ||
                              (definition->uniformity > kUniform && definition->block == addition.ir.block));
    };
    const auto place =
        addition.ir.Sources().subspan(addition.firstPlace, addition.data - addition.firstPlace);
    return std::ranges::all_of(place, isSame);
}

// Width and channel group come from the access, so that the lanes of the new instruction match its
// lanes. The mask setting is not taken over; Insert decides on that.
RefPtr<CIRInstruction> CSingleLaneSumsPass::Create(const Addition& addition, IROpcode opcode)
{
    RefPtr<CIRInstruction> ir = CreateInstruction(addition.ir.home, opcode, addition.ir.width,
                                                  {.registers = addition.registersPerValue});
    if (!Check(ir ? ErrorCode::Success : ErrorCode::OutOfMemory))
        return {};
    ir->channelGroup = addition.ir.channelGroup;
    ir->sourceIndex = addition.ir.sourceIndex;
    return ir;
}

const CIRInstruction* CSingleLaneSumsPass::Insert(const Addition& addition, IROpcode opcode,
                                                  std::initializer_list<SIRSource> sources, bool noMask)
{
    RefPtr<CIRInstruction> ir = Create(addition, opcode);
    if (!ir)
        return nullptr;
    // Only ever adds the permission to ignore the mask: an opcode that is created with it keeps
    // it.
    ir->noMask |= noMask;
    std::ranges::copy(sources, ir->AllSources().begin());
    for (SIRDestination& destination : ir->AllDestinations())
        destination.reg = NewRegister(destination.span);
    // Has to be taken before the move, which leaves ir empty.
    const CIRInstruction* inserted = ir.Get();
    return InsertBefore(addition.ir, std::move(ir)) ? inserted : nullptr;
}

// After a failure the result is an empty source. Callers may go on with it, as the status is
// already an error.
SIRSource CSingleLaneSumsPass::Compute(const Addition& addition, IROpcode opcode,
                                       std::initializer_list<SIRSource> sources, bool noMask)
{
    const CIRInstruction* ir = Insert(addition, opcode, sources, noMask);
    return ir ? ResultOf(*ir, 0) : SIRSource();
}

// The lane that acts for all may be disabled, and not know the place: an enabled one tells it.
void CSingleLaneSumsPass::ReadPlaceInOneChannel(const Addition& addition)
{
    // If no channel can be missing, the lane that acts is enabled and knows the place itself.
    if (!addition.hasPixels && !addition.ir.MayMissChannels())
        return;
    SIRSource first;
    for (uint32_t i = addition.firstPlace; i < addition.data; ++i) {
        if (addition.ir.Source(i).isImmediate || addition.ir.Source(i).elementSelected)
            continue;
        // The enabled channel is looked up at the first source that needs it and then serves the
        // others. A place made of constants alone costs nothing.
        if (!first.IsRegister())
            first = Compute(addition, FirstEnabledChannel, {});
        SetSource(addition.ir, i, ReadInChannel(addition, addition.ir.Source(i), first));
    }
}

SIRSource CSingleLaneSumsPass::ReadInChannel(const Addition& addition, const SIRSource& place,
                                             const SIRSource& channel)
{
    const auto read = [&](const SIRSource& value) {
        SIRSource element = Compute(addition, ChannelRead, {value, channel});
        // Marks the value as one element, which any lane can read.
        element.elementSelected = true;
        return element;
    };
    // With one register for each value of 32 bits, an address of 64 bits spans two and takes the
    // longer way below.
    if (place.span <= addition.registersPerValue)
        return read(place);
    // An address of 64 bits is read by halves.
    const CIRInstruction* halves = Insert(addition, ScalarUnpack64, {place});
    if (!halves)
        return place;
    const SIRSource low = read(ResultOf(*halves, 0)), high = read(ResultOf(*halves, 1));
    // Runs without a mask, because the lane that sends the address may be disabled and must find
    // it all the same.
    return Compute(addition, ScalarPack64, {low, high}, true);
}

void CSingleLaneSumsPass::SumUp(const Addition& addition)
{
    CIRInstruction& ir = addition.ir;
    // A copy, since the source is overwritten below and TellChannels still needs what each channel
    // wanted to add.
    const SIRSource data = ir.Source(addition.data);
    ReadPlaceInOneChannel(addition);
    // The sum of each channel and those before it, so that the last one has it all. Pixels that only help
    // their neighbours add nothing.
    const SIRSource sum =
        addition.hasPixels
            ? Compute(addition, ScalarPrefixSumMasked,
                      {data, Compute(addition, ChannelIndex, {}), ir.Source(ir.SourceCount() - 1)}, true)
            : Compute(addition, ScalarPrefixSum, {data}, true);
    SetSource(ir, addition.data, sum);
    // Without a reader for the result, the message alone is enough.
    if (!ir.IsScratchDestination(0) && ir.Destination(0).IsRegister())
        TellChannels(addition, sum, data);
}

// Gives each channel its answer: what memory held, and what the channels before have added.
void CSingleLaneSumsPass::TellChannels(const Addition& addition, const SIRSource& sum, const SIRSource& data)
{
    const SIRDestination told = addition.ir.Destination(0);
    SIRDestination before = told;
    before.reg = NewRegister(told.span);
    // The access gives up its register before the update takes it over. So readers of the result
    // stay as they are, and the register has one definition at a time.
    SetDestination(addition.ir, 0, before);

    SIRSource answer;
    static_cast<SIROperand&>(answer) = before;
    RefPtr<CIRInstruction> update = Create(addition, ScalarOffsetUpdate);
    if (!update)
        return;
    update->Destination(0) = told;
    // If memory held 100 and the channels add 3, 5 and 2, the answer is 100 and the sums are 3, 8
    // and 10. Less their own data, the channels get 100, 103 and 108. For a subtraction from
    // memory, the signs turn these into 100, 97 and 92.
    update->Source(0) = addition.subtracts ? Negated(sum) : sum;
    update->Source(1) = answer;
    // An answer from behind the subtraction includes the channel's own part of the sum.
    update->Source(2) = addition.returnsChanged ? ImmediateSource(0)
                        : addition.subtracts    ? Negated(data)
                                                : data;
    InsertAfter(addition.ir, std::move(update));
}

} // namespace OXA
