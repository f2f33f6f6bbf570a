// Small programs, one for each thing that a program may say. Those that random programs found are here too.
#include "semantic/forced_allocator.h"
#include "semantic/random_program.h"
#include "semantic/shader_program.h"
#include "shared/platform.h"

#include <gmock/gmock.h>

namespace OXA {
namespace {

using TestTools::ILInterpreter;

// Runs small shader programs, written as text, through the compiler for many targets and checks
// that the compiled code computes what the text says. Tables and generated strings supply the
// texts as Rows, and ExpectSoundPrograms parses each one into a ShaderProgram. That program is
// then asked for its Fault on a series of CompileTargets, where an empty string means success. One
// test runs its own loop instead, to switch a single compile option at a time. The parameterised
// suite repeats the tables while a ForcedAllocator object lives around the calls.
struct Row
{
    // Goes into the trace of a failing check and decides nothing about how the program is compiled
    // or run.
    const char* name;
    // Points to text that the row doesn't own. The tables use string literals, but the generated
    // programs hand over the buffer of a std::string, which must then neither change nor go away
    // while the rows are in use.
    const char* text;
    // Rows may leave it out, as most do. Where it is true, ExpectSoundPrograms skips the targets
    // that set sharesFunctions and still checks the row on the others.
    bool isRecursive = false; // which code that callers share can't be
};

// Both stages run these rows, so what needs neighbouring pixels or discards them belongs into
// kPixelPrograms. A new row must end for whatever values the registers start with. Counters are
// therefore masked or set first, and an index is masked to fit its array. Endless loops stand
// behind a condition that can't hold: r4.x is doubled after its mask, hence even, and never equals
// 3. The recursive rows shift r4 right before they call again, so that the depth stays bounded.
// With a step above 1, a row's position also picks its targets, so an inserted row moves all those
// behind it to others.
const Row kPrograms[] = {
    {"swizzles and masks", R"(
        Move r0.xz = r1.wzyx
        Move r0.y = -|r1.z|
        AddFloat r2 = r0.xxyy, r0.wzyx
        Move r1.yw = r1.wy)"},
    {"products with two terms that aren't zero", R"(
        Dot4 r0 = r0, (2.0, 0, 0, 3.0)
        Dot3 r1 = (0, 1.5, -1.0, 0), r1)"},
    {"sizes of integers by powers of two", R"(
        And r1 = r6, 0
        MultiplyAddInt r4 = |r5|, 4, r1
        MultiplyAddInt r0 = 8, -|r5.wzyx|, r1
        CompareInt.Less p0 = r5, r6
        (p0) MultiplyAddInt r6.xz = -|r6|, (2, 2, 2, 2), r1
        MultiplyInt null, r2 = |r5|, 16
        Or r1 = r1, 8
        DivideInt r3, r5 = |r5|, r1
        DivideInt r1, null = -|r6.wzyx|, 4)"},
    {"a register is its own source", R"(
        Move r0 = r0.yzwx
        AddInt r4.xy = r4.yx, -r4.zw)"},
    {"unsigned numbers read as signed ones", R"(
        MaximumUInt r6 = r5, r4
        AddInt r5 = |r6|, 1
        ShiftRightInt r4 = r5, |r6|)"},
    {"sizes of maxima", R"(
        MaximumInt r5 = r4, 3
        MoveInt r5 = |r5|
        MaximumInt r6 = r4, -3
        MoveInt r6 = |r6|
        MaximumFloat r1 = r0, (1.0, 2.0, 0.5, 4.0)
        Move r2 = |r1|
        MaximumFloat r1 = r0, (1.0, -2.0, 0.5, 4.0)
        Move r3 = |r1|)"},
    {"sizes of products in sums", R"(
        MultiplyFloat r0.xy = r1, r2
        AddFloat r0.xy = |r0|, r3)"},
    {"a comparison of floats chooses integers with signs", R"(
        CompareFloat.Less r6.x = r0.x, 0
        If.NonZero r6.x
            MoveInt r5 = -r4
        Else
            MoveInt r5 = r4
        EndIf)"},
    {"loops that count to 0, and from 0", R"(
        MoveInt r4.x = -6
        Loop
            AddInt r4.x = r4.x, 2
            BreakConditional.Zero r4.x
            AddInt r5 = r5, r4.x
        EndLoop
        Move r0.x = 0
        Loop
            AddFloat r0.x = r0.x, 1.0
            CompareFloat.GreaterEqual r4.y = r0.x, 5.0
            BreakConditional.NonZero r4.y
            AddInt r6 = r6, 3
        EndLoop)"},
    {"constants", R"(
        AddFloat r0 = c0, c1.wzyx
        AddFloat r1 = c3, c2.x
        AddInt r4 = c4, (1, 2, -3, 0))"},
    {"a zero of 64 bits among others", R"(
        MaskedByteDifferenceSum r4 = r5, r4, r6
        MoveUInt r9 = (0, 1071644672, 0, 0)
        MaximumDouble r7 = r9.zwzw, r8)"},
    {"constant bit fields", R"(
        BitFieldExtractUInt r4 = (8, 0, 12, 5), (0, 7, 20, 30), r5
        BitFieldExtractInt r5 = (8, 0, 12, 5), (0, 7, 20, 30), r6
        BitFieldExtractUInt r6.xy = 9, 0, r4.zw
        BitFieldExtractInt r6.zw = 31, 24, r5.yx)"},
    {"constant bit fields of some components", R"(
        CompareFloat.Less p0 = r0, r1
        (p0) BitFieldExtractUInt r4 = (8, 0, 12, 31), (0, 7, 20, 0), r5
        (p0.yzwx) BitFieldExtractUInt r4.xz = 24, 24, r6
        (p0) BitFieldExtractInt r5 = (8, 0, 12, 31), (0, 7, 20, 0), -|r6|
        (!p0) BitFieldExtractInt r6 = 0, 7, r6)"},
    {"the least number is its own opposite", R"(
        Or r4 = r4, 1
        ShiftLeft r4 = r4, 31
        NegateInt r4 = r4
        CompareInt.Less r0 = 3, r4
        MaximumInt r1 = r4, 3)"},
    {"sums of integers that are 0", R"(
        Or r4 = r4, 1
        ShiftLeft r4 = r4, 31
        Move r5 = r4
        If.NonZero r6.x
            AddInt r5 = r5, (0, 1, 2, 0)
        EndIf
        AddInt r6 = r4, r5
        CompareInt.Equal r0 = r6, 0
        NegateInt r6 = r5
        AddInt r6 = r4, r6
        CompareInt.NotEqual r2 = r6, 0
        NegateInt r6 = r4
        AddInt r6 = r6, 2
        CompareInt.Equal r4 = r6, -2147483646)"},
    {"parts of integers as numbers", R"(
        BitFieldExtractInt r1 = 8, (0, 8, 16, 24), r4
        IntToFloat r0 = r1
        IntToFloat sat r1.xz = -r1
        BitFieldExtractInt r2 = 16, (0, 16, 8, 16), c5
        IntToFloat r3 = -|r2.wzyx|
        ShiftRightLogical r5 = r6, (24, 16, 24, 16)
        CompareInt.Less p0 = r4, r5
        (p0) UIntToFloat r2 = r5
        IntToFloat r6 = -r5)"},
    {"parts of integers that change before they are read", R"(
        MoveInt r5.x = 3
        Loop
            BitFieldExtractInt r1 = 16, 16, r4
            ShiftRightLogical r2 = r4, 24
            MultiplyAddInt r4 = r4, 77, r6
            If.NonZero r6.y
                IntToFloat r0 = r1
                UIntToFloat r3 = r2
            EndIf
            AddInt r5.x = r5.x, -1
            BreakConditional.Zero r5.x
        EndLoop)"},
    {"products with 1 or 0", R"(
        CompareFloat.Less r4 = r0, r1
        And r5 = r4, 1065353216
        MultiplyFloat r3 = r5, r2
        MultiplyFloat sat r0 = r2, r5
        MultiplyFloat r1 = r5.yxwz, -|r1|
        MultiplyFloat r6 = r5, 3.0
        CompareFloat.Greater r4 = -r3, 0
        MoveFloat sat r2 = r3
        MaximumFloat r3 = -r3, r1)"},
    {"predicates that say the opposite of a result", R"(
        CompareInt.GreaterEqual r4 = r5, r6
        CompareInt.Equal p0 = r4, 0
        (p0.wzyx) MaximumFloat r0 = r0, r1
        (!p0) ConditionalMove.NonZero r1 = r5, r0, r2
        (p0.x) DivideInt r5, r6 = r5, 7
        MoveInt r5.x = 3
        Loop
            (p0.y) AddInt r6 = r6, r5
            If.NonZero p0.z
                (!p0) AddFloat sat r0 = r0, r1
            Else
                CompareInt.Less r4 = r6, r5
                CompareInt.Equal p0.xy = r4, 0
            EndIf
            AddInt r5.x = r5.x, -1
            BreakConditional.Zero r5.x
        EndLoop
        (p0) CompareInt.Less r2 = r5, r6)"},
    {"scaled by one constant after the other", R"(
        MultiplyFloat r0 = r0, c0.y
        MultiplyFloat r0 = r0, c1
        MultiplyFloat r1 = r1, -|c1.x|
        MultiplyFloat sat r1 = -c0, r1
        AddFloat r2 = c2, r2
        AddFloat r2.xyz = -c2.z, r2
        MultiplyFloat r3 = c1, r3.yyzz
        MultiplyAddFloat r3 = r3, c2.x, r2)"},
    {"three products and a summand", R"(
        Dot3 r3 = r0, r1
        AddFloat r2 = r3, r0.w
        Dot3 r3.xy = -r0, r1.yzxw
        AddFloat r3.xyw = r1.w, r3.xyyx
        Dot3 r4 = |r0|, r1
        AddFloat sat r1.yz = r4.w, r0.w
        AddFloat r0 = r4, |r0.y|)"},
    {"a constant of which somebody takes a half", R"(
        MoveUInt r4 = (15360, 16384, 16896, 17408)
        MoveInt r5 = r4
        Move o1 = r5
        HalfToFloat o2 = o1)"},
    {"constants of 64 bits among others that are read together", R"(
        Move r0.xyz = cb7[1].yzww
        AddDouble r7 = r7, cb7[1].zwzw
        Move r1.x = cb7[2].y
        Move r2.xy = cb7[2].xw
        MultiplyDouble r8 = r8, cb7[2].xyxy)"},
    {"products of 64 bits that are added", R"(
        MultiplyDouble r9 = r7, r8
        AddDouble r9 = -r9, r8
        MultiplyDouble r10 = -r8, r7.zwxy
        AddDouble r7 = r7, |r10.zwxy|
        MultiplyDouble r10.zw = r9, r8
        AddDouble r8 = r10.zwzw, -r9.xyxy)"},
    {"constants that are divided", R"(
        MoveInt r4 = (7, -7, 2147483647, -2147483648)
        DivideInt r5, r6 = r4, (-2, 2, -1, 3)
        DivideUInt r4, r0 = r4, (3, 5, 7, 2147483647))"},
    {"buffers that the program chooses", R"(
        MoveInt r10.x = 1
        And r10.y = r4, 1
        AddFloat r0 = cb0[2]@[r10.x], cb1
        Move r1 = cb0@[r10.y])"},
    {"a buffer that each round of a loop chooses", R"(
        And r4.x = r4.z, 3
        MoveInt r10 = 0
        Loop
            Move r1 = cb0@[r10.y]
            AddFloat r2.xy = cb0[2]@[r10.y], r0.x
            Move r3 = -cb0[1]@[r10.y]
            IfCompareUInt.GreaterEqual r10.x, r4.x
                Break
            EndIf
            AddInt r10.x = r10.x, 1
            And r10.y = r10.x, 1
        EndLoop
        AddFloat r0 = r1, r2.xyxy
        AddFloat r2 = r2, cb1
        AddFloat r3 = r3, r0)"},
    {"64 bits made of two numbers", R"(
        Move r8.xy = r7.yw
        MoveDouble r9.zw = r8.xyxy
        Move r8 = r7.yxwz
        MaximumDouble r8 = r8, r7
        Move r7 = c7.w
        MoveDouble r7 = r7)"},
    {"predicates", R"(
        CompareFloat.Less p0 = r0, r1
        (p0) Move r2 = r0
        (!p0.y) Move r2.xw = r1
        (p0.z) AddFloat sat r1 = r0, r1)"},
    {"predicates in another order", R"(
        CompareFloat.Less p0 = r0, r1
        (p0.yxwz) Move r2 = r0
        (!p0.xxzz) AddFloat sat r1.yzw = r0, r1
        (p0.wzyx) CompareInt.Less p0.xyz = r4, r5
        (p0.xxyy) MultiplyInt r5.xy, r6 = r4, r5
        (p0) Move r0 = r1)"},
    {"one of two results under a predicate", R"(
        CompareInt.Less p0 = r4, r5
        (p0) MultiplyUInt r5, r6 = r4, r5
        (!p0) MultiplyInt r4, r2 = r4, r5
        Move r6 = r4
        Move r4 = r0
        (p0) AddCarryUInt r5, r2 = r5, r6
        (!p0) DivideUInt r6, r7 = r5, r6
        Move r2 = r0
        Move r7 = r0)"},
    {"conditions in registers", R"(
        CompareFloat.GreaterEqual r4 = r0, r1
        ConditionalMove.NonZero r2 = r4, r0, r1
        And r5 = r4, 1)"},
    {"nested ifs", R"(
        If.NonZero r4.x
            If.Zero r5.y
                Move r0 = r1
            Else
                Move r0.x = r1.y
                IfCompareInt.Less r4.y, r5.z
                    Move r1 = r2
                EndIf
            EndIf
        Else
            IfCompareFloat.Greater r1.x, r2.x
                Move r0 = r2
            EndIf
        EndIf)"},
    {"loops with breaks", R"(
        And r4 = r4, 7
        MoveInt r5 = 0
        Loop
            IfCompareUInt.GreaterEqual r5.x, r4.x
                Break
            EndIf
            AddInt r5 = r5, (1, 2, 3, 4)
            Loop
                AddInt r6 = r6, r5
                BreakConditional.Zero r5.y
                BreakCompareFloat.NotEqual r0.x, r1.x
                Break
            EndLoop
            IfCompareInt.Equal r5.x, 3
                Continue
            EndIf
            AddInt r5.x = r5.x, 1
        EndLoop)"},
    {"counted loops", R"(
        MoveInt r4 = 0
        CountedLoop r5.x = 1, 10, 3
            AddInt r4 = r4, r5.x
        EndCountedLoop
        MoveInt r5 = 4
        RepeatLoop
            AddInt r5 = r5, -1
        EndRepeatLoop.Zero r5.x)"},
    {"loops whose ends belong to others", R"(
        And r4 = r4, 3
        MoveInt r10.x = 0
        Loop
            CompareInt.GreaterEqual r10.y = r10.x, 5
            BreakConditional.NonZero r10.y
            AddInt r5 = r5, r4
            AddInt r10.x = r10.x, 1
        EndRepeatLoop.Zero r4.x
        RepeatLoop
            AddInt r6 = r6, r4
            AddInt r10.x = r10.x, -1
            IfCompareInt.LessEqual r10.x, 0
                Break
            EndIf
            ContinueConditional.NonZero r4.y
            AddInt r6.x = r6.x, 7
        EndLoop)"},
    {"counted loops take their numbers from the first component that a source names", R"(
        And r6 = r4, 3
        AddInt r6 = r6, (1, 2, 3, 4)
        CountedLoop r5.y = r6, 12, r6.zwxy
            AddInt r4 = r4, r5.y
        EndCountedLoop
        CountedLoop r5.z = 0, r6, 1
            AddInt r4 = r4, r5.z
        EndCountedLoop)"},
    {"results that nobody wants", R"(
        CompareInt.Less p0 = r4, r5
        (p0) AddFloat null = r0, r1
        Move null = r0
        MultiplyInt null, r4.x = r4, r5
        MultiplyInt null, null = r4, r5
        (!p0) CompareInt.Less null = r4, r5
        ConditionalMove.Zero null = r4, r5, r6
        Dot3 null = r0, r1
        AddDouble null = r7, r8
        MoveDouble null = r8)"},
    {"the first component of a counter decides", R"(
        CountedLoop r5.yz = 2, 9, 1
            AddInt r4 = r4, r5.y
            AddInt r5.z = r5.z, 2
        EndCountedLoop)"},
    {"repeat loops with a continue", R"(
        And r4 = r4, 3
        AddInt r4 = r4, 1
        RepeatLoop
            AddInt r4.x = r4.x, -1
            RepeatLoop
                AddInt r5 = r5, r4
                Break
            EndRepeatLoop.Zero r5.x
            ContinueConditional.NonZero p0.y
            AddInt r6 = r6, r4
        EndRepeatLoop.Zero r4.x)"},
    {"switches", R"(
        And r4 = r4, 7
        MoveInt r5.x = 5
        WhileLoop.NonZero r5.x
            AddInt r5.x = r5.x, -1
            AddInt r4.x = r4.x, 1
            Switch r4.x
            Case 1
            Case 6
                AddInt r6 = r6, 1
                Switch r4.y
                Case 4
                    Continue
                Default
                    Break
                EndSwitch
            Case 2
                AddInt r6 = r6, r6
                Break
            Default
                ExclusiveOr r6 = r6, 85
                ContinueConditional.NonZero p0.x
            Case 3
                AddInt r6.y = r6.y, 9
                BreakConditional.Zero r5.x
                AddInt r6.z = r6.z, 7
            EndSwitch
            AddInt r6.w = r6.w, 3
        EndWhileLoop)"},
    {"calls", R"(
        Call #1
        If.NonZero r4.x
            Call #2
        EndIf
        Label #1
        Move r0 = r1
        Call #2
        Return
        Label #2
        AddFloat r1 = r1, 1.0
        Return)"},
    {"calls under conditions", R"(
        CallConditional.NonZero r4.z #1
        CompareInt.Less p0 = r4, r5
        CallConditional.Zero p0.y #1
        Label #1
        AddInt r6 = r6, r4
        CallConditional.Zero r4.x #2
        Return
        Label #2
        Move r0 = r1
        Return)"},
    {"an endless loop that nobody enters", R"(
        And r4.x = r4.x, 7
        AddInt r4.x = r4.x, r4.x
        IfCompareInt.Equal r4.x, 3
            Loop
                AddInt r5 = r5, 1
            EndLoop
        EndIf
        AddInt r6 = r6, r4)"},
    {"an endless loop at the end of another one, which all leave before", R"(
        And r4.x = r4.x, 7
        AddInt r4.x = r4.x, r4.x
        Loop
            AddInt r6 = r6, r4
            CompareInt.NotEqual r5.x = r4.x, 3
            BreakConditional.NonZero r5.x
            Loop
                AddInt r5 = r5, 1
            EndLoop
        EndLoop
        AddInt r6 = r6, r4)"},
    {"an endless loop at the end of a function, which all leave before", R"(
        And r4.x = r4.x, 7
        AddInt r4.x = r4.x, r4.x
        Call #1
        Label #1
        AddInt r6 = r6, r4
        CompareInt.NotEqual r5.x = r4.x, 3
        ReturnConditional.NonZero r5.x
        Loop
            AddInt r5 = r5, 1
        EndLoop
        Return)"},
    {"arms that end in endless loops, which all leave before", R"(
        And r4.x = r4.x, 7
        AddInt r4.x = r4.x, r4.x
        CompareInt.Equal r5.x = r4.x, 3
        If.NonZero r5.x
            If.NonZero r4.y
                Loop
                    AddInt r5 = r5, 1
                EndLoop
            Else
                Loop
                    AddInt r6 = r6, 1
                EndLoop
            EndIf
        EndIf
        And r4.y = r4.y, 1
        Loop
            If.NonZero r4.y
                BreakConditional.Zero r5.x
                Loop
                    AddInt r6 = r6, 1
                EndLoop
            Else
                MultiplyAddUInt r6 = r6, r4.z, r5
            EndIf
            AddInt r4.y = r4.y, 1
        EndLoop)"},
    {"a function that begins with a loop", R"(
        And r4.x = r4.x, 3
        AddInt r4.x = r4.x, 1
        Call #1
        If.NonZero r4.y
            MoveInt r4.x = 2
            Call #1
        EndIf
        Label #1
        RepeatLoop
            AddInt r4.x = r4.x, -1
            AddInt r6 = r6, r4
        EndRepeatLoop.Zero r4.x
        Return)"},
    {"a loop left by a return, behind a function that others call, too", R"(
        CompareInt.Less p0 = r4, r5
        CallConditional.NonZero p0.y #1
        Call #0
        Label #0
        Call #1
        MoveInt r5.w = 4
        RepeatLoop
            AddInt r5.w = r5.w, -1
            IfCompareUInt.Equal r5.z, c4.y
                Return
            EndIf
            ContinueConditional.Zero p0.z
        EndRepeatLoop.Zero r5.w
        AddInt r5.xz = r5, 1
        Return
        Label #1
        Return)"},
    {"a call from a switch that nobody reaches", R"(
        And r4 = r4, 3
        If.Zero 3
            Switch r4.x
            Case 0
                Call #0
                Break
            Case 1
                Break
            EndSwitch
        EndIf
        Call #0
        Label #0
        AddInt r6 = r6, r4
        Return)"},
    {"functions write arrays", R"(
        Call #0
        Label #0
        And r10.x = r5, 1
        Move x1[r10.x+1].x = r5
        Return)"},
    {"functions don't know what their callers compute", R"(
        If.NonZero r6.y
            Call #1
        Else
            MultiplyAddFloat r0.zw = r0, r1, c0
            If.NonZero r5.z
            EndIf
        EndIf
        Label #1
        IfCompareUInt.LessEqual r4.y, r6.x
        EndIf
        PackComponents r1 = v0.x, c0.y, 0.5, v0.w
        Return)"},
    {"calls spare the registers of waiting vertices", R"(
        Move r2 = r0
        IfCompareUInt.Less r4.x, r5.x
            CountedLoop r6.w = 0, 4, 1
                Move r1 = x0[1]
            EndCountedLoop
        Else
            Call #1
        EndIf
        Label #1
        (!p0.w) MoveInt r6 = r4
        Return)"},
    {"predicates in branches", R"(
        MoveInt r5.x = 3
        WhileLoop.NonZero r5.x
            AddInt r5.x = r5.x, -1
            (!p0) AddInt r6 = r6, r4
            IfCompareInt.LessEqual r6.w, r4.w
                CompareInt.Equal p0 = v5, v4
                CompareUInt.LessEqual p0.z = v5, r4
            EndIf
        EndWhileLoop)"},
    {"each call has results of its own", R"(
        Call #0
        Move r4 = r6
        Call #0
        AddInt r5 = r6, r4
        Label #0
        AddInt r6 = r6, 1
        Return)"},
    {"predicates of vertices that have left a loop", R"(
        MoveInt r6.y = 4
        RepeatLoop
            AddInt r6.y = r6.y, -1
            CompareInt.LessEqual p0.z = r4, v5
            BreakCompareFloat.Less r0.w, r1.w
        EndRepeatLoop.Zero r6.y
        (p0) Move r5 = r4)"},
    {"functions change predicates", R"(
        MoveInt r5.w = 3
        WhileLoop.NonZero r5.w
            AddInt r5.w = r5.w, -1
            If.NonZero r4.w
                Call #0
            EndIf
        EndWhileLoop
        Label #0
        IfCompareInt.Less r5.x, r4.z
            Call #1
        Else
            RoundNearestEven r2 = v0
        EndIf
        Call #1
        Return
        Label #1
        (!p0) Dot4 r2 = r0, v1
        CompareUInt.Less p0 = r6, c4
        Return)"},
    {"functions call themselves and each other", R"(
        And r4 = r4.z, 63
        Move r5 = r4
        Call #0
        Label #0
        MultiplyAddUInt r5 = r5, 3, r4
        And r6 = r4, 1
        If.NonZero r6.x
            ShiftRightLogical r4 = r4, 1
            Call #0
            AddInt r5 = r5, 7
        Else
            Call #1
        EndIf
        Return
        Label #1
        If.NonZero r4.x
            ShiftRightLogical r4 = r4, 1
            Call #0
            MultiplyAddUInt r5 = r5, 5, 1
        EndIf
        Return)",
     true},
    {"functions that call themselves from a switch go on where they were", R"(
        And r4 = r4.z, 63
        Move r5 = r4
        Call #0
        Label #0
        And r6 = r4, 3
        ShiftRightLogical r4 = r4, 1
        Switch r6.x
        Case 1
            Call #0
            MultiplyAddUInt r5 = r5, 3, 1
        Case 2
            AddInt r5 = r5, 5
            ReturnConditional.Zero r4.y
            Call #0
            Break
        Default
            ReturnConditional.Zero r4.y
            Call #0
        EndSwitch
        AddInt r5 = r5, 7
        Return)",
     true},
    {"functions change one element of an array", R"(
        Call #1
        Label #1
        And r4 = r4, 1
        Move x0[r4.z] = r0
        Return)"},
    {"a function that a loop calls changes elements of an array", R"(
        MoveInt r6.y = 4
        RepeatLoop
            AddInt r6.y = r6.y, -1
            Call #0
        EndRepeatLoop.Zero r6.y
        Label #0
        And r5 = r4, 1
        Move x1[0] = r5
        Move x0[r5.z+1] = r0
        Return)"},
    {"one component of a saturated value", R"(
        Call #0
        Label #0
        Move sat r1 = r1
        Move r1 = r1.x
        Return)"},
    {"inputs that keep some of their channels beside such numbers", R"(
        CompareInt.Less p0 = v4, v5
        Move r2 = v2
        (p0.z) ClampFloat r2 = half v0, r2, 0.5
        SampleLevel half r2 = half -r2, t0, s1, 0.5)"},
    {"outputs", R"(
        Move o1.xz = r0
        If.NonZero r4.y
            Move o2 = o1.wzyx
            AddFloat o1.y = o1.x, 1.0
        EndIf)"},
    {"what an array holds, and what it held", R"(
        Move x0[0] = r1
        And r4 = r4, 1
        Move x0[r4.z] = r0
        Dot2 r2 = r1, c0)"},
    {"what an array held before a branch, on one of the ways", R"(
        And r4 = r4, (1, 2, 3, 1)
        Move x0[0] = r0
        Move x0[1] = r1
        Move r2 = x0[r4.x]
        If.NonZero r4.y
            ReturnConditional.NonZero r4.x
        Else
            Move x0[0] = r3
            Move x0[1] = r3
            Move r1 = x0[r4.w]
        EndIf
        AddFloat r0 = r0, r2)"},
    {"constant buffers", R"(
        AddFloat r0 = cb0[1].wzyx, -cb1[2]
        And r4 = r4, 3
        If.NonZero p0.x
            Move r1 = cb1[r4.x+1]
        EndIf)"},
    {"neighbouring constants", R"(
        AddFloat r0 = cb0[1].wzyx, -cb1[2]
        And r5 = r4, 3
        AddFloat r1 = cb1[r5.x+1], cb1[r5.x+2].wzyx
        If.NonZero r5.y
            AddInt r4 = r5, 1
            AddFloat r2 = cb0[3], cb1[1].x
            MaximumFloat r1 = cb1[r4.x+1], cb1[r5.x+4]
        Else
            AddFloat r2 = cb0[2], cb0[0].y
        EndIf
        MinimumFloat r1 = r1, cb0[0]
        And r5 = r4, 0
        CountedLoop r5.y = 0, 3, 1
            AddFloat r2 = r2, cb0[r5.y+2].yyzx
            MaximumFloat r2.zw = cb0[r5.y+5], r0
        EndCountedLoop)"},
    {"neighbouring constants for one of two vertices", R"(
        And r4 = r4, 1
        IfCompareFloat.Less r0.x, r1.x
            AddInt r5 = cb4[r4.x], cb4[r4.x+3]
            ExclusiveOr r6 = cb4[r4.x+1], cb4[r4.x+2]
        Else
            AddInt r5 = cb4[r4.x+1], cb4[r4.x+3].yzwx
            ExclusiveOr r6 = cb4[r4.x+2].wzyx, r5
            AddInt r4 = r4, r6
        EndIf)"},
    {"indexed inputs", R"(
        And r4 = r4, 3
        Move r0 = v0[r4.x]
        Move r1.yz = v0[r4.w+1])"},
    {"indexed outputs", R"(
        And r4 = r4, 1
        Move o1[r4.x] = r0
        Move o1[r4.y+1].xy = r1
        Move r2 = o2)"},
    {"arrays", R"(
        And r4 = r4, 3
        Move r2 = x0[r4.x]
        And r5 = r5, 1
        Move x0[r5.y+1].xz = r1
        Move r0 = x0[1]
        Move r1 = x0[2])"},
    {"elements at byte addresses", R"(
        And r6 = r6, 1
        And r4 = r4, 3
        ShiftLeft r4 = r4, 4
        AddInt r5 = r4.y, (0, 4, 8, 12)
        StoreIndexedTemporary x0 = r5, o1[r6.y]
        (!p0) StoreIndexedTemporary x0.yz = r5, r1
        AddInt r5 = r4.z, (0, 4, 8, 12)
        LoadIndexedTemporary o1[r6.z].xw = r5, x0
        (p0) LoadIndexedTemporary r2 = r5, x0
        Move r0 = x0[r6.x])"},
    {"a constant index behind an array", R"(
        And r4 = r4, 3
        Move x0[200] = r1
        Move r0 = x0[r4.x]
        AddFloat r1 = r1, x0[201])"},
    {"counters in arrays and outputs", R"(
        And r4 = r4, 1
        CountedLoop x0[1].yz = 0, r4, 1
            AddInt r5 = r5, x0[1].y
        EndCountedLoop
        CountedLoop x0[r4.y].x = 1, 9, 3
            AddInt r5 = r5, x0[r4.y].x
        EndCountedLoop
        CountedLoop o1[r4.z].w = 5, 8, 1
            AddInt r6 = r6, 1
        EndCountedLoop
        Move r0 = x0[r4.w])"},
    {"two results in a register and in an element", R"(
        And r4 = r4, 3
        DivideInt r5, x5[0] = r6, 3
        Move r0 = x5[r4.x])"},
    {"a result replaces the index of the other", R"(
        And r4 = r4, 1
        DivideInt x0[r4.y], r4 = r5, 3
        Move r0 = x0[1])"},
    {"two results in one element, which only an index knows", R"(
        And r4 = r4, 1
        DivideInt x0[r4.y].x, x0[1].y = r5, 3
        (!p0) DivideInt x0[1].zw, x0[r4.y].y = r6, 7
        Move r0 = x0[r4.w])"},
};

