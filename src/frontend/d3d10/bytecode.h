// The tokens of shader-model 4 and 5 programs, in their published format.
#pragma once

#include "il_tokens.h"

#include <cstdint>

namespace OXA::Bytecode {

// Bits of a token.
constexpr uint32_t Bits(uint32_t token, uint32_t first, uint32_t count)
{
    // Both first and count have to stay below 32, as a wider shift is undefined. Bits(0x1E46, 4,
    // 8) drops the lowest digit and keeps 0xE4.
    return token >> first & ((1u << count) - 1);
}
// The top bit announces a further token behind this one.
constexpr bool IsExtended(uint32_t token) { return token >> 31; }

// clang-format off
enum class Opcode : uint32_t
{
    // The numbers are those in the token, so they can't be reordered or closed up. 107, 112, 207
    // to 209 and 218 have no name here, and a code that is read from a program may be one of them.
    Add = 0,
    And = 1,
    Break = 2,
    BreakC = 3,
    Call = 4,
    CallC = 5,
    Case = 6,
    Continue = 7,
    ContinueC = 8,
    Cut = 9,
    Default = 10,
    DerivRtx = 11,
    DerivRty = 12,
    Discard = 13,
    Div = 14,
    Dp2 = 15,
    Dp3 = 16,
    Dp4 = 17,
    Else = 18,
    Emit = 19,
    EmitThenCut = 20,
    EndIf = 21,
    EndLoop = 22,
    EndSwitch = 23,
    Eq = 24,
    Exp = 25,
    Frc = 26,
    FToI = 27,
    FToU = 28,
    Ge = 29,
    IAdd = 30,
    If = 31,
    IEq = 32,
    IGe = 33,
    ILt = 34,
    IMad = 35,
    IMax = 36,
    IMin = 37,
    IMul = 38,
    INe = 39,
    INeg = 40,
    IShl = 41,
    IShr = 42,
    IToF = 43,
    Label = 44,
    Ld = 45,
    LdMs = 46,
    Log = 47,
    Loop = 48,
    Lt = 49,
    Mad = 50,
    Min = 51,
    Max = 52,
    // Doesn't follow the usual token layout: everything from bit 11 up tells the kind of data, as
    // Translator::Declare reads it.
    CustomData = 53,
    Mov = 54,
    MovC = 55,
    Mul = 56,
    Ne = 57,
    Nop = 58,
    Not = 59,
    Or = 60,
    ResInfo = 61,
    Ret = 62,
    RetC = 63,
    RoundNe = 64,
    RoundNi = 65,
    RoundPi = 66,
    RoundZ = 67,
    Rsq = 68,
    Sample = 69,
    SampleC = 70,
    SampleCLz = 71,
    SampleL = 72,
    SampleD = 73,
    SampleB = 74,
    Sqrt = 75,
    Switch = 76,
    SinCos = 77,
    UDiv = 78,
    ULt = 79,
    UGe = 80,
    UMul = 81,
    UMad = 82,
    UMax = 83,
    UMin = 84,
    UShr = 85,
    UToF = 86,
    Xor = 87,
    // Declarations don't form a single range: they are 88 to 106, 143 to 162, and 206. A
    // comparison with the first and last would take in ordinary instructions.
    DclResource = 88,
    DclConstantBuffer = 89,
    DclSampler = 90,
    DclIndexRange = 91,
    DclGsOutputPrimitiveTopology = 92,
    DclGsInputPrimitive = 93,
    DclMaxOutputVertexCount = 94,
    DclInput = 95,
    DclInputSgv = 96,
    DclInputSiv = 97,
    DclInputPs = 98,
    DclInputPsSgv = 99,
    DclInputPsSiv = 100,
    DclOutput = 101,
    DclOutputSgv = 102,
    DclOutputSiv = 103,
    DclTemps = 104,
    DclIndexableTemp = 105,
    DclGlobalFlags = 106,
    Lod = 108,
    Gather4 = 109,
    SamplePos = 110,
    SampleInfo = 111,
    HsDecls = 113,
    HsControlPointPhase = 114,
    HsForkPhase = 115,
    HsJoinPhase = 116,
    EmitStream = 117,
    CutStream = 118,
    EmitThenCutStream = 119,
    InterfaceCall = 120,
    BufInfo = 121,
    DerivRtxCoarse = 122,
    DerivRtxFine = 123,
    DerivRtyCoarse = 124,
    DerivRtyFine = 125,
    Gather4C = 126,
    Gather4Po = 127,
    Gather4PoC = 128,
    Rcp = 129,
    F32ToF16 = 130,
    F16ToF32 = 131,
    UAddC = 132,
    USubB = 133,
    CountBits = 134,
    FirstBitHi = 135,
    FirstBitLo = 136,
    FirstBitSHi = 137,
    UBfe = 138,
    IBfe = 139,
    Bfi = 140,
    BfRev = 141,
    SwapC = 142,
    DclStream = 143,
    DclFunctionBody = 144,
    DclFunctionTable = 145,
    DclInterface = 146,
    DclInputControlPointCount = 147,
    DclOutputControlPointCount = 148,
    DclTessDomain = 149,
    DclTessPartitioning = 150,
    DclTessOutputPrimitive = 151,
    DclHsMaxTessFactor = 152,
    DclHsForkPhaseInstanceCount = 153,
    DclHsJoinPhaseInstanceCount = 154,
    DclThreadGroup = 155,
    DclUavTyped = 156,
    DclUavRaw = 157,
    DclUavStructured = 158,
    DclTgsmRaw = 159,
    DclTgsmStructured = 160,
    DclResourceRaw = 161,
    DclResourceStructured = 162,
    LdUavTyped = 163,
    StoreUavTyped = 164,
    LdRaw = 165,
    StoreRaw = 166,
    LdStructured = 167,
    StoreStructured = 168,
    AtomicAnd = 169,
    AtomicOr = 170,
    AtomicXor = 171,
    AtomicCmpStore = 172,
    AtomicIAdd = 173,
    AtomicIMax = 174,
    AtomicIMin = 175,
    AtomicUMax = 176,
    AtomicUMin = 177,
    ImmAtomicAlloc = 178,
    ImmAtomicConsume = 179,
    ImmAtomicIAdd = 180,
    ImmAtomicAnd = 181,
    ImmAtomicOr = 182,
    ImmAtomicXor = 183,
    ImmAtomicExch = 184,
    ImmAtomicCmpExch = 185,
    ImmAtomicIMax = 186,
    ImmAtomicIMin = 187,
    ImmAtomicUMax = 188,
    ImmAtomicUMin = 189,
    Sync = 190,
    DAdd = 191,
    DMax = 192,
    DMin = 193,
    DMul = 194,
    DEq = 195,
    DGe = 196,
    DLt = 197,
    DNe = 198,
    DMov = 199,
    DMovC = 200,
    DToF = 201,
    FToD = 202,
    EvalSnapped = 203,
    EvalSampleIndex = 204,
    EvalCentroid = 205,
    DclGsInstanceCount = 206,
    DDiv = 210,
    DFma = 211,
    DRcp = 212,
    Msad = 213,
    DToI = 214,
    DToU = 215,
    IToD = 216,
    UToD = 217,
    Gather4Feedback = 219,
    Gather4CFeedback = 220,
    Gather4PoFeedback = 221,
    Gather4PoCFeedback = 222,
    LdFeedback = 223,
    LdMsFeedback = 224,
    LdUavTypedFeedback = 225,
    LdRawFeedback = 226,
    LdStructuredFeedback = 227,
    SampleLFeedback = 228,
    SampleCLzFeedback = 229,
    SampleClampFeedback = 230,
    SampleBClampFeedback = 231,
    SampleDClampFeedback = 232,
    SampleCClampFeedback = 233,
    CheckAccessFullyMapped = 234,
};
// clang-format on
constexpr uint32_t kOpcodes = 236;

enum class OperandType : uint32_t
{
    // The numbers come straight from bits 12 to 19 of an operand's token. Operand::Type casts them
    // without a check, so a value may have no name here, such as 20 or 21.
    Temp = 0,
    Input = 1,
    Output = 2,
    IndexableTemp = 3,
    Immediate32 = 4,
    Immediate64 = 5,
    Sampler = 6,
    Resource = 7,
    ConstantBuffer = 8,
    ImmediateConstantBuffer = 9,
    Label = 10,
    InputPrimitiveId = 11,
    OutputDepth = 12,
    Null = 13,
    Rasterizer = 14,
    OutputCoverageMask = 15,
    Stream = 16,
    FunctionBody = 17,
    FunctionTable = 18,
    Interface = 19,
    OutputControlPointId = 22,
    InputForkInstanceId = 23,
    InputJoinInstanceId = 24,
    InputControlPoint = 25,
    OutputControlPoint = 26,
    InputPatchConstant = 27,
    InputDomainPoint = 28,
    ThisPointer = 29,
    UnorderedAccessView = 30,
    ThreadGroupSharedMemory = 31,
    InputThreadId = 32,
    InputThreadGroupId = 33,
    InputThreadIdInGroup = 34,
    InputCoverageMask = 35,
    InputThreadIdInGroupFlattened = 36,
    InputGsInstanceId = 37,
    OutputDepthGreaterEqual = 38,
    OutputDepthLessEqual = 39,
    CycleCounter = 40,
};

// Others are markers: no register stands behind them, and nothing follows their token.
constexpr bool IsRegister(OperandType type)
{
    const auto code = static_cast<uint32_t>(type);
    // False for the immediates 4 and 5, for 16, 18, 20 and 21, and for whatever lies above 40.
    // Null, 13, counts as a register.
    return code <= 3 || (code >= 6 && code <= 15) || code == 17 || code == 19 || (code >= 22 && code <= 40);
}

enum class MinPrecision : uint32_t
{
    // Operand::Precision casts three bits to this type, so the unnamed codes 3, 6 and 7 can turn
    // up as well.
    Default = 0,
    Float16 = 1,
    Float2_8 = 2,
    SInt16 = 4,
    UInt16 = 5,
};

// An index is a number, the value of a register, or both added up. For x0[r1.x + 5], the second
// index has both forms, 5 as its immediate and r1.x as its register.
struct OperandIndex
{
    // How an index is given: the sum of what is there.
    enum Form : uint32_t
    {
        // Separate bits, so that 3 means both.
        HasImmediate = 1,
        HasRegister = 2,
    };

