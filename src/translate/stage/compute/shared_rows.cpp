/*
 * Emits the steps that copy registers into the memory of the thread group, eight dwords for each
 * row. The constructor computes the addresses of the first row once, from a begin that may lie in
 * a window, and Write adds the distance of its row to them. SplitAnswer comes before that and
 * gives each register of an answer a number of its own.
 */
#include "translate/stage/compute/shared_rows.h"

#include "ir/classes/message/memory_message.h"
#include "ir/program/scalar_contexts.h"
#include "translate/stage/compute/pointers.h"
#include "translate/stage/compute/translator.h"

namespace OXA {

SharedRows::SharedRows(ScalarOperation& op, uint32_t begin)
    : op_(op), binding_(static_cast<const CComputeShaderTranslator&>(op.stage)
                            .FindBinding(ILRegister::SharedMemory, 0)
                            .value_or(0)),
      address_(op.context.translated.Take(1))
{
    constexpr uint32_t kDwordShift = 2;
    const uint32_t offset = FindOffset(begin);
    Step(IROpcode::ChannelIndex).Dst(address_);
    // Lane n gets the begin plus 4n: from 64 on, the lanes write to 64, 68 and so on up to 92.
    Step(IROpcode::ScalarShiftLeft).Dst(address_).Src(address_).Src(IRValue::Immediate(kDwordShift));
    // All lanes write, though the program may have switched off the others.
    Step(IROpcode::ScalarAddS32).Dst(address_).Src(address_).Src(IRValue(offset).Element(0));
}

// Addresses in the window lie behind its begin. What lies in front of it is an offset already, from which the
// difference would be larger.
uint32_t SharedRows::FindOffset(uint32_t begin)
{
    if (!HasWindow(op_, ILRegister::SharedMemory))
        return begin;
    const SRegisterPart window =
        static_cast<const CComputeShaderTranslator&>(op_.stage).WindowOf(ILRegister::SharedMemory).begin;
    const uint32_t distance = op_.context.translated.Take(1), offset = op_.context.translated.Take(1);
    Step(IROpcode::ScalarAddS32)
        .Dst(distance)
        .Src(IRValue(begin).Element(0))
        .Src(-IRValue(window.reg).Element(window.element));
    // With a window at 0x10000, the address 0x10040 gives the distance 0x40, which is smaller. The
    // offset 0x40 would wrap around to 0xFFFF0040, so it stays itself. The comparison has to be
    // unsigned for that.
    Step(IROpcode::ScalarMinimumU32).Dst(offset).Src(IRValue(begin).Element(0)).Src(distance);
    return offset;
}

void SharedRows::Write(uint32_t row, uint32_t reg)
{
    constexpr uint32_t kRegisterBytes = 32;
    const MemoryAccess access = {
        .components = SShaderWriteMask::X, .isAligned = true, .memory = ILRegister::SharedMemory};
    // Other rows get a register of their own, since address_ must stay the base for later calls.
    // Row 2 starts 64 bytes behind it.
    const uint32_t address = row == 0 ? address_ : op_.context.translated.Take(1);
    if (row != 0)
        Step(IROpcode::ScalarAddS32).Dst(address).Src(address_).Src(IRValue::Immediate(row * kRegisterBytes));
    op_.ir.Op(IROpcode::MemoryWrite, kLanes, {.memory = &access})
        .NoMask()
        .Src(op_.context.threadHeader())
        .Src(IRValue::Immediate(binding_))
        .Src(address)
        .Src(reg);
}

uint32_t SplitAnswer(ScalarOperation& op, uint32_t first, uint32_t registers)
{
    // The copies are consecutive, so callers count from the first, and they stay when the answer
    // is overwritten.
    const uint32_t values = op.context.translated.Take(registers);
    CIRStep split = op.ir.Op(IROpcode::RegisterSplit, 8, {.parts = registers});
    split.NoMask().Src(first);
    for (uint32_t i = 0; i < registers; ++i)
        split.Dst(values + i);
    return values;
}

} // namespace OXA
