/*
 * Serves a VI's resources from two files: the compiled file, which is asked first, and the VI's
 * own file, which is opened only when something has to come from it. Create adopts files that are
 * already open or looks up the compiled one. Most reads then try the compiled file and go on to
 * the base class after OpenSource. Types that compilers make stop at the compiled file when there
 * is one, so that code never mixes with leftovers in the VI's file. If the compiled file turns out
 * not to fit, CheckSavedVersion may close it, and the VI's file alone counts from then on.
 */
#include <algorithm>
#include <new>

#include "QXManager/Images.h"
#include "archives/OpenArchives.h"
#include "mgcore/DebugStream.h"
#include "mgcore/ResFile.h"
#include "saveload/Above.h"
#include "saveload/LoadInstrumentSourceImpl.h"
#include "tdcore/QXData.h"
#include "vi/SaveRecord.h"

namespace {

// A compiled file that has a save record holds the whole VI, not just its code.
constexpr uint32_t kWholeVI = kSaveRecord;

// True for resources that compilers make. Those in the VI's file would belong to an earlier state of the VI.
bool IsOnlyInObjFile(uint32_t type) {
    static constexpr uint32_t kTypes[] = {FourCC("VITS"), FourCC("DLDR"), FourCC("DLLP"),
                                          FourCC("CPMp"), FourCC("FPTD"), FourCC("SBSP"),
                                          FourCC("VCDD"), FourCC("TM8D"), FourCC("DFDD")};
    return std::find(std::begin(kTypes), std::end(kTypes), type) != std::end(kTypes);
}
// VINS belongs to the compiled file only under id 0; with another id it may still come from the
// VI's file.
bool IsOnlyInObjFile(uint32_t type, int32_t id) {
    return IsOnlyInObjFile(type) || (type == FourCC("VINS") && !id);
}

bool Has(uint32_t file, uint32_t type, int32_t id) {
    int32_t has = 0;
    // An error in the lookup counts as not having the resource.
    return !RHasResource(file, type, id, &has) && has;
}

}  // namespace

MgErr DualFileSourceImpl::Create(LoadInstrumentSource** out, const LinkIdentity& identity, uint32_t sourceFile,
                                 uint32_t objFile, bool unfolds, uint32_t sourceDate) {
    *out = nullptr;
    std::unique_ptr<DualFileSourceImpl> source(new (std::nothrow) DualFileSourceImpl(identity));
    if (!source) {
        // The caller has handed over both files, and there is no source yet that could close them.
        for (const uint32_t file : {sourceFile, objFile})
            if (file) CloseArchive(file, 0);
        return kErrNoMemory;
    }
    if (!unfolds) source->DisableExpansion();
    source->m_sourceDate = sourceDate;
    MgErr err = kErrNone;
    // The lookup also replaces the date of the VI's file. Finding no compiled file is no error:
    // objFile stays 0 and the VI's file has to serve.
    if (!objFile) err = OpenCompiledFile(identity, &objFile, &source->m_sourceDate);
    if (!err) err = source->Adopt(sourceFile, objFile);
    // At least one file has to be open at the end, so a path that can't be opened fails here and
    // not at the first read.
    if (!err && !source->IsFileOpen()) err = source->OpenSource();
    if (!err) *out = source.release();
    return err;
}

MgErr DualFileSourceImpl::Adopt(uint32_t sourceFile, uint32_t objFile) {
    m_objFileExpected = objFile;
    // Such a file takes the place of the VI's own file in m_res, so a source file that was passed
    // as well is closed.
    if (objFile && Has(objFile, kWholeVI, 0)) {
        if (sourceFile) {
            DbgMsg(kDWarn) << "Object file was saved as a unifile, but source file was also passed to "
                              "LoadInstrumentSource::Create!";
            CloseArchive(sourceFile, 0);
        }
        return m_res.Attach(objFile);
    }
    const MgErr err = objFile ? m_objRes.Attach(objFile) : kErrNone;
    // Both files are attached before an error is looked at, so a failure of the first doesn't
    // leave the second without an owner. The first error is the one returned.
    const MgErr ofSource = sourceFile ? m_res.Attach(sourceFile) : kErrNone;
    return err ? err : ofSource;
}

