#include "shared/kernel/rules.h"

#include "shared/kernel/thread.h"
#include "shared/platform.h"

#include <unordered_set>

namespace OXA::TestTools {
namespace {

constexpr uint32_t kShortest = 8;

thread_local std::vector<const KernelsFor*> alive;

void KeepCommonFaults(KernelChip& chip, const KernelChip& other)
{
    for (uint32_t bit = 0; bit < 32 * kWorkaroundWords; ++bit)
        chip.faults.SetBit(bit, chip.faults.TestBit(bit) && other.faults.TestBit(bit));
}

KernelChip AnyChipOf(RenderCoreFamily family)
{
    const std::vector<PLATFORM_STR>& sorts = SortsOfChips(family);
    KernelChip common(Device{sorts.front()});
    for (const PLATFORM_STR& platform : sorts)
        KeepCommonFaults(common, KernelChip(Device{platform}));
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

KernelsFor::KernelsFor(std::optional<KernelChip> chip) : chip_(std::move(chip)) { alive.push_back(this); }
KernelsFor::~KernelsFor() { std::erase(alive, this); }

std::optional<KernelChip> KernelsFor::Current(Family family, Extent extent)
{
    std::optional<KernelChip> named;
    for (const KernelsFor* each : alive) {
        if (!each->chip_)
            return std::nullopt;
        if (each->chip_->family != family)
            continue;
        if (named)
            KeepCommonFaults(*named, *each->chip_);
        else
            named = each->chip_;
    }
    if (named || extent == Extent::Fragment)
        return named;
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
        const PLATFORM_STR platform = Platform(static_cast<RenderCoreFamily>(chip.family), chip.product);
        instructions = DecodeAll(code, chip.family, HalfSpacingOf(platform) == 2);
    } catch (const DecodeError& error) {
        return error.what();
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
    for (const auto rules : {kFlowRules, kOrderRules})
        for (const KernelRule& rule : rules)
            if (const Instruction* breach = rule.findBreach(kernel))
                return Describe(rule.name, *breach);
    return {};
}

} // namespace OXA::TestTools
