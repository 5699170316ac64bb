/*
 * Drives three list menus through TSetupFontMenus, which fills and marks them for a font or for
 * the selection of a text, and through TProcessMenus, which turns a chosen item into a font and a
 * mask of changes. The menus and the summary belong to the fixture, so a second setup works on
 * what the first one left. Choices are checked by applying their change to the fixed font and
 * reading back size, weight and style, which needs a setup first.
 */
#include "QXManager/FontMenus.h"

#include "../Texts.h"
#include "TextFixture.h"
#include "menus/BaseMenu.h"

namespace {

struct FontMenusTest : TextFixture {
    static std::string Marked(const BaseMenu& menu) {  // and those that are disabled
        std::string names;
        for (const auto& item : menu.items) {
            if (item->IsChecked()) names += "+" + StrOf(item->GetName());
            if (!item->IsEnabled() && !item->IsSeparator()) names += "-" + StrOf(item->GetName());
        }
        return names;
    }
    MgErr SetUpFor(TextRecord* text, int32_t font) {
        return TSetupFontMenus(&m_fonts, 1, &m_sizes, &m_styles, text, font, &m_summary);
    }
    // What a choice makes of the font of size 13.
    std::string Chosen(const BaseMenu& menu, int32_t item) {
        int32_t font;
        uint16_t change;
        TProcessMenus(&m_fonts, &m_sizes, &m_styles, menu.menuID, item, &font, &change);
        const int32_t changed = TApplyFontChange(FixedFont(), font, change, 0);
        int16_t size, weight;
        uint16_t style;
        TGetFontInfo(changed, nullptr, &size, &style, &weight);
        TDisposeFont(changed);
        TDisposeFont(font);
        // The mask keeps style bits outside kPublicStyles out of the result, so bold at size 13
        // reads "13/1000/0" and italic "13/0/2".
        return std::to_string(size) + "/" + std::to_string(weight) + "/" + std::to_string(style & kPublicStyles);
    }

    ListMenu m_fonts{ShortText("fonts"), 1, 0}, m_sizes{ShortText("sizes"), 2, 0}, m_styles{ShortText("styles"), 3, 0};
    FontMenuSummary m_summary;
};

TEST_F(FontMenusTest, ShowWhatTheTextHas) {
    MenuInsertItem(&m_fonts, new ListMenuItem(ShortText("Default"), 0, nullptr), 0);
    const int32_t font = FixedFont(), bold = Font("-misc-fixed", 13, kItalic, kBoldWeight);
    // The second pass shows that setup replaces its own items instead of adding them again: there
    // are six styles both times, and the inserted Default stays first.
    for (int again = 0; again < 2; again++) {
        EXPECT_EQ(0, SetUpFor(nullptr, bold));
        EXPECT_GT(m_fonts.Count(), 1);
        EXPECT_EQ("Default", StrOf(m_fonts.At(1)->GetName()));
        EXPECT_EQ(6, m_styles.Count());
    }
    EXPECT_NE(std::string::npos, Marked(m_styles).find("+Bold"));
    EXPECT_NE(std::string::npos, Marked(m_styles).find("+Italic"));
    EXPECT_NE(std::string::npos, Marked(m_styles).find("-Outline"));
    EXPECT_TRUE(m_summary.isOneFont && m_summary.hasSize);
    EXPECT_EQ("Larger", StrOf(m_sizes.At(m_sizes.Count())->GetName()));

    const Rect r = {0, 0, 50, 200};
    TextRecord* const text = TNew(&r, 0, Bytes("one two"), 7, font, 0, 0xFFFFFF);
    // Bytes 4 to 7, "two", become bold italic while "one " stays plain, so the selection from 0 to
    // 7 has no single font.
    TSetRangeFont(text, bold, 4, 7, kChangeAll, false);
    TSetSelection(text, 0, 7);
    EXPECT_EQ(0, SetUpFor(text, -1));
    EXPECT_FALSE(m_summary.isOneFont || m_summary.hasWeight);
    // The rest of the string from "-Outline" on is just that, so no item behind Outline is
    // disabled or checked.
    EXPECT_EQ("-Outline", Marked(m_styles).substr(Marked(m_styles).find("-Outline")));
    EXPECT_EQ(std::string::npos, Marked(m_styles).find("+"));
    EXPECT_EQ(2, m_sizes.Count()) << "smaller and larger";
    TDispose(text);

    EXPECT_EQ(0, SetUpFor(nullptr, -1));
    EXPECT_FALSE(m_sizes.enabled || m_styles.enabled);
    for (const int32_t each : {font, bold}) TDisposeFont(each);
}

TEST_F(FontMenusTest, ChoicesBecomeFonts) {
    const int32_t font = FixedFont();
    SetUpFor(nullptr, font);
    const int32_t sizes = m_sizes.Count();
    // The last two items step the size by one: from 13, Larger gives 14 and Smaller gives 12.
    EXPECT_EQ("14/0/0", Chosen(m_sizes, sizes));
    EXPECT_EQ("12/0/0", Chosen(m_sizes, sizes - 1));
    EXPECT_EQ("13/1000/0", Chosen(m_styles, 2));
    EXPECT_EQ("13/0/2", Chosen(m_styles, 3));
    EXPECT_EQ("13/0/0", Chosen(m_styles, 1));
    EXPECT_EQ("13/0/0", Chosen(m_styles, 9)) << "there is no such item";
    TDisposeFont(font);
}

}  // namespace
