// Statements of random programs that read textures and buffers.
#include "frontend/direct3d_client.h"
#include "frontend/random_bytecode_parts.h"

#include <algorithm>
#include <bit>
#include <cmath>
#include <utility>

namespace OXA::TestTools {
namespace {

using enum OperandType;

// The two buffers take the numbers right behind the textures: the one with elements has kElements,
// the one read by bytes kElements + 1. BindTextures, BindBuffers, DeclareResources and ReadBuffer
// all count on this.
constexpr uint32_t kElements = RandomBytecode::kTexture + RandomBytecode::kTextures;
// Both buffers have 64 dwords, which makes 8 elements of 32 bytes.
constexpr uint32_t kElementDwords = 8, kBufferDwords = 64;
// Grows with the place, so within a buffer no two dwords are alike and a read from the wrong place
// shows: places 0, 1 and 2 hold 0, 78 and 310.
uint32_t BufferDword(uint32_t place) { return place * place * 77 + place; }

struct TextureShape
{
    uint32_t code; // in bytecode
    // Counts the layer of an array, too: a cube array has 4, three for the direction and one for
    // the layer.
    uint32_t coordinates;
    bool isArray = false;
    bool isCube = false;
    bool hasSamples = false;
    bool hasIntegers = false;

    // What is left without the layer: 3 - 1 = 2 for a plane with layers, and still 3 for a cube.
    uint32_t Directions() const { return coordinates - isArray; }
    // How many directions take a texel offset. Sample also uses it as the number of gradients to
    // set, so that cubes get none there and leave them to SetOnFace.
    uint32_t Offsets() const { return isCube ? 0 : Directions(); }
    constexpr bool IsBuffer() const { return code == 1; }
};
// The order matters. The first shape is also that of the planes a program chooses from, the first
// kSampledShapes are those that Sample reads, and the last has to be the buffer, which AskTexture
// leaves out or picks by its place.
constexpr TextureShape kShapes[] = {
    {3, 2},
    {2, 1},
    {7, 2, true},
    {8, 3, true},
    {5, 3},
    {6, 3, false, true},
    {10, 4, true, true},
    {4, 2, false, false, true},
    {9, 3, true, false, true},
    {3, 2, false, false, false, true},
    {1, 1},
};
static_assert(std::size(kShapes) == RandomBytecode::kTextures);
// Behind these come the shapes with samples, the one with integers and the buffer, which LoadTexel
// and AskTexture read but Sample does not.
constexpr uint32_t kSampledShapes = 7; // the first ones
// An array has its layers in the entry behind its directions: a line with layers has 32 of them, a
// plane with layers 6.
constexpr std::array<uint32_t, 3> kSize = {64, 32, 6};
constexpr uint32_t kLevels = 4, kSamples = 4;

// What the texture is asked, beside the place.
enum : uint8_t
{
    kValue = 1, // a level or a bias
    kGradients = 2,
    kReference = 4,
    // Two directions or a cube. Without kReference beside it, this also tells Sample to choose the
    // channel that is gathered.
    kPlaneOnly = 8,
    kOffsets = 16, // as an operand
    kLevelOnly = 32,
};
// Joins an instruction with the request that a unit should get for it. Sample writes the one into
// the program and fills in the other for each lane, so both halves of a row have to agree.
struct TextureOperation
{
    Opcode opcode;
    SampleOperation operation;
    SampleLevel level;
    uint32_t takes;
    SampleParameter value = SampleParameter::None;
    // The same that tells, too, what is mapped.
    Opcode telling = Opcode::Nop;
    // Then the telling form has one more operand at the end, the clamp, which Sample adds even
    // though the plain form has none.
    bool tellingHasClamp = false;

