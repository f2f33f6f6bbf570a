// What stages pass on to each other, in rows of four dwords behind a handle.
#include "shared/kernel/shared_units.h"
#include "shared/kernel/unit_answers.h"

#include <algorithm>

namespace OXA::TestTools {

namespace {

// Decodes one message about stage data and carries it out on the rows and counters of SharedUnits.
// It keeps references to both arguments, so it must not outlive the call that made it.
class StageMessage
{
public:
    StageMessage(SharedUnits& units, const Message& message) : units_(units), message_(message)
    {
        const bool isNew = IsNew(message.family);
        // New families have one more bit for the operation, which moves all fields behind it up by
        // one: the offset lies in bits 4 to 14 instead of 3 to 13.
        const unsigned shift = isNew ? 4 : 3;
        operation_ = message.Field(0, isNew ? 3 : 2);
        offset_ = message.Field(shift, shift + 10);
        addsOffsets_ = message.Field(shift + 13, shift + 13);
        flag_ = message.Field(shift + 11, shift + 11);
        if (!message.HasHeader())
            Refuse("needs a header");
    }

    // What the thread wrote before, others find when it has an answer to anything later.
    Response Answer()
    {
        Response response = AnswerOperation();
        // A message without a response, such as a plain write, gives the thread no sign that
        // earlier writes have landed, so it releases none.
        if (!response.empty())
            response.arrives = units_.unseenStageData.ShowLater(
                [thread = message_.thread](const Accessor& writer) { return writer.thread == thread; });
        return response;
    }

private:
    Response AnswerOperation()
    {
        // Operations 0 to 3 move rows of four, 4 to 6 change a counter, 7 writes and 8 reads by
        // lane. Older families have three bits here and can't express 8.
        switch (operation_) {
        case 0:
        case 1:
        case 2:
        case 3:
            return Vec4();
        case 4:
        case 5:
        case 6:
            return Count();
        case 7:
        case 8:
            return Scalar();
        default:
            Refuse("operation has no meaning");
        }
    }

    [[noreturn]] void Refuse(const std::string& what) const
    {
        throw ExecutionError("stage data operation " + std::to_string(operation_) + " " + what);
    }

    struct Place
    {
        uint32_t handle, row;
    };
    uint64_t KeyOf(const Place& place, unsigned c) const
    {
        // The handle fills the upper half, the number of the dword behind it the lower: row 3,
        // component 2 is dword 14.
        return uint64_t{place.handle} << 32 | (4 * place.row + c);
    }
    uint32_t Load(const StageRow& row, const Place& place, unsigned c) const
    {
        return units_.unseenStageData.SeenBy({message_.thread}, KeyOf(place, c), row[c]);
    }
    void Store(StageRow& row, const Place& place, unsigned c, uint32_t value) const
    {
        // The old value must be noted before the next line replaces it, as other threads may still
        // have to see it.
        units_.unseenStageData.Note({message_.thread}, KeyOf(place, c), row[c]);
        row[c] = value;
    }

    // A row that a read must find and a write may add.
    StageRow* Row(const Place& place, bool mayAdd)
    {
        constexpr uint32_t kMost = 1 << 14;
        const auto [handle, row] = place;
        std::vector<StageRow>& rows = units_.stageData[handle];
        // A read must stay within the rows there are, while a write may reach any row below 16384.
        // The limit keeps a wild offset from claiming huge amounts of memory.
        if (row >= (mayAdd ? kMost : rows.size())) {
            units_.OutOfBounds("row " + std::to_string(row) + " of " + std::to_string(rows.size()) +
                               " behind handle " + std::to_string(handle));
            return nullptr;
        }
        // Growing may move the rows, so a pointer from an earlier call for this handle is no
        // longer valid.
        if (row >= rows.size())
            rows.resize(row + 1);
        return &rows[row];
    }

