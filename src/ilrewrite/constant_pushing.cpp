// Constants that reach the kernel in registers need no load. The most useful ones of the program's constant
// buffers take the registers that are left, and reads of them become reads of those.
#include "il/gather_list.h"
#include "il/nesting.h"
#include "ilrewrite/functions.h"
#include "ilrewrite/registers.h"
#include "ilrewrite/rewrites.h"
#include "ir/values/operand_queries.h"
#include "support/hash_map.h"

#include <algorithm>
#include <bit>

namespace OXA {
namespace {

using Op = ILOpcode;

// Where a source reads a buffer, if that is known.
struct Row
{
    uint32_t buffer;
    uint32_t row;

    uint32_t Key() const { return row * kGatheredBuffers + buffer; }
    uint32_t KeyOf(uint32_t component) const { return Key() * kChannelCount + component; }
    uint32_t Group() const { return row / 8 * kGatheredBuffers + buffer; } // that one message loads
};

std::optional<Row> FindBufferRow(const CShaderInstruction& il, uint32_t source)
{
    const SShaderSourceRegisterToken& token = il.GetSourceRegister(source);
    if (token.kind != ILRegister::ConstantBuffer)
        return {};
    const ILOperandPlaces& places = InfoOf(il.GetHeader()).places;
    constexpr uint32_t kMostRows = 4096;
    const uint32_t row =
        token.hasIndirectOffset ? static_cast<uint32_t>(il.GetSourceIndirectOffset(source)) : 0;
    if (IsChosenAtRunTime(token) || token.hasAccessOffset || Contains(places.memory, source) ||
        Contains(places.moreResources, source) || il.GetHeader().opcode == Op::InterfaceCall ||
        token.number >= kGatheredBuffers || row >= kMostRows)
        return {};
    return Row{token.number, row};
}

// Components that some instruction reads together: they have to lie in one register.
struct Constants
{
    Row from;
    uint32_t mask = 0;
    uint32_t lastUse = 0;
    bool hasPairs = false; // numbers of 64 bits, which take x and y of their register, or z and w
    float weight = 0;      // 0 once others have taken them in

    uint32_t Count() const { return std::popcount(mask); }
};

class ConstantPusher
{
public:
    ConstantPusher(SShaderILState& program, const SPushLimits& limits) : program_(program), limits_(limits) {}

    ErrorCode Run()
    {
        Merge(status_, ForEachFunction(program_, [this](CShaderILFunction& function) {
                  return IsWeighed(function) ? Weigh(function) : ErrorCode::Success;
              }));
        if (Ok(status_))
            Choose();
        if (Ok(status_))
            Place();
        return Ok(status_) ? Replace() : status_;
    }

private:
    // --- What loads cost

    // Subroutines only take part in what these choose.
    static bool IsWeighed(const CShaderILFunction& function)
    {
        return function.Kind() == ILFunctionKind::Main || function.Kind() == ILFunctionKind::Entry;
    }

    ErrorCode Weigh(CShaderILFunction& function)
    {
        float weight = 1;
        Array<float> factors; // of the constructs that are open
        uint32_t at = 0;
        return ForEachInstruction(function, [&](CShaderInstruction& il) {
            const Op opcode = il.GetHeader().opcode;
            const ILNesting nesting = NestingOf(opcode);
            const bool isLabel = IsArmLabel(opcode);
            weight *= 0.999f; // what stands further up also waits longer
            if (nesting.closes != ILConstruct::None || isLabel)
                LeaveScope();
            if (nesting.closes != ILConstruct::None && !factors.Empty())
                weight /= factors.PopBack();
            if (nesting.opens != ILConstruct::None) {
                const float factor = FactorOf(nesting.opens, il);
                weight *= factor;
                Merge(status_, factors.PushBack(factor));
            }
            if (nesting.opens != ILConstruct::None || isLabel)
                Merge(status_, loaded_.PushBack(kScope));
            ++at;
            if (!ReadsBuffer(il))
                return status_;
            Merge(status_, readers_.PushBack(&il));
            for (uint32_t s = 0, count = GetOpcodeNumSources(il.GetHeader()); s < count; ++s)
                if (const std::optional<Row> row = FindBufferRow(il, s); row && row->row < limits_.rows)
                    Add({.from = *row,
                         .mask = ComponentsRead(il.GetSourceRegister(s), SShaderWriteMask::XYZW),
                         .lastUse = at,
                         .hasPairs = TakesPairs(il, s),
                         .weight = weight});
            return status_;
        });
    }

    static bool ReadsBuffer(const CShaderInstruction& il)
    {
        for (uint32_t s = 0, count = ILInstructionFields::NumSources(il); s < count; ++s)
            if (il.GetSourceRegister(s).kind == ILRegister::ConstantBuffer)
                return true;
        return false;
    }

    // Switches have become loops that run once, with a branch for each case.
    static float FactorOf(ILConstruct construct, const CShaderInstruction& il)
    {
        return !IsLoop(construct) ? 0.5f : il.GetIsSinglePassLoop() ? 1 : 10;
    }

