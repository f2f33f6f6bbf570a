// The emitters of transfers, by the file that holds them. Which opcode calls which stands in dispatch.cpp.
#pragma once

#include "ir/classes/alu/transfer/transfer.h"
#include "ir/emit/emit_helpers.h"

namespace OXA {

// Channels that one message serves.
inline uint32_t MessageChannels(const CIRInstruction& ir) { return std::min<uint32_t>(ir.width, 16); }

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

// address_table.cpp
TransferEmitter EmitAddressTableRead;
TransferEmitter EmitAddressTableBuild;

// control_registers.cpp
TransferEmitter EmitRoundingMode;
TransferEmitter EmitDenormMode;
TransferEmitter EmitSharedMemoryStateLoad;
TransferEmitter EmitFirstEnabledChannel;
TransferEmitter EmitControlRegisterMove;

// sample_weights.cpp
TransferEmitter EmitBarycentricsAtSample;
TransferEmitter EmitSamplePattern;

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

// buffer_reads.cpp
TransferEmitter EmitBoundScatteredRead;
TransferEmitter EmitBoundVertexReadAtImmediate;
TransferEmitter EmitBoundVertexRead;
TransferEmitter EmitBoundBlockRead;
TransferEmitter EmitAddressScatteredRead;
TransferEmitter EmitAddressVertexRead;
TransferEmitter EmitAddressBlockRead;
// The offset of each vertex, for both halves of a register: from the first sources behind the header.
void PutVertexOffsets(EmitContext& code, const CIRTransfer& ir, const NativeOperand& offsets);
void StepVertexOffsets(EmitContext& code, const NativeOperand& offsets); // to the next vec4
// Adds the run-time index into the binding table, if the message has one.
MessageDescriptor CompleteDescriptor(EmitContext& code, const CIRTransfer& ir, uint32_t descriptor,
                                     const ResourceBinding& binding);

// sampler_loads.cpp
TransferEmitter EmitSamplerVertexLoad;
TransferEmitter EmitSamplerLoad;

} // namespace OXA
