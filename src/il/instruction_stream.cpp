// The stored form of instructions: their present fields one after the other, without padding.
#include "il/instruction_fields.h"
#include "support/status.h"

#include <bit>
#include <cstring>

namespace OXA {

static_assert(std::endian::native == std::endian::little, "fields are copied as they are");

using Fields = ILInstructionFields;

namespace {

class StreamWriter
{
public:
    StreamWriter(void* buffer, size_t size) : at_(static_cast<uint8_t*>(buffer)), left_(buffer ? size : 0) {}

    template <class T>
    void Write(const T& value)
    {
        needed_ += sizeof(T);
        if (sizeof(T) > left_) {
            left_ = 0; // later fields must not fill the gap
            return;
        }
        std::memcpy(at_, &value, sizeof(T));
        at_ += sizeof(T);
        left_ -= sizeof(T);
        written_ += sizeof(T);
    }

    bool WroteAll(size_t length) const { return needed_ == length && written_ == length; }

private:
    uint8_t* at_;
    size_t left_;
    size_t needed_ = 0;
    size_t written_ = 0;
};

class StreamReader
{
public:
    StreamReader(const void* stream, size_t size)
        : at_(static_cast<const uint8_t*>(stream)), left_(stream ? size : 0)
    {
    }

    // Fields beyond the end keep their value.
    template <class T>
    void Read(T& value)
    {
        if (sizeof(T) > left_) {
            left_ = 0;
            whole_ = false;
            return;
        }
        if constexpr (std::is_same_v<T, bool>)
            value = *at_ != 0;
        else
            std::memcpy(&value, at_, sizeof(T));
        at_ += sizeof(T);
        left_ -= sizeof(T);
    }

    bool IsWhole() const { return whole_; }
    size_t Left() const { return left_; }

private:
    const uint8_t* at_;
    size_t left_;
    bool whole_ = true;
};

// The least that a source of a variable-length instruction takes: type, size and token.
constexpr size_t kSmallestPrintfSource = 16;

ErrorCode ReadInstruction(CShaderInstruction& instruction, StreamReader& reader, SHADER_VERSION_TYPE version)
{
    SShaderOpcodeToken& header = instruction.GetHeader();
    reader.Read(header);
    const bool isVariable = IsVariableLengthOpcode(header);
    if (isVariable) {
        uint32_t sources = 0;
        reader.Read(sources);
        if (sources > reader.Left() / kSmallestPrintfSource)
            return ErrorCode::Failure;
        const ErrorCode status = instruction.InitVariable(GetOpcodeNumDestinations(header), sources);
        if (!Ok(status))
            return status;
    }

    const auto read = [&](auto select) { reader.Read(select(instruction)); };
    for (uint32_t d = 0; d < GetOpcodeNumDestinations(header); ++d)
        Fields::VisitDestination(instruction, d, read);
    Fields::VisitPredicate(instruction, read);
    for (uint32_t s = 0; s < Fields::NumSources(instruction); ++s) {
        if (isVariable)
            Fields::VisitPrintfData(s, read);
        Fields::VisitSource(instruction, s, read);
    }
    Fields::VisitExtras(instruction, read);
    Fields::VisitIndices(read);
    return reader.IsWhole() ? instruction.Compile(version) : ErrorCode::Failure;
}

} // namespace

ErrorCode CShaderInstruction::WriteToStream(void* buffer, uint32_t bufferSize) const
{
    StreamWriter writer(buffer, bufferSize);
    const auto write = [&](auto select) { writer.Write(select(*this)); };

    ErrorCode status = ErrorCode::Success;
    writer.Write(header_);
    if (IsVariableLengthOpcode(header_)) {
        writer.Write(sourceCapacity_);
        for (uint32_t s = 0; s < sourceCapacity_; ++s)
            Merge(status, SuccessIf(GetPrintfDataType(s) != 0, ErrorCode::Failure));
    }
    Fields::VisitOperands(*this, write);
    Fields::VisitExtras(*this, write);
    Fields::VisitIndices(write);
    Merge(status, SuccessIf(writer.WroteAll(length_), ErrorCode::Failure));
    return status;
}

ErrorCode CShaderInstruction::ReadFromStream(const void* stream, SHADER_VERSION_TYPE version)
{
    return ReadFromStream(stream, SIZE_MAX, version);
}

ErrorCode CShaderInstruction::ReadFromStream(const void* stream, size_t streamSize,
                                             SHADER_VERSION_TYPE version)
{
    Init();
    StreamReader reader(stream, streamSize);
    const ErrorCode status = ReadInstruction(*this, reader, version);
    if (!Ok(status))
        Init();
    return status;
}

} // namespace OXA
