/*
 * Takes the choice of a register allocator from the pipeline while a ForcedAllocator lives. It
 * puts itself in the shared ofAllCompiles pointer and keeps the observer it found there, to which
 * it passes the steps it doesn't settle. The three steps it settles itself get false as the
 * answer, and the programs counted on the way are judged by ExpectPlaces.
 */
#include "semantic/forced_allocator.h"

#include "pipeline/pipeline_steps.h"

#include <gtest/gtest.h>
#include <string_view>

namespace OXA::TestTools {

ForcedAllocator::ForcedAllocator(Allocator allocator) : allocator_(allocator), other_(ofAllCompiles)
{
    ofAllCompiles = this;
}

// Nested objects have to end in reverse order, as each puts back what it found.
ForcedAllocator::~ForcedAllocator() { ofAllCompiles = other_; }

// The steps that choose an allocator are done here.
bool ForcedAllocator::MayRun(const char* name, CPipelineRun& run)
{
    const std::string_view step = name;
    if (step == "linear scan wanted") {
        run.usesLinearScan = allocator_ == Allocator::LinearScan && run.program.functions.Size() == 1;
    } else if (step == "single-block allocator") {
        run.usesSingleBlockAllocator = allocator_ == Allocator::SingleBlock && run.IsSingleBlock();
    } else if (step == "linear scan") {
        if (run.ColorsGraph())
            return false;
        ScanLinearly(run);
        ++tried_;
        // A scan that fails leaves the run to colour its graph, so it counts as tried but not as
        // placed.
        placed_ += !run.ColorsGraph();
        AfterStep(name, run.program);
    } else {
        return !other_ || other_->MayRun(name, run);
    }
    return false;
}

void ForcedAllocator::AfterStep(const char* step, const CIRProgram& program)
{
    if (other_)
        other_->AfterStep(step, program);
}

void ForcedAllocator::ExpectPlaces() const
{
    EXPECT_EQ(tried_ != 0, allocator_ != Allocator::GraphColoring);
    // A program that doesn't fit doesn't do so for any target, and small samples may have several.
    constexpr uint32_t kFewPrograms = 100;
    // Of 1000 tried programs up to 300 may fail.
    EXPECT_LE(tried_ - placed_, tried_ / 5 + kFewPrograms) << placed_ << " of " << tried_;
}

std::ostream& operator<<(std::ostream& stream, Allocator allocator)
{
    constexpr const char* kNames[] = {"LinearScan", "SingleBlock", "GraphColoring"};
    return stream << kNames[static_cast<uint32_t>(allocator)];
}

} // namespace OXA::TestTools
