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

// repacking.cpp
TransferEmitter EmitUnpackElement;
TransferEmitter EmitPackElements;

// flags.cpp
TransferEmitter EmitFlagCopy;

} // namespace OXA
