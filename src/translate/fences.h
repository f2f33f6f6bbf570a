// What a fence has to cover, for the stages that wait for their memory accesses.
#pragma once

#include "device/hardware_info.h"
#include "ir/classes/message/synchronise.h"

namespace OXA {

class CShaderResourceDecl;

// All unordered accesses of the program. FamA has two ways to memory, which its fences serve one by one.
void CoverUAVs(const CShaderResourceDecl& uavs, Generation generation, Fence& fence);

} // namespace OXA
