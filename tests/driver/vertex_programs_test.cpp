// Random vertex shaders: their kernels do what the program says, at every optimizer level.
#include "il/declarations_indexed_temp.h"
#include "shared/il_interpreter.h"
#include "shared/vertex_compile.h"

#include <random>

namespace OXA {
namespace {

using TestTools::ILInterpreter;
using TestTools::Vec4;
using TestTools::VertexCompile;
using TestTools::Vertices;
using enum ILRegister;
using Op = ILOpcode;
using Source = SShaderSourceRegisterToken;

// Binary digits in front of the point, and behind it.
struct Range
{
    // A range {w, f} stands for multiples of 2^-f whose magnitude is at most 2^w; the sign isn't
    // counted. So {3, 1} means halves from -8 to 8. The widest one in use, {18, 3}, needs 21
    // digits, which the 24 bits of a float's significand hold exactly.
    uint32_t whole = 0;
    uint32_t fraction = 0;

    // Both counts must fit on their own: {5, 0} doesn't fit {3, 1}, nor does {2, 2}.
    bool Fits(const Range& other) const { return whole <= other.whole && fraction <= other.fraction; }
    // For a result that may be either of two values. It takes the larger count on each side of the
    // point, so {3, 1} | {2, 3} is {3, 3}.
    Range operator|(const Range& o) const
    {
        return {std::max(whole, o.whole), std::max(fraction, o.fraction)};
    }
    // Digits add up on both sides: 4 * 8 is 32, and a half times a half is a quarter, so {2, 1} *
    // {3, 1} is {5, 2}.
    Range operator*(const Range& o) const { return {whole + o.whole, fraction + o.fraction}; }
    // One more digit for the carry. Both summands must lie in this range already, so callers widen
    // first.
    Range Sum() const { return {whole + 1, fraction}; }
};
// Must cover the floats that ExpectProgramRuns puts into inputs and constants: halves from -3.5 to
// 3.5.
constexpr Range kRead = {2, 1};
// What each float temporary may hold, by its number within the type. Each entry has to cover
// kRead, because Write fills the temporaries from inputs without a check.
constexpr Range kRanges[] = {{3, 1}, {3, 1}, {10, 3}, {18, 3}};

struct Operand
{
    Source source;
    // Counts for floats only. Read fills it for integers too, where nobody asks for it.
    Range range;
};
struct Operation
{
    Op opcode;
    const char* types; // of the result and the sources: i, f
    // Null where the result is an integer. An entry whose result is a float must have one, since
    // WriteOperation calls it without looking.
    Range (*range)(const std::vector<Operand>&) = nullptr;
};
// Starts from {0, 0}, which changes nothing in a union, and skips the sources in front of first.
Range Widest(const std::vector<Operand>& s, uint32_t first)
{
    Range widest;
    for (uint32_t i = first; i < s.size(); ++i)
        widest = widest | s[i].range;
    return widest;
}
constexpr auto kAny = [](const std::vector<Operand>& s) { return Widest(s, 0); };
// Only the last two sources can become the result. Those in front of them decide which one, so
// their ranges don't matter.
constexpr auto kSelected = [](const std::vector<Operand>& s) { return Widest(s, s.size() - 2); };
constexpr auto kSum = [](const std::vector<Operand>& s) { return Widest(s, 0).Sum(); };
constexpr auto kProduct = [](const std::vector<Operand>& s) { return s[0].range * s[1].range; };
// Two extra digits leave room for four products. Dot3 adds only three, but gets the same bound.
constexpr auto kDot = [](const std::vector<Operand>& s) { return (s[0].range * s[1].range).Sum().Sum(); };
// Floats turn into integers here, by comparing or converting, but no integer turns into a float:
// its bits could be anything and would break the ranges. In a conditional move of floats the
// integer is only the condition.
constexpr Operation kOperations[] = {
    {Op::Move, "ii"},
    {Op::AddInt, "iii"},
    {Op::SubtractUInt, "iii"},
    {Op::MultiplyInt, "-iii"},
    {Op::MaximumInt, "iii"},
    {Op::MinimumUInt, "iii"},
    {Op::And, "iii"},
    {Op::Or, "iii"},
    {Op::ExclusiveOr, "iii"},
    {Op::Not, "ii"},
    {Op::ShiftLeft, "iii"},
    {Op::ShiftRightLogical, "iii"},
    {Op::ShiftRightArithmetic, "iii"},
    {Op::ConditionalMove, "iiii"},
    {Op::CompareSelectInt, "iiiii"},
    {Op::CompareInt, "iii"},
    {Op::CompareUInt, "iii"},
    {Op::CompareFloat, "iff"},
    {Op::FloatToInt, "if"},
    {Op::Move, "ff", kAny},
    {Op::ConditionalMove, "fiff", kSelected},
    {Op::CompareSelectFloat, "fffff", kSelected},
    {Op::MaximumFloat, "fff", kAny},
    {Op::MinimumFloat, "fff", kAny},
    {Op::AddFloat, "fff", kSum},
    {Op::MultiplyFloat, "fff", kProduct},
    {Op::MultiplyAddFloat, "ffff", [](const auto& s) { return (kProduct(s) | s[2].range).Sum(); }},
    {Op::Dot3, "fff", kDot},
    {Op::Dot4, "fff", kDot},
    {Op::Fraction, "ff",
     [](const auto& s) {
         // What remains lies between 0 and 1, so no digits stay in front of the point.
         return Range{0, s[0].range.fraction};
     }},
    {Op::RoundDown, "ff",
     [](const auto& s) {
         // Rounding down can reach the bound but not pass it: -7.5, in {3, 1}, becomes -8.
         return Range{s[0].range.whole, 0};
     }},
};

// Writes arithmetic, branches and loops that end. Integer registers hold any bits. What a float register may
// hold is fixed, and so small that all sums and products are exact, in whatever order passes compute them.
class ProgramWriter
{
public:
    static constexpr uint32_t kValues = std::size(kRanges); // temporaries of each type: integers first
    static constexpr uint32_t kReads = 2;                   // inputs, and constants, likewise
    // Limits how deep branches and loops nest, and is also the number of loop counters that each
    // function owns.
    static constexpr uint32_t kDeepest = 3;
    static constexpr uint32_t kFunctions = 2;
    // Arrays of integers: one may find room in registers, the other one is too large.
    static constexpr uint32_t kArrays[] = {4, 64};
    // Also serves as a mask, less one, so it must be a power of two, and no larger than the
    // smallest array.
    static constexpr uint32_t kUsedElements = 4;
    // Temporaries 0 to 3 are integers, 4 to 7 floats, 8 to 16 loop counters: three for the main
    // program and three for each function. That makes 17 the index, and 18 and 19 the arrays.
    static constexpr uint32_t kIndex = 2 * kValues + (1 + kFunctions) * kDeepest; // temporaries
    static constexpr uint32_t kFirstArray = kIndex + 1;

