// Declarations of inputs and outputs.
#include "declarations.h"

#include "il/declarations_elements.h"
#include "il/declarations_factory.h"
#include "il/declarations_in_out.h"
#include "support/status.h"

#include <algorithm>
#include <bit>
#include <iterator>
#include <utility>

namespace OXA {

namespace {

bool IsChannel(SHADER_CHANNEL channel) { return static_cast<uint32_t>(channel) < kChannelCount; }

// A channel outside the range reads as 0, so the getters for usage and usage index need no check
// of their own.
uint8_t At(const uint8_t (&values)[kChannelCount], SHADER_CHANNEL channel)
{
    return IsChannel(channel) ? values[static_cast<uint32_t>(channel)] : 0;
}

// Masks accumulate, except that None clears what was gathered. Adding 0b0010 to 0b0001 gives
// 0b0011; passing None then leaves nothing. A null record is passed over, so callers can hand in
// the result of ElementToWrite unchecked.
template <class Record>
void AddToMask(Record* record, SHADER_MASK mask)
{
    if (record)
        record->mask = mask == SHADER_MASK::None ? mask : record->mask | mask;
}

// Marks a register, and keeps the flag that tells whether any declared register is marked.
template <class Declaration, class Record>
void MarkIndexed(const Declaration& declaration, Record* record, bool indexed, bool& hasIndexing)
{
    if (!record)
        return;
    // The former state is needed below to tell a mark that is being removed from one that was
    // never there.
    const bool wasIndexed = record->indexed;
    record->indexed = indexed;
    // When the register was unmarked and stays so, the flag must keep its value, because other
    // registers may be marked. Otherwise it takes the new state, which is final for a new mark but
    // only provisional for a removed one.
    if (indexed || wasIndexed)
        hasIndexing = indexed;
    // Removing a mark calls for a search, as another declared register may still be marked. With
    // registers 1 and 4 marked, clearing 4 sets the flag to false, and the loop sets it back to
    // true at register 1 and stops. The record has to be written before this, or the search would
    // find the very register that was just cleared.
    if (wasIndexed && !indexed)
        for (uint32_t number = 0; number <= declaration.GetMaxNumber() && !hasIndexing; ++number)
            hasIndexing = declaration.IsDeclared(number) && declaration.IsIndexed(number);
}

} // namespace

// Inputs

CShaderInputDecl::CShaderInputDecl(uint32_t maxRegisters) : CShaderRecordDecl(false, maxRegisters) {}
CShaderInputDecl::~CShaderInputDecl() = default;

ErrorCode CShaderInputDecl::Create(uint32_t maxRegisters, CShaderInputDecl*& declaration)
{
    return Finish(declaration = new CShaderInputDecl(maxRegisters));
}

// Takes the pointer by reference and leaves it null, so that the caller keeps no pointer to the
// deleted declaration.
void CShaderInputDecl::Delete(CShaderInputDecl*& declaration) { delete std::exchange(declaration, nullptr); }

void CShaderInputDecl::SetMask(uint32_t number, SHADER_MASK mask) { AddToMask(ElementToWrite(number), mask); }

SHADER_MASK CShaderInputDecl::GetMask(uint32_t number) const { return Element(number).mask; }

void CShaderInputDecl::SetInterpolationMode(uint32_t number, SHADER_INTERPOLATION_MODE mode)
{
    if (SShaderInputDeclType* input = ElementToWrite(number))
        input->interpolationMode = mode;
}

SHADER_INTERPOLATION_MODE CShaderInputDecl::GetInterpolationMode(uint32_t number) const
{
    return Element(number).interpolationMode;
}

// Besides the usage of the channel, this keeps facts about the whole declaration, so that
// HasFogFactor and the register getters answer without a search. An invalid channel is turned away
// before any of them changes.
void CShaderInputDecl::SetUsage(uint32_t number, SHADER_CHANNEL channel, SHADER_USAGE usage)
{
    SShaderInputDeclType* input = ElementToWrite(number);
    if (!input || !IsChannel(channel))
        return;
    // The usage is kept in one byte per channel, and GetUsage casts it back; a usage has to fit
    // into 8 bits to survive the trip.
    input->usage[static_cast<uint32_t>(channel)] = static_cast<uint8_t>(usage);
    switch (usage) {
    case SHADER_USAGE::PrimitiveID:
        // The channels add up, so a register can carry the primitive ID in several of them.
        input->primitiveIDChannels = input->primitiveIDChannels | MaskOf(channel);
        break;
    case SHADER_USAGE::FogCoordinate:
    // Both fog usages raise the same flag, so HasFogFactor is also true when only a fog coordinate
    // was declared.
    case SHADER_USAGE::FogFactor:
        hasFogFactor_ = true;
        break;
    case SHADER_USAGE::InstanceID:
        // Only one register is remembered: if two get this usage, the later call wins. The vertex
        // ID below works the same way.
        instanceIDRegister_ = number;
        break;
    case SHADER_USAGE::VertexID:
        vertexIDRegister_ = number;
        break;
    default:
        break;
    }
}

SHADER_USAGE CShaderInputDecl::GetUsage(uint32_t number, SHADER_CHANNEL channel) const
{
    return static_cast<SHADER_USAGE>(At(Element(number).usage, channel));
}

void CShaderInputDecl::SetUsageIndex(uint32_t number, SHADER_CHANNEL channel, uint32_t index)
{
    // The index is cut to 8 bits when stored: 255 is kept, while 256 would read back as 0.
    SShaderInputDeclType* input = ElementToWrite(number);
    if (input && IsChannel(channel))
        input->usageIndex[static_cast<uint32_t>(channel)] = static_cast<uint8_t>(index);
}

uint32_t CShaderInputDecl::GetUsageIndex(uint32_t number, SHADER_CHANNEL channel) const
{
    return At(Element(number).usageIndex, channel);
}

void CShaderInputDecl::SetIndexed(uint32_t number, bool indexed)
{
    // The declaration passes itself along because removing a mark may require a look at its other
    // registers. This changes the mark and hasIndexing_ only; the lowest and highest indexed
    // register and their number are set separately, as DeclareIndexed does.
    MarkIndexed(*this, ElementToWrite(number), indexed, hasIndexing_);
}

bool CShaderInputDecl::IsIndexed(uint32_t number) const { return Element(number).indexed; }

// Records which channels of the input are read, in one of two separate sets depending on the
// precision. Uses accumulate over calls, since entries are only ever set to 1 here.
void CShaderInputDecl::AddUse(uint32_t number, SShaderSwizzle swizzle, bool atReducedPrecision)
{
    SShaderInputDeclType* input = ElementToWrite(number);
    if (!input)
        return;
    // A reference to the chosen array, so that the loop writes into the record itself and not into
    // a copy.
    uint8_t(&uses)[kChannelCount] = atReducedPrecision ? input->readAtReducedPrecision : input->read;
    for (uint32_t channel = 0; channel < kChannelCount; ++channel)
        uses[swizzle[channel]] = 1;
}

// Returns a copy, which later changes to the declaration don't reach; GetShaderInputDecl gives a
// reference instead.
SShaderInputDeclType CShaderInputDecl::GetInputDeclElement(uint32_t number) const { return Element(number); }

const SShaderInputDeclType& CShaderInputDecl::GetShaderInputDecl(uint32_t number) const
{
    return Element(number);
}

uint32_t CShaderInputDecl::GetInputDeclSize() const { return ElementCount(); }
bool CShaderInputDecl::IsValid() const { return HasElements(); }

bool CShaderInputDecl::HasIndexing() const { return hasIndexing_; }
bool CShaderInputDecl::HasFogFactor() const { return hasFogFactor_; }
uint32_t CShaderInputDecl::GetInstanceIDRegisterNum() const { return instanceIDRegister_; }
uint32_t CShaderInputDecl::GetVertexIDRegisterNum() const { return vertexIDRegister_; }
// This value and the two that follow are stored as given and aren't checked against the marks of
// the registers; whoever calls SetIndexed has to keep them in step.
void CShaderInputDecl::SetMaxIndexedInputRegisterNum(uint32_t number) { maxIndexedRegister_ = number; }
uint32_t CShaderInputDecl::GetMaxIndexedInputRegisterNum() const { return maxIndexedRegister_; }
void CShaderInputDecl::SetMinIndexedInputRegisterNum(uint32_t number) { minIndexedRegister_ = number; }
uint32_t CShaderInputDecl::GetMinIndexedInputRegisterNum() const { return minIndexedRegister_; }
void CShaderInputDecl::SetNumIndexedInputRegisters(uint32_t count) { indexedRegisterCount_ = count; }
uint32_t CShaderInputDecl::GetNumIndexedInputRegisters() const { return indexedRegisterCount_; }

// Outputs, and inputs without interpolation

CShaderInOutDecl::CShaderInOutDecl(uint32_t maxRegisters) : CShaderRecordDecl(false, maxRegisters) {}

CShaderInOutDecl::~CShaderInOutDecl() = default;

ErrorCode CShaderInOutDecl::Create(uint32_t maxRegisters, CShaderInOutDecl*& declaration)
{
    return Finish(declaration = new CShaderInOutDecl(maxRegisters));
}

void CShaderInOutDecl::Delete(CShaderInOutDecl*& declaration) { delete std::exchange(declaration, nullptr); }

void CShaderInOutDecl::SetMask(uint32_t number, SHADER_MASK mask) { AddToMask(ElementToWrite(number), mask); }

SHADER_MASK CShaderInOutDecl::GetMask(uint32_t number) const { return Element(number).mask; }

// Usage and usage index are written in one call here, while inputs have a setter for each. No
// register is remembered for special usages either. Both values are cut to 8 bits.
void CShaderInOutDecl::SetUsage(uint32_t number, SHADER_CHANNEL channel, SHADER_USAGE usage,
                                uint32_t usageIndex)
{
    SShaderInOutDeclType* record = ElementToWrite(number);
    if (!record || !IsChannel(channel))
        return;
    record->usage[static_cast<uint32_t>(channel)] = static_cast<uint8_t>(usage);
    record->usageIndex[static_cast<uint32_t>(channel)] = static_cast<uint8_t>(usageIndex);
}

SHADER_USAGE CShaderInOutDecl::GetUsage(uint32_t number, SHADER_CHANNEL channel) const
{
    return static_cast<SHADER_USAGE>(At(Element(number).usage, channel));
}

uint32_t CShaderInOutDecl::GetUsageIndex(uint32_t number, SHADER_CHANNEL channel) const
{
    return At(Element(number).usageIndex, channel);
}

void CShaderInOutDecl::SetIndexed(uint32_t number, bool indexed)
{
    // Follows the same rule as for inputs: HasIndexing-style state is searched for again only when
    // a mark is removed.
    MarkIndexed(*this, ElementToWrite(number), indexed, hasIndexing_);
}

bool CShaderInOutDecl::IsIndexed(uint32_t number) const { return Element(number).indexed; }

// Takes no value, so a call can set the property but not withdraw it.
void CShaderInOutDecl::SetInvariant(uint32_t number)
{
    if (SShaderInOutDeclType* record = ElementToWrite(number))
        record->invariant = true;
}

bool CShaderInOutDecl::IsInvariant(uint32_t number) const { return Element(number).invariant; }

const SShaderInOutDeclType& CShaderInOutDecl::GetElementRef(uint32_t number) const { return Element(number); }

} // namespace OXA
