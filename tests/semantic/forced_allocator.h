// Lets all programs of one function have their registers from one allocator, where the pipeline would choose
// for each:
//
//     const ForcedAllocator forced(Allocator::LinearScan);
//     EXPECT_EQ(program.Fault(target), "");
#pragma once

#include "pipeline/pass_pipeline.h"

#include <ostream>

namespace OXA::TestTools {

enum class Allocator : uint8_t
{
    LinearScan,
    SingleBlock, // programs with branches have their graphs coloured
    GraphColoring,
};
constexpr Allocator kAllocators[] = {Allocator::LinearScan, Allocator::SingleBlock, Allocator::GraphColoring};
std::ostream& operator<<(std::ostream& stream, Allocator allocator);

class ForcedAllocator : public IPipelineObserver
{
public:
    explicit ForcedAllocator(Allocator allocator);
    ~ForcedAllocator() override;
    ForcedAllocator(const ForcedAllocator&) = delete;

    // That it got programs since then, and finished most of them.
    void ExpectPlaces() const;

    bool MayRun(const char* step, CPipelineRun& run) override;
    void AfterStep(const char* step, const CIRProgram& program) override;

private:
    const Allocator allocator_;
    IPipelineObserver* const other_; // that was there before
    uint32_t tried_ = 0;             // programs that a fast allocator began with
    uint32_t placed_ = 0;
};

} // namespace OXA::TestTools
