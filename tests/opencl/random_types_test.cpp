// Random kernels whose variables have types: integers of 8, 16 and 32 bits, halves and floats. Any operation
// reads any of them, constants or what it computed from constants, and gives its result to any other.
#include "frontend/kernel_client.h"
#include "frontend/random_kernels.h"
#include "il/opcode_table.h"
#include "shared/draws.h"
#include "shared/il_interpreter.h"
#include "shared/il_text.h"

#include <array>
#include <bit>
#include <cmath>
#include <functional>
#include <map>
#include <optional>
#include <span>
#include <sstream>

namespace OXA::TestTools {
namespace {

constexpr uint32_t kItems = 43, kFactor = 1664525, kFewRegisters = 30;
constexpr uint32_t kCounters = 12;
constexpr uint32_t kFunctions = 2, kCalls = 7; // numbers that stand for a call are multiples of it
constexpr uint32_t kCountersOfFunctions = 16;  // two registers for each
constexpr uint32_t kFirst = kCountersOfFunctions + 2 * kFunctions + 3; // of the variables

// How many registers have variables, each component with a type of its own. The elements of an array follow
// them, and have the same types.
struct Variables
{
    uint32_t registers = 5, elements = 4;

    // Those of long programs take up to three times the registers that a thread has.
    static Variables Of(uint32_t seed, uint32_t width)
    {
        if (!IsLong(seed))
            return {};
        Draws draws(seed);
        return {5 + draws.Below(640 / width), draws.Chance(3) ? 512 / width : 4};
    }
    uint32_t Count() const { return registers + elements; }
};

struct VariableType
{
    uint32_t bits;
    bool isFloat = false;
    bool isGiven = false; // by the client, and an integer. What is copied among floats would be a whole one.

    bool operator==(const VariableType&) const = default;
    std::string Text() const { return bits == 8 ? "byte " : bits == 16 ? "half " : ""; }
    uint32_t Mask() const { return ~0u >> (32 - bits); }
};
constexpr VariableType kTypes[] = {{16}, {8}, {16, true}, {32}, {16}, {32, true}, {8}};

uint32_t Extend(uint32_t value, uint32_t bits, bool hasSign)
{
    const uint32_t mask = ~0u >> (32 - bits), sign = hasSign ? mask & ~(mask >> 1) : 0;
    return ((value & mask) ^ sign) - sign;
}

// What the client hands over: as short integers, without their upper bits.
constexpr uint32_t kGiven = 2;
constexpr uint32_t GivenValue(uint32_t reg, uint32_t component)
{
    return (reg * kChannelCount + component + 1) * 0xC2B2AE35;
}

// What all read.
constexpr uint32_t kCommon = 64;
constexpr uint32_t CommonValue(uint32_t place) { return (place + 1) * 0xC2B2AE35; }

using Vector = std::array<uint32_t, kChannelCount>;
// Halves have their 16 bits here. All floats are small whole numbers, so that nobody has to round them.
struct Values
{
    std::vector<Vector> registers;
};
float FloatIn(uint32_t value, const VariableType& type)
{
    return type.bits == 16 ? static_cast<float>(FromBits(value, Type::F16).real)
                           : std::bit_cast<float>(value);
}
uint32_t BitsOf(float value, const VariableType& type)
{
    return type.bits == 16 ? static_cast<uint32_t>(RoundToBits(value, Type::F16, Rounding::Even))
                           : std::bit_cast<uint32_t>(value);
}

// A line or a few, and what it does to the values of a lane. `first` is the component that it surely writes.
struct Step
{
    std::string text;
    std::function<void(Values&)> run;
    uint32_t first = 0;
};

struct Source
{
    std::string text;
    std::function<uint32_t(const Values&, uint32_t component)> read;
};

using Block = std::vector<Statement>;

class TypedKernel
{
public:
    TypedKernel(uint32_t seed, uint32_t width, bool hasWide)
        : variables(Variables::Of(seed, width)), seed_(seed), width_(width), hasWide_(hasWide)
    {
        for (uint32_t i = 0; i < kFunctions; ++i)
            functions[i] = StatementGenerator(seed * kFunctions + i).Block(1);
    }

    const Variables variables;
    Block functions[kFunctions];
    // Functions call those behind them.
    static std::optional<uint32_t> CalledBy(uint32_t value, uint32_t firstCallable)
    {
        if (value % kCalls != 0 || firstCallable >= kFunctions)
            return std::nullopt;
        return firstCallable + value / kCalls % (kFunctions - firstCallable);
    }

    VariableType TypeOf(uint32_t reg, uint32_t component) const
    {
        const bool isMixed = seed_ / 32 % 2 != 0;
        const uint32_t first = std::min(reg, variables.registers);
        return kTypes[(first + seed_ / 64 + (isMixed ? component : 0)) % std::size(kTypes)];
    }
    std::string NameOf(uint32_t reg) const
    {
        return reg < variables.registers ? "r" + std::to_string(kFirst + reg)
                                         : "x0[" + std::to_string(reg - variables.registers) + "]";
    }

    // What a number stands for.
    const Step& StepFor(uint32_t value)
    {
        const auto [place, isNew] = steps_.try_emplace(value);
        if (isNew)
            place->second = StepMaker(*this, value).Make();
        return place->second;
    }

private:
    class StepMaker : Draws
    {
    public:
        StepMaker(const TypedKernel& kernel, uint32_t value) : Draws(value), kernel_(kernel) {}

        Step Make()
        {
            destination_ = Below(kernel_.variables.Count());
            first_ = Below(kChannelCount);
            type_ = kernel_.TypeOf(destination_, first_);
            for (uint32_t c = 0; c < kChannelCount; ++c)
                if (c == first_ || (Chance() && kernel_.TypeOf(destination_, c) == type_))
                    mask_ |= 1u << c;
            Step step = MakeAny();
            step.first = kChannelCount * destination_ + first_;
            step.text.insert(0, std::exchange(before_, {}));
            if (Chance(4))
                step = PutUnderCondition(step);
            step.text.insert(0, before_);
            return step;
        }

    private:
        Step MakeAny()
        {
            switch (Below(type_.isFloat ? 10 : 24)) {
            case 0:
                return MakeStored();
            case 1:
                return MakeIndexed();
            case 8:
                return MakeSeen();
            case 9:
                return type_.isFloat ? MakeFloat() : Chance() ? MakeVoted() : MakeCombined();
            case 10:
                return MakePlaced();
            case 11:
                return MakeShared();
            case 2:
                return type_.isFloat ? MakeFloat() : MakePacked();
            case 3:
                return type_.isFloat ? MakeFloat() : MakeSaturated();
            case 4:
                return type_.isFloat ? MakeFloat() : MakeWide();
            case 5:
            case 6:
                return type_.isFloat ? MakeFloat() : MakeIntegerOfFloat();
            default:
                return type_.isFloat ? MakeFloat() : MakeInteger();
            }
        }

