#include "controls/PlugInDDO.h"

#include <cstring>
#include <optional>
#include <utility>

#include "QXManager/ImagePort.h"
#include "QXManager/Images.h"
#include "QXManager/Port.h"
#include "archives/PseudoPaths.h"
#include "controls/ComponentContainer.h"
#include "controls/PlugInLibraries.h"
#include "dialogs/FileDialog.h"
#include "execsys/DataSpace.h"
#include "heapobjs/DocMods.h"
#include "heapobjs/DoitPaths.h"
#include "heapobjs/EventContexts.h"
#include "heapobjs/FindPart.h"
#include "heapobjs/HeapLoad.h"
#include "heapobjs/HeapObjSaveTable.h"
#include "heapobjs/OHExtension.h"
#include "heapobjs/ObjectDrawing.h"
#include "heapobjs/ObjectProperties.h"
#include "heapobjs/ObjectQueries.h"
#include "heapobjs/ObjectState.h"
#include "heapobjs/PanelState.h"
#include "mgcore/MemoryManager.h"
#include "mgcore/QXExcept.h"
#include "mgcore/ResourceManager.h"
#include "mgcore/StringUtils.h"
#include "panelmenus/ShortcutMenus.h"
#include "qxrt/Display.h"
#include "qxrt/Errors.h"
#include "tdcore/QXData.h"
#include "tdcore/TDContainer.h"
#include "typedesc/DSTM.h"
#include "typedesc/OldTD.h"
#include "undo/Transactions.h"
#include "vi/VI.h"
#include "windows/EventQueue.h"
#include "windows/Windows.h"

static_assert(sizeof(PlugInCallbacks) == 22 * sizeof(void*) && sizeof(PlugInValue) == 40);
static_assert(kPlugInIdle == int{kIdleAction} && kPlugInTrack == int{kTrackAction} &&
              kPlugInInput == int{kEventAction});
static_assert(kPlugInTracksOn == int{kReplyTrackOn} && kPlugInValueChanged == int{kReplyValueChanged} &&
              kPlugInFailed == int{kReplyFailed} && kPlugInRedraw == int{kReplyRedrawn});

static HeapClassRegistration<PlugInDDO> gClass(PlugInDDO::kClass, "Plug-in Control", kDDOClass, "DDO ");

// Files also say whether the library was there when the panel was saved.
static const SaveField kFields[] = {
    SavedByClass("tdOffset"),
    Saved<&PlugInDDO::className>("className", kSaveLStr),
    Saved<&PlugInDDO::plugInData>("plugInData", kSaveLStr),
    Saved<&PlugInDDO::libraryFile>("PlugInDLLName", kSaveLStr),
    Saved<&PlugInDDO::function>("PlugInLoadProcName", kSaveLStr),
};
const HeapObjSaveTable& PlugInDDO::SaveTable() const {
    static const HeapObjSaveTable table(kFields, &DDO::Table());
    return table;
}

// Calls into the library.

static PlugInCallContext* gInnermost;

PlugInCallContext::PlugInCallContext(PlugInDDO* control)
    : m_control(control), m_lives(control), m_outer(std::exchange(gInnermost, this)) {}
PlugInCallContext::~PlugInCallContext() {
    AllowRequests(false);
    gInnermost = m_outer;
}
PlugInCallContext* PlugInCallContext::Innermost() {
    return gInnermost;
}
void PlugInCallContext::ReportException(const char* what) const {
    DbgMsg(kDWarn) << "The plug-in of a control, \"" << (Control() ? Control()->className : nullptr)
                   << "\", has thrown an exception: " << what;
}
MgErr PlugInCallContext::AllowRequests(bool on) {
    VirtualInstrument* const vi = Control() ? HeapGetVI(m_control->heap) : nullptr;
    if (!vi) return kErrBadArg;
    const bool isInAction = vi->flags3 & vi3InTransaction || vi->flags7 & vi7ObjOperation;
    if (on && isInAction && SuppressTransactions(vi)) m_allows = true;
    if (!on && std::exchange(m_allows, false)) EndSuppressTransactions(vi);
    return kErrNone;
}

