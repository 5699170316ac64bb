/*
 * Checks that texts written in a tagged file reach the objects of a panel. VIStringsFile holds the
 * text, Section finds and parses the part for one VI, and ImportPanelStrings walks the CONTENT
 * element of it along the objects of the panel's heap and tells whether anything changed. The
 * panel fixtures build objects by hand, import and then read texts, fonts and bounds back. Where
 * undo matters, the test itself opens and ends the transaction around ImportPanelStrings, while
 * the tests of whole VIs go through ImportStringsIntoVI, ImportVISection or the action of the VI.
 */
#include "actions/Above.h"
#include "translation/VIStringsImport.h"

#include "AppTexts.h"
#include "FuzzTexts.h"
#include "InUTF8.h"
#include "TempFolder.h"
#include "Texts.h"
#include "actions/PanelClick.h"
#include "actions/Requests.h"
#include "actions/RunningPanel.h"
#include "controls/ArrayOnPanel.h"
#include "controls/Boolean.h"
#include "controls/Ring.h"
#include "controls/SlideOnPanel.h"
#include "controls/TabPages.h"
#include "debugger/ErrorTools.h"
#include "execsupp/TextResults.h"
#include "graphs/GraphInMemory.h"
#include "graphs/GraphOnPanel.h"
#include "heapobjs/Annex.h"
#include "heapobjs/ClusterPane.h"
#include "heapobjs/MultiLabel.h"
#include "heapobjs/ObjNames.h"
#include "mgcore/StringUtils.h"
#include "panel/PanelOfVI.h"
#include "panel/TextOnPanel.h"
#include "panel/WindowPicture.h"
#include "panelmenus/MenuFiles.h"
#include "panelmenus/RunTimeMenus.h"
#include "tables/Listbox.h"
#include "tables/TableOnPanel.h"
#include "tables/Tree.h"
#include "tdcore/TDMeasureData.h"
#include "translation/ObjectStringsImport.h"
#include "undo/Transactions.h"
#include "vi/FPDCODataInterface.h"
#include "vi/VIFactory.h"
#include "vi/VISettings.h"

