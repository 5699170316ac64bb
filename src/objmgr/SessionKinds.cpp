/*
 * Registers the kinds of sessions that libraries define, finds them again by id, and loads their
 * functions on demand. The registration calls gather their texts into a SesnKindInfo and pass
 * through RegisterKind to GMDefineKindClass, which makes the manager of the kind if it is new and
 * then the class. Registering loads no library; ResolveHook does that when a function is first
 * asked for, and keeps the address. Managers and classes each hold a record of their own, so a
 * change to one does not reach the other. Parents must be registered before their children, and a
 * class before its events.
 */
#include "objmgr/SessionKinds.h"

#include <link.h>

#include <algorithm>

#include "extcode/ExternalCode.h"
#include "mgcore/DebugStream.h"
#include "mgcore/QXExcept.h"
#include "mgcore/StringUtils.h"
#include "objmgr/RefnumClasses.h"
#include "qxrt/Errors.h"
#include "qxrt/Sessions.h"
#include "tdcore/TDArray.h"
#include "tdcore/TDCluster.h"
#include "tdcore/TDDataType.h"
#include "tdcore/TDOMIdKinds.h"
#include "tdcore/TDOMIdRefnum.h"
#include "tdcore/TDOther.h"
#include "tdcore/TDRefnumImp.h"
#include "tdutils/Above.h"
#include "typedesc/DSTM.h"

// The record of a kind.

uint32_t SesnKindInfo::UsualInheritance(const std::string& className, uint32_t ofOthers) {
    // RegisterKind asks for this mode when the registration gives none of its own.
    return className == "TEVRINImage" ? kNoInheritance : ofOthers;
}
void SesnKindInfo::SetLibrary(const std::string& path) {
    const size_t slash = path.rfind('/');
    // The root keeps its slash: "/lib.so" gives the folder "/" and the file "lib.so".
    folder = slash == std::string::npos ? std::string() : path.substr(0, slash ? slash : 1);
    // Without a slash, npos + 1 wraps round to 0, so the whole path becomes the file.
    file = path.substr(slash + 1);
}
// The reverse of SetLibrary. A folder that ends with a slash, such as "/", gets no second one.
std::string SesnKindInfo::LibraryPath() const {
    return folder.empty() || folder.ends_with('/') ? folder + file : folder + "/" + file;
}

// ResolveHook lists each library once and keeps one load of it, so one unload for each entry
// balances the count. Addresses that Resolve has handed out must not be used after this.
OMRCGenTypeProps::~OMRCGenTypeProps() {
    for (ExtLib_t* const library : m_libraries) UnloadExternalLib(library);
}

// Returns a copy, so the caller can read it without the lock while another thread calls SetInfo.
SesnKindInfo OMRCGenTypeProps::Info() const {
    const std::lock_guard hold(m_mutex);
    return m_info;
}
uint32_t OMRCGenTypeProps::CleanupMode() const {
    const std::lock_guard hold(m_mutex);
    return m_info.cleanupMode;
}

// Forgets the addresses that may no longer fit: all of them when the library changes, otherwise
// those whose name changes. The old library stays in m_libraries, so an address that a caller
// already holds remains valid as long as this record exists.
void OMRCGenTypeProps::SetInfo(const SesnKindInfo& info) {
    const std::lock_guard hold(m_mutex);
    const bool isSameLibrary = info.folder == m_info.folder && info.file == m_info.file;
    for (size_t i = 0; i < kProcSelections; i++)
        if (!isSameLibrary || info.procs[i] != m_info.procs[i]) m_functions[i] = nullptr;
    m_info = info;
}