// Calls a function of the library. The answer is 0 when the library has no such function.
template <class Answer, class... Params, class... Args>
Answer PlugInDDO::Call(Answer (*PlugInCallbacks::*callback)(PlugInInstance*, Params...), Args... args) {
    const auto function = callbacks ? callbacks->*callback : nullptr;
    if (!function) return Answer();
    const PlugInCallContext context(this);
    MgErr* error = nullptr;
    [[maybe_unused]] const auto take = [&error](auto arg) {
        if constexpr (std::is_same_v<decltype(arg), MgErr*>) error = arg;
    };
    (take(args), ...);
    return context.Run([&] { return function(instance, args...); }, error);
}

// The life of the control: its file, its library, copies and its end.

// A program can name the library of a control: by a cluster of two texts among its values.
void PlugInDDO::TakeNamesFromProgram(int32_t item) {
    const VirtualInstrument* const vi = HeapGetVI(heap);
    const DSHeader* const program = ProgramOf(vi);
    const DSTM* const types = program ? program->typeMap : nullptr;
    if (!types || vi->Execution().IsRunning() || item < 1 || uint32_t(item) >= types->Count()) return;
    const TDImpPtr& type = types->Get(uint32_t(item)).type;
    const auto isText = [&](uint32_t i) { return GetEltTDR(type, i).IsString(); };
    auto* const texts = reinterpret_cast<const UHandle*>(program->dataSpace->Value(uint32_t(item)));
    if (!texts || !type.IsCluster() || type.NumElts() != 2 || !isText(0) || !isText(1)) return;
    if (texts[0]) DSCopyHandle(reinterpret_cast<UHandle*>(&libraryFile), texts[0]);
    if (texts[1]) DSCopyHandle(reinterpret_cast<UHandle*>(&function), texts[1]);
}
SaveLoadErr PlugInDDO::LoadObjectData(HeapLoad& load, const SLTag& tag, const SaveField& field) {
    const bool isOfProgram = tag.id == SaveTag("tdOffset");
    if (!isOfProgram && tag.id != SaveTag("plugInData")) return DDO::LoadObjectData(load, tag, field);
    constexpr uint32_t kFirstWithNewType = 0x8002000;
    int32_t id = 0;
    if (const SaveLoadErr err = load.reader.ReadInt32(&id)) return err;
    if (isOfProgram) return TakeNamesFromProgram(id), kSLDone;
    const uint32_t type = load.version < kFirstWithNewType ? FourCC("STRG") : FourCC("STR ");
    const uint8_t* bytes = nullptr;
    uint32_t size = 0;
    if (!load.resources || load.resources->GetPtr(type, id, &bytes, &size)) return kSLDone;
    if (DSSetHandleSizeOrNewHandle(reinterpret_cast<UHandle*>(&plugInData), size)) return kSLNoMemory;
    memcpy(*plugInData, bytes, size);
    return kSLDone;
}

