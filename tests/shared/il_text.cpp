/*
 * Translates between text and shader instructions for tests, one instruction to a line. ParseIL
 * cuts a text into lines and gives those with an instruction to a Parser, which moves one pointer
 * along the line and fills the instruction as it goes; TextOf works the other way, and
 * TextOfFunctions joins the functions of a program. Both directions share the tables of names, so
 * a changed entry changes what is read and what is written. The writer puts flags in a fixed order
 * and shortens swizzles, so texts that differ only in this become equal once parsed and written.
 * Errors are reported as gtest failures and reading goes on, so a bad line still adds an
 * instruction.
 */
#include "shared/il_text.h"

#include "il/il_state.h"
#include "il/instruction_fields.h"
#include "shared/enumerator_names.h"

#include <algorithm>
#include <bit>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <gtest/gtest.h>
#include <sstream>
#include <string_view>

namespace OXA::TestTools {
namespace {

// One row of a table that is searched by value when writing and by text when reading.
template <class Value>
struct Name
{
    Value value;
    const char* text;
};

// The position of a name is the number of its opcode: ReadHeader turns a position into an opcode,
// and NameOf uses an opcode as the index.
constexpr const auto& kOpcodeNames = kEnumeratorNames<ILOpcode, kILOpcodeCount>;

// ReadHeader tries one word against the comparisons, tests, types and scopes in turn, so a word
// has to be unique across these tables or the earlier table takes it.
constexpr Name<ILComparison> kComparisons[] = {
    {ILComparison::Greater, "Greater"},           {ILComparison::Equal, "Equal"},
    {ILComparison::GreaterEqual, "GreaterEqual"}, {ILComparison::Less, "Less"},
    {ILComparison::NotEqual, "NotEqual"},         {ILComparison::LessEqual, "LessEqual"},
};
constexpr Name<ILTest> kTests[] = {{ILTest::Zero, "Zero"}, {ILTest::NonZero, "NonZero"}};

constexpr Name<SHADER_RESOURCE_TYPE> kTypes[] = {
    {SHADER_RESOURCE_TYPE::Buffer, "Buffer"},          {SHADER_RESOURCE_TYPE::Texture1D, "1D"},
    {SHADER_RESOURCE_TYPE::Texture1DArray, "1DArray"}, {SHADER_RESOURCE_TYPE::Texture2D, "2D"},
    {SHADER_RESOURCE_TYPE::Texture2DArray, "2DArray"}, {SHADER_RESOURCE_TYPE::Texture3D, "3D"},
    {SHADER_RESOURCE_TYPE::TextureCube, "Cube"},
};

// "cb" before "c", "stencil" before "s", "pair" before "p".
constexpr Name<ILRegister> kRegisters[] = {
    {ILRegister::CycleCounter, "cycles"},
    {ILRegister::CoverageMask, "coverage"},
    {ILRegister::StencilReference, "stencil"},
    {ILRegister::StageValue, "stage"},
    {ILRegister::PairedValue, "pair"},
    {ILRegister::ConstantBuffer, "cb"},
    {ILRegister::Temporary, "r"},
    {ILRegister::Temporary, "x"},
    {ILRegister::Input, "v"},
    {ILRegister::Output, "o"},
    {ILRegister::Constant, "c"},
    {ILRegister::Predicate, "p"},
    {ILRegister::Resource, "t"},
    {ILRegister::Sampler, "s"},
    {ILRegister::UAV, "u"},
    {ILRegister::SharedMemory, "g"},
    {ILRegister::PrimitiveID, "primitive"},
    {ILRegister::GeometryInstanceID, "instance"},
    {ILRegister::PatchConstant, "patch"},
    {ILRegister::PatchOutput, "shared"},
    {ILRegister::OutputControlPoint, "cp"},
    {ILRegister::OutputControlPointID, "point"},
    {ILRegister::ForkInstanceID, "fork"},
    {ILRegister::DomainPoint, "domain"},
    {ILRegister::ThreadID, "thread"},
    {ILRegister::PrivateMemory, "m"},
    {ILRegister::AnyMemory, "any"},
    {ILRegister::Pointer, "pointer"},
};
// What Synchronise waits for.
constexpr Name<ILScope::Value> kScopes[] = {
    {ILScope::ThreadsInGroup, "group"}, {ILScope::SharedMemory, "shared"},
    {ILScope::GroupUAVMemory, "uavs"},  {ILScope::GlobalUAVMemory, "allUavs"},
    {ILScope::Ordered, "ordered"},      {ILScope::Fence, "fence"},
};
// The position of a letter is the number of its channel, for reading and for writing.
constexpr char kChannels[] = "xyzw";

// Returns the first row that matches, or null when the value has no name. Temporary has two rows,
// so it is found as "r"; RegisterText picks "x" itself.
template <class Value, size_t kCount>
const char* NameOf(const Name<Value> (&names)[kCount], Value value)
{
    for (const Name<Value>& name : names)
        if (name.value == value)
            return name.text;
    return nullptr;
}
// Leaves value untouched when nothing matches, so callers may read it only after true.
template <class Value, size_t kCount>
bool FindByName(const Name<Value> (&names)[kCount], const std::string& text, Value& value)
{
    for (const Name<Value>& name : names)
        if (name.text == text) {
            value = name.value;
            return true;
        }
    return false;
}

// --- Reading

class Parser
{
public:
    // Keeps its own copy of the line, because at_ points into it. Members are initialised in the
    // order of their declaration, so line_ has to stay declared before at_.
    explicit Parser(const std::string& line) : line_(line), at_(line_.c_str()) {}

