/*
 * Builds VIs in memory and looks after the one clipboard VI of the process. NewVICore looks the
 * requested kind up in KindOf, has CreateVI make the object and lets SetUp add the parts that the
 * kind calls for. A step that fails in SetUp throws; TryMgErr turns that into an error code, and
 * the unfinished VI is deleted. The clipboard functions share gClipVI without a lock, and a new
 * clipboard VI is made only after the old one has been disposed of.
 */
#include "vi/NewVI.h"

#include <memory>
#include <utility>

#include "context/ContextService.h"
#include "context/QXContext.h"
#include "execsys/CodeProcs.h"
#include "execsys/VIProgram.h"
#include "linker/VILinkObj.h"
#include "mgcore/DebugStream.h"
#include "mgcore/QXExcept.h"
#include "mgcore/ResourceManager.h"
#include "tdcore/QualifiedName.h"
#include "tdcore/SharedTDs.h"
#include "tdcore/TDBlock.h"
#include "tdcore/TDFunction.h"
#include "vi/Above.h"
#include "vi/VIDisposal.h"
#include "vi/VIFactory.h"
#include "vi/VISet.h"
#include "vi/VISettings.h"

namespace {

struct KindOfVI {
    bool exists, hasPanel;
    uint16_t panelOptions;
    bool isLinked;  // false for the VIs of the application's own windows
    bool isInSet;
    bool runsOnUI;  // such VIs have memory at once, since they are never compiled
};
// Kinds that aren't named here get a record of zeros, so exists is false and NewVICore refuses
// them before anything is created.
constexpr KindOfVI KindOf(uint16_t kind) {
    switch (kind) {
        case kDialogVI:
            return {true, true, 0, false, false, true};
        case kProbeVI:
            return {true, true, 0, true, false, false};
        case kClipboardVI:
            return {true, true, 3, true, false, true};
        case kHierarchyVI:
            return {true, true, 27, false, false, true};
        case kPxCallerVI:
        case kPxCalleeVI:
            return {true, false, 0, true, true, false};
        case kStandardVI:
        case kGlobalVI:
        case kControlVI:
        case kFacadeVI:
        case kMethodVI:
        case kStatechartVI:
            return {true, true, 31, true, true, false};
        default:
            return {};
    }
}

void Check(MgErr err, const char* step) {
    if (err) ThrowMgErr(err, step);
}

// Works through the parts in order and throws at the first that fails. It undoes nothing itself:
// the destructor of the VI takes back what was already made.
void SetUp(VirtualInstrument& vi, const KindOfVI& kind) {
    VISettingsRecord& settings = vi.Settings();
    settings.priority = 1;
    // The condition covers the whole of the "or": kinds that run on the UI and kPxCalleeVI get 0,
    // and others, such as a probe or a standard VI, get -1.
    settings.execSystem = kind.runsOnUI || vi.GetKind() == kPxCalleeVI ? 0 : -1;
    if (kind.hasPanel) Check(MakeEmptyPanel(vi, kind.panelOptions), "a panel");
    vi.SetExecState(1);
    if (kind.isLinked) {
        vi.SetInstrState(viDebugCapable);
        SetInterfaceTypes(vi, vi.GetKind() == kPxCallerVI ? GetNullTDR() : MakeEmptyFunctionTD().Canonical());
        // Stays kErrNone for linked kinds without a panel, since the first of the two calls is
        // then skipped.
        MgErr err = kErrNone;
        if (kind.hasPanel) CreateHeapLinkObj(&err, vi, kPanelLink, vi.Identity(), nullptr);
        Check(err, "linking a panel");
        CreateVILinkObj(&err, vi, vi.GetKind() == kControlVI ? kControlLink : kVILink, vi.Identity(), nullptr);
        Check(err, "linking a VI");
    }
    if (kind.runsOnUI) Check(MakeNewDataSpace(vi), "a data space");
    if (vi.GetKind() == kPxCallerVI) vi.flags |= viCallsRunInClones;
    // Comes last, so a VI whose earlier steps failed is never put in the set, and one that is
    // found there has its panel and link objects.
    if (kind.isInSet) Check(TestSetInsert(vi), "a VI comes into memory");
}

}  // namespace

