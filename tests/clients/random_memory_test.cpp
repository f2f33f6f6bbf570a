// Random compute kernels whose lanes read and write neighbouring places of memory, in bursts that the
// compiler may combine. Each lane has places of its own in buffers and in the group's memory.
#include "frontend/compute_client.h"
#include "frontend/kernel_client.h"
#include "shared/branching_program.h"
#include "shared/kept_values.h"
#include "shared/random_programs.h"

#include <array>

namespace OXA {
namespace {

using TestTools::ComputeClient;
using TestTools::KernelClient;
using TestTools::Statement;
using TestTools::StatementGenerator;
using TestTools::Surface;

// The kernel text spells some of these out again: 1664525 and 77 in WriteAccess, and the 16 places
// of a lane as shifts by 4 (dwords) and 6 (bytes) in KernelText. Change them together, or Lane and
// the kernels part ways.
constexpr uint32_t kLanes = 32, kPlaces = 16, kFactor = 1664525, kStep = 77;
// Must be a power of two, because the kernel masks its counter with kTurns - 1 where Lane takes a
// remainder.
constexpr uint32_t kTurns = 4;          // lanes that took the same way read the same
constexpr uint32_t kGroupedPlaces = 15; // small enough for messages that find parts of elements

// The order counts: WriteAccess looks up names by it, and takes whatever is not below Shared for
// memory that a pointer can reach.
enum Memory : uint32_t
{
    Raw,        // u0, or one of the views u4 and u5, of which the last one has texels
    Structured, // u1, an element for each lane
    Grouped,    // g1, likewise
    Shared,     // g0
    Pointed,    // u2
    Common,     // behind the lanes' places of u2; nobody writes it
    MemoryCount,
};

struct Access
{
    Memory memory;
    bool writes;
    bool isIndexed; // from a place that the state picks, or from the next one in turn
    uint32_t way;   // how its address is computed
    bool isPointed; // by way of a pointer, if the client has such
    uint32_t view;  // of those that show the same memory
    uint32_t place;
    // Bit i stands for the dword at place + i, so 5 means the first and the third.
    uint32_t mask; // of the dwords from there on
};

// From r3.x, which counts dwords, or bytes where the way says so, to the byte in r3.x. All lead to the same.
struct Way
{
    bool countsBytes;
    const char* text;
};
// The arithmetic wraps at 32 bits: -2147483648 added twice makes 2^32, which is nothing, and the
// way with two shifts gives (2p - 4) * 2 + 8 = 4p. A way may spoil r9.x but not r9.w, where the
// turns are counted.
constexpr Way kWays[] = {
    {true, ""},
    {true, "AddInt r3.x = r3.x, 64\nAddInt r3.x = r3.x, -64\n"},
    {true, "AddInt r3.x = r3.x, -2147483648\nAddInt r3.x = r3.x, -2147483648\n"},
    {true, "NegateInt r3.x = r3.x\nAddInt r3.x = -r3.x, 8\nAddInt r3.x = r3.x, -8\n"},
    {false, "ShiftLeft r3.x = r3.x, 2\n"},
    {false,
     "ShiftLeft r3.x = r3.x, 1\nAddInt r3.x = r3.x, -4\nShiftLeft r3.x = r3.x, 1\nAddInt r3.x = r3.x, 8\n"},
    {false, "MultiplyAddInt r3.x = r3.x, 4, -4\nAddInt r3.x = r3.x, 4\n"},
    {false, "MultiplyAddUInt r3.x = r3.x, 4, 12\nAddInt r3.x = r3.x, -12\n"},
    {false, "MultiplyInt r9.x, r3.x = r3.x, -4\nNegateInt r3.x = r3.x\n"},
    {false, "AddInt r3.x = r3.x, r3.x\nAddInt r3.x = r3.x, r3.x\n"},
};
// Whatever r3.x holds, nothing is left of it.
constexpr const char* kNothings[] = {"And r3.x = r3.x, 0\n", "MultiplyAddInt r3.x = r3.x, 0, 0\n",
                                     "ShiftLeft r3.x = r3.x, 16\nShiftLeft r3.x = r3.x, 16\n"};

// What one number stands for.
std::vector<Access> BurstOf(uint32_t value)
{
    // The number is the only seed, so Lane::Mix and Writer::Mix get the same burst although they
    // ask for it separately.
    std::mt19937 random(value);
    const auto below = [&random](uint32_t limit) { return static_cast<uint32_t>(random() % limit); };
    std::vector<Access> burst;
    auto memory = static_cast<Memory>(below(MemoryCount));
    bool writes = false, isIndexed = false;
    uint32_t place = below(kPlaces);
    // Two to eight accesses. Memory, direction and indexing carry over to the next access unless a
    // draw changes them, so neighbours often agree and lend themselves to combining.
    for (uint32_t i = 0, count = 2 + below(7); i < count; ++i) {
        if (below(4) == 0)
            memory = static_cast<Memory>(below(MemoryCount));
        if (below(3) == 0)
            writes = !writes;
        if (below(5) == 0)
            isIndexed = !isIndexed;
        // Two times in three a single dword. Otherwise it is either a mask from 1 to 15, perhaps
        // with gaps, or a run without gaps: a draw of 2 gives (2 << 2) - 1 = 7, three dwords.
        const uint32_t mask = below(3) == 0 ? below(2) ? 1 + below(15) : (2u << below(4)) - 1 : 1;
        // Leaves 0 to 8. With a picked place of up to 3 and a dword of up to 3 more, the last one
        // reached is 8 + 3 + 3 = 14, still inside the 15 dwords of an element of g1.
        place = (place + below(4)) % (kGroupedPlaces - 6);
        // The draws in a braced list happen from left to right, so the burst does not depend on
        // the compiler that builds the test. Common is read even while writes is set, and the flag
        // stays for the memory after it.
        burst.push_back({memory, writes && memory != Common, isIndexed, below(std::size(kWays)),
                         below(3) == 0, below(4), place, mask});
    }
    return burst;
}

// Registers from here on hold the kept values. The text written in this file uses r0 to r9, so the
// two must not meet.
constexpr uint32_t kFirstKept = 20;
// Whether a number stands for what is kept for another round.
bool IsKept(uint32_t value) { return value >> 29 == 5; }

// Bits 7 and 8 of the state, from 0 to 3; a state of 0x180 picks 3. The text of Writer::Mix does
// the same with a shift and a mask.
uint32_t PickedPlace(uint32_t state) { return state >> 7 & 3; }

// The model of one lane, which does on the processor what the text of Writer does in the kernel.
// It changes the memories of its caller, who compares them afterwards.
struct Lane
{
    uint32_t state;
    std::array<std::array<uint32_t, kPlaces>, MemoryCount>& memories;
    uint32_t turn = 0; // of the memory that all lanes read
    TestTools::KeptValues kept = {};

