// Random shaders of Direct3D 10 and 11 that find what the client binds in any slots, and any place that its
// layout has for them.
#include "frontend/bytecode_program.h"
#include "frontend/direct3d_client.h"
#include "frontend/geometry_thread.h"
#include "frontend/patches.h"
#include "frontend/pixel_threads.h"
#include "shared/draws.h"
#include "shared/random_programs.h"

#include <algorithm>
#include <sstream>

namespace OXA::TestTools {
namespace {

using enum OperandType;
using Dwords = std::array<uint32_t, 4>;

constexpr uint32_t kFloats = 0x5555; // of a texture's components
// Numbers run from 0 to 7, and a lane indexes the immediate rows by its number, so kImmediateRows
// must not be less than kNumbers. An element of 32 bytes is eight dwords.
constexpr uint32_t kTargets = 8, kRows = 300, kImmediateRows = 8, kNumbers = 8, kElementBytes = 32;
// Of each view: what nobody writes, what lanes of the same number share, and what all do.
constexpr uint32_t kDwords = 256, kOwnDwords = 128, kSharedDword = 200, kFirstCount = 1000;

// Draws slots, forms and a layout at random, writes the matching program, and knows what that must
// compute. Declare comes before Write, because it decides whether immediate constants exist; Write
// records each change to a view, and FaultOfViews replays these after the run. The program keeps
// the lane's number in r0.w, uses r0.x, r0.y and r1 as scratch and gathers the sum in r2, so a new
// kind of read or change must leave r0.w and r2 alone.
class Bindings : Draws
{
public:
    // Of what a program sees.
    enum class Form
    {
        // Texture must stay first: views draw their form as 1 + Below(3), which leaves it out.
        Texture,
        Texels, // a buffer of them
        Raw,
        Elements,
    };
    struct Bound
    {
        uint32_t slot;
        Form form;
    };

    // Without mayWrite the program gets no views to read or change, but resultView is drawn all
    // the same.
    Bindings(uint32_t seed, RenderCoreFamily family, bool mayWrite)
        : Draws(seed), family(family), mostViews_(family == RenderCoreFamily::FamA ? 8 : 64)
    {
        // MakeLayout runs once and its result is copied to each stage, so Layout() may answer with
        // stage 0 for a shader of any stage. It needs family and mostViews_, which the initializer
        // list has set by now.
        std::ranges::fill(layout.stages, MakeLayout());
        samplers_ = DifferentNumbers(2, 16);
        buffers_ = DifferentNumbers(3, 14);
        for (const uint32_t slot : DifferentNumbers(4, 128))
            resources_.push_back({slot, static_cast<Form>(Below(4))});
        resources_[0].form = Form::Texture;
        const std::vector<uint32_t> views = DifferentNumbers(4, mostViews_);
        // The first number goes to the results and is kept out of views_, so that no random write
        // can hit the buffer in which a group leaves its sums.
        resultView = views[0];
        for (size_t i = 1; i < views.size() && mayWrite; ++i)
            views_.push_back({views[i], static_cast<Form>(1 + Below(3))});
    }

    const RenderCoreFamily family;
    SBindingTableLayout layout = Direct3DLayout();
    uint32_t resultView; // that no other slot has

