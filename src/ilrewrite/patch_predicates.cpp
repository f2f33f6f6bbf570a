// Control points share what they write for their patch. Two of them send one message, which writes the same
// components for both: one whose predicate fails would put an old value over what the other wrote. So only
// those that pass come to the write:
//
//     (p0) AddFloat shared0.xy = r0, r1       (p0) AddFloat r2.xy = r0, r1
//                                             If.NonZero p0.x; Move shared0.x = r2; EndIf
//                                             If.NonZero p0.y; Move shared0.y = r2; EndIf
#include "il/opcode_table.h"
#include "ilrewrite/functions.h"
#include "ilrewrite/kept_indices.h"
#include "ilrewrite/rewrites.h"

#include <bit>

namespace OXA {
namespace {

// Some instructions have several results.
template <class Use>
void ForEachPredicatedWrite(const CShaderInstruction& il, const Use& use)
{
    for (uint32_t i = 0; il.GetHeader().hasPredicate && i < GetOpcodeNumDestinations(il.GetHeader()); ++i)
        if (il.GetDestinationRegister(i).kind == ILRegister::PatchOutput)
            use(i);
}

void WriteWherePassed(const CShaderInstruction& il, uint32_t destination, uint32_t temporary,
                      CILEmitter& emit)
{
    const SShaderSourceRegisterToken predicate = il.GetPredicateRegister();
    const SShaderSwizzle decides = predicate.Swizzle();
    for (uint32_t left = il.GetDestinationRegister(destination).writeMask; left != 0 && emit;) {
        const uint32_t by = decides[static_cast<uint32_t>(std::countr_zero(left))];
        uint32_t written = 0;
        for (uint32_t c = 0; c < kChannelCount; ++c)
            written |= decides[c] == by ? left & 1u << c : 0;
        left &= ~written;
        emit.Op(Testing(ILOpcode::If, predicate.negate ? ILTest::Zero : ILTest::NonZero))
            .Src({ILRegister::Predicate, predicate.number, SShaderSwizzle::Replicate(by)});
        emit.Op(ILOpcode::Move).DstOf(il, destination).Src({ILRegister::Temporary, temporary});
        if (CShaderInstruction* write = emit.Last())
            write->GetDestinationRegister(0).writeMask = SShaderWriteMask(written);
        emit.Op(ILOpcode::EndIf);
    }
}

} // namespace

ErrorCode LowerPredicatedPatchWrites(SShaderILState& program)
{
    if (!program.use.usesPredicates)
        return ErrorCode::Success;
    return ForEachFunction(program, [&program](CShaderILFunction& function) {
        bool isNeeded = false;
        const ErrorCode status = ForEachInstruction(function, [&](const CShaderInstruction& il) {
            ForEachPredicatedWrite(il, [&](uint32_t) { isNeeded = true; });
            return ErrorCode::Success;
        });
        if (!Ok(status) || !isNeeded)
            return status;
        program.use.hasFlowControl = true;
        uint32_t temporaries[CShaderInstruction::kInlineDestinations];
        for (uint32_t& temporary : temporaries)
            temporary = DeclareNewTemporary(program);
        return RewriteFunction(program, function, [&](CShaderInstructionList& old, CILEmitter& emit) {
            for (uint32_t i = 0; emit && i < old.GetInstructionCount(); ++i) {
                CShaderInstruction& il = *old.GetInstruction(i);
                emit.InPlaceOf(il);
                KeepIndices(program, il, emit);
                emit.Copy(il);
                ForEachPredicatedWrite(il, [&](uint32_t d) {
                    if (CShaderInstruction* const value = emit.Last())
                        value->SetDestinationRegister(d, {ILRegister::Temporary, temporaries[d],
                                                          il.GetDestinationRegister(d).WriteMask()});
                });
                ForEachPredicatedWrite(il,
                                       [&](uint32_t d) { WriteWherePassed(il, d, temporaries[d], emit); });
            }
        });
    });
}

} // namespace OXA
