/*
 * Publishes the values that library items keep as link objects, and gives a compiled program its
 * own copy of the value it used. A LibraryDataLinkObj reads the value from its item's properties
 * once, when it is made. A program's reference finds that object by loading the library first and
 * then looking up the full name. Take compares the value found with the held copy; if they differ,
 * it replaces the copy and notifies the program's VI. ReadLibraryDataRef restores such references,
 * with their copies, from saved data.
 */
#include "libraries/LibraryData.h"

#include "libraries/LibraryLinkRefs.h"
#include "libraries/LibraryLoading.h"
#include "libraries/QXLibrary.h"
#include "libraries/VariantProperty.h"
#include "linker/CloseOperation.h"
#include "linker/LinkInfo.h"
#include "linker/LinkSaveInfo.h"
#include "linker/LoadState.h"
#include "linker/VILinkRefs.h"
#include "mgcore/DebugStream.h"
#include "mgcore/QXExcept.h"
#include "tdcore/QXData.h"
#include "tdcore/QualifiedName.h"
#include "tdcore/SharedTDs.h"

// Puts the item's name behind the names of its library: library [A, B] and item X give [A, B, X].
// A failed Insert gives a null identity, which LibraryIsRenamed reports as lack of memory.
static LinkIdentity IdentityOf(const LibraryItem& item) {
    const LinkIdentity& library = item.library.GetIdentity();
    QualifiedName names = library.GetQualifiedName();
    return names.Insert(item.GetName(), names.Size()) ? LinkIdentity() : library.WithQualifiedName(names);
}

// Reads the value from the library's file: a variant, perhaps within another one.
static MgErr ReadValue(LibraryItem& item, std::unique_ptr<QxVariant>* value) {
    QxVariant* read = nullptr;
    if (const MgErr err = GetPropertyAsVariant(*item.GetBag(), "ZD.LibData.ItemData", &read, nullptr)) return err;
    value->reset(read);
    if (!read || read->Type().PlainCode() != kTCVariant) return kErrNone;
    MgErr err = kErrNone;
    const QxVariant* const inner = *static_cast<QxVariant* const*>(read->Data());
    // The copy is made before reset deletes the outer variant, through whose data the inner one
    // was reached.
    value->reset(inner ? QxVariant::MakeCopy(inner, &err) : nullptr);
    return err;
}

LibraryDataLinkObj::LibraryDataLinkObj(LibraryItem& item) : LinkObj(IdentityOf(item)), m_item(item) {
    if (const MgErr err = ReadValue(item, &m_value))
        DbgMsg(kDWarnInternal) << GetIdentity() << " has no value that can be read: " << err;
}
MgErr LibraryDataLinkObj::LibraryIsRenamed() {
    const LinkIdentity identity = IdentityOf(m_item);
    return identity.IsNull() ? MgErr{kErrNoMemory} : UpdateName(identity, true);
}

LibraryDataLinkObj* FindLibraryDataLinkObj(MgErr* err, const LinkIdentity& data, LoadState& load) {
    QualifiedName names = data.GetQualifiedName();
    *err = names.Size() < 2 ? MgErr{kErrBadArg} : MgErr{kErrNone};
    if (*err) return nullptr;
    // The last name is that of the value: for [Lib, X], the library to load is [Lib].
    names.Remove(names.Size() - 1);
    const LinkIdentity identity = data.WithQualifiedName(names);
    MgErr failed = kErrNone;
    QXLibrary* const library = identity.IsNull() ? nullptr : LoadQXLibraryFile(&failed, identity, load);
    if (!library) return nullptr;
    LinkObj* const found = LookupLinkObj(data, kLibraryDataLink);
    if (!found) RequestDeferredClose(*library);
    return static_cast<LibraryDataLinkObj*>(found);
}

// Finds the value with which the program was compiled.

LinkObj* VIToLibraryDataLinkRef::LoadRefee(LoadState& load, MgErr* err) {
    const LinkRefWalk self(this);
    LinkObj* const data = FindLibraryDataLinkObj(err, GetIdentity(), load);
    // self.one is tested before any member is used, because the reference may not survive the
    // load. A cancelled load doesn't show that the value is missing, so the held copy stays.
    if (!data && self.one && !GetRefee() && !load.isCancelled) Take(nullptr);
    return data;
}
MgErr VIToLibraryDataLinkRef::AfterPatch(LinkObj*) {
    // Without this test, a reference that is being taken down would mistake its lost refee for a
    // missing value and notify the VI.
    const bool isGoing = GetFlags() & kLinkRefIsDisposed || GetRefer().GetFlags() & kLinkObjIsRemoved;
    return isGoing ? MgErr{kErrNone} : Take(static_cast<const LibraryDataLinkObj*>(GetRefee()));
}
MgErr VIToLibraryDataLinkRef::Take(const LibraryDataLinkObj* data) {
    const QxVariant* const value = data ? data->GetItemData() : nullptr;
    // Values are compared only when both sides have one; otherwise the sides agree only if both
    // lack it. Held 5 against 5 ends here; 5 against 6, or against null data, goes on.
    const bool isSame = data && m_value ? QxVariant::IsEqual(value, m_value.get()) : !data == !m_value;
    if (isSame) return kErrNone;
    MgErr err = kErrNone;
    std::unique_ptr<QxVariant> copy(value ? QxVariant::MakeCopy(value, &err) : nullptr);
    // A null m_value stands for "no value", so an object that exists but holds nothing is kept as
    // an empty variant.
    if (!err && data && !copy) err = TryMgErr([&] { copy = std::make_unique<QxVariant>(); });
    m_value = std::move(copy);
    const MgErr changed = RefeeChanged();
    return err ? err : changed;
}
MgErr VIToLibraryDataLinkRef::RefeeChanged() {
    if (VirtualInstrument* const vi = GetRefer().GetVI())
        NotifyVIOfChangedLink(*vi, "VIToXLinkRefShim::RefeeChanged", GetIdentity());
    return kErrNone;
}

// The common part of all references | the name | the value | whether there was one
static MgErr ReadLibraryDataRef(QXDataReader& reader, uint32_t, LinkObj& refer, LoadState* load) {
    LinkSaveInfo saved;
    if (const MgErr err = saved.Read(reader, refer)) return err;
    return TryMgErr([&]() -> MgErr {
        std::string name;
        reader.ReadLStrString(name);
        QxVariant* read = nullptr;
        MgErr err = kErrNone;
        GetVariantTDR().ReadData(reader, &read, 1, &err);
        std::unique_ptr<QxVariant> value(read);
        const bool isDefined = reader.ReadBool();
        if (!err) err = reader.Status();
        if (err) return err;
        // Checked only after the whole record has been read, so that the reader stands behind it
        // even when the reference exists already.
        if (FindHeldLinkRef(refer, saved.refee, kVIToLibraryData)) return kErrNone;
        if (!isDefined)
            value.reset();
        else if (!value)
            value = std::make_unique<QxVariant>();
        (new VIToLibraryDataLinkRef(saved.refee, refer, std::move(value)))->Load(load);
        return kErrNone;
    });
}
static const LinkRefTypeRegistration gLibraryData(kVIToLibraryData, ReadLibraryDataRef);
