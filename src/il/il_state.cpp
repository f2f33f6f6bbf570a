/*
 * Sets up the declarations and function lists of a shader's state, later sums up its outputs, and
 * translates operands into bindings. Initialize makes the declarations, with inputs and outputs
 * left without room until a stage asks for it, and then the program and its lists. Once everything
 * is declared, CompressDeclarations trims the tables and derives the clip and cull masks and the
 * packed output places from them. ResolveBinding reads the declared ranges and changes nothing in
 * the state.
 */
#include "il/il_state.h"

#include "il/declarations_functions.h"
#include "il/declarations_indexed_temp.h"

#include <algorithm>
#include <iterator>

namespace OXA {
namespace {

// Tied to SResourceSet, which ignores numbers from its limit on.
constexpr uint32_t kResources = SResourceSet::kResources;
constexpr uint32_t kSamplers = 32;

// As many as the client's layout has room for.
uint32_t CountConstantBuffers(const SShaderInputDescriptor& bindings)
{
    constexpr uint32_t kWithoutLayout = 16, kInPipelines = 256;
    if (!bindings.hasLayout)
        return bindings.input ? kInPipelines : kWithoutLayout;
    // Both ends belong to the range: 2 to 5 makes 3 + 1 = 4 buffers, and a last below the first
    // means none. The cap comes before the addition, so the widest range can't wrap around to 0,
    // and the result is at most kBindingTableEnd.
    const SStageBindingLayout& layout = bindings.layout;
    return layout.lastConstantBuffer < layout.firstConstantBuffer
               ? 0
               : std::min(layout.lastConstantBuffer - layout.firstConstantBuffer, kBindingTableEnd - 1) + 1;
}

// Creates declarations until one fails.
class DeclarationMaker
{
public:
    // Returns itself so that calls can be chained. After a failure the remaining calls do nothing,
    // and status keeps the first error.
    template <class Declaration, class... Count>
    DeclarationMaker& operator()(OwnedDeclaration<Declaration>& declaration, Count... count)
    {
        if (Ok(status))
            status = declaration.Create(count...);
        return *this;
    }
    ErrorCode status = ErrorCode::Success;
};

} // namespace

RefPtr<SShaderILState> SShaderILState::Create(SHADER_VERSION_TYPE version,
                                              const SShaderInputDescriptor& bindings)
{
    return Initialized(MakeRef<SShaderILState>(version), bindings);
}

SShaderILState::SShaderILState(SHADER_VERSION_TYPE version) : version(version) {}

// Defined here because the header only forward-declares types such as CShaderIndexedTempDecl, and
// destroying the members can need them complete.
SShaderILState::~SShaderILState() = default;

ErrorCode SShaderILState::Initialize(const SShaderInputDescriptor& bindings)
{
    constexpr uint32_t kOwnCount = 0; // these know theirs
    DeclarationMaker make;
    make(temporaries)(indexedTemporaries, kOwnCount)(resources, kResources)(uavs, kResources);
    make(sharedMemory, 1u)(samplers, kSamplers)(constantRegisters, kConstantRegisters);
    make(constantBuffers, CountConstantBuffers(bindings));
    make(interfaces, kOwnCount)(functionTables, kOwnCount)(functionBodies, kOwnCount);
    // With counts of zero, inputs and outputs exist from the start, and code that runs before a
    // stage makes room can still ask them.
    Merge(make.status, CreateStageDeclarations(0, 0));
    if (!Ok(make.status))
        return make.status;
    mainProgram = CShaderInstructionList::Create(version);
    return mainProgram ? CreateFunctionLists() : ErrorCode::OutOfMemory;
}

// The extra declarations get the same counts as the plain ones: inputCount serves both kinds of
// inputs, outputCount both kinds of outputs.
ErrorCode SShaderILState::CreateStageDeclarations(uint32_t inputCount, uint32_t outputCount)
{
    DeclarationMaker make;
    return make(inputs, inputCount)(outputs, outputCount)(extraInputs, inputCount)(extraOutputs, outputCount)
        .status;
}

ErrorCode SShaderILState::CreateFunctionLists()
{
    // A failure leaves the lists before this one replaced, this one null and those after it as
    // they were.
    for (RefPtr<CShaderILFunctionList>& list : functions) {
        list = CShaderILFunctionList::Create();
        if (!list)
            return ErrorCode::OutOfMemory;
    }
    return ErrorCode::Success;
}

void SShaderILState::CompressDeclarations()
{
    const auto compress = [](auto&... declarations) { (declarations->Compress(), ...); };
    compress(inputs, outputs, temporaries, indexedTemporaries, resources, uavs, sharedMemory, samplers,
             constantRegisters, constantBuffers, extraInputs, extraOutputs, functionBodies, functionTables,
             interfaces);
    // Empty lists become null, so whoever reads functions after this has to test for it. The test
    // here lets the method run again.
    for (RefPtr<CShaderILFunctionList>& list : functions)
        if (list && list->Size() == 0)
            list.Reset();
    // Comes last, as it walks the outputs in their compressed form.
    SumUpOutputs();
}

void SShaderILState::SumUpOutputs()
{
    // Starts from zero, since the masks below are only ever added to.
    declaresClipOutputs = false;
    clipDistanceChannels = cullDistanceChannels = 0;
    uint32_t distances = 0;
    uint32_t declared = 0;
    for (uint32_t reg = 0; reg <= outputs->GetMaxNumber(); ++reg) {
        const bool isDeclared = outputs->IsDeclared(reg);
        // Outputs 0, 2 and 5 get the places 0, 1 and 2. Undeclared registers get 0 as well, so a
        // place means something only together with IsDeclared. Registers from 32 on are counted
        // but have no entry.
        if (reg < std::size(packedOutputs))
            packedOutputs[reg] = static_cast<uint8_t>(isDeclared ? declared : 0);
        if (!isDeclared)
            continue;
        ++declared;
        for (uint8_t code : outputs->GetElementRef(reg).usage) {
            const auto usage = static_cast<SHADER_USAGE>(code);
            if (!IsDistance(usage))
                continue;
            // Both masks draw on one running number, so no bit is set in both: two clip channels
            // followed by a cull channel give 0b011 and 0b100.
            uint32_t& channels =
                usage == SHADER_USAGE::ClipDistance ? clipDistanceChannels : cullDistanceChannels;
            // A shift by 32 or more would be undefined. Further distances get no bit but still
            // count for declaresClipOutputs, which cull distances set, too.
            if (distances < 32)
                channels |= 1u << distances;
            ++distances;
        }
    }
    declaresClipOutputs = distances != 0;
}

const CShaderResourceBaseDecl* SShaderILState::FindBoundDeclaration(ILRegister kind) const
{
    switch (kind) {
    case ILRegister::Sampler:
        return samplers.Get();
    case ILRegister::Resource:
        return resources.Get();
    case ILRegister::ConstantBuffer:
        return constantBuffers.Get();
    case ILRegister::UAV:
        return uavs.Get();
    default:
        return nullptr;
    }
}

ErrorCode SShaderILState::ResolveBinding(const SShaderInputDescriptor& bindings,
                                         const SResourceOperand& operand, SRegisterBinding& binding) const
{
    binding = {operand.kind, operand.number};
    // Stands before the version check, so the driver's buffer is marked under both binding models.
    if (operand.kind == ILRegister::ConstantBuffer &&
        operand.number == bindings.Layout().immediateConstantSlot)
        binding.use = SRegisterBinding::Use::DriverConstants;
    // Before V5 the register number is itself the slot, and no declaration is consulted.
    if (version < SHADER_VERSION_TYPE::V5)
        return ErrorCode::Success;

    // A register stands for a range of the client's layout, and the operand names a place in it.
    const CShaderResourceBaseDecl* declaration = FindBoundDeclaration(operand.kind);
    // Kinds without a bound range end here as well, as their declaration is null. The binding has
    // been written by then, so callers must go by the returned code.
    if (!declaration || !declaration->IsDeclared(operand.number))
        return Refused();
    const uint32_t lower = declaration->GetLBound(operand.number);
    const uint32_t upper = declaration->GetUBound(operand.number); // the highest number: without bound
    binding.space = declaration->GetSpace(operand.number);
    // For a range of 4 to 7, element 5 gives number 5, element 8 is refused, and an indexed
    // operand gives 4, the start of the range. An index isn't checked against the range here. A
    // missing element gives 0 and is refused even where 0 lies in the range.
    binding.number = operand.isIndexed ? lower : operand.element.value_or(0);
    return AcceptIf(operand.isIndexed ||
                    (operand.element && binding.number >= lower && binding.number <= upper));
}

} // namespace OXA
