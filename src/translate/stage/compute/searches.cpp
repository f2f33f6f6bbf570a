// Searches: one operation of the program asks the unit that compares pictures up to eight times, and leaves
// what it returned in the memory of the thread group. Component x of the destination says where.
//
// The first sources are values of the search, of which lane 0 has most; those behind them name surfaces and a
// sampler. An answer has seven registers: in the first one the whole, in the next four a vector of 64 bits
// for each of sixteen blocks, and in the one behind them what each block costs, in words.
#include "ir/classes/compute/compute_message.h"
#include "ir/classes/message/block_transfer.h"
#include "ir/program/scalar_contexts.h"
#include "translate/common/flow_control.h"
#include "translate/common/memory_access.h"
#include "translate/stage/compute/operations.h"
#include "translate/stage/compute/shared_rows.h"
#include "translate/stage/compute/translator.h"

namespace OXA {
namespace {

using enum IROpcode;

// These count registers within an answer: the vectors start at 1 and the costs stand at 5. Four
// registers of 32 bytes hold sixteen vectors of 8 bytes.
constexpr uint32_t kAnswer = 7, kVectors = 1, kVectorRegisters = 4, kCosts = 5; // registers
// Four answers of seven registers, 28 in all, are held at a time. The second four requests write
// into the same ones.
constexpr uint32_t kRequestsTogether = 4; // sent before the first answer is read

// For sixteen blocks, however many lanes the thread has.
CIRStep Sixteen(ScalarOperation& op, IROpcode opcode, uint32_t blockRegisters = 0)
{
    // Sixteen dwords take 64 bytes, hence two registers for an operand.
    return op.ir.Op(opcode, 16, {.registers = 2, .blockRegisters = blockRegisters});
}

// Holds the sources of a search and emits the steps that the translations below have in common.
// The methods emit in the order in which they are called: a header comes before the request that
// reads it, Refine before Store. Requests differ in their sources, so Ask returns the step
// unfinished and the caller appends them in order.
class Search
{
public:
    // The values stand in front of the surfaces, so callers pass the same number twice: three
    // values are sources 0 to 2 and the surfaces are sources 3 and 4. At most six values fit into
    // values_. The destination is loaded because the operation reads it, as the place to write to.
    Search(ScalarOperation& op, uint32_t values, uint32_t firstSurface)
        : op_(op), surfaces_{SurfaceAt(firstSurface), SurfaceAt(firstSurface + 1)}
    {
        if (op.il.GetHeader().hasPredicate)
            op.Refuse();
        op.ForAllLanes([&op] { op.LoadDestination(); });
        begin_ = op.RegisterOf(op.ResultTemporary(), 0, 0);
        for (uint32_t i = 0; i < values; ++i)
            values_[i] = ReadMemorySource(op, i, kAllComponents);
    }
    // Holds for the requests built afterwards, as Complete copies the two numbers into each
    // message. It has to be called before the first of them.
    void NameSurfaces(uint32_t first, uint32_t second) { surfaces_ = {first, second}; }

    const IRValue& Value(uint32_t source) const { return values_[source]; }
    // The register that has one component after the swizzle is applied. Element(n) on the result
    // then picks lane n of it.
    IRValue Part(uint32_t source, uint32_t component) const
    {
        const IRValue& value = values_[source];
        return op_.RegisterOf(value.reg, SwizzleComponent(value.swizzle, component), 0);
    }
    // The lanes of component x, eight in a register.
    std::array<uint32_t, 2> Eighths(uint32_t source) const
    {
        std::array<uint32_t, 2> eighths;
        op_.ForAllLanes([&] { eighths = op_.SplitEighths(Part(source, 0).reg, 0); });
        return eighths;
    }
    uint32_t Begin() const { return begin_; }
    uint32_t SurfaceAt(uint32_t source) const { return op_.il.GetSourceRegister(source).number; }
    uint32_t Take(uint32_t registers) const { return op_.context.translated.Take(registers); }
    // There is one flag for all the steps here, and each that takes it as an extra destination
    // overwrites it. A result in it has to be used before the next such step.
    uint32_t Flag() const { return op_.context.flags(op_.Flag(), 0, 0); }
    uint32_t RequestHeaderSize() const { return op_.setup.generation >= Generation::FamC ? 4 : 3; }

