/*
 * Builds a kernel for a vertex shader and runs it in an emulated thread, handing back what each
 * object wrote. Compile prepares the shader under a lock and has Driver build the code, with Stage
 * supplying the declarations, prologue and epilogue around the translated program; RunObjects then
 * fills the registers, runs the thread and reads the results from memory. Three places must agree
 * on the payload: what Stage declares, the order in which Driver lays it out, and the order in
 * which RunObjects writes it. The epilogue and RunObjects likewise share one formula for where an
 * output lies. Compile has to succeed before RunObjects is called.
 */
#include "shared/scalar_compile.h"

#include "driver/compile_driver.h"
#include "driver/payload_layout.h"
#include "ir/classes/message/surface_access.h"
#include "ir/program/scalar_contexts.h"
#include "shared/kernel/rules.h"
#include "translate/payload_registers.h"
#include "translate/scalar/translator.h"

#include <cstring>
#include <gmock/gmock.h>

namespace OXA::TestTools {
namespace {

// Four components of four bytes. An output takes 32 such slots, one for each object at the
// greatest width, whatever the actual width is, so its offset doesn't depend on the number of
// channels.
constexpr uint32_t kObjectBytes = 16; // of an output
constexpr uint32_t kOutputBytes = 32 * kObjectBytes;
// Shares the numbering of the program's own inputs, so a program under test must not declare input
// 31 itself.
constexpr uint32_t kPlaces = 31; // the input that says where an object writes its outputs

template <class Declaration, class Visit>
void ForEachDeclared(const Declaration& declared, const Visit& visit)
{
    // Goes upwards and skips gaps. The layout and the register writes in RunObjects both rely on
    // this order to meet at the same registers.
    for (uint32_t i = 0; declared.GetCount() != 0 && i <= declared.GetMaxNumber(); ++i)
        if (declared.IsDeclared(i))
            visit(i);
}

SPayloadItem InputItem(uint32_t input, uint32_t component, uint32_t half)
{
    // Both halves of one input share its number and differ in the last field: component 2 is item
    // 2 in the first half and item 6 in the second.
    return {PayloadKind::ScalarVertexInput, input, 4 * half + component};
}

} // namespace

// The stage has memory of a thread group, which other vertex shaders lack.
class ScalarCompile::Shader : public CVertexShader
{
public:
    using CVertexShader::CVertexShader;
    const CShaderDecl* FindDeclaration(ILRegister kind) const override
    {
        return kind == ILRegister::SharedMemory ? program->sharedMemory.Get()
                                                : CVertexShader::FindDeclaration(kind);
    }
};

// --- The stage

class ScalarCompile::Stage : public CILTranslator
{
public:
    // The base class has stored the setup by the time Registers() reads it, so context_ can be
    // bound here.
    Stage(const STranslationSetup& setup) : CILTranslator(setup), context_(Registers()) {}

