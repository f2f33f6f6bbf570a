// Cubes are loaded as arrays of six faces. Texels of the footprint that fall off a face lie on the next one.
#include "ilrewrite/integer_gather.h"

#include "il/opcode_table.h"

#include <bit>

namespace OXA {
namespace {

// Emits shader steps that turn a direction into whole texel coordinates on one of the six faces
// and load the texels of the footprint one by one. EmitCube sets the order: FindFace picks the
// face, FindFaceCoordinates finds where the footprint begins, then each texel that gives a channel
// goes through FixEdges and Load. The temporaries carry the state: texel holds coordinates, face
// and the first slice of an array's layer, place holds the direction and later the spot to load.
// FixEdges overwrites place, so whatever needs the direction has to come before the loop.
constexpr uint32_t kFaces = 6;
constexpr uint32_t kHalf = 0x3F000000;

// Two signed axes of the direction are the face's coordinates.
struct FaceAxis
{
    // Component of the scaled direction in scratch, 0 to 2 for x to z.
    uint32_t axis;
    bool isNegative;
};
// The row is the face, the column the coordinate. A face's own axis is missing from its row, as it
// is the same all over that face.
constexpr FaceAxis kFaceAxes[kFaces][2] = {
    {{2, true}, {1, true}},   // +x
    {{2, false}, {1, true}},  // -x
    {{0, false}, {2, false}}, // +y
    {{0, false}, {2, true}},  // -y
    {{0, false}, {1, true}},  // +z
    {{0, true}, {1, true}},   // -z
};

// Where a coordinate on the next face comes from.
enum class Place : uint8_t
{
    // Same keeps what FixEdges has copied from texel; First is 0 and Last is the size less one.
    Same,
    First,
    Last,
    I,
    J,
    BackwardI, // counted from the face's end
    BackwardJ,
};
// With faces of 4 texels, (1, -1) on +x finds {2, Last, BackwardI} and so becomes (3, 3 - 1 = 2)
// on +y.
struct Neighbour
{
    uint32_t face;
    Place x, y;
};
using enum Place;
// Beyond the edges i < 0, i > last, j < 0 and j > last.
constexpr Neighbour kNeighbours[kFaces][4] = {
    {{4, Last, Same}, {5, First, Same}, {2, Last, BackwardI}, {3, Last, I}},
    {{5, Last, Same}, {4, First, Same}, {2, First, I}, {3, First, BackwardI}},
    {{1, J, First}, {0, BackwardJ, First}, {5, BackwardI, First}, {4, Same, First}},
    {{1, BackwardJ, Last}, {0, J, Last}, {4, Same, Last}, {5, BackwardI, Last}},
    {{1, Last, Same}, {0, First, Same}, {2, Same, Last}, {3, Same, First}},
    {{0, Last, Same}, {1, First, Same}, {2, BackwardI, First}, {3, BackwardI, Last}},
};

// The face stays a float until FindFaceCoordinates converts it, and immediates are given as words:
// 4 becomes 0x40800000.
uint32_t FloatBits(uint32_t value) { return std::bit_cast<uint32_t>(static_cast<float>(value)); }

SShaderSourceRegisterToken Absolute(SShaderSourceRegisterToken token)
{
    token.absolute = true;
    return token;
}
// Sets the flag rather than flipping it, so false gives the plain value.
SShaderSourceRegisterToken Negative(SShaderSourceRegisterToken token, bool isNegative = true)
{
    token.negate = isNegative;
    return token;
}

} // namespace

void IntegerGather::EmitCube()
{
    SavePredicate();
    FindFace();
    FindFaceCoordinates();
    for (const Texel& texel : kTexels) {
        StepTo(texel);
        const Mask channels = ChannelsOf(texel);
        if (channels == 0)
            continue;
        FixEdges(texel);
        // FixEdges leaves the face alone in place.z, so the layer's first slice is added after it:
        // layer 2 and face 4 give 12 + 4 = 16.
        if (gather_.isArray)
            emit_.Op(ILOpcode::AddInt)
                .Dst(To(t_.place, Mask::Z))
                .Src(Component(t_.place, 2))
                .Src(Component(t_.texel, 3));
        Load(channels);
    }
    RestorePredicate();
}

// texel.z = the face, by the longest axis of the direction; scratch.w = the length along it. The direction
// stays in `place` until the first texel needs that.
void IntegerGather::FindFace()
{
    // Selects the third operand where the first is at least the second, else the fourth. On a tie
    // z goes before y, and both go before x.
    const SShaderOpcodeToken longer = Comparing(ILOpcode::CompareSelectFloat, ILComparison::GreaterEqual);
    const auto x = Component(t_.place, 0), y = Component(t_.place, 1), z = Component(t_.place, 2);
    const auto length = Component(t_.scratch, 3), face = Component(t_.texel, 2);
    const auto toLength = To(t_.scratch, Mask::W), toFace = To(t_.texel, Mask::Z);
    emit_.Op(ILOpcode::Move).Dst(To(t_.place)).SrcOf(il_, 0);
    emit_.Op(longer).Dst(toLength).Src(Absolute(z)).Src(Absolute(y)).Src(z).Src(y);
    emit_.Op(longer)
        .Dst(toFace)
        .Src(Absolute(z))
        .Src(Absolute(y))
        .Src(ILImmediate(FloatBits(4)))
        .Src(ILImmediate(FloatBits(2)));
    // The face is chosen before the length takes in x; the other way round, the test would compare
    // x with itself and never give face 0. For (-3, 1, 2) the length is 2 and the face 4, then 0
    // and -3, and the sign makes it face 1.
    emit_.Op(longer).Dst(toFace).Src(Absolute(length)).Src(Absolute(x)).Src(face).Src(ILImmediate(0));
    emit_.Op(longer).Dst(toLength).Src(Absolute(length)).Src(Absolute(x)).Src(length).Src(x);
    // The face on the negative side follows.
    emit_.Op(ILOpcode::AddFloat).Dst(To(t_.texel, Mask::Y)).Src(face).Src(ILImmediate(FloatBits(1)));
    emit_.Op(Comparing(ILOpcode::CompareSelectFloat, ILComparison::Less))
        .Dst(toFace)
        .Src(length)
        .Src(ILImmediate(0))
        .Src(Component(t_.texel, 1))
        .Src(face);
}

void IntegerGather::FindFaceCoordinates()
{
    const auto length = Component(t_.scratch, 3);
    // From here on scratch.w, which length names, is the reciprocal. It is taken of the absolute
    // value so that the other axes keep their signs for kFaceAxes.
    emit_.Op(ILOpcode::ReciprocalFloat).Dst(To(t_.scratch, Mask::W)).Src(Absolute(length));
    // With the halving below, the coordinates run from -0.5 to 0.5: (2, 1, -1) becomes (1, 0.5,
    // -0.5), then (0.5, 0.25, -0.25).
    emit_.Op(ILOpcode::MultiplyFloat).Dst(To(t_.scratch, Mask::XYZ)).Src(From(t_.place)).Src(length);
    emit_.Op(ILOpcode::MultiplyFloat)
        .Dst(To(t_.scratch, Mask::XYZ))
        .Src(From(t_.scratch))
        .Src(ILImmediate(kHalf));
    // x is otherwise written only inside the ifs; y already has a value from FindFace.
    emit_.Op(ILOpcode::Move).Dst(To(t_.texel, Mask::X)).Src(ILImmediate(0));
    for (uint32_t face = 0; face < kFaces; ++face) {
        emit_.Op(Comparing(ILOpcode::IfCompareFloat, ILComparison::Equal))
            .Src(Component(t_.texel, 2))
            .Src(ILImmediate(FloatBits(face)));
        for (uint32_t c = 0; c < 2; ++c) {
            const FaceAxis& axis = kFaceAxes[face][c];
            emit_.Op(ILOpcode::Move)
                .Dst(To(t_.texel, 1u << c))
                .Src(Negative(Component(t_.scratch, axis.axis), axis.isNegative));
        }
        emit_.Op(ILOpcode::EndIf);
    }
    // The footprint begins half a texel before the coordinates.
    emit_.Op(ILOpcode::AddFloat).Dst(To(t_.texel, Mask::XY)).Src(From(t_.texel)).Src(ILImmediate(kHalf));
    emit_.Op(ILOpcode::IntToFloat).Dst(To(t_.scratch)).Src(From(size_));
    // Faces are square, so the width scales both. With a size of 4, (0.75, 0.25) becomes (3, 1),
    // then (2.5, 0.5), and rounds down to (2, 0).
    emit_.Op(ILOpcode::MultiplyFloat)
        .Dst(To(t_.texel, Mask::XY))
        .Src(From(t_.texel))
        .Src(Component(t_.scratch, 0));
    emit_.Op(ILOpcode::AddFloat)
        .Dst(To(t_.texel, Mask::XY))
        .Src(From(t_.texel))
        .Src(ILImmediate(kHalf | 0x80000000));
    // The half makes rounding down pick the nearest layer: 2.6 becomes 3.1 and then 3. This must
    // be read before FixEdges puts the last coordinate into place.w.
    if (gather_.isArray)
        emit_.Op(ILOpcode::AddFloat)
            .Dst(To(t_.texel, Mask::W))
            .Src(Component(t_.place, 3))
            .Src(ILImmediate(kHalf));
    const Mask used = gather_.isArray ? Mask::XYZW : Mask::XYZ;
    // The conversion alone would cut toward zero, and -0.5 has to become -1, the texel beyond the
    // edge, not 0.
    emit_.Op(ILOpcode::RoundDown).Dst(To(t_.texel, used)).Src(From(t_.texel));
    emit_.Op(ILOpcode::FloatToInt).Dst(To(t_.texel, used)).Src(From(t_.texel));
    if (gather_.isArray)
        emit_.Op(ILOpcode::MultiplyUInt)
            .Dst({ILRegister::Null, 0})
            .Dst(To(t_.texel, Mask::W))
            .Src(From(t_.texel))
            .Src(ILImmediate(kFaces));
}

// place.xyz = the texel's coordinates and face, wherever it lies
void IntegerGather::FixEdges(const Texel& texel)
{
    const auto last = Component(t_.place, 3);
    emit_.Op(ILOpcode::Move).Dst(To(t_.place, Mask::XYZ)).Src(From(t_.texel));
    emit_.Op(ILOpcode::AddInt)
        .Dst(To(t_.place, Mask::W))
        .Src(Component(size_, 0))
        .Src(ILImmediate(0xFFFFFFFF));
    // One test for each axis is enough: the footprint's first texel lies from -1 to last, its
    // second from 0 to last + 1. The comparison is signed, as -1 must count as less than 0.
    const auto ifBeyond = [&](uint32_t axis, uint32_t side) {
        CILStep test =
            emit_.Op(Comparing(ILOpcode::IfCompareInt, side ? ILComparison::Greater : ILComparison::Less));
        test.Src(Component(t_.texel, axis));
        side ? test.Src(last) : test.Src(ILImmediate(0));
    };
    // The tests read texel while the moves write place, so a texel that has moved to another face
    // is not taken for one of that face and moved again.
    for (uint32_t face = 0; face < kFaces; ++face) {
        emit_.Op(Comparing(ILOpcode::IfCompareUInt, ILComparison::Equal))
            .Src(Component(t_.texel, 2))
            .Src(ILImmediate(face));
        ifBeyond(0, texel.i);
        ifBeyond(1, texel.j);
        MoveToCorner(texel);
        emit_.Op(ILOpcode::Else);
        MoveToNeighbour(face, texel.i);
        emit_.Op(ILOpcode::EndIf);
        emit_.Op(ILOpcode::Else);
        ifBeyond(1, texel.j);
        // The edges of j follow the two of i in the table, so j = 1 finds column 3.
        MoveToNeighbour(face, 2 + texel.j);
        emit_.Op(ILOpcode::EndIf);
        emit_.Op(ILOpcode::EndIf);
        emit_.Op(ILOpcode::EndIf);
    }
}

// No face has a texel there: the nearest one of this face stands in.
void IntegerGather::MoveToCorner(const Texel& texel)
{
    const uint32_t sides[] = {texel.i, texel.j};
    for (uint32_t c = 0; c < 2; ++c) {
        CILStep move = emit_.Op(ILOpcode::Move);
        move.Dst(To(t_.place, 1u << c));
        sides[c] ? move.Src(Component(t_.place, 3)) : move.Src(ILImmediate(0));
    }
}

void IntegerGather::MoveToNeighbour(uint32_t face, uint32_t edge)
{
    const Neighbour& neighbour = kNeighbours[face][edge];
    // i and j come from texel, not from place, so writing x first cannot spoil a y that is made
    // from i.
    const auto last = Component(t_.place, 3), i = Component(t_.texel, 0), j = Component(t_.texel, 1);
    emit_.Op(ILOpcode::Move).Dst(To(t_.place, Mask::Z)).Src(ILImmediate(neighbour.face));
    for (uint32_t c = 0; c < 2; ++c) {
        const Place from = c == 0 ? neighbour.x : neighbour.y;
        const auto to = To(t_.place, 1u << c);
        switch (from) {
        case Same:
            break;
        case First:
            emit_.Op(ILOpcode::Move).Dst(to).Src(ILImmediate(0));
            break;
        case Last:
            emit_.Op(ILOpcode::Move).Dst(to).Src(last);
            break;
        case I:
        case J:
            emit_.Op(ILOpcode::Move).Dst(to).Src(from == I ? i : j);
            break;
        case BackwardI:
        case BackwardJ:
            emit_.Op(ILOpcode::AddInt).Dst(to).Src(last).Src(Negative(from == BackwardI ? i : j));
        }
    }
}

} // namespace OXA
