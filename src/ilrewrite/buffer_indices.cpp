// Indices that lie in a constant buffer go to temporaries, for stages don't look there:
//
//     Move r1 = x0[cb0[2].x]      MoveInt r7.x = cb0[2].x
//                                 Move r1 = x0[r7.x]
#include "il/instruction_fields.h"
#include "ilrewrite/loops.h"
#include "ilrewrite/rewrites.h"

namespace OXA {
namespace {

// Serves a single function, as loops_ holds positions in that function's instructions. They are
// looked up in the old list, so the loops have to be found before the rewrite starts.
class IndexLoader
{
public:
    IndexLoader(SShaderILState& program, CShaderILFunction& function) : program_(program), function_(function)
    {
    }

    ErrorCode Run()
    {
        const ErrorCode status = FindLoops(function_, loops_);
        if (!Ok(status))
            return status;
        return RewriteFunction(program_, function_,
                               [this](CShaderInstructionList& old, CILEmitter& emit) { Rewrite(old, emit); });
    }

private:
    void Rewrite(CShaderInstructionList& old, CILEmitter& emit)
    {
        // Counts the loops opened so far. This relies on loops_ being in the order in which the
        // loops open: of two nested ones, the outer is loops_[0] and the inner loops_[1].
        uint32_t next = 0;
        for (uint32_t i = 0; emit && i < old.GetInstructionCount(); ++i) {
            CShaderInstruction& il = *old.GetInstruction(i);
            // The indices of a loop's end are loaded at the top of its body, where each channel
            // that starts a pass comes by. When the walk reaches that end later, its indices are
            // temporaries already and are not loaded again.
            const bool opensLoop = NestingOf(il.GetHeader().opcode).Loops() > 0;
            emit.InPlaceOf(il);
            LoadIndices(il, emit);
            emit.Move(old, i);
            // Channels that continue come to the loop's condition, but pass by what stands in front of it.
            if (opensLoop)
                LoadIndices(*old.GetInstruction(loops_[next++].end), emit);
        }
    }

    void LoadIndices(CShaderInstruction& il, CILEmitter& emit)
    {
        bool changed = false;
        // Here set puts the temporary into the operand that the index came from. It also clears
        // the offset there, because the row has moved into the load and would otherwise be added
        // to the loaded index.
        const auto load = [&](bool isIndexed, SShaderSourceRegisterToken index, int32_t row, auto set) {
            if (!isIndexed || index.kind != ILRegister::ConstantBuffer)
                return;
            set(Load(index, row, emit));
            changed = true;
        };
        for (uint32_t d = 0; d < GetOpcodeNumDestinations(il.GetHeader()); ++d)
            load(il.GetDestinationRegister(d).hasIndirect, il.GetDestinationIndirectRegister(d),
                 il.GetDestinationIndirectRegisterOffset(d), [&](const SShaderSourceRegisterToken& loaded) {
                     il.SetDestinationIndirectRegister(d, loaded);
                     il.SetDestinationIndirectRegisterOffset(d, 0);
                 });
        for (uint32_t s = 0; s < ILInstructionFields::NumSources(il); ++s) {
            // One operand can have both kinds of index, which then go to two temporaries.
            const SShaderSourceRegisterToken token = il.GetSourceRegister(s);
            load(token.hasIndirect, il.GetSourceIndirectRegister(s), il.GetSourceIndirectRegisterOffset(s),
                 [&](const SShaderSourceRegisterToken& loaded) {
                     il.SetSourceIndirectRegister(s, loaded);
                     il.SetSourceIndirectRegisterOffset(s, 0);
                 });
            load(token.hasAccess, il.GetSourceAccessRegister(s), il.GetSourceAccessRegisterOffset(s),
                 [&](const SShaderSourceRegisterToken& loaded) {
                     il.SetSourceAccessRegister(s, loaded);
                     il.SetSourceAccessRegisterOffset(s, 0);
                 });
        }
        // Once for the whole instruction, after the last index is replaced; without a replacement
        // it stays as it was.
        if (changed)
            emit.Check(il.Compile(program_.version));
    }

    // Takes a new temporary each time, even for an index that was loaded before, so no earlier
    // load has to be still valid here.
    SShaderSourceRegisterToken Load(SShaderSourceRegisterToken from, int32_t row, CILEmitter& emit)
    {
        const uint32_t index = DeclareNewTemporary(program_);
        CILStep read = emit.Op(ILOpcode::MoveInt);
        // Changes a copy, not the operand of the instruction being rewritten.
        from.hasAccessOffset = program_.version == SHADER_VERSION_TYPE::V5; // whose operands name a range
        read.Dst({ILRegister::Temporary, index, SShaderWriteMask::X}).Src(from);
        // There may be no instruction to set offsets on, so this has to be asked first.
        if (read.Get()) {
            read.Get()->SetSourceIndirectOffset(0, row);
            // The access offset is the lower bound of the buffer's range: for a range that starts
            // at 5, the load reads buffer 5.
            read.Get()->SetSourceAccessOffset(
                0, static_cast<int32_t>(program_.constantBuffers->GetLBound(from.number)));
        }
        // Only x was written, so every component has to read x.
        return {ILRegister::Temporary, index, SShaderSwizzle::XXXX};
    }

    SShaderILState& program_;
    CShaderILFunction& function_;
    Array<ILLoop> loops_;
};

} // namespace

ErrorCode LoadIndicesFromBuffers(SShaderILState& program)
{
    return ForEachFunction(
        program, [&program](CShaderILFunction& function) { return IndexLoader(program, function).Run(); });
}

} // namespace OXA
