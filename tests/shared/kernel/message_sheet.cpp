#include "shared/kernel/message_sheet.h"

#include <algorithm>

namespace OXA::TestTools {

namespace {

enum Families : uint8_t
{
    kA = 1,
    kB = 2,
    kC = 4,
    kD = 8,
    kOld = kA | kB,
    kNew = kC | kD,
    kNotA = kB | kNew,
    kNotD = kOld | kC,
    kAll = 15,
};
bool Has(uint8_t families, Family family)
{
    return families >> (static_cast<int>(family) - static_cast<int>(Family::A)) & 1;
}

using P = SampleParameter;
using enum SampleOperation;
using enum SampleLevel;

constexpr P kPlace[] = {P::U, P::V, P::R, P::A, P::Clamp};
constexpr P kBiased[] = {P::Bias, P::U, P::V, P::R, P::A, P::Clamp};
constexpr P kAtLevel[] = {P::Level, P::U, P::V, P::R, P::A};
constexpr P kCompared[] = {P::Reference, P::U, P::V, P::R, P::A, P::Clamp};
constexpr P kComparedBiased[] = {P::Reference, P::Bias, P::U, P::V, P::R, P::A};
constexpr P kComparedAtLevel[] = {P::Reference, P::Level, P::U, P::V, P::R, P::A};
constexpr P kGradients[] = {P::U, P::DuDx, P::DuDy, P::V, P::DvDx, P::DvDy,
                            P::R, P::DrDx, P::DrDy, P::A, P::Clamp};
constexpr P kComparedGradients[] = {P::Reference, P::U, P::DuDx, P::DuDy, P::V, P::DvDx,
                                    P::DvDy,      P::R, P::DrDx, P::DrDy, P::A};
constexpr P kTexel[] = {P::U, P::Level, P::V, P::R};
constexpr P kTexelD[] = {P::U, P::V, P::Level, P::R};
constexpr P kTexelAtZero[] = {P::U, P::V, P::R};
constexpr P kLevel[] = {P::Level};
constexpr P kOffsets[] = {P::U, P::V, P::OffsetU, P::OffsetV, P::R};
constexpr P kComparedOffsets[] = {P::Reference, P::U, P::V, P::OffsetU, P::OffsetV, P::R};
constexpr P kSample[] = {P::Sample, P::Control, P::U, P::V, P::R};
constexpr P kSampleD[] = {P::Sample, P::Control, P::ControlHigh, P::U, P::V, P::R, P::Level};
constexpr P kTexelLast[] = {P::U, P::V, P::R, P::Level};

// Two objects: the coordinates fill the first register.
constexpr P kPlace4[] = {P::U, P::V, P::R, P::A};
constexpr P kAtLevel4[] = {P::U, P::V, P::R, P::A, P::Level};
constexpr P kComparedAtLevel4[] = {P::U, P::V, P::R, P::A, P::Reference, P::Level};
constexpr P kCompared4[] = {P::U, P::V, P::R, P::A, P::Reference};
constexpr P kGradients4[] = {P::U, P::V, P::R, P::A, P::DuDx, P::DuDy, P::DvDx, P::DvDy, P::DrDx, P::DrDy};
constexpr P kComparedGradients4[] = {P::U,    P::V,    P::R,    P::A,    P::DuDx,     P::DuDy,
                                     P::DvDx, P::DvDy, P::DrDx, P::DrDy, P::Reference};
constexpr P kOffsets4[] = {P::U, P::V, P::R, P::A, P::OffsetU, P::OffsetV};
constexpr P kComparedOffsets4[] = {P::U, P::V, P::R, P::Reference, P::OffsetU, P::OffsetV};
constexpr P kSample4[] = {P::U, P::V, P::R, P::Level, P::Sample, P::Control};
constexpr P kSampleD4[] = {P::U, P::V, P::R, P::Level, P::Sample, P::Control, P::ControlHigh};

constexpr bool kScalar = false, kObjects = true, kHeader = true, kNoHeader = false;

// clang-format off
const SamplerSheet kSamplerMessages[] = {
    {0,  kAll,  kScalar,  Sample,            Implicit,  kNoHeader, kPlace},
    {1,  kAll,  kScalar,  Sample,            Biased,    kNoHeader, kBiased},
    {2,  kAll,  kScalar,  Sample,            Given,     kNoHeader, kAtLevel},
    {3,  kAll,  kScalar,  Compare,           Implicit,  kNoHeader, kCompared},
    {4,  kAll,  kScalar,  Sample,            Gradients, kNoHeader, kGradients},
    {5,  kAll,  kScalar,  Compare,           Biased,    kNoHeader, kComparedBiased},
    {6,  kAll,  kScalar,  Compare,           Given,     kNoHeader, kComparedAtLevel},
    {7,  kNotD, kScalar,  Load,              Given,     kNoHeader, kTexel},
    {7,  kD,    kScalar,  Load,              Given,     kNoHeader, kTexelD},
    {8,  kAll,  kScalar,  Gather,            Implicit,  kNoHeader, kPlace},
    {9,  kAll,  kScalar,  QueryLevel,        Implicit,  kNoHeader, kPlace},
    {10, kAll,  kScalar,  Size,              Given,     kNoHeader, kLevel},
    {11, kAll,  kScalar,  Info,              Implicit,  kHeader,   {}},
    {12, kAll,  kScalar,  Instrumented,      Implicit,  kNoHeader, kPlace},
    {16, kAll,  kScalar,  GatherCompare,     Implicit,  kNoHeader, kCompared},
    {17, kAll,  kScalar,  Gather,            Implicit,  kNoHeader, kOffsets},
    {18, kAll,  kScalar,  GatherCompare,     Implicit,  kNoHeader, kComparedOffsets},
    {20, kAll,  kScalar,  Compare,           Gradients, kNoHeader, kComparedGradients},
    {24, kD,    kScalar,  Sample,            Given,     kNoHeader, kPlace},
    {25, kD,    kScalar,  Compare,           Given,     kNoHeader, kCompared},
    {26, kD,    kScalar,  Load,              Given,     kNoHeader, kTexelAtZero},
    {28, kD,    kScalar,  LoadSample,        Given,     kNoHeader, kSampleD},
    {29, kAll,  kScalar,  LoadSampleControl, Given,     kNoHeader, kTexelLast},
    {30, kAll,  kScalar,  LoadSample,        Given,     kNoHeader, kSample},

    {2,  kAll,  kObjects, Sample,            Given,     kHeader,   kAtLevel4},
    {4,  kAll,  kObjects, Sample,            Gradients, kHeader,   kGradients4},
    {6,  kAll,  kObjects, Compare,           Given,     kHeader,   kComparedAtLevel4},
    {7,  kAll,  kObjects, Load,              Given,     kNoHeader, kTexelLast},
    {8,  kAll,  kObjects, Gather,            Implicit,  kHeader,   kPlace4},
    {10, kAll,  kObjects, Size,              Given,     kNoHeader, kLevel},
    {11, kAll,  kObjects, Info,              Implicit,  kHeader,   {}},
    {16, kAll,  kObjects, GatherCompare,     Implicit,  kHeader,   kCompared4},
    {17, kAll,  kObjects, Gather,            Implicit,  kHeader,   kOffsets4},
    {18, kAll,  kObjects, GatherCompare,     Implicit,  kHeader,   kComparedOffsets4},
    {20, kAll,  kObjects, Compare,           Gradients, kHeader,   kComparedGradients4},
    {28, kD,    kObjects, LoadSample,        Given,     kHeader,   kSampleD4},
    {29, kAll,  kObjects, LoadSampleControl, Given,     kHeader,   kTexelLast},
    {30, kNotD, kObjects, LoadSample,        Given,     kHeader,   kSample4},
};
// With lane mode 3 the types mean something else.
const SamplerSheet kSamplerFence = {31, kNew, kScalar, SampleOperation::Fence, Implicit, kHeader, {}};
const SamplerSheet kSamplerMedia = {11, kNew, kScalar, SampleOperation::Media, Implicit, kHeader, {}};

using F = PortForm;
using A = PortAccess;

constexpr PortSheet kPortMessages[] = {
    {10, 0,  kAll,  F::Block,     A::Read,        kPlain},
    {10, 1,  kAll,  F::ByteBlock, A::Read,        kPlain},
    {10, 2,  kAll,  F::Paired,    A::Read,        kPlain},
    {10, 3,  kAll,  F::Scattered, A::Read,        kPlain},
    {10, 4,  kAll,  F::Element,   A::Read,        kPlain},
    {10, 5,  kA,    F::Untyped,   A::Read,        kPlain},
    {10, 6,  kA,    F::Untyped,   A::Atomic,      kPlain},
    {10, 7,  kAll,  F::Fence,     A::Read,        kPlain},
    {10, 8,  kAll,  F::Block,     A::Write,       kPlain},
    {10, 10, kAll,  F::Paired,    A::Write,       kPlain},
    {10, 11, kAll,  F::Scattered, A::Write,       kPlain},
    {10, 12, kAll,  F::Element,   A::Write,       kPlain},
    {10, 13, kA,    F::Untyped,   A::Write,       kPlain},

    {5,  4,  kOld,  F::Block2D,   A::Read,        kPlain},
    {5,  5,  kA,    F::Typed,     A::Read,        kPlain},
    {5,  6,  kA,    F::Typed,     A::Atomic,      kPlain},
    {5,  7,  kOld,  F::Fence,     A::Read,        kPlain},
    {5,  10, kA,    F::Block2D,   A::Write,       kPlain},
    {5,  13, kA,    F::Typed,     A::Write,       kPlain},

    {4,  0,  kNotD, F::Fence,     A::Read,        kPlain},
    {4,  1,  kNotD, F::ByteBlock, A::Read,        kPlain},
    {4,  4,  kNotD, F::Block2D,   A::Read,        kPlain},

    {9,  0,  kAll,  F::Block,     A::Read,        kPlain},
    {9,  1,  kAll,  F::ByteBlock, A::Read,        kPlain},
    {9,  2,  kAll,  F::Paired,    A::Read,        kPlain},
    {9,  3,  kAll,  F::Scattered, A::Read,        kPlain},
    {9,  5,  kD,    F::Block2D,   A::Read,        kPlain},

    {12, 1,  kNotA, F::Untyped,   A::Read,        kPlain},
    {12, 2,  kNotA, F::Untyped,   A::Atomic,      kPlain},
    {12, 3,  kNotA, F::Untyped,   A::Atomic,      kVec4},
    {12, 4,  kNew,  F::Block2D,   A::Read,        kPlain},
    {12, 5,  kNotA, F::Typed,     A::Read,        kPlain},
    {12, 6,  kNotA, F::Typed,     A::Atomic,      kPlain},
    {12, 7,  kNotA, F::Typed,     A::Atomic,      kVec4},
    {12, 9,  kNotA, F::Untyped,   A::Write,       kPlain},
    {12, 10, kNotA, F::Block2D,   A::Write,       kPlain},
    {12, 11, kNotA, F::Counter,   A::Atomic,      kPlain},
    {12, 12, kNotA, F::Counter,   A::Atomic,      kVec4},
    {12, 13, kNotA, F::Typed,     A::Write,       kPlain},
    {12, 16, kNew,  F::Element,   A::Read,        kAddress64},
    {12, 17, kNew,  F::Untyped,   A::Read,        kAddress64},
    {12, 18, kNew,  F::Untyped,   A::Atomic,      kAddress64},
    {12, 19, kNew,  F::Untyped,   A::Atomic,      kAddress64 | kVec4},
    {12, 20, kNew,  F::Block,     A::Read,        kAddress64},
    {12, 21, kNew,  F::Block,     A::Write,       kAddress64},
    {12, 25, kNew,  F::Untyped,   A::Write,       kAddress64},
    {12, 26, kNew,  F::Element,   A::Write,       kAddress64},
    {12, 27, kD,    F::Untyped,   A::FloatAtomic, kPlain},
    {12, 29, kD,    F::Untyped,   A::FloatAtomic, kAddress64},

    {4,  1,  kD,    F::Untyped,   A::Read,        kStrided},
    {4,  2,  kD,    F::Element,   A::Read,        kStrided | kAddress64},
    {4,  3,  kD,    F::Untyped,   A::Read,        kStrided | kAddress64},
    {4,  4,  kD,    F::Element,   A::Read,        kStrided},
    {4,  9,  kD,    F::Untyped,   A::Write,       kStrided},
    {4,  10, kD,    F::Untyped,   A::Write,       kStrided | kAddress64},
    {4,  11, kD,    F::Element,   A::Write,       kStrided | kAddress64},
    {4,  12, kD,    F::Element,   A::Write,       kStrided},
};
// A block read without a header only waits for earlier writes.
constexpr PortSheet kFenceReply = {9, 0, kD, F::Fence, A::Read, kPlain};
constexpr PortSheet kScratchRead = {10, 0, kAll, F::Scratch, A::Read, kPlain};
constexpr PortSheet kScratchWrite = {10, 0, kAll, F::Scratch, A::Write, kPlain};

// Headers of all: dword 5 (upper 22 bits) is the base of memory without a binding table, dword 2 an offset
// in the form's unit; elsewhere dword 7 is the mask of a pixel kernel's channels.
constexpr FormSheet kForms[] = {
    {F::Untyped,   "untyped access",    "[header] address: r (64 bits: 2r) [byte in a structure: r] data: r a component",
                                        "r a component, or of an atomic operation"},
    {F::Typed,     "typed access",      "header, coordinates: 1 each, data: 1 a component",
                                        "1 a component, or of an atomic operation"},
    {F::Element,   "element access",    "[header] address: r (64 bits: 2r) data: r, in the low bytes", "r, the rest 0"},
    {F::Scattered, "scattered access",  "[header] offset in dwords: r, data: r", "r"},
    {F::Paired,    "paired access",     "[header] offsets in 16 bytes in dwords 0 and 4, data: half a register each",
                                        "half a register each, from one row or from four"},
    {F::Block,     "block access",      "header with the offset in 16 bytes in dword 2 (64 bits: address in 0 and 1), data",
                                        "16 to 128 bytes"},
    {F::ByteBlock, "byte-block access", "header with the offset in bytes in dword 2", "16 to 128 bytes"},
    {F::Block2D,   "2-D block access",  "header with x (bytes), y, (height - 1) << 16 | (width - 1) in dwords 0 to 2, data",
                                        "the rows one after the other, each as long as the next power of 2, at least 4 bytes"},
    {F::Counter,   "counter access",    "header", "r"},
    {F::Fence,     "fence",             "1 register", "nothing to read"},
    {F::Scratch,   "scratch access",    "header, data: whole registers", "whole registers"},
};
// clang-format on

} // namespace

const SamplerSheet& FindSamplerMessage(const Message& message)
{
    const unsigned type = message.Field(12, 16), lanes = message.Field(17, 18);
    if (lanes == 3 && IsNew(message.family))
        for (const SamplerSheet* special : {&kSamplerFence, &kSamplerMedia})
            if (special->type == type)
                return *special;
    for (const SamplerSheet& sheet : kSamplerMessages)
        if (sheet.type == type && sheet.isVec4 == (lanes == 0) && Has(sheet.families, message.family))
            return sheet;
    throw ExecutionError("the sampler has no message of type " + std::to_string(type) +
                         (lanes ? "" : " for two objects"));
}

const PortSheet* FindPortMessage(const Message& message)
{
    if (message.target == 10 && message.Field(18, 18))
        return message.Field(17, 17) ? &kScratchWrite : &kScratchRead;
    const unsigned type = message.target == 4 && message.family == Family::D ? message.Field(15, 18)
                          : message.target == 12 && IsNew(message.family)    ? message.Field(14, 18)
                                                                             : message.Field(14, 17);
    if (message.target == kFenceReply.target && type == kFenceReply.type && !message.HasHeader())
        return &kFenceReply;
    const auto found = std::ranges::find_if(kPortMessages, [&](const PortSheet& sheet) {
        return sheet.target == message.target && sheet.type == type && Has(sheet.families, message.family);
    });
    return found == std::end(kPortMessages) ? nullptr : found;
}

const FormSheet& SheetOf(PortForm form) { return *std::ranges::find(kForms, form, &FormSheet::form); }

} // namespace OXA::TestTools
