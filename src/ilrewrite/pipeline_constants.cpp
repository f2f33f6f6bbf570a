// Constants of Direct3D 12 that no unit checks. Root constants lie in a thread's registers, which no index
// reaches, and may end within a row; the program's own lie behind an address:
//
//     Move r1 = cb0[r0.x + 1]         AddInt r2.x = r0.x, 1
//                                     Move r3 = 0
//                                     CompareSelectInt.Equal r3 = r2.x, 0, cb0[0], r3
//                                     CompareSelectInt.Equal r3.xy = r2.x, 1, cb0[1], r3
//                                     Move r1 = r3
//
//     Move r1 = icb[r0.x + 1]         AddInt r2.x = r0.x, 1
//                                     MinimumUInt r2.x = r2.x, 6      where a row of zeros lies
//                                     Move r1 = icb[r2.x]
#include "ilrewrite/functions.h"
#include "ilrewrite/registers.h"
#include "ilrewrite/rewrites.h"
#include "support/binding_resolution.h"

#include <algorithm>

namespace OXA {
namespace {

class PipelineConstants
{
public:
    PipelineConstants(SShaderILState& program, const SShaderInputDescriptor& bindings)
        : program_(program), bindings_(bindings)
    {
    }

    ErrorCode Run(CShaderILFunction& function)
    {
        bool isNeeded = false;
        const ErrorCode status = ForEachInstruction(function, [&](const CShaderInstruction& il) {
            for (uint32_t i = 0; i < GetOpcodeNumSources(il.GetHeader()); ++i)
                isNeeded |= IsUnchecked(il, i);
            return ErrorCode::Success;
        });
        if (!Ok(status) || !isNeeded)
            return status;
        return RewriteFunction(program_, function, [this](CShaderInstructionList& old, CILEmitter& emit) {
            for (uint32_t i = 0; emit && i < old.GetInstructionCount(); ++i) {
                CShaderInstruction& il = *old.GetInstruction(i);
                emit.InPlaceOf(il);
                for (uint32_t s = 0; s < GetOpcodeNumSources(il.GetHeader()); ++s)
                    if (IsUnchecked(il, s))
                        Check(il, s, emit);
                emit.Copy(il);
            }
        });
    }

private:
    static uint32_t RowOf(const CShaderInstruction& il, uint32_t source)
    {
        return il.GetSourceRegister(source).hasIndirectOffset
                   ? static_cast<uint32_t>(il.GetSourceIndirectOffset(source))
                   : 0;
    }

    // Nothing for buffers that are chosen by an index, or not declared: translation refuses these.
    SRegisterBinding FindBuffer(const CShaderInstruction& il, uint32_t source) const
    {
        const SShaderSourceRegisterToken& token = il.GetSourceRegister(source);
        SRegisterBinding found;
        if (token.kind != ILRegister::ConstantBuffer || token.hasAccess)
            return {};
        SResourceOperand operand = {token.kind, token.number, false, {}};
        if (token.hasAccessOffset)
            operand.element = il.GetSourceAccessOffset(source);
        return Ok(program_.ResolveBinding(bindings_, operand, found)) ? found : SRegisterBinding{};
    }
    const SRootConstants* FindRootConstants(const SRegisterBinding& buffer) const
    {
        return buffer.kind == ILRegister::ConstantBuffer && buffer.use == SRegisterBinding::Use::Ordinary
                   ? bindings_.input->FindRootConstants(buffer.number, buffer.space)
                   : nullptr;
    }

    bool IsUnchecked(const CShaderInstruction& il, uint32_t source) const
    {
        const SShaderSourceRegisterToken& token = il.GetSourceRegister(source);
        const SRegisterBinding buffer = FindBuffer(il, source);
        if (buffer.use == SRegisterBinding::Use::DriverConstants)
            return token.hasIndirect;
        const SRootConstants* constants = FindRootConstants(buffer);
        if (!constants || token.hasIndirect)
            return constants;
        const SShaderSwizzle swizzle = token.Swizzle();
        const uint32_t last = std::max({swizzle[0], swizzle[1], swizzle[2], swizzle[3]});
        return last >= ComponentsOf(*constants, RowOf(il, source));
    }

