// A shader object: one shader of a client, from its first declaration to any number of compiles.
//
// A front end creates the class of the stage, declares registers and adds instructions:
//
//     shader->DeclareInput(0, SHADER_USAGE::Position, SHADER_MASK::XYZW);
//     shader->Current().temporaries->Declare(0);
//     status = shader->AddInstruction(move);
//
// A compile takes the object's lock, lets the compiler object prepare the program and hands it to a driver.
#pragma once

#include "il/debug_location_info.h"
#include "il/il_state.h"
#include "output_common.h"
#include "profiling_info.h"
#include "shader/compile_defaults.h"
#include "support/system.h"

namespace OXA {

class ByteReader;
class ByteWriter;
class CShaderCompiler;

class CShader : public RefCounted
{
public:
    const SHADER_TYPE stage;
    const SHADER_VERSION_TYPE version;
    CShaderCompiler* compiler; // outlives its shaders; OpenCL attaches it when the program is complete
    SShaderInputDescriptor bindings;
    RefPtr<SShaderILState> program;

    SystemLock compileLock;                                    // see CCompileLock
    OPTIMIZER_LEVEL optimizerLevel = OPTIMIZER_LEVEL::Default; // of the last compile
    SCompileControls controls;                                 // likewise
    RefPtr<CShaderDebugLocationInfo> locations;
    SShaderProfilingInfo profiling = {};
    uint64_t hashCode = 0;
    bool clientFlag = false;
    bool needsPrecise = false;            // OpenGL: no rewrite may change the program's rounding
    Array<SUAVSubstitute> uavSubstitutes; // by UAV, up to the last one

    // Room for the program. Stages add their own declarations.
    virtual ErrorCode Initialize();

    // --- Front ends write the program through these. Stages note what they need to know.
    virtual void DeclareInput(uint32_t reg, SHADER_USAGE usage, SHADER_MASK channels,
                              uint32_t usageIndex = 0);
    virtual void DeclareOutput(uint32_t reg, SHADER_USAGE usage, SHADER_MASK channels,
                               uint32_t usageIndex = 0);
    // Where inputs, outputs, temporaries and instructions go: a hull shader has several programs. Resources,
    // samplers and buffers are always declared in `program`.
    virtual SShaderILState& Current() { return *program; }
    // Appends a copy. A location has the line in its low 24 bits and the column above; 0 when it isn't known.
    virtual ErrorCode AddInstruction(CShaderInstruction& instruction, uint32_t location = 0,
                                     uint32_t fileIndex = 0);

    // Errors in the kernel can be traced back to the client's text, or are to be.
    bool HasDebugLocations() const { return profiling.mode != ProfilingMode::None || !locations->IsEmpty(); }

    // Clients know options and controls by number. Fails for numbers that none has.
    ErrorCode SetCompileOption(uint32_t option, uint32_t value);
    ErrorCode SetCompileControl(uint32_t control, uint32_t value);
    // The defaults of a compile, under what the client set. Controls stay in the shader.
    void FillOptions(bool isVec4, SCompileOptions& options) const;
    void FillControls();

    // --- instrumentation.cpp: what a client has measured, see SShaderProfilingInfo.
    // Front ends call it before they translate an instruction of the client's program.
    virtual ErrorCode BeginSourceInstruction();
    // For programs that come complete: positions count their instructions.
    ErrorCode InsertInstrumentationMarkers();

    // --- shader_stream.cpp: the stored form of vertex, geometry and pixel shaders that are not compiled
    // yet. No entry point calls them so far. A writer without room counts the bytes.
    ErrorCode Store(ByteWriter& bytes) const;
    // Into a shader of the same stage and version that declares nothing yet. What fails leaves a part behind.
    ErrorCode Restore(ByteReader& bytes);

    // --- validation.cpp, analysis.cpp: the first and the last step of the program's preparation.
    // Checks every instruction and notes in the program what it uses.
    virtual ErrorCode PrepareStage();
    ErrorCode ValidateInstruction(const CShaderInstruction& instruction) const;
    virtual void RecordInstructionUsage(const CShaderInstruction& instruction);
    // The stage's own rules, once all instructions are known.
    virtual ErrorCode FinishCompile() { return ErrorCode::Success; }
    // Fills uavSubstitutes, for hardware that can't read all formats.
    ErrorCode FindUavSubstitutes();
    // Ends all changes to the declarations.
    virtual ErrorCode PackDeclarations();
    // Constants may reach the kernel in registers.
    virtual bool CheckStageLimits() { return true; }

    // The declaration of a kind of register that resources of any sort have; null where the stage has none.
    virtual const CShaderDecl* FindDeclaration(ILRegister kind) const
    {
        return program->FindBoundDeclaration(kind);
    }
    // The program uses a register that only some stages have.
    virtual bool HasStageRegister(ILRegister, uint32_t /*number*/, bool /*isIndexed*/) const { return false; }

protected:
    CShader(SHADER_TYPE stage, SHADER_VERSION_TYPE version, CShaderCompiler* compiler,
            const SShaderInputDescriptor& bindings);
    CShader(const CShader& source); // for phases of hull shaders
    ~CShader() override;

private:
    SCompileProperties DescribeCompile(bool isVec4) const;
    bool IsNextCounterAt(uint32_t sourceInstruction) const;

    CClientSettings<SCompileOptions> clientOptions_;
    CClientSettings<SCompileControls> clientControls_;
    uint32_t sourceInstructions_ = 0;
    uint32_t nextCounter_ = 0;
};

// Held during a compile. A second compile of the same object does not wait: it answers the status at once.
class CCompileLock
{
public:
    explicit CCompileLock(CShader& shader) : lock_(shader.compileLock), isHeld_(lock_.TryEnter()) {}
    ~CCompileLock()
    {
        if (isHeld_)
            lock_.Leave();
    }
    CCompileLock(const CCompileLock&) = delete;
    CCompileLock& operator=(const CCompileLock&) = delete;

    ErrorCode Status() const { return SuccessIf(isHeld_, ErrorCode::Busy); }

private:
    SystemLock& lock_;
    bool isHeld_;
};

} // namespace OXA
