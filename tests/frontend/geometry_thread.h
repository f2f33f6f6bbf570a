// A thread of a compiled geometry shader, run as the record says. It works on one or two objects, from FamC
// on on eight: primitives, or instances for one primitive. What it emits is read back from the data of its
// stage.
#pragma once

#include "frontend/record_checks.h"
#include "output_geometry.h"
#include "shared/vertices.h"

#include <gmock/gmock.h>

namespace OXA::TestTools {

// One vertex as ReadVertices cuts it out of the stage data. With runsFirstProgram the two leading
// header rows are absent, so header then holds the rows for distances or nothing.
struct EmittedVertex
{
    std::vector<Vec4> header; // two rows, or four with distances to planes
    std::vector<Vec4> outputs;
    uint32_t mark = 0; // 1 behind the last of a strip, or the stream
};
using Emitted = std::vector<EmittedVertex>; // by one object

// Callers set the public fields and then call Run, which writes the payload register by register
// through next_: header, primitive ids, handles, constants, then inputs. Inputs that the kernel
// pulls go into the stage data under handles instead of into registers. After the thread has run,
// ReadVertices turns the rows under each object's output handle into its vertices.
class GeometryThread
{
public:
    // A thread may have fewer objects than it could. What it brings for the others is noise.
    GeometryThread(RenderCoreFamily family, const SCompilerOutputGeometryShader_FamA& record,
                   uint32_t vertices, uint32_t mostObjects = kMostVertices)
        : record(record), isScalar(record.dispatchCode == kEightObjects),
          objects(std::min(CountObjects(), mostObjects)),
          lanes_(objects < CountObjects() ? LanesOf(objects, isScalar) : 0xFF), family_(family),
          vertices_(vertices)
    {
    }

    // Held by reference, so the record must outlive the thread. The order of declaration matters
    // from here on: isScalar reads record, objects reads both, and lanes_ reads objects.
    const SCompilerOutputGeometryShader_FamA& record;
    // Follows the dispatch code and not the family, so a FamC record with another code takes the
    // paths for one or two objects.
    const bool isScalar;
    const uint32_t objects;

    std::vector<Vec4> constants; // behind the values of the hardware
    std::map<unsigned, Texture> textures;
    std::optional<PipelinePlaces> pipeline;
    uint32_t topology = 0; // of the primitives
    bool runsFirstProgram = false;
    std::optional<uint32_t> headerRows; // in front of inputs that are fetched; else the record tells
    // What the stage before has left, the header first. Others have what Input says.
    std::function<std::vector<Vec4>(uint32_t vertex, uint32_t object)> vertexOf;
    // The start value of the counter in Run. It also decides whether this thread counts as the
    // last one, which has to release the inputs.
    uint32_t finishedThreads = 0;         // that work on other instances of the program
    std::map<unsigned, Surface> surfaces; // by their place in the binding table

    // Instances have the primitive in common.
    Vec4 Input(uint32_t reg, uint32_t vertex, uint32_t object) const
    {
        // Register 2 of vertex 1 for object 3 starts at 20 + 100 + 3000, giving 3121 to 3124. If
        // the objects share the primitive, the same input gives 121 to 124 for each of them.
        const float first = static_cast<float>(10 * reg + 100 * vertex + 1000 * (IsShared() ? 0 : object));
        return {first + 1, first + 2, first + 3, first + 4};
    }
    static uint32_t PrimitiveId(uint32_t object) { return 5 + object; }

    std::span<const uint8_t> Code() const
    {
        // From FamC on there is one block of code, and runsFirstProgram has no say in which code
        // runs.
        if (IsLater())
            return {static_cast<const uint8_t*>(Later().code), Later().codeBytes};
        return runsFirstProgram ? std::span(static_cast<const uint8_t*>(record.kernel), record.prefixBytes)
                                : std::span(static_cast<const uint8_t*>(record.mainKernel), record.mainBytes);
    }

