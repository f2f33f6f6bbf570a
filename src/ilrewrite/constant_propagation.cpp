// Follows which components of temporaries hold a constant, or a copy of a constant register, and computes
// what is known from them before the program runs.
#include "il/declarations_indexed_temp.h"
#include "il/nesting.h"
#include "ilrewrite/branch_conditions.h"
#include "ilrewrite/functions.h"
#include "ilrewrite/known_values.h"
#include "ilrewrite/registers.h"
#include "ilrewrite/rewrites.h"
#include "ir/values/operand_queries.h"

#include <algorithm>
#include <iterator>

namespace OXA {
namespace {

using Op = ILOpcode;

// What an operation does to the facts.
bool ForgetsAll(ILOpcode opcode)
{
    // Behind jumps, calls, labels and returns, control may have come from elsewhere or other code
    // may have run in between, so facts from the lines above need not hold.
    return opcode == Op::Jump || IsCall(opcode) || IsFunctionLabel(opcode) || IsReturn(opcode) ||
           InfoOf(opcode).Has(ILOpcodeInfo::ReadsMatrix);
}
bool EndsScope(ILOpcode opcode)
{
    // The label of an arm counts here and in OpensScope: it ends one arm and begins the next.
    return NestingOf(opcode).closes != ILConstruct::None || IsArmLabel(opcode);
}
bool OpensScope(ILOpcode opcode)
{
    return NestingOf(opcode).opens != ILConstruct::None || IsArmLabel(opcode);
}
bool IsIf(ILOpcode opcode) { return NestingOf(opcode).opens == ILConstruct::If; }

// What the program is to read in the place of what it computed.
enum class Replacing : uint8_t
{
    Conditions,   // constants, where branches ask
    Instructions, // moves of constants for all that can be computed, too
    Reads,        // constants wherever a value is read, too
    ControlPoint, // only the number of the hull shader's control point
};

// The move whose operand class is that of the operation. Comparisons of floats give integers.
ILOpcode MoveLike(ILOpcode opcode)
{
    if (opcode == Op::MoveFloat)
        return Op::MoveFloat;
    const ILOperandData& operands = InfoOf(opcode).data;
    // For a float comparison with an integer result, the result decides, since the move copies
    // what the comparison wrote and not what it read. A float addition gives Float and so the
    // plain Move.
    const ILData data = operands[0] == ILData::Float ? operands.result : operands[0];
    return data == ILData::Int ? Op::MoveInt : data == ILData::UInt ? Op::MoveUInt : Op::Move;
}

// Goes through a function once from front to back and changes its instructions in place. For each
// instruction, EnterInstruction brings the facts in line with scopes and loops, Visit replaces
// what is known in the operands and records the results, and Assume adds what a branch implies for
// the code after it. Replacing limits what may be rewritten; the facts are gathered by the same
// steps in each mode.
class ConstantPropagator
{
public:
    ConstantPropagator(SShaderILState& program, Replacing replacing, bool& changed)
        : program_(program), replacing_(replacing), changed_(changed)
    {
    }

    ErrorCode Run(CShaderInstructionList& instructions)
    {
        // One propagator serves all functions of a program. Facts of the last one do not hold
        // here, and a run that stopped at a jump may have left switches open.
        facts_.ForgetAll();
        switches_.Clear();
        for (uint32_t i = 0; i < instructions.GetInstructionCount(); ++i) {
            CShaderInstruction& il = *instructions.GetInstruction(i);
            // Jumps come from anywhere from here on.
            const ILOpcode opcode = il.GetHeader().opcode;
            if (opcode == Op::JumpConditional || opcode == Op::JumpTarget)
                break;
            // The order matters: scopes are set up before an instruction reads facts, and what a
            // branch implies comes after the branch itself, within the scope it has just opened.
            EnterInstruction(instructions, i);
            Visit(il);
            Assume(instructions, i);
            if (!Ok(facts_.Status()))
                return facts_.Status();
        }
        return ErrorCode::Success;
    }

private:
    void EnterInstruction(const CShaderInstructionList& instructions, uint32_t i)
    {
        const CShaderInstruction& il = *instructions.GetInstruction(i);
        const ILOpcode opcode = il.GetHeader().opcode;
        // Leaving comes before entering, so the label of an arm first gives up what held in the
        // arm above it.
        if (EndsScope(opcode))
            facts_.LeaveScope();
        // A loop that runs a single time has no way back to its head, so the facts from before it
        // still hold inside.
        const bool repeats = NestingOf(opcode).Loops() > 0 && !IsSinglePass(il);
        if (ForgetsAll(opcode) || (repeats && !ForgetLoopWrites(instructions, i)))
            facts_.ForgetAll();
        if (OpensScope(opcode))
            facts_.EnterScope();
    }

