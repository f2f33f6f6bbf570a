// What each IR instruction does to memory, as its row says.
#pragma once

#include "ir/kinds.h"
#include "ir/opcodes.h"
#include "native/memory_effect.h"

namespace OXA {

// The rows of all others say nothing: they do nothing there.
constexpr KindSet kMemoryKinds = {
    IRKind::SurfaceRead,        IRKind::SurfaceWrite,     IRKind::Vec4SurfaceRead,   IRKind::Vec4SurfaceWrite,
    IRKind::Vec4BufferRead,     IRKind::MemoryMessage,    IRKind::BlockTransfer,     IRKind::Sample,
    IRKind::Vec4Sample,         IRKind::RenderTargetRead, IRKind::RenderTargetWrite, IRKind::Vec4StageMessage,
    IRKind::ScalarStageMessage, IRKind::ComputeMessage,   IRKind::Scratch,           IRKind::Synchronise,
};

MemoryEffect EffectOf(IROpcode opcode);

} // namespace OXA