    void Declare(BytecodeProgram& program)
    {
        constexpr uint32_t kIndexed = 1 << 11, kInts = 0x4444, kHasCounter = 1 << 23, kBuffer = 1 << 11,
                           kPlane = 3 << 11;
        TokenList values;
        for (uint32_t row = 0; row < kImmediateRows; ++row)
            for (const uint32_t value : RowOf(kImmediateConstantSlot, row))
                values.push_back(value);
        if (Below(2) == 0) {
            program.AddImmediateConstants(values);
            hasImmediates_ = true;
        }
        for (const uint32_t slot : buffers_)
            program.Add(Opcode::DclConstantBuffer, {Element(ConstantBuffer, slot, kRows)},
                        {.controls = kIndexed});
        for (const uint32_t slot : samplers_)
            program.Add(Opcode::DclSampler, {MakeOperand(Sampler, 0, {slot})});
        for (const auto& [slot, form] : resources_) {
            const TokenList resource = MakeOperand(Resource, 0, {slot});
            if (form == Form::Raw)
                program.Add(Opcode::DclResourceRaw, {resource});
            else if (form == Form::Elements)
                program.Add(Opcode::DclResourceStructured, {resource}, {.words = {kElementBytes}});
            else
                program.Add(Opcode::DclResource, {resource},
                            {form == Form::Texture ? kPlane : kBuffer, {}, {kFloats}});
        }
        // Only structured views are declared with a counter, which is why Change allocates from it
        // for Elements alone.
        for (const auto& [slot, form] : views_) {
            const TokenList view = MakeOperand(UnorderedAccessView, 0, {slot});
            if (form == Form::Raw)
                program.Add(Opcode::DclUavRaw, {view});
            else if (form == Form::Elements)
                program.Add(Opcode::DclUavStructured, {view}, {kHasCounter, {}, {kElementBytes}});
            else
                program.Add(Opcode::DclUavTyped, {view}, {kBuffer, {}, {kInts}});
        }
    }
    // Behind the number of the lane in r0.w, leaves a sum of all that it read in r2: what that will be.
    using Value = std::function<Dwords(uint32_t number)>;
    // Emits eight steps, each a change or a read. A read lands in r1 and is folded in as r2 = 2 *
    // r2 ^ r1, so reads of a, b and c leave 4a ^ 2b ^ c: their order counts, and two equal reads
    // in a row don't simply cancel out. The returned function repeats this folding over the values
    // that one lane should have read.
    Value Write(BytecodeProgram& program)
    {
        std::vector<Value> reads;
        program.Add(Opcode::Mov, {Masked(Temp, 2), Immediate(0)});
        for (uint32_t i = 0; i < 8; ++i) {
            if (!views_.empty() && Below(3) == 0) {
                Change(program);
                continue;
            }
            reads.push_back(Read(program));
            program.Add(Opcode::IAdd, {Masked(Temp, 2), Swizzled(Temp, 2), Swizzled(Temp, 2)});
            program.Add(Opcode::Xor, {Masked(Temp, 2), Swizzled(Temp, 2), Swizzled(Temp, 1)});
        }
        return [reads](uint32_t number) {
            Dwords result{};
            for (const Value& read : reads) {
                const Dwords values = read(number);
                for (uint32_t c = 0; c < 4; ++c)
                    result[c] = 2 * result[c] ^ values[c];
            }
            return result;
        };
    }
    // Fills the slots that the program declared. Rows are appended to client.buffers, so a client
    // that is bound twice needs its buffers cleared in between, while textures and surfaces are
    // overwritten. The callers ask for PutConstantBuffers and GatheredConstants afterwards, when
    // the buffers have their rows.
    void Bind(std::map<unsigned, Texture>& textures, std::map<unsigned, Surface>& surfaces,
              Direct3DClient& client) const
    {
        for (const uint32_t slot : buffers_)
            for (uint32_t row = 0; row < kRows + 1; ++row) // messages read two at once
                client.buffers[slot].push_back(std::bit_cast<Vec4>(RowOf(slot, row)));
        for (const auto& [slot, form] : resources_)
            if (form == Form::Texture)
                textures[Layout().firstResource + slot] = {};
            else if (form == Form::Texels)
                textures[Layout().firstResource + slot] = {
                    .coordinates = 1, .size = {kDwords, 1, 1}, .levels = 0};
            else
                surfaces[Layout().firstResource + slot] = BufferAt(Layout().firstResource + slot, form);
        // A view has two entries at its place: a surface for reads and writes, and a texture for
        // the size query of BufInfo. That size is 1000 plus the slot, not the real 256 dwords, so
        // the answer tells which view was asked.
        for (const auto& [slot, form] : views_) {
            Surface& view = surfaces[Layout().firstUAV + slot] = BufferAt(Layout().firstUAV + slot, form);
            view.counter = kFirstCount;
            textures[Layout().firstUAV + slot] = {
                .coordinates = 1, .size = {SizeOf(slot), 1, 1}, .levels = 0};
            // On FamA the counter is the single dword of a surface of its own, at the view's slot
            // in the secondary range; elsewhere it is the counter member of the view's surface.
            if (family == RenderCoreFamily::FamA)
                surfaces[Layout().firstSecondaryUAV + slot] = Surface::Buffer({kFirstCount});
        }
    }
    // What the views hold behind lanes of these numbers.
    std::string FaultOfViews(const std::map<unsigned, Surface>& surfaces,
                             const std::vector<uint32_t>& numbers) const
    {
        std::ostringstream fault;
        for (const auto& [slot, form] : views_) {
            const uint32_t place = Layout().firstUAV + slot;
            std::vector<uint32_t> expected = BufferAt(place, form).Dwords();
            uint32_t count = kFirstCount;
            // The replay goes lane by lane although threads may mix their writes. Both agree
            // because the shared dword is only added to, and the counter hands out the same values
            // in any order: two lanes that allocate once add 1000 + 1001 and leave it at 1002.
            // Lanes of equal number store equal values.
            for (const uint32_t number : numbers)
                for (const WriteStep& step : writes_)
                    if (step.slot == slot)
                        step.write(expected, count, number);
            const Surface& view = surfaces.at(place);
            for (uint32_t i = 0; i < kDwords; ++i)
                if (view.Dword(i) != expected[i])
                    fault << "dword " << i << " of view " << slot << ": " << view.Dword(i) << " instead of "
                          << expected[i] << "\n";
            const uint32_t counted = family == RenderCoreFamily::FamA
                                         ? surfaces.at(Layout().firstSecondaryUAV + slot).Dword(0)
                                         : view.counter;
            if (counted != count)
                fault << "counter of view " << slot << ": " << counted << " instead of " << count << "\n";
        }
        return fault.str();
    }

