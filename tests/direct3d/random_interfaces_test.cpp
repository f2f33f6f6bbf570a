// Interfaces at random: their tables, the methods of these and their functions have any order, and functions
// call methods of other interfaces. Each lane turns its number into what the functions make of it that the
// client binds.
#include "frontend/direct3d_client.h"
#include "frontend/interface_methods.h"
#include "shared/draws.h"
#include "shared/random_programs.h"

namespace OXA::TestTools {
namespace {

using enum OperandType;

class InterfaceProgram : Draws
{
public:
    explicit InterfaceProgram(uint32_t seed) : Draws(seed)
    {
        const uint32_t functions = 2 + Below(5);
        for (uint32_t i = 0; i < functions; ++i)
            order_.push_back(i);
        Shuffle(order_);
        for (uint32_t count = 1 + Below(5); count-- > 0;)
            MakeTable();
        for (uint32_t count = 1 + Below(4); count-- > 0;)
            MakeInterface();
        for (uint32_t depth = 0; depth < functions; ++depth)
            code_[order_[depth]] = MakeCode(depth + 1, 1 + Below(3));
        main_ = MakeCode(0, 1 + Below(4));
    }

    std::vector<uint32_t> bound; // a table for each interface, with those of arrays

    void Write(BytecodeProgram& program, uint32_t lanes) const
    {
        const TokenList lane = MakeOperand(InputThreadIdInGroup, Select(0));
        for (const auto& [number, code] : code_)
            program.Add(Opcode::DclFunctionBody, {}, {.words = {number}});
        for (uint32_t i = 0; i < tables_.size(); ++i) {
            std::vector<uint32_t> words = {i, static_cast<uint32_t>(tables_[i].size())};
            words.insert(words.end(), tables_[i].begin(), tables_[i].end());
            program.Add(Opcode::DclFunctionTable, {}, {.words = words});
        }
        for (const Interface& interface : interfaces_)
            DeclareInterface(program, interface.first, interface.count, interface.tables, interface.methods);
        program.Add(Opcode::DclUavRaw, {MakeOperand(UnorderedAccessView, 0, {1})});
        program.Add(Opcode::DclInput, {MakeOperand(InputThreadIdInGroup, Mask(1))});
        program.Add(Opcode::DclTemps, {}, {.words = {2}});
        program.Add(Opcode::DclThreadGroup, {}, {.words = {lanes, 1, 1}});
        program.Add(Opcode::Mov, {Masked(Temp, 0, 1), lane});
        Write(program, main_);
        program.Add(Opcode::IShl, {Masked(Temp, 1, 1), lane, Immediate(2)});
        program.Add(Opcode::StoreRaw, {MakeOperand(UnorderedAccessView, Mask(1), {1}), Selected(Temp, 1, 0),
                                       Selected(Temp, 0, 0)});
        program.Add(Opcode::Ret);
        for (const auto& [number, code] : code_) {
            program.Add(Opcode::Label, {MakeOperand(FunctionBody, 0, {number})});
            Write(program, code);
            program.Add(Opcode::Ret);
        }
    }

    uint32_t ResultFor(uint32_t number) const { return Run(main_, number); }

private:
    struct Interface
    {
        std::vector<uint32_t> tables;
        uint32_t first, count, methods;
    };
    struct Statement
    {
        uint32_t added;                 // to three times the number, or else
        std::optional<uint32_t> called; // interface
        uint32_t element = 0, method = 0;
        bool isForOdd = false;
    };
    using Code = std::vector<Statement>;

    // Functions call those behind them in the order. A table has neighbours, so that more may call it.
    void MakeTable()
    {
        const auto count = static_cast<uint32_t>(order_.size()), first = Below(count);
        tables_.emplace_back();
        for (uint32_t methods = 1 + Below(3) / 2; methods-- > 0;)
            tables_.back().push_back(order_[first + Below(count - first)]);
    }

    void MakeInterface()
    {
        Interface made = {{}, static_cast<uint32_t>(bound.size()), 1 + Below(4) / 3, 2};
        for (uint32_t count = 1 + Below(3); count-- > 0;) {
            made.tables.push_back(Below(static_cast<uint32_t>(tables_.size())));
            made.methods = std::min(made.methods, static_cast<uint32_t>(tables_[made.tables.back()].size()));
        }
        for (uint32_t i = 0; i < made.count; ++i)
            bound.push_back(made.tables[Below(static_cast<uint32_t>(made.tables.size()))]);
        interfaces_.push_back(made);
    }

    bool MayCall(uint32_t firstCallable, const Interface& interface, uint32_t method) const
    {
        return std::ranges::all_of(interface.tables, [&](uint32_t table) {
            return std::ranges::find(order_, tables_[table][method]) - order_.begin() >= firstCallable;
        });
    }

    Code MakeCode(uint32_t firstCallable, uint32_t statements)
    {
        Code code;
        while (statements-- > 0) {
            Statement& made = code.emplace_back(Statement{1 + Below(9), {}});
            const uint32_t called = Below(static_cast<uint32_t>(interfaces_.size()));
            const Interface& interface = interfaces_[called];
            const uint32_t method = Below(interface.methods);
            if (Chance(4) || !MayCall(firstCallable, interface, method))
                continue;
            made.called = called;
            made.element = Below(interface.count);
            made.method = method;
            made.isForOdd = Chance(3);
        }
        return code;
    }

    void Write(BytecodeProgram& program, const Code& code) const
    {
        constexpr uint32_t kNonZero = 1 << 18;
        const TokenList number = Selected(Temp, 0, 0);
        for (const Statement& s : code) {
            if (!s.called) {
                program.Add(Opcode::IMad, {Masked(Temp, 0, 1), number, Immediate(3), Immediate(s.added)});
                continue;
            }
            if (s.isForOdd) {
                program.Add(Opcode::And, {Masked(Temp, 1, 1), number, Immediate(1)});
                program.Add(Opcode::If, {Selected(Temp, 1, 0)}, {.controls = kNonZero});
            }
            CallMethod(program, s.element, interfaces_[*s.called].first, s.method);
            if (s.isForOdd)
                program.Add(Opcode::EndIf);
        }
    }

    uint32_t Run(const Code& code, uint32_t x) const
    {
        for (const Statement& s : code)
            if (!s.called)
                x = 3 * x + s.added;
            else if (!s.isForOdd || x % 2 != 0)
                x = Run(code_.at(tables_[bound[interfaces_[*s.called].first + s.element]][s.method]), x);
        return x;
    }

    std::vector<uint32_t> order_; // of functions, by their number
    std::vector<std::vector<uint32_t>> tables_;
    std::vector<Interface> interfaces_;
    std::map<uint32_t, Code> code_;
    Code main_;
};

TEST(Direct3DRandom, InterfacesLeadToWhatTheClientBinds)
{
    ExpectNoFaultsOnFamilies(200, [](uint32_t seed, RenderCoreFamily family, OPTIMIZER_LEVEL level) {
        const InterfaceProgram made(seed);
        const uint32_t lanes = seed % 2 ? 16 : 8;
        BytecodeProgram program(ProgramType::Compute);
        made.Write(program, lanes);
        Direct3DClient client(family);
        SCompilerOutputCommon* output = nullptr;
        if (!client.functions.compileComputeShader(client.compiler, program.Tokens(), nullptr, nullptr, level,
                                                   &output))
            return std::string("refused");
        ChooseMethods(client, SHADER_TYPE::Compute, *output, made.bound);
        SharedUnits units;
        client.PutConstantBuffers(*output, units);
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
