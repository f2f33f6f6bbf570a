// Computes values of 64 bits word by word, with operations of 32 bits, where nothing reads one of the words,
// where one is always zero, and where both are computed apart and then read apart.
#pragma once

#include "passes/analysis/value_bits.h"
#include "passes/base/pass.h"

namespace OXA {

enum class WordRound : uint8_t
{
    Unread, // only leaves out unread words: pairs of words may still become whole values
    All,
};

class CSeparateWordsPass : public CPass
{
public:
    CSeparateWordsPass(CIRProgram& program, WordRound round) : CPass(program), round_(round)
    {
        VisitOnly({IRKind::Transfer, IRKind::ScalarAlu, IRKind::PackWide, IRKind::UnpackWide, IRKind::Phi});
    }

private:
    static constexpr uint32_t kBoth = 3;

    enum class Role : uint8_t
    {
        Whole,  // stays as it is
        Joined, // from words that can be read instead
        Apart,  // is computed word by word
    };
    // How one word of a result is computed: from one word of each source.
    struct Word
    {
        uint32_t reg = 0; // 0: has none yet
        IROpcode opcode = IROpcode::ScalarMove;
        uint8_t from = 0;
        uint8_t count = 0; // of a shift
    };
    struct Value
    {
        CIRInstruction* definition = nullptr;
        Role role = Role::Whole;
        uint8_t read = 0; // words, as bits
        bool isReadWhole = false;
        Word words[2];
    };

    void VisitProgram() override;
    bool Visit(CIRInstruction& ir) override;
    bool ReadLowWord(CIRInstruction& ir);

    // --- Which values fall apart

    void Collect(CIRInstruction& ir);
    void Judge();
    void Judge(Value& value);
    bool MaySeparate(const Value& value) const;
    bool FindWord(const CIRInstruction& ir, uint32_t word, Word& found) const;
    uint32_t LiveWords(const Value& value) const;

    // These record how a value is read, or that it stays whole, and have it judged again.
    void Read(Value& value, uint32_t words);
    void ReadWhole(Value& value);
    void KeepWhole(Value& value);
    void Wait(const Value& value);

    Value* Find(uint32_t reg) const;
    // Null when the reader can't take words in place of this source.
    Value* FindWords(const CIRInstruction& reader, const SIRSource& source) const;
    bool ReadsWords(const CIRInstruction& reader, uint32_t reg) const;

    // --- The words of these values

    void Separate(Value& value);
    void Separate(CIRInstruction& split);
    void Join(Value& value);

    SIRSource WordOf(Value& value, uint32_t word);
    SIRSource WordOf(const SIRSource& source, uint32_t word);
    // The word in a register even if it is a constant, which phis can't read.
    SIRSource RegisterOf(const SIRSource& source, uint32_t word);
    SIRSource NameWord(Value& value, uint32_t word);
    SIRSource Add(Value& value, uint32_t word, IROpcode opcode, std::initializer_list<SIRSource> sources);
    // These create what computes a word that has its register.
    RefPtr<CIRInstruction> MergeWord(const Value& value, uint32_t word);
    RefPtr<CIRInstruction> ShiftWord(const Value& value, const Word& word);
    RefPtr<CIRInstruction> ComputeWord(const Value& value, const Word& word);
    RefPtr<CIRInstruction> Compute(const Value& value, IROpcode opcode, uint32_t reg,
                                   std::initializer_list<SIRSource> sources) const;
    void InsertAt(const Value& value, RefPtr<CIRInstruction> added);

    const WordRound round_;
    CValueBits bits_;
    Array<uint32_t> places_; // in values_, by register and counted from 1
    Array<Value> values_;
    Array<CIRInstruction*> splits_;
    Array<uint32_t> waiting_; // values to be judged
};

} // namespace OXA
