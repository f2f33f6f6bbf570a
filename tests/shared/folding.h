// Folds one instruction as the pass does, beside another one that reads its result.
#pragma once

#include "ir/classes/factories.h"
#include "ir/values/def_use.h"
#include "ir/values/folding.h"

#include <gtest/gtest.h>

namespace OXA::TestTools::Folding {

// Bits to be joined with |. Fold tests each by itself: 5 is kIgnoresZeroSign with kChangesRounding
// and leaves ignoresNonFinite false.
enum Options
{
    kStrict = 0,
    kIgnoresZeroSign = 1,
    kIgnoresNonFinite = 2,
    kChangesRounding = 4,
};

struct Folded
{
    RefPtr<CIRInstruction> instruction; // none when nobody needs one any more
    // Read from the user after the fold, so it differs from the old destination if folding has
    // redirected users.
    uint32_t reg;                       // where users find the value
    bool isChanged;
};

inline Folded Fold(const RefPtr<CIRInstruction>& ir, uint32_t result, CConstantRegisterTable& constants,
                   int options)
{
    // The user reads the chosen result. Without a registered reader, the chains would show folding
    // no use of that register.
    const RefPtr<CIRInstruction> user = CreateInstruction(ir->home, IROpcode::RegisterMove, ir->width, {});
    user->Source(0).reg = ir->Destination(result).reg;
    user->Destination(0).reg = 99;
    CDefUseChains chains;
    // Both instructions are registered before the fold, the definition first and then the read of
    // it.
    EXPECT_EQ(chains.Reset(128), ErrorCode::Success);
    chains.enabled = true;
    EXPECT_EQ(chains.Register(*ir), ErrorCode::Success);
    EXPECT_EQ(chains.Register(*user), ErrorCode::Success);

    SIRFolding propagation{.constants = constants,
                           .chains = &chains,
                           .ignoresZeroSign = (options & kIgnoresZeroSign) != 0,
                           .ignoresNonFinite = (options & kIgnoresNonFinite) != 0,
                           .changesRounding = (options & kChangesRounding) != 0,
                           .replacement = {}};
    EXPECT_EQ(ir->Fold(propagation), ErrorCode::Success);
    // A replacement goes before the removed flag. Without either, the caller gets the same
    // instruction back, perhaps changed in place, which isChanged tells by the count of changes.
    return {propagation.replacement ? propagation.replacement
            : ir->removed           ? RefPtr<CIRInstruction>()
                                    : ir,
            user->Source(0).reg, propagation.replacement || propagation.changes != 0};
}

} // namespace OXA::TestTools::Folding
