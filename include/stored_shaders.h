// Shaders of OpenGL as bytes that the driver keeps, to have them again without their source.
//
//     WriteToStreamShaderOpenGL(shader, SHADER_TYPE::Vertex, sink);
//     ... and another day
//     void* again = nullptr;
//     CreateFromStreamVertexShaderOpenGL(bytes, size, compiler, again);
//
// A shader that comes back compiles to the same kernel. Few have what no stream holds: constants of their own
// that they index, phases, an early depth test, barriers that also ask all items something, reads that return
// the mapping status, an array of interfaces with another interface behind it, a partitioning other than
// Integer in hull shaders, accesses in order (ILScope::Ordered), operands with nonUniformIndex, instructions
// with carried17. Those are not written, and the driver keeps their source.
//
// Operations that return an int answer 1 for success and 0 for failure.
#pragma once

#include "client_types.h"
#include "export.h"

#include <cstdint>

namespace Serialization {

// The driver's own object: takes the bytes, one after the other. One that only counts them tells how long a
// stream is.
class XRLdataSink
{
public:
    virtual void Reserved() = 0; // never called
    virtual void Write(const uint8_t* bytes, uint32_t count) = 0;
    virtual bool IsGood() = 0; // goes on taking bytes
};

} // namespace Serialization

namespace OXA {

OXA_EXPORT int WriteToStreamShaderOpenGL(void* shader, SHADER_TYPE stage, Serialization::XRLdataSink& sink);

// The program that comes with such a shader goes with it, when the shader is deleted.
OXA_EXPORT int CreateFromStreamVertexShaderOpenGL(const uint8_t* bytes, uint32_t size, void* compiler,
                                                  void*& shader);
OXA_EXPORT int CreateFromStreamHullShaderOpenGL(const uint8_t* bytes, uint32_t size, void* compiler,
                                                void*& shader);
OXA_EXPORT int CreateFromStreamDomainShaderOpenGL(const uint8_t* bytes, uint32_t size, void* compiler,
                                                  void*& shader);
OXA_EXPORT int CreateFromStreamGeometryShaderOpenGL(const uint8_t* bytes, uint32_t size, void* compiler,
                                                    void*& shader);
OXA_EXPORT int CreateFromStreamPixelShaderOpenGL(const uint8_t* bytes, uint32_t size, void* compiler,
                                                 void*& shader);
OXA_EXPORT int CreateFromStreamComputeShaderOpenGL(const uint8_t* bytes, uint32_t size, void* compiler,
                                                   void*& shader);

// The offsets of functions, as output records have them.
OXA_EXPORT int WriteToStreamVFuncOffsetsOpenGL(const void* offsets, Serialization::XRLdataSink& sink);
OXA_EXPORT int CalculateStreamSizeVFuncOffsetsOpenGL(const void* offsets, Serialization::XRLdataSink& sink);
// Also tells how many bytes it took. None are written for a shader without functions to choose from: that
// gives null.
OXA_EXPORT int ReadFromStreamVFuncOffsetsOpenGL(void*& offsets, uint32_t& consumed, const uint8_t* bytes,
                                                uint32_t size);
OXA_EXPORT int DeleteVFuncOffsetsOpenGL(void*& offsets);

} // namespace OXA
