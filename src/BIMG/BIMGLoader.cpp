// The parts of a load, and when each of them runs.
#include "BIMG/BIMGLoader.h"

#include "BIMG/BIMGLoaderManager.h"
#include "BIMG/BIMGLoaderPriv.h"
#include "execsys/CodeBlock.h"
#include "linker/CloseOperation.h"
#include "linker/FileLocator.h"
#include "linker/LinkObj.h"
#include "linker/LoadState.h"
#include "mgcore/DebugStream.h"
#include "mgcore/QXExcept.h"
#include "mgcore/Settings.h"
#include "qxrt/Errors.h"
#include "qxrt/Files.h"
#include "qxrt/Time.h"
#include "saveload/LoadScope.h"

// These are the affinity bits 1, 2 and 4, so Prepare allows parts with 1, 3 or 7. Those with 11 or
// 16 need a goal that brings bit 8 or 16.
constexpr uint32_t kBeforeUI = 7;  // parts that every load needs, whatever its goal

// Part n becomes bit n: parts 0 and 3 give 1 + 8 = 9. The shifted 1 has to be 64 bits wide, as
// part numbers go past 31; 63 is the highest that fits.
static constexpr uint64_t After(std::initializer_list<ImagePart> parts) {
    uint64_t mask = 0;
    for (const ImagePart part : parts) mask |= uint64_t{1} << part;
    return mask;
}

// One step of a load. The first kSections entries are sections of the image, handled by
// LoadSection objects; the others are tasks that run a method of the loader once the parts in
// waitsFor are complete.
struct BIMGLoader::PartInfo {
    const char* name;
    // The number of pieces, 1 or kQuartiles. Each piece has a bit in completed, so a part with one
    // piece is done at (1 << 1) - 1 = 1.
    uint8_t quartiles;
    uint8_t affinity;  // a goal needs the parts that share a bit with it
    // In the table this goes with affinity 16, a bit that kBeforeUI lacks, so Prepare alone allows
    // no such part.
    bool runsOnUIThread = false;
    uint64_t waitsFor = 0;
    // Null for sections: Go calls it for a LoadTask, and the constructor makes those only for the
    // other parts.
    MgErr (BIMGLoader::*run)(uint32_t quartile) = nullptr;
};