// The path of a loaded library with this file name, or an empty path. Programs call the library by its path, while it
// defines its kinds by its name alone.
static std::string FindLoadedLibrary(const std::string& file) {
    // The callback is a plain C function and cannot capture, so the wanted name and the result
    // travel together through its argument.
    std::pair<const std::string&, std::string> search(file, {});
    dl_iterate_phdr(
        [](dl_phdr_info* library, size_t, void* argument) {
            auto& [wanted, found] = *static_cast<decltype(search)*>(argument);
            const std::string_view path(library->dlpi_name);
            const size_t slash = path.rfind('/');
            // Entries without a slash are passed over, such as the empty name of the main program.
            // The first match wins, since a result other than 0 ends the walk.
            if (slash != std::string_view::npos && path.substr(slash + 1) == wanted) found = path;
            return int{!found.empty()};
        },
        &search);
    return search.second;
}

// Loads the library of a kind. Names from other platforms may lack the "lib" of this one, or begin with a dot that
// stands for a folder.
static MgErr LoadKindLibrary(const SesnKindInfo& info, ExtLib_t** library) {
    *library = nullptr;
    if (info.file.empty()) return kErrNotFound;
    MgErr first = kErrNone;
    // For the folder "dir" and the file "x.so" the order is "dir/x.so", "x.so", the path of an
    // already loaded "x.so", and then the same three with "libx.so".
    for (const std::string& file : {info.file, "lib" + info.file}) {
        std::vector<std::string> names;
        if (!info.folder.empty()) names.push_back(info.folder + (info.folder.ends_with('/') ? "" : "/") + file);
        if (!info.onlyInFolder) names.push_back(file);
        if (const std::string loaded = info.onlyInFolder ? std::string() : FindLoadedLibrary(file); !loaded.empty())
            names.push_back(loaded);
        // Applies to the first round alone, as a name with "lib" in front no longer begins with a
        // dot: ".x.so" is tried as "x.so".
        if (!info.onlyInFolder && file.starts_with('.')) names.push_back(file.substr(1));
        for (const std::string& name : names) {
            const MgErr err = LoadExternalLib(name.c_str(), library, nullptr);
            if (!err) return kErrNone;
            // Keeps the first error that says more than kErrNotFound. A library that exists but
            // fails to load is thus not reported as missing because a later name was not found.
            if (!first || first == kErrNotFound) first = err;
        }
    }
    return first;
}

// Call it without a lock: loading a library runs its own code, which may define kinds.
MgErr OMRCGenTypeProps::ResolveHook(ProcSelection which, ExtProc* function) const {
    *function = nullptr;
    SesnKindInfo info;
    {
        const std::lock_guard hold(m_mutex);
        *function = m_functions[which];
        // A known address and a kind without the function both end here without an error; the
        // caller tells them apart by the null.
        if (*function || m_info.procs[which].empty()) return kErrNone;
        // The copy lets the loading below go on without the lock, even if SetInfo changes the
        // record meanwhile.
        info = m_info;
    }
    ExtLib_t* library;
    if (const MgErr err = LoadKindLibrary(info, &library)) return err;
    const MgErr err = LoadExternalFunc(info.procs[which].c_str(), library, function);
    const std::lock_guard hold(m_mutex);
    // This step also runs when the function was not found, as the library has been loaded all the
    // same. A library already in the list was loaded a second time, and that extra load is given
    // back.
    if (std::ranges::find(m_libraries, library) == m_libraries.end())
        m_libraries.push_back(library);
    else
        UnloadExternalLib(library);  // the library stays loaded
    // SetInfo may have replaced the record while the lock was free. The caller still gets the
    // address it asked for, but it is not kept for the new record.
    const bool isCurrent = info.procs[which] == m_info.procs[which] && info.LibraryPath() == m_info.LibraryPath();
    if (!err && isCurrent) m_functions[which] = *function;
    return err;
}

// Kinds and classes.

constexpr uint32_t kNamesOnly = 4;  // compares ids without asking the object manager

// Compare gives 0 for equal ids. An empty id matches no class.
bool OMRCGenClass::MatchesId(const TDOMIdImpPtr& id) const {
    return id && !Id()->Compare(id.Get(), kNamesOnly);
}

