// What messages to surfaces read, write and change, on both paths.
#include "emit/atomic_meaning.h"
#include "ir/classes/message/surface_access.h"
#include "ir/values/folding.h"
#include "shared/emit_harness.h"
#include "shared/platform.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <cstring>

namespace OXA::TestTools {
namespace {
using TestTools::kFamilies;

using enum IROpcode;
using enum RenderCoreFamily;

// A message with an index must end up at entry 20 + 3 = 23, and one without at 20. Thread group
// memory has its own entry, 254, far from both.
constexpr uint32_t kBinding = 20, kIndex = 3, kSharedMemory = 254;
// 512 dwords make 2048 bytes, which is 64 structured elements of 32 bytes, or 8 dwords, each.
constexpr uint32_t kDwords = 512, kStride = 32;
// With the depth of 4 set in the harness, a typed surface has 8 * 4 * 4 = 128 texels. At four
// dwords each they fill the 512 dwords exactly, so a change to one size needs a change to the
// others.
constexpr unsigned kWidth = 8, kHeight = 4;

// Describes one instruction to build and the conditions it runs under. The tests fill it with
// designated initializers, which C++ accepts only in declaration order, so moving a field here can
// break them.
struct Case
{
    RenderCoreFamily family;
    IROpcode opcode;
    uint32_t width = 8;
    // Counts in eights: channel c of the instruction obeys bit 8 * group + c of the execution
    // mask.
    uint8_t group = 0;
    SHADER_TYPE stage = SHADER_TYPE::Vertex;
    bool hasIndex = false;
    // Bit i stands for component i, which is dword i of the place a channel accesses.
    uint8_t components = kAllComponents;
    uint32_t inPlace = 0; // sources that lie in the payload already
    bool shiftsMask = false;
    bool isPredicated = false;
};

// Builds one surface instruction together with the surface, registers and bindings it needs. The
// harness answers the emitter's binding lookups itself, so the emitter's stage points back at it
// and must not be used after it is gone.
class SurfaceHarness : public EmitHarness, private IResourceBindings
{
public:
    // The access is filled in first because both the surface entry and the instruction depend on
    // it. Register contents come last, since the instruction decides which registers its sources
    // use.
    explicit SurfaceHarness(const Case& test) : EmitHarness(test.family), test(test)
    {
        // Four channels fill half a register, and each IR register is such a half.
        const uint32_t registersPerValue = test.width == 4 ? 2 : test.width / 8;
        // This has to agree with Of(), which counts four channels to an IR register at width 4 and
        // eight otherwise.
        emitter.SetRegisterLayout(test.width == 4 ? RegisterLayout::Pairs : RegisterLayout::Whole);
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
        access.isPredicated = test.isPredicated;

        // The factor is odd, so all 512 values differ even where the product wraps: dword 1 is
        // 0x01010108 and dword 256 is 0x01010107. A read from the wrong place therefore shows up
        // as a wrong value.
        std::vector<uint32_t> dwords(kDwords);
        for (uint32_t i = 0; i < kDwords; ++i)
            dwords[i] = i * 0x01010101u + 7;
        Surface& surface = units.surfaces[Entry()];
        // Forms other than the structured one address the same dwords with a stride of 0.
        surface = Surface::Structured(dwords, form.address == SurfaceAddress::Structured ? kStride : 0);
        if (FormOf(form.address).isTyped)
            surface.extent = {kWidth, kHeight, 4};
        units.sharedMemory = kSharedMemory;
        if (test.shiftsMask)
            hardware.workarounds.Set(Workaround::HeaderMaskShift);
        // Goes with the workaround above. The pixel mask in the header is then 0xFF00, whose low
        // byte is empty, so a unit that reads the low bits sees the pixels of group 1 only if the
        // emitted code has shifted them down.
        units.readsLowPixelMask = test.shiftsMask;
        ir = Create(test.opcode, test.width, {.registers = registersPerValue, .surface = &access});
        // A combination that can't be built leaves ir null and the registers below untouched.
        // Check and CheckVec4 assert on ir before they use the accessors, which dereference it.
        if (!ir)
            return;
        ir->channelGroup = test.group;
        ShareRegisters(*ir, test.inPlace);
        // The channels filled here share one index, so the whole message goes to a single entry.
        if (test.hasIndex)
            Put(ir->Source(Access().IndexSource()), kIndex);
        // Dword 7 of the header holds the pixel mask. Without the shift all 16 pixels are on,
        // which leaves the choice of channels to the execution mask.
        if (Access().HasHeaderSource())
            registers.general[ir->Source(Access().HeaderSource()).reg][7] = test.shiftsMask ? 0xFF00 : 0xFFFF;
    }