    // Where a row was read already, it costs next to nothing to read it again.
    void Add(Constants added)
    {
        const Row row = added.from;
        if (!Ok(status_)) // components may name constants that there was no memory for
            return;
        constexpr float kNext = 1e-6f;
        uint32_t* counts = timesLoaded_.Find(row.Key());
        if (!counts) {
            Merge(status_, timesLoaded_.Insert(row.Key(), 0));
            counts = timesLoaded_.Find(row.Key());
            const uint32_t* rows = rowsOfGroups_.Find(row.Group());
            if (rows)
                ++*rowsOfGroups_.Find(row.Group());
            else
                Merge(status_, rowsOfGroups_.Insert(row.Group(), 1));
        }
        if (!counts)
            return;
        added.weight = (*counts)++ == 0 ? added.weight * static_cast<float>(added.Count()) : kNext;
        Merge(status_, loaded_.PushBack(row.Key()));
        uint32_t place = constants_.Size();
        const auto absorb = [&](uint32_t mask) {
            for (uint32_t c = 0; c < kChannelCount; ++c) {
                const uint32_t* found = mask >> c & 1 ? places_.Find(row.KeyOf(c)) : nullptr;
                if (!found || constants_[*found].weight == 0)
                    continue;
                Constants& absorbed = constants_[place = *found];
                added.mask |= absorbed.mask;
                added.hasPairs |= absorbed.hasPairs;
                added.weight += std::exchange(absorbed.weight, 0.0f);
            }
        };
        absorb(added.mask);
        if (added.hasPairs && added.Count() == 3) // a pair would not stay where it belongs
            absorb(std::exchange(added.mask, 0b1111) ^ 0b1111);
        Merge(status_, constants_.SetAt(place, added));
        for (uint32_t c = 0; c < kChannelCount; ++c)
            if (added.mask >> c & 1)
                SetPlace(row.KeyOf(c), place);
    }

    void SetPlace(uint32_t key, uint32_t place)
    {
        if (uint32_t* old = places_.Find(key))
            *old = place;
        else
            Merge(status_, places_.Insert(key, place));
    }

    void LeaveScope()
    {
        while (!loaded_.Empty()) {
            const uint32_t key = loaded_.PopBack();
            if (key == kScope)
                return;
            --*timesLoaded_.Find(key);
        }
    }

    // --- Which ones, and where to

    // As many as the registers hold. Three components leave room for another one.
    void Choose()
    {
        for (uint32_t i = 0; i < constants_.Size(); ++i) {
            Constants& constants = constants_[i];
            if (constants.weight == 0)
                continue;
            if (FindPushed(constants)) {
                Merge(status_, pushed_.PushBack(i));
                continue;
            }
            constants.weight /=
                static_cast<float>(constants.Count() * *rowsOfGroups_.Find(constants.from.Group()));
            Merge(status_, chosen_.PushBack(i));
        }
        std::ranges::sort(chosen_, [this](uint32_t a, uint32_t b) {
            const float first = constants_[a].weight, second = constants_[b].weight;
            return first != second ? first > second : a < b;
        });
        const CShaderFiniteDecl& declared = *program_.constantRegisters;
        first_ = declared.GetCount() ? (declared.GetMaxNumber() + 2) & ~1u : 0;
        const uint32_t end = std::min(limits_.lastRegister + 1, first_ + limits_.registers) & ~1u;
        uint32_t channels = first_ < end ? (end - first_) * kChannelCount : 0, count = 0;
        while (count < chosen_.Size() && constants_[chosen_[count]].Count() <= channels)
            channels -= constants_[chosen_[count++]].Count();
        Merge(status_, chosen_.Resize(count));
        Merge(status_, filled_.Resize(first_ < end ? end - first_ : 0));
    }

    // Another program of the kernel may need the same. Answers the place of the lowest component.
    std::optional<uint32_t> FindPushed(const Constants& constants) const
    {
        std::optional<uint32_t> first;
        for (uint32_t c = 0; c < kChannelCount; ++c) {
            uint32_t reg = 0;
            SShaderSwizzle place;
            if (!(constants.mask >> c & 1))
                continue;
            if (!program_.pushedConstants.Find({constants.from.buffer, constants.from.row},
                                               SShaderSwizzle::Of(c, c, c, c), reg, place) ||
                (first && *first / kChannelCount != reg))
                return {};
            if (!first)
                first = reg * kChannelCount + place[0];
        }
        return first;
    }

