/*
 * Cuts a program into instructions, one for each call of Next, which gets their length from the
 * opcode table. Tokens behind the version are consumed through Take, which checks the bounds. Once
 * isBroken_ is set nothing clears it, so reading ends for good.
 */
#include "frontend/d3d9/reader.h"

namespace OXA::Tokens {
namespace {

constexpr uint32_t kIsParameter = 1u << 31;
// What relative addressing always means in the first model, which doesn't write it down: a0.x.
constexpr uint32_t kFirstAddress = kIsParameter | static_cast<uint32_t>(RegisterType::Address) << 28;

} // namespace

Reader::Reader(std::span<const uint32_t> program)
    : program_(program), version_{program.empty() ? 0 : program[0]}, model_(version_.GetModel()),
      isBroken_(model_ == NoModel)
{
    PassComments();
}

std::span<const uint32_t> Reader::Take(size_t count)
{
    // Subtracting avoids an overflow of position_ + count. The first test covers an empty program,
    // where position_ is already 1 and the subtraction would wrap.
    if (position_ > program_.size() || count > program_.size() - position_) {
        isBroken_ = true;
        return {};
    }
    position_ += count;
    return program_.subspan(position_ - count, count);
}

uint32_t Reader::TakeParameter()
{
    const std::span<const uint32_t> token = Take(1);
    if (!token.empty() && token[0] & kIsParameter)
        return token[0];
    isBroken_ = true;
    return 0;
}

void Reader::Read(Parameter& parameter, bool isSource)
{
    parameter.token = TakeParameter();
    if (parameter.IsRelative())
        parameter.address = isSource && model_ == Vs1 ? kFirstAddress : TakeParameter();
}

void Reader::PassComments()
{
    // The length leaves out the comment's own token: a length of 3 takes 4.
    while (!isBroken_ && PeekOpcode() == Opcode::Comment)
        Take(1 + size_t{Bits(Peek(), 16, 15)});
}

bool Reader::Next(Instruction& instruction)
{
    if (isBroken_ || PeekOpcode() == Opcode::End)
        return false;
    instruction = {};
    // Peek gives End behind the last token, so one is left here.
    instruction.token = Take(1)[0];
    instruction.info = FindOpcode(static_cast<Opcode>(instruction.token), model_);
    if (!instruction.info || instruction.token & kIsParameter) {
        isBroken_ = true;
        return false;
    }
    if (instruction.info->destinations)
        Read(instruction.destination, false);
    // A predicate stands between destination and sources.
    if (Bits(instruction.token, 28, 1) && instruction.info->words == 0)
        Read(instruction.predicate, true);
    for (uint32_t i = 0; i < instruction.info->sources; ++i)
        Read(instruction.sources[i], true);
    instruction.words = Take(instruction.info->words);
    PassComments();
    return !isBroken_;
}

} // namespace OXA::Tokens
