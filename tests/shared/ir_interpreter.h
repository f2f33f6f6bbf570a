// Runs IR programs, so that a test can judge a pass by what the program does before and after it:
//
//     const IRProgramText program(R"(
//         ChannelIndex r1
//         ScalarAddS32 r2 = r1, 5
//         KeepAlive = r2
//     )");
//     const std::string before = Behaviour(*program);
//     EXPECT_TRUE(Ok(RunPass<SomePass>(*program)));
//     EXPECT_EQ(Behaviour(*program), before);
//
// What a program does is what it sends away: every instruction without a result counts, KeepAlive
// being the simplest. Channels run side by side and part at branches. An operation that the
// interpreter does not know fails the test: add its row to the table in operation_meanings.cpp.
#pragma once

#include "ir/program/ir_program.h"
#include "shared/operation_meanings.h"

#include <array>
#include <bitset>
#include <functional>
#include <map>
#include <optional>
#include <string>
#include <vector>

namespace OXA::TestTools {

class IRInterpreter
{
public:
    static constexpr uint32_t kMostChannels = 32;
    using Channels = std::bitset<kMostChannels>;
    // Registers by the name that the program gives them, each as wide as its widest value.
    using Register = std::array<uint32_t, 64>;

    explicit IRInterpreter(const CIRProgram& program, uint32_t channels = 8);

    // Those that channels do each for itself.
    static std::vector<IROpcode> KnownOperations();

    // What the program starts with. Payload registers hold different numbers by kind and index.
    std::map<uint32_t, Register> registers;
    std::map<uint32_t, Channels> flags;
    // The results of reads, by channel, or by element where one fills a run of registers. Without it they
    // fail the test.
    std::function<uint32_t(const CIRInstruction& read, uint32_t channel)> memory;
    // One channel computes for all of them, wherever they are, what an analysis marked as good enough for
    // that.
    bool narrows = false;
    // Values that fill several registers may be written and read in parts, as allocators do. Otherwise each
    // has a name of its own.
    bool sharesRegisters = false;
    // Whether an element was read that belongs to a channel elsewhere. Only values that are written for all
    // channels are still there then.
    mutable bool readsAbsentChannels = false;

    // What somebody finds who asks for the element of a channel that has left the loop of the value. Without
    // it, that channel's last one.
    std::optional<uint32_t> valueElsewhere;

    // Runs the main program. A line for each instruction without a result, with the values of the
    // channels that took part: "KeepAlive 00000005 - 00000007".
    std::string Run();

private:
    struct Thread
    {
        const CBasicBlock* at = nullptr; // null once it has ended
        const CBasicBlock* from = nullptr;
    };
    using Values = std::vector<uint32_t>; // by channel of the instruction

    void RunBlock(const CBasicBlock& block);
    void MergePhis(const CBasicBlock& block);
    void Execute(const CIRInstruction& ir);
    void Compute(const CIRInstruction& ir);
    void Compute(const CIRInstruction& ir, const OperationMeaning& meaning);
    bool Transfer(const CIRInstruction& ir);
    uint64_t ReadWide(const CIRInstruction& ir, uint32_t source, uint32_t channel) const;
    void WriteWide(const CIRInstruction& ir, uint32_t destination,
                   const std::vector<OperationResult>& results);
    void CopyRegisters(const CIRInstruction& ir);
    void Spread(const CIRInstruction& ir);
    void UpdateNeighbours(const SIRDestination& written);
    void MoveScratch(const CIRInstruction& ir);
    void Log(const CIRInstruction& ir);
    void Send(const CIRInstruction& ir);
    void Leave(const CBasicBlock& block);
    const CBasicBlock* TargetOf(const CBasicBlock& block) const;

    // Of the thread's channels, those that the instruction's own channels serve and that run it.
    uint32_t FirstChannel(const CIRInstruction& ir) const;
    bool IsHere(const CIRInstruction& ir, uint32_t channel) const;
    bool IsEnabled(const CIRInstruction& ir, uint32_t channel) const;
    bool Runs(const CIRInstruction& ir, uint32_t channel) const;
    bool ReadFlag(const CIRInstruction& ir, uint32_t source, uint32_t channel) const;
    uint32_t Read(const CIRInstruction& ir, uint32_t source, uint32_t channel) const;
    void Write(const CIRInstruction& ir, uint32_t destination, const Values& values);
    void WriteFlag(const CIRInstruction& ir, const Values& values);
    void Fail(const CIRInstruction& ir, const char* why);

    const CIRProgram& program_;
    std::vector<Thread> threads_; // one for each channel
    Channels active_;             // in the block that runs
    std::map<const CBasicBlock*, uint32_t> order_;
    std::map<uint32_t, const CBasicBlock*> labels_;
    std::map<uint32_t, Register> scratch_; // by place
    OperationRun run_{};                   // what the instruction at hand reads
    std::string log_;
    bool failed_ = false;
};

inline std::string Behaviour(const CIRProgram& program, uint32_t channels = 8)
{
    return IRInterpreter(program, channels).Run();
}

} // namespace OXA::TestTools
