// Domain shaders as OpenGL's driver meets them: threads that work on two points of a patch, or on eight.
#include "frontend/gathered_constants.h"
#include "frontend/random_objects.h"
#include "frontend/stored_shader.h"
#include "frontend/tessellation_clients.h"
#include "frontend/vertex_header.h"
#include "output_domain.h"
#include "shared/allocation_failure.h"
#include "shared/draws.h"
#include "shared/failures.h"
#include "shared/il_interpreter.h"
#include "shared/random_programs.h"

#include <functional>

namespace OXA::TestTools {
namespace {

using testing::ElementsAre;
using InputState = SCompilerInputStateDomainShaderOpenGL;
using Mask = SHADER_MASK;
using Usage = SHADER_USAGE;

// Compile finds out how the kernel wants its threads, and Run then builds such a thread by hand:
// its registers in the order of the payload, and the patch in the memory of the units. Inputs,
// constants and places follow from their numbers alone, so a test can work out what it expects
// without a table. Compile has to succeed before Run or HasSecondKernel, as both read its output.
class DomainThreads : public DomainClient
{
public:
    using DomainClient::DomainClient;

    bool isScalar = false;
    uint32_t points = 0; // that a thread works on

    // Hides the base's Compile to note the kind of thread as well. After a refusal the output is
    // not touched, and the fields fall back to two points.
    bool Compile(const InputState* state = nullptr, OPTIMIZER_LEVEL level = OPTIMIZER_LEVEL::Default)
    {
        const bool isCompiled = DomainClient::Compile(state, level);
        // The family is asked first, because only from FamC on is the output read as one that has
        // a dispatchMode.
        isScalar = isCompiled && family >= RenderCoreFamily::FamC &&
                   static_cast<const SCompilerOutputDomainShader_FamC*>(output->core)->dispatchMode != 0;
        points = isScalar ? 8 : 2;
        return isCompiled;
    }

    // Of the patch.
    static Vec4 Input(uint32_t point, uint32_t reg, uint32_t patch = 0)
    {
        return Numbers(10000 * patch + 100 * point + 10 * reg);
    }
    // Starts at 5000, above the inputs of all 32 points a patch can have here: register 1 of patch
    // 0 holds 5011 to 5014.
    static Vec4 Constant(uint32_t reg, uint32_t patch = 0)
    {
        return Numbers(10000 * patch + 5000 + 10 * reg);
    }
    // Point 5 lies at 5.25, 5.5, 5.75. ComputingPoints relies on the quarter: it subtracts 0.25
    // from x to get the number of the point back.
    static Vec4 Place(uint32_t point) // in the domain
    {
        const auto first = static_cast<float>(point);
        return {first + 0.25f, first + 0.5f, first + 0.75f, 0};
    }
    static constexpr uint32_t kPrimitiveId = 77;
    // The client's clip planes, which Run pushes as the driver's constants. Only those that are
    // switched on are listed, one after the other.
    std::vector<Vec4> planes;
    // Constant buffers by slot. Run hands the kernel the parts that the compiler chose to gather
    // from them.
    std::map<uint32_t, std::vector<Vec4>> buffers;

    bool HasSecondKernel() const
    {
        constexpr uint32_t kWithSecondKernel = 2;
        return family == RenderCoreFamily::FamD &&
               static_cast<const SCompilerOutputDomainShader_FamD*>(output->core)->dispatchMode ==
                   kWithSecondKernel;
    }
    // FamD: the other kernel, whose threads have four points of each of two patches.
    bool runsSecondKernel = false;
    // With the second kernel, points 0 to 3 belong to patch 0 and points 4 to 7 to patch 1.
    // Otherwise all are of patch 0.
    uint32_t PatchOf(uint32_t point) const { return runsSecondKernel ? point / 4 : 0; }

