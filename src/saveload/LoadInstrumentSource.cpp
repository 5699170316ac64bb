/*
 * Opens the file of a VI and makes a source over it, and gives sources over a file their shared
 * ways of reading resources, versions and names. LocateVISource leads the way: OpenFileOfVI turns
 * an identity into an open file number, and Create, which takes that number, picks a single or a
 * dual source. The reads then go through the number held in m_res, so a file must be attached or
 * opened before anything is asked. A finished source is ended by Release, which deletes it.
 */
#include "saveload/LoadInstrumentSource.h"

#include <new>

#include "BIMG/BIMGLoader.h"
#include "BIMG/BIMGLoaderManager.h"
#include "QXManager/Images.h"
#include "linker/FileLocator.h"
#include "linker/InstanceVIs.h"
#include "linker/NameClash.h"
#include "linker/VILinkObj.h"
#include "linker/VILoad.h"
#include "mgcore/DebugStream.h"
#include "mgcore/MemoryManager.h"
#include "mgcore/ResFile.h"
#include "mgcore/Settings.h"
#include "mgcore/StackLeft.h"
#include "qxrt/Errors.h"
#include "qxrt/Resources.h"
#include "saveload/Above.h"
#include "saveload/LoadInstrument.h"
#include "saveload/LoadInstrumentSourceImpl.h"
#include "saveload/VIFileInfo.h"
#include "tdcore/QXData.h"
#include "tdcore/QualifiedName.h"
#include "tdcore/TD80ReadWrite.h"
#include "vi/SaveRecord.h"
#include "vi/VISet.h"

// Id 4 of this type holds the editor version. Ids 9 and 10 stand in for the versions of the code
// when its expected file is absent.
constexpr uint32_t kVersionWord = FourCC("vers");

// Two set errors pass through unchanged. With only kLoadNewerVersion given, the table yields 1125;
// a load code that the table lacks yields kErrCannotLoad. An error without a load code counts as
// kLoadFailed.
LoadError MakeLoadError(MgErr err, int32_t loadCode) {
    constexpr struct {
        int32_t loadCode;
        MgErr err;
    } kErrors[] = {{kLoadOlderVersion, 1126},
                   {kLoadNewerVersion, 1125},
                   {kLoadFailed, kErrNoMemory},
                   {kLoadUnsupportedKind, 1512}};
    if (err && !loadCode) {
        DbgMsg(kDWarn) << "error set (" << err << ") but no load error code";
        loadCode = kLoadFailed;
    } else if (loadCode && !err) {
        err = kErrCannotLoad;
        for (const auto& e : kErrors)
            if (e.loadCode == loadCode) err = e.err;
    }
    return {err, loadCode};
}

// ---- For every source

MgErr LoadInstrumentSource::GetTypeResource(PersistTDData& types, uint32_t type, int32_t id, TDImpPtr* out) {
    // Success without a type becomes kErrPastEnd, so a caller that gets no error can rely on *out
    // being set.
    const MgErr err = UnFlattenOneTypeFromResource(types, id, GetResFileFor(type, id), type, out);
    return !err && !*out ? MgErr{kErrPastEnd} : err;
}

// The source must have a file for this type and id, because a reference cannot tell that there is
// none.
ResChain& LoadInstrumentSource::GetResChainFor(uint32_t type, int32_t id) {
    return *FindResChain(GetResFileFor(type, id));
}

MgErr LoadInstrumentSource::Create(LoadInstrumentSource** out, const LinkIdentity& identity, uint32_t file,
                                   bool unfolds, bool isOneFile) {
    *out = nullptr;
    // Items of an image, and instances, for which LocateVISource sets isOneFile, stay with a
    // single source even when code is kept apart.
    if (!isOneFile && KeepsCodeApart() && RTEHasObjCacheAccess() && !FindImageOfItem(PathRef(identity.GetPath())))
        return DualFileSourceImpl::Create(out, identity, file, 0, unfolds);
    std::unique_ptr<SingleFileSourceImpl> source(new (std::nothrow) SingleFileSourceImpl(identity));
    VIResourceFile refused;
    if (!source) {
        // The file is taken in any case, so a local owner receives it here; the caller must not
        // close it after an error.
        if (file) refused.Attach(file);
        return kErrNoMemory;
    }
    // Comes before the file is attached or opened, so that the setting already holds when its
    // resources are first reached.
    if (!unfolds) source->DisableExpansion();
    VIResourceFile& res = source->GetVIResource();
    // On an error the unique_ptr deletes the half-made source and *out stays null.
    if (const MgErr err = file ? res.Attach(file) : res.Open(identity.GetPath())) return err;
    *out = source.release();
    return kErrNone;
}

// ---- For sources over a file