    static bool IsSinglePass(const CShaderInstruction& il)
    {
        return OpcodeHasSinglePassLoopFlag(il.GetHeader()) && il.GetIsSinglePassLoop();
    }

    // What a loop writes is not known at its head. False for loops with calls or further loops in them.
    bool ForgetLoopWrites(const CShaderInstructionList& instructions, uint32_t begin)
    {
        // Counts the loop at begin and the loops open within it. With one single-pass loop inside,
        // it goes 1, 2, 1, 0, and the walk ends at 0.
        uint32_t depth = 1;
        for (uint32_t i = begin + 1; i < instructions.GetInstructionCount(); ++i) {
            const CShaderInstruction* il = instructions.GetInstruction(i);
            if (!il)
                return false;
            const SShaderOpcodeToken& header = il->GetHeader();
            const int32_t loops = NestingOf(header.opcode).Loops();
            if (ForgetsAll(header.opcode) || (loops > 0 && !IsSinglePass(*il)))
                return false;
            depth += loops;
            if (depth == 0)
                return true;
            // Facts dropped here before a later false do no harm, as the caller then forgets all
            // of them.
            for (uint32_t d = 0; d < GetOpcodeNumDestinations(header); ++d)
                Forget(il->GetDestinationRegister(d));
        }
        return false;
    }

    // What led to this place.
    void Assume(const CShaderInstructionList& instructions, uint32_t i)
    {
        const CShaderInstruction& il = *instructions.GetInstruction(i);
        const ILOpcode opcode = il.GetHeader().opcode;
        if (IsIf(opcode)) {
            AssumeCondition(il, facts_);
        } else if (opcode == Op::Switch) {
            facts_.Check(switches_.PushBack(&il));
        } else if (opcode == Op::EndSwitch && !switches_.Empty()) {
            switches_.PopBack();
        } else if (opcode == Op::Case && !switches_.Empty()) {
            // The case before may run on into this one.
            const ILOpcode before = instructions.GetInstruction(i - 1)->GetHeader().opcode;
            // With Case 1 directly followed by Case 2, the second may be reached with either
            // value, so nothing is assumed there. An open switch means that an instruction i - 1
            // exists.
            if (before == Op::Switch || before == Op::Break)
                AssumeCase(*switches_.Back(), il, facts_);
        }
    }

    void Forget(const SShaderDestinationRegisterToken& token)
    {
        // Facts are kept for plain temporaries, so a write to an indexed array or to another kind
        // of register touches none.
        if (token.kind != ILRegister::Temporary || token.hasIndirect || token.hasIndirectOffset)
            return;
        for (uint32_t c = 0; c < kChannelCount; ++c)
            if (token.Writes(c))
                facts_.Forget(token.number, c);
    }

    void Visit(CShaderInstruction& il)
    {
        const uint32_t destinations = GetOpcodeNumDestinations(il.GetHeader());
        // What a condition implies holds for the lanes that took the arm. An operation that also
        // serves lanes waiting outside must not build on it.
        facts_.HideAssumptions(ServesWaitingLanes(il.GetHeader()));
        for (uint32_t d = 0; d < destinations && replacing_ != Replacing::Conditions; ++d)
            ResolveDestinationIndex(il, d);
        for (uint32_t s = 0, sources = ILInstructionFields::NumSources(il); s < sources; ++s)
            ReplaceSource(il, s);
        if (IsIf(il.GetHeader().opcode))
            Decide(il);

        // All sources are read before any result is written.
        if (il.GetHeader().hasPredicate || !MayHaveKnownResults(il.GetHeader().opcode)) {
            // A predicated write may or may not happen, so afterwards neither the old value nor
            // the new one is certain.
            for (uint32_t d = 0; d < destinations; ++d)
                Forget(il.GetDestinationRegister(d));
            return;
        }
        // Computed before anything is forgotten: r0 = r0 + 1 with 4 in r0 needs the 4 to learn 5.
        const SKnownResults results = ComputeKnownResults(il, facts_);
        for (uint32_t d = 0; d < destinations; ++d) {
            const SShaderDestinationRegisterToken& token = il.GetDestinationRegister(d);
            Forget(token);
            if (d < std::size(results.facts) && token.kind == ILRegister::Temporary && !token.hasIndirect &&
                !token.hasIndirectOffset && !token.saturate &&
                (!token.storesPrecision || token.precision == ILPrecision::Full))
                Learn(il.GetHeader().opcode, token, results.facts[d]);
        }
        // The instruction also has to have a single destination, as the move that takes its place
        // writes just one.
        const bool isWanted = replacing_ == Replacing::Instructions || replacing_ == Replacing::Reads;
        if (isWanted && destinations == 1)
            ReplaceByMove(il, results.facts[0]);
    }

