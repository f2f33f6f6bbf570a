// Programs that read and change memory. The interpreter runs them for one object after the other; each then
// has places of its own, unless an operation is atomic.
#include "il/program.h"
#include "shared/il_interpreter.h"
#include "shared/il_text.h"
#include "shared/scalar_compile.h"

#include <gtest/gtest.h>

namespace OXA::TestTools {
namespace {

using Register = ILInterpreter::Register;

struct Memory
{
    ILRegister kind;
    uint32_t number;
    uint32_t binding;
    uint32_t stride = 0;
    uint32_t offset = 0; // of the group's variable

    // The dword that the interpreter calls so.
    Register Name(uint32_t dword) const
    {
        const uint32_t byte = 4 * dword;
        return stride ? Register{kind, number, byte / stride, byte % stride} : Register{kind, number, 0, byte};
    }
};

constexpr uint32_t kConstantBuffers = 8, kResources = 16, kUAVs = 32; // in the binding table
constexpr uint32_t kDwords = 240;
constexpr Memory kMemories[] = {
    {ILRegister::ConstantBuffer, 0, kConstantBuffers},
    {ILRegister::Resource, 0, kResources},
    {ILRegister::Resource, 1, kResources + 1},
    {ILRegister::Resource, 2, kResources + 2, 24},
    {ILRegister::UAV, 0, kUAVs},
    {ILRegister::UAV, 1, kUAVs + 1},
    {ILRegister::UAV, 2, kUAVs + 2, 20},
};

struct Program
{
    const char* name;
    const char* text;       // r0 and r1 hold the object's number, and r1 leaves
    uint32_t groupStride = 0; // of the group's variable, if it has structures
};

constexpr Program kPrograms[] = {
    {"raw buffers", R"(
        ShiftLeft r2 = r0, 4
        LoadRaw r1 = r2.y, u0
        LoadRaw r3.xzw = r2.x, t0.wzyx
        LoadRaw r3.y = r2.x, cb0.z
        AddInt r1 = r1, r3
        StoreRaw u0 = r2.x, r1.wxyz
        StoreRaw u1.xy = r2.z, r3.zw)"},
    {"structures", R"(
        LoadStructured r1 = r0.x, 8, t2
        AddInt r2 = r0, r0
        LoadStructured r3.xz = r0.x, 4, u2.yyx
        AddInt r3.yw = r1, r0
        StoreStructured u2.xyz = r0.x, 8, r3
        StoreStructured u2.x = r0.x, 0, r1.w)"},
    {"a variable of the group", R"(
        ShiftLeft r2 = r0, 4
        LoadRaw r1 = r2.x, g0
        StoreRaw g0.xyz = r2.x, r0
        LoadRaw r1.yw = r2.x, g0
        StoreRaw g0.x = 600, 7)"},
    {"an array of the group", R"(
        LoadStructured r1 = r0.x, 4, g0
        StoreStructured g0.xy = r0.x, 8, r1
        StoreStructured g0.x = r0.x, 0, r0)",
     20},
    {"an array of the group whose elements are a power of two", R"(
        LoadStructured r1.xyz = r0.x, 4, g0
        StoreStructured g0 = r0.x, 0, r1)",
     16},
    {"predicates", R"(
        ShiftLeft r2 = r0, 4
        And r3 = r0, (1, 2, 4, 5)
        CompareInt.Equal p0 = r3, 0
        (p0) LoadRaw r1 = r2.x, t0
        (!p0.y) StoreRaw u0 = r2.x, r0
        (p0.xyxw) StoreRaw u1 = r2.x, r3)"},
    {"branches", R"(
        ShiftLeft r2 = r0, 4
        And r3 = r0, 5
        If.NonZero r3.x
            LoadRaw r1 = r2.x, t0
            StoreRaw u0.xy = r2.x, r1.zwzw
        Else
            StoreRaw u1.xyz = r2.x, r2
        EndIf)"},
    {"saturated values", R"(
        ShiftLeft r2 = r0, 4
        IntToFloat r3 = r0
        AddFloat r3 = r3, (-7.5, 0.25, -100.0, 3.0)
        StoreRaw u0 = r2.x, r3
        LoadRaw sat r1.xyz = r2.x, u0.yxw)"},
    {"buffers that an index chooses", R"(
        ShiftLeft r2 = r0, 4
        And r3 = r0, 0
        LoadRaw r1 = r2.x, u0[r3.x+1]
        AddInt r3 = r3, 1
        StoreRaw u0[r3.x] = r2.x, r0
        StoreRaw u0[r3.x-1].xy = r2.x, r2
        AddInt r3 = r3, 1
        StoreStructured u0[r3.x].x = r0.x, 4, r0)"},
};

