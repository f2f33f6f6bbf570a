#include "il_tokens.h"

namespace OXA {

const SShaderOpcodeToken g_cInitShaderOpcodeToken;
const SShaderSourceRegisterToken g_cInitShaderSourceRegisterToken;
const SShaderDestinationRegisterToken g_cInitShaderDestinationRegisterToken;
const SShaderSwizzle g_cInitShaderSwizzle;
const SShaderWriteMask g_cInitShaderWriteMask;
const SShaderWriteMask g_cShaderWriteMask[kChannelCount] = {SShaderWriteMask::X, SShaderWriteMask::Y,
                                                            SShaderWriteMask::Z, SShaderWriteMask::W};

SShaderOpcodeToken getInitShaderOpcodeToken() { return {}; }
SShaderSourceRegisterToken getInitShaderSourceRegisterToken() { return {}; }
SShaderDestinationRegisterToken getInitShaderDestinationRegisterToken() { return {}; }
SShaderSwizzle getInitShaderSwizzle() { return {}; }
SShaderWriteMask getInitShaderWriteMask() { return {}; }
const SShaderWriteMask (&getShaderWriteMask())[kChannelCount] { return g_cShaderWriteMask; }

} // namespace OXA
