/*
 * Adds random memory accesses to the text of kernels and checks what they leave behind.
 * AccessGenerator writes the statements, which keep to the item's own 64 bytes or texel, so that
 * items can be interpreted one by one. MemoryOfKernel finds the memories that a text names, and
 * gives the interpreter (Put) and the client (Fill) the same values. Note has to follow the
 * interpretation of each object, before Fill and Fault, which use its results. TellAddresses
 * copies surfaces that Fill has made, and Fault compares after the client has run.
 */
#include "semantic/kernel_memory.h"

#include "semantic/random_program.h"

#include <algorithm>
#include <set>

namespace OXA::TestTools {
namespace {

using enum KernelMemory::Form;
using Register = ILInterpreter::Register;

// The order counts: u1 has to be first, because the constructor takes the first one for every
// kernel with accesses, and Value gives its number to the kernel's own memories.
constexpr KernelMemory kMemories[] = {{"u1", ILRegister::UAV, 1, Raw},
                                      {"u2", ILRegister::UAV, 2, Structured},
                                      {"u3", ILRegister::UAV, 3, Texels},
                                      {"u4", ILRegister::UAV, 4, Pointed},
                                      {"g0", ILRegister::SharedMemory, 0, Raw},
                                      {"g1", ILRegister::SharedMemory, 1, Pointed},
                                      {"m0", ILRegister::PrivateMemory, 0, Pointed},
                                      {"t6", ILRegister::Resource, 6, Raw},
                                      {"t7", ILRegister::Resource, 7, Structured},
                                      {"cb6", ILRegister::ConstantBuffer, 6, Pointed}};
// An item has 16 dwords: floats in the first eight, integers in the last eight.
constexpr uint32_t kItemBytes = 64, kRow = 8; // of texels
constexpr uint64_t kPrivate = 0xE0000000, kShared = 0xF0000000,
                   kWindowBytes = 0x10000; // in the address space
constexpr const char* kAny = "any0";       // what a pointer leads to that chooses

// The memories of kernels are copied to a buffer in the end.
constexpr uint32_t kCopies = 5, kCopyBytes = 64 * kItemBytes, kPrints = 6, kPrintBytes = 1 << 16,
                   kFormat = 77;
// The copies lie one after another in u5, with 4096 bytes for each memory: g0 at 0, g1 at 4096 and
// m0 at 8192. That has room for 64 items; m0 would share the place of g0 if its number were used.
uint32_t PlaceOfCopy(const KernelMemory& memory)
{
    return kCopyBytes * (memory.kind == ILRegister::PrivateMemory ? 2 : memory.number);
}

bool IsOfKernel(const KernelMemory& memory)
{
    return memory.kind == ILRegister::SharedMemory || memory.kind == ILRegister::PrivateMemory;
}
bool IsReadOnly(const KernelMemory& memory)
{
    return memory.kind == ILRegister::Resource || memory.kind == ILRegister::ConstantBuffer;
}
// Only for memories that the client binds; the kernel's own would be taken for constant buffers.
uint32_t BindingOf(const KernelMemory& memory)
{
    const SStageBindingLayout layout = PlainLayout()[SHADER_TYPE::Compute];
    return memory.number + (memory.kind == ILRegister::UAV        ? KernelClient::kFirstUAV
                            : memory.kind == ILRegister::Resource ? layout.firstResource
                                                                  : layout.firstConstantBuffer);
}
// The runtime tells the addresses of buffers kind by kind.
uint32_t OrderOf(const KernelMemory& memory)
{
    return memory.kind == ILRegister::UAV ? 0 : memory.kind == ILRegister::Resource ? 1 : 2;
}
// Buffers lie 16 MB apart, so that an offset within one doesn't reach the next. For t6 the number
// is 8 * 1 + 6 = 14, which gives 0x0F000000, and with addresses of eight bytes 19 in the upper
// half as well. Numbers from 8 on run into those of the next kind.
uint64_t AddressOf(const KernelClient& client, uint32_t order, uint32_t buffer)
{
    const uint64_t number = 8 * order + buffer;
    return (client.input.addressBytes == 8 ? (number + 5) << 32 : 0) + ((number + 1) << 24);
}

// Where the interpreter has a dword.
uint32_t& DwordOf(std::map<Register, ILInterpreter::Vector>& registers, const KernelMemory& memory,
                  uint32_t item, uint32_t dword)
{
    // Item 13 is the texel at 5, 1, so its register has the index 5 | 1 << 8 = 261, and the dword
    // is a channel.
    if (memory.form == Texels)
        return registers[{memory.kind, memory.number, item % kRow | item / kRow << 8}][dword];
    if (memory.form == Structured)
        return registers[{memory.kind, memory.number, item, 4 * dword}][0];
    // Private memory begins at 0 for each item, while the others have the items one after another.
    const uint32_t first = memory.kind == ILRegister::PrivateMemory ? 0 : kItemBytes * item;
    return registers[{memory.kind, memory.number, 0, first + 4 * dword}][0];
}

} // namespace

// Puts accesses before statements, going into the nested ones first. Barriers are left to the
// outermost level before the first label, since items might not all come to one in a branch or a
// subroutine.
void AccessGenerator::AddTo(std::vector<StatementText>& program, bool hasBarriers)
{
    const auto mayFollow = [](const std::string& head) {
        return !head.starts_with("Label") && !head.starts_with("Case") && !head.starts_with("Default");
    };
    bool isMain = true;
    for (size_t i = 0; i < program.size(); ++i) {
        isMain &= !program[i].head.starts_with("Label");
        AddTo(program[i].body, false);
        AddTo(program[i].otherwise, false);
        if (!mayFollow(program[i].head) || !Chance())
            continue;
        const std::string text =
            hasBarriers && isMain && Chance(4) ? "Synchronise.group.shared.uavs" : Next();
        // The index moves on to the statement that was pushed back, and the loop then passes it,
        // so no new statement is visited and none gets two accesses in front.
        program.insert(program.begin() + static_cast<std::ptrdiff_t>(i++), {text});
    }
}

// Falls back to .x, as an access needs at least one channel.
std::string AccessGenerator::Mask()
{
    std::string mask;
    for (uint32_t c = 0; c < kChannelCount; ++c)
        if (Chance())
            mask += "xyzw"[c];
    return mask.empty() ? ".x" : "." + mask;
}

std::string AccessGenerator::Swizzle()
{
    std::string text = ".";
    for (uint32_t i = 0; i < 4; ++i)
        text += "xyzw"[Below(4)];
    return text;
}

// Callers put this after the lines that compute an address, so that it covers the access alone and
// r92 is set in any case.
std::string AccessGenerator::Predicate()
{
    return Chance(4) ? std::string(Chance() ? "(p0" : "(!p0") + Component() + ") " : "";
}

// Draws one statement, with the lines before it that set its address. Values come from r0 to r2
// for floats, and lane reads, prints and atomics use r4 to r6.
std::string AccessGenerator::Next()
{
    // Begin keeps the lane's own index in r91.z, so LaneRead gets the item's own value and needs
    // no other item.
    if (Chance(8) && readsLanes_) {
        const std::string to = "r" + std::to_string(4 + Below(3)), from = "r" + std::to_string(4 + Below(3));
        return Chance() ? "LaneRead " + to + Mask() + " = " + from + ", r91.z"
                        : "LaneReadRelative " + to + Mask() + " = " + from + ", r5, 0";
    }
    if (Chance(16) && readsLanes_)
        return "Printf r" + std::to_string(4 + Below(3)) + Mask() + ", u6 = " + std::to_string(kFormat) +
               (Chance() ? ", r" : ", half r") + std::to_string(4 + Below(3)) + Component();
    if (Chance(16))
        return Chance() ? "Synchronise.allUavs" : "Synchronise.uavs.fence";
    const KernelMemory& memory = kMemories[Below(std::size(kMemories))];
    return Chance(3) && !IsReadOnly(memory) ? Atomic(memory) : Access(memory);
}

// Sets the address in r92 to an item's place there, or in another memory for some lanes.
std::string AccessGenerator::Point(std::string& name)
{
    const auto address = [](const std::string& reg, const std::string& memory) {
        // Only the low half is added to: the client's buffers begin at multiples of 1 << 24, so a
        // small offset has no carry. The address of m0 is the item's own already.
        return "AddressOf " + reg + ".xyzw = " + memory + "\n" +
               (memory == "m0" ? "" : "AddInt " + reg + ".x = " + reg + ".x, r91.x\n");
    };
    const std::string first = address("r92", name);
    if (!hasAny_ || name[0] == 't' || name[0] == 'c' || Chance())
        return first;
    name = kAny;
    constexpr const char* kOthers[] = {"u4", "g1", "m0"};
    return first + address("r94", kOthers[Below(3)]) + "ConditionalMove.NonZero r92.xyzw = r" +
           std::to_string(4 + Below(3)) + ".xxxx, r94, r92\n";
}

std::string AccessGenerator::Access(const KernelMemory& memory)
{
    const bool isFloat = memory.form != Texels && Chance(), isWritten = !IsReadOnly(memory) && Chance();
    const std::string value = "r" + std::to_string(Below(3) + (isFloat ? 0 : kFirstInteger));
    // Up to four dwords follow the place, so it goes no higher than 4: floats then end at dword 7,
    // and integers, from 4 + 8 = 12, at 15. Thus no access mixes the two halves.
    const uint32_t place = Below(5), dword = place + (isFloat ? 0 : 8);
    std::string name = memory.name;
    std::string byte = std::to_string(4 * dword), before, address, after, size = "";
    const char* operation = "";
    switch (memory.form) {
    case Raw:
        operation = "Raw";
        before = "AddInt r92.x = r91.x, " + byte + "\n";
        address = "r92.x";
        break;
    case Structured:
        operation = "Structured";
        address = "r91.y, " + byte;
        if (Chance()) {
            // Adds the item's number and takes it away again: the index is the same, but comes
            // from a computed register.
            before = "AddInt r92.x = r91.y, r91.y\nAddInt r92.x = r92.x, -r91.y\n";
            address = "r92.x, " + byte;
        }
        break;
    case Texels:
        operation = "UavTyped";
        address = "r93";
        break;
    default: {
        constexpr const char* kSizes[] = {"Element", "Element", "Word", "Byte"};
        operation = isFloat ? "Element" : kSizes[Below(4)];
        // Words and bytes may begin in the middle of a dword, at 2 bytes; elements stay at
        // multiples of 4.
        const bool isSmall = *operation != 'E';
        before = Point(name) + "AddInt r92.x = r92.x, " +
                 std::to_string(4 * dword + (isSmall ? 2 * Below(2) : 0)) + "\n";
        address = "r92.xy";
        after = isSmall ? ", 0" : ", 4";
    }
    }
    // A store to texels has no mask.
    if (isWritten)
        return before + Predicate() + "Store" + operation + " " + name +
               (memory.form == Texels ? "" : Mask()) + " = " + address + ", " + value + Swizzle() + after;
    return before + Predicate() + "Load" + operation + " " + value + Mask() + " = " + address + ", " + name +
           Swizzle() + after;
}

// Atomics touch integers only: the byte goes from 4 * 8 = 32 to 4 * 15 = 60, the upper half of the
// item. Texels are reached by r93 alone.
std::string AccessGenerator::Atomic(const KernelMemory& memory)
{
    constexpr const char* kOperations[] = {
        "And",         "Or",         "ExclusiveOr", "Add",      "MaximumInt",
        "MinimumUInt", "MinimumInt", "MaximumUInt", "Exchange", "CompareExchange"};
    const uint32_t number = Below(std::size(kOperations));
    // The last operation in the list compares, and takes a second operand.
    const bool isCompared = number + 1 == std::size(kOperations);
    std::string name = memory.name;
    const std::string operation = kOperations[number];
    const auto value = [&] { return "r" + std::to_string(4 + Below(3)) + Component(); };
    const std::string operands = ", " + value() + (isCompared ? ", " + value() : "");
    const std::string byte = std::to_string(4 * (8 + Below(8)));
    std::string before = "AddInt r92.x = r91.x, " + byte + "\n", address = "r92.x";
    if (memory.form == Texels) {
        before.clear();
        address = "r93";
    } else if (memory.form == Structured) {
        before = "Move r92.x = r91.y\nMove r92.y = " + byte + "\n";
        address = "r92.xy";
    } else if (memory.form == Pointed) {
        before = Point(name) + "AddInt r92.x = r92.x, " + byte + "\n" + Predicate();
        // Pointed memories have one form for both cases, where null stands for a result that
        // nobody needs.
        const std::string result = Chance(3) ? "null" : "r" + std::to_string(4 + Below(3)) + Mask();
        return before + "MemoryAtomic" + operation + " " + result + " = " + name + ", r92.xy" + operands;
    }
    before += Predicate();
    // The first eight operations may go without a result; Exchange and CompareExchange, at 8 and
    // 9, always return one.
    if (Chance() && number < 8)
        return before + "Atomic" + operation + " " + name + " = " + address + operands;
    return before + "AtomicReturn" + operation + " " + value() + ", " + name + " = " + address + operands;
}

// Finds the memories by searching the text for their names. Without a register from r90 on or a
// Printf the list stays empty, and the methods for the client then do nothing. Otherwise u1 is in
// it even if unnamed, as Copy reads the first values from it.
MemoryOfKernel::MemoryOfKernel(const std::string& program, uint32_t seed) : seed_(seed)
{
    const auto has = [&program](const char* text) { return program.find(text) != program.npos; };
    usesAny_ = has(kAny);
    const bool isUsed = has("r9") || has("Printf"); // places begin in registers from r91 on
    for (const KernelMemory& memory : kMemories)
        if (isUsed && (&memory == kMemories || has(memory.name)))
            memories_.push_back(&memory);
    results_.resize(memories_.size());
}

// Tells which registers and memories are set up here: temporaries from kFirstAddress on, and
// whatever the table lists.
bool MemoryOfKernel::IsOwn(ILRegister kind, uint32_t number)
{
    return (kind == ILRegister::Temporary && number >= kFirstAddress) ||
           std::ranges::any_of(kMemories, [&](const KernelMemory& memory) {
               return memory.kind == kind && memory.number == number;
           });
}

// Depends on its arguments and the seed alone, which is what lets Put and Fill agree. Values come
// in fours: dword 10 of object 3 is component 2 of set 3 * 4 + 2 = 14. The ten memories have
// numbers below 16, so those of neighbouring seeds don't meet.
uint32_t MemoryOfKernel::Value(const KernelMemory& memory, uint32_t object, uint32_t dword) const
{
    // Those of the kernel are copies of a buffer.
    const uint32_t number = IsOfKernel(memory) ? 1 : static_cast<uint32_t>(&memory - kMemories) + 1;
    const bool isFloat = memory.form != Texels && dword < 8;
    return RandomValues(kOperations[0], {ILRegister::Temporary, isFloat ? 0 : kFirstInteger},
                        {seed_ * 16 + number, object * 4 + dword / 4})[dword % 4];
}

// Sets the registers as Begin does in the kernel: object 13 has its place at 832 in r91.x, 13 in
// r91.y and the texel 5, 1 in r93. Has to come before the object is interpreted.
void MemoryOfKernel::Put(ILInterpreter& interpreter, uint32_t object) const
{
    interpreter.registers[{ILRegister::Temporary, 91}] = {kItemBytes * object, object};
    interpreter.registers[{ILRegister::Temporary, 93}] = {object % kRow, object / kRow};
    for (const KernelMemory* memory : memories_) {
        if (memory->form == Texels)
            interpreter.coordinates[memory->number] = 2;
        if (memory->form == Structured)
            interpreter.structured.insert({memory->kind, memory->number});
        for (uint32_t i = 0; i < memory->Dwords(); ++i)
            DwordOf(interpreter.registers, *memory, object, i) = Value(*memory, object, i);
    }
}

// Keeps results by the order of calls, so it has to be called once for each object, from 0
// upwards.
void MemoryOfKernel::Note(const ILInterpreter& interpreter, uint32_t object)
{
    // A copy, because DwordOf adds registers that are missing.
    auto registers = interpreter.registers;
    printed_.push_back(interpreter.printed);
    for (size_t m = 0; m < memories_.size(); ++m) {
        std::vector<uint32_t>& dwords = results_[m].emplace_back();
        for (uint32_t i = 0; i < memories_[m]->Dwords(); ++i)
            dwords.push_back(DwordOf(registers, *memories_[m], object, i));
    }
}

// Shared memory has room for all items, private memory for one. The buffers for copies and prints
// are declared whenever there are accesses, even if nothing is written to them.
void MemoryOfKernel::Declare(COpenCLKernelIfc& kernel, uint32_t items) const
{
    if (memories_.empty())
        return;
    for (uint32_t i = 0; i < kAddresses; ++i)
        kernel.DeclareTemporaryRegister(kFirstAddress + i);
    kernel.DeclareUAVRaw(kCopies, false);
    kernel.DeclareUAVRaw(kPrints, false);
    for (const KernelMemory* memory : memories_) {
        if (memory->kind == ILRegister::PrivateMemory)
            kernel.DeclareRawPrivateMemory(memory->number, kItemBytes, 4);
        else if (memory->kind == ILRegister::SharedMemory)
            kernel.DeclareRawSharedMemory(memory->number, kItemBytes * items, 4);
        else if (memory->kind == ILRegister::ConstantBuffer)
            kernel.DeclareConstantBuffer(memory->number);
        else if (memory->kind == ILRegister::Resource && memory->form != Structured)
            kernel.DeclareRawResource(memory->number);
        else if (memory->kind == ILRegister::Resource)
            kernel.DeclareStructuredResource(memory->number, kItemBytes);
        else if (memory->form == Texels)
            kernel.DeclareUAVTyped(memory->number, SHADER_RESOURCE_TYPE::Texture2D,
                                   SHADER_RESOURCE_RETURN_TYPE::UnsignedInteger, false);
        else if (memory->form == Structured)
            kernel.DeclareUAVStructured(memory->number, kItemBytes, false);
        else
            kernel.DeclareUAVRaw(memory->number, false);
    }
}

void MemoryOfKernel::Fill(KernelClient& client, uint32_t items) const
{
    if (memories_.empty())
        return;
    // The items may outnumber the interpreted objects and then repeat them: with 10 objects, item
    // 13 has the values of object 3. Fault counts in the same way.
    const auto objects = static_cast<uint32_t>(results_[0].size());
    // Rounded up to fill the last row: 13 items make two rows, with values for 16.
    const uint32_t rows = (items + kRow - 1) / kRow;
    client.Buffer(kCopies) = Surface::Zeros(3 * kCopyBytes);
    client.Buffer(kPrints) = Surface::Zeros(kPrintBytes);
    // The first dword tells where the next print goes, which is after itself.
    client.Buffer(kPrints).bytes[0] = 4;
    // Constants are floats here, so the size goes in by its bits.
    if (client.kernel->HasPrintConstant())
        client.constants[client.kernel->GetPrintConstant()] = {std::bit_cast<float>(kPrintBytes)};
    for (const KernelMemory* memory : memories_) {
        if (IsOfKernel(*memory))
            continue;
        std::vector<uint32_t> dwords;
        for (uint32_t item = 0; item < rows * kRow; ++item)
            for (uint32_t i = 0; i < memory->Dwords(); ++i)
                dwords.push_back(Value(*memory, item % objects, i));
        Surface& surface = client.units.surfaces[BindingOf(*memory)];
        surface = Surface::Structured(dwords, memory->form == Structured ? kItemBytes : 0);
        if (memory->form == Texels)
            surface.extent = {kRow, rows};
    }
}

// Of all buffers without a format, and of the memories that a pointer to any may lead to.
void MemoryOfKernel::TellAddresses(KernelClient& client, const std::set<uint32_t>& constantBuffers) const
{
    if (memories_.empty() || client.family < RenderCoreFamily::FamC)
        return;
    uint32_t place = 0;
    const auto tell = [&](uint64_t value, uint32_t bytes) {
        // An address of eight bytes takes two dwords, the low one first. The place moves on even
        // past the end, where nothing is written.
        for (uint32_t i = 0; i < bytes / 4; ++i, ++place)
            if (place / 8 < client.driverValues.size())
                client.driverValues[place / 8][place % 8] = static_cast<uint32_t>(value >> 32 * i);
    };
    // The set sorts by kind, then number, and drops duplicates, so a constant buffer that is also
    // in the table is told once.
    std::set<std::pair<uint32_t, uint32_t>> buffers = {{0, 0}, {0, kCopies}, {0, kPrints}};
    for (const uint32_t number : constantBuffers)
        buffers.insert({2, number});
    bool hasPrivate = false, hasShared = false;
    for (const KernelMemory* memory : memories_) {
        hasPrivate |= memory->kind == ILRegister::PrivateMemory;
        hasShared |= memory->kind == ILRegister::SharedMemory;
        if (IsOfKernel(*memory) || (memory->form != Raw && memory->form != Pointed))
            continue;
        buffers.insert({OrderOf(*memory), memory->number});
        client.units.memory[AddressOf(client, OrderOf(*memory), memory->number)] =
            client.units.surfaces[BindingOf(*memory)].bytes;
    }
    for (const auto& [order, number] : buffers)
        tell(AddressOf(client, order, number), client.input.addressBytes);
    if (!usesAny_)
        return;
    // Both addresses come before both sizes, and a memory that the kernel lacks takes no place.
    if (hasPrivate) {
        tell(kPrivate, client.input.addressBytes);
        client.units.memory[kPrivate].resize(kWindowBytes);
    }
    if (hasShared)
        tell(kShared, client.input.addressBytes);
    if (hasPrivate)
        tell(kWindowBytes, 4);
    if (hasShared)
        tell(kWindowBytes, 4);
}

// The shifts and the mask are kItemBytes and kRow written out: 64 is 1 << 6, and 8 gives 7 and 3.
// They have to change together with these and with Put. The text belongs before the program, whose
// accesses need r91 and r93, and whose writes to u1 would otherwise get into the copies.
std::string MemoryOfKernel::Begin() const
{
    // Each item has its place at r91.x, its number in r91.y, its lane in r91.z and its texel in r93.xy.
    return memories_.empty() ? "" : R"(
        ShiftLeft r91.x = v0.x, 6
        Move r91.y = v0.x
        LaneIndex r91.z =
        And r93.x = v0.x, 7
        ShiftRightLogical r93.y = v0.x, 3
        Move r93.zw = 0
        )" + Copy(true);
}

