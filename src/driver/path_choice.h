// Which path a shader takes on generations that have both for its stage. A compile on the scalar path may
// fail, for it needs more registers; the vec4 path then compiles what the other could not.
#pragma once

namespace OXA {

class CShader;

bool PrefersScalarPath(const CShader& shader);

} // namespace OXA