    ErrorCode Initialize() override
    {
        scalar_ = CScalarTranslator::Create(setup, *this);
        // One address per channel: at 32 channels that is two halves of two registers each, at 8
        // channels a single register.
        places_ = context_.translated.Take(context_.halves * context_.registersPerValue);
        return SuccessIf(scalar_.Get(), ErrorCode::OutOfMemory);
    }
    ErrorCode PrepareInputRegisters() override { return PlaceScalarArrays(context_, *setup.program); }
    CNamedLabels* GetProgramLabels() override { return &programLabels_; }
    ErrorCode DeclarePayloadRegisters() override
    {
        // Each item declared here needs a place of the same size in
        // Driver::LayoutPayloadRegisters, so a new one has to be added to both, and to RunObjects.
        ErrorCode status = ErrorCode::Success;
        const uint32_t span = context_.registersPerValue;
        context_.DeclareSpecialRegister(status, {PayloadKind::ThreadHeader}, context_.threadHeader());
        ForEachDeclared(*setup.program->constantRegisters, [&](uint32_t i) {
            context_.DeclareSpecialRegister(status, {PayloadKind::ScalarVertexConstants, i},
                                            context_.constants(i));
        });
        Merge(status, DeclarePreparedRegisters(context_, *setup.bindings, false));
        for (uint32_t half = 0; half < context_.halves; ++half) {
            ForEachDeclared(*setup.program->inputs, [&](uint32_t i) {
                for (uint32_t component = 0; component < 4; ++component)
                    context_.DeclareSpecialRegister(status, InputItem(i, component, half),
                                                    context_.inputs(i, component, half, 0), span);
            });
            context_.DeclareSpecialRegister(status, InputItem(kPlaces, 0, half), places_ + half * span, span);
        }
        return status;
    }

protected:
    ErrorCode TranslateInstruction(const CShaderInstruction& il, CIRBlock& block) override
    {
        return scalar_->TranslateInstruction(il, block);
    }
    ErrorCode EmitPrologue(CIRBlock& block) override
    {
        CIRBuilder ir(block, setup.simdMode, scalar_->DispatchedChannels());
        ScalarOperation op(*scalar_, ir);
        EmitDenormModeSetup(setup, *this, ir);
        // Has to come before the program's own instructions, which may read inputs by an index.
        StoreIndexedInputs(op);
        if (context_.returnStackSize != 0)
            ir.Op(IROpcode::ReturnStackInitialise).Src(context_.returnStack());
        return ir.Status();
    }
    ErrorCode EmitEpilogue(CIRBlock& block) override
    {
        CIRBuilder ir(block, setup.simdMode, scalar_->DispatchedChannels());
        ScalarOperation op(*scalar_, ir);
        // Outputs written by an index are brought back first, since the writes below take them
        // from their registers.
        LoadIndexedOutputs(op);
        const uint32_t span = context_.registersPerValue;
        // Counts in units of a whole output: 1024 / 512 = 2, so the first output begins right
        // behind the bytes left to the program.
        uint32_t output = kGroupBytes / kOutputBytes;
        const SurfaceAccess access{.resource = ILRegister::SharedMemory};
        ForEachDeclared(*setup.program->outputs, [&](uint32_t i) {
            for (uint32_t half = 0; half < context_.halves; ++half) {
                // Only 32 channels have a second half. It starts at channel 16, which is group 2
                // when groups are eight channels wide.
                const auto group = static_cast<uint8_t>(2 * half);
                const uint32_t address = context_.translated.Take(span);
                // The object's place plus the start of the output. Object 20 has place 320, so its
                // first output goes to 320 + 2 * 512 = 1344.
                ir.Op(IROpcode::ScalarAddU32, {.registers = span})
                    .ChannelGroup(group)
                    .Dst(address)
                    .Src(places_ + half * span)
                    .Src(IRValue::Immediate(output * kOutputBytes));
                CIRStep write = ir.Op(IROpcode::SurfaceWriteShared, {.registers = span, .surface = &access});
                write.ChannelGroup(group).Src(address);
                for (uint32_t component = 0; component < 4; ++component)
                    write.Src(context_.outputs(i, component, half, 0));
            }
            // Advances per declared output, not by its number: with outputs 0 and 3 declared, the
            // latter takes the second slot. RunObjects sizes and reads the memory by the same
            // count.
            ++output;
        });
        // Without a mask, so that the thread ends whichever channels are enabled.
        ir.Op(IROpcode::EndOfThread).NoMask().Src(context_.threadHeader());
        return ir.Status();
    }

private:
    CScalarTranslationContext& Registers() const
    {
        return static_cast<CScalarTranslationContext&>(setup.context);
    }

    CScalarTranslationContext& context_;
    RefPtr<CScalarTranslator> scalar_;
    CNamedLabels programLabels_;
    uint32_t places_ = 0;
};

// --- The compile

class ScalarCompile::Driver : public CCompileDriver
{
public:
    Driver(CShader& shader, uint32_t channels) : CCompileDriver(shader), channels_(channels) {}
    ErrorCode Initialize() { return BuildKernel({.simdWidth = channels_, .channels = Width()}); }

    ErrorCode LayoutPayloadRegisters(CTranslationContext& context, CRegisterClasses* classes) override
    {
        // The order is a contract with RunObjects: header, constants, prepared values, then for
        // each half all inputs by component, followed by the places. At 16 channels with one
        // input, a half takes 4 * 2 + 2 = 10 registers.
        CPayloadLayout payload(context, program_);
        payload.Place({PayloadKind::ThreadHeader});
        payload.PlaceConstants(PayloadKind::ScalarVertexConstants);
        payload.PlacePreparedValues(shader_.bindings);
        const auto& registers = static_cast<CScalarTranslationContext&>(context);
        for (uint32_t half = 0; half < registers.halves; ++half) {
            ForEachDeclared(*program_.inputs, [&](uint32_t i) {
                for (uint32_t component = 0; component < 4; ++component)
                    payload.Place(InputItem(i, component, half), Width() / 8);
            });
            payload.Place(InputItem(kPlaces, 0, half), Width() / 8);
        }
        return payload.Finish(classes);
    }

protected:
    RefPtr<CTranslationContext> CreateContext() override
    {
        // Gives the number of halves and the registers per value: 1 and 1 for 8 channels, 1 and 2
        // for 16, 2 and 2 for 32.
        return Initialized(
            MakeRef<CScalarTranslationContext>(CountRegisters(), channels_ / Width(), Width() / 8));
    }
    RefPtr<CILTranslator> CreateTranslator(CTranslationContext& context) override
    {
        return Initialized(MakeRef<Stage>(DescribeTranslation(context, false, Width())));
    }

private:
    uint32_t Width() const { return std::min(channels_, 16u); }

