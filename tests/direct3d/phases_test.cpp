// Phases of Direct3D 11 that share the registers of a patch: each writes components of its own, with a number
// of instances, and reads control points and what phases before it have written.
#include "frontend/bytecode_text.h"
#include "frontend/direct3d_client.h"
#include "frontend/patches.h"
#include "shared/draws.h"
#include "shared/random_programs.h"

#include <algorithm>
#include <sstream>

namespace OXA::TestTools {
namespace {

using enum OperandType;

constexpr uint32_t kRegisters = 12; // of the patch
// Each channel of each register gets a number of its own, 321 for o3.z, so that a value written to
// the wrong place shows. One register further adds 100, which the phases with instances rely on.
float OwnPart(uint32_t reg, uint32_t channel) { return static_cast<float>(100 * reg + 10 * channel + 1); }

// Draws a hull shader from a seed and, along with its bytecode, the steps that work out what it
// should write. Instructions and step are made side by side, so a change to one needs the same
// change to the other. The steps for the control points keep a pointer to this object, hence it
// must not be moved or copied while they are in use.
struct PatchShader : private Draws
{
    BytecodeProgram code{ProgramType::Hull};
    std::vector<SD3D10SignatureElement> inputs, outputs, constants;
    // pointRegisters counts up to the highest register written of a point, gaps included, since
    // these take up rows in the output too.
    uint32_t inputPoints, outputPoints, pointRegisters = 0;
    const Domain* domain;
    uint32_t firstFactor = 0;
    std::string text;

    using Values = std::map<std::pair<uint32_t, uint32_t>, float>; // of registers and their channels
    // Of one phase after the other.
    using Step = std::function<void(uint32_t patch, std::vector<Values>& points, Values& constants)>;
    // The step of the control points comes first, then one for each fork and join phase in the
    // order of the code. They must run in this order, as later ones look up what earlier ones
    // stored.
    std::vector<Step> steps;

    // The numbers of a patch all differ: register 1 of point 2 in patch 0 holds 85, 86, 87 and 88.
    static Vec4 InputOf(uint32_t patch, uint32_t point, uint32_t reg)
    {
        const auto first = static_cast<float>(patch + 40 * point + 5 * reg);
        return {first, first + 1, first + 2, first + 3};
    }

    explicit PatchShader(uint32_t seed) : Draws(seed)
    {
        domain = &kDomains[Below(3)];
        // Two ranges, so that small patches come up often and those of up to 32 points still
        // occur.
        inputPoints = Below(3) ? 1 + Below(5) : 1 + Below(32);
        outputPoints = Below(2) ? inputPoints : 1 + Below(Below(2) ? 32 : 4);
        const bool passesOn = Below(4) == 0;
        // Points that are passed on are copies of the input points with the same number, so there
        // can't be more of them.
        if (passesOn)
            outputPoints = std::min(outputPoints, inputPoints);
        code.DeclarePatches(inputPoints, outputPoints, domain->code);
        inputs = {{0, 0, 15, {}}, {0, 1, 15, {}}};
        // This fills pointChannels_, and Distribute fills pieces_. Both have to be done before
        // WritePhase draws from them.
        passesOn ? PassOn() : WritePoints();
        Distribute();
        // Forks come before joins so that the joins find what the forks write in known_. forks_
        // may be 0 or equal to phases_, and then one of the two kinds is missing.
        for (uint32_t i = 0; i < forks_; ++i)
            WritePhase(false, i);
        for (uint32_t i = forks_; i < phases_; ++i)
            WritePhase(true, i);
    }

private:
    // Adds no instructions: a hull shader without a control point phase hands its input points on,
    // so only signature and expectation are needed.
    void PassOn()
    {
        outputs = inputs;
        pointRegisters = 2;
        text += "passes points on\n";
        for (uint32_t reg = 0; reg < 2; ++reg)
            for (uint32_t c = 0; c < 4; ++c)
                pointChannels_.push_back({reg, c});
        steps.push_back([this](uint32_t patch, std::vector<Values>& points, Values&) {
            for (uint32_t point = 0; point < outputPoints; ++point)
                for (uint32_t reg = 0; reg < 2; ++reg)
                    for (uint32_t c = 0; c < 4; ++c)
                        points[point][{reg, c}] = InputOf(patch, point, reg)[c];
        });
    }

