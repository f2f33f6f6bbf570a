#include "shared/kernel/samples.h"

#include "shared/kernel/message_sheet.h"
#include "shared/kernel/shared_units.h"
#include "shared/kernel/unit_answers.h"

#include <algorithm>
#include <bit>
#include <ostream>

namespace OXA::TestTools {

namespace {

using P = SampleParameter;

constexpr const char* kOperations[] = {"sample", "compare",     "instrumented", "gather", "gather compare",
                                       "load",   "load sample", "load control", "level",  "size",
                                       "info",   "fence",       "media"};
constexpr const char* kLevels[] = {"", " with bias", " at level", " with gradients"};
constexpr const char* kParameters[] = {"",       "u",       "v",           "r",        "layer",    "level",
                                       "bias",   "clamp",   "ref",         "du/dx",    "du/dy",    "dv/dx",
                                       "dv/dy",  "dr/dx",   "dr/dy",       "offset u", "offset v", "offset r",
                                       "sample", "control", "control high"};

[[noreturn]] void Refuse(const std::string& what) { throw ExecutionError(what); }

int SignExtend(uint32_t value, unsigned width)
{
    const uint32_t sign = 1u << (width - 1);
    return static_cast<int>((value & (2 * sign - 1)) ^ sign) - static_cast<int>(sign);
}

bool IsInteger(SampleOperation operation, P parameter)
{
    const bool loads = operation >= SampleOperation::Load && operation != SampleOperation::QueryLevel;
    return loads || (parameter >= P::OffsetU && parameter <= P::OffsetR);
}

// A message as the sampler reads it.
class SamplerMessage
{
public:
    SamplerMessage(SharedUnits& units, const Message& message)
        : units_(units), message_(message), sheet_(FindSamplerMessage(message)), header_(message.HasHeader()),
          lanes_(message.Field(17, 18))
    {
        const bool isNew = IsNew(message.family);
        hasHalfParameters_ = isNew && message.Field(29, 29);
        returnsHalves_ = isNew && message.Field(30, 30);
        if (lanes_ == 3)
            Refuse("a sampler message with lane mode 3 for a plain operation");
        channels_ = lanes_ ? 8 * lanes_ : 8;
        if (message.executionSize > channels_)
            Refuse("a sampler message of " + std::to_string(channels_) + " channels, sent for " +
                   std::to_string(message.executionSize));
        if (sheet_.needsHeader && !header_)
            Refuse(std::string("the sampler's ") + Name() + " message needs a header");
        control_ = header_ ? message.Dword(0, 2) : 0;
        CheckPayload();
    }

    Response Answer()
    {
        const unsigned binding = units_.PlaceOf(message_);
        units_.reached.insert(binding);
        const auto texture = units_.textures.find(binding);
        const auto buffer = units_.surfaces.find(binding);
        if (texture != units_.textures.end())
            texture_ = texture->second;
        else if (buffer == units_.surfaces.end())
            Refuse("a sampler message names binding-table index " + std::to_string(binding) +
                   ", which has no texture");
        else if (sheet_.operation != SampleOperation::Load)
            Refuse("a buffer has no samples");
        else
            buffer_ = &buffer->second;
        return lanes_ ? AnswerChannels() : AnswerObjects();
    }

private:
    const char* Name() const { return kOperations[static_cast<size_t>(sheet_.operation)]; }
    unsigned RegistersPerParameter() const { return lanes_ == 0 ? 1 : hasHalfParameters_ ? 1 : lanes_; }

    void CheckPayload() const
    {
        const unsigned registers = static_cast<unsigned>(message_.payload.size()) - header_;
        const unsigned count = static_cast<unsigned>(sheet_.parameters.size());
        const unsigned most = lanes_ ? count * RegistersPerParameter() : (count + 3) / 4;
        // A message without parameters still has a register, and nobody reads it.
        if (registers > std::max(most, header_ ? 0u : 1u))
            Refuse(std::string("the sampler's ") + Name() + " message has " + std::to_string(registers) +
                   " registers of parameters and takes " + std::to_string(most));
        if (registers % RegistersPerParameter())
            Refuse("the last parameter of a sampler message is cut off");
    }