    std::vector<Emitted> Run()
    {
        SharedUnits units;
        units.textures = textures;
        units.pipeline = pipeline;
        units.samplerStates = kSamplerStates;
        units.surfaces = surfaces;
        NativeThread thread(Code(), static_cast<Family>(family_), units.Target(), lanes_);
        FillRegisters(thread);
        if (record.isSingleBlock)
            ForbidBranches(thread);
        constexpr uint32_t kScratch = 0x15400;
        units.PutScratch(kScratch, record.scratchBytes);
        constexpr uint32_t kCounter = 3; // of finished threads
        // The counter's number lies above the topology, so topology must stay below 256. Topology
        // 4 gives 0x03040077, and the same value is half of the key under which the counter is
        // stored.
        const uint32_t primitive = kCounter << 24 | topology << 16 | 0x77;
        units.counters[{primitive, kCounter}] = finishedThreads;
        thread.SetRegister(
            0, StageHeader(HandleOf(0), IsMissing(1) ? Noise() : HandleOf(1), primitive, kScratch));
        // Register 0 holds the stage header. Starting again at 1 here lets a second Run lay out
        // its payload from the beginning.
        next_ = 1;
        if (isScalar)
            FillScalarHeader(thread, units);
        else if (record.bringsPrimitiveId)
            thread.SetRegister(next_++, std::array<uint32_t, 8>{PrimitiveIdOf(0), Noise(), Noise(), Noise(),
                                                                IsMissing(1) ? Noise() : PrimitiveIdOf(1),
                                                                Noise(), Noise(), Noise()});
        if (record.pullsInputs && !isScalar)
            FillVec4Handles(thread, units);
        // The kernel expects its constants at the register that the record names, so everything
        // that the hardware brings must have been filled in before this check.
        EXPECT_EQ(next_, record.payloadStart);
        FillConstants(thread);
        if (!record.pullsInputs)
            FillInputs(thread);
        thread.Run();
        // Handed back so that the caller can read what the kernel wrote, or pass it on to the next
        // run.
        surfaces = units.surfaces;
        EXPECT_THAT(thread.notes, testing::IsEmpty());
        // Noise stands in for the handles of missing objects, so data under it means that the
        // kernel wrote for an object it does not have. The masked form covers the handles whose
        // upper five bits are dropped.
        EXPECT_FALSE(units.stageData.contains(Noise()) || units.stageData.contains(Noise() & 0x7FFFFFF));
        ExpectBindingsOf(record, units, family_);
        EXPECT_TRUE(!units.messages.empty() && units.messages.back().endOfThread);
        if (record.pullsInputs && !IsLater())
            ExpectReleasedInputs(units, units.counters[{primitive, kCounter}]);
        std::vector<Emitted> emitted(objects);
        for (uint32_t object = 0; object < objects; ++object) {
            const uint32_t handle = HandleOf(object);
            // Without eight objects the data is stored under the low 27 bits, so the instance
            // number that HandleOf puts above them has to go.
            const std::vector<StageRow>& rows = units.stageData[isScalar ? handle : handle & 0x7FFFFFF];
            // Two objects have their numbers of vertices in the header of the last message.
            const uint32_t count = !isScalar ? units.messages.back().Dword(0, 2) >> 16 * object & 0xFFFF
                                   : Later().isCounted ? Later().emittedVertices
                                                       : rows.at(0)[0];
            emitted[object] = ReadVertices(rows, count);
        }
        return emitted;
    }
    bool IsLater() const { return family_ >= RenderCoreFamily::FamC; }
    // Valid only if the record really is one of FamC or later, so callers ask IsLater or isScalar
    // first.
    const SCompilerOutputGeometryShader_FamC& Later() const
    {
        return static_cast<const SCompilerOutputGeometryShader_FamC&>(record);
    }

private:
    enum DispatchCode
    {
        kOneObject = 0,
        kTwoInstances = 1,
        kEightObjects = 3,
    };
    // Runs while the members are being initialized, so it may use only record and isScalar. The
    // code for two instances still means one object if the program has a single instance.
    uint32_t CountObjects() const
    {
        if (isScalar)
            return 8;
        return record.dispatchCode == kOneObject ||
                       (record.dispatchCode == kTwoInstances && record.instances == 1)
                   ? 1
                   : 2;
    }
    // An object owns one lane of eight, or else four lanes in a row. With lanes 0x0F, object 1 is
    // missing in the second case because bit 4 is clear.
    bool IsMissing(uint32_t object) const { return !(lanes_ >> (isScalar ? object : 4 * object) & 1); }
    bool IsShared() const { return isScalar ? record.instances > 1 : record.dispatchCode == kTwoInstances; }
    // True also for a lone object: nothing else needs the other half of the register, so two
    // inputs, or eight handles, fit into one.
    bool HasPairs() const { return IsShared() || (!isScalar && record.dispatchCode == kOneObject); }
    // Instances carry their number from bit 27 up: object 1 has 0x08000101 if the primitive is
    // shared, and 0x101 otherwise.
    uint32_t HandleOf(uint32_t object) const { return (IsShared() ? object << 27 : 0) | (0x100 + object); }
    uint32_t PrimitiveIdOf(uint32_t object) const { return PrimitiveId(IsShared() ? 0 : object); }

