// From the phases that a client declared to the programs that the kernel runs.
#include "device/compiler.h"
#include "shader/hull_shader.h"
#include "shader/hull_subroutines.h"

#include <algorithm>

namespace OXA {
namespace {

using Kind = SHullPhase::Kind;

uint32_t CountInstructions(const SHullPhase& phase)
{
    return phase.program->mainProgram->GetInstructionCount();
}

// Phases that one program runs one after the other.
struct PhaseGroup
{
    Array<SHullPhase*> phases;
    uint32_t instructions = 0;
    uint32_t registers = 0; // that they write: a bit for each
    bool isClosed = false;  // nothing can follow

    // A group that was taken has no register bits left and never matches again, so the loops over
    // pairs need no test for empty groups.
    bool SharesRegisterWith(const PhaseGroup& other) const
    {
        return !isClosed && !other.isClosed && (registers & other.registers) != 0;
    }
    // The source stays in its array without phases but with its old instruction count, so whoever
    // counts groups must look at the phases. isClosed is not merged, because callers pass only
    // open groups.
    ErrorCode Take(PhaseGroup& from)
    {
        for (SHullPhase* phase : from.phases)
            if (const ErrorCode status = phases.PushBack(phase); !Ok(status))
                return status;
        instructions += from.instructions;
        registers |= std::exchange(from.registers, 0);
        from.phases.Clear();
        return ErrorCode::Success;
    }
};

// Builds the programs of one hull shader in a single Run. Groups exist only while the phases of
// one kind are planned; what remains is the array of programs, whose order is also the order in
// which constants are handed on.
class HullPreparation
{
public:
    // CountTemporaries reads properties_, so that member must stay declared before temporaries_.
    explicit HullPreparation(CHullShader& shader)
        : shader_(shader), properties_(*shader.properties),
          subroutines_(*properties_.subroutines, *shader.program), temporaries_(CountTemporaries()),
          methodNumbers_(shader.program->CountInterfaceNumbers())
    {
    }

    ErrorCode Run()
    {
        ErrorCode status = subroutines_.Initialize();
        // Before any grouping, because CountRuns relies on the flags that this sets.
        for (const RefPtr<SHullPhase>& phase : properties_.phases)
            if (Ok(status))
                status = phase->Examine(subroutines_);
        if (Ok(status))
            status = PrepareControlPoints();
        // Asked between the two steps: the answer depends on the control point program, and the
        // grouping of the patch phases depends on the answer.
        fitsOneThread_ = Ok(status) && shader_.FitsOneThread();
        // Forks first, since joins may read what they wrote.
        for (const Kind kind : {Kind::Fork, Kind::Join})
            if (Ok(status))
                status = PreparePatch(kind);
        for (uint32_t i = 0; i < properties_.programs.Size() && Ok(status); ++i) {
            CHullPhase& program = *properties_.programs[i];
            // A program gets its subroutines and the constants of its predecessor before the
            // compiler prepares it.
            status = program.Close(subroutines_);
            if (Ok(status) && i != 0)
                status = HandOnConstants(*properties_.programs[i - 1]->program, *program.program);
            if (Ok(status))
                status = shader_.compiler->PrepareShader(program);
            AddUse(program.program->use);
        }
        if (Ok(status))
            status = ShareConstants();
        // An index is not known before the kernel runs, so each number from 0 to 15 has to count
        // as used.
        if (shader_.program->use.indexesSamplers && !IsOpenGL())
            for (uint32_t sampler = 0; sampler < 16; ++sampler)
                shader_.program->samplers->Declare(sampler);
        return Ok(status) && ReplacesFormats() ? ReplaceFormats() : status;
    }

private:
    bool IsOpenGL() const { return shader_.compiler->client == COMPILER_CLIENT_TYPE::OpenGL; }

    bool ReplacesFormats() const
    {
        const CShaderCompiler& compiler = *shader_.compiler;
        return compiler.client != COMPILER_CLIENT_TYPE::Direct3D12 &&
               GenerationOf(compiler.platform) < Generation::FamD;
    }

    // One record tells of all programs.
    ErrorCode ReplaceFormats()
    {
        // Looked up once for the hull shader and then copied, so that all programs have the same
        // list in the same order.
        ErrorCode status = shader_.FindUavSubstitutes();
        const Array<SUAVSubstitute>& found = shader_.uavSubstitutes;
        for (const RefPtr<CHullPhase>& program : properties_.programs) {
            if (Ok(status))
                status = program->uavSubstitutes.Resize(found.Size());
            if (Ok(status))
                std::ranges::copy(found, program->uavSubstitutes.begin());
        }
        return status;
    }

