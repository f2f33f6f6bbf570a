// Output targets and interpolation weights, which only pixel kernels use.
#include "shared/kernel/shared_units.h"
#include "shared/kernel/unit_answers.h"

#include <bit>
#include <ostream>

namespace OXA::TestTools {

namespace {

enum class TargetForm : uint8_t
{
    Wide,
    Replicated,
    DualLow,
    DualHigh,
    Narrow,
};

constexpr unsigned kWriteType = 12, kReadType = 13;

// Takes the payload of an output write apart, value by value.
class OutputWrite
{
public:
    OutputWrite(SharedUnits& units, const Message& message)
        : units_(units), message_(message), form_(static_cast<TargetForm>(message.Field(8, 10))),
          header_(message.HasHeader() ? 2 : 0), hasHalves_(IsNew(message.family) && message.Field(30, 30))
    {
        if (form_ > TargetForm::Narrow)
            Refuse("form " + std::to_string(message.Field(8, 10)));
        isWide_ = form_ <= TargetForm::Replicated;
        if (message.executionSize > (isWide_ ? 16u : 8u))
            Refuse("too many channels for the form");
    }

    void Record()
    {
        const unsigned channels = isWide_ ? 16 : 8, half = form_ == TargetForm::DualHigh ? 8 : 0;
        const PixelValues& values = units_.pixelValues;
        const bool hasAlpha = header_ && (message_.Dword(0, 0) >> 11 & 1);
        const unsigned r = isWide_ ? 2 : 1, perColor = hasHalves_ ? 1 : r;
        unsigned next = header_;
        const auto take = [&](bool has, unsigned registers) {
            const unsigned at = next;
            next += has ? registers : 0;
            return at;
        };
        const bool isDual = form_ == TargetForm::DualLow || form_ == TargetForm::DualHigh;
        const unsigned alpha = take(hasAlpha, perColor), coverage = take(values.coverage, 1);
        const unsigned color =
            take(true, form_ == TargetForm::Replicated ? 1 : 4 * perColor * (isDual ? 2 : 1));
        const unsigned depth = take(values.depth, r), stencil = take(values.stencil, 1);
        if (message_.payload.size() != next)
            Refuse("the payload has " + std::to_string(message_.payload.size()) + " registers and takes " +
                   std::to_string(next) + (header_ ? " with a header" : "") + (hasAlpha ? ", alpha" : "") +
                   (values.coverage ? ", coverage" : "") + (values.depth ? ", depth" : "") +
                   (values.stencil ? ", stencil" : ""));

        const bool isUpperHalf = message_.Field(11, 11);
        if (isWide_ && isUpperHalf != (message_.firstChannel >= 16))
            Refuse("channels from " + std::to_string(message_.firstChannel) + " on write the pixels of the " +
                   (isUpperHalf ? "upper" : "lower") + " half");
        const bool isPerSample = message_.family == Family::D && message_.Field(13, 13);
        if (isPerSample && !header_)
            Refuse("the header names the sample");

        const uint32_t mask = header_ ? message_.Dword(1, 7) >> (message_.firstChannel & 8)
                                      : units_.coveredPixels >> message_.firstChannel;
        for (unsigned lane = 0; lane < channels; ++lane) {
            if (!(message_.lanes & mask & 0xFFFF & 1u << lane))
                continue;
            const auto word = [&](unsigned reg, unsigned at) {
                return message_.Dword(reg, at / 2) >> 16 * (at % 2) & 0xFFFF;
            };
            PixelWrite write;
            write.binding = message_.Field(0, 7);
            units_.reached.insert(write.binding);
            write.target = header_ ? message_.Dword(0, 2) : 0;
            write.pixel = message_.firstChannel + lane;
            write.isLastTarget = message_.Field(12, 12);
            if (isPerSample)
                write.sample = message_.Dword(0, 0) >> 6 & 15;
            for (unsigned c = 0; values.color && c < 4; ++c) {
                write.color[c] = form_ == TargetForm::Replicated ? Replicated(color, c)
                                                                 : Value(color + c * perColor, lane, 0);
                if (isDual)
                    write.secondColor[c] =
                        hasHalves_ ? Value(color + c, lane, 8) : Value(color + 4 + c, lane, 0);
            }
            if (hasAlpha)
                write.sourceAlpha = Value(alpha, lane, 0);
            if (values.coverage)
                write.coverage = word(coverage, half + lane);
            if (values.depth)
                write.depth = message_.Dword(depth + lane / 8, lane % 8);
            if (values.stencil)
                write.stencil = message_.Dword(stencil, lane / 4) >> 8 * (lane % 4) & 0xFF;
            units_.targets[{write.binding, write.pixel}] = write.color;
            units_.pixels.push_back(write);
        }
    }

private:
    [[noreturn]] static void Refuse(const std::string& what)
    {
        throw ExecutionError("output write: " + what);
    }

