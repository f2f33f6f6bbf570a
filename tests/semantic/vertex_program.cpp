/*
 * Checks a shader text in two ways, in an interpreter and as a compiled kernel, and reports as
 * text where the two differ. The constructor wraps the text in moves that load its registers from
 * inputs and copy them to outputs, fills the sources and lets the interpreter work out the
 * expected outputs. Fault then compiles the same wrapped text for one target, feeds the kernel the
 * same sources and compares its outputs channel by channel. Both halves start from text_, which is
 * parsed again wherever it is needed, so the constructor has to set it before anything else reads
 * it.
 */
#include "semantic/vertex_program.h"

#include "il/declarations_indexed_temp.h"
#include "il/program.h"
#include "semantic/random_program.h"
#include "shared/il_text.h"
#include "shared/scalar_compile.h"
#include "shared/vec4_harness.h"
#include "shared/vertex_compile.h"

#include <gtest/gtest-spi.h>
#include <set>

namespace OXA::TestTools {
namespace {

using Register = ILInterpreter::Register;
using Vector = ILInterpreter::Vector;

constexpr uint32_t kFirstBuffer = 8; // in the binding table

// What fails in a test, as text.
std::string FailuresOf(const std::function<void()>& test)
{
    testing::TestPartResultArray failures;
    std::string text;
    {
        // The reporter catches failures of this thread only, and only while it lives. The inner
        // block ends it before the text is put together, so that later failures reach the running
        // test again.
        const testing::ScopedFakeTestPartResultReporter reporter(
            testing::ScopedFakeTestPartResultReporter::INTERCEPT_ONLY_CURRENT_THREAD, &failures);
        // An exception ends the callback early. Its message then stands first in the text, ahead
        // of failures that were recorded before it.
        try {
            test();
        } catch (const std::exception& error) {
            text = std::string(error.what()) + "\n";
        }
    }
    for (int i = 0; i < failures.size(); ++i)
        text += failures.GetTestPartResult(i).message() + std::string("\n");
    return text;
}

// The registers that a program names.
struct RegisterSets
{
    // The index is the numeric value of the register kind, which therefore has to stay below 64.
    // The sets are sorted, and Whole relies on that when it takes the last output as the highest.
    std::set<uint32_t> plain[64];
    std::set<uint32_t> indexed[64];
    std::set<uint32_t> arrays;

    explicit RegisterSets(const std::string& text)
    {
        const auto program = CShaderInstructionList::Create(SHADER_VERSION_TYPE::V4);
        ParseIL(text, *program);
        for (uint32_t i = 0; i < program->GetInstructionCount(); ++i) {
            const CShaderInstruction& il = *program->GetInstruction(i);
            Add(il.GetPredicateRegister());
            for (uint32_t d = 0; d < il.GetNumDestinations(); ++d) {
                Add(il.GetDestinationRegister(d));
                // A register that holds an index counts as named, too, because it needs a
                // declaration and a first value like the others.
                Add(il.GetDestinationIndirectRegister(d));
            }
            for (uint32_t s = 0; s < il.GetNumSources(); ++s) {
                Add(il.GetSourceRegister(s));
                Add(il.GetSourceIndirectRegister(s));
            }
        }
    }
    const std::set<uint32_t>& operator[](ILRegister kind) const { return plain[static_cast<uint32_t>(kind)]; }

private:
    template <class Token>
    void Add(const Token& token)
    {
        // A temporary with an index is an array, and its number goes to arrays alone: x1[2] adds 1
        // there and does not make r1 a plain temporary.
        const bool isArray =
            token.kind == ILRegister::Temporary && (token.hasIndirect || token.hasIndirectOffset);
        (isArray ? arrays : plain[static_cast<uint32_t>(token.kind)]).insert(token.number);
        // An index reaches some registers behind the one that it starts from.
        if (token.hasIndirect && (token.kind == ILRegister::Input || token.kind == ILRegister::Output)) {
            // With a kArraySize of 4, an indexed v2 adds v3 to v6 to the plain set. That is the
            // same range, both ends included, that Declare passes on as first and first +
            // kArraySize.
            indexed[static_cast<uint32_t>(token.kind)].insert(token.number);
            for (uint32_t i = 1; i <= kArraySize; ++i)
                plain[static_cast<uint32_t>(token.kind)].insert(token.number + i);
        }
    }
};

void Declare(CVertexShader& shader, const RegisterSets& registers, uint32_t arraySize)
{
    using enum ILRegister;
    for (uint32_t input : registers[Input])
        shader.DeclareInput(input, SHADER_USAGE::None, SHADER_MASK::XYZW);
    for (uint32_t output : registers[Output])
        shader.DeclareOutput(output, output == 0 ? SHADER_USAGE::Position : SHADER_USAGE::TextureCoordinate,
                             SHADER_MASK::XYZW, output);
    for (uint32_t first : registers.indexed[static_cast<uint32_t>(Input)])
        shader.program->DeclareIndexedInputs(first, first + kArraySize);
    for (uint32_t first : registers.indexed[static_cast<uint32_t>(Output)])
        shader.program->DeclareIndexedOutputs(first, first + kArraySize);
    for (uint32_t buffer : registers[ConstantBuffer])
        shader.program->DeclareConstantBuffer(buffer);
    for (uint32_t constant : registers[Constant])
        shader.program->constantRegisters->Declare(constant);
    for (uint32_t temporary : registers[Temporary])
        shader.program->temporaries->Declare(temporary);
    for (uint32_t array : registers.arrays) {
        shader.program->indexedTemporaries->Declare(array);
        // The declared size may be larger than kArraySize, but Whole gives values to the elements
        // 0 to 3 only and copies only those out.
        shader.program->indexedTemporaries->SetArraySize(array, arraySize);
    }
}

uint32_t CountLines(const std::string& text) { return static_cast<uint32_t>(std::ranges::count(text, '\n')); }

// A program with what its registers begin with, and where they go.
struct Whole
{
    std::string before, main, after, functions;

