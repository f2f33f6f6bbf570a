// Which values of a program's temporaries may be there for the same reads.
#pragma once

#include "il/il_state.h"
#include "support/hash_map.h"
#include "support/union_find.h"

namespace OXA {

// A web is a set of values that belong together, because some reads may find any of them. Each component of a
// temporary, or of an array, has webs of its own, and a register that is used anew has a new one. Walks over
// the program ask for them by the number of the instruction, counted over all functions.
class CValueWebs
{
public:
    ErrorCode Find(SShaderILState& program);
    // What a source reads in a component of its register, or a destination writes there. 0: nothing that has
    // a web.
    uint32_t Read(uint32_t instruction, uint32_t source, uint32_t component) const;
    uint32_t Written(uint32_t instruction, uint32_t destination, uint32_t component) const;

    // Copies belong to the web of what they copy.
    void Join(uint32_t a, uint32_t b);
    uint32_t Count() const { return webs_.Size(); }

private:
    class Builder;

    struct Operands
    {
        uint32_t first; // of the components, four for each operand
        uint32_t sources;
    };
    uint32_t At(uint32_t component) const { return webs_.Find(operands_.Get(component)); }

    Array<Operands> instructions_;
    Array<uint32_t> operands_;
    UnionFind webs_;
};

} // namespace OXA
