// What messages to surfaces read, write and change, on both paths.
#include "ir/classes/message/surface_access.h"
#include "shared/emit_harness.h"

#include <gtest/gtest.h>

#include <algorithm>

namespace OXA::TestTools {
namespace {

using enum IROpcode;
using enum RenderCoreFamily;

constexpr RenderCoreFamily kFamilies[] = {FamA, FamB, FamC, FamD};
constexpr uint32_t kBinding = 20, kIndex = 3, kSharedMemory = 254;
constexpr uint32_t kDwords = 512, kStride = 32;
constexpr unsigned kWidth = 8, kHeight = 4;

struct Case
{
    RenderCoreFamily family;
    IROpcode opcode;
    uint32_t width = 8;
    uint8_t group = 0;
    SHADER_TYPE stage = SHADER_TYPE::Vertex;
    bool hasIndex = false;
    uint8_t components = kAllComponents;
};

class SurfaceHarness : public EmitHarness, private IResourceBindings
{
public:
    explicit SurfaceHarness(const Case& test) : EmitHarness(test.family), test(test)
    {
        emitter.stage.resources = this;
        layout.threadGroupMemory = kSharedMemory;
        emitter.stage.layout = &layout;

        const SurfaceForm& form = SurfaceFormOf(test.opcode);
        access.resource = form.address == SurfaceAddress::Shared ? ILRegister::SharedMemory : ILRegister::UAV;
        access.number = 3;
        access.slot = 9;
        access.components = test.components;
        access.data = IRDataType::U32;
        access.stage = test.stage;
        access.hasIndex = test.hasIndex;

        std::vector<uint32_t> dwords(kDwords);
        for (uint32_t i = 0; i < kDwords; ++i)
            dwords[i] = i * 0x01010101u + 7;
        Surface& surface = units.surfaces[Entry()];
        surface = Surface::Structured(dwords, form.address == SurfaceAddress::Structured ? kStride : 0);
        if (FormOf(form.address).isTyped)
            surface.extent = {kWidth, kHeight, 4};
        units.sharedMemory = kSharedMemory;
        units.readsLowPixelMask = hardware.Has(Workaround::HeaderMaskShift);
        ir = Create(test.opcode, test.width, {.registers = std::max(test.width / 8, 1u), .surface = &access});
        if (!ir)
            return;
        ir->channelGroup = test.group;
        if (test.hasIndex)
            Put(static_cast<CIRSurfaceAccess&>(*ir).IndexSource(), kIndex);
        if (Access().HasHeaderSource())
            registers.general[ir->Source(ir->SourceCount() - 1).reg][7] = 0xFFFF;
    }

    const CIRSurfaceAccess& Access() const { return static_cast<const CIRSurfaceAccess&>(*ir); }
    uint32_t Entry() const
    {
        return access.resource == ILRegister::SharedMemory ? kSharedMemory
                                                           : kBinding + test.hasIndex * kIndex;
    }
    void Put(const SIRSource& source, uint32_t value) { registers.general[source.reg].fill(value); }
    uint32_t& Of(const SIROperand& operand, uint32_t channel)
    {
        return registers.general[operand.reg + channel / 8][channel % 8];
    }

    // Lets a channel access a place, and returns the place's first dword.
    uint32_t Aim(uint32_t channel, uint32_t place)
    {
        const auto set = [&](uint32_t source, uint32_t value) { Of(ir->Source(source), channel) = value; };
        switch (SurfaceFormOf(test.opcode).address) {
        case SurfaceAddress::Structured:
            set(0, place / 2);
            set(1, place % 2 * 16);
            return place * 4;
        case SurfaceAddress::Typed1D:
            set(0, place % kWidth);
            return place % kWidth * 4;
        case SurfaceAddress::Typed2D:
        case SurfaceAddress::Typed3D:
            set(0, place % kWidth);
            set(1, place / kWidth % kHeight);
            if (SurfaceFormOf(test.opcode).address == SurfaceAddress::Typed3D)
                set(2, 1);
            else
                return place % (kWidth * kHeight) * 4;
            return (place % (kWidth * kHeight) + kWidth * kHeight) * 4;
        default:
            set(0, place * 16);
            return place * 4;
        }
    }