    // Reads the parts in the order in which they stand: predicate, operation with flags,
    // destinations, "=", sources, "#" number. The opcode decides how many operands are expected,
    // so the header has to be known before them.
    void Read(CShaderInstruction& il)
    {
        // ReadHeader sets single fields of the header instead of replacing it, which keeps the
        // hasPredicate set here.
        ReadPredicate(il);
        ReadHeader(il);
        const SShaderOpcodeToken& header = il.GetHeader();
        uint32_t sources = GetOpcodeNumSources(header);
        if (header.opcode == ILOpcode::Printf) { // a format, and numbers
            // A copy of what the text has set so far, put back after InitVariable so that opcode
            // and flags are those of the line whatever that call leaves in the header.
            const SShaderOpcodeToken before = header;
            // The number of sources is the commas after "=" plus one: "= 3, r0.x, r1.x" has two
            // commas and so three sources. The line needs its "=", and operands have to be single
            // values, as the commas inside a vector would be counted too.
            sources = 1 + static_cast<uint32_t>(std::ranges::count(std::string(std::strchr(at_, '=')), ','));
            EXPECT_TRUE(Ok(il.InitVariable(2, sources)));
            il.GetHeader() = before;
            for (uint32_t s = 0; s < sources; ++s)
                il.SetPrintfDataType(s, s == 0 ? 3 : 1);
        }
        for (uint32_t d = 0; d < GetOpcodeNumDestinations(header); ++d) {
            if (d > 0)
                Expect(",");
            ReadDestination(il, d);
        }
        if (GetOpcodeNumDestinations(header) != 0)
            Expect("=");
        for (uint32_t s = 0; s < sources; ++s) {
            if (s > 0)
                Expect(",");
            ReadSource(il, s);
        }
        // Comes after the sources, because ReadSource stores a whole new token for source 0, and
        // that token is where TextOf looks for hasAddressOffsets.
        if (hasOffsets_)
            il.SetSourceAddressOffset(offsets_[0], offsets_[1], offsets_[2]);
        if (Skip("#")) {
            const uint32_t number = ReadNumber();
            // "#3" is label 3 for an opcode that has a label, and stream number 3 for others.
            OpcodeHasLabel(il.GetHeader()) ? il.SetLabel(number) : il.SetAddressableStreamOutNo(number);
        }
        // Spaces at the end are fine; anything else, such as one operand more than the opcode
        // takes, is an error.
        SkipSpace();
        if (*at_)
            Fail("leaves a rest");
    }

private:
    // Only the space character counts, not tabs.
    void SkipSpace()
    {
        while (*at_ == ' ')
            ++at_;
    }
    // Moves past text if it comes next, after spaces. On a mismatch only the spaces are consumed,
    // so callers can try one alternative after another. There is no check for the end of a word: a
    // text that has to end there carries its own space, as in "half ".
    bool Skip(const char* text)
    {
        SkipSpace();
        const size_t length = std::strlen(text);
        if (std::strncmp(at_, text, length) != 0)
            return false;
        at_ += length;
        return true;
    }
    // On a mismatch the position stays where it is and reading continues, so one mistake can cause
    // several reports for a line.
    void Expect(const char* text)
    {
        if (!Skip(text))
            Fail(text);
    }
    // Shows the whole line and then the part not yet read, which marks the place of the error. The
    // failure doesn't stop the test.
    void Fail(const char* why) { ADD_FAILURE() << line_ << "\n" << at_ << ": " << why; }