// Only the pixel stage runs these, since they take differences between neighbours, discard pixels
// or sample with gradients. The first row counts on sums that wrap: setting the lowest bit and
// shifting by 31 leaves 2147483648 in each component, and twice that is 2 to the power of 32,
// which 32 bits hold as 0. So its comparison with 0 holds and its branch is entered, although
// neither summand is 0. In the second row the texture index comes from a constant shifted right by
// 31, which leaves 0 or 1, the same for all pixels.
const Row kPixelPrograms[] = {
    {"sums of unsigned integers that are 0", R"(
        Or r4 = r4, 1
        ShiftLeft r4 = r4, 31
        AddUInt r6 = r4.wzyx, r4
        CompareUInt.LessEqual r1 = r6, 0
        AddUInt r6 = r4, r4
        If.Zero r6.x
            Move r2 = r0
        EndIf)"},
    {"textures that all choose, though some don't read them", R"(
        ShiftRightLogical r6 = c4, 31
        If.NonZero r4.w
            SampleGradient.2D r0 = r1, t0[r6.y], s1, r1, r1
        EndIf
        (p0) SampleGradient r0 = r1, t1, s1, r1, r1
        MoveInt r5.x = 2
        Loop
            BreakConditional.Zero r5.x
            AddInt r5.x = r5.x, -1
        EndLoop)"},
    {"differences between neighbours", R"(
        DerivativeX r0 = r1
        DerivativeYCoarse r2.xyz = r1.wzyx
        AddFloat r1 = r1, r2
        DerivativeXFine r2 = -r1
        DerivativeYFine r1.zw = |r1|)"},
    {"differences of what branches computed", R"(
        If.NonZero r4.x
            Move r0 = r1
        EndIf
        DerivativeXFine r1 = r0
        DerivativeYFine r2 = r0)"},
    {"bits of numbers that the program wants with less precision", R"(
        AddFloat half r1 = r1, c0
        ExclusiveOr r2 = r1, r4
        And r3 = r2, 2147483647)"},
    {"such numbers in the place of integers", R"(
        AddInt r2 = r4, r5
        (p0) AddFloat half r2 = r1, c0
        CompareInt.Less r3 = r4, r5
        (!p0) MultiplyFloat half r3 = r1, r1
        ConditionalMove.NonZero r0 = r4, r2, r3)"},
    {"differences that one side of a branch reads", R"(
        AddFloat r1 = r1, c0
        DerivativeYFine r2 = c1
        DerivativeX r3 = r1
        If.NonZero r4.x
            Move r2 = r1
            AddFloat r3 = r0, r1
        Else
            AddFloat r2 = r2, r3
        EndIf)"},
    {"discarded pixels in branches and loops", R"(
        And r4 = r4, 3
        AddInt r4.x = r4.x, 1
        RepeatLoop
            AddInt r4.x = r4.x, -1
            IfCompareInt.Less r4.x, r4.y
                DiscardCompareFloat.Less r0.x, r1.x
                Discard.NonZero p0.z
            EndIf
        EndRepeatLoop.Zero r4.x
        DiscardPerChannel.Equal r0, r1)"},
    {"a block that all pixels enter", R"(
        And r5 = r5, 3
        Switch r5.w
        Default
            Lerp r0 = r0, r1, r2
            If.NonZero r4.x
                Break
            EndIf
            Break
        EndSwitch)"},
};

