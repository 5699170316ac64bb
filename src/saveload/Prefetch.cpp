/*
 * Reads compiled code and library texts ahead into a PrefetchedObjects set that belongs to the
 * outermost load, so that nested loads share it. The Prefetch functions use a Prefetcher, which
 * holds a cache transaction for its lifetime and follows links through the list m_waiting: VIs and
 * libraries add the files they refer to, and the set stops a file from being read twice. When the
 * Prefetcher ends, new entries are checked against the dates of their files. After that
 * TakePrefetchedVI hands out the code of a VI once.
 */
#include "saveload/Prefetch.h"

#include <map>
#include <string>
#include <utility>
#include <vector>

#include "abilities/InterfaceLinkObj.h"
#include "linker/FileKind.h"
#include "linker/FileLocator.h"
#include "linker/InstanceVIs.h"
#include "linker/LibraryTargets.h"
#include "linker/LinkInfo.h"
#include "linker/LinkRef.h"
#include "mgcore/DebugStream.h"
#include "mgcore/PathExtensions.h"
#include "mgcore/QXExcept.h"
#include "mgcore/ResFile.h"
#include "mgcore/ResourceManager.h"
#include "mgcore/StackLeft.h"
#include "qxrt/Errors.h"
#include "qxrt/Resources.h"
#include "saveload/Above.h"
#include "saveload/LoadInstrument.h"
#include "saveload/LoadInstrumentSourceImpl.h"
#include "saveload/VIObjCache.h"
#include "tdcore/QXData.h"
#include "vi/VISet.h"

// All files that a load has looked for, also libraries, for which there is no code.
class PrefetchedObjects {
public:
    struct One {
        const LinkIdentity file;
        CompiledObject code;  // for a library: the date of its text, without bytes
        // Set when the code has been handed out, or when reading it failed in a way that the VI's
        // own load should try again.
        bool isTaken = false;
    };
    PrefetchedObjects() = default;
    PrefetchedObjects(const PrefetchedObjects&) = delete;
    PrefetchedObjects& operator=(const PrefetchedObjects&) = delete;
    // Frees the code that no VI has taken. TakePrefetchedVI leaves an empty CompiledObject in the
    // entry, so bytes that were handed over are not freed here.
    ~PrefetchedObjects() {
        for (const auto& [key, one] : m_all) DSDisposeHandle(one.code.bytes);
    }
    static PrefetchedObjects& Of(LoadState& load) {
        // TakePrefetchedVI looks only in the outermost load, so the entries have to go there and
        // not into the nested load that asks.
        LoadState* const outermost = LoadState::Outermost();
        std::shared_ptr<PrefetchedObjects>& its = (outermost ? *outermost : load).prefetched;
        if (!its) its = std::make_shared<PrefetchedObjects>();
        return *its;
    }

    One* Find(const LinkIdentity& file) {  // null for a file that hasn't been looked for
        const auto known = m_all.find(KeyOf(file));
        return known == m_all.end() ? nullptr : &known->second;
    }
    One* Add(const LinkIdentity& file) {  // null when the file has been looked for already
        // The entries of a std::map stay where they are when others are added, so the pointers
        // returned and those in m_unchecked remain valid.
        const auto [one, isNew] = m_all.try_emplace(KeyOf(file), One{file, {}});
        if (isNew) m_unchecked.push_back(&one->second);
        return isNew ? &one->second : nullptr;
    }
    // Drops code that is older than its VI, and reads changed libraries again.
    void RecheckPrefetchedStamps(LoadState& load) {
        // The exchange empties the list, so an entry is checked only once, after the pass that
        // added it.
        for (One* const one : std::exchange(m_unchecked, {})) {
            uint32_t date;
            if (!one->code.fileSize) continue;  // no code was found
            // Outdated code loses its bytes but keeps its entry, so the file is not read ahead
            // again. A library has no bytes since its text was parsed; if it is still current, its
            // cached DOM is confirmed.
            if (!GetAndCheckSrcModDate(one->file, one->code, &date))
                DSDisposeHandleVar(&one->code.bytes);
            else if (!one->code.bytes)
                load.ConfirmCachedDom(RealPath(one->file));
        }
    }

private:
    // The path and the context: the code may depend on the context's symbols.
    using Key = std::pair<std::string, uint64_t>;
    static Key KeyOf(const LinkIdentity& file) {
        return {RealPath(file).ToString(PathRefFormatCommandLine()), file.GetContext()};
    }
    std::map<Key, One> m_all;
    std::vector<One*> m_unchecked;
};

