/*
 * Holds the tracing states of contexts, and lets threads use them while another thread may switch
 * tracing off or destroy a state. States hang in a list of places that is searched without a lock;
 * a TracedContext counts its thread as a user and so keeps the state alive. A state joins the ring
 * of records with tables that explain them: a legend of programs, chains of calls and names of
 * objects. Enable creates or reuses a state, Disable clears its records but keeps it, and
 * DestroyState waits for the users before freeing it.
 */
#include "tracing/TracingState.h"

#include <memory>
#include <vector>

#include "archives/SpecialDirs.h"
#include "context/ContextConfig.h"
#include "context/QXContext.h"
#include "execsys/DataSpace.h"
#include "mgcore/DebugStream.h"
#include "mgcore/PathRef.h"
#include "mgcore/QXExcept.h"
#include "mgcore/Settings.h"
#include "mgcore/StringUtils.h"
#include "tracing/TracedSpaces.h"
#include "vi/VI.h"

std::atomic<uint32_t> gVITracingEnabled{0};

// The place of a context's state. Places are never freed, since a thread may look at one at any time. To use a state, a
// thread counts itself as a user first, and then checks that the place still belongs to the context.
struct Place {
    // 0 marks a free place. It is stored after the state is put in and cleared before the state
    // goes.
    std::atomic<uint64_t> context{0};
    std::atomic<uint32_t> users{0};
    std::unique_ptr<KWTracingState> state;
    // Set before the place enters the list and not changed afterwards, so the list can be walked
    // without a lock.
    Place* next = nullptr;
};
static std::atomic<Place*> gPlaces{nullptr};

// Context 0 isn't looked up, since it would match a free place.
TracedContext::TracedContext(uint64_t context) : m_place(context ? gPlaces.load() : nullptr), m_state(nullptr) {
    while (m_place && m_place->context != context) m_place = m_place->next;
    if (!m_place) return;
    // DestroyState works the other way round, clearing the context and then reading the count, so
    // at least one side notices the other. If the second look fails, m_state stays null but
    // m_place stays set, and the destructor takes the count back.
    m_place->users++;
    if (m_place->context == context) m_state = m_place->state.get();
}
TracedContext::TracedContext(const DSHeader* program) : TracedContext(DataSpaceContext(program)) {}
TracedContext::~TracedContext() {
    if (m_place) m_place->users--;
}

// A VI without a path counts as outside, and so does every VI if the folder can't be determined.
static bool IsInVILib(const LinkIdentity& vi) {
    const AutoPath folder{PathRef(PathRef::kAbsolute)};
    return vi.GetPath() && !FGetSpecialDir(kSpecialDirVILib, folder) && PathRef(vi.GetPath()).IsWithin(PathRef(folder));
}

KWTracingState::KWTracingState(uint64_t context) : ring(kSlots), m_context(context) {
    GetCurrentATime128(&m_start);
    PackedElapsedNow(&m_startElapsed);
}

void KWTracingState::Enable(const KWT::TraceOptions& options) {
    using namespace KWT;
    // Each row switches a range of event kinds, both ends included; kinds in no row keep their
    // setting. The row from kElementStops needs execution and lowLevel together.
    const struct {
        uint32_t first, last;
        bool isWanted;
    } kGroups[] = {
        {kUserString, kUserString, options.userStrings != 0},
        {kFirstQueueKind, kLastQueueKind, options.queues != 0},
        {kVIRunBegin, kVIExit, options.execution != 0},
        {kElementStops, 32, options.execution && options.lowLevel},
        {kEventOccurred, kEventHandled, options.eventStructures != 0},
        {kErrorIO, kErrorIO, options.errors != 0},
        {kLeak, kLeak, options.leaks != 0},
        {kAllocated, 40, options.memory != 0},
        {kUserEventCreated, kUserEventDestroyed, options.eventStructures != 0},
    };
    for (const auto& group : kGroups)
        for (uint32_t kind = group.first; kind <= group.last; kind++) m_wants[kind] = group.isWanted;
    m_showsTimeouts = options.showsTimeouts;
    m_memoryThreshold = options.memoryThreshold;
    {
        // Numbers the programs that exist already; later ones come through KWT::AddDSToLegend.
        const std::lock_guard lock(m_mutex);
        ForEachDataSpace(m_context, [this](DSHeader* program) { AddToLegendLocked(program); });
    }
    ring.Enable();
    DPrintTables("KWTracingState::Enable");
    // Set last, so that a thread that sees it finds the options, the legend and the ring ready.
    m_isEnabled = true;
}

