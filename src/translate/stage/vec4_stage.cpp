#include "translate/stage/vec4_stage.h"

#include "ir/classes/alu/field_write.h"
#include "ir/classes/alu/transfer/transfer.h"
#include "ir/classes/message/stage_message.h"
#include "native/packing.h"
#include "translate/payload_registers.h"
#include "translate/profiling.h"
#include "translate/stage/vertex/vec4_path.h"

#include <algorithm>

namespace OXA {
namespace {

// Programs index their registers by number, but only some of these lie side by side. The map has a byte
// for each number: the register's place. It takes two registers, each with the same bytes for both vertices.
template <class Declaration, class HasPlace>
void WriteIndexMap(CIRBuilder& ir, const Declaration& declaration, NamedRegisters<2>& map,
                   const HasPlace& hasPlace)
{
    constexpr uint32_t kMapped = 32;
    const uint32_t last = declaration.GetMaxNumber();
    for (uint32_t i = kMapped; i <= last; ++i)
        if (declaration.IsDeclared(i) && declaration.IsIndexed(i))
            return ir.Refuse();

    const uint32_t registers[] = {map(0), map(1)};
    uint32_t place = 0;
    uint32_t bytes = 0;
    for (uint32_t i = 0; i <= last && i < kMapped; ++i) {
        if (hasPlace(i))
            bytes |= place++ << 8 * (i % 4);
        if (i % 4 != 3 && i != last)
            continue;
        const auto component = static_cast<uint8_t>(1 << i / 4 % 4);
        ir.Op(IROpcode::Vec4Move)
            .Dst({registers[i / 16], component, IRDataType::S32})
            .Src(IRValue::Immediate(std::exchange(bytes, 0)));
    }
    ir.Op(IROpcode::RegisterJoinPacked, {.parts = 2}).Dst(registers[0]).Src(registers[0]).Src(registers[1]);
}

} // namespace

CVec4StageTranslator::CVec4StageTranslator(const STranslationSetup& setup, const SVertexCompileState& state)
    : CILTranslator(setup), state_(state), outputs_(*setup.program->outputs),
      registers_(static_cast<CVec4TranslationContext&>(setup.context))
{
}

CVec4StageTranslator::~CVec4StageTranslator() = default;

ErrorCode CVec4StageTranslator::Initialize()
{
    vec4_ = CVec4Translator::Create(setup, *this);
    return SuccessIf(static_cast<bool>(vec4_), ErrorCode::OutOfMemory);
}

ErrorCode CVec4StageTranslator::PrepareInputRegisters()
{
    return AssignVec4ArrayRegisters(registers_, *setup.program->indexedTemporaries);
}

ErrorCode CVec4StageTranslator::TranslateInstruction(const CShaderInstruction& il, CIRBlock& block)
{
    return vec4_->TranslateInstruction(il, block);
}

void CVec4StageTranslator::DeclareDriverValues(ErrorCode& status, PayloadKind clipPlanes,
                                               PayloadKind constants)
{
    for (uint32_t i = 0; i < static_cast<uint32_t>(std::popcount(state_.clipPlanes) + 1) / 2; ++i)
        registers_.DeclareSpecialRegister(status, {clipPlanes, i}, registers_.clipPlanes(i),
                                          HeaderRegisters());
    // Two share a register of the thread, so that both come when the program reads one.
    const CShaderFiniteDecl& declared = *setup.program->constantRegisters;
    for (uint32_t i = 0; declared.GetCount() != 0 && i <= declared.GetMaxNumber(); i += 2)
        for (uint32_t k = i; (declared.IsDeclared(i) || declared.IsDeclared(i + 1)) && k < i + 2; ++k)
            registers_.DeclareSpecialRegister(status, {constants, k}, registers_.constants(k));
    Merge(status, DeclarePreparedRegisters(registers_, GetInputDescriptor(), setup.HasHalfRegisters()));
}

void CVec4StageTranslator::SetOutputDefault(CIRBuilder& ir, uint32_t output)
{
    uint32_t packed = 0;
    PackVectorFloat4({0, 0, 0, 1}, packed);
    // Whatever its mask: the channels that the next stage doesn't read leave the thread, too.
    ir.Op(IROpcode::Vec4LoadPackedImmediate).Dst(registers_.outputs(output)).Src(IRValue::Immediate(packed));
}

void CVec4StageTranslator::WriteIndexMaps(CIRBuilder& ir)
{
    const CShaderInputDecl& inputs = *setup.program->inputs;
    if (inputs.HasIndexing() && inputs.GetCount() != inputs.GetMaxNumber() + 1)
        WriteIndexMap(ir, inputs, registers_.inputMap, [&](uint32_t i) { return inputs.IsDeclared(i); });

    const CShaderInOutDecl& outputs = *setup.program->outputs;
    if (outputs.HasIndexing())
        WriteIndexMap(ir, outputs, registers_.outputMap,
                      [&](uint32_t i) { return outputs.IsDeclared(i) && outputs.IsIndexed(i); });
}

void CVec4StageTranslator::BeginProgram(CIRBuilder& ir)
{
    EmitProfilingStart(setup, *this, ir);
    if (registers_.returnStackSize != 0)
        ir.Op(IROpcode::ReturnStackInitialise).Src(registers_.returnStack());
    WriteIndexMaps(ir);
}

ErrorCode CVec4StageTranslator::ListRows(Array<SVertexRow>& rows) const
{
    return ListVertexRows(setup, state_, outputs_, setup.stage != SHADER_TYPE::Geometry, rows);
}

void CVec4StageTranslator::WriteVertex(CIRBuilder& ir, uint32_t header, const SVertexPlace& place)
{
    Vec4VertexPath path(*vec4_, ir);
    VertexSteps steps(path, setup, state_);
    steps.WriteHeader(outputs_);
    steps.WithClampedColors(place.endsThread, [&] { WriteRows(path, header, place); });
}

void CVec4StageTranslator::WriteRows(Vec4VertexPath& path, uint32_t header, const SVertexPlace& place)
{
    const uint32_t mostInMessage = 14 * HeaderRegisters();
    CIRBuilder& ir = path.op.ir;
    Array<SVertexRow> vertex;
    ir.Check(ListRows(vertex));
    for (uint32_t first = 0; first < vertex.Size() && ir; first += mostInMessage) {
        const uint32_t count = std::min(vertex.Size() - first, mostInMessage);
        const bool isLast = place.endsThread && first + count == vertex.Size();
        if (isLast)
            EmitProfilingEnd(setup, *this, ir);
        uint32_t invariant = 0;
        for (uint32_t i = 0; i < count; ++i)
            invariant |= uint32_t{vertex[first + i].isInvariant} << (i + 1);

        // Two registers of the vertex lie side by side in a row of the stage's data.
        CIRStep write =
            ir.Op(IROpcode::Vec4StageWrite, {.registers = HeaderRegisters(), .sources = count + 1});
        write
            .Set(&CIRVec4StageMessage::access, {.offset = (place.row + first) / 2,
                                                .addsHeaderOffset = place.furtherRows.has_value(),
                                                .endOfThread = isLast})
            .Set(&CIRVec4StageMessage::unfoldedSources, invariant)
            .Src(header);
        for (uint32_t i = 0; i < count; ++i)
            write.Src(vertex[first + i].isHeader ? path.Header(vertex[first + i].number)
                                                 : path.Output(vertex[first + i].number));
    }
}

void CVec4StageTranslator::EnableAllChannels(CIRBuilder& ir, uint32_t header)
{
    constexpr SRegisterField kAllChannels = {.dword = 5, .firstBit = 8, .bits = 8, .value = 0xFF};
    WriteHeaderField(ir, header, kAllChannels);
}

void CVec4StageTranslator::WriteHeaderField(CIRBuilder& ir, uint32_t header, const SRegisterField& field,
                                            const std::optional<IRValue>& value) const
{
    CIRStep write = ir.Op(value ? IROpcode::FieldWriteRegister : IROpcode::FieldWriteImmediate,
                          {.registers = HeaderRegisters()});
    write.NoMask().Set(&CIRFieldWrite::field, field).Dst(header).Src(header);
    if (value)
        write.Src(*value);
}

// A message returns whole registers.
uint32_t CVec4StageTranslator::FetchRow(CIRBuilder& ir, const SStageAccess& access)
{
    const uint32_t row = registers_.translated.Take(HeaderRegisters()), header = registers_.readHeader();
    CIRStep read = ir.Op(IROpcode::Vec4StageRead, {.registers = HeaderRegisters()});
    read.Set(&CIRVec4StageMessage::access, access).Dst(row).Src(header);
    if (setup.HasHalfRegisters())
        read.Dst(header);
    return row;
}

void CVec4StageTranslator::AddRows(CIRBuilder& ir, SStageAccess& access, uint32_t rows)
{
    constexpr uint32_t kOffsetDword = 3;
    for (uint32_t object = 0; object < Objects(); ++object)
        WriteHeaderField(ir, registers_.readHeader(),
                         {.dword = kOffsetDword + object, .readsSecondHalf = object == 1},
                         IRValue(rows).Channel(0));
    access.addsHeaderOffset = true;
}

// Behind the last one lies what belongs to others. Registers are found by the number for both objects, also
// where one of them is switched off.
uint32_t CVec4StageTranslator::ChooseNumber(CIRBuilder& ir, const std::optional<IRValue>& index,
                                            uint32_t number, uint32_t count)
{
    const uint32_t chosen = registers_.translated.Take(1);
    if (!index) {
        ir.Op(IROpcode::Vec4Move).NoMask().Dst(chosen).Src(IRValue::Immediate(number));
        return chosen;
    }
    ir.Op(IROpcode::Vec4AddS32).NoMask().Dst(chosen).Src(*index).Src(IRValue::Immediate(number));
    ir.Op(IROpcode::Vec4MinimumU32).NoMask().Dst(chosen).Src(chosen).Src(IRValue::Immediate(count - 1));
    return chosen;
}

void CVec4StageTranslator::EndProgram(CIRBuilder& ir)
{
    if (setup.hardware.Has(Workaround::KeepsHeaderToThreadEnd))
        ir.Op(IROpcode::KeepAlive)
            .Set(&CIRTransfer::access, {.readsDeclaredRegisters = true})
            .Src(registers_.threadHeader());
}

} // namespace OXA