    void WritePoints()
    {
        code.Add(Opcode::HsControlPointPhase);
        code.Add(Opcode::DclInput, {MakeOperand(OutputControlPointId, 0)});
        for (const uint32_t reg : {0u, 1u})
            code.Add(Opcode::DclInput, {Element(Input, inputPoints, reg, Mask(15))});
        std::vector<SD3D10SignatureElement> written;
        const uint32_t last = Below(5);
        // A register whose mask comes out as 0 is left out. Masks of 15, 0 and 5 declare o0 and o2
        // and make pointRegisters 3.
        for (uint32_t reg = 0; reg <= last; ++reg)
            if (const uint32_t mask = Below(3) ? 15 : Below(16); mask != 0)
                written.push_back({0, reg, static_cast<uint8_t>(mask), {}});
        // written.back() below needs an element, and so do later phases that read a point.
        if (written.empty())
            written.push_back({0, 0, 15, {}});
        for (const auto& element : written) {
            code.Add(Opcode::DclOutput, {Masked(Output, element.reg, element.channels)});
            for (uint32_t c = 0; c < 4; ++c)
                if (element.channels >> c & 1)
                    pointChannels_.push_back({element.reg, c});
        }
        outputs = written;
        pointRegisters = written.back().reg + 1;
        code.Add(Opcode::DclTemps, {}, {.words = {2}});
        // The control points of the output may be more than those that come in.
        const uint32_t from = Below(inputPoints), reg = Below(2), padding = Below(3) ? 0 : 20 * Below(6);
        // r0 gathers what the registers of a point have in common: the point's number as a float,
        // then one register of an input point that is the same for all output points.
        code.Add(Opcode::UToF, {Masked(Temp, 0), MakeOperand(OutputControlPointId, kOneComponent)});
        code.Add(Opcode::Add, {Masked(Temp, 0), Swizzled(Temp, 0), Element(Input, from, reg)});
        // Up to 100 additions to x make the phase longer, and their number shows in the result if
        // one gets lost.
        for (uint32_t i = 0; i < padding; ++i)
            code.Add(Opcode::Add, {Masked(Temp, 0), Swizzled(Temp, 0, SShaderSwizzle::Of(0, 1, 2, 3)),
                                   Immediate({1, 0, 0, 0})});
        // All channels get the part that belongs to x; the four numbers of the input tell them
        // apart.
        for (const auto& element : written)
            code.Add(Opcode::Add, {Masked(Output, element.reg, element.channels), Swizzled(Temp, 0),
                                   Immediate(std::bit_cast<uint32_t>(OwnPart(element.reg, 0)))});
        code.Add(Opcode::Ret);
        text += "control points of " + std::to_string(written.size()) + " registers, " +
                std::to_string(padding) + " more steps\n";
        // The same sum as in the code: with input point 1, register 1 and 20 more steps, o3.x of
        // point 2 in patch 0 is 2 + 45 + 20 + 301 = 368. The draws are copied because they end
        // with this method.
        steps.push_back(
            [this, written, from, reg, padding](uint32_t patch, std::vector<Values>& points, Values&) {
                for (uint32_t point = 0; point < outputPoints; ++point)
                    for (const auto& element : written)
                        for (uint32_t c = 0; c < 4; ++c)
                            if (element.channels >> c & 1)
                                points[point][{element.reg, c}] =
                                    static_cast<float>(point) + InputOf(patch, from, reg)[c] +
                                    (c == 0 ? static_cast<float>(padding) : 0) + OwnPart(element.reg, 0);
            });
    }

    // The components of one register that one phase writes. A systemValue of 0 marks an ordinary
    // output; a tessellation factor has mask 1, as it lies in x.
    struct Piece
    {
        uint32_t reg, mask, systemValue;
    };