// The id must have a type name, which GMDefineKindClass checks beforehand, because a string cannot
// be made from null. An id without a tag is allowed and leaves the usual tag empty.
OMRCGenClassMgr::OMRCGenClassMgr(const TDOMIdImpPtr& id, SesnKindInfo info, bool hasOrderedNames)
    : props(std::move(info)),
      m_kind(id->Kind()),
      m_className(OMIdTypeName(id)),
      m_usualTag(IOClassName(id) ? IOClassName(id) : ""),
      m_hasOrderedNames(hasOrderedNames) {}

// The tag is not compared, so one manager serves all tags of its kind.
bool OMRCGenClassMgr::AcceptsId(const TDOMIdImpPtr& id) const {
    const char* const name = OMIdTypeName(id);
    return name && id->Kind() == m_kind && m_className == name;
}

// The class starts with a copy of the kind's present record; later changes to the manager's record
// do not reach it.
OMClass* OMRCGenClassMgr::NewClass(const TDOMIdImpPtr&) {
    return new OMRCGenClass(props.Info());
}

// The cast is safe: all managers of these kinds are of this class.
OMRCGenClassMgr* FindGenericClassMgr(const TDOMIdImpPtr& id) {
    return OMIsGenericId(id) ? static_cast<OMRCGenClassMgr*>(OMFindClassMgrForTD(id)) : nullptr;
}
OMRCGenClass* FindGenericClass(const TDOMIdImpPtr& id) {
    const OMRCGenClassMgr* const manager = FindGenericClassMgr(id);
    return manager ? static_cast<OMRCGenClass*>(manager->FindClassById(id)) : nullptr;
}
// The result points into the class or the manager and is not a copy, so it is valid only as long
// as that object exists.
const OMRCGenTypeProps* FindSesnProps(const TDOMIdImpPtr& id) {
    if (const OMRCGenClass* const omClass = FindGenericClass(id)) return &omClass->props;
    const OMRCGenClassMgr* const manager = FindGenericClassMgr(id);
    return manager ? &manager->props : nullptr;
}

bool OMHasOrderedNames(LStrHandle className) {
    const std::string name = LStrHandleToStdString(className);
    // The caller has just a name, so the kinds are tried in this order and the first manager found
    // decides. The empty tag does no harm, as managers do not compare tags. An unknown name counts
    // as ordered.
    for (const uint16_t kind : {kRefnumUserDefinedTag, kRefnumUserDefinedTagFlatten,
                                TDRefnumKind{kRefnumUserDefinedTagType}, kRefnumUserDefined})
        if (const OMRCGenClassMgr* manager = FindGenericClassMgr(MakeSesnKindId(kind, name, "")))
            return manager->HasOrderedNames();
    return true;
}
std::string OMClassText(const TDOMIdImpPtr& id) {
    const OMClass* const omClass = OMLookupClass(id);
    return omClass ? omClass->Names().name : std::string();
}
std::string OMKindText(const TDOMIdImpPtr& id) {
    const OMRCGenClassMgr* const manager = FindGenericClassMgr(id);
    return manager ? manager->ClassName() : std::string();
}

// An unknown kind gives an empty text and no error, so callers must test the text as well as the
// result.
MgErr OMGetClassMgrDefaultText(const TDOMIdImpPtr& id, std::string* tag) {
    if (!tag) return kErrBadArg;
    const OMRCGenClassMgr* const manager = FindGenericClassMgr(id);
    *tag = manager ? manager->UsualTag() : std::string();
    return kErrNone;
}

