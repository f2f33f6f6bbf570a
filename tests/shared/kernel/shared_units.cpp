/*
 * Answers a kernel's messages out of the buffers, memory and stage data that a test puts into
 * SharedUnits. Target hands out a handler around Answer, which logs the message, lets the test's
 * callback act and passes the message to AnswerOfUnit. That settles a few targets itself and
 * offers the rest to one unit after the other. Find and FindMemory turn a binding or an address
 * into a pointer to bytes, and OutOfBounds decides whether a stray access ends the run or is only
 * counted.
 */
#include "shared/kernel/shared_units.h"

#include "shared/kernel/noise.h"
#include "shared/kernel/unit_answers.h"

#include <cstring>

namespace OXA::TestTools {

Surface Surface::Zeros(size_t bytes)
{
    Surface surface;
    surface.bytes.resize(bytes);
    return surface;
}

Surface Surface::Buffer(const std::vector<uint32_t>& dwords)
{
    Surface surface;
    const auto* bytes = reinterpret_cast<const uint8_t*>(dwords.data()); // null without any
    surface.bytes.assign(bytes, bytes + 4 * dwords.size());
    return surface;
}

Surface Surface::Structured(const std::vector<uint32_t>& dwords, unsigned stride)
{
    Surface surface = Buffer(dwords);
    surface.stride = stride;
    return surface;
}

Surface Surface::Typed(std::vector<unsigned> extent, unsigned components)
{
    // The product starts at 1, so an empty extent makes one texel. {16, 8} with four components
    // makes 128 texels, or 2048 bytes.
    size_t texels = 1;
    for (unsigned size : extent)
        texels *= size;
    Surface surface = Zeros(4 * components * texels);
    surface.extent = std::move(extent);
    surface.components = components;
    return surface;
}

uint32_t Surface::Dword(size_t index) const { return Dwords().at(index); }

std::vector<uint32_t> Surface::Dwords() const
{
    // Bytes at the end that fill no dword are dropped: 10 bytes give two dwords.
    std::vector<uint32_t> dwords(bytes.size() / 4);
    std::memcpy(dwords.data(), bytes.data(), 4 * dwords.size());
    return dwords;
}

// Returns only where bounds are forgiven, and then null, so callers must be ready for that.
uint8_t* SharedUnits::OutOfBounds(const std::string& what)
{
    if (!forgivesBounds)
        throw ExecutionError("out of bounds: " + what);
    ++outOfRange;
    return nullptr;
}

Surface& SharedUnits::SurfaceAt(unsigned binding)
{
    reached.insert(binding);
    const auto found = surfaces.find(binding);
    if (found == surfaces.end())
        throw ExecutionError("a message names binding-table index " + std::to_string(binding) +
                             ", which has no buffer");
    return found->second;
}

uint8_t* SharedUnits::Find(unsigned binding, uint64_t address, unsigned size)
{
    // A view is followed by one step only, and `reached` notes the place that has the bytes, not
    // that of the view.
    const auto view = views.find(binding);
    std::vector<uint8_t>& bytes = SurfaceAt(view == views.end() ? binding : view->second).bytes;
    // Adding address and size could wrap around, so the size is compared with what is left: 8
    // bytes at 252 of 256 fail, since 8 > 4.
    if (address > bytes.size() || size > bytes.size() - address)
        return OutOfBounds(std::to_string(size) + " bytes at " + std::to_string(address) +
                           " of binding-table index " + std::to_string(binding) + ", which has " +
                           std::to_string(bytes.size()));
    return bytes.data() + address;
}

unsigned SharedUnits::PlaceOf(const Message& message) const
{
    constexpr unsigned kFirstOwn = 240, kEmpty = 239;
    const unsigned place = message.Field(0, 7);
    // With a pipeline, places from 240 on keep their number, as sharedMemory with its 254 does.
    // Lower ones go through the table.
    if (!pipeline || place >= kFirstOwn)
        return place;
    const auto found = pipeline->table.find(place);
    return found == pipeline->table.end() ? kEmpty : found->second;
}

uint8_t* SharedUnits::FindMemory(uint64_t address, unsigned size)
{
    if (pipeline)
        for (const auto& [first, place] : pipeline->addresses) {
            const auto found = surfaces.find(place);
            if (found != surfaces.end() && address >= first &&
                address - first + size <= found->second.bytes.size())
                return found->second.bytes.data() + (address - first);
        }
    // The block before the first one that starts behind the address is the only candidate. With
    // blocks at 0x1000 and 0x2000, 0x1800 belongs to the first.
    auto found = memory.upper_bound(address);
    if (found != memory.begin()) {
        --found;
        const uint64_t offset = address - found->first;
        if (offset <= found->second.size() && size <= found->second.size() - offset)
            return found->second.data() + offset;
    }
    // No bounds are checked there: whatever a test forgives, a thread that reads elsewhere ends the program.
    throw ExecutionError("out of bounds: " + std::to_string(size) + " bytes of memory at " +
                         std::to_string(address));
}

void SharedUnits::PutScratch(uint64_t address, size_t bytes)
{
    std::vector<uint8_t>& scratch = memory[address];
    scratch.resize(bytes);
    NoiseSource(static_cast<uint32_t>(address)).Fill(scratch.data(), bytes);
}

MessageHandler SharedUnits::Target()
{
    return [this](const Message& message) { return Answer(message); };
}

Response SharedUnits::Answer(const Message& message)
{
    messages.push_back(message);
    // Runs before the answer is worked out, so that the answer already shows what other threads
    // changed.
    if (meanwhile)
        meanwhile(*this);
    Response response = AnswerOfUnit(message);
    // No later answer will release this thread's writes, so its end does.
    if (message.endOfThread)
        for (UnseenWrites* writes : {&unseenMemory, &unseenStageData})
            writes->ShowWhere([&](const Accessor& writer) { return writer.thread == message.thread; });
    return response;
}

Response SharedUnits::AnswerOfUnit(const Message& message)
{
    switch (message.target) {
    case 3: // threads that wait for each other form a ThreadGroup
        return message.Field(0, 2) == 3 ? MadeUpAnswer(message) : Response(message.ResponseLength());
    case 7:
        if (!message.endOfThread)
            throw ExecutionError("a message to the thread's end that doesn't end it");
        return {};
    case 8:
    case 13:
        return MadeUpAnswer(message);
    }
    // An empty optional passes the message on; the first unit with an answer wins.
    for (UnitAnswer* answer :
         {AnswerSampler, AnswerOutputTarget, AnswerInterpolation, AnswerStageData, AnswerDataPort})
        if (const std::optional<Response> response = answer(*this, message))
            return *response;
    throw ExecutionError("target " + std::to_string(message.target) + " knows no such message");
}

uint32_t MadeUpNumber(std::span<const uint32_t> facts)
{
    uint64_t number = facts.size();
    for (uint32_t fact : facts) {
        number = (number ^ fact) * 0x9E3779B97F4A7C15;
        number ^= number >> 29;
    }
    // Low bits of a product depend only on low bits of its factors, so the better mixed upper half
    // is returned.
    return static_cast<uint32_t>(number >> 32);
}

Response MadeUpAnswer(const Message& message)
{
    std::vector<uint32_t> facts = {message.target, message.descriptor & 0x7FFFF};
    for (unsigned reg = 0; reg < message.payload.size(); ++reg)
        for (unsigned i = 0; i < 8; ++i)
            facts.push_back(message.Dword(reg, i));
    // Room for the number of the dword, which makes the dwords of one response differ.
    facts.push_back(0);
    Response response(message.ResponseLength());
    for (unsigned i = 0; i < 8 * response.size(); ++i) {
        facts.back() = i;
        response[i / 8].Put(i % 8 * 4, MadeUpNumber(facts));
    }
    return response;
}

} // namespace OXA::TestTools