MgErr DualFileSourceImpl::OpenSource() {
    // May be called before each use: once the file is open, this does nothing and reports no
    // error.
    return m_res.IsOpen() ? MgErr{kErrNone} : m_res.Open(m_identity.GetPath());
}

MgErr DualFileSourceImpl::Release(VirtualInstrument* loaded) {
    // Both parts are released even if closing the compiled file fails; its error goes first.
    const MgErr err = m_objRes.Close(), ofSource = LoadInstrumentSourceImpl::Release(loaded);
    return err ? err : ofSource;
}

void DualFileSourceImpl::Detach() {
    m_objRes.Detach();
    m_res.Detach();
}

LoadCode DualFileSourceImpl::CheckSavedVersion(int32_t id, bool* loadable, uint32_t* savedVersion) {
    *loadable = false;
    *savedVersion = 0;
    if (HasObjFile()) {
        uint32_t ofCode;
        const auto place = GetSavedVersion(id, *FindResChain(GetObjResFile()), savedVersion);
        // A save record in the old place means an older version. Otherwise both the record and
        // version resource 7 must be readable before the version of the code is judged.
        const LoadCode code = place == kInOldRecord                                     ? kLoadOlderVersion
                              : place || !ReadVersResource(GetObjResFile(), 7, &ofCode) ? kLoadNoVersion
                                                                                        : SavedVersionLoadCode(ofCode);
        *loadable = !code;
        // A mismatch is final without access to the cache of compiled files; with it, the check
        // goes on with the VI's file.
        if (!code || !RTEHasObjCacheAccess()) return code;
        m_objRes.Close();  // the code is from another version: only the VI's file counts
    } else if (!RTEHasObjCacheAccess()) {
        // Without a file of code, the VI's file has to hold the code, too; otherwise there is none to run.
        const uint32_t file = m_res.GetRefnum();
        if (!file || (!Has(file, FourCC("VCDD"), id) && !Has(file, FourCC("VICD"), id))) return kLoadNoCode;
    }
    return OpenSource() ? kLoadNoCode : LoadInstrumentSourceImpl::CheckSavedVersion(id, loadable, savedVersion);
}

LoadCode DualFileSourceImpl::GetQXEditorVersionGivenQXAPIVersion(uint32_t apiVersion, uint32_t* version) {
    if (HasObjFile()) return EditorVersionOf(GetObjResFile(), apiVersion, version);
    return OpenSource() ? kLoadNoVersion : EditorVersionOf(m_res.GetRefnum(), apiVersion, version);
}
LoadCode DualFileSourceImpl::GetObjVersion7(uint32_t fallback, uint32_t* version) {
    *version = fallback;
    // Without a compiled file the fallback stands and counts as success. Only a compiled file that
    // lacks the resource gives kLoadNoVersion.
    return !HasObjFile() || ReadVersResource(GetObjResFile(), 7, version) ? kLoadOk : kLoadNoVersion;
}
LoadCode DualFileSourceImpl::GetObjVersion8(uint32_t fallback, uint32_t* version) {
    *version = fallback;
    return !HasObjFile() || ReadVersResource(GetObjResFile(), 8, version) ? kLoadOk : kLoadNoVersion;
}
LoadCode DualFileSourceImpl::GetCodeQXAPIVersion(int32_t id, uint32_t* version) {
    // An unreadable version in the compiled file isn't an error yet, since the VI's file is asked
    // next.
    if (HasObjFile() && ReadVersResource(GetObjResFile(), 9, version)) return kLoadOk;
    return OpenSource() ? kLoadNoVersion : LoadInstrumentSourceImpl::GetCodeQXAPIVersion(id, version);
}
LoadCode DualFileSourceImpl::GetCodeQXEditorVersion(uint32_t apiVersion, uint32_t* version) {
    if (HasObjFile() && ReadVersResource(GetObjResFile(), 10, version)) return kLoadOk;
    return OpenSource() ? kLoadNoVersion : LoadInstrumentSourceImpl::GetCodeQXEditorVersion(apiVersion, version);
}