namespace {

// A plain library brings only the libraries it names, not its member VIs; the other kinds of
// library bring both.
bool ShouldPrefetchDependencyType(uint32_t libraryKind, uint32_t kind) {
    const bool bringsMembers = libraryKind != kLibraryFile;
    return IsLibraryFileKind(kind) || (bringsMembers && IsVIFileKind(kind));
}

// One pass of reading ahead. Keep it in a narrow scope: the transaction stays open and the dates
// stay unchecked until it is destroyed.
class Prefetcher {
public:
    explicit Prefetcher(LoadState& load) : m_load(load), m_objects(PrefetchedObjects::Of(load)) {
        BeginCacheTransaction();
    }
    ~Prefetcher() {
        EndCacheTransaction();
        // The dates are checked outside the transaction. TryMgErr is needed because an exception
        // that leaves a destructor ends the program.
        TryMgErr([this] { m_objects.RecheckPrefetchedStamps(m_load); });
    }
    Prefetcher(const Prefetcher&) = delete;
    Prefetcher& operator=(const Prefetcher&) = delete;

    // Reads a file's code ahead, and that of the files that it uses. The answer is only about the file itself.
    MgErr Prefetch(const LinkIdentity& file) {
        const MgErr err = PrefetchDependency(file);
        PrefetchWaiting();
        return err;
    }
    // Starts from a source that is already open, so this makes no entry for the VI itself, only
    // for what it uses.
    void PrefetchUsedBy(const LinkIdentity& vi, LoadInstrumentSource& source) {
        PrefetchDependencies(vi, source);
        PrefetchWaiting();
    }

private:
    void PrefetchWaiting() {
        // A list instead of recursion keeps long call chains off the stack. Cycles end because Add
        // refuses known files: if A and B call each other, A is queued a second time, but then
        // adds nothing. After a cancellation the rest of the list is left unread.
        while (!m_waiting.empty() && !m_load.isCancelled) {
            // A copy, since pop_back destroys the element and PrefetchDependency may add to the
            // vector.
            const LinkIdentity file = m_waiting.back();
            m_waiting.pop_back();
            PrefetchDependency(file);
        }
    }
    MgErr PrefetchDependency(const LinkIdentity& file) {
        if (!FIsAPath(file.GetPath())) return kErrNone;
        const uint32_t type = PathStringTypeFromExtension(PathRef(file.GetPath()).ElementName());
        const uint32_t kind = type ? FileKindFromType(type) : uint32_t{kVIFile};  // files of VIs may have any extension
        const MgErr err = IsLibraryFileKind(kind) ? PrefetchLibraryDependencies(file, kind)
                          : IsVIFileKind(kind)    ? PrefetchVI(file)
                                                  : kErrNone;
        if (err && err != kErrNoObjectCode) DbgMsg(kDPrintf) << "The code of " << file << " is not read ahead: " << err;
        // A VI without separate code is a normal case, so callers see it as success and nothing is
        // logged.
        return err == kErrNoObjectCode ? MgErr{kErrNone} : err;
    }