    // Takes a sign, and moves at_ behind the number. A negative number wraps, -2 to 0xFFFFFFFE,
    // and callers that want a signed value cast it back to -2. Without digits the result is 0 and
    // at_ stays.
    uint32_t ReadNumber() { return static_cast<uint32_t>(std::strtol(at_, const_cast<char**>(&at_), 10)); }
    // Gives the bits of an immediate: "2" is the integer 2, while "1.5" is the float with the bits
    // 0x3FC00000. The point makes the difference, so it has to follow the leading digits directly,
    // before any exponent.
    uint32_t ReadValue()
    {
        SkipSpace();
        const char* end = at_;
        // strchr also finds the zero that ends its string, so the test of *end is what stops the
        // loop at the end of the line.
        while (std::strchr("+-0123456789", *end) && *end)
            ++end;
        if (*end != '.')
            return ReadNumber();
        return std::bit_cast<uint32_t>(std::strtof(at_, const_cast<char**>(&at_)));
    }
    // Stops at the first character that is neither letter nor digit, so "ReturnConditional.Zero"
    // gives the operation and leaves the point for the flags. Empty if no such character comes
    // next.
    std::string ReadWord()
    {
        SkipSpace();
        std::string word;
        while (std::isalnum(*at_))
            word += *at_++;
        return word;
    }

    // Reads "(p0.x)" or "(!p0.x)" in front of the operation. A line without "(" there has no
    // predicate.
    void ReadPredicate(CShaderInstruction& il)
    {
        if (!Skip("("))
            return;
        SShaderSourceRegisterToken predicate;
        predicate.negate = Skip("!");
        ReadRegister(predicate);
        predicate.swizzle = ReadSwizzle();
        il.GetHeader().hasPredicate = true;
        il.SetPredicateRegister(predicate);
        Expect(")");
    }

    void ReadHeader(CShaderInstruction& il)
    {
        SShaderOpcodeToken& header = il.GetHeader();
        const auto name = std::ranges::find(kOpcodeNames, ReadWord());
        if (name == kOpcodeNames.end())
            return Fail("unknown operation");
        header.opcode = static_cast<ILOpcode>(name - kOpcodeNames.begin());
        // Flags may come in any order. Scopes add up, so ".group.shared" sets both, while for a
        // comparison, test or type the last one wins.
        while (Skip(".")) {
            const std::string word = ReadWord();
            ILComparison comparison;
            ILTest test;
            SHADER_RESOURCE_TYPE type;
            ILScope::Value scope;
            if (FindByName(kComparisons, word, comparison))
                header.comparison = comparison;
            else if (FindByName(kTests, word, test))
                header.test = test;
            else if (FindByName(kTypes, word, type))
                il.SetResourceType(type);
            else if (FindByName(kScopes, word, scope))
                header.scope |= scope;
            else if (word == "precise")
                header.precise = true;
            else if (word == "status")
                header.returnsMappingStatus = true;
            else if (word == "offset")
                ReadOffsets();
            else
                Fail("unknown flag");
        }
    }

    // "(3,-2,1)"
    void ReadOffsets()
    {
        hasOffsets_ = true;
        // The first round expects "(" and the others ",": for "(3,-2,1)" the loop takes "(3",
        // ",-2" and ",1", and the closing bracket is left for the line after it.
        for (int32_t& offset : offsets_) {
            Expect(&offset == offsets_ ? "(" : ",");
            offset = static_cast<int32_t>(ReadNumber());
        }
        Expect(")");
    }

