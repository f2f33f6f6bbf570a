// Random compute programs that reach a few dwords of one memory in all the ways that there are: through
// several views, as resources, by pointers, in a byte or four dwords, in blocks of all lanes, with and
// without atomic operations. The model does one access after the other. Another thread counts meanwhile: no
// count may be older than one that was read before, and loops wait for the next ones. Lanes take numbers from
// the counter of a view, too.
//
// PROGRAMS=5000 tests more of them, FIRST=300 begins with that one.
#include "frontend/bytecode_text.h"
#include "frontend/compute_client.h"
#include "frontend/direct3d12_client.h"
#include "frontend/direct3d_client.h"
#include "frontend/pointer_client.h"
#include "shared/branching_program.h"
#include "shared/draws.h"
#include "shared/environment.h"
#include "shared/random_programs.h"

#include <array>

namespace OXA {
namespace {

using TestTools::BytecodeProgram;
using TestTools::ComputeClient;
using TestTools::MakeOperand;
using TestTools::Opcode;
using TestTools::OperandType;
using TestTools::PointerClient;
using TestTools::ProgramType;
using TestTools::SharedUnits;
using TestTools::Statement;
using TestTools::StatementGenerator;
using TestTools::Surface;
using TestTools::TokenList;

// Runs random programs and compares their memory with a model in C++. Each number in a generated
// statement stands for a burst of accesses: BurstOf expands it, Writer turns the burst into
// program text, and Lane does the same to plain arrays, so the two must agree in every step. Block
// does likewise for the accesses of whole threads. A Target derives the variant from the seed;
// RunShader, RunBytecode or RunKernel compiles the text, binds the views to one memory and runs
// it. FaultOf then compares, and ExpectOrder shrinks what fails.
constexpr uint32_t kLanes = 32, kPlaces = 4, kFactor = 1664525, kStep = 77;
// Far from 0, with which r10.z starts, so that the first number counts as newer in both
// directions. Counting down, the complement of 0x0FFFFFFF is 0xF0000000 and grows from there.
constexpr uint32_t kFirstNumber = 1 << 28; // of the view's counter

// Single bits, so that a table row can name several clients while a Target has one of them.
enum Client : uint32_t
{
    OpenGL = 1,
    Direct3D = 2, // which binds nothing for reading that programs write
    OpenCL = 4,
    All = 7,
};

// The bytes are in r3.x, and r1.x counts the dwords in front of the lane's. Pointers are in r4.
enum class Address
{
    // For place 3 of lane 2, the byte is 2 * 16 + 3 * 4 = 44, the element is 2 with byte 12 in it,
    // the dword is 2 * 4 + 3 = 11, and the texel is 2 with the place in its last channel.
    Byte,
    Element, // of a structure, and a byte in it
    Dword,
    Texel, // with all four dwords
    Pointer,
};

// The order is used twice: as index into the memories of a Lane, and for the pointers, which are
// in r7 plus this number.
enum Memory : uint32_t
{
    Buffer,
    Group,
    Private,
    MemoryCount,
};

// One way to reach a memory: the name in the text, how it is addressed, and the instructions for
// it. Rows with Address::Texel must not have atomics, since BurstOf gives them masks of several
// channels.
struct Way
{
    const char* name;
    uint32_t clients;
    Memory memory;
    Address address;
    const char* load;
    const char* store = nullptr; // nothing for resources
    bool hasAtomics = false;
};
// The rows for u and t all lead to the same bytes, which Bind sees to. A draw picks a row by its
// index, so a new row changes which program a seed stands for.
constexpr Way kWays[] = {
    {"u0", All, Buffer, Address::Byte, "LoadRaw", "StoreRaw", true},
    {"u1", OpenGL | Direct3D, Buffer, Address::Byte, "LoadRaw", "StoreRaw", true},
    {"u2", Direct3D | OpenCL, Buffer, Address::Element, "LoadStructured", "StoreStructured", true},
    {"u3", All, Buffer, Address::Dword, "LoadUavTyped", "StoreUavTyped", true},
    {"u6", All, Buffer, Address::Texel, "LoadUavTyped", "StoreUavTyped"},
    {"u6", OpenGL, Buffer, Address::Texel, "LoadTexelUav", "StoreUavTyped"},
    {"t0", OpenGL | OpenCL, Buffer, Address::Texel, "LoadTexel"},
    {"t1", OpenGL | OpenCL, Buffer, Address::Byte, "LoadRaw"},
    {"t2", OpenCL, Buffer, Address::Element, "LoadStructured"},
    {"u0", OpenCL, Buffer, Address::Pointer, "LoadElement", "StoreElement", true},
    {"g0", All, Group, Address::Byte, "LoadRaw", "StoreRaw", true},
    {"g0", OpenCL, Group, Address::Pointer, "LoadElement", "StoreElement", true},
    {"m0", OpenCL, Private, Address::Pointer, "LoadElement", "StoreElement"},
};

struct Atomic
{
    const char* name;
    const char* quietName; // without a result; nothing where there is no such operation
    // Gets what the memory holds and the lane's state, and returns what the memory holds
    // afterwards.
    uint32_t (*compute)(uint32_t old, uint32_t value);
};
// The two rows for CompareExchange must stay the last ones, in this order: WriteAccess knows them
// by their distance from the end and gives them other operands.
constexpr Atomic kAtomics[] = {
    {"Add", "Add", [](uint32_t a, uint32_t b) { return a + b; }},
    {"And", "And", [](uint32_t a, uint32_t b) { return a & b; }},
    {"Or", "Or", [](uint32_t a, uint32_t b) { return a | b; }},
    {"ExclusiveOr", "ExclusiveOr", [](uint32_t a, uint32_t b) { return a ^ b; }},
    {"MaximumUInt", "MaximumUInt", [](uint32_t a, uint32_t b) { return std::max(a, b); }},
    {"MinimumUInt", "MinimumUInt", [](uint32_t a, uint32_t b) { return std::min(a, b); }},
    {"MaximumInt", "MaximumInt", [](uint32_t a, uint32_t b) { return int32_t(a) > int32_t(b) ? a : b; }},
    {"MinimumInt", "MinimumInt", [](uint32_t a, uint32_t b) { return int32_t(a) < int32_t(b) ? a : b; }},
    {"Exchange", nullptr, [](uint32_t, uint32_t b) { return b; }},
    {"CompareExchange", "CompareStore", [](uint32_t a, uint32_t b) { return a == 0 ? b : a; }},
    {"CompareExchange", "CompareStore", [](uint32_t a, uint32_t) { return a; }}, // 0 for 0
};

// How to ask what the other thread has counted. Those that exchange nothing count as reads only for who
// looks.
struct Count
{
    uint32_t clients;
    const char* read;
};
// All leave the count in r6.x, where Note looks for it, and none changes it: an Or with 0 and an
// exchange of 0 for 0 keep the old value.
constexpr Count kCounts[] = {
    {All, "LoadRaw r6.x = 0, u4"},
    {All, "AtomicReturnOr r6.x, u4 = 0, 0"},
    {All, "AtomicReturnCompareExchange r6.x, u4 = 0, 0, 0"},
    {All, "LoadUavTyped r6.x = 0, u7"},
    {OpenGL, "LoadTexelUav r6.x = 0, u7"},
};

struct Access
{
    // The order matters. From AskCount on, a kind doesn't touch the lane's places or its state,
    // and both versions of Mix test for that with a comparison.
    enum Kind
    {
        Load,
        Store,
        Change,
        AskCount,
        AwaitCount,
        TakeNumber,
    };
    Kind kind = Load;
    const Way* way = nullptr;
    const Atomic* atomic = nullptr;
    bool isQuiet = false;
    const Count* count = nullptr;
    uint32_t place = 0, mask = 1; // of the dwords from there on
    uint32_t bytes = 4, byte = 0; // of an element, and where it lies in the first dword
    bool isPicked = false;        // the place, by the state