    const SStageBindingLayout& Layout() const { return layout.stages[0]; }

private:
    // Ranges in any order, with room between them.
    SStageBindingLayout MakeLayout()
    {
        // The ranges must fit below kEnd, or the unsigned room wraps. They take 16 + 8 + 128 + 64
        // = 216 places and leave 24 to spread as gaps; on FamA they take 16 + 8 + 128 + 8 + 8 =
        // 168 and leave 72.
        constexpr uint32_t kEnd = 240;
        struct Range
        {
            uint32_t count;
            uint32_t SStageBindingLayout::*first, SStageBindingLayout::*last;
        };
        using Layout = SStageBindingLayout;
        std::vector<Range> ranges = {{16, &Layout::firstConstantBuffer, &Layout::lastConstantBuffer},
                                     {kTargets, &Layout::firstRenderTarget, &Layout::lastRenderTarget},
                                     {128, &Layout::firstResource, &Layout::lastResource},
                                     {mostViews_, &Layout::firstUAV, &Layout::lastUAV}};
        if (family == RenderCoreFamily::FamA)
            ranges.push_back({mostViews_, &Layout::firstSecondaryUAV, &Layout::lastSecondaryUAV});
        uint32_t room = kEnd, next = 0;
        for (const Range& range : ranges)
            room -= range.count;
        Shuffle(ranges);
        Layout stage = Direct3DLayout().stages[0];
        stage.firstSecondaryUAV = stage.lastSecondaryUAV = 0;
        // Each gap comes out of the room still left, so the last range ends before kEnd at the
        // latest. Both ends are inclusive: with next at 0 and a gap of 5, the 16 constant buffers
        // get places 5 to 20, and the range after them starts at 21 or later.
        for (const Range& range : ranges) {
            const uint32_t gap = Below(room + 1);
            room -= gap;
            stage.*range.first = next + gap;
            next += gap + range.count;
            stage.*range.last = next - 1;
        }
        return stage;
    }
    // Gives the rows of the declared buffers distinct values: rows are 0x10 apart and buffers
    // 0x10000, and 301 rows take just 0x12D0. Row 3 of buffer 2 begins with 0x3F820030. As the
    // base is the pattern of 1.0f, these buffers hold ordinary floats, which keep their bits when
    // they are passed as Vec4.
    static Dwords RowOf(uint32_t buffer, uint32_t row)
    {
        const uint32_t first = 0x3F800000 + 0x10000 * buffer + 0x10 * row;
        return {first, first + 1, first + 2, first + 3};
    }
    static uint32_t SizeOf(uint32_t view) { return 1000 + view; } // as the hardware tells it
    // A dword tells where it came from: dword 5 of place 10 holds 0x000A0005. The lower half has
    // room for 65536 dwords, far more than kDwords.
    static uint32_t DwordOf(uint32_t place, uint32_t dword) { return place << 16 | dword; }
    // The dwords are the same in whichever form, so FaultOfViews can compare them without a case
    // for each. Structured surfaces get a stride of 0 on FamD, and texels take over the bytes of a
    // raw buffer.
    Surface BufferAt(uint32_t place, Form form) const
    {
        std::vector<uint32_t> dwords(kDwords);
        for (uint32_t i = 0; i < kDwords; ++i)
            dwords[i] = DwordOf(place, i);
        if (form == Form::Raw)
            return Surface::Buffer(dwords);
        if (form == Form::Elements)
            return Surface::Structured(dwords, family == RenderCoreFamily::FamD ? 0 : kElementBytes);
        Surface texels = Surface::Typed({kDwords}, 1);
        texels.bytes = Surface::Buffer(dwords).bytes;
        return texels;
    }

    // The slot, or a sum of it with a part that only the client's buffer knows.
    Index PlaceOf(BytecodeProgram& program, uint32_t slot, uint32_t channel)
    {
        // About a quarter of the calls split the slot. For slot 5 and part 2, the program adds 2 -
        // RowOf(known, 0)[0] to that very value read from the buffer; the unsigned sum wraps to 2,
        // and the index is this register plus 3. The part is at most the slot, so slot - part
        // can't go below zero. The chosen channel of r0 is overwritten and must last until the
        // instruction that uses the index.
        if (Below(4) != 0)
            return slot;
        const uint32_t part = Below(std::min(slot, 3u) + 1), known = buffers_[0];
        program.Add(Opcode::IAdd,
                    {Masked(Temp, 0, 1 << channel), Element(ConstantBuffer, known, 0, Select(0)),
                     Immediate(part - RowOf(known, 0)[0])});
        return {Selected(Temp, 0, channel), slot - part};
    }

    static TokenList Number() { return Selected(Temp, 0, 3); }
    // In r0.x, of what begins so many dwords behind the first one. Elements have their byte in r0.y.
    static void FindPlace(BytecodeProgram& program, Form form, uint32_t first)
    {
        // The unit is what one number advances: 16 bytes in a raw buffer, one element or one texel
        // elsewhere. Number 3 behind dword 128 gives byte 48 + 512 = 560, element 3 + 16 = 19 or
        // texel 131, which are dwords 140, 152 and 131. DwordsOf must agree with this, and first
        // must be a multiple of eight for elements.
        const uint32_t unit = form == Form::Raw ? 16 : 1;
        constexpr uint32_t kElementDwords = kElementBytes / 4;
        program.Add(Opcode::IMad, {Masked(Temp, 0, 1), Number(), Immediate(unit),
                                   Immediate(form == Form::Raw        ? 4 * first
                                             : form == Form::Elements ? first / kElementDwords
                                                                      : first)});
        program.Add(Opcode::Mov, {Masked(Temp, 0, 2), Immediate(0)});
    }
    static uint32_t DwordsOf(Form form)
    {
        return form == Form::Raw ? 4 : form == Form::Elements ? kElementBytes / 4 : 1;
    }