    // A condition that is known becomes a constant.
    void Decide(CShaderInstruction& il)
    {
        SShaderOpcodeToken& header = il.GetHeader();
        const std::optional<bool> runs = DecideCondition(il, facts_);
        // An If on an immediate is already decided. Without this test, each further pass would
        // write it again and report a change.
        if (replacing_ == Replacing::ControlPoint || !runs ||
            (header.opcode == Op::If && il.GetSourceRegister(0).kind == ILRegister::Immediate))
            return;
        // All kinds of conditional blocks end up in one form, an If that tests for nonzero, with 1
        // for taken and 0 for not.
        header.opcode = Op::If;
        header.comparison = ILComparison::None;
        header.test = ILTest::NonZero;
        const uint32_t value = *runs;
        SetImmediate(il, 0, &value, 1, ILPrecision::Full);
        il.SetSourceRegister(1, {});
        changed_ = true;
    }

    // Only floats are rounded on their way into a small register: whoever copies an integer takes all of it.
    void Learn(ILOpcode opcode, const SShaderDestinationRegisterToken& token,
               const SKnownValue (&values)[kChannelCount])
    {
        const bool isInteger = IsInteger(InfoOf(opcode).data.result);
        for (uint32_t c = 0; c < kChannelCount; ++c)
            if (token.Writes(c) && values[c].kind != SKnownValue::Unknown) {
                SKnownValue value = values[c];
                value.precision = isInteger ? ILPrecision::Full : token.precision;
                facts_.Learn(token.number, c, value);
            }
    }

    void ReplaceByMove(CShaderInstruction& il, const SKnownValue (&values)[kChannelCount])
    {
        SShaderDestinationRegisterToken& destination = il.GetDestinationRegister(0);
        const ILOpcode opcode = il.GetHeader().opcode;
        // A move of an immediate would come out much the same, and to replace it would report a
        // change in each pass.
        const bool isConstantMove = IsMove(opcode) && il.GetSourceRegister(0).kind == ILRegister::Immediate;
        if (isConstantMove || destination.kind != ILRegister::Temporary || destination.saturate)
            return;
        uint32_t constants[kChannelCount];
        uint32_t count = 0;
        for (uint32_t c = 0; c < kChannelCount; ++c) {
            if (!destination.Writes(c))
                continue;
            if (values[c].kind != SKnownValue::Constant)
                return;
            constants[count++] = values[c].value;
        }
        // Constants are packed in the order of the channels written, so they fit an immediate in
        // two cases: one value for all, or four in their own places. With xz written, count is 2
        // and the instruction stays, though Visit has already recorded its results for later
        // reads.
        if (count != 1 && count != kChannelCount)
            return;

        SShaderOpcodeToken& header = il.GetHeader();
        header.opcode = MoveLike(opcode);
        header.comparison = ILComparison::None;
        header.test = ILTest::None;
        SetImmediate(il, 0, constants, count, destination.precision);
        // Goes by the opcode from before, whose further operands the move does not have.
        for (uint32_t s = 1; s < GetOpcodeNumSources(opcode); ++s)
            il.SetSourceRegister(s, {});
        changed_ = true;
    }

