/*
 * Has controls drawn into pixel arrays and into BMP files, and checks the bytes that come out.
 * Cosmetic parts of known place and color are added to controls on the fixture's panel, so the
 * expected sizes follow from width, height, padding and header. Tests that write files do it in a
 * TempFolder of their own and read the result back. A Rect lists top, left, bottom, right, while
 * the bounds of an image list left, top, right, bottom.
 */
#include "controls/ObjectImages.h"

#include <cstdlib>
#include <cstring>

#include "TempFolder.h"
#include "archives/DefaultPaths.h"
#include "controls/ArrayOfClusters.h"
#include "controls/Boolean.h"
#include "controls/PictureControl.h"
#include "heapobjs/Cosmetic.h"
#include "heapobjs/PanelImages.h"
#include "heapobjs/PropCallHelper.h"
#include "mgcore/PathRef.h"
#include "panel/TextOnPanel.h"
#include "tdcore/TDArray.h"

namespace {

class ObjectImagesThreadTest : public TextOnPanelTest {};

// Whether or not its panel is open, and wherever that is scrolled to; the same for what lies in an array of clusters.
TEST_F(ObjectImagesThreadTest, ProgramsGetTheLookOfAControl) {
    const Rect place = {10, 20, 20, 50}, inside = {0, 0, 10, 30};
    // Both colors of the glyph are the same, so a pixel of the part comes out as 0x336699
    // whichever of the two the image uses there.
    const auto fill = [](StdBool* control, const Rect& its) {
        constexpr int32_t kBarGlyph = 346;
        auto* const bar = AddPart<Cosmetic>(control, kCosmeticClass, kFramePart, its);
        bar->image = GetPanelImage(kBarGlyph);
        bar->fgColor = bar->bgColor = 0x336699;
    };
    auto* const control = AddControl<StdBool>(panel, kBooleanClass, GetBooleanTDR(), place);
    fill(control, place);
    IndexArray* const array = AddArrayOfClusters(panel, (MakeClusterTD() << GetBooleanTDR()).Canonical(), place, 1);
    fill(AddToClusters<StdBool>(array, kBooleanClass, GetBooleanTDR(), inside), inside);
    ASSERT_EQ(0, QXDataPtr(ObjGetTDR(array), array->owner->DataPtr(array, kDataWritten)).SetArraySize(1));
    // The first case runs before Open(), so the user interface has to be started here.
    ASSERT_TRUE(WStartUserInterface());
    // The case with a closed panel must come first, since nothing closes the panel again after
    // Open().
    for (const auto& [isOpen, shown] :
         std::initializer_list<std::pair<bool, BasicObject*>>{{false, control}, {true, control}, {true, array}}) {
        if (isOpen) {
            Open();
            panel->GetPane()->origin = {-500, 0};
        }
        int32_t depth = 24;
        QXLocalArray pixels(MakeArrayTD(1, GetUInt8TDR()));
        const QXLocalValue bounds(
            (MakeClusterTD() << GetInt16TDR() << GetInt16TDR() << GetInt16TDR() << GetInt16TDR()).Canonical());
        // Empty entries keep the places of the parameters that are left out. The call fills pixels
        // and bounds.
        ASSERT_EQ(0, CallMethod(shown, 0x6331C05, {{}, {GetInt32TDR(), &depth}, {}, pixels, {}, bounds}));
        const int16_t edges[] = {0, 0, 30, 10};  // whoever draws it finds it at its place
        EXPECT_EQ(0, std::memcmp(edges, bounds.data, sizeof edges));
        // Three bytes a pixel, red first, and no padding: 10 rows of 30 pixels make 900 bytes.
        // Pixel 155 lies in row 5, column 5, and 299 is the last one.
        ASSERT_EQ(10 * 30 * 3, pixels.ArrayElementCount());
        const auto* const first = static_cast<const uint8_t*>(pixels.ArrayElementPtr().data);
        for (const int32_t pixel : {0, 155, 299}) {
            EXPECT_EQ(0x33, first[3 * pixel]) << pixel;
            EXPECT_EQ(0x99, first[3 * pixel + 2]) << pixel;
        }
    }
}

TEST_F(ObjectImagesThreadTest, APictureIsExportedIntoAFile) {
    auto* const picture = AddControl<StdPicture>(panel, kPictureClass, GetStringTDR(), {0, 0, 10, 5});
    AddPart<Cosmetic>(picture, kCosmeticClass, kContentPart, {0, 0, 10, 5})->fgColor = 0x112233;
    Open();
    const TempFolder folder;
    const AutoPath file(PathRef(folder / "picture 7.12", PathRefFormatUnix()));
    Path path = file;
    int32_t type = 0;
    // Captures by reference, so a later change of type or path takes effect in the next call.
    const auto save = [&] {
        return CallMethod(picture, 0x6339400, {{}, {GetInt32TDR(), &type}, {}, {GetPathTDR(), &path}});
    };
    EXPECT_EQ(0, save());
    // The extension is appended although the name has a dot already; ".12" doesn't count as one. A
    // row of 5 pixels takes 15 bytes and is filled up to 16, as BMP rows end at multiples of 4.
    const std::string bytes = folder.Read("picture 7.12.bmp");
    ASSERT_EQ(54u + 10 * 16, bytes.size()) << "rows of 5 pixels and one byte";
    EXPECT_EQ("BM", bytes.substr(0, 2));
    type = 2;
    EXPECT_EQ(1088, save());
    // Back to the type that worked, so that only the path can cause the next error.
    type = 0;
    const AutoPath empty(PathRef(PathRef::kAbsolute));  // as a path control has it that nobody has filled
    path = empty;
    EXPECT_EQ(1088, save());

    // Kept as a copy, because setenv may invalidate what getenv has returned.
    const std::string home = getenv("HOME") ? getenv("HOME") : "";
    setenv("HOME", (folder / "").c_str(), 1);
    // Must follow the change of HOME, from which the folder for relative paths is found.
    EXPECT_EQ(0, InitDefaultPaths());
    const AutoPath name(PathRef(PathRef::kRelative).Append("picture"));
    path = name;
    EXPECT_EQ(0, save());
    EXPECT_EQ(bytes, folder.Read("zuldix/Qarnix Data/picture.bmp")) << "among the user's data";
    ForgetDefaultPaths();
    setenv("HOME", home.c_str(), 1);
}

TEST_F(ObjectImagesThreadTest, ImagesOfPicturesEndWhereTheirBarsBegin) {
    const Rect whole = {0, 0, 80, 120};
    auto* const picture = AddControl<StdPicture>(panel, kPictureClass, GetStringTDR(), whole);
    AddPart<Cosmetic>(picture, kCosmeticClass, kFramePart, whole);
    // The content is 100 wide and 60 high, with 2 pixels of frame around it, which makes 104 by 64
    // without the bars. A row of 312 bytes needs no padding.
    AddPart<Cosmetic>(picture, kCosmeticClass, kContentPart, {2, 2, 62, 102});
    auto* const bar = AddPart<Cosmetic>(picture, kCosmeticClass, kVerticalBarPart, {2, 102, 62, 118});
    AddPart<Cosmetic>(picture, kCosmeticClass, kHorizontalBarPart, {62, 2, 78, 102});
    AddPart<Cosmetic>(picture, kCosmeticClass, kInnerFramePart, {62, 102, 78, 118});
    Open();
    const TempFolder folder;
    ObjectExport request;
    request.path = PathRef(folder / "picture.bmp", PathRefFormatUnix());
    EXPECT_EQ(0, ExportObject(picture, request));
    EXPECT_EQ(54u + 104 * 64 * 3, folder.Read("picture.bmp").size()) << "the content and its frame";
    // Exporting must leave the control as it was, with its bars showing and its size unchanged.
    EXPECT_FALSE(bar->IsHidden());
    EXPECT_TRUE(DEqualRect(&whole, &picture->bounds));
}

// 33 pixels of one bit: their rows end with a word there, and with two in the file.
TEST_F(ObjectImagesThreadTest, FilesOfFewColorsHaveThemBeforeTheirPixels) {
    // Laid out like the data of an array, the count before the elements. Each row has 33 bits,
    // thus 5 bytes and one of padding; the 33rd pixel is the top bit of 0x80.
    struct {
        int32_t count = 12;
        uint8_t rows[12] = {1, 2, 3, 4, 0x80, 0, 5, 6, 7, 8, 0x80, 0};
    } bits;
    struct {
        int32_t count = 2;
        uint32_t colors[2] = {0x112233, 0xFFFFFF};
    } table;
    // The image takes handles, so these pointers stand between it and the structs and must live as
    // long as it does.
    auto *pixels = reinterpret_cast<UPtr>(&bits), *colors = reinterpret_cast<UPtr>(&table);
    ImageData image = {0, 1, &pixels, nullptr, &colors, 0, 0, 33, 2};
    const TempFolder folder;
    const PathRef file(folder / "bits.bmp", PathRefFormatUnix());
    ASSERT_EQ(0, WriteBMPData(file, image));
    const std::string bytes = folder.Read("bits.bmp");
    // 54 bytes of headers, 2 colors of 4 bytes and 2 rows of 8 bytes.
    ASSERT_EQ(78u, bytes.size());
    EXPECT_EQ(62, bytes[10]) << "where the pixels begin";
    EXPECT_EQ(1, bytes[28]) << "depth";
    // The lengths are given since the literals contain zeros. Colors are stored blue first, and
    // the rows from the bottom up, so the second one leads.
    EXPECT_EQ(std::string("\x33\x22\x11\0\xFF\xFF\xFF\0", 8), bytes.substr(54, 8));
    EXPECT_EQ(std::string("\5\6\7\10\x80\0\0\0\1\2\3\4\x80\0\0\0", 16), bytes.substr(62));

    // A row would take 17 bytes, 18 with padding, so two rows need 36 where only 12 are there.
    image.depth = 4;  // needs more pixels
    EXPECT_EQ(1, WriteBMPData(file, image));
    image.depth = 24;  // has no colors
    EXPECT_EQ(1, WriteBMPData(file, image));
    image.depth = 1;
    image.colors = nullptr;
    EXPECT_EQ(1, WriteBMPData(file, image));
    // The refused calls have left the earlier file untouched.
    EXPECT_EQ(bytes, folder.Read("bits.bmp"));
}

}  // namespace
