// Compiles of programs that tell objects apart by their number, on either path:
//
//     NumberedObjects run(RenderCoreFamily::FamB, NumberedObjects::kVertices);
//     run.Write("LoadRaw o0 = r0.x, t0");     // r0 has the number in all components
//     ASSERT_EQ(run->Compile(OPTIMIZER_LEVEL::Default), ErrorCode::Success);
//     const std::vector<ObjectOutputs> objects = run.RunObjects(12);
#pragma once

#include "shared/il_text.h"
#include "shared/path_compile.h"

namespace OXA::TestTools {

class NumberedObjects
{
public:
    // In place of channels: threads of two vertices on the vec4 path, one after the other.
    static constexpr uint32_t kVertices = kVec4Path;

    NumberedObjects(RenderCoreFamily family, uint32_t channels,
                    COMPILER_CLIENT_TYPE client = COMPILER_CLIENT_TYPE::Direct3D10,
                    SHADER_VERSION_TYPE version = SHADER_VERSION_TYPE::V4)
        : areVertices_(channels == kVertices)
    {
        compile_ = CompileOnPath(family, channels, client, version);
        if (areVertices_)
            compile_->shader->DeclareInput(0, SHADER_USAGE::None, SHADER_MASK::XYZW);
        compile_->shader->program->temporaries->Declare(0);
        compile_->shader->DeclareOutput(0, SHADER_USAGE::Position, SHADER_MASK::XYZW, 0);
    }

    ProgramCompile* operator->() const { return compile_.get(); }
    SShaderILState& Program() { return *compile_->shader->program; }
    bool AreVertices() const { return areVertices_; }

    void Write(const std::string& text)
    {
        ParseIL((areVertices_ ? "MoveUInt r0 = v0\n" : "LaneIndex r0 =\n") + text, *Program().mainProgram);
    }
    // The first objects of that many, or all channels of a thread.
    std::vector<ObjectOutputs> RunObjects(uint32_t vertices)
    {
        if (!areVertices_)
            return compile_->RunObjects();
        std::vector<ObjectOutputs> objects;
        while (objects.size() < vertices) {
            for (std::array<float, 4>& input : compile_->inputs[0])
                input.fill(std::bit_cast<float>(
                    static_cast<uint32_t>(objects.size() + (&input - &compile_->inputs[0][0]))));
            std::ranges::move(compile_->RunObjects(), std::back_inserter(objects));
        }
        return objects;
    }

private:
    const bool areVertices_;
    std::unique_ptr<ProgramCompile> compile_;
};

} // namespace OXA::TestTools
