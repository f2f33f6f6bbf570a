// Pipelines of Direct3D 12 for random programs. What a program declares is bound in a way that follows from
// its seed: in tables or in the payload, among other things, and among those of other stages.
#pragma once

#include "frontend/direct3d12_client.h"
#include "frontend/random_shaders.h"
#include "frontend/stage_layout.h"
#include "shared/draws.h"

namespace OXA::TestTools::RandomShaders {

// For programs of one stage: the others have their resources elsewhere.
class StageClient : public Direct3DClient
{
public:
    // OnlyFor narrows the usual layout to this one stage.
    StageClient(RenderCoreFamily family, SHADER_TYPE stage, std::optional<uint16_t> revision = {})
        : Direct3DClient(family, 0, revision, OnlyFor(stage, Direct3DLayout()))
    {
        // RegistersOf counts its places from these same two numbers, so a test finds its buffers
        // and resources alike with a pipeline and without one.
        firstConstantBuffer = kFirstConstantBuffer;
        firstResource = kFirstResource;
    }
};

// Drivers of Direct3D 12 fill the binding table up to the last entry that the kernel names.
inline void ExpectLastEntryOf(const SCompilerOutputCommon& record, const SharedUnits& units)
{
    // One bit for each unit whose messages name a table entry. The kernel's own memory is reached
    // through unit 10 too, but a message with bit 18 set is scratch and has no entry to count.
    constexpr unsigned kUnitsWithTable = 1 << 2 | 1 << 4 | 1 << 5 | 1 << 9 | 1 << 10 | 1 << 12, kMemory = 10,
                       kEnd = 250;
    for (const Message& message : units.messages) {
        const bool isScratch = message.target == kMemory && message.Field(18, 18);
        const bool namesEntry = (kUnitsWithTable >> message.target & 1) && !isScratch;
        const unsigned entry = message.Field(0, 7);
        // Entries from 250 on are left out of the comparison. With a reported minimum of 11, a
        // message for entry 12 fails and one for entry 250 passes.
        EXPECT_TRUE(!namesEntry || entry >= kEnd || entry <= record.reportedMinimum) << entry;
    }
}

// The constructor does all the work: it draws how each group of registers is bound, then lays out
// the payload and notes in places what the program must find where. Describe only reads the result
// and may be called for many clients. Since the draws come from one row that starts with the seed,
// one more or one fewer gives every later choice another value, and a known seed then stands for
// another pipeline.
class RandomPipeline : Draws
{
public:
    RandomPipeline(const Program& program, SHADER_TYPE stage, const PLATFORM_STR& platform)
        : Draws(program.seed), stage_(stage), addressDwords_(HasWideAddresses(platform) ? 2 : 1)
    {
        // The loop changes copies, so the numbers in RegistersOf stay relative. Places of the test
        // don't move with the registers.
        for (Registers& registers : RegistersOf(program)) {
            registers.first += program.bytecode.firstRegister;
            registers.space += program.bytecode.firstSpace;
            AddRegisters(registers);
        }
        // The order matters from here on. Widen needs the sorting of JoinNeighbours and a
        // parameters_ without tables, PutIntoTables needs the final ranges, and FillPayload needs
        // the final order of parameters, so both shuffles come before it.
        JoinNeighbours();
        Widen();
        PutIntoTables();
        AddOthers();
        Shuffle(parameters_);
        Shuffle(samplers_);
        FillPayload(program.hasOwnConstants);
        // Render targets keep their own numbers in the binding table. Other stages have none.
        for (uint32_t target = 0; target < kRandomOutputs && stage == SHADER_TYPE::Pixel; ++target)
            places.table[target] = target;
    }

    // PutIntoTables fills the table, FillPayload the addresses, and the two methods for samplers
    // the samplers.
    PipelinePlaces places;         // where a test has everything that the program finds
    std::vector<uint32_t> payload; // whole registers, behind the driver's own values

