/*
 * Codes a whole program: version and stage, the tables of declarations, the stage's properties and
 * then the instructions. One sequence of calls serves both directions, with a writer taking values
 * from the program and a reader declaring them in it as they arrive. Version and stage come early
 * because later steps depend on them. The format holds less than a program can, so a writer checks
 * for the rest and fails instead of dropping it. A failure stays in the stream; the loops stop on
 * it, and the caller learns of it there.
 */
#include "frontend/glcl/streams/program_coding.h"

#include "frontend/glcl/streams/instruction_coding.h"
#include "il/builder_tables.h"
#include "support/arrays.h"
#include "support/status.h"

namespace OXA {
namespace {

constexpr uint32_t kUsages = 58;

// What the tables of inputs and outputs keep of a register or a channel beside its usage.
enum Keeps : uint32_t
{
    Index = 1, // of the usage
    Interpolation = 2,
    Indexed = 4,
    Invariant = 8,
    LastUsage = 16, // which compiles take for the whole register
};

template <class Stream>
class ProgramCoder
{
public:
    ProgramCoder(Stream& stream, s_shader& program) : bits_(stream), program_(program) {}

    void Run()
    {
        // Tested before anything is coded, so a program that is refused here puts no bits in the
        // stream.
        if (!kReads && HasMore())
            return bits_.Fail();
        bits_.CodeBelow(program_.version, 6);
        bits_.CodeBelow(program_.stage, 6);
        CodeTables();
        for (OXA_FLOAT_DENORM_MODE& mode : program_.denormModes)
            bits_.CodeBelow(mode, 3);
        CodeStage();
        bits_.CodeFlag(program_.needsPrecise);
        CodeInstructions();
    }

private:
    static constexpr bool kReads = Stream::kReads;

    // Than the stream can hold.
    bool HasMore() const
    {
        // What belongs to one stage is only looked at when the program is of that stage.
        const SPixelShaderIfcProperties& pixel = program_.pixel;
        return program_.isIncomplete || program_.immediateConstants ||
               program_.earlyDepthStencilTestMode != OXA_EARLY_DEPTH_STENCIL_TEST_MODE{} ||
               (program_.stage == SHADER_TYPE::Hull &&
                program_.hull.partitioning != TESSELLATOR_PARTITIONING_TYPE{}) ||
               (program_.stage == SHADER_TYPE::Pixel &&
                (pixel.multiRate || pixel.isShadingPhase || pixel.shadingPhaseCount != 0 ||
                 pixel.shadingRate != OXA_SHADING_RATE{}));
    }

    void CodeTables()
    {
        // The flags choose which fields are in the stream, so they are part of the format: a
        // change to them shifts everything after the first register. Fields left out keep what a
        // new record has in a reader.
        CodeChannels(program_.inputs, Interpolation | Indexed | Index);
        CodeMasks(program_.outputs, Index | Indexed | Invariant | LastUsage);
        CodeChannels(program_.patchConstantInputs, Indexed | Index);
        CodeChannels(program_.outputControlPointInputs, Indexed | Index);
        CodeMasks(program_.patchConstants, 0);
        CodeFlags(program_.temporaries);
        CodeFlags(program_.pixelToSampleRegisters);
        CodeSizes(program_.indexedTemporaryArrays);
        CodeRecords(program_.resources, [this](SShaderIfcResourceRecord& resource) { CodeType(resource); });
        CodeRecords(program_.views, [this](SShaderIfcResourceRecord& view) {
            CodeType(view);
            bits_.CodeBelow(view.surfaceFormat, 197);
            bits_.CodeBelow(view.accessMode, 4);
            bits_.CodeFlag(view.coherent);
        });
        CodeRecords(program_.samplers,
                    [this](SShaderIfcSamplerRecord& sampler) { bits_.CodeBelow(sampler.type, 11); });
        // The stage has been coded by now, so a reader knows as well as a writer whether this
        // table is there.
        if (program_.stage == SHADER_TYPE::Compute)
            CodeRecords(program_.sharedMemory, [this](SShaderIfcSharedMemoryRecord& memory) {
                bits_.CodeNumber(memory.byteCount);
                bits_.CodeNumber(memory.alignment);
            });
        CodeFlags(program_.constantRegisters);
        CodeFlags(program_.constantBuffers);
        CodeChannels(program_.inputSignature, Index);
        CodeMasks(program_.outputSignature, LastUsage);
        CodeChannels(program_.domainPatchConstantSignature, Index);
        CodeMasks(program_.hullPatchConstantSignature, 0);
        CodeFlags(program_.functionBodies);
        CodeLists(program_.functionTables, [this](uint32_t number, SShaderIfcFunctionTable table) {
            // A reader's table is only a placeholder here. The words land in list_ and must be
            // declared at once, since the next list clears it; a writer has nothing to declare.
            CodeList(table.bodies, table.bodyCount);
            return !kReads ||
                   DeclareFunctionTableEntry(program_.functionTables, number, list_.Size(), list_.Data());
        });
        CodeLists(program_.interfaces, [this](uint32_t number, SShaderIfcInterface interface) {
            bits_.CodeNumber(interface.arraySize);
            bits_.CodeNumber(interface.methodCount);
            CodeList(interface.tables, interface.tableCount);
            return !kReads || DeclareInterfaceEntry(program_.interfaces, number, interface.arraySize,
                                                    interface.methodCount, list_.Size(), list_.Data());
        });
    }

