#include "shared/kernel/rules/rules.h"

#include "shared/kernel/thread.h"
#include "shared/platform.h"

#include <unordered_set>

namespace OXA::TestTools {
namespace {

constexpr uint32_t kShortest = 8;

// Tests choose among the generation's chips and don't tell here: these faults are those of all.
KernelChip AnyChipOf(RenderCoreFamily family)
{
    const std::vector<PLATFORM_STR>& sorts = SortsOfChips(family);
    KernelChip common(Device{sorts.front()});
    for (const PLATFORM_STR& platform : sorts) {
        const KernelChip other(Device{platform});
        for (uint32_t bit = 0; bit < 32 * kWorkaroundWords; ++bit)
            common.faults.SetBit(bit, common.faults.TestBit(bit) && other.faults.TestBit(bit));
    }
    return common;
}

std::string Describe(const char* rule, const Instruction& instruction)
{
    return std::string(rule) + ", unlike " + std::to_string(instruction.offset) + ": " + Text(instruction);
}

} // namespace

KernelChip::KernelChip(const Device& device)
    : family(static_cast<Family>(device.platform.renderCore)), product(device.platform.product)
{
    SetProductWorkarounds(device.platform, device.adapter.features, faults);
}

KernelView::KernelView(std::span<const uint8_t> code, std::vector<Instruction> all, const KernelChip& chip)
    : code(code), instructions(std::move(all)), chip(chip), numbers_(code.size() / kShortest, ~0u)
{
    for (uint32_t i = 0; i < instructions.size(); ++i)
        numbers_[instructions[i].offset / kShortest] = i;
}

const Instruction* KernelView::At(int64_t offset) const
{
    const auto place = static_cast<uint64_t>(offset) / kShortest;
    const bool begins = offset % kShortest == 0 && place < numbers_.size() && numbers_[place] != ~0u;
    return begins ? &instructions[numbers_[place]] : nullptr;
}

thread_local const KernelsFor* KernelsFor::current = nullptr;

std::optional<KernelChip> KernelsFor::Current(Family family, Extent extent)
{
    if (current)
        return current->chip_;
    if (extent == Extent::Fragment)
        return std::nullopt;
    static const KernelChip chips[] = {AnyChipOf(RenderCoreFamily::FamA), AnyChipOf(RenderCoreFamily::FamB),
                                       AnyChipOf(RenderCoreFamily::FamC), AnyChipOf(RenderCoreFamily::FamD)};
    return chips[static_cast<int>(family) - static_cast<int>(Family::A)];
}

void CheckRules(std::span<const uint8_t> code, Family family, Extent extent)
{
    const std::optional<KernelChip> chip = KernelsFor::Current(family, extent);
    if (!chip)
        return;
    // Most kernels run many times.
    thread_local std::unordered_set<size_t> good;
    const auto hash = [](const void* bytes, size_t count) {
        return std::hash<std::string_view>()({static_cast<const char*>(bytes), count});
    };
    const size_t kernel = hash(code.data(), code.size()) ^ 3 * hash(&chip->faults, sizeof chip->faults);
    if (good.contains(kernel))
        return;
    if (const std::string breach = FindBreach(code, *chip, extent); !breach.empty())
        throw ExecutionError(breach);
    good.insert(kernel);
}

std::string FindBreach(std::span<const uint8_t> code, const KernelChip& chip, Extent extent)
{
    std::vector<Instruction> instructions;
    try {
        instructions = DecodeAll(code, chip.family);
    } catch (const DecodeError&) {
        return {}; // something else lies among the code: a thread that gets there fails by itself
    }
    const auto groups = {kMathRules, kFaultRules, kFormatRules, kOperandRules, kMessageRules};
    for (const Instruction& instruction : instructions)
        for (const auto rules : std::span(groups).first(extent == Extent::Fragment ? 2 : groups.size()))
            for (const InstructionRule& rule : rules)
                if (rule.extent <= extent && rule.isBroken(instruction, chip))
                    return Describe(rule.name, instruction);
    if (extent == Extent::Fragment)
        return {};
    const KernelView kernel(code, std::move(instructions), chip);
    for (const KernelRule& rule : kFlowRules)
        if (const Instruction* breach = rule.findBreach(kernel))
            return Describe(rule.name, *breach);
    return {};
}

} // namespace OXA::TestTools
