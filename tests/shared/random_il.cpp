#include "shared/random_il.h"
#include "shared/draws.h"

#include "il/declarations_indexed_temp.h"
#include "il/il_state.h"
#include "shared/il_text.h"

#include <gtest/gtest.h>

namespace OXA::TestTools {
namespace {

// Few registers, so that instructions meet: r1 to r3 hold floats, r4 to r6 integers, r7 an index of the
// arrays, and r10 on the counters of loops.
constexpr uint32_t kArraySize = 4;
constexpr uint32_t kFirstCounter = 10;

class Writer : Draws
{
public:
    Writer(SShaderILState& program, uint32_t seed, const RandomILSetup& setup)
        : Draws(seed), program_(program), setup_(setup), statements_(seed)
    {
    }

    void Write()
    {
        const uint32_t functions = setup_.hasSubroutines ? 3 : 1;
        for (uint32_t function = 0; function < functions; ++function) {
            if (function != 0)
                Add("Label #" + Number(function));
            callees_ = functions - 1 - function;
            function_ = function;
            if (function == 0)
                WriteStart();
            Write(statements_.Block(setup_.depth));
            if (function == 0)
                for (uint32_t o = 0; o < 3; ++o)
                    Add((Below(4) ? "Move o" : "Int64ToInt o") + Number(o) + Mask() + " = r" + Number(o + 1));
            if (function != 0 || Below(2))
                Add("Return");
        }
        Add("EndProgram");
    }

private:
    static std::string Number(uint32_t number) { return std::to_string(number); }
    template <class... Texts>
    std::string OneOf(Texts... texts)
    {
        const std::string all[] = {texts...};
        return all[Below(sizeof...(texts))];
    }
    void Add(const std::string& line) { ParseIL(line, *program_.mainProgram); }

    // --- Operands

    std::string Mask() { return OneOf(".x", ".x", ".y", ".z", ".w", ".xy", ".xyz", "", "", ".yw"); }
    std::string Swizzle() { return OneOf("", "", "", ".x", ".x", ".y", ".z", ".yzxw", ".wzyx", ".xyyy"); }
    std::string FloatRegister() { return "r" + Number(1 + Below(3)); }
    std::string IntRegister() { return "r" + Number(4 + Below(3)); }
    std::string ArrayElement()
    {
        const uint32_t array = Below(3); // the last one is never chosen by an index
        return "x" + Number(array) +
               (array == 2 || Below(3) ? "[" + Number(Below(kArraySize)) + "]" : "[r7.x]");
    }
    std::string Float()
    {
        switch (Below(10)) {
        case 0:
            return OneOf("0", "1.0", "-0.5", "(1.0, 2.0, 0.5, 0)");
        case 1:
            return "v" + Number(Below(2)) + Swizzle();
        case 2:
            return OneOf("c" + Number(Below(2)), "cb" + Number(Below(2)) + "[" + Number(Below(3)) + "]",
                         "cb1[r7.x+" + Number(Below(2)) + "]") +
                   Swizzle();
        case 3:
            return ArrayElement() + Swizzle();
        case 4:
            return OneOf("-", "") + "|" + FloatRegister() + Swizzle() + "|";
        case 5:
            return "-" + FloatRegister() + Swizzle();
        case 6:
            if (setup_.readsOutputs)
                return Output() + Swizzle();
            [[fallthrough]];
        default:
            return FloatRegister() + Swizzle();
        }
    }
    std::string Int()
    {
        return Below(3) ? IntRegister() + Swizzle() : OneOf("0", "1", "3", "-2", "(1, 2, 3, 4)");
    }
    std::string Output() { return "o" + Number(Below(3)); }
    std::string FloatTarget()
    {
        return (Below(5) ? FloatRegister() : Below(4) ? ArrayElement() : Output()) + Mask();
    }
    std::string Comparison()
    {
        return OneOf(".Greater", ".Equal", ".GreaterEqual", ".Less", ".NotEqual", ".LessEqual");
    }
    std::string Test() { return OneOf(".Zero", ".NonZero"); }

    // --- Values

    void WriteStart()
    {
        ParseIL(R"(
            Move r1 = v0
            AddFloat r2 = v1.yzxw, c0
            Move r3 = c1.wzyx
            FloatToInt r4 = v0.yxwz
            FloatToInt r5 = v1
            FloatToInt r6 = c0.zzxy
            And r7.x = r4, 3
        )",
                *program_.mainProgram);
    }

