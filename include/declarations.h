// What a shader declares of its registers. A shader object holds one declaration for each kind of
// register: inputs, outputs, resources, samplers and so on. Drivers read them to learn what the
// shader uses and how.
//
// Every operation takes register numbers as they come: declaring or describing a register beyond
// the declaration's maximum does nothing, and asking for one gives zero.
//
// Drivers create and delete declarations through the static operations of their class. The order of
// the virtual operations is part of the binary interface; the fields are not, so nothing is inline.
#pragma once

#include "declaration_codes.h"
#include "error_code.h"
#include "export.h"
#include "il_tokens.h"

#include <cstddef>
#include <cstdint>

namespace OXA {

template <class Record>
class CElementListArray;

// A contiguous range of registers: everything between the lowest and the highest declared
// number counts as declared.
class OXA_EXPORT CShaderDecl
{
public:
    // Creates an empty declaration; without memory `declaration` is null.
    static ErrorCode Create(CShaderDecl*& declaration);
    // Destroys the declaration and clears the pointer. Null is fine.
    static void Delete(CShaderDecl*& declaration);

    CShaderDecl(const CShaderDecl& other);
    CShaderDecl& operator=(const CShaderDecl& other);

    virtual void Declare(uint32_t number);
    virtual bool IsDeclared(uint32_t number) const;
    virtual void UnDeclare(uint32_t number);
    virtual uint32_t GetCount() const;
    // Drops what was reserved for registers that were never declared. Declarations do this once,
    // when the shader is complete.
    virtual void Compress();
    virtual ~CShaderDecl();

    uint32_t GetMaxNumber() const;
    uint32_t GetMinNumber() const;
    // The first number behind both `start` and everything declared.
    uint32_t GetNextUndeclared(uint32_t start) const;

    static void* operator new(size_t bytes) noexcept;
    static void operator delete(void* block) noexcept;

protected:
    CShaderDecl();
    virtual ErrorCode Initialize();

    // Ends every factory: initialises the new object, or deletes it and clears the pointer.
    template <class Declaration>
    static ErrorCode Finish(Declaration*& created);

    uint32_t highest_ = 0;
    uint32_t lowest_ = 0xffffffff;
};

// Registers that are declared one by one.
class OXA_EXPORT CShaderFiniteDecl : public CShaderDecl
{
public:
    static constexpr uint32_t kUndeclared = 0xffffffff;
    // Declarations that grow with the program stop here.
    static constexpr uint32_t kMostRegisters = 1u << 20;

    static ErrorCode Create(uint32_t maxRegisters, CShaderFiniteDecl*& declaration);
    static void Delete(CShaderFiniteDecl*& declaration);

    CShaderFiniteDecl(const CShaderFiniteDecl&) = delete;
    CShaderFiniteDecl& operator=(const CShaderFiniteDecl&) = delete;

    void Declare(uint32_t number) override;
    bool IsDeclared(uint32_t number) const override;
    void UnDeclare(uint32_t number) override;
    uint32_t GetCount() const override;
    void Compress() override;
    ~CShaderFiniteDecl() override;

    // How many registers the declaration has room for.
    uint32_t GetMaxRegisters() const;

    // One entry a register: kUndeclared, or how many registers were declared before this one
    // (after Compress: how many declared registers have a lower number). Null after the
    // Compress of an empty declaration.
    const uint32_t* GetDeclaredIndexList() const;
    void GetDeclaredIndexList(const uint32_t*& indices, uint32_t& maxRegisters) const;

    // The declared registers in ascending order. Null until Compress.
    const uint32_t* GetListOfDeclared() const;
    void GetListOfDeclared(const uint32_t*& numbers, uint32_t& count) const;

