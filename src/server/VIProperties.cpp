/*
 * Reads and writes the properties of VIs by number. AccessVIProperty wraps the request in an
 * Access, settles the window properties of panels in subpanels, loads the description where it is
 * needed, and then looks the number up in three sorted tables: switches, printing switches, and
 * properties with a function of their own. Most of the work is in these functions, which ask
 * IsRead to tell the direction. VIPropertyFlags and VIPropertyType answer from the same tables
 * what a caller has to prepare. Numbers that no table has get their error from ErrorOfUnserved.
 */
#include "server/VIProperties.h"

#include <algorithm>
#include <cstring>
#include <iterator>

#include "archives/QXLibp.h"
#include "execsys/CodeProfile.h"
#include "execsys/DataSpace.h"
#include "execsys/ProgramMemory.h"
#include "execsys/VIProgram.h"
#include "heapobjs/Above.h"
#include "heapobjs/DocMods.h"
#include "heapobjs/OHExtension.h"
#include "heapobjs/ObjWatcher.h"
#include "heapobjs/ObjectProperties.h"
#include "heapobjs/PreserveData.h"
#include "libraries/QXLibrary.h"
#include "linker/LinkObj.h"
#include "mgcore/DebugStream.h"
#include "mgcore/MemoryManager.h"
#include "mgcore/PathRef.h"
#include "mgcore/QXExcept.h"
#include "mgcore/StringUtils.h"
#include "mgcore/Strings.h"
#include "panel/PanelLog.h"
#include "panel/PanelOpening.h"
#include "panel/VIDescription.h"
#include "panel/VIPanelImage.h"
#include "panel/VIPrinting.h"
#include "panel/VIWindows.h"
#include "panel/WindowAreas.h"
#include "panel/WindowState.h"
#include "panelmenus/RunTimeMenus.h"
#include "panes/Pane.h"
#include "panes/PaneHierarchy.h"
#include "panes/PaneSizing.h"
#include "qxrt/References.h"
#include "server/Above.h"
#include "server/ProjectRefs.h"
#include "server/PropertyAccess.h"
#include "server/ReferencesPriv.h"
#include "server/ServerTexts.h"
#include "server/TypeChecksum.h"
#include "server/VIFlagWords.h"
#include "server/VIMethodsPriv.h"
#include "tdcore/QxVariant.h"
#include "tdcore/SharedTDs.h"
#include "tdcore/TDContainer.h"
#include "tdcore/TDFunction.h"
#include "typedesc/OldTD.h"
#include "undo/SignatureBackup.h"
#include "vi/VI.h"
#include "vi/VIDependencies.h"
#include "vi/VIDisposal.h"
#include "vi/VIKinds.h"
#include "vi/VISettings.h"
#include "windows/Windows.h"

namespace {

// What a property function gets: the request's entry through the base, the reference, and the VI
// on which it works. Functions that use ref.VI() instead of vi, such as Name and Kind, tell about
// the VI of the reference and not about the target.
struct Access : PropertyAccess {
    VIRef& ref;
    VirtualInstrument& vi;             // the clone, when the reference is to one
    const VirtualInstrument* program;  // the VI whose node makes the request
    std::string* errorText;            // may be null

