// 64-bit hashes of input programs. They are stored and compared across machines: equal input gives
// equal hashes everywhere.
#pragma once

#include "il_tokens.h"

#include <cstddef>
#include <cstdint>

namespace OXA {

uint64_t HashWords(const uint32_t* words, uint32_t count);

uint64_t HashOpcodeToken(const SShaderOpcodeToken& token);
uint64_t HashSourceRegisterToken(const SShaderSourceRegisterToken& token);
// Without the register's number.
uint64_t HashDestinationRegisterToken(const SShaderDestinationRegisterToken& token);

// A hash over a sequence of values.
class SequenceHash
{
public:
    void Add(uint64_t value);
    uint64_t Value() const { return value_; }

private:
    uint64_t value_ = 0;
};

// The stored form of a whole program, with a flag that belongs to it.
uint64_t HashStream(const void* bytes, size_t size, uint8_t flag);

} // namespace OXA
