#include "ir/program/translation_context.h"

#include "ir/program/compile_host.h"

#include <initializer_list>

namespace OXA {
namespace {

constexpr uint32_t kOutsideBlocks = 0xFFFFFFFD;

constexpr bool IsAny(PayloadKind kind, std::initializer_list<PayloadKind> kinds)
{
    return std::ranges::find(kinds, kind) != kinds.end();
}

// Other kinds hold one value for the whole thread.
constexpr bool DiffersByObject(PayloadKind kind)
{
    using enum PayloadKind;
    return (kind >= PerspectivePixel && kind <= SampleCoverage) ||
           IsAny(kind, {VertexInput, ScalarVertexInput, GeometryPrimitiveId, GeometryInput,
                        ScalarGeometryPrimitiveId, ScalarGeometryInputHandle, ScalarGeometryInput,
                        ScalarDomainControlPoint, HullConstants, ScalarHullInput, ComputeLocalIndex,
                        ComputeLocalId});
}

// The half of a wide dispatch whose values a register holds.
constexpr uint32_t HalfOf(const SPayloadItem& item)
{
    using enum PayloadKind;
    if (item.kind == ComputeLocalId)
        return item.second;
    const bool isOfPixels = item.kind >= PerspectivePixel && item.kind <= SampleCoverage;
    return isOfPixels || item.kind == ComputeLocalIndex ? item.index : 0;
}

IRDataType TypeOf(PayloadKind kind)
{
    using enum PayloadKind;
    if (IsAny(kind, {SourceDepth, SourceW, SampleCoverage}))
        return IRDataType::F32;
    return kind == PositionOffset ? IRDataType::U8 : IRDataType::None;
}

struct ConstantKinds
{
    SHADER_TYPE stage;
    PayloadKind vec4;
    PayloadKind scalar; // one register holds two constants, and is declared for the first
};

constexpr ConstantKinds kConstantKinds[] = {
    {SHADER_TYPE::Vertex, PayloadKind::VertexConstants, PayloadKind::ScalarVertexConstants},
    {SHADER_TYPE::Geometry, PayloadKind::GeometryConstants, PayloadKind::ScalarGeometryConstants},
    {SHADER_TYPE::Pixel, PayloadKind::None, PayloadKind::PixelConstants},
    {SHADER_TYPE::Hull, PayloadKind::HullConstants, PayloadKind::ScalarHullConstants},
    {SHADER_TYPE::Domain, PayloadKind::DomainConstants, PayloadKind::ScalarDomainConstants},
    {SHADER_TYPE::Compute, PayloadKind::None, PayloadKind::ComputeConstants},
};

CIRPayloadDeclaration& Declared(CIRInstruction& ir) { return As<CIRPayloadDeclaration>(ir); }

} // namespace

PayloadKind ConstantKindOf(SHADER_TYPE stage, bool isVec4)
{
    for (const ConstantKinds& row : kConstantKinds)
        if (stage == row.stage)
            return isVec4 ? row.vec4 : row.scalar;
    return PayloadKind::None;
}

CTranslationContext::CTranslationContext(const SRegisterCounts& counts, uint32_t registersPerValue)
    : counts(counts), registersPerValue(std::min(registersPerValue, 2u))
{
}

ErrorCode CTranslationContext::Initialize() { return arrays.Resize(counts.arrays); }

CIRPayloadDeclaration* CTranslationContext::DeclareSpecialRegister(ErrorCode& status,
                                                                   const SPayloadItem& item, uint32_t reg,
                                                                   uint32_t span)
{
    if (!Ok(status))
        return nullptr;
    RefPtr<CIRInstruction> created =
        CreateInstruction(*home_, IROpcode::DeclarePayloadRegister, 0, {.registers = span});
    if (!created) {
        status = ErrorCode::OutOfMemory;
        return nullptr;
    }
    CIRPayloadDeclaration& declaration = Declared(*created);
    declaration.payloadKind = item.kind;
    declaration.index = item.index;
    declaration.argument = item.second;
    declaration.Destination(0).reg = reg;
    declaration.Destination(0).type = TypeOf(item.kind);
    declaration.uniformity = kVarying;
    declaration.sourceIndex = kOutsideBlocks;
    if (!DiffersByObject(item.kind)) {
        declaration.noMask = true;
        declaration.widthPlan = WidthPlan::Keep;
    }
    // Functions get copies of it, which run for the same channels.
    declaration.channelGroup = HalfOf(item) == 1 ? 2 : 0;
    declarations_->Append(std::move(created));
    return &declaration;
}

ErrorCode CTranslationContext::LayoutPayload(CRegisterClasses* classes)
{
    registers.base = 0;
    allocated = 0;
    places_.Clear();
    // A program without a driver has no payload.
    return host ? host->LayoutPayloadRegisters(*this, classes) : PlaceDeclarations(classes);
}

uint32_t CTranslationContext::ReserveRegisters(uint32_t count)
{
    const uint32_t first = registers.base;
    registers.base += count;
    allocated += count;
    return first;
}

ErrorCode CTranslationContext::PlaceDeclarations(CRegisterClasses* classes)
{
    for (CIRInstruction& ir : *declarations_) {
        const CIRPayloadDeclaration& declaration = Declared(ir);
        const SPayloadItem item{declaration.payloadKind, declaration.index, declaration.argument};
        if (const uint32_t* place = places_.Find(item.Key())) {
            SetReservedRegisters(item.kind, *place);
            if (classes)
                classes->SetNumber(declaration.Destination(0).reg, *place);
        } else if (item.kind != PayloadKind::Undefined) {
            return Refused();
        }
    }
    return ErrorCode::Success;
}

void CTranslationContext::RemapDeclaredRegisters(const CRegisterClasses& classes)
{
    for (CIRInstruction& ir : *declarations_)
        ir.Destination(0).reg = classes.NumberOf(ir.Destination(0).reg);
}

void CTranslationContext::SetReservedRegisters(PayloadKind kind, uint32_t reg)
{
    if (kind == PayloadKind::ThreadHeader)
        headerPlace = scratchHeader = reg;
}

} // namespace OXA