    // The rows of the vertex that each point becomes.
    std::vector<std::vector<Vec4>> Run(uint32_t controlPoints, uint32_t inputs, uint32_t constants)
    {
        SharedUnits units;
        // The cast is made for every family, but the pointer is followed only where
        // runsSecondKernel is set, which needs FamD.
        const auto* two = static_cast<const SCompilerOutputDomainShader_FamD*>(output->core);
        const void* const kernel = runsSecondKernel ? two->secondKernel : output->core->kernel;
        NativeThread thread({static_cast<const uint8_t*>(kernel),
                             runsSecondKernel ? two->secondKernelBytes : output->core->kernelBytes},
                            static_cast<Family>(family), units.Target());
        // Goes before all other registers are set, as it would overwrite them afterwards.
        FillRegisters(thread);
        constexpr uint32_t kScratch = 0x15400;
        units.PutScratch(kScratch, output->core->scratchBytes);
        // What the header names depends on the kernel: the handles of both patches for the second
        // kernel, the patch and its primitive for eight points of one patch, or the handles of the
        // two vertices.
        thread.SetRegister(0, StageHeader(isScalar ? kPatchHandle : kFirstHandle,
                                          runsSecondKernel ? kPatchHandle + 1
                                          : isScalar       ? kPrimitiveId
                                                           : kFirstHandle + 1,
                                          0, kScratch));
        uint32_t next = 1;
        if (isScalar)
            FillPoints(thread, next);
        else {
            // Two places fill one register. Their fourth components are free, so the handle of the
            // patch and the number of the primitive travel there, as bits and not as numbers.
            Vec4 places[2] = {Place(0), Place(1)};
            places[0][3] = std::bit_cast<float>(kPatchHandle);
            places[1][3] = std::bit_cast<float>(kPrimitiveId);
            thread.SetFloats(next++, {places[0].data(), 8});
        }
        // Eight points take three registers for their places and one for the handles, so next is
        // 5. The second kernel has one more for the numbers of its primitives, hence the bool in
        // the sum. Two points leave next at 2.
        EXPECT_EQ(next, output->core->payloadStart + runsSecondKernel);
        // The compiler says how many rows it wants. Missing planes become zeros, and rows go in by
        // pairs, so the count has to be even.
        planes.resize(output->driverConstantBytes / sizeof(Vec4));
        for (size_t i = 0; i < planes.size(); i += 2)
            thread.SetFloats(next++, {planes[i].data(), 8});
        const std::vector<Vec4> gathered = GatheredConstants(output->core->common, buffers);
        for (size_t i = 0; i < gathered.size(); i += 2)
            thread.SetFloats(next++, {gathered[i].data(), 8});

        // Both patches are always built and stored. A patch starts with rows of noise up to the
        // read offset, which counts pairs of rows. The constants follow, then the inputs of one
        // point after the other.
        std::vector<Vec4> patches[2];
        for (uint32_t patch = 0; patch < 2; ++patch) {
            std::vector<Vec4>& rows = patches[patch];
            rows.resize(2 * output->core->inputReadOffset, NoiseRow());
            // Each block is filled up to an even number of rows: 3 registers take (3 + 1) / 2 * 2
            // = 4 rows, and 0 registers take none. The reads go by pairs, so the next block must
            // start on one.
            const auto add = [&](uint32_t count, auto valueOf) {
                for (uint32_t i = 0; i < (count + 1) / 2 * 2; ++i)
                    rows.push_back(valueOf(i));
            };
            add(constants, [&](uint32_t reg) { return Constant(reg, patch); });
            for (uint32_t point = 0; point < controlPoints; ++point)
                add(inputs, [&](uint32_t reg) { return Input(point, reg, patch); });
            for (const Vec4& row : rows)
                units.stageData[kPatchHandle + patch].push_back(std::bit_cast<StageRow>(row));
        }
        // Two patches have half a register each, one alone has two rows there.
        for (uint32_t i = 0; i < 2 * CountPatchPairs(*output->core, family); i += runsSecondKernel ? 1 : 2) {
            const uint32_t row = 2 * output->core->inputReadOffset + i;
            const Vec4 pair[2] = {patches[0][row], runsSecondKernel ? patches[1][row] : patches[0][row + 1]};
            thread.SetFloats(next++, {pair[0].data(), 8});
        }
        thread.Run();
        // Whatever the thread noted about its run counts as a failure, even if the vertices come
        // out right.
        EXPECT_THAT(thread.notes, testing::IsEmpty());

        std::vector<std::vector<Vec4>> vertices(points);
        const bool hasDistances = output->core->clipDistances || output->core->cullDistances;
        // A vertex starts with two rows of header, or four if it has clip or cull distances, and
        // the outputs come after them. A row that the thread did not write makes at() throw.
        const uint32_t rows = output->core->outputCount + (hasDistances ? 4 : 2);
        for (uint32_t point = 0; point < points; ++point)
            for (uint32_t row = 0; row < rows; ++row)
                vertices[point].push_back(std::bit_cast<Vec4>(units.stageData[kFirstHandle + point].at(row)));
        return vertices;
    }

private:
    // Vertices use the handles 0x100 to 0x107, the patches 0x900 and 0x901. The gap keeps a write
    // through a wrong handle from landing in a patch.
    static constexpr uint32_t kFirstHandle = 0x100, kPatchHandle = 0x900;

