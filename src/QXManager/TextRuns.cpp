// The styles of a text's parts, its runs. The style in the record itself is that of the whole text, or, when there are
// runs, of what is typed next.
#include <algorithm>
#include <new>

#include "QXManager/TextRecordPriv.h"
#include "mgcore/DebugStream.h"

namespace {

// Calls change for the runs of the selected text, which get their own if necessary. False: only the style of the whole
// text or of the caret changes.
template <class Change>
bool ChangeSelection(TextRecord& r, const FontRun& oldStyle, Change change) {
    const int32_t start = std::clamp(r.selStart, 0, r.Length()), end = std::clamp(r.selEnd, start, r.Length());
    if (start == end || (r.runs.empty() && start == 0 && end == r.Length())) return false;
    try {  // makes room for all new runs, so that nothing fails half way
        constexpr size_t kMore = 3;
        if (r.runs.capacity() < r.runs.size() + kMore) r.runs.reserve(2 * r.runs.size() + kMore);
    } catch (const std::bad_alloc&) {
        DbgMsg(kDWarn) << "No memory for the styles of a text";
        return false;
    }
    if (r.runs.empty()) {
        r.runs.push_back({0, TRetainFont(oldStyle.font), oldStyle.color});
    }
    SplitRuns(r, start);
    SplitRuns(r, end);
    for (FontRun& run : r.runs)
        if (run.start >= start && run.start < end) change(run);
    TNormalizeRuns(r);
    return true;
}

auto After(const TextRecord& r, int32_t offset) {
    return std::upper_bound(r.runs.begin(), r.runs.end(), offset,
                            [](int32_t at, const FontRun& run) { return at < run.start; });
}

void Drop(TextRecord& r, size_t i) {
    TDisposeFont(r.runs[i].font);
    r.runs.erase(r.runs.begin() + ptrdiff_t(i));
}

}  // namespace

bool FontRun::SameStyle(const FontRun& other) const {
    return color == other.color && (font == other.font || !TCompareFonts(font, other.font, kChangeAll));
}

void ReplaceFont(int32_t* font, int32_t owned) {
    if (TIsValidFont(*font)) TDisposeFont(*font);
    *font = owned;
}
void ReleaseRuns(TextRecord& r) {
    for (const FontRun& run : r.runs) TDisposeFont(run.font);
    r.runs.clear();
}

const FontRun& RunAt(const TextRecord& r, int32_t offset) {
    const auto after = After(r, offset);
    if (r.runs.empty()) return r.style;
    return after == r.runs.begin() ? r.runs.front() : after[-1];
}
int32_t TGetRunEnd(const TextRecord& r, int32_t offset) {
    const auto after = After(r, offset);
    return after == r.runs.end() ? r.Length() : std::min(after->start, r.Length());
}

void SplitRuns(TextRecord& r, int32_t offset) {
    if (r.runs.empty() || offset >= r.Length()) return;
    const auto after = After(r, offset);
    if (after == r.runs.begin() || after[-1].start == offset) return;
    const FontRun run = {offset, after[-1].font, after[-1].color};
    r.runs.insert(after, run);
    TAddFontRefs(run.font, 1);
}

// Drops runs that aren't needed. If several begin at one place, the last of them counts.
void TNormalizeRuns(TextRecord& r) {
    const int32_t errors = gTextErr;
    for (size_t i = r.runs.size(); i-- > 0;)
        if (r.runs[i].start >= r.Length()) Drop(r, i);
    if (!r.runs.empty()) r.runs[0].start = 0;
    for (size_t i = 1; i < r.runs.size();) {
        if (r.runs[i].start <= r.runs[i - 1].start) {
            r.runs[i].start = r.runs[i - 1].start;
            Drop(r, i - 1);
            i = std::max<size_t>(i - 1, 1);
        } else if (r.runs[i].SameStyle(r.runs[i - 1])) {
            Drop(r, i);
        } else {
            i++;
        }
    }
    if (r.runs.size() == 1 && r.runs[0].SameStyle(r.style)) Drop(r, 0);
    gTextErr = errors;
}

