/*
 * Collects, line by line, why a VI can't run, starting at that VI and going on to the VIs that
 * hold it back. A growing list feeds the walk, and for each VI on it the references of the VI and
 * then those of its data space are sorted by kind into a reason number, which selects a text to be
 * filled with names. For an item that isn't bound, its file is examined again to say what is wrong
 * with it. A VI that no reference explains gets a reason from its own flags, and circles of VIs
 * are settled after the walk.
 */
#include "linker/ExplainVI.h"

#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <unordered_set>
#include <vector>

#include "BIMG/BIMGLoader.h"
#include "BIMG/BIMGLoaderManager.h"
#include "abilities/InterfaceLinkObj.h"
#include "archives/QXLibp.h"
#include "execsys/DataSpace.h"
#include "execsys/VIExecution.h"
#include "libraries/LibraryLinkRefs.h"
#include "libraries/LibraryLoading.h"
#include "libraries/QXLibrary.h"
#include "linker/Above.h"
#include "linker/ExtFuncLinks.h"
#include "linker/FileKind.h"
#include "linker/FileLocator.h"
#include "linker/VILinkObj.h"
#include "linker/VILinkRefs.h"
#include "mgcore/PathExtensions.h"
#include "mgcore/PathRef.h"
#include "mgcore/ResourceManager.h"
#include "qxrt/Errors.h"
#include "saveload/LoadFailure.h"
#include "saveload/VIFileInfo.h"
#include "saveload/VersionCompatibility.h"
#include "tdcore/QXData.h"
#include "tdcore/QualifiedName.h"
#include "vi/BadVI.h"
#include "vi/VI.h"
#include "vi/VIHierarchy.h"
#include "vi/VIState.h"

namespace {

// The reasons are positions in this string list, so a number can't change without its text.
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
    kForbiddenFile = 20,
    kRunsByItself = 22,
    kUnusable = 23,
};

// Why the VI can't run when this reference finds nothing; 0: it has found something, or that doesn't matter.
int32_t ReasonOf(const LinkRef& ref, const LinkObj& refer) {
    const uint32_t type = ref.GetType();
    const bool isCall = type == FourCC("VIVI") || type == FourCC("VIPR") || type == FourCC("VIPV") ||
                        type == FourCC("VIAV") || type == FourCC("VIIV") || type == FourCC("BSVR");
    const bool isControl = type == FourCC("VICC") || type == FourCC("TDCC");
    // External functions have link objects also while they are missing.
    if (type == FourCC("DSEF")) return !ref.GetRefee() || ref.GetRefee()->IsBad() ? int32_t{kMissingFunction} : 0;
    // A refee that is there but broken gives 0 here; the walk handles it in its other branches.
    if (!ref.IsMissed()) return 0;
    if (refer.IsKindOf(kDataSpaceLink)) return kUnusable;  // a server for scripts, or code that can't run any more
    if (type == kVIToXCtl) return kMissingInterface;
    // The refer is tested before the kind of reference: a missed control gives
    // kMissingControlOfControl when a control refers to it, kMissingControl when a VI does, and 0
    // for other refers.
    if (refer.IsKindOf(kControlLink)) return isCall || isControl ? kMissingControlOfControl : 0;
    return !refer.IsKindOf(kAnyVILink) ? 0 : isCall ? kMissingSubVI : isControl ? kMissingControl : 0;
}

std::string Line(int32_t reason, std::initializer_list<std::string> values, int32_t list = kReasons) {
    return FillIn(GetAppIndString(list, reason), values);
}

