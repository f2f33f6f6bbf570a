/*
 * Turns the recorded positions of calls and bodies into the distances that function tables hold
 * for one variant. ResolveOffsets goes through the interfaces; for each method, ResolveCall works
 * out the distances from its call to its bodies and gathers them in one BodyOffsets, from which
 * the slots are then filled. Where a call can't hold a distance, the code itself is changed.
 * Distances are plain differences of positions, so code has to stop moving, and Relocate to have
 * followed it, before this runs.
 */
#include "native/subroutine_positions.h"

#include "il/declarations_functions.h"
#include "support/arrays.h"

#include <algorithm>

namespace OXA {

namespace {

constexpr uint32_t kInstructionBytes = sizeof(SNativeInstruction);
constexpr int32_t kJumpUnit = 8; // bytes; FamA counts its distances in these

// A body that no emitted call reaches.
constexpr uint32_t kUnreached = 0xFFFFFFFF;

// Adds the register that the call reads to the instruction pointer. The distance is then in bytes.
ErrorCode ConvertCallToRegisterJump(const KernelCode& kernel, uint32_t position)
{
    SNativeInstruction& call = kernel.At(position);
    kernel.decoder.Decode(call);
    if (kernel.decoder.Opcode() != NativeOpcode::JumpToRegister)
        return Refused();
    const uint32_t reg = kernel.decoder.GetSrcRegNumber(0);
    // The decoder counts the subregister in bytes, the encoder in elements: byte 8 is element 2.
    const uint32_t element = kernel.decoder.GetSrcSubRegNumber(0) / GetDataTypeSize(NativeType::U32, 1);

    CNativeEncoder& jump = kernel.encoder;
    jump.StartRelativeJump();
    jump.SetSourceOperand(1, RegisterFile::General, reg, element, NativeType::U32);
    // Takes the place of the old call at the same size, so the recorded positions stay valid.
    call = jump.Instruction();
    return ErrorCode::Success;
}

} // namespace

uint32_t SkipBodyJumps(std::span<const SNativeInstruction> code, uint32_t place)
{
    const auto is = [&](uint32_t index, NativeOpcode opcode) {
        return static_cast<NativeOpcode>(NativeFields::kOpcode.Read(code[index])) == opcode;
    };
    // Looks back over the jumps for what they belong to: only a run right behind a register jump
    // leads to bodies. A place inside such a run moves to its end, another one comes back
    // unchanged.
    uint32_t first = place;
    while (first > 0 && is(first - 1, NativeOpcode::Jump))
        --first;
    if (first == 0 || !is(first - 1, NativeOpcode::JumpToRegister))
        return place;
    while (place < code.size() && is(place, NativeOpcode::Jump))
        ++place;
    return place;
}

// The distances of all bodies as the tables of one generation want them.
class CSubroutinePositions::BodyOffsets
{
public:
    explicit BodyOffsets(bool countsInUnits) : countsInUnits_(countsInUnits) {}

    ErrorCode Set(uint32_t body, int32_t distance, bool inBytes)
    {
        const bool inUnits = countsInUnits_ && !inBytes;
        // Bodies in front of the call have negative distances, whose bits the cast keeps: -3072
        // bytes are -384 units, stored as 0xFFFFFE80.
        return offsets_.SetAt(body, static_cast<uint32_t>(inUnits ? distance / kJumpUnit : distance));
    }
    // Calls that were not emitted don't change what others found.
    ErrorCode SetUnreached(uint32_t body)
    {
        // Zero means that no call has set this body yet. Set overwrites the mark in turn, so the
        // order of the calls doesn't matter.
        return offsets_.Get(body) == 0 ? offsets_.SetAt(body, kUnreached) : ErrorCode::Success;
    }