    // Constants that reach the kernel in registers: a program adds to those that the others need.
    static ErrorCode HandOnConstants(SShaderILState& from, SShaderILState& to)
    {
        // The pushed constants are moved, not copied, so only the last link of the chain holds
        // them.
        to.pushedConstants = std::move(from.pushedConstants);
        return to.ShareConstantRegisters(from);
    }
    ErrorCode ShareConstants()
    {
        if (properties_.programs.Empty())
            return ErrorCode::Success;
        // With three programs, Run handed on from 0 to 1 and from 1 to 2. Here 2 hands on to the
        // hull shader, and then 0 and 1 share the registers of 2, where the needs of all have come
        // together.
        SShaderILState& last = *properties_.programs.Back()->program;
        ErrorCode status = HandOnConstants(last, *shader_.program);
        for (uint32_t i = 0; i + 1 < properties_.programs.Size(); ++i)
            Merge(status, properties_.programs[i]->program->ShareConstantRegisters(last));
        return status;
    }

    // What the record says of the whole shader.
    void AddUse(const SProgramUse& of)
    {
        SProgramUse& use = shader_.program->use;
        use.indexesResources |= of.indexesResources;
        use.indexesSamplers |= of.indexesSamplers;
        use.indexesConstantBuffers |= of.indexesConstantBuffers;
        use.choosesSurfaces |= of.choosesSurfaces;
        use.readUAVs.Add(of.readUAVs);
        // The other entries gather what any program does; a view stays plain only if it is plain
        // in all of them.
        use.plainUAVs &= of.plainUAVs;
        use.gatheredFromGreen.Add(of.gatheredFromGreen);
        use.notGathered.Add(of.notGathered);
        use.compared.Add(of.compared);
    }

    // The highest number plus one, not a sum, since phases may use the same temporaries: with 0 to
    // 3 in one phase and 0 to 6 in another the result is 7.
    uint32_t CountTemporaries() const
    {
        uint32_t count = 0;
        for (const RefPtr<SHullPhase>& phase : properties_.phases)
            if (const CShaderDecl& declared = *phase->program->temporaries; declared.GetCount() != 0)
                count = std::max(count, declared.GetMaxNumber() + 1);
        return count;
    }

    // Each program has all that calls of methods may find, too. A few phases with many instances, with high
    // numbers or with long tables could ask for gigabytes.
    bool HasRoomForProgram() const
    {
        constexpr uint64_t kMostNumbers = 1 << 22; // in all programs
        constexpr uint64_t kOwnNumbers = 1 << 10;  // as many as take the room of its other parts
        // The program about to be made counts, too. Without method numbers 4194304 / 1024 = 4096
        // programs fit; with 3072 numbers each program costs 4096, and 1024 fit.
        return (kOwnNumbers + methodNumbers_) * (properties_.programs.Size() + 1) <= kMostNumbers;
    }

    ErrorCode Begin(Kind kind, CHullPhase*& program)
    {
        if (!HasRoomForProgram())
            return Refused();
        RefPtr<CHullPhase> created = CHullPhase::Create(shader_, kind, temporaries_);
        // Taken before the move below empties created. The array owns the program; the caller's
        // pointer is only borrowed, and null if the creation failed.
        program = created.Get();
        return created ? properties_.programs.PushBack(std::move(created)) : ErrorCode::OutOfMemory;
    }

    ErrorCode PrepareControlPoints()
    {
        SHullPhase* phase = nullptr;
        for (const RefPtr<SHullPhase>& declared : properties_.phases)
            if (declared->kind == Kind::ControlPoints)
                phase = declared.Get();
        // For OpenGL any instruction is enough; for other clients an output must be declared as
        // well.
        const bool isWritten = phase && CountInstructions(*phase) != 0 &&
                               (IsOpenGL() || phase->program->outputs->GetCount() != 0);
        if (!isWritten && properties_.outputControlPoints == 0)
            return ErrorCode::Success;
        // A phase that writes no points may still have to run for its views. Its instructions then
        // follow the moves that pass the points on.
        const bool isRun = isWritten || (phase && phase->writesViews);
        CHullPhase* program = nullptr;
        ErrorCode status = Begin(Kind::ControlPoints, program);
        if (Ok(status) && !isWritten) // in front of the program, which may return early
            status = PassOnControlPoints(*program);
        if (!Ok(status) || !isRun)
            return status;
        program->passesPointsOn = false;
        return program->Append(*phase, 0, true);
    }