    void Describe(Direct3D12Client& client) const
    {
        // Each flag is the bit whose number is the stage's visibility: 4 gives 0x10. Compute has
        // no flag of its own.
        constexpr uint32_t kDenials[] = {0x2, 0x10, 0x20, 0x4, 0x8, 0}; // flags, by stage
        client.description.driverSurfaces[0] = kThreadRecords;
        client.description.driverSurfaces[1] = kRecordCount;
        client.description.nullSurface = kNullPlace;
        const auto own = static_cast<uint32_t>(stage_);
        // The own stage gets another table than the rest, so a mix-up of stages shows. If there
        // are six stages, 9 parameters give table 3 to the own one and 4 to the others.
        for (uint32_t stage = 0; stage < kShaderTypeCount; ++stage)
            client.description.tables[stage] =
                static_cast<uint32_t>(parameters_.size() + (stage != own)) % kShaderTypeCount;
        client.onlyStage = stage_;
        if (stage_ != SHADER_TYPE::Compute)
            client.description.firstConstantBlocks[static_cast<uint32_t>(stage_)] = ownConstants_;
        // Every stage is denied access except the own one, whose bit is cleared.
        client.signatureFlags = 0x3F & ~kDenials[static_cast<uint32_t>(stage_)];
        client.staticSamplers = samplers_;
        // Bindings keep their order, unlike parameters: where two have the same registers, the
        // later one has the right entry.
        for (const SPipelineBinding& binding : bindings_)
            client.AddBinding(binding);
        // The payload was filled in this same order, so parameters must be handed over as they
        // stand.
        for (const Parameter& parameter : parameters_)
            if (parameter.type == Type::DescriptorTable)
                client.AddTable(parameter.ranges, parameter.visibility);
            else
                client.AddValue(parameter.type, parameter.value, parameter.visibility);
    }

private:
    using Type = SD3D12RootParameter::Type;
    // A parameter with the place kUnused belongs to nothing in the program: its constants are
    // noise and its address leads nowhere in places. No real place may have that number.
    static constexpr uint32_t kNullPlace = 247, kRegisterDwords = 8, kStateBytes = 64, kUnused = 0x7777;

    struct Registers
    {
        D3D12RangeType type;
        uint32_t first, count, space;
        // Further registers have the places behind it, one by one.
        uint32_t place;            // of the first one in a test, or the sampler's number
        bool mayBeAddress = false; // which has neither format nor counter
        uint32_t constants = 0;    // that its rows have
    };
    // Registers behind each other, some of which the program has.
    struct Range
    {
        D3D12RangeType type;
        uint32_t first, count, space;
        // In ascending order, and never empty. PutIntoTables takes the last one for the end of
        // what the program has.
        std::vector<Registers> used;
        uint32_t passed = 0; // registers in front of it that the driver's binding has, too

        // In 64 bits, because a range may reach the last register: 0xFFFFFFFF with a count of 1
        // ends at 1 << 32 instead of 0.
        uint64_t End() const { return uint64_t{first} + count; }
    };
    // Tables use ranges and leave value alone, the other types do the reverse. Visibility 0 means
    // all stages.
    struct Parameter
    {
        Type type;
        uint32_t visibility = 0;
        std::vector<SD3D12DescriptorRange> ranges = {};
        SD3D12RootParameter::Register value = {};
        uint32_t place = kUnused;
    };

    uint32_t OwnVisibility() const
    {
        // The numbers of Direct3D 12, in the order of SHADER_TYPE. Compute has just the 0 for all.
        constexpr uint32_t kVisibilities[] = {1, 4, 5, 2, 3, 0};
        return kVisibilities[static_cast<uint32_t>(stage_)];
    }
    uint32_t AnyVisibility() { return Below(2) ? OwnVisibility() : 0; }
    // Never the own one, as long as that isn't 0. From 4, the draws 0 to 3 give 5, 1, 2 and 3; a
    // fourth would come back to 4. AddOthers returns for compute before it gets here.
    uint32_t OthersVisibility() { return 1 + (OwnVisibility() + Below(4)) % 5; }