    // Sets only kind and number, for source and destination tokens alike. On false the token is
    // unchanged and nothing but spaces is consumed, which lets ReadSource and ReadIndex go on to
    // try a number.
    template <class Token>
    bool ReadRegister(Token& token)
    {
        SkipSpace();
        // The digit after the name is part of the match: "pair0" isn't taken for "p", since an "a"
        // follows it. "x1" and "r1" give the same kind and number; the index that follows is what
        // marks an array.
        for (const Name<ILRegister>& name : kRegisters)
            if (const size_t length = std::strlen(name.text);
                std::strncmp(at_, name.text, length) == 0 && std::isdigit(at_[length])) {
                at_ += length;
                token.kind = name.value;
                token.number = ReadNumber();
                return true;
            }
        return false;
    }

    // The point has to follow directly, without a space. Fills only the first entries and returns
    // how many: ".xz" gives 0 and 2 and returns 2. Reads at most four channels, and returns 0 if
    // there are none.
    uint32_t ReadChannels(uint32_t (&channels)[kChannelCount])
    {
        uint32_t count = 0;
        if (*at_ != '.')
            return 0;
        for (++at_; *at_ && std::strchr(kChannels, *at_) && count < kChannelCount; ++at_)
            channels[count++] = static_cast<uint32_t>(std::strchr(kChannels, *at_) - kChannels);
        return count;
    }
    uint32_t ReadSwizzle()
    {
        uint32_t channels[kChannelCount] = {};
        const uint32_t count = ReadChannels(channels);
        if (count == 0)
            return SShaderSwizzle::XYZW;
        // The last channel given fills the rest: ".x" becomes xxxx and ".xy" becomes xyyy.
        // SwizzleText relies on this when it shortens.
        for (uint32_t c = count; c < kChannelCount; ++c)
            channels[c] = channels[count - 1];
        return SShaderSwizzle::Of(channels[0], channels[1], channels[2], channels[3]);
    }

    // "[r1.x+2]" or "[half r1.x+2]"
    template <class Token, class SetRegister, class SetOffset>
    void ReadIndex(Token& token, SetRegister setRegister, SetOffset setOffset)
    {
        // The flags go into the token, while register and offset go to the callbacks, because the
        // instruction has different setters for destinations, sources and vertices. A token
        // without "[" is left as it is.
        if (*at_ != '[')
            return;
        ++at_;
        SShaderSourceRegisterToken index;
        index.precision = ReadPrecision();
        if (ReadRegister(index)) {
            int32_t element = 0;
            // The index may itself be an element of an array, as in "x1[x0[3].x]"; that inner
            // element can only be a constant, here 3.
            if (*at_ == '[') {
                ++at_;
                element = static_cast<int32_t>(ReadNumber());
                index.hasIndirectOffset = true;
                Expect("]");
            }
            index.swizzle = ReadSwizzle();
            token.hasIndirect = true;
            setRegister(index, element);
        }
        // Covers "[5]", where no register was found, as well as "+2" or "-2" after a register,
        // since ReadNumber takes the sign. With "[r1.x]" the bracket closes at once and there is
        // no offset.
        if (*at_ != ']') {
            token.hasIndirectOffset = true;
            setOffset(static_cast<int32_t>(ReadNumber()));
        }
        Expect("]");
    }

    // The space belongs to the word and is consumed with it, in the form that PrecisionText
    // writes.
    ILPrecision ReadPrecision()
    {
        return Skip("half ") ? ILPrecision::Bits16 : Skip("byte ") ? ILPrecision::Bits8 : ILPrecision::Full;
    }

    void ReadDestination(CShaderInstruction& il, uint32_t d)
    {
        SShaderDestinationRegisterToken token;
        token.saturate = Skip("sat ");
        token.precision = ReadPrecision();
        // Replaces the whole token, so a "sat" or a precision in front of "null" is dropped.
        if (Skip("null"))
            token = {ILRegister::Null, 0, SShaderWriteMask::None};
        else if (!ReadRegister(token))
            Fail("no register");
        ReadIndex(
            token,
            [&](const auto& index, int32_t element) {
                il.SetDestinationIndirectRegister(d, index);
                il.SetDestinationIndirectRegisterOffset(d, element);
            },
            [&](int32_t offset) { il.SetDestinationIndirectOffset(d, offset); });
        uint32_t channels[kChannelCount];
        if (const uint32_t count = ReadChannels(channels)) {
            // Starts from nothing, as the mask of a new token is what stands for a register
            // without channels. ".xz" gives 1 | 4 = 5; order and repetition don't matter.
            token.writeMask = 0;
            for (uint32_t c = 0; c < count; ++c)
                token.writeMask |= 1u << channels[c];
        }
        // Stored last, because the index and the mask still change the local token.
        il.SetDestinationRegister(d, token);
    }