    // Bit 7 of the state moves the access one place further. The program does the same with r0.x,
    // so the address is known only when it runs.
    uint32_t PlaceFor(uint32_t state) const { return place + (isPicked ? state >> 7 & 1 : 0); }
};

// What one number stands for.
std::vector<Access> BurstOf(uint32_t value, Client client)
{
    // The value is the only source of the draws. Writer and Lane each call this for the same
    // statement and have to get the same burst, so nothing else may decide what is drawn.
    TestTools::Draws draws(value);
    // Draws again until a row fits. This ends only because each client has rows in both tables.
    const auto choose = [&](const auto& list) {
        for (;;)
            if (const auto& one = list[draws.Below(std::size(list))]; (one.clients & client) != 0)
                return &one;
    };
    std::vector<Access> burst(1 + draws.Below(5));
    for (Access& access : burst) {
        access.way = choose(kWays);
        access.count = choose(kCounts);
        access.kind = draws.Chance(8)  ? draws.Chance(3) ? Access::AwaitCount : Access::AskCount
                      : draws.Chance() ? Access::Load
                                       : Access::Store;
        if (client == Direct3D && draws.Chance(12))
            access.kind = Access::TakeNumber;
        // Stores become atomic operations where the way has them. Behind that, a store that is
        // left on a resource becomes a load, as there is no instruction for it.
        if (access.kind == Access::Store && access.way->hasAtomics && draws.Chance())
            access.kind = Access::Change;
        if (access.kind == Access::Store && !access.way->store)
            access.kind = Access::Load;
        access.atomic = &kAtomics[draws.Below(std::size(kAtomics))];
        // An operation without a quiet name always returns its result.
        access.isQuiet = access.atomic->quietName && draws.Chance();
        if (access.way->address == Address::Texel) {
            // Typed stores write the whole texel, while loads may take any channels but at least
            // one. The place stays 0, as the texel begins with the lane's first dword.
            access.mask = access.kind == Access::Store ? 15 : 1 + draws.Below(15);
            continue;
        }
        access.isPicked = draws.Chance(4);
        // A picked place may move by one, so the last one is kept free: place is then at most 2
        // and reaches 3.
        const uint32_t room = kPlaces - access.isPicked;
        access.place = draws.Below(room);
        // Atomic operations and single dword elements take one whole dword, which is what the
        // defaults of mask and bytes say.
        if (access.kind == Access::Change || access.way->address == Address::Dword || !draws.Chance(3))
            continue;
        if (access.way->address == Address::Pointer && draws.Chance()) {
            access.bytes = 1 + draws.Below(2);
            // The bytes stay within one dword: a single byte begins at 0 to 3, a pair at 0 to 2,
            // so a pair may also begin at an odd address.
            access.byte = draws.Below(5 - access.bytes);
        } else {
            // Consecutive dwords from the place on. With room 4 and place 1 the draw is 0 to 2 and
            // the mask 1, 3 or 7, so the last dword is place 3 at most.
            access.mask = (2u << draws.Below(room - access.place)) - 1;
        }
    }
    return burst;
}

// The model of one lane. Its state begins as r0.x does and takes in each value that the lane
// reads, so a wrong value anywhere also changes what is written and which ways are taken later.
struct Lane
{
    uint32_t state;
    Client client;
    std::array<std::array<uint32_t, kPlaces>, MemoryCount> memories = {};
    uint32_t numbers = 0; // that it has taken