// The next functions answer why a file can't be used, in words; an empty text when it can.
std::string FaultOf(const PathRef& file, MgErr err) {
    if (!err) return {};
    // The test uses the effective user's rights, as opening the file does. The error number means
    // something only after a failed test, and && keeps that order.
    const bool isForbidden = euidaccess(file.ToString(PathRefFormatUnix()).c_str(), R_OK) && errno == EACCES;
    return Line(isForbidden ? kForbiddenFile : kUnusableFile, {file.ToString()});
}
std::string FaultOfVI(const PathRef& file) {
    uint32_t version = 0;
    // The version alone shows whether the file can be read. When it can, the text that an earlier
    // load left for this file is the answer, and it may be empty.
    const MgErr err = ReadSavedVersionAndText(AutoPath(file), &version, nullptr);
    return err ? FaultOf(file, err) : LastLoadFailure(file);
}
std::string FaultOfLibrary(const PathRef& file, uint64_t context) {
    MgErr err = kErrNone;
    // The library is read only to learn the error, with flags against questions and searches, and
    // whatever the read yields is removed again.
    LoadState load(LinkIdentity::InitFromPath(AutoPath(file), context), kLoadQuietly | kLoadSearchesNot);
    if (QXLibrary* const library = ReadQXLibraryFile(&err, load.root, load)) library->Remove();
    // The load's own text is more exact and wins, but only together with an error. Without one,
    // FaultOf gives an empty text.
    return err && !load.whyNot.empty() ? load.whyNot : FaultOf(file, err);
}
// The running version passes at once. Another version passes only when the library admits
// compatible versions and IsVersionLoadable accepts the pair; otherwise the answer is
// kErrOtherFormat. Errors of reading are returned as they are.
MgErr CheckPackedLibrary(const PathRef& file) {
    uint32_t version = 0;
    bool isCompatible = false;
    MgErr err = QXLibpGetSavedVersion(file, &version);
    if (err || version == kRunningVersion) return err;
    err = QXLibpGetLoadInCompatibleVersion(file, &isCompatible);
    return err || (isCompatible && IsVersionLoadable(version, kRunningVersion)) ? err : MgErr{kErrOtherFormat};
}
std::string FaultOfPackedLibrary(const PathRef& file, uint64_t context) {  // or of one that it needs
    const BIMGLoaderManagerUser user;
    std::vector<PathRef> all{file};
    // The list grows inside the loop, so it is walked by index: an iterator would not survive
    // push_back. The first library that fails the check ends the search.
    for (size_t i = 0; i < all.size(); i++) {
        const auto image = GetBIMGLoader(LinkIdentity::InitFromPath(AutoPath(all[i]), context));
        if (const MgErr err = CheckPackedLibrary(all[i])) return FaultOf(image ? image->GetFileAtFault() : all[i], err);
        for (const LinkIdentity& one : image ? image->GetNeededLibraries() : std::vector<LinkIdentity>()) {
            const PathRef needed = RealPath(one);
            // Two libraries that need each other would keep the loop going forever if known ones
            // were added again.
            const bool isKnown = std::any_of(all.begin(), all.end(), [&needed](const PathRef& known) {
                return known.Compare(needed, PathRef::kExact);
            });
            if (!isKnown && needed.IsFile()) all.push_back(needed);
        }
    }
    return {};
}
// Of an item that is where it should be. The caller may have been moved together with a packed library.
std::string FaultOfItem(const LinkIdentity& identity, const VirtualInstrument& caller) {
    PathRef file = RealPath(identity), library;
    const bool isPacked = !QXLibpDivideQXLibpPath(file, &library, nullptr);
    // A recorded library that isn't there is looked for beside the caller: for /a/tools and a
    // caller /b/main, that is /b/tools.
    if (isPacked)
        file = library.IsFile() ? library : RealPath(caller.Identity()).Parent().Append(library.ElementName());
    // The empty text lets addMissing call the item missing instead of unusable.
    if (!file.IsFile()) return {};
    if (isPacked) {
        const std::string ofItem = LastLoadFailure(RealPath(identity));  // the library may be sound, but for this VI
        return ofItem.empty() ? FaultOfPackedLibrary(file, identity.GetContext()) : ofItem;
    }
    // Whatever isn't a library by its extension is read as a VI file.
    const bool isLibrary = IsLibraryFileKind(FileKindFromType(PathStringTypeFromExtension(file.ElementName())));
    return isLibrary ? FaultOfLibrary(file, identity.GetContext()) : FaultOfVI(file);
}

std::vector<std::string> FaultsOfInterface(const XCtlInterfaceLinkObj& library) {
    // The codes run on from kErrMemberDoesNotFit, so the difference is the position in the list:
    // that code gives 0, the next one 1.
    constexpr int32_t kFaults = 14201, kFirstCode = kErrMemberDoesNotFit;
    AbilityErrors errors;
    library.Validate(&errors);
    std::vector<std::string> lines;
    for (const AbilityErrors::Entry& one : errors.all)
        lines.push_back(Line(one.code - kFirstCode, {one.name, one.detail}, kFaults));
    return lines;
}

