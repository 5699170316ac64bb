// A statechart: a library whose VIs lie in its own file. A program that runs the statechart brings the VIs that it
// needs.
#pragma once
#include "libraries/ItemTypeNames.h"
#include "libraries/LibraryItem.h"
#include "libraries/LibraryLinkRefs.h"
#include "libraries/QXLibrary.h"

class StatechartLibrary final : public QXLibrary {
public:
    using QXLibrary::QXLibrary;
    uint32_t GetType() const override { return FourCC("QXSC"); }
    bool IsKindOf(uint32_t type) const override { return type == FourCC("QXSC") || QXLibrary::IsKindOf(type); }

private:
    class VIRef final : public LibraryToItemRef {
        using LibraryToItemRef::LibraryToItemRef;
        LinkObj* LoadRefee(LoadState&, MgErr*) override { return nullptr; }
        friend class StatechartLibrary;
    };
    LibraryToItemRef* NewMemberRef(const LinkIdentity& identity, LibraryItem& item) override {
        return GetItemTypeName(item.type) == "QXStatechartVIItem" ? new VIRef(identity, *this, kLibraryToVI, &item)
                                                                  : QXLibrary::NewMemberRef(identity, item);
    }
};
