/*
 * Binds programs to the functions that they call in external libraries. Reading a saved reference
 * finds or makes one in the program; its link object loads the library and looks the function up,
 * and patching writes the addresses into a state record in the data space. The object is kept when
 * the library or the function is missing, so that a later load can look again and patch the
 * callers that are already there. It owns its hold on the library, and gives it back when it goes
 * or looks again.
 */
#include "linker/ExtFuncLinks.h"

#include <algorithm>
#include <utility>

#include "context/QXTarget.h"
#include "execsys/DataSpace.h"
#include "extcode/ExternalCode.h"
#include "extcode/LibraryNames.h"
#include "linker/BrokenVILog.h"
#include "linker/FileLocator.h"
#include "linker/LinkInfo.h"
#include "linker/LinkSaveInfo.h"
#include "linker/LoadState.h"
#include "linker/VILinkRefs.h"
#include "mgcore/DebugStream.h"
#include "mgcore/MemoryManager.h"
#include "mgcore/PathRef.h"
#include "mgcore/QXExcept.h"
#include "mgcore/Settings.h"
#include "mgcore/StringUtils.h"
#include "qxrt/Errors.h"
#include "saveload/LoadFailure.h"
#include "tdcore/QualifiedName.h"
#include "tdcore/TDContainer.h"
#include "typedesc/DSTM.h"
#include "vi/AutoFlag.h"

namespace {

// Functions of a library with this name match whatever their folder is, and get no status
// function.
constexpr char kEngine[] = "Qarnix";

// Null stands for an empty name as well as for a function that the library doesn't have.
ExtProc Find(ExtLib_t* library, const std::string& name) {
    ExtProc function = nullptr;
    return name.empty() || LoadExternalFunc(name.c_str(), library, &function) ? nullptr : function;
}

// Finds a library also by the system's loader, which knows more places, and more than one name for it.
class LibraryLocator final : public FileLocator {
public:
    LibraryLocator(const LinkIdentity& wanted, LoadState& load, const std::string& name)
        : FileLocator(wanted, load), m_name(name) {}
    // With a folder, the search comes first and the bare name last; without one, the system gets
    // the name first. Only kErrNotFound leads from the name to the search, so a library that was
    // found but refused ends the attempt with its own error.
    MgErr Load(bool hasFolder) {
        if (const MgErr err = hasFolder ? MgErr{kErrNotFound} : LoadByName(); err != kErrNotFound) return err;
        const MgErr err = Locate();
        return hasFolder && IsMissing(err) ? LoadByName() : err;  // the search may have been forbidden
    }
    // A cancelled search counts as missing, so the bare name still gets its turn and nobody is
    // told of a refusal.
    static bool IsMissing(MgErr err) { return err == kErrNotFound || err == kErrCancelled; }
    ExtLib_t* library = nullptr;  // the caller releases it
    uint8_t why[256] = {};        // why the system refuses a file that is there
    std::string refusal;          // the same for the first file that may be a library elsewhere

private:
    MgErr LoadByName() { return LoadExternalLib(m_name.c_str(), &library, why); }
    MgErr CheckFile(bool) override {
        std::string opened;
        const MgErr err = LoadExternalLibReportName(m_found.GetPath(), &library, why, &opened);
        // The system may open another file than the one that was asked for, so the identity takes
        // the path that it reports.
        if (!err) m_found = m_found.WithPath(AutoPath(PathRef(opened, PathRefFormatUnix())));
        if (err == kErrNotFound && refusal.empty() && PathRef(m_found.GetPath()).IsFile())
            refusal = PStrToStdString(why);
        return err;
    }
    bool IsFoundOtherwise() override { return !LoadByName(); }
    MgErr WhyRefused() override {
        const MgErr err = LoadExternalLibByAnyName(RealPath(m_found).ToString(PathRefFormatUnix()), &library, why);
        if (err != kErrNotFound && refusal == PStrToStdString(why)) refusal.clear();  // the user reads it at once
        return err;
    }

    const std::string m_name;
};

// The place where the library should be; only its name when no folder is known.
PathRef PlaceOf(const LinkIdentity& function, const std::string& library) {
    // For the function /opt/x/f and the library l.so this gives /opt/x/l.so. A relative path, or
    // one with no elements, gives only l.so, and from that LoadLibrary sees that no folder is
    // known.
    const PathRef path = RealPath(function);
    const bool hasFolder = path.IsOfRootKind(PathRef::kAbsolute) && path.Depth();
    return (hasFolder ? path.Parent() : PathRef(PathRef::kRelative)).Append(library);
}

}  // namespace

ExtFuncLinkObj::~ExtFuncLinkObj() {
    if (m_library) UnloadExternalLib(m_library);
}