void KWTracingState::Disable() {
    // Cleared first: AddToLegend and GetCallChainID check it under m_mutex, so they add nothing to
    // the tables once these are emptied below.
    m_isEnabled = false;
    ring.Disable();
    // Stands before the lock, since DPrintTables takes m_mutex itself.
    DPrintTables("KWTracingState::Disable");
    const std::lock_guard lock(m_mutex);
    m_legend.clear();
    m_chains.clear();
    m_nextLegend = 2;
    m_nextChain = 1;
    m_legendRead = m_chainsRead = 0;
    // Drops only the names of ended objects; the others are still needed if tracing is enabled
    // again.
    DropNamesLocked(m_nameEnds);
    ForEachDataSpace(m_context, [](DSHeader* program) {
        // Not 0, because AddToLegendLocked would then skip the program at the next Enable. The
        // chain number must go too, as GetCallChainID returns one that isn't 0 without checking
        // it.
        program->traceId = 1;
        program->callChainId = 0;
    });
}

// Gives a new number even to a program that has one; the old entry stays. With m_nextLegend at 5,
// the program becomes 5 and the next one 6. If making the entry throws, the program keeps its
// former number.
void KWTracingState::AddToLegendLocked(DSHeader* program) {
    if (!program->traceId) return;
    const LinkIdentity& vi = program->vi->Identity();
    m_legend.insert_or_assign(m_nextLegend, Legend{vi, IsInVILib(vi)});
    program->traceId = m_nextLegend++;
}
void KWTracingState::AddToLegend(DSHeader* program) {
    const std::lock_guard lock(m_mutex);
    if (m_isEnabled) AddToLegendLocked(program);
}

bool KWTracingState::IsFilteredOut(const DSHeader* program) {
    // Tested before locking, so no mutex is taken while the filter is off. Programs without a
    // legend entry aren't filtered.
    if (!filtersVILib) return false;
    const std::lock_guard lock(m_mutex);
    const auto legend = m_legend.find(program->traceId);
    return legend != m_legend.end() && legend->second.isInVILib;
}

void KWTracingState::SetName(uint32_t object, const std::string& name) {
    const std::lock_guard lock(m_mutex);
    // An end of 0 means that the object is in use. If an ended object had the same number, this
    // also protects the new name from DropNamesLocked.
    m_names.insert_or_assign(object, Name{name, 0});
}
// Keeps the name for now, since records that aren't harvested yet may refer to it. Ends are
// numbered by m_nameEnds, and a second end of the same object is ignored.
void KWTracingState::EndName(uint32_t object) {
    const std::lock_guard lock(m_mutex);
    const auto name = m_names.find(object);
    if (name == m_names.end() || name->second.end) return;
    m_endedNames.push_back(object);
    name->second.end = ++m_nameEnds;
    if (m_endedNames.size() > kSlots) DropNamesLocked(m_nameEnds - kSlots);  // a limit in case that no tool harvests
}
// Drops names up to the end numbered lastEnd. With m_nameEnds at 10 and 4 names queued, the front
// one has end 10 - 4 + 1 = 7; for a lastEnd of 8, ends 7 and 8 are dropped, and 10 - 2 < 8 stops
// the loop.
void KWTracingState::DropNamesLocked(uint64_t lastEnd) {
    for (; !m_endedNames.empty() && m_nameEnds - m_endedNames.size() < lastEnd; m_endedNames.pop_front()) {
        const auto name = m_names.find(m_endedNames.front());  // another object may have got the number since
        if (name != m_names.end() && name->second.end == m_nameEnds - m_endedNames.size() + 1) m_names.erase(name);
    }
}

uint32_t KWTracingState::NumberLocked(DSHeader* program, uint32_t caller) {
    // Another thread may have numbered it before this one got the lock.
    if (const uint32_t since = program->callChainId) return since;
    // The same program called from the same chain gets the same number again; m_nextChain moves on
    // only for a new pair.
    const auto [chain, isNew] = m_chains.try_emplace({program->traceId, caller}, m_nextChain);
    m_nextChain += isNew;
    program->callChainId = chain->second;
    return chain->second;
}
// Climbs to the nearest caller that has a number, then numbers downwards, since each number
// depends on the caller's. If A with chain 1 calls B and B calls C, the list is C, B; B gets a
// number for the pair of B and 1, then C one for the pair of C and B's number.
uint32_t KWTracingState::GetCallChainID(DSHeader* program) {
    if (const uint32_t known = program->callChainId.load(std::memory_order_relaxed)) return known;
    uint32_t caller = 0;
    std::vector<DSHeader*> unnumbered;  // a list and no recursion, since calls may be nested deeply
    for (DSHeader* one = program; one && !caller; one = CallerDataSpace(one)) {
        caller = one->callChainId;
        if (!caller) unnumbered.push_back(one);
    }
    const std::lock_guard lock(m_mutex);
    // A number given after Disable would carry over into the next trace.
    if (!m_isEnabled) return 0;
    for (auto one = unnumbered.rbegin(); one != unnumbered.rend(); ++one) caller = NumberLocked(*one, caller);
    return caller;
}

