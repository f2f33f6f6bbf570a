// What each operation of the input language takes, and which fields its instructions carry.
#pragma once

#include "il_tokens.h"

#include <algorithm>
#include <cstdint>
#include <iterator>

namespace OXA {

// The data of an operand.
enum class ILData : uint8_t
{
    None = 0, // no typed value
    Float = 1,
    Int = 2,
    UInt = 3,
    Int16 = 4,
    UInt16 = 5,
    Int8 = 6,
    UInt8 = 7,
    Double = 8,
    Int64 = 9,
    UInt64 = 10,
    Untyped = 11, // 32 bits passed on as they are; negation treats them as a float
    Half = 12,    // the 16 bits of a float
    Texel = 13,   // only results: what the texture has
    Record = 14,  // whole registers with no number of their own: parts of a request, or of its answer
};
constexpr bool Is64Bit(ILData data)
{
    return data == ILData::Double || data == ILData::Int64 || data == ILData::UInt64;
}
// Nothing but the lowest 16 bits counts.
constexpr bool IsShort(ILData data)
{
    return (data >= ILData::Int16 && data <= ILData::UInt8) || data == ILData::Half;
}
constexpr bool IsInteger(ILData data)
{
    return (data >= ILData::Int && data <= ILData::UInt8) || data == ILData::Int64 || data == ILData::UInt64;
}

// How many bits of an integer the program wants.
template <class Token>
uint32_t BitsOf(const Token& token)
{
    return token.precision == ILPrecision::Bits8 ? 8 : token.precision == ILPrecision::Bits16 ? 16 : 32;
}
// Whether who takes an integer of so many bits for this minds what lies above them.
constexpr bool ReadsBeyond(ILData data, uint32_t bits)
{
    return (bits < 32 && (data == ILData::Int || data == ILData::UInt)) ||
           (bits == 8 && (data == ILData::Int16 || data == ILData::UInt16));
}
constexpr bool HasSign(ILData data) { return data == ILData::Int || data == ILData::Int16; }

// A set of sources: bit s for source s, bit 7 for all from there on.
using ILSourceSet = uint8_t;
constexpr ILSourceSet kAllSources = 0xFF;
constexpr ILSourceSet kAllButFirstSource = 0xFE;
template <class... Index>
constexpr ILSourceSet Sources(Index... index)
{
    return static_cast<ILSourceSet>((0 | ... | (1 << index)));
}
constexpr bool Contains(ILSourceSet set, uint32_t source) { return (set >> std::min(source, 7u) & 1) != 0; }

// Sources that a result is a copy of, or a choice from: from the first one to the one before the end. Signs
// of floats are in their bits.
struct ILCopied
{
    uint8_t first = 0, end = 0;
    bool isBitwise = false; // they are combined bit by bit
};

// The data of every source, of which the last one given holds for all further sources, and of the results:
// like that of the last source where nothing else is said. Signs of operands go by it, and so do comparisons.
struct ILOperandData
{
    constexpr ILOperandData(ILData all) : ILOperandData(all, all, all, all) {}
    constexpr ILOperandData(ILData first, ILData rest) : ILOperandData(first, rest, rest, rest) {}
    constexpr ILOperandData(ILData a, ILData b, ILData rest) : ILOperandData(a, b, rest, rest) {}
    constexpr ILOperandData(ILData a, ILData b, ILData c, ILData rest) : classes{a, b, c, rest}, result(rest)
    {
        for (uint32_t s = 0; s < std::size(numbers); ++s)
            numbers[s] = (*this)[s] == ILData::Untyped ? ILData::None : (*this)[s];
    }

    constexpr ILOperandData Gives(ILData data) const
    {
        ILOperandData changed = *this;
        changed.result = data;
        return changed;
    }
    constexpr ILOperandData Copies(uint8_t first, uint8_t end) const
    {
        ILOperandData changed = *this;
        changed.copied = {first, end};
        return changed;
    }
    constexpr ILOperandData Combines(uint8_t count) const
    {
        ILOperandData changed = *this;
        changed.copied = {0, count, true};
        return changed;
    }