    // Sample draws shapes until this holds, so each operation needs at least one that fits; the
    // plain plane, shape 0, fits them all. Offsets() is 3 for the volume alone, because cubes give
    // 0, so the last test keeps references away from volumes and not from cubes.
    bool Takes(const TextureShape& shape) const
    {
        if (takes & kPlaneOnly && shape.Directions() != 2 && !shape.isCube)
            return false;
        return !(takes & kOffsets && shape.isCube) && !(takes & kReference && shape.Offsets() == 3);
    }
};
using enum SampleOperation;
constexpr SampleParameter kNoValue = SampleParameter::None;
// The first row has to take a level, since Sample uses it when the level comes from an input. Rows
// that need neighbours have to stay behind the first kWithoutNeighbours.
constexpr TextureOperation kTextureOperations[] = {
    {Opcode::SampleL, Sample, SampleLevel::Given, kValue, SampleParameter::Level, Opcode::SampleLFeedback},
    {Opcode::SampleD, Sample, SampleLevel::Gradients, kGradients, kNoValue, Opcode::SampleDClampFeedback,
     true},
    {Opcode::SampleCLz, Compare, SampleLevel::Given, kReference, kNoValue, Opcode::SampleCLzFeedback},
    {Opcode::Gather4, Gather, SampleLevel::Implicit, kPlaneOnly, kNoValue, Opcode::Gather4Feedback},
    {Opcode::Gather4C, GatherCompare, SampleLevel::Implicit, kPlaneOnly | kReference, kNoValue,
     Opcode::Gather4CFeedback},
    {Opcode::Gather4Po, Gather, SampleLevel::Implicit, kPlaneOnly | kOffsets, kNoValue,
     Opcode::Gather4PoFeedback},
    {Opcode::Gather4PoC, GatherCompare, SampleLevel::Implicit, kPlaneOnly | kOffsets | kReference, kNoValue,
     Opcode::Gather4PoCFeedback},
    // Levels that follow from the neighbours.
    {Opcode::Sample, Sample, SampleLevel::Implicit, 0, kNoValue, Opcode::SampleClampFeedback, true},
    {Opcode::SampleB, Sample, SampleLevel::Biased, kValue, SampleParameter::Bias,
     Opcode::SampleBClampFeedback, true},
    {Opcode::SampleC, Compare, SampleLevel::Implicit, kReference, kNoValue, Opcode::SampleCClampFeedback,
     true},
    {Opcode::Lod, QueryLevel, SampleLevel::Implicit, kLevelOnly},
};
// Used twice: as the limit when a program has no neighbours to ask, and to find out from the row's
// place whether a lane's moves belong in the request. A new row has to be added on the right side
// and counted here.
constexpr uint32_t kWithoutNeighbours = 7;

// Of the instruction: four bits for each direction.
TokenList ImmediateOffsets(const std::array<int, 3>& offsets)
{
    // The low bits give the kind of the extended token; offsets begin at bit 9. An offset of -3
    // becomes 13 in four bits, and as the first one adds 13 << 9 = 6656.
    uint32_t token = 1;
    for (uint32_t i = 0; i < 3; ++i)
        token |= (static_cast<uint32_t>(offsets[i]) & 15) << (9 + 4 * i);
    return {token};
}
// Sets all three, zeros too, so a later call replaces whatever an earlier one left in the request.
void SetOffsets(SampleRequest& request, const std::array<int, 3>& offsets)
{
    request.Set(SampleParameter::OffsetU, offsets[0]);
    request.Set(SampleParameter::OffsetV, offsets[1]);
    request.Set(SampleParameter::OffsetR, offsets[2]);
}
// Takes the low six bits as a signed number, whatever lies above them: 31 stays 31, 32 becomes
// -32, 63 becomes -1 and 69 becomes 5. The shift left drops the upper bits and the one to the
// right brings the sign down.
int OffsetIn(uint32_t value) { return static_cast<int>(value << 26) >> 26; }

// Counts on the parameters from U on lying in the order of the coordinates; number 3 is the layer
// of a cube array.
constexpr SampleParameter Coordinate(uint32_t number)
{
    return static_cast<SampleParameter>(static_cast<uint32_t>(SampleParameter::U) + number);
}
// Numbers go by direction first and then by axis of the screen: 2 * direction + along, where along
// is 0 for x and 1 for y. The second direction along x is thus number 2.
constexpr SampleParameter Gradient(uint32_t number)
{
    return static_cast<SampleParameter>(static_cast<uint32_t>(SampleParameter::DuDx) + number);
}
// The swizzle has two bits for each component, the lowest for x. A question for the level has only
// two results, and the other components read as zero without asking the request for them.
Dwords ComponentsOf(const SampleRequest& request, uint8_t swizzle)
{
    Dwords values;
    for (uint32_t c = 0; c < 4; ++c) {
        const uint32_t from = swizzle >> 2 * c & 3;
        values[c] = request.operation == QueryLevel && from > 1 ? 0 : request.Component(from);
    }
    return values;
}

// A direction whose largest component is that of one axis, which makes it easy to divide by.
struct CubeAxis
{
    // A power of two, so dividing by it only changes the exponent and loses no digits. The other
    // components have to stay smaller in size, or another axis would choose the face.
    static constexpr float kLength = 128;

    uint32_t axis;
    bool isNegative;

