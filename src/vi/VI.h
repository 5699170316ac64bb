// A program in memory: a VI. Whoever runs, shows, links or debugs it has a pointer to this object, which ties together
// its identity, its settings and its state. The UI thread makes, changes and destroys VIs.
//
// A VI whose calls run at the same time has a clone for each: a VI that shares the settings of its master.
#pragma once
#include "execsys/VIExecution.h"
#include "linker/LinkIdentity.h"
#include "vi/VIFlags.h"

class BasicObject;
class CloneNumbers;
class DebugStream;
class FPDCODataInterface;
class HeapObjVector;
class ObjectHeap;
class VILinkObj;
class VIProgram;
class VISettingsRecord;

// Kinds of VIs. They are stored in files: never renumber them.
enum VITypes : uint16_t {
    kDialogVI = 0,
    kProbeVI = 1,
    kStandardVI = 2,
    kClipboardVI = 3,
    kGlobalVI = 4,
    kHierarchyVI = 5,
    kControlVI = 6,
    kPxCallerVI = 8,  // these two stand for the ends of an asynchronous call
    kPxCalleeVI = 9,
    kSubSystemVI = 10,
    kUnsupportedVI = 11,
    kFacadeVI = 12,
    kMethodVI = 13,
    kStatechartVI = 14,
};
constexpr uint16_t kVITypes = 16;
constexpr bool IsStandardLikeVI(uint16_t kind) {
    return (kind & ~8) == kStandardVI || (kind >= 12 && kind < kVITypes);
}

// Bits of the instrument state.

class VirtualInstrument : public VIFlagWords {
public:
    VirtualInstrument(VITypes kind, const LinkIdentity& identity);  // throws when memory runs out
    VirtualInstrument(const VirtualInstrument&) = delete;
    VirtualInstrument& operator=(const VirtualInstrument&) = delete;

    virtual ~VirtualInstrument();
    virtual uint32_t GetClassCode() const { return 27; }
    virtual VirtualInstrument* Clone(uint32_t cloneNumber);  // null, and a report, for kinds that have no clones
    MgErr InitCloneFrom(VirtualInstrument& source, uint32_t cloneNumber);  // makes a new VI a clone
    MgErr InitCopyOf(const VirtualInstrument& source);  // gives a new VI settings like those of another
    virtual bool IsStandardVI() const { return false; }
    virtual bool IsControlVI() const { return false; }
    virtual bool IsMethodVI() const { return false; }
    virtual bool IsFacadeVI() const { return false; }
    virtual bool IsStatechartVI() const { return false; }

    const LinkIdentity& Identity() const { return m_identity; }
    void SetIdentity(const LinkIdentity& identity);  // tells nobody; ChangeVIName of linker/RenameVI.h does
    VITypes GetKind() const { return m_kind; }
    VISettingsRecord& Settings() { return *m_settings; }  // those of the master
    const VISettingsRecord& Settings() const { return *m_settings; }

    uint64_t GetInstrState() const { return m_instrState; }
    void SetInstrState(uint64_t state) { m_instrState = state; }
    VIExecutionInterface& Execution() { return m_execution; }
    const VIExecutionInterface& Execution() const { return m_execution; }
    uint32_t GetExecState() const { return m_execution.GetExecState(); }
    void SetExecState(uint32_t state) { m_execution.SetExecState(state, false); }  // tells nobody

    // The code and the memory that the VI has been loaded with; null for clones, and until then.
    VIProgram* Program() const { return m_program; }
    void SetProgram(VIProgram* program);  // the VI owns it now; the one before goes

    bool IsClone() const { return bool(flags3 & vi3Clone); }
    bool IsReentrant() const { return bool(flags & viReentrant); }
    VirtualInstrument* GetMasterVI() { return m_master ? m_master : this; }
    const VirtualInstrument* GetMasterVI() const { return m_master ? m_master : this; }
    bool HasClones() const { return !m_master && m_nextClone; }
    VirtualInstrument* NextClone() const { return m_nextClone; }  // of a master the first; null at the end
    uint32_t GetCloneNumber() const { return m_cloneNumber; }     // 0 but for clones
    CloneNumbers& GetCloneNumbers();                              // of a master; throws when memory runs out

