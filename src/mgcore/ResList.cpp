/*
 * Walks through lists stored in resources and returns pointers into the caller's bytes, without
 * copying. Items differ in length, so a search has to skip all items before the wanted one, and
 * then checks that this one ends within the resource.
 */
#include "mgcore/ResList.h"

#include "mgcore/BinData.h"
#include "mgcore/DebugStream.h"
#include "qxrt/Errors.h"
#include "qxrt/Resources.h"

MgErr FindPStrInList(const uint8_t* list, size_t size, int32_t index, const uint8_t** string) {
    MemInputBuf buffer(list, size);
    BinDataReader in(&buffer, GetSwappingEndianizer());
    if (index < 1 || index > in.ReadUInt16()) return kErrNotInFile;
    while (--index) in.ReadBytes(nullptr, in.Read<uint8_t>());
    // Noted before the length byte, which belongs to the result. The read that follows only proves
    // that the text lies within the list.
    const size_t position = buffer.Position();
    in.ReadBytes(nullptr, in.Read<uint8_t>());
    if (in.Status()) return kErrNotInFile;
    *string = list + position;
    return kErrNone;
}

MgErr FindLongStringInList(const uint8_t* list, size_t size, int32_t index, const uint8_t** text, uint32_t* length) {
    MemInputBuf buffer(list, size);
    BinDataReader in(&buffer, GetSwappingEndianizer());
    if (index < 1 || static_cast<uint32_t>(index) > in.ReadUInt32()) return kErrNotInFile;
    // The status ends the loop early, since with a damaged count index may be as large as
    // 2147483647.
    while (--index && !in.Status()) {
        in.ReadBytes(nullptr, in.Read<uint32_t>());
        in.Align(4);
    }
    *length = in.ReadUInt32();
    if (in.Status() || *length > buffer.BytesLeft()) return kErrNotInFile;
    *text = list + buffer.Position();
    return kErrNone;
}

MgErr FindPathInList(const uint8_t* list, size_t size, int32_t index, const uint8_t** path, uint32_t* pathSize) {
    MemInputBuf buffer(list, size);
    BinDataReader in(&buffer, GetSwappingEndianizer());
    if (index < 1 || static_cast<uint32_t>(index) > in.ReadUInt32()) return kErrNotInFile;
    for (;;) {
        const size_t position = buffer.Position();
        const uint32_t tag = in.ReadFourCC(), length = in.ReadUInt32();
        if (in.Status()) return kErrNotInFile;
        if (tag != FourCC("PTH0") && tag != FourCC("PTH2")) {  // the second form has letters beyond ASCII
            DbgMsg(kDWarn) << "This doesn't contain a path resource";
            return kErrNotInFile;
        }
        if (length > buffer.BytesLeft()) return kErrNotInFile;
        // A path of length 10 gets a pathSize of 18, since its tag and its length word, 4 bytes
        // each, belong to it.
        if (!--index) {
            *path = list + position;
            *pathSize = length + 8;
            return kErrNone;
        }
        in.ReadBytes(nullptr, length);
        in.Align(4);
    }
}
