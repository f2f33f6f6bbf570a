// What every instruction promises to the register allocator. An opcode takes part as soon as its kind has a
// class.
//
// - Its results may lie over its operands wherever nothing interferes: the code does the same there.
// - Channels that wait elsewhere keep their values, but in registers that it claims as a whole.
#include "device/products.h"
#include "ir/classes/message/memory_message.h"
#include "ir/classes/message/surface_access.h"
#include "ir/values/operand_edits.h"
#include "passes/analysis/lifetimes.h"
#include "passes/regalloc/coloring/interference_build.h"
#include "passes/regalloc/spill_code.h"
#include "passes/transform/precision_rules.h"
#include "shared/emit_harness.h"
#include "shared/kernel/message_sheet.h"
#include "shared/plain_instruction.h"
#include "shared/program_of_path.h"
#include "shared/random_programs.h"

#include <gtest/gtest.h>

#include <algorithm>

namespace OXA::TestTools {
namespace {

using enum RenderCoreFamily;

// The others steer the thread, or emit nothing.
bool HasCode(IRKind kind)
{
    constexpr IRKind kOthers[] = {
        IRKind::ControlFlow, IRKind::Subroutine,  IRKind::EndOfThread, IRKind::Declaration,
        IRKind::Label,       IRKind::NoOperation, IRKind::Phi,
    };
    return FactoryOf(kind) && !std::ranges::count(kOthers, kind);
}

// Goes by the name in the traits. MovedInstruction counts further instructions as Vec4: those of
// width 4 and all of kind IndexedArray.
bool IsVec4(IROpcode opcode) { return std::string_view(TraitsOf(opcode).name).starts_with("Vec4"); }

// Vertices have four channels each, and serve two or one of them at a time.
std::vector<uint32_t> WidthsOf(IROpcode opcode)
{
    constexpr IRKind kBoth[] = {IRKind::Transfer, IRKind::FieldWrite, IRKind::ArrayElementRead,
                                IRKind::IndexedArray};
    if (IsVec4(opcode))
        return {4, 8};
    return std::ranges::count(kBoth, TraitsOf(opcode).kind) ? std::vector<uint32_t>{4, 8, 16}
                                                            : std::vector<uint32_t>{8, 16};
}

// What they compute or send has numbers of registers in it, or how long the code before it takes.
bool TellsPlaces(IROpcode opcode)
{
    return opcode == IROpcode::AddressTableBuild || opcode == IROpcode::AddressTableRead ||
           opcode == IROpcode::ThreadGroupBarrier || opcode == IROpcode::TimeRead;
}

using Bytes = std::vector<uint8_t>;

// 64-bit values. The layouts of other kinds know that themselves.
bool TakesTwice(IROpcode opcode)
{
    const IRKind kind = TraitsOf(opcode).kind;
    return kind == IRKind::PackWide || kind == IRKind::UnpackWide ||
           (kind == IRKind::ScalarAlu && TraitsOf(opcode).Has(IRTrait::WideData));
}

// Copies how the data lies, but neither the register nor the type.
void Store(SIROperand& operand, const SIROperand& like)
{
    operand.packing = like.packing;
    operand.halfStride = like.halfStride;
    operand.span = like.span;
}

// Words at half stride need half the registers: a span of 2 becomes 1. A span of 1 stays 1, since
// half a register still occupies a whole one.
void MakeDense(SIROperand& operand)
{
    operand.packing = Packing::Word;
    operand.halfStride = true;
    operand.span = std::max<uint8_t>(operand.span / 2, 1);
}

// An instruction whose operands go from place to place. The registers of the IR are halves of those of the
// hardware where four channels run.
class MovedInstruction : private IResourceBindings
{
public:
    // The seed decides the device, the operands and their values, so the same four arguments build
    // the same instruction again.
    MovedInstruction(RenderCoreFamily family, IROpcode opcode, uint32_t width, uint32_t seed);

    // False where the generation has no such instruction, or not with such operands.
    explicit operator bool() const { return static_cast<bool>(ir_); }
    void MoveResultsOverOperands();
    void SwitchChannelsOff();

    uint32_t runs = 0; // that made sense to it
    std::string fault; // the first one

private:
    // As a place, kNowhere equals no register that is ever tried, so operands not yet placed do
    // not get in the way of others.
    static constexpr uint32_t kNowhere = ~0u, kFirstRegister = 24, kFlags = 4;

    using Places = std::vector<uint32_t>; // by name
    // Names number the registers of all operands in one sequence and index apart_, values_ and any
    // other Places. An operand of span 3 with name 5 owns the names 5, 6 and 7.
    struct Operand
    {
        SIROperand* operand;
        uint32_t name; // of its first register
        bool isFlag;
        uint32_t destination; // kNowhere: a source
    };
    // Holds copies, because the next run overwrites both the harness's registers and messages_.
    struct Outcome
    {
        Registers before, after;
        std::vector<Message> messages;
    };

