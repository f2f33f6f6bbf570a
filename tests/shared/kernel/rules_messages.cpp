// What every message has to be, whichever unit takes it. The units themselves refuse what they don't know:
// see message_sheet.h.
#include "shared/kernel/rules.h"

namespace OXA::TestTools {
namespace {

constexpr unsigned kSampler = 2;

unsigned PayloadOf(const Instruction& i) { return *i.descriptor >> 25 & 15; }
unsigned AnswerOf(const Instruction& i) { return *i.descriptor >> 20 & 31; }
bool IsNull(const Destination& destination)
{
    return destination.file == File::Architecture && (destination.reg & 0xF0) == kNullRegister;
}

bool HasGradients(const Instruction& i)
{
    constexpr unsigned kSample = 4, kCompare = 20;
    const unsigned type = *i.descriptor >> 12 & 31, lanes = *i.descriptor >> 17 & 3;
    return i.function == kSampler && lanes != 3 && (type == kSample || type == kCompare);
}
bool AccessesTexels(const Instruction& i, const KernelChip& chip)
{
    constexpr unsigned kRead = 5, kAtomic = 6, kWrite = 13;
    const unsigned type = *i.descriptor >> 14 & (IsNew(chip.family) ? 31 : 15);
    return i.function == (chip.family == Family::A ? 5u : 12u) &&
           (type == kRead || type == kAtomic || type == kWrite);
}

const InstructionRule kRules[] = {
    {"a message has a payload in general registers",
     [](const Instruction& i, const KernelChip&) {
         return i.IsSend() && (i.sources[0].file != File::General || i.sources[0].indirect ||
                               (i.descriptor && PayloadOf(i) == 0));
     }},
    {"payloads and answers end with the last register",
     [](const Instruction& i, const KernelChip&) {
         return i.IsSend() && i.descriptor &&
                (i.sources[0].reg + PayloadOf(i) > 128 ||
                 (AnswerOf(i) != 0 && i.destination->reg + AnswerOf(i) > 128));
     }},
    {"an answer has a place, and only an answer has one",
     [](const Instruction& i, const KernelChip&) {
         return i.IsSend() && i.descriptor && IsNull(*i.destination) != (AnswerOf(i) == 0);
     }},
    {"both parts of a payload lie apart",
     [](const Instruction& i, const KernelChip&) {
         return i.form == Instruction::Form::SplitSend && i.descriptor && i.extendedLength != 0 &&
                i.sources[0].reg < i.sources[1].reg + i.extendedLength &&
                i.sources[1].reg < i.sources[0].reg + PayloadOf(i);
     }},
    {"texels with gradients and those of views go to eight lanes at a time",
     [](const Instruction& i, const KernelChip& chip) {
         return i.IsSend() && i.descriptor && i.executionSize > 8 &&
                (HasGradients(i) || AccessesTexels(i, chip));
     }},
    {"requests of sixteen texels have eleven registers at most",
     [](const Instruction& i, const KernelChip&) {
         return i.IsSend() && i.function == kSampler && i.descriptor && i.executionSize == 16 &&
                PayloadOf(i) > 11;
     }},
};

} // namespace

const std::span<const InstructionRule> kMessageRules = kRules;

} // namespace OXA::TestTools
