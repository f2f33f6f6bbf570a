#include "ilrewrite/value_webs.h"

#include "il/nesting.h"
#include "il/opcode_table.h"
#include "ilrewrite/flow_blocks.h"
#include "ilrewrite/functions.h"
#include "ilrewrite/registers.h"
#include "support/bit_set.h"

#include <utility>

namespace OXA {
namespace {

template <class Token>
bool NamesArray(const CShaderInstruction& il, const Token& token)
{
    return token.hasIndirect || token.hasIndirectOffset || FindArrayAccessedAsMemory(il) == &token.number;
}

} // namespace

uint32_t CValueWebs::Read(uint32_t instruction, uint32_t source, uint32_t component) const
{
    return At(instructions_.Get(instruction).first + kChannelCount * source + component);
}

uint32_t CValueWebs::Written(uint32_t instruction, uint32_t destination, uint32_t component) const
{
    const Operands& operands = instructions_.Get(instruction);
    return At(operands.first + kChannelCount * (operands.sources + destination) + component);
}

void CValueWebs::Join(uint32_t a, uint32_t b)
{
    if (a != 0 && b != 0)
        webs_.Merge(a, b);
}

// Walks the program once and notes what it reads and writes where. Then each function tells which values its
// reads may find. Only what somebody reads belongs together: others may share a register.
class CValueWebs::Builder
{
public:
    explicit Builder(CValueWebs& webs) : webs_(webs.webs_), found_(webs) {}

    ErrorCode Run(SShaderILState& program)
    {
        components_ = kChannelCount * (program.temporaries->GetMaxNumber() + 1);
        NewValue(); // 0: none
        Check(ForEachFunction(program, [this](CShaderILFunction& function) {
            function_ = FunctionOf(function.Kind(), function.Number());
            if (!Ok(status_))
                return status_;
            Begin();
            Check(ForEachInstruction(function, [this](const CShaderInstruction& il) {
                Visit(il);
                return status_;
            }));
            Finish();
            return status_;
        }));
        Check(flow_.Status());
        ShareAccesses();
        Check(now_.Resize(components_));
        Check(writers_.Resize(components_));
        for (function_ = 0; function_ < functions_.Size() && Ok(status_); ++function_)
            FindValues(functions_[function_]);
        while (Ok(status_) && !(waiting_.Empty() && older_.Empty()))
            if (!older_.Empty())
                FollowInputs(older_.PopBack());
            else
                Settle(waiting_.PopBack());
        return status_;
    }

private:
    struct Function
    {
        bool isCalled = false;
        uint32_t entry = 0, end = 0, endOfBlocks = 0;
        uint32_t firstCall = 0, endOfCalls = 0;
        CDynamicBitSet accessed, written; // components, also by those that it calls
    };
    struct Site
    {
        uint32_t callee;
        bool isConditional;
    };
    struct Span
    {
        uint32_t first = 0, end = 0;
    };
    enum class Access : uint8_t
    {
        Read,
        Write,
        PartialWrite, // the rest stays
        Count,        // on from the old value
        Call,
    };
    struct Event
    {
        Access access;
        uint32_t component; // or the call
        uint32_t operand;   // its place among those found
    };
    struct Construct
    {
        ILConstruct kind;
        uint32_t entry, exit;
        uint32_t next;           // of a loop: where each round ends
        bool isComplete = false; // one of its parts runs in any case
    };

    enum class Source : uint8_t
    {
        Written, // or nowhere
        Merged,  // from all inputs
        Caller,  // what a function finds, and with it the value that it leaves
        Callee,  // what a call leaves, or what was there before
    };
    struct Value
    {
        Source source = Source::Written;
        bool isRead = false;   // some read finds it
        bool isPassed = false; // only callers may
        bool isKept = false;   // one of the ways through the function keeps what callers had
        uint32_t inputs = 0;   // the last one
        uint32_t left = 0;     // by the function
        uint32_t asking = 0;   // calls that may find something older
    };
    struct Link
    {
        uint32_t value, next;
    };
    // Where a function begins and ends.
    struct Boundary
    {
        uint32_t found = 0, left = 0;
    };
    struct MergeOf
    {
        uint32_t component, value, next; // of the block
    };
    struct Demand
    {
        uint32_t value;
        bool isRead;
    };
    struct Replaced
    {
        uint32_t component, value;
    };
    struct Step
    {
        uint32_t nextChild, replaced;
    };

