// Statements of random programs that read and write memory of their lane: arrays, views, and what a thread
// group shares.
#include "frontend/direct3d_client.h"
#include "frontend/random_bytecode_parts.h"

#include <algorithm>

namespace OXA::TestTools {
namespace {

using enum OperandType;

int32_t S(uint32_t value) { return static_cast<int32_t>(value); }

struct AtomicRow
{
    Opcode silent, returning;
    uint32_t (*compute)(uint32_t old, uint32_t value);
};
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
    constexpr uint32_t kBuffer = 1, kPlane = 3, kUInts = 0x4444;
    DeclareBound(program, Opcode::DclUavRaw, UnorderedAccessView, kView);
    constexpr uint32_t kHasCounter = 1 << 23;
    DeclareBound(program, Opcode::DclUavStructured, UnorderedAccessView, kElementView, kHasCounter,
                 {kLaneBytes});
    DeclareBound(program, Opcode::DclUavTyped, UnorderedAccessView, kTexelView, kBuffer << 11, {kUInts});
    DeclareBound(program, Opcode::DclUavTyped, UnorderedAccessView, kPlaneView, kPlane << 11, {kUInts});
    if (HasRanges(program))
        kChosenViews.Declare(program, Opcode::DclUavRaw);
}

void RandomBytecode::DeclareGroupMemory(BytecodeProgram& program, uint32_t lanes)
{
    program.Add(Opcode::DclTgsmRaw, {MakeOperand(ThreadGroupSharedMemory, 0, {0})},
                {.words = {lanes * kLaneBytes}});
    program.Add(Opcode::DclTgsmStructured, {MakeOperand(ThreadGroupSharedMemory, 0, {1})},
                {.words = {kLaneBytes, lanes}});
    if (lanes <= kMostExchanging)
        program.Add(Opcode::DclTgsmRaw, {MakeOperand(ThreadGroupSharedMemory, 0, {kExchanged})},
                    {.words = {lanes * 16}});
}

void RandomBytecode::BindViews(std::map<uint32_t, Surface>& surfaces, uint32_t lanes, RenderCoreFamily family)
{
    for (const uint32_t view : {kView, kChosenView, kChosenView + 1})
        surfaces[kFirstView + view] = Surface::Zeros(lanes * kLaneBytes);
    Surface& elements = surfaces[kFirstView + kElementView] = Surface::Zeros(lanes * kLaneBytes);
    elements.stride = family == RenderCoreFamily::FamD ? 0 : kLaneBytes;
    elements.counter = kFirstCount;
    surfaces[kFirstView + kTexelView] = Surface::Typed({lanes * kSlots}, 1);
    surfaces[kFirstView + kPlaneView] = Surface::Typed({kSlots, lanes}, 1);
}

void RandomBytecode::CompareViews(const std::map<uint32_t, Surface>& surfaces, const LaneState& lane,
                                  uint32_t number, bool writes, std::ostream& fault)
{
    for (uint32_t place = 0; place < kViews * kSlots; ++place) {
        const auto found = lane.memory.find(place);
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
    const bool isUp = Below(2) == 0;
    const uint32_t reg = AnyInteger(), mask = 1 + Below(15);
    usesCounters_ = true;
    mayBeAlone_ |= setup_.hasQuads;
    program_->Add(isUp ? Opcode::ImmAtomicAlloc : Opcode::ImmAtomicConsume,
                  {Masked(Temp, kScratch, 1), Bound(*program_, UnorderedAccessView, kElementView, 0)});
    program_->Add(Opcode::ULt,
                  {Masked(Temp, reg, mask), Selected(Temp, kScratch, 0), Immediate(2 * kFirstCount)});
    const LaneStep store = Store(reg, mask, [](const LaneState&) { return Dwords{~0u, ~0u, ~0u, ~0u}; });
    return [=](LanesState& state, LaneMask lanes) {
        ForEachLane(lanes & ~state.discarded, [&](uint32_t i) { state.lanes[i].counted += isUp ? 1 : ~0u; });
        store(state, lanes);
    };
}

LaneStep RandomBytecode::Array()
{
    const uint32_t mask = 1 + Below(15), index = kFirstInteger + Below(kNumbers), channel = Below(4),
                   reg = kFirstInteger + Below(kNumbers);
    const IndexPlace place = PlaceOfIndex(0);
    program_->Add(Opcode::And, {place.written, Selected(Temp, index, channel), Immediate(1)});
    const uint32_t offset = Below(3);
    const auto element = [&](uint32_t selection) {
        return Element(IndexableTemp, 0, {place.read, offset}, selection);
    };
    const auto placeIn = [=](const LaneState& lane) { return (lane.temps[index][channel] & 1) + offset; };
    if (Below(2) == 0) {
        program_->Add(Opcode::Mov, {Masked(Temp, reg, mask), element(Swizzle())});
        return Store(reg, mask, [=](const LaneState& lane) { return lane.array[placeIn(lane)]; });
    }
    program_->Add(Opcode::Mov, {element(Mask(mask)), Swizzled(Temp, reg)});
    return [=](LanesState& state, LaneMask lanes) {
        ForEachLane(lanes, [&](uint32_t i) {
            LaneState& lane = state.lanes[i];
            Dwords& values = lane.array[placeIn(lane)];
            for (uint32_t c = 0; c < 4; ++c)
                if (mask >> c & 1)
                    values[c] = lane.temps[reg][c];
        });
    };
}

// Lanes hand each other a value in the memory of their group.
LaneStep RandomBytecode::Exchange()
{
    constexpr uint32_t kBarrier = 0b0011 << 11; // of the threads, and their memory
    const uint32_t from = AnyInteger(), into = AnyInteger(), mask = 1 + Below(15), distance = 1 + Below(7);
    const TokenList place = Selected(Temp, kScratch, 0);
    const auto placeOf = [&](const TokenList& lane) {
        program_->Add(Opcode::IShl, {Masked(Temp, kScratch, 1), lane, Immediate(4)});
    };
    placeOf(Selected(Temp, kLane, 3));
    program_->Add(Opcode::StoreRaw, {MakeOperand(ThreadGroupSharedMemory, Mask(15), {kExchanged}), place,
                                     Swizzled(Temp, from)});
    program_->Add(Opcode::Sync, {}, {kBarrier});
    program_->Add(Opcode::Xor, {Masked(Temp, kScratch, 1), Selected(Temp, kLane, 3), Immediate(distance)});
    placeOf(place);
    program_->Add(Opcode::LdRaw, {Masked(Temp, into, mask), place,
                                  MakeOperand(ThreadGroupSharedMemory, Swizzle(), {kExchanged})});
    program_->Add(Opcode::Sync, {}, {kBarrier});
    return [=](LanesState& state, LaneMask lanes) {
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

LaneStep RandomBytecode::Memory(uint32_t depth)
{
    if (setup_.hasCounters && MayReadMemory() && Below(3) == 0)
        return Count();
    if (setup_.exchanges && depth == 0 && !mayBeAlone_ && !isInFunction_ && Below(2) == 0)
        return Exchange();
    return AccessMemory();
}

// Stores, loads and atomic operations on the lane's own dwords.
LaneStep RandomBytecode::AccessMemory()
{
    uint32_t memory = Below(kUsualViews + (setup_.hasGroupMemory ? 2 : 0));
    memory += memory < kUsualViews ? 0 : kViews - kUsualViews;
    const uint32_t slot = Below(kSlots), reg = kFirstInteger + Below(kNumbers), channel = Below(4);
    const MemoryRow& row = kMemories[memory];
    const bool mayRead = MayReadMemory();
    const uint32_t kind = Below(mayRead ? 4 : 2);
    mayBeAlone_ |= setup_.hasQuads && kind > 1;
    // Where it is: of elements, the byte stands behind their number.
    const bool isPlane = row.form == MemoryRow::Plane, isTyped = isPlane || row.form == MemoryRow::Texels;
    const TokenList lane = Selected(Temp, kLane, 3), byte = Immediate(4 * slot),
                    first = isPlane ? Swizzled(Temp, kScratch) : Selected(Temp, kScratch, 0);
    if (row.form == MemoryRow::Elements) {
        program_->Add(Opcode::Mov, {Masked(Temp, kScratch, 1), lane});
        program_->Add(Opcode::Mov, {Masked(Temp, kScratch, 2), byte});
    } else if (isPlane) {
        program_->Add(Opcode::Mov, {Masked(Temp, kScratch, 1), Immediate(slot)});
        program_->Add(Opcode::Mov, {Masked(Temp, kScratch, 2), lane});
    } else {
        const uint32_t unit = row.form == MemoryRow::Raw ? 4 : 1;
        program_->Add(Opcode::IMad,
                      {Masked(Temp, kScratch, 1), lane, Immediate(unit * kSlots), Immediate(unit * slot)});
    }
    const bool loads = kind == 2 && Below(2) == 0, stores = !loads && kind % 2 == 0;
    // Texels have one component, and elements end.
    const uint32_t dwords = isTyped ? 1 : 1 + Below(kSlots - slot);
    std::function<uint32_t(const LaneState&)> start = [=](const LaneState&) {
        return memory * kSlots + slot;
    };
    const auto operand = [&](uint32_t selection) {
        if (memory == 0 && MayChoose()) {
            const ChosenRegister view = ChooseRegister(kChosenViews, selection);
            start = [=](const LaneState& of) { return (kUsualViews + view.place(of)) * kSlots + slot; };
            return view.token;
        }
        return row.type == UnorderedAccessView ? Bound(*program_, row.type, row.number, selection)
                                               : MakeOperand(row.type, selection, {row.number});
    };
    if (loads || stores) {
        std::vector<TokenList> operands = {first};
        if (row.form == MemoryRow::Elements)
            operands = {lane, byte};
        constexpr Opcode kOpcodes[][2] = {{Opcode::LdRaw, Opcode::StoreRaw},
                                          {Opcode::LdStructured, Opcode::StoreStructured},
                                          {Opcode::LdUavTyped, Opcode::StoreUavTyped},
                                          {Opcode::LdUavTyped, Opcode::StoreUavTyped}};
        const Opcode opcode = kOpcodes[row.form][stores];
        const uint32_t mask = (1 << dwords) - 1;
        if (stores) {
            operands.insert(operands.begin(), operand(Mask(isTyped ? 15 : mask)));
            operands.push_back(Swizzled(Temp, reg));
            program_->Add(opcode, operands);
            return [=](LanesState& state, LaneMask lanes) {
                ForEachLane(lanes & ~state.discarded, [&](uint32_t i) {
                    LaneState& of = state.lanes[i];
                    for (uint32_t c = 0; c < dwords; ++c)
                        of.memory[start(of) + c] = of.temps[reg][c];
                });
            };
        }
        operands.insert(operands.begin(), Masked(Temp, reg, mask));
        operands.push_back(operand(Swizzle()));
        program_->Add(opcode, operands);
        return Store(reg, mask, [=](const LaneState& of) {
            Dwords values = {};
            for (uint32_t c = 0; c < dwords; ++c)
                if (const auto found = of.memory.find(start(of) + c); found != of.memory.end())
                    values[c] = found->second;
            return values;
        });
    }

    const bool returns = kind > 1;
    const uint32_t into = kFirstInteger + Below(kNumbers), mask = 1 + Below(15),
                   operation = Below(static_cast<uint32_t>(std::size(kAtomics)) + 1 + returns);
    const bool compares = operation == std::size(kAtomics), exchanges = operation > std::size(kAtomics);
    const TokenList place = row.form == MemoryRow::Elements ? Swizzled(Temp, kScratch) : first,
                    value = Selected(Temp, reg, channel);
    std::vector<TokenList> operands = {operand(0), place};
    if (returns)
        operands.insert(operands.begin(), Masked(Temp, into, mask));
    if (compares)
        operands.push_back(Immediate(0));
    operands.push_back(value);
    program_->Add(exchanges  ? Opcode::ImmAtomicExch
                  : compares ? (returns ? Opcode::ImmAtomicCmpExch : Opcode::AtomicCmpStore)
                  : returns  ? kAtomics[operation].returning
                             : kAtomics[operation].silent,
                  operands);
    return [=](LanesState& state, LaneMask lanes) {
        ForEachLane(lanes & ~state.discarded, [&](uint32_t i) {
            LaneState& of = state.lanes[i];
            uint32_t& dword = of.memory[start(of)];
            const uint32_t old = dword, given = of.temps[reg][channel];
            dword = exchanges  ? given
                    : compares ? (old == 0 ? given : old)
                               : kAtomics[operation].compute(old, given);
            for (uint32_t c = 0; c < 4 && returns; ++c)
                if (mask >> c & 1)
                    of.temps[into][c] = old;
        });
    };
}

} // namespace OXA::TestTools
