#include "shared/random_ir.h"
#include "shared/draws.h"

#include <algorithm>
#include <utility>
#include <vector>

namespace OXA::TestTools {
namespace {

constexpr uint32_t kAllWritten = 15;
constexpr uint32_t kFirstValues = 6;
// Copies name it, as each channel has its value in two neighbouring elements.
constexpr const char* kWideType = ":s64";

class Generator : Draws
{
public:
    Generator(uint32_t seed, const RandomIROptions& options) : Draws(seed), options_(options) {}
    std::string Run();

private:
    struct Block
    {
        std::string text;
        std::vector<uint32_t> successors;
        uint32_t loopDepth = 0;
    };

    static std::string Name(uint32_t value) { return "r" + std::to_string(value); }
    std::string Define()
    {
        if (options_.hasUniqueNames) {
            values_.push_back(++names_);
        } else { // the one that is chosen becomes the latest
            const auto chosen = values_.begin() + Below(static_cast<uint32_t>(values_.size()));
            std::rotate(chosen, chosen + 1, values_.end());
        }
        return Name(Latest(0));
    }
    // A value of 64 bits has the numbers of two registers.
    static std::string WideName(uint32_t value) { return Name(value) + ".." + std::to_string(value + 1); }
    std::string DefineWide()
    {
        if (!options_.hasUniqueNames && wideValues_.size() == 3) {
            std::rotate(wideValues_.begin(), wideValues_.begin() + 1, wideValues_.end());
        } else {
            wideValues_.push_back(names_ + 1);
            names_ += 2;
        }
        return WideName(wideValues_.back());
    }
    void Split(const std::string& whole)
    {
        const std::string low = Define();
        std::string high = Define();
        while (high == low)
            high = Define();
        Line("ScalarUnpack64 " + low + ", " + high + " = " + whole);
    }
    std::string AnyWide()
    {
        const auto recent = static_cast<uint32_t>(std::min<size_t>(4, wideValues_.size()));
        return WideName(wideValues_[wideValues_.size() - 1 - Below(recent)]);
    }
    std::string Predicate()
    {
        if (!options_.hasPredicates || Below(4) != 0)
            return {};
        const std::string old = Any();
        return ", old " + old + "; " + Name(flag_) + " {predicated}";
    }
    void WideOperation();
    void ByteOperation();
    void Send(const std::string& object, const std::string& sources, uint32_t values);
    void Send();
    void End();
    // So that the same bytes merge, and become floats.
    void EndWithByte()
    {
        if (!options_.hasBytes || Below(2) == 0)
            return;
        const std::string dword = Any();
        Line("UnpackByteThird " + Define() + " = " + dword);
    }
    void Convert(uint32_t value)
    {
        if (options_.hasBytes && Below(2))
            Line("ScalarU32ToF32 " + Define() + " = " + Name(value));
    }
    uint32_t Latest(uint32_t back) const { return values_[values_.size() - 1 - back]; }
    // Mostly something new, so that little of the program is dead.
    std::string Any()
    {
        return Name(Latest(Below(static_cast<uint32_t>(std::min<size_t>(8, values_.size())))));
    }

    void Line(const std::string& line) { blocks_.back().text += "  " + line + "\n"; }
    std::string Opcode(const char* name) const
    {
        return (options_.isVec4 ? "Vec4" : "Scalar") + std::string(name);
    }
    std::string Source();
    void Operation();
    void Branch(uint32_t length, uint32_t depth);
    void Loop(uint32_t length, uint32_t depth);
    void CloseLoop(uint32_t header, const std::string& counter);
    void Body(uint32_t length, uint32_t depth);
    void MergeWide(uint32_t a, uint32_t b)
    {
        if (options_.hasWideValues && options_.hasUniqueNames)
            Line("Phi " + DefineWide() + kWideType + " = " + WideName(a) + ", " + WideName(b));
    }
    uint32_t LatestWide() const { return options_.hasWideValues ? wideValues_.back() : 0; }
    void Merge(uint32_t a, uint32_t b)
    {
        if (options_.hasUniqueNames)
            Line("Phi " + Define() + " = " + Name(a) + ", " + Name(b));
    }
    // A flag for the next jump.
    std::string Test(const std::string& value, const std::string& limit);
    std::string Test(const std::string& value, uint32_t limit) { return Test(value, std::to_string(limit)); }

    uint32_t Last() const { return static_cast<uint32_t>(blocks_.size()) - 1; }
    uint32_t Open(std::vector<uint32_t> from)
    {
        blocks_.push_back({{}, {}, loopDepth_});
        for (const uint32_t block : from)
            blocks_[block].successors.push_back(Last());
        return Last();
    }