    // The multiplication makes the order of the values count, too. WriteAccess has the factor as
    // 1664525 in its text, and kStep as 77.
    void Read(uint32_t value) { state = state * kFactor + value; }
    // Must do the accesses in the order and with the values of Writer::Mix.
    void Mix(uint32_t value)
    {
        for (const Access& access : BurstOf(value, client)) {
            numbers += access.kind == Access::TakeNumber;
            // The counts depend on timing and so never enter the state. The program checks them
            // itself and reports in r10.y.
            if (access.kind >= Access::AskCount)
                continue;
            // Taken before the state changes, as the program reckons the address in front of the
            // access.
            uint32_t* const place = &memories[access.way->memory][access.PlaceFor(state)];
            if (access.kind == Access::Change) {
                // The operation gets the state from before the result is read into it.
                const uint32_t old = *place;
                *place = access.atomic->compute(old, state);
                if (!access.isQuiet)
                    Read(old);
            }
            // A store writes state + i into dword i, from the state at its beginning. The loop is
            // passed over for atomic operations, which are done above.
            for (uint32_t i = 0, written = state; i < kPlaces && access.kind != Access::Change; ++i) {
                if (!(access.mask >> i & 1))
                    continue;
                uint8_t* const bytes = reinterpret_cast<uint8_t*>(place + i) + access.byte;
                // Begins with 0 for loads, so that a byte or a word is extended with zeros.
                uint32_t number = access.kind == Access::Store ? written + i : 0;
                if (access.kind == Access::Store) {
                    std::memcpy(bytes, &number, access.bytes);
                    continue;
                }
                std::memcpy(&number, bytes, access.bytes);
                Read(number);
            }
            // Whatever writes moves the state on, so that two stores in a row to the same place
            // differ and their order shows.
            state += access.kind == Access::Load ? 0 : kStep;
        }
    }
    bool Has(uint32_t bits, uint32_t) const { return (state & bits) != 0; }
};

// The state is in r0.x. Of the lane's places, r1.x is the first dword and r1.y the first byte. The numbers 0
// to 3 are in r2, and in r7 to r9 pointers to the buffer, the group's memory and the lane's own. The last
// count is in r10.x, and r10.y tells whether one was older than the one before. So it is with the last number
// of the view's counter in r10.z: where it counts down, its complement grows.
class Writer : public TestTools::BranchingText
{
public:
    Writer(Client client, bool countsDown)
        : BranchingText("r3.x", 11), client_(client), countsDown_(countsDown)
    {
    }

    // The counterpart of Lane::Mix: one piece of text for each access, in the same order.
    std::string Mix(uint32_t value) const override
    {
        std::string text;
        for (const Access& access : BurstOf(value, client_))
            text += access.kind == Access::TakeNumber ? WriteNumber()
                    : access.kind >= Access::AskCount ? WriteCount(access)
                                                      : WriteAccess(access);
        return text;
    }

private:
    // That the value in r6.x is newer than the last one of its kind.
    static std::string Note(const std::string& last)
    {
        // An equal value is a fault as well: after a last count of 5, another 5 sets r6.y. The Or
        // keeps a fault in r10.y to the end of the program, whatever follows.
        return "CompareUInt.GreaterEqual r6.y = " + last + ", r6.x\nOr r10.y = r10.y, r6.y\nMove " + last +
               " = r6.x\n";
    }

    // The complement turns a falling counter into a growing one, so that Note serves both:
    // 0x0FFFFFFF and 0x0FFFFFFE become 0xF0000000 and 0xF0000001.
    std::string WriteNumber() const
    {
        return (countsDown_ ? "CounterDecrement r6.x, u2 =\nExclusiveOr r6.x = r6.x, -1\n"
                            : "CounterIncrement r6.x, u2 =\n") +
               Note("r10.z");
    }

    static std::string WriteCount(const Access& access)
    {
        const std::string read = std::string(access.count->read) + "\n", note = Note("r10.x");
        if (access.kind == Access::AskCount)
            return read + note;
        // Waits until the count is at least 3 beyond the last one: after 5 the loop ends with 8.
        // The read is in the loop and must be done anew each time, as an old value would keep it
        // going.
        return "AddInt r6.z = r10.x, 3\nLoop\n" + read +
               "CompareUInt.GreaterEqual r6.w = r6.x, r6.z\nBreakConditional.NonZero r6.w\nEndLoop\n" + note;
    }