    // Null without a loaded panel. Several functions use the answer unchecked, so their rows must
    // have kOfPanel.
    OHExtension* Panel() const { return vi.GetFPHeap() ? HeapExtension(vi.GetFPHeap()) : nullptr; }
    // The window is that of the topmost panel, so for a panel in a subpanel this is the window
    // around it.
    WindHandle Window() const { return vi.GetFPHeap() ? HeapGetWindow(HeapGetTop(vi.GetFPHeap())) : nullptr; }
};

// Names and texts.

MgErr Name(const Access& at) {
    return at.Give(GetVIDisplayName(at.ref.VI()));
}
MgErr PathOfVI(const Access& at) {
    return at.GivePath(at.ref.VI()->Identity().GetPath());
}
std::string TextOf(const AutoDSHandle<LStrHandle>& its) {
    const LStrHandle text = its.Get();
    // The text has its length in front and no zero at its end, so it is copied by count. A missing
    // handle reads as an empty text.
    return text ? std::string(reinterpret_cast<const char*>((*text)->str), size_t((*text)->cnt)) : std::string();
}
MgErr Description(const Access& at) {
    return at.Give(TextOf(at.vi.Settings().description));
}
// Shared by the texts that programs may change. Clones can be read but not written.
MgErr ChangeText(const Access& at, AutoDSHandle<LStrHandle>* text) {
    if (at.IsRead()) return at.Give(TextOf(*text));
    if (at.vi.IsClone()) return kErrNotSupported;
    // Presents the VI's own handle as a string value, so SetString can change that handle in
    // place.
    return QXDataPtr{GetStringTDR(), text->Var()}.SetString(at.TakeText());
}
MgErr HelpTag(const Access& at) {
    return ChangeText(at, &at.vi.Settings().helpTag);
}
MgErr HelpDocument(const Access& at) {
    return ChangeText(at, &at.vi.Settings().helpDocument);
}
MgErr HelpFile(const Access& at) {
    if (at.IsRead()) return at.GivePath(at.vi.Settings().helpPath);
    if (!at.HasPath()) return kErrBadArg;
    if (at.vi.IsClone()) return kErrNotSupported;
    const Path path = *static_cast<const Path*>(at.entry.data);
    // A path without any parts clears the help path.
    return SetHelpPath(at.vi, PathRef(path).Depth() ? path : nullptr);
}
MgErr HelpFlagA(const Access& at) {
    if (at.IsRead()) return at.Give(at.vi.Settings().helpFlagA != 0);
    at.vi.Settings().helpFlagA = at.TakeBool();
    return kErrNone;
}
MgErr HelpFlagB(const Access& at) {
    if (at.IsRead()) return at.Give(at.vi.Settings().helpFlagB != 0);
    at.vi.Settings().helpFlagB = at.TakeBool();
    return kErrNone;
}

MgErr SetTitle(VirtualInstrument& vi, const std::string& text) {
    // A Pascal string: one byte for the length, then at most 255 bytes of text. MBCutLength
    // shortens a longer text without splitting a character of several bytes.
    uint8_t title[256];
    title[0] = static_cast<uint8_t>(MBCutLength(text.data(), text.size(), 255));
    std::memcpy(title + 1, text.data(), title[0]);
    return SetVITitle(vi, title);
}
MgErr Title(const Access& at) {
    if (!at.IsRead()) return SetTitle(at.vi, at.TakeText());
    const ConstPStr own = at.vi.GetTitle();
    // Skips the length byte. A VI without its own title shows its display name, so a read always
    // has an answer.
    return at.Give(own ? std::string(reinterpret_cast<const char*>(own) + 1, own[0]) : GetVIDisplayName(&at.vi));
}
MgErr HasOwnTitle(const Access& at) {
    if (at.IsRead()) return at.Give(at.vi.GetTitle() != nullptr);
    // False removes the VI's own title. True keeps one that exists, and otherwise makes one from
    // the display name.
    if (!at.TakeBool()) return SetVITitle(at.vi, nullptr);
    return at.vi.GetTitle() ? MgErr{kErrNone} : SetTitle(at.vi, GetVIDisplayName(&at.vi));
}

// References, states and kinds.

MgErr Reservation(const Access& at) {
    if (at.IsRead()) return at.Give(uint32_t{at.ref.GetReservation()});
    return at.ref.SetReservation(static_cast<VIRef::Reservation>(at.TakeNumber()));
}
MgErr Refnum(const Access& at) {
    return at.Give(at.ref.refnum);
}
MgErr ExecState(const Access& at) {
    const uint32_t state = at.vi.GetExecState();
    // A reference can also raise the state, so a VI counts as running when only the reference says
    // so.
    const bool runs = state & kVIRuns || at.ref.GetFlags() & VIRef::kRaisedExecState;
    // Running gives 2, other states above kVIIsIdle give 3, and the remaining ones are told as
    // they are.
    return at.Give(runs ? 2 : state > kVIIsIdle ? 3 : state);
}
MgErr Kind(const Access& at) {
    // The index is the internal kind, and the value is what programs get. For example, kind 4
    // gives 3 and kind 11 gives 4. Kinds past the end give 0, the same as those without a number
    // of their own.
    static constexpr uint8_t kKinds[kVITypes] = {0, 0, 1, 0, 3, 0, 2, 0, 0, 0, 6, 4, 7, 8, 9, 0};
    const uint16_t kind = at.ref.VI()->GetKind();
    return at.Give(uint32_t{kind < kVITypes ? kKinds[kind] : uint8_t{0}});
}
MgErr ControlKind(const Access& at) {
    if (at.vi.GetKind() != kControlVI) return at.Give(0u);
    // The strict flag is tested first, so it decides when both flags are set. The answers are 3, 2
    // and 1, and 0 above for VIs that aren't controls.
    return at.Give(at.vi.flags & viStrictTypeDef ? 3u : at.vi.flags & viTypeDef ? 2u : 1u);
}
MgErr Priority(const Access& at) {
    const uint16_t priority = at.vi.Settings().priority;
    // Stored priorities 0 to 4 are told as 1 to 5. A subroutine is told as 6 whatever is stored,
    // and a number out of range as 0.
    return at.Give(at.vi.flags & viSubroutine ? 6u : priority <= 4 ? priority + 1u : 0u);
}
MgErr ExecSystem(const Access& at) {
    const int32_t system = at.vi.Settings().execSystem;
    // Stored -1 is told as 7, and 0 to 5 as 1 to 6. Subroutines and other numbers give 0.
    return at.Give(at.vi.flags & viSubroutine ? 0u : system == -1 ? 7u : system >= 0 && system <= 5 ? system + 1u : 0u);
}
MgErr Application(const Access& at) {
    if (!at.ref.owner) return kErrGeneric;
    // Each read makes a reference through NewAppRef, and 0 from it means that none could be made.
    const uint32_t refnum = NewAppRef(*at.ref.owner);
    return refnum ? at.Give(refnum) : MgErr{kErrNoMemory};
}
MgErr PanelRef(const Access& at) {
    uint32_t refnum = 0;
    // The panel is used without a test, because the rows of this property and the next one ask for
    // a loaded panel.
    const MgErr err = GetObjRefnum(at.Panel()->root, 0, -1, 0, nullptr, &refnum);
    return err ? err : at.Give(refnum);
}
// The panel itself as a control, for programs that know it as one.
MgErr PanelControlRef(const Access& at) {
    uint32_t refnum = 0;
    const MgErr err = GetObjRefnum(at.Panel()->root, 4, 0, 0, nullptr, &refnum);
    return err ? err : at.Give(refnum);
}
MgErr LibraryRef(const Access& at) {
    const QXLibrary* const library = GetOwningLibrary(at.vi);
    uint32_t refnum = 0;
    // A VI without a library isn't an error here: the program gets the reference number 0.
    const MgErr err = library && at.ref.owner
                          ? OpenLibraryRefnum(const_cast<AppRefCore&>(*at.ref.owner), *library, &refnum)
                          : MgErr{kErrNone};
    // Given before the error is returned, so the program's value is set in both cases.
    at.Give(refnum);
    return err;
}
MgErr IsInPackedLibrary(const Access& at) {
    return at.Give(QXLibpGetOwningPackedLibraryOfVI(at.vi) != nullptr);
}
MgErr No(const Access& at) {
    return at.Give(false);
}
MgErr CloneName(const Access& at) {
    // Only a clone has this name. Asking the original is an error.
    return at.vi.IsClone() ? at.Give(GetVIDisplayName(&at.vi)) : MgErr{kErrBadArg};
}
MgErr KeptOpen(const Access& at) {
    // References that keep VIs open for programs. They are found by number and are valid as long as the VI exists.
    static auto& kept = *new std::map<VirtualInstrument*, uint32_t>;
    VirtualInstrument* const vi = at.ref.VI();
    const auto found = kept.find(vi);
    // An entry counts only while its reference can still be resolved. One that was left behind by
    // a VI that is gone is ignored, even if a new VI has the same address.
    const bool isKept = found != kept.end() && ResolveVIRef(found->second);
    // The property has the opposite sense of the list: true tells that no reference is kept.
    if (at.IsRead()) return at.Give(!isKept);
    // Nothing to change. This also prevents a second reference for a VI that is already kept.
    if (at.TakeBool() == !isKept) return kErrNone;
    if (isKept) {
        // Copied first, since erasing makes the iterator invalid.
        const uint32_t refnum = found->second;
        kept.erase(found);
        return VIRefRelease(refnum);
    }
    OpenRequest open;
    if (const MgErr err = OpenVIRefCore(*vi, open)) return err;
    // Also replaces an old entry whose number no longer resolves.
    kept[vi] = open.ref->refnum;
    return kErrNone;
}

MgErr Signature(const Access& at) {
    constexpr uint32_t kFirstSignature = 576;
    // 576 asks for the signature with index 0, and the other row that leads here, 617, for the one
    // with index 1.
    const QXGuidType& signature = GetVISignature(at.vi, at.entry.id == kFirstSignature ? 0 : 1);
    // The raw bytes of the signature as a string, not a readable form of them.
    return at.Give(std::string(reinterpret_cast<const char*>(&signature), sizeof signature));
}
MgErr Version(const Access& at) {
    return at.Give(at.vi.Settings().savedVersion);
}
MgErr Zero(const Access& at) {
    return at.Give(0u);
}

// The VI's callees and callers.

// False for members that a packed library keeps for itself.
bool IsShownToPrograms(const VirtualInstrument* vi) {
    return vi->GetKind() != kPxCallerVI && vi->GetKind() != kPxCalleeVI && !QXLibpVIIsNotExported(*vi);
}
MgErr Relatives(const Access& at) {
    enum : uint32_t { kCallers = 544, kCallees = 545, kCalleePaths = 640, kCallerPaths = 641, kInlined = 693 };
    const uint32_t id = at.entry.id;
    const VISettingsRecord& settings = at.vi.Settings();
    // 544 and 641 take the callers, 545 and 640 the callees, and 693 the callees that are compiled
    // in.
    std::vector<VirtualInstrument*> all = id == kInlined                         ? GetInlineCallees(at.vi)
                                          : id == kCallers || id == kCallerPaths ? settings.callers.All()
                                                                                 : settings.callees.All();
    std::erase_if(all, [](const VirtualInstrument* vi) { return !IsShownToPrograms(vi); });
    // Both lists are filled in the same order, so an index means the same VI in the names and in
    // the paths. Which one is given depends on the number.
    std::vector<std::string> names;
    std::vector<Path> paths;
    for (const VirtualInstrument* const vi : all) {
        names.push_back(GetVIDisplayName(vi));
        paths.push_back(vi->Identity().GetPath());
    }
    const QXDataPtr array{at.entry.type, at.entry.data};
    return id == kCalleePaths || id == kCallerPaths ? GivePaths(array, paths) : GiveTexts(array, names);
}
MgErr LibraryVersion(const Access& at) {
    constexpr uint32_t kWithOwnError = 694;
    const QXLibrary* const library = GetOwningLibrary(at.vi);
    // 659 and 694 give the same version and differ only in the error for a VI without a library.
    if (!library) return at.entry.id == kWithOwnError ? kErrOfNoLibrary : MgErr{kErrBadArg};
    const uint16_t* const v = library->version;
    return at.Give({v[0], v[1], v[2], v[3]});
}

// The VI's memory.

bool IsExecuting(const DataSpace& space) {
    const VirtualInstrument* const vi = space.Header()->vi;
    // A data space without a VI in its header counts as not executing.
    return vi && vi->GetExecState() > kVIIsIdle;
}
MgErr DataSize(const Access& at) {
    uint64_t bytes = 0;
    for (const DataSpace* one = at.vi.Execution().DataBlock(); one; one = one->NextParallel()) {
        // One executing data space ends the sum. The program then gets 0 with the error and not a
        // partial size.
        if (IsExecuting(*one)) {
            at.Give(0u);
            return kErrNotInThisState;
        }
        bytes += GetProgramMemory(*one, true).Total();
    }
    // Summed in 64 bits and capped, so that a larger sum gives the highest 32-bit number and
    // doesn't wrap around to a small one.
    return at.Give(static_cast<uint32_t>(std::min<uint64_t>(bytes, UINT32_MAX)));
}
MgErr CountDataSpaces(const Access& at) {
    uint32_t count = 0;
    for (const DataSpace* one = at.vi.Execution().DataBlock(); one; one = one->NextParallel(), count++)
        if (IsExecuting(*one)) {
            // Unlike DataSize, the count so far is given with the error: if the third data space
            // executes, the answer is 2.
            at.Give(count);
            return kErrNotInThisState;
        }
    return at.Give(count);
}

MgErr PanelSize(const Access& at) {
    const ObjectHeap* const panel = at.vi.GetFPHeap();
    return at.Give(panel ? static_cast<uint32_t>(std::min<size_t>(ObjHeapSize(panel), UINT32_MAX)) : 0u);
}
// The size of the code, and how well it is compiled. Only compilers can read that from the code.
MgErr CodeFacts(const Access& at) {
    // The program belongs to the master, so a clone answers like its original.
    const VIProgram* const program = at.vi.GetMasterVI()->Program();
    // With code the facts exist but only editors can tell them. Without code there is nothing to
    // tell in this state.
    return program && program->block ? kErrNotServed : MgErr{kErrNotInThisState};
}

// The profile that the code counts. Its settings are a number and five Booleans.
MgErr ProfileSettings(const Access& at) {
    const VIProgram* const program = at.vi.GetMasterVI()->Program();
    const QXDataPtr value{at.entry.type, at.entry.data};
    CodeProfile* const profile = program ? program->profile.get() : nullptr;
    constexpr int32_t kFlags = 5;
    // The shape is checked in full before anything is read or changed: six elements, of which
    // those after the first are Booleans. The loops below rely on it for their casts.
    if (!profile || !value.type.IsCluster() || value.type.NumElts() != 1 + kFlags) return kErrBadArg;
    for (uint32_t i = 1; i <= kFlags; i++)
        if (!GetEltTDR(value.type, i).IsBoolean()) return kErrBadArg;
    // The same walk serves both directions: a read copies the profile into the cluster, a write
    // copies the cluster into the profile.
    if (at.IsRead())
        value.Element(0).SetInt32(static_cast<int32_t>(profile->timeKind));
    else
        profile->timeKind = static_cast<uint32_t>(value.Element(0).GetInt32());
    for (int32_t i = 0; i < kFlags; i++) {
        auto& flag = *static_cast<uint8_t*>(value.Element(1 + i).data);
        if (at.IsRead())
            flag = profile->flags[i];
        else
            profile->flags[i] = flag;
    }
    return kErrNone;
}
MgErr ProfileResults(const Access& at) {
    DataSpace* const target = at.ref.Target();
    // Results belong to a data space, so a reference without a target can't give any.
    return target ? GetProfileResults(target->Header(), {at.entry.type, at.entry.data}) : MgErr{kErrBadArg};
}

// The panel and its window.

MgErr PanelIsOpen(const Access& at) {
    // A panel counts as open when it has a window here or when a remote viewer sees it.
    const bool isOpen = at.Window() || ViewerSeesDynamicPanel(at.vi);
    if (at.IsRead()) return at.Give(isOpen);
    // Asking for the present state does nothing, so an open panel isn't opened again.
    if (at.TakeBool() == isOpen) return kErrNone;
    // The viewer is told first, for opening and for closing. The answer then goes into the
    // decision about opening the panel here.
    const bool isSeen = ShowDynamicPanelToViewer(at.vi, !isOpen, at.program);
    if (!isOpen) {
        if (OpenPanelOrLeaveItToViewer(at.vi, true, isSeen)) return kErrNone;
        // The text is added only when the panel couldn't be loaded, and only for callers that want
        // one. The error number is the same either way.
        if (!at.vi.GetFPHeap() && at.errorText) AddServerText(at.errorText, kTextNoPanel, {PlaceOfVI(at.vi)});
        return kErrNoPanel;
    }
    // A panel that only a viewer sees has no window here to close.
    if (at.Window()) ClosePanel(at.vi.GetFPHeap());
    return kErrNone;
}
MgErr IsFrontWindow(const Access& at) {
    const WindHandle window = at.Window();
    if (at.IsRead()) return at.Give(window && WActiveDocWind(0) == window);
    // Writing false changes nothing, as does a write to a panel without a window.
    if (window && at.TakeBool()) WBringToFront(window);
    return kErrNone;
}
MgErr WindowParts(const Access& at) {  // the parts that a panel's window draws itself, of which nothing is kept
    // Both answers are errors. They only tell whether the panel is loaded.
    return at.vi.GetFPHeap() ? kErrNoWindowPart : kErrPanelNotOpen;
}
MgErr PanelIsLoaded(const Access& at) {
    return at.Give(at.vi.GetFPHeap() != nullptr);
}
MgErr WindowState(const Access& at) {
    const WindHandle window = at.Window();
    if (at.IsRead()) {
        // Indexed by the window system's state, 0 to 3. Without a window, or with another state,
        // the panel is told as closed.
        static constexpr PanelWindowState kStates[] = {kPanelNormal, kPanelHidden, kPanelMinimized, kPanelMaximized};
        const int32_t state = window ? WGetWindowState(window) : 0;
        return at.Give(uint32_t{window && state >= 0 && state <= 3 ? kStates[state] : kPanelClosed});
    }
    // A closed panel can't be opened by this property. Even writing the closed state gives this
    // error when there is no window.
    if (!window) return kErrPanelHasNoWindow;
    const auto state = static_cast<PanelWindowState>(at.TakeNumber());
    if (state == kPanelClosed) {
        // The same order as in PanelIsOpen: first the viewer, then the window.
        ShowDynamicPanelToViewer(at.vi, false, at.program);
        ClosePanel(at.vi.GetFPHeap());
        return kErrNone;
    }
    return SetPanelWindowState(at.vi, state, IsOnScreen(state), at.program);
}
// Whether the panel is in the middle of the screen while the program runs, or as large as the screen.
MgErr RunTimePlace(const Access& at) {
    constexpr uint32_t kIsMaximized = 510;
    // Serves 510 and 511, which share one field: switching one on replaces the other.
    OHExtension& panel = *at.Panel();
    const RunTimePosition type = at.entry.id == kIsMaximized ? kRunMaximized : kRunCentered;
    if (at.IsRead()) return at.Give(panel.pRuntimeType == type);
    panel.pRuntimeType = at.TakeBool() ? type : kRunAsItIs;
    const WindHandle window = at.Window();
    // Without a window the choice is only stored.
    if (!window) return kErrNone;
    if (type == kRunCentered && at.TakeBool()) CenterOnItsScreen(window);
    if (type == kRunMaximized && at.TakeBool()) MaximizeOnScreenForRun(at.vi.GetFPHeap());
    // Only the switch for the maximized place restores the window, and only if the window is
    // maximized at this moment.
    if (type == kRunMaximized && !at.TakeBool() && WIsMaximized(window)) WSetWindowState(window, kNormalWindow, 0);
    return kErrNone;
}
// Whether an idle panel may have a window for editing. This engine has no such windows: it only keeps the answer until
// the panel closes.
MgErr EditsWhileIdle(const Access& at) {
    // A pointer into the heap's own flags, so the assignment below changes them directly. The bit
    // means the opposite of the property.
    uint32_t& flags = *ObjHeapFlagsPtr(at.vi.GetFPHeap());
    if (at.IsRead()) return at.Give(!(flags & kRunWindowWhileIdle));
    flags = at.TakeBool() ? flags & ~kRunWindowWhileIdle : flags | kRunWindowWhileIdle;
    return kErrNone;
}
MgErr ScrollBars(const Access& at) {
    Pane* const pane = GetTopLeftPane(at.vi.GetFPHeap());
    if (!pane) return kErrGeneric;
    // True if at least one of the two bars always shows.
    if (at.IsRead())
        return at.Give(GetPaneScrollbarMode(pane, false) == kBarAlways ||
                       GetPaneScrollbarMode(pane, true) == kBarAlways);
    // False doesn't remove the bars for good, but leaves them for editing.
    const PaneScrollbarMode mode = at.TakeBool() ? kBarAlways : kBarWhileEdited;
    // Setting the first bar can delete the pane. The watcher tells whether it still exists before
    // the second bar is set.
    const ObjWatcher lives(pane);
    SetPaneScrollbarMode(pane, mode, false);
    if (lives) SetPaneScrollbarMode(pane, mode, true);
    return kErrNone;
}
MgErr Origin(const Access& at) {
    Pane* const pane = GetTopLeftPane(at.vi.GetFPHeap());
    if (!pane) return kErrGeneric;
    // Programs see the origin with the opposite sign: a pane origin of -30 is told as 30.
    if (at.IsRead()) return at.Give({-pane->origin.h, -pane->origin.v});
    // ScrollPane takes a distance, vertical first. The present origin has the opposite sign, so
    // adding it gives the difference: with a pane origin of -30, writing 50 scrolls by 20.
    ScrollPane(pane, at.Part(1) + pane->origin.v, at.Part(0) + pane->origin.h, kScrollAnywhere);
    return kErrNone;
}
MgErr Transparency(const Access& at) {
    OHExtension& panel = *at.Panel();
    if (at.IsRead()) return at.Give(uint32_t{panel.pctTransparent});
    const int32_t percent = at.TakeNumber();
    // Tested before the number is cut to one byte, where 256 would become 0.
    if (percent < 0 || percent > 100) return kErrBadArg;
    panel.pctTransparent = static_cast<uint8_t>(percent);
    return kErrNone;
}
// The frame that the window has around the panel, or will have.
uint16_t FrameOf(const Access& at) {
    // An open window has its frame in winFlags. For a closed panel the frame is computed as it
    // would be on opening.
    return at.Window() ? at.Panel()->winFlags : ComputeWindowLook(at.vi.GetFPHeap()).frame;
}
// The bounds as programs know them: left, top, right, bottom. Those of the panel are its content, in screen
// coordinates.
Rect PlaceOf(const Access& at, bool isPanel) {
    const OHExtension& panel = *at.Panel();
    const WindHandle window = at.Window();
    const uint16_t frame = FrameOf(at);
    Rect place = ContentToWindowRect(frame, panel.pBounds, true);
    // An open window tells its place itself, which replaces the computed one. Otherwise the
    // rectangle moves by the distance between the panel's stored corner and its bounds: origin.h
    // 100 and left 20 shift it by 80.
    if (window)
        WGetContentRect(window, &place);
    else  // the place where the window will open
        DOffsetRect(&place, int16_t(panel.origin.h - panel.pBounds.left), int16_t(panel.origin.v - panel.pBounds.top));
    // Takes the frame's parts off again, which leaves the panel's content alone.
    if (isPanel) return WindowToContentRect(frame, place, true);
    Rect shell;
    // The shell is what the system draws around the content. Its widths widen the rectangle on the
    // four sides: a content top of 100 and a shell top of 25 give 75.
    WGetShellRect(window ? WGetStyle(window) : at.vi.windowKind, &shell);
    return {int16_t(place.top - shell.top), int16_t(place.left - shell.left), int16_t(place.bottom + shell.bottom),
            int16_t(place.right + shell.right)};
}
// The screen with the window; for a closed panel the screen on which it will open.
MgErr Monitor(const Access& at) {
    const WindHandle window = at.Window();
    Rect from, to, place = PlaceOf(at, true);
    Point centre;
    // A panel that lies across two screens belongs to the one with its centre. This is used only
    // for closed panels, since an open window is asked directly.
    RectCentroid(&place, &centre);
    int16_t now = 1;
    window ? now = ScreenOfWindow(window) : WScreenIndexOfPoint(centre, &now);
    if (at.IsRead()) return at.Give(uint32_t(now));
    const int32_t wanted = at.TakeNumber();
    int32_t depth;
    // Comes before the checks, so writing back the present number always succeeds.
    if (wanted == now) return kErrNone;
    // The range is tested first, so WGetScreenInfo gets only numbers of screens that exist. The
    // same call fills in the bounds of the new screen.
    if (wanted < 1 || wanted > WScreenCount() || WGetScreenInfo(int16_t(wanted), &to, &depth)) return kErrBadArg;
    WGetScreenInfo(now, &from, &depth);
    // PlaceOf gave the panel's area inside the frame. An open window is moved by the corner of its
    // whole content, so that is read here.
    if (window) WGetContentRect(window, &place);
    const Point corner = {place.top, place.left};
    // Keeps the distance from the screen's corner: going from a screen at left 0 to one at left
    // 1920, a corner at 100 moves to 2020.
    Point moved = {int16_t(corner.v + to.top - from.top), int16_t(corner.h + to.left - from.left)};
    // The other screen may be smaller.
    if (DPtInRect(PackPoint(corner), &from) && !DPtInRect(PackPoint(moved), &to)) DMapPt(&(moved = corner), &from, &to);
    // A closed panel only has its stored place changed, and the window will open there.
    if (window)
        WMove(window, moved.h, moved.v);
    else
        PlaceClosedPanel(at.vi.GetFPHeap(), moved);
    return kErrNone;
}
MgErr Bounds(const Access& at) {
    constexpr uint32_t kPanelBounds = 556;
    const bool isPanel = at.entry.id == kPanelBounds;
    ObjectHeap* const heap = at.vi.GetFPHeap();
    const bool isInSubpanel = HeapGetTop(heap) != heap;  // then its place in the window around is told, and never set
    // This is the base for reads, and for writes the bounds from which the space around the
    // content is measured.
    const Rect now = isInSubpanel ? GetPanelArea(heap, false) : PlaceOf(at, isPanel);
    if (at.IsRead()) return at.Give({now.left, now.top, now.right, now.bottom});
    constexpr int32_t kLargest = 30000;
    OHExtension& panel = *at.Panel();
    // The least size comes from the panes and the panel together, and the new size is held above
    // it.
    const Point least = LeastPanelSize(heap, PaneHierCalcSizeRestrictions(GetPaneHierarchy(heap), false));
    // The inner minimum keeps the lower limit from passing the upper one, which std::clamp
    // requires. With a least size of 100, 20 becomes 100 and 40000 becomes 30000.
    const auto fit = [=](int32_t size, int32_t smallest) {
        return std::clamp(size, std::min(smallest, kLargest), kLargest);
    };
    // The space between the window's bounds and the panel's content stays the same.
    const Rect content = PlaceOf(at, true);
    // Left, top, right and bottom in that order. For the panel's bounds these are 0, because both
    // rectangles are then the same. For a window that begins 8 to the left of its content, the
    // first is 8.
    const int32_t more[] = {content.left - now.left, content.top - now.top, now.right - content.right,
                            now.bottom - content.bottom};
    // Programs give the outer bounds, so the space around the content is taken off: a width of 400
    // with 8 on each side leaves 384.
    const int32_t wantedWidth = at.Part(2) - at.Part(0) - more[0] - more[2];
    const int32_t wantedHeight = at.Part(3) - at.Part(1) - more[1] - more[3];
    const int32_t width = fit(wantedWidth, least.h);
    const int32_t height = fit(wantedHeight, least.v);
    // Rectangles have 16-bit sides, so larger numbers stop at the limits and don't wrap around.
    const auto pin = [](int32_t v) { return int16_t(std::clamp(v, INT16_MIN, INT16_MAX)); };
    const int32_t left = at.Part(0) + more[0], top = at.Part(1) + more[1];
    // Built from the wanted corner and the limited size, so limiting the size moves the right and
    // bottom sides and never the corner.
    const Rect wanted = {pin(top), pin(left), pin(top + height), pin(left + width)};
    const Rect whole = ContentToWindowRect(FrameOf(at), wanted, true);
    if (const WindHandle window = at.Window()) {
        // The window takes the whole rectangle with its frame, while a closed panel below takes
        // only its content.
        WSize(window, &whole, 0, 0);
    } else {
        PlaceClosedPanel(heap, {wanted.top, wanted.left});
        // Keeps the corner of the stored bounds, which are in the panel's own coordinates, and
        // changes only the size. The place on the screen is set by PlaceClosedPanel.
        Rect bounds = panel.pBounds;
        bounds.right = pin(bounds.left + width);
        bounds.bottom = pin(bounds.top + height);
        SetHeapPanelBounds(at.vi.GetFPHeap(), bounds);
    }
    // The bounds have been set by now even if a limit was applied. The error tells the program
    // that the size isn't the one it wanted.
    return width == wantedWidth && height == wantedHeight ? MgErr{kErrNone} : MgErr{kErrBadArg};
}
// The least size of the panel: its height in the upper half, its width in the lower one.
MgErr LeastSize(const Access& at) {
    Point& least = at.Panel()->minPanelSize;
    // A height of 200 and a width of 300 give 200 * 65536 + 300 = 13107500.
    if (at.IsRead()) return at.Give(uint32_t{uint16_t(least.v)} << 16 | uint16_t(least.h));
    const auto packed = static_cast<uint32_t>(at.TakeNumber());
    // Each half is capped at 32767, because a larger one would become negative in 16 bits.
    const auto side = [](uint32_t half) { return int16_t(std::min(half & 0xFFFF, uint32_t{INT16_MAX})); };
    least = {side(packed >> 16), side(packed)};
    // An open window has to learn the new limit at once.
    if (at.Window()) UpdatePanelWindowLimits(at.vi.GetFPHeap());
    return kErrNone;
}
// The look of the window while the program runs: a normal window, a dialog, a palette, or the only window that takes
// input.
MgErr Appearance(const Access& at) {
    // kOwnBits are the bits that the looks control, and kLooks has the bits for each look. Its
    // first place is unused, since looks count from 1.
    constexpr uint16_t kOwnBits = 0x603, kLooks[] = {0, 0, 0x602, 0x202, 0x1};
    const uint16_t kind = at.vi.windowKind;
    // Tested in this order because the bits overlap: 0x1 gives 4, then 0x400 together with 0x2
    // gives 2, then 0x2 alone gives 3, and the rest give 1. So 0x602 reads as 2 and 0x202 as 3.
    if (at.IsRead()) return at.Give(kind & 0x1 ? 4u : (kind & 0x402) == 0x402 ? 2u : kind & 0x2 ? 3u : 1u);
    const int32_t look = at.TakeNumber();
    if (look < 1 || look > 4) return kErrBadArg;
    // Bits outside kOwnBits stay: 0x60C with look 3 first becomes 0x00C and then 0x20E. Going
    // through SetVIFlagWord also refreshes the window and changes the clones.
    SetVIFlagWord(at.vi, uint16_t((kind & ~kOwnBits) | kLooks[look]), VIWord::kWindowKind);
    return kErrNone;
}

MgErr RunTimeMenu(const Access& at) {
    if (!at.HasPath()) return kErrBadArg;
    auto* const path = static_cast<Path*>(at.entry.data);
    // Path variables are passed by address for a read, so that the function can fill them, and by
    // value for a write.
    return at.IsRead() ? GetVIRunTimeMenuPath(&at.vi, path) : SetVIRunTimeMenuPath(&at.vi, *path);
}

// Switches, each a bit of one of the VI's words.

// Whether a switch can be written, or which error that gives.
enum class Write : uint8_t { kYes, kReadOnly, kNotServed, kBad };
// A switch may cover several bits: it reads as on when one of them is set, and a write sets or
// clears them together. For an inverted switch, a set bit means off.
struct Switch {
    uint16_t id;
    VIWord word;
    uint32_t bits;
    Write write = Write::kYes;
    bool isInverted = false;
};
// Must stay sorted by number, as Find searches by halves. Two numbers can share bits: 507 covers
// 0x30, and 583 and 584 each have one half of it.
constexpr Switch kSwitches[] = {
    {505, VIWord::kWindowKind, 0x4},
    {506, VIWord::kWindowKind, 0x8},
    {507, VIWord::kWindowKind, 0x30},
    {508, VIWord::kWindowFlags, 0x80, Write::kYes, true},
    {509, VIWord::kWindowFlags, 0x100},
    {513, VIWord::kWindowFlags, 0x10},
    {514, VIWord::kWindowFlags, 0x8},
    {515, VIWord::kHiddenButtons, 0x1, Write::kYes, true},
    {516, VIWord::kHiddenButtons, 0x20, Write::kYes, true},
    {517, VIWord::kHiddenButtons, 0x80, Write::kYes, true},
    {518, VIWord::kInstrState, 0x200, Write::kNotServed},
    {520, VIWord::kWindowKind, 0x1},
    {521, VIWord::kFlags, 0x400, Write::kNotServed},
    {522, VIWord::kFlags, 0x8000},
    {523, VIWord::kFlags, 0x40},
    {524, VIWord::kFlags, 0x4000, Write::kNotServed},
    {525, VIWord::kFlags, 0x1000020, Write::kNotServed},
    {550, VIWord::kInstrState, 0x20},
    {551, VIWord::kInstrState, 0x8000},
    {555, VIWord::kFlags, 0x1000, Write::kNotServed},
    {575, VIWord::kWindowFlags, 0x400},
    {577, VIWord::kFlags2, 0x10000000, Write::kNotServed},
    {581, VIWord::kWindowKind, 0x2},
    {583, VIWord::kWindowKind, 0x20},
    {584, VIWord::kWindowKind, 0x10},
    {600, VIWord::kFlags2, 0x2},
    {611, VIWord::kFlags2, 0x80000000},
    {612, VIWord::kFlags2, 0x4},
    {619, VIWord::kFlags3, 0x2000000},
    {620, VIWord::kFlags3, 0x4000000},
    {622, VIWord::kFlags2, 0x10},
    {628, VIWord::kWindowKind, 0x40},
    {643, VIWord::kFlags, 0x4000000},
    {644, VIWord::kFlags2, 0x4000000},
    {646, VIWord::kFlags3, 0x40000, Write::kBad},
    {648, VIWord::kFlags, 0x80, Write::kBad, true},
    {680, VIWord::kFlags2, 0x400, Write::kNotServed, true},
    {684, VIWord::kFlags2, 0x2000, Write::kYes, true},
    {700, VIWord::kFlags2, 0x4000},
    {705, VIWord::kFlags5, 0x8, Write::kNotServed},
};
MgErr AccessSwitch(const Access& at, const Switch& its) {
    const uint64_t word = GetVIFlagWord(at.vi, its.word);
    // The comparison flips the answer for inverted switches: with 0x80 set in the window flags,
    // 508 reads as false.
    const bool isOn = bool(word & its.bits) != its.isInverted;
    constexpr uint32_t kIsNumber = 648;
    // 648 is a number for programs, not a Boolean, in agreement with VIPropertyType.
    if (at.IsRead()) return its.id == kIsNumber ? at.Give(uint32_t{isOn}) : at.Give(isOn);
    if (its.write != Write::kYes) return its.write == Write::kBad ? kErrNoProperty : MgErr{kErrNotServed};
    // Ends before SetVIFlagWord, so an unchanged switch causes no refresh and no walk over the
    // clones.
    if (at.TakeBool() == isOn) return kErrNone;
    // The buttons of a subroutine never show.
    if (its.word == VIWord::kHiddenButtons && at.vi.flags & viSubroutine) return kErrNone;
    constexpr uint32_t kModal = 0x1, kFloats = 0x2;  // a window is never both
    // For an inverted switch, true clears the bits and false sets them.
    uint64_t now = at.TakeBool() != its.isInverted ? word | its.bits : word & ~uint64_t{its.bits};
    // The bit that was just written wins, and the other one goes: if 581 is switched on while the
    // word has 0x1, 0x3 becomes 0x2.
    if (its.word == VIWord::kWindowKind && (now & (kModal | kFloats)) == (kModal | kFloats))
        now &= ~uint64_t{(kModal | kFloats) & ~its.bits};
    SetVIFlagWord(at.vi, now, its.word);
    constexpr uint32_t kKeepsNothing = 619;
    // Only switching 619 off has this further step, and its error is then the result of the write.
    return its.id == kKeepsNothing && !at.TakeBool() ? PreserveData(&at.vi) : MgErr{kErrNone};
}

MgErr LogFile(const Access& at) {
    // Other kinds of VIs have no log file. A read gives them an empty path, while a write is an
    // error.
    if (!IsStandardLikeVI(at.vi.GetKind())) return at.IsRead() ? at.GivePath(nullptr) : MgErr{kErrBadArg};
    if (!at.HasPath()) return kErrBadArg;
    if (!at.IsRead()) return SetLogPath(at.vi, *static_cast<const Path*>(at.entry.data));
    return GetLogPath(at.vi, static_cast<Path*>(at.entry.data));
}

// Switches for printing.

struct PrintSwitch {
    uint16_t id;
    // A pointer to a member, so one function can serve switches that are in different words of the
    // record.
    uint32_t PrintRecord::*word;
    uint32_t bit;
};
// Sorted by number along the lines, from left to right, for the search in Find.
constexpr PrintSwitch kPrintSwitches[] = {
    {587, &PrintRecord::options, kPageHeaders},        {588, &PrintRecord::options, kScalesToFit},
    {590, &PrintRecord::headerItems, kHeaderName},     {592, &PrintRecord::headerItems, kHeaderPrinted},
    {593, &PrintRecord::headerItems, kHeaderModified}, {594, &PrintRecord::headerItems, kHeaderPage},
    {595, &PrintRecord::headerItems, kHeaderIcon},     {596, &PrintRecord::headerItems, kHeaderPath},
    {610, &PrintRecord::options, kPrintOption40000},
};
MgErr AccessPrintSwitch(const Access& at, const PrintSwitch& its) {
    uint32_t word = 0;
    // The bit is passed first as the mask of what may change, and then as its new value. The other
    // bits of the word are left as they are.
    if (!at.IsRead()) return SetPrintWord(at.vi, its.word, its.bit, at.TakeBool() ? its.bit : 0);
    const MgErr err = GetPrintWord(at.vi, its.word, &word);
    return err ? err : at.Give((word & its.bit) != 0);
}
MgErr PrintOrientation(const Access& at) {
    uint32_t landscape = 0;
    // The mask has each bit set, so the number replaces the whole word.
    if (!at.IsRead()) return SetPrintWord(at.vi, &PrintRecord::landscape, ~uint32_t{0}, uint32_t(at.TakeNumber()));
    const MgErr err = GetPrintWord(at.vi, &PrintRecord::landscape, &landscape);
    return err ? err : at.Give(landscape);
}
// The margins as a cluster: top, left, bottom, right, and whether they are in centimeters.
MgErr PrintMarginsOf(const Access& at) {
    const QXDataPtr cluster = at.Value();
    // Arrays are refused on their own, since the code below expects the elements of a cluster with
    // different types.
    if (!cluster.type || cluster.type.IsArray() || cluster.type.NumElts() < 5) return kErrBadArg;
    PrintMargin margins = {};
    // The order is that of the cluster's elements, and the loop below depends on it.
    float* const sides[] = {&margins.top, &margins.left, &margins.bottom, &margins.right};
    QXDataPtr unit = cluster.Element(4);
    if (at.IsRead()) GetPrintMargin(&at.vi, &margins);
    // One loop for both directions. GetDouble and SetDouble work by the type of the element, so
    // the sides needn't be of one fixed kind of number.
    for (int32_t i = 0; i < 4; i++) {
        QXDataPtr side = cluster.Element(i);
        if (at.IsRead()) {
            side.SetDouble(double{*sides[i]});
        } else {
            *sides[i] = static_cast<float>(side.GetDouble());
        }
    }
    if (!at.IsRead()) {
        margins.isCentimetres = unit.type.IsBoolean() ? *static_cast<uint8_t*>(unit.data) : unit.GetInt32() != 0;
        // The margins are set in one call after the five elements have been taken, so the VI never
        // has half of them.
        return SetPrintMargin(&at.vi, &margins);
    }
    // The unit may be a Boolean or a number, and it is answered in the form that the program uses.
    if (unit.type.IsBoolean()) {
        *static_cast<uint8_t*>(unit.data) = margins.isCentimetres;
    } else {
        unit.SetInt32(margins.isCentimetres);
    }
    return kErrNone;
}

// A number by which programs see whether the terminals have changed.
MgErr PaneChecksum(const Access& at) {
    const uint32_t id = at.entry.id;
    // The number picks the form of the type over which the checksum runs: 614 the old record, 639
    // and 690 the saved form, and the remaining 709 and 710 the form saved alone. One pane can
    // thus have different checksums under different numbers.
    const TypeForm form = id == 614                ? TypeForm::kOldRecord
                          : id == 639 || id == 690 ? TypeForm::kSaved
                                                   : TypeForm::kSavedAlone;
    uint32_t checksum = 0;
    const MgErr err = GetTypeChecksum(at.vi.Settings().conPaneType, form, &checksum);
    return err ? err : at.Give(checksum);
}
// The connector pane's pattern, its variant, the flags and the type code, and for each terminal its flags, its type and
// its name.
MgErr PaneData(const Access& at) {
    const TDImpPtr pane = at.vi.Settings().conPaneType;
    QXDataPtr value = at.Value();
    // A connector pane without terminals is treated as if there were none.
    if (!pane || !pane.IsFunction() || !pane.NumElts()) return kErrGeneric;
    // Three numbers and then the array of terminals. The loop below writes the numbers without
    // checking their types.
    if (!value.type.IsCluster() || value.type.NumElts() != 4) return kErrBadArg;
    const PaneCode code = FunctionPaneInfo(pane);
    const int32_t numbers[] = {code.PatternNumber(), code.Modifier(), kTCFunction | FunctionFlags(pane)};
    for (int32_t i = 0; i < 3; i++) value.Element(i).SetInt32(numbers[i]);
    QXDataPtr terminals = value.Element(3);
    if (!terminals.type.IsArray()) return kErrBadArg;
    // Makes room for the terminals before they are filled one by one.
    MgErr err = terminals.SetArraySize(int32_t(pane.NumElts()));
    for (uint32_t i = 0; !err && i < pane.NumElts(); i++) {
        const QXDataPtr one = terminals.Element(int32_t(i));
        // The array's elements must be clusters of flags, type and name.
        if (!one.type.IsCluster() || one.type.NumElts() != 3) return kErrBadArg;
        QXDataPtr type = one.Element(1);
        one.Element(0).SetInt32(int32_t(FunctionPtabEntry(pane, i)));
        // The type is given as a record of 16-bit words, so the program's element must be an array
        // of such numbers.
        err = IsArrayOfNumbers(type.type, sizeof(int16_t))
                  ? TDRToOldTDHandle(GetEltTDR(pane, i), static_cast<UHandle*>(type.data), true)
                  : MgErr{kErrBadArg};
        // The name follows only when the type could be written. An error ends the loop and leaves
        // the terminals before this one filled.
        if (!err) err = one.Element(2).SetString(PStrToStdString(GetEltTDR(pane, i).GetName()));
    }
    return err;
}
MgErr PaneValue(const Access& at) {  // the default values of the terminals, as one value
    // The answer can have different types from VI to VI, so only a variant can take it.
    if (!at.Value().type.IsVariant()) return kErrBadArg;
    return QxVariant::SetTypedValueInHolder(nullptr, at.vi.Settings().conPaneType,
                                            static_cast<QxVariant**>(at.entry.data));
}
MgErr PaneRecord(const Access& at) {
    // A value without a type is accepted, and the caller then has to provide a handle.
    if (at.entry.type && !IsArrayOfNumbers(at.entry.type, sizeof(uint16_t))) return kErrBadArg;
    return TDRToOldTDHandle(at.vi.Settings().conPaneType, static_cast<UHandle*>(at.entry.data), true);
}

// Addresses, for external code in this process.

MgErr GiveAddress(const Access& at, const void* address) {
    const auto number = reinterpret_cast<uint64_t>(address);
    const TDImpPtr& type = at.entry.type;
    // Only a number of 8 bytes takes the whole address. Other values get its lower 32 bits.
    if (!type || !type.IsNumeric() || type.DataSize() != sizeof number) return at.Give(static_cast<uint32_t>(number));
    std::memcpy(at.entry.data, &number, sizeof number);
    return kErrNone;
}
// The object by which calls through the reference run: the VI's memory, or the reference's caller.
MgErr CallerOfRef(const Access& at) {
    const bool isDirect = at.ref.Options() & kOpenDirect;
    // A direct reference has no separate caller, so the data space on which it works is given.
    return GiveAddress(at, isDirect ? static_cast<const void*>(at.ref.Target()) : at.ref.Caller());
}
MgErr WindowOf(const Access& at) {
    return GiveAddress(at, at.Window());
}
// The type of the connector pane, as a new reference to it in the empty place of the answer.
MgErr PaneType(const Access& at) {
    if (at.entry.type) return kErrBadArg;  // values of programs can't hold a type
    // The place holds no object yet, so the reference is constructed there. An assignment would
    // first try to let go of whatever the bytes hold. The receiver owns the new reference.
    new (at.entry.data) TDImpPtr(at.vi.Settings().conPaneType);
    return kErrNone;
}
MgErr XWindowOf(const Access& at) {
    const WindHandle window = at.Window();
    return at.Give(window ? uint32_t(WGetXWindow(window)) : 0u);
}

// The relations between the terminals of an interface's method: a cluster of the output that stands alone, and an array
// of pairs.
constexpr uint32_t kMethodSignature = 0x69A74000;
MgErr SignatureOfMethod(const Access& at) {
    // The cast relies on AccessVIProperty, which calls this only for a VI that says it is a
    // method.
    auto& method = static_cast<MethodVI&>(at.vi);
    const QXDataPtr value = at.Value();
    if (!value.type.IsCluster() || value.type.NumElts() != 2) return kErrBadArg;
    QXDataPtr lone = value.Element(0), pairs = value.Element(1);
    const TDImpPtr pair = pairs.type.IsArray() ? GetEltTDRFromContainer(pairs.type) : TDImpPtr();
    // The shape is checked before the direction is known, because reading and writing use the same
    // elements.
    if (!lone.type.IsNumeric() || !pair || !pair.IsCluster() || pair.NumElts() != 2) return kErrBadArg;
    if (at.IsRead()) {
        // A method without a signature can be written but not read.
        if (!method.signature) return kErrBadArg;
        const std::vector<MethodSignature::Pair>& all = method.signature->pairs;
        lone.SetInt32(method.signature->lone);
        // The array gets its full size before the pairs go in, each with the input first and the
        // output second.
        if (const MgErr err = pairs.SetArraySize(int32_t(all.size()))) return err;
        for (size_t i = 0; i < all.size(); i++) {
            const QXDataPtr one = pairs.Element(int32_t(i));
            one.Element(0).SetInt32(all[i].input);
            one.Element(1).SetInt32(all[i].output);
        }
        return kErrNone;
    }
    // Collected apart from the VI, so that a signature that fails the check leaves the old one in
    // place.
    MethodSignature given;
    given.lone = int16_t(lone.GetInt32());
    for (int32_t i = 0; i < pairs.ArrayElementCount(); i++) {
        const QXDataPtr one = pairs.Element(i);
        given.pairs.push_back({int16_t(one.Element(0).GetInt32()), int16_t(one.Element(1).GetInt32())});
    }
    // The pairs are checked against the present connector pane, whose terminals they name.
    if (const MgErr err = given.Check(at.vi.Settings().conPaneType)) return err;
    // The backup must be made while the old signature is still there.
    BkUpSignature(method);
    method.signature = std::make_unique<MethodSignature>(std::move(given));
    constexpr uint32_t kSignatureChanged = 0x80000004;
    // The VI is marked as changed only after the new signature is in place.
    SetVIDocMod(&method, kSignatureChanged);
    return kErrNone;
}

// All other properties.

MgErr NotServed(const Access&) {
    return kErrNotServed;
}

// One row for each property with a function. AccessVIProperty looks at write before it calls the
// function, so a function whose row doesn't say kYes only ever sees reads.
struct Property {
    uint16_t id;
    MgErr (*access)(const Access& at);
    PropType type;
    Write write = Write::kYes;
    uint32_t flags = kPropWhileRunning | kPropOnTargets;
};
// kOfPanel makes the caller load the panel first, on which functions such as Bounds and
// Transparency depend. kOfWindow asks for the UI thread.
constexpr uint32_t kPlain = kPropWhileRunning | kPropOnTargets, kOfPanel = kPlain | kPropNeedsPanel,
                   kOfWindow = kPlain | kPropOnUIThread;
// For callers that don't tell the type of the value. Programs, also those on other machines, may have others.
constexpr PropType Usually(int16_t type) {
    // A negative type marks one that is only assumed: 196 becomes -196.
    return PropType(-type);
}
constexpr PropType kPaneData = Usually(196), kVersion = Usually(248), kLibrary = Usually(46);
// Must stay sorted by number. A number between 500 and 710 that is missing from the three tables
// is answered by ErrorOfUnserved.
constexpr Property kProperties[] = {
    {500, Name, kPropString, Write::kNotServed},
    {501, PathOfVI, kPropPathType, Write::kReadOnly},
    {502, Description, kPropString, Write::kNotServed},
    {504, Reservation, kPropU32},
    {510, RunTimePlace, kPropBool, Write::kYes, kOfPanel},
    {511, RunTimePlace, kPropBool, Write::kYes, kOfPanel},
    {512, ScrollBars, kPropBool, Write::kYes, kOfPanel},
    {526, Priority, kPropU32, Write::kNotServed},
    {532, HelpTag, kPropString},
    {533, HelpFile, kPropPathType},
    {534, PanelIsOpen, kPropBool, Write::kYes, kOfWindow},
    {535, IsFrontWindow, kPropBool},
    {536, Bounds, kPropRect, Write::kYes, kOfPanel},
    {537, Zero, kPropU32, Write::kReadOnly},  // unsaved changes; this engine never has any
    {538, Zero, kPropU32, Write::kReadOnly},
    {540, Zero, kPropU32, Write::kReadOnly},
    {541, DataSize, kPropU32, Write::kReadOnly},
    {542, PanelSize, kPropU32, Write::kReadOnly},
    {544, Relatives, kPropTexts, Write::kReadOnly},
    {545, Relatives, kPropTexts, Write::kReadOnly},
    {546, CallerOfRef, kPropU64, Write::kReadOnly, kPlain | kPropNotRemote},
    {547, PaneType, kPropAnyType, Write::kBad, kPlain | kPropNotRemote},
    {549, LogFile, kPropPathType, Write::kYes, kOfWindow},
    {552, Origin, kPropPoint, Write::kYes, kOfPanel},
    {553, Title, kPropString},
    {554, Refnum, kPropU32, Write::kNotServed},
    {556, Bounds, kPropRect, Write::kYes, kOfPanel},
    {557, ExecState, kPropU32, Write::kReadOnly},
    {558, EditsWhileIdle, kPropBool, Write::kYes, kOfPanel},
    {559, ExecSystem, kPropU32, Write::kNotServed},
    {561, HasOwnTitle, kPropBool},
    {562, Kind, kPropU32, Write::kReadOnly},
    {565, PaneData, kPaneData, Write::kReadOnly},
    {569, PaneRecord, kPropWords, Write::kReadOnly},
    {573, PanelRef, kPropPanelRef, Write::kBad, kOfPanel},
    {574, PanelControlRef, kPropConnectorPaneRef, Write::kBad, kOfPanel},
    {576, Signature, kPropString, Write::kReadOnly},
    {580, RunTimeMenu, kPropPathType},
    {586, PrintOrientation, kPropU32, Write::kYes, kOfWindow},
    {589, PrintMarginsOf, kPropAnyType, Write::kYes, kOfWindow},
    {597, KeptOpen, kPropBool},
    {598, ControlKind, kPropU32, Write::kNotServed},
    {601, Appearance, kPropU32},
    {608, WindowState, kPropU32, Write::kYes, kOfWindow},
    {613, LeastSize, kPropU32, Write::kYes, kOfPanel},
    {614, PaneChecksum, kPropU32, Write::kReadOnly},
    {615, XWindowOf, kPropU32, Write::kBad},
    {617, Signature, kPropString, Write::kReadOnly},
    {618, No, kPropBool, Write::kBad},
    {623, Application, Usually(kPropAppRef), Write::kReadOnly},
    {625, WindowOf, kPropU32, Write::kBad, kPlain | kPropNotRemote},
    {627, Transparency, kPropU8, Write::kYes, kOfPanel},
    {629, Monitor, kPropI16, Write::kYes, kOfPanel},
    {630, LibraryRef, kLibrary, Write::kBad},
    {635, HelpFlagA, kPropBool},
    {637, PaneValue, kPropAnyType, Write::kBad},
    {639, PaneChecksum, kPropU32, Write::kReadOnly},
    {640, Relatives, kPropPaths, Write::kBad},
    {641, Relatives, kPropPaths, Write::kBad},
    {642, Zero, kPropU32, Write::kReadOnly},
    {645, CloneName, kPropString, Write::kBad},
    {657, PanelIsLoaded, kPropBool, Write::kBad},
    {658, Zero, kPropBool, Write::kBad},
    {659, LibraryVersion, kVersion, Write::kBad},
    {661, LibraryRef, kLibrary, Write::kBad},
    {664, Zero, kPropU64, Write::kBad},
    {671, XWindowOf, kPropU64, Write::kBad},
    {673, WindowOf, kPropU64, Write::kBad, kPlain | kPropNotRemote},
    {677, Zero, kPropU32, Write::kBad},
    {678, ProfileSettings, kPropAnyType},
    {679, ProfileResults, kPropAnyType, Write::kBad},
    {681, IsInPackedLibrary, kPropBool, Write::kBad},
    {687, CodeFacts, kPropBool, Write::kBad},
    {688, WindowParts, kPropAnyType, Write::kBad},
    {690, PaneChecksum, kPropU32, Write::kReadOnly},
    {691, CodeFacts, kPropFloat, Write::kReadOnly},
    {692, CodeFacts, kPropI16, Write::kReadOnly},
    {693, Relatives, kPropTexts, Write::kReadOnly},
    {694, LibraryVersion, kVersion, Write::kBad},
    {695, CountDataSpaces, kPropU32, Write::kBad},
    {698, HelpDocument, kPropString},
    {699, HelpFlagB, kPropBool},
    {701, NotServed, kPropBool, Write::kReadOnly},
    {702, NotServed, kPropU32, Write::kNotServed},
    {703, No, kPropBool, Write::kNotServed},
    {706, Version, kPropU32, Write::kNotServed},
    {709, PaneChecksum, kPropU32, Write::kReadOnly},
    {710, PaneChecksum, kPropU32, Write::kReadOnly},
};
template <class Row, size_t N>
const Row* Find(const Row (&rows)[N], uint32_t id) {
    // Gives the first row that isn't below the number, which needn't be the wanted one: in
    // kProperties, 503 lands on the row of 504 and gives null.
    const Row* const found = std::lower_bound(std::begin(rows), std::end(rows), id,
                                              [](const Row& one, uint32_t wanted) { return one.id < wanted; });
    return found != std::end(rows) && found->id == id ? found : nullptr;
}

constexpr uint16_t kFirst = 500, kLast = 710;
// Numbers inside the range that belong to no property. They are logged as bad selectors, unlike
// those that are only for editors. The list must stay sorted.
constexpr uint16_t kNoProperties[] = {519, 563, 591, 602, 603, 604, 605, 606, 607,
                                      609, 624, 636, 656, 662, 666, 669, 670, 704};

// Properties in the VI's description, which may have to be read from its file first.
constexpr uint16_t kOfDescription[] = {502, 532, 533, 553, 561, 586, 587, 588, 589, 590,
                                       592, 593, 594, 595, 596, 610, 635, 698, 699};

// The error for a property that only editors have. A write tells whether editors could write the property.
MgErr ErrorOfUnserved(uint32_t id, bool isRead) {
    // Each of these lists must be sorted, because isIn searches them by halves.
    static constexpr uint16_t kReadOnly[] = {539, 543, 560, 676};
    static constexpr uint16_t kNeverWritten[] = {548, 566, 571, 572, 599, 616, 626, 631, 632,
                                                 633, 634, 663, 672, 674, 675, 683, 685, 697};
    constexpr uint32_t kOfOtherSystems[] = {707, 708};
    const auto isIn = [id](const auto& ids) { return std::binary_search(std::begin(ids), std::end(ids), id); };
    // Comes first, so it holds for reads as well as for writes.
    if (isIn(kOfOtherSystems)) return kErrNotSupported;
    if (isRead) return kErrNotServed;
    // A number in neither list could be written by an editor, so the write gets the same error as
    // a read.
    return isIn(kReadOnly) ? kErrReadOnly : isIn(kNeverWritten) ? kErrNoProperty : MgErr{kErrNotServed};
}

// Refuses properties of the window when another panel shows this one in a subpanel.
MgErr RefuseInSubpanel(const Access& at, bool* isAnswered) {
    // The first list is for reads and the second for writes. Reads of 534 and 536 have answers of
    // their own below, while reads of numbers such as 552 or 608 go on to their usual functions.
    static constexpr uint16_t kAnsweredFalse[] = {505, 506, 507, 510, 511, 512, 513, 520, 583, 584};
    static constexpr uint16_t kRefused[] = {505, 506, 507, 510, 511, 512, 513, 520, 534,
                                            536, 552, 556, 583, 584, 601, 608, 629};
    constexpr uint32_t kIsOpen = 534, kWindowBounds = 536;
    const uint32_t id = at.entry.id;
    // A panel that is its own topmost panel isn't in a subpanel, and one that isn't loaded can't
    // be.
    if (!at.vi.GetFPHeap() || HeapGetTop(at.vi.GetFPHeap()) == at.vi.GetFPHeap()) return kErrNone;
    *isAnswered = true;
    // The mark is set before this point and cleared at the end, so each return in between is
    // final, even one without an error.
    if (!at.IsRead() && std::binary_search(std::begin(kRefused), std::end(kRefused), id)) return kErrWindowOfSubPanel;
    if (at.IsRead() && std::binary_search(std::begin(kAnsweredFalse), std::end(kAnsweredFalse), id))
        return at.Give(false);
    // A panel in a subpanel is on view by definition, so it reads as open.
    if (at.IsRead() && id == kIsOpen) return at.Give(true);
    if (at.IsRead() && id == kWindowBounds) return at.Give({0, 0, 0, 0});
    *isAnswered = false;
    return kErrNone;
}

}  // namespace