    // --- Tables. Each begins with the number of registers up to the last one.

    template <class Entry>
    uint32_t CodeCount(const SShaderIfcRegisterTable<Entry>& table)
    {
        // Counts up to the highest register, gaps included: with registers 0 and 3 declared it is
        // 4, and without entries 0. The limit below also bounds the loops of a reader whose stream
        // is broken.
        const uint32_t count = bits_.Number(table.entries ? table.highest + 1 : 0);
        if (count <= CShaderFiniteDecl::kMostRegisters)
            return count;
        bits_.Fail();
        return 0;
    }

    template <class Record, class CodeFields>
    void CodeRecords(SShaderIfcRegisterTable<Record*>& table, const CodeFields& codeFields)
    {
        const uint32_t count = CodeCount(table);
        for (uint32_t number = 0; number < count && bits_.IsGood(); ++number) {
            Record* record = EntryAt(table, number);
            // One flag for each number marks the gaps. Registers 0 and 3 give 1, 0, 0, 1, with the
            // fields of a record right after its set flag.
            if (!bits_.Flag(record != nullptr))
                continue;
            if constexpr (kReads) {
                record = FindOrAddRecord(table, number);
                // The table's count of entries is kept up here, for records that a reader adds.
                ++table.count;
            }
            // Only a reader can get here with null, when no record could be added; a writer's flag
            // was set because it has one.
            if (!record)
                return bits_.Fail();
            codeFields(*record);
        }
    }

    void CodeType(SShaderIfcResourceRecord& resource)
    {
        bits_.CodeBelow(resource.type, 11);
        bits_.CodeBelow(resource.returnType, 8);
    }

    void CodeChannels(CShaderInOutDeclIfc& table, uint32_t keeps)
    {
        CodeRecords(table, [this, keeps](SShaderIfcChannelRecord& record) {
            for (SShaderIfcChannel& channel : record.channels) {
                bits_.CodeFlag(channel.declared);
                // An undeclared channel is this one bit. It has no place for the indexed mark, so
                // a writer that finds one set must fail.
                if (!channel.declared) {
                    if (!kReads && channel.indexed)
                        bits_.Fail();
                    continue;
                }
                if (keeps & Interpolation)
                    bits_.CodeBelow(channel.interpolationMode, 9);
                if (keeps & Indexed)
                    bits_.CodeFlag(channel.indexed);
                bits_.CodeBelow(channel.usage, kUsages);
                bits_.CodeNumber(channel.usageIndex);
            }
        });
    }