    ProgramWriter(VertexCompile& vertex, uint32_t seed) : vertex_(vertex), random_(seed)
    {
        SShaderILState& program = *vertex.shader->program;
        for (uint32_t i = 0; i < kFirstArray; ++i)
            program.temporaries->Declare(i);
        for (uint32_t i = 0; i < std::size(kArrays); ++i) {
            program.indexedTemporaries->Declare(kFirstArray + i);
            program.indexedTemporaries->SetArraySize(kFirstArray + i, kArrays[i]);
            program.indexedTemporaries->AddChannelMask(kFirstArray + i, SHADER_MASK::XYZW);
        }
        for (uint32_t i = 0; i < 2 * kReads; ++i) {
            vertex.shader->DeclareInput(i, SHADER_USAGE::None, SHADER_MASK::XYZW);
            program.constantRegisters->Declare(i);
        }
        for (uint32_t i = 0; i < 2 * kValues; ++i)
            vertex.shader->DeclareOutput(i, SHADER_USAGE::TextureCoordinate, SHADER_MASK::XYZW, i);
    }

    void Write(uint32_t statements)
    {
        // Gives each temporary a value of its own type before anything reads it. For i = 5, 5 / 4
        // * 2 is 2, so a float comes from input 2 or 3.
        for (uint32_t i = 0; i < 2 * kValues; ++i)
            Add(Op::Move, {{Temporary, i}}, {{Input, i / kValues * kReads + Next(kReads)}});
        // Only these elements are ever accessed, so the rest of the large array can stay unset.
        for (uint32_t array = 0; array < std::size(kArrays); ++array)
            for (uint32_t i = 0; i < kUsedElements; ++i)
                MoveElement(array, true, {}, i);
        // Must be drawn before the main program is written, which may already call any of the
        // functions.
        functions_ = Next(1 + kFunctions);
        WriteStatements(statements, 0);
        for (uint32_t i = 0; i < 2 * kValues; ++i)
            Add(Op::Move, {{Output, i}}, {{Temporary, i}});
        // Keeps the main program from running on into the functions behind it.
        Add(Op::Return, {}, {});
        // Each calls only those behind it.
        for (nextFunction_ = 1; nextFunction_ <= functions_;) {
            // Gives the function counters of its own. If it shared them, a call from within a loop
            // could set the caller's counter anew, and that loop might not end.
            firstCounter_ += kDeepest;
            // Counting up before the body is written means that the body can't call itself or an
            // earlier function, so there is no recursion.
            AddLabeled(Op::Label, nextFunction_++);
            // Starts one level above the deepest, so that a function can hold a branch or loop,
            // but none within another.
            WriteStatements(1 + Next(5), kDeepest - 1);
            Add(Op::Return, {}, {});
        }
        Add(Op::EndProgram, {}, {});
    }

private:
    // Each choice of the writer is drawn here, from the seed. The bound must not be zero.
    uint32_t Next(uint32_t bound) { return static_cast<uint32_t>(random_() >> 8) % bound; }

