/*
 * Gives registers and scratch memory to what a thread is handed at its start and to the arrays
 * that a program indexes. The prepared payload is first measured in blocks from the pipeline's
 * description, then declared register by register in the context; a stage without constants in
 * registers skips both. The arrays of both paths go through one common walk, which asks a
 * path-specific function where each array lies. Root constants and arrays take their registers
 * from the same counter, so the order of calls decides their numbers.
 */
#include "translate/payload_registers.h"

#include "il/declarations_indexed_temp.h"
#include "il/il_state.h"
#include "ir/program/scalar_contexts.h"
#include "support/compile_input.h"

namespace OXA {
namespace {

constexpr uint32_t kBlockBytes = CCompilerInput::kBlockDwords * sizeof(uint32_t);

// Rounds up: with blocks of 32 bytes, 33 bytes take 2 blocks and 0 bytes take none. The argument
// must leave room for the sum in 32 bits.
uint32_t BlocksFor(uint32_t bytes) { return (bytes + kBlockBytes - 1) / kBlockBytes; }

// Declares the prepared registers group by group. The loops stop at the first error, which stays
// in status, so the caller reads it once at the end.
class PreparedRegisters
{
public:
    PreparedRegisters(CTranslationContext& context, bool hasHalves) : context_(context), hasHalves_(hasHalves)
    {
    }

    void DeclareConstants(uint32_t blocks)
    {
        // A block fills one whole register or two halves, so 3 blocks become 6 half registers.
        // They are consecutive, and the first number is enough to find the others.
        const uint32_t count = hasHalves_ ? 2 * blocks : blocks;
        context_.firstPreparedRegister = context_.translated.Take(count);
        for (uint32_t i = 0; i < count && Ok(status); ++i)
            Declare(PayloadKind::Prepared96, i, context_.firstPreparedRegister + i);
    }

    // A table gets its size once in a compile.
    void DeclareTable(PayloadKind kind, RegisterTable<1>& table, uint32_t blocks)
    {
        const uint32_t count = hasHalves_ ? 2 * blocks : blocks;
        // A table of no blocks stays empty, and a later lookup in it sees a count of 0.
        if (!Ok(status) || count == 0)
            return;
        Merge(status, table.Count() ? Refused() : table.Resize(count));
        for (uint32_t i = 0; i < count && Ok(status); ++i)
            Declare(kind, i, table(i));
    }

    // For items that are one register whatever its size, so there is no number to split.
    void DeclareOne(PayloadKind kind, uint32_t reg) { context_.DeclareSpecialRegister(status, {kind}, reg); }

    ErrorCode status = ErrorCode::Success;

private:
    void Declare(PayloadKind kind, uint32_t number, uint32_t reg)
    {
        context_.DeclareSpecialRegister(status, PreparedItem(kind, number, hasHalves_), reg);
    }