TDImpPtr OMGetTagTypeForId(const TDOMIdImpPtr& id) {
    return TagTDOf(id);
}
// Gives the entry the refnum type of id, and carries over the tag type and the user data of the
// old type where both allow it. The entry is written at the very end, so any error leaves its old
// type in place.
MgErr OMAdaptRefnumTypeInMap(DSTM& types, uint32_t index, const TDOMIdImpPtr& id) {
    DSTMEntry* const entry = types.GetForChange(index);
    if (!entry || !id || !GetOMIdPtr(entry->type)) return kErrBadArg;
    const TDImpPtr old = entry->type;
    TDOMIdImpPtr whole = id;
    std::string tag;
    // An id that names just the kind is completed with the usual tag of that kind. If there is
    // none, it is used as it is.
    if (OMIsGenericId(id) && !IOClassName(id) && !OMGetClassMgrDefaultText(id, &tag) && !tag.empty())
        whole = MakeSesnKindId(id->Kind(), OMIdTypeName(id), tag);
    const TDImpPtr made = NewRefnumTDOfKind(id->Kind());
    if (!made || !whole || SetOMIdOf(made, whole)) return kErrNoMemory;
    if (made.IsRCRefnum() && old.IsRCRefnum()) {
        auto& its = static_cast<TDRCRefnumImp&>(*made);
        const TDImpPtr tagType = OMGetTagTypeForId(GetOMIdPtr(old));
        // A tag type is carried over only between two kinds that both have user data; otherwise
        // the new type keeps the one it was made with.
        const bool keepsTag = OMIsUserDataKind(id->Kind()) && OMIsUserDataKind(OMIdKind(GetOMIdPtr(old)));
        MgErr err = keepsTag && tagType && made.IsTagRefnum() ? its.SetTagTD(tagType) : MgErr{kErrNone};
        const QxVariant* const data = static_cast<const TDRCRefnumImp&>(*old).GetUserData();
        if (!err && data) err = its.SetUserData(data);
        if (err) return err;
    }
    const TDImpPtr adapted = made.Canonical();
    // The types behind it must keep their places in the program's memory.
    if (adapted.DataSize() != old.DataSize()) return kErrBadArg;
    entry->type = adapted;
    return kErrNone;
}

// Kinds have no such property; only the registration of a session may have one.
bool OMHasCaseSensitiveNames(const TDImpPtr&) {
    return false;
}

// Longer names are cut, not refused: two names that differ only after their first 255 bytes give
// the same id. A number that is not a generic kind gives an empty id.
TDOMIdImpPtr MakeSesnKindId(uint16_t kind, const std::string& className, const std::string& tagName) {
    constexpr size_t kLongest = 255;  // the limit of saved types
    return OMIsGenericKind(kind)
               ? TDSetOMIdFromKind(kind, className.substr(0, kLongest).c_str(), tagName.substr(0, kLongest).c_str())
               : TDOMIdImpPtr();
}

// Fills in missing functions with those of the kind.
static void FillIn(SesnKindInfo* info, const SesnKindInfo& ofKind) {
    const std::string folder = info->folder.empty() ? ofKind.folder : info->folder;
    if (info->file.empty()) info->file = ofKind.file;
    info->folder = folder;
    // Function names mean something only within their own library. A class with another file
    // therefore gets none from the kind, while a class that named no file has just taken over the
    // kind's and gets all that it lacks.
    if (info->file != ofKind.file) return;
    for (size_t i = 0; i < kProcSelections; i++)
        if (info->procs[i].empty()) info->procs[i] = ofKind.procs[i];
}

// Brings a known class up to date from a later definition. It starts from the present record, so
// functions not taken here, such as those for events, survive. A definition without a library
// changes nothing.
static void Refresh(OMRCGenClass* omClass, const SesnKindInfo& info) {
    if (info.file.empty()) return;
    SesnKindInfo known = omClass->props.Info();
    const auto take = [&](std::initializer_list<ProcSelection> selections) {
        for (const ProcSelection one : selections) known.procs[one] = info.procs[one];
    };
    // Flattening, unflattening and duplicating have to agree on the form of the data, so they are
    // replaced together or not at all. If one of the three is missing, the class keeps its whole
    // earlier set.
    if (!info.procs[kProcFlatten].empty() && !info.procs[kProcUnflatten].empty() && !info.procs[kProcDuplicate].empty())
        take({kProcFlatten, kProcFlatten2, kProcFlatten3, kProcUnflatten, kProcDuplicate, kProcClassInfo});
    // These are taken over even when the new names are empty.
    take({kProcOpen, kProcClose, kProcOpenWithContext});
    if (!info.folder.empty()) known.folder = info.folder;
    known.file = info.file;
    known.libraryFlag = info.libraryFlag;
    known.cleanupMode = info.cleanupMode;
    // SetInfo also drops the addresses that belong to replaced names, so the next Resolve looks
    // them up anew.
    omClass->props.SetInfo(known);
}