// The memories of kernels have the same values as u1 in the beginning, and are copied in the end.
std::string MemoryOfKernel::Copy(bool isBegin) const
{
    std::string text;
    for (const KernelMemory* memory : memories_) {
        if (!IsOfKernel(*memory))
            continue;
        const std::string name = memory->name;
        // Moves four dwords at a time, so an item takes four rounds. Private memory is addressed
        // by the byte alone, the others by the item's place too.
        for (uint32_t byte = 0; byte < kItemBytes; byte += 16) {
            text += "AddInt r95.x = r91.x, " + std::to_string(byte) + "\nAddressOf r92.xyzw = " + name +
                    "\n" + "AddInt r92.x = r92.x, " +
                    (memory->kind == ILRegister::PrivateMemory ? std::to_string(byte) : "r95.x") + "\n";
            // At the end, bytes 16 to 31 of item 3 in g1 go from 3 * 64 + 16 = 208 to 208 + 4096 =
            // 4304 in u5.
            text += isBegin ? "LoadRaw r94 = r95.x, u1\nStoreElement " + name + ".xyzw = r92.xy, r94, 4\n"
                            : "LoadElement r94 = r92.xy, " + name + ", 4\nAddInt r95.x = r95.x, " +
                                  std::to_string(PlaceOfCopy(*memory)) + "\nStoreRaw u5 = r95.x, r94\n";
        }
    }
    return text;
}