    // Must agree with what RandomBytecode declares. An entry of several registers stays in one
    // range however it is bound, and isn't offered as an address.
    static std::vector<Registers> RegistersOf(const Program& program)
    {
        using enum D3D12RangeType;
        constexpr uint32_t kTexture = RandomBytecode::kTexture, kTextures = RandomBytecode::kTextures;
        const bool hasCounter = program.usesCounters;
        std::vector<Registers> all = {
            {ConstantBuffers, 0, 1, 0, kFirstConstantBuffer, true, 4 * RandomBytecode::kRows},
            {ConstantBuffers, 1, RandomBytecode::kConstantBuffers - 1, 0, kFirstConstantBuffer + 1},
            {ShaderResources, RandomBytecode::kFirstChosen, RandomBytecode::kMostChosen, 1,
             kFirstResource + RandomBytecode::kFirstChosen},
            {Samplers, RandomBytecode::kSampler, 1, 0, RandomBytecode::kSampler},
            {Samplers, 4, 4, 0, 4},
            {UnorderedAccessViews, 5, 2, 0, kFirstView + 5}};
        // Textures come first and need a descriptor for their format, so just the buffers behind
        // them may be addresses.
        for (uint32_t i = 0; i < kTextures + RandomBytecode::kBuffers; ++i)
            all.push_back(
                {ShaderResources, kTexture + i, 1, 0, kFirstResource + kTexture + i, i >= kTextures});
        // Views 5 and 6 are missing because they stand above as a pair. View 2 can be an address
        // unless the program counts with it, since an address has no counter.
        for (const uint32_t view : {0, 1, 2, 3, 4, 7})
            all.push_back({UnorderedAccessViews, view, 1, 0, kFirstView + view,
                           view == 1 || view == 3 || (view == 2 && !hasCounter)});
        return all;
    }

    void AddRegisters(const Registers& registers)
    {
        // A draw happens just where the condition before it holds. The first constant buffer thus
        // becomes constants, an address or part of a table in a third of the cases each.
        if (registers.constants != 0 && Below(3) == 0) {
            parameters_.push_back({Type::Constants,
                                   AnyVisibility(),
                                   {},
                                   {registers.first, registers.space, registers.constants},
                                   registers.place});
        } else if (registers.mayBeAddress && Below(2)) {
            // Samplers never get here, as none of them may be an address, so what remains is a
            // view.
            const Type type = registers.type == D3D12RangeType::ConstantBuffers   ? Type::ConstantBuffer
                              : registers.type == D3D12RangeType::ShaderResources ? Type::ShaderResource
                                                                                  : Type::UnorderedAccessView;
            parameters_.push_back(
                {type, AnyVisibility(), {}, {registers.first, registers.space, kUnused}, registers.place});
        } else if (registers.type == D3D12RangeType::Samplers && registers.count == 1 && Below(3) == 0) {
            // The place travels in the first dword of the sampler's state, where AddStaticSamplers
            // picks it up.
            samplers_.push_back({{registers.place}, registers.first, registers.space, AnyVisibility()});
        } else {
            ranges_.push_back(
                {registers.type, registers.first, registers.count, registers.space, {registers}});
        }
    }