    // Whatever goes wrong soon shows.
    void WriteTrace()
    {
        Add("StoreRaw u1 = " + Number(16 * stores_++) + ", " +
            OneOf(FloatRegister(), FloatRegister(), IntRegister(), "x2[" + Number(Below(kArraySize)) + "]"));
    }

    void WriteValues()
    {
        for (uint32_t i = 0, count = 1 + Below(4); i < count; ++i)
            Below(4) ? WriteOperation() : WriteSequence();
        if (callees_ != 0 && Below(6) == 0)
            Add("Call #" + Number(function_ + 1 + Below(callees_)));
        if (setup_.hasRecursion && function_ != 0 && Below(3) == 0)
            WriteRecursion();
        WriteTrace();
    }

    // Functions share their registers with those that they call: a few calls are enough to end all of them.
    void WriteRecursion()
    {
        ParseIL(R"(
            AddInt r8.x = r8.x, 1
            CompareInt.Less r9.x = r8.x, 6
            If.NonZero r9.x
        )",
                *program_.mainProgram);
        Add("Call #" + Number(1 + Below(function_)));
        Add("EndIf");
    }

    void WriteOperation()
    {
        switch (Below(18)) {
        case 0:
            return Add("MultiplyFloat sat " + FloatTarget() + " = " + Float() + ", " + Float());
        case 1:
            return Add("MultiplyAddFloat sat " + FloatTarget() + " = " + Float() + ", " + Float() + ", " +
                       Float());
        case 2:
            return Add(OneOf("AddFloat sat ", "MaximumFloat ", "MinimumFloat ") + FloatTarget() + " = " +
                       Float() + ", " + Float());
        case 3:
            return Add("CompareSelectFloat" + Comparison() + " " + FloatTarget() + " = " + Float() + ", " +
                       Float() + ", " + Float() + ", " + Float());
        case 4:
            return Add("ConditionalMove" + Test() + " " + FloatTarget() + " = " + Int() + ", " + Float() +
                       ", " + Float());
        case 5:
            return Add("CompareInt" + Comparison() + " " + IntRegister() + Mask() + " = " + Int() + ", " +
                       Int());
        case 6:
            return Add("CompareFloat" + Comparison() + " " + IntRegister() + Mask() + " = " + Float() + ", " +
                       Float());
        case 7:
            return Add(OneOf("AddInt ", "And ", "ShiftLeft ", "MaximumUInt ", "ShiftRightLogical ") +
                       IntRegister() + Mask() + " = " + Int() + ", " + Int());
        case 8:
            return Add("CompareSelectInt" + Comparison() + " " + IntRegister() + Mask() + " = " + Int() +
                       ", " + Int() + ", " + Int() + ", " + Int());
        case 9:
            return Add("And r7.x = " + Int() + ", " + Number(kArraySize - 1));
        case 10:
            return Add("DivideUInt " + IntRegister() + Mask() + ", null = " + Int() + ", " + Int());
        case 11:
            return Add("MultiplyUInt null, " + IntRegister() + Mask() + " = " + Int() + ", " + Int());
        case 12:
            Add("CompareInt" + Comparison() + " p0 = " + Int() + ", " + Int());
            return Add(OneOf("(p0) ", "(!p0.x) ", "(p0.y) ") + "AddFloat sat " + FloatTarget() + " = " +
                       Float() + ", " + Float());
        case 13:
        case 14:
            return Add("Move " + FloatTarget() + " = " + Float());
        case 15:
            return WriteCopy();
        case 16:
            return WriteRareOperation();
        default:
            return WriteMemoryOfArray();
        }
    }

    // Of all kinds, some of them for a part of the channels only.
    void WriteCopy()
    {
        const std::string predicate = OneOf("", "", "(p0) ", "(!p0.z) ");
        switch (Below(6)) {
        case 0:
            return Add(predicate + "MoveInt " + IntRegister() + Mask() + " = " + OneOf("", "-") +
                       IntRegister() + Swizzle());
        case 1:
            return Add(predicate + OneOf("MoveUInt ", "MoveInt ") + IntRegister() + Mask() + " = " +
                       OneOf(Int(), "c0" + Swizzle()));
        case 2:
            return Add("MoveInt64 " + IntRegister() + OneOf("", ".xy", ".zw") + " = " + Pairs());
        case 3:
            return Add("SwapConditional " + FloatRegister() + Mask() + ", r8" + OneOf(".y", ".yz") + " = " +
                       Int() + ", " + Float() + ", " + Float());
        case 4:
            return Add("PackComponents " + FloatRegister() + " = " + FloatRegister() + ".x, c1.y, " +
                       OneOf("1.0", "0", "c1.y") + ", " + FloatRegister() + ".z");
        default:
            return Add(predicate + "MoveFloat " + FloatTarget() + " = " + Float());
        }
    }