// On each of so many targets.
void ExpectSoundPrograms(SHADER_TYPE stage, std::span<const Row> rows, size_t step = 1, uint32_t reach = 0)
{
    // The row must stay a reference. Its address minus the start of the span gives its position
    // further down, and a copy would have an address outside the span.
    for (const Row& row : rows) {
        // Holds until the end of this round, so that a failure in any of the checks below names
        // the row that it belongs to, also when several rows fail in one test.
        SCOPED_TRACE(row.name);
        // Built once for each row and stage, outside the loop over the targets. All targets are
        // thus measured against the same program and the same rule for its starting values.
        const TestTools::ShaderProgram program(
            row.text,
            [](const ILInterpreter::Register& reg, uint32_t value) {
                // The operation and the 1 are fixed, so just the register and the number of the
                // value differ between calls. A register's values therefore don't depend on the
                // instruction that reads it, which a whole program needs, as several instructions
                // may read the same one.
                return TestTools::RandomValues(TestTools::kOperations[0], reg, {1, value});
            },
            stage);
        // An EXPECT and not an ASSERT: a row with mistakes in its text is reported with the list
        // of them, and the rows behind it still get their turn.
        EXPECT_TRUE(program.IsSound()) << program.mistakes;
        // Depends on the stage alone, so each row of a call sees the same list in the same order.
        // The choice by position below rests on that.
        const std::span<const TestTools::CompileTarget> targets = TestTools::TargetsOf(stage);
        // A step above 1 spreads the targets over the rows instead of trying all of them for each.
        // With a step of 3, row 0 takes the targets 0, 3, 6 and so on, row 1 takes 1, 4, 7, row 2
        // takes 2, 5, 8, and row 3 begins at 0 again. With the default of 1 the remainder is 0 and
        // each row meets all targets. The step must not be 0, as it divides here, and a list with
        // fewer targets than the step leaves some rows without one.
        for (size_t i = static_cast<size_t>(&row - rows.data()) % step; i < targets.size(); i += step)
            for (const auto& [hasFewRegisters, arraySize] : {std::pair(false, TestTools::kArraySize),
                                                             {false, TestTools::kTooLargeForRegisters},
                                                             {true, TestTools::kPartlyInRegisters}}) {
                // A copy, because the span is const and the same target is needed for three
                // variants: enough registers with the usual array size, enough registers with
                // arrays too large for them, and few registers with arrays that fit in part.
                TestTools::CompileTarget target = targets[i];
                // The condition doesn't look at the variant, so a recursive row drops out for all
                // three variants of such a target. A function that calls itself can't be one piece
                // of code that its callers share.
                if (row.isRecursive && target.sharesFunctions)
                    continue;
                // Set together with the array size, since the two belong to one variant. Only the
                // third variant takes registers away, and it is also the only one that uses
                // kPartlyInRegisters.
                target.hasFewRegisters = hasFewRegisters;
                target.arraySize = arraySize;
                // The default of 0 overwrites whatever the target from the list held. Only the
                // test with very long loops passes another number.
                target.reach = reach;
                // Takes the finished variant, so all fields must be set before this call. The
                // program itself is const and serves for the next variant, too.
                const std::string fault = program.Fault(target);
                // Goes on after a fault, so one run lists all the variants and targets on which a
                // row fails, which helps to tell a fault of one target from one that all share.
                EXPECT_TRUE(fault.empty()) << fault;
            }
    }
}