    // Fills the registers for eight points and moves next past them. The order is fixed: the
    // numbers of the primitives if there are two patches, then x, y and z, then the handles.
    void FillPoints(NativeThread& thread, uint32_t& next) const
    {
        // Each patch has half of the register, with its number in the first lane of that half. The
        // noise exposes a kernel that reads the other lanes.
        if (runsSecondKernel)
            thread.SetRegister(next++, std::array<uint32_t, 8>{kPrimitiveId, Noise(), Noise(), Noise(),
                                                               kPrimitiveId + 1, Noise(), Noise(), Noise()});
        // One register for each axis: that of x holds 0.25, 1.25 and so on up to 7.25.
        for (uint32_t axis = 0; axis < 3; ++axis) {
            std::array<float, 8> values;
            for (uint32_t i = 0; i < 8; ++i)
                values[i] = Place(i)[axis];
            thread.SetFloats(next++, values);
        }
        std::array<uint32_t, 8> handles;
        for (uint32_t i = 0; i < 8; ++i)
            handles[i] = kFirstHandle + i;
        thread.SetRegister(next++, handles);
    }
    // Counts from first + 1, so even register 0 of point 0 differs from a row of zeros.
    static Vec4 Numbers(uint32_t first)
    {
        const auto value = static_cast<float>(first);
        return {value + 1, value + 2, value + 3, value + 4};
    }
};

Vec4 Sum(const Vec4& a, const Vec4& b) { return {a[0] + b[0], a[1] + b[1], a[2] + b[2], a[3] + b[3]}; }

// Registers that the program leaves out lie in the patch all the same.
TEST(OpenGLDomain, PointsBecomeVertices)
{
    // Input 1 and constant 0 are not declared, yet Run below is told of three inputs and two
    // constants, since the kernel has to step over the gaps.
    constexpr uint32_t kPoints = 4;
    for (const RenderCoreFamily family :
         {RenderCoreFamily::FamA, RenderCoreFamily::FamB, RenderCoreFamily::FamC, RenderCoreFamily::FamD}) {
        DomainThreads client(family);
        client.program->DeclareInputControlPointCount(kPoints);
        client.program->DeclarePrimitiveID();
        client.program->DeclareInput(0, Usage::Position, Mask::XYZW);
        client.program->DeclareInput(2, Usage::None, Mask::XYZW);
        client.program->DeclarePatchConstantInput(1, Usage::None, Mask::XYZW);
        for (uint32_t reg = 0; reg < 4; ++reg)
            client.program->DeclareOutput(reg, reg == 0 ? Usage::Position : Usage::TextureCoordinate, 0,
                                          Mask::XYZW);
        client.program->DeclareTemporaryRegister(0);
        client.program->DeclareConstantBuffer(1);
        client.Write(R"(
            AddFloat o0 = v0@[3], domain0.xyzx
            AddFloat o1 = v2@[1], patch1
            And r0.x = primitive0, 3
            Move o2 = v2@[r0.x+1]
            IntToFloat r0 = primitive0
            AddFloat o3 = r0, cb1[1]
            EndProgram)");
        InputState state = {};
        // Only plane 2 is on, so the list of planes has a single entry. With {0, 1, 0, 0} the
        // distance is the y of the position, and it is expected in channel 2 of the distances.
        state.clipPlanes = 0b100;
        ASSERT_TRUE(client.Compile(&state));
        client.planes = {{0, 1, 0, 0}};
        client.buffers[1] = {{}, {0.5f, 1, 2, 3}};
        EXPECT_EQ(client.HasSecondKernel(), family == RenderCoreFamily::FamD);
        // Without a second kernel both values are false and the first one runs twice, which does
        // no harm.
        for (const bool runsSecond : {false, client.HasSecondKernel()}) {
            client.runsSecondKernel = runsSecond;
            const auto vertices = client.Run(kPoints, 3, 2);
            for (uint32_t point = 0; point < client.points; ++point) {
                const uint32_t patch = client.PatchOf(point), id = client.kPrimitiveId + patch;
                const Vec4 place = client.Place(point);
                const Vec4 position =
                    Sum(client.Input(3, 0, patch), {place[0], place[1], place[2], place[0]});
                const auto number = static_cast<float>(id);
                // Four rows of header, as there are distances, then o0 to o3. For primitive 77, 77
                // & 3 is 1, so o2 comes from point 2; for 78 in the second patch it comes from
                // point 3.
                EXPECT_THAT(vertices[point],
                            ElementsAre(Vec4{}, position, Vec4{0, 0, position[1], 0}, Vec4{}, position,
                                        Sum(client.Input(1, 2, patch), client.Constant(1, patch)),
                                        client.Input(id % 4 + 1, 2, patch),
                                        Vec4{number + 0.5f, number + 1, number + 2, number + 3}));
            }
        }
    }
}

// A domain program of one value for each output, in any order, and what its client wants of it.
class RandomPatch : Draws
{
public:
    // The draws happen in the order of the members and then of this body, so moving one changes
    // the program that a seed stands for.
    RandomPatch(uint32_t seed, RenderCoreFamily family) : Draws(seed), client_(family)
    {
        state_.clipPlanes = static_cast<uint8_t>(Below(2) * Below(256));
        state_.option = Below(2) != 0;
        // The program's own count of points is wrong in many cases. The state gives the right one,
        // and the compiler has to follow the state.
        client_.program->DeclareInputControlPointCount(Below(2) ? points_ : 1 + Below(32));
        state_.controlPoints = points_; // knows better than the program
        for (uint32_t reg = 0; reg < inputs_; ++reg)
            client_.program->DeclareInput(reg, reg ? Usage::None : Usage::Position, Mask::XYZW);
        for (uint32_t reg = 0; reg < constants_; ++reg)
            client_.program->DeclarePatchConstantInput(reg, Usage::None, Mask::XYZW);
        client_.program->DeclareTemporaryRegister(0);
        ChooseOutputs();
        // Write adds one entry to values_ for each output, so the two lists stay parallel and
        // ExpectVertex can use one index for both.
        for (const VertexOutput& output : outputs_)
            Write(output);
        client_.Write(text_ + "EndProgram");
    }
    const std::string& Text() const { return text_; }

