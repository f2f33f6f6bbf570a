// Random vertex and pixel shaders that belong together hand values on, where nothing but the records says
// how.
#include "frontend/direct3d9_client.h"
#include "shared/draws.h"
#include "shared/random_programs.h"

#include <algorithm>
#include <set>

namespace OXA::TestTools {
namespace {

// What two vertices have, which the pixels lie between.
struct Value
{
    // The two ends of a line: first belongs to vertex 0 and second to vertex 1, in the order in
    // which Write() fills inputs.
    float first, second;

    // Only position[0] counts, as nothing changes along the other axis. From 0.25 to 0.3125, a
    // position of 0.5 gives 0.28125. Connect() sets up the same line as a slope and a constant.
    float At(const std::array<float, 2>& position) const { return first + (second - first) * position[0]; }
};

enum class Place
{
    Pixel,
    Centroid,
    // ColorOf() takes these from the first vertex if coordinates are flat, and otherwise like
    // those of Pixel.
    State, // where the client wants coordinates
};

// What a vertex shader hands on by one name.
struct Link
{
    // With model 3 this is usage and index, such as "texcoord3". With fixed places it is first the
    // number behind oD or oT, then the register that the pixel shader reads, such as "t3".
    std::string name;
    // The channels are a mask with bit 0 for x and bit 3 for w.
    uint32_t output, channels;
    Place place;
    std::array<Value, 4> values;
};

struct Operand
{
    std::string text;
    std::array<Value, 4> values;
    Vec4 weights;
    Place place;
    // A copy that has only xyz lowers this to 7, so that both the mad and ColorOf() leave w alone.
    uint32_t channels = 15; // of the sum
};

// Turns a mask into a suffix: 5 has bits 0 and 2, which makes ".xz".
std::string TextOf(uint32_t channels)
{
    std::string text = ".";
    for (uint32_t c = 0; c < 4; ++c)
        if (channels >> c & 1)
            text += "xyzw"[c];
    return text;
}

class RandomPair : Draws
{
public:
    explicit RandomPair(uint32_t seed) : Draws(seed)
    {
        // Readers skip links at random and may end up with none, which would test nothing. Then
        // both shaders are made anew. The links and inputs of the failed attempt have to go, or
        // the new vertex shader would declare them too; operands_ is still empty here.
        while (operands_.empty()) {
            links_.clear();
            inputs.clear();
            if (Chance())
                NameOutputs(), ReadNames();
            else
                WriteFixedOutputs(), ReadFixedInputs();
        }
    }

    std::string vertex, pixel;
    std::map<uint32_t, std::array<Vec4, 2>> inputs; // of the vertex shader

    // Computes what the chain of mad instructions from FinishPixelShader() should give, from the
    // values and weights alone, without a look at the compiled shaders.
    Vec4 ColorOf(uint32_t pixelNumber, bool hasFlatCoordinates) const
    {
        Vec4 color = {};
        for (const Operand& operand : operands_)
            for (uint32_t c = 0; c < 4; ++c) {
                // Flat coordinates have the first vertex's value everywhere. An operand is only
                // State if all that was declared for its register is.
                const bool isFlat = operand.place == Place::State && hasFlatCoordinates;
                const float value = isFlat ? operand.values[c].first
                                           : operand.values[c].At(PixelThreads::PositionOf(
                                                 pixelNumber, operand.place == Place::Centroid));
                color[c] += operand.channels >> c & 1 ? operand.weights[c] * value : 0;
            }
        return color;
    }

private:
    static constexpr uint32_t kMostNames = SD3D9ShaderInfo::kOutputs;

    uint32_t SomeOf(uint32_t channels)
    {
        // Never gives an empty mask for one that isn't empty: if the draw has no bit in common
        // with the channels, they all stay.
        const uint32_t some = channels & Below(16);
        return some && Chance() ? some : channels;
    }

