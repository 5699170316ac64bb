// A program in memory: a VI. The parts of the engine that run, show, link or debug a VI have a pointer to this object,
// which ties together its identity, its settings and its state. The UI thread makes, changes and destroys VIs.
//
// A VI whose calls run at the same time has a clone for each call: a VI that shares the settings of its master.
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
    kPxCallerVI = 8,  // the two ends of an asynchronous call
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


class VirtualInstrument : public VIFlagWords {
public:
    VirtualInstrument(VITypes kind, const LinkIdentity& identity);  // throws when memory runs out
    VirtualInstrument(const VirtualInstrument&) = delete;
    VirtualInstrument& operator=(const VirtualInstrument&) = delete;

    virtual ~VirtualInstrument();
    virtual uint32_t GetClassCode() const { return 27; }
    virtual VirtualInstrument* Clone(uint32_t cloneNumber);  // for kinds that have no clones: null, and a report
    MgErr InitCloneFrom(VirtualInstrument& source, uint32_t cloneNumber);  // makes a new VI a clone
    MgErr InitCopyOf(const VirtualInstrument& source);  // gives a new VI settings like those of another
    virtual bool IsStandardVI() const { return false; }
    virtual bool IsControlVI() const { return false; }
    virtual bool IsMethodVI() const { return false; }
    virtual bool IsFacadeVI() const { return false; }
    virtual bool IsStatechartVI() const { return false; }

    const LinkIdentity& Identity() const { return m_identity; }
    void SetIdentity(const LinkIdentity& identity);  // tells nobody, unlike ChangeVIName of linker/RenameVI.h
    VITypes GetKind() const { return m_kind; }
    VISettingsRecord& Settings() { return *m_settings; }  // clones share the settings of their master
    const VISettingsRecord& Settings() const { return *m_settings; }

    uint64_t GetInstrState() const { return m_instrState; }
    void SetInstrState(uint64_t state) { m_instrState = state; }
    VIExecutionInterface& Execution() { return m_execution; }
    const VIExecutionInterface& Execution() const { return m_execution; }
    uint32_t GetExecState() const { return m_execution.GetExecState(); }
    void SetExecState(uint32_t state) { m_execution.SetExecState(state, false); }  // doesn't notify anybody

    // The code and the memory that the VI was loaded with; null for clones, and before loading.
    VIProgram* Program() const { return m_program; }
    void SetProgram(VIProgram* program);  // the VI takes over the program, and frees the old one

    bool IsClone() const { return bool(flags3 & vi3Clone); }
    bool IsReentrant() const { return bool(flags & viReentrant); }
    VirtualInstrument* GetMasterVI() { return m_master ? m_master : this; }
    const VirtualInstrument* GetMasterVI() const { return m_master ? m_master : this; }
    bool HasClones() const { return !m_master && m_nextClone; }
    VirtualInstrument* NextClone() const { return m_nextClone; }  // for a master: its first clone; null at the end
    uint32_t GetCloneNumber() const { return m_cloneNumber; }     // 0 when the VI is no clone
    CloneNumbers& GetCloneNumbers();                              // for masters; throws when memory runs out

    // The VI's panel; null while it isn't loaded. Any thread may ask for it, but only the UI thread may look into it.
    ObjectHeap* GetFPHeap() const { return __atomic_load_n(&m_panelHeap, __ATOMIC_ACQUIRE); }
    FPDCODataInterface& FPData() const { return *m_fpData; }  // the panel's values, whether or not it is loaded
    // These functions are defined in the folder panel, with the objects of panels.
    MgErr SetFPHeap(ObjectHeap* heap);  // the VI takes over the panel, and frees the old one
    HeapObjVector* GetHeapObjMap();     // the panel's objects by UID; null when memory runs out

    ConstPStr GetTitle() const { return m_title ? *m_title : nullptr; }  // the window's title; null: none of its own
    MgErr SetTitle(ConstPStr title);                                     // title null: none of its own
    UHandle TakeTitle() { return std::exchange(m_title, nullptr); }      // the caller takes over the title

    // Counters that any thread may change: how many callers keep the panel from closing, and how many calls a facade is
    // in. Changing one answers the new count.
    uint32_t GetPanelUse() const { return __atomic_load_n(&m_panelUseCount, __ATOMIC_ACQUIRE); }
    uint32_t IncrementPanelUse() { return __atomic_add_fetch(&m_panelUseCount, 1, __ATOMIC_ACQ_REL); }
    uint32_t DecrementPanelUse();
    uint32_t IncrementDIderedaCalls() { return __atomic_add_fetch(&m_dideredaCallCount, 1, __ATOMIC_ACQ_REL); }
    uint32_t DecrementDIderedaCalls();
    uint32_t GetDIderedaCalls() const { return __atomic_load_n(&m_dideredaCallCount, __ATOMIC_ACQUIRE); }
    int32_t purgeHoldCount = 0;  // changed by SetPurgeability

    // The VI's place in the list of its context, changed by TestSetInsert and TestSetRemove. Places grow along the
    // list; 0: the VI is in none.
    struct {
        VirtualInstrument *next = nullptr, *prev = nullptr;
        uint64_t place = 0;
    } inSet;

    uint64_t walkMark = 0;  // for TakeWalkMarks of linker/LinkObj.h

    VILinkObj* linkObj = nullptr;  // the VI's node in the linker, which sets it; null before

    // The window of the panel while the program runs, as saved.
    uint32_t savedFlagsWord = 0;
    uint16_t windowKind = 0x3C;  // WindowStyle: has a frame, a close box, and can be resized
    uint16_t windowFlags = 0;    // FrameFlags and others: the areas around the panel
    uint16_t hiddenButtons = 0;  // the toolbar's missing buttons, see panel/Toolbar.h

private:
    void CopyState(const VirtualInstrument& source);
    void ReleaseSettings();
    void LeaveMaster();
    void DisposePanel();  // defined in the folder panel, too

    LinkIdentity m_identity;
    VISettingsRecord* m_settings;
    const VITypes m_kind;
    VIExecutionInterface m_execution{this};
    VIProgram* m_program = nullptr;
    uint64_t m_instrState = 0;
    uint32_t m_cloneNumber = 0;
    CloneNumbers* m_cloneNumbers = nullptr;    // for masters; made when needed
    VirtualInstrument* m_master = nullptr;     // null when the VI is no clone
    VirtualInstrument* m_nextClone = nullptr;  // in the order in which they were made; a master's is its first clone
    VirtualInstrument* m_prevClone = nullptr;  // a master's is its last clone
    ObjectHeap* m_panelHeap = nullptr;
    FPDCODataInterface* const m_fpData;
    HeapObjVector* m_heapObjMap = nullptr;  // made when needed
    UHandle m_title = nullptr;
    uint32_t m_panelUseCount = 0, m_dideredaCallCount = 0;
};

uint64_t ContextOfVI(const VirtualInstrument* vi);             // the VI's application context; 0 for null
std::string GetVIDisplayName(const VirtualInstrument* vi);     // with the name of its library; empty for none
std::string DbgStringVI(const VirtualInstrument* vi);          // the VI's name for reports
DebugStream& DbgOutVI(DebugStream& stream, const VirtualInstrument* vi);