    // One read in eight is a constant, one an input, and the others are temporaries of the wanted
    // type.
    Operand Read(bool isFloat)
    {
        Operand operand = {{}, kRead};
        const uint32_t kind = Next(8);
        if (kind == 0) {
            operand.source = {Constant, isFloat * kReads + Next(kReads)};
        } else if (kind == 1) {
            operand.source = {Input, isFloat * kReads + Next(kReads)};
        } else {
            const uint32_t value = Next(kValues);
            operand = {{Temporary, isFloat * kValues + value}, kRanges[value]};
        }
        if (Next(2))
            operand.source.swizzle = Next(2) ? SShaderSwizzle(Next(256)) : SShaderSwizzle::Replicate(Next(4));
        // Neither modifier makes a magnitude larger, so the range of the operand still holds.
        if (isFloat) {
            operand.source.negate = Next(4) == 0;
            operand.source.absolute = Next(6) == 0;
        }
        return operand;
    }

    void Add(const SShaderOpcodeToken& header,
             const std::vector<SShaderDestinationRegisterToken>& destinations,
             const std::vector<Source>& sources, uint32_t immediate = 0)
    {
        CShaderInstruction il;
        il.SetHeader(header);
        for (uint32_t i = 0; i < destinations.size(); ++i)
            il.SetDestinationRegister(i, destinations[i]);
        for (uint32_t i = 0; i < sources.size(); ++i) {
            il.SetSourceRegister(i, sources[i]);
            // An immediate source gets the same value in all of its channels.
            for (uint32_t c = 0; sources[i].kind == Immediate && c < kChannelCount; ++c)
                il.SetSourceImmediateValue(i, c, &immediate);
        }
        // A failed assertion leaves only this function, so the writer goes on with the next
        // instruction.
        ASSERT_TRUE(Ok(vertex_.shader->AddInstruction(il)))
            << "opcode " << static_cast<uint32_t>(header.opcode);
    }

    void AddLabeled(Op opcode, uint32_t label)
    {
        CShaderInstruction il;
        il.SetHeader(opcode);
        il.SetLabel(label);
        ASSERT_TRUE(Ok(vertex_.shader->AddInstruction(il)));
    }

    // By an index, or at a fixed place.
    void MoveElement(uint32_t array, bool writes, const Source& index, uint32_t offset)
    {
        // Callers pass an empty token for a fixed place, whose kind is None.
        const bool hasIndex = index.kind != None;
        const uint32_t number = kFirstArray + array;
        // An integer temporary in either direction. Elements hold any bits, which a float
        // temporary must not get.
        const uint32_t value = Next(kValues);
        SShaderDestinationRegisterToken destination{Temporary, writes ? number : value,
                                                    Next(2) ? 15 : 1 + Next(15)};
        Source source{Temporary, writes ? value : number};
        if (writes) {
            // A write to a fixed place covers all channels. Write relies on this to leave no
            // channel of the used elements unset.
            destination.writeMask = hasIndex ? destination.writeMask : 15;
            destination.hasIndirect = hasIndex;
            destination.hasIndirectOffset = !hasIndex;
        } else {
            source.hasIndirect = hasIndex;
            source.hasIndirectOffset = !hasIndex;
        }
        CShaderInstruction il;
        il.SetHeader(Op::Move);
        il.SetDestinationRegister(0, destination);
        il.SetSourceRegister(0, source);
        if (writes) {
            il.SetDestinationIndirectRegister(0, index);
            il.SetDestinationIndirectOffset(0, static_cast<int32_t>(offset));
        } else {
            il.SetSourceIndirectRegister(0, index);
            il.SetSourceIndirectOffset(0, static_cast<int32_t>(offset));
        }
        ASSERT_TRUE(Ok(vertex_.shader->AddInstruction(il)));
    }
    void WriteElementAccess()
    {
        const uint32_t array = Next(std::size(kArrays));
        if (Next(3) == 0)
            return MoveElement(array, Next(2), {}, Next(kUsedElements));
        // Whatever the source holds, each channel of the index is then 0 to 3, which lies within
        // both arrays. It is computed anew before each use.
        Add(Op::And, {{Temporary, kIndex}}, {Scalar(false), {Immediate, kChannelCount}}, kUsedElements - 1);
        MoveElement(array, Next(2), {Temporary, kIndex, SShaderSwizzle::Replicate(Next(4))}, 0);
    }