    // Builds the address in r3 and r4, then the instruction, then what Lane does to the state.
    // Loads put their values into r6, stores take theirs from r5.
    static std::string WriteAccess(const Access& access)
    {
        const Way& way = *access.way;
        const bool isPointer = way.address == Address::Pointer, isTexel = way.address == Address::Texel;
        std::string text = "Move r3.x = " + std::to_string(access.place) + "\n", address, channels;
        // The same as Access::PlaceFor, with r0.x as the state.
        if (access.isPicked)
            text += "ShiftRightLogical r3.y = r0.x, 7\nAnd r3.y = r3.y, 1\nAddInt r3.x = r3.x, r3.y\n";
        if (way.address == Address::Dword)
            text += "AddInt r3.x = r3.x, r1.x\n";
        else
            text += "ShiftLeft r3.x = r3.x, 2\n";
        // Group memory and buffer are shared by the lanes and need the lane's own offset. Elements
        // have the lane as their index, and private memory begins anew for each lane.
        if (way.address == Address::Byte || (isPointer && way.memory != Private))
            text += "AddInt r3.x = r3.x, r1.y\n";
        switch (way.address) {
        case Address::Byte:
        case Address::Dword:
            address = "r3.x";
            break;
        case Address::Element:
            // Atomic operations want element and byte in one operand, the others want two.
            address = access.kind == Access::Change ? "r4.xy" : "v0.x, r3.x";
            text += "Move r4.x = v0.x\nMove r4.y = r3.x\n";
            break;
        case Address::Texel:
            address = "v0.xxxx";
            // A texel is found by the lane's number alone, so the place that was written above
            // isn't needed.
            text.clear();
            break;
        case Address::Pointer:
            address = "r4.xy";
            const std::string pointer = "r" + std::to_string(7 + way.memory);
            // The second dword of the pointer is taken over unchanged; only the first one moves.
            text += "AddInt r3.x = r3.x, " + std::to_string(access.byte) + "\nAddInt r4.x = r3.x, " +
                    pointer + ".x\nMove r4.y = " + pointer + ".y\n";
        }
        // Mask 7 gives xyz. Channel i belongs to the dword i behind the place.
        for (uint32_t i = 0; i < kPlaces; ++i)
            if (access.mask >> i & 1)
                channels += "xyzw"[i];
        const std::string name = way.name, size = !isPointer ? "\n" : access.bytes == 4 ? ", 4\n" : ", 0\n";
        const char* const load = access.bytes == 1 ? "LoadByte" : access.bytes == 2 ? "LoadWord" : way.load;
        const char* const store = access.bytes == 1   ? "StoreByte"
                                  : access.bytes == 2 ? "StoreWord"
                                                      : way.store;
        // One step for each channel, in rising order, as Lane::Read is called in the model.
        std::string results;
        for (const char channel : channels)
            results += std::string("MultiplyAddUInt r0.x = r0.x, 1664525, r6.") + channel + "\n";
        if (access.kind == Access::Load)
            return text + load + " r6." + channels + " = " + address + ", " + name + size + results;
        const std::string step = "AddInt r0.x = r0.x, 77\n";
        // r2 holds 0 to 3, so r5 has state + i in channel i, as in Lane::Mix.
        if (access.kind == Access::Store)
            return text + "AddInt r5 = r0.x, r2\n" + store + " " + name +
                   (isTexel || way.address == Address::Dword ? "" : "." + channels) + " = " + address +
                   ", r5" + size + step;

        // Of 11 rows, the one with index 9 compares with 0 and writes the state, and the one with
        // index 10 writes 0 over 0. The others take just the state.
        const uint32_t number = static_cast<uint32_t>(access.atomic - kAtomics);
        const std::string data = number + 1 == std::size(kAtomics)   ? "0, 0\n"
                                 : number + 2 == std::size(kAtomics) ? "0, r0.x\n"
                                                                     : "r0.x\n";
        // Pointer operations keep their name when nobody wants the result and write to null, while
        // those on views have a quiet name of their own.
        if (isPointer)
            return text + "MemoryAtomic" + access.atomic->name + (access.isQuiet ? " null" : " r6.x") +
                   " = " + name + ", " + address + ", " + data + (access.isQuiet ? "" : results) + step;
        return text + "Atomic" +
               (access.isQuiet ? access.atomic->quietName + std::string(" ")
                               : "Return" + std::string(access.atomic->name) + " r6.x, ") +
               name + " = " + address + ", " + data + (access.isQuiet ? "" : results) + step;
    }

    const Client client_;
    const bool countsDown_;
};

// What all lanes of a thread read or write at once behind a statement, in the places that are theirs
// together: one value of all lanes follows the other. The buffer is a picture, too, in which a thread has
// four rows of a dword for each lane. Every value has a row there, or all of them fill a block.
struct Block
{
    enum Form : uint32_t
    {
        Run,
        Row,
        Picture,
        FormCount,
    };
    uint32_t width; // of the thread
    Form form = Run;
    // 0 means that there is no block behind this statement. Text and Follow then do nothing.
    uint32_t values = 0; // of each lane
    uint32_t bytes = 4;  // of a value
    bool isRead = false;

    // Draws from the statement's value, so that TextOf and FaultOf, which build their own Blocks,
    // get the same one.
    Block(const Statement& statement, Client client, uint32_t width) : width(width)
    {
        if (client != OpenCL || width > 16 || statement.value % 4 == 0) // wider threads have none
            return;
        TestTools::Draws draws(statement.value);
        form = static_cast<Form>(draws.Below(FormCount));
        bytes = 4u >> draws.Below(form == Picture ? 3 : 2);
        if (form == Picture) { // whose rows have up to 32 bytes
            // Sixteen lanes have at most 2 bytes each here. Four values of each lane then fill
            // four rows of 16 * 2 = 32 bytes.
            bytes = std::min(bytes, 32 / width);
            // 128 bytes are four full rows. Eight lanes with 4 bytes can have 4 values each, with
            // 1 byte up to 16.
            values = std::min(4u << draws.Below(3), 128 / (width * bytes));
        } else {
            // A row holds one value of each lane, and there are four rows. A run has at most 16
            // bytes for each lane, which is the size of its places: 4 dwords or 8 words.
            values = form == Row ? 1 + draws.Below(4) : std::min(1u << draws.Below(4), 16 / bytes);
        }
        isRead = draws.Chance();
    }

    std::string Text() const
    {
        if (values == 0)
            return "";
        // Where the first lane begins, all do.
        const std::string place = form == Run ? "AddInt r4.x = r7.x, r1.y\nMove r4.y = r7.y\n"
                                              : "Move r4.x = 0\nShiftRightLogical r4.y = v0.x, " +
                                                    std::to_string(std::countr_zero(width)) +
                                                    "\nShiftLeft r4.y = r4.y, 2\n";
        // The place in r4 is the same for all lanes of a thread. For lane 20 in a thread of 8, the
        // picture begins in row (20 >> 3) << 2 = 8.
        return place + (isRead ? Read() : Write());
    }

