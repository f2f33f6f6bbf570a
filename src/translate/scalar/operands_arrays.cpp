// Arrays of temporaries, and the inputs and outputs that a program indexes. Each channel picks an element of
// its own. Most lie in scratch memory, where every channel has its own dword of a register; small arrays stay
// in registers.
#include "ir/classes/alu/transfer/transfer.h"
#include "ir/flat_list.h"
#include "ir/program/scalar_contexts.h"
#include "translate/scalar/handlers.h"
#include "translate/scalar/operands.h"
#include "translate/scalar/translator.h"

#include <bit>

namespace OXA {
namespace {

// Turns counts of registers into counts of dwords. The places that channels read and write in
// scratch memory are counted in dwords, whereas the offsets of arrays are counted in registers.
constexpr uint32_t kRegisterDwords = 8;

// One element has a value for each component and half. With four components, one half and one
// register per value, it takes 4 registers, which are 32 dwords.
uint32_t RegistersPerElement(const ScalarOperation& op)
{
    return kChannelCount * op.HalfCount() * op.context.registersPerValue;
}

// Of a run-time element: dwords from the array's first register on. An element behind the last one is the
// last one.
void LoadElementPlaces(ScalarOperation& op, const ArrayElement& element, uint32_t registersPerElement)
{
    // Scratch 2 carries the place from here to whoever uses it: LoadPlaces, DwordsToBytes and
    // IndexOf all expect it there.
    const uint32_t place = op.Scratch(2);
    const uint32_t dwords = registersPerElement * kRegisterDwords;
    // Every step but the first works on the place itself, so their order counts: the element is
    // limited while it is still a number and only then scaled.
    const auto step = [&](IROpcode opcode, const IRValue& a, uint32_t b) {
        op.Op(opcode).Dst(place).Src(a).Src(IRValue::Immediate(b));
    };
    // One place per channel serves all four components, so X is enough.
    op.WithComponents(SShaderWriteMask::X, [&] {
        // An index that the caller has already computed takes precedence over the one that the
        // instruction names.
        step(IROpcode::Vec4AddS32,
             element.computedIndex ? *element.computedIndex : ReadIndex(op, element.index), element.number);
        // The comparison is unsigned, so a negative sum counts as a huge one and also ends at the
        // last element: with 10 elements, both 12 and -1 become 9.
        step(IROpcode::Vec4MinimumU32, place, element.array.registers - 1);
        // Shifting by the trailing zeros multiplies only if the size is a power of two. At 32
        // dwords per element the shift is 5, and element 3 starts at dword 96.
        step(IROpcode::Vec4ShiftLeft, place, static_cast<uint32_t>(std::countr_zero(dwords)));
    });
}

// The dword that each channel has there.
uint32_t LoadPlaces(ScalarOperation& op, const ArrayElement& element, uint32_t registersPerElement)
{
    // A fixed element adds nothing at run time, so the place is the channel's number alone and
    // needs no second register. FirstRegister puts the element into the immediate instead.
    const uint32_t place = op.Scratch(2), lane = element.IsFixed() ? place : op.Scratch(3);
    if (!element.IsFixed())
        LoadElementPlaces(op, element, registersPerElement);
    op.WithComponents(SShaderWriteMask::X, [&] {
        // Neighbouring channels have neighbouring dwords: channel 5 of an element that starts at
        // dword 96 gets dword 101.
        op.Op(IROpcode::ChannelIndex).Dst(lane);
        if (lane != place)
            op.Op(IROpcode::Vec4AddS32).Dst(place).Src(place).Src(lane);
    });
    return place;
}

IRValue FirstRegister(const ScalarOperation& op, const ArrayElement& element, uint32_t component,
                      uint32_t half)
{
    // The part of the address that is known now, in registers. A run-time element counts as 0
    // because LoadElementPlaces has already put it into the place; adding it here too would count
    // it twice.
    const uint32_t fixed = element.IsFixed() ? element.number * RegistersPerElement(op) : 0;
    return IRValue::Immediate(element.array.scratchOffset + fixed + op.RegisterOf(0, component, half));
}

// There is nothing behind an array.
bool IsBehindArray(const ArrayElement& element)
{
    // Only a fixed element can be found behind the array at translation time. Run-time ones are
    // limited by LoadElementPlaces instead.
    return element.IsFixed() && element.number >= element.array.registers;
}

// --- In registers

// An immediate index counts elements, one in a register counts bytes. Reads want that of each channel's own
// dword, writes that of the element.
IRValue IndexOf(ScalarOperation& op, const ArrayElement& element, uint32_t half)
{
    if (element.IsFixed())
        return IRValue::Immediate(element.number);
    // Needs the place in scratch 2 to be in bytes already, so DwordsToBytes must have run. The
    // index is the same for all components, hence component 0.
    return op.RegisterOf(op.Scratch(2), 0, half);
}

// Scales the place where it lies, so it must run exactly once after each load of the place: dword
// 12 becomes byte 48.
void DwordsToBytes(ScalarOperation& op)
{
    const uint32_t place = op.Scratch(2);
    op.WithComponents(SShaderWriteMask::X, [&] {
        op.Op(IROpcode::Vec4ShiftLeft).Dst(place).Src(place).Src(IRValue::Immediate(2u));
    });
}

// In registers an array is ordered by component and half first, and by element within them. All
// elements of one component and half thus form one unbroken run that a single instruction can
// index.
struct RegisterRun
{
    uint32_t first;
    uint32_t registers;