    using CShaderDecl::GetNextUndeclared;
    // Finds the first undeclared register from `start` on; false when there is none.
    bool GetNextUndeclared(uint32_t start, uint32_t& number);

protected:
    CShaderFiniteDecl(bool growable, uint32_t maxRegisters);
    ErrorCode Initialize() override;
    // Makes room for register `number` in a growable declaration.
    virtual bool Resize(uint32_t number);

private:
    friend class CDeclarationStream;

    bool growable_;
    uint32_t maxRegisters_;
    uint32_t count_ = 0;
    uint32_t* indices_ = nullptr;
    uint32_t* declared_ = nullptr;
    uint32_t listedCount_ = 0; // entries of declared_
};

// Registers that a binding model with register spaces maps to resources: each may carry the bounds
// of its range and its space.
class OXA_EXPORT CShaderResourceBaseDecl : public CShaderFiniteDecl
{
public:
    virtual void SetBounds(uint32_t number, uint32_t lower, uint32_t upper) = 0;
    virtual void SetSpace(uint32_t number, uint32_t space) = 0;
    virtual uint32_t GetLBound(uint32_t number) const = 0;
    virtual uint32_t GetUBound(uint32_t number) const = 0;
    virtual uint32_t GetSpace(uint32_t number) const = 0;

protected:
    CShaderResourceBaseDecl(bool growable, uint32_t maxRegisters);
};

// What the classes below share: a record for each register. Describing a register does not declare
// it, and the record of an undeclared register may be read.
template <class Record, class Base = CShaderFiniteDecl>
class OXA_EXPORT CShaderRecordDecl : public Base
{
public:
    void Compress() override;
    ~CShaderRecordDecl() override;

protected:
    CShaderRecordDecl(bool growable, uint32_t maxRegisters) : Base(growable, maxRegisters) {}
    ErrorCode Initialize() override;

    // No record is kept once Compress found nothing declared.
    bool HasElements() const { return elements_ != nullptr; }
    uint32_t ElementCount() const;
    // All zero for a register without a record.
    const Record& Element(uint32_t number) const;
    // Null for a register that can't have one.
    Record* ElementToWrite(uint32_t number);
    // Room for the records of all registers below `count`.
    bool ResizeElements(uint32_t count);

private:
    friend class CDeclarationStream;

    CElementListArray<Record>* elements_ = nullptr;
};

// The same for records with bounds and a register space.
template <class Record>
class OXA_EXPORT CShaderBoundDecl : public CShaderRecordDecl<Record, CShaderResourceBaseDecl>
{
public:
    void SetBounds(uint32_t number, uint32_t lower, uint32_t upper) override;
    void SetSpace(uint32_t number, uint32_t space) override;
    uint32_t GetLBound(uint32_t number) const override;
    uint32_t GetUBound(uint32_t number) const override;
    uint32_t GetSpace(uint32_t number) const override;

protected:
    using CShaderRecordDecl<Record, CShaderResourceBaseDecl>::CShaderRecordDecl;
};

// One input register.
struct SShaderInputDeclType
{
    SHADER_MASK mask : 4;
    SHADER_INTERPOLATION_MODE interpolationMode : 4;
    bool indexed : 1; // part of a range that the shader indexes at run time
    uint32_t reserved : 23;
    SHADER_MASK primitiveIDChannels;
    uint8_t usage[4]; // SHADER_USAGE of each channel
    uint8_t usageIndex[4];
    uint8_t read[4]; // 1 for each channel that the program reads
    uint8_t readAtReducedPrecision[4];
};
static_assert(sizeof(SShaderInputDeclType) == 24);
static_assert(offsetof(SShaderInputDeclType, usage) == 8);

class OXA_EXPORT CShaderInputDecl : public CShaderRecordDecl<SShaderInputDeclType>
{
public:
    static constexpr uint32_t kNoRegister = 0xffffffff;

    static ErrorCode Create(uint32_t maxRegisters, CShaderInputDecl*& declaration);
    static void Delete(CShaderInputDecl*& declaration);

    ~CShaderInputDecl() override;

