#include "ilrewrite/printf.h"

#include "il/instruction_fields.h"
#include "ilrewrite/functions.h"
#include "shader/compute_shader.h"

namespace OXA {
namespace {

using enum ILOpcode;

constexpr uint32_t kDwordBytes = 4, kFailed = 0xFFFFFFFF;

// Bytes of a value; 0 for what can't be printed.
uint32_t BytesOf(ILPrinted type)
{
    if (type == ILPrinted::None || type > ILPrinted::Pair8)
        return 0;
    return type >= ILPrinted::Pair6 ? 2 * kDwordBytes : kDwordBytes;
}

ILPrinted TypeOf(const CShaderInstruction& print, uint32_t source)
{
    return static_cast<ILPrinted>(print.GetPrintfDataType(source));
}

// What a source stands for that is no value of the program's.
uint32_t NumberOf(const CShaderInstruction& print, uint32_t source)
{
    const SShaderSourceRegisterToken& token = print.GetSourceRegister(source);
    return token.kind == ILRegister::Immediate ? print.GetSourceImmediateValue(source, 0) : token.number;
}

class PrintLowering
{
public:
    PrintLowering(SShaderILState& program, uint32_t limit, CILEmitter& emit)
        : emit_(emit), place_(DeclareNewTemporary(program)), end_(DeclareNewTemporary(program)),
          limit_(ILRegister::Constant, limit, SShaderSwizzle::XXXX)
    {
    }

    void Lower(const CShaderInstruction& print, uint32_t sources)
    {
        uint32_t bytes = kDwordBytes;
        for (uint32_t i = 1; i < sources; ++i) {
            const uint32_t value = BytesOf(TypeOf(print, i));
            emit_.Check(AcceptIf(value != 0));
            bytes += kDwordBytes + value;
        }
        emit_.Check(AcceptIf(TypeOf(print, 0) == ILPrinted::Format));

        emit_.InPlaceOf(print);
        emit_.Op(AtomicReturnAdd).Dst(To(place_)).DstOf(print, 1).Src(ILImmediate(0)).Src(ILImmediate(bytes));
        IfThereIsRoomFor(bytes);
        Store(print, NumberOf(print, 0));
        for (uint32_t i = 1; i < sources; ++i)
            StoreArgument(print, i);
        emit_.Op(MoveUInt).DstOf(print).Src(ILImmediate(0));
        emit_.Op(Else);
        IfThereIsRoomFor(kDwordBytes);
        Store(print, kFailed);
        emit_.Op(EndIf);
        emit_.Op(MoveUInt).DstOf(print).Src(ILImmediate(kFailed));
        emit_.Op(EndIf);
    }

private:
    static SShaderDestinationRegisterToken To(uint32_t temporary)
    {
        return {ILRegister::Temporary, temporary, SShaderWriteMask::X};
    }
    static SShaderSourceRegisterToken From(uint32_t temporary)
    {
        return {ILRegister::Temporary, temporary, SShaderSwizzle::XXXX};
    }

    void IfThereIsRoomFor(uint32_t bytes)
    {
        emit_.Op(AddUInt).Dst(To(end_)).Src(From(place_)).Src(ILImmediate(bytes));
        emit_.Op(Comparing(IfCompareUInt, ILComparison::LessEqual)).Src(From(end_)).Src(limit_);
    }
    // At the place of the record. The body gives the store its value.
    template <class AddValue>
    void Store(const CShaderInstruction& print, uint32_t bytes, AddValue addValue)
    {
        CILStep store = emit_.Op(StoreRaw);
        store.DstOf(print, 1).Src(From(place_));
        if (CShaderInstruction* il = store.Get())
            il->GetDestinationRegister(0).writeMask =
                bytes == kDwordBytes ? SShaderWriteMask::X : SShaderWriteMask::XY;
        addValue(store);
    }
    void Store(const CShaderInstruction& print, uint32_t value)
    {
        Store(print, kDwordBytes, [value](CILStep& store) { store.Src(ILImmediate(value)); });
    }
    void Advance(uint32_t bytes)
    {
        emit_.Op(AddUInt).Dst(To(place_)).Src(From(place_)).Src(ILImmediate(bytes));
    }
    void StoreArgument(const CShaderInstruction& print, uint32_t source)
    {
        const ILPrinted type = TypeOf(print, source);
        const uint32_t bytes = BytesOf(type);
        const ILPrinted told = type == ILPrinted::Pointer ? ILPrinted::Pair6 : type;
        Advance(kDwordBytes);
        Store(print, static_cast<uint32_t>(told));
        Advance(kDwordBytes);
        if (type == ILPrinted::Text) {
            Store(print, NumberOf(print, source));
        } else if (type == ILPrinted::Pointer) { // which only moves read
            emit_.Op(Move).Dst({ILRegister::Temporary, end_, SShaderWriteMask::XY}).SrcOf(print, source);
            Store(print, bytes, [this](CILStep& store) { store.Src({ILRegister::Temporary, end_}); });
        } else {
            Store(print, bytes, [&](CILStep& store) { store.SrcOf(print, source); });
        }
        if (bytes != kDwordBytes)
            Advance(bytes - kDwordBytes);
    }

    CILEmitter& emit_;
    const uint32_t place_;
    const uint32_t end_;
    const SShaderSourceRegisterToken limit_;
};

ErrorCode DeclareLimit(CComputeShader& shader)
{
    constexpr uint32_t kConstants = 96;
    SComputeProperties& properties = *shader.properties;
    CShaderFiniteDecl& constants = *shader.program->constantRegisters;
    if (properties.hasPrintConstant)
        return ErrorCode::Success;
    const uint32_t limit = constants.GetCount() != 0 ? constants.GetMaxNumber() + 1 : 0;
    if (limit >= kConstants)
        return Refused();
    constants.Declare(limit);
    properties.printConstant = limit;
    properties.hasPrintConstant = true;
    return ErrorCode::Success;
}

} // namespace

ErrorCode LowerPrintf(CComputeShader& shader)
{
    if (const ErrorCode status = DeclareLimit(shader); !Ok(status))
        return status;
    SShaderILState& program = *shader.program;
    return ForEachFunction(program, [&](CShaderILFunction& function) {
        return RewriteFunction(program, function, [&](CShaderInstructionList& old, CILEmitter& emit) {
            PrintLowering prints(program, shader.properties->printConstant, emit);
            for (uint32_t i = 0; emit && i < old.GetInstructionCount(); ++i) {
                const CShaderInstruction& il = *old.GetInstruction(i);
                if (il.GetHeader().opcode == Printf)
                    prints.Lower(il, ILInstructionFields::NumSources(il));
                else
                    emit.Move(old, i);
            }
        });
    });
}

} // namespace OXA
