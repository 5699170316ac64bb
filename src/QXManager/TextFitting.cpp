// Finds out how much room texts need, by laying them out.
#include "QXManager/TextFitting.h"

#include <algorithm>
#include <utility>

#include "QXManager/FontsPriv.h"
#include "QXManager/TextRecordPriv.h"
#include "mgcore/QXExcept.h"
#include "qxrt/Texts.h"
#include "qxrt/Threads.h"
#include "windows/Display.h"

// Room is found by laying text out in a temporary record and reading the size of its content, so
// the answer follows the same layout as the display. Paths are shortened by trying one form after
// another against such a measurement until one fits. Names go from the middle outwards, and then
// part of the last removed name is put back. A text's plain size is found in the same way, in a
// record with an empty box and no wrapping.
bool FontAndRectMeasurementStyle::IsTooLong(const PathRef::StringType& text) const {
    Rect r;
    DSetRect(&r, 0, 0, m_width, m_height);
    TextRecord* const record =
        TNew(&r, m_textFlags, reinterpret_cast<const uint8_t*>(text.data()), int32_t(text.size()), m_font, 0, 0xFFFFFF);
    // If no record can be made, the text counts as fitting and is left whole.
    if (!record) return false;
    TXCalText(*record);
    // Text of several lines may be too high; a single line can only be too wide: a low box shows a part of it, as
    // of any text.
    const bool goesDown = !(m_textFlags & 3) && record->lines.size() > 1;
    // The box begins at 0, so a right edge in content coordinates can be compared with the width
    // itself.
    int32_t widest = record->content.left;
    for (const TextLine& line : record->lines) widest = std::max(widest, record->content.left + line.width);
    const bool tooLong = goesDown ? record->content.bottom > m_height : widest > m_width;
    TDispose(record);
    // An empty text counts as fitting even in a box without room, since nothing shorter could be
    // tried.
    return tooLong && !text.empty();
}

static std::string PathTextOf(PathRef::RootKind kind, const std::vector<std::string>& names, const char* format) {
    PathRef path(kind);
    for (const std::string& name : names) path.Append(name);
    return path.ToString(format);
}

// Expects at least one name, which PerformAbbreviation checks. The result may be empty, when not
// even the dots fit.
std::string TrimFromCenterAbbreviationStyle::Shorten(PathRef::RootKind kind, std::vector<std::string> names,
                                                     const PathRef::MeasurementStyle& measure) const {
    const std::string dots = "...";
    std::string text = PathTextOf(kind, names, m_format);
    if (!measure.IsTooLong(text)) return text;

    // Of seven names the one at index 3 gives way to the dots; with one or two names it is the
    // first.
    size_t middle = names.size() < 3 ? 0 : names.size() / 2;
    names[middle] = dots;
    std::string removed;
    bool fromLeft = false;
    do {
        // Too few names are left to remove more around the dots. The beginning goes, then the last
        // name too, and at last a single "..." is tried. The path counts as relative, since its
        // root is no longer shown.
        if (names.size() <= 3) {  // keeps only the end of the path
            names.erase(names.begin());
            if (names.size() <= 1) names.insert(names.begin(), dots);
            for (const auto& few : {names, {dots, dots}, {dots}}) {
                text = PathTextOf(PathRef::kRelative, few, m_format);
                if (!measure.IsTooLong(text)) return text;
            }
            return {};
        }
        // Names are removed in turn to the left and right of the dots. Removing on the left lowers
        // middle, so it still points to the dots. From a, b, c, ..., e, f, g first c goes, then e.
        fromLeft = !fromLeft;
        const auto next = names.begin() + std::ptrdiff_t(fromLeft ? --middle : middle + 1);
        removed = std::move(*next);
        names.erase(next);
        text = PathTextOf(kind, names, m_format);
    } while (measure.IsTooLong(text));

    std::vector<int32_t> ends = {0};  // where the characters of the removed name end
    const int32_t length = int32_t(removed.size());
    while (ends.back() < length) {
        const auto* const bytes = reinterpret_cast<const uint8_t*>(removed.data());
        // The limits make each step at least one byte long and stop it at the end of the name, so
        // the loop always finishes.
        ends.push_back(std::clamp(TCharToByteOffset(bytes, length, ends.back(), m_font), ends.back() + 1, length));
    }
    // Puts back one more character at a time and keeps the last form that fitted. The whole name
    // isn't tried, as it was too long before. With three characters of "report" kept, the left
    // side shows "rep..." and the right side "...ort".
    for (size_t kept = 1; kept + 1 < ends.size(); kept++) {
        names[middle] = fromLeft ? removed.substr(0, size_t(ends[kept])) + dots
                                 : dots + removed.substr(size_t(ends[ends.size() - 1 - kept]));
        std::string longer = PathTextOf(kind, names, m_format);
        if (measure.IsTooLong(longer)) break;
        text = std::move(longer);
    }
    return text;
}

