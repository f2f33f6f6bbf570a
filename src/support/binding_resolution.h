// From a resource register of the input program to where the kernel finds the resource.
#pragma once

#include "il_tokens.h"
#include "support/compile_input.h"

#include <optional>

namespace OXA {

// A resource as an operand names it.
struct SResourceOperand
{
    ILRegister kind;
    uint32_t number;
    bool isIndexed; // at run time
    std::optional<uint32_t> element;
};

// A register to look up.
struct SRegisterBinding
{
    enum class Use : uint32_t
    {
        None = 0,
        Ordinary = 1,
        DriverConstants = 2, // the buffer that holds constants of the driver
    };

    ILRegister kind = ILRegister::None;
    uint32_t number = 0;
    uint32_t space = 0;
    Use use = Use::Ordinary;
};

// What was found.
struct SResourceBinding
{
    enum class Kind : uint32_t
    {
        None = 0,
        Unresolved = 1,     // known later: memory of the thread group
        TableEntry = 2,     // binding-table index, number of entries behind it
        RootDescriptor = 3, // payload register, dword within it
        Sampler = 4,        // register and dword with the pointer to the table, index in the table
        ConstantBlock = 5,  // payload register, dword within it
    };

    Kind kind = Kind::None;
    uint32_t first = 0;
    uint32_t second = 0;
    uint32_t third = 0;

    bool IsInPayload() const { return kind == Kind::RootDescriptor || kind == Kind::ConstantBlock; }
    explicit operator bool() const { return kind != Kind::None; }
    friend bool operator==(const SResourceBinding&, const SResourceBinding&) = default;
};

// Entries from here on are the system's own.
constexpr uint32_t kBindingTableEnd = 250;

SResourceBinding ResolveBindingTableRange(const SShaderInputDescriptor& descriptor,
                                          const SRegisterBinding& wanted);
SResourceBinding ResolveSampler(const CCompilerInput& input, const SRegisterBinding& wanted);

// The last register of the range that holds a resource or a sampler. Fails when no range does.
ErrorCode FindRangeEnd(const CCompilerInput& input, const SRegisterBinding& wanted, uint32_t& last);

} // namespace OXA
