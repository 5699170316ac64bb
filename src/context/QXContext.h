// An application context: the space into which programs, libraries and classes are loaded, and in which they run. An
// application has one; so have parts of the engine, and clients that open their own. Everybody else knows a context by
// its number, which is refused once the context has gone.
//
// Contexts come, change and go on the UI thread. Any thread may ask what a number stands for.
#pragma once
#include <string>
#include <vector>

#include "context/ContextIds.h"
#include "mgcore/MgTypes.h"

class CompNode;
class VirtualInstrument;
struct ContextParts;
struct ContextRequest;

// What a context is for. Openers give further bits, which other components know.
enum ContextFlags : uint32_t {
    kPrivateContext = 0x1,              // users don't see it
    kPrivateButAllowSaveChanges = 0x2,  // only with the one above
    kApplyChanges_ReaderContext = 0x4,
    kApplyChanges_NoParticipation = 0x8,
    kDebuggedWithoutRequest = 0x10,    // from elsewhere, although the application does not ask for it when it starts
    kAutoReleaseWhenIdle = 0x20,       // one reference goes when all its programs have ended,
    kAutoReleaseWhenEmpty = 0x40,      // or when the last of them has left memory;
    kAutoReleaseNoMoreAppRefs = 0x80,  // from then on nobody gets a new one
    kBuildContext = 0x100,
    kAtomicContext = 0x2000,             // its programs wait for each other, and for no others
    kUserPriorityContext = 0x8000,       // only for private ones
    kContextIgnoresLibraries = 0x80000,  // a program is not broken because of its library
    kDebuggedRemotely = 0x200000,
};

enum ContextNews : uint32_t {
    kObserverInstalled = 1,  // these two reach only the observer itself
    kObserverRemoved = 2,
    kContextGoes = 3,  // all observers have been removed
    kContextRenamed = 4,
    kBindingChanged = 5,  // with the new state added; 11 for an unknown one
    kVIHasEnded = 21,
    kVIIsDisposed = 22,  // it still has everything
    kVIGoes = 23,        // it has nothing but its object
    kVIKind24 = 24,
    kVIKind25 = 25,
    kServerChanged = 31,
    kServerRefused = 33,
    kContextMayClose = 36,
};
struct CntxtNotification {
    const ContextNews kind;
    const uint64_t context;
    VirtualInstrument* const vi;       // of the news about one
    const std::string* const oldName;  // of kContextRenamed
};
class CntxtObserver {
public:
    virtual void Notify(const CntxtNotification& news) = 0;
    virtual bool WantsNotification(ContextNews) const { return true; }
    bool isSuspended = false;  // hears nothing but that it is installed and removed

protected:
    ~CntxtObserver() = default;  // belongs to who observes
};

class QXContext {
public:
    // On this machine, with a reference, which is the caller's. Null when it fails; 1420: no name; 1426: another
    // context has it.
    static QXContext* Open(MgErr* err, const std::string& name, uint32_t flags = 0);
    static QXContext* Find(uint64_t number);  // null when it has gone
    static QXContext* FindByName(const std::string& name);
    static const std::vector<QXContext*>& All();  // in the order of their making
    QXContext(const QXContext&) = delete;
    QXContext& operator=(const QXContext&) = delete;

    // What is left. The last reference closes the context, a little later, unless somebody has taken one by then.
    uint32_t AddRef() { return ++m_references; }
    uint32_t ReleaseRef();
    bool IsUsed() const { return TotalRefCnt() != 0; }
    uint32_t TotalRefCnt() const;  // with what the next two count, and the references that programs have to it
    // Calls of its methods that are under way. False: it takes none any more. Each that began has to end.
    bool BeginMethod();
    void EndMethod();
    uint32_t CountMethods() const { return m_methods; }
    void CloseNow();  // whoever has references; with all that is in it

    uint64_t GetNumber() const { return m_number; }
    const std::string& GetName() const { return m_name; }
    ConstPStr GetShortName() const { return m_shortName; }  // its first 255 bytes
    MgErr SetName(const std::string& name);                 // 1: there is none, or another one has it
    uint32_t GetFlags() const { return __atomic_load_n(&m_flags, __ATOMIC_RELAXED); }
    void TakeNoPartInChanges();  // from now on
    bool IsPrivate() const { return GetFlags() & kPrivateContext; }
    uint32_t GetSearchKey() const { return m_searchKey; }  // of its programs in run queues; 0: no special one
    ContextParts& Parts() const { return *m_parts; }       // see context/ContextParts.h
    bool IsClosing() const { return m_isClosing; }         // nothing is loaded any more
    bool RefusesReferences() const { return m_refusesReferences; }
    void RefuseReferences();  // for ever

    // Whether its users are told of errors that no program handles. Never of those in a private one.
    bool ReportsErrors() const { return __atomic_load_n(&m_reportsErrors, __ATOMIC_RELAXED) && !IsPrivate(); }
    void ReportErrors(bool on) { __atomic_store_n(&m_reportsErrors, on, __ATOMIC_RELAXED); }

    // Observers hear in the order of their installing. 1: null, or it observes already, or it does not.
    MgErr InstallACntxtObserver(CntxtObserver* observer);
    MgErr RemoveACntxtObserver(CntxtObserver* observer, bool notify = true);
    bool HasCntxtObserver(const CntxtObserver* observer) const;
    void NotifyObservers(ContextNews kind, VirtualInstrument* vi = nullptr, const std::string* oldName = nullptr);

    // Its programs: the ends of a list in which each VI stands before all that call it. TestSetInsert and TestSetRemove
    // change them.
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

uint32_t CheckContextFlags(uint32_t flags);  // without those that others rule out

// For who has only the number; nothing happens without a context.
void NotifyContext(uint64_t context, ContextNews kind, VirtualInstrument* vi);
uint32_t GetContextFlags(uint64_t context);  // 0 without one; any thread, as the next
bool ContextTakesReferences(uint64_t context);
void PostPurgeContext(uint64_t context);  // closes it later unless somebody uses it

class DebugStream;
DebugStream& DbgFmtQXContext(DebugStream& stream, uint64_t context);  // how reports name a context

// "Application Untitled  3", with another number each time, and never the name of a context that there is.
std::string MakeUniqueContextName(const std::string& prefix = "AppInstance");
