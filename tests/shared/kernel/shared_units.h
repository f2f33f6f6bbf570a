// All units that a kernel's messages go to, with the memory behind them. A test puts buffers and textures
// into the binding table, runs the kernel, and reads what it wrote:
//
//     SharedUnits units;
//     units.surfaces[3] = Surface::Zeros(256);                  // a buffer of so many bytes
//     units.surfaces[4] = Surface::Structured({1, 2, 3, 4}, 8); // dwords, elements of 8 bytes
//     units.surfaces[5] = Surface::Typed({16, 8});              // texels of four dwords
//     units.textures[6] = {.coordinates = 3};                   // made-up contents: see samples.h
//     units.memory[0x10000].resize(4096);                       // at an address, without a binding table
//     NativeThread thread(code, Family::C, units.Target());
//     thread.Run();
//     EXPECT_EQ(units.surfaces[3].Dword(7), 42u);
//     EXPECT_EQ(units.pixels[0].color[0], ...);                 // what pixel kernels write
//
// A thread's scratch memory lies in `memory`, too, where dword 5 of its header says (PutScratch). The threads
// of a group share whatever the table holds; for one that synchronises with others see thread_group.h.
//
// An access out of bounds, a payload or a response of the wrong length, and undefined registers end the run
// with an ExecutionError. What the messages look like is told in message_sheet.h.
#pragma once

#include "shared/kernel/samples.h"
#include "shared/kernel/unseen_writes.h"

#include <functional>
#include <set>

namespace OXA::TestTools {

struct Surface
{
    std::vector<uint8_t> bytes;
    unsigned stride = 0;          // bytes of an element of a structured buffer
    std::vector<unsigned> extent; // texels of a typed surface in each direction
    unsigned components = 4;      // dwords of a texel
    unsigned pitch = 0;           // bytes of a row, for two-dimensional blocks
    uint32_t counter = 0;         // the hidden one

    static Surface Zeros(size_t bytes);
    static Surface Buffer(const std::vector<uint32_t>& dwords);
    static Surface Structured(const std::vector<uint32_t>& dwords, unsigned stride);
    static Surface Typed(std::vector<unsigned> extent, unsigned components = 4);

    uint32_t Dword(size_t index) const;
    std::vector<uint32_t> Dwords() const;
};

// What stands beside the colours of an output write. The client's driver tells it to the hardware.
struct PixelValues
{
    bool color = true; // without it their room in the payload may hold anything
    bool coverage = false;
    bool depth = false;
    bool stencil = false;
};

// One pixel of an output write, as 32-bit floats and integers.
struct PixelWrite
{
    unsigned binding = 0;
    unsigned target = 0; // that the header names
    unsigned pixel = 0;  // channel of the dispatch
    std::array<uint32_t, 4> color{};
    std::array<uint32_t, 4> secondColor{};
    uint32_t sourceAlpha = 0;
    uint32_t coverage = 0;
    uint32_t depth = 0;
    uint32_t stencil = 0;
    std::optional<unsigned> sample = std::nullopt; // the only one of the pixel that is written
    bool isLastTarget = false;

    bool operator==(const PixelWrite&) const = default;
};
void PrintTo(const PixelWrite& write, std::ostream* out);

// Weights of a pixel's position between the corners, made up as samples are.
struct InterpolationRequest
{
    unsigned mode = 0;     // 0 offset, 1 sample, 2 centroid, 3 an offset for each pixel
    bool isLinear = false; // not in perspective
    unsigned position = 0; // sample, or x offset + 16 x y offset
    std::array<uint32_t, 2> offset{};
    unsigned pixel = 0;

    uint32_t Weight(unsigned number) const; // bits of a float
};

using StageRow = std::array<uint32_t, 4>;

// Pipelines of Direct3D 12 have things elsewhere than a test: by where a kernel looks for them, the place of
// the surface or texture that it finds there, or the sampler's number.
struct PipelinePlaces
{
    std::map<unsigned, unsigned> table;
    std::map<uint64_t, unsigned> addresses; // of buffers that are in no table
    std::map<uint32_t, unsigned> samplers;  // by the address of their states
};

class SharedUnits
{
public:
    // By their place in the binding table.
    std::map<unsigned, Surface> surfaces;
    // Those that show the memory of another place, which has the bytes.
    std::map<unsigned, unsigned> views;
    std::map<unsigned, Texture> textures;
    // Where the states of the samplers lie, as dword 3 of a thread's header has it. Headers that name
    // another place reach samplers behind the first 16; without this, nobody looks at it.
    std::optional<uint32_t> samplerStates;
    std::optional<PipelinePlaces> pipeline;
    // By its first address.
    std::map<uint64_t, std::vector<uint8_t>> memory;
    void PutScratch(uint64_t address, size_t bytes);
    // The entry of the table that stands for the memory of a thread group.
    unsigned sharedMemory = 254;

    // Reads out of bounds give 0 and writes are dropped, as a client may ask of the hardware.
    bool forgivesBounds = false;
    unsigned outOfRange = 0;
    // Messages of eight channels that return something find the pixel mask in the low byte, whichever
    // channels they serve.
    bool readsLowPixelMask = false;

    // Lanes are pixels in squares of four. Samples whose level follows from the neighbours' places tell how
    // far the place moves, as if with gradients.
    bool hasSquares = false;
    PixelValues pixelValues;
    uint32_t coveredPixels = ~0u; // as the hardware remembers for writes that bring no mask
    std::vector<PixelWrite> pixels;
    // What a kernel reads back, by binding-table index and pixel.
    std::map<std::pair<unsigned, unsigned>, std::array<uint32_t, 4>> targets;
    // The same of single samples that have a colour of their own, by the sample behind the place.
    std::map<std::pair<std::pair<unsigned, unsigned>, unsigned>, std::array<uint32_t, 4>> targetSamples;

    // Inputs and outputs of stages by their handle. Writes make them longer.
    std::map<uint32_t, std::vector<StageRow>> stageData;
    std::map<std::pair<uint32_t, uint32_t>, uint32_t> counters; // by handle and offset

    UnseenWrites unseenMemory, unseenStageData;

    // What other threads do in front of each message.
    std::function<void(SharedUnits&)> meanwhile;

    std::vector<Message> messages;      // all of them
    std::set<unsigned> reached;         // places in the binding table that they name
    std::set<unsigned> written;         // those of them whose buffers they may change
    std::vector<SampleRequest> samples; // of every channel

    MessageHandler Target();

    // Bytes of a buffer or of memory; null where a forgiven access leads out of them.
    uint8_t* Find(unsigned binding, uint64_t address, unsigned size);
    uint8_t* FindMemory(uint64_t address, unsigned size);
    Surface& SurfaceAt(unsigned binding);
    // That a message names.
    unsigned PlaceOf(const Message& message) const;
    uint8_t* OutOfBounds(const std::string& what);

private:
    Response Answer(const Message& message);
    Response AnswerOfUnit(const Message& message);
};

// The answers of units whose purpose no kernel can tell from the values: a number from all that was sent.
Response MadeUpAnswer(const Message& message);
uint32_t MadeUpNumber(std::span<const uint32_t> facts);

} // namespace OXA::TestTools