    // Programs without code for them leave the control points as they are.
    ErrorCode PassOnControlPoints(CHullPhase& program)
    {
        // For a register 2 with two components, the move copies these two from input 2 of the
        // control point that has the number of the output point.
        const CShaderInOutDecl& points = *shader_.program->extraInputs;
        program.passesPointsOn = true;
        ErrorCode status = ErrorCode::Success;
        for (uint32_t reg = 0; points.GetCount() != 0 && reg <= points.GetMaxNumber(); ++reg) {
            if (!points.IsDeclared(reg))
                continue;
            program.DeclareInput(reg, SHADER_USAGE::None, points.GetMask(reg));
            program.DeclareOutput(reg, SHADER_USAGE::None, points.GetMask(reg));
            CShaderInstruction move;
            move.SetHeader(ILOpcode::Move);
            move.SetDestinationRegister(
                0, {ILRegister::Output, reg, SShaderWriteMask(static_cast<uint32_t>(points.GetMask(reg)))});
            SShaderSourceRegisterToken own = {ILRegister::Input, reg};
            own.hasAccess = true;
            move.SetSourceRegister(0, own);
            move.SetSourceAccessRegister(0, {ILRegister::OutputControlPointID, 0, SShaderSwizzle::XXXX});
            Merge(status, program.program->mainProgram->AddInstruction(move));
        }
        return status;
    }

    ErrorCode PreparePatch(Kind kind)
    {
        Array<PhaseGroup> groups;
        ErrorCode status = ErrorCode::Success;
        for (const RefPtr<SHullPhase>& phase : properties_.phases) {
            if (phase->kind != kind || CountInstructions(*phase) == 0)
                continue;
            PhaseGroup group;
            // 20 instructions in 3 distinct instances weigh 60; in 3 equal ones without writes to
            // views they weigh 20.
            group.instructions = CountInstructions(*phase) * phase->CountRuns();
            group.isClosed = phase->ReturnsEarly();
            // The bits have to fit a uint32_t, so kRegisters must not exceed 32.
            for (uint32_t reg = 0; reg < CHullShader::kRegisters; ++reg)
                group.registers |= uint32_t{phase->program->outputs->IsDeclared(reg)} << reg;
            Merge(status, group.phases.PushBack(phase.Get()));
            Merge(status, groups.PushBack(std::move(group)));
        }
        if (Ok(status)) {
            // Must precede the joining: it looks at the first phase of each group, and joining
            // leaves some groups without any.
            KeepReadersApart(groups);
            status = JoinGroups(groups);
        }
        for (uint32_t i = 0; i < groups.Size() && Ok(status); ++i)
            status = MakePrograms(kind, groups[i]);
        return status;
    }

    // What a program writes reaches the patch when it ends, where the phases behind it find it.
    static void KeepReadersApart(Array<PhaseGroup>& groups)
    {
        // Compared by component: a phase that reads x of a register does not conflict with one
        // that writes only y. A match closes both groups, whichever was declared first, and
        // thereby also gives each of their runs a program of its own.
        for (PhaseGroup& reader : groups) {
            const PatchComponents read = ComponentsOf(*reader.phases[0]->patchConstants);
            for (PhaseGroup& writer : groups)
                if (&reader != &writer && read.any() &&
                    (read & ComponentsOf(*writer.phases[0]->program->outputs)).any())
                    reader.isClosed = writer.isClosed = true;
        }
    }

    // Each thread runs few of them; the longest decides how long all take.
    ErrorCode JoinGroups(Array<PhaseGroup>& groups) const
    {
        // The first pass joins only what stays below the longest group; the second also accepts
        // longer results while there are too many groups. For one thread both are skipped, since
        // JoinSmallest then joins all open groups anyway.
        ErrorCode status = ErrorCode::Success;
        for (const bool mustBeFewer : {false, true})
            if (!fitsOneThread_ && Ok(status))
                status = JoinSharedRegisters(groups, mustBeFewer);
        return Ok(status) ? JoinSmallest(groups) : status;
    }

