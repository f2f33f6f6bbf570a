// Registers that the control points of OpenGL's programs write for their patch. They wait for each other, so
// that few messages take them to the patch's memory, until something depends on them there.
#pragma once

#include "shader/hull_shader.h"
#include "translate/stage_services.h"

namespace OXA {

class CShaderInstruction;

class PatchWrites
{
public:
    struct Write
    {
        uint32_t value = 0; // the register that holds it
        uint8_t components = 0;
    };

    // Which registers the program means must be known, and that it writes them.
    static bool CanWait(const IStageServices& stage, const SPatchRegister& place)
    {
        return place.kind == ILRegister::PatchOutput && !place.index && stage.IsMainFunction();
    }
    // Whether they must leave in front of this operation.
    bool HinderedBy(const CShaderInstruction& il) const;

    Write& Of(const SPatchRegister& place)
    {
        isAnyWaiting_ = true;
        return writes_[place.number];
    }
    // Hands each to `leave`, with the register's number.
    template <class Leave>
    void Flush(Leave leave)
    {
        for (uint32_t reg = 0; reg < CHullShader::kRegisters && isAnyWaiting_; ++reg)
            if (writes_[reg].components != 0) {
                leave(reg, writes_[reg]);
                writes_[reg] = {};
            }
        isAnyWaiting_ = false;
    }

private:
    Write writes_[CHullShader::kRegisters];
    bool isAnyWaiting_ = false;
};

} // namespace OXA
