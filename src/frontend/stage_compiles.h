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

template <class Record>
struct VertexStage : StageRecord<Record, SCompilerOutputVertexShader_FamA>
{
    using Shader = CVertexShader;

    static ErrorCode Compile(Shader& shader, OPTIMIZER_LEVEL level, Record*& record)
    {
        return shader.Compile(level, SVertexCompileState{}, record);
    }
    static void Delete(Record*& record) { DeleteVertexOutput(record); }
};

template <class Record>
struct GeometryStage : StageRecord<Record, SCompilerOutputGeometryShader_FamA>
{
    using Shader = CGeometryShader;

    static ErrorCode Compile(Shader& shader, OPTIMIZER_LEVEL level, Record*& record)
    {
        return shader.Compile(level, SVertexCompileState{}, record);
    }
    static void Delete(Record*& record) { DeleteGeometryOutput(record); }
};

template <class Record>
struct DomainStage : StageRecord<Record, SCompilerOutputDomainShader_FamA>
{
    using Shader = CDomainShader;

    static ErrorCode Compile(Shader& shader, OPTIMIZER_LEVEL level, Record*& record)
    {
        return shader.Compile(level, SVertexCompileState{}, record);
    }
    static void Delete(Record*& record) { DeleteDomainOutput(record); }
};

template <class Record>
struct HullStage : StageRecord<Record, SCompilerOutputHullShader_FamA>
{
    using Shader = CHullShader;

    static ErrorCode Compile(Shader& shader, OPTIMIZER_LEVEL level, Record*& record)
    {
        return shader.Compile(level, SHullCompileState{}, record);
    }
    static void Delete(Record*& record) { DeleteHullOutput(record); }
};

template <class Record>
struct PixelStage : StageRecord<Record, SCompilerOutputPixelShader_FamA>
{
    static void Delete(Record*& record) { DeletePixelOutput(record); }
};

} // namespace OXA
