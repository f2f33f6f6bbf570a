// What the pools save against the heap.
#include "support/object_pool.h"
#include "support/thread_pool.h"

#include <benchmark/benchmark.h>

#include <cstdlib>

namespace OXA {
namespace {

// Builds lists side by side and drops one after the other, as a compile does with its blocks,
// maps and instructions: what lies together in memory does not go together.
template <class Allocate, class Free>
void Churn(benchmark::State& state, Allocate allocate, Free free)
{
    struct Node
    {
        Node* next;
    };
    constexpr size_t kNodes = 1000;
    Node* lists[64];
    const auto bytes = static_cast<size_t>(state.range(0));
    const auto listCount = static_cast<size_t>(state.range(1));
    for (auto _ : state) {
        for (size_t i = 0; i < listCount; ++i)
            lists[i] = nullptr;
        for (size_t i = 0; i < kNodes; ++i) {
            Node*& list = lists[i % listCount];
            auto* node = static_cast<Node*>(allocate(bytes));
            node->next = list;
            list = node;
        }
        for (size_t i = 0; i < listCount; ++i) {
            while (Node* node = lists[i]) {
                lists[i] = node->next;
                free(node);
            }
        }
    }
    state.SetItemsProcessed(static_cast<int64_t>(state.iterations() * kNodes));
}

void Heap(benchmark::State& state) { Churn(state, std::malloc, std::free); }

void ThreadPool(benchmark::State& state) { Churn(state, AllocateThreadBlock, FreeThreadBlock); }

void ObjectPool(benchmark::State& state)
{
    CObjectAllocator pool;
    Churn(
        state, [&](size_t bytes) { return pool.Allocate(bytes); }, CObjectAllocator::Free);
}

void Sizes(benchmark::internal::Benchmark* benchmark)
{
    benchmark->ArgNames({"bytes", "lists"})->ArgsProduct({{24, 80}, {1, 64}})->Threads(1)->Threads(4);
}

BENCHMARK(Heap)->Apply(Sizes);
BENCHMARK(ThreadPool)->Apply(Sizes);
BENCHMARK(ObjectPool)->Apply(Sizes);

} // namespace
} // namespace OXA