    uint32_t Parameter(unsigned position, unsigned lane) const
    {
        const P parameter = sheet_.parameters[position];
        uint32_t value;
        if (lanes_ == 0) {
            const unsigned reg = header_ + position / 4;
            value = reg < message_.payload.size() ? message_.Dword(reg, (lane & 4) + position % 4) : 0;
        } else if (hasHalfParameters_) {
            const unsigned reg = header_ + position;
            value =
                reg < message_.payload.size() ? message_.Dword(reg, lane / 2) >> 16 * (lane % 2) & 0xFFFF : 0;
            if (!IsInteger(sheet_.operation, parameter))
                value = static_cast<uint32_t>(
                    RoundToBits(FromBits(value, Type::F16).real, Type::F32, Rounding::Even));
        } else {
            const unsigned reg = header_ + position * lanes_ + lane / 8;
            value = reg < message_.payload.size() ? message_.Dword(reg, lane % 8) : 0;
        }
        return value == 0x80000000 && !IsInteger(sheet_.operation, parameter) ? 0 : value;
    }

    SampleRequest Request(unsigned lane) const
    {
        SampleRequest request;
        request.operation = sheet_.operation;
        request.level = sheet_.level;
        request.texture = units_.PlaceOf(message_);
        const bool usesSampler =
            sheet_.operation < SampleOperation::Load || sheet_.operation == SampleOperation::QueryLevel;
        request.sampler = usesSampler ? Sampler() : 0;
        const bool gathers =
            sheet_.operation == SampleOperation::Gather || sheet_.operation == SampleOperation::GatherCompare;
        request.gatheredChannel = gathers ? control_ >> 16 & 3 : 0;
        request[P::OffsetU] = SignExtend(control_ >> 8, 4);
        request[P::OffsetV] = SignExtend(control_ >> 4, 4);
        request[P::OffsetR] = SignExtend(control_, 4);
        for (unsigned i = 0; i < sheet_.parameters.size(); ++i)
            if (Matters(sheet_.parameters[i])) {
                const uint32_t value = Parameter(i, lane);
                const bool isOffset =
                    sheet_.parameters[i] == P::OffsetU || sheet_.parameters[i] == P::OffsetV;
                request[sheet_.parameters[i]] = isOffset ? SignExtend(value, 6) : value;
            }
        if (units_.hasSquares && FollowsNeighbours())
            AddMoves(request, lane);
        return request;
    }

    bool FollowsNeighbours() const
    {
        constexpr SampleOperation kOperations[] = {SampleOperation::Sample, SampleOperation::Compare,
                                                   SampleOperation::Instrumented,
                                                   SampleOperation::QueryLevel};
        return lanes_ && sheet_.level <= SampleLevel::Biased &&
               std::ranges::count(kOperations, sheet_.operation);
    }
    // The neighbours count whether they want a sample or not.
    void AddMoves(SampleRequest& request, unsigned lane) const
    {
        for (unsigned i = 0; i < sheet_.parameters.size(); ++i) {
            const unsigned direction =
                static_cast<unsigned>(sheet_.parameters[i]) - static_cast<unsigned>(P::U);
            const auto at = [&](unsigned pixel) { return std::bit_cast<float>(Parameter(i, pixel)); };
            if (direction < texture_.coordinates - texture_.isArray)
                request.SetMoves(direction, {at(lane | 1) - at(lane & ~1u), at(lane | 2) - at(lane & ~2u)});
        }
    }

    unsigned Sampler() const
    {
        constexpr uint32_t kStateSize = 16, kPointer = ~31u;
        const unsigned number = message_.Field(8, 11);
        if (units_.pipeline) {
            const uint32_t place = header_ ? (message_.Dword(0, 3) & kPointer) + number * kStateSize : 0;
            const auto found = units_.pipeline->samplers.find(place);
            if (found == units_.pipeline->samplers.end())
                Refuse("the pipeline has no sampler at " + std::to_string(place));
            return found->second;
        }
        if (!header_ || !units_.samplerStates)
            return number;
        return number + ((message_.Dword(0, 3) & kPointer) - (*units_.samplerStates & kPointer)) / kStateSize;
    }

    // What a texture lacks may hold anything.
    bool Matters(P parameter) const
    {
        const unsigned coordinates = buffer_ ? 1 : texture_.coordinates;
        const unsigned directions = coordinates - texture_.isArray;
        switch (parameter) {
        case P::None:
            return false;
        case P::V:
        case P::R:
        case P::A:
            return static_cast<unsigned>(parameter) - static_cast<unsigned>(P::U) < coordinates;
        case P::DvDx:
        case P::DvDy:
            return directions > 1;
        case P::DrDx:
        case P::DrDy:
            return directions > 2;
        case P::Level:
            return !buffer_ && texture_.levels != 0;
        default:
            return true;
        }
    }