    constexpr ILOperandData Reads(ILData number, ILSourceSet sources = kAllSources) const
    {
        ILOperandData changed = *this;
        for (uint32_t s = 0; s < std::size(numbers); ++s)
            if (Contains(sources, s))
                changed.numbers[s] = number;
        return changed;
    }
    constexpr ILOperandData Wraps() const
    {
        ILOperandData changed = *this;
        changed.wraps = true;
        return changed;
    }
    constexpr ILOperandData Mixes() const
    {
        ILOperandData changed = *this;
        changed.mixesChannels = true;
        return changed;
    }

    constexpr ILData operator[](uint32_t source) const { return classes[std::min(source, 3u)]; }
    // None for what is only copied, or names memory.
    constexpr ILData ReadAs(uint32_t source) const { return numbers[std::min(source, 7u)]; }

    ILData classes[4];
    ILData numbers[8] = {}; // what the operation takes each source for, also where signs go by another type
    ILData result;
    ILCopied copied;
    bool wraps = false;         // the low bits of an integer come from those of others, whatever their sign
    bool mixesChannels = false; // each result comes from several of them
};

// What an operation does to the memory that its operands name.
enum class ILAccess : uint8_t
{
    None, // they name none
    Asks, // where it lies, or how large it is
    Reads,
    Writes,
    Updates, // reads and writes
};

// How large those pieces are that it moves there, or from there, bit by bit.
enum class ILElements : uint8_t
{
    Dwords,
    Words,
    Bytes,
    OfPrecision, // as large as the precision of the data says
    Texels,      // the texture has a form of its own, which the data takes
};

// Where an operation takes registers that stand for memory, samplers and pointers.
struct ILOperandPlaces
{
    uint8_t sampler = 0;  // its source; 0 for none
    uint8_t resource = 0; // its source; 0 for none
    ILSourceSet moreResources = 0;
    ILSourceSet memory = 0;
    uint8_t memoryDestinations = 0; // so many, from destination 0 on
    ILSourceSet pointers = 0;
    bool pointerDestination = false; // destination 0

    ILAccess access = ILAccess::None;
    ILElements elements = ILElements::Dwords;
    ILSourceSet stored = 0; // sources that have the data of a write

    constexpr bool NameMemory() const
    {
        return (sampler | resource | moreResources | memory | memoryDestinations) != 0;
    }
};

struct ILOpcodeInfo
{
    enum Flags : uint64_t
    {
        Predicable = 1 << 0,
        // Fields of the header that compact streams keep for the operation.
        CarriesResourceType = 1 << 1,
        CarriesComparison = 1 << 2,
        CarriesTest = 1 << 3,
        // Fields of the header that must be set.
        NeedsComparison = 1 << 4,
        NeedsTest = 1 << 5,
        // Values behind the operands.
        HasLabel = 1 << 6,
        HasStreamNumber = 1 << 7,
        HasSinglePass = 1 << 8,
        MayReturnMapping = 1 << 9, // a second destination, when the header asks for it
        TestsPredicate = 1 << 10,  // source 0 may be a predicate register
        AsksRasterizer = 1 << 11,  // source 0 may be the rasterizer
        TakesAddressSpace = 1 << 12,
        ComparesTexels = 1 << 13,
        NarrowData = 1 << 14,      // works on 8 or 16 bits
        Moves = 1 << 15,           // its source as it is, 32 bits a channel
        Gathers = 1 << 16,         // one channel of four texels
        Discards = 1 << 17,        // pixels
        ReadsNeighbours = 1 << 18, // values of the pixels beside its own
        Emits = 1 << 19,           // a vertex
        Cuts = 1 << 20,            // a strip
        ComputesDoubles = 1 << 21,
        ExpandsDoubles = 1 << 22 | ComputesDoubles, // has no instruction of its own
        SteersFlow = 1 << 23,
        StartsArm = 1 << 24 | SteersFlow, // of a switch
        Breaks = 1 << 25 | SteersFlow,
        Continues = 1 << 26 | SteersFlow,
        Calls = 1 << 27 | SteersFlow,
        StartsFunction = 1 << 28 | SteersFlow,
        Returns = 1 << 29 | SteersFlow,
        ReadsMatrix = 1 << 30,     // in registers that it does not name
        UpdatesSample = 1u << 31,  // of a multisampled surface
        Needs16Lanes = 1ull << 32, // at least
        Excludes32Lanes = 1ull << 33,
        // Sees what other lanes hold or whether they are there, or is one message for all of them.
        OfWholeThread = 1ull << 34,
        // One message or record for all lanes, whose sources count also in those that went another way.
        ReadsWaitingLanes = 1ull << 35 | OfWholeThread,
    };

