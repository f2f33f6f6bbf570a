// What a hull program hands over to the others of its patch, for both paths. The translator says how it reads
// and writes rows of the patch's memory, and what the payload has:
//
//     void ReadRow(Operation& op, uint32_t row, const std::optional<uint32_t>& furtherRows, uint32_t into);
//     void WriteRow(Operation& op, uint32_t row, const std::optional<uint32_t>& furtherRows, uint32_t mask,
//                   uint32_t from);
//     void WriteFactorRows(Operation& op, uint32_t components, uint32_t low, uint32_t high);
//     uint32_t ChooseRow(Operation& op, const SPatchRegister& place, uint32_t rows);
//     void LoadLevel(Operation& op, uint32_t factor, uint32_t component, uint32_t into);
//     void LoadPointNumbers(Operation& op);
//     uint32_t Output(uint32_t reg);
#pragma once

#include "translate/stage/hull/factor_corrections.h"
#include "translate/stage/hull/frame.h"
#include "translate/stage/hull/patch_writes.h"

#include <algorithm>

namespace OXA {

template <class Translator, class Operation>
class HullSteps
{
public:
    HullSteps(Translator& hull, Operation& op) : hull_(hull), op_(op) {}

    void Read(const SPatchRegister& place, uint32_t into)
    {
        const SPatchRegister kept = KeepInPatch(place);
        hull_.ReadRow(op_, hull_.dispatch_.patch.RowOf(kept), kept.index, into);
    }
    void Write(const SPatchRegister& place, uint32_t from, uint8_t mask)
    {
        const SPatchRegister kept = KeepInPatch(place);
        if (!PatchWrites::CanWait(hull_, kept))
            return hull_.WriteRow(op_, hull_.dispatch_.patch.RowOf(kept), kept.index, mask, from);
        PatchWrites::Write& write = hull_.writes_.Of(kept);
        const bool isFirst = write.components == 0;
        if (isFirst)
            write.value = op_.NewValue();
        const uint8_t moved = Operation::kIsVec4 && isFirst ? kAllComponents : mask;
        op_.Op(IROpcode::Vec4Move).Dst({write.value, moved, IRDataType::S32}).Src(from);
        write.components |= mask;
    }
    void FlushWrites()
    {
        hull_.writes_.Flush([&](uint32_t reg, const PatchWrites::Write& write) {
            hull_.WriteRow(op_, SPatchLayout::kFirstConstant + reg, {}, write.components, write.value);
        });
    }

    // --- Tessellation factors

    void WriteFactorsOfPhase()
    {
        const STessellationFactors factors(*hull_.setup.program->outputs);
        Values values = {};
        for (uint32_t i = 0; i < STessellationFactors::kDwords; ++i)
            if (factors.sources[i])
                values[i] = hull_.Output(factors.sources[i]->reg);
        WriteFactors(factors, values);
    }

    // OpenGL: the client's driver sends them where the program has none of its own.
    void WriteDefaultLevels()
    {
        const STessellationFactors factors(*hull_.phase_.patchOutputs);
        if (!factors.IsWhole())
            return op_.Refuse(); // a level without a place would be lost
        hull_.frame_.OpenForThread(op_, 0);
        for (uint32_t i = 0; i < STessellationFactors::kDwords; ++i) {
            if (!factors.sources[i])
                continue;
            const SOutputChannel& place = *factors.sources[i];
            const uint32_t value = op_.NewValue();
            hull_.LoadLevel(op_, i, place.channel, value);
            Write({ILRegister::PatchOutput, place.reg, {}}, value, static_cast<uint8_t>(1 << place.channel));
        }
        FlushWrites();
        CloseConditional(op_);
    }

    // OpenGL: any control point may have written the factors, which lie among the constants of the patch.
    void FinishPatch()
    {
        const STessellationFactors factors = FactorsOfPatch(hull_.dispatch_, hull_.phase_);
        if (!factors.HasAny())
            return;
        if (hull_.dispatch_.threads > 1)
            hull_.frame_.AwaitOthers(op_.ir, hull_.hull_.savedHeader());
        hull_.LoadPointNumbers(op_);
        hull_.frame_.OpenForThread(op_, 0);
        Values values = {};
        for (uint32_t i = 0; i < STessellationFactors::kDwords; ++i) {
            if (!factors.sources[i])
                continue;
            const uint32_t first = factors.FirstOfRegister(i);
            if (first == i)
                Read({ILRegister::PatchOutput, factors.sources[i]->reg, {}}, values[i] = op_.NewValue());
            values[i] = values[first];
        }
        WriteFactors(factors, values);
        CloseConditional(op_);
    }

private:
    // Where each factor lies: a value that has it in the channel of its source.
    using Values = uint32_t[STessellationFactors::kDwords];

    // An index that the program computes chooses none of another patch.
    SPatchRegister KeepInPatch(const SPatchRegister& place)
    {
        const uint32_t rows = hull_.dispatch_.CountRows(place.kind);
        if (!place.index)
            return {place.kind, std::min(place.number, rows - 1), {}};
        return {place.kind, 0, hull_.ChooseRow(op_, place, rows)};
    }

    void WriteFactors(const STessellationFactors& factors, const Values& values)
    {
        if (!factors.HasAny())
            return;
        const uint32_t rows[] = {op_.NewValue(), op_.NewValue()};
        uint32_t components = 0;
        for (const uint32_t row : rows)
            op_.Op(IROpcode::Vec4Move).Dst(row).Src(IRValue::Immediate(0u));
        for (uint32_t i = 0; i < STessellationFactors::kDwords; ++i)
            if (const auto& source = factors.sources[i]) {
                components |= 1u << i;
                const auto component = static_cast<uint8_t>(1 << i % kChannelCount);
                op_.Op(IROpcode::Vec4Move)
                    .Dst({rows[i / kChannelCount], component, IRDataType::F32})
                    .Src(IRValue(values[i]).Channel(source->channel));
            }
        components |= CorrectFactors(op_, hull_.dispatch_, factors, rows[0], rows[1]);
        hull_.WriteFactorRows(op_, components, rows[0], rows[1]);
    }

    Translator& hull_;
    Operation& op_;
};

} // namespace OXA
