// Random accesses to memory through addresses, of all kinds and sizes.
#include "frontend/pointer_client.h"
#include "shared/draws.h"
#include "shared/kept_values.h"
#include "shared/random_programs.h"

#include <array>
#include <bit>
#include <cmath>
#include <cstring>
#include <functional>

namespace OXA {
namespace {

using TestTools::AddOffset;
using TestTools::ForEachClient;
using TestTools::KeptValues;
using TestTools::PointerClient;
using TestTools::Surface;

// Accesses of all kinds and sizes to the same few bytes, of which some are for certain lanes only.
class RandomAccesses : TestTools::Draws
{
public:
    // Each private method that makes an access appends its text and returns a Step that does the
    // same to a Lane. Both come from the same draws, so the host can repeat for each lane what the
    // kernel did. The order of the draws decides which program a seed gives.
    RandomAccesses(uint32_t seed, bool hasArrays) : Draws(seed), hasArrays_(hasArrays) {}

    // Registers r2 and r3, and the bytes that r0 leads to.
    struct Lane
    {
        // What the kernel has in v0.x. Branches, rounds of loops and predicates depend on its low
        // bits.
        uint32_t number;
        // r2 comes first, then r3: component c of register 2 + reg is at 4 * reg + c.
        std::array<uint32_t, 8> values;
        std::array<uint8_t, 16> memory;
        KeptValues kept = {};
    };
    using Step = std::function<void(Lane&)>;
    // Grows with each access, in the order in which the kernel runs them. The caller puts the
    // beginning here before Add and the end after it.
    std::string text;

    // The accesses themselves use the registers up to r9, which is the counter of an outer loop.
    static constexpr uint32_t kFirstKept = 10; // of the registers for what waits for another round
    static constexpr uint32_t kCommon = 64;    // bytes that all read
    static constexpr uint32_t kCounters = 2;   // behind them
    // What the host expects the counters to hold. Running the Step of Count adds to this member,
    // so the object must outlive its steps, and each lane may be followed only once.
    std::array<uint32_t, kCounters> counters = {};
    // Byte 0 is 11, byte 1 is 48, and byte 7 wraps from 270 to 14.
    static uint32_t CommonByte(uint32_t i) { return (i * 37 + 11) & 0xFF; }

    // So many of them, of which some stand in branches and loops.
    Step Add(const std::string& memory, uint32_t count, uint32_t depth = 2)
    {
        // The text is written here, once, while the steps run later and once for each lane. They
        // are copied into the returned function, which therefore needs nothing of this vector.
        std::vector<Step> steps;
        for (uint32_t i = 0; i < count; ++i)
            steps.push_back(Next(memory, depth));
        return [steps](Lane& lane) {
            for (const Step& step : steps)
                step(lane);
        };
    }

private:
    Step Next(const std::string& memory, uint32_t depth)
    {
        // Without depth left, the draw begins at 4, which leaves out branches and loops and so
        // ends the recursion.
        switch (depth != 0 ? Below(9) : 4 + Below(5)) {
        case 0:
        case 1:
        case 2: {
            // Lanes with any of these bits in their number take the first side. The other side may
            // have no access at all.
            const uint32_t bits = 1 + Below(15);
            text += "And r7.x = v0.x, " + std::to_string(bits) + "\nIf.NonZero r7.x\n";
            const Step body = Add(memory, 1 + Below(2), depth - 1);
            text += "Else\n";
            const Step otherwise = Add(memory, Below(2), depth - 1);
            text += "EndIf\n";
            return [=](Lane& lane) { (lane.number & bits) != 0 ? body(lane) : otherwise(lane); };
        }
        case 3: {
            // The depth chooses the register, r9.x outside and r8.x within, so a nested loop
            // leaves the counter of the outer one alone. Choose uses r8.y and r8.z, which are
            // other components.
            const std::string counter = "r" + std::to_string(7 + depth) + ".x";
            // The test stands before the subtraction, so a lane makes as many rounds as its two
            // low bits say: none for lane 4, three for lane 7.
            text += "And " + counter + " = v0.x, 3\nLoop\nBreakConditional.Zero " + counter + "\nAddInt " +
                    counter + " = " + counter + ", -1\n";
            const Step body = Add(memory, 1 + Below(2), depth - 1);
            text += "EndLoop\n";
            return [=](Lane& lane) {
                for (uint32_t i = 0; i < (lane.number & 3); ++i)
                    body(lane);
            };
        }
        case 4:
            return Load(memory);
        case 5:
            return Store(memory);
        case 6:
            return Below(2) == 0 ? Count() : LoadCommon();
        case 7:
            // Values are kept only inside a branch or loop. At the outermost level this number
            // means another atomic operation.
            if (depth < 2)
                return Keep();
            [[fallthrough]];
        default:
            return Change(memory);
        }
    }