// In the order of ImagePart.
const BIMGLoader::PartInfo BIMGLoader::kParts[] = {
    {"refees", 1, 1},
    {"type maps", 1, 3},
    {"default data", 1, 3},
    {"resource table", 1, 3},
    {"connector panes", 1, 3},
    {"save records", 1, 3},
    {"links of VIs", 1, 3},
    {"links of data spaces", 1, 3},
    {"names of libraries", 1, 3},
    {"libraries", 1, 3},
    {"types", 1, 3},
    {"load list", 1, 1},
    {"strings", 1, 1},
    {"passwords", 1, 7},
    {"other resources", kQuartiles, 3},
    {"exports", 1, 1},
    {"non-essential resources", kQuartiles, 11},
    {"miscellaneous", 1, 1},
    {"paths of extra files", 1, 1},
    {"extra files", kQuartiles, 1},
    {"panels", kQuartiles, 3},
    {"code", kQuartiles, 3},

    {"read sections", 1, 1, false, 0, &BIMGLoader::ReadSections},
    {"size tables", 1, 1, false, 0, &BIMGLoader::SizeTables},
    {"unflatten paths", 1, 1, false, After({kReadStrings}), &BIMGLoader::UnflattenPaths},
    {"unflatten names", 1, 1, false, After({kReadStrings}), &BIMGLoader::UnflattenNames},
    {"unflatten identities", kQuartiles, 1, false, After({kUnflattenPaths, kUnflattenNames}),
     &BIMGLoader::UnflattenIdentities},
    {"read refees", 1, 1, false, After({kRefees, kSizeTables}), &BIMGLoader::ReadRefees},
    {"prepare refees", 1, 7, false, After({kReadMiscellaneous, kReadRefees}), &BIMGLoader::PrepareRefees},
    {"load refees", 1, 16, true, After({kPrepareRefees}), &BIMGLoader::LoadRefees},
    {"read libraries", 1, 3, false, After({kReadTypes, kLibraries, kReadLoadList}), &BIMGLoader::ReadLibraries},
    {"file type maps", 1, 3, false, After({kTypeMaps, kReadResourceTable, kSizeTables}),
     &BIMGLoader::FileResources<kTypeMaps, FourCC("TM8D")>},
    {"file default data", 1, 3, false, After({kDefaults, kReadResourceTable, kSizeTables}),
     &BIMGLoader::FileResources<kDefaults, FourCC("DFDD")>},
    {"read passwords", 1, 7, false, After({kPasswords, kSizeTables}), &BIMGLoader::ReadPasswords},
    {"file connector panes", 1, 3, false, After({kConnectorPanes, kReadResourceTable, kSizeTables}),
     &BIMGLoader::FileResources<kConnectorPanes, FourCC("CONP")>},
    {"file save records", 1, 3, false, After({kSaveRecords, kReadResourceTable, kSizeTables}),
     &BIMGLoader::FileResources<kSaveRecords, FourCC("QXSR")>},
    {"file links of VIs", 1, 3, false, After({kVILinks, kReadResourceTable, kSizeTables}),
     &BIMGLoader::FileResources<kVILinks, FourCC("CLIv")>},
    {"file links of data spaces", 1, 3, false, After({kDataSpaceLinks, kReadResourceTable, kSizeTables}),
     &BIMGLoader::FileResources<kDataSpaceLinks, FourCC("CLId")>},
    {"file names of libraries", 1, 3, false, After({kLibraryNames, kReadResourceTable, kSizeTables}),
     &BIMGLoader::FileResources<kLibraryNames, FourCC("LIBN")>},
    {"read resource table", 1, 3, false, After({kResourceTable, kSizeTables}), &BIMGLoader::ReadResourceTable},
    {"load libraries", 1, 16, true,
     After({kReadRefees,      kReadLoadList, kLibraries,          kReadTypes,         kReadPasswords,
            kReadLibraries,   kFileTypeMaps, kFileDefaults,       kReadResourceTable, kFileConnectorPanes,
            kFileSaveRecords, kFileVILinks,  kFileDataSpaceLinks, kFileLibraryNames,  kReadStrings,
            kFileCode,        kFilePanels,   kFileOther,          kReadExports,       kReadMiscellaneous,
            kLoadRefees}),
     &BIMGLoader::LoadLibraries},
    {"read types", 1, 3, false, After({kTypes, kSizeTables}), &BIMGLoader::ReadTypes},
    {"read load list", 1, 1, false, After({kLoadList, kUnflattenIdentities}), &BIMGLoader::ReadLoadList},
    {"read exports", 1, 1, false, After({kExports, kSizeTables}), &BIMGLoader::ReadExports},
    {"read strings", 1, 1, false, After({kReadRefees, kStrings}), &BIMGLoader::ReadStrings},
    {"file panels", kQuartiles, 3, false, After({kPanels, kReadResourceTable, kSizeTables}),
     &BIMGLoader::FileResources<kPanels, FourCC("FPHb")>},
    {"file code", kQuartiles, 3, false, After({kCode, kReadResourceTable, kSizeTables}),
     &BIMGLoader::FileResources<kCode, FourCC("VCDD")>},
    {"file other resources", kQuartiles, 3, false, After({kOther, kReadResourceTable, kSizeTables}),
     &BIMGLoader::FileMixedResources<kOther>},
    {"read miscellaneous", 1, 1, false, After({kMiscellaneous, kSizeTables}), &BIMGLoader::ReadMiscellaneous},
    {"load VIs", 1, 16, true, After({kLoadLibraries}), &BIMGLoader::LoadVIs},
    {"file non-essential resources", kQuartiles, 11, false, After({kNonEssential, kReadResourceTable, kSizeTables}),
     &BIMGLoader::FileMixedResources<kNonEssential>},
    {"read paths of extra files", 1, 1, false, After({kExtraPaths, kSizeTables}), &BIMGLoader::ReadExtraPaths},
    {"read extra files", kQuartiles, 1, false, After({kExtraData, kReadExtraPaths, kSizeTables}),
     &BIMGLoader::ReadExtraData},
};