    void Check(ErrorCode status) { Merge(status_, status); }

    // --- Blocks
    uint32_t NewBlock(uint32_t from = 0)
    {
        const uint32_t block = flow_.Add();
        flow_.Lead(from, block);
        return block;
    }
    void Enter(uint32_t block)
    {
        Check(spans_.SetAt(at_, {spans_.Get(at_).first, accesses_.Size()}));
        at_ = block;
        Check(spans_.SetAt(at_, {accesses_.Size(), accesses_.Size()}));
    }
    static bool MayStay(const CShaderInstruction& il)
    {
        return GetOpcodeNumSources(il.GetHeader()) != 0 || il.GetHeader().hasPredicate;
    }
    // What follows runs only where the condition lets the channels stay.
    void Leave(const CShaderInstruction& il, uint32_t to)
    {
        flow_.Lead(at_, to);
        Enter(NewBlock(MayStay(il) ? at_ : 0));
    }
    // Shared functions have numbers of their own. So has the main program, which nobody calls: 0.
    uint32_t FunctionOf(ILFunctionKind kind, uint32_t number)
    {
        const bool isCalled = kind != ILFunctionKind::Main && kind != ILFunctionKind::Shared;
        const ILFunctionKind space = isCalled ? ILFunctionKind::Subroutine : kind;
        const uint64_t key = uint64_t{static_cast<uint32_t>(space)} << 32 | number;
        if (!numbers_.Find(key)) {
            Check(numbers_.Insert(key, functions_.Size()));
            Check(functions_.PushBack({}));
        }
        return numbers_.Get(key);
    }
    uint32_t BlockOf(uint32_t label)
    {
        if (!labels_.Find(label))
            Check(labels_.Insert(label, NewBlock()));
        return labels_.Get(label);
    }
    void Begin()
    {
        open_.Clear();
        labels_.Clear();
        Function& function = functions_[function_];
        function.entry = NewBlock();
        function.end = NewBlock();
        function.firstCall = calls_.Size();
        Enter(function.entry);
    }
    void Finish()
    {
        Function& function = functions_[function_];
        flow_.Lead(at_, function.end);
        Enter(0);
        function.endOfBlocks = flow_.Count();
        function.endOfCalls = calls_.Size();
    }

    template <class Matches>
    const Construct* FindOpen(Matches matches) const
    {
        for (uint32_t i = open_.Size(); i-- > 0;)
            if (matches(open_[i].kind))
                return &open_[i];
        return nullptr;
    }

    void Steer(const CShaderInstruction& il)
    {
        using Op = ILOpcode;
        const Op opcode = il.GetHeader().opcode;
        const ILNesting nesting = NestingOf(opcode);
        if (nesting.closes != ILConstruct::None || nesting.opens != ILConstruct::None) {
            if (opcode == Op::Else)
                BeginElse();
            else if (nesting.closes != ILConstruct::None)
                Close(opcode);
            else
                Open(nesting.opens);
        } else if (IsArmLabel(opcode) && !open_.Empty()) {
            const uint32_t arm = NewBlock(at_);
            flow_.Lead(open_.Back().entry, arm);
            open_.Back().isComplete |= opcode == Op::Default;
            Enter(arm);
        } else if (IsBreak(opcode) || IsContinue(opcode)) {
            const Construct* const left = FindOpen([&](ILConstruct kind) {
                return IsLoop(kind) || (IsBreak(opcode) && kind == ILConstruct::Switch);
            });
            if (left)
                Leave(il, IsBreak(opcode) ? left->exit : left->next);
        } else if (IsReturn(opcode)) {
            Leave(il, functions_[function_].end);
        } else if (opcode == Op::Jump || opcode == Op::JumpConditional) {
            Leave(il, BlockOf(il.GetLabel()));
        } else if (opcode == Op::JumpTarget) {
            const uint32_t target = BlockOf(il.GetLabel());
            flow_.Lead(at_, target);
            Enter(target);
        } else if (IsCall(opcode)) {
            const bool isShared = opcode == Op::Kind5FunctionCall;
            Call(FunctionOf(isShared ? ILFunctionKind::Shared : ILFunctionKind::Subroutine, il.GetLabel()),
                 MayStay(il));
        }
    }