    void ReadSource(CShaderInstruction& il, uint32_t s)
    {
        SShaderSourceRegisterToken token;
        // A "-" may belong to a register or to a number, which shows only once ReadRegister has
        // tried. This is the place to return to.
        const char* begin = at_;
        token.precision = ReadPrecision();
        token.negate = Skip("-");
        token.absolute = Skip("|");
        if (!ReadRegister(token)) {
            const ILPrecision precision = token.precision;
            // For "half -1.5" the "-" has already been consumed as a negation. Going back and
            // reading the precision again leaves "-1.5" whole for ReadValue.
            at_ = begin;
            ReadPrecision();
            ReadImmediate(il, s);
            // Has to follow ReadImmediate, which stores a token of its own without this precision.
            il.GetSourceRegister(s).precision = precision;
            return;
        }
        ReadIndex(
            token,
            [&](const auto& index, int32_t element) {
                il.SetSourceIndirectRegister(s, index);
                il.SetSourceIndirectRegisterOffset(s, element);
            },
            [&](int32_t offset) { il.SetSourceIndirectOffset(s, offset); });
        ReadVertex(il, s, token);
        token.swizzle = ReadSwizzle();
        // The bars enclose index, vertex and swizzle, and the sign stands outside them: "-|r1.x|".
        if (token.absolute)
            Expect("|");
        il.SetSourceRegister(s, token);
    }

    // "@[r1.x+2]", in the same form as an index
    void ReadVertex(CShaderInstruction& il, uint32_t s, SShaderSourceRegisterToken& token)
    {
        if (!Skip("@"))
            return;
        // Only a carrier for the flags of ReadIndex. They are then moved to hasAccess and
        // hasAccessOffset, so the index of the register itself, already in token, isn't
        // overwritten.
        SShaderSourceRegisterToken vertex;
        ReadIndex(
            vertex,
            [&](const auto& index, int32_t element) {
                il.SetSourceAccessRegister(s, index);
                il.SetSourceAccessRegisterOffset(s, element);
            },
            [&](int32_t offset) { il.SetSourceAccessOffset(s, offset); });
        token.hasAccess = vertex.hasIndirect;
        token.hasAccessOffset = vertex.hasIndirectOffset;
    }

    // Reads either one value or a bracket with a value for each of the four channels. A single
    // value is read once and copied to all channels.
    void ReadImmediate(CShaderInstruction& il, uint32_t s)
    {
        const bool isVector = Skip("(");
        uint32_t values[kChannelCount];
        for (uint32_t c = 0; c < kChannelCount; ++c) {
            if (isVector && c > 0)
                Expect(",");
            values[c] = isVector || c == 0 ? ReadValue() : values[0];
            il.SetSourceImmediateValue(s, c, &values[c]);
        }
        if (isVector)
            Expect(")");
        // The number of an immediate is its count of values, 1 or 4. SourceText goes by it to
        // write one value or a bracket.
        il.SetSourceRegister(s, {ILRegister::Immediate, isVector ? kChannelCount : 1});
    }