    const CIRSurfaceAccess& Access() const { return As<CIRSurfaceAccess>(*ir); }
    // Gives the key of the surface the message should reach. Shared memory ignores the index. The
    // constructor calls this too, so access.resource must be set by then.
    uint32_t Entry() const
    {
        return access.resource == ILRegister::SharedMemory ? kSharedMemory
                                                           : kBinding + test.hasIndex * kIndex;
    }
    void Put(const SIRSource& source, uint32_t value)
    {
        for (uint32_t channel = 0; channel < std::min(test.width, 8u); ++channel)
            Of(source, channel) = value;
    }
    uint32_t& Of(const SIROperand& operand, uint32_t channel) { return Of(registers, operand, channel); }
    // Turns an IR register and a channel into a hardware register and dword. At width 4, register
    // 3 and channel 2 give dword 14, hence general[1][6]. At width 16, register 5 and channel 12
    // give dword 52, hence general[6][4], so the upper eight channels run on into the next
    // register.
    uint32_t& Of(Registers& all, const SIROperand& operand, uint32_t channel) const
    {
        const uint32_t dword = (test.width == 4 ? 4 : 8) * operand.reg + channel;
        return all.general[dword / 8][dword % 8];
    }

    // Lets a channel access a place, and returns the place's first dword.
    uint32_t Aim(uint32_t channel, uint32_t place)
    {
        // The coordinates lie in separate sources, one value per channel, beginning at source 0.
        const auto set = [&](uint32_t source, uint32_t value) { Of(ir->Source(source), channel) = value; };
        switch (SurfaceFormOf(test.opcode).address) {
        // Two places share an element, 16 bytes apart. Place 5 becomes element 2 and offset 16,
        // which is byte 2 * 32 + 16 = 80 and so dword 20, or 5 * 4.
        case SurfaceAddress::Structured:
            set(0, place / 2);
            set(1, place % 2 * 16);
            return place * 4;
        case SurfaceAddress::Typed1D:
            set(0, place % kWidth);
            return place % kWidth * 4;
        case SurfaceAddress::Typed2D:
        // Place 13 becomes x = 5 and y = 1, so its texel starts at dword 13 * 4 = 52. In three
        // dimensions slice 1 adds 32 texels, and the same place starts at (13 + 32) * 4 = 180. The
        // nonzero slice reveals a lost third coordinate.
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
    // Answers only for the kind, number and slot that the constructor gave the access. An emitter
    // that looks up anything else gets no binding instead of one that happens to fit.
    std::optional<ResourceBinding> Find(ILRegister kind, uint32_t number, uint32_t slot) const override
    {
        if (kind != ILRegister::UAV || number != 3 || slot != 9)
            return std::nullopt;
        return ResourceBinding{kBinding, 8};
    }
};

// Runs the message once and replays it by hand on a copy of the surface, channel by channel in
// ascending order. Both the returned registers and the complete surface are then compared. The
// replay takes its operands from harness.registers, which has to keep the values from before the
// run.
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
    // Factor 5 has no divisor in common with 16, so the other accesses get different places:
    // channels 0 to 3 take 2, 7, 12 and 1. They stay different modulo 8 for the eight channels of
    // a 1D access, so no two writes collide. With c % 3, channels 0, 3 and 6 meet at one place,
    // and the order of the operations matters.
    for (uint32_t c = 0; c < test.width; ++c)
        places[c] = harness.Aim(c, form.IsAtomic() ? c % 3 : (c * 5 + 2) % 16);
    const uint32_t data = ir.FirstDataSource();
    // Even channels get the current value of their place as the comparand, so that exchanges can
    // succeed. Odd channels keep what their registers hold. An earlier channel at the same place
    // may still change the value first, which the replay accounts for.
    if (form.operation == static_cast<uint8_t>(AtomicOperation::CompareExchange) && form.IsAtomic())
        for (uint32_t c = 0; c < test.width; c += 2)
            harness.Of(ir.Source(data), c) = harness.units.surfaces[harness.Entry()].Dword(places[c]);

    // The copy must be taken before Run, which changes the surface in place.
    std::vector<uint32_t> expected = harness.units.surfaces[harness.Entry()].Dwords();
    const Registers after = harness.Run(*harness.ir, channels);
    for (uint32_t c = 0; c < test.width; ++c) {
        // For group 1, channel 2 looks at bit 10 of the mask.
        const bool isEnabled = channels >> (8 * test.group + c) & 1;
        uint32_t reg = c / 8;
        // Data sources and returned registers are packed: a component outside the mask uses up
        // neither. With components 0b0101, dwords 0 and 2 of the place go with the first and
        // second value. An atomic operation touches just the first dword.
        for (uint32_t component = 0, next = data; component < 4; ++component) {
            uint32_t& place = expected[places[c] + component];
            if (form.IsAtomic() ? component != 0 : !(test.components >> component & 1))
                continue;
            // Taken from the running copy and not from the initial surface, so a later channel at
            // the same place expects the result of the earlier ones.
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
            // Pre-decrement answers with the new value, while the other operations and reads
            // answer with the old one.
            const uint32_t returned =
                form.operation == static_cast<uint8_t>(AtomicOperation::PreDecrement) && form.IsAtomic()
                    ? place
                    : before;
            // A channel that is off must keep the former content of its destination.
            EXPECT_EQ(after.general[result][c % 8],
                      isEnabled ? returned : harness.registers.general[result][c % 8])
                << "channel " << c << " component " << component;
            // Moves on to the next returned value. At width 16, channel 9 starts in register 1 and
            // finds its second value in register 3.
            reg += ir.RegistersPerValue();
        }
    }
    // Comparing the complete surface also catches writes that land outside the expected places.
    EXPECT_EQ(harness.units.surfaces[harness.Entry()].Dwords(), expected);
}

// Selects the forms that Check and CheckVec4 can replay. The range test leans on the order of
// SurfaceAddress: a value added between Raw and Typed3D is let in and then needs a matching case
// in Aim() and CheckVec4.
bool HasSurface(const SurfaceForm& form)
{
    return (form.action == SurfaceAction::Read || form.action == SurfaceAction::Write ||
            form.action == SurfaceAction::Atomic) &&
           form.address >= SurfaceAddress::Raw && form.address <= SurfaceAddress::Typed3D;
}

// Walks the whole opcode table, so a new surface opcode with a fitting kind and form is tested
// without being listed. The mask 0xB6DA has different bytes, 0xDA for group 0 and 0xB6 for group
// 1, so using the bits of the wrong group is noticed.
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
                    // No source in place, a pattern with gaps, and all of them: the payload has to
                    // come out the same whether the sources must be copied or not.
                    for (uint32_t inPlace : {0u, 0b1010u, ~0u})
                        Check({.family = family,
                               .opcode = opcode,
                               .group = group,
                               .stage = stage,
                               .inPlace = inPlace},
                              0xB6DA);
                    // An assertion inside Check leaves only Check, so the loop has to ask for
                    // failures itself. Stopping here keeps one broken opcode from being reported
                    // for the rest of the table.
                    if (HasFailure())
                        return;
                }
            // Group 1 matches the header mask of 0xFF00, whose set bits belong to pixels 8 to 15.
            if (!isTyped)
                Check({.family = family,
                       .opcode = opcode,
                       .group = 1,
                       .stage = SHADER_TYPE::Pixel,
                       .shiftsMask = true},
                      0xB6DA);
            if (!isTyped)
                Check({.family = family, .opcode = opcode, .width = 16, .stage = SHADER_TYPE::Pixel}, 0xB6DA);
            // Shared memory has one fixed entry, so there is nothing for an index to select.
            if (form.address != SurfaceAddress::Shared)
                Check({.family = family, .opcode = opcode, .hasIndex = true}, 0xFF);
            // The gap at component 1 shows whether values are packed and not left at their
            // component's number.
            if (!form.IsAtomic() && !isTyped)
                Check({.family = family, .opcode = opcode, .components = 0b0101}, 0xFF);
            if (HasFailure())
                return;
        }
}