    void BeginElse()
    {
        if (open_.Empty())
            return;
        Construct& construct = open_.Back();
        flow_.Lead(at_, construct.exit);
        construct.isComplete = true;
        Enter(NewBlock(construct.entry));
    }

    void Open(ILConstruct kind)
    {
        const uint32_t next = IsLoop(kind) ? NewBlock() : 0;
        Check(open_.PushBack({.kind = kind, .entry = at_, .exit = NewBlock(), .next = next}));
        Enter(NewBlock(kind == ILConstruct::Switch ? 0 : at_));
    }

    // Channels that continue come there, too, and ask for the condition of a repeat loop.
    void EnterEndOfRound()
    {
        if (open_.Empty() || open_.Back().next == 0)
            return;
        flow_.Lead(at_, open_.Back().next);
        Enter(open_.Back().next);
    }

    void Close(ILOpcode opcode)
    {
        if (open_.Empty())
            return;
        const Construct construct = open_.PopBack();
        if (IsLoop(construct.kind))
            flow_.Lead(at_, construct.entry);
        if (opcode != ILOpcode::EndLoop)
            flow_.Lead(at_, construct.exit);
        const bool mayBeSkipped =
            IsLoop(construct.kind) ? construct.kind != ILConstruct::Loop : !construct.isComplete;
        if (mayBeSkipped)
            flow_.Lead(construct.entry, construct.exit);
        Enter(construct.exit);
    }

    // --- What instructions read and write

    // All elements of an array count as one: an index may lead to any of them.
    uint32_t WebOfArray(uint32_t component)
    {
        if (!arrays_.Find(component))
            Check(arrays_.Insert(component, NewValue()));
        return arrays_.Get(component);
    }
    template <class Token>
    void Note(const CShaderInstruction& il, const Token& token, uint32_t c, Access access)
    {
        const uint32_t component = kChannelCount * token.number + c;
        const bool isRegister = token.kind == ILRegister::Temporary,
                   isArray = isRegister && NamesArray(il, token);
        if (isRegister && !isArray) {
            Check(accesses_.PushBack({access, component, found_.operands_.Size()}));
            Check(functions_[function_].accessed.Set(component));
            if (access != Access::Read)
                Check(functions_[function_].written.Set(component));
        }
        Check(found_.operands_.PushBack(isArray ? WebOfArray(component) : 0));
    }

    void NoteSources(const CShaderInstruction& il, uint32_t first, uint32_t end)
    {
        const SShaderWriteMask channels = ChannelsRead(il);
        for (uint32_t s = first; s < end; ++s) {
            const SShaderSourceRegisterToken& token = il.GetSourceRegister(s);
            const SShaderWriteMask read = ComponentsRead(token, channels);
            for (uint32_t c = 0; c < kChannelCount; ++c)
                if (read[c])
                    Note(il, token, c, Access::Read);
                else
                    Check(found_.operands_.PushBack(0));
        }
    }
    // What a counter held before is gone when its loop begins to count.
    void NoteStart(const CShaderInstruction& il, uint32_t operand)
    {
        const SShaderDestinationRegisterToken& counter = il.GetDestinationRegister(0);
        for (uint32_t c = 0; c < kChannelCount; ++c)
            if (counter.kind == ILRegister::Temporary && !NamesArray(il, counter) && counter.Writes(c))
                Check(accesses_.PushBack({Access::Write, kChannelCount * counter.number + c, operand + c}));
    }

