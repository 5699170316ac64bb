/*
 * Writes small images as PNG and JPEG, in memory and in files, and reads them back. PNG has to
 * return the same bytes, while JPEG loses detail and is checked against limits. Wrong arguments
 * and damaged files have to be refused. The PNG functions return an error code with kErrNone for
 * success, but the JPEG functions return 1 for success and 0 for failure.
 */
#include "QXManager/ImageFiles.h"

#include <gtest/gtest.h>

#include <cstring>

#include "DebugCapture.h"
#include "TempFolder.h"
#include "mgcore/MemoryManager.h"

namespace {

using namespace std::string_literals;
using Bytes = std::vector<uint8_t>;

// Reads a PNG in two passes: the first gets the size of the image without buffers, the second
// fills the pixels and colors. If the first fails, err keeps its error and pixels stays empty.
struct Read {
    MgErr err;
    PNGInfo info = {};
    Bytes pixels;
    std::vector<uint32_t> colors = std::vector<uint32_t>(256);

    explicit Read(const std::string& png) {
        err = ReadPNG(png, &info, nullptr, nullptr);
        if (err) return;
        pixels.resize(size_t{info.rowBytes} * info.height);
        err = ReadPNG(png, &info, pixels.data(), colors.data());
    }
};

TEST(PNGTest, WhatIsWrittenIsRead) {
    const uint32_t colors[] = {0xFF0000, 0x00FF00, 0x123456};
    const struct {
        int32_t depth;
        uint32_t width, colorCount;
        // Two rows with their padding. The padding is 0 because whole rows are compared: 9 pixels
        // of one bit take two bytes, and 3 pixels of 8 bits take four. In the 32-bit case a pixel
        // with alpha 0 must keep its 7, 8, 9.
        Bytes pixels;
    } cases[] = {
        {1, 9, 2, {0xA5, 0x80, 0x5A, 0}},
        {4, 3, 3, {0x12, 0x00, 0x01, 0x20}},
        {8, 3, 3, {0, 1, 2, 0, 2, 1, 0, 0}},
        {24, 1, 0, {1, 2, 3, 4, 5, 6}},
        {32, 2, 0, {0x80, 1, 2, 3, 0xFF, 4, 5, 6, 0, 7, 8, 9, 1, 0, 0, 0}},
    };
    for (const auto& c : cases) {
        std::string png;
        ASSERT_EQ(kErrNone, WritePNG(&png, -1, c.width, 2, c.depth, c.pixels.data(), c.colorCount ? colors : nullptr,
                                     c.colorCount));
        const Read read(png);
        EXPECT_EQ(kErrNone, read.err) << c.depth;
        EXPECT_EQ(c.depth, read.info.depth);
        EXPECT_EQ(c.width, read.info.width);
        EXPECT_EQ(c.pixels, read.pixels) << c.depth;
        // The table read back has room for every index of the depth: three colors written with 4
        // bits come back as 16. Only those written are compared.
        EXPECT_EQ(c.colorCount ? 1u << c.depth : 0, read.info.colorCount);
        for (uint32_t i = 0; i < c.colorCount; i++) EXPECT_EQ(colors[i], read.colors[i]);
    }
}

TEST(PNGTest, WrongRequestsAndFilesAreRefused) {
    const uint32_t colors[17] = {};
    const uint8_t pixels[8] = {};
    std::string png = "kept";
    DebugCapture capture;
    // Four bits can address 16 colors, so 17 are one too many.
    EXPECT_EQ(kErrBadArg, WritePNG(&png, -1, 1, 1, 4, pixels, colors, 17));
    EXPECT_TRUE(capture.Has(kDPrintf, "Wrong color table size"));
    EXPECT_EQ(kErrBadArg, WritePNG(&png, -1, 1, 1, 8, pixels, nullptr, 0));
    EXPECT_EQ(kErrBadArg, WritePNG(&png, -1, 1, 1, 5, pixels, colors, 1));
    EXPECT_EQ(kErrBadArg, WritePNG(&png, -1, 0, 1, 8, pixels, colors, 1));
    // A refused request leaves the output string as it was.
    EXPECT_EQ("kept", png);

    ASSERT_EQ(kErrNone, WritePNG(&png, 9, 1, 2, 24, pixels, nullptr, 0));
    EXPECT_EQ(kErrIO, Read("GIF89a, not a PNG").err);
    EXPECT_EQ(16, Read("\x8AMNG\r\n\x1A\n"s).err);
    // Starts after the signature of 8 bytes, so each of these is recognized as a PNG but is
    // incomplete, even when just its last byte is gone.
    for (size_t size = 8; size < png.size(); size++) EXPECT_EQ(kErrBadArg, Read(png.substr(0, size)).err) << size;
    std::string damaged = png;
    // The signature has 8 bytes, the header chunk 25, and the length and type of the next chunk
    // another 8, so that chunk's data start at 41.
    damaged[45] ^= 0x40;  // in the compressed pixels
    EXPECT_EQ(kErrBadArg, Read(damaged).err);
}

TEST(PNGTest, FilesAndMemoryGoBothWays) {
    const TempFolder folder;
    const std::string name = folder / "image.png";
    const uint8_t pixels[] = {1, 2, 3};
    ASSERT_EQ(kErrNone, QXImageToPNG(name.c_str(), -1, 1, 1, 24, pixels, nullptr, 0));
    uint32_t width, height, rowBytes, count;
    uint16_t depth;
    uint8_t read[3] = {};
    ASSERT_EQ(kErrNone, PNGToQXImage(name.c_str(), &width, &height, &depth, &rowBytes, read, nullptr, 0));
    EXPECT_EQ(0, memcmp(pixels, read, 3));
    EXPECT_EQ(kErrIO, PNGToQXImagePreflight((name + "x").c_str(), &width, &height, &depth, &rowBytes, 0));

    // One byte is too small for any PNG, so the handle has to be resized. It may move then, and is
    // dereferenced only after the call.
    UHandle png = DSNewHandle(1);
    uint32_t size;
    ASSERT_EQ(kErrNone, QXImageDataToPNGHandle(png, -1, 1, 1, 24, pixels, nullptr, 0, &size));
    EXPECT_EQ(size, static_cast<uint32_t>(DSGetHandleSize(png)));
    ASSERT_EQ(kErrNone, PNGGetImageInfoFromMem(*png, &width, &height, &depth, &rowBytes, &count, 0));
    EXPECT_EQ(24, depth);
    DSDisposeHandle(png);
}

TEST(JPEGTest, WhatIsWrittenLooksTheSame) {
    const TempFolder folder;
    const std::string name = folder / "image.jpg";
    const uint32_t colors[] = {0x00FF00, 0xFF0000};  // which one bit doesn't use
    Bytes bits(16 * 2);
    // The edge is at column 8, between two JPEG blocks of 8 by 8 pixels. Each block has a single
    // color, which keeps the loss within the narrow limits below.
    for (size_t v = 0; v < 16; v++) bits[2 * v] = 0xFF;  // the left half is black
    ASSERT_EQ(1, QXImageToJPEG(name.c_str(), 100, 16, 16, 1, bits.data(), colors));
    uint32_t width;
    int32_t height;
    ASSERT_EQ(1, JPEGToQXImagePreflight(name.c_str(), &width, &height));
    ASSERT_EQ(16u, width);
    ASSERT_EQ(16, height);
    Bytes pixels(16 * 16 * 3);
    ASSERT_EQ(1, JPEGToQXImage(name.c_str(), &width, &height, pixels.data(), nullptr, 0, 0));
    EXPECT_GT(10, pixels[0]);
    EXPECT_LT(245, pixels[15 * 3]);
    Bytes indexes(16 * 16);
    std::vector<uint32_t> palette(256);
    ASSERT_EQ(1, JPEGToQXImage(name.c_str(), &width, &height, indexes.data(), palette.data(), 1, 1));
    // With a palette the pixels are indexes, whose order isn't fixed, so the colors they lead to
    // are compared.
    EXPECT_GT(0x202020u, palette[indexes[0]]);
    EXPECT_LT(0xE0E0E0u, palette[indexes[15]]);
}

TEST(JPEGTest, WrongRequestsAndFilesAreRefused) {
    const TempFolder folder;
    const std::string name = folder / "image.jpg";
    const Bytes pixels(64 * 64 * 3, 77);
    DebugCapture capture;
    EXPECT_EQ(0, QXImageToJPEG(name.c_str(), 90, 64, 64, 32, pixels.data(), nullptr));
    EXPECT_TRUE(capture.Has(kDPrintf, "unsupported image depth 32"));
    uint32_t width;
    int32_t height;
    EXPECT_EQ(0, JPEGToQXImagePreflight(name.c_str(), &width, &height));  // there is no such file
    ASSERT_EQ(1, QXImageToJPEG(name.c_str(), 90, 64, 64, 24, pixels.data(), nullptr));
    ASSERT_EQ(0, truncate(name.c_str(), 640));
    Bytes read(pixels.size());
    // The file begins properly but ends early. That must count as a failure and not as an image
    // with missing rows.
    EXPECT_EQ(0, JPEGToQXImage(name.c_str(), &width, &height, read.data(), nullptr, 0, 0));
    ASSERT_EQ(0, truncate(name.c_str(), 1));
    EXPECT_EQ(0, JPEGToQXImagePreflight(name.c_str(), &width, &height));
}

}  // namespace