    Value Read(BytecodeProgram& program)
    {
        // Kinds 0 and 1 read constants, 2 and 3 a resource, 4 and 5 a view. Without immediate
        // constants kind 0 falls through to the buffers. The row is at most 291, so row plus
        // number stays at 298 or less, inside the 300 declared rows.
        const uint32_t kind = Below(views_.empty() ? 4 : 6), row = Below(kRows - kNumbers);
        const TokenList into = Masked(Temp, 1);
        if (kind == 0 && hasImmediates_) {
            program.Add(Opcode::Mov,
                        {into, MakeOperand(ImmediateConstantBuffer, Swizzle(), {Index(Number())})});
            return [=](uint32_t number) { return RowOf(kImmediateConstantSlot, number); };
        }
        if (kind <= 1) {
            const uint32_t slot = buffers_[Below(static_cast<uint32_t>(buffers_.size()))];
            const bool isChosen = Below(2) == 0;
            // PlaceOf may emit an instruction, so it has to run before the Mov that uses its
            // register is added.
            const Index buffer = PlaceOf(program, slot, 0);
            program.Add(Opcode::Mov, {into, Element(ConstantBuffer, buffer,
                                                    isChosen ? Index(Number(), row) : Index(row))});
            return [=](uint32_t number) { return RowOf(slot, row + isChosen * number); };
        }
        if (kind >= 4) {
            const auto [slot, form] = views_[Below(static_cast<uint32_t>(views_.size()))];
            if (Below(4) == 0) {
                program.Add(Opcode::BufInfo, {into, MakeOperand(UnorderedAccessView, Swizzle(), {slot})});
                const uint32_t size = SizeOf(slot);
                return [=](uint32_t) { return Dwords{size, size, size, size}; };
            }
            // Reads of a view stay in dwords 0 to 59, which Change never touches, so their values
            // don't depend on when other lanes write.
            return ReadBuffer(program, UnorderedAccessView, slot, form, Layout().firstUAV + slot);
        }
        const auto [slot, form] = resources_[Below(static_cast<uint32_t>(resources_.size()))];
        const uint32_t place = Layout().firstResource + slot;
        // The request holds the place, the sampler and the coordinates that the program should
        // come up with, and its components are the expected result, so Bind gives textures no
        // contents.
        SampleRequest request{SampleOperation::Load, SampleLevel::Given, place, 0};
        if (form != Form::Texture && form != Form::Texels)
            return ReadBuffer(program, Resource, slot, form, place);
        const Index resourcePlace = PlaceOf(program, slot, 0);
        const TokenList resource = MakeOperand(Resource, Swizzle(), {resourcePlace});
        // When the index comes from a register, the instruction itself states the dimension and
        // the component types in extended tokens; with a fixed slot the declaration is enough.
        const InstructionOptions options = {
            .extended = resourcePlace.representation != 0
                            ? TokenList{2 | (form == Form::Texels ? 1u : 3u) << 6, 3 | kFloats << 6}
                            : TokenList{}};
        if (form == Form::Texels) {
            program.Add(Opcode::Ld, {into, Swizzled(Temp, 0, SShaderSwizzle::WWWW), resource}, options);
            return [=](uint32_t number) {
                // The captured request is const inside the lambda, so each call sets its
                // coordinate in a copy.
                SampleRequest texel = request;
                texel.Set(SampleParameter::U, static_cast<int>(number));
                return texel.Components();
            };
        }
        request.operation = SampleOperation::Sample;
        request.sampler = samplers_[Below(2)];
        request.Set(SampleParameter::U, 0.25f).Set(SampleParameter::V, 0.5f);
        // The sampler's index goes to r0.y because r0.x may still hold that of the resource.
        // PlaceOf runs while the arguments are evaluated, so its IAdd precedes the sample
        // instruction.
        program.Add(Opcode::SampleL,
                    {into, Immediate({0.25f, 0.5f, 0, 0}), resource,
                     MakeOperand(Sampler, 0, {PlaceOf(program, request.sampler, 1)}), Immediate(0)},
                    options);
        return [=](uint32_t) { return request.Components(); };
    }
    static Value ReadBuffer(BytecodeProgram& program, OperandType type, uint32_t slot, Form form,
                            uint32_t place)
    {
        // Resources and views share this path, but texels arrive only from views, since Read loads
        // those of resources itself. A texel has one dword, which the swizzle 0 repeats in all
        // four components, so its expected value is the same for each c. The other forms return
        // four dwords in a row: for number 3 of an element buffer, dwords 24 to 27.
        FindPlace(program, form, 0);
        const TokenList into = Masked(Temp, 1), at = Selected(Temp, 0, 0),
                        view = MakeOperand(type, Swizzle(form == Form::Texels ? 0 : SShaderSwizzle::XYZW),
                                           {slot});
        if (form == Form::Raw)
            program.Add(Opcode::LdRaw, {into, at, view});
        else if (form == Form::Elements)
            program.Add(Opcode::LdStructured, {into, at, Selected(Temp, 0, 1), view});
        else
            program.Add(Opcode::LdUavTyped, {into, Swizzled(Temp, 0, SShaderSwizzle::XXXX), view});
        return [=](uint32_t number) {
            const uint32_t first = number * DwordsOf(form);
            Dwords values;
            for (uint32_t c = 0; c < 4; ++c)
                values[c] = DwordOf(place, first + (form == Form::Texels ? 0 : c));
            return values;
        };
    }

