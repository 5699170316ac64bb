/*
 * Unpacks blocks that carry their uncompressed size in front of a zlib stream. Each entry point
 * checks its arguments and wraps the bytes in a Block, which reads that size and finds the stream.
 * The target is then allocated from the stated size, and Unfold lets zlib fill it and turns zlib's
 * result into an engine error. The entry points differ in where the data end up (handle, malloc
 * memory, output buffer or string) and in whether a stream shorter than stated is accepted.
 */
#include "mgcore/ZUncompress.h"

#include <zlib.h>

#include <algorithm>
#include <cstdlib>
#include <cstring>

#include "mgcore/DataBuffers.h"
#include "mgcore/DebugStream.h"
#include "mgcore/Endianizer.h"
#include "mgcore/MemoryManager.h"
#include "mgcore/Settings.h"
#include "mgcore/Strings.h"

namespace {

constexpr size_t kSizeField = 4;
// The best compression of a zlib stream.
constexpr uint64_t kMostPerByte = 1032, kMostAtOnce = 65536;

// Only points into the caller's bytes, which must therefore outlive it.
struct Block {
    uint32_t size = 0;  // the size of the uncompressed data
    const uint8_t* stream = nullptr;
    size_t streamSize = 0;

    Block(const void* bytes, size_t length) {
        // Too short for the size field: stream stays null, which SizeIsPossible and UnfoldToHandle
        // take as damaged.
        if (length < kSizeField) return;
        size = GetSwappingEndianizer()->Get32(bytes);
        stream = static_cast<const uint8_t*>(bytes) + kSizeField;
        streamSize = length - kSizeField;
    }
    // Stops a damaged size field from causing a huge allocation. A stream of 10 bytes may claim up
    // to 1032 * 10 + 65536 = 75856 bytes.
    bool SizeIsPossible() const { return stream && size <= kMostPerByte * streamSize + kMostAtOnce; }
};

enum SizeCheck { kNoSizeCheck, kCheckSize };

// Uncompresses the block to out, which has room for the size that the block tells.
MgErr Unfold(const Block& block, uint8_t* out, SizeCheck check, const char* who) {
    uLongf length = block.size;
    uint8_t nothing;  // stands for an empty input, since zlib takes no null
    const int result = uncompress(out ? out : &nothing, &length, block.stream, block.streamSize);
    switch (result) {
        case Z_OK:
            // zlib has set length to what it really wrote. If the block tells 100 and the stream
            // holds 80, the checked call fails, and the unchecked one succeeds.
            if (check == kNoSizeCheck || length == block.size) return kErrNone;
            DbgMsg(kDWarn) << who << ": Corrupt data - wrong size";
            return kErrPastEnd;
        case Z_MEM_ERROR:
            return kErrNoMemory;
        case Z_DATA_ERROR:
            return kErrPastEnd;
        // The stream holds more than the block tells, so the output filled up before the end.
        case Z_BUF_ERROR:
            if (check == kNoSizeCheck) return kErrBadArg;
            DbgMsg(kDWarnInternal) << who << ": uncompress returned a Z_BUF_ERROR";
            return kErrPastEnd;
        default:
            DbgMsg(kDWarnInternal) << who << ": unknown error returned by zlib uncompress";
            return kErrPastEnd;
    }
}

MgErr UnfoldToHandle(const Block& block, UHandle* out, SizeCheck check) {
    *out = nullptr;
    if (!block.stream || (check == kCheckSize && !block.SizeIsPossible())) return kErrPastEnd;
    // Cleared memory supplies the zeros behind a stream that is shorter than stated. The handle is
    // freed on each early return, until Release gives it to the caller.
    AutoDSHandle<UHandle> handle(DSNewHClr(block.size));
    if (!handle) return kErrNoMemory;
    if (MgErr err = Unfold(block, *handle, check, "ZUncompressData")) return err;
    *out = handle.Release();
    return kErrNone;
}

MgErr UnfoldLStr(LStrHandle compressed, LStrHandle* text, SizeCheck check) {
    if (!compressed || !*compressed || !text) return kErrBadArg;
    const Block block((*compressed)->str, static_cast<size_t>((*compressed)->cnt));
    // The length of a string is a signed 32-bit number, so a greater size is refused before memory
    // is taken for it.
    if (block.size > INT32_MAX) return kErrPastEnd;
    AutoDSHandle<UHandle> bytes;
    if (MgErr err = UnfoldToHandle(block, bytes.Var(), check)) return err;
    return LStrFromPtr(text, static_cast<int32_t>(block.size), *bytes);
}

}  // namespace

MgErr ZUncompressDataToHandle(UHandle block, UHandle* out, bool checkSize) {
    if (!block || !*block || !out) return kErrBadArg;
    return UnfoldToHandle(Block(*block, DSGetHandleSize(block)), out, checkSize ? kCheckSize : kNoSizeCheck);
}

MgErr ZUncompressData(const void* bytes, size_t size, uint8_t** out, uint32_t* outSize, uint32_t most) {
    if (!bytes || !out || !outSize) return kErrBadArg;
    const Block block(bytes, size);
    *out = nullptr;
    *outSize = block.size;
    if (!block.SizeIsPossible() || block.size > most) return kErrPastEnd;
    // At least one byte, so that a null pointer can only mean that memory ran out, even for a size
    // of 0.
    auto* unfolded = static_cast<uint8_t*>(malloc(std::max<size_t>(block.size, 1)));
    if (!unfolded) return kErrNoMemory;
    const MgErr err = Unfold(block, unfolded, kCheckSize, "ZUncompressData");
    if (err)
        free(unfolded);
    else
        *out = unfolded;
    return err;
}

MgErr ZDecompressToOutputBuf(UHandle handle, OutputBuf& out) {
    if (!handle || !*handle) return kErrBadArg;
    const Block block(*handle, DSGetHandleSize(handle));
    if (!block.size || !block.streamSize) return kErrBadArg;
    if (!block.SizeIsPossible()) return kErrPastEnd;
    MgErr err = kErrNone;
    // The data are unpacked straight into the buffer's own room, without a copy in between.
    uint8_t* room = out.Reserve(block.size, &err);
    if (err || !room) return err;
    return Unfold(block, room, kCheckSize, "ZDecompressToOutputBuf");
}

MgErr ZUncompressLStr(LStrHandle compressed, LStrHandle* text) {
    return UnfoldLStr(compressed, text, kCheckSize);
}

MgErr ZUncompressLStrNoSizeCheck(LStrHandle compressed, LStrHandle* text) {
    return UnfoldLStr(compressed, text, kNoSizeCheck);
}

int32_t GetZCompressLevel() {
    // A setting of 12 gives 9. A setting of -1 gives 0, so zlib's code for its default level can't
    // get through.
    return std::clamp(GetSetting("ZCompressLevel"), 0, 9);
}