PathRef PlugInDDO::FolderOfLibraries() const {
    return ResolvePseudoPath(CreatePseudoPath(kPseudoResource, "PlugInControls"), ContextOfVI(HeapGetVI(heap)));
}
MgErr PlugInDDO::LoadLibrary(const PathRef& description) {
    const PlugInLibrary* library = nullptr;
    const MgErr err = LoadPlugInLibrary(description, ContextOfVI(HeapGetVI(heap)), &library);
    callbacks = library ? &library->callbacks : nullptr;
    return err;
}
MgErr PlugInDDO::FindLibrary() {
    const std::string name = LStrHandleToStdString(className);
    const bool isFileName = !name.empty() && name != "." && name != ".." && name.find('/') == std::string::npos &&
                            name.find('\0') == std::string::npos;
    if (!isFileName) return kErrGeneric;
    return TryMgErr([&] { return LoadLibrary(FolderOfLibraries().Append(name)); });
}
void PlugInDDO::MakeInstance() {
    if (plugInData) {
        instance = Call(&PlugInCallbacks::load, reinterpret_cast<UHandle>(plugInData));
        return;
    }
    if (!callbacks->create) return;
    const TDImpPtr type = ObjGetTDR(this);
    const size_t size = type ? CalcOldTDSize(type, kRunningVersion) : 0;
    const AutoDSHandle<> record(DSNewHandle(size));
    if (!record || (size && FlattenTDRToOldTD(*record, size, type, kRunningVersion))) return;
    const auto bytes = [&] {
        return std::string(reinterpret_cast<const char*>(*record), size_t(DSGetHandleSize(record.Get())));
    };
    const std::string given = bytes();
    {
        const PlugInCallContext context(this);
        instance = context.Run([&] { return callbacks->create(record.Get()); });
    }
    const std::string wanted = bytes();
    if (wanted == given) return;
    const uint64_t context = ContextOfVI(HeapGetVI(heap));
    if (ChangeType(ConvertOldTDToTDR(wanted.data(), context, kRunningVersion, wanted.size())))
        DbgMsg(kDWarnInternal) << "bad type";
}
static void ReportUnusable(LStrHandle name, MgErr err) {
    DbgMsg(kDWarn) << "The plug-in of a control, \"" << name << "\", can't be used: error " << err;
}
MgErr PlugInDDO::EndLoadData(HeapLoad& load) {
    if (const MgErr err = FindLibrary())
        ReportUnusable(className, err);
    else
        MakeInstance();
    return DDO::EndLoadData(load);
}
MgErr PlugInDDO::UseLibrary(const PathRef& description) {
    Call(&PlugInCallbacks::dispose);
    instance = nullptr;
    for (LStrHandle* const ofTheOther : {&plugInData, &libraryFile, &function})
        DSDisposeHandleVar(reinterpret_cast<UHandle*>(ofTheOther));
    const std::string name = description.ElementName();
    MgErr err = StdStringToLStrHandleSafe(name, &className);
    if (!err) err = TryMgErr([&] { return LoadLibrary(description); });
    if (err) {
        callbacks = nullptr;
        ReportUnusable(className, err);
        return err;
    }
    if (const TDImpPtr& type = FindPlugInLibrary(name)->type; !typeDesc && !type.IsVoid()) err = ChangeType(type);
    MakeInstance();
    return err;
}
BasicObject* PlugInDDO::Init(Point, int16_t) {
    DbgMsg(kDWarn) << "Plug-in controls are not made of templates";
    return nullptr;
}

MgErr PlugInDDO::Dispose(int32_t mode) {
    Call(&PlugInCallbacks::dispose);
    instance = nullptr;
    callbacks = nullptr;
    return DDO::Dispose(mode);
}
MgErr PlugInDDO::CompleteCopy(BasicObject* source, int32_t mode) {
    instance = Call(&PlugInCallbacks::copy);  // a copy of the source's instance
    return DDO::CompleteCopy(source, mode);
}

void PlugInDDO::DisposeAuxData(void* pair) {
    auto* const handles = static_cast<UHandle*>(pair);
    if (!handles) {
        DbgMsg(kDWarnInternal) << "invalid parameters";
        return;
    }
    DSDisposeHandleVar(&handles[0]);
    DSDisposeHandleVar(&handles[1]);
}

// The numbers by which the library knows a part; the control itself is 0 and 0.
struct PartNumber {
    int32_t id = 0, order = 0;
};
static PartNumber NumberOf(const BasicObject* part, const PlugInDDO* control) {
    if (part == control || !ObjIsKindOf(part, kPartClass)) return {};
    const auto* const its = static_cast<const Part*>(part);
    return {its->partID, its->partOrder};
}

void* PlugInDDO::DataPtr(BasicObject* part, int32_t mode) {
    void* value = owner ? owner->DataPtr(this, mode) : nullptr;
    if (!callbacks || !callbacks->data) return MayShareValue(this, part) ? value : nullptr;
    const auto [id, order] = NumberOf(part, this);
    return value && !Call(&PlugInCallbacks::data, id, order, mode, &value) ? value : nullptr;
}

