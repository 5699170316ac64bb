// What tools ask the application about pictures, types, and files that stay unloaded.
#include <cstring>

#include "ConfigFixture.h"
#include "UDClass/MadeClasses.h"
#include "archives/PseudoPaths.h"
#include "context/ContextService.h"
#include "context/Contexts.h"
#include "editor/RecentFiles.h"
#include "mgcore/MemoryManager.h"
#include "mgcore/PathExtensions.h"
#include "mgcore/PathTexts.h"
#include "mgcore/ResFiles.h"
#include "mgcore/ResourceManager.h"
#include "mgcore/Settings.h"
#include "qxrt/ImageData.h"
#include "qxrt/ImageFiles.h"
#include "qxrt/Resources.h"
#include "saveload/KeptCode.h"
#include "server/MethodCalls.h"
#include "tdcore/QXData.h"
#include "tdcore/QXDataPtr.h"
#include "tdcore/QxVariant.h"
#include "tdcore/SharedTDs.h"
#include "tdcore/TDArray.h"
#include "tdcore/Values.h"
#include "typedesc/CompatibilityTypes.h"
#include "typedesc/OldTD.h"
#include "typedesc/Table.h"
#include "vi/TagDataTable.h"
#include "windows/MainLoop.h"
#include "windows/WindowsFixture.h"

using namespace std::string_literals;

