// Compiles compute shaders: to one kernel, for 8, 16 or 32 lanes at a time.
//
// The more lanes a thread has, the fewer threads a group takes, and the hardware must hold all threads of a
// group that wait for each other. Within that, the driver tries the width first that should be fastest, and
// goes on to a narrower one when the program turns out to need too many registers.
#pragma once

#include "driver/compile_driver.h"
#include "shader/compute_payload.h"

#include <optional>

namespace OXA {

class CComputeShader;
class CPayloadLayout;
struct SComputeCompileState;
struct SComputeProperties;

class CComputeCompileDriver : public CCompileDriver
{
public:
    // Compiles. Empty when that fails. The state outlives the driver. A width leaves no choice.
    static RefPtr<CComputeCompileDriver> Create(CComputeShader& shader, const SComputeCompileState& state,
                                                uint32_t onlyWidth = 0);
    CComputeCompileDriver(CComputeShader& shader, const SComputeCompileState& state);
    ErrorCode Initialize(uint32_t onlyWidth);

    // --- What was built.
    uint32_t width = 0;
    SKernelFigures figures;
    CChunkBuffer& Code();
    // Lanes of a group; 0 when nobody knows them.
    uint32_t GroupSize() const;
    // Whether threads of this width would have to wait for others of their group.
    bool Synchronizes(uint32_t lanes) const;

    const CLaneNumbers laneNumbers;
    Array<SRuntimeValue> runtimeValues;
    bool swapsGroups = false;
    bool ownRegistersFirst = false; // see the output record
    uint32_t driverValues = 0;      // registers that the client's driver fills
    uint32_t constantPairs = 0;     // registers with constants

    ErrorCode LayoutPayloadRegisters(CTranslationContext& context, CRegisterClasses* classes) override;
    ErrorCode JoinPlainKernel(CCompileDriver& plain) override;

protected:
    RefPtr<CTranslationContext> CreateContext() override;
    RefPtr<CILTranslator> CreateTranslator(CTranslationContext& context) override;

private:
    static constexpr uint32_t kWidths = 3; // 8, 16 and 32 lanes

    // --- compute_width.cpp
    struct WidthChoice
    {
        uint32_t needed; // for all threads to fit into the hardware
        uint32_t first;  // to try
    };
    uint32_t MostThreads() const;
    uint32_t MostThreadsSomewhere(uint32_t lanes) const;
    bool HasRoom(uint32_t lanes) const;
    uint32_t LeastWidth() const;
    uint32_t NeededWidth() const;
    WidthChoice ChooseWidth() const;
    bool AllowsWidth(uint32_t lanes) const;

    ErrorCode Build(uint32_t lanes, bool isRequired);
    bool PutsOwnRegistersFirst() const;

    const CComputeShader& computeShader_;
    const SComputeProperties& properties_;
    const SComputeCompileState& state_;
    CNativeCode codes_[kWidths];
    uint32_t lanes_ = 0; // of the kernel that is being built
};

// Has the plain kernel, too, for threads that a client doesn't want to measure. Empty when that fails.
RefPtr<CComputeCompileDriver> CompileComputeKernels(CComputeShader& shader,
                                                    const SComputeCompileState& state);

} // namespace OXA
