// Gives the memory accesses of compute programs the messages that the hardware has for them. By now it is
// known which addresses are multiples of four, and often which buffer a pointer leads to.
#pragma once

#include "passes/base/pass.h"

#include <array>
#include <optional>

namespace OXA {

class CIRBlock;
class CIRBuilder;
class CIRMemoryMessage;

class CLowerAccessesPass : public CPass
{
public:
    // A wide dispatch has two instructions for everything that its lanes do.
    CLowerAccessesPass(CIRProgram& program, bool isWideDispatch)
        : CPass(program), isWideDispatch_(isWideDispatch)
    {
        VisitOnly({IRKind::MemoryMessage});
    }

    bool addsLoops = false;          // the flow graphs are to be built anew
    bool reachesOtherMemory = false; // see CILTranslator::KnowsMemoryAt
    // Lanes must take turns at some access. On FamB only the lanes of one instruction can.
    bool needsNarrowDispatch = false;

private:
    using Address = std::array<SIRSource, 4>; // base, element, stride and offset; or one address

    bool Visit(CIRInstruction& ir) override;
    SValidAnalyses Keeps() const override;

    SIRSource FindBinding(CIRMemoryMessage& access, CIRBuilder& ir, std::optional<uint32_t>& others);
    bool IsTheSameInAllLanes(const SIRSource& value) const;
    bool FitsCompositeMessage(const CIRMemoryMessage& access) const;
    std::array<SIRSource, 2> Compute(const CIRMemoryMessage& access, CIRBuilder& ir, IROpcode opcode,
                                     std::initializer_list<SIRSource> sources);
    SIRSource SumOfTerms(const CIRMemoryMessage& access, CIRBuilder& ir);
    RefPtr<CIRInstruction> WithPlainAddress(const CIRMemoryMessage& access, CIRBuilder& ir);
    Address AddressOf(const CIRMemoryMessage& access, uint32_t component, CIRBuilder& ir);
    CIRMemoryMessage* AddMessage(const CIRMemoryMessage& access, IROpcode opcode, uint8_t components,
                                 const SIRSource& binding, const Address& address, CIRBuilder& ir);
    bool ReadsSharedBlock(const CIRMemoryMessage& access, const SIRSource& binding) const;
    void BuildBlockRead(const CIRMemoryMessage& access, const SIRSource& binding, CIRBuilder& ir);
    void BuildRead(const CIRMemoryMessage& access, const SIRSource& binding, CIRBuilder& ir);
    void BuildWrite(const CIRMemoryMessage& access, const SIRSource& binding, CIRBuilder& ir);
    void BuildOther(const CIRMemoryMessage& access, const SIRSource& binding, CIRBuilder& ir);

    const bool isWideDispatch_;
};

} // namespace OXA