    void ExpectVertices()
    {
        ASSERT_TRUE(client_.Compile(&state_));
        // One plane for each bit that is set: 0b1010 takes the first two of kPlanes.
        client_.planes.assign(kPlanes, kPlanes + std::popcount(state_.clipPlanes));
        for (const bool runsSecond : {false, client_.HasSecondKernel()}) {
            client_.runsSecondKernel = runsSecond;
            const auto vertices = client_.Run(points_, inputs_, constants_);
            for (uint32_t point = 0; point < client_.points; ++point) {
                SCOPED_TRACE(testing::Message() << "point " << point);
                ExpectVertex(vertices[point], point);
            }
        }
    }

private:
    using Value = std::function<Vec4(uint32_t point)>;

    // The position is always there, and each of the others in one case of three. Shuffling first
    // makes the order of the registers arbitrary.
    void ChooseOutputs()
    {
        std::vector<VertexOutput> all = {{0, 15, Usage::Position},
                                         {0, 15, Usage::TextureCoordinate},
                                         {0, 1 + Below(15), Usage::Color},
                                         {0, 15, Usage::BackColor},
                                         {0, 1 + Below(15), Usage::ClipDistance},
                                         {0, 1 + Below(15), Usage::CullDistance},
                                         {0, 1u << Below(4), Usage::PointSize},
                                         {0, 1u << Below(4), Usage::RenderTargetArrayIndex},
                                         {0, 1u << Below(4), Usage::ViewportArrayIndex},
                                         {0, 15, Usage::ClipVertex}};
        Shuffle(all);
        uint32_t reg = 0;
        for (VertexOutput& output : all)
            if (output.usage == Usage::Position || Below(3) == 0) {
                output.reg = reg;
                // Below(6) / 5 is 1 only for a draw of 5, so one time in six a register is left
                // out before the next output.
                reg += 1 + Below(6) / 5;
                outputs_.push_back(output);
                client_.program->DeclareOutput(output.reg, output.usage, output.reg, Mask(output.channels));
            }
    }