        std::string Destination() const { return TextOf({destination_, mask_, type_}); }
        struct Place
        {
            uint32_t reg, mask;
            VariableType type;
        };
        std::string TextOf(const Place& place) const
        {
            std::string text = place.type.Text() + kernel_.NameOf(place.reg) + ".";
            for (uint32_t c = 0; c < kChannelCount; ++c)
                if (place.mask >> c & 1)
                    text += "xyzw"[c];
            return text;
        }
        // For a second result, which has a type of its own, unless it is copied. No operation writes a
        // register twice.
        std::optional<Place> OtherInteger(bool isCopied)
        {
            const uint32_t reg = Below(kernel_.variables.Count()), component = Below(kChannelCount);
            const VariableType type = kernel_.TypeOf(reg, component);
            if (reg == destination_ || type.isFloat || (isCopied && type.bits != type_.bits))
                return std::nullopt;
            return Place{reg, 1u << component, type};
        }
        template <class Compute>
        Step Write(std::string text, Compute compute) const
        {
            return {std::move(text), [mask = mask_, reg = destination_, compute](Values& values) {
                        Vector results;
                        for (uint32_t c = 0; c < kChannelCount; ++c)
                            results[c] = mask >> c & 1 ? compute(values, c) : values.registers[reg][c];
                        values.registers[reg] = results;
                    }};
        }

        // Components of one type, if any is wanted. There is no opposite of the lowest
        // integer, but where only the low bits count.
        template <class IsWanted>
        std::optional<Source> Variable(IsWanted isWanted, bool hasModifiers = false, bool wraps = true)
        {
            const uint32_t components = kernel_.variables.Count() * kChannelCount;
            if (const VariableType given = {8u << Below(3), false, true}; Chance(8) && isWanted(given)) {
                const uint32_t reg = Below(kGiven);
                return Read(
                    "c" + std::to_string(reg), given, hasModifiers && (wraps || given.bits < 32),
                    [](uint32_t) { return true; },
                    [=](const Values&, uint32_t c) { return GivenValue(reg, c) & given.Mask(); });
            }
            for (uint32_t i = 0, first = Below(components); i < components; ++i) {
                const uint32_t place = (first + i) % components, reg = place / kChannelCount;
                const VariableType type = kernel_.TypeOf(reg, place % kChannelCount);
                if (isWanted(type))
                    return Read(
                        kernel_.NameOf(reg), type, hasModifiers && (wraps || type.bits < 32),
                        [&](uint32_t c) { return kernel_.TypeOf(reg, c) == type; },
                        [=](const Values& values, uint32_t c) { return values.registers[reg][c]; });
            }
            return std::nullopt;
        }
        template <class HasType, class Value>
        Source Read(const std::string& name, const VariableType& type, bool mayNegate, HasType hasType,
                    Value value)
        {
            bits_ = type.bits;
            isNegative_ = mayNegate && Chance(4);
            isMagnitude_ = mayNegate && Chance(6);
            std::string text =
                type.Text() + (isNegative_ ? "-" : "") + (isMagnitude_ ? "|" : "") + name + ".";
            Vector selectors;
            for (uint32_t& selector : selectors) {
                do
                    selector = Below(kChannelCount);
                while (!hasType(selector));
                text += "xyzw"[selector];
            }
            text += isMagnitude_ ? "|" : "";
            // Some go through a register that has had numbers of other types.
            if (before_.empty() && !isNegative_ && !isMagnitude_ && Chance(8)) {
                before_ = (type.isGiven ? "MoveUInt " : "Move ") + type.Text() + "r9 = " + text + "\n";
                text = type.Text() + "r9";
            }
            return {text, [=](const Values& values, uint32_t c) { return value(values, selectors[c]); }};
        }
        // With its sign or as its bits.
        Source Constant(uint32_t bits, uint32_t limit = 0)
        {
            constexpr uint32_t kNumbers[] = {0,      1,          2,       3,         7,    8,      15,
                                             16,     31,         0x7F,    0x80,      0xFF, 0x7FFF, 0x8000,
                                             0xFFFF, 0x80000000, ~0u,     ~1u,       0xFE, 100,    0x3C00,
                                             0x4321, 1000,       0x10000, 0xFFFF8000};
            const uint32_t mask = ~0u >> (32 - bits);
            Vector numbers;
            const bool isVector = Chance(4);
            std::string text = VariableType{bits}.Text() + (isVector ? "(" : "");
            for (uint32_t c = 0; c < kChannelCount; ++c) {
                numbers[c] = c != 0 && !isVector ? numbers[0] : kNumbers[Below(std::size(kNumbers))] & mask;
                if (limit != 0)
                    numbers[c] %= limit;
                if (c == 0 || isVector)
                    text += (c ? ", " : "") +
                            std::to_string(Chance() ? static_cast<int32_t>(Extend(numbers[c], bits, true))
                                                    : int64_t{numbers[c]});
            }
            bits_ = bits;
            isNegative_ = isMagnitude_ = false;
            return {text + (isVector ? ")" : ""),
                    [numbers](const Values&, uint32_t c) { return numbers[c]; }};
        }

        // --- Integers
        struct Integer
        {
            ILOpcode opcode;
            const ILOperation* meaning;
        };
        static const std::vector<Integer>& Integers()
        {
            static const std::vector<Integer> integers = [] {
                std::vector<Integer> found;
                for (uint32_t i = 0; i < kILOpcodeCount; ++i) {
                    const auto opcode = static_cast<ILOpcode>(i);
                    const ILOpcodeInfo& info = InfoOf(opcode);
                    const ILOperation* const meaning = FindILOperation(opcode);
                    bool isInteger = meaning && !meaning->isFloat && !IsFloat(info.data.result);
                    for (uint32_t s = 0; s < info.sources; ++s)
                        isInteger &= !IsFloat(info.data[s]);
                    if (isInteger)
                        found.push_back({opcode, meaning});
                }
                return found;
            }();
            return integers;
        }
        static bool IsFloat(ILData data) { return data == ILData::Float || data == ILData::Half; }

        static uint32_t BitsReadBy(ILData data)
        {
            return data == ILData::Int8 || data == ILData::UInt8     ? 8
                   : data == ILData::Int16 || data == ILData::UInt16 ? 16
                                                                     : 32;
        }

