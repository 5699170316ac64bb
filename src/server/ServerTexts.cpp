/*
 * Builds paragraphs that explain an error from the application's string resources, and turns paths
 * and VIs into the names that fill them.
 */
#include "server/ServerTexts.h"

#include "execsupp/ErrorClusters.h"
#include "mgcore/PathRef.h"
#include "mgcore/QXExcept.h"
#include "mgcore/ResourceManager.h"
#include "vi/VI.h"

void AddServerText(std::string* text, ServerText which, std::initializer_list<std::string_view> what) {
    constexpr int32_t kServerTexts = 33002;
    std::string message = GetAppIndString(kServerTexts, which);
    // Without a text in the resources, the paragraph is just the place for its subject.
    if (message.empty()) message = "%s";
    *text += (text->empty() ? "" : "\n\n") + FillText(message, what);
}
std::string TextOfPath(Path path) {
    std::string text;
    // A conversion that throws leaves the text empty; the error goes no further.
    TryMgErr([&] { text = PathRef(path).ToString(); });
    return text;
}
std::string PlaceOfVI(const VirtualInstrument& vi) {
    const Path path = vi.Identity().GetPath();
    return FIsAbsPath(path) ? TextOfPath(path) : GetVIDisplayName(&vi);
}
