#include "panel/HelpTexts.h"

#include <algorithm>

#include "QXManager/Colors.h"
#include "QXManager/Fonts.h"
#include "QXManager/TextRecord.h"
#include "UDClass/OMUDClass.h"
#include "UDClass/UDClassLibrary.h"
#include "execsupp/ErrorClusters.h"
#include "execsupp/TextResults.h"
#include "heapobjs/CoordSystems.h"
#include "heapobjs/FindPart.h"
#include "heapobjs/ObjNames.h"
#include "heapobjs/ResizeParts.h"
#include "mgcore/ResourceManager.h"
#include "mgcore/Settings.h"
#include "mgcore/Strings.h"
#include "panel/Above.h"
#include "panel/KeyMap.h"
#include "tdcore/TDUDClassInst.h"

BasicObject* DescribedAt(DoitStep step, Point inWindow) {
    BasicObject* const page = PageOfTabAt(step->object, inWindow);
    return page ? page : step->object;
}

// Cuts a text that is too long between two characters, and adds a note.
static std::string Shortened(std::string text) {
    constexpr int32_t kHelpParts = 12001, kNote = 2;
    const auto most = size_t(GetSetting(kHelpTextLimit));
    if (text.size() <= most) return text;
    text.resize(MBCutLength(text.data(), text.size(), most));
    return text + "\n\n" + FillText(GetAppIndString(kHelpParts, kNote), {std::to_string(most)});
}

// The help that the author of a class has written, for controls that hold its objects.
static std::string ClassHelpText(const BasicObject* control) {
    constexpr int32_t kRootClassText = 7000;
    const TDImpPtr type = ObjGetTDR(control);
    if (!type.IsUDClassInst()) return {};
    UDClassPtr found;
    const TDUDClassInstOMIdRef id(static_cast<const TDUDClassInstImp&>(*type).OMId());
    if (!id || id->Find(IUDClassMgr::kLoaded, &found)) {
        DbgMsg(kDWarnInternal) << "Cannot find UDClass.";
        return {};
    }
    const auto* const its = dynamic_cast<const OMUDClass*>(found.Get());
    if (!its) return {};
    if (its->IsRoot()) return GetAppStrResource(kRootClassText);
    const auto* const library = dynamic_cast<const UDClassLibrary*>(its->GetSource());
    return library ? library->description : std::string();
}

MgErr DDOHelpMethAllocDesc(BasicObject* control, std::string* text) {
    constexpr int32_t kDefaultText = 2025;
    text->clear();
    BasicObject* const inner = ObjIsKindOf(control, kTypeDefClass) ? FindPart(control, kTypeDefControlPart) : nullptr;
    if (const LStr* own = GetObjDescriptionString(inner ? inner : control, kDescriptionText))
        *text = Shortened(std::string(TextOf(own->str, own->cnt)));
    if (text->empty()) *text = Shortened(ClassHelpText(inner ? inner : control));
    if (text->empty()) *text = GetAppStrResource(kDefaultText);
    if (text->empty()) {
        DbgMsg(kDWarnInternal) << "The default DDO help string is empty.";
        return kErrNotFound;
    }
    const MgErr err = KeyMap(control->heap).describeBindings(inner ? inner : control, text);
    if (err) text->clear();
    return err;
}

static size_t LineEnd(std::string_view text, size_t at) {  // the position behind the line break
    const size_t end = text.find_first_of("\r\n", at);
    if (end == std::string_view::npos) return text.size();
    return text.substr(end).starts_with("\r\n") ? end + 2 : end + 1;
}
std::vector<std::string> HelpParagraphs(std::string_view text) {
    std::vector<std::string> paragraphs;
    for (size_t start = 0, at = 0; at < text.size(); start = at) {
        bool isBlank = false;
        while (at < text.size() && !isBlank) {
            const size_t end = LineEnd(text, at);
            isBlank = text.substr(at, end - at).find_first_not_of(" \t\r\n") == std::string_view::npos;
            at = end;
        }
        std::string_view paragraph = text.substr(start, at - start);
        if (paragraph.ends_with("\r\n"))
            paragraph.remove_suffix(2);
        else if (paragraph.ends_with('\r') || paragraph.ends_with('\n'))
            paragraph.remove_suffix(1);
        paragraphs.emplace_back(paragraph);
    }
    return paragraphs;
}

// A part of a text. Authors put <B>important</B> words between marks, which are taken out.
struct TextRange {
    int32_t start, end;
};
static std::vector<TextRange> TakeBoldMarks(std::string* text) {
    constexpr size_t kOpening = 3, kClosing = 4;
    const auto isMark = [text](size_t at, std::string_view wanted) {
        return text->compare(at, wanted.size(), wanted) == 0;
    };
    std::vector<TextRange> bold;
    bool isBold = false;
    for (size_t at = text->find('<'); at != std::string::npos; at = text->find('<', at)) {
        const bool opens = isMark(at, "<B>") || isMark(at, "<b>"), closes = isMark(at, "</B>") || isMark(at, "</b>");
        if (!opens && !closes) {
            at++;
            continue;
        }
        text->erase(at, opens ? kOpening : kClosing);
        if (opens && !isBold) bold.push_back({int32_t(at), int32_t(text->size())});
        if (closes && isBold) bold.back().end = int32_t(at);
        isBold = opens;
    }
    if (isBold) bold.back().end = int32_t(text->size());
    return bold;
}

static bool HasTextBelow(std::string_view paragraph) {  // below the first line
    return paragraph.substr(LineEnd(paragraph, 0)).find_first_not_of(" \t\r\n") != std::string_view::npos;
}
static void MakeBold(TextRecord* record, const TextRange& range) {
    constexpr int16_t kBoldWeight = 700;
    const int32_t font = TModifyFont(gStandardFonts.application, nullptr, 0, 0, kBoldWeight, kChangeWeight);
    TSetRangeFont(record, font, range.start, range.end, kChangeWeight, false);
    TDisposeFont(font);
}
std::vector<TextRecord*> LayoutHelpParagraphs(std::string_view text, int32_t width, int32_t mostWidth, Rect* all) {
    constexpr int32_t kGap = 8;
    std::vector<TextRecord*> records;
    Rect place = {PinnedAdd16(all->bottom, kGap), all->left, PinnedAdd16(all->bottom, kGap),
                  PinnedAdd16(all->left, width)};
    for (std::string& paragraph : HelpParagraphs(text)) {
        const std::vector<TextRange> bold = TakeBoldMarks(&paragraph);
        Rect view = place;
        if (HasTextBelow(paragraph)) view.right = PinnedAdd16(place.left, std::max(width, mostWidth));
        records.reserve(records.size() + 1);
        TextRecord* const record = TNew(&view, kWrapWords, reinterpret_cast<const uint8_t*>(paragraph.data()),
                                        int32_t(paragraph.size()), gStandardFonts.application, 0, kNoColor);
        if (!record) continue;
        for (const TextRange& one : bold) MakeBold(record, one);
        Rect content;
        TGetTextBounds(record, nullptr, &content);
        view.bottom = PinnedAdd16(view.top, RectHeight(&content));
        TSetRect(record, &view);
        const int16_t end = PinnedAdd16(content.left, TGetMaxLineWidth(record));  // blanks may hang over the edge
        view.right = std::clamp(end, place.right, view.right);
        DUnionRect(&view, all);
        place.top = place.bottom = view.bottom;
        records.push_back(record);
    }
    return records;
}