        // What an operation reads there, as the number that it takes it for.
        Source IntegerSource(ILOpcode opcode, uint32_t s)
        {
            const ILOpcodeInfo& info = InfoOf(opcode);
            const ILData data = info.data.ReadAs(s);
            const bool isCopied = data == ILData::None,
                       hasSign = data == ILData::Int || data == ILData::Int16 || data == ILData::Int8;
            const bool isPlace = TestTools::NameOf(opcode).starts_with("BitField") && s < 2;
            const bool isDivisor = TestTools::NameOf(opcode).starts_with("Divide") && s == 1;
            std::optional<Source> source;
            if (!isPlace && !Chance(3))
                source = Variable(
                    [&](const VariableType& type) {
                        return !isCopied || (type.bits == type_.bits && !type.isGiven);
                    },
                    info.data[s] == ILData::Int && !isDivisor, info.data.wraps);
            if (!source)
                source = Constant(isCopied                            ? type_.bits
                                  : Chance() && BitsReadBy(data) < 32 ? 16
                                                                      : 32,
                                  isPlace ? 32 : 0);
            source->read = [=, read = source->read, bits = bits_, isNegative = isNegative_,
                            isMagnitude = isMagnitude_](const Values& values, uint32_t c) {
                uint32_t value = Extend(read(values, c), bits, hasSign);
                if (isMagnitude && static_cast<int32_t>(value) < 0)
                    value = 0 - value;
                return isNegative ? 0 - value : value;
            };
            return *source;
        }

        Step MakeInteger()
        {
            const Integer operation = Integers()[Below(static_cast<uint32_t>(Integers().size()))];
            const ILOpcodeInfo& info = InfoOf(operation.opcode);
            std::vector<Source> sources;
            std::string text, before;
            for (uint32_t s = 0; s < info.sources; ++s) {
                Source source = IntegerSource(operation.opcode, s);
                if (s == 1 && TestTools::NameOf(operation.opcode).starts_with("Divide")) {
                    const std::string divisor = VariableType{bits_}.Text() + "r1";
                    before = "Or " + divisor + " = " + source.text + ", 1\n";
                    source = {divisor, [read = source.read](const Values& values, uint32_t c) {
                                  return read(values, c) | 1;
                              }};
                }
                text += (s ? ", " : "") + source.text;
                sources.push_back(std::move(source));
            }
            ILLane lane;
            std::string name(TestTools::NameOf(operation.opcode));
            if (info.Has(ILOpcodeInfo::CarriesComparison)) {
                const uint32_t comparison = Below(std::size(kRelations));
                lane.comparison = static_cast<ILComparison>(comparison + 1);
                name += kRelations[comparison];
            }
            if (info.Has(ILOpcodeInfo::CarriesTest)) {
                lane.test = Chance() ? ILTest::Zero : ILTest::NonZero;
                name += lane.test == ILTest::Zero ? ".Zero" : ".NonZero";
            }
            const uint32_t result = info.destinations == 2 ? Below(2) : 0;
            const std::optional<Place> other =
                info.destinations == 2 ? OtherInteger(info.data.copied.end != 0) : std::nullopt;
            const std::string second = other ? TextOf(*other) : "null";
            const std::string results = info.destinations == 1 ? Destination()
                                        : result == 0          ? Destination() + ", " + second
                                                               : second + ", " + Destination();
            const auto compute = [=](const Values& values, uint32_t c, uint32_t number) {
                ILLane computed = lane;
                for (uint32_t s = 0; s < sources.size(); ++s)
                    computed.s[s] = sources[s].read(values, c);
                uint32_t numbers[2] = {};
                operation.meaning->run(computed, numbers);
                return numbers[number];
            };
            Step step = Write(before + name + " " + results + " = " + text + "\n",
                              [=, mask = type_.Mask()](const Values& values, uint32_t c) {
                                  return compute(values, c, result) & mask;
                              });
            if (other) // which reads what was there before the first result
                step.run = [=, run = step.run](Values& values) {
                    const uint32_t c = static_cast<uint32_t>(std::countr_zero(other->mask));
                    const uint32_t number = compute(values, c, 1 - result) & other->type.Mask();
                    run(values);
                    values.registers[other->reg][c] = number;
                };
            return step;
        }

