// A byte for each pixel that the kernel tests and changes: what the fixed functions do with stencil values,
// for surfaces that are out of their reach. The driver keeps what that takes in a constant buffer of its own.
#include "ir/classes/alu/scalar_alu/scalar_alu.h"
#include "ir/classes/alu/transfer/transfer.h"
#include "ir/classes/message/surface_access.h"
#include "ir/program/scalar_contexts.h"
#include "shader/pixel_compile_state.h"
#include "shader/pixel_shader.h"
#include "translate/common/flow_control.h"
#include "translate/scalar/translator.h"
#include "translate/stage/pixel/translator.h"

#include <iterator>

namespace OXA {
namespace {

// Dwords of the buffer: the surface's pitch, the bits that are compared, those that are written, and the
// reference of front and back faces.
constexpr uint32_t kFirstReference = 3;
constexpr uint32_t kBlockRegisters = 2; // the place of the bytes and the bytes themselves
constexpr uint32_t kValues = 3;         // that a comparison computes

// As the client numbers them.
using ByteTest = SurfaceAccess::ByteTest;
constexpr struct
{
    ByteTest test;
    ConditionModifier condition = ConditionModifier::None;
} kFunctions[] = {
    {ByteTest::Always},
    {ByteTest::Never},
    {ByteTest::Compare, ConditionModifier::Less},
    {ByteTest::Compare, ConditionModifier::Equal},
    {ByteTest::Compare, ConditionModifier::LessEqual},
    {ByteTest::Compare, ConditionModifier::Greater},
    {ByteTest::Compare, ConditionModifier::NotEqual},
    {ByteTest::Compare, ConditionModifier::GreaterEqual},
};

} // namespace

// Early, so that the answer is there when the outputs are.
void CPixelShaderTranslator::ReadTestedBytes(ScalarOperation& op)
{
    if (!state_.byteTest.isWanted)
        return;
    constexpr uint32_t kScratchRegisters = 2;
    byteTestValues_ = context_.translated.Take(1);
    op.ir.Op(IROpcode::BoundBlockRead)
        .Set(&CIRTransfer::access,
             {.resourceIndex = CPixelShader::kByteTestBuffer, .resourceSlot = CPixelShader::kByteTestBuffer})
        .NoMask()
        .Dst(byteTestValues_)
        .Src(context_.threadHeader())
        .Src(IRValue::Immediate(0u));
    for (uint32_t half = 0; half < op.HalfCount(); ++half) {
        const uint32_t offsets = context_.translated.Take(1);
        testedBytes_[half] = context_.translated.Take(kBlockRegisters);
        CIRStep place = op.ir.Op(IROpcode::ScalarTiledOffset);
        place.NoMask().Dst(offsets);
        for (uint32_t i = 0; i < kScratchRegisters; ++i)
            place.Dst(context_.translated.Take(1));
        place.Src(byteTestValues_)
            .Src(PayloadRegister(PayloadKind::PixelHeader, half))
            .ExtraDst(context_.flags(op.Flag(), 0, half));
        if (place.Get())
            As<CIRScalarAlu>(place.Get())->details.swizzlesAddress =
                setup.hardware.Has(AdapterFeature::FoldsAddresses);
        CIRStep read = op.ir.Op(IROpcode::SurfaceByteRead);
        read.NoMask().Dst(testedBytes_[half]).Src(offsets);
        if (read.Get())
            As<CIRSurfaceAccess>(read.Get())->access.slot = shader_.TestedBytesBinding();
    }
}

// Pixels that the program discarded keep their bytes.
void CPixelShaderTranslator::TestBytes(ScalarOperation& op)
{
    const SPixelByteTest& test = state_.byteTest;
    if (!test.isWanted)
        return;
    if (test.faces[0] == test.faces[1])
        return TestBytesOf(op, 0);
    constexpr uint32_t kIsBack = 1 << 15; // in the header
    const uint32_t side = op.Scratch(0);
    op.WithComponents(SShaderWriteMask::X, [&] {
        op.Op(IROpcode::Vec4And)
            .Dst(side)
            .Src(IRValue(context_.threadHeader()).Element(0))
            .Src(IRValue::Immediate(kIsBack));
    });
    op.Test(IROpcode::Vec4CompareU32, ILComparison::Equal, side, IRValue::Immediate(0u));
    OpenConditional(op, {op.Tested(0)});
    TestBytesOf(op, 0);
    TranslateElse(op);
    TestBytesOf(op, 1);
    CloseConditional(op);
}

void CPixelShaderTranslator::TestBytesOf(ScalarOperation& op, uint32_t face)
{
    const SPixelByteTest::Face& test = state_.byteTest.faces[face];
    if (test.function >= std::size(kFunctions))
        return op.Refuse();
    for (uint32_t half = 0; half < op.HalfCount(); ++half) {
        const uint32_t header = HeaderWithMask(op, half);
        CIRStep step = op.ir.Op(IROpcode::SurfaceByteCompareWrite, {.registers = context_.registersPerValue});
        step.NoMask();
        for (uint32_t i = 0; i < kValues; ++i)
            step.Dst(context_.translated.Take(context_.registersPerValue));
        step.Dst(context_.translated.Take(kBlockRegisters))
            .Src(testedBytes_[half])
            .Src(IRValue(byteTestValues_).Element(kFirstReference + face))
            .Src(header)
            .ExtraDst(context_.flags(op.Flag(), 0, half));
        if (!step.Get())
            return;
        SurfaceAccess& access = As<CIRSurfaceAccess>(step.Get())->access;
        access.slot = shader_.TestedBytesBinding();
        access.test = kFunctions[test.function].test;
        access.condition = kFunctions[test.function].condition;
        access.writesPassed = test.changesPassed;
    }
}

} // namespace OXA
