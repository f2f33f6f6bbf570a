// The functions of a shader: its main program and its subroutines, each with a program of its own,
// and who calls whom.
#pragma once

#include "il/program.h"
#include "support/arrays.h"
#include "support/ref_ptr.h"

#include <algorithm>

namespace OXA {

class CShaderDebugLocationInfo;

// A shader keeps the kinds 0 to 2 in its first function list, and each other kind in one of its own.
enum class ILFunctionKind : uint32_t
{
    Main = 0,
    Subroutine = 1,
    Forwarder = 2,     // makes one interface call, and nothing else, for all that call it
    InterfaceBody = 3, // reached through interface calls only
    Entry = 4,         // a further entry of the kernel, such as the phase of a multi-rate pixel shader
    Shared = 5,        // stands in the code of each function, see ILOpcode::Kind5FunctionCall
};

class CShaderILFunction : public RefCounted
{
public:
    // What is known about the calls among a shader's functions. The rewriting of programs fills it
    // and starts it over whenever calls change.
    struct CallGraph
    {
        bool analyzed = false;
        bool recursive = false; // lies on a cycle of calls
        bool reachesRecursion = false;
        bool reachable = false; // from the function that the analysis started with
        bool mayCall = false;   // when it runs, fewer calls than allowed lead there: see GuardCallDepth
        uint32_t callsAbove = UINT32_MAX; // on the longest way there that GuardCallDepth has found
        uint32_t depthBelow = 0;
        uint32_t callSites = 0;
        Array<CShaderILFunction*> callers;
        Array<CShaderILFunction*> callees;
    };

    // Both are empty without memory. `locations` belongs to the shader.
    static RefPtr<CShaderILFunction> Create(SHADER_VERSION_TYPE version, ILFunctionKind kind, uint32_t number,
                                            const CShaderDebugLocationInfo* locations);
    // A further entry; the parameter is the rate or mode that it is for.
    static RefPtr<CShaderILFunction> CreateVariant(SHADER_VERSION_TYPE version, uint32_t parameter,
                                                   uint32_t number,
                                                   const CShaderDebugLocationInfo* locations);

    CShaderILFunction(ILFunctionKind kind, uint32_t number, uint32_t parameter,
                      const CShaderDebugLocationInfo* locations);
    ErrorCode Initialize(SHADER_VERSION_TYPE version);

    ILFunctionKind Kind() const { return kind_; }
    void SetKind(ILFunctionKind kind) { kind_ = kind; }
    uint32_t Number() const { return number_; }
    uint32_t Parameter() const { return parameter_; }
    const CShaderDebugLocationInfo* Locations() const { return locations_; }
    // The position in its list.
    uint32_t Index() const { return index_; }
    void SetIndex(uint32_t index) { index_ = index; }

    // The program with its instructions as objects; null when there is no memory to unpack it.
    CShaderInstructionList* GetInstructions();
    uint32_t Length() const { return instructions_ ? instructions_->GetInstructionCount() : 0; }
    // Leaves only the packed form of the program.
    ErrorCode Pack() { return instructions_ ? instructions_->Pack() : ErrorCode::Success; }
    // Puts a rewritten program in the place of the old one.
    void SetInstructions(RefPtr<CShaderInstructionList> instructions);

    CallGraph& Calls() { return calls_; }
    const CallGraph& Calls() const { return calls_; }
    void ResetCalls();

    // Notes in this function and in all that it calls what lies below them.
    void AnalyzeCallDepth();

private:
    // How deep calls lead.
    struct Depth
    {
        uint32_t deepest = 0;
        bool reachesRecursion = false;
    };

    // The walk keeps its place in the functions themselves: no stack grows with the program.
    struct Visit
    {
        bool active = false;
        uint32_t depth = 0; // calls that lead here
        uint32_t nextCallee = 0;
        CShaderILFunction* caller = nullptr;
        // The first function of the chain that calls from here lead back to.
        CShaderILFunction* cycleStart = nullptr;
        Depth found;
    };

    ~CShaderILFunction() override;

    void Enter(CShaderILFunction* caller, uint32_t depth);
    Depth Leave();
    void NoteCall(const Depth& found, CShaderILFunction* cycleStart);
    CShaderILFunction* ActiveCycleStart();

    ILFunctionKind kind_;
    uint32_t number_;
    uint32_t parameter_;
    uint32_t index_ = 0;
    RefPtr<CShaderInstructionList> instructions_;
    const CShaderDebugLocationInfo* locations_;
    CallGraph calls_;
    Visit visit_;
};

class CShaderILFunctionList : public RefCounted
{
public:
    static RefPtr<CShaderILFunctionList> Create() { return MakeRef<CShaderILFunctionList>(); }

    ErrorCode AddFunction(const RefPtr<CShaderILFunction>& function);

    uint32_t Size() const { return functions_.Size(); }
    // Null beyond the end.
    CShaderILFunction* GetFunction(uint32_t index) const
    {
        return index < Size() ? functions_[index].Get() : nullptr;
    }
    // The function last added under a number. The main function has none.
    CShaderILFunction* FindFunction(uint32_t number) const;

private:
    // Sorted, on the heap: a shader may be released on another thread than the one that compiled
    // it, which maps don't allow.
    struct NumberedFunction
    {
        uint32_t number;
        uint32_t index;
    };
    static bool IsBefore(const NumberedFunction& a, const NumberedFunction& b) { return a.number < b.number; }

    Array<RefPtr<CShaderILFunction>> functions_;
    Array<NumberedFunction> byNumber_;
};

} // namespace OXA