    void Mix(uint32_t value)
    {
        if (IsKept(value))
            return kept.Follow(value, state);
        // Taken once for the whole burst, although the accesses change the state. The kernel
        // likewise computes r1.zw before the first access.
        const uint32_t picked = PickedPlace(state);
        for (const Access& access : BurstOf(value)) {
            // The turn is advanced before it is used, so the first indexed read of Common is at 1
            // and the fourth is back at 0. It goes on counting across bursts.
            const uint32_t index = !access.isIndexed ? 0 : access.memory == Common ? ++turn % kTurns : picked;
            uint32_t* const place = &memories[access.memory][access.place + index];
            for (uint32_t i = 0; i < 4; ++i) {
                if (!(access.mask >> i & 1))
                    continue;
                // A write with state 100 and mask 5 puts 100 at the place and 102 two dwords on.
                // Reads feed the state in rising order of dwords, and since each step multiplies,
                // another order would give another state.
                if (access.writes)
                    place[i] = state + i;
                else
                    state = state * kFactor + place[i];
            }
            // After the loop, as the values of one write come from one state. Without the step,
            // two writes in a row would store the same values, and a lost second one could go
            // unnoticed.
            if (access.writes)
                state += kStep;
        }
    }
    bool Has(uint32_t bits, uint32_t) const { return (state & bits) != 0; }
};

// The state is in r0.x. Of the lane's places, r1.x is the first dword and r1.y the first byte, and r1.zw the
// same from the picked one on. The numbers 0 to 3 are in r2, pointers to the places of g0 and u2 in r7 and
// r8.
class Writer : public TestTools::BranchingText
{
public:
    // OpenCL has pointers and structures. A buffer that has an address there may have no other place.
    Writer(bool isOpenCL, bool hasAddressSpace)
        : BranchingText("r3.x", 10), isOpenCL_(isOpenCL), hasAddressSpace_(hasAddressSpace)
    {
    }