    CTranslationContext& context_;
    const bool hasHalves_;
};

} // namespace

// Half register 5 lies in block 2 and becomes {kind, 2, 5}. A whole register is a block itself, so
// 5 becomes {kind, 5}.
SPayloadItem PreparedItem(PayloadKind kind, uint32_t number, bool hasHalves)
{
    return hasHalves ? SPayloadItem{kind, number / 2, number} : SPayloadItem{kind, number};
}

SPreparedPayload MeasurePreparedPayload(const SShaderInputDescriptor& descriptor)
{
    // The pipeline's description is followed only after this test. A descriptor that reports
    // constants in registers must therefore have one.
    if (!descriptor.HasConstantsInRegisters())
        return {};
    const CCompilerInput& input = *descriptor.input;
    // All static samplers share a table of their own.
    const uint32_t samplerTables = input.samplers.Size() + !input.staticSamplers.Empty();
    // Root descriptors are counted in bytes first: 5 of 2 dwords each are 40 bytes, which take 2
    // blocks if a block has 32.
    return {
        .constants = input.rootConstantBlocks,
        .descriptors =
            BlocksFor(input.CountRootDescriptors() * input.rootDescriptorDwords * sizeof(uint32_t)),
        .samplerTables =
            samplerTables ? samplerTables / (CCompilerInput::kBlockDwords / input.samplerTableDwords) + 1 : 0,
        .driverConstants = BlocksFor(input.GetConstantBlock(0).size),
        .hasSampleInfo = input.hasConstantBlock[1],
        .hasUnpackSelect = input.hasConstantBlock[2],
    };
}

// The choice of halves must agree with the setup's HasHalfRegisters, because
// ResolveRegisterLocation divides payload positions by that unit to index the tables sized here.
ErrorCode DeclarePreparedRegisters(CTranslationContext& context, const SShaderInputDescriptor& descriptor,
                                   bool hasHalves)
{
    if (!descriptor.HasConstantsInRegisters())
        return ErrorCode::Success;

    const SPreparedPayload payload = MeasurePreparedPayload(descriptor);
    PreparedRegisters prepared(context, hasHalves);
    prepared.DeclareConstants(payload.constants);
    prepared.DeclareTable(PayloadKind::Prepared97, context.prepared97, payload.descriptors);
    prepared.DeclareTable(PayloadKind::Prepared98, context.prepared98, payload.samplerTables);
    prepared.DeclareTable(PayloadKind::Prepared99, context.prepared99, payload.driverConstants);
    if (payload.hasSampleInfo)
        prepared.DeclareOne(PayloadKind::SampleInfo, context.prepared12());
    if (payload.hasUnpackSelect)
        prepared.DeclareOne(PayloadKind::UnpackSelect, context.prepared18());
    return prepared.status;
}

void DeclareScalarConstants(ErrorCode& status, CScalarTranslationContext& context,
                            const CShaderFiniteDecl& constants, PayloadKind kind)
{
    // Constants go in pairs, so 2 and 3 share a register. The count is tested first, since without
    // declarations there is no largest number to rely on.
    for (uint32_t i = 0; constants.GetCount() != 0 && i <= constants.GetMaxNumber(); i += 2) {
        // One declared constant is enough to need the register. If the largest number is 4, this
        // also asks about 5, so IsDeclared must accept a number beyond the largest.
        if (!constants.IsDeclared(i) && !constants.IsDeclared(i + 1))
            continue;
        context.DeclareSpecialRegister(status, {kind, i}, context.constants(i));
        // Both numbers of the pair must lead to the same register.
        context.constants.Set(context.constants(i), i + 1);
    }
}

bool IsVec4ArrayInRegisters(const CShaderIndexedTempDecl& arrays, uint32_t number)
{
    // The last of the selections is the one for vec4 kernels, where all channels share a register.
    constexpr uint32_t kVec4Row = SShaderIndexedTempDeclType::kRows - 1;
    for (uint32_t channel = 0; channel < kChannelCount; ++channel)
        if (arrays.IsChannelMarked(number, kVec4Row, channel))
            return true;
    return false;
}

namespace {

// The body says what stands for an array of the size given.
template <class Place>
ErrorCode PlaceArrays(CTranslationContext& context, const CShaderIndexedTempDecl& arrays, const Place& place)
{
    // Has to be at least what any place function takes for an element. The 64 bits keep the
    // product and the sum from wrapping before they are compared.
    constexpr uint64_t kMostRegisters = 16; // of an element
    const uint32_t end = arrays.GetCount() ? arrays.GetMaxNumber() + 1 : 0;
    // Numbers may have gaps. An undeclared one counts as size 0 and is skipped.
    for (uint32_t number = 0; number < end; ++number) {
        const uint32_t size = arrays.IsDeclared(number) ? arrays.GetArraySize(number) : 0;
        if (size == 0)
            continue;
        // Clients may ask for any size. No thread has as much memory, but a sum that began anew would seem
        // small.
        if (context.scratch.Total() + kMostRegisters * size > UINT32_MAX)
            return Refused();
        // The function takes registers or scratch memory as it runs, so the limit is tested before
        // it. It leaves the components to the next line.
        SIndexedArray array = place(number, size);
        array.components = static_cast<uint8_t>(arrays.GetChannelMask(number));
        if (!Ok(context.arrays.SetAt(number, array)))
            return ErrorCode::OutOfMemory;
    }
    return ErrorCode::Success;
}

SIndexedArray TakeScratchArray(CTranslationContext& context, uint32_t elements, uint32_t registersPerElement)
{
    // The offset is read before the area grows. If 8 registers are taken, an array of 10 elements
    // with 4 registers each starts at 8 and leaves the area at 48.
    const SIndexedArray array = {.registers = elements,
                                 .scratchOffset = context.scratch.FirstArray() + context.scratch.arrays};
    context.scratch.arrays += elements * registersPerElement;
    return array;
}

} // namespace

ErrorCode AssignVec4ArrayRegisters(CTranslationContext& context, const CShaderIndexedTempDecl& arrays)
{
    // In vec4 code an element is one register, so the size of an array is also its number of
    // registers.
    return PlaceArrays(context, arrays, [&](uint32_t number, uint32_t size) -> SIndexedArray {
        if (!IsVec4ArrayInRegisters(arrays, number))
            return TakeScratchArray(context, size, 1);
        return {.firstRegister = context.translated.Take(size), .registers = size, .isInRegisters = true};
    });
}

ErrorCode PlaceScalarArrays(CScalarTranslationContext& context, const SShaderILState& program,
                            uint32_t inputsOfAll)
{
    // Registers of one element: with four channels, two halves and one register per value it is 8.
    const uint32_t element = kChannelCount * context.halves * context.registersPerValue;
    // The size of the area is written through the reference, and stays as it was when there is
    // nothing to place.
    const auto place = [&](uint32_t registers, uint32_t first, uint32_t& area) -> SIndexedArray {
        if (registers == 0)
            return {};
        area = registers * element;
        return {.registers = registers, .scratchOffset = first, .components = kAllComponents};
    };
    const auto count = [](const auto& declared, bool isIndexed) {
        return isIndexed ? declared.GetMaxNumber() + 1 : 0;
    };
    // kNoInputArray rules out an input array whatever the program does. Otherwise a value other
    // than 0 is the size itself, and 0 takes the size from the largest declared input.
    const bool indexesInputs =
        inputsOfAll != kNoInputArray && (program.inputs->HasIndexing() || program.use.indexesInputs);
    context.indexedInputs =
        place(indexesInputs && inputsOfAll ? inputsOfAll : count(*program.inputs, indexesInputs),
              context.scratch.FirstInput(), context.scratch.indexedInputs);
    // The start of the outputs is asked for after the size of the input area has been set, so keep
    // this order.
    context.indexedOutputs = place(count(*program.outputs, program.outputs->HasIndexing()),
                                   context.scratch.FirstOutput(), context.scratch.indexedOutputs);
    const CShaderIndexedTempDecl& arrays = *program.indexedTemporaries;
    // The row of selections for this width: 2 with two halves, otherwise 0 or 1 for one or two
    // registers per value.
    const uint32_t width = context.halves == 2 ? 2 : context.registersPerValue - 1; // 8, 16 or 32 channels
    return PlaceArrays(context, arrays, [&](uint32_t number, uint32_t size) {
        uint8_t inRegisters = 0;
        for (uint32_t channel = 0; channel < kChannelCount; ++channel)
            inRegisters |= arrays.IsChannelMarked(number, width, channel) << channel;
        // An array may be split by channel. With channels 1111 and 0011 in registers, the upper
        // two lie in scratch memory. Either place is taken for whole elements, even if some
        // channels there stay unused.
        const bool isInMemory = (static_cast<uint32_t>(arrays.GetChannelMask(number)) & ~inRegisters) != 0;
        SIndexedArray array =
            isInMemory ? TakeScratchArray(context, size, element) : SIndexedArray{.registers = size};
        array.registerComponents = inRegisters;
        if (inRegisters != 0)
            array.firstRegister = context.translated.Take(size * element);
        return array;
    });
}

} // namespace OXA
