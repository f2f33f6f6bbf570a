/*
 * Mixes 32-bit words one after another into 96 bits of state and hands out 64 of them as a hash.
 * Tokens are first spread into a list of words, and SequenceHash chains the hashes of several
 * parts, so the order of fields and of calls shapes the result. Since hashes are stored, a change
 * to that order, to the packing of small fields or to the start values makes stored ones stop
 * matching.
 */
#include "il/hashing.h"

#include "il/instruction_fields.h"

#include <cstring>
#include <initializer_list>

namespace OXA {

namespace {

// Mixes 96 bits reversibly: every bit of the words so far reaches every bit of the result.
class WordMixer
{
public:
    // The word enters a_ alone; the rounds carry it into b_ and c_, the two words that Value
    // reads.
    void Add(uint32_t word)
    {
        a_ ^= word;
        Mix(13, 8, 13);
        Mix(12, 16, 5);
        Mix(3, 10, 15);
    }
    uint64_t Value() const { return static_cast<uint64_t>(b_) << 32 | c_; }

private:
    // Each line changes one word by the other two, which is why it can be undone, and the next
    // line already works with the new value. The lines can't trade places.
    void Mix(int intoA, int intoB, int intoC)
    {
        a_ = (a_ - b_ - c_) ^ c_ >> intoA;
        b_ = (b_ - c_ - a_) ^ a_ << intoB;
        c_ = (c_ - a_ - b_) ^ b_ >> intoC;
    }

    uint32_t a_ = 0x428a2f98;
    uint32_t b_ = 0x71374491;
    uint32_t c_ = 0xb5c0fbcf;
};

uint64_t HashAll(std::initializer_list<uint32_t> words)
{
    return HashWords(words.begin(), static_cast<uint32_t>(words.size()));
}

// What a field of an instruction adds to its hash: signed values with their sign.
uint64_t Contribution(const SShaderSourceRegisterToken& token) { return HashSourceRegisterToken(token); }
uint64_t Contribution(const SShaderDestinationRegisterToken& token)
{
    return HashDestinationRegisterToken(token);
}
uint64_t Contribution(SHADER_RESOURCE_TYPE type) { return static_cast<uint32_t>(type); }
// Widening by way of int64_t turns -1 into 64 set bits, while an unsigned 0xFFFFFFFF keeps its
// upper half zero.
uint64_t Contribution(int32_t value) { return static_cast<uint64_t>(static_cast<int64_t>(value)); }
uint64_t Contribution(uint32_t value) { return value; }
uint64_t Contribution(bool value) { return value; }

} // namespace

// For a count of 0 the words are not read, and the result is the start state, 0x71374491B5C0FBCF.
uint64_t HashWords(const uint32_t* words, uint32_t count)
{
    WordMixer mixer;
    for (uint32_t i = 0; i < count; ++i)
        mixer.Add(words[i]);
    return mixer.Value();
}

uint64_t HashOpcodeToken(const SShaderOpcodeToken& token)
{
    return HashAll({static_cast<uint32_t>(token.opcode), static_cast<uint32_t>(token.comparison),
                    static_cast<uint32_t>(token.test), token.partialPrecision, token.hasPredicate,
                    token.carried17, token.scope, token.hasResourceType, token.precise,
                    token.returnsMappingStatus});
}

uint64_t HashSourceRegisterToken(const SShaderSourceRegisterToken& token)
{
    // Two fields share this word: the flag is bit 0 and the precision starts at bit 1. A set flag
    // with a precision of 2 gives 1 | 2 << 1 = 5.
    const uint32_t accessOffsetAndPrecision = token.hasAccessOffset | static_cast<uint32_t>(token.precision)
                                                                          << 1;
    return HashAll({token.number, static_cast<uint32_t>(token.kind), token.swizzle, token.negate,
                    token.absolute, token.hasAddressOffsets, token.hasIndirect, token.hasIndirectOffset,
                    token.hasAccess, accessOffsetAndPrecision});
}

uint64_t HashDestinationRegisterToken(const SShaderDestinationRegisterToken& token)
{
    // The flags take bits 0 and 1, and the precision starts at bit 2: true, false and 3 give 1 | 0
    // | 12 = 13.
    const uint32_t offsetAndPrecision =
        token.hasIndirectOffset | token.storesPrecision << 1 | static_cast<uint32_t>(token.precision) << 2;
    return HashAll({static_cast<uint32_t>(token.kind), token.writeMask, token.saturate, token.hasIndirect,
                    offsetAndPrecision});
}

void SequenceHash::Add(uint64_t value)
{
    // The sum wraps modulo 2^64. Mixing after each addition is what makes the order of values
    // count.
    value += value_;
    value_ = HashAll({static_cast<uint32_t>(value), static_cast<uint32_t>(value >> 32)});
}

uint64_t HashStream(const void* bytes, size_t size, uint8_t flag)
{
    const auto* at = static_cast<const uint8_t*>(bytes);
    WordMixer words;
    for (; size >= sizeof(uint32_t); size -= sizeof(uint32_t), at += sizeof(uint32_t)) {
        uint32_t word;
        // A copy, because the bytes need not be aligned for 32-bit reads.
        std::memcpy(&word, at, sizeof word);
        words.Add(word);
    }
    SequenceHash hash;
    // The flag counts even for an empty stream.
    hash.Add(words.Value() + HashAll({flag}));
    // One to three bytes may be left. The first becomes the highest: 01 02 03 gives 0x010203. A
    // size divisible by four adds nothing here.
    if (size != 0) {
        uint32_t rest = 0;
        for (; size != 0; --size)
            rest = rest << 8 | *at++;
        hash.Add(HashAll({rest}));
    }
    return hash.Value();
}

uint64_t CShaderInstruction::Hash() const
{
    SequenceHash hash;
    // The type of the selected field picks the Contribution overload at compile time, so changing
    // a field from unsigned to signed can change hashes.
    const auto add = [&](auto select) { hash.Add(Contribution(select(*this))); };
    hash.Add(HashOpcodeToken(header_));
    ILInstructionFields::VisitOperands(*this, add);
    ILInstructionFields::VisitExtras(*this, add);
    return hash.Value();
}

} // namespace OXA
