// One shader while it is compiled: its functions, and what their instructions share.
//
// A compile driver creates one for each attempt; that translates the shader. Passes then change the
// program in place, and EmitNativeCode ends it. Tests build programs without a driver: such a
// program has no translator and no context.
#pragma once

#include "declaration_codes.h"
#include "ir/graph/feature_flags.h"
#include "ir/graph/flow_graph.h"
#include "ir/home.h"
#include "ir/program/compile_host.h"
#include "ir/values/def_use.h"
#include "native/labels.h"
#include "support/hash_map.h"
#include "support/object_pool.h"

namespace OXA {

class CAccessVersions;
class CILTranslator;
struct SShaderILState;
struct SShaderInputDescriptor;

// Numbers of code labels. Translators count up from 0; copies of code take theirs from the top, so
// that neither needs to know the other.
class CIRLabelNumbers
{
public:
    static constexpr uint32_t kNone = 0xFFFFFFFF;

    // For every label that a translator placed: fails when it met the copies' labels.
    ErrorCode Note(uint32_t label)
    {
        translated_ = label >= translated_ ? label + 1 : translated_;
        return AcceptIf(label < copied_);
    }
    // kNone when there is no number left.
    uint32_t TakeForCopy() { return translated_ < copied_ ? --copied_ : kNone; }

private:
    uint32_t translated_ = 0;
    uint32_t copied_ = kMostLabels;
};

// Registers that a function reads and writes. The extra ones are flag and index registers.
struct SRegisterUse
{
    explicit SRegisterUse(CObjectAllocator& pool)
        : written(pool), writtenExtra(pool), read(pool), readExtra(pool)
    {
    }
    CTreeBitSet written;
    CTreeBitSet writtenExtra;
    CTreeBitSet read;
    CTreeBitSet readExtra;
};

// What the dataflow analyses record for a function, beside SBlockRegisters.
struct SFunctionRegisters
{
    explicit SFunctionRegisters(CObjectAllocator& pool)
        : alwaysWritten(pool), liveIn(pool), liveOut(pool), results(pool), own(pool), all(pool), outputs(pool)
    {
    }
    CTreeBitSet alwaysWritten; // on every path
    CTreeBitSet liveIn;        // read before it is written, as callers see it
    CTreeBitSet liveOut;       // after some call
    CTreeBitSet results;       // always written, and read after some call
    SRegisterUse own;          // by the function's own instructions
    SRegisterUse all;          // and by all that it calls
    CTreeBitSet outputs;       // handed to the callers by a copy at the exit
    // The outputs get consecutive names, in the order of their registers.
    uint32_t firstOutputName = 0;
    uint32_t callSite = 0; // while callers are renamed: the next one
};

class CIRFunction : public RefCounted
{
public:
    CIRFunction(CIRProgram& program, uint32_t identifier, bool isMain);
    // The source outlives the program.
    CIRFunction(CIRProgram& program, CShaderILFunction& source);
    ~CIRFunction() override;

    // Translates the source and cuts it into blocks.
    ErrorCode Translate();

    CIRProgram& program;
    CShaderILFunction* const source; // null in tests
    const uint32_t identifier;
    const bool isMain; // the program proper, no function that it calls
    RefPtr<CFlowGraph> flowGraph;

    SFunctionRegisters registers;
    Array<CBasicBlock*> callers;            // blocks that call it, as of the last liveness analysis
    RefPtr<CAccessVersions> accessVersions; // null until a pass numbered them
    bool knowsUniformity = false;           // of its instructions, as it was for some pass

    // 0 and false for the main function, and without a source.
    uint32_t GetCallSiteCount() const;
    bool IsRecursive() const;
};

// What analyses found out about the program and still holds. They set their flag; a pass that changes
// the program says what it leaves true, see CPass::Keeps.
struct SValidAnalyses
{
    bool dominators = false; // and post-dominators, in all functions
    bool regions = false;    // the region trees
    bool liveness = false;   // SBlockRegisters and SFunctionRegisters
    bool accessVersions = false;
    // Lifetimes were found, and nothing has lost its purpose since: every instruction serves the program.
    bool allNeeded = false;

    void KeepOnly(const SValidAnalyses& kept)
    {
        dominators &= kept.dominators;
        regions &= kept.regions;
        liveness &= kept.liveness;
        accessVersions &= kept.accessVersions;
        allNeeded &= kept.allNeeded;
    }
};

// A dimension of the thread group, chosen for combining memory accesses along it.
struct SGroupDimensions
{
    static constexpr uint32_t kNone = 4;

    uint32_t chosen = 0;
    uint32_t lowestMarked = kNone;
    bool marked[4] = {};
    // All channels of a thread lie along the marked one. Otherwise the halves of a wide dispatch do, each at
    // another place in the others.
    bool holdsThreads = false;

