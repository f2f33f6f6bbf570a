// Runs a native kernel on a model of one hardware thread: registers, flags, channel masks, the
// address register. Time passes with every instruction, for the second counter three times as fast. Undefined
// things throw; legal but suspicious ones are collected in notes.
//
//     NativeThread thread(code, Family::A, [&](const Message& message) { return outputs.Take(message); });
//     thread.SetRegister(1, {1.0f, 2.0f});
//     thread.Run();
#pragma once

#include "shared/kernel/decode.h"
#include "shared/kernel/number.h"

#include <bitset>
#include <functional>
#include <map>
#include <unordered_map>

namespace OXA::TestTools {

// Who the thread is, as the first dword of its state says.
constexpr uint32_t kStateOfThread = 0x5C7A34E1;

struct ExecutionError : std::runtime_error
{
    using std::runtime_error::runtime_error;
};

using RegisterBytes = std::array<uint8_t, 32>;

// What a send hands to its target.
struct Message
{
    unsigned target;
    uint32_t descriptor;
    uint32_t extendedDescriptor;
    std::vector<RegisterBytes> payload; // both parts of a split send
    std::vector<uint32_t> defined;      // for each of them, a bit for each byte that something has written
    uint32_t lanes;                     // bit i: lane i of the instruction is enabled
    unsigned executionSize;
    unsigned firstChannel;
    Family family;
    bool endOfThread;
    uint32_t offset;
    unsigned response; // register that its first one goes to
    bool awaitsEarlierThreads = false;
    unsigned thread = 0; // of its group

    uint32_t Field(unsigned low, unsigned high) const
    {
        return (descriptor >> low) & ((2ull << (high - low)) - 1);
    }
    bool HasHeader() const { return Field(19, 19); }
    unsigned ResponseLength() const { return Field(20, 24); }
    // Fails where the payload ends, or where nothing has been written.
    uint32_t Dword(unsigned reg, unsigned index) const;
    float Float(unsigned reg, unsigned index) const;
};

struct ResponseRegister
{
    RegisterBytes bytes{};
    uint32_t written = 0xFFFFFFFF; // bit i: byte i reaches the register

    void Put(unsigned byte, uint64_t value, unsigned size = 4);
};
struct Response : std::vector<ResponseRegister>
{
    using vector::vector;

    // What is sure when the thread has waited for the answer, and not before.
    std::function<void()> arrives;
};
// Registers that Put fills; the rest of them stays as it is.
inline Response EmptyResponse(size_t registers) { return Response(registers, {{}, 0}); }

// Answers a message, or nothing when it knows none like it. Without one, a thread can only end.
using MessageHandler = std::function<std::optional<Response>(const Message&)>;

class NativeThread
{
public:
    NativeThread(std::span<const uint8_t> code, Family family, MessageHandler target = {},
                 uint32_t channels = 0xFF, unsigned number = 0);

    // From the first dword of the register on; longer values run on into the next registers.
    void SetRegister(unsigned reg, std::span<const uint32_t> dwords);
    void SetRegister(unsigned reg, std::initializer_list<float> values);
    void SetFloats(unsigned reg, std::span<const float> values);
    std::array<uint32_t, 8> Register(unsigned reg) const;
    std::array<float, 8> Floats(unsigned reg) const;
    uint32_t Flag(unsigned reg) const;
    void SetFlag(unsigned reg, uint32_t value);
    uint32_t Architecture(unsigned reg, unsigned dword = 0);
    void SetArchitecture(unsigned reg, unsigned dword, uint32_t value);

    // Runs to the end-of-thread message.
    void Run();
    // Runs code without one: stops at the first instruction at or behind this offset.
    void RunTo(uint32_t offset);
    // Runs to the end, to a wait without a notification, or so many instructions, and tells whether it was
    // the end.
    bool Advance(uint32_t mostSteps = ~0u);
    bool CanGoOn() const { return !ended_ && (!isWaiting_ || notifications != 0u); }

    // That nobody has waited for yet. Without a number, a wait passes at once.
    std::optional<unsigned> notifications;

    std::vector<std::string> notes;
    uint32_t stepLimit = 10000000;
    // Bytes between the 16-bit floats of an align16 operand beside 32-bit ones.
    unsigned halfSpacing;
    // Or the float mode that Direct3D 9 wants: the largest number stands for them, and 0 for a quotient of
    // zeros.
    bool hasInfinities = true;
    std::function<void(const NativeThread&, const Instruction&)> trace;

private:
    struct Place
    {
        File file;
        unsigned reg;
        int byte;
    };
    struct Value
    {
        Type type;
        uint64_t raw;
        Number number;
    };
    struct Layout
    {
        unsigned lanes;
        unsigned step; // 32-bit positions a lane takes
        bool mixed;    // 16-bit operands stand beside wider ones
    };
    struct Store
    {
        uint8_t* bytes;
        unsigned size;
        unsigned base;
    };
    struct Write
    {
        Place place;
        Type type;
        uint64_t raw;
    };
    // The effects of one instruction, applied after every lane has read its sources.
    struct Effects
    {
        std::vector<Write> writes;
        std::map<unsigned, bool> flags;
        std::vector<std::pair<unsigned, Integer>> accumulators;
        std::optional<int64_t> jump;
    };

