// The matrix: a small shader for each client and stage, which every generation, optimizer level and dispatch
// width has to compile and run. A row tells how; what the library refuses on purpose is a row of exceptions.
#include "frontend/bytecode_program.h"
#include "frontend/compute_client.h"
#include "frontend/d3d9/shader_object.h"
#include "frontend/direct3d12_client.h"
#include "frontend/direct3d9_client.h"
#include "frontend/geometry_client.h"
#include "frontend/kernel_client.h"
#include "frontend/pixel_client.h"
#include "frontend/tessellation_clients.h"
#include "shared/allocation_failure.h"

#include <latch>
#include <mutex>
#include <thread>

namespace OXA::TestTools {
namespace {

using Usage = SHADER_USAGE;

// The test owns it and runs a row again and again with it, raising the number by one each time.
// The compile writes back whether the refusal came, and that tells the test when to stop.
struct MemoryLimit
{
    uint64_t allowed = 0; // allocations of the compile, of which the next one is refused
    bool isReached = false;
};

// The compiler of the first thread serves all of them, and they begin to compile together.
class SharedCompiler
{
public:
    // The latch opens only after this many arrivals, so each of the threads has to come to Meet,
    // and once. A thread that returns before it leaves the others waiting forever.
    explicit SharedCompiler(uint32_t threads) : latch_(threads) {}

    // The first thread to take the lock provides the compiler, and later ones find it set and
    // leave their own unused. The reference held here keeps it alive for the others when the
    // client of the first thread is gone already.
    CShaderCompiler* Meet(CShaderCompiler* own)
    {
        {
            const std::lock_guard guard(mutex_);
            if (!compiler_)
                compiler_ = RefPtr<CShaderCompiler>(own);
        }
        // This waits outside the lock, as a thread that slept with the mutex would keep the others
        // from arriving. Nobody writes the pointer once the latch is open, so it's read without
        // the lock.
        latch_.arrive_and_wait();
        return compiler_.Get();
    }

private:
    std::mutex mutex_;
    std::latch latch_;
    RefPtr<CShaderCompiler> compiler_;
};

// One combination for a row to run. The pointers are hooks of single tests: while they are null, a
// row compiles with its own compiler, without a limit, and keeps no code.
struct Target
{
    RenderCoreFamily family;
    OPTIMIZER_LEVEL level;
    uint32_t width; // 0 where the stage leaves no choice
    MemoryLimit* limit = nullptr;
    SharedCompiler* shared = nullptr;
    std::vector<uint8_t>* kernel = nullptr; // gets what is judged

    // With a shared compiler this blocks until all threads have come, so a row calls it once,
    // before it compiles, and outside of Compiles.
    CShaderCompiler* CompilerFor(CShaderCompiler* own) const { return shared ? shared->Meet(own) : own; }
    // Copies the code, because the record that it lies in goes away with the client, before the
    // test compares.
    void Keep(std::span<const uint8_t> code) const
    {
        if (kernel)
            kernel->assign(code.begin(), code.end());
    }
    void KeepKernel(const auto& record) const
    {
        Keep({static_cast<const uint8_t*>(record.kernel), record.kernelBytes});
    }

