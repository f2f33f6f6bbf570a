// What messages leave in the places of their payloads: a later one that lies there needn't move it again.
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

private:
    // What a message moves to a register of its payload. Copies of a value are alike in the same channels.
    struct SContent
    {
        uint32_t value = 0;
        uint32_t original = CLiveRanges::kNone; // stands for the class that is copied

        bool operator==(const SContent&) const = default;
    };
    struct SPayload
    {
        uint32_t first = 0; // register
        uint32_t start = 0; // place
        uint32_t count = 0;
    };
    // How good the place of an earlier payload is.
    struct SRating
    {
        uint32_t moves = 0;  // that it spares
        bool isReady = true; // the payload needn't wait there, or no longer than these moves take

        auto operator<=>(const SRating&) const = default;
    };

    SContent ContentOf(uint32_t reg) const;
    SRating Rate(const SRegisterGroup& group, const SPayload& earlier, int32_t position, bool mayWait) const;

    const CLiveRanges& ranges_;
    const COccupiedPlaces& file_;
    Array<SContent> left_;              // by place: by the last payload there
    Array<SContent> wanted_;            // by register of the payload at hand
    std::array<SPayload, 16> payloads_; // that got their places last
    uint32_t count_ = 0;
};

} // namespace OXA
