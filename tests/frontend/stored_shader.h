// Shaders of OpenGL that their driver stores as bytes, and has again.
#pragma once

#include "opengl.h"
#include "stored_shaders.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <vector>

namespace OXA::TestTools {

// Keeps what is written in memory. `Write` appends even beyond the room; only `IsGood` tells that
// the limit is passed, so a small room plays a stream that fails.
class StreamSink : public Serialization::XRLdataSink
{
public:
    explicit StreamSink(size_t room = SIZE_MAX) : room_(room) {}

    std::vector<uint8_t> bytes;

private:
    // A call of this slot fails the test.
    void Reserved() override { ADD_FAILURE(); }
    void Write(const uint8_t* written, uint32_t count) override
    {
        bytes.insert(bytes.end(), written, written + count);
    }
    bool IsGood() override { return bytes.size() <= room_; }

    const size_t room_;
};

// Pairs the reader of a stage with the function that frees its shaders, so that `StoreAndRead`
// needs no code for single stages.
struct StoredStage
{
    SHADER_TYPE stage;
    int (*read)(const uint8_t* bytes, uint32_t size, void* compiler, void*& shader);
    void (*free)(void*& shader);
};
constexpr StoredStage kStoredStages[] = {
    {SHADER_TYPE::Vertex, CreateFromStreamVertexShaderOpenGL, DeleteVertexShaderOpenGL},
    {SHADER_TYPE::Hull, CreateFromStreamHullShaderOpenGL, DeleteHullShaderOpenGL},
    {SHADER_TYPE::Domain, CreateFromStreamDomainShaderOpenGL, DeleteDomainShaderOpenGL},
    {SHADER_TYPE::Geometry, CreateFromStreamGeometryShaderOpenGL, DeleteGeometryShaderOpenGL},
    {SHADER_TYPE::Pixel, CreateFromStreamPixelShaderOpenGL, DeletePixelShaderOpenGL},
    {SHADER_TYPE::Compute, CreateFromStreamComputeShaderOpenGL, DeleteComputeShaderOpenGL},
};

// The client goes on with the shader that comes back, unless no stream can hold it.
template <class Client>
void StoreAndRead(Client& client)
{
    const SHADER_TYPE type = client.program->GetType();
    // The result of the search is used unchecked, so the type must be in the table.
    const StoredStage& stage = *std::ranges::find(kStoredStages, type, &StoredStage::stage);
    StreamSink sink;
    // If writing fails, the client keeps its first shader, which has not been freed yet.
    if (!WriteToStreamShaderOpenGL(client.shader, type, sink))
        return;
    // The old shader goes before the new one is read into the same pointer. From here on only the
    // bytes in the sink carry the program over.
    stage.free(client.shader);
    ASSERT_TRUE(stage.read(sink.bytes.data(), static_cast<uint32_t>(sink.bytes.size()), client.compiler,
                           client.shader));
}

} // namespace OXA::TestTools
