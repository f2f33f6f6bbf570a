// What requests of media programs send, and where their answers go.
#include "ir/classes/compute/compute_message.h"
#include "shared/emit_harness.h"

#include <gtest/gtest.h>

#include <cstring>

namespace OXA::TestTools {
namespace {

using enum IROpcode;
using enum RenderCoreFamily;
using Dwords = std::vector<uint32_t>;

// One message instruction with the registers it reads and the surface bindings it asks for. Find
// answers the emitter's questions about surfaces, so a test changes sources or bindings first and
// then compares the payload that Send returns with dwords gathered by From.
struct Request : EmitHarness, private IResourceBindings
{
    Request(RenderCoreFamily family, IROpcode opcode, uint32_t width = 16)
        : EmitHarness(family), ir(Create(opcode, width, {.registers = width / 8}))
    {
        // The emitter keeps a pointer to this very object, so a Request must stay where it was
        // built.
        emitter.stage.resources = this;
        if (ir)
            As<CIRComputeMessage>(*ir).subject.surfaces = {4, 5, 6};
    }

    std::optional<ResourceBinding> Find(ILRegister, uint32_t number, uint32_t) const override
    {
        // Surfaces 4, 5 and 6 from the constructor map to bindings 30, 31 and 32; at() throws for
        // a number outside that range.
        return ResourceBinding{bindings.at(number - 4)};
    }
    uint32_t Value(uint32_t source, uint32_t dword) const
    {
        // Dwords count on across registers: dword 13 is dword 5 of the source's second register.
        return registers.general[ir->Source(source).reg + dword / 8][dword % 8];
    }
    Dwords From(uint32_t source, uint32_t firstRegister, uint32_t count) const
    {
        Dwords dwords;
        for (uint32_t i = 0; i < 8 * count; ++i)
            dwords.push_back(Value(source, 8 * firstRegister + i));
        return dwords;
    }
    // Sends the message, checks that only its answer and the payload change, and returns the payload.
    Dwords Send()
    {
        // Only channels 5 and 10 are on, yet whole registers are compared, so a payload move that
        // obeyed the channel mask would show.
        const Registers after = Run(*ir, 0x0420);
        const Message& message = units.messages.back();
        Registers expected = registers;
        const Response answer = MadeUpAnswer(message);
        for (size_t i = 0; i < answer.size(); ++i)
            std::memcpy(&expected.general[ir->Destination(0).reg + i], answer[i].bytes.data(), 32);
        const SIRDestination& payload = ir->Destination(1);
        EXPECT_EQ(message.payload.size(), payload.span);
        // The message is built in these registers, so whatever the run left in them is accepted;
        // callers check the contents as they were sent.
        for (uint32_t reg = payload.reg; reg < payload.reg + payload.span; ++reg)
            expected.general[reg] = after.general[reg];
        EXPECT_EQ(after.ChangesSince(expected), "");
        Dwords sent;
        for (unsigned reg = 0; reg < message.payload.size(); ++reg)
            for (unsigned i = 0; i < 8; ++i)
                sent.push_back(message.Dword(reg, i));
        return sent;
    }