uint32_t VIPropertyFlags(uint32_t property) {
    // Printing switches have no flags in their rows, so they share one set, which asks for the UI
    // thread.
    if (Find(kPrintSwitches, property)) return kOfWindow;
    const Property* const found = Find(kProperties, property);
    // Switches aren't in this table, so they and unknown numbers get the plain flags.
    return found ? found->flags : kPlain;
}

PropType VIPropertyType(uint32_t property) {
    constexpr uint32_t kIsNumber = 648;
    // Has to come before the search, since 648 is also a row of kSwitches and would be told as a
    // Boolean.
    if (property == kIsNumber) return kPropI16;
    if (Find(kSwitches, property) || Find(kPrintSwitches, property)) return kPropBool;
    const Property* const found = Find(kProperties, property);
    // For a number that isn't known, the type is left open and the access itself gives the error.
    return found ? found->type : kPropAnyType;
}

MgErr AccessVIProperty(VIRef& ref, PropEntry& entry, const VirtualInstrument* program, std::string* errorText) {
    // The first braces fill the base with the entry, and the target of the reference becomes the
    // VI on which the functions work.
    const Access at{{entry}, ref, *ref.TargetVI(), program, errorText};
    // Without a place for the value there is nothing to do. This is no error, even for a bad
    // number.
    if (!entry.data) return kErrNone;
    const uint32_t id = entry.id;
    // This number is far above the range tested next, so it must be caught first. For other VIs it
    // goes on and is refused as a bad selector.
    if (id == kMethodSignature && at.vi.IsMethodVI()) return TryMgErr([&] { return SignatureOfMethod(at); });
    if (id < kFirst || id > kLast || std::binary_search(std::begin(kNoProperties), std::end(kNoProperties), id)) {
        DbgMsg(kDWarn) << (at.IsRead() ? "ViroGetAttribute" : "VISetAttribute") << ": bad selector: " << id;
        return kErrNoProperty;
    }
    bool isAnswered = false;
    const MgErr refused = RefuseInSubpanel(at, &isAnswered);
    // The answer has been given or refused already, so neither the description nor the tables are
    // needed.
    if (isAnswered) return refused;
    // Loading the description and the property functions run inside TryMgErr, so an exception from
    // either is handled in one place.
    return TryMgErr([&]() -> MgErr {
        // Happens before reads and writes alike, since a write may keep parts of what was there,
        // such as the other bits of a printing word.
        if (std::binary_search(std::begin(kOfDescription), std::end(kOfDescription), id)) LoadVIDescription(at.vi);
        // No number is in two of the tables, so the order of the three searches doesn't change the
        // result.
        if (const Switch* const its = Find(kSwitches, id)) return AccessSwitch(at, *its);
        if (const PrintSwitch* const its = Find(kPrintSwitches, id)) return AccessPrintSwitch(at, *its);
        const Property* const its = Find(kProperties, id);
        if (!its) return ErrorOfUnserved(id, at.IsRead());
        // A read goes ahead whatever the row says about writing. A refused write never reaches the
        // function.
        if (at.IsRead() || its->write == Write::kYes) return its->access(at);
        return its->write == Write::kReadOnly ? kErrReadOnly
               : its->write == Write::kBad    ? kErrNoProperty
                                              : MgErr{kErrNotServed};
    });
}