// The library or class of an item.
LinkIdentity OwnerOf(const LinkIdentity& item) {
    QualifiedName owner;
    return owner.PrependNames(item.GetQualifiedName(), 1) ? LinkIdentity() : item.WithQualifiedName(owner);
}

// A VI refers to an item of a class: to the class as a type, or to one of its methods. When such an item is bad, the
// class is broken, or has methods that can't run: these are added to the list.
constexpr uint32_t kItemOfClass = FourCC("UDPI"), kClass = FourCC("CLIB"), kClassToParent = FourCC("HEIR");
// The caller has to look at both results: a bad item with methods that can't run gives 0 and fills
// the list, and kBrokenClass comes only when no such method is found.
int32_t ReasonOfClass(const LinkRef& ref, std::vector<VirtualInstrument*>* methods) {
    // Another copy of the class may be in memory, which lacks the item.
    if (!ref.GetRefee()) return LookupLinkObj(OwnerOf(ref.GetIdentity()), kClass) ? kOtherVersion : kMissingClass;
    if (!ref.GetRefee()->IsBad()) return 0;
    for (const LinkRef* const its : ref.GetRefee()->GetHeldLinkRefs())
        if (VirtualInstrument* const vi = GetLinkObjVI(its->GetRefee()); vi && !vi->GetExecState())
            methods->push_back(vi);
    return methods->empty() ? kBrokenClass : 0;
}

// A VI that this one calls, and that runs without a caller meanwhile.
const VirtualInstrument* FindRunningCallee(const VirtualInstrument& vi) {
    for (VILinkRefsIterator refs(vi.linkObj); refs.More(); refs.Next()) {
        const VirtualInstrument* const used = GetLinkObjVI(refs.Current()->GetRefee());
        // A running VI that can still be reserved doesn't hold its caller back, so it is passed
        // over.
        if (used && used->GetExecState() & kVIRuns && !IsReservable(*used)) return used;
    }
    return nullptr;
}

// The order matters, as several flags can be set. viNotReservable wins over the rest. With
// viCodeReleased, a VI that isn't reentrant and whose calls lead back to it gives kCallsItself,
// while a reentrant one gives kIsBroken. kOtherReason means that none of these flags is set.
int32_t OwnReason(VirtualInstrument& vi) {
    constexpr VIFlags kBrokenItself = viHasErrors | viMissesSomething | viCodeReleased;
    if (vi.flags & viNotReservable) return kBrokenSubVI;
    if (vi.flags & viCodeReleased && !vi.IsReentrant() && CallsLeadTo(vi, vi)) return kCallsItself;
    return vi.flags & kBrokenItself ? kIsBroken : kOtherReason;
}

}  // namespace