    uint32_t Component(const SampleRequest& request, unsigned c) const
    {
        if (buffer_) {
            const uint8_t* bytes = units_.Find(request.texture, 16 * uint64_t{request[P::U]} + 4 * c, 4);
            uint32_t value = 0;
            if (bytes)
                units_.unseenMemory.Load({message_.thread, MemoryWay::ReadOnly}, bytes, 4, &value);
            return value;
        }
        if (request.operation == SampleOperation::Info)
            return c == 0   ? texture_.samples
                   : c == 3 ? texture_.layout.value_or(std::bit_width(texture_.samples))
                            : 0;
        if (request.operation == SampleOperation::LoadSampleControl && texture_.hasShortControl && c != 0)
            return 0;
        if (request.operation != SampleOperation::Size)
            return texture_.scale == 1
                       ? request.Component(c)
                       : std::bit_cast<uint32_t>(std::bit_cast<float>(request.Component(c)) * texture_.scale);
        if (c == 3)
            return texture_.levels;
        if (c >= texture_.coordinates)
            return 0;
        // Cubes have their faces in layers, too.
        const bool isLayers = texture_.isArray && c == std::min(texture_.coordinates, 3u) - 1;
        const bool isNothing = texture_.size[c] == 0; // an empty place of the table
        return isLayers || isNothing ? texture_.size[c] : std::max(texture_.size[c] >> request[P::Level], 1u);
    }

    // Each component of both objects side by side in one register.
    Response AnswerObjects()
    {
        Response response = EmptyResponse(1);
        for (unsigned object = 0; object < 2; ++object) {
            if (!(message_.lanes >> 4 * object & 15))
                continue;
            const SampleRequest request = Request(4 * object);
            units_.samples.push_back(request);
            for (unsigned c = 0; c < 4; ++c)
                if (message_.lanes >> (4 * object + c) & 1)
                    response[0].Put(16 * object + 4 * c, Component(request, c));
        }
        return response;
    }

    static constexpr unsigned kKeyMask = 4; // behind the four components

    // Those that come back, in their order.
    std::vector<unsigned> WantedComponents() const
    {
        std::vector<unsigned> components;
        for (unsigned c = 0; c < (sheet_.operation == SampleOperation::Instrumented ? 5u : 4u); ++c)
            if (c == kKeyMask || HasGaps() || !IsMasked(c))
                components.push_back(c);
        // A shorter answer of FamD lacks the last ones.
        const size_t perComponent = returnsHalves_ ? 1 : lanes_;
        if (message_.family == Family::D && message_.ResponseLength())
            while (components.size() > 1 &&
                   components.size() * perComponent + HasStatus() > message_.ResponseLength())
                components.pop_back();
        if (message_.ResponseLength() == 1 && sheet_.operation == SampleOperation::Size && !header_)
            components = {0};
        return components;
    }
    bool IsMasked(unsigned c) const { return control_ >> (12 + c) & 1 && c < 4; }
    bool HasStatus() const { return message_.family == Family::D && header_ && (control_ >> 23 & 1); }
    // FamA and FamB may leave gaps for what eight channels don't want.
    bool HasGaps() const { return !IsNew(message_.family) && lanes_ == 1 && message_.ResponseLength() >= 4; }

    Response AnswerChannels()
    {
        const std::vector<unsigned> components = WantedComponents();
        const bool isOutput = message_.ResponseLength() == 0;
        const size_t registers = components.size() * (returnsHalves_ ? 1 : lanes_) + HasStatus();
        Response response = EmptyResponse(isOutput ? 0 : registers);
        uint32_t mapped = 0, unkeyed = 0;
        for (unsigned lane = 0; lane < channels_; ++lane) {
            if (!(message_.lanes >> lane & 1))
                continue;
            const SampleRequest request = Request(lane);
            units_.samples.push_back(request);
            mapped |= static_cast<uint32_t>(texture_.isMapped && request[P::U] != texture_.hole) << lane;
            unkeyed |= static_cast<uint32_t>(request[P::U] != texture_.keyed) << lane;
            if (isOutput) {
                SendToOutput(request, message_.firstChannel + lane);
                continue;
            }
            for (unsigned i = 0; i < components.size() && components[i] != kKeyMask; ++i) {
                const uint32_t value = Component(request, components[i]);
                if (IsMasked(components[i]))
                    continue;
                if (returnsHalves_)
                    response[i].Put(2 * lane, ToHalf(value), 2);
                else
                    response[i * lanes_ + lane / 8].Put(lane % 8 * 4, value);
            }
        }
        for (unsigned i = 0; i < lanes_ && components.back() == kKeyMask; ++i)
            response[(components.size() - 1) * lanes_ + i].Put(0, unkeyed >> 8 * i & 0xFF);
        if (HasStatus() && !isOutput)
            response.back().Put(0, mapped);
        return response;
    }