    Step Keep()
    {
        // Text and Follow get the same number and the same component of r2, which keeps the kernel
        // and the lane in step.
        const uint32_t value = Below(1 << 16), component = Below(4);
        text += KeptValues::Text(kFirstKept, value, std::string("r2.") + "xyzw"[component]);
        return [=](Lane& lane) { lane.kept.Follow(value, lane.values[component]); };
    }

    // Up to four elements of a size, in any order.
    struct Elements
    {
        // A load applies the mask to the register and the order to memory. A store does it the
        // other way round.
        uint32_t bytes, offset, mask;
        std::array<uint32_t, 4> order;
        uint32_t reg;         // of two
        // Either the address alone, or the address, an index, the stride and the beginning of the
        // array.
        std::string place;    // operands
        const char* composed; // what the operation's name has behind the size

        std::string Mask() const { return MaskText(mask); }
        std::string Order() const
        {
            // An order of 2, 0, 0, 3 becomes ".zxxw". Unlike in a mask, a component may come
            // twice.
            std::string text = ".";
            for (const uint32_t c : order)
                text += "xyzw"[c];
            return text;
        }
        std::string Size() const
        {
            return (bytes == 1 ? "Byte" : bytes == 2 ? "Word" : "Element") + std::string(composed) + " ";
        }
    };
    static std::string MaskText(uint32_t mask)
    {
        // Bit 0 stands for x, so a mask of 5 becomes ".xz".
        std::string text = ".";
        for (uint32_t c = 0; c < 4; ++c)
            if (mask >> c & 1)
                text += "xyzw"[c];
        return text;
    }

    // Draws an access within the lane's 16 bytes and writes the text that computes its address.
    // This has to happen before the caller appends the access itself.
    Elements Choose()
    {
        const uint32_t bytes = 1 << Below(3);
        // Leaves space for four elements whatever the mask and order are. Words begin at 8 at the
        // latest, where the fourth takes bytes 14 and 15, and may begin at odd addresses. Dwords
        // begin only at 0.
        const uint32_t offset = Below(16 - 4 * bytes + 1);
        GoTo(offset);
        const uint32_t mask = 1 + Below(15), reg = Below(2);
        const std::array<uint32_t, 4> order = {Below(4), Below(4), Below(4), Below(4)};
        if (!hasArrays_ || Below(2) == 0)
            return {bytes, offset, mask, order, reg, "r6.xy", ""};
        // Element 0 or 1 of an array that begins before. Lanes may differ in the size of elements, and in
        // where the array begins.
        constexpr const char* kStrides[] = {"4", "128", "200"};
        std::string stride = kStrides[Below(3)], begin = "8";
        // In one of three cases the term becomes a register that depends on the lane. A stride of
        // 128 is then 132 for lanes with bit 2 set, and the beginning is 16 instead of 8 for those
        // with bit 3.
        const auto vary = [&](std::string& term, const char* reg, uint32_t bit) {
            if (Below(3) != 0)
                return;
            text += "And " + std::string(reg) + " = v0.x, " + std::to_string(bit) + "\nAddInt " + reg +
                    " = " + reg + ", " + term + "\n";
            // From here on the operand names the register, so the sum below and the access use the
            // same value.
            term = reg;
        };
        vary(stride, "r8.y", 4);
        vary(begin, "r8.z", 8);
        // Takes off in advance what the composed access adds, so that it meets the same bytes as a
        // plain one. With a stride of 128 and a beginning of 8, odd lanes go back by 136 and even
        // ones by 8.
        text += "And r7.w = v0.x, 1\nMultiplyAddUInt r7.z = r7.w, " + stride + ", " + begin +
                "\nAddInt r6.x = r6.x, -r7.z\n";
        return {bytes, offset, mask, order, reg, "r6.xy, r7.w, " + stride + ", " + begin, "Composed"};
    }
    void GoTo(uint32_t offset)
    {
        // Works on a copy, since r0 must lead to the lane's first byte until the end of the
        // kernel.
        text += "Move r6.xy = r0.xy\nAddInt r6.x = r6.x, " + std::to_string(offset) + "\n";
    }
    const char* Alignment(const Elements& e)
    {
        // Composed accesses have no such operand. Offsets that are no multiple of 4 must say 0,
        // while the others draw one of the two. Because of this draw, it is to be called once for
        // each access.
        return *e.composed ? "\n" : e.offset % 4 == 0 && Below(2) == 0 ? ", 4\n" : ", 0\n";
    }