    const std::string line_;
    // The next character to read, inside line_.
    const char* at_;
    bool hasOffsets_ = false; // of texels, which the sources that come later take
    int32_t offsets_[3] = {};
};

// --- Writing

std::string ValueText(uint32_t value)
{
    constexpr int32_t kSmall = 1 << 16;
    const auto integer = static_cast<int32_t>(value);
    // The bits don't tell their type, so size decides: numbers between -65536 and 65536, both
    // excluded, are written as integers and others as floats. 0x3F000000 becomes "0.5", 0xFFFFFFFF
    // becomes "-1", and the float 0.0 is written as "0".
    if (integer > -kSmall && integer < kSmall)
        return std::to_string(integer);
    char text[32];
    std::snprintf(text, sizeof(text), "%g", std::bit_cast<float>(value));
    // "%g" writes 1.0 as "1", which would be read as an integer, so ".0" is added. The "n" in the
    // set leaves "nan" and "inf" without it.
    return std::strpbrk(text, ".en") ? text : std::string(text) + ".0";
}

// As short as it can be read back.
std::string SwizzleText(SShaderSwizzle swizzle)
{
    if (swizzle == SShaderSwizzle::XYZW)
        return "";
    // Drops repetitions at the end, but keeps one channel: xyyy loses two and becomes ".xy", xxxx
    // becomes ".x".
    uint32_t count = kChannelCount;
    while (count > 1 && swizzle[count - 1] == swizzle[count - 2])
        --count;
    std::string text = ".";
    for (uint32_t c = 0; c < count; ++c)
        text += kChannels[swizzle[c]];
    return text;
}

template <class Token>
std::string RegisterText(const Token& token)
{
    if (token.kind == ILRegister::Null)
        return "null";
    // Arrays and plain temporaries share one kind, so an index is the only sign of an array.
    const bool isArray =
        token.kind == ILRegister::Temporary && (token.hasIndirect || token.hasIndirectOffset);
    const char* name = isArray ? "x" : NameOf(kRegisters, token.kind);
    return (name ? name : "?") + std::to_string(token.number);
}

template <class Token>
std::string PrecisionText(const Token& token)
{
    // Indexed by the number of the precision, so the order has to follow the enumerators.
    constexpr const char* kNames[] = {"", "half ", "byte ", ""};
    return kNames[static_cast<uint32_t>(token.precision)];
}

// Writes "[r1.x+2]", "[r1.x]" or "[5]", depending on which of the two flags are set, or nothing if
// neither is. The element counts only if the index register has an offset of its own.
template <class Token>
std::string IndexText(const Token& token, const SShaderSourceRegisterToken& index, int32_t element,
                      int32_t offset)
{
    if (!token.hasIndirect && !token.hasIndirectOffset)
        return "";
    std::string text = "[";
    if (token.hasIndirect)
        text += PrecisionText(index) + RegisterText(index) +
                (index.hasIndirectOffset ? "[" + std::to_string(element) + "]" : "") +
                SwizzleText(index.Swizzle());
    // A negative offset brings its own sign, as in "[r1.x-2]".
    if (token.hasIndirect && token.hasIndirectOffset && offset >= 0)
        text += "+";
    return text + (token.hasIndirectOffset ? std::to_string(offset) : "") + "]";
}

std::string SourceText(const CShaderInstruction& il, uint32_t s)
{
    const SShaderSourceRegisterToken& token = il.GetSourceRegister(s);
    if (token.kind == ILRegister::Immediate) {
        if (token.number == 1)
            return PrecisionText(token) + ValueText(il.GetSourceImmediateValue(s, 0));
        std::string text = PrecisionText(token) + "(";
        for (uint32_t c = 0; c < kChannelCount; ++c)
            text += (c ? ", " : "") + ValueText(il.GetSourceImmediateValue(s, c));
        return text + ")";
    }
    std::string text = RegisterText(token) +
                       IndexText(token, il.GetSourceIndirectRegister(s),
                                 il.GetSourceIndirectRegisterOffset(s), il.GetSourceIndirectOffset(s)) +
                       SwizzleText(token.Swizzle());
    if (token.absolute)
        text = "|" + text + "|";
    // The sign goes on after the bars and the precision in front of both, the order in which
    // ReadSource takes them.
    return PrecisionText(token) + ((token.negate ? "-" : "") + text);
}

std::string DestinationText(const CShaderInstruction& il, uint32_t d)
{
    const SShaderDestinationRegisterToken& token = il.GetDestinationRegister(d);
    std::string text =
        std::string(token.saturate ? "sat " : "") + PrecisionText(token) + RegisterText(token) +
        IndexText(token, il.GetDestinationIndirectRegister(d), il.GetDestinationIndirectRegisterOffset(d),
                  il.GetDestinationIndirectOffset(d));
    if (token.writeMask == SShaderWriteMask::XYZW)
        return text;
    // An empty mask leaves only the point, so a null destination is written as "null.".
    // ReadDestination accepts this, as ReadChannels consumes the lone point and finds no channels.
    text += ".";
    for (uint32_t c = 0; c < kChannelCount; ++c)
        if (token.Writes(c))
            text += kChannels[c];
    return text;
}

} // namespace

std::string_view NameOf(ILOpcode opcode) { return kOpcodeNames[static_cast<uint32_t>(opcode)]; }

// Adds to what the list already holds. Separators are skipped like empty lines, so a text with
// several functions ends up in this one list.
void ParseIL(const std::string& text, CShaderInstructionList& program)
{
    std::istringstream lines(text);
    for (std::string line; std::getline(lines, line);) {
        // In a line of spaces nothing is found, and erasing up to npos empties it, so it is
        // skipped below.
        line.erase(0, line.find_first_not_of(' '));
        if (line.empty() || line.starts_with("--"))
            continue;
        CShaderInstruction il;
        Parser(line).Read(il);
        EXPECT_TRUE(Ok(program.AddInstruction(il))) << line;
    }
}

// The order here is that of Parser::Read, with the flags always in the same sequence. Comparisons
// and tests without a name in the tables are left out.
std::string TextOf(const CShaderInstruction& il)
{
    const SShaderOpcodeToken& header = il.GetHeader();
    std::string text;
    if (header.hasPredicate)
        text = std::string("(") + (il.GetPredicateRegister().negate ? "!" : "") +
               RegisterText(il.GetPredicateRegister()) + SwizzleText(il.GetPredicateRegister().Swizzle()) +
               ") ";
    text += NameOf(header.opcode);
    if (const char* comparison = NameOf(kComparisons, header.comparison))
        text += std::string(".") + comparison;
    if (const char* test = NameOf(kTests, header.test))
        text += std::string(".") + test;
    // The type is asked for only if the header says that there is one.
    if (const char* type = header.hasResourceType ? NameOf(kTypes, il.GetResourceType()) : nullptr)
        text += std::string(".") + type;
    for (const Name<ILScope::Value>& scope : kScopes)
        if (header.scope & scope.value)
            text += std::string(".") + scope.text;
    if (header.precise)
        text += ".precise";
    if (header.returnsMappingStatus)
        text += ".status";
    if (il.GetSourceRegister(0).hasAddressOffsets)
        text += ".offset(" + std::to_string(il.GetSourceAddressOffsetU()) + "," +
                std::to_string(il.GetSourceAddressOffsetV()) + "," +
                std::to_string(il.GetSourceAddressOffsetW()) + ")";
    for (uint32_t d = 0; d < GetOpcodeNumDestinations(header); ++d)
        text += (d ? ", " : " ") + DestinationText(il, d);
    if (GetOpcodeNumDestinations(header) != 0)
        text += " =";
    // The count comes from the instruction and not from the opcode alone, as a Printf has as many
    // sources as its line gave it.
    for (uint32_t s = 0; s < ILInstructionFields::NumSources(il); ++s)
        text += (s ? ", " : " ") + SourceText(il, s);
    if (OpcodeHasLabel(header))
        text += " #" + std::to_string(il.GetLabel());
    return text;
}

// One line for each instruction, each with its line end. If Unpack fails this is reported, and the
// loop still runs.
std::string TextOf(CShaderInstructionList& program)
{
    EXPECT_TRUE(Ok(program.Unpack()));
    std::string text;
    for (uint32_t i = 0; i < program.GetInstructionCount(); ++i)
        text += TextOf(*program.GetInstruction(i)) + "\n";
    return text;
}

std::string TextOfFunctions(SShaderILState& program)
{
    std::string text;
    // An entry may be null, which the loop condition checks before it asks for the size.
    for (const RefPtr<CShaderILFunctionList>& list : program.functions)
        for (uint32_t f = 0; list && f < list->Size(); ++f)
            text += (text.empty() ? "" : "--\n") + TextOf(*list->GetFunction(f)->GetInstructions());
    return text;
}

} // namespace OXA::TestTools
