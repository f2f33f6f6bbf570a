// Programs whose subroutines call each other through interfaces.
#include "frontend/random_interfaces.h"
#include "frontend/vertex_client.h"
#include "shared/random_programs.h"

namespace OXA::TestTools {
namespace {

// Doubling before each addition makes the result depend on the order of the statements, not just
// on which ones ran: 5 with 3 and then 1 added gives 27, the other way round 25.
std::string TextOf(const RandomInterfaces::Code& code)
{
    std::string text;
    for (const RandomInterfaces::Statement& s : code) {
        if (!s.called) {
            text += "ShiftLeft r0.x = r0.x, 1\nAddInt r0.x = r0.x, " + std::to_string(s.added) + "\n";
            continue;
        }
        // The parity is taken anew before each such call, as functions use the same r0 and r1 and
        // earlier ones may have changed both.
        text += s.isForOdd ? "And r1.x = r0.x, 1\nIf.NonZero r1.x\n" : "";
        text += "InterfaceCall " + std::to_string(s.element) + ", " + std::to_string(s.method) + " #" +
                std::to_string(s.called->first) + "\n";
        text += s.isForOdd ? "EndIf\n" : "";
    }
    return text;
}

void Write(const RandomInterfaces& made, VertexClient& client)
{
    CVertexShaderIfc& program = *client.program;
    program.DeclareInput(0, SHADER_USAGE::Position, SHADER_MASK::XYZW);
    program.DeclareOutput(0, SHADER_USAGE::Position, 0, SHADER_MASK::XYZW);
    for (const uint32_t temporary : {0, 1})
        program.DeclareTemporaryRegister(temporary);
    std::string functions;
    for (const auto& [number, code] : made.functions) {
        program.DeclareFunctionBody(number);
        functions +=
            "InterfaceBodyLabel #" + std::to_string(number) + "\n" + TextOf(code) + "InterfaceBodyReturn\n";
    }
    for (uint32_t i = 0; i < made.tables.size(); ++i)
        program.DeclareFunctionTable(i, static_cast<uint32_t>(made.tables[i].size()), made.tables[i].data());
    for (const RandomInterfaces::Interface& interface : made.interfaces)
        program.DeclareInterface(interface.first, interface.count, interface.methods,
                                 static_cast<uint32_t>(interface.tables.size()), interface.tables.data());
    // Functions stand behind the main program's Return, so it can't run into them. Only the low 16
    // bits go out, as a float holds integers exactly up to 2^24 and the results grow with each
    // doubling.
    client.Write("FloatToInt r0 = v0\n" + TextOf(made.main) +
                 "And r0.x = r0.x, 65535\nIntToFloat r0.x = r0.x\nMove o0 = r0.x\nReturn\n" + functions);
}

TEST(OpenGLRandom, InterfacesLeadToWhatTheApplicationChose)
{
    constexpr uint32_t kCallBuffer = 16 + 15; // in the binding table
    // One odd and one even number, so that the two vertices can part at conditional calls.
    constexpr uint32_t kNumbers[] = {5, 8};
    ExpectNoFaultsOnFamilies(100, [&](uint32_t seed, RenderCoreFamily family, OPTIMIZER_LEVEL level) {
        const RandomInterfaces made(seed);
        VertexClient client(family);
        Write(made, client);
        // The lambda's return type is deduced, so each return has to be a std::string; an empty
        // one means no fault.
        if (!client.Compile(nullptr, level))
            return std::string("refused");
        // 16384 words, or 4096 rows of four, that UpdateSubroutinesCallBuffer fills for the bound
        // tables. It needs the offsets that Compile has put into the output, so it can't come
        // earlier.
        std::vector<uint32_t> chosen(1 << 14);
        UpdateSubroutinesCallBuffer(client.output->core->common.functionOffsets, chosen.data(),
                                    static_cast<uint32_t>(made.bound.size()), made.bound.data());
        client.surfaces[kCallBuffer] = Surface::Buffer(chosen);
        client.buffers[15].resize(chosen.size() / 4); // in case that the payload brings some of it
        std::memcpy(client.buffers[15].data(), chosen.data(), chosen.size() * sizeof(uint32_t));
        for (uint32_t i = 0; i < std::size(kNumbers); ++i)
            client.inputs[0][i] = {static_cast<float>(kNumbers[i])};
        const Vertices vertices = client.Run();
        for (uint32_t i = 0; i < std::size(kNumbers); ++i)
            if (const auto expected = static_cast<float>(made.ResultFor(kNumbers[i]) & 0xFFFF);
                vertices.registers[i].at(1)[0] != expected)
                return "vertex " + std::to_string(i) + " has " +
                       std::to_string(vertices.registers[i].at(1)[0]) + ", not " + std::to_string(expected);
        return std::string();
    });
}

} // namespace
} // namespace OXA::TestTools