    // The body is called once, during translation; whether the steps it emits take effect is
    // decided when the program runs. The comparison is unsigned.
    template <class Body>
    void Where(const IRValue& value, ILComparison comparison, uint32_t number, Body body)
    {
        op_.Test(Vec4CompareU32, comparison, value, IRValue::Immediate(number));
        OpenConditional(op_, {op_.Tested(0)});
        body();
        CloseConditional(op_);
    }

    // Packs all four components of source 0, lane 0, into three registers. Requests in parts don't
    // take this as it is but a copy that ComputeRequestHeaderAdjust made from it.
    uint32_t Header() const
    {
        const uint32_t header = Take(3);
        CIRStep step = op_.One(ComputeRequestHeader, 0);
        step.Dst(header).ExtraDst(Flag());
        for (uint32_t i = 0; i < kChannelCount; ++i)
            step.Src(Part(0, i));
        return header;
    }
    // Component w of source 0 goes into the header as well; here it yields the two registers that
    // requests in parts have as their second source.
    uint32_t Table() const
    {
        const uint32_t table = Take(2);
        op_.One(ComputeRequestTable, 0).Dst(table).ExtraDst(Flag()).Src(Part(0, 3));
        return table;
    }
    CIRStep Ask(IROpcode opcode, uint32_t answer, uint8_t control = 0) const
    {
        return Complete(op_.One(opcode, 0), answer, control);
    }
    // Tells the unit what surrounds the block, too.
    CIRStep AskWithNeighbours(IROpcode opcode, uint32_t answer) const
    {
        return Complete(Sixteen(op_, opcode), answer, 0);
    }
    // Vectors between the places of pixels need another request.
    void Refine(uint32_t header, uint32_t answer)
    {
        // Component y of source 0 decides. The request has the first answer both as source and as
        // destination, so where y is zero that answer simply stays, and Store needs no case of its
        // own.
        Where(values_[0].Channel(1), ILComparison::NotEqual, 0,
              [&] { Ask(ComputeRequestContinued, answer).Src(header).Src(answer); });
    }
    // All but the last register, which has nothing for programs.
    void Store(uint32_t answer, uint32_t registers) const
    {
        // Six or seven registers may come in, but register 5 has to be among them, since rows 0 to
        // 5 are written in either case: 192 bytes.
        const uint32_t values = SplitAnswer(op_, answer, registers);
        // The costs of this generation are doubled. Eight dwords hold sixteen words, so one step
        // does two blocks at a time: 0x00050003, costs 3 and 5, becomes 0x000A0006, costs 6 and
        // 10.
        if (op_.setup.generation == Generation::FamA)
            op_.ir.Op(ScalarShiftLeft, 8)
                .NoMask()
                .Dst(values + kCosts)
                .Src(values + kCosts)
                .Src(IRValue::Immediate(1u));
        SharedRows rows(op_, begin_);
        for (uint32_t row = 0; row <= kCosts; ++row)
            rows.Write(row, values + row);
    }

private:
    // Sets what requests have in common and leaves the sources to the caller.
    CIRStep Complete(CIRStep request, uint32_t answer, uint8_t control) const
    {
        request.Dst(answer).Set(&CIRComputeMessage::subject,
                                {.surfaces = {surfaces_[0], surfaces_[1]}, .control = control});
        return request;
    }

    ScalarOperation& op_;
    std::array<uint32_t, 2> surfaces_;
    uint32_t begin_ = 0;
    // Those behind the number given to the constructor stay zero and must not be asked for.
    IRValue values_[6] = {0, 0, 0, 0, 0, 0};
};

// The cheapest vector of each block so far, in two halves.
class BestVectors
{
public:
    // Take() goes through op_, which is declared before best_ and therefore already set.
    explicit BestVectors(ScalarOperation& op) : op_(op), best_(Take()) {}

