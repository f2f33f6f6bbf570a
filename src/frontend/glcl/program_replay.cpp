/*
 * Rebuilds a program that the driver recorded as a shader object that the compiler can work on.
 * The tables of the recording are declared first: inputs and outputs, registers, resources, and
 * the functions that can be called through interfaces. Then the recorded stream is decoded
 * instruction by instruction, and interface calls are changed to read their target from a constant
 * buffer. That change looks up the declared interfaces, so the order of declarations before
 * instructions matters. Errors are gathered in one status, which stops the decoding.
 */
#include "frontend/glcl/program_replay.h"

#include "il/builder_tables.h"
#include "il/declarations_functions.h"
#include "il/declarations_indexed_temp.h"
#include "shader/shader.h"
#include "shader/vertex_inputs.h"

#include <bit>
#include <iterator>

namespace OXA {
namespace {

// The buffer through which calls find the functions that the client chose.
constexpr uint32_t kCallBuffer = 15;

// Lives for a single replay. It holds references to the recording and the shader, so both have to
// outlive it, and Run is meant to be called once on a new shader.
class ProgramReplay
{
public:
    ProgramReplay(const s_shader& program, CShader& shader)
        : from_(program), shader_(shader), to_(*shader.program)
    {
    }

    ErrorCode Run()
    {
        // An incomplete recording is turned away before anything has been declared in the shader.
        if (from_.isIncomplete)
            return ErrorCode::Failure;
        DeclareInputsAndOutputs();
        DeclareRegisters();
        DeclareResources();
        DeclareFunctions();
        // A mode that the program didn't declare must not overwrite what the shader starts with.
        for (uint32_t i = 0; i < std::size(from_.denormModes); ++i)
            if (from_.denormModes[i] != OXA_FLOAT_DENORM_MODE::Undeclared)
                to_.denormModes[i] = from_.denormModes[i];
        shader_.needsPrecise = from_.needsPrecise;
        // Only the value of the hash is needed, and it orders no other memory, so a relaxed load
        // is enough.
        shader_.hashCode = HashCodeOf(from_).load(std::memory_order_relaxed);
        // Comes last because interface calls look up slots that DeclareFunctions has set. If a
        // declaration has failed, the loop inside doesn't start.
        AddInstructions();
        return status_;
    }

private:
    // Visits the entries that convert to true, so null, false and a size of 0 all mean that a
    // register isn't declared.
    template <class Entry, class Declare>
    static void ForEach(const SShaderIfcRegisterTable<Entry>& table, const Declare& declare)
    {
        for (uint32_t reg = 0; reg < table.capacity; ++reg)
            if (const Entry& entry = table.entries[reg])
                declare(reg, entry);
    }
    template <class Record, class Declare>
    static void ForEachRecord(const SShaderIfcRegisterTable<Record*>& table, const Declare& declare)
    {
        ForEach(table, [&](uint32_t reg, const Record* record) { declare(reg, *record); });
    }
    // Channels that are declared together have usage and index of the last one: all of a register, or those
    // of each usage.
    template <class Declare>
    static void ForEachInOut(const CShaderInOutDeclIfc& table, bool isByUsage, const Declare& declare)
    {
        ForEachRecord(table, [&](uint32_t reg, const SShaderIfcChannelRecord& record) {
            // Each group is declared once, at its lowest channel. Say x and y share a usage and z
            // has another: channel 0 gives mask 3 and declares it with the record of y, channel 1
            // gives mask 3 again and is skipped, channel 2 gives mask 4 and declares z. An empty
            // mask has 32 trailing zeros, which matches no channel.
            for (uint32_t first = 0; first < kChannelCount; ++first) {
                const uint32_t mask = ChannelsWith(record, first, isByUsage);
                if (static_cast<uint32_t>(std::countr_zero(mask)) == first)
                    declare(reg, static_cast<SHADER_MASK>(mask), record.channels[std::bit_width(mask) - 1],
                            record.channels[0]);
            }
        });
    }
    // Without isByUsage the mask holds all declared channels and doesn't depend on the channel
    // asked for. With it, only declared channels that share that channel's usage are in the mask.
    static uint32_t ChannelsWith(const SShaderIfcChannelRecord& record, uint32_t channel, bool isByUsage)
    {
        uint32_t mask = 0;
        for (uint32_t i = 0; i < kChannelCount; ++i)
            if (record.channels[i].declared &&
                (!isByUsage || record.channels[i].usage == record.channels[channel].usage))
                mask |= 1u << i;
        return mask;
    }