    // All channels of a register have one usage. A register of a patch with several factors has no place
    // here.
    void CodeMasks(CShaderInOutDeclIfc& table, uint32_t keeps)
    {
        CodeRecords(table, [this, keeps](SShaderIfcChannelRecord& record) {
            uint32_t mask = 0;
            SShaderIfcChannel all = {};
            for (uint32_t c = 0; c < kChannelCount; ++c)
                if (record.channels[c].declared) {
                    const SShaderIfcChannel& channel = record.channels[c];
                    // Only one usage is stored for the register, so channels that disagree fail
                    // the writer. With LastUsage they may differ, and the usage of the highest
                    // declared channel is the one kept.
                    if (!(keeps & LastUsage) && mask != 0 &&
                        (channel.usage != all.usage || channel.usageIndex != all.usageIndex))
                        bits_.Fail();
                    all = channel;
                    mask |= 1u << c;
                }
            // Channels 0 and 2 give mask 5. A reader arrives here with 0 and gets the real mask
            // from the stream, then spreads the one usage over the channels in it.
            mask = bits_.Below(mask, 16);
            bits_.CodeBelow(all.usage, kUsages);
            if (keeps & Index)
                bits_.CodeNumber(all.usageIndex);
            if constexpr (kReads)
                for (uint32_t c = 0; c < kChannelCount; ++c)
                    if (mask >> c & 1) {
                        record.channels[c].declared = true;
                        record.channels[c].usage = all.usage;
                        record.channels[c].usageIndex = all.usageIndex;
                    }
            // The mark of channel 0 stands for the register, whether or not that channel is
            // declared, and a reader puts it back there. The same goes for invariant.
            if (keeps & Indexed)
                bits_.CodeFlag(record.channels[0].indexed);
            if (keeps & Invariant)
                bits_.CodeFlag(record.channels[0].invariant);
        });
    }

    // Runs of registers that are declared, or aren't.
    void CodeFlags(SShaderIfcRegisterTable<bool>& table)
    {
        // Registers 0, 1 and 4 give a count of 5 and three runs: set for 2, clear for 2, set for
        // 1. A writer finds the end of each run in the table, while a reader takes it from the
        // stream.
        const uint32_t count = CodeCount(table);
        for (uint32_t number = 0; number < count && bits_.IsGood();) {
            const bool isDeclared = EntryAt(table, number);
            uint32_t length = 1;
            while (!kReads && number + length < count && table.entries[number + length] == isDeclared)
                ++length;
            const bool value = bits_.Flag(isDeclared);
            // A run has at least one register, so one less than its length is stored, and even a 0
            // moves the loop on.
            length = bits_.Number(length - 1);
            // Here length is one less than the run, so equality is already one register too far.
            // Testing before the addition below keeps end from wrapping.
            if (length >= count - number)
                return bits_.Fail();
            for (const uint32_t end = number + length + 1; number < end; ++number)
                if (kReads && value && !DeclareValue(table, number, true))
                    return bits_.Fail();
        }
    }

    void CodeSizes(SShaderIfcRegisterTable<uint16_t>& table)
    {
        const uint32_t count = CodeCount(table);
        for (uint32_t number = 0; number < count && bits_.IsGood(); ++number) {
            const uint32_t size = bits_.Number(EntryAt(table, number));
            // The stream can hold 32 bits, so the size is tested before the cast would cut it to
            // 16.
            if (size > UINT16_MAX || (kReads && !DeclareValue(table, number, static_cast<uint16_t>(size))))
                return bits_.Fail();
        }
    }

    // They are numbered without gaps.
    template <class Entry, class CodeEntry>
    void CodeLists(SShaderIfcRegisterTable<Entry>& table, const CodeEntry& codeEntry)
    {
        // Entries have no flag that could mark a gap. Tables 0 and 2 alone, a count of 2 with a
        // highest number of 2, therefore fail the writer.
        if (!kReads && table.entries && table.count != table.highest + 1)
            return bits_.Fail();
        const uint32_t count = CodeCount(table);
        for (uint32_t number = 0; number < count && bits_.IsGood(); ++number)
            if (!codeEntry(number, EntryAt(table, number)))
                return bits_.Fail();
    }