    // Only the compile itself runs under the limit. Clients are built before and kernels run after
    // it, so their allocations neither count nor fail. With 0 allowed, the very first allocation
    // of the compile is refused.
    bool Compiles(const auto& compile) const
    {
        if (!limit)
            return compile();
        const FailAllocation failure(limit->allowed);
        const bool isCompiled = compile();
        // Read while the object that refuses still exists, and also when the compile succeeded:
        // some allocations can fail without costing the kernel.
        limit->isReached = failure.Happened();
        return isCompiled;
    }
};

// Refused means that there is no kernel to run, either because the compile returned false or
// because it left out the one for this width. Wrong means that a kernel ran and gave something
// else than expected, so the two never pass for each other.
enum class Outcome
{
    Refused,
    Wrong,
    Right
};
Outcome Judge(bool isRight) { return isRight ? Outcome::Right : Outcome::Wrong; }

const std::array<Vec4, 2> kVertices = {Vec4{1, 2, 3, 4}, Vec4{5, 6, 7, 8}};
constexpr Vec4 kAdded = {10, 20, 30, 40};
// The vertices plus the constant, for example 1 + 10 = 11 and 8 + 40 = 48. Small whole numbers are
// exact as floats, so results are compared with == here and below.
constexpr std::array<Vec4, 2> kSums = {Vec4{11, 22, 33, 44}, Vec4{15, 26, 37, 48}};

// The widest kernels for pixels are for products with few units, whose threads wait most.
constexpr uint32_t kFewUnits = 5;

// Groups that must run at once take as wide a kernel as they need.
constexpr uint32_t LanesFor(uint32_t width) { return width == 32 ? 1024 : width; }

// --- What several clients expect of a stage

// Control points pass through the hull, and the surface begins at the second one.
constexpr uint32_t kControlPoints = 3, kFirstPointRow = 2, kRowsOfPoint = 2;
// No two components of the points are equal: point 0 has 1 to 4, point 1 has 101 to 104, point 2
// has 201 to 204. A mixed up point or channel shows at once.
Vec4 ControlPoint(uint32_t point)
{
    const auto first = static_cast<float>(100 * point);
    return {first + 1, first + 2, first + 3, first + 4};
}

// Runs the hull on three known points and looks for each of them in the patch that it wrote. Point
// 2, for example, has to be in row 2 + 2 * 2 = 6.
Outcome JudgeHull(const SCompilerOutputHullShader_FamA& record, const Target& target)
{
    target.KeepKernel(record);
    ControlPoints points;
    for (uint32_t i = 0; i < kControlPoints; ++i)
        points.inputs.push_back({ControlPoint(i)});
    SharedUnits units;
    const Rows patch = RunHull(record, target.family, points, units)[0];
    bool isRight = record.outputControlPoints == kControlPoints;
    for (uint32_t i = 0; i < kControlPoints; ++i)
        isRight &= RowAt(patch, kFirstPointRow + kRowsOfPoint * i) == ControlPoint(i);
    return Judge(isRight);
}

// Takes the opposite way to the hull: the patch is laid out by hand, in the rows where JudgeHull
// looks for points, and the shader has to return the second point times the x of the place.
Outcome JudgeDomain(const SCompilerOutputDomainShader_FamA& record, const Target& target)
{
    target.KeepKernel(record);
    // That makes 2 + 2 * 3 = 8 rows, with the points in rows 2, 4 and 6. The rows between them
    // stay as they are created.
    Rows patch(kFirstPointRow + kRowsOfPoint * kControlPoints);
    for (uint32_t i = 0; i < kControlPoints; ++i)
        patch[kFirstPointRow + kRowsOfPoint * i] = std::bit_cast<StageRow>(ControlPoint(i));
    std::vector<Vec4> places;
    // Each place has its own x, from 0 to 7, so a vertex that got the place of another one is
    // noticed. They needn't be inside a real patch, as the shader only multiplies: place 3 gives
    // 101 * 3 = 303 in the first channel.
    for (uint32_t i = 0; i < 8; ++i)
        places.push_back({static_cast<float>(i), 0.5f, 0, 0});
    const std::vector<Rows> vertices = RunDomain(record, target.family, patch, places);
    bool isRight = CountPatchPairs(record, target.family) != 0;
    for (uint32_t i = 0; i < vertices.size(); ++i)
        for (uint32_t c = 0; c < 4; ++c)
            isRight &= RowAt(vertices[i], 1)[c] == ControlPoint(1)[c] * places[i][0];
    return Judge(isRight);
}

// Emits the second corner.
Outcome JudgeGeometry(const SCompilerOutputGeometryShader_FamA& record, const std::vector<Emitted>& objects,
                      const auto& inputs, const Target& target)
{
    target.Keep(GeometryThread(target.family, record, 3).Code());
    // The loop below would accept an empty list, so at least one object is asked for here.
    bool isRight = record.outputCount == 1 && !objects.empty();
    // Each object has to emit a single vertex, with input 0 of corner 1 of that same object. This
    // also finds objects that got the corners of a neighbour.
    for (uint32_t i = 0; i < objects.size(); ++i)
        isRight &= objects[i].size() == 1 && objects[i][0].outputs[0] == inputs.Input(0, 1, i);
    return Judge(isRight);
}

// One plane for each colour channel, all different, so that swapped channels give wrong colours.
const std::array<Plane, 4> kPlanes = {Plane{1, 2, 3}, Plane{4, 5, 6}, Plane{7, 8, 9}, Plane{0, 0, 1}};
// The expected colour is worked out on the processor for each pixel: the plane of the channel at
// the position of the pixel, plus the constant. There has to be one write for each lane, so a
// kernel of another width fails even with right colours.
Outcome JudgePixels(const SCompilerOutputPixelShader_FamA& record, const std::vector<PixelWrite>& pixels,
                    const Target& target)
{
    // Kernels are numbered by width: 8 / 16 = 0, 16 / 16 = 1 and 32 / 16 = 2.
    target.Keep(PixelThreads::KernelOf(record, target.width / 16));
    bool isRight = record.attributes == 1 && pixels.size() == target.width;
    for (const PixelWrite& write : pixels)
        for (uint32_t c = 0; c < 4; ++c)
            isRight &=
                ColorOf(write)[c] == kPlanes[c].At(PixelThreads::PositionOf(write.pixel, 0)) + kAdded[c];
    return Judge(isRight);
}

// Each item of two groups has written its number.
Outcome JudgeItems(const SCompilerOutputComputeShader_FamA& record, const Surface& numbers,
                   const Target& target)
{
    // The caller has run two groups by now. At width 16 they have 16 items each, so the buffer has
    // to hold the numbers 0 to 31 in order.
    target.KeepKernel(record);
    const uint32_t lanes = LanesFor(target.width);
    // The record has the width as a power: 0, 1 and 2 stand for 8, 16 and 32. Width 32 comes with
    // 1024 lanes, so 1024 / 32 = 32 threads, while the narrower ones need a single thread for
    // their group.
    bool isRight = 8u << record.simdWidth == target.width && record.threads == lanes / target.width;
    for (uint32_t i = 0; i < 2 * lanes; ++i)
        isRight &= numbers.Dword(i) == i;
    return Judge(isRight);
}

// --- OpenGL

// Shaders keep the compiler that they were created for.
template <class State>
void ShareCompiler(auto& client, const Target& target, void (*deleteShader)(void*&),
                   int (*create)(s_shader*, const State*, void*, void*&))
{
    // Without a shared compiler the shader that the client made for itself stays in use.
    if (!target.shared)
        return;
    // The new shader goes into the same place, so the old one is deleted first. Both belong to the
    // same program, which is why the declarations and text written so far still count.
    deleteShader(client.shader);
    CShaderCompiler* const compiler = target.CompilerFor(static_cast<CShaderCompiler*>(client.compiler));
    EXPECT_EQ(create(client.program, nullptr, compiler, client.shader), 1);
}

// The pattern of the OpenGL rows: declare the registers, write the text, swap the compiler if it's
// shared, compile, and only then fill the inputs and run. Judging needs the client, as the record
// belongs to its output.
Outcome OpenGLVertex(const Target& target)
{
    VertexClient client(target.family);
    client.program->DeclareInput(0, Usage::Position, SHADER_MASK::XYZW);
    client.program->DeclareOutput(0, Usage::Position, 0, SHADER_MASK::XYZW);
    client.program->DeclareConstantRegister(1);
    client.Write("AddFloat o0 = v0, c1");
    ShareCompiler(client, target, DeleteVertexShaderOpenGL, CreateVertexShaderOpenGL);
    if (!target.Compiles([&] { return client.Compile(nullptr, target.level); }))
        return Outcome::Refused;
    client.inputs[0] = kVertices;
    client.constants[1] = kAdded;
    target.KeepKernel(*client.output->core);
    const Vertices vertices = client.Run();
    // The sum is the only output, so it's the last row that each vertex has. Both vertices are
    // checked, and the record must tell of exactly one input.
    return Judge(client.output->core->common.declaredInputs == 1 &&
                 vertices.registers[0].back() == kSums[0] && vertices.registers[1].back() == kSums[1]);
}

Outcome OpenGLGeometry(const Target& target)
{
    GeometryClient client(target.family);
    client.program->DeclareInput(0, Usage::Position, SHADER_MASK::XYZW);
    client.program->DeclareOutput(0, Usage::Position, 0, SHADER_MASK::XYZW);
    // A strip of up to three vertices is declared although the shader emits one, so the count that
    // JudgeGeometry checks has to come from the run and not from the declaration.
    client.Declare(GSHADER_INPUT_PRIMITIVE_TYPE::Triangle, PRIMITIVE_TOPOLOGY_TYPE::TriangleStrip, 3);
    client.Write("Move o0 = v0@[1]\nEmitVertex");
    ShareCompiler(client, target, DeleteGeometryShaderOpenGL, CreateGeometryShaderOpenGL);
    if (!target.Compiles([&] { return client.Compile(nullptr, target.level); }))
        return Outcome::Refused;
    return JudgeGeometry(*client.output->core, client.Run(), client, target);
}

Outcome OpenGLPixel(const Target& target)
{
    PixelClient client(target.family);
    client.DeclareInput(0, Usage::TextureCoordinate, SHADER_INTERPOLATION_MODE::Linear);
    client.program->DeclareOutput(0, Usage::Color, 0, SHADER_MASK::XYZW);
    client.program->DeclareConstantRegister(1);
    client.Write("AddFloat o0 = v0, c1");
    // Each thread sets this before the compilers are shared. Whichever of them is then taken for
    // all has the few units already.
    static_cast<CShaderCompiler*>(client.compiler)->hardware.executionUnits = kFewUnits;
    const uint32_t kernel = target.width / 16;
    ShareCompiler(client, target, DeletePixelShaderOpenGL, CreatePixelShaderOpenGL);
    // One compile may yield kernels of several widths. It can succeed and still lack the one that
    // this row is about, which counts as refused too.
    if (!target.Compiles([&] { return client.Compile(nullptr, target.level); }) || !client.HasKernel(kernel))
        return Outcome::Refused;
    client.constants[1] = kAdded;
    client.inputs[0] = kPlanes;
    return JudgePixels(*client.output->core, client.Run(kernel), target);
}

// Each item shifts its number to the address of its dword and stores the number there: item 5
// writes 5 at byte 20. The barrier between the two steps is what makes the whole group run at
// once, and so lets the size of the group decide the width.
Outcome OpenGLCompute(const Target& target)
{
    const uint32_t lanes = LanesFor(target.width);
    ComputeClient client(target.family, {lanes, 1, 1});
    client.DeclareInput(0, Usage::ThreadID);
    client.program->DeclareUAVRaw(0, false);
    client.program->DeclareTemporaryRegister(0);
    client.Write("ShiftLeft r0.x = v0.x, 2\nSynchronise.group\nStoreRaw u0.x = r0.x, v0.x");
    ShareCompiler(client, target, DeleteComputeShaderOpenGL, CreateComputeShaderOpenGL);
    if (!target.Compiles([&] { return client.Compile(nullptr, target.level); }))
        return Outcome::Refused;
    // Four bytes for each item of both groups, so 2 * 1024 * 4 = 8192 at width 32. Run below
    // starts the two groups.
    client.Buffer(0) = Surface::Zeros(2 * lanes * sizeof(uint32_t));
    client.Run({2, 1, 1});
    return JudgeItems(*client.output->core, client.Buffer(0), target);
}

// The shader runs for each output point and takes the input point with the same number, so all
// three have to come out unchanged.
Outcome OpenGLHull(const Target& target)
{
    HullClient client(target.family);
    client.program->DeclareInputControlPointCount(kControlPoints);
    client.program->DeclareOutputControlPointCount(kControlPoints);
    client.program->DeclareOutputControlPointID();
    client.program->DeclareInput(0, Usage::None, SHADER_MASK::XYZW);
    client.program->DeclareOutput(0, Usage::None, 0, SHADER_MASK::XYZW);
    client.Write("Move o0 = v0@[point0.x]\nEndProgram");
    ShareCompiler(client, target, DeleteHullShaderOpenGL, CreateHullShaderOpenGL);
    return target.Compiles([&] { return client.Compile(nullptr, target.level); })
               ? JudgeHull(*client.output->core, target)
               : Outcome::Refused;
}

// Multiplies control point 1 by the first coordinate of the place, which is what JudgeDomain
// expects.
Outcome OpenGLDomain(const Target& target)
{
    DomainClient client(target.family);
    client.program->DeclareInputControlPointCount(kControlPoints);
    client.program->DeclareInput(0, Usage::None, SHADER_MASK::XYZW);
    client.program->DeclareOutput(0, Usage::Position, 0, SHADER_MASK::XYZW);
    client.Write("MultiplyFloat o0 = v0@[1], domain0.x\nEndProgram");
    ShareCompiler(client, target, DeleteDomainShaderOpenGL, CreateDomainShaderOpenGL);
    return target.Compiles([&] { return client.Compile(nullptr, target.level); })
               ? JudgeDomain(*client.output->core, target)
               : Outcome::Refused;
}

// --- OpenCL

Outcome OpenCLKernel(const Target& target)
{
    // The group size is the same for all widths, as the width is asked for by name here and not
    // brought about by a barrier. Two groups of 64 items have to write the numbers 0 to 127.
    constexpr uint32_t kItems = 64;
    KernelClient client(target.family);
    client.kernel->SetRequiredSimdWidth(target.width);
    client.DeclareItems(kItems);
    client.kernel->DeclareTemporaryRegisters(1);
    client.Write("ShiftLeft r0.x = v0.x, 2\nStoreRaw u0.x = r0.x, v0.x");
    client.level = target.level;
    // This client passes its compiler with each compile, so it's enough to exchange the pointer
    // for the time of the call. There is no shader to create again as in the OpenGL rows.
    CShaderCompiler* const own = std::exchange(client.compiler, target.CompilerFor(client.compiler));
    const bool isCompiled = target.Compiles([&] { return Ok(client.Compile()); });
    // Comes before the early return, so that the client gets its own compiler back on both ways
    // out.
    client.compiler = own;
    if (!isCompiled)
        return Outcome::Refused;
    target.Keep(client.code);
    client.groupSize = {kItems, 1, 1};
    client.Buffer(0) = Surface::Zeros(2 * kItems * sizeof(uint32_t));
    client.Run({2, 1, 1});
    bool isRight = client.width == target.width;
    for (uint32_t i = 0; i < 2 * kItems; ++i)
        isRight &= client.Buffer(0).Dword(i) == i;
    return Judge(isRight);
}

// --- Direct3D 9

bool Compile(Direct3D9Client& client, const Target& target, const char* text)
{
    // The client holds its compiler by a counted reference. Detach and Adopt move the pointers in
    // and out without touching a count, so the shared compiler is only lent. It has to be detached
    // again before the own one goes back, or the assignment would release a reference that was
    // never taken.
    RefPtr<CShaderCompiler>& compiler = client.compiler->compiler;
    CShaderCompiler* const own = compiler.Detach();
    compiler = RefPtr<CShaderCompiler>::Adopt(target.CompilerFor(own));
    const bool isCompiled = target.Compiles([&] { return client.Compile(text); });
    (void)compiler.Detach(); // the count is for one thread
    compiler = RefPtr<CShaderCompiler>::Adopt(own);
    return isCompiled;
}

// The shader writes the position unchanged and the sum as a texture coordinate, so the sum is in
// the second row from the first one and not in the position as with the other clients.
Outcome Direct3D9Vertex(const Target& target)
{
    Direct3D9Client client(target.family);
    client.level = target.level;
    if (!Compile(client, target, "vs_2_0; dcl_position v0; mov oPos, v0; add oT0, v0, c1"))
        return Outcome::Refused;
    target.KeepKernel(client.VertexRecord());
    client.vertices.inputs[0] = kVertices;
    // The shader reads c1, so the constant is the second row of the buffer and the first is only
    // there to fill the place.
    client.vertices.buffers[0] = {Vec4{}, kAdded};
    const Vertices vertices = client.RunVertices();
    const uint32_t row = client.FirstRow() + 1; // behind the position
    return Judge(client.output->declaredInputs == 1 && vertices.registers[0].at(row) == kSums[0] &&
                 vertices.registers[1].at(row) == kSums[1]);
}

Outcome Direct3D9Pixel(const Target& target)
{
    Direct3D9Client client(target.family);
    client.level = target.level;
    client.compiler->compiler->hardware.executionUnits = kFewUnits;
    const uint32_t kernel = target.width / 16;
    if (!Compile(client, target, "ps_2_0; dcl t0; add r0, t0, c1; mov oC0, r0") || !client.HasKernel(kernel))
        return Outcome::Refused;
    target.Keep(PixelThreads::KernelOf(client.PixelRecord(), kernel));
    client.vertices.buffers[0] = {Vec4{}, kAdded};
    // Each channel of the input is constant over the surface, so all pixels must have the same
    // colour: {1, 2, 3, 4} plus the constant gives {11, 22, 33, 44}.
    for (uint32_t c = 0; c < 4; ++c)
        client.pixels.inputs[5][c] = {.constant = kVertices[0][c]};
    const std::vector<PixelWrite> pixels = client.RunPixels(kernel);
    bool isRight = pixels.size() == target.width;
    for (const PixelWrite& write : pixels)
        isRight &= ColorOf(write) == kSums[0];
    return Judge(isRight);
}

// --- Direct3D 10 to 12

// Both tables take the same bytecode. Drivers of Direct3D 12 tell with each compile where its pipeline binds
// what: here, where the others have it.
template <class Client>
class BytecodeClient : public Client
{
public:
    // The target is needed twice: its family builds the client and the threads, and the copy kept
    // here serves Compile. The copy still points to the same limit, shared compiler and kernel.
    explicit BytecodeClient(const Target& target)
        : Client(target.family), threads(target.family), target_(target)
    {
        this->compiler->hardware.executionUnits = kFewUnits;
        threads.buffers[0] = {Vec4{}, kAdded};
        // The buffer goes to the same places that the rows use for the other table, so one set of
        // expectations does for both.
        if constexpr (kHasPipeline) {
            using Kind = SPipelineBinding::Kind;
            this->BindRenderTargets(1, 0);
            this->Bind(D3D12RangeType::ConstantBuffers, Kind::ConstantBuffers, 0, 1, kFirstConstantBuffer);
            this->Bind(D3D12RangeType::UnorderedAccessViews, Kind::UnorderedAccessViews, 0, 1, kFirstView);
        }
    }
    // Chooses at compile time between the two tables, whose functions take different arguments.
    // The rows ask it too, in if constexpr, so that only the call that fits is built.
    static constexpr bool kHasPipeline = std::is_same_v<Client, Direct3D12Client>;

