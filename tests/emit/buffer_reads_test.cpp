// What reads of constants and other buffers return.
#include "ir/classes/alu/transfer/transfer.h"
#include "shared/emit_harness.h"
#include "shared/platform.h"

#include <gtest/gtest.h>

#include <cstring>

namespace OXA::TestTools {
namespace {
using TestTools::kFamilies;

using enum IROpcode;
using enum RenderCoreFamily;

// How a message finds its buffer.
enum class Way
{
    Table,
    IndexedTable,
    Address,
    WideAddress, // of 64 bits; FamC and FamD
};
constexpr Way kWays[] = {Way::Table, Way::IndexedTable, Way::Address};

class BufferHarness : public EmitHarness, private IResourceBindings
{
public:
    BufferHarness(RenderCoreFamily family, uint32_t width, Way way)
        : EmitHarness(family), width(width), way(way)
    {
        emitter.SetRegisterLayout(width == 4 ? RegisterLayout::Pairs : RegisterLayout::Whole);
        emitter.stage.resources = this;
        auto& bytes = HasTable() ? units.surfaces[Entry()].bytes : units.memory[Base()];
        bytes.resize(16384);
        for (size_t i = 0; i < bytes.size(); ++i)
            bytes[i] = static_cast<uint8_t>(i * 7 + i / 256);
    }

    // The same read at a wide address has an opcode of its own.
    static IROpcode WideFormOf(IROpcode opcode)
    {
        switch (opcode) {
        case BoundPairedOffsetRead:
            return AddressPairedOffsetRead;
        case BoundPairedOffsetReadVec4:
            return AddressPairedOffsetReadVec4;
        default:
            return AddressBlockRead;
        }
    }
    RefPtr<CIRInstruction> Create(IROpcode opcode, uint32_t count)
    {
        if (way == Way::WideAddress)
            opcode = WideFormOf(opcode);
        auto ir = EmitHarness::Create(
            opcode, width,
            {.registers = count, .usesBindingTable = HasTable(), .dynamicIndex = way == Way::IndexedTable});
        auto& read = As<CIRTransfer>(*ir);
        read.access.resourceIndex = 3;
        read.access.resourceSlot = 9;
        first = read.GetHeaderRegisterCount();
        if (!HasTable()) {
            ir->SetSourceElement(read.GetPayloadSourceIndex(), 90, 2);
            Dwords(registers, 90)[2] = static_cast<uint32_t>(Base() + kAddress);
            Dwords(registers, 90)[3] = Base() >> 32;
        } else if (way == Way::IndexedTable) {
            ir->SetSourceElement(ir->SourceCount() - 1, 92, 1);
            Dwords(registers, 92)[1] = kIndex;
        }
        return ir;
    }
    uint32_t* Dwords(Registers& all, uint32_t reg) const
    {
        return all.general[0].data() + (width == 4 ? 4 : 8) * reg;
    }
    uint32_t At(uint32_t dword) const
    {
        uint32_t value;
        const auto& bytes = HasTable() ? units.surfaces.at(Entry()).bytes : units.memory.at(Base());
        std::memcpy(&value, bytes.data() + 4 * dword + (HasTable() ? 0 : kAddress), 4);
        return value;
    }

    bool HasTable() const { return way == Way::Table || way == Way::IndexedTable; }
    // Of the memory; an offset may carry over into the upper half of an address.
    uint64_t Base() const { return way == Way::WideAddress ? 0x6FFFFC000 : 0; }
    uint32_t Entry() const
    {
        return way == Way::Table ? kFirst : way == Way::IndexedTable ? kFirst + kIndex : kFlat;
    }

    const uint32_t width;
    const Way way;
    uint32_t first = 0; // source behind the header

private:
    static constexpr uint32_t kFirst = 20, kIndex = 6, kFlat = ResourceBinding::kInPayload;
    static constexpr uint32_t kAddress = 0x1234 * 2 & ~15u;