    static bool AreAlike(const Range& a, const Range& b) { return a.type == b.type && a.space == b.space; }
    void JoinNeighbours()
    {
        // Only ranges next to each other are compared, here and in Widen, so those of one type and
        // space must stand together by register.
        std::ranges::sort(
            ranges_, {}, [](const Range& range) { return std::tuple(range.type, range.space, range.first); });
        for (size_t i = 1; i < ranges_.size(); ++i) {
            Range &before = ranges_[i - 1], &range = ranges_[i];
            if (!AreAlike(before, range) || before.End() != range.first || Below(2))
                continue;
            before.count += range.count;
            before.used.insert(before.used.end(), range.used.begin(), range.used.end());
            // The index steps back so that the next range meets the same one in front: registers
            // 0, 1 and 2 can all become one range. Both references are stale after this.
            ranges_.erase(ranges_.begin() + static_cast<ptrdiff_t>(i--));
        }
    }
    // By registers that nobody else has. The last ones may have no end.
    void Widen()
    {
        // From low to high: the range in front already has its new end, and the one behind will
        // later respect the end that this one gets. Ranges therefore don't overlap.
        for (size_t i = 0; i < ranges_.size(); ++i) {
            Range& range = ranges_[i];
            // Free registers go from low up to, but not including, high.
            uint64_t low = i > 0 && AreAlike(ranges_[i - 1], range) ? ranges_[i - 1].End() : 0;
            uint64_t high = i + 1 < ranges_.size() && AreAlike(ranges_[i + 1], range) ? ranges_[i + 1].first
                                                                                      : uint64_t{1} << 32;
            // Types aren't compared, which keeps ranges out of more registers than they must
            // avoid, but never out of too few.
            const auto keepOut = [&](uint32_t reg, uint32_t space) {
                if (space == range.space && reg < range.first)
                    low = std::max(low, uint64_t{reg} + 1);
                if (space == range.space && reg >= range.End())
                    high = std::min(high, uint64_t{reg});
            };
            // There are no tables among them yet. The unset register of a table would wrongly
            // count as taken.
            for (const Parameter& parameter : parameters_)
                keepOut(parameter.value.reg, parameter.value.space);
            for (const SD3D12StaticSampler& sampler : samplers_)
                keepOut(sampler.reg, sampler.space);
            // At most three registers, and no more than are free: with low at 8 and the first at
            // 10, it is 0 to 2.
            const uint32_t before =
                Below(static_cast<uint32_t>(std::min(range.first - low, uint64_t{3})) + 1);
            range.first -= before;
            range.count += before;
            // Bit 32 is left only if nothing follows in this space that the range must avoid. Such
            // a range skips passed, which would make the sum in AddBinding overflow.
            if (high >> 32 && Below(3) == 0) {
                range.count = UINT32_MAX;
                continue;
            }
            range.passed = Below(static_cast<uint32_t>(std::min(range.first - low, uint64_t{3})) + 1);
            range.count += Below(static_cast<uint32_t>(std::min(high - range.End(), uint64_t{3})) + 1);
        }
    }

