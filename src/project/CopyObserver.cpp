/*
 * Answers the calls of the copy framework: both kinds of text end in Add, which stores each
 * message and passes it on at once, while conflicts are stored as pairs of identifiers.
 */
#include "project/CopyObserver.h"

#include "project/ComObject.h"
#include "project/ProjectTexts.h"

HResult CPocoManagerObserver::QueryInterface(const InterfaceId& id, void** out) {
    if (!out) return kHResultNullPointer;
    if (IsIUnknownId(id) || id == kIpcObserverId)
        *out = static_cast<IpcObserver*>(this);
    else if (id == kIpcReportId)
        *out = static_cast<IpcReport*>(this);
    else
        return kHResultNoInterface;
    // No reference is counted here, as AddRef and Release of this class do nothing.
    return kHResultOK;
}

HResult CPocoManagerObserver::AddConflict(const CZDIM* first, uint64_t, const CZDIM* second) {
    if (first && second) conflicts.push_back({ItemIdentifier(*first), ItemIdentifier(*second)});
    return kHResultOK;
}

HResult CPocoManagerObserver::Add(uint32_t level, const wchar_t* text) {
    constexpr uint32_t kError = 2;
    std::string message = Utf8FromWide(text);
    if (level == kError) {
        // Each mark is looked for on its own, so a text with just the opening mark gains just the
        // closing one.
        if (message.find("<err>") == std::string::npos) message.insert(0, "<err>");
        if (message.find("</err>") == std::string::npos) message += "</err>";
    }
    messages.push_back({level, message});
    if (onMessage) onMessage(message);
    return kHResultOK;
}