    // Takes one answer into account. The first call has to have isFirst set and must not depend on
    // a condition: it fills best_ and whole_, which later calls and MakeAnswer read.
    void Compare(const Search& search, uint32_t answer, bool isFirst)
    {
        // The split makes copies. That is why whole_ outlasts answers[0], which the fifth request
        // overwrites, and why the other answers can be used again, too.
        const uint32_t values = SplitAnswer(op_, answer, kAnswer);
        // The first answer goes directly into the best ones, as there is nothing to compare it
        // with yet.
        const Found found = isFirst ? best_ : Take();
        const uint32_t vectors = op_.context.translated.Take(kVectorRegisters), costs = Register();
        // The vectors are joined again without the whole and the costs, so that one step over
        // sixteen blocks can take their 64 bits apart into two dwords each. The selection below
        // works on dwords.
        CIRStep join = op_.ir.Op(RegisterJoinPacked, 8, {.parts = kVectorRegisters});
        join.NoMask().Dst(vectors);
        for (uint32_t i = 0; i < kVectorRegisters; ++i)
            join.Src(values + kVectors + i);
        // Without NoMask a lane that is switched off would take a block with it, though lanes and
        // blocks have nothing to do with each other.
        Sixteen(op_, ScalarUnpack64).NoMask().Src(vectors).Dst(found.low).Dst(found.high);
        // Costs become dwords, one for each lane of the comparison and the selection.
        Sixteen(op_, ComputeWidenWord).NoMask().Dst(costs).Src(values + kCosts);
        Sixteen(op_, ComputeReplicateByMode)
            .Dst(found.cost)
            .ExtraDst(search.Flag())
            .Src(costs)
            .Src(search.Part(0, 0).Element(0));
        if (isFirst) {
            whole_ = values;
            return;
        }
        // Less, not less or equal: with equal costs the earlier request wins. Against a best cost
        // of 40, a new 39 replaces it and a new 40 does not.
        Sixteen(op_, ScalarCompareU32)
            .NoMask()
            .Condition(ILComparison::Less)
            .Src(found.cost)
            .Src(best_.cost)
            .ExtraDst(search.Flag());
        // Both halves and the cost are chosen by the same flag, so a vector never gets separated
        // from its cost. best_ is constant only as the numbers of registers; what they contain
        // changes here.
        for (const auto part : {&Found::low, &Found::high, &Found::cost})
            Sixteen(op_, ScalarSelect)
                .NoMask()
                .Dst({best_.*part, kAllComponents, IRDataType::U32})
                .Src(found.*part)
                .Src(best_.*part)
                .ExtraSrc(search.Flag());
    }

    // As the unit would return it.
    void MakeAnswer(uint32_t answer)
    {
        // Of the four words registers, the first two are for the costs taken apart, the third for
        // the packed costs and the last for zeros.
        const uint32_t vectors = op_.context.translated.Take(kVectorRegisters),
                       words = op_.context.translated.Take(4);
        Sixteen(op_, ScalarPack64).NoMask().Dst(vectors).Src(best_.low).Src(best_.high);
        const uint32_t parts = SplitAnswer(op_, vectors, kVectorRegisters);
        // Costs of neighbours become a dword.
        op_.ir.Op(ScalarUnpack64, 8).NoMask().Src(best_.cost).Dst(words).Dst(words + 1);
        // The even blocks are in the first register and the odd ones in the second. Costs 3 and 5
        // of blocks 0 and 1 become the dword 0x00050003, as in an answer of the unit.
        op_.ir.Op(PackWords, 8)
            .NoMask()
            .Dst(words + 2)
            .Src(words)
            .Src(words + 1)
            .Src(IRValue::Immediate(0u))
            .Src(IRValue::Immediate(0u));
        // Store doesn't write the seventh register, but Refine hands all seven to another request,
        // so it gets a defined content.
        op_.ir.Op(ScalarMove, 8)
            .NoMask()
            .Dst({words + 3, kAllComponents, IRDataType::U32})
            .Src(IRValue::Immediate(0u));
        // One whole, four registers of vectors, the costs and the zeros make seven parts, in the
        // order of kVectors and kCosts. The whole is that of the first request, whichever one won
        // the blocks.
        CIRStep join = op_.ir.Op(RegisterJoinPacked, 8, {.parts = kAnswer});
        join.NoMask().Dst(answer).Src(whole_);
        for (uint32_t i = 0; i < kVectorRegisters; ++i)
            join.Src(parts + i);
        join.Src(words + 2).Src(words + 3);
    }

private:
    struct Found
    {
        // Each is the first of two registers with a dword for each of the sixteen blocks.
        uint32_t low, high, cost;
    };
    uint32_t Register() { return op_.context.translated.Take(2); }
    Found Take() { return {Register(), Register(), Register()}; }

