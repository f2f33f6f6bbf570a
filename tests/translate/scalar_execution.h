// Translates operations of the input language on the scalar path and runs their native code on random
// temporaries, as Vec4Execution does on the other path.
#pragma once

#include "ir/program/scalar_contexts.h"
#include "shared/emit_harness.h"
#include "translate/scalar/translator.h"
#include "translate/vec4_translation.h"

namespace OXA::TestTools {

// Run translates one operation into a block of its own, maps the translator's register numbers to
// those of the machine and executes the instructions one by one. It returns the registers as they
// are afterwards and restores the machine, so each operation starts from the same state. A stage
// passed in is held by reference and must outlive this object.
class ScalarExecution
{
public:
    static constexpr uint32_t kTemporaries = 6;
    static constexpr bool kIsVec4 = false;

    explicit ScalarExecution(RenderCoreFamily family, uint32_t simdMode = 8,
                             IStageServices* otherStage = nullptr)
        : home(family), machine(family), vertices(simdMode), stage(otherStage ? *otherStage : plainStage_)
    {
        // The last argument is the number of registers that hold one component for all channels:
        // 1, 2 or 4 at widths 8, 16 and 32.
        context =
            Initialized(MakeRef<CScalarTranslationContext>(SRegisterCounts{8, 8, 8, 8}, 1u, simdMode / 8));
        context->Attach(home, declarations);
        translator =
            CScalarTranslator::Create({*context, home.hardware, home.platform,
                                       COMPILER_CLIENT_TYPE::Direct3D10, SHADER_TYPE::Pixel, false, simdMode},
                                      stage);
        // The temporaries come first and lie together: 6 * 4 components take registers 1 to 24 at
        // width 8 and 1 to 96 at width 32.
        for (uint32_t number = 0; number < kTemporaries; ++number)
            for (uint32_t component = 0; component < 4; ++component)
                Place(RegisterOf(number, component), simdMode / 8);
        temporaries_ = places_;
    }

    // The context stays the same, so the places given to the temporaries remain valid for the new
    // translator.
    void ChangeSetup(const std::function<void(STranslationSetup&)>& change)
    {
        STranslationSetup setup = translator->setup;
        change(setup);
        translator = CScalarTranslator::Create(setup, stage);
    }

    Registers Run(const CShaderInstruction& il)
    {
        const auto block = MakeRef<CIRBlock>(home);
        EXPECT_EQ(translator->TranslateInstruction(il, *block), ErrorCode::Success);
        text = TextOf(*block);
        places_ = temporaries_; // each operation has all other registers to itself
        // The map has one entry for each register and places count from 1, so 24 entries make 25
        // the next free one.
        next_ = 1 + static_cast<uint32_t>(places_.size());
        const Registers start = machine.registers;
        // Keyed by the translator's number of a flag, as there may be more of them than the
        // machine has.
        std::map<uint32_t, uint16_t> flags;
        for (uint32_t component = 0; component < 4; ++component)
            flags[context->predicate(component, 0)] = start.flags[component];
        while (CIRInstruction* next = block->instructions.First()) {
            // Keeps the instruction alive once it has left the list.
            const RefPtr<CIRInstruction> instruction(next);
            CIRInstruction& ir = *next;
            block->instructions.Remove(*next);
            // Both steps set operands in the translator's numbering, so they must come before the
            // placing below.
            ir.AddTiedSources();
            AssignSharedScratchRegisters(ir, context->sharedScratch, context->translated);
            const auto place = [this](SIROperand& operand) {
                if (operand.IsRegister())
                    operand.reg = Place(operand.reg, operand.span);
            };
            for (SIRSource& source : ir.Sources())
                place(source);
            for (SIRDestination& destination : ir.Destinations())
                place(destination);
            RunWithFlags(ir, flags);
        }
        // Hands out the result and puts the starting registers back in one step.
        Registers after = std::exchange(machine.registers, start);
        for (uint32_t component = 0; component < 4; ++component)
            after.flags[component] = flags[context->predicate(component, 0)];
        return after;
    }

    uint32_t Temporary(const Registers& state, uint32_t number, uint32_t object, uint32_t component) const
    {
        // Eight objects share a register: object 13 is in the second one, at position 5.
        return state.general[places_.at(RegisterOf(number, component)) + object / 8][object % 8];
    }
    uint32_t& Temporary(Registers& state, uint32_t number, uint32_t object, uint32_t component)
    {
        return state.general[places_.at(RegisterOf(number, component)) + object / 8][object % 8];
    }
    static bool Predicate(const Registers& state, uint32_t object, uint32_t component)
    {
        return state.flags[component] >> object & 1;
    }

    IRHome home;
    EmitHarness machine;
    const uint32_t vertices;
    IStageServices& stage;
    LinkedList<CIRInstruction> declarations;
    RefPtr<CScalarTranslationContext> context;
    RefPtr<CScalarTranslator> translator;
    Lines text;

private:
    // An operation on four components may need more flags than a thread has.
    void RunWithFlags(CIRInstruction& ir, std::map<uint32_t, uint16_t>& flags)
    {
        // The position in this list is the machine's flag that stands in for the name, for this
        // instruction only: names 40, 41 and 40 become 0, 1 and 0.
        std::vector<uint32_t> names;
        const auto place = [&](SIROperand& flag) {
            if (!flag.IsRegister())
                return;
            const auto known = std::ranges::find(names, flag.reg);
            if (known == names.end()) {
                // A flag that nothing has written yet starts as 0, and at() throws if one
                // instruction names more flags than the machine has.
                machine.registers.flags.at(names.size()) = flags[flag.reg];
                names.push_back(flag.reg);
                flag.reg = static_cast<uint32_t>(names.size() - 1);
            } else {
                flag.reg = static_cast<uint32_t>(known - names.begin());
            }
        };
        for (uint32_t i = 0; i < ir.ExtraSourceCount(); ++i)
            place(ir.ExtraSource(i));
        for (uint32_t i = 0; i < ir.ExtraDestinationCount(); ++i)
            place(ir.ExtraDestination(i));
        machine.registers = machine.Run(ir);
        // Written back under their own names, so that the next instruction can place them anew.
        for (uint32_t i = 0; i < names.size(); ++i)
            flags[names[i]] = machine.registers.flags[i];
    }
    uint32_t RegisterOf(uint32_t number, uint32_t component) const
    {
        return context->RegisterOf(context->temporaries(number, 0, 0, 0), component, 0);
    }
    // Translators number far more registers than one operation needs.
    uint32_t Place(uint32_t reg, uint32_t span)
    {
        // A known number keeps its place, whatever the span. A new one takes span registers in a
        // row: 300 with span 2 at next_ 25 maps 300 to 25 and 301 to 26. The iterator stays valid,
        // as inserting into a std::map moves no entries.
        const auto [place, isNew] = places_.try_emplace(reg, next_);
        if (isNew)
            for (uint32_t i = 0; i < span; ++i)
                places_[reg + i] = next_++;
        EXPECT_LE(next_, 128u);
        return place->second;
    }

    FakeStage plainStage_;
    std::map<uint32_t, uint32_t> places_;
    // The places of the temporaries alone, from which each Run starts again.
    std::map<uint32_t, uint32_t> temporaries_;
    uint32_t next_ = 1;
};

} // namespace OXA::TestTools