    // Gives the kernel's counterpart of Lane::Mix. Both must treat kept numbers alike and go
    // through the burst in the same order.
    std::string Mix(uint32_t value) const override
    {
        if (IsKept(value))
            return TestTools::KeptValues::Text(kFirstKept, value, "r0.x");
        std::string text = R"(
            ShiftRightLogical r1.z = r0.x, 7
            And r1.z = r1.z, 3
            AddInt r1.z = r1.z, r1.x
            ShiftLeft r1.w = r1.z, 2
            )";
        for (const Access& access : BurstOf(value))
            text += WriteAccess(access);
        return text;
    }

    // Each lane's own places there.
    std::string FillGroup() const
    {
        // Leaves place % 4 in every place, which is what ExpectResults starts from. An element of
        // g1 in OpenCL has only 15 dwords, so the store at dword 12 leaves out w; elsewhere g1 is
        // raw and has room for 16.
        std::string text;
        for (uint32_t i = 0; i < kPlaces; i += 4) {
            const std::string byte = std::to_string(4 * i);
            text += "AddInt r3.x = r1.y, " + byte + "\nStoreRaw g0 = r3.x, r2\n";
            text += !isOpenCL_               ? "StoreRaw g1 = r3.x, r2\n"
                    : i + 4 > kGroupedPlaces ? "StoreStructured g1.xyz = v0.x, " + byte + ", r2\n"
                                             : "StoreStructured g1 = v0.x, " + byte + ", r2\n";
        }
        return text;
    }

private:
    // Writes one access in three steps: the address goes to r3.x or stands as an operand, then
    // comes the load or store, then the change of the state in r0.x that Lane makes too.
    std::string WriteAccess(const Access& access) const
    {
        std::string channels;
        for (uint32_t i = 0; i < 4; ++i)
            if (access.mask >> i & 1)
                channels += "xyzw"[i];
        // Common has no other way than a pointer in OpenCL. Where u2 has an address, its accesses
        // have to go through r8 without exception, for the test keeps its contents in memory at
        // that address during the run.
        const bool isPointed =
            isOpenCL_ && (access.memory == Common || (access.memory >= Shared && access.isPointed) ||
                          (access.memory == Pointed && hasAddressSpace_));
        const std::string names[] = {"u0", "u1", "g1", "g0", "u2", "u2"};
        // Half of the accesses to Raw go through a view. A texel of u5 is a single dword, so a
        // larger mask falls back to u4, even if view is 3.
        const bool isView = access.memory == Raw && access.view >= 2,
                   hasTexels = isView && access.view == 3 && access.mask == 1;
        const std::string name = hasTexels ? "u5"
                                 : isView  ? "u4"
                                           : names[access.memory],
                          place = std::to_string(access.place), byte = std::to_string(4 * access.place);
        const std::string values = access.writes ? "r5" : "r6";
        std::string text = access.writes ? "AddInt r5 = r0.x, r2\n" : "", address = "r3.x", operation;
        // The offset counts from the start of the lane's element, so the lane's own part is taken
        // off again. For lane 2, picked place 3 and place 5, r1.w is 140 and r1.y is 128, which
        // leaves 12, and 20 more make 32.
        if ((access.memory == Structured || access.memory == Grouped) && isOpenCL_) {
            operation = "Structured";
            if (access.isIndexed)
                text += "AddInt r3.x = r1.w, -r1.y\nAddInt r3.x = r3.x, " + byte + "\n";
            address = "v0.x, " + (access.isIndexed ? "r3.x" : byte);
        } else {
            operation = "Raw";
            const Way& way = kWays[access.way];
            text += std::string("AddInt r3.x = r1.") +
                    (way.countsBytes    ? access.isIndexed ? "w, " : "y, "
                     : access.isIndexed ? "z, "
                                        : "x, ") +
                    (way.countsBytes ? byte : place) + "\n" + way.text;
            // This replaces the address made above. It starts from the lane's r1.x and then wipes
            // it out, so the address seems to differ between lanes but does not. Place 5 without
            // an index is at byte 4 * (32 * 16 + 5) = 2068, in the row behind the last lane.
            // Nothing for r5 is lost, as Common is not written.
            if (access.memory == Common)
                text = "Move r3.x = r1.x\n" + std::string(kNothings[access.way % std::size(kNothings)]) +
                       (access.isIndexed ? "AddInt r9.w = r9.w, 1\nAnd r3.x = r9.w, " +
                                               std::to_string(kTurns - 1) + "\nShiftLeft r3.x = r3.x, 2\n"
                                         : "") +
                       "AddInt r3.x = r3.x, " + std::to_string(4 * (kLanes * kPlaces + access.place)) + "\n";
            // Typed accesses count texels instead of bytes, so the byte address is divided by
            // four.
            if (hasTexels) {
                operation = "UavTyped";
                text += "ShiftRightLogical r3.x = r3.x, 2\n";
            }
            if (isPointed) {
                const std::string pointer = access.memory == Shared ? "r7" : "r8";
                operation = "Element";
                // Only the low half is added to and no carry goes into r4.y, so a buffer must not
                // cross a 4 GB boundary.
                text += "AddInt r4.x = r3.x, " + pointer + ".x\nMove r4.y = " + pointer + ".y\n";
                address = "r4.xy";
            }
        }
        const std::string size = isPointed ? ", 4\n" : "\n";
        if (access.writes)
            return text + "Store" + operation + " " + name + (hasTexels ? "" : "." + channels) + " = " +
                   address + ", " + values + size + "AddInt r0.x = r0.x, 77\n";
        // The channels are loaded together but mixed in one after the other, from x to w, as Lane
        // does.
        text += "Load" + operation + " " + values + "." + channels + " = " + address + ", " + name + size;
        for (const char channel : channels)
            text += std::string("MultiplyAddUInt r0.x = r0.x, 1664525, r6.") + channel + "\n";
        return text;
    }

