// The stored form of instructions: their present fields one after the other, without padding.
#include "il/instruction_fields.h"
#include "support/byte_stream.h"
#include "support/status.h"

namespace OXA {

using Fields = ILInstructionFields;

namespace {

// The least that a source of a variable-length instruction takes: type, size and token.
constexpr size_t kSmallestPrintfSource = 16;

// Fills the instruction in stored order, where a token that was read decides which fields follow
// it. For a variable-length one, InitVariable has to come before the operands, since NumSources
// goes by the capacity.
ErrorCode ReadInstruction(CShaderInstruction& instruction, ByteReader& reader, SHADER_VERSION_TYPE version)
{
    SShaderOpcodeToken& header = instruction.GetHeader();
    reader.Read(header);
    const bool isVariable = IsVariableLengthOpcode(header);
    if (isVariable) {
        uint32_t sources = 0;
        reader.Read(sources);
        // The count comes from the stream, so it is held against the bytes that are left before
        // room is made for it: with 40 left, 40 / 16 allows 2 sources at most.
        if (sources > reader.Left() / kSmallestPrintfSource)
            return Refused();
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
    // The single reads aren't checked here. Whether the stream held enough is asked once, before
    // the instruction is compiled from what was read.
    return reader.IsWhole() ? instruction.Compile(version) : Refused();
}

} // namespace

ErrorCode CShaderInstruction::WriteToStream(void* buffer, uint32_t bufferSize) const
{
    ByteWriter writer(buffer, bufferSize);
    const auto write = [&](auto select) { writer.Write(select(*this)); };

    ErrorCode status = ErrorCode::Success;
    writer.Write(header_);
    if (IsVariableLengthOpcode(header_)) {
        writer.Write(sourceCapacity_);
        // VisitOperands leaves out type and size of a source whose type is 0, but ReadInstruction
        // expects them for each source. Such an instruction is reported as a failure, though the
        // writing goes on.
        for (uint32_t s = 0; s < sourceCapacity_; ++s)
            Merge(status, AcceptIf(GetPrintfDataType(s) != 0));
    }
    Fields::VisitOperands(*this, write);
    Fields::VisitExtras(*this, write);
    Fields::VisitIndices(write);
    Merge(status, AcceptIf(writer.Fits() && writer.Needed() == length_));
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
    ByteReader reader(stream, streamSize);
    const ErrorCode status = ReadInstruction(*this, reader, version);
    // After a failure the caller finds an initialized instruction, not one that is filled halfway.
    if (!Ok(status))
        Init();
    return status;
}

} // namespace OXA