    void PutIntoTables()
    {
        // Sorting is over here; nothing later may rely on it. Samplers then go last, because a
        // table holds either samplers or other resources, and the rest keeps its shuffled order.
        Shuffle(ranges_);
        std::ranges::stable_sort(ranges_, {},
                                 [](const Range& range) { return range.type == D3D12RangeType::Samplers; });
        uint32_t entry = kFirstConstantBuffer + Below(100);
        for (const Range& range : ranges_) {
            const bool hasSamplers = range.type == D3D12RangeType::Samplers;
            Parameter* table = parameters_.empty() ? nullptr : &parameters_.back();
            // Nothing can follow a range without end in its table. Looking at the first range is
            // enough to know the kind of a table.
            const bool fits = table && table->type == Type::DescriptorTable &&
                              table->ranges.back().count != UINT32_MAX &&
                              (table->ranges[0].type == D3D12RangeType::Samplers) == hasSamplers;
            if (!fits || Below(2)) {
                parameters_.push_back({Type::DescriptorTable, AnyVisibility()});
                // The pointer is taken anew, since the vector may have moved.
                table = &parameters_.back();
            }
            table->ranges.push_back({range.type, range.count, range.first, range.space, UINT32_MAX});
            if (hasSamplers) {
                // Otherwise the offset stays UINT32_MAX, which puts the range right behind the one
                // before. A second range with its own offset begins at 20.
                if (Below(2))
                    table->ranges.back().tableOffset = 10 * static_cast<uint32_t>(table->ranges.size());
                continue;
            }
            // Up to three entries stay empty, so a kernel that merely counts on from the last
            // range is caught.
            entry += Below(4);
            AddBinding(range, entry);
            // Entry stands for the first register of the range. With entry 40 for register 8,
            // register 10 is found at 42.
            for (const Registers& used : range.used)
                for (uint32_t i = 0; i < used.count; ++i)
                    places.table[entry + used.first - range.first + i] = used.place + i;
            // Goes on behind the last register that the program has, not behind the whole range,
            // which may have no end.
            entry += range.used.back().first + range.used.back().count - range.first;
        }
        EXPECT_TRUE(IsOfProgram(entry));
    }
    // The driver's own range may begin in front of it.
    void AddBinding(const Range& range, uint32_t entry)
    {
        using Kind = SPipelineBinding::Kind;
        // In the order of D3D12RangeType. Samplers have no kind here, and PutIntoTables leaves
        // them out before.
        constexpr Kind kKinds[] = {Kind::ShaderResources, Kind::UnorderedAccessViews, Kind::ConstantBuffers};
        // Register and entry move back together, so each register keeps its entry: with 2 passed,
        // register 8 at entry 40 becomes a binding from register 6 at entry 38.
        const SPipelineBinding binding = {kKinds[static_cast<uint32_t>(range.type)],
                                          range.count + range.passed, range.first - range.passed, range.space,
                                          entry - range.passed};
        if (Below(4) == 0) { // another one that isn't the last
            bindings_.push_back(binding);
            bindings_.back().tableOffset = 0;
        }
        bindings_.push_back(binding);
    }

    void AddOthers()
    {
        // Above the spaces that ProgramFor gives to programs, so these registers never meet
        // theirs.
        constexpr uint32_t kOtherSpace = 0xFFFFFFEE;
        for (uint32_t i = Below(4); i > 0; --i)
            parameters_.push_back({Type::Constants, AnyVisibility(), {}, {i, kOtherSpace, 1 + Below(8)}});
        // Types 2 to 4 are the three kinds of addresses. They take room in the payload and push
        // the program's own further back.
        for (uint32_t i = Below(4); i > 0; --i)
            parameters_.push_back(
                {static_cast<Type>(2 + Below(3)), AnyVisibility(), {}, {i, kOtherSpace, 0}});
        // Three samplers each, from register 3, 6 or 9, so the tables don't overlap.
        for (uint32_t i = Below(4); i > 0; --i)
            parameters_.push_back({Type::DescriptorTable,
                                   AnyVisibility(),
                                   {{D3D12RangeType::Samplers, 3, i * 3, kOtherSpace, UINT32_MAX}}});
        for (uint32_t i = Below(4); i > 0; --i)
            samplers_.push_back({{}, i, kOtherSpace, AnyVisibility()});
        if (stage_ == SHADER_TYPE::Compute)
            return;
        // The same registers, of other stages.
        const size_t count = parameters_.size();
        // The count is taken before, so copies aren't copied again. It isn't 0, as the resources
        // chosen by an index always end up in a table. FillPayload passes over these copies
        // because of their visibility.
        for (uint32_t i = Below(4); i > 0; --i) {
            Parameter other = parameters_[Below(static_cast<uint32_t>(count))];
            other.visibility = OthersVisibility();
            parameters_.push_back(other);
        }
        if (!samplers_.empty() && Below(2)) {
            samplers_.push_back(samplers_[0]);
            samplers_.back().visibility = OthersVisibility();
        }
    }

    bool IsVisible(uint32_t visibility) const { return visibility == 0 || visibility == OwnVisibility(); }