// Vertices of the vec4 path keep coordinates and values in components.
void CheckVec4(const Case& test, uint32_t channels)
{
    SCOPED_TRACE(testing::Message() << TraitsOf(test.opcode).name << " family " << int(test.family)
                                    << " width " << test.width << " index " << test.hasIndex << " components "
                                    << int(test.components));
    SurfaceHarness harness(test);
    ASSERT_TRUE(harness.ir);
    const CIRSurfaceAccess& ir = harness.Access();
    const SurfaceForm& form = ir.Form();
    const SurfaceAddressForm& address = FormOf(form.address);
    std::vector<uint32_t> expected = harness.units.surfaces[harness.Entry()].Dwords();
    std::vector<uint32_t> places;
    for (uint32_t vertex = 0; vertex < test.width / 4; ++vertex) {
        // Vertices 0 and 1 use x = 3 and 5, both within the width of 8. Untyped accesses turn them
        // into byte offsets 48 and 80, and typed ones set the remaining coordinates to 1.
        const uint32_t x = vertex * 2 + 3, first = vertex * 4;
        for (uint32_t i = 0; i < 4; ++i) // typed accesses have all of them in source 0
            harness.Of(ir.Source(0), first + i) = address.isTyped ? (i == 0 ? x : 1) : x * 16;
        // Replaces the byte offset just stored: source 0 now holds the element and source 1 the
        // offset in it.
        if (form.address == SurfaceAddress::Structured)
            for (uint32_t i = 0; i < 4; ++i) {
                harness.Of(ir.Source(0), first + i) = x;
                harness.Of(ir.Source(1), first + i) = 16;
            }
        // A coordinate of 1 skips a row of 8 texels or a slice of 32, provided the form has that
        // coordinate. For vertex 0 in three dimensions this gives (3 + 8 + 32) * 4 = 172. A
        // structured access starts at 3 * 8 + 4 = 28 instead.
        const uint32_t row = address.sources > 1 ? kWidth : 0,
                       slice = address.sources > 2 ? kWidth * kHeight : 0;
        places.push_back(form.address == SurfaceAddress::Structured ? x * 8 + 4
                         : address.isTyped                          ? (x + row + slice) * 4
                                                                    : x * 4);
    }
    // The destination is masked like the read itself, so components that weren't asked for must
    // keep their old content.
    if (form.returns)
        harness.ir->Destination(0).writeMask =
            form.action == SurfaceAction::Read ? test.components : kAllComponents;

    Registers after = harness.Run(*harness.ir, channels);
    const uint32_t data = ir.FirstDataSource();
    for (uint32_t c = 0; c < test.width; ++c) {
        // The four channels of a vertex share one dword in an atomic operation and have a dword
        // each otherwise: channel 6 of a read means dword 2 of vertex 1's place.
        uint32_t& place = expected[places[c / 4] + (form.IsAtomic() ? 0 : c % 4)];
        const bool isEnabled = channels >> c & 1;
        // An atomic operation happens once per vertex, with the operands in the first component.
        const bool isMeant = form.IsAtomic() ? c % 4 == 0 : test.components >> (c % 4) & 1;
        const uint32_t before = place;
        if (isMeant && isEnabled && form.action == SurfaceAction::Write)
            place = harness.Of(ir.Source(data), c);
        if (isMeant && isEnabled && form.IsAtomic())
            place = Apply(static_cast<AtomicOperation>(form.operation), place,
                          form.OperandCount() > 0 ? harness.Of(ir.Source(data), c) : 0,
                          form.OperandCount() > 1 ? harness.Of(ir.Source(data + 1), c) : 0);
        // Nothing is expected of the other three components that an atomic operation returns.
        if (!form.returns || (form.IsAtomic() && c % 4 != 0))
            continue;
        const bool isNew =
            form.IsAtomic() && form.operation == static_cast<uint8_t>(AtomicOperation::PreDecrement);
        EXPECT_EQ(harness.Of(after, ir.Destination(0), c),
                  isMeant && isEnabled ? (isNew ? place : before) : harness.Of(ir.Destination(0), c))
            << "channel " << c;
    }
    EXPECT_EQ(harness.units.surfaces[harness.Entry()].Dwords(), expected);
}