// One piece of a part, as the engine sees it. The loader owns it and AddTask gets a reference, so
// the loader has to outlive its queued tasks.
class BIMGLoader::LoadTask final : public TaskToDo {
public:
    LoadTask(BIMGLoader& loader, uint32_t part, uint32_t quartile)
        : TaskToDo(&loader, kParts[part].runsOnUIThread), m_loader(loader), m_part(part), m_quartile(quartile) {}
    void Run() override { m_loader.Go(m_part, m_quartile); }
    int32_t GetPriority() const override {  // other parts wait for these
        constexpr int32_t kMore = 1000;
        const bool isUrgent = m_part == kReadSections || m_part == kReadRefees || m_part == kPrepareRefees;
        // The cap leaves room for the bonus: INT32_MAX becomes 2147482647, and an urgent part then
        // gets 2147483647 without overflow. A priority of 5 gives 5, or 1005 for an urgent part.
        return std::min(m_loader.GetLoadPriority(), INT32_MAX - kMore) + (isUrgent ? kMore : 0);
    }
    bool ShouldDiscard() const override { return m_loader.HasLoadFailed(); }

private:
    BIMGLoader& m_loader;
    const uint32_t m_part, m_quartile;
};

// Tells a pumping thread when to return. An error has to end the wait too, since ScheduleLocked
// starts nothing after one and the goal might never be reached.
class BIMGLoader::Waiting final : public IShouldStopPumpingUITasks {
public:
    Waiting(BIMGLoader& loader, uint32_t goal) : m_loader(loader), m_goal(goal) {}
    bool ShouldStopPumping() override {
        const std::lock_guard hold(m_loader.m_mutex);
        return m_loader.HasLoadFailed() || m_loader.IsReachedLocked(m_goal);
    }

private:
    BIMGLoader& m_loader;
    const uint32_t m_goal;
};

namespace {

// An image is complete: nobody sees a search for a file outside of it.
class NoProgressDialog {
public:
    NoProgressDialog() { SetSetting("ShowLoadProgressDialog", false); }
    ~NoProgressDialog() { SetSetting("ShowLoadProgressDialog", m_before); }
    NoProgressDialog(const NoProgressDialog&) = delete;
    NoProgressDialog& operator=(const NoProgressDialog&) = delete;

private:
    // Initialized before the constructor's body runs, so it holds the setting from before the
    // change.
    const int32_t m_before = GetSetting("ShowLoadProgressDialog");
};

}  // namespace

BIMGLoader::BIMGLoader(const LinkIdentity& identity)
    : m_identity(identity),
      m_engine(MultiThreadEngine::Acquire()),
      m_states(kPartCount),
      m_tasks(kPartCount * kQuartiles) {
    // This checks only the number of rows. Their order has to be kept by hand, because part
    // numbers index the table.
    static_assert(std::size(kParts) == kPartCount);
    DbgMsg(kDPrintf) << "Initializing BIMGLoader: " << identity;
    // A piece is found at part * kQuartiles + quartile. A part with one piece fills its first slot
    // and leaves the others null, hence the test in ScheduleLocked.
    m_sections.resize(kSections * kQuartiles);
    for (uint32_t part = 0; part < kPartCount; part++) {
        for (uint32_t i = 0; i < kParts[part].quartiles; i++) {
            if (part < kSections)
                m_sections[part * kQuartiles + i] =
                    std::make_unique<LoadSection>(*this, this, part, i, part != kRefees && part != kPanels);
            else
                m_tasks[part * kQuartiles + i] = std::make_unique<LoadTask>(*this, part, i);
        }
    }
}

BIMGLoader::~BIMGLoader() = default;

// The first error wins, so m_error names the cause and not what followed from it. The pumps are
// woken so that Waiting notices the failure.
void BIMGLoader::SetErrorOnce(MgErr err) {
    MgErr none = kErrNone;
    if (!err || !m_error.compare_exchange_strong(none, err)) return;
    m_engine->WakePumps();
}
void BIMGLoader::Cancel() {
    // Comes first, because the tasks' ShouldDiscard goes by the failure. An earlier error stays in
    // place.
    SetErrorOnce(kErrCancelled);
    m_engine->DiscardCancelledTasks();
}