    const uint32_t channels_;
};

ScalarCompile::ScalarCompile(RenderCoreFamily family, COMPILER_CLIENT_TYPE client, uint32_t channels,
                             SHADER_VERSION_TYPE version)
    : ProgramCompile(family, client, version), channels(channels)
{
    shader = Initialized(MakeRef<Shader>(compiler.Get(), SShaderInputDescriptor{}, version));
}

ScalarCompile::~ScalarCompile() = default;

ErrorCode ScalarCompile::Compile(OPTIMIZER_LEVEL level)
{
    // IsCompiled looks at this pointer, so dropping it first keeps a failed compile from passing
    // for the previous one.
    driver_.Reset();
    SShaderInputDescriptor& bindings = shader->bindings;
    // The memory's binding goes into whichever layout is in use: that of the input if there is
    // one, otherwise the shader's own, which is then marked as present.
    bindings.hasLayout = !bindings.input;
    (bindings.input ? bindings.input->layout : bindings.layout).threadGroupMemory = kGroupMemory;
    // Held until the function returns, so it covers both the preparation and the build.
    const CCompileLock lock(*shader);
    ErrorCode status = lock.Status();
    if (Ok(status))
        status = compiler->PrepareShader(*shader);
    if (!Ok(status))
        return status;
    shader->optimizerLevel = level;
    driver_ = Initialized(MakeRef<Driver>(*shader, channels));
    if (!driver_)
        return ErrorCode::Failure;
    const auto* code = static_cast<const uint8_t*>(driver_->code.Bytes().Flatten());
    kernel_.assign(code, code + driver_->code.Bytes().Size());
    return ErrorCode::Success;
}

std::vector<ObjectOutputs> ScalarCompile::RunObjects()
{
    constexpr uint32_t kScratch = 0x5400;
    const uint32_t outputs = shader->program->outputs->GetCount();
    SharedUnits units;
    PutResources(units);
    units.sharedMemory = kGroupMemory;
    std::vector<uint8_t>& memory = units.surfaces[kGroupMemory].bytes;
    memory.resize(kGroupBytes + outputs * kOutputBytes);
    units.PutScratch(kScratch, driver_->scratchBytes);
    // With lacksObjects the last three channels stay disabled: 16 channels leave 13 objects and a
    // mask of 0x1FFF. At a full 32 the shift is by zero and all bits remain.
    const uint32_t count = lacksObjects ? channels - 3 : channels;
    NativeThread thread(Kernel(), static_cast<Family>(family), units.Target(), ~0u >> (32 - count));
    thread.halfSpacing = HalfSpacingOf(compiler->platform);
    const KernelsFor chip(KernelChip(compiler->platform, compiler->flags.workarounds));
    FillRegisters(thread);
    units.samplerStates = 0x3000;
    // Sampler states and scratch space are named here by the same offsets that the units were
    // given above, and the two must stay equal.
    thread.SetRegister(0, std::array<uint32_t, 8>{1, 2, 0, *units.samplerStates, 0, kScratch, 0, 0});

    // Register 0 is the header, and from here on reg advances through the payload in the order of
    // Driver::LayoutPayloadRegisters.
    uint32_t reg = 1;
    PutConstants([&](const Vec4& low, const Vec4& high) {
        thread.SetRegister(reg++, {low[0], low[1], low[2], low[3], high[0], high[1], high[2], high[3]});
    });
    for (const std::array<uint32_t, 8>& values : descriptors)
        thread.SetRegister(reg++, values);
    // Writes eight objects per register. Channels without an object get noise in place of a value:
    // with 13 objects, the second register holds objects 8 to 12 and three of noise.
    const auto put = [&](uint32_t firstObject, uint32_t objects, const auto& valueOf) {
        for (uint32_t first = firstObject; first < firstObject + objects; first += 8) {
            std::array<uint32_t, 8> values;
            for (uint32_t i = 0; i < 8; ++i)
                values[i] = first + i < count ? valueOf(first + i) : Noise();
            thread.SetRegister(reg++, values);
        }
    };
    const uint32_t width = std::min(channels, 16u);
    for (uint32_t first = 0; first < channels; first += width) {
        ForEachDeclared(*shader->program->inputs, [&](uint32_t input) {
            for (uint32_t component = 0; component < 4; ++component)
                put(first, width, [&](uint32_t object) {
                    // Even and odd objects take different input sets, so neighbouring channels can
                    // differ. The bits are passed on unconverted.
                    return std::bit_cast<uint32_t>(inputs[input][object % 2][component]);
                });
        });
        put(first, width, [](uint32_t object) { return object * kObjectBytes; });
    }
    thread.Run();
    // Doesn't stop the run: notes fail the test, but the outputs are still collected and returned.
    EXPECT_THAT(thread.notes, testing::IsEmpty());
    samples = std::move(units.samples);
    TakeBuffers(units);

    std::vector<ObjectOutputs> objects(count, ObjectOutputs(outputs));
    // Mirrors the address made in the epilogue. Component 2 of object 5 in the second output is at
    // 1024 + 512 + 80 + 8 = 1624.
    for (uint32_t object = 0; object < count; ++object)
        for (uint32_t output = 0; output < outputs; ++output)
            for (uint32_t component = 0; component < 4; ++component)
                std::memcpy(&objects[object][output][component],
                            &memory[kGroupBytes + output * kOutputBytes + object * kObjectBytes +
                                    component * sizeof(uint32_t)],
                            sizeof(uint32_t));
    return objects;
}

} // namespace OXA::TestTools