    void Write(const VertexOutput& output)
    {
        const uint32_t kind = Below(3), point = Below(points_), input = Below(inputs_),
                       constant = Below(constants_);
        const std::string sources[] = {"domain0.xyzx",
                                       "v" + std::to_string(input) + "@[" + std::to_string(point) + "]",
                                       "patch" + std::to_string(constant)};
        const bool isInteger = output.IsInteger();
        // 0.0078125 is 1 / 128, a power of two, so the product is exact and dividing by 128 below
        // gives the same bits. An input of 211 becomes 1.6484375, or 1 for an output of integers.
        text_ += "MultiplyFloat r0 = " + sources[kind] + ", 0.0078125\n" +
                 (isInteger ? "FloatToInt" : "Move") + " o" + std::to_string(output.reg) + " = r0\n";
        // Kept as a function, because the patch of a point is known only once ExpectVertices has
        // chosen the kernel. It holds this, so the object must stay where it is.
        values_.push_back([=, this](uint32_t at) {
            const Vec4 place = client_.Place(at);
            const uint32_t patch = client_.PatchOf(at);
            const Vec4 read[] = {{place[0], place[1], place[2], place[0]},
                                 client_.Input(point, input, patch),
                                 client_.Constant(constant, patch)};
            Vec4 value = read[kind];
            for (float& component : value) {
                component /= 128;
                if (isInteger)
                    component = std::bit_cast<float>(static_cast<int32_t>(component));
                else if (state_.option && (output.usage == Usage::Color || output.usage == Usage::BackColor))
                    component = std::clamp(component, 0.0f, 1.0f);
            }
            return value;
        });
    }

    // Builds the header that the vertex should have and compares it first, then each output in the
    // order of outputs_. Gaps between registers take no rows, as the row is counted with i.
    void ExpectVertex(const std::vector<Vec4>& rows, uint32_t point)
    {
        std::map<uint32_t, Vec4> values;
        Vec4 position = {};
        bool hasDistances = state_.clipPlanes != 0;
        for (size_t i = 0; i < outputs_.size(); ++i) {
            const Vec4& value = values[outputs_[i].reg] = values_[i](point);
            position = outputs_[i].usage == Usage::Position ? value : position;
            hasDistances |= outputs_[i].IsDistance();
        }
        const size_t headerRows = hasDistances ? 4 : 2;
        size_t distances = 2;
        const auto header = HeaderOf(outputs_, values, position, position, state_.clipPlanes);
        // Compares bits, since integers lie in these floats. Channels outside the mask are not
        // looked at, as the program does not declare them.
        const auto expectRow = [&](size_t row, const Vec4& wanted, uint32_t channels) {
            for (uint32_t c = 0; c < 4; ++c)
                if (channels >> c & 1) {
                    EXPECT_EQ(std::bit_cast<uint32_t>(rows.at(row)[c]), std::bit_cast<uint32_t>(wanted[c]))
                        << "row " << row << ", channel " << c;
                }
        };
        for (size_t row = 0; row < headerRows; ++row)
            expectRow(row, header[row], 15);
        for (size_t i = 0; i < outputs_.size(); ++i) {
            // Threads for two vertices repeat the distances to the client's planes there.
            const bool isReplaced = state_.clipPlanes != 0 && outputs_[i].usage == Usage::ClipDistance &&
                                    outputs_[i].Has(0) && !client_.isScalar;
            // The exchange takes header row 2 the first time and row 3 after that. It runs only
            // for a replaced output, so others do not use a row up.
            expectRow(headerRows + i,
                      isReplaced ? header[std::exchange(distances, 3)] : values[outputs_[i].reg],
                      isReplaced ? 15 : outputs_[i].channels);
        }
    }

