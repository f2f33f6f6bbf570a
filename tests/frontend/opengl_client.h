// A driver of OpenGL, as far as all stages are alike: it builds a program, compiles it and reads the record.
// It knows the library only by what it exports. The clients of the stages run the kernels, too.
#pragma once

#include "device/compiler.h"
#include "frontend/stage_layout.h"
#include "frontend/thread_records.h"
#include "opengl.h"
#include "shared/il_text.h"
#include "shared/kernel/rules.h"
#include "shared/platform.h"
#include "shared/vertices.h"

#include <gmock/gmock.h>

#include <cstring>
#include <optional>
#include <tuple>
#include <utility>

namespace OXA::TestTools {

template <class Change>
SBindingTableLayout PlainLayout(Change change)
{
    SBindingTableLayout layout = {};
    for (SStageBindingLayout& stage : layout.stages) {
        stage.firstConstantBuffer = 16;
        stage.lastConstantBuffer = 31;
        stage.immediateConstantSlot = 14;
        stage.interfaceCallSlot = 15;
        stage.firstResource = 32;
        stage.lastResource = 63;
        PlaceThreadRecords(stage);
        change(stage);
    }
    return layout;
}
inline SBindingTableLayout PlainLayout()
{
    return PlainLayout([](SStageBindingLayout&) {});
}

inline ErrorCode AddProgram(CShaderIfc& builder, CShaderInstructionList& program)
{
    ErrorCode status = ErrorCode::Success;
    for (uint32_t i = 0; i < program.GetInstructionCount() && Ok(status); ++i)
        status = builder.AddInstruction(*program.GetInstruction(i));
    return status;
}
inline ErrorCode AddProgram(CShaderIfc& builder, const std::string& text)
{
    const auto program = CShaderInstructionList::Create(builder.version);
    ParseIL(text, *program);
    return AddProgram(builder, *program);
}

// A stage names its types and its entry points. There is a record for FamA and FamB, one for FamC and one for
// FamD.
template <class Stage>
class OpenGLClient
{
public:
    using InputState = typename Stage::InputState;

    explicit OpenGLClient(RenderCoreFamily family) : OpenGLClient(PlatformOf(family), PlainLayout()) {}
    // Another compiler than OpenGL's own may be given, which is then the client's.
    OpenGLClient(const PLATFORM_STR& platform, const SBindingTableLayout& layout, void* given = nullptr)
        : family(platform.renderCore), compiler(given)
    {
        const _SOxaAdapterInfo adapter = AdapterOf(platform);
        if (!Ok(Stage::Builder::Create(SHADER_VERSION_TYPE::V4, program)))
            return;
        const SBindingTableLayout own = OnlyFor(program->GetType(), layout);
        isCreated = (compiler || CreateShaderCompilerOpenGL(&platform, &own, &adapter, compiler)) &&
                    Stage::Create(program, compiler, shader);
        if (const auto* created = static_cast<const CShaderCompiler*>(compiler))
            chip_.emplace(KernelChip(created->platform, created->flags.workarounds));
    }
    ~OpenGLClient()
    {
        DeleteRecords();
        Stage::Delete(shader);
        s_shader* builder = program;
        FreeShaderOpenGL(builder);
        DeleteShaderCompilerOpenGL(compiler);
    }
    OpenGLClient(const OpenGLClient&) = delete;

    const RenderCoreFamily family;
    void* compiler = nullptr;
    typename Stage::Builder* program = nullptr;
    void* shader = nullptr;
    bool isCreated = false;
    const typename Stage::Output* output = nullptr; // what all generations have
    // Of the next compile, whose values then go through memory. It begins with so many.
    bool hasFewRegisters = false;
    uint32_t fewRegisters = 24;

    void Write(const std::string& text) { EXPECT_EQ(AddProgram(*program, text), ErrorCode::Success); }
    template <class... More>
    bool Compile(const InputState* state = nullptr, OPTIMIZER_LEVEL level = OPTIMIZER_LEVEL::Default,
                 More... more)
    {
        if (!hasFewRegisters)
            return CompileOnce(state, level, more...);
        // What a program reads and writes at once needs some of them, which differs by far.
        constexpr uint32_t kStep = 8, kFewPlaces = 40;
        SHardwareInfo& hardware = static_cast<CShaderCompiler*>(compiler)->hardware;
        hardware.spillRegisters = kFewPlaces; // those behind lie far off
        uint32_t& registers = hardware.generalRegisters;
        const uint32_t all = std::exchange(registers, fewRegisters);
        while (registers < all && !CompileOnce(state, level, more...))
            registers += kStep;
        return registers < all;
    }

protected:
    const auto* RecordOfFamD() const { return std::get<2>(records_); }

private:
    template <class... More>
    bool CompileOnce(const InputState* state, OPTIMIZER_LEVEL level, More... more)
    {
        DeleteRecords();
        const auto compile = [&](auto*& record) {
            const bool isCompiled = Stage::Compile(shader, level, more..., state, record) == 1;
            EXPECT_EQ(isCompiled, record != nullptr);
            if (!record)
                return false;
            static_assert(sizeof view_ == sizeof *record);
            std::memcpy(static_cast<void*>(&view_), record, sizeof view_);
            view_.core = record->core;
            output = &view_;
            return isCompiled;
        };
        return family <= RenderCoreFamily::FamB   ? compile(std::get<0>(records_))
               : family == RenderCoreFamily::FamC ? compile(std::get<1>(records_))
                                                  : compile(std::get<2>(records_));
    }

    void DeleteRecords()
    {
        output = nullptr;
        std::apply([](auto*&... records) { (Stage::DeleteRecord(records), ...); }, records_);
    }

    typename Stage::Output view_ = {};
    typename Stage::Records records_ = {};
    std::optional<KernelsFor> chip_;
};

} // namespace OXA::TestTools
