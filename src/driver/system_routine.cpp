#include "driver/system_routine.h"

#include "device/compiler.h"
#include "device/products.h"
#include "driver/output_record.h"
#include "driver/system_routine_code.h"
#include "native/finishing.h"

#include <algorithm>
#include <charconv>
#include <cstring>

namespace OXA {
namespace {

constexpr std::string_view kResourceType = "PESR";

bool Has(SYSTEM_THREAD_MODE_ENUM mode, SYSTEM_THREAD_MODE_ENUM part)
{
    return (static_cast<uint32_t>(mode) & static_cast<uint32_t>(part)) != 0;
}

// Resources are kernels without padding. A name is the platform's code or the start of it, an underscore, and
// a bit for each revision that the kernel serves, in hexadecimal digits: NEB_0006.
bool Serves(std::string_view name, const PLATFORM_STR& platform)
{
    const size_t length = name.find('_');
    if (length == 0 || length == name.npos ||
        !SystemRoutineCode(platform).starts_with(name.substr(0, length)))
        return false;
    const char* const end = name.data() + name.size();
    uint32_t revisions = 0;
    const auto [last, error] = std::from_chars(name.data() + length + 1, end, revisions, 16);
    return error == std::errc() && last == end && (revisions >> platform.revision % 32 & 1) != 0;
}

ErrorCode AppendPrebuiltPart(const PLATFORM_STR& platform, std::span<const SResource> resources,
                             CNativeCode& code)
{
    const auto found = std::ranges::find_if(resources, [&](const SResource& resource) {
        return resource.type == kResourceType && Serves(resource.name, platform);
    });
    if (found == resources.end() || found->content.empty() ||
        found->content.size() % sizeof(SNativeInstruction) != 0)
        return Refused();
    void* const place = code.Bytes().Allocate(static_cast<uint32_t>(found->content.size()));
    if (!place)
        return ErrorCode::OutOfMemory;
    std::memcpy(place, found->content.data(), found->content.size());
    return ErrorCode::Success;
}

// The parts that a routine gets. FamA has the generated one only, whatever the client asks for.
struct SRoutineParts
{
    bool hasGenerated;
    bool hasPrebuilt;
};

SRoutineParts PartsOf(const CShaderCompiler& compiler, SYSTEM_THREAD_MODE_ENUM mode)
{
    const bool isFirst = GenerationOf(compiler.platform) == Generation::FamA;
    return {isFirst || Has(mode, SYSTEM_THREAD_MODE_ENUM::SaveAndRestore),
            !isFirst && Has(mode, SYSTEM_THREAD_MODE_ENUM::PrebuiltKernel)};
}

SSaveArea PlanArea(const CShaderCompiler& compiler, bool isGenerated, uint32_t surface)
{
    constexpr uint32_t kNoEntry = 0xff; // of the binding table
    constexpr uint32_t kThreadBytes = 0x1140;
    constexpr uint32_t kThreadBytesFromFamC = 0x1800;
    constexpr uint32_t kExtraBytes = 0x40000;
    const bool isLong = GenerationOf(compiler.platform) >= Generation::FamC && isGenerated;
    const bool hasExtra = isGenerated && compiler.flags.Has(Workaround::SystemRoutineExtraArea);
    return {surface, surface < kNoEntry, isLong ? kThreadBytesFromFamC : kThreadBytes,
            hasExtra ? kExtraBytes : 0};
}

} // namespace

ErrorCode BuildSystemRoutine(const CShaderCompiler& compiler, SYSTEM_THREAD_MODE_ENUM mode, uint32_t surface,
                             std::span<const SResource> resources, SSystemRoutine& routine)
{
    const auto [hasGenerated, hasPrebuilt] = PartsOf(compiler, mode);
    const SSaveArea area = PlanArea(compiler, hasGenerated, surface);
    routine.threadBytes = area.bytes;
    routine.extraBytes = area.extraBytes;
    const RefPtr<CNativeCodeEmitter> emitter =
        CreateNativeCodeEmitter(compiler.platform, compiler.flags, compiler.hardware);
    if (!emitter)
        return Refused();
    emitter->SetCode(&routine.code);
    CSystemRoutineWriter writer(*emitter, area);

    if (!hasGenerated && !hasPrebuilt)
        writer.Return();

    const bool hasBoth = hasGenerated && hasPrebuilt;
    const uint32_t prebuilt = hasBoth ? routine.code.NewLabel() : kNoLabel;
    if (hasBoth) {
        writer.Choose(prebuilt);
        writer.RestoreFlag();
    }
    if (hasGenerated)
        writer.SaveAndRestore();
    ErrorCode status = writer.Status();
    if (hasBoth && Ok(status)) {
        status = routine.code.MarkLabel(prebuilt);
        writer.RestoreFlag();
        Merge(status, writer.Status());
    }
    if (hasPrebuilt && Ok(status))
        status = AppendPrebuiltPart(compiler.platform, resources, routine.code);
    if (Ok(status))
        status = routine.code.BindLabels();
    if (Ok(status))
        status = routine.code.WriteDistances(emitter->GetGeneration(), compiler.hardware);
    return Ok(status) ? AppendCodePadding(routine.code.Bytes()) : status;
}

ErrorCode FindSaveSurface(const CShaderCompiler& compiler, uint32_t& surface)
{
    const auto& stages = compiler.layout.stages;
    surface = stages[0].systemRoutine;
    const bool agree = std::ranges::all_of(
        stages, [&](const SStageBindingLayout& stage) { return stage.systemRoutine == surface; });
    return AcceptIf(compiler.hasLayout && agree);
}

ErrorCode CreateSystemThreadKernel(const CShaderCompiler* compiler, SYSTEM_THREAD_MODE_ENUM mode,
                                   uint32_t surface, SSystemThreadKernelOutput*& output)
{
    constexpr uint32_t kPrebuiltBytesPerGroup = 0x110000;
    output = nullptr;
    const bool asksForSaving = Has(mode, SYSTEM_THREAD_MODE_ENUM::SaveAndRestore);
    if (!compiler || (!asksForSaving && !Has(mode, SYSTEM_THREAD_MODE_ENUM::PrebuiltKernel)))
        return Refused();
    if (!asksForSaving)
        surface = kNoSaveSurface;
    else if (surface == kNoSaveSurface && !Ok(FindSaveSurface(*compiler, surface)))
        return ErrorCode::Failure;
    const SHardwareInfo& hardware = compiler->hardware;
    if (asksForSaving && surface > hardware.lastBindingTableIndex)
        return Refused();

    SSystemRoutine routine;
    ErrorCode status = BuildSystemRoutine(*compiler, mode, surface, EmbeddedResources(), routine);
    if (!Ok(status))
        return status;
    auto* const record = static_cast<SSystemThreadKernelOutput*>(AllocateZeroedBytes(sizeof *output));
    if (!record)
        return ErrorCode::OutOfMemory;
    const auto [hasGenerated, hasPrebuilt] = PartsOf(*compiler, mode);
    if (hasPrebuilt)
        record->prebuiltBytes = hardware.groups * kPrebuiltBytesPerGroup;
    if (hasGenerated)
        record->savedBytes =
            routine.threadBytes * CountSaveAreas(GenerationOf(compiler->platform), hardware) +
            routine.extraBytes;
    status = CopyKernel(routine.code.Bytes(), record->kernel, record->kernelBytes);
    output = record;
    if (!Ok(status))
        DeleteSystemThreadKernel(output);
    return status;
}

void DeleteSystemThreadKernel(SSystemThreadKernelOutput*& output)
{
    if (!output)
        return;
    FreeOutputBlock(output->kernel);
    FreeBytes(output);
    output = nullptr;
}

} // namespace OXA