    // Adds channels to the register's mask; an empty mask clears it.
    void SetMask(uint32_t number, SHADER_MASK mask);
    SHADER_MASK GetMask(uint32_t number) const;
    void SetInterpolationMode(uint32_t number, SHADER_INTERPOLATION_MODE mode);
    SHADER_INTERPOLATION_MODE GetInterpolationMode(uint32_t number) const;
    void SetUsage(uint32_t number, SHADER_CHANNEL channel, SHADER_USAGE usage);
    SHADER_USAGE GetUsage(uint32_t number, SHADER_CHANNEL channel) const;
    void SetUsageIndex(uint32_t number, SHADER_CHANNEL channel, uint32_t index);
    uint32_t GetUsageIndex(uint32_t number, SHADER_CHANNEL channel) const;
    void SetIndexed(uint32_t number, bool indexed);
    bool IsIndexed(uint32_t number) const;
    bool HasIndexing() const;

    // Notes that the program reads the channels which the swizzle selects.
    void AddUse(uint32_t number, SShaderSwizzle swizzle, bool atReducedPrecision);

    // The whole record: a copy, or a reference that lasts until the declaration changes.
    SShaderInputDeclType GetInputDeclElement(uint32_t number) const;
    const SShaderInputDeclType& GetShaderInputDecl(uint32_t number) const;
    uint32_t GetInputDeclSize() const;
    bool IsValid() const; // until Compress finds nothing declared

    bool HasFogFactor() const;
    // The register that carries the instance or vertex ID, or kNoRegister.
    uint32_t GetInstanceIDRegisterNum() const;
    uint32_t GetVertexIDRegisterNum() const;

    // The range of registers that the program indexes at run time, as the front end found it.
    void SetMaxIndexedInputRegisterNum(uint32_t number);
    uint32_t GetMaxIndexedInputRegisterNum() const;
    void SetMinIndexedInputRegisterNum(uint32_t number);
    uint32_t GetMinIndexedInputRegisterNum() const;
    void SetNumIndexedInputRegisters(uint32_t count);
    uint32_t GetNumIndexedInputRegisters() const;

protected:
    explicit CShaderInputDecl(uint32_t maxRegisters);

private:
    bool hasIndexing_ = false;
    bool hasFogFactor_ = false;
    uint32_t instanceIDRegister_ = kNoRegister;
    uint32_t vertexIDRegister_ = kNoRegister;
    uint32_t maxIndexedRegister_ = 0;
    uint32_t minIndexedRegister_ = kNoRegister;
    uint32_t indexedRegisterCount_ = 0;
};

// One shader resource, unordered-access view or block of thread-group shared memory.
struct SShaderResourceDeclType
{
    SHADER_RESOURCE_TYPE resourceType : 4;
    SURFACE_FORMAT surfaceFormat : 8;
    SHADER_UAV_ACCESS_MODE accessMode : 2;
    SHADER_RESOURCE_RETURN_TYPE returnType : 3;
    bool coherent : 1;
    bool rasterizerOrdered : 1;
    bool variableSize : 1; // shared memory whose size the client gives later
    uint32_t reserved : 12;
    uint32_t stride; // bytes
    uint32_t byteOrStructCount;
    uint32_t offset;
    uint32_t alignment;
    uint32_t lowerBound;
    uint32_t upperBound;
    uint32_t space;
};
static_assert(sizeof(SShaderResourceDeclType) == 32);
static_assert(offsetof(SShaderResourceDeclType, lowerBound) == 20);

// Shader resources, unordered-access views or thread-group shared memory: the shader object has one
// declaration for each.
class OXA_EXPORT CShaderResourceDecl : public CShaderBoundDecl<SShaderResourceDeclType>
{
public:
    static ErrorCode Create(uint32_t maxRegisters, CShaderResourceDecl*& declaration);
    static void Delete(CShaderResourceDecl*& declaration);

    ~CShaderResourceDecl() override;

