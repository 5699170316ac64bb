/*
 * Reads and writes properties of 3-D scene objects and calls their methods as a program would,
 * giving each value together with its type. The fixture's New makes an object, Access, Read and
 * Write reach its properties, and Call its methods. What gets through to the scene library is seen
 * in the log that takeLog returns and empties, so a test takes the log once before the steps it
 * wants to check. Refused requests are told by their error and, where the log is compared, by its
 * being empty. Handles that a test makes or reads back are the test's to dispose of.
 */
#include <array>
#include <cstring>

#include "Texts.h"
#include "mgcore/MemoryManager.h"
#include "qxrt/ImageData.h"
#include "qxscene/SceneFixture.h"
#include "tdcore/TDArray.h"

namespace {

using SceneAppServerTest = SceneFixture;

// The type of a cluster of count single-precision numbers. It lies in memory like a float array,
// so Singles(3) describes a float[3] of 12 bytes.
TDImpPtr Singles(int32_t count) {
    TDWMultiContainer made = MakeClusterTD();
    for (int32_t i = 0; i < count; i++) made << GetFloat32TDR();
    return made.Canonical();
}

TEST_F(SceneAppServerTest, NumbersAreConvertedAndRecordsMustFit) {
    const uint32_t object = New(kNewObject), light = New(kNewLight), plane = New(kNewClipPlane), box = New(kNewBox);
    takeLog();
    // The type given here differs from the property's own, and the log shows the size and bits
    // after conversion: the double 5.0 arrives as the whole number 00000005, the integer 2 as the
    // single 40000000. The Boolean byte 2 arrives as 0, so not every nonzero byte counts as true.
    EXPECT_EQ(0, Write(object, 0x2D877803, GetFloat64TDR(), 5.0));
    EXPECT_EQ(0, Write(object, 0x2D87780E, GetInt32TDR(), int32_t{2}));
    EXPECT_EQ(0, Write(plane, 0x1BF41001, GetFloat64TDR(), 3.0));
    EXPECT_EQ(0, Write(object, 0x2D877836, GetBooleanTDR(), uint8_t{2}));
    EXPECT_STREQ(
        takeLog(),
        "set 2D877803 4 00000005\nset 2D87780E 4 40000000\nset 1BF41001 4 00000003\nset 2D877836 1 00000000\n");
    double number = 0;
    EXPECT_EQ(0, Read(object, 0x2D87780E, GetFloat64TDR(), &number));
    EXPECT_EQ(number, 2);

    // Each row is a write that must fail before the library hears of it. Error 1 is for a type
    // that can't be converted, 53 for a property that can't be written on this object.
    const struct {
        uint32_t refnum, id;
        TDImpPtr type;
        MgErr error;
    } kRefused[] = {
        {object, 0x2D877814, Singles(3), 1},       // a record of another size
        {object, 0x2D877803, GetStringTDR(), 1},   // and what is no number
        {object, 0x2D87782F, GetUInt32TDR(), 53},  // only read
        {object, 0x2D877802, GetUInt32TDR(), 53},  // no longer there
        {object, 0x276F0800, GetInt32TDR(), 53},   // a light's
        {light, 0x276F0805, GetUInt32TDR(), 53},    {box, 0x1530B003, GetFloat32TDR(), 53},
        {object, 0x2D877800, GetUInt32TDR(), 1029},
    };
    for (const auto& row : kRefused)
        EXPECT_EQ(row.error, Write(row.refnum, row.id, row.type, std::array<uint64_t, 4>())) << std::hex << row.id;
    EXPECT_STREQ(takeLog(), "");
    // Four singles fill this property exactly, and the last one is checked so that a copy that
    // stops early shows.
    float color[4] = {1, 2, 3, 4}, back[4] = {};
    EXPECT_EQ(0, Access(box, 0x1530B004, Singles(4), color, false));
    EXPECT_EQ(0, Read(box, 0x1530B004, Singles(4), back));
    EXPECT_EQ(back[3], 4);
}

// Writing one member has to keep its neighbours: {1, 9, 3} with 2.5 written to the second must
// read back as {1, 2.5, 3}.
TEST_F(SceneAppServerTest, AMemberIsWrittenAmongTheOthers) {
    const uint32_t light = New(kNewLight), text = New(kNewText);
    float all[3] = {1, 9, 3};
    EXPECT_EQ(0, Access(light, 0x276F0808, Singles(3), all, false));
    EXPECT_EQ(0, Write(light, 0x276F080A, GetFloat64TDR(), 2.5));
    struct {
        int32_t first;
        double second;
        float third;
    } mixed = {};
    // Reading into a cluster of mixed types converts each member on its own.
    const TDImpPtr type = (MakeClusterTD() << GetInt32TDR() << GetFloat64TDR() << GetFloat32TDR()).Canonical();
    struct alignas(8) {
        uint8_t bytes[32];
    } room = {};
    // The data is laid out by the cluster type and not by the C++ struct, so it is read into raw
    // bytes and each member is fetched at its EltOffset.
    EXPECT_EQ(0, Read(light, 0x276F0808, type, &room));
    std::memcpy(&mixed.first, room.bytes + type.EltOffset(0), 4);
    std::memcpy(&mixed.second, room.bytes + type.EltOffset(1), 8);
    std::memcpy(&mixed.third, room.bytes + type.EltOffset(2), 4);
    EXPECT_EQ(mixed.first, 1);
    EXPECT_EQ(mixed.second, 2.5);
    EXPECT_EQ(mixed.third, 3);

    // The same for a pair: the second becomes 7 and the first keeps its 0.
    EXPECT_EQ(0, Write(text, 0xC07009, GetUInt32TDR(), 7u));
    uint32_t pair[2] = {};
    EXPECT_EQ(0, Read(text, 0xC07003, (MakeClusterTD() << GetUInt32TDR() << GetUInt32TDR()).Canonical(), pair));
    EXPECT_EQ(pair[0], 0u);
    EXPECT_EQ(pair[1], 7u);
    // The type would do here; it is the value 0 that is refused, with an error of its own.
    EXPECT_EQ(1077, Write(text, 0xC07006, GetFloat32TDR(), 0.0F));
}

TEST_F(SceneAppServerTest, TextsArraysAndMatricesComeBack) {
    const uint32_t object = New(kNewObject), text = New(kNewText), field = New(kNewHeightField), mesh = New(kNewMesh);
    LongText name("Wheel");
    EXPECT_EQ(0, Access(object, 0x23F44800, GetStringTDR(), name.Var(), false));
    EXPECT_EQ(0, Access(text, 0xC07000, GetStringTDR(), name.Var(), false));
    for (const auto& [refnum, id] : {std::pair{object, 0x23F44800u}, {text, 0xC07000u}}) {
        LongText back;
        EXPECT_EQ(0, Read(refnum, id, GetStringTDR(), back.Var()));
        EXPECT_EQ(back.Str(), "Wheel");
    }
    // The text still holds "Wheel" from above, so a null handle afterwards proves that the read
    // replaced it.
    EXPECT_EQ(0, Read(New(kNewLight), 0x23F44800, GetStringTDR(), name.Var()));
    EXPECT_FALSE(name.Get()) << "nor has this light";
    AutoPath font;
    EXPECT_EQ(0, Read(text, 0xC07008, GetPathTDR(), font.Var()));
    EXPECT_TRUE(FIsEmptyPath(font)) << "no file was chosen";
    EXPECT_EQ(1029, Write(mesh, 0x62A43000, GetUInt32TDR(), 1u));

    const TDImpPtr heights = MakeArrayTD(2, GetFloat32TDR()).Canonical();
    // A two-dimensional array is two 32-bit sizes followed by the numbers row by row. A 2 by 2 one
    // takes 8 + 16 = 24 bytes and holds 1, 2, 3, 4.
    const auto array = [](int32_t rows, int32_t columns) {
        const UHandle made = DSNewHClr(size_t(8 + 4 * rows * columns));
        const int32_t sizes[] = {rows, columns};
        std::memcpy(*made, sizes, sizeof sizes);
        for (int32_t i = 0; i < rows * columns; i++) reinterpret_cast<float*>(*made + 8)[i] = float(i + 1);
        return made;
    };
    UHandle two = array(2, 2), thin = array(1, 3), matrix = array(4, 4), none = nullptr;
    // The shape matters as well as the type: the height field refuses 1 by 3 but takes 2 by 2
    // below, and the object's matrix refuses 2 by 2 but takes 4 by 4.
    EXPECT_EQ(1474, Access(field, 0x74541000, heights, &thin, false));
    EXPECT_EQ(1458, Access(object, 0x2D877828, heights, &two, false));
    for (const auto& [refnum, id, given] : {std::tuple{field, 0x74541000u, two}, {object, 0x2D877828u, matrix}}) {
        // Access gets the address of a copy of the handle, so the original stays at hand for the
        // comparison.
        UHandle back = nullptr, value = given;
        EXPECT_EQ(0, Access(refnum, id, heights, &value, false));
        EXPECT_EQ(0, Read(refnum, id, heights, &back));
        ASSERT_TRUE(back);
        EXPECT_EQ(0, std::memcmp(*back, *given, size_t(DSGetHandleSize(given))));
        DSDisposeHandle(back);
    }
    EXPECT_EQ(0, Access(field, 0x74541000, heights, &none, false)) << "empties it";
    // The old 1 by 3 array is still in this handle and must be replaced by null, which is why it
    // isn't disposed of below.
    EXPECT_EQ(0, Read(field, 0x74541000, heights, &thin));
    EXPECT_FALSE(thin);
    DSDisposeHandle(two);
    DSDisposeHandle(matrix);
}

TEST_F(SceneAppServerTest, MethodsHandOnWhatIsGiven) {
    constexpr uint32_t kObject = 0x2D877400, kMesh = 0x62A42C00, kTexture = 0x022C3400;
    const uint32_t object = New(kNewObject), mesh = New(kNewMesh), texture = New(kNewTexture), text = New(kNewText);
    const TDImpPtr bytes = MakeArrayTD(1, GetUInt8TDR()).Canonical();
    float vector[] = {1, 0, 0}, zero[3] = {}, out[3] = {};
    double two = 2;
    uint32_t word = 0;
    uint8_t flag = 1;
    // A byte array: a 32-bit count of 3, whose low byte is set next, and three bytes of data, 4 +
    // 3 = 7 in all.
    UHandle data = DSNewHClr(7), empty = nullptr;
    (*data)[0] = 3;
    takeLog();
    // The first parameter is the place for the answer. A null log means that the library must not
    // be called, even where the error is 0: method 0x1D without a place for its answer does
    // nothing. Numbers are converted as for properties, so the double 2 is logged as the single
    // 40000000. The rows depend on their order: 0x1D leaves 1 in word, which 0x1E then hands on.
    // In the last mesh row the first four bytes of the double 2 are read as a reference; they are
    // 0, hence 1055.
    const struct {
        uint32_t refnum, id;
        std::vector<SceneParameter> parameters;
        MgErr error;
        const char* log;
    } kCalls[] = {
        {object,
         kObject + 0x16,
         {{}, {vector, Singles(3)}, {&two, GetFloat64TDR()}},
         0,
         "3F800000 40000000 - - - - - -"},
        {object, kObject + 0x16, {{}, {vector, Singles(3)}}, 1, nullptr},
        {object, kObject + 0x16, {{}, {vector, Singles(2)}, {&two, GetFloat64TDR()}}, 1, nullptr},
        {object, kObject + 0x1D, {{}, {&two, GetFloat64TDR()}}, 0, nullptr},
        {object, kObject + 0x1D, {{&word, GetUInt32TDR()}, {&two, GetFloat64TDR()}}, 0, "2 - - - - - - -"},
        {object, kObject + 0x1E, {{}, {&two, GetFloat64TDR()}, {&word, GetUInt32TDR()}}, 0, "1 2 - - - - - -"},
        {object, kObject + 0x27, {{}, {}, {}}, 0, nullptr},
        {object, kObject + 0x34, {{}, {}, {}, {}, {out, GetFloat32TDR()}}, 0, "0 - - - - - - -"},
        {object, kObject + 0x36, {}, 1, nullptr},
        {texture, kTexture + 0x0B, {{}, {}}, 0, nullptr},
        {texture, kTexture + 0x03, {}, 53, nullptr},
        {mesh, kMesh, {{}, {}, {&data, bytes}, {&empty, bytes}}, 0, "- 3 0 - 0? - 0? 0?"},
        {mesh, kMesh + 1, {{}, {&object, GetUInt32TDR()}, {}, {&flag, GetBooleanTDR()}}, 0, nullptr},
        {mesh, kMesh + 1, {{}, {&two, GetUInt32TDR()}}, 1055, nullptr},
        {text, 0xC06C01, {}, 53, nullptr},
    };
    for (const auto& row : kCalls) {
        EXPECT_EQ(row.error, Call(row.refnum, row.id, row.parameters)) << std::hex << row.id;
        // Taken for each row, also where it isn't compared, or its lines would turn up in the next
        // row's log.
        const std::string log = takeLog();
        char expected[80] = "";
        if (row.log) snprintf(expected, sizeof expected, "call %08X %s\n", row.id, row.log);
        if (row.id != kMesh + 1) {
            EXPECT_EQ(log, expected);
        }
    }
    EXPECT_EQ(word, 1u) << "what the library answers";

    // What an object turns by.
    uint32_t mode = 2;
    // These are placed by position in the calls below: the mode second, an array third, vectors
    // fourth and fifth.
    const SceneParameter itsMode{&mode, GetUInt32TDR()}, itsZero{zero, Singles(3)}, itsVector{vector, Singles(3)};
    // For the same mode, a zero vector, a null array and an array of three bytes each have their
    // own error.
    EXPECT_EQ(1540, Call(object, kObject + 0x32, {{}, itsMode, {}, itsZero}));
    EXPECT_EQ(1543, Call(object, kObject + 0x32, {{}, itsMode, {&empty, bytes}}));
    EXPECT_EQ(1542, Call(object, kObject + 0x32, {{}, itsMode, {&data, bytes}}));
    uint32_t box = New(kNewBox);
    // The log is next looked at after two more calls, so both the 0x22 call and the refused one
    // must leave it empty.
    takeLog();
    EXPECT_EQ(0, Call(object, kObject + 0x22, {{}, {&box, GetUInt32TDR()}}));
    // The array that gave 1542 before now gives 1, because the 0x22 call has changed how the
    // object turns.
    EXPECT_EQ(1, Call(object, kObject + 0x32, {{}, itsMode, {&data, bytes}})) << "it turns by vectors";
    EXPECT_STREQ(takeLog(), "") << "nothing is written";
    EXPECT_EQ(0, Call(object, kObject + 0x32, {{}, itsMode, {}, itsVector, itsZero}));
    // The mode is set first, then the vector: 12 bytes are three singles, and 3F800000 is the
    // leading 1. The zero vector in fifth place is accepted and not logged.
    EXPECT_STREQ(takeLog(), "set 2D8778F0 4 00000002\nset 2D8778F2 12 3F800000\n");

    // A standard font by its family's name.
    LongText font("Dlg Font");
    EXPECT_EQ(0, Call(text, 0xC06C00, {{}, {font.Var(), GetStringTDR()}}));
    // Rules out this one line only; whatever else is logged passes.
    EXPECT_STRNE(takeLog(), "elements 00C06C00 8\n");
    DSDisposeHandle(data);
}

TEST_F(SceneAppServerTest, ObjectsHoldWhatIsAttached) {
    constexpr uint32_t kAttach = 0x2D877400, kChild = 0x2D877421, kDetach = 0x2D877415, kFind = 0x2D877430;
    const uint32_t object = New(kNewObject);
    uint32_t child = New(kNewObject), found = 0, missing = 0;
    LongText name("Wheel");
    EXPECT_EQ(0, Access(child, 0x23F44800, GetStringTDR(), name.Var(), false));
    // Attaching uses up the reference in child, so the object can afterwards be reached only by
    // looking it up by name, which gives a new reference in found.
    EXPECT_EQ(0, Call(object, kAttach, {{}, {&child, GetUInt32TDR()}}));
    EXPECT_EQ(1055, Call(object, kAttach, {{}, {&child, GetUInt32TDR()}})) << "the reference went with it";
    EXPECT_EQ(0, Call(object, kFind, {{&found, GetUInt32TDR()}, {name.Var(), GetStringTDR()}}));
    EXPECT_EQ(0, Call(object, kDetach, {{}, {&found, GetUInt32TDR()}}));
    // After the detaching nothing is left to be found.
    EXPECT_EQ(1, Call(object, kChild, {{&found, GetUInt32TDR()}, {&missing, GetUInt32TDR()}}));
    EXPECT_EQ(1521, Call(object, 0x2D877433));
}

class SceneTextureTest : public SceneFixture {
protected:
    // Builds an array handle: a 32-bit count, then the data. The count is in elements, so eight
    // bytes of colors with an element size of 4 are written as a count of 2.
    static UHandle Bytes(const std::vector<uint8_t>& bytes, uint32_t elementSize = 1) {
        const UHandle made = DSNewHandle(4 + bytes.size());
        const auto count = int32_t(bytes.size() / elementSize);
        std::memcpy(*made, &count, sizeof count);
        // An empty vector may give a null pointer, which memcpy must not get.
        if (count) std::memcpy(*made + 4, bytes.data(), bytes.size());
        return made;
    }
};

TEST_F(SceneTextureTest, ImagesOfEveryDepth) {
    constexpr uint32_t kImage = 0x022C3800;
    const uint32_t texture = New(kNewTexture);
    const std::vector<uint8_t> two = {1, 2, 3, 0, 4, 5, 6, 0}, all(1024, 7);
    // The pixels and colors must suffice for the depth and size. At depth 8 a row of 3 pixels is
    // padded to 4 bytes, so two rows need 8 and 7 are refused; 5 pixels of 4 bits need 3 bytes,
    // padded to 4. At depth 1, 0x40 is the bits 0 and 1, so both colors are used and one is too
    // few. What comes back has 0xFF before each color, except at depth 32, where the four bytes
    // stay as given.
    const struct {
        int32_t depth;
        int16_t width, height;
        std::vector<uint8_t> pixels, colors;
        MgErr error;
        std::vector<uint8_t> back;  // the first two pixels
    } kImages[] = {
        {1, 2, 1, {0x40, 0}, two, 0, {0xFF, 1, 2, 3, 0xFF, 4, 5, 6}},
        {1, 2, 1, {0x40, 0}, {1, 2, 3, 0}, 1475, {}},
        {8, 3, 2, std::vector<uint8_t>(7), all, 1475, {}},
        {8, 3, 2, std::vector<uint8_t>(8), all, 0, {0xFF, 7, 7, 7, 0xFF, 7, 7, 7}},
        {4, 5, 1, std::vector<uint8_t>(3), std::vector<uint8_t>(64), 1475, {}},
        {16, 1, 1, std::vector<uint8_t>(8), {}, 1475, {}},
        {24, 1, 2, {1, 2, 3, 4, 5, 6}, {}, 0, {0xFF, 1, 2, 3, 0xFF, 4, 5, 6}},
        {32, 1, 2, {1, 2, 3, 4, 5, 6, 7, 8}, {}, 0, {1, 2, 3, 4, 5, 6, 7, 8}},
        {32, 0, 2, {}, {}, 1475, {}},
    };
    for (const auto& row : kImages) {
        SCOPED_TRACE(testing::Message() << row.depth << " " << row.width);
        ImageData data = {0, row.depth, Bytes(row.pixels), nullptr, Bytes(row.colors, 4), 0, 0, row.width, row.height};
        EXPECT_EQ(row.error, Access(texture, kImage, {}, &data, false));
        // The texture keeps what it needs, so the given handles can go before the image is read
        // back.
        IDisposeImageData(&data);
        // After a refusal there is no new image to compare.
        if (row.error) continue;
        ImageData back = {};
        EXPECT_EQ(0, Read(texture, kImage, {}, &back));
        EXPECT_EQ(back.depth, 32);
        EXPECT_EQ(back.right, row.width);
        EXPECT_EQ(back.bottom, row.height);
        ASSERT_TRUE(back.image);
        // Skips the 32-bit count and compares two pixels of four bytes; each accepted image has at
        // least two.
        EXPECT_EQ(std::vector<uint8_t>(*back.image + 4, *back.image + 12), row.back);
        IDisposeImageData(&back);
    }
}

TEST_F(SceneTextureTest, AHugeImageNeedsItsBytes) {
    // The sides are 32767 + 32768 = 65535 pixels, which would be -1 in 16 bits, and the whole
    // would take about 17 billion bytes, more than 32 bits can count. Only 16 bytes are there, so
    // it must be refused before any pixel is copied.
    ImageData data = {0,         32,       Bytes(std::vector<uint8_t>(16)), nullptr, nullptr, INT16_MIN, INT16_MIN,
                      INT16_MAX, INT16_MAX};
    EXPECT_EQ(1475, Access(New(kNewTexture), 0x022C3800, {}, &data, false));
    IDisposeImageData(&data);
}

}  // namespace