    // Who writes which components.
    void Distribute()
    {
        phases_ = 1 + Below(Below(2) ? 3 : 9);
        forks_ = Below(phases_ + 1);
        // Nothing makes sure that each phase gets a piece, so WritePhase has to cope with an empty
        // list.
        pieces_.resize(phases_);
        const auto factors = static_cast<uint32_t>(domain->systemValues.size());
        // The factors start at o0 or further up, and the bound keeps them within the registers: 4
        // factors start at o7 at most and then end at o10.
        firstFactor = Below(2) * Below(kRegisters - factors);
        const uint32_t common = Below(phases_);
        const bool isTogether = Below(2);
        for (uint32_t reg = 0; reg < kRegisters; ++reg) {
            uint32_t free = 15;
            // The subtraction is unsigned, so a register before firstFactor becomes a huge number
            // and one comparison checks both ends.
            if (reg - firstFactor < factors) {
                const uint32_t value = domain->systemValues[reg - firstFactor];
                pieces_[isTogether ? common : Below(phases_)].push_back({reg, 1, value});
                constants.push_back({value, reg, 1, {}});
                free &= ~1u;
            }
            // Masks are cut down to what is still free, so no component has two writers. Beside a
            // factor, free is 14: a draw of 5 becomes mask 4, and 10 stays free. A draw that hits
            // nothing free just uses up its try.
            for (uint32_t tries = Below(4); tries > 0 && free != 0; --tries)
                if (const uint32_t mask = free & (1 + Below(15)); mask != 0) {
                    pieces_[Below(phases_)].push_back({reg, mask, 0});
                    // The signature gets an element for each piece, so a register may occur in it
                    // several times with different masks.
                    constants.push_back({0, reg, static_cast<uint8_t>(mask), {}});
                    free &= ~mask;
                }
        }
    }

