/*
 * Collects what a compute shader declares and uses, lays out its shared and private memory, and
 * refuses programs whose declarations don't fit. The Declare methods only store what they are
 * told, and most ranges are tested at the end, in FinishCompile. PrepareStage clears the record of
 * use, which RecordInstructionUsage then fills instruction by instruction. Results gather in
 * SComputeProperties, which the payload layout reads too. Most overrides handle what is special to
 * compute and pass the rest to CShader.
 */
#include "shader/compute_shader.h"

#include "device/compiler.h"
#include "il/instruction_fields.h"
#include "il/opcode_table.h"
#include "shader/operation_use.h"

#include <algorithm>
#include <bit>

namespace OXA {
namespace {

using enum ILOpcode;

// Each row gives the first and the last opcode of a range and the flag it sets; a single opcode
// stands at both ends. The ranges rest on the order of ILOpcode, so an opcode put between two ends
// joins the range.
constexpr OperationUse<SComputeUse> kOperations[] = {
    {CounterIncrement, CounterDecrement, &SComputeUse::countsAccesses},
    {FilterType1ToShared, FilterType6SecondToShared, &SComputeUse::sharesRequests},
    {SynchroniseWithResult, SynchroniseWithResult, &SComputeUse::sharesResults},
    {AddressIsGlobal, AddressIsSecondMemory, &SComputeUse::accessesAnyMemory},
};

bool NamesAnyMemory(const CShaderInstruction& instruction)
{
    const auto isUnknown = [](ILRegister kind) {
        // Relies on the order of ILRegister: the kinds that leave the memory open must lie
        // together between these two.
        return kind >= ILRegister::SharedOrPrivateMemory && kind <= ILRegister::UAVOrPrivateMemory;
    };
    for (uint32_t i = 0; i < GetOpcodeNumDestinations(instruction.GetHeader()); ++i)
        if (isUnknown(instruction.GetDestinationRegister(i).kind))
            return true;
    for (uint32_t i = 0; i < ILInstructionFields::NumSources(instruction); ++i)
        if (isUnknown(instruction.GetSourceRegister(i).kind))
            return true;
    return false;
}

void DeclareMemory(CShaderResourceDecl& memory, uint32_t reg, SHADER_RESOURCE_RETURN_TYPE form,
                   uint32_t count, uint32_t alignment)
{
    memory.Declare(reg);
    memory.SetResourceType(reg, SHADER_RESOURCE_TYPE::Buffer);
    // The form decides what the count means: structures for Structured, otherwise bytes.
    // FinishCompile multiplies by the stride in the first case only.
    memory.SetReturnType(reg, form);
    memory.SetByteOrStructCount(reg, count);
    memory.SetAlignment(reg, alignment);
}

// Lays out the variables of a memory one behind the other.
class MemoryLayout
{
public:
    MemoryLayout(CShaderResourceDecl& variables, uint32_t limit, bool isRepeated)
        : variables_(variables), limit_(limit), isRepeated_(isRepeated)
    {
    }

