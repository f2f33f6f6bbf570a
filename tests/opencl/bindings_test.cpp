// Random kernels of OpenCL whose arguments have any numbers: buffers, images, samplers, values, and memory of
// the group whose size the dispatch gives, beside variables of the kernel itself.
#include "frontend/pointer_client.h"
#include "shared/draws.h"
#include "shared/random_programs.h"

#include <algorithm>
#include <functional>

namespace OXA::TestTools {
namespace {

using Dwords = std::array<uint32_t, 4>;

constexpr uint32_t kNumbers = 8; // of lanes, which choose a row by theirs
constexpr uint32_t kRowBytes = 16, kFirstConstantBuffer = 16, kFirstResource = 32;

// One random kernel with its arguments. The constructor draws and declares everything and writes
// the text, and Fault compiles it, runs it and compares. For each value the kernel reads, reads_
// keeps a function that tells what an item should get, in the same order as in the text.
class Arguments : Draws
{
public:
    Arguments(uint32_t seed, RenderCoreFamily family)
        : Draws(seed), items_(kItems[Below(std::size(kItems))]),
          client_(family, family < RenderCoreFamily::FamC ? 0 : 4 * Below(3))
    {
        COpenCLKernelIfc& kernel = *client_.kernel;
        // Half of the kernels leave the width open with 0, the others ask for 8, 16 or 32.
        kernel.SetRequiredSimdWidth(Below(2) ? 0 : 8u << Below(3));
        client_.DeclareItems(items_);
        client_.groupSize = {items_, 1, 1};
        kernel.DeclareTemporaryRegisters(7);
        DeclareBuffers();
        for (const uint32_t number : SomeInOrder(4, 96)) {
            kernel.DeclareConstantRegister(number);
            constants_.push_back(number);
            // The bits go through unchanged, though the registers are made of floats.
            client_.constants[number] = std::bit_cast<Vec4>(RowAt(0x200 + number, 0));
        }
        client_.units.samplerStates = kSamplerStates;
        // FamA gets numbers below 16 only.
        for (const uint32_t number : SomeInOrder(2, family == RenderCoreFamily::FamA ? 16 : 32)) {
            kernel.DeclareSampler(number, {});
            samplers_.push_back(number);
        }
        DeclareVariables('g');
        DeclareVariables('m');
        // Needs everything declared above, since it chooses among the buffers, images, constants,
        // samplers and variables.
        Write();
        constexpr ProfilingMode kModes[] = {ProfilingMode::Threads,        ProfilingMode::Counters,
                                            ProfilingMode::CountersMarked, ProfilingMode::Accumulated,
                                            ProfilingMode::ComputeThreads, ProfilingMode::AccumulatedMarked};
        if (Below(3) == 0)
            client_.Measure(kModes[Below(std::size(kModes))], Below(2) != 0, Below(2) != 0);
    }

    // Returns an empty string if all is well, otherwise what went wrong together with the kernel's
    // text.
    std::string Fault()
    {
        if (!Ok(client_.Compile()))
            return "doesn't compile\n" + text_;
        BindValues();
        // Replaces the rows that Add put there, as u0 takes the results with 16 bytes for each
        // item.
        client_.Buffer(0) = Surface::Zeros(size_t{16} * items_);
        client_.Buffer(picture_) = Surface::Typed({items_, 1});
        // With 20 items and a width of 16, the second thread has only 4 of them.
        client_.mayCopyUndefined = items_ % client_.width != 0; // in lanes that the last thread lacks
        client_.Run({1, 1, 1});
        for (uint32_t item = 0; item < items_; ++item) {
            Dwords expected{};
            for (const auto& read : reads_) {
                const Dwords values = read(item);
                // The same sum as the kernel's MultiplyAddUInt, wrapping at 32 bits as well. Two
                // reads a and b give 3 * a + b, so it also matters that they come in the right
                // order.
                for (uint32_t c = 0; c < 4; ++c)
                    expected[c] = 3 * expected[c] + values[c];
            }
            // The kernel stores its result twice, as raw memory and as an image of one row, and
            // both have the same layout of dwords.
            for (const uint32_t view : {0u, picture_})
                for (uint32_t c = 0; c < 4; ++c)
                    if (const uint32_t found = client_.Buffer(view).Dword(4 * item + c); found != expected[c])
                        return "item " + std::to_string(item) + " of " + std::to_string(items_) +
                               ", component " + std::to_string(c) + ": " + std::to_string(found) +
                               " instead of " + std::to_string(expected[c]) + "\n" + text_;
        }
        return "";
    }

private:
    static constexpr uint32_t kItems[] = {8, 16, 20, 32, 48, 64};

