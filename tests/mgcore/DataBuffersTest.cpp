/*
 * Checks the buffers that read from and write to memory: inputs over plain bytes and over a long
 * string's handle, outputs into a fixed array, a plain handle and a long string's handle.
 * ReadSixBytes and WriteALot put different kinds through the same steps, so these kinds must
 * agree. Two rules run through the tests: a buffer that has failed stays failed, and a handle has
 * one owner at a time, the buffer or its user.
 */
#include "mgcore/DataBuffers.h"

#include <cstring>
#include <string>

#include "mgcore/MemoryManager.h"

namespace {

// The handle holds a 4-byte count and then the characters with no closing zero, so "abc" takes 7
// bytes. The caller owns it until a buffer takes it over.
LStrHandle NewText(const std::string& text) {
    auto handle = reinterpret_cast<LStrHandle>(DSNewHandle(4 + text.size()));
    (*handle)->cnt = static_cast<int32_t>(text.size());
    std::memcpy((*handle)->str, text.data(), text.size());
    return handle;
}

std::string Text(LStrHandle text) {
    return {reinterpret_cast<const char*>((*text)->str), size_t((*text)->cnt)};
}

// Reads by every way that GetBytes offers, over "abcdef".
void ReadSixBytes(InputBuf& in) {
    // Both results start with values that the reads must overwrite, so a GetBytes that leaves them
    // alone is noticed.
    MgErr err = kErrGeneric;
    size_t got = 9;
    EXPECT_EQ(6u, in.Size());
    EXPECT_EQ('a', *in.GetBytes(4, &err, nullptr, true));
    EXPECT_EQ(0u, in.Position()) << "peeking consumes nothing";
    EXPECT_EQ('a', *in.GetBytes(4, &err, &got));
    EXPECT_EQ(4u, got);
    EXPECT_EQ('e', *in.GetBytes(100, &err, &got)) << "a short read is allowed when the count is asked for";
    EXPECT_EQ(2u, got);
    // At the end, a caller who asks for the count gets 0 bytes and no error; one who doesn't, as
    // below, gets kErrPastEnd.
    EXPECT_EQ(nullptr, in.GetBytes(1, &err, &got));
    EXPECT_EQ(0u, got);
    EXPECT_EQ(kErrNone, err);
    EXPECT_EQ(nullptr, in.GetBytes(1, &err));
    EXPECT_EQ(kErrPastEnd, err);
    EXPECT_EQ(0u, in.Size());
}

TEST(DataBuffersTest, InputsHandOutTheirBytes) {
    MemInputBuf memory("abcdef", 6);
    ReadSixBytes(memory);
    LStrHandle text = NewText("abcdef");
    LStrInputBuf longString(&text);
    // The buffer took the handle over and cleared the caller's variable, so nobody disposes of it
    // twice.
    EXPECT_EQ(nullptr, text);
    ReadSixBytes(longString);
}

TEST(DataBuffersTest, AFailedInputGivesNothingMore) {
    MgErr err;
    MemInputBuf in("abcdef", 6);
    EXPECT_EQ(nullptr, in.GetBytes(SIZE_MAX, &err));
    // Six bytes are still unread, but the failure before this closes the quick way too.
    EXPECT_EQ(nullptr, in.TakeFast(1));
    EXPECT_EQ(nullptr, in.GetBytes(1, &err));
    EXPECT_EQ(kErrPastEnd, err);
}

TEST(DataBuffersTest, ALongStringInputGivesItsHandleBack) {
    LStrHandle text = NewText("abc");
    LStrInputBuf in(&text);
    // From here the handle is the test's again, which is why it is disposed of below. The input
    // has nothing left to read and answers kErrBadArg.
    text = in.ReleaseHandle();
    EXPECT_EQ("abc", Text(text));
    MgErr err;
    EXPECT_EQ(nullptr, in.GetBytes(1, &err));
    EXPECT_EQ(kErrBadArg, err);
    DSDisposeHandle(reinterpret_cast<UHandle>(text));

    LStrHandle none = nullptr;
    LStrInputBuf empty(&none);
    // A null handle is accepted by the constructor and reported by the first read, even one of 0
    // bytes.
    empty.GetBytes(0, &err);
    EXPECT_EQ(kErrBadArg, err);
}

TEST(DataBuffersTest, AFixedOutputRefusesWhatPassesItsEnd) {
    char bytes[4];
    MgErr err;
    StaticOutputBuf out(bytes, sizeof bytes);
    EXPECT_EQ(static_cast<void*>(bytes), out.Reserve(3, &err));
    // 3 bytes are taken, and 3 + SIZE_MAX wraps around to 2, which would seem to fit into 4. The
    // limit must be checked without that sum.
    EXPECT_EQ(nullptr, out.Reserve(SIZE_MAX, &err));
    EXPECT_EQ(kErrPastEnd, err);
    EXPECT_EQ(nullptr, out.Reserve(1, &err)) << "the error stays";
    EXPECT_EQ(3u, out.Count());
}

// Writes 300 times 100 bytes, so that the output grows many times.
std::string WriteALot(OutputBuf& out) {
    std::string expected;
    // The bytes of a piece follow from its number, so a piece that is lost or misplaced in growing
    // shows up. An error comes back as a text that can't equal the output, which puts its code
    // into the failure message.
    for (int i = 0; i < 300; i++) {
        const std::string piece(100, static_cast<char>(i));
        MgErr err;
        uint8_t* bytes = out.Reserve(piece.size(), &err);
        if (!bytes) return "error " + std::to_string(err);
        std::memcpy(bytes, piece.data(), piece.size());
        expected += piece;
    }
    return expected;
}

TEST(DataBuffersTest, AHandleOutputGrowsAndIsCutToItsBytes) {
    HandleOutputBuf out(10);
    const std::string expected = WriteALot(out);
    // With true the handle leaves the buffer, cut from its spare room to the 30000 bytes written,
    // and AutoDSHandle disposes of it.
    AutoDSHandle<> handle(out.ReleaseHandle(true));
    ASSERT_TRUE(handle);
    EXPECT_EQ(expected, std::string(reinterpret_cast<char*>(*handle), DSGetHandleSize(handle.Get())));
    MgErr err;
    EXPECT_EQ(nullptr, out.Reserve(1, &err));
    EXPECT_EQ(kErrBadArg, err) << "the handle is gone";
    EXPECT_EQ(nullptr, out.ReleaseHandle(true));
}

TEST(DataBuffersTest, ALongStringOutputGoesOnAfterItsHandleWasLookedAt) {
    LStrOutputBuf out(0);
    std::string expected = WriteALot(out);
    // With false the buffer keeps the handle, so it must not be disposed of here and writing can
    // go on.
    EXPECT_EQ(expected, Text(out.ReleaseHandle(false)));
    expected += WriteALot(out);
    AutoDSHandle<LStrHandle> text(out.ReleaseHandle(true));
    EXPECT_EQ(expected, Text(text.Get()));
    EXPECT_EQ(int64_t(4 + expected.size()), DSGetHandleSize(*text.UVar()));
}

TEST(DataBuffersTest, ALongStringOutputWritesOverAGivenHandle) {
    // Capacities below and above the 3 bytes written. The count must become 3 in each case, or the
    // rest of the 8 old characters would show.
    for (size_t capacity : {0, 2, 100}) {
        MgErr err;
        LStrOutputBuf out(NewText("old text"), capacity);
        std::memcpy(out.Reserve(3, &err), "new", 3);
        AutoDSHandle<LStrHandle> text(out.ReleaseHandle(true));
        EXPECT_EQ("new", Text(text.Get())) << capacity;
    }
}

TEST(DataBuffersTest, ALongStringOutputRefusesWhatItsCountCannotHold) {
    MgErr err;
    LStrOutputBuf out(100);
    // The sum is made in size_t, giving 2147483648, one more than the signed 32-bit count of a
    // long string can hold.
    EXPECT_EQ(nullptr, out.Reserve(size_t{INT32_MAX} + 1, &err));
    EXPECT_EQ(kErrPastEnd, err);
    EXPECT_EQ(nullptr, out.ReleaseHandle(true));
    // Room for the 4-byte count on top of SIZE_MAX would wrap around to 3. The constructor can't
    // return an error, so the first Reserve does.
    LStrOutputBuf huge(SIZE_MAX);
    EXPECT_EQ(nullptr, huge.Reserve(1, &err));
    EXPECT_EQ(kErrNoMemory, err);
}

}  // namespace