    Response Vec4()
    {
        // Bit 1 of the operation tells reads from writes and bit 0 single rows from pairs.
        // Registers hold two rows, one in each half.
        const bool isRead = operation_ & 2, isOneRow = operation_ & 1, hasObjects = flag_;
        const unsigned registers =
            isRead ? message_.ResponseLength() : static_cast<unsigned>(message_.payload.size()) - 1;
        if (isRead && message_.payload.size() != 1)
            Refuse("takes a header only");
        if (isOneRow && registers != 1)
            Refuse("transfers one register");
        const uint32_t control = message_.Dword(0, 5);
        Response response = EmptyResponse(isRead ? registers : 0);
        for (unsigned reg = 0; reg < registers; ++reg)
            for (unsigned half = 0; half < 2; ++half) {
                // With two objects, the first half takes its handle and offset from header dwords
                // 0 and 3, the second from 1 and 4.
                const unsigned object = hasObjects ? half : 0;
                // A single row of a single object fills just one half of the register, which bit
                // 16 of header dword 5 selects.
                if (isOneRow && !hasObjects && half != (control >> 16 & 1))
                    continue;
                uint32_t row = offset_ + (addsOffsets_ ? message_.Dword(0, 3 + object) : 0);
                // Offsets of pairs count in pairs. With offset 3, the second half of register 1 is
                // row 6 + 3 = 9; with two objects, both halves of that register are row 7 of their
                // own object.
                row = isOneRow ? row : 2 * row + (hasObjects ? reg : 2 * reg + half);
                const unsigned mask = isRead ? 15 : control >> (8 + 4 * half) & 15;
                // Write masks lie in bits 8 to 11 for the first half and 12 to 15 for the second,
                // but a single row of one object uses bits 8 to 11 in either half.
                const unsigned wanted = isOneRow && !hasObjects && !isRead ? control >> 8 & 15 : mask;
                // Skipping here, before Row is called, keeps a half without enabled components
                // from adding rows or counting as out of bounds.
                if (!(message_.lanes >> 4 * half & wanted))
                    continue;
                const Place place = {message_.Dword(0, object), row};
                StageRow* found = Row(place, !isRead);
                for (unsigned c = 0; found && c < 4; ++c) {
                    const unsigned lane = 4 * half + c;
                    if (!(message_.lanes >> lane & wanted >> c & 1))
                        continue;
                    if (isRead)
                        response[reg].Put(4 * lane, Load(*found, place, c));
                    else
                        Store(*found, place, c, Raw(1 + reg, lane));
                }
            }
        return response;
    }

    // Outputs that a program never wrote go out, too.
    uint32_t Raw(unsigned reg, unsigned dword) const
    {
        uint32_t value;
        std::copy_n(message_.payload.at(reg).data() + 4 * dword, 4, reinterpret_cast<uint8_t*>(&value));
        return value;
    }

    Response Count()
    {
        if (message_.payload.size() != 1)
            Refuse("takes a header only");
        // The offset is part of the key as it stands and isn't scaled. A counter that nobody
        // touched starts at 0.
        uint32_t& counter = units_.counters[{message_.Dword(0, 0), offset_}];
        Response response = EmptyResponse(message_.ResponseLength());
        if (!response.empty())
            response[0].Put(0, counter);
        // The response above already holds the value from before the change. Operation 4 sets the
        // counter to header dword 2, 5 adds one, and 6 adds header dword 2.
        counter = operation_ == 5 ? counter + 1 : message_.Dword(0, 2) + (operation_ == 6 ? counter : 0);
        return response;
    }

    Response Scalar()
    {
        const bool isRead = operation_ == 8;
        // Register 0 holds a handle for each lane; offsets and component masks follow if the
        // message has them. With both, the masks are register 2 and the data starts at register 3.
        const unsigned mask = 1 + addsOffsets_, first = mask + flag_;
        if (isRead && flag_)
            Refuse("takes no components");
        const unsigned values =
            isRead ? message_.ResponseLength() : static_cast<unsigned>(message_.payload.size()) - first;
        // In a payload that is too short the subtraction above wraps around, so this check has to
        // come before any use of the count.
        if (message_.payload.size() < first || (isRead && message_.payload.size() != first) || values > 8)
            Refuse("has a payload of " + std::to_string(message_.payload.size()) + " registers");
        Response response = EmptyResponse(isRead ? values : 0);
        for (unsigned lane = 0; lane < 8; ++lane) {
            if (!(message_.lanes >> lane & 1))
                continue;
            const uint32_t row = offset_ + (addsOffsets_ ? message_.Dword(1, lane) : 0);
            // The component mask sits in the upper 16 bits of the lane's dword. Without one, 0xFF
            // lets all of the at most eight values through.
            const uint32_t wanted = flag_ ? message_.Dword(mask, lane) >> 16 : 0xFF;
            for (unsigned i = 0; i < values; ++i) {
                if (!(wanted >> i & 1))
                    continue;
                // Values run on into the next row: value 5 is component 1 of the row behind the
                // first.
                const Place place = {message_.Dword(0, lane), row + i / 4};
                StageRow* found = Row(place, !isRead);
                if (found && isRead)
                    response[i].Put(4 * lane, Load(*found, place, i % 4));
                else if (found)
                    Store(*found, place, i % 4, Raw(first + i, lane));
            }
        }
        return response;
    }

    SharedUnits& units_;
    const Message& message_;
    unsigned operation_;
    uint32_t offset_;
    bool addsOffsets_;
    bool flag_; // two objects, or a register with components
};

} // namespace

std::optional<Response> AnswerStageData(SharedUnits& units, const Message& message)
{
    if (message.target != 6)
        return std::nullopt;
    return StageMessage(units, message).Answer();
}

} // namespace OXA::TestTools