    // One program needs one message for a register that several phases write.
    ErrorCode JoinSharedRegisters(Array<PhaseGroup>& groups, bool mustBeFewer) const
    {
        // The longest is measured once, before any join. If groups of 40, 20 and 10 share a
        // register, the first pass refuses 40 + 20 and 40 + 10 but joins 20 + 10 = 30.
        uint32_t longest = 0, count = 0;
        for (const PhaseGroup& group : groups) {
            longest = std::max(longest, group.instructions);
            count += !group.phases.Empty();
        }
        for (uint32_t i = 0; i < groups.Size(); ++i)
            for (uint32_t k = i + 1; k < groups.Size(); ++k) {
                if (!groups[i].SharesRegisterWith(groups[k]) ||
                    (groups[i].instructions + groups[k].instructions >= longest &&
                     !(mustBeFewer && count > MostGroups())))
                    continue;
                if (const ErrorCode status = groups[i].Take(groups[k]); !Ok(status))
                    return status;
                --count;
            }
        return ErrorCode::Success;
    }

    // Each turn joins the two shortest open groups and empties one of them, so the loop ends.
    // Closed groups count towards the limit but cannot be joined, so more than MostGroups may
    // remain.
    ErrorCode JoinSmallest(Array<PhaseGroup>& groups) const
    {
        constexpr uint32_t kShort = 16; // instructions
        while (true) {
            PhaseGroup* smallest = nullptr;
            PhaseGroup* second = nullptr;
            uint32_t longest = 0, count = 0;
            for (PhaseGroup& group : groups) {
                count += !group.phases.Empty();
                if (group.phases.Empty() || group.isClosed)
                    continue;
                longest = std::max(longest, group.instructions);
                // The former smallest becomes the second, as no group seen so far lies between the
                // two.
                if (!smallest || group.instructions < smallest->instructions)
                    second = std::exchange(smallest, &group);
                else if (!second || group.instructions < second->instructions)
                    second = &group;
            }
            // With several threads and groups of 40, 30 and 12, the 12 is below kShort and joins
            // the 30. Then 40 + 42 is not below the longest, 42, and both stay.
            if (!second || (count <= MostGroups() && smallest->instructions >= kShort &&
                            smallest->instructions + second->instructions >= longest))
                return ErrorCode::Success;
            if (const ErrorCode status = second->Take(*smallest); !Ok(status))
                return status;
        }
    }
    uint32_t MostGroups() const { return fitsOneThread_ ? 1 : kMostThreads; }

    ErrorCode MakePrograms(Kind kind, const PhaseGroup& group)
    {
        constexpr uint32_t kMostInstances = 128;
        CHullPhase* program = nullptr;
        ErrorCode status = ErrorCode::Success;
        for (SHullPhase* phase : group.phases) {
            const uint32_t instances = phase->CountRuns();
            if (instances > kMostInstances)
                return Refused();
            for (uint32_t i = 0; i < instances && Ok(status); ++i) {
                // An open group has one program for all its phases and runs. A closed one begins a
                // program for each run: three runs give three programs, of which the second and
                // third continue the outputs.
                if (!program || group.isClosed)
                    status = Begin(kind, program);
                if (Ok(status)) {
                    program->continuesOutputs = i != 0 && group.isClosed;
                    status = program->Append(*phase, i, i + 1 == instances);
                }
            }
        }
        return status;
    }

    static constexpr uint32_t kMostThreads = 16; // for a patch
    CHullShader& shader_;
    SHullProperties& properties_;
    HullSubroutines subroutines_;
    const uint32_t temporaries_;
    const uint64_t methodNumbers_; // of each program
    bool fitsOneThread_ = false;
};

} // namespace

ErrorCode CHullShader::PreparePhases()
{
    if (program->isPacked)
        return ErrorCode::Success;
    properties->programs.Clear(); // of an attempt that failed
    const ErrorCode status = HullPreparation(*this).Run();
    return Ok(status) ? PackDeclarations() : status;
}

// The first control point program decides, and without one the answer is yes. Waiting for other
// control points rules a single thread out even if the workaround is set. Moves that pass points
// on do not count as instructions here.
bool CHullShader::FitsOneThread() const
{
    constexpr uint32_t kMostInstructions = 64;
    for (const RefPtr<CHullPhase>& phase : properties->programs) {
        if (phase->kind != SHullPhase::Kind::ControlPoints)
            continue;
        if (phase->waitsForOthers)
            return false;
        return compiler->flags.Has(Workaround::HullInSingleThread) ||
               phase->instructions <= kMostInstructions;
    }
    return true;
}

} // namespace OXA