    // Gives 0 to limit - 1; the limit must not be 0. Each call moves the random sequence on, so a
    // call added or left out changes everything that the same seed chooses after it.
    uint32_t Below(uint32_t limit) { return static_cast<uint32_t>(random_() >> 8) % limit; }
    RefPtr<CIRInstruction> Create(IROpcode opcode, uint32_t width);
    void ChooseOperands();
    void PackNumbers();
    void ReadBytes();
    void ReadSharedNumbers();
    void NameRegisters();
    // Every lookup succeeds with the same binding, since the registers asked for are made up and
    // no real resources stand behind them.
    std::optional<ResourceBinding> Find(ILRegister, uint32_t, uint32_t) const override
    {
        return ResourceBinding{20, 3};
    }
    Response Answer(const Message& message);

    void Connect();
    bool IsFree(const Operand& operand, uint32_t place, const Places& places) const;
    Places ChoosePlaces();

    // All but the sources is garbage. Empty when the values make no sense to the instruction.
    std::optional<Outcome> Run(const Places& places, uint32_t garbage, uint32_t channels = kAllChannels);
    uint32_t SizeOf(bool isFlag) const { return isFlag ? 2 : registerBytes_; }
    uint8_t* Place(Registers& state, bool isFlag, uint32_t place) const;
    Bytes BytesAt(const Registers& state, bool isFlag, uint32_t place) const;
    std::vector<Bytes> ResultsOf(const Outcome& outcome, const Places& places) const;
    std::optional<uint32_t> ChannelAt(const Operand& operand, uint32_t part, uint32_t bit) const;
    void CheckOthers(const Outcome& outcome, const Places& places);
    void Report(const std::string& what);

    EmitHarness harness_;
    std::mt19937 random_;
    const bool isVec4_;
    // Size of one register of the IR. Places count in this unit, not in registers of the hardware.
    const uint32_t registerBytes_;
    // Decides between small numbers and random bytes as source values. Random ones may be wild
    // indices, so runs with them are judged less strictly: failures are passed over, runs that
    // send messages are dropped, and other registers go unchecked.
    const bool hasSmallValues_;
    SStageBindingLayout layout_{};
    RefPtr<CIRInstruction> ir_;
    // Points into the operands of ir_. Their number and spans must be final before NameRegisters
    // fills this, since names are handed out by span.
    std::vector<Operand> operands_;
    std::vector<Bytes> values_; // of the sources, by name
    // The reference layout, in which no two operands share a register.
    Places apart_;
    bool hasRoom_ = true;
    // Those of the current run. Answer adds to it and takes its size as the number of the message.
    std::vector<Message> messages_;

