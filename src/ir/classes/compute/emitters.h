// Emitters of ComputeSetup, by what they make.
#pragma once

#include "ir/emit/emit_helpers.h"

namespace OXA {

using ComputeEmitter = void(EmitContext& code);

// thread_values.cpp: where a lane stands among all
ComputeEmitter EmitWidenWord;
ComputeEmitter EmitScaledIndex;
ComputeEmitter EmitScaledIndexWord;

// payload_fields.cpp: fields of what a request returned
ComputeEmitter EmitPayloadField;
ComputeEmitter EmitFieldNibble;
ComputeEmitter EmitSelectFieldDword;
ComputeEmitter EmitSelectFieldWord;
ComputeEmitter EmitFieldQwords;
ComputeEmitter EmitFieldWords;

// request_headers.cpp: headers that are nothing but fields
ComputeEmitter EmitHeader;

// block_headers.cpp: headers that depend on a mode or on what sources are equal to
ComputeEmitter EmitRequestHeader;
ComputeEmitter EmitRequestTable;
ComputeEmitter EmitRequestHeaderAdjust;
ComputeEmitter EmitRequestHeaderFromZero;
ComputeEmitter EmitReplicateByMode;
ComputeEmitter EmitBlockHeaderByMode;

} // namespace OXA