namespace {

// Starts the services that the application's methods rely on and calls those methods by number,
// with typed pointers as parameters, the way a program's call would arrive.
class AppToolMethodsTest : public ConfigTest {
protected:
    // Failures are noted with EXPECT because GoogleTest's ASSERT macros return from the function,
    // which a constructor doesn't allow. The application is looked up last, since it comes from
    // the main context.
    AppToolMethodsTest() {
        EXPECT_EQ(0, table.Error());
        EXPECT_EQ(0, GetResourceManagerService()->Acquire());
        EXPECT_EQ(0, GetMainLoopService()->Acquire());
        EXPECT_EQ(0, GetContextService()->Acquire());
        application = ApplicationOf(GetMainContext()->GetNumber());
    }
    ~AppToolMethodsTest() override {
        // The reference goes before the services that it depends on, and these are released in the
        // reverse order of their start.
        application = {};
        GetContextService()->Release();
        GetMainLoopService()->Release();
        GetResourceManagerService()->Release();
    }
    // Parameters go by position, so an empty {} keeps the place of one that a test leaves out. The
    // result is the method's own error code.
    MgErr Call(uint32_t id, const std::vector<MethodParameter>& parameters) {
        CalledMethod request(id, parameters);
        return application->AppDoMethod(application->selfRefnum, request);
    }
    const StartTypes types;
    const OpenTable table;
    Held<AppRefCore> application;
};

// Programs fill in the record, whose numbers may promise more than there is.
TEST_F(AppToolMethodsTest, PicturesBecomeFiles) {
    constexpr uint32_t kEncode = 2058, kImageType = 180, kBytesType = 155;
    QXLocalValue image(GetCompatibilityTableTDR(kImageType)), png(GetCompatibilityTableTDR(kBytesType));
    auto& its = *static_cast<ImageData*>(image.data);
    its.depth = 24;
    its.right = its.bottom = 2;
    // The handle holds an int32_t count and then 12 bytes. That is just enough for 2 by 2 pixels
    // of 24 bits: 2 * 3 = 6 bytes a row, twice.
    its.image = DSNewHClr(sizeof(int32_t) + 12);
    // Changes the promised count alone; the size of the handle stays. So 11 is refused as one byte
    // short for the picture, and 12 is taken.
    const auto setCount = [&](int32_t count) { std::memcpy(*its.image, &count, sizeof count); };
    for (const int32_t count : {11, 12}) {
        setCount(count);
        EXPECT_EQ(count == 12 ? 0 : 1, Call(kEncode, {{png.type, png.data}, {image.type, image.data}}));
    }
    ASSERT_LT(8, png.ArrayElementCount());
    // A PNG file begins with a byte that is no letter, and its name follows from the second byte
    // on.
    EXPECT_EQ(0, std::memcmp(png.Element(1).data, "PNG", 3));
    // Two rows of 20000 pixels would take 120000 bytes, far more than the 12 there are, so the
    // width must be checked against the count before anything is read.
    its.right = 20000;
    EXPECT_EQ(1, Call(kEncode, {{png.type, png.data}, {image.type, image.data}}));

    its.depth = 32;
    // The height is still 2, so this is one pixel above another, 4 bytes each, 8 in all.
    its.right = 1;
    setCount(8);
    // The literal spells seven bytes; the eighth copied is its closing zero, which is the unused
    // byte of the second pixel.
    std::memcpy(*its.image + sizeof(int32_t), "\3\2\1\0\6\5\4", 8);  // as panels give them: blue, green, red, 0
    EXPECT_EQ(0, Call(kEncode, {{png.type, png.data}, {image.type, image.data}}));
    uint32_t width, height, rowBytes, colors;
    uint16_t depth;
    uint8_t pixels[8] = {};
    EXPECT_EQ(0, PNGToQXImageDataFromMem(static_cast<const uint8_t*>(png.Element(0).data), &width, &height, &depth,
                                         &rowBytes, pixels, nullptr, &colors, 0));
    EXPECT_EQ(32, depth);
    // The first pixel went in as 3, 2, 1, 0 and comes back as FF, 1, 2, 3: opacity first, then
    // red, green, blue. The unused 0 must not come back as a transparent pixel.
    EXPECT_EQ(0, std::memcmp(pixels, "\xFF\1\2\3\xFF\4\5\6", 8)) << "they are opaque";
}

TEST_F(AppToolMethodsTest, RecentFilesHaveTheNamesThatTheMenuShows) {
    constexpr uint32_t kRecentDocuments = 2076;
    QXLocalValue names(MakeArrayTD(1, GetStringTDR()).Canonical());
    for (const bool isFull : {false, true}) {
        // The first round runs without the setting and expects the bare name; the second turns it
        // on and expects the whole path.
        if (isFull) Put(GetConfigTokenName(kRecentFilesFullPathsSetting) + "=True\n");
        GetRecentFiles(kRecentFiles).Add(PathRef("/plant/pump.vi", PathRefFormatUnix()));
        EXPECT_EQ(0, Call(kRecentDocuments, {{}, {}, {names.type, names.data}}));
        ASSERT_EQ(1, names.ArrayElementCount());
        EXPECT_EQ(isFull ? "/plant/pump.vi" : "pump.vi", StrOf(*static_cast<LStrHandle*>(names.Element(0).data)));
        // Empties the list, so that the second round again counts just the one file that it adds.
        ForgetRecentFiles();
    }
}

TEST_F(AppToolMethodsTest, SavedValuesChangeBetweenVersions) {
    constexpr uint32_t kConvert = 2018;
    uint8_t to4 = true;
    QXLocalValue words(MakeArrayTD(1, GetInt16TDR()).Canonical()), newWords(words.type), value(GetStringTDR()),
        newValue(GetStringTDR());
    // Fills the array with the words that describe a Boolean in the old form; the method gets its
    // type this way and not as a TDR.
    ASSERT_EQ(0, TDRToOldTDHandle(GetBooleanTDR(), static_cast<UHandle*>(words.data), false));
    value.SetString("\1"s);
    const std::vector<MethodParameter> all = {{},
                                              {GetBooleanTDR(), &to4},
                                              {words.type, words.data},
                                              {value.type, value.data},
                                              {newWords.type, newWords.data},
                                              {newValue.type, newValue.data}};
    // The value goes in as the single byte 1 and comes out as two bytes, 80 and 0 in hexadecimal.
    // Its description is converted along with it, into two words.
    EXPECT_EQ(0, Call(kConvert, all));
    EXPECT_EQ("\x80\0"s, StrOf(*static_cast<LStrHandle*>(newValue.data)));
    EXPECT_EQ(2, newWords.ArrayElementCount());
    // With the value and the places for the results left out, the call is refused.
    EXPECT_EQ(1, Call(kConvert, {all[0], all[1], all[2]}));
}

TEST_F(AppToolMethodsTest, FilesTellTheirTags) {
    constexpr uint32_t kTag = 2180, kTagNames = 2198, kIsLoadable = 2138, kVersion = 2158, kResolvePath = 2044,
                       kFileVersion = 2041;
    PathRef path = P(folder / "tagged.vi");
    TagDataTable tags;
    QxVariant value;
    int32_t number = 7;
    ASSERT_EQ(0, value.SetContents(&number, GetInt32TDR()));
    ASSERT_EQ(0, tags.Set("unit", value));
    HandleOutputBuf out(256);
    {
        // The writer has a block of its own, so that it has ended before the handle is taken out
        // of the buffer below.
        QXDataWriter writer(&out, kRunningVersion, GetSwappingEndianizer());
        ASSERT_EQ(0, tags.Write(writer));
    }
    uint32_t file = 0;
    ASSERT_EQ(0, RCreateFile(&path, 0, FourCC("QRNX"), FourCC("QXIN"), 0600));
    ASSERT_EQ(0, ROpenFile(&path, 0, &file, nullptr, nullptr));
    // These four bytes are the version that the file claims, with the highest byte first: the
    // method further down reads them as 0x22308000. The s suffix keeps the last zero in the
    // string.
    EXPECT_EQ(0, RAdd(HandleOf("\x22\x30\x80\0"s), file, FourCC("QXSR"), 0, nullptr));
    EXPECT_EQ(0, RAdd(out.ReleaseHandle(false), file, FourCC("VITS"), 0, nullptr));
    EXPECT_EQ(0, RCloseFile(file));

    Path its = &path;
    // Holds the address of its, not the path, so that setting its later sends the same parameter
    // to another file.
    const MethodParameter where = {GetPathTDR(), &its};
    // Neither true nor false, so the first comparison fails if the method leaves it as it was.
    uint8_t isThere = 2;
    QxVariant* found = nullptr;
    QXLocalValue name(GetStringTDR());
    // The tag that exists comes first, so that found holds a variant when the second search, which
    // finds nothing, begins.
    for (const char* const wanted : {"unit", "colour"}) {
        name.SetString(wanted);
        EXPECT_EQ(0,
                  Call(kTag, {{GetBooleanTDR(), &isThere}, where, {name.type, name.data}, {GetVariantTDR(), &found}}));
        EXPECT_EQ(wanted == "unit"s, isThere);
        // Set back to 0, so that a 7 can have come from nowhere but the file.
        number = 0;
        EXPECT_EQ(isThere, found && !found->GetContents(&number, GetInt32TDR())) << "the one before doesn't stay";
        EXPECT_EQ(isThere ? 7 : 0, number);
    }
    QXLocalValue names(MakeArrayTD(1, GetStringTDR()).Canonical());
    EXPECT_EQ(0, Call(kTagNames, {{GetBooleanTDR(), &isThere}, where, {names.type, names.data}}));
    EXPECT_EQ(1, names.ArrayElementCount());
    EXPECT_EQ(0, Call(kIsLoadable, {{}, where, {GetBooleanTDR(), &isThere}}));
    EXPECT_EQ(1, isThere);
    EXPECT_EQ(1, Call(kResolvePath, {{}, where, {name.type, name.data}})) << "a text can't take a path";
    uint32_t version = 0;
    EXPECT_NE(0, Call(kVersion, {{}, where, {GetUInt32TDR(), &version}})) << "it is no project";

    // Maps the symbolic folder to the real one, so /<resource>/its/tagged.vi leads to the
    // tagged.vi written above. The caches are cleared after use, so that the mapping doesn't reach
    // later tests.
    EXPECT_EQ(0, ReadPseudoPathRemapFile(P(folder.Write("map", "<resource>/its==>" + (folder / "") + "\n"))));
    PathRef symbolic = P("/<resource>/its/tagged.vi");
    its = &symbolic;
    EXPECT_EQ(0, Call(kFileVersion, {{}, where, {GetUInt32TDR(), &version}}));
    EXPECT_EQ(0x22308000u, version);
    ClearPseudoPathCaches();
    PathRef missing = P(folder / "missing.vi");
    its = &missing;
    // For a missing file this question still succeeds and answers no, while the list of tag names
    // below fails with 7.
    EXPECT_EQ(0, Call(kIsLoadable, {{}, where, {GetBooleanTDR(), &isThere}}));
    EXPECT_EQ(0, isThere);
    EXPECT_EQ(7, Call(kTagNames, {{GetBooleanTDR(), &isThere}, where, {names.type, names.data}}));
}

// As a VI in memory has it.
TEST_F(AppToolMethodsTest, FilesWithoutAnIconHaveTheUsualOne) {
    constexpr uint32_t kFileIcon = 2188;
    constexpr int32_t kImageType = 180;
    ASSERT_TRUE(StartXServer());
    ASSERT_EQ(0, GetWindowManagerService()->Acquire());
    ASSERT_TRUE(WStartUserInterface());
    PathRef path = P(folder / "plain.vi");
    Path its = &path;
    QXLocalValue icon(GetCompatibilityTableTDR(kImageType));
    // Reads the path anew at each call, so the same request is made for a missing file, an empty
    // one and a damaged one.
    const auto get = [&] { return Call(kFileIcon, {{icon.type, icon.data}, {GetPathTDR(), &its}}); };
    EXPECT_EQ(7, get()) << "there is no such file";
    EXPECT_EQ(0, RCreateFile(&path, 0, FourCC("QRNX"), FourCC("QXIN"), 0600));
    EXPECT_EQ(0, get());
    // The pixels are the third element of the record, three bytes each, 3072 in all.
    const QXDataPtr pixels = icon.Element(2);
    ASSERT_EQ(32 * 32 * 3, pixels.ArrayElementCount());
    EXPECT_EQ(0, pixels.Element(0).GetInt32()) << "a black frame";
    // Byte 99 begins pixel 33, which is 32 + 1: the second pixel of the second row, and so the
    // first one inside the frame.
    EXPECT_EQ(255, pixels.Element(33 * 3).GetInt32());
    uint32_t file = 0;
    EXPECT_EQ(0, ROpenFile(&path, 0, &file, nullptr, nullptr));
    // Four bytes can't hold an icon of 32 by 32, which takes 128 even at one bit a pixel. The
    // damage is reported, and the usual icon doesn't cover it up.
    EXPECT_EQ(0, RAdd(HandleOf("half"), file, FourCC("ICON"), 0, nullptr));
    EXPECT_EQ(0, RCloseFile(file));
    EXPECT_EQ(16, get()) << "its own icon is damaged";
    GetWindowManagerService()->Release();
}

TEST_F(AppToolMethodsTest, FilesOfNewerReleasesAreNamed) {
    PathRef path = P(folder / "newer.vi");
    uint32_t file = 0;
    ASSERT_EQ(0, RCreateFile(&path, 0, FourCC("QRNX"), FourCC("QXIN"), 0600));
    ASSERT_EQ(0, ROpenFile(&path, 0, &file, nullptr, nullptr));
    EXPECT_EQ(0, RAdd(HandleOf("\x99\x10\x80\0"s), file, FourCC("QXSR"), 0, nullptr));
    EXPECT_EQ(0, RCloseFile(file));
    Path its = &path;
    int32_t value = 0;
    // Made here and not by Call, because the request must outlive the method: its errorText is
    // read afterwards and has to name the file.
    CalledMethod request(2107, {{}, {GetPathTDR(), &its}, {GetInt32TDR(), &value}});
    EXPECT_EQ(1125, application->AppDoMethod(application->selfRefnum, request));
    EXPECT_NE(std::string::npos, request.errorText.find(folder / "newer.vi")) << request.errorText;
}

TEST_F(AppToolMethodsTest, AnEmptyListOfClassValuesCanBeReleased) {
    constexpr uint32_t kReleaseClassCookies = 2390;
    const StartClasses classes;
    // A null handle is how an empty array arrives, and it is accepted. Leaving the parameter out
    // altogether, as in the second call, is an error.
    UHandle empty = nullptr;
    EXPECT_EQ(0, Call(kReleaseClassCookies, {{}, {GetUInt32ArrayTDR(), &empty}}));
    EXPECT_EQ(1, Call(kReleaseClassCookies, {{}, {}}));
}

// As they were when their members were compiled, and only as long as the files are the same.
TEST_F(AppToolMethodsTest, TextsOfLibrariesAreKeptWithCode) {
    constexpr uint32_t kCheckCompiled = 2416;
    KeptCode kept(folder / "kept");
    // The settings are written before InitDefaultPaths is called, and they lead to the folder that
    // kept works with.
    Put("[testRT]\n" + kept.Settings());
    ASSERT_EQ(0, InitDefaultPaths());
    SetExtensionLists(HandleOf("\1\0\0\0LIBRqxlib\0\0\0"s), nullptr);
    PathRef path = P(folder.Write("a.qxlib", "<Library/>"));
    Path its = &path;
    QXLocalValue text(GetStringTDR());
    const auto check = [&] { return Call(kCheckCompiled, {{}, {GetPathTDR(), &its}, {GetStringTDR(), text.data}}); };
    EXPECT_EQ(1580, check());
    // Until now nothing was kept for the library, which gave 1580. From here on its text is found,
    // as long as the file stays the same.
    kept.TakeTextOf(folder / "a.qxlib", "its text");
    EXPECT_EQ(0, check());
    std::string found;
    EXPECT_EQ(0, text.GetString(&found));
    EXPECT_EQ("its text", found);
    // One more space is enough to make it a different file. The text is still kept but no longer
    // fits, and that has an error of its own, 1586.
    folder.Write("a.qxlib", "<Library />");
    EXPECT_EQ(1586, check());
    // The lists were set for the whole process, so they are taken away again before the next test.
    DisposeExtensionLists();
}

}  // namespace