        // --- Ways through other places
        // Memory has 8, 16 or 32 bits of each component, side by side.
        Step MakeStored()
        {
            const std::optional<Source> source =
                Variable([&](const VariableType& type) { return type == type_; });
            const std::string size = type_.bits == 8                                  ? "Byte"
                                     : type_.bits == 16 && !type_.isFloat && Chance() ? "Word"
                                                                                      : "Element";
            if (Chance(4)) { // a picture of floats, or one of integers
                const std::string picture = type_.isFloat ? "u3" : "u4";
                return Write("StoreUavTyped " + picture + " = r21, " + source->text + "\nLoadUavTyped " +
                                 Destination() + " = r21, " + picture + "\n",
                             source->read);
            }
            const std::string alignment = type_.bits == 32 || Chance() ? "4" : "0";
            const auto [memory, address] = MakeAddress();
            const std::string place = address + ", ";
            return Write("Store" + size + " " + memory + " = " + place + source->text + ", " + alignment +
                             "\nLoad" + size + " " + Destination() + " = " + place + memory + ", " +
                             alignment + "\n",
                         source->read);
        }
        // Of the lane's own memory. That of the group begins where a short address has its highest bit.
        std::pair<std::string, std::string> MakeAddress()
        {
            if (Chance())
                return {"u1", "r3.xy"};
            return {"g0", Chance() ? "r20.xy" : "half r22.zw"};
        }
        // What others would see of a lane, it sees itself. The hardware has no way to those of wide threads.
        Step MakeSeen()
        {
            const std::optional<Source> source =
                Variable([&](const VariableType& type) { return type == type_; });
            const std::string size = type_.bits == 32 || Chance() ? "" : type_.bits == 8 ? "8" : "16";
            if (kernel_.width_ == 32)
                return Write("Move " + Destination() + " = " + source->text + "\n", source->read);
            if (Chance())
                return Write("LaneRead" + size + " " + Destination() + " = " + source->text + ", r3.z\n",
                             source->read);
            return Write("LaneReadRelative" + size + " " + Destination() + " = " + source->text + ", " +
                             source->text + ", 0\n",
                         source->read);
        }
        // All lanes share a request, whose place is that of the first one, wherever it may wait: short
        // integers with others above them.
        Step MakeShared()
        {
            return Write("ReadSurfaceRow r10.x = half r22.xy, u5\nMoveUInt " + Destination() + " = r10.x\n",
                         [mask = type_.Mask()](const Values&, uint32_t) { return CommonValue(1) & mask; });
        }
        Step MakeVoted()
        {
            const Source source = *Variable([](const VariableType& type) { return !type.isFloat; });
            return Write("LaneBallot r10.x = " + source.text +
                             "\nShiftRightLogical r10.x = r10.x, r3.z\nAnd " + Destination() +
                             " = r10.x, 1\n",
                         [=](const Values& values, uint32_t) { return source.read(values, 0) != 0; });
        }
        // Memory has whole numbers.
        Step MakeCombined()
        {
            struct Operation
            {
                ILOpcode opcode;
                uint32_t (*meaning)(uint32_t old, uint32_t value);
            };
            static constexpr Operation kOperations[] = {
                {ILOpcode::MemoryAtomicAdd, [](uint32_t a, uint32_t b) { return a + b; }},
                {ILOpcode::MemoryAtomicExchange, [](uint32_t, uint32_t b) { return b; }},
                {ILOpcode::MemoryAtomicOr, [](uint32_t a, uint32_t b) { return a | b; }},
                {ILOpcode::MemoryAtomicMaximumUInt, [](uint32_t a, uint32_t b) { return std::max(a, b); }},
                {ILOpcode::MemoryAtomicMinimumInt,
                 [](uint32_t a, uint32_t b) {
                     return static_cast<int32_t>(a) < static_cast<int32_t>(b) ? a : b;
                 }},
            };
            const Operation& operation = kOperations[Below(std::size(kOperations))];
            const Source first = IntegerSource(ILOpcode::MoveUInt, 0),
                         second = IntegerSource(operation.opcode, 2);
            const bool takesOld = Chance();
            const std::string result = Destination();
            const auto [memory, address] = MakeAddress();
            return Write(
                "MoveUInt r10 = " + first.text + "\nStoreElement " + memory + ".x = " + address +
                    ", r10.x, 4\n" + std::string(TestTools::NameOf(operation.opcode)) + " " +
                    (takesOld ? result : "null") + " = " + memory + ", " + address + ", " + second.text +
                    "\n" +
                    (takesOld ? ""
                              : "LoadElement " + result + " = " + address + ", " + memory + ".xxxx, 4\n"),
                [=, mask = type_.Mask(), meaning = operation.meaning](const Values& values, uint32_t) {
                    const uint32_t old = first.read(values, 0);
                    return (takesOld ? old : meaning(old, second.read(values, 0))) & mask;
                });
        }
        // The place is a byte, whose register has more bits.
        Step MakePlaced()
        {
            const Source source = *Variable([](const VariableType& type) { return !type.isFloat; });
            const std::string place = "ShiftLeft byte r10.x = " + source.text + ", 2\n";
            const bool isCombined = Chance();
            return Write(place + (isCombined ? "AtomicReturnOr " + Destination() + ", u2.x = byte r10.x, 0\n"
                                             : "LoadRaw " + Destination() + " = byte r10.x, u2.xxxx\n"),
                         [=, mask = type_.Mask()](const Values& values, uint32_t) {
                             return CommonValue(source.read(values, 0) % kCommon) & mask;
                         });
        }
        // An element of the array that some integer chooses.
        Step MakeIndexed()
        {
            const Source index = IntegerSource(ILOpcode::And, 0);
            const uint32_t component = Below(kChannelCount);
            const uint32_t array = kernel_.variables.registers, last = kernel_.variables.elements - 1;
            const VariableType type = kernel_.TypeOf(array, component);
            if (type != type_)
                return type_.isFloat ? MakeFloat() : MakeInteger();
            // Its register may have more above it, and it may be one too large.
            const VariableType size{8u << Below(3)};
            const bool isNext = Chance();
            const std::string element =
                type.Text() + "x0[" + size.Text() + "r10.x" + (isNext ? "-1" : "") + "]." + "xyzw"[component];
            const std::string text = "And r10.x = " + index.text + ", " + std::to_string(last) +
                                     "\nMultiplyAddUInt " + size.Text() + "r10.x = r10.x, " +
                                     std::to_string(size.bits == 32 ? 1 : 1 + (1 << size.bits)) + ", " +
                                     std::to_string(isNext) + "\n";
            if (Chance())
                return Write(text + "Move " + Destination() + " = " + element + "\n",
                             [=](const Values& values, uint32_t) {
                                 return values.registers[array + (index.read(values, 0) & last)][component];
                             });
            const Source source = *Variable([&](const VariableType& found) { return found == type; });
            return {text + "Move " + element + " = " + source.text + "\n", [=](Values& values) {
                        const uint32_t value = source.read(values, component);
                        values.registers[array + (index.read(values, 0) & last)][component] = value;
                    }};
        }
        Step MakePacked()
        {
            const uint32_t count = Chance() ? 2 : 4, chosen = Below(count), bits = 32 / count;
            const std::string name = count == 2 ? "Words " : "Bytes ";
            std::string packed = "Pack" + name + "r10 = ", unpacked = "Unpack" + name;
            Source source;
            for (uint32_t i = 0; i < count; ++i) {
                const Source next = *Variable([&](const VariableType& type) { return type.bits >= bits; });
                source = i == chosen ? next : source;
                packed += (i ? ", " : "") + next.text;
                unpacked += (i ? ", " : "") + (i == chosen ? Destination() : "r11");
            }
            if (Chance(4)) // of any number, which may have no such part
                return Write(unpacked + " = " + source.text + "\n",
                             [=, mask = type_.Mask() & ~0u >> (32 - bits)](const Values& values, uint32_t c) {
                                 return source.read(values, c) >> bits * chosen & mask;
                             });
            return Write(packed + "\n" + unpacked + " = r10\n",
                         [=, mask = type_.Mask()](const Values& values, uint32_t c) {
                             return source.read(values, c) & mask & ~0u >> (32 - bits);
                         });
        }
        // The nearest number of the type that an operation is for.
        Step MakeSaturated()
        {
            struct Integers
            {
                const char* name;
                uint32_t bits;
                bool hasSign;
            };
            constexpr Integers kIntegers[] = {{"Int8", 8, true},   {"UInt8", 8, false},
                                              {"Int16", 16, true}, {"UInt16", 16, false},
                                              {"Int", 32, true},   {"UInt", 32, false}};
            const Integers to = kIntegers[Below(std::size(kIntegers))],
                           from = kIntegers[Below(std::size(kIntegers))];
            const auto make = [&] {
                const Source source = *Variable([](const VariableType&) { return true; });
                return std::pair(source, bits_);
            };
            const auto number = [](const std::pair<Source, uint32_t>& source, const Integers& type,
                                   const Values& values, uint32_t c) {
                const uint32_t value =
                    Extend(source.first.read(values, c), std::min(source.second, type.bits), type.hasSign);
                return type.hasSign ? static_cast<int64_t>(static_cast<int32_t>(value)) : int64_t{value};
            };
            const auto nearest = [to](int64_t value) {
                const int64_t most = (int64_t{1} << (to.bits - to.hasSign)) - 1,
                              least = to.hasSign ? -most - 1 : 0;
                return static_cast<uint32_t>(std::clamp(value, least, most));
            };
            const auto a = make(), b = make();
            if (from.name != to.name && Chance())
                return Write(std::string(from.name) + "To" + to.name + " sat " + Destination() + " = " +
                                 a.first.text + "\n",
                             [=, mask = type_.Mask()](const Values& values, uint32_t c) {
                                 return nearest(number(a, from, values, c)) & mask;
                             });
            const bool subtracts = !to.hasSign && Chance();
            return Write((subtracts ? "Subtract" : "Add") + std::string(to.name) + " sat " + Destination() +
                             " = " + a.first.text + ", " + b.first.text + "\n",
                         [=, mask = type_.Mask()](const Values& values, uint32_t c) {
                             const int64_t first = number(a, to, values, c),
                                           second = number(b, to, values, c);
                             return nearest(subtracts ? first - second : first + second) & mask;
                         });
        }
        // Through 64 bits.
        Step MakeWide()
        {
            if (!kernel_.hasWide_)
                return MakeInteger();
            constexpr std::pair<const char*, ILOpcode> kConversions[] = {
                {"IntToInt64", ILOpcode::IntToInt64},     {"UIntToUInt64", ILOpcode::UIntToUInt64},
                {"Int16ToInt64", ILOpcode::Int16ToInt64}, {"UInt16ToInt64", ILOpcode::UInt16ToInt64},
                {"Int8ToInt64", ILOpcode::Int8ToInt64},   {"UInt8ToUInt64", ILOpcode::UInt8ToUInt64}};
            const auto& [name, opcode] = kConversions[Below(std::size(kConversions))];
            const bool hasSign = name[0] == 'I';
            const uint32_t read = name[hasSign ? 3 : 4] == '1'   ? 16
                                  : name[hasSign ? 3 : 4] == '8' ? 8
                                                                 : 32,
                           shift = 4 * Below(15);
            const Source source = *Variable([](const VariableType&) { return true; });
            mask_ = 1u << first_;
            return Write(
                std::string(name) + " r10.xy = " + source.text +
                    "\nShiftRightArithmetic64 r11.xy = r10.xyxy, " + std::to_string(shift) + "\nInt64ToInt " +
                    Destination() + " = r11.xyxy\n",
                [=, bits = std::min(bits_, read), mask = type_.Mask()](const Values& values, uint32_t) {
                    const uint32_t value = Extend(source.read(values, 0), bits, hasSign);
                    const int64_t wide =
                        hasSign ? static_cast<int64_t>(static_cast<int32_t>(value)) : int64_t{value};
                    return static_cast<uint32_t>(wide >> shift) & mask;
                });
        }

