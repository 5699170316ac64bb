/*
 * Checks that paths turned into bytes and back stay the same, in memory and through streams.
 * Flatten and Unflatten wrap the two directions, and the expected bytes are written out: a
 * four-byte tag, a big-endian body length, then the kind and the names with their lengths. Damaged
 * data must be refused without touching the target path. The fuzz test joins both directions: a
 * path that could be read at all must survive another round trip.
 */
#include <cstring>

#include "FuzzTexts.h"
#include "mgcore/BinData.h"
#include "mgcore/MemoryManager.h"
#include "mgcore/PathTexts.h"
#include "mgcore/QXExcept.h"

using namespace std::string_literals;

namespace {

// The first call, with a null buffer, only gives the size; the second fills the buffer and must
// give the same number.
std::string Flatten(Path path) {
    std::string bytes(static_cast<size_t>(FFlattenPath(path, nullptr)), 0);
    EXPECT_EQ(static_cast<int32_t>(bytes.size()), FFlattenPath(path, reinterpret_cast<uint8_t*>(bytes.data())));
    return bytes;
}

int32_t Unflatten(const std::string& bytes, Path* path) {
    const std::vector<uint8_t> exact(bytes.begin(), bytes.end());  // a read past the end is found
    return FUnFlattenPathLen(exact.data(), path, static_cast<int32_t>(exact.size()));
}

TEST(FlattenedPathTest, BothFormsKeepEveryPath) {
    // The lengths are octal. "/usr/lib" has \14, that is 12: 4 bytes for kind and count, then 1 +
    // 3 for each name. The 256-letter name doesn't fit a one-byte length, so it takes the PTH2
    // form, whose body is 4 + 3 + 2 + 256 = 265 bytes, written \1\11. The s suffix keeps the zero
    // bytes in the strings.
    const struct {
        PathRef path;
        std::string bytes;
    } cases[] = {
        {P("/"), "PTH0\0\0\0\4\0\0\0\0"s},
        {PathRef(), "PTH0\0\0\0\4\0\2\0\0"s},
        {P("/usr/lib"), "PTH0\0\0\0\14\0\0\0\2\3usr\3lib"s},
        {P("../a"), "PTH0\0\0\0\7\0\1\0\2\0\1a"s},
        {PathRef("\\\\s\\h", PathRefFormatDos()), "PTH0\0\0\0\12\0\3\0\1\5\\\\s\\h"s},
        {P("/\xC3\xA4"), "PTH2\0\0\0\10abs \0\2\xC3\xA4"s},
        {P("x/" + std::string(256, 'n')), "PTH2\0\0\1\11rel \0\1x\1\0"s + std::string(256, 'n')},
    };
    for (const auto& c : cases) {
        const AutoPath path(c.path);
        EXPECT_EQ(c.bytes, Flatten(path));
        AutoPath read;
        // The reader must stop at the end of the path and return the bytes it used, without
        // counting "rest".
        EXPECT_EQ(static_cast<int32_t>(c.bytes.size()), Unflatten(c.bytes + "rest", read.Var()));
        EXPECT_EQ(c.path.Element(), static_cast<Path>(read)->Element());
    }
}

// Null differs from the root path "/" only in the body length, 0 instead of 4; four zero bytes
// follow in both, which makes 12.
TEST(FlattenedPathTest, ANullPathStaysNull) {
    EXPECT_EQ("PTH0\0\0\0\0\0\0\0\0"s, Flatten(nullptr));
    Path read = nullptr;
    EXPECT_EQ(12, FUnFlattenPath(reinterpret_cast<const uint8_t*>("PTH0\0\0\0\0\0\0\0\0"), &read));
    EXPECT_EQ(nullptr, read);
}

TEST(FlattenedPathTest, StreamsHoldPathsInTheirByteOrder) {
    const AutoPath path(P("/usr/\xC3\xA4"));
    for (const Endianizer* order : {GetSwappingEndianizer(), GetNonSwappingEndianizer()}) {
        PreflightOutputBuf counting;
        BinDataWriter counter(&counting, order);
        HandleOutputBuf bytes(0);
        BinDataWriter out(&bytes, order);
        // The counting buffer stores nothing, yet must arrive at the same size as the real one in
        // either byte order.
        EXPECT_EQ(counter.WritePath(path), out.WritePath(path));
        EXPECT_EQ(counting.Count(), bytes.Count());
        AutoDSHandle<> handle(bytes.ReleaseHandle(true));
        MemInputBuf buffer(*handle, bytes.Count());
        BinDataReader in(&buffer, order);
        AutoPath read;
        in.ReadPath(read.Var());
        EXPECT_EQ(0, in.Status());
        EXPECT_EQ(path.Get()->Element(), read.Get()->Element());
    }
}

TEST(FlattenedPathTest, TheOptionMakesAllPathsUTF8) {
    // With this option even plain ASCII gets the PTH2 form. The option is global, so it is set
    // back for the tests that follow.
    SetPathRefOption("utf8");
    EXPECT_EQ("PTH2\0\0\0\7abs \0\1a"s, Flatten(AutoPath(P("/a"))));
    SetPathRefOption("sysenc");
}

TEST(FlattenedPathTest, DamagedDataLeaveThePathAlone) {
    // The expected code is that of the stream reader. In "a name longer than the body" the body
    // has 6 bytes, which leaves one for the name, but the name claims 7. Enough bytes follow in
    // the data, so only a check against the body finds it.
    const struct {
        const char* what;
        std::string bytes;
        MgErr expected;
    } cases[] = {
        {"cut header", "PTH0\0\0\0"s, 74},
        {"unknown tag", "PTH3\0\0\0\4\0\0\0\0"s, 74},
        {"body longer than the data", "PTH0\0\0\0\x20\0\0\0\1\1a"s, 74},
        {"a huge body", "PTH0\xFF\xFF\xFF\xFF\0\0\0\1\1a"s, 74},
        {"a name longer than the body", "PTH0\0\0\0\6\0\0\0\1\7aaaaaaaaa"s, 74},
        {"more names than the body has", "PTH0\0\0\0\6\0\0\0\2\1aaaaaa"s, 74},
        {"a byte left over", "PTH2\0\0\0\10abs \0\1ax"s, 74},
        {"a negative length", "PTH1\0\0\0\10abs \x80\0ax"s, 74},
        {"a name longer than the count", "PTH1\0\0\0\7abs \0\2ax"s, 74},
        {"an unknown kind", "PTH2\0\0\0\4abc "s, 1},
        {"a count below the kind", "PTH2\0\0\0\0abs "s, 74},
    };
    for (const auto& c : cases) {
        AutoPath path(P("/kept"));
        const std::vector<uint8_t> exact(c.bytes.begin(), c.bytes.end());
        MemInputBuf in(exact.data(), exact.size());
        EXPECT_EQ(c.expected, UnflattenPathFromBuffer(&in, path.Var(), GetSwappingEndianizer())) << c.what;
        EXPECT_EQ("/kept", TextOf(*path));
        // The memory form reports damage as one more than the size of the data, a count that no
        // successful read can reach.
        EXPECT_EQ(static_cast<int32_t>(c.bytes.size()) + 1, Unflatten(c.bytes, path.Var())) << c.what;
    }
    AutoPath unknownType;
    // Kind 7 is read to its end, 4 + 4 + 6 = 14 bytes, but the result does not pass as a path.
    EXPECT_EQ(14, Unflatten("PTH0\0\0\0\6\0\7\0\1\1a"s, unknownType.Var()));
    EXPECT_EQ(0, FIsAPath(unknownType));
}

TEST(FlattenedPathTest, FuzzedBytesAndTextsMakePathsThatStay) {
    constexpr std::string_view kPieces[] = {"/", "//",   "\\",       "\\\\", "..", ".",   "~",       ":", "C:",
                                            "a", "b.vi", "\xC3\xA9", "\xFF", " ",  "%20", "<vilib>", "::"};
    constexpr const char* kFormats[] = {PathRefFormatUnix(),
                                        PathRefFormatDos(),
                                        PathRefFormatDisplay(),
                                        PathRefFormatPlatformIndependent(),
                                        PathRefFormatPlatformAgnostic(),
                                        PathRefFormatCommandLine()};
    // One sound sample for each of the tags PTH0, PTH2 and PTH1, so that damage reaches each
    // reader.
    const std::string sound[] = {Flatten(AutoPath(P("../a/bc"))), Flatten(AutoPath(P("/\xC3\xA4/b"))),
                                 "PTH1\0\0\0\10abs \0\2ab"s};
    Fuzz(5000, [&](FuzzRandom& random) {
        AutoPath read, again;
        if (random() % 2) {
            const std::string bytes = Damaged(sound[random() % 3], random);
            // More than the size means the damage was noticed, and there is no path to check.
            if (Unflatten(bytes, read.Var()) > static_cast<int32_t>(bytes.size())) return;
        } else {
            const std::string text = AnyText(kPieces, 8, random);
            // Text that a format refuses is no failure; TryMgErr turns the exception into a code
            // and the round ends.
            if (TryMgErr([&] { PathRef(text, kFormats[random() % 6]).CopyToPath(read.Var()); })) return;
        }
        if (!read.Get()) return;
        EXPECT_EQ(1, read.Get()->Validate(true));
        std::string shown;
        for (const char* format : kFormats) read.Get()->ToStringInFormat(&shown, format);
        TryMgErr([&] {  // there may be no way from one to the other
            const PathRef other = P(AnyText(kPieces, 4, random));
            read.Get()->Ordering(other, PathRef::kExactOrdered);
            other.GetRelativePathFromThisToThat(*read.Get(), PathRef::kExact);
        });
        // Whatever came out of damaged bytes or odd text must flatten to bytes that are read
        // completely and give an equal path.
        const std::string flat = Flatten(read);
        EXPECT_EQ(static_cast<int32_t>(flat.size()), Unflatten(flat, again.Var()));
        EXPECT_EQ(read.Get()->Element(), again.Get()->Element()) << shown;
    });
}

}  // namespace