// FamA takes part through its buffer reads alone, while the other families also run the vec4
// surface reads and writes.
TEST(SurfaceAccess, ReachesTheRightComponents)
{
    for (RenderCoreFamily family : kFamilies)
        for (uint32_t number = 0; number < kIROpcodeCount; ++number) {
            const auto opcode = static_cast<IROpcode>(number);
            const IRKind kind = TraitsOf(opcode).kind;
            const SurfaceForm& form = SurfaceFormOf(opcode);
            // FamA's kernels read buffers only.
            const bool isBuffer = kind == IRKind::Vec4BufferRead;
            const bool isSurface = kind == IRKind::Vec4SurfaceRead || kind == IRKind::Vec4SurfaceWrite;
            if (!(isBuffer || (isSurface && family != FamA)) || !HasSurface(form))
                continue;
            for (uint32_t width : {4, 8}) {
                CheckVec4({.family = family, .opcode = opcode, .width = width}, 0xFF);
                if (HasFailure())
                    return;
            }
            // Turns the second vertex off, which must leave its dwords and its destination alone.
            CheckVec4({.family = family, .opcode = opcode}, 0x0F);
            CheckVec4({.family = family, .opcode = opcode, .hasIndex = true}, 0xFF);
            // Leaving out the first component shows whether values stay in their own components
            // here, unlike the packed ones in Check.
            if (form.action == SurfaceAction::Read && !FormOf(form.address).isTyped)
                CheckVec4({.family = family, .opcode = opcode, .hasIndex = true, .components = 0b0110}, 0xFF);
            if (!form.IsAtomic() && !FormOf(form.address).isTyped)
                CheckVec4({.family = family, .opcode = opcode, .components = 0b0011}, 0xFF);
            if (HasFailure())
                return;
        }
}

