// Random pixel shaders of OpenGL that find their resources in any slots, by number or by an index.
#include "frontend/pixel_client.h"
#include "shared/random_programs.h"

#include <random>
#include <sstream>

namespace OXA::TestTools {
namespace {

constexpr uint32_t kRows = 8, kFirstTexture = 32; // in the binding table

// The constructor draws the slots, writes a program of five reads and keeps for each read a
// function that yields the value it should deliver. FaultAt compiles the program, runs its kernels
// and compares the colours with the same reads folded on the CPU.
class Bindings
{
public:
    Bindings(uint32_t seed, RenderCoreFamily family) : random_(seed), client_(family)
    {
        // Threads of the first generation name sixteen of them.
        const uint32_t mostSamplers = family == RenderCoreFamily::FamA || Below(2) ? 16 : 32;
        // The two slots of a pair may be equal. Buffers stay below 14; PlainLayout gives 14 and 15
        // to immediate constants and interface calls. FamA skips the draw of Below(2) above, so
        // from here on one seed gives it other draws than the later families.
        const uint32_t textures[] = {Below(32), Below(32)},
                       samplers[] = {Below(mostSamplers), Below(mostSamplers)},
                       buffers[] = {Below(14), Below(14)}, views[] = {Below(8), Below(8)};
        const Mask all = Mask::XYZW;
        client_.program->DeclareOutput(0, SHADER_USAGE::Color, 0, all);
        for (const uint32_t i : {0, 1, 2})
            client_.program->DeclareTemporaryRegister(i);
        for (const uint32_t i : {0, 1, 2})
            client_.program->DeclareConstantRegister(i);
        for (const uint32_t texture : textures) {
            client_.program->DeclareResource(texture, SHADER_RESOURCE_TYPE::Texture2D,
                                             SHADER_RESOURCE_RETURN_TYPE::Float);
            client_.units.textures[kFirstTexture + texture] = {};
        }
        for (const uint32_t sampler : samplers)
            client_.program->DeclareSampler(sampler, {});
        for (const uint32_t buffer : buffers) {
            client_.program->DeclareConstantBuffer(buffer);
            // With two equal slots the loop visits the same buffer twice, and without the clearing
            // its nine rows would become eighteen.
            client_.buffers[buffer].clear();
            for (uint32_t row = 0; row < kRows + 1; ++row)
                client_.buffers[buffer].push_back(std::bit_cast<Vec4>(RowOf(buffer, row)));
        }
        for (const uint32_t view : views) {
            client_.program->DeclareUAVRaw(view, false);
            client_.units.surfaces[PixelClient::kFirstUAV + view] =
                Surface::Buffer({1000 + view, 2000 + view, 3000 + view, 4000 + view});
        }
        client_.units.samplerStates = 0x5A5A5A5A; // of the thread's header
        std::ostringstream text;
        text << "Move r0 = c0\nMove r2 = 0\n";
        // Filled here but called only after the compile, because the sampler number a read should
        // see depends on the record.
        std::vector<std::function<std::array<uint32_t, 4>(bool)>> reads;
        Vec4 indices = {};
        for (uint32_t i = 0; i < 5; ++i) {
            // Kinds 0 to 2 sample a texture, where 1 indexes the texture and 2 the sampler. Kinds
            // 3 and 4 read a buffer by a fixed row or by r0.z, and 5 loads from a raw view.
            const uint32_t kind = Below(6), k = Below(2), m = Below(2), row = Below(kRows);
            // An index tells two of them apart.
            const auto place = [&](char name, const uint32_t(&slots)[2], uint32_t chosen, uint32_t component,
                                   bool isIndexed) {
                std::ostringstream operand;
                operand << name << (isIndexed ? 0 : slots[chosen]);
                // An indexed operand ignores the chosen slot, as the constant in r0 has settled it
                // for the whole program. With slots 20 and 5 and the first one chosen, r0.x holds
                // 15 and the text is t0[r0.x+5], which is slot 20.
                if (isIndexed)
                    operand << "[r0."
                            << "xyzw"[component] << "+" << std::min(slots[0], slots[1]) << "]";
                return operand.str();
            };
            if (kind < 3) {
                const bool choosesTexture = kind == 1, choosesSampler = kind == 2;
                const uint32_t texture = choosesTexture ? textures[chosenTexture_] : textures[k],
                               sampler = choosesSampler ? samplers[chosenSampler_] : samplers[m];
                text << "SampleLevel.2D r1 = c1, " << place('t', textures, k, 0, choosesTexture) << ", "
                     << place('s', samplers, m, 1, choosesSampler) << ", 0\n";
                // Shifting by isApart doubles the sampler's number when the record has indexed
                // high samplers, so 5 becomes 10.
                reads.push_back([=](bool isApart) {
                    SampleRequest request{SampleOperation::Sample, SampleLevel::Given,
                                          kFirstTexture + texture, sampler << isApart};
                    request.Set(SampleParameter::U, 0.25f).Set(SampleParameter::V, 0.5f);
                    return std::array{request.Component(0), request.Component(1), request.Component(2),
                                      request.Component(3)};
                });
            } else if (kind < 5) {
                text << "Move r1 = cb" << buffers[k]
                     << (kind == 3 ? "[" + std::to_string(row) + "]" : "[r0.z]") << "\n";
                // The function keeps this for chosenRow_, so it may not outlive the object.
                reads.push_back([=, this, buffer = buffers[k]](bool) {
                    return RowOf(buffer, kind == 3 ? row : chosenRow_);
                });
            } else {
                text << "LoadRaw r1 = 0, u" << views[k] << "\n";
                reads.push_back([view = views[k]](bool) {
                    return std::array{1000 + view, 2000 + view, 3000 + view, 4000 + view};
                });
            }
            // Doubling before the exclusive or makes the order of the reads count: values 2 then 1
            // give 5, but 1 then 2 give 0.
            text << "AddInt r2 = r2, r2\nExclusiveOr r2 = r2, r1\n";
        }
        text << "Move o0 = r2\n";
        text_ = text.str();
        client_.Write(text_);
        // The index is an integer whose bits travel in a float constant. Subtracting the lower
        // slot leaves 0 or the distance between the two, so it can't wrap.
        indices[0] = std::bit_cast<float>(textures[chosenTexture_] - std::min(textures[0], textures[1]));
        indices[1] = std::bit_cast<float>(samplers[chosenSampler_] - std::min(samplers[0], samplers[1]));
        indices[2] = std::bit_cast<float>(chosenRow_);
        // c1 must hold the same 0.25 and 0.5 that the expected sample requests set.
        client_.constants = {{0, indices}, {1, Vec4{0.25f, 0.5f, 0, 0}}, {2, {}}};
        reads_ = reads;
    }

