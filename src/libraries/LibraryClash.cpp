/*
 * Tells whether putting an item into a library would give it, or something inside it, a qualified
 * name that another object has. WouldClashIn tests a plain file directly; it loads a library for
 * the test, and MembersClashBelow then walks through the folders and inner libraries. ClashesBelow
 * makes each single test, by building the new name.
 */
#include "libraries/LibraryClash.h"

#include <algorithm>

#include "libraries/ItemTypeNames.h"
#include "libraries/LibraryLoading.h"
#include "libraries/QXLibrary.h"
#include "linker/CloseOperation.h"
#include "linker/LinkRef.h"
#include "linker/NameClash.h"
#include "linker/VILinkObj.h"
#include "mgcore/PathExtensions.h"
#include "mgcore/PathRef.h"
#include "saveload/LoadInstrument.h"
#include "tdcore/QualifiedName.h"

// kept: the number of the item's own names that stay. An item without other names may clash under its present name when
// it comes into memory.
static bool ClashesBelow(const LinkIdentity& parent, const LinkIdentity& item, int32_t kept, uint32_t type) {
    QualifiedName names = parent.GetQualifiedName();
    const QualifiedName& old = item.GetQualifiedName();
    // Puts the last kept names behind those of the parent. With the parent A.lib, the item
    // Old.lib:Sub.lib:X.vi and kept 2, the result is A.lib:Sub.lib:X.vi. The max serves items that
    // have fewer names than kept.
    for (int32_t i = std::max(0, static_cast<int32_t>(old.Size()) - kept); i < static_cast<int32_t>(old.Size()); i++)
        if (names.Insert(old[static_cast<size_t>(i)], names.Size())) return false;
    const LinkIdentity renamed = item.WithQualifiedName(names);
    if (!renamed.IsNull() && !renamed.SameRecord(item) && IsNameOfAnother(renamed, type, false)) return true;
    return static_cast<int32_t>(old.Size()) <= kept && !FindMatchingLinkObj(item, type, false) &&
           IsNameOfAnother(item, type, false) && HoldsVI(item);
}

// The type of the item's link object. Documents have no names of their own.
static uint32_t LinkTypeOf(const LibraryItem& item) {
    switch (item.kind) {
        case LibraryItemKind::kVI:
            return kAnyVILink;
        case LibraryItemKind::kLibrary:
            return kLibraryLink;
        case LibraryItemKind::kFile:
            return GetItemTypeName(item.type) == "Document" ? 0 : kAnyLinkKind;
        default:
            return 0;
    }
}
static bool MembersClashBelow(const LinkIdentity& parent, const LibraryItem& folder, int32_t kept) {
    return std::any_of(folder.GetChildren().begin(), folder.GetChildren().end(), [&](const auto& item) {
        // A folder adds nothing to the qualified names of its members, so kept stays the same.
        if (item->IsFolder()) return MembersClashBelow(parent, *item, kept);
        const uint32_t type = LinkTypeOf(*item);
        if (!item->member || !type) return false;
        if (ClashesBelow(parent, item->member->GetIdentity(), kept, type)) return true;
        const auto* const inner = type == kLibraryLink ? static_cast<QXLibrary*>(item->member->GetRefee()) : nullptr;
        // Each inner library adds a name that has to stay: 2 for Lib:X.vi, and 3 for
        // Lib:Inner:Y.vi.
        return inner && MembersClashBelow(parent, inner->root, kept + 1);
    });
}

bool WouldClashIn(const QXLibrary& target, const LinkIdentity& item, uint32_t type) {
    const LinkIdentity &parent = target.GetIdentity(), own = item.WithContext(parent.GetContext());
    const uint32_t fileType = PathStringTypeFromExtension(item.GetName());
    const bool isLibrary = type == kLibraryLink || fileType == kLibraryLink || fileType == FourCC("CLIB");
    if (own.IsNull() || own.GetName().empty()) return false;
    if (!isLibrary) return ClashesBelow(parent, own, 1, type);
    // A library can't go into itself, so this counts as a clash without loading anything.
    if (own.Matches(parent)) return true;

    const AutoCloseOperation closing;  // closes what only this search has loaded
    const LoadStateScope load(own, kLoadQuietly | kLoadSearchesNot);
    // Has to be asked before the load, which can change the answer: only a library that was not in
    // memory is closed again below.
    const bool isKnown = FindMatchingLinkObj(own, kLibraryLink, false);
    MgErr err = kErrNone;
    QXLibrary* const library = LoadQXLibraryFile(&err, own, load.Get());
    if (!library) return false;
    // A library that target owns already has its place there, so it is not tested.
    const bool clashes = library->GetOwner() != &target && (ClashesBelow(parent, library->GetIdentity(), 1, type) ||
                                                            MembersClashBelow(parent, library->root, 2));
    if (!isKnown) TryClose(*library);
    return clashes;
}
