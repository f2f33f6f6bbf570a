#include "shared/native_text.h"

#include "native/decoder.h"
#include "native/opcode_table.h"
#include "shared/text_writer.h"

#include <bit>

namespace OXA {

namespace {

template <size_t N>
const char* NameOf(const char* const (&names)[N], uint32_t code)
{
    return code < N ? names[code] : "?";
}

constexpr const char* kTypes[] = {"u32", "s32", "u16", "s16", "u8", "s8", "f64", "f32", "u64", "s64", "f16"};
constexpr const char* kImmediateTypes[] = {"u32",  "s32", "u16", "s16", "8xu4", "4xf8",
                                           "8xs4", "f32", "u64", "s64", "f64",  "f16"};
constexpr const char* kConditions[] = {"none", "equal",      "not-equal", "greater",  "greater-equal",
                                       "less", "less-equal", "?",         "overflow", "?"};
constexpr const char* kMathFunctions[] = {"?",
                                          "reciprocal",
                                          "log2",
                                          "exp2",
                                          "square-root",
                                          "reciprocal-square-root",
                                          "sine",
                                          "cosine",
                                          "?",
                                          "divide",
                                          "power",
                                          "?",
                                          "quotient",
                                          "remainder",
                                          "divide-macro",
                                          "reciprocal-square-root-macro"};
constexpr const char* kTargets[] = {"none",          "?",
                                    "sampler",       "gateway",
                                    "read-port",     "render-target",
                                    "stage-data",    "thread-end",
                                    "surface-group", "buffer-read-port",
                                    "memory",        "interpolation-weights",
                                    "surface",       "surface-group-second"};
constexpr const char* kPredicates[] = {"",   "",      ".x",    ".y",     ".z",     ".w",     ".any4",
                                       ".?", ".any8", ".all8", ".any16", ".all16", ".any32", ".all32"};
constexpr const char* kArchitectureRegisters[] = {
    "null",    "address", "accumulator", "flag",  "enabled", "a80.",  "a96.",  "state",
    "control", "notify",  "ip",          "a176.", "time",    "a208.", "a224.", "scratch"};

class InstructionText : public TextWriter
{
public:
    InstructionText(const CNativeDecoder& decoder, char* buffer, size_t capacity)
        : TextWriter(buffer, capacity), decoder_(decoder)
    {
    }

    size_t Write()
    {
        const NativeOpcodeInfo& opcode = GetOpcodeInfo(decoder_.Family(), decoder_.Opcode());
        AddPredicate();
        Add("%s", opcode.name);
        AddFunction(opcode);
        if (decoder_.GetSaturate())
            Add(".sat");
        Add("(%u)", decoder_.GetChannels());
        AddOperands(opcode);
        AddOptions(opcode);
        return Length();
    }

private:
    void Separate()
    {
        Add("%s", hasOperand_ ? ", " : " ");
        hasOperand_ = true;
    }
    void AddFlag() { Add("f%u.%u", decoder_.GetFlagRegister() >> 1, decoder_.GetFlagRegister() & 1); }

    void AddPredicate()
    {
        const auto control = static_cast<uint32_t>(decoder_.GetPredicateControl());
        if (!control)
            return;
        Add("(%s", decoder_.GetPredicateInverse() ? "!" : "");
        AddFlag();
        Add("%s) ", NameOf(kPredicates, control));
    }

    // What the field that condition modifier, math function and message target share says.
    void AddFunction(const NativeOpcodeInfo& opcode)
    {
        const auto code = static_cast<uint32_t>(decoder_.GetCondModifier());
        if (decoder_.IsAnySend()) {
            const bool isComposite = decoder_.Family() == RenderCoreFamily::FamD &&
                                     decoder_.GetSendTarget() == MessageTarget::CompositeSurface;
            Add(".%s", isComposite ? "composite-surface" : NameOf(kTargets, code));
        } else if (opcode.opcode == NativeOpcode::Math) {
            Add(".%s", NameOf(kMathFunctions, code));
        } else if (code) {
            Add(".%s.", NameOf(kConditions, code));
            AddFlag();
        }
    }

