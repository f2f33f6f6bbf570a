/*
 * Makes two passes over finished code. GatherBatchedSends() moves sends that are marked to stay
 * with the next instruction down to the following send, unless HeldSends finds something between
 * them that forbids it. MarkIndependentWrites() looks at neighbours and marks two writes of one
 * register that need not wait for each other, as PairFinder judges. Both walk through the block
 * ends beside the code, so these must ascend, and neither joins instructions across the end of a
 * block. Both use the caller's decoder and may leave it at another instruction.
 */
#include "native/send_ordering.h"

#include "device/hardware_info.h"
#include "device/products.h"

#include <algorithm>
#include <bitset>

namespace OXA {

namespace {

constexpr uint32_t kRegisters = 256; // more than any generation has

bool IsInteger32(NativeType type) { return type == NativeType::U32 || type == NativeType::S32; }

// --- Batches

// What the held sends of a batch forbid the instructions that would overtake them.
class HeldSends
{
public:
    bool IsEmpty() const { return isEmpty_; }
    size_t First() const { return first_; }

    void Forget()
    {
        if (!isEmpty_)
            *this = {};
    }

    void Hold(size_t index, const CNativeDecoder& send)
    {
        // The first one held is where the later move begins.
        if (isEmpty_)
            first_ = index;
        isEmpty_ = false;
        // One predicated send is enough to keep changes of the flags behind the batch.
        isPredicated_ |= send.GetPredicateControl() != PredicateControl::None;
        if (send.GetDstRegFile() == RegisterFile::General)
            Add(results_, send.GetDstRegNumber(), send.GetDstRegCount());
        Add(payloads_, send.GetSrcRegNumber(0), send.GetSrcRegCount(0));
    }

    bool CanBeOvertakenBy(const CNativeDecoder& instruction) const
    {
        // A branch could lead past the sends, and where an indirect write goes isn't known here.
        if (instruction.IsBranch() || instruction.IsDstIndirect())
            return false;
        if (isPredicated_ && instruction.GetCondModifier() != ConditionModifier::None)
            return false;
        const bool isThreeSource = instruction.IsThreeSource();
        // Reading a payload does no harm, but reading a result early would find the old value.
        // With a send from r20 to r10, an add from r20 to r5 may overtake, one from r10 may not.
        for (uint32_t source = 0; source < (isThreeSource ? 3u : 2u); ++source) {
            if (instruction.GetSrcRegFile(source) != RegisterFile::General)
                continue;
            if (instruction.IsSrcIndirect(source) ||
                Has(results_, instruction.GetSrcRegNumber(source), instruction.GetSrcRegCount(source)))
                return false;
        }
        // Address, flag and control registers may all matter to a send.
        const uint32_t written = instruction.GetDstRegNumber();
        if (instruction.GetDstRegFile() != RegisterFile::General)
            return ClassOf(written) == ArchitectureRegister::Null ||
                   ClassOf(written) == ArchitectureRegister::Accumulator;
        // Writing a result early would let the send overwrite it, and writing a payload early
        // would change what is sent.
        const uint32_t count = instruction.GetDstRegCount();
        return !Has(results_, written, count) && !Has(payloads_, written, count);
    }

private:
    using RegisterSet = std::bitset<kRegisters>;

    static void Add(RegisterSet& set, uint32_t first, uint32_t count)
    {
        // Runs that reach past the set are cut: 10 registers from 250 on end at 255.
        for (uint32_t reg = first; reg < std::min(first + count, kRegisters); ++reg)
            set.set(reg);
    }
    static bool Has(const RegisterSet& set, uint32_t first, uint32_t count)
    {
        for (uint32_t reg = first; reg < std::min(first + count, kRegisters); ++reg)
            if (set.test(reg))
                return true;
        return false;
    }

    RegisterSet results_;
    RegisterSet payloads_;
    size_t first_ = 0;
    bool isEmpty_ = true;
    bool isPredicated_ = false;
};

// Reads the opcode from the raw bits, so the shared decoder keeps its instruction.
bool IsSendOf(const SNativeInstruction& instruction)
{
    return IsSend(static_cast<NativeOpcode>(NativeFields::kOpcode.Read(instruction)));
}

bool StaysWithNext(const SNativeInstruction& instruction)
{
    return IsSendOf(instruction) && NativeFields::kThreadControl.Read(instruction) ==
                                        static_cast<uint32_t>(ThreadControl::KeepWithNext);
}

// --- Independent writes

// The registers of one operand, none when it is no direct general register.
struct RegisterRun
{
    uint32_t first = 0;
    uint32_t count = 0;