// With the default step, each row meets all vertex targets in three variants, apart from recursive
// rows where functions are shared. The number of compiled programs is therefore close to three
// times the rows times the targets, and a new row adds to it accordingly.
TEST(Programs, ComputeWhatTheySay) { ExpectSoundPrograms(SHADER_TYPE::Vertex, kPrograms); }

TEST(Programs, ComputeWhatTheySayForPixels)
{
    // The common rows come again because the pixel stage has its own list of targets. A fault that
    // shows up here but not in the vertex test points to what differs between the stages, as the
    // texts are the same.
    ExpectSoundPrograms(SHADER_TYPE::Pixel, kPrograms);
    ExpectSoundPrograms(SHADER_TYPE::Pixel, kPixelPrograms);
}

// Branches of the first generations can't name the end of a loop that is very long.
TEST(Programs, LeaveLoopsThatAreLongerThanBranchesReach)
{
    // The generated texts open and close their inner blocks at fixed numbers of i, the last of
    // them at 240. Fewer than 241 exits would leave the If of the first text without its EndIf,
    // and fewer than 201 would leave the inner loop of the nest open.
    constexpr uint32_t kExits = 300, kReach = 600;
    // The masks decide that each text ends. In the first, r4.x starts at 0 to 255 and r5.x lies
    // between 300 and 555, so the counter always begins below its goal. In the second, the counter
    // starts at 0 to 63 and the goal is 64 to 127, which is 1 to 127 steps away. The 300 steps of
    // that function suffice without a loop, and its later returns are there only for their length.
    // Each opening text ends with a line break, because instructions are appended to it directly.
    std::string loop = R"(
        And r4 = r4, 255
        And r5 = r5, 255
        AddInt r5 = r5, 300
        Loop
)",
                returns = R"(
        And r4 = r4, 63
        And r5 = r5, 63
        AddInt r5 = r5, 64
        Call #1
        Return
        Label #1
)",
                cases = R"(
        And r4 = r4, 255
        Switch r4.x
)",
                nest = R"(
        And r4 = r4, 255
        And r5 = r5, 255
        AddInt r5 = r5, 300
        Loop
)";
    // All four texts grow in the same loop, but each uses i in its own way: for the place of its
    // branches, for that of its inner loop, or as the number of a case.
    for (uint32_t i = 0; i < kExits; ++i) {
        const std::string number = std::to_string(i);
        // Counts one step and mixes the counter into r6 after turning r6 by one component. As each
        // step works on the result of the one before, r6 depends on which steps ran and in which
        // order, and an exit taken at the wrong place has little chance to go unnoticed.
        const std::string step = "AddInt r4.x = r4.x, 1\nExclusiveOr r6 = r6.yzwx, r4.x\n";
        // Puts the steps 60 to 149 into one arm and 150 to 239 into the other, so that breaks and
        // continues also leave from inside a branch. The lines stand before the step of the same
        // i: step 240 already follows the EndIf. A round that runs to its end thus takes 60 + 90 +
        // 60 = 210 of the 300 steps. The parity in r5.y is read at once by the If, and so the
        // continues may overwrite it later.
        loop += i == 60    ? "And r5.y = r4.x, 1\nIf.NonZero r5.y\n"
                : i == 150 ? "Else\n"
                : i == 240 ? "EndIf\n"
                           : "";
        // A test for equality is enough here, because the counter starts below r5.x, rises by 1
        // and is compared after each rise. It can't jump over its goal, whichever arm it takes and
        // wherever a continue sends it back.
        loop += step + "IfCompareInt.Equal r4.x, r5.x\nBreak\nEndIf\n";
        // Holds for i of 40, 90, 140, 190, 240 and 290: before the branch, in both arms and behind
        // them. Both ways to write a continue occur. From r4.x = 0, step 40 gives 41, whose last
        // two bits are 1, so the second form goes back. The next round has 82 at this place, with
        // 2 in these bits, and goes on. Step 60 then finds 101, which is odd, and enters the first
        // arm, where step 90 gives 132 and the first form goes back. Steps taken before a continue
        // still count, so the loop nears its end in each round.
        if (i % 50 == 40)
            loop += "And r5.y = r4.x, 3\nContinueConditional.Zero r5.y\n"
                    "IfCompareInt.Equal r5.y, 1\nContinue\nEndIf\n";
        // The same exit as in the loop, as a return under a condition. The comparison may write
        // r5.y, as the goal is in r5.x, which must keep its value through the whole function.
        returns += step + "CompareInt.Equal r5.y = r4.x, r5.x\nReturnConditional.NonZero r5.y\n";
        // The inner loop takes up the steps 100 to 199 and gets a goal of its own in r5.z, 1 to 64
        // above the counter. With r4.x = 150 and r4.y = 40, the goal is 150 + 40 + 1 = 191, and
        // the loop is left after 41 steps. The added 1 is needed: if the masked r4.y were 0, the
        // goal would equal the counter, the first step would pass it, and the test for equality
        // would miss it.
        nest += i == 100   ? "And r5.z = r4.y, 63\nAddInt r5.z = r4.x, r5.z\nAddInt r5.z = r5.z, 1\nLoop\n"
                : i == 200 ? "EndLoop\n"
                           : "";
        // Must cover the same numbers of i as the Loop and EndLoop above. An inner test outside
        // them would compare with a goal that isn't set yet or is already passed.
        const bool isInner = i / 100 == 1;
        // The bool becomes the start of the count: an inner step is written once, and an outer one
        // twice. That makes 400 steps in the outer loop and 100 in the inner one. The outer exits
        // test with GreaterEqual because the inner loop moves the counter without looking at r5.x.
        // With a counter of 299 and a goal of 300, it may come out at up to 363, and a test for
        // equality would never hold after that.
        for (uint32_t k = isInner; k < 2; ++k)
            nest += step +
                    (isInner ? "IfCompareInt.Equal r4.x, r5.z" : "IfCompareInt.GreaterEqual r4.x, r5.x") +
                    "\nBreak\nEndIf\n";
        // Cases whose number is a multiple of 5 have no Break and run into the next one. For r4.x
        // = 5, r6 is turned and gets 5 added, then is turned again and gets 6 added, before the
        // Break of case 6. The order shows in the result, since r6 is turned each time. The mask
        // allows 0 to 255, so each value finds its case without a Default, and the cases from 256
        // on only add length. The last one, 299, has a Break.
        cases += "Case " + number + "\nAddInt r6 = r6.yzwx, " + number + "\n" + (i % 5 ? "Break\n" : "");
    }
    // The texts are complete only after the last step, so the lines that close them stand behind
    // the loop. For the function, that is a Return without a condition as its last way out.
    loop += "EndLoop";
    returns += "Return";
    cases += "EndSwitch";
    nest += "EndLoop";
    // The rows keep bare pointers into the four strings. They may be made only now that nothing is
    // appended any more, because a string that grows can move its buffer.
    const Row rows[] = {{"breaks", loop.c_str()},
                        {"returns", returns.c_str()},
                        {"cases", cases.c_str()},
                        {"nest", nest.c_str()}};
    // The step of 3 gives the four texts the first targets 0, 1, 2 and 0, so the breaks and the
    // nest share their targets while the returns and the cases have others. Both stages use the
    // same distribution over their own lists.
    for (const SHADER_TYPE stage : {SHADER_TYPE::Vertex, SHADER_TYPE::Pixel})
        ExpectSoundPrograms(stage, rows, 3, kReach);
}