    RefPtr<CIRInstruction> ir;
    std::vector<uint32_t> bindings = {30, 31, 32};
};

// The two vectors must differ, since inserting a vector's own range into itself is undefined.
void Append(Dwords& to, const Dwords& more) { to.insert(to.end(), more.begin(), more.end()); }

TEST(ComputeMessages, SendTheirParameters)
{
    struct Case
    {
        IROpcode opcode;
        unsigned target, surfaces, parameters, response, type, mode = 0;
    };
    for (RenderCoreFamily family : {FamC, FamD})
        for (const Case& c : {
                 Case{Target8TwoSurfacesMode0, 8, 2, 3, 7, 2},
                 {Target8ThreeSurfacesMode0, 8, 3, 3, 7, 2},
                 {Target8TwoSurfacesMode1, 8, 2, 3, 9, 2, 1},
                 {Target8ThreeSurfacesMode1, 8, 3, 3, 11, 2, 1},
                 {Target8TwoSurfacesMode2, 8, 2, 4, 7, 2, 2},
                 {Target8ThreeSurfacesMode2, 8, 3, 5, 7, 2, 2},
                 {Target8TwoSurfacesMode3, 8, 2, 4, 9, 2, 3},
                 {Target8ThreeSurfacesMode3, 8, 3, 5, 11, 2, 3},
                 {Target13TwoSurfacesType3, 13, 2, 4, 7, 3},
                 {Target13ThreeSurfacesType3, 13, 3, 4, 7, 3},
                 {Target13OneSurfaceType1, 13, 1, 4, 7, 1},
                 {Target13TwoSurfacesType1, 13, 2, 4, 7, 1},
                 {Target13ThreeSurfacesType1, 13, 3, 4, 7, 1},
             }) {
            SCOPED_TRACE(testing::Message() << TraitsOf(c.opcode).name << int(family));
            Request request(family, c.opcode);
            // Parameter 1 is sent as payload registers 2 and 3, which is where it now already
            // lies. Writing another parameter over it too early would break the comparison.
            request.ir->Source(1).reg = request.ir->Destination(1).reg + 2; // one lies in the payload
            Dwords expected;
            for (uint32_t i = 0; i < c.parameters; ++i)
                Append(expected, request.From(i, 0, 2));
            EXPECT_EQ(request.Send(), expected);
            const Message& message = request.units.messages.back();
            EXPECT_EQ(message.target, c.target);
            EXPECT_EQ(message.ResponseLength(), c.response);
            // Two surfaces in mode 1 of target 8 give 0x1E | 0x4000 | 0x8000 | 0x80000 = 0x8C01E.
            // Only the first binding, 30, appears here, which is why the others have to follow it.
            EXPECT_EQ(message.Field(0, 19), 30 | c.type << 13 | c.mode << 15 | 1 << 19);

            // Its surfaces must lie side by side.
            for (uint32_t apart = 1; apart < 3; ++apart) {
                request.bindings = {30, 31, 32};
                // A 40 breaks the row 30, 31, 32 at one place. With two surfaces, moving the
                // second must fail and moving the third must not matter; with one surface neither
                // matters.
                request.bindings[apart] = 40;
                EXPECT_EQ(Ok(request.ir->EmitNativeCode(request.emitter)), apart >= c.surfaces);
            }
        }
}

TEST(ComputeMessages, SendCoordinatesInTheHeader)
{
    Request old(FamA, ComputeRequest);
    As<CIRComputeMessage>(*old.ir).subject.control = 5;
    old.ir->Source(2).MakeImmediate(7);
    Dwords expected = old.From(0, 0, 3);
    // Three registers come from source 0, and two registers of zeros fill the payload up to five.
    expected.resize(40);
    // Adds to both 16-bit halves separately: 0x0001FFFF plus 1 and 2 gives 0x00030000, because the
    // carry of the low half is dropped.
    const auto sum = [](uint32_t words, uint32_t low, uint32_t high) {
        return ((words + low) & 0xFFFF) | ((words >> 16) + high) << 16;
    };
    expected[0] = sum(expected[0], old.Value(3, 0), old.Value(4, 0));
    expected[2] = sum(expected[2], old.Value(1, 0), 7);
    EXPECT_EQ(old.Send(), expected);
    EXPECT_EQ(old.units.messages.back().Field(0, 31),
              30u | 5 << 8 | 3 << 11 | 1 << 13 | 1 << 19 | 6 << 20 | 5 << 25);
    // FamB has no such instruction at width 8, so creation must yield null.
    EXPECT_FALSE(CreateInstruction(Emission(FamB), ComputeRequest, 8, {}));

    for (RenderCoreFamily family : {FamB, FamC, FamD}) {
        SCOPED_TRACE(int(family));
        // The header of FamB is one register shorter, so what follows it starts eight dwords
        // earlier.
        const uint32_t header = family == FamB ? 3 : 4;
        Request parts(family, ComputeRequestInParts);
        expected = parts.From(0, 0, header);
        expected[0] = sum(expected[0], parts.Value(2, 0), parts.Value(3, 0));
        Append(expected, parts.From(1, 0, 2));
        EXPECT_EQ(parts.Send(), expected);

        Request next(family, ComputeRequestContinued);
        expected = next.From(0, 0, header);
        expected[3] |= 0x40000;
        // The first register of source 1 gives only two bytes, from its dwords 0 and 6, to the low
        // half of dword 21; the high half stays. Its next four registers follow the header whole.
        expected[21] = (expected[21] & 0xFFFF0000) | (next.Value(1, 0) & 0xFF) | (next.Value(1, 6) & 0xFF00);
        Append(expected, next.From(1, 1, 4));
        EXPECT_EQ(next.Send(), expected);
    }
}

TEST(ComputeMessages, SendCoordinatesBehindTheHeader)
{
    for (RenderCoreFamily family : {FamB, FamC, FamD})
        for (bool hasEight : {false, true})
            for (bool hasLast : {false, true}) {
                SCOPED_TRACE(testing::Message()
                             << int(family) << " eight " << hasEight << " last " << hasLast);
                Request request(family,
                                hasEight ? ComputeRequestEightCoordinates : ComputeRequestTwoCoordinates);
                const uint32_t header = request.ir->Source(0).span, count = hasEight ? 8 : 2;
                // A span of 0 takes a source away: sources 4 to 8 of the eight, or the second of
                // the two.
                if (!hasLast)
                    for (uint32_t i = hasEight ? 4 : 2; i <= count; ++i)
                        request.ir->Source(i).span = 0;
                // Four registers follow the header, and what is not filled below, such as dword 8
                // and dwords 20 to 31, must be sent as zero.
                Dwords expected = request.From(0, 0, header), behind(32);
                // The full set of eight is one register, copied as it is. Otherwise coordinates
                // are placed singly: side by side if the last one is there, else in every second
                // dword, so three of them go to dwords 0, 2 and 4.
                if (hasEight && hasLast)
                    std::ranges::copy(request.From(1, 0, 1), behind.begin());
                else
                    for (uint32_t i = 1; i <= count; ++i)
                        if (request.ir->Source(i).IsRegister())
                            behind[(i - 1) * (hasLast ? 1 : 2)] = request.Value(i, 0);
                // Two sources share this dword: the low 24 bits come from one and the top 8 from
                // the next.
                behind[9] =
                    (request.Value(count + 1, 0) & 0xFFFFFF) | (request.Value(count + 2, 0) & 0xFF000000);
                for (uint32_t i = 1; i < 7; ++i)
                    behind[9 + i] = request.Value(count + 2, i);
                // Each lane gives its top byte, packed four to a dword: lane 6 lands in bits 16 to
                // 23 of dword 17.
                for (uint32_t lane = 0; lane < 16; ++lane)
                    behind[16 + lane / 4] |= request.Value(count + 3, lane) >> 24 << 8 * (lane % 4);
                Append(expected, behind);
                EXPECT_EQ(request.Send(), expected);
            }
}

} // namespace
} // namespace OXA::TestTools