    const bool isOpenCL_, hasAddressSpace_;
};

// What the kernel finds in u0, u1 and u2. The memory of the group is the lane's before it reads it.
uint32_t Filling(uint32_t memory, uint32_t dword) { return (memory + 1) * 0x9E3779B9 * (dword + 1); }

// The writer comes by value because UseJumps changes it. What is set up here, r1.xy, r2 and the
// turns in r9.w, has to stand before FillGroup and the statements use it.
std::string KernelText(uint32_t seed, const std::vector<Statement>& statements, Writer writer,
                       bool usesJumps = false)
{
    if (usesJumps)
        writer.UseJumps();
    std::string text = R"(
        ShiftLeft r1.x = v0.x, 4
        ShiftLeft r1.y = v0.x, 6
        Move r2.x = 0
        Move r2.y = 1
        Move r2.z = 2
        Move r2.w = 3
        Move r9.w = 0
        )";
    text += TestTools::KeptValues::Begin(kFirstKept) + writer.FillGroup();
    // The same start as that of Lane in ExpectResults: lane 2 with seed 5 begins at 81011.
    text += "MultiplyAddUInt r0.x = v0.x, 40503, " + std::to_string(seed) + "\n";
    // The lanes meet after each outer statement, so the accesses of one statement are done before
    // those of the next.
    for (const Statement& statement : statements)
        text += writer.Write({statement}) + "Synchronise.group.shared\n";
    return text + "ShiftLeft r3.x = v0.x, 2\nStoreRaw u3.x = r3.x, r0.x\n";
}

// One row more than there are lanes, 33 * 16 = 528 dwords. In u2 the last row is Common.
std::vector<uint32_t> Contents(uint32_t memory)
{
    std::vector<uint32_t> dwords((kLanes + 1) * kPlaces);
    for (uint32_t i = 0; i < dwords.size(); ++i)
        dwords[i] = Filling(memory, i);
    return dwords;
}

template <class Client>
void AddViews(Client& client)
{
    // Buffer 4 can be empty and buffer 5 needs only its shape, since accesses to both are sent on
    // to u0. A write through a view therefore shows up in buffer 0, where ExpectResults looks for
    // it.
    client.Buffer(4) = Surface::Zeros(0);
    client.Buffer(5) = Surface::Typed({(kLanes + 1) * kPlaces}, 1);
    for (const unsigned view : {4, 5})
        client.units.views[Client::kFirstUAV + view] = Client::kFirstUAV;
    // Programs have no fences between these ways to the same memory. In question is the order of accesses.
    client.units.meanwhile = [](auto& units) {
        units.unseenMemory.ShowWhere([](const auto&) { return true; });
    };
}