    // Draws a comparison and a test for any opcode, so that callers don't have to know which ones
    // look at them.
    SShaderOpcodeToken Testing(Op opcode)
    {
        SShaderOpcodeToken header = opcode;
        header.comparison = static_cast<ILComparison>(1 + Next(6));
        header.test = Next(2) ? ILTest::Zero : ILTest::NonZero;
        return header;
    }

    void WriteOperation()
    {
        const Operation& operation = kOperations[Next(std::size(kOperations))];
        const char* types = operation.types;
        // A leading dash marks an opcode that writes the high half of its result first. That half
        // goes to the null register below, and the letters start one later.
        const bool hasHighHalf = *types == '-';
        types += hasHighHalf;
        const bool isFloat = *types == 'f';
        std::vector<Operand> operands;
        std::vector<Source> sources;
        for (const char* type = types + 1; *type; ++type) {
            operands.push_back(Read(*type == 'f'));
            sources.push_back(operands.back().source);
        }
        const uint32_t value = Next(kValues);
        // Draws a whole new operation if the result could leave the range of its target. A product
        // of two {3, 1} is {6, 2}: too wide for value 0 with {3, 1}, but fine for value 2 with
        // {10, 3}. Integer results pass at once, which ends the search.
        if (isFloat && !operation.range(operands).Fits(kRanges[value]))
            return WriteOperation();
        SShaderDestinationRegisterToken destination{Temporary, isFloat * kValues + value};
        // Channels that the mask leaves out keep their old value, which was in range. The mask is
        // never empty.
        destination.writeMask = Next(2) ? 15 : 1 + Next(15);
        // Clamps to 0 to 1, which lies within each of the ranges.
        destination.saturate = isFloat && Next(8) == 0;
        if (hasHighHalf)
            Add(Testing(operation.opcode), {{Null, 0}, destination}, sources);
        else
            Add(Testing(operation.opcode), {destination}, sources);
    }

    void WriteBranch(uint32_t depth)
    {
        if (Next(2))
            Add(Testing(Op::IfCompareFloat), {}, {Scalar(true), Scalar(true)});
        else
            Add(Testing(Op::If), {}, {Scalar(false)});
        WriteStatements(1 + Next(4), depth + 1);
        if (Next(2)) {
            Add(Op::Else, {}, {});
            WriteStatements(1 + Next(4), depth + 1);
        }
        Add(Op::EndIf, {}, {});
    }
    // Drops the range, as no caller stores the value in a float temporary. One channel is
    // repeated, so all channels agree on it.
    Source Scalar(bool isFloat)
    {
        Source source = Read(isFloat).source;
        source.swizzle = SShaderSwizzle::Replicate(Next(4));
        return source;
    }

    // Counts down in a temporary that nobody else writes.
    void WriteLoop(uint32_t depth)
    {
        // Nested loops differ in depth and so in counter. Loops behind one another at the same
        // depth share one, which each of them sets anew.
        const SShaderDestinationRegisterToken counter{Temporary, firstCounter_ + depth};
        const Source count{Temporary, firstCounter_ + depth, SShaderSwizzle::XXXX};
        SShaderOpcodeToken leave = Op::BreakConditional;
        leave.test = ILTest::Zero;
        Add(Op::Move, {counter}, {{Immediate, kChannelCount}}, 1 + Next(3));
        Add(Op::Loop, {}, {});
        // Leaves before the body once the count is zero. A start of 3 runs the body for 3, 2 and 1
        // at most.
        Add(leave, {}, {count});
        // Adding 0xFFFFFFFF subtracts one. It comes before the random statements, so no path
        // through the body can miss it.
        Add(Op::AddInt, {counter}, {count, {Immediate, kChannelCount}}, 0xFFFFFFFF);
        WriteStatements(1 + Next(5), depth + 1);
        // May leave the loop early, but can't prolong it.
        if (Next(2))
            Add(Testing(Op::BreakConditional), {}, {Scalar(false)});
        WriteStatements(Next(3), depth + 1);
        Add(Op::EndLoop, {}, {});
    }

