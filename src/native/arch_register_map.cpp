#include "native/arch_register_map.h"

namespace OXA {

uint32_t CArchRegisterMap::GetRegisterNumber(ArchitectureRegister kind, uint32_t index) const
{
    const uint32_t number = static_cast<uint32_t>(kind);
    switch (kind) {
    case ArchitectureRegister::Accumulator:
    case ArchitectureRegister::Flag:
    case ArchitectureRegister::State:
    case ArchitectureRegister::Notification:
        return number | index;
    case ArchitectureRegister::Unnamed80:
        return generation_ >= Generation::FamC ? number | index : 0;
    case ArchitectureRegister::Unnamed208:
        return generation_ >= Generation::FamB ? number | index : 0;
    default:
        return number;
    }
}

} // namespace OXA