    DomainThreads client_;
    // These are drawn when the object is made, before the body of the constructor, which needs all
    // three.
    const uint32_t points_ = 1 + Below(5), inputs_ = 1 + Below(4), constants_ = 1 + Below(3);
    InputState state_ = {};
    std::vector<VertexOutput> outputs_;
    std::vector<Value> values_;
    std::string text_;
};

TEST(OpenGLDomain, RandomVerticesLeaveAsTheClientWants)
{
    // The level is ignored, as ExpectVertices compiles with the default one. An empty string means
    // that all went well; otherwise the report starts with the program.
    ExpectNoFaultsOnFamilies(100, [](uint32_t seed, RenderCoreFamily family, OPTIMIZER_LEVEL) {
        RandomPatch patch(seed, family);
        const std::string fault = FailuresOf([&patch] { patch.ExpectVertices(); });
        return fault.empty() ? fault : patch.Text() + fault;
    });
}

// Programs that compute what they write, with branches, loops, functions and an array.
class ComputingPoints : private RandomObjects
{
public:
    // indexes_ has to be drawn before the block, because ReadInput looks at it while text is being
    // written. AddFunctions comes last and tells how large the array must be.
    explicit ComputingPoints(uint32_t seed) : RandomObjects(seed)
    {
        ChooseFunctions();
        indexes_ = Chance();
        statements = Block();
        for (uint32_t i = 0; i < kResults; ++i)
            statements.push_back({WriteOutput()});
        elements_ = AddFunctions(statements);
        hasFewRegisters_ = Chance(4);
    }
    std::string Text() const
    {
        // Point 5 has x = 5.25, so r9.x becomes 5 and r9.y becomes 1. As r9.y is 0 or 1, it fits
        // the two registers, and r9.y+1 fits the three points. The outputs get values first, since
        // a program may leave early or write only some channels.
        return std::string(kStart) +
               "AddFloat r9.x = domain0.x, -0.25\nFloatToInt r9.x = r9.x\nAnd r9.y = r9.x, 1\nMove o1 = "
               "1.0\nMove o2 = 2.0\n" +
               Whole(ToText(statements));
    }
    // Makes a new client on each call and changes nothing in the object, so Shrink can try it as
    // often as it likes.
    void ExpectVertices(RenderCoreFamily family, OPTIMIZER_LEVEL level) const
    {
        DomainThreads client(family);
        client.program->DeclareInputControlPointCount(kPoints);
        for (uint32_t reg = 0; reg < kInputs; ++reg) {
            client.program->DeclareInput(reg, Usage::None, Mask::XYZW);
            client.program->DeclarePatchConstantInput(reg, Usage::None, Mask::XYZW);
        }
        for (uint32_t reg = 0; reg <= kResults; ++reg)
            client.program->DeclareOutput(reg, reg ? Usage::None : Usage::Position, reg, Mask::XYZW);
        for (const uint32_t temporary : kTemporaries)
            client.program->DeclareTemporaryRegister(temporary);
        client.program->DeclareIndexedTemporaryArray(0, elements_);
        if (indexes_) {
            client.program->DeclareIndexedInput(0, kInputs - 1);
            client.program->DeclareIndexedPatchConstantInput(0, kInputs - 1);
        }
        client.Write(Text());
        // At one level the shader is also stored and read back before the compile, so the other
        // levels still test it as it was written.
        if (level == OPTIMIZER_LEVEL::Default)
            TestTools::StoreAndRead(client);
        client.hasFewRegisters = hasFewRegisters_;
        ASSERT_TRUE(client.Compile(nullptr, level));
        const auto list = CShaderInstructionList::Create(SHADER_VERSION_TYPE::V4);
        ParseIL(Text(), *list);
        for (const bool runsSecond : {false, client.HasSecondKernel()}) {
            client.runsSecondKernel = runsSecond;
            const auto vertices = client.Run(kPoints, kInputs, kInputs);
            for (uint32_t point = 0; point < client.points; ++point) {
                SCOPED_TRACE(testing::Message() << "point " << point);
                // Each point gets an interpreter of its own, so registers and the array carry
                // nothing over from the point before.
                ILInterpreter interpreter(*list);
                interpreter.keepsSignOfZero = false;
                const auto set = [&](const ILInterpreter::Register& reg, const Vec4& value) {
                    interpreter.registers[reg] = std::bit_cast<ILInterpreter::Vector>(value);
                };
                const uint32_t patch = client.PatchOf(point);
                set({ILRegister::DomainPoint, 0}, client.Place(point));
                for (uint32_t reg = 0; reg < kInputs; ++reg) {
                    set({ILRegister::PatchConstant, reg}, client.Constant(reg, patch));
                    for (uint32_t of = 0; of < kPoints; ++of)
                        set({ILRegister::Input, reg, 0, of}, client.Input(of, reg, patch));
                }
                interpreter.Run();
                // Output 0 is declared but not written, so the comparison starts at 1. There are
                // no distances here: o1 lies in row 2 + 1 = 3. Where the interpreter marks its
                // result as inexact, nothing is compared.
                for (uint32_t reg = 1; reg <= kResults && !interpreter.inexact; ++reg) {
                    EXPECT_EQ(vertices[point].at(2 + reg),
                              std::bit_cast<Vec4>(interpreter.registers[{ILRegister::Output, reg}]));
                }
            }
        }
    }

    std::vector<StatementText> statements;

private:
    static constexpr uint32_t kPoints = 3, kInputs = 2, kResults = 2;

