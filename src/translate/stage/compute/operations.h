// Operations of the input language that only compute shaders have, by the source that holds their handlers.
#pragma once

#include "translate/scalar/handlers.h"

namespace OXA {

// Null for an operation that every stage has.
const ScalarRow* FindComputeRow(ILOpcode opcode);

// synchronise.cpp
ScalarHandler TranslateSynchronise;
ScalarHandler TranslateSynchroniseWithResult;

// addresses.cpp
ScalarHandler TranslateAddressOf;
ScalarHandler TranslateAddressCompareNull;
ScalarHandler TranslateNullAddress;
ScalarHandler TranslateAddressWindow;

// pointer_registers.cpp
ScalarHandler TranslatePointerDifference;
ScalarHandler TranslatePointerAddOffset;
ScalarHandler TranslatePointerCompare;

// repacking.cpp
ScalarHandler TranslatePack;
ScalarHandler TranslateUnpack;

// blocks.cpp
ScalarHandler TranslateBufferBlockRead;
ScalarHandler TranslateBufferBlockWrite;
ScalarHandler TranslateTextureRowRead;
ScalarHandler TranslateTextureRowWrite;
ScalarHandler TranslateTextureBlockRead;
ScalarHandler TranslateTextureBlockWrite;

// request_steps.cpp
ScalarHandler TranslateRequestStep;
ScalarHandler TranslateJoinHalves;
ScalarHandler TranslatePictureRequest;

// searches.cpp
ScalarHandler TranslateSearch;
ScalarHandler TranslateBestSearch;
ScalarHandler TranslateSearchAtPlaces;

// filters.cpp
ScalarHandler TranslateFilterToShared;
ScalarHandler TranslateFilter;

// pointer_accesses.cpp
ScalarHandler TranslatePointerLoad;
ScalarHandler TranslatePointerStore;
ScalarHandler TranslatePointerAtomic;

} // namespace OXA
