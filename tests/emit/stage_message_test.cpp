// What kernels of the vec4 path send to their stage's data and read from it.
#include "ir/classes/message/stage_message.h"
#include "shared/emit_harness.h"
#include "shared/platform.h"

#include <gmock/gmock.h>

#include <cstring>

namespace OXA::TestTools {
namespace {
using TestTools::kFamilies;

using enum IROpcode;
using enum RenderCoreFamily;
using Dwords = std::vector<uint32_t>;

// One IR register is a general one, or half of one.
class StageHarness : public EmitHarness
{
public:
    // Keeps a copy of each message that the kernel sends and answers it with the same register as
    // often as the message asks for. The callback holds this, so a harness must stay where it was
    // built. It reads response at the time of the message, which lets a test fill that in after
    // construction.
    StageHarness(RenderCoreFamily family, bool isPaired) : EmitHarness(family), perRegister(isPaired ? 2 : 1)
    {
        emitter.SetRegisterLayout(isPaired ? RegisterLayout::Pairs : RegisterLayout::Whole);
        target = [this](const Message& message) -> std::optional<Response> {
            sent.push_back(message);
            return Response(message.ResponseLength(), response);
        };
    }

    // Builds the instruction, sets its access and then assigns registers. The result of the
    // creation isn't checked here, so callers pass a number of sources that fits; refusals are
    // tested with CreateInstruction directly.
    RefPtr<CIRInstruction> CreateMessage(IROpcode opcode, uint32_t sources, const SStageAccess& access)
    {
        auto ir =
            CreateInstruction(*this, opcode, 8 / perRegister, {.registers = perRegister, .sources = sources});
        As<CIRVec4StageMessage>(*ir).access = access;
        AssignRegisters(*ir);
        return ir;
    }
    Dwords Value(const Registers& all, uint32_t reg, uint32_t span = 1) const
    {
        // In pairs, register 61 is the upper half of general register 30 and starts at its dword
        // 4. A span of 2 then covers 8 dwords, the same as one whole register.
        const uint32_t* first = all.general[reg / perRegister].data() + reg % perRegister * 4;
        return {first, first + 8 / perRegister * span};
    }
    Dwords Value(const Registers& all, const SIROperand& operand) const
    {
        return Value(all, operand.reg, operand.span);
    }
    // Of the last message, in the order of the payload.
    Dwords Payload() const
    {
        // Adds eight dwords for each register sent, so a last half register that carries no value
        // is included and tests have to cut it off before they compare.
        Dwords dwords;
        for (const RegisterBytes& reg : sent.back().payload) {
            dwords.resize(dwords.size() + 8);
            std::memcpy(&*dwords.end() - 8, reg.data(), 32);
        }
        return dwords;
    }

