// Opens images, and brings their libraries and VIs into memory.
#include "BIMG/BIMGLoader.h"
#include "BIMG/BIMGLoaderManager.h"
#include "BIMG/BIMGLoaderPriv.h"
#include "BIMG/ImageLoadSource.h"
#include "archives/ArchiveReading.h"
#include "archives/QXLibp.h"
#include "execsys/CodeBlock.h"
#include "libraries/BinaryLibrary.h"
#include "libraries/LibraryLoading.h"
#include "linker/CloseOperation.h"
#include "linker/FileLocator.h"
#include "linker/LinkObj.h"
#include "mgcore/DebugStream.h"
#include "mgcore/PathExtensions.h"
#include "mgcore/ResourceManager.h"
#include "qxrt/Errors.h"
#include "saveload/LoadInstrument.h"
#include "saveload/VersionCompatibility.h"
#include "tdcore/QXData.h"
#include "vi/AutoFlag.h"

// The image is a resource of the application's own file.
MgErr BIMGAppLoader::OpenImage(LoadState*) {
    RFReader file;
    const AutoPath path(RealPath(m_identity));
    if (const MgErr err = file.Open(path, 1, nullptr, nullptr)) return err;
    // The file is closed even if the resource couldn't be read, and the error of reading goes
    // before that of closing.
    const MgErr err = file.GetHandle(FourCC("BIMG"), 0, m_image.Var());
    const MgErr closed = file.Close();
    return err ? err : closed;
}

namespace {

class PackedLibraryLocator final : public FileLocator {
public:
    using FileLocator::FileLocator;

private:
    // Accepts a candidate when its real path is a file and it goes by no other name.
    MgErr CheckFile(bool) override {
        return RealPath(m_found).IsFile() && !HasOtherName() ? MgErr{kErrNone} : MgErr{kErrNotFound};
    }
};

}  // namespace

// Here the whole file is the image. With a load state the file is searched for first; without one
// the identity must already lead to it. A cancelled search answers the same error as a missing
// file.
MgErr BIMGPPLLoader::OpenImage(LoadState* load) {
    if (load) {
        PackedLibraryLocator locator(m_identity, *load);
        if (const MgErr err = locator.Locate()) return err == kErrCancelled ? kErrNotFound : err;
        // Set through the locked setter because the manager copies identities on other threads.
        // From here on it finds this loader by the new path.
        SetIdentity(locator.GetFound());
    }
    const PathRef path = RealPath(m_identity);
    return path.IsFile() ? ReadWholeFile(AutoPath(path), m_image.Var()) : kErrNotFound;
}

// --- Needed libraries and code

enum class RefeeKind { kPackedLibrary, kCode, kOther };
// Packed libraries are tested first. The extension has only to begin with one of the words, so
// longer ones count as code too. What ends as kOther makes the whole image fall back.
static RefeeKind KindOfRefee(const PathRef& path) {
    if (QXLibpPathNameIsPackedLibrary(path)) return RefeeKind::kPackedLibrary;
    if (path.Depth() && PathStringTypeFromExtension(path.ElementName()) == FourCC("shlb")) return RefeeKind::kCode;
    const std::string extension = path.CopyExtension();
    for (const char* const one : {"dll", "so", "framework"})
        if (extension.starts_with(one)) return RefeeKind::kCode;
    return RefeeKind::kOther;
}

MgErr BIMGLoader::PrepareRefees(uint32_t) {
    // Has the registry keep the loaders begun below; the local pointer of each loop pass may be
    // the only other holder.
    const BIMGLoaderManagerUser user;
    for (const Refee& refee : m_refees) {
        const RefeeKind kind = KindOfRefee(refee.path);
        if (kind == RefeeKind::kOther) m_fallback = true;
        if (kind != RefeeKind::kPackedLibrary) continue;
        const LinkIdentity identity = LinkIdentity::InitFromPath(AutoPath(refee.path), m_identity.GetContext());
        // Needed libraries get a priority above the image's own: 5 with 3 refees gives 8. The sum
        // is made in 64 bits and cut to INT32_MAX, because a priority near the top would overflow.
        const int64_t priority = int64_t{m_priority} + static_cast<int64_t>(m_refees.size());
        if (const auto loader = GetBIMGLoader(identity))
            loader->Prepare(static_cast<int32_t>(std::min(priority, int64_t{INT32_MAX})));
    }
    return kErrNone;
}

// Uses m_load, so it belongs on the UI thread. It stops with 0 as soon as a fallback is known,
// whether from PrepareRefees or from a library loaded here.
MgErr BIMGLoader::LoadRefees(uint32_t) {
    const BIMGLoaderManagerUser user;
    for (const Refee& refee : m_refees) {
        if (m_fallback) return kErrNone;
        if (KindOfRefee(refee.path) != RefeeKind::kPackedLibrary) continue;
        const LinkIdentity identity = LinkIdentity::InitFromPath(AutoPath(refee.path), m_identity.GetContext());
        if (LookupLinkObj(identity, kAnyLinkKind)) continue;
        bool fallback = false;
        if (const MgErr err = LoadFromImage(identity, identity, *m_load, &fallback)) {
            // Asks the library's loader, so the fault is passed up a chain: if A needs B and B
            // needs a missing C, B names C and A takes over that path. The user above keeps B's
            // loader, and with it the answer.
            const auto loader = GetBIMGLoader(identity);
            m_refeeAtFault = loader ? loader->GetFileAtFault() : RealPath(identity);
            return err;
        }
        if (fallback) m_fallback = true;
    }
    return kErrNone;
}

