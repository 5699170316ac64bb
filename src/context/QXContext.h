// An application context: the space into which programs, libraries and classes are loaded, and in which they run. An
// application has one; so have parts of the engine, and clients that open their own. Other code knows a context by its
// number, which becomes invalid when the context is closed.
//
// Contexts are opened, changed and closed on the UI thread. Any thread may ask for the context of a number.
#pragma once
#include <string>
#include <vector>

#include "context/ContextIds.h"
#include "mgcore/MgTypes.h"

class CompNode;
class VirtualInstrument;
struct ContextParts;
struct ContextRequest;

// The purpose of a context. Callers may add other bits, for other components.
enum ContextFlags : uint32_t {
    kPrivateContext = 0x1,              // not visible to users
    kPrivateButAllowSaveChanges = 0x2,  // only together with kPrivateContext
    kApplyChanges_ReaderContext = 0x4,
    kApplyChanges_NoParticipation = 0x8,
    // Its programs can be debugged remotely, even if the application doesn't request that at its start.
    kDebuggedWithoutRequest = 0x10,
    kAutoReleaseWhenIdle = 0x20,       // releases one reference when all of its programs have ended
    kAutoReleaseWhenEmpty = 0x40,      // releases it when the last program is unloaded
    kAutoReleaseNoMoreAppRefs = 0x80,  // afterwards, refuses new references
    kBuildContext = 0x100,
    kAtomicContext = 0x2000,             // its programs wait only for each other
    kUserPriorityContext = 0x8000,       // only for private contexts
    kContextIgnoresLibraries = 0x80000,  // programs aren't broken by errors of their library
    kDebuggedRemotely = 0x200000,
};

enum ContextNews : uint32_t {
    kObserverInstalled = 1,  // only for the observer itself, as the next one
    kObserverRemoved = 2,
    kContextGoes = 3,  // the observer is removed at the same time
    kContextRenamed = 4,
    kBindingChanged = 5,  // plus the new state; 11 for an unknown one
    kVIHasEnded = 21,
    kVIIsDisposed = 22,  // the VI still has all of its data
    kVIGoes = 23,        // the VI has only its object left
    kVIKind24 = 24,
    kVIKind25 = 25,
    kServerChanged = 31,
    kServerRefused = 33,
    kContextMayClose = 36,
};
struct CntxtNotification {
    const ContextNews kind;
    const uint64_t context;
    VirtualInstrument* const vi;       // for news about a VI
    const std::string* const oldName;  // only for kContextRenamed
};
class CntxtObserver {
public:
    virtual void Notify(const CntxtNotification& news) = 0;
    virtual bool WantsNotification(ContextNews) const { return true; }
    bool isSuspended = false;  // gets only the news that it is installed or removed

protected:
    ~CntxtObserver() = default;  // owned by the code that installs it
};

class QXContext {
public:
    // Opens a context on this machine, and gives the caller a reference. Null on failure; kErrNoContextName: the name
    // is empty; kErrNameUsed: another context has it.
    static QXContext* Open(MgErr* err, const std::string& name, uint32_t flags = 0);
    static QXContext* Find(uint64_t number);  // null when the context is gone
    static QXContext* FindByName(const std::string& name);
    static const std::vector<QXContext*>& All();  // in the order of creation
    QXContext(const QXContext&) = delete;
    QXContext& operator=(const QXContext&) = delete;

    // References. After the last one is released, the context closes a little later, unless it is in use again.
    uint32_t AddRef() { return ++m_references; }
    uint32_t ReleaseRef();
    bool IsUsed() const { return TotalRefCnt() != 0; }
    uint32_t TotalRefCnt() const;  // including calls of methods, and the references of programs
    // Count the calls of the context's methods. False: it accepts no more calls. Call EndMethod after each success.
    bool BeginMethod();
    void EndMethod();
    uint32_t CountMethods() const { return m_methods; }
    void CloseNow();  // closes it with all that is in it, even if there are references

    uint64_t GetNumber() const { return m_number; }
    const std::string& GetName() const { return m_name; }
    ConstPStr GetShortName() const { return m_shortName; }  // the first 255 bytes of the name
    MgErr SetName(const std::string& name);                 // kErrBadArg: the name is empty, or another context has it
    uint32_t GetFlags() const { return __atomic_load_n(&m_flags, __ATOMIC_RELAXED); }
    void TakeNoPartInChanges();  // permanent
    bool IsPrivate() const { return GetFlags() & kPrivateContext; }
    uint32_t GetSearchKey() const { return m_searchKey; }  // the key of its programs in run queues; 0: none
    ContextParts& Parts() const { return *m_parts; }       // see context/ContextParts.h
    bool IsClosing() const { return m_isClosing; }         // it loads nothing any more
    bool RefusesReferences() const { return m_refusesReferences; }
    void RefuseReferences();  // permanent

    // Whether the user is told about errors that programs don't handle. Always false for private contexts.
    bool ReportsErrors() const { return __atomic_load_n(&m_reportsErrors, __ATOMIC_RELAXED) && !IsPrivate(); }
    void ReportErrors(bool on) { __atomic_store_n(&m_reportsErrors, on, __ATOMIC_RELAXED); }

    // Observers get news in the order of installation. kErrBadArg: null; or it is installed already; or, for removing,
    // it isn't.
    MgErr InstallACntxtObserver(CntxtObserver* observer);
    MgErr RemoveACntxtObserver(CntxtObserver* observer, bool notify = true);
    bool HasCntxtObserver(const CntxtObserver* observer) const;
    void NotifyObservers(ContextNews kind, VirtualInstrument* vi = nullptr, const std::string* oldName = nullptr);

    // The ends of the list of VIs, in which each VI stands before all of its callers. TestSetInsert and TestSetRemove
    // change it.
    VirtualInstrument *firstVI = nullptr, *lastVI = nullptr;

private:
    friend CompNode;
    static QXContext* Make(MgErr* err, const ContextRequest& request, CompNode* node);
    QXContext(const std::string& name, uint32_t flags);
    ~QXContext();
    void ReleaseWhenUnused(ContextNews kind);

    std::string m_name;
    uint8_t m_shortName[256];
    uint64_t m_number = 0;
    uint32_t m_flags;
    const uint32_t m_searchKey;
    uint32_t m_references = 1, m_methods = 0;
    bool m_isClosing = false, m_refusesReferences = false, m_wasReleased = false, m_reportsErrors = true;
    std::vector<CntxtObserver*> m_observers;
    ContextParts* m_parts = nullptr;  // owned
};

uint32_t CheckContextFlags(uint32_t flags);  // removes flags that others exclude

// For callers that have only the number. Does nothing when the context is gone.
void NotifyContext(uint64_t context, ContextNews kind, VirtualInstrument* vi);
uint32_t GetContextFlags(uint64_t context);  // 0 when the context is gone; for any thread, as the next one
bool ContextTakesReferences(uint64_t context);
void PostPurgeContext(uint64_t context);  // closes it later, unless it is in use then

class DebugStream;
DebugStream& DbgFmtQXContext(DebugStream& stream, uint64_t context);  // writes the context's name for reports

// Makes a name such as "Application Untitled  3", with a new number each time, that no existing context has.
std::string MakeUniqueContextName(const std::string& prefix = "AppInstance");
