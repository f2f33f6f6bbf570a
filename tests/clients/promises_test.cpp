// How large programs may be that each API promises to run, on any chip.
#include "frontend/bytecode_text.h"
#include "frontend/compute_client.h"
#include "frontend/direct3d12_client.h"
#include "frontend/direct3d_client.h"
#include "frontend/geometry_client.h"
#include "frontend/kernel_client.h"
#include "frontend/pixel_client.h"
#include "frontend/tessellation_clients.h"
#include "shared/random_programs.h"

namespace OXA::TestTools {
namespace {

using Usage = SHADER_USAGE;

// Compiles programs near the upper limits of group size, temporaries and arrays through the
// clients of several APIs, and runs those whose results are compared. The programs are text:
// ChainOfIntegers and the first SumOfVectors keep a chosen number of registers alive, while
// ExpectChain and the second SumOfVectors reckon the same values in C++, so each pair must change
// together. BeginGroups and GroupProgram put such text behind the declarations of a compute
// program. The largest groups are compiled only; there the question is whether the compiler finds
// a way at all.
constexpr uint32_t kMostItems = 1024; // of a group
constexpr OPTIMIZER_LEVEL kLevels[] = {OPTIMIZER_LEVEL::None, OPTIMIZER_LEVEL::Default};

// Stops in front of the first instruction, so that a caller can still add declarations, as the
// test with arrays does. Groups extend in x alone, and so only x of the thread ID is declared.
BytecodeProgram BeginGroups(uint32_t items, uint32_t temporaries)
{
    BytecodeProgram program(ProgramType::Compute);
    program.Add(Opcode::DclUavRaw, {MakeOperand(OperandType::UnorderedAccessView, 0, {0})});
    program.Add(Opcode::DclInput, {MakeOperand(OperandType::InputThreadId, Mask(1))});
    program.Add(Opcode::DclTemps, {}, {.words = {temporaries}});
    return program.Add(Opcode::DclThreadGroup, {}, {.words = {items, 1, 1}});
}

// The text may use v0.x, u0 and the registers below r[temporaries], since nothing else is declared
// for it.
BytecodeProgram GroupProgram(uint32_t items, uint32_t temporaries, const std::string& text)
{
    BytecodeProgram program = BeginGroups(items, temporaries);
    AddText(program, text);
    return program.Add(Opcode::Ret);
}

// --- Groups whose items wait for each other

constexpr char kWaits[] = "StoreRaw u0.x = v0.x, v0.x\nSynchronise.group\n";

// The program is compiled and not run. So it doesn't matter that kWaits takes an item's ID as a
// byte address, where the dwords of neighbours overlap.
bool CompilesInDirect3D(RenderCoreFamily family, uint32_t items)
{
    Direct3DClient client(family);
    SCompilerOutputCommon* output = nullptr;
    const bool isCompiled =
        client.functions.compileComputeShader(client.compiler, GroupProgram(items, 1, kWaits).Tokens(),
                                              nullptr, nullptr, OPTIMIZER_LEVEL::Default, &output);
    // Reached after a failure, too, where output is still null unless the compiler has set it.
    client.functions.deleteComputeOutput(&output);
    return isCompiled;
}

bool CompilesInDirect3D12(RenderCoreFamily family, uint32_t items)
{
    if (family != RenderCoreFamily::FamB && family != RenderCoreFamily::FamC)
        return true; // has no such driver
    Direct3D12Client client(family);
    // One view from u0 on, at place 80 of the table. This must come before client.Pipeline() is
    // handed to the compiler.
    client.Bind(D3D12RangeType::UnorderedAccessViews, SPipelineBinding::Kind::UnorderedAccessViews, 0, 1, 80);
    SCompilerOutputCommon* output = nullptr;
    const bool isCompiled = client.functions.compileComputeShader(
        client.compiler, GroupProgram(items, 1, kWaits).Tokens(), client.Pipeline(), nullptr, nullptr,
        OPTIMIZER_LEVEL::Default, &output);
    client.functions.deleteComputeOutput(&output);
    return isCompiled;
}

bool CompilesInOpenGL(RenderCoreFamily family, uint32_t items)
{
    ComputeClient client(family, {items, 1, 1}, PlatformOf(family).revision);
    client.DeclareInput(0, Usage::ThreadID);
    client.program->DeclareUAVRaw(0, false);
    client.Write(kWaits);
    return client.Compile();
}

// Runtimes of OpenCL tell how large groups may be: as the smallest part of the chip can run.
bool CompilesInOpenCL(RenderCoreFamily family, uint32_t items)
{
    KernelClient client(family, PlatformOf(family).revision);
    const SHardwareInfo& chip = client.compiler->hardware;
    // With 7 threads on each of 4 units this allows 32 * 7 * 4 = 896 items: a request for 900
    // becomes 896, and one for 800 stays as it is.
    client.DeclareItems(std::min(items, 32 * chip.threadsPerUnit * chip.unitsInFirstGroup));
    client.Write(kWaits);
    return Ok(client.Compile());
}

TEST(Promises, ChipsRunTheLargestGroups)
{
    const struct
    {
        const char* name;
        // One signature for all four, so that the same families and sizes go through each API. A
        // client that has nothing to compile for a family answers true.
        bool (*compiles)(RenderCoreFamily family, uint32_t items);
    } kClients[] = {{"Direct3D 11", CompilesInDirect3D},
                    {"Direct3D 12", CompilesInDirect3D12},
                    {"OpenGL", CompilesInOpenGL},
                    {"OpenCL", CompilesInOpenCL}};
    for (const uint32_t chip : Seeds(200, true))
        for (const RenderCoreFamily family : kFamilies)
            for (const uint32_t items : {kMostItems, 900u, 800u})
                for (const auto& client : kClients)
                    EXPECT_TRUE(client.compiles(family, items))
                        << client.name << ", " << items << " items, family " << static_cast<int>(family)
                        << ", chip " << chip;
}

// Operations on other lanes have no form for 32 of them, and no part of a chip takes more threads for that.
TEST(Promises, ThreadsThatWaitRunInOnePart)
{
    // One part has 2 units with 8 threads each, which makes 16. In the form with 16 lanes they
    // hold 16 * 16 = 256 items; item 257 needs a seventeenth thread.
    constexpr uint32_t kThreads = 16;
    for (const RenderCoreFamily family : kFamilies)
        for (const uint32_t items : {16 * kThreads, 16 * kThreads + 1}) {
            ComputeClient client(family, {items, 1, 1});
            // A reference into the compiler, so that the limits below are in force when Compile
            // reads them.
            auto& chip = static_cast<CShaderCompiler*>(client.compiler)->hardware;
            chip.groups = 2;
            chip.unitsInFirstGroup = 2;
            // The whole chip has 4 * 8 = 32 threads, enough for 257 items. Only the wait, which
            // keeps a group in one part, makes the larger program impossible.
            chip.executionUnits = 4;
            chip.threadsPerUnit = kThreads / 2;
            client.DeclareInput(0, Usage::ThreadID);
            client.program->DeclareTemporaryRegisters(1);
            client.program->DeclareUAVRaw(0, false);
            client.Write("LaneRead r0.x = v0.x, 3\nStoreRaw u0.x = v0.x, r0.x\nSynchronise.group\n");
            // The larger group has to be refused. A compiler that accepted it would have to spread
            // waiting threads over two parts or read lanes in a form that isn't there.
            EXPECT_EQ(client.Compile(), items == 16 * kThreads) << static_cast<int>(family) << ", " << items;
        }
}

// --- Vectors that are alive at the same time, of which a thread's registers hold few

constexpr uint32_t kVectors = 1100; // messages for eight lanes reach a thousand in the usual way

std::string Register(uint32_t number) { return "r" + std::to_string(number); }

// Each is made of the one before. All are read in another order.
std::string SumOfVectors(uint32_t count, const std::string& input)
{
    // Two texts grow side by side: the first fills the registers, the second reads them. Joined at
    // the end, they leave every register alive between the last write and the first read. The sum
    // has the register behind the vectors, so callers declare count + 1 temporaries.
    std::string text = "Move r0 = " + input + "\n", sum = "Move " + Register(count) + " = r0\n";
    for (uint32_t i = 1; i < count; ++i) {
        // Register i becomes (i + 1) times the input.
        text += "AddFloat " + Register(i) + " = " + Register(i - 1) + ", r0\n";
        // Steps of 7 reach each register once only if count is no multiple of 7; 1100 leaves a
        // remainder of 1. For a count of 4 the order is 3, 2, 1 after r0.
        const uint32_t read = i * 7 % count;
        // Odd registers are subtracted. For a count of 4 that is 1 - 4 + 3 - 2 = -2 times the
        // input. Since count is even, signs alternate and the partial sums stay small, so that
        // floats hold them exactly for small whole inputs.
        sum += "AddFloat " + Register(count) + " = " + Register(count) + (read % 2 != 0 ? ", -" : ", ") +
               Register(read) + "\n";
    }
    return text + sum;
}
// The count is even.
Vec4 SumOfVectors(uint32_t count, const Vec4& input)
{
    Vec4 sum = input;
    // Neighbouring registers differ by one input, and each pair of an even and an odd one leaves
    // -1 of it: 1100 vectors make -550 times the input.
    for (float& component : sum)
        component *= -static_cast<float>(count / 2);
    return sum;
}

// Of which items write their last value.
std::string ChainOfIntegers(uint32_t count)
{
    // Each item has 16 bytes in u0, and r0.x is where they begin. The four channels of r1 start
    // with different numbers, so that mixed up channels show in the result.
    std::string text = "ShiftLeft r0.x = v0.x, 4\nMove r1 = v0.xxxx\nAddInt r1.y = r1.x, 1\n"
                       "AddInt r1.z = r1.x, 5\nMultiplyAddUInt r1.w = r1.x, 7, 3\nMove r2 = r1\n",
                uses = "Synchronise.group\n";
    // The first loop text makes the registers from r3 on, the second uses them behind the wait.
    // All of them have to survive it.
    for (uint32_t reg = 3; reg < count; ++reg) {
        // The last operand is r3 for odd registers from r5 on and r2 for the others, because r3
        // can't be read before it is made. Both stay alive through the whole chain.
        text += "MultiplyAddUInt " + Register(reg) + " = r1, " + Register(reg - 1) + ", " +
                Register(2 + reg % 2 * (reg > 4)) + "\n";
        // Here r1 changes for the first time. The products above need its first value, so the uses
        // can't move in front of them.
        uses += "MultiplyAddUInt r1 = r1, r1, " + Register(reg) + "\n";
    }
    return text + uses + "StoreRaw u0 = r0.x, r1\n";
}

// Has the same steps as ChainOfIntegers, one channel at a time, with register numbers as indices.
// Unsigned arithmetic wraps as the 32-bit instructions do. In item 1, channel x with a count of 4,
// r1 and r2 are 1, r3 is 1 * 1 + 1 = 2, and the result is 1 * 1 + 2 = 3.
void ExpectChain(uint32_t count, const Surface& results, uint32_t items)
{
    std::vector<uint32_t> values(count);
    for (uint32_t i = 0; i < 4 * items; ++i) {
        const uint32_t item = i / 4, first[] = {item, item + 1, item + 5, item * 7 + 3};
        values[1] = values[2] = first[i % 4];
        for (uint32_t reg = 3; reg < count; ++reg)
            values[reg] = values[1] * values[reg - 1] + values[2 + reg % 2 * (reg > 4)];
        for (uint32_t reg = 3; reg < count; ++reg)
            values[1] = values[1] * values[1] + values[reg];
        ASSERT_EQ(results.Dword(i), values[1]) << i;
    }
}

TEST(Promises, GroupsHaveManyVectors)
{
    // The number of items also tells the cases apart: groups with kFewItems are run and compared,
    // the others are compiled only.
    constexpr uint32_t kMostVectors = 4096, kFewItems = 50;
    const struct
    {
        uint32_t vectors, items;
    } kCases[] = {{300, kFewItems}, {kMostVectors, kMostItems}};
    for (const RenderCoreFamily family : kFamilies)
        for (const OPTIMIZER_LEVEL level : kLevels)
            for (const auto& [vectors, items] : kCases) {
                SCOPED_TRACE(testing::Message()
                             << vectors << " vectors, " << items << " items, family "
                             << static_cast<int>(family) << ", level " << static_cast<int>(level));
                Direct3DClient client(family);
                if (items == kFewItems) // so that they need the widest threads, too
                    LimitThreads(*client.compiler, items, 32, false);
                SCompilerOutputCommon* output = nullptr;
                ASSERT_TRUE(client.functions.compileComputeShader(
                    client.compiler, GroupProgram(items, vectors, ChainOfIntegers(vectors)).Tokens(), nullptr,
                    nullptr, level, &output));
                if (items == kFewItems) {
                    SharedUnits units;
                    // Four dwords for each item, as ChainOfIntegers stores them.
                    units.surfaces[kFirstView] = Surface::Zeros(16 * items);
                    RunThreadGroup(PlatformOf(family),
                                   *reinterpret_cast<const SCompilerOutputComputeShader_FamA*>(output), {},
                                   {0, 0, 0}, units);
                    ExpectChain(vectors, units.surfaces[kFirstView], items);
                }
                client.functions.deleteComputeOutput(&output);
            }
}

// An array and temporaries together, in the widest threads: 2 MB are all that one gets.
TEST(Promises, GroupsHaveArraysBesideManyVectors)
{
    // Array and temporaries always add up to 4096 vectors of 16 bytes. In 32 lanes that is 4096 *
    // 16 * 32 = 2 MB, just what kMostBytes allows.
    constexpr uint32_t kMostVectors = 4096, kMostBytes = 1 << 21;
    // An element of x0 that r0.x selects at run time. The selection is a mask where it is written
    // and a swizzle where it is read.
    const auto element = [](uint32_t selection) {
        return Element(OperandType::IndexableTemp, 0, Index(Selected(OperandType::Temp, 0, 0), 0), selection);
    };
    for (const RenderCoreFamily family : kFamilies)
        for (const uint32_t vectors : {6, 96, 196, 2000}) {
            BytecodeProgram program = BeginGroups(kMostItems, vectors);
            program.Add(Opcode::DclIndexableTemp, {}, {.words = {0, kMostVectors - vectors, 4}});
            // The index has to be there before the first access to the array. ChainOfIntegers then
            // gives r0.x another value, so the read behind it goes through another index.
            AddText(program, "Move r0.x = v0.x\n");
            program.Add(Opcode::Mov, {element(Mask(15)), Swizzled(OperandType::Temp, 0)});
            AddText(program, ChainOfIntegers(vectors));
            program.Add(Opcode::Mov, {Masked(OperandType::Temp, 1), element(Swizzle())});
            AddText(program, "StoreRaw u0 = r0.x, r1\n");
            program.Add(Opcode::Ret);
            Direct3DClient client(family);
            SCompilerOutputCommon* output = nullptr;
            ASSERT_TRUE(client.functions.compileComputeShader(client.compiler, program.Tokens(), nullptr,
                                                              nullptr, OPTIMIZER_LEVEL::Default, &output))
                << vectors << " vectors, family " << static_cast<int>(family);
            // Compiling isn't enough: what the compiler spills beside the array must fit into the
            // same 2 MB.
            EXPECT_LE(reinterpret_cast<const SCompilerOutputComputeShader_FamA*>(output)->scratchBytes,
                      kMostBytes);
            client.functions.deleteComputeOutput(&output);
        }
}

TEST(Promises, PixelsHaveManyVectors)
{
    ForEachKernel(
        [](PixelClient& client) {
            client.DeclareInput(0, Usage::TextureCoordinate, SHADER_INTERPOLATION_MODE::Constant);
            client.program->DeclareOutput(0, Usage::Color, 0, SHADER_MASK::XYZW);
            client.program->DeclareTemporaryRegisters(kVectors + 1);
            client.Write(SumOfVectors(kVectors, "v0") + "Move o0 = " + Register(kVectors));
            // Planes without a slope, so that each pixel gets 1, 2, 3, 4 and has to write -550
            // times that.
            client.inputs[0] = {Plane{0, 0, 1}, Plane{0, 0, 2}, Plane{0, 0, 3}, Plane{0, 0, 4}};
            client.servesFewPixels = true;
        },
        [](PixelClient&, const std::vector<PixelWrite>& pixels) {
            for (const PixelWrite& pixel : pixels)
                EXPECT_EQ(ColorOf(pixel), SumOfVectors(kVectors, Vec4{1, 2, 3, 4}));
        },
        nullptr);
}

TEST(Promises, OtherStagesHaveManyVectors)
{
    // Takes any type of program, since the stages have their own ones with the same three methods.
    const auto declare = [](auto& program) {
        program.DeclareInput(0, Usage::Position, SHADER_MASK::XYZW);
        program.DeclareOutput(0, Usage::Position, 0, SHADER_MASK::XYZW);
        program.DeclareTemporaryRegisters(kVectors + 1);
    };
    const std::string result = "Move o0 = " + Register(kVectors) + "\n";
    for (const RenderCoreFamily family : kFamilies)
        for (const OPTIMIZER_LEVEL level : kLevels) {
            SCOPED_TRACE(testing::Message()
                         << "family " << static_cast<int>(family) << ", level " << static_cast<int>(level));
            VertexClient vertex(family);
            declare(*vertex.program);
            vertex.Write(SumOfVectors(kVectors, "v0") + result);
            ASSERT_TRUE(vertex.Compile(nullptr, level));
            vertex.inputs[0] = {Vec4{1, 2, 3, 4}, Vec4{-5, 6, 7, 0.5f}};
            const Vertices vertices = vertex.Run();
            for (uint32_t i = 0; i < 2; ++i)
                EXPECT_EQ(vertices.registers[i].back(), SumOfVectors(kVectors, vertex.inputs[0][i]));

            GeometryClient geometry(family);
            declare(*geometry.program);
            geometry.Declare(GSHADER_INPUT_PRIMITIVE_TYPE::Line, PRIMITIVE_TOPOLOGY_TYPE::PointList, 1);
            // Reads the second vertex of the line, which is why the expected value comes from
            // vertex 1 of each object.
            geometry.Write(SumOfVectors(kVectors, "v0@[1]") + result + "EmitVertex\n");
            ASSERT_TRUE(geometry.Compile(nullptr, level));
            const std::vector<Emitted> objects = geometry.Run();
            // Without an object the loop below would compare nothing and pass.
            ASSERT_FALSE(objects.empty());
            for (uint32_t i = 0; i < objects.size(); ++i)
                EXPECT_EQ(objects[i].at(0).outputs.at(0), SumOfVectors(kVectors, geometry.Input(0, 1, i)));

            HullClient hull(family);
            hull.program->DeclareInputControlPointCount(2);
            hull.program->DeclareOutputControlPointCount(2);
            hull.program->DeclareOutputControlPointID();
            declare(*hull.program);
            // Each output point reads the input point with its own number, so the two results
            // differ.
            hull.Write(SumOfVectors(kVectors, "v0@[point0.x]") + result);
            ASSERT_TRUE(hull.Compile(nullptr, level));
            const ControlPoints points{.inputs = {{Vec4{1, 2, 3, 4}}, {Vec4{5, 6, 7, 8}}}};
            Rows patch = hull.Run(points);
            // The output points are in rows 2 and 4 of the patch.
            for (uint32_t i = 0; i < 2; ++i)
                EXPECT_EQ(RowAt(patch, 2 + 2 * i), SumOfVectors(kVectors, points.inputs[i][0]));

            DomainClient domain(family);
            domain.program->DeclareInputControlPointCount(2);
            declare(*domain.program);
            domain.Write(SumOfVectors(kVectors, "v0@[1]") + result);
            ASSERT_TRUE(domain.Compile(nullptr, level));
            // Replaces what the hull program wrote for its second point, which is the one that the
            // domain program reads. The expected value then depends on the domain program alone.
            // The patch comes from the hull's run, so that has to be done first.
            patch.at(4) = std::bit_cast<StageRow>(Vec4{5, 6, 7, 8});
            EXPECT_EQ(RowAt(RunDomain(*domain.output->core, family, patch, {Vec4{}})[0], 1),
                      SumOfVectors(kVectors, Vec4{5, 6, 7, 8}));
        }
}

} // namespace
} // namespace OXA::TestTools