MgErr DualFileSourceImpl::GetResource(uint32_t type, int32_t id, UHandle* data) {
    if (HasObjFile()) {
        const MgErr err = RGet(GetObjResFile(), type, id, data);
        // A missing TM8D, for instance, ends here with the compiled file's error, while a missing
        // CONP is looked up in the VI's file.
        if (!err || IsOnlyInObjFile(type, id)) return err;
    }
    const MgErr err = OpenSource();
    return err ? err : LoadInstrumentSourceImpl::GetResource(type, id, data);
}
MgErr DualFileSourceImpl::GetPathResource(uint32_t type, int32_t id, Path* path) {
    if (HasObjFile()) {
        const MgErr err = RGetPathResource(GetObjResFile(), type, id, path);
        if (!err || IsOnlyInObjFile(type, id)) return err;
    }
    const MgErr err = OpenSource();
    return err ? err : LoadInstrumentSourceImpl::GetPathResource(type, id, path);
}
MgErr DualFileSourceImpl::GetNamedResource(uint32_t type, ConstPStr name, UHandle* data, uint32_t* file) {
    if (HasObjFile()) {
        const MgErr err = RGetNamed(GetObjResFile(), type, name, data);
        // The caller learns which of the two files the data came from; on failure *file isn't
        // touched here.
        if (!err && file) *file = GetObjResFile();
        // A name comes without an id, so the special case of VINS can't apply.
        if (!err || IsOnlyInObjFile(type)) return err;
    }
    const MgErr err = OpenSource();
    return err ? err : LoadInstrumentSourceImpl::GetNamedResource(type, name, data, file);
}
bool DualFileSourceImpl::ResourceExists(uint32_t type, int32_t id) {
    if (HasObjFile() && Has(GetObjResFile(), type, id)) return true;
    return !OpenSource() && LoadInstrumentSourceImpl::ResourceExists(type, id);
}
bool DualFileSourceImpl::HasHeapResource(uint32_t heapType, int32_t id) {
    // Heaps are looked for in the VI's file alone, even when there is a compiled file.
    return !OpenSource() && LoadInstrumentSourceImpl::HasHeapResource(heapType, id);
}
bool DualFileSourceImpl::HasHelpFlag(int32_t id) {
    UHandle data;
    // The size is checked before the four bytes are read. A flag of zero doesn't settle the
    // matter; the VI's file can still set it.
    if (HasObjFile() && !RGet(GetObjResFile(), FourCC("HLPX"), id, &data) && DSGetHandleSize(data) >= 4 &&
        GetSwappingEndianizer()->Get32(*data))
        return true;
    return !OpenSource() && LoadInstrumentSourceImpl::HasHelpFlag(id);
}
MgErr DualFileSourceImpl::LoadImage(uint32_t type, int32_t id, int32_t* image, bool keepAll) {
    if (HasObjFile()) {
        RFReader file(GetObjResFile());
        // Any failure to load the image leads on to the VI's file.
        if (!ILoadImage(file, static_cast<int32_t>(type), id, image, keepAll)) return kErrNone;
    }
    const MgErr err = OpenSource();
    return err ? err : LoadInstrumentSourceImpl::LoadImage(type, id, image, keepAll);
}

uint32_t DualFileSourceImpl::GetResFile() {
    // An error in opening can't be returned from here; it shows only in the refnum.
    OpenSource();
    return m_res.GetRefnum();
}
VIResourceFile& DualFileSourceImpl::GetVIResource() {
    OpenSource();
    return m_res;
}
RFReader& DualFileSourceImpl::GetReader() {
    OpenSource();
    return LoadInstrumentSourceImpl::GetReader();
}
uint32_t DualFileSourceImpl::GetResFileFor(uint32_t type, int32_t id) {
    // Has to choose as GetResource does: types made by compilers belong to the compiled file even
    // when it lacks them.
    return HasObjFile() && (IsOnlyInObjFile(type, id) || Has(GetObjResFile(), type, id)) ? GetObjResFile()
                                                                                         : GetResFile();
}

MgErr DualFileSourceImpl::GetSourceModDate(uint32_t* date) {
    *date = m_sourceDate;
    // A date of 0 means that none is known, so it is read from the file at the VI's path.
    return m_sourceDate ? MgErr{kErrNone} : RGetModDate(GetPath(), 0, date, nullptr);
}

VirtualInstrument* DualFileSourceImpl::FindLoadedVI(LinkIdentity* identity) {
    // The compiled file is enough to find the VI, so the VI's own file needn't be opened for this.
    if (HasObjFile()) return FindLoadedVIOf(GetObjResFile(), identity);
    return OpenSource() ? nullptr : FindLoadedVIOf(m_res.GetRefnum(), identity);
}