    Step Load(const std::string& memory)
    {
        const Elements e = Choose();
        text += std::string("Load") + e.Size() + "r" + std::to_string(2 + e.reg) + e.Mask() + " = " +
                e.place + ", " + memory + e.Order() + Alignment(e);
        // Each component in the mask gets the element that the order names, with zeros above it.
        // For words from offset 4, a y whose order is 3 gets bytes 10 and 11. Components outside
        // the mask keep their value.
        return [e](Lane& lane) {
            for (uint32_t c = 0; c < 4; ++c)
                if (e.mask >> c & 1) {
                    uint32_t& value = lane.values[4 * e.reg + c];
                    value = 0;
                    std::memcpy(&value, &lane.memory[e.offset + e.order[c] * e.bytes], e.bytes);
                }
        };
    }
    // What all lanes find at one address.
    Step LoadCommon()
    {
        // Or at one of two, elements of an array.
        const uint32_t stride = hasArrays_ && Below(2) == 0 ? 4 + 8 * Below(3) : 0;
        // At least half of the places are 0. The largest is 47 - stride, so that even the second
        // element with four dwords ends before the counters, whose value depends on which lanes
        // have been there.
        const uint32_t bytes = 1 << Below(3), place = Below(2) * Below(kCommon - 16 - stride);
        const uint32_t mask = 1 + Below(15), reg = Below(2);
        const std::array<uint32_t, 4> order = {Below(4), Below(4), Below(4), Below(4)};
        // Here nothing is taken off the address, unlike in Choose: odd lanes really read stride
        // bytes further on.
        const std::string operands = "r6.xy, r7.w, " + std::to_string(stride) + ", 0";
        const Elements e = {
            bytes, place, mask, order, reg, stride != 0 ? operands : "r6.xy", stride != 0 ? "Composed" : ""};
        if (stride != 0)
            text += "And r7.w = v0.x, 1\n";
        text += "AddressOf r6.xy = u2\n";
        if (place != 0)
            text += "AddInt r6.x = r6.x, " + std::to_string(place) + "\n";
        text += std::string("Load") + e.Size() + "r" + std::to_string(2 + e.reg) + e.Mask() + " = " +
                e.place + ", u2" + e.Order() + Alignment(e);
        return [e, stride](Lane& lane) {
            const uint32_t first = e.offset + (lane.number & 1) * stride;
            for (uint32_t c = 0; c < 4; ++c)
                if (e.mask >> c & 1) {
                    uint32_t& value = lane.values[4 * e.reg + c];
                    value = 0;
                    // Puts the bytes together with the lowest first. A word at place 0 is 11 + 48
                    // * 256 = 12299.
                    for (uint32_t i = 0; i < e.bytes; ++i)
                        value |= CommonByte(first + e.order[c] * e.bytes + i) << 8 * i;
                }
        };
    }
    // Where others count, too.
    Step Count()
    {
        // One of the eight values in r2 and r3, so 6 means r3.z.
        const uint32_t counter = Below(kCounters), from = Below(8);
        const bool subtracts = Below(3) == 0;
        // The result goes to null, because the old value would depend on the order in which the
        // lanes arrive.
        text += "AddressOf r6.xy = u2\nAddInt r6.x = r6.x, " + std::to_string(kCommon + 4 * counter) +
                "\nMemoryAtomicAdd null = u2, r6.xy, " + (subtracts ? "-r" : "r") +
                std::to_string(2 + from / 4) + MaskText(1 << from % 4) + "\n";
        // Sums that wrap at 32 bits are the same in any order, so the host may add lane after
        // lane. Subtracting adds the negated value.
        return [=, this](Lane& lane) {
            counters[counter] += subtracts ? 0 - lane.values[from] : lane.values[from];
        };
    }
    Step Store(const std::string& memory)
    {
        const Elements e = Choose();
        const uint32_t predicate = Below(3);
        constexpr const char* kPredicates[] = {"", "(p0.xyxy) ", "(!p0.yyxx) "};
        // p0.x is set where bit 0 of the lane's number is clear, p0.y where bit 1 is clear.
        if (predicate != 0)
            text += "And r7.xy = v0.xxxx, (1, 2, 0, 0)\nCompareInt.Equal p0.xy = r7.xyxy, 0\n";
        text += std::string(kPredicates[predicate]) + "Store" + e.Size() + memory + e.Mask() + " = " +
                e.place + ", r" + std::to_string(2 + e.reg) + e.Order() + Alignment(e);
        return [e, predicate](Lane& lane) {
            for (uint32_t c = 0; c < 4; ++c) {
                // The first predicate stores x and z where bit 0 is clear, y and w where bit 1 is.
                // The second, negated one stores x and y where bit 1 is set, z and w where bit 0
                // is. Lane 2 thus stores x and y under the second.
                const uint32_t bit = lane.number >> (predicate == 1 ? c % 2 : c < 2) & 1;
                if ((e.mask >> c & 1) && (predicate == 0 || bit == predicate - 1))
                    std::memcpy(&lane.memory[e.offset + c * e.bytes], &lane.values[4 * e.reg + e.order[c]],
                                e.bytes);
            }
        };
    }
    // An atomic operation on one of the lane's own dwords. No other lane changes it, so the old
    // value is known and can be compared, unlike that of a shared counter.
    Step Change(const std::string& memory)
    {
        struct Operation
        {
            const char* name;
            // Whether the operand may be negated or made absolute.
            bool isSigned;
            // Gives what memory holds afterwards. For those that compare, this is the case of a
            // match; the Step handles the lanes that look for something else.
            uint32_t (*compute)(uint32_t old, uint32_t value);
            bool compares = false;
        };
        // Being static, these two need no capture, and only lambdas without captures turn into the
        // function pointers of the table.
        static constexpr auto kFloat = [](uint32_t value) { return std::bit_cast<float>(value); };
        static constexpr auto kSigned = [](uint32_t value) { return static_cast<int32_t>(value); };
        // The operations on floats must stay last, since the count below leaves them out by their
        // number. In their minimum and maximum, a comparison with what is no number is false and
        // the old value stays.
        static constexpr Operation kOperations[] = {
            {"Add", true, [](uint32_t a, uint32_t b) { return a + b; }},
            {"MinimumInt", true, [](uint32_t a, uint32_t b) { return kSigned(a) < kSigned(b) ? a : b; }},
            {"MaximumInt", true, [](uint32_t a, uint32_t b) { return kSigned(a) > kSigned(b) ? a : b; }},
            {"MinimumUInt", false, [](uint32_t a, uint32_t b) { return std::min(a, b); }},
            {"MaximumUInt", false, [](uint32_t a, uint32_t b) { return std::max(a, b); }},
            {"And", false, [](uint32_t a, uint32_t b) { return a & b; }},
            {"Or", false, [](uint32_t a, uint32_t b) { return a | b; }},
            {"ExclusiveOr", false, [](uint32_t a, uint32_t b) { return a ^ b; }},
            {"Exchange", false, [](uint32_t, uint32_t b) { return b; }},
            {"CompareExchange", false, [](uint32_t, uint32_t b) { return b; }, true},
            {"FloatCode1", false, [](uint32_t a, uint32_t b) { return kFloat(a) < kFloat(b) ? b : a; }},
            {"FloatCode2", false, [](uint32_t a, uint32_t b) { return kFloat(b) < kFloat(a) ? b : a; }},
            {"FloatCompareExchange", false, // what is no number equals nothing
             [](uint32_t a, uint32_t b) { return std::isnan(kFloat(a)) ? a : b; }, true},
        };
        constexpr uint32_t kFloats = 3;
        const uint32_t count =
            std::size(kOperations) - (hasArrays_ ? 0 : kFloats); // the same chips have both
        // Addition takes a third of the draws and a share of the rest.
        const Operation& operation = kOperations[Below(3) == 0 ? 0 : Below(count)];
        const bool compares = operation.compares;
        // A mask of 0 means that nobody wants the old value, and the text names null instead of a
        // register.
        const uint32_t offset = 4 * Below(4), mask = Below(3) == 0 ? 0 : 1 + Below(15), reg = Below(2);
        // Bit 0 of the signs negates, bit 1 takes the absolute value. Both together give
        // "-|r2.x|".
        const uint32_t from = Below(8), signs = operation.isSigned ? Below(4) : 0;
        const bool isPredicated = Below(3) == 0;
        GoTo(offset);
        // Loads what is there now as the value to compare with. Odd lanes add 1 to it and so find
        // no match.
        if (compares) // lanes with an odd number look for something else
            text +=
                "And r7.y = v0.x, 1\nLoadElement r7.x = r6.xy, " + memory + ", 4\nAddInt r7.x = r7.x, r7.y\n";
        // The predicate has to be the last text before the operation, as it belongs to what
        // follows it. Lanes with bit 1 set change neither memory nor register.
        if (isPredicated)
            text += "And r7.z = v0.x, 2\nCompareInt.Equal p0.x = r7.z, 0\n(p0.x) ";
        text += std::string("MemoryAtomic") + operation.name + " " +
                (mask == 0 ? "null" : "r" + std::to_string(2 + reg) + MaskText(mask)) + " = " + memory +
                ", r6.xy, " + (compares ? "r7.x, " : "") + (signs & 1 ? "-" : "") + (signs & 2 ? "|" : "") +
                "r" + std::to_string(2 + from / 4) + MaskText(1 << from % 4) + (signs & 2 ? "|\n" : "\n");
        return [=](Lane& lane) {
            if (isPredicated && (lane.number & 2))
                return;
            // The operand is read before the old value reaches the registers, because both may be
            // the same component.
            uint32_t old, value = lane.values[from];
            std::memcpy(&old, &lane.memory[offset], 4);
            // The absolute value comes before the negation: with both signs, -5 becomes 5 and then
            // -5 again. Unsigned subtraction also holds for the smallest integer, which stays as
            // it is.
            if ((signs & 2) && kSigned(value) < 0)
                value = 0 - value;
            if (signs & 1)
                value = 0 - value;
            const uint32_t now = compares && (lane.number & 1) ? old : operation.compute(old, value);
            std::memcpy(&lane.memory[offset], &now, 4);
            // There is one old value, and each component in the mask gets it.
            for (uint32_t c = 0; c < 4; ++c)
                if (mask >> c & 1)
                    lane.values[4 * reg + c] = old;
        };
    }