    std::optional<ResourceBinding> Find(ILRegister kind, uint32_t number, uint32_t slot) const override
    {
        if (kind != ILRegister::ConstantBuffer || number != 3 || slot != 9)
            return std::nullopt;
        return ResourceBinding{HasTable() ? kFirst : kFlat, 8};
    }
};

template <class Body>
void ForEachWay(Body body)
{
    for (RenderCoreFamily family : kFamilies)
        for (Way way : {Way::Table, Way::IndexedTable, Way::Address, Way::WideAddress}) {
            SCOPED_TRACE(testing::Message() << "family " << int(family) << ", way " << int(way));
            if (way != Way::WideAddress || family >= FamC)
                body(family, way);
        }
}

TEST(BufferReads, GiveEachChannelADword)
{
    ForEachWay([](RenderCoreFamily family, Way way) {
        for (uint32_t width : {8, 16}) {
            if (way == Way::WideAddress) // GiveEachChannelItsAddress
                continue;
            BufferHarness harness(family, width, way);
            const auto ir = harness.Create(BoundScatteredRead, width / 8);
            As<CIRTransfer>(*ir).access.component = 2;
            ir->Source(harness.first + 1).MakeImmediate(5);
            for (uint32_t i = 0; i < width; ++i)
                harness.Dwords(harness.registers, ir->Source(harness.first).reg)[i] = i * 37 % 64;
            harness.ExpectEachChannel(
                *ir, [&](const auto& s) { return harness.At(s[harness.first] + 2 + 4 * 5); }, 0xA5C3);
        }
    });
}

TEST(BufferReads, GiveEachChannelItsAddress)
{
    for (RenderCoreFamily family : {FamC, FamD})
        for (uint32_t width : {8, 16}) {
            BufferHarness harness(family, width, Way::Address);
            const auto ir =
                harness.EmitHarness::Create(AddressScatteredRead, width, {.registers = width / 8});
            auto& read = As<CIRTransfer>(*ir);
            read.access.resourceIndex = 3;
            read.access.resourceSlot = 9;
            auto& bytes = harness.units.memory[0x500000000];
            bytes = harness.units.memory[0];
            for (uint32_t i = 0; i < width; ++i) {
                uint32_t* address = harness.Dwords(harness.registers, ir->Source(0).reg) + 2 * i;
                address[0] = 4 * (i * 37 % 64);
                address[1] = 5;
            }
            const Registers after = harness.Run(*ir, 0xA5C3);
            for (uint32_t i = 0; i < width; ++i) {
                uint32_t expected;
                std::memcpy(&expected, bytes.data() + 4 * (i * 37 % 64), 4);
                EXPECT_EQ(after.Value(ir->Destination(0), i),
                          0xA5C3 >> i & 1 ? expected : harness.registers.Value(ir->Destination(0), i));
            }
        }
}

TEST(BufferReads, GiveVerticesTheSameVec4OrOneEach)
{
    ForEachWay([](RenderCoreFamily family, Way way) {
        for (bool isPaired : {false, true}) {
            BufferHarness harness(family, 8, way);
            const auto ir = harness.Create(BoundPairedOffsetRead, 1);
            As<CIRTransfer>(*ir).access.pairedOffsets = isPaired;
            ir->Source(harness.first).MakeImmediate(7);
            ir->Source(harness.first + 1).MakeImmediate(12);
            const Registers after = harness.Run(*ir);
            for (uint32_t i = 0; i < 8; ++i)
                EXPECT_EQ(after.Value(ir->Destination(0), i),
                          harness.At(4 * (isPaired && i >= 4 ? 12 : 7) + i % 4));
        }
    });
}

TEST(BufferReads, GiveEachVertexItsVec4s)
{
    ForEachWay([](RenderCoreFamily family, Way way) {
        for (uint32_t width : {4, 8})
            for (uint32_t count : {1, 2, 3, 4})
                for (uint32_t fixed : {0, 3, 0x0FFFFFFE})
                    for (bool isPaired : {false, true}) {
                        if (isPaired && width == 4)
                            continue;
                        SCOPED_TRACE(testing::Message() << "width " << width << ", " << count << " at "
                                                        << fixed << ", paired " << isPaired);
                        BufferHarness harness(family, width, way);
                        const auto ir = harness.Create(BoundPairedOffsetReadVec4, count * 8 / width);
                        As<CIRTransfer>(*ir).access.pairedOffsets = isPaired;
                        SIRSource& offset = ir->Source(harness.first);
                        offset.swizzle = ReplicateSwizzle(isPaired ? 0 : 2);
                        uint32_t* offsets = harness.Dwords(harness.registers, offset.reg);
                        offsets[offset.swizzle & 3] = 20;
                        offsets[(offset.swizzle & 3) + 4] = 31;
                        ir->Source(harness.first + 1).MakeImmediate(fixed);
                        ir->Source(harness.first + 2).MakeImmediate(9);
                        Registers after = harness.Run(*ir);
                        for (uint32_t i = 0; i < count * width; ++i) {
                            const uint32_t vertex = i % width / 4;
                            uint32_t vec4 = vertex && !isPaired ? 31 : 20;
                            vec4 += vertex && isPaired ? 9 : static_cast<int32_t>(fixed << 4) >> 4;
                            const uint32_t at = width == 4 ? i / 4 * 8 + i % 4 : i;
                            EXPECT_EQ(harness.Dwords(after, ir->Destination(0).reg)[at],
                                      harness.At(4 * (vec4 + i / width) + i % 4));
                        }
                    }
    });
}

TEST(BufferReads, GiveRunsOfRegisters)
{
    ForEachWay([](RenderCoreFamily family, Way way) {
        for (uint32_t width : {4, 8})
            for (uint32_t count : {1, 2, 3, 4, 7}) {
                SCOPED_TRACE(testing::Message() << "width " << width << ", " << count << " registers");
                BufferHarness harness(family, width, way);
                const auto ir = harness.Create(BoundBlockRead, count * 8 / width);
                ir->Source(1).MakeImmediate(11);
                Registers after = harness.Run(*ir, 0);
                for (uint32_t i = 0; i < 8 * count; ++i)
                    EXPECT_EQ(harness.Dwords(after, ir->Destination(0).reg)[i], harness.At(4 * 11 + i));
            }
    });
}

class SamplerHarness : public BufferHarness
{
public:
    SamplerHarness(RenderCoreFamily family, uint32_t width, Way way) : BufferHarness(family, width, way)
    {
        units.textures[Entry()] = {.coordinates = 1, .levels = 0};
    }
    uint32_t Component(uint32_t element, uint32_t c) const
    {
        SampleRequest request{SampleOperation::Load, SampleLevel::Given, Entry()};
        request[SampleParameter::U] = element;
        return request.Component(c);
    }
};

TEST(SamplerLoads, GiveFourComponents)
{
    for (Way way : {Way::Table, Way::IndexedTable})
        for (RenderCoreFamily family : kFamilies)
            for (uint32_t width : {8, 16}) {
                SCOPED_TRACE(testing::Message() << "family " << int(family) << ", width " << width);
                SamplerHarness harness(family, width, way);
                const auto ir = harness.Create(SamplerLoad, width / 2);
                ir->Source(1).MakeImmediate(3);
                const Registers after = harness.Run(*ir, 0xA5C3);
                for (uint32_t i = 0; i < 4 * width; ++i) {
                    const uint32_t channel = i % width;
                    const uint32_t element = harness.registers.Value(ir->Source(0), channel) + 3;
                    EXPECT_EQ(after.Value(ir->Destination(0), i),
                              0xA5C3 >> channel & 1 ? harness.Component(element, i / width)
                                                    : harness.registers.Value(ir->Destination(0), i));
                }
            }
}

TEST(SamplerLoads, GiveEachVertexItsVec4s)
{
    for (Way way : kWays)
        for (RenderCoreFamily family : kFamilies)
            for (uint32_t width : {4, 8})
                for (uint32_t count : {1, 3, 4}) {
                    SCOPED_TRACE(testing::Message() << "family " << int(family) << ", width " << width << ", "
                                                    << count << " registers");
                    SamplerHarness harness(family, width, way);
                    const auto ir = harness.Create(SamplerLoadVec4, count * 8 / width);
                    if (harness.first != 0)
                        harness.Dwords(harness.registers, ir->Source(0).reg)[2] = 0; // no texel offsets
                    SIRSource& offset = ir->Source(harness.first);
                    offset.swizzle = ReplicateSwizzle(1);
                    ir->Source(harness.first + 1).MakeImmediate(5);
                    Registers after = harness.Run(*ir);
                    for (uint32_t i = 0; i < count * width; ++i) {
                        const uint32_t vertex = i % width / 4;
                        const uint32_t element =
                            harness.Dwords(harness.registers, offset.reg)[4 * vertex + 1] + 5 + i / width;
                        const uint32_t at = width == 4 ? i / 4 * 8 + i % 4 : i;
                        EXPECT_EQ(harness.Dwords(after, ir->Destination(0).reg)[at],
                                  harness.Component(element, i % 4));
                    }
                }
}

// The compute prologue knows the entry of the table, and no register of the program.
TEST(BufferReads, TakeTheEntryFromThePayload)
{
    BufferHarness harness(FamC, 8, Way::IndexedTable);
    const auto ir = harness.Create(BoundBlockReadPrologue, 1);
    harness.emitter.stage.resources = nullptr;
    harness.registers.general[92][1] = harness.Entry();
    EXPECT_EQ(harness.Run(*ir).general[ir->Destination(0).reg][5], harness.At(5));
}

TEST(BufferReads, FailForUnknownBuffers)
{
    BufferHarness harness(FamA, 8, Way::Table);
    const auto ir = harness.Create(BoundBlockRead, 1);
    As<CIRTransfer>(*ir).access.resourceIndex = 4;
    EXPECT_EQ(ir->EmitNativeCode(harness.emitter), ErrorCode::Failure);
}

} // namespace
} // namespace OXA::TestTools