    void SetResourceType(uint32_t number, SHADER_RESOURCE_TYPE type);
    SHADER_RESOURCE_TYPE GetResourceType(uint32_t number) const;
    void SetSurfaceFormat(uint32_t number, SURFACE_FORMAT format);
    SURFACE_FORMAT GetSurfaceFormat(uint32_t number) const;
    void SetUAVAccessMode(uint32_t number, SHADER_UAV_ACCESS_MODE mode);
    void SetReturnType(uint32_t number, SHADER_RESOURCE_RETURN_TYPE type);
    // Float for a register without a record.
    SHADER_RESOURCE_RETURN_TYPE GetReturnType(uint32_t number) const;
    void SetAccessCoherency(uint32_t number, bool coherent);
    bool GetAccessCoherency(uint32_t number) const;
    void SetRasterizerOrdered(uint32_t number, bool ordered);
    bool GetRasterizerOrdered(uint32_t number) const;

    // Shared memory has a fixed size, set by the count, or a variable one.
    void SetByteOrStructCount(uint32_t number, uint32_t count);
    uint32_t GetByteOrStructCount(uint32_t number) const;
    void SetTGSMVariable(uint32_t number);
    bool IsTGSMVariable(uint32_t number) const;
    bool IsTGSMFixed(uint32_t number) const;

    void SetStride(uint32_t number, uint32_t bytes);
    uint32_t GetResourceStride(uint32_t number) const;
    void SetOffset(uint32_t number, uint32_t offset);
    uint32_t GetOffset(uint32_t number) const;
    void SetAlignment(uint32_t number, uint32_t alignment);
    uint32_t GetAlignment(uint32_t number) const;

    SShaderResourceDeclType GetResourceDeclElement(uint32_t number) const;
    uint32_t GetResourceDeclSize() const;
    bool IsValid() const; // until Compress finds nothing declared

protected:
    explicit CShaderResourceDecl(uint32_t maxRegisters);
};

struct SShaderSamplerDeclType
{
    SHADER_SAMPLER_TYPE type : 4;
    uint32_t reserved : 28;
    uint32_t lowerBound;
    uint32_t upperBound;
    uint32_t space;
};
static_assert(sizeof(SShaderSamplerDeclType) == 16);

class OXA_EXPORT CShaderSamplerDecl : public CShaderBoundDecl<SShaderSamplerDeclType>
{
public:
    static ErrorCode Create(uint32_t maxRegisters, CShaderSamplerDecl*& declaration);
    static void Delete(CShaderSamplerDecl*& declaration);

    // Keeps all records.
    void Compress() override;
    ~CShaderSamplerDecl() override;

    void SetSamplerType(uint32_t number, SHADER_SAMPLER_TYPE type);
    SHADER_SAMPLER_TYPE GetSamplerType(uint32_t number) const;

protected:
    explicit CShaderSamplerDecl(uint32_t maxRegisters);
};

struct SShaderConstantBufferDeclType
{
    uint32_t lowerBound;
    uint32_t upperBound;
    uint32_t space;
    uint32_t size;
};
static_assert(sizeof(SShaderConstantBufferDeclType) == 16);

class OXA_EXPORT CShaderConstantBufferDecl : public CShaderBoundDecl<SShaderConstantBufferDeclType>
{
public:
    static ErrorCode Create(uint32_t maxRegisters, CShaderConstantBufferDecl*& declaration);
    static void Delete(CShaderConstantBufferDecl*& declaration);

    ~CShaderConstantBufferDecl() override;

    void SetSize(uint32_t number, uint32_t size);
    uint32_t GetSize(uint32_t number) const;

    SShaderConstantBufferDeclType GetResourceDeclElement(uint32_t number) const;
    uint32_t GetResourceDeclSize() const;
    bool IsValid() const; // until Compress finds nothing declared

protected:
    explicit CShaderConstantBufferDecl(uint32_t maxRegisters);
};

} // namespace OXA
