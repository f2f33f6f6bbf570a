// The code that system routines are made of, see system_routine.h.
//
// The generated part saves what a thread's registers hold, waits until the driver has looked at them, and
// restores them. Each thread has an area of memory: general register r lies at its byte 32 * r, and behind
// them all the architecture registers that kSavedRegisters lists.
#pragma once

#include "native/emitter.h"
#include "native/operand.h"

#include <initializer_list>

namespace OXA {

struct SSaveArea
{
    uint32_t surface;    // entry of the binding table
    bool hasSurface;     // otherwise the area lies where the thread's header says
    uint32_t bytes;      // of a thread
    uint32_t extraBytes; // written behind the areas of all threads, so that these leave the caches
};

// How many there must be: threads find theirs by the place of their unit, which leaves gaps.
uint32_t CountSaveAreas(Generation generation, const SExecutionLimits& limits);

class CSystemRoutineWriter
{
public:
    CSystemRoutineWriter(CNativeCodeEmitter& emitter, const SSaveArea& area) : emitter_(emitter), area_(area)
    {
    }

    // The first failure; what follows it appends nothing.
    ErrorCode Status() const { return status_; }

    // Returns to the program at once.
    void Return();
    // The whole generated part.
    void SaveAndRestore();

    // In front of two parts: jumps to the label when the prebuilt one serves the exception. The choice needs
    // the first flag register, which each part restores at its start.
    void Choose(uint32_t prebuilt);
    void RestoreFlag();

private:
    struct Extras
    {
        ThreadControl thread = ThreadControl::Normal;
        MaskControl mask = MaskControl::AllChannels;
        uint32_t quarter = 0;
        uint32_t flag = 0; // register * 2 + sub-register
        ConditionModifier condition = ConditionModifier::None;
        PredicateControl predicate = PredicateControl::None;
        uint32_t label = kNoLabel;
    };
    // Operands are 32-bit unsigned integers unless they say otherwise.
    void Op(NativeOpcode opcode, uint32_t channels, const NativeOperand& destination,
            std::initializer_list<NativeOperand> sources, const Extras& extras);
    void Op(NativeOpcode opcode, uint32_t channels, const NativeOperand& destination,
            std::initializer_list<NativeOperand> sources)
    {
        Op(opcode, channels, destination, sources, Extras());
    }
    void Move(uint32_t channels, const NativeOperand& destination, const NativeOperand& source)
    {
        Op(NativeOpcode::Move, channels, destination, {source});
    }
    NativeOperand Architecture(ArchitectureRegister kind, uint32_t index = 0, uint32_t element = 0) const;
    NativeOperand Base() const { return GeneralRegister(0, emitter_.Limits().freeHeaderElement); }
    NativeOperand SavedFlag() const;

    // The place of the thread's area in units of 16 bytes; nothing without a surface.
    void LocateArea(const NativeOperand& result);
    void LocateBlock(uint32_t header, uint32_t offset, const NativeOperand& base);
    void WriteBlock(uint32_t header, uint32_t registers, uint32_t offset, const NativeOperand& base);
    void Send(uint32_t header, const MessageShape& shape, uint32_t registers, const NativeOperand& response);
    void ReadBlock(uint32_t header, uint32_t first, uint32_t registers, uint32_t offset);

    void SaveGeneralRegisters();
    void RestoreGeneralRegisters();
    void SaveArchitectureRegisters();
    void RestoreArchitectureRegisters();
    void SaveChannels(const NativeOperand& result);
    void WriteExtraMemory();

    CNativeCodeEmitter& emitter_;
    const SSaveArea area_;
    ErrorCode status_ = ErrorCode::Success;
};

} // namespace OXA