// Works in two steps: first the manager of the kind, then the class of the id. The record is
// passed by value because FillIn completes it before the class gets it.
MgErr GMDefineKindClass(const TDOMIdImpPtr& id, SesnKindInfo info, const SesnKindOptions& options) {
    if (!OMIsGenericId(id) || !OMIdTypeName(id)) return kErrBadArg;
    return TryMgErr([&]() -> MgErr {
        // Held from the first lookup to the last addition, so two threads cannot both find a kind
        // missing and add it twice.
        const ObjMgrLock lock;
        OMRCGenClassMgr* manager = FindGenericClassMgr(id);
        if (!manager) {
            // The record is copied and not moved, since the class below needs it too. The plain
            // pointer is taken before AddClassMgr becomes the owner.
            auto made = std::make_unique<OMRCGenClassMgr>(id, info, options.hasOrderedNames);
            manager = made.get();
            if (const MgErr err = AddClassMgr(std::move(made))) return err;
        } else if (!info.folder.empty()) {
            // A known kind takes over the new folder and nothing else; its file and functions
            // remain those of its first definition. Classes defined later get this folder through
            // FillIn if they name none.
            SesnKindInfo ofKind = manager->props.Info();
            ofKind.folder = info.folder;
            manager->props.SetInfo(ofKind);
        }
        if (id->Kind() == kRefnumUserDefinedTagType) return kErrNone;  // tags have no classes
        if (OMRCGenClass* const known = FindGenericClass(id)) {
            Refresh(known, info);
            return kErrNone;
        }
        FillIn(&info, manager->props.Info());
        const std::string name = IOClassName(id) ? IOClassName(id) : "";
        const TDCountedRef<OMRCGenClass> made(new OMRCGenClass(info));
        made->Init(id, {name, name, name});
        // A parent that is not registered is passed over without an error, and the class then has
        // none. The link is made before AddClass, so a class that can be found already has its
        // parent.
        if (OMRCGenClass* const parent = FindGenericClass(options.parent))
            if (const MgErr err = manager->AddParentForClass(made.Get(), parent, 0)) return err;
        return manager->AddClass(made.Get());
    });
}

// Descriptions of kinds.

static std::string StringOf(const char* text) {
    // A null text counts as an empty name, because a string cannot be made from null.
    return text ? text : "";
}

// Holds only addresses of the caller's texts, and the array behind procs lasts no longer than the
// call it is written in. RegisterKind therefore copies everything into strings.
struct KindTexts {
    const char *className, *tagName, *parentTagName, *library;
    std::initializer_list<std::pair<ProcSelection, const char*>> procs;
};
// inheritance: -1 for the usual mode.
static MgErr RegisterKind(uint16_t kind, const KindTexts& texts, SesnKindInfo info, int32_t inheritance, bool isStrict,
                          bool hasOrderedNames) {
    return TryMgErr([&]() -> MgErr {
        info.SetLibrary(StringOf(texts.library));
        for (const auto& [which, name] : texts.procs) info.procs[which] = StringOf(name);
        const std::string className = StringOf(texts.className);
        // Used when inheritance is negative: -1 with isStrict gives mode 3, without it mode 2. A
        // mode of 0 or more is taken as it is.
        const uint32_t ofOthers = isStrict ? SesnKindInfo::kStrictInheritance : SesnKindInfo::kRelatedByName;
        info.inheritanceMode =
            inheritance >= 0 ? static_cast<uint32_t>(inheritance) : SesnKindInfo::UsualInheritance(className, ofOthers);
        const TDOMIdImpPtr id = MakeSesnKindId(kind, className, StringOf(texts.tagName));
        if (!id) return kErrNoMemory;
        SesnKindOptions options{{}, hasOrderedNames};
        // A parent has the same kind and class name and differs in its tag alone. Both null and an
        // empty text mean that there is no parent.
        if (texts.parentTagName && *texts.parentTagName)
            options.parent = MakeSesnKindId(kind, className, texts.parentTagName);
        // A class that is already registered stays as it is, so repeating a registration is
        // harmless and never reaches Refresh. GMDefineKindClass takes the same lock again inside
        // this one.
        const ObjMgrLock lock;
        return FindGenericClass(id) ? MgErr{kErrNone} : GMDefineKindClass(id, info, options);
    });
}

