#include "semantic/forced_allocator.h"

#include "pipeline/pipeline_run.h"

#include <gtest/gtest.h>

namespace OXA {
namespace {

using TestTools::Allocator;

Allocator g_allocator = Allocator::AsUsual;
uint32_t g_tried = 0; // programs that a fast allocator began with
uint32_t g_placed = 0;

} // namespace

// The linker sends the pipeline's steps through here, see CMakeLists.txt.
#define CONSIDER_LINEAR_SCAN "_ZN3OXA18ConsiderLinearScanERNS_12CPipelineRunE"
#define CONSIDER_SINGLE_BLOCK "_ZN3OXA28ConsiderSingleBlockAllocatorERNS_12CPipelineRunE"
#define SCAN_LINEARLY "_ZN3OXA12ScanLinearlyERNS_12CPipelineRunE"

void RealConsiderLinearScan(CPipelineRun&) asm("__real_" CONSIDER_LINEAR_SCAN);
void RealConsiderSingleBlock(CPipelineRun&) asm("__real_" CONSIDER_SINGLE_BLOCK);
void RealScanLinearly(CPipelineRun&) asm("__real_" SCAN_LINEARLY);
void WrappedConsiderLinearScan(CPipelineRun&) asm("__wrap_" CONSIDER_LINEAR_SCAN);
void WrappedConsiderSingleBlock(CPipelineRun&) asm("__wrap_" CONSIDER_SINGLE_BLOCK);
void WrappedScanLinearly(CPipelineRun&) asm("__wrap_" SCAN_LINEARLY);

void WrappedConsiderLinearScan(CPipelineRun& run)
{
    if (g_allocator == Allocator::AsUsual)
        RealConsiderLinearScan(run);
    else
        run.usesLinearScan = g_allocator == Allocator::LinearScan && run.program.functions.Size() == 1;
}

void WrappedConsiderSingleBlock(CPipelineRun& run)
{
    if (g_allocator == Allocator::AsUsual)
        RealConsiderSingleBlock(run);
    else
        run.usesSingleBlockAllocator = g_allocator == Allocator::SingleBlock && run.IsSingleBlock();
}

void WrappedScanLinearly(CPipelineRun& run)
{
    if (g_allocator != Allocator::AsUsual && run.ColorsGraph())
        return;
    RealScanLinearly(run);
    ++g_tried;
    g_placed += !run.ColorsGraph();
}

namespace TestTools {

ForcedAllocator::ForcedAllocator(Allocator allocator)
{
    g_allocator = allocator;
    g_tried = g_placed = 0;
}

ForcedAllocator::~ForcedAllocator() { g_allocator = Allocator::AsUsual; }

void ForcedAllocator::ExpectPlaces() const
{
    EXPECT_EQ(g_tried != 0, g_allocator != Allocator::GraphColoring);
    // A program that doesn't fit doesn't do so for any target, and small samples may have several.
    constexpr uint32_t kFewPrograms = 100;
    EXPECT_LE(g_tried - g_placed, g_tried / 5 + kFewPrograms) << g_placed << " of " << g_tried;
}

std::ostream& operator<<(std::ostream& stream, Allocator allocator)
{
    constexpr const char* kNames[] = {"AsUsual", "LinearScan", "SingleBlock", "GraphColoring"};
    return stream << kNames[static_cast<uint32_t>(allocator)];
}

} // namespace TestTools
} // namespace OXA
