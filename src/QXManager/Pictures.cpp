// Recorded pictures: a stream of drawing operations, each with an opcode and the size of its data.
//
//     i32 bytes that follow, in the machine's order | records: u16 opcode | i32 size | data, all big-endian
#include "QXManager/ImagesPriv.h"
#include "QXManager/qxpict.h"
#include "mgcore/BinData.h"
#include "mgcore/MemoryManager.h"

namespace {

void ReleaseReference(int32_t image) {
    if (!image) return;
    IDecUsedInQXPict(image);
    const Image* found = FindImage(image);
    if (found && found->flags & kOwnedByPicture) IRelease(image);
}

}  // namespace

void IEmptyPicture(int32_t picture) {
    Image* found = ValidateImage(picture);
    if (!found) return;
    if (found->picture.stream && found->picture.record->hasReferences) {
        IReleasePictRefs(found->picture.stream);
        found = FindImage(picture);
    }
    PictureRecord& record = *found->picture.record;
    if (record.tools) DSDisposeHandle(record.tools);
    record.tools = nullptr;
    record.toolCount = 0;
    record.hasReferences = true;
    if (DSSetHandleSizeOrNewHandle(&found->picture.stream, sizeof(int32_t)) == kErrNone)
        *reinterpret_cast<int32_t*>(*found->picture.stream) = 0;
}
void IEndPicture(int32_t picture) {
    const Image* found = ValidateImage(picture);
    if (!found) return;
    PictureRecord& record = *found->picture.record;
    if (!record.tools) return;
    record.toolCount = *reinterpret_cast<const int32_t*>(*record.tools);
    DSDisposeHandle(record.tools);
    record.tools = nullptr;
}
void IReleasePictRefs(UHandle stream) {
    const int32_t size = *reinterpret_cast<const int32_t*>(*stream);
    MemInputBuf buffer(*stream + sizeof size, static_cast<size_t>(size));
    BinDataReader in(&buffer, GetSwappingEndianizer());
    while (buffer.BytesLeft()) {
        const uint16_t opcode = in.ReadUInt16();
        const int32_t length = in.ReadInt32();
        const uint8_t* data = in.GetBytes(static_cast<size_t>(length));
        if (in.Status()) return;
        MemInputBuf record(data, static_cast<size_t>(length));
        BinDataReader fields(&record, GetSwappingEndianizer());
        if (opcode == kOpDrawScaled) fields.ReadBytes(nullptr, sizeof(Rect));
        if (opcode == kOpDrawImage || opcode == kOpDrawMasked || opcode == kOpDrawScaled)
            ReleaseReference(fields.ReadInt32());
        if (opcode == kOpDrawMasked) {
            fields.ReadBytes(nullptr, 32);
            const int32_t mask = fields.ReadInt32();
            if (Image* found = FindImage(mask)) found->flags &= static_cast<uint16_t>(~kMarked);
            ReleaseReference(mask);
        }
    }
}
