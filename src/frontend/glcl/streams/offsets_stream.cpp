// The offsets of functions that interfaces choose from, for drivers that keep whole kernels.
#include "frontend/glcl/streams/bit_stream.h"
#include "shader/function_offsets.h"

namespace OXA {
namespace {

// Codes the tables as nested counted lists. Reader and writer run the same calls, and the position
// in the stream is all that ties them together.
template <class Stream>
class OffsetsCoder
{
public:
    explicit OffsetsCoder(Stream& stream) : bits_(stream) {}

    void Code(Array<SFunctionTableOffsets>& tables)
    {
        CodeCounted(tables, [this](SFunctionTableOffsets& table) {
            bits_.CodeNumber(table.table);
            CodeCounted(table.bodies, [this](SFunctionTableOffsets::Body& body) {
                for (uint32_t& word : body.words)
                    bits_.CodeNumber(word);
            });
            // Call sites have no count: a set flag precedes each and a clear one ends them, so two
            // sites give 1, site, 1, site, 0. A failed reader gets 0 for the flag and leaves the
            // loop.
            for (uint32_t i = 0; bits_.Flag(i < table.callSites.Size()); ++i) {
                if (kReads && !Add(table.callSites))
                    return;
                bits_.CodeNumber(table.callSites[i].reg);
                CodeCounted(table.callSites[i].positions, [this](uint32_t& position) {
                    bits_.CodeNumber(position);
                    if (!SFunctionTableOffsets::IsSlot(position)) // the driver's buffer ends before it
                        bits_.Fail();
                });
            }
        });
    }

private:
    static constexpr bool kReads = Stream::kReads;

    // Entries are made as they come, for a broken stream may tell any number.
    template <class Entry>
    void CodeCounted(Array<Entry>& entries, const auto& code)
    {
        const uint32_t count = bits_.Number(kReads ? 0 : entries.Size());
        for (uint32_t i = 0; i < count && bits_.IsGood(); ++i) {
            // Growing by one entry per step means that a short stream with a huge count stops at
            // its end, not after allocating for the count.
            if (kReads && !Add(entries))
                return;
            code(entries[i]);
        }
    }

    template <class Entry>
    bool Add(Array<Entry>& entries)
    {
        if (!Ok(entries.PushBack({})))
            bits_.Fail();
        return bits_.IsGood();
    }

    CBitFields<Stream> bits_;
};

template <class Stream>
bool Code(Stream& stream, Array<SFunctionTableOffsets>& tables)
{
    constexpr uint32_t kForm = 0;
    // The form is a single bit as long as it is 0; a reader refuses others.
    if (CBitFields(stream).Number(kForm) != kForm)
        stream.Fail();
    OffsetsCoder<Stream>(stream).Code(tables);
    return stream.Finish();
}

} // namespace

int WriteToStreamVFuncOffsetsOpenGL(const void* offsets, Serialization::XRLdataSink& sink)
{
    CBitStreamWriter stream(sink);
    Array<SFunctionTableOffsets> none;
    // A writer leaves its tables alone.
    auto* const known = const_cast<CVFuncOffsets*>(static_cast<const CVFuncOffsets*>(offsets));
    // Null is written like an empty list: form 0 and count 0 are two set bits, which Finish pads
    // to the byte 0xC0.
    return Code(stream, known ? known->tables : none);
}

int CalculateStreamSizeVFuncOffsetsOpenGL(const void* offsets, Serialization::XRLdataSink& sink)
{
    // Makes the complete write, so the sink gets exactly the bytes that a real one would.
    return WriteToStreamVFuncOffsetsOpenGL(offsets, sink);
}

int ReadFromStreamVFuncOffsetsOpenGL(void*& offsets, uint32_t& consumed, const uint8_t* bytes, uint32_t size)
{
    if (!bytes)
        return 0;
    CBitStreamReader stream({bytes, size});
    RefPtr<CVFuncOffsets> read = MakeRef<CVFuncOffsets>();
    if (!read || !Code(stream, read->tables))
        return 0;
    // No tables come back as null, which matches how null is written, and this still counts as
    // success.
    if (read->tables.Empty())
        read.Reset();
    // The caller now holds the reference, until DeleteVFuncOffsetsOpenGL adopts it. Failures
    // return earlier and leave both results untouched.
    offsets = read.Detach();
    consumed = stream.Consumed();
    return 1;
}

int DeleteVFuncOffsetsOpenGL(void*& offsets)
{
    if (!offsets)
        return 0;
    // The temporary drops the reference at the end of the statement. The caller's pointer is
    // already null by then, so a second call returns 0.
    RefPtr<CVFuncOffsets>::Adopt(static_cast<CVFuncOffsets*>(std::exchange(offsets, nullptr)));
    return 1;
}

} // namespace OXA