// Returns the first difference as text, or an empty string if there is none. Read-only memories
// are passed over.
std::string MemoryOfKernel::Fault(KernelClient& client, uint32_t items) const
{
    if (memories_.empty())
        return "";
    for (size_t m = 0; m < memories_.size(); ++m) {
        const KernelMemory& memory = *memories_[m];
        if (IsReadOnly(memory))
            continue;
        const uint32_t first = IsOfKernel(memory) ? PlaceOfCopy(memory) / 4 : 0;
        Surface surface = client.Buffer(IsOfKernel(memory) ? kCopies : memory.number);
        // From this family on, pointers write to the memory at the told address, so the surface
        // still has the old bytes.
        if (memory.form == Pointed && !IsOfKernel(memory) && client.family >= RenderCoreFamily::FamC)
            surface.bytes = client.units.memory[AddressOf(client, OrderOf(memory), memory.number)];
        for (uint32_t item = 0; item < items; ++item)
            for (uint32_t i = 0; i < memory.Dwords(); ++i) {
                const uint32_t found = surface.Dword(first + item * memory.Dwords() + i),
                               expected = results_[m][item % results_[m].size()][i];
                // The client leaves open which sign zeros among the floats have.
                const bool isZero = memory.form != Texels && i < 8 && (found | expected) << 1 == 0;
                // The shift drops the sign, so 0 and 0x80000000 count as equal in the first eight
                // dwords.
                if (found != expected && !isZero)
                    return "dword " + std::to_string(i) + " of item " + std::to_string(item) + " in " +
                           memory.name + " is " + std::to_string(found) + " instead of " +
                           std::to_string(expected);
            }
    }
    std::vector<uint32_t> printed, expected;
    for (uint32_t item = 0; item < items; ++item)
        std::ranges::copy(printed_[item % printed_.size()], std::back_inserter(expected));
    const Surface& prints = client.Buffer(kPrints);
    // A record has 12 bytes: the format, a dword that has to be 1, and the number. The second
    // bound is for a counter that has run past the buffer; the last record begins at 4 + 12 * 5460
    // = 65524 and ends with the buffer.
    for (uint32_t byte = 4; byte < prints.Dword(0) && byte < kPrintBytes; byte += 12)
        if (prints.Dword(byte / 4) == kFormat && prints.Dword(byte / 4 + 1) == 1)
            printed.push_back(prints.Dword(byte / 4 + 2));
    // Items print in no fixed order, so only the sorted numbers can be compared.
    std::ranges::sort(printed);
    std::ranges::sort(expected);
    // From 65536 / 12 = 5461 numbers on the buffer may have run full, and a difference is let
    // pass.
    const bool isFull = expected.size() >= kPrintBytes / 12;
    return printed == expected || isFull ? ""
                                         : "it printed " + std::to_string(printed.size()) +
                                               " numbers in place of " + std::to_string(expected.size());
}

} // namespace OXA::TestTools
