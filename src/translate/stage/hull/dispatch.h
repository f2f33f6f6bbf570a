// How the threads of a hull kernel work on their patches, and what they leave in the patch's memory.
#pragma once

#include "ir/program/translation_context.h"
#include "shader/hull_phase.h"
#include "translate/stage/hull/factors.h"
#include "translate/stage_services.h"

#include <bit>

namespace OXA {

class CIRBuilder;

// In rows of four dwords: the tessellation factors, the constants, the control points. The last two begin
// with an even row, and so does each control point. Registers that nobody writes have their place, too.
struct SPatchLayout
{
    static constexpr uint32_t kFirstConstant = 2;

    uint32_t constants = 0;
    uint32_t outputs = 0; // of a control point

    uint32_t RowsOfPoint() const { return (outputs + 1) & ~1u; }
    uint32_t FirstPoint() const { return kFirstConstant + ((constants + 1) & ~1u); }
    uint32_t RowOf(const SPatchRegister& place) const;
};

struct SHullDispatch
{
    enum class Mode : uint32_t
    {
        OnePatch = 0,   // for eight control points, or for two on the vec4 path
        TwoPatches = 1, // with up to four control points
        EightPatches = 2,
    };

    Mode mode = Mode::OnePatch;
    uint32_t pointsOfThread = 8; // that it works on at once
    uint32_t threads = 1;        // for each patch
    uint32_t inputPoints = 0;
    uint32_t outputPoints = 0;
    // A bit for each input register that a control point has a row for. The stages of OpenGL leave no rows
    // for registers that nobody declares.
    uint32_t inputs = 0;
    SPatchLayout patch;
    bool pullsInputs = false;     // the payload has handles of the control points
    uint32_t inputHeaderRows = 2; // of each, where the thread reads it
    uint32_t reportedHeaderPairs = 1;
    bool bringsPrimitiveId = false;
    // OpenGL: the client's driver sends the factors, or numbers them otherwise.
    bool hasDefaultLevels = false;
    bool insideForEdge = false;
    bool exchangesEdges = false;

    // See factor_corrections.h.
    TESSELLATOR_DOMAIN_TYPE domain = TESSELLATOR_DOMAIN_TYPE::Quad;
    TESSELLATOR_PARTITIONING_TYPE partitioning = TESSELLATOR_PARTITIONING_TYPE::Integer;
    bool raisesInside = false;
    bool marksSteepPatches = false;

    // Of the patch's registers, and with them of the numbers that an index may choose.
    uint32_t CountRows(ILRegister kind) const;
    uint32_t RowsOfInputs() const { return static_cast<uint32_t>(std::popcount(inputs)); }
    uint32_t EndOfInputs() const { return static_cast<uint32_t>(std::bit_width(inputs)); }
    // From an input of one control point to the same of the next: as the program counts them, and in rows.
    uint32_t PitchOfInputs() const { return (EndOfInputs() + 1) & ~1u; }
    uint32_t PitchOfRows() const { return 2 * PairsOfPoint(); }
    bool HasInputGaps() const { return RowsOfInputs() != EndOfInputs(); }
    // Never behind the last one, where another control point begins.
    uint32_t RowOfInput(uint32_t reg) const;
    uint32_t PairsOfPoint() const { return (RowsOfInputs() + 1) / 2; }
    // Of the payload, unless it has handles instead. Two inputs share a register where a thread has one
    // patch, and eight patches take one for each component.
    uint32_t InputRegisters() const
    {
        constexpr uint32_t kRegistersOfPair[] = {1, 2, 8};
        return pullsInputs ? 0 : inputPoints * PairsOfPoint() * kRegistersOfPair[static_cast<uint32_t>(mode)];
    }
    uint32_t HandleRegisters() const
    {
        if (!pullsInputs)
            return 0;
        return mode == Mode::EightPatches ? inputPoints
               : mode == Mode::TwoPatches ? 1
                                          : (inputPoints + 7) / 8;
    }
};

// What one program does in the kernel.
struct SHullRole
{
    SHullPhase::Kind kind = SHullPhase::Kind::ControlPoints;
    uint32_t thread = 0;           // among those of a patch: the one that runs it
    bool waits = false;            // until the others have written what it reads
    bool isAwaited = false;        // others will read what it writes
    bool continuesOutputs = false; // see CHullPhase
    bool startsThread = false;
    bool endsThread = false;

    bool IsForControlPoints() const { return kind == SHullPhase::Kind::ControlPoints; }
};

// The payload's name for a register with inputs.
SPayloadItem HullInputItem(const SHullDispatch& dispatch, PayloadKind kind, uint32_t place);
// None of a register that is not declared.
uint32_t WrittenComponents(const CShaderInOutDecl& outputs, uint32_t reg);
// Of an OpenGL program.
STessellationFactors FactorsOfPatch(const SHullDispatch& dispatch, const CHullPhase& phase);
// The next program of the kernel finds the payload as this one did.
void KeepPayload(CIRBuilder& ir, const CTranslationContext& context);

} // namespace OXA