    // Its panel; null while that is not loaded. Any thread may ask, but only the UI thread looks into it.
    ObjectHeap* GetFPHeap() const { return __atomic_load_n(&m_panelHeap, __ATOMIC_ACQUIRE); }
    FPDCODataInterface& FPData() const { return *m_fpData; }  // the panel's values, whether or not it is loaded
    // These two are defined with the objects of panels, in panel.
    MgErr SetFPHeap(ObjectHeap* heap);  // the VI's from now on, in the place of another one
    HeapObjVector* GetHeapObjMap();     // the panel's objects by UID; null when memory runs out

    ConstPStr GetTitle() const { return m_title ? *m_title : nullptr; }  // of its window
    MgErr SetTitle(ConstPStr title);                                     // null for none
    UHandle TakeTitle() { return std::exchange(m_title, nullptr); }      // the caller's now

    // Any thread may count: who keeps the panel from closing, and calls that a facade is in. Both return the new count.
    uint32_t GetPanelUse() const { return __atomic_load_n(&m_panelUseCount, __ATOMIC_ACQUIRE); }
    uint32_t IncrementPanelUse() { return __atomic_add_fetch(&m_panelUseCount, 1, __ATOMIC_ACQ_REL); }
    uint32_t DecrementPanelUse();
    uint32_t IncrementDIderedaCalls() { return __atomic_add_fetch(&m_dideredaCallCount, 1, __ATOMIC_ACQ_REL); }
    uint32_t DecrementDIderedaCalls();
    uint32_t GetDIderedaCalls() const { return __atomic_load_n(&m_dideredaCallCount, __ATOMIC_ACQUIRE); }
    int32_t purgeHoldCount = 0;  // SetPurgeability changes it

    // In the list of its context, which TestSetInsert and TestSetRemove change. Places grow along the list; 0: in none.
    struct {
        VirtualInstrument *next = nullptr, *prev = nullptr;
        uint64_t place = 0;
    } inSet;

    uint64_t walkMark = 0;  // see TakeWalkMarks of linker/LinkObj.h

    VILinkObj* linkObj = nullptr;  // its node in the linker, which sets this; null until it has one

    // The panel's window while the program runs, as saved.
    uint32_t savedFlagsWord = 0;
    uint16_t windowKind = 0x3C;  // WindowStyle; with a frame, a close box, and sizes
    uint16_t windowFlags = 0;    // FrameFlags and others: what is around the panel
    uint16_t hiddenButtons = 0;  // of its toolbar, see panel/Toolbar.h

private:
    void CopyState(const VirtualInstrument& source);
    void ReleaseSettings();
    void LeaveMaster();
    void DisposePanel();  // the same

    LinkIdentity m_identity;
    VISettingsRecord* m_settings;
    const VITypes m_kind;
    VIExecutionInterface m_execution{this};
    VIProgram* m_program = nullptr;
    uint64_t m_instrState = 0;
    uint32_t m_cloneNumber = 0;
    CloneNumbers* m_cloneNumbers = nullptr;    // of a master; made when they are needed
    VirtualInstrument* m_master = nullptr;     // of a clone
    VirtualInstrument* m_nextClone = nullptr;  // in the order of their making; of a master the first
    VirtualInstrument* m_prevClone = nullptr;  // of a master the last
    ObjectHeap* m_panelHeap = nullptr;
    FPDCODataInterface* const m_fpData;
    HeapObjVector* m_heapObjMap = nullptr;  // made when it is asked for
    UHandle m_title = nullptr;
    uint32_t m_panelUseCount = 0, m_dideredaCallCount = 0;
};

uint64_t ContextOfVI(const VirtualInstrument* vi);             // its application context; 0 for null
std::string GetVIDisplayName(const VirtualInstrument* vi);     // with its library; empty when it is not known
std::string DbgStringVI(const VirtualInstrument* vi);          // how reports name a VI
DebugStream& DbgOutVI(DebugStream& stream, const VirtualInstrument* vi);