// Only the first caller opens the file. Where it isn't there, a later one may still search for it, or ask the user.
// Meanwhile programs run on, and may ask for the same file on this thread.
MgErr BIMGLoader::Initialize(LoadState* load) {
    // LoadHeader takes m_mutex while this lock is held, so Initialize must not be called with
    // m_mutex held.
    const std::lock_guard hold(m_opening);
    if (m_error) return m_error;
    // The header is asked, not m_image, which MarkComplete resets when everything is loaded. A
    // length of 0 means that the search ended without an image.
    if (m_isInitialized) return m_header.length ? MgErr{kErrNone} : MgErr{kErrNotFound};
    // m_opening keeps other threads out, so this can only be a nested call from within the opening
    // below.
    if (m_isOpening) return kErrNotInThisState;
    m_isOpening = true;
    const MgErr err = TryMgErr([&]() -> MgErr {
        const MgErr failed = OpenImage(load);
        return failed || !m_image ? failed : LoadHeader();
    });
    m_isOpening = false;
    // Not final: m_isInitialized stays false, so the next call tries again.
    if (err == kErrNotFound && (!load || load->flags & kLoadQuietly)) return err;
    m_isInitialized = true;
    // A missing file doesn't fail the load, as LoadAndWait answers it with a fallback. Other
    // errors stay in m_error and end later calls at once.
    if (err != kErrNotFound) SetErrorOnce(err);
    return !err && !m_header.length ? MgErr{kErrNotFound} : err;
}

MgErr BIMGLoader::LoadHeader() {
    ImageHeader header;
    if (const MgErr err = ReadImageHeader(GetImage(), &header)) return err;
    const AutoPath path(RealPath(m_identity));
    FGetFileModDate(path, nullptr, &m_date, nullptr);
    // Goals allowed before this point were merely noted by Allow, so their parts are started here;
    // later ones are scheduled by Allow itself. Both sides hold m_mutex, so no goal slips through
    // between them.
    const std::lock_guard hold(m_mutex);
    m_header = header;
    ScheduleLocked();
    return kErrNone;
}

// --- Scheduling

bool BIMGLoader::IsReadyToDecompress(uint32_t part) const {
    return !(kParts[part].affinity & ~m_allowed);
}

// A part with one piece waits for all pieces of another. Where both are split, piece i needs only
// piece i: "file code" 2 is content with a completed of binary 100 for kCode, while
// kReadResourceTable, which has one piece, must be at 1.
bool BIMGLoader::CanStartLocked(uint32_t part, uint32_t quartile) const {
    for (uint32_t other = 0; other < kPartCount; other++) {
        if (!(kParts[part].waitsFor >> other & 1)) continue;
        const uint32_t count = kParts[other].quartiles, done = m_states[other].completed;
        const bool isOneEnough = kParts[part].quartiles > 1 && count > 1;
        if (isOneEnough ? !(done >> quartile & 1) : done != (uint32_t{1} << count) - 1) return false;
    }
    return true;
}

// The caller holds m_mutex. It runs after each change that may free a part: a header read, a goal
// allowed, a piece completed.
void BIMGLoader::ScheduleLocked() {
    if (HasLoadFailed()) return;
    for (const std::unique_ptr<LoadSection>& section : m_sections)
        if (section) section->QueueIfReady(*m_engine);
    for (uint32_t part = kSections; part < kPartCount; part++) {
        if (kParts[part].affinity & ~m_allowed) continue;
        for (uint32_t i = 0; i < kParts[part].quartiles; i++) {
            if (m_states[part].started >> i & 1 || !CanStartLocked(part, i)) continue;
            // Set before the task is queued, so that a later pass doesn't add the same task twice.
            m_states[part].started |= uint32_t{1} << i;
            m_engine->AddTask(*m_tasks[part * kQuartiles + i]);
        }
    }
}

void BIMGLoader::Allow(uint32_t affinities) {
    const std::lock_guard hold(m_mutex);
    // Bits are added, so a smaller goal takes nothing away from a larger one asked for before.
    m_allowed |= affinities;
    if (m_header.length) ScheduleLocked();
}

