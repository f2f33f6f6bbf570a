/*
 * Runs a program twice, as a compiled kernel and in the IL interpreter, and compares the outputs,
 * the contents of the memories and their counters. A table lists the memories, and one walk over
 * their dwords pairs each place in a surface with the interpreter's register, so filling and
 * comparing cannot disagree about it. The surfaces are filled after compiling, since where samples
 * lie depends on the program's record. The kernel runs all objects first; then the interpreter
 * takes them in turn on one shared state, and the memories are compared after the last one.
 */
#include "semantic/memory_program.h"

#include "il/program.h"
#include "shared/il_interpreter.h"

#include <gtest/gtest.h>

namespace OXA::TestTools {
namespace {

using Register = ILInterpreter::Register;

using enum SHADER_RESOURCE_TYPE;

struct Memory
{
    ILRegister kind;
    uint32_t number;
    uint32_t binding;
    uint32_t stride = 0;
    uint32_t offset = 0; // of the group's variable

    // Of typed surfaces: texels in each direction, and samples.
    SHADER_RESOURCE_TYPE shape = Buffer;
    // Width, height, depth or layers, and samples; the layers of a line stand in the height. A
    // width of 0 marks a buffer, which has no texels.
    std::array<uint32_t, 4> size = {};
    bool repeatsLayers = false; // messages name them in two places
    bool HasFormat() const { return size[0] != 0; }
    bool HasSamples() const { return size[3] > 1; }
    // {8, 5, 1, 1} has 2 coordinates and {8, 3, 2, 1} has 3; samples do not count.
    uint32_t Coordinates() const { return size[2] > 1 ? 3 : size[1] > 1 ? 2 : 1; }
};

constexpr uint32_t kDwords = 240;   // of a buffer
constexpr uint32_t kCounters = 100; // FamA: surfaces for those of the buffers
constexpr Memory kMemories[] = {
    {ILRegister::ConstantBuffer, 0, kConstantBuffers},
    {ILRegister::Resource, 0, kResources},
    {ILRegister::Resource, 1, kResources + 1},
    {ILRegister::Resource, 2, kResources + 2, 24},
    {ILRegister::UAV, 0, kUAVs},
    {ILRegister::UAV, 1, kUAVs + 1},
    {ILRegister::UAV, 2, kUAVs + 2, 20},
    {ILRegister::UAV, 3, kUAVs + 3, 0, 0, Buffer, {40, 1, 1, 1}},
    {ILRegister::UAV, 4, kUAVs + 4, 0, 0, Texture2D, {8, 5, 1, 1}},
    {ILRegister::UAV, 5, kUAVs + 5, 0, 0, Texture2DArray, {8, 3, 2, 1}},
    {ILRegister::UAV, 6, kUAVs + 6, 0, 0, Texture2D, {8, 2, 1, 2}},
    {ILRegister::UAV, 7, kUAVs + 7, 0, 0, Texture2DArray, {4, 2, 2, 2}},
    {ILRegister::UAV, 8, kUAVs + 8, 0, 0, Texture1D, {40, 1, 1, 1}},
    {ILRegister::UAV, 9, kUAVs + 9, 0, 0, Texture1DArray, {8, 5, 1, 1}},
    {ILRegister::UAV, 10, kUAVs + 10, 0, 0, Texture3D, {8, 3, 2, 1}},
};

// How messages find the samples of a texel.
enum class Samples
{
    Layers, // those of a layer follow each other
    First,  // before all other coordinates
};

// Tells where the interpreter has each dword.
template <class Visit>
void ForEachDword(const Memory& memory, Samples samples, const Visit& visit)
{
    if (!memory.HasFormat()) {
        for (uint32_t i = 0; i < kDwords; ++i) {
            // For raw memory the divisor is larger than any byte here, so the element is 0 and the
            // remainder is the byte itself. With structures of 24 bytes, dword 7 is byte 28:
            // element 1, offset 4.
            const uint32_t byte = 4 * i, stride = memory.stride ? memory.stride : ~0u;
            visit(memory.offset / 4 + i, Register{memory.kind, memory.number, byte / stride, byte % stride},
                  0);
        }
        return;
    }
    const auto [width, height, depth, count] = memory.size;
    for (uint32_t texel = 0; texel < width * height * depth * count; ++texel) {
        // Samples run fastest. In {8, 2, 1, 2}, texel 19 is sample 1 of pixel 9, and so x = 1, y =
        // 1, z = 0.
        const uint32_t s = texel % count, x = texel / count % width, y = texel / count / width % height,
                       z = texel / count / width / height;
        // Samples lie in layers of their own: z = 1 and s = 1 of {4, 2, 2, 2} is layer 3. Where
        // layers are repeated, y counts as height and as layer: x = 3, y = 2 of {8, 5, 1, 1} lies
        // at (2 * 5 + 2) * 8 + 3 = 99.
        const uint32_t layer = memory.repeatsLayers ? y : z * count + s;
        const uint32_t place = samples == Samples::First ? texel : (layer * height + y) * width + x;
        // The coordinates are packed into a byte each, so no size may exceed 256.
        for (uint32_t c = 0; c < 4; ++c)
            visit(4 * place + c, Register{memory.kind, memory.number, x | y << 8 | z << 16 | s << 24}, c);
    }
}

class MemoryRun
{
public:
    MemoryRun(const MemoryProgram& program, RenderCoreFamily family, uint32_t channels,
              COMPILER_CLIENT_TYPE client)
        : compile_(family, channels, client), program_(program),
          bindsPlain_(client == COMPILER_CLIENT_TYPE::Direct3D10 && family == RenderCoreFamily::FamD &&
                      compile_.AreVertices())
    {
        for (Memory memory : kMemories) {
            memory.repeatsLayers = memory.shape == Texture1DArray && compile_.AreVertices() &&
                                   compile_->compiler->flags.Has(Workaround::ArrayIndexAlsoInZ);
            memories_.push_back(memory);
        }
        if (channels != NumberedObjects::kVertices)
            memories_.push_back(
                {ILRegister::SharedMemory, 0, ScalarCompile::kGroupMemory, program.groupStride, 48});
        Declare();
        // The interpreter gets the text without these two moves: Interpret sets r0 and r1 itself
        // and takes r1 as the result.
        compile_.Write(std::string("Move r1 = r0\n") + program.text + "\nMove o0 = r1");
    }