    // That the client has given of a row.
    static uint32_t ComponentsOf(const SRootConstants& constants, uint32_t row)
    {
        const uint64_t first = uint64_t{row} * kChannelCount;
        return first < constants.count
                   ? std::min(constants.count - static_cast<uint32_t>(first), kChannelCount)
                   : 0;
    }

    void Check(CShaderInstruction& il, uint32_t source, CILEmitter& emit)
    {
        SShaderSourceRegisterToken& token = il.GetSourceRegister(source);
        const uint32_t index = token.hasIndirect ? FindRow(il, source, emit) : 0;
        const SShaderSourceRegisterToken row(ILRegister::Temporary, index, SShaderSwizzle::XXXX);
        if (const SRootConstants* constants = FindRootConstants(FindBuffer(il, source))) {
            const uint32_t value = ReadRows(il, source, *constants, row, emit);
            token = InPlaceOf(token, value);
            return;
        }
        emit.Op(ILOpcode::MinimumUInt)
            .Dst({ILRegister::Temporary, index, SShaderWriteMask::X})
            .Src(row)
            .Src(ILImmediate(program_.immediateConstants.Size() / kChannelCount - 1));
        token.hasIndirectOffset = false;
        il.SetSourceIndirectRegister(source, row);
    }

    // In a temporary of its own.
    uint32_t FindRow(const CShaderInstruction& il, uint32_t source, CILEmitter& emit)
    {
        const uint32_t index = DeclareNewTemporary(program_);
        CILStep step = emit.Op(ILOpcode::AddInt);
        step.Dst({ILRegister::Temporary, index, SShaderWriteMask::X})
            .Src(il.GetSourceIndirectRegister(source))
            .Src(ILImmediate(RowOf(il, source)));
        if (step.Get())
            step.Get()->SetSourceIndirectOffset(0, il.GetSourceIndirectRegisterOffset(source));
        return index;
    }

    // What the client didn't give is 0.
    uint32_t ReadRows(const CShaderInstruction& il, uint32_t source, const SRootConstants& constants,
                      const SShaderSourceRegisterToken& index, CILEmitter& emit)
    {
        const uint32_t value = DeclareNewTemporary(program_);
        emit.Op(ILOpcode::Move).Dst({ILRegister::Temporary, value}).Src(ILImmediate(0));
        const bool isChosen = il.GetSourceRegister(source).hasIndirect;
        for (uint32_t row = isChosen ? 0 : RowOf(il, source); ComponentsOf(constants, row) != 0; ++row) {
            const uint32_t components = ComponentsOf(constants, row);
            CILStep step = emit.Op(isChosen ? Comparing(ILOpcode::CompareSelectInt, ILComparison::Equal)
                                            : SShaderOpcodeToken(ILOpcode::Move));
            step.Dst({ILRegister::Temporary, value, SShaderWriteMask((1u << components) - 1)});
            if (isChosen)
                step.Src(index).Src(ILImmediate(row));
            AddRow(il, source, row, components, step);
            if (!isChosen)
                break;
            step.Src({ILRegister::Temporary, value});
        }
        return value;
    }

    static void AddRow(const CShaderInstruction& il, uint32_t source, uint32_t row, uint32_t components,
                       CILStep& step)
    {
        const auto component = [components](uint32_t c) { return c < components ? c : 0; };
        step.SrcOf(il, source, SShaderSwizzle::Of(0, component(1), component(2), component(3)));
        if (!step.Get())
            return;
        const uint32_t place = GetOpcodeNumSources(step.Get()->GetHeader()) == 1 ? 0 : 2;
        SShaderSourceRegisterToken& token = step.Get()->GetSourceRegister(place);
        token.negate = token.absolute = token.hasIndirect = false;
        token.hasIndirectOffset = true;
        token.precision = ILPrecision::Full;
        step.Get()->SetSourceIndirectOffset(place, static_cast<int32_t>(row));
    }

    SShaderILState& program_;
    const SShaderInputDescriptor& bindings_;
};

} // namespace

ErrorCode CheckPipelineConstants(SShaderILState& program, const SShaderInputDescriptor& bindings)
{
    if (!bindings.HasConstantsInRegisters())
        return ErrorCode::Success;
    PipelineConstants constants(program, bindings);
    return ForEachFunction(program, [&](CShaderILFunction& function) { return constants.Run(function); });
}

} // namespace OXA