// Counters give every vertex that asks a number of its own.
TEST(SurfaceAccess, CountsForEachVertex)
{
    for (RenderCoreFamily family : {FamB, FamC, FamD})
        for (uint32_t width : {4, 8})
            for (bool increments : {true, false})
                for (uint32_t channels : {0xFFu, 0x0Fu, 0xF0u}) {
                    const Case test{.family = family,
                                    .opcode = increments ? Vec4SurfaceCounterMessageIncrement
                                                         : Vec4SurfaceCounterMessageDecrement,
                                    .width = width};
                    SCOPED_TRACE(testing::Message() << int(family) << " width " << width << " channels "
                                                    << channels << " up " << increments);
                    // At width 4 there is just vertex 0, and this mask would turn it off.
                    if (width == 4 && channels == 0xF0)
                        continue;
                    SurfaceHarness harness(test);
                    // Counters are numbered from the first UAV: entry 20 with a first entry of 18
                    // is counter 2, the key used below.
                    harness.layout.firstUAV = kBinding - 2;
                    harness.units.counters[{0, 2}] = 40;
                    Registers after = harness.Run(*harness.ir, channels);
                    uint32_t counter = 40;
                    for (uint32_t vertex = 0; vertex < width / 4; ++vertex) {
                        // The bit of a vertex's first component speaks for the whole vertex.
                        if (!(channels >> 4 * vertex & 1))
                            continue;
                        // The counter is unsigned, so adding -1 wraps around to one less. From 40,
                        // incrementing vertices receive 40 and 41 and decrementing ones 39 and 38,
                        // repeated in all four components.
                        counter += increments ? 1 : -1;
                        for (uint32_t c = 0; c < 4; ++c)
                            EXPECT_EQ(harness.Of(after, harness.ir->Destination(0), 4 * vertex + c),
                                      increments ? counter - 1 : counter);
                    }
                    EXPECT_EQ((harness.units.counters[{0, 2}]), counter);
                }
}

// Enabled channels take their numbers in ascending order, and channels that are off use none up.
TEST(SurfaceAccess, CountsBesideTheBuffer)
{
    constexpr uint32_t kFirstCounter = 40; // FamA: of surfaces that have one
    for (RenderCoreFamily family : kFamilies)
        for (IROpcode opcode : {SurfaceCounterIncrement, SurfaceCounterDecrement})
            for (uint32_t width : {8, 16}) {
                SurfaceHarness harness({.family = family, .opcode = opcode, .width = width});
                harness.layout.firstSecondaryUAV = kFirstCounter;
                const uint32_t own = kFirstCounter + harness.ir->GetResourceIndex();
                // FamA counts in the first dword of a separate surface, the other families in the
                // counter attached to the buffer's own entry. Both start at 40 below, so the same
                // expectations fit either.
                Surface& surface = harness.units.surfaces[family == FamA ? own : kBinding];
                surface = Surface::Buffer({40});
                surface.counter = 40;
                const Registers after = harness.Run(*harness.ir, 0x6D6D);
                // In 0x6D6D, channels 0, 2 and 3 are the first that are on. They get 40, 41 and 42
                // when counting up, and 39, 38 and 37 when counting down.
                for (uint32_t c = 0, expected = 40; c < width; ++c) {
                    if (!(0x6D6D >> c & 1))
                        continue;
                    const bool increments = opcode == SurfaceCounterIncrement;
                    EXPECT_EQ(after.Value(harness.ir->Destination(0), c),
                              increments ? expected : expected - 1);
                    expected += increments ? 1 : -1;
                }
                // Each byte 0x6D has five bits set, hence five steps per eight channels: 45 or 35
                // at width 8, 50 or 30 at width 16.
                EXPECT_EQ(family == FamA ? surface.Dword(0) : surface.counter,
                          opcode == SurfaceCounterIncrement ? 40 + width / 8 * 5 : 40 - width / 8 * 5);
            }
}