void SingleFileSourceImpl::PrepareLoadState(LoadState& load) {
    if (const std::shared_ptr<BIMGLoader> image = FindImageOfItem(PathRef(m_identity.GetPath())))
        image->PrepareLoadState(load);
}

MgErr LoadInstrumentSourceImpl::Release(VirtualInstrument*) {
    // The reader was made over the number of m_res, so it has to go before that file is closed.
    m_reader.reset();
    const MgErr err = m_res.Close();
    delete this;
    return err;
}

static void ReportSingle() {
    DbgMsg(kDWarn) << "Base implementation of BIMG Load InstSource Function";
}
// Together with the default GetFirstVI and GetEndVI this gives the range 0 to 1, so a loop over
// the VIs runs once, though it logs warnings.
uint32_t LoadInstrumentSourceImpl::GetVICount() {
    ReportSingle();
    return 1;
}
void LoadInstrumentSourceImpl::SetCurrentVI(uint32_t) {
    ReportSingle();
}
uint32_t LoadInstrumentSourceImpl::GetCurrentVI() {
    ReportSingle();
    return 0;
}
const LinkIdentity* LoadInstrumentSourceImpl::GetCurrentVIEntry(const LinkIdentity* fallback) {
    ReportSingle();
    return fallback;
}
// Having nothing prepared is no error: callers must test *found, not just the result.
MgErr LoadInstrumentSourceImpl::QueryPreloadedData(uint32_t, uint32_t, void** data, bool* found) {
    *data = nullptr;
    *found = false;
    return kErrNone;
}

// Data shorter than 4 bytes count as missing. *version is written only on success, so callers set
// their own fallback.
bool LoadInstrumentSourceImpl::ReadVersResource(uint32_t file, int32_t id, uint32_t* version) {
    UHandle data;
    if (RGet(file, kVersionWord, id, &data) || DSGetHandleSize(data) < 4) return false;
    *version = GetSwappingEndianizer()->Get32(*data);
    return true;
}

// *version starts as the API version and is replaced only by a plausible editor version. A zero
// editor version is accepted and leaves the API version in place. An editor version below the API
// version, such as 0x10008000 against 0x11008000, gives kLoadNoVersion, with *version still
// 0x11008000.
LoadCode LoadInstrumentSourceImpl::EditorVersionOf(uint32_t file, uint32_t apiVersion, uint32_t* version) {
    constexpr uint32_t kFirstWithBoth = 0x09006094;
    *version = apiVersion;
    if (VersionShouldMutateToCurrent(apiVersion, kFirstWithBoth)) return kLoadOk;
    uint32_t editor;
    if (!ReadVersResource(file, 4, &editor)) return kLoadNoVersion;
    if (!editor) {
        DbgMsg(kDWarn) << "LoadInstSrc: qxEditorVersion is zero! ";
        return kLoadOk;
    }
    if (apiVersion > editor) {
        DbgMsg(kDWarn) << "LoadInstSrcImpl::GetQXEditorVersionGivenQXAPIVersion: Editor version less than API version? "
                       << DbgFmtHex("0x%08x", editor) << ", " << DbgFmtHex("0x%08x", apiVersion);
        return kLoadNoVersion;
    }
    *version = editor;
    return kLoadOk;
}

LoadCode LoadInstrumentSourceImpl::CheckSavedVersion(int32_t id, bool* loadable, uint32_t* savedVersion) {
    *loadable = false;
    *savedVersion = 0;
    const auto place = GetSavedVersion(id, *FindResChain(m_res.GetRefnum()), savedVersion);
    // Only a version from a save record is judged further; in the other cases *loadable stays
    // false.
    if (place != kInSaveRecord) return place == kInOldRecord ? kLoadOlderVersion : kLoadNoVersion;
    const LoadCode code = SavedVersionLoadCode(*savedVersion);
    *loadable = !code;
    return code;
}

LoadCode LoadInstrumentSourceImpl::GetQXEditorVersionGivenQXAPIVersion(uint32_t apiVersion, uint32_t* version) {
    return EditorVersionOf(m_res.GetRefnum(), apiVersion, version);
}
LoadCode LoadInstrumentSourceImpl::GetObjVersion7(uint32_t fallback, uint32_t* version) {
    *version = fallback;
    return kLoadOk;
}
LoadCode LoadInstrumentSourceImpl::GetObjVersion8(uint32_t fallback, uint32_t* version) {
    *version = fallback;
    return kLoadOk;
}

