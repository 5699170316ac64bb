/*
 * Checks the unpacking of zlib data that follow their unpacked size, into strings, plain memory
 * and an output buffer. Compressed() makes the blocks and can be told a false size, which is how
 * the tests tell the strict routine from the lenient one.
 */
#include "mgcore/ZUncompress.h"

#include <zlib.h>

#include "Texts.h"
#include "mgcore/ConfigManager.h"
#include "mgcore/DataBuffers.h"

static std::string Compressed(const std::string& text, size_t size) {
    std::string out(compressBound(text.size()), '\0');
    uLongf length = out.size();
    compress(reinterpret_cast<Bytef*>(out.data()), &length, reinterpret_cast<const Bytef*>(text.data()), text.size());
    std::string head;
    // The size goes first as four bytes, highest first: 5 becomes 00 00 00 05. It is the caller's
    // number and need not match the text.
    for (int shift = 24; shift >= 0; shift -= 8) head += static_cast<char>(size >> shift);
    return head + out.substr(0, length);
}

TEST(ZUncompress, Strings) {
    const std::string text(100000, 'x');
    // For 3 real bytes and a size of 5 the lenient call fills up with zeros; for a size of 2 the
    // text does not fit and it returns 1. Of the last two blocks one holds no zlib stream and the
    // other is shorter than the size field, so both calls refuse them.
    const struct {
        std::string block;
        MgErr checked, unchecked;
        std::string unpacked;  // without the check
    } kCases[] = {
        {Compressed(text, text.size()), 0, 0, text},
        {Compressed("", 0), 0, 0, "(null)"},
        {Compressed("abc", 5), 74, 0, std::string("abc\0\0", 5)},
        {Compressed("abc", 2), 74, 1, ""},
        {std::string("\0\0\0\5????", 8), 74, 74, ""},
        {"abc", 74, 74, ""},
    };
    for (const auto& test : kCases) {
        const LongText block(test.block);
        LongText out, lenient;
        EXPECT_EQ(test.checked, ZUncompressLStr(block.Get(), out.Var())) << test.block.size();
        EXPECT_EQ(test.unchecked, ZUncompressLStrNoSizeCheck(block.Get(), lenient.Var())) << test.block.size();
        EXPECT_EQ(test.checked ? "(null)" : test.unpacked, out.Str());
        EXPECT_EQ(test.unchecked ? "(null)" : test.unpacked, lenient.Str());
    }
    EXPECT_EQ(1, ZUncompressLStr(nullptr, nullptr));
}

TEST(ZUncompress, ASizeThatCannotBeTakesNoMemory) {
    // So few bytes cannot unpack to nearly 4 GB, as deflate shrinks data at most about 1032 times.
    const std::string block = Compressed("abc", 0xFFFFFFF0);
    uint8_t* out = nullptr;
    uint32_t size = 0;
    EXPECT_EQ(74, ZUncompressData(block.data(), block.size(), &out, &size));
    EXPECT_FALSE(out);
    const std::string zeros = Compressed(std::string(100000, '\0'), 100000);
    EXPECT_EQ(74, ZUncompressData(zeros.data(), zeros.size(), &out, &size, 99999)) << "nobody needs as much";
    EXPECT_FALSE(out);
}

TEST(ZUncompress, IntoABuffer) {
    const std::string block = Compressed("hello", 5), empty = Compressed("", 0);
    const auto unpack = [](const std::string& bytes, std::string* text) {
        AutoDSHandle<> handle(DSNewHandle(bytes.size()));
        std::memcpy(*handle, bytes.data(), bytes.size());
        HandleOutputBuf out(16);
        const MgErr err = ZDecompressToOutputBuf(handle.Get(), out);
        const AutoDSHandle<> result(out.ReleaseHandle(true));
        text->assign(reinterpret_cast<char*>(*result), DSGetHandleSize(result.Get()));
        return err;
    };
    std::string text;
    EXPECT_EQ(0, unpack(block, &text));
    EXPECT_EQ("hello", text);
    // Empty data are an error here, while ZUncompressLStr accepts the same block.
    EXPECT_EQ(1, unpack(empty, &text));
}