    const uint32_t perRegister;
    std::vector<Message> sent;
    // Stands for each register of a reply, however long the reply is.
    ResponseRegister response;
};

Dwords operator+(Dwords a, const Dwords& b)
{
    a.insert(a.end(), b.begin(), b.end());
    return a;
}

// Sends from no value up to 14 registers of them, which makes 15 with the header. Pairs fit twice
// as many values into the same space. Each round mixes sources that need moving with ones that
// don't.
TEST(StageMessages, CarryTheHeaderAndEveryValue)
{
    // The fixed seed gives the same choices on each run of the test, so a failure can be repeated.
    std::mt19937 random(7);
    for (RenderCoreFamily family : kFamilies)
        for (bool isPaired : {false, true})
            for (uint32_t values = 0; values <= 14u * (1 + isPaired); ++values) {
                SCOPED_TRACE(testing::Message() << int(family) << (isPaired ? " pairs " : " ") << values);
                StageHarness harness(family, isPaired);
                const auto ir = harness.CreateMessage(Vec4StageWrite, values + 1, {.offset = 5});
                Dwords expected = harness.Value(harness.registers, ir->Source(0));
                const uint32_t payload = ir->Destination(0).reg;
                for (uint32_t i = 1; i <= values; ++i) {
                    // Neighbours, the same value again, and values that lie in the payload already.
                    const uint32_t choice = random() % 4;
                    // Choice 0 is the very slot that value i gets, just behind the header: with
                    // whole registers, value 1 at payload + 1. Choice 1 repeats the source before
                    // it, and the rest come from 60 to 67, where neighbours turn up by chance.
                    ir->Source(i).reg = choice == 0   ? payload + harness.perRegister + i - 1
                                        : choice == 1 ? ir->Source(i - 1).reg
                                                      : 60 + random() % 8;
                    // The source before may be the header or a slot of the payload. Repeating it
                    // would make value i read a place that belongs to another part of the message,
                    // so 70 takes its place.
                    if (ir->Source(i).reg < 60 && choice == 1)
                        ir->Source(i).reg = 70;
                    expected = expected + harness.Value(harness.registers, ir->Source(i));
                }
                harness.Run(*ir);
                ASSERT_EQ(harness.sent.size(), 1u);
                Dwords payloadSent = harness.Payload();
                // Messages consist of whole registers. Three values in pairs make 8 + 12 = 20
                // dwords, which go out as 24; the last four carry no value and are dropped before
                // the comparison.
                EXPECT_EQ(payloadSent.size(), (expected.size() + 7) / 8 * 8);
                payloadSent.resize(expected.size());
                EXPECT_EQ(payloadSent, expected);
            }
}

TEST(StageMessages, TellWhatIsWritten)
{
    struct Case
    {
        RenderCoreFamily family;
        bool isPaired;
        SStageAccess access;
        uint32_t descriptor;
    };
    // The offset appears shifted, 3 as 0x18. For 0x7FF the shift is three bits on FamA, giving
    // 0x3FF8, but four on FamC, giving 0x7FF0. The second and third rows differ in layout: four
    // values take two registers in pairs and four otherwise.
    const Case cases[] = {
        {FamA, false, {.endOfThread = true, .releasesInput = true}, 0x8A084000},
        {FamB, true, {.offset = 3}, 0x06080018},
        {FamB, false, {.offset = 3, .isInterleaved = false}, 0x0A080018},
        {FamA, false, {.offset = 0x7FF, .addsHeaderOffset = true}, 0x0A097FF8},
        {FamC, false, {.offset = 0x7FF, .addsHeaderOffset = true}, 0x0A0AFFF0},
    };
    for (const Case& c : cases) {
        StageHarness harness(c.family, c.isPaired);
        const auto ir = harness.CreateMessage(Vec4StageWrite, 5, c.access);
        harness.Run(*ir);
        EXPECT_EQ(harness.sent.back().descriptor, c.descriptor) << std::hex << harness.sent.back().descriptor;
        EXPECT_EQ(harness.sent.back().target, 6u);
    }
}

// A single vec4 lies in one half of a register, and the header says in which.
TEST(StageMessages, PatchTheHeaderForHalfRegisters)
{
    for (RenderCoreFamily family : kFamilies)
        for (bool isPaired : {false, true})
            for (IROpcode opcode : {Vec4StageWritePatched, Vec4StageRead})
                for (bool isInPlace : {false, true}) {
                    SCOPED_TRACE(testing::Message() << int(family) << (isPaired ? " pairs " : " ")
                                                    << TraitsOf(opcode).name << isInPlace);
                    StageHarness harness(family, isPaired);
                    const bool isRead = opcode == Vec4StageRead;
                    const auto ir = harness.CreateMessage(opcode, 2, {.offset = 9});
                    // The last destination is where the header for the message is prepared, so
                    // here the header already lies where it is to be patched.
                    if (isInPlace)
                        ir->Source(0).reg = ir->Destination(ir->DestinationCount() - 1).reg;
                    for (uint32_t i = 0; i < 8; ++i)
                        harness.response.bytes[4 * i] = static_cast<uint8_t>(i);

                    Dwords header = harness.Value(harness.registers, ir->Source(0));
                    // Only the paired layout changes the header, by clearing bit 16 of dword 5.
                    // With whole registers it has to go out as it was.
                    if (isPaired)
                        header[5] &= ~0x10000u;
                    const Registers after = harness.Run(*ir);
                    Dwords expected = header;
                    // A read sends the header alone; the second source isn't part of its payload.
                    if (!isRead)
                        expected = expected + harness.Value(harness.registers, ir->Source(1));
                    Dwords payload = harness.Payload();
                    payload.resize(expected.size());
                    EXPECT_EQ(payload, expected);
                    if (isPaired) {
                        // The flag serves as an index: a read has its data in destination 0 and
                        // the header in 1, a write has the header in 0. The patched header must
                        // still be there after the message.
                        EXPECT_EQ(harness.Value(after, ir->Destination(isRead)), header);
                    }
                    if (isRead) {
                        EXPECT_EQ(harness.Value(after, ir->Destination(0)), (Dwords{0, 1, 2, 3, 4, 5, 6, 7}));
                    }
                }
}

TEST(StageMessages, TakeDescriptorsFromRegisters)
{
    for (RenderCoreFamily family : kFamilies)
        for (bool isPaired : {false, true})
            for (bool returns : {false, true}) {
                StageHarness harness(family, isPaired);
                const auto ir = harness.CreateMessage(
                    returns ? Vec4StageIndirectWithResponse : Vec4StageIndirect, 2, {.offset = 99});
                ir->Source(1).reg = 61;
                // Picks component 2 of the register. In pairs, 61 is the upper half of general
                // register 30, so that component is dword 4 + 2 = 6, which the next line fills.
                ir->Source(1).swizzle = ReplicateSwizzle(2);
                harness.registers.general[61 / harness.perRegister][isPaired ? 6 : 2] = 0x3FF8;
                harness.Run(*ir);
                // The register gives 0x3FF8, and the instruction adds 0x02080004, or 0x02180005
                // with a response. The offset 99 set above must leave no trace.
                EXPECT_EQ(harness.sent.back().descriptor, returns ? 0x0218'3FFDu : 0x0208'3FFCu);
                EXPECT_EQ(harness.Payload(), harness.Value(harness.registers, ir->Source(0)));
            }
}

TEST(StageMessages, RefuseWhatDoesNotFit)
{
    StageHarness harness(FamA, false);
    EXPECT_FALSE(CreateInstruction(harness, Vec4StageWrite, 8, {.sources = 0}));
    // One header and 15 values would make 16 registers, one more than the longest message that
    // CarryTheHeaderAndEveryValue sends.
    EXPECT_FALSE(CreateInstruction(harness, Vec4StageWrite, 8, {.sources = 16}));
    const auto ir = harness.CreateMessage(Vec4StageWrite, 3, {});
    // Spans can change after creation, so a value wider than one register is refused only when
    // code is emitted.
    ir->Source(2).span = 2;
    EXPECT_EQ(ir->EmitNativeCode(harness.emitter), ErrorCode::Failure);
}

} // namespace
} // namespace OXA::TestTools