        // --- Conditions
        // Branches go by the first component, and predicates by each for itself.
        Step PutUnderCondition(const Step& step)
        {
            std::string text;
            std::function<bool(const Values&, uint32_t)> holds;
            const uint32_t form = Below(4);
            if (form == 0) {
                const Source source = IntegerSource(ILOpcode::If, 0);
                const bool isZero = Chance();
                text = std::string(isZero ? "If.Zero " : "If.NonZero ") + source.text + "\n" + step.text +
                       "EndIf\n";
                holds = [=](const Values& values, uint32_t) {
                    return (source.read(values, 0) == 0) == isZero;
                };
            } else if (form == 1) {
                // Half of the numbers lie around 0.
                Source source = IntegerSource(ILOpcode::Switch, 0);
                const std::string marker = VariableType{bits_}.Text();
                const uint32_t mask = VariableType{bits_}.Mask(), chosen = (Below(4) - 1) & mask;
                if (Chance()) {
                    text = "And " + marker + "r10.x = " + source.text + ", 3\nAddInt " + marker +
                           "r10.x = " + marker + "r10.x, -1\n";
                    source = {marker + "r10.x", [=, read = source.read](const Values& values, uint32_t c) {
                                  return ((read(values, c) & 3) - 1) & mask;
                              }};
                }
                const bool isDefault = Chance();
                text += "Switch " + source.text + "\nCase " +
                        std::to_string(
                            Chance() ? static_cast<int32_t>(Extend(chosen, 32 - std::countl_zero(mask), true))
                                     : int64_t{chosen}) +
                        "\n" + (isDefault ? "Break\nDefault\n" : "") + step.text + "EndSwitch\n";
                holds = [=](const Values& values, uint32_t) {
                    return (source.read(values, 0) == chosen) != isDefault;
                };
            } else {
                const ILOpcode opcode = Chance() ? ILOpcode::CompareInt : ILOpcode::CompareUInt;
                const Source a = IntegerSource(opcode, 0), b = IntegerSource(opcode, 1);
                const bool isPredicate =
                    form == 2 && step.text.find("r10.x") == step.text.npos && IsPredicable(step.text);
                const std::string name(TestTools::NameOf(opcode));
                if (isPredicate) {
                    text = name + ".Less p0 = " + a.text + ", " + b.text + "\n(p0) ";
                    for (size_t i = 0; i < step.text.size(); ++i)
                        text += step.text[i] == '\n' && i + 1 < step.text.size()
                                    ? "\n(p0) "
                                    : std::string(1, step.text[i]);
                } else {
                    text = "If" + name + ".Less " + a.text + ", " + b.text + "\n" + step.text + "EndIf\n";
                }
                holds = [=, data = InfoOf(opcode).data[0]](const Values& values, uint32_t c) {
                    const uint32_t component = isPredicate ? c : 0;
                    return ILCompare(ILComparison::Less, data, a.read(values, component),
                                     b.read(values, component));
                };
            }
            return {text,
                    [=, run = step.run](Values& values) {
                        const Values before = values;
                        run(values);
                        for (uint32_t reg = 0; reg < values.registers.size(); ++reg)
                            for (uint32_t c = 0; c < kChannelCount; ++c)
                                if (!holds(before, c))
                                    values.registers[reg][c] = before.registers[reg][c];
                    },
                    step.first};
        }