    // Without a response, the sample is the colour of the pixel in the target that the header names. Pixels
    // that only run for their neighbours have none.
    void SendToOutput(const SampleRequest& request, unsigned pixel) const
    {
        if (!(units_.coveredPixels >> pixel & 1))
            return;
        PixelWrite write{.binding = control_ >> 24, .pixel = pixel, .isLastTarget = message_.endOfThread};
        for (unsigned c = 0; c < 4; ++c)
            write.color[c] = Component(request, c);
        units_.pixels.push_back(write);
    }

    uint32_t ToHalf(uint32_t value) const
    {
        if (buffer_ || sheet_.operation == SampleOperation::Size || sheet_.operation == SampleOperation::Info)
            return value & 0xFFFF;
        return static_cast<uint32_t>(RoundToBits(FromBits(value, Type::F32).real, Type::F16, Rounding::Even));
    }

    SharedUnits& units_;
    const Message& message_;
    const SamplerSheet& sheet_;
    const unsigned header_;
    const unsigned lanes_; // in groups of eight; 0 for two objects of four components
    unsigned channels_ = 8;
    bool hasHalfParameters_ = false, returnsHalves_ = false;
    uint32_t control_ = 0; // dword 2 of the header
    Texture texture_;
    const Surface* buffer_ = nullptr;
};

} // namespace

SampleRequest& SampleRequest::Set(SampleParameter parameter, float value)
{
    (*this)[parameter] = std::bit_cast<uint32_t>(value);
    return *this;
}

SampleRequest& SampleRequest::Set(SampleParameter parameter, int value)
{
    (*this)[parameter] = static_cast<uint32_t>(value);
    return *this;
}

void SampleRequest::SetMoves(unsigned direction, const std::array<float, 2>& moves)
{
    const auto first = static_cast<unsigned>(SampleParameter::DuDx) + 2 * direction;
    for (unsigned along = 0; along < 2; ++along)
        Set(static_cast<SampleParameter>(first + along), moves[along]);
}

uint32_t SampleRequest::Component(unsigned component) const
{
    std::vector<uint32_t> facts = {static_cast<uint32_t>(operation),
                                   static_cast<uint32_t>(level),
                                   texture,
                                   sampler,
                                   gatheredChannel,
                                   component};
    facts.insert(facts.end(), parameters.begin(), parameters.end());
    return std::bit_cast<uint32_t>(static_cast<float>(MadeUpNumber(facts) % 2047 + 1) / 8);
}

void PrintTo(const SampleRequest& request, std::ostream* out)
{
    *out << kOperations[static_cast<size_t>(request.operation)] << kLevels[static_cast<size_t>(request.level)]
         << " of texture " << request.texture << ", sampler " << request.sampler;
    if (request.gatheredChannel)
        *out << ", channel " << request.gatheredChannel;
    for (size_t i = 0; i < request.parameters.size(); ++i)
        if (request.parameters[i]) {
            *out << ", " << kParameters[i] << " ";
            if (IsInteger(request.operation, static_cast<P>(i)))
                *out << static_cast<int32_t>(request.parameters[i]);
            else
                *out << std::bit_cast<float>(request.parameters[i]);
        }
}

std::optional<Response> AnswerSampler(SharedUnits& units, const Message& message)
{
    if (message.target != 2)
        return std::nullopt;
    const SamplerSheet& sheet = FindSamplerMessage(message);
    if (sheet.operation == SampleOperation::Fence)
        return Response(message.ResponseLength());
    if (sheet.operation == SampleOperation::Media)
        return MadeUpAnswer(message);
    return SamplerMessage(units, message).Answer();
}

} // namespace OXA::TestTools
