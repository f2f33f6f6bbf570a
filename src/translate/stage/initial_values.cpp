/*
 * Walks the instructions once, in order, and gathers the components of temporaries that may be
 * read before they are written. In the main program written_ follows what is certain at the
 * current instruction, and writes_ is a log from which a branch's writes are taken back when it
 * closes. Other functions are not followed: what they name counts in full. Bits are added to the
 * caller's array and not removed again during the walk.
 */
#include "translate/stage/initial_values.h"

#include "il/il_state.h"
#include "il/instruction_fields.h"
#include "il/nesting.h"

namespace OXA {
namespace {

class InitialValues
{
public:
    InitialValues(uint32_t temporaries, Array<uint8_t>& needed) : needed_(needed)
    {
        status_ = needed.Resize(temporaries);
        Merge(status_, written_.Resize(temporaries));
    }
    ErrorCode Status() const { return status_; }

    void VisitMain(const CShaderInstruction& il)
    {
        const ILOpcode opcode = il.GetHeader().opcode;
        const ILNesting nesting = NestingOf(opcode);
        // A label between two arms passes this test and the one at the end. It takes back the arm
        // before it and begins another, which keeps the markers in step with the open constructs.
        if (nesting.closes != ILConstruct::None || IsArmLabel(opcode))
            LeaveBranch();
        // Sources come before destinations: an instruction that adds to r0 and writes r0 reads the
        // old value.
        VisitSources(il);
        for (uint32_t d = 0, count = GetOpcodeNumDestinations(il.GetHeader()); d < count; ++d)
            if (const SShaderDestinationRegisterToken& token = il.GetDestinationRegister(d);
                token.kind == ILRegister::Temporary && token.number < needed_.Size())
                Write(il.GetHeader(), token);
        if (nesting.opens != ILConstruct::None || IsArmLabel(opcode))
            Merge(status_, writes_.PushBack({}));
    }

    // Nothing is known here of what ran before the call, so even a temporary that is just written
    // counts with all four components.
    void VisitOther(const CShaderInstruction& il)
    {
        ILInstructionFields::VisitOperands(il, [&](const auto& select) {
            const auto& field = select(il);
            if constexpr (requires { field.kind; })
                if (field.kind == ILRegister::Temporary && field.number < needed_.Size())
                    needed_[field.number] = SShaderWriteMask::XYZW;
        });
    }

private:
    struct Written
    {
        uint32_t temporary = 0;
        uint8_t components = 0; // none: a branch begins
    };

    void VisitSources(const CShaderInstruction& il)
    {
        ILInstructionFields::VisitOperands(il, [&](const auto& select) {
            const auto& field = select(il);
            if constexpr (requires { field.swizzle; })
                if (field.kind == ILRegister::Temporary && field.number < needed_.Size()) {
                    uint32_t read = 0;
                    // All four selectors count, even if the instruction uses fewer. A swizzle of
                    // xxyy gives the bits 0011.
                    for (uint32_t c = 0; c < kChannelCount; ++c)
                        read |= 1u << field.Selector(c);
                    Read(field.number, read);
                }
        });
    }

    void Read(uint32_t temporary, uint32_t components)
    {
        // Reading xyz where x is certain adds y and z.
        needed_[temporary] |= components & ~written_[temporary];
    }

    void Write(const SShaderOpcodeToken& header, const SShaderDestinationRegisterToken& token)
    {
        // These leave some of the old value, or read it.
        if (header.hasPredicate || token.hasIndirect || token.hasIndirectOffset ||
            header.opcode == ILOpcode::RgbToYuv || header.opcode == ILOpcode::YuvToRgb ||
            header.opcode == ILOpcode::CountedLoop)
            return Read(token.number, token.writeMask);
        // Logs just the new bits. If x was written before the branch and xy inside it, y alone is
        // logged, and x stays certain after the branch. Outside all branches nothing is logged, as
        // nothing would take it back.
        const auto added = static_cast<uint8_t>(token.writeMask & ~written_[token.number]);
        written_[token.number] |= added;
        if (added && !writes_.Empty())
            Merge(status_, writes_.PushBack({token.number, added}));
    }

    // Undoes the log back to the marker and then drops the marker. A component written in both
    // arms of a branch is taken back as well, so the result can hold more than is needed.
    void LeaveBranch()
    {
        while (!writes_.Empty() && writes_.Back().components) {
            const Written last = writes_.PopBack();
            written_[last.temporary] &= ~last.components;
        }
        if (!writes_.Empty())
            writes_.PopBack();
    }

    Array<uint8_t>& needed_;
    Array<uint8_t> written_; // on every way to where the walk is
    Array<Written> writes_;  // in the branches that are open
    ErrorCode status_ = ErrorCode::Success;
};

} // namespace

ErrorCode FindInitialValues(const SShaderILState& program, Array<uint8_t>& components)
{
    InitialValues values(program.temporaries->GetMaxNumber() + 1, components);
    ErrorCode status = values.Status();
    bool isMain = true;
    // The first function visited is the main program; isMain is false for the rest, across all
    // lists.
    for (const RefPtr<CShaderILFunctionList>& list : program.functions)
        for (uint32_t i = 0; list && i < list->Size() && Ok(status); ++i, isMain = false) {
            CShaderInstructionList* instructions = list->GetFunction(i)->GetInstructions();
            status = SuccessIf(instructions != nullptr, ErrorCode::OutOfMemory);
            for (uint32_t k = 0; instructions && k < instructions->GetInstructionCount(); ++k)
                if (const CShaderInstruction* il = instructions->GetInstruction(k))
                    isMain ? values.VisitMain(*il) : values.VisitOther(*il);
        }
    return Ok(status) ? values.Status() : status;
}

} // namespace OXA
