// Which emitter makes the native code of an opcode.
#include "ir/classes/alu/transfer/emitters.h"

#include "support/opcode_table.h"

namespace OXA {
namespace {

// Picks the emitter for a transfer by looking its opcode up in one constant table.
// CIRTransfer::Emit finds the row, compares the generation of the instruction's home with the
// first one the row admits, and calls the emitter with the context and the instruction itself. An
// opcode without a row, or one on too early a generation, ends in code.Fail() and no emitter runs.
// The table is fixed at compile time, so the outcome depends on the instruction alone.
struct Row
{
    IROpcode opcode;
    TransferEmitter* emit;
    // Rows that leave this out take FamA. Emit compares with >=, so the order of the Generation
    // enumerators decides which generations a row such as AddressBlockRead, from FamC on, lets
    // through.
    Generation first = Generation::FamA; // that has it
};

// KeepAlive has a source but needs no native instruction. It still needs a row, because Emit takes
// a missing one as a failure.
void EmitNothing(EmitContext&, const CIRTransfer&) {}

// Opcodes that share an emitter are told apart inside it by ir.opcode, as the four rounding modes
// are. A new opcode needs its row here and, unless it has no operands to describe, its layout in
// layout.cpp.
constexpr Row kEmitters[] = {
    {IROpcode::BoundScatteredRead, EmitBoundScatteredRead},
    {IROpcode::BoundPairedOffsetRead, EmitBoundVertexReadAtImmediate},
    {IROpcode::BoundPairedOffsetReadVec4, EmitBoundVertexRead},
    {IROpcode::BoundBlockRead, EmitBoundBlockRead},
    {IROpcode::BoundBlockReadPrologue, EmitBoundBlockRead},
    {IROpcode::ScratchScatteredRead, EmitScratchScatteredRead},
    {IROpcode::ScratchPairedOffsetRead, EmitScratchVertexRead},
    {IROpcode::ScratchPairedOffsetReadIndexed, EmitScratchVertexRead},
    {IROpcode::ScratchScatteredWrite, EmitScratchScatteredWrite},
    {IROpcode::ScratchPairedOffsetWriteImmediate, EmitScratchVertexWrite},
    {IROpcode::ScratchPairedOffsetWrite, EmitScratchVertexWrite},
    {IROpcode::RegisterMove, EmitRegisterMove},
    {IROpcode::FlagCopy, EmitFlagCopy},
    {IROpcode::FlagCopyPerChannel, EmitFlagCopyPerChannel},
    {IROpcode::FlagToInteger, EmitFlagToInteger},
    {IROpcode::FlagRead, EmitFlagRead},
    {IROpcode::FlagAndImmediate, EmitFlagAndImmediate},
    {IROpcode::NonZeroToFlag, EmitNonZeroToFlag},
    {IROpcode::FlagLoadWord, EmitFlagLoadWord},
    {IROpcode::FlagLoadWordOrNot, EmitFlagLoadWord},
    {IROpcode::FlagAndWords, EmitFlagAndWords},
    {IROpcode::ChannelIndex, EmitChannelIndex},
    {IROpcode::BroadcastElement, EmitBroadcastElement},
    {IROpcode::BroadcastQuad, EmitBroadcastQuad},
    {IROpcode::AddressTableRead, EmitAddressTableRead},
    {IROpcode::AddressTableBuild, EmitAddressTableBuild},
    {IROpcode::UnpackByteLowest, EmitUnpackElement},
    {IROpcode::UnpackByteSecond, EmitUnpackElement},
    {IROpcode::UnpackByteThird, EmitUnpackElement},
    {IROpcode::UnpackByteHighest, EmitUnpackElement},
    {IROpcode::UnpackWordLow, EmitUnpackElement},
    {IROpcode::UnpackWordHigh, EmitUnpackElement},
    {IROpcode::PackBytes, EmitPackElements},
    {IROpcode::PackWords, EmitPackElements},
    {IROpcode::KeepAlive, EmitNothing},
    {IROpcode::TypedMove, EmitRegisterMove},
    {IROpcode::EnabledChannelsToFlag, EmitEnabledChannelsToFlag},
    {IROpcode::AddressScatteredRead, EmitAddressScatteredRead, Generation::FamC},
    {IROpcode::AddressPairedOffsetRead, EmitAddressVertexRead, Generation::FamC},
    {IROpcode::AddressPairedOffsetReadVec4, EmitAddressVertexRead, Generation::FamC},
    {IROpcode::AddressBlockRead, EmitAddressBlockRead, Generation::FamC},
    {IROpcode::FirstEnabledChannel, EmitFirstEnabledChannel},
    {IROpcode::ChannelRead, EmitChannelRead},
    {IROpcode::RoundingModeTowardZero, EmitRoundingMode},
    {IROpcode::RoundingModeUp, EmitRoundingMode},
    {IROpcode::RoundingModeDown, EmitRoundingMode},
    {IROpcode::RoundingModeDefault, EmitRoundingMode},
    {IROpcode::SharedMemoryStateLoad, EmitSharedMemoryStateLoad},
    {IROpcode::DenormModeFlush, EmitDenormMode},
    {IROpcode::DenormModeKeep, EmitDenormMode},
    {IROpcode::SamplerLoadVec4, EmitSamplerVertexLoad},
    {IROpcode::SamplerLoad, EmitSamplerLoad},
    {IROpcode::RegisterArrayRead, EmitRegisterArrayRead},
    {IROpcode::RegisterArrayWrite, EmitRegisterArrayWrite},
    {IROpcode::RegisterArrayReplace, EmitRegisterArrayReplace},
    {IROpcode::SamplePatternX, EmitSamplePattern, Generation::FamC},
    {IROpcode::SamplePatternY, EmitSamplePattern, Generation::FamC},
    {IROpcode::ControlRegisterRead, EmitControlRegisterMove, Generation::FamC},
    {IROpcode::ControlRegisterWrite, EmitControlRegisterMove, Generation::FamC},
    {IROpcode::BarycentricsAtSampleNonPerspective, EmitBarycentricsAtSample},
    {IROpcode::BarycentricsAtSamplePerspective, EmitBarycentricsAtSample},
};
// Rows stand in the order of the opcode values, not by theme. One put in the wrong place stops the
// build.
static_assert(IsSortedByOpcode(kEmitters));

} // namespace

void CIRTransfer::Emit(EmitContext& code)
{
    const Row* row = FindRow<kEmitters>(opcode);
    // The null test has to come first, since the generation is read from the row. Both ways of
    // having no emitter share the one failure path.
    if (row && home.generation >= row->first)
        row->emit(code, *this);
    else
        code.Fail();
}

} // namespace OXA