    struct Buffer
    {
        std::string name;
        uint32_t place;           // in the binding table
        bool hasElements = false; // which no address leads to
    };
    // Memory of the kernel itself: names with g belong to the group and have a dword for each
    // item, those with m belong to the item alone.
    struct Variable
    {
        std::string name;
        uint32_t number, bytes, alignment;
        bool isVariable;     // its size
        uint32_t stride = 0; // of structures, one for each item
    };

    // Draws between 1 and most different numbers from first up to but without end, sorted. With
    // hasMany_ there may be as many as the range holds, never more. The result is never empty,
    // which OneOf and Read rely on.
    std::vector<uint32_t> SomeInOrder(uint32_t most, uint32_t end, uint32_t first = 0)
    {
        std::vector<uint32_t> numbers =
            DifferentNumbers(1 + Below(hasMany_ ? end - first : most), end, first);
        std::ranges::sort(numbers);
        return numbers;
    }
    static Dwords RowAt(uint32_t place, uint32_t row)
    {
        // Tells where a dword came from: row 3 of place 5 holds 0x3F005030 to 0x3F005033. A value
        // from a wrong buffer, row or component therefore can't pass for the right one.
        const uint32_t first = 0x3F000000 + 0x1000 * place + 0x10 * row;
        return {first, first + 1, first + 2, first + 3};
    }

    // Of each kind in the order in which threads learn where they are.
    void DeclareBuffers()
    {
        COpenCLKernelIfc& kernel = *client_.kernel;
        // From 1 on, since u0 takes the results. One of these numbers becomes the image that takes
        // them a second time.
        std::vector<uint32_t> views = SomeInOrder(5, 100, 1);
        picture_ = views[Below(static_cast<uint32_t>(views.size()))];
        kernel.DeclareUAVTyped(picture_, SHADER_RESOURCE_TYPE::Texture2D,
                               SHADER_RESOURCE_RETURN_TYPE::UnsignedInteger, false);
        // Must be the first in the list, because Read leaves out the first buffer.
        Add({"u0", KernelClient::kFirstUAV});
        for (const uint32_t number : views)
            if (number != picture_) {
                const bool hasElements = Below(4) == 0;
                if (hasElements)
                    kernel.DeclareUAVStructured(number, kRowBytes, false);
                else
                    kernel.DeclareUAVRaw(number, false);
                Add({"u" + std::to_string(number), KernelClient::kFirstUAV + number, hasElements});
            }
        for (const uint32_t number : SomeInOrder(6, 32)) {
            const std::string name = "t" + std::to_string(number);
            if (Below(2) == 0) {
                const bool hasElements = Below(4) == 0;
                if (hasElements)
                    kernel.DeclareStructuredResource(number, kRowBytes);
                else
                    kernel.DeclareRawResource(number);
                Add({name, kFirstResource + number, hasElements});
                continue;
            }
            kernel.DeclareResource(number, SHADER_RESOURCE_TYPE::Texture2D,
                                   SHADER_RESOURCE_RETURN_TYPE::Float);
            images_.push_back({name, kFirstResource + number});
            client_.units.textures[kFirstResource + number] = {};
        }
        // There is at least one of these, so Read finds a buffer besides u0 in every kernel.
        for (const uint32_t number : SomeInOrder(4, 14)) {
            kernel.DeclareConstantBuffer(number);
            Add({"cb" + std::to_string(number), kFirstConstantBuffer + number});
        }
    }
    void Add(const Buffer& buffer)
    {
        std::vector<uint32_t> dwords;
        for (uint32_t row = 0; row < kNumbers + 1; ++row) // messages may read two
            std::ranges::copy(RowAt(buffer.place, row), std::back_inserter(dwords));
        // The same bytes can be reached through the binding table and by address, so a read gives
        // the same values whichever way the kernel takes.
        Surface& surface = client_.units.surfaces[buffer.place] = Surface::Buffer(dwords);
        client_.units.memory[AddressOf(buffer.place)] = surface.bytes;
        if (buffer.hasElements)
            surface.stride = kRowBytes;
        buffers_.push_back(buffer);
    }
    uint64_t AddressOf(uint32_t place) const
    {
        // Buffers lie 0x1000 apart, far more than their 9 rows of 16 bytes need. With addresses of
        // 8 bytes the upper half differs as well: place 5 is at 0x601005000, so an address that
        // loses its upper dword leads nowhere near.
        return 0x1000000 + 0x1000 * place + (client_.input.addressBytes == 8 ? uint64_t{place + 1} << 32 : 0);
    }