    const bool hasArrays_;
};

TEST(OpenCLRandomAccesses, ChangeWhatTheyMean)
{
    for (const uint32_t seed : TestTools::Seeds(16, true))
        ForEachClient([seed](PointerClient& client) {
            constexpr const char* kMemories[] = {"u0", "g0", "m0", "any0"};
            constexpr uint64_t kPrivate = 0xE0000000, kShared = 0xF0000000;
            // The memory, and below it the limit on registers, come from different digits of the
            // seed, so eight seeds in a row meet each pair.
            const std::string memory = kMemories[seed % 4];
            const bool isAny = memory == "any0";
            if (isAny && !client.HasAddressSpace())
                return;
            if (seed / 4 % 2 != 0) // most values wait in memory
                client.LimitRegisters(20, client.kernelWidth);
            client.kernel->DeclareUAVRaw(0, false);
            client.kernel->DeclareUAVRaw(1, false);
            client.kernel->DeclareUAVRaw(2, false);
            // Sixteen bytes for each of the 64 lanes, which share this memory. The private one
            // below needs only the 16 of a single lane.
            client.kernel->DeclareRawSharedMemory(0, 16 * 64, 4);
            client.kernel->DeclareRawPrivateMemory(0, 16, 4);
            client.kernel->DeclareTemporaryRegisters(RandomAccesses::kFirstKept + KeptValues::kRegisters);
            RandomAccesses accesses(seed + 1, client.family == RenderCoreFamily::FamD && !isAny);
            accesses.text = KeptValues::Begin(RandomAccesses::kFirstKept) +
                            "ShiftLeft r1.x = v0.x, 4\nAddressOf r0.xyzw = " + (isAny ? "u0" : memory) + "\n";
            // Lanes with bit 0 or bit 2 set go to g0, the others stay with u0. Lanes 1 and 4 thus
            // mean shared memory, lane 2 the buffer.
            if (isAny) // lanes differ in the memory that they mean
                accesses.text += "AddressOf r2.xyzw = g0\nAnd r3.x = v0.x, 5\n"
                                 "ConditionalMove.NonZero r0.xyzw = r3.xxxx, r2.xyzw, r0.xyzw\n";
            // In u0 and g0 each lane moves on to its own 16 bytes, as r1.x is 16 times its number.
            // Private memory needs no offset, since each lane has its own.
            if (isAny || memory == "u0")
                accesses.text += AddOffset(client, "r1.x");
            else if (memory == "g0")
                accesses.text += "AddInt r0.x = r0.x, r1.x\n";
            // Fills r2 and r3 and stores r3 as the first contents of memory, so that no access
            // meets an unknown value. The loop over the lanes below repeats this.
            accesses.text += "MultiplyAddUInt r2.xyzw = v0.xxxx, (40503, 12345677, 1664525, 977), 1\n"
                             "MultiplyAddUInt r3.xyzw = r2.wzyx, 69069, r2.xyzw\n"
                             "StoreElement " +
                             memory + ".xyzw = r0.xy, r3.xyzw, 4\n";
            // Appends the accesses to the text, so it must stand between the beginning above and
            // the end below.
            const RandomAccesses::Step run = accesses.Add(memory, 5);
            // Each lane leaves 48 bytes in u1: r2, r3 and then its memory. Wrong stores thus show
            // even if no later access read them.
            accesses.text += "LoadElement r4.xyzw = r0.xy, " + memory + R"(, 4
                MultiplyAddUInt r1.x = v0.x, 48, 0
                StoreRaw u1.xyzw = r1.x, r2.xyzw
                AddInt r1.x = r1.x, 16
                StoreRaw u1.xyzw = r1.x, r3.xyzw
                AddInt r1.x = r1.x, 16
                StoreRaw u1.xyzw = r1.x, r4.xyzw)";
            SCOPED_TRACE(accesses.text);
            client.Write(accesses.text);
            ASSERT_EQ(client.Compile(), ErrorCode::Success);
            client.Bind(0, std::vector<uint32_t>(4 * 64));
            client.Buffer(1) = Surface::Zeros(48 * 64);
            if (client.HasAddressSpace())
                client.AddValue(0, client.input.addressBytes); // nobody asks for this buffer's
            std::vector<uint32_t> common(RandomAccesses::kCommon / 4);
            for (uint32_t i = 0; i < RandomAccesses::kCommon; ++i)
                common[i / 4] |= RandomAccesses::CommonByte(i) << 8 * (i % 4);
            // The counters follow the common bytes and begin at zero, as those of the accesses do.
            common.resize(common.size() + RandomAccesses::kCounters);
            client.Bind(2, common);
            if (isAny) {
                client.AddValue(kPrivate, client.input.addressBytes);
                client.AddValue(kShared, client.input.addressBytes);
                client.AddValue(0x10000, 4);
                client.AddValue(0x10000, 4);
            }
            client.mayCopyUndefined = true;
            client.Run({1, 1, 1});
            for (uint32_t i = 0; i < 64; ++i) {
                constexpr uint32_t kFactors[] = {40503, 12345677, 1664525, 977};
                RandomAccesses::Lane lane = {.number = i, .values = {}, .memory = {}};
                for (uint32_t c = 0; c < 4; ++c)
                    lane.values[c] = i * kFactors[c] + 1;
                // Matches the order wzyx in the text: x of r3 is made from w and x of r2. For lane
                // 1 this is 978 * 69069 + 40504 = 67589986.
                for (uint32_t c = 0; c < 4; ++c)
                    lane.values[4 + c] = lane.values[3 - c] * 69069 + lane.values[c];
                std::memcpy(lane.memory.data(), &lane.values[4], 16);
                // Lanes can be followed one by one because each changes only its own bytes, apart
                // from the counters. This call also adds the lane's share to those.
                run(lane);
                std::array<uint32_t, 12> expected;
                std::memcpy(expected.data(), lane.values.data(), 32);
                std::memcpy(&expected[8], lane.memory.data(), 16);
                for (uint32_t c = 0; c < expected.size(); ++c)
                    ASSERT_EQ(client.Buffer(1).Dword(12 * i + c), expected[c]) << i << " " << c;
            }
            // Only now, after all 64 lanes have been followed, are the expected sums complete. The
            // first counter is dword 16 of the buffer, right behind the 64 common bytes.
            for (uint32_t i = 0; i < RandomAccesses::kCounters; ++i)
                ASSERT_EQ(client.Contents(2)[RandomAccesses::kCommon / 4 + i], accesses.counters[i]) << i;
        });
}

} // namespace
} // namespace OXA
