// What drivers of Direct3D hand over beside a program, with numbers in it that make no sense.
#pragma once

#include "frontend/damaged_bytecode.h"
#include "frontend/direct3d12_client.h"
#include "profiling_info.h"
#include "shared/damage.h"

#include <deque>
#include <vector>

namespace OXA::TestTools {

//     DamagedRecords damage(seed);
//     damage.Compile(client, ProgramType::Pixel, tokens); // a client of any version
class DamagedRecords : public Damage
{
public:
    // The numbers are drawn one after another, so a draw that is added or moved changes what the
    // same seed gives from there on. The descriptions are built first, and the records get
    // pointers to them at the end.
    explicit DamagedRecords(uint32_t seed) : Damage(seed)
    {
        for (SD3D10Signature* signature :
             {&signatures_.inputs, &signatures_.outputs, &signatures_.patchConstants}) {
            // May be empty. The deque keeps its vectors in place as it grows, so the pointer that
            // the signature takes below stays good.
            auto& elements = elements_.emplace_back(Below(6));
            // Braces evaluate their contents from left to right, which fixes the order of the
            // draws; the arguments of a function would have no such order.
            for (SD3D10SignatureElementEx& element : elements)
                element = {{Number(), Number(), static_cast<uint8_t>(Below(256)), {}}, {}};
            *signature = {elements.data(), static_cast<uint32_t>(elements.size())};
        }
        profiling_.mode = static_cast<ProfilingMode>(Below(10));
        // The bound is one more than the number of counters, so that a full set can occur too.
        profiling_.counterCount = Below(SShaderProfilingInfo::kCounters + 1);
        for (uint32_t i = 0; i < SShaderProfilingInfo::kCounters; ++i)
            profiling_.positions[i] = i * 3;
        // Changes only the bytes in front of kernelName. That field and those behind it stay as
        // they were initialised.
        Change(&profiling_, offsetof(SShaderProfilingInfo, kernelName));
        // Set before the change, which thus begins with a test that is asked for, though it may
        // alter the flags as well.
        byteTest_.flags = SD3D10PixelByteTest::kIsWanted;
        Change(byteTest_);
        Change(options_);
        DescribePipeline();
        DescribeStreamOutput();
        // Mostly one of the first three levels; where the draw gives 0, any number at all. The
        // widths below work the same way.
        records_.level = static_cast<OPTIMIZER_LEVEL>(Below(20) ? Below(3) : Number());
        records_.widths = static_cast<SIMD_LEVEL>(Below(20) ? Below(3) : Number());
        records_.pipeline = &pipeline_;
        // Records may also be missing. Signatures and options are there for half of the draws, the
        // profiling and the byte test only when a draw from three gives 0.
        records_.signatures = Below(2) ? &signatures_ : nullptr;
        records_.profiling = Below(3) ? nullptr : &profiling_;
        records_.byteTest = Below(3) ? nullptr : &byteTest_;
        records_.options = Below(2) ? &options_ : nullptr;
    }

    // Takes no result: what counts is that the compiles come back and their outputs can be
    // deleted. Geometry shaders go through twice, the second time with stream output, and the
    // client's type picks the overload for that.
    template <class Client>
    void Compile(const Client& client, ProgramType type, const uint32_t* tokens)
    {
        CompileAndDelete(client, type, tokens, records_);
        if (type == ProgramType::Geometry)
            CompileStreamOutput(client, tokens);
    }

private:
    void CompileStreamOutput(const Direct3DClient& client, const uint32_t* tokens)
    {
        // Holds pointers to the members, not copies, so it is good for this call only.
        const SD3D10StreamOutputEx streamOutput = {tokens,   entries_.data(), CountEntries(),
                                                   strides_, strideCount_,    stream_};
        SCompilerOutputCommon* output = nullptr;
        client.functions.compileGeometryShaderWithStreamOutput(
            client.compiler, &streamOutput, records_.signatures, records_.profiling, records_.level, &output);
        client.functions.deleteGeometryOutput(&output);
    }
    // Differs from the other overload in the type of the description and in passing the pipeline.
    void CompileStreamOutput(const Direct3D12Client& client, const uint32_t* tokens)
    {
        const SD3D12StreamOutput streamOutput = {
            tokens, 0, entries_.data(), CountEntries(), strides_, strideCount_, stream_};
        SCompilerOutputCommon* output = nullptr;
        client.functions.compileGeometryShaderWithStreamOutput(client.compiler, &streamOutput,
                                                               records_.pipeline, records_.signatures,
                                                               records_.profiling, records_.level, &output);
        client.functions.deleteGeometryOutput(&output);
    }
    uint32_t CountEntries() const { return static_cast<uint32_t>(entries_.size()); }

    void DescribeStreamOutput()
    {
        entries_.resize(Below(20));
        for (SD3D10StreamOutputEntryEx& entry : entries_) {
            // The last number is 1 to 15, so before any change at least one of its low four bits
            // is set.
            entry = {0, {Below(4), Below(4), static_cast<uint8_t>(1 + Below(15)), {}}};
            ChangeSome(entry);
        }
        // Usually 4, otherwise 0 to 8, which never exceeds the array of strides.
        strideCount_ = Below(10) ? 4 : Below(9);
        for (uint32_t& stride : strides_)
            stride = Below(10) ? 64 : Number();
        stream_ = Below(10) ? 0 : Number();
    }

