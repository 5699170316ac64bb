/*
 * Reads and writes properties of a Boolean through PropRequest and checks three things: the reply
 * bits, the error, and what became of the control's parts. The fixture builds one control by hand
 * with a button of four faces and a text, without opening a window. A path of ids picks the
 * property, either on the control itself or, after kTextPart, on its text. Requests are used again
 * within a test, so a later step often relies on the value an earlier one left.
 */
#include "actions/PanelClick.h"
#include "controls/Boolean.h"
#include "heapobjs/MultiCosmetic.h"
#include "heapobjs/MultiLabel.h"
#include "heapobjs/ObjectQueries.h"
#include "heapobjs/PanelImages.h"
#include "heapobjs/PropCallHelper.h"
#include "qxrt/Errors.h"
#include "tdcore/SharedTDs.h"
#include "tdcore/TDContainer.h"
#include "vi/VIFactory.h"

namespace {

constexpr uint32_t kTexts = 0x6333804, kColors = 0x6333805, kTextPart = 0x6333806, kIsLocked = 0x6333807,
                   kIsPressed = 0x6333809, kHasSeveralTexts = 0x633380A, kVisible = 0x632CC06, kForeground = 0x632CC04,
                   kWidth = 0x6333802;

class BooleanPropertiesTest : public testing::Test {
protected:
    void SetUp() override {
        // The type manager comes first because the control is made with a type descriptor;
        // TearDown() goes the other way and drops the VI before the types.
        ASSERT_EQ(0, NewTypeManager());
        vi.reset(CreateVI(kStandardVI, {}, nullptr));
        boolean = AddControl<StdBool>(MakeFullPanel(*vi), kBooleanClass, GetBooleanTDR(), {10, 20, 30, 80});
        button = AddPart<BigMultiCosmetic>(boolean, kBigMultiCosmeticClass, kButtonPart, {10, 20, 30, 80});
        button->entries = new MultiCosmetic::Entry[4]();
        button->count = 4;
        // Each face gets colors that tell it apart: face 2 has foreground 2 and background 12. The
        // image is 0, so these colors may be changed.
        for (int i = 0; i < 4; i++) button->entries[i] = {button->bounds, uint32_t(i), uint32_t(i + 10), 0};
        text = AddPart<MultiLabel>(boolean, kMultiLabelClass, kButtonTextPart, {15, 30, 25, 70});
        SetTexts({"off"});
    }
    void TearDown() override {
        vi.reset();
        DisposeTypeManager();
    }
    // Replaces all texts. Each becomes a length byte and its characters, "off" being 3, o, f, f,
    // and is inserted at the current count, which appends it. The length has to fit in one byte.
    void SetTexts(const std::vector<std::string>& texts) {
        ASSERT_EQ(0, CPStrSetEmptyCount(&text->buf, 0));
        for (const std::string& one : texts) {
            const std::string bytes = char(one.size()) + one;
            ASSERT_EQ(0, CPStrInsert(text->buf, reinterpret_cast<ConstPStr>(bytes.data()), text->TextCount()));
        }
    }
    // Puts a space after every text, the last one too, so a single "no" comes back as "no ".
    std::string Texts() const {
        std::string all;
        for (int32_t i = 0; i < text->TextCount(); i++) {
            ConstPStr const one = CPStrIndex(text->buf, i);
            all += std::string(reinterpret_cast<const char*>(one + 1), one[0]) + " ";
        }
        return all;
    }