    Direct3DThreads threads;
    // Filled in by a successful compile. The row that compiled has to give it back with the delete
    // function of its stage, after the last use of anything that it points to.
    SCompilerOutputCommon* record = nullptr;

    // Ends the program with its return, so rows leave that out and compile a program once. What
    // differs between stages, such as the pointers for the results, comes last in the others and
    // is passed on unchanged.
    bool Compile(auto function, BytecodeProgram& program, auto... others)
    {
        program.Add(Opcode::Ret);
        // Fetched before the limit applies, since it may wait for the other threads.
        CShaderCompiler* const compiler = target_.CompilerFor(this->compiler);
        return target_.Compiles([&] {
            if constexpr (kHasPipeline)
                return function(compiler, program.Tokens(), this->Pipeline(), nullptr, nullptr, target_.level,
                                others...);
            else
                return function(compiler, program.Tokens(), nullptr, nullptr, target_.level, others...);
        });
    }
    // Valid only after a compile that succeeded, and for the stage that was compiled: the pointer
    // is to the part that all records have in common, and nothing here checks the type.
    template <class Record>
    const Record& RecordAs() const
    {
        return *reinterpret_cast<const Record*>(record);
    }

private:
    const Target target_;
};

// Adds the second row of a buffer to input 0.
void AddConstant(BytecodeProgram& program, uint32_t output)
{
    // Writes v0 + cb0[1] to the output. Row 1 is where the client has put the constant, and row 0
    // is zero.
    program.Add(Opcode::Add, {Masked(OperandType::Output, output), Swizzled(OperandType::Input, 0),
                              Element(OperandType::ConstantBuffer, 0, 1)});
}
// Declares buffer 0 with two rows, just enough for the row 1 that AddConstant reads.
const TokenList kBuffer = Element(OperandType::ConstantBuffer, 0, 2);

// The pattern of the bytecode rows: build the tokens, compile, run, judge, then delete the output.
// After a compile that succeeded there must be no return before the delete, or the record would
// stay behind.
template <class Client>
Outcome Direct3DVertex(const Target& target)
{
    BytecodeClient<Client> client(target);
    BytecodeProgram program(ProgramType::Vertex);
    program.Add(Opcode::DclConstantBuffer, {kBuffer});
    program.Add(Opcode::DclInput, {Masked(OperandType::Input, 0)});
    program.Add(Opcode::DclOutputSiv, {Masked(OperandType::Output, 0)}, {.words = {kPosition}});
    AddConstant(program, 0);
    bool isCompiled = false;
    // The functions of the other table take one more argument ahead of the record, which is null
    // here.
    if constexpr (client.kHasPipeline)
        isCompiled = client.Compile(client.functions.compileVertexShader, program, &client.record);
    else
        isCompiled = client.Compile(client.functions.compileVertexShader, program, nullptr, &client.record);
    if (!isCompiled)
        return Outcome::Refused;
    target.KeepKernel(client.template RecordAs<SCompilerOutputVertexShader_FamA>());
    client.threads.inputs[0] = kVertices;
    const Vertices vertices =
        client.threads.Run(client.template RecordAs<SCompilerOutputVertexShader_FamA>());
    const bool isRight = client.record->declaredInputs == 1 && vertices.registers[0].back() == kSums[0] &&
                         vertices.registers[1].back() == kSums[1];
    // The result is worked out before this line, because the record is gone after it.
    client.functions.deleteVertexOutput(&client.record);
    return Judge(isRight);
}

template <class Client>
Outcome Direct3DHull(const Target& target)
{
    BytecodeClient<Client> client(target);
    // The number of the output point, used below as an index: each run copies the input point of
    // its own number.
    const TokenList id = MakeOperand(OperandType::OutputControlPointId, Select(0));
    BytecodeProgram program(ProgramType::Hull);
    program.DeclarePatches(kControlPoints, kControlPoints);
    program.Add(Opcode::HsControlPointPhase);
    program.Add(Opcode::DclInput, {MakeOperand(OperandType::OutputControlPointId, 0)});
    program.Add(Opcode::DclInput, {Element(OperandType::Input, kControlPoints, 0, Mask(15))});
    program.Add(Opcode::DclOutput, {Masked(OperandType::Output, 0)});
    program.Add(Opcode::Mov, {Masked(OperandType::Output, 0), Element(OperandType::Input, Index(id), 0)});
    if (!client.Compile(client.functions.compileHullShader, program, &client.record))
        return Outcome::Refused;
    const Outcome outcome = JudgeHull(client.template RecordAs<SCompilerOutputHullShader_FamA>(), target);
    client.functions.deleteHullOutput(&client.record);
    return outcome;
}

template <class Client>
Outcome Direct3DDomain(const Target& target)
{
    BytecodeClient<Client> client(target);
    BytecodeProgram program(ProgramType::Domain);
    program.Add(Opcode::DclInputControlPointCount, {}, {kControlPoints << 11});
    program.Add(Opcode::DclTessDomain, {}, {2 << 11});
    program.Add(Opcode::DclInput, {MakeOperand(OperandType::InputDomainPoint, Mask(0b0111))});
    program.Add(Opcode::DclInput, {Element(OperandType::InputControlPoint, kControlPoints, 0, Mask(15))});
    program.Add(Opcode::DclOutputSiv, {Masked(OperandType::Output, 0)}, {.words = {kPosition}});
    // Takes row 0 of control point 1 times the first coordinate of the place, repeated for all
    // four channels.
    program.Add(Opcode::Mul, {Masked(OperandType::Output, 0), Element(OperandType::InputControlPoint, 1, 0),
                              MakeOperand(OperandType::InputDomainPoint, Swizzle(SShaderSwizzle::XXXX))});
    if (!client.Compile(client.functions.compileDomainShader, program, &client.record))
        return Outcome::Refused;
    const Outcome outcome = JudgeDomain(client.template RecordAs<SCompilerOutputDomainShader_FamA>(), target);
    client.functions.deleteDomainOutput(&client.record);
    return outcome;
}

template <class Client>
Outcome Direct3DGeometry(const Target& target)
{
    constexpr uint32_t kTriangle = 3, kTriangleStrip = 5; // as bytecode has them
    BytecodeClient<Client> client(target);
    BytecodeProgram program(ProgramType::Geometry);
    // The input has two indices: three corners, and register 0 of each. The move below reads
    // corner 1, the one that JudgeGeometry expects.
    program.Add(Opcode::DclInputSiv, {MakeOperand(OperandType::Input, Mask(15), {3u, 0u})},
                {.words = {kPosition}});
    program.Add(Opcode::DclGsInputPrimitive, {}, {.controls = kTriangle << 11});
    program.Add(Opcode::DclGsOutputPrimitiveTopology, {}, {.controls = kTriangleStrip << 11});
    program.Add(Opcode::DclOutputSiv, {Masked(OperandType::Output, 0)}, {.words = {kPosition}});
    program.Add(Opcode::DclMaxOutputVertexCount, {}, {.words = {3}});
    program.Add(Opcode::Mov, {Masked(OperandType::Output, 0), Element(OperandType::Input, 1, 0)});
    program.Add(Opcode::Emit);
    if (!client.Compile(client.functions.compileGeometryShader, program, &client.record))
        return Outcome::Refused;
    // The thread has the record, the inputs and the run in one, so it stands for both the record
    // and the client when judged. The output is deleted only after that.
    GeometryThread thread(target.family, client.template RecordAs<SCompilerOutputGeometryShader_FamA>(), 3);
    const Outcome outcome = JudgeGeometry(thread.record, thread.Run(), thread, target);
    client.functions.deleteGeometryOutput(&client.record);
    return outcome;
}

template <class Client>
Outcome Direct3DPixel(const Target& target)
{
    BytecodeClient<Client> client(target);
    BytecodeProgram program(ProgramType::Pixel);
    program.Add(Opcode::DclConstantBuffer, {kBuffer});
    program.Add(Opcode::DclInputPs, {Masked(OperandType::Input, 0)}, {2 << 11}); // linear
    program.Add(Opcode::DclOutput, {Masked(OperandType::Output, 0)});
    AddConstant(program, 0);
    // A second result of pixel compiles, which is given back together with the record.
    SPixelOutputExtension* extension = nullptr;
    bool isCompiled = false;
    if constexpr (client.kHasPipeline) {
        isCompiled = client.Compile(client.functions.compilePixelShader, program, SIMD_LEVEL::All,
                                    &client.record, &extension);
    } else {
        const SD3D10PixelByteTest* byteTest = nullptr;
        isCompiled = client.Compile(client.functions.compilePixelShader, program, SIMD_LEVEL::All, &byteTest,
                                    &client.record, &extension);
    }
    if (!isCompiled)
        return Outcome::Refused;
    const auto& record = client.template RecordAs<SCompilerOutputPixelShader_FamA>();
    // Stays so if the compile succeeded without a kernel of this width. There is no early return
    // for that case, since the record and the extension still have to be deleted.
    Outcome outcome = Outcome::Refused;
    if (const uint32_t kernel = target.width / 16; record.code.isPresent[kernel]) {
        PixelThreads threads(target.family);
        threads.NoteAttribute(0);
        // The constants can reach the kernel in two ways, from the buffers in memory and in the
        // registers that Run gets below. Both are prepared from the same record, so it doesn't
        // matter which one the compiler chose.
        client.threads.PutConstantBuffers(*client.record, threads.units);
        threads.inputs[0] = kPlanes;
        outcome = JudgePixels(
            record, threads.Run(record, kernel, RowsOf(client.threads.GatheredConstants(*client.record))),
            target);
    }
    client.functions.deletePixelOutput(&client.record, &extension);
    return outcome;
}

template <class Client>
Outcome Direct3DCompute(const Target& target)
{
    constexpr uint32_t kBarrier = 0b0011 << 11; // of the threads, and their memory
    const uint32_t lanes = LanesFor(target.width);
    const TokenList item = MakeOperand(OperandType::InputThreadId, Select(0));
    BytecodeClient<Client> client(target);
    BytecodeProgram program(ProgramType::Compute);
    program.Add(Opcode::DclUavRaw, {MakeOperand(OperandType::UnorderedAccessView, 0, {0})});
    program.Add(Opcode::DclInput, {MakeOperand(OperandType::InputThreadId, Mask(1))});
    program.Add(Opcode::DclTemps, {}, {.words = {1}});
    program.Add(Opcode::DclThreadGroup, {}, {.words = {lanes, 1, 1}});
    // Multiplies the number of the item by 4 to get the address of its dword, as in the OpenGL
    // row.
    program.Add(Opcode::IShl, {Masked(OperandType::Temp, 0, 1), item, Immediate(2)});
    program.Add(Opcode::Sync, {}, {kBarrier});
    program.Add(Opcode::StoreRaw, {MakeOperand(OperandType::UnorderedAccessView, Mask(1), {0}),
                                   Selected(OperandType::Temp, 0, 0), item});
    if (!client.Compile(client.functions.compileComputeShader, program, &client.record))
        return Outcome::Refused;
    const auto& record = client.template RecordAs<SCompilerOutputComputeShader_FamA>();
    SharedUnits units;
    units.surfaces[kFirstView] = Surface::Zeros(2 * lanes * sizeof(uint32_t));
    // Pipelines bring a register of their own.
    const std::vector<uint8_t> prepared(client.kHasPipeline ? 32 : 0);
    // The numbers of items go on from group to group: at width 8 the first group writes 0 to 7 and
    // the second one 8 to 15. A kernel that ignored the group would leave the second half zero.
    for (uint32_t group = 0; group < 2; ++group)
        RunThreadGroup(PlatformOf(target.family), record, prepared, {group, 0, 0}, units,
                       client.kHasPipeline);
    const Outcome outcome = JudgeItems(record, units.surfaces[kFirstView], target);
    client.functions.deleteComputeOutput(&client.record);
    return outcome;
}

// Its table stays empty for generations that it isn't for.
template <Outcome (*run)(const Target&)>
Outcome IfServed(const Target& target)
{
    // Asks for the table before the row runs, because the client can't work with an empty one. The
    // row is a template argument, so the result is still a plain function that fits into the table
    // of rows.
    SD3D12CompilerFunctions functions = {};
    SOpenCompilerArgs arguments = {};
    arguments.renderCore = target.family;
    arguments.functions = &functions;
    OpenCompiler12(&arguments);
    return functions.createCompiler ? run(target) : Outcome::Refused;
}

// --- All of them

struct Row
{
    // More than a label: the exceptions find their rows by the beginning and the end of this name.
    const char* name;
    std::vector<uint32_t> widths;
    Outcome (*run)(const Target&);
};
// A stage without a choice still has one entry, so that the loops over widths run once for it.
// Rows copy these lists when they are built, so the lists have to be defined before them.
const std::vector<uint32_t> kOneWidth = {0}, kAllWidths = {8, 16, 32};

const Row kRows[] = {
    {"OpenGL vertex", kOneWidth, OpenGLVertex},
    {"OpenGL hull", kOneWidth, OpenGLHull},
    {"OpenGL domain", kOneWidth, OpenGLDomain},
    {"OpenGL geometry", kOneWidth, OpenGLGeometry},
    {"OpenGL pixel", kAllWidths, OpenGLPixel},
    {"OpenGL compute", kAllWidths, OpenGLCompute},
    {"OpenCL kernel", kAllWidths, OpenCLKernel},
    {"Direct3D 9 vertex", kOneWidth, Direct3D9Vertex},
    {"Direct3D 9 pixel", kAllWidths, Direct3D9Pixel},
    {"Direct3D 10 vertex", kOneWidth, Direct3DVertex<Direct3DClient>},
    {"Direct3D 10 hull", kOneWidth, Direct3DHull<Direct3DClient>},
    {"Direct3D 10 domain", kOneWidth, Direct3DDomain<Direct3DClient>},
    {"Direct3D 10 geometry", kOneWidth, Direct3DGeometry<Direct3DClient>},
    {"Direct3D 10 pixel", kAllWidths, Direct3DPixel<Direct3DClient>},
    {"Direct3D 10 compute", kAllWidths, Direct3DCompute<Direct3DClient>},
    {"Direct3D 12 vertex", kOneWidth, IfServed<Direct3DVertex<Direct3D12Client>>},
    {"Direct3D 12 hull", kOneWidth, IfServed<Direct3DHull<Direct3D12Client>>},
    {"Direct3D 12 domain", kOneWidth, IfServed<Direct3DDomain<Direct3D12Client>>},
    {"Direct3D 12 geometry", kOneWidth, IfServed<Direct3DGeometry<Direct3D12Client>>},
    {"Direct3D 12 pixel", kAllWidths, IfServed<Direct3DPixel<Direct3D12Client>>},
    {"Direct3D 12 compute", kAllWidths, IfServed<Direct3DCompute<Direct3D12Client>>},
};

// A combination for which it holds must be refused. It isn't skipped, so an exception that no
// longer applies makes the test fail too.
struct Exception
{
    const char* reason;
    bool (*holds)(std::string_view row, const Target&);
};
const Exception kExceptions[] = {
    {"two generations have no drivers of Direct3D 12",
     [](std::string_view row, const Target& target) {
         return row.starts_with("Direct3D 12") &&
                (target.family == RenderCoreFamily::FamA || target.family == RenderCoreFamily::FamD);
     }},
    {"pixels that aren't optimised run in the narrowest kernel only",
     [](std::string_view row, const Target& target) {
         // Width 8 isn't an exception, so without optimisation that kernel still has to be there
         // and give the right colours.
         return row.ends_with("pixel") && target.level == OPTIMIZER_LEVEL::None && target.width > 8;
     }},
};

TEST(Matrix, EveryCombinationCompilesAndRuns)
{
    for (const Row& row : kRows)
        for (const RenderCoreFamily family : kFamilies)
            for (const OPTIMIZER_LEVEL level : kLevels)
                for (const uint32_t width : row.widths) {
                    const Target target = {family, level, width};
                    SCOPED_TRACE(testing::Message()
                                 << row.name << ", generation " << static_cast<int>(family) << ", level "
                                 << static_cast<int>(level) << ", width " << width);
                    // The first exception that holds is enough, as it only provides the reason to
                    // print.
                    const auto* exception = std::ranges::find_if(
                        kExceptions, [&](const Exception& e) { return e.holds(row.name, target); });
                    const Outcome outcome = row.run(target);
                    if (exception != std::end(kExceptions))
                        EXPECT_EQ(outcome, Outcome::Refused) << exception->reason;
                    else
                        EXPECT_EQ(outcome, Outcome::Right);
                }
}

// Drivers have one compiler for a device, and compile on as many threads as the application has. The threads
// go first, so that they also meet in what the library prepares once.
TEST(Matrix, ThreadsShareACompiler)
{
    constexpr uint32_t kThreads = 4;
    for (const Row& row : kRows)
        for (const RenderCoreFamily family : {RenderCoreFamily::FamB, RenderCoreFamily::FamC})
            for (const uint32_t width : row.widths) {
                SCOPED_TRACE(testing::Message() << row.name << ", generation " << static_cast<int>(family)
                                                << ", width " << width);
                // Made anew for each combination, as a latch can't be used twice. It's declared
                // before the threads and outlives them, since they are joined in the same round.
                SharedCompiler compiler(kThreads);
                std::array<std::vector<uint8_t>, kThreads> kernels;
                std::vector<std::thread> threads;
                for (std::vector<uint8_t>& kernel : kernels)
                    threads.emplace_back([&] {
                        // Each thread writes to a vector of its own, so the kernels need no lock.
                        // The level and the two generations are chosen so that no exception holds,
                        // and each run must be right.
                        const Target target = {.family = family,
                                               .level = OPTIMIZER_LEVEL::Default,
                                               .width = width,
                                               .shared = &compiler,
                                               .kernel = &kernel};
                        EXPECT_EQ(row.run(target), Outcome::Right);
                    });
                for (std::thread& thread : threads)
                    thread.join();

                // The same compile once more, on this thread and with a compiler of its own, gives
                // the code to compare with.
                std::vector<uint8_t> alone;
                EXPECT_EQ(row.run({.family = family,
                                   .level = OPTIMIZER_LEVEL::Default,
                                   .width = width,
                                   .kernel = &alone}),
                          Outcome::Right);
                // If a row kept no kernel at all, the comparison below would only find empty lists
                // equal.
                EXPECT_FALSE(alone.empty());
                // Right results aren't enough: the code has to be the same byte for byte, so that
                // threads can't influence what the others get.
                EXPECT_THAT(kernels, testing::Each(alone));
            }
}

// Each allocation of a compile is refused once. Some only save time or space; without the others the client
// gets no kernel, and nothing stays behind. All clients have these generations, which work on vertices in
// different ways.
TEST(Matrix, CompilesAreWholeOrRefused)
{
    for (const Row& row : kRows)
        for (const RenderCoreFamily family : {RenderCoreFamily::FamB, RenderCoreFamily::FamC}) {
            // Counted before the row has a client. Each run builds and destroys its own, so the
            // number must be back at this value after every one.
            const uint32_t pages = ThreadPagesInUse();
            // Starts as true only to enter the loop. Each run then sets it again through the
            // pointer in the target.
            MemoryLimit limit = {.isReached = true};
            // A compile with three allocations runs four times: with 0, 1 and 2 allowed one is
            // refused, and with 3 none is, which ends the loop. A failure ends it too, so that one
            // fault isn't reported for each allocation that follows.
            for (; limit.isReached && !HasFailure(); ++limit.allowed) {
                SCOPED_TRACE(testing::Message() << row.name << ", generation " << static_cast<int>(family)
                                                << ", allocation " << limit.allowed);
                const Outcome outcome =
                    row.run({family, OPTIMIZER_LEVEL::Default, row.widths.front(), &limit});
                // A refusal is accepted only if an allocation really failed, and a wrong result
                // never is. In the last run nothing was refused, so that one has to be right.
                EXPECT_TRUE(outcome == Outcome::Right || (outcome == Outcome::Refused && limit.isReached));
                EXPECT_EQ(ThreadPagesInUse(), pages);
            }
        }
}

} // namespace
} // namespace OXA::TestTools