    // The array's registers field counts elements, so it scales the offset that a component and
    // half have within one value. For 5 elements and an offset of 2, the run begins 10 registers
    // behind the array's first.
    RegisterRun(const ScalarOperation& op, const SIndexedArray& array, uint32_t component, uint32_t half)
        : first(array.firstRegister + array.registers * op.RegisterOf(0, component, half)),
          registers(array.registers * op.context.registersPerValue)
    {
    }
};

// Reads the given components from their runs, with one instruction for each component and half.
void ReadFromRegisters(ScalarOperation& op, const ArrayElement& element, uint32_t into, uint32_t components)
{
    // Without components in registers, no index is computed. ReadElement calls this for every
    // array, also for those that lie wholly in memory.
    if (components == 0)
        return;
    if (!element.IsFixed()) {
        // Within a run, the next element is only one value away, so the step is the registers of a
        // value and not those of a whole element.
        LoadPlaces(op, element, op.context.registersPerValue);
        DwordsToBytes(op);
    }
    op.ForEachRegister(static_cast<uint8_t>(components), [&](uint32_t component, uint32_t half) {
        const RegisterRun run(op, element.array, component, half);
        // The length of the run goes along, because the instruction names just its first register
        // while the index may reach any of them.
        op.One(IROpcode::RegisterArrayRead, half, {.arrayRegisters = run.registers})
            .Dst(op.RegisterOf(into, component, half))
            .Src(IndexOf(op, element, half))
            .Src(run.first);
    });
}

// The counterpart of ReadFromRegisters. The place leaves out the channel's own dword, because the
// instruction replaces a whole element.
void WriteToRegisters(ScalarOperation& op, const ArrayElement& element, uint32_t from, uint32_t components)
{
    if (components == 0)
        return;
    if (!element.IsFixed()) {
        LoadElementPlaces(op, element, op.context.registersPerValue);
        DwordsToBytes(op);
    }
    op.ForEachRegister(static_cast<uint8_t>(components), [&](uint32_t component, uint32_t half) {
        const RegisterRun run(op, element.array, component, half);
        // The run is both source and destination: the elements that are not replaced keep their
        // values through the instruction, and what was written before stays visible to later
        // reads.
        op.One(IROpcode::RegisterArrayReplace, half, {.arrayRegisters = run.registers})
            .Dst(run.first)
            .Src(run.first)
            .Src(IndexOf(op, element, half))
            .Src(op.RegisterOf(from, component, half));
    });
}

// Gives the counter itself, so that reads can note its value and WriteElement can raise it.
// Outputs have their own; elements of other arrays share the one for temporaries.
uint32_t& WritesTo(ScalarOperation& op, const ArrayElement& element)
{
    return element.isOutput ? op.stage.counters.indexedOutputWrites
                            : op.stage.counters.indexedTemporaryWrites;
}

} // namespace

// Tells whether a register is an element of an array, and which. An empty result means that it is
// an ordinary register, which the caller must handle itself.
std::optional<ArrayElement> FindElement(ScalarOperation& op, ILRegister kind, const RegisterIndex& index)
{
    if (kind == ILRegister::Output) {
        // An output with a fixed number belongs to the array too once the program indexes it
        // anywhere. Otherwise a fixed access and a run-time access would see two different copies.
        if (!index.addressing && !op.stage.IsOutputIndexed(index.Fixed()))
            return {};
        return ArrayElement{op.context.indexedOutputs, index.Fixed(), index, true};
    }
    if (kind != ILRegister::Temporary || index.isPlain)
        return {};
    // For temporaries the number names the array and the offset names the element within it.
    const SIndexedArray array = op.context.arrays.Get(index.number);
    // An array without elements cannot be addressed, so the translation is refused.
    if (array.registers == 0)
        op.Refuse();
    return ArrayElement{array, index.offset, index};
}

// The components may be split: some lie in registers and the rest in scratch memory, and each part
// is read in its own way.
void ReadElement(ScalarOperation& op, const ArrayElement& element, uint32_t into, uint8_t components)
{
    if (IsBehindArray(element)) {
        // Reading behind the array gives zeros in all wanted components, without any access to
        // memory.
        LoadShared(op, into, components, IROpcode::ScalarMove,
                   [](uint32_t) { return IRValue::Immediate(0u); });
        return;
    }
    ReadFromRegisters(op, element, into, components & element.array.registerComponents);
    const auto inMemory = static_cast<uint8_t>(components & ~element.array.registerComponents);
    if (inMemory == 0)
        return;
    // Loads scratch 2 anew. What ReadFromRegisters may have left there is in bytes and has another
    // element size, so it cannot serve for memory.
    const uint32_t places = LoadPlaces(op, element, RegistersPerElement(op));
    op.ForEachRegister(inMemory, [&](uint32_t component, uint32_t half) {
        // Notes how many indexed writes were made before this read, which places the read among
        // the writes to the array.
        op.One(IROpcode::ScratchScatteredRead, half)
            .Set(&CIRTransfer::access, {.writesBefore = WritesTo(op, element)})
            .Dst(op.RegisterOf(into, component, half))
            .Src(op.context.ArrayHeader())
            .Src(op.RegisterOf(places, 0, half))
            .Src(FirstRegister(op, element, component, half));
    });
}

// Components that the array does not list are dropped, as is a whole element behind the array.
void WriteElement(ScalarOperation& op, const ArrayElement& element, uint32_t from, uint8_t components)
{
    const auto kept = static_cast<uint8_t>(components & element.array.components); // that the program reads
    if (IsBehindArray(element))
        return;
    const auto inRegisters = static_cast<uint8_t>(kept & element.array.registerComponents);
    const auto inMemory = static_cast<uint8_t>(kept & ~inRegisters);
    // Memory is written after registers, and its place is computed only then. If x lies in
    // registers and y in memory, writing x could change the very value that selects the element,
    // and y would go elsewhere. Keeping the index first gives both the same element.
    if (inRegisters && inMemory && element.index.IsChosenByElement()) // maybe of the same array
        op.KeepIndex(element.index);
    WriteToRegisters(op, element, from, inRegisters);
    if (inMemory == 0)
        return;
    const uint32_t places = LoadPlaces(op, element, RegistersPerElement(op));
    op.ForEachRegister(inMemory, [&](uint32_t component, uint32_t half) {
        op.One(IROpcode::ScratchScatteredWrite, half)
            .Src(op.context.ArrayHeader())
            .Src(op.RegisterOf(places, 0, half))
            .Src(op.RegisterOf(from, component, half))
            .Src(FirstRegister(op, element, component, half));
    });
    // Counts the whole element once, however many messages it took, and only after them. Writes
    // that touch registers alone returned earlier and do not count.
    ++WritesTo(op, element);
}

// --- Arrays at byte addresses: every component has one of its own.

namespace {

// Source 0, which has been fetched, from bytes of the array to dwords of scratch memory.
uint32_t LoadDwordPlaces(ScalarOperation& op, const SIndexedArray& array)
{
    // Here scratch 0 holds a place for each component, since each has an address of its own, while
    // the channel's number is the same for all and fills only X of scratch 2.
    const uint32_t place = op.Scratch(0), lane = op.Scratch(2);
    // The dwords that one component takes over all channels. With one half and one register per
    // value that is 8.
    const uint32_t dwords = RegistersPerElement(op) / kChannelCount * kRegisterDwords;
    const auto step = [&](IROpcode opcode, const IRValue& a, uint32_t b) {
        op.Op(opcode).Dst(place).Src(a).Src(IRValue::Immediate(b));
    };
    // The address may carry a modifier that a shift cannot take, so SourceFor applies it first if
    // need be.
    step(IROpcode::Vec4ShiftRight, op.SourceFor(IROpcode::Vec4ShiftRight, 0), 2);
    // Limits the dword to the last component of the last element: for 4 elements that is 15. The
    // comparison is unsigned, so huge addresses end there too.
    step(IROpcode::Vec4MinimumU32, place, kChannelCount * array.registers - 1);
    // Byte 20 is dword 5. At 8 dwords per component it starts at 40, and channel 3 finds its own
    // at 43.
    step(IROpcode::Vec4ShiftLeft, place, static_cast<uint32_t>(std::countr_zero(dwords)));
    op.WithComponents(SShaderWriteMask::X, [&] { op.Op(IROpcode::ChannelIndex).Dst(lane); });
    // Reads X for every component, because only X of the lane was loaded.
    op.Op(IROpcode::Vec4AddS32).Dst(place).Src(place).Src(IRValue(lane).Channel(0));
    return place;
}

// Reads one dword for each written component. The place already includes the component, so the
// immediate adds just the array's offset and that of the half.
void ReadDwords(ScalarOperation& op, const SIndexedArray& array, uint32_t places, uint32_t into)
{
    op.ForEachRegister(op.il.GetDestinationRegister(0).writeMask, [&](uint32_t component, uint32_t half) {
        op.One(IROpcode::ScratchScatteredRead, half)
            .Set(&CIRTransfer::access, {.writesBefore = op.stage.counters.indexedTemporaryWrites})
            .Dst(op.RegisterOf(into, component, half))
            .Src(op.context.ArrayHeader())
            .Src(op.RegisterOf(places, component, half))
            .Src(IRValue::Immediate(array.scratchOffset + op.RegisterOf(0, 0, half)));
    });
}

// A byte address runs through all components in memory. An array that keeps some of them in
// registers has gaps there, so it is refused, as is one without elements.
SIndexedArray FindArray(ScalarOperation& op, uint32_t number)
{
    const SIndexedArray array = op.context.arrays.Get(number);
    if (array.registers == 0 || array.registerComponents != 0)
        op.Refuse();
    return array;
}

} // namespace

// Source 0 is the address and source 1 names the array, so only source 0 is fetched.
void TranslateAddressedLoad(ScalarOperation& op)
{
    const SIndexedArray array = FindArray(op, op.il.GetSourceRegister(1).number);
    op.Fetch(1);
    const uint32_t value = op.SourceTemporary(0);
    ReadDwords(op, array, LoadDwordPlaces(op, array), value);
    // The value goes through the result temporary because Store takes it from there.
    op.Compute(IROpcode::Vec4Move).Src(value);
    op.Store();
}

// The destination names the array, source 0 is the address and source 1 the value. The write goes
// straight to memory, without Store.
void TranslateAddressedStore(ScalarOperation& op)
{
    const SShaderDestinationRegisterToken& destination = op.il.GetDestinationRegister(0);
    const SIndexedArray array = FindArray(op, destination.number);
    op.Fetch(2);
    const uint32_t places = LoadDwordPlaces(op, array);
    // Saturation limits a floating-point value, so the move needs that type then. Otherwise no
    // type is set.
    op.Compute(IROpcode::Vec4Move, destination.saturate ? IRDataType::F32 : IRDataType::None)
        .Src(op.Source(1));
    uint32_t value = op.ResultTemporary();
    if (op.il.GetHeader().hasPredicate) { // the message knows none, so it writes the old value again
        value = op.SourceTemporary(0);
        // The old value must come from the same places and before the move. Channels that pass
        // then replace it, and the others write back what they have just read.
        ReadDwords(op, array, places, value);
        op.MoveIfPassed({value, destination.WriteMask()}).Src(op.ResultTemporary());
    }
    op.ForEachRegister(destination.writeMask, [&](uint32_t component, uint32_t half) {
        op.One(IROpcode::ScratchScatteredWrite, half)
            .Src(op.context.ArrayHeader())
            .Src(op.RegisterOf(places, component, half))
            .Src(op.RegisterOf(value, component, half))
            .Src(IRValue::Immediate(array.scratchOffset + op.RegisterOf(0, 0, half)));
    });
    // Raised after the write, so that later reads note a higher number than those before it.
    ++op.stage.counters.indexedTemporaryWrites;
}

// --- Inputs

namespace {

// Inputs without an array stay where they are: a table says in which register each lies.
bool HasInputTable(const ScalarOperation& op)
{
    // The table holds for inputs that already lie in registers. If there is an array of them, if
    // the stage fetches them or if they are ordered by vertex, ReadElement does the work instead.
    return op.context.indexedInputs.registers == 0 && !op.stage.FetchesInputs() &&
           op.stage.GetVertexPitch() == 0;
}

// With a pitch, inputs are numbered through all vertices, and the remainder is the register within
// one: at pitch 4, input 9 is register 1 of vertex 2. As the vertex itself may be chosen, every
// declared register counts then.
bool IsReachedByIndex(const IStageServices& stage, uint32_t input)
{
    const uint32_t pitch = stage.GetVertexPitch();
    return pitch ? stage.IsInputDeclared(input % pitch) : stage.IsInputIndexed(input);
}

// Callers must use the register that is returned. It is the given one only if the stage had to
// fetch the input; otherwise the input stays where it lies.
uint32_t ReadFixedInput(ScalarOperation& op, uint32_t input, uint32_t into)
{
    if (!op.stage.FetchesInputs())
        return op.context.inputs(input, 0, 0, 0);
    op.stage.FetchInput(op, input, into);
    return into;
}

// Describes the table of addresses. Only indexed inputs have a source, but the table has room for
// the numbers between them too, so that an input's number leads directly to its entry.
struct InputTable
{
    uint32_t inputs = 0;
    uint32_t last = 0;
    uint32_t registers = 0; // of the table, with two bytes for each input up to the last one

