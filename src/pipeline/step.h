// The words in which the table of steps says what runs, and when:
//
//     Step("move propagation", On<PropagateMoves> && (Has<Move> || Has<AddWithCarry>), Run<CMovePass>),
#pragma once

#include "pipeline/pipeline_run.h"

#include <concepts>
#include <functional>

namespace OXA {

struct SPipelineStep
{
    using Condition = bool (*)(const CPipelineRun&);
    using Action = void (*)(CPipelineRun&);

    const char* name;
    Condition isWanted;
    Action run;
    bool belongsToLast; // only after the last step that stands for itself, if that one ran
};

// --- Conditions. Each is a type of its own, so that a whole expression becomes one function.
template <class T>
concept PipelineCondition = requires(const CPipelineRun& run)
{
    {
        T::Holds(run)
        } -> std::same_as<bool>;
};

template <class A, class B>
struct AllOf
{
    static bool Holds(const CPipelineRun& run) { return A::Holds(run) && B::Holds(run); }
};
template <class A, class B>
struct AnyOf
{
    static bool Holds(const CPipelineRun& run) { return A::Holds(run) || B::Holds(run); }
};
template <class A>
struct NoneOf
{
    static bool Holds(const CPipelineRun& run) { return !A::Holds(run); }
};
template <PipelineCondition A, PipelineCondition B>
constexpr AllOf<A, B> operator&&(A, B)
{
    return {};
}
template <PipelineCondition A, PipelineCondition B>
constexpr AnyOf<A, B> operator||(A, B)
{
    return {};
}
template <PipelineCondition A>
constexpr NoneOf<A> operator!(A)
{
    return {};
}

template <CompileOption option>
struct OptionIsOn
{
    static bool Holds(const CPipelineRun& run) { return run.options[option] != 0; }
};
template <IRFeature feature>
struct ProgramHas
{
    static bool Holds(const CPipelineRun& run) { return run.program.features.Has(feature); }
};
template <auto fact> // a member of the run
struct FactHolds
{
    static bool Holds(const CPipelineRun& run) { return std::invoke(fact, run); }
};
template <class T>
struct TestPasses
{
    static bool Holds(const CPipelineRun& run) { return T{}(run); }
};
struct Anyway
{
    static bool Holds(const CPipelineRun&) { return true; }
};

template <CompileOption option>
constexpr OptionIsOn<option> On;
template <IRFeature feature>
constexpr ProgramHas<feature> Has;
template <auto fact>
constexpr FactHolds<fact> Is;
constexpr Anyway Always;
template <class T>
constexpr TestPasses<T> When(T) // any other test of the run, as a lambda
{
    return {};
}

// --- Steps.
template <PipelineCondition T>
constexpr SPipelineStep Step(const char* name, T, SPipelineStep::Action run)
{
    return {name, T::Holds, run, false};
}
template <PipelineCondition T>
constexpr SPipelineStep Then(const char* name, T, SPipelineStep::Action run)
{
    return {name, T::Holds, run, true};
}

// --- Actions. Others take what they need from the run.
template <class Pass, auto... arguments>
void Run(CPipelineRun& run)
{
    Merge(run.status, RunPass<Pass>(run.program, arguments...));
}

} // namespace OXA