// Looks.

uint32_t PlugInDDO::ModeOf(int32_t id) {
    uint32_t mode = kPlugInWithPanel;
    return Call(&PlugInCallbacks::mode, id, &mode) ? uint32_t{kPlugInNothing} : mode;
}

PlugInPort CurrentPlugInPort() {
    return {gDisplay, gPort.drawable, gPort.depth, {int16_t(gPort.originV), int16_t(gPort.originH)}, gPort.clip};
}
void PlugInDDO::DrawByLibrary(const Part& part, uint32_t mode, const void* value, int32_t state) {
    constexpr ColorPair kBlackOnWhite = uint64_t{0xFFFFFF} << 32;
    if (!callbacks || !callbacks->draw) return;
    const auto [id, order] = NumberOf(&part, this);
    const Rect place = part.bounds;
    int32_t image = 0;
    if (mode & kPlugInBuffered && gPort.image && ICreatePixmap(gCurWind, &place, 0, &image, 0)) image = 0;
    {
        std::optional<ImagePort> inImage;
        if (image) inImage.emplace(image);
        const PlugInPort port = CurrentPlugInPort();
        Call(&PlugInCallbacks::draw, id, order, mode, value, state, &place, &port);
    }
    if (image) {
        IDraw(image, &place, &place, kBlackOnWhite, kBlackOnWhite);
        IReleaseDrawn(image);
    }
}

static std::vector<Part*> PartsFromBack(const PlugInDDO* control) {
    std::vector<Part*> parts;
    control->ForEachPartFromBack([&](BasicObject* part) {
        if (part->IsKindOf(kPartClass)) parts.push_back(static_cast<Part*>(part));
    });
    return parts;
}
static std::string SizeText(const Rect& place) {
    return "Plug-in " + std::to_string(RectWidth(&place)) + 'x' + std::to_string(RectHeight(&place));
}
void PlugInDDO::Draw(void*, int32_t mode) {
    constexpr uint32_t kWhite = 0xFFFFFF;
    if ((ObjIsHidden(this, true) || !ObjNeedsDraw(this)) && !gPanelState.drawEverything) return;
    const ObjWatcher self(this);
    const int32_t state = CheckDrawState(heap, mode);
    const uint32_t how = ModeOf(0), who = how & ~uint32_t{kPlugInBuffered};
    if (!self) return;
    if (who == kPlugInItself) {
        DrawByLibrary(*this, how, DataPtr(nullptr, kPlugInShownValue), state);
    } else if (who != kPlugInWithPanel) {
        const Part* const part = HeapTakesAllInput(heap) ? FindPart(this, 0) : nullptr;
        if (part) DrawPlaceholder(part->bounds, SizeText(part->bounds), kWhite);
    } else {
        for (Part* const part : PartsFromBack(this)) {
            if (!self) return;
            if (part->IsHidden() && !gPanelState.drawEverything) continue;
            const uint32_t partMode = ModeOf(part->partID);
            if (!self || !partMode) continue;
            const bool hasValue = part->IsKindOf(kDDOClass) || (callbacks && callbacks->data);
            void* const value = hasValue ? DataPtr(part, kPlugInShownValue) : nullptr;
            if (!self) return;
            if (partMode & kPlugInWithPanel) DrawPart(this, value, part, state);
            DrawByLibrary(*part, partMode, value, state);
        }
    }
    if (self && who) DrawMarks();
}

// The library may draw the control as a whole: so a new value has all of it drawn again.
void PlugInDDO::Invalidate(int32_t mode) {
    constexpr int32_t kAll = 0, kNewValue = 1;
    if (mode >= 0) DDO::Invalidate(mode == kNewValue ? kAll : mode);
}

