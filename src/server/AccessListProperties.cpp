/*
 * Carries access lists from a property value that a program writes to the settings. TakeAccessList
 * accepts a one-dimensional array of strings and tests each with the same parsers that later build
 * the list; SaveAccessList writes the texts under a key, or removes the key when they equal the
 * usual ones.
 */
#include "server/AccessListProperties.h"

#include <algorithm>

#include "mgcore/ConfigManager.h"
#include "mgcore/DebugStream.h"
#include "server/AccessLists.h"
#include "server/PropertyAccess.h"

MgErr TakeAccessList(const PropertyAccess& at, AccessListKind kind, std::vector<std::string>* texts) {
    constexpr size_t kLongest = 255;
    const QXDataPtr from = at.Value();
    if (!from.type.IsArray() || from.type.NumDims() != 1) return kErrBadArg;
    std::vector<std::string> taken(static_cast<size_t>(from.ArrayElementCount()));
    for (size_t i = 0; i < taken.size(); i++) {
        if (const MgErr err = from.Element(static_cast<int32_t>(i)).GetString(&taken[i])) return err;
        const bool saysNothing =
            kind == AccessListKind::kMachines
                ? (ParseTCPAccessEntry(taken[i]).kindFlags & kAccessKind) == TCPAccessEntry::kInvalid
                : (ParseVIAccessEntry(taken[i]).kindFlags & kAccessKind) == VIAccessEntry::kInvalid;
        // An entry of 255 bytes still passes, one of 256 does not.
        if (saysNothing || taken[i].size() > kLongest) return kErrBadArg;
    }
    // Reached only when all entries are valid, so after an error the caller's list is unchanged.
    // An empty array is valid and gives an empty list.
    texts->swap(taken);
    return kErrNone;
}

void SaveAccessList(ConfigManager* settings, const char* name, const std::vector<std::string>& texts,
                    const std::vector<std::string>& usual) {
    constexpr uint32_t kTexts = FourCC("NStV");
    if (!settings) return;
    const std::string key = name;
    MgErr err = kErrNone;
    if (std::ranges::any_of(texts, [](const std::string& text) { return text.find(':') != std::string::npos; }))
        err = kErrNotSupported;  // otherwise the settings file would have two entries for it
    else
        err = texts == usual ? settings->Remove(kTexts, key, false) : settings->Write(kTexts, key, &texts, false);
    // The caller is not told of a failure; it appears only in the log.
    if (err) DbgMsg(kDWarn) << "An access list could not be saved as " << name << ": " << err;
}