    void Check(OPTIMIZER_LEVEL level)
    {
        constexpr auto kControl = static_cast<uint32_t>(CompileControl::LowerIndexedResources);
        ASSERT_TRUE(Ok(compile_->shader->SetCompileControl(kControl, false)));
        ASSERT_EQ(compile_->Compile(level), ErrorCode::Success);
        for (const Memory& memory : memories_)
            Fill(memory);
        const std::vector<ObjectOutputs> objects = compile_.RunObjects(12);
        // Each call goes on with the state that the object before it left, so the order is fixed,
        // and expected_ is complete after the last one.
        for (uint32_t object = 0; object < objects.size(); ++object)
            EXPECT_EQ(objects[object][0], Interpret(object)) << "object " << object;
        for (const Memory& memory : memories_)
            CheckCounter(memory);
        for (const Memory& memory : memories_)
            ForEachDword(
                memory, SamplesOf(memory), [&](uint32_t dword, const Register& reg, uint32_t component) {
                    EXPECT_EQ(compile_->surfaces[memory.binding].Dword(dword), expected_[reg][component])
                        << "binding " << memory.binding << " dword " << dword;
                });
    }

private:
    // FamD has no atomic operations on samples that messages name, and its vertices no messages that do. The
    // kernel's record tells the driver in which surfaces it must look for layers.
    Samples SamplesOf(const Memory& memory)
    {
        const bool areNamed = memory.HasSamples() && !compile_.AreVertices() &&
                              compile_->family == RenderCoreFamily::FamD &&
                              (compile_.Program().use.plainUAVs >> memory.number & 1) != 0;
        return areNamed ? Samples::First : Samples::Layers;
    }

    // Binding 16 gives 0x02020202 and 17 gives 0x03030303, so neighbours in the table differ, but
    // bindings five apart share a pattern.
    static uint32_t FirstDword(const Memory& memory) { return 0x01010101u * (1 + memory.binding % 5); }

    void Fill(const Memory& memory)
    {
        std::vector<uint32_t> dwords;
        ForEachDword(memory, SamplesOf(memory), [&](uint32_t dword, const Register& reg, uint32_t component) {
            // Grows as places come, in whatever order. What nobody visits stays 0: the 12 dwords
            // before the group's variable, for example.
            dwords.resize(std::max<size_t>(dwords.size(), dword + 1));
            dwords[dword] = expected_[reg][component] = (dword + 1) * FirstDword(memory);
        });
        Surface& surface = compile_->surfaces[memory.binding];
        surface = Surface::Structured(dwords, bindsPlain_ ? 0 : memory.stride);
        if (!memory.HasFormat()) {
            surface.counter = FirstDword(memory);
            if (memory.kind != ILRegister::UAV)
                return;
            expected_[ILInterpreter::CounterOf(memory.number)] = {surface.counter};
            // On FamA the counter lies in a surface of its own, at the place that Declare gives in
            // firstSecondaryUAV.
            if (compile_->family == RenderCoreFamily::FamA)
                compile_->surfaces[kCounters + memory.number] = Surface::Buffer({surface.counter});
            return;
        }
        const auto [width, height, depth, samples] = memory.size;
        // The extents must match the places that ForEachDword computes: {4, 2, 2, 2} becomes 4 by
        // 2 with 4 layers, or 2 by 4 by 2 by 2 with samples first.
        surface.extent = SamplesOf(memory) == Samples::First
                             ? std::vector<unsigned>{samples, width, height, depth}
                         : memory.repeatsLayers ? std::vector<unsigned>{width, height, height}
                                                : std::vector<unsigned>{width, height, depth * samples};
        compile_->textures[memory.binding].samples = samples;
    }