uint32_t PlugInDDO::DisplayPart(Part& part, const void* old, const void* value) {
    constexpr uint32_t kPartIsGreyed = 0x4;
    uint32_t mode = kPlugInWithPanel;
    const int32_t id = part.partID, order = part.partOrder;
    if (Call(&PlugInCallbacks::displayMode, id, &mode) || mode == kPlugInNothing || mode == kPlugInWithPanel) return 0;
    const bool isGreyed = part.objFlags & kPartIsGreyed || ObjOrOwnerIsGreyed(this, true);
    if (mode == kPlugInRedraws || (isGreyed && !gPanelState.displayToGreyed)) {
        oUpdate(&part, 1);
        return kReplyRedrawn;
    }
    if (mode == kPlugInDrawsNew) part.Draw(DataPtr(&part, kPlugInShownValue), kDrawAll);
    const Rect place = part.bounds;
    Call(&PlugInCallbacks::display, id, order, mode, old, value, &place);
    return 0;
}
uint32_t PlugInDDO::DisplayVal(const void* old, const void* value, int32_t) {
    if (!value) {
        DbgMsg(kDWarn) << "PlugInDDO::DisplayVal: no execute data";
        return kReplyFailed;
    }
    if (!ObjIsShown(this)) return 0;
    const ObjWatcher self(this);
    uint32_t mode = kPlugInWithPanel;
    if (Call(&PlugInCallbacks::displayMode, 0, &mode) || !self || mode == kPlugInNothing) return 0;
    if (mode == kPlugInRedraws) {
        oUpdate(this, 0);
        return kReplyRedrawn;
    }
    if (mode == kPlugInItself) {
        const Rect place = bounds;
        Call(&PlugInCallbacks::display, 0, 0, mode, old, value, &place);
        return 0;
    }
    uint32_t reply = 0;
    for (Part* const part : PartsFromBack(this))
        if (self) reply |= DisplayPart(*part, old, value);
    return reply;
}

// What the user does.

uint32_t PlugInDDO::ActionAt(const Part& part, uint32_t mode, const ToolRecord& tool, ActionRecord& record) {
    const auto [id, order] = NumberOf(&part, this);
    const Rect place = part.bounds;
    PlugInEvent event = {record.event.what, tool.where, tool.modifiers, 0, 0, 0, id, order, record.cursor};
    uint32_t action = kNoAction;
    if (Call(&PlugInCallbacks::mouse, id, order, mode, &place, &event, &action)) return kNoAction;
    record.cursor = event.cursor;
    return action;
}
uint32_t PlugInDDO::Mouse(const ToolRecord& tool, DoitStep at, ActionRecord& record) {
    if (!at || ObjIsHidden(this, true) || !DPtInRect(PackPoint(tool.where), &bounds))
        return DDO::Mouse(tool, at, record);
    const ObjWatcher self(this);
    const uint32_t mode = ModeOf(0) & ~uint32_t{kPlugInBuffered};
    if (!self || mode == kPlugInNothing) return kNoAction;
    if (mode == kPlugInWithPanel) {
        const uint32_t action = DDO::Mouse(tool, at, record);
        const Part* const part = action && record.partID ? FindPart(this, record.partID, record.partOrder) : this;
        if (action && part) ActionAt(*part, mode, tool, record);
        return action;
    }
    if (tool.kind == kHitTestTool) return BasicObject::Mouse(tool, at, record);
    constexpr int32_t kIdleBit = 1;
    const bool isOperable = HeapTakesAllInput(heap) || (!ObjIsDisabled(this, true) && PartIsOperable(this));
    const bool isAsked = isOperable || tool.kind & kIdleBit || tool.kind == kPopUpTool;
    const uint32_t action = isAsked ? ActionAt(*this, mode, tool, record) : uint32_t{kSwallowedAction};
    if (!self || !action) return kNoAction;
    EndAtControl(at, this);
    record.partID = record.partOrder = 0;
    if (action == kTrackAction) {
        record.track.heap = heap;
        record.track.object = this;
    }
    if (action != kSwallowedAction || tool.kind != kPopUpTool || objFlags & kObjNoPopUp) return action;
    if (!record.popUp.object) record.popUp.object = this;
    return kPopUpAction;
}

