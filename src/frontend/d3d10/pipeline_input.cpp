/*
 * Translates a Direct3D 12 root signature and the driver's binding tables into the compiler input
 * of a single shader stage. DescribePipelineStage checks the description, creates the input, and
 * sets what depends on the hardware and the fixed offsets. StageDescription then walks the root
 * parameters in order and adds a record for those that the stage can see. Its running counters
 * give root descriptors, sampler tables and constants their places, so the order of the walk is
 * part of the result. The first error ends the work, and the caller gets the input only when all
 * steps succeeded.
 */
#include "frontend/d3d10/pipeline_input.h"

#include "device/compiler.h"
#include "device/products.h"
#include "support/binding_resolution.h"

#include <algorithm>
#include <span>

namespace OXA {
namespace {

constexpr uint32_t kEndless = 0xFFFFFFFF; // of registers
// Compute offsets arrive in bytes and are stored in blocks; this is the factor between them.
constexpr uint32_t kBlockBytes = CCompilerInput::kBlockDwords * sizeof(uint32_t);

// How a root signature names the stages, and how it excludes them.
struct StageRow
{
    SHADER_TYPE stage;
    // A parameter with visibility 0 is meant for all stages, otherwise its value has to equal this
    // one.
    uint32_t visibility;
    uint32_t denial; // a flag of the signature
};
// Compute has 0 in both columns: it sees only what is meant for all stages, and no flag can deny
// it anything. A stage without a row is refused by IsSound.
constexpr StageRow kStages[] = {
    {SHADER_TYPE::Vertex, 1, 0x2},    {SHADER_TYPE::Hull, 2, 0x4},   {SHADER_TYPE::Domain, 3, 0x8},
    {SHADER_TYPE::Geometry, 4, 0x10}, {SHADER_TYPE::Pixel, 5, 0x20}, {SHADER_TYPE::Compute, 0, 0},
};

// Serves one stage and one call of Fill, since the counters start at zero and are not reset. It
// holds references to the signature and the input, which have to outlive it.
class StageDescription
{
public:
    // IsSound must have passed before: the root signature and the result of the search are
    // dereferenced unchecked, and the table number is used as a subscript.
    StageDescription(const SPipelineLayoutDesc& description, SHADER_TYPE stage, CCompilerInput& input)
        : signature_(*description.rootSignature), row_(*std::ranges::find(kStages, stage, &StageRow::stage)),
          input_(input)
    {
        const auto& table = description.bindingTables[description.tables[static_cast<uint32_t>(stage)]];
        // A table without entries counts as empty, whatever its count says.
        bindings_ = {table.bindings, table.bindings ? table.count : 0};
    }

    ErrorCode Fill()
    {
        // The loops below test the status before each step, so after a failure nothing more is
        // added and the first error is returned.
        ErrorCode status = AddBase();
        for (const SD3D12RootParameter& parameter : Span(signature_.parameters, signature_.parameterCount))
            if (Ok(status) && IsVisible(parameter.visibility))
                status = Add(parameter);
        const auto samplers = Span(signature_.staticSamplers, signature_.staticSamplerCount);
        // The third value is the sampler's position in the whole signature, hidden ones included.
        // If the second of three is hidden from the stage, the records carry 0 and 2.
        for (uint32_t i = 0; i < samplers.size() && Ok(status); ++i)
            if (IsVisible(samplers[i].visibility))
                status = input_.staticSamplers.PushBack({samplers[i].reg, samplers[i].space, i});
        // Rounds up, so that a block begun counts as a whole one. If a block had 4 dwords, 5
        // dwords would give (5 + 3) / 4 = 2 blocks.
        input_.rootConstantBlocks =
            (constantDwords_ + CCompilerInput::kBlockDwords - 1) / CCompilerInput::kBlockDwords;
        return status;
    }

private:
    template <class T>
    static std::span<const T> Span(const T* entries, uint32_t count)
    {
        return {entries, entries ? count : 0};
    }

    bool IsVisible(uint32_t visibility) const
    {
        // The denial flag outweighs the visibility: with 0x20 set the pixel stage sees nothing,
        // not even parameters that are meant for all.
        const bool isMeant = visibility == 0 || visibility == row_.visibility;
        return isMeant && !(signature_.flags & row_.denial);
    }

    // The stage's own surfaces. The last one holds.
    ErrorCode AddBase()
    {
        for (const SPipelineBinding& binding : bindings_) {
            if (binding.kind != SPipelineBinding::Kind::Base)
                continue;
            // The stage's own surfaces have no register space, so any other value makes the whole
            // description invalid.
            if (binding.space != 0)
                return Refused();
            input_.layout.firstRenderTarget = binding.tableOffset;
            input_.renderTargets = binding.count;
        }
        return ErrorCode::Success;
    }

