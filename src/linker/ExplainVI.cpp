#include "linker/ExplainVI.h"

#include <algorithm>
#include <unordered_set>
#include <vector>

#include "abilities/InterfaceLinkObj.h"
#include "archives/QXLibp.h"
#include "execsys/DataSpace.h"
#include "libraries/LibraryLinkRefs.h"
#include "libraries/ProjectData.h"
#include "linker/FileKind.h"
#include "linker/FileLocator.h"
#include "linker/VILinkObj.h"
#include "linker/VILinkRefs.h"
#include "mgcore/PathExtensions.h"
#include "mgcore/PathRef.h"
#include "mgcore/ResourceManager.h"
#include "qxrt/Errors.h"
#include "saveload/VIFileInfo.h"
#include "saveload/VersionCompatibility.h"
#include "tdcore/QXData.h"
#include "tdcore/QualifiedName.h"
#include "vi/BadVI.h"
#include "vi/VI.h"
#include "vi/VIHierarchy.h"

namespace {

constexpr int32_t kReasons = 14200;
enum Reason : int32_t {
    kIsBroken = 1,
    kBrokenSubVI = 2,
    kOtherReason = 3,
    kMissingSubVI = 4,
    kMissingControl = 5,
    kMissingControlOfControl = 6,
    kMissingFunction = 7,
    kMissingInterface = 8,
    kBrokenInterface = 9,
    kCallsItself = 10,
    kUnusableFile = 11,
    kOtherVersion = 12,
    kMissingClass = 14,
    kBrokenClass = 15,
    kMissingOwner = 16,
    kUnknownToOwner = 17,
    kPrivate = 18,
    kOtherName = 19,
};

// Why the VI can't run when this reference finds nothing; 0: that doesn't matter.
int32_t ReasonOf(const LinkRef& ref, const LinkObj& refer) {
    const uint32_t type = ref.GetType();
    const bool isCall = type == FourCC("VIVI") || type == FourCC("VIPR") || type == FourCC("VIPV");
    const bool isControl = type == FourCC("VICC") || type == FourCC("TDCC");
    if (type == FourCC("DSEF")) return kMissingFunction;
    if (type == kVIToXCtl) return kMissingInterface;
    if (refer.IsKindOf(kControlLink)) return isCall || isControl ? kMissingControlOfControl : 0;
    return !refer.IsKindOf(kAnyVILink) ? 0 : isCall ? kMissingSubVI : isControl ? kMissingControl : 0;
}

std::string Line(int32_t reason, std::initializer_list<std::string> values, int32_t list = kReasons) {
    std::string text = GetAppIndString(list, reason);
    size_t at = 0;
    for (const std::string& value : values) {
        if ((at = text.find("%s", at)) == text.npos) break;
        text.replace(at, 2, value);
        at += value.size();
    }
    return text;
}

bool IsUsable(const PathRef& file) {
    uint32_t version = 0;
    std::shared_ptr<CProjectData> library;
    if (IsLibraryFileKind(FileKindFromType(PathStringTypeFromExtension(file.ElementName()))))
        return !LoadDomFromURL(file, false, 0, &library);
    return !ReadSavedVersionAndText(AutoPath(file), &version, nullptr) && !SavedVersionLoadCode(version);
}
bool IsUsablePackedLibrary(const PathRef& file) {
    uint32_t version = 0;
    bool isCompatible = false;
    if (QXLibpGetSavedVersion(file, &version)) return false;
    if (version == kRunningVersion) return true;
    const MgErr err = QXLibpGetLoadInCompatibleVersion(file, &isCompatible);
    return !err && isCompatible && IsVersionLoadable(version, kRunningVersion);
}
// The file of an item, when it is where it should be but can't be used; else not-a-path. The caller may have been moved
// together with a packed library.
PathRef UnusableFileOf(const LinkIdentity& identity, const VirtualInstrument& caller) {
    PathRef file = RealPath(identity), library;
    const bool isPacked = !QXLibpDivideQXLibpPath(file, &library, nullptr);
    if (isPacked)
        file = library.IsFile() ? library : RealPath(caller.Identity()).Parent().Append(library.ElementName());
    return !file.IsFile() || (isPacked ? IsUsablePackedLibrary(file) : IsUsable(file)) ? PathRef() : file;
}

std::vector<std::string> FaultsOfInterface(const XCtlInterfaceLinkObj& library) {
    constexpr int32_t kFaults = 14201, kFirstCode = kErrMemberDoesNotFit;
    AbilityErrors errors;
    library.Validate(&errors);
    std::vector<std::string> lines;
    for (const AbilityErrors::Entry& one : errors.all)
        lines.push_back(Line(one.code - kFirstCode, {one.name, one.detail}, kFaults));
    return lines;
}

// The library or class of an item.
std::string OwnerOf(const LinkIdentity& item) {
    QualifiedName owner;
    std::string text;
    if (!owner.PrependNames(item.GetQualifiedName(), 1)) owner.ToString(&text);
    return text;
}

// A VI refers to an item of a class: to the class as a type, or to one of its methods. When such an item is bad, the
// class is broken, or has methods that can't run: these are added to the list.
constexpr uint32_t kItemOfClass = FourCC("UDPI");
int32_t ReasonOfClass(const LinkRef& ref, std::vector<VirtualInstrument*>* methods) {
    if (!ref.GetRefee()) return kMissingClass;
    if (!ref.GetRefee()->IsBad()) return 0;
    for (const LinkRef* const its : ref.GetRefee()->GetHeldLinkRefs())
        if (VirtualInstrument* const vi = GetLinkObjVI(its->GetRefee()); vi && !vi->GetExecState())
            methods->push_back(vi);
    return methods->empty() ? kBrokenClass : 0;
}

int32_t OwnReason(VirtualInstrument& vi) {
    constexpr VIFlags kBrokenItself = viHasErrors | viMissesSomething | viCodeReleased;
    if (vi.flags & viNotReservable) return kBrokenSubVI;
    if (vi.flags & viCodeReleased && !vi.IsReentrant() && CallsLeadTo(vi, vi)) return kCallsItself;
    return vi.flags & kBrokenItself ? kIsBroken : kOtherReason;
}

}  // namespace

