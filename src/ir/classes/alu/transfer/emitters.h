// The emitters of kind 0, by the file that holds them. Which opcode calls which stands in dispatch.cpp.
#pragma once

#include "ir/classes/alu/transfer/transfer.h"
#include "ir/emit_helpers.h"

namespace OXA {

// moves.cpp
TransferEmitter EmitRegisterMove;
TransferEmitter EmitChannelIndex;
TransferEmitter EmitBroadcastElement;
TransferEmitter EmitBroadcastQuad;
// Copies a run of registers from source 0 to destination 0.
void CopyRegisters(EmitContext& code, uint32_t registers);

// repacking.cpp
TransferEmitter EmitUnpackElement;
TransferEmitter EmitPackElements;
// One of the bytes or words of each channel's dword.
NativeOperand PartOf(const NativeOperand& value, NativeType type, uint32_t part);

// flags.cpp
TransferEmitter EmitFlagCopy;
TransferEmitter EmitFlagCopyPerChannel;
TransferEmitter EmitFlagToInteger;
TransferEmitter EmitNonZeroToFlag;
TransferEmitter EmitFlagRead;
TransferEmitter EmitFlagAndImmediate;
TransferEmitter EmitFlagLoadWord;
TransferEmitter EmitFlagAndWords;
TransferEmitter EmitEnabledChannelsToFlag;
TransferEmitter EmitSelectHalfByFirstChannel;
// Sets the flags of the instruction's enabled channels, from this flag register on.
void MarkEnabledChannels(EmitContext& code, uint32_t flag);

// address_table.cpp
TransferEmitter EmitAddressTableRead;
TransferEmitter EmitAddressTableBuild;

// control_registers.cpp
TransferEmitter EmitRoundingMode;
TransferEmitter EmitDenormMode;
TransferEmitter EmitSharedMemoryStateLoad;
TransferEmitter EmitFirstEnabledChannel;

// sample_weights.cpp
TransferEmitter EmitBarycentricsAtSample;

// register_arrays.cpp
TransferEmitter EmitChannelRead;
TransferEmitter EmitRegisterArrayRead;
TransferEmitter EmitRegisterArrayWrite;
TransferEmitter EmitRegisterArrayReplace;

// scratch_arrays.cpp
TransferEmitter EmitScratchScatteredRead;
TransferEmitter EmitScratchScatteredWrite;
TransferEmitter EmitScratchVertexRead;
TransferEmitter EmitScratchVertexWrite;
TransferEmitter EmitScratchBlockWrite;

} // namespace OXA