    void WriteTo(const SShaderFunctionTableDeclType& table, uint32_t variant) const
    {
        const uint32_t nextInstruction = countsInUnits_ ? kInstructionBytes / kJumpUnit : kInstructionBytes;
        for (uint32_t i = 0; i < table.bodyCount; ++i) {
            uint32_t& slot = table.slots[i][variant];
            const uint32_t offset = offsets_.Get(table.bodies[i]);
            // An unreached body leaves a filled slot alone. An empty one gets the instruction
            // behind the call, as a distance of zero would be the call itself.
            if (offset != kUnreached)
                slot = offset;
            else if (slot == 0)
                slot = nextInstruction;
        }
    }

private:
    bool countsInUnits_;
    Array<uint32_t> offsets_;
};

ErrorCode CSubroutinePositions::ResolveCall(uint32_t of, const uint32_t* call,
                                            std::span<const uint32_t> bodies, const uint32_t* tables,
                                            const KernelCode& kernel, BodyOffsets& offsets) const
{
    ErrorCode status = ErrorCode::Success;
    if (!call) {
        for (uint32_t body : bodies)
            Merge(status, offsets.SetUnreached(body));
        return status;
    }
    if (areShared) {
        for (uint32_t i = 0; i < bodies.size(); ++i) {
            // The jump of table 0 is right behind the call, that of table 2 three instructions
            // away. Where the bodies lie plays no part here.
            const auto jump = static_cast<int32_t>((1 + tables[i]) * kInstructionBytes); // from the call
            Merge(status, offsets.Set(bodies[i], jump, false));
        }
        return status;
    }
    const auto place = [&](uint32_t body) { return bodies_.Find(BodyKey(of, body)); };
    // The lambda gives a pointer, so this asks whether each body was recorded; distance reads
    // through it without asking again.
    if (!std::all_of(bodies.begin(), bodies.end(), place))
        return Refused();
    const auto distance = [&](uint32_t body) { return static_cast<int32_t>(*place(body) - *call); };
    // Later generations count in bytes anyway.
    const bool inBytes =
        GenerationOf(kernel.platform) == Generation::FamA &&
        std::any_of(bodies.begin(), bodies.end(), [&](uint32_t body) {
            const int32_t units = distance(body) / kJumpUnit;
            return units < kernel.limits.minJumpDistance || units > kernel.limits.maxJumpDistance;
        });
    if (inBytes)
        status = ConvertCallToRegisterJump(kernel, *call);
    for (uint32_t body : bodies)
        Merge(status, offsets.Set(body, distance(body), inBytes));
    return status;
}

ErrorCode CSubroutinePositions::ResolveOffsets(const SubroutineDeclarations& declarations, uint32_t of,
                                               const KernelCode& kernel) const
{
    BodyOffsets offsets(GenerationOf(kernel.platform) == Generation::FamA);
    const CShaderInterfaceDecl& interfaces = declarations.interfaces;
    for (uint32_t id = interfaces.GetMinNumber(); id <= interfaces.GetMaxNumber();) {
        // Zeroed, so that a number for which nothing is filled in has no methods and no tables,
        // and the loop goes on by one.
        SShaderInterfaceDeclType element = {};
        interfaces.GetInterface(id, element);
        for (uint32_t method = 0; method < element.methodCount; ++method) {
            // Each method has a row with one body for each table: with three tables, method 2 owns
            // entries 6 to 8.
            const std::span<const uint32_t> bodies(element.bodies + method * element.tableCount,
                                                   element.tableCount);
            if (!std::all_of(bodies.begin(), bodies.end(),
                             [&](uint32_t body) { return declarations.bodies.IsDeclared(body); }))
                return Refused();
            const ErrorCode status = ResolveCall(of, calls_.Find(CallKey(of, id, method)), bodies,
                                                 element.tables, kernel, offsets);
            if (!Ok(status))
                return status;
        }
        for (uint32_t i = 0; i < element.tableCount; ++i) {
            const SShaderFunctionTableDeclType* table = declarations.tables.FindTable(element.tables[i]);
            if (!table)
                return Refused();
            // Has to wait for all methods of the interface, since a table may list bodies of each.
            offsets.WriteTo(*table, of);
        }
        id += std::max(element.arraySize, 1u); // an array shares one record
    }
    return ErrorCode::Success;
}

} // namespace OXA