std::string ExplainWhyVINotRunnable(VirtualInstrument& root) {
    std::vector<std::string> lines;
    const auto add = [&lines](const std::string& line) {
        if (std::find(lines.begin(), lines.end(), line) == lines.end()) lines.push_back(line);
    };
    const auto addUnusableFile = [&add](const LinkRef& ref, const VirtualInstrument& vi) {
        const PathRef file = UnusableFileOf(ref.GetIdentity(), vi);
        if (file.IsAPath()) add(Line(kUnusableFile, {file.ToString()}));
    };
    const auto addOwnReason = [&add](VirtualInstrument& vi) {
        const int32_t reason = OwnReason(vi);
        char flags[16];
        snprintf(flags, sizeof flags, "0x%x", vi.flags.GetBits());
        add(Line(reason, {reason == kOtherReason ? flags : vi.Identity().GetDisplayString()}));
    };
    std::vector<VirtualInstrument*> open{&root};
    std::unordered_set<const VirtualInstrument*> seen{&root};
    for (size_t i = 0; i < open.size(); i++) {
        VirtualInstrument& vi = *open[i];
        if (vi.GetExecState()) continue;
        bool isExplained = false;
        const auto visitVI = [&](VirtualInstrument& used) {
            if (seen.insert(&used).second) open.push_back(&used);
            isExplained = true;
        };
        const auto visit = [&](const LinkObj& refer) {
            for (VILinkRefsIterator refs(&refer); refs.More(); refs.Next()) {
                const LinkRef& ref = *refs.Current();
                const auto* const toVI = dynamic_cast<const VIToVIBaseLinkRef*>(&ref);
                if (toVI && ref.GetRefee() && (toVI->HadOtherRefee() || toVI->HadOtherName())) {
                    const int32_t reason = toVI->HadOtherRefee() ? kOtherVersion : kOtherName;
                    add(Line(reason, {ref.GetIdentity().GetDisplayString(), vi.Identity().GetDisplayString()}));
                    isExplained = true;
                }
                XCtlInterfaceLinkObj* const interface =
                    ref.IsKindOf(kVIToInterface) ? AsXCtlLibrary(ref.GetRefee()) : nullptr;
                if (interface && interface->IsBroken()) {
                    add(Line(kBrokenInterface,
                             {interface->GetIdentity().GetDisplayString(), vi.Identity().GetDisplayString()}));
                    for (const std::string& line : FaultsOfInterface(*interface)) add(line);
                    isExplained = true;
                } else if (ref.GetRefeeType() == kItemOfClass) {
                    std::vector<VirtualInstrument*> methods;
                    if (const int32_t reason = ReasonOfClass(ref, &methods)) {
                        add(Line(reason, {OwnerOf(ref.GetIdentity()), vi.Identity().GetDisplayString()}));
                        if (reason == kMissingClass) addUnusableFile(ref, vi);
                        isExplained = true;
                    }
                    for (VirtualInstrument* const method : methods) visitVI(*method);
                } else if (ref.GetType() == kVIToLibrary) {
                    const MgErr err = FindLibraryError(vi);
                    if (err != kErrIO && err != kErrNotFound) continue;
                    add(Line(err == kErrIO ? kMissingOwner : kUnknownToOwner,
                             {ref.GetIdentity().GetDisplayString(), vi.Identity().GetName()}));
                    if (err == kErrIO) addUnusableFile(ref, vi);
                    isExplained = true;
                } else if (ref.GetRefee()) {
                    VirtualInstrument* const used = GetLinkObjVI(ref.GetRefee());
                    if (used && IsVIAccessDenied(&vi, *used)) {
                        add(Line(kPrivate, {used->Identity().GetDisplayString(), vi.Identity().GetDisplayString()}));
                        isExplained = true;
                    }
                    if (ref.IsKindOf(FourCC("BSVB")) && used && !used->GetExecState()) visitVI(*used);
                } else if (const int32_t reason = ReasonOf(ref, refer)) {
                    add(Line(reason, {ref.GetIdentity().GetDisplayString(), vi.Identity().GetDisplayString()}));
                    if (reason != kMissingFunction) addUnusableFile(ref, vi);
                    isExplained = true;
                }
            }
        };
        if (vi.linkObj) visit(*vi.linkObj);
        const DataSpace* const space = vi.Execution().DataBlock();
        if (const LinkObj* const data = space ? FindDSLinkObj(*space) : nullptr) visit(*data);
        if (!isExplained) addOwnReason(vi);
    }
    if (lines.empty())  // in a circle, each VI is explained by the next one
        for (VirtualInstrument* const vi : open)
            if (!vi->GetExecState() && OwnReason(*vi) != kOtherReason) addOwnReason(*vi);
    if (lines.empty() && !root.GetExecState()) addOwnReason(root);
    std::string text;
    for (const std::string& line : lines) text += (text.empty() ? "" : "\n") + line;
    return text;
}
