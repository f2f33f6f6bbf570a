/*
 * Supplies small message targets from which a test puts together the units that its kernel needs.
 * A target answers the messages it knows and returns an empty optional for others, so that Serve
 * can chain several. SpillPlaces keeps registers, StageOutputs and RenderTargets record what was
 * written, and Buffers gives access to surfaces of bytes. In Buffers, Answer picks an action by
 * the message's fields; the action works out addresses and goes through Read and Write, which
 * count accesses out of bounds rather than fail. Handlers of these classes point back to their
 * object, which must outlive them.
 */
#include "shared/kernel/targets.h"

#include <bit>
#include <cstring>

namespace OXA::TestTools {

namespace {

// Index must be below 8, as nothing checks it here.
uint32_t DwordOf(const RegisterBytes& bytes, unsigned index)
{
    uint32_t value;
    std::memcpy(&value, bytes.data() + 4 * index, 4);
    return value;
}

} // namespace

// Order matters, since the first target with an answer hides those behind it. A response without
// registers is an answer, too: only an empty optional passes the message on.
MessageTarget Serve(std::vector<MessageTarget> targets)
{
    return [targets = std::move(targets)](const Message& message) -> std::optional<Response> {
        for (const MessageTarget& target : targets)
            if (auto response = target(message))
                return response;
        return std::nullopt;
    };
}

MessageTarget SpillPlaces::Target()
{
    return [this](const Message& message) -> std::optional<Response> {
        // With bits 14 to 16 clear, Buffers would take the same message for access to a block, so
        // this target has to stand before Buffers in Serve.
        if (message.target != 10 || !message.Field(18, 18) || !message.HasHeader())
            return std::nullopt;
        const bool isOld = message.family == Family::A || message.family == Family::B;
        const unsigned code = message.Field(12, 13), place = message.Field(0, 11);
        // The code is the logarithm of the number of registers, except that families A and B mean
        // 4 registers by code 3, where others mean 8.
        const unsigned size = isOld && code == 3 ? 4 : 1u << code;
        messageSizes.push_back(size);
        if (!message.Field(17, 17)) {
            Response response;
            for (unsigned i = 0; i < size; ++i)
                response.push_back({places.at(place + i)});
            return response;
        }
        if (message.payload.size() != size + 1)
            return std::nullopt;
        // Only dwords of enabled lanes are replaced; the others keep what was spilled before. Lane
        // 13 is dword 5 of the second register.
        for (unsigned lane = 0; lane < 8 * size; ++lane)
            if (message.lanes >> lane & 1)
                std::memcpy(places.at(place + lane / 8).data() + lane % 8 * 4,
                            message.payload[1 + lane / 8].data() + lane % 8 * 4, 4);
        return Response{};
    };
}

// The response is empty but present, which tells Serve that the message has been dealt with.
std::optional<Response> ThreadEnd(const Message& message)
{
    if (message.target != 7 || !message.endOfThread)
        return std::nullopt;
    return Response{};
}

float StageOutputs::Write::Float(unsigned reg, unsigned index) const
{
    return std::bit_cast<float>(Dword(reg, index));
}
uint32_t StageOutputs::Write::Dword(unsigned reg, unsigned index) const
{
    return DwordOf(registers.at(reg), index);
}

MessageTarget StageOutputs::Target()
{
    return [this](const Message& message) -> std::optional<Response> {
        // Bits 1 and 2 are clear for the two operations that write rows of four, and bit 0, which
        // tells them apart, is recorded. Reads ask for a response and are left to other targets.
        if (message.target != 6 || message.ResponseLength() || message.Field(1, 2))
            return std::nullopt;
        // The fields lie one bit higher on new families, whose operation is a bit longer.
        const unsigned low = IsNew(message.family) ? 4 : 3;
        writes.push_back({message.Field(low, low + 10), message.Field(0, 0),
                          message.Field(low + 13, low + 13) != 0, message.Field(low + 11, low + 11) != 0,
                          message.payload, message.lanes, message.endOfThread});
        return Response{};
    };
}

// Gives the colour of one lane, where `before` is the number of data registers in front of the
// colours.
std::array<float, 4> RenderTargets::Write::Color(unsigned lane, unsigned before) const
{
    std::array<float, 4> color;
    // Subtype 0 serves 16 lanes with two registers for each component: lane 10 finds component 2
    // in dword 2 of register before + 5. Subtype 1 has one colour for all lanes, in the first four
    // dwords of a single register. The rest have one register for each component, so their lanes
    // must stay below 8.
    const unsigned step = (subtype & 7) == 0 ? 2 : 1;
    for (unsigned c = 0; c < 4; ++c) {
        const bool shared = (subtype & 7) == 1;
        const unsigned reg = shared ? before : before + c * step + lane / 8;
        color[c] = std::bit_cast<float>(DwordOf(data.at(reg), shared ? c : lane % 8));
    }
    return color;
}

MessageTarget RenderTargets::Target()
{
    return [this](const Message& message) -> std::optional<Response> {
        if (message.target != 5 || message.Field(14, 17) != 12)
            return std::nullopt;
        // A header takes two registers. They are stored apart, so that indices into the data start
        // at 0 with or without one.
        const auto split = message.payload.begin() + (message.HasHeader() ? 2 : 0);
        writes.push_back({message.Field(0, 7),
                          message.Field(8, 13),
                          {message.payload.begin(), split},
                          {split, message.payload.end()},
                          message.lanes,
                          message.Field(30, 30) != 0,
                          message.endOfThread});
        return Response{};
    };
}

MessageTarget Buffers::Target()
{
    return [this](const Message& message) { return Answer(message); };
}

// Answers a sampler's load out of a buffer, or nothing if the message is another. The callback
// gets the number of an element and a component, and knows nothing of lanes or registers.
std::optional<Response>
AnswerSamplerLoad(const Message& message,
                  const std::function<uint32_t(uint32_t element, uint32_t component)>& read)
{
    if (message.target != 2 || message.Field(12, 16) != 7)
        return std::nullopt;
    // The second field counts registers for each component: 1 for 8 lanes, 2 for 16, and 0 for two
    // vertices of four components that share one register.
    const uint32_t header = message.HasHeader(), lanes = message.Field(17, 18);
    Response response(message.ResponseLength(), ResponseRegister{{}, 0});
    const auto put = [&](uint32_t reg, uint32_t dword, uint32_t value) {
        std::memcpy(response.at(reg).bytes.data() + 4 * dword, &value, 4);
        // `written` has a bit for each byte, so a dword sets four. Lanes that are off keep theirs
        // clear and count as undefined.
        response[reg].written |= 15u << 4 * dword;
    };
    for (uint32_t lane = 0; lane < 8 * std::max(lanes, 1u); ++lane)
        for (uint32_t c = 0; (message.lanes >> lane & 1) && c < 4; ++c)
            if (lanes != 0)
                put(lanes * c + lane / 8, lane % 8, read(message.Dword(header + lane / 8, lane % 8), c));
            else if (c == lane % 4)
                put(0, lane, read(message.Dword(header, lane & 4), c));
    return response;
}

std::optional<Response> Buffers::Answer(const Message& message)
{
    // New families have one more bit for the kind of message.
    const unsigned kind = IsNew(message.family) ? message.Field(14, 18) : message.Field(14, 17);
    const unsigned binding = message.Field(0, 7);
    const auto load = [&](uint32_t element, uint32_t c) {
        uint32_t value;
        // Elements are 16 bytes long, four dwords each, whatever stride the buffer has.
        std::memcpy(&value, Read(binding, 16 * int64_t{element} + 4 * c, 4).data(), 4);
        return value;
    };
    // Without a buffer at this place the load remains unanswered, so that another target can serve
    // it as a texture.
    if (surfaces.count(binding))
        if (const std::optional<Response> loaded = AnswerSamplerLoad(message, load))
            return loaded;
    const bool isA = message.family == Family::A;
    // Untyped messages have their own target and kinds on family A; the kind of a write is that of
    // the read plus 8.
    const unsigned untypedTarget = isA ? 10 : 12, read = isA ? 5 : 1, write = isA ? 13 : 9;
    Response (Buffers::*action)(const Message&, unsigned, bool) = nullptr;
    bool writes = false;
    if (message.target == untypedTarget && (kind == read || kind == write)) {
        action = &Buffers::Untyped;
        writes = kind == write;
    } else if (message.target == 9 || message.target == 10) {
        // Target 9 only reads. On target 10, kinds from 8 on are writes, and their low three bits
        // name the same layouts as for reads: 8 is a block, 10 is paired and 11 is scattered.
        writes = message.target == 10 && kind >= 8;
        switch (writes ? kind & 7 : kind) {
        case 0:
            action = &Buffers::Block;
            break;
        case 2:
            action = &Buffers::Paired;
            break;
        case 3:
            action = &Buffers::Scattered;
            break;
        }
    }
    if (!action)
        return std::nullopt;
    // Comes after the kind is known, so that only messages meant for a buffer fail here, and
    // foreign ones still reach other targets.
    if (!surfaces.count(binding))
        throw ExecutionError("a message names binding-table index " + std::to_string(binding) +
                             ", which has no buffer");
    return (this->*action)(message, binding, writes);
}

std::vector<uint8_t> Buffers::Read(unsigned binding, int64_t address, unsigned size)
{
    const std::vector<uint8_t>& data = surfaces[binding];
    // An access that sticks out is treated as a whole: 16 bytes at 248 of 256 give 16 zeros, not 8
    // bytes of data, and count once.
    if (address < 0 || address + size > static_cast<int64_t>(data.size())) {
        ++outOfRange;
        return std::vector<uint8_t>(size);
    }
    return {data.begin() + address, data.begin() + address + size};
}

void Buffers::Write(unsigned binding, int64_t address, const uint8_t* bytes, unsigned size)
{
    std::vector<uint8_t>& data = surfaces[binding];
    // As with reads, a write that only partly fits changes nothing.
    if (address < 0 || address + size > static_cast<int64_t>(data.size()))
        ++outOfRange;
    else
        std::memcpy(data.data() + address, bytes, size);
}

int64_t Buffers::Element(unsigned binding, uint32_t index, uint32_t offset)
{
    const auto stride = strides.find(binding);
    if (stride == strides.end())
        throw ExecutionError("binding-table index " + std::to_string(binding) + " needs a stride");
    // Widened before the product, so that a large index can't wrap around into the buffer. Index 3
    // with stride 8 and offset 4 is byte 28.
    return int64_t{index} * stride->second + offset;
}

// Reads or writes one dword for each lane and component.
Response Buffers::Lanes(const Message& message, unsigned binding,
                        const std::map<unsigned, int64_t>& addresses, unsigned firstData,
                        const std::vector<unsigned>& components, unsigned blocks, bool write)
{
    Response response(write ? 0 : components.size() * blocks, ResponseRegister{{}, 0});
    for (unsigned number = 0; number < components.size(); ++number)
        for (const auto& [lane, address] : addresses) {
            // Registers are numbered by position in the list, not by component, so left-out
            // components leave no gap. With components 0 and 2 and 16 lanes, component 2 of lane 9
            // is in register 1 * 2 + 1 = 3, dword 1, while its address is 8 bytes on.
            const unsigned reg = number * blocks + lane / 8, place = lane % 8 * 4;
            const int64_t component = address + 4 * components[number];
            if (write) {
                Write(binding, component, message.payload.at(firstData + reg).data() + place, 4);
                continue;
            }
            std::memcpy(response[reg].bytes.data() + place, Read(binding, component, 4).data(), 4);
            response[reg].written |= 15u << place;
        }
    return response;
}

Response Buffers::Untyped(const Message& message, unsigned binding, bool write)
{
    std::vector<unsigned> components;
    for (unsigned c = 0; c < 4; ++c)
        if (!(message.Field(8, 11) >> c & 1))
            components.push_back(c);
    const unsigned mode = message.Field(12, 13), header = message.HasHeader();
    if (mode == 0)
        return UntypedVec4(message, binding, write, components);
    if (mode == 3)
        throw ExecutionError("untyped message with lane mode 3");
    // Mode 1 has 16 lanes, in two registers for each value, and mode 2 has 8.
    const unsigned blocks = mode == 1 ? 2 : 1;
    const unsigned data = write ? static_cast<unsigned>(components.size()) * blocks : 0;
    // What neither header nor data takes up must be addresses. A write of two components for 16
    // lanes with a header and 7 registers leaves (7 - 1 - 4) / 2 = 1 value for each lane. If the
    // payload is too short, the difference wraps around to a huge number, which the check below
    // refuses.
    const unsigned addressing = (static_cast<unsigned>(message.payload.size()) - header - data) / blocks;
    if (addressing != 1 && addressing != 2)
        throw ExecutionError("the payload's registers do not fit the untyped message");
    std::map<unsigned, int64_t> addresses;
    for (unsigned lane = 0; lane < 8 * blocks; ++lane) {
        if (!(message.lanes >> lane & 1))
            continue;
        const uint32_t first = message.Dword(header + lane / 8, lane % 8);
        // One value is an offset in bytes; two are an index and an offset within the element,
        // which need a stride.
        addresses[lane] = addressing == 1
                              ? int64_t{first}
                              : Element(binding, first, message.Dword(header + blocks + lane / 8, lane % 8));
    }
    return Lanes(message, binding, addresses, header + addressing * blocks, components, blocks, write);
}

// Two vertices of four components in one register: the offset in x, or in x and y.
Response Buffers::UntypedVec4(const Message& message, unsigned binding, bool write,
                              const std::vector<unsigned>& components)
{
    const unsigned header = message.HasHeader();
    ResponseRegister data{{}, 0};
    for (unsigned half = 0; half < 2; ++half) {
        if (!(message.lanes >> 4 * half & 15))
            continue;
        int64_t address = message.Dword(header, 4 * half);
        // The payload has the same length either way, so here the stride alone tells whether there
        // is an index with an offset behind it.
        if (strides.count(binding))
            address = Element(binding, static_cast<uint32_t>(address), message.Dword(header, 4 * half + 1));
        for (unsigned component : components) {
            // Components stay at their own dword even if others are left out, unlike in Lanes:
            // component 2 of the second vertex is at byte 24.
            const unsigned place = 16 * half + 4 * component;
            if (write) {
                Write(binding, address + 4 * component, message.payload.at(header + 1).data() + place, 4);
                continue;
            }
            std::memcpy(data.bytes.data() + place, Read(binding, address + 4 * component, 4).data(), 4);
            data.written |= 15u << place;
        }
    }
    return write ? Response{} : Response{data};
}

// Consecutive registers at header dword 2, counted in 16-byte units.
Response Buffers::Block(const Message& message, unsigned binding, bool write)
{
    const unsigned code = message.Field(8, 10);
    // Code 0 is 16 bytes, and 2, 3 and 4 are 32, 64 and 128.
    if (code == 1 || code > 4)
        throw ExecutionError("block size code " + std::to_string(code));
    const unsigned size = code == 0 ? 16 : 16u << (code - 1);
    // Lanes play no part in a block: all of its bytes are transferred, whichever are enabled.
    const int64_t address = 16 * int64_t{message.Dword(0, 2)};
    Response response;
    for (unsigned at = 0; at < size; at += 32) {
        // Bounds are checked for each register by itself. Of 64 bytes at 224 of 256, the first 32
        // are transferred and the others count as one access out of range.
        const unsigned part = std::min(size - at, 32u);
        if (write) {
            Write(binding, address + at, message.payload.at(1 + at / 32).data(), part);
            continue;
        }
        // A block of 16 bytes fills the lower half of its register, and the upper half stays
        // undefined.
        ResponseRegister reg{{}, part == 32 ? 0xFFFFFFFFu : 0xFFFFu};
        std::memcpy(reg.bytes.data(), Read(binding, address + at, part).data(), part);
        response.push_back(reg);
    }
    return response;
}

// 16 bytes for each half of a register, or a run of four; dwords 0 and 4 give the offsets in 16-byte
// units.
Response Buffers::Paired(const Message& message, unsigned binding, bool write)
{
    const unsigned header = message.HasHeader(), count = message.Field(8, 9) == 2 ? 4 : 1;
    Response response(write ? 0 : count, ResponseRegister{{}, 0});
    for (unsigned half = 0; half < 2; ++half) {
        if (!(message.lanes >> 4 * half & 15))
            continue;
        for (unsigned i = 0; i < count; ++i) {
            // Parts of a run lie in successive registers, in the same half: with offset 5 in dword
            // 4, part 2 is read from byte 112 into the upper half of register 2.
            const int64_t address = 16 * (int64_t{message.Dword(header, 4 * half)} + i);
            if (write) {
                Write(binding, address, message.payload.at(header + 1 + i).data() + 16 * half, 16);
                continue;
            }
            std::memcpy(response[i].bytes.data() + 16 * half, Read(binding, address, 16).data(), 16);
            response[i].written |= 0xFFFFu << 16 * half;
        }
    }
    return response;
}

// One dword for each lane, at an offset counted in dwords.
Response Buffers::Scattered(const Message& message, unsigned binding, bool write)
{
    const unsigned header = message.HasHeader(), blocks = message.Field(8, 9) == 3 ? 2 : 1;
    std::map<unsigned, int64_t> addresses;
    for (unsigned lane = 0; lane < 8 * blocks; ++lane)
        if (message.lanes >> lane & 1)
            addresses[lane] = 4 * int64_t{message.Dword(header + lane / 8, lane % 8)};
    // Data follows the registers with the offsets, one dword for each lane, hence the single
    // component 0.
    return Lanes(message, binding, addresses, header + blocks, {0}, blocks, write);
}

} // namespace OXA::TestTools