    // Reads change only states and writes only memory, and no two values share a byte, so lanes
    // can be followed one by one. Neither adds kStep, and the text doesn't either.
    void Follow(std::vector<Lane>& lanes) const
    {
        for (uint32_t lane = 0; lane < lanes.size(); ++lane)
            for (uint32_t i = 0; i < values; ++i) {
                // First the bytes of the threads in front, then the place within this one. Lane 9
                // in threads of 8 begins with 1 * 8 * 16 = 128.
                const uint32_t byte = lane / width * width * kBytes + ByteOf(lane % width, i);
                // A byte often belongs to the places of another lane than the one that reads or
                // writes it.
                auto* const memory = reinterpret_cast<uint8_t*>(&lanes[byte / kBytes].memories[Buffer]);
                uint32_t value = isRead ? 0 : lanes[lane].state + i;
                if (!isRead) {
                    std::memcpy(memory + byte % kBytes, &value, bytes);
                    continue;
                }
                std::memcpy(&value, memory + byte % kBytes, bytes);
                lanes[lane].Read(value);
            }
    }

private:
    static constexpr uint32_t kBytes = 4 * kPlaces; // of a lane's places

    // In the places of the thread.
    uint32_t ByteOf(uint32_t lane, uint32_t value) const
    {
        // Take value 1 of lane 3 in a thread of 8, with 2 bytes each: it is element 11. A run has
        // it at byte 22, a row at 32 + 6 = 38. A picture with 4 values has 8 columns, which gives
        // row 1, column 3 and byte 38; with 8 values it has 16 columns and byte 22.
        const uint32_t pitch = 4 * width, columns = values * width / 4, element = value * width + lane;
        switch (form) {
        case Run:
            return element * bytes;
        case Row:
            return value * pitch + lane * bytes;
        default:
            return element / columns * pitch + element % columns * bytes;
        }
    }

    // For example Block4Elements16Bit for a picture with 4 words, or BufferRunWide16 for a run
    // with 8.
    std::string Name() const
    {
        const std::string bits = std::to_string(8 * bytes);
        if (form == Picture)
            return "Block" + std::to_string(values) + (bytes < 4 ? "Elements" + bits + "Bit" : "");
        return std::string(form == Row ? "SurfaceRow" : "BufferRun") + (values > 4 ? "Wide" : "") +
               (bytes == 2 ? "16" : "");
    }
    // Both are the same memory: u0 as plain bytes, u1 as the picture with rows.
    std::string View() const { return form == Run ? "u0" : "u1"; }
    std::string Size() const
    {
        return form == Picture ? ", " + std::to_string(values * width / 4) + ", 4" : "";
    }
    // Blocks have r16 to r19: at most 16 values, four to a register. Programs declare 20
    // temporaries for that reason.
    static std::string Register(uint32_t number) { return "r" + std::to_string(16 + number); }
    // That the last register has.
    std::string Channels() const { return std::string("xyzw").substr(0, (values - 1) % 4 + 1); }

    // Needs at least one value, since values - 1 would wrap. Text returns before that. The numbers
    // enter the state value by value, as in Follow.
    std::string Read() const
    {
        const uint32_t last = (values - 1) / 4;
        std::string results, numbers;
        for (uint32_t i = 0; i <= last; ++i) {
            const std::string channels = i == last ? Channels() : "xyzw", reg = Register(i) + ".";
            results += (i == 0 ? " " : ", ") + reg + channels;
            for (const char channel : channels)
                numbers += "MultiplyAddUInt r0.x = r0.x, 1664525, " + reg + channel + "\n";
        }
        return "Read" + Name() + results + " = r4.xy, " + View() + Size() + "\n" + numbers;
    }
    // Value i is state + i: the first register adds r2 with its 0 to 3, the later ones add 4, 8 or
    // 12 to the first.
    std::string Write() const
    {
        std::string numbers, data;
        for (uint32_t i = 0; i <= (values - 1) / 4; ++i) {
            numbers += "AddInt " + Register(i) + " = " +
                       (i == 0 ? "r0.x, r2" : Register(0) + ", " + std::to_string(4 * i)) + "\n";
            data += ", " + Register(i);
        }
        return numbers + "Write" + Name() + " " + View() + "." + Channels() + " = r4.xy" + Size() + data +
               "\n";
    }
};

// All choices follow from the seed, by different divisors, so that successive seeds combine them
// in different ways and a failing seed can be repeated.
struct Target
{
    uint32_t seed;
    RenderCoreFamily family;
    OPTIMIZER_LEVEL level; // follows from the seed as well
    Client client;

