// Arrays of temporaries cost memory accesses or many registers in a row. One whose elements the program
// always names by constants needs neither: each element in use becomes an ordinary temporary.
#include "il/declarations_indexed_temp.h"
#include "ilrewrite/functions.h"
#include "ilrewrite/registers.h"
#include "ilrewrite/rewrites.h"
#include "support/bit_set.h"
#include "support/hash_map.h"

namespace OXA {
namespace {

constexpr uint32_t kMostElements = 4096;

class ArrayScalarizer
{
public:
    explicit ArrayScalarizer(SShaderILState& program) : program_(program) {}

    ErrorCode Run()
    {
        ErrorCode status = ForEachFunction(program_, [this](CShaderILFunction& function) {
            return ForEachInstruction(function, [this](CShaderInstruction& il) { return Inspect(il); });
        });
        if (Ok(status))
            status = ForEachFunction(program_, [this](CShaderILFunction& function) {
                return ForEachInstruction(function, [this](CShaderInstruction& il) { return Replace(il); });
            });
        if (Ok(status))
            RemoveArrays();
        return status;
    }

private:
    // Finds the arrays that must stay: the whole program has to agree on them.
    ErrorCode Inspect(CShaderInstruction& il)
    {
        ErrorCode status = ErrorCode::Success;
        if (const uint32_t* array = FindArrayAccessedAsMemory(il)) {
            program_.indexedTemporaries->SetExcluded(*array);
            status = staying_.Set(*array);
        }
        ForEachRegister(il, [&](const auto& token, int32_t) {
            if (token.kind != ILRegister::Temporary)
                return;
            if (IsChosenAtRunTime(token))
                Merge(status, staying_.Set(token.number));
        });
        return status;
    }

    ErrorCode Replace(CShaderInstruction& il)
    {
        ErrorCode status = ErrorCode::Success;
        ForEachRegister(il, [&](auto& token, int32_t& offset) {
            if (token.kind != ILRegister::Temporary || !token.hasIndirectOffset ||
                staying_.Test(token.number))
                return;
            if (static_cast<uint32_t>(offset) >= kMostElements)
                return Merge(status, Refused());
            const uint64_t element = uint64_t{token.number} * kMostElements + static_cast<uint32_t>(offset);
            const uint32_t* temporary = temporaries_.Find(element);
            if (!temporary) {
                Merge(status, temporaries_.Insert(element, DeclareNewTemporary(program_)));
                temporary = temporaries_.Find(element);
            }
            if (!temporary)
                return;
            token.number = *temporary;
            token.hasIndirectOffset = false;
            offset = 0;
        });
        return status;
    }

    void RemoveArrays()
    {
        CShaderIndexedTempDecl& arrays = *program_.indexedTemporaries;
        for (uint32_t array = 0; array <= arrays.GetMaxNumber(); ++array) {
            if (!arrays.IsDeclared(array) || staying_.Test(array))
                continue;
            arrays.SetArraySize(array, 0);
            arrays.UnDeclare(array);
        }
    }

    SShaderILState& program_;
    CDynamicBitSet staying_;
    HashMap<uint64_t, uint32_t> temporaries_; // by array and element
};

} // namespace

ErrorCode ScalarizeConstantIndexedTemps(SShaderILState& program) { return ArrayScalarizer(program).Run(); }

} // namespace OXA