    static void SetImmediate(CShaderInstruction& il, uint32_t source, const uint32_t* values, uint32_t count,
                             ILPrecision precision)
    {
        SShaderSourceRegisterToken token(ILRegister::Immediate, count);
        token.precision = precision;
        il.SetSourceRegister(source, token);
        // All four places are filled even for a single value: count 1 copies it into each, count 4
        // takes them in order.
        for (uint32_t c = 0; c < kChannelCount; ++c)
            il.SetSourceImmediateValue(source, c, &values[count == 1 ? 0 : c]);
    }

    // --- Sources

    void ReplaceSource(CShaderInstruction& il, uint32_t s)
    {
        SShaderSourceRegisterToken& source = il.GetSourceRegister(s);
        if (replacing_ == Replacing::ControlPoint) {
            if (source.hasIndirect)
                ReplaceIndex(il.GetSourceIndirectRegister(s));
            if (source.hasAccess)
                ReplaceIndex(il.GetSourceAccessRegister(s));
        } else if (replacing_ != Replacing::Conditions) {
            if (source.hasIndirect)
                ResolveSourceIndex(il, s, source);
            if (source.hasAccess)
                ResolveSourceAccess(il, s, source);
        }
        const SShaderSourceRegisterToken token = source;
        // An array that is accessed as memory is no value.
        if (token.kind != ILRegister::Temporary || !SourceTokenHasNoModifiers(token) ||
            (il.GetHeader().opcode == Op::LoadIndexedTemporary && s == 1))
            return;

        // All of them are to be of one kind.
        if (facts_.Find(token.number, token.Selector(0)).kind == SKnownValue::Unknown)
            return;
        // Read through the swizzle, so the values follow the channels of the operand and not those
        // of the register.
        SKnownValue values[kChannelCount];
        for (uint32_t c = 0; c < kChannelCount; ++c)
            values[c] = facts_.Find(token.number, token.Selector(c));
        const bool isBranch = il.GetHeader().opcode == Op::If || il.GetHeader().opcode == Op::Switch;
        // A branch goes by the first component alone, so the others must not keep it from being
        // replaced.
        if (isBranch)
            std::fill(values + 1, values + kChannelCount, values[0]);
        if (replacing_ == Replacing::ControlPoint) {
            if (std::ranges::all_of(values, &SKnownValue::IsControlPoint))
                MakeControlPoint(source);
        } else if (std::ranges::all_of(values, &SKnownValue::IsConstant)) {
            // Branches get their constant in the modes that rewrite less, too; for other operands
            // it takes Reads.
            if (isBranch || replacing_ == Replacing::Reads)
                ReplaceByConstant(il, s, values);
        } else if (std::ranges::all_of(values, &SKnownValue::IsCopy) && replacing_ != Replacing::Conditions) {
            ReplaceByRegister(il, s, values);
        }
    }

    void MakeControlPoint(SShaderSourceRegisterToken& token)
    {
        token.kind = ILRegister::OutputControlPointID;
        token.number = 0;
        token.swizzle = SShaderSwizzle::XXXX;
        changed_ = true;
    }

    // Of what addresses a register.
    void ReplaceIndex(SShaderSourceRegisterToken& token)
    {
        if (token.kind != ILRegister::Temporary || !SourceTokenHasNoModifiers(token) ||
            !token.Swizzle().IsReplicate() || !facts_.Find(token.number, token.Selector(0)).IsControlPoint())
            return;
        MakeControlPoint(token);
    }

    void ReplaceByConstant(CShaderInstruction& il, uint32_t s, const SKnownValue (&values)[kChannelCount])
    {
        uint32_t constants[kChannelCount];
        std::ranges::transform(values, constants, &SKnownValue::value);
        const bool isOne = std::ranges::all_of(constants, [&](uint32_t v) { return v == constants[0]; });
        const ILPrecision least = std::ranges::min(values, {}, &SKnownValue::precision).precision;
        const ILPrecision precision = std::max(il.GetSourceRegister(s).precision, least);
        SetImmediate(il, s, constants, isOne ? 1 : kChannelCount, precision);
        changed_ = true;
    }

