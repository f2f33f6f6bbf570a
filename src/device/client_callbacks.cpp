/*
 * Takes the client's callbacks and ignores them: nothing is kept.
 */
#include "client_types.h"

namespace OXA {

void SetClientCallbacks(const SClientCallbacks*) {}

} // namespace OXA