    MgErr PrefetchVI(const LinkIdentity& vi) {
        // Nothing is read for a VI that is in memory already or that has been looked for before.
        PrefetchedObjects::One* const one = FindMasterVIByIdentity(vi) ? nullptr : m_objects.Add(vi);
        if (!one) return kErrNone;
        UHandle& bytes = one->code.bytes;
        if (const MgErr err = OpenVIObjAsHandle(vi, nullptr, &one->code)) {
            // With kErrNoObjectCode the entry stays available, so TakePrefetchedVI answers true
            // and the VI's load learns that there is no code without searching again.
            one->isTaken = err != kErrNoObjectCode;  // the database may only be busy: the VI's load asks again
            return err;
        }
        uint32_t file = 0;
        if (const MgErr err = ROpenFileNoCache(bytes, 1, &file, nullptr, nullptr)) {
            DSDisposeHandleVar(&bytes);
            return err;
        }
        bytes = nullptr;  // the bytes belong to the file until it gives them back
        // Since bytes refers to the entry, the image taken back stays there for TakePrefetchedVI,
        // while the open file serves to read the links.
        if (const MgErr err = FindResFile(file)->TakeMemImage(&bytes)) {
            RCloseFile(file);
            return err;
        }
        OwnLoadSource source;
        const MgErr err = DualFileSourceImpl::Create(&source.its, vi, 0, file);
        if (!err) PrefetchDependencies(vi, *source.its);
        return err;
    }

    void PrefetchDependencies(const LinkIdentity& vi, LoadInstrumentSource& source) {
        constexpr uint32_t kLeavesTypesOut = 1;
        bool isLoadable = false;
        uint32_t version = 0;
        if (source.CheckSavedVersion(0, &isLoadable, &version)) return;
        // Comes before the VI's own links, because a VI without that resource leaves the method at
        // the next step.
        PrefetchDependenciesOfInstances(vi, source);
        UHandle links = nullptr;
        if (source.GetResource(FourCC("LIvi"), 0, &links)) return;
        PersistTDData types(nullptr, vi.GetContext(), version, kLeavesTypesOut);
        MemInputBuf in(*links, static_cast<size_t>(DSGetHandleSize(links)));
        QXDataReader reader(&types, &in, GetSwappingEndianizer(), QXDataReader::kFromFile);
        std::vector<LinkTarget> targets;
        ReadVILinkInfo(reader, vi, &targets);  // the targets before an error count, too
        // Targets are only queued here; PrefetchWaiting opens them later, when this VI's source is
        // no longer needed.
        for (const LinkTarget& target : targets)
            if (IsVIFileKind(target.targetKind) || IsLibraryFileKind(target.targetKind))
                m_waiting.push_back(target.identity);
    }
    // Instances have their code in the VI's own file, but use other VIs.
    void PrefetchDependenciesOfInstances(const LinkIdentity& vi, LoadInstrumentSource& source) {
        constexpr uint32_t kInstance = FourCC("VINS");
        InstanceVITable instances;
        // Instances can contain instances, and this method and PrefetchDependencies call each
        // other for them, hence the check of the stack. Instances left out here are not lost:
        // their callees are read when they are needed.
        if (IsStackShort() || instances.Build(source.HasObjFile() ? source.GetObjResFile() : source.GetResFile()))
            return;
        for (const std::string& name : instances.Names()) {
            const LinkIdentity instance = GetInstanceVIIdentity(vi, name);
            UHandle bytes = nullptr;
            uint32_t file = 0;
            OwnLoadSource opened;
            // The instance is a whole file within a resource of the VI. Each call answers 0 for
            // success, so the first failure skips this instance and the loop goes on with the
            // next.
            if (!source.GetResource(kInstance, instances.Lookup(name), &bytes) &&
                !OpenCopyAsResFile(*bytes, static_cast<size_t>(DSGetHandleSize(bytes)), &file) &&
                !LoadInstrumentSource::Create(&opened.its, instance, file, true, true))
                PrefetchDependencies(instance, *opened.its);
        }
    }

