// Clients have kernels of any stage measured. They compute the same as plain ones, and each thread leaves a
// record of what the model of its hardware saw.
#include "frontend/bytecode_program.h"
#include "frontend/direct3d12_client.h"
#include "frontend/direct3d9_client.h"
#include "frontend/direct3d_client.h"
#include "frontend/geometry_thread.h"
#include "frontend/interface_methods.h"
#include "frontend/kernel_client.h"
#include "frontend/patches.h"
#include "frontend/pixel_threads.h"
#include "profiling_info.h"

#include <numeric>

namespace OXA::TestTools {
namespace {

using enum OperandType;

// The low byte is zero because the expected identification puts other things there: the upper byte
// of the thread's state and twice the width. Records of mode Threads hold the tag shifted right by
// four, here 0x0ABCDE70.
constexpr uint32_t kTag = 0xABCDE700;
constexpr uint32_t kOldRecords = 2; // of other threads
constexpr uint32_t kPoints = 3;

// --- A program for each stage, and what it computes.

struct Launch
{
    Launch(RenderCoreFamily family, const SShaderProfilingInfo* profiling)
        : client(family), profiling(profiling)
    {
        PutThreadRecords(surfaces, kOldRecords);
    }

    Direct3DClient client;
    // Null for the plain launch that others are compared with. The launch keeps the pointer and no
    // copy, so the record has to outlive it.
    const SShaderProfilingInfo* const profiling;
    // Each stage function copies these into the units of its threads and copies them back
    // afterwards. Without the second copy, CountRecords would see the state from before the
    // launch.
    std::map<unsigned, Surface> surfaces;

    // Raw dwords in the order in which the stage function adds them. Tests compare the whole list
    // with that of a plain launch, so floats must agree bit by bit.
    std::vector<uint32_t> results;
    // Stays at 8 unless a stage function changes it, as RunPixels and RunLanes do. Records contain
    // it, so a wrong width makes the comparison of the identification fail.
    uint32_t width = 8;       // channels of each thread
    uint32_t kernelBytes = 0; // of pixel and compute shaders
    uint32_t CountRecords() const
    {
        // Works whichever of the two places a kernel counts in: the counter of the records'
        // surface or the first dword of kRecordCount. Both begin at kOldRecords, so five new
        // records may give 7 + 2 - 4 = 5.
        return surfaces.at(kThreadRecords).counter + surfaces.at(kRecordCount).Dword(0) - 2 * kOldRecords;
    }

    bool IsMeasured() const { return profiling && profiling->mode != ProfilingMode::None; }

    // Those that write records want a view that the program doesn't have.
    void CheckViews(const SCompilerOutputCommon& output) const { EXPECT_EQ(output.hasUAVs, IsMeasured()); }

