// Register numbers of one compile attempt, shared by the translators, the passes and the compile
// driver: which IR register stands for a register of the input program, for a temporary of a
// translator and for a value of the thread's payload.
//
// What a stage needs of its own stands in its class, in vec4_contexts.h or scalar_contexts.h: one
// line a register or table. Ask for a number by calling the line's name:
//
//     ir.Op(IROpcode::RegisterMove).Dst(context.sourceTemporaries(source, part)).Src(context.threadHeader());
#pragma once

#include "ir/classes/control/declaration.h"
#include "ir/linked_list.h"
#include "ir/payload_kinds.h"
#include "ir/program/register_tables.h"
#include "ir/values/register_classes.h"
#include "support/hash_map.h"

#include <algorithm>
#include <optional>

namespace OXA {

class ICompileHost;

// Of a declaration: its highest index + 1.
struct SRegisterCounts
{
    uint32_t temporaries = 0;
    uint32_t inputs = 0;
    uint32_t outputs = 0;
    uint32_t arrays = 0; // of temporaries that are addressed by an index
};

// What a payload register holds.
struct SPayloadItem
{
    PayloadKind kind = PayloadKind::ThreadHeader;
    uint32_t index = 0;
    uint32_t second = 0; // where a kind has two indices

    // Both indices count modulo 256.
    uint32_t Key() const { return static_cast<uint32_t>(kind) | (index & 0xFF) << 8 | (second & 0xFF) << 16; }
};

// A place in the register file.
struct SRegisterPart
{
    uint32_t reg = 0;
    uint32_t element = 0; // dword
};

// An array of temporaries: in registers of its own, or in scratch memory.
struct SIndexedArray
{
    uint32_t firstRegister = 0;
    uint32_t registers = 0;
    uint32_t scratchOffset = 0;
    bool isInRegisters = false;
    uint8_t components = 0; // that the program reads
    // Scalar path: those that lie in registers, one run for each and for each half.
    uint8_t registerComponents = 0;
};

// Registers' worth of scratch memory, one area behind the other.
struct SScratchAreas
{
    // In front of all others, for spills, whose messages don't reach as far as those of arrays. Spills that
    // it has no room for lie behind the others.
    uint32_t spillRoom = 0;
    uint32_t indexedInputs = 0;
    uint32_t indexedOutputs = 0;
    uint32_t arrays = 0;
    uint32_t spills = 0; // with what they leave free in their room

    uint32_t FirstInput() const { return spillRoom; }
    uint32_t FirstOutput() const { return FirstInput() + indexedInputs; }
    uint32_t FirstArray() const { return FirstOutput() + indexedOutputs; }
    uint32_t Total() const { return FirstArray() + arrays + std::max(spills, spillRoom) - spillRoom; }
    uint32_t EndOfSpills() const { return spills <= spillRoom ? spills : Total(); }
    // Returns the first of so many places side by side.
    uint32_t AddSpill(uint32_t places)
    {
        if (spills < spillRoom && spills + places > spillRoom)
            spills = spillRoom;
        const uint32_t first = spills < spillRoom ? spills : Total();
        spills += places;
        return first;
    }
};

// What the payload calls the constants of a stage.
PayloadKind ConstantKindOf(SHADER_TYPE stage, bool isVec4);

class CTranslationContext : public RefCounted
{
public:
    CTranslationContext(const SRegisterCounts& counts, uint32_t registersPerValue);
    virtual ErrorCode Initialize();

    // --- Numbers, in the order of a compile.
    // 1. Translation counts from 0.
    SRegisterNumbers translated;
    // 2. Passes rename every register and count anew. Below the base lie the registers of the payload
    // once an allocator has laid it out.
    SRegisterNumbers registers;
    // 3. Allocators renumber densely; these include the payload.
    uint32_t allocated = 0;

    // --- What every stage has.
    const SRegisterCounts counts;
    const uint32_t registersPerValue; // that one value takes: 2 where 16 channels are executed

    NamedRegisters<> threadHeader{translated};
    SSharedScratch sharedScratch{64}; // for the scratch destinations of all instructions
    Array<bool> isNew; // by register: the value of one operation, which nothing has written yet
    NamedRegisters<96> constants{translated};

    // For the end of a measured thread.
    NamedRegisters<> profilingFlag{translated};
    // While calls return through a stack, its registers; 0 otherwise.
    uint32_t returnStackSize = 0;
    NamedRegisters<> returnStack{translated};
    // Return addresses of functions that need no stack, two dwords each.
    uint32_t functionSlots = 0;
    uint32_t firstFunctionSlot = kUnassignedRegister;
    HashMap<uint32_t, SRegisterPart> returnAddresses; // by function or label

    Array<SIndexedArray> arrays;
    SScratchAreas scratch;

    // Of an input layout that the client prepared.
    uint32_t firstPreparedRegister = kUnassignedRegister; // of kind Prepared96
    RegisterTable<1> prepared97{translated};
    RegisterTable<1> prepared98{translated};
    RegisterTable<1> prepared99{translated};
    NamedRegisters<> prepared12{translated};
    NamedRegisters<> prepared18{translated};

    // --- The thread's payload. Translators declare what they read of it.
    // Null without memory; nothing happens after a failure.
    CIRPayloadDeclaration* DeclareSpecialRegister(ErrorCode& status, const SPayloadItem& item, uint32_t reg,
                                                  uint32_t span = 1);

    // Set by the program, which owns the declarations and the memory.
    void Attach(const SIRHome& home, LinkedList<CIRInstruction>& declarations)
    {
        home_ = &home;
        declarations_ = &declarations;
    }
    LinkedList<CIRInstruction>& Declarations() const { return *declarations_; }

    // --- Layout. An allocator asks for it whenever it starts over. The driver answers by reserving
    // registers in the order of the payload, and ends with PlaceDeclarations: the classes then have the
    // number of the place where each declared register lies.
    ErrorCode LayoutPayload(CRegisterClasses* classes);
    ICompileHost* host = nullptr;

    // The next registers of the payload.
    uint32_t ReserveRegisters(uint32_t count);
    ErrorCode ReserveRegisters(const SPayloadItem& item, uint32_t count = 1)
    {
        return PlaceItem(item, ReserveRegisters(count));
    }
    // An item may share its register with others.
    ErrorCode PlaceItem(const SPayloadItem& item, uint32_t reg) { return places_.Insert(item.Key(), reg); }
    // Fails when a declared register was given no place.
    ErrorCode PlaceDeclarations(CRegisterClasses* classes);
    // Every declared register becomes the one that stands for its class.
    void RemapDeclaredRegisters(const CRegisterClasses& classes);

    // Registers that keep their place, although values could move out of them: the thread's header,
    // and the copy of it that scratch messages use. Known once the payload is laid out.
    virtual bool IsReservedRegister(uint32_t reg) const { return reg == headerPlace || reg == scratchHeader; }
    uint32_t headerPlace = kUnassignedRegister;
    uint32_t scratchHeader = kUnassignedRegister;

protected:
    virtual void SetReservedRegisters(PayloadKind kind, uint32_t reg);

private:
    const SIRHome* home_ = nullptr;
    LinkedList<CIRInstruction>* declarations_ = nullptr;
    HashMap<uint32_t, uint32_t> places_; // by the key of the item
};

} // namespace OXA