// Sets the style for typing to that of the character in front of the caret.
void TSyncCurRun(TextRecord& r) {
    if (r.runs.empty()) return;
    const bool caret = r.selStart == r.selEnd;
    const FontRun run = RunAt(r, caret ? std::max(r.selStart - 1, 0) : r.selStart);
    if (run.font != r.style.font) ReplaceFont(&r.style.font, TRetainFont(run.font));
    r.style.color = run.color;
    if (r.runs.size() == 1) ReleaseRuns(r);
}

void TApplyColor(TextRecord& r, uint32_t color) {
    const FontRun old = r.style;
    r.style.color = color;
    ChangeSelection(r, old, [=](FontRun& run) { run.color = color; });
}

void TApplyFont(TextRecord& r, int32_t font, uint16_t change) {
    const int32_t oldFont = TRetainFont(r.style.font);
    const FontRun old = {0, oldFont, r.style.color};
    uint16_t wanted = 0;
    TGetFontInfo(font, nullptr, nullptr, &wanted, nullptr);
    const auto styleOf = [](int32_t of) {
        uint16_t style = 0;
        TGetFontInfo(of, nullptr, nullptr, &style, nullptr);
        return style;
    };
    // The styles to take away: those that all of the selection has. If there are none, all of it gets the wanted ones.
    uint16_t common = uint16_t(wanted & kPublicStyles);
    const bool toggles = (change & kAddStyle) && (change & kToggleStyle);
    if (!r.runs.empty() && r.selStart < r.selEnd) {
        for (const FontRun& run : r.runs)
            if (run.start < r.selEnd && TGetRunEnd(r, run.start) > r.selStart) common &= styleOf(run.font);
    } else {
        common &= styleOf(oldFont);
    }
    const auto changed = [&](int32_t from) {  // takes over the reference to the font
        if (!toggles) return TApplyFontChange(from, font, change, 0);
        const uint16_t own = styleOf(from);
        const uint16_t style = uint16_t(common ? own & ~common : own | wanted);
        const int32_t made = TModifyFont(from, nullptr, 0, style, 0, kChangeStyle);
        TDisposeFont(from);
        return made;
    };
    r.style.font = changed(r.style.font);
    ChangeSelection(r, old, [&](FontRun& run) { run.font = changed(run.font); });
    TDisposeFont(oldFont);
    if (r.runs.empty()) {
        NoteAll(r);
    } else {
        TNoteChange(r, r.selStart, r.selEnd - r.selStart, r.selEnd - r.selStart);
    }
}

int32_t TGetRunCount(TextRecord* text) {
    return GivenText(text) ? int32_t(text->runs.size()) : 0;
}
void TGetRun(TextRecord* text, int32_t i, int32_t* font, uint32_t* color, int32_t* start, int32_t* end) {
    const bool given = GivenText(text), hasRuns = given && !text->runs.empty();
    FontRun run = {0, gStandardFonts.application, 0xFFFFFF};
    int32_t last = 0;
    if (hasRuns) {
        run = text->runs[size_t(std::clamp<int64_t>(i, 0, int64_t(text->runs.size()) - 1))];
        last = TGetRunEnd(*text, run.start);
    } else if (given) {
        run = text->style;
        last = text->Length();
    }
    if (font) *font = run.font;
    if (color) *color = run.color;
    if (start) *start = hasRuns ? run.start : 0;
    if (end) *end = last;
}
bool THasUnicodeRun(TextRecord* text) {
    if (!GivenText(text)) return false;
    return TIsUTF16Font(text->style.font) ||
           std::any_of(text->runs.begin(), text->runs.end(), [](const FontRun& run) { return TIsUTF16Font(run.font); });
}
