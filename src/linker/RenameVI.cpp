/*
 * Gives VIs in memory a new identity and carries it on to their link objects, clones, callees and
 * window titles. The public functions build or check an identity and end in Rename, which does the
 * work for one VI. Copies of templates are first collected for a whole context, then renamed one
 * by one with a common number.
 */
#include "linker/RenameVI.h"

#include <algorithm>
#include <string>
#include <vector>

#include "linker/CloseOperation.h"
#include "linker/VILinkObj.h"
#include "mgcore/DebugStream.h"
#include "mgcore/PathExtensions.h"
#include "mgcore/QXExcept.h"
#include "mgcore/Strings.h"
#include "qxrt/Errors.h"
#include "tdcore/QualifiedName.h"
#include "vi/Above.h"
#include "vi/Clones.h"
#include "vi/NewVI.h"
#include "vi/VI.h"
#include "vi/VIDisposal.h"
#include "vi/VISet.h"
#include "vi/VISettings.h"
#include "vi/VIState.h"

namespace {

// Clones are numbered by the names of their callers: the callees have to know the new name.
void TellCallees(const VirtualInstrument& vi, const LinkIdentity& old) {
    for (VirtualInstrument* const callee : vi.Settings().callees.All())
        if (callee->IsReentrant()) callee->GetMasterVI()->GetCloneNumbers().RenameCaller(old, vi.Identity());
}

MgErr Rename(VirtualInstrument& vi, const LinkIdentity& identity, bool refersFollow) {
    const LinkIdentity old = vi.Identity();
    if (old.SameRecord(identity)) return kErrNone;
    const VirtualInstrument* const other = FindVIByIdentity(identity);
    // A clone can't be renamed by itself, as its name follows from that of its master. Finding the
    // VI itself under the new identity is fine: this happens when just the path changes.
    if (identity.IsNull() || vi.IsClone() || identity.GetContext() != old.GetContext() || (other && other != &vi))
        return kErrBadArg;
    return TryMgErr([&]() -> MgErr {
        const AutoCloseOperation closing;  // no item goes until all references have followed
        const bool hasNewName = !old.Matches(identity);
        MgErr result = kErrNone;
        // Keeps the first error while the remaining steps still run. Rename can therefore return
        // an error although the VI already has its new identity.
        const auto keep = [&result](MgErr err) {
            if (!result) result = err;
        };
        vi.flags6 |= vi6WasRenamed;
        if (hasNewName) vi.flags3 |= vi3HasNewName;
        const bool linksFollow = !(vi.flags7 & vi7ShowsRemoteVI) && !(vi.flags3 & vi3IsDebuggedElsewhere);
        // Listed before SetIdentity, while the VI and its link objects still agree on the old
        // identity.
        const std::vector<LinkObj*> links = linksFollow ? ListLinkObjsOf(vi) : std::vector<LinkObj*>();
        vi.SetIdentity(identity);
        for (LinkObj* const link : links) keep(link->UpdateName(identity, refersFollow));
        if (hasNewName) {
            for (VirtualInstrument* clone = vi.HasClones() ? vi.NextClone() : nullptr; clone;
                 clone = clone->NextClone()) {
                clone->SetIdentity(MakeCloneName(clone->GetCloneNumber(), identity));
                UpdateVIWindowTitle(clone);
            }
            // Must come after SetIdentity, as the callees are told the VI's present identity as
            // the new one.
            TellCallees(vi, old);
            const bool isMalleable = PathStringTypeFromExtension(identity.GetName()) == FourCC("VIMA");
            vi.flags2 = isMalleable ? vi.flags2 | vi2Malleable : vi.flags2 & ~vi2Malleable;
        }
        UpdateVIWindowTitle(&vi);
        return result;
    });
}

}  // namespace