    void AddOperands(const NativeOpcodeInfo& opcode)
    {
        const bool isJump = HasJumpTarget(opcode.opcode) && opcode.opcode != NativeOpcode::Jump &&
                            decoder_.GetSrcRegFile(0) != RegisterFile::General;
        if (isJump) {
            if (opcode.opcode == NativeOpcode::Call)
                AddDestination();
            Separate();
            Add("jump=%d", static_cast<int32_t>(decoder_.GetJumpTargetField()));
            if (decoder_.GetUpdateTargetField())
                Add(", update=%d", static_cast<int32_t>(decoder_.GetUpdateTargetField()));
            return;
        }
        if (opcode.Has(kDestination))
            AddDestination();
        for (uint32_t source = 0; source < opcode.SourceCount(); ++source)
            if (!(decoder_.IsAnySend() && source == 1 && !decoder_.IsSplitSend()))
                AddSource(source);
        if (decoder_.IsAnySend())
            AddDescriptor();
    }

    void AddRegister(RegisterFile file, uint32_t reg, uint32_t byte, NativeType type)
    {
        const uint32_t size = std::max(GetDataTypeSize(type, 1), 1u);
        if (file == RegisterFile::General)
            Add("r%u.%u", reg, byte / size);
        else if (reg < static_cast<uint32_t>(ArchitectureRegister::Address))
            Add("null");
        else
            Add("%s%u.%u", NameOf(kArchitectureRegisters, reg >> 4), reg & 15, byte / size);
        if (byte % size)
            Add("+%u", byte % size);
    }
    void AddIndirect(uint32_t addressElement, int32_t offset)
    {
        Add("r[address.%u%+d]", addressElement, offset);
    }

    void AddDestination()
    {
        Separate();
        const NativeType type = decoder_.GetDstType();
        if (decoder_.IsDstIndirect())
            AddIndirect(decoder_.GetDstAddressSubreg(), decoder_.GetDstIndirectOffset());
        else
            AddRegister(decoder_.GetDstRegFile(), decoder_.GetDstRegNumber(), decoder_.GetDstSubRegNumber(),
                        type);
        if (HasComponents()) {
            Add(".");
            for (uint32_t component = 0; component < 4; ++component)
                if (decoder_.GetDstWriteMask() >> component & 1)
                    Add("%c", "xyzw"[component]);
        } else {
            Add("<%u>", decoder_.GetDstHorzStride());
        }
        Add(":%s", NameOf(kTypes, static_cast<uint32_t>(type)));
    }

    void AddSource(uint32_t source)
    {
        Separate();
        const RegisterFile file = decoder_.GetSrcRegFile(source);
        if (file == RegisterFile::Immediate) {
            AddImmediate(decoder_.GetImmediateType(source));
            return;
        }
        const NativeType type = decoder_.GetSrcType(source);
        const bool hasModifiers = !decoder_.IsSplitSend();
        if (hasModifiers && decoder_.GetSrcNegate(source))
            Add("-");
        const char* bar = hasModifiers && decoder_.GetSrcAbsolute(source) ? "|" : "";
        Add("%s", bar);
        if (decoder_.IsSrcIndirect(source))
            AddIndirect(decoder_.GetSrcAddressSubreg(source), decoder_.GetSrcIndirectOffset(source));
        else
            AddRegister(file, decoder_.GetSrcRegNumber(source), decoder_.GetSrcSubRegNumber(source), type);
        if (HasComponents())
            AddSwizzle(source);
        else if (!decoder_.IsAnySend())
            AddRegion(source);
        Add("%s:%s", bar, NameOf(kTypes, static_cast<uint32_t>(type)));
    }

    void AddSwizzle(uint32_t source)
    {
        const uint8_t swizzle = decoder_.GetSrcSwizzle(source);
        Add(".%c%c%c%c", "xyzw"[swizzle & 3], "xyzw"[swizzle >> 2 & 3], "xyzw"[swizzle >> 4 & 3],
            "xyzw"[swizzle >> 6]);
        if (decoder_.IsSrcReplicated(source) ||
            (!decoder_.IsThreeSource() && decoder_.GetSrcVertStride(source) == VerticalStride::Elements0))
            Add("(replicated)");
    }