// Each of them decides about all that stands before it in the loop.
TEST(Programs, GoOnFromManyPlacesOfALoop)
{
    // Must stay above 20, because the one break among the continues is placed at kContinues - 20,
    // and that difference is unsigned.
    constexpr uint32_t kContinues = 90;
    // The counter starts at 0 to 127, is tested for 0 and only then lowered, so the tests further
    // down see 0 to 126. As each round lowers it before any continue, going back early can't keep
    // the loop alive. The sum in r5.z begins anew in each round, and what an earlier round added
    // to it doesn't carry over.
    std::string loop = R"(
        And r4 = r4, 127
        Loop
        BreakConditional.Zero r4.x
        AddInt r4.x = r4.x, -1
        MoveInt r5.z = c4.x
)";
    // Place i goes back if the counter equals i, after i additions to r6; a counter of 5 leaves at
    // the place behind 0 to 4. Place 70 breaks instead. A start of 71 or more counts down to 70
    // and leaves there, while a start of 70 or less has 69 at most after the first subtraction,
    // never meets the break, and ends at the test for 0 on top. Counters from 90 on match no place
    // and run through the whole round.
    for (uint32_t i = 0; i < kContinues; ++i)
        loop += "CompareInt.Equal r5.w = r4.x, " + std::to_string(i) +
                (i == kContinues - 20 ? "\nBreakConditional" : "\nContinueConditional") +
                ".NonZero r5.w\nAddInt r6 = r6.yzwx, " + std::to_string(i) + "\nAddInt r5.z = r5.z, c4.y\n";
    // Only rounds that pass all places arrive here, and they are the only ones that read r5.z. By
    // then it holds c4.x plus 90 times c4.y, while a round that went back before has to leave r6
    // without this sum.
    loop += "AddInt r6 = r6, r5.z\nEndLoop";
    const Row rows[] = {{"continues", loop.c_str()}};
    for (const SHADER_TYPE stage : {SHADER_TYPE::Vertex, SHADER_TYPE::Pixel})
        ExpectSoundPrograms(stage, rows);
}