    explicit Whole(const std::string& text)
    {
        // Without a label, find returns npos, which min turns into the length of the text, so that
        // functions stays empty.
        const size_t end = std::min(text.find("Label #"), text.size());
        main = text.substr(0, end);
        if (!main.ends_with('\n'))
            main += '\n';
        functions = text.substr(end);

        const RegisterSets registers(text);
        // The comparison also makes v4 and v5 inputs of the program. The constructor finds them
        // because it collects registers from the finished text, not from the one it was given.
        if (!registers[ILRegister::Predicate].empty())
            before = "CompareInt.Less p0 = v4, v5\n";
        after = "Move o0 = v0\n";
        const std::set<uint32_t>& outputs = registers[ILRegister::Output];
        // An output that the program writes only in part, or only under a condition, still has a
        // known value in its other channels.
        for (uint32_t written : outputs)
            before += "Move o" + std::to_string(written) + " = v" + std::to_string(written) + "\n";
        // Temporaries leave behind the highest output of the program's own. With o1 and o2 in use,
        // r0 goes to o3 and r3 to o4; with none in use, the first temporary goes to o1, since o0
        // is taken by v0.
        uint32_t output = outputs.empty() ? 0 : *outputs.rbegin();
        for (uint32_t temporary : registers[ILRegister::Temporary]) {
            const std::string number = std::to_string(temporary);
            before += "Move r" + number + " = v" + number + "\n";
            after += "Move o" + std::to_string(++output) + " = r" + number + "\n";
        }
        for (uint32_t array : registers.arrays)
            for (uint32_t i = 0; i < kArraySize; ++i) {
                const std::string element = "x" + std::to_string(array) + "[" + std::to_string(i) + "]";
                // Each array reads its own stretch of inputs, kFirstInteger apart: x0[2] begins as
                // v2, and x1[2] as v2 moved up by kFirstInteger.
                before += "Move " + element + " = v" + std::to_string(i + kFirstInteger * array) + "\n";
                after += "Move o" + std::to_string(++output) + " = " + element + "\n";
            }
        // The functions follow directly after these moves, so the main program has to return
        // before it would run into them.
        if (!functions.empty())
            after += "Return\n";
    }
    std::string Text() const { return before + main + after + functions; }
    // Of the text that it was made of.
    uint32_t LineOf(uint32_t line) const
    {
        line -= CountLines(before);
        return line < CountLines(main) ? line : line - CountLines(after);
    }
};

Vec4 AsFloats(const Vector& vector) { return std::bit_cast<Vec4>(vector); }

} // namespace

VertexProgram::VertexProgram(const std::string& text, const Fill& fill)
{
    // A text that doesn't parse or run is a result here: its failures and exceptions end up in
    // mistakes instead of failing the test that made the object.
    mistakes = FailuresOf([&] {
        const Whole whole(text);
        text_ = whole.Text();
        const RegisterSets registers(text_);
        for (uint32_t buffer : registers[ILRegister::ConstantBuffer])
            for (uint32_t element = 0; element <= kBufferSize; ++element) { // messages read two at a time
                const Register reg{ILRegister::ConstantBuffer, buffer, element};
                // Both vertices see the same buffer. The second argument of fill is the element
                // here, while for inputs it is the vertex.
                sources_[0][reg] = sources_[1][reg] = fill(reg, element);
            }
        for (uint32_t vertex = 0; vertex < kVertices; ++vertex)
            for (ILRegister kind : {ILRegister::Input, ILRegister::Constant})
                for (uint32_t number : registers[kind]) {
                    const Register reg{kind, number};
                    // Constants are filled as for vertex 0 each time, so that a fill that depends
                    // on its second argument still gives both vertices the same constant.
                    sources_[vertex][reg] = fill(reg, kind == ILRegister::Input ? vertex : 0);
                }
        Interpret();
        // The interpreter counts lines of the wrapped text, but the caller knows only the one that
        // was passed in.
        if (inexactLine)
            inexactLine = whole.LineOf(*inexactLine);
    });
}

void VertexProgram::Interpret()
{
    const auto program = CShaderInstructionList::Create(SHADER_VERSION_TYPE::V4);
    ParseIL(text_, *program);
    for (uint32_t i = 0; i < program->GetInstructionCount(); ++i) {
        const CShaderInstruction& il = *program->GetInstruction(i);
        const std::string number = std::to_string(il.GetLabel());
        if (il.GetHeader().opcode == ILOpcode::Call) {
            // The line break belongs to the search, since "Label #1" alone would also be found in
            // "Label #12".
            EXPECT_NE(text_.find("Label #" + number + "\n"), text_.npos) << "no function " << number;
        }
    }
    for (uint32_t vertex = 0; vertex < kVertices; ++vertex) {
        ILInterpreter interpreter(*program);
        // Each vertex gets a new interpreter and a copy of its sources, so nothing that the first
        // one wrote reaches the second.
        interpreter.registers = sources_[vertex];
        interpreter.Run();
        // When both vertices round somewhere, the line of the second one stays.
        if (interpreter.inexact)
            inexactLine = interpreter.inexact;
        for (const auto& [reg, value] : interpreter.registers)
            if (reg.kind == ILRegister::Output)
                outputs_[vertex][reg.number] = value;
    }
}

std::string VertexProgram::SourceText() const
{
    std::string text;
    for (uint32_t vertex = 0; vertex < kVertices; ++vertex)
        for (const auto& [reg, value] : sources_[vertex]) {
            // Constants and buffers are equal in both vertices, so they are listed with the first
            // one only.
            if (vertex != 0 && reg.kind != ILRegister::Input)
                continue;
            text += reg.kind == ILRegister::Input ? "v" : reg.kind == ILRegister::Constant ? "c" : "cb";
            text +=
                std::to_string(reg.number) + (reg.element ? "[" + std::to_string(reg.element) + "]:" : ":");
            for (uint32_t channel : value) {
                char number[40];
                std::snprintf(number, sizeof number, " %#x=%g", channel, std::bit_cast<float>(channel));
                text += number;
            }
            text += "\n";
        }
    return text;
}

void VertexProgram::Write(ProgramCompile& compile, uint32_t arraySize) const
{
    compile.shader->bindings.hasLayout = true;
    compile.shader->bindings.layout.firstConstantBuffer = kFirstBuffer;
    compile.shader->bindings.layout.lastConstantBuffer = kFirstBuffer + 15;
    // The registers are declared from a parse of their own before the instructions go into the
    // shader's main program.
    Declare(*compile.shader, RegisterSets(text_), arraySize);
    ParseIL(text_, *compile.shader->program->mainProgram);
}

void VertexProgram::ExpectKernel(ProgramCompile& compile, uint32_t steps) const
{
    for (const auto& [reg, value] : sources_[0]) {
        // Elements are appended in the order of the map, so each lands at its own index only as
        // long as registers of one buffer sort by element.
        if (reg.kind == ILRegister::ConstantBuffer)
            compile.buffers[kFirstBuffer + reg.number].push_back(AsFloats(value));
        else if (reg.kind == ILRegister::Input)
            compile.inputs[reg.number] = {AsFloats(value), AsFloats(sources_[1].at(reg))};
        else
            compile.constants[reg.number] = AsFloats(value);
    }
    uint32_t number = 0;
    for (const ObjectOutputs& object : compile.RunObjects()) {
        // The two sequences advance together: the kernel's outputs have to come in ascending order
        // of their numbers, just as the map yields the expected ones.
        auto registers = object.begin();
        // A run may have more objects than the two vertices; their expected values then repeat, so
        // object 5 is compared with vertex 1.
        for (const auto& [output, expected] : outputs_[number % kVertices]) {
            const std::array<uint32_t, 4>& actual = *registers++;
            for (uint32_t c = 0; c < kChannelCount; ++c)
                if (FloatsApart(actual[c], expected[c]) > steps)
                    ADD_FAILURE() << "o" << output << "."
                                  << "xyzw"[c] << " of object " << number << " is " << std::hex << actual[c]
                                  << " instead of " << expected[c];
        }
        ++number;
    }
}

uint32_t VertexProgram::InputRegisters(uint32_t channels) const
{
    const auto inputs = static_cast<uint32_t>(RegisterSets(text_)[ILRegister::Input].size());
    // A register holds eight channels of one component. Ten inputs at 16 channels take 10 * 4 * 16
    // / 8 = 80 registers.
    return inputs * kChannelCount * channels / 8;
}

std::string VertexProgram::Fault(const CompileTarget& target, uint32_t steps) const
{
    constexpr uint32_t kFewRegisters = 30;
    std::unique_ptr<ProgramCompile> compile;
    uint32_t registers = kFewRegisters;
    if (target.channels == 0) {
        auto vertex = std::make_unique<VertexCompile>(target.family, target.client);
        // No vertex of that program has such an attribute, but only one path converts any.
        vertex->state.attributes[SVertexCompileState::kAttributes - 1].isConverted = target.staysOnVec4Path;
        compile = std::move(vertex);
    } else {
        // A wide dispatch has no room for many inputs.
        uint32_t channels = target.channels;
        // Ten inputs would need 160 registers at 32 channels, more than 64, so the width is
        // halved; the 80 they need at 16 are within 96, and it stays there. At 8 channels there is
        // no further check.
        while (channels > 8 && InputRegisters(channels) > (channels == 32 ? 64 : 96))
            channels /= 2;
        compile = std::make_unique<ScalarCompile>(target.family, target.client, channels);
        // The small budget grows with the width up to 16 channels, and the inputs come on top. Ten
        // inputs give 30 + 40 = 70 at 8 channels, and at 16 the sum 60 + 80 is cut to 128.
        registers = std::min(registers * std::min(channels, 16u) / 8 + InputRegisters(channels), 128u);
    }
    // A failed ASSERT leaves only this lambda, so the kernel is not run after a failed
    // compilation, but the report below is still written.
    std::string fault = FailuresOf([&] {
        Write(*compile, target.arraySize);
        // This has to happen before Compile, which is what the limit is meant for.
        if (target.hasFewRegisters)
            compile->compiler->hardware.generalRegisters = registers;
        constexpr auto kControl = static_cast<uint32_t>(CompileControl::ConvertSubroutines);
        ASSERT_TRUE(Ok(compile->shader->SetCompileControl(kControl, target.sharesFunctions)));
        ASSERT_EQ(compile->Compile(target.level), ErrorCode::Success);
        ExpectKernel(*compile, steps);
    });
    if (fault.empty())
        return fault;
    fault += "family " + std::to_string(static_cast<uint32_t>(target.family)) + ", level " +
             std::to_string(static_cast<uint32_t>(target.level)) + ", client " +
             std::to_string(static_cast<uint32_t>(target.client)) + ", arrays of " +
             std::to_string(target.arraySize) + ", shared functions " +
             std::to_string(target.sharesFunctions) + ", channels " + std::to_string(target.channels) + "\n" +
             text_ + SourceText();
    // A kernel exists only if the compilation got that far; otherwise the report ends with the
    // sources.
    return compile->IsCompiled() ? fault + Disassemble(compile->Kernel(), static_cast<Family>(target.family))
                                 : fault;
}

} // namespace OXA::TestTools
