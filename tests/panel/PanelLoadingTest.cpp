/*
 * Loads panels from resource files built in memory and checks which saved form is chosen, what
 * damaged data leads to, and how saved tags and fonts take effect. The helpers write a heap
 * stream, put its length in front and compress it, and the result goes into a resource beside the
 * others a panel needs. Each test then creates a VI, sets the version it was saved with and calls
 * LoadPanelHeap, in that order, because the version decides how the resources are read.
 */
#include "panel/PanelLoading.h"

#include <gtest/gtest.h>
#include <zlib.h>

#include <memory>

#include "DebugCapture.h"
#include "QXManager/Fonts.h"
#include "QXManager/TextRecord.h"
#include "actions/RunningPanel.h"
#include "heapobjs/Label.h"
#include "heapobjs/OHExtension.h"
#include "heapobjs/SaveTags.h"
#include "mgcore/ResFiles.h"
#include "mgcore/ResourceManager.h"
#include "saveload/HeapStream.h"
#include "tdcore/SharedTDs.h"
#include "tdcore/Values.h"
#include "typedesc/InstrTypes.h"

#include "vi/ObjectTags.h"
#include "vi/VIFactory.h"
#include "vi/VISettings.h"

using namespace std::string_literals;

namespace {

// The count does not include its own four bytes. A stream of 20 bytes becomes 24, and Packed then
// puts 24 in front of the compressed form.
std::string Counted(const std::string& bytes) {
    return HeapStream::Number(int32_t(bytes.size())) + bytes;
}
std::string Packed(const std::string& bytes) {
    // compressBound gives the room for the worst case. compress stores the real length in the same
    // variable, and the rest is cut off below.
    std::string out(compressBound(bytes.size()), '\0');
    uLongf length = out.size();
    compress(reinterpret_cast<Bytef*>(out.data()), &length, reinterpret_cast<const Bytef*>(bytes.data()), bytes.size());
    return HeapStream::Number(int32_t(bytes.size())) + out.substr(0, length);
}
std::string Binary(int32_t flags) {  // a panel that is nothing but its flags
    return Counted(HeapStream().Object(kRootObjectTag, 201, 1).Int(172, flags).Close(kRootObjectTag).Bytes());
}
std::string Text(int32_t flags) {
    return Counted("<SL__rootObject class=\"part\" uid=\"1\"><objFlags>" + std::to_string(flags) +
                   "</objFlags></SL__rootObject>");
}

TEST(LoadInRunTimeTest, TheFirstFormOfAPanelThatAFileHasIsLoaded) {
    constexpr uint32_t kNow = 0x22308000;
    // Where a file has several forms, each has other flags, so objFlags tells which one was
    // loaded: 3 means FPHb, though FPHX comes first in the list. Two rows spoil a length by
    // replacing its highest byte: \x01 makes the unpacked size 16777216 too large, and \x7F does
    // the like to the count inside the stream.
    const struct {
        const char* what;
        uint32_t version;
        // The type is four letters and the closing zero. String literals last as long as the
        // program, so keeping references to them is fine.
        std::vector<std::pair<const char (&)[5], std::string>> resources;
        MgErr err;
        uint32_t flags;
    } cases[] = {
        {"binary before all others",
         kNow,
         {{"FPHX", Text(1)}, {"FPHc", Packed(Binary(2))}, {"FPHb", Packed(Binary(3))}},
         0,
         3},
        {"text", kNow, {{"FPHX", Text(1)}}, 0, 1},
        {"text of a version that had none", 0x08602003, {{"FPHX", Text(1)}}, 8, 0},
        {"not compressed yet", 0x08006100, {{"FPHb", Binary(4)}}, 0, 4},
        {"no panel", kNow, {}, 15, 0},
        {"another size than it says", kNow, {{"FPHb", "\x01" + Packed(Binary(3)).substr(1)}}, 74, 0},
        {"a stream longer than all there is", kNow, {{"FPHb", Packed("\x7F" + Binary(3).substr(1))}}, 74, 0},
        {"a graph without a type",
         kNow,
         {{"FPHb", Packed(Binary(3))}, {"GTMI", "\0\0\0\1\0\0\0\5\xFF\xFF\xFF\xFF"s}},
         1,
         0},
    };
    ASSERT_EQ(0, NewTypeManager());
    const std::string noTypes(6, '\0');
    for (const auto& c : cases) {
        DebugCapture messages;
        OpenResFile resources;
        for (const auto& [type, bytes] : c.resources) ASSERT_EQ(0, resources.Add(type, 7, bytes));
        ASSERT_EQ(0, resources.Add("DTHP", 7, noTypes));
        RFReader file(resources.operator->());
        const std::unique_ptr<VirtualInstrument> vi(CreateVI(kStandardVI, {}, nullptr));
        vi->Settings().savedVersion = c.version;
        ASSERT_EQ(c.err, LoadPanelHeap(*vi, file, 7)) << c.what;
        // A load that fails must leave no heap behind, not even a partly read one.
        if (c.err) {
            EXPECT_EQ(nullptr, vi->GetFPHeap());
            continue;
        }
        EXPECT_EQ(c.flags, HeapExtension(vi->GetFPHeap())->root->objFlags) << c.what;
        ObjectHeap* const panel = vi->GetFPHeap();
        EXPECT_EQ(0, LoadPanelHeap(*vi, file, 7));  // it has it
        // The same pointer shows that the second call kept the panel and did not build another
        // one.
        EXPECT_EQ(panel, vi->GetFPHeap());
    }
    DisposeTypeManager();
}

TEST(LoadInRunTimeTest, ObjectsHaveTheTagsThatWereSavedWithThem) {
    const StartTypes types;
    ASSERT_EQ(0, NewTypeManager());
    const std::string seven =
        "\x22\x30\x80\0"
        "\0\0\0\1\0\5\0\3\0\0\1\0\0"  // one type, I32
        "\0\0\0\7\0\0\0\0"s;
    OpenResFile resources;
    ASSERT_EQ(0, resources.Add("FPHb", 7, Packed(Binary(1))));
    ASSERT_EQ(0, resources.Add("DTHP", 7, std::string(6, '\0')));
    ASSERT_EQ(0, resources.Add("FPTS", 7, "\0\0\0\1\0\0\0\5\0\0\0\4unit\0\0\0\x19"s + seven));
    RFReader file(resources.operator->());
    const std::unique_ptr<VirtualInstrument> vi(CreateVI(kStandardVI, {}, nullptr));
    vi->Settings().savedVersion = 0x22308000;
    ASSERT_EQ(0, LoadPanelHeap(*vi, file, 7));
    // Tags are looked up by object number and then by name. The panel holds only object 1, so tags
    // of object 5 are kept even without that object.
    ASSERT_TRUE(GetObjectTags(*vi) && GetObjectTags(*vi)->Find(5));
    const TagDataTable::Tag* const tag = GetObjectTags(*vi)->Find(5)->Find("unit");
    ASSERT_TRUE(tag);
    EXPECT_EQ(0, tag->readErr);
    int32_t number = 0;
    EXPECT_EQ(0, tag->value->GetContents(&number, GetInt32TDR()));
    EXPECT_EQ(7, number);
    EXPECT_TRUE(tag->attribute) << "it is saved with the object";
    // The VI lives until the end of the test, so its panel is dropped while the type manager is
    // still there.
    vi->SetFPHeap(nullptr);
    DisposeTypeManager();
}

// The fonts of this display, standard ones and that of texts, but for the room that samples of theirs take.
std::string FontTable(int16_t more, int16_t moreInTexts) {
    // Numbers are written with the highest byte first, so dropping two of the four bytes leaves
    // the low 16 bits.
    const auto big = [](int32_t value) { return HeapStream::Number(value).substr(2); };
    const int32_t standard[] = {gStandardFonts.application, gStandardFonts.system, gStandardFonts.dialog};
    std::string entries, names;
    int32_t samples[3];
    for (const int32_t font : standard) {
        uint8_t name[256];
        int16_t size, weight;
        uint16_t style;
        TGetFontInfo(font, nullptr, &size, &style, &weight);
        GetRealName(font, name);
        TFontSampleWidths(font, &samples[0], &samples[1], &samples[2]);
        // Each entry begins with the offset of its font's name from the start of the table. The
        // header takes 8 bytes and the four entries 16 each, so the first name is at 72 and the
        // later ones follow those already collected.
        entries += HeapStream::Number(int32_t(8 + 4 * 16 + names.size())) + big(size) + big(style) + big(weight);
        for (const int32_t sample : samples) entries += big(sample + more);
        // A name begins with its length, and the added 1 takes that byte along.
        names.append(reinterpret_cast<const char*>(name), name[0] + 1u);
    }
    // The fourth entry is the font of the label's text. It has 0x8000 for size, style and weight,
    // and borrows its samples from the application font. Its name is added at the very end, where
    // \b is the character 8, the length of "App Font".
    entries += HeapStream::Number(int32_t(8 + 4 * 16 + names.size())) + big(0x8000) + big(0x8000) + big(0x8000);
    TFontSampleWidths(gStandardFonts.application, &samples[0], &samples[1], &samples[2]);
    for (const int32_t sample : samples) entries += big(sample + moreInTexts);
    return HeapStream::Number(0x10003) + big(3) + big(4) + entries + names + "\bApp Font";
}

// A panel with a label that fits its text.
std::unique_ptr<VirtualInstrument> LoadLabel(const std::string& fonts, Label** label) {
    HeapStream out;
    out.Object(kRootObjectTag, kExtensionClass, 1).Object(SaveTag("root"), kFrontPanelClass, 2);
    out.Object(SaveTag("paneHierarchy"), kPaneClass, 3).Array(SaveTag("zPlaneList"), 1);
    out.Object(kArrayElementTag, kLabelClass, 4).Int(SaveTag("objFlags"), kFitsWidth | kFitsHeight);
    // The bounds are only 15 - 10 = 5 wide, far too narrow for the text, so a label that was
    // fitted again is easy to tell from one that was left alone.
    out.Shorts(SaveTag("bounds"), {10, 10, 20, 15}).Open(SaveTag("textRec"), {{kClassAttribute, 1}}).Int(2, 0);
    out.Value(3, "Temperature").Shorts(4, {10, 10, 20, 15}).Value(5, HeapStream::Number(0xFFFFFF));
    out.Close(SaveTag("textRec")).Close(kArrayElementTag).Close(SaveTag("zPlaneList"));
    out.Close(SaveTag("paneHierarchy")).Close(SaveTag("root")).Close(kRootObjectTag);
    OpenResFile resources;
    EXPECT_EQ(0, resources.Add("FPHb", 7, Packed(Counted(out.Bytes()))));
    EXPECT_EQ(0, resources.Add("DTHP", 7, std::string(6, '\0')));
    if (!fonts.empty()) {
        EXPECT_EQ(0, resources.Add("FTAB", 128, fonts));
    }
    RFReader file(resources.operator->());
    std::unique_ptr<VirtualInstrument> vi(CreateVI(kStandardVI, {}, nullptr));
    vi->Settings().savedVersion = 0x22308000;
    // The ASSERT macros return without a value and can't be used in a function that returns one,
    // so a failure is recorded here and the label is null.
    EXPECT_EQ(0, LoadPanelHeap(*vi, file, 7));
    *label = vi->GetFPHeap() ? static_cast<Label*>(HeapUIDToObj(vi->GetFPHeap(), 4)) : nullptr;
    // The label belongs to the heap of this VI, so callers have to keep the VI while they use it.
    return vi;
}

using PanelFontsThreadTest = PanelProgramsTest;
// With the samples of this display the saved bounds are trusted and stay 5 wide. A sample that
// differs by 1, be it in the standard fonts or in that of the text, makes the label fit its text
// anew.
TEST_F(PanelFontsThreadTest, TextsFitTheFontsOfThisDisplay) {
    const auto load = [](int16_t more, int16_t moreInTexts) {
        Label* label;
        const std::unique_ptr<VirtualInstrument> vi = LoadLabel(FontTable(more, moreInTexts), &label);
        // A missing label gives -1, which fails each of the expectations below.
        return label ? label->bounds.right - label->bounds.left : -1;
    };
    ASSERT_EQ(0, GetResourceManagerService()->Acquire());
    EXPECT_EQ(5, load(0, 0));
    EXPECT_LT(30, load(1, 0));
    EXPECT_LT(30, load(0, 1));
    GetResourceManagerService()->Release();
}

// Somebody asks for a control of a panel that shows later.
TEST(PanelsBeforeWindowsThreadTest, HaveTheFontsOfTheirTexts) {
    ASSERT_TRUE(StartXServer());
    ASSERT_EQ(0, GetMainLoopService()->Acquire());
    ASSERT_EQ(0, GetWindowManagerService()->Acquire());
    ASSERT_EQ(0, NewTypeManager());
    {
        // The inner block makes the VI go before the type manager and the services, which are
        // released in the reverse order of their start.
        Label* label;
        const std::unique_ptr<VirtualInstrument> vi = LoadLabel({}, &label);
        ASSERT_TRUE(label && label->textRec);
        // No font table was saved and no window was opened, yet the text must have a font that can
        // be measured.
        EXPECT_TRUE(TIsValidFont(TGetFont(label->textRec)));
    }
    DisposeTypeManager();
    GetWindowManagerService()->Release();
    GetMainLoopService()->Release();
}

}  // namespace