    void CheckCounter(const Memory& memory)
    {
        if (memory.kind != ILRegister::UAV || memory.HasFormat())
            return;
        const uint32_t counter = compile_->family == RenderCoreFamily::FamA
                                     ? compile_->surfaces[kCounters + memory.number].Dword(0)
                                     : compile_->surfaces[memory.binding].counter;
        EXPECT_EQ(counter, expected_[ILInterpreter::CounterOf(memory.number)][0])
            << "binding " << memory.binding;
    }

    void Declare()
    {
        CVertexShader& shader = *compile_->shader;
        SShaderILState& state = *shader.program;
        for (uint32_t i = 0; i < 14; ++i)
            state.temporaries->Declare(i);
        SStageBindingLayout& layout = shader.bindings.layout;
        layout.firstConstantBuffer = layout.lastConstantBuffer = kConstantBuffers;
        layout.firstResource = kResources;
        layout.lastResource = kResources + 7;
        layout.firstUAV = kUAVs;
        // A register's binding is the first one of its kind plus its number, so a UAV past u10
        // needs a larger number here.
        layout.lastUAV = kUAVs + 10;
        layout.firstSecondaryUAV = kCounters;
        for (const Memory& memory : memories_) {
            const SResourceProperties properties =
                memory.HasFormat()
                    ? SResourceProperties{memory.shape, SHADER_RESOURCE_RETURN_TYPE::UnsignedInteger}
                : memory.stride ? SResourceProperties::Structured(memory.stride)
                                : SResourceProperties::Raw();
            switch (memory.kind) {
            case ILRegister::ConstantBuffer:
                state.DeclareConstantBuffer(memory.number);
                break;
            case ILRegister::Resource:
                state.DeclareResource(memory.number, properties);
                break;
            case ILRegister::UAV:
                state.DeclareUAV(memory.number, properties);
                break;
            default:
                state.DeclareSharedMemory(memory.number, memory.stride ? memory.stride : 4);
                state.sharedMemory->SetOffset(memory.number, memory.offset);
            }
        }
    }

    ILInterpreter::Vector Interpret(uint32_t object)
    {
        const auto program = CShaderInstructionList::Create(SHADER_VERSION_TYPE::V4);
        ParseIL(program_.text, *program);
        ILInterpreter interpreter(*program);
        // Takes the state without a copy and gives it back after the run; in between, expected_
        // must not be used.
        interpreter.registers = std::move(expected_);
        for (const Memory& memory : memories_) {
            // The number alone is the key, which works since the memories with texels are all
            // UAVs.
            if (memory.HasFormat())
                interpreter.coordinates[memory.number] = memory.Coordinates();
            else if (memory.stride != 0)
                interpreter.structured.insert({memory.kind, memory.number});
        }
        for (uint32_t i : {0, 1})
            interpreter.registers[{ILRegister::Temporary, i}] = {object, object, object, object};
        interpreter.Run();
        expected_ = std::move(interpreter.registers);
        ILInterpreter::Vector result = expected_[{ILRegister::Temporary, 1}];
        // Otherwise the next object would begin with the registers of this one. The result was
        // copied before.
        std::erase_if(expected_, [](const auto& entry) { return entry.first.kind == ILRegister::Temporary; });
        return result;
    }

    // It must stay before bindsPlain_, whose initialiser already asks it whether there are
    // vertices.
    NumberedObjects compile_;
    const MemoryProgram& program_;
    const bool bindsPlain_; // structures. Messages of the scalar path tell by their length
    std::vector<Memory> memories_;
    std::map<Register, ILInterpreter::Vector> expected_;
};

} // namespace

void ExpectMemory(const MemoryProgram& program, RenderCoreFamily family, uint32_t channels,
                  OPTIMIZER_LEVEL level, COMPILER_CLIENT_TYPE client)
{
    // A failed ASSERT leaves Check and nothing more, so a caller who wants to stop must ask
    // HasFailure.
    MemoryRun(program, family, channels, client).Check(level);
}

} // namespace OXA::TestTools