    const RandomIROptions options_;
    std::vector<uint32_t> values_;     // that the next instruction may read
    std::vector<uint32_t> wideValues_; // of them the first numbers
    uint32_t names_ = 0;
    uint32_t sharedValues_ = 0; // in a branch, those that the channels of the others have, too
    uint32_t flag_ = 0;         // of predicates
    uint32_t loopDepth_ = 0;
    std::vector<Block> blocks_ = {{}};
};

std::string Components(uint32_t mask)
{
    std::string components;
    for (uint32_t i = 0; i < 4; ++i)
        if (mask >> i & 1)
            components += "xyzw"[i];
    return components;
}

std::string Generator::Source()
{
    if (Below(8) == 0)
        return std::to_string(Below(100));
    if (!options_.isVec4 || Below(3) == 0)
        return Any();
    std::string swizzle = ".";
    for (uint32_t i = 0; i < 4; ++i)
        swizzle += "xyzw"[Below(4)];
    return Any() + swizzle;
}

// Half of them join or part words, so that these are often computed for nothing.
void Generator::WideOperation()
{
    static constexpr const char* kJoins[] = {"Pack64", "Pack64", "S32ToS64", "U32ToS64", "LoadImmediate64"};
    static constexpr const char* kOperations[] = {
        "AddS64",     "AddU64",      "SubtractU64",  "And64",        "Or64",
        "Xor64",      "Not64",       "MaximumS64",   "MinimumS64",   "MaximumU64",
        "MinimumU64", "ShiftLeft64", "ShiftRight64", "ShiftRight64", "MoveS64"};
    static constexpr const char* kCounts[] = {"0", "1", "8", "16", "24", "31", "32", "33", "40", "63"};
    static constexpr const char* kConstants[] = {"0", "0", "1", "255", "0xffffffff"};
    const auto constant = [&] { return std::string(kConstants[Below(std::size(kConstants))]); };
    const uint32_t kind = Below(5);
    if (kind < 2) {
        const std::string join = kJoins[Below(std::size(kJoins))];
        const bool isConstant = join == "LoadImmediate64";
        std::string sources = isConstant || Below(8) == 0 ? constant() : Any();
        if (isConstant || join == "Pack64")
            sources += ", " + (isConstant || Below(2) ? constant() : Any());
        return Line("Scalar" + join + " " + DefineWide() + " = " + sources);
    }
    if (kind == 2)
        return Split(AnyWide());
    const std::string operation = kOperations[Below(std::size(kOperations))];
    std::string sources = AnyWide();
    if (operation.starts_with("Shift"))
        sources += ", " + std::string(kCounts[Below(std::size(kCounts))]);
    else if (operation != "Not64" && operation != "MoveS64")
        sources += ", " + (Below(4) ? AnyWide() : constant());
    const bool isNew = options_.hasUniqueNames || wideValues_.size() < 3;
    const std::string result = DefineWide();
    if (operation == "MoveS64" && Below(2))
        return Line("RegisterMove " + result + kWideType + " = " + sources);
    if (!operation.starts_with("M") && Below(8) == 0) // where the flag says no, an old value stays
        sources += ", old " + (isNew ? WideName(wideValues_.front()) : result) + "; " + Name(flag_) +
                   " {predicated}";
    Line("Scalar" + operation + " " + result + " = " + sources);
}

void Generator::ByteOperation()
{
    static constexpr const char* kOperations[] = {
        "UnpackByteThird",  "UnpackByteThird", "UnpackByteLowest", "ScalarU8ToU32",  "ScalarAnd",
        "ScalarShiftRight", "ScalarU32ToF32",  "ScalarU32ToF32",   "ScalarS32ToF32", "ScalarMove"};
    const std::string operation = kOperations[Below(std::size(kOperations))];
    std::string source = operation == "ScalarMove" ? "0" : Any();
    if (operation == "ScalarAnd")
        source += Below(2) ? ", 255" : ", 0xffff";
    else if (operation == "ScalarShiftRight")
        source += ", " + std::to_string(8 * Below(4));
    if (operation.starts_with("Scalar"))
        source += Predicate();
    Line(operation + " " + Define() + " = " + source);
}

void Generator::Send(const std::string& object, const std::string& sources, uint32_t values)
{
    const std::string payload = Name(names_ + 1) + ".." + std::to_string(names_ + 1 + values);
    names_ += 1 + values;
    Line("ScalarStageWrite " + payload + " = " + object + sources);
}

void Generator::Send()
{
    constexpr uint32_t kValues = 4;
    const auto values = [this] {
        std::string text;
        for (uint32_t i = 0; i < kValues; ++i)
            text += ", " + (Below(4) ? Any() : std::to_string(i));
        return text;
    };
    const std::string object = Any(), sent = values();
    for (const std::string& sources : {Below(2) ? ", 0, 0, 0, 0" + sent : values() + sent, sent + values()})
        Send(object, sources, 2 * kValues);
}

// All channels go the same way.
void Generator::End()
{
    const std::string chosen = Name(++names_);
    Line("ScalarMove " + chosen + " = " + std::to_string(Below(2)));
    Line("If = 0, 0; " + Test(chosen, 1));
    const uint32_t start = Last();
    const std::vector<uint32_t> before = values_;
    for (const uint32_t count : {4 + Below(5), 4 + Below(5)}) {
        Open({start});
        Body(Below(12), 3);
        const std::string object = Any();
        std::string sources;
        for (uint32_t i = 0; i < count; ++i)
            sources += ", " + (options_.inputs != 0 && Below(2) ? Name(1 + Below(options_.inputs)) : Any());
        Send(object, sources, count);
        values_ = before;
    }
}

void Generator::Operation()
{
    if (options_.hasMessages && Below(8) == 0)
        return Send();
    if (options_.hasBytes && Below(3) == 0)
        return ByteOperation();
    if (options_.hasWideValues && Below(2) == 0)
        return WideOperation();
    if (options_.hasBroadcasts && Below(4) == 0) {
        const std::string source = sharedValues_ != 0 ? Name(values_[Below(sharedValues_)]) : Any();
        const bool isQuad = options_.isVec4 && Below(2);
        return Line((isQuad ? "BroadcastQuad " : "BroadcastElement ") + Define() + " = " + source + "[" +
                    std::to_string(isQuad ? 4 * Below(2) : Below(8)) + "]");
    }
    static constexpr const char* kOperations[] = {"AddS32", "Xor", "And", "Or", "MaximumU32", "Move"};
    const std::string operation = kOperations[Below(std::size(kOperations))];
    std::string sources = operation == "Move" ? Source() : Any() + ", " + Source();
    const uint32_t mask = options_.isVec4 && Below(2) ? 1 + Below(kAllWritten) : kAllWritten;
    const size_t lastRegister = sources.rfind('r');
    const bool takesModifiers = operation == "Move" || operation == "AddS32";
    if (options_.hasModifiers && takesModifiers && lastRegister != sources.npos && Below(3) == 0) {
        const bool isSize = Below(2);
        if (isSize)
            sources.insert(std::min(sources.find(',', lastRegister), sources.size()), "|");
        sources.insert(lastRegister, !isSize ? "-" : Below(2) ? "-|" : "|");
    }
    std::string old = Any();
    const std::string predicate = operation == "MaximumU32" ? "" : Predicate();
    const std::string result = Define();
    if (!options_.hasUniqueNames)
        old = result;
    if (mask != kAllWritten)
        sources += ", old " + old + "." + Components(~mask);
    const std::string written = mask == kAllWritten ? "" : "." + Components(mask);
    const char* type = options_.hasModifiers && operation == "Move" ? ":s32" : "";
    Line(Opcode(operation.c_str()) + " " + result + written + type + " = " + sources + predicate);
}

std::string Generator::Test(const std::string& value, const std::string& limit)
{
    const std::string flag = Name(++names_);
    // The components of an object go the same way.
    const std::string component = options_.isVec4 ? ".x" : "";
    Line(Opcode("CompareU32") + " ; " + flag + " = " + value + component + ", " + limit + " {less}");
    return flag;
}

void Generator::Branch(uint32_t length, uint32_t depth)
{
    Line("If = 0, 0; " + Test(Any(), 1 + Below(100)));
    const uint32_t start = Last();
    const std::vector<uint32_t> before = values_, wideBefore = wideValues_;
    const uint32_t sharedBefore = sharedValues_;
    sharedValues_ = sharedBefore != 0 ? sharedBefore : static_cast<uint32_t>(values_.size());
    uint32_t wideResults[2] = {LatestWide(), LatestWide()};
    uint32_t ends[2] = {start, start};
    uint32_t results[2][2] = {{Latest(0), Latest(1)}, {Latest(0), Latest(1)}};
    for (uint32_t arm = Below(2); arm < 2; ++arm) {
        Open({start});
        Body(length / 2, depth + 1);
        if (options_.hasWideValues && Below(2))
            Split(AnyWide()); // so that both words merge
        EndWithByte();
        ends[arm] = Last();
        results[arm][0] = Latest(0);
        results[arm][1] = Latest(1);
        wideResults[arm] = LatestWide();
        values_ = before;
        wideValues_ = wideBefore;
    }
    sharedValues_ = sharedBefore;
    Open({ends[0], ends[1]});
    Merge(results[0][0], results[1][0]);
    Merge(results[0][1], results[1][1]);
    MergeWide(wideResults[0], wideResults[1]);
    const uint32_t merged = Latest(1);
    if (options_.hasWideValues && Below(2))
        Line("ScalarPack64 " + DefineWide() + " = " + Name(Latest(0)) + ", " + Name(Latest(1)));
    Convert(merged);
}

void Generator::CloseLoop(uint32_t header, const std::string& counter)
{
    const uint32_t rounds = 1 + Below(4);
    Line("LoopEndConditional = 0; " +
         Test(counter, options_.partsInLoops ? Name(1) : std::to_string(rounds)));
    const uint32_t latch = Last();
    --loopDepth_;
    Open({latch});
    blocks_[latch].successors.push_back(header);
}

void Generator::Loop(uint32_t length, uint32_t depth)
{
    if (!options_.hasUniqueNames) {
        const std::string counter = Name(++names_);
        Line(Opcode("Move") + " " + counter + " = 0");
        Line("LoopStart");
        ++loopDepth_;
        const uint32_t header = Open({Last()});
        Body(length, depth + 1);
        Line(Opcode("AddS32") + " " + counter + " = " + counter + ", 1");
        CloseLoop(header, counter);
        return;
    }
    EndWithByte();
    const uint32_t start = names_ + 1; // counter, its merge and the merged value get the next names
    Line(Opcode("Move") + " " + Name(start) + " = 0");
    Line("LoopStart");
    const uint32_t initial = Latest(0), initialWide = LatestWide();
    names_ += 3;
    const uint32_t wideMerge = names_ + 1;
    if (options_.hasWideValues)
        DefineWide();
    ++loopDepth_;
    const uint32_t header = Open({Last()});
    const size_t mergeAt = blocks_[header].text.size();
    values_.push_back(start + 2);
    Convert(start + 2);
    Body(length, depth + 1);
    EndWithByte();

    const uint32_t next = ++names_;
    Line(Opcode("AddS32") + " " + Name(next) + " = " + Name(start + 1) + ", 1");
    std::string merges = "  Phi " + Name(start + 1) + " = " + Name(start) + ", " + Name(next) + "\n  Phi " +
                         Name(start + 2) + " = " + Name(initial) + ", " + Name(Latest(0)) + "\n";
    if (options_.hasWideValues)
        merges += "  Phi " + WideName(wideMerge) + kWideType + " = " + WideName(initialWide) + ", " +
                  WideName(LatestWide()) + "\n";
    blocks_[header].text.insert(mergeAt, merges);
    CloseLoop(header, Name(next));
}

void Generator::Body(uint32_t length, uint32_t depth)
{
    while (length > 0) {
        const uint32_t part = std::min(length, 1 + Below(8));
        const uint32_t shape = options_.hasControlFlow && depth < 4 && length > 8 ? Below(4) : 2;
        if (shape == 0)
            Branch(part * 2, depth);
        else if (shape == 1)
            Loop(part, depth);
        else
            for (uint32_t i = 0; i < part; ++i)
                Operation();
        length -= part;
    }
}

std::string Generator::Run()
{
    while (names_ < options_.inputs)
        values_.push_back(++names_);
    for (uint32_t i = 0; i < kFirstValues; ++i) {
        values_.push_back(++names_);
        Line(options_.partsInLoops && i % 2 != 0 ? "ScalarMove " + Name(names_) + " = " + std::to_string(i)
                                                 : "ChannelIndex " + Name(names_));
    }
    const std::string first = Name(Latest(0));
    if (options_.hasWideValues)
        Line("ScalarPack64 " + DefineWide() + " = " + Any() + ", " + Any());
    if (options_.hasWideValues || options_.hasPredicates) {
        Test(Any(), 4);
        flag_ = names_;
    }
    Body(options_.length, 0);
    if (options_.hasWideValues)
        Split(AnyWide());
    for (uint32_t i = 0; i < 2; ++i) {
        std::string result = Name(Latest(i));
        if (options_.isVec4) { // of which one component matters
            const std::string whole = std::exchange(result, Name(++names_));
            Line("Vec4Move " + result +
                 (options_.hasUniqueNames ? ".x = " + whole + ".z, old " + first + ".yzw"
                                          : " = " + whole + ".z"));
        }
        Line("KeepAlive = " + result);
    }
    if (options_.endsInBranches)
        End();

    std::string text;
    for (uint32_t i = 0; i < blocks_.size(); ++i) {
        text += "b" + std::to_string(i);
        if (blocks_[i].loopDepth != 0)
            text += " loop " + std::to_string(blocks_[i].loopDepth);
        for (size_t s = 0; s < blocks_[i].successors.size(); ++s)
            text += (s ? ", b" : " -> b") + std::to_string(blocks_[i].successors[s]);
        text += "\n" + blocks_[i].text;
    }
    return text;
}

} // namespace

std::string RandomIRProgram(uint32_t seed, const RandomIROptions& options)
{
    return Generator(seed, options).Run();
}

} // namespace OXA::TestTools
