// The stored form of declarations, as a shader's own stored form contains them. Every declaration
// register by register starts with the same section; resources and constant buffers add their
// records.
//
// Writing reports a missing declaration; whether the bytes found room is the writer's to tell.
// Reading refuses what is cut short or contradicts itself, and then leaves the declaration alone.
#pragma once

#include "declarations.h"

namespace OXA {

class ByteReader;
class ByteWriter;

ErrorCode WriteFiniteDecl(const CShaderFiniteDecl* declaration, ByteWriter& stream);
ErrorCode ReadFiniteDecl(CShaderFiniteDecl& declaration, ByteReader& stream);

// The records alone; none for a missing declaration.
void WriteResourceDeclRecords(const CShaderResourceDecl* declaration, ByteWriter& stream);
ErrorCode WriteConstantBufferDecl(const CShaderConstantBufferDecl* declaration, ByteWriter& stream);

// `present` tells whether the stored shader had records: without them reading fails behind the
// first section. A record without memory is passed over.
ErrorCode ReadResourceDecl(CShaderResourceDecl& declaration, bool present, ByteReader& stream);
ErrorCode ReadConstantBufferDecl(CShaderConstantBufferDecl& declaration, bool present, ByteReader& stream);

} // namespace OXA