    // One change to a view, as the replay applies it for a single lane to the expected dwords and
    // the expected counter.
    struct WriteStep
    {
        uint32_t slot;
        std::function<void(std::vector<uint32_t>& dwords, uint32_t& count, uint32_t number)> write;
    };
    void Change(BytecodeProgram& program)
    {
        const auto [slot, form] = views_[Below(static_cast<uint32_t>(views_.size()))];
        const TokenList at = Selected(Temp, 0, 0), byte = Selected(Temp, 0, 1);
        const auto view = [slot](uint32_t selection) {
            return MakeOperand(UnorderedAccessView, selection, {slot});
        };
        // Kind 0 stores, 1 adds a constant, 2 adds a counter value. A store writes at most 7 + 100
        // = 107, while the dwords there begin with 128 or more in their lower half, so a store
        // that got lost shows.
        const uint32_t kind = Below(form == Form::Elements ? 3 : 2), more = 1 + Below(100);
        if (kind != 0) { // adds a number, or what the view's counter was
            // The shared dword is byte 800, element 25 or texel 200. For elements r0.y adds the
            // byte within the element, which is 0.
            const uint32_t first = form == Form::Raw ? 4 * kSharedDword : kSharedDword / DwordsOf(form);
            if (kind == 2)
                program.Add(Opcode::ImmAtomicAlloc, {Masked(Temp, 1, 1), view(0)});
            program.Add(Opcode::Mov, {Masked(Temp, 0, 1), Immediate(first)});
            program.Add(Opcode::Mov, {Masked(Temp, 0, 2), Immediate(0)});
            program.Add(Opcode::AtomicIAdd, {view(0), form == Form::Elements ? Swizzled(Temp, 0) : at,
                                             kind == 2 ? Selected(Temp, 1, 0) : Immediate(more)});
            // The program adds the counter's value from before the increment, which count++
            // mirrors; a constant leaves the counter alone.
            writes_.push_back({slot, [=](auto& dwords, uint32_t& count, uint32_t) {
                                   dwords[kSharedDword] += kind == 2 ? count++ : more;
                               }});
            return;
        }
        FindPlace(program, form, kOwnDwords);
        program.Add(Opcode::IAdd,
                    {Masked(Temp, 1), Swizzled(Temp, 0, SShaderSwizzle::WWWW), Immediate(more)});
        const TokenList value = Swizzled(Temp, 1);
        if (form == Form::Raw)
            program.Add(Opcode::StoreRaw, {view(Mask(15)), at, value});
        else if (form == Form::Elements)
            program.Add(Opcode::StoreStructured, {view(Mask(15)), at, byte, value});
        else
            program.Add(Opcode::StoreUavTyped,
                        {view(Mask(15)), Swizzled(Temp, 0, SShaderSwizzle::XXXX), value});
        const uint32_t written = form == Form::Texels ? 1 : 4;
        // With elements, number 3 and more at 10, this puts 13 in dwords 152 to 155. A later store
        // to the same view replaces it, in the replay as in the program, since writes_ keeps
        // program order.
        writes_.push_back({slot, [=](auto& dwords, uint32_t&, uint32_t number) {
                               for (uint32_t c = 0; c < written; ++c)
                                   dwords[kOwnDwords + number * DwordsOf(form) + c] = number + more;
                           }});
    }

