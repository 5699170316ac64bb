#include "editor/BuiltApplication.h"

#include "BIMG/BIMGLoader.h"
#include "BIMG/BIMGLoaderManager.h"
#include "editor/OpenInstrument.h"
#include "execsys/CodeBlock.h"
#include "linker/LinkObj.h"
#include "mgcore/DebugStream.h"
#include "mgcore/Settings.h"
#include "qxrt/Errors.h"
#include "vi/VI.h"
#include "vi/VIDisposal.h"
#include "vi/VISet.h"

MgErr LoadOwnImage(const PathRef& program, uint64_t context, std::shared_ptr<BIMGLoader>* image, std::string* whyNot) {
    const LinkIdentity identity = LinkIdentity::InitFromPath(AutoPath(program), context);
    *image = GetBIMGLoader(identity);
    if (!*image) return kErrNoMemory;
    const LoadStateScope load(identity, kLoadQuietly);
    bool fallback = false;
    const MgErr err = LoadFromImage(identity, identity, load.Get(), &fallback);
    if (err && whyNot) *whyNot = load.Get().whyNot;
    return err || !fallback ? err : (*image)->LoadTo(BIMGLoader::kAllResources);  // the items are loaded one by one
}

// A check for those who build applications: exactly the items that the image lists must be in memory.
static void CheckLoaded(const BIMGLoader& image) {
    for (const LinkIdentity& identity : image.GetExportList())
        if (!FindVIByIdentity(identity))
            DbgMsg(kDWarnInternal) << "VI with identity " << identity << " should already be loaded!";
    for (TestSetIterator all(image.GetIdentity().GetContext()); const VirtualInstrument* const vi = all.Next();)
        if (image.FindVIIndex(PathRef(vi->Identity().GetPath())) < 0 && CanPurgeVI(*vi))
            DbgMsg(kDWarnInternal) << "VI with identity " << vi->Identity() << " should not have loaded!";
}

MgErr LoadItemsInBIMGEXE(const BIMGLoader& image, uint64_t flags) {
    if (GetSetting("DoBIMGAppLoadSanityChecks")) CheckLoaded(image);
    // The answer stays this error when all of the items only wait for a user.
    MgErr err = image.GetExportList().empty() ? kErrNotFound : MgErr{kErrNotInThisState};
    for (const LinkIdentity& identity : image.GetExportList()) {
        const MgErr opened =
            OpenInstrument(image.GetIdentity().GetContext(), PathRef(identity.GetPath()), nullptr, flags);
        if (opened != kErrNotInThisState) err = opened;
    }
    return err;
}
