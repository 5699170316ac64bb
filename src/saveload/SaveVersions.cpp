/*
 * Turns flags and a version into the SaveOptions of a save, where the version also appears as its
 * place in kSaveVersions, and drops a VI's undo data before saving. Options are built in
 * MakeSaveOptions, which fits the flags to the VI.
 */
#include "saveload/SaveVersions.h"

#include <algorithm>

#include "debugger/ErrorTools.h"
#include "mgcore/DebugStream.h"
#include "saveload/Above.h"
#include "tdcore/QXData.h"
#include "vi/VI.h"

// MakeSaveOptionsForCurrentVersion passes index 0 without a lookup, so the running version has to
// stay first.
static_assert(kSaveVersions[0] == kRunningVersion);

MgErr VersionToIndex(uint32_t version, uint32_t* index) {
    // Only exact matches count: 0x20008000 gives 2, 0x20008001 is an error and leaves index unset.
    const auto* const found = std::find(std::begin(kSaveVersions), std::end(kSaveVersions), version);
    if (found == std::end(kSaveVersions)) {
        DbgMsg(kDWarnInternal) << "Invalid version passed to VersionToIndex, aborting operation, version = "
                               << DbgFmtHex("%08X", version);
        return kErrBadArg;
    }
    *index = static_cast<uint32_t>(found - kSaveVersions);
    return kErrNone;
}

SaveOptions MakeSaveOptions(uint64_t flags, uint32_t versionIndex, uint32_t version, const VirtualInstrument& vi) {
    if (gDebugSwitches.unattended) flags |= kSaveUnattended;
    // Other kinds of VIs lose the two lowest flags: 0x43 becomes 0x40.
    if (!IsStandardLikeVI(vi.GetKind())) flags &= ~uint64_t{3};
    return {flags, versionIndex, version};
}

MgErr MakeSaveOptionsForVersion(SaveOptions* options, uint64_t flags, uint32_t version, const VirtualInstrument& vi) {
    uint32_t index = 0;
    const MgErr err = VersionToIndex(version, &index);
    *options = err ? MakeSaveOptions(0, 0, 0, vi) : MakeSaveOptions(flags, index, version, vi);
    return err;
}

SaveOptions MakeSaveOptionsForCurrentVersion(uint64_t flags, const VirtualInstrument& vi) {
    return MakeSaveOptions(flags, 0, kRunningVersion, vi);
}

void PrepareVIForSave(VirtualInstrument& vi, uint64_t flags) {
    if (!(flags & kSaveKeepsUndo)) PurgeUndo(&vi);
}
