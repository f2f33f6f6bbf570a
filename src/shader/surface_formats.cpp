/*
 * Tells through which format a kernel reads a typed surface and how it makes the values from the
 * bits. The table holds the answer for the early generations, and FindSurfaceFormat adjusts a copy
 * of the row from FamD on.
 */
#include "shader/surface_formats.h"

#include <algorithm>
#include <iterator>

namespace OXA {
namespace {

using enum TexelValue;
using enum TexelFields;

// A row with two numbers is read as it is. In {26, 50, Float, 2, 32, Halves}, format 26 is read as
// 50, and each of its two floats is joined from two 16-bit components.
constexpr SurfaceFormat kFormats[] = {
    {9, 50, Float, 4, 32, Wide},
    {10, 50, SignedInteger, 4, 32, Wide},
    {11, 50, Integer, 4, 32, Wide},
    {26, 50, Float, 2, 32, Halves},
    {27, 50, SignedInteger, 2, 32, Halves},
    {28, 50, Integer, 2, 32, Halves},
    {34, 34},
    {35, 35},
    {36, 36},
    {48, 50, Float, 4, 16},
    {49, 50, SignedInteger, 4, 16},
    {50, 50},
    {51, 50, Normalized, 4, 16},
    {52, 50, SignedNormalized, 4, 16},
    {64, 66, Float, 2, 16},
    {65, 66, SignedInteger, 2, 16},
    {66, 66},
    {67, 66, Normalized, 2, 16},
    {68, 66, SignedNormalized, 2, 16},
    {71, 73, Float, 1, 16},
    {72, 73, SignedInteger, 1, 16},
    {73, 73},
    {74, 73, Normalized, 1, 16},
    {75, 73, SignedNormalized, 1, 16},
    {78, 36, Float, 3, 11, Word},
    {79, 36, Normalized, 4, 10, Word},
    {81, 36, Integer, 4, 10, Word},
    {97, 98, SignedInteger, 4, 8},
    {98, 98},
    {99, 98, Normalized, 4, 8},
    {101, 98, SignedNormalized, 4, 8},
    {117, 118, SignedInteger, 2, 8},
    {118, 118},
    {119, 118, Normalized, 2, 8},
    {120, 118, SignedNormalized, 2, 8},
    {123, 124, SignedInteger, 1, 8},
    {124, 124},
    {125, 124, Normalized, 1, 8},
    {126, 124, SignedNormalized, 1, 8},
};

} // namespace

std::optional<SurfaceFormat> FindSurfaceFormat(SURFACE_FORMAT format, Generation generation)
{
    const SurfaceFormat* row =
        std::ranges::find(kFormats, static_cast<uint32_t>(format), &SurfaceFormat::code);
    // A code without a row gives an empty result, whatever the generation.
    if (row == std::end(kFormats))
        return {};
    SurfaceFormat found = *row;
    if (generation < Generation::FamD || found.fields == Word)
        return found;
    // FamD converts all but normalized values, and leaves these as they lie in memory.
    if (found.value != Normalized && found.value != SignedNormalized)
        return SurfaceFormat{found.code, found.code};
    // Format 99 is now read as 99 instead of 98, its four 8-bit components arriving together in
    // one dword.
    found.readable = found.code;
    found.fields = Packed;
    return found;
}

} // namespace OXA