    void Visit(const CShaderInstruction& il)
    {
        const uint32_t sources = ILInstructionFields::NumSources(il), first = found_.operands_.Size();
        const ILOpcode opcode = il.GetHeader().opcode;
        const ILNesting nesting = NestingOf(opcode);
        const uint32_t starts = opcode == ILOpcode::CountedLoop; // sources that are read only once
        Check(found_.instructions_.PushBack({first, sources}));
        NoteSources(il, 0, starts);
        if (starts != 0)
            NoteStart(il, first + kChannelCount * sources);
        if (IsLoop(nesting.closes))
            EnterEndOfRound();
        if (IsLoop(nesting.opens)) // each round begins with its operands
            Enter(NewBlock(at_));
        NoteSources(il, starts, sources);
        if (const uint32_t* const array = FindArrayAccessedAsMemory(il)) // at any component
            for (uint32_t c = 1; c < kChannelCount; ++c)
                webs_.Merge(WebOfArray(kChannelCount * *array), WebOfArray(kChannelCount * *array + c));
        const Access access = opcode == ILOpcode::CountedLoop ? Access::Count
                              : il.GetHeader().hasPredicate   ? Access::PartialWrite
                                                              : Access::Write;
        for (uint32_t d = 0; d < GetOpcodeNumDestinations(il.GetHeader()); ++d)
            for (uint32_t c = 0; c < kChannelCount; ++c)
                if (il.GetDestinationRegister(d).Writes(c))
                    Note(il, il.GetDestinationRegister(d), c, access);
                else
                    Check(found_.operands_.PushBack(0));
        if (IsFlowControl(opcode))
            Steer(il);
    }
    void Call(uint32_t callee, bool isConditional)
    {
        if (!Ok(status_))
            return;
        functions_[callee].isCalled = true;
        Check(accesses_.PushBack({Access::Call, calls_.Size(), 0}));
        Check(calls_.PushBack({callee, isConditional}));
    }

    // Callers have part in what functions do. These mostly call later ones.
    void ShareAccesses()
    {
        for (bool isNew = true; isNew && Ok(status_);) {
            isNew = false;
            for (uint32_t i = functions_.Size(); i-- > 0;)
                for (uint32_t call = functions_[i].firstCall; call < functions_[i].endOfCalls; ++call) {
                    const Function& callee = functions_[calls_[call].callee];
                    Check(functions_[i].accessed.UnionWith(callee.accessed, isNew));
                    Check(functions_[i].written.UnionWith(callee.written, isNew));
                }
        }
    }

    // --- Values
    uint32_t NewValue(Source source = Source::Written)
    {
        Check(webs_.Add());
        Check(values_.PushBack({.source = source}));
        return Ok(status_) ? values_.Size() - 1 : 0;
    }
    void AddInput(uint32_t value, uint32_t input)
    {
        if (!Ok(status_))
            return;
        Check(links_.PushBack({input, values_[value].inputs}));
        values_[value].inputs = links_.Size();
    }
    Boundary BoundaryOf(uint32_t function, uint32_t component)
    {
        const uint64_t key = uint64_t{function} * components_ + component;
        if (const Boundary* const known = boundaries_.Find(key))
            return *known;
        const Boundary boundary{NewValue(Source::Caller), NewValue(Source::Merged)};
        if (Ok(status_))
            values_[boundary.found].left = boundary.left;
        Check(boundaries_.Insert(key, boundary));
        return boundary;
    }
    uint32_t ValueOf(uint32_t component)
    {
        return now_[component] != 0 ? now_[component] : BoundaryOf(function_, component).found;
    }
    void Replace(uint32_t component, uint32_t value)
    {
        Check(replaced_.PushBack({component, now_[component]}));
        now_[component] = value;
    }