    // Writes them from an input of their own.
    std::string Write(const std::string& target, uint32_t channels, std::array<Value, 4>& values)
    {
        // Counts from 1 because v0 is the position. The size must be read before inputs[input]
        // below adds the entry, so that numbers have no gaps.
        const auto input = static_cast<uint32_t>(inputs.size()) + 1;
        std::string text = "mov " + target + TextOf(channels) + ", v" + std::to_string(input) + ".";
        std::array<Vec4, 2>& vertices = inputs[input];
        for (uint32_t c = 0; c < 4; ++c) {
            // Steps of 1/1024 and differences of 1/16 or 1/32 are exact in a float. The values
            // stay between 0.18 and 0.57, so a stage that clamps colours to 0 and 1 doesn't change
            // them.
            vertices[0][c] = 0.25f + static_cast<float>(Below(256)) / 1024;
            vertices[1][c] = vertices[0][c] + (Chance() ? 1.0f : -1.0f) / static_cast<float>(16 << Below(2));
        }
        for (uint32_t c = 0; c < 4; ++c) {
            // The swizzle always has four letters, but only written channels take a value. If the
            // second letter is z and y is written, values[1] gets the input's z.
            const uint32_t from = Below(4);
            text += "xyzw"[from];
            if (channels >> c & 1)
                values[c] = {vertices[0][from], vertices[1][from]};
        }
        return text + "\n";
    }
    void FinishVertexShader(const std::string& version, const std::string& declarations,
                            const std::string& body)
    {
        vertex = version + "\ndcl_position v0\n" + declarations;
        // Declares what Write() has added to inputs, so it must run after the last Write().
        for (const auto& [input, values] : inputs)
            vertex += "dcl_texcoord" + std::to_string(input) + " v" + std::to_string(input) + "\n";
        vertex += body;
    }

    // Any name but that of the position.
    Link NewLink(uint32_t output, uint32_t channels)
    {
        constexpr const char* kUsages[] = {"position", "blendweight", "blendindices", "normal", "psize",
                                           "texcoord", "tangent",     "binormal",     "color",  "tessfactor",
                                           "fog",      "depth",       "positiont",    "sample"};
        Link link = {"", output, channels, Place::Pixel, {}};
        // Draws again until the name is new, since Connect() finds outputs by name and two of the
        // same would be ambiguous. Position with another index than 0 may pass.
        do {
            const std::string usage = kUsages[Below(std::size(kUsages))];
            link.name = usage + std::to_string(Chance(4) ? Below(16) : Below(3));
            link.place = usage == "texcoord" ? Place::State
                         : usage == "color"  ? Place::Centroid
                                             : Place::Pixel;
        } while (link.name == "position0" ||
                 std::ranges::any_of(links_, [&](const Link& other) { return other.name == link.name; }));
        return link;
    }

    void NameOutputs()
    {
        constexpr uint32_t kOutputs = 12;
        // At least two registers: the first takes the position, and each other one at least one
        // link.
        const std::vector<uint32_t> outputs = DifferentNumbers(2 + Below(kOutputs - 1), kOutputs);
        const std::string position = " o" + std::to_string(outputs[0]);
        std::string declarations = "dcl_position" + position + "\n", body = "mov" + position + ", v0\n";
        for (size_t i = 1; i < outputs.size(); ++i)
            for (uint32_t c = 0; c < 4;) {
                // Cuts a register into runs of neighbouring channels. With c = 1 and end = 3 the
                // mask is 8 - 2 = 6, which is yz. The next run begins at end, so links of one
                // register never overlap, even if SomeOf() leaves holes. The position takes a name
                // as well, which links_ doesn't count.
                const uint32_t end = c + 1 + Below(4 - c), channels = (1 << end) - (1 << c);
                // Each of the outputs behind has a name, too.
                if (c != 0 && links_.size() + outputs.size() - i >= kMostNames - 1)
                    break;
                Link link = NewLink(outputs[i], SomeOf(channels));
                const std::string output = "o" + std::to_string(link.output);
                declarations += "dcl_" + link.name + " " + output + TextOf(link.channels) + "\n";
                body += Write(output, link.channels, link.values);
                links_.push_back(link);
                c = end;
            }
        FinishVertexShader("vs_3_0", declarations, body);
    }