    // Seeds 0 to 2 have 8 lanes, 3 to 5 have 16, 6 to 8 have 32, and then it begins again.
    uint32_t Width() const { return 8u << seed / 3 % 3; }
    // For OpenCL; 0 where pointers name a place in the binding table.
    uint32_t AddressBytes() const { return family < RenderCoreFamily::FamC ? 0 : seed / 9 % 3 * 4; }
    // Others may write the views, too.
    bool IsCoherent() const { return seed / 2 % 4 == 0; }
    bool HasFewRegisters() const { return seed / 27 % 2 != 0; }
    // Of Direct3D 12, which is there for these.
    bool IsPipeline() const
    {
        return (family == RenderCoreFamily::FamB || family == RenderCoreFamily::FamC) && seed / 9 % 2 != 0;
    }
    bool CountsDown() const { return seed % 2 != 0; }
};

// The registers at the start are those on which WriteAccess and Block rely. Group and private
// memory are set to 0 here, as the model's are.
std::string TextOf(const Target& target, const std::vector<Statement>& statements)
{
    Writer writer(target.client, target.CountsDown());
    std::string text = R"(
        ShiftLeft r1.x = v0.x, 2
        ShiftLeft r1.y = v0.x, 4
        Move r2.x = 0
        Move r2.y = 1
        Move r2.z = 2
        Move r2.w = 3
        Move r5 = 0
        Move r10 = 0
        StoreRaw g0 = r1.y, r5
        )";
    if (target.client == OpenCL)
        text += "AddressOf r7.xy = u0\nAddressOf r8.xy = g0\nAddressOf r9.xy = m0\n"
                "StoreElement m0 = r9.xy, r5, 4\n";
    // The first state, which FaultOf gives to its lanes as well.
    text += "MultiplyAddUInt r0.x = v0.x, 40503, " + std::to_string(target.seed) + "\n";
    // The order is statement, wait, block, and FaultOf follows it in the same way.
    for (const Statement& statement : statements)
        text += writer.Write({statement}) + "Synchronise.group.shared\n" +
                Block(statement, target.client, target.Width()).Text();
    // Two dwords for each lane: the state, and in the second one whether a count was too old.
    return text + "ShiftLeft r3.x = v0.x, 3\nMove r0.y = r10.y\nStoreRaw u5.xy = r3.x, r0\n";
}

// Half of the places hold 0, which atomic operations may look for.
uint32_t Filling(uint32_t dword) { return dword % 2 ? 0x9E3779B9 * (dword + 1) : 0; }

// By their place in the binding table: where the views begin, and the resources.
void Bind(SharedUnits& units, uint32_t views, uint32_t resources)
{
    std::vector<uint32_t> dwords(kLanes * kPlaces);
    for (uint32_t i = 0; i < dwords.size(); ++i)
        dwords[i] = Filling(i);
    // These only describe a format. Their bytes are cleared because the memory is that of another
    // surface.
    const auto typed = [](uint32_t texels, uint32_t components) {
        Surface surface = Surface::Typed({texels}, components);
        surface.bytes.clear();
        return surface;
    };
    units.surfaces[views] = Surface::Buffer(dwords);
    units.surfaces[views + 1] = units.surfaces[resources + 1] = Surface::Zeros(0);
    units.surfaces[views + 2] = units.surfaces[resources + 2] = Surface::Structured({}, 4 * kPlaces);
    units.surfaces[views + 3] = typed(kLanes * kPlaces, 1);
    units.surfaces[views + 6] = units.surfaces[resources] = typed(kLanes, kPlaces);
    // Leads all these to the surface of u0, so that a write through one is seen by the others.
    for (const uint32_t view :
         {views + 1, views + 2, views + 3, views + 6, resources, resources + 1, resources + 2})
        units.views[view] = views;
    // Begins with 1, as a first count of 0 wouldn't be newer than the 0 in r10.x.
    units.surfaces[views + 4] = Surface::Buffer({1, 0, 0, 0});
    units.surfaces[views + 7] = typed(1, kPlaces);
    units.views[views + 7] = views + 4;
    units.surfaces[views + 5] = Surface::Zeros(8 * kLanes);
    // The other thread. It is called after this function has returned, so it keeps a copy of
    // views. Each call adds one to the count, which is why two reads in a row may not give the
    // same number.
    units.meanwhile = [views](SharedUnits& shared) {
        // Programs have no fences here. In question is the order in which memory is reached, by whatever way.
        shared.unseenMemory.ShowWhere([](const auto&) { return true; });
        uint32_t count = shared.surfaces[views + 4].Dword(0) + 1;
        std::memcpy(shared.surfaces[views + 4].bytes.data(), &count, sizeof count);
    };
}

// Direct3D: of the view with elements. The first chips have it in a buffer of its own.
uint32_t& CounterOf(const Target& target, SharedUnits& units, uint32_t views)
{
    Surface& first = units.surfaces[TestTools::kFirstCounter + 2];
    if (target.family != RenderCoreFamily::FamA)
        return units.surfaces[views + 2].counter;
    // Makes room for the counter on the first call. Later calls find the same size and leave the
    // value alone, so that FaultOf can read what the program has counted.
    first.bytes.resize(sizeof(uint32_t));
    return *reinterpret_cast<uint32_t*>(first.bytes.data());
}

// Returns the first difference, or an empty text where there is none.
std::string FaultOf(const Target& target, const std::vector<Statement>& statements, SharedUnits& units,
                    uint32_t views)
{
    std::vector<Lane> lanes;
    for (uint32_t i = 0; i < kLanes; ++i) {
        lanes.push_back({i * 40503 + target.seed, target.client});
        for (uint32_t place = 0; place < kPlaces; ++place)
            lanes.back().memories[Buffer][place] = Filling(i * kPlaces + place);
    }
    // Within a statement a lane reaches just its own places, so the lanes can be followed one
    // after the other. Blocks go across lanes and come when all have done the statement.
    for (const Statement& statement : statements) {
        for (Lane& lane : lanes)
            TestTools::Follow({statement}, lane);
        Block(statement, target.client, target.Width()).Follow(lanes);
    }
    uint32_t numbers = 0;
    for (const Lane& lane : lanes)
        numbers += lane.numbers;
    // Counting down wraps on purpose: 5 numbers make 2^28 + (0 - 5) = 2^28 - 5. Which lane got
    // which number is open, so only the total is compared.
    if (const uint32_t expected = kFirstNumber + (target.CountsDown() ? 0 - numbers : numbers);
        target.client == Direct3D && CounterOf(target, units, views) != expected)
        return "the view has counted to another number";
    for (uint32_t i = 0; i < kLanes; ++i) {
        const Lane& lane = lanes[i];
        const std::string name = "lane " + std::to_string(i) + ": ";
        // Asked before the state, as this flag tells more exactly what went wrong.
        if (units.surfaces[views + 5].Dword(2 * i + 1) != 0)
            return name + "a count is older than the one before";
        if (units.surfaces[views + 5].Dword(2 * i) != lane.state)
            return name + "another state";
        // Only the buffer is compared. Wrong values in group or private memory show through the
        // state of a lane that loads them.
        for (uint32_t place = 0; place < kPlaces; ++place)
            if (units.surfaces[views].Dword(i * kPlaces + place) != lane.memories[Buffer][place])
                return name + "another dword " + std::to_string(place);
    }
    return "";
}

// Kept apart from the other faults, so that ExpectOrder doesn't turn one kind into the other while
// it shrinks.
constexpr char kNoKernel[] = "it doesn't compile";

std::string RunKernel(const Target& target, const std::vector<Statement>& statements)
{
    PointerClient client(target.family, target.AddressBytes());
    client.level = target.level;
    client.kernel->SetRequiredSimdWidth(target.Width());
    client.kernel->DeclareThreadGroupSize(kLanes, 1, 1);
    client.kernel->DeclareInput(0, SHADER_USAGE::ThreadID, SHADER_MASK::X);
    client.kernel->DeclareTemporaryRegisters(20);
    // The view with the count is coherent in any case, because another thread writes it during the
    // run. The same goes for u7 below, which shows the same memory.
    for (const uint32_t uav : {0, 4, 5})
        client.kernel->DeclareUAVRaw(uav, uav == 4 || target.IsCoherent());
    // The picture of which Block writes and reads rows.
    client.kernel->DeclareUAVTyped(1, SHADER_RESOURCE_TYPE::Texture2D,
                                   SHADER_RESOURCE_RETURN_TYPE::UnsignedInteger, target.IsCoherent());
    client.kernel->DeclareUAVStructured(2, 4 * kPlaces, target.IsCoherent());
    for (const uint32_t uav : {3, 6, 7})
        client.kernel->DeclareUAVTyped(uav, SHADER_RESOURCE_TYPE::Buffer,
                                       SHADER_RESOURCE_RETURN_TYPE::UnsignedInteger,
                                       uav == 7 || target.IsCoherent());
    client.kernel->DeclareResource(0, SHADER_RESOURCE_TYPE::Buffer,
                                   SHADER_RESOURCE_RETURN_TYPE::UnsignedInteger);
    client.kernel->DeclareRawResource(1);
    client.kernel->DeclareStructuredResource(2, 4 * kPlaces);
    client.kernel->DeclareRawSharedMemory(0, 4 * kPlaces * kLanes, 4);
    client.kernel->DeclareRawPrivateMemory(0, 4 * kPlaces, 4);
    client.Write(TextOf(target, statements));
    if (!Ok(client.Compile()))
        return kNoKernel;
    client.groupSize = {kLanes, 1, 1};
    client.mayCopyUndefined = true;
    client.Bind(0, {});
    Bind(client.units, PointerClient::kFirstUAV,
         TestTools::PlainLayout()[SHADER_TYPE::Compute].firstResource);
    // The same pitch as in Block::ByteOf: a dword for each lane of a thread, so 32 bytes for 8
    // lanes.
    client.Buffer(1).pitch = 4 * target.Width();
    if (client.HasAddressSpace()) { // which leads to the same buffer
        TestTools::PipelinePlaces& places = client.units.pipeline.emplace();
        for (uint32_t place = 0; place < 240; ++place)
            places.table[place] = place;
        places.samplers[0] = 0;
        // The address has to be taken before the memory is cleared. From then on it leads to the
        // surface that the views share.
        places.addresses[client.units.memory.begin()->first] = PointerClient::kFirstUAV;
        client.units.memory.clear();
    }
    client.Run({1, 1, 1});
    return FaultOf(target, statements, client.units, PointerClient::kFirstUAV);
}

std::string RunShader(const Target& target, const std::vector<Statement>& statements)
{
    ComputeClient client(target.family, {kLanes, 1, 1});
    auto& compiler = *static_cast<CShaderCompiler*>(client.compiler);
    // Must come before Compile, which then has to take the width that the seed asks for.
    TestTools::LimitThreads(compiler, kLanes, target.Width(), target.HasFewRegisters());
    client.DeclareInput(0, SHADER_USAGE::ThreadID);
    client.program->DeclareTemporaryRegisters(20);
    for (const uint32_t uav : {0, 1, 4, 5})
        client.program->DeclareUAVRaw(uav, uav == 4 || target.IsCoherent());
    // There is no u2 here, as no row of kWays offers it to OpenGL.
    for (const uint32_t uav : {3, 6, 7})
        client.program->DeclareUAVTyped(uav, SHADER_RESOURCE_TYPE::Buffer, SURFACE_FORMAT::Undeclared, {},
                                        SHADER_RESOURCE_RETURN_TYPE::UnsignedInteger,
                                        uav == 7 || target.IsCoherent());
    client.program->DeclareResource(0, SHADER_RESOURCE_TYPE::Buffer,
                                    SHADER_RESOURCE_RETURN_TYPE::UnsignedInteger);
    client.program->DeclareResource(1, SHADER_RESOURCE_TYPE::Buffer, SHADER_RESOURCE_RETURN_TYPE::Raw);
    client.program->DeclareTGSMRaw(0, 4 * kPlaces * kLanes, 4);
    client.Write(TextOf(target, statements));
    if (!client.Compile(nullptr, target.level))
        return kNoKernel;
    Bind(client.units, ComputeClient::kFirstUAV,
         TestTools::PlainLayout()[SHADER_TYPE::Compute].firstResource);
    client.mayCopyUndefined = true;
    client.Run({1, 1, 1});
    return FaultOf(target, statements, client.units, ComputeClient::kFirstUAV);
}

BytecodeProgram BytecodeOf(const Target& target, const std::vector<Statement>& statements)
{
    constexpr uint32_t kCoherent = 1 << 16, kHasCounter = 1 << 23, kBuffer = 1 << 11, kUInts = 0x4444;
    BytecodeProgram program(ProgramType::Compute);
    program.Add(Opcode::DclInput, {MakeOperand(OperandType::InputThreadId, TestTools::Mask(1))});
    program.Add(Opcode::DclTemps, {}, {.words = {20}});
    program.Add(Opcode::DclThreadGroup, {}, {.words = {kLanes, 1, 1}});
    program.Add(Opcode::DclTgsmRaw, {MakeOperand(OperandType::ThreadGroupSharedMemory, 0, {0})},
                {.words = {4 * kPlaces * kLanes}});
    for (uint32_t uav = 0; uav < 8; ++uav) {
        const TokenList view = MakeOperand(OperandType::UnorderedAccessView, 0, {uav});
        // u4 and u7 are what the other thread writes. They are coherent for each seed.
        const uint32_t flags = uav == 4 || uav == 7 || target.IsCoherent() ? kCoherent : 0;
        // Must fit what Bind puts there and what kWays does: u2 has elements and the counter, u3,
        // u6 and u7 are typed, the others are raw.
        if (uav == 2)
            program.Add(Opcode::DclUavStructured, {view},
                        {.controls = flags | kHasCounter, .words = {4 * kPlaces}});
        else if (uav == 3 || uav >= 6)
            program.Add(Opcode::DclUavTyped, {view}, {.controls = flags | kBuffer, .words = {kUInts}});
        else
            program.Add(Opcode::DclUavRaw, {view}, {.controls = flags});
    }
    AddText(program, TextOf(target, statements));
    return program.Add(Opcode::Ret);
}

std::string RunBytecode(const Target& target, const std::vector<Statement>& statements)
{
    constexpr uint32_t kViews = TestTools::kFirstView, kAddress = 0x40000, kRoot = 1;
    BytecodeProgram program = BytecodeOf(target, statements);
    SharedUnits units;
    Bind(units, kViews, TestTools::kFirstResource);
    // After Bind, which replaces the surface that holds the counter on most families.
    CounterOf(target, units, kViews) = kFirstNumber;
    if (target.family == RenderCoreFamily::FamD)
        units.surfaces[kViews + 2].stride = 0;
    // Serves both clients. The one for Direct3D 12 has the pipeline as a further argument to
    // compile with, and the pack is empty for the other.
    const auto run = [&](auto& client, auto... pipeline) {
        TestTools::LimitThreads(*client.compiler, kLanes, target.Width(), target.HasFewRegisters());
        SCompilerOutputCommon* output = nullptr;
        if (!client.functions.compileComputeShader(client.compiler, program.Tokens(), pipeline..., nullptr,
                                                   nullptr, target.level, &output))
            return false;
        // Pipelines begin with what the client has prepared.
        constexpr uint32_t kPrepared = sizeof...(pipeline) != 0 ? 2 : 0;
        std::vector<uint32_t> shared(8 * kPrepared);
        // The first dword that the program gets is the address of the view that isn't in the
        // table.
        if (!shared.empty())
            shared[0] = kAddress;
        TestTools::RunThreadGroup(TestTools::PlatformOf(target.family),
                                  *reinterpret_cast<const SCompilerOutputComputeShader_FamA*>(output),
                                  Surface::Buffer(shared).bytes, {}, units, kPrepared, true);
        client.functions.deleteComputeOutput(&output);
        return true;
    };
    bool compiles = false;
    if (target.IsPipeline()) { // one of the views has no place in the table
        using Kind = SPipelineBinding::Kind;
        TestTools::Direct3D12Client client(target.family);
        client.BindAddress(SD3D12RootParameter::Type::UnorderedAccessView, kRoot);
        client.Bind(D3D12RangeType::UnorderedAccessViews, Kind::UnorderedAccessViews, 0, 1, kViews);
        // The two ranges leave out u1, which is reached by its address instead. It still has to be
        // the same memory as u0, so the address leads to kViews.
        client.Bind(D3D12RangeType::UnorderedAccessViews, Kind::UnorderedAccessViews, 2, 6, kViews + 2);
        TestTools::PipelinePlaces& places = units.pipeline.emplace();
        for (uint32_t place = 0; place < 240; ++place)
            places.table[place] = place;
        places.addresses[kAddress] = kViews;
        compiles = run(client, client.Pipeline());
    } else {
        TestTools::Direct3DClient client(target.family);
        compiles = run(client);
    }
    return compiles ? FaultOf(target, statements, units, kViews) : kNoKernel;
}

void ExpectOrder(Client client)
{
    TestTools::ExpectNoFaultsOnFamilies(
        24, [client](uint32_t seed, RenderCoreFamily family, OPTIMIZER_LEVEL level) -> std::string {
            std::vector<Statement> statements;
            // Takes only kinds up to kLoop at the outermost level, where no loop is around them.
            for (const Statement& statement : StatementGenerator(seed).Block(2))
                if (statement.kind <= Statement::kLoop)
                    statements.push_back(statement);
            const Target target{seed, family, level, client};
            // Captures the statements by reference, so each call judges what is left of them. An
            // exception counts as a fault with its own text and can be shrunk as well.
            const auto fault = [&]() -> std::string {
                try {
                    return client == OpenCL     ? RunKernel(target, statements)
                           : client == Direct3D ? RunBytecode(target, statements)
                                                : RunShader(target, statements);
                } catch (const std::exception& error) {
                    return error.what();
                }
            };
            const std::string first = fault();
            if (first.empty())
                return "";
            // Without their loops, breaks lead nowhere.
            TestTools::Shrink(statements, [&] {
                // A smaller program is kept if it still fails and if it agrees with the first one
                // in whether it compiles. The fault itself may be another one.
                const std::string now = fault();
                return !now.empty() && (now == kNoKernel) == (first == kNoKernel);
            });
            // Reports the fault of the whole program, then that of the shrunk one, followed by its
            // text.
            return first + ", then " + fault() + "\n" + TextOf(target, statements);
        });
}

TEST(RandomAccessOrder, IsThatOfTheProgramInOpenGL) { ExpectOrder(OpenGL); }
TEST(RandomAccessOrder, IsThatOfTheProgramInDirect3D) { ExpectOrder(Direct3D); }
TEST(RandomAccessOrder, IsThatOfTheProgramInOpenCL) { ExpectOrder(OpenCL); }

} // namespace
} // namespace OXA
