// Statements of random programs that hold others, and those that leave them.
#include "frontend/random_bytecode.h"

#include "frontend/interface_methods.h"

#include <algorithm>
#include <tuple>
#include <utility>

namespace OXA::TestTools {

using enum OperandType;

// Statement adds its tokens while it draws, so the program stands complete when this returns, and
// the steps are run later in the same order. Before each step GoingOn drops the lanes that an
// earlier one has made break, continue or return; otherwise they would run statements that the
// program skips for them.
LaneStep RandomBytecode::Block(uint32_t depth, uint32_t statements)
{
    std::vector<LaneStep> steps;
    for (uint32_t i = 0; i < statements; ++i) {
        steps.push_back(Statement(depth));
        // At depth 0 there is no loop or switch to leave, so a jump there returns and all that
        // follows is idle. Hence one in 200 there, against one in 16 further in.
        if (Below(depth == 0 ? 200 : 16) == 0) // so that nobody comes to what follows
            steps.push_back(Jump());
    }
    return [steps](LanesState& state, LaneMask lanes) {
        for (const LaneStep& step : steps)
            if (const LaneMask left = state.GoingOn(lanes))
                step(state, left);
    };
}

// Adds the tokens of one statement and answers the step that does the same to the lanes. The
// choices are tried from the top, so each share is one of what the earlier choices left over.
LaneStep RandomBytecode::Statement(uint32_t depth)
{
    random_.Begin();
    // Taken before the statements inside get theirs. A branch with number 5 may hold 6 and 7:
    // leaving out 5 removes all three, and the next statement is still 8.
    const uint32_t number = setup_.firstStatement + statements_++;
    const size_t start = program_->Words().size();
    const bool calledBefore = callsMethods_, countedBefore = usesCounters_;
    // Kinds from 18 on hold statements or call functions. At depth 3 the draw ends at 18 if
    // functions may be called and at 17 otherwise, and kind 18 becomes a call there, which ends
    // the nesting.
    const uint32_t kind = Below(depth < kDepth ? 24 : MayCall() ? 19 : 18);
    const bool hasNeighbours = HasNeighbours(depth);
    LaneStep step;
    const bool isShared = isInFunction_ && setup_.sharedFunctions; // by all parts
    if (setup_.ownStatement && !isShared && Below(setup_.ownShare) == 0)
        step = setup_.ownStatement(*this, *program_);
    else if (hasNeighbours && Below(isInFunction_ ? 3 : 8) == 0)
        step = Below(3) == 0 ? Derivative() : Sample(true);
    else if (Below(isInFunction_ ? 3 : 8) == 0)
        step = Below(3) ? KeepValue() : ComputeUnsure();
    else if (!isInFunction_ && MayCall() && Below(10) == 0)
        step = CallTwice(depth);
    else if (kind < 5)
        step = Below(12) == 0                  ? Division()
               : Below(8) == 0                 ? MathOperation()
               : Below(4) != 0                 ? FloatOperation()
               : HasDoubles() && Below(2) == 0 ? DoubleOperation()
                                               : HalfOperation();
    else if (kind < 9)
        step = Below(5) == 0    ? PairOperation()
               : Below(6) == 0  ? DotProduct()
               : Below(8) == 0  ? ShortOperation()
               : Below(12) == 0 ? InsertBits()
               : Below(12) == 0 ? Swap()
                                : IntegerOperation();
    else if (kind < 11)
        step = Comparison();
    else if (kind == 11)
        step = Choice();
    else if (kind == 12)
        step = Below(4) == 0 ? ConvertHalves() : Conversion();
    else if (kind == 13)
        step = Below(4) == 0                    ? LoadTexel()
               : Below(6) == 0                  ? AskTexture()
               : hasNeighbours && Below(2) == 0 ? Derivative()
                                                : Sample(hasNeighbours);
    else if (kind == 14)
        step = Below(2) ? Array() : ReadBuffer();
    else if (kind == 15)
        step = setup_.hasMemory ? Memory(depth) : Array();
    else if (kind == 16)
        step = isShared ? Array() : Output(); // each part has its own
    else if (kind == 17)
        step = Leave(depth);
    else if (kind < 21)
        step = !MayCall() || (depth != kDepth && Below(2) == 0) ? If(depth + 1)
               : isInFunction_                                  ? Call(depth)
                                                                : CallTwice(depth);
    else if (kind == 21)
        step = Switch(depth + 1);
    else
        step = Loop(depth + 1);
    if (kind >= 13 && kind < 16) // accesses to textures and memory
        random_.Keep();
    if (!leftOut_.contains(number))
        return step;
    // The statement is drawn and written in full first, and only then taken back, so that the
    // draws and numbers behind it stay as they were. The two flags go back as well, since the
    // tokens they tell of are cut off.
    callsMethods_ = calledBefore;
    usesCounters_ = countedBefore;
    program_->Words().resize(start);
    return [](LanesState&, LaneMask) {};
}

LaneStep RandomBytecode::LoadNumber(uint32_t reg, uint32_t mask)
{
    const uint32_t number = Below(8);
    program_->Add(Opcode::Mov, {Masked(Temp, reg, mask), Immediate(number)});
    return Store(reg, mask, [=](const LaneState&) { return Dwords{number, number, number, number}; });
}

// The arms of a branch, of which one computes what is constant in the other.
std::pair<LaneStep, LaneStep> RandomBytecode::ComputeOrLoad()
{
    // Both arms write the same component of the same register, so that what follows reads one
    // value from either arm. This adds the Else itself; the caller adds the If before and the
    // EndIf behind.
    const uint32_t reg = kFirstInteger + Below(kNumbers), mask = 1u << Below(4);
    const Source a = Integer(), b = Integer();
    program_->Add(Opcode::Xor, {Masked(Temp, reg, mask), a.token, b.token}).Add(Opcode::Else);
    return {Store(reg, mask,
                  [=](const LaneState& lane) {
                      Dwords values = a.read(lane);
                      const Dwords others = b.read(lane);
                      for (uint32_t c = 0; c < 4; ++c)
                          values[c] ^= others[c];
                      return values;
                  }),
            LoadNumber(reg, mask)};
}

// Depth is that of the arms, so the statements around the branch are at depth - 1. If the
// condition is the same for all lanes, togetherDepth_ moves to the arms: statements there may look
// at neighbours, and MustStay keeps lanes from leaving on their own.
LaneStep RandomBytecode::If(uint32_t depth)
{
    std::function<bool(const LaneState&)> isMet;
    uint32_t test = 0;
    const bool staysTogether = HasNeighbours(depth - 1) && Below(3) == 0;
    const uint32_t togetherDepth = togetherDepth_;
    const TokenList condition = Condition(isMet, test, staysTogether);
    if (staysTogether)
        togetherDepth_ = depth;
    program_->Add(Opcode::If, {condition}, {.controls = test});
    const auto branch = [&] {
        if (Below(8) == 0) {
            // Kept in a variable, because Jump adds tokens too and C++ doesn't tell which argument
            // of Behind is computed first. The Mov has to stand before the jump.
            const LaneStep load = LoadNumber(kFirstInteger + Below(kNumbers), 1u << Below(4));
            return Behind(load, Jump());
        }
        const LaneStep block = Block(depth, 1 + Below(3));
        return Below(6) == 0 ? Behind(block, Jump()) : block;
    };
    LaneStep taken = [](LanesState&, LaneMask) {}, other = taken;
    const size_t start = program_->Words().size();
    const bool bothCompute = Below(4) == 0; // the same at first
    if (bothCompute)
        taken = Below(3) == 0 ? IntegerOperation() : FloatOperation();
    // A copy of the tokens of the first operation, which is put behind the Else again, while both
    // arms share its step. If the arms don't begin alike, this is empty and the step does nothing,
    // so the code below serves both cases.
    const TokenList same(program_->Words().begin() + start, program_->Words().end());
    const LaneStep first = taken;
    if (!bothCompute && Below(5) == 0) {
        std::tie(taken, other) = ComputeOrLoad();
    } else {
        taken = Behind(first, branch());
        if (bothCompute || Below(2) == 0) {
            program_->Add(Opcode::Else);
            program_->Words().insert(program_->Words().end(), same.begin(), same.end());
            other = Behind(first, branch());
        }
    }
    program_->Add(Opcode::EndIf);
    togetherDepth_ = togetherDepth;
    return [=](LanesState& state, LaneMask lanes) {
        LaneMask met = 0;
        // All lanes are tested before an arm runs, as the first arm may change the registers that
        // the condition reads. A lane that leaves in the first arm isn't in the second either,
        // since that takes the lanes that didn't meet the condition.
        ForEachLane(lanes, [&](uint32_t i) { met |= LaneMask{isMet(state.lanes[i])} << i; });
        taken(state, met);
        other(state, lanes & ~met);
    };
}

LaneStep RandomBytecode::Switch(uint32_t depth)
{
    constexpr uint32_t kDefault = 4;
    struct Arm
    {
        uint32_t label;
        LaneStep body;
        bool breaks; // or the next one follows
    };
    const uint32_t reg = kFirstInteger + Below(kNumbers), channel = Below(4), cases = 2 + Below(2);
    const bool wasInSwitch = std::exchange(isInSwitch_, true);
    // Default stands before the case of this number, or behind the last one if both are equal.
    // With 2 cases the draw gives 0 to 3, and 3 means that there is no default: lanes without a
    // case then skip the switch.
    const uint32_t defaultPlace = Below(2 * cases);
    // Labels may lie far apart, wrap around or cross the sign. For the selectors 0 to 3 each pair
    // of these numbers gives four different labels, so a selector without a case can't hit the
    // label of another.
    constexpr uint32_t kSteps[] = {1, 1, 2, 5, 0x40000000, ~0u}, kFirstLabels[] = {0, 0, 1, ~1u, 0x7FFFFFFE};
    const uint32_t distance = kSteps[Below(std::size(kSteps))],
                   firstLabel = kFirstLabels[Below(std::size(kFirstLabels))];
    // The selector is the lowest two bits of the register, scaled just as the labels are. With
    // distance 5 and first label 1, selector 2 becomes 11, which is also the label of case 2. The
    // step can therefore compare the plain selector.
    program_->Add(Opcode::And, {Masked(Temp, kScratch, 4), Selected(Temp, reg, channel), Immediate(3)});
    if (distance != 1 || firstLabel != 0)
        program_->Add(Opcode::UMad, {Masked(Temp, kScratch, 4), Selected(Temp, kScratch, 2),
                                     Immediate(distance), Immediate(firstLabel)});
    program_->Add(Opcode::Switch, {Selected(Temp, kScratch, 2)});
    std::vector<Arm> arms;
    for (uint32_t i = 0; i <= cases; ++i) {
        // An empty arm falls into the next one, and so does one in four of the others. If a jump
        // ends the arm, it still counts as breaking: in a switch MustStay is false, so Jump does
        // write an instruction and nobody comes to the next arm.
        const auto add = [&](uint32_t label) {
            const bool isEmpty = Below(6) == 0;
            arms.push_back({label,
                            isEmpty ? LaneStep([](LanesState&, LaneMask) {}) : Block(depth, 1 + Below(2)),
                            !isEmpty && Below(4) != 0});
            if (arms.back().breaks && Below(6) == 0)
                arms.back().body = Behind(arms.back().body, Jump());
            else if (arms.back().breaks)
                program_->Add(Opcode::Break);
        };
        if (i == defaultPlace) {
            program_->Add(Opcode::Default);
            add(kDefault);
        }
        if (i < cases) {
            program_->Add(Opcode::Case, {Immediate(i * distance + firstLabel)});
            add(i);
        }
    }
    if (!arms.back().breaks)
        program_->Add(Opcode::Break);
    program_->Add(Opcode::EndSwitch);
    isInSwitch_ = wasInSwitch;
    return [=](LanesState& state, LaneMask lanes) {
        // A break in an arm ends at this switch, so the lanes broken before are set aside and put
        // back at the end. Lanes that continue or return stay marked, since they leave more than
        // the switch.
        const LaneMask outer = std::exchange(state.broken, 0);
        std::array<LaneMask, kDefault + 1> chosen{};
        ForEachLane(lanes, [&](uint32_t i) {
            const uint32_t label = state.lanes[i].temps[reg][channel] & 3;
            // With 2 cases, selectors 2 and 3 both go to entry 4, the default. If no arm has that
            // label, these lanes run nothing.
            chosen[label < cases ? label : kDefault] |= 1u << i;
        });
        LaneMask active = 0;
        for (const Arm& arm : arms) {
            // Lanes that fall out of the arm before join those that chose this one, without those
            // that have left meanwhile.
            active = state.GoingOn(active | chosen[arm.label]);
            arm.body(state, active);
            if (arm.breaks)
                active = 0;
        }
        state.broken = outer;
    };
}

// Component x of the counter register holds the rounds begun or done, component y the limit: 1 to
// 3 for all lanes, or 0 to 3 from a register of each. The limit is copied before the loop, so the
// body may change that register.
LaneStep RandomBytecode::Loop(uint32_t depth)
{
    const uint32_t counter = Counter(loops_++), reg = kFirstInteger + Below(kNumbers), channel = Below(4);
    const bool wasInSwitch = std::exchange(isInSwitch_, false), isFixed = Below(2) == 0;
    const uint32_t rounds = 1 + Below(3);
    const TokenList number = Selected(Temp, counter, 0), limit = Selected(Temp, counter, 1);
    program_->Add(Opcode::Mov, {Masked(Temp, counter, 1), Immediate(0)});
    if (isFixed)
        program_->Add(Opcode::Mov, {Masked(Temp, counter, 2), Immediate(rounds)});
    else
        program_->Add(Opcode::And, {Masked(Temp, counter, 2), Selected(Temp, reg, channel), Immediate(3)});
    const auto test = [&] {
        program_->Add(Opcode::UGe, {Masked(Temp, kScratch, 1), number, limit});
        program_->Add(Opcode::BreakC, {Selected(Temp, kScratch, 0)}, {.controls = kIfNotZero});
    };
    const auto count = [&] { program_->Add(Opcode::IAdd, {Masked(Temp, counter, 1), number, Immediate(1)}); };
    // Four of six forms test and count in front, so with limit 2 the body sees 1 and 2. If the
    // count is last, it sees 0 and 1. If the test is last, the body runs once even with limit 0.
    const uint32_t form = Below(6);
    const bool testsLast = form == 0, countsLast = form == 1;
    // A continue would skip a count or test behind the body, and the loop might not end.
    const bool mayContinue = std::exchange(mayContinue_, !testsLast && !countsLast);
    program_->Add(Opcode::Loop);
    if (!testsLast)
        test();
    if (!countsLast)
        count();
    const uint32_t togetherDepth = togetherDepth_;
    // With a fixed number of rounds all lanes stay together as long as nobody leaves early, which
    // MustStay sees to once togetherDepth_ is that of the body. Statements there may then wait for
    // other lanes or look at neighbours.
    if (isFixed && (MayWait(depth - 1) || (HasNeighbours(depth - 1) && Below(2))))
        togetherDepth_ = depth;
    const LaneStep body = Block(depth, 1 + Below(4));
    togetherDepth_ = togetherDepth;
    if (countsLast)
        count();
    if (testsLast)
        test();
    program_->Add(Opcode::EndLoop);
    isInSwitch_ = wasInSwitch;
    mayContinue_ = mayContinue;
    --loops_;
    return [=](LanesState& state, LaneMask lanes) {
        const LaneMask broken = state.broken, continued = state.continued;
        state.broken = 0;
        const auto counterOf = [&](uint32_t i) -> Dwords& { return state.lanes[i].temps[counter]; };
        ForEachLane(lanes, [&](uint32_t i) {
            counterOf(i)[0] = 0;
            counterOf(i)[1] = isFixed ? rounds : state.lanes[i].temps[reg][channel] & 3;
        });
        const auto leave = [&] {
            ForEachLane(state.GoingOn(lanes), [&](uint32_t i) {
                state.broken |= LaneMask{counterOf(i)[0] >= counterOf(i)[1]} << i;
            });
        };
        const auto step = [&] { ForEachLane(state.GoingOn(lanes), [&](uint32_t i) { ++counterOf(i)[0]; }); };
        for (;;) {
            // A continue lasts for one round only. Lanes that broke or returned stay out.
            state.continued = 0;
            if (!testsLast)
                leave();
            if (!countsLast)
                step();
            const LaneMask left = state.GoingOn(lanes);
            if (left == 0)
                break;
            body(state, left);
            if (countsLast)
                step();
            if (testsLast)
                leave();
        }
        // Breaks of this loop end here, and the marks of the loop or switch around it come back.
        // Lanes that returned stay marked.
        state.broken = broken;
        state.continued = continued;
    };
}

// For all lanes that come to the end of a block.
LaneStep RandomBytecode::Jump()
{
    const bool isInLoop = loops_ % kDepth != 0;
    if (MustStay())
        return [](LanesState&, LaneMask) {};
    // Among lanes that have to stay together, only a switch gets this far, and leaving it is all
    // that is allowed: kind 1 becomes a break.
    const uint32_t kind = togetherDepth_ != firstDepth_ ? 1 : Below(3);
    LaneMask LanesState::*left = &LanesState::returned;
    if (isInLoop && mayContinue_ && kind == 0) {
        program_->Add(Opcode::Continue);
        left = &LanesState::continued;
    } else if ((isInLoop || isInSwitch_) && kind < 2) {
        program_->Add(Opcode::Break);
        left = &LanesState::broken;
    } else {
        program_->Add(Opcode::Ret);
        // AreTogether is false from now on, so that what follows neither waits for lanes that may
        // be gone nor asks neighbours.
        mayBeAlone_ = true;
    }
    // Behind hands on lanes that may have left in the step before. Without GoingOn, a lane that
    // broke out of a loop would be marked as returned too, and wouldn't run what follows the loop.
    return [=](LanesState& state, LaneMask lanes) { state.*left |= state.GoingOn(lanes); };
}

// Out of a loop, a round, the program or the picture.
LaneStep RandomBytecode::Leave(uint32_t depth)
{
    std::function<bool(const LaneState&)> isMet;
    uint32_t test = 0;
    const TokenList condition = Condition(isMet, test);
    LaneMask LanesState::*left = nullptr;
    const uint32_t kind = Below(4);
    const bool isInLoop = loops_ % kDepth != 0;
    // Allowed even where nobody may leave, as discarded lanes run on: GoingOn doesn't look at
    // them.
    if (kind == 0 && setup_.hasQuads) {
        program_->Add(Opcode::Discard, {condition}, {.controls = test});
        left = &LanesState::discarded;
    } else if (MustStay()) {
        return [](LanesState&, LaneMask) {};
    } else if ((isInLoop || isInSwitch_) && (kind < 3 || depth < 2 || togetherDepth_ != firstDepth_)) {
        // Which may leave a switch only
        const bool breaks = !isInLoop || !mayContinue_ || togetherDepth_ != firstDepth_ || kind != 2;
        // Kind 2 continues if the loop tests and counts in front. In a loop that counts last it
        // breaks instead, because a continue would skip the count.
        program_->Add(breaks ? Opcode::BreakC : Opcode::ContinueC, {condition}, {.controls = test});
        left = breaks ? &LanesState::broken : &LanesState::continued;
    } else if (Below(3) == 0) {
        program_->Add(Opcode::RetC, {condition}, {.controls = test});
        left = &LanesState::returned;
        mayBeAlone_ = true;
    } else {
        return [](LanesState&, LaneMask) {};
    }
    return [=](LanesState& state, LaneMask lanes) {
        ForEachLane(lanes, [&](uint32_t i) { state.*left |= LaneMask{isMet(state.lanes[i])} << i; });
    };
}

// These may look at neighbours and wait for others, as the program does. One of an interface stands for any.
uint32_t RandomBytecode::TogetherFunctions(uint32_t seed, const RandomBytecodeSetup& setup)
{
    // The upper 12 bits of the product, which wraps. Two of them choose a bit for each function;
    // with methods one chooses both bits, 0 or 3. Zero lets functions be called at any depth.
    const uint32_t choice = seed * 0x9E3779B9 >> 20;
    if (setup.isRecursive || setup.sharedFunctions)
        return 0;
    return setup.hasMethods ? choice % 2 * 3 : choice % 4;
}

// Functions may find what they left before.
LaneStep RandomBytecode::CallTwice(uint32_t depth)
{
    // The first call has to be written before the second, and arguments of Behind have no fixed
    // order.
    const LaneStep first = Call(depth);
    return Behind(first, Call(depth));
}

// Those that return leave the function only.
LaneStep RandomBytecode::Call(uint32_t depth)
{
    // MayCall() has to hold: without recursion a caller behind the last function would leave none
    // to choose from.
    const uint32_t first = setup_.isRecursive ? 0 : firstCallable_,
                   number = first + Below(kFunctions - first);
    if (!MayCall(number, depth))
        return [](LanesState&, LaneMask) {};
    if (setup_.hasMethods)
        return CallThroughInterface();
    const TokenList label = MakeOperand(Label, 0, {number});
    // Functions are written behind the program, so what this points to is read only when the step
    // runs. The step doesn't own it; the function has to outlive it.
    const LaneStep* const function = functions_[number].get();
    std::function<bool(const LaneState&)> isMet = [](const LaneState&) { return true; };
    uint32_t test = 0;
    const TokenList callsLeft = Selected(Temp, kCallsLeft, 0);
    const uint32_t mostCalls = 1 + Below(3);
    const bool leadsBack = number < firstCallable_;
    if (!isInFunction_)
        program_->Add(Opcode::Mov, {Masked(Temp, kCallsLeft, 1), Immediate(mostCalls)});
    if (leadsBack) {
        // Only calls that lead back use up the count, which nobody restores after a call. Set to
        // 1, it lets the first one happen at 0 and stops the next at -1. The comparison has to be
        // signed for that.
        program_->Add(Opcode::IAdd, {Masked(Temp, kCallsLeft, 1), callsLeft, Immediate(~0u)});
        program_->Add(Opcode::IGe, {Masked(Temp, kScratch, 1), callsLeft, Immediate(0)});
        program_->Add(Opcode::CallC, {Selected(Temp, kScratch, 0), label}, {.controls = kIfNotZero});
        isMet = [](const LaneState& lane) { return static_cast<int32_t>(lane.temps[kCallsLeft][0]) >= 0; };
    } else if (Below(2) == 0)
        program_->Add(Opcode::Call, {label});
    else {
        const TokenList condition = Condition(isMet, test, (togetherFunctions_ >> number & 1) != 0);
        program_->Add(Opcode::CallC, {condition, label}, {.controls = test});
    }
    return [=, isMain = !isInFunction_](LanesState& state, LaneMask lanes) {
        LaneMask called = 0;
        ForEachLane(lanes, [&](uint32_t i) {
            uint32_t& left = state.lanes[i].temps[kCallsLeft][0];
            // Changed before isMet is asked, since a call that leads back tests the new number.
            // The main program sets it anew even for lanes that don't call, as its Mov does.
            left = isMain ? mostCalls : left - leadsBack;
            called |= LaneMask{isMet(state.lanes[i])} << i;
        });
        if (called == 0)
            return;
        const LaneMask returned = state.returned;
        (*function)(state, called);
        // Lanes that returned inside go on behind the call.
        state.returned = returned;
    };
}

// The counter of a loop, which is the same for all lanes there, may choose the interface of the array.
// Methods have one of their own.
LaneStep RandomBytecode::CallThroughInterface()
{
    constexpr uint32_t kInArray = 4, kOfMethods = kTables.size() - 1;
    // Loop takes the number of its register before it raises loops_, so the innermost loop has
    // loops_ - 1. Outside of loops the difference wraps and the register isn't used.
    const uint32_t counter = Counter(loops_ - 1), fixed = isInFunction_ ? kOfMethods : Below(kOfMethods);
    const bool isIndexed = !isInFunction_ && loops_ != 0 && Below(3) != 0;
    callsMethods_ = true;
    if (isIndexed)
        CallMethod(*program_, {Selected(Temp, counter, 0), 0});
    else if (fixed < kInArray)
        CallMethod(*program_, fixed);
    else
        CallMethod(*program_, 0, fixed);
    const std::array<const LaneStep*, 2> functions = {functions_[0].get(), functions_[1].get()};
    return [=](LanesState& state, LaneMask lanes) {
        if (lanes == 0)
            return;
        // Lanes still in a loop have all begun at 0 and counted alike, so the first one speaks for
        // them. The body sees at most 3, the last interface of the array. Without a lane,
        // countr_zero would give 32, past the end of the lanes, hence the return above.
        const uint32_t number = isIndexed ? state.lanes[std::countr_zero(lanes)].temps[counter][0] : fixed;
        const LaneMask returned = state.returned;
        (*functions[std::min(kTables[number], 1u)])(state, lanes);
        state.returned = returned;
    };
}

} // namespace OXA::TestTools