        // --- Floats
        struct Float
        {
            std::string text;
            std::function<float(const Values&, uint32_t)> read;
        };
        // Copies have the size of their result.
        Float FloatSource(bool isCopied = false)
        {
            VariableType type;
            std::optional<Source> source;
            if (!Chance(4))
                source = Variable(
                    [&](const VariableType& found) {
                        type = found;
                        return found.isFloat && (!isCopied || found == type_);
                    },
                    true);
            if (source)
                return {source->text, [=, read = source->read, isNegative = isNegative_,
                                       isMagnitude = isMagnitude_](const Values& values, uint32_t c) {
                            float value = FloatIn(read(values, c), type);
                            value = isMagnitude ? std::abs(value) : value;
                            return isNegative ? -value : value;
                        }};
            const float number = static_cast<float>(Below(2000)) - 1000;
            return {(isCopied   ? type_.Text()
                     : Chance() ? "half "
                                : "") +
                        std::to_string(number),
                    [number](const Values&, uint32_t) { return number; }};
        }
        Step MakeChosenFloat()
        {
            const Float a = FloatSource(true), b = FloatSource(true);
            const uint32_t form = Below(5);
            std::string text;
            std::function<bool(const Values&, uint32_t)> choosesFirst;
            if (form == 0) {
                text = "Move " + Destination() + " = " + a.text;
                choosesFirst = [](const Values&, uint32_t) { return true; };
            } else if (form == 1) {
                const Float c = FloatSource(), d = FloatSource();
                text = "CompareSelectFloat.Less " + Destination() + " = " + c.text + ", " + d.text + ", " +
                       a.text + ", " + b.text;
                choosesFirst = [=](const Values& values, uint32_t i) {
                    return c.read(values, i) < d.read(values, i);
                };
            } else if (form == 2) {
                const Source c = IntegerSource(ILOpcode::ConditionalMove, 0);
                text = "ConditionalMove.NonZero " + Destination() + " = " + c.text + ", " + a.text + ", " +
                       b.text;
                choosesFirst = [=](const Values& values, uint32_t i) { return c.read(values, i) != 0; };
            } else {
                const ILOpcode opcode = form == 3 ? ILOpcode::CompareSelectInt : ILOpcode::CompareSelectUInt;
                const Source c = IntegerSource(opcode, 0), d = IntegerSource(opcode, 1);
                text = std::string(TestTools::NameOf(opcode)) + ".Less " + Destination() + " = " + c.text +
                       ", " + d.text + ", " + a.text + ", " + b.text;
                choosesFirst = [=, data = InfoOf(opcode).data[0]](const Values& values, uint32_t i) {
                    return ILCompare(ILComparison::Less, data, c.read(values, i), d.read(values, i));
                };
            }
            return Write(text + "\n", [=, type = type_](const Values& values, uint32_t c) {
                return BitsOf((choosesFirst(values, c) ? a : b).read(values, c), type);
            });
        }
        Step MakeFloat()
        {
            if (Chance(3))
                return MakeChosenFloat();
            // None of them gives more than whole numbers, and what is too large is limited behind them.
            struct Operation
            {
                const char* name;
                float (*meaning)(float a, float b, float c);
                uint32_t sources;
            };
            constexpr Operation kOperations[] = {
                {"AddFloat", [](float a, float b, float) { return a + b; }, 2},
                {"MultiplyFloat", [](float a, float b, float) { return a * b; }, 2},
                {"MultiplyAddFloat", [](float a, float b, float c) { return std::fma(a, b, c); }, 3},
                {"MaximumFloat", [](float a, float b, float) { return std::max(a, b); }, 2},
                {"MinimumFloat", [](float a, float b, float) { return std::min(a, b); }, 2},
                {"MoveFloat", [](float a, float, float) { return a; }, 1},
                {"RoundDown", [](float a, float, float) { return a; }, 1},
                {"FloatToHalf", [](float a, float, float) { return a; }, 1},
                {"IntToFloat", nullptr, 0},
                {"UIntToFloat", nullptr, 0},
                {"Int16ToFloat", nullptr, 0},
                {"UInt8ToFloat", nullptr, 0},
            };
            const Operation& operation = kOperations[Below(std::size(kOperations))];
            const bool isWhole = type_.bits == 32; // which doesn't get the bits of a half
            const std::string name =
                isWhole && operation.name == std::string("FloatToHalf") ? "MoveFloat" : operation.name;
            std::string text;
            std::function<float(const Values&, uint32_t)> compute;
            if (operation.sources == 0) {
                const bool hasSign = name[0] == 'I';
                const uint32_t bits = name.find("16") != name.npos  ? 16
                                      : name.find('8') != name.npos ? 8
                                                                    : 32;
                const Source source = *Variable(
                    [&](const VariableType& type) { return bits == 32 || type.bits >= bits; }, false);
                text = source.text;
                compute = [=, bits = std::min(bits, bits_)](const Values& values, uint32_t c) {
                    const uint32_t number = Extend(source.read(values, c), bits, hasSign);
                    return hasSign ? static_cast<float>(static_cast<int32_t>(number))
                                   : static_cast<float>(number);
                };
            } else {
                std::vector<Float> sources;
                for (uint32_t s = 0; s < operation.sources; ++s) {
                    sources.push_back(FloatSource());
                    text += (s ? ", " : "") + sources.back().text;
                }
                compute = [=, meaning = operation.meaning](const Values& values, uint32_t c) {
                    float numbers[3] = {};
                    for (uint32_t s = 0; s < sources.size(); ++s)
                        numbers[s] = sources[s].read(values, c);
                    return meaning(numbers[0], numbers[1], numbers[2]);
                };
            }
            const std::string written = Destination(), read = type_.Text() + kernel_.NameOf(destination_);
            // The last sum leaves no negative zero, of which some operations may choose.
            return Write(name + " " + written + " = " + text + "\nClampFloat " + written + " = " + read +
                             ", -1000.0, 1000.0\nAddFloat " + written + " = " + read + ", 0.0\n",
                         [=, type = type_](const Values& values, uint32_t c) {
                             return BitsOf(std::clamp(compute(values, c), -1000.0f, 1000.0f) + 0.0f, type);
                         });
        }

        Step MakeIntegerOfFloat()
        {
            const Float source = FloatSource(), other = FloatSource();
            if (Chance() || type_.bits == 8)
                return Write("CompareFloat.GreaterEqual " + Destination() + " = " + source.text + ", " +
                                 other.text + "\n",
                             [=, mask = type_.Mask()](const Values& values, uint32_t c) {
                                 return source.read(values, c) >= other.read(values, c) ? mask : 0;
                             });
            const bool hasSign = Chance();
            return Write((hasSign ? "FloatToInt " : "FloatToUInt ") + Destination() + " = " + source.text +
                             "\n",
                         [=, mask = type_.Mask()](const Values& values, uint32_t c) {
                             const auto number = static_cast<int32_t>(source.read(values, c));
                             return (hasSign || number > 0 ? static_cast<uint32_t>(number) : 0) & mask;
                         });
        }

