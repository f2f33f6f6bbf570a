// What the switches of a compile stand at when the client says nothing, and what the client said.
#pragma once

#include "device/hardware_info.h"
#include "il/compile_controls.h"
#include "ir/program/compile_options.h"

#include <iterator>

namespace OXA {

// All that defaults depend on.
struct SCompileProperties
{
    PLATFORM_STR platform = {};
    const SHardwareFlags& flags;
    COMPILER_CLIENT_TYPE client = COMPILER_CLIENT_TYPE::Direct3D10;
    SHADER_TYPE stage = SHADER_TYPE::Vertex;
    OPTIMIZER_LEVEL level = OPTIMIZER_LEVEL::Default;
    bool isVec4 = false;
    bool forbidsRefactoring = false; // see SShaderILState
};

void SetDefaultCompileOptions(const SCompileProperties& compile, SCompileOptions& options);
void SetDefaultCompileControls(const SCompileProperties& compile, SCompileControls& controls);

// What the client set by number. It goes before every default.
template <class Switches>
class CClientSettings
{
public:
    // False for a number that no switch has.
    bool Set(uint32_t number, uint32_t value)
    {
        if (number >= kCount)
            return false;
        settings_.values[number] = value;
        isSet_[number] = true;
        return true;
    }
    void ApplyTo(Switches& switches) const
    {
        for (uint32_t number = 0; number < kCount; ++number)
            if (isSet_[number])
                switches.values[number] = settings_.values[number];
    }

private:
    static constexpr uint32_t kCount = std::size(Switches().values);

    Switches settings_;
    bool isSet_[(kCount + 3) / 4 * 4] = {}; // whole dwords, for it is stored as it stands
};

} // namespace OXA
