/*
 * Checks what arrives when the values of controls are copied, cut and pasted, within the process
 * and between it and other X clients. The usual path is to add controls to the panel, open it,
 * write values straight into the data the owner keeps for them, then call CopyDataOf or CutDataOf,
 * PasteDataInto, and read the data back. A second connection to the X server plays the other
 * program; it shares the clipboard selection with the tested code, so events have to be pumped
 * between its steps. A few tests need no clipboard: they export a drawing, or call array functions
 * directly on local values.
 */
#include "controls/DataClipboard.h"

#include <sstream>

#include "TempFolder.h"
#include "controls/Array.h"
#include "controls/ArrayOfClusters.h"
#include "controls/ArrayView.h"
#include "controls/DataRanges.h"
#include "controls/Numeric.h"
#include "controls/ObjectImages.h"
#include "controls/Scrollbar.h"
#include "controls/String.h"
#include "heapobjs/Cluster.h"
#include "heapobjs/OHExtension.h"
#include "mgcore/PathTexts.h"
#include "panel/Above.h"
#include "panel/ObjectClipboard.h"
#include "panel/TextOnPanel.h"
#include "tdcore/QXDataPtr.h"
#include "tdcore/TDArray.h"
#include "tdcore/TDContainer.h"
#include "tdcore/TDMeasureData.h"
#include "typedesc/Table.h"
#include "vi/NewVI.h"
#include "windows/Selections.h"

