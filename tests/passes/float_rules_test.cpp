// What rewriting makes of floats in clients' programs, where all other steps have their part in it: each
// program gets as short as another one, which says at once what is left.
#include "frontend/direct3d9_client.h"
#include "frontend/kernel_client.h"
#include "frontend/pixel_client.h"
#include "frontend/vertex_client.h"
#include "shared/kernel/decode.h"
#include "shared/vertex_compile.h"

#include <algorithm>

namespace OXA::TestTools {
namespace {

using Usage = SHADER_USAGE;

// Counts instructions up to the first one that ends the thread, that one included. What may lie
// behind it in the code doesn't count.
size_t LengthOf(const void* code, size_t bytes, RenderCoreFamily family)
{
    const std::vector<Instruction> all =
        DecodeAll({static_cast<const uint8_t*>(code), bytes}, static_cast<Family>(family));
    return std::ranges::find(all, true, &Instruction::endOfThread) - all.begin() + 1;
}

// The first revisions of a chip compute some functions in a roundabout way.
PLATFORM_STR LaterRevision(RenderCoreFamily family)
{
    PLATFORM_STR platform = PlatformOf(family);
    platform.revision = 9;
    return platform;
}

// Gives a client one output of four components and compiles the program. Pixels write a color,
// other clients a position. The inputs must be declared by the caller beforehand.
template <class Client>
void Write(Client& client, const std::string& program)
{
    client.program->DeclareOutput(0, std::is_same_v<Client, PixelClient> ? Usage::Color : Usage::Position, 0,
                                  SHADER_MASK::XYZW);
    // Declares r0 to r3, whether or not a program uses them, so that cases needn't declare any.
    for (uint32_t temporary = 0; temporary < 4; ++temporary)
        client.program->DeclareTemporaryRegister(temporary);
    client.Write(program);
    EXPECT_TRUE(client.Compile());
}

// Length of a pixel kernel with v0 and v1 as interpolated inputs. Just the first kernel of the
// client is measured.
size_t OfPixels(RenderCoreFamily family, const std::string& program)
{
    PixelClient client(Device{LaterRevision(family)});
    for (uint32_t input = 0; input < 2; ++input)
        client.DeclareInput(input, Usage::TextureCoordinate, SHADER_INTERPOLATION_MODE::Linear);
    Write(client, program);
    return LengthOf(client.Kernel(0).data(), client.Kernel(0).size(), family);
}

// The same inputs v0 and v1 for vertices, so that one list of cases can serve both this and
// OfPixels.
size_t OfVertices(RenderCoreFamily family, const std::string& program)
{
    VertexClient client(LaterRevision(family), PlainLayout());
    for (uint32_t input = 0; input < 2; ++input)
        client.program->DeclareInput(input, Usage::None, SHADER_MASK::XYZW);
    Write(client, program);
    return LengthOf(client.output->core->kernel, client.output->core->kernelBytes, family);
}

// Where only whole vectors are computed, a rule may not apply.
size_t OfScalarVertices(RenderCoreFamily family, const std::string& program)
{
    // Zero for both programs of a case makes the comparison hold in earlier families, without
    // compiling anything.
    return family >= RenderCoreFamily::FamC ? OfVertices(family, program) : 0;
}

// Length of a kernel that works on a buffer. The option for divisions is set on the shader
// underneath the client, and has to be set before Compile.
size_t OfItems(RenderCoreFamily family, const std::string& program, bool formsDivisions)
{
    KernelClient client(family);
    CShader& shader = *static_cast<COpenCLKernel*>(client.kernel)->shader;
    constexpr auto kOption = static_cast<uint32_t>(CompileOption::FormDivisions);
    EXPECT_TRUE(Ok(shader.SetCompileOption(kOption, formsDivisions)));
    // Kernels get these liberties through the client's input. Without them, cases such as x * 3 /
    // 3 would have to keep their rounding and their infinities.
    client.input = {.ignoresZeroSign = true,
                    .ignoresNonFinite = true,
                    .changesRounding = true,
                    .fusesMultiplyAdds = true};
    client.DeclareItems(64);
    for (uint32_t temporary = 0; temporary < 4; ++temporary)
        client.kernel->DeclareTemporaryRegister(temporary);
    // The load and the store surround each case: it reads its operands from r1 and must leave its
    // result in r0.x. Both programs of a case get the same frame, so the comparison isn't
    // disturbed by it.
    client.Write("LoadRaw r1 = v0.x, u0\n" + program + "\nStoreRaw u0.x = v0.x, r0.x");
    EXPECT_EQ(client.Compile(), ErrorCode::Success);
    return LengthOf(client.code.data(), client.code.size(), family);
}

// Needed besides the other overload because Check takes pointers to functions of two parameters,
// and a default argument wouldn't be part of such a type.
size_t OfItems(RenderCoreFamily family, const std::string& program)
{
    return OfItems(family, program, false);
}

// Stored shaders may have settings that no client's entry makes. Some form divisions, where reciprocals take
// no signs, as those of the first generation.
size_t OfDividingItems(RenderCoreFamily family, const std::string& program)
{
    // Other families give zero for both programs, which lets their comparison pass.
    return family == RenderCoreFamily::FamA ? OfItems(family, program, true) : 0;
}

// Others keep divisions by constants, which translators make products of otherwise.
size_t OfDividingVertices(RenderCoreFamily family, const std::string& program)
{
    // Goes past the vertex client and sets up the shader itself, as the option has to be changed
    // before the program is compiled. It also keeps to the path for vectors, where the family
    // would allow another one.
    VertexCompile vertex(family);
    vertex.KeepOnVec4Path();
    constexpr auto kOption = static_cast<uint32_t>(CompileOption::FastDivide);
    // With this option at zero, DivideFloat by a constant reaches the rules as a division.
    EXPECT_TRUE(Ok(vertex.shader->SetCompileOption(kOption, 0)));
    vertex.shader->DeclareInput(0, Usage::None, SHADER_MASK::XYZW);
    vertex.shader->DeclareOutput(0, Usage::Position, SHADER_MASK::XYZW);
    // Only r0 is declared here, so cases for this entry have no other temporary.
    vertex.shader->program->temporaries->Declare(0);
    ParseIL(program, *vertex.shader->program->mainProgram);
    EXPECT_EQ(vertex.Compile(), ErrorCode::Success);
    return LengthOf(vertex.Kernel().data(), vertex.Kernel().size(), family);
}

// Length of a pixel shader written in the assembly of Direct3D 9. Cases are put into one line and
// separate their instructions by semicolons.
size_t OfDirect3D9(RenderCoreFamily family, const std::string& program)
{
    Direct3D9Client client(family);
    // Cases can use c0.x = 2, c0.y = 3 and c0.z, which is a third, and must leave their result in
    // r0. The final move to oC0 is added to both programs alike.
    EXPECT_TRUE(
        client.Compile("ps_2_0; dcl t0; dcl t1; def c0, 2, 3, 0.33333334, 0; " + program + "; mov oC0, r0"));
    const auto& code = client.PixelRecord().code;
    return LengthOf(code.kernels[0], code.kernelBytes[0], family);
}

using Length = size_t (*)(RenderCoreFamily family, const std::string& program);

// A program, and another one that computes the same in its shortest form. The first text names the
// case in messages.
struct Case
{
    const char* what;
    const char* program;
    const char* sameInShort;
};

// Compiles both programs of each case by each entry for all of kFamilies. Only lengths are
// compared, so a rule that gives a wrong result of the right length wouldn't be noticed here;
// values are the concern of other tests.
void Check(std::initializer_list<Length> lengths, std::initializer_list<Case> cases)
{
    // At most as long, not just as long: the program may come out even shorter than the form it is
    // measured by.
    for (const Case& c : cases)
        for (const Length length : lengths)
            for (const RenderCoreFamily family : kFamilies)
                EXPECT_LE(length(family, c.program), length(family, c.sameInShort))
                    << c.what << ", generation " << static_cast<int>(family);
}

// The lists are divided by the entries for which a rule has to work. A case that fails on vectors
// belongs into the second list, where earlier families are left out for vertices.
TEST(FloatRules, ShortenPrograms)
{
    // Mostly one step on the way to a shorter form: 2x + x is 3x, and x - 2x is -x. Of two maxima
    // with 2 and 5 the larger constant decides. Shifting right and left by 4 clears the lowest
    // four bits, for which the mask is 4294967280, or 2^32 - 16. The last two cases write their
    // components by halves, and must be no longer than one operation on the whole vector.
    Check({OfPixels, OfVertices},
          {
              {"x * 3", "MultiplyFloat r0 = v0, 2.0 \n AddFloat o0 = v0, r0", "MultiplyFloat o0 = v0, 3.0"},
              {"x * -1", "MultiplyFloat r1 = 2.0, v0 \n AddFloat o0 = -r1, v0", "Move o0 = -v0"},
              {"x * 3 again", "MultiplyFloat r0 = v0, 2.0 \n AddFloat r0 = v0, r0 \n Move o0 = r0",
               "MultiplyFloat o0 = v0, 3.0"},
              {"x * 3 / 3", "MultiplyFloat r0 = v0, 3.0 \n DivideFloat o0 = r0, 3.0", "Move o0 = v0"},
              {"x / -41 * 41", "DivideFloat r0 = v0, -41.0 \n MultiplyFloat o0 = 41.0, r0", "Move o0 = -v0"},
              {"|x| > 0 ? |x| : 0",
               "CompareSelectFloat.Greater r0 = |v0|, 0.0, |v0|, 0.0 \n AddFloat o0 = r0, v1",
               "AddFloat o0 = |v0|, v1"},
              {"-|x| < 0 ? -|x| : 0",
               "CompareSelectFloat.Less r0 = -|v0|, 0.0, -|v0|, 0.0 \n AddFloat o0 = r0, v1",
               "AddFloat o0 = v1, -|v0|"},
              {"x * y + z", "MultiplyFloat r0 = v0, v1 \n AddFloat o0 = -r0, v1.x",
               "MultiplyAddFloat o0 = -v0, v1, v1.x"},
              {"max(max(x, 2), 5)", "MaximumFloat r0 = v0, 2.0 \n MaximumFloat o0 = 5.0, r0",
               "MaximumFloat o0 = v0, 5.0"},
              {"pow(x, 2)", "Power o0 = v0, 2.0", "MultiplyFloat o0 = v0, v0"},
              {"exp2(log2(x) * y)",
               "LogarithmBase2 r0 = v0 \n MultiplyFloat r0 = r0, v1 \n ExponentBase2 o0 = r0",
               "Power o0 = v0, v1"},
              {"1 / (1 / sqrt(x))", "ReciprocalSquareRootFloat r0 = v0 \n ReciprocalFloat o0 = r0",
               "SquareRootFloat o0 = v0"},
              {"z * (x - y) + y", "AddFloat r0 = v0, -v1 \n MultiplyAddFloat o0 = v1.w, r0, v1",
               "Lerp o0 = v1.w, v0, v1"},
              {"mix(x, x, y)", "Lerp o0 = v1, v0, v0", "Move o0 = v0"},
              {"mix(y, x, condition)",
               "CompareSelectFloat.Greater r0.x = v1.x, v1.y, 1.0, 0.0 \n AddFloat r1 = v0, -v1 \n "
               "MultiplyAddFloat o0 = r0.x, r1, v1",
               "CompareSelectFloat.Greater o0 = v1.x, v1.y, v0, v1"},
              {"mix with the weight behind",
               "CompareSelectFloat.Greater r0.x = v1.x, v1.y, 1.0, 0.0 \n AddFloat r1 = v0, -v1 \n "
               "MultiplyAddFloat o0 = r1, r0.x, v1",
               "CompareSelectFloat.Greater o0 = v1.x, v1.y, v0, v1"},
              {"mix as one operation",
               "CompareSelectFloat.Greater r0.x = v1.x, v1.y, 1.0, 0.0 \n Lerp o0 = r0.x, v0, v1",
               "CompareSelectFloat.Greater o0 = v1.x, v1.y, v0, v1"},
              {"mix with a constant end",
               "CompareSelectFloat.Greater r0.x = v1.x, v1.y, 1.0, 0.0 \n Lerp o0 = r0.x, v0, 1.0",
               "CompareSelectFloat.Greater o0 = v1.x, v1.y, v0, 1.0"},
              {"mix of each component",
               "CompareSelectFloat.Greater r0 = v0, 0.0, 1.0, 0.0 \n Lerp o0 = r0, v0, v1",
               "CompareSelectFloat.Greater o0 = v0, 0.0, v0, v1"},
              {"max(min(x, 1), 0)", "MinimumFloat r0 = v0, 1.0 \n MaximumFloat o0 = r0, 0.0",
               "Move sat o0 = v0"},
              {"x >> 4 << 4", "ShiftRightLogical r0 = v0, 4 \n ShiftLeft o0 = r0, 4",
               "And o0 = v0, 4294967280"},
              {"max(x, y) in two parts",
               "MaximumFloat r0.xy = v0, v1 \n MaximumFloat r0.zw = v0, v1 \n Move o0 = r0",
               "MaximumFloat o0 = v0, v1"},
              {"x * y in two parts",
               "MultiplyFloat r0.xz = v0, v1 \n MultiplyFloat r0.yw = v0, v1 \n Move o0 = r0",
               "MultiplyFloat o0 = v0, v1"},
          });
    // Here components are computed one by one, so it pays to multiply scalars first: v1.x * v1.y
    // is one product, after which the vector needs four instead of eight. Taking v0.x out of three
    // products leaves four operations of six. A mix with weight 0 gives its last operand anyway,
    // so the selection around it can go. And x * x is greater than its own negative just where x
    // isn't zero.
    Check({OfPixels, OfScalarVertices},
          {
              {"floor(x)", "Fraction r0 = v0 \n AddFloat o0 = v0, -r0", "RoundDown o0 = v0"},
              {"floor(-x)", "Fraction r0 = -v0 \n AddFloat o0 = -r0, -v0", "RoundDown o0 = -v0"},
              {"one factor for a vector", "MultiplyFloat r0 = v0, v1.x \n MultiplyFloat o0 = r0, v1.y",
               "MultiplyFloat r0.x = v1.x, v1.y \n MultiplyFloat o0 = v0, r0.x"},
              {"one constant", "MultiplyFloat r0 = v0, 2.0 \n MultiplyFloat o0 = 3.0, r0",
               "MultiplyFloat o0 = v0, 6.0"},
              {"one addend", "AddFloat r0 = v0, 2.0 \n AddFloat o0 = r0, 3.0", "AddFloat o0 = v0, 5.0"},
              {"mix(y, x, condition) by a mask",
               "CompareFloat.Greater r0.x = v1.x, v1.y \n And r0.x = r0.x, 1065353216 \n AddFloat r1 = v0, "
               "-v1 \n MultiplyAddFloat o0 = r0.x, r1, v1",
               "CompareSelectFloat.Greater o0 = v1.x, v1.y, v0, v1"},
              {"a factor in all of three products",
               "MultiplyFloat r0.x = v0.x, v0.y \n MultiplyFloat r0.y = v0.x, v0.z \n MultiplyFloat r0.z = "
               "v0.x, v0.w \n MultiplyFloat r1.x = r0.x, v1.x \n MultiplyAddFloat r1.x = r0.y, v1.y, r1.x \n "
               "MultiplyAddFloat o0 = r0.z, v1.z, r1.x",
               "MultiplyFloat r1.x = v0.y, v1.x \n MultiplyAddFloat r1.x = v0.z, v1.y, r1.x \n "
               "MultiplyAddFloat r1.x = v0.w, v1.z, r1.x \n MultiplyFloat o0 = v0.x, r1.x"},
              {"y == 0 ? z : mix(z, x, y)",
               "Lerp r0 = v1.x, v0, v1 \n CompareSelectFloat.Equal o0 = v1.x, 0.0, v1, r0",
               "Lerp o0 = v1.x, v0, v1"},
              {"x * x > -(x * x)",
               "MultiplyFloat r0 = v0, v0 \n CompareSelectFloat.Greater o0 = r0, -r0, v0, v1",
               "CompareSelectFloat.Greater o0 = |v0|, 0.0, v0, v1"},
              {"x * (y > z)",
               "CompareFloat.Greater r0 = v0, v1 \n And r0 = r0, 1065353216 \n MultiplyFloat o0 = r0, v1.x",
               "CompareFloat.Greater r0 = v0, v1 \n And o0 = r0, v1.x"},
          });
    // The rules must also apply to kernels, whose values come from memory. In the last case the
    // product overflows for any x beyond about 1.7, yet nothing but x may be left, which the
    // liberties above permit.
    Check({OfItems},
          {
              {"floor(x)", "Fraction r0.x = r1.x \n AddFloat r0.x = r1.x, -r0.x", "RoundDown r0.x = r1.x"},
              {"x * 3", "MultiplyFloat r0.x = r1.x, 2.0 \n AddFloat r0.x = r1.x, r0.x",
               "MultiplyFloat r0.x = r1.x, 3.0"},
              {"x * 3 / 3", "MultiplyFloat r0.x = r1.x, 3.0 \n DivideFloat r0.x = r0.x, 3.0",
               "Move r0.x = r1.x"},
              {"|x| > 0 ? |x| : 0",
               "CompareSelectFloat.Greater r0.x = |r1.x|, 0.0, |r1.x|, 0.0 \n AddFloat r0.x = r0.x, r1.y",
               "AddFloat r0.x = |r1.x|, r1.y"},
              {"x * 2e38 / 2e38", "MultiplyFloat r0.x = r1.x, 2.0e38 \n DivideFloat r0.x = r0.x, 2.0e38",
               "Move r0.x = r1.x"},
          });
    // A reciprocal and a product become one division, which only this entry asks for.
    Check({OfDividingItems}, {{"1 / x * y", "ReciprocalFloat r0.x = r1.x \n MultiplyFloat r0.x = r0.x, r1.y",
                               "DivideFloat r0.x = r1.y, r1.x"}});
    // The reciprocal of 2e38 is 5e-39, below the smallest normal float. The constants have to be
    // divided by each other, which gives 1, rather than turned into a product first.
    Check({OfDividingVertices},
          {{"x * 2e38 / 2e38", "MultiplyFloat r0 = v0, 2.0e38 \n DivideFloat o0 = r0, 2.0e38",
            "Move o0 = v0"}});
    // The floor is measured by an addition, as any single operation will do for the length. For x
    // * 3 / 3 the constants multiply to 3 * 0.33333334, which rounds to exactly 1 as a float and
    // leaves a move.
    Check({OfDirect3D9}, {
                             {"floor(x)", "frc r0, t0; sub r0, t0, r0", "add r0, t0, t0"},
                             {"x * 3", "mad r0, t0, c0.x, t0", "mul r0, t0, c0.y"},
                             {"x * 3 / 3", "mul r0, t0, c0.y; mul r0, r0, c0.z", "mov r0, t0"},
                             {"one factor for a vector", "mul r0, t0, t1.x; mul r0, r0, t1.y",
                              "mul r1.x, t1.x, t1.y; mul r0, t0, r1.x"},
                         });
}

} // namespace
} // namespace OXA::TestTools