// No step of the pipeline counts on another one that compiles may leave out.
TEST(Programs, ComputeWhatTheySayWithoutAnyStep)
{
    // All operands are constants or sums of them, so the result is the same for each pixel and
    // could be known before the program runs.
    const char* const kSums = R"(
        AddFloat r0 = c0, c1
        AddFloat r1 = c2, -c3
        AddFloat r0 = r0, r1)";
    // Mixes what the steps of a compiler deal with: a loop of at most three rounds, a product with
    // a sum in integers and in floats, limits at 8 and -8, a texture and an array with a variable
    // index. The loop leaves r4.y alone, so a pixel takes the same arm in all its rounds, though
    // its neighbour may take the other. The read of x0[1] at the end finds a new value only if the
    // pixel entered the loop with r4.y = 0 and r4.z = 1.
    const char* const kLoop = R"(
        And r4 = r4, 3
        MoveInt r5 = 0
        Loop
            BreakConditional.Zero r4.x
            AddInt r4.x = r4.x, -1
            MultiplyAddInt r5 = r5.yzwx, cb5[1], r4.yxzw
            If.NonZero r4.y
                MultiplyAddFloat r2 = r2, c1, r1
                MinimumFloat r2 = r2, 8.0
                MaximumFloat r2 = r2, -8.0
            Else
                SampleLevel r2 = r0, t0, s1, 0
                Move x0[r4.z] = r5
            EndIf
        EndLoop
        AddInt r5 = r5, x0[1])";
    for (const char* text : {kSums, kLoop}) {
        // One program for all options and families: what it should compute doesn't depend on how
        // it is compiled, so only the target changes in the loops below.
        const TestTools::ShaderProgram program(
            text,
            [](const ILInterpreter::Register& reg, uint32_t value) {
                // The same arguments as in ExpectSoundPrograms, so registers get their starting
                // values by the same rule in both places.
                return TestTools::RandomValues(TestTools::kOperations[0], reg, {1, value});
            },
            SHADER_TYPE::Pixel);
        EXPECT_TRUE(program.IsSound()) << program.mistakes;
        // The number is cast to a CompileOption below, which needs options that count up from 0
        // without gaps. Each one is tried alone; combinations of several don't occur here.
        for (uint32_t option = 0; option < kCompileOptionCount; ++option)
            for (const RenderCoreFamily family : TestTools::kFamilies) {
                // Made anew for each pair of option and family, so nothing that was set for one of
                // them stays for the next.
                TestTools::CompileTarget target = TestTools::ForPixels(family, OPTIMIZER_LEVEL::Default);
                target.turned = static_cast<CompileOption>(option);
                const std::string fault = program.Fault(target);
                EXPECT_TRUE(fault.empty()) << fault;
            }
    }
}