// Three stages fill the lines: the walk, then the flags of all VIs that it met, then the flags of
// the root alone. Each later stage runs only while there are no lines, so a root without an exec
// state gets at least one.
std::string ExplainWhyVINotRunnable(VirtualInstrument& root) {
    std::vector<std::string> lines;
    // Several callers can lead to the same cause, so an equal line is kept once, at the place
    // where it was first found.
    const auto add = [&lines](const std::string& line) {
        if (std::find(lines.begin(), lines.end(), line) == lines.end()) lines.push_back(line);
    };
    // An item that isn't there, or whose file can't be used.
    const auto addMissing = [&add](int32_t reason, const LinkRef& ref, const LinkIdentity& item,
                                   const std::string& user, const VirtualInstrument& vi) {
        // For a function no file is examined here; what the loader said about its library is added
        // at the end.
        const std::string fault = reason == kMissingFunction ? "" : FaultOfItem(ref.GetIdentity(), vi);
        // Its file may have been repaired since the VI was loaded without it.
        const bool isThere = reason != kMissingFunction && RealPath(ref.GetIdentity()).IsFile();
        std::string name = item.GetDisplayString();
        // A name such as a:b:C is cut to a:b. It has to contain a colon, as resize can't take
        // npos.
        if (reason == kMissingFunction) name.resize(name.rfind(':'));  // the linker's own letter stands behind it
        // The caller's reason stands only when there is neither a file nor a fault; otherwise the
        // item is called unusable, and the fault follows on a line of its own.
        const std::string text = Line(isThere || !fault.empty() ? kUnusable : reason, {name, user});
        add(fault.empty() ? text : text + "\n" + fault);
        const auto* const function =
            reason == kMissingFunction ? static_cast<const ExtFuncLinkObj*>(ref.GetRefee()) : nullptr;
        if (function && !function->GetRefusal().empty()) add(function->GetRefusal());  // once for all functions
    };
    // Tells which parents a class lacks, or those above it.
    const auto addMissingParents = [&](const LinkObj* udClass, const VirtualInstrument& vi) {
        // The list is both the work to do and the memory of what was seen, so a shared parent is
        // taken once. If A has the parent B, and B lacks its own, the walk goes from A to B and
        // names B as the one that needs the missing class.
        std::vector<const LinkObj*> classes;
        if (udClass) classes.push_back(udClass);
        for (size_t i = 0; i < classes.size(); i++) {
            for (const LinkRef* const ref : classes[i]->GetHeldLinkRefs()) {
                const LinkObj* const parent = ref->GetRefee();
                // Null is never in the list, so a missing parent passes this test and is reported
                // below.
                if (ref->GetType() != kClassToParent ||
                    std::find(classes.begin(), classes.end(), parent) != classes.end())
                    continue;
                if (parent) {
                    classes.push_back(parent);
                    continue;
                }
                addMissing(kMissingClass, *ref, ref->GetIdentity(), classes[i]->GetIdentity().GetDisplayString(), vi);
            }
        }
    };
    const auto addOwnReason = [&add](VirtualInstrument& vi) {
        const int32_t reason = OwnReason(vi);
        // The flag doesn't tell which callee is to blame. When one runs by itself, naming it is
        // more use than the general text.
        if (const VirtualInstrument* const running = reason == kBrokenSubVI ? FindRunningCallee(vi) : nullptr)
            return add(Line(kRunsByItself, {running->Identity().GetDisplayString(), vi.Identity().GetDisplayString()}));
        // A 32-bit value needs 11 bytes at most: 0x, eight digits and the final zero.
        char flags[16];
        snprintf(flags, sizeof flags, "0x%x", vi.flags.GetBits());
        add(Line(reason, {reason == kOtherReason ? flags : vi.Identity().GetDisplayString()}));
    };
    // VIs are added during the walk, hence the index below. The set lets each one in once, which
    // also ends the walk when calls form a circle.
    std::vector<VirtualInstrument*> open{&root};
    std::unordered_set<const VirtualInstrument*> seen{&root};
    for (size_t i = 0; i < open.size(); i++) {
        VirtualInstrument& vi = *open[i];
        // A VI with an exec state can run, so its references aren't looked at.
        if (vi.GetExecState()) continue;
        bool isExplained = false;
        // The mark is set even when the VI was seen before: its lines are there already or still
        // to come, or the two form a circle, which is settled after the walk.
        const auto visitVI = [&](VirtualInstrument& used) {
            if (seen.insert(&used).second) open.push_back(&used);
            isExplained = true;
        };
        const auto visit = [&](const LinkObj& refer) {
            for (VILinkRefsIterator refs(&refer); refs.More(); refs.Next()) {
                const LinkRef& ref = *refs.Current();
                const auto* const toVI = dynamic_cast<const VIToVIBaseLinkRef*>(&ref);
                // This test stands apart from the chain below, so the same reference can give a
                // line here and still be examined as a call.
                if (toVI && ref.GetRefee() && (toVI->HadOtherRefee() || toVI->HadOtherName())) {
                    const int32_t reason = toVI->HadOtherRefee() ? kOtherVersion : kOtherName;
                    add(Line(reason, {ref.GetIdentity().GetDisplayString(), vi.Identity().GetDisplayString()}));
                    isExplained = true;
                }
                // Only an interface that is there and broken is handled here; one that was missed
                // is left to ReasonOf further down.
                XCtlInterfaceLinkObj* const interface =
                    ref.IsKindOf(kVIToInterface) ? AsXCtlLibrary(ref.GetRefee()) : nullptr;
                if (interface && interface->IsBroken()) {
                    add(Line(kBrokenInterface,
                             {interface->GetIdentity().GetDisplayString(), vi.Identity().GetDisplayString()}));
                    for (const std::string& line : FaultsOfInterface(*interface)) add(line);
                    isExplained = true;
                } else if (ref.GetRefeeType() == kItemOfClass) {
                    std::vector<VirtualInstrument*> methods;
                    const LinkIdentity udClass = OwnerOf(ref.GetIdentity());
                    // The causes are tried from the class down to the single VI, and the first
                    // that fits gives the line. Methods that can't run are visited whichever
                    // branch is taken.
                    if (const int32_t reason = ReasonOfClass(ref, &methods)) {
                        if (reason == kMissingClass) {
                            addMissing(reason, ref, udClass, vi.Identity().GetDisplayString(), vi);
                        } else {
                            add(Line(reason, {udClass.GetDisplayString(), vi.Identity().GetDisplayString()}));
                            // The class may be broken because a class above it is missing, so its
                            // ancestors are searched too. The lookup may give null, which
                            // addMissingParents accepts.
                            addMissingParents(LookupLinkObj(udClass, kClass), vi);
                        }
                        isExplained = true;
                    } else if (IsForOtherClassVersion(ref)) {
                        add(Line(kOtherVersion, {udClass.GetDisplayString(), vi.Identity().GetDisplayString()}));
                        isExplained = true;
                    } else if (const VirtualInstrument* const method = FindForbiddenVI(vi, ref)) {
                        add(Line(kPrivate, {method->Identity().GetDisplayString(), vi.Identity().GetDisplayString()}));
                        isExplained = true;
                    }
                    for (VirtualInstrument* const method : methods) visitVI(*method);
                } else if (ref.GetType() == kVIToLibrary) {
                    const MgErr err = FindLibraryError(vi);
                    const LinkObj* const udClass = LookupLinkObj(ref.GetIdentity(), kClass);
                    // The two known errors are tested first. Any other error counts only when the
                    // owner is a class; for a plain library it gives 0 and no line.
                    const int32_t reason = err == kErrIO                          ? kMissingOwner
                                           : err == kErrNotFound                  ? kUnknownToOwner
                                           : udClass && (err || udClass->IsBad()) ? kBrokenClass
                                                                                  : 0;
                    if (!reason) continue;
                    if (reason == kMissingOwner)
                        addMissing(reason, ref, ref.GetIdentity(), vi.Identity().GetName(), vi);
                    else
                        add(Line(reason, {ref.GetIdentity().GetDisplayString(), vi.Identity().GetName()}));
                    if (reason == kBrokenClass) addMissingParents(udClass, vi);
                    isExplained = true;
                } else if (const int32_t reason = ReasonOf(ref, refer)) {
                    addMissing(reason, ref, ref.GetIdentity(), vi.Identity().GetDisplayString(), vi);
                    isExplained = true;
                } else if (VirtualInstrument* const used = GetLinkObjVI(ref.GetRefee())) {
                    if (IsVIAccessDenied(&vi, *used)) {
                        add(Line(kPrivate, {used->Identity().GetDisplayString(), vi.Identity().GetDisplayString()}));
                        isExplained = true;
                    }
                    // Only references of this kind lead the walk on. A VI that is referred to in
                    // another way neither joins the list nor explains this one, even if it can't
                    // run.
                    if (ref.IsKindOf(FourCC("BSVB")) && !used->GetExecState()) visitVI(*used);
                }
            }
        };
        // Both visits share isExplained, so a cause found in either of them keeps the VI's own
        // flags out of the text.
        if (vi.linkObj) visit(*vi.linkObj);
        const DataSpace* const space = vi.Execution().DataBlock();
        if (const LinkObj* const data = space ? FindDSLinkObj(*space) : nullptr) visit(*data);
        // Without this condition, a VI that suffers only from a callee would be called broken
        // itself.
        if (!isExplained) addOwnReason(vi);
    }
    // If A calls B and B calls A, both were marked as explained and no line exists yet. VIs whose
    // flags tell nothing are skipped, so that they don't hide one with a real reason.
    if (lines.empty())  // in a circle, each VI is explained by the next one
        for (VirtualInstrument* const vi : open)
            if (!vi->GetExecState() && OwnReason(*vi) != kOtherReason) addOwnReason(*vi);
    // Here the root's flags have given only kOtherReason, so the line shows their bits.
    if (lines.empty() && !root.GetExecState()) addOwnReason(root);
    std::string text;
    for (const std::string& line : lines) text += (text.empty() ? "" : "\n") + line;
    return text;
}
