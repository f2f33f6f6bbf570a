// Pixel shaders from bytecode to the colours that their kernels write.
#include "frontend/bytecode_text.h"
#include "frontend/direct3d12_client.h"
#include "frontend/direct3d_client.h"
#include "frontend/pixel_client.h"
#include "shared/random_programs.h"

#include <functional>
#include <limits>
#include <set>

namespace OXA::TestTools {
namespace {

using enum OperandType;

// One thread has eight pixels in two squares side by side, of which the left one starts at x = 4.
constexpr uint32_t kPixels = 8;
constexpr uint32_t kFirstX = 4;
constexpr uint32_t kConstantInput = 1 << 11, kLinearInput = 2 << 11;
constexpr uint32_t kMayRefactor = 1 << 11; // a global flag: most compilers set it

// Runs kernel 0 in a single thread whose registers Run fills by hand, in the order in which the
// kernel expects them. Programs come without their last Ret, which Compile adds. One output lives
// at a time: tests that compile again delete the old one first.
class Direct3DPixel : public testing::TestWithParam<RenderCoreFamily>
{
protected:
    Direct3DClient client{GetParam()};
    // By register, with a plane for each of the four components. Run takes those that the record
    // declares, and a register without an entry gets empty planes, since operator[] makes them.
    std::map<uint32_t, std::array<Plane, 4>> inputs;
    SCompilerOutputCommon* output = nullptr;
    SPixelOutputExtension* extension = nullptr;
    // Shared by all runs of a test. Run clears only the pixels, so a test that looks at samples or
    // messages clears those itself.
    SharedUnits units;
    bool isFrontFacing = true;
    uint32_t systemValues = 0; // a bit for each input that no corner sets up
    // A bit for each pixel that the primitive covers. The others may still run for their
    // neighbours, but write nothing.
    uint32_t coveredPixels = 0xFF;
    uint32_t firstHeaderDword = 0; // four bits for each square of pixels: its sample, from FamC on

    ~Direct3DPixel() override
    {
        // Also frees what a pipeline's client may have compiled, as that client is gone by now.
        // Deleting must set both pointers to null.
        client.functions.deletePixelOutput(&output, &extension);
        EXPECT_FALSE(output || extension);
    }
    const SCompilerOutputPixelShader_FamA& Record() const
    {
        // The common part stands at the start of the record, and the same layout is read for each
        // generation here.
        return *reinterpret_cast<const SCompilerOutputPixelShader_FamA*>(output);
    }
    bool Compile(BytecodeProgram& program, const SD3D10PixelByteTest* byteTest = nullptr,
                 OPTIMIZER_LEVEL level = OPTIMIZER_LEVEL::Default)
    {
        // Changes the program of the caller, so one that is compiled several times has to be
        // copied before.
        program.Add(Opcode::Ret);
        return client.functions.compilePixelShader(client.compiler, program.Tokens(), nullptr, nullptr, level,
                                                   SIMD_LEVEL::All, &byteTest, &output, &extension);
    }

    // For generations that have it.
    void Compile(BytecodeProgram& program, Direct3D12Client& pipeline,
                 SIMD_LEVEL widths = SIMD_LEVEL::Simd8Only)
    {
        program.Add(Opcode::Ret);
        // A failed assertion leaves only this function. A test that mustn't go on then wraps its
        // call in ASSERT_NO_FATAL_FAILURE.
        ASSERT_TRUE(pipeline.functions.compilePixelShader(
            pipeline.compiler, program.Tokens(), pipeline.Pipeline(), nullptr, nullptr,
            OPTIMIZER_LEVEL::Default, widths, &output, &extension));
    }
    // For the other generations the tests of pipelines return early, and count as passed without a
    // check.
    bool IsForDirect3D12() const
    {
        return GetParam() == RenderCoreFamily::FamB || GetParam() == RenderCoreFamily::FamC;
    }
    std::vector<std::vector<uint32_t>> prepared; // registers that only a pipeline of Direct3D 12 brings