        const TypedKernel& kernel_;
        uint32_t destination_ = 0, first_ = 0, mask_ = 0;
        VariableType type_ = {};
        uint32_t bits_ = 0; // of the last source
        bool isNegative_ = false, isMagnitude_ = false;
        std::string before_; // what brings it there
    };

    const uint32_t seed_, width_;
    const bool hasWide_; // operations on 64 bits
    std::map<uint32_t, Step> steps_;
};

struct Lane
{
    TypedKernel& kernel;
    uint32_t state;
    Values values = {};
    uint32_t firstCallable = 0;

    void Mix(uint32_t value)
    {
        if (const std::optional<uint32_t> called = TypedKernel::CalledBy(value, firstCallable)) {
            const uint32_t first = std::exchange(firstCallable, *called + 1);
            Follow(kernel.functions[*called], *this);
            firstCallable = first;
            return;
        }
        const Step& step = kernel.StepFor(value);
        step.run(values);
        state = state * kFactor + values.registers[step.first / kChannelCount][step.first % kChannelCount];
    }
    bool Has(uint32_t bits, uint32_t) const { return (state & bits) != 0; }
};

class Writer : public BranchingText
{
public:
    explicit Writer(TypedKernel& kernel, uint32_t firstCounter = kCounters, uint32_t firstCallable = 0)
        : BranchingText("r1.x", firstCounter), kernel_(kernel), firstCallable_(firstCallable)
    {
    }