constexpr uint32_t kBuffers = 3;
// The position is the number of the buffer, which is not that of the enumerator: Pointed is 4, but
// its buffer is u2. Filling goes by the buffer.
constexpr Memory kMemoryOfBuffer[kBuffers] = {Raw, Structured, Pointed};

// Follows the lanes one at a time, which works because no lane writes a place that another one
// reads. Places that a lane left alone are compared too, so a write that strays into them is
// found.
void ExpectResults(uint32_t seed, const std::vector<Statement>& statements, const Surface& states,
                   const std::array<Surface, kBuffers>& buffers)
{
    for (uint32_t i = 0; i < kLanes; ++i) {
        std::array<std::array<uint32_t, kPlaces>, MemoryCount> memories;
        for (uint32_t place = 0; place < kPlaces; ++place) {
            memories[Shared][place] = memories[Grouped][place] = place % 4;
            memories[Common][place] = Filling(2, kLanes * kPlaces + place);
            for (uint32_t buffer = 0; buffer < kBuffers; ++buffer)
                memories[kMemoryOfBuffer[buffer]][place] = Filling(buffer, i * kPlaces + place);
        }
        Lane lane{i * 40503 + seed, memories};
        for (const Statement& statement : statements)
            TestTools::Follow({statement}, lane);
        EXPECT_EQ(states.Dword(i), lane.state) << "lane " << i;
        for (uint32_t buffer = 0; buffer < kBuffers; ++buffer)
            for (uint32_t place = 0; place < kPlaces; ++place)
                EXPECT_EQ(buffers[buffer].Dword(i * kPlaces + place),
                          memories[kMemoryOfBuffer[buffer]][place])
                    << "lane " << i << ", buffer " << buffer << ", place " << place;
    }
}

// Leaves out the outer statements of kinds behind kLoop, so it relies on the order of that
// enumeration. The kernel and the model must get the same list.
std::vector<Statement> StatementsOf(uint32_t seed)
{
    std::vector<Statement> statements;
    for (const Statement& statement : StatementGenerator(seed).Block(2))
        if (statement.kind <= Statement::kLoop)
            statements.push_back(statement);
    return statements;
}

const TestTools::Seeds kPrograms(24);

// Whether other threads may write the buffers meanwhile.
bool IsCoherent(uint32_t seed) { return seed % 3 == 0; }

TEST(RandomMemoryKernels, DoWhatTheyMeanInOpenCL)
{
    for (const uint32_t seed : kPrograms) {
        const std::vector<Statement> statements = StatementsOf(seed);
        // Takes the four families to have numbers in a row from FamA on.
        const auto family =
            static_cast<RenderCoreFamily>(static_cast<uint32_t>(RenderCoreFamily::FamA) + seed % 4);
        for (const uint32_t width : {8, 16, 32}) {
            SCOPED_TRACE(testing::Message() << "kernel " << seed << ", width " << width);
            KernelClient client(family);
            client.kernel->SetRequiredSimdWidth(width);
            client.kernel->DeclareThreadGroupSize(kLanes, 1, 1);
            client.kernel->DeclareInput(0, SHADER_USAGE::ThreadID, SHADER_MASK::X);
            client.kernel->DeclareTemporaryRegisters(kFirstKept + TestTools::KeptValues::kRegisters);
            for (const uint32_t uav : {0, 2, 3, 4})
                client.kernel->DeclareUAVRaw(uav, IsCoherent(seed));
            client.kernel->DeclareUAVTyped(5, SHADER_RESOURCE_TYPE::Buffer,
                                           SHADER_RESOURCE_RETURN_TYPE::UnsignedInteger, IsCoherent(seed));
            client.kernel->DeclareUAVStructured(1, 4 * kPlaces, IsCoherent(seed));
            client.kernel->DeclareRawSharedMemory(0, 4 * kPlaces * kLanes, 4);
            client.kernel->DeclareStructuredSharedMemory(1, 4 * kGroupedPlaces, kLanes);
            // Seeds that leave 2 or 3 when divided by 4 get an address space. Seed 6 has FamC with
            // addresses of 8 bytes, while seed 10 has FamC with 4 bytes and jumps.
            const bool hasAddressSpace = family >= RenderCoreFamily::FamC,
                       hasWideAddresses = hasAddressSpace && seed / 4 % 2 != 0;
            client.input.addressBytes = hasWideAddresses ? 8 : 4;
            // The pointers are fetched once at the start, so nothing in the kernel may overwrite
            // r7 and r8.
            client.Write(
                "AddressOf r7.xy = g0\nAddressOf r8.xy = u2\n" +
                KernelText(seed, statements, {true, hasAddressSpace}, hasAddressSpace && seed / 8 % 2 != 0));
            ASSERT_EQ(client.Compile(), ErrorCode::Success);
            client.groupSize = {kLanes, 1, 1};
            client.mayCopyUndefined = true;
            client.Buffer(3) = Surface::Zeros(4 * kLanes);
            // Made anew for each width, because the kernel before has changed them.
            for (uint32_t i = 0; i < kBuffers; ++i)
                client.Buffer(i) = Surface::Buffer(Contents(i));
            AddViews(client);
            constexpr uint32_t kAddress = 0x10000000;
            // Both halves of a wide address are the same number, so the driver values can be
            // filled with it throughout, whichever half is read.
            const uint64_t address = (hasWideAddresses ? uint64_t{kAddress} << 32 : 0) + kAddress;
            // Has to follow the loop above, which replaces the whole surface.
            client.Buffer(1).stride = 4 * kPlaces;
            if (hasAddressSpace) {
                client.driverValues.emplace_back().fill(kAddress);
                client.units.memory[address] = client.Buffer(2).bytes;
            }
            client.Run({1, 1, 1});
            // The kernel changed u2 at its address and not in the buffer, so the contents are
            // brought back before they are compared.
            if (hasAddressSpace)
                client.Buffer(2).bytes = client.units.memory[address];
            ExpectResults(seed, statements, client.Buffer(3),
                          {client.Buffer(0), client.Buffer(1), client.Buffer(2)});
        }
    }
}

