// What happens to a vertex before it leaves, for both paths. A path says where values lie and how it computes
// the products of a matrix:
//
//     struct Path
//     {
//         Vec4Operation op;
//         uint32_t Output(uint32_t reg);     // of the program, and Input
//         uint32_t Header(uint32_t row);     // see outputs.h
//         uint32_t Scratch();
//         // A component: the value times four elements of a payload register.
//         void Dot(const IRTarget& target, uint32_t value, const PayloadRow& row);
//     };
#pragma once

#include "il/il_state.h"
#include "ir/payload_kinds.h"
#include "shader/vertex_compile_state.h"
#include "translate/ir_building.h"
#include "translate/stage/vertex/outputs.h"
#include "translate/translator.h"

#include <algorithm>
#include <bit>

namespace OXA {

// Two of them lie in each register.
struct PayloadRow
{
    enum Table
    {
        ClipPlanes,
        PositionTransform,
        PlanePosition,
    };
    Table table;
    uint32_t number;

    uint32_t Register() const { return number / 2; }
    uint32_t Element() const { return number % 2 * 4; }
};

template <class Declaration>
std::optional<uint32_t> FindRegister(const Declaration& registers, SHADER_USAGE usage)
{
    for (uint32_t i = 0; i <= registers.GetMaxNumber(); ++i)
        if (registers.IsDeclared(i) && registers.GetUsage(i, SHADER_CHANNEL::X) == usage)
            return i;
    return {};
}

template <class Path>
class VertexSteps
{
public:
    VertexSteps(Path& path, const STranslationSetup& setup, const SVertexCompileState& state)
        : path_(path), program_(*setup.program), state_(state)
    {
    }

    // The client's matrix makes the position, not the program.
    void TransformPosition()
    {
        const std::optional<uint32_t> output = FindRegister(*program_.outputs, SHADER_USAGE::Position);
        if (!output)
            return path_.op.Refuse();
        Transform(path_.Output(*output), PayloadRow::PositionTransform);
    }

    // What later stages of the hardware read, whatever the program calls it. The registers that the thread
    // finds hold another thread's values, so none leaves unwritten.
    void WriteHeader(const SVertexOutputs& outputs)
    {
        Clear(kSelections);
        if (outputs.position)
            path_.op.Op(IROpcode::RegisterMove)
                .Dst(path_.Header(kPosition))
                .Src(path_.Output(*outputs.position));
        else
            Clear(kPosition);
        Select(outputs.pointSize, kPointSize, IRDataType::F32);
        Select(outputs.viewportIndex, kViewportIndex, IRDataType::S32);
        if (outputs.renderTargetIndex)
            WriteRenderTargetIndex(*outputs.renderTargetIndex);

        if (!program_.hasClipOutputs)
            return;
        Clear(kFirstDistances);
        Clear(kFirstDistances + 1);
        if (state_.clipPlanes != 0)
            ComputeDistances();
        else
            CopyDistances(outputs);
    }

    // OpenGL: where the state asks for it. Programs that go on do so with the colors that they have written.
    template <class Write>
    void WithClampedColors(bool endsThread, const Write& write)
    {
        if (!state_.clampsColors || path_.op.setup.client != COMPILER_CLIENT_TYPE::OpenGL)
            return write();
        if (endsThread) {
            ClampColors();
            return write();
        }
        const auto copy = [&](uint32_t into, uint32_t from) {
            path_.op.Op(IROpcode::Vec4Move).Dst({into, kAllComponents, IRDataType::S32}).Src(from);
        };
        Array<uint32_t> own;
        ForEachColor([&](uint32_t reg) {
            path_.op.ir.Check(own.PushBack(path_.op.NewValue()));
            copy(own.Back(), reg);
        });
        ClampColors();
        write();
        uint32_t next = 0;
        ForEachColor([&](uint32_t reg) { copy(reg, own[next++]); });
    }

private:
    void ClampColors()
    {
        ForEachColor([&](uint32_t reg) {
            IRTarget color(reg, kAllComponents, IRDataType::F32);
            color.saturate = true;
            path_.op.Op(IROpcode::Vec4Move).Dst(color).Src(reg);
        });
    }
    template <class Visit>
    void ForEachColor(const Visit& visit)
    {
        constexpr SHADER_USAGE kColors[] = {SHADER_USAGE::Color, SHADER_USAGE::SecondaryColor,
                                            SHADER_USAGE::BackColor, SHADER_USAGE::BackSecondaryColor};
        const CShaderInOutDecl& outputs = *program_.outputs;
        const auto isColor = [&](uint8_t usage) {
            return std::ranges::find(kColors, static_cast<SHADER_USAGE>(usage)) != std::end(kColors);
        };
        for (uint32_t i = 0; i <= outputs.GetMaxNumber() && path_.op.ir; ++i)
            if (outputs.IsDeclared(i) && std::ranges::any_of(outputs.GetElementRef(i).usage, isColor))
                visit(path_.Output(i));
    }