    // Names of one output mostly share an input, too.
    void ReadNames()
    {
        constexpr uint32_t kInputs = 10;
        struct Input
        {
            uint32_t output;
            uint32_t channels = 0;
            Place place = Place::State;
            std::array<Value, 4> values = {};
        };
        std::vector<Input> read;
        // All the input registers in random order; read[i] lives in register numbers[i].
        std::vector<uint32_t> numbers = DifferentNumbers(kInputs, kInputs);
        std::vector<std::string> declarations;
        Shuffle(links_);
        for (const Link& link : links_) {
            if (Chance(4))
                continue;
            // One input register can only be fed by one output register, which Connect() checks.
            // So a link joins an input that already reads its output, or opens another one.
            auto found = std::ranges::find(read, link.output, &Input::output);
            if ((found == read.end() || Chance(8)) && read.size() < kInputs)
                found = read.insert(read.end(), Input{link.output});
            // All the inputs are taken and none of them reads this output, so the link stays
            // unread.
            if (found == read.end())
                continue;
            const uint32_t channels = SomeOf(link.channels);
            const bool isCentroid = link.place == Place::Centroid || Chance(8);
            declarations.push_back("dcl_" + link.name + (isCentroid ? "_centroid v" : " v") +
                                   std::to_string(numbers[found - read.begin()]) + TextOf(channels) + "\n");
            found->channels |= channels;
            // A register is interpolated in one way, whatever it holds: one centroid declaration
            // makes all of it centroid, and flat coordinates need every link in it to be State. A
            // texcoord that shares its input with a normal becomes Pixel.
            found->place = isCentroid || found->place == Place::Centroid ? Place::Centroid
                           : link.place == Place::State                  ? found->place
                                                                         : Place::Pixel;
            for (uint32_t c = 0; c < 4; ++c)
                if (channels >> c & 1)
                    found->values[c] = link.values[c];
        }
        // Waits for all the links, because a later one can still add channels to an input or
        // change its place.
        for (size_t i = 0; i < read.size(); ++i)
            Add("v" + std::to_string(numbers[i]), read[i].channels, read[i].values, read[i].place);
        std::string text;
        for (const std::string& declaration : declarations)
            text += declaration;
        FinishPixelShader("ps_3_0", text, "");
    }

    // --- Before model 3, both stages have colours and coordinates in fixed places.
    void WriteFixedOutputs()
    {
        constexpr const char* kVersions[] = {"vs_1_1", "vs_2_0", "vs_2_1"};
        // Numbers 0 and 1 are oD0 and oD1, and 2 to 9 are oT0 to oT7.
        constexpr uint32_t kColors = 2, kOutputs = kColors + 8;
        std::string body = "mov oPos, v0\n";
        for (const uint32_t number : DifferentNumbers(1 + Below(kOutputs), kOutputs)) {
            const bool isColor = number < kColors;
            Link link = {std::to_string(isColor ? number : number - kColors),
                         number,
                         SomeOf(15),
                         isColor ? Place::Centroid : Place::State,
                         {}};
            // A colour's alpha is 1 if the shader doesn't write it, while its other channels are
            // 0. Write() replaces this if w is among its channels, so this must come first.
            if (isColor)
                link.values[3] = {1, 1};
            body += Write((isColor ? "oD" : "oT") + link.name, link.channels, link.values);
            // The rest of a colour is there, too.
            link.channels = isColor ? 15 : link.channels;
            // From the output's number to the pixel shader's register, which only works after
            // Write() has used the number: oT3 is read as t3.
            link.name = (isColor ? "v" : "t") + link.name;
            links_.push_back(link);
        }
        for (const char* const other : {"mov oFog, v0.x\n", "mov oPts, v0.y\n"})
            body += Chance(4) ? other : "";
        FinishVertexShader(kVersions[Below(std::size(kVersions))], "", body);
    }

