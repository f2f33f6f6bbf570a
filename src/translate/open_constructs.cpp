#include "translate/open_constructs.h"

namespace OXA {

ErrorCode OpenConstructs::Open(Construct construct, STranslationCounters& counters)
{
    if (construct == Construct::If)
        counters.NoteIfDepth(++ifDepth_);
    else if (construct >= Construct::Loop)
        counters.NoteLoopDepth(++loopDepth_);
    return constructs_.Push(construct);
}

ErrorCode OpenConstructs::Close(Construct construct)
{
    if (constructs_.Top() != construct)
        return ErrorCode::Failure;
    constructs_.Pop();
    --(construct == Construct::If ? ifDepth_ : loopDepth_);
    return ErrorCode::Success;
}

} // namespace OXA