    enum HeaderRow : uint32_t
    {
        kSelections,
        kPosition,
        kFirstDistances, // four in each row
    };
    static constexpr uint8_t kRenderTargetIndex = 0b0010;
    static constexpr uint8_t kViewportIndex = 0b0100;
    static constexpr uint8_t kPointSize = 0b1000;

    void Clear(uint32_t row)
    {
        path_.op.Op(IROpcode::Vec4Move).Dst(path_.Header(row)).Src(IRValue::Immediate(0u));
    }
    void Select(const std::optional<SOutputChannel>& output, uint8_t component, IRDataType type)
    {
        if (output)
            path_.op.Op(IROpcode::Vec4Move)
                .Dst({path_.Header(kSelections), component, type})
                .Src(IRValue(path_.Output(output->reg)).Channel(output->channel));
    }

    void WriteRenderTargetIndex(const SOutputChannel& index)
    {
        constexpr uint32_t kLast = 2047;
        const uint32_t clamped = path_.Scratch();
        const auto clamp = [&](const IRTarget& target, ILComparison comparison, const IRValue& value,
                               uint32_t bound) {
            const IRValue limit = IRValue::Immediate(bound);
            path_.op.Compare(IROpcode::Vec4CompareS32, comparison, value, limit);
            path_.op.Select(target, value, limit, 0);
        };
        clamp({clamped, kAllComponents, IRDataType::S32}, ILComparison::GreaterEqual,
              IRValue(path_.Output(index.reg)).Channel(index.channel), 0);
        clamp({path_.Header(kSelections), kRenderTargetIndex, IRDataType::S32}, ILComparison::LessEqual,
              clamped, kLast);
    }

    // What the program computed. One move takes all distances that lie in one register and go to one.
    void CopyDistances(const SVertexOutputs& outputs)
    {
        const auto& distances = outputs.distances;
        for (uint32_t i = 0; i < outputs.distanceCount;) {
            const uint32_t first = i;
            uint8_t components = 0;
            uint32_t swizzle = 0;
            do {
                components |= 1 << i % 4;
                swizzle |= distances[i].channel << 2 * (i % 4);
                ++i;
            } while (i < outputs.distanceCount && i % 4 != 0 && distances[i].reg == distances[first].reg);
            path_.op.Op(IROpcode::Vec4Move)
                .Dst({path_.Header(kFirstDistances + first / 4), components, IRDataType::F32})
                .Src({path_.Output(distances[first].reg), static_cast<uint8_t>(swizzle)});
        }
    }

    // The payload has the client's planes. Without a position none of them can clip.
    void ComputeDistances()
    {
        uint32_t clipped = path_.Scratch();
        if (const std::optional<uint32_t> vertex = FindRegister(*program_.outputs, SHADER_USAGE::ClipVertex))
            clipped = path_.Output(*vertex);
        else if (state_.transformsForPlanes)
            Transform(clipped, PayloadRow::PlanePosition);
        else if (const std::optional<uint32_t> position =
                     FindRegister(*program_.outputs, SHADER_USAGE::Position))
            clipped = path_.Output(*position);
        else
            return;

        uint32_t place = 0;
        for (uint32_t planes = state_.clipPlanes; planes != 0; planes &= planes - 1, ++place) {
            const uint32_t plane = std::countr_zero(planes);
            path_.Dot({path_.Header(kFirstDistances + plane / 4), static_cast<uint8_t>(1 << plane % 4)},
                      clipped, {PayloadRow::ClipPlanes, place});
        }
    }

    void Transform(uint32_t into, PayloadRow::Table rows)
    {
        const std::optional<uint32_t> input = FindRegister(*program_.inputs, SHADER_USAGE::Position);
        if (!input)
            return path_.op.Refuse();
        for (uint32_t i = 0; i < kChannelCount; ++i)
            path_.Dot({into, static_cast<uint8_t>(1 << i)}, path_.Input(*input), {rows, i});
    }

    Path& path_;
    const SShaderILState& program_;
    const SVertexCompileState& state_;
};

} // namespace OXA
