#include "shader/compute_payload.h"

#include "device/compiler.h"
#include "shader/compute_shader.h"

#include <bit>

namespace OXA {
namespace {

constexpr uint32_t kRegisterBytes = 32, kWordBytes = 2, kDwordBytes = 4;

CLaneNumbers::Form FormFor(const CShaderCompiler& compiler)
{
    using enum CLaneNumbers::Form;
    if (compiler.client == COMPILER_CLIENT_TYPE::OpenCL)
        return WordRegisters;
    return compiler.flags.Has(Workaround::PackedThreadIds) ? Words : Dwords;
}

// All threads of the group lie in a line in this direction.
bool IsLine(const SThreadGroupSize& group, uint32_t dimension)
{
    return group.isDeclared && group.size[dimension] == group.Product();
}

} // namespace

CLaneNumbers::CLaneNumbers(const CComputeShader& shader) : form_(FormFor(*shader.compiler))
{
    const SComputeProperties& properties = *shader.properties;
    const uint32_t dimensions = properties.BroughtIds();
    if (properties.localIndex != 0)
        numbers_[count_++] = LaneNumber::Index;
    isLine_ = form_ == Form::Words && count_ != 0 && std::has_single_bit(dimensions) &&
              IsLine(properties.group, std::countr_zero(dimensions));
    for (uint32_t i = 0; i < 3 && !isLine_; ++i)
        if (dimensions >> i & 1)
            numbers_[count_++] = static_cast<LaneNumber>(i);
}

uint32_t CLaneNumbers::CountRegisters(uint32_t lanes) const
{
    uint32_t count = 0;
    ForEachRun(lanes, [&](uint32_t, uint32_t, uint32_t, uint32_t registers) { count += registers; });
    return count;
}

uint32_t CLaneNumbers::OffsetOf(uint32_t number, uint32_t lane, uint32_t lanes) const
{
    switch (form_) {
    case Form::Dwords:
        return kDwordBytes * (number * lanes + lane);
    case Form::WordRegisters:
        return kRegisterBytes * number * (lanes == 32 ? 2 : 1) + kWordBytes * lane;
    default:
        break;
    }
    if (!StartsWide(lanes))
        return kWordBytes * (number * lanes + lane);
    return number == 0 ? kDwordBytes * lane : kRegisterBytes + kWordBytes * ((number - 1) * lanes + lane);
}

} // namespace OXA