// On a real-time target the library need not be on this machine. A function that isn't found is
// then no error of the object, and the load is a quiet one.
bool ExtFuncLinkObj::MayBeElsewhere() const {
    const QXTarget* const target = FindTargetOf(GetIdentity().GetContext());
    return target && target->IsRealTime();
}
bool ExtFuncLinkObj::FindOwnErrors() {
    return !m_function && !MayBeElsewhere();
}
// Keeps functions of the same name apart when their libraries lie in different folders. Without a
// path, or with the same name and path, they match at once; otherwise the loaded library is
// compared with the place where the wanted one should be.
bool ExtFuncLinkObj::IsThatOf(const LinkIdentity& wanted) const {
    std::string library, function;
    bool isD = false;
    if (!FIsAPath(wanted.GetPath()) || (FIsAPath(GetIdentity().GetPath()) && GetIdentity().SameNameAndPath(wanted)))
        return true;
    ParseExtFuncName(wanted.GetName(), &library, &function, &isD);
    const PathRef place = PlaceOf(wanted, library);
    return library == kEngine || !place.IsOfRootKind(PathRef::kAbsolute) ||
           !IsOfOtherFile(m_library, place.ToString(PathRefFormatUnix()));
}

MgErr ExtFuncLinkObj::LoadLibrary(LoadState& load) {
    std::string library, function;
    bool isD = false;
    ParseExtFuncName(GetIdentity().GetName(), &library, &function, &isD);
    const bool isNeeded = !MayBeElsewhere();
    const AutoFlag<uint64_t, LoadState*> asksNobody(&load, isNeeded ? uint64_t{0} : uint64_t{kLoadQuietly});
    const AutoPath file(PlaceOf(GetIdentity(), library));
    MgErr err = kErrNone;
    // The path is that of the library, so many functions of one library cause one search and one
    // question, not one for each function.
    if (load.HasFailedPath(file, &err)) return err;  // the user was asked for it, or has read why
    const bool hasFolder = FIsAbsPath(file);
    LibraryLocator locator(LinkIdentity::InitFromPath(file, GetIdentity().GetContext()), load, library);
    err = locator.Load(hasFolder);
    // The locator doesn't release the library, so the object takes it over here. It keeps it even
    // when the function isn't in it.
    m_library = locator.library;
    m_refusal = locator.refusal;
    m_function = err ? nullptr : Find(m_library, function);
    if (!m_function && isNeeded) SetFirstMissingDependency(library, true);
    // LookAgain asks for this mark, so one load doesn't search again for the same function with
    // each program that it reads.
    if (!m_function) load.AddSearchedFor(GetIdentity());
    // The text has its length in the first byte, so a zero there means that the system gave no
    // reason.
    const bool isRefused = err && !LibraryLocator::IsMissing(err) && locator.why[0];
    const bool isSought = isNeeded && !(load.flags & (kLoadSearchesNot | kLoadForReference));
    // A refusal is always noted. Another failure is noted only when the library is needed here and
    // neither flag limited the search, as a limited one doesn't prove that the library is missing.
    if (isRefused || (err && isSought)) load.AddFailedPath(file, err);
    if (isRefused) TellUserAfterLoad(err, {reinterpret_cast<const char*>(locator.why + 1), locator.why[0]}, load);
    return err;
}

void ExtFuncLinkObj::LookAgain(LoadState& load) {
    if (!IsBad() || load.HasSearchedFor(GetIdentity())) return;
    const bool hadLibrary = m_library;  // it may be an older one without the function
    // The field is cleared before the load, which can return early for a path that has failed; the
    // released library would otherwise stay in it.
    if (m_library) UnloadExternalLib(std::exchange(m_library, nullptr));
    LoadLibrary(load);
    // If there was a library, the callers hold addresses from it that are no longer valid, so they
    // are patched even when nothing new was found.
    if (!hadLibrary && !m_library) return;  // it is still missing, for very many callers perhaps
    LinkRefWalk callers;
    callers.refs = GetReferringLinkRefs();
    for (size_t i = 0; i < callers.refs.size(); i++)
        if (callers.refs[i]) callers.refs[i]->Patch(this);
    TestBroken();
}

bool DSToExtFuncLinkRef::MayReferTo(const LinkObj& object) const {
    if (!DataSpaceLinkRef::MayReferTo(object)) return false;
    // The present refee stays acceptable. Only another object with a matching identity has its
    // library compared, which keeps the reference from a namesake in another file.
    return &object == GetRefee() || !object.GetIdentity().Matches(GetIdentity()) ||
           static_cast<const ExtFuncLinkObj&>(object).IsThatOf(GetIdentity());
}

LinkObj* DSToExtFuncLinkRef::LoadRefee(LoadState& load, MgErr* err) {
    auto* const object = new ExtFuncLinkObj(GetIdentity());
    // A missing library doesn't stop the load: the object is returned without its function, and
    // LookAgain can complete it later.
    if (const MgErr missing = object->LoadLibrary(load))
        DbgMsg(kDDump) << "DSToExtFuncLinkRef: no library for " << GetIdentity() << ": " << missing;
    *err = object->Complete(&load);
    return object;
}