    void FindValues(const Function& function)
    {
        if (function.entry == 0) // nobody wrote it
            return;
        flow_.FindDominators(function.entry);
        Check(flow_.Status());
        PlaceMerges(function);
        EnterTree(function, function.entry);
        while (Ok(status_) && !steps_.Empty()) {
            Step& top = steps_.Back();
            if (const uint32_t child = top.nextChild; child != 0) {
                top.nextChild = flow_.NextSibling(child);
                EnterTree(function, child);
                continue;
            }
            while (replaced_.Size() > top.replaced) {
                const Replaced old = replaced_.PopBack();
                now_[old.component] = old.value;
            }
            steps_.PopBack();
        }
    }

    template <class Body>
    static void ForEachIn(const CDynamicBitSet& components, Body body)
    {
        for (uint32_t c = components.FindNext(0); c < components.Size(); c = components.FindNext(c + 1))
            body(c);
    }

    // Where several values of a component may arrive.
    void PlaceMerges(const Function& function)
    {
        const auto note = [this](uint32_t component, uint32_t block) {
            if (writers_[component] == 0)
                Check(writtenHere_.PushBack(component));
            else if (links_[writers_[component] - 1].value == block)
                return;
            Check(links_.PushBack({block, writers_[component]}));
            writers_[component] = links_.Size();
        };
        Check(merges_.Resize(flow_.Count()));
        for (uint32_t block = function.entry; block < function.endOfBlocks && Ok(status_); ++block)
            for (uint32_t i = spans_.Get(block).first; i < spans_.Get(block).end; ++i) {
                const Event& event = accesses_[i];
                if (event.access == Access::Call)
                    ForEachIn(functions_[calls_[event.component].callee].written,
                              [&](uint32_t c) { note(c, block); });
                else if (event.access != Access::Read)
                    note(event.component, block);
            }
        while (Ok(status_) && !writtenHere_.Empty()) {
            const uint32_t component = writtenHere_.PopBack();
            for (uint32_t i = std::exchange(writers_[component], 0); i != 0; i = links_[i - 1].next)
                PlaceMergesBehind(links_[i - 1].value, component);
        }
    }
    void PlaceMergesBehind(uint32_t writer, uint32_t component)
    {
        Check(blocks_.PushBack(writer));
        while (Ok(status_) && !blocks_.Empty())
            flow_.ForEachMeeting(blocks_.PopBack(), [&](uint32_t block) {
                const uint32_t last = merges_[block];
                if (!Ok(status_) || (last != 0 && mergeList_[last - 1].component == component))
                    return;
                Check(mergeList_.PushBack({component, NewValue(Source::Merged), last}));
                merges_[block] = mergeList_.Size();
                Check(blocks_.PushBack(block));
            });
    }
    template <class Body>
    void ForEachMerge(uint32_t block, Body body)
    {
        for (uint32_t i = merges_.Get(block); i != 0 && Ok(status_); i = mergeList_[i - 1].next)
            body(mergeList_[i - 1].component, mergeList_[i - 1].value);
    }