    void FillPayload(bool hasOwnConstants)
    {
        // Collected apart, because the payload has all constants first, then addresses, then
        // pointers to samplers, whatever the order of the parameters.
        std::vector<uint32_t> constants, addresses, tables;
        for (const Parameter& parameter : parameters_) {
            if (!IsVisible(parameter.visibility))
                continue;
            if (parameter.type == Type::DescriptorTable) {
                AddSamplers(parameter, tables);
            } else if (parameter.type == Type::Constants) {
                // Four constants make a row: number 6 is component 2 of row 1.
                for (uint32_t i = 0; i < parameter.value.constants; ++i)
                    constants.push_back(
                        parameter.place == kUnused ? Noise() : RandomBytecode::ConstantOf(i / 4)[i % 4]);
            } else {
                // Different for each, as the number of dwords so far goes into it. With two dwords
                // each, the second address is 0x510200100.
                const uint64_t address = 0x10000100 + 0x100000 * addresses.size() +
                                         (addressDwords_ == 2 ? uint64_t{3 + addresses.size()} << 32 : 0);
                addresses.push_back(static_cast<uint32_t>(address));
                if (addressDwords_ == 2)
                    addresses.push_back(static_cast<uint32_t>(address >> 32));
                if (parameter.place != kUnused)
                    places.addresses[address] = parameter.place;
            }
        }
        AddStaticSamplers(tables);
        if (!tables.empty()) // there is always room for one more
            tables.push_back(Noise());
        // Every part begins at a whole register: 11 constants take 16 dwords. An empty part adds
        // nothing.
        for (std::vector<uint32_t>* part : {&constants, &addresses, &tables}) {
            payload.insert(payload.end(), part->begin(), part->end());
            payload.resize((payload.size() + kRegisterDwords - 1) / kRegisterDwords * kRegisterDwords,
                           Noise());
        }
        // The driver's own values: it has room for five addresses.
        const bool isCompute = stage_ == SHADER_TYPE::Compute;
        // Five addresses of two dwords need two registers, five of one dword fit into one. Compute
        // has its register even without constants of the driver, so it is added before the return.
        const uint32_t registers = isCompute ? 1 : hasOwnConstants ? addressDwords_ : 0;
        payload.resize(payload.size() + kRegisterDwords * registers, Noise());
        if (!hasOwnConstants)
            return;
        constexpr uint64_t kOwnConstants = 0x900000100;
        // A slot in the first of these registers, at a multiple of the address's size: 0, 2, 4 or
        // 6 for wide ones.
        const uint32_t number = isCompute ? 0 : addressDwords_ * Below(kRegisterDwords / addressDwords_);
        ownConstants_ = number * sizeof(uint32_t);
        // Points into the payload, which must not grow any more.
        uint32_t* const dwords = &payload[payload.size() - kRegisterDwords * registers + number];
        std::copy_n(
            std::array{static_cast<uint32_t>(kOwnConstants), static_cast<uint32_t>(kOwnConstants >> 32)}
                .begin(),
            addressDwords_, dwords);
        // The key is what the kernel can read: without the upper dword, just 0x100, which lies
        // below all the other addresses.
        places.addresses[addressDwords_ == 2 ? kOwnConstants : static_cast<uint32_t>(kOwnConstants)] =
            kFirstConstantBuffer + kImmediateConstantSlot;
    }