    // With room for a dword of each item, or of one.
    void DeclareVariables(char kind)
    {
        if (Below(3) == 0)
            return;
        for (const uint32_t number : SomeInOrder(4, 20)) {
            // Up to 19 bytes more than needed make sizes that are no multiple of 4, and alignments
            // go from 1 to 128. Only memory of the group can have a size that the dispatch gives.
            Variable variable = {kind + std::to_string(number), number,
                                 4 * (kind == 'g' ? items_ : 1) + Below(20), 1u << Below(8),
                                 kind == 'g' && Below(2) == 0};
            // Structures of 4, 8 or 12 bytes instead, counted by items, so the size in bytes isn't
            // used.
            if (kind == 'g' && Below(4) == 0)
                variable = {variable.name, number, 0, 4, false, 4 + 4 * Below(3)};
            if (kind == 'm')
                client_.kernel->DeclareRawPrivateMemory(number, variable.bytes, variable.alignment);
            else if (variable.stride != 0)
                client_.kernel->DeclareStructuredSharedMemory(number, variable.stride, items_);
            else if (variable.isVariable)
                client_.kernel->DeclareVariableSharedMemory(number, variable.alignment);
            else
                client_.kernel->DeclareRawSharedMemory(number, variable.bytes, variable.alignment);
            variables_.push_back(variable);
        }
    }

    // What all threads learn, as output_opencl.h tells.
    void BindValues()
    {
        // The order of the values is what counts here: addresses of buffers, then windows, then
        // places of variables. Structured buffers get no address, as the kernel never asks for
        // one.
        for (const Buffer& buffer : buffers_)
            if (client_.family >= RenderCoreFamily::FamC && !buffer.hasElements)
                client_.AddValue(AddressOf(buffer.place), client_.input.addressBytes);
        BindWindows();
        for (const Variable& variable : variables_)
            if (variable.isVariable) {
                // Rounds up to a power of two, at least a dword. If 70 bytes are taken and the
                // alignment is 16, the variable goes to (70 + 15) & -16 = 80. The kernel learns
                // this place, and the sum goes on to be the size of all such memory.
                const uint32_t alignment = std::max(variable.alignment, 4u);
                client_.variableBytes = (client_.variableBytes + alignment - 1) & -alignment;
                client_.AddValue(client_.variableBytes, 4);
                client_.variableBytes += variable.bytes;
            }
    }

    // Where the kernel's own memory lies in the address space, and how much there is.
    void BindWindows()
    {
        constexpr uint64_t kPrivate = 0x8000000, kShared = 0xF0000000;
        constexpr uint32_t kBytes = 0x100000;
        uint32_t windows = 0;
        // A window is only handed over if the text names any0 and has a variable of that kind,
        // private memory first. namesAnyMemory_ is complete by now, as the constructor wrote the
        // text.
        for (const auto& [kind, address] : {std::pair('m', kPrivate), {'g', kShared}})
            if (namesAnyMemory_ && std::ranges::any_of(variables_, [&](const Variable& variable) {
                    return variable.name[0] == kind;
                })) {
                client_.AddValue(address, client_.input.addressBytes);
                ++windows;
            }
        // The sizes follow after all addresses, so two windows give address, address, size, size.
        for (; windows != 0; --windows)
            client_.AddValue(kBytes, 4);
        client_.units.memory[kPrivate].resize(kBytes);
    }

