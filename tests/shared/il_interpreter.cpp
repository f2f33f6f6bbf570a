/*
 * Runs an IL program one instruction at a time and returns a text log of what it did, so that
 * programs can be compared by their logs. The constructors lay all functions out in one array, a
 * null entry after each, and then pair up blocks, arms and jumps. Step offers each instruction to
 * control flow first, then to memory, and then to arithmetic. Registers and memory share one map,
 * and inputs that nobody has written get numbers derived from the seed. Along the way, results
 * that may differ by rounding or by values never written are noted, so a caller knows from where
 * exact comparison ends.
 */
#include "shared/il_interpreter.h"

#include "il/il_state.h"
#include "il/nesting.h"
#include "il/opcode_table.h"
#include "ir/constants.h"
#include "native/packing.h"

#include <algorithm>
#include <bit>
#include <cfenv>
#include <cmath>
#include <cstdio>
#include <gtest/gtest.h>

namespace OXA::TestTools {
namespace {

using Op = ILOpcode;

// 1048576 steps. Run reports a failure at this count, so that an endless loop ends the test and
// does not hang it.
constexpr uint32_t kMostSteps = 1u << 20;

uint32_t Mix(uint32_t hash, uint32_t value)
{
    // The order of calls matters: mixing in 1 and then 2 gives another hash than 2 and then 1,
    // which keeps number, element and channel apart.
    hash = (hash ^ value) * 0x9E3779B1;
    // The shift binds tighter than the xor. Multiplication carries changes upwards only, so the
    // high bits are brought down again for the next round.
    return hash ^ hash >> 15;
}

// Few enough to meet each other in comparisons, and exact in all that tests compute with them.
uint32_t SmallNumber(uint32_t hash)
{
    // The remainder runs from 0 to 14, which gives -3.5 to 3.5 in steps of 0.5: 7 becomes 0 and 9
    // becomes 1.
    return std::bit_cast<uint32_t>((static_cast<float>(Mix(hash, 1) % 15) - 7) * 0.5f);
}

// Untyped data counts as float here, so its modifiers touch the sign bit only.
bool IsFloat(ILData data) { return data == ILData::Float || data == ILData::Untyped; }

// The absolute value is taken before the negation, so both together give a number that is not
// positive. Floats change by their sign bit alone, which works for zeros and NaNs too.
uint32_t ApplyModifiers(const SShaderSourceRegisterToken& token, ILData data, uint32_t value)
{
    constexpr uint32_t kSign = 0x80000000;
    if (Is64Bit(data)) // see Read
        return value;
    if (IsFloat(data)) {
        value = token.absolute ? value & ~kSign : value;
        return token.negate ? value ^ kSign : value;
    }
    // Short integers are moved to the top and back to extend their sign: 0x80 as Int8 becomes
    // 0x80000000 and then 0xFFFFFF80, which is -128.
    const uint32_t unused = data == ILData::Int8 ? 24 : data == ILData::Int16 ? 16 : 0;
    value = static_cast<uint32_t>(static_cast<int32_t>(value << unused) >> unused);
    // The least number has no positive counterpart in its width. The flag carries this to callers,
    // who clear the flags before they read and test them afterwards.
    if (value << unused == kSign &&
        (token.absolute || token.negate)) // compilers may compute with the true result
        std::feraiseexcept(FE_OVERFLOW);
    // Unsigned subtraction wraps around by definition, where negating a signed least number would
    // be undefined.
    value = token.absolute && (value & kSign) ? 0 - value : value;
    return token.negate ? 0 - value : value;
}

// Does for a joined pair of channels what ApplyModifiers does for one, in the same order. Integers
// need the whole 64 bits, as the negation carries from the lower half into the upper one.
uint64_t ApplyWideModifiers(const SShaderSourceRegisterToken& token, ILData data, uint64_t value)
{
    constexpr uint64_t kSign = uint64_t{1} << 63;
    if (data == ILData::Double) {
        value = token.absolute ? value & ~kSign : value;
        return token.negate ? value ^ kSign : value;
    }
    value = token.absolute && (value & kSign) ? 0 - value : value;
    return token.negate ? 0 - value : value;
}

// Makes the text that stands for a place in the log. Dword 16 of UAV 1 reads "u1[0,16]"; kinds
// without a letter of their own add their number, as in "k2/7".
std::string Name(const ILInterpreter::Register& reg)
{
    char name[64];
    const char* kind = reg.kind == ILRegister::Output ? "o" : reg.kind == ILRegister::UAV ? "u" : "k";
    std::snprintf(name, sizeof(name), "%s%u", kind, reg.number);
    std::string text = reg.kind == ILRegister::Output || reg.kind == ILRegister::UAV
                           ? name
                           : name + ("/" + std::to_string(static_cast<uint32_t>(reg.kind)));
    // Left out when both are zero, so plain registers have short names.
    if (reg.element || reg.access)
        text += "[" + std::to_string(reg.element) + "," + std::to_string(reg.access) + "]";
    return text;
}

} // namespace

// Only a filled first list of functions makes the function lists count; otherwise the main program
// is all there is. The program must outlive the interpreter, which keeps a pointer to its pushed
// constants.
ILInterpreter::ILInterpreter(SShaderILState& program) : pushed_(&program.pushedConstants)
{
    if (!program.functions[0] || program.functions[0]->Size() == 0) {
        Append(program.mainProgram.Get());
    } else {
        for (const auto& list : program.functions)
            for (uint32_t f = 0; list && f < list->Size(); ++f)
                Append(list->GetFunction(f)->GetInstructions());
    }
    // Needs the complete code, since calls may lead to functions appended later.
    FindPlaces();
}

ILInterpreter::ILInterpreter(CShaderInstructionList& program)
{
    Append(&program);
    FindPlaces();
}

// Adds a list behind those already there. Indices into code_ then hold for all functions together,
// and the null entry at the end stops a function from running into the next one.
void ILInterpreter::Append(CShaderInstructionList* program)
{
    if (!program || !Ok(program->Unpack()))
        return Fail(nullptr, "a function without a program");
    for (uint32_t i = 0; i < program->GetInstructionCount(); ++i) {
        const CShaderInstruction* il = program->GetInstruction(i);
        if (!il)
            return Fail(nullptr, "an empty slot in the program");
        if (const Op opcode = il->GetHeader().opcode;
            opcode == Op::Label || opcode == Op::Kind5FunctionLabel || opcode == Op::InterfaceBodyLabel) {
            // The null must come before the label is recorded. The label then leads to its own
            // instruction, which does nothing when it is run.
            code_.push_back(nullptr); // of the function before
            labels_[{opcode, il->GetLabel()}] = static_cast<uint32_t>(code_.size());
        }
        if (il->GetHeader().opcode == Op::JumpTarget)
            labels_[{Op::JumpTarget, il->GetLabel()}] = static_cast<uint32_t>(code_.size());
        code_.push_back(il);
    }
    code_.push_back(nullptr);
}

// Walks the code once with a stack of open blocks. An opener gets the index of its end and of its
// else, an end gets its opener, and a break or continue gets the block it refers to. With an if at
// 3, its else at 5 and its end at 8, place 3 holds next 5 and end 8, place 5 holds end 8, and
// place 8 holds next 3.
void ILInterpreter::FindPlaces()
{
    places_.resize(code_.size());
    std::vector<uint32_t> open;
    // Searches from the inside out. UINT32_MAX stands for no match and is turned into a failure
    // below.
    const auto innermost = [&](auto&& accepts) {
        for (auto opener = open.rbegin(); opener != open.rend(); ++opener)
            if (accepts(code_[*opener]->GetHeader().opcode))
                return *opener;
        return UINT32_MAX;
    };
    for (uint32_t i = 0; i < code_.size(); ++i) {
        // A null entry ends a function, so blocks cannot reach from one function into another.
        if (!code_[i]) {
            if (!open.empty())
                return Fail(code_[open.back()], "is not closed");
            continue;
        }
        const Op opcode = code_[i]->GetHeader().opcode;
        const int32_t nesting = NestingOf(opcode).All();
        const bool startsArm = opcode == Op::Case || opcode == Op::Default;
        const bool belongsToOpener = nesting < 0 || opcode == Op::Else || startsArm;
        // The emptiness must be tested first, as everything below takes the last open block for
        // granted.
        if (belongsToOpener &&
            (open.empty() || (startsArm && code_[open.back()]->GetHeader().opcode != Op::Switch)))
            return Fail(code_[i], "has nothing to close");
        if (nesting > 0)
            open.push_back(i);
        // Zero in next means that there is no else. That is unambiguous, because an else has an
        // opener before it and cannot be at index 0.
        if (opcode == Op::Else)
            places_[open.back()].next = i;
        if (startsArm) {
            std::vector<uint32_t>& arms = places_[open.back()].cases;
            // Two defaults are the same, and so are two cases with equal bits. Refusing them
            // leaves a switch at most one arm for a value.
            const auto isSame = [&](uint32_t label) {
                return code_[label]->GetHeader().opcode == opcode &&
                       (opcode == Op::Default || code_[label]->GetSourceImmediateValue(0, 0) ==
                                                     code_[i]->GetSourceImmediateValue(0, 0));
            };
            if (std::ranges::any_of(arms, isSame))
                return Fail(code_[i], "has a label like it");
            arms.push_back(i);
        }
        // A break leaves a switch or a loop, whichever is nearer.
        if (opcode == Op::Break || opcode == Op::BreakConditional || opcode == Op::BreakCompareFloat)
            places_[i].next = innermost([](Op o) { return o == Op::Switch || NestingOf(o).Loops(); });
        // Switches are passed over here: a continue within a switch belongs to the loop around it.
        if (opcode == Op::Continue || opcode == Op::ContinueConditional)
            places_[i].next = innermost([](Op o) { return NestingOf(o).Loops() != 0; });
        if (places_[i].next == UINT32_MAX)
            return Fail(code_[i], "is outside of any loop");
        const Op target = opcode == Op::Jump || opcode == Op::JumpConditional   ? Op::JumpTarget
                          : opcode == Op::Call || opcode == Op::CallConditional ? Op::Label
                                                                                : Op::None;
        // Checked before the run, so StepFlow can look up jump targets without a test. Calls of
        // the Kind5 sort are not covered and are checked when they are made.
        if (target != Op::None && !labels_.contains({target, code_[i]->GetLabel()}))
            return Fail(code_[i], "leads nowhere");
        if (nesting < 0) {
            Place& opener = places_[open.back()];
            opener.end = i;
            // The else needs the end as well, since the first arm arrives at it and must skip the
            // second.
            if (opener.next)
                places_[opener.next].end = i;
            places_[i].next = open.back();
            open.pop_back();
        }
    }
}

// A failure while the code was laid out has already ended the program, so no step is made then.
// The outputs are logged however the program ended, after a discard too.
std::string ILInterpreter::Run()
{
    for (uint32_t step = 0; !ended_; ++step) {
        if (step == kMostSteps)
            Fail(nullptr, "the program does not end");
        else
            Step();
    }
    LogOutputs();
    return log_;
}

void ILInterpreter::Step()
{
    // A null entry is the end of a function: with a caller waiting, the run goes on behind the
    // call, and without one the program is over.
    const CShaderInstruction* il = code_[at_];
    if (!il) {
        // A function that ends without a return returns, and so does the main program.
        if (calls_.empty()) {
            ended_ = true;
        } else {
            at_ = calls_.back();
            calls_.pop_back();
        }
        return;
    }
    // Moved on before the instruction runs, so a jump can simply overwrite at_. StepFlow finds its
    // own index as at_ - 1, and Call saves at_ as the place to return to.
    const uint32_t here = at_++;
    // These belong to one instruction. Reading fills them in, even from const methods, so they
    // must be cleared before anything is read.
    missingRead_ = 0;
    dependsOnMissing_ = goesByChannel_ = false;
    // The first one that knows the instruction ends the chain; a branch is never offered to
    // StepMemory.
    const bool isOperation = !StepFlow(*il) && !StepMemory(*il);
    if (isOperation)
        StepOperation(*il);
    // An operation may read values never written, as that only marks its result as missing, too. A
    // way, an address or a predicate that depends on them cannot be followed any further, so it is
    // noted at once.
    if (dependsOnMissing_ || (missingRead_ != 0 && !isOperation))
        NoteInexact(here);
    if (!ended_ && at_ >= code_.size())
        Fail(code_[here], "leaves the program");
}

// Looks at the first channel only, with its modifiers applied. Every test but Zero passes for
// numbers that are not zero.
bool ILInterpreter::Passes(const CShaderInstruction& il) const
{
    const SShaderOpcodeToken& header = il.GetHeader();
    const bool isZero = ReadChannel(il, 0, 0) == 0;
    return isZero == (header.test == ILTest::Zero);
}

bool ILInterpreter::Compares(const CShaderInstruction& il)
{
    // The flags stay set until somebody clears them, so an overflow of an earlier instruction
    // would count for this one.
    std::feclearexcept(FE_OVERFLOW);
    const bool holds = ILCompare(il.GetHeader().comparison, GetOpcodeSourceDataType(il.GetHeader(), 0),
                                 ReadChannel(il, 0, 0), ReadChannel(il, 1, 0));
    if (std::fetestexcept(FE_OVERFLOW)) // of the least number
        NoteRounding();
    return holds;
}

bool ILInterpreter::CountsOn(const CShaderInstruction& loop) const
{
    // The counter is the lowest written channel: mask 4 gives channel 2. The added 8 keeps an
    // empty mask within the register, at channel 3.
    const uint32_t channel = std::countr_zero(uint32_t{loop.GetDestinationRegister(0).writeMask} | 8);
    return static_cast<int32_t>(Load(LocateDestination(loop, 0))[channel]) <
           static_cast<int32_t>(ReadChannel(loop, 1, 0));
}

// Saves where to go on and moves to the label. The depth is limited, so that endless recursion
// fails early. An unknown label fails here as well.
void ILInterpreter::Call(ILOpcode label, uint32_t number)
{
    const auto target = labels_.find({label, number});
    if (target == labels_.end() || calls_.size() > 1000)
        return Fail(code_[at_ - 1], "calls nothing");
    calls_.push_back(at_);
    Jump(target->second);
}

// Handles what decides the next instruction, and returns false for all else. Most of it only moves
// at_ by means of the indices from FindPlaces.
bool ILInterpreter::StepFlow(const CShaderInstruction& il)
{
    const uint32_t here = at_ - 1;
    const Place& place = places_[here];
    // Every channel gets the first channel of the source added; Write then keeps to the mask.
    const auto count = [&](uint32_t source, const Vector& from) {
        Vector value;
        for (uint32_t c = 0; c < kChannelCount; ++c)
            value[c] = from[c] + ReadChannel(il, source, 0);
        Write(il, 0, value, false);
    };
    // Moves to the null entry that closes the function and leaves it to the next step to return
    // from there. Returns and functions that just end thus share one way.
    const auto returnIf = [&](bool returns) {
        if (returns)
            at_ =
                static_cast<uint32_t>(std::find(code_.begin() + here, code_.end(), nullptr) - code_.begin());
    };
    switch (il.GetHeader().opcode) {
    case Op::If:
    case Op::IfCompareFloat:
    case Op::IfCompareInt:
    case Op::IfCompareUInt:
        // The target is one past the else. The else itself would jump to the end of the block, and
        // the second arm would never run.
        if (!(il.GetHeader().opcode == Op::If ? Passes(il) : Compares(il)))
            Jump((place.next ? place.next : place.end) + 1);
        return true;
    case Op::Else:
        Jump(place.end + 1);
        return true;
    case Op::Switch:
        // Each jump overwrites the one before: past the end first, then to a default, then to a
        // matching case. So a case wins over a default, wherever the two stand.
        Jump(place.end + 1);
        for (uint32_t label : place.cases)
            if (code_[label]->GetHeader().opcode == Op::Default)
                Jump(label + 1);
        for (uint32_t label : place.cases)
            if (code_[label]->GetHeader().opcode == Op::Case &&
                ReadChannel(*code_[label], 0, 0) == ReadChannel(il, 0, 0))
                Jump(label + 1);
        return true;
    // Nothing to do when the run arrives here. As labels of arms are among them, an arm without a
    // break falls through into the next.
    case Op::EndIf:
    case Op::EndSwitch:
    case Op::Case:
    case Op::Default:
    case Op::Loop:
    case Op::RepeatLoop:
    case Op::Label:
    case Op::Kind5FunctionLabel:
    case Op::InterfaceBodyLabel:
    case Op::JumpTarget:
        return true;
    case Op::Jump:
    case Op::JumpConditional:
        if (il.GetHeader().opcode == Op::Jump || Passes(il))
            Jump(labels_.at({Op::JumpTarget, il.GetLabel()}));
        return true;
    case Op::WhileLoop:
        if (!Passes(il))
            Jump(place.end + 1);
        return true;
    // Source 0 sets the counter, source 1 is the bound and source 2 the step. The test comes
    // before the first pass, so 0 up to 0 runs no pass at all.
    case Op::CountedLoop:
        count(0, {});
        if (!CountsOn(il))
            Jump(place.end + 1);
        return true;
    // The opener has no test, so it can be skipped.
    case Op::EndLoop:
        Jump(place.next + 1);
        return true;
    // Goes to the opener itself and not past it, for its test has to run again.
    case Op::EndWhileLoop:
        Jump(place.next);
        return true;
    case Op::EndRepeatLoop: // ends when the test is passed
        if (!Passes(il))
            Jump(place.next + 1);
        return true;
    // Steps and tests the counter with the operands of the opener. It goes back to the instruction
    // behind that, as the opener would set the counter to its start again. From 0 to 3 by 1, the
    // body sees 0, 1 and 2.
    case Op::EndCountedLoop: {
        const CShaderInstruction& loop = *code_[place.next];
        Vector value = Load(LocateDestination(loop, 0));
        for (uint32_t& channel : value)
            channel += ReadChannel(loop, 2, 0);
        Write(loop, 0, value, false);
        if (CountsOn(loop))
            Jump(place.next + 1);
        return true;
    }
    // The end belongs to the block that was left, so it is skipped: the end of a loop would start
    // another pass.
    case Op::Break:
    case Op::BreakConditional:
    case Op::BreakCompareFloat:
        if (il.GetHeader().opcode == Op::Break ||
            (il.GetHeader().opcode == Op::BreakConditional ? Passes(il) : Compares(il)))
            Jump(places_[place.next].end + 1);
        return true;
    // Goes to the end of the loop and not past it, where the counter is stepped or the test is
    // made.
    case Op::Continue:
    case Op::ContinueConditional:
        if (il.GetHeader().opcode == Op::Continue || Passes(il))
            Jump(places_[place.next].end);
        return true;
    case Op::Call:
        Call(Op::Label, il.GetLabel());
        return true;
    case Op::CallConditional:
        if (Passes(il))
            Call(Op::Label, il.GetLabel());
        return true;
    case Op::Kind5FunctionCall:
        Call(Op::Kind5FunctionLabel, il.GetLabel());
        return true;
    case Op::Return:
    case Op::Kind5FunctionReturn:
    case Op::InterfaceBodyReturn:
        returnIf(true);
        return true;
    case Op::ReturnConditional:
    case Op::InterfaceBodyReturnConditional:
        returnIf(Passes(il));
        return true;
    // Ends everything, even from within a called function.
    case Op::EndProgram:
        ended_ = true;
        return true;
    case Op::DiscardCompareFloat:
    case Op::DiscardCompareInt:
    case Op::DiscardCompareUInt:
    case Op::Discard:
        if (il.GetHeader().opcode == Op::Discard ? Passes(il) : Compares(il)) {
            log_ += "discard\n";
            ended_ = !hasMissing; // chips may go on for the thread, whose way must be known then, too
        }
        return true;
    // Compares channel by channel as floats. One channel that holds is enough for a discard.
    case Op::DiscardPerChannel:
        for (uint32_t c = 0; c < kChannelCount && !ended_; ++c)
            if (ILCompare(il.GetHeader().comparison, ILData::Float, ReadChannel(il, 0, c),
                          ReadChannel(il, 1, c))) {
                log_ += "discard\n";
                ended_ = !hasMissing;
            }
        return true;
    // Logs the outputs as they are now, before later instructions overwrite them for the next
    // vertex.
    case Op::EmitVertex:
    case Op::EmitVertexStream:
        LogOutputs();
        log_ += "vertex\n";
        return true;
    case Op::CutPrimitive:
    case Op::CutPrimitiveStream:
        log_ += "cut\n";
        return true;
    default:
        return false;
    }
}

// --- Registers and memory

uint32_t ILInterpreter::ReadAddress(const SShaderSourceRegisterToken& token, int32_t offset) const
{
    Register reg{token.kind, token.number};
    // Elements of an array of temporaries are stored from 1 on, as 0 means the plain register.
    // Other kinds have no such shift.
    if (token.hasIndirectOffset)
        reg.element = (token.kind == ILRegister::Temporary) + static_cast<uint32_t>(offset);
    // Set apart from missingRead_: a missing address makes the place unknown and not just the
    // value.
    dependsOnMissing_ |= (MissingIn(reg) >> token.Selector(0) & 1) != 0;
    const uint32_t index = Load(reg)[token.Selector(0)];
    // With short integers, only the low bits of a narrow address count: 0x10005 with 16 bits is 5.
    return !hasShortIntegers                        ? index
           : token.precision == ILPrecision::Bits16 ? index & 0xFFFF
           : token.precision == ILPrecision::Bits8  ? index & 0xFF
                                                    : index;
}

// Arrays and plain registers of one number have nothing to do with each other.
ILInterpreter::Register ILInterpreter::Locate(const CShaderInstruction& il, uint32_t source) const
{
    // Turns an operand into a key for the register map. Index and access are each a register, a
    // fixed offset or the sum of both. What they mean depends on the kind, as the switch below
    // shows.
    const SShaderSourceRegisterToken& token = il.GetSourceRegister(source);
    Register reg{token.kind, token.number};
    uint32_t index = 0;
    if (token.hasIndirect)
        index = ReadAddress(il.GetSourceIndirectRegister(source), il.GetSourceIndirectRegisterOffset(source));
    if (token.hasIndirectOffset)
        index += static_cast<uint32_t>(il.GetSourceIndirectOffset(source));
    uint32_t access = 0;
    if (token.hasAccess)
        access = ReadAddress(il.GetSourceAccessRegister(source), il.GetSourceAccessRegisterOffset(source));
    if (token.hasAccessOffset)
        access += static_cast<uint32_t>(il.GetSourceAccessOffset(source));
    switch (token.kind) {
    case ILRegister::Temporary:
        // Element 3 of array 2 becomes number 2 with element 4.
        reg.element = token.hasIndirect || token.hasIndirectOffset ? 1 + index : 0;
        break;
    case ILRegister::ConstantBuffer:
        // The index is the row and the access chooses the buffer. Load uses the same form for
        // pushed constants, so both find the same numbers.
        reg.element = index;
        reg.number += access;
        break;
    default:
        reg.number += index;
        reg.access = access;
    }
    return reg;
}

// Must give temporaries the same keys as Locate does, or else a value written to an array would
// not be found again.
ILInterpreter::Register ILInterpreter::LocateDestination(const CShaderInstruction& il,
                                                         uint32_t destination) const
{
    const SShaderDestinationRegisterToken& token = il.GetDestinationRegister(destination);
    uint32_t index = 0;
    if (token.hasIndirect)
        index = ReadAddress(il.GetDestinationIndirectRegister(destination),
                            il.GetDestinationIndirectRegisterOffset(destination));
    if (token.hasIndirectOffset)
        index += static_cast<uint32_t>(il.GetDestinationIndirectOffset(destination));
    if (token.kind == ILRegister::Temporary)
        return {token.kind, token.number, token.hasIndirect || token.hasIndirectOffset ? 1 + index : 0};
    return {token.kind, token.number + index};
}

// Depends on nothing but the seed and the place. Two programs that read the same input under the
// same seed get the same number, in whatever order they read.
uint32_t ILInterpreter::NumberFor(const Register& reg, uint32_t channel) const
{
    uint32_t hash = Mix(seed, static_cast<uint32_t>(reg.kind));
    for (uint32_t part : {reg.number, reg.element, reg.access, channel})
        hash = Mix(hash, part);
    return SmallNumber(hash);
}

ILInterpreter::Vector ILInterpreter::Load(const Register& reg) const
{
    // What was written or set beforehand goes before any derived number.
    if (const auto found = registers.find(reg); found != registers.end())
        return found->second;
    Vector value = {};
    // Temporaries, outputs and predicates start as zeros, as they are no inputs. Everything else
    // holds derived numbers.
    if (reg.kind != ILRegister::Temporary && reg.kind != ILRegister::Output &&
        reg.kind != ILRegister::Predicate)
        for (uint32_t c = 0; c < kChannelCount; ++c)
            value[c] = NumberFor(reg, c);
    // A pushed constant is a copy from a constant buffer. Loading it from there gives a program
    // that reads the push and one that reads the buffer the same value.
    if (reg.kind == ILRegister::Constant && pushed_) {
        const SPushedRegister pushed = pushed_->Registers().Get(reg.number);
        for (uint32_t c = 0; c < kChannelCount; ++c)
            if (const SBufferComponent& from = pushed.source[c]; pushed.run[c] != 0)
                value[c] = Load({ILRegister::ConstantBuffer, from.buffer, from.row})[from.component];
    }
    return value;
}

uint32_t ILInterpreter::ReadUnmodified(const CShaderInstruction& il, uint32_t source, uint32_t channel) const
{
    const SShaderSourceRegisterToken& token = il.GetSourceRegister(source);
    // An immediate with a single value gives it to all channels; otherwise the channel is taken
    // without a swizzle.
    if (token.kind == ILRegister::Immediate)
        return il.GetSourceImmediateValue(source, token.number == 1 ? 0 : channel);
    const Register reg = Locate(il, source);
    // The bit is that of the channel asked for, not of the one the swizzle selects, so that it
    // fits the channel of the result.
    missingRead_ |= (MissingIn(reg) >> token.Selector(channel) & 1) << channel;
    return Load(reg)[token.Selector(channel)];
}

uint32_t ILInterpreter::ReadChannel(const CShaderInstruction& il, uint32_t source, uint32_t channel) const
{
    return ApplyModifiers(il.GetSourceRegister(source), GetOpcodeSourceDataType(il.GetHeader(), source),
                          ReadUnmodified(il, source, channel));
}

// Returns a mask with a bit for each channel that has no known value. A temporary that nobody has
// written lacks all four, other kinds lack none unless recorded.
uint32_t ILInterpreter::MissingIn(const Register& reg) const
{
    if (!hasMissing)
        return 0;
    if (const auto found = missing_.find(reg); found != missing_.end())
        return found->second;
    return reg.kind == ILRegister::Temporary && !registers.contains(reg) ? 0xF : 0;
}

// Passes missing channels on from the sources to the result. If y alone was missing in an
// operation by channel that writes x and y to a new temporary, x becomes known and 0b1110 remains.
void ILInterpreter::NoteMissing(const CShaderInstruction& il, uint32_t destination, const Register& reg)
{
    // Where channels mix, as in a dot product, one missing channel spoils the whole result.
    const uint32_t read = goesByChannel_ || missingRead_ == 0 ? missingRead_ : 0xF;
    uint32_t missing = MissingIn(reg);
    for (uint32_t c = 0; c < kChannelCount; ++c)
        if (il.GetDestinationRegister(destination).Writes(c) && Runs(il, c))
            missing = (missing & ~(1 << c)) | (read & 1 << c);
    missing_[reg] = missing;
}

ILInterpreter::Vector ILInterpreter::Read(const CShaderInstruction& il, uint32_t source) const
{
    Vector value;
    for (uint32_t c = 0; c < kChannelCount; ++c)
        value[c] = ReadChannel(il, source, c);
    const SShaderSourceRegisterToken& token = il.GetSourceRegister(source);
    const ILData data = GetOpcodeSourceDataType(il.GetHeader(), source);
    // Halves are joined before modifiers apply. Negating 1 must give ones in all 64 bits, while
    // negating each half would leave the upper one zero. ReadChannel has left such values as they
    // are.
    if (Is64Bit(InfoOf(il.GetHeader()).data.ReadAs(source)))
        for (const uint32_t c : {0, 2}) {
            const uint64_t number = ApplyWideModifiers(token, data, value[c] | uint64_t{value[c + 1]} << 32);
            value[c] = static_cast<uint32_t>(number);
            value[c + 1] = static_cast<uint32_t>(number >> 32);
        }
    return value;
}

// Tells whether the predicate lets this channel through; without a predicate all run. It also
// notes a predicate that was never written, since then nobody knows what was skipped.
bool ILInterpreter::Runs(const CShaderInstruction& il, uint32_t channel) const
{
    if (!il.GetHeader().hasPredicate)
        return true;
    const SShaderSourceRegisterToken& predicate = il.GetPredicateRegister();
    dependsOnMissing_ |=
        (MissingIn({predicate.kind, predicate.number}) >> predicate.Selector(channel) & 1) != 0;
    return (Load({predicate.kind, predicate.number})[predicate.Selector(channel)] != 0) != predicate.negate;
}

namespace {

// Floats that kernels don't round to 16 bits, and small ones not to zero.
bool IsHalf(uint32_t value)
{
    // The least normal number with 16 bits. 0x1p-15 would survive the conversion, but is refused
    // because it is below this. NaNs are refused by both comparisons.
    constexpr float kSmallestHalf = 0x1p-14f;
    const auto number = std::bit_cast<float>(value);
    return HalfToFloat(FloatBitsToHalf(value)) == value &&
           (number == 0 || std::fabs(number) >= kSmallestHalf);
}

// Whether a number stays what it is with 16 bits. Those of an integer may or may not have a sign.
bool IsKept(uint32_t value, ILData data, bool hasSign)
{
    // Up to 0x7FFF both readings of 16 bits agree. 0x8000 is refused either way, while 0xFFFF8000,
    // which is -32768, passes with a sign.
    const bool isShort = value <= 0x7FFF || (hasSign && value >= 0xFFFF8000);
    return data == ILData::Float ? IsHalf(value) : isShort || (!IsInteger(data) && IsHalf(value));
}

// Whether the source is the short integer in a register, for a result of 32 bits.
bool IsShortInteger(const CShaderInstruction& il, uint32_t source)
{
    bool isWhole = il.GetSourceRegister(source).kind == ILRegister::Temporary;
    for (uint32_t d = 0; d < il.GetNumDestinations(); ++d)
        isWhole &= il.GetDestinationRegister(d).precision != ILPrecision::Bits16;
    const ILData read = InfoOf(il.GetHeader()).data.ReadAs(source);
    return isWhole && (read == ILData::Int || read == ILData::UInt);
}

// The upper half of the register is ignored: 0xFFFE becomes -2 as Int and 65534 as UInt.
uint32_t ExtendShort(const CShaderInstruction& il, uint32_t source, uint32_t value)
{
    const bool hasSign = InfoOf(il.GetHeader()).data.ReadAs(source) == ILData::Int;
    return hasSign ? static_cast<uint32_t>(static_cast<int16_t>(value)) : value & 0xFFFF;
}

} // namespace

// Reads a source as a kernel with short registers would see it. Sources of full precision are read
// as usual. For 16 bits, either the integer is extended or numbers that would not survive are
// noted.
ILInterpreter::Vector ILInterpreter::ReadNumbers(const CShaderInstruction& il, uint32_t source)
{
    Vector value = Read(il, source);
    if (il.GetSourceRegister(source).precision != ILPrecision::Bits16)
        return value;
    if (hasShortIntegers && IsShortInteger(il, source)) {
        // Modifiers apply after the extension and with 32 bits, so -32768 can be negated to 32768.
        for (uint32_t c = 0; c < kChannelCount; ++c)
            value[c] = ApplyModifiers(il.GetSourceRegister(source), ILData::Int,
                                      ExtendShort(il, source, ReadUnmodified(il, source, c)));
        return value;
    }
    // Modifiers come last: -1 has lost its sign before it becomes positive.
    const ILOperandData& operands = InfoOf(il.GetHeader()).data;
    const ILData data = IsInteger(operands.ReadAs(source)) ? operands.ReadAs(source) : operands[source];
    for (uint32_t c = 0; c < kChannelCount; ++c)
        if (!IsKept(ReadUnmodified(il, source, c), data, hasSignedShorts) ||
            !IsKept(value[c], data, hasSignedShorts))
            NoteRounding();
    return value;
}

void ILInterpreter::Write(const CShaderInstruction& il, uint32_t destination, const Vector& value,
                          bool isFloat, bool isWide)
{
    WriteTo(LocateDestination(il, destination), il, destination, value, isFloat, isWide);
}

// Writes the channels that are in the mask and pass the predicate. The place is given, so that a
// caller with several results can find all places before it changes a register.
void ILInterpreter::WriteTo(const Register& reg, const CShaderInstruction& il, uint32_t destination,
                            const Vector& value, bool isFloat, bool isWide)
{
    const SShaderDestinationRegisterToken& token = il.GetDestinationRegister(destination);
    if (token.kind == ILRegister::Null || token.kind == ILRegister::None)
        return;
    // Must come before the register is stored: MissingIn takes a temporary outside of the map as
    // missing, and storing it would make its unwritten channels look known.
    if (hasMissing)
        NoteMissing(il, destination, reg);
    // Starts from the old value, which the channels that are not written keep.
    Vector written = Load(reg);
    for (uint32_t c = 0; c < kChannelCount; ++c) {
        if (!token.Writes(c) || !Runs(il, c))
            continue;
        written[c] = value[c];
        const auto number = std::bit_cast<float>(value[c]);
        // The comparison fails for NaN, which thus becomes 0, and so does -0. Wide results are
        // clamped in Compute, as a half of a double is no float.
        if (token.saturate && !isWide)
            written[c] = std::bit_cast<uint32_t>(number > 0 ? std::fmin(number, 1.0f) : 0.0f);
        // 0x80000000 becomes 0, so programs that differ only in the sign of a zero have the same
        // log.
        if (isFloat && !keepsSignOfZero && number == 0)
            written[c] = 0;
        // The value is stored in full; that it would change with 16 bits is only noted.
        if (token.precision == ILPrecision::Bits16 &&
            !IsKept(written[c], InfoOf(il.GetHeader()).data.result, hasSignedShorts))
            NoteRounding();
    }
    registers[reg] = written;
}

// Raw buffers have byte addresses, structured ones an index and a byte within the structure.
ILInterpreter::Register ILInterpreter::MemoryAt(const CShaderInstruction& il, ILRegister kind,
                                                uint32_t number, uint32_t& byte) const
{
    const Op opcode = il.GetHeader().opcode;
    const bool isStructured = opcode == Op::LoadStructured || opcode == Op::StoreStructured;
    // The byte goes back to the caller, who adds 4 for each channel and sets the access of the
    // place himself.
    byte = ReadChannel(il, isStructured ? 1 : 0, 0);
    return {kind, number, isStructured ? ReadChannel(il, 0, 0) : 0};
}

// Packs a texel into one element, 8 bits for each coordinate and the sample on top. (5, 2) becomes
// 0x205, and with sample 1 it is 0x1000205. Coordinates must stay below 256, or different texels
// share a place. How many count is taken from coordinates.
ILInterpreter::Register ILInterpreter::TexelAt(const CShaderInstruction& il, ILRegister kind,
                                               uint32_t number) const
{
    const Op opcode = il.GetHeader().opcode;
    const bool hasSample = opcode == Op::LoadUavMultisample || opcode == Op::StoreUavMultisample ||
                           opcode == Op::StoreUavTypedExtended ||
                           (opcode >= Op::AtomicMultisampleAnd && opcode <= Op::AtomicMultisampleExchange);
    const auto count = coordinates.find(number);
    uint32_t element = hasSample ? ReadChannel(il, GetOpcodeNumSources(il.GetHeader()) - 1, 0) << 24 : 0;
    for (uint32_t c = 0; count != coordinates.end() && c < count->second; ++c)
        element |= ReadChannel(il, 0, c) << 8 * c;
    return {kind, number, element};
}

// In a buffer or a texture, or the counter beside it.
ILInterpreter::Register ILInterpreter::ChangedPlace(const CShaderInstruction& il,
                                                    const Register& buffer) const
{
    // An operation without sources has no address, so it can only mean the counter.
    if (GetOpcodeNumSources(il.GetHeader()) == 0)
        return CounterOf(buffer.number);
    if (buffer.kind == ILRegister::UAV && coordinates.contains(buffer.number))
        return TexelAt(il, buffer.kind, buffer.number);
    Register place = buffer;
    const bool isStructured = structured.contains({buffer.kind, buffer.number});
    // Structured buffers take index and byte from the first two channels of source 0, raw ones
    // just a byte. This gives the same keys as loads and stores, which must find the changed
    // value.
    place.element = isStructured ? ReadChannel(il, 0, 0) : 0;
    place.access = ReadChannel(il, 0, isStructured);
    return place;
}

// Changes one dword and logs it. The first opcode of an operation has no result; in the others
// destination 0 takes the result and the memory comes after it. The fourth gets an address in
// source 1, which moves the operands by one.
void ILInterpreter::StepAtomic(const CShaderInstruction& il, const ILAtomicOperation& operation)
{
    const bool returns = il.GetHeader().opcode != operation.opcodes[0],
               isPointed = il.GetHeader().opcode == operation.opcodes[3];
    const Register buffer = isPointed ? DwordAt(ReadChannel(il, 1, 0)) : LocateDestination(il, returns);
    const Register place = isPointed ? buffer : ChangedPlace(il, buffer);
    // The predicate of the first written channel decides for the whole operation. The extra bit
    // gives 4 for an empty mask, which the remainder turns into channel 0.
    const uint32_t first = std::countr_zero(il.GetDestinationRegister(0).writeMask | 1u << kChannelCount);
    if (!Runs(il, first % kChannelCount))
        return;
    Vector values = Load(place);
    const auto value = [&](uint32_t source) {
        // Operations with fewer operands get zeros for the rest.
        return source < GetOpcodeNumSources(il.GetHeader()) ? ReadChannel(il, source, 0) : 0;
    };
    // The new value is computed from the old one before it is exchanged, so old holds what was
    // there.
    const uint32_t old =
        std::exchange(values[0], operation.run(values[0], value(1 + isPointed), value(2 + isPointed)));
    registers[place] = values;
    Log(Name(place), values, 1);
    if (returns) {
        const uint32_t result = operation.returnsNew ? values[0] : old;
        Write(il, 0, {result, result, result, result}, false);
    }
}

// Addresses name the memory in their upper half. Lanes find themselves only.
ILInterpreter::Register ILInterpreter::DwordAt(uint32_t address)
{
    // The kind is in the top 8 bits, the number in the next 8 and the byte in the lower 16,
    // rounded down to a dword: 0x16 becomes 0x14. Raw buffers have the same keys, so both ways
    // reach the same memory.
    return {static_cast<ILRegister>(address >> 24), address >> 16 & 0xFF, 0, (address & 0xFFFF) / 4 * 4};
}

bool ILInterpreter::StepPointer(const CShaderInstruction& il)
{
    const Op opcode = il.GetHeader().opcode;
    // Gives the size of an element, or 0 if the opcode is none of the three, which makes the
    // conditions below fail.
    const auto elementBytes = [opcode](Op byte, Op word, Op element) {
        return opcode == byte ? 1u : opcode == word ? 2u : opcode == element ? 4u : 0u;
    };
    if (opcode == Op::AddressOf) {
        const Register memory = Locate(il, 0);
        // The lower half stays zero, so programs can add byte offsets to it. DwordAt takes the sum
        // apart again.
        Write(il, 0, {static_cast<uint32_t>(memory.kind) << 24 | memory.number << 16}, false);
        return true;
    }
    if (opcode == Op::Printf) {
        printed.push_back(ReadNumbers(il, 1)[0]);
        Write(il, 0, {}, false);
        return true;
    }
    if (opcode == Op::LaneRead || opcode == Op::LaneReadRelative) {
        Write(il, 0, Read(il, 0), false);
        return true;
    }
    if (const uint32_t bytes = elementBytes(Op::LoadByte, Op::LoadWord, Op::LoadElement)) {
        Vector value;
        for (uint32_t c = 0; c < kChannelCount; ++c) {
            const uint32_t byte = ReadChannel(il, 0, 0) + bytes * il.GetSourceRegister(1).Selector(c);
            // Shifts the element down and cuts off the rest. A word at byte 6 is in the dword at
            // 4, shifted by 16 and masked with 0xFFFF.
            value[c] = Load(DwordAt(byte))[0] >> 8 * (byte % 4) & ~0u >> (32 - 8 * bytes);
        }
        Write(il, 0, value, false);
        return true;
    }
    if (const uint32_t bytes = elementBytes(Op::StoreByte, Op::StoreWord, Op::StoreElement)) {
        for (uint32_t c = 0; c < kChannelCount; ++c) {
            if (!il.GetDestinationRegister(0).Writes(c) || !Runs(il, c))
                continue;
            const uint32_t byte = ReadChannel(il, 0, 0) + bytes * c;
            // Covers the bytes to replace: 0xFF0000 for one byte at offset 6. The dword is loaded
            // anew for each channel, so neighbouring bytes from the same store add up.
            const uint32_t mask = ~0u >> (32 - 8 * bytes) << 8 * (byte % 4);
            const Register place = DwordAt(byte);
            registers[place] = {(Load(place)[0] & ~mask) | (ReadChannel(il, 1, c) << 8 * (byte % 4) & mask)};
        }
        return true;
    }
    return false;
}

// Handles memory and textures, and returns false for what StepOperation has to compute. Atomics
// and pointers come first, each with a table or method of its own.
bool ILInterpreter::StepMemory(const CShaderInstruction& il)
{
    const SShaderOpcodeToken& header = il.GetHeader();
    if (const ILAtomicOperation* atomic = FindILAtomicOperation(header.opcode)) {
        StepAtomic(il, *atomic);
        return true;
    }
    if (StepPointer(il))
        return true;
    uint32_t byte = 0;
    switch (header.opcode) {
    case Op::LoadRaw:
    case Op::LoadStructured: {
        const uint32_t buffer = header.opcode == Op::LoadRaw ? 1 : 2;
        const Register place = Locate(il, buffer);
        Register word = MemoryAt(il, place.kind, place.number, byte);
        Vector value;
        for (uint32_t c = 0; c < kChannelCount; ++c) {
            // The swizzle of the buffer chooses dwords: selector 2 reads 8 bytes further on. Each
            // dword is a place of its own, with its value in the first channel.
            word.access = byte + 4 * il.GetSourceRegister(buffer).Selector(c);
            value[c] = Load(word)[0];
        }
        Write(il, 0, value, false);
        return true;
    }
    case Op::StoreRaw:
    case Op::StoreStructured: {
        const Register place = LocateDestination(il, 0);
        Register word = MemoryAt(il, place.kind, place.number, byte);
        const uint32_t data = header.opcode == Op::StoreRaw ? 1 : 2;
        for (uint32_t c = 0; c < kChannelCount; ++c) {
            if (!il.GetDestinationRegister(0).Writes(c) || !Runs(il, c))
                continue;
            word.access = byte + 4 * c;
            // Logged dword by dword, so the order of stores shows in the log.
            registers[word] = {ReadChannel(il, data, c)};
            Log(Name(word), registers[word], 1);
        }
        return true;
    }
    case Op::LoadUavTyped:
    case Op::LoadUavMultisample: {
        const Register place = Locate(il, 1);
        const Vector texel = Load(TexelAt(il, place.kind, place.number));
        Vector value;
        for (uint32_t c = 0; c < kChannelCount; ++c)
            value[c] = texel[il.GetSourceRegister(1).Selector(c)];
        Write(il, 0, value, false);
        return true;
    }
    case Op::StoreUavTyped:
    case Op::StoreUavTypedExtended:
    case Op::StoreUavMultisample: {
        const Register place = LocateDestination(il, 0);
        const Register texel = TexelAt(il, place.kind, place.number);
        // A texel is written as a whole, so the predicate of the first channel speaks for all of
        // it.
        if (Runs(il, 0)) {
            registers[texel] = Read(il, 1);
            Log(Name(texel), registers[texel]);
        }
        return true;
    }
    case Op::LoadIndexedTemporary:
    case Op::StoreIndexedTemporary: {
        const bool isLoad = header.opcode == Op::LoadIndexedTemporary;
        const uint32_t number = isLoad ? il.GetSourceRegister(1).number : il.GetDestinationRegister(0).number;
        Vector value = isLoad ? Vector{} : Read(il, 1);
        for (uint32_t c = 0; c < kChannelCount; ++c) {
            // The address counts bytes and may start within a register. Byte 20 is dword 5, the
            // second channel of stored element 2; the channel after next but one, dword 8, is the
            // first of element 3.
            const uint32_t word = ReadChannel(il, 0, 0) / 4 + c;
            const Register element{ILRegister::Temporary, number, 1 + word / 4};
            // Takes the missing channels of the whole element; any of them makes Step note this
            // load.
            missingRead_ |= isLoad ? MissingIn(element) : 0;
            if (isLoad)
                value[c] = Load(element)[word % 4];
            else if (il.GetDestinationRegister(0).Writes(c) && Runs(il, c))
                registers.try_emplace(element).first->second[word % 4] = value[c];
        }
        if (isLoad)
            Write(il, 0, value, false);
        return true;
    }
    // There is just one thread here, so there is nothing to wait for.
    case Op::Synchronise:
    case Op::OrderedAccessBegin:
        return true;
    default:
        break;
    }

    // Textures answer with something that depends on how they are asked.
    const ILOperandPlaces& places = InfoOf(header).places;
    // Zero means no resource: this is no memory access, and StepOperation gets it.
    if (!places.resource && !places.moreResources)
        return false;
    const uint32_t resource = places.resource ? places.resource : std::countr_zero(places.moreResources);
    // The answer depends on opcode, offsets, coordinates and bindings. Programs that ask in the
    // same way get the same texel, and a change to any of these most likely shows.
    uint32_t hash = Mix(seed, static_cast<uint32_t>(header.opcode));
    if (il.GetSourceRegister(0).hasAddressOffsets)
        for (const int32_t offset :
             {il.GetSourceAddressOffsetU(), il.GetSourceAddressOffsetV(), il.GetSourceAddressOffsetW()})
            hash = Mix(hash, static_cast<uint32_t>(offset));
    std::vector<Vector> sources;
    for (uint32_t s = 0; s < GetOpcodeNumSources(header); ++s) {
        // Resources and samplers count by the number of their register, as their contents are no
        // operands.
        const bool isBinding = s == resource || (places.sampler && s == places.sampler);
        sources.push_back(isBinding ? Vector{Locate(il, s).number} : ReadNumbers(il, s));
        for (uint32_t channel : sources.back())
            hash = Mix(hash, channel);
    }
    Vector texel;
    for (uint32_t c = 0; c < kChannelCount; ++c)
        texel[c] = SmallNumber(Mix(hash, c));
    if (texture) {
        // The flags are cleared after the sources were read, so only what the callback computes is
        // tested.
        std::feclearexcept(FE_ALL_EXCEPT);
        texel = texture(il, sources);
        if (std::fetestexcept(FE_INEXACT | FE_INVALID | FE_DIVBYZERO | FE_OVERFLOW))
            NoteRounding(); // of a projected place
    }
    Vector value;
    // The swizzle of the resource applies to the answer, after the texel is made.
    for (uint32_t c = 0; c < kChannelCount; ++c)
        value[c] = texel[il.GetSourceRegister(resource).Selector(c)];
    Write(il, 0, value, true);
    return true;
}

// Computes two results, one for each half of a register. Wide sources give the pairs xy and zw,
// narrow ones their first two channels.
void ILInterpreter::Compute(const CShaderInstruction& il, const ILWideOperation& operation,
                            const std::vector<Vector>& sources)
{
    const SShaderDestinationRegisterToken& destination = il.GetDestinationRegister(0);
    uint64_t results[2];
    for (const uint32_t number : {0, 1}) {
        uint64_t numbers[3] = {};
        for (uint32_t s = 0; s < sources.size(); ++s) {
            const bool isWide = Is64Bit(InfoOf(il.GetHeader()).data.ReadAs(s));
            const uint32_t* value = &sources[s][isWide ? 2 * number : number];
            numbers[s] = isWide ? value[0] | uint64_t{value[1]} << 32 : value[0];
        }
        results[number] = operation.run(numbers, il.GetHeader().comparison);
        // Done here on the joined number, since WriteTo leaves wide results alone. NaN becomes 0.
        if (destination.saturate && operation.gives == ILData::Double) {
            const auto result = std::bit_cast<double>(results[number]);
            results[number] = std::bit_cast<uint64_t>(result > 0 ? std::fmin(result, 1.0) : 0.0);
        }
    }
    Vector value = {};
    const bool isWide = Is64Bit(operation.gives);
    for (uint32_t c = 0, written = 0; c < kChannelCount; ++c) {
        // Wide results fill two channels each. Narrow ones go to the written channels in order:
        // with mask xz, x gets the first and z the second.
        value[c] = static_cast<uint32_t>(isWide ? results[c / 2] >> 32 * (c % 2) : results[written != 0]);
        written += destination.Writes(c);
    }
    Write(il, 0, value, operation.gives == ILData::Float, isWide);
}

// Keeps the first place only, as all later values may depend on it. Null entries are not counted:
// index 7 with one null before it is instruction 6.
void ILInterpreter::NoteInexact(uint32_t at)
{
    if (!inexact)
        inexact = at - std::count(code_.begin(), code_.begin() + at, nullptr);
}

void ILInterpreter::StepOperation(const CShaderInstruction& il)
{
    const SShaderOpcodeToken& header = il.GetHeader();
    // Cleared before the sources are read, because modifiers may raise an overflow as well.
    std::feclearexcept(FE_ALL_EXCEPT);
    std::vector<Vector> sources;
    for (uint32_t s = 0; s < GetOpcodeNumSources(header); ++s)
        sources.push_back(ReadNumbers(il, s));

    // Precise operations round as they stand, but the smallest numbers may count as zeros.
    const bool mayRound =
        header.precise && (header.opcode == Op::AddFloat || header.opcode == Op::MultiplyFloat ||
                           header.opcode == Op::MultiplyAddFloat);
    const auto noteRounding = [this, mayRound] {
        if (std::fetestexcept((mayRound ? FE_UNDERFLOW : FE_INEXACT) | FE_INVALID | FE_DIVBYZERO |
                              FE_OVERFLOW))
            NoteRounding();
    };
    const bool isDerivative =
        (header.opcode >= Op::DerivativeX && header.opcode <= Op::DerivativeY) ||
        (header.opcode >= Op::DerivativeXCoarse && header.opcode <= Op::DerivativeYFine);
    // Without a callback a derivative is looked up like any other operation.
    if (isDerivative && derivative) {
        const Vector value = derivative(header.opcode, sources[0]);
        noteRounding();
        if (missingRead_ != 0) // which the neighbours read, too
            NoteRounding();
        return Write(il, 0, value, true);
    }
    // These see whole sources at once. goesByChannel_ stays false, so a missing channel anywhere
    // marks every written one.
    if (const ILVectorOperation* operation = FindILVectorOperation(header.opcode)) {
        const Vector value = operation->run(sources);
        noteRounding();
        return Write(il, 0, value, true);
    }
    if (const ILWideOperation* operation = FindILWideOperation(header.opcode)) {
        Compute(il, *operation, sources);
        return noteRounding();
    }
    const ILOperation* operation = FindILOperation(header.opcode);
    if (!operation)
        return Fail(&il, "has no meaning yet");
    // Runs the operation once for each channel, with room for two results. All are computed before
    // the first is written, so a destination may be one of the sources.
    Vector values[2] = {};
    for (uint32_t c = 0; c < kChannelCount; ++c) {
        ILLane lane{.comparison = header.comparison, .test = header.test};
        for (uint32_t s = 0; s < sources.size(); ++s)
            lane.s[s] = sources[s][c];
        uint32_t results[2] = {};
        operation->run(lane, results);
        values[0][c] = results[0];
        values[1][c] = results[1];
    }
    noteRounding();
    // Moves and selections count as floats, too. Otherwise -0 could pass through them unchanged
    // while arithmetic writes it as 0.
    const bool isFloat = operation->isFloat || header.opcode == Op::Move || header.opcode == Op::MoveFloat ||
                         header.opcode == Op::CompareSelectFloat || header.opcode == Op::CompareSelectUInt ||
                         header.opcode == Op::ConditionalMove || header.opcode == Op::SwapConditional;
    // Set for operations by channel only, and before WriteTo, which asks for it in NoteMissing.
    goesByChannel_ = true;
    // The first result may replace what chooses the place of the second.
    const Register places[] = {LocateDestination(il, 0), LocateDestination(il, 1)};
    for (uint32_t d = 0; d < GetOpcodeNumDestinations(header); ++d)
        WriteTo(places[d], il, d, values[d], isFloat, false);
}

// --- What the program did

void ILInterpreter::Log(const std::string& what, const Vector& value, uint32_t mask)
{
    // Writes the name and then the channels in the mask as hexadecimal bits, so even numbers that
    // print alike stay distinct.
    log_ += what;
    for (uint32_t c = 0; c < kChannelCount; ++c) {
        char text[12];
        std::snprintf(text, sizeof(text), " %08X", value[c]);
        if (mask >> c & 1)
            log_ += text;
    }
    log_ += "\n";
}

void ILInterpreter::LogOutputs()
{
    // Loading adds nothing to the map, so an output appears only if it was written or set
    // beforehand.
    for (const auto& [reg, value] : registers)
        if (reg.kind == ILRegister::Output || reg.kind == ILRegister::PatchOutput ||
            reg.kind == ILRegister::StencilReference)
            Log(Name(reg), value);
}

// Reports to the running test and ends the program. It does not throw, so callers must return by
// themselves. Without an instruction the opcode is given as 0.
void ILInterpreter::Fail(const CShaderInstruction* il, const char* why)
{
    ADD_FAILURE() << "IL program: " << (il ? static_cast<uint32_t>(il->GetHeader().opcode) : 0) << " " << why;
    ended_ = true;
}

// Gives the log to compare two programs by; both need the same seed to see the same inputs. Signs
// of zeros are dropped, and this must be set before the run.
std::string Behaviour(SShaderILState& program, uint32_t seed)
{
    ILInterpreter interpreter(program);
    interpreter.seed = seed;
    interpreter.keepsSignOfZero = false;
    return interpreter.Run();
}

} // namespace OXA::TestTools
