/*
 * Tracks which ifs and loops of the program are open and how deeply they are nested. Enter looks
 * an operation up in a table: one that opens pushes its construct and reports the new depth to the
 * counters, one that closes must match the top of the stack.
 */
#include "translate/open_constructs.h"

#include "support/opcode_table.h"

namespace OXA {
namespace {

// One of the two sides is set in each row, the other is None. New rows must keep the order of
// opcodes.
struct ConstructRow
{
    ILOpcode opcode;
    Construct opens;
    Construct closes;
};

// clang-format off
constexpr ConstructRow kConstructs[] = {
    {ILOpcode::IfCompareFloat, Construct::If,          Construct::None},
    {ILOpcode::IfCompareInt,   Construct::If,          Construct::None},
    {ILOpcode::IfCompareUInt,  Construct::If,          Construct::None},
    {ILOpcode::If,             Construct::If,          Construct::None},
    {ILOpcode::EndIf,          Construct::None,        Construct::If},
    {ILOpcode::Loop,           Construct::Loop,        Construct::None},
    {ILOpcode::EndLoop,        Construct::None,        Construct::Loop},
    {ILOpcode::WhileLoop,      Construct::WhileLoop,   Construct::None},
    {ILOpcode::EndWhileLoop,   Construct::None,        Construct::WhileLoop},
    {ILOpcode::RepeatLoop,     Construct::Loop,        Construct::None},
    {ILOpcode::EndRepeatLoop,  Construct::None,        Construct::Loop},
    {ILOpcode::CountedLoop,    Construct::CountedLoop, Construct::None},
    {ILOpcode::EndCountedLoop, Construct::None,        Construct::CountedLoop},
};
// clang-format on
static_assert(IsSortedByOpcode(kConstructs));

} // namespace

ErrorCode OpenConstructs::Enter(ILOpcode operation, STranslationCounters& counters)
{
    const ConstructRow* row = FindRow(kConstructs, operation);
    // Operations without a row leave the nesting as it is.
    if (!row)
        return ErrorCode::Success;
    return row->opens != Construct::None ? Open(row->opens, counters) : Close(row->closes);
}

ErrorCode OpenConstructs::Open(Construct construct, STranslationCounters& counters)
{
    // The three kinds of loop share one depth. The comparison needs them to stay last in the
    // enumeration.
    if (construct == Construct::If)
        counters.NoteIfDepth(++ifDepth_);
    else if (construct >= Construct::Loop)
        counters.NoteLoopDepth(++loopDepth_);
    return constructs_.Push(construct);
}

ErrorCode OpenConstructs::Close(Construct construct)
{
    // Tested before anything changes. After Loop and If, an EndLoop fails, because the If is on
    // top.
    if (constructs_.Top() != construct)
        return ErrorCode::Failure;
    constructs_.Pop();
    --(construct == Construct::If ? ifDepth_ : loopDepth_);
    return ErrorCode::Success;
}

} // namespace OXA