    void ReadFixedInputs()
    {
        constexpr const char* kVersions[] = {"ps_1_1", "ps_1_2", "ps_1_3", "ps_1_4", "ps_2_0", "ps_2_1"};
        constexpr uint32_t kSpace = 7;
        const std::string version = kVersions[Below(std::size(kVersions))];
        // Comparing text is enough, as these versions differ only in single digits at the same
        // places.
        const bool isFirst = version < "ps_1_4", isFourth = version == "ps_1_4";
        std::string declarations;
        uint32_t temporaries = 0;
        for (const Link& link : links_) {
            const uint32_t number = link.name[1] - '0';
            const bool isColor = link.name[0] == 'v', isWhole = (link.channels & kSpace) == kSpace;
            // Model 1 reads coordinates as xyz, so all three must have been written. Versions
            // before 1.4 have only t0 to t3. Version 1.4 has six temporaries, of which r0 holds
            // the sum, so five are left for copies.
            if (Chance(4) || (!isColor && (isFirst || isFourth) && !isWhole) ||
                (!isColor && isFirst && number > 3) || (!isColor && isFourth && temporaries == 5))
                continue;
            std::array<Value, 4> values = link.values;
            if (isColor && (isFirst || isFourth)) {
                Add(link.name, 0, values, link.place);
            } else if (isFirst) {
                declarations += "texcoord " + link.name + "\n";
                // The texcoord instruction gives xyz and sets w to 1, whatever the vertex shader
                // wrote there.
                values[3] = {1, 1};
                Add(link.name, 0, values, link.place);
            } else if (isFourth) {
                const std::string copy = "r" + std::to_string(++temporaries);
                declarations += "texcrd " + copy + ".xyz, " + link.name + "\n";
                Add(copy, 0, values, link.place);
                // The copy has no w to read. This changes the operand that Add() has just
                // appended.
                operands_.back().channels = kSpace;
            } else {
                const uint32_t channels = SomeOf(link.channels);
                declarations += "dcl " + link.name + TextOf(channels) + "\n";
                Add(link.name, channels, values, link.place);
            }
        }
        // These lines go behind the constants, as texcoord and texcrd are instructions and must
        // follow each def.
        FinishPixelShader(version, "", declarations);
    }

    // Reads some of the channels, or without any each in its place.
    void Add(const std::string& reg, uint32_t channels, const std::array<Value, 4>& values, Place place)
    {
        Operand operand = {channels ? reg + "." : reg, values, {}, place};
        for (uint32_t c = 0; c < 4; ++c) {
            // Multiples of 1/64 need at most six decimals, so std::to_string() writes them
            // exactly: 1/64 is 0.015625. The shader and ColorOf() thus use the same weights.
            operand.weights[c] = static_cast<float>(1 + Below(8)) / 64;
            uint32_t from = Below(4);
            // Goes on to the next channel that is there, from w back to x: with a mask of 9, a
            // draw of y ends at w. Without a mask it would never end, hence the check.
            while (channels && !(channels >> from & 1))
                from = (from + 1) % 4;
            if (!channels)
                continue;
            operand.text += "xyzw"[from];
            operand.values[c] = values[from];
        }
        operands_.push_back(operand);
    }
    void FinishPixelShader(const std::string& version, const std::string& declarations,
                           const std::string& start)
    {
        std::string constants = "def c0, 0, 0, 0, 0\n", body = "mov r0, c0\n";
        for (size_t i = 0; i < operands_.size(); ++i) {
            const Operand& operand = operands_[i];
            // Model 1 has c0 to c7 for pixels, and c0 is the zero that the sum starts from.
            // Operand 7 uses c1 again, operand 8 uses c2.
            const std::string weights = "c" + std::to_string(i % 7 + 1);
            body += "mad r0" + TextOf(operand.channels) + ", " + operand.text + ", " + weights + ", r0\n";
            if (i < 7) {
                constants += "def " + weights;
                for (const float weight : operand.weights)
                    constants += ", " + std::to_string(weight);
                constants += "\n";
            } else {
                // The constant already has the weights of an earlier operand, so this one's own
                // draw is replaced for ColorOf() to agree.
                operands_[i].weights = operands_[i - 7].weights;
            }
        }
        // Before model 2 the colour is what r0 holds at the end; later versions write oC0.
        pixel = version + "\n" + declarations + constants + start + body +
                (version < "ps_2_0" ? "" : "mov oC0, r0\n");
    }

