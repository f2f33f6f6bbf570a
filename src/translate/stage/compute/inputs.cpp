// Where a lane stands: within its thread group, and among all that were dispatched.
#include "il/il_state.h"
#include "ir/classes/alu/transfer/transfer.h"
#include "ir/program/scalar_contexts.h"
#include "shader/compute_compile_state.h"
#include "shader/compute_shader.h"
#include "translate/scalar/translator.h"
#include "translate/stage/compute/translator.h"

#include <iterator>

namespace OXA {
namespace {

// Of the thread's header: the group that the thread belongs to.
constexpr uint32_t kGroupElements[] = {1, 6, 7};

} // namespace

// The program computes with 32 bits.
void CComputeShaderTranslator::WidenNumbers(ScalarOperation& op)
{
    // Sixteen words fill one register of 32 bytes. Widened to 32 bits they need 64 bytes, which is
    // why the pair below takes two registers.
    constexpr uint32_t kWordsInRegister = 16;
    for (uint32_t i = 0; i < packedCount_; ++i) {
        const PackedRun& run = packed_[i];
        // The register is asked for here, even when the payload brought the number packed, so that
        // later readers of NumberRegister find the wide value.
        const uint32_t reg = NumberRegister(numbers_[run.number], run.half);
        if (run.numbers == 1) {
            op.One(IROpcode::ComputeWidenWord, run.half).NoMask().Dst(reg).Src(run.reg);
            continue;
        }
        const uint32_t both = context_.translated.Take(2);
        // Both numbers of the run are widened in one step: eight words of the first, then eight of
        // the second. No lane is masked, because the words of the second number lie where other
        // lanes would be.
        op.ir.Op(IROpcode::ComputeWidenWord, kWordsInRegister, {.registers = 2})
            .NoMask()
            .Dst(both)
            .Src(run.reg);
        // The first of the two registers now has the wide lanes of the first number, the second
        // those of the number after it in numbers_.
        op.ir.Op(IROpcode::RegisterSplit, {.parts = 2})
            .NoMask()
            .Src(both)
            .Dst(reg)
            .Dst(NumberRegister(numbers_[run.number + 1], run.half));
    }
}

// How many groups there are is known on the GPU only when it dispatched them itself.
void CComputeShaderTranslator::LoadGroupCount(ScalarOperation& op)
{
    if (properties_.groupCount == 0 || !state_.readsGroupCount)
        return;
    // Until the load below, this register has what the payload brought, and its element 0 picks
    // the block to read from.
    const uint32_t place = context_.groupCount();
    const uint32_t counts = context_.translated.Take(1);
    op.ir.Op(IROpcode::BoundBlockReadPrologue, {.dynamicIndex = true})
        .NoMask()
        .Dst(counts)
        .Src(context_.threadHeader())
        .Src(IRValue::Immediate(0u))
        .Src(IRValue(place).Element(0));
    // From here on groupCount() names the counts and no longer the payload. SetUpChannel reads it
    // for ThreadGroupCount, so this has to run before SetUpInputs.
    context_.groupCount.Set(counts);
}

// Finds a packed run by the number it begins with and by its half. Gives 0 when no run begins with
// that number.
uint32_t CComputeShaderTranslator::PackedRegister(LaneNumber number, uint32_t half) const
{
    for (uint32_t i = 0; i < packedCount_; ++i)
        if (numbers_[packed_[i].number] == number && packed_[i].half == half)
            return packed_[i].reg;
    return 0;
}

void CComputeShaderTranslator::SetUpInputs(ScalarOperation& op)
{
    // Channels are set up one by one, since each channel of a register can have a usage of its
    // own. The test of the count keeps register 0 from being looked at when nothing is declared,
    // as the loop includes the maximum.
    const CShaderInputDecl& inputs = *setup.program->inputs;
    for (uint32_t reg = 0; inputs.GetCount() != 0 && reg <= inputs.GetMaxNumber(); ++reg)
        for (const SHADER_CHANNEL channel : kChannels)
            if (inputs.IsDeclared(reg) && Contains(inputs.GetMask(reg), channel))
                SetUpChannel(op, context_.inputs(reg, 0, 0, 0), static_cast<uint32_t>(channel),
                             inputs.GetUsage(reg, channel));
}

// The dispatch begins anywhere, and gives the size of its groups to kernels that declare none.
void CComputeShaderTranslator::SetUpThreadId(ScalarOperation& op, uint32_t into, uint32_t dimension,
                                             uint32_t half)
{
    // Elements 0 to 2 are the offsets of x, y and z, elements 3 to 5 the sizes.
    constexpr uint32_t kOffsets = 0, kSizes = 3; // in the dispatch register
    const IRValue dispatch(context_.dispatch());
    const IRValue size = properties_.group.isDeclared ? IRValue::Immediate(properties_.group.size[dimension])
                                                      : dispatch.Element(kSizes + dimension);
    // Group * size + place in the group + offset. Group 3 of size 64, place 5 and offset 10 give
    // 207. The place is taken as the packed word, without the wide copy.
    op.One(IROpcode::ComputeScaledIndexWord, half)
        .Dst(into)
        .Src(IRValue(context_.threadHeader()).Element(kGroupElements[dimension]))
        .Src(size)
        .Src(PackedRegister(static_cast<LaneNumber>(dimension), half))
        .Src(dispatch.Element(kOffsets + dimension));
}

void CComputeShaderTranslator::SetUpChannel(ScalarOperation& op, uint32_t into, uint32_t channel,
                                            SHADER_USAGE usage)
{
    // A group has three dimensions. This must come before kGroupElements is indexed with the
    // channel.
    if (channel >= std::size(kGroupElements))
        return op.Refuse();
    const IRValue group = IRValue(context_.threadHeader()).Element(kGroupElements[channel]);
    // A dimension that runs along the index has no register of its own to read, so the register of
    // the index stands in for it.
    const auto own = [&](uint32_t half) {
        const auto number = static_cast<LaneNumber>(channel);
        return NumberRegister(numbers_.IsAlongIndex(number) ? LaneNumber::Index : number, half);
    };
    for (uint32_t half = 0; half < op.HalfCount(); ++half) {
        const uint32_t result = op.RegisterOf(into, channel, half);
        switch (usage) {
        case SHADER_USAGE::ThreadID:
            if (setup.client == COMPILER_CLIENT_TYPE::OpenCL) {
                SetUpThreadId(op, result, channel, half);
                break;
            }
            // Group 2 of size 8 with place 3 gives 2 * 8 + 3 = 19. No offset is added here, unlike
            // for OpenCL.
            op.One(IROpcode::ComputeScaledIndex, half)
                .Dst(result)
                .Src(group)
                .Src(own(half))
                .Src(IRValue::Immediate(properties_.group.size[channel]));
            break;
        case SHADER_USAGE::ThreadGroupCount:
            // The count is the same for the whole thread, so one element is spread over the lanes
            // of the half.
            op.One(IROpcode::BroadcastElement, half)
                .Dst(result)
                .Src(IRValue(context_.groupCount()).Element(channel));
            break;
        case SHADER_USAGE::ThreadGroupID:
            op.One(IROpcode::BroadcastElement, half).Dst(result).Src(group);
            break;
        case SHADER_USAGE::ThreadIDInGroup:
            op.One(IROpcode::RegisterMove, half).Dst(result).Src(own(half));
            break;
        case SHADER_USAGE::FlattenedThreadIDInGroup:
            // The index is one number, so the channel plays no part in what is read.
            op.One(IROpcode::RegisterMove, half).Dst(result).Src(NumberRegister(LaneNumber::Index, half));
            break;
        default:
            return op.Refuse();
        }
    }
}

} // namespace OXA