// Libraries ask for a new drawing by their reply. control: null when it has gone.
static uint32_t Redraw(PlugInDDO* control, uint32_t reply) {
    if (control && reply & kReplyRedrawn) oUpdate(control, 0);
    return reply;
}

uint32_t PlugInDDO::Act(bool after, uint32_t action, ActionRecord& record) {
    if (!callbacks || !callbacks->act) return 0;
    const InputEvent& input = record.event.input;
    PlugInEvent event = {record.event.what, record.where,     input.modifiers, input.character, input.virtualKey, 0,
                         record.partID,     record.partOrder, record.cursor};
    uint32_t reply = 0;
    PlugInCallContext context(this);
    context.mayChangeValue = true;
    if (context.Run([&] { return callbacks->act(instance, after, action, &event, &reply); })) return kReplyFailed;
    if (!context.Control()) return reply;
    record.cursor = event.cursor;
    if (reply & kReplyRedrawn) {
        Part* const part = event.partID ? FindPart(this, event.partID, event.partOrder) : nullptr;
        oUpdate(part ? part : this, 0);
    }
    return reply;
}
uint32_t PlugInDDO::Doit(DoitStep at, uint32_t action, ActionRecord& record) {
    constexpr uint32_t kEnds = kReplyFailed | kReplyReplace;
    const ObjWatcher self(this);
    const uint32_t before = Act(false, action, record);
    if (!self || before & kReplyFailed) return before;
    const uint32_t reply = before | DDO::Doit(at, action, record);
    return !self || reply & kEnds ? reply : reply | Act(true, action, record);
}

uint32_t PlugInDDO::Message(int32_t code, ObjMessage& message) {
    constexpr uint32_t kEnds = kReplyFailed | kReplyReplace;
    const PlugInLibrary* const library =
        code == kPanelOpensMessage ? FindPlugInLibrary(LStrHandleToStdString(className)) : nullptr;
    if (library && !libraryFile && StdStringToLStrHandleSafe(library->file, &libraryFile)) return kReplyFailed;
    if (library && !function && StdStringToLStrHandleSafe(library->function, &function)) return kReplyFailed;
    const ObjWatcher self(this);
    const uint32_t reply = DDO::Message(code, message);
    if (!self || reply & kEnds || code != kLibrariesMessage || message.options) return reply;
    PlugInMessage its = {message.partID, message.partOrder};
    const uint32_t answer = Call(&PlugInCallbacks::message, 1, code, &its, reply);
    message.partID = int16_t(its.partID);
    message.partOrder = int16_t(its.partOrder);
    return reply | Redraw(self ? this : nullptr, answer);
}

MgErr PlugInDDO::CallOfCode(const uint64_t* values) {
    const auto function = !callbacks              ? nullptr
                          : callbacks->callOfCode ? callbacks->callOfCode
                                                  : callbacks->callOfOlderCode;
    if (!function) return kErrNotSupported;
    const PlugInCallContext context(this);
    return context.Run([&] { return function(instance, values); });
}

