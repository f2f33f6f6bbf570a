// Numbers of the architecture registers, which not every generation has.
#pragma once

#include "device/hardware_info.h"
#include "native/opcodes.h"

namespace OXA {

class CArchRegisterMap
{
public:
    explicit CArchRegisterMap(Generation generation) : generation_(generation) {}

    // Zero, the null register, for a class that the generation lacks. The index counts only in
    // classes of several registers.
    uint32_t GetRegisterNumber(ArchitectureRegister kind, uint32_t index = 0) const;

private:
    Generation generation_;
};

} // namespace OXA