    using Value = std::function<Dwords(uint32_t item)>;
    void Write()
    {
        // These registers stay as they are until the end: r1.x is the row in bytes, r1.y its
        // number, r1.z the item's place in memory of the group, and r2 the result. Item 13 has 80,
        // 5 and 52.
        text_ = "And r1.x = v0.x, 7\nMove r1.y = r1.x\nShiftLeft r1.x = r1.x, 4\n"
                "ShiftLeft r1.z = v0.x, 2\nMove r2.xyzw = 0\n";
        // Filled before the other reads and read back after them, so accesses in between that hit
        // a variable would be noticed. Each item only touches its own dword, which is why no
        // barrier is needed. Item 5 stores 3005 into variable 3.
        for (const Variable& variable : variables_)
            text_ +=
                "AddInt r3.x = v0.x, " + std::to_string(1000 * variable.number) + "\n" + StoreTo(variable);
        const uint32_t count = 3 + Below(hasMany_ ? 100 : 10);
        for (uint32_t i = 0; i < count; ++i) {
            reads_.push_back(Read());
            text_ += "MultiplyAddUInt r2.xyzw = r2.xyzw, 3, r3.xyzw\n";
        }
        for (const Variable& variable : variables_) {
            text_ += "Move r3.xyzw = 0\n";
            // The low bits of the address go into r3.y and must be 0, as the expected value has 0
            // there. So a variable with too little alignment changes the result.
            if (variable.stride == 0)
                text_ += "AddressOf r0.xy = " + variable.name + "\nAnd r3.y = r0.x, " +
                         std::to_string(variable.alignment - 1) + "\n";
            text_ += LoadFrom(variable) + "MultiplyAddUInt r2.xyzw = r2.xyzw, 3, r3.xyzw\n";
            reads_.push_back(
                [first = 1000 * variable.number](uint32_t item) { return Dwords{first + item}; });
        }
        // r1.x gets a new meaning, which is possible only because no read follows.
        text_ += "Move r0.x = v0.x\nMove r0.y = 0\nStoreUavTyped u" + std::to_string(picture_) +
                 ".xyzw = r0.xyyy, r2.xyzw\nShiftLeft r1.x = v0.x, 4\nStoreRaw u0.xyzw = r1.x, r2.xyzw\n";
        client_.Write(text_);
    }
    // In r0, where the item has its dword.
    std::string PointTo(const Variable& variable) const
    {
        // Memory of the item has a single dword, so its address needs no offset.
        return "AddressOf r0.xy = " + variable.name + "\n" +
               (variable.name[0] == 'g' ? AddOffset(client_, "r1.z") : "");
    }

    // The item's dword is r3.x. Memory of the group is reached by place, too.
    std::string StoreTo(const Variable& variable)
    {
        const std::string to = variable.name + ".x = ";
        // The item's structure has the dword at its end: at 8 if the stride is 12.
        if (variable.stride != 0)
            return "StoreStructured " + to + "v0.x, " + std::to_string(variable.stride - 4) + ", r3.x\n";
        if (variable.name[0] == 'g' && Below(2) == 0)
            return "StoreRaw " + to + "r1.z, r3.x\n";
        return PointTo(variable) + "StoreElement " + MemoryOf(variable.name) + ".x = r0.xy, r3.x, 4\n";
    }
    std::string LoadFrom(const Variable& variable)
    {
        if (variable.stride != 0)
            return "LoadStructured r3.x = v0.x, " + std::to_string(variable.stride - 4) + ", " +
                   variable.name + ".x\n";
        // Memory of the group is read by place, by an atomic or through a pointer; memory of the
        // item only through a pointer. The atomic returns the old value, and or with 0 leaves it
        // in place.
        switch (variable.name[0] == 'g' ? Below(4) : 3) {
        case 0:
            return "LoadRaw r3.x = r1.z, " + variable.name + ".x\n";
        case 1:
            return "AtomicReturnOr r3.x, " + variable.name + " = r1.z, 0\n";
        default:
            return PointTo(variable) + "LoadElement r3.x = r0.xy, " + MemoryOf(variable.name) + ", 4\n";
        }
    }

