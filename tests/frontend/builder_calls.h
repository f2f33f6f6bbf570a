// Calls that a driver's programs are built with, in any order and with any numbers.
//
//     CallAnything(*client.program, damage);
#pragma once

#include "declarations.h"
#include "opencl_kernel.h"
#include "opengl.h"
#include "shared/damaged_il.h"

#include <iterator>

namespace OXA::TestTools {

// Registers are usually among the first.
inline uint32_t AnyRegister(DamagedIL& damage)
{
    // Takes a register from 0 to 5 unless the first draw gives 0, about once in forty. So few
    // registers make it likely that several calls declare the same one.
    return damage.Below(40) ? damage.Below(6) : damage.Number();
}
// Expects count to be one more than the largest value of an enumeration that starts at 0. About
// once in twenty the number is cast as it is, so the builder also meets values that the
// enumeration doesn't have.
template <class Code>
Code AnyOf(DamagedIL& damage, uint32_t count)
{
    return static_cast<Code>(damage.Below(20) ? damage.Below(count) : damage.Number());
}
// The counts here and in the tables below are written out by hand. A value added to an enumeration
// beyond its count would turn up by way of Number() alone.
inline SHADER_USAGE AnyUsage(DamagedIL& damage) { return AnyOf<SHADER_USAGE>(damage, 58); }
// All sixteen combinations of four components, the empty one included.
inline SHADER_MASK AnyMask(DamagedIL& damage) { return AnyOf<SHADER_MASK>(damage, 16); }
inline SHADER_RESOURCE_TYPE AnyShape(DamagedIL& damage) { return AnyOf<SHADER_RESOURCE_TYPE>(damage, 11); }
inline SHADER_RESOURCE_RETURN_TYPE AnyTexel(DamagedIL& damage)
{
    return AnyOf<SHADER_RESOURCE_RETURN_TYPE>(damage, 8);
}

// One call with arguments of its own drawing. Lambdas without captures convert to this pointer,
// which lets the tables be constexpr arrays. C++ leaves open in which order arguments are
// evaluated, so the same numbers may reach different parameters under another compiler.
template <class Builder>
using BuilderCall = void (*)(Builder& to, DamagedIL& damage);

// What the builders of both interfaces have.
template <class Builder>
constexpr BuilderCall<Builder> kCommonCalls[] = {
    [](Builder& to, DamagedIL& d) { to.DeclareOutput(AnyRegister(d), AnyUsage(d), d.Number(), AnyMask(d)); },
    [](Builder& to, DamagedIL& d) { to.DeclareTemporaryRegister(AnyRegister(d)); },
    [](Builder& to, DamagedIL& d) { to.DeclareTemporaryRegisters(AnyRegister(d)); },
    [](Builder& to, DamagedIL& d) { to.DeclareIndexedTemporaryArray(AnyRegister(d), d.Number()); },
    [](Builder& to, DamagedIL& d) { to.DeclareConstantRegister(AnyRegister(d)); },
    [](Builder& to, DamagedIL& d) { to.DeclareConstantBuffer(AnyRegister(d)); },
    [](Builder& to, DamagedIL& d) { to.DeclareResource(AnyRegister(d), AnyShape(d), AnyTexel(d)); },
    [](Builder& to, DamagedIL& d) { to.DeclareSampler(AnyRegister(d), AnyOf<SHADER_SAMPLER_TYPE>(d, 5)); },
    [](Builder& to, DamagedIL& d) { to.DeclareUAVRaw(AnyRegister(d), d.Below(2)); },
    [](Builder& to, DamagedIL& d) {
        to.DeclareFloatDenormMode(AnyOf<OXA_FLOAT_PRECISION>(d, 3), AnyOf<OXA_FLOAT_DENORM_MODE>(d, 3));
    },
};

// Eight entries, to go with the Below(9) of the calls that pass it: a count of 0 to 8 stays within
// the array. Numbers repeat, and the last, reached with a count of 8 alone, is far from any usual
// index.
constexpr uint32_t kAnyList[] = {0, 1, 2, 3, 0, 1, 2, 0xFFFFFFFF};

// Calls that take the OpenGL interface. Entries can be added freely, since CallAnything takes the
// length from the array itself.
constexpr BuilderCall<CShaderIfc> kOpenGLCalls[] = {
    [](CShaderIfc& to, DamagedIL& d) {
        to.DeclareInput(AnyRegister(d), AnyUsage(d), d.Number(), AnyMask(d),
                        AnyOf<SHADER_INTERPOLATION_MODE>(d, 9));
    },
    [](CShaderIfc& to, DamagedIL& d) { to.DeclareInputSignature(AnyRegister(d), AnyUsage(d), AnyMask(d)); },
    [](CShaderIfc& to, DamagedIL& d) { to.DeclareOutputSignature(AnyRegister(d), AnyUsage(d), AnyMask(d)); },
    [](CShaderIfc& to, DamagedIL& d) { to.DeclareIndexedInput(AnyRegister(d), d.Number()); },
    [](CShaderIfc& to, DamagedIL& d) { to.DeclareIndexedOutput(AnyRegister(d), d.Number()); },
    [](CShaderIfc& to, DamagedIL& d) { to.SetOutputInvariant(d.Number()); },
    [](CShaderIfc& to, DamagedIL& d) {
        to.DeclareUAVTyped(AnyRegister(d), AnyShape(d), AnyOf<SURFACE_FORMAT>(d, 197),
                           AnyOf<SHADER_UAV_ACCESS_MODE>(d, 4), AnyTexel(d), d.Below(2));
    },
    [](CShaderIfc& to, DamagedIL& d) { to.DeclareFunctionBody(AnyRegister(d)); },
    [](CShaderIfc& to, DamagedIL& d) { to.DeclareFunctionTable(AnyRegister(d), d.Below(9), kAnyList); },
    [](CShaderIfc& to, DamagedIL& d) {
        // Three registers drawn separately, so they may coincide, followed by a count that has to
        // stay within kAnyList.
        to.DeclareInterface(AnyRegister(d), AnyRegister(d), AnyRegister(d), d.Below(9), kAnyList);
    },
    [](CShaderIfc& to, DamagedIL& d) { to.SetNeedsPrecise(d.Below(2)); },
    [](CShaderIfc& to, DamagedIL& d) { to.GetInputRegisterDeclarations()->GetMask(d.Number()); },
};

constexpr BuilderCall<COpenCLKernelIfc> kOpenCLCalls[] = {
    [](COpenCLKernelIfc& to, DamagedIL& d) { to.DeclareInput(AnyRegister(d), AnyUsage(d), AnyMask(d)); },
    [](COpenCLKernelIfc& to, DamagedIL& d) { to.DeclareIndexedInputs(AnyRegister(d), d.Number()); },
    [](COpenCLKernelIfc& to, DamagedIL& d) { to.DeclareIndexedOutputs(AnyRegister(d), d.Number()); },
    [](COpenCLKernelIfc& to, DamagedIL& d) {
        to.DeclareUAVTyped(AnyRegister(d), AnyShape(d), AnyTexel(d), true);
    },
    [](COpenCLKernelIfc& to, DamagedIL& d) { to.DeclareUAVStructured(AnyRegister(d), d.Number(), false); },
    [](COpenCLKernelIfc& to, DamagedIL& d) { to.DeclareStructuredResource(AnyRegister(d), d.Number()); },
    [](COpenCLKernelIfc& to, DamagedIL& d) { to.DeclareSharedBlock(AnyRegister(d), d.Number()); },
    [](COpenCLKernelIfc& to, DamagedIL& d) { to.SetRequiredSimdWidth(d.Number()); },
    [](COpenCLKernelIfc& to, DamagedIL& d) {
        // The two numbers are drawn independently and needn't suit each other, nor the register.
        to.DeclareRawSharedMemory(AnyRegister(d), d.Number(), d.Number());
    },
    [](COpenCLKernelIfc& to, DamagedIL& d) {
        to.DeclareStructuredSharedMemory(AnyRegister(d), d.Number(), d.Number());
    },
    [](COpenCLKernelIfc& to, DamagedIL& d) { to.DeclareVariableSharedMemory(AnyRegister(d), d.Number()); },
    [](COpenCLKernelIfc& to, DamagedIL& d) {
        to.DeclareRawPrivateMemory(AnyRegister(d), d.Number(), d.Number());
    },
    [](COpenCLKernelIfc& to, DamagedIL& d) { to.DeclarePointer(AnyRegister(d)); },
    [](COpenCLKernelIfc& to, DamagedIL&) { to.DeclareVariableThreadGroupSize(); },
    [](COpenCLKernelIfc& to, DamagedIL&) { static_cast<void>(to.FinishLocations()); },
    // What was added and declared is the runtime's to change.
    [](COpenCLKernelIfc& to, DamagedIL& d) {
        // Has no value until GetInstruction succeeds. The index is any number and may well miss,
        // so the pointer is used behind Ok alone.
        CShaderInstruction* added;
        // Writes through the reference, so the instruction changes where it is and no new one is
        // added.
        if (Ok(to.GetInstruction(d.Number(), added)))
            d.Invent(*added, SHADER_VERSION_TYPE::V4);
    },
    [](COpenCLKernelIfc& to, DamagedIL& d) { to.GetTemporaryDeclarations()->Declare(AnyRegister(d)); },
    [](COpenCLKernelIfc& to, DamagedIL& d) { to.GetUAVDeclarations()->UnDeclare(AnyRegister(d)); },
    [](COpenCLKernelIfc& to, DamagedIL&) { to.GetSharedMemoryDeclarations()->Compress(); },
};

// Makes up to three calls, possibly none, so it can be put between the regular steps of building a
// program. About a third come from the common table, the rest from that of the interface.
template <class Builder>
void CallAnything(Builder& builder, DamagedIL& damage)
{
    // Chooses the interface at compile time. Any type other than COpenCLKernelIfc itself is taken
    // for OpenGL and has to convert to CShaderIfc&. The branch for the other interface is
    // discarded below, as its calls wouldn't accept this builder.
    constexpr bool isOpenCL = std::is_same_v<Builder, COpenCLKernelIfc>;
    using Base = std::conditional_t<isOpenCL, COpenCLKernelIfc, CShaderIfc>;
    // Takes the table by reference so that it stays an array and std::size knows its length; each
    // entry is as likely as the next.
    const auto call = [&](const auto& calls) { calls[damage.Below(std::size(calls))](builder, damage); };
    // The number of calls is drawn once, ahead of the loop; counting down keeps it from being
    // drawn again.
    for (uint32_t calls = damage.Below(4); calls > 0; --calls)
        if (damage.Below(3) == 0)
            call(kCommonCalls<Base>);
        else if constexpr (isOpenCL)
            call(kOpenCLCalls);
        else
            call(kOpenGLCalls);
}

} // namespace OXA::TestTools
