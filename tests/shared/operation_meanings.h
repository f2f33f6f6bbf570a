// What the computing operations of the IR mean: one row an operation in operation_meanings.cpp. A meaning is
// a function of the values that a channel reads; its parameters say what the sources are, its result what the
// destinations receive.
//
//     const OperationMeaning& add = *MeaningOf(IROpcode::ScalarAddS32);
//     OperationRun run;
//     run.sources[0][3] = 5;
//     run.sources[1][3] = 7;
//     add.compute(run, 3).values[0]; // 12
//
// Whoever runs, folds or emits operations is judged by this table, so it shares no code with them.
#pragma once

#include "device/hardware_info.h"
#include "ir/opcodes.h"
#include "ir/type_codes.h"
#include "shared/kernel/number.h"

#include <array>
#include <functional>
#include <span>
#include <vector>

namespace OXA::TestTools {

// Everything that an instruction reads: bits of values, by operand and element. Values narrower than 64 bits
// may have anything above them.
struct OperationRun
{
    static constexpr uint32_t kMostSources = 8;
    static constexpr uint32_t kMostElements = 64;

    std::array<std::array<uint64_t, kMostElements>, kMostSources> sources;
    uint32_t width = 8;               // channels
    uint32_t flags = 0;               // that the operation reads, a bit a channel
    uint32_t executing = ~0u;         // a bit a channel
    uint32_t enabled = ~0u;           // by the program, whether the instruction heeds it or not
    uint32_t firstChannel = 0;        // of the instruction within its dispatch
    std::span<const uint32_t> file{}; // dwords of the register file that the operation reads by number
    Comparison comparison = Comparison::None;
    bool saturate = false;
};

struct OperationResult
{
    std::array<uint64_t, 2> values{};
    bool flag = false;
    double summand = 0; // the largest number that was rounded on the way: the result is no more exact than it
};

// How many elements an operand has.
enum class Extent : uint8_t
{
    Channels,      // one a channel
    TwiceChannels, // two a channel
    Register,      // eight dwords
};
constexpr uint32_t ElementsOf(Extent extent, uint32_t width)
{
    return extent == Extent::Channels ? width : extent == Extent::TwiceChannels ? 2 * width : 8;
}

struct OperandMeaning
{
    IRDataType type = IRDataType::None;
    Extent extent = Extent::Channels;
    bool isImmediate = false;
    bool isShared = false;              // of a source: channels read each other's values
    bool saturates = false;             // of a result
    std::span<const uint64_t> values{}; // of a source: those worth trying
};

// Registers that an operation reads by number.
enum class NumberedFile : uint8_t
{
    None,
    General,
    Flags,
    Control,
    State,
};

enum class Judged : uint8_t
{
    Alone,
    InSequence, // a step that needs others around it, or writes where no destination says
    Never,      // a request to the translator, or nothing that can be emitted
};

struct OperationMeaning
{
    std::vector<OperandMeaning> sources;
    std::vector<OperandMeaning> results;
    bool readsFlag = false;
    bool writesFlag = false;
    bool compares = false; // as the instruction's comparison says
    uint32_t steps = 0;    // floats that a result may be away from this one
    Rounding rounding = Rounding::Even;
    Generation first = Generation::FamA; // that has the operation
    NumberedFile file = NumberedFile::None;
    Judged judged = Judged::Alone;
    std::function<OperationResult(const OperationRun&, uint32_t element)> compute;
};

// Null for operations that move data between channels, memory and special registers.
const OperationMeaning* MeaningOf(IROpcode opcode);

// Whether a result is as good as the one that the table gives: the same bits, or floats not further apart
// than the row permits. All not-a-numbers are equal, and so are the zeros.
bool IsAsGood(const OperationMeaning& meaning, uint32_t result, uint64_t value,
              const OperationResult& expected);

} // namespace OXA::TestTools