    explicit InputTable(const IStageServices& stage)
    {
        for (uint32_t i = 0; i <= stage.GetMaxInputRegister(); ++i)
            if (stage.IsInputIndexed(i)) {
                ++inputs;
                last = i;
            }
        // A register of 32 bytes holds 16 entries of two bytes: if the last input is 15, one
        // register is enough, and 16 needs a second.
        registers = last / 16 + 1;
    }
};

} // namespace

// Each channel looks up the address of its input in a table and reads its own dword there. Only
// inputs that lie in registers go this way.
void ReadIndexedInput(ScalarOperation& op, const RegisterIndex& index, uint32_t into, uint8_t components)
{
    if (!HasInputTable(op))
        return ReadElement(op, {op.context.indexedInputs, index.Fixed(), index}, into, components);

    const InputTable inputs(op.stage);
    // Without an indexed input the table would have no entry to point to.
    if (inputs.inputs == 0)
        return op.Refuse();
    // The number of sources must be the number that addInputs adds below.
    const SIRArguments arguments = {.sources = inputs.inputs, .arrayRegisters = inputs.registers};
    const uint32_t place = op.Scratch(3), lane = op.Scratch(2);
    op.WithComponents(SShaderWriteMask::X, [&] {
        const IRValue number = ReadIndex(op, index);
        op.Op(IROpcode::Vec4AddS32).Dst(place).Src(number).Src(IRValue::Immediate(index.Fixed()));
        // An input behind the last one is the last one, which also keeps the lookup within the
        // table.
        op.Op(IROpcode::Vec4MinimumU32).Dst(place).Src(place).Src(IRValue::Immediate(inputs.last));
        // From an entry to its byte, at two bytes each: input 5 is at byte 10. Below, the
        // channel's number becomes bytes at four each, so channel 3 reads at byte 12 of its input.
        op.Op(IROpcode::Vec4ShiftLeft).Dst(place).Src(place).Src(IRValue::Immediate(1u));
        op.Op(IROpcode::ChannelIndex).Dst(lane);
        op.Op(IROpcode::Vec4ShiftLeft).Dst(lane).Src(lane).Src(IRValue::Immediate(2u));
    });
    op.ForEachRegister(components, [&](uint32_t component, uint32_t half) {
        // Both instructions get the inputs in the same rising order, with the gaps left out.
        const auto addInputs = [&](CIRStep& step) {
            for (uint32_t i = 0; i <= inputs.last; ++i)
                if (op.stage.IsInputIndexed(i))
                    step.Src(op.context.inputs(i, component, half, 0));
        };
        // Every component and half lies in other registers and so needs a table of its own. It is
        // built without a mask, so that it is complete whichever channels run.
        const uint32_t table = op.context.translated.Take(inputs.registers);
        CIRStep build = op.One(IROpcode::AddressTableBuild, half, arguments);
        build.NoMask().Dst(table);
        addInputs(build);
        // The read names the inputs again, as it reaches them by address and nothing else in it
        // would show that it uses them.
        CIRStep read = op.One(IROpcode::AddressTableRead, half, arguments);
        read.Dst(op.RegisterOf(into, component, half)).Src(place).Src(table).Src(lane);
        addInputs(read);
    });
}

// Tries the cheapest way first: a fixed input is read directly, a chosen one is left to the stage
// if that can fetch it, and otherwise it comes from the array of inputs.
uint32_t ReadVertexInput(ScalarOperation& op, uint32_t source, uint8_t components)
{
    const SShaderSourceRegisterToken& token = op.il.GetSourceRegister(source);
    const RegisterIndex index = RegisterIndex::OfSource(op.il, source);
    const uint32_t pitch = op.stage.GetVertexPitch();
    const uint32_t vertex = NamedVertex(op, source);
    // Inputs are numbered vertex by vertex: at pitch 4, register 1 of vertex 2 is input 9.
    const uint32_t input = vertex * pitch + index.Fixed();
    uint32_t into = op.FetchedSource(source);
    if (!index.addressing && !token.hasAccess) {
        // A number behind the known inputs has no register to read.
        if (input >= op.context.inputs.Count())
            op.Refuse();
        return ReadFixedInput(op, input, into);
    }
    // Most hull programs read those of their own control point, which never change.
    if (op.setup.sharesReads && !op.ir.noMask && !index.addressing &&
        op.il.GetSourceAccessRegister(source).kind == ILRegister::OutputControlPointID) {
        // The top bit keeps these keys apart from those of constant buffers, as both share one
        // list of known reads.
        constexpr uint64_t kInputs = uint64_t{1} << 63; // constants have the other keys
        const uint64_t key = kInputs | input;
        const uint32_t place = op.ir.block.length;
        if (const std::optional<uint32_t> known = op.translator.knownReads.Find(key, place))
            return *known;
        // The temporary of a source is used again by later instructions, so a value that others
        // may share needs one of its own.
        into = op.NewValue();
        op.KeepResult();             // which may be the input itself
        components = kAllComponents; // the next reader may want others
        op.ir.Check(op.translator.knownReads.Note(key, place, into));
    }
    // Scratch 1 holds the run-time part of the register's number and scratch 2 that of the vertex.
    // LoadElementPlaces writes scratch 2 and 3, so what goes to ReadElement must be in scratch 1.
    const uint32_t number = op.Scratch(1), named = op.Scratch(2);
    const auto load = [&](uint32_t value, const IRValue& reg) {
        op.Op(IROpcode::Vec4Move).Dst({value, kAllComponents, IRDataType::S32}).Src(reg);
    };
    op.WithComponents(SShaderWriteMask::X, [&] {
        // Starts from zero if only the vertex is chosen, because the sum below reads the number in
        // any case.
        load(number, index.addressing ? ReadIndex(op, index) : IRValue::Immediate(0u));
        if (token.hasAccess)
            load(named,
                 ReadIndex(op, {0, 0, &op.il.GetSourceAccessRegister(source),
                                static_cast<uint32_t>(op.il.GetSourceAccessRegisterOffset(source)), false}));
    });
    SVertexInput chosen = {vertex, index.Fixed(), {}, {}};
    if (token.hasAccess)
        chosen.vertexIndex = named;
    if (index.addressing)
        chosen.inputIndex = number;
    // If the stage fetches the input itself, it is in place already and the array is not needed.
    if (op.stage.FetchChosenInput(op, chosen, into))
        return into;
    op.WithComponents(SShaderWriteMask::X, [&] {
        if (!token.hasAccess)
            return;
        // The fixed part is not included here: ReadElement adds it as the element's number. The
        // target serves just as a stopover, since it is overwritten by the read.
        op.Op(IROpcode::Vec4MultiplyAddS32).Dst(into).Src(named).Src(IRValue::Immediate(pitch)).Src(number);
        load(number, into);
    });
    ReadElement(op, {op.context.indexedInputs, input, {}, false, IRValue(number)}, into, components);
    return into;
}

// --- Around the program

void StoreIndexedInputs(ScalarOperation& op)
{
    // Fills the array with the inputs that an index can reach; the others get no copy. The
    // temporary of source 0 is where a stage that fetches its inputs puts them.
    for (uint32_t i = 0; i < op.context.indexedInputs.registers; ++i)
        if (IsReachedByIndex(op.stage, i))
            WriteElement(op, {op.context.indexedInputs, i, {}}, ReadFixedInput(op, i, op.FetchedSource(0)),
                         kAllComponents);
}

void StoreIndexedOutputs(ScalarOperation& op)
{
    // Copies the indexed outputs from their registers to the array, where FindElement sends every
    // access to them.
    for (uint32_t i = 0; i < op.context.indexedOutputs.registers; ++i)
        if (op.stage.IsOutputIndexed(i))
            WriteElement(op, {op.context.indexedOutputs, i, {}, true}, op.context.outputs(i, 0, 0, 0),
                         kAllComponents);
}

void LoadIndexedOutputs(ScalarOperation& op)
{
    // The way back: until this runs, the registers of indexed outputs lack what the program has
    // written to the array.
    for (uint32_t i = 0; i < op.context.indexedOutputs.registers; ++i)
        if (op.stage.IsOutputIndexed(i))
            ReadElement(op, {op.context.indexedOutputs, i, {}, true}, op.context.outputs(i, 0, 0, 0),
                        kAllComponents);
}

} // namespace OXA