    // Values of the hardware, as a vertex ID, may lie behind others of their register. Outputs have one usage
    // in each, as stored shaders keep no more, and so have inputs where all of them are another stage's
    // outputs.
    void DeclareInputsAndOutputs()
    {
        SShaderILState& current = shader_.Current();
        const bool readsVertices = ReadsVertices(from_.stage);
        // Inputs are split by usage except where the stage reads vertices; there, one declaration
        // covers the register.
        ForEachInOut(from_.inputs, !readsVertices,
                     [&](uint32_t reg, SHADER_MASK mask, const SShaderIfcChannel& last,
                         const SShaderIfcChannel& first) {
                         shader_.DeclareInput(reg, last.usage, mask, last.usageIndex);
                         // The mark for indexing is read from channel 0, whichever channels are
                         // declared. The range covers just this register, so an indexed array is
                         // declared one register at a time.
                         if (first.indexed)
                             current.DeclareIndexedInputs(reg, reg);
                     });
        ForEachInOut(from_.outputs, false,
                     [&](uint32_t reg, SHADER_MASK mask, const SShaderIfcChannel& last,
                         const SShaderIfcChannel& first) {
                         shader_.DeclareOutput(reg, last.usage, mask, last.usageIndex);
                         if (first.invariant)
                             current.SetOutputInvariant(reg);
                         if (first.indexed)
                             current.DeclareIndexedOutputs(reg, reg);
                     });
        // The signatures go to the extra declarations and stay apart from the inputs and outputs
        // that the program itself declares.
        ForEachInOut(from_.inputSignature, !readsVertices,
                     [&](uint32_t reg, SHADER_MASK mask, const SShaderIfcChannel& last, const auto&) {
                         current.DeclareExtraInput(reg, last.usage, mask);
                     });
        ForEachInOut(from_.outputSignature, false,
                     [&](uint32_t reg, SHADER_MASK mask, const SShaderIfcChannel& last, const auto&) {
                         current.DeclareExtraOutput(reg, last.usage, mask);
                     });
    }

    void DeclareRegisters()
    {
        SShaderILState& current = shader_.Current();
        ForEach(from_.temporaries, [&](uint32_t reg, bool) { current.temporaries->Declare(reg); });
        // The entry is the size of the array, so an array of size 0 counts as not declared.
        ForEach(from_.indexedTemporaryArrays, [&](uint32_t reg, uint16_t size) {
            current.indexedTemporaries->Declare(reg);
            current.indexedTemporaries->SetArraySize(reg, size);
        });
        ForEach(from_.constantRegisters, [&](uint32_t reg, bool) { to_.constantRegisters->Declare(reg); });
        ForEach(from_.constantBuffers, [&](uint32_t reg, bool) { to_.DeclareConstantBuffer(reg); });
        // A null pointer means that the program has no immediate constants. A failure here is kept
        // in the status while the other declarations go on.
        if (from_.immediateConstants)
            Merge(status_, to_.DeclareImmediateConstants(shader_.bindings, from_.immediateConstantCount,
                                                         from_.immediateConstants));
    }

    void DeclareResources()
    {
        ForEachRecord(from_.resources, [&](uint32_t reg, const SShaderIfcResourceRecord& record) {
            to_.DeclareResource(reg, {record.type, record.returnType});
        });
        ForEachRecord(from_.views, [&](uint32_t reg, const SShaderIfcResourceRecord& record) {
            // Clients declare some buffers without a format like textures.
            SResourceProperties properties = SResourceProperties::Raw();
            // A view stays raw only if it has the raw type and its return type has no texels. In
            // other cases it takes the type, format and access mode of the record.
            if (record.type != properties.type || HasTexels(record.returnType)) {
                properties = {record.type, record.returnType};
                properties.format = record.surfaceFormat;
                properties.accessMode = record.accessMode;
            }
            // Set outside the branch, because raw views can be coherent as well.
            properties.coherent = record.coherent;
            to_.DeclareUAV(reg, properties);
        });
        ForEachRecord(from_.samplers, [&](uint32_t reg, const SShaderIfcSamplerRecord& record) {
            to_.DeclareSampler(reg, record.type);
        });
    }