    std::string Pairs()
    {
        return OneOf(IntRegister(), IntRegister(), std::string("c0")) +
               OneOf("", "", ".xyxy", ".zwzw", ".zwxy");
    }

    void WriteRareOperation()
    {
        switch (Below(14)) {
        case 0:
            return Add(OneOf("NegateInt ", "Not ", "BitCount ") + IntRegister() + Mask() + " = " + Int());
        case 1:
            return Add(OneOf("DerivativeX ", "DerivativeYFine ") + FloatTarget() + " = " + Float());
        case 2:
            return Add("CompareSelectUInt" + Comparison() + " " + FloatTarget() + " = " + Int() + ", " +
                       Int() + ", " + Float() + ", " + Float());
        case 3:
            return Add("CompareUInt" + Comparison() + " " + IntRegister() + Mask() + " = " + Int() + ", " +
                       Int());
        case 4:
            return Add(OneOf("AddInt64 ", "SubtractUInt64 ") + IntRegister() + OneOf("", ".xy", ".zw") +
                       " = " + Pairs() + ", " + Pairs());
        case 5:
            return Add("Int64ToInt " + IntRegister() + Mask() + " = " + Pairs());
        case 6:
            return Add("DivideInt " + IntRegister() + Mask() + ", " + OneOf("r8.w", IntRegister() + Mask()) +
                       " = " + Int() + ", " + OneOf("3", "-1", "c1"));
        case 7:
            return Add(OneOf("Fraction ", "RoundDown ", "RoundNearestEven ", "SignFloat ") + FloatTarget() +
                       " = " + Float());
        case 8:
            return Below(2)
                       ? Add(OneOf("IntToFloat sat ", "UIntToFloat sat ") + FloatTarget() + " = " + Int())
                       : Add(OneOf("FloatToInt ", "FloatToUInt ") + IntRegister() + Mask() + " = " + Float());
        case 9:
            return Add(OneOf("BitFieldExtractUInt ", "BitFieldExtractInt ") + IntRegister() + Mask() + " = " +
                       OneOf("8", "1", Int()) + ", " + OneOf("0", "16", Int()) + ", " + Int());
        case 10:
            return Add("BitFieldInsert " + IntRegister() + Mask() + " = " + OneOf("8", "16", Int()) + ", " +
                       OneOf("0", "8", Int()) + ", " + Int() + ", " + Int());
        case 11:
            return Add("MoveDouble " + IntRegister() + OneOf("", ".xy", ".zw") + " = " + Pairs());
        case 12:
            return Add("ConditionalMoveDouble" + Test() + " " + IntRegister() + OneOf("", ".xy", ".zw") +
                       " = " + Int() + ", " + Pairs() + ", " + Pairs());
        default:
            return Add(OneOf("Dot2 sat ", "Dot3 sat ", "Dot4 sat ") + FloatTarget() + " = " + Float() + ", " +
                       Float());
        }
    }

    // Bytes from the array's beginning on.
    void WriteMemoryOfArray()
    {
        Add("ShiftLeft r9.y = r7.x, 4");
        const std::string place = OneOf("r9.y", "16", "0"), array = "x" + Number(Below(2));
        Below(2) ? Add("LoadIndexedTemporary " + FloatRegister() + Mask() + " = " + place + ", " + array)
                 : Add("StoreIndexedTemporary " + array + Mask() + " = " + place + ", " + FloatRegister());
    }

