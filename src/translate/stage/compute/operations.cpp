/*
 * Ties each operation in the table to the handler that translates it, and to the few facts that
 * let one handler serve many operations. A handler reads these facts back from the row:
 * TranslatePointerAtomic and the filters take the opcode to emit from it. Others tell their
 * operations apart by the instruction itself, as the pointer loads and stores do for the width of
 * an element. FindComputeRow searches the table and hands out a pointer into it. The table is
 * constant, so the rows need no setting up, have no owner to free them and can be shared by all
 * translations.
 */
#include "translate/stage/compute/operations.h"

namespace OXA {
namespace {

// Makes a row for a block operation whose elements have a type of their own. ReadSurfaceRow and
// ReadSurfaceRow16 share TranslateTextureRowRead, and only the type in the row, U16 for the
// second, sets them apart there. The same goes for ReadBlock4 and ReadBlock4Elements8Bit, whose
// row says U8. Rows of the untyped forms are written with plain braces and keep the type that
// ScalarRow starts with, so a new typed form needs this helper and not a bare row.
constexpr ScalarRow Elements(ILOpcode operation, ScalarHandler* handler, IRDataType type)
{
    // The values go in by position, and the type stands behind the opcode. None has to be written
    // out to reach it, and it also says that the row names no opcode for the handler to emit. A
    // change to the order of the members of ScalarRow must be followed here and in each row with
    // plain braces.
    return {operation, handler, IROpcode::None, type};
}

// Both arms of a branch may have its messages.
constexpr ScalarRow Access(ILOpcode operation, ScalarHandler* handler, IROpcode opcode = IROpcode::None)
{
    // The opcode is left out for handlers that choose their own. StoreByte, StoreWord and
    // StoreElement all go to TranslatePointerStore, which finds 1 byte, 2 bytes or the width of
    // the precision from the instruction. The atomics do name one: MemoryAtomicMinimumInt brings
    // MemoryAtomicMinSigned and MemoryAtomicMinimumUInt brings MemoryAtomicMinUnsigned, and their
    // handler emits what the row says.
    ScalarRow row{operation, handler, opcode};
    // Set by name, so that the type before it keeps its default and need not be repeated. Pointer
    // loads, stores, atomics and the searches carry this mark. The blocks, the filters and the
    // picture requests do not, as their rows are made without this helper. An operation moved from
    // one kind of row to the other changes how branches around it are treated, even if its handler
    // stays the same.
    row.branches = true;
    // The row is returned by value and worked out while compiling, which lets the whole table be
    // constexpr.
    return row;
}

// clang-format off
constexpr ScalarRow kRows[] = {
    {ILOpcode::Synchronise, TranslateSynchronise},
    {ILOpcode::SynchroniseWithResult, TranslateSynchroniseWithResult},

    {ILOpcode::ReadSurfaceRow, TranslateTextureRowRead},
    {ILOpcode::ReadSurfaceRowWide, TranslateTextureRowRead},
    {ILOpcode::WriteSurfaceRow, TranslateTextureRowWrite},
    {ILOpcode::WriteSurfaceRowWide, TranslateTextureRowWrite},
    {ILOpcode::ReadBlock4, TranslateTextureBlockRead},
    {ILOpcode::ReadBlock8, TranslateTextureBlockRead},
    {ILOpcode::ReadBlock16, TranslateTextureBlockRead},
    {ILOpcode::WriteBlock4, TranslateTextureBlockWrite},
    {ILOpcode::WriteBlock8, TranslateTextureBlockWrite},
    {ILOpcode::WriteBlock16, TranslateTextureBlockWrite},
    {ILOpcode::ReadBufferRun, TranslateBufferBlockRead},
    {ILOpcode::ReadBufferRunWide, TranslateBufferBlockRead},
    {ILOpcode::WriteBufferRun, TranslateBufferBlockWrite},
    {ILOpcode::WriteBufferRunWide, TranslateBufferBlockWrite},
    Elements(ILOpcode::ReadSurfaceRow16, TranslateTextureRowRead, IRDataType::U16),
    Elements(ILOpcode::ReadSurfaceRowWide16, TranslateTextureRowRead, IRDataType::U16),
    Elements(ILOpcode::ReadBufferRun16, TranslateBufferBlockRead, IRDataType::U16),
    Elements(ILOpcode::ReadBufferRunWide16, TranslateBufferBlockRead, IRDataType::U16),
    Elements(ILOpcode::WriteSurfaceRow16, TranslateTextureRowWrite, IRDataType::U16),
    Elements(ILOpcode::WriteSurfaceRowWide16, TranslateTextureRowWrite, IRDataType::U16),
    Elements(ILOpcode::WriteBufferRun16, TranslateBufferBlockWrite, IRDataType::U16),
    Elements(ILOpcode::WriteBufferRunWide16, TranslateBufferBlockWrite, IRDataType::U16),
    Elements(ILOpcode::ReadBlock4Elements8Bit, TranslateTextureBlockRead, IRDataType::U8),
    Elements(ILOpcode::ReadBlock8Elements8Bit, TranslateTextureBlockRead, IRDataType::U8),
    Elements(ILOpcode::ReadBlock16Elements8Bit, TranslateTextureBlockRead, IRDataType::U8),
    Elements(ILOpcode::WriteBlock4Elements8Bit, TranslateTextureBlockWrite, IRDataType::U8),
    Elements(ILOpcode::WriteBlock8Elements8Bit, TranslateTextureBlockWrite, IRDataType::U8),
    Elements(ILOpcode::WriteBlock16Elements8Bit, TranslateTextureBlockWrite, IRDataType::U8),
    Elements(ILOpcode::ReadBlock4Elements16Bit, TranslateTextureBlockRead, IRDataType::U16),
    Elements(ILOpcode::ReadBlock8Elements16Bit, TranslateTextureBlockRead, IRDataType::U16),
    Elements(ILOpcode::ReadBlock16Elements16Bit, TranslateTextureBlockRead, IRDataType::U16),
    Elements(ILOpcode::WriteBlock4Elements16Bit, TranslateTextureBlockWrite, IRDataType::U16),
    Elements(ILOpcode::WriteBlock8Elements16Bit, TranslateTextureBlockWrite, IRDataType::U16),
    Elements(ILOpcode::WriteBlock16Elements16Bit, TranslateTextureBlockWrite, IRDataType::U16),

    {ILOpcode::PackBytes, TranslatePack, IROpcode::PackBytes},
    {ILOpcode::PackWords, TranslatePack, IROpcode::PackWords},
    {ILOpcode::UnpackBytes, TranslateUnpack, IROpcode::UnpackByteLowest},
    {ILOpcode::UnpackWords, TranslateUnpack, IROpcode::UnpackWordLow},

    {ILOpcode::AddressOf, TranslateAddressOf},
    {ILOpcode::AddressCompareNull, TranslateAddressCompareNull},
    {ILOpcode::NullAddress, TranslateNullAddress},
    {ILOpcode::PointerDifference, TranslatePointerDifference},
    {ILOpcode::PointerAddOffset, TranslatePointerAddOffset},
    {ILOpcode::PointerCompare, TranslatePointerCompare},
    {ILOpcode::AddressIsGlobal, TranslateAddressWindow},
    {ILOpcode::AddressIsShared, TranslateAddressWindow},
    {ILOpcode::AddressIsSecondMemory, TranslateAddressWindow},

    Access(ILOpcode::StoreByte, TranslatePointerStore),
    Access(ILOpcode::StoreByteComposed, TranslatePointerStore),
    Access(ILOpcode::StoreWord, TranslatePointerStore),
    Access(ILOpcode::StoreWordComposed, TranslatePointerStore),
    Access(ILOpcode::StoreElement, TranslatePointerStore),
    Access(ILOpcode::StoreElementComposed, TranslatePointerStore),
    Access(ILOpcode::LoadByte, TranslatePointerLoad),
    Access(ILOpcode::LoadByteComposed, TranslatePointerLoad),
    Access(ILOpcode::LoadWord, TranslatePointerLoad),
    Access(ILOpcode::LoadWordComposed, TranslatePointerLoad),
    Access(ILOpcode::LoadElement, TranslatePointerLoad),
    Access(ILOpcode::LoadElementComposed, TranslatePointerLoad),

    Access(ILOpcode::MemoryAtomicAdd, TranslatePointerAtomic, IROpcode::MemoryAtomicAdd),
    Access(ILOpcode::MemoryAtomicExchange, TranslatePointerAtomic, IROpcode::MemoryAtomicExchange),
    Access(ILOpcode::MemoryAtomicCompareExchange, TranslatePointerAtomic, IROpcode::MemoryAtomicCompareExchange),
    Access(ILOpcode::MemoryAtomicMinimumInt, TranslatePointerAtomic, IROpcode::MemoryAtomicMinSigned),
    Access(ILOpcode::MemoryAtomicMinimumUInt, TranslatePointerAtomic, IROpcode::MemoryAtomicMinUnsigned),
    Access(ILOpcode::MemoryAtomicMaximumInt, TranslatePointerAtomic, IROpcode::MemoryAtomicMaxSigned),
    Access(ILOpcode::MemoryAtomicMaximumUInt, TranslatePointerAtomic, IROpcode::MemoryAtomicMaxUnsigned),
    Access(ILOpcode::MemoryAtomicAnd, TranslatePointerAtomic, IROpcode::MemoryAtomicAnd),
    Access(ILOpcode::MemoryAtomicOr, TranslatePointerAtomic, IROpcode::MemoryAtomicOr),
    Access(ILOpcode::MemoryAtomicExclusiveOr, TranslatePointerAtomic, IROpcode::MemoryAtomicXor),
    Access(ILOpcode::MemoryAtomicFloatCode2, TranslatePointerAtomic, IROpcode::MemoryAtomicFloatCode2),
    Access(ILOpcode::MemoryAtomicFloatCode1, TranslatePointerAtomic, IROpcode::MemoryAtomicFloatCode1),
    Access(ILOpcode::MemoryAtomicFloatCompareExchange, TranslatePointerAtomic, IROpcode::MemoryAtomicCompareExchangeSecond),

    {ILOpcode::HeaderPairSetFields, TranslateRequestStep},
    {ILOpcode::HeaderSetDword15Bit21, TranslateRequestStep},
    {ILOpcode::HeaderSetDword9Bit29, TranslateRequestStep},
    {ILOpcode::HeaderSetDword15Bit18, TranslateRequestStep},
    {ILOpcode::HeaderSetDword8Bit7, TranslateRequestStep},
    {ILOpcode::HeaderSetDword9Bit28, TranslateRequestStep},
    {ILOpcode::HeaderSetDword8Bit2, TranslateRequestStep},
    {ILOpcode::HeaderSetDword11, TranslateRequestStep},
    {ILOpcode::HeaderCreateFromPosition, TranslateRequestStep},
    {ILOpcode::HeaderSetPosition, TranslateRequestStep},
    {ILOpcode::HeaderSetTwoPositions, TranslateRequestStep},
    {ILOpcode::HeaderCreateFromWords, TranslateRequestStep},
    {ILOpcode::RequestBuild, TranslateRequestStep},
    {ILOpcode::RequestBuildWithExtraByte, TranslateRequestStep},
    {ILOpcode::RequestSetByteFields, TranslateRequestStep},
    {ILOpcode::RequestSetFlagsAndBlock, TranslateRequestStep},
    {ILOpcode::RequestSetQword6, TranslateRequestStep},
    {ILOpcode::ResponseRegisters1To4, TranslateRequestStep},
    {ILOpcode::ResponseRegister5Words, TranslateRequestStep},
    {ILOpcode::ResponseWord4, TranslateRequestStep},
    {ILOpcode::ResponseByte0Bits0To1, TranslateRequestStep},
    {ILOpcode::ResponseByte25, TranslateRequestStep},
    {ILOpcode::ResponseByte26, TranslateRequestStep},
    {ILOpcode::ResponseWord0Bit15, TranslateRequestStep},
    {ILOpcode::ResponseByte4Nibble, TranslateRequestStep},
    {ILOpcode::ResponseRegister1Dword0, TranslateRequestStep},
    {ILOpcode::ResponseRegister5Word0, TranslateRequestStep},
    {ILOpcode::ResponseByte0Bits4To5, TranslateRequestStep},
    {ILOpcode::ResponseWord6, TranslateRequestStep},
    {ILOpcode::ResponseQword2, TranslateRequestStep},
    {ILOpcode::ResponseRegister6Dword1, TranslateRequestStep},
    {ILOpcode::ResponseRegister6Qword1, TranslateRequestStep},
    {ILOpcode::ResponseSelectDwords, TranslateRequestStep},
    {ILOpcode::ResponseSelectWords, TranslateRequestStep},
    {ILOpcode::JoinNeighbourHalves, TranslateJoinHalves},
    {ILOpcode::JoinNeighbourHalvesTwice, TranslateJoinHalves},
    {ILOpcode::Target8TwoSurfacesMode0, TranslatePictureRequest, IROpcode::Target8TwoSurfacesMode0},
    {ILOpcode::Target8ThreeSurfacesMode0, TranslatePictureRequest, IROpcode::Target8ThreeSurfacesMode0},
    {ILOpcode::Target8TwoSurfacesMode1, TranslatePictureRequest, IROpcode::Target8TwoSurfacesMode1},
    {ILOpcode::Target8ThreeSurfacesMode1, TranslatePictureRequest, IROpcode::Target8ThreeSurfacesMode1},
    {ILOpcode::Target8TwoSurfacesMode2, TranslatePictureRequest, IROpcode::Target8TwoSurfacesMode2},
    {ILOpcode::Target8ThreeSurfacesMode2, TranslatePictureRequest, IROpcode::Target8ThreeSurfacesMode2},
    {ILOpcode::Target8TwoSurfacesMode3, TranslatePictureRequest, IROpcode::Target8TwoSurfacesMode3},
    {ILOpcode::Target8ThreeSurfacesMode3, TranslatePictureRequest, IROpcode::Target8ThreeSurfacesMode3},
    {ILOpcode::Target13TwoSurfacesType3, TranslatePictureRequest, IROpcode::Target13TwoSurfacesType3},
    {ILOpcode::Target13ThreeSurfacesType3, TranslatePictureRequest, IROpcode::Target13ThreeSurfacesType3},
    {ILOpcode::Target13OneSurfaceType1, TranslatePictureRequest, IROpcode::Target13OneSurfaceType1},
    {ILOpcode::Target13TwoSurfacesType1, TranslatePictureRequest, IROpcode::Target13TwoSurfacesType1},
    {ILOpcode::Target13ThreeSurfacesType1, TranslatePictureRequest, IROpcode::Target13ThreeSurfacesType1},

    Access(ILOpcode::RequestToShared, TranslateSearch),
    Access(ILOpcode::BestOfEightRequestsToShared, TranslateBestSearch),
    Access(ILOpcode::BestOfFourRequestsToShared, TranslateBestSearch),
    Access(ILOpcode::EightRequestsTwoCoordinatesToShared, TranslateSearchAtPlaces),
    Access(ILOpcode::FourRequestsTwoCoordinatesToShared, TranslateSearchAtPlaces),
    Access(ILOpcode::EightRequestsEightCoordinatesToShared, TranslateSearchAtPlaces),
    Access(ILOpcode::FourRequestsEightCoordinatesToShared, TranslateSearchAtPlaces),

    {ILOpcode::FilterType1ToShared, TranslateFilterToShared, IROpcode::FilterType1ToShared},
    {ILOpcode::FilterType3ToShared, TranslateFilterToShared, IROpcode::FilterType3ToShared},
    {ILOpcode::FilterType5ToShared, TranslateFilterToShared, IROpcode::FilterType5ToShared},
    {ILOpcode::FilterType4ToShared, TranslateFilterToShared, IROpcode::FilterType4ToShared},
    {ILOpcode::FilterType2ToShared, TranslateFilterToShared, IROpcode::FilterType2ToShared},
    {ILOpcode::FilterType7ToShared, TranslateFilterToShared, IROpcode::FilterType7ToShared},
    {ILOpcode::FilterType6ToShared, TranslateFilterToShared, IROpcode::FilterType6ToShared},
    {ILOpcode::FilterType6SecondToShared, TranslateFilterToShared, IROpcode::FilterType6SecondToShared},
    {ILOpcode::FilterType1, TranslateFilter, IROpcode::FilterType1},
    {ILOpcode::FilterType1Block, TranslateFilter, IROpcode::FilterType1Block},
    {ILOpcode::FilterType3Variant2, TranslateFilter, IROpcode::FilterType3Variant2},
    {ILOpcode::FilterType3Variant2Block, TranslateFilter, IROpcode::FilterType3Variant2Block},
    {ILOpcode::FilterType3Variant1, TranslateFilter, IROpcode::FilterType3Variant1},
    {ILOpcode::FilterType3Variant1Block, TranslateFilter, IROpcode::FilterType3Variant1Block},
};
// clang-format on

} // namespace

// Compares the opcode with each row in turn and stops at the first that has it. LoadWord, for
// example, finds the row with TranslatePointerLoad, no opcode and the mark for branches, while
// PackWords finds TranslatePack with the opcode PackWords. The order of the rows has no meaning
// beyond this, so they can be grouped by what they do. Of two rows for one operation the later
// would never be found. The pointer stays valid as long as the program runs, and the caller must
// not free it.
const ScalarRow* FindComputeRow(ILOpcode opcode)
{
    // The loop takes each row by reference because its address is returned. With a copy, the
    // pointer would lead to a local that is gone after the return.
    for (const ScalarRow& row : kRows)
        if (row.operation == opcode)
            return &row;
    // Not an error here: the caller decides what an opcode outside the table means. An operation
    // that is new to compute shaders therefore needs its row as well as its handler. Without the
    // row nothing fails to compile, and the operation looks to the caller like one that this table
    // has no part in.
    return nullptr;
}

} // namespace OXA