    // For inputs that vary with the perspective of the pixel, or not at all.
    std::vector<PixelWrite> Run()
    {
        const SCompilerOutputPixelShader_FamA& record = Record();
        client.PutConstantBuffers(*output, units);
        // Only kernel 0 runs here, with all eight channels on: (1 << 8) - 1 is 0xFF. Coverage
        // comes separately, in the header.
        NativeThread thread({static_cast<const uint8_t*>(record.code.kernels[0]), record.code.kernelBytes[0]},
                            static_cast<Family>(GetParam()), units.Target(), (1 << kPixels) - 1);
        // Comes in front of the payload, so that what is set below stands.
        FillRegisters(thread);
        // Bit 15 of the first dword marks a back face.
        thread.SetRegister(0, std::vector<uint32_t>{isFrontFacing ? 0 : 1u << 15, 0, 0, 0, 0, 0, 0, 0});
        std::vector<uint32_t> header = {firstHeaderDword, 0, 0, 0, 0, 0, 0, coveredPixels};
        // Dwords 2 and 3 get the places of the two squares, x = 4 and x = 6.
        for (uint32_t quad = 0; quad < kPixels / 4; ++quad)
            header[2 + quad] = kFirstX + 2 * quad;
        thread.SetRegister(1, header);
        uint32_t next = 2;
        // The two weights of the pixels take a register each, but only where the record wants
        // them. So this part of the payload ends in front of register 4, or of register 2 without
        // them.
        for (uint32_t axis = 0; axis < 2 && record.barycentrics[0]; ++axis) {
            std::array<float, kPixels> values;
            for (uint32_t i = 0; i < kPixels; ++i)
                values[i] = PixelClient::PositionOf(i, 0)[axis];
            thread.SetFloats(next++, values);
        }
        EXPECT_EQ(next, record.payloadRegisters[0]);
        const std::vector<float> constants = client.GatheredConstants(*output);
        // A record without the flag must have no constants to send. The reverse is allowed, since
        // registers that a pipeline brings may set it too.
        EXPECT_TRUE(record.hasConstants || constants.empty());
        // A register holds eight floats, and subspan needs all eight, so the constants have to
        // come in whole registers.
        for (size_t i = 0; i < constants.size(); i += 8)
            thread.SetFloats(next++, std::span(constants).subspan(i, 8));
        // These lie behind the gathered constants and in front of the attributes. Each one moves
        // the attributes by a register, so a missing or spare entry makes the kernel read wrong
        // inputs.
        for (const std::vector<uint32_t>& dwords : prepared)
            thread.SetRegister(next++, dwords);
        uint32_t attributes = 0;
        for (uint32_t reg = 0; reg < SCompilerOutputCommon::kInputs; ++reg) {
            // Inputs that aren't declared take no registers here, nor do system values.
            if (!((record.common.declaredInputs & ~systemValues) >> reg & 1))
                continue;
            // The bits of constantAttributes count attributes, not registers: if only bits 1 and 3
            // are declared, v1 is attribute 0 and v3 is attribute 1. Each attribute has two
            // registers.
            TestTools::SetAttribute(thread, next, inputs[reg], record.constantAttributes >> attributes++ & 1);
            next += 2;
        }
        EXPECT_EQ(attributes, record.attributes);
        // Otherwise the result would include the writes of the run before.
        units.pixels.clear();
        thread.Run();
        EXPECT_THAT(thread.notes, testing::IsEmpty());
        return units.pixels;
    }
};

// Registers 0 and 2 have no meaning, and take their places all the same.
TEST_P(Direct3DPixel, InterpolatesInputsBetweenHoles)
{
    // The constant input comes out as 8 in each pixel, 5 + 3 of its plane, and not as the plane's
    // last number alone.
    const Plane varying = {2, 1, 0.5f}, constant = {4, 5, 3};
    inputs[1] = {varying, varying, varying, varying};
    inputs[3] = {constant, constant, constant, constant};
    client.buffers[1] = {Vec4{1, 2, 3, 4}};
    BytecodeProgram program(ProgramType::Pixel);
    program.Add(Opcode::DclConstantBuffer, {Element(ConstantBuffer, 1, 1)});
    program.Add(Opcode::DclInputPs, {Masked(Input, 1)}, {kLinearInput});
    program.Add(Opcode::DclInputPs, {Masked(Input, 3)}, {kConstantInput});
    program.Add(Opcode::DclOutput, {Masked(Output, 0)});
    program.Add(Opcode::Mad,
                {Masked(Output, 0), Swizzled(Input, 1), Element(ConstantBuffer, 1, 0), Swizzled(Input, 3)});
    ASSERT_TRUE(Compile(program));
    // No byte test was passed, and the extension stays empty.
    EXPECT_EQ(extension->size, 0);

    const std::vector<PixelWrite> pixels = Run();
    ASSERT_EQ(pixels.size(), kPixels);
    for (const PixelWrite& pixel : pixels) {
        const float value = varying.At(PixelClient::PositionOf(pixel.pixel, 0));
        // Row 0 of the buffer multiplies the components by 1 to 4, and 8 is added to each: a pixel
        // with 1.5 gets 9.5, 11, 12.5 and 14.
        EXPECT_EQ(ColorOf(pixel), (Vec4{value + 8, 2 * value + 8, 3 * value + 8, 4 * value + 8}));
    }
}

// The compiler sends them with the payload, of kernels of any width.
TEST_P(Direct3DPixel, KernelsShareConstantsThatTheProgramUsesOften)
{
    constexpr uint32_t kSteps = 6, kNonZero = 1 << 18;
    const TokenList input = Swizzled(Input, 1), sum = Masked(Temp, 0);
    // The same four numbers occur in twelve instructions, two in each of the six blocks, which
    // makes them worth a place in the payload.
    const TokenList part = Immediate({0.375f, 0.375f, 0.375f, 0.375f});
    const Plane plane = {2, 1, -201};
    inputs[1] = {plane, plane, plane, plane};
    BytecodeProgram program(ProgramType::Pixel);
    program.Add(Opcode::DclInputPs, {Masked(Input, 1)}, {kLinearInput});
    program.Add(Opcode::DclOutput, {Masked(Output, 0)});
    program.Add(Opcode::DclTemps, {}, {.words = {2}});
    program.Add(Opcode::Mov, {sum, input});
    for (uint32_t i = 0; i < kSteps; ++i) {
        const auto limit = std::bit_cast<uint32_t>(static_cast<float>(i));
        // Each block is for pixels whose x lies above its own number, 0 to 5. The limits differ,
        // so of the literals only part is shared by the blocks.
        program.Add(Opcode::Lt, {Masked(Temp, 1, 1), Immediate(limit), Selected(Input, 1, 0)});
        program.Add(Opcode::If, {Selected(Temp, 1, 0)}, {kNonZero});
        program.Add(Opcode::Mad, {sum, Swizzled(Temp, 0), input, part});
        program.Add(Opcode::Mad, {sum, Swizzled(Temp, 0), part, input}).Add(Opcode::EndIf);
    }
    program.Add(Opcode::Mov, {Masked(Output, 0), Swizzled(Temp, 0)});
    ASSERT_TRUE(Compile(program));
    // The second width has to exist too, although only the first one runs below.
    EXPECT_TRUE(Record().code.isPresent[1]);
    for (const PixelWrite& pixel : Run()) {
        const float value = plane.At(PixelClient::PositionOf(pixel.pixel, 0));
        float expected = value;
        for (uint32_t i = 0; i < kSteps; ++i)
            if (static_cast<float>(i) < value)
                expected = (expected * value + 0.375f) * 0.375f + value;
        // The kernel may round a multiplication and its addition once, and the C++ code twice, so
        // the last bits may differ.
        EXPECT_FLOAT_EQ(ColorOf(pixel)[0], expected) << value;
    }
}

// Front faces change the bytes of pixels that pass, back faces those of pixels that fail. Discarded pixels
// and those of other threads keep theirs.
TEST_P(Direct3DPixel, TestsAndChangesAByteForEachPixel)
{
    constexpr uint32_t kSurface = 1; // behind the only render target
    // Front faces take the first reference and back faces the second, both with the same two
    // masks.
    constexpr uint32_t kCompared = 0x0F, kWritten = 0xF1, kReferences[2] = {0x25, 0x33};
    constexpr uint32_t kLess = 2, kGreaterEqual = 7, kTestNonZero = 1 << 18;
    const auto bits = [](uint32_t value) { return std::bit_cast<float>(value); };
    // The program itself never names buffer 14. It has the masks and both references for the byte
    // test, as integers whose bits the casts keep.
    client.buffers[14] = {Vec4{bits(1), bits(kCompared), bits(kWritten), bits(kReferences[0])},
                          Vec4{bits(kReferences[1]), 0, 0, 0}};
    const Plane varying = {2, 1, 0.5f};
    inputs[0] = {varying, varying, varying, varying};
    BytecodeProgram program(ProgramType::Pixel);
    program.Add(Opcode::DclInputPs, {Masked(Input, 0)}, {kLinearInput});
    program.Add(Opcode::DclOutput, {Masked(Output, 0)});
    program.Add(Opcode::DclTemps, {}, {.words = {1}});
    // Pixels below 1 are discarded, and must then leave their bytes alone as well.
    program.Add(Opcode::Lt,
                {Masked(Temp, 0, 1), Swizzled(Input, 0), Immediate(std::bit_cast<uint32_t>(1.0f))});
    program.Add(Opcode::Discard, {Selected(Temp, 0, 0)}, {kTestNonZero});
    program.Add(Opcode::Mov, {Masked(Output, 0), Swizzled(Input, 0)});
    // Index 0 is for front faces and index 1 for back faces. Front faces pass if the reference is
    // less, and change the byte on a pass. Back faces pass if it is greater or equal, and change
    // the byte on a failure. Both thus change it in the same case, where the reference is less.
    const SD3D10PixelByteTest test = {.flags = SD3D10PixelByteTest::kIsWanted,
                                      .functions = {kLess, kGreaterEqual},
                                      .changesPassed = {1, 0}};
    // FamA refuses the byte test and gives no output, so the test ends there.
    ASSERT_EQ(Compile(program, &test), GetParam() != RenderCoreFamily::FamA);
    if (!output)
        return;
    EXPECT_TRUE(Record().code.isPresent[1]);
    for (const bool isFront : {true, false}) {
        isFrontFacing = isFront;
        std::vector<uint8_t>& bytes = units.surfaces[kSurface].bytes;
        bytes.resize(64);
        // Filled again for each face, as the run before has changed some. The last byte is 63 * 3
        // = 189, so none overflows.
        for (uint32_t i = 0; i < bytes.size(); ++i)
            bytes[i] = static_cast<uint8_t>(i * 3);
        std::vector<uint8_t> expected = bytes;
        const std::vector<PixelWrite> pixels = Run();
        const uint32_t reference = kReferences[!isFront];
        uint32_t left = 0;
        for (uint32_t i = 0; i < kPixels; ++i) {
            if (varying.At(PixelClient::PositionOf(i, 0)) < 1)
                continue;
            ++left;
            // Columns take turns with rows.
            const uint32_t x = kFirstX + i / 4 * 2;
            // Pixels 0 to 3 have x = 4 and bytes 16 to 19, pixels 4 to 7 have x = 6 and bytes 20
            // to 23.
            uint8_t& byte = expected[(x & 2) << 1 | (x & 4) << 2 | i % 4];
            const uint32_t compared = reference & kCompared, old = byte & kCompared;
            // For a front face 0x25 is compared as 5. Byte 18 holds 54, or 0x36, compared as 6, so
            // it becomes 0x25 & 0xF1 = 0x21 if its pixel is left. Byte 17 holds 0x33, and 5 isn't
            // less than 3, so it stays.
            if (compared < old)
                byte = reference & kWritten;
        }
        EXPECT_EQ(bytes, expected);
        // Makes sure that the plane gives pixels of both kinds.
        EXPECT_TRUE(left != 0 && left != kPixels);
        // Pixels that fail the byte test write their colours all the same; only discarded ones are
        // missing.
        EXPECT_EQ(pixels.size(), left);
    }
}

// What is no number is neither smaller nor larger, and no reason to discard a pixel. Where a pixel has to
// pass, it is.
TEST_P(Direct3DPixel, ComparesWithoutANumberBeforeItDiscards)
{
    constexpr uint32_t kNonZero = 1 << 18, kZero = 0;
    // -1 is the limit itself, so Ge and Eq hold there, and Lt and Ne don't.
    for (const float value : {-1.0f, 1.0f, std::numeric_limits<float>::quiet_NaN()})
        for (const Opcode compare : {Opcode::Lt, Opcode::Ge, Opcode::Eq, Opcode::Ne})
            for (const uint32_t test : {kNonZero, kZero}) {
                SCOPED_TRACE(testing::Message() << value << ", opcode " << static_cast<int>(compare)
                                                << (test == kZero ? ", zero" : ""));
                // The value is the same in every pixel, so either all are left or none.
                const Plane varying = {.constant = value};
                inputs[0] = {varying, varying, varying, varying};
                BytecodeProgram program(ProgramType::Pixel);
                program.Add(Opcode::DclGlobalFlags, {}, {kMayRefactor});
                program.Add(Opcode::DclInputPs, {Masked(Input, 0)}, {kLinearInput});
                program.Add(Opcode::DclOutput, {Masked(Output, 0)});
                program.Add(Opcode::DclTemps, {}, {.words = {1}});
                program.Add(compare, {Masked(Temp, 0, 1), Swizzled(Input, 0),
                                      Immediate(std::bit_cast<uint32_t>(-1.0f))});
                program.Add(Opcode::Discard, {Selected(Temp, 0, 0)}, {test});
                program.Add(Opcode::Mov, {Masked(Output, 0), Swizzled(Input, 0)});
                client.functions.deletePixelOutput(&output, &extension);
                ASSERT_TRUE(Compile(program, nullptr, OPTIMIZER_LEVEL::Full));
                // C++ compares in the same way: with a NaN the first three are false, and != is
                // true.
                const bool holds = compare == Opcode::Lt   ? value < -1
                                   : compare == Opcode::Ge ? value >= -1
                                   : compare == Opcode::Eq ? value == -1
                                                           : value != -1;
                // Empty means discarded. With a NaN, Lt and kZero the compare is false, which is
                // what the test asks for, so the pixels must go. A compiler that turned this into
                // Ge and kNonZero would keep them.
                EXPECT_EQ(Run().empty(), holds == (test == kNonZero));
            }
}

// So it is where several conditions decide. The loop keeps the branch.
TEST_P(Direct3DPixel, JoinsComparesWithoutANumber)
{
    constexpr uint32_t kNonZero = 1 << 18, kZero = 0;
    constexpr float kNone = std::numeric_limits<float>::quiet_NaN();
    // Each number is below the limit of -1, above it, or no number at all.
    for (const std::array<float, 2>& values :
         {std::array{kNone, kNone}, {kNone, -2.0f}, {2.0f, kNone}, {-2.0f, 2.0f}, {2.0f, 2.0f}})
        for (const Opcode join : {Opcode::Or, Opcode::And})
            for (const uint32_t test : {kNonZero, kZero})
                for (const bool branches : {false, true}) {
                    SCOPED_TRACE(testing::Message()
                                 << values[0] << ", " << values[1] << (join == Opcode::Or ? " or" : " and")
                                 << (test == kZero ? ", zero" : "") << (branches ? ", branches" : ""));
                    inputs[0] = {Plane{.constant = values[0]}, Plane{.constant = values[1]}};
                    BytecodeProgram program(ProgramType::Pixel);
                    program.Add(Opcode::DclGlobalFlags, {}, {kMayRefactor});
                    program.Add(Opcode::DclInputPs, {Masked(Input, 0)}, {kLinearInput});
                    program.Add(Opcode::DclOutput, {Masked(Output, 0)});
                    program.Add(Opcode::DclTemps, {}, {.words = {1}});
                    // Mask 3 compares x and y at once, and the join then leaves a single condition
                    // in x.
                    program.Add(Opcode::Lt, {Masked(Temp, 0, 3), Swizzled(Input, 0),
                                             Immediate(std::bit_cast<uint32_t>(-1.0f))});
                    program.Add(join, {Masked(Temp, 0, 1), Selected(Temp, 0, 0), Selected(Temp, 0, 1)});
                    if (branches) {
                        program.Add(Opcode::If, {Selected(Temp, 0, 0)}, {test});
                        // Runs once, as Break follows the discard, whose literal 1 is never zero.
                        program.Add(Opcode::Loop);
                        program.Add(Opcode::Discard, {Immediate(1)}, {kNonZero});
                        program.Add(Opcode::Break);
                        program.Add(Opcode::EndLoop);
                        program.Add(Opcode::EndIf);
                    } else {
                        program.Add(Opcode::Discard, {Selected(Temp, 0, 0)}, {test});
                    }
                    program.Add(Opcode::Mov, {Masked(Output, 0), Swizzled(Input, 0)});
                    client.functions.deletePixelOutput(&output, &extension);
                    ASSERT_TRUE(Compile(program, nullptr, OPTIMIZER_LEVEL::Full));
                    const bool a = values[0] < -1, b = values[1] < -1;
                    // With NaN and -2, Or gives true, so kNonZero discards; And gives false, so
                    // kZero does.
                    EXPECT_EQ(Run().empty(), (join == Opcode::Or ? a || b : a && b) == (test == kNonZero));
                }
}

// For each number of bound targets and each set of written colours, the writes have to go to just
// the bindings that the pipeline gives.
TEST_P(Direct3DPixel, WritesWherePipelinesSay)
{
    if (!IsForDirect3D12())
        return;
    constexpr uint32_t kFirstTarget = 21;
    const Plane varying = {2, 1, 0.5f};
    inputs[0] = {varying, varying, varying, varying};
    for (const uint32_t places : {0, 1, 2, 8}) {
        Direct3D12Client pipeline(GetParam());
        pipeline.BindRenderTargets(places, kFirstTarget);
        for (const uint32_t colors : {0b0, 0b1, 0b11, 0b10, 0b101, 0b1111}) {
            SCOPED_TRACE(testing::Message() << places << " places, colors " << colors);
            BytecodeProgram program(ProgramType::Pixel);
            program.Add(Opcode::DclInputPs, {Masked(Input, 0)}, {kLinearInput});
            std::set<uint32_t> expected;
            for (uint32_t target = 0; target < 4; ++target) {
                if (!(colors >> target & 1))
                    continue;
                program.Add(Opcode::DclOutput, {Masked(Output, target)});
                program.Add(Opcode::Mov, {Masked(Output, target), Swizzled(Input, 0)});
                // With two places and colours 0b101, colour 0 goes to binding 21, and colour 2,
                // which has no place, to the null surface.
                expected.insert(target < places ? kFirstTarget + target : Direct3D12Client::kNullSurface);
            }
            // Even a program without colours has a write, and that goes to the null surface.
            if (expected.empty())
                expected.insert(Direct3D12Client::kNullSurface);
            pipeline.functions.deletePixelOutput(&output, &extension);
            Compile(program, pipeline);
            // Nothing in these programs needs constants, so there are none to send.
            EXPECT_FALSE(Record().hasConstants);
            units.pixelValues.color = colors != 0;
            std::set<uint32_t> bindings;
            for (const PixelWrite& write : Run())
                bindings.insert(write.binding);
            EXPECT_EQ(bindings, expected);
        }
    }
}

// With subroutines the thread ends in one place, although it may be empty long before. Short ones are
// inlined.
TEST_P(Direct3DPixel, DiscardsInFrontOfSubroutines)
{
    if (!IsForDirect3D12())
        return;
    constexpr uint32_t kNonZero = 1 << 18, kShort = 5, kLong = 17000; // too long for two copies
    Direct3D12Client pipeline(GetParam());
    pipeline.BindRenderTargets(1, 0);
    const Plane varying = {2, 1, 0.5f};
    inputs[0] = {varying, varying, varying, varying};
    // The number of pixels that aren't discarded, counted from the plane. The check behind it
    // makes sure that there are some of both kinds.
    uint32_t left = 0;
    for (uint32_t i = 0; i < kPixels; ++i)
        left += varying.At(PixelClient::PositionOf(i, 0)) >= 1;
    EXPECT_TRUE(left != 0 && left != kPixels);
    for (const uint32_t length : {kShort, kLong}) {
        BytecodeProgram program(ProgramType::Pixel);
        const TokenList label = MakeOperand(Label, 0, {1}), sum = Swizzled(Temp, 0);
        const TokenList one = Immediate(std::bit_cast<uint32_t>(1.0f));
        program.Add(Opcode::DclInputPs, {Masked(Input, 0)}, {kLinearInput});
        program.Add(Opcode::DclOutput, {Masked(Output, 0)});
        program.Add(Opcode::DclTemps, {}, {.words = {2}});
        program.Add(Opcode::Mov, {Masked(Temp, 0), Swizzled(Input, 0)});
        program.Add(Opcode::Lt, {Masked(Temp, 1, 1), sum, one});
        // The discard stands in a branch of its own, and two calls and 20 additions follow, so
        // there is work left that an empty thread may skip.
        program.Add(Opcode::If, {Selected(Temp, 1, 0)}, {kNonZero});
        program.Add(Opcode::Discard, {Selected(Temp, 1, 0)}, {kNonZero}).Add(Opcode::EndIf);
        program.Add(Opcode::Call, {label}).Add(Opcode::Call, {label});
        for (uint32_t i = 0; i < 20; ++i)
            program.Add(Opcode::Add, {Masked(Temp, 0), sum, one});
        // The label stands behind the main program's Ret. The subroutine has none yet; it gets the
        // one that Compile adds.
        program.Add(Opcode::Mov, {Masked(Output, 0), sum}).Add(Opcode::Ret).Add(Opcode::Label, {label});
        for (uint32_t i = 0; i < length; ++i)
            program.Add(Opcode::Add, {Masked(Temp, 0), sum, one});
        pipeline.functions.deletePixelOutput(&output, &extension);
        ASSERT_NO_FATAL_FAILURE(Compile(program, pipeline));
        EXPECT_EQ(Run().size(), left);
        const auto& code = Record().code;
        const std::vector<Instruction> kernel =
            DecodeAll({static_cast<const uint8_t*>(code.kernels[0]), code.kernelBytes[0]},
                      static_cast<Family>(GetParam()));
        // Inlined, the kernel has an early end for a thread without pixels, and the last one. With
        // real calls there is only the last one.
        EXPECT_EQ(std::ranges::count_if(kernel, &Instruction::endOfThread), length == kShort ? 2 : 1);
    }
}

// Functions may know only the pixels that call them. Those of column 1 run for their neighbours alone.
TEST_P(Direct3DPixel, GoesOnWhereNoCallerHasAnEffect)
{
    // Lives for the whole test, so that the two labels stay functions instead of being inlined.
    const KeptCalls kept(KeptCalls::kAll);
    inputs[0] = {Plane{4, 0, 0}}; // the column
    coveredPixels = 0;
    // Each pixel is covered unless its column is 1. Those are the ones that run only for the
    // derivative.
    for (uint32_t i = 0; i < kPixels; ++i)
        coveredPixels |= uint32_t{inputs[0][0].At(PixelClient::PositionOf(i, 0)) != 1} << i;
    BytecodeProgram program(ProgramType::Pixel);
    program.Add(Opcode::DclInputPs, {Masked(Input, 0, 1)}, {kLinearInput});
    program.Add(Opcode::DclOutput, {Masked(Output, 0)});
    program.Add(Opcode::DclTemps, {}, {.words = {1}});
    program.Add(Opcode::FToU, {Masked(Temp, 0, 1), Selected(Input, 0, 0)});
    // r0.x is the column, and y, z and w have its bits 1, 2 and 4. Function 2 is called by odd
    // columns and by those with bit 2, so a call may have only pixels of column 1, which write
    // nothing, and still has to return.
    AddText(program, R"(
        And r0.y = r0.x, 1
        And r0.z = r0.x, 2
        And r0.w = r0.x, 4
        If.NonZero r0.y
            Call #1
            Call #2
        EndIf
        If.NonZero r0.z
            Call #2
        EndIf
        Discard.NonZero r0.w)");
    for (uint32_t i = 0; i < 10; ++i) // without a branch, where the thread could end
        AddText(program, "AddInt r0.x = r0.x, r0.x");
    // The derivative is why uncovered pixels run. Function 1 discards by bit 4, and the loop of
    // function 2 ends at once for pixels without it. The text has no Return for function 2, as
    // Compile adds it.
    AddText(program, R"(
        DerivativeXFine o0 = r0.xxxx
        Return
        Label #1
        Discard.NonZero r0.w
        Return
        Label #2
        Loop
            BreakConditional.Zero r0.w
        EndLoop)");
    ASSERT_TRUE(Compile(program));
    // Each covered pixel arrives, so none may be lost with a call whose callers have no effect.
    EXPECT_EQ(Run().size(), std::popcount(coveredPixels));
}

// Where the driver must tell, it does so behind the constants.
TEST_P(Direct3DPixel, KnowsItsSampleInPipelines)
{
    if (!IsForDirect3D12())
        return;
    // Each square runs for one sample: 3 for the first four pixels, 5 for the others.
    constexpr uint32_t kSampleIndex = 10, kSamples[kPixels / 4] = {3, 5};
    Direct3D12Client pipeline(GetParam());
    pipeline.BindRenderTargets(1, 0);
    BytecodeProgram program(ProgramType::Pixel);
    program.Add(Opcode::DclInputPsSgv, {Masked(Input, 0, 1)}, {kConstantInput, {}, {kSampleIndex}});
    program.Add(Opcode::DclOutput, {Masked(Output, 0)});
    program.Add(Opcode::UToF, {Masked(Output, 0), Swizzled(Input, 0, 0)});
    Compile(program, pipeline);
    // Bit 0 is for v0, which comes from the thread and not from a corner, so Run gives it no
    // attribute.
    systemValues = 1;
    // FamB gets the samples in a register of the driver, a byte for each square: 3 | 5 << 8 is
    // 0x0503. Run places it behind the constants.
    if (GetParam() == RenderCoreFamily::FamB)
        prepared = {{kSamples[0] | kSamples[1] << 8, 0, 0, 0, 0, 0, 0, 0}};
    // The header has four bits for each square: 3 | 5 << 4 is 0x53.
    firstHeaderDword = kSamples[0] | kSamples[1] << 4;
    const std::vector<PixelWrite> pixels = Run();
    EXPECT_EQ(pixels.size(), kPixels);
    for (const PixelWrite& write : pixels)
        EXPECT_EQ(ColorOf(write)[0], static_cast<float>(kSamples[write.pixel / 4]));
}

// Pixels that the primitive doesn't cover write nothing.
TEST_P(Direct3DPixel, WritesBuffersByTheirAddress)
{
    if (!IsForDirect3D12())
        return;
    // kTotal is the byte offset of the last of 64 dwords, which gathers a sum.
    constexpr uint32_t kAddress = 0x20010, kOld = 77, kTotal = 4 * 63, kBit = 8, kTestNonZero = 1 << 18;
    BytecodeProgram program(ProgramType::Pixel);
    program.Add(Opcode::DclUavRaw, {MakeOperand(UnorderedAccessView, 0, {2})});
    program.Add(Opcode::DclInputPs, {Masked(Input, 0)}, {kLinearInput});
    program.Add(Opcode::DclOutput, {Masked(Output, 0)});
    program.Add(Opcode::DclTemps, {}, {.words = {1}});
    // x gets the pixel's number and y its offset in bytes. z is non-zero for numbers that have
    // kBit, and w becomes the offset of the sum.
    program.Add(Opcode::FToU, {Masked(Temp, 0, 1), Swizzled(Input, 0)});
    program.Add(Opcode::IShl, {Masked(Temp, 0, 2), Selected(Temp, 0, 0), Immediate(2)});
    program.Add(Opcode::And, {Masked(Temp, 0, 4), Selected(Temp, 0, 0), Immediate(kBit)});
    program.Add(Opcode::If, {Selected(Temp, 0, 2)}, {kTestNonZero});
    program.Add(Opcode::StoreRaw,
                {Masked(UnorderedAccessView, 2, 1), Selected(Temp, 0, 1), Selected(Temp, 0, 0)});
    // The buffer comes as a bare address, so its size reads as 0, and adding kTotal must give
    // exactly kTotal.
    program.Add(Opcode::BufInfo,
                {Masked(Temp, 0, 8), Swizzled(UnorderedAccessView, 2)}); // 0: nobody knows it
    program.Add(Opcode::IAdd, {Masked(Temp, 0, 8), Selected(Temp, 0, 3), Immediate(kTotal)});
    program.Add(Opcode::AtomicIAdd,
                {MakeOperand(UnorderedAccessView, 0, {2}), Selected(Temp, 0, 3), Selected(Temp, 0, 0)});
    program.Add(Opcode::EndIf);
    program.Add(Opcode::Mov, {Masked(Output, 0), Swizzled(Input, 0)});
    std::vector<PLATFORM_STR> platforms = {PlatformOf(GetParam())};
    if (GetParam() == RenderCoreFamily::FamC) // only the first chips have longer addresses
        platforms.push_back(Platform(GetParam(), ProductFamily::TUL));
    for (const PLATFORM_STR& platform : platforms) {
        Direct3D12Client pipeline(platform);
        pipeline.BindRenderTargets(1, 0);
        pipeline.BindAddress(SD3D12RootParameter::Type::UnorderedAccessView, 2);
        // Compile adds a Ret, so each platform gets its own copy.
        BytecodeProgram copy = program;
        Compile(copy, pipeline);
        const Plane place = {4, 16, 0.25f};
        inputs[0] = {place, place, place, place};
        // The address that a driver would send, in the register behind the constants.
        prepared = {{kAddress, 0, 0, 0, 0, 0, 0, 0}};
        // These are pixels 1, 2, 4 and 7, as 0x96 is 0b10010110.
        coveredPixels = 0x96;
        // Old values reveal writes that shouldn't happen. The sum starts from 77 as well.
        std::vector<uint32_t> expected(64, kOld);
        std::vector<uint8_t>& memory = units.memory[kAddress];
        memory.resize(expected.size() * sizeof(uint32_t));
        std::memcpy(memory.data(), expected.data(), memory.size());
        Run();
        for (uint32_t i = 0; i < kPixels; ++i)
            if (coveredPixels >> i & 1) {
                // Number 9 has the bit: dword 9 becomes 9, and the sum grows by 9. Number 5
                // changes nothing.
                const auto number = static_cast<uint32_t>(place.At(PixelClient::PositionOf(i, 0)));
                if (!(number & kBit))
                    continue;
                expected.at(number) = number;
                expected.at(kTotal / 4) += number;
            }
        EXPECT_EQ(std::memcmp(memory.data(), expected.data(), memory.size()), 0);
        pipeline.functions.deletePixelOutput(&output, &extension);
    }
}

// The driver tells where in memory they are.
TEST_P(Direct3DPixel, IndexesItsOwnConstantsInPipelines)
{
    if (!IsForDirect3D12())
        return;
    constexpr uint32_t kAddress = 0x20000, kRows = 4;
    Direct3D12Client pipeline(GetParam());
    pipeline.BindRenderTargets(1, 0);
    TokenList values;
    // Squares make each of the 16 values different from the others: row 2 has 64, 81, 100 and 121.
    for (uint32_t i = 0; i < 4 * kRows; ++i)
        values.push_back(std::bit_cast<uint32_t>(static_cast<float>(i * i)));
    BytecodeProgram program(ProgramType::Pixel);
    program.AddImmediateConstants(values);
    program.Add(Opcode::DclInputPs, {Masked(Input, 0)}, {kLinearInput});
    program.Add(Opcode::DclOutput, {Masked(Output, 0)});
    program.Add(Opcode::DclTemps, {}, {.words = {1}});
    program.Add(Opcode::FToU, {Masked(Temp, 0, 1), Swizzled(Input, 0)});
    // Reads row x + 1 of the program's own constants, so pixels whose number is 3 or more leave
    // the table.
    program.Add(Opcode::Mov, {Masked(Output, 0), MakeOperand(ImmediateConstantBuffer, Swizzle(),
                                                             {Index(Selected(Temp, 0, 0), 1)})});
    Compile(program, pipeline);
    EXPECT_TRUE(Record().hasConstants);
    const Plane varying = {2, 1, 0.25f}; // leads behind the last row, too
    inputs[0] = {varying, varying, varying, varying};
    std::vector<uint8_t>& memory = units.memory[kAddress];
    // The table goes into memory as the compiler returns it. Behind it lie 64 bytes of 0xEE, so a
    // read past the end wouldn't give the 0 that is expected.
    const uint32_t bytes = output->immediateConstantBytes;
    memory.resize(bytes + 64, 0xEE); // and something of others
    std::memcpy(memory.data(), output->immediateConstants, bytes);
    const std::vector<uint32_t> unused(8);
    prepared = {{kAddress, 0, 0, 0, 0, 0, 0, 0}};
    // Platforms with wide addresses have one more register in front of the attributes, whose
    // contents don't matter to this program. Without it the inputs would lie a register too early.
    if (HasWideAddresses(PlatformOf(GetParam())))
        prepared.push_back(unused);
    const std::vector<PixelWrite> pixels = Run();
    EXPECT_EQ(pixels.size(), kPixels);
    for (const PixelWrite& write : pixels) {
        const auto row = static_cast<uint32_t>(varying.At(PixelClient::PositionOf(write.pixel, 0))) + 1;
        // Row 1 has the values 4 to 7 squared, so its colour is 16, 25, 36 and 49. Rows from 4 on
        // read as 0.
        for (uint32_t c = 0; c < 4; ++c)
            EXPECT_EQ(ColorOf(write)[c], row < kRows ? static_cast<float>((4 * row + c) * (4 * row + c)) : 0);
    }
}

// The root signature says what lies in the payload. It may end within a row, and an index may leave it.
TEST_P(Direct3DPixel, ReadsAnyRootConstants)
{
    if (!IsForDirect3D12())
        return;
    // Seven constants fill row 0 and three components of row 1, so the last component of row 1 has
    // nothing behind it.
    constexpr uint32_t kConstants = 7, kSpace = 3, kRegister = 5;
    // With ranges, an operand names the range, the register and the row, and the declaration has a
    // register space. Without them it has just the register and the row.
    for (const bool hasRanges : {false, true}) {
        SCOPED_TRACE(hasRanges);
        Direct3D12Client pipeline(GetParam());
        pipeline.BindRenderTargets(1, 0);
        pipeline.AddValue(SD3D12RootParameter::Type::Constants,
                          {kRegister, hasRanges ? kSpace : 0, kConstants});
        BytecodeProgram program(ProgramType::Pixel, 5, hasRanges);
        const auto row = [&](const Index& index) {
            return hasRanges ? MakeOperand(ConstantBuffer, Swizzle(), {0, kRegister, index})
                             : Element(ConstantBuffer, kRegister, index);
        };
        if (hasRanges)
            program.Add(Opcode::DclConstantBuffer,
                        {MakeOperand(ConstantBuffer, Swizzle(), {0, kRegister, kRegister})},
                        {.words = {3, kSpace}});
        else
            program.Add(Opcode::DclConstantBuffer, {row(3)});
        program.Add(Opcode::DclInputPs, {Masked(Input, 0)}, {kLinearInput});
        program.Add(Opcode::DclOutput, {Masked(Output, 0)}).Add(Opcode::DclTemps, {}, {.words = {1}});
        // Signed, so that an index could fall below the first row, too.
        program.Add(Opcode::FToI, {Masked(Temp, 0, 1), Swizzled(Input, 0)});
        // Row 1 comes by a literal index and row x + 1 by a computed one, in the same instruction.
        program.Add(Opcode::Add, {Masked(Output, 0), row(1), row({Selected(Temp, 0, 0), 1})});
        pipeline.functions.deletePixelOutput(&output, &extension);
        Compile(program, pipeline);
        const Plane varying = {2, 1, -1};
        inputs[0] = {varying, varying, varying, varying};
        std::vector<uint32_t> payload;
        // What the kernel should read: 1 to 7, then 0 for whatever lies outside.
        const auto constant = [](uint32_t i) { return i < kConstants ? static_cast<float>(i + 1) : 0; };
        for (uint32_t i = 0; i < kConstants; ++i)
            payload.push_back(std::bit_cast<uint32_t>(constant(i)));
        // This is a NaN, next to the last constant in the same register. If a kernel took it for
        // the eighth one, the sum would be NaN and equal nothing.
        payload.push_back(0x7FC00000); // of something else
        prepared = {payload};
        const std::vector<PixelWrite> pixels = Run();
        EXPECT_EQ(pixels.size(), kPixels);
        for (const PixelWrite& write : pixels) {
            const auto chosen = static_cast<int32_t>(varying.At(PixelClient::PositionOf(write.pixel, 0))) + 1;
            // If row 0 is chosen, the colour is 5 + 1, 6 + 2, 7 + 3 and 0 + 4.
            for (uint32_t c = 0; c < 4; ++c)
                EXPECT_EQ(ColorOf(write)[c],
                          constant(4 + c) +
                              (chosen < 0 ? 0 : constant(4 * static_cast<uint32_t>(chosen) + c)))
                    << chosen;
        }
    }
}

// Coordinates are literals, a buffer's or the program's own.
TEST_P(Direct3DPixel, AnyCoordinatesHaveOffsets)
{
    constexpr uint32_t kPlane = 3 << 11;
    const auto bits = [](uint32_t value) { return std::bit_cast<float>(value); };
    // Coordinates of a load are integers, so their bits go into the floats unchanged.
    client.buffers[0] = {Vec4{bits(3), bits(5)}};
    units.textures[kFirstResource + 1] = {.size = {64, 32}, .levels = 7};
    // The third kind is copied from the buffer by the Mov, so all three name the same texel, 3 and
    // 5.
    for (const TokenList& place : {Immediate(std::array{bits(3), bits(5), 0.0f, 0.0f}),
                                   Element(ConstantBuffer, 0, 0), Swizzled(Temp, 0)}) {
        BytecodeProgram program(ProgramType::Pixel);
        program.Add(Opcode::DclConstantBuffer, {Element(ConstantBuffer, 0, 1)});
        program.Add(Opcode::DclOutput, {Masked(Output, 0)}).Add(Opcode::DclTemps, {}, {.words = {1}});
        program.Add(Opcode::DclResource, {MakeOperand(Resource, 0, {1})}, {kPlane, {}, {0x5555}});
        program.Add(Opcode::Mov, {Masked(Temp, 0), Element(ConstantBuffer, 0, 0)});
        // Each offset has four bits in two's complement: 1 at bit 9, and 0xE, or 14 - 16 = -2, at
        // bit 13.
        program.Add(Opcode::Ld, {Masked(Output, 0), place, Swizzled(Resource, 1)},
                    {.extended = {1 | 1 << 9 | 0xE << 13}}); // 1 and -2
        client.functions.deletePixelOutput(&output, &extension);
        ASSERT_TRUE(Compile(program));
        units.samples.clear();
        Run();
        // Offsets must arrive as such. A kernel that added them to the place would send 4 and 3,
        // and fail.
        SampleRequest expected{SampleOperation::Load, SampleLevel::Given, kFirstResource + 1, 0};
        expected.Set(SampleParameter::U, 3);
        expected.Set(SampleParameter::V, 5);
        expected.Set(SampleParameter::OffsetU, 1);
        expected.Set(SampleParameter::OffsetV, -2);
        EXPECT_THAT(units.samples, testing::Each(expected));
        // Each holds for an empty list as well, so the count matters.
        EXPECT_EQ(units.samples.size(), kPixels);
    }
}

// The level follows from how far the place moves, whichever texture the pixels beside this one choose.
TEST_P(Direct3DPixel, SamplesBesideNeighboursThatChooseOtherTextures)
{
    if (!IsForDirect3D12())
        return;
    constexpr uint32_t kPlane = 3 << 11, kFloats = 0x5555, kAbsolute = 2, kDiffers = 8, kMany = 100;
    Direct3D12Client pipeline(GetParam());
    pipeline.BindRenderTargets(1, 0);
    // All of them are bound, although the pixels choose just the first two.
    pipeline.Bind(D3D12RangeType::ShaderResources, SPipelineBinding::Kind::ShaderResources, 0, kMany,
                  kFirstResource);
    pipeline.BindSamplers(1);
    prepared = {{0, 0, 0, 0, 0, 0, 0, 0}}; // where their states lie
    // Component x of the place is rows, and y is columns, which chooses the texture as well.
    const Plane columns = {4, 0, 0}, rows = {8, 4, -5};
    inputs[1] = {rows, columns, {}, {}};
    units.hasSquares = true;
    units.memory[0].resize(1 << 16); // of the thread
    // Small and large ranges, each with the place in a plain temporary or in an indexed element.
    for (const auto& [isElement, textures] :
         {std::pair(false, 2u), {true, 2u}, {false, kMany}, {true, kMany}}) {
        SCOPED_TRACE(testing::Message() << "element " << isElement << ", " << textures << " textures");
        BytecodeProgram program(ProgramType::Pixel, 5, true);
        program.Add(Opcode::DclSampler, {MakeOperand(Sampler, Swizzle(), {0, 0, 0})}, {.words = {0}});
        program.Add(Opcode::DclResource, {MakeOperand(Resource, Swizzle(), {0, 0, textures - 1})},
                    {kPlane, {}, {kFloats, 0}});
        program.Add(Opcode::DclInputPs, {Masked(Input, 1)}, {kLinearInput});
        program.Add(Opcode::DclOutput, {Masked(Output, 0)}).Add(Opcode::DclTemps, {}, {.words = {2}});
        program.Add(Opcode::DclIndexableTemp, {}, {.words = {0, 60, 4}});
        program.Add(Opcode::FToU, {Masked(Temp, 0, 1), Selected(Input, 1, 1)});
        // The low bit of the column picks texture 0 or 1, so neighbours in a row differ.
        program.Add(Opcode::And, {Masked(Temp, 0, 1), Selected(Temp, 0, 0), Immediate(1)});
        const TokenList chosen = MakeOperand(Resource, Swizzle(), {0, Index(Selected(Temp, 0, 0))});
        program.Add(Opcode::Mov, {Masked(Temp, 1), Swizzled(Input, 1)});
        // The place is there, or in an element that the pixel chooses, too.
        const Index element(Selected(Temp, 0, 0), 3);
        // This is element 3 or 4, by the same low bit, so neighbours keep their places in
        // different elements.
        program.Add(Opcode::Mov, {Element(IndexableTemp, 0, element, Mask(15)), Swizzled(Temp, 1)});
        const TokenList place = isElement ? Element(IndexableTemp, 0, element) : Swizzled(Temp, 1);
        // The absolute value belongs to the place, so the moves have to be taken from it too.
        // kDiffers stands on the texture, whose number isn't the same for all pixels.
        program.Add(Opcode::Sample, {Masked(Temp, 1), Modified(place, kAbsolute),
                                     Modified(chosen, 0, kDiffers), MakeOperand(Sampler, 0, {0, 0})});
        program.Add(Opcode::Mov, {Masked(Output, 0), Swizzled(Temp, 1)});
        pipeline.functions.deletePixelOutput(&output, &extension);
        Compile(program, pipeline);
        // Textures 0 and 1 are enough, as a single bit has no other value.
        for (const uint32_t texture : {0, 1})
            units.textures[kFirstResource + texture] = {};
        const std::vector<PixelWrite> pixels = Run();
        EXPECT_EQ(pixels.size(), kPixels);
        for (const PixelWrite& write : pixels) {
            const auto at = [&](const Plane& plane, unsigned pixel) {
                return std::abs(plane.At(PixelClient::PositionOf(pixel, 0)));
            };
            const unsigned pixel = write.pixel;
            const auto column = static_cast<unsigned>(at(columns, pixel));
            SampleRequest expected{SampleOperation::Sample, SampleLevel::Implicit,
                                   kFirstResource + column % 2, 0};
            for (const unsigned direction : {0, 1}) {
                const Plane& plane = direction == 0 ? rows : columns;
                expected.Set(direction == 0 ? SampleParameter::U : SampleParameter::V, at(plane, pixel));
                // Along x it is the right pixel of the pair minus the left one, along y the lower
                // minus the upper: for pixel 2 that is 3 minus 2, and 2 minus 0. The neighbour's
                // place counts even if it samples the other texture.
                expected.SetMoves(direction, {at(plane, pixel | 1) - at(plane, pixel & ~1u),
                                              at(plane, pixel | 2) - at(plane, pixel & ~2u)});
            }
            // The units answer with numbers made from the request, so equal colours mean that
            // texture, place and moves were right.
            for (unsigned c = 0; c < 4; ++c)
                EXPECT_EQ(write.color[c], expected.Component(c)) << "pixel " << pixel;
        }
    }
}

// Neighbours that choose another buffer have another value.
TEST_P(Direct3DPixel, DerivesConstantsThatPixelsChoose)
{
    if (!IsForDirect3D12())
        return;
    constexpr uint32_t kDiffers = 8;
    Direct3D12Client pipeline(GetParam());
    pipeline.BindRenderTargets(1, 0);
    pipeline.Bind(D3D12RangeType::ConstantBuffers, SPipelineBinding::Kind::ConstantBuffers, 0, 2,
                  kFirstConstantBuffer);
    // The buffers differ by 3. A derivative of 0 would show that a pixel took its neighbour's
    // value from its own buffer.
    client.buffers = {{0, {Vec4{10, 0, 0, 0}}}, {1, {Vec4{13, 0, 0, 0}}}};
    const Plane columns = {4, 0, 0};
    inputs[1] = {columns, columns, columns, columns};
    BytecodeProgram program(ProgramType::Pixel, 5, true);
    program.Add(Opcode::DclConstantBuffer, {MakeOperand(ConstantBuffer, Swizzle(), {0, 0, 1})},
                {.words = {1, 0}});
    program.Add(Opcode::DclInputPs, {Masked(Input, 1)}, {kLinearInput});
    program.Add(Opcode::DclOutput, {Masked(Output, 0)}).Add(Opcode::DclTemps, {}, {.words = {1}});
    program.Add(Opcode::FToU, {Masked(Temp, 0, 1), Swizzled(Input, 1)});
    program.Add(Opcode::And, {Masked(Temp, 0, 1), Selected(Temp, 0, 0), Immediate(1)});
    // Component x of row 0 in buffer 0 or 1, by the low bit of the column.
    const TokenList chosen = MakeOperand(ConstantBuffer, Select(0), {0, Index(Selected(Temp, 0, 0)), 0});
    program.Add(Opcode::DerivRtx, {Masked(Output, 0), Modified(chosen, 0, kDiffers)});
    Compile(program, pipeline);
    const std::vector<PixelWrite> pixels = Run();
    EXPECT_EQ(pixels.size(), kPixels);
    // The derivative is right minus left: in the first square 13 - 10 = 3. In the second the left
    // pixel has the other buffer, hence 10 - 13 = -3.
    for (const PixelWrite& write : pixels)
        EXPECT_EQ(ColorOf(write)[0], write.pixel < 4 ? 3 : -3) << "pixel " << write.pixel;
}

// The hardware of FamB finds wrong centroids. A register of the pipeline says where the kernel finds its own.
TEST_P(Direct3DPixel, PipelinesHaveCentroidsPutRight)
{
    constexpr uint32_t kLinearCentroid = 3 << 11;
    if (!IsForDirect3D12())
        return;
    Direct3D12Client pipeline(GetParam());
    BytecodeProgram program(ProgramType::Pixel);
    program.Add(Opcode::DclInputPs, {Masked(Input, 0)}, {kLinearCentroid});
    program.Add(Opcode::DclOutput, {Masked(Output, 0)});
    program.Add(Opcode::Mov, {Masked(Output, 0), Swizzled(Input, 0)});
    Compile(program, pipeline);
    const Plane varying = {2, 1, 0.25f};
    // Run isn't enough here, as it only fills in the weights of mode 0.
    PixelThreads threads(GetParam());
    threads.NoteAttribute(0);
    threads.inputs[0] = {varying, varying, varying, varying};
    const bool isEarly = GetParam() == RenderCoreFamily::FamB;
    // For FamB the register turns the correction off or on. The other generation doesn't get it,
    // and has to give the same values in both rounds.
    for (const uint32_t choice : {0u, 0xFFFFu}) {
        std::vector<Vec4> values;
        // Two rows make one register of eight floats, with the choice in its first dword.
        if (isEarly)
            values = {Vec4{std::bit_cast<float>(choice)}, Vec4{}};
        for (const PixelWrite& write : threads.Run(Record(), 0, values)) {
            const uint32_t samples = PixelThreads::SamplesCovered(write.pixel);
            std::array<float, 2> weights = PixelThreads::PositionOf(write.pixel, 1);
            // Only then does the kernel ask for weights itself, at the pixel's first covered
            // sample: samples 0b1100 give position 2. Without a covered sample there is no such
            // position, and the weights of the payload stay.
            if (isEarly && choice != 0 && samples != 0) {
                const InterpolationRequest request{.mode = 1,
                                                   .position =
                                                       static_cast<uint32_t>(std::countr_zero(samples)),
                                                   .pixel = write.pixel};
                weights = {std::bit_cast<float>(request.Weight(0)), std::bit_cast<float>(request.Weight(1))};
            }
            EXPECT_EQ(ColorOf(write)[0], varying.At(weights)) << "pixel " << write.pixel;
        }
    }
}

// Pixels read what others wrote before they waited for it.
TEST_P(Direct3DPixel, WaitsForWhatItWrote)
{
    constexpr uint32_t kGlobalMemory = 1 << 14, kMemory = 10, kFence = 7;
    const Plane place = {4, 16, 0.25f};
    inputs[0] = {place, place, place, place};
    // Once with the view in a slot, and once in a pipeline, where the generation has them.
    for (const bool isPipeline : {false, true}) {
        if (isPipeline && !IsForDirect3D12())
            continue;
        BytecodeProgram program(ProgramType::Pixel);
        program.Add(Opcode::DclUavRaw, {MakeOperand(UnorderedAccessView, 0, {1})});
        program.Add(Opcode::DclInputPs, {Masked(Input, 0)}, {kLinearInput});
        program.Add(Opcode::DclOutput, {Masked(Output, 0)});
        program.Add(Opcode::DclTemps, {}, {.words = {1}});
        program.Add(Opcode::FToU, {Masked(Temp, 0, 1), Swizzled(Input, 0)});
        // y is the byte offset of the pixel's own dword, for the store and for the load that reads
        // it back.
        program.Add(Opcode::IShl, {Masked(Temp, 0, 2), Selected(Temp, 0, 0), Immediate(2)});
        program.Add(Opcode::StoreRaw,
                    {Masked(UnorderedAccessView, 1, 1), Selected(Temp, 0, 1), Selected(Temp, 0, 0)});
        // Without the fence the load could come before the store has reached the memory.
        program.Add(Opcode::Sync, {}, {kGlobalMemory});
        program.Add(Opcode::LdRaw,
                    {Masked(Temp, 0, 1), Selected(Temp, 0, 1), Selected(UnorderedAccessView, 1, 0)});
        program.Add(Opcode::UToF, {Masked(Output, 0), Selected(Temp, 0, 0)});
        // Made in both rounds but used only for pipelines, so generations without them borrow
        // FamB.
        Direct3D12Client pipeline(PlatformOf(IsForDirect3D12() ? GetParam() : RenderCoreFamily::FamB));
        pipeline.BindRenderTargets(1, 0);
        pipeline.Bind(D3D12RangeType::UnorderedAccessViews, SPipelineBinding::Kind::UnorderedAccessViews, 1,
                      1, kFirstView + 1);
        if (isPipeline)
            Compile(program, pipeline);
        else
            ASSERT_TRUE(Compile(program));
        units.surfaces[kFirstView + 1].bytes.resize(256);
        units.messages.clear();
        const std::vector<PixelWrite> pixels = Run();
        EXPECT_EQ(pixels.size(), kPixels);
        // The Sync must become one fence, no more and no less. That is a message to the memory
        // with its kind in bits 14 to 17.
        EXPECT_EQ(std::ranges::count_if(units.messages,
                                        [](const Message& message) {
                                            return message.target == kMemory &&
                                                   message.Field(14, 17) == kFence;
                                        }),
                  1);
        // The number was stored as an integer, so its fraction is gone.
        for (const PixelWrite& pixel : pixels)
            EXPECT_EQ(ColorOf(pixel)[0], std::floor(place.At(PixelClient::PositionOf(pixel.pixel, 0))));
        client.functions.deletePixelOutput(&output, &extension);
    }
}

// Programs whose pixels have an element of view 1 each, which lies where a client may have it. Some pixels
// are discarded, and some only run for their neighbours.
class Direct3DPixelLoops : public Direct3DPixel
{
protected:
    // How the program reaches the view: by its slot, through a table of the pipeline, or by a bare
    // address in the payload.
    enum class Place
    {
        Slot,
        Table, // these are in pipelines of Direct3D 12
        Address
    };
    // kCovered leaves out pixels 1, 4, 18, 22, 25 and 29, so kernels of 8, 16 and 32 pixels all
    // have some that run only for others.
    static constexpr uint32_t kNonZero = 1 << 18, kColumns = 16, kAddress = 0x20000, kCovered = 0xDDBBFFED;
    // Component x of temporary 0 is where the element lies. Others are free, from y on.
    static TokenList In(uint32_t component) { return Selected(Temp, 0, component); }
    static TokenList To(uint32_t component) { return Masked(Temp, 0, 1 << component); }
    // Has to agree with the arithmetic in Begin. There are 2 rows of 16 columns: x = 5 and y = 3
    // give 16 + 5 = 21.
    static uint32_t ElementOf(uint32_t pixel)
    {
        const auto [x, y] = PixelThreads::PlaceOf(pixel);
        return y % 2 * kColumns + x % kColumns;
    }