    bool Overlaps(RegisterRun other) const
    {
        // The ends are exclusive: a run from 4 to 5 overlaps one that begins at 5 but not one that
        // begins at 6. A run that was never filled, with first and count 0, overlaps nothing.
        return first < other.first + other.count && other.first < first + count;
    }
};

// What the pair test asks of an instruction, so that each is decoded once.
struct WriteFacts
{
    bool canPair = false; // writes a general register directly, without a predicate, in known time
    bool readsIndirectly = false;
    uint32_t shape[8] = {}; // all of these must agree
    RegisterRun written;
    // Sources that are not general registers stay empty.
    RegisterRun read[3];
};

// Instructions of the long pipe finish later than others, so the two never pair.
bool RunsInLongPipe(const CNativeDecoder& instruction)
{
    switch (instruction.Opcode()) {
    case NativeOpcode::Dot4:
    case NativeOpcode::DotHomogeneous:
    case NativeOpcode::Dot3:
    case NativeOpcode::Dot2:
    case NativeOpcode::Plane:
    case NativeOpcode::Interpolate:
    case NativeOpcode::MultiplyAddMacro:
        return true;
    // Other multiplications go on to the tests of the types below.
    case NativeOpcode::Multiply:
        if (IsInteger32(instruction.GetSrcType(0)) && IsInteger32(instruction.GetSrcType(1)))
            return true;
        break;
    default:
        break;
    }
    if (instruction.IsThreeSource())
        return Is64Bit(instruction.GetSrcType(0));
    return Is64Bit(instruction.GetDstType()) || Is64Bit(instruction.GetSrcType(0)) ||
           Is64Bit(instruction.GetSrcType(1));
}

class PairFinder
{
public:
    PairFinder(const PLATFORM_STR& platform, CNativeDecoder& decoder)
        : decoder_(decoder), hasLongPipe_(GenerationOf(platform) >= Generation::FamC),
          pairsUpperHalves_(platform.renderCore == RenderCoreFamily::FamD ||
                            platform.renderCore == RenderCoreFamily::Next),
          splitsMultiplies_(SplitsMultiplies(platform))
    {
    }

    WriteFacts Read(const SNativeInstruction& instruction) const
    {
        decoder_.Decode(instruction);
        WriteFacts facts;
        const uint32_t quarter = decoder_.GetQuarterControl();
        const bool isSplitMultiply = splitsMultiplies_ && decoder_.Opcode() == NativeOpcode::Multiply &&
                                     IsInteger32(decoder_.GetSrcType(0)) &&
                                     decoder_.GetSrcType(0) == decoder_.GetSrcType(1);
        // The raw bit says more than "indirect": three-source forms keep their register there. What a
        // function returns to is read before the next instruction behind its call.
        facts.canPair = decoder_.Opcode() != NativeOpcode::Math && !decoder_.IsAnySend() &&
                        !decoder_.IsBranch() && decoder_.GetDstRegFile() == RegisterFile::General &&
                        !NativeFields::kDestinationIndirect.Read(instruction) &&
                        decoder_.GetPredicateControl() == PredicateControl::None &&
                        (quarter != 2 || pairsUpperHalves_) && !isSplitMultiply;
        // The other fields keep their defaults; IsPair() asks canPair first and does not look at
        // them.
        if (!facts.canPair)
            return facts;

        facts.written = {decoder_.GetDstRegNumber(), decoder_.GetDstRegCount()};
        const uint32_t shape[] = {
            NativeFields::kDestinationRegister.Read(instruction),
            facts.written.first,
            facts.written.count,
            static_cast<uint32_t>(decoder_.GetExecSize()),
            decoder_.GetNibControl(),
            static_cast<uint32_t>(decoder_.GetMaskControl()),
            quarter,
            hasLongPipe_ && RunsInLongPipe(decoder_),
        };
        // WriteFacts has exactly the eight places that are filled here, so another entry in
        // `shape` needs another place there.
        std::copy(std::begin(shape), std::end(shape), facts.shape);
        for (uint32_t source = 0; source < (decoder_.IsThreeSource() ? 3u : 2u); ++source) {
            facts.readsIndirectly |= decoder_.IsSrcIndirect(source);
            if (decoder_.GetSrcRegFile(source) == RegisterFile::General)
                facts.read[source] = {decoder_.GetSrcRegNumber(source), decoder_.GetSrcRegCount(source)};
        }
        return facts;
    }