    // As an access through a pointer names it, whose address may tell all.
    std::string MemoryOf(const std::string& name)
    {
        // Tested from left to right, so a choice is drawn only where any0 is possible. Resources
        // are named as u0 here, all others by their own name.
        if (!client_.HasAddressSpace() || !mayNameAnyMemory_ || Below(2) == 0)
            return name[0] == 't' ? "u0" : name;
        // BindWindows looks at this to decide whether the kernel expects the windows.
        namesAnyMemory_ = true;
        return "any0";
    }

    template <class List>
    const auto& OneOf(const List& list)
    {
        return list[Below(static_cast<uint32_t>(list.size()))];
    }
    // Adds instructions that leave four dwords in r3 and returns what they should be. A kind that
    // finds no image goes on as a read through a pointer. Structured buffers are read by element
    // whatever the kind, since no address leads to them.
    Value Read()
    {
        const uint32_t kind = Below(5);
        if (kind == 0) {
            const uint32_t number = OneOf(constants_);
            text_ += "Move r3.xyzw = c" + std::to_string(number) + "\n";
            return [=](uint32_t) { return RowAt(0x200 + number, 0); };
        }
        if (kind == 1 && !images_.empty()) {
            const Buffer& image = OneOf(images_);
            // Must ask for the same as the text below: the same place, sampler and coordinates.
            SampleRequest request{SampleOperation::Sample, SampleLevel::Given, image.place, OneOf(samplers_)};
            request.Set(SampleParameter::U, 0.25f).Set(SampleParameter::V, 0.5f);
            text_ += "SampleLevel r3.xyzw = (0.25, 0.5, 0, 0), " + image.name + ", s" +
                     std::to_string(request.sampler) + ", 0.0\n";
            return [=](uint32_t) { return request.Components(); };
        }
        // Leaves out u0, whose contents Fault replaces by zeros.
        const Buffer& buffer = buffers_[1 + Below(static_cast<uint32_t>(buffers_.size()) - 1)];
        if (buffer.hasElements)
            text_ += "LoadStructured r3.xyzw = r1.y, 0, " + buffer.name + "\n";
        else if (kind < 4)
            text_ += "AddressOf r0.xy = " + buffer.name + "\n" + AddOffset(client_, "r1.x") +
                     "LoadElement r3.xyzw = r0.xy, " + MemoryOf(buffer.name) + ", 4\n";
        else if (buffer.name[0] == 'c')
            text_ += "Move r3.xyzw = " + buffer.name + "[r1.y]\n";
        else
            text_ += "LoadRaw r3.xyzw = r1.x, " + buffer.name + "\n";
        // Items 5 and 13 both read row 5, as the kernel masks the item's number with 7.
        return [place = buffer.place](uint32_t item) { return RowAt(place, item % kNumbers); };
    }

    // Members are initialised in this order, and several of them draw numbers. Moving one would
    // give other kernels for the same seeds.
    const uint32_t items_;
    PointerClient client_;
    // Must be drawn before the constructor's body, where SomeInOrder already asks for hasMany_.
    const bool mayNameAnyMemory_ = Below(3) == 0, hasMany_ = Below(10) == 0;
    bool namesAnyMemory_ = false;
    uint32_t picture_ = 0;
    std::vector<Buffer> buffers_, images_;
    std::vector<uint32_t> constants_, samplers_;
    std::vector<Variable> variables_;
    std::string text_;
    std::vector<Value> reads_;
};

TEST(OpenCLBindings, KernelsFindTheirArgumentsUnderAnyNumbers)
{
    // Seed and family alone decide what is drawn; the optimiser's level isn't used.
    ExpectNoFaultsOnFamilies(100, [](uint32_t seed, RenderCoreFamily family, OPTIMIZER_LEVEL) {
        return Arguments(seed, family).Fault();
    });
}

} // namespace
} // namespace OXA::TestTools
