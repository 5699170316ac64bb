#include "panel/HelpTexts.h"

#include "editor/osupport.h"
#include "execsupp/TextResults.h"
#include "heapobjs/ObjNames.h"
#include "mgcore/ResourceManager.h"
#include "panel/KeyMap.h"

MgErr DDOHelpMethAllocDesc(BasicObject* control, std::string* text) {
    constexpr int32_t kDefaultText = 2025;
    text->clear();
    BasicObject* const inner = ObjIsKindOf(control, kTypeDefClass) ? FindPart(control, kTypeDefControlPart) : nullptr;
    if (const LStr* own = GetObjDescriptionString(inner ? inner : control, kDescriptionText))
        *text = TextOf(own->str, own->cnt);
    if (text->empty()) *text = GetAppStrResource(kDefaultText);
    if (text->empty()) {
        DbgMsg(kDWarnInternal) << "The default DDO help string is empty.";
        return kErrNotFound;
    }
    const MgErr err = KeyMap(control->heap).describeBindings(control, text);
    if (err) text->clear();
    return err;
}

static size_t LineEnd(std::string_view text, size_t at) {  // behind it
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