// All channels together take a run of numbers; the answer is where it starts.
TEST(SurfaceAccess, OneMessageCountsForAll)
{
    for (RenderCoreFamily family : {FamB, FamC, FamD})
        for (bool adds : {true, false})
            for (uint32_t width : {8, 16}) {
                SurfaceHarness harness({.family = family,
                                        .opcode = adds ? SurfaceCounterAdd : SurfaceCounterSubtract,
                                        .width = width});
                harness.layout.firstUAV = kBinding;
                harness.units.counters[{0, 0}] = 40;
                // The amount is read from the last channel, and the answer is expected in the
                // first.
                harness.Of(harness.ir->Source(0), width - 1) = 6;
                const Registers after = harness.Run(*harness.ir);
                EXPECT_EQ(after.Value(harness.ir->Destination(0), 0), 40u);
                EXPECT_EQ((harness.units.counters[{0, 0}]), adds ? 46u : 34u);
                // The bit follows the slot of the access, 9, and not its number or its binding.
                EXPECT_EQ(harness.emitter.usedCounters, uint64_t{1} << 9);
            }
}

// The address is 64 bits wide with a nonzero upper half, so a message that drops the upper dword
// misses the block of memory.
TEST(SurfaceAccess, FollowsWideAddresses)
{
    constexpr uint64_t kAddress = 0x500000000;
    for (RenderCoreFamily family : {FamC, FamD})
        for (IROpcode opcode : {SurfaceReadRawAddress64, SurfaceWriteRawAddress64,
                                SurfaceAtomicAddReturnAddress64, SurfaceAtomicCompareExchangeAddress64}) {
            SCOPED_TRACE(TraitsOf(opcode).name);
            SurfaceHarness harness({.family = family, .opcode = opcode});
            auto& bytes = harness.units.memory[kAddress];
            bytes.resize(512);
            for (size_t i = 0; i < bytes.size(); ++i)
                bytes[i] = static_cast<uint8_t>(i);
            // Reads the block anew on each call, which lets it serve both before and after the
            // run. The copy avoids an unaligned or mistyped access to the bytes.
            const auto dword = [&](uint32_t offset) {
                uint32_t value;
                std::memcpy(&value, bytes.data() + offset, 4);
                return value;
            };
            const SIRSource& address = harness.ir->Source(0);
            // An address takes two dwords, so a register holds four channels. Channel 5 lies in
            // the second register at dwords 2 and 3, with 160 as the lower half and 5 as the
            // upper.
            for (uint32_t c = 0; c < 8; ++c) {
                uint32_t* place = &harness.registers.general[address.reg + c / 4][c % 4 * 2];
                place[0] = 32 * c;
                place[1] = kAddress >> 32;
            }
            const uint32_t old = dword(3 * 32);
            const SurfaceForm& form = harness.Access().Form();
            // Gives channel 3 a comparand that matches, so the exchange must go through.
            if (form.OperandCount() == 2)
                harness.Of(harness.ir->Source(1), 3) = old;
            const Registers after = harness.Run(*harness.ir, 0x0F);
            // The new value follows the comparand in source 2 for an exchange and is in source 1
            // for a write or an addition. A read has no data, and the value picked up for it is
            // not used.
            const uint32_t source = form.OperandCount() == 2 ? 2 : form.action != SurfaceAction::Read;
            const uint32_t data = harness.Of(harness.ir->Source(source), 3);
            EXPECT_EQ(dword(3 * 32), form.action == SurfaceAction::Read ? old
                                     : form.OperandCount() == 1         ? old + data
                                                                        : data);
            // Channel 4 would access byte 128, where the bytes 0x80 to 0x83 must still be in
            // place.
            EXPECT_EQ(dword(4 * 32), 0x83828180u); // its channel is off
            if (form.returns) {
                EXPECT_EQ(after.Value(harness.ir->Destination(0), 3), old);
            }
        }
    SurfaceAccess access;
    Emission wide(FamC), early(FamB);
    // Sixteen channels are refused on FamC, and FamB refuses the opcode even at eight.
    EXPECT_FALSE(CreateInstruction(wide, SurfaceReadRawAddress64, 16, {.registers = 2, .surface = &access}));
    EXPECT_FALSE(CreateInstruction(early, SurfaceReadRawAddress64, 8, {.surface = &access}));
}

