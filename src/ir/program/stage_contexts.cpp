// How many registers the tables of the stages hold, and how the contexts come into being.
#include "ir/program/scalar_contexts.h"
#include "ir/program/vec4_contexts.h"

namespace OXA {
namespace {

// A kernel may hold each vertex apart, so that every one has its inputs in registers of its own.
SRegisterCounts WithInputsOfAll(SRegisterCounts counts, uint32_t vertices)
{
    // The parameter is a copy, so the caller's counts still describe one vertex. With 5 inputs and
    // 3 vertices the copy asks for 15.
    counts.inputs *= vertices;
    return counts;
}

// Registers for the input handles of a geometry kernel; none unless it pulls its inputs.
uint32_t GeometryHandleRegisters(const SGeometryContextSetup& setup)
{
    if (!setup.pullsInputs)
        return 0;
    // Four vertices share a register here, rounded up: 6 vertices give (6 + 3) / 4 = 2.
    if (setup.dispatch == GeometryDispatch::TwoPrimitives)
        return (setup.vertices + 3) / 4;
    // Otherwise eight vertices share one, and OnePrimitive takes twice as many: 6 vertices give (6
    // + 7) / 8 = 1, so 2 for OnePrimitive and 1 for the rest.
    const uint32_t registers = (setup.vertices + 7) / 8;
    return setup.dispatch == GeometryDispatch::OnePrimitive ? 2 * registers : registers;
}

} // namespace

ErrorCode CVec4TranslationContext::Initialize()
{
    ErrorCode status = CTranslationContext::Initialize();
    Merge(status, temporaries.Resize(counts.temporaries));
    Merge(status, inputs.Resize(counts.inputs));
    Merge(status, outputs.Resize(counts.outputs));
    Merge(status, sourceTemporaries.Resize(kOperands, 8u));
    // Messages take headers as a whole, also where registers count in halves.
    if (registersPerValue > 1)
        threadHeader.Set(translated.Take(registersPerValue));
    return status;
}

// Creation takes two steps because sizing the tables can run out of memory, which Initialize can
// return as a status and a constructor can't.
RefPtr<CVec4VertexTranslationContext> CVec4VertexTranslationContext::Create(const SRegisterCounts& counts)
{
    return Initialized(MakeRef<CVec4VertexTranslationContext>(counts));
}

// The base gets the inputs of all vertices, while setup.counts goes on counting those of one.
CVec4GeometryTranslationContext::CVec4GeometryTranslationContext(const SGeometryContextSetup& setup)
    : CVec4TranslationContext(WithInputsOfAll(setup.counts, setup.vertices), setup.registersPerValue),
      setup(setup)
{
    inputHandleCount = GeometryHandleRegisters(setup);
}

ErrorCode CVec4GeometryTranslationContext::Initialize()
{
    const ErrorCode status = CVec4TranslationContext::Initialize();
    // A table would number just one register when first asked. Taking registersPerValue at once
    // gives each header a whole run, and the table then answers with its first register.
    for (NamedRegisters<>* const header : {&writeHeader, &readHeader, &counterHeader})
        header->Set(translated.Take(registersPerValue));
    return status;
}

RefPtr<CVec4GeometryTranslationContext>
CVec4GeometryTranslationContext::Create(const SGeometryContextSetup& setup)
{
    return Initialized(MakeRef<CVec4GeometryTranslationContext>(setup));
}

ErrorCode CVec4PatchTranslationContext::Initialize()
{
    ErrorCode status = CVec4TranslationContext::Initialize();
    Merge(status, patchConstants.Resize(patchConstantCount));
    return status;
}

RefPtr<CVec4DomainTranslationContext> CVec4DomainTranslationContext::Create(const SRegisterCounts& counts,
                                                                            uint32_t patchConstants)
{
    return Initialized(MakeRef<CVec4DomainTranslationContext>(counts, patchConstants));
}

RefPtr<CVec4HullTranslationContext> CVec4HullTranslationContext::Create(const SRegisterCounts& counts)
{
    return Initialized(MakeRef<CVec4HullTranslationContext>(counts));
}

// Two halves are the limit because tables such as predicate and flags have a fixed extent of 2
// there; a third half would lie outside and answer register 0.
CScalarTranslationContext::CScalarTranslationContext(const SRegisterCounts& counts, uint32_t halves,
                                                     uint32_t registersPerValue)
    : CTranslationContext(counts, registersPerValue), halves(std::min(halves, 2u))
{
}

// The extents must keep the order register, channel, half, part, since RegisterOf computes with
// it. With two halves and one part a row has 8 entries: (3, 1, 0, 0) is entry 26 in the row from
// 24, and RegisterOf adds (1 * 2 + 0) * 1 = 2 to the first. Numbers are taken when a row is first
// asked for, not here.
ErrorCode CScalarTranslationContext::Initialize()
{
    ErrorCode status = CTranslationContext::Initialize();
    Merge(status, temporaries.Resize(counts.temporaries, 4u, halves, registersPerValue));
    Merge(status, inputs.Resize(counts.inputs, 4u, halves, registersPerValue));
    // A count of 0 leaves the table empty, and every lookup in it answers register 0.
    Merge(status, outputs.Resize(counts.outputs, 4u, halves, registersPerValue));
    Merge(status, sourceChannels.Resize(kOperands, 4u, halves, registersPerValue));
    // 4 + 9 = 13 rows: results are 0 to 3, and the signed copy of source 2 comes at row 4 + 2 = 6.
    Merge(status, resultChannels.Resize(kResults + kOperands, 4u, halves, registersPerValue));
    Merge(status, scratchChannels.Resize(kScratchValues, 4u, halves, registersPerValue));
    return status;
}

RefPtr<CPixelTranslationContext> CPixelTranslationContext::Create(const SRegisterCounts& counts,
                                                                  uint32_t halves, uint32_t registersPerValue)
{
    return Initialized(MakeRef<CPixelTranslationContext>(counts, halves, registersPerValue));
}

ErrorCode CPixelTranslationContext::Initialize()
{
    ErrorCode status = CScalarTranslationContext::Initialize();
    // One entry for each channel, without halves or parts. These are numbered one by one, so
    // channels of an input needn't lie side by side as they do in inputs.
    Merge(status, inputChannels.Resize(counts.inputs, 4u));
    return status;
}

// A buffer has the same index in both arrays, so they must have the same size. If the registers
// fail, the offsets aren't touched.
ErrorCode SBufferAddresses::Resize(uint32_t count)
{
    const ErrorCode status = registers.Resize(count);
    return Ok(status) ? offsets.Resize(count) : status;
}

// setup.halves keeps the number that was asked for; the tables are sized by the member halves,
// which the base has limited.
CComputeTranslationContext::CComputeTranslationContext(const SComputeContextSetup& setup)
    : CScalarTranslationContext(setup.counts, setup.halves, setup.registersPerValue), setup(setup)
{
}

RefPtr<CComputeTranslationContext> CComputeTranslationContext::Create(const SComputeContextSetup& setup)
{
    return Initialized(MakeRef<CComputeTranslationContext>(setup));
}

ErrorCode CComputeTranslationContext::Initialize()
{
    ErrorCode status = CScalarTranslationContext::Initialize();
    Merge(status, sharedVariables.Resize(setup.sharedVariables));
    Merge(status, resources.Resize(setup.resources));
    Merge(status, unorderedAccessViews.Resize(setup.unorderedAccessViews));
    Merge(status, constantBuffers.Resize(setup.constantBuffers));
    return status;
}

// Until the payload names a dispatch register, dispatchPlace_ is kUnassignedRegister, so the base
// alone decides about registers that have a number.
bool CComputeTranslationContext::IsReservedRegister(uint32_t reg) const
{
    return reg == dispatchPlace_ || CScalarTranslationContext::IsReservedRegister(reg);
}

void CComputeTranslationContext::SetReservedRegisters(PayloadKind kind, uint32_t reg)
{
    if (kind == PayloadKind::ComputeDispatch)
        dispatchPlace_ = reg;
    // The base hears of every kind, ComputeDispatch too; returning early above would hide that one
    // from it.
    CScalarTranslationContext::SetReservedRegisters(kind, reg);
}

// Either count may be 0, as both are for vertex shaders; that table then stays empty.
ErrorCode CScalarStageTranslationContext::Initialize()
{
    ErrorCode status = CScalarTranslationContext::Initialize();
    Merge(status, inputHandles.Resize(inputHandleCount));
    Merge(status, patchConstants.Resize(patchConstantCount));
    return status;
}

RefPtr<CScalarVertexTranslationContext> CScalarVertexTranslationContext::Create(const SRegisterCounts& counts)
{
    return Initialized(MakeRef<CScalarVertexTranslationContext>(counts));
}

RefPtr<CScalarGeometryTranslationContext>
CScalarGeometryTranslationContext::Create(const SRegisterCounts& counts, uint32_t vertices,
                                          uint32_t inputHandles)
{
    // Only the inputs are multiplied by the vertices. The caller works out inputHandles itself,
    // whereas the vec4 context derives its count from the setup.
    return Initialized(
        MakeRef<CScalarGeometryTranslationContext>(WithInputsOfAll(counts, vertices), inputHandles));
}

RefPtr<CScalarDomainTranslationContext> CScalarDomainTranslationContext::Create(const SRegisterCounts& counts,
                                                                                uint32_t patchConstants)
{
    // The 0 fills the place of the input handles, which come first in the constructor. Without it
    // the patch constants would size the wrong table.
    return Initialized(MakeRef<CScalarDomainTranslationContext>(counts, 0u, patchConstants));
}

RefPtr<CScalarHullTranslationContext> CScalarHullTranslationContext::Create(const SRegisterCounts& counts,
                                                                            uint32_t inputHandles)
{
    // The patch constants keep their default of 0, and counts.inputs is used as given, not
    // multiplied as for geometry.
    return Initialized(MakeRef<CScalarHullTranslationContext>(counts, inputHandles));
}

} // namespace OXA
