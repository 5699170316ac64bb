/*
 * Handles values that are single pointers to class instances: creating, resetting, releasing,
 * saving, reading, converting and comparing them. The type holds only an id, so most operations
 * first look up the class through Find and then leave the work on the instance to the class
 * manager. A new or reset value points to the default instance of its class, which is shared:
 * CountDefaultInst records each such use, and Release gives an instance back. Operations that
 * can't go on without the class ask for kLoad, while mere queries ask for kLoaded.
 */
#include "tdcore/TDUDClassInst.h"

#include <algorithm>
#include <new>

#include "mgcore/DebugStream.h"
#include "mgcore/StringUtils.h"
#include "mgcore/Strings.h"
#include "qxrt/Errors.h"
#include "tdcore/ITDVisitor.h"
#include "tdcore/ITargetPlatformAlignment.h"
#include "tdcore/QXData.h"
#include "tdcore/TDAttributes.h"
#include "tdcore/TDContainer.h"

namespace {

// The first byte, 0x0D, is the length of the 13 characters after it. It must be changed along with
// the text.
constexpr uint8_t kRootClass[] = "\x0DQarnix Object";
constexpr uint32_t kFindOnly = 0x20;  // an option for conversions

// Returns a reference to the pointer stored in the value, so that callers can replace the
// instance.
UDClassInst*& InstOf(void* value) {
    return *static_cast<UDClassInst**>(value);
}
const UDClassInst* InstOf(const void* value) {
    return *static_cast<UDClassInst* const*>(value);
}

// Answers the number of freed bytes, which is 0 for a null instance or when there is no manager.
int64_t Release(UDClassInst* inst, bool notify) {
    IUDClassMgr* manager = GetUDClassMgr();
    return inst && manager ? manager->ReleaseInst(inst, notify) : 0;
}

// Replaces the value's own instance by the default of the class, and answers the number of freed bytes.
int64_t ReplaceByDefault(void* value, IUDClass& udClass, bool notify) {
    UDClassInst*& inst = InstOf(value);
    // A value that already has the default is left alone, so the default isn't counted twice for
    // it.
    if (inst == udClass.DefaultInst()) return 0;
    UDClassInst* old = inst;
    // The value gets its new instance, and the default is counted, before the old one is released.
    // The value therefore never points to an instance that the release has freed.
    inst = udClass.DefaultInst();
    udClass.CountDefaultInst();
    return Release(old, notify);
}

const TDUDClassInstImp* AsClassInst(const TDImpPtr& type) {
    return type.IsUDClassInst() ? static_cast<const TDUDClassInstImp*>(type.Get()) : nullptr;
}

}  // namespace

TD_ACCEPT(TDUDClassInstImp, UDClassInst)

TDOMIdImpPtr TDUDClassInstImp::DefaultOMId() {
    static constexpr uint8_t kName[] = "\x08tempName";
    return MakeUDClassInstOMId(0, 0, kName);
}

// Null for a missing id or one of another kind. Find turns that into kErrNotFound, so once Find
// has succeeded, Id() can be used without a test.
const TDUDClassInstOMIdImp* TDUDClassInstImp::Id() const {
    return OMId() && OMId()->IsUDClassInstOMId() ? static_cast<const TDUDClassInstOMIdImp*>(OMId().Get()) : nullptr;
}
MgErr TDUDClassInstImp::Find(IUDClassMgr::Find how, UDClassPtr* found) const {
    return Id() ? Id()->Find(how, found) : MgErr{kErrNotFound};
}

TDImpPtr TDUDClassInstImp::MakeNew() const {
    return TDImpPtr(new (std::nothrow) TDUDClassInstImp(OMId()));
}

uint32_t TDUDClassInstImp::DataSize(const ITargetPlatformAlignment* layout) const {
    // Without a layout the pointer counts as 8 bytes.
    return layout ? layout->GetPointerSize() : 8;
}

bool TDUDClassInstImp::IsValid() const {
    UDClassPtr found;
    // Find answers 0 for success. A class that isn't loaded makes the type invalid.
    return !Find(IUDClassMgr::kLoaded, &found) && found->IsValid();
}

MgErr TDUDClassInstImp::InflateDefData(void* data, bool initialised, bool clear, HandleAllocationInterface*) const {
    if (initialised) return kErrNone;
    // If the lookup below fails, a cleared value holds null, which Release accepts. Without clear,
    // the value keeps its old bits on failure.
    if (clear) InstOf(data) = nullptr;
    UDClassPtr found;
    if (const MgErr err = Find(IUDClassMgr::kLoad, &found)) return err;
    InstOf(data) = found->DefaultInst();
    found->CountDefaultInst();
    return kErrNone;
}

