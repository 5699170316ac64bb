/*
 * Makes up small bodies in memory, a mesh and two kinds of curved patches, and reads them with
 * ReadMeshModel and ReadPatchModel. The tests check the size they are brought to, numbers in a
 * locale with a decimal comma, and random damage. The last one writes the bodies as files and
 * measures how much of a rendered image they cover, to see that they replace the built-in ones.
 */
#include "QXManager/ModelFiles.h"

#include <gtest/gtest.h>

#include <filesystem>

#include "Fuzz.h"
#include "LocaleFolder.h"
#include "QXManager/RenderControl.h"
#include "QXManager/SolidRenderer.h"
#include "TempFolder.h"
#include "TestApp.h"
#include "mgcore/MGAppInterface.h"

namespace {

template <class T>
std::string Bytes(std::initializer_list<T> values) {
    // Copies the values as they lie in memory, so their byte order is that of the machine.
    return {reinterpret_cast<const char*>(values.begin()), values.size() * sizeof(T)};
}
// The length counts the 6 bytes of the type and of itself too, and chunks nest inside each other's
// data.
std::string Chunk(uint16_t type, const std::string& data) {
    return Bytes<uint16_t>({type}) + Bytes<uint32_t>({uint32_t(data.size() + 6)}) + data;
}
// A roof: two faces that meet in the middle.
std::string Roof(uint32_t smooth1, uint32_t smooth2) {
    // Four points, then three faces of three corners and a flag word. The third face names point
    // 9, which doesn't exist. The smoothing groups are nested in the chunk of the faces, one
    // number for each face.
    const std::string points = Bytes<uint16_t>({4}) + Bytes<float>({-40, 0, 0, 0, 20, 9, 0, -20, 9, 40, 0, 0}),
                      faces = Bytes<uint16_t>({3, 0, 1, 2, 0, 1, 3, 2, 0, 1, 9, 2, 0}),
                      smoothing = Chunk(0x4150, Bytes<uint32_t>({smooth1, smooth2, 7})),
                      body = Chunk(0x4100, Chunk(0x4110, points) + Chunk(0x4120, faces + smoothing));
    return Chunk(0x4D4D, Chunk(0x0002, "abcd") + Chunk(0x3D3D, Chunk(0x4000, std::string("Roof\0", 5) + body)));
}
// A flat one, 100 wide and 50 high.
std::string Sheet() {
    std::string text = "1 0\n";
    // The 4 by 4 points of one patch, all at height 3.
    for (const int y : {-25, -8, 8, 25})
        for (const int x : {-50, -17, 17, 50}) text += std::to_string(x) + " " + std::to_string(y) + " 3\n";
    return text;
}
// Its corners: the lower left one, the top, the lower right one.
std::string Triangle() {
    // A count of 1 and the kind 1, then rows of 1 to 5 points, 15 together, from (0, 4) at the top
    // down to (-4, -4) and (4, -4).
    std::string bytes = Bytes<uint32_t>({1, 1});
    for (int row = 0; row < 5; row++)
        for (int column = 0; column <= row; column++)
            bytes += Bytes<float>({float(2 * column - row), float(4 - 2 * row), 0});
    return bytes;
}

TEST(ModelFilesTest, BodiesAreBroughtToOneSize) {
    SolidModel sheet, roof, edged;
    // Half the width, 50, becomes 1. So x = -50 gives -1, y = 25 gives 0.5, and the aspect is 100
    // / 50.
    ASSERT_TRUE(ReadPatchModel(Sheet(), true, 0.5f, &sheet));
    EXPECT_FLOAT_EQ(2, sheet.aspect);
    EXPECT_FLOAT_EQ(-1, sheet.patches[0].x[0]);
    EXPECT_FLOAT_EQ(0.5f, sheet.patches[0].y[15]);
    EXPECT_FLOAT_EQ(1, sheet.patches[0].z[7]) << "it is lifted by its own size";
    // The groups 1 and 3 have a bit in common, so the faces are smoothed together and share the
    // two points of their edge. With 1 and 2 they share none, and these two points are doubled: 4
    // + 2 = 6.
    ASSERT_TRUE(ReadMeshModel(Roof(1, 3), &roof));
    EXPECT_FLOAT_EQ(2, roof.aspect);
    EXPECT_EQ(2u, roof.faces.size()) << "the third one has a corner that isn't there";
    EXPECT_EQ(4u, roof.points.size());
    ASSERT_TRUE(ReadMeshModel(Roof(1, 2), &edged));
    EXPECT_EQ(6u, edged.points.size()) << "both faces have the edge for themselves";
    for (const SolidPoint& normal : edged.normals) EXPECT_LT(0, normal.z);
    // Reads as two patches, one of kind 7 and then the sheet's own of kind 0.
    ASSERT_TRUE(ReadPatchModel("2 7" + Sheet().substr(1), true, 0, &sheet));
    EXPECT_EQ(1u, sheet.patches.size()) << "the other one is of a kind that nobody draws";
    EXPECT_FALSE(ReadPatchModel("2 0 1 2", true, 0, &sheet));
    // A huge count with nothing behind it must fail before memory is asked for.
    EXPECT_FALSE(ReadPatchModel(Bytes<uint32_t>({0x7FFFFFFF, 0}), false, 0, &sheet));
}

TEST(ModelFilesTest, TextsHavePointsInEveryLanguage) {
    LocaleFolder locales(LC_NUMERIC);
    if (!locales.Use("de_DE")) GTEST_SKIP() << "needs localedef and its sources";
    std::string text = Sheet();
    // Writes 3 as +.3e1 after a tab: a sign, no digit before the point, and an exponent. The
    // results must stay those of the plain sheet.
    for (size_t at = text.find(" 3\n"); at != text.npos; at = text.find(" 3\n", at + 1)) text.replace(at, 2, "\t+.3e1");
    text.replace(text.find("-50 "), 4, "-50.0 ");
    SolidModel sheet;
    ASSERT_TRUE(ReadPatchModel(text, true, 0.5f, &sheet));
    EXPECT_FLOAT_EQ(-1, sheet.patches[0].x[0]);
    EXPECT_FLOAT_EQ(1, sheet.patches[0].z[7]);
}

TEST(ModelFilesTest, DamagedFilesDoNoHarm) {
    Fuzz(3000, [](FuzzRandom& random) {
        SolidModel model;
        // Each of the three readers gets about a third of the runs.
        const bool isGood = random() % 3 == 0   ? ReadMeshModel(Damaged(Roof(1, 2), random), &model)
                            : random() % 2 == 0 ? ReadPatchModel(Damaged(Triangle(), random), false, 0, &model)
                                                : ReadPatchModel(Damaged(Sheet(), random), true, 0, &model);
        SolidImage image(0, 0, 9, 9);
        // A damaged model may still be accepted, so it is drawn as well. A wrong index left in it
        // would show up here.
        if (isGood) RenderSolid(model, {9, 9, -1, 1, -1, 1}, {}, &image);
    });
}

TEST(ModelFilesTest, FilesTakeThePlaceOfBuiltInBodies) {
    constexpr uint32_t kSlideDepth = 22, kBowValve = 43, kPlateValve = 44;
    TestApp app;
    const TempFolder folder;
    // The path names a file in the folder, and the models are looked for in the folder beside it.
    MGSetAppPath((folder / "engine").c_str());
    std::filesystem::create_directory(folder / "models");
    folder.Write("models/slided.3ds", Roof(1, 2));
    folder.Write("models/bowvalve.ptc", Triangle());
    folder.Write("models/rectvalve.pat", Sheet());
    // Bodies loaded earlier would be used again otherwise, and the files never read.
    RMFlushCache();
    const auto covered = [](uint32_t number) {  // in a hundred
        SolidImage image(0, 0, 40, 40);
        RenderSolid(*GetSolidModel(number), {40, 40, -1, 1, -1, 1}, {{200, 0, 0}, {}, {}, 0, 255}, &image);
        int32_t count = 0;
        // Counts pixels that are neither transparent nor without red, the colour of the body. Of
        // 40 * 40 = 1600 pixels, 16 make one in a hundred.
        for (size_t i = 0; i < image.pixels.size(); i += 4) count += image.pixels[i + 3] && image.pixels[i];
        return count / 16;
    };
    // The view is 2 by 2, an area of 4. The roof is a rhombus 2 wide and 1 high with area 1, which
    // is 25 in a hundred. The triangle, 2 by 2, and the sheet, 2 by 1, have area 2 each, which is
    // 50.
    EXPECT_NEAR(25, covered(kSlideDepth), 3);
    EXPECT_NEAR(50, covered(kBowValve), 3);
    EXPECT_NEAR(50, covered(kPlateValve), 3);
    MGSetAppPath(nullptr);
    RMFlushCache();
    EXPECT_LT(60, covered(kPlateValve)) << "our own";
}

}  // namespace