MgErr GMRegisterRCGenSessionInfo(const char* className, const char* tagName, const char* library, const char* open,
                                 const char* close, uint32_t cleanup, int16_t kind, uint32_t libraryFlag,
                                 const char* registerEvent, const char* unregisterEvent, const char* preferredOpen) {
    SesnKindInfo info;
    info.cleanupMode = cleanup;
    info.libraryFlag = libraryFlag;
    // Kind numbers above 32767 arrive here as negative values; the cast restores them.
    return RegisterKind(static_cast<uint16_t>(kind),
                        {className,
                         tagName,
                         nullptr,
                         library,
                         {{kProcOpen, open},
                          {kProcClose, close},
                          {kProcEventReg, registerEvent},
                          {kProcEventFree, unregisterEvent},
                          {kProcOpenWithContext, preferredOpen}}},
                        info, -1, false, true);
}

// Unlike GMRegisterRCGenSessionInfo, this one uses strict inheritance as the usual mode, can name
// a parent, and lets the caller choose whether names are ordered: any search algorithm but 0 means
// they are.
MgErr GMRegisterRCGenSessionInfoRemoteConfig(const char* className, const char* tagName, const char* library,
                                             const char* open, const char* close, const char* closeProxy,
                                             uint32_t cleanup, int16_t kind, uint32_t libraryFlag,
                                             const char* registerEvent, const char* unregisterEvent,
                                             const char* preferredOpen, const char* openProxy, const char* leafClass,
                                             const char* parentTagName, uint8_t isGeneric,
                                             uint32_t nameSearchAlgorithm) {
    SesnKindInfo info;
    info.cleanupMode = cleanup;
    info.libraryFlag = libraryFlag;
    info.isGeneric = isGeneric != 0;
    return RegisterKind(static_cast<uint16_t>(kind),
                        {className,
                         tagName,
                         parentTagName,
                         library,
                         {{kProcOpen, open},
                          {kProcClose, close},
                          {kProcCloseProxy, closeProxy},
                          {kProcEventReg, registerEvent},
                          {kProcEventFree, unregisterEvent},
                          {kProcOpenWithContext, preferredOpen},
                          {kProcOpenWithContextProxy, openProxy},
                          {kProcLeafClassForTag, leafClass}}},
                        info, -1, true, nameSearchAlgorithm != 0);
}

// Nodes of compiled code.