    static bool IsPair(const WriteFacts& first, const WriteFacts& second)
    {
        // The order counts: the second must not read what the first writes, for as a pair it would
        // not wait, while the first may read what it likes. Where an indirect read goes can't be
        // checked, so it rules the second out.
        if (!first.canPair || !second.canPair || second.readsIndirectly ||
            !std::equal(std::begin(first.shape), std::end(first.shape), std::begin(second.shape)))
            return false;
        return std::none_of(std::begin(second.read), std::end(second.read),
                            [&](RegisterRun run) { return run.Overlaps(first.written); });
    }

private:
    CNativeDecoder& decoder_;
    bool hasLongPipe_;
    bool pairsUpperHalves_;
    bool splitsMultiplies_;
};

} // namespace

void GatherBatchedSends(std::span<SNativeInstruction> code, std::span<const uint32_t> blockEnds,
                        CNativeDecoder& decoder)
{
    HeldSends held;
    auto blockEnd = blockEnds.begin();
    for (size_t i = 0; i < code.size(); ++i) {
        // A further marked send joins without a test, as held sends keep their order among
        // themselves.
        if (StaysWithNext(code[i])) {
            decoder.Decode(code[i]);
            held.Hold(i, decoder);
        } else if (!held.IsEmpty()) {
            if (IsSendOf(code[i])) {
                // The others move up, and the held sends land right in front of the one that ends
                // the batch: with S1 and S2 marked, S1 A S2 B S3 becomes A B S1 S2 S3. Marked
                // sends in this range are all held, so the mark tells them apart.
                std::stable_partition(code.begin() + held.First(), code.begin() + i,
                                      [](const SNativeInstruction& other) { return !StaysWithNext(other); });
                held.Forget();
            } else {
                decoder.Decode(code[i]);
                // The held sends stay where they are, marks included, and a later batch begins
                // anew.
                if (!held.CanBeOvertakenBy(decoder))
                    held.Forget();
            }
        }
        while (blockEnd != blockEnds.end() && *blockEnd < i)
            ++blockEnd;
        if (blockEnd == blockEnds.end() || *blockEnd != i)
            continue;
        held.Forget();
        // Channels may come to the next block from elsewhere, so a send can't stay with what stands there.
        // They also come to an else, where branches in front of it meet.
        decoder.Decode(code[i]);
        // With a branch at the end, it is the instruction in front that may carry the mark; at
        // index 0 there is none in front.
        SNativeInstruction& last = code[i != 0 && decoder.IsBranch() ? i - 1 : i];
        if (StaysWithNext(last))
            NativeFields::kThreadControl.Write(last, static_cast<uint32_t>(ThreadControl::Normal));
    }
}

void MarkIndependentWrites(std::span<SNativeInstruction> code, std::span<const uint32_t> blockEnds,
                           const PLATFORM_STR& platform, CNativeDecoder& decoder)
{
    // Without a known generation nothing is marked, for its layout tells where the field is.
    const NativeGeneration* generation = FindNativeGeneration(platform.renderCore);
    if (!generation || code.empty())
        return;
    const NativeField control = generation->layout->dependencyControl;
    const auto mark = [&](SNativeInstruction& instruction, DependencyControl part) {
        // Added to what is there, since the middle one of three writes is the second of one pair
        // and the first of the next.
        control.Write(instruction, control.Read(instruction) | static_cast<uint32_t>(part));
    };

    const PairFinder finder(platform, decoder);
    const auto registerOf = [&](size_t i) { return NativeFields::kDestinationRegister.Read(code[i]); };
    auto blockEnd = blockEnds.begin();
    for (size_t i = 1; i < code.size(); ++i) {
        while (blockEnd != blockEnds.end() && *blockEnd < i - 1)
            ++blockEnd;
        const bool beginsBlock = blockEnd != blockEnds.end() && *blockEnd == i - 1;
        // The raw fields are compared first, so that neighbours with different registers are not
        // decoded. Read() returns its facts by value, so both calls can share one decoder.
        if (!beginsBlock && registerOf(i - 1) == registerOf(i) &&
            PairFinder::IsPair(finder.Read(code[i - 1]), finder.Read(code[i]))) {
            mark(code[i - 1], DependencyControl::FirstOfPair);
            mark(code[i], DependencyControl::SecondOfPair);
        }
    }
}

} // namespace OXA