MgErr TrimFromCenterAbbreviationStyle::PerformAbbreviation(const std::list<PathRef>& paths,
                                                           std::vector<PathRef::StringType>* texts,
                                                           const PathRef::MeasurementStyle& measure) {
    if (!texts) return kErrBadArg;
    return TryMgErr([&]() -> MgErr {
        for (const PathRef& path : paths) {
            // An empty entry keeps the texts in step with the paths.
            if (path.GetRootKind() >= PathRef::kNotAPath) {
                texts->emplace_back();
                continue;
            }
            std::vector<std::string> names(path.Depth());
            if (names.empty()) return kErrBadArg;
            for (size_t i = 0; i < names.size(); i++) names[i] = path.ItemAt(int32_t(i));
            texts->push_back(Shorten(path.GetRootKind(), std::move(names), measure));
        }
        return kErrNone;
    });
}

std::string FitPathInto(TextRecord* record, const PathRef& path) {
    Rect room;
    TGetOuterRect(record, &room);
    const int32_t font = TGetFont(record);
    TrimFromCenterAbbreviationStyle style(PathRefFormatDisplay(), font);
    std::vector<std::string> texts;
    // The record's own font, flags and outer size are used, so the path is measured the way the
    // record will lay it out.
    PathRef::Abbreviate({path}, &texts, style,
                        FontAndRectMeasurementStyle(font, RectHeight(&room), RectWidth(&room), TGetFlags(record)));
    return texts.empty() ? std::string() : texts[0];
}

MgErr GetTextRect(LStrHandle text, int32_t kind, FontRecord** fontRecord, uint32_t flags, int32_t size[2]) {
    // Kinds 1 to 3 choose a standard font, and kind 0 takes the font record, which must then be
    // given.
    if (!size || kind < 0 || kind > 3 || (!kind && !fontRecord)) return kErrBadArg;
    StartFonts();  // since nothing may have been shown yet
    int32_t font;
    if (kind) {
        const int32_t standard[] = {gStandardFonts.application, gStandardFonts.system, gStandardFonts.dialog};
        // Retained so that both branches own a reference, which is given back once the record is
        // made.
        font = TRetainFont(standard[kind - 1]);
    } else {
        const FontRecord& wanted = **fontRecord;
        uint8_t name[256] = {};
        if (wanted.name) {
            // The name is a Pascal string with its length in the first byte, so it is cut to 255
            // bytes.
            name[0] = uint8_t(std::clamp((*wanted.name)->cnt, 0, 255));
            std::copy_n((*wanted.name)->str, name[0], name + 1);
        }
        const int style = (wanted.strikeout ? kStrikeout : 0) | (wanted.italic ? kItalic : 0) |
                          (wanted.underline ? kUnderline : 0) | (wanted.outline ? kOutline : 0);
        font = TNewFont(name, wanted.size, uint16_t(style), wanted.bold ? 700 : 0);
    }
    constexpr uint8_t kAnyName[] = {1, '0'};
    // Without a display sizes are estimated. Other threads get none: the table of fonts has no lock.
    if (!TIsValidFont(font) && ThIsStartUpThread()) font = TNewFont(kAnyName, 10, kNotKept, 0);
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
    // The height comes first, then the width. Text 80 wide and 12 high gives 12, 80, and 80, 12
    // when it is rotated.
    size[0] = turned ? width : height;
    size[1] = turned ? height : width;
    TDispose(record);
    return kErrNone;
}
