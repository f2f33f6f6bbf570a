// What a stage of OpenGL leaves is what the next one reads. The vertices of a real kernel go to that of the
// next stage as they are: their registers have gaps, some leave without a reader, and distances to planes
// make the header longer.
#include "frontend/geometry_client.h"
#include "frontend/tessellation_clients.h"
#include "frontend/vertex_client.h"
#include "frontend/vertex_header.h"
#include "shared/draws.h"
#include "shared/failures.h"
#include "shared/random_programs.h"

#include <sstream>

namespace OXA::TestTools {
namespace {

using Usage = SHADER_USAGE;

// More vertices than these are asked for with up to 32 points, so indices wrap around at 8.
constexpr uint32_t kDifferent = 8; // vertices
constexpr auto kAll = SHADER_MASK::XYZW;

// Of one vertex: different in each register and channel.
Vec4 ValueOf(uint32_t reg, const Vec4& from)
{
    // Values of Source stay below 100, so a sum names both register and vertex: register 2 of
    // vertex 3 has 231, 232, 231, 232. Such whole numbers are exact as floats, which is why rows
    // can be compared for equality.
    const auto added = static_cast<float>(100 * reg);
    return {from[0] + added, from[1] + added, from[2] + added, from[3] + added};
}

// A register that the next stage reads: its number there, and what the stage before wrote.
struct Link
{
    uint32_t reg, source;
    Usage usage;
};

// One seed gives one layout: outputs_ is what the first stage writes, links_ the part of it that
// the next stage reads. ExpectLinks runs the first stage, keeps its registers in vertices_ and
// feeds them to kernels of the next stages, which copy each link to an output of their own for
// comparison with ValueOf.
class Stages : Draws
{
public:
    explicit Stages(uint32_t seed) : Draws(seed)
    {
        constexpr Usage kUsages[] = {Usage::TextureCoordinate, Usage::Color, Usage::None, Usage::ClipDistance,
                                     Usage::CullDistance};
        // The output at this place in the list becomes the position; a shorter list has none. With
        // 3 usages, distances don't occur.
        const uint32_t position = Below(5), usages = Chance() ? 3 : 5;
        uint32_t reg = Below(3) / 2, distances = 0;
        // Registers start at 0 or 1 and go up by 1 or 2. Even 16 outputs end at register 31 at
        // most, so the shift of the 32 bits of readOutputs_ below stays in range.
        for (uint32_t count = 1 + Below(Chance(4) ? 16 : 6); count > 0; --count, reg += 1 + Below(4) / 3) {
            Usage usage = outputs_.size() == position ? Usage::Position : kUsages[Below(usages)];
            const bool isDistance = usage == Usage::ClipDistance || usage == Usage::CullDistance;
            // Each register has four channels, so a third one with distances would be too many and
            // loses its usage.
            if (isDistance && ++distances > 2) // there are eight of them
                usage = Usage::None;
            outputs_.push_back({reg, 15, usage});
        }
        // One bit for each register. A drawn mask has bits for registers 0 to 19 only, so higher
        // ones count as unread.
        readOutputs_ = Chance() ? SCompilerInputStateOpenGL::kAllOutputsRead : Below(1 << 20);
        // The next stage may count from elsewhere, as long as the order is the same.
        uint32_t next = 0;
        const bool isDense = Chance(3);
        for (const VertexOutput& output : outputs_) {
            // Outputs without a reader may leave a gap here, too. If dense, read outputs o0, o2
            // and o3 become v0, v1 and v2.
            next += isDense ? 0 : Below(4) / 3;
            // Position and distances are linked whatever the mask says.
            if (output.usage == Usage::Position || output.IsDistance() || readOutputs_ >> output.reg & 1)
                links_.push_back({next++, output.reg, output.usage});
        }
        points_ = Chance(3) ? 1 + Below(32) : 1 + Below(4);
        // Numbers below links_.size() choose a link by index, the others choose one directly,
        // wrapped around. With 3 links, 1 is the second link through an index, and 4 is the same
        // link without.
        chosen_ = Below(2 * static_cast<uint32_t>(links_.size() + 1));
        writesDistances_ = Chance(3);
    }

    std::string Text() const
    {
        std::ostringstream text;
        for (const Link& link : links_)
            text << "v" << link.reg << " is o" << link.source << ", usage " << int(link.usage) << "\n";
        text << outputs_.size() << " outputs, " << points_ << " points, chosen " << chosen_
             << ", writes distances " << writesDistances_ << "\n";
        return text.str();
    }