// A part counts if its affinity has no bit outside the goal: for goal 3, parts with 1 or 3 count
// and one with 7 doesn't. Sections needn't be checked, since the tasks that wait for them can't
// start earlier.
bool BIMGLoader::IsReachedLocked(uint32_t goal) const {
    for (uint32_t part = kSections; part < kPartCount; part++)
        if (!(kParts[part].affinity & ~goal) && m_states[part].completed != (uint32_t{1} << kParts[part].quartiles) - 1)
            return false;
    return true;
}

void BIMGLoader::MarkComplete(uint32_t part, uint32_t quartile) {
    {
        const std::lock_guard hold(m_mutex);
        m_states[part].completed |= uint32_t{1} << quartile;
        ScheduleLocked();
        constexpr uint32_t kEverything = 31;
        // 31 covers every affinity bit in the table, so by now each task is complete and none will
        // read the image again.
        if (IsReachedLocked(kEverything)) m_image.Reset();
    }
    // Done without the lock, because a woken pump calls ShouldStopPumping, which takes m_mutex.
    m_engine->WakePumps();
}
void BIMGLoader::SectionComplete(uint32_t part, uint32_t quartile) {
    MarkComplete(part, quartile);
}

// Parts that have failed are reported as complete, too: somebody may wait for them.
void BIMGLoader::Go(uint32_t part, uint32_t quartile) {
    // A task that was queued before another one failed skips its work here.
    if (!HasLoadFailed()) SetErrorOnce(TryMgErr([&] { return (this->*kParts[part].run)(quartile); }));
    MarkComplete(part, quartile);
}

// --- What callers ask for

void BIMGLoader::Prepare(int32_t priority) {
    m_priority = std::max(m_priority.load(), priority);
    // Comes before the attempt to lock: if another caller is just opening the file, its LoadHeader
    // then starts these parts as well.
    Allow(kBeforeUI);
    const std::unique_lock hold(m_opening, std::try_to_lock);
    if (hold) Initialize(nullptr);  // else another caller opens it, and may be asking the user where it is
}

bool BIMGLoader::IsImageAvailable(LoadState* load) {
    return !m_fallback && !Initialize(load);
}

// Returns when the goal is reached or the load has failed; meanwhile this thread pumps worker
// tasks. Allowing the goal first lets LoadHeader start its parts.
MgErr BIMGLoader::LoadTo(Goal goal) {
    Allow(goal);
    if (const MgErr err = Initialize(nullptr)) return err;
    Waiting wait(*this, goal);
    m_engine->PumpWorkerTasks(wait);
    return m_error;
}

// *fallback with kErrNone tells the caller that the image can't serve this load. m_fallback is
// looked at again at the end, as it may change during the load.
MgErr BIMGLoader::LoadAndWait(const LinkIdentity& item, LoadState& load, bool* fallback) {
    const MgErr err = m_fallback ? MgErr{kErrNotFound} : Initialize(&load);
    *fallback = err == kErrNotFound;
    if (*fallback) return kErrNone;
    // Only the first call to get here does the load. The flag isn't cleared below, so a nested or
    // later call returns the present error at once, without waiting. An error from Initialize
    // leaves the flag untouched.
    if (err || std::exchange(m_isLoadingAll, true)) return err ? err : m_error.load();
    DbgMsg(kDPrintf) << "BIMGLoader::LoadAndWait: " << item << "; BEGIN";
    const uint32_t start = MilliSecs();
    {
        const RegisterLoadInProgress scope(&load);
        const NoProgressDialog quiet;
        m_item = item;
        m_load = &load;
        // The header is there already, so tasks may start at once; m_item and m_load have to be
        // set by now.
        Allow(kBeforeUI | kAllInMemory);
        Waiting wait(*this, kAllInMemory);
        m_engine->PumpUITasks(wait);
        // load belongs to the caller, so the pointer must not stay behind.
        m_load = nullptr;
    }
    DbgMsg(kDPrintf) << "BIMGLoader::LoadAndWait: " << item << "; END: elapsed ms:" << MilliSecs() - start;
    *fallback = !m_error && m_fallback;
    if (m_error) {  // what was loaded before the error would keep other builds out
        // Its result is dropped, so that the caller gets the error that ended the load.
        TryMgErr([this] { CloseRefees(); });
        if (LinkObj* const own = LookupLinkObj(m_identity, kAnyLinkKind)) RequestDeferredClose(*own);
    }
    return m_error;
}
