#include "shared/ir_text.h"

#include "ir/classes/control/phi.h"
#include "ir/type_codes.h"
#include "shared/text_writer.h"

namespace OXA {
namespace {

constexpr const char* kTypes[] = {"",   "f16", "f32", "f64", "s8", "s16", "s32", "s64",
                                  "u8", "u16", "u32", "u64", "b8", "b16", "b32", "b64"};
constexpr const char* kPackings[] = {"", "/word", "/byte", "/any"};
constexpr char kComponents[] = "xyzw";

class InstructionText : public TextWriter
{
public:
    using TextWriter::TextWriter;

    void Write(const CIRInstruction& ir)
    {
        const char* name = TraitsOf(ir.opcode).name;
        Add("%s(%u)", name ? name : "?", ir.width);
        for (uint32_t i = 0; i < ir.AllDestinationCount(); ++i) {
            Separate(i, ir.DestinationCount());
            AddDestination(ir.Destination(i));
        }
        if (ir.AllSourceCount() != 0)
            Add(" =");
        if (ir.IsPhi())
            AddWays(As<CIRPhi>(ir));
        for (uint32_t i = 0; i < ir.AllSourceCount() && !ir.IsPhi(); ++i) {
            Separate(i, ir.SourceCount());
            AddSource(ir.Source(i), IsTied(ir, i));
        }
        AddMarks(ir);
    }

private:
    static bool IsTied(const CIRInstruction& ir, uint32_t source)
    {
        return source - ir.GetRegularSourceCount() < ir.TiedSourceCount() ||
               source >= ir.AllSourceCount() - ir.TiedExtraSourceCount();
    }

    void Separate(uint32_t index, uint32_t regularCount)
    {
        Add("%s", index == regularCount ? "; " : index == 0 ? " " : ", ");
    }

    // Several may share a source, but the text tells what arrives from each predecessor.
    void AddWays(const CIRPhi& phi)
    {
        for (uint32_t way = 0; way < phi.WayCount(); ++way) {
            Separate(way, phi.SourceCount() != 0 ? phi.WayCount() : 0);
            AddSource(phi.FromWay(way), false);
        }
    }

    void AddRegister(const SIROperand& operand)
    {
        if (!operand.IsRegister())
            Add("-");
        else if (operand.span == 1)
            Add("r%u", operand.reg);
        else
            Add("r%u..%u", operand.reg, operand.reg + operand.span - 1);
    }

    void AddMask(uint32_t mask)
    {
        Add(".");
        for (uint32_t component = 0; component < 4; ++component)
            if (mask >> component & 1)
                Add("%c", kComponents[component]);
    }

    void AddStorage(const SIROperand& operand)
    {
        Add("%s%s", kPackings[static_cast<uint32_t>(operand.packing)], operand.halfStride ? "/half" : "");
    }

    void AddDestination(const SIRDestination& destination)
    {
        AddRegister(destination);
        if (destination.writeMask != kAllComponents)
            AddMask(destination.writeMask);
        if (destination.type != IRDataType::None)
            Add(":%s", kTypes[static_cast<uint32_t>(destination.type)]);
        AddStorage(destination);
        if (destination.saturate)
            Add(".sat");
    }

    void AddSource(const SIRSource& source, bool tied)
    {
        if (tied) {
            Add("old ");
            AddRegister(source);
            if (source.TiedMask() != kAllComponents)
                AddMask(source.TiedMask());
            return;
        }
        Add("%s%s", source.negate ? "-" : "", source.absolute ? "|" : "");
        if (source.isImmediate)
            Add("0x%x", source.Immediate());
        else
            AddRegister(source);
        if (source.elementSelected && source.elementScaled)
            Add("<%u>[0]", source.element); // a part of the first dword
        else if (source.elementSelected)
            Add("[%u]", source.element);
        else if (source.quadReplicated)
            Add("[%u..%u]", source.element, source.element + 3u);
        else if (source.elementScaled)
            Add("<%u>", source.element); // a part of each dword
        if (source.swizzle != kIdentitySwizzle) {
            Add(".");
            for (uint32_t component = 0; component < 4; ++component)
                Add("%c", kComponents[SwizzleComponent(source.swizzle, component)]);
        }
        AddStorage(source);
        Add("%s", source.absolute ? "|" : "");
    }

    void AddMarks(const CIRInstruction& ir)
    {
        if (ir.channelGroup != 0)
            Add(" {group %u}", ir.channelGroup);
        if (ir.noMask)
            Add(" {no-mask}");
        if (ir.precise)
            Add(" {precise}");
        if (ir.IsPredicated())
            Add(" {%spredicated}", ir.GetPredicateInverse() ? "inversely " : "");
        else if (ir.GetPredicateInverse())
            Add(" {inverse}"); // of the flag that it reads
        if (ir.GetComparison() != Comparison::None)
            Add(" {%s}", NameOf(ir.GetComparison()));
    }
};

} // namespace

const char* NameOf(Comparison comparison)
{
    constexpr const char* kNames[] = {"none", "greater",   "equal",         "greater or equal",
                                      "less", "not equal", "less or equal", "7"};
    return kNames[static_cast<uint32_t>(comparison) & 7];
}

size_t WriteInstructionText(const CIRInstruction& instruction, char* buffer, size_t capacity)
{
    InstructionText text(buffer, capacity);
    text.Write(instruction);
    return text.Length();
}

} // namespace OXA