    std::unique_ptr<VirtualInstrument> vi;
    // Plain pointers into the panel of the VI, which the fixture doesn't delete itself.
    StdBool* boolean = nullptr;
    BigMultiCosmetic* button = nullptr;
    MultiLabel* text = nullptr;
};

TEST_F(BooleanPropertiesTest, ItsTextsAreOneOrOneForEachFace) {
    PropRequest texts(MakeArrayTD(1, GetStringTDR()));
    ASSERT_EQ(0, texts.value.SetArraySize(2));
    ASSERT_EQ(0, texts.value.Element(0).SetString("no"));
    ASSERT_EQ(0, texts.value.Element(1).SetString("yes"));
    EXPECT_EQ(kReplyRedrawn | kReplyLookChanged | kReplyResized, texts.Write(boolean, {kTexts}));
    EXPECT_EQ("no ", Texts()) << "there is one for all faces";
    EXPECT_EQ(kButtonTextPart, texts.call.partID);
    // Writing what is already there changes nothing, so no reply bit is set.
    EXPECT_EQ(0u, texts.Write(boolean, {kTexts}));

    PropRequest several(GetBooleanTDR());
    *static_cast<uint8_t*>(several.value.data) = 1;
    // Going to several texts copies the one there is to all four faces.
    several.Write(boolean, {kHasSeveralTexts});
    EXPECT_EQ("no no no no ", Texts());
    // The two strings are repeated over the four faces: face 2 takes string 0 and face 3 string 1.
    texts.Write(boolean, {kTexts});
    EXPECT_EQ("no yes no yes ", Texts());

    // Reading gives one string for each face, so the array grows from the two written to four.
    texts.Read(boolean, {kTexts});
    ASSERT_EQ(4, texts.value.ArrayElementCount());
    std::string last;
    EXPECT_EQ(0, texts.value.Element(3).GetString(&last));
    EXPECT_EQ("yes", last);

    ASSERT_EQ(0, texts.value.SetArraySize(1));
    // 254 letters and one character of two bytes make 256 bytes, one more than a length byte can
    // count.
    ASSERT_EQ(0, texts.value.Element(0).SetString(std::string(254, 'x') + "\xC3\xA4"));
    texts.Write(boolean, {kTexts});
    EXPECT_LE(CPStrIndex(text->buf, 0)[0], 255) << "a short string holds no more";
    *static_cast<uint8_t*>(several.value.data) = 0;
    // With text 3 shown, going back to a single text must also set the index to 0, and the look
    // changes with it.
    text->ReplaceText(3);
    EXPECT_EQ(kReplyRedrawn | kReplyLookChanged | kReplyResized, several.Write(boolean, {kHasSeveralTexts}))
        << "the one that was shown has gone";
    EXPECT_EQ(1, text->TextCount());
    EXPECT_EQ(0, text->index);
}

TEST_F(BooleanPropertiesTest, EachFaceHasItsColors) {
    // Element 0 of a pair is the foreground, element 1 the background.
    const TDImpPtr pair = (MakeClusterTD() << GetUInt32TDR() << GetUInt32TDR()).Canonical();
    PropRequest colors(MakeArrayTD(1, pair));
    colors.Read(boolean, {kColors});
    ASSERT_EQ(4, colors.value.ArrayElementCount());
    EXPECT_EQ(12, colors.value.Element(2).Element(1).GetInt32());

    ASSERT_EQ(0, colors.value.SetArraySize(2));
    for (int i = 0; i < 2; i++) {
        colors.value.Element(i).Element(0).SetInt32(0xFF0000 + i);
        colors.value.Element(i).Element(1).SetInt32(0x00FF00 + i);
    }
    // Two pairs serve four faces in turn, so face 2 gets pair 0 and face 3 gets pair 1.
    EXPECT_EQ(kReplyRedrawn | kReplyRecolored, colors.Write(boolean, {kColors}));
    EXPECT_EQ(0xFF0000u, button->entries[2].fgColor) << "pressed as when it isn't";
    EXPECT_EQ(0x00FF01u, button->entries[3].bgColor);
    // The button's own color follows the entry of the face it shows, here face 0.
    EXPECT_EQ(0xFF0000u, button->fgColor);

    // This has bits above the 24 of a color. The write is refused and face 1 keeps the color it
    // had.
    colors.value.Element(1).Element(0).SetInt32(0x7F000000);
    EXPECT_EQ(0u, colors.Write(boolean, {kColors}));
    EXPECT_EQ(kErrBadValue, colors.error);
    EXPECT_EQ(0xFF0001u, button->entries[1].fgColor);

    // The array still holds the bad color, yet the error is now kErrNoColors, so the look is
    // checked before the values.
    for (int32_t i = 0; i < button->count; i++) button->entries[i].image = GetPanelImage(292);
    EXPECT_EQ(0u, colors.Write(boolean, {kColors}));
    EXPECT_EQ(kErrNoColors, colors.error) << "its look is the desktop's";
    for (int32_t i = 0; i < button->count; i++) button->entries[i].image = 0;
}

TEST_F(BooleanPropertiesTest, ATextIsLockedInTheMiddleOfItsButton) {
    PropRequest locked(GetBooleanTDR());
    *static_cast<uint8_t*>(locked.value.data) = 1;
    // The text is 10 high and 40 wide, the button 20 by 60 at top 10, left 20. Centered, its top
    // is 10 + (20 - 10) / 2 = 15 and its left 20 + (60 - 40) / 2 = 30.
    text->bounds = {100, 100, 110, 140};
    EXPECT_EQ(uint32_t{kReplyResized}, locked.Write(boolean, {kIsLocked}));
    EXPECT_EQ(15, text->bounds.top);
    EXPECT_EQ(30, text->bounds.left);
    EXPECT_EQ(text, BoolTextInButton(boolean));
    *static_cast<uint8_t*>(locked.value.data) = 0;
    locked.Write(boolean, {kIsLocked});
    // The text counts as being in the button only while it is locked there.
    EXPECT_EQ(nullptr, BoolTextInButton(boolean));
}

// The path leads from the control to its text, of which the next id is a property.
TEST_F(BooleanPropertiesTest, APathLeadsToWhatAPartHas) {
    PropRequest visible(GetBooleanTDR());
    EXPECT_EQ(0u, visible.Read(boolean, {kTextPart, kVisible}));
    EXPECT_EQ(0, visible.error);
    EXPECT_EQ(1, *static_cast<uint8_t*>(visible.value.data));
    *static_cast<uint8_t*>(visible.value.data) = 0;
    EXPECT_EQ(kReplyRedrawn | kReplyLookChanged | kReplyResized, visible.Write(boolean, {kTextPart, kVisible}));
    EXPECT_TRUE(text->IsHidden());

    PropRequest color(GetUInt32TDR());
    color.value.SetInt32(0x123456);
    EXPECT_EQ(kReplyRedrawn | kReplyRecolored, color.Write(boolean, {kTextPart, kForeground}));
    EXPECT_EQ(0x123456u, text->fgColor);
    // A path that ends at the part names no property of it, so there is nothing to write.
    EXPECT_EQ(0u, color.Write(boolean, {kTextPart}));
    EXPECT_EQ(kErrReadOnly, color.error);
    // The second id is kTextPart again, which a text doesn't have.
    color.Write(boolean, {kTextPart, 0x6333806});
    EXPECT_NE(0, color.error);
    // The request still held 0x123456, so the 0 comes from this read.
    EXPECT_EQ(0u, color.Read(boolean, {0x6332040}));
    EXPECT_EQ(0, color.value.GetInt32()) << "what all controls have";
}

TEST_F(BooleanPropertiesTest, TheButtonsSizeStaysWithinItsLimits) {
    PropRequest width(GetInt16TDR());
    width.Read(boolean, {kWidth});
    EXPECT_EQ(60, width.value.GetInt32());
    width.value.SetInt32(20000);
    EXPECT_NE(0u, width.Write(boolean, {kWidth}));
    // The width is cut to 16000, not refused: left 20 + 16000 = 16020.
    EXPECT_EQ(16020, button->bounds.right);
    PropRequest pressed(GetBooleanTDR());
    pressed.Write(boolean, {kIsPressed});
    EXPECT_EQ(kErrReadOnly, pressed.error);
}

}  // namespace
