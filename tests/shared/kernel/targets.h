// Ready-made targets for the messages of a kernel under test.
#pragma once

#include "shared/kernel/thread.h"

namespace OXA::TestTools {

// Asks each target in turn.
MessageTarget Serve(std::vector<MessageTarget> targets);

// Accepts the plain end-of-thread message.
std::optional<Response> ThreadEnd(const Message& message);

// The thread's memory, as the blocks of spill messages see it.
struct SpillPlaces
{
    std::vector<RegisterBytes> places = std::vector<RegisterBytes>(4096);
    std::vector<uint32_t> messageSizes; // of all messages so far

    MessageTarget Target();
};

// Records the stage-data writes of the vertex, hull, domain and geometry stages.
struct StageOutputs
{
    struct Write
    {
        unsigned offset;
        unsigned selector;
        bool flag;
        bool slotFlag;
        std::vector<RegisterBytes> registers; // the header first
        uint32_t lanes;
        bool endOfThread;

        float Float(unsigned reg, unsigned index) const;
        uint32_t Dword(unsigned reg, unsigned index) const;
    };
    std::vector<Write> writes;

    MessageTarget Target();
};

// Records the output writes of pixel kernels.
struct RenderTargets
{
    struct Write
    {
        unsigned binding;
        unsigned subtype; // 0: 16 lanes, 1: one register for all, 2 and 3: two sets, 4: 8 lanes
        std::vector<RegisterBytes> header;
        std::vector<RegisterBytes> data;
        uint32_t lanes;
        bool half;
        bool endOfThread;

        // The colour of a lane, `before` registers behind the header.
        std::array<float, 4> Color(unsigned lane, unsigned before = 0) const;
    };
    std::vector<Write> writes;

    MessageTarget Target();
};

// Loads without sampling, from what has elements of four components.
std::optional<Response>
AnswerSamplerLoad(const Message& message,
                  const std::function<uint32_t(uint32_t element, uint32_t component)>& read);

// Serves the buffer messages from memory. Reads beyond the end give 0, writes there are dropped,
// and both are counted.
struct Buffers
{
    std::map<unsigned, std::vector<uint8_t>> surfaces; // by binding-table index
    std::map<unsigned, unsigned> strides;              // for messages with element index and byte offset
    unsigned outOfRange = 0;

    MessageTarget Target();

private:
    std::optional<Response> Answer(const Message& message);
    std::vector<uint8_t> Read(unsigned binding, int64_t address, unsigned size);
    void Write(unsigned binding, int64_t address, const uint8_t* bytes, unsigned size);
    int64_t Element(unsigned binding, uint32_t index, uint32_t offset);
    Response Lanes(const Message& message, unsigned binding, const std::map<unsigned, int64_t>& addresses,
                   unsigned firstData, const std::vector<unsigned>& components, unsigned blocks, bool write);
    Response Untyped(const Message& message, unsigned binding, bool write);
    Response UntypedVec4(const Message& message, unsigned binding, bool write,
                         const std::vector<unsigned>& components);
    Response Block(const Message& message, unsigned binding, bool write);
    Response Paired(const Message& message, unsigned binding, bool write);
    Response Scattered(const Message& message, unsigned binding, bool write);
};

} // namespace OXA::TestTools
