// Statements of random programs that read and write memory of their lane: arrays, views, and what a thread
// group shares.
#include "frontend/direct3d_client.h"
#include "frontend/random_bytecode_parts.h"

#include <algorithm>

namespace OXA::TestTools {
namespace {

using enum OperandType;

// Reads the same 32 bits as a signed number. The signed minimum and maximum below compare through
// it and still return the unsigned dword, so 0xFFFFFFFF counts as -1 there and loses against 0 in
// a maximum.
int32_t S(uint32_t value) { return static_cast<int32_t>(value); }

// An atomic operation in its two forms, one that only changes the dword and one that also returns
// what was there before. The function gives the new dword from the old one and the operand. A
// plain function pointer lets the table be constexpr, so its lambdas must capture nothing.
struct AtomicRow
{
    Opcode silent, returning;
    uint32_t (*compute)(uint32_t old, uint32_t value);
};
// AccessMemory draws an index that may go past the end of this table: an index equal to its size
// means compare and exchange, a greater one means a plain exchange. The rows give the same final
// dword in whatever order several lanes apply one of them, which accesses to chosen lanes depend
// on. An operation without that property doesn't belong here.
constexpr AtomicRow kAtomics[] = {
    {Opcode::AtomicIAdd, Opcode::ImmAtomicIAdd, [](uint32_t a, uint32_t b) { return a + b; }},
    {Opcode::AtomicAnd, Opcode::ImmAtomicAnd, [](uint32_t a, uint32_t b) { return a & b; }},
    {Opcode::AtomicOr, Opcode::ImmAtomicOr, [](uint32_t a, uint32_t b) { return a | b; }},
    {Opcode::AtomicXor, Opcode::ImmAtomicXor, [](uint32_t a, uint32_t b) { return a ^ b; }},
    {Opcode::AtomicIMax, Opcode::ImmAtomicIMax, [](uint32_t a, uint32_t b) { return S(a) < S(b) ? b : a; }},
    {Opcode::AtomicIMin, Opcode::ImmAtomicIMin, [](uint32_t a, uint32_t b) { return S(a) < S(b) ? a : b; }},
    {Opcode::AtomicUMax, Opcode::ImmAtomicUMax, [](uint32_t a, uint32_t b) { return std::max(a, b); }},
    {Opcode::AtomicUMin, Opcode::ImmAtomicUMin, [](uint32_t a, uint32_t b) { return std::min(a, b); }},
};

// Each lane has some dwords of its own in every one of them.
struct MemoryRow
{
    // The values pick the row of opcodes in AccessMemory, so their order has to match the table
    // there.
    enum Form
    {
        Raw,
        Elements, // one for each lane
        Texels,   // of one dword
        Plane,    // of texels, with a line for each lane
    };