    // Those that are needed to the end stand together, so that the registers of the others get free.
    void Place()
    {
        std::ranges::sort(chosen_, [this](uint32_t a, uint32_t b) {
            const Constants &first = constants_[a], &second = constants_[b];
            const bool isSingle = first.Count() == 1, isOtherSingle = second.Count() == 1;
            if (isSingle != isOtherSingle)
                return isOtherSingle; // they fit anywhere
            return first.lastUse != second.lastUse ? first.lastUse > second.lastUse : a < b;
        });
        places_.Clear();
        for (const uint32_t i : pushed_)
            PlacePushed(constants_[i]);
        uint32_t firstFree = 0;
        for (const uint32_t i : chosen_) {
            const Constants& constants = constants_[i];
            while (firstFree < filled_.Size() && filled_[firstFree] == kChannelCount)
                ++firstFree;
            uint32_t r = firstFree;
            while (r < filled_.Size() && filled_[r] + constants.Count() > kChannelCount)
                ++r;
            if (r == filled_.Size())
                continue;
            program_.constantRegisters->Declare(first_ + r);
            for (uint32_t c = 0; c < kChannelCount; ++c) {
                if (!(constants.mask >> c & 1))
                    continue;
                const uint32_t channel = filled_[r]++;
                Merge(status_, program_.pushedConstants.AddEntry(
                                   {constants.from.buffer, constants.from.row, c}, first_ + r, channel, 1));
                Merge(status_,
                      places_.Insert(constants.from.KeyOf(c), (first_ + r) * kChannelCount + channel));
            }
        }
    }

    void PlacePushed(const Constants& constants)
    {
        for (uint32_t c = 0; c < kChannelCount; ++c)
            if (constants.mask >> c & 1)
                Merge(status_,
                      places_.Insert(constants.from.KeyOf(c), *FindPushed({constants.from, 1u << c})));
    }

    // --- The program

    ErrorCode Replace()
    {
        uint32_t read = 0; // a bit for each buffer
        bool choosesBuffers = false;
        const auto replace = [&](CShaderInstruction& il) {
            for (uint32_t s = 0, count = ILInstructionFields::NumSources(il); s < count; ++s) {
                const SShaderSourceRegisterToken& token = il.GetSourceRegister(s);
                if (token.kind != ILRegister::ConstantBuffer)
                    continue;
                choosesBuffers |= token.hasAccess;
                if (!ReplaceSource(il, s) && token.number < kGatheredBuffers)
                    read |= 1u << token.number;
            }
            return ErrorCode::Success;
        };
        for (CShaderInstruction* il : readers_)
            (void)replace(*il);
        const ErrorCode status = ForEachFunction(program_, [&](CShaderILFunction& function) {
            return IsWeighed(function) ? ErrorCode::Success : ForEachInstruction(function, replace);
        });
        // The client need not bind the others.
        for (uint32_t buffer = 0; buffer < kGatheredBuffers && !choosesBuffers && Ok(status); ++buffer)
            if (!(read >> buffer & 1))
                program_.constantBuffers->UnDeclare(buffer);
        return status;
    }

    bool ReplaceSource(CShaderInstruction& il, uint32_t s)
    {
        const std::optional<Row> row = FindBufferRow(il, s);
        if (!row)
            return false;
        const SShaderSourceRegisterToken old = il.GetSourceRegister(s);
        uint32_t reg = 0, swizzle = 0;
        for (uint32_t c = 0; c < kChannelCount; ++c) {
            const uint32_t* place = places_.Find(row->KeyOf(old.Selector(c)));
            if (!place || (c != 0 && *place / kChannelCount != reg))
                return false;
            reg = *place / kChannelCount;
            swizzle |= *place % kChannelCount << 2 * c;
        }
        if (TakesPairs(il, s) && !NamesPairs(static_cast<uint8_t>(swizzle))) // another program placed them
            return false;
        SShaderSourceRegisterToken& token = il.GetSourceRegister(s);
        token.kind = ILRegister::Constant;
        token.number = reg;
        token.swizzle = SShaderSwizzle(swizzle);
        token.hasIndirectOffset = false;
        if (Ok(il.Compile(program_.version)))
            return true;
        token = old; // the operation wants a buffer
        Merge(status_, il.Compile(program_.version));
        return false;
    }

    static constexpr uint32_t kScope = 0xFFFFFFFF;

    SShaderILState& program_;
    const SPushLimits& limits_;
    ErrorCode status_ = ErrorCode::Success;

    Array<CShaderInstruction*> readers_; // of buffers, in the functions that are weighed
    Array<Constants> constants_;
    HashMap<uint32_t, uint32_t> places_; // of components: among the constants, then in registers
    HashMap<uint32_t, uint32_t> rowsOfGroups_;
    HashMap<uint32_t, uint32_t> timesLoaded_; // of rows, on the way to where the walk is
    Array<uint32_t> loaded_;                  // in their order; a marker begins each scope

    Array<uint32_t> pushed_; // by another program
    Array<uint32_t> chosen_;
    uint32_t first_ = 0;
    Array<uint32_t> filled_; // channels of the registers from there on
};

} // namespace

ErrorCode PushConstants(SShaderILState& program, const SPushLimits& limits)
{
    return program.constantBuffers->GetCount() != 0 ? ConstantPusher(program, limits).Run()
                                                    : ErrorCode::Success;
}

} // namespace OXA