    void Step();
    void Execute(const Instruction& instruction);
    void BeginWrite(const Instruction& instruction);
    void EndWrite(const Instruction& instruction);
    void Await(int64_t reg);
    const Instruction& At(int64_t offset);
    void Note(const Instruction& instruction, const std::string& text);
    void CheckJoin(const Instruction& instruction);

    uint32_t PassedChannels(const Instruction& instruction) const;
    uint32_t ActiveChannels(const Instruction& instruction) const;

    Store ArchitectureStore(unsigned reg, const Instruction& instruction);
    uint64_t Load(const Place& place, unsigned size, const Instruction& instruction);
    void StoreBits(const Place& place, unsigned size, uint64_t raw, const Instruction& instruction);
    int Address(unsigned element, int offset) const;

    Layout LayoutOf(const Instruction& instruction) const;
    unsigned Spacing(Type type, bool mixed) const;
    Place SourcePlace(const Instruction& instruction, const Source& source, unsigned lane,
                      const Layout& layout) const;
    std::optional<Place> DestinationPlace(const Instruction& instruction, unsigned lane,
                                          const Layout& layout) const;
    Value ReadImmediate(const Source& source, unsigned position) const;
    Value Read(const Instruction& instruction, unsigned index, unsigned lane, const Layout& layout);
    bool KeepsDenormals(Type type) const;
    Number Flush(const Number& number, Type type) const;
    Real StepResult(Real value) const;
    static Number WithSign(Number number, const Source& source);
    Rounding RoundingMode() const;
    uint64_t Encode(const Number& number, Type type, bool saturate) const;
    uint64_t Move(const Instruction& instruction, const Value& value, const Source& source) const;

    std::optional<int64_t> Compute(const Instruction& instruction);
    void ComputeLane(const Instruction& instruction, unsigned lane, const Layout& layout, uint32_t passed,
                     Effects& effects);
    uint64_t ConvertHalf(const Instruction& instruction, const Value& value);
    Number Dot(const Instruction& instruction, unsigned group);
    Number Plane(const Instruction& instruction, unsigned lane);
    Number Interpolate(const std::vector<Number>& values) const;
    void MacroLane(const Instruction& instruction, unsigned lane, unsigned channel, Effects& effects);
    Number MacroOperand(const Instruction& instruction, unsigned index, unsigned lane, unsigned channel);
    bool ResultFlag(const Instruction& instruction, const Number& number, uint64_t raw) const;
    unsigned ImplicitAccumulator(const Instruction& instruction, unsigned lane, const Layout& layout) const;
    void SetChannelFlag(const Instruction& instruction, unsigned channel, bool holds);

    void Send(const Instruction& instruction);

    bool Flow(const Instruction& instruction);
    void Wait(uint32_t channels, int64_t offset);
    void GoOn(const Instruction& instruction, int64_t jumpTarget);
    void Expect(int64_t offset, unsigned opcode);
    void If(const Instruction& instruction);
    void LoopEnd(const Instruction& instruction);
    void Leave(const Instruction& instruction, bool behindTarget);
    void Goto(const Instruction& instruction);
    void Jump(const Instruction& instruction);
    void JumpByRegister(const Instruction& instruction);
    void Call(const Instruction& instruction);
    void Return(const Instruction& instruction);

    std::vector<uint8_t> code_;
    Family family_;
    MessageHandler target_;
    unsigned number_;
    std::array<uint8_t, 32 * 128> registers_{};
    std::array<bool, 32 * 128> defined_{};
    std::array<uint8_t, 32> address_{};
    std::array<uint8_t, 32 * 10> accumulators_{};
    std::map<unsigned, uint32_t> accumulatorHigh_; // byte offset -> upper half of a 64-bit product
    std::array<uint8_t, 8> flags_{};
    std::map<unsigned, std::array<uint8_t, 32>> architecture_;
    std::map<std::pair<unsigned, unsigned>, std::pair<uint64_t, Real>>
        macros_; // extra precision by selector, channel
    uint32_t mask_;
    bool passesBy_ = false;  // a branch led on because no channel was left
    std::bitset<128> taken_; // registers whose writer left it to another one to set them free
    struct Answer
    {
        unsigned first, end; // registers
        std::function<void()> arrives;
    };
    std::vector<Answer> answers_;         // on their way
    std::map<int64_t, uint32_t> waiting_; // offset -> channels that become enabled there
    // In a function only the channels of its call run: those that wait elsewhere stay there, though another
    // call of the same function passes them.
    struct CallFrame
    {
        uint32_t target; // behind the call
        uint32_t channels;
        uint32_t returned = 0;
        std::map<int64_t, uint32_t> waiting; // in the callers
    };
    std::vector<CallFrame> calls_;
    int64_t pointer_ = 0;
    uint32_t steps_ = 0;
    bool ended_ = false;
    bool isWaiting_ = false;
    std::unordered_map<int64_t, Instruction> decoded_;
};

} // namespace OXA::TestTools