    OperandType type;
    uint32_t number;
    Form form;
};
// The position of a row is part of each address in the expected memory: dword s of row m lies at m
// * kSlots + s, and CompareViews divides by kSlots to get back to the row. The usual views come
// first, then the two that are reached through a chosen register, then the memory of the group.
// The counts below state where these parts begin.
constexpr MemoryRow kMemories[] = {{UnorderedAccessView, RandomBytecode::kView, MemoryRow::Raw},
                                   {UnorderedAccessView, RandomBytecode::kElementView, MemoryRow::Elements},
                                   {UnorderedAccessView, RandomBytecode::kTexelView, MemoryRow::Texels},
                                   {UnorderedAccessView, RandomBytecode::kPlaneView, MemoryRow::Plane},
                                   {UnorderedAccessView, RandomBytecode::kChosenView, MemoryRow::Raw},
                                   {UnorderedAccessView, RandomBytecode::kChosenView + 1, MemoryRow::Raw},
                                   {ThreadGroupSharedMemory, 0, MemoryRow::Raw},
                                   {ThreadGroupSharedMemory, 1, MemoryRow::Elements}};
constexpr uint32_t kExchanged = 2; // variable of the group
constexpr uint32_t kUsualViews = 4, kViews = 6, kSlots = RandomBytecode::kSlots, kLaneBytes = 4 * kSlots;

} // namespace

void RandomBytecode::DeclareViews(BytecodeProgram& program)
{
    // The dimensions go into the opcode token from bit 11 on, while the type of the components is
    // a token of its own behind the operand.
    constexpr uint32_t kBuffer = 1, kPlane = 3, kUInts = 0x4444;
    DeclareBound(program, Opcode::DclUavRaw, UnorderedAccessView, kView);
    constexpr uint32_t kHasCounter = 1 << 23;
    // The stride equals the bytes of a lane, so that the number of a lane is also the number of
    // its element. Only this view has a counter, which Count and FindOwner use.
    DeclareBound(program, Opcode::DclUavStructured, UnorderedAccessView, kElementView, kHasCounter,
                 {kLaneBytes});
    DeclareBound(program, Opcode::DclUavTyped, UnorderedAccessView, kTexelView, kBuffer << 11, {kUInts});
    DeclareBound(program, Opcode::DclUavTyped, UnorderedAccessView, kPlaneView, kPlane << 11, {kUInts});
    // The two chosen views are declared as one range rather than one by one, and only for programs
    // that have ranges.
    if (HasRanges(program))
        kChosenViews.Declare(program, Opcode::DclUavRaw);
}

void RandomBytecode::DeclareGroupMemory(BytecodeProgram& program, uint32_t lanes, uint32_t elementSlots)
{
    // Raw memory holds kSlots dwords for each lane, laid out just like the raw views.
    program.Add(Opcode::DclTgsmRaw, {MakeOperand(ThreadGroupSharedMemory, 0, {0})},
                {.words = {lanes * kLaneBytes}});
    // Elements may be smaller than the share of a lane, which then consists of kSlots /
    // elementSlots of them. The size of an element must divide kSlots, or the lanes would no
    // longer have kSlots dwords each.
    program.Add(Opcode::DclTgsmStructured, {MakeOperand(ThreadGroupSharedMemory, 0, {1})},
                {.words = {4 * elementSlots, lanes * kSlots / elementSlots}});
    // Room for one register of four dwords, thus 16 bytes, for each lane. Exchange shifts lane
    // numbers by 4 to get the offsets in it.
    if (lanes <= kMostExchanging)
        program.Add(Opcode::DclTgsmRaw, {MakeOperand(ThreadGroupSharedMemory, 0, {kExchanged})},
                    {.words = {lanes * 16}});
}

void RandomBytecode::BindViews(std::map<uint32_t, Surface>& surfaces, uint32_t lanes, RenderCoreFamily family)
{
    // Views begin with zeros, and CompareViews expects zero wherever a lane has no entry in its
    // memory. The chosen views are bound even if the program declares no range.
    for (const uint32_t view : {kView, kChosenView, kChosenView + 1})
        surfaces[kFirstView + view] = Surface::Zeros(lanes * kLaneBytes);
    // The reference stays valid while the counter is inserted below, since inserting into a
    // std::map moves none of its elements.
    Surface& elements = surfaces[kFirstView + kElementView] = Surface::Zeros(lanes * kLaneBytes);
    elements.stride = family == RenderCoreFamily::FamD ? 0 : kLaneBytes;
    // The counter is a surface of its own here, and a part of the view's surface for the other
    // families. Both begin at the same count.
    if (family == RenderCoreFamily::FamA)
        surfaces[kFirstCounter + kElementView] = Surface::Buffer({kFirstCount});
    else
        elements.counter = kFirstCount;
    surfaces[kFirstView + kTexelView] = Surface::Typed({lanes * kSlots}, 1);
    // A line of kSlots texels for each lane, so that the dword at lane * kSlots + slot is the same
    // one as in the linear views.
    surfaces[kFirstView + kPlaneView] = Surface::Typed({kSlots, lanes}, 1);
}

void RandomBytecode::CompareViews(const std::map<uint32_t, Surface>& surfaces, const LaneState& lane,
                                  uint32_t number, bool writes, std::ostream& fault)
{
    // Ends before the memory of the group, whose rows stand behind those of the views and have no
    // surface to compare with.
    for (uint32_t place = 0; place < kViews * kSlots; ++place) {
        const auto found = lane.memory.find(place);
        // A dword that the lane never touched has to be zero still, as has every dword if the
        // program's writes are not to count.
        const uint32_t value = writes && found != lane.memory.end() ? found->second : 0,
                       is = surfaces.at(kFirstView + kMemories[place / kSlots].number)
                                .Dword(number * kSlots + place % kSlots);
        if (is != value)
            fault << "dword " << place % kSlots << " of " << number << " in memory " << place / kSlots << ": "
                  << std::hex << is << " instead of " << value << std::dec << "\n";
    }
}

// Which lane gets which number is open.
LaneStep RandomBytecode::Count()
{
    // Taking a number counts up and giving one back counts down. The mask is from 1 to 15, so that
    // at least one component is written.
    const bool isUp = Below(2) == 0;
    const uint32_t reg = AnyInteger(), mask = 1 + Below(15);
    usesCounters_ = true;
    program_->Add(isUp ? Opcode::ImmAtomicAlloc : Opcode::ImmAtomicConsume,
                  {Masked(Temp, kScratch, 1), Bound(*program_, UnorderedAccessView, kElementView, 0)});
    // The number itself can't be predicted, so it is turned into something that can. The counter
    // starts at kFirstCount, and as long as it moves by less than that either way, the number is
    // below twice that count and the comparison yields all ones. A consumption past zero would
    // wrap to a huge number and show as zero.
    program_->Add(Opcode::ULt,
                  {Masked(Temp, reg, mask), Selected(Temp, kScratch, 0), Immediate(2 * kFirstCount)});
    const LaneStep store = Store(reg, mask, [](const LaneState&) { return Dwords{~0u, ~0u, ~0u, ~0u}; });
    return [=](LanesState& state, LaneMask lanes) {
        // Adding ~0u is subtracting one, modulo 2^32. Discarded lanes leave the counter alone, but
        // the register is still written for them by the step below.
        ForEachLane(lanes & ~state.discarded, [&](uint32_t i) { state.lanes[i].counted += isUp ? 1 : ~0u; });
        store(state, lanes);
    };
}

// Of either array. The index goes to that channel of its place.
RandomBytecode::ChosenElement RandomBytecode::ChooseElement(uint32_t channel)
{
    // The second array is taken in a third of the cases. Its size is fixed, that of the first one
    // belongs to the program.
    const uint32_t array = Below(3) == 0, elements = array == 0 ? elements_ : kSecondArray;
    if (Below(6) == 0) { // that the client's buffer names
        // The constant has the value of its own number, so the index is part + offset. As offset
        // is below elements - part, the sum stays within the array.
        const uint32_t part = Below(std::min(elements, 4u)), offset = Below(elements - part);
        return {{ConstantNumber(part), offset}, array, [=](const LaneState&) { return part + offset; }};
    }
    // The index is masked with 7 or 1, and the offset leaves room for the greatest value of that.
    // With 12 elements and a mask of 7, the offset is at most 4 and the index at most 11. The
    // arrays need at least two elements for this.
    const uint32_t index = kFirstInteger + Below(kNumbers), from = Below(4),
                   last = elements > 8 && Below(2) ? 7 : 1, offset = Below(elements - last);
    const IndexPlace place = PlaceOfIndex(channel);
    // Masks at run time, since the register may hold any integer. The function returned below does
    // the same with the register of the lane.
    program_->Add(Opcode::And, {place.written, Selected(Temp, index, from), Immediate(last)});
    return {{place.read, offset}, array, [=](const LaneState& lane) {
                return (lane.temps[index][from] & last) + offset;
            }};
}

LaneStep RandomBytecode::Array()
{
    // Kinds 0 and 1 load from an array, 2 copies from one element to another, and 3 and 4 store a
    // register.
    const uint32_t mask = 1 + Below(15), reg = kFirstInteger + Below(kNumbers), kind = Below(5);
    const ChosenElement element = ChooseElement(0);
    if (kind < 2) {
        program_->Add(Opcode::Mov, {Masked(Temp, reg, mask), element.Operand(Swizzle())});
        return Store(reg, mask, [=](const LaneState& lane) { return element.In(lane); });
    }
    // The second index goes to another channel, because both are needed by the same instruction
    // and must not replace each other.
    const std::optional<ChosenElement> other = kind == 2 ? std::optional(ChooseElement(1)) : std::nullopt;
    program_->Add(Opcode::Mov,
                  {element.Operand(Mask(mask)), other ? other->Operand(Swizzle()) : Swizzled(Temp, reg)});
    return [=](LanesState& state, LaneMask lanes) {
        // Arrays belong to the lane and not to memory outside, so discarded lanes are written like
        // the others.
        ForEachLane(lanes, [&](uint32_t i) {
            LaneState& lane = state.lanes[i];
            const Dwords values = other ? other->In(lane) : lane.temps[reg];
            for (uint32_t c = 0; c < 4; ++c)
                if (mask >> c & 1)
                    element.In(lane)[c] = values[c];
        });
    };
}

// Lanes hand each other a value in the memory of their group.
LaneStep RandomBytecode::Exchange()
{
    constexpr uint32_t kBarrier = 0b0011 << 11; // of the threads, and their memory
    // The distance is at least 1 and below the number of neighbours, a power of two, so XOR keeps
    // a lane within its block and never gives the lane itself. It also pairs them: with a distance
    // of 3, lane 5 reads from lane 6 and lane 6 from lane 5.
    const uint32_t from = AnyInteger(), into = AnyInteger(), mask = 1 + Below(15),
                   distance = 1 + Below(Neighbours() - 1);
    const TokenList place = Selected(Temp, kScratch, 0);
    // Sixteen bytes for each lane, as declared in DeclareGroupMemory. The lane may come from the
    // very component that is written.
    const auto placeOf = [&](const TokenList& lane) {
        program_->Add(Opcode::IShl, {Masked(Temp, kScratch, 1), lane, Immediate(4)});
    };
    placeOf(Selected(Temp, kLane, 3));
    program_->Add(Opcode::StoreRaw, {MakeOperand(ThreadGroupSharedMemory, Mask(15), {kExchanged}), place,
                                     Swizzled(Temp, from)});
    // Without this one, a lane could load before its partner has stored.
    program_->Add(Opcode::Sync, {}, {kBarrier});
    program_->Add(Opcode::Xor, {Masked(Temp, kScratch, 1), Selected(Temp, kLane, 3), Immediate(distance)});
    placeOf(place);
    program_->Add(Opcode::LdRaw, {Masked(Temp, into, mask), place,
                                  MakeOperand(ThreadGroupSharedMemory, Swizzle(), {kExchanged})});
    // Keeps a later exchange from storing over a value that the partner has yet to load.
    program_->Add(Opcode::Sync, {}, {kBarrier});
    return [=](LanesState& state, LaneMask lanes) {
        // A copy of all registers before any is written: source and target may be the same
        // register, and lanes are handled one after another, so a partner could otherwise see a
        // value that was already replaced.
        std::array<Dwords, 32> values;
        for (uint32_t i = 0; i < 32; ++i)
            values[i] = state.lanes[i].temps[from];
        ForEachLane(lanes, [&](uint32_t i) {
            for (uint32_t c = 0; c < 4; ++c)
                if (mask >> c & 1)
                    state.lanes[i].temps[into][c] = values[i ^ distance][c];
        });
    };
}

// Adds as programs add floats: until nobody has changed the dword meanwhile. Lanes without an effect never
// find it as they left it.
LaneStep RandomBytecode::AddInLoop()
{
    // The amount is never zero, so a lost or repeated addition shows in the dword.
    const uint32_t slot = Below(kSlots), added = 1 + Below(9);
    const auto scratch = [](uint32_t component) { return Selected(Temp, kScratch, component); };
    const auto into = [](uint32_t component) { return Masked(Temp, kScratch, 1 << component); };
    const auto view = [&](uint32_t selection) {
        return Bound(*program_, UnorderedAccessView, kView, selection);
    };
    // The first component of the scratch register holds the byte address, the second the value
    // seen, the third the sum, and the fourth what the exchange found.
    program_->Add(Opcode::IMad,
                  {into(0), Selected(Temp, kLane, 3), Immediate(kLaneBytes), Immediate(4 * slot)});
    program_->Add(Opcode::Loop);
    // The target is the second component, which would take the second dword. Repeating the first
    // one in the swizzle loads the dword at the address itself.
    program_->Add(Opcode::LdRaw, {into(1), scratch(0), view(Swizzle(SShaderSwizzle::XXXX))});
    program_->Add(Opcode::IAdd, {into(2), scratch(1), Immediate(added)});
    // Stores the sum only if the dword still equals the value seen, and returns what was there in
    // either case. If both are equal the exchange took place, and the loop ends.
    program_->Add(Opcode::ImmAtomicCmpExch, {into(3), view(0), scratch(0), scratch(1), scratch(2)});
    program_->Add(Opcode::IEq, {into(3), scratch(3), scratch(1)});
    program_->Add(Opcode::BreakC, {scratch(3)}, {.controls = kIfNotZero});
    program_->Add(Opcode::EndLoop);
    return [=](LanesState& state, LaneMask lanes) {
        // The view is the first row of kMemories, so the slot alone is the place in the lane's
        // memory.
        ForEachLane(lanes & ~state.discarded, [&](uint32_t i) { state.lanes[i].memory[slot] += added; });
    };
}

LaneStep RandomBytecode::Memory(uint32_t depth)
{
    if (Below(8) == 0)
        return AddInLoop();
    if (setup_.hasCounters && Below(3) == 0)
        return Count();
    // Statements with barriers need a depth at which lanes may wait for each other. Where they
    // may, two thirds of what gets here use them, and a third of those exchange registers.
    if (MayWait(depth) && Below(3) != 0)
        return Below(3) == 0 ? Exchange() : AccessTogether();
    constexpr uint32_t kAllViews = 0b1000 << 11;
    if (Below(4) == 0) // for its own accesses, as threads of any stage may
        program_->Add(Opcode::Sync, {}, {kAllViews});
    return AccessMemory();
}

// Nobody reaches what is another one's before that one has done so, nor behind it.
LaneStep RandomBytecode::AccessTogether()
{
    constexpr uint32_t kBarriers[] = {0b0111 << 11, 0b1011 << 11, 0b1111 << 11}; // of all memory
    const uint32_t barrier = kBarriers[Below(std::size(kBarriers))];
    // Relies on the order of Reach: own accesses are 0 and never drawn here, and the value 3 needs
    // a view with a counter.
    const Reach reach = static_cast<Reach>(1 + Below(setup_.hasCounters ? 3 : 2));
    // The first barrier ends what came before, as the dwords of other lanes are touched next. The
    // second one does the same for whatever follows.
    program_->Add(Opcode::Sync, {}, {barrier});
    const LaneStep step = AccessMemory(reach);
    program_->Add(Opcode::Sync, {}, {barrier});
    return [=](LanesState& state, LaneMask lanes) {
        step(state, lanes);
        // Finding a counted owner took one number for each lane, however many accesses followed,
        // so the expected counter moves by one.
        ForEachLane(lanes, [&](uint32_t i) { state.lanes[i].counted += reach == Reach::Counted; });
    };
}

RandomBytecode::Owner RandomBytecode::FindOwner(Reach reach)
{
    // The number found stays in the fourth component, as the addresses in AccessMemory are
    // computed in the first two. That way several accesses can use the same owner.
    const TokenList own = Selected(Temp, kLane, 3), found = Selected(Temp, kScratch, 3),
                    into = Masked(Temp, kScratch, 8);
    // The number of neighbours is a power of two, so this is also the mask of the bits that tell
    // them apart.
    const uint32_t last = Neighbours() - 1;
    switch (reach) {
    case Reach::Neighbour: {
        const uint32_t distance = 1 + Below(last);
        program_->Add(Opcode::Xor, {into, own, Immediate(distance)});
        return {found, [=](const LaneState&, uint32_t i) { return i ^ distance; }};
    }
    case Reach::Chosen: {
        // One fixed lane for all is possible only if the neighbours are the whole group. In
        // smaller blocks, lanes of the others would reach beyond their own.
        if (last + 1 == setup_.groupLanes && Below(3) == 0) {
            const uint32_t number = Below(setup_.groupLanes);
            program_->Add(Opcode::Mov, {into, Immediate(number)});
            return {found, [=](const LaneState&, uint32_t) { return number; }};
        }
        const uint32_t reg = AnyInteger(), channel = Below(4);
        // Puts the low bits of the register into the lane's own number. With a mask of 3, lane 6
        // and a register of 9, this gives 4 | 1, which is lane 5 and in the same block as lane 6.
        program_->Add(Opcode::Bfi, {into, Immediate(static_cast<uint32_t>(std::popcount(last))), Immediate(0),
                                    Selected(Temp, reg, channel), own});
        return {found, [=](const LaneState& lane, uint32_t i) {
                    return (i & ~last) | (lane.temps[reg][channel] & last);
                }};
    }
    case Reach::Counted: // in which order is open, but all do the same there
        usesCounters_ = true;
        program_->Add(Opcode::ImmAtomicAlloc, {into, Bound(*program_, UnorderedAccessView, kElementView, 0)});
        // The quotient is dropped and the remainder kept. Any run of groupLanes consecutive
        // numbers has different remainders: with four lanes, 5 to 8 give 1, 2, 3 and 0. So each
        // place gets one visitor, and the function below may act as if every lane came to its own.
        program_->Add(Opcode::UDiv, {MakeOperand(Null, 0), into, found, Immediate(setup_.groupLanes)});
        return {found, [](const LaneState&, uint32_t i) { return i; }};
    case Reach::Own:
        break;
    }
    return {own, [](const LaneState&, uint32_t i) { return i; }};
}

// Often several times, which the compiler may combine. Where lanes share a place, the order of what they do
// there would count.
LaneStep RandomBytecode::AccessMemory(Reach reach)
{
    uint32_t memory = Below(kUsualViews + (setup_.hasGroupMemory ? 2 : 0));
    // Skips the rows of the chosen views: 4 and 5 become 6 and 7, the memory of the group. Chosen
    // views are reached in the place of the first view instead.
    memory += memory < kUsualViews ? 0 : kViews - kUsualViews;
    const uint32_t more = reach != Reach::Chosen && Below(3) == 0 ? 1 + Below(4) : 0;
    // Found once for all accesses of the statement, so that they meet in the same dwords of the
    // same lane.
    const Owner owner = FindOwner(reach);
    LaneStep step = AccessMemory(memory, reach, owner, more != 0);
    for (uint32_t i = 0; i < more; ++i)
        step = Behind(step, AccessMemory(memory, reach, owner, true));
    return step;
}

// A store, a load or an atomic operation.
LaneStep RandomBytecode::AccessMemory(uint32_t memory, Reach reach, const Owner& owner, bool mostlyLoads)
{
    const uint32_t slot = Below(kSlots), reg = kFirstInteger + Below(kNumbers), channel = Below(4);
    const MemoryRow& row = kMemories[memory];
    // Which lane comes to which place is unknown then, so all of them have to write the same
    // constants and none may read.
    const bool isCounted = reach == Reach::Counted;
    // Where the order is open, it makes no difference to the first two.
    const uint32_t kind = reach == Reach::Chosen                  ? 1
                          : mostlyLoads && !isCounted && Below(4) ? 2
                                                                  : Below(isCounted ? 2 : 4);
    // Where it is: of elements, the byte stands behind their number.
    const bool isPlane = row.form == MemoryRow::Plane, isTyped = isPlane || row.form == MemoryRow::Texels;
    // Elements of views are as large as the share of a lane, those of the group's memory may be
    // smaller.
    const uint32_t elementSlots =
        row.form == MemoryRow::Elements && row.type == ThreadGroupSharedMemory ? setup_.elementSlots : kSlots;
    const TokenList lane = owner.lane, byte = Immediate(4 * (slot % elementSlots)),
                    first = isPlane ? Swizzled(Temp, kScratch) : Selected(Temp, kScratch, 0);
    if (row.form == MemoryRow::Elements) {
        // With smaller elements, the slot also decides which of the lane's elements it is. If a
        // lane had 16 slots and elements had 4, slot 6 of lane 2 would be in element 2 * 4 + 1 =
        // 9, at byte 8.
        if (elementSlots == kSlots)
            program_->Add(Opcode::Mov, {Masked(Temp, kScratch, 1), lane});
        else
            program_->Add(Opcode::IMad, {Masked(Temp, kScratch, 1), lane, Immediate(kSlots / elementSlots),
                                         Immediate(slot / elementSlots)});
        // Atomic operations take the element and the byte as one operand, loads and stores as two.
        program_->Add(Opcode::Mov, {Masked(Temp, kScratch, 2), byte});
    } else if (isPlane) {
        program_->Add(Opcode::Mov, {Masked(Temp, kScratch, 1), Immediate(slot)});
        program_->Add(Opcode::Mov, {Masked(Temp, kScratch, 2), lane});
    } else {
        // Raw memory is addressed in bytes, texels by their number.
        const uint32_t unit = row.form == MemoryRow::Raw ? 4 : 1;
        program_->Add(Opcode::IMad,
                      {Masked(Temp, kScratch, 1), lane, Immediate(unit * kSlots), Immediate(unit * slot)});
    }
    // Kind 0 stores, 1 is an atomic operation without a result and 3 one with a result. Kind 2
    // loads, or stores in half of the cases unless loads are preferred.
    const bool loads = kind == 2 && (mostlyLoads || Below(2) == 0), stores = !loads && kind % 2 == 0;
    // Texels have one component, and elements end.
    const uint32_t dwords = isTyped ? 1 : 1 + Below(elementSlots - slot % elementSlots), mask = 1 + Below(15);
    // A load may have any of them in any component, and a store any component in them.
    std::array<uint32_t, 4> from;
    // For loads this selects among the dwords in reach, so nothing behind the element or the
    // lane's share is read. For stores it selects components of the register.
    for (uint32_t& component : from)
        component = Below(loads ? dwords : 4);
    const uint8_t swizzle = SShaderSwizzle::Of(from[0], from[1], from[2], from[3]);
    // Stores to typed views name all four components though the texels have one. Other stores
    // write the first dwords without a gap.
    const uint32_t selection = loads ? Swizzle(swizzle) : stores ? Mask(isTyped ? 15 : (1 << dwords) - 1) : 0;
    TokenList view;
    std::function<uint32_t(const LaneState&)> start = [=](const LaneState&) {
        return memory * kSlots + slot;
    };
    // The chosen views are raw like the first one, so its address fits them. Counted accesses
    // can't choose, as the choice depends on a lane and it is open which one comes to which place.
    if (memory == 0 && !isCounted && MayChoose()) {
        const ChosenRegister chosen = ChooseRegister(kChosenViews, selection);
        start = [=](const LaneState& of) { return (kUsualViews + chosen.place(of)) * kSlots + slot; };
        view = chosen.token;
    } else {
        view = row.type == UnorderedAccessView ? Bound(*program_, row.type, row.number, selection)
                                               : MakeOperand(row.type, selection, {row.number});
    }
    // The owner decides whose memory it is, but the accessing lane decides the view, so both are
    // computed from the registers of the latter. A dword that nobody wrote so far is created as
    // zero.
    const auto dwordOf = [=](LanesState& state, uint32_t i, uint32_t c) -> uint32_t& {
        const LaneState& lane = state.lanes[i];
        return state.lanes[owner.number(lane, i)].memory[start(lane) + c];
    };
    const Dwords common = ConstantOf(4 + Below(4));
    const auto given = [=](const LaneState& of, uint32_t c) {
        return isCounted ? common[c] : of.temps[reg][c];
    };

    if (loads || stores) {
        std::vector<TokenList> operands = {first};
        if (row.form == MemoryRow::Elements)
            operands = {elementSlots == kSlots ? lane : first, byte};
        // Loads may also tell what is mapped.
        constexpr Opcode kOpcodes[][3] = {
            {Opcode::LdRaw, Opcode::StoreRaw, Opcode::LdRawFeedback},
            {Opcode::LdStructured, Opcode::StoreStructured, Opcode::LdStructuredFeedback},
            {Opcode::LdUavTyped, Opcode::StoreUavTyped, Opcode::LdUavTypedFeedback},
            {Opcode::LdUavTyped, Opcode::StoreUavTyped, Opcode::LdUavTypedFeedback}};
        operands.insert(operands.begin(), loads ? Masked(Temp, reg, mask) : view);
        operands.push_back(loads ? view : isCounted ? ImmediateBits(common) : Swizzled(Temp, reg, swizzle));
        // Asked only for loads from views, and before the instruction is added, since the answer
        // selects the opcode.
        const bool tells = loads && row.type == UnorderedAccessView && MayTellMapping(operands);
        program_->Add(kOpcodes[row.form][stores ? 1 : 2 * tells], operands);
        if (stores)
            return [=](LanesState& state, LaneMask lanes) {
                // Takes from[c] as the swizzle of the register does. The constants are written
                // without a swizzle, so there component c goes to dword c.
                ForEachLane(lanes & ~state.discarded, [&](uint32_t i) {
                    for (uint32_t c = 0; c < dwords; ++c)
                        dwordOf(state, i, c) = given(state.lanes[i], isCounted ? c : from[c]);
                });
            };
        // Called after the load has been added, so that whatever it adds stands behind it.
        const LaneStep checked = CheckMapping();
        const LaneStep loaded = [=](LanesState& state, LaneMask lanes) {
            ForEachLane(lanes, [&](uint32_t i) {
                // Reads everything before it writes: the target may be a register from which the
                // view is chosen, and changing it halfway would move the remaining reads.
                Dwords values;
                for (uint32_t c = 0; c < 4; ++c)
                    values[c] = dwordOf(state, i, from[c]);
                for (uint32_t c = 0; c < 4; ++c)
                    if (mask >> c & 1)
                        state.lanes[i].temps[reg][c] = values[c];
            });
        };
        return Behind(loaded, checked);
    }

    const bool returns = kind > 1;
    // Several lanes may choose the same owner, and then an exchange would leave the value of
    // whoever came last. So those accesses stay with the operations of the table. A plain exchange
    // exists only with a result.
    const uint32_t into = kFirstInteger + Below(kNumbers), others = reach == Reach::Chosen ? 0 : 1 + returns,
                   operation = Below(static_cast<uint32_t>(std::size(kAtomics)) + others);
    const bool compares = operation == std::size(kAtomics), exchanges = operation > std::size(kAtomics);
    std::vector<TokenList> operands = {view,
                                       row.form == MemoryRow::Elements ? Swizzled(Temp, kScratch) : first};
    if (returns)
        operands.insert(operands.begin(), Masked(Temp, into, mask));
    // Compares with zero, the initial value of the views, so that the exchange succeeds on a dword
    // that nobody has changed. The operand stands before the new value.
    if (compares)
        operands.push_back(Immediate(0));
    operands.push_back(isCounted ? Immediate(common[channel]) : Selected(Temp, reg, channel));
    program_->Add(exchanges  ? Opcode::ImmAtomicExch
                  : compares ? (returns ? Opcode::ImmAtomicCmpExch : Opcode::AtomicCmpStore)
                  : returns  ? kAtomics[operation].returning
                             : kAtomics[operation].silent,
                  operands);
    return [=](LanesState& state, LaneMask lanes) {
        ForEachLane(lanes, [&](uint32_t i) {
            // Discarded lanes change nothing and get zero as their result.
            uint32_t old = 0; // for those that don't count
            if (!(state.discarded >> i & 1)) {
                uint32_t& dword = dwordOf(state, i, 0);
                // Read before the result is written, as both may be the same register.
                const uint32_t value = given(state.lanes[i], channel);
                old = dword;
                dword = exchanges  ? value
                        : compares ? (old == 0 ? value : old)
                                   : kAtomics[operation].compute(old, value);
            }
            for (uint32_t c = 0; c < 4 && returns; ++c)
                if (mask >> c & 1)
                    state.lanes[i].temps[into][c] = old;
        });
    };
}

} // namespace OXA::TestTools