    ErrorCode Add(const SD3D12RootParameter& parameter)
    {
        using Type = SD3D12RootParameter::Type;
        switch (parameter.type) {
        case Type::DescriptorTable:
            return AddTable(parameter.table);
        case Type::Constants:
            return AddConstants(parameter.value);
        case Type::ConstantBuffer:
            return AddDescriptor(input_.constantBuffers, parameter.value);
        case Type::ShaderResource:
            return AddDescriptor(input_.resources, parameter.value);
        case Type::UnorderedAccessView:
            return AddDescriptor(input_.uavs, parameter.value);
        }
        // A parameter of an unknown type adds nothing and is no error.
        return ErrorCode::Success;
    }

    // Root descriptors of all sorts are numbered together.
    ErrorCode AddDescriptor(Array<SBindingRecord>& records, const SD3D12RootParameter::Register& at)
    {
        // The counter is shared by the three arrays and moves only for parameters that this stage
        // sees. A constant buffer followed by a resource get 0 and 1, though they land in
        // different arrays.
        return records.PushBack(
            {SBindingRecord::Kind::RootDescriptor, at.reg, at.space, rootDescriptors_++, 0});
    }

    // They follow each other without gaps.
    ErrorCode AddConstants(const SD3D12RootParameter::Register& at)
    {
        constexpr uint32_t kMostConstants = 64; // of a whole signature
        // Both values are tested before they are added, so a huge count cannot wrap the sum.
        if (at.constants > kMostConstants || constantDwords_ > kMostConstants)
            return Refused();
        // The exchange yields the sum before this parameter, which is its first dword. With blocks
        // of 4 dwords, a first dword of 6 would mean block 1, dword 2.
        const uint32_t first = std::exchange(constantDwords_, constantDwords_ + at.constants);
        return input_.rootConstants.PushBack({at.reg, at.space, at.constants,
                                              first / CCompilerInput::kBlockDwords,
                                              first % CCompilerInput::kBlockDwords});
    }

    // Sampler ranges are recorded as they stand, while the others need a place in the driver's
    // binding table and go through AddRange.
    ErrorCode AddTable(const SD3D12RootParameter::Table& table)
    {
        ErrorCode status = ErrorCode::Success;
        bool hasSamplers = false;
        for (const SD3D12DescriptorRange& range : Span(table.ranges, table.rangeCount)) {
            if (!Ok(status))
                break;
            if (range.type == D3D12RangeType::Samplers) {
                hasSamplers = true;
                status = input_.samplers.PushBack(
                    {samplerTables_, range.firstRegister, range.space, range.count, range.tableOffset});
            } else {
                status = AddRange(range);
            }
        }
        // Adds one for a table that has samplers and nothing for others. All sampler ranges of a
        // table thus share a number, and tables without samplers leave no gap.
        samplerTables_ += hasSamplers;
        return status;
    }

    ErrorCode AddRange(const SD3D12DescriptorRange& range)
    {
        using Kind = SPipelineBinding::Kind;
        // Each row ties a range type to the binding kind to search and the array to fill, so one
        // path serves all three. Types without a row are refused at the end.
        const struct
        {
            D3D12RangeType type;
            Kind kind;
            Array<SBindingRecord>& records;
        } rows[] = {
            {D3D12RangeType::ShaderResources, Kind::ShaderResources, input_.resources},
            {D3D12RangeType::UnorderedAccessViews, Kind::UnorderedAccessViews, input_.uavs},
            {D3D12RangeType::ConstantBuffers, Kind::ConstantBuffers, input_.constantBuffers},
        };
        for (const auto& row : rows) {
            if (row.type != range.type)
                continue;
            const SPipelineBinding* const binding = FindBinding(row.kind, range);
            if (!binding)
                return Refused();
            // FindBinding ensures that the range does not start before the binding, so the
            // difference cannot wrap; the sum is formed in 64 bits because it may pass 32. A
            // binding of t4 at table offset 16 puts a range from t6 at 16 + 2 = 18.
            const uint64_t distant =
                uint64_t{binding->tableOffset} + (range.firstRegister - binding->firstRegister);
            if (distant >= kBindingTableEnd)
                return ErrorCode::Success; // no program can reach it
            const auto entry = static_cast<uint32_t>(distant);
            // The count is cut at the end of the table, which also gives a range without end a
            // finite length.
            return row.records.PushBack({SBindingRecord::Kind::TableRange, range.firstRegister, range.space,
                                         std::min(range.count, kBindingTableEnd - entry), entry});
        }
        return Refused();
    }