    std::string Mix(uint32_t value) const override
    {
        if (const std::optional<uint32_t> called = TypedKernel::CalledBy(value, firstCallable_))
            return "Call #" + std::to_string(*called) + "\n";
        const Step& step = kernel_.StepFor(value);
        const uint32_t reg = step.first / kChannelCount, component = step.first % kChannelCount;
        return step.text + "MultiplyAddUInt r0.x = r0.x, 1664525, " + kernel_.TypeOf(reg, component).Text() +
               kernel_.NameOf(reg) + "." + "xyzw"[component] + "\n";
    }

private:
    TypedKernel& kernel_;
    const uint32_t firstCallable_;
};

// Some variables begin with what memory has, others with constants. In some kernels all do.
bool IsConstant(uint32_t seed, uint32_t reg, uint32_t component)
{
    return (reg + component) % 3 == 0 || seed / 128 % 8 == 0;
}
uint32_t FirstValue(uint32_t seed, uint32_t item, uint32_t reg, uint32_t component)
{
    const uint32_t number = (reg * kChannelCount + component) * 0x85EBCA6B, shift = reg % 2 ? 3 : 23;
    return (IsConstant(seed, reg, component) ? number : number + item * 0x9E3779B9) >> shift;
}

// In some programs all lanes meet halfway, and each gets a variable of another one.
struct Meeting
{
    std::string text;
    uint32_t (*from)(uint32_t lane) = nullptr;
};
Meeting MeetingIn(const TypedKernel& kernel, const KernelTarget& target, uint32_t component)
{
    const VariableType type = kernel.TypeOf(0, component);
    const std::string variable = type.Text() + kernel.NameOf(0) + "." + "xyzw"[component];
    const uint32_t form = target.seed * 0x9E3779B9 >> 20 & 3;
    if (form == 0) {
        const std::string size = type.bits == 8 ? "Byte " : "Element ", meet = "Synchronise.group.shared\n";
        return {"Store" + size + "g0 = r20.xy, " + variable + ", 4\n" + meet + "Move r10.y = r20.y\n" +
                    "MultiplyAddUInt r10.x = v0.x, -32, r20.x\nAddInt r10.x = r10.x, " +
                    std::to_string(16 * (kItems - 1)) + "\nLoad" + size + variable + " = r10.xy, g0, 4\n" +
                    meet,
                [](uint32_t lane) { return kItems - 1 - lane; }};
    }
    if (form == 1 && target.width < 32)
        return {"And r10.x = r3.z, -2\nLaneRead " + variable + " = " + variable + ", r10.x\n",
                [](uint32_t lane) { return lane & ~1u; }};
    return {};
}

std::string FaultOf(const Block& statements, const KernelTarget& target)
{
    const bool isLater = target.family >= RenderCoreFamily::FamC;
    TypedKernel typed(target.seed, target.width, isLater);
    const uint32_t registers = typed.variables.Count();
    KernelClient client(target.family);
    client.level = target.level;
    client.input.fusesMultiplyAdds = target.seed / 16 % 2 != 0;
    if (target.seed % 5 == 2) // so that some numbers wait in memory
        client.LimitRegisters(kFewRegisters, target.width);
    if (!IsLong(target.seed) || target.seed % 7 < 3) // otherwise the library looks for one that fits
        client.kernel->SetRequiredSimdWidth(target.width);
    client.kernel->DeclareThreadGroupSize(kItems, 1, 1);
    client.kernel->DeclareInput(0, SHADER_USAGE::ThreadID, SHADER_MASK::X);
    client.kernel->DeclareTemporaryRegisters(kFirst + typed.variables.registers);
    client.kernel->DeclareIndexedTemporaryArray(0, typed.variables.elements);
    client.kernel->DeclareUAVRaw(0, false);
    client.kernel->DeclareUAVRaw(1, false);
    client.kernel->DeclareUAVRaw(2, false);
    client.kernel->DeclareUAVTyped(3, SHADER_RESOURCE_TYPE::Texture2D, SHADER_RESOURCE_RETURN_TYPE::Float,
                                   false);
    client.kernel->DeclareUAVTyped(4, SHADER_RESOURCE_TYPE::Texture2D,
                                   SHADER_RESOURCE_RETURN_TYPE::UnsignedInteger, false);
    client.kernel->DeclareUAVTyped(5, SHADER_RESOURCE_TYPE::Texture2D,
                                   SHADER_RESOURCE_RETURN_TYPE::UnsignedInteger, false);
    client.kernel->DeclareRawSharedMemory(0, 32768 + 16 * kItems, 4);
    client.ShareRegisters(target.seed / 8 % 2 != 0);
    for (uint32_t reg = 0; reg < kGiven; ++reg) {
        client.kernel->DeclareConstantRegister(reg);
        for (uint32_t c = 0; c < kChannelCount; ++c)
            client.constants[reg][c] = std::bit_cast<float>(GivenValue(reg, c));
    }
    std::string text = "AddressOf r3.xy = u1\nMultiplyAddUInt r3.x = v0.x, 16, r3.x\nLaneIndex r3.z =\n"
                       "AddressOf r20.xy = g0\nMultiplyAddUInt r20.x = v0.x, 16, r20.x\n"
                       "AddInt r20.x = r20.x, 32768\n"
                       "Move r21 = 0\nMove r21.x = v0.x\n"
                       "MultiplyAddUInt half r22.xy = r3.z, (262148, 65537, 0, 0), (262148, 65537, 0, 0)\n"
                       "MultiplyAddUInt half r22.zw = r20.xxxy, 65537, 0\n"
                       "MultiplyAddUInt r0.x = v0.x, 40503, 12345\nMultiplyAddUInt r2.x = v0.x, " +
                       std::to_string(16 * registers) + ", 0\n";
    std::string end;
    for (uint32_t reg = 0; reg < registers; ++reg) {
        const std::string name = typed.NameOf(reg);
        text += "LoadRaw r1 = r2.x, u0\n";
        for (uint32_t c = 0; c < kChannelCount; ++c) {
            const VariableType type = typed.TypeOf(reg, c);
            const std::string variable = type.Text() + name + "." + "xyzw"[c];
            const bool isConstant = IsConstant(target.seed, reg, c);
            const uint32_t number = FirstValue(target.seed, 0, reg, c);
            if (isConstant && type.isFloat)
                text +=
                    "Move " + variable + " = " + std::to_string(static_cast<float>(number & 0x1FF)) + "\n";
            else if (isConstant)
                text +=
                    "Move " + variable + " = " + type.Text() + std::to_string(number & type.Mask()) + "\n";
            else if (type.isFloat)
                text += "And r10.x = r1." + std::string(1, "xyzw"[c]) + ", 511\nUIntToFloat " + variable +
                        " = r10.x\n";
            else
                text += "MoveUInt " + variable + " = r1." + "xyzw"[c] + "\n";
            end += std::string((reg + c) % 2 ? "MoveUInt" : "MoveInt") + " r1." + "xyzw"[c] + " = " +
                   variable + "\n";
        }
        end += "StoreRaw u0 = r2.x, r1\nAddInt r2.x = r2.x, 16\n";
        text += "AddInt r2.x = r2.x, 16\n";
    }
    text += "AddInt r2.x = r2.x, " + std::to_string(-16 * static_cast<int32_t>(registers)) + "\n";
    Writer writer(typed);
    if (isLater && target.width == 16)
        writer.UseJumps();
    const std::span all(statements);
    const uint32_t component = target.seed % kChannelCount;
    const Meeting meeting = MeetingIn(typed, target, component);
    const size_t before = all.size() / 2;
    const Block first(all.begin(), all.begin() + before), second(all.begin() + before, all.end());
    const std::string body = writer.Write(first) + meeting.text + writer.Write(second);
    std::string functions;
    for (uint32_t i = 0; i < kFunctions && body.find("Call") != body.npos; ++i)
        functions += "Return\nLabel #" + std::to_string(i) + "\n" +
                     Writer(typed, kCountersOfFunctions + 2 * i, i + 1).Write(typed.functions[i]);
    client.Write(text + body + end + functions + (functions.empty() ? "" : "Return"));
    if (client.Compile() != ErrorCode::Success)
        return "no kernel for\n" + body + functions;
    client.groupSize = {kItems, 1, 1};
    std::vector<uint32_t> memory;
    std::vector<Lane> lanes;
    for (uint32_t i = 0; i < kItems; ++i) {
        Lane& lane = lanes.emplace_back(typed, i * 40503 + 12345);
        lane.values.registers.resize(registers);
        for (uint32_t reg = 0; reg < registers; ++reg)
            for (uint32_t c = 0; c < kChannelCount; ++c) {
                const uint32_t value = FirstValue(target.seed, i, reg, c);
                const VariableType type = typed.TypeOf(reg, c);
                memory.push_back(value);
                lane.values.registers[reg][c] =
                    type.isFloat ? BitsOf(static_cast<float>(value & 0x1FF), type) : value & type.Mask();
            }
    }
    client.Buffer(0) = Surface::Buffer(memory);
    client.Buffer(1) = Surface::Zeros(16 * kItems);
    std::vector<uint32_t> common;
    for (uint32_t i = 0; i < kCommon; ++i)
        common.push_back(CommonValue(i));
    client.Buffer(2) = Surface::Buffer(common);
    constexpr uint32_t kRowDwords = 64;
    std::vector<uint32_t> rows(kRowDwords, CommonValue(0));
    rows.resize(2 * kRowDwords, CommonValue(1));
    client.Buffer(5) = Surface::Buffer(rows);
    client.Buffer(5).pitch = 4 * kRowDwords;
    client.Buffer(3) = client.Buffer(4) = Surface::Typed({kItems, 1});
    if (isLater) {
        constexpr uint32_t kAddress = 0x10000000;
        client.driverValues.emplace_back().fill(kAddress);
        client.units.memory[kAddress] = client.Buffer(1).bytes;
    }
    // Reads behind jumps that all lanes take may move in front of their loop, where nobody needs the result.
    client.mayCopyUndefined = client.units.forgivesBounds = true;
    client.Run({1, 1, 1});
    for (Lane& lane : lanes)
        Follow(first, lane);
    const std::vector<Lane> met = lanes;
    for (uint32_t i = 0; i < kItems; ++i) {
        if (meeting.from)
            lanes[i].values.registers[0][component] = met[meeting.from(i)].values.registers[0][component];
        Follow(second, lanes[i]);
        for (uint32_t reg = 0; reg < registers; ++reg)
            for (uint32_t c = 0; c < kChannelCount; ++c) {
                const uint32_t found = client.Buffer(0).Dword((i * registers + reg) * kChannelCount + c);
                const VariableType type = typed.TypeOf(reg, c);
                const uint32_t expected =
                    Extend(lanes[i].values.registers[reg][c], type.bits, (reg + c) % 2 == 0);
                if (found == expected)
                    continue;
                std::ostringstream fault;
                fault << type.Text() << (type.isFloat ? "float " : "") << typed.NameOf(reg) << "."
                      << "xyzw"[c] << " of lane " << i << " is " << std::hex << found << " instead of "
                      << expected << " after\n"
                      << text << "--\n"
                      << body << functions;
                return fault.str();
            }
    }
    return "";
}

TEST(OpenCLRandomTypes, AreKept) { ExpectRandomKernelsToWork(24, FaultOf); }

} // namespace
} // namespace OXA::TestTools