// Whoever gives them their registers.
class AllocatedPrograms : public testing::TestWithParam<TestTools::Allocator>
{
};
// The empty first argument leaves the suite without a prefix, so a second instantiation would need
// a name there. Each test is named after the printed form of its allocator, and GoogleTest wants
// these names to be distinct and made of letters, digits and underscores.
INSTANTIATE_TEST_SUITE_P(, AllocatedPrograms, testing::ValuesIn(TestTools::kAllocators),
                         testing::PrintToStringParamName());

// Runs once for each entry of kAllocators, with the tables that the tests above use, so a row that
// fails only here points to the way in which registers are given out.
TEST_P(AllocatedPrograms, ComputeWhatTheySay)
{
    // Needs a name and must come first: an unnamed temporary would be gone at the end of this
    // statement, before the first program is compiled.
    const TestTools::ForcedAllocator forced(GetParam());
    // A step of 3 leaves each common row about a third of the targets for each allocator.
    // Neighbouring rows get different ones, so the table as a whole still reaches the full list.
    ExpectSoundPrograms(SHADER_TYPE::Vertex, kPrograms, 3);
    ExpectSoundPrograms(SHADER_TYPE::Pixel, kPrograms, 3);
    // The short table for pixels keeps the default step and runs on all targets.
    ExpectSoundPrograms(SHADER_TYPE::Pixel, kPixelPrograms);
    // Comes after all three calls, while the object still lives, so that it can take all programs
    // of this test into account.
    forced.ExpectPlaces();
}

} // namespace
} // namespace OXA
