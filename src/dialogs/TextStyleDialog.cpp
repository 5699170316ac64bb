#include "dialogs/TextStyleDialog.h"

#include <algorithm>
#include <climits>
#include <utility>
#include <vector>

#include "QXManager/Fonts.h"
#include "QXManager/TextRecord.h"
#include "controls/TextBoxes.h"
#include "dialogs/Dialogs.h"
#include "heapobjs/DDO.h"
#include "heapobjs/ObjectDrawing.h"
#include "mgcore/MemoryManager.h"
#include "mgcore/ResourceManager.h"
#include "mgcore/StringUtils.h"
#include "windows/EventQueue.h"
#include "windows/Input.h"

namespace {

enum Item : int32_t {
    kCancel = 1,
    kOK,
    kName,
    kKnownSize,
    kSize,
    kAlignment,
    kColor,
    kPlain,
    kBold,
    kFirstStyle,
    kLastStyle = kFirstStyle + 3,
    kSample
};
constexpr uint16_t kStyles[] = {kItalic, kUnderline, kStrikeout, kOutline};  // from kFirstStyle on
constexpr uint32_t kAlignments[] = {0, kAlignCenter, kAlignRight};
constexpr int32_t kTexts = 307, kSampleText = 1, kFirstStandardName = 10, kStandardNames = 3;

std::vector<std::string> TextsOf(int32_t (*list)(int32_t, CPStrHandle), int32_t font) {
    const AutoDSHandle<CPStrHandle> texts(reinterpret_cast<CPStrHandle>(DSNewHClr(sizeof(int32_t))));
    std::vector<std::string> all;
    const int32_t count = texts ? list(font, texts.Get()) : 0;
    for (int32_t i = 0; i < count; i++) all.push_back(PStrToStdString(CPStrIndex(texts.Get(), i)));
    return all;
}

class TextStyle {
public:
    TextStyle(ObjectHeap* dialog, int32_t font)
        : m_dialog(dialog),
          m_font(TRetainFont(font)),
          m_names(TextsOf([](int32_t, CPStrHandle list) { return TGetFontFamilies(list); }, 0)) {
        for (int32_t i = 0; i < kStandardNames; i++) Append(kName, GetAppIndString(kTexts, kFirstStandardName + i));
        for (const std::string& name : m_names) Append(kName, name);
        DlgSetRingFromStringList(dialog, kAlignment, kAlignmentTexts);
        const std::string sample = GetAppIndString(kTexts, kSampleText);
        DlgSetCtrlVal(dialog, kSample, kPStrValue, AsPStr(sample).bytes);
        Show();
    }
    ~TextStyle() { TDisposeFont(m_font); }
    TextStyle(const TextStyle&) = delete;
    TextStyle& operator=(const TextStyle&) = delete;