    // A run of registers of which the phase has the same components may be written by instances.
    void WritePhase(bool isJoin, uint32_t number)
    {
        const std::vector<Piece>& pieces = pieces_[number];
        code.Add(isJoin ? Opcode::HsJoinPhase : Opcode::HsForkPhase);
        // Pieces are in rising order of registers, as Distribute adds them that way. For o2:15,
        // o3:15 and o4:15 the run is 3.
        size_t run = 1;
        while (run < pieces.size() && pieces[run].reg == pieces[0].reg + run &&
               pieces[run].mask == pieces[0].mask)
            ++run;
        // The run has to cover all pieces, because the body with instances writes a single
        // register, chosen by the instance. Without pieces, run is 1 and the size 0, so pieces[0]
        // isn't touched further down.
        const bool hasInstances = run == pieces.size() && run > 1 && Below(4) != 0;
        text += std::string(isJoin ? "join" : "fork") + (hasInstances ? " in instances" : "");
        for (const Piece& piece : pieces)
            text += " o" + std::to_string(piece.reg) + ":" + std::to_string(piece.mask);

        // A number that it reads.
        const uint32_t kind = Below(isJoin && !known_.empty() ? 4 : 3), channel = Below(4);
        // read gives the steps the same number that source gives the code, so each branch must set
        // both alike. The lambdas copy what they use, for they are called after this method has
        // returned.
        std::function<float(uint32_t, const std::vector<Values>&, const Values&)> read;
        TokenList source;
        if (kind == 0 || (kind == 2 && pointChannels_.empty())) {
            const uint32_t point = Below(inputPoints);
            code.Add(Opcode::DclInput, {Element(InputControlPoint, inputPoints, 1, Mask(15))});
            source = Element(InputControlPoint, point, 1, Select(channel));
            read = [=](uint32_t patch, auto&, auto&) { return InputOf(patch, point, 1)[channel]; };
            text += " reads an input";
        } else if (kind == 1) {
            source = Immediate(std::bit_cast<uint32_t>(7.0f));
            read = [](uint32_t, auto&, auto&) { return 7.0f; };
        } else if (kind == 2) {
            // Drawn from the channels that the points do have, so that at() finds the value.
            const auto place = pointChannels_[Below(static_cast<uint32_t>(pointChannels_.size()))];
            const uint32_t point = Below(outputPoints);
            code.Add(Opcode::DclInput,
                     {Element(OutputControlPoint, outputPoints, place.first, Mask(1 << place.second))});
            source = Element(OutputControlPoint, point, place.first, Select(place.second));
            read = [=](uint32_t, const std::vector<Values>& points, auto&) {
                return points[point].at(place);
            };
            text += " reads a point's o" + std::to_string(place.first) + "." + "xyzw"[place.second];
        } else {
            // Only joins get here, and they may read what any phase before them wrote, earlier
            // joins included.
            const auto place = known_[Below(static_cast<uint32_t>(known_.size()))];
            code.Add(Opcode::DclInput, {Masked(InputPatchConstant, place.first, 1 << place.second)});
            source = Selected(InputPatchConstant, place.first, place.second);
            read = [=](uint32_t, auto&, const Values& constants) { return constants.at(place); };
            text += " reads o" + std::to_string(place.first) + "." + "xyzw"[place.second];
        }
        text += "\n";
        if (hasInstances) {
            code.Add(isJoin ? Opcode::DclHsJoinPhaseInstanceCount : Opcode::DclHsForkPhaseInstanceCount, {},
                     {.words = {static_cast<uint32_t>(run)}});
            code.Add(Opcode::DclInput, {MakeOperand(isJoin ? InputJoinInstanceId : InputForkInstanceId, 0)});
        }
        // Each register is declared even if instances reach it through an index, since each factor
        // needs its own system value.
        for (const Piece& piece : pieces) {
            const TokenList reg = Masked(Output, piece.reg, piece.mask);
            piece.systemValue ? code.Add(Opcode::DclOutputSiv, {reg}, {.words = {piece.systemValue}})
                              : code.Add(Opcode::DclOutput, {reg});
        }
        code.Add(Opcode::DclTemps, {}, {.words = {2}});
        if (hasInstances) {
            // Direct3D bytecode has to declare the registers that an indexed operand may reach.
            code.Add(Opcode::DclIndexRange, {Masked(Output, pieces[0].reg, pieces[0].mask)},
                     {.words = {static_cast<uint32_t>(run)}});
            const TokenList id =
                MakeOperand(isJoin ? InputJoinInstanceId : InputForkInstanceId, kOneComponent);
            // The number of the instance is needed as an integer in r0.x for the index and as a
            // float in r0.y for the sum.
            code.Add(Opcode::Mov, {Masked(Temp, 0, 1), id}).Add(Opcode::UToF, {Masked(Temp, 0, 2), id});
            // Computes OwnPart from the instance: in a run from o2, instance 1 gets 1 * 100 + 221
            // = 321 in z, the same as OwnPart(3, 2).
            code.Add(Opcode::Mad, {Masked(Temp, 1), Selected(Temp, 0, 1), Immediate({100, 100, 100, 100}),
                                   Immediate({OwnPart(pieces[0].reg, 0), OwnPart(pieces[0].reg, 1),
                                              OwnPart(pieces[0].reg, 2), OwnPart(pieces[0].reg, 3)})});
            code.Add(Opcode::Add,
                     {MakeOperand(Output, Mask(pieces[0].mask), {Index(Selected(Temp, 0, 0), pieces[0].reg)}),
                      Swizzled(Temp, 1), source});
        } else {
            for (const Piece& piece : pieces)
                code.Add(Opcode::Add, {Masked(Output, piece.reg, piece.mask), source,
                                       Immediate({OwnPart(piece.reg, 0), OwnPart(piece.reg, 1),
                                                  OwnPart(piece.reg, 2), OwnPart(piece.reg, 3)})});
        }
        code.Add(Opcode::Ret);
        // Comes after the source is drawn, so that a phase isn't made to read what it writes
        // itself.
        for (const Piece& piece : pieces)
            for (uint32_t c = 0; c < 4; ++c)
                if (piece.mask >> c & 1)
                    known_.push_back({piece.reg, c});
        // Instances need no step of their own: together they write the same values as a phase that
        // lists all its registers.
        steps.push_back([pieces, read](uint32_t patch, std::vector<Values>& points, Values& constants) {
            const float value = read(patch, points, constants);
            for (const Piece& piece : pieces)
                for (uint32_t c = 0; c < 4; ++c)
                    if (piece.mask >> c & 1)
                        constants[{piece.reg, c}] = OwnPart(piece.reg, c) + value;
        });
    }