    uint32_t forms = 0;
    // Remains 0 when the index is only a register, so adding it does no harm.
    uint32_t immediate = 0;
    // The register to add: one value of it.
    uint32_t registerToken = 0;
    // Plain numbers that go with registerToken. There is no room for a further register, so
    // indexing doesn't nest.
    uint32_t registerIndices[3] = {};

    // Compares the whole value instead of testing a bit: an index with a register added isn't
    // immediate, nor is one that was never filled.
    bool IsImmediate() const { return forms == HasImmediate; }
};

// One operand, as it was read.
struct Operand
{
    static constexpr uint32_t kIndices = 3;

    // Bits 0 and 1 tell the components, 2 and 3 how they are selected, 4 to 11 the selection
    // itself, 12 to 19 the type, and 20 and 21 the number of indices. The methods below decode
    // these on each call.
    uint32_t token = 0;
    // With 0, the modifiers below all read as absent and the precision as Default, so nobody has
    // to ask whether the token exists.
    uint32_t extended = 0; // the second token; 0 when there is none
    OperandIndex indices[kIndices];
    // Raw bits: whether they are a float or an integer depends on the instruction that uses them.
    uint32_t values[kChannelCount] = {}; // of an immediate operand

    OperandType Type() const { return static_cast<OperandType>(Bits(token, 12, 8)); }
    // From 0 to 3, which kIndices has room for.
    uint32_t Dimension() const { return Bits(token, 20, 2); }
    // Takes the first index and ignores a register added to it. Where an operand has two indices,
    // as inputs of several vertices do, this is the vertex and not the register.
    uint32_t Number() const { return indices[0].immediate; }