namespace {

std::string Code(const std::string& text) {
    try {
        VIStringsFile(text).Section("a.vi");
        return "-";
    } catch (const StringsFailure& failure) {
        return std::to_string(failure.code) + " in line " + std::to_string(failure.line);
    }
}

// TGetFontInfo fills in all that it knows of a font; just the size is passed on. The name needs
// 256 bytes, as a Pascal string is a length byte and up to 255 characters.
int32_t SizeOf(int32_t font) {
    uint8_t name[256];
    int16_t size = 0, weight = 0;
    uint16_t style = 0;
    TGetFontInfo(font, name, &size, &style, &weight);
    return size;
}

TEST(VIStringsReaderTest, TextsHaveTheirOwnMarks) {
    // The section of other.vi is damaged and comes first. Making the file must succeed
    // nevertheless, and so must reading the section behind it: damage counts only when its own
    // section is asked for.
    const VIStringsFile file(
        "<VI syntaxVersion=11 name=\"other.vi\"><DESC>a << </VI</DESC></VI>\n"
        "<VI name=\"a \"\"b\"\".vi\">\n<DESC>a<<b>>c\"\"d<CRLF>\ne</DESC>\n"
        "<CONTENT><LABEL><STEXT>one<FONT size=13 style='BI'>two</STEXT></LABEL></CONTENT><BDCONTENT> > </VI>");
    EXPECT_THROW(file.Section("other.vi"), StringsFailure);
    const StringsElement section = file.Section("a \"b\".vi");
    // Marks that belong to the text are doubled in the file: << gives <, >> gives > and two quotes
    // give one. A line break of the file itself adds nothing, so "d<CRLF>", a break and "e" become
    // d, \r\n, e with no second line feed.
    EXPECT_EQ("a<b>c\"d\r\ne", section.Child("DESC")->text);
    // FONT has no end tag. It becomes a child of the STEXT and takes the text that follows it, so
    // "one" stays with the STEXT and "two" belongs to the FONT.
    const StringsElement& styled = section.Child("CONTENT")->children[0].children[0];
    EXPECT_EQ("one", styled.text);
    EXPECT_EQ("two", styled.children[0].text);
    EXPECT_EQ(13, styled.children[0].Number("size"));
    EXPECT_EQ("BI", styled.children[0].Attribute("style"));
    // The BDCONTENT has no end tag and holds a lone >, which would be failure 3 in a DESC. It is
    // found all the same and doesn't spoil the section.
    EXPECT_TRUE(section.Child("BDCONTENT"));

    const std::pair<const char*, const char*> kDamaged[] = {
        {"", "12 in line 1"},
        {"<VI name=\"a.vi\">\n<Desc></Desc></VI>", "1 in line 2"},
        {"<VI name=\"a.vi\"><DESC>a\n></DESC></VI>", "3 in line 2"},
        {"<VI name=\"a.vi\"><DESC>a \" b</DESC></VI>", "3 in line 1"},
        {"<VI name=\"a.vi\"><DESC></TIP></VI>", "2 in line 1"},
        {"<VI name=\"a.vi\"><DESC>", "4 in line 1"},
    };
    for (const auto& [text, error] : kDamaged) EXPECT_EQ(error, Code(text)) << text;
    // Reading stops at the </VI> of the wanted section, so neither the section that is left open
    // nor the stray end tag behind it matters.
    EXPECT_EQ("-", Code("<VI name=\"a.vi\"></VI><VI name=b></DESC>")) << "what follows is another one's";
    EXPECT_EQ("-", Code("\xEF\xBB\xBF<VI name=\"a.vi\"></VI>")) << "an editor has marked it as UTF-8";
    // Offsets count from behind the three bytes of the mark, so 0 is the < of the tag.
    EXPECT_EQ("<VI>", VIStringsFile("\xEF\xBB\xBF<VI>").Excerpt(0)) << "reports quote the text without that mark";
    // Here the search has to go past b.vi and meets a DESC outside of a section. That is failure 2
    // at its line, rather than the 12 of a name that isn't found.
    EXPECT_EQ("2 in line 2", Code("<VI name=\"b.vi\"></VI>\n<DESC></DESC>"));
    // So many open levels have to end in an ordinary failure. A reader that called itself once per
    // level without a limit could run out of stack here.
    std::string deep = "<VI name=\"a.vi\">";
    for (int i = 0; i < 100000; i++) deep += "<PARTS>";
    EXPECT_EQ("3 in line 1", Code(deep));
}

TEST(VIStringsReaderTest, PathsAreMadeNameByName) {
    // Each entry is put right behind "<PATH", so it starts with attributes or with the > that ends
    // the tag. Without a type the path is absolute. Names are split at SEP: "", "", "menus",
    // "de.rtm" leads up twice and gives ../../menus/de.rtm. An empty name within an absolute path
    // is failure 19, as are names in something that is no path; an unknown type is failure 6.
    const std::pair<const char*, const char*> kPaths[] = {
        {">home<SEP>a.vi", "/home/a.vi"},
        {" type=\"absolute\">", "/"},
        {" type=\"relative\">dir<SEP>file.ext", "dir/file.ext"},
        {" type=\"relative\"><SEP><SEP>menus<SEP>de.rtm", "../../menus/de.rtm"},  // an empty name leads up
        {" type=\"absolute\">a<SEP><SEP>b", "19"},
        {" type=\"not-a-path\">", "none"},
        {" type=\"not-a-path\">a", "19"},
        {" type=\"other\">a", "6"},
    };
    for (const auto& [path, expected] : kPaths) {
        const VIStringsFile file("<VI name=\"a\"><PATH" + std::string(path) + "</PATH></VI>");
        std::string read;
        try {
            // Child gives a pointer into the section. Using it within the same expression keeps it
            // valid even if Section returns a temporary, and the other tests pass CONTENT on in
            // the same way.
            const PathRef made = ReadStringsPath(*file.Section("a").Child("PATH"));
            read = made.IsAPath() ? made.ToString(PathRefFormatUnix()) : "none";
        } catch (const StringsFailure& failure) {
            read = std::to_string(failure.code);
        }
        EXPECT_EQ(expected, read) << path;
    }
}

// Texts, fonts and lists of a panel come back, too.
class PanelStringsThreadTest : public TextOnPanelTest {};
TEST_F(PanelStringsThreadTest, ItemsOfShortcutMenusHaveTexts) {
    auto* const control = AddControl<Listbox>(panel, kListboxControlClass, GetInt32TDR(), {10, 10, 90, 90});
    auto* const annex = AddPart<Annex>(control, kAnnexClass, kAnnexPart, {});
    // The texts may come with or without one for the entry at level 0. Both lists must end up the
    // same: Start at menu[1] and Halt at menu[3], with no text used up by the separator at
    // menu[2].
    const std::string strings[] = {"<STRING>Start</STRING><STRING>Halt</STRING>",
                                   "<STRING>Menubar</STRING><STRING>Start</STRING><STRING>Halt</STRING>"};
    for (const std::string& texts : strings) {
        // Made anew in each round, since reading back at the end overwrites it with the imported
        // texts.
        ProgramMenu menu = {{0, "Menubar", ""}, {1, "Go", "GO"}, {1, "", "APP_SEPARATOR"}, {1, "Stop", "STOP"}};
        const std::string bytes = FlattenRTMenuData(menu);
        // The flattened menu becomes a single Pascal string below, whose length has to fit into
        // one byte.
        ASSERT_GT(256u, bytes.size());
        // A list of strings in memory: a count of four bytes, here 1 with its lowest byte first,
        // then the length byte and the bytes of the only string. The 4 is needed because the zeros
        // would otherwise end the literal.
        const std::string list = std::string("\1\0\0\0", 4) + char(bytes.size()) + bytes;
        ASSERT_EQ(0, DSSetHandleFromBytes(reinterpret_cast<UHandle*>(&annex->rtPopupString), list.data(), list.size()));
        // The format has to fit the bytes above, as it is kept apart from them; the same one is
        // used to read them back.
        annex->rtPopupVersion = int32_t(kMenuFormat);
        const VIStringsFile file("<VI name=\"a\"><CONTENT><CONTROL ID=" + std::to_string(kListboxControlClass) +
                                 " name=\"\"><PARTS><PART ID=" + std::to_string(kAnnexPart) + "><RTM_STRINGS>" + texts +
                                 "</RTM_STRINGS></PART></PARTS></CONTROL></CONTENT></VI>");
        EXPECT_TRUE(ImportPanelStrings(vi->GetFPHeap(), *file.Section("a").Child("CONTENT")));
        const std::string read = PStrToStdString(CPStrIndex(annex->rtPopupString, 0));
        ASSERT_EQ(0, UnflattenRTMenuData(read, kMenuFormat, &menu));
        EXPECT_EQ("Start", menu[1].name);
        EXPECT_EQ("Halt", menu[3].name);
    }
}
TEST_F(PanelStringsThreadTest, TextsOfDecorationsComeFromTheBackmost) {
    Pane* const pane = panel->GetPane();
    const auto withText = [](Label* label) {
        const Rect place = {0, 0, 10, 50};
        label->textRec = TNew(&place, kWrapWords, nullptr, 0, gStandardFonts.application, 0, 0xFFFFFF);
        return label;
    };
    // What is added first lies in front, both in the pane and in the group. The file counts from
    // the back, so its texts 1 to 4 go to back, behind, inFront and front, and the group takes its
    // place between the two single labels.
    const Label* const front = withText(AddToPane<Label>(pane, kLabelClass));
    auto* const group = AddToPane<Grouper>(pane, kGrouperClass);
    const Label* const inFront = withText(AddPart<Label>(group, kLabelClass, 0, {}));
    const Label* const behind = withText(AddPart<Label>(group, kLabelClass, 0, {}));
    const Label* const back = withText(AddToPane<Label>(pane, kLabelClass));
    const VIStringsFile file(
        "<VI name=\"a\"><CONTENT><LABEL><STEXT>1</STEXT></LABEL><GROUPER><LABEL><STEXT>2</STEXT></LABEL>"
        "<LABEL><STEXT>3</STEXT></LABEL></GROUPER><LABEL><STEXT>4</STEXT></LABEL></CONTENT></VI>");
    EXPECT_TRUE(ImportPanelStrings(vi->GetFPHeap(), *file.Section("a").Child("CONTENT")));
    std::string texts;
    // Visits the labels from the backmost to the front, so "1234" proves that none of them got the
    // text of another.
    for (const Label* const label : {back, behind, inFront, front}) texts += LStrHandleToStdString(label->GetText());
    EXPECT_EQ("1234", texts);
}
TEST_F(PanelStringsThreadTest, ShorterTextsLeaveNothingOfLongerOnes) {
    auto* const control = AddControl<Listbox>(panel, kListboxControlClass, GetInt32TDR(), {40, 10, 90, 90});
    Label* const caption = AddText(control, kCaptionPart, {10, 10, 30, 90});
    // Lets the bounds follow the text. The second, shorter text thus makes the caption narrower
    // and uncovers a strip of the panel where the end of the longer one was drawn.
    caption->objFlags |= kFitsWidth;
    // There must be a window before the first import, as the check below is about what is drawn in
    // it.
    Open();
    for (const char* const text : {"Customer's order", "Order"}) {
        const VIStringsFile file("<VI name=\"a\"><CONTENT><CONTROL ID=" + std::to_string(kListboxControlClass) +
                                 " name=\"\"><PARTS><PART ID=" + std::to_string(kCaptionPart) + "><LABEL><STEXT>" +
                                 text + "</STEXT></LABEL></PART></PARTS></CONTROL></CONTENT></VI>");
        EXPECT_TRUE(ImportPanelStrings(vi->GetFPHeap(), *file.Section("a").Child("CONTENT")));
        EXPECT_EQ(0u, PixelsLeftBehind(window)) << text;
    }
}
TEST_F(PanelStringsThreadTest, TextsInClustersHaveDefaultsOfTheirOwn) {
    const TDImpPtr type = (MakeClusterTD() << GetFloat64TDR() << GetStringTDR()).Canonical();
    auto* const cluster = AddControl<StdCluster>(panel, kClusterClass, type, {10, 10, 90, 90});
    Pane* const pane = GivePane(cluster);
    for (int32_t i = 0; i < 2; i++) {
        DDO* const element = AddToPane<DDO>(pane, i ? kStringClass : kNumericClass);
        // The elements have to be made and listed in the order of the cluster's type, number first
        // and string second, since the type of each is looked up by its index.
        element->typeDesc = AddTypeToVI(cluster->heap, GetEltTDR(type, uint32_t(i)));
        ASSERT_EQ(0, ObjListInsert(&cluster->ddoList, element, ObjList::kAtEnd));
    }
    const QXDataPtr value{type, cluster->owner->DataPtr(cluster, 1)};
    // A witness: the file has a default for the string only, so this number beside it in the same
    // cluster must come through unchanged.
    value.Element(0).SetDouble(1.5);
    const std::string id = std::to_string(kClusterClass), stringID = std::to_string(kStringClass);
    // The inner CONTENT belongs to the cluster. Neither object has a label, and an empty name is
    // what finds them.
    const VIStringsFile file("<VI name=\"a\"><CONTENT><CONTROL ID=" + id +
                             " name=\"\"><CONTENT><CONTROL ID=" + stringID +
                             " name=\"\"><DEFAULT><STRING>Text</STRING></DEFAULT></CONTROL></CONTENT></CONTROL>"
                             "</CONTENT></VI>");
    EXPECT_TRUE(ImportPanelStrings(vi->GetFPHeap(), *file.Section("a").Child("CONTENT")));
    EXPECT_EQ(1.5, value.Element(0).GetDouble());
    std::string text;
    EXPECT_EQ(0, value.Element(1).GetString(&text));
    EXPECT_EQ("Text", text);
}
// An array's cells become as large as their texts need.
TEST_F(PanelStringsThreadTest, ElementsOfArraysAndMembersOfGroupsHaveTexts) {
    auto* const group = AddToPane<Grouper>(panel->GetPane(), kGrouperClass);
    const Label* const grouped = AddText(group, 0, {150, 10, 170, 90});
    IndexArray* const array = AddNumberArray(panel, 1, 3, 1);
    auto* const element = static_cast<StdNumeric*>(array->element);
    Label* const caption = AddText(element, kCaptionPart, {11, 51, 25, 85}, kUnwrapped);
    // Without this flag the caption would keep its bounds and the cells would have no reason to
    // grow.
    caption->objFlags |= kFitsWidth;
    const std::string label = "<LABEL><STEXT>A long caption</STEXT></LABEL>",
                      number = "<CONTROL ID=" + std::to_string(kNumericClass) +
                               " name=\"\"><PARTS><PART ID=" + std::to_string(kCaptionPart) + ">" + label +
                               "</PART></PARTS></CONTROL>";
    // The label of the group stands within PARTS here, while another test has labels directly in
    // the GROUPER. Both ways have to lead to the labels of the group.
    const VIStringsFile file("<VI name=\"a\"><CONTENT><GROUPER><PARTS>" + label +
                             "</PARTS></GROUPER><CONTROL ID=" + std::to_string(kArrayClass) + " name=\"\"><CONTENT>" +
                             number + "</CONTENT></CONTROL></CONTENT></VI>");
    EXPECT_TRUE(ImportPanelStrings(vi->GetFPHeap(), *file.Section("a").Child("CONTENT")));
    EXPECT_EQ("A long caption", LStrHandleToStdString(grouped->GetText()));
    EXPECT_EQ("A long caption", LStrHandleToStdString(caption->GetText()));
    EXPECT_GE(array->CellSize().h, RectWidth(&caption->bounds));
    const Part* const content = FindPart(array, kContentPart);
    // The content is one cell wide, so it has to follow when the cells grow; otherwise the wider
    // cells would be cut off.
    EXPECT_EQ(array->CellSize().h, RectWidth(&content->bounds));
}
// As when a program changes a text: here in a button whose text lies in its middle, in a cluster that fits its elements.
TEST_F(PanelStringsThreadTest, WhatIsAroundTextsMakesRoomForThem) {
    const TDImpPtr type = (MakeClusterTD() << GetBooleanTDR()).Canonical();
    // The frame of the cluster lies 2 outside of its content on all sides. The place serves both
    // the button and the text in it, so at first the text fills the button exactly.
    const Rect outer = {20, 10, 90, 60}, inner = {22, 12, 88, 58}, place = {20, 5, 40, 35};
    auto* const cluster = AddControl<StdCluster>(panel, kClusterClass, type, outer);
    cluster->objFlags |= StdCluster::kFits;
    const auto* const frame = AddPart<Cosmetic>(cluster, kCosmeticClass, kFramePart, outer);
    AddPart<Cosmetic>(cluster, kCosmeticClass, kContentPart, inner);
    auto* const boolean = AddToPane<StdBool>(GivePane(cluster, inner), kBooleanClass, place);
    ASSERT_EQ(0, ObjListInsert(&cluster->ddoList, boolean, ObjList::kAtEnd));
    const auto* const button = AddPart<Cosmetic>(boolean, kCosmeticClass, kButtonPart, place);
    Label* const caption = AddText(boolean, kCaptionPart, {5, 5, 18, 35}, kUnwrapped);
    auto* const text = static_cast<MultiLabel*>(AddText(boolean, kButtonTextPart, place, kUnwrapped, kMultiLabelClass));
    constexpr uint32_t kLocked = 0x10;
    constexpr uint16_t kInTheMiddle = 15;
    // The buffer gets one empty string, to match the single STRING of the file.
    ASSERT_EQ(0, CPStrSetEmptyCount(&text->buf, 1));
    // Ties the text to the button: its position is worked out from that part, and howGrow says
    // how.
    text->masterPart = kButtonPart;
    text->howGrow = kInTheMiddle;
    text->objFlags |= kLocked | kFitsWidth;
    caption->objFlags |= kFitsWidth;
    boolean->MinButSize = {int16_t(RectHeight(&place)), int16_t(RectWidth(&place))};
    const std::string parts = "<PARTS><PART ID=" + std::to_string(kButtonTextPart) +
                              "><MLABEL><STRINGS><STRING>fluorescent</STRING></STRINGS></MLABEL></PART><PART ID=" +
                              std::to_string(kCaptionPart) +
                              "><LABEL><STEXT>The fluorescent lamp</STEXT></LABEL></PART></PARTS>";
    const VIStringsFile file("<VI name=\"a\"><CONTENT><CONTROL ID=" + std::to_string(kClusterClass) +
                             " name=\"\"><CONTENT><CONTROL ID=" + std::to_string(kBooleanClass) + " name=\"\">" + parts +
                             "</CONTROL></CONTENT></CONTROL></CONTENT></VI>");
    // The import records its changes in the transaction that is open, which lets the undo at the
    // end take back the whole layout in one step.
    ASSERT_EQ(0, BeginTransaction(vi.get(), 55, nullptr, kSingle));
    EXPECT_TRUE(ImportPanelStrings(vi->GetFPHeap(), *file.Section("a").Child("CONTENT")));
    EndTransaction(vi.get());
    // Growth goes from the inside out: a longer text widens the button, the caption widens the
    // boolean around it, and the cluster, which fits its elements, widens its frame.
    EXPECT_GT(RectWidth(&button->bounds), RectWidth(&text->bounds));
    EXPECT_GE(boolean->bounds.right, caption->bounds.right);
    EXPECT_GT(RectWidth(&frame->bounds), RectWidth(&boolean->bounds));
    ASSERT_EQ(0, UndoRedo(vi.get(), kUndo));
    // Undo must bring back the sizes that followed from the texts, too, and not just the texts.
    EXPECT_EQ(RectWidth(&place), RectWidth(&button->bounds));
}
TEST_F(PanelStringsThreadTest, FramesOfRingsFollowTheLongestItem) {
    // The frame stands 2 away from the text on all sides, for instance 40 + 2 = 42. The last check
    // relies on that distance.
    constexpr Rect kText = {10, 10, 30, 40}, kAround = {8, 8, 32, 42};
    constexpr uint16_t kAllEdges = 0xF0;
    auto* const ring = AddControl<StdRing>(panel, kRingClass, GetUInt16TDR(), kAround);
    auto* const items = static_cast<MultiLabel*>(AddText(ring, kRingTextPart, kText, kUnwrapped, kMultiLabelClass));
    ASSERT_EQ(0, CPStrSetEmptyCount(&items->buf, 2));
    items->objFlags |= kFitsWidth;
    auto* const frame = AddPart<Cosmetic>(ring, kCosmeticClass, kFramePart, kAround);
    // The frame follows the bounds of the text instead of those of the ring, with all of its
    // edges.
    frame->masterPart = kRingTextPart;
    frame->howGrow = kAllEdges;
    const VIStringsFile file("<VI name=\"a\"><CONTENT><CONTROL ID=" + std::to_string(kRingClass) +
                             " name=\"\"><PARTS><PART ID=" + std::to_string(kRingTextPart) +
                             "><MLABEL><STRINGS><STRING>slow</STRING><STRING>as fast as possible</STRING></STRINGS>"
                             "</MLABEL></PART></PARTS></CONTROL></CONTENT></VI>");
    EXPECT_TRUE(ImportPanelStrings(vi->GetFPHeap(), *file.Section("a").Child("CONTENT")));
    // The ring has one width for all of its items, so "as fast as possible" decides it, whichever
    // item is showing.
    EXPECT_LT(RectWidth(&kText), RectWidth(&items->bounds));
    EXPECT_EQ(items->bounds.right + 2, frame->bounds.right);
}
TEST_F(PanelStringsThreadTest, TabsFitLargerLetters) {
    constexpr Rect kRow = {10, 10, 30, 190};
    TabControl* const tabs = AddTabPages(panel, GetUInt32TDR(), {30, 10, 95, 190});
    auto* const row = AddPart<TabArray>(tabs, kTabArrayClass, kTabPagePart, kRow);
    // The row starts 20 high. Letters of size 40 can't fit into that, so the import has to make it
    // higher although the file brings no new text, just a font.
    row->frontRow = kRow;
    row->objFlags |= TabArray::kOnTop;
    AddText(row, kTabCaptionPart, kRow, kOneLine);
    const VIStringsFile file("<VI name=\"a\"><CONTENT><CONTROL ID=" + std::to_string(kTabControlClass) +
                             " name=\"\"><PRIV><PAGE_CAP_FONT><FONT size=40></PAGE_CAP_FONT></PRIV></CONTROL></CONTENT>"
                             "</VI>");
    EXPECT_TRUE(ImportPanelStrings(vi->GetFPHeap(), *file.Section("a").Child("CONTENT")));
    EXPECT_LT(RectHeight(&kRow), RectHeight(&row->frontRow));
}
TEST_F(PanelStringsThreadTest, FontsComeFromTheFileAndAreSetOnce) {
    auto* const control = AddControl<Listbox>(panel, kListboxControlClass, GetInt32TDR(), {10, 10, 90, 90});
    auto* const items = static_cast<MultiLabel*>(
        AddText(control, kButtonTextPart, {0, 10, 10, 90}, kWrapWords, kMultiLabelClass));
    // Two empty strings for the two items; the next line then makes the first of them the one that
    // shows.
    ASSERT_EQ(0, CPStrSetEmptyCount(&items->buf, 2));
    items->ReplaceText(0);
    Label* const caption = AddText(control, kCaptionPart, {0, 10, 10, 90});
    // Spaces and line breaks between tags, and attributes such as order and type, must not disturb
    // the import. The FONT before STRINGS applies to both items, and its color is hexadecimal: FF
    // is 0xFF.
    const VIStringsFile file(
        "<VI name=\"a\"><CONTENT><CONTROL ID=" + std::to_string(kListboxControlClass) +
        " name=\"\">\n <PARTS> <PART ID=" + std::to_string(kButtonTextPart) +
        " order=0 type=\"Multi Label\"> <MLABEL> <FONT size=27 color=FF> <STRINGS> <STRING>AUS</STRING>"
        " <STRING>EIN</STRING> </STRINGS> </MLABEL> </PART> <PART ID=" +
        std::to_string(kCaptionPart) +
        "> <LABEL> <STEXT> <FONT size=31 style='B'>Na</STEXT> </LABEL> </PART> </PARTS> </CONTROL>"
        " </CONTENT></VI>");
    // Each call reads the section again, so the second import starts from the same texts as the
    // first.
    const auto import = [&] { return ImportPanelStrings(vi->GetFPHeap(), *file.Section("a").Child("CONTENT")); };
    EXPECT_TRUE(import());
    EXPECT_EQ("Na", LStrHandleToStdString(caption->GetText()));
    for (const char* const shown : {"AUS", "EIN"}) {
        EXPECT_EQ(shown, LStrHandleToStdString(items->GetText()));
        int32_t font = TGetFont(items->textRec);
        uint32_t color = 0, background = 0;
        int32_t start = 0, end = 0;
        TGetFontAndColor(items->textRec, &color, &background);
        // A font can belong to the whole text or to a run of letters within it. If there are runs,
        // the first one overrides what was asked for the whole.
        if (TGetRunCount(items->textRec)) TGetRun(items->textRec, 0, &font, &color, &start, &end);
        EXPECT_EQ(27, SizeOf(font)) << shown;
        EXPECT_EQ(0xFFu, color) << shown;
        // Goes on to the second item, which must have the same font and color. After the last
        // round it merely shows that item once more.
        items->ReplaceText(1);
    }
    // The result tells whether anything changed. Texts and fonts already match the file here, so a
    // second import must leave them alone.
    EXPECT_FALSE(import()) << "nothing is new";
}
TEST_F(PanelStringsThreadTest, WordsKeepTheColorOfThoseBeforeThem) {
    auto* const control = AddControl<Listbox>(panel, kListboxControlClass, GetInt32TDR(), {10, 10, 90, 90});
    Label* const caption = AddText(control, kCaptionPart, {0, 10, 10, 90});
    // Three fonts make three runs. The last one names only a style, so the "!" keeps the FF0000 of
    // "jetzt" and neither falls back to a default nor to the FF of the first.
    const VIStringsFile file("<VI name=\"a\"><CONTENT><CONTROL ID=" + std::to_string(kListboxControlClass) +
                             " name=\"\"><PARTS><PART ID=" + std::to_string(kCaptionPart) +
                             "><LABEL><STEXT><FONT color=FF>Halt, <FONT color=FF0000>jetzt<FONT style='B'>!</STEXT>"
                             "</LABEL></PART></PARTS></CONTROL></CONTENT></VI>");
    EXPECT_TRUE(ImportPanelStrings(vi->GetFPHeap(), *file.Section("a").Child("CONTENT")));
    std::vector<uint32_t> colors;
    for (int32_t i = 0; i < TGetRunCount(caption->textRec); i++) {
        int32_t font, start, end;
        // The color goes straight into the new element of the vector; the other values are
        // required by the call but not used.
        TGetRun(caption->textRec, i, &font, &colors.emplace_back(), &start, &end);
    }
    EXPECT_EQ((std::vector<uint32_t>{0x0000FF, 0xFF0000, 0xFF0000}), colors);
}
TEST_F(PanelStringsThreadTest, UndoTakesBackWhatObjectsSay) {
    auto* const listbox = AddControl<Listbox>(panel, kListboxControlClass, GetInt32TDR(), {10, 10, 90, 90});
    Label* const caption = AddText(listbox, kCaptionPart, {0, 10, 10, 90});
    caption->SetText(reinterpret_cast<const uint8_t*>("Names"), 5);
    ItemTexts items;
    ASSERT_TRUE(items.Resize(2, 1));
    items.At(0, 0) = "one";
    items.At(1, 0) = "two";
    listbox->ReplaceItems(items);
    listbox->Cells().columnHeaders = {"head"};
    // Puts one sample of each kind into a string: the caption and its size, the second item, the
    // column header and the font size of the first cell. One comparison then covers all that the
    // import touches.
    const auto texts = [&] {
        const CellLook look = listbox->Cells().looks.At({0, 0});
        int32_t font = TGetFont(caption->textRec);
        uint32_t color = 0;
        int32_t start = 0, end = 0;
        if (TGetRunCount(caption->textRec)) TGetRun(caption->textRec, 0, &font, &color, &start, &end);
        return LStrHandleToStdString(caption->GetText()) + " " + std::to_string(SizeOf(font)) + " " +
               listbox->Data().texts.At(1, 0) + " " + listbox->Cells().columnHeaders[0] + " " +
               std::to_string(SizeOf(look.font));
    };
    const std::string before = texts();
    const VIStringsFile file(
        "<VI name=\"a\"><CONTENT><CONTROL ID=" + std::to_string(kListboxControlClass) +
        " name=\"\"><PARTS><PART ID=" + std::to_string(kCaptionPart) +
        "><LABEL><STEXT><FONT size=31>Namen</STEXT></LABEL></PART></PARTS><PRIV><CELL_FONTS>[0 0]<FONT size=29>"
        "</CELL_FONTS><COL_HEADER><STRING>Kopf</STRING></COL_HEADER><STRINGS><STRING>eins</STRING><STRING>zwei</STRING>"
        "</STRINGS></PRIV></CONTROL></CONTENT></VI>");
    constexpr int32_t kImport = 55;
    ASSERT_EQ(0, BeginTransaction(vi.get(), kImport, nullptr, kSingle));
    EXPECT_TRUE(ImportPanelStrings(vi->GetFPHeap(), *file.Section("a").Child("CONTENT")));
    EXPECT_EQ(0u, EndTransaction(vi.get()));
    // Each part comes from its own tag: Namen and 31 from the STEXT, zwei from STRINGS, Kopf from
    // COL_HEADER, and 29 from CELL_FONTS, where [0 0] names the cell.
    EXPECT_EQ("Namen 31 zwei Kopf 29", texts());
    EXPECT_EQ(0, UndoRedo(vi.get(), kUndo));
    EXPECT_EQ(before, texts());
    EXPECT_EQ(0, UndoRedo(vi.get(), kRedo));
    EXPECT_EQ("Namen 31 zwei Kopf 29", texts());
}

class SlideStringsThreadTest : public SlideOnPanelTest {};
TEST_F(SlideStringsThreadTest, ItemsAlongTheScaleHaveTexts) {
    StdSlide* const slide = AddSlide(panel, GetFloat64TDR(), 100);
    // The items stand along the scale instead of numbers, so the length of their texts decides how
    // much room the scale needs.
    slide->objFlags |= StdSlide::kShowsItems;
    const Rect place = {110, 100, 126, 160};
    // The texts don't belong to the slide itself but to a ring that is its value display. The file
    // mirrors that: the PART holds a CONTROL of its own with PARTS again.
    auto* const display = AddPart<StdRing>(slide, kRingClass, kValueDisplayPart, place);
    display->typeDesc = slide->typeDesc;
    auto* const items = static_cast<MultiLabel*>(AddText(display, kRingTextPart, place, kWrapWords, kMultiLabelClass));
    ASSERT_EQ(0, CPStrSetEmptyCount(&items->buf, 2));
    Open();
    const VIStringsFile file("<VI name=\"a\"><CONTENT><CONTROL ID=" + std::to_string(kSlideClass) +
                             " name=\"\"><PARTS><PART ID=" + std::to_string(kValueDisplayPart) +
                             "><CONTROL ID=" + std::to_string(kRingClass) +
                             " name=\"\"><PARTS><PART ID=" + std::to_string(kRingTextPart) +
                             "><MLABEL><STRINGS><STRING>langsam</STRING><STRING>so schnell es geht</STRING></STRINGS>"
                             "</MLABEL></PART></PARTS></CONTROL></PART></PARTS></CONTROL></CONTENT></VI>");
    // Read before the import, because the longer texts push the left edge of the scale outwards
    // and only the difference shows it.
    const int32_t before = slide->GetScale()->bounds.left;
    EXPECT_TRUE(ImportPanelStrings(vi->GetFPHeap(), *file.Section("a").Child("CONTENT")));
    EXPECT_LT(slide->GetScale()->bounds.left, before) << "they have room";
    EXPECT_EQ(0u, PixelsLeftBehind(window));
}

class GraphStringsThreadTest : public GraphOnPanelTest {};
TEST_F(GraphStringsThreadTest, LegendsOfDigitalGraphsListThem) {
    AddGraph(kDigitalGraph, MakeArrayTD(1, MakeDigitalWaveformTD()));
    graph->objFlags |= kGraphTreeLegend;
    const auto* const legend = AddPart<Tree>(graph, kTreeClass, kTreeLegendPart, {150, 0, 155, 100});
    // The graph gets one waveform with some samples before it is shown, so that there is a line
    // for the legend to list.
    ASSERT_EQ(0, Value().SetArraySize(1));
    const QXDataPtr lines = GraphInMemoryTest::Element(Value().Element(0), 2);
    GraphInMemoryTest::SetRows<uint8_t>(GraphInMemoryTest::Element(lines, 1), 1, {0, 1, 1, 0});
    Show();
    const VIStringsFile file("<VI name=\"a\"><CONTENT><CONTROL ID=" + std::to_string(kGraphClass) +
                             " name=\"\"><PRIV><PLOTS><STRING>Takt</STRING></PLOTS></PRIV></CONTROL></CONTENT></VI>");
    EXPECT_TRUE(ImportPanelStrings(vi->GetFPHeap(), *file.Section("a").Child("CONTENT")));
    // The file names the plot of the graph and doesn't mention the legend. The legend has to pick
    // the name up by itself.
    EXPECT_EQ("Takt", legend->CellText({0, 0}));
}

class TableStringsThreadTest : public TableOnPanelTest {};
TEST_F(TableStringsThreadTest, RowsFitThem) {
    Fill(1, 1);
    // With this flag the heights of rows follow their contents: the letters of size 40 in row 0
    // and the three lines of the header, split by LF.
    table->tableFlags |= BaseTable::kRowsFitText;
    table->Cells().columnHeaders = {"a"};
    const VIStringsFile file("<VI name=\"a\"><CONTENT><CONTROL ID=" + std::to_string(kTableControlClass) +
                             " name=\"\"><PRIV><CELL_FONTS>[0 0]<FONT size=40></CELL_FONTS><COL_HEADER><STRING>a<LF>b<LF>c"
                             "</STRING></COL_HEADER></PRIV></CONTROL></CONTENT></VI>");
    EXPECT_TRUE(ImportPanelStrings(vi->GetFPHeap(), *file.Section("a").Child("CONTENT")));
    // Looks the height up at the time of the call, so the same lambda serves before and after an
    // import. The height belongs to the row as a whole, hence the index for every column.
    const auto height = [this](int32_t row) { return table->Cells().looks.At({row, kEveryIndex}).height; };
    const int32_t before = height(kHeaderIndex);
    EXPECT_LT(kRowHeight, height(0));
    EXPECT_LT(kRowHeight, before);
    const VIStringsFile higher("<VI name=\"a\"><CONTENT><CONTROL ID=" + std::to_string(kTableControlClass) +
                               " name=\"\"><PRIV><COL_HEADER><STRING>a<LF>b<LF>c<LF>d</STRING></COL_HEADER></PRIV>"
                               "</CONTROL></CONTENT></VI>");
    // Only the second import is in a transaction. Undo therefore leads back to the header with
    // three lines, not to the height it had before the first one.
    ASSERT_EQ(0, BeginTransaction(vi.get(), 55, nullptr, kSingle));
    EXPECT_TRUE(ImportPanelStrings(vi->GetFPHeap(), *higher.Section("a").Child("CONTENT")));
    EndTransaction(vi.get());
    EXPECT_LT(before, height(kHeaderIndex));
    EXPECT_EQ(0, UndoRedo(vi.get(), kUndo));
    EXPECT_EQ(before, height(kHeaderIndex));
}

// They are tables by their class, but none of those that have cells.
TEST(ObjectStringsImportTest, TablesOfDigitalDataTakeNoTextsOfCells) {
    // The same number stands in the ID of the file below and has to be changed along with it.
    constexpr int32_t kDigitalTable = 226;
    const std::unique_ptr<VirtualInstrument> vi(CreateVI(kStandardVI, {}, nullptr));
    Pane* const pane = MakePanel(*vi);
    AddToPane<DDO>(pane, kDigitalTable);
    const VIStringsFile file(
        "<VI name=\"a\"><CONTENT><CONTROL ID=226 name=\"\"><PRIV><CELL_FONTS>[0 0]<FONT size=9></CELL_FONTS>"
        "<ROW_HEADER><STRING>a</STRING></ROW_HEADER></PRIV></CONTROL></CONTENT></VI>");
    // Fonts of cells and row headers are passed over for this class: nothing changes and no
    // failure is thrown. Treating the object as a table with cells would reach for data it doesn't
    // have.
    EXPECT_FALSE(ImportPanelStrings(pane->heap, *file.Section("a").Child("CONTENT")));
}

// Gives a test a loaded VI with one number on its panel, found in the heap as object 11, and a
// folder for the files of texts and the log.
class VIStringsImportThreadTest : public PanelProgramsTest {
protected:
    void SetUp() override {
        // A failed ASSERT leaves only the function it stands in. This wrapper makes the rest of
        // the setup stop as well when the base class couldn't get ready.
        ASSERT_NO_FATAL_FAILURE(PanelProgramsTest::SetUp());
        // The switch is global and outlives the test, so TearDown has to put it back.
        gDebugSwitches.unattended = true;
        // The diagram ends at once; these tests need the panel and the settings of the VI, not a
        // program that does something.
        program = std::make_unique<LoadedVI>([](DSHeader*, QE*, int64_t) { return kEndOfDiagram; },
                                             std::vector<Terminal>{{GetInt32TDR(), true}});
        program->Init();
        SetPanelTypes(program->vi, {GetInt32TDR()});
        ASSERT_EQ(0, program->vi.FPData().Init(program->vi));
        LoadPanelOf(program->vi, 1);
    }
    void TearDown() override {
        gDebugSwitches.unattended = false;
        PanelProgramsTest::TearDown();
    }
    // Wraps the content into a section for Test.vi and imports it from a real file. Each call
    // replaces texts.txt, and the title is always part of it, so a test has to expect "Messung"
    // even if it passes only a panel.
    MgErr Import(const std::string& content) {
        const std::string file =
            folder.Write("texts.txt", "<VI name=\"Test.vi\"><TITLE>Messung</TITLE>" + content + "</VI>");
        const AutoPath strings(PathRef(file, PathRefFormatUnix())),
            log(PathRef(folder / "log.txt", PathRefFormatUnix()));
        return ImportStringsIntoVI(&program->vi, strings, 1, log);
    }
    const TempFolder folder;
    const AppTexts texts;
};

TEST_F(VIStringsImportThreadTest, OneStepOfUndoTakesItBack) {
    VirtualInstrument& vi = program->vi;
    // Joins title, description, tip and menu into one string. The title and the tip may be null,
    // which counts as empty here.
    const auto texts = [&vi] {
        const BasicObject* const control = HeapUIDToObj(vi.GetFPHeap(), 11);
        const LStr* const tip = GetObjDescriptionString(control, kTipStripText);
        return (vi.GetTitle() ? PStrToStdString(vi.GetTitle()) : "") + "|" +
               LStrHandleToStdString(vi.Settings().description.Get()) + "|" +
               std::string(tip ? TextOf(tip->str, size_t(tip->cnt)) : "") + "|" +
               (HasSmallestVIRunTimeMenu(&vi) ? "small" : "");
    };
    const std::string before = texts();
    // The first round ends with a control that the panel doesn't have, after title, menu,
    // description and tip have had their turn. The second round is the same without it and
    // succeeds.
    for (const char* const rest : {"<CONTROL ID=80 name=\"none\"></CONTROL>", ""}) {
        const std::string file = folder.Write(
            "texts.txt", std::string("<VI name=\"Test.vi\"><TITLE>Messung</TITLE><RTM_PATH type=\"minimal\"></RTM_PATH>"
                                     "<DESC>Alles</DESC><CONTENT><CONTROL ID=80 name=\"\"><TIP>Tipp</TIP></CONTROL>") +
                             rest + "</CONTENT></VI>");
        const AutoPath strings(PathRef(file, PathRefFormatUnix()));
        VIActionRecord record;
        record.stringsFile = strings;
        VIDoit(&vi, kImportStringsAction, record);
        EXPECT_EQ(*rest ? 42 : 0, record.err);
        if (record.err) {  // what came before the error has gone again
            EXPECT_EQ(before, texts());
            // A result of 1 means that there is nothing to undo: a failed import must not leave a
            // step behind.
            EXPECT_EQ(1, UndoRedo(&vi, kUndo));
            continue;
        }
        EXPECT_EQ("Messung|Alles|Tipp|small", texts());
        EXPECT_EQ(0, UndoRedo(&vi, kUndo));
        EXPECT_EQ(before, texts());
        EXPECT_EQ(0, UndoRedo(&vi, kRedo));
        EXPECT_EQ("Messung|Alles|Tipp|small", texts());
        // Importing the same texts again must not add a step. The next undo thus takes back the
        // first import, and the one after it finds nothing and returns 1.
        VIDoit(&vi, kImportStringsAction, record);  // changes nothing
        EXPECT_EQ(0, UndoRedo(&vi, kUndo));
        EXPECT_EQ(before, texts());
        EXPECT_EQ(1, UndoRedo(&vi, kUndo));
    }
}

using VITitleThreadTest = InUTF8<VIStringsImportThreadTest>;
TEST_F(VITitleThreadTest, EndsWithAWholeLetter) {
    // A title is a Pascal string of at most 255 bytes. These 254 and the two bytes of the last
    // letter make 256; cutting at 255 would keep half of that letter, so it has to go as a whole.
    const std::string most(254, 'm');
    const VIStringsFile file("<VI name=\"Test.vi\"><TITLE>" + most + "\xC3\xBC</TITLE></VI>");
    EXPECT_EQ(0, ImportVISection(program->vi, file).error);
    EXPECT_EQ(most, PStrToStdString(program->vi.GetTitle()));
}

TEST_F(VIStringsImportThreadTest, APanelSpeaksAnotherLanguage) {
    // The CONTROL is left open, so that callers can add more elements before they close it.
    constexpr char kControl[] = "<CONTENT><CONTROL ID=80 type=\"Numeric\" name=\"\"><DESC>Zahl</DESC><TIP>Tipp</TIP>";
    // A default that is no string has nothing to import and must not count as an error.
    EXPECT_EQ(0, Import(kControl + std::string("<DEFAULT><NON_STRING></DEFAULT></CONTROL></CONTENT>")));
    uint8_t title[256];
    PStrCpy(title, program->vi.GetTitle());
    EXPECT_EQ("Messung", PStrToStdString(title));
    const BasicObject* const control = HeapUIDToObj(program->vi.GetFPHeap(), 11);
    EXPECT_EQ("Zahl", TextOf(GetObjDescriptionString(control, kDescriptionText)->str, 4));
    EXPECT_EQ("Tipp", TextOf(GetObjDescriptionString(control, kTipStripText)->str, 4));
    // An empty TIP is an instruction to clear the tip, unlike a missing one. Afterwards there may
    // be no string or an empty one; both will do.
    EXPECT_EQ(0, Import("<CONTENT><CONTROL ID=80 name=\"\"><TIP></TIP></CONTROL></CONTENT>"));
    const LStr* const tip = GetObjDescriptionString(control, kTipStripText);
    EXPECT_TRUE(!tip || !tip->cnt);
    // Objects are matched by ID and by name, and parts by ID. A mismatch in one of them is enough
    // for error 42.
    EXPECT_EQ(42, Import("<CONTENT><CONTROL ID=80 name=\"none\"></CONTROL></CONTENT>"));
    EXPECT_EQ(42, Import("<CONTENT><CONTROL ID=79 name=\"\"></CONTROL></CONTENT>"));
    EXPECT_EQ(42, Import(kControl + std::string("<PARTS><PART ID=999></PART></PARTS></CONTROL></CONTENT>")));
    const std::string log = folder.Read("log.txt");
    // The message comes from the first of the three failed imports, so the log has to keep what
    // earlier imports wrote.
    EXPECT_NE(std::string::npos, log.find("The panel has no object of that name. Line 1, at: <CONTROL ID=80 name"))
        << log;
    auto* const named = const_cast<BasicObject*>(control);
    // The label gives the control a name. From here on the file has to use "Druck" to find it, and
    // the log puts that name in front of the message.
    AddText(static_cast<DDO*>(named), kLabelPart, {0, 0, 20, 50})
        ->SetText(reinterpret_cast<const uint8_t*>("Druck"), 5);
    EXPECT_EQ(42,
              Import("<CONTENT><CONTROL ID=80 name=\"Druck\"><PARTS><PART ID=999></PART></PARTS></CONTROL></CONTENT>"));
    EXPECT_NE(std::string::npos, folder.Read("log.txt").find("\nDruck: ")) << folder.Read("log.txt");
    // Drops the label from the list again by shortening it. That works because the label was added
    // last; with another part behind it, the wrong one would go.
    static_cast<DDO*>(named)->partsList->count--;

    // A path without a type is absolute, hence the leading slash below. The unknown attribute of
    // CONTENT is only noted in the log, and the import still returns 0.
    EXPECT_EQ(0,
              Import("<RTM_PATH type=\"custom\"><PATH>menus<SEP>de.rtm</PATH></RTM_PATH><CONTENT size=2></CONTENT>"));
    // The call fills in a path that belongs to the caller, who has to destroy it after use.
    Path menu = FNotAPath(nullptr);
    EXPECT_EQ(0, GetVIRunTimeMenuPath(&program->vi, &menu));
    EXPECT_EQ("/menus/de.rtm", PathRef(menu).ToString(PathRefFormatUnix()));
    FDestroyPath(&menu);
    EXPECT_NE(std::string::npos, folder.Read("log.txt").find("Unknown attributes are left out, at: <CONTENT size=2>"));
}

TEST_F(PanelStringsThreadTest, FuzzedTextsDoNoHarm) {
    auto* const listbox = AddControl<Listbox>(panel, kListboxControlClass, GetInt32TDR(), {10, 10, 90, 90});
    AddText(listbox, kCaptionPart, {0, 10, 10, 90})->SetText(reinterpret_cast<const uint8_t*>("Names"), 5);
    ItemTexts items;
    ASSERT_TRUE(items.Resize(2, 1));
    items.At(0, 0) = items.At(1, 0) = "one";
    listbox->ReplaceItems(items);
    listbox->Cells().columnHeaders = {"head"};
    // The line breaks before tags matter: "\n<" is the mark handed to Rearranged for working on
    // the text. One text covers doubled marks, fonts, headers, cells and items, so that many kinds
    // of damage can arise.
    const std::string sound =
        "<VI name=\"a\"><DESC>a<<b>>c\"\"d<CRLF>\ne</DESC><CONTENT>\n<CONTROL ID=" +
        std::to_string(kListboxControlClass) +
        " name=\"\"><TIP>Tipp</TIP>\n<PARTS><PART ID=" + std::to_string(kCaptionPart) +
        ">\n<LABEL><STEXT><FONT size=31 style='BI' "
        "color=FF0000>Namen</STEXT></LABEL></PART></PARTS>\n<PRIV><CELL_FONTS>"
        "[0 0]<FONT size=29></CELL_FONTS>\n<COL_HEADER><STRING>Kopf</STRING></COL_HEADER>\n<STRINGS><STRING>eins"
        "</STRING>\n<STRING>zwei</STRING></STRINGS></PRIV></CONTROL></CONTENT></VI>";
    uint32_t imported = 0;
    const uint32_t all = Fuzz(500, [&](FuzzRandom& random) {
        ASSERT_EQ(0, BeginTransaction(vi.get(), 55, nullptr, kSingle));
        // A StringsFailure from the reader or from the import is a proper answer to a damaged
        // text. Other exceptions aren't caught and make the test fail.
        try {
            const VIStringsFile file(Rearranged(sound, "\n<", random));
            const StringsElement section = file.Section("a");
            // Rearranging may have lost the CONTENT, in which case there is nothing to import.
            if (const StringsElement* const content = section.Child("CONTENT"))
                imported += ImportPanelStrings(vi->GetFPHeap(), *content);
            // The offset is drawn from the length of the sound text, while the rearranged one may
            // be shorter, so offsets beyond its end can be asked for as well.
            file.Excerpt(random() % sound.size());
        } catch (const StringsFailure&) {
        }
        // Stands behind the try so that it also runs after a failure; a transaction left open
        // would get in the way of the next round.
        EndTransaction(vi.get());
        UndoRedo(vi.get(), kUndo);
        // Half of the rounds keep what was imported, so later texts meet a changed panel and not
        // just the one from the start.
        if (random() % 2) UndoRedo(vi.get(), kRedo);
    });
    // More than one text in fifty must have changed something. Otherwise nearly all would have
    // been refused by the reader, and the import would hardly have been tried.
    EXPECT_LT(all / 50, imported);
}

}  // namespace