LoadCode LoadInstrumentSourceImpl::GetCodeQXAPIVersion(int32_t id, uint32_t* version) {
    *version = 0;
    // When the code's own file is expected but absent, the save record is passed over and id 9
    // answers. Unlike CheckSavedVersion, this function does not judge whether the version can be
    // loaded.
    if (m_objFileExpected && !HasObjFile())
        return ReadVersResource(m_res.GetRefnum(), 9, version) ? kLoadOk : kLoadNoVersion;
    const auto place = GetSavedVersion(id, *FindResChain(m_res.GetRefnum()), version);
    return place == kInSaveRecord ? kLoadOk : place == kInOldRecord ? kLoadOlderVersion : kLoadNoVersion;
}
LoadCode LoadInstrumentSourceImpl::GetCodeQXEditorVersion(uint32_t apiVersion, uint32_t* version) {
    if (!m_objFileExpected || HasObjFile()) return EditorVersionOf(m_res.GetRefnum(), apiVersion, version);
    // A missing id 10 is no failure, unlike a missing id 9: the API version then serves for both.
    if (!ReadVersResource(m_res.GetRefnum(), 10, version)) *version = apiVersion;
    return kLoadOk;
}

MgErr LoadInstrumentSourceImpl::GetResource(uint32_t type, int32_t id, UHandle* data) {
    return RGet(m_res.GetRefnum(), type, id, data);
}
MgErr LoadInstrumentSourceImpl::GetNamedResource(uint32_t type, ConstPStr name, UHandle* data, uint32_t* file) {
    if (file) *file = m_res.GetRefnum();
    return RGetNamed(m_res.GetRefnum(), type, name, data);
}
bool LoadInstrumentSourceImpl::ResourceExists(uint32_t type, int32_t id) {
    int32_t has = 0;
    // An error while looking counts as absence.
    return !RHasResource(m_res.GetRefnum(), type, id, &has) && has;
}

bool LoadInstrumentSourceImpl::HasHeapResource(uint32_t heapType, int32_t id) {
    if (heapType != FourCC("FPHP")) {
        DbgMsg(kDWarn) << "Unknown heap res type " << DbgFmtHex("0x%08x", heapType);
        return false;
    }
    // The class name in the call bypasses overrides, so just the file in m_res is searched. One
    // form of the six is enough.
    for (const uint32_t type :
         {FourCC("FPHP"), FourCC("FPHb"), FourCC("FPHB"), FourCC("FPHX"), FourCC("FPHT"), FourCC("FPHc")})
        if (LoadInstrumentSourceImpl::ResourceExists(type, id)) return true;
    return false;
}

bool LoadInstrumentSourceImpl::HasHelpFlag(int32_t id) {
    UHandle data;
    return !RGet(m_res.GetRefnum(), FourCC("HLPX"), id, &data) && DSGetHandleSize(data) >= 4 &&
           GetSwappingEndianizer()->Get32(*data);
}

MgErr LoadInstrumentSourceImpl::GetPathResource(uint32_t type, int32_t id, Path* path) {
    return RGetPathResource(m_res.GetRefnum(), type, id, path);
}
MgErr LoadInstrumentSourceImpl::LoadImage(uint32_t type, int32_t id, int32_t* image, bool keepAll) {
    return ILoadImage(GetReader(), static_cast<int32_t>(type), id, image, keepAll);
}

RFReader& LoadInstrumentSourceImpl::GetReader() {
    // Made on first use, with the number that m_res has at that moment.
    if (!m_reader) m_reader = std::make_unique<RFReader>(m_res.GetRefnum());
    return *m_reader;
}

MgErr LoadInstrumentSourceImpl::GetSourceModDate(uint32_t* date) {
    return RGetModDate(nullptr, m_res.GetFileRefnum(), date, nullptr);
}

VirtualInstrument* LoadInstrumentSourceImpl::FindLoadedVIOf(uint32_t file, LinkIdentity* identity) {
    QualifiedName name;
    // The file gives the owners' names, and the VI's own name goes behind them: with two owners it
    // is inserted at index 2.
    if (ReadVIOwners(file, &name) || name.Insert(identity->GetName(), name.Size())) return nullptr;
    const LinkIdentity whole = identity->WithQualifiedName(name);
    // From here on the identity has the whole name, even if no such VI is in memory and the answer
    // is null.
    if (whole.IsNull()) return nullptr;
    *identity = whole;
    return FindVIByIdentity(whole);
}
VirtualInstrument* LoadInstrumentSourceImpl::FindLoadedVI(LinkIdentity* identity) {
    return FindLoadedVIOf(m_res.GetRefnum(), identity);
}

// ---- Finding the source for a load