    constexpr bool Has(Flags flag) const { return (flags & flag) == flag; }

    ILOpcode opcode;
    uint8_t destinations;
    uint8_t sources;
    ILOperandData data;
    uint64_t flags = 0;
    ILOperandPlaces places = {};
};

// By opcode; the last row stands for every number that is no opcode.
extern const ILOpcodeInfo g_ilOpcodes[kILOpcodeCount + 1];

inline const ILOpcodeInfo& InfoOf(ILOpcode opcode)
{
    return g_ilOpcodes[std::min(static_cast<uint32_t>(opcode), kILOpcodeCount)];
}
inline const ILOpcodeInfo& InfoOf(const SShaderOpcodeToken& token) { return InfoOf(token.opcode); }

// Rewrites compute sources in front of an operation, for lanes that wait elsewhere, too, if it reads these.
// The mark is in a bit of the header that clients have no use for.
constexpr uint32_t kForAllLanes = 1;
inline bool RunsForAllLanes(const SShaderOpcodeToken& token)
{
    return (token.reserved & kForAllLanes) != 0 && InfoOf(token).Has(ILOpcodeInfo::Predicable);
}
// Whether what its sources have in lanes that wait elsewhere matters.
inline bool ServesWaitingLanes(const SShaderOpcodeToken& token)
{
    return InfoOf(token).Has(ILOpcodeInfo::ReadsWaitingLanes) || RunsForAllLanes(token);
}

inline uint32_t GetOpcodeNumDestinations(const SShaderOpcodeToken& token)
{
    const ILOpcodeInfo& info = InfoOf(token);
    return info.destinations + (token.returnsMappingStatus && info.Has(ILOpcodeInfo::MayReturnMapping));
}
// 0 for the variable-length opcode: each of its instructions has a count of its own.
inline uint32_t GetOpcodeNumSources(const SShaderOpcodeToken& token) { return InfoOf(token).sources; }
inline ILData GetOpcodeSourceDataType(const SShaderOpcodeToken& token, uint32_t source)
{
    return InfoOf(token).data[source];
}

inline bool OpcodeUsesSampler(const SShaderOpcodeToken& token) { return InfoOf(token).places.sampler != 0; }
inline uint32_t GetOpcodeSamplerSourceIndex(const SShaderOpcodeToken& token)
{
    return InfoOf(token).places.sampler;
}
inline uint32_t GetOpcodeResourceSourceIndex(const SShaderOpcodeToken& token)
{
    return InfoOf(token).places.resource;
}

inline bool IsVariableLengthOpcode(const SShaderOpcodeToken& token)
{
    return token.opcode == ILOpcode::Printf;
}
inline bool OpcodeHasLabel(const SShaderOpcodeToken& token)
{
    return InfoOf(token).Has(ILOpcodeInfo::HasLabel);
}
inline bool OpcodeHasStreamOutNumber(const SShaderOpcodeToken& token)
{
    return InfoOf(token).Has(ILOpcodeInfo::HasStreamNumber);
}
inline bool OpcodeHasSinglePassLoopFlag(const SShaderOpcodeToken& token)
{
    return InfoOf(token).Has(ILOpcodeInfo::HasSinglePass);
}
inline bool OpcodeNeedsComparison(const SShaderOpcodeToken& token)
{
    return InfoOf(token).Has(ILOpcodeInfo::NeedsComparison);
}
inline bool OpcodeNeedsTest(const SShaderOpcodeToken& token)
{
    return InfoOf(token).Has(ILOpcodeInfo::NeedsTest);
}
// Sampling that compares texels with a reference.
inline bool OpcodeComparesTexels(const SShaderOpcodeToken& token)
{
    return InfoOf(token).Has(ILOpcodeInfo::ComparesTexels);
}
// Operations on 8-bit and 16-bit data.
inline bool OpcodeUsesNarrowData(const SShaderOpcodeToken& token)
{
    return InfoOf(token).Has(ILOpcodeInfo::NarrowData);
}

inline bool OpcodeSupportsPredicate(ILOpcode opcode) { return InfoOf(opcode).Has(ILOpcodeInfo::Predicable); }
inline bool OpcodeCarriesResourceType(ILOpcode opcode)
{
    return InfoOf(opcode).Has(ILOpcodeInfo::CarriesResourceType);
}
inline bool OpcodeCarriesComparison(ILOpcode opcode)
{
    return InfoOf(opcode).Has(ILOpcodeInfo::CarriesComparison);
}
inline bool OpcodeCarriesTest(ILOpcode opcode) { return InfoOf(opcode).Has(ILOpcodeInfo::CarriesTest); }

inline bool IsMove(ILOpcode opcode) { return InfoOf(opcode).Has(ILOpcodeInfo::Moves); }
inline bool IsGather(ILOpcode opcode) { return InfoOf(opcode).Has(ILOpcodeInfo::Gathers); }
inline bool EmitsVertex(ILOpcode opcode) { return InfoOf(opcode).Has(ILOpcodeInfo::Emits); }
inline bool CutsStrip(ILOpcode opcode) { return InfoOf(opcode).Has(ILOpcodeInfo::Cuts); }
// --- Memory
// Whether the operands that have its data may be halves, which lie in memory as they are.
inline bool MovesHalves(ILOpcode opcode)
{
    const ILElements elements = InfoOf(opcode).places.elements;
    return elements == ILElements::Words || elements == ILElements::OfPrecision;
}
inline bool WritesMemory(ILOpcode opcode) { return InfoOf(opcode).places.access >= ILAccess::Writes; }
// Whether the scope of the header may order it with those of other threads: textures are never written.
inline bool IsOrderable(ILOpcode opcode)
{
    const ILOperandPlaces& places = InfoOf(opcode).places;
    return places.access >= ILAccess::Reads && places.resource == 0;
}

// Branches, loops, calls and returns.
inline bool IsFlowControl(ILOpcode opcode) { return InfoOf(opcode).Has(ILOpcodeInfo::SteersFlow); }
inline bool IsArmLabel(ILOpcode opcode) { return InfoOf(opcode).Has(ILOpcodeInfo::StartsArm); }
inline bool IsBreak(ILOpcode opcode) { return InfoOf(opcode).Has(ILOpcodeInfo::Breaks); }
inline bool IsContinue(ILOpcode opcode) { return InfoOf(opcode).Has(ILOpcodeInfo::Continues); }
inline bool IsCall(ILOpcode opcode) { return InfoOf(opcode).Has(ILOpcodeInfo::Calls); }
inline bool IsFunctionLabel(ILOpcode opcode) { return InfoOf(opcode).Has(ILOpcodeInfo::StartsFunction); }
inline bool IsReturn(ILOpcode opcode) { return InfoOf(opcode).Has(ILOpcodeInfo::Returns); }

// To 64 bits.
inline bool WidensNumbers(ILOpcode opcode)
{
    const ILOperandData& data = InfoOf(opcode).data;
    return Is64Bit(data.result) && !Is64Bit(data[0]);
}

// The channels that an operation looks at in its sources. Numbers of 64 bits take two channels each, and
// those that become wide or narrow stand in the first ones.
inline SShaderWriteMask ChannelsOfSources(ILOpcode opcode, SShaderWriteMask written)
{
    constexpr uint32_t kFirstPair = SShaderWriteMask::XY, kSecondPair = SShaderWriteMask::XYZW & ~kFirstPair;
    const ILOperandData& data = InfoOf(opcode).data;
    const bool hasFirst = (written & kFirstPair) != 0, hasSecond = (written & kSecondPair) != 0;
    if (WidensNumbers(opcode))
        return uint32_t{hasFirst} | uint32_t{hasSecond} << 1;
    if (Is64Bit(data.result))
        return (hasFirst ? kFirstPair : 0u) | (hasSecond ? kSecondPair : 0u);
    if (Is64Bit(data[0]) && written != 0)
        return (written & (written - 1)) != 0 ? kFirstPair | kSecondPair : kFirstPair;
    return written;
}

} // namespace OXA