    std::vector<Link> links_;
    std::vector<Operand> operands_;
};

// Sets up the pixels from what the vertices leave, as the records name it.
void Connect(Direct3D9Client& vertices, Direct3D9Client& pixels)
{
    // Registers in ascending order, each once however many names share it. A register's rank here
    // is its row in what the vertices leave: of 2, 5 and 9, register 5 is in row FirstRow() + 1.
    std::set<uint32_t> outputs;
    for (const SD3D9SignatureEntry& output : vertices.info->outputs)
        if (output.usage != 0)
            outputs.insert(output.reg);
    const Vertices made = vertices.RunVertices();
    std::map<uint32_t, uint32_t> sources;
    for (const SD3D9SignatureEntry& input : pixels.info->inputs) {
        if (input.usage == 0)
            continue;
        const auto* const output =
            std::ranges::find_if(vertices.info->outputs, [&](const SD3D9SignatureEntry& entry) {
                return entry.usage == input.usage && entry.usageIndex == input.usageIndex;
            });
        // This only leaves Connect(), so the caller has to check for fatal failures itself.
        ASSERT_NE(output, std::end(vertices.info->outputs))
            << "usage " << input.usage << ", " << input.usageIndex << " isn't there";
        // try_emplace() keeps the output found first, so every other name in the same input
        // register must lead to that output.
        EXPECT_EQ(sources.try_emplace(input.reg, output->reg).first->second, output->reg);
        const auto row = vertices.FirstRow() +
                         static_cast<uint32_t>(std::distance(outputs.begin(), outputs.find(output->reg)));
        for (uint32_t c = 0; c < 4; ++c) {
            const float first = made.registers[0].at(row)[c], second = made.registers[1].at(row)[c];
            // At x = 0 this gives the first vertex's value and at x = 1 the second's, as
            // Value::At() does.
            pixels.pixels.inputs[input.reg][c] = {.x = second - first, .constant = first};
        }
    }
}

TEST(Direct3D9Pairs, PixelsGetWhatVerticesHandOn)
{
    for (const uint32_t seed : Seeds(250)) {
        const RandomPair pair(seed);
        // Settings come from the same seed as the shaders, so the seed in the trace is enough to
        // repeat a case.
        Draws draws(seed);
        const RenderCoreFamily family = kFamilies[draws.Below(std::size(kFamilies))];
        Direct3D9Client vertices(family), pixels(family);
        vertices.level = kLevels[draws.Below(std::size(kLevels))];
        pixels.level = kLevels[draws.Below(std::size(kLevels))];
        vertices.vertexState.clipPlanes = draws.Chance() ? draws.Below(64) : 0;
        const bool hasFlatCoordinates = draws.Chance(4);
        pixels.pixelState.textureInterpolation = !hasFlatCoordinates;
        SCOPED_TRACE(testing::Message()
                     << "pair " << seed << ", planes " << vertices.vertexState.clipPlanes
                     << (hasFlatCoordinates ? ", flat coordinates\n" : "\n") << pair.vertex << pair.pixel);
        vertices.vertices.inputs = pair.inputs;
        // Both shaders must be compiled once before the record below can be built, since it is
        // made from what their compilation leaves.
        ASSERT_TRUE(vertices.Compile(pair.vertex) && pixels.Compile(pair.pixel));
        SD3D9SlotFlagRecord read;
        // Some pairs go without the record even where one could be built. The call fills it only
        // if it is made and succeeds; otherwise isPresent must be cleared, as the record starts
        // uninitialised.
        if (draws.Chance(4) || !vertices.functions.buildSlotFlagRecord(
                                   vertices.compiler, reinterpret_cast<const uint32_t*>(vertices.info),
                                   reinterpret_cast<const uint32_t*>(pixels.output),
                                   reinterpret_cast<const uint32_t*>(pixels.info), &read))
            read.isPresent = 0;
        vertices.slotFlags = &read;
        // Compiles the same vertex shader again, now with the record. Connect() has to follow,
        // because it reads the outputs and runs the vertices of this second result.
        ASSERT_TRUE(vertices.Compile());
        ASSERT_NO_FATAL_FAILURE(Connect(vertices, pixels));
        for (unsigned kernel = 0; kernel < 3; ++kernel)
            for (const PixelWrite& write :
                 pixels.HasKernel(kernel) ? pixels.RunPixels(kernel) : std::vector<PixelWrite>()) {
                // Both sides go by the pixel's number, so the order of the writes doesn't matter.
                const Vec4 color = ColorOf(write), expected = pair.ColorOf(write.pixel, hasFlatCoordinates);
                for (uint32_t c = 0; c < 4; ++c)
                    EXPECT_NEAR(color[c], expected[c], 1e-6f) << "pixel " << write.pixel << ", channel " << c;
            }
    }
}

} // namespace
} // namespace OXA::TestTools