    // There are no integer inputs, which the empty string says. All other choices stay within the
    // patch, whether a register or point is fixed or chosen through r9.y.
    std::string ReadInput(bool isInteger) override
    {
        if (isInteger)
            return "";
        if (Chance(4))
            return "domain0" + Swizzle(0b111);
        const auto reg = [this] { return indexes_ && Chance() ? "0[r9.y]" : std::to_string(Below(kInputs)); };
        if (Chance(3))
            return "patch" + reg() + Swizzle();
        const std::string point = Chance(3) ? "r9.y+1" : std::to_string(Below(kPoints));
        return "v" + reg() + "@[" + point + "]" + Swizzle();
    }
    // The text of TestBit goes first, as the return depends on r9.z.
    std::string Leave() override { return Chance(4) ? TestBit() + "ReturnConditional.NonZero r9.z" : ""; }
    std::string WriteOutput() override
    {
        return "Move o" + std::to_string(1 + Below(kResults)) + MaskText() + " = " + Value(false);
    }

    uint32_t elements_;
    bool indexes_; // registers of points and of the patch
    bool hasFewRegisters_;
};

TEST(OpenGLDomain, RandomProgramsComputeWhatTheySay)
{
    ExpectNoFaultsOnFamilies(30, [](uint32_t seed, RenderCoreFamily family, OPTIMIZER_LEVEL level) {
        ComputingPoints program(seed);
        std::string fault;
        // fault keeps the last failure found. Shrink also tries programs that no longer fail, and
        // those must not wipe it out.
        const auto fails = [&] {
            const std::string found = FailuresOf([&] { program.ExpectVertices(family, level); });
            fault = found.empty() ? fault : found;
            return !found.empty();
        };
        if (!fails())
            return fault;
        // Works on the statements in place, so the Text below is that of the smaller program.
        Shrink(program.statements, fails);
        return program.Text() + fault;
    });
}

// Where a payload has no room for all points, and constants that the program chooses: both lie in the memory
// of the patch.
TEST(OpenGLDomain, ThreadsFetchWhatThePayloadLeavesOut)
{
    // isFetched says that the inputs do not travel in the payload. The fourth case needs (4 + 1) /
    // 2 * 32 = 64 pairs and still has them there; the second would need 96 and does not.
    const struct
    {
        uint32_t points, inputs, constants;
        bool isFetched;
        uint32_t outputs = 4; // FamC works on two points at a time where a program chooses among many
    } kCases[] = {
        {3, 3, 3, false}, {32, 5, 3, true}, {13, 9, 32, true}, {32, 4, 0, false}, {32, 5, 3, true, 10}};
    for (const RenderCoreFamily family :
         {RenderCoreFamily::FamA, RenderCoreFamily::FamB, RenderCoreFamily::FamC, RenderCoreFamily::FamD})
        for (const auto& test : kCases) {
            SCOPED_TRACE(testing::Message() << int(family) << " points " << test.points);
            DomainThreads client(family);
            client.program->DeclareInputControlPointCount(test.points);
            client.program->DeclarePrimitiveID();
            client.program->DeclareTemporaryRegister(0);
            for (uint32_t reg = 0; reg < test.inputs; ++reg)
                client.program->DeclareInput(reg, reg == 0 ? Usage::Position : Usage::None, Mask::XYZW);
            for (uint32_t reg = 0; reg < test.constants; ++reg)
                client.program->DeclarePatchConstantInput(reg, Usage::None, Mask::XYZW);
            client.program->DeclareIndexedInput(0, test.inputs - 1);
            if (test.constants != 0)
                client.program->DeclareIndexedPatchConstantInput(0, test.constants - 1);
            for (uint32_t reg = 0; reg < test.outputs; ++reg)
                client.program->DeclareOutput(reg, reg == 0 ? Usage::Position : Usage::TextureCoordinate, 0,
                                              Mask::XYZW);
            const bool choosesOutput = test.outputs > 4;
            if (choosesOutput)
                client.program->DeclareIndexedOutput(4, test.outputs - 1);
            // The primitive is 77, and 76 is taken off, so the first patch reads point 1; the
            // second, with 78, reads point 2.
            client.Write("Move o1 = v2@[primitive0.x-" + std::to_string(client.kPrimitiveId - 1) + "]");
            client.Write(R"(
                And r0.x = primitive0, 1
                Move o0 = v1@[2]
                Move o2 = v0[r0.x+1]@[r0.x+1]
                Move o3 = r0.x)");
            // Replaces the o3 written above. Without constants the old one stays, and the test
            // expects r0.x in all four channels.
            if (test.constants != 0)
                client.Write("Move o3 = patch0[r0.x+1]");
            if (choosesOutput)
                client.Write("Move o4[r0.x+1] = v0@[1]");
            client.Write("EndProgram");
            ASSERT_TRUE(client.Compile());
            EXPECT_EQ(client.isScalar, family == RenderCoreFamily::FamD ||
                                           (family == RenderCoreFamily::FamC && !choosesOutput));
            // For the first case that is (3 + 1) / 2 = 2 pairs of constants and 2 pairs for each
            // of 3 points, 8 together. With fetched inputs only the constants count.
            EXPECT_EQ(CountPatchPairs(*client.output->core, family),
                      (test.constants + 1) / 2 + (test.isFetched ? 0 : (test.inputs + 1) / 2 * test.points));
            for (const bool runsSecond : {false, client.HasSecondKernel()}) {
                client.runsSecondKernel = runsSecond;
                const auto vertices = client.Run(test.points, test.inputs, test.constants);
                for (uint32_t point = 0; point < client.points; ++point) {
                    const uint32_t patch = client.PatchOf(point), chosen = (client.kPrimitiveId + patch) % 2;
                    const float bits = std::bit_cast<float>(chosen);
                    const std::vector<Vec4>& vertex = vertices[point];
                    if (choosesOutput) {
                        // Two rows of header come before o0, and the program writes to o4[chosen +
                        // 1]: with chosen = 1 that is o6, in row 8.
                        EXPECT_EQ(vertex[2 + 4 + 1 + chosen], client.Input(1, 0, patch));
                    }
                    EXPECT_THAT(std::vector<Vec4>(vertex.begin() + 2, vertex.begin() + 6),
                                ElementsAre(client.Input(2, 1, patch), client.Input(patch + 1, 2, patch),
                                            client.Input(chosen + 1, chosen + 1, patch),
                                            test.constants ? client.Constant(chosen + 1, patch)
                                                           : Vec4{bits, bits, bits, bits}));
                }
            }
        }
}

TEST(OpenGLDomain, KernelsAreWholeOrRefused)
{
    for (const RenderCoreFamily family : {RenderCoreFamily::FamA, RenderCoreFamily::FamD}) {
        DomainThreads client(family);
        client.program->DeclareInputControlPointCount(2);
        client.program->DeclareInput(0, Usage::Position, Mask::XYZW);
        client.program->DeclarePatchConstantInput(0, Usage::None, Mask::XYZW);
        client.program->DeclareOutput(0, Usage::Position, 0, Mask::XYZW);
        EXPECT_TRUE(client.Compile()) << "points pass without a program, too";
        client.Write("AddFloat o0 = v0@[1], patch0\nEndProgram");
        bool isRefused = true;
        // Each round lets one more allocation pass, until a compile ends without meeting a
        // failure. HasFailure ends the loop as well, so that a fault does not repeat without end.
        for (uint64_t allowed = 0; isRefused && !HasFailure(); ++allowed) {
            SCOPED_TRACE(testing::Message() << int(family) << " " << allowed);
            bool isCompiled = false;
            {
                // Lives only as long as this block, so the checks and the thread below can
                // allocate again.
                const FailAllocation failure(allowed);
                isCompiled = client.Compile();
                isRefused = failure.Happened();
            }
            // Only a failed allocation excuses a refusal. A compile may also get over one, and
            // then its kernel has to be whole, so it runs like the others.
            EXPECT_TRUE(isCompiled || isRefused);
            // isCompiled is asked first, because HasSecondKernel reads the output of a compile
            // that succeeded.
            for (const bool runsSecond : {false, isCompiled && client.HasSecondKernel()}) {
                client.runsSecondKernel = runsSecond;
                if (!isCompiled)
                    break;
                const auto vertices = client.Run(2, 1, 1);
                for (uint32_t point = 0; point < client.points; ++point) {
                    const uint32_t patch = client.PatchOf(point);
                    // Row 2 is o0, after the header. In patch 0 its x is 101 + 5001 = 5102.
                    EXPECT_EQ(vertices[point].at(2),
                              Sum(client.Input(1, 0, patch), client.Constant(0, patch)));
                }
            }
        }
    }
}

} // namespace
} // namespace OXA::TestTools
