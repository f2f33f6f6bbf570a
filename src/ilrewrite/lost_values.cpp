#include "ilrewrite/lost_values.h"

#include "il/nesting.h"
#include "il/opcode_table.h"
#include "ilrewrite/functions.h"
#include "ilrewrite/registers.h"
#include "support/sparse_set.h"

#include <algorithm>
#include <type_traits>

namespace OXA {
namespace {

template <class Visit>
void ForEachTemporaryRead(CShaderInstruction& il, Visit visit)
{
    ForEachRegister(il, [&](const auto& token, int32_t) {
        if constexpr (std::is_same_v<std::remove_cvref_t<decltype(token)>, SShaderSourceRegisterToken>)
            if (token.kind == ILRegister::Temporary)
                visit(token.number);
    });
}

// The only thing that the instruction does. Null for all others.
const SShaderDestinationRegisterToken* FindComputedTemporary(const CShaderInstruction& il)
{
    using F = ILOpcodeInfo;
    constexpr uint32_t kArithmetic = F::Predicable | F::CarriesComparison | F::NeedsComparison | F::Moves;
    const ILOpcodeInfo& info = InfoOf(il.GetHeader());
    const ILOperandPlaces& places = info.places;
    if (info.destinations != 1 || info.flags == 0 || (info.flags & ~kArithmetic) != 0 ||
        (places.sampler | places.resource | places.moreResources | places.memory |
         places.memoryDestinations) != 0)
        return nullptr;
    const SShaderDestinationRegisterToken& to = il.GetDestinationRegister(0);
    const bool isPlain = to.kind == ILRegister::Temporary && !to.hasIndirect && !to.hasIndirectOffset;
    return isPlain ? &to : nullptr;
}

class LostValueFinder
{
public:
    explicit LostValueFinder(Array<const CShaderInstruction*>& lost) : lost_(lost) {}

    ErrorCode Run(CShaderILFunction& function)
    {
        ErrorCode status = FindExits(function);
        if (!Ok(status) || exits_.Empty()) // most loops end by conditions only
            return status;
        status = ForEachInstruction(function, [this](CShaderInstruction& il) { return Note(il); });
        if (readsMatrices_)
            return status;
        for (const Exit& exit : exits_)
            if (Ok(status))
                status = FindInFrontOf(exit, *function.GetInstructions());
        return status;
    }

private:
    static constexpr uint32_t kNobody = 0, kSeveral = UINT32_MAX;

    struct Exit
    {
        uint32_t place;
        uint32_t loop;
    };

    void Enter(ILOpcode opcode)
    {
        const int32_t change = NestingOf(opcode).Loops();
        loop_ += change > 0 && depth_ == 0;
        depth_ += static_cast<uint32_t>(change);
    }

    ErrorCode FindExits(CShaderILFunction& function)
    {
        uint32_t place = 0;
        const ErrorCode status = ForEachInstruction(function, [&](const CShaderInstruction& il) {
            const ILOpcode opcode = il.GetHeader().opcode;
            Enter(opcode);
            const bool isExit = opcode == ILOpcode::Break && depth_ == 1 && !il.GetHeader().hasPredicate;
            const uint32_t at = place++;
            return isExit ? exits_.PushBack({at, loop_}) : ErrorCode::Success;
        });
        depth_ = loop_ = 0;
        return status;
    }

    ErrorCode Note(CShaderInstruction& il)
    {
        Enter(il.GetHeader().opcode);
        readsMatrices_ |= InfoOf(il.GetHeader()).Has(ILOpcodeInfo::ReadsMatrix);
        const uint32_t reader = depth_ == 0 ? kSeveral : loop_;
        ErrorCode status = ErrorCode::Success;
        ForEachTemporaryRead(il, [&](uint32_t temporary) {
            const uint32_t known = readers_.Get(temporary);
            if (known != reader)
                Merge(status, readers_.SetAt(temporary, known == kNobody ? reader : kSeveral));
        });
        return status;
    }

    // All channels that come through these instructions leave the loop for good.
    ErrorCode FindInFrontOf(const Exit& exit, CShaderInstructionList& program)
    {
        ErrorCode status = ErrorCode::Success;
        const uint32_t known = lost_.Size();
        needed_.Clear();
        for (uint32_t i = exit.place; i-- > 0 && Ok(status);) {
            CShaderInstruction& il = *program.GetInstruction(i);
            if (IsFlowControl(il.GetHeader().opcode))
                break;
            if (const SShaderDestinationRegisterToken* to = FindComputedTemporary(il)) {
                const uint32_t reader = readers_.Get(to->number);
                if ((reader == kNobody || reader == exit.loop) && !needed_.Contains(to->number)) {
                    status = lost_.PushBack(&il);
                    continue;
                }
                if (to->writeMask == SShaderWriteMask::XYZW && !il.GetHeader().hasPredicate)
                    needed_.Remove(to->number);
            }
            ForEachTemporaryRead(il, [&](uint32_t temporary) { Merge(status, needed_.Insert(temporary)); });
        }
        std::reverse(lost_.begin() + known, lost_.end());
        return status;
    }

    Array<const CShaderInstruction*>& lost_;
    Array<uint32_t> readers_;    // of each temporary: the outermost loop, counted from 1
    bool readsMatrices_ = false; // from registers that instructions don't name
    Array<Exit> exits_;          // of outermost loops, for good
    uint32_t depth_ = 0;
    uint32_t loop_ = 0;
    CSparseSet needed_; // temporaries that are read from here up to the break
};

} // namespace

ErrorCode FindLostValues(CShaderILFunction& function, Array<const CShaderInstruction*>& lost)
{
    return LostValueFinder(lost).Run(function);
}

} // namespace OXA
