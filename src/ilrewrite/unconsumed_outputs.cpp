// Drops the work for outputs that neither the next stage nor the hardware reads.
#include "il/instruction_fields.h"
#include "ilrewrite/functions.h"
#include "ilrewrite/registers.h"
#include "ilrewrite/rewrites.h"

#include <algorithm>

namespace OXA {
namespace {

using Fields = ILInstructionFields;

constexpr uint32_t kRegisters = 32; // those that consumedOutputs knows

class OutputRemover
{
public:
    explicit OutputRemover(SShaderILState& program) : program_(program)
    {
        for (uint32_t reg = 0; reg < kRegisters; ++reg)
            unconsumed_[reg] = FindUnconsumedChannels(reg);
    }

    ErrorCode Run()
    {
        bool readsOutputs = false;
        const ErrorCode status = ForEachFunction(program_, [&](CShaderILFunction& function) {
            return ForEachInstruction(function, [&](const CShaderInstruction& instruction) {
                for (uint32_t s = 0; s < Fields::NumSources(instruction); ++s)
                    readsOutputs |= instruction.GetSourceRegister(s).kind == ILRegister::Output;
                return ErrorCode::Success;
            });
        });
        if (!Ok(status))
            return status;
        return readsOutputs ? MoveToTemporaries() : DropWrites();
    }

private:
    SShaderWriteMask FindUnconsumedChannels(uint32_t reg) const
    {
        uint32_t channels = 0;
        for (uint32_t c = 0; program_.outputs->IsDeclared(reg) && c < kChannelCount; ++c)
            if (!(program_.consumedOutputs[c] >> reg & 1) &&
                !IsReadByHardware(program_.outputs->GetUsage(reg, static_cast<SHADER_CHANNEL>(c))))
                channels |= 1u << c;
        return channels;
    }

    // A program that reads its outputs back still needs their values.
    ErrorCode MoveToTemporaries()
    {
        // An index could reach any of them.
        if (program_.use.indexesOutputs || program_.use.offsetsOutputs)
            return ErrorCode::Success;
        uint32_t temporaries[kRegisters] = {};
        for (uint32_t reg = 0; reg < kRegisters; ++reg)
            if (unconsumed_[reg] == SShaderWriteMask::XYZW)
                temporaries[reg] = DeclareNewTemporary(program_);
        const auto replace = [&](auto& token) {
            if (token.kind != ILRegister::Output || token.number >= kRegisters || !temporaries[token.number])
                return;
            token.kind = ILRegister::Temporary;
            token.number = temporaries[token.number];
        };
        return ForEachFunction(program_, [&](CShaderILFunction& function) {
            return ForEachInstruction(function, [&](CShaderInstruction& instruction) {
                for (uint32_t s = 0; s < Fields::NumSources(instruction); ++s)
                    replace(instruction.GetSourceRegister(s));
                for (uint32_t d = 0; d < GetOpcodeNumDestinations(instruction.GetHeader()); ++d)
                    replace(instruction.GetDestinationRegister(d));
                return ErrorCode::Success;
            });
        });
    }

    ErrorCode DropWrites()
    {
        return ForEachFunction(program_, [&](CShaderILFunction& function) {
            return RewriteFunction(program_, function, [&](CShaderInstructionList& old, CILEmitter& emit) {
                for (uint32_t i = 0; i < old.GetInstructionCount() && emit; ++i)
                    if (StillWrites(*old.GetInstruction(i)))
                        emit.Move(old, i);
            });
        });
    }

    // Takes the channels out of the instruction. False when nothing else is left of it.
    bool StillWrites(CShaderInstruction& instruction) const
    {
        // Of two results from numbers of 64 bits, the first one goes to the first channel that is written.
        bool takesPairs = false;
        for (uint32_t s = 0; s < GetOpcodeNumSources(instruction.GetHeader()); ++s)
            takesPairs |= TakesPairs(instruction, s);
        bool writesOutput = false;
        bool writesMore = false;
        for (uint32_t d = 0; d < GetOpcodeNumDestinations(instruction.GetHeader()); ++d) {
            SShaderDestinationRegisterToken& token = instruction.GetDestinationRegister(d);
            const bool isPlain = !token.hasIndirect && !token.hasIndirectOffset;
            if (token.kind != ILRegister::Output || !isPlain || token.number >= kRegisters) {
                writesMore |= token.kind != ILRegister::None;
                continue;
            }
            writesOutput = true;
            const uint32_t consumed = token.writeMask & ~unconsumed_[token.number];
            writesMore |= consumed != 0;
            if (consumed == 0 || !takesPairs)
                token.writeMask = consumed;
        }
        return writesMore || !writesOutput;
    }

    SShaderILState& program_;
    SShaderWriteMask unconsumed_[kRegisters];
};

} // namespace

void SetConsumedOutputs(SShaderILState& program, uint32_t registers, const uint32_t* channels)
{
    if (registers == kAllOutputsConsumed)
        return;
    std::ranges::fill(program.consumedOutputs, 0);
    for (uint32_t rest = registers; rest; rest &= rest - 1, ++channels)
        for (uint32_t c = 0; c < kChannelCount; ++c)
            if (*channels >> c & 1)
                program.consumedOutputs[c] |= rest & -rest;
    program.keptOutputs = registers;
}

ErrorCode RemoveUnconsumedOutputs(SShaderILState& program)
{
    constexpr auto isFull = [](uint32_t registers) { return registers == UINT32_MAX; };
    if (std::ranges::all_of(program.consumedOutputs, isFull))
        return ErrorCode::Success;
    return OutputRemover(program).Run();
}

} // namespace OXA