uint32_t PlugInDDO::ChooseLibrary() {
    constexpr int32_t kPrompts = 11107;
    const ObjWatcher self(this);
    FileDialogRequest request;
    request.prompt = GetAppIndString(kPrompts, 1);
    request.start = FolderOfLibraries();
    PathRef chosen;
    if (FileDialogSinglePath(request, &chosen) || !self) return kReplyFailed;
    UseLibrary(chosen);
    SetHeapDocMod(heap, kPartRestyled);
    oUpdate(this, 0);
    return 0;
}
uint32_t PlugInDDO::MenuOfEditedPanel(ActionRecord& record) {
    constexpr int32_t kLoadAnother = 579;
    static constexpr struct {
        int32_t item, part;
    } kExtra[] = {{612, kPlugInFirstExtraPart}, {625, kPlugInSecondExtraPart}};
    const auto isShown = [this](int32_t id) {
        const Part* const part = FindPart(this, id);
        return part && !part->IsHidden();
    };
    if (BuildsShortcutMenu(record)) {
        AddShortcutSeparator(record);
        AddShortcutItem(record, kLoadAnother);
        for (const auto& one : kExtra) AddShortcutItem(record, one.item, FindPart(this, one.part), isShown(one.part));
        return 0;
    }
    const int32_t chosen = ChosenShortcutItem(record);
    if (chosen == kLoadAnother) return ChooseLibrary();
    for (const auto& one : kExtra)
        if (chosen == one.item && ShowHidePart(this, one.part, !isShown(one.part))) SetHeapDocMod(heap, kPartRestyled);
    return 0;
}
uint32_t PlugInDDO::InternalPopUp(ActionRecord& record) {
    const ObjWatcher self(this);
    const uint32_t reply = DDO::InternalPopUp(record);
    if (reply || !self) return reply;
    record.popUp.section++;
    if (!callbacks || !callbacks->menu) {
        const bool isPartOfOther = gPanelState.arrayElement || gPanelState.typeDef || gPanelState.measurementData;
        return HeapTakesAllInput(heap) && !isPartOfOther ? MenuOfEditedPanel(record) : 0;
    }
    const bool builds = BuildsShortcutMenu(record);
    if (!builds && !ChosenShortcutItem(record)) return 0;
    PlugInMenu menu = {builds ? record.popUp.menus[0] : nullptr, record.popUp.menuID, record.popUp.itemID, 0};
    PlugInCallContext context(this);
    context.mayChangeValue = !builds;
    context.menuSection = record.popUp.section;
    const uint32_t answer = context.Run([&] { return callbacks->menu(instance, &menu); });
    if (context.Control() && menu.changed) SetHeapDocMod(heap, kPartRestyled);
    return Redraw(context.Control(), answer);
}

// Properties and methods. The library counts its own from 0.

static PlugInValue ForLibrary(const PropEntry& entry, uint32_t id) {
    const uint32_t isRead = entry.flags & PropEntry::kRead;
    return {isRead, 0, id, {}, entry.type ? entry.type.TypeCode() : 0, 0, entry.data};
}
static constexpr PropRow kRows[] = {{0x47814000, Refuse<kErrNoObjectProperty>}};
static constexpr MethodRow kMethods[] = {{0x47813C00, RefuseCall<kErrNotSupported>}};
static const PropRows gProperties(kPlugInContainerRefClass, kRows);
static const MethodRows gMethods(kPlugInContainerRefClass, kMethods);

uint32_t PlugInDDO::Property(PropCall& call) {
    constexpr uint32_t kFirst = 0x47814000;
    if (!call.IsRead() && StrictTypeDefBlocksWrite(this, call)) return call.Fail(kErrInStrictTypeDef);
    call.partID = partID;
    call.partOrder = partOrder;
    const ObjWatcher self(this);
    PlugInValue value = ForLibrary(*call.prop, call.Id() - kFirst);
    MgErr err = kErrNone;
    uint32_t reply = 0;
    const bool isDone = Call(&PlugInCallbacks::property, &value, &err, &reply);
    if (err) return call.Fail(err);
    return isDone || !self ? Redraw(self ? this : nullptr, reply) : DDO::Property(call);
}
uint32_t PlugInDDO::Method(MethodCall& call) {
    constexpr uint32_t kFirst = 0x47813C00;
    const ObjWatcher self(this);
    std::vector<PlugInValue> values;
    for (int32_t i = 0; i < call.count; i++) values.push_back(ForLibrary(call.parameters[i], uint32_t(i)));
    MgErr err = kErrNone;
    uint32_t reply = 0;
    const bool isDone = Call(&PlugInCallbacks::method, call.id - kFirst, values.data(), call.count, &err, &reply);
    if (err) return call.Fail(err);
    return isDone || !self ? Redraw(self ? this : nullptr, reply) : DDO::Method(call);
}