int64_t TDUDClassInstImp::DeflateData(void* begin, void* end, bool dispose, HandleAllocationInterface*) const {
    if (!begin || begin >= end) return 0;
    UDClassPtr found;
    // Without dispose the value goes back to the default of its class. If the class can't be
    // found, it is emptied as if it were disposed of.
    if (!dispose && !Find(IUDClassMgr::kLoad, &found)) return ReplaceByDefault(begin, *found, false);
    if (!dispose) DbgMsg(kDWarn) << "Cannot reinitialize to default default.";
    UDClassInst* inst = InstOf(begin);
    // Emptied before the release, so that the value doesn't keep a pointer to a freed instance.
    InstOf(begin) = nullptr;
    return Release(inst, true);
}

int64_t TDUDClassInstImp::ShrinkData(void* begin, void* end, bool keep, HandleAllocationInterface*) const {
    UDClassPtr found;
    // Shrinking is optional, so a class that isn't loaded just means that nothing is freed.
    if (keep || !begin || begin >= end || Find(IUDClassMgr::kLoaded, &found)) return 0;
    const UDClassInst* inst = InstOf(begin);
    // The manager is notified only when the instance belongs to another class than the declared
    // one, such as a descendant.
    return ReplaceByDefault(begin, *found, inst && inst->udClass != found.Get());
}

MgErr TDUDClassInstImp::ResetToDefaultData(void* data) const {
    UDClassPtr found;
    if (Find(IUDClassMgr::kLoad, &found)) return kErrNoMemory;
    ReplaceByDefault(data, *found, false);
    return kErrNone;
}

size_t TDUDClassInstImp::FlatDataSize(QXDataWriter& writer, const void* data) const {
    constexpr size_t kLeastSize = 4;  // the number of levels
    IUDClassMgr* manager = GetUDClassMgr();
    return data && manager ? manager->FlatInstSize(writer, InstOf(data), TDImpPtr(const_cast<TDUDClassInstImp*>(this)))
                           : kLeastSize;
}

size_t TDUDClassInstImp::ReadData(QXDataReader& reader, void* data, size_t count, MgErr* status) const {
    const size_t before = reader.BytesLeft();
    UDClassPtr found;
    MgErr err = Find(IUDClassMgr::kLoad, &found);
    if (!err) err = GetUDClassMgr()->ReadInsts(reader, *found, Id()->ClassFlags(), data, count);
    // The error goes into the reader, so that status and later users of the reader see it.
    if (err) reader.SetStatus(err);
    if (status) *status = reader.Status();
    // The difference is unsigned, so the minimum keeps it from wrapping: with 100 bytes left
    // before and 120 after, the answer is 0.
    return before - std::min(before, reader.BytesLeft());
}

size_t TDUDClassInstImp::WriteData(QXDataWriter& writer, const void* data, size_t count, MgErr* status) const {
    const size_t start = writer.BytesWritten();
    IUDClassMgr* manager = GetUDClassMgr();
    const TDImpPtr type(const_cast<TDUDClassInstImp*>(this));
    const auto* values = static_cast<UDClassInst* const*>(data);
    // Stops at the first error, whether it was there before or came from a value. Null data writes
    // count null instances.
    for (size_t i = 0; i < count && !writer.Status(); i++) {
        const MgErr err =
            manager ? manager->WriteInst(writer, values ? values[i] : nullptr, type) : MgErr{kErrNotFound};
        if (err) writer.SetStatus(err);
    }
    if (status) *status = writer.Status();
    return writer.BytesWritten() - start;
}

MgErr TDUDClassInstImp::CopyData(const void* source, void* destination, uint32_t options, uint64_t context) const {
    if (IUDClassMgr* manager = GetUDClassMgr()) return manager->CopyInst(source, destination, options, context);
    // Without a manager, only a copy from null to null succeeds, as it has nothing to do.
    return InstOf(source) || InstOf(destination) ? kErrNotFound : kErrNone;
}

// A probe shows a cluster with the name of the class. The data stay hidden.
MgErr TDUDClassInstImp::ShowInProbe(const UDClassInst* inst, const TDImpPtr& cluster, void* destination) const {
    UDClassPtr declared;
    if (const MgErr err = Find(IUDClassMgr::kLoaded, &declared)) return err;
    // This test must come before element 0 is looked at.
    if (!cluster.NumElts()) {
        DbgMsg(kDWarnInternal) << "Someone passed a non-cluster or empty cluster to PopulateUDClassProbe";
        return kErrGeneric;
    }
    // A null instance, or a cluster that doesn't begin with a string, leaves the destination as it
    // is and counts as success.
    if (!inst || !GetEltTDR(cluster, 0).IsString()) return kErrNone;
    std::string name;
    const MgErr err = GetUDClassMgr()->ClassToShow(*inst, *declared).Name().ToString(&name);
    return err ? err
               : StdStringToLStrHandleSafe(name,
                                           reinterpret_cast<LStrHandle*>(ValueAt(destination, cluster.EltOffset(0))));
}
uint32_t TDUDClassInstImp::CmpTD(const TDImp& other, uint32_t options, uint32_t bits) const {
    if (!(options & kCmpAsSaved) || !other.IsCluster()) return TDRefnumImp::CmpTD(other, options, bits);
    UDClassPtr declared;
    if (Find(IUDClassMgr::kLoaded, &declared)) {
        DbgMsg(kDWarnInternal) << "Cannot find UDClass";
        return kTDDifferent;
    }
    const TDImpPtr cluster(const_cast<TDImp*>(&other));
    // The only cluster that matches is one with a single string, the place where ShowInProbe puts
    // the name, and only if the class allows its name to be shown.
    const bool isProbe = declared->IsNameShownInProbes() && cluster.NumElts() == 1 && GetEltTDR(cluster, 0).IsString();
    return isProbe ? 0 : uint32_t{kTDDifferent};
}