    // The order matters: both next stages read vertices_, which the vertex kernel fills first and
    // the domain kernel replaces later.
    void ExpectLinks(RenderCoreFamily family, OPTIMIZER_LEVEL level)
    {
        // The code below takes the first and last link and divides by their number, so there must
        // be one.
        if (links_.empty())
            return;
        VertexClient vertex(family);
        vertex.program->DeclareInput(0, Usage::Position, kAll);
        WriteOutputs(vertex, "v0");
        VertexClient::InputState state = {};
        state.common.readOutputs = readOutputs_;
        std::ranges::fill(state.common.readOutputChannels, 15);
        ASSERT_TRUE(vertex.Compile(&state, level));
        // A run takes two vertices. Four runs in order make vertices_[i] the result of Source(i).
        for (uint32_t i = 0; i < kDifferent; i += 2) {
            vertex.inputs[0] = {Source(i), Source(i + 1)};
            const Vertices both = vertex.Run();
            vertices_.insert(vertices_.end(), both.registers, both.registers + 2);
        }
        {
            SCOPED_TRACE("vertices to patches");
            ExpectPatch(family, level);
        }
        {
            SCOPED_TRACE("vertices to primitives");
            ExpectPrimitives(family, level);
        }
        // The domain kernel is compiled without a mask, so it only suits layouts where everything
        // is read.
        if (readOutputs_ != SCompilerInputStateOpenGL::kAllOutputsRead) // of vertex shaders only
            return;
        SCOPED_TRACE("domain to primitives");
        MakeVerticesOfSurface(family, level);
        ExpectPrimitives(family, level);
    }

private:
    // z and w repeat x and y because a place in a domain has just two coordinates. So vertex and
    // domain kernels can start from the same values, and ExpectRow needn't know which one ran.
    static Vec4 Source(uint32_t vertex)
    {
        const auto first = static_cast<float>(10 * (vertex % kDifferent));
        return {first + 1, first + 2, first + 1, first + 2};
    }

    // Adds in the program what ValueOf adds in the test: for register 2 the line is "AddFloat o2 =
    // v0, 200.0". Both must change together.
    template <class Client>
    void WriteOutputs(Client& client, const std::string& source)
    {
        std::string text;
        for (const VertexOutput& output : outputs_) {
            client.program->DeclareOutput(output.reg, output.usage, output.reg, kAll);
            text += "AddFloat o" + std::to_string(output.reg) + " = " + source + ", " +
                    std::to_string(100 * output.reg) + ".0\n";
        }
        client.Write(text + "EndProgram");
    }

    void MakeVerticesOfSurface(RenderCoreFamily family, OPTIMIZER_LEVEL level)
    {
        DomainClient domain(family);
        domain.program->DeclareInputControlPointCount(1);
        WriteOutputs(domain, "domain0.xyxy");
        ASSERT_TRUE(domain.Compile(nullptr, level));
        vertices_.clear();
        // One run may return fewer vertices than there are places, so the next one starts at the
        // first that is still missing.
        while (vertices_.size() < kDifferent) {
            std::vector<Vec4> places;
            for (auto i = static_cast<uint32_t>(vertices_.size()); i < kDifferent; ++i)
                places.push_back({Source(i)[0], Source(i)[1]});
            for (const Rows& rows : RunDomain(*domain.output->core, family, Rows(8), places)) {
                vertices_.emplace_back();
                for (const StageRow& row : rows)
                    vertices_.back().push_back(std::bit_cast<Vec4>(row));
            }
        }
    }

    // --- The next stage moves all that it reads to its own outputs, and one that an index chooses.
    template <class Client>
    void DeclareLinks(Client& client)
    {
        // Own outputs are numbered by place in links_, without the gaps of the inputs. The one
        // after the last link is for the chosen input.
        uint32_t output = 0;
        for (const Link& link : links_) {
            client.program->DeclareInput(link.reg, link.usage, kAll);
            client.program->DeclareOutput(output++, Usage::None, 0, kAll);
        }
        client.program->DeclareOutput(output, writesDistances_ ? Usage::ClipDistance : Usage::None, 0, kAll);
        // The range goes from the first to the last register read, with the gaps between them.
        if (IsChosen())
            client.program->DeclareIndexedInput(links_[0].reg, links_.back().reg);
        client.program->DeclareTemporaryRegister(0);
    }
    // The point is text for the program: a register for hull shaders, where each point copies its
    // own input, or a plain number for geometry shaders.
    std::string Moves(const std::string& point) const
    {
        std::string text;
        for (uint32_t i = 0; i < links_.size(); ++i)
            text +=
                "Move o" + std::to_string(i) + " = v" + std::to_string(links_[i].reg) + "@[" + point + "]\n";
        // The index counts registers from the first link, not links. With v0, v2 and v3 and the
        // second one chosen, r0.x is 2 and the last move reads v0[r0.x].
        text += "Move r0.x = " + std::to_string(Chosen().reg - links_[0].reg) + "\nMove o" +
                std::to_string(links_.size()) + " = v" +
                (IsChosen() ? std::to_string(links_[0].reg) + "[r0.x]" : std::to_string(Chosen().reg)) +
                "@[" + point + "]\n";
        return text;
    }
    bool IsChosen() const { return chosen_ < links_.size(); }
    const Link& Chosen() const { return links_[chosen_ % links_.size()]; }