    // Declared before graph_, which is built on it and so has to be destroyed first.
    CObjectAllocator pool_;
    std::optional<CInterferenceGraph> graph_;
};

// Sets up the stage, creates the instruction, chooses its operands and gives each its own
// registers. What cannot be created or emitted that way leaves ir_ empty, and the caller skips it.
MovedInstruction::MovedInstruction(RenderCoreFamily family, IROpcode opcode, uint32_t width, uint32_t seed)
    : harness_(AnyDevice(family, seed), seed), random_(seed),
      isVec4_(width == 4 || IsVec4(opcode) || TraitsOf(opcode).kind == IRKind::IndexedArray),
      registerBytes_(width == 4 ? 16 : 32),
      hasSmallValues_(seed % 2 == 0 || opcode == IROpcode::ArrayElementReadIndexed)
{
    harness_.emitter.SetRegisterLayout(width == 4 ? RegisterLayout::Pairs : RegisterLayout::Whole);
    // The emitter keeps pointers to this object and to layout_, and the callback below captures
    // this, so the object has to stay at its address for as long as it runs code.
    harness_.emitter.stage.resources = this;
    harness_.emitter.stage.layout = &layout_;
    harness_.emitter.stage.dispatchWidth = width;
    harness_.target = [this](const Message& message) { return Answer(message); };
    ir_ = Create(opcode, width);
    if (!ir_)
        return;
    // The upper half of sixteen channels. A split works on both.
    if (width == 8 && !isVec4_ && opcode != IROpcode::RegisterSplitHalves && Below(2)) {
        // Channels 8 to 15 need a thread of sixteen, so the dispatch width changes together with
        // the group.
        ir_->channelGroup = 1;
        harness_.emitter.stage.dispatchWidth = 16;
    }
    ChooseOperands();
    NameRegisters();
    for (const Operand& operand : operands_)
        operand.operand->reg = apart_[operand.name];
    // One emission at the separate places sorts out operands that the generation refuses. A
    // failure after this point is no longer put down to that.
    if (!hasRoom_ || !Ok(ir_->EmitNativeCode(harness_.emitter)))
        ir_.Reset();
}

RefPtr<CIRInstruction> MovedInstruction::Create(IROpcode opcode, uint32_t width)
{
    SurfaceAccess surface;
    surface.components = static_cast<uint8_t>(1 + Below(15));
    surface.hasIndex = Below(4) == 0;
    MemoryAccess memory;
    memory.components = static_cast<uint8_t>(1 + Below(15));
    memory.hasHeader = Below(2) != 0;
    // Some reads return several values.
    const uint32_t values = TraitsOf(opcode).Has(IRTrait::GroupedRead) ? 1 + Below(4) : 1;
    // Width 16 with three values takes 2 * 3 = 6 registers. Width 4 divides to 0, so it is raised
    // to one register per value.
    const uint32_t registers = std::max(width / 8, 1u) * (TakesTwice(opcode) ? 2 : 1) * values;
    const std::string_view name = TraitsOf(opcode).name;
    // The name decides how the resource is reached: through the binding table in three of four
    // cases for "Bound", not at all for "Address", and for the rest in every case.
    const bool isBound = name.starts_with("Bound"), isAddressed = name.starts_with("Address");
    SIRArguments arguments = {.registers = registers,
                              .predicated = Below(3) == 0,
                              .sources = 2 + Below(2),
                              .writesRegister = Below(2) != 0,
                              .blockRegisters = 1 + Below(2),
                              .parts = 2 + Below(2),
                              .arrayRegisters = 4 * registers,
                              .usesBindingTable = !isAddressed && (!isBound || Below(4) != 0),
                              .dynamicIndex = isBound && Below(4) == 0,
                              .surface = &surface,
                              .memory = &memory};
    RefPtr<CIRInstruction> ir = CreateInstruction(harness_, opcode, width, arguments);
    // Messages are made of whole registers, and so are the headers that others prepare for them.
    const bool isPart =
        TraitsOf(opcode).kind == IRKind::FieldWrite || TraitsOf(opcode).kind == IRKind::ArrayElementRead;
    // Whether an instruction counts as a message shows in its class and its last destination, so
    // it has to be created once before the question can be asked.
    const bool isMessage = ir && ir->DestinationCount() &&
                           ir->IsScratchDestination(ir->DestinationCount() - 1) &&
                           dynamic_cast<const CIRMessage*>(ir.Get());
    if (width == 4 && (isPart || isMessage)) {
        // Registers have 16 bytes at width 4, so a whole one of the hardware takes two: three
        // values get 6 registers instead of 3. The other arguments are used again unchanged,
        // without new random numbers.
        arguments.registers = 2 * values;
        ir = CreateInstruction(harness_, opcode, width, arguments);
    }
    return ir;
}

void MovedInstruction::ChooseOperands()
{
    // 64-bit components take two places each.
    constexpr uint8_t kPairs[] = {0x44, 0xE4, 0x4E, 0xEE};
    const bool hasPairs = isVec4_ && ir_->Has(IRTrait::WideData);
    // A mask is never empty: 1 + Below(15) gives 1 to 15. With 64-bit components it is 3 or 12,
    // both places of one component.
    for (uint32_t i = 0; i < ir_->DestinationCount(); ++i)
        if (ir_->UsesWriteMask(i, false) && Below(2))
            ir_->Destination(i).writeMask = hasPairs ? 3 << 2 * Below(2) : 1 + Below(15);
    // The flag has to cover the same components as the register result.
    if (ir_->kind == IRKind::Vec4Compare && ir_->DestinationCount())
        ir_->ExtraDestination(0).writeMask = ir_->Destination(0).writeMask;
    for (SIRSource& source : ir_->Sources()) {
        // A source without registers becomes an immediate. NameRegisters passes over it, as its
        // span is 0.
        if (source.span == 0)
            source.MakeImmediate(0);
        else if (ir_->AllowsSourceSwizzle())
            source.swizzle = hasPairs ? kPairs[Below(4)] : static_cast<uint8_t>(Below(256));
    }
    // The order of the following steps matters. Bytes are read just from sources that were not
    // packed here, tied sources are added when the layout of the result is settled, and shared
    // numbers leave tied sources alone.
    if (ir_->kind == IRKind::ScalarAlu && ir_->home.generation >= Generation::FamC && Below(2))
        PackNumbers();
    if (ir_->AcceptsByteSource())
        ReadBytes();
    if (Below(2))
        ir_->AddTiedSources();
    ReadSharedNumbers();
    // The tied source holds the old value of the result, so it must lie in the same dense layout
    // and span.
    if (ir_->TiedSourceCount() != 0 && ir_->DestinationCount() != 0 && ir_->Destination(0).halfStride)
        Store(ir_->TiedSource(0), ir_->Destination(0));
}

// Two channels share a dword: halves, which FamC only takes among themselves, or integers, of which those
// that become dense are so before.
void MovedInstruction::PackNumbers()
{
    if (ir_->DestinationCount() != 1 || UseOfResult(*ir_) != PrecisionUse::Any)
        return;
    SIRDestination& result = ir_->Destination(0);
    if (result.type == IRDataType::None)
        result.type = Below(2) ? IRDataType::F32 : IRDataType::U32;
    // Where halves may mix with full floats, each operand is made dense or not by its own chance.
    // Otherwise all of them become dense together.
    const bool isFloat = IsFloat(result.type), mayMix = isFloat && HasPackedHalves(ir_->home.platform);
    const uint32_t sources = ir_->GetRegularSourceCount();
    // All sources are checked before the first one is changed, so a refusal here cannot leave some
    // operands dense and others not.
    for (uint32_t i = 0; i < sources; ++i)
        if (UseOfSource(*ir_, i) != PrecisionUse::Any || !ir_->Source(i).IsRegister() ||
            IsFloat(ir_->GetSourceDataType(i)) != isFloat)
            return;
    for (uint32_t i = 0; i < sources; ++i)
        if (!mayMix || Below(2))
            MakeDense(ir_->Source(i));
    if (!mayMix || Below(2))
        MakeDense(result);
}

// Of an integer, one of the bytes in each dword.
void MovedInstruction::ReadBytes()
{
    for (uint32_t i = 0; i < ir_->GetRegularSourceCount(); ++i) {
        SIRSource& source = ir_->Source(i);
        const IRDataType type = ir_->GetSourceDataType(i);
        if (!source.IsRegister() || source.IsPacked() || IsFloat(type) || GetDataTypeBytes(type) != 4 ||
            Below(2))
            continue;
        source.packing = Packing::Byte;
        source.element = static_cast<uint8_t>(Below(4));
        source.elementScaled = source.readUnsigned = true;
    }
}

// Some sources are the same for all channels: a constant, or an element of a register.
void MovedInstruction::ReadSharedNumbers()
{
    constexpr IRKind kArithmetic[] = {IRKind::ScalarAlu, IRKind::ScalarCompare, IRKind::Vec4Alu,
                                      IRKind::Vec4Compare};
    if (!std::ranges::count(kArithmetic, ir_->kind) || !ir_->IsOrdinaryComputation() || ir_->IsWideData() ||
        ir_->Has(IRTrait::KeepsSources))
        return;
    for (uint32_t i = 0; i < ir_->GetRegularSourceCount(); ++i) {
        SIRSource& source = ir_->Source(i);
        // At width 16 one value per channel fills two registers, so a span of 4 holds more than
        // one, and a single shared element could not replace it.
        const bool holdsPairs = !isVec4_ && source.span > std::max(ir_->width / 8u, 1u); // of coordinates
        if (!source.IsRegister() || source.halfStride || holdsPairs || IsSourceTiedToDestination(*ir_, i) ||
            TraitsOf(ir_->opcode).keptSource == i || Below(2))
            continue;
        // An immediate is tried as source 1 alone, and not for math functions. The random shift by
        // 0 to 31 bits yields small numbers as well as large ones.
        if (i == 1 && !ir_->IsMathFunction() && Below(2)) {
            source.MakeImmediate(static_cast<uint32_t>(random_()) >> Below(32));
        } else if (isVec4_) {
            // All channels read one component of one vertex. The element is where its four
            // components start: 0 or 4 in a register of 32 bytes, and 0 in one of 16.
            source.span = 1;
            source.quadReplicated = true;
            source.element = static_cast<uint8_t>(4 * Below(registerBytes_ / 16));
            source.swizzle = ReplicateSwizzle(Below(4));
        } else {
            ir_->SetSourceElement(i, 0, Below(8));
        }
    }
}

// Lays the operands out one after the other, results first, with flags counted apart from
// registers. Spans of 2, 1 and 2 get r24 and r25, r26, then r28 and r29: r27 stays empty, while
// the names run on from 0 to 4.
void MovedInstruction::NameRegisters()
{
    uint32_t flag = 0, reg = kFirstRegister;
    const auto add = [&](SIROperand& operand, bool isFlag, uint32_t destination) {
        if (operand.span == 0)
            return;
        operands_.push_back({&operand, static_cast<uint32_t>(apart_.size()), isFlag, destination});
        uint32_t& place = isFlag ? flag : reg;
        place += !isFlag && place % 2; // pairs start evenly
        for (uint32_t part = 0; part < operand.span; ++part)
            apart_.push_back(place++);
    };
    for (uint32_t i = 0; i < ir_->AllDestinationCount(); ++i)
        add(ir_->Destination(i), i >= ir_->DestinationCount(), i);
    for (uint32_t i = 0; i < ir_->AllSourceCount(); ++i)
        add(ir_->Source(i), i >= ir_->SourceCount(), kNowhere);
    // Flags are scarce, so an instruction that needs more than four for separate places is given
    // up by the constructor.
    hasRoom_ = flag <= kFlags;

    // Small numbers choose elements and channels. Arrays of registers count bytes.
    const bool countsBytes = std::string_view(TraitsOf(ir_->opcode).name).starts_with("RegisterArray");
    // One dword for each channel: 64 bytes at width 16. The largest offset is then 3 * 64 = 192,
    // which still fits the single byte that is written below.
    const uint32_t element = countsBytes ? 4 * ir_->width : 1;
    values_.resize(apart_.size());
    for (Bytes& value : values_)
        for (uint32_t i = 0; i < 32; ++i) {
            // Just the lowest byte of each dword is set, so each reads as a small integer. All
            // values get 32 bytes; Run takes as many as a flag or register holds.
            const uint32_t small = i % 4 ? 0 : element * Below(4);
            value.push_back(static_cast<uint8_t>(hasSmallValues_ ? small : Below(256)));
        }
}

// Whatever it asks for, a message gets numbers that tell which one it was.
Response MovedInstruction::Answer(const Message& message)
{
    messages_.push_back(message);
    constexpr PortForm kBlocks[] = {PortForm::Block, PortForm::ByteBlock, PortForm::Block2D,
                                    PortForm::Scratch};
    const PortSheet* sheet = FindPortMessage(message);
    // Block messages answer every dword, whatever the lanes say.
    const bool isBlock = sheet && std::ranges::count(kBlocks, sheet->form);
    // Sixteen lanes spread each value over two registers: dword 2 of register 3 belongs to lane 3
    // % 2 * 8 + 2 = 10. Lanes that are off keep what the empty response holds. The numbers depend
    // on the order of messages and not on registers, so they are the same wherever the operands
    // lie.
    const uint32_t perValue = message.executionSize == 16 ? 2 : 1;
    Response response = EmptyResponse(message.ResponseLength());
    for (uint32_t reg = 0; reg < response.size(); ++reg)
        for (uint32_t i = 0; i < 8; ++i)
            if (isBlock || message.lanes >> (reg % perValue * 8 + i) & 1)
                response[reg].Put(4 * i, MadeUpNumber(std::array<uint32_t, 3>{
                                             static_cast<uint32_t>(messages_.size()), reg, i}));
    return response;
}

// --- Places.

// Asks the allocator which registers are in use at the same time, when all results are read afterwards.
void MovedInstruction::Connect()
{
    const auto names = static_cast<uint32_t>(apart_.size());
    // For the analysis, names serve as registers. Run sets real places again before it emits
    // anything.
    for (const Operand& operand : operands_)
        operand.operand->reg = operand.name;
    // Reads the results after the instruction, so that they are all in use together. Sources are
    // not read again and may end there, which is what lets a result lie over them.
    const auto reader = MakePooled<PlainInstruction>(harness_.pool, harness_.home, IROpcode::KeepAlive);
    EXPECT_TRUE(
        Ok(reader->InitOperands({.sources = static_cast<uint16_t>(ir_->DestinationCount()),
                                 .extraSources = static_cast<uint16_t>(ir_->ExtraDestinationCount())})));
    // Scratch results are left out, since nobody reads them later. Flags go in without that
    // question. The cast copies the part that sources and destinations have in common.
    for (uint32_t i = 0; i < ir_->AllDestinationCount(); ++i)
        if (i >= ir_->DestinationCount() || !ir_->IsScratchDestination(i))
            static_cast<SIROperand&>(reader->Source(i)) = ir_->Destination(i);

    const ProgramOfPath program("b0\nNoOperation", isVec4_, harness_.platform.renderCore);
    // A clone goes into the program, so that ir_ is still free to be moved.
    EXPECT_TRUE(Ok(program.Block(0).AppendInstruction(ir_->Clone())));
    EXPECT_TRUE(Ok(program.Block(0).AppendInstruction(reader)));
    EXPECT_TRUE(Ok(FindLifetimes(*program, {names, true})));
    graph_.emplace(pool_, names);
    const SGroupRules rules{isVec4_, registerBytes_ == 16, ir_->width > 16};
    EXPECT_TRUE(Ok(graph_->Initialize()) && Ok(BuildRegisterGroups(*program, rules, *graph_)));
    EXPECT_TRUE(Ok(CInterferenceBuilder(*program, *graph_, nullptr).Run()));
}

// Sharing a register is fine unless the graph says that the two names interfere. This is asked
// part by part, so a result may lie over one half of a source and not the other. Flags and
// registers have separate numbers and are not compared.
bool MovedInstruction::IsFree(const Operand& operand, uint32_t place, const Places& places) const
{
    for (const Operand& other : operands_)
        for (uint32_t i = 0; i < operand.operand->span && other.isFlag == operand.isFlag; ++i)
            for (uint32_t k = 0; k < other.operand->span; ++k)
                if (places[other.name + k] == place + i &&
                    graph_->Interferes(operand.name + i, other.name + k))
                    return false;
    return true;
}

// By chance, in few registers. Empty when there was no room.
MovedInstruction::Places MovedInstruction::ChoosePlaces()
{
    Places places(apart_.size(), kNowhere);
    uint32_t widest = 1;
    for (const Operand& operand : operands_)
        widest = std::max<uint32_t>(widest, operand.operand->span);
    // Few registers make operands meet often: five names with a widest span of 2 get between 2 and
    // 7. The widest operand fits in any case.
    const uint32_t most = widest + Below(static_cast<uint32_t>(apart_.size()) + 1);
    std::vector<Operand> order = operands_;
    // Places are handed out first come, first served, so a fixed order would favour the same
    // operands each time.
    std::ranges::shuffle(order, random_);
    for (const Operand& operand : order) {
        const uint32_t span = operand.operand->span, room = operand.isFlag ? kFlags : most;
        const RegisterAlignment alignment = graph_->Group(graph_->GroupOf(operand.name)).alignment;
        uint32_t place = kNowhere;
        for (uint32_t attempt = 0; attempt < 40 && place == kNowhere; ++attempt) {
            // With five registers and a span of 2 the wish is r24 to r27, and the last one ends at
            // r28. The span cannot exceed the room: the limit for registers starts at the widest
            // operand, and hasRoom_ has been checked for flags.
            const uint32_t wish = (operand.isFlag ? 0 : kFirstRegister) + Below(room - span + 1);
            const bool isAligned =
                alignment == RegisterAlignment::Any || wish % 2 == (alignment == RegisterAlignment::Odd);
            if (isAligned && IsFree(operand, wish, places))
                place = wish;
        }
        // Earlier choices may leave no place at all. The caller notices that the sizes differ and
        // goes on to its next trial.
        if (place == kNowhere)
            return {};
        for (uint32_t part = 0; part < span; ++part)
            places[operand.name + part] = place + part;
    }
    return places;
}

// --- Runs.

uint8_t* MovedInstruction::Place(Registers& state, bool isFlag, uint32_t place) const
{
    // Place 24 with registers of 16 bytes starts at byte 384, which is register 12 of the
    // hardware.
    return (isFlag ? reinterpret_cast<uint8_t*>(state.flags.data())
                   : reinterpret_cast<uint8_t*>(state.general.data())) +
           place * SizeOf(isFlag);
}

Bytes MovedInstruction::BytesAt(const Registers& state, bool isFlag, uint32_t place) const
{
    const uint8_t* first = Place(const_cast<Registers&>(state), isFlag, place);
    return {first, first + SizeOf(isFlag)};
}

// Fills all registers and flags with garbage and then lays the source values over it, so a result
// that depends on anything but its sources differs from one garbage seed to another. The registers
// are set in ir_ itself and stay there after the run.
std::optional<MovedInstruction::Outcome> MovedInstruction::Run(const Places& places, uint32_t garbage,
                                                               uint32_t channels)
{
    Registers& before = harness_.registers;
    // A generator of its own: the same number gives the same garbage in any layout, and random_
    // does not move on.
    std::mt19937 unused(garbage);
    for (auto& reg : before.general)
        for (uint32_t& dword : reg)
            dword = static_cast<uint32_t>(unused());
    for (uint16_t& flag : before.flags)
        flag = static_cast<uint16_t>(unused());
    for (const Operand& operand : operands_) {
        operand.operand->reg = places[operand.name];
        for (uint32_t part = 0; operand.destination == kNowhere && part < operand.operand->span; ++part) {
            const uint32_t name = operand.name + part;
            std::ranges::copy_n(values_[name].begin(), SizeOf(operand.isFlag),
                                Place(before, operand.isFlag, places[name]));
        }
    }
    // Message numbers have to start again at 1, or the answers would differ between runs.
    messages_.clear();
    try {
        const Registers after = harness_.Run(*ir_, channels);
        // Some add what they read to the message's descriptor.
        if (!messages_.empty() && !hasSmallValues_)
            return std::nullopt;
        return Outcome{before, after, messages_};
    } catch (const ExecutionError&) {
        return std::nullopt;
    }
}

// Registers first, then the messages one after the other.
std::vector<Bytes> MovedInstruction::ResultsOf(const Outcome& outcome, const Places& places) const
{
    // The order does not depend on places, so the same index means the same result in every
    // layout. Scratch registers are left out, because their contents are nobody's result.
    std::vector<Bytes> results;
    for (const Operand& operand : operands_)
        for (uint32_t part = 0; part < operand.operand->span; ++part)
            if (operand.destination != kNowhere &&
                (operand.isFlag || !ir_->IsScratchDestination(operand.destination)))
                results.push_back(BytesAt(outcome.after, operand.isFlag, places[operand.name + part]));
    for (const Message& message : outcome.messages) {
        // A message gives one entry with its target, end of thread and descriptor, lowest byte
        // first, and then one for each payload register. More or longer messages therefore change
        // the number of results.
        Bytes facts = {static_cast<uint8_t>(message.target), message.endOfThread};
        for (uint32_t shift = 0; shift < 32; shift += 8)
            facts.push_back(static_cast<uint8_t>(message.descriptor >> shift));
        results.push_back(facts);
        for (const RegisterBytes& reg : message.payload)
            results.emplace_back(reg.begin(), reg.end());
    }
    return results;
}

void MovedInstruction::Report(const std::string& what)
{
    if (!fault.empty())
        return;
    // The text shows the registers that ir_ has at this moment, so the failing places must still
    // be set.
    harness_.code.Reset();
    fault = ToText(*ir_) + " " + what + "\n" + testing::PrintToString(harness_.LinesOf(*ir_));
}

void MovedInstruction::CheckOthers(const Outcome& outcome, const Places& places)
{
    if (!hasSmallValues_) // an index may lead anywhere
        return;
    const uint32_t registers = static_cast<uint32_t>(sizeof(Registers::general)) / registerBytes_;
    for (uint32_t place = 0; place < registers; ++place) {
        const bool isWritten = std::ranges::any_of(operands_, [&](const Operand& operand) {
            // This instruction writes into the array that it is given as source 0, so those
            // registers may change although they are no destination.
            const bool isChanged =
                ir_->opcode == IROpcode::RegisterArrayWrite && operand.operand == &ir_->Source(0);
            // Unsigned subtraction checks both ends at once: a place before the operand wraps
            // round to a huge number.
            return (operand.destination != kNowhere || isChanged) && !operand.isFlag &&
                   place - places[operand.name] < operand.operand->span;
        });
        if (!isWritten && BytesAt(outcome.after, false, place) != BytesAt(outcome.before, false, place))
            Report("changes r" + std::to_string(place));
    }
}

// Runs the instruction at separate places with different garbage to learn which result bytes are
// certain, then at places that the allocator would allow, and compares those bytes.
void MovedInstruction::MoveResultsOverOperands()
{
    if (TellsPlaces(ir_->opcode)) {
        // Counts as a run, or ForEachInstruction would complain that the opcode was never tried.
        ++runs;
        return;
    }
    // What depends on garbage is no result.
    constexpr uint32_t kRuns = 4;
    std::vector<Bytes> known[kRuns];
    for (uint32_t i = 0; i < kRuns; ++i) {
        const std::optional<Outcome> outcome = Run(apart_, i);
        if (!outcome)
            return;
        CheckOthers(*outcome, apart_);
        known[i] = ResultsOf(*outcome, apart_);
    }
    const auto isKnown = [&](uint32_t result, uint32_t byte) {
        return std::ranges::all_of(known, [&](const std::vector<Bytes>& results) {
            return results[result][byte] == known[0][result][byte];
        });
    };
    // A few bytes of garbage look alike each time.
    const auto dependsOnGarbage = [&](uint32_t result, uint32_t byte) {
        // Number kRuns is left to the moved runs, so these are 5 to 63. That many runs are
        // affordable because they happen just when a byte differs.
        for (uint32_t i = kRuns + 1; i < 16 * kRuns; ++i)
            if (const std::optional<Outcome> outcome = Run(apart_, i);
                outcome && ResultsOf(*outcome, apart_)[result][byte] != known[0][result][byte])
                return true;
        return false;
    };
    Connect();
    for (uint32_t trial = 0; trial < 4 && fault.empty(); ++trial) {
        const Places places = ChoosePlaces();
        if (places.size() != apart_.size())
            continue;
        // Garbage that none of the reference runs had, so a moved result cannot agree merely
        // through equal leftovers.
        const std::optional<Outcome> outcome = Run(places, kRuns);
        if (!outcome && !hasSmallValues_) // from there, an index leads behind the last register
            continue;
        ++runs;
        // The same small values worked at separate places, so the new registers must be the cause.
        if (!outcome)
            return Report("fails there");
        CheckOthers(*outcome, places);
        const std::vector<Bytes> results = ResultsOf(*outcome, places);
        // Checked before the loops below use the same index in both lists.
        if (results.size() != known[0].size())
            return Report("sends other messages there");
        for (uint32_t i = 0; i < results.size(); ++i)
            for (uint32_t byte = 0; byte < results[i].size(); ++byte)
                if (isKnown(i, byte) && known[0][i][byte] != results[i][byte] && !dependsOnGarbage(i, byte)) {
                    Run(places, kRuns); // so that the report names these registers
                    return Report("has another result " + std::to_string(i) + " there, from byte " +
                                  std::to_string(byte) + " on");
                }
    }
}

// Whose value lies there. None for what the instruction may change whatever the channels.
std::optional<uint32_t> MovedInstruction::ChannelAt(const Operand& operand, uint32_t part, uint32_t bit) const
{
    if (operand.isFlag)
        return UsesWholeFlag(*ir_) ? std::nullopt : std::optional(16 * part + bit);
    // Each test asks for a lower bound alone, so the order of the tests matters. Adding 1 to
    // kQuarter means channels 8 to 15 with 32 bits each: bit 100 belongs to channel 8 + 3 = 11.
    const uint32_t footprint = ir_->GetDestinationFootprint(operand.destination, part);
    // A nibble is four channels with 64 bits each: at kNibble + 2, bit 70 belongs to channel 2 * 4
    // + 1 = 9.
    if (footprint >= Footprint::kNibble)
        return (footprint - Footprint::kNibble) * 4 + bit / 64;
    if (footprint >= Footprint::kPackedHalf)
        return (footprint - Footprint::kPackedHalf) * 16 + bit / 16;
    // Eight packed words fill the lower 128 bits. The rest of the register belongs to no channel.
    if (footprint >= Footprint::kPackedQuarter)
        return bit < 128 ? std::optional((footprint - Footprint::kPackedQuarter) * 8 + bit / 16)
                         : std::nullopt;
    return footprint >= Footprint::kQuarter ? std::optional((footprint - Footprint::kQuarter) * 8 + bit / 32)
                                            : std::nullopt;
}

void MovedInstruction::SwitchChannelsOff()
{
    if (ir_->width < 8) { // a single vertex waits for nobody
        ++runs;
        return;
    }
    const ProgramOfPath program("b0\nNoOperation", isVec4_, harness_.platform.renderCore);
    CBasicBlock& block = program.Block(0);
    const SWaitingPlace place = {.block = &block};
    // Tells the block that channels wait elsewhere. The instruction itself joins the block, not a
    // clone, so that the code emitted in the runs below takes this into account. Block and place
    // are local and have to outlive these runs.
    block.elsewhere = &place;
    EXPECT_TRUE(Ok(block.AppendInstruction(ir_)));
    // No channel at all, then whole groups of four, then a mixture that splits such groups.
    for (const uint32_t channels : {0u, 0xF0F0u, 0x5A3Cu}) {
        if (channels == 0x5A3C && isVec4_) // vertices have all four, or none
            continue;
        const std::optional<Outcome> outcome = Run(apart_, 1, channels);
        if (!outcome)
            continue;
        ++runs;
        CheckOthers(*outcome, apart_);
        for (const Operand& operand : operands_)
            for (uint32_t part = 0; part < operand.operand->span && operand.destination != kNowhere; ++part) {
                const uint32_t place = apart_[operand.name + part];
                const Bytes before = BytesAt(outcome->before, operand.isFlag, place);
                const Bytes after = BytesAt(outcome->after, operand.isFlag, place);
                // Goes bit by bit, because in a flag neighbouring bits belong to different
                // channels.
                for (uint32_t bit = 0; bit < 8 * before.size(); ++bit) {
                    const std::optional<uint32_t> channel = ChannelAt(operand, part, bit);
                    // With channels 0xF0F0, channel 3 waits and channel 4 runs. Bits without a
                    // channel may change freely.
                    const bool waits = channel && !(channels >> *channel & 1);
                    if (waits && (before[bit / 8] ^ after[bit / 8]) >> bit % 8 & 1)
                        return Report("changes channel " + std::to_string(*channel) + " of destination " +
                                      std::to_string(operand.destination));
                }
            }
    }
}

// All opcodes with a class, in all widths and with all sorts of operands.
void ForEachInstruction(RenderCoreFamily family, void (MovedInstruction::*check)())
{
    const ProgramRange rounds(12); // some messages are mostly too long to exist
    for (uint32_t number = 0; number < kIROpcodeCount; ++number) {
        const auto opcode = static_cast<IROpcode>(number);
        const IRKind kind = TraitsOf(opcode).kind;
        if (!TraitsOf(opcode).name || !HasCode(kind))
            continue;
        uint32_t runs = 0;
        bool exists = false;
        std::string fault;
        // Some operations rarely get numbers that they take.
        const auto needsMore = [&](uint32_t round) {
            // An opcode that exists but has not had a single run gets up to 100 further rounds
            // before it counts as untested.
            return exists && runs == 0 && round < rounds.end + 100;
        };
        for (uint32_t round = rounds.first; round < rounds.end || needsMore(round); ++round) {
            TakeNoiseFor(round);
            for (const uint32_t width : WidthsOf(opcode)) {
                // Opcode number times 100 is even, so even rounds use small values and odd ones
                // mostly random bytes. The width is not part of the seed.
                MovedInstruction instruction(family, opcode, width, number * 100 + round);
                // After the first fault of an opcode the remaining instructions are still built,
                // but no longer checked.
                if (!instruction || !fault.empty())
                    continue;
                (instruction.*check)();
                exists = true;
                runs += instruction.runs;
                fault = instruction.fault;
            }
        }
        // Back to round 0, so that what follows does not depend on how many rounds this opcode
        // took.
        TakeNoiseFor(0);
        EXPECT_EQ(fault, "");
        // Without this, an opcode whose runs were all dropped would pass unnoticed. One that the
        // family does not have is fine.
        EXPECT_TRUE(runs || !exists) << TraitsOf(opcode).name;
    }
}

class AnyInstruction : public testing::TestWithParam<RenderCoreFamily>
{
};

TEST_P(AnyInstruction, DoesTheSameWhereverItsResultsMayLie)
{
    ForEachInstruction(GetParam(), &MovedInstruction::MoveResultsOverOperands);
}

TEST_P(AnyInstruction, LeavesWaitingChannelsAlone)
{
    ForEachInstruction(GetParam(), &MovedInstruction::SwitchChannelsOff);
}

// The prefix is empty, so test names start with AnyInstruction and end in the index of the family,
// from /0 for FamA to /3 for FamD.
INSTANTIATE_TEST_SUITE_P(, AnyInstruction, testing::Values(FamA, FamB, FamC, FamD));

} // namespace
} // namespace OXA::TestTools