static MgErr RegisterNode(const GMRCClassDefinition& node, bool inTree) {
    // An unexpected value is only reported. Registration goes on and treats it like 1.
    if (node.nameSearchAlgorithm > 1) DbgMsg(kDWarnInternal) << "Unexpected value for nameSearchAlgo";
    SesnKindInfo info;
    info.cleanupMode = node.cleanupMode;
    info.libraryFlag = node.libraryFlag;
    info.isGeneric = node.isGeneric != 0;
    // The parent, the open proxy and the leaf class count only for a node that is registered as
    // part of its tree. A node registered alone goes without them, even if its description has
    // them.
    const GMRCClassDefinition* const parent = inTree ? node.Node(node.parent) : nullptr;
    return RegisterKind(static_cast<uint16_t>(node.kind),
                        {node.Text(node.className),
                         node.Text(node.tagName),
                         parent ? parent->Text(parent->tagName) : nullptr,
                         node.Text(node.library),
                         {{kProcOpen, node.Text(node.open)},
                          {kProcClose, node.Text(node.close)},
                          {kProcCloseProxy, node.Text(node.closeProxy)},
                          {kProcFlatten3, node.Text(node.flatten3)},
                          {kProcUnflatten, node.Text(node.unflatten)},
                          {kProcDuplicate, node.Text(node.duplicate)},
                          {kProcEventReg, node.Text(node.eventReg)},
                          {kProcEventRegComplete, node.Text(node.eventRegComplete)},
                          {kProcEventFree, node.Text(node.eventFree)},
                          {kProcOpenWithContext, node.Text(node.preferredOpen)},
                          {kProcOpenWithContextProxy, inTree ? node.Text(node.openProxy) : ""},
                          {kProcLeafClassForTag, inTree ? node.Text(node.leafClass) : ""}}},
                        info, node.inheritanceMode, inTree, node.nameSearchAlgorithm != 0);
}

// Does not look at the state bytes or mark them, so a later GMRegisterClassDefTree still visits
// this node.
MgErr GMRegisterClassDefNode(const GMRCClassDefinition* node) {
    return node ? RegisterNode(*node, false) : MgErr{kErrBadArg};
}

// Indices of a node's two state bytes. A node without them is registered each time.
enum NodeState { kNodeRegistered, kChildrenRegistered };
// With state at 176, byte 176 tells of the node itself and byte 177 of everything below it. Once
// writes to them through the cast, so the memory of a node that has them must be writable.
static bool* StateOf(const GMRCClassDefinition& node, NodeState which) {
    return node.state ? reinterpret_cast<bool*>(const_cast<char*>(node.Text(node.state))) + which : nullptr;
}
// The mark is set only after success, so work that failed is tried again at the next call. There
// is no lock here; GMRegisterClassDefTree holds one around all uses.
template <class Work>
static MgErr Once(const GMRCClassDefinition& node, NodeState which, Work work) {
    bool* const isDone = StateOf(node, which);
    if (isDone && *isDone) return kErrNone;
    const MgErr err = work();
    if (!err && isDone) *isDone = true;
    return err;
}

// Climbs to the root first and registers on the way back: for C below B below A the order is A, B,
// C. An ancestor that is already marked ends the climb.
static MgErr RegisterWithAncestors(const GMRCClassDefinition& node) {
    return Once(node, kNodeRegistered, [&node] {
        const GMRCClassDefinition* const parent = node.Node(node.parent);
        const MgErr err = parent ? RegisterWithAncestors(*parent) : MgErr{kErrNone};
        return err ? err : RegisterNode(node, true);
    });
}
// Needs a mark of its own, because a node registered as somebody's ancestor may still have
// unregistered children. Each child comes before its own descendants, so its parent is always
// there. After an error the next call skips the children that are done and goes on from there.
static MgErr RegisterDescendants(const GMRCClassDefinition& node) {
    return Once(node, kChildrenRegistered, [&node]() -> MgErr {
        for (const GMRCClassDefinition* child = node.Node(node.firstChild); child;
             child = child->Node(child->sibling)) {
            MgErr err = Once(*child, kNodeRegistered, [child] { return RegisterNode(*child, true); });
            if (!err) err = RegisterDescendants(*child);
            if (err) return err;
        }
        return kErrNone;
    });
}
MgErr GMRegisterClassDefTree(GMRCClassDefinition* node) {
    if (!node) return kErrBadArg;
    const ObjMgrLock lock;  // the instances of a program share its nodes
    // This registers the node itself too. Other branches, such as the siblings of the node or of
    // its ancestors, are left alone.
    const MgErr err = RegisterWithAncestors(*node);
    return err ? err : RegisterDescendants(*node);
}

