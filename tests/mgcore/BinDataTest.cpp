/*
 * Checks that a writer and a reader agree on one binary layout, byte for byte, while the buffers
 * beneath them are exchanged: one that only counts, fixed memory, a growing text and one that
 * hands out limited blocks. A shared constant holds the expected big-endian bytes, which one test
 * produces and another takes apart in the same order. The rest is about failure: the first error
 * sticks to a reader or writer, later calls yield nothing, and absurd lengths are refused.
 */
#include "mgcore/BinData.h"

#include <cstring>
#include <string>

#include "mgcore/MemoryManager.h"

using namespace std::string_literals;

namespace {

// Lengths stand in literals of their own because a hex escape runs on through hex digits:
// "\x03abc" would be one escape. The constant has 88 bytes; the terminator that sizeof also counts
// is left out by the tests.
constexpr char kAllValuesBigEndian[] =
    "\xFE"              // uint8
    "\xFE"              // int8
    "\xFF\xFE"          // int16
    "\x12\x34"          // uint16
    "\x00\x00\x01\x02"  // int32
    "\xFF\xFF\xFF\xFE"  // uint32
    "\xFF\xFF\xFF\xFF\xFF\xFF\xFF\xFE"
    "\x01\x02\x03\x04\x05\x06\x07\x08"
    "PTH0"
    "\xBF\x80\x00\x00"  // -1.0f
    "\x3F\xF0\x00\x00\x00\x00\x00\x00"
    "\x3F\xFF\0\0\0\0\0\0\0\0\0\0\0\0\0\0"
    "\x01"  // Boolean
    "\0"    // alignment to 4
    "\x03"
    "abc"  // short text, alignment 2
    "\x02"
    "de\0"  // short text, alignment 4
    "\x00\x00\x00\x05"
    "hello"
    "\x00\x00\x00\x00"  // empty long text
    "raw";

// Returns the sum of what the writes returned.
size_t WriteAllValues(BinDataWriter& out) {
    // Laid out as an LStr in memory: a four-byte count in the machine's own little-endian order,
    // then the text. Writing has to turn the count round to 00 00 00 05.
    uint8_t longText[] = "\5\0\0\0hello";
    size_t size = out.WriteUInt8(254) + out.WriteInt8(-2) + out.WriteInt16(-2) + out.WriteUInt16(0x1234);
    size += out.WriteInt32(258) + out.WriteUInt32(0xFFFFFFFE) + out.WriteInt64(-2);
    size += out.WriteUInt64(0x0102030405060708) + out.WriteFourCC(FourCC("PTH0"));
    // The Boolean ends at offset 63, so aligning to 4 adds one byte, which counts towards the sum
    // as well.
    size += out.WriteFloat32(-1) + out.WriteFloat64(1) + out.WriteFloatExt(1) + out.WriteBool(1) + out.Align(4);
    // The alignment of a short text covers its length byte too: "abc" takes 4 bytes and needs no
    // padding, "de" takes 3 and gets one zero.
    size += out.WritePStrString("abc", 2) + out.WritePStr(reinterpret_cast<ConstPStr>("\2de"), 4);
    size += out.WriteLStr(reinterpret_cast<LStr*>(longText)) + out.WriteLStrString("") + out.WriteBytes("raw", 3);
    return size;
}

TEST(BinDataTest, WritesEveryKindOfValueAndCountsItAlike) {
    const std::string expected(kAllValuesBigEndian, sizeof kAllValuesBigEndian - 1);
    // Counting first gives the exact size for the fixed buffer below. If the two passes differed
    // by a byte, the second would run out of room or leave a '?' behind.
    PreflightOutputBuf sizing;
    BinDataWriter counter(&sizing, GetSwappingEndianizer());
    EXPECT_EQ(expected.size(), WriteAllValues(counter));
    EXPECT_EQ(expected.size(), sizing.Count());

    std::string bytes(sizing.Count(), '?');
    StaticOutputBuf fixed(bytes.data(), bytes.size());
    BinDataWriter out(&fixed, GetSwappingEndianizer());
    EXPECT_EQ(expected.size(), WriteAllValues(out));
    EXPECT_EQ(kErrNone, out.Status());
    EXPECT_EQ(expected, bytes);
}

TEST(BinDataTest, ReadsEveryKindOfValue) {
    MemInputBuf buffer(kAllValuesBigEndian, sizeof kAllValuesBigEndian - 1);
    BinDataReader in(&buffer, GetSwappingEndianizer());
    EXPECT_EQ(254, in.ReadUInt8());
    EXPECT_EQ(-2, in.ReadInt8());
    EXPECT_EQ(-2, in.ReadInt16());
    EXPECT_EQ(0x1234, in.ReadUInt16());
    EXPECT_EQ(258, in.ReadInt32());
    EXPECT_EQ(0xFFFFFFFE, in.ReadUInt32());
    EXPECT_EQ(-2, in.ReadInt64());
    EXPECT_EQ(0x0102030405060708u, in.ReadUInt64());
    EXPECT_EQ(FourCC("PTH0"), in.ReadFourCC());
    EXPECT_EQ(-1.0f, in.ReadFloat32());
    EXPECT_EQ(1.0, in.ReadFloat64());
    EXPECT_EQ(1.0L, in.ReadFloatExt());
    EXPECT_EQ(1, in.ReadBool());
    // Skips the padding byte after the Boolean; otherwise it would be taken for the length of an
    // empty short text. Reads must name the same alignments as the writes did.
    in.Align(4);
    std::string text;
    in.ReadPStrString(text, 2);
    EXPECT_EQ("abc", text);
    uint8_t shortText[256];
    in.ReadPStr(shortText, 4);
    EXPECT_EQ(0, std::memcmp("\2de", shortText, 3));
    AutoDSHandle<LStrHandle> longText(in.ReadLStrHandle());
    ASSERT_TRUE(longText);
    EXPECT_EQ(0, std::memcmp("\5\0\0\0hello", *longText, 9));
    // An empty long text comes back as a null handle without an error, so null alone does not tell
    // a caller that reading failed; the status does.
    EXPECT_EQ(nullptr, in.ReadLStrHandle());
    // Without a destination the bytes are skipped: "ra" goes by and 'w' is next.
    in.ReadBytes(nullptr, 2);
    EXPECT_EQ('w', *in.GetBytes(1));
    EXPECT_EQ(kErrNone, in.Status());
}

TEST(BinDataTest, LittleEndianNumbersStandAsInMemory) {
    MemInputBuf buffer("\2\1\4\3\2\1\0\0\xF0\x3F", 10);
    BinDataReader in(&buffer, GetNonSwappingEndianizer());
    EXPECT_EQ(0x0102, in.ReadInt16());
    EXPECT_EQ(0x01020304u, in.ReadUInt32());
}

TEST(BinDataTest, TheFirstErrorStaysAndEmptiesWhatFollows) {
    // One byte less than an int32 needs. The read gives 0, not a number made of the bytes that
    // were there.
    MemInputBuf buffer("\0\0\0", 3);
    BinDataReader in(&buffer, GetSwappingEndianizer());
    EXPECT_EQ(0, in.ReadInt32());
    EXPECT_EQ(kErrPastEnd, in.Status());
    // A later error must not hide the first, which tells where things went wrong.
    in.SetStatus(kErrGeneric);
    EXPECT_EQ(kErrPastEnd, in.Status());
    EXPECT_EQ(0, in.ReadUInt8());
    EXPECT_EQ(0.0L, in.ReadFloatExt());
    char bytes[] = "old";
    // The destination is cleared even after an error, so callers who check the status only at the
    // end never work with stale contents.
    in.ReadBytes(bytes, 3);
    EXPECT_EQ("\0\0\0"s, std::string(bytes, 3));
    std::string text = "old";
    in.ReadPStrString(text, 1);
    EXPECT_EQ("", text);
    EXPECT_EQ(nullptr, in.GetBytes(1));

    BinDataReader other(&buffer, GetSwappingEndianizer());
    EXPECT_EQ(kErrPastEnd, other.Status()) << "the buffer's error";
}

// A count is weighed against the bytes left before memory is taken for it. 3000000 with 100 bytes
// left is refused outright and leaves the text empty. 1000000 is let through, so the text gets its
// full length, but running out of bytes then leaves it all zeros with a different error.
TEST(BinDataTest, RefusesLongTextsThatCannotBeRight) {
    const std::string rest(100, 'x');
    const struct {
        const char* what;
        std::string count;
        size_t length;
        MgErr expected;
    } cases[] = {
        {"negative", "\xFF\xFF\xFF\xFF"s, 0, kErrBadFlattened},
        {"3000000 with 100 bytes left", "\x00\x2D\xC6\xC0"s, 0, kErrBadFlattened},
        {"1000000 with 100 bytes left", "\x00\x0F\x42\x40"s, 1000000, kErrPastEnd},
        {"count cut short", "\0\0"s, 0, kErrPastEnd},
    };
    for (const auto& c : cases) {
        // A count cut short gets no bytes after it, since these would complete it.
        const std::string bytes = c.count.size() < 4 ? c.count : c.count + rest;
        MemInputBuf buffer(bytes.data(), bytes.size());
        BinDataReader in(&buffer, GetSwappingEndianizer());
        std::string text = "old";
        in.ReadLStrString(text);
        EXPECT_EQ(std::string(c.length, '\0'), text) << c.what;
        EXPECT_EQ(c.expected, in.Status()) << c.what;

        MemInputBuf again(bytes.data(), bytes.size());
        BinDataReader handles(&again, GetSwappingEndianizer());
        AutoDSHandle<LStrHandle> handle(handles.ReadLStrHandle());
        EXPECT_EQ(c.length, handle ? size_t((*handle)->cnt) : 0) << c.what;
        EXPECT_EQ(c.expected, handles.Status()) << c.what;
    }
}

TEST(BinDataTest, ReadsLargeTextsThatAreThere) {
    // The same length that is refused above with 100 bytes left; here the bytes exist, so it must
    // pass.
    const std::string expected(3000000, 'x');
    LStrOutputBuf buffer(0);
    BinDataWriter out(&buffer, GetSwappingEndianizer());
    EXPECT_EQ(3000004u, out.WriteLStrString(expected));
    LStrHandle written = buffer.ReleaseHandle(true);
    LStrInputBuf bytes(&written);
    BinDataReader in(&bytes, GetSwappingEndianizer());
    std::string text;
    in.ReadLStrString(text);
    // EXPECT_EQ would print both texts, three million characters each, on failure.
    EXPECT_TRUE(expected == text);
    EXPECT_EQ(kErrNone, in.Status());
}

// Hands out its bytes only through GetBytes, as a buffer over a file does, and at most 65536 at a time.
class FetchingInputBuf final : public InputBuf {
public:
    explicit FetchingInputBuf(const std::string& bytes) : m_bytes(bytes), m_in(bytes.data(), bytes.size()) {}
    const uint8_t* GetBytes(size_t count, MgErr* error, size_t* got, bool peek) override {
        // Checked on every fetch, so a reader that asks for a long block at once fails here even
        // if the bytes arrive intact.
        EXPECT_LE(count, 65536u);
        return m_in.GetBytes(count, error, got, peek);
    }
    uint64_t Position() const override { return m_in.Position(); }
    uint64_t Size() const override { return m_in.Size(); }

private:
    std::string m_bytes;
    MemInputBuf m_in;
};

TEST(BinDataTest, FetchesLongBlocksInSteps) {
    std::string expected(200000, ' ');
    // i * 7 alone repeats every 256 bytes, which would make blocks of 65536 look alike. Adding i /
    // 1000 makes them differ, so a repeated or swapped block is noticed.
    for (size_t i = 0; i < expected.size(); i++) expected[i] = static_cast<char>(i * 7 + i / 1000);
    FetchingInputBuf buffer(expected);
    BinDataReader in(&buffer, GetSwappingEndianizer());
    // 199998 bytes take at least four fetches. The two bytes left over are for the skip below,
    // which must stop at the end with an error however large its count is.
    std::string bytes(expected.size() - 2, '?');
    in.ReadBytes(bytes.data(), bytes.size());
    EXPECT_TRUE(expected.compare(0, bytes.size(), bytes) == 0);
    in.ReadBytes(nullptr, SIZE_MAX);
    EXPECT_EQ(kErrPastEnd, in.Status());
}

TEST(BinDataTest, WritesNothingAfterAnError) {
    // Room for the four bytes of the count and two of the three letters. The count stays in the
    // buffer, yet the call returns 0.
    char bytes[6];
    StaticOutputBuf buffer(bytes, sizeof bytes);
    BinDataWriter out(&buffer, GetSwappingEndianizer());
    EXPECT_EQ(0u, out.WriteLStrString("abc")) << "the count fits, the text does not";
    // One byte would still fit; it is the earlier error that keeps it out.
    EXPECT_EQ(0u, out.WriteUInt8(1));
    EXPECT_EQ(kErrPastEnd, out.Status());
    EXPECT_EQ(4u, buffer.Count());

    PreflightOutputBuf sizing;
    BinDataWriter other(&sizing, GetSwappingEndianizer());
    // Refused before even the count is written, so the buffer stays at 0.
    const LStr negative = {-1, {0}};
    EXPECT_EQ(0u, other.WriteLStr(&negative));
    EXPECT_EQ(kErrBadFlattened, other.Status());
    EXPECT_EQ(0u, sizing.Count());
}

TEST(BinDataTest, SizesAPartThroughAnotherBuffer) {
    LStrOutputBuf real(0);
    BinDataWriter out(&real, GetSwappingEndianizer());
    PreflightOutputBuf sizing;
    // Setting a buffer returns the one before, which has to be put back afterwards. What is
    // written in between is only measured and never reaches the real buffer.
    OutputBuf* previous = out.SetOutputBuf(&sizing);
    out.WriteInt64(1);
    EXPECT_EQ(&sizing, out.SetOutputBuf(previous));
    EXPECT_EQ(8u, sizing.Count());
    EXPECT_EQ(0u, real.Count());
}

}  // namespace