    bool HasFourComponents() const { return Bits(token, 0, 2) == 2; }
    // Code 2 means four components and code 1 a single one. Codes 0 and 3 both give 0.
    uint32_t CountComponents() const { return HasFourComponents() ? 4 : Bits(token, 0, 2) == 1; }
    // The selection mode counts only with four components: 0 is a mask, 1 a swizzle, and 2 one
    // channel for all.
    bool IsMasked() const { return HasFourComponents() && Bits(token, 2, 2) == 0; }
    // Valid only if IsMasked, since the same bits otherwise hold a swizzle or a channel number.
    uint32_t Mask() const { return Bits(token, 4, 4); }
    // Which value feeds each channel. Operands with a single value have it in x.
    SShaderSwizzle Swizzle() const
    {
        // Two bits for each channel, x in the lowest: 0xE4 is 3, 2, 1, 0 from the top and leaves
        // xyzw in order.
        if (HasFourComponents() && Bits(token, 2, 2) == 1)
            return Bits(token, 4, 8);
        // Mode 2 spreads one channel: the number 2 feeds z to all four. Masked operands and those
        // with a single value end up with x.
        return HasFourComponents() && Bits(token, 2, 2) == 2 ? SShaderSwizzle::Replicate(Bits(token, 4, 2))
                                                             : SShaderSwizzle(SShaderSwizzle::XXXX);
    }

    // Can be set together with IsAbsolute; the operand is then -|x|, as the sign is changed last.
    bool IsNegated() const { return Bits(extended, 6, 1); }
    bool IsAbsolute() const { return Bits(extended, 7, 1); }
    MinPrecision Precision() const { return static_cast<MinPrecision>(Bits(extended, 14, 3)); }
    bool HasNonUniformIndex() const { return Bits(extended, 17, 1); }
};

} // namespace OXA::Bytecode
