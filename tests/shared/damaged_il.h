// Copies of programs of the input language in which something is wrong.
#pragma once

#include "il/opcode_table.h"
#include "il/program.h"
#include "shared/damage.h"

#include <gtest/gtest.h>

namespace OXA::TestTools {

class DamagedIL : public Damage
{
public:
    using Damage::Damage;

    uint32_t inventions = 0; // one behind so many instructions

    // Leaves instructions out, repeats others, and changes some.
    void Copy(const CShaderInstructionList& from, CShaderInstructionList& to, SHADER_VERSION_TYPE version)
    {
        const uint32_t count = from.GetInstructionCount();
        for (uint32_t i = 0; i < count; ++i) {
            CShaderInstruction il;
            ASSERT_EQ(il.CopyInstruction(*from.GetInstruction(Below(1500) ? i : Below(count))),
                      ErrorCode::Success);
            if (Below(120) == 0)
                ChangeOperands(il);
            if (Below(2500) != 0 && Ok(il.Compile(version))) {
                EXPECT_EQ(to.AddInstruction(il), ErrorCode::Success);
            }
            if (inventions != 0 && Below(inventions) == 0) {
                Invent(il, version);
                EXPECT_EQ(to.AddInstruction(il), ErrorCode::Success);
            }
        }
    }

    // Any operation with any operands that the rules allow it.
    void Invent(CShaderInstruction& il, SHADER_VERSION_TYPE version)
    {
        do {
            il.Init();
            SShaderOpcodeToken header = SShaderOpcodeToken::FromBits(Word());
            header.opcode = static_cast<ILOpcode>(Below(kILOpcodeCount));
            header.comparison = static_cast<ILComparison>(1 + Below(6));
            header.test = static_cast<ILTest>(1 + Below(2));
            header.hasPredicate = Below(8) == 0;
            header.hasResourceType = Below(4) == 0;
            header.returnsMappingStatus = Below(10) == 0;
            header.scope = Below(4) ? 0 : header.scope;
            il.SetHeader(header);
            if (header.hasPredicate)
                il.SetPredicateRegister({ILRegister::Predicate, Below(2), Swizzle()});
            if (header.hasResourceType)
                il.SetResourceType(static_cast<SHADER_RESOURCE_TYPE>(1 + Below(8)));
            for (uint32_t d = 0; d < CShaderInstruction::kInlineDestinations; ++d)
                il.SetDestinationRegister(d, Destination(header, d));
            for (uint32_t s = 0; s < CShaderInstruction::kInlineSources; ++s)
                SetSource(il, s);
            il.SetLabel(Below(3));
            il.SetAddressableStreamOutNo(Below(5));
            if (Below(20) == 0)
                il.SetSourceAddressOffset(static_cast<int32_t>(Below(20)) - 10, 1, 2);
        } while (InfoOf(il.GetHeader()).Has(ILOpcodeInfo::SteersFlow) || !Ok(il.Compile(version)));
    }

private:
    SShaderSwizzle Swizzle()
    {
        return Below(2) ? SShaderSwizzle::Replicate(Below(4)) : SShaderSwizzle(Below(256));
    }

    SShaderDestinationRegisterToken Destination(const SShaderOpcodeToken& header, uint32_t number)
    {
        using enum ILRegister;
        constexpr ILRegister kUsual[] = {Temporary, Temporary, Temporary, Temporary,  Output,
                                         Null,      Predicate, Pointer,   PatchOutput};
        const bool isMemory = number < InfoOf(header).places.memoryDestinations;
        SShaderDestinationRegisterToken token(isMemory ? Memory() : OneOf(kUsual), Below(6),
                                              Below(3) ? 15 : 1 + Below(15));
        token.saturate = Below(8) == 0;
        token.precision = Below(12) ? ILPrecision::Full : ILPrecision::Bits16;
        return token;
    }
    ILRegister Memory()
    {
        using enum ILRegister;
        constexpr ILRegister kKinds[] = {UAV, UAV, UAV, SharedMemory, PrivateMemory, AnyMemory};
        return OneOf(kKinds);
    }
    void SetSource(CShaderInstruction& il, uint32_t number)
    {
        using enum ILRegister;
        constexpr ILRegister kUsual[] = {Temporary, Temporary, Temporary,      Temporary, Input,
                                         Constant,  Immediate, ConstantBuffer, Immediate, Output};
        const ILOperandPlaces& places = InfoOf(il.GetHeader()).places;
        const bool isSampler = places.sampler != 0 && number == places.sampler;
        const bool isResource =
            (places.resource != 0 && number == places.resource) || Contains(places.moreResources, number);
        const ILRegister kind = isSampler                           ? Sampler
                                : isResource && Below(8)            ? Resource
                                : Contains(places.memory, number)   ? Memory()
                                : Contains(places.pointers, number) ? Pointer
                                : Below(12)                         ? OneOf(kUsual)
                                                                    : static_cast<ILRegister>(Below(41));
        SShaderSourceRegisterToken token(kind, kind == Immediate ? 1 + 3 * Below(2) : Below(4), Swizzle());
        if (kind != Immediate && !isSampler && !isResource) {
            token.negate = Below(6) == 0;
            token.absolute = Below(6) == 0;
            token.precision = Below(12) ? ILPrecision::Full : ILPrecision::Bits16;
        } else if (kind == Immediate) {
            token.swizzle = SShaderSwizzle::XYZW;
        }
        if (kind == ConstantBuffer) {
            token.hasIndirectOffset = true;
            il.SetSourceIndirectOffset(number, static_cast<int32_t>(Below(8)));
        }
        if (Below(12) == 0) {
            token.hasIndirect = true;
            il.SetSourceIndirectRegister(number,
                                         {Temporary, 4 + Below(3), SShaderSwizzle::Replicate(Below(4))});
        }
        il.SetSourceRegister(number, token);
        for (uint32_t c = 0; c < kChannelCount && kind == Immediate; ++c) {
            const uint32_t value = Below(3) ? Below(9) : Word();
            il.SetSourceImmediateValue(number, c, &value);
        }
    }

    void ChangeOperands(CShaderInstruction& il)
    {
        SShaderSourceRegisterToken& source = il.GetSourceRegister(Below(3));
        SShaderDestinationRegisterToken& destination = il.GetDestinationRegister(0);
        const uint32_t number = Below(3) ? Below(40) : Word();
        switch (Below(7)) {
        case 0:
            il.GetHeader().opcode = static_cast<ILOpcode>(Below(608));
            break;
        case 1:
            source.kind = static_cast<ILRegister>(Below(12));
            break;
        case 2:
            source.number = number;
            break;
        case 3:
            source.hasIndirect = Below(2);
            source.hasIndirectOffset = Below(2);
            source.hasAccess = Below(2);
            break;
        case 4:
            destination.kind = static_cast<ILRegister>(Below(12));
            break;
        case 5:
            destination.number = number;
            break;
        default:
            il.SetSourceImmediateValue(Below(3), Below(kChannelCount), &number);
        }
    }
};

} // namespace OXA::TestTools
