// The compile of each stage, in a common form for the tables of functions.
#pragma once

#include "driver/domain_output.h"
#include "driver/geometry_output.h"
#include "driver/hull_output.h"
#include "driver/pixel_output.h"
#include "driver/vertex_output.h"
#include "shader/domain_shader.h"
#include "shader/geometry_shader.h"
#include "shader/hull_compile_state.h"
#include "shader/hull_shader.h"
#include "shader/pixel_shader.h"
#include "shader/vertex_compile_state.h"
#include "shader/vertex_shader.h"

namespace OXA {

// Drivers hold a record by what all stages have in common. `First` is the record that those of later
// generations extend.
template <class Record, class First>
struct StageRecord
{
    using Output = Record;

    static Output* Of(SCompilerOutputCommon* common)
    {
        return static_cast<Output*>(reinterpret_cast<First*>(common));
    }
};

template <class Record, class First, class ShaderClass, class CompileState = SVertexCompileState>
struct CompiledStage : StageRecord<Record, First>
{
    using Shader = ShaderClass;

    static ErrorCode Compile(Shader& shader, OPTIMIZER_LEVEL level, Record*& record)
    {
        return shader.Compile(level, CompileState{}, record);
    }
};

template <class Record>
struct VertexStage : CompiledStage<Record, SCompilerOutputVertexShader_FamA, CVertexShader>
{
    static void Delete(Record*& record) { DeleteVertexOutput(record); }
};

template <class Record>
struct GeometryStage : CompiledStage<Record, SCompilerOutputGeometryShader_FamA, CGeometryShader>
{
    static void Delete(Record*& record) { DeleteGeometryOutput(record); }
};

template <class Record>
struct DomainStage : CompiledStage<Record, SCompilerOutputDomainShader_FamA, CDomainShader>
{
    static void Delete(Record*& record) { DeleteDomainOutput(record); }
};

template <class Record>
struct HullStage : CompiledStage<Record, SCompilerOutputHullShader_FamA, CHullShader, SHullCompileState>
{
    static void Delete(Record*& record) { DeleteHullOutput(record); }
};

template <class Record>
struct PixelStage : StageRecord<Record, SCompilerOutputPixelShader_FamA>
{
    static void Delete(Record*& record) { DeletePixelOutput(record); }
};

} // namespace OXA