MgErr OpenCopyAsResFile(const uint8_t* bytes, size_t size, uint32_t* file) {
    AutoDSHandle<> copy;
    if (const MgErr err = DSSetHandleFromBytes(copy.Var(), bytes, size)) return err;
    const MgErr err = ROpenFileNoCache(copy.Get(), 1, file, nullptr, nullptr);
    // The open file now rests on the copied handle, so the guard must let go of it. After a
    // failure the guard still frees it.
    if (!err) copy.Release();
    return err;
}
// Opens the file of an instance, which is a resource in its owner's file.
static MgErr OpenInstanceIn(uint32_t ownerFile, const std::string& name, uint32_t* file) {
    InstanceVITable instances;
    if (const MgErr err = instances.Build(ownerFile)) return err;
    const int32_t id = instances.Lookup(name);
    UHandle image = nullptr;  // belongs to the owner's file
    if (id < 0 || RGet(ownerFile, FourCC("VINS"), id, &image)) return kErrNotFound;
    // The bytes are copied because the handle belongs to the owner's file, and the instance's file
    // must not depend on it.
    return OpenCopyAsResFile(*image, static_cast<size_t>(DSGetHandleSize(image)), file);
}

// Opens the file of a VI. The identity gets the path and the name that have been found.
static MgErr OpenFileOfVI(LinkIdentity* identity, uint32_t fileType, LoadState& load, uint32_t* file) {
    if (!IsInstanceVIIdentity(*identity)) {
        ResFileLocator locator(*identity, load, fileType);
        const MgErr err = locator.Locate();
        // Recorded before the error is tested, so the load also learns how a failed search ended.
        load.locatedHow = locator.GetHow();
        if (err) return err;
        *identity = locator.GetFound();
        *file = locator.TakeResFile();
        return kErrNone;
    }
    if (IsStackShort()) return kErrNoMemory;  // instances may lie in the files of other instances
    LinkIdentity owner = GetOwnerIdentity(*identity);
    uint32_t opened = 0;
    VIResourceFile ownerFile;
    // Calls itself until it reaches an owner that is no instance. For an instance inside an
    // instance of X.vi, X.vi is opened first, then the outer instance, then the inner one.
    if (const MgErr err = OpenFileOfVI(&owner, kVILink, load, &opened)) return err;
    if (const MgErr err = ownerFile.Attach(opened)) return err;
    // The name is looked up before the identity is rebuilt on the owner that was really found,
    // whose path may differ from the one asked for.
    if (const MgErr err = OpenInstanceIn(ownerFile.GetRefnum(), identity->GetName(), file)) return err;
    *identity = GetInstanceVIIdentity(owner, identity->GetName());
    return identity->IsNull() ? MgErr{kErrNoMemory} : MgErr{kErrNone};
}

MgErr LocateVISource(LinkIdentity* identity, uint32_t fileType, LoadState& load, LoadInstrumentSource** source) {
    // Works on a copy, so that the caller's identity is unchanged when opening the file or making
    // the source fails.
    LinkIdentity found = *identity;
    uint32_t file = 0;
    MgErr err = OpenFileOfVI(&found, fileType, load, &file);
    if (!err) err = LoadInstrumentSource::Create(source, found, file, true, IsInstanceVIIdentity(found));
    if (err) return err;
    *identity = found;
    if (GetSetting("VILoad.LocationLogging")) {
        const char* from = "ALL___DISK ";
        int32_t records = 0;
        // A file for the code counts as ALL__CACHE if it holds at least one QXSR resource; with
        // none, or when counting fails, it is MIXED_DUAL.
        if ((*source)->HasObjFile())
            from = !RCount((*source)->GetObjResFile(), FourCC("QXSR"), &records) && records ? "ALL__CACHE "
                                                                                            : "MIXED_DUAL ";
        DbgMsg(kDPrintf) << "VI loaded content from " << from << found;
    }
    return kErrNone;
}

// The source is needed just for the moment: its owner ends it on return, and what remains is the
// result and the corrected identity.
static MgErr LookAtFile(LinkIdentity* identity) {
    LoadState load(*identity, kLoadQuietly | kLoadSearchesNot | kLoadFailsSilently | kLoadWithoutProgress);
    OwnLoadSource source;
    return LocateVISource(identity, kAnyVIFile, load, &source.its);
}
bool HoldsVI(LinkIdentity identity) {
    // Any error answers false, not just a missing file. The identity is a copy, so the caller's
    // keeps its name.
    return !LookAtFile(&identity);
}
LinkIdentity IdentityOfVIFile(Path path, uint64_t context) {
    LinkIdentity identity = LinkIdentity::InitFromPath(path, context);
    const VirtualInstrument* const namesake = FindMasterVIByIdentity(identity);
    // The file is opened only when a VI of that name hides it. The result can be ignored, since a
    // failed look leaves the identity made from the path.
    if (namesake && HidesOtherFile(namesake->Identity(), PathRef(path))) LookAtFile(&identity);
    return identity;
}

void ReleaseLoadSource(LoadInstrumentSource** source) {
    // The variable is cleared before the source deletes itself, so a second call finds null and
    // does nothing.
    if (LoadInstrumentSource* const one = std::exchange(*source, nullptr)) one->Release(nullptr);
}
