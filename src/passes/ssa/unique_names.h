// Lets every register have one definition. Translators write the same few again and again; from here on
// passes ask the definition-use chains, which this pass builds, where a value comes from.
#pragma once

#include "ir/graph/merge_edges.h"
#include "passes/base/pass.h"

namespace OXA {

class CIRSubroutine;

// Where several values meet, a phi gives them one name. Plain copies go: what reads them reads the
// original. Values that nothing defines get a declaration in front of their first use. Needs the dominator
// trees and, unless the program is a single block, the lifetimes of its registers.
class CUniqueNamesPass : public CPass
{
public:
    CUniqueNamesPass(CIRProgram& program, uint32_t simdMode) : CPass(program), simdMode_(simdMode) {}

private:
    struct SName
    {
        uint32_t reg = 0; // 0: none yet
        uint8_t span = 1;
        Packing packing = Packing::Dword;
    };
    struct SReplacedName
    {
        uint32_t reg;
        SName name;
    };
    struct SOpenBlock
    {
        CBasicBlock* block;
        uint32_t replacedNames; // how many there were before it
    };

    void VisitProgram() override;
    void VisitFunction(CIRFunction& function) override;
    void VisitBlock(CBasicBlock& block) override;
    bool Visit(CIRInstruction& ir) override;

    void NamePayloadRegisters();
    void DefineUndefinedPayload();

    SName Rename(SIRDestination& destination) const;
    void SetName(uint32_t reg, const SName& name);
    void CloseBlock();
    SName FindName(CIRInstruction& ir, uint32_t source);
    SName RenameSources(CIRInstruction& ir);
    static bool IsPlainCopy(const CIRInstruction& ir);
    void PassCall(CIRSubroutine& call, CIRFunction& callee);
    void FindForms();
    uint8_t SpanOfOutput(uint32_t reg) const;
    void DeclareResult(CIRInstruction& call, uint32_t reg);
    void CopyOutputs(const CIRFunction& function);
    void FillPhi(CIRPhi& phi, uint32_t way);
    void NoteArrival(CIRPhi& phi, uint32_t way, const SName& name);
    void SetArrivals(CIRPhi& phi, uint32_t ways);

    const uint32_t simdMode_;
    // By the old number: the name at this point of the walk, and that of the value in the payload.
    Array<SName> names_;
    Array<SName> declared_;
    // By the old number: which channels write a register, and how many it takes, as arrays have several.
    struct SForm
    {
        uint32_t lastWriter = 0;  // number of the last block that writes it
        uint8_t channelGroup = 0; // that writes it
        uint8_t span = 0;
        bool isShared = false; // fields of a message header, which belong to no channel
    };
    Array<SForm> forms_;
    // The way down the dominator tree to the block at hand, and the names that its blocks replaced.
    Array<SOpenBlock> path_;
    Array<SReplacedName> replaced_;
    CMergeEdges edges_; // of the function at hand
    // What arrives at phis of very many ways, until the walk has come to all of these. Each phi names the
    // last entry that is its own, counted from 1.
    struct SArrival
    {
        uint32_t reg;
        Packing packing;
        uint32_t first, past; // ways
        uint32_t before;      // of the same phi; 0: none
    };
    Array<SArrival> arrivals_;
    Array<uint32_t> order_; // in which those of the phi at hand follow one another
    Array<CIRPhi::SArrival> sources_;
};

// Enters all instructions into the definition-use chains. May count the program's features as well, which
// spares another walk over long programs.
ErrorCode BuildChains(CIRProgram& program, bool countsFeatures = false);

} // namespace OXA