    static uint32_t Widen(uint32_t half)
    {
        return static_cast<uint32_t>(RoundToBits(FromBits(half, Type::F16).real, Type::F32, Rounding::Even));
    }
    uint32_t Value(unsigned reg, unsigned lane, unsigned firstHalf) const
    {
        const unsigned at = firstHalf + lane;
        return hasHalves_ ? Widen(message_.Dword(reg, at / 2) >> 16 * (at % 2) & 0xFFFF)
                          : message_.Dword(reg + lane / 8, lane % 8);
    }
    uint32_t Replicated(unsigned reg, unsigned c) const
    {
        return hasHalves_ ? Widen(message_.Dword(reg, c / 2) >> 16 * (c % 2) & 0xFFFF)
                          : message_.Dword(reg, c);
    }

    SharedUnits& units_;
    const Message& message_;
    const TargetForm form_;
    const unsigned header_;
    const bool hasHalves_;
    bool isWide_;
};

// FamD: the colours that the pixels of a target have now.
Response ReadOutput(SharedUnits& units, const Message& message)
{
    if (message.payload.size() != 2 || !message.HasHeader())
        throw ExecutionError("a read of an output target takes a header of two registers");
    const unsigned r = message.Field(8, 8) ? 1 : 2;
    Response response = EmptyResponse(4 * r);
    for (unsigned lane = 0; lane < 8 * r; ++lane) {
        if (!(message.lanes >> lane & 1))
            continue;
        const std::pair place(message.Field(0, 7), message.firstChannel + lane);
        const auto sample = units.targetSamples.find({place, message.Dword(0, 0) >> 6 & 15});
        const std::array<uint32_t, 4> color =
            sample == units.targetSamples.end() ? units.targets[place] : sample->second;
        for (unsigned c = 0; c < 4; ++c)
            response[r * c + lane / 8].Put(lane % 8 * 4, color[c]);
    }
    return response;
}

} // namespace

void PrintTo(const PixelWrite& write, std::ostream* out)
{
    *out << "pixel " << write.pixel << " of binding " << write.binding << ", target " << write.target << ":";
    for (uint32_t value : write.color)
        *out << " " << std::bit_cast<float>(value);
}

std::optional<Response> AnswerOutputTarget(SharedUnits& units, const Message& message)
{
    if (message.target != 5)
        return std::nullopt;
    const unsigned type = message.Field(14, 17);
    if (type == kReadType && message.family == Family::D)
        return ReadOutput(units, message);
    if (type != kWriteType)
        return std::nullopt;
    OutputWrite(units, message).Record();
    return Response{};
}

uint32_t InterpolationRequest::Weight(unsigned number) const
{
    const uint32_t facts[] = {mode, isLinear, position, offset[0], offset[1], pixel, number};
    return std::bit_cast<uint32_t>(static_cast<float>(MadeUpNumber(facts) % 2047 + 1) / 2048);
}

std::optional<Response> AnswerInterpolation(SharedUnits&, const Message& message)
{
    if (message.target != 11)
        return std::nullopt;
    constexpr unsigned kOffsetOfEachPixel = 3;
    const unsigned r = message.Field(16, 16) ? 2 : 1, mode = message.Field(12, 13);
    const unsigned registers = mode == kOffsetOfEachPixel ? 2 * r : 1;
    if (message.payload.size() != registers || message.executionSize > 8 * r)
        throw ExecutionError("interpolation weights in mode " + std::to_string(mode) + " take " +
                             std::to_string(registers) + " registers for " + std::to_string(8 * r) +
                             " pixels");
    Response response = EmptyResponse(2 * r);
    for (unsigned lane = 0; lane < 8 * r; ++lane) {
        if (!(message.lanes >> lane & 1))
            continue;
        InterpolationRequest request{mode, message.Field(14, 14) != 0};
        request.pixel = 16 * message.Field(11, 11) + (message.firstChannel & 8) + lane;
        if (mode == 0)
            request.position = message.Field(0, 7);
        else if (mode == 1)
            request.position = message.Field(4, 7);
        else if (mode == kOffsetOfEachPixel)
            request.offset = {message.Dword(lane / 8, lane % 8), message.Dword(r + lane / 8, lane % 8)};
        for (unsigned i = 0; i < 2; ++i)
            response[2 * (lane / 8) + i].Put(lane % 8 * 4, request.Weight(i));
    }
    return response;
}

} // namespace OXA::TestTools
