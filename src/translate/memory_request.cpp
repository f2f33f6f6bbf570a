/*
 * Chooses the message opcode for a read or write of memory and gathers what the message says
 * beside its operands. The choice is a table lookup by the kind of memory and the way it is
 * addressed, with separate columns for scalar and vec4 code. A combination without a row or with
 * an empty column gives IROpcode::None, so callers must test the opcode before they use it. The
 * functions keep no state and can be called in any order.
 */
#include "translate/memory_request.h"

#include "il_instruction.h"
#include "translate/translator.h"

#include <span>

namespace OXA {
namespace {

using enum IROpcode;
using enum SurfaceAddress;

// The opcodes of one row for one path. A direction that is left out stays None, so a single name
// in braces means memory that can be read but not written.
struct Messages
{
    IROpcode read = None, write = None;
};
struct MemoryMessages
{
    ILRegister kind;
    SurfaceAddress address;
    // A row with one pair, like those of shared memory and multisampled surfaces, offers nothing
    // to vec4 code.
    Messages scalar, vec4 = {};
};
// clang-format off
constexpr MemoryMessages kMessages[] = {
    {ILRegister::Resource, Raw,        {SurfaceReadResource}, {Vec4SurfaceReadResource}},
    {ILRegister::Resource, Structured, {SurfaceReadResourceStructured}, {Vec4SurfaceReadResourceStructured}},
    {ILRegister::ConstantBuffer, Raw,  {SurfaceReadRaw}, {Vec4SurfaceReadRaw}},
    {ILRegister::SharedMemory, Shared, {SurfaceReadShared, SurfaceWriteShared}},
    {ILRegister::SharedMemory, SharedStrided, {SurfaceReadSharedStrided, SurfaceWriteSharedStrided}},
    {ILRegister::UAV, Raw,             {SurfaceReadRaw, SurfaceWriteRaw}, {Vec4SurfaceReadRaw, Vec4SurfaceWriteRaw}},
    {ILRegister::UAV, Structured,      {SurfaceReadStructured, SurfaceWriteStructured}, {Vec4SurfaceReadStructured, Vec4SurfaceWriteStructured}},
    {ILRegister::Resource, Address64,  {SurfaceReadResourceAddress64}, {Vec4SurfaceReadResourceAddress64}},
    {ILRegister::ConstantBuffer, Address64, {SurfaceReadRawAddress64}, {Vec4SurfaceReadRawAddress64}},
    {ILRegister::UAV, Address64,       {SurfaceReadRawAddress64, SurfaceWriteRawAddress64}, {Vec4SurfaceReadRawAddress64, Vec4SurfaceWriteRawAddress64}},
    {ILRegister::UAV, Typed1D,         {SurfaceReadTyped1D, SurfaceWriteTyped1D}, {Vec4SurfaceReadTyped1D, Vec4SurfaceWriteTyped1D}},
    {ILRegister::UAV, Typed2D,         {SurfaceReadTyped2D, SurfaceWriteTyped2D}, {Vec4SurfaceReadTyped2D, Vec4SurfaceWriteTyped2D}},
    {ILRegister::UAV, Typed3D,         {SurfaceReadTyped3D, SurfaceWriteTyped3D}, {Vec4SurfaceReadTyped3D, Vec4SurfaceWriteTyped3D}},
    {ILRegister::UAV, Typed1DExtra,    {None, SurfaceWriteTyped1DExtra}},
    {ILRegister::UAV, Typed2DExtra,    {None, SurfaceWriteTyped2DExtra}},
    {ILRegister::UAV, Typed3DExtra,    {None, SurfaceWriteTyped3DExtra}},
    {ILRegister::UAV, Multisample2D,   {SurfaceReadTypedMultisample2D, SurfaceWriteTypedMultisample2D}},
    {ILRegister::UAV, Multisample2DArray, {SurfaceReadTypedMultisample2DArray, SurfaceWriteTypedMultisample2DArray}},
};
// FamA's vertices read buffers and nothing else.
constexpr MemoryMessages kVec4MessagesOfFamA[] = {
    {ILRegister::Resource, Raw,        {}, {Vec4BufferReadRaw}},
    {ILRegister::Resource, Structured, {}, {Vec4BufferReadStructured}},
};
// clang-format on

Messages MessagesAt(const STranslationSetup& setup, const MemoryOperand& memory, SurfaceAddress address)
{
    // The small table replaces the general one and does not add to it. A vec4 stage of FamA that
    // asks for a UAV or a constant buffer gets None, although kMessages has vec4 opcodes for both.
    const bool isLimited = setup.isVec4 && setup.generation == Generation::FamA;
    // The span gives the two arrays, which differ in length, a common type. The first row that
    // fits decides, so a second one with the same kind and address would not be reached.
    for (const MemoryMessages& row :
         isLimited ? std::span<const MemoryMessages>(kVec4MessagesOfFamA) : kMessages)
        if (row.kind == memory.kind && row.address == address)
            return setup.isVec4 ? row.vec4 : row.scalar;
    return {};
}

} // namespace

// Normalized values count as floats, since that is what a program gets when it reads them.
IRDataType DataOf(SHADER_RESOURCE_RETURN_TYPE data)
{
    switch (data) {
    case SHADER_RESOURCE_RETURN_TYPE::Float:
    case SHADER_RESOURCE_RETURN_TYPE::UnsignedNormalized:
    case SHADER_RESOURCE_RETURN_TYPE::SignedNormalized:
        return IRDataType::F32;
    case SHADER_RESOURCE_RETURN_TYPE::SignedInteger:
        return IRDataType::S32;
    // Unsigned integers end here, as does any type without a case, such as the None that a
    // MemoryOperand starts with.
    default:
        return IRDataType::U32;
    }
}

// For a UAV at Typed2DExtra this is None, because that row has just a write.
IROpcode ReadMessageAt(const STranslationSetup& setup, const MemoryOperand& memory, SurfaceAddress address)
{
    return MessagesAt(setup, memory, address).read;
}
// For resources and constant buffers this is None on both paths, since their rows name no write.
IROpcode WriteMessageAt(const STranslationSetup& setup, const MemoryOperand& memory, SurfaceAddress address)
{
    return MessagesAt(setup, memory, address).write;
}

SurfacePath PathOf(const STranslationSetup& setup)
{
    return setup.isVec4 ? SurfacePath::Vec4 : SurfacePath::Scalar;
}

SurfaceAccess DescribeAccess(const STranslationSetup& setup, const CShaderInstruction& il,
                             const MemoryOperand& memory, const MemoryRequest& request)
{
    // Components, stride and offset depend on the operation and come from the request; the place
    // and the data type come from the operand. Designated initializers must stay in the order in
    // which SurfaceAccess declares its members.
    return {.resource = memory.kind,
            .number = memory.number,
            .slot = memory.slot,
            .components = request.components,
            .data = DataOf(memory.data),
            .hasIndex = memory.index.has_value(),
            .stage = setup.stage,
            .asksHeader = memory.HasAddress(),
            .isChecked = il.GetHeader().scope == ILScope::Ordered,
            .stride = request.stride,
            .offset = request.offset};
}

} // namespace OXA