    uint32_t phases_ = 0, forks_ = 0;
    std::vector<std::vector<Piece>> pieces_;
    // Pairs of register and channel that a phase may read: of the output points, and of the patch
    // constants written so far.
    std::vector<std::pair<uint32_t, uint32_t>> pointChannels_, known_;
};

// Compiles and runs the shader of a seed and compares each patch with the steps. The result is
// empty if all agree, otherwise it holds the shader's text and what went wrong.
std::string FaultOf(uint32_t seed, RenderCoreFamily family, OPTIMIZER_LEVEL level)
{
    PatchShader shader(seed);
    const SD3D10SignatureSet signatures = {SignatureOf(shader.inputs), SignatureOf(shader.outputs),
                                           SignatureOf(shader.constants)};
    Direct3DClient client(family);
    SCompilerOutputCommon* output = nullptr;
    if (!client.functions.compileHullShader(client.compiler, shader.code.Tokens(), &signatures, nullptr,
                                            level, &output))
        return shader.text + "doesn't compile";
    ControlPoints points = {.inputs = {}, .driverConstants = RowsOf(client.GatheredConstants(*output))};
    // These are the inputs of patch 0. For patch n, the steps expect each channel to be greater by
    // n.
    for (uint32_t point = 0; point < shader.inputPoints; ++point)
        points.inputs.push_back({PatchShader::InputOf(0, point, 0), PatchShader::InputOf(0, point, 1)});
    SharedUnits units;
    client.PutConstantBuffers(*output, units);
    std::ostringstream fault;
    try {
        const std::vector<Rows> patches =
            RunHull(*reinterpret_cast<const SCompilerOutputHullShader_FamA*>(output), family, points, units);
        for (uint32_t patch = 0; patch < patches.size(); ++patch) {
            // Each patch starts with empty values, so a step can't find something left over from
            // the patch before.
            std::vector<PatchShader::Values> values(shader.outputPoints);
            PatchShader::Values constants;
            for (const PatchShader::Step& step : shader.steps)
                step(patch, values, constants);
            // A row beyond the end counts as 0 and shows wherever another value is wanted. Floats
            // can be compared exactly here because all the sums are small whole numbers.
            const auto compare = [&](uint32_t row, uint32_t c, float wanted, const std::string& what) {
                const float is = row < patches[patch].size() ? RowAt(patches[patch], row)[c] : 0;
                if (is != wanted)
                    fault << what << "."
                          << "xyzw"[c] << " of patch " << patch << ": " << is << " instead of " << wanted
                          << "\n";
            };
            uint32_t last = 0;
            for (const auto& element : shader.constants)
                last = std::max(last, element.reg);
            // Patch constants start at row 2 and the points follow, both in an even number of
            // rows. If o4 is the last constant, 5 registers take 6 rows and firstPoint is 8; with
            // 3 registers a point takes 4 rows, so o1 of point 2 is in row 8 + 2 * 4 + 1 = 17.
            const uint32_t firstPoint = 2 + (last + 2) / 2 * 2, rows = (shader.pointRegisters + 1) / 2 * 2;
            for (const auto& [place, value] : constants)
                compare(2 + place.first, place.second, value, "o" + std::to_string(place.first));
            // Factors are checked a second time where the domain places them: dword 6 would be z
            // of row 1.
            for (uint32_t i = 0; i < shader.domain->dwords.size(); ++i)
                compare(shader.domain->dwords[i] / 4, shader.domain->dwords[i] % 4,
                        constants.at({shader.firstFactor + i, 0}), "factor " + std::to_string(i));
            for (uint32_t point = 0; point < shader.outputPoints; ++point)
                for (const auto& [place, value] : values[point])
                    compare(firstPoint + point * rows + place.first, place.second, value,
                            "point " + std::to_string(point) + ", o" + std::to_string(place.first));
        }
    } catch (const std::exception& error) {
        // Keeps the differences found before the exception. A step that looks up a value nobody
        // wrote ends here too, as at() throws.
        fault << error.what();
    }
    // Stands behind the try block, so that the output is deleted after an exception as well.
    client.functions.deleteHullOutput(&output);
    return fault.view().empty() ? "" : shader.text + fault.str().substr(0, 1500);
}

TEST(Direct3DPhases, ShareTheRegistersOfTheirPatch) { ExpectNoFaultsOnFamilies(60, FaultOf); }

// Another thread counts meanwhile. The phase that asks sees it count on, whichever phases share its kernel
// and however much follows from the last count.
TEST(Direct3DPhases, SeeOthersCountOn)
{
    // The factors take the registers from o0 on, so the domain may have kFirst of them at most, or
    // the counts would share a register with one.
    constexpr uint32_t kCoherent = 1 << 16, kFirst = 4;
    const Domain& domain = kDomains[1];
    const std::vector<SD3D10SignatureElement> points = {{0, 0, 15, {}}};
    std::vector<SD3D10SignatureElement> constants = {{0, kFirst, 15, {}}};
    for (uint32_t i = 0; i < domain.systemValues.size(); ++i)
        constants.push_back({domain.systemValues[i], i, 1, {}});
    // No control point phase is added below, so the points pass through and one signature serves
    // for input and output.
    const SD3D10SignatureSet signatures = {SignatureOf(points), SignatureOf(points), SignatureOf(constants)};
    // A phase apart from the one that counts, so that it can be put before or after it.
    const auto addFactors = [&](BytecodeProgram& code) {
        code.Add(Opcode::HsForkPhase);
        for (uint32_t i = 0; i < domain.systemValues.size(); ++i)
            code.Add(Opcode::DclOutputSiv, {Masked(Output, i, 1)}, {.words = {domain.systemValues[i]}});
        for (uint32_t i = 0; i < domain.systemValues.size(); ++i)
            code.Add(Opcode::Mov, {Masked(Output, i, 1), Immediate({1, 1, 1, 1})});
        code.Add(Opcode::Ret);
    };
    // Three loads of the same address, which must not become one. The squarings only lengthen what
    // follows the last of them; w goes to the output to keep them in use and isn't compared.
    std::string text = "LoadRaw r0.x = 0, u0.xxxx\nLoadRaw r0.y = 0, u0.xxxx\nLoadRaw r0.z = 0, u0.xxxx\n"
                       "Move r0.w = r0.z\n";
    for (uint32_t i = 0; i < 20; ++i)
        text += "MultiplyFloat r0.w = r0.w, r0.w\n";
    for (const RenderCoreFamily family :
         {RenderCoreFamily::FamB, RenderCoreFamily::FamC, RenderCoreFamily::FamD})
        for (const bool isLast : {false, true}) {
            SCOPED_TRACE(testing::Message() << static_cast<int>(family) << (isLast ? ", last" : ", first"));
            BytecodeProgram code(ProgramType::Hull);
            code.DeclarePatches(1, 1, domain.code);
            if (isLast)
                addFactors(code);
            // The view is declared coherent, so writes of others have to become visible while the
            // shader runs. Without this, one load could serve for all three.
            code.Add(Opcode::HsForkPhase)
                .Add(Opcode::DclUavRaw, {MakeOperand(UnorderedAccessView, 0, {0})}, {.controls = kCoherent})
                .Add(Opcode::DclTemps, {}, {.words = {1}})
                .Add(Opcode::DclOutput, {Masked(Output, kFirst)});
            AddText(code, text);
            code.Add(Opcode::UToF, {Masked(Output, kFirst), Swizzled(Temp, 0)}).Add(Opcode::Ret);
            if (!isLast)
                addFactors(code);

            Direct3DClient client(family);
            SCompilerOutputCommon* output = nullptr;
            ASSERT_TRUE(client.functions.compileHullShader(client.compiler, code.Tokens(), &signatures,
                                                           nullptr, OPTIMIZER_LEVEL::Default, &output));
            SharedUnits units;
            units.surfaces[kFirstView] = Surface::Buffer({1});
            // Plays the other thread by raising the number that the shader loads.
            units.meanwhile = [](SharedUnits& shared) { ++shared.surfaces[kFirstView].bytes[0]; };
            client.PutConstantBuffers(*output, units);
            const Rows patch = RunHull(*reinterpret_cast<const SCompilerOutputHullShader_FamA*>(output),
                                       family, {.inputs = {{Vec4{}}}}, units)[0];
            const Vec4 counts = RowAt(patch, 2 + kFirst);
            // Equal counts would mean that a later load gave the earlier value again, hence
            // strictly less.
            EXPECT_LT(counts[0], counts[1]);
            EXPECT_LT(counts[1], counts[2]);
            client.functions.deleteHullOutput(&output);
        }
}

} // namespace
} // namespace OXA::TestTools