// On some chips one lane after the other writes texels. All of them keep to the conditions of the access.
TEST(SurfaceAccess, WritesTexelsOneByOne)
{
    constexpr uint16_t kChosen = 0xB6;
    for (SHADER_TYPE stage : {SHADER_TYPE::Compute, SHADER_TYPE::Pixel})
        for (uint8_t group : {0, 1}) {
            SurfaceHarness harness({.family = FamA,
                                    .opcode = SurfaceWriteTyped2D,
                                    .group = group,
                                    .stage = stage,
                                    .isPredicated = true});
            // The predicate bits sit at the group's position in the flags, so group 1 needs
            // 0xB600.
            harness.registers.flags[harness.ir->ExtraSource(0).reg] = kChosen << 8 * group;
            harness.hardware.workarounds.Set(Workaround::TypedWritesPerLane);
            std::vector<uint32_t> expected = harness.units.surfaces[kBinding].Dwords();
            for (uint32_t c = 0; c < 8; ++c) {
                // Places 3 to 10 differ for each lane and cross from the first row into the
                // second. Lanes that are off are aimed too, so a write by one of them would show.
                const uint32_t place = harness.Aim(c, c + 3);
                // The two coordinates come first, so the four components start at source 2.
                for (uint32_t i = 0; i < 4 && (kChosen >> c & 1); ++i)
                    expected[place + i] = harness.Of(harness.ir->Source(2 + i), c);
            }
            harness.Run(*harness.ir);
            // Each of the eight lanes sends its message, including the three that the predicate
            // turns off.
            EXPECT_EQ(harness.units.messages.size(), 8u);
            EXPECT_EQ(harness.units.surfaces[kBinding].Dwords(), expected);
        }
}

// Pixels test a byte each and change it where they pass. What lies behind the bytes stays.
TEST(SurfaceAccess, ComparesAndWritesBytes)
{
    // The surface is entered under the slot itself here, not under the binding of 20.
    constexpr uint32_t kSlot = 9, kReference = 0x35, kMask = 0x0F, kWritten = 0xF0, kPixels = 0xB6DA;
    for (RenderCoreFamily family : {FamB, FamC, FamD})
        for (uint32_t width : {8, 16}) {
            SurfaceHarness harness({.family = family, .opcode = SurfaceByteCompareWrite, .width = width});
            auto& access = As<CIRSurfaceAccess>(*harness.ir).access;
            access.test = SurfaceAccess::ByteTest::Compare;
            access.condition = ConditionModifier::GreaterEqual;

            Registers& before = harness.registers;
            // The first register of the source holds the offsets of eight dwords, and the next one
            // the 32 bytes to be tested.
            auto* block = reinterpret_cast<uint8_t*>(before.general[harness.ir->Source(0).reg + 1].data());
            for (uint32_t i = 0; i < 32; ++i)
                block[i] = static_cast<uint8_t>(7 * i);
            for (uint32_t i = 0; i < 8; ++i)
                before.general[harness.ir->Source(0).reg][i] = 4 * i;
            const std::array<uint32_t, 3> values = {kReference, kMask, kWritten};
            std::ranges::copy(values, before.general[harness.ir->Source(1).reg].begin());
            before.general[harness.ir->Source(2).reg][7] = kPixels;

            // The surface starts with zeros and not with the bytes of the block. Bytes that fail
            // the test, or lie past the last pixel, can thus only come out right if the whole
            // block is written.
            harness.units.surfaces[kSlot] = Surface::Zeros(32);
            harness.Run(*harness.ir);
            for (uint32_t i = 0; i < 32; ++i) {
                // The reference goes on the left: 0x35 & 0x0F = 5. Pixel 1 has byte 7 and fails,
                // since 5 < 7. Pixel 3 has byte 0x15, whose masked value is 5 too, so it passes
                // and becomes 0x35 & 0xF0 = 0x30.
                const bool passes =
                    i < width && kPixels >> i & 1 && (kReference & kMask) >= (block[i] & kMask);
                EXPECT_EQ(harness.units.surfaces[kSlot].bytes[i], passes ? kReference & kWritten : block[i])
                    << i;
            }

            // Reads the result back with the same offsets. The bytes are expected in the second
            // register of the destination, the place they have in the source of the write.
            SurfaceHarness reader({.family = family, .opcode = SurfaceByteRead});
            reader.units.surfaces[kSlot] = harness.units.surfaces[kSlot];
            reader.registers.general[reader.ir->Source(0).reg] = before.general[harness.ir->Source(0).reg];
            const Registers after = reader.Run(*reader.ir);
            EXPECT_EQ(Surface::Buffer({after.general[reader.ir->Destination(0).reg + 1].begin(),
                                       after.general[reader.ir->Destination(0).reg + 1].end()})
                          .bytes,
                      harness.units.surfaces[kSlot].bytes);
        }
}