    void Choose(int32_t item) {
        const int32_t row = item == kName || item == kKnownSize ? Number(item) : 0;
        const auto modify = [&](const std::string& name, int32_t size, uint16_t style, int32_t weight,
                                uint16_t change) {
            Take(TModifyFont(m_font, AsPStr(name), int16_t(size), style, int16_t(weight), change));
        };
        if (item == kName && row < kStandardNames) {
            const int32_t standard[] = {gStandardFonts.application, gStandardFonts.system, gStandardFonts.dialog};
            Take(TRetainFont(standard[std::max(row, 0)]));
        } else if (item == kName && size_t(row - kStandardNames) < m_names.size()) {
            modify(m_names[size_t(row - kStandardNames)], 0, 0, 0, kChangeName);
        } else if (item == kKnownSize && size_t(row) < m_sizes.size()) {
            modify({}, std::atoi(m_sizes[size_t(row)].c_str()), 0, 0, kChangeSize);
        } else if (item == kSize) {
            constexpr int32_t kSmallest = 2, kLargest = 1000;
            modify({}, std::clamp(Number(item), kSmallest, kLargest), 0, 0, kChangeSize);
        } else if (item == kPlain) {
            modify({}, 0, 0, 0, kChangeStyle | kChangeWeight);
        } else if (item == kBold) {
            modify({}, 0, 0, IsOn(kBold) ? kBoldWeight : 0, kChangeWeight);
        } else if (item >= kFirstStyle && item <= kLastStyle) {
            modify({}, 0, kStyles[item - kFirstStyle], 0, kAddStyle | kToggleStyle);
        }
        Show();
    }
    int32_t Font() const { return m_font; }
    int32_t Number(int32_t item) const {
        double number = 0;
        int32_t row = 0;
        if (item == kSize || item == kColor)
            return DlgGetCtrlVal(m_dialog, item, kNumberValue, &number), int32_t(number);
        return DlgGetCtrlVal(m_dialog, item, kRowValue, &row), row;
    }
    void Set(int32_t item, int32_t value) const {
        const double number = value;
        if (item == kSize || item == kColor)
            DlgSetCtrlVal(m_dialog, item, kNumberValue, &number);
        else
            DlgSetCtrlVal(m_dialog, item, kRowValue, &value);
    }

private:
    static constexpr int32_t kAlignmentTexts = 1911;
    void Take(int32_t font) { TDisposeFont(std::exchange(m_font, font)); }
    void Append(int32_t item, const std::string& text) const {
        DlgInsertRingItem(m_dialog, item, AsPStr(text), INT_MAX, false);
    }
    bool IsOn(int32_t item) const {
        uint8_t on = 0;
        DlgGetCtrlVal(m_dialog, item, kBooleanValue, &on);
        return on;
    }
    void Turn(int32_t item, bool on) const {
        const uint8_t value = on;
        DlgSetCtrlVal(m_dialog, item, kBooleanValue, &value);
    }
    void Show() {
        uint8_t name[256];
        int16_t size = 0, weight = 0;
        uint16_t style = 0;
        TGetFontInfo(m_font, name, &size, &style, &weight);
        const int32_t standard = name[0] == 1 ? name[1] - '0' : -1;
        const auto known = std::find(m_names.begin(), m_names.end(), PStrToStdString(name));
        if (standard >= 0 && standard < kStandardNames)
            Set(kName, standard);
        else if (known != m_names.end())
            Set(kName, kStandardNames + int32_t(known - m_names.begin()));
        m_sizes = TextsOf(TGetFontSizes, m_font);
        auto row = std::find(m_sizes.begin(), m_sizes.end(), std::to_string(size));
        if (row == m_sizes.end()) row = m_sizes.insert(row, std::to_string(size));
        DlgClearRingItems(m_dialog, kKnownSize);
        for (const std::string& one : m_sizes) Append(kKnownSize, one);
        Set(kKnownSize, int32_t(row - m_sizes.begin()));
        Set(kSize, size);
        Turn(kPlain, !(style & kPublicStyles) && weight < 1);
        Turn(kBold, weight >= 1);
        for (int32_t i = kFirstStyle; i <= kLastStyle; i++) Turn(i, style & kStyles[i - kFirstStyle]);
        const BasicObject* const box = DlgGetItemOfClass(m_dialog, kSample, kStringClass);
        Label* const sample = box ? TextOfBox(static_cast<const DDO*>(box)) : nullptr;
        if (!sample || !sample->textRec) return;
        TSetFont(sample->textRec, m_font, kChangeAll, false);
        DlgRefresh(m_dialog, kSample);
    }

    ObjectHeap* const m_dialog;
    int32_t m_font;
    const std::vector<std::string> m_names;
    std::vector<std::string> m_sizes;
};

int32_t HandleEvent(WEvent* event, ObjectHeap* dialog, void*) {
    const int32_t item = ItemHasChanged(*event) ? ItemEventOf(*event).item : 0;
    auto* const style = static_cast<TextStyle*>(DlgGetData(dialog));
    if (item == kCancel || event->what == weDlgCancel)
        DlgQuit(dialog, 0);
    else if (item == kOK)
        DlgQuit(dialog, 1);
    else if (item && style)
        style->Choose(item);
    return 0;
}

}  // namespace

bool TextStyleDialog(int32_t* font, uint32_t* color, uint32_t* alignment, const std::string& title) {
    constexpr int32_t kGrey = 2;
    ObjectHeap* const dialog = LoadEngineDialog(1911, HandleEvent, nullptr);
    if (!dialog) {
        *font = TRetainFont(*font);
        return false;
    }
    if (!title.empty()) DlgSetTitle(dialog, AsPStr(title));
    bool isChosen;
    {
        TextStyle style(dialog, *font);
        const auto* const place =
            alignment ? std::find(std::begin(kAlignments), std::end(kAlignments), *alignment) : nullptr;
        if (place && place != std::end(kAlignments)) style.Set(kAlignment, int32_t(place - kAlignments));
        if (color) style.Set(kColor, int32_t(*color));
        if (!alignment) DlgGrayControl(dialog, kAlignment, kGrey);
        if (!color) DlgGrayControl(dialog, kColor, kGrey);
        DlgSetData(dialog, &style);
        const DialogKey returnKey = {vkReturn, 0, 0};
        DlgSetHotKey(dialog, kOK, &returnKey, -1);
        DlgSetKbdFocus(dialog, kOK, 0, 0);
        isChosen = DlgBoxLoop(dialog);
        *font = TRetainFont(isChosen ? style.Font() : *font);
        if (isChosen && color) *color = uint32_t(style.Number(kColor));
        if (isChosen && alignment) *alignment = kAlignments[std::clamp(style.Number(kAlignment), 0, 2)];
        DlgSetData(dialog, nullptr);
    }
    DlgUnload(dialog);
    return isChosen;
}