    void Mark(uint32_t dimension)
    {
        marked[dimension] = true;
        lowestMarked = dimension < lowestMarked ? dimension : lowestMarked;
    }
};

// How the shader was translated, and what passes ask about it.
struct ProgramPath
{
    bool isVec4 = false;           // instructions carry four channels of one object, not one of many
    bool hasHalfRegisters = false; // a register of the thread serves two objects
    uint32_t simdMode = 8;         // 4, 8 or 16 channels
    bool hasDiscard = false;
    uint32_t keptDenormals = 0; // a bit for each OXA_FLOAT_PRECISION whose denormals aren't flushed
    bool setsDenormals = false; // in a block of its own, where the main program begins
    bool hasInfinities = true;  // not in the float mode of Direct3D 9

    SShaderILState* shader = nullptr; // null where a test has none
    const SShaderInputDescriptor* bindings = nullptr;

    bool KeepsDenormals(OXA_FLOAT_PRECISION precision) const
    {
        return (keptDenormals >> static_cast<uint32_t>(precision) & 1) != 0;
    }
};

class CIRProgram : public RefCounted
{
public:
    // An empty program.
    CIRProgram(const PLATFORM_STR& platform, const SHardwareFlags& hardware);
    // Translates the shader of the host. Empty when that fails: the driver then reports the lack of
    // memory. All three outlive the program, or are replaced by Reuse.
    static RefPtr<CIRProgram> Create(ICompileHost& host, CILTranslator& translator,
                                     CTranslationContext& context);
    ~CIRProgram() override;

    ErrorCode EmitNativeCode(CNativeCodeEmitter& emitter);

    // Everything below lives in the pool, so it goes last.
    CObjectAllocator pool;
    const PLATFORM_STR platform;
    const SHardwareFlags hardware;
    const SIRHome home{pool, this->platform, this->hardware};

    ICompileHost* host = nullptr;
    CILTranslator* translator = nullptr;
    CTranslationContext* context = nullptr;
    CNativeCodeEmitter* emitter = nullptr; // that the program's native code will come from
    ProgramPath path;
    SCompileSubject subject;
    SCompileOptions options;

    CDefUseChains chains;
    CIRFeatures features;
    CIRLabelNumbers labels;
    // Payload registers, as opcode DeclarePayloadRegister. The context appends to them.
    LinkedList<CIRInstruction> declarations;

    bool isEnding = false; // and with it the pool

    // OpenCL keeps calls and returns in blocks of their own, and values are not reused around them.
    bool isOpenCL = false;
    // Clients may bind one buffer or texture for reading, and as a view that the program writes.
    bool mayWriteResources = false;

    Array<RefPtr<CIRFunction>> functions;               // the first one is the main program
    Array<RefPtr<CIRFunction>> embedded;                // put into the main program at labels that name them
    HashMap<uint32_t, RefPtr<CIRFunction>> subroutines; // put in where they are called, by identifier

    // The first of so many fresh ones, for a pass.
    uint32_t NewRegister(uint32_t count = 1);

    // Makes the functions known by identifier, once all are there.
    ErrorCode IndexFunctions();
    // Never the main program; null when no function has that identifier. Functions that nothing uses are not
    // translated.
    CIRFunction* FindFunctionById(uint32_t identifier) const { return called_.Get(identifier); }

    // The instruction that a pass visits. Taken out of its block, it stays here until the visit is over.
    const CIRInstruction* visited = nullptr;
    RefPtr<CIRInstruction> removedWhileVisited;

    // --- What passes tell each other.
    SValidAnalyses valid;
    uint32_t simdWidth = 0;           // of the dispatch: 8, 16 or 32; 0 on the vec4 path
    CTreeBitSet extraRegisters{pool}; // those that extra operands name, as of the last liveness analysis
    WordSetStore liveSets;            // holds the words of SBlockRegisters
    bool allowsLinearScan = true;
    // Operands name values, not yet places in the register file: nothing can be emitted.
    bool awaitsRegisters = false;
    bool hasNumberedRegisters = false; // as allocators want them
    SGroupDimensions groupDimensions;

    // --- A SIMD16 pixel compile starts from what its SIMD8 compile kept.
    bool isReused = false;
    LinkedList<CIRInstruction> savedDeclarations;
    uint32_t savedRegisterCount = 0;
    // To where it stays, and its merges are apart. Otherwise the SIMD16 compile does both.
    bool savedCodeHasMoved = false;
    bool savedCodeIsNeeded = false; // all of it, as SValidAnalyses tells
    bool HasWidenedForm() const { return savedRegisterCount != 0; }
    void Reuse(CILTranslator& translator, CTranslationContext& context);

    // One function without branches.
    bool IsSingleBlock() const
    {
        return functions.Size() == 1 && functions[0] && functions[0]->flowGraph->BlockCount() == 1;
    }

    // For Create.
    ErrorCode Initialize();

private:
    void Attach(CILTranslator& translator, CTranslationContext& context);
    ErrorCode DeclareReturnRegisters();
    ErrorCode TranslateSubroutines();
    ErrorCode TranslateList(const CShaderILFunctionList* list, Array<RefPtr<CIRFunction>>& translated);
    RefPtr<CIRFunction> TranslateFunction(ErrorCode& status, CShaderILFunction& source);

    HashMap<uint32_t, CIRFunction*> called_; // all functions but the main program, by identifier
};

} // namespace OXA
