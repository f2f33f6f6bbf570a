// Which path a shader takes on generations that have both for its stage. A compile on one path may fail, most
// often on the scalar one, for it needs more registers; the other path then compiles what the first could
// not. A debugger that waits for OXA::Refused stops there all the same: what the second path says comes
// behind that.
#pragma once

namespace OXA {

class CShader;

struct SPathChoice
{
    bool mayBeScalar = false;
    bool startsScalar = false;
};
SPathChoice ChoosePath(const CShader& shader);

// Takes `isScalar` and returns the driver, or nothing when it can't compile the shader.
template <class Compile>
auto CompileOnEitherPath(const SPathChoice& choice, Compile compile)
{
    const bool startsScalar = choice.mayBeScalar && choice.startsScalar;
    auto driver = compile(startsScalar);
    return driver || !choice.mayBeScalar ? driver : compile(!startsScalar);
}

} // namespace OXA
