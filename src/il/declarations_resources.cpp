// Declarations of resources, samplers and constant buffers.
#include "declarations.h"

#include "il/declarations_elements.h"
#include "il/declarations_factory.h"
#include "support/status.h"

#include <utility>

namespace OXA {

// These members serve resources, samplers and constant buffers alike; Record only has to offer the
// two bounds and the space. The bounds are stored as they come, without a check that the lower one
// is the smaller.
template <class Record>
void CShaderBoundDecl<Record>::SetBounds(uint32_t number, uint32_t lower, uint32_t upper)
{
    // The name has to be looked up through this-> because it comes from a base that depends on
    // Record; unqualified, it wouldn't be found when the template is parsed.
    if (Record* record = this->ElementToWrite(number)) {
        record->lowerBound = lower;
        record->upperBound = upper;
    }
}

template <class Record>
void CShaderBoundDecl<Record>::SetSpace(uint32_t number, uint32_t space)
{
    // The space is independent of the bounds, so the two setters can be called in either order.
    if (Record* record = this->ElementToWrite(number))
        record->space = space;
}

template <class Record>
uint32_t CShaderBoundDecl<Record>::GetLBound(uint32_t number) const
{
    // The getters read through Element and the setters write through ElementToWrite, whose result
    // is tested for null before use. That split runs through all the declarations here.
    return this->Element(number).lowerBound;
}

template <class Record>
uint32_t CShaderBoundDecl<Record>::GetUBound(uint32_t number) const
{
    return this->Element(number).upperBound;
}

template <class Record>
uint32_t CShaderBoundDecl<Record>::GetSpace(uint32_t number) const
{
    return this->Element(number).space;
}

// Resources

CShaderResourceDecl::CShaderResourceDecl(uint32_t maxRegisters) : CShaderBoundDecl(false, maxRegisters) {}
CShaderResourceDecl::~CShaderResourceDecl() = default;

ErrorCode CShaderResourceDecl::Create(uint32_t maxRegisters, CShaderResourceDecl*& declaration)
{
    return Finish(declaration = new CShaderResourceDecl(maxRegisters));
}

void CShaderResourceDecl::Delete(CShaderResourceDecl*& declaration)
{
    // Clears the caller's pointer along with the object, so that deleting twice through the same
    // pointer is harmless.
    delete std::exchange(declaration, nullptr);
}

void CShaderResourceDecl::SetResourceType(uint32_t number, SHADER_RESOURCE_TYPE type)
{
    // When no record can be had for the number, the value is dropped without a report. The other
    // setters do the same, so a caller that needs to know has to read the value back.
    if (SShaderResourceDeclType* resource = ElementToWrite(number))
        resource->resourceType = type;
}

void CShaderResourceDecl::SetSurfaceFormat(uint32_t number, SURFACE_FORMAT format)
{
    if (SShaderResourceDeclType* resource = ElementToWrite(number))
        resource->surfaceFormat = format;
}

void CShaderResourceDecl::SetUAVAccessMode(uint32_t number, SHADER_UAV_ACCESS_MODE mode)
{
    if (SShaderResourceDeclType* resource = ElementToWrite(number))
        resource->accessMode = mode;
}

void CShaderResourceDecl::SetReturnType(uint32_t number, SHADER_RESOURCE_RETURN_TYPE type)
{
    if (SShaderResourceDeclType* resource = ElementToWrite(number))
        resource->returnType = type;
}

void CShaderResourceDecl::SetAccessCoherency(uint32_t number, bool coherent)
{
    if (SShaderResourceDeclType* resource = ElementToWrite(number))
        resource->coherent = coherent;
}

void CShaderResourceDecl::SetRasterizerOrdered(uint32_t number, bool ordered)
{
    if (SShaderResourceDeclType* resource = ElementToWrite(number))
        resource->rasterizerOrdered = ordered;
}

// A count makes the size fixed, so it also takes back an earlier SetTGSMVariable. Of these two
// calls, the last one decides what IsTGSMVariable returns.
void CShaderResourceDecl::SetByteOrStructCount(uint32_t number, uint32_t count)
{
    if (SShaderResourceDeclType* resource = ElementToWrite(number)) {
        resource->byteOrStructCount = count;
        resource->variableSize = false;
    }
}

void CShaderResourceDecl::SetTGSMVariable(uint32_t number)
{
    // Only the flag changes. After a count of 64 and then this call, GetByteOrStructCount still
    // returns 64, so IsTGSMVariable has to be asked before the count is relied on.
    if (SShaderResourceDeclType* resource = ElementToWrite(number))
        resource->variableSize = true;
}

void CShaderResourceDecl::SetStride(uint32_t number, uint32_t bytes)
{
    // Stride, offset and alignment are kept just as given: they aren't checked against one another
    // or against the count, and setting one leaves the others alone.
    if (SShaderResourceDeclType* resource = ElementToWrite(number))
        resource->stride = bytes;
}

void CShaderResourceDecl::SetOffset(uint32_t number, uint32_t offset)
{
    if (SShaderResourceDeclType* resource = ElementToWrite(number))
        resource->offset = offset;
}

void CShaderResourceDecl::SetAlignment(uint32_t number, uint32_t alignment)
{
    if (SShaderResourceDeclType* resource = ElementToWrite(number))
        resource->alignment = alignment;
}

SHADER_RESOURCE_TYPE CShaderResourceDecl::GetResourceType(uint32_t number) const
{
    return Element(number).resourceType;
}

SURFACE_FORMAT CShaderResourceDecl::GetSurfaceFormat(uint32_t number) const
{
    return Element(number).surfaceFormat;
}

SHADER_RESOURCE_RETURN_TYPE CShaderResourceDecl::GetReturnType(uint32_t number) const
{
    // A number past the end of the declaration is answered with Float instead of the content of a
    // record.
    return number < GetResourceDeclSize() ? Element(number).returnType : SHADER_RESOURCE_RETURN_TYPE::Float;
}

bool CShaderResourceDecl::GetAccessCoherency(uint32_t number) const { return Element(number).coherent; }

bool CShaderResourceDecl::GetRasterizerOrdered(uint32_t number) const
{
    return Element(number).rasterizerOrdered;
}

uint32_t CShaderResourceDecl::GetByteOrStructCount(uint32_t number) const
{
    return Element(number).byteOrStructCount;
}

bool CShaderResourceDecl::IsTGSMVariable(uint32_t number) const { return Element(number).variableSize; }

// True for a register within the declaration whose size isn't marked as variable, even if no count
// was ever set for it. It says nothing about the resource type, which the caller has to check.
bool CShaderResourceDecl::IsTGSMFixed(uint32_t number) const
{
    // The bound matters because the second test is a negation: past the end, a record without the
    // flag would otherwise pass for one of fixed size. With a size of 3, number 3 gives false here
    // whatever IsTGSMVariable returns.
    return number < GetResourceDeclSize() && !IsTGSMVariable(number);
}

uint32_t CShaderResourceDecl::GetResourceStride(uint32_t number) const { return Element(number).stride; }
uint32_t CShaderResourceDecl::GetOffset(uint32_t number) const { return Element(number).offset; }
uint32_t CShaderResourceDecl::GetAlignment(uint32_t number) const { return Element(number).alignment; }

// Hands out a copy of the whole record, so a caller can keep it while the declaration goes on
// changing.
SShaderResourceDeclType CShaderResourceDecl::GetResourceDeclElement(uint32_t number) const
{
    return Element(number);
}

// GetReturnType and IsTGSMFixed take this as their limit: valid numbers run from 0 to one less.
uint32_t CShaderResourceDecl::GetResourceDeclSize() const { return ElementCount(); }
bool CShaderResourceDecl::IsValid() const { return HasElements(); }

// Samplers

CShaderSamplerDecl::CShaderSamplerDecl(uint32_t maxRegisters) : CShaderBoundDecl(false, maxRegisters) {}
CShaderSamplerDecl::~CShaderSamplerDecl() = default;

ErrorCode CShaderSamplerDecl::Create(uint32_t maxRegisters, CShaderSamplerDecl*& declaration)
{
    return Finish(declaration = new CShaderSamplerDecl(maxRegisters));
}

void CShaderSamplerDecl::Delete(CShaderSamplerDecl*& declaration)
{
    delete std::exchange(declaration, nullptr);
}

// The call names the base class because an unqualified one would find this method again and
// recurse without end.
void CShaderSamplerDecl::Compress() { CShaderFiniteDecl::Compress(); }

void CShaderSamplerDecl::SetSamplerType(uint32_t number, SHADER_SAMPLER_TYPE type)
{
    // Changes the type alone; the bounds and the space of a sampler are set through the members of
    // CShaderBoundDecl.
    if (SShaderSamplerDeclType* sampler = ElementToWrite(number))
        sampler->type = type;
}

SHADER_SAMPLER_TYPE CShaderSamplerDecl::GetSamplerType(uint32_t number) const { return Element(number).type; }

// Constant buffers

CShaderConstantBufferDecl::CShaderConstantBufferDecl(uint32_t maxRegisters)
    : CShaderBoundDecl(false, maxRegisters)
{
}

// Defined here, like the factory functions, so that creation and deletion of the object stand in
// one place.
CShaderConstantBufferDecl::~CShaderConstantBufferDecl() = default;

ErrorCode CShaderConstantBufferDecl::Create(uint32_t maxRegisters, CShaderConstantBufferDecl*& declaration)
{
    return Finish(declaration = new CShaderConstantBufferDecl(maxRegisters));
}

void CShaderConstantBufferDecl::Delete(CShaderConstantBufferDecl*& declaration)
{
    delete std::exchange(declaration, nullptr);
}

// Stores the size without converting or rounding it, so GetSize returns it in the unit that the
// caller used.
void CShaderConstantBufferDecl::SetSize(uint32_t number, uint32_t size)
{
    if (SShaderConstantBufferDeclType* buffer = ElementToWrite(number))
        buffer->size = size;
}

uint32_t CShaderConstantBufferDecl::GetSize(uint32_t number) const { return Element(number).size; }

// Returns the record by value, as its counterpart for resources does; changing the result doesn't
// change the declaration.
SShaderConstantBufferDeclType CShaderConstantBufferDecl::GetResourceDeclElement(uint32_t number) const
{
    return Element(number);
}

uint32_t CShaderConstantBufferDecl::GetResourceDeclSize() const { return ElementCount(); }
bool CShaderConstantBufferDecl::IsValid() const { return HasElements(); }

} // namespace OXA
