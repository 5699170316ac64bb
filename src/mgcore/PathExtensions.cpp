/*
 * Maps file name extensions to four-byte type codes and back, and edits extensions in names. The
 * table consists of two lists in handles, which SetExtensionLists takes over and which all lookups
 * search in order through FindEntry. Shared libraries are recognized by name in addition, since a
 * version number may follow their extension.
 */
#include "mgcore/PathExtensions.h"

#include <cstring>
#include <string_view>

#include "mgcore/DebugStream.h"
#include "mgcore/MemoryManager.h"
#include "mgcore/StringUtils.h"

namespace {

constexpr uint32_t kSharedLibraryType = FourCC("shlb");
// 4 bytes of type, then 8 bytes of extension.
constexpr size_t kEntrySize = 12;

UHandle gLists[2];  // owned

// The view points into the list's handle, so an Entry must not outlive the lists.
struct Entry {
    uint32_t type;
    std::string_view extension;
};

// Finds the first suitable entry, in the order of the lists.
template <class Fits>
Entry FindEntry(Fits fits) {
    for (const UHandle list : gLists) {
        const size_t size = list ? static_cast<size_t>(DSGetHandleSize(list)) : 0;
        if (size < sizeof(int32_t)) continue;
        int32_t count;
        memcpy(&count, *list, sizeof count);
        const uint8_t* at = *list + sizeof count;
        // Stops at the count or at the end of the handle, whichever comes first: 30 bytes have
        // room for (30 - 4) / 12 = 2 entries, even if the count says 5.
        for (size_t left = (size - sizeof count) / kEntrySize; count > 0 && left > 0;
             count--, left--, at += kEntrySize) {
            const char* extension = reinterpret_cast<const char*>(at + 4);
            // An extension of 8 characters fills its field and has no NUL behind it.
            Entry entry{0, {extension, strnlen(extension, kEntrySize - 4)}};
            memcpy(&entry.type, at, sizeof entry.type);
            if (fits(entry)) return entry;
        }
    }
    // A view without data means that nothing was found; callers test data() for it.
    return {0, {}};
}

// "libx.so", also with a version behind it: "libx.so.1.2".
bool IsSharedLibraryName(std::string_view name) {
    // Goes from the back over numeric pieces: "2", then "1", then "so" is found. Any other piece
    // ends the search.
    for (size_t dot; (dot = name.rfind('.')) != name.npos; name = name.substr(0, dot)) {
        const std::string_view piece = name.substr(dot + 1);
        if (piece == "so") return true;
        if (piece.empty() || piece.find_first_not_of("0123456789") != piece.npos) return false;
    }
    return false;
}

}  // namespace

void SetExtensionLists(UHandle first, UHandle second) {
    if (gLists[0] || gLists[1]) DbgMsg(kDWarn) << "The extension lists should only be set once";
    // The old lists are disposed of first, so a handle that is already set must not be passed
    // again.
    DisposeExtensionLists();
    gLists[0] = first;
    gLists[1] = second;
}

void DisposeExtensionLists() {
    for (UHandle& list : gLists) {
        if (list) DSDisposeHandle(list);
        list = nullptr;
    }
}

uint32_t PathStringTypeFromExtension(const std::string& name) {
    const size_t dot = name.rfind('.');
    if (dot == name.npos) return 0;
    const std::string_view wanted = std::string_view(name).substr(dot + 1);
    const Entry entry = FindEntry([&](const Entry& e) {
        return BytesCaseEqual(e.extension.data(), e.extension.size(), wanted.data(), wanted.size());
    });
    // The lists take precedence over the shared library rule. 0 means unknown.
    return entry.type ? entry.type : IsSharedLibraryName(name) ? kSharedLibraryType : 0;
}

bool PathStringHasTypeExtension(const std::string& name, uint32_t type) {
    const size_t dot = name.rfind('.');
    if (dot == name.npos) return false;
    const std::string_view actual = std::string_view(name).substr(dot + 1);
    // Only the first entry of this type is compared, the same one that
    // PathStringAppendTypeExtension uses.
    const Entry entry = FindEntry([&](const Entry& e) { return e.type == type; });
    const bool registered = entry.extension.data() && BytesCaseEqual(entry.extension.data(), entry.extension.size(),
                                                                     actual.data(), actual.size());
    return registered || (type == kSharedLibraryType && IsSharedLibraryName(name));
}

std::string PathStringGetExtension(const std::string& name) {
    // The result has no dot, and a leading dot counts, in contrast to FGetFileExtension:
    // ".profile" gives "profile".
    const size_t dot = name.rfind('.');
    return dot == name.npos ? std::string() : name.substr(dot + 1);
}

void PathStringStripExtension(std::string* name) {
    const size_t dot = name->rfind('.');
    // Removes just the last extension: "libx.so.1" becomes "libx.so".
    if (dot != name->npos) name->erase(dot);
}

void PathStringAppendExtension(std::string* name, const std::string& extension) {
    *name += "." + extension;
}

void PathStringAppendTypeExtension(std::string* name, uint32_t type) {
    const Entry entry = FindEntry([&](const Entry& e) { return e.type == type; });
    // A type that isn't in the lists leaves the name as it is.
    if (entry.extension.data()) PathStringAppendExtension(name, std::string(entry.extension));
}