    void EnterTree(const Function& function, uint32_t block)
    {
        Check(steps_.PushBack({flow_.FirstChild(block), replaced_.Size()}));
        ForEachMerge(block, [this](uint32_t component, uint32_t value) { Replace(component, value); });
        for (uint32_t i = spans_.Get(block).first; i < spans_.Get(block).end && Ok(status_); ++i)
            Follow(accesses_[i]);
        flow_.ForEachNext(block, [this](uint32_t next) {
            ForEachMerge(next,
                         [this](uint32_t component, uint32_t value) { AddInput(value, ValueOf(component)); });
        });
        if (block == function.end && function.isCalled)
            ForEachIn(function.written, [this](uint32_t component) {
                AddInput(BoundaryOf(function_, component).left, ValueOf(component));
            });
    }
    void Follow(const Event& event)
    {
        if (event.access == Access::Call) {
            FollowCall(calls_[event.component]);
            return;
        }
        uint32_t value = 0;
        if (event.access == Access::Read) {
            value = ValueOf(event.component);
            Require(value, true);
        } else {
            value = NewValue(event.access == Access::Write ? Source::Written : Source::Merged);
            if (event.access != Access::Write)
                AddInput(value, ValueOf(event.component));
            if (event.access == Access::Count)
                Require(value, true);
            Replace(event.component, value);
        }
        found_.operands_[event.operand] = value;
    }
    void FollowCall(const Site& site)
    {
        const Function& callee = functions_[site.callee];
        ForEachIn(callee.accessed, [&](uint32_t component) {
            const Boundary boundary = BoundaryOf(site.callee, component);
            const uint32_t before = ValueOf(component);
            AddInput(boundary.found, before);
            if (!callee.written.Test(component))
                return;
            const uint32_t value = NewValue(Source::Callee);
            AddInput(value, before);
            if (Ok(status_)) {
                values_[value].left = boundary.left;
                values_[value].isKept = site.isConditional;
            }
            Replace(component, value);
        });
    }

    // --- What belongs together
    void Require(uint32_t value, bool isRead)
    {
        if (!Ok(status_))
            return;
        bool& isKnown = isRead ? values_[value].isRead : values_[value].isPassed;
        if (!isKnown)
            Check(waiting_.PushBack({value, isRead}));
        isKnown = true;
    }
    void Settle(const Demand& demand)
    {
        const Value& value = values_[demand.value];
        if (value.source == Source::Callee) {
            webs_.Merge(value.left, demand.value);
            Require(value.left, false);
            Value& left = values_[value.left];
            if (!value.isKept && !left.isKept) {
                Check(links_.PushBack({demand.value << 1 | uint32_t{demand.isRead}, left.asking}));
                left.asking = links_.Size();
                return;
            }
        }
        FollowInputs(demand);
    }
    void FollowInputs(const Demand& demand)
    {
        for (uint32_t i = values_[demand.value].inputs; i != 0 && Ok(status_); i = links_[i - 1].next) {
            const uint32_t input = links_[i - 1].value;
            if (!demand.isRead && values_[input].source == Source::Caller) {
                Keep(values_[input].left);
                continue;
            }
            webs_.Merge(input, demand.value);
            Require(input, demand.isRead);
        }
    }
    // Each caller finds its own value behind the function, not those of all.
    void Keep(uint32_t left)
    {
        if (std::exchange(values_[left].isKept, true))
            return;
        for (uint32_t i = values_[left].asking; i != 0 && Ok(status_); i = links_[i - 1].next)
            Check(older_.PushBack({links_[i - 1].value >> 1, (links_[i - 1].value & 1) != 0}));
    }

    UnionFind& webs_;
    CValueWebs& found_;
    ErrorCode status_ = ErrorCode::Success;
    uint32_t components_ = 0;

    CFlowBlocks flow_;
    Array<Span> spans_; // of the events, by block
    Array<Event> accesses_;
    Array<Site> calls_;
    Array<Construct> open_;
    Array<Function> functions_;
    HashMap<uint64_t, uint32_t> numbers_; // of the functions
    HashMap<uint32_t, uint32_t> labels_;
    HashMap<uint32_t, uint32_t> arrays_; // by component
    uint32_t function_ = 0;
    uint32_t at_ = 0;

    Array<Value> values_; // by web
    Array<Link> links_;   // counted from 1
    HashMap<uint64_t, Boundary> boundaries_;
    Array<uint32_t> merges_; // the last one, by block
    Array<MergeOf> mergeList_;
    Array<uint32_t> now_, writers_; // by component
    Array<uint32_t> writtenHere_, blocks_;
    Array<Replaced> replaced_;
    Array<Step> steps_;
    Array<Demand> waiting_; // for their inputs
    Array<Demand> older_;   // that may find what was there before a call
};

ErrorCode CValueWebs::Find(SShaderILState& program) { return Builder(*this).Run(program); }

} // namespace OXA