MgErr ChangeVIName(VirtualInstrument& vi, const LinkIdentity& identity) {
    return Rename(vi, identity, true);
}
MgErr ChangeVINameForRevert(VirtualInstrument& vi, const LinkIdentity& identity, bool isHeld) {
    if (isHeld) SetPurgeability(vi, false);
    const MgErr err = Rename(vi, identity, false);
    // After a success the VI stays held if isHeld is set, and becomes purgeable if not. After a
    // failure the hold from above is taken back; without isHeld nothing is touched.
    if (isHeld == bool(err)) SetPurgeability(vi, true);
    return err;
}

LinkIdentity MakeNewNameIdentity(const VirtualInstrument& vi, const std::string& text, Path path) {
    QualifiedName name;
    const QualifiedName& old = vi.Identity().GetQualifiedName();
    // A member of a library keeps the names in front of its own: Tools.lvlib:A.vi with the text
    // B.vi becomes Tools.lvlib:B.vi. A null identity tells the caller that this has failed.
    if ((old.Size() > 1 && name.PrependNames(old, 1)) || name.Insert(text, name.Size())) return {};
    return LinkIdentity::Intern(name, ContextOfVI(&vi), path);
}
MgErr ChangeVINameFromString(VirtualInstrument& vi, const std::string& name, Path path) {
    if (name.empty()) return kErrBadArg;
    const LinkIdentity identity = MakeNewNameIdentity(vi, name, path);
    return identity.IsNull() ? MgErr{kErrNoMemory} : ChangeVIName(vi, identity);
}

MgErr NameNewTemplateCopy(VirtualInstrument& vi) {
    vi.flags4 |= vi4HasTemplatesName;
    vi.flags7 |= vi7TemplateCopy;
    return RenameTemplates(ContextOfVI(&vi));
}
MgErr RenameTemplates(uint64_t context) {
    constexpr uint32_t kMayNotBeRenamed = 0x10;
    constexpr size_t kLongest = 196;
    static int32_t last;
    std::vector<VirtualInstrument*> copies;
    // Collects before it renames, so one copy that may not be renamed stops the call while all
    // names are still unchanged.
    for (TestSetIterator all(context); VirtualInstrument* const vi = all.Next();) {
        if (!IsNewFromTemplate(*vi)) continue;
        if (GetVIStateBits(*vi) & kMayNotBeRenamed) return kErrTemplateInUse;
        copies.push_back(vi);
    }
    // One number serves all copies of this call, and goes on counting across calls and contexts.
    last++;
    MgErr result = kErrNone;
    const auto unmark = [](VirtualInstrument& vi) {
        vi.flags4 &= ~vi4HasTemplatesName;
        vi.flags7 &= ~vi7TemplateCopy;
    };
    for (VirtualInstrument* const vi : copies) {
        if (vi->IsClone()) {
            // Rename gives a clone its new name along with its master, so just the marks go here.
            unmark(*vi);
            continue;
        }
        const std::string& old = vi->Identity().GetName();
        // Without a dot, rfind gives npos and min keeps the whole name. The limit holds before the
        // number and extension are added. With last at 3, Report.vit becomes Report 3.vi, or
        // Report 3-1.vi if that is in use.
        const size_t kept = MBCutLength(old.data(), std::min(old.rfind('.'), old.size()), kLongest);
        const std::string base = old.substr(0, kept) + " " + std::to_string(last);
        const std::string extension = vi->GetKind() == kControlVI ? ".ctl" : ".vi";
        LinkIdentity identity = MakeNewNameIdentity(*vi, base + extension, nullptr);
        for (int32_t i = 1; !identity.IsNull() && IsIdentityInUse(identity); i++)
            identity = MakeNewNameIdentity(*vi, base + "-" + std::to_string(i) + extension, nullptr);
        const MgErr err = identity.IsNull() ? MgErr{kErrNoMemory} : ChangeVIName(*vi, identity);
        // Asks for the identity, not for err: a link object may have failed after the VI got its
        // new name, and then the marks must still go.
        if (!vi->Identity().SameRecord(identity)) {  // the VI still has its template's name, and stays a copy
            if (!result) result = err ? err : MgErr{kErrGeneric};
            continue;
        }
        unmark(*vi);
        if (!result) result = err;
    }
    return result;
}