// Whether a program's types describe a record, which compilers save as a cluster, with its texts and its path at these
// offsets.
static bool HasRecord(const TDImpPtr& type, int64_t at, const std::vector<int64_t>& texts, int64_t path) {
    // Offsets count from the start of the outermost record: a string at 8 in a cluster at 8 is
    // tested as 16. A type with shape code 0 passes anywhere, and -1 for the path allows none, as
    // offsets aren't negative.
    if (type.IsCluster()) {
        for (uint32_t i = 0; i < type.NumElts(); i++)
            if (!HasRecord(GetEltTDR(type, i), at + type.EltOffset(i), texts, path)) return false;
        return true;
    }
    return !type.ShapeCode() || (type.IsPath() && at == path) ||
           (type.IsString() && std::find(texts.begin(), texts.end(), at) != texts.end());
}
// Looks for the node in the data that clones share; on null, StateAt looks in the clone's own data
// instead.
const ExtFuncNode* SharedNodeAt(const DSHeader* program, int32_t offset) {
    const DSTM* const types = program->typeMap;
    const uint8_t* const shared = program->viInvariantDataSpacePtr;
    if (!types || offset < 0 || shared == reinterpret_cast<const uint8_t*>(program)) return nullptr;
    const auto entryAt = [types](uint32_t i) -> const DSTMEntry& { return types->Get(i | DSTM::kSecondTable); };
    const auto wanted = static_cast<uint32_t>(offset);
    // Finds the first entry that isn't below the wanted offset, which needs entries sorted by
    // offset. With 0, 8, 8, 24 at the indexes 1 to 4 and 8 wanted, the middles are 3, 2 and 1, and
    // first ends at 2.
    uint32_t first = 1, end = types->SecondCount();
    while (first < end) {  // each call may come here, so the search is a quick one
        const uint32_t middle = first + (end - first) / 2;
        if (entryAt(middle).offset < wanted)
            first = middle + 1;
        else
            end = middle;
    }
    // Several entries can start at one offset, such as a cluster and its first element, so each is
    // tried until one has the size and the texts of a node.
    for (uint32_t i = first; i < types->SecondCount() && entryAt(i).offset == wanted; i++) {
        const TDImpPtr& type = entryAt(i).type;
        if (type.IsCluster() && type.ShapeCode() && type.DataSize() == sizeof(ExtFuncNode) &&
            HasRecord(type, 0, {8, 16, 24, 32}, -1))
            return reinterpret_cast<const ExtFuncNode*>(program->dataSpace->Value(i | DSTM::kSecondTable));
    }
    return nullptr;
}

// The node says at which offset the state lies, so it has to be found first. The pointer to it is
// set even when the state isn't found.
ExtFuncState* DSToExtFuncLinkRef::StateAt(DataSpace& dataSpace, int32_t offset, const ExtFuncNode** node) const {
    *node = SharedNodeAt(dataSpace.Header(), offset);
    if (!*node) *node = static_cast<const ExtFuncNode*>(PlaceAt(dataSpace, offset, sizeof(ExtFuncNode)));
    if (!*node) return nullptr;
    const int32_t at = (*node)->state;
    const DSTM* const types = dataSpace.Header()->typeMap;
    const uint32_t index = types && at >= 0 ? types->IndexAt(static_cast<uint32_t>(at)) : DSTM::kNoValue;
    const DSTMEntry* const entry = index == DSTM::kNoValue ? nullptr : &types->Get(index);
    // The entry counts only if it starts exactly at the offset and has its text and path where
    // ExtFuncState has them. Otherwise PlaceAt decides, which also gets negative offsets.
    const bool isRecord = entry && entry->offset == static_cast<uint32_t>(at) && entry->type.IsCluster() &&
                          entry->type.ShapeCode() && entry->type.DataSize() == sizeof(ExtFuncState) &&
                          HasRecord(entry->type, 0, {offsetof(ExtFuncState, statusText)}, offsetof(ExtFuncState, path));
    return reinterpret_cast<ExtFuncState*>(isRecord ? dataSpace.Value(index)
                                                    : PlaceAt(dataSpace, at, sizeof(ExtFuncState)));
}
void DSToExtFuncLinkRef::ReleaseOffset(DataSpace& dataSpace, int32_t offset) {
    const ExtFuncNode* node;
    ExtFuncState* const state = StateAt(dataSpace, offset, &node);
    if (!state) return;
    FDestroyPath(&state->path);
    DSDisposeHandleVar(reinterpret_cast<UHandle*>(&state->statusText));
}

