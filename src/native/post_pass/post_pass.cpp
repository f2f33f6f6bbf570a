/*
 * Reorders the instructions of a finished kernel within its blocks. Blocks are cut further at
 * fixed places, and each piece goes through the dependency graph and the list scheduler or keeps
 * its order. The outcome is gathered as runs of old positions, and WriteBack() moves the code in
 * one go at the end. Until then the instructions stay untouched, so a failure leaves them in their
 * old order.
 */
#include "native/post_pass/post_pass.h"

#include "native/emitter.h"
#include "native/instruction_map.h"
#include "native/post_pass/list_scheduler.h"

namespace OXA {

namespace {

class PostPass
{
public:
    PostPass(CNativeCodeEmitter& emitter, bool isGeometry, MemoryOrder order)
        : emitter_(emitter), order_(order), code_(emitter.Code()->Instructions()),
          keepsGeometryEnd_(isGeometry && emitter.Hardware().Has(Workaround::NopAtGeometryLabel)),
          scheduler_(graph_, emitter.GetGeneration() >= Generation::FamD)
    {
    }

    ErrorCode Run()
    {
        // Empty code ends here, with OutOfMemory as its status.
        ErrorCode status = SuccessIf(!code_.empty(), ErrorCode::OutOfMemory);
        Merge(status, Ok(status) ? FindFixedPlaces() : status);
        uint32_t start = 0;
        for (const uint32_t blockEnd : emitter_.Code()->BlockEnds()) {
            // Block ends are the index of the last instruction. With a block from 0 to 9 and a
            // fixed place at 4, the pieces are 0 to 3 and 4 to 9, and nothing moves across the
            // cut.
            for (uint32_t end = start + 1; end <= blockEnd + 1 && Ok(status); ++end)
                if (end == blockEnd + 1 || isFixed_[end]) {
                    status = Schedule(start, end);
                    start = end;
                }
        }
        // What follows the last block stays as it is.
        if (Ok(status))
            status = KeepOrder(start, static_cast<uint32_t>(code_.size()));
        return Ok(status) ? WriteBack() : status;
    }

    uint32_t CyclesPerQuarter() const { return quarters_ ? cycles_ / quarters_ : 0; }

private:
    using CodeRun = CInstructionMapRecorder::CodeRun;

    // What branches lead to, and moves that load their distance. Branches themselves keep their place in a
    // block, for nothing crosses them, and what they wait for starts early.
    ErrorCode FindFixedPlaces()
    {
        constexpr uint32_t kBytes = sizeof(SNativeInstruction);
        CNativeCode& code = *emitter_.Code();
        // One more than there are instructions, for a label may stand behind the last.
        if (!Ok(isFixed_.Resize(code.Count() + 1)))
            return ErrorCode::OutOfMemory;
        for (const CNativeCode::Jump& jump : code.Jumps())
            for (const uint32_t place : {jump.instruction, jump.jump, jump.update})
                if (place != kNoLabel)
                    isFixed_[place] = true;
        // Relocate() serves to visit the positions, which are in bytes; they are handed back
        // unchanged.
        const auto fix = [&](uint32_t position) {
            isFixed_[position / kBytes] = true;
            return position;
        };
        code.subroutines.Relocate(fix, fix);
        for (uint32_t place = 0; place < code_.size(); ++place)
            if (isFixed_[place]) {
                emitter_.Decoder().Decode(code_[place]);
                isFixed_[place] = !emitter_.Decoder().IsBranch();
            }
        return ErrorCode::Success;
    }

    ErrorCode Schedule(uint32_t start, uint32_t end)
    {
        constexpr uint32_t kShortest = 3;
        const std::span<const SNativeInstruction> block = code_.subspan(start, end - start);
        // A field of 3 means 8 channels, or 2 quarters; fewer than four channels count as one
        // quarter.
        for (const SNativeInstruction& instruction : block)
            quarters_ += std::max((1u << NativeFields::kExecutionSize.Read(instruction)) / 4, 1u);
        const bool isKept =
            keepsGeometryEnd_ && end == code_.size() &&
            static_cast<NativeOpcode>(NativeFields::kOpcode.Read(block.front())) == NativeOpcode::NoOperation;
        if (block.size() < kShortest || isKept)
            return KeepOrder(start, end);

        // The graph must be built before the scheduler runs, and the order read before the next
        // piece replaces the nodes.
        ErrorCode status =
            graph_.Build({block, emitter_.Decoder(), LatenciesOf(emitter_.GetGeneration()),
                          emitter_.Hardware().Has(Workaround::SendWithConditionSequence), order_});
        if (!Ok(status))
            return status;
        status = scheduler_.Run();
        // Nodes count from the beginning of the piece, runs from that of the code.
        scheduler_.ForEachInOrder([&](const SNode& node) {
            Merge(status, runs_.PushBack({start + node.first, node.count}));
        });
        cycles_ += scheduler_.Length();
        return status;
    }

    ErrorCode KeepOrder(uint32_t start, uint32_t end)
    {
        return start < end ? runs_.PushBack({start, end - start}) : ErrorCode::Success;
    }

    ErrorCode WriteBack()
    {
        const std::span<const CodeRun> runs{runs_.Data(), runs_.Size()};
        // The copy is needed because moving in place would overwrite what later runs still read.
        // The source map goes first: if it fails, the code has not changed yet.
        Array<SNativeInstruction> ordered;
        ErrorCode status = ordered.Resize(static_cast<uint32_t>(code_.size()));
        if (Ok(status) && emitter_.sourceMap)
            status = emitter_.sourceMap->RemapToLayout(runs);
        if (!Ok(status))
            return status;
        SNativeInstruction* next = ordered.begin();
        for (const CodeRun& run : runs)
            for (uint32_t i = 0; i < run.count; ++i)
                *next++ = code_[run.first + i];
        std::ranges::copy(ordered, code_.begin());
        return status;
    }

    CNativeCodeEmitter& emitter_;
    const MemoryOrder order_;
    // Looks into the emitter's code, so nothing may be appended there while the pass lives.
    const std::span<SNativeInstruction> code_;
    const bool keepsGeometryEnd_;
    Array<bool> isFixed_;
    CDependencyGraph graph_;
    CListScheduler scheduler_;
    // The new order, as ranges of old positions.
    Array<CodeRun> runs_;
    uint32_t cycles_ = 0;
    uint32_t quarters_ = 0;
};

} // namespace

ErrorCode ScheduleCode(CNativeCodeEmitter& emitter, bool isGeometry, uint32_t& cyclesPerQuarter,
                       MemoryOrder order)
{
    PostPass pass(emitter, isGeometry, order);
    const ErrorCode status = pass.Run();
    cyclesPerQuarter = pass.CyclesPerQuarter();
    return status;
}

} // namespace OXA