    // The body gives the size of a variable, whose alignment it gets.
    template <class Measure>
    ErrorCode Place(uint32_t& bytes, Measure measure)
    {
        constexpr uint32_t kDwordBytes = 4;
        uint64_t end = 0;
        // The end suits the first variable, and what begins behind: the next copy, or variables whose size
        // the dispatch gives.
        uint32_t endAlignment = 1;
        for (uint32_t reg = 0; variables_.GetCount() != 0 && reg <= variables_.GetMaxNumber(); ++reg) {
            if (!variables_.IsDeclared(reg))
                continue;
            // An alignment of 0, 1 or 2 becomes 4, so variables start on a dword.
            const uint32_t alignment = std::max(variables_.GetAlignment(reg), kDwordBytes);
            if (variables_.IsTGSMVariable(reg)) {
                // A variable of unknown size gets no offset, but the end must suit it. Its
                // alignment is not refused, only rounded down to a power of two, 12 to 8 for
                // instance, and held to the limit.
                endAlignment = std::max(endAlignment, std::min(std::bit_floor(alignment), limit_));
                continue;
            }
            if (!std::has_single_bit(alignment))
                return Refused();
            // Copies that follow one another need an end that suits every variable in them. Take 4
            // bytes aligned to 4, then 4 bytes aligned to 16: the second lies at 16 and the end is
            // 20. Without repetition 20 stays; with it the end becomes 32, or the second variable
            // of the next copy would lie at 36.
            if (end == 0 || isRepeated_)
                endAlignment = std::max(endAlignment, alignment);
            const uint64_t offset = RoundUp(end, alignment);
            end = offset + measure(reg, alignment);
            // Tested before the offset is stored, so the conversion to 32 bits below loses
            // nothing, and before the next sum, so end can't grow without bound.
            if (end > limit_)
                return Refused();
            variables_.SetOffset(reg, static_cast<uint32_t>(offset));
        }
        end = RoundUp(end, endAlignment);
        bytes = static_cast<uint32_t>(end);
        // Rounding may have pushed the end past the limit, so it is tested once more.
        return AcceptIf(end <= limit_);
    }

