// Lets all programs of one function have their registers from one allocator, where the pipeline would choose
// for each:
//
//     const ForcedAllocator forced(Allocator::LinearScan);
//     EXPECT_EQ(program.Fault(target), "");
#pragma once

#include <cstdint>
#include <ostream>

namespace OXA::TestTools {

enum class Allocator : uint8_t
{
    AsUsual,
    LinearScan,
    SingleBlock, // programs with branches have their graphs coloured
    GraphColoring,
};
constexpr Allocator kAllocators[] = {Allocator::LinearScan, Allocator::SingleBlock, Allocator::GraphColoring};
std::ostream& operator<<(std::ostream& stream, Allocator allocator);

class ForcedAllocator
{
public:
    explicit ForcedAllocator(Allocator allocator);
    ~ForcedAllocator();
    ForcedAllocator(const ForcedAllocator&) = delete;

    // That it got programs since then, and finished most of them.
    void ExpectPlaces() const;
};

} // namespace OXA::TestTools
