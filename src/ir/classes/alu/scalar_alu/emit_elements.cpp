// Single elements of registers, and rows of them that begin anywhere.
#include "ir/classes/alu/header_mask.h"
#include "ir/classes/alu/indirect_read.h"
#include "ir/classes/alu/scalar_alu/emitters.h"
#include "ir/type_codes.h"

#include <algorithm>
#include <numeric>

namespace OXA {
namespace {

// Elements that lie side by side, however narrow they are.
NativeOperand SideBySide(const NativeOperand& operand, NativeType type, uint32_t first = 0)
{
    NativeOperand elements = operand.Plain().As(type).At(first);
    elements.hasLanes = false;
    return elements;
}

// Elements that are base + step * place, with places below 8: one immediate holds four of these. Early
// generations have no packed digits without a sign.
struct Steps
{
    uint32_t base = UINT32_MAX;
    uint32_t step = 0;
    uint32_t places[2] = {}; // a dword takes two of the eight digits

    bool Find(const CIRInstruction& ir)
    {
        constexpr uint32_t kMostPlaces = 8, kTwice = 0x11;
        const uint32_t count = ir.CountImmediateSources();
        uint32_t last = 0;
        for (uint32_t i = 0; i < count; ++i)
            base = std::min(base, ir.Source(i).Immediate());
        for (uint32_t i = 0; i < count; ++i) {
            step = std::gcd(step, ir.Source(i).Immediate() - base);
            last = std::max(last, ir.Source(i).Immediate() - base);
        }
        if (count != 2 * kChannelCount || step > UINT16_MAX || (step != 0 && last / step >= kMostPlaces))
            return false;
        for (uint32_t i = 0; i < count && step != 0; ++i)
            places[i / kChannelCount] |= (ir.Source(i).Immediate() - base) / step * kTwice
                                         << 8 * (i % kChannelCount);
        return true;
    }
};

} // namespace

// From a run of registers. Each channel has an offset in bytes: passes leave the sources as they are, and
// read elements at known places without this.
void EmitIndexedRead(EmitContext& code, const AluEmission& row)
{
    ReadPerChannel(code, row.type, ByteAddress(code.Source(0)), 1);
}

// The sources are its elements.
void EmitConstantVector(EmitContext& code, const AluEmission& row)
{
    const NativeOperand vector = code.Register(code.ir.Destination(0).reg);
    if (Steps steps; steps.Find(code.ir)) {
        if (steps.step == 0) {
            code.SetUp(NativeOpcode::Move, row.type, 8).Dst(vector).Src(0);
            return;
        }
        const auto places = [&](uint32_t half) {
            return Immediate(steps.places[half]).As(ImmediateType::PackedS4);
        };
        code.SetUp(NativeOpcode::Move, row.type, 8).Dst(vector).Src(places(1));
        code.SetUp(NativeOpcode::Move, row.type, 4).Dst(vector).Src(places(0));
        if (steps.step != 1)
            code.SetUp(NativeOpcode::Multiply, row.type, 8)
                .Dst(vector)
                .Src(vector)
                .Src(Immediate(steps.step).As(ImmediateType::U16));
        if (steps.base != 0)
            code.SetUp(NativeOpcode::Add, row.type, 8).Dst(vector).Src(vector).Src(Immediate(steps.base));
        return;
    }
    for (uint32_t i = 0; i < code.ir.CountImmediateSources(); ++i)
        code.SetUp(NativeOpcode::Move, row.type, 1).Dst(vector.At(i)).Src(i);
}

// A copy of source 0 that differs in the element which source 1 names.
void EmitInsertElement(EmitContext& code, const AluEmission&)
{
    const SIRSource& place = code.ir.Source(1);
    if (!code.Require(place.isImmediate))
        return;
    const NativeType type = ToNativeType(code.ir.Destination(0).type);
    const NativeOperand value = code.Source(2);
    CopyHeader(code, 0);
    code.SetUp(NativeOpcode::Move, type, 1)
        .Dst(SideBySide(code.Destination(0), type, place.Immediate()))
        .Src(value.file == RegisterFile::Immediate ? value : SideBySide(value, type).Element(0));
}

// As many channels as the instruction has, out of twice as many in two sources. The last source tells where
// they begin.
void EmitRegisterWindowMove(EmitContext& code, const AluEmission& row)
{
    const SIRSource& start = code.ir.Source(2);
    const uint32_t width = code.Width();
    if (!code.Require(start.isImmediate && start.Immediate() <= width))
        return;
    const auto channel = [&](uint32_t number) {
        const uint32_t place = start.Immediate() + number;
        return code.Source(place / width, place % width / 8).Plain().At(place % 8);
    };
    const auto move = [&](uint32_t to, uint32_t count) {
        code.SetUp(NativeOpcode::Move, row.type, count)
            .Dst(code.Destination(0, to / 8).Plain().At(to % 8))
            .Src(channel(to));
    };
    const auto moveInSteps = [&](uint32_t to, uint32_t count) { // that an instruction can take
        for (const uint32_t step : {4, 2, 1}) {
            if (count & step) {
                move(to, step);
                to += step;
            }
        }
    };
    // Eight at once read on in the next register, and what belongs there follows. Behind the last register
    // nothing may be read.
    const uint32_t last = code.emitter.Limits().generalRegisters - 1;
    const uint32_t behind = start.Immediate() % 8;
    for (uint32_t first = 0; first < width; first += 8) {
        if (behind != 0 && channel(first).reg == last)
            moveInSteps(first, 8 - behind);
        else
            move(first, 8);
        moveInSteps(first + 8 - behind, behind);
    }
}

} // namespace OXA