    void Add(const auto& value)
    {
        const auto* bytes = reinterpret_cast<const uint8_t*>(value.data());
        const size_t count = value.size() * sizeof(value[0]) / sizeof(uint32_t);
        results.resize(results.size() + count);
        std::memcpy(&results[results.size() - count], bytes, count * sizeof(uint32_t));
    }
    void AddRows(const std::vector<Rows>& objects)
    {
        for (const Rows& rows : objects)
            for (const StageRow& row : rows)
                Add(row);
    }
};

// Three instructions, where it matters.
void Double(BytecodeProgram& program, const TokenList& value)
{
    // Temporaries are declared here, so a caller has its inputs and output 0 declared by now. An
    // input of 3 ends as 6 in output 0, while r0 keeps the 3.
    program.Add(Opcode::DclTemps, {}, {.words = {1}});
    program.Add(Opcode::Mov, {Masked(Temp, 0), value});
    program.Add(Opcode::Add, {Masked(Output, 0), Swizzled(Temp, 0), Swizzled(Temp, 0)});
}

// Shared by both clients for vertices. It takes a callable because they start their threads by
// different methods, and it calls that between the two copies of the surfaces, once the inputs are
// in place.
template <class Launched>
void RunVertices(Launch& run, Direct3DThreads& threads, Launched launch)
{
    threads.inputs[0] = {Vec4{1, 2, 3, 4}, Vec4{5, 6, 7, 8}};
    threads.surfaces = run.surfaces;
    const Vertices vertices = launch();
    for (const std::vector<Vec4>& registers : vertices.registers)
        for (const Vec4& value : registers)
            run.Add(value);
    run.surfaces = threads.surfaces;
}

void RunVertices(Launch& run)
{
    BytecodeProgram program(ProgramType::Vertex);
    program.Add(Opcode::DclInput, {Masked(Input, 0)});
    program.Add(Opcode::DclOutputSiv, {Masked(Output, 0)}, {.words = {kPosition}});
    Double(program, Swizzled(Input, 0));
    program.Add(Opcode::Ret);
    // Two generations have drivers of Direct3D 12.
    if (run.client.family == RenderCoreFamily::FamB || run.client.family == RenderCoreFamily::FamC) {
        // This client only compiles. Its output goes into run.client.output, and run.client
        // launches the kernel after either branch.
        Direct3D12Client newer(run.client.family);
        // Tells the compiler at which indices the kernel finds the two surfaces for records. They
        // must be the ones that CountRecords reads, or the count stays at zero.
        newer.description.driverSurfaces[0] = kThreadRecords;
        newer.description.driverSurfaces[1] = kRecordCount;
        ASSERT_TRUE(newer.functions.compileVertexShader(newer.compiler, program.Tokens(), newer.Pipeline(),
                                                        nullptr, run.profiling, OPTIMIZER_LEVEL::Default,
                                                        &run.client.output));
    } else {
        ASSERT_TRUE(run.client.functions.compileVertexShader(run.client.compiler, program.Tokens(), nullptr,
                                                             run.profiling, OPTIMIZER_LEVEL::Default, nullptr,
                                                             &run.client.output));
    }
    run.CheckViews(*run.client.output);
    RunVertices(run, run.client, [&] { return run.client.Run(); });
}

void RunVertices9(Launch& run)
{
    Direct3D9Client client(run.client.family);
    client.profiling = run.profiling;
    ASSERT_TRUE(client.Compile("vs_2_0; dcl_position v0; add r0, v0, v0; mov r1, r0; mov oPos, r1"));
    RunVertices(run, client.vertices, [&] { return client.RunVertices(); });
}

// A program that calls methods has a kernel for eight pixels only.
template <bool callsMethod>
void RunPixels(Launch& run)
{
    BytecodeProgram program(ProgramType::Pixel);
    if (callsMethod)
        DeclareMethods(program);
    program.Add(Opcode::DclInputPs, {Masked(Input, 0)}, {2 << 11});
    program.Add(Opcode::DclOutput, {Masked(Output, 0)});
    Double(program, Swizzled(Input, 0));
    if (callsMethod) {
        // The method leaves its result in r0, so output 0 is written again. Without this, the
        // results would be the doubled input, whatever the method does.
        CallMethod(program);
        program.Add(Opcode::Mov, {Masked(Output, 0), Swizzled(Temp, 0)});
    }
    program.Add(Opcode::Ret);
    if (callsMethod)
        AddMethods(program);
    SCompilerOutputCommon* output = nullptr;
    SPixelOutputExtension* extension = nullptr;
    const SD3D10PixelByteTest* byteTest = nullptr;
    // Asks for kernels other than that for eight pixels, unless a method is called. Hence the run
    // below takes index 1 without a method and index 0 with one.
    ASSERT_TRUE(run.client.functions.compilePixelShader(
        run.client.compiler, program.Tokens(), nullptr, run.profiling, OPTIMIZER_LEVEL::Default,
        callsMethod ? SIMD_LEVEL::All : SIMD_LEVEL::NoSimd8, &byteTest, &output, &extension));
    run.CheckViews(*output);
    PixelThreads threads(run.client.family);
    threads.NoteAttribute(0);
    threads.inputs[0] = {Plane{1, 2, 3}, Plane{4, 5, 6}, Plane{7, 8, 9}, Plane{}};
    threads.units.surfaces = run.surfaces;
    if (callsMethod) {
        ChooseMethod(run.client, SHADER_TYPE::Pixel, *output, 1);
        run.client.PutConstantBuffers(*output, threads.units);
    }
    const auto& record = *reinterpret_cast<const SCompilerOutputPixelShader_FamA*>(output);
    const uint32_t kernel = callsMethod ? 0 : 1;
    // Holds for measured kernels too. They write records, and CheckViews has just seen that in
    // hasUAVs, yet this field speaks of the program alone.
    EXPECT_FALSE(record.accessesMemory); // the program doesn't
    run.kernelBytes = record.code.kernelBytes[kernel];
    for (const PixelWrite& pixel : threads.Run(record, kernel, RowsOf(run.client.GatheredConstants(*output))))
        run.Add(pixel.color);
    run.width = threads.width;
    run.surfaces = threads.units.surfaces;
    // record is a view of output and not a copy, so the deletion has to come behind the last use
    // of either.
    run.client.functions.deletePixelOutput(&output, &extension);
}

// Long control points take several threads, and phases for the patch have programs of their own. The first
// ones may call a method.
template <uint32_t calls>
void RunPatches(Launch& run)
{
    constexpr uint32_t kLong = 70;
    BytecodeProgram program(ProgramType::Hull);
    program.DeclarePatches(kPoints, kPoints);
    if (calls != 0)
        DeclareMethods(program);
    program.Add(Opcode::HsControlPointPhase);
    program.Add(Opcode::DclInput, {MakeOperand(OutputControlPointId, 0)});
    program.Add(Opcode::DclInput, {Element(Input, kPoints, 0, Mask(15))});
    program.Add(Opcode::DclOutput, {Masked(Output, 0)});
    // Each control point reads the input point with its own number: point 1 has {5, 6, 7, 8} and
    // gives {10, 12, 14, 16}.
    Double(program, Element(Input, Index(MakeOperand(OutputControlPointId, Select(0))), 0));
    // Adding zero leaves the doubled point as it is, so the seventy instructions make the phase
    // long without changing its results.
    for (uint32_t i = 0; i < kLong; ++i)
        program.Add(Opcode::Add, {Masked(Output, 0), Swizzled(Output, 0), Immediate(0)});
    program.Add(Opcode::Ret);
    // Phase n copies point n to output register n of the patch. As many phases as calls says,
    // counted from the first, send the value through a method before that: with 1, phase 0 does,
    // and phases 1 and 2 don't.
    for (uint32_t phase = 0, callsLeft = calls; phase < kPoints; ++phase) {
        program.Add(Opcode::HsForkPhase);
        program.Add(Opcode::DclInput, {Element(InputControlPoint, kPoints, 0, Mask(15))});
        program.Add(Opcode::DclOutput, {Masked(Output, phase)});
        program.Add(Opcode::DclTemps, {}, {.words = {1}});
        program.Add(Opcode::Mov, {Masked(Temp, 0), Element(InputControlPoint, phase, 0)});
        // Returns where r0.x is zero. The points given below have 1, 5 and 9 there, so no phase
        // ends early and the three outputs get written.
        program.Add(Opcode::RetC, {Selected(Temp, 0, 0)}, {0 << 18}); // keeps them apart
        if (callsLeft != 0) {
            CallMethod(program);
            --callsLeft;
        }
        program.Add(Opcode::Mov, {Masked(Output, phase), Swizzled(Temp, 0)}).Add(Opcode::Ret);
    }
    if (calls != 0)
        AddMethods(program);
    SCompilerOutputCommon* output = nullptr;
    ASSERT_TRUE(run.client.functions.compileHullShader(run.client.compiler, program.Tokens(), nullptr,
                                                       run.profiling, OPTIMIZER_LEVEL::Default, &output));
    run.CheckViews(*output);
    EXPECT_EQ(output->instructionMaps[0] != nullptr,
              run.IsMeasured() && run.client.family <= RenderCoreFamily::FamB);
    SharedUnits units;
    units.surfaces = run.surfaces;
    if (calls != 0) {
        ChooseMethod(run.client, SHADER_TYPE::Hull, *output, 1);
        run.client.PutConstantBuffers(*output, units);
    }
    run.AddRows(RunHull(*reinterpret_cast<const SCompilerOutputHullShader_FamA*>(output), run.client.family,
                        {.inputs = {{Vec4{1, 2, 3, 4}}, {Vec4{5, 6, 7, 8}}, {Vec4{9, 8, 7, 6}}},
                         .driverConstants = RowsOf(run.client.GatheredConstants(*output))},
                        units));
    run.surfaces = units.surfaces;
    run.client.functions.deleteHullOutput(&output);
}

void RunPlaces(Launch& run)
{
    BytecodeProgram program(ProgramType::Domain);
    program.Add(Opcode::DclInputControlPointCount, {}, {kPoints << 11});
    program.Add(Opcode::DclTessDomain, {}, {2 << 11});
    program.Add(Opcode::DclInput, {MakeOperand(InputDomainPoint, Mask(0b0011))});
    program.Add(Opcode::DclOutputSiv, {Masked(Output, 0)}, {.words = {kPosition}});
    // Takes the second coordinate for the four channels: place 2 is (0.25, 0.75) and gives 1.5 in
    // each.
    Double(program, MakeOperand(InputDomainPoint, Swizzle(SShaderSwizzle::YYYY)));
    program.Add(Opcode::Ret);
    SCompilerOutputCommon* output = nullptr;
    ASSERT_TRUE(run.client.functions.compileDomainShader(run.client.compiler, program.Tokens(), nullptr,
                                                         run.profiling, OPTIMIZER_LEVEL::Default, &output));
    run.CheckViews(*output);
    std::vector<Vec4> places;
    for (uint32_t i = 0; i < 8; ++i)
        places.push_back({0.125f * static_cast<float>(i), 1 - 0.125f * static_cast<float>(i)});
    SharedUnits units;
    units.surfaces = run.surfaces;
    std::vector<Rows> vertices = RunDomain(*reinterpret_cast<const SCompilerOutputDomainShader_FamA*>(output),
                                           run.client.family, Rows(16), places, units);
    run.surfaces = units.surfaces;
    // The results are one flat list, so an additional row of one vertex would shift those behind
    // it and make equal vertices look different.
    for (Rows& rows : vertices)
        rows.resize(3); // messages may write one more
    run.AddRows(vertices);
    run.client.functions.deleteDomainOutput(&output);
}

void RunPrimitives(Launch& run)
{
    constexpr uint32_t kTriangle = 3, kTriangleStrip = 5;
    BytecodeProgram program(ProgramType::Geometry);
    program.Add(Opcode::DclInputSiv, {MakeOperand(Input, Mask(15), {3u, 0u})}, {.words = {kPosition}});
    program.Add(Opcode::DclGsInputPrimitive, {}, {.controls = kTriangle << 11});
    program.Add(Opcode::DclGsOutputPrimitiveTopology, {}, {.controls = kTriangleStrip << 11});
    program.Add(Opcode::DclOutputSiv, {Masked(Output, 0)}, {.words = {kPosition}});
    program.Add(Opcode::DclMaxOutputVertexCount, {}, {.words = {3}});
    Double(program, MakeOperand(Input, Swizzle(), {1u, 0u}));
    program.Add(Opcode::Emit).Add(Opcode::Emit).Add(Opcode::Ret);
    SCompilerOutputCommon* output = nullptr;
    ASSERT_TRUE(run.client.functions.compileGeometryShader(run.client.compiler, program.Tokens(), nullptr,
                                                           run.profiling, OPTIMIZER_LEVEL::Default, &output));
    run.CheckViews(*output);
    GeometryThread thread(run.client.family, *reinterpret_cast<SCompilerOutputGeometryShader_FamA*>(output),
                          kPoints);
    thread.surfaces = run.surfaces;
    for (const Emitted& object : thread.Run())
        for (const EmittedVertex& vertex : object)
            for (const Vec4& value : vertex.outputs)
                run.Add(value);
    run.surfaces = thread.surfaces;
    run.client.functions.deleteGeometryOutput(&output);
}

template <bool callsMethod>
void RunLanes(Launch& run)
{
    constexpr uint32_t kLanes = 64;
    const TokenList lane = MakeOperand(InputThreadIdInGroup, Select(0));
    BytecodeProgram program(ProgramType::Compute);
    if (callsMethod)
        DeclareMethods(program);
    program.Add(Opcode::DclUavRaw, {MakeOperand(UnorderedAccessView, 0, {0})});
    program.Add(Opcode::DclInput, {MakeOperand(InputThreadIdInGroup, Mask(1))});
    program.Add(Opcode::DclTemps, {}, {.words = {2}});
    program.Add(Opcode::DclThreadGroup, {}, {.words = {kLanes, 1, 1}});
    // Byte address of the lane's dword: lane 5 writes 5.0 at byte 20 if no method changes it. The
    // address is in r1 because r0 carries the value through the method.
    program.Add(Opcode::IShl, {Masked(Temp, 1, 1), lane, Immediate(2)});
    program.Add(Opcode::UToF, {Masked(Temp, 0), lane});
    if (callsMethod)
        CallMethod(program);
    program.Add(Opcode::StoreRaw,
                {MakeOperand(UnorderedAccessView, Mask(1), {0}), Selected(Temp, 1, 0), Selected(Temp, 0, 0)});
    program.Add(Opcode::Ret);
    if (callsMethod)
        AddMethods(program);
    SCompilerOutputCommon* output = nullptr;
    // CheckViews is left out for this stage because the program has a view of its own, so hasUAVs
    // tells nothing about measuring.
    ASSERT_TRUE(run.client.functions.compileComputeShader(run.client.compiler, program.Tokens(), nullptr,
                                                          run.profiling, OPTIMIZER_LEVEL::Default, &output));
    const auto& record = *reinterpret_cast<const SCompilerOutputComputeShader_FamA*>(output);
    SharedUnits units;
    units.surfaces = run.surfaces;
    // One dword for each lane, 256 bytes in all. This has to follow the copy of the shared
    // surfaces, which replaces the whole map and would drop the buffer.
    units.surfaces[kFirstView] = Surface::Zeros(4 * kLanes);
    if (callsMethod) {
        ChooseMethod(run.client, SHADER_TYPE::Compute, *output, 1);
        run.client.PutConstantBuffers(*output, units);
    }
    RunThreadGroup(PlatformOf(run.client.family), record, {}, {0, 0, 0}, units);
    run.Add(units.surfaces[kFirstView].Dwords());
    // simdWidth is an exponent: 0, 1 and 2 mean 8, 16 and 32 lanes.
    run.width = 8u << record.simdWidth;
    run.kernelBytes = record.kernelBytes;
    run.surfaces = units.surfaces;
    run.client.functions.deleteComputeOutput(&output);
}

// The name appears in the traces of failures. The function pointer also serves as an identity,
// which FilterThreads compares to find the hull and domain stages.
struct Stage
{
    const char* name;
    void (*run)(Launch& run);
};
// The type of Stage::run picks the RunVertices that takes a Launch alone, not the template beside
// it. A new entry has to fill results and copy the surfaces back, since the tests that loop over
// this table rely on both.
constexpr Stage kStages[] = {{"vertex", RunVertices},
                             {"vertex of Direct3D 9", RunVertices9},
                             {"pixel", RunPixels<false>},
                             {"pixel with a method of the client", RunPixels<true>},
                             {"hull", RunPatches<0>},
                             {"hull with a method of the client", RunPatches<1>},
                             {"hull with a method for each phase", RunPatches<kPoints>},
                             {"domain", RunPlaces},
                             {"geometry", RunPrimitives},
                             {"compute", RunLanes<false>},
                             {"compute with a method of the client", RunLanes<true>}};

// --- Records

SShaderProfilingInfo Measure(ProfilingMode mode)
{
    SShaderProfilingInfo info = {};
    info.mode = mode;
    info.tag = kTag;
    return info;
}

constexpr size_t DwordsOf(ProfilingMode mode)
{
    using enum ProfilingMode;
    // Twenty counters fit in either size. Short records pack two into a dword from dword 3 on, so
    // they end at 3 + 10 = 13 of 16. Long ones give each a dword from dword 4 on, so they end at 4
    // + 20 = 24. The comparison goes by the order of the enumeration, which is why ComputeThreads
    // is asked for before it.
    return mode == Threads || mode == ComputeThreads ? 8 : mode < Accumulated ? 16 : 24;
}

class MeasuredKernels : public testing::TestWithParam<RenderCoreFamily>
{
};

TEST_P(MeasuredKernels, LeaveARecordOfEachThread)
{
    using enum ProfilingMode;
    for (const Stage& stage : kStages) {
        Launch plain(GetParam(), nullptr);
        stage.run(plain);
        EXPECT_EQ(plain.CountRecords(), 0u);
        for (const ProfilingMode mode : {Threads, Counters, CountersMarked, Accumulated, AccumulatedMarked}) {
            SCOPED_TRACE(testing::Message() << stage.name << ", mode " << static_cast<uint32_t>(mode));
            const SShaderProfilingInfo info = Measure(mode);
            Launch launch(GetParam(), &info);
            stage.run(launch);
            EXPECT_EQ(launch.results, plain.results);

            const size_t size = DwordsOf(mode), first = kOldRecords, count = launch.CountRecords();
            ASSERT_GT(count, 0u);
            std::vector<uint32_t> records = launch.surfaces[kThreadRecords].Dwords();
            // With 8 channels, the width contributes 0x10 to the low byte, beside the bits from
            // the top of the state.
            const uint32_t identification = kStateOfThread >> 24 | kTag | 2 * launch.width;
            for (size_t i = first; i < first + count; ++i) {
                const std::span record(&records[i * size], size);
                const bool isShort = mode < Accumulated;
                // Start and end are in dwords 0 and 4 for mode Threads, 1 and 2 for short records,
                // and 2 and 3 for long ones. Short records need the mask, as their end shares a
                // dword with half of the state.
                const uint32_t start = record[mode == Threads ? 0
                                              : isShort       ? 1
                                                              : 2],
                               end = record[mode == Threads ? 4
                                            : isShort       ? 2
                                                            : 3] &
                                     0xFFFF;
                EXPECT_GT(start, 0u);
                EXPECT_GT(end, start);
                if (mode == Threads) {
                    EXPECT_THAT(record, testing::ElementsAre(start, 0, launch.width, kTag >> 4, end, 0, 0,
                                                             kStateOfThread));
                    continue;
                }
                EXPECT_EQ(record[0], identification);
                // Short records have the lower half of the state above the end; long ones give it
                // a dword of its own.
                EXPECT_EQ(isShort ? record[2] >> 16 : record[1], kStateOfThread & 0xFFFF);
            }
            // Nothing else is written.
            const auto own = records.begin() + static_cast<ptrdiff_t>(first * size);
            // Erases the records just checked. What remains are the two slots of other threads and
            // the space behind the last record, where a kernel with a wrong offset would have left
            // something.
            std::fill(own, own + static_cast<ptrdiff_t>(count * size), 0);
            EXPECT_THAT(records, testing::Each(0u));
        }
    }
}

// The second time is the difference to the first one where times add up.
TEST_P(MeasuredKernels, TakeTheTimeAtInstructions)
{
    for (const Stage& stage : kStages)
        for (const ProfilingMode mode : {ProfilingMode::Counters, ProfilingMode::Accumulated}) {
            SCOPED_TRACE(testing::Message() << stage.name << ", mode " << static_cast<uint32_t>(mode));
            SShaderProfilingInfo info = Measure(mode);
            info.counterCount = 2;
            info.positions[0] = 1;
            info.positions[1] = 2;
            Launch launch(GetParam(), &info);
            stage.run(launch);
            ASSERT_GT(launch.CountRecords(), 0u);
            const std::vector<uint32_t> records = launch.surfaces[kThreadRecords].Dwords();
            // Threads of a patch end in any order, and some pass by where the counters stand.
            const uint32_t* record = &records[kOldRecords * DwordsOf(mode)];
            // Steps over records whose counters are zero, but no further than the last one, since
            // i starts at 1 for the record already pointed to. If none has passed a counter, the
            // checks below fail on that last record.
            for (uint32_t i = 1;
                 i < launch.CountRecords() && record[mode == ProfilingMode::Counters ? 3 : 4] == 0; ++i)
                record += DwordsOf(mode);
            if (mode == ProfilingMode::Counters) {
                // Both counters share dword 3, the first one in the lower half. A start of 100,
                // counters of 110 and 125 and an end of 140 would pass.
                EXPECT_GT(record[3] & 0xFFFF, record[1]);
                EXPECT_GT(record[3] >> 16, record[3] & 0xFFFF);
                EXPECT_GT(record[2] & 0xFFFF, record[3] >> 16);
            } else {
                EXPECT_GT(record[4], 0u);
                EXPECT_GT(record[5], 0u);
                // These entries are spans and not points in time: 10 and 15 add up to 25, which
                // has to stay below the whole span, such as 140 - 100 = 40.
                EXPECT_LT(record[4] + record[5], record[3] - record[2]);
            }
        }
}

// Marked kernels get their counters when they are finished, at native instructions.
TEST_P(MeasuredKernels, CountNativeInstructions)
{
    for (const Stage& stage : kStages)
        for (const ProfilingMode mode : {ProfilingMode::CountersMarked, ProfilingMode::AccumulatedMarked}) {
            SCOPED_TRACE(testing::Message() << stage.name << ", mode " << static_cast<uint32_t>(mode));
            constexpr uint32_t kCounters = 20;
            SShaderProfilingInfo info = Measure(mode);
            info.counterCount = kCounters;
            for (uint32_t i = 0; i < kCounters; ++i) {
                info.positions[i] = 3 * i;
                info.counterKinds[i] = static_cast<uint32_t>(CounterKind::Passage);
            }
            Launch plain(GetParam(), nullptr), launch(GetParam(), &info);
            stage.run(plain);
            stage.run(launch);
            EXPECT_EQ(launch.results, plain.results);
            const std::vector<uint32_t> records = launch.surfaces[kThreadRecords].Dwords();
            const uint32_t* record = &records[kOldRecords * DwordsOf(mode)];
            uint32_t passed = 0;
            for (uint32_t i = 0; i < kCounters; ++i) {
                const bool isShort = mode == ProfilingMode::CountersMarked;
                // Even counters are in the lower half of their dword and odd ones in the upper
                // half: counter 5 is in dword 3 + 2, shifted by 16.
                const uint32_t count = isShort ? record[3 + i / 2] >> i % 2 * 16 & 0xFFFF : record[4 + i];
                // The programs written here have no loops, so a thread passes an instruction once
                // at most.
                EXPECT_LE(count, 1u);
                passed += count;
            }
            EXPECT_GT(passed, 0u);
            EXPECT_LT(passed, kCounters);
        }
}

// Threads whose pixels are all gone write their record before the others do. No counter breaks into that.
TEST_P(MeasuredKernels, CountNothingBehindAnEarlyEnd)
{
    SShaderProfilingInfo info = Measure(ProfilingMode::CountersMarked);
    info.counterCount = 20;
    std::fill_n(info.counterKinds, info.counterCount, static_cast<uint32_t>(CounterKind::Time));
    std::string rest; // so much that ending early is worth it
    for (uint32_t i = 0; i < 12; ++i)
        rest += "rcp r0.x, r0.x; add r0, r0.yzwx, t0;";
    // Five windows of twenty counters, from 0 to 19 up to 80 to 99, try the positions one after
    // another, because one record doesn't have room for a hundred.
    for (uint32_t first = 0; first < 100; first += info.counterCount) {
        std::iota(info.positions, info.positions + info.counterCount, first);
        Direct3D9Client client(GetParam());
        client.profiling = &info;
        PutThreadRecords(client.pixels.units.surfaces, kOldRecords);
        ASSERT_TRUE(client.Compile("ps_2_0; dcl t0; texkill t0; mov r0, t0;" + rest + "mov oC0, r0"));
        // texkill drops a pixel when a component is negative, so minus one everywhere leaves the
        // thread without pixels. Eight attributes are filled so that t0 gets the value from
        // whichever of them it reads.
        for (uint32_t i = 0; i < 8; ++i)
            for (uint32_t c = 0; c < 4; ++c)
                client.pixels.inputs[i][c] = {.constant = -1};
        EXPECT_TRUE(client.RunPixels(0).empty());
        // The same sum as in Launch::CountRecords, compared with the 2 + 2 it starts from: a
        // thread without pixels still leaves its record.
        EXPECT_GT(client.pixels.units.surfaces[kThreadRecords].counter +
                      client.pixels.units.surfaces[kRecordCount].Dword(0),
                  2 * kOldRecords);
    }
}

// Whom the client leaves out runs the plain kernel behind the measured one.
TEST_P(MeasuredKernels, FilterThreads)
{
    // Cuts the three filtered fields out of the state: bits 12 to 15, bits 8 to 11 as the number
    // of a bit in the mask, and bits 0 to 2. A state of 0x5302 would give 5, 1 << 3 = 8 and 2.
    constexpr uint32_t kHigh = kStateOfThread >> 12 & 15, kBit = 1u << (kStateOfThread >> 8 & 15),
                       kLow = kStateOfThread & 7;
    struct Filters
    {
        uint32_t high, mask, low;
        bool areMeasured;
    };
    // The first row has the thread's own values and the second the widest ones; both let it pass.
    // Each of the others fails by one field while the other two are wide open, so a filter that is
    // ignored shows up. Both kHigh and kLow have to be above zero, or the subtraction would wrap
    // around to a huge value.
    constexpr Filters kFilters[] = {{kHigh, kBit, kLow, true},
                                    {15, ~0u, 7, true},
                                    {kHigh - 1, ~0u, 7, false},
                                    {15, ~kBit, 7, false},
                                    {15, ~0u, kLow - 1, false}};
    for (const Stage& stage : kStages) {
        Launch plain(GetParam(), nullptr);
        stage.run(plain);
        for (const Filters& filters : kFilters) {
            SCOPED_TRACE(testing::Message() << stage.name << ", filters " << &filters - kFilters);
            SShaderProfilingInfo info = Measure(ProfilingMode::Counters);
            info.filters = 1;
            info.stateHighField = filters.high;
            info.stateMask = filters.mask;
            info.stateLowField = filters.low;
            info.counterCount = 8; // some are between the call of a method and the methods
            std::iota(info.positions, info.positions + info.counterCount, 0);
            Launch launch(GetParam(), &info);
            stage.run(launch);
            EXPECT_EQ(launch.results, plain.results);
            // On FamD, hull and domain shaders are measured whatever the filters say, so records
            // are expected there even for the last three rows.
            const bool measuresAll = GetParam() == RenderCoreFamily::FamD &&
                                     (stage.run == RunPatches<0> || stage.run == RunPatches<1> ||
                                      stage.run == RunPatches<kPoints> || stage.run == RunPlaces);
            EXPECT_EQ(launch.CountRecords() != 0, filters.areMeasured || measuresAll);
        }
    }
}

// Filters of a record that measures nothing leave the kernel as it is, too.
TEST_P(MeasuredKernels, NeedSomethingToMeasure)
{
    SShaderProfilingInfo info = Measure(ProfilingMode::None);
    info.filters = 1;
    info.counterCount = 8;
    for (const Stage& stage : kStages) {
        SCOPED_TRACE(stage.name);
        Launch plain(GetParam(), nullptr), launch(GetParam(), &info);
        stage.run(plain);
        stage.run(launch);
        EXPECT_EQ(launch.results, plain.results);
        // Stays 0 in both launches unless the stage is a pixel shader of Direct3D 11 or a compute
        // shader, whose functions fill it in.
        EXPECT_EQ(launch.kernelBytes, plain.kernelBytes);
    }
}

// The optimizer leaves an input out, unless it takes the time between the instructions.
TEST_P(MeasuredKernels, FilteredThreadsFindTheirInputs)
{
    SShaderProfilingInfo info = Measure(ProfilingMode::Counters);
    info.filters = 1; // which nobody passes
    info.counterCount = 8;
    std::iota(info.positions, info.positions + info.counterCount, 0);
    Direct3D9Client client(GetParam());
    client.profiling = &info;
    PutThreadRecords(client.pixels.units.surfaces);
    // t0.x is subtracted and added again, so the result is c0 + t1 and a plain kernel can do
    // without t0. Threads that are filtered out run that kernel with the inputs set up for the
    // measured one, and must still find t1.
    ASSERT_TRUE(client.Compile("ps_2_0; dcl t0; dcl t1; sub r0, c0, t0.x; add r0, r0, t0.x;"
                               "add r0, r0, t1; mov oC0, r0"));
    client.vertices.buffers[0] = {Vec4{1, 2, 3, 4}};
    for (uint32_t c = 0; c < 4; ++c) {
        // Inputs 5 and 6 reach the program as t0 and t1. The first channel is 1 - 8 + 8 + 0.5 =
        // 1.5; taking one input for the other would give 9.
        client.pixels.inputs[5][c] = {.constant = 8};
        client.pixels.inputs[6][c] = {.constant = 0.5f};
    }
    const std::vector<PixelWrite> pixels = client.RunPixels(0);
    EXPECT_EQ(pixels.size(), 8u);
    for (const PixelWrite& pixel : pixels)
        EXPECT_EQ(ColorOf(pixel), (Vec4{1.5f, 2.5f, 3.5f, 4.5f}));
}

// The first thread ever writes it, from what the gateway says.
TEST_P(MeasuredKernels, PutAHeaderInFront)
{
    constexpr uint32_t kGateway = 3, kRequest = 1 << 14 | 3, kElement = 5;
    // The tests' hardware answers a message with a number made from its contents, so the expected
    // header can be computed here. The message is zero but for the gateway, the request and the
    // last element.
    const uint32_t answer =
        MadeUpNumber(std::array<uint32_t, 11>{kGateway, kRequest, 0, 0, 0, 0, 0, 0, 0, 0, kElement});
    for (const Stage& stage : kStages)
        for (const ProfilingMode mode :
             {ProfilingMode::Threads, ProfilingMode::Counters, ProfilingMode::Accumulated})
            for (const uint32_t before : {0u, 1u}) {
                SCOPED_TRACE(testing::Message() << stage.name << ", mode " << static_cast<uint32_t>(mode)
                                                << " behind " << before);
                SShaderProfilingInfo info = Measure(mode);
                info.hasHeader = 1;
                Launch launch(GetParam(), &info);
                // Replaces the state that the constructor set up with kOldRecords. CountRecords
                // subtracts that number and so doesn't fit this test.
                PutThreadRecords(launch.surfaces, before);
                stage.run(launch);
                const std::vector<uint32_t> records = launch.surfaces[kThreadRecords].Dwords();
                const size_t size = DwordsOf(mode);
                // With one record counted beforehand, another thread has been the first, and the
                // place of the header stays untouched.
                EXPECT_EQ(records[0], before == 0 ? answer : 0);
                EXPECT_THAT(std::span(records).subspan(1, size - 1), testing::Each(0u));
                // The header takes the place of one record, so new ones begin a slot later: with
                // one before and mode Counters, at dword 2 * 16 = 32.
                EXPECT_NE(records[(1 + before) * size], 0u);
            }
}

// Kernels of OpenCL count more than time: passages, the lanes that come by, and which group it is.
TEST_P(MeasuredKernels, CountWhatTheirThreadsDo)
{
    constexpr uint32_t kLanes = 64, kPasses = 3;
    const std::array<uint32_t, 3> groups = {2, 1, 3};
    struct Counter
    {
        uint32_t position;
        CounterKind kind;
    };
    // Positions number the instructions of the program below from 0: 4 is the AddInt in the loop,
    // 9 the StoreRaw for odd lanes, 13 the MoveInt that no lane reaches, and 15 the last StoreRaw.
    // Whoever adds or removes an instruction there has to adapt them.
    constexpr Counter kCounters[] = {
        {0, CounterKind::GroupX},  {0, CounterKind::GroupY},      {0, CounterKind::GroupZ},
        {4, CounterKind::Passage}, {9, CounterKind::ChannelMask}, {13, CounterKind::Passage},
        {15, CounterKind::Time},   {15, CounterKind::UpperTime},
    };
    for (const ProfilingMode mode : {ProfilingMode::None, ProfilingMode::Threads, ProfilingMode::Counters,
                                     ProfilingMode::Accumulated, ProfilingMode::ComputeThreads}) {
        SCOPED_TRACE(testing::Message() << "mode " << static_cast<uint32_t>(mode));
        SShaderProfilingInfo info = Measure(mode);
        info.kernelName = "other";
        for (const Counter& counter : kCounters) {
            info.positions[info.counterCount] = counter.position;
            info.counterKinds[info.counterCount++] = static_cast<uint32_t>(counter.kind);
        }
        KernelClient client(GetParam());
        client.kernel->DeclareThreadGroupSize(kLanes, 1, 1);
        client.kernel->DeclareInput(0, SHADER_USAGE::ThreadIDInGroup, SHADER_MASK::X);
        client.kernel->DeclareUAVRaw(0, false);
        client.kernel->DeclareTemporaryRegisters(2);
        // The loop adds 1 three times before r0.x reaches 3. Odd lanes store once more inside the
        // first branch. The second branch wants a lane above 1000, which a group of 64 doesn't
        // have.
        client.Write(R"(
            MoveInt r0.x = 0
            Loop
            CompareInt.GreaterEqual r0.y = r0.x, 3
            BreakConditional.NonZero r0.y
            AddInt r0.x = r0.x, 1
            EndLoop
            ShiftLeft r0.y = v0.x, 2
            And r0.z = v0.x, 1
            If.NonZero r0.z
            StoreRaw u0.x = r0.y, r0.x
            EndIf
            CompareInt.Less r0.w = 1000, v0.x
            If.NonZero r0.w
            MoveInt r0.y = 0
            EndIf
            StoreRaw u0.x = r0.y, r0.x)");
        // The names differ, and so do the modes in most rounds: the kernel has to take the record
        // called "this" and not the first one, which would leave records even where the mode is
        // None.
        SShaderProfilingInfo records[] = {info, info};
        records[1].kernelName = "this";
        records[0].mode = ProfilingMode::Threads;
        client.kernel->SetProfiling("this", 2, records);
        ASSERT_EQ(client.Compile(), ErrorCode::Success);

        client.groupSize = {kLanes, 1, 1};
        client.Buffer(0) = Surface::Zeros(4 * kLanes);
        PutThreadRecords(client.units.surfaces);
        client.Run(groups);
        for (uint32_t i = 0; i < kLanes; ++i)
            EXPECT_EQ(client.Buffer(0).Dword(i), kPasses);

        // With 16 lanes in a thread, a group has 64 / 16 = 4 threads, and the six groups leave 24
        // records.
        const uint32_t threads = kLanes / client.width;
        const uint32_t count = client.units.surfaces[kRecordCount].Dword(0);
        EXPECT_EQ(count, mode == ProfilingMode::None ? 0 : 6 * threads);
        const std::vector<uint32_t> written = client.units.surfaces[kThreadRecords].Dwords();
        for (uint32_t i = 0; i < count; ++i) {
            // Relies on groups leaving their records one after another. Group 5 has x = 1 and z =
            // 2; y is 0 throughout, as there is one group in that direction.
            const uint32_t group = i / threads, x = group % 2, z = group / 2;
            // Odd lanes, cut to the width of the thread: 0xAA for 8 lanes and 0xAAAA for 16.
            const uint32_t mask = 0xAAAAAAAA >> (32 - client.width);
            const bool isShort = mode == ProfilingMode::Counters;
            const uint32_t* record = &written[i * DwordsOf(mode)];
            if (mode == ProfilingMode::ComputeThreads) {
                EXPECT_GT(record[2], record[1]);
                EXPECT_THAT(std::span(record + 3, 5), testing::ElementsAre(x, 0, z, 0, kStateOfThread));
            } else if (mode != ProfilingMode::Threads) {
                const auto at = [&](uint32_t counter) {
                    return isShort ? record[3 + counter / 2] >> counter % 2 * 16 & 0xFFFF
                                   : record[4 + counter];
                };
                // A short record has 16 bits for a counter, so the mask of 32 lanes loses its
                // upper half. The passages are 3 in the loop and 0 in the branch that nobody
                // takes.
                EXPECT_THAT((std::array{at(0), at(1), at(2), at(3), at(4), at(5)}),
                            testing::ElementsAre(x, 0, z, kPasses, isShort ? mask & 0xFFFF : mask, 0));
                EXPECT_GT(at(6), 0u);
                EXPECT_GT(at(7), at(6));
            }
        }
    }
}

INSTANTIATE_TEST_SUITE_P(Generations, MeasuredKernels, testing::ValuesIn(kFamilies));

} // namespace
} // namespace OXA::TestTools