    // Pixels are discarded whose element has a bit of the mask.
    static BytecodeProgram Begin(uint32_t discarded)
    {
        constexpr uint32_t kPosition = 1, kScreen = 4 << 11;
        BytecodeProgram program(ProgramType::Pixel);
        program.Add(Opcode::DclUavRaw, {MakeOperand(UnorderedAccessView, 0, {1})});
        program.Add(Opcode::DclInputPsSiv, {Masked(Input, 0, 3)}, {kScreen, {}, {kPosition}});
        program.Add(Opcode::DclOutput, {Masked(Output, 0)});
        program.Add(Opcode::DclTemps, {}, {.words = {1}});
        // The position, cut to integers, is reduced to 16 columns and 2 rows. Then y becomes the
        // number of the element, x its offset in bytes, and z says whether the pixel is discarded.
        // The number is still in y when the program goes on.
        program.Add(Opcode::FToU, {Masked(Temp, 0, 3), Swizzled(Input, 0)});
        program.Add(Opcode::And, {To(0), In(0), Immediate(kColumns - 1)});
        program.Add(Opcode::And, {To(1), In(1), Immediate(1)});
        program.Add(Opcode::IMad, {To(1), In(1), Immediate(kColumns), In(0)});
        program.Add(Opcode::IShl, {To(0), In(1), Immediate(2)});
        program.Add(Opcode::And, {To(2), In(1), Immediate(discarded)});
        program.Add(Opcode::Discard, {In(2)}, {kNonZero});
        return program;
    }

