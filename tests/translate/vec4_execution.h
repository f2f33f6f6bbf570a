// Translates operations of the input language on the vec4 path and runs their native code on random
// temporaries:
//
//     Vec4Execution run(RenderCoreFamily::FamA);
//     const Registers after = run.Run(il);
//     run.Temporary(after, 3, vertex, component);
#pragma once

#include "shared/emit_harness.h"
#include "translate/vec4_translation.h"

namespace OXA::TestTools {

class Vec4Execution
{
public:
    static constexpr uint32_t kTemporaries = 6;
    static constexpr bool kIsVec4 = true;

    // In mode 4 a thread has one vertex, and a value takes half a register.
    explicit Vec4Execution(RenderCoreFamily family, uint32_t simdMode = 8, IStageServices* stage = nullptr)
        : on(family, simdMode, stage, simdMode == 4 ? 2 : 1), machine(family), vertices(simdMode / 4)
    {
        machine.emitter.SetRegisterLayout(simdMode == 4 ? RegisterLayout::Pairs : RegisterLayout::Whole);
        flags_.Add(on.context->predicate()); // the first one
    }

    Vec4Translation on;
    EmitHarness machine; // its registers are what a program starts with
    const uint32_t vertices;

    // Another client, or other options.
    void ChangeSetup(const std::function<void(STranslationSetup&)>& change)
    {
        STranslationSetup setup = on.translator->setup;
        change(setup);
        on.translator = CVec4Translator::Create(setup, on.stage);
    }

    Registers Run(const CShaderInstruction& il)
    {
        text = on.Translate(il);
        EXPECT_EQ(on.status, ErrorCode::Success);
        for (CIRInstruction& ir : on.block->instructions) {
            ir.AddTiedSources();
            AssignSharedScratchRegisters(ir, on.context->sharedScratch, on.context->translated);
            flags_.Renumber(ir);
        }
        return machine.Run(on.block->instructions);
    }
    Lines text;

    uint32_t Temporary(const Registers& state, uint32_t number, uint32_t vertex, uint32_t component) const
    {
        return const_cast<Vec4Execution*>(this)->Temporary(const_cast<Registers&>(state), number, vertex,
                                                           component);
    }
    uint32_t& Temporary(Registers& state, uint32_t number, uint32_t vertex, uint32_t component)
    {
        const uint32_t reg = on.context->temporaries(number);
        return state.general[machine.emitter.MapRegisterIndex(reg)]
                            [machine.emitter.MapElementOffset(reg) + 4 * vertex + component];
    }
    static bool Predicate(const Registers& state, uint32_t vertex, uint32_t component)
    {
        return state.flags[kPredicate] >> (4 * vertex + component) & 1;
    }

private:
    static constexpr uint32_t kPredicate = 0;

    FlagNumbers flags_;
};

} // namespace OXA::TestTools
