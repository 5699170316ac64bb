/*
 * Builds MNG and PNG files chunk by chunk, with right lengths and checksums, and plays them
 * through NewMNGAnimation and CurrentFrame. The time is passed in as a number of milliseconds, so
 * nothing has to wait. Colors turns the frame shown at a time into text that can be compared.
 * Later tests put chunks in a wrong order, damage them or claim huge sizes, and expect a refusal
 * or at least an end. NewMNGAnimation returns 0 when it has made an animation, which the caller
 * then owns.
 */
#include "QXManager/MNGAnimation.h"

#include <gtest/gtest.h>
#include <zlib.h>

#include <memory>

#include "DebugCapture.h"
#include "Fuzz.h"
#include "QXManager/ImageFiles.h"
#include "QXManager/ImagesPriv.h"
#include "QXManager/Pixels.h"
#include "mgcore/MemoryManager.h"

namespace {

// The highest byte comes first, as PNG and MNG want it: 300 gives 00 00 01 2C.
std::string Number(uint32_t value) {
    return {char(value >> 24), char(value >> 16), char(value >> 8), char(value)};
}
// The length counts the data alone, while the checksum covers the type as well.
std::string Chunk(const std::string& type, const std::string& data) {
    const std::string body = type + data;
    return Number(uint32_t(data.size())) + body +
           Number(uint32_t(crc32(0, reinterpret_cast<const Bytef*>(body.data()), uInt(body.size()))));
}
// The third number is the ticks in a second. With 1000 of them, the delays in FRAM chunks are
// milliseconds.
std::string Header(uint32_t width, uint32_t height) {
    return "\x8AMNG\r\n\x1A\n" +
           Chunk("MHDR", Number(width) + Number(height) + Number(1000) + Number(0) + Number(2) + Number(0) + Number(1));
}
// A frame of two pixels of one colour. The first 8 bytes of the PNG file are its signature, which
// must not appear inside an MNG file, so only the chunks behind it are taken. The length 6 is
// given because the string has zeros in it.
std::string Frame(uint32_t rgb, uint32_t delayMs) {
    const uint8_t pixels[] = {uint8_t(rgb >> 16), uint8_t(rgb >> 8), uint8_t(rgb),
                              uint8_t(rgb >> 16), uint8_t(rgb >> 8), uint8_t(rgb)};
    std::string png;
    EXPECT_EQ(0, WritePNG(&png, -1, 2, 1, 24, pixels, nullptr, 0));
    return Chunk("FRAM", std::string("\x01\0\x02\0\0\0", 6) + Number(delayMs)) + png.substr(8);
}
const std::string kEnd = Chunk("MEND", "");

// Reads two pixels, so the frame must have at least that many. They are printed as whole words
// with alpha on top, which is why solid colours begin with FF.
std::string Colors(AnimatedImage& animation, uint32_t now) {
    const PixelBlock block = animation.CurrentFrame(now);
    char text[40];
    const auto* pixels = reinterpret_cast<const uint32_t*>(block.pixels);
    snprintf(text, sizeof text, "%dx%d %08X %08X", block.width, block.height, pixels[0], pixels[1]);
    return text;
}

TEST(MNGTest, FramesFollowWhenTheirTimeHasCome) {
    AnimatedImage* made;
    ASSERT_EQ(
        0, NewMNGAnimation(Header(2, 1) + Frame(0x123456, 300) + Frame(0xFF8000, 20) + Frame(0xFF, 400) + kEnd, &made));
    const std::unique_ptr<AnimatedImage> animation(made);
    const uint32_t start = 5000;
    // The first call starts the clock, so the 300 ms of this frame run from 5000.
    EXPECT_EQ("2x1 FF123456 FF123456", Colors(*animation, start));
    EXPECT_FALSE(animation->HasAlpha());
    EXPECT_FALSE(animation->TimeToUpdate(start + 100));
    EXPECT_GT(animation->GetCurFrameDelay(start + 100), 0);
    EXPECT_EQ(0, animation->GetCurFrameDelay(start + 10000)) << "it is late";
    // The time of the second frame is over too by now, but one call goes only one frame further.
    EXPECT_EQ("2x1 FFFF8000 FFFF8000", Colors(*animation, start + 1000));
    // The file says 20 ms, which is raised to 100.
    EXPECT_EQ(100, animation->GetFrameDelay()) << "the least";
}

// Cameras and editors write chunks that nobody needs for the picture.
TEST(MNGTest, UnknownChunksArePassedOver) {
    const uint8_t pixels[] = {0x12, 0x34, 0x56, 0xFF, 0x80, 0};
    std::string png;
    ASSERT_EQ(0, WritePNG(&png, -1, 2, 1, 24, pixels, nullptr, 0));
    // The four bytes before a chunk's type are its length, so this is the place between the header
    // and the pixels.
    const size_t behindHeader = png.find("IDAT") - 4;
    const std::string photo = std::string(png).insert(behindHeader, Chunk("eXIf", "II*\0camera"));
    AnimatedImage* made;
    ASSERT_EQ(0, NewMNGAnimation(photo, &made));
    const std::unique_ptr<AnimatedImage> image(made);
    EXPECT_EQ("2x1 FF123456 FFFF8000", Colors(*image, 0));
    AutoDSHandle<> written;
    EXPECT_EQ(0, image->WriteToHandle(written.Var()));
    // What is written is the file as it was read, with the unknown chunk still in it.
    EXPECT_EQ(photo, std::string(reinterpret_cast<char*>(*written.Get()), size_t(DSGetHandleSize(written.Get()))));
    // In PNG a small first letter marks a chunk that may be skipped. With a capital E the reader
    // has to know it, so the file is refused.
    EXPECT_NE(0, NewMNGAnimation(png.insert(behindHeader, Chunk("EXIF", "needed")), &made));
}

using Chunks = std::vector<std::pair<std::string, std::string>>;
// Adds no end by itself, so the list must bring its own MEND. That lets tests reorder or damage
// the end as well.
std::string FileOf(const Chunks& chunks) {
    std::string file = "\x8AMNG\r\n\x1A\n";
    for (const auto& [type, data] : chunks) file += Chunk(type, data);
    return file;
}
// A moving GIF, as editors save it: a green pixel on two red ones, and then a blue one.
Chunks KeptFrames() {
    // The first number is the delay of 300 ms. The lengths are given since the strings contain
    // zeros.
    const std::string delay = std::string("\2\0\2\2\0\0", 6) + Number(300) + Number(0), none(12, '\0');
    // The palette is red, green, blue, so the indices 0, 1 and 2 below stand for these. Depth 8
    // with colour type 3 means one index byte for each pixel.
    const std::string colors("\xFF\0\0\0\xFF\0\0\0\xFF", 9), depth("\x08\3\0\0\0", 5);
    const auto id = [](char number) { return std::string("\0", 1) + number; };
    // Packs a single row. PNG puts a filter byte before each row, 0 for none, so two pixels make 3
    // bytes, and room for 10 is enough.
    const auto pixels = [](const std::string& indices) {
        std::string packed(compressBound(10), '\0');
        uLongf size = packed.size();
        const std::string row = std::string(1, '\0') + indices;
        compress(reinterpret_cast<Bytef*>(packed.data()), &size, reinterpret_cast<const Bytef*>(row.data()),
                 row.size());
        return packed.substr(0, size);
    };
    // Object 1 is the red ground that SHOW brings back. Object 2 is a green pixel placed at x = 1
    // and discarded after its frame. Object 3 is a blue pixel at x = 0, drawn over the ground
    // shown again.
    return {{"MHDR", Number(2) + Number(1) + Number(1000) + Number(0) + Number(3) + Number(0) + Number(4)},
            {"TERM", std::string("\3\0", 2) + Number(0) + Number(3)},  // again, three times
            {"BACK", std::string("\0\0\0\0\0\0\1\0\0\0", 10)},
            {"PLTE", colors},
            {"FRAM", delay},
            {"DEFI", id(1) + std::string("\0\1", 2)},
            {"IHDR", Number(2) + Number(1) + depth},
            {"PLTE", colors},
            {"IDAT", pixels(std::string("\0\0", 2))},
            {"IEND", ""},
            {"FRAM", delay},
            {"SHOW", id(1)},
            {"DEFI", id(2) + std::string("\0\1", 2) + Number(1) + Number(0)},
            {"IHDR", Number(1) + Number(1) + depth},
            {"PLTE", colors},
            {"IDAT", pixels("\1")},
            {"IEND", ""},
            {"DISC", id(2)},
            {"FRAM", delay},
            {"SHOW", id(1) + id(1)},
            {"DEFI", id(3) + std::string("\0\1", 2)},
            {"IHDR", Number(1) + Number(1) + depth},
            {"PLTE", colors},
            {"tRNS", "\xFF\xFF"},
            {"IDAT", pixels("\2")},
            {"IEND", ""},
            {"FRAM", ""},
            {"MEND", ""}};
}
TEST(MNGTest, FramesCanShowEarlierOnesAgain) {
    AnimatedImage* made;
    ASSERT_EQ(0, NewMNGAnimation(FileOf(KeptFrames()), &made));
    const std::unique_ptr<AnimatedImage> animation(made);
    std::string frames;
    // Steps of 1000 ms are longer than any delay here, so each call may go on by one frame. The
    // fourth call still shows the third picture, and the fifth starts over.
    for (uint32_t now = 1000; now < 6000; now += 1000) frames += Colors(*animation, now) + "\n";
    EXPECT_EQ(
        "2x1 FFFF0000 FFFF0000\n2x1 FFFF0000 FF00FF00\n2x1 FF0000FF FFFF0000\n2x1 FF0000FF FFFF0000\n"
        "2x1 FFFF0000 FFFF0000\n",
        frames);

    // The library crashes over files that do it in another order.
    const auto swapped = [](size_t a, size_t b) {
        Chunks chunks = KeptFrames();
        std::swap(chunks[a], chunks[b]);
        return FileOf(chunks);
    };
    // Positions in the list of KeptFrames, counted from 0, which must change with it: 16 and 17
    // are the IEND and DISC of the green pixel, 11 and 12 the second frame's SHOW and the DEFI
    // behind it.
    constexpr size_t kEnd = 16, kDiscard = 17, kShow = 11, kDefine = 12;
    EXPECT_NE(0, NewMNGAnimation(swapped(kEnd, kDiscard), &made));
    EXPECT_NE(0, NewMNGAnimation(swapped(kShow, kDefine), &made));
}

// Damaged ones, whose checksums are right.
TEST(MNGTest, FuzzedFilesDoNoHarm) {
    const Chunks kept = KeptFrames(),
                 looped = {
                     {"MHDR", Number(2) + Number(1) + Number(1000) + Number(0) + Number(2) + Number(0) + Number(1)},
                     {"LOOP", std::string(1, '\0') + Number(3)},
                     {"DEFI", std::string("\0\1\0\0", 4) + Number(0) + Number(0)},
                     {"IHDR", Number(2) + Number(1) + std::string("\x08\x02\0\0\0", 5)},
                     {"IDAT", std::string("\x78\x9C\x63\x60\x60\x60\x60\x60\x60\0\0\0\7\0\1", 15)},
                     {"IEND", ""},
                     {"BACK", std::string("\1\2\3\4\5\6\1", 7)},
                     {"FRAM", std::string("\x01\0\x02\0\0\0", 6) + Number(20)},
                     {"IHDR", Number(2) + Number(1) + std::string("\x08\x02\0\0\0", 5)},
                     {"IDAT", std::string("\x78\x9C\x63\x60\x60\x60\x60\x60\x60\0\0\0\7\0\1", 15)},
                     {"IEND", ""},
                     {"ENDL", std::string(1, '\0')},
                     {"MEND", ""}};
    AnimatedImage* made;
    // Each run picks one of the two lists and builds a file from it. Most chunks go in once, and
    // about one in eight is written up to twice or left out.
    Fuzz(120, [&](FuzzRandom& random) {
        std::string file = "\x8AMNG\r\n\x1A\n";
        for (const auto& [type, data] : random() % 2 ? kept : looped) {
            const bool stays = data.empty() || random() % 4;
            // The data is damaged before Chunk adds the checksum, so the damage gets past that
            // test and reaches the code that reads the fields.
            const std::string one = Chunk(type, stays ? data : Damaged(data, random));
            for (uint32_t times = random() % 8 ? 1 : random() % 3; times; times--) file += one;
        }
        // A refused file is a good result, and there is no animation to delete then.
        if (NewMNGAnimation(file, &made)) return;
        const std::unique_ptr<AnimatedImage> animation(made);
        // The times are far apart, so that each call has a new frame to decode.
        for (uint32_t now = 1; now < 5; now++) animation->CurrentFrame(now * 100000);
    });
}

TEST(MNGTest, FilesThatClaimTooMuchOrLoopForEverAreRefusedOrStop) {
    DebugCapture ignored;
    AnimatedImage* made;
    // Some sizes are chosen to overflow: 65536 * 65536 is 2^32, and 2^24 * 96256 is 376 * 2^32, so
    // both products are 0 in 32 bits and would look small. The CLON chunk copies an object 1 that
    // was never defined.
    for (const std::string& file :
         {std::string(), Header(65536, 65536) + kEnd, Header(0, 1) + kEnd, Header(2, 1).substr(0, 20),
          std::string("\x8AMNG but no more"), Header(2, 1) + Chunk("CLON", std::string("\0\1\0\2", 4)) + kEnd,
          Header(2, 1) + Chunk("IHDR", Number(2) + Number(0) + std::string("\x08\x02\0\0\0", 5)) + kEnd,
          Header(2, 1) + Chunk("IHDR", Number(1 << 24) + Number(96256) + std::string("\x08\x02\0\0\0", 5)) + kEnd})
        EXPECT_NE(0, NewMNGAnimation(file, &made)) << file.size();

    // A loop of 2^31 times, without a delay.
    const std::string loop = Chunk("LOOP", std::string(1, '\0') + Number(0x7FFFFFFF));
    const std::string endless = Header(2, 1) + loop + Frame(0x123456, 0) + Chunk("ENDL", std::string(1, '\0')) + kEnd;
    // Refusing the file is as good as playing it. What counts is that Colors comes back.
    if (!NewMNGAnimation(endless, &made)) {
        const std::unique_ptr<AnimatedImage> animation(made);
        Colors(*animation, 0);
    }
}

}  // namespace