void DSToExtFuncLinkRef::PatchOffset(DataSpace& dataSpace, int32_t offset) {
    const ExtFuncNode* node;
    ExtFuncState* const place = StateAt(dataSpace, offset, &node);
    if (!place) return;
    ExtFuncState& state = *place;
    const auto* const refee = static_cast<const ExtFuncLinkObj*>(GetRefee());
    ExtLib_t* const library = refee ? refee->GetLibrary() : nullptr;
    // Every address is written anew, also as null, so that none from an earlier library stays
    // behind.
    state.function = refee ? refee->GetFunction() : nullptr;
    for (size_t i = 0; i < std::size(state.callbacks); i++)
        state.callbacks[i] = library ? Find(library, LStrHandleToStdString(node->callbacks[i])) : nullptr;
    // The colon keeps out libraries whose names only begin in the same way, such as Qarnix2.
    const bool isEngine = GetIdentity().GetName().starts_with(std::string(kEngine) + ":");
    state.status = library && !isEngine ? Find(library, kExtStatusFunction) : nullptr;
    state.asksStatus = state.status != nullptr;
    if (!refee) {
        ReleaseOffset(dataSpace, offset);
    } else if (FIsAPath(GetIdentity().GetPath())) {
        // The state owns its path, so the identity's path is copied into it. If none can be made,
        // it stays null.
        if (!state.path) state.path = FEmptyPath(nullptr);
        if (state.path) FPathCpy(state.path, GetIdentity().GetPath());
    }
}

static DSToExtFuncLinkRef* FindCallOf(const LinkObj& refer, const LinkIdentity& function) {
    const auto isIt = [&](const LinkRef* ref) {
        return ref->GetType() == FourCC("DSEF") && ref->GetIdentity().Matches(function) &&
               (!ref->GetRefee() || static_cast<const ExtFuncLinkObj*>(ref->GetRefee())->IsThatOf(function));
    };
    // The first match may belong to a library in another folder, so the others are then searched
    // for the right one. Without a first match that search is spared.
    LinkRef* const first = FindHeldLinkRef(refer, function, FourCC("DSEF"));
    if (!first || isIt(first)) return static_cast<DSToExtFuncLinkRef*>(first);
    const std::vector<LinkRef*>& all = refer.GetHeldLinkRefs();
    const auto found = std::ranges::find_if(all, isIt);
    return found == all.end() ? nullptr : static_cast<DSToExtFuncLinkRef*>(*found);
}

static MgErr ReadDSToExtFunc(QXDataReader& reader, uint32_t, LinkObj& refer, LoadState* load) {
    ExtFuncLinkSaveInfo saved;
    if (const MgErr err = saved.Read(reader, refer)) return err;
    return TryMgErr([&]() -> MgErr {
        QualifiedName name;
        std::string library = saved.refee.GetName();
        // With marks, a.b.so becomes a.b.*, as only the part from the last dot is replaced; a name
        // without a dot stays as it is.
        const size_t dot = library.rfind('.');
        if (saved.hasMarks && dot != std::string::npos) library.replace(dot, std::string::npos, ".*");
        const bool hasMarks = library.find('*') != std::string::npos;
        if (const MgErr err = name.Insert(MakeExtFuncName(library, saved.function, hasMarks, saved.isD), 0)) return err;
        const LinkIdentity function = saved.refee.WithQualifiedName(name);
        if (function.IsNull()) return kErrNoMemory;
        // This comes before the reference is looked up or made, so that it can meet an object
        // whose library is loaded by now. Without a load no object is tried again.
        for (LinkObj* const missed : load ? FindNamesakes(function, FourCC("XFun")) : std::vector<LinkObj*>())
            if (auto* const its = static_cast<ExtFuncLinkObj*>(missed); its->IsBad() && its->IsThatOf(function))
                its->LookAgain(*load);  // not for another library, which this program doesn't need
        // Several saved entries for one function end in one reference, which patches all their
        // offsets.
        if (DSToExtFuncLinkRef* const known = FindCallOf(refer, function))
            known->AddOffsets(saved.offsets);
        else
            (new DSToExtFuncLinkRef(function, refer, saved.offsets))->Load(load);
        // Only with this setting is the VI told, both when there is no object and when the object
        // has no function.
        const LinkRef* const ref = GetSetting("Linker.NotifyOnMissingExtFunc") ? FindCallOf(refer, function) : nullptr;
        const auto* const found = ref ? static_cast<const ExtFuncLinkObj*>(ref->GetRefee()) : nullptr;
        if (ref && !(found && found->GetFunction()) && refer.GetVI())
            NotifyVIOfChangedLink(*refer.GetVI(), "DSToExtFuncLinkRef::UnFlatten", function);
        return kErrNone;
    });
}
static const LinkRefTypeRegistration gExtFuncs(FourCC("DSEF"), ReadDSToExtFunc);