// The same statements as in OpenCL, but without pointers and structures: u1 and g1 are raw here,
// and a lane's places in them are found by bytes from r1. What varies for one seed is the
// optimizer level instead of the width.
TEST(RandomMemoryKernels, DoWhatTheyMeanInOpenGL)
{
    for (const uint32_t seed : kPrograms) {
        const std::vector<Statement> statements = StatementsOf(seed);
        const auto family =
            static_cast<RenderCoreFamily>(static_cast<uint32_t>(RenderCoreFamily::FamA) + seed % 4);
        for (const OPTIMIZER_LEVEL level :
             {OPTIMIZER_LEVEL::None, OPTIMIZER_LEVEL::Default, OPTIMIZER_LEVEL::Full}) {
            SCOPED_TRACE(testing::Message() << "kernel " << seed << ", level " << static_cast<int>(level));
            ComputeClient client(family, {kLanes, 1, 1});
            // The third argument goes through 8, 16 and 32. Together with the family and the last
            // flag this repeats after 4 * 3 * 2 = 24 seeds; seed 17 has FamB, 16 and true.
            TestTools::LimitThreads(*static_cast<CShaderCompiler*>(client.compiler), kLanes,
                                    8u << seed / 4 % 3, seed / 12 % 2 != 0);
            client.DeclareInput(0, SHADER_USAGE::ThreadID);
            client.program->DeclareTemporaryRegisters(kFirstKept + TestTools::KeptValues::kRegisters);
            for (uint32_t uav = 0; uav < 5; ++uav)
                client.program->DeclareUAVRaw(uav, IsCoherent(seed));
            client.program->DeclareUAVTyped(5, SHADER_RESOURCE_TYPE::Buffer, SURFACE_FORMAT::Undeclared, {},
                                            SHADER_RESOURCE_RETURN_TYPE::UnsignedInteger, IsCoherent(seed));
            for (uint32_t variable = 0; variable < 2; ++variable)
                client.program->DeclareTGSMRaw(variable, 4 * kPlaces * kLanes, 4);
            client.Write(KernelText(seed, statements, {false, false}));
            ASSERT_TRUE(client.Compile(nullptr, level));
            client.Buffer(3) = Surface::Zeros(4 * kLanes);
            for (uint32_t i = 0; i < kBuffers; ++i)
                client.Buffer(i) = Surface::Buffer(Contents(i));
            AddViews(client);
            client.mayCopyUndefined = true;
            client.Run({1, 1, 1});
            ExpectResults(seed, statements, client.Buffer(3),
                          {client.Buffer(0), client.Buffer(1), client.Buffer(2)});
        }
    }
}

} // namespace
} // namespace OXA