    const uint32_t mostViews_;
    std::vector<uint32_t> samplers_, buffers_;
    std::vector<Bound> resources_, views_;
    bool hasImmediates_ = false;
    std::vector<WriteStep> writes_;
};

// Entry i of numbers and of results belongs to one lane. The numbers also drive the replay of the
// views, so each lane that ran must be listed once, even when it shares its number with others.
struct Lanes
{
    Bindings::Value expected;
    std::vector<uint32_t> numbers = {};
    std::vector<Dwords> results = {};
};

// An empty string means no fault. The list of lanes stops after some 300 characters, but the views
// are compared in any case. A number without a result makes at() throw.
std::string FaultOf(const Bindings& bindings, const Lanes& lanes, const std::map<unsigned, Surface>& surfaces)
{
    std::ostringstream fault;
    for (size_t i = 0; i < lanes.numbers.size() && fault.view().size() < 300; ++i)
        if (const Dwords expected = lanes.expected(lanes.numbers[i]); lanes.results.at(i) != expected)
            fault << "lane " << i << " of " << lanes.numbers.size() << ": "
                  << testing::PrintToString(lanes.results[i]) << " instead of "
                  << testing::PrintToString(expected) << "\n";
    return fault.str() + bindings.FaultOfViews(surfaces, lanes.numbers);
}

// --- Stages

void DeclareTemporaries(BytecodeProgram& program) { program.Add(Opcode::DclTemps, {}, {.words = {3}}); }

std::string FaultOfGroup(uint32_t seed, RenderCoreFamily family, OPTIMIZER_LEVEL level)
{
    // The remainder is taken before the shift, so seeds 0 to 3 give groups of 8, 16, 32 and 64
    // lanes.
    const uint32_t lanes = 8u << seed % 4;
    Bindings bindings(seed, family, true);
    BytecodeProgram program(ProgramType::Compute);
    const TokenList lane = MakeOperand(InputThreadIdInGroup, Select(0));
    program.Add(Opcode::DclInput, {MakeOperand(InputThreadIdInGroup, Mask(1))});
    program.Add(Opcode::DclUavRaw, {MakeOperand(UnorderedAccessView, 0, {bindings.resultView})});
    program.Add(Opcode::DclThreadGroup, {}, {.words = {lanes, 1, 1}});
    bindings.Declare(program);
    DeclareTemporaries(program);
    // The mask gives lane 13 the number 5, so in a group of more than eight, lanes share numbers.
    // r0.w must be set before Write emits its steps, which depend on it.
    program.Add(Opcode::And, {Masked(Temp, 0, 8), lane, Immediate(kNumbers - 1)});
    const Bindings::Value expected = bindings.Write(program);
    // r0.x is scratch inside Write, so the place of the result can be computed only now: 16 bytes
    // for each lane.
    program.Add(Opcode::IShl, {Masked(Temp, 0, 1), lane, Immediate(4)});
    program.Add(Opcode::StoreRaw, {MakeOperand(UnorderedAccessView, Mask(15), {bindings.resultView}),
                                   Selected(Temp, 0, 0), Swizzled(Temp, 2)});
    program.Add(Opcode::Ret);

    Direct3DClient client(family, 0, 0, bindings.layout);
    SCompilerOutputCommon* output = nullptr;
    if (!client.functions.compileComputeShader(client.compiler, program.Tokens(), nullptr, nullptr, level,
                                               &output))
        return "doesn't compile";
    SharedUnits units;
    bindings.Bind(units.textures, units.surfaces, client);
    client.PutConstantBuffers(*output, units);
    // Bind has put nothing at this place, because resultView isn't among views_. The reference
    // stays valid when the map gets further entries, and the results are read through it after the
    // run.
    Surface& results = units.surfaces[bindings.Layout().firstUAV + bindings.resultView] =
        Surface::Zeros(size_t{16} * lanes);
    const std::vector<float> constants = client.GatheredConstants(*output);
    std::vector<uint8_t> shared(constants.size() * sizeof(float));
    std::ranges::copy(std::as_bytes(std::span(constants)), reinterpret_cast<std::byte*>(shared.data()));
    RunThreadGroup(PlatformOf(family), *reinterpret_cast<const SCompilerOutputComputeShader_FamA*>(output),
                   shared, {}, units, 0, true); // beside the element that tells which texture is chosen
    client.functions.deleteComputeOutput(&output);
    Lanes found{expected};
    for (uint32_t i = 0; i < lanes; ++i) {
        found.numbers.push_back(i % kNumbers);
        found.results.push_back({results.Dword(4 * i), results.Dword(4 * i + 1), results.Dword(4 * i + 2),
                                 results.Dword(4 * i + 3)});
    }
    return FaultOf(bindings, found, units.surfaces);
}

std::string FaultOfPixels(uint32_t seed, RenderCoreFamily family, OPTIMIZER_LEVEL level)
{
    Bindings bindings(seed, family, true);
    BytecodeProgram program(ProgramType::Pixel);
    program.Add(Opcode::DclInputPsSiv, {Masked(Input, 0, 3)}, {4 << 11, {}, {kPosition}});
    // With a target of 0 the program writes one target; otherwise the first and this one get the
    // same color.
    const uint32_t target = seed % kTargets; // beside the first one
    program.Add(Opcode::DclOutput, {Masked(Output, 0)});
    if (target != 0)
        program.Add(Opcode::DclOutput, {Masked(Output, target)});
    bindings.Declare(program);
    DeclareTemporaries(program);
    // A pixel's center lies at .5, so FToU gives its column: 13.5 becomes 13, and the mask makes
    // that number 5, as the modulo does for the writes below.
    program.Add(Opcode::FToU, {Masked(Temp, 0, 8), Selected(Input, 0, 0)});
    program.Add(Opcode::And, {Masked(Temp, 0, 8), Selected(Temp, 0, 3), Immediate(kNumbers - 1)});
    const Bindings::Value expected = bindings.Write(program);
    program.Add(Opcode::Mov, {Masked(Output, 0), Swizzled(Temp, 2)});
    if (target != 0)
        program.Add(Opcode::Mov, {Masked(Output, target), Swizzled(Temp, 2)});
    program.Add(Opcode::Ret);

    Direct3DClient client(family, 0, 0, bindings.layout);
    client.compiler->hardware.executionUnits = 5; // threads for 32 pixels are worth it
    SCompilerOutputCommon* output = nullptr;
    SPixelOutputExtension* extension = nullptr;
    const SD3D10PixelByteTest* byteTest = nullptr;
    if (!client.functions.compilePixelShader(client.compiler, program.Tokens(), nullptr, nullptr, level,
                                             SIMD_LEVEL::All, &byteTest, &output, &extension))
        return "doesn't compile";
    const auto& record = *reinterpret_cast<const SCompilerOutputPixelShader_FamA*>(output);
    std::string fault;
    // Each kernel that is present runs with threads and units of its own, so the changes that one
    // makes to the views don't show in the next. The first kernel with a fault ends the loop.
    for (uint32_t kernel = 0; kernel < 3 && fault.empty(); ++kernel) {
        if (!record.code.isPresent[kernel])
            continue;
        PixelThreads threads(family);
        threads.NoteAttribute(0);
        // Bind appends rows, so those of the previous kernel have to go first.
        client.buffers.clear();
        bindings.Bind(threads.units.textures, threads.units.surfaces, client);
        client.PutConstantBuffers(*output, threads.units);
        std::map<uint32_t, Lanes> found; // by target
        for (const PixelWrite& write :
             threads.Run(record, kernel, RowsOf(client.GatheredConstants(*output)))) {
            Lanes& lanes = found.try_emplace(write.binding - bindings.Layout().firstRenderTarget, expected)
                               .first->second;
            lanes.numbers.push_back(PixelThreads::PlaceOf(write.pixel)[0] % kNumbers);
            lanes.results.push_back(write.color);
        }
        // Either target lists the pixels that ran, so the numbers of both can drive the replay of
        // the views. With a target of 0 the same check runs twice.
        for (const uint32_t written : {0u, target})
            fault += found.contains(written) ? FaultOf(bindings, found.at(written), threads.units.surfaces)
                                             : "nothing in target " + std::to_string(written);
    }
    client.functions.deletePixelOutput(&output, &extension);
    return fault;
}

std::string FaultOfVertices(uint32_t seed, RenderCoreFamily family, OPTIMIZER_LEVEL level)
{
    constexpr size_t kHeaderRows = 2;
    // On FamA the program gets no views in this stage, nor in the geometry and domain stages
    // below. The sums leave as the position instead of through a result view.
    Bindings bindings(seed, family, family != RenderCoreFamily::FamA);
    BytecodeProgram program(ProgramType::Vertex);
    program.Add(Opcode::DclInput, {Masked(Input, 0)});
    program.Add(Opcode::DclOutputSiv, {Masked(Output, 0)}, {.words = {kPosition}});
    bindings.Declare(program);
    DeclareTemporaries(program);
    program.Add(Opcode::FToU, {Masked(Temp, 0, 8), Selected(Input, 0, 0)});
    const Bindings::Value expected = bindings.Write(program);
    program.Add(Opcode::Mov, {Masked(Output, 0), Swizzled(Temp, 2)}).Add(Opcode::Ret);

    Direct3DClient client(family, 0, 0, bindings.layout);
    if (!client.CompileVertexShader(program.Tokens(), level))
        return "doesn't compile";
    std::map<unsigned, Texture> textures;
    bindings.Bind(textures, client.surfaces, client);
    // The client keeps textures by their distance from firstResource, while Bind files them by
    // place.
    for (const auto& [place, texture] : textures)
        client.textures[place - client.firstResource] = texture;
    client.inputs[0] = {Vec4{3}, Vec4{6}};
    client.vertices = 2; // of eight that a thread may have
    Lanes found{expected};
    for (const std::vector<Vec4>& registers : client.Run().registers) {
        // One number is added per turn, so numbers.size() is the index of the current vertex: the
        // first has number 3, the second 6.
        found.numbers.push_back(static_cast<uint32_t>(client.inputs[0][found.numbers.size()][0]));
        found.results.push_back(std::bit_cast<Dwords>(registers.at(kHeaderRows)));
    }
    return FaultOf(bindings, found, client.surfaces);
}

std::string FaultOfPrimitives(uint32_t seed, RenderCoreFamily family, OPTIMIZER_LEVEL level)
{
    constexpr uint32_t kPoint = 1, kPointList = 1, kStep = 10; // numbers of objects are thousands
    Bindings bindings(seed, family, family != RenderCoreFamily::FamA);
    BytecodeProgram program(ProgramType::Geometry);
    program.Add(Opcode::DclInputSiv, {MakeOperand(Input, Mask(15), {1u, 0u})}, {.words = {kPosition}});
    program.Add(Opcode::DclGsInputPrimitive, {}, {.controls = kPoint << 11});
    program.Add(Opcode::DclGsOutputPrimitiveTopology, {}, {.controls = kPointList << 11});
    program.Add(Opcode::DclOutputSiv, {Masked(Output, 0)}, {.words = {kPosition}});
    program.Add(Opcode::DclMaxOutputVertexCount, {}, {.words = {1}});
    bindings.Declare(program);
    DeclareTemporaries(program);
    program.Add(Opcode::FToU, {Masked(Temp, 0, 8), MakeOperand(Input, Select(0), {0u, 0u})});
    // Shifting by 10 divides by 1024, so an input of 3000 gives number 2. Inputs from 8192 on
    // would give numbers beyond the immediate rows.
    program.Add(Opcode::UShr, {Masked(Temp, 0, 8), Selected(Temp, 0, 3), Immediate(kStep)});
    const Bindings::Value expected = bindings.Write(program);
    program.Add(Opcode::Mov, {Masked(Output, 0), Swizzled(Temp, 2)}).Add(Opcode::Emit).Add(Opcode::Ret);

    Direct3DClient client(family, 0, 0, bindings.layout);
    SCompilerOutputCommon* output = nullptr;
    if (!client.functions.compileGeometryShader(client.compiler, program.Tokens(), nullptr, nullptr, level,
                                                &output))
        return "doesn't compile";
    GeometryThread thread(family, *reinterpret_cast<SCompilerOutputGeometryShader_FamA*>(output), 1);
    SharedUnits units;
    bindings.Bind(thread.textures, units.surfaces, client);
    client.PutConstantBuffers(*output, units);
    // The thread works on its own copy, taken after the constant buffers were put in, so the views
    // are compared in thread.surfaces and not in units.
    thread.surfaces = units.surfaces;
    thread.constants = RowsOf(client.GatheredConstants(*output));
    Lanes found{expected};
    for (const Emitted& vertices : thread.Run()) {
        const auto object = static_cast<uint32_t>(found.numbers.size());
        found.numbers.push_back(static_cast<uint32_t>(thread.Input(0, 0, object)[0]) >> kStep);
        found.results.push_back(std::bit_cast<Dwords>(vertices.at(0).outputs.at(0)));
    }
    client.functions.deleteGeometryOutput(&output);
    return FaultOf(bindings, found, thread.surfaces);
}

std::string FaultOfPlaces(uint32_t seed, RenderCoreFamily family, OPTIMIZER_LEVEL level)
{
    constexpr size_t kHeaderRows = 2;
    Bindings bindings(seed, family, family != RenderCoreFamily::FamA);
    BytecodeProgram program(ProgramType::Domain);
    program.Add(Opcode::DclInputControlPointCount, {}, {3 << 11});
    program.Add(Opcode::DclTessDomain, {}, {kTriangleDomain << 11});
    program.Add(Opcode::DclInput, {MakeOperand(InputDomainPoint, Mask(1))});
    program.Add(Opcode::DclOutputSiv, {Masked(Output, 0)}, {.words = {kPosition}});
    bindings.Declare(program);
    DeclareTemporaries(program);
    program.Add(Opcode::FToU, {Masked(Temp, 0, 8), MakeOperand(InputDomainPoint, Select(0))});
    const Bindings::Value expected = bindings.Write(program);
    program.Add(Opcode::Mov, {Masked(Output, 0), Swizzled(Temp, 2)}).Add(Opcode::Ret);

    Direct3DClient client(family, 0, 0, bindings.layout);
    SCompilerOutputCommon* output = nullptr;
    if (!client.functions.compileDomainShader(client.compiler, program.Tokens(), nullptr, nullptr, level,
                                              &output))
        return "doesn't compile";
    std::vector<Vec4> places;
    // The first coordinate carries the number itself, 0 to 7, instead of a fraction of the patch,
    // and the program turns it back into an integer with FToU.
    for (uint32_t i = 0; i < kNumbers; ++i)
        places.push_back({static_cast<float>(i)});
    SharedUnits units;
    bindings.Bind(units.textures, units.surfaces, client);
    client.PutConstantBuffers(*output, units);
    Lanes found{expected};
    for (const Rows& rows :
         RunDomain(*reinterpret_cast<const SCompilerOutputDomainShader_FamA*>(output), family, Rows(16),
                   places, units, RowsOf(client.GatheredConstants(*output)))) {
        found.numbers.push_back(static_cast<uint32_t>(found.numbers.size()));
        found.results.push_back(rows.at(kHeaderRows));
    }
    client.functions.deleteDomainOutput(&output);
    return FaultOf(bindings, found, units.surfaces);
}

// Each phase has a program of its own.
std::string FaultOfPatches(uint32_t seed, RenderCoreFamily family, OPTIMIZER_LEVEL level)
{
    // The results are found in these rows of a patch: the constant in row 2, the three points in
    // rows 4, 6 and 8.
    constexpr uint32_t kPoints = 3, kFirstConstant = 2, kFirstPoint = 4, kNumber = 5;
    Bindings bindings(seed, family, false);
    BytecodeProgram program(ProgramType::Hull);
    program.DeclarePatches(kPoints, kPoints);
    bindings.Declare(program);
    Bindings::Value expected[2];
    // The bool doubles as the index into expected: 1 for the points, 0 for the constant. Write
    // draws new steps for each phase, so each has its own expected value, while one Declare serves
    // both.
    for (const bool isForPoints : {true, false}) {
        program.Add(isForPoints ? Opcode::HsControlPointPhase : Opcode::HsForkPhase);
        if (isForPoints)
            program.Add(Opcode::DclInput, {MakeOperand(OutputControlPointId, 0)});
        program.Add(Opcode::DclOutput, {Masked(Output, 0)});
        DeclareTemporaries(program);
        // A point takes its own index as number, 0 to 2; the fork phase has no such index and uses
        // the fixed 5.
        program.Add(Opcode::Mov,
                    {Masked(Temp, 0, 8),
                     isForPoints ? MakeOperand(OutputControlPointId, kOneComponent) : Immediate(kNumber)});
        expected[isForPoints] = bindings.Write(program);
        program.Add(Opcode::Mov, {Masked(Output, 0), Swizzled(Temp, 2)}).Add(Opcode::Ret);
    }

    Direct3DClient client(family, 0, 0, bindings.layout);
    SCompilerOutputCommon* output = nullptr;
    if (!client.functions.compileHullShader(client.compiler, program.Tokens(), nullptr, nullptr, level,
                                            &output))
        return "doesn't compile";
    SharedUnits units;
    bindings.Bind(units.textures, units.surfaces, client);
    client.PutConstantBuffers(*output, units);
    Lanes points{expected[true]}, constants{expected[false]};
    for (const Rows& rows : RunHull(*reinterpret_cast<const SCompilerOutputHullShader_FamA*>(output), family,
                                    {.inputs = std::vector<std::vector<Vec4>>(kPoints, {Vec4{}}),
                                    .driverConstants = RowsOf(client.GatheredConstants(*output))},
                                    units)) {
        constants.numbers.push_back(kNumber);
        constants.results.push_back(rows.at(kFirstConstant));
        for (uint32_t i = 0; i < kPoints; ++i) {
            points.numbers.push_back(i);
            points.results.push_back(rows.at(kFirstPoint + 2 * i));
        }
    }
    client.functions.deleteHullOutput(&output);
    // This stage is bound without views, so each call compares just its own lanes.
    return FaultOf(bindings, points, units.surfaces) + FaultOf(bindings, constants, units.surfaces);
}

TEST(Direct3DBindings, GroupsFindTheirResourcesInAnySlots) { ExpectNoFaultsOnFamilies(60, FaultOfGroup); }
TEST(Direct3DBindings, PixelsFindTheirResourcesInAnySlots) { ExpectNoFaultsOnFamilies(60, FaultOfPixels); }
TEST(Direct3DBindings, VerticesFindTheirResourcesInAnySlots)
{
    ExpectNoFaultsOnFamilies(60, FaultOfVertices);
}
TEST(Direct3DBindings, PrimitivesFindTheirResourcesInAnySlots)
{
    ExpectNoFaultsOnFamilies(60, FaultOfPrimitives);
}
TEST(Direct3DBindings, PatchesFindTheirResourcesInAnySlots) { ExpectNoFaultsOnFamilies(60, FaultOfPatches); }
TEST(Direct3DBindings, PlacesFindTheirResourcesInAnySlots) { ExpectNoFaultsOnFamilies(60, FaultOfPlaces); }

} // namespace
} // namespace OXA::TestTools