    void DeclareFunctions()
    {
        // A program without functions leaves the call buffer undeclared, so it doesn't occupy a
        // constant buffer for nothing.
        if (from_.functionBodies.count == 0 && from_.functionTables.count == 0 && from_.interfaces.count == 0)
            return;
        to_.DeclareConstantBuffer(kCallBuffer);
        ForEach(from_.functionBodies, [&](uint32_t body, bool) { to_.functionBodies->Declare(body); });
        // These entries are structures, so a table counts as declared if it has bodies, and
        // ForEach can't be used.
        for (uint32_t i = 0; i < from_.functionTables.capacity; ++i) {
            const SShaderIfcFunctionTable& table = from_.functionTables.entries[i];
            if (table.bodies)
                Check(to_.DeclareFunctionTable(i, table.bodyCount, table.bodies));
        }
        // An array takes the registers behind its first one, too.
        for (uint32_t i = 0; i < from_.interfaces.capacity;) {
            const SShaderIfcInterface& interface = from_.interfaces.entries[i];
            if (interface.tables)
                Check(to_.DeclareInterface(i, interface.arraySize, interface.methodCount,
                                           interface.tableCount, interface.tables));
            // Ends the walk when an array would reach beyond the table. Comparing with the rest of
            // the capacity avoids a sum that could overflow.
            if (interface.arraySize > from_.interfaces.capacity - i)
                break;
            // With an array of 3 at register 2, the next interface is looked for at 5. An empty
            // entry has to move on by at least one, or the loop would stand still.
            i += std::max(interface.arraySize, 1u);
        }
    }
    // Merges a refused declaration into the status without leaving the loop that called it.
    void Check(bool isDeclared) { Merge(status_, AcceptIf(isDeclared)); }

    void AddInstructions()
    {
        for (uint32_t position = 0; position < from_.streamBytes && Ok(status_);) {
            CShaderInstruction* instruction = nullptr;
            status_ = shader_.Current().mainProgram->AddNewInstruction(instruction);
            if (!instruction)
                return;
            // The reader is told how many bytes are left, so that it knows where the stream ends.
            // Its length then gives the start of the next instruction.
            status_ = instruction->ReadFromStream(from_.stream + position, from_.streamBytes - position,
                                                  from_.version);
            position += instruction->GetLength();
            if (Ok(status_))
                status_ = Finish(*instruction);
        }
    }

    ErrorCode Finish(CShaderInstruction& instruction)
    {
        // Precision is recorded for the program as a whole, so it is passed on to every
        // instruction here.
        if (from_.needsPrecise)
            instruction.GetHeader().precise = true;
        // An index that the stream brought along is kept; only instructions without one get the
        // current index of the main program.
        if (instruction.GetILInstructionIndex() == CShaderInstruction::kNoILInstructionIndex)
            instruction.SetILInstructionIndex(shader_.Current().mainProgram->GetCurrentILInstructionIndex());
        return instruction.GetHeader().opcode == ILOpcode::InterfaceCall ? ReadCallBuffer(instruction)
                                                                         : ErrorCode::Success;
    }

    // The first source says which interface of an array is called. The call gets the place in the buffer
    // instead where the client's choice for it lies.
    ErrorCode ReadCallBuffer(CShaderInstruction& call)
    {
        // The label and the immediate value in source 1 name the call, and the interfaces declared
        // earlier give its slot. A call that matches none of them is refused.
        const std::optional<uint32_t> slot =
            to_.FindInterfaceSlot(call.GetLabel(), call.GetSourceImmediateValue(1, 0));
        if (!slot)
            return Refused();
        uint32_t offset = *slot;
        const SShaderSourceRegisterToken element = call.GetSourceRegister(0);
        SShaderSourceRegisterToken place(ILRegister::ConstantBuffer, kCallBuffer);
        place.hasIndirectOffset = true;
        if (element.kind == ILRegister::Immediate) {
            // A constant element is added to the slot straight away: slot 4 and element 2 read
            // offset 6, with no indirect register.
            offset += call.GetSourceImmediateValue(0, 0);
        } else {
            // An element known only at run time becomes the indirect register of the source, and
            // the slot stays as the constant part. The element's own offset is read here because
            // the offset set below replaces it.
            place.hasIndirect = true;
            call.SetSourceIndirectRegister(0, element);
            call.SetSourceIndirectRegisterOffset(0, call.GetSourceIndirectOffset(0));
        }
        call.SetSourceIndirectOffset(0, static_cast<int32_t>(offset));
        // Source 0 is overwritten only now; the element was copied beforehand, as the branches
        // above still need it.
        call.SetSourceRegister(0, place);
        // The operands are no longer those that were read from the stream, so the instruction is
        // compiled again for the program's version.
        return call.Compile(from_.version);
    }

    const s_shader& from_;
    CShader& shader_;
    SShaderILState& to_;
    // Shared by the declaring methods and the decoding loop; Run returns it at the end.
    ErrorCode status_ = ErrorCode::Success;
};

} // namespace

ErrorCode ReplayProgram(const s_shader& program, CShader& shader)
{
    return ProgramReplay(program, shader).Run();
}

} // namespace OXA
