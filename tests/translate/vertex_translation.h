// Translates vertex shaders, shows their IR as text and runs it:
//
//     VertexTranslation vertex(RenderCoreFamily::FamA, COMPILER_CLIENT_TYPE::OpenGL);
//     vertex.program->DeclareInput(0, SHADER_USAGE::Position, SHADER_MASK::XYZW);
//     vertex.program->DeclareOutput(0, SHADER_USAGE::Position, SHADER_MASK::XYZW);
//     vertex.Add(ILOpcode::Move, {ILRegister::Output, 0}, {{ILRegister::Input, 0}});
//     const Vertices vertices = vertex.Run();
#pragma once

#include "il/il_state.h"
#include "shader/vertex_compile_state.h"
#include "shared/emit_harness.h"
#include "shared/vertices.h"
#include "translate/stage/vertex/vec4_translator.h"
#include "translate/vec4_translation.h"

namespace OXA::TestTools {

// Calls have an order: declare registers and add instructions, then Translate, then SetInput or
// SetRegister, then Run. Text and the setters look registers up in the context, which does not
// exist before Translate.
class VertexTranslation
{
public:
    explicit VertexTranslation(RenderCoreFamily family = RenderCoreFamily::FamA,
                               COMPILER_CLIENT_TYPE client = COMPILER_CLIENT_TYPE::Direct3D10)
        : machine(family), client(client)
    {
        program = SShaderILState::Create(SHADER_VERSION_TYPE::V4, {});
        EXPECT_TRUE(Ok(program->CreateStageDeclarations(34, 34)));
        main = CShaderILFunction::Create(SHADER_VERSION_TYPE::V4, ILFunctionKind::Main, 0, nullptr);
    }

    EmitHarness machine;
    const COMPILER_CLIENT_TYPE client;
    SVertexCompileState state;
    RefPtr<SShaderILState> program;
    RefPtr<CShaderILFunction> main;

    // Sources take the operand numbers 0, 1, 2 in the order of the list. An instruction with
    // indirect operands has to be built by hand and added to main.
    void Add(ILOpcode opcode, const SShaderDestinationRegisterToken& destination,
             const std::vector<SShaderSourceRegisterToken>& sources)
    {
        CShaderInstruction il;
        il.SetHeader(opcode);
        il.SetDestinationRegister(0, destination);
        for (uint32_t i = 0; i < sources.size(); ++i)
            il.SetSourceRegister(i, sources[i]);
        EXPECT_TRUE(Ok(main->GetInstructions()->AddInstruction(il)));
    }

    ErrorCode Translate()
    {
        // The tables are sized by the highest registers that the program has declared, so
        // declarations must come first. Another call makes a new context, translator and block,
        // and register numbers from an earlier one no longer count; the list of declarations is
        // not emptied here.
        context = CVec4VertexTranslationContext::Create(
            {8, program->inputs->GetMaxRegisters(), program->outputs->GetMaxRegisters(), 0});
        context->Attach(machine, declarations);
        translator = Initialized(MakeRef<CVec4VertexShaderTranslator>(
            STranslationSetup{*context, machine.hardware, machine.platform, client, SHADER_TYPE::Vertex, true,
                              8, GenerationOf(machine.platform), false, program.Get()},
            state));
        if (!translator)
            return ErrorCode::OutOfMemory;
        block = MakeRef<CIRBlock>(machine);
        // The payload and the inputs are prepared before the function, whose instructions read
        // them. The second step runs even if the first fails, and the function is translated only
        // if the merged status is good.
        ErrorCode status = translator->DeclarePayloadRegisters();
        Merge(status, translator->PrepareInputRegisters());
        if (Ok(status))
            status = translator->TranslateFunction(*main, *block);
        return status;
    }

    // What registers mean instead of their numbers: inputs are v0, v1 and so on, outputs o0, constants c0,
    // the header that the thread brings is r0, and the one that leaves with the vertex h0 to h3.
    Lines Text(const LinkedList<CIRInstruction>& instructions)
    {
        std::map<uint32_t, std::string> names;
        // Registers without an assignment are skipped. If two tables share a register, the later
        // call sets its name, and the thread's header comes last.
        const auto name = [&](auto& table, uint32_t count, const char* letter) {
            for (uint32_t i = 0; i < count; ++i)
                if (table.IsAssigned(i))
                    names[table(i)] = letter + std::to_string(i);
        };
        name(context->inputs, context->inputs.Count(), "v");
        name(context->outputs, context->outputs.Count(), "o");
        name(context->constants, SShaderILState::kConstantRegisters, "c");
        name(context->vertexHeader, 4, "h");
        names[context->threadHeader()] = "r0";

        Lines lines;
        for (const CIRInstruction& instruction : instructions) {
            char text[256];
            WriteInstructionText(instruction, text, sizeof text);
            std::string& line = lines.emplace_back();
            for (const char* at = text; *at;) {
                // A register is an r with a digit behind it and no letter or digit before it, so
                // an r inside an opcode's name is copied as it is. In a range only the start is
                // replaced: r12..16 becomes t12..16.
                if (*at != 'r' || !isdigit(at[1]) || (at != text && isalnum(at[-1]))) {
                    line += *at++;
                    continue;
                }
                char* end;
                const auto reg = static_cast<uint32_t>(std::strtoul(at + 1, &end, 10));
                const auto known = names.find(reg);
                // What is in no table is a temporary and shows its real number, which depends on
                // the order in which translation hands out registers.
                line += known == names.end() ? "t" + std::to_string(reg) : known->second;
                at = end;
            }
        }
        return lines;
    }
    Lines Text() { return Text(block->instructions); }

    // A register holds two vertices: first fills channels 0 to 3, second fills 4 to 7. Bits are
    // copied unchanged, so integers can travel as floats.
    void SetRegister(uint32_t reg, const Vec4& first, const Vec4& second)
    {
        for (uint32_t i = 0; i < 4; ++i) {
            machine.registers.general.at(reg)[i] = std::bit_cast<uint32_t>(first[i]);
            machine.registers.general.at(reg)[4 + i] = std::bit_cast<uint32_t>(second[i]);
        }
    }
    void SetInput(uint32_t input, const Vec4& first, const Vec4& second)
    {
        SetRegister(context->inputs(input), first, second);
    }

    // Runs what was translated. Registers that nobody set hold the bits of another thread.
    Vertices Run()
    {
        // One numbering serves the whole block, so a flag keeps its number from the instruction
        // that writes it to those that read it. The block itself changes, and a later Text shows
        // the new numbers.
        FlagNumbers flags;
        for (CIRInstruction& ir : block->instructions)
            flags.Renumber(ir);
        // Clears what an earlier run has sent, so the vertices come from this run alone.
        machine.units = {};
        machine.Run(block->instructions);
        return Vertices(machine.units);
    }

    // Payload declarations are gathered here, apart from the block, and Run does not execute them.
    LinkedList<CIRInstruction> declarations;
    RefPtr<CVec4VertexTranslationContext> context;
    RefPtr<CVec4VertexShaderTranslator> translator;
    RefPtr<CIRBlock> block;
};

} // namespace OXA::TestTools
