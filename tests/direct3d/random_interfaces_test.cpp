// Programs whose interfaces call each other in all sorts of ways.
#include "frontend/direct3d_client.h"
#include "frontend/interface_methods.h"
#include "frontend/random_interfaces.h"
#include "shared/random_programs.h"

namespace OXA::TestTools {
namespace {

using enum OperandType;

// Compute programs whose methods call one another through interfaces are checked against the
// results that RandomInterfaces predicts. One Write turns statements into instructions on a
// running number in x of temporary 0, with which called methods go on, since temporaries are
// shared; the other puts the declarations, the main program and the function bodies around them.
// The test compiles this, binds the methods, runs a thread group and compares the number that each
// lane has stored.
void Write(BytecodeProgram& program, const RandomInterfaces::Code& code)
{
    // Bit 18 makes If test for a value other than zero; without it, the guarded calls would happen
    // for even numbers.
    constexpr uint32_t kNonZero = 1 << 18;
    const TokenList number = Selected(Temp, 0, 0);
    for (const RandomInterfaces::Statement& s : code) {
        if (!s.called) {
            // The number is doubled before it grows, so the order of statements shows in the
            // result: 5 with 3 added becomes 13.
            program.Add(Opcode::IMad, {Masked(Temp, 0, 1), number, Immediate(2), Immediate(s.added)});
            continue;
        }
        // The parity is taken before the call. The method may overwrite temporary 1, which no
        // longer matters once If has read it.
        if (s.isForOdd) {
            program.Add(Opcode::And, {Masked(Temp, 1, 1), number, Immediate(1)});
            program.Add(Opcode::If, {Selected(Temp, 1, 0)}, {.controls = kNonZero});
        }
        CallMethod(program, s.element, s.called->first, s.method);
        if (s.isForOdd)
            program.Add(Opcode::EndIf);
    }
}

// Each lane has its own number.
BytecodeProgram Write(const RandomInterfaces& made, uint32_t lanes)
{
    const TokenList lane = MakeOperand(InputThreadIdInGroup, Select(0));
    BytecodeProgram program(ProgramType::Compute);
    for (const auto& [number, code] : made.functions)
        program.Add(Opcode::DclFunctionBody, {}, {.words = {number}});
    for (uint32_t i = 0; i < made.tables.size(); ++i) {
        const std::vector<uint32_t>& table = made.tables[i];
        // The number of the table, its length and its functions: table 1 with functions 4 and 7
        // becomes 1, 2, 4, 7.
        std::vector<uint32_t> words = {i, static_cast<uint32_t>(table.size())};
        words.insert(words.end(), table.begin(), table.end());
        program.Add(Opcode::DclFunctionTable, {}, {.words = words});
    }
    for (const RandomInterfaces::Interface& interface : made.interfaces)
        DeclareInterface(program, interface.first, interface.count, interface.tables, interface.methods);
    program.Add(Opcode::DclUavRaw, {MakeOperand(UnorderedAccessView, 0, {1})});
    program.Add(Opcode::DclInput, {MakeOperand(InputThreadIdInGroup, Mask(1))});
    program.Add(Opcode::DclTemps, {}, {.words = {2}});
    program.Add(Opcode::DclThreadGroup, {}, {.words = {lanes, 1, 1}});
    program.Add(Opcode::Mov, {Masked(Temp, 0, 1), lane});
    Write(program, made.main);
    // Lane 3 stores at byte 12. Statements use temporary 1 too, so the address is made after them.
    program.Add(Opcode::IShl, {Masked(Temp, 1, 1), lane, Immediate(2)});
    program.Add(Opcode::StoreRaw,
                {MakeOperand(UnorderedAccessView, Mask(1), {1}), Selected(Temp, 1, 0), Selected(Temp, 0, 0)});
    // The main program has to end here, or it would run on into the first function.
    program.Add(Opcode::Ret);
    for (const auto& [number, code] : made.functions) {
        program.Add(Opcode::Label, {MakeOperand(FunctionBody, 0, {number})});
        Write(program, code);
        program.Add(Opcode::Ret);
    }
    return program;
}

TEST(Direct3DRandom, InterfacesLeadToWhatTheClientBinds)
{
    ExpectNoFaultsOnFamilies(200, [](uint32_t seed, RenderCoreFamily family, OPTIMIZER_LEVEL level) {
        const RandomInterfaces made(seed);
        const uint32_t lanes = seed % 2 ? 16 : 8;
        BytecodeProgram program = Write(made, lanes);
        Direct3DClient client(family);
        SCompilerOutputCommon* output = nullptr;
        if (!client.functions.compileComputeShader(client.compiler, program.Tokens(), nullptr, nullptr, level,
                                                   &output))
            return std::string("refused");
        ChooseMethods(client, SHADER_TYPE::Compute, *output, made.bound);
        SharedUnits units;
        client.PutConstantBuffers(*output, units);
        // View 1, as in the bytecode, with four bytes for each lane.
        units.surfaces[kFirstView + 1] = Surface::Zeros(4 * lanes);
        RunThreadGroup(PlatformOf(family),
                       *reinterpret_cast<const SCompilerOutputComputeShader_FamA*>(output), {}, {0, 0, 0},
                       units, 0, true);
        client.functions.deleteComputeOutput(&output);
        for (uint32_t i = 0; i < lanes; ++i)
            if (const uint32_t found = units.surfaces[kFirstView + 1].Dword(i); found != made.ResultFor(i))
                return "lane " + std::to_string(i) + " has " + std::to_string(found) + ", not " +
                       std::to_string(made.ResultFor(i));
        return std::string();
    });
}

} // namespace
} // namespace OXA::TestTools