    // What rules look for, and what looks like it.
    void WriteSequence()
    {
        const std::string mask = OneOf(".x", ".xy", ".xyz", "");
        const std::string a = FloatRegister(), b = FloatRegister(), t = IntRegister();
        switch (Below(8)) {
        case 0:
            Add("MultiplyFloat " + a + mask + " = " + OneOf("v0", a, b + ".yzxw") + ", " +
                OneOf("c0", "0.5"));
            Add("AddFloat sat " + a + mask + " = " + OneOf("", "-", "-") + a + ", " +
                OneOf(Float(), a + Swizzle()));
            break;
        case 1:
            Add("CompareFloat" + Comparison() + " " + t + ".x = " + a + Swizzle() + ", 0");
            Add("If" + Test() + " " + t + ".x");
            Add("Move " + b + mask + " = " + Float());
            Add("Else");
            Add("Move " + OneOf(b + mask, FloatRegister() + mask) + " = " + Float());
            Add("EndIf");
            break;
        case 2:
            Add("ConditionalMove" + Test() + " " + a + mask + " = " + OneOf("0", "1", "(0, 1, 0, 1)") + ", " +
                a + ", " + b + Swizzle());
            break;
        case 3:
            Add("ExponentBase2 " + a + ".x = " + b + ".x");
            Add("ExponentBase2 " + a + ".y = " + OneOf(a, b) + OneOf(".x", ".y"));
            Add("RoundDown sat " + a + " = " + a); // whose products are exact
            break;
        case 4: {
            const std::string x = OneOf(a, a + ".x", "-" + a), y = OneOf(b, b + ".y", "0");
            const bool swaps = Below(2);
            Add("CompareSelectFloat" + Comparison() + " " + FloatRegister() + mask + " = " + x + ", " + y +
                ", " + (swaps ? y + ", " + x : x + ", " + y));
            break;
        }
        case 5: {
            const std::string m = OneOf(".x", ".y", ".xy"), s = Swizzle();
            Add("CompareFloat" + OneOf(".Greater", ".Less") + " " + OneOf(t, a) + m + " = " + a + s + ", " +
                b);
            Add("If.NonZero " + OneOf(t, a, "r4") + m);
            Add("Move " + b + m + " = " + a + s);
            Add("EndIf");
            // The condition is no number.
            Add("AddFloat sat " + a + " = " + a + ", 0");
            Add("AddFloat sat " + b + " = " + b + ", 0");
            break;
        }
        case 6:
            Add("Move " + a + mask + " = " + OneOf(a, a + ".x", b));
            break;
        default:
            for (uint32_t c = 0; c < 4; ++c)
                Add("LoadStructured " + a + "." + "xyzw"[c] + " = " +
                    OneOf("r4.x", "r4.x", "r4.x", a + ".x") + ", " + Number(4 * c) + ", u0.x");
            Add("AddFloat sat " + a + " = " + a + ", 0");
        }
    }

    // --- Flow

    void Write(const std::vector<Statement>& block)
    {
        for (const Statement& statement : block) {
            switch (statement.kind) {
            case Statement::kMix:
                WriteValues();
                break;
            case Statement::kIf:
                statement.form == 0 ? WriteSwitch(statement) : WriteIf(statement);
                break;
            case Statement::kLoop:
                WriteLoop(statement);
                break;
            default:
                WriteJump(statement);
            }
        }
    }

    std::string Condition() { return IntRegister() + OneOf(".x", ".y", ".w"); }

    void WriteIf(const Statement& s)
    {
        if (s.form % 3 == 0 && Below(4) == 0)
            Add(OneOf("If.NonZero p0.x", "If.Zero p0.y", "IfCompareUInt.Less r4.x, r5.x"));
        else if (s.form % 3 == 0)
            Add("IfCompareFloat" + Comparison() + " " + Float() + ", " + Float());
        else if (s.form % 3 == 1)
            Add("IfCompareInt" + Comparison() + " " + Condition() + ", " + OneOf("0", "1", "3"));
        else
            Add("If" + Test() + " " + (Below(8) ? Condition() : OneOf("0", "1")));
        if (Below(8))
            Write(s.body);
        if (!s.otherwise.empty()) {
            Add("Else");
            Write(s.otherwise);
        }
        if (s.form % 5 == 0)
            WriteReturn();
        Add("EndIf");
    }

    void WriteReturn()
    {
        if (Below(2))
            Add("ReturnConditional" + Test() + " " + OneOf(Condition(), "p0.x", "-p0.x"));
        else
            Add("Return");
    }