    ScalarOperation& op_;
    const Found best_;
    uint32_t whole_ = 0;
};

// What surrounds the block in the picture: two rows from its left upper neighbour on, and the columns to its
// left, with four pixels in each row.
struct Neighbours
{
    // Each is the first of two registers, 64 bytes: two rows of 32 bytes above, sixteen rows of 4
    // bytes to the left.
    uint32_t mode, above, left;
};
constexpr uint32_t kNoNeighbours = 512, kSomeNeighbours = 256; // modes

// Returns registers that can be read whether or not the program asked: the defaults are written
// first, outside the condition, and replaced only inside it. The requests can therefore name them
// as sources in both cases.
Neighbours ReadNeighbours(ScalarOperation& op, Search& search, const IRValue& isAsked, uint32_t picture)
{
    constexpr uint32_t kBlockRegisters = 2;
    const Neighbours neighbours = {search.Take(kBlockRegisters), search.Take(kBlockRegisters),
                                   search.Take(kBlockRegisters)};
    const auto set = [&](uint32_t reg, uint32_t number) {
        Sixteen(op, ScalarMove)
            .NoMask()
            .Dst({reg, kAllComponents, IRDataType::U32})
            .Src(IRValue::Immediate(number));
    };
    set(neighbours.mode, kNoNeighbours);
    set(neighbours.above, 0);
    set(neighbours.left, 0);
    search.Where(isAsked, ILComparison::NotEqual, 0, [&] {
        const auto binding =
            static_cast<const CComputeShaderTranslator&>(op.stage).FindBinding(ILRegister::Resource, picture);
        const auto moved = [&](uint32_t component, uint32_t distance) {
            const uint32_t place = search.Take(op.context.registersPerValue);
            op.One(ScalarAddS32, 0)
                .NoMask()
                .Dst(place)
                .Src(search.Part(2, component))
                .Src(IRValue::Immediate(distance));
            return place;
        };
        // The complements are -4 and -1 in two's complement. For a block at (64, 32) the rows
        // above start at (60, 31), and the columns to the left cover 60 to 63 from row 32 on.
        const uint32_t x = moved(0, ~3u), y = moved(1, ~0u);
        const auto read = [&](uint32_t into, const IRValue& firstRow, uint16_t rowBytes, uint16_t rows) {
            Sixteen(op, BlockRead2D, kBlockRegisters)
                .Set(&CIRBlockTransfer::block, {.rowBytes = rowBytes, .rows = rows, .usesReadPort = true})
                .Dst(into)
                .Src(x)
                .Src(firstRow)
                .Src(IRValue::Immediate(binding.value_or(0)))
                .Src(op.context.threadHeader());
        };
        // The zero that stands in for a binding not found only lets translation go on to its end;
        // the operation is refused.
        if (!binding)
            op.Refuse();
        set(neighbours.mode, kSomeNeighbours);
        read(neighbours.above, y, 32, 2);
        read(neighbours.left, search.Part(2, 1), 4, 16);
    });
    return neighbours;
}

// Where a request searches: one or two lanes of a value, a lane of each component, or eight lanes at once.
void AddPlaces(ILOpcode operation, const Search& search, const IRValue& eightLanes, CIRStep& ask,
               uint32_t request)
{
    // Sources are told apart by position, so those without a value are marked as left out.
    // Requests with two coordinates get two places here and those with eight get eight; the
    // neighbours that the caller appends then always follow at the same position.
    const auto leaveOut = [&ask](uint32_t count) {
        for (uint32_t i = 0; i < count; ++i)
            ask.NoSrc();
    };
    switch (operation) {
    case ILOpcode::EightRequestsTwoCoordinatesToShared:
        // Request 5 takes lane 5.
        ask.Src(search.Part(3, 0).Element(request));
        return leaveOut(1);
    case ILOpcode::FourRequestsTwoCoordinatesToShared:
        // Request 3 takes lanes 6 and 7.
        for (uint32_t i = 0; i < 2; ++i)
            ask.Src(search.Part(4, 0).Element(2 * request + i));
        return;
    case ILOpcode::EightRequestsEightCoordinatesToShared:
        // Request 2 takes lane 2 of x, y, z and w: four of eight places, the others being left
        // out.
        for (uint32_t i = 0; i < kChannelCount; ++i)
            ask.Src(search.Part(3, i).Element(request));
        return leaveOut(4);
    default:
        ask.Src(eightLanes);
        // Source 0 is the header, so the caller must have added it, and nothing else, before this
        // call. Eight dwords fill exactly one register, which the span says.
        if (CIRInstruction* message = ask.Get())
            message->Source(1).span = 1;
        leaveOut(6);
        ask.Src(IRValue::Immediate(0u)); // that it is there says that the first one has all
    }
}

} // namespace

// One request from one place. The oldest generation takes the positions directly and has neither a
// table nor a second request; the others place the header first and may refine the answer.
void TranslateSearch(ScalarOperation& op)
{
    constexpr uint32_t kFirstSurface = 3, kSampler = 5, kMostSamplers = 8, kAnswerFamA = 6;
    Search search(op, kFirstSurface, kFirstSurface);
    const uint32_t answer = search.Take(kAnswer), header = search.Header();
    if (op.setup.generation == Generation::FamA) {
        const uint32_t sampler = search.SurfaceAt(kSampler);
        // Sampler 7 still passes, 8 is refused, before the number is narrowed to a byte.
        if (sampler >= kMostSamplers)
            return op.Refuse();
        search.Ask(ComputeRequest, answer, static_cast<uint8_t>(sampler))
            .Src(header)
            .Src(search.Part(1, 0))
            .Src(search.Part(1, 1))
            .Src(search.Part(2, 0))
            .Src(search.Part(2, 1));
        return search.Store(answer, kAnswerFamA);
    }
    const uint32_t table = search.Table(), placed = search.Take(search.RequestHeaderSize());
    CIRStep place = op.One(ComputeRequestHeaderAdjust, 0);
    place.Dst(placed).Src(header).Src(search.Part(1, 0)).Src(search.Part(1, 1));
    // The step has eight sources. TranslateBestSearch fills these five with the first place and
    // three more components of source 1; a plain search has nothing to say there.
    for (uint32_t i = 0; i < 5; ++i)
        place.Src(IRValue::Immediate(0u));
    search.Ask(ComputeRequestInParts, answer)
        .Src(placed)
        .Src(table)
        .Src(search.Part(2, 0))
        .Src(search.Part(2, 1));
    // Has to come before Store, as it changes the answer in its registers.
    search.Refine(placed, answer);
    search.Store(answer, kAnswer);
}

// Source 1 says how many places to search from; they stand in the lanes of source 3.
void TranslateBestSearch(ScalarOperation& op)
{
    constexpr uint32_t kPlaces = 3, kFirstSurface = 4;
    if (op.setup.generation < Generation::FamB)
        return op.Refuse();
    Search search(op, kFirstSurface, kFirstSurface);
    const uint32_t header = search.Header(), table = search.Table();
    const uint32_t placed = search.Take(search.RequestHeaderSize());
    const auto place = [&](uint32_t request, uint32_t component) {
        return search.Part(kPlaces, component).Element(request);
    };
    // Made once, with the first place, and then used by all requests and by the refinement. Only
    // the place in their last two sources differs between requests.
    op.One(ComputeRequestHeaderAdjust, 0)
        .Dst(placed)
        .Src(header)
        .Src(search.Part(2, 0))
        .Src(search.Part(2, 1))
        .Src(place(0, 0))
        .Src(place(0, 1))
        .Src(search.Part(1, 1))
        .Src(search.Part(1, 2))
        .Src(search.Part(1, 3));

    BestVectors best(op);
    uint32_t answers[kRequestsTogether];
    for (uint32_t& answer : answers)
        answer = search.Take(kAnswer);
    const uint32_t requests = op.il.GetHeader().opcode == ILOpcode::BestOfEightRequestsToShared ? 8 : 4;
    // With a count of 5, requests 0 to 4 are made. Request 0 is made even for a count of 0, since
    // BestVectors needs a first answer to start from.
    const auto ifWanted = [&](uint32_t request, auto body) {
        request == 0 ? body()
                     : search.Where(search.Value(1).Channel(0), ILComparison::Greater, request, body);
    };
    for (uint32_t first = 0; first < requests; first += kRequestsTogether) {
        // Sending four before reading the first lets the unit work on them while the thread goes
        // on. Both loops have to use the same condition, or an answer that was never requested
        // would be compared.
        for (uint32_t i = 0; i < kRequestsTogether; ++i)
            ifWanted(first + i, [&] {
                search.Ask(ComputeRequestInParts, answers[i])
                    .Src(placed)
                    .Src(table)
                    .Src(place(first + i, 0))
                    .Src(place(first + i, 1));
            });
        for (uint32_t i = 0; i < kRequestsTogether; ++i)
            ifWanted(first + i, [&] { best.Compare(search, answers[i], first + i == 0); });
    }
    // Puts the best vectors where an answer of the unit would be, so that the next two steps work
    // as for a single search. By now nothing reads answers[0] any more.
    best.MakeAnswer(answers[0]);
    search.Refine(placed, answers[0]);
    search.Store(answers[0], kAnswer);
}

// Source 1 says how many requests there are. The first three are made in any case where the program asks for
// the neighbours: only they look at these. Stored are the costs of each, and behind them what the first three
// say of the whole.
void TranslateSearchAtPlaces(ScalarOperation& op)
{
    constexpr uint32_t kWithNeighbours = 3; // requests
    const ILOpcode operation = op.il.GetHeader().opcode;
    // Relies on the order of the opcodes: those with two coordinates must not come behind this
    // one.
    const bool hasOnePlace = operation <= ILOpcode::FourRequestsTwoCoordinatesToShared; // each time
    const bool hasPairs = operation == ILOpcode::FourRequestsTwoCoordinatesToShared ||
                          operation == ILOpcode::FourRequestsEightCoordinatesToShared;
    // Pairs have two more values in front of the surfaces, sources 0 to 5 instead of 0 to 3.
    const uint32_t requests = hasPairs ? 4 : 8, firstSurface = hasPairs ? 6 : 4;
    // Some find eight places in each half of a value.
    const bool needsSixteenLanes = operation == ILOpcode::FourRequestsEightCoordinatesToShared;
    // The two halves of a value are its two registers, so a thread with one register for a value
    // has no second half to give.
    if (op.setup.generation < Generation::FamB || (needsSixteenLanes && op.context.registersPerValue != 2))
        return op.Refuse();
    Search search(op, firstSurface, firstSurface);
    const uint32_t surface = search.SurfaceAt(firstSurface);
    // For pairs one source names all surfaces: if it says 8, the requests use 8 and 9 and the
    // neighbours are read from 11. This replaces the second surface that the constructor took from
    // the next source.
    search.NameSurfaces(surface, hasPairs ? surface + 1 : search.SurfaceAt(firstSurface + 1));
    const uint32_t picture = hasPairs ? surface + 3 : search.SurfaceAt(firstSurface + 2);

    const uint32_t header = search.Take(search.RequestHeaderSize());
    CIRStep start = op.One(ComputeRequestHeaderFromZero, 0);
    start.Dst(header)
        .ExtraDst(search.Flag())
        .Src(search.Part(0, 0))
        .Src(search.Part(2, 0))
        .Src(search.Part(2, 1))
        .Src(IRValue::Immediate(hasOnePlace ? 0u : 0x4000u))
        .Src(IRValue::Immediate(hasOnePlace ? 0x01000000u : 0x55000000u))
        .Src(search.Part(0, 2));
    // Only pairs have these two; the others keep the positions empty.
    for (uint32_t i = 0; i < 2; ++i)
        hasPairs ? start.Src(search.Part(3, i)) : start.NoSrc();

    const IRValue asksNeighbours = search.Value(0).Channel(1);
    const Neighbours neighbours = ReadNeighbours(op, search, asksNeighbours, picture);
    // Emitted in front of the loop and outside its conditions, so that the address is there for
    // whichever requests are made. One answer is enough, because each is stored before the next
    // request.
    SharedRows rows(op, search.Begin());
    const uint32_t answer = search.Take(kAnswer), isCounted = op.NewValue(), isWanted = op.NewValue();
    for (uint32_t request = 0; request < requests; ++request) {
        const bool looksAround = request < kWithNeighbours;
        op.ForAllLanes([&] { // the request asks the first one
            op.Test(Vec4CompareU32, ILComparison::Greater, search.Value(1).Channel(0),
                    IRValue::Immediate(request));
            // isCounted is nonzero if the count is greater than the number of the request.
            // isWanted adds the wish for neighbours. With a count of 1 and neighbours, requests 0
            // to 2 are made but only 0 is counted.
            op.WithComponents(SShaderWriteMask::X, [&] {
                op.Op(FlagToInteger).Dst(isCounted).ExtraSrc(op.Flag());
                if (looksAround)
                    op.Op(Vec4Or).Dst(isWanted).Src(isCounted).Src(asksNeighbours);
            });
        });
        search.Where(looksAround ? isWanted : isCounted, ILComparison::NotEqual, 0, [&] {
            // Request 0 clears bit 0 of 7, request 1 bit 1 and request 2 bit 2. Later ones keep
            // all three.
            constexpr uint32_t kLeavesOut[] = {6, 5, 3}; // one of three bits
            // A new copy for each request, as the common header has to stay unchanged for the
            // next. The step also learns whether the request is counted or made for the neighbours
            // alone.
            const uint32_t placed = search.Take(search.RequestHeaderSize());
            op.One(ComputeRequestHeaderSetBytes, 0)
                .Dst(placed)
                .Src(header)
                .Src(op.RegisterOf(isCounted, 0, 0))
                .Src(IRValue::Immediate(looksAround ? kLeavesOut[request] : 7));
            // Requests 0 and 1 take the halves of source 4, requests 2 and 3 those of source 5.
            const IRValue eightLanes = needsSixteenLanes ? search.Eighths(4 + request / 2)[request % 2] : 0;
            CIRStep ask = search.AskWithNeighbours(
                hasOnePlace ? ComputeRequestTwoCoordinates : ComputeRequestEightCoordinates, answer);
            ask.Src(placed);
            AddPlaces(operation, search, eightLanes, ask, request);
            if (looksAround)
                ask.Src(neighbours.mode).Src(neighbours.above).Src(neighbours.left);
            else
                ask.Src(IRValue::Immediate(kNoNeighbours))
                    .Src(IRValue::Immediate(0u))
                    .Src(IRValue::Immediate(0u));
            const uint32_t values = SplitAnswer(op, answer, kAnswer);
            // With eight requests the costs are rows 0 to 7 and the wholes rows 8 to 10; with
            // four, rows 0 to 3 and 4 to 6. Rows of requests that were not made stay as they were.
            rows.Write(request, values + kCosts);
            if (looksAround)
                rows.Write(requests + request, values);
        });
    }
}

} // namespace OXA
