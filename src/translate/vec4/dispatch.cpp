// Which handler translates an operation of the input language, and with which values.
#include "ir/program/vec4_contexts.h"
#include "translate/common/operations.h"
#include "translate/vec4/handlers.h"
#include "translate/vec4/sampler_request.h"
#include "translate/vec4/translator.h"

#include <array>
#include <span>

namespace OXA {
namespace {

using Il = ILOpcode;
using Ir = IROpcode;
using enum IRDataType;
// These masks fill the components column of a row, which says what the handler fetches of its
// sources. A Dot2 needs just x and y.
constexpr uint8_t kXY = SShaderWriteMask::XY;
constexpr uint8_t kXYZ = SShaderWriteMask::XYZ;

// clang-format off
constexpr Vec4Row kEveryGeneration[] = {
    {Il::TypedMoveInt,     TranslateTypedMove, Ir::TypedMove, S32},
    {Il::TypedMoveUInt,    TranslateTypedMove, Ir::TypedMove, U32},
    {Il::TypedMoveFloat,   TranslateTypedMove, Ir::TypedMove, F32},

    {Il::RgbToYuv,           TranslateColorSpaceConversion},
    {Il::YuvToRgb,           TranslateColorSpaceConversion},

    {Il::CompareFloat,       TranslateCompare, Ir::Vec4Compare},
    {Il::CompareInt,         TranslateCompare, Ir::Vec4CompareS32},
    {Il::CompareUInt,        TranslateCompare, Ir::Vec4CompareU32},

    // Sums of products
    {Il::Dot2,             TranslateDot2, Ir::Vec4Dot2, None, kXY},
    {Il::Dot3,             TranslateOperation, Ir::Vec4Dot3, None, kXYZ},
    {Il::Dot4,             TranslateOperation, Ir::Vec4Dot4, None, kAllComponents},
    {Il::DotHomogeneous,   TranslateOperation, Ir::Vec4DotHomogeneous, None, kAllComponents},
    {Il::Normalize2,       TranslateNormalize, Ir::Vec4Dot2, None, kXY},
    {Il::Normalize3,       TranslateNormalize, Ir::Vec4Dot3, None, kXYZ},
    {Il::Normalize4,       TranslateNormalize, Ir::Vec4Dot4, None, kAllComponents},

    {Il::ArcCosine,           TranslateArcFunction, Ir::Vec4ArcCos},
    {Il::ArcSine,             TranslateArcFunction, Ir::Vec4ArcSin},
    {Il::ArcTangent,          TranslateArcFunction, Ir::Vec4ArcTan},

    // Resources
    {Il::SampleCompareLevelZero, TranslateSample, Ir::Vec4SampleCompareLodZero},
    {Il::LoadIndexedTemporary,        TranslateAddressedLoad},
    {Il::StoreIndexedTemporary,       TranslateAddressedStore},
};

// Unordered access views
constexpr Vec4Row kSinceFamB[] = {
    {Il::LoadTexelUav, TranslateTexelLoadUav, Ir::Vec4LoadTexel},
};

// These rows enter only the last table below, for FamC and the generations after it.
constexpr Vec4Row kSinceFamC[] = {
    {Il::SquareRootDouble, TranslateWideSquareRoot},
    {Il::AddInt64,         TranslateWide, Ir::Vec4AddS64},
    {Il::AddUInt64,        TranslateWide, Ir::Vec4AddU64},
    {Il::UIntToInt64,      TranslateWide, Ir::Vec4U32ToS64},
    {Il::UIntToUInt64,     TranslateWide, Ir::Vec4U32ToU64},
};
// clang-format on

} // namespace

// Finds the row of an operation for a generation. The result is null for an operation without a
// row, so the caller has to test it. The pointer leads into constant tables and stays valid.
const Vec4Row* FindVec4Row(Generation generation, ILOpcode opcode)
{
    using Table = std::array<const Vec4Row*, kILOpcodeCount>;
    // Takes the table by value and returns the extended copy, so one table can be the base of the
    // next. A row that comes later replaces an earlier one for the same operation: the rows of
    // this file win over the common ones.
    constexpr auto with = [](Table table, std::span<const Vec4Row> rows) {
        for (const Vec4Row& row : rows)
            table[static_cast<uint32_t>(row.operation)] = &row;
        return table;
    };
    // The tables are built at compile time, starting with null everywhere. A row whose operation
    // lies outside the table would stop the compilation.
    static constexpr Table famA = with(with({}, kCommonOperations<Vec4Operation>), kEveryGeneration);
    static constexpr Table famB = with(famA, kSinceFamB);
    static constexpr Table famC = with(famB, kSinceFamC);

    // The comparison relies on the enumerators rising with the generations. One after FamC uses
    // the table of FamC, and one that is neither FamB nor at least FamC gets the basic table.
    const Table& table = generation >= Generation::FamC ? famC : generation == Generation::FamB ? famB : famA;
    const auto index = static_cast<uint32_t>(opcode);
    // The range is tested first, because the opcode is used directly as an index.
    return index < kILOpcodeCount ? table[index] : nullptr;
}

} // namespace OXA