    float Major() const { return isNegative ? -kLength : kLength; }
    // With gradients, units want a place on the face, its number, and how far the place moves.
    void SetOnFace(SampleRequest& request, const std::array<float, 4>& direction,
                   const std::array<std::array<float, 4>, 2>& gradients) const
    {
        // For each face, which components of the direction become s and t, and their signs. The
        // order is that of the face numbers: x, y, z, each positive and then negative.
        constexpr struct
        {
            uint32_t s, t;
            float signS, signT;
        } kFaces[] = {{2, 1, -1, -1}, {2, 1, 1, -1}, {0, 2, 1, 1},
                      {0, 2, 1, -1},  {0, 1, 1, -1}, {0, 1, -1, -1}};
        // Negative y, for example, is axis 1 and gives 2 * 1 + 1 = 3.
        const uint32_t number = 2 * axis + isNegative;
        const auto& face = kFaces[number];
        const auto set = [&](uint32_t coordinate, uint32_t from, float sign) {
            // The largest component has the size kLength, so this is the division by the major
            // axis. Adding zero turns a negative zero into the positive one, as U does.
            request.Set(Coordinate(coordinate), sign * direction[from] / kLength + 0.0f);
            for (uint32_t along = 0; along < 2; ++along) {
                const auto& gradient = gradients[along];
                // How fast the size of the major component grows; on a negative face that is the
                // opposite of its gradient.
                const float away = isNegative ? -gradient[axis] : gradient[axis];
                // The derivative of a quotient. With a component of 64 that moves by 2, while the
                // major one grows by 1, a positive sign gives 2 / 128 - 64 * 1 / 16384 =
                // 0.01171875.
                const float move =
                    sign * (gradient[from] / kLength - direction[from] * away / (kLength * kLength));
                request.Set(Gradient(2 * coordinate + along), move + 0.0f);
            }
        };
        set(0, face.s, face.signS);
        set(1, face.t, face.signT);
        // Replaces the third component of the direction that Sample has set before, so this has to
        // run after it. The layer of a cube array is coordinate 3 and is left alone.
        request.Set(Coordinate(2), static_cast<float>(number));
    }
};

} // namespace

// Describes the textures under the numbers that requests use, counted from first. Numbers and
// shapes have to match what DeclareResources tells the program.
void RandomBytecode::BindTextures(std::map<uint32_t, Texture>& textures, uint32_t first,
                                  RenderCoreFamily family)
{
    for (uint32_t i = 0; i < kTextures + kMostChosen; ++i) {
        // Behind the regular textures come the planes that a program chooses from, all of the
        // first shape. With i = kTextures the place is kFirstChosen.
        const TextureShape& shape = kShapes[i < kTextures ? i : 0];
        Texture& texture = textures[first + (i < kTextures ? kTexture + i : kFirstChosen + i - kTextures)];
        // Replaces the whole description, so the changes below have to come after it. A buffer has
        // no levels.
        texture = {.coordinates = shape.coordinates,
                   .isArray = shape.isArray,
                   .size = {kSize[0], kSize[1], kSize[2]},
                   .levels = shape.IsBuffer() ? 0 : kLevels};
        texture.hasShortControl = true;
        if (shape.hasSamples)
            texture.SetSamples(static_cast<Family>(family), kSamples);
    }
    // Kernels also ask there which parts of buffers and views are mapped.
    constexpr uint32_t kViews = kFirstView - kFirstResource;
    // Buffers and views of texels in a row are described with one coordinate and no levels, and
    // for this one family alone.
    for (const uint32_t place : {kElements, kElements + 1, kViews + kView, kViews + kElementView,
                                 kViews + kTexelView, kViews + kChosenView, kViews + kChosenView + 1})
        if (family == RenderCoreFamily::FamD)
            textures[first + place] = {.coordinates = 1, .levels = 0};
    if (family == RenderCoreFamily::FamD)
        textures[first + kViews + kPlaneView] = {};
}

void RandomBytecode::BindBuffers(std::map<uint32_t, Surface>& surfaces, RenderCoreFamily family)
{
    // Both buffers get the same dwords, so ReadBuffer can work out what to expect from
    // BufferDword, whichever it reads.
    std::vector<uint32_t> dwords;
    for (uint32_t i = 0; i < kBufferDwords; ++i)
        dwords.push_back(BufferDword(i));
    // Elsewhere the size of an element is given in bytes, 8 * 4 = 32, the same as in the
    // declaration.
    surfaces[kFirstResource + kElements] =
        Surface::Structured(dwords, family == RenderCoreFamily::FamD ? 0 : kElementDwords * 4);
    surfaces[kFirstResource + kElements + 1] = Surface::Buffer(dwords);
}

void RandomBytecode::DeclareResources(BytecodeProgram& program, uint32_t ownConstants)
{
    // With zero rows there is no declaration at all, instead of an empty one.
    if (ownConstants) {
        TokenList values;
        for (uint32_t row = 0; row < ownConstants; ++row)
            for (const uint32_t value : ConstantOf(row, 1))
                values.push_back(value);
        program.AddImmediateConstants(values);
    }
    // The types of results are given once for each of the four components, in four bits each.
    constexpr uint32_t kIndexed = 1 << 11, kFloats = 0x5555, kIntegers = 0x4444;
    // With ranges, what a program chooses from has to be declared as a range of its own. The
    // constant buffer numbered 0 is written out here because its size goes before the space, and
    // the chosen ones begin at number 1 behind it.
    if (HasRanges(program)) {
        const uint32_t first = program.firstRegister;
        program.Add(Opcode::DclConstantBuffer, {MakeOperand(ConstantBuffer, Swizzle(), {0, first, first})},
                    {.controls = kIndexed, .extended = {}, .words = {kRows, program.firstSpace}});
        kChosenBuffers.Declare(program, Opcode::DclConstantBuffer, kIndexed, {kRows});
        kChosenSamplers.Declare(program, Opcode::DclSampler);
        kPlanes.Declare(program, Opcode::DclResource, kShapes[0].code << 11, {kFloats});
    } else {
        // Without ranges, the number of rows is the second index of the operand rather than a word
        // behind it.
        program.Add(Opcode::DclConstantBuffer, {Element(ConstantBuffer, 0, kRows)}, {.controls = kIndexed});
    }
    DeclareBound(program, Opcode::DclSampler, Sampler, kSampler);
    // Declares the textures one by one in the order of kShapes, as BindTextures describes them.
    // The shape lies from bit 11 of the instruction on.
    for (uint32_t i = 0; i < kTextures; ++i)
        DeclareBound(program, Opcode::DclResource, Resource, kTexture + i, kShapes[i].code << 11,
                     {kShapes[i].hasIntegers ? kIntegers : kFloats});
    // The size of an element follows in bytes; the buffer behind it is read by bytes and has none
    // to declare.
    DeclareBound(program, Opcode::DclResourceStructured, Resource, kElements, 0, {kElementDwords * 4});
    DeclareBound(program, Opcode::DclResourceRaw, Resource, kElements + 1);
}

// Gives offsets from -8 to 7, which is what four signed bits hold. The loop ends at the first
// direction that gets none, so two times in three all are zero and callers leave out the token.
std::array<int, 3> RandomBytecode::TexelOffsets(uint32_t directions)
{
    std::array<int, 3> offsets = {};
    for (uint32_t i = 0; i < directions && Below(3) == 0; ++i)
        offsets[i] = static_cast<int>(Below(16)) - 8;
    return offsets;
}

// A second result behind the first: a status that another instruction reads.
bool RandomBytecode::MayTellMapping(std::vector<TokenList>& operands)
{
    // A setup without this draws no random number here. Otherwise half of the reads tell it.
    if (!setup_.tellsMapping || Below(2) == 0)
        return false;
    const bool isWanted = Below(4) != 0;
    // The callers have to put the first result at the front of the operands, since the status goes
    // right behind it. One time in four nobody wants it, and the null register takes its place.
    operands.insert(operands.begin() + 1, isWanted ? Masked(Temp, kMappingStatus, 1) : MakeOperand(Null, 0));
    mappingIsTold_ = isWanted;
    return true;
}
// Has to be called after the reading instruction was added, because it adds one that reads the
// status. Without a wanted status it adds nothing and returns a step that does nothing.
LaneStep RandomBytecode::CheckMapping()
{
    // Clears the note while reading it, so that a later read without a status does not check this
    // one again.
    if (!std::exchange(mappingIsTold_, false))
        return [](LanesState&, LaneMask) {};
    const uint32_t reg = AnyInteger(), mask = 1 + Below(15);
    program_->Add(Opcode::CheckAccessFullyMapped,
                  {Masked(Temp, reg, mask), Selected(Temp, kMappingStatus, 0)});
    // Everything these programs read is expected to be mapped, which the instruction answers with
    // all bits set.
    return Store(reg, mask, [](const LaneState&) { return Dwords{~0u, ~0u, ~0u, ~0u}; });
}

// Programs of model 5.0 find those of an object by a number that all lanes have in common. The instruction
// says what such a texture is.
TokenList RandomBytecode::TextureAt(uint32_t number, uint8_t swizzle, InstructionOptions& options,
                                    std::function<uint32_t(const LaneState&)>& chosen)
{
    if (!HasRanges(*program_) && Below(4) == 0) {
        // Added behind tokens that are there already, such as offsets. Callers therefore set those
        // first and add the instruction after this call.
        options.extended.insert(options.extended.end(), {2 | kShapes[number].code << 6, 3 | 0x5555 << 6});
        return MakeOperand(Resource, Swizzle(swizzle), {CommonIndex(0, kTexture + number)});
    }
    // The planes to choose from all have shape 0, so they can stand in for texture 0 and no other.
    if (number != 0 || !MayChoose())
        return Bound(*program_, Resource, kTexture + number, Swizzle(swizzle));
    const ChosenRegister choice = ChooseRegister(kPlanes, Swizzle(swizzle));
    // Stays empty on the other paths, by which callers know that the texture is the fixed one.
    chosen = choice.place;
    return choice.token;
}

// Levels follow from the neighbours, unless the program gives them.
LaneStep RandomBytecode::Sample(bool hasNeighbours)
{
    // Functions that all parts of a program share have the inputs of none.
    const bool hasInput = setup_.input && !(isInFunction_ && setup_.sharedFunctions) && Below(2);
    // An input gives a level, so it goes with the first row, the one with a given level. That
    // works with and without neighbours.
    const TextureOperation& operation =
        kTextureOperations[hasInput        ? 0
                           : hasNeighbours ? Below(static_cast<uint32_t>(std::size(kTextureOperations)))
                                           : Below(kWithoutNeighbours)];
    uint32_t texture = Below(kSampledShapes);
    while (!operation.Takes(kShapes[texture]))
        texture = Below(kSampledShapes);
    const TextureShape& shape = kShapes[texture];
    // The mask is from 1 to 15 and so never empty. The result may go to the register that the
    // place came from.
    const uint32_t mask = 1 + Below(15), reg = Below(kNumbers), from = Below(kNumbers), compared = Below(4);
    const auto placeSwizzle = static_cast<uint8_t>(Below(256)),
               swizzle = static_cast<uint8_t>(Below(2) ? Below(256) : uint32_t{SShaderSwizzle::XYZW});
    const auto number = static_cast<float>(Below(3));
    // What all lanes share. Each lane later copies it and adds its own values.
    SampleRequest request{operation.operation, operation.level, kFirstResource + kTexture + texture,
                          kSampler};
    // For other operations the channel keeps its default, and the operand of the sampler selects
    // that component.
    if (operation.takes & kPlaneOnly && !(operation.takes & kReference))
        request.gatheredChannel = Below(4);
    // Results, and places too, may have 16 bits.
    const uint32_t into = !shape.isCube && Below(5) == 0 ? kFirstHalf + Below(kHalves) : kScratch,
                   placeAt = into != kScratch && Below(2) ? kFirstHalf + Below(kHalves) : from;
    // Zeros would differ in their sign.
    const TokenList place =
        Modified(Swizzled(Temp, placeAt, placeSwizzle), 2, placeAt == from ? 0 : kHalfPrecision);
    std::vector<TokenList> operands = {
        into == kScratch ? Masked(Temp, into, mask) : Modified(Masked(Temp, into, mask), 0, kHalfPrecision),
        place};
    const CubeAxis cube = {Below(3), Below(2) == 0};
    // The place is copied so that one component can become 128 or -128 without changing the
    // program's own register. For axis 1 the mask is 1 << 1 = 2, which is y.
    if (shape.isCube) {
        program_->Add(Opcode::Mov, {Masked(Temp, kScratch), place});
        program_->Add(Opcode::Mov, {Masked(Temp, kScratch, 1 << cube.axis), Immediate(U(cube.Major()))});
        operands[1] = Swizzled(Temp, kScratch);
    }
    std::array<int, 3> offsets = {};
    std::array<uint32_t, 2> offsetFrom = {}; // register, or 0, and its swizzle
    InstructionOptions options;
    if (operation.takes & kOffsets && Below(2)) {
        offsetFrom = {kFirstInteger + Below(kNumbers), Below(256)};
        operands.push_back(Swizzled(Temp, offsetFrom[0], offsetFrom[1]));
    } else if (operation.takes & kOffsets) {
        // From -32 to 31, the range that OffsetIn reads from a register.
        offsets = {static_cast<int>(Below(64)) - 32, static_cast<int>(Below(64)) - 32};
        operands.push_back(
            ImmediateBits({static_cast<uint32_t>(offsets[0]), static_cast<uint32_t>(offsets[1])}));
    } else if (!(operation.takes & kLevelOnly)) {
        // For cubes this asks for no directions and gets zeros.
        offsets = TexelOffsets(shape.Offsets());
        if (offsets != std::array<int, 3>{})
            options.extended = ImmediateOffsets(offsets);
    }
    // If the offsets come from a register these are zeros for now, and each lane replaces them.
    SetOffsets(request, offsets);
    std::function<uint32_t(const LaneState&)> chosenTexture, chosenSampler;
    operands.push_back(TextureAt(texture, swizzle, options, chosenTexture));
    if (!HasRanges(*program_) && Below(4) == 0) {
        operands.push_back(MakeOperand(Sampler, Select(request.gatheredChannel), {CommonIndex(1, kSampler)}));
    } else if (MayChoose()) {
        const ChosenRegister sampler = ChooseRegister(kChosenSamplers, Select(request.gatheredChannel));
        operands.push_back(sampler.token);
        chosenSampler = sampler.place;
    } else {
        operands.push_back(Bound(*program_, Sampler, kSampler, Select(request.gatheredChannel)));
    }
    if (operation.takes & kReference)
        operands.push_back(Modified(Selected(Temp, from, compared), 2));
    // Numbers that are known, or differ from lane to lane.
    std::vector<std::pair<SampleParameter, uint32_t>> computed; // and their components
    // Adds the operand and notes what it will be. A constant goes into the shared request at once,
    // while a component of the register is kept in computed until the lanes are known. Operands
    // have to be added in the order the instruction wants them.
    const auto addNumber = [&](SampleParameter parameter) {
        if (Below(2)) {
            computed.emplace_back(parameter, Below(4));
            operands.push_back(Modified(Selected(Temp, from, computed.back().second), 2));
        } else {
            operands.push_back(Immediate(U(number)));
            request.Set(parameter, number);
        }
    };
    StageFloat input;
    if (hasInput) {
        input = setup_.input(*this);
        operands.push_back(input.operand);
    } else if (operation.takes & kValue) {
        addNumber(operation.value);
    }
    std::array<std::array<float, 4>, 2> gradients = {}; // along x and along y
    // SetOnFace works with gradients as numbers, so a cube's have to be known here.
    const bool knowsGradients = shape.isCube || Below(2);
    for (uint32_t along = 0; operation.takes & kGradients && along < 2; ++along) {
        if (knowsGradients) {
            for (float& gradient : gradients[along])
                gradient = static_cast<float>(Below(3));
            operands.push_back(Immediate(gradients[along]));
            // Does nothing for cubes, whose gradients belong to the direction and not to the place
            // on the face.
            for (uint32_t i = 0; i < shape.Offsets(); ++i)
                request.Set(Gradient(2 * i + along), gradients[along][i]);
        } else {
            const uint32_t gradient = Below(256);
            operands.push_back(Modified(Swizzled(Temp, from, static_cast<uint8_t>(gradient)), 2));
            for (uint32_t i = 0; i < shape.Offsets(); ++i)
                computed.emplace_back(Gradient(2 * i + along), gradient >> 2 * i & 3);
        }
    }
    // The question for the level has no telling form, and the first test then keeps MayTellMapping
    // from adding an operand.
    if (const bool tells = operation.telling != Opcode::Nop && MayTellMapping(operands); !tells) {
        program_->Add(operation.opcode, operands, options);
    } else {
        if (operation.tellingHasClamp)
            addNumber(SampleParameter::Clamp);
        program_->Add(operation.telling, operands, options);
    }
    const LaneStep checked = CheckMapping();
    // The absolute value belongs to the modifier of the operand, and the fixed axis to the second
    // move for cubes. The lane's register is read instead of the scratch one, which the result may
    // replace.
    const auto placeOf = [=, &shape](const LaneState& lane) {
        std::array<float, 4> coordinates;
        for (uint32_t c = 0; c < 4; ++c)
            coordinates[c] = std::abs(F(lane.temps[placeAt][placeSwizzle >> 2 * c & 3]));
        if (shape.isCube)
            coordinates[cube.axis] = cube.Major();
        return coordinates;
    };
    // Works because operation refers to a row of the table and is not a copy of it.
    const bool followsNeighbours = &operation - kTextureOperations >= kWithoutNeighbours;
    const auto texels = [=, &operation, &shape](const LaneState& lane) {
        SampleRequest asked = request;
        if (chosenTexture)
            asked.texture = kFirstResource + kPlanes.first + chosenTexture(lane);
        if (chosenSampler)
            asked.sampler = kChosenSamplers.first + chosenSampler(lane);
        if (input.value)
            asked.Set(operation.value, input.value(lane));
        const auto value = [&](uint32_t c) { return std::abs(F(lane.temps[from][c])); };
        const std::array<float, 4> coordinates = placeOf(lane);
        // A unit gets the direction with a major component of 1 or -1: (64, 128, 32) becomes (0.5,
        // 1, 0.25). With gradients it gets the place on the face instead, which replaces these
        // three.
        if (shape.isCube) {
            for (uint32_t c = 0; c < 3; ++c)
                asked.Set(Coordinate(c), coordinates[c] / CubeAxis::kLength);
            if (operation.takes & kGradients)
                cube.SetOnFace(asked, coordinates, gradients);
        }
        // For a cube array this leaves the layer alone, which is not divided.
        for (uint32_t c = shape.isCube ? 3 : 0; c < shape.coordinates; ++c)
            asked.Set(Coordinate(c), coordinates[c]);
        for (uint32_t c = 0; followsNeighbours && c < shape.Directions(); ++c)
            asked.SetMoves(c, {lane.moves[0][c], lane.moves[1][c]});
        if (operation.takes & kReference)
            asked.Set(SampleParameter::Reference, value(compared));
        for (const auto& [parameter, component] : computed)
            asked.Set(parameter, value(component));
        if (offsetFrom[0]) {
            const Dwords moved = Swizzled(lane.temps[offsetFrom[0]], static_cast<uint8_t>(offsetFrom[1]));
            SetOffsets(asked, {OffsetIn(moved[0]), OffsetIn(moved[1])});
        }
        return ComponentsOf(asked, swizzle);
    };
    const float unit = shape.isCube ? CubeAxis::kLength : 1;
    // Lanes lie in groups of four, where bit 0 of the number is the column and bit 1 the row. Lane
    // 6 gets 7 minus 6 along x and 6 minus 4 along y. The mask is ignored, because a lane that is
    // switched off still lends its place to its neighbours.
    const LaneStep moved = [=](LanesState& state, LaneMask) {
        for (uint32_t i = 0; followsNeighbours && i < state.lanes.size(); ++i)
            for (uint32_t along = 0; along < 2; ++along) {
                const std::array<float, 4> from = placeOf(state.lanes[i & ~(1u << along)]),
                                           to = placeOf(state.lanes[i | 1u << along]);
                for (uint32_t c = 0; c < 4; ++c)
                    state.lanes[i].moves[along][c] = to[c] / unit - from[c] / unit;
            }
    };
    // The moves have to come first: the result may overwrite the register that the places are read
    // from.
    const LaneStep sampled =
        Behind(moved, into == kScratch ? Bounded(reg, mask, texels) : BoundedHalf(into, mask, texels));
    return Behind(sampled, checked);
}

LaneStep RandomBytecode::LoadTexel()
{
    const uint32_t mask = 1 + Below(15), reg = Below(kNumbers), from = kFirstInteger + Below(kNumbers);
    // Drawn again until it is no cube, since a load has no directions to offer.
    uint32_t texture = Below(kTextures);
    while (kShapes[texture].isCube)
        texture = Below(kTextures);
    const TextureShape& shape = kShapes[texture];
    const auto swizzle = static_cast<uint8_t>(Below(2) ? Below(256) : uint32_t{SShaderSwizzle::XYZW});
    // The program applies these with an And, and the expected request does the same. Places may
    // still lie outside: the third reaches 7 where there are 6, and level 3 is 8 texels wide while
    // the first reaches 31.
    const Dwords limits = {31, 15, 7, 3}; // of the place, and the level or sample
    // On the first chips, vertices ask for a texel that has moved already.
    const std::array<int, 3> offsets =
        TexelOffsets(setup_.hasQuads && !shape.IsBuffer() ? shape.Directions() : 0);
    InstructionOptions options;
    if (offsets != std::array<int, 3>{})
        options.extended = ImmediateOffsets(offsets);
    program_->Add(Opcode::And, {Masked(Temp, kScratch), Swizzled(Temp, from), ImmediateBits(limits)});
    std::function<uint32_t(const LaneState&)> chosenTexture;
    // Integers go straight to their register; floats pass through the scratch register and
    // Bounded.
    const uint32_t into = shape.hasIntegers ? AnyInteger() : kScratch;
    std::vector<TokenList> operands = {Masked(Temp, into, mask), Swizzled(Temp, kScratch),
                                       TextureAt(texture, swizzle, options, chosenTexture)};
    // From 0 to 3 it is the sample itself; from 4 to 7 the sample comes from w of the place, which
    // the And has limited to 3.
    const uint32_t fixed = Below(8); // sample
    if (shape.hasSamples)
        operands.push_back(fixed < kSamples ? Immediate(fixed) : Selected(Temp, kScratch, 3));
    const bool tells = MayTellMapping(operands);
    program_->Add(shape.hasSamples ? (tells ? Opcode::LdMsFeedback : Opcode::LdMs)
                                   : (tells ? Opcode::LdFeedback : Opcode::Ld),
                  operands, options);
    const LaneStep checked = CheckMapping();
    const auto texel = [=, &shape](const LaneState& lane) {
        SampleRequest request{
            Load, SampleLevel::Given,
            kFirstResource + (chosenTexture ? kPlanes.first + chosenTexture(lane) : kTexture + texture), 0};
        const auto number = [&](uint32_t c) { return static_cast<int>(lane.temps[from][c] & limits[c]); };
        for (uint32_t c = 0; c < shape.coordinates; ++c)
            request.Set(Coordinate(c), number(c));
        SetOffsets(request, offsets);
        // Two requests one after the other: the first answers with the control value that the
        // second has to carry.
        if (shape.hasSamples) { // where the sample is, comes from the texture, too
            request.operation = LoadSampleControl;
            const uint32_t control = request.Component(0);
            request.operation = LoadSample;
            request.Set(SampleParameter::Sample, fixed < kSamples ? static_cast<int>(fixed) : number(3));
            request[SampleParameter::Control] = control;
        } else if (!shape.IsBuffer()) {
            request.Set(SampleParameter::Level, number(3));
        }
        return ComponentsOf(request, swizzle);
    };
    return Behind(shape.hasIntegers ? Store(into, mask, texel) : Bounded(reg, mask, texel), checked);
}

// How large it is, and what samples it has.
LaneStep RandomBytecode::AskTexture()
{
    // The kinds of result lie from bit 11 on. The integer of a sample count has another code than
    // that of a size.
    constexpr uint32_t kFloat = 0 << 11, kReciprocal = 1 << 11, kInteger = 2 << 11, kIntegerCount = 1 << 11;
    // Kinds 0 to 2 ask for a size as floats, with reciprocals or as integers; 3 asks for the
    // number of samples, 4 for the place of one and 5 for the length of the buffer.
    const uint32_t kind = Below(6), mask = 1 + Below(15), from = kFirstInteger + Below(kNumbers),
                   channel = Below(4);
    const auto swizzle = static_cast<uint8_t>(Below(2) ? Below(256) : uint32_t{SShaderSwizzle::XYZW});
    const TokenList place = Selected(Temp, kScratch, 3);
    if (kind < 3) {
        // The last shape is the buffer, which has an instruction of its own below.
        const uint32_t texture = Below(kTextures - 1),
                       reg = Below(kNumbers) + (kind == 2 ? kFirstInteger : 0);
        const TextureShape& shape = kShapes[texture];
        // The size of a cube is that of a face, so its layers come third, as those of a plane do.
        const uint32_t directions = shape.isCube ? 2 : shape.Directions();
        std::function<uint32_t(const LaneState&)> chosenTexture; // all have the same size
        // Keeps the level below kLevels.
        program_->Add(Opcode::And, {Masked(Temp, kScratch, 8), Selected(Temp, from, channel), Immediate(3)});
        InstructionOptions options = {.controls = kind == 0 ? kFloat : kind == 1 ? kReciprocal : kInteger};
        const TokenList asked = TextureAt(texture, swizzle, options, chosenTexture);
        program_->Add(Opcode::ResInfo, {Masked(Temp, kind == 2 ? reg : kScratch, mask), place, asked},
                      options);
        const auto sizes = [=](const LaneState& lane) {
            Dwords values = {0, 0, 0, kLevels};
            // Directions halve with each level but stay at least 1, while layers keep their
            // number. At level 3 a volume of 64, 32 and 6 has 8, 4 and 1.
            for (uint32_t c = 0; c < directions + shape.isArray; ++c)
                values[c] =
                    c < directions ? std::max(kSize[c] >> (lane.temps[from][channel] & 3), 1u) : kSize[c];
            // Reciprocals are for directions alone: 8 becomes 0.125, but layers and levels stay
            // whole. Components that a shape lacks are zero and are not divided by either.
            for (uint32_t c = 0; c < 4 && kind != 2; ++c) {
                const auto size = static_cast<float>(values[c]);
                values[c] = U(kind == 1 && c < directions ? 1 / size : size);
            }
            return Swizzled(values, swizzle);
        };
        return kind == 2 ? Store(reg, mask, sizes) : Bounded(reg, mask, sizes);
    }
    if (kind == 5) {
        constexpr uint32_t kBuffer = kTextures - 1;
        static_assert(kShapes[kBuffer].IsBuffer());
        program_->Add(Opcode::BufInfo, {Masked(Temp, from, mask),
                                        Bound(*program_, Resource, kTexture + kBuffer, Swizzle(swizzle))});
        return Store(from, mask, [](const LaneState&) {
            return Dwords{kSize[0], kSize[0], kSize[0], kSize[0]}; // whatever is selected
        });
    }
    // Walks around the table until it stands on a texture with samples and does not pass it by,
    // which happens one time in three. So either of the two can be chosen.
    uint32_t texture = 0;
    while (!kShapes[texture].hasSamples || Below(3) == 0)
        texture = (texture + 1) % kTextures;
    const TokenList resource = Bound(*program_, Resource, kTexture + texture, Swizzle(swizzle));
    if (kind == 3) {
        const bool isFloat = Below(2) == 0;
        const uint32_t reg = Below(kNumbers) + (isFloat ? 0 : kFirstInteger),
                       count = isFloat ? U(static_cast<float>(kSamples)) : kSamples;
        program_->Add(Opcode::SampleInfo, {Masked(Temp, isFloat ? kScratch : reg, mask), resource},
                      {.controls = isFloat ? kFloat : kIntegerCount});
        // The count is in x alone; the swizzle may bring zeros instead.
        const auto samples = [=](const LaneState&) { return Swizzled({count, 0, 0, 0}, swizzle); };
        return isFloat ? Bounded(reg, mask, samples) : Store(reg, mask, samples);
    }
    // In sixteenths of a texel. The last four rows are zeros, so that sample numbers from 4 to 7,
    // which the And lets through, find a place, too. Sample 0 lies at -0.125 and -0.375.
    constexpr float kPlaces[2 * kSamples][2] = {{-2, -6}, {6, -2}, {-6, 2}, {2, 6}}; // others are missing
    program_->Add(Opcode::And, {Masked(Temp, kScratch, 8), Selected(Temp, from, channel), Immediate(7)});
    program_->Add(Opcode::SamplePos, {Masked(Temp, kScratch, mask), resource, place});
    return Bounded(Below(kNumbers), mask, [=](const LaneState& lane) {
        const auto& [x, y] = kPlaces[lane.temps[from][channel] & 7];
        return Swizzled({U(x / 16), U(y / 16), 0, 0}, swizzle);
    });
}

// Neighbours lie behind each other, so that reads can be put together.
LaneStep RandomBytecode::ReadBuffer()
{
    const bool hasElements = Below(2) == 0;
    // The limits keep four dwords inside the buffer. In an element the last is at most 4 + 3 = 7,
    // its end; by bytes it is 31 + 4 + 3 = 38 of 64.
    const uint32_t mask = 1 + Below(15), reg = kFirstInteger + Below(kNumbers),
                   from = kFirstInteger + Below(kNumbers), channel = Below(4), dword = Below(5),
                   last = hasElements ? kBufferDwords / kElementDwords - 1 : kBufferDwords / 2 - 1;
    const auto swizzle = static_cast<uint8_t>(Below(2) ? Below(256) : uint32_t{SShaderSwizzle::XYZW});
    const TokenList place = Selected(Temp, kScratch, 0),
                    buffer = Bound(*program_, Resource, kElements + !hasElements, Swizzle(swizzle));
    program_->Add(Opcode::And, {Masked(Temp, kScratch, 1), Selected(Temp, from, channel), Immediate(last)});
    std::vector<TokenList> operands = {Masked(Temp, reg, mask), place, buffer};
    // An element's number and the bytes within it are separate operands, the second right before
    // the buffer. The other buffer wants one address, so the scratch register becomes place * 4 +
    // 4 * dword before the load is added.
    if (hasElements)
        operands.insert(operands.end() - 1, Immediate(4 * dword));
    else
        program_->Add(Opcode::IMad, {Masked(Temp, kScratch, 1), place, Immediate(4), Immediate(4 * dword)});
    const bool tells = MayTellMapping(operands);
    program_->Add(hasElements ? (tells ? Opcode::LdStructuredFeedback : Opcode::LdStructured)
                              : (tells ? Opcode::LdRawFeedback : Opcode::LdRaw),
                  operands);
    const LaneStep checked = CheckMapping();
    const LaneStep loaded = Store(reg, mask, [=](const LaneState& lane) {
        // Counted in dwords: place 5 and dword 3 give 5 * 8 + 3 = 43 with elements, and 5 + 3 = 8
        // without.
        const uint32_t first =
            (lane.temps[from][channel] & last) * (hasElements ? kElementDwords : 1) + dword;
        Dwords values;
        for (uint32_t c = 0; c < 4; ++c)
            values[c] = BufferDword(first + (swizzle >> 2 * c & 3));
        return values;
    });
    // The status is stored last, as in the program, so it wins if both go to the same register.
    return Behind(loaded, checked);
}

} // namespace OXA::TestTools
