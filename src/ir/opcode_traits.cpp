#include "ir/opcode_traits.h"

#include "ir/memory_effects.h"

#include <algorithm>
#include <array>
#include <initializer_list>
#include <optional>

namespace OXA {
namespace {

// What a row lists behind the kind.
struct Property
{
    uint64_t traits = 0;
    IRDataType sourceType = IRDataType::None;
    IRDataType resultType = IRDataType::None;
    uint8_t sources = 0;
    uint8_t keptSource = SIROpcodeTraits::kNoKeptSource;

    std::optional<MemoryEffect> effect;

    constexpr Property(IRTrait trait) : traits(BitOf(trait)) {}
    constexpr Property(MemoryEffect memory) : effect(memory) {}
    constexpr Property(IRDataType source, IRDataType result) : sourceType(source), resultType(result) {}
};

constexpr Property Sources(uint8_t count)
{
    Property property{IRDataType::None, IRDataType::None};
    property.sources = count;
    return property;
}
constexpr Property KeepsSource(uint8_t index)
{
    Property property{IRDataType::None, IRDataType::None};
    property.keptSource = index;
    return property;
}
constexpr Property From(IRDataType type) { return {type, IRDataType::None}; }
constexpr Property To(IRDataType type) { return {IRDataType::None, type}; }
constexpr Property On(IRDataType type) { return {type, type}; }

constexpr uint64_t BitsOf(std::initializer_list<IRTrait> traits)
{
    uint64_t bits = 0;
    for (IRTrait trait : traits)
        bits |= BitOf(trait);
    return bits;
}

// What holds for every opcode of a kind.
constexpr uint64_t KindTraits(IRKind kind)
{
    using enum IRTrait;
    switch (kind) {
    case IRKind::Transfer:
    case IRKind::HalfRegisterMove:
        return BitsOf({ElementSources});
    case IRKind::ScalarCompare:
        return BitsOf({ElementSources, WritesRuns});
    case IRKind::ScalarAlu:
        return BitsOf({ElementSources, WritesRuns, UniformCandidate});
    case IRKind::Vec4Alu:
        return BitsOf({WriteMask, SourceSwizzle});
    case IRKind::Vec4Compare:
    case IRKind::TimeRead:
        return BitsOf({WriteMask});
    case IRKind::PackWide:
    case IRKind::UnpackWide:
        return BitsOf({UniformCandidate, WideData, DistinctDestination});
    case IRKind::ControlFlow:
    case IRKind::Phi:
    case IRKind::Label:
    case IRKind::Declaration:
        return BitsOf({Immovable, NotHoistable});
    case IRKind::RegisterJoin:
    case IRKind::Subroutine:
    case IRKind::NoOperation:
    case IRKind::RenderTargetRead:
        return BitsOf({Immovable});
    case IRKind::Synchronise:
        return BitsOf({EndsBlock, DistinctDestination});
    case IRKind::Profiling:
        return BitsOf({AlwaysKept, EndsBlock, EndsBlockAlone, DistinctDestination});
    case IRKind::RenderTargetWrite:
        return BitsOf({FixedSources, DistinctDestination});
    case IRKind::SurfaceWrite:
        return BitsOf({FixedSources, DistinctDestination});
    case IRKind::SurfaceRead:
    case IRKind::Vec4SurfaceRead:
    case IRKind::Vec4BufferRead:
    case IRKind::BlockTransfer:
        return BitsOf({Immovable, DistinctDestination});
    case IRKind::MemoryMessage:
        return BitsOf({Immovable, NotHoistable, DistinctDestination});
    case IRKind::Scratch:
        return BitsOf({Immovable, NotHoistable, ElementSources, DistinctDestination});
    case IRKind::IndexedArray:
        return BitsOf({Immovable, NotHoistable, FixedSources, DistinctDestination});
    case IRKind::ArrayElementRead:
    case IRKind::ComputeSetup:
    case IRKind::ComputeMessage:
    case IRKind::Vec4Sample:
    case IRKind::Vec4SurfaceWrite:
        return BitsOf({DistinctDestination});
    case IRKind::Vec4StageMessage:
        return BitsOf({FixedSources, DistinctDestination});
    case IRKind::Sample:
        return BitsOf({FixedSources, Movable, DistinctDestination});
    default:
        return 0;
    }
}

constexpr std::optional<MemoryEffect> EffectAmong(std::initializer_list<Property> properties)
{
    std::optional<MemoryEffect> effect;
    for (const Property& property : properties)
        if (property.effect)
            effect = property.effect;
    return effect;
}

constexpr SIROpcodeTraits Row(const char* name, IRKind kind, std::initializer_list<Property> properties)
{
    SIROpcodeTraits row{name, kind};
    for (const Property& property : properties) {
        row.traits |= property.traits;
        if (property.sourceType != IRDataType::None)
            row.sourceType = property.sourceType;
        if (property.resultType != IRDataType::None)
            row.resultType = property.resultType;
        row.sources += property.sources;
        row.keptSource = std::min(row.keptSource, property.keptSource);
    }
    uint64_t inherited = KindTraits(kind);
    if (row.Has(IRTrait::Movable))
        inherited &= ~BitOf(IRTrait::Immovable);
    row.traits |= inherited;
    // What changes memory happens once, and in its place.
    if (EffectAmong(properties).value_or(MemoryEffect::NoAccess) > MemoryEffect::Reads)
        row.traits = (row.traits & ~BitOf(IRTrait::Movable)) | BitOf(IRTrait::AlwaysKept);
    return row;
}

constexpr auto kEffects = [] {
    using enum IRDataType;
    using enum IRTrait;
    using enum MemoryEffect;
    std::array<std::optional<MemoryEffect>, kIROpcodeCount> table{};
#define IR_OPCODE(number, name, kind, ...) table[number] = EffectAmong({__VA_ARGS__});
#include "ir/opcodes/all.def"
#undef IR_OPCODE
    return table;
}();

} // namespace

constexpr std::array<SIROpcodeTraits, kIROpcodeCount> kOpcodeTraits = [] {
    using enum IRDataType;
    using enum IRTrait;
    using enum MemoryEffect;
    std::array<SIROpcodeTraits, kIROpcodeCount> table{};
#define IR_OPCODE(number, name, kind, ...) table[number] = Row(#name, IRKind::kind, {__VA_ARGS__});
#include "ir/opcodes/all.def"
#undef IR_OPCODE
    return table;
}();
static_assert(
    [] {
        for (uint32_t i = 0; i < kIROpcodeCount; ++i)
            if (kOpcodeTraits[i].name && kEffects[i].has_value() != kMemoryKinds.Has(kOpcodeTraits[i].kind))
                return false;
        return true;
    }(),
    "each message to memory says what it does there");

constexpr uint32_t kRowCount = 0
#define IR_OPCODE(...) +1
#include "ir/opcodes/all.def"
#undef IR_OPCODE
    ;
static_assert(std::ranges::count_if(kOpcodeTraits, [](const auto& row) { return row.name != nullptr; }) ==
                  kRowCount,
              "two rows have the same number");

MemoryEffect EffectOf(IROpcode opcode)
{
    return kEffects[static_cast<uint32_t>(opcode)].value_or(MemoryEffect::NoAccess);
}

} // namespace OXA
