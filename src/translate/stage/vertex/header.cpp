// The header of the vertex: what later stages of the hardware read, whatever the program calls it.
#include "il/il_state.h"
#include "ir/program/vec4_contexts.h"
#include "shader/vertex_compile_state.h"
#include "translate/stage/vertex/translator.h"
#include "translate/vec4/translator.h"

#include <bit>

namespace OXA {
namespace {

// Numbers for context_.vertexHeader(). Distance n lies in register kFirstDistances + n / 4,
// component n % 4, so distance 5 is y of register 3.
enum HeaderRegister : uint32_t
{
    kSelections,
    kPosition,
    kFirstDistances, // four in each register
};

// Write masks for single components of kSelections; x has none and stays 0.
constexpr uint8_t kRenderTargetIndex = 0b0010;
constexpr uint8_t kViewportIndex = 0b0100;
constexpr uint8_t kPointSize = 0b1000;

} // namespace

// Clears come before the writes of single components, which would otherwise be lost. What the
// program doesn't provide therefore leaves as 0.
void CVertexShaderTranslator::WriteHeader(CIRBuilder& ir)
{
    const auto clear = [&](uint32_t part) {
        ir.Op(IROpcode::Vec4Move).Dst(context_.vertexHeader(part)).Src(IRValue::Immediate(0u));
    };
    // The registers that the thread finds hold another thread's values, so none leaves unwritten.
    clear(kSelections);
    if (position_)
        ir.Op(IROpcode::RegisterMove).Dst(context_.vertexHeader(kPosition)).Src(context_.outputs(*position_));
    else
        clear(kPosition);

    // Takes one channel of an output to one component of the selections and leaves the others
    // alone. Without such an output, the 0 from the clear remains.
    const auto select = [&](const std::optional<Channel>& output, uint8_t component, IRDataType type) {
        if (output)
            ir.Op(IROpcode::Vec4Move)
                .Dst({context_.vertexHeader(kSelections), component, type})
                .Src(IRValue(context_.outputs(output->reg)).Channel(output->channel));
    };
    select(pointSize_, kPointSize, IRDataType::F32);
    select(viewportIndex_, kViewportIndex, IRDataType::S32);
    if (renderTargetIndex_)
        WriteRenderTargetIndex(ir);

    // Without clip outputs the header has just two rows, so there are no distance registers to
    // fill.
    if (!setup.program->hasClipOutputs)
        return;
    // Both registers are cleared even if few distances follow, since the moves and dot products
    // below write single components. A distance of 0 counts as inside, so unused ones clip
    // nothing.
    clear(kFirstDistances);
    clear(kFirstDistances + 1);
    // Planes of the client take precedence: once one is enabled, the program's own distances don't
    // reach the header.
    if (state_.clipPlanes != 0)
        ComputeDistances(ir);
    else
        CopyDistances(ir);
}

// Limits the index to 0 to 2047 in two steps, each a comparison and a selection that keeps the
// value where the comparison holds. The comparisons are signed, so -3 becomes 0 and not the upper
// limit; 5000 becomes 2047.
void CVertexShaderTranslator::WriteRenderTargetIndex(CIRBuilder& ir)
{
    constexpr uint32_t kLast = 2047;
    const uint32_t clamped = context_.scratchValue();
    Vec4Operation op(*vec4_, ir);
    const auto clamp = [&](const IRTarget& target, ILComparison comparison, const IRValue& value,
                           uint32_t bound) {
        const IRValue limit = IRValue::Immediate(bound);
        op.Compare(IROpcode::Vec4CompareS32, comparison, value, limit);
        op.Select(target, value, limit, 0);
    };
    // The first result goes to all components of a scratch value: the program's output stays as it
    // is, and the second step finds the index in y, the component it writes.
    clamp({clamped, kAllComponents, IRDataType::S32}, ILComparison::GreaterEqual,
          IRValue(context_.outputs(renderTargetIndex_->reg)).Channel(renderTargetIndex_->channel), 0);
    clamp({context_.vertexHeader(kSelections), kRenderTargetIndex, IRDataType::S32}, ILComparison::LessEqual,
          clamped, kLast);
}

// What the program computed. One move takes all distances that lie in one register and go to one.
void CVertexShaderTranslator::CopyDistances(CIRBuilder& ir)
{
    // The inner loop advances i. It stops at a multiple of four, where the next header register
    // begins, or where the source register changes.
    for (uint32_t i = 0; i < distanceCount_;) {
        const uint32_t first = i;
        uint8_t components = 0;
        uint32_t swizzle = 0;
        do {
            // The swizzle has two bits for each component written. Distances in o3.x, o3.y, o4.x
            // and o4.y take two moves: mask 0b0011 with swizzle 0b00000100, then mask 0b1100 with
            // swizzle 0b01000000.
            components |= 1 << i % 4;
            swizzle |= distances_[i].channel << 2 * (i % 4);
            ++i;
        } while (i < distanceCount_ && i % 4 != 0 && distances_[i].reg == distances_[first].reg);
        ir.Op(IROpcode::Vec4Move)
            .Dst({context_.vertexHeader(kFirstDistances + first / 4), components, IRDataType::F32})
            .Src({context_.outputs(distances_[first].reg), static_cast<uint8_t>(swizzle)});
    }
}

// The payload has the client's planes, two in a register. Without a position none of them can clip.
void CVertexShaderTranslator::ComputeDistances(CIRBuilder& ir)
{
    // The position to test is, in this order, the program's clip vertex, the input position
    // transformed for the planes, or the output position. With none of them, the distances keep
    // the 0 from WriteHeader.
    uint32_t clipped = context_.scratchValue();
    if (const std::optional<uint32_t> vertex = FindOutput(SHADER_USAGE::ClipVertex)) {
        clipped = context_.outputs(*vertex);
    } else if (state_.transformsForPlanes) {
        const std::optional<uint32_t> input = FindInput(SHADER_USAGE::Position);
        if (!input)
            return ir.Refuse();
        Transform(ir, clipped, context_.planePosition, *input);
    } else if (const std::optional<uint32_t> position = FindOutput(SHADER_USAGE::Position)) {
        clipped = context_.outputs(*position);
    } else {
        return;
    }

    uint32_t place = 0;
    // Enabled planes lie packed in the payload, but each distance goes to the place of its plane's
    // number. For planes 0b101001, plane 5 is the third: it is read from the first half of
    // clipPlanes(1) and written to y of header register 3.
    for (uint32_t planes = state_.clipPlanes; planes != 0; planes &= planes - 1, ++place) {
        const uint32_t plane = std::countr_zero(planes);
        ir.Op(IROpcode::Vec4Dot4)
            .Dst({context_.vertexHeader(kFirstDistances + plane / 4), static_cast<uint8_t>(1 << plane % 4)})
            .Src(clipped)
            .Src(IRValue(context_.clipPlanes(place / 2)).Quad(place % 2 * 4));
    }
}

} // namespace OXA