    void WriteStatements(uint32_t count, uint32_t depth)
    {
        for (uint32_t i = 0; i < count; ++i) {
            // Kinds without a branch of their own become plain operations, and so do branches and
            // loops at the deepest level, which ends the recursion. A call needs a function with a
            // higher label: with two functions, the first can call only the second, and the second
            // none.
            const uint32_t kind = Next(14);
            if (kind == 0 && depth < kDeepest)
                WriteBranch(depth);
            else if (kind == 1 && depth < kDeepest)
                WriteLoop(depth);
            else if (kind == 3 && nextFunction_ <= functions_)
                AddLabeled(Op::Call, nextFunction_ + Next(functions_ - nextFunction_ + 1));
            else if (kind == 4)
                WriteElementAccess();
            else
                WriteOperation();
        }
    }

    VertexCompile& vertex_;
    std::mt19937 random_;
    uint32_t firstCounter_ = 2 * kValues;
    uint32_t functions_ = 0;
    uint32_t nextFunction_ = 1; // that may be called here
};

void ExpectProgramRuns(RenderCoreFamily family, OPTIMIZER_LEVEL level, uint32_t seed, uint32_t statements)
{
    SCOPED_TRACE(testing::Message() << "family " << static_cast<uint32_t>(family) << ", level "
                                    << static_cast<uint32_t>(level) << ", seed " << seed);
    VertexCompile vertex(family);
    ProgramWriter(vertex, seed).Write(statements);

    // A generator of its own, so the values don't depend on how many draws the writer made.
    std::mt19937 random(seed);
    const auto choose = [&](uint32_t index) {
        Vec4 value;
        // Integers from -2 to 4, kept as bits in a float: 0 - 2 wraps to 0xFFFFFFFE. Floats are
        // halves from -3.5 to 3.5, as kRead says.
        for (float& component : value)
            component = index < ProgramWriter::kReads
                            ? std::bit_cast<float>(static_cast<uint32_t>(random() % 7) - 2)
                            : (static_cast<float>(random() % 15) - 7) / 2;
        return value;
    };
    for (uint32_t i = 0; i < 2 * ProgramWriter::kReads; ++i) {
        vertex.constants[i] = choose(i);
        // Both vertices share the constants but have inputs of their own, so they may take
        // different branches in the same thread.
        vertex.inputs[i] = {choose(i), choose(i)};
    }
    // One interpreter for each vertex. They run before Compile, so what they expect comes from the
    // program as it was written.
    ILInterpreter expected[] = {ILInterpreter(*vertex.shader->program),
                                ILInterpreter(*vertex.shader->program)};
    for (uint32_t v = 0; v < 2; ++v) {
        for (const auto& [number, value] : vertex.constants)
            expected[v].registers[{Constant, number}] = std::bit_cast<ILInterpreter::Vector>(value);
        for (const auto& [number, values] : vertex.inputs)
            expected[v].registers[{Input, number}] = std::bit_cast<ILInterpreter::Vector>(values[v]);
        expected[v].Run();
    }

    ASSERT_EQ(vertex.Compile(level), ErrorCode::Success);
    const Vertices vertices = vertex.Run();
    // The outputs of a vertex start behind two slots of header.
    constexpr uint32_t kHeader = 2;
    for (uint32_t v = 0; v < 2; ++v) {
        for (uint32_t i = 0; i < 2 * ProgramWriter::kValues; ++i) {
            const ILInterpreter::Vector& value = expected[v].registers[{Output, i}];
            for (uint32_t c = 0; c < kChannelCount; ++c) {
                const uint32_t found = vertices.Bits(v, kHeader + i, c);
                // In float outputs, 0 and -0 count as equal: 0x80000000 has no bits left once the
                // sign is masked off. Integers must match in every bit.
                const bool areZero = i >= ProgramWriter::kValues && ((found | value[c]) & 0x7FFFFFFF) == 0;
                if (found != value[c] && !areZero)
                    ADD_FAILURE() << "vertex " << v << ", output " << i << "."
                                  << "xyzw"[c] << " is " << std::hex << found << " instead of " << value[c];
            }
        }
    }
}

TEST(VertexPrograms, DoWhatTheySay)
{
    constexpr uint32_t kPrograms = 100;
    // Family follows seed modulo 2 and level seed modulo 3, so any six seeds in a row cover all
    // six pairs. Programs have 4 to 53 statements at the top level.
    for (uint32_t seed = 1; seed <= kPrograms; ++seed)
        ExpectProgramRuns(seed % 2 ? RenderCoreFamily::FamA : RenderCoreFamily::FamB,
                          static_cast<OPTIMIZER_LEVEL>(seed % 3), seed, 4 + seed % 50);
}

} // namespace
} // namespace OXA
