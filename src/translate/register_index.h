// How an operand of the input program names a register of its kind.
#pragma once

#include "il_instruction.h"

#include <optional>

namespace OXA {

struct RegisterIndex
{
    static constexpr uint32_t kUnlimited = 0xFFFFFFFF;

    uint32_t number;
    uint32_t offset;                              // added to it
    const SShaderSourceRegisterToken* addressing; // its value is added at run time; null: nothing is
    uint32_t addressingOffset;                    // of the addressing register in its own array
    bool isPlain;                                 // the number alone, which names no array
    uint32_t most = kUnlimited;                   // of tables: the last entry that the sum may lead to

    uint32_t Fixed() const { return number + offset; }
    // Results may replace such an index while they are stored.
    bool IsChosenByElement() const
    {
        return addressing && addressing->kind == ILRegister::Temporary && addressing->hasIndirectOffset;
    }

    static RegisterIndex OfSource(const CShaderInstruction& il, uint32_t i)
    {
        return Of(il.GetSourceRegister(i), il.GetSourceIndirectOffset(i), il.GetSourceIndirectRegister(i),
                  il.GetSourceIndirectRegisterOffset(i));
    }
    // What chooses among resources, beside the index into the one that is chosen.
    static RegisterIndex OfAccess(const CShaderInstruction& il, uint32_t i)
    {
        return {0, static_cast<uint32_t>(il.GetSourceAccessOffset(i)), &il.GetSourceAccessRegister(i),
                static_cast<uint32_t>(il.GetSourceAccessRegisterOffset(i)), false};
    }
    static RegisterIndex OfDestination(const CShaderInstruction& il, uint32_t i)
    {
        return Of(il.GetDestinationRegister(i), il.GetDestinationIndirectOffset(i),
                  il.GetDestinationIndirectRegister(i), il.GetDestinationIndirectRegisterOffset(i));
    }

private:
    template <class Token>
    static RegisterIndex Of(const Token& token, int32_t offset, const SShaderSourceRegisterToken& addressing,
                            int32_t addressingOffset)
    {
        // Rewrites that name another register leave the old offset beside it.
        return {token.number, token.hasIndirectOffset ? static_cast<uint32_t>(offset) : 0,
                token.hasIndirect ? &addressing : nullptr, static_cast<uint32_t>(addressingOffset),
                !token.hasIndirect && !token.hasIndirectOffset};
    }
};

// Indices come from before the instruction, whose other results may replace them. So elements are written
// before registers, and first those whose index is an element itself.
inline uint32_t StoreOrder(const CShaderInstruction& il, uint32_t destination)
{
    if (!il.GetDestinationRegister(destination).hasIndirect)
        return 2;
    return RegisterIndex::OfDestination(il, destination).IsChosenByElement() ? 0 : 1;
}

// Values that such indices had before the instruction, where the order alone doesn't help.
class KeptIndices
{
public:
    void Add(const RegisterIndex& index, uint32_t value) { rows_[count_++] = {index.addressing, value}; }
    std::optional<uint32_t> Find(const SShaderSourceRegisterToken& addressing) const
    {
        for (const Row& row : rows_)
            if (row.addressing == &addressing) // the operand itself
                return row.value;
        return {};
    }

private:
    struct Row
    {
        const SShaderSourceRegisterToken* addressing = nullptr;
        uint32_t value = 0;
    };
    Row rows_[4]; // as many as an instruction has results
    uint32_t count_ = 0;
};

// Two results that elements choose may each replace the index of the other.
template <class Operation>
void KeepIndices(Operation& op, uint32_t results)
{
    const auto isChosen = [&](uint32_t i) { return op.IsWanted(i) && StoreOrder(op.il, i) == 0; };
    uint32_t chosen = 0;
    for (uint32_t i = 0; i < results; ++i)
        chosen += isChosen(i);
    for (uint32_t i = 0; i < results && chosen > 1; ++i)
        if (isChosen(i))
            op.KeepIndex(RegisterIndex::OfDestination(op.il, i));
}

struct VertexRegister
{
    uint32_t vertex = 0;
    uint32_t number = 0;
};

// The input whose value is an index. Where each vertex has inputs of its own, the first of two numbers is the
// vertex.
template <class Operation>
VertexRegister FindAddressingInput(Operation& op, const SShaderSourceRegisterToken& from, uint32_t offset)
{
    if (!from.hasIndirectOffset)
        return {0, from.number};
    const uint32_t vertices = op.stage.CountVertices();
    if (vertices == 1)
        return {0, from.number + offset};
    if (from.number < vertices)
        return {from.number, offset};
    op.Refuse();
    return {};
}

// The vertex whose input a source reads, or what an index adds to. Programs may name some that the client's
// patches don't have, or that loops only count to once they are unrolled, and get the last one instead.
template <class Operation>
uint32_t NamedVertex(Operation& op, uint32_t source)
{
    const SShaderSourceRegisterToken& token = op.il.GetSourceRegister(source);
    const uint32_t vertex = token.hasAccessOffset ? op.il.GetSourceAccessOffset(source) : 0;
    const uint32_t count = op.stage.CountVertices();
    if (token.hasAccess || vertex < count)
        return vertex;
    if (count != 0)
        return count - 1;
    op.Refuse();
    return 0;
}

// Hull: an output of a control point that the program names. Otherwise it is the object's own.
inline bool NamesControlPoint(const CShaderInstruction& il, uint32_t source)
{
    const SShaderSourceRegisterToken& token = il.GetSourceRegister(source);
    return token.hasAccess ? il.GetSourceAccessRegister(source).kind != ILRegister::OutputControlPointID
                           : token.hasAccessOffset;
}

} // namespace OXA