    MgErr PrefetchLibraryDependencies(const LinkIdentity& library, uint32_t kind) {
        const PathRef path = RealPath(library);
        const LinkIdentity file = LinkIdentity::InitFromPath(AutoPath(path), library.GetContext());
        // A library that is parsed or loaded already needs no entry.
        if (m_load.FindCachedDom(path) || FindMatchingLinkObj(file, kLibraryLink, false)) return kErrNone;
        PrefetchedObjects::One* const one = m_objects.Add(file);
        if (!one) return kErrNone;
        if (const MgErr err = OpenXMLFileAsHandle(file, nullptr, &one->code)) return err;
        // Moves the text out of the entry, which keeps only its date and size for the later check.
        // The text is freed at the end of this method, and options.firstFile points into it, so it
        // has to outlive ReadLinkInfo.
        const AutoDSHandle<> text(std::exchange(one->code.bytes, nullptr));
        ReadLinkInfoOptions options;
        options.skipsFriends = true;
        options.firstFile = {reinterpret_cast<const char*>(*text), static_cast<size_t>(DSGetHandleSize(text.Get()))};
        std::vector<LibraryTarget> targets;
        const MgErr err = ReadLinkInfo({file}, options, m_load, &targets);
        // Targets found before an error are queued as well.
        for (const LibraryTarget& target : targets)
            if (ShouldPrefetchDependencyType(kind, target.kind)) m_waiting.push_back(target.identity);
        return err;
    }

    LoadState& m_load;
    PrefetchedObjects& m_objects;
    std::vector<LinkIdentity> m_waiting;
};

bool IsOn() {
    return KeepsCodeApart() && RTEHasObjCacheAccess();
}

}  // namespace

void PrefetchAllVIImagesForLoad(const LinkIdentity& vi, LoadInstrumentSource* source, LoadState& load) {
    if (!IsOn()) return;
    TryMgErr([&] {
        // Tested before a Prefetcher exists, so the loads of callees don't each open a cache
        // transaction.
        if (PrefetchedObjects::Of(load).Find(vi)) return;  // the VI and its callees have been read already
        Prefetcher prefetcher(load);
        if (source)
            prefetcher.PrefetchUsedBy(vi, *source);
        else
            prefetcher.Prefetch(vi);
    });
}
void PrefetchLibraryImagesForLoad(const LinkIdentity& library, LoadState& load) {
    // The temporary Prefetcher ends with this statement, so the dates are checked before the
    // function returns.
    if (IsOn()) TryMgErr([&] { Prefetcher(load).Prefetch(library); });
}

void PrefetchAllProjectLinkRefRefees(const LinkObj& project, LoadState& load) {
    if (!IsOn()) return;
    const MgErr err = TryMgErr([&]() -> MgErr {
        Prefetcher prefetcher(load);
        // One Prefetcher serves all references, with one transaction and one check of dates. The
        // first reference whose own file fails ends the loop; errors in files further down don't.
        for (const LinkRef* const ref : project.GetHeldLinkRefs())
            if (const MgErr failed = prefetcher.Prefetch(ref->GetIdentity())) return failed;
        return kErrNone;
    });
    if (err) DbgMsg(kDWarn) << "Not all that the project refers to is read ahead: " << err;
}
void PrefetchGIRefsForLoad(const LinkObj& library, LoadState& load) {
    if (!IsOn()) return;
    TryMgErr([&] {
        Prefetcher prefetcher(load);
        // Unlike for a project, an error in one reference doesn't keep the others from being read.
        for (const LinkRef* const ref : library.GetHeldLinkRefs())
            if (ref->IsKindOf(kInterfaceToVI)) prefetcher.Prefetch(ref->GetIdentity());
    });
}

bool TakePrefetchedVI(const LinkIdentity& vi, CompiledObject* out) {
    const LoadState* const load = LoadState::Outermost();
    PrefetchedObjects::One* const one = load && load->prefetched ? load->prefetched->Find(vi) : nullptr;
    // The entry remains after the code is taken, so a later pass doesn't read the file again and a
    // second request gets false.
    if (!one || one->isTaken) return false;
    one->isTaken = true;
    *out = std::exchange(one->code, {});
    return true;
}