void KWTracingState::DPrintTables(const char* label) {
    if (!GetSetting("KWOT.DumpInformationalMessages")) return;
    const std::lock_guard lock(m_mutex);
    DbgMsg(kDDump) << "KWTracingState::DPrintTables: " << label;
    // Turned round, so that chains are printed in the order of their numbers.
    std::map<uint32_t, Chain> byId;
    for (const auto& [chain, id] : m_chains) byId.emplace(id, chain);
    DbgMsg(kDDump) << "  DSCallChainMap: inverseMap size=" << byId.size();
    for (const auto& [id, chain] : byId)
        DbgMsg(kDDump) << id << ": {ds:" << chain.program << ", chain:" << chain.caller << "}";
    DbgMsg(kDDump) << "  DataSpaceLegend: size=" << m_legend.size();
    for (const auto& [id, legend] : m_legend) DbgMsg(kDDump) << id << " " << legend.vi;
}

MgErr KWT::Enable(uint64_t context, const TraceOptions& options) {
    if (!QXContext::Find(context)) return kErrBadArg;
    if (!ContextSupportsTracing(context)) return kErrNotSupported;
    TracedContext its(context);
    // The options of a context that is already enabled stay as they are.
    if (its && its->IsEnabled()) return kErrNone;
    if (!its) {
        // Prefers a place that DestroyState has freed. A new one is put in front by a plain store,
        // so only one thread at a time may do this.
        Place* place = gPlaces;
        while (place && place->context) place = place->next;
        const MgErr err = TryMgErr([&] {
            auto state = std::make_unique<KWTracingState>(context);
            if (!place) {
                place = new Place;
                place->next = gPlaces;
                gPlaces = place;
            }
            place->state = std::move(state);
        });
        if (err) return err;
        // From here on other threads can find the state. The user is counted by hand, because the
        // destructor of its takes one off.
        place->context = context;
        place->users++;
        its.m_place = place;
        its.m_state = place->state.get();
    }
    // A failure can come halfway through the legend, so Disable takes back the numbers given so
    // far. The context is counted only after success, to match KWT::Disable.
    if (const MgErr err = TryMgErr([&] { its->Enable(options); })) {
        DbgMsg(kDDump) << "KWTracingState::Enable: couldn't populate DSLegend: " << err;
        its->Disable();
        return err;
    }
    ChangeTracedContexts(1);
    return kErrNone;
}

void KWT::Disable(uint64_t context) {
    const TracedContext its(context);
    if (!its || !its->IsEnabled()) return;
    its->Disable();
    ChangeTracedContexts(-1);
}

void KWT::DestroyState(uint64_t context) {
    Disable(context);
    Place* place;
    {
        // Has to end before the wait below: it is a user itself, and the loop would never finish.
        const TracedContext its(context);
        if (!its) return;
        place = its.m_place;
        place->context = 0;  // keeps out new users
    }
    while (place->users) ThSleep(1);
    // The place stays in the list, free for another context.
    place->state.reset();
}

// Tries the whole name first, then what follows the first slash: a/b/c is looked up as b/c.
QXContext* KWT::FindContext(const std::string& name) {
    QXContext* const whole = QXContext::FindByName(name);
    const size_t system = whole ? std::string::npos : name.find('/');
    return system == std::string::npos ? whole : QXContext::FindByName(name.substr(system + 1));
}

bool KWT::IsEnabled(uint64_t context) {
    const TracedContext its(context);
    return its && its->IsEnabled();
}
void KWT::SetString(uint64_t context, LStrHandle name, uint32_t object) {
    const TracedContext its(context);
    // A null name ends the object even while tracing is off, so that names kept by Disable can
    // still go.
    if (its && !name) TryMgErr([&] { its->EndName(object); });
    if (its && name && its->IsEnabled()) TryMgErr([&] { its->SetName(object, LStrHandleToStdString(name)); });
}
MgErr KWT::SetVILibFilter(uint64_t context, bool on) {
    const TracedContext its(context);
    if (its) its->filtersVILib = on;
    return its ? kErrNone : MgErr{kErrBadArg};
}
MgErr KWT::SetErrorIOKind1(uint64_t context, bool on, bool* before) {
    const TracedContext its(context);
    if (its) *before = its->tellsHandledErrors.exchange(on);
    return its ? kErrNone : MgErr{kErrBadArg};
}
void KWT::AddDSToLegend(DSHeader* program) {
    const TracedContext its(program);
    if (its && its->IsEnabled()) TryMgErr([&] { its->AddToLegend(program); });
}
// The number is stored in the program, so later calls of GetCallChainID return it without a lock.
void KWT::AssignCallChainID(DSHeader* program) {
    const TracedContext its(program);
    if (its && its->IsEnabled()) TryMgErr([&] { its->GetCallChainID(program); });
}
