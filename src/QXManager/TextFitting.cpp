// How much room texts need, found by laying them out.
#include "QXManager/TextFitting.h"

#include <algorithm>

#include "QXManager/TextRecordPriv.h"
#include "qxrt/Texts.h"

bool FontAndRectMeasurementStyle::IsTooLong(const PathRef::StringType& text) const {
    Rect r;
    DSetRect(&r, 0, 0, m_width, m_height);
    TextRecord* const record =
        TNew(&r, m_textFlags, reinterpret_cast<const uint8_t*>(text.data()), int32_t(text.size()), m_font, 0, 0xFFFFFF);
    if (!record) return false;
    TXCalText(*record);
    const bool goesDown = !(m_textFlags & 3);
    int32_t widest = record->content.left;
    for (const TextLine& line : record->lines) widest = std::max(widest, record->content.left + line.width);
    const bool tooLong = goesDown ? record->content.bottom > m_height : widest > m_width;
    TDispose(record);
    return tooLong && !text.empty();
}

MgErr GetTextRect(LStrHandle text, int32_t kind, FontRecord** fontRecord, uint32_t flags, int32_t size[2]) {
    if (!size || kind < 0 || kind > 3 || (!kind && !fontRecord)) return kErrBadArg;
    int32_t font;
    if (kind) {
        const int32_t standard[] = {gStandardFonts.application, gStandardFonts.system, gStandardFonts.dialog};
        font = TRetainFont(standard[kind - 1]);
    } else {
        const FontRecord& wanted = **fontRecord;
        uint8_t name[256] = {};
        if (wanted.name) {
            name[0] = uint8_t(std::clamp((*wanted.name)->cnt, 0, 255));
            std::copy_n((*wanted.name)->str, name[0], name + 1);
        }
        const int style = (wanted.strikeout ? kStrikeout : 0) | (wanted.italic ? kItalic : 0) |
                          (wanted.underline ? kUnderline : 0) | (wanted.outline ? kOutline : 0);
        font = TNewFont(name, wanted.size, uint16_t(style), wanted.bold ? 700 : 0);
    }
    const Rect none = {};
    const int32_t length = text ? (*text)->cnt : 0;
    TextRecord* const record = TNew(&none, kUnwrapped, text ? (*text)->str : nullptr, length, font, 0, 0xFFFFFF);
    if (TIsValidFont(font)) TDisposeFont(font);
    if (!record) return kErrNoMemory;
    if (flags & 5) TSetFlags(record, flags, false);
    TXCalText(*record);
    const Rect32& content = record->content;
    const int32_t height = content.bottom - content.top, width = content.right - content.left;
    const bool turned = flags & kRotatedText;
    size[0] = turned ? width : height;
    size[1] = turned ? height : width;
    TDispose(record);
    return kErrNone;
}