    // Writes one register of eight dwords and moves next_ on, so the order of the calls is the
    // layout of the payload.
    template <class ValueOf>
    void Fill(NativeThread& thread, ValueOf valueOf)
    {
        std::array<uint32_t, 8> values;
        for (uint32_t i = 0; i < 8; ++i)
            values[i] = valueOf(i);
        thread.SetRegister(next_++, values);
    }

    template <class ValueOf>
    void FillObjects(NativeThread& thread, ValueOf valueOf)
    {
        Fill(thread, [&](uint32_t object) { return IsMissing(object) ? Noise() : valueOf(object); });
    }

    void FillScalarHeader(NativeThread& thread, SharedUnits& units)
    {
        const SCompilerOutputGeometryShader_FamC& scalar = Later();
        FillObjects(thread, [&](uint32_t object) { return HandleOf(object); });
        if (record.bringsPrimitiveId)
            FillObjects(thread, [&](uint32_t object) { return PrimitiveIdOf(object); });
        for (uint32_t vertex = 0; record.pullsInputs && vertex < scalar.vertices; ++vertex) {
            // For a shared primitive i counts vertices, so one register names consecutive ones.
            // Otherwise i is the object, and vertex 2 of object 3 has 0x1000 + 302.
            const auto handle = [&](uint32_t i) {
                return 0x1000 + (IsShared() ? vertex + i : vertex + 100 * i);
            };
            for (uint32_t i = 0; i < (IsShared() ? 1 : objects); ++i)
                units.stageData[handle(i)] = VertexData(vertex, i);
            // The lanes of a shared primitive's register stand for vertices. That is why it uses
            // Fill: FillObjects would put noise over vertices whenever an instance is missing.
            if (!IsShared())
                FillObjects(thread, handle);
            else if (vertex % kMostVertices == 0)
                Fill(thread, handle);
        }
    }