    void AddRegion(uint32_t source)
    {
        const VerticalStride vertical = decoder_.GetSrcVertStride(source);
        if (vertical == VerticalStride::AddressPerRow)
            Add("<each;");
        else
            Add("<%u;", ElementsOf(vertical));
        Add("%u,%u>", decoder_.GetSrcWidth(source), decoder_.GetSrcHorzStride(source));
    }

    void AddImmediate(ImmediateType type)
    {
        const uint32_t value = NativeFields::kImmediate.Read(decoder_.Instruction());
        const uint64_t wide =
            static_cast<uint64_t>(value) << 32 | NativeFields::kImmediateLow.Read(decoder_.Instruction());
        const bool isMove64 =
            decoder_.Family() == RenderCoreFamily::FamB && decoder_.Opcode() == NativeOpcode::MoveImmediate64;
        if (isMove64 || type == ImmediateType::F64)
            Add("%.17g", std::bit_cast<double>(wide));
        else if (type == ImmediateType::U64 || type == ImmediateType::S64)
            Add("0x%llx", static_cast<unsigned long long>(wide));
        else if (type == ImmediateType::F32)
            Add("%.9g", static_cast<double>(std::bit_cast<float>(value)));
        else if (type == ImmediateType::S32)
            Add("%d", static_cast<int32_t>(value));
        else if (type == ImmediateType::U16 || type == ImmediateType::S16 || type == ImmediateType::F16)
            Add("0x%x", value & 0xffff); // stored twice
        else
            Add("0x%x", value);
        Add(":%s", isMove64 ? "f64" : NameOf(kImmediateTypes, static_cast<uint32_t>(type)));
    }

    void AddDescriptor()
    {
        if (const std::optional<uint32_t> descriptor = decoder_.GetDescriptor())
            Add(", message 0x%08x (%u registers, returns %u)", *descriptor, decoder_.GetMessageLength(),
                decoder_.GetResponseLength());
        else
            Add(", message in address register");
        if (decoder_.IsExtendedDescriptorInRegister())
            Add(", extended in address register");
        else if (decoder_.IsSplitSend())
            Add(", extended 0x%x (%u registers)", decoder_.GetExtendedDescriptor(),
                decoder_.GetExtendedMessageLength());
    }

    void AddOptions(const NativeOpcodeInfo& opcode)
    {
        bool isFirst = true;
        const auto option = [&](bool isSet, const char* name, uint32_t value = 0) {
            if (!isSet)
                return;
            Add("%s%s", isFirst ? " {" : ", ", name);
            if (value)
                Add("%u", value);
            isFirst = false;
        };
        const uint32_t firstChannel = 8 * decoder_.GetQuarterControl() + 4 * decoder_.GetNibControl();
        option(decoder_.GetMaskControl() == MaskControl::AllChannels, "no-mask");
        option(firstChannel, "channel", firstChannel);
        option(decoder_.GetAccWriteControl(),
               opcode.Has(kFlowControl) ? "branch-control" : "accumulator-write");
        option(decoder_.GetThreadControl() == ThreadControl::KeepWithNext, "keep-with-next");
        option(decoder_.GetThreadControl() == ThreadControl::Switch, "switch");
        const auto dependency = static_cast<uint32_t>(decoder_.GetDependencyControl());
        option(dependency, "dependency", dependency);
        option(decoder_.GetDescriptor().value_or(0) >> 31, "end-of-thread");
        option(NativeFields::kMarker.Read(decoder_.Instruction()), "marked");
        if (!isFirst)
            Add("}");
    }

    bool HasComponents() const
    {
        return decoder_.IsThreeSource() || (decoder_.IsAlign16() && !decoder_.IsSplitSend());
    }

    const CNativeDecoder& decoder_;
    bool hasOperand_ = false;
};

} // namespace

size_t WriteInstructionText(const CNativeDecoder& decoder, char* buffer, size_t capacity)
{
    return InstructionText(decoder, buffer, capacity).Write();
}

} // namespace OXA
