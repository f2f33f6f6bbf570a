// The kinds of instructions, and the classes that make them.
#include "ir/classes/alu/field_write.h"
#include "ir/classes/alu/half_register_move.h"
#include "ir/classes/alu/register_arrays.h"
#include "ir/classes/alu/register_join.h"
#include "ir/classes/alu/register_split.h"
#include "ir/classes/alu/scalar_alu/scalar_alu.h"
#include "ir/classes/alu/scalar_compare.h"
#include "ir/classes/alu/time_read.h"
#include "ir/classes/alu/transfer/transfer.h"
#include "ir/classes/alu/vec4_alu/vec4_alu.h"
#include "ir/classes/alu/vec4_compare.h"
#include "ir/classes/alu/wide_alu/pack_wide.h"
#include "ir/classes/alu/wide_alu/wide_compare.h"
#include "ir/classes/compute/compute_message.h"
#include "ir/classes/compute/compute_setup.h"
#include "ir/classes/control/control_flow.h"
#include "ir/classes/control/declaration.h"
#include "ir/classes/control/end_of_thread.h"
#include "ir/classes/control/label.h"
#include "ir/classes/control/no_operation.h"
#include "ir/classes/control/phi.h"
#include "ir/classes/control/subroutine.h"
#include "ir/classes/message/block_transfer.h"
#include "ir/classes/message/memory_message.h"
#include "ir/classes/message/render_target_read.h"
#include "ir/classes/message/render_target_write.h"
#include "ir/classes/message/sampler_request.h"
#include "ir/classes/message/sampling.h"
#include "ir/classes/message/scalar_stage_message.h"
#include "ir/classes/message/scratch.h"
#include "ir/classes/message/stage_message.h"
#include "ir/classes/message/surface_access.h"
#include "ir/classes/message/synchronise.h"
#include "ir/classes/stage/pixel_auxiliary.h"
#include "ir/classes/stage/profiling.h"

#include <array>

namespace OXA {
namespace {

struct KindClass
{
    IRKind kind;
    IRCreateFunction* create;
};

// clang-format off
constexpr KindClass kClasses[] = {
    {IRKind::Transfer,          NewInstruction<CIRTransfer>},
    {IRKind::RegisterJoin,      NewInstruction<CIRRegisterJoin>},
    {IRKind::RegisterSplit,     NewInstruction<CIRRegisterSplit>},
    {IRKind::RegisterBlockCopy, NewInstruction<CIRRegisterBlockCopy>},
    {IRKind::ControlFlow,       NewInstruction<CIRControlFlow>},
    {IRKind::Subroutine,        NewInstruction<CIRSubroutine>},
    {IRKind::EndOfThread,       NewInstruction<CIREndOfThread>},
    {IRKind::Synchronise,       NewInstruction<CIRSynchronise>},
    {IRKind::Scratch,           NewInstruction<CIRScratch>},
    {IRKind::Vec4Alu,           CreateVec4Alu},
    {IRKind::Vec4Compare,       NewForData<CIRVec4Compare, CIRVec4WideCompare>},
    {IRKind::Vec4BufferRead,    NewInstruction<CIRSurfaceAccess>},
    {IRKind::Vec4Sample,        NewInstruction<CIRSample>},
    {IRKind::Vec4StageMessage,  NewInstruction<CIRVec4StageMessage>},
    {IRKind::ScalarAlu,         CreateScalarAlu},
    {IRKind::ScalarCompare,     NewForData<CIRScalarCompare, CIRScalarWideCompare>},
    {IRKind::PackWide,          NewInstruction<CIRPackWide>},
    {IRKind::UnpackWide,        NewInstruction<CIRUnpackWide>},
    {IRKind::FieldWrite,        NewInstruction<CIRFieldWrite>},
    {IRKind::ArrayElementRead,  NewInstruction<CIRArrayElementRead>},
    {IRKind::BlockTransfer,     NewInstruction<CIRBlockTransfer>},
    {IRKind::Sample,            CreateSample},
    {IRKind::SurfaceRead,       NewInstruction<CIRSurfaceAccess>},
    {IRKind::SurfaceWrite,      NewInstruction<CIRSurfaceAccess>},
    {IRKind::PixelAuxiliary,    NewInstruction<CIRPixelAuxiliary>},
    {IRKind::RenderTargetWrite, NewInstruction<CIRRenderTargetWrite>},
    {IRKind::Declaration,       CreateDeclaration},
    {IRKind::Label,             NewInstruction<CIRLabel>},
    {IRKind::NoOperation,       NewInstruction<CIRNoOperation>},
    {IRKind::Phi,               NewInstruction<CIRPhi>},
    {IRKind::IndexedArray,      NewInstruction<CIRIndexedArray>},
    {IRKind::TimeRead,          NewInstruction<CIRTimeRead>},
    {IRKind::Profiling,         CreateProfiling},
    {IRKind::ComputeSetup,      NewInstruction<CIRComputeSetup>},
    {IRKind::ComputeMessage,    NewInstruction<CIRComputeMessage>},
    {IRKind::MemoryMessage,     NewInstruction<CIRMemoryMessage>},
    {IRKind::Vec4SurfaceRead,   NewInstruction<CIRSurfaceAccess>},
    {IRKind::Vec4SurfaceWrite,  NewInstruction<CIRSurfaceAccess>},
    {IRKind::HalfRegisterMove,  NewInstruction<CIRHalfRegisterMove>},
    {IRKind::ScalarStageMessage, NewForGeneration<NoClass, NoClass, CIRScalarStageMessage, CIRScalarStageMessage>},
    {IRKind::RenderTargetRead,  NewForGeneration<NoClass, NoClass, NoClass, CIRRenderTargetRead>},
};
// clang-format on

constexpr auto kFactories = [] {
    std::array<IRCreateFunction*, kIRKindCount> table{};
    for (const KindClass& row : kClasses)
        table[static_cast<uint32_t>(row.kind)] = row.create;
    return table;
}();

} // namespace

IRCreateFunction* FactoryOf(IRKind kind) { return kFactories[static_cast<uint32_t>(kind)]; }

} // namespace OXA