    // The last one that has all registers of the range. Either may have no end.
    const SPipelineBinding* FindBinding(SPipelineBinding::Kind kind, const SD3D12DescriptorRange& range) const
    {
        // The sum is formed in 64 bits, so an endless count does not wrap and fits only an endless
        // binding. In a binding of 8 registers from t0, a range of 2 from t6 fits (6 + 2 = 8) and
        // one of 3 does not. An empty range finds nothing, so AddRange refuses it.
        const SPipelineBinding* found = nullptr;
        for (const SPipelineBinding& binding : bindings_)
            if (binding.kind == kind && binding.space == range.space &&
                binding.firstRegister <= range.firstRegister && range.count != 0 &&
                (binding.count == kEndless ||
                 uint64_t{range.firstRegister} - binding.firstRegister + range.count <= binding.count))
                found = &binding;
        return found;
    }

    const SD3D12RootSignature& signature_;
    const StageRow& row_;
    std::span<const SPipelineBinding> bindings_;
    CCompilerInput& input_;
    uint32_t rootDescriptors_ = 0;
    uint32_t samplerTables_ = 0;
    uint32_t constantDwords_ = 0;
};

// Checks what later steps use without a test of their own. The stage is looked up before it serves
// as a subscript, so the order of the conditions matters.
bool IsSound(const SPipelineLayoutDesc& description, SHADER_TYPE stage)
{
    return description.rootSignature &&
           std::ranges::find(kStages, stage, &StageRow::stage) != std::end(kStages) &&
           description.tables[static_cast<uint32_t>(stage)] < kShaderTypeCount &&
           std::ranges::all_of(description.driverSurfaces,
                               [](uint32_t index) { return index < kBindingTableEnd; });
}

void DescribeHardware(const PLATFORM_STR& platform, CCompilerInput& input)
{
    const Generation generation = GenerationOf(platform);
    input.constantsInRegisters = generation == Generation::FamB || generation == Generation::FamC;
    input.samplerTableDwords = 1;
    // A wide buffer address does not fit one dword, so a root descriptor takes two there.
    input.rootDescriptorDwords = HasWideBufferAddresses(platform) ? 2 : 1;
}

ErrorCode SetPayloadPlaces(const SPipelineLayoutDesc& description, SHADER_TYPE stage, CCompilerInput& input)
{
    input.layout.baseA = description.driverSurfaces[0];
    input.layout.baseB = description.driverSurfaces[1];
    input.layout.threadGroupMemory = description.threadGroupMemory;
    input.layout.defaultIndex = description.nullSurface;
    // Only the pixel stage has a second constant block.
    if (stage == SHADER_TYPE::Pixel)
        input.constantBlockOffsets[1] = description.secondPixelBlock;
    if (stage != SHADER_TYPE::Compute) {
        input.constantBlockOffsets[0] = description.firstConstantBlocks[static_cast<uint32_t>(stage)];
        return ErrorCode::Success;
    }
    for (uint32_t i = 0; i < std::size(input.computeOffsets); ++i) {
        // An offset within a block cannot be expressed in blocks, so it is refused instead of
        // rounded. With blocks of 16 bytes, 32 would become 2 and 20 would fail.
        if (description.computeOffsets[i] % kBlockBytes != 0)
            return Refused();
        input.computeOffsets[i] = description.computeOffsets[i] / kBlockBytes;
    }
    return ErrorCode::Success;
}

} // namespace

ErrorCode DescribePipelineStage(const SPipelineLayoutDesc* description, SHADER_TYPE stage,
                                const CShaderCompiler& compiler, RefPtr<CCompilerInput>& input)
{
    // Behind the buffers that a program may declare.
    constexpr uint32_t kDriverConstantBuffer = 15;
    // Cleared first, so that after every early return the caller holds no input left from an
    // earlier call.
    input.Reset();
    if (!description)
        return ErrorCode::Success;
    if (!IsSound(*description, stage))
        return Refused();
    RefPtr<CCompilerInput> created = MakeRef<CCompilerInput>();
    if (!created)
        return ErrorCode::OutOfMemory;
    created->stage = stage;
    // This assigns the layout as a whole, so it has to come before SetPayloadPlaces and Fill,
    // which overwrite single fields of it.
    if (compiler.hasLayout)
        created->layout = compiler.layout[stage];
    else
        created->layout.immediateConstantSlot = kDriverConstantBuffer;
    created->firstDriverConstantBuffer = kDriverConstantBuffer;
    DescribeHardware(compiler.platform, *created);
    ErrorCode status = SetPayloadPlaces(*description, stage, *created);
    if (Ok(status))
        status = StageDescription(*description, stage, *created).Fill();
    if (Ok(status))
        input = std::move(created);
    return status;
}

} // namespace OXA