    static uint64_t RoundUp(uint64_t value, uint64_t alignment)
    {
        // Works for powers of two only, where -alignment is a mask that clears the low bits: 20
        // with 16 gives 35 & -16 = 32. Place refuses other alignments before it gets here.
        return (value + alignment - 1) & -alignment;
    }

private:
    CShaderResourceDecl& variables_;
    const uint32_t limit_;
    const bool isRepeated_; // for each item
};

} // namespace

ErrorCode SComputeProperties::Initialize()
{
    constexpr uint32_t kSharedVariables = 16384, kPrivateVariables = 8192;
    ErrorCode status = sharedMemory.Create(kSharedVariables);
    Merge(status, privateMemory.Create(kPrivateVariables));
    Merge(status, pointers.Create());
    Merge(status, carriedRegisters.Create());
    return status;
}

RefPtr<CComputeShader> CComputeShader::Create(CShaderCompiler* compiler,
                                              const SShaderInputDescriptor& bindings,
                                              SHADER_VERSION_TYPE version)
{
    return Initialized(MakeRef<CComputeShader>(compiler, bindings, version));
}

ErrorCode CComputeShader::Initialize()
{
    const ErrorCode status = CShader::Initialize();
    if (!Ok(status))
        return status;
    properties = Initialized(MakeRef<SComputeProperties>());
    // A null pointer is all that remains of a failure in SComputeProperties::Initialize, so each
    // one is reported as OutOfMemory.
    return properties ? program->CreateStageDeclarations(kInputs, 0) : ErrorCode::OutOfMemory;
}

// --- Declarations

void CComputeShader::DeclareGroupSize(uint32_t x, uint32_t y, uint32_t z)
{
    SThreadGroupSize& group = properties->group;
    // The first declaration stands, and a fixed size and a variable one exclude each other. Later
    // ones are ignored without an error, and CheckDeclarations tests the numbers.
    if (!group.isDeclared && !group.isVariable)
        group = {.isDeclared = true, .size = {x, y, z}};
}

void CComputeShader::DeclareVariableGroupSize()
{
    properties->group.isVariable = !properties->group.isDeclared;
}

void CComputeShader::RequireWidth(uint32_t width)
{
    // 0 means that no width is required. The first one asked for stays, and CheckDeclarations lets
    // only 8, 16 and 32 pass.
    if (properties->requiredWidth == 0)
        properties->requiredWidth = width;
}

void CComputeShader::DeclareSharedMemory(uint32_t reg, SHADER_RESOURCE_RETURN_TYPE form, uint32_t stride,
                                         uint32_t count, uint32_t alignment)
{
    DeclareMemory(*properties->sharedMemory, reg, form, count, alignment);
    properties->sharedMemory->SetStride(reg, stride);
}

void CComputeShader::DeclarePrivateMemory(uint32_t reg, uint32_t bytes, uint32_t alignment)
{
    DeclareMemory(*properties->privateMemory, reg, SHADER_RESOURCE_RETURN_TYPE::Raw, bytes, alignment);
}

void CComputeShader::DeclareInput(uint32_t reg, SHADER_USAGE usage, SHADER_MASK channels, uint32_t usageIndex)
{
    const auto mask = static_cast<uint32_t>(channels);
    SComputeProperties& to = *properties;
    // Masks are joined, so a value declared channel by channel ends up with all its channels.
    // Other usages pass through to the base class, and CheckInputs refuses them later.
    switch (usage) {
    case SHADER_USAGE::ThreadID:
        to.threadId |= mask;
        break;
    case SHADER_USAGE::ThreadGroupCount:
        to.groupCount |= mask;
        break;
    case SHADER_USAGE::ThreadIDInGroup:
        to.localId |= mask;
        break;
    case SHADER_USAGE::FlattenedThreadIDInGroup:
        to.localIndex |= mask;
        break;
    default:
        break;
    }
    CShader::DeclareInput(reg, usage, channels, usageIndex);
}

const CShaderDecl* CComputeShader::FindDeclaration(ILRegister kind) const
{
    switch (kind) {
    case ILRegister::SharedMemory:
        return properties->sharedMemory.Get();
    case ILRegister::PrivateMemory:
        return properties->privateMemory.Get();
    default:
        return CShader::FindDeclaration(kind);
    }
}

bool CComputeShader::HasStageRegister(ILRegister kind, uint32_t number, bool) const
{
    return kind == ILRegister::Pointer && properties->pointers->IsDeclared(number);
}

// --- Analysis

ErrorCode CComputeShader::PrepareStage()
{
    // The localId set below is bit 0, which CLaneNumbers takes for X. It is set only if the shader
    // brings neither a dimension nor the index, so a shader that brings one keeps its payload as
    // it is.
    SComputeProperties& to = *properties;
    // RecordInstructionUsage only adds flags, so without this a second preparation would keep
    // those of the first.
    to.use = {};
    // These threads can't start without a payload of their own.
    if (compiler && compiler->client != COMPILER_CLIENT_TYPE::OpenCL &&
        GenerationOf(compiler->platform) >= Generation::FamC &&
        !compiler->flags.Has(Workaround::BindingsBeforeThreadIds) &&
        !compiler->flags.Has(Workaround::BindingsFirstWhenLarge) && to.BroughtIds() == 0 &&
        to.localIndex == 0)
        to.localId = 1;
    return CShader::PrepareStage();
}

void CComputeShader::RecordInstructionUsage(const CShaderInstruction& instruction)
{
    const SShaderOpcodeToken& header = instruction.GetHeader();
    SComputeUse& use = properties->use;
    NoteUse(kOperations, header.opcode, use);
    use.needsWidth16 |= InfoOf(header).Has(ILOpcodeInfo::Needs16Lanes);
    use.excludesWidth32 |= InfoOf(header).Has(ILOpcodeInfo::Excludes32Lanes);
    // A Synchronise that orders memory but doesn't hold the threads of the group is no barrier
    // here.
    use.hasBarrier |= header.opcode == Synchronise && (header.scope & ILScope::ThreadsInGroup) != 0;
    // The flag has two sources: NoteUse sets it for opcodes that ask about an address, and this
    // for registers of an open kind. The |= keeps the first.
    use.accessesAnyMemory |= NamesAnyMemory(instruction);
    CShader::RecordInstructionUsage(instruction);
}

ErrorCode CComputeShader::FinishCompile()
{
    constexpr uint32_t kMostSharedBytes = 65536, kMostPrivateBytes = 32768;
    SComputeProperties& to = *properties;
    CShaderResourceDecl& shared = *to.sharedMemory;
    CShaderResourceDecl& priv = *to.privateMemory;
    ErrorCode status =
        MemoryLayout(shared, kMostSharedBytes, false).Place(to.sharedBytes, [&](uint32_t reg, uint32_t) {
            // 64 bits, since 65536 structures of 65536 bytes make 2^32, which would wrap to 0 in
            // 32 bits and pass the limit.
            const uint64_t count = shared.GetByteOrStructCount(reg);
            return shared.GetReturnType(reg) == SHADER_RESOURCE_RETURN_TYPE::Structured
                       ? count * shared.GetResourceStride(reg)
                       : count;
        });
    Merge(status, MemoryLayout(priv, kMostPrivateBytes, true)
                      .Place(to.privateBytes, [&](uint32_t reg, uint32_t alignment) {
                          const uint64_t bytes =
                              MemoryLayout::RoundUp(priv.GetByteOrStructCount(reg), alignment);
                          // The rounded size replaces the declared one, so 5 bytes aligned to 4
                          // are 8 from here on. Near the top, 0xFFFFFFF9 aligned to 16 rounds to
                          // 2^32 and is stored as UINT32_MAX instead of 0. Place gets the full
                          // value and refuses it.
                          priv.SetByteOrStructCount(
                              reg, static_cast<uint32_t>(std::min<uint64_t>(bytes, UINT32_MAX)));
                          return bytes;
                      }));
    Merge(status, CheckDeclarations());
    return status;
}

ErrorCode CComputeShader::CheckDeclarations() const
{
    const SComputeProperties& to = *properties;
    ErrorCode status = CheckInputs();
    // A compile has tables with a place for each, up to the last one.
    const auto fits = [](const CShaderDecl& registers) {
        return registers.GetMaxNumber() < CShaderFiniteDecl::kMostRegisters;
    };
    Merge(status, AcceptIf(fits(*program->temporaries) && fits(*to.pointers)));

    const SThreadGroupSize& group = to.group;
    const auto isInRange = [](uint32_t size) { return size >= 1 && size <= SThreadGroupSize::kMostThreads; };
    // Each size is tested before the product, so a zero is refused by itself and the factors are
    // bounded. A group that is neither declared nor variable is refused too.
    const bool hasGroup = group.isDeclared ? std::ranges::all_of(group.size, isInRange) &&
                                                 group.Product() <= SThreadGroupSize::kMostThreads
                                           : group.isVariable;
    const bool hasWidth =
        to.requiredWidth == 0 || to.requiredWidth == 8 || to.requiredWidth == 16 || to.requiredWidth == 32;
    Merge(status, AcceptIf(version >= SHADER_VERSION_TYPE::V2 && hasGroup && hasWidth));
    return status;
}

// Each value has up to three dimensions, and the index one.
ErrorCode CComputeShader::CheckInputs() const
{
    const CShaderInputDecl& inputs = *program->inputs;
    for (uint32_t reg = 0; inputs.GetCount() != 0 && reg <= inputs.GetMaxNumber(); ++reg)
        for (const SHADER_CHANNEL channel : kChannels) {
            if (!inputs.IsDeclared(reg) || !Contains(inputs.GetMask(reg), channel))
                continue;
            // Asked for each channel, because the channels of one register can have different
            // usages.
            const SHADER_USAGE usage = inputs.GetUsage(reg, channel);
            const bool isValue = usage >= SHADER_USAGE::ThreadID && usage <= SHADER_USAGE::ThreadIDInGroup;
            const bool isIndex = usage == SHADER_USAGE::FlattenedThreadIDInGroup;
            // ThreadID in W is refused, and so is the flattened index in Y. A usage that is
            // neither a value nor the index fails both halves in every channel.
            if (!(isValue && channel != SHADER_CHANNEL::W) && !(isIndex && channel == SHADER_CHANNEL::X))
                return Refused();
        }
    return ErrorCode::Success;
}

} // namespace OXA
