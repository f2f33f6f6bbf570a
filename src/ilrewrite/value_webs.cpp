#include "ilrewrite/value_webs.h"

#include "il/nesting.h"
#include "il/opcode_table.h"
#include "ilrewrite/functions.h"
#include "ilrewrite/registers.h"

namespace OXA {
namespace {

template <class Token>
bool NamesArray(const CShaderInstruction& il, const Token& token)
{
    return token.hasIndirect || token.hasIndirectOffset || FindArrayAccessedAsMemory(il) == &token.number;
}

// Some operations mix the components of what they read.
SShaderWriteMask ChannelsRead(const CShaderInstruction& il)
{
    const ILOpcodeInfo& info = InfoOf(il.GetHeader());
    const bool isComponentwise = info.Has(ILOpcodeInfo::Predicable) || info.Has(ILOpcodeInfo::CarriesTest) ||
                                 info.Has(ILOpcodeInfo::CarriesComparison);
    const ILOpcode opcode = il.GetHeader().opcode;
    const bool isDotProduct = opcode >= ILOpcode::Dot2 && opcode <= ILOpcode::DotHomogeneous;
    if (!isComponentwise || info.destinations == 0 || isDotProduct || opcode == ILOpcode::CrossProduct ||
        (opcode >= ILOpcode::Normalize2 && opcode <= ILOpcode::Normalize4))
        return {};
    uint32_t channels = 0;
    for (uint32_t d = 0; d < info.destinations; ++d)
        channels |= il.GetDestinationRegister(d).writeMask;
    return ChannelsOfSources(opcode, channels);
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

// Walks the program once and notes what each block writes last. Then what reads find where a block begins is
// looked for in the blocks in front of it.
class CValueWebs::Builder
{
public:
    explicit Builder(CValueWebs& webs) : webs_(webs.webs_), found_(webs) {}

    ErrorCode Run(SShaderILState& program)
    {
        components_ = kChannelCount * (program.temporaries->GetMaxNumber() + 1);
        Check(webs_.Add()); // 0: none
        NewBlock();         // 0: nowhere
        Check(ForEachFunction(program, [this](CShaderILFunction& function) {
            const Function& blocks = FunctionOf(function.Kind(), function.Number());
            at_ = blocks.entry;
            end_ = blocks.end;
            open_.Clear();
            labels_.Clear();
            Check(ForEachInstruction(function, [this](const CShaderInstruction& il) {
                Visit(il);
                return status_;
            }));
            Lead(at_, end_);
            return status_;
        }));
        while (Ok(status_) && !waiting_.Empty())
            Resolve(waiting_.PopBack());
        return status_;
    }

private:
    struct Function
    {
        uint32_t entry = 0, end = 0;
    };
    struct Way
    {
        uint32_t from, next; // of the ways into the same block
    };
    struct Construct
    {
        ILConstruct kind;
        uint32_t entry, exit;
        bool isComplete = false; // one of its parts runs in any case
    };

    void Check(ErrorCode status) { Merge(status_, status); }

    // --- Blocks
    uint32_t NewBlock(uint32_t from = 0)
    {
        Check(blocks_.PushBack(0));
        Lead(from, blocks_.Size() - 1);
        return blocks_.Size() - 1;
    }
    void Lead(uint32_t from, uint32_t to)
    {
        if (from == 0 || !Ok(status_))
            return;
        Check(ways_.PushBack({from, blocks_[to]}));
        blocks_[to] = ways_.Size();
    }
    // What follows runs only where the condition lets the channels stay.
    void Leave(const CShaderInstruction& il, uint32_t to)
    {
        const bool mayStay = GetOpcodeNumSources(il.GetHeader()) != 0 || il.GetHeader().hasPredicate;
        Lead(at_, to);
        at_ = NewBlock(mayStay ? at_ : 0);
    }
    // Shared functions have numbers of their own. So has the main program, which nobody calls: 0.
    Function FunctionOf(ILFunctionKind kind, uint32_t number)
    {
        const bool isCalled = kind != ILFunctionKind::Main && kind != ILFunctionKind::Shared;
        const ILFunctionKind space = isCalled ? ILFunctionKind::Subroutine : kind;
        const uint64_t key = uint64_t{static_cast<uint32_t>(space)} << 32 | number;
        if (!functions_.Find(key))
            Check(functions_.Insert(key, {NewBlock(), NewBlock()}));
        return functions_.Get(key);
    }
    uint32_t BlockOf(uint32_t label)
    {
        if (!labels_.Find(label))
            Check(labels_.Insert(label, NewBlock()));
        return labels_.Get(label);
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
            Lead(open_.Back().entry, arm);
            open_.Back().isComplete |= opcode == Op::Default;
            at_ = arm;
        } else if (IsBreak(opcode) || IsContinue(opcode)) {
            const Construct* const left = FindOpen([&](ILConstruct kind) {
                return IsLoop(kind) || (IsBreak(opcode) && kind == ILConstruct::Switch);
            });
            if (left && IsContinue(opcode)) // the condition at the end may end the loop
                Lead(at_, left->exit);
            if (left)
                Leave(il, IsBreak(opcode) ? left->exit : left->entry);
        } else if (IsReturn(opcode)) {
            Leave(il, end_);
        } else if (opcode == Op::Jump || opcode == Op::JumpConditional) {
            Leave(il, BlockOf(il.GetLabel()));
        } else if (opcode == Op::JumpTarget) {
            const uint32_t target = BlockOf(il.GetLabel());
            Lead(at_, target);
            at_ = target;
        } else if (IsCall(opcode)) {
            const bool isShared = opcode == Op::Kind5FunctionCall;
            const Function callee =
                FunctionOf(isShared ? ILFunctionKind::Shared : ILFunctionKind::Subroutine, il.GetLabel());
            Leave(il, callee.entry);
            Lead(callee.end, at_);
        }
    }

    void BeginElse()
    {
        if (open_.Empty())
            return;
        Construct& construct = open_.Back();
        Lead(at_, construct.exit);
        construct.isComplete = true;
        at_ = NewBlock(construct.entry);
    }

    void Open(ILConstruct kind)
    {
        const uint32_t entry = IsLoop(kind) ? NewBlock(at_) : at_;
        Check(open_.PushBack({.kind = kind, .entry = entry, .exit = NewBlock()}));
        at_ = NewBlock(kind == ILConstruct::Switch ? 0 : entry);
    }

    void Close(ILOpcode opcode)
    {
        if (open_.Empty())
            return;
        const Construct construct = open_.PopBack();
        if (IsLoop(construct.kind))
            Lead(at_, construct.entry);
        if (opcode != ILOpcode::EndLoop)
            Lead(at_, construct.exit);
        const bool mayBeSkipped =
            IsLoop(construct.kind) ? construct.kind != ILConstruct::Loop : !construct.isComplete;
        if (mayBeSkipped)
            Lead(construct.entry, construct.exit);
        at_ = construct.exit;
    }

    // --- Values
    uint64_t KeyOf(uint32_t block, uint32_t component) const
    {
        return uint64_t{block} * components_ + component;
    }
    uint32_t NewWeb()
    {
        Check(webs_.Add());
        return webs_.Size() - 1;
    }
    // The value at the end of the block, which may have come from others.
    uint32_t ValueIn(uint32_t block, uint32_t component)
    {
        const uint64_t key = KeyOf(block, component);
        if (const uint32_t* const known = values_.Find(key))
            return *known;
        const uint32_t web = NewWeb();
        Check(values_.Insert(key, web));
        Check(arriving_.Insert(key, web));
        Check(waiting_.PushBack(key));
        return web;
    }
    void Resolve(uint64_t key)
    {
        const auto block = static_cast<uint32_t>(key / components_);
        const auto component = static_cast<uint32_t>(key % components_);
        for (uint32_t way = blocks_[block]; way != 0 && Ok(status_); way = ways_[way - 1].next)
            webs_.Merge(ValueIn(ways_[way - 1].from, component), arriving_.Get(key));
    }
    void Write(uint32_t component, bool isPartial)
    {
        const uint32_t web = isPartial ? ValueIn(at_, component) : NewWeb();
        const uint64_t key = KeyOf(at_, component);
        if (uint32_t* const known = values_.Find(key))
            *known = web;
        else
            Check(values_.Insert(key, web));
    }

    // All elements of an array count as one: an index may lead to any of them.
    template <class Token>
    uint32_t WebOf(const CShaderInstruction& il, const Token& token, uint32_t c)
    {
        if (token.kind != ILRegister::Temporary)
            return 0;
        const uint32_t component = kChannelCount * token.number + c;
        return NamesArray(il, token) ? WebOfArray(component) : ValueIn(at_, component);
    }
    uint32_t WebOfArray(uint32_t component)
    {
        if (!arrays_.Find(component))
            Check(arrays_.Insert(component, NewWeb()));
        return arrays_.Get(component);
    }

    void Visit(const CShaderInstruction& il)
    {
        const uint32_t sources = ILInstructionFields::NumSources(il);
        Check(found_.instructions_.PushBack({found_.operands_.Size(), sources}));
        for (uint32_t s = 0; s < sources; ++s) {
            const SShaderSourceRegisterToken& token = il.GetSourceRegister(s);
            const SShaderWriteMask read = ComponentsRead(token, ChannelsRead(il));
            for (uint32_t c = 0; c < kChannelCount; ++c)
                Check(found_.operands_.PushBack(read[c] ? WebOf(il, token, c) : 0));
        }
        if (const uint32_t* const array = FindArrayAccessedAsMemory(il)) // at any component
            for (uint32_t c = 1; c < kChannelCount; ++c)
                webs_.Merge(WebOfArray(kChannelCount * *array), WebOfArray(kChannelCount * *array + c));
        if (IsFlowControl(il.GetHeader().opcode))
            Steer(il);
        for (uint32_t d = 0; d < GetOpcodeNumDestinations(il.GetHeader()); ++d) {
            const SShaderDestinationRegisterToken& token = il.GetDestinationRegister(d);
            for (uint32_t c = 0; c < kChannelCount; ++c) {
                if (token.kind == ILRegister::Temporary && token.Writes(c) && !NamesArray(il, token))
                    Write(kChannelCount * token.number + c, il.GetHeader().hasPredicate);
                Check(found_.operands_.PushBack(token.Writes(c) ? WebOf(il, token, c) : 0));
            }
        }
    }

    UnionFind& webs_;
    CValueWebs& found_;
    ErrorCode status_ = ErrorCode::Success;
    uint32_t components_ = 0;
    Array<uint32_t> blocks_; // the last way into each, counted from 1
    Array<Way> ways_;
    Array<Construct> open_;
    HashMap<uint64_t, Function> functions_;
    HashMap<uint32_t, uint32_t> labels_;
    HashMap<uint64_t, uint32_t> values_;   // that blocks end with, so far
    HashMap<uint64_t, uint32_t> arriving_; // what reads want from the blocks in front
    Array<uint64_t> waiting_;
    HashMap<uint32_t, uint32_t> arrays_; // by component
    uint32_t at_ = 0;
    uint32_t end_ = 0; // of the function
};

ErrorCode CValueWebs::Find(SShaderILState& program) { return Builder(*this).Run(program); }

} // namespace OXA