    static uint32_t InputHandle(uint32_t vertex, uint32_t object) { return 0x1000 + vertex + 100 * object; }
    // Each object of its own has four handles in its half of a register; others have eight there.
    void FillVec4Handles(NativeThread& thread, SharedUnits& units)
    {
        const uint32_t perRegister = HasPairs() ? 8 : 4;
        for (uint32_t first = 0; first < vertices_; first += perRegister)
            Fill(thread, [&](uint32_t dword) {
                // With four handles per object, dword 5 of the first register is vertex 1 of
                // object 1. With eight, object stays 0.
                const uint32_t vertex = first + dword % perRegister, object = dword / perRegister;
                const uint32_t handle =
                    !HasPairs() && IsMissing(object) ? Noise() : InputHandle(vertex, object);
                // Handles past the last vertex still fill the register but get no data, since the
                // primitive has no such vertex.
                if (vertex < vertices_ && handle != Noise())
                    units.stageData[handle] = VertexData(vertex, object);
                return handle;
            });
    }
    // The last thread gives each of them back.
    void ExpectReleasedInputs(const SharedUnits& units, uint32_t counted) const
    {
        // Collects the handles from messages with bit 15 set: two if bit 14 is set too, else one.
        // A handle whose four lanes are all off does not count.
        std::vector<uint32_t> released, handles;
        for (const Message& message : units.messages)
            if (constexpr unsigned kStageData = 6; message.target == kStageData && message.Field(15, 15))
                for (uint32_t object = 0; object < (message.Field(14, 14) ? 2u : 1u); ++object)
                    if (message.lanes >> 4 * object & 15)
                        released.push_back(message.Dword(0, object));
        // Instances are divided by what a thread could take, rounded up: five instances at two per
        // thread make three threads. Without a common primitive, one thread does all the work on
        // its inputs.
        const uint32_t most = CountObjects(), // of which this thread may have fewer
            threads = HasPairs() ? (record.instances + most - 1) / most : 1;
        const bool isLast = finishedThreads + 1 == threads;
        // A shared primitive is released once, not once per instance. If this is not the last
        // thread, the list stays empty and any release fails the check below.
        for (uint32_t object = 0; object < (HasPairs() ? 1 : objects) && isLast; ++object)
            for (uint32_t vertex = 0; vertex < vertices_; ++vertex)
                handles.push_back(InputHandle(vertex, object));
        EXPECT_THAT(released, testing::UnorderedElementsAreArray(handles));
        // With three threads the counter goes from 0 to 1, from 1 to 2, and from 2 back to 0. A
        // single thread must leave it alone.
        EXPECT_EQ(counted, threads == 1 ? finishedThreads : isLast ? 0 : finishedThreads + 1);
    }

    void FillConstants(NativeThread& thread)
    {
        // A register takes two rows, so three constants become four. Without the padding the last
        // SetFloats would read past the end of the vector.
        constants.resize((constants.size() + 1) / 2 * 2, NoiseRow());
        for (size_t i = 0; i < constants.size(); i += 2)
            thread.SetFloats(next_++, {constants[i].data(), 8});
    }

    // Where all objects have one primitive, two inputs lie in a register. Two others have one each there, and
    // eight one component.
    void FillInputs(NativeThread& thread)
    {
        for (uint32_t vertex = 0; vertex < vertices_; ++vertex) {
            std::vector<uint32_t> regs = DeclaredInputs();
            // Pads to the length that is read, in pairs of rows: inputs 0, 2 and 5 with length 2
            // become 0, 2, 5, 99. No declared input can be 99, as they end at 31.
            regs.resize(2 * record.inputReadLength, 99);
            for (size_t i = 0; i < regs.size(); i += HasPairs() ? 2 : 1) {
                const auto input = [&](size_t place, uint32_t object) {
                    return vertexOf ? RowBehindHeader(vertexOf(vertex, object), place)
                                    : Input(regs[place], vertex, object);
                };
                // The halves of the register are two neighbouring inputs of one primitive, or the
                // same input of two objects. The even size of regs keeps i + 1 in range.
                Vec4 pair[2] = {input(i, 0), HasPairs() ? input(i + 1, 0) : input(i, 1)};
                if (!HasPairs() && IsMissing(1))
                    pair[1] = NoiseRow();
                if (HasPairs() || !isScalar)
                    thread.SetFloats(next_++, {pair[0].data(), 8});
                // Eight separate primitives take four registers per input, one for each component,
                // with a lane for each object.
                for (uint32_t c = 0; c < 4 && isScalar && !IsShared(); ++c)
                    FillObjects(thread, [&](uint32_t object) {
                        return std::bit_cast<uint32_t>(input(i, object)[c]);
                    });
            }
        }
    }
    // Ascending order sets the place of each input, without gaps for undeclared ones. FillInputs
    // and VertexData both rely on it, so pushed and pulled inputs are packed alike.
    std::vector<uint32_t> DeclaredInputs() const
    {
        std::vector<uint32_t> regs;
        for (uint32_t reg = 0; reg < 32; ++reg)
            if (record.common.declaredInputs >> reg & 1)
                regs.push_back(reg);
        return regs;
    }
    Vec4 RowBehindHeader(const std::vector<Vec4>& rows, size_t place) const
    {
        // With a read offset of 1, place 3 is row 5. Rows that the stage before did not leave read
        // as noise.
        const size_t row = headerRows.value_or(2 * record.inputReadOffset) + place;
        return row < rows.size() ? rows[row] : NoiseRow();
    }
    std::vector<StageRow> VertexData(uint32_t vertex, uint32_t object) const
    {
        if (vertexOf) {
            std::vector<StageRow> given;
            for (const Vec4& row : vertexOf(vertex, object))
                given.push_back(std::bit_cast<StageRow>(row));
            return given;
        }
        // The header is noise, so a kernel that reads its inputs too early in the data gets values
        // that no input has.
        std::vector<StageRow> rows(headerRows.value_or(2 * record.inputReadOffset),
                                   {Noise(), Noise(), Noise(), Noise()});
        for (const uint32_t reg : DeclaredInputs())
            rows.push_back(std::bit_cast<StageRow>(Input(reg, vertex, object)));
        return rows;
    }