    std::string FaultAt(OPTIMIZER_LEVEL level)
    {
        std::ostringstream fault;
        if (!client_.Compile(nullptr, level))
            return "doesn't compile\n" + text_;
        const auto& record = client_.output->core->common;
        std::array<uint32_t, 4> expected{};
        // This repeats the program's AddInt and ExclusiveOr. The product binds tighter than ^, and
        // unsigned arithmetic drops the bits beyond 32.
        for (const auto& read : reads_) {
            const std::array<uint32_t, 4> values = read(record.hasIndexedHighSamplers);
            for (uint32_t c = 0; c < 4; ++c)
                expected[c] = 2 * expected[c] ^ values[c];
        }
        for (uint32_t kernel = 0; kernel < 3; ++kernel) {
            if (!client_.HasKernel(kernel))
                continue;
            for (const PixelWrite& write : client_.Run(kernel))
                if (write.color != expected && fault.view().size() < 300)
                    fault << "kernel " << kernel << ": " << write.color[0] << " instead of " << expected[0]
                          << "\n";
        }
        return fault.view().empty() ? "" : fault.str() + text_;
    }

private:
    using Mask = SHADER_MASK;

    // The count must not be zero, as it divides.
    uint32_t Below(uint32_t count) { return static_cast<uint32_t>(random_() >> 3) % count; }
    static std::array<uint32_t, 4> RowOf(uint32_t buffer, uint32_t row)
    {
        // Buffer 3, row 2 starts at 0x3F830200. With slots below 14 and rows up to 8 the patterns
        // stay distinct and are floats between 1 and 2, so a wrong buffer, row or component shows.
        const uint32_t first = 0x3F800000 + 0x10000 * buffer + 0x100 * row;
        return {first, first + 1, first + 2, first + 3};
    }

    std::mt19937 random_;
    PixelClient client_;
    // These must stay behind random_, which has to be seeded before they draw. They are set before
    // the constructor's body runs, which already uses them.
    const uint32_t chosenTexture_ = Below(2), chosenSampler_ = Below(2), chosenRow_ = Below(kRows);
    std::string text_;
    std::vector<std::function<std::array<uint32_t, 4>(bool)>> reads_;
};

TEST(OpenGLPixel, FindsItsResourcesInAnySlots)
{
    ExpectNoFaultsOnFamilies(60, [](uint32_t seed, RenderCoreFamily family, OPTIMIZER_LEVEL level) {
        // An exception counts as a fault of its seed, with its message as the text.
        try {
            return Bindings(seed, family).FaultAt(level);
        } catch (const std::exception& error) {
            return std::string(error.what());
        }
    });
}

} // namespace
} // namespace OXA::TestTools