PathRef BIMGLoader::GetFileAtFault() const {
    return m_refeeAtFault.IsAPath() ? m_refeeAtFault : RealPath(m_identity);
}

std::vector<LinkIdentity> BIMGLoader::GetNeededLibraries() const {
    std::vector<LinkIdentity> needed;
    for (const Refee& refee : m_refees)
        if (KindOfRefee(refee.path) == RefeeKind::kPackedLibrary)
            needed.push_back(LinkIdentity::InitFromPath(AutoPath(refee.path), m_identity.GetContext()));
    return needed;
}
// Loads nothing: libraries that aren't in memory are skipped.
void BIMGLoader::CloseRefees() const {
    for (const LinkIdentity& identity : GetNeededLibraries())
        if (LinkObj* const library = LookupLinkObj(identity, kAnyLinkKind)) RequestDeferredClose(*library);
}

// --- Its libraries and VIs

// For each library: its length, then the form that BinaryLibrary.h describes.
MgErr BIMGLoader::ReadLibraries(uint32_t) {
    SectionReader in = Read(kLibraries);
    // Blocks come in the order of m_libraryIdentities, so one index serves both lists and
    // m_thresholds.
    m_libraries.resize(m_libraryIdentities.size());
    for (size_t i = 0; i < m_libraries.size(); i++) {
        const std::span<const uint8_t> saved = in.ReadBlock();
        // Asked before the block is parsed, so that a section that ends early stops the loop here.
        if (const MgErr err = in.Status()) return err;
        const PathRef path(m_libraryIdentities[i].GetPath());
        if (const MgErr err = ReadBinaryLibrary(saved, *m_consolidator, path, &m_libraries[i])) return err;
    }
    return in.Status();
}

MgErr BIMGLoader::LoadLibraries(uint32_t) {
    // Checked before anything is loaded: the image was saved by the running version, or it allows
    // compatible versions and this one can load it.
    const bool fits = m_header.savedVersion == kRunningVersion ||
                      (m_header.loadsInCompatibleVersion && IsVersionLoadable(m_header.savedVersion, kRunningVersion));
    if (!fits) return kErrOtherFormat;
    for (uint32_t i = 0; i < m_librariesToLoad && !m_fallback; i++) {
        const LinkIdentity& identity = m_libraryIdentities[i];
        const bool isClass = PathStringTypeFromExtension(identity.GetName()) == FourCC("CLIB");
        // A threshold of 4 means that VIs 0 to 3 come before this library, so the last index is 3.
        // Zero means none. Libraries of classes don't wait for VIs. A threshold that is no higher
        // than an earlier one loads nothing more.
        if (m_thresholds[i] && !isClass)
            if (const MgErr err = LoadVIsUpTo(static_cast<int32_t>(m_thresholds[i]) - 1, false)) return err;
        const AutoFlag<uint64_t, LoadState*> during(m_load, kLoadFromImage);
        MgErr err = kErrNone;
        LoadQXLibraryFile(&err, identity, *m_load);
        if (err) {
            DbgMsg(kDWarnInternal) << "Error loading library: " << identity << ", " << err;
            return err;
        }
    }
    return kErrNone;
}

void BIMGLoader::PrepareLoadState(LoadState& load) const {
    load.consolidated = m_consolidator;
    // For an application this clears any types that the load state held.
    load.sharedTypes = IsPackedLibrary() ? m_types : nullptr;
}

MgErr BIMGLoader::LoadVIs(uint32_t) {
    // Takes what the batches before libraries have left: of 10 VIs, with 4 loaded, those from 4 to
    // 9. If none are left, LoadVIsUpTo returns at once.
    return m_fallback || !m_visToLoad ? MgErr{kErrNone} : LoadVIsUpTo(static_cast<int32_t>(m_visToLoad) - 1, true);
}

MgErr BIMGLoader::LoadVIsUpTo(int32_t last, bool isLastBatch) {
    // m_lastLoaded is the index of the last VI handed to a batch, -1 at first. It only grows, so
    // no VI is loaded twice. An earlier error of the load is answered here.
    if (m_error || last <= m_lastLoaded) return m_error;
    const uint64_t before = m_load->flags;
    m_load->flags |= kLoadFromImage | kLoadMember | (isLastBatch ? 0 : uint64_t{kLoadLibrariesOnly});
    // The second number is one past the end: after 3, with last 9, the range is 4 and 10.
    // shared_from_this needs a loader that a shared_ptr owns, as those from GetBIMGLoader are.
    ImageLoadSource* const source = new ImageLoadSource(shared_from_this(), static_cast<uint32_t>(m_lastLoaded + 1),
                                                        static_cast<uint32_t>(last + 1));
    MgErr err = kErrNone;
    BatchedLoadInstrument(&err, m_item, *source, *m_load);
    source->Release(nullptr);
    m_load->flags = before;
    // Moves on even after an error, so a failed batch isn't tried again.
    m_lastLoaded = last;
    return err;
}