    uint32_t widths = 2; // that programs have at least

    // For all places and widths.
    void Run(const BytecodeProgram& program, uint32_t start,
             const std::function<void(const std::vector<PixelWrite>&, uint32_t width,
                                      const std::vector<uint32_t>& memory)>& expect)
    {
        for (const Place place : {Place::Slot, Place::Table, Place::Address}) {
            if (place != Place::Slot && !IsForDirect3D12())
                continue;
            SCOPED_TRACE(testing::Message() << "place " << static_cast<int>(place));
            BytecodeProgram copy = program;
            if (place == Place::Slot) {
                client.compiler->hardware.executionUnits = 5;
                ASSERT_TRUE(Compile(copy));
            } else {
                Direct3D12Client pipeline(GetParam());
                pipeline.compiler->hardware.executionUnits = 5;
                pipeline.BindRenderTargets(1, 0);
                if (place == Place::Table)
                    pipeline.Bind(D3D12RangeType::UnorderedAccessViews,
                                  SPipelineBinding::Kind::UnorderedAccessViews, 1, 1, kFirstView + 1);
                else
                    pipeline.BindAddress(SD3D12RootParameter::Type::UnorderedAccessView, 1);
                // All widths are asked for, as the default is only the narrowest.
                Compile(copy, pipeline, SIMD_LEVEL::All);
            }
            // A missing kernel is a mistake only below widths: with 2, the first two have to
            // exist, and the third may be missing.
            for (uint32_t kernel = 0; kernel < 3; ++kernel)
                if (Record().code.isPresent[kernel])
                    RunKernel(kernel, place, start, expect);
                else
                    EXPECT_GE(kernel, widths);
            client.functions.deletePixelOutput(&output, &extension);
        }
    }

private:
    template <class Expect>
    void RunKernel(uint32_t kernel, Place place, uint32_t start, const Expect& expect)
    {
        // The surface and the memory start with the same dwords, anew for each kernel, so no run
        // sees the results of another.
        const Surface filled = Surface::Buffer(std::vector<uint32_t>(2 * kColumns, start));
        PixelThreads threads(GetParam());
        threads.NoteAttribute(0);
        threads.covered = kCovered;
        client.PutConstantBuffers(*output, threads.units);
        std::vector<Vec4> constants = RowsOf(client.GatheredConstants(*output));
        // The register with the address follows the gathered constants, and an empty row fills it
        // up to eight floats.
        if (place == Place::Address)
            constants.insert(constants.end(), {Vec4{std::bit_cast<float>(kAddress)}, Vec4{}});
        Surface& view = threads.units.surfaces[kFirstView + 1];
        view = filled;
        std::vector<uint8_t>& memory = threads.units.memory[kAddress];
        memory = filled.bytes;
        const std::vector<PixelWrite> pixels = threads.Run(Record(), kernel, constants);
        // In this case the program wrote to memory and not to the surface. Copied over, the result
        // is in one place for expect.
        if (place == Place::Address)
            view.bytes = memory;
        SCOPED_TRACE(testing::Message() << threads.width << " pixels");
        expect(pixels, threads.width, view.Dwords());
    }
};

// All stay until the last one with an effect leaves, also where functions ask the memory.
TEST_P(Direct3DPixelLoops, EndWhereTheyWaitForMemory)
{
    const KeptCalls kept(0);
    const TokenList label = MakeOperand(Label, 0, {1});
    constexpr uint32_t kEnd = 9;
    const TokenList view = MakeOperand(UnorderedAccessView, 0, {1}),
                    read = Selected(UnorderedAccessView, 1, 0);
    using Code = BytecodeProgram;
    const struct
    {
        // start is what each element has before the run, and end what it has when its pixel has
        // left the loop.
        uint32_t start, end;
        std::function<void(Code&)> writeRound; // until component y isn't 0
        bool stores = false;
    } cases[] = {
        // So programs add floats.
        {7, 12,
         [&](Code& code) {
             // The loop ends when the exchange finds the value that was loaded before. An element
             // belongs to one pixel, so nobody comes between, and 7 becomes 12 in the first round.
             code.Add(Opcode::LdRaw, {To(2), In(0), read});
             code.Add(Opcode::IAdd, {To(3), In(2), Immediate(5)});
             code.Add(Opcode::ImmAtomicCmpExch, {To(1), view, In(0), In(2), In(3)});
             code.Add(Opcode::IEq, {To(1), In(1), In(2)});
         }},
        {1, 4,
         [&](Code& code) {
             // The old value comes back: 1, 2, then 3, which ends the loop with 4 in memory. A
             // pixel that went on behind its end would leave more.
             code.Add(Opcode::ImmAtomicIAdd, {To(1), view, In(0), Immediate(1)});
             code.Add(Opcode::IEq, {To(1), In(1), Immediate(3)});
         }},
        {0, 1,
         [&](Code& code) {
             // The first round gives back 0 and goes on, the second gives back 1, so the old value
             // itself is the condition.
             code.Add(Opcode::ImmAtomicExch, {To(1), view, In(0), Immediate(1)});
         }},
        {0, 6,
         [&](Code& code) {
             // Likewise 0 comes back first and then 6, which is enough to leave.
             code.Add(Opcode::ImmAtomicUMax, {To(1), view, In(0), Immediate(6)});
         }},
        {2, kEnd,
         [&](Code& code) {
             // The store stands in front of the loop, which then reads until the 9 has arrived.
             code.Add(Opcode::LdRaw, {To(1), In(0), read});
             code.Add(Opcode::IEq, {To(1), In(1), Immediate(kEnd)});
         },
         true},
    };
    for (const auto& test : cases)
        for (const uint32_t others : {0, 1, 2, 3})
            for (const bool hasDerivatives : {false, true}) {
                // Number 3 discards the same pixels as number 1, and puts the round into a
                // function as well.
                const bool calls = others == 3;
                const uint32_t discarded = calls ? 1 : others;
                SCOPED_TRACE(testing::Message() << "case " << &test - cases << ", others " << others
                                                << (hasDerivatives ? ", derives" : ""));
                if (!discarded && !hasDerivatives)
                    continue; // no other pixels run
                BytecodeProgram program = Begin(discarded);
                if (test.stores)
                    program.Add(Opcode::StoreRaw,
                                {Masked(UnorderedAccessView, 1, 1), In(0), Immediate(kEnd)});
                program.Add(Opcode::Loop);
                if (calls)
                    program.Add(Opcode::Call, {label});
                else
                    test.writeRound(program);
                program.Add(Opcode::BreakC, {In(1)}, {kNonZero}).Add(Opcode::EndLoop);
                // A derivative needs whole squares, so uncovered pixels run too, and mustn't
                // change the memory.
                program.Add(hasDerivatives ? Opcode::DerivRtx : Opcode::Mov,
                            {Masked(Output, 0), Swizzled(Input, 0, SShaderSwizzle::XXXX)});
                // The function comes behind the main program's Ret, and the Ret that Compile adds
                // ends it.
                if (calls)
                    test.writeRound(program.Add(Opcode::Ret).Add(Opcode::Label, {label}));
                // With calls only the narrowest kernel is sure to exist.
                widths = calls ? 1 : 2;
                Run(program, test.start, [&](const auto& pixels, uint32_t width, const auto& memory) {
                    EXPECT_FALSE(pixels.empty());
                    std::vector<uint32_t> expected(memory.size(), test.start);
                    // Elements of covered pixels that aren't discarded must reach end. The rest
                    // keep start, even if their pixels ran for a neighbour: where discarded is 1,
                    // these include all odd elements.
                    for (uint32_t i = 0; i < width; ++i)
                        if ((kCovered >> i & 1) && !(ElementOf(i) & discarded))
                            expected[ElementOf(i)] = test.end;
                    EXPECT_EQ(memory, expected);
                });
            }
}

// Their neighbours get the values of discarded pixels, until the last one of a square is gone. What they
// never come to, then, nobody waits for.
TEST_P(Direct3DPixelLoops, EndForSquaresThatAreDiscarded)
{
    // Of each four columns, 0 stays, 1 is the discarded half of its square, and 2 and 3 are
    // discarded together, as a whole square.
    constexpr uint32_t kHalf = 1, kSquare = 2, kRounds = 7; // bits of elements
    BytecodeProgram program = Begin(kHalf | kSquare);
    // Pixels take a step in each round, or none where the whole square is gone.
    program.Add(Opcode::And, {To(2), In(1), Immediate(kSquare)});
    // IEq gives all bits or none, and the And behind it makes a step of 1 or 0 from that.
    program.Add(Opcode::IEq, {To(2), In(2), Immediate(0)});
    program.Add(Opcode::And, {To(2), In(2), Immediate(1)});
    program.Add(Opcode::And, {To(1), In(1), Immediate(kHalf)});
    // The limit is 3 for a pixel that stays, and 7 + 3 = 10 for its discarded neighbour.
    program.Add(Opcode::IMad, {To(1), In(1), Immediate(kRounds), Immediate(3)});
    // The offset of the element isn't needed here, so x counts the steps instead.
    program.Add(Opcode::Mov, {To(0), Immediate(0)});
    program.Add(Opcode::Loop);
    // With a step of 0 the count never reaches the limit. Pixels of discarded squares would thus
    // keep the thread in the loop forever, unless it stops waiting for them.
    program.Add(Opcode::IGe, {To(3), In(0), In(1)});
    program.Add(Opcode::BreakC, {In(3)}, {kNonZero});
    program.Add(Opcode::IAdd, {To(0), In(0), In(2)});
    program.Add(Opcode::EndLoop);
    program.Add(Opcode::IToF, {To(0), In(0)});
    // The result is 10 - 3 = 7 across the square. The neighbour is discarded, and yet it has to
    // finish its ten steps for this value.
    program.Add(Opcode::DerivRtx, {Masked(Output, 0), Swizzled(Temp, 0, SShaderSwizzle::XXXX)});
    Run(program, 0, [&](const std::vector<PixelWrite>& pixels, uint32_t width, const auto&) {
        uint32_t written = 0, expected = 0;
        for (const PixelWrite& pixel : pixels) {
            written |= 1u << pixel.pixel;
            EXPECT_EQ(ColorOf(pixel)[0], kRounds) << "pixel " << pixel.pixel;
        }
        // Only covered pixels with neither bit in their element may write. The discarded
        // neighbours have to be missing, although they ran.
        for (uint32_t i = 0; i < width; ++i)
            expected |= uint32_t{!(ElementOf(i) & (kHalf | kSquare))} << i;
        EXPECT_EQ(written, expected & kCovered);
    });
}

// Both suites run for each generation; what needs a pipeline is left out inside the tests.
INSTANTIATE_TEST_SUITE_P(Generations, Direct3DPixelLoops, testing::ValuesIn(kFamilies));
INSTANTIATE_TEST_SUITE_P(Generations, Direct3DPixel, testing::ValuesIn(kFamilies));

} // namespace
} // namespace OXA::TestTools