    void ExpectRow(const Vec4& row, uint32_t output, uint32_t vertex) const
    {
        const Link& link = output < links_.size() ? links_[output] : Chosen();
        EXPECT_EQ(row, ValueOf(link.source, Source(vertex))) << "v" << link.reg << " of " << vertex;
    }

    void ExpectPatch(RenderCoreFamily family, OPTIMIZER_LEVEL level)
    {
        HullClient hull(family);
        hull.program->DeclareInputControlPointCount(points_);
        hull.program->DeclareOutputControlPointCount(points_);
        hull.program->DeclareOutputControlPointID();
        DeclareLinks(hull);
        hull.Write(Moves("point0.x") + "EndProgram");
        ASSERT_TRUE(hull.Compile(nullptr, level));
        ControlPoints points;
        for (uint32_t point = 0; point < points_; ++point)
            points.vertices.push_back(vertices_[point % kDifferent]);
        const Rows patch = hull.Run(points);
        const auto outputs = static_cast<uint32_t>(links_.size()) + 1;
        // The outputs of points begin at row 2, and each point takes an even number of rows. With
        // 2 links there are 3 outputs in 4 rows, so point 1 begins at row 6.
        for (uint32_t point = 0; point < points_; ++point)
            for (uint32_t i = 0; i < outputs; ++i)
                ExpectRow(RowAt(patch, 2 + point * ((outputs + 1) & ~1u) + i), i, point);
    }

    void ExpectPrimitives(RenderCoreFamily family, OPTIMIZER_LEVEL level)
    {
        GeometryClient geometry(family);
        constexpr auto kPatch1 = static_cast<uint32_t>(GSHADER_INPUT_PRIMITIVE_TYPE::Patch1);
        // Counts on the patch types following each other by number of points: 4 points are Patch1
        // + 3.
        geometry.Declare(static_cast<GSHADER_INPUT_PRIMITIVE_TYPE>(kPatch1 + points_ - 1),
                         PRIMITIVE_TOPOLOGY_TYPE::PointList, points_);
        DeclareLinks(geometry);
        std::string text;
        // Emits one vertex for each point of the patch, so the emitted vertex has the number of
        // its input.
        for (uint32_t point = 0; point < points_; ++point)
            text += Moves(std::to_string(point)) + "EmitVertex\n";
        geometry.Write(text + "EndProgram");
        ASSERT_TRUE(geometry.Compile(nullptr, level));
        // Moves each object on by 3 vertices, so that reading another object's input shows: point
        // 0 of object 1 is vertex 3.
        const auto numberOf = [](uint32_t vertex, uint32_t object) { return vertex + 3 * object; };
        GeometryThread thread(family, *geometry.output->core, points_);
        thread.vertexOf = [&](uint32_t vertex, uint32_t object) {
            return vertices_[numberOf(vertex, object) % kDifferent];
        };
        const std::vector<Emitted> objects = thread.Run();
        for (uint32_t object = 0; object < objects.size(); ++object)
            for (uint32_t point = 0; point < points_; ++point)
                for (uint32_t i = 0; i <= links_.size(); ++i)
                    ExpectRow(objects[object].at(point).outputs.at(i), i, numberOf(point, object));
    }

    std::vector<VertexOutput> outputs_;
    std::vector<Link> links_;
    uint32_t readOutputs_, points_, chosen_;
    bool writesDistances_;
    std::vector<std::vector<Vec4>> vertices_; // as their kernel has left them
};

TEST(OpenGLLinks, StagesReadWhatTheOneBeforeHasLeft)
{
    // An empty text means no fault. Otherwise the layout comes first, and the failures are cut, as
    // one wrong register can fail for many points.
    ExpectNoFaultsOnFamilies(60, [](uint32_t seed, RenderCoreFamily family, OPTIMIZER_LEVEL level) {
        Stages stages(seed);
        const std::string fault = FailuresOf([&] { stages.ExpectLinks(family, level); });
        return fault.empty() ? fault : stages.Text() + fault.substr(0, 2000);
    });
}

} // namespace
} // namespace OXA::TestTools
