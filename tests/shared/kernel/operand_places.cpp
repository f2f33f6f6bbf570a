#include "shared/kernel/operand_places.h"

namespace OXA::TestTools {
namespace {

OperandPlace Place(const Instruction& i, unsigned reg, unsigned byte, Type type, auto offsetOf)
{
    const unsigned bytes = IsWide(type) && CountsHalves(i) ? 4 : SizeOf(type);
    const unsigned first = reg * kRegisterBytes + byte, lanes = i.executionSize;
    const auto at = [&](unsigned lane) { return first + offsetOf(lane) * bytes; };
    return {first, at(std::max(lanes / 2, 1u) - 1) + bytes, at(lanes / 2), at(lanes - 1) + bytes, bytes,
            false};
}

} // namespace

bool CountsHalves(const Instruction& i)
{
    return i.family == Family::A || i.form != Instruction::Form::Align1;
}

std::optional<OperandPlace> PlaceOf(const Instruction& i, unsigned operand)
{
    constexpr unsigned kFirstFlow = 32,
                       kLastFlow = 48; // calls and returns take two dwords, whatever they say
    if (i.opcode >= kFirstFlow && i.opcode <= kLastFlow)
        return std::nullopt;
    if (operand == 0) {
        if (!i.destination || i.destination->file != File::General || i.destination->indirect)
            return std::nullopt;
        const Destination& result = *i.destination;
        return Place(i, result.reg, result.byte, result.type,
                     [&](unsigned lane) { return lane * (result.mask ? 1 : result.horizontalStride); });
    }
    const Source& source = i.sources[operand - 1];
    if (source.file != File::General || source.indirect)
        return std::nullopt;
    OperandPlace place = Place(i, source.reg, source.byte, source.type, [&](unsigned lane) {
        if (source.swizzle)
            return source.replicate ? 0 : lane / 4 * source.verticalStride + lane % 4;
        return lane / source.width * source.verticalStride + lane % source.width * source.horizontalStride;
    });
    place.isShared = source.replicate || (!source.swizzle && source.verticalStride == 0 &&
                                          source.horizontalStride * (source.width - 1) == 0);
    return place;
}

} // namespace OXA::TestTools
