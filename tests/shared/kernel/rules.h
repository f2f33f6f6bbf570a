// What chips don't allow. The model of a thread does whatever an instruction says; the hardware doesn't, so
// every kernel that it runs is held against these rules first. Each is a row: a name in words, which a breach
// fails the test with, and a function that finds it.
//
//     EXPECT_EQ(FindBreach(kernel, KernelChip(device)), "");
//
// A rule of single instructions looks at nothing else. Those of whole kernels see all instructions in their
// order, and where each of them begins.
#pragma once

#include "device/workarounds.h"
#include "shared/kernel/decode.h"

#include <span>
#include <string>
#include <utility>

namespace OXA::TestTools {

struct Device;

struct KernelChip
{
    Family family;
    ProductFamily product;
    WorkaroundTable faults;

    explicit KernelChip(const Device& device);
    // As a test has made it up.
    KernelChip(const PLATFORM_STR& platform, const WorkaroundTable& faults)
        : family(static_cast<Family>(platform.renderCore)), product(platform.product), faults(faults)
    {
    }
    bool Has(Workaround fault) const { return faults.Has(fault); }
};

enum class Extent
{
    Fragment, // what a test cut out: emitters keep the rules of arithmetic for any operands
    Kernel,   // all rules: earlier steps of the compiler see to the others
};

struct InstructionRule
{
    const char* name;
    bool (*isBroken)(const Instruction& i, const KernelChip& chip);
    Extent extent = Extent::Fragment;
};

class KernelView
{
public:
    KernelView(std::span<const uint8_t> code, std::vector<Instruction> instructions, const KernelChip& chip);

    const std::span<const uint8_t> code;
    const std::vector<Instruction> instructions;
    const KernelChip& chip;

    // Null where none begins.
    const Instruction* At(int64_t offset) const;

private:
    std::vector<uint32_t> numbers_; // by offset, in units of the shortest instruction
};

struct KernelRule
{
    const char* name;
    const Instruction* (*findBreach)(const KernelView& kernel);
};

// By subject.
extern const std::span<const InstructionRule> kFormatRules, kOperandRules, kMathRules, kMessageRules,
    kFaultRules;
extern const std::span<const KernelRule> kFlowRules, kOrderRules;

// As long as one lives, the generation's kernels are for its chip. With several, or with none, they may be
// for any of them, or of all that the generation has. Code that a test wrote by hand, to try the model
// itself, is for no chip at all.
class KernelsFor
{
public:
    explicit KernelsFor(std::optional<KernelChip> chip);
    ~KernelsFor();
    KernelsFor(const KernelsFor&) = delete;

    static std::optional<KernelChip> Current(Family family, Extent extent);

private:
    const std::optional<KernelChip> chip_;
};

// Throws when the code, which a thread is about to run, has a breach.
void CheckRules(std::span<const uint8_t> code, Family family, Extent extent);

// The first breach, with the rule's name and the instruction's text; empty for code that chips take.
std::string FindBreach(std::span<const uint8_t> code, const KernelChip& chip, Extent extent = Extent::Kernel);

} // namespace OXA::TestTools