// Looks at the node first and then goes depth first through its children, so the first match in
// that order is returned.
template <class Visit>
static const GMRCClassDefinition* FindBelow(const GMRCClassDefinition& node, const Visit& isIt) {
    if (isIt(node)) return &node;
    for (const GMRCClassDefinition* child = node.Node(node.firstChild); child; child = child->Node(child->sibling))
        if (const GMRCClassDefinition* const found = FindBelow(*child, isIt)) return found;
    return nullptr;
}
const GMRCClassDefinition* FindClassDef(const GMRCClassDefinition& tree, std::string_view tagName) {
    // One side is a string_view, so this compares the characters and not the addresses.
    return FindBelow(tree, [&](const GMRCClassDefinition& node) { return node.Text(node.tagName) == tagName; });
}
MgErr GMCheckClassTreeLoaded(const GMRCClassDefinition& node) {
    // Asks for the class itself and not for the state bytes, so nodes without such bytes are
    // checked as well. The search ends at the first class that is missing.
    const auto isMissing = [](const GMRCClassDefinition& one) {
        return !FindGenericClass(
            MakeSesnKindId(static_cast<uint16_t>(one.kind), one.Text(one.className), one.Text(one.tagName)));
    };
    return FindBelow(node, isMissing) ? kErrNotAllLoaded : MgErr{kErrNone};
}

// Events.

static TDImpPtr FieldType(const GMEventField& field, const DSTM* types) {
    constexpr uint32_t kIsIndex = 0x80000000, kIsCText = 0x40000000, kIsShortText = 0x20000000;
    TDImpPtr type;
    // Tested before the other flags, since the remaining bits then form the index: 0x80000002
    // means entry 2 of types.
    if (field.type & kIsIndex) {
        if (types) type = types->Get(field.type & ~kIsIndex).type;
    } else if (field.type & kIsCText || field.type == kTCCStr) {
        type = TDImpPtr(new TDCStrImp);
    } else if (field.type & kIsShortText || field.type == kTCPStr) {
        type = TDImpPtr(new TDPStrImp);
    } else {
        type = MakeDefaultTDForTypeCode(static_cast<uint16_t>(field.type));
    }
    if (type && field.isArray) type = MakeArrayTD(1, type.Canonical());
    if (!type || !field.name) return type;
    // The name is set on a copy, so a type from the map or a shared one does not receive the name
    // of this field.
    type = type.StrippedCopy();
    return type.SetName(LStrHandleToStdString(field.name)) ? TDImpPtr() : type;
}

MgErr GMAddRCGenEventInfo(uint32_t kind, const char* className, const char* tagName, uint32_t count,
                          const GMEventField* fields, const DSTM* types, uint32_t event) {
    // The three highest bits are not part of the number: 0x40000005 is stored as event 5, and
    // OMEventFired2 must be called with 5 to find it.
    constexpr uint32_t kEventNumber = 0x1FFFFFFF;
    return TryMgErr([&]() -> MgErr {
        const TDOMIdImpPtr id = MakeSesnKindId(static_cast<uint16_t>(kind), StringOf(className), StringOf(tagName));
        if (!id) return kErrNoMemory;
        OMRCGenClass* const omClass = FindGenericClass(id);
        if (!omClass) return kErrNoRefnumClass;
        // Covers both the search and the addition, so an event reported by two threads is added
        // once.
        const ObjMgrLock lock;
        // The first description of an event stays. As this comes before the check of fields,
        // repeating a known event succeeds even without them.
        if (omClass->FindEvent(event & kEventNumber)) return kErrNone;
        if (!fields) return kErrBadArg;
        const TDWMultiContainer cluster = MakeClusterTD();
        for (uint32_t i = 0; i < count; i++) {
            // The list has to begin with the four standard fields, because OMEventFired2 leaves
            // out the first four when it converts the data. One bad field gives up the whole
            // event, and nothing is added.
            const TDImpPtr type = FieldType(fields[i], types);
            if (!type || cluster.AppendEltTD(type.Canonical())) return kErrNoMemory;
        }
        omClass->AddEvent(TDCountedRef<OMEvent>(new OMRCGenEvent(event & kEventNumber, cluster.Canonical())));
        return kErrNone;
    });
}