    void ReplaceByRegister(CShaderInstruction& il, uint32_t s, const SKnownValue (&values)[kChannelCount])
    {
        // A copy is stored as register times four plus component: 22 is z of register 5. All four
        // channels have to come from one register, since an operand names just one.
        const uint32_t reg = values[0].value / kChannelCount;
        uint32_t swizzle = 0;
        for (uint32_t c = 0; c < kChannelCount; ++c) {
            if (values[c].value / kChannelCount != reg)
                return;
            swizzle |= values[c].value % kChannelCount << 2 * c;
        }
        // Where values lie in pairs of components, a swizzle that would tear a pair apart is of no
        // use, and the temporary stays.
        if (TakesPairs(il, s) && !NamesPairs(static_cast<uint8_t>(swizzle)))
            return;
        SShaderSourceRegisterToken token(ILRegister::Constant, reg, swizzle);
        token.precision = il.GetSourceRegister(s).precision;
        il.SetSourceRegister(s, token);
        changed_ = true;
    }

    // --- Indices that are known

    // The value of a register that addresses an operand.
    bool FindIndex(const SShaderSourceRegisterToken& token, uint32_t& index) const
    {
        if (token.kind != ILRegister::Temporary || !SourceTokenHasNoModifiers(token) ||
            !token.Swizzle().IsReplicate())
            return false;
        const SKnownValue value = facts_.Find(token.number, token.Selector(0));
        // Added to the fixed offset that the caller put in, modulo 2^32, so 5 and -2 give 3. The
        // sum has a meaning only if the result is true, since it is changed for unknown values as
        // well.
        index += value.value;
        return value.IsConstant();
    }

    // Where registers stand for ranges of the client's layout, an index chooses within one of them.
    bool NumbersAreBindings() const { return program_.version < SHADER_VERSION_TYPE::V5; }

    bool IsDeclaredUAV(uint32_t number) const
    {
        return NumbersAreBindings() && number < program_.uavs->GetMaxRegisters() &&
               program_.uavs->IsDeclared(number);
    }

    // An index outside of its array stays: what it reaches is for the hardware to say.
    bool IsElement(ILRegister kind, uint32_t number, uint32_t element) const
    {
        switch (kind) {
        case ILRegister::Temporary:
            // The comparison is unsigned, so a negative index turns into a huge one and falls
            // outside as well.
            return element < program_.indexedTemporaries->GetArraySize(number);
        case ILRegister::Input:
            return program_.inputs->IsDeclared(number + element);
        case ILRegister::Output:
            return program_.outputs->IsDeclared(number + element);
        default:
            return static_cast<int32_t>(element) >= 0;
        }
    }

    void ResolveDestinationIndex(CShaderInstruction& il, uint32_t d)
    {
        SShaderDestinationRegisterToken& token = il.GetDestinationRegister(d);
        if (replacing_ == Replacing::ControlPoint && token.hasIndirect)
            return ReplaceIndex(il.GetDestinationIndirectRegister(d));
        uint32_t index = token.hasIndirectOffset ? il.GetDestinationIndirectOffset(d) : 0;
        if (!token.hasIndirect || !FindIndex(il.GetDestinationIndirectRegister(d), index))
            return;
        if (token.kind == ILRegister::UAV) {
            if (!IsDeclaredUAV(token.number + index))
                return;
            // The index goes into the number of a UAV: u2 with offset 1 and a known 3 becomes u6,
            // with no offset left. Other registers keep their number and get the sum as a fixed
            // offset.
            token.number += index;
            token.hasIndirectOffset = false;
        } else if (IsElement(token.kind, token.number, index)) {
            token.hasIndirectOffset = true;
            il.SetDestinationIndirectOffset(d, static_cast<int32_t>(index));
        } else {
            return;
        }
        token.hasIndirect = false;
        changed_ = true;
    }

    void ResolveSourceIndex(CShaderInstruction& il, uint32_t s, SShaderSourceRegisterToken& token)
    {
        uint32_t index = token.hasIndirectOffset ? il.GetSourceIndirectOffset(s) : 0;
        if (!FindIndex(il.GetSourceIndirectRegister(s), index))
            return;
        // Bindings take the index into their number, arrays and constant buffers into the offset.
        // Kinds that are not listed keep their index.
        switch (token.kind) {
        case ILRegister::Sampler:
        case ILRegister::Resource:
        case ILRegister::UAV:
            if (!ChooseBinding(il, token.kind, token.number + index))
                return;
            token.number += index;
            token.hasIndirectOffset = false;
            break;
        case ILRegister::Temporary:
        case ILRegister::Input:
        case ILRegister::ConstantBuffer:
            if (!IsElement(token.kind, token.number, index))
                return;
            token.hasIndirectOffset = true;
            il.SetSourceIndirectOffset(s, static_cast<int32_t>(index));
            break;
        default:
            return;
        }
        token.hasIndirect = false;
        changed_ = true;
    }

