// The programs of a hull shader. A client declares phases; they become the programs that the kernel is made
// of, of which each may do the work of several phases.
#pragma once

#include "shader/shader.h"

#include <bitset>

namespace OXA {

class HullSubroutines;

// As the client declared it.
struct SHullPhase : RefCounted
{
    enum class Kind : uint8_t
    {
        ControlPoints,
        Fork, // reads control points
        Join, // and constants of the phases before it, too
    };

    explicit SHullPhase(Kind kind) : kind(kind) {}
    ErrorCode Initialize(SHADER_VERSION_TYPE version, const SShaderInputDescriptor& bindings);

    const Kind kind;
    RefPtr<SShaderILState> program;
    OwnedDeclaration<CShaderInputDecl> controlPoints; // that the control point phase wrote
    OwnedDeclaration<CShaderInputDecl> patchConstants;
    OwnedDeclaration<CShaderInOutDecl> patchOutputs; // OpenGL: its control points write them
    uint32_t instances = 1;
    bool readsInstance = false; // or the number of its control point
    bool writesViews = false;

    // What it does in subroutines is its own, too.
    ErrorCode Examine(HullSubroutines& subroutines);
    // Instances that do the same are one, unless a view shows how many ran.
    uint32_t CountRuns() const { return readsInstance || writesViews ? instances : 1; }
    // Not only at the end, so that nothing can follow in the same program.
    bool ReturnsEarly() const;
};

// OpenGL's control points wait for each other. Other operations of the kind order memory, and nothing else.
inline bool AwaitsControlPoints(const SShaderOpcodeToken& header)
{
    return header.opcode == ILOpcode::Synchronise &&
           ((header.scope & ILScope::ThreadsInGroup) != 0 || (header.scope & ILScope::GlobalUAVMemory) == 0);
}

// A bit for each component of a patch's constants.
using PatchComponents = std::bitset<32 * kChannelCount>;
template <class Declaration>
PatchComponents ComponentsOf(const Declaration& declared)
{
    PatchComponents components;
    for (uint32_t i = 0; i < components.size(); ++i) {
        const uint32_t reg = i / kChannelCount;
        components[i] =
            declared.IsDeclared(reg) && Contains(declared.GetMask(reg), kChannels[i % kChannelCount]);
    }
    return components;
}

// A shader object of its own, which has what is declared for the whole hull shader as well.
class CHullPhase : public CShader
{
public:
    // Without instructions. Empty without memory. No phase has more temporaries.
    static RefPtr<CHullPhase> Create(const CShader& hull, SHullPhase::Kind kind, uint32_t temporaries);
    CHullPhase(const CShader& hull, SHullPhase::Kind kind, uint32_t temporaries)
        : CShader(hull), kind(kind), temporaries_(temporaries)
    {
    }
    ErrorCode Initialize() override;

    const SHullPhase::Kind kind;
    OwnedDeclaration<CShaderInputDecl> controlPoints;
    OwnedDeclaration<CShaderInputDecl> patchConstants;
    OwnedDeclaration<CShaderInOutDecl> patchOutputs;
    // The program begins with the outputs that one before it left in the patch: both work for one phase.
    bool continuesOutputs = false;
    bool waitsForOthers = false; // for all control points of the patch
    bool callsInterfaces = false;
    bool passesPointsOn = false; // the client has no program for control points
    uint32_t instructions = 0;   // of the client

    // Appends the work of a phase for one of its instances. The last one takes the instructions over.
    ErrorCode Append(SHullPhase& phase, uint32_t instance, bool isLast);
    // Nothing is appended any more.
    ErrorCode Close(HullSubroutines& subroutines);

    bool HasStageRegister(ILRegister kind, uint32_t number, bool isIndexed) const override;

private:
    ErrorCode LoadInstance(uint32_t instance);
    ErrorCode ReplaceInstanceId(CShaderInstruction& il) const;

    const uint32_t temporaries_; // the number of the instance lies behind them
};

} // namespace OXA