    Emitted ReadVertices(const std::vector<StageRow>& rows, uint32_t count) const
    {
        // Where the record does not tell the number of vertices, the first two rows are set aside
        // for it, and Run takes the count from there. The marks follow.
        const uint32_t firstMark = IsLater() && !Later().isCounted ? 2 : 0,
                       bits = record.marksStreams ? 2 : 1;
        const uint32_t rowsOfVertex = IsLater()          ? Later().fullVertexRows
                                      : runsFirstProgram ? record.prefixVertexRows
                                                         : record.vertexRows;
        const uint32_t headerRowsOfVertex =
            (runsFirstProgram ? 0 : 2) + (record.clipDistances || record.cullDistances ? 2 : 0);
        // By which the next stages find the outputs.
        EXPECT_EQ(2 * (IsLater() ? Later().headerSize + Later().dataSize : record.entrySize),
                  IsLater() ? rowsOfVertex : record.vertexRows);
        EXPECT_TRUE(!IsLater() || 2 * Later().headerSize == headerRowsOfVertex) << Later().headerSize;
        EXPECT_LE(headerRowsOfVertex + record.outputCount, rowsOfVertex);
        Emitted vertices(count);
        for (uint32_t i = 0; i < count; ++i) {
            // A row holds 128 bits of marks. With two bits each, vertex 70 starts at bit 140: the
            // second row of marks, dword 0, bit 12.
            const uint32_t bit = i * bits, row = firstMark + bit / 128;
            if (record.markBlocks != 0)
                vertices[i].mark = rows.at(row)[bit / 32 % 4] >> bit % 32 & ((1 << bits) - 1);
            // Computed anew for each vertex, so unused rows behind the outputs are skipped. With
            // firstMark 2, one block of marks and four rows per vertex, vertex 3 starts at row 16.
            size_t at = firstMark + 2 * record.markBlocks + i * rowsOfVertex;
            for (uint32_t k = 0; k < headerRowsOfVertex; ++k)
                vertices[i].header.push_back(std::bit_cast<Vec4>(rows.at(at++)));
            for (uint32_t k = 0; k < record.outputCount; ++k)
                vertices[i].outputs.push_back(std::bit_cast<Vec4>(rows.at(at++)));
        }
        // The record gives the size in units of four rows, and nothing may have been written
        // beyond it.
        EXPECT_LE(rows.size(), 4 * record.outputSize);
        return vertices;
    }

    // One bit per lane, all eight set unless the thread has fewer objects than it could.
    const uint32_t lanes_;
    const RenderCoreFamily family_;
    const uint32_t vertices_; // of a primitive
    uint32_t next_ = 0;       // register of the payload
};

} // namespace OXA::TestTools