    void CodeList(const uint32_t* words, uint32_t count)
    {
        // list_ is shared by all lists, so what the last one left must go first. In a writer it
        // stays empty.
        list_.Clear();
        count = bits_.Number(count);
        for (uint32_t i = 0; i < count && bits_.IsGood(); ++i) {
            // A reader has no words to look at, so it must not index them. Its list grows only by
            // words that were asked for, not by the count.
            const uint32_t word = bits_.Number(kReads ? 0 : words[i]);
            if (kReads && !Ok(list_.PushBack(word)))
                bits_.Fail();
        }
    }

    // --- The stage

    void CodeStage()
    {
        switch (program_.stage) {
        case SHADER_TYPE::Vertex:
            // Nothing is stored for this stage; the needsPrecise flag follows directly.
            return;
        case SHADER_TYPE::Geometry: {
            SGeometryShaderIfcProperties& geometry = program_.geometry;
            bits_.CodeNumber(geometry.maxOutputVertexCount);
            bits_.CodeNumber(geometry.invocationCount);
            bits_.CodeBelow(geometry.outputTopology, 54);
            bits_.CodeBelow(geometry.inputPrimitive, 39);
            bits_.CodeFlag(geometry.usesPrimitiveID);
            return bits_.CodeFlag(geometry.usesInvocationID);
        }
        case SHADER_TYPE::Pixel: {
            SPixelShaderIfcProperties& pixel = program_.pixel;
            bits_.CodeFlag(pixel.positionIsPixelCenter);
            bits_.CodeFlag(pixel.yPositionInverted);
            bits_.CodeBelow(pixel.clearShaderType, 3);
            return bits_.CodeFlag(pixel.writesStencil);
        }
        case SHADER_TYPE::Hull: {
            SHullShaderIfcProperties& hull = program_.hull;
            bits_.CodeNumber(hull.inputControlPointCount);
            bits_.CodeNumber(hull.outputControlPointCount);
            bits_.CodeFlag(hull.usesPrimitiveID);
            return bits_.CodeFlag(hull.usesOutputControlPointID);
        }
        case SHADER_TYPE::Domain: {
            SDomainShaderIfcProperties& domain = program_.domain;
            bits_.CodeNumber(domain.inputControlPointCount);
            bits_.CodeBelow(domain.domain, 3);
            bits_.CodeBelow(domain.domainMask, 16);
            bits_.CodeBelow(domain.partitioning, 4);
            bits_.CodeBelow(domain.outputPrimitive, 4);
            return bits_.CodeFlag(domain.usesPrimitiveID);
        }
        case SHADER_TYPE::Compute:
            for (uint32_t& size : program_.compute.threadGroupSize)
                bits_.CodeNumber(size);
            return;
        }
    }

    // --- Instructions

    void CodeInstructions()
    {
        // A reader keeps this only as the loop's limit; its instructions get into the program
        // through AppendInstructionToStream.
        const uint32_t count = bits_.Number(program_.instructionCount);
        uint32_t at = 0; // in the program's own stream
        for (uint32_t i = 0; i < count && bits_.IsGood(); ++i) {
            CShaderInstruction il;
            if constexpr (!kReads) {
                // Passing what is left of the stream as the size keeps the last instruction from
                // being read past the end. The length found moves the offset to the next one.
                if (!Ok(il.ReadFromStream(program_.stream + at, program_.streamBytes - at, program_.version)))
                    return bits_.Fail();
                at += il.GetLength();
            }
            // Uses the same stream object, so an instruction begins at the very next bit, without
            // padding.
            CodeInstruction(bits_.stream, il);
            // Compile has to succeed before the instruction is appended, and neither is tried once
            // the stream has failed, as il may then be half filled.
            if (kReads && bits_.IsGood() &&
                (!Ok(il.Compile(program_.version)) || !AppendInstructionToStream(&program_, &il)))
                bits_.Fail();
        }
    }

    CBitFields<Stream> bits_;
    s_shader& program_;
    Array<uint32_t> list_;
};

} // namespace

// Doesn't finish the stream. The caller must call Finish, which writes a writer's last partial
// byte and tells whether everything went well.
template <class Stream>
void CodeProgram(Stream& stream, s_shader& program)
{
    ProgramCoder(stream, program).Run();
}
template void CodeProgram(CBitStreamWriter&, s_shader&);
template void CodeProgram(CBitStreamReader&, s_shader&);

} // namespace OXA