    const Case test;
    SurfaceAccess access;
    SStageBindingLayout layout{};
    RefPtr<CIRInstruction> ir;

private:
    std::optional<ResourceBinding> Find(ILRegister kind, uint32_t number, uint32_t slot) const override
    {
        if (kind != ILRegister::UAV || number != 3 || slot != 9)
            return std::nullopt;
        return ResourceBinding{kBinding, 8};
    }
};

uint32_t Apply(AtomicOperation operation, uint32_t old, uint32_t value, uint32_t second)
{
    const auto asSigned = [](uint32_t bits) { return static_cast<int32_t>(bits); };
    switch (operation) {
    case AtomicOperation::And:
        return old & value;
    case AtomicOperation::Or:
        return old | value;
    case AtomicOperation::Xor:
        return old ^ value;
    case AtomicOperation::Exchange:
        return value;
    case AtomicOperation::Add:
        return old + value;
    case AtomicOperation::MaximumSigned:
        return asSigned(old) > asSigned(value) ? old : value;
    case AtomicOperation::MinimumSigned:
        return asSigned(old) < asSigned(value) ? old : value;
    case AtomicOperation::MaximumUnsigned:
        return std::max(old, value);
    case AtomicOperation::MinimumUnsigned:
        return std::min(old, value);
    case AtomicOperation::CompareExchange:
        return old == value ? second : old;
    case AtomicOperation::PreDecrement:
        return old - 1;
    default:
        ADD_FAILURE() << "no meaning";
        return 0;
    }
}

void Check(const Case& test, uint32_t channels)
{
    SCOPED_TRACE(testing::Message() << TraitsOf(test.opcode).name << " family " << int(test.family)
                                    << " width " << test.width << " group " << int(test.group) << " stage "
                                    << int(test.stage) << " index " << test.hasIndex << " components "
                                    << int(test.components));
    SurfaceHarness harness(test);
    ASSERT_TRUE(harness.ir);
    const CIRSurfaceAccess& ir = harness.Access();
    const SurfaceForm& form = ir.Form();

    // Atomic operations meet at few places.
    std::vector<uint32_t> places(test.width);
    for (uint32_t c = 0; c < test.width; ++c)
        places[c] = harness.Aim(c, form.IsAtomic() ? c % 3 : (c * 5 + 2) % 16);
    const uint32_t data = ir.FirstDataSource();
    if (form.operation == static_cast<uint8_t>(AtomicOperation::CompareExchange) && form.IsAtomic())
        for (uint32_t c = 0; c < test.width; c += 2)
            harness.Of(ir.Source(data), c) = harness.units.surfaces[harness.Entry()].Dword(places[c]);

    std::vector<uint32_t> expected = harness.units.surfaces[harness.Entry()].Dwords();
    const Registers after = harness.Run(*harness.ir, channels);
    for (uint32_t c = 0; c < test.width; ++c) {
        const bool isEnabled = channels >> (8 * test.group + c) & 1;
        uint32_t reg = c / 8;
        for (uint32_t component = 0, next = data; component < 4; ++component) {
            uint32_t& place = expected[places[c] + component];
            if (form.IsAtomic() ? component != 0 : !(test.components >> component & 1))
                continue;
            const uint32_t before = place;
            if (form.action == SurfaceAction::Write && isEnabled)
                place = harness.Of(ir.Source(next++), c);
            else if (form.IsAtomic() && isEnabled)
                place = Apply(static_cast<AtomicOperation>(form.operation), place,
                              form.OperandCount() > 0 ? harness.Of(ir.Source(data), c) : 0,
                              form.OperandCount() > 1 ? harness.Of(ir.Source(data + 1), c) : 0);
            if (!form.returns)
                continue;
            const uint32_t result = ir.Destination(0).reg + reg;
            const uint32_t returned =
                form.operation == static_cast<uint8_t>(AtomicOperation::PreDecrement) && form.IsAtomic()
                    ? place
                    : before;
            EXPECT_EQ(after.general[result][c % 8],
                      isEnabled ? returned : harness.registers.general[result][c % 8])
                << "channel " << c << " component " << component;
            reg += ir.RegistersPerValue();
        }
    }
    EXPECT_EQ(harness.units.surfaces[harness.Entry()].Dwords(), expected);
}

bool HasSurface(const SurfaceForm& form)
{
    return (form.action == SurfaceAction::Read || form.action == SurfaceAction::Write ||
            form.action == SurfaceAction::Atomic) &&
           form.address >= SurfaceAddress::Raw && form.address <= SurfaceAddress::Typed3D;
}

TEST(SurfaceAccess, ReachesTheRightDwords)
{
    for (RenderCoreFamily family : kFamilies)
        for (uint32_t number = 0; number < kIROpcodeCount; ++number) {
            const auto opcode = static_cast<IROpcode>(number);
            const IRKind kind = TraitsOf(opcode).kind;
            const SurfaceForm& form = SurfaceFormOf(opcode);
            if ((kind != IRKind::SurfaceRead && kind != IRKind::SurfaceWrite) || !HasSurface(form))
                continue;
            const bool isTyped = FormOf(form.address).isTyped;
            for (SHADER_TYPE stage : {SHADER_TYPE::Vertex, SHADER_TYPE::Pixel})
                for (uint8_t group : {0, 1}) {
                    Check({.family = family, .opcode = opcode, .group = group, .stage = stage}, 0xB6DA);
                    if (HasFailure())
                        return;
                }
            if (!isTyped)
                Check({.family = family, .opcode = opcode, .width = 16, .stage = SHADER_TYPE::Pixel}, 0xB6DA);
            if (form.address != SurfaceAddress::Shared)
                Check({.family = family, .opcode = opcode, .hasIndex = true}, 0xFF);
            if (!form.IsAtomic() && !isTyped)
                Check({.family = family, .opcode = opcode, .components = 0b0101}, 0xFF);
            if (HasFailure())
                return;
        }
}

} // namespace
} // namespace OXA::TestTools