MgErr TDUDClassInstImp::CopyDataConvertCore(const TDImpPtr& destinationType, const void* source, void* destination,
                                            uint32_t options) const {
    if (options & kConvertProbe && destinationType.IsCluster())
        return ShowInProbe(InstOf(source), destinationType, destination);
    const TDUDClassInstImp* to = AsClassInst(destinationType);
    if (!to) return kErrNotSupported;
    UDClassPtr found;
    // With kFindOnly the class must be in memory already. Either way, a failed lookup is reported
    // as kErrClassNotInMemory.
    if (to->Find(options & kFindOnly ? IUDClassMgr::kLoaded : IUDClassMgr::kLoad, &found)) return kErrClassNotInMemory;
    return GetUDClassMgr()->ConvertInst(InstOf(source), *found, destination);
}

// The class of the value decides.
uint32_t TDUDClassInstImp::RefineCmpResult(uint32_t result, const void* value, const TDImpPtr& other,
                                           TDImpPtr* resolved) const {
    // If a value declared as class A holds an instance of its descendant B, the other type is
    // compared with B instead of A. A null instance or a type of another kind keeps the earlier
    // result.
    const UDClassInst* inst = value ? InstOf(value) : nullptr;
    if (!inst || !other.IsUDClassInst()) return result;
    const TDImpPtr& type = inst->udClass->InstanceTD();
    if (resolved) *resolved = type;
    return other.CmpTD(type, kCmpTellLosses | kCmpOfValues);
}

uint32_t TDUDClassInstImp::CmpOMId(const TDRefnumImp& other, uint32_t options) const {
    if (!OMId() || !other.OMId()) return kTDDifferent;
    // The order matters: missing ids are different even under kCmpSkipIds, and kCmpAncestorsServe
    // answers without comparing the classes.
    if (OMId().IsSame(other.OMId()) || options & kCmpSkipIds) return 0;
    if (options & kCmpAncestorsServe) return kTDServes;
    // Either of the two options selects mode 3, which accepts ancestors; otherwise mode 1 is used.
    const uint32_t result =
        OMId()->Compare(other.OMId().Get(), options & (kCmpTellLosses | kCmpIgnoreTypedefs) ? 3 : 1);
    return options & kCmpIgnoreTypedefs ? result & ~kTDServes : result;
}

void RegisterUDClassInstFactory() {
    class OMIdFactory final : public TDOMIdFactory {
        TDOMIdImpPtr NewOMId(uint16_t, uint64_t context) override {
            return TDOMIdImpPtr(new (std::nothrow) TDUDClassInstOMIdImp(context));
        }
    };
    static OMIdFactory ids;
    RegisterOMIdFactory(kRefnumUDClassInst, &ids);
    RegisterRefnumKind<TDUDClassInstImp>();
}

TDImpPtr MakeUDClassInstTD(uint16_t flags, uint64_t context, ConstPStr packedName, const char* label) {
    const TDImpPtr type = MakeEphemeralRefnumTD(MakeUDClassInstOMId(flags, context, packedName));
    // Labels are cut to 255 characters. The label is set before Canonical, because the interned
    // type is shared, and a failure to set it gives null.
    if (type && label && type.SetName(std::string(label).substr(0, 255))) return {};
    return type.Canonical();
}

TDImpPtr GetRootUDClassInstTD() {
    return MakeUDClassInstTD(0, TDUDClassInstOMIdImp::kAnyContext, kRootClass, "Qarnix Object");
}

bool IsAncestorUDClassInstTD(const TDImpPtr& ancestor, const TDImpPtr& type) {
    const TDUDClassInstOMIdRef first(GetOMIdPtr(ancestor)), second(GetOMIdPtr(type));
    UDClassPtr older, younger;
    // Both types must have class ids, and both classes must be loaded already; otherwise the
    // answer is false, even for a true ancestor.
    return first && second && !first->Find(IUDClassMgr::kLoaded, &older) &&
           !second->Find(IUDClassMgr::kLoaded, &younger) && older->IsAncestorOf(*younger);
}