class MemoryRun
{
public:
    MemoryRun(const Program& program, RenderCoreFamily family, uint32_t channels)
        : compile_(family, COMPILER_CLIENT_TYPE::Direct3D10, channels), program_(program)
    {
        for (const Memory& memory : kMemories)
            memories_.push_back(memory);
        memories_.push_back({ILRegister::SharedMemory, 0, ScalarCompile::kGroupMemory, program.groupStride, 48});
        Declare();
        ParseIL(std::string("LaneIndex r0 =\nMove r1 = r0\n") + program.text + "\nMove o0 = r1", *compile_.shader->program->mainProgram);
    }

    void Check()
    {
        for (const Memory& memory : memories_) {
            std::vector<uint32_t> dwords(memory.offset / 4 + kDwords);
            for (uint32_t i = 0; i < kDwords; ++i)
                dwords[memory.offset / 4 + i] = expected_[memory.Name(i)][0] = (i + 1) * 0x01010101u * (1 + memory.binding % 5);
            compile_.surfaces[memory.binding] = Surface::Structured(dwords, memory.stride);
        }
        ASSERT_EQ(compile_.Compile(OPTIMIZER_LEVEL::Default), ErrorCode::Success);
        const std::vector<ObjectOutputs> objects = compile_.RunObjects();
        for (uint32_t object = 0; object < compile_.channels; ++object)
            EXPECT_EQ(objects[object][0], Interpret(object)) << "object " << object;
        for (const Memory& memory : memories_)
            for (uint32_t i = 0; i < kDwords; ++i)
                EXPECT_EQ(compile_.surfaces[memory.binding].Dword(memory.offset / 4 + i),
                          expected_[memory.Name(i)][0])
                    << "binding " << memory.binding << " dword " << i;
    }

private:
    void Declare()
    {
        CVertexShader& shader = *compile_.shader;
        SShaderILState& state = *shader.program;
        shader.DeclareOutput(0, SHADER_USAGE::Position, SHADER_MASK::XYZW, 0);
        for (uint32_t i = 0; i < 8; ++i)
            state.temporaries->Declare(i);
        SStageBindingLayout& layout = shader.bindings.layout;
        layout.firstConstantBuffer = layout.lastConstantBuffer = kConstantBuffers;
        layout.firstResource = kResources;
        layout.lastResource = kResources + 7;
        layout.firstUAV = kUAVs;
        layout.lastUAV = kUAVs + 7;
        for (const Memory& memory : memories_) {
            const SResourceProperties properties = memory.stride ? SResourceProperties::Structured(memory.stride)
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
        interpreter.registers = std::move(expected_);
        for (uint32_t i : {0, 1})
            interpreter.registers[{ILRegister::Temporary, i}] = {object, object, object, object};
        interpreter.Run();
        expected_ = std::move(interpreter.registers);
        ILInterpreter::Vector result = expected_[{ILRegister::Temporary, 1}];
        std::erase_if(expected_, [](const auto& entry) { return entry.first.kind == ILRegister::Temporary; });
        return result;
    }

    ScalarCompile compile_;
    const Program& program_;
    std::vector<Memory> memories_;
    std::map<Register, ILInterpreter::Vector> expected_;
};

TEST(MemoryPrograms, ReachTheRightPlaces)
{
    for (const Program& program : kPrograms)
        for (RenderCoreFamily family : {RenderCoreFamily::FamA, RenderCoreFamily::FamB, RenderCoreFamily::FamC,
                                        RenderCoreFamily::FamD})
            for (uint32_t channels : {8, 16, 32}) {
                SCOPED_TRACE(testing::Message()
                             << program.name << ", family " << int(family) << ", channels " << channels);
                MemoryRun(program, family, channels).Check();
                if (testing::Test::HasFailure())
                    return;
            }
}

} // namespace
} // namespace OXA::TestTools
