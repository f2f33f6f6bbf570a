// What messages leave in the places of their payloads: a later one that lies there needn't move it again. So
// other values leave alone what the next message will want, where they can.
#pragma once

#include "passes/regalloc/scan/occupied_places.h"

#include <array>
#include <compare>

namespace OXA {

class CPayloadPlaces
{
public:
    CPayloadPlaces(const CLiveRanges& ranges, const COccupiedPlaces& file) : ranges_(ranges), file_(file) {}
    ErrorCode Resize(uint32_t places);

    // The payload got its place.
    void Note(const SRegisterGroup& group, uint32_t start);
    // The free place where an earlier message left most of what this one moves to its payload. The limit when
    // there is none, or when the payload would have to wait there for the earlier message to read its own.
    uint32_t FindFilled(const SRegisterGroup& group, uint32_t limit, int32_t position, bool mayWait);

    // Keeps the payload's place for the next message behind it, if that will find something there.
    void KeepForNext(const SRegisterGroup& group, uint32_t start, bool mayWait);
    // Keeps what a payload of several messages begins with, mostly their header, up to the last of them.
    void KeepBeginning(const SRegisterGroup& group, uint32_t start);
    // The starts where a group that begins at the position would take a place that is kept.
    SPlaceRun SparedBy(const SRegisterGroup& group, int32_t position) const
    {
        if (kept_.moves == 0 || position > kept_.until || group.first == kept_.payload)
            return {};
        return {kept_.start - (group.count - 1), kept_.count + group.count - 1};
    }
    // How many moves a message would need again if others took its place.
    uint32_t KeptMoves() const { return kept_.moves; }

private:
    // What a message moves to a register of its payload. Copies of a value are alike in the same channels.
    struct SContent
    {
        uint32_t value = 0;
        uint32_t original = CLiveRanges::kNone; // stands for the class that is copied

        bool operator==(const SContent&) const = default;
    };
    struct SEarlier
    {
        uint32_t first = 0; // register
        uint32_t start = 0; // place
        uint32_t count = 0;
    };
    // How good the place of an earlier payload is: the moves count first.
    struct SRating
    {
        uint32_t moves = 0;  // that it spares
        bool isReady = true; // the payload needn't wait there, or no longer than these moves take

        auto operator<=>(const SRating&) const = default;
    };

    // Places that others leave alone while they can.
    struct SKept
    {
        uint32_t payload = 0; // the first register of the one that will lie there
        uint32_t start = 0;
        uint32_t count = 0;
        int32_t until = 0;
        uint32_t moves = 0; // that this spares
    };

    SContent ContentOf(uint32_t reg) const;
    uint32_t Want(const SRegisterGroup& group);
    int32_t LastOf(const SRegisterGroup& group) const;
    SRating Rate(const SRegisterGroup& group, const SEarlier& earlier, int32_t position, bool mayWait) const;

    const CLiveRanges& ranges_;
    const COccupiedPlaces& file_;
    Array<SContent> left_;              // by place: by the last payload there
    Array<SContent> wanted_;            // by register of the payload at hand
    std::array<SEarlier, 16> payloads_; // the last ones in their places
    uint32_t count_ = 0;
    SKept kept_;
};

} // namespace OXA