    // The payload has room for a pointer for each range, though those of a table share one.
    void AddSamplers(const Parameter& table, std::vector<uint32_t>& pointers)
    {
        if (table.ranges[0].type != D3D12RangeType::Samplers)
            return;
        const uint32_t states = PlaceOfStates(samplerTables_);
        // Room grows by the ranges, but pointers are packed at the front: after tables of three
        // ranges and of one, slots 0 and 1 are set and 2 and 3 are noise.
        pointers.resize(pointers.size() + table.ranges.size(), Noise());
        pointers[samplerTables_++] = states;
        uint32_t next = 0;
        for (const SD3D12DescriptorRange& range : table.ranges) {
            // An offset of UINT32_MAX continues behind the range before, just as in Direct3D 12.
            // What next holds after a range without end doesn't matter, as that is the last.
            const uint32_t first = range.tableOffset == UINT32_MAX ? next : range.tableOffset;
            next = first + range.count;
            // Ranges of other samplers match none of these and leave no places. With states at
            // 0x3000, a range at 10 and a sampler 2 behind its first, the state is at 0x3300.
            for (const Range& found : ranges_)
                if (found.type == range.type && found.space == range.space &&
                    found.first == range.firstRegister)
                    for (const Registers& used : found.used)
                        for (uint32_t i = 0; i < used.count; ++i)
                            places.samplers[states + kStateBytes * (first + used.first - found.first + i)] =
                                used.place + i;
        }
    }
    void AddStaticSamplers(std::vector<uint32_t>& pointers)
    {
        // The 100 keeps these states away from those of the tables, which are numbered from 0.
        const uint32_t states = PlaceOfStates(pointers.size() + 100);
        bool hasAny = false;
        // Samplers of other stages keep their slot, so the index is that of the whole list. If
        // none is visible, there is no pointer either.
        for (uint32_t i = 0; i < samplers_.size(); ++i) {
            if (!IsVisible(samplers_[i].visibility))
                continue;
            hasAny = true;
            places.samplers[states + kStateBytes * i] = samplers_[i].state[0];
        }
        if (hasAny)
            pointers.push_back(states);
    }
    // Room for 128 states each. The distance is no multiple of 64, so every second table is
    // aligned to 32 bytes only.
    static uint32_t PlaceOfStates(size_t table) { return 0x3000 + 0x2020 * static_cast<uint32_t>(table); }

    const SHADER_TYPE stage_;
    const uint32_t addressDwords_;
    // Still needed after the tables are made: AddSamplers looks up here which registers the
    // program has.
    std::vector<Range> ranges_;
    std::vector<Parameter> parameters_;
    std::vector<SD3D12StaticSampler> samplers_;
    std::vector<SPipelineBinding> bindings_;
    uint32_t samplerTables_ = 0;
    uint32_t ownConstants_ = 0; // where the driver's values have their address, in bytes
};

// What lies behind the hardware's values.
inline std::vector<Vec4> PayloadFor(const RandomPipeline& pipeline, const Target& target,
                                    const Direct3DClient& client, const SCompilerOutputCommon& output)
{
    // The gathered constants come first and the payload follows, bit by bit as it is, whether or
    // not its dwords make sensible floats.
    std::vector<float> values = client.GatheredConstants(output);
    if (target.hasPipeline)
        for (const uint32_t value : pipeline.payload)
            values.push_back(std::bit_cast<float>(value));
    return RowsOf(values);
}

// With the function of that stage.
inline bool Compile(Program& program, const Target& target, const Direct3DClient& client,
                    const RandomPipeline& pipeline,
                    SD3D10CompilerFunctions::Compile SD3D10CompilerFunctions::*compile,
                    SD3D12CompilerFunctions::Compile SD3D12CompilerFunctions::*compileForPipeline,
                    SCompilerOutputCommon*& output)
{
    // Limits belong to one compiler, so the new client below needs them again.
    LimitRegisters(program, *client.compiler);
    if (!target.hasPipeline)
        return (client.functions.*compile)(client.compiler, program.bytecode.Tokens(), nullptr,
                                           &program.profiling, target.level, &output);
    Direct3D12Client newer(target.family);
    LimitRegisters(program, *newer.compiler);
    // Has to come before Pipeline(), which hands over what was described.
    pipeline.Describe(newer);
    return (newer.functions.*compileForPipeline)(newer.compiler, program.bytecode.Tokens(), newer.Pipeline(),
                                                 nullptr, &program.profiling, target.level, &output);
}

} // namespace OXA::TestTools::RandomShaders
