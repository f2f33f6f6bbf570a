// Translates operations of the input language on the vec4 path and shows their IR as text.
#pragma once

#include "ir/flat_list.h"
#include "ir/program/vec4_contexts.h"
#include "shared/fake_stage.h"
#include "shared/ir_home.h"
#include "shared/ir_text.h"
#include "translate/vec4/translator.h"

#include <gtest/gtest.h>

#include <map>
#include <string>
#include <vector>

namespace OXA::TestTools {

using Lines = std::vector<std::string>;

// Gives one line for each instruction, in block order, so that a comparison with a whole list also
// catches surplus and missing instructions.
inline Lines TextOf(const CIRBlock& block)
{
    Lines lines;
    for (const CIRInstruction& instruction : block.instructions) {
        char text[256];
        WriteInstructionText(instruction, text, sizeof(text));
        lines.push_back(text);
    }
    return lines;
}

// Translators number flags among all registers, and a thread has only four.
class FlagNumbers
{
public:
    // The size is taken before the insertion, so new flags get 0, 1, 2 and so on by first
    // appearance, and a known flag keeps its number: 12, 15, 12 become 0, 1, 0. Numbers are not
    // given back, so the result fits a thread as long as a program has no more than four different
    // flags.
    uint32_t Add(uint32_t flag)
    {
        return numbers_.try_emplace(flag, static_cast<uint32_t>(numbers_.size())).first->second;
    }
    // Changes the instruction in place. Flags are the extra operands; ordinary registers keep
    // their numbers. One object has to serve a whole block, or a compare and the selection that
    // reads its flag could part.
    void Renumber(CIRInstruction& ir)
    {
        const auto renumber = [&](SIROperand& flag) {
            if (flag.IsRegister())
                flag.reg = Add(flag.reg);
        };
        for (uint32_t i = 0; i < ir.ExtraDestinationCount(); ++i)
            renumber(ir.ExtraDestination(i));
        for (uint32_t i = 0; i < ir.ExtraSourceCount(); ++i)
            renumber(ir.ExtraSource(i));
    }

private:
    std::map<uint32_t, uint32_t> numbers_;
};

// Every translation starts with an empty block; registers and open constructs stay.
class Vec4Translation
{
public:
    explicit Vec4Translation(RenderCoreFamily family = RenderCoreFamily::FamC, uint32_t simdMode = 8,
                             IStageServices* stage = nullptr, uint32_t registersPerValue = 1)
        : home(family), stage(stage ? *stage : plainStage_)
    {
        context =
            Initialized(MakeRef<CVec4TranslationContext>(SRegisterCounts{8, 8, 8, 8}, registersPerValue));
        // The context must know the home and the list for declarations before a translator is made
        // from it.
        context->Attach(home, declarations);
        translator = CVec4Translator::Create(
            {*context, home.hardware, home.platform, client, SHADER_TYPE::Vertex, true, simdMode},
            this->stage);
    }

    // The text comes back even when translation fails, so a test that expects success has to look
    // at status too.
    Lines Translate(const CShaderInstruction& il)
    {
        block = MakeRef<CIRBlock>(home);
        status = translator->TranslateInstruction(il, *block);
        return TextOf(*block);
    }

    IRHome home;
    COMPILER_CLIENT_TYPE client = COMPILER_CLIENT_TYPE::Direct3D10;
    LinkedList<CIRInstruction> declarations;
    RefPtr<CVec4TranslationContext> context;
    IStageServices& stage;
    RefPtr<CVec4Translator> translator;
    RefPtr<CIRBlock> block;
    ErrorCode status = ErrorCode::Success;

private:
    FakeStage plainStage_;
};

} // namespace OXA::TestTools
