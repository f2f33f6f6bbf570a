// Translated programs find in memory what they or the client put there.
#include "il_instruction.h"
#include "shared/fake_stage.h"
#include "translate/vec4_execution.h"

#include <cstring>

namespace OXA::TestTools {
namespace {

using enum RenderCoreFamily;

// kArray numbers both the temporary array and the constant buffer, so Element serves either. The
// index is in component y of temporary kIndex.
constexpr uint32_t kArray = 2, kIndex = 1, kFrom = 3, kTo = 4;
constexpr uint32_t kElement = 3; // that is added to the index
// In registers of 32 bytes: the array fills registers 16 to 25 of the scratch memory, bytes 512 to
// 831.
constexpr uint32_t kFirstElement = 16, kElements = 10;

// A machine with scratch memory, one array and one constant buffer. The order of the bases
// matters: the stage must be constructed before Vec4Execution, whose constructor receives it.
class Vec4Memory : private FakeStage, private IResourceBindings, public Vec4Execution
{
public:
    explicit Vec4Memory(RenderCoreFamily family) : Vec4Execution(family, 8, this)
    {
        EXPECT_TRUE(
            Ok(on.context->arrays.SetAt(kArray, {.registers = kElements, .scratchOffset = kFirstElement})));
        machine.units.PutScratch(kScratch, 4096);
        auto& header =
            machine.registers.general[machine.emitter.MapRegisterIndex(on.context->threadHeader())];
        header[2] = 0;
        // The same number under which the memory was put above, so the program's scratch accesses
        // find it.
        header[5] = kScratch;
        auto& constants = machine.units.surfaces[kBinding].bytes;
        constants.resize(1024);
        // 7 is odd, so 256 bytes in a row all differ, and i / 256 shifts the next 256: byte 0 is
        // 0, byte 256 is 1. A read from a wrong place thus gives wrong values.
        for (size_t i = 0; i < constants.size(); ++i)
            constants[i] = static_cast<uint8_t>(i * 7 + i / 256);
        machine.emitter.stage.resources = this;
        // Vertex 0 gets 2 and vertex 1 gets 5. With kElement added they reach elements 5 and 8,
        // both inside the array and different, so mixing up the vertices would show.
        for (uint32_t vertex = 0; vertex < vertices; ++vertex)
            Temporary(machine.registers, kIndex, vertex, 1) = 2 + 3 * vertex;
    }
    uint32_t Constant(uint32_t vec4, uint32_t component) const
    {
        return machine.units.surfaces.at(kBinding).Dword(4 * vec4 + component);
    }

private:
    static constexpr uint32_t kBinding = 7, kScratch = 0x5400;
    std::optional<ResourceBinding> Find(ILRegister kind, uint32_t number, uint32_t) const override
    {
        EXPECT_EQ(kind, ILRegister::ConstantBuffer);
        // Any other number has no binding, so just the one buffer can be found.
        return number == kArray ? std::optional(ResourceBinding{kBinding}) : std::nullopt;
    }
};

template <class Body>
void ForEachWay(Body body)
{
    for (RenderCoreFamily family : {FamA, FamB, FamC, FamD})
        for (bool isIndexed : {false, true}) {
            SCOPED_TRACE(testing::Message() << "family " << int(family) << ", indexed " << isIndexed);
            // New for each combination, so nothing written in one way can make the next one pass.
            Vec4Memory run(family);
            body(run, isIndexed);
        }
}

// Besides returning the token, this writes the offset and the index into source 0 of il. The
// caller must set the token as source 0 of the same instruction, or the two don't belong together.
SShaderSourceRegisterToken Element(CShaderInstruction& il, ILRegister kind, bool isIndexed)
{
    SShaderSourceRegisterToken source(kind, kArray);
    source.hasIndirectOffset = true;
    source.hasIndirect = isIndexed;
    il.SetSourceIndirectOffset(0, kElement);
    if (isIndexed)
        il.SetSourceIndirectRegister(0, {ILRegister::Temporary, kIndex, SShaderSwizzle::YYYY});
    return source;
}

TEST(Vec4Memory, KeepsElementsOfArrays)
{
    ForEachWay([](Vec4Memory& run, bool isIndexed) {
        CShaderInstruction write;
        write.SetHeader(ILOpcode::Move);
        SShaderDestinationRegisterToken target(ILRegister::Temporary, kArray);
        target.hasIndirectOffset = true;
        target.hasIndirect = isIndexed;
        write.SetDestinationIndirectOffset(0, kElement);
        if (isIndexed)
            write.SetDestinationIndirectRegister(0, {ILRegister::Temporary, kIndex, SShaderSwizzle::YYYY});
        write.SetDestinationRegister(0, target);
        write.SetSourceRegister(0, {ILRegister::Temporary, kFrom});
        run.Run(write);

        CShaderInstruction read;
        read.SetHeader(ILOpcode::Move);
        read.SetDestinationRegister(0, {ILRegister::Temporary, kTo});
        read.SetSourceRegister(0, Element(read, ILRegister::Temporary, isIndexed));
        // Both runs start from machine.registers, but the memory stays. The value can get from
        // kFrom to kTo only through the array element.
        const Registers after = run.Run(read);
        for (uint32_t vertex = 0; vertex < run.vertices; ++vertex)
            for (uint32_t c = 0; c < 4; ++c)
                EXPECT_EQ(run.Temporary(after, kTo, vertex, c),
                          run.Temporary(run.machine.registers, kFrom, vertex, c));
    });
}

// Behind an array lie others, and the memory of other threads.
TEST(Vec4Memory, KeepsWritesInTheirArray)
{
    for (RenderCoreFamily family : {FamA, FamB, FamC, FamD})
        for (const uint32_t index : {10u, 90u, ~0u - kElement}) {
            Vec4Memory run(family);
            for (uint32_t vertex = 0; vertex < run.vertices; ++vertex)
                run.Temporary(run.machine.registers, kIndex, vertex, 1) = index;
            CShaderInstruction write;
            write.SetHeader(ILOpcode::Move);
            SShaderDestinationRegisterToken target(ILRegister::Temporary, kArray);
            target.hasIndirectOffset = target.hasIndirect = true;
            write.SetDestinationIndirectOffset(0, kElement);
            write.SetDestinationIndirectRegister(0, {ILRegister::Temporary, kIndex, SShaderSwizzle::YYYY});
            write.SetDestinationRegister(0, target);
            write.SetSourceRegister(0, {ILRegister::Temporary, kFrom});
            // A copy, as the run changes the memory in place.
            const std::vector<uint8_t> before = run.machine.units.memory.begin()->second;
            run.Run(write);
            const std::vector<uint8_t>& memory = run.machine.units.memory.begin()->second;
            // Only the last element, register 25 or bytes 800 to 831, may change. That bytes there
            // do change is not required. The whole memory is compared, so a stray write in front
            // of the array is noticed too.
            for (size_t i = 0; i < memory.size(); ++i)
                EXPECT_TRUE(memory[i] == before[i] || i / 32 == kFirstElement + kElements - 1) << i;
        }
}

TEST(Vec4Memory, HoldsConstants)
{
    ForEachWay([](Vec4Memory& run, bool isIndexed) {
        CShaderInstruction read;
        read.SetHeader(ILOpcode::Move);
        read.SetDestinationRegister(0, {ILRegister::Temporary, kTo});
        read.SetSourceRegister(0, Element(read, ILRegister::ConstantBuffer, isIndexed));
        const Registers after = run.Run(read);
        // Without an index both vertices read vector 3. With it vertex 0 reads 3 + 2 = 5 and
        // vertex 1 reads 3 + 5 = 8.
        for (uint32_t vertex = 0; vertex < run.vertices; ++vertex)
            for (uint32_t c = 0; c < 4; ++c)
                EXPECT_EQ(run.Temporary(after, kTo, vertex, c),
                          run.Constant(kElement + (isIndexed ? 2 + 3 * vertex : 0), c));
    });
}

} // namespace
} // namespace OXA::TestTools