    bool ChooseBinding(const CShaderInstruction& il, ILRegister kind, uint32_t number)
    {
        if (kind == ILRegister::UAV)
            return IsDeclaredUAV(number);
        if (kind == ILRegister::Sampler)
            return NumbersAreBindings() && program_.samplers->IsDeclared(number);
        // The type to check or to declare comes from the instruction, so one without a resource
        // type cannot choose.
        if (!NumbersAreBindings() || !OpcodeUsesSampler(il.GetHeader()) || !il.GetHeader().hasResourceType ||
            number >= program_.resources->GetMaxRegisters())
            return false;
        // A declared resource of another type is refused: an instruction for a 2D texture must not
        // end up at a cube.
        if (program_.resources->IsDeclared(number))
            return program_.resources->GetResourceType(number) == il.GetResourceType();
        // So this is more than a test: it may add a declaration to the program. Whether that
        // succeeded is asked of the table afterwards.
        program_.DeclareResource(number, {il.GetResourceType(), SHADER_RESOURCE_RETURN_TYPE::Float});
        return program_.resources->IsDeclared(number);
    }

    void ResolveSourceAccess(CShaderInstruction& il, uint32_t s, SShaderSourceRegisterToken& token)
    {
        uint32_t index = token.hasAccessOffset ? il.GetSourceAccessOffset(s) : 0;
        if (!FindIndex(il.GetSourceAccessRegister(s), index))
            return;
        // An access index on a constant buffer chooses which buffer is read, so it goes into the
        // number; if that buffer is not declared, the index stays.
        if (token.kind == ILRegister::ConstantBuffer && NumbersAreBindings() &&
            program_.constantBuffers->IsDeclared(token.number + index)) {
            token.number += index;
            token.hasAccessOffset = false;
        } else if (token.kind == ILRegister::Input) {
            token.hasAccessOffset = true;
            il.SetSourceAccessOffset(s, static_cast<int32_t>(index));
        } else {
            return;
        }
        token.hasAccess = false;
        changed_ = true;
    }

    SShaderILState& program_;
    const Replacing replacing_;
    bool& changed_;
    CKnownValues facts_;
    Array<const CShaderInstruction*> switches_; // that are open
};

ErrorCode Propagate(SShaderILState& program, Replacing replacing, bool& changed, SettledPrograms* settled)
{
    changed = false;
    ConstantPropagator propagator(program, replacing, changed);
    uint32_t at = 0;
    return ForEachFunction(program, [&](CShaderILFunction& function) {
        CShaderInstructionList* instructions = function.GetInstructions();
        if (!instructions)
            return ErrorCode::OutOfMemory;
        // Counts settled functions too, so a place means the same function in each call as long as
        // their order stays.
        const uint32_t place = at++;
        // The same list as last time has been through here already, so it is skipped without a
        // run.
        if (settled && settled->Get(place).Get() == instructions)
            return ErrorCode::Success;
        ErrorCode status = propagator.Run(*instructions);
        // A run that just decides conditions leaves other known values in place, and to note it as
        // settled would make a fuller run skip the function. The entry holds a reference to the
        // list, so no new list can take its address while it is compared.
        if (Ok(status) && settled && replacing != Replacing::Conditions)
            status = settled->SetAt(place, RefPtr(instructions));
        return status;
    });
}

} // namespace

ErrorCode PropagateILConstants(SShaderILState& program, bool replaceReads, bool& changed,
                               SettledPrograms* settled)
{
    return Propagate(program, replaceReads ? Replacing::Reads : Replacing::Instructions, changed, settled);
}

ErrorCode DecideILConditions(SShaderILState& program, SettledPrograms* settled)
{
    // Needed as a target and not looked at here; Propagate sets it before anything reads it.
    bool changed;
    return Propagate(program, Replacing::Conditions, changed, settled);
}

ErrorCode PropagateControlPointNumber(SShaderILState& program)
{
    bool changed;
    return Propagate(program, Replacing::ControlPoint, changed, nullptr);
}

} // namespace OXA