    void WriteSwitch(const Statement& s)
    {
        Add("And r6.x = " + Int() + ", 3");
        Add("Switch " + OneOf("r6.x", "r6.x", "1", "2", "3"));
        if (Below(4) == 0) { // of a single part
            Add(OneOf("Default", "Case 2"));
            Write(s.body);
            if (Below(2))
                Add("Break");
            return Add("EndSwitch");
        }
        Add("Case 1");
        Write(s.body);
        if (Below(2))
            Add("BreakConditional" + Test() + " " + Condition());
        if (Below(4))
            Add("Break");
        Add("Case 2");
        Add("Default");
        Write(s.otherwise);
        if (s.form % 2)
            WriteReturn();
        Add("Break");
        Add("EndSwitch");
    }

    void WriteLoop(const Statement& s)
    {
        const uint32_t number = kFirstCounter + loops_;
        loops_ += 3;
        const std::string counter = "r" + Number(number) + ".x", rounds = Number(s.value);
        const std::string t = "r" + Number(number + 1) + ".x", u = "r" + Number(number + 2) + ".x";
        switch (s.form % 5) {
        case 0:
            Add("Move " + counter + " = 0");
            Add("Loop");
            Add("AddInt " + counter + " = " + counter + ", 1");
            Add("CompareInt.Greater " + t + " = " + counter + ", " + rounds);
            Add("BreakConditional.NonZero " + t);
            Write(s.body);
            if (Below(3) == 0) {
                Add("ContinueConditional" + Test() + " " + t);
                Add(OneOf("Break", "BreakConditional" + Test() + " " + t));
            }
            Add("EndLoop");
            break;
        case 1:
            Add("Move " + counter + " = 0");
            Add("Loop");
            Add("CompareSelectInt" + OneOf(".Less ", ".LessEqual ") + t + " = " + counter + ", " + rounds +
                ", 1, 0");
            Add("CompareSelectInt.Equal " + u + " = " + t + ", 0, 1, 0");
            Add("BreakConditional.NonZero " + u);
            Add("AddInt " + counter + " = " + counter + ", 1");
            Write(s.body);
            if (Below(2))
                Add("Continue");
            Add("EndLoop");
            break;
        case 2:
            Add("Move " + counter + " = " + rounds);
            Add("WhileLoop.NonZero " + counter);
            Add("AddInt " + counter + " = " + counter + ", -1");
            Write(s.body);
            Add("EndWhileLoop");
            break;
        case 3:
            Add("Move " + counter + " = " + rounds);
            Add("RepeatLoop");
            Add("AddInt " + counter + " = " + counter + ", -1");
            Write(s.body);
            Add("EndRepeatLoop.Zero " + counter);
            break;
        default:
            Add("CountedLoop " + counter + " = 0, " + rounds + ", 1");
            Write(s.body);
            Add("EndCountedLoop");
        }
    }

    void WriteJump(const Statement& s)
    {
        const std::string jump = s.kind == Statement::kBreak ? "Break" : "Continue";
        if (s.value == 0)
            return Add(jump);
        if (s.form % 2)
            return Add(jump + "Conditional" + Test() + " " + Condition());
        Add("If" + Test() + " " + Condition());
        Add(jump);
        Add("EndIf");
    }

    SShaderILState& program_;
    const RandomILSetup setup_;
    StatementGenerator statements_;
    uint32_t function_ = 0;
    uint32_t callees_ = 0;
    uint32_t loops_ = 0;
    uint32_t stores_ = 0;
};

} // namespace

void WriteRandomProgram(SShaderILState& program, uint32_t seed, const RandomILSetup& setup)
{
    for (uint32_t array = 0; array < 3; ++array) {
        program.indexedTemporaries->Declare(array);
        program.indexedTemporaries->SetArraySize(array, kArraySize);
    }
    program.temporaries->Declare(0);
    program.temporaries->Declare(1000);
    for (uint32_t reg = 0; reg < 2; ++reg) {
        program.DeclareInput(reg, SHADER_USAGE::TextureCoordinate, SHADER_MASK::XYZW);
        program.constantRegisters->Declare(reg);
        program.DeclareConstantBuffer(reg);
    }
    program.DeclareOutput(0, SHADER_USAGE::Position, SHADER_MASK::XYZW);
    program.DeclareOutput(1, SHADER_USAGE::TextureCoordinate, SHADER_MASK::XYZW);
    program.DeclareOutput(2, SHADER_USAGE::TextureCoordinate, SHADER_MASK::XYZW, 1);
    program.DeclareUAV(0, SResourceProperties::Structured(16));
    program.DeclareUAV(1, SResourceProperties::Raw());
    Writer(program, seed, setup).Write();
}

} // namespace OXA::TestTools