    // One alone does more than many, which are refused at once.
    template <class Record>
    void ChangeSome(Record& record)
    {
        // Hits about one record in twelve, and leaves the others whole.
        if (Below(12) == 0)
            Change(record);
    }

    void DescribePipeline()
    {
        using enum SPipelineBinding::Kind;
        // Each row ties a type of range to the kind of binding that belongs to it, and to the
        // place where such bindings begin in the table.
        constexpr struct
        {
            D3D12RangeType type;
            SPipelineBinding::Kind kind;
            uint32_t tableOffset;
        } kRanges[] = {{D3D12RangeType::ConstantBuffers, ConstantBuffers, kFirstConstantBuffer},
                       {D3D12RangeType::ShaderResources, ShaderResources, kFirstResource},
                       {D3D12RangeType::UnorderedAccessViews, UnorderedAccessViews, kFirstView},
                       {D3D12RangeType::Samplers, Base, 0}};
        for (const auto& row : kRanges) {
            // One or two ranges for each table. They live in a deque because the parameters keep
            // pointers to them while more are added.
            auto& ranges = ranges_.emplace_back(1 + Below(2));
            for (SD3D12DescriptorRange& range : ranges) {
                range = {row.type, 16, 0, 0, 0xFFFFFFFF};
                ChangeSome(range);
            }
            SD3D12RootParameter parameter = {
                .type = SD3D12RootParameter::Type::DescriptorTable, .table = {}, .visibility = 0};
            // Now and then the count stays but the pointer is null.
            parameter.table = {static_cast<uint32_t>(ranges.size()), Below(50) ? ranges.data() : nullptr};
            parameters_.push_back(parameter);
            bindings_.push_back({row.kind, 20, 0, 0, row.tableOffset});
            ChangeSome(bindings_.back());
        }
        // Up to four parameters that aren't built as tables, with types by number from 1 to 5.
        for (uint32_t more = Below(5); more > 0; --more) {
            SD3D12RootParameter parameter = {.type = static_cast<SD3D12RootParameter::Type>(1 + Below(5)),
                                             .table = {},
                                             .visibility = Below(7)};
            parameter.value = {Below(4), 0, Below(20)};
            ChangeSome(parameter.value);
            // Goes in front of one that is there already, so the tables move to other indices but
            // the last parameter stays a table. There are four by now, so the bound is never 0.
            parameters_.insert(parameters_.begin() + Below(static_cast<uint32_t>(parameters_.size())),
                               parameter);
        }
        samplers_.resize(Below(4));
        for (SD3D12StaticSampler& sampler : samplers_) {
            // From so few numbers that two samplers may well get the same register.
            sampler.reg = Below(4);
            ChangeSome(sampler);
        }
        // Takes the addresses only now that both vectors have their final size; an element added
        // later could move them and leave the signature with old pointers.
        signature_ = {static_cast<uint32_t>(parameters_.size()), parameters_.data(),
                      static_cast<uint32_t>(samplers_.size()), samplers_.data(), Below(4) ? 0 : Number()};
        pipeline_.threadGroupMemory = 254;
        pipeline_.nullSurface = 100;
        // Random bytes must not land in pointers, which the compiler would follow. The change
        // therefore begins at driverSurfaces, and the pointers set below come after it.
        constexpr size_t kBehindPointers = offsetof(SPipelineLayoutDesc, driverSurfaces);
        Change(reinterpret_cast<char*>(&pipeline_) + kBehindPointers, sizeof pipeline_ - kBehindPointers);
        pipeline_.rootSignature = Below(50) ? &signature_ : nullptr;
        ChangeSome(pipeline_.tables);
        // The tables share one list of bindings, damaged entries included. A null pointer with a
        // count can occur here, too.
        for (auto& table : pipeline_.bindingTables)
            table = {static_cast<uint32_t>(bindings_.size()), Below(50) ? bindings_.data() : nullptr};
    }

    // Points to the members below, so a copy of this object would still refer to the original's.
    CompileRecords records_;
    std::deque<std::vector<SD3D10SignatureElementEx>> elements_;
    SD3D10SignatureSet signatures_ = {};
    SShaderProfilingInfo profiling_ = {};
    SD3D10PixelByteTest byteTest_ = {};
    SD3D10ComputeOptions options_ = {};
    std::deque<std::vector<SD3D12DescriptorRange>> ranges_;
    std::vector<SD3D12RootParameter> parameters_;
    std::vector<SD3D12StaticSampler> samplers_;
    std::vector<SPipelineBinding> bindings_;
    SD3D12RootSignature signature_ = {};
    SPipelineLayoutDesc pipeline_ = {};
    std::vector<SD3D10StreamOutputEntryEx> entries_;
    // As many as strideCount_ can reach.
    uint32_t strides_[8] = {};
    uint32_t strideCount_ = 0;
    uint32_t stream_ = 0;
};

} // namespace OXA::TestTools