namespace {

struct DataClipboardThreadTest : TextOnPanelTest {
    // The box is 20 high and 100 wide, with its top at the given place. Callers put controls 30
    // apart, so they don't overlap and a click hits just one of them.
    StdString* AddString(int16_t top, uint32_t flags = kEditable) {
        const Rect place = {top, 10, int16_t(top + 20), 110};
        auto* const box = AddControl<StdString>(panel, kStringClass, GetStringTDR(), place);
        AddText(box, kTextPart, place, flags);
        return box;
    }
    // The range is made here because GetRangeItem is used later to set limits. EXPECT rather than
    // ASSERT, since ASSERT can only be used in functions that return void.
    StdNumeric* AddNumber(int16_t top) {
        const Rect place = {top, 10, int16_t(top + 20), 110};
        auto* const number = AddControl<StdNumeric>(panel, kNumericClass, GetFloat64TDR(), place);
        AddText(number, kNumberTextPart, place, kEditable, kNumericLabelClass);
        EXPECT_EQ(0, number->MakeRange());
        return number;
    }
    // Writes to the data directly, so nothing is typed or pasted. The tests call it after Open.
    static void Set(DDO* control, const std::string& text) {
        QXDataPtr{GetStringTDR(), control->owner->DataPtr(control, 0)}.SetString(text);
    }
    // Asks for the list of clipboard formats as another client would, and returns their names in
    // the order offered, each followed by a space. An unanswered request leaves no property, so
    // the result is then empty.
    static std::string OthersMayAskFor() {
        Display* const other = XOpenDisplay(nullptr);
        const ::Window asker = XCreateSimpleWindow(other, DefaultRootWindow(other), 0, 0, 1, 1, 0, 0, 0);
        const Atom targets = XInternAtom(other, "TARGETS", 0);
        XConvertSelection(other, XInternAtom(other, "CLIPBOARD", 0), targets, targets, asker, CurrentTime);
        // The request must have reached the server before Pump, as the owner answers it from this
        // process's own event loop. The sync of gDisplay afterwards makes sure that the answer has
        // been written before the property is read.
        XSync(other, 0);
        WindowsFixture::Pump();
        XSync(gDisplay, 0);
        Atom type;
        int format;
        unsigned long count = 0, left;
        unsigned char* data = nullptr;
        XGetWindowProperty(other, asker, targets, 0, 100, 0, AnyPropertyType, &type, &format, &count, &left, &data);
        std::string names;
        // Xlib hands out 32-bit items as an array of long, whatever the size of long, so they can
        // be read as Atom directly.
        for (unsigned long i = 0; i < count; i++) {
            char* const name = XGetAtomName(other, reinterpret_cast<Atom*>(data)[i]);
            names += std::string(name) + " ";
            XFree(name);
        }
        XFree(data);
        XCloseDisplay(other);
        return names;
    }
    // A failure gives "?", which keeps it apart from a copied text that is empty. The four cleared
    // bytes are a length of zero, so the call starts with an empty string.
    static std::string OthersGet() {
        const AutoDSHandle<LStrHandle> text(reinterpret_cast<LStrHandle>(DSNewHClr(sizeof(int32_t))));
        return TGetClipboard(text.Get()) ? "?" : StrOf(text.Get());
    }
};

TEST_F(DataClipboardThreadTest, WhatWasCopiedLastCounts) {
    StdString *const from = AddString(10), *const to = AddString(40);
    StdNumeric* const number = AddNumber(70);
    Open();
    Set(from, "value");
    ASSERT_EQ(0, CopyDataOf(from));
    EXPECT_EQ("value", OthersGet());
    // The list is compared as a whole, so any additional format, or another order, fails here.
    EXPECT_EQ("TARGETS COMPOUND_TEXT UTF8_STRING STRING ", OthersMayAskFor()) << "an image would come before the text";
    EXPECT_FALSE(CanPasteDataInto(number));
    PasteDataInto(to);
    EXPECT_EQ("value", TextIn(to));

    CopyTextToClipboard("12.5");  // as another program does
    PasteDataInto(to);
    EXPECT_EQ("12.5", TextIn(to));
    EXPECT_TRUE(CanPasteDataInto(number));
    PasteDataInto(number);
    EXPECT_EQ(12.5, *static_cast<const double*>(number->owner->DataPtr(number, 0)));
    // A text has to be a number as a whole: reading just the start of "1,234.56" would give 1. A
    // tab and a line end behind the number do no harm, though, as the next case shows.
    CopyTextToClipboard("1,234.56");
    EXPECT_FALSE(CanPasteDataInto(number)) << "not as 1";
    CopyTextToClipboard("12.5\t\n");
    EXPECT_TRUE(CanPasteDataInto(number)) << "a copied cell";
    CopyTextToClipboard("12.5");

    // The same text gave 12.5 before. With a maximum of 10 and kLowersToMost set, pasting it now
    // gives 10.
    number->GetRangeItem(StdNumeric::kMaximum).SetDouble(10);
    number->dsw |= kLowersToMost;
    PasteDataInto(number);
    EXPECT_EQ(10, *static_cast<const double*>(number->owner->DataPtr(number, 0)));

    ASSERT_EQ(0, CopyDataOf(number));
    EXPECT_EQ("?", OthersGet()) << "no text any more, but an image";
    EXPECT_FALSE(CanPasteDataInto(to));
    EXPECT_TRUE(CanPasteDataInto(number));

    // The click falls into the second box, which spans 40 to 60 from the top and still holds
    // "12.5" from the paste above. Control+Insert copies its selected text, and this takes the
    // place of the number copied before.
    ClickAt(20, 50);
    SelectTextRange(EditedLabel(panel->heap), 0, INT_MAX);
    Key(XK_Insert, ControlMask);
    EXPECT_EQ("12.5", OthersGet());
    std::vector<VirtualInstrument*> kept;
    EXPECT_EQ(0, ListSpecialVIs(0, &kept));
    EXPECT_TRUE(kept.empty()) << "nothing of the copied control is left in memory";
}

TEST_F(DataClipboardThreadTest, MenusDoNotWaitForTheTextOfOtherPrograms) {
    StdString* const box = AddString(10);
    Open();
    Display* const other = XOpenDisplay(nullptr);
    const ::Window owner = XCreateSimpleWindow(other, DefaultRootWindow(other), 0, 0, 1, 1, 0, 0, 0);
    // From here on the other connection owns the clipboard, but nothing in this test answers
    // requests for it. Code that waited for the text would be held up.
    XSetSelectionOwner(other, XInternAtom(other, "CLIPBOARD", 0), owner, CurrentTime);
    XSync(other, 0);
    WindowsFixture::Pump();
    EXPECT_FALSE(CanPasteDataInto(box)) << "it answers nothing";
    XSync(other, 0);
    std::string asked;
    // XCheckTypedEvent returns false instead of waiting when no request is left. The names are
    // joined without a separator, so the comparison below holds only if there was exactly one
    // request, and that for TARGETS; a second one for a text would make the string longer.
    for (XEvent event; XCheckTypedEvent(other, SelectionRequest, &event);) {
        char* const name = XGetAtomName(other, event.xselectionrequest.target);
        asked += name;
        XFree(name);
    }
    EXPECT_EQ("TARGETS", asked);
    XCloseDisplay(other);
}

TEST_F(DataClipboardThreadTest, TextsOfOtherProgramsArePastedAsTheyAreTyped) {
    StdString* const box = AddString(10);
    Open();
    // The display style decides how the copied characters are read. "a\\tb" is four characters, a
    // backslash among them: kNormal keeps them, kCodes turns the middle two into a tab. "41 42"
    // becomes the bytes 0x41 and 0x42, "AB", with kHex, but stays as it is with kPassword.
    const struct {
        StringDisplay display;
        const char *copied, *value;
    } cases[] = {{StringDisplay::kNormal, "a\\tb", "a\\tb"},
                 {StringDisplay::kCodes, "a\\tb", "a\tb"},
                 {StringDisplay::kHex, "41 42", "AB"},
                 {StringDisplay::kPassword, "41 42", "41 42"}};
    for (const auto& c : cases) {
        box->SetStringDisplayStyle(c.display);
        CopyTextToClipboard(c.copied);
        EXPECT_TRUE(CanPasteDataInto(box));
        EXPECT_TRUE(PasteDataInto(box) & kReplyValueChanged);
        EXPECT_EQ(c.value, TextIn(box));
    }
    // The texts went into the value without the box getting the key focus, so pasting doesn't
    // start editing.
    EXPECT_EQ(nullptr, HeapExtension(panel->heap)->keyFocus);
}

// An image, for example, or the value of a control in another process.
TEST_F(DataClipboardThreadTest, AnOldValueIsNotPastedOnceAnotherProgramHasCopiedSomethingElse) {
    StdNumeric *const from = AddNumber(10), *const to = AddNumber(40);
    Open();
    const auto value = [](DDO* control) { return static_cast<double*>(control->owner->DataPtr(control, 0)); };
    *value(from) = 5;
    ASSERT_EQ(0, CopyDataOf(from));
    EXPECT_TRUE(CanPasteDataInto(to));
    Display* const other = XOpenDisplay(nullptr);
    const ::Window owner = XCreateSimpleWindow(other, DefaultRootWindow(other), 0, 0, 1, 1, 0, 0, 0);
    // Taking the selection away makes the server tell the former owner, this process, that it has
    // lost it. The sync and Pump let that notice arrive before the checks; until then the copied 5
    // would still look current.
    XSetSelectionOwner(other, XInternAtom(other, "CLIPBOARD", 0), owner, CurrentTime);
    XSync(other, 0);
    WindowsFixture::Pump();
    EXPECT_FALSE(CanPasteDataInto(to));
    PasteDataInto(to);
    // 0 is what the control started with; 5 would mean that the old value was pasted after all.
    EXPECT_EQ(0, *value(to));
    XCloseDisplay(other);
}

TEST_F(DataClipboardThreadTest, OfArraysItIsWhatIsSelected) {
    const TDImpPtr type = MakeArrayTD(2, GetInt32TDR());
    auto* const array = AddControl<IndexArray>(panel, kArrayClass, type, {10, 10, 30, 110});
    Open();
    const QXDataPtr value = {type, array->owner->DataPtr(array, 0)};
    // SetArraySize2D needs an object that isn't const. The copy refers to the same data, so value
    // sees the new size.
    ASSERT_EQ(0, QXDataPtr(value).SetArraySize2D(3, 2));
    // Elements count row by row, so the three rows are 0 1, 2 3 and 4 5.
    for (int32_t i = 0; i < 6; i++) value.Element(i).SetInt32(i);
    // Gives the number of rows, a colon and the elements. Each is a single digit, so they need no
    // separators: the full array reads "3:012345".
    const auto all = [&] {
        std::string text = std::to_string(ArraySizes(value)[0]) + ":";
        for (int32_t i = 0; i < value.ArrayElementCount(); i++) text += std::to_string(value.Element(i).GetInt32());
        return text;
    };
    // The end is exclusive: from {1, 0} to {2, 2} is row 1 with both its columns, the elements 2
    // and 3. Cutting it leaves 0 1 and 4 5.
    array->View().selectionStart = {1, 0};
    array->View().selectionEnd = {2, 2};
    array->objFlags |= IndexArray::kShowsSelection;
    EXPECT_TRUE(CutDataOf(array) & kReplyValueChanged);
    EXPECT_EQ("2:0145", all());
    // Start and end are both at row 2, so no row is selected, but there is a place to insert:
    // behind the two rows that are left. The columns still span 0 to 2, the width of the copied
    // row.
    array->View().selectionStart = array->View().selectionEnd = {2, 0};
    array->View().selectionEnd[1] = 2;
    PasteDataInto(array);
    EXPECT_EQ("3:014523", all()) << "behind the others";
    array->objFlags &= ~uint32_t{IndexArray::kShowsSelection};
    // The cut removes 2 3 again, the row just pasted, so pasting must have left it selected. The
    // flag only decides whether the selection is shown.
    CutDataOf(array);
    EXPECT_EQ("2:0145", all()) << "it counts, shown or not";
    // After the cut nothing is selected, and no selection is shown either. The copied row
    // therefore replaces the whole array instead of being inserted as before.
    PasteDataInto(array);
    EXPECT_EQ("1:23", all()) << "over everything when nothing is selected";
}

TEST_F(DataClipboardThreadTest, AnExportedImageTakesThePlaceOfAValue) {
    StdNumeric *const from = AddNumber(10), *const to = AddNumber(40);
    Open();
    EXPECT_EQ(0u, CopyDataOf(from));
    EXPECT_TRUE(CanPasteDataInto(to));
    // The value copied above could be pasted a moment ago. Exporting the image changes the kind of
    // clipboard content, and the value must not be offered beside it.
    ObjectExport image;
    image.isForClipboard = true;
    EXPECT_EQ(0, ExportObject(from, image));
    EXPECT_EQ(kPictureCopied, GetClipboardKind());
    EXPECT_FALSE(CanPasteDataInto(to));
}

TEST_F(DataClipboardThreadTest, AnExportedDrawingShowsAControlWhereverItStands) {
    // The control stands well down the panel, and its clip rectangles must not turn inside out or
    // vanish there.
    StdNumeric* const number = AddNumber(150);
    Open();
    const TempFolder folder;
    ObjectExport drawing;
    drawing.isDrawing = true;
    drawing.path = P(folder / "number.eps");
    ASSERT_EQ(0, ExportObject(number, drawing));
    std::istringstream lines(folder.Read("number.eps"));
    int clips = 0;
    for (std::string line; std::getline(lines, line);) {
        if (line.starts_with("initclip ")) line.erase(0, 9);
        int left, top, right, bottom, end = 0;
        // sscanf doesn't count %n in its result, so four numbers alone give 4 as well. end stays 0
        // unless "rect clip" has matched too: "10 20 110 40 rect clip" sets it to 22, while "10 20
        // 110 40 moveto" leaves it 0 and the line is skipped.
        if (sscanf(line.c_str(), "%d %d %d %d rect clip%n", &left, &top, &right, &bottom, &end) != 4 || !end) continue;
        clips++;
        EXPECT_TRUE(left < right && top < bottom) << line;
    }
    // Without this the test would pass if no line had the expected form.
    EXPECT_GT(clips, 0);
}

TEST_F(DataClipboardThreadTest, ArraysTakeTheSamplesOfAWaveform) {
    const OpenTable types;
    const TDImpPtr type = MakeArrayTD(1, GetFloat64TDR());
    auto* const array = AddControl<IndexArray>(panel, kArrayClass, type, {10, 10, 30, 110});
    DDO* const waveform = AddControl<DDO>(panel, kDDOClass, MakeFloat64WaveformTD(), {40, 10, 60, 110});
    Open();
    const double samples[] = {1, 2, 3};
    const QXDataPtr from = {ObjGetTDR(waveform), waveform->owner->DataPtr(waveform, 0)};
    // The samples are the third element of the waveform, behind the start and the interval. Only
    // they fit into an array of numbers.
    ASSERT_EQ(0, from.Element(2).SetNumericArray(kTCFloat64, samples, 3));
    EXPECT_EQ(0, CopyDataOf(waveform));
    EXPECT_TRUE(CanPasteDataInto(array));
    PasteDataInto(array);
    const QXDataPtr value = {type, array->owner->DataPtr(array, 0)};
    ASSERT_EQ(3, value.ArrayElementCount());
    EXPECT_EQ(3, value.Element(2).GetDouble());
    EXPECT_EQ(0, CopyDataOf(array));
    EXPECT_FALSE(CanPasteDataInto(waveform)) << "which has a start and an interval, too";
    // The types last only as long as the local table, which ends with this function, while vi
    // belongs to the fixture and would outlive it. So the copied value goes first, then the
    // controls, then the table.
    ForgetCopiedData();
    vi.reset();  // before their types
}

TEST_F(DataClipboardThreadTest, ValuesArePastedWhereverTheyCanBeConverted) {
    const TDImpPtr names = MakeArrayTD(1, GetTagTDR()), texts = MakeArrayTD(1, GetStringTDR());
    const TDImpPtr variant = GetVariantTDR();
    // Strings and tags convert both ways, alone or as arrays, and one kind of number converts to
    // another. A variant takes a string or a number but doesn't give a number back, and an array
    // doesn't fit a single element.
    const struct {
        TDImpPtr from, to;
        bool fits;
    } cases[] = {{GetStringTDR(), variant, true},          {GetFloat64TDR(), variant, true},
                 {variant, GetFloat64TDR(), false},        {GetStringTDR(), GetTagTDR(), true},
                 {GetTagTDR(), GetStringTDR(), true},      {texts, names, true},
                 {GetFloat64TDR(), GetInt32TDR(), true},   {GetStringTDR(), GetFloat64TDR(), false},
                 {GetFloat64TDR(), GetStringTDR(), false}, {names, GetTagTDR(), false}};
    Open();
    for (const auto& c : cases) {
        // Each case adds its controls at the same places, over those of the cases before. That
        // does no harm, as copying and pasting get the controls by pointer and not by position.
        DDO* const from = AddControl<DDO>(panel, kDDOClass, c.from, {10, 10, 30, 110});
        DDO* const to = AddControl<DDO>(panel, kDDOClass, c.to, {40, 10, 60, 110});
        ASSERT_EQ(0, CopyDataOf(from));
        // The difference of the pointers is the index of the failing case.
        EXPECT_EQ(c.fits, CanPasteDataInto(to)) << &c - cases;
        EXPECT_EQ(c.fits, (PasteDataInto(to) & kReplyValueChanged) != 0) << &c - cases;
    }
    DDO* const from = AddControl<DDO>(panel, kDDOClass, texts, {10, 10, 30, 110});
    auto* const array = AddControl<IndexArray>(panel, kArrayClass, names, {40, 10, 60, 110});
    QXDataPtr copied = {texts, from->owner->DataPtr(from, 0)};
    ASSERT_EQ(0, copied.SetArraySize(1));
    QXDataPtr value = {names, array->owner->DataPtr(array, 0)};
    ASSERT_EQ(0, value.SetArraySize(3));
    // Only element 1 is selected, and the copied array has one element, so one replaces one and
    // the length stays 3. Pasting over everything would leave a length of 1.
    array->View().selectionStart = {1};
    array->View().selectionEnd = {2};
    ASSERT_EQ(0, CopyDataOf(from));
    PasteDataInto(array);
    EXPECT_EQ(3, value.ArrayElementCount()) << "those that aren't selected stay";
    ForgetCopiedData();
}

TEST_F(DataClipboardThreadTest, ALongRowTakesThePlaceOfALongColumn) {
    constexpr int32_t kLength = 100000;
    const TDImpPtr type = MakeArrayTD(2, GetInt32TDR());
    QXLocalValue column(type), row(type);
    ASSERT_EQ(0, column.SetArraySize2D(kLength, 1));
    ASSERT_EQ(0, row.SetArraySize2D(1, kLength));
    // The block covers the whole column, so the result has the shape of the row. An array with
    // both lengths, even in between, would need 100000 times 100000 elements, which is 40 GB of
    // int32.
    EXPECT_EQ(0, ReplaceArrayBlock(column, {{0, 0}, {kLength, 1}}, row));
    EXPECT_EQ((std::vector<int32_t>{1, kLength}), ArraySizes(column));
}

TEST_F(DataClipboardThreadTest, PasswordsStayWhereTheyAre) {
    StdString *const secret = AddString(10, kEditable | kPasswordText), *const to = AddString(40);
    Open();
    Set(secret, "secret");
    // An old text that isn't empty shows that the paste does take place: it is replaced by an
    // empty string, not left alone.
    Set(to, "old");
    ASSERT_EQ(0, CopyDataOf(secret));
    EXPECT_EQ("?", OthersGet()) << "only the image, with its asterisks";
    PasteDataInto(to);
    EXPECT_EQ("", TextIn(to));
    // The password is taken out of the copy only; the control that was copied keeps its value.
    EXPECT_EQ("secret", TextIn(secret));
}

TEST_F(DataClipboardThreadTest, PastedNumbersKeepTheLimitsWithinArraysAndClusters) {
    constexpr Rect kPlace = {10, 10, 30, 110};
    const TDImpPtr element = (MakeClusterTD() << GetInt32TDR() << GetInt32TDR() << GetInt32TDR()).Canonical();
    IndexArray* const array = AddArrayOfClusters(panel, element, kPlace, 1);
    StdNumeric* const limited = AddToClusters<StdNumeric>(array, kNumericClass, GetInt32TDR(), kPlace);
    // The middle field gets no limits, so it shows what was pasted before any were applied.
    AddToClusters<StdNumeric>(array, kNumericClass, GetInt32TDR(), kPlace);
    auto* const bar = AddToClusters<StdScroll>(array, kScrollbarClass, GetInt32TDR(), kPlace);
    // The visible part counts towards the maximum: with 1 visible, the last place is 11 - 1 = 10.
    // The bar thus has the same range as the limited number.
    bar->scrollbarMax = 11;  // places 0 to 10
    bar->scrollbarVis = 1;
    ASSERT_EQ(0, limited->MakeRange());
    limited->GetRangeItem(StdNumeric::kMinimum).SetInt32(0);
    limited->GetRangeItem(StdNumeric::kMaximum).SetInt32(10);
    for (DDO* const each : {static_cast<DDO*>(limited), static_cast<DDO*>(bar)})
        each->dsw |= kRaisesToLeast | kLowersToMost;
    // The source holds reals and the target integers, so the paste has to convert the values as
    // well as limit them.
    const TDImpPtr reals =
        MakeArrayTD(1, (MakeClusterTD() << GetFloat64TDR() << GetFloat64TDR() << GetFloat64TDR()).Canonical());
    DDO* const from = AddControl<DDO>(panel, kDDOClass, reals, {60, 10, 80, 110});
    Open();
    const QXDataPtr source = {reals, from->owner->DataPtr(from, 0)};
    ASSERT_EQ(0, QXDataPtr(source).SetArraySize(3));
    // 50 is lowered to 10, 7 lies within the limits, and -7 is raised to 0. This goes for fields 0
    // and 2; field 1 keeps 50, 7 and -7.
    const int32_t copied[] = {50, 7, -7}, becomes[] = {10, 7, 0};
    for (int32_t i = 0; i < 3; i++)
        for (const int32_t field : {0, 1, 2}) source.Element(i).Element(field).SetInt32(copied[i]);
    ASSERT_EQ(0, CopyDataOf(from));
    EXPECT_TRUE(PasteDataInto(array) & kReplyValueChanged);
    const QXDataPtr value = {ObjGetTDR(array), array->owner->DataPtr(array, 0)};
    ASSERT_EQ(3, value.ArrayElementCount());
    for (int32_t i = 0; i < 3; i++) {
        for (const int32_t field : {0, 2}) EXPECT_EQ(becomes[i], value.Element(i).Element(field).GetInt32());
        EXPECT_EQ(copied[i], value.Element(i).Element(1).GetInt32()) << "it has no limits";
    }
    ForgetCopiedData();
}

TEST_F(DataClipboardThreadTest, PastedArraysOfNumbersKeepTheLimits) {
    constexpr Rect kPlace = {10, 10, 30, 110};
    const TDImpPtr type = MakeArrayTD(1, GetFloat64TDR());
    auto* const array = AddControl<IndexArray>(panel, kArrayClass, type, kPlace);
    AddPart<Cosmetic>(array, kCosmeticClass, kContentPart, kPlace);
    auto* const number = MakeInside<StdNumeric>(array, kNumericClass, GetFloat64TDR(), kPlace);
    // The array has a single element control, and its limits have to apply to each element of the
    // pasted value.
    array->element = number;
    ASSERT_EQ(0, number->MakeRange());
    number->GetRangeItem(StdNumeric::kMinimum).SetDouble(0);
    number->GetRangeItem(StdNumeric::kMaximum).SetDouble(10);
    number->GetRangeItem(StdNumeric::kIncrement).SetDouble(0.5);
    number->dsw |= kRaisesToLeast | kLowersToMost | kStepsToNearest;
    DDO* const from = AddControl<DDO>(panel, kDDOClass, type, {60, 10, 80, 110});
    Open();
    const QXDataPtr source = {type, from->owner->DataPtr(from, 0)};
    ASSERT_EQ(0, QXDataPtr(source).SetArraySize(4));
    // 2.6 is within the limits but not a multiple of the increment 0.5, and the nearest step is
    // 2.5. The other results, 10, 7 and 0, are on a step already.
    const double copied[] = {50, 7, -7, 2.6}, becomes[] = {10, 7, 0, 2.5};
    for (int32_t i = 0; i < 4; i++) source.Element(i).SetDouble(copied[i]);
    ASSERT_EQ(0, CopyDataOf(from));
    EXPECT_TRUE(PasteDataInto(array) & kReplyValueChanged);
    const QXDataPtr value = {type, array->owner->DataPtr(array, 0)};
    ASSERT_EQ(4, value.ArrayElementCount());
    for (int32_t i = 0; i < 4; i++) EXPECT_EQ(becomes[i], value.Element(i).GetDouble());
    ForgetCopiedData();
}

TEST_F(DataClipboardThreadTest, ArraysWithPasswordsLoseNothingElse) {
    const TDImpPtr type = MakeArrayTD(1, (MakeClusterTD() << GetStringTDR() << GetStringTDR()).Canonical());
    constexpr Rect kPlace = {10, 10, 30, 110};
    auto* const array = AddControl<IndexArray>(panel, kArrayClass, type, kPlace);
    // Makes a bare object within the given owner. It gets its owner and bounds by hand, and the
    // caller still has to enter it in the array or the cluster.
    const auto add = [&](int32_t classId, BasicObject* owner) {
        auto* const made = static_cast<DDO*>(NewObject(owner->heap, 0, classId));
        made->owner = owner;
        made->bounds = kPlace;
        return made;
    };
    auto* const account = static_cast<StdCluster*>(add(kClusterClass, array));
    array->element = account;
    account->ddoList = NewObjList(panel->heap, 0);
    // The order in the list has to match that of the fields in the type: first the plain string,
    // then the password.
    for (const uint32_t flags : {0u, uint32_t{kPasswordText}}) {
        DDO* const text = add(kStringClass, account);
        AddText(text, kTextPart, kPlace, flags);
        ASSERT_EQ(0, ObjListInsert(&account->ddoList, text, ObjList::kAtEnd));
    }
    const QXLocalValue value(type);
    ASSERT_EQ(0, QXDataPtr(value).SetArraySize(2));
    // Numbers the strings through both clusters: 3, for example, is field 3 % 2 = 1 of element 3 /
    // 2 = 1, a password.
    const auto text = [&value](int32_t i) { return value.Element(i / 2).Element(i % 2); };
    for (int32_t i = 0; i < 4; i++) ASSERT_EQ(0, text(i).SetString(std::to_string(i)));
    // The value is a local one, not the data of the control; the array only tells which fields are
    // passwords. Those at 1 and 3 become empty, and "0" and "2" stay.
    RemovePasswords(array, value);
    const char* const left[] = {"0", "", "2", ""};
    for (int32_t i = 0; i < 4; i++) {
        std::string its;
        EXPECT_EQ(0, text(i).GetString(&its));
        EXPECT_EQ(left[i], its) << i;
    }
}

}  // namespace