// One lane acts for all: the sum of what they ask for is in the last channel.
TEST(SurfaceAccess, OneLaneActsForAll)
{
    for (RenderCoreFamily family : kFamilies)
        for (SHADER_TYPE stage : {SHADER_TYPE::Compute, SHADER_TYPE::Pixel})
            for (IROpcode opcode : {SurfaceAtomicAddReturnRaw, SurfaceAtomicAddRaw, SurfaceAtomicAddTyped1D,
                                    SurfaceAtomicAddReturnTyped1D, SurfaceAtomicAddReturnStructured}) {
                for (uint32_t width : {8, 16}) {
                    // Typed accesses are tested with eight channels only.
                    if (width == 16 && FormOf(SurfaceFormOf(opcode).address).isTyped)
                        continue;
                    SCOPED_TRACE(testing::Message()
                                 << TraitsOf(opcode).name << int(family) << int(stage) << ' ' << width);
                    SurfaceHarness harness(
                        {.family = family, .opcode = opcode, .width = width, .stage = stage});
                    // Both settings belong together: the mask of 0xF0 below turns lane 0 off, and
                    // the message still has to act.
                    As<CIRSurfaceAccess>(*harness.ir).access.isSingleLane = true;
                    harness.ir->noMask = true;
                    // The address comes from channel 0, while the sum is put into the last channel
                    // of the data.
                    const uint32_t place = harness.Aim(0, 2);
                    const uint32_t old = harness.units.surfaces[kBinding].Dword(place);
                    const uint32_t sum =
                        harness.Of(harness.ir->Source(harness.Access().FirstDataSource()), width - 1) = 1000;
                    const Registers after = harness.Run(*harness.ir, 0xF0);
                    EXPECT_EQ(harness.units.surfaces[kBinding].Dword(place), old + sum);
                    if (harness.Access().Form().returns) {
                        EXPECT_EQ(after.Value(harness.ir->Destination(0), 0), old);
                    }
                }
            }
}

// Sources known to be constant may be folded into the instruction, which must then reach the same
// dword as with registers.
TEST(SurfaceAccess, TakesConstants)
{
    constexpr uint32_t kPlace = 64;
    for (RenderCoreFamily family : kFamilies)
        for (IROpcode opcode : {SurfaceWriteRaw, SurfaceAtomicOrRaw, SurfaceAtomicAddRaw}) {
            SCOPED_TRACE(testing::Message() << int(family) << TraitsOf(opcode).name);
            // With a single component the value is just source 1, so both sources can be replaced.
            SurfaceHarness harness({.family = family, .opcode = opcode, .components = 1});
            CConstantRegisterTable constants;
            EXPECT_EQ(constants.Insert(harness.ir->Source(0).reg, {.value = kPlace}), ErrorCode::Success);
            EXPECT_EQ(constants.Insert(harness.ir->Source(1).reg, {.value = 0xF0}), ErrorCode::Success);
            SIRFolding folding{.constants = constants};
            EXPECT_EQ(harness.ir->Fold(folding), ErrorCode::Success);
            // A sum may become one lane's work, which wants registers.
            EXPECT_EQ(folding.changes, opcode == SurfaceAtomicAddRaw ? 0u : 2u);
            if (folding.changes == 0)
                continue;
            // Byte 64 is dword 16, which holds 0x10101017. The write leaves 0xF0 there and the OR
            // leaves 0x101010F7. The test never puts either constant into a register, so the
            // result has to come from the folded operands.
            const uint32_t old = harness.units.surfaces[kBinding].Dword(kPlace / 4);
            harness.Run(*harness.ir, 1);
            EXPECT_EQ(harness.units.surfaces[kBinding].Dword(kPlace / 4),
                      opcode == SurfaceWriteRaw ? 0xF0 : old | 0xF0);
        }
}

} // namespace
} // namespace OXA::TestTools