// Everything is built in a program that the VI doesn't know yet. On failure that program is freed
// here and the VI keeps the one it had; on success SetProgram deletes the former one.
MgErr MakeNewDataSpace(VirtualInstrument& vi) {
    return TryMgErr([&]() -> MgErr {
        auto program = std::make_unique<VIProgram>();
        uint32_t index;
        MgErr err = program->types.AddTD(GetVoidTDR(), 0, &index);  // the header
        if (!err) err = program->types.AddTD(MakeAlignedBlockTD(4 * kDSCodeInfoWords, 8), 0, &index);
        program->code = NewCProcs(1);
        if (!err && !program->code) err = kErrNoMemory;
        if (!err) program->space = DataSpace::Create(&err, &vi, &program->types, program->code.get());
        if (!err) err = InitDataSpace(program->space.get());
        // SetProgram takes over ownership, hence release and not get.
        if (!err) vi.SetProgram(program.release());
        return err;
    });
}

VirtualInstrument* NewVICore(uint16_t number, const LinkIdentity& identity) {
    const KindOfVI kind = KindOf(number);
    if (!kind.exists) {
        DbgMsg(kDWarnInternal) << "Bad VI type passed to NewVICore";
        return nullptr;
    }
    std::unique_ptr<VirtualInstrument> vi(CreateVI(static_cast<int16_t>(number), identity, nullptr));
    // CreateVI is given no place for an error, so a null answer is counted as lack of memory.
    const MgErr err = vi ? TryMgErr([&] { SetUp(*vi, kind); }) : MgErr{kErrNoMemory};
    if (!err) return vi.release();
    DbgMsg(kDPrintf) << "NewVICore Failed: " << err;
    return nullptr;
}

static VirtualInstrument* gClipVI;
VirtualInstrument* CreateClipboardVI() {
    return gClipVI ? gClipVI : MakeClipboardVI(GetMainContextNumber());
}
VirtualInstrument* MakeClipboardVI(uint64_t context) {
    constexpr int32_t kNamesByKind = 301;
    DisposeClipboardVI();
    QualifiedName name;
    const MgErr err = name.Insert(GetAppIndString(kNamesByKind, kClipboardVI), 0);
    // Runs only when the name could be made. Otherwise gClipVI stays null, as DisposeClipboardVI
    // left it, and null is the answer.
    if (!err) gClipVI = NewVICore(kClipboardVI, LinkIdentity::Intern(name, context, nullptr));
    if (gClipVI)
        gClipVI->flags |= viIsLocked;
    else
        DbgMsg(kDWarn) << "Could not create gClipVI";
    return gClipVI;
}
void DisposeClipboardVI() {
    // The variable is cleared before the VI is disposed of, so that code running during the
    // disposal finds no clipboard VI instead of a dying one.
    if (VirtualInstrument* const old = std::exchange(gClipVI, nullptr)) DisposeInstrument(*old);
}
MgErr ListSpecialVIs(uint64_t context, std::vector<VirtualInstrument*>* list) {
    if (!list) {
        DbgMsg(kDWarn) << "NULL passed to ListSpecialVIsQXClassesHaveToWorryAbout";
        return kErrGeneric;
    }
    if (gClipVI && (!context || ContextOfVI(gClipVI) == context)) list->push_back(gClipVI);
    return kErrNone;
}

bool IsTemplateCopy(const VirtualInstrument& vi) {
    return bool(vi.flags7 & vi7TemplateCopy);
}
bool IsNewFromTemplate(const VirtualInstrument& vi) {
    // Both flags are needed: a template copy without vi4HasTemplatesName doesn't count as new.
    return IsTemplateCopy(vi) && vi.flags4 & vi4HasTemplatesName;
}
