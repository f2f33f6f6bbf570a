/*
 * Works out which registers and bytes of a compute thread's payload hold which values.
 * CLaneNumbers settles in its constructor how wide the lane numbers are and which of them are
 * brought; register counts and offsets then follow from that for a given number of lanes.
 * ListRuntimeValues serves OpenCL alone and packs addresses, windows and variable offsets into
 * registers. The order in which it adds them is the layout, so moving a call moves the values
 * behind it.
 */
#include "shader/compute_payload.h"

#include "device/compiler.h"
#include "shader/compute_shader.h"

#include <bit>

namespace OXA {
namespace {

constexpr uint32_t kRegisterBytes = 32, kWordBytes = 2, kDwordBytes = 4;

CLaneNumbers::Form FormFor(const CShaderCompiler& compiler)
{
    using enum CLaneNumbers::Form;
    if (compiler.client == COMPILER_CLIENT_TYPE::OpenCL)
        return WordRegisters;
    return compiler.flags.Has(Workaround::PackedThreadIds) ? Words : Dwords;
}

// All threads of the group lie in a line in this direction.
bool IsLine(const SThreadGroupSize& group, uint32_t dimension)
{
    // A group of 1 x 64 x 1 has the product 64, which Y equals, so Y and the index run alike. A
    // size that only the dispatch gives is not declared and doesn't count as a line.
    return group.isDeclared && group.size[dimension] == group.Product();
}

class RuntimeValueList
{
public:
    explicit RuntimeValueList(Array<SRuntimeValue>& values) : values_(values) { values.Clear(); }

    void Add(RuntimeValue what, uint32_t number, uint32_t dwords,
             PayloadKind kind = PayloadKind::ComputeBuffers)
    {
        // A value is not split: with 7 of 8 dwords used, an address of two opens the next register
        // and the last dword stays free. The kind counts only for the value that opens a register;
        // later ones share its item.
        const bool opens = used_ + dwords > kRegisterBytes / kDwordBytes;
        if (opens) {
            item_ = {kind, registers_++};
            used_ = 0;
        }
        Merge(status, values_.PushBack({what, number, item_, used_, opens}));
        used_ += dwords;
    }
    // Each register of a declaration that passes.
    template <class Declaration, class Passes>
    void AddEach(RuntimeValue what, const Declaration& declaration, uint32_t dwords, Passes passes)
    {
        for (uint32_t reg = 0; declaration.GetCount() != 0 && reg <= declaration.GetMaxNumber(); ++reg)
            if (declaration.IsDeclared(reg) && passes(declaration, reg))
                Add(what, reg, dwords);
    }

    ErrorCode status = ErrorCode::Success;

private:
    Array<SRuntimeValue>& values_;
    SPayloadItem item_;
    uint32_t registers_ = 0;
    uint32_t used_ = kRegisterBytes / kDwordBytes; // of the last register; the first is still to come
};

bool IsRawBuffer(const CShaderResourceDecl& resources, uint32_t reg)
{
    return resources.GetResourceType(reg) == SHADER_RESOURCE_TYPE::Buffer &&
           resources.GetReturnType(reg) == SHADER_RESOURCE_RETURN_TYPE::Raw;
}

void AddWindows(const SComputeProperties& properties, uint32_t addressDwords, RuntimeValueList& list)
{
    // Even numbers belong to private memory and odd ones to shared memory. With shared memory
    // alone the list gets 1, the start, and 3, the size.
    const bool has[] = {properties.privateMemory->GetCount() != 0, properties.sharedMemory->GetCount() != 0};
    constexpr PayloadKind kKinds[] = {PayloadKind::ComputeBuffers91, PayloadKind::ComputeBuffers92,
                                      PayloadKind::ComputeBuffers93, PayloadKind::ComputeBuffers94};
    for (uint32_t i = 0; i < 4; ++i)
        if (has[i % 2])
            list.Add(RuntimeValue::Window, i, i < 2 ? addressDwords : 1, kKinds[i]);
}

} // namespace

// Earlier generations find buffers through the binding table alone.
ErrorCode ListRuntimeValues(const CComputeShader& shader, uint32_t addressBytes, Array<SRuntimeValue>& values)
{
    // Clears the array, so other clients get an empty list and not an old one.
    RuntimeValueList list(values);
    if (shader.compiler->client != COMPILER_CLIENT_TYPE::OpenCL)
        return list.status;
    const SShaderILState& program = *shader.program;
    const SComputeProperties& properties = *shader.properties;
    if (GenerationOf(shader.compiler->platform) >= Generation::FamC) {
        const uint32_t dwords = addressBytes / kDwordBytes;
        list.AddEach(RuntimeValue::UAV, *program.uavs, dwords, IsRawBuffer);
        list.AddEach(RuntimeValue::Resource, *program.resources, dwords, IsRawBuffer);
        list.AddEach(RuntimeValue::ConstantBuffer, *program.constantBuffers, dwords,
                     [](const auto&, uint32_t) { return true; });
        if (properties.use.accessesAnyMemory)
            AddWindows(properties, dwords, list);
    }
    list.AddEach(RuntimeValue::SharedVariable, *properties.sharedMemory, 1,
                 [](const CShaderResourceDecl& memory, uint32_t reg) { return memory.IsTGSMVariable(reg); });
    return list.status;
}

CLaneNumbers::CLaneNumbers(const CComputeShader& shader) : form_(FormFor(*shader.compiler))
{
    const SComputeProperties& properties = *shader.properties;
    const uint32_t dimensions = properties.BroughtIds();
    if (properties.localIndex != 0)
        numbers_[count_++] = LaneNumber::Index;
    // At this point count_ is not zero only if the index is brought, and the index has to stand in
    // for the dimension that the loop below then skips. If dimensions is 0b010, countr_zero gives
    // 1, which is Y.
    isLine_ = form_ == Form::Words && count_ != 0 && std::has_single_bit(dimensions) &&
              IsLine(properties.group, std::countr_zero(dimensions));
    for (uint32_t i = 0; i < 3 && !isLine_; ++i)
        if (dimensions >> i & 1)
            numbers_[count_++] = static_cast<LaneNumber>(i);
}

uint32_t CLaneNumbers::CountRegisters(uint32_t lanes) const
{
    // Three numbers as Dwords in 32 lanes take 3 * 2 halves * 2 registers = 12. As Words in 8
    // lanes they take 2.
    uint32_t count = 0;
    ForEachRun(lanes, [&](uint32_t, uint32_t, uint32_t, uint32_t registers) { count += registers; });
    return count;
}

uint32_t CLaneNumbers::OffsetOf(uint32_t number, uint32_t lane, uint32_t lanes) const
{
    if (form_ == Form::Dwords)
        return kDwordBytes * (number * lanes + lane);
    if (!StartsWide(lanes))
        return kWordBytes * (number * lanes + lane);
    // With three numbers the first one fills a register with 8 dwords and the other two share the
    // next: number 2 of lane 5 lies at 32 + 2 * (8 + 5) = 58.
    return number == 0 ? kDwordBytes * lane : kRegisterBytes + kWordBytes * ((number - 1) * lanes + lane);
}

} // namespace OXA
