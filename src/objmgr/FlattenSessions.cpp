// Sessions in saved data, where their kind's library can save them. Behind the name of the refnum stand, big-endian:
//
//     text the library's path | text the name of its function that describes the kind | i32 the library's flag
//     | text what the library has saved
//
// The data may come from anywhere. So an unknown kind is only made from a library in the engine's own folder, whatever
// the path in front of its name says. What cannot become a session is kept, and saved as it is.
#include <cstring>

#include "mgcore/DebugStream.h"
#include "mgcore/KeptModes.h"
#include "mgcore/MemoryManager.h"
#include "mgcore/QXExcept.h"
#include "mgcore/StringUtils.h"
#include "objmgr/Sessions.h"
#include "qxrt/Errors.h"
#include "qxrt/Files.h"
#include "qxrt/Sessions.h"
#include "tdcore/Above.h"
#include "tdcore/QXData.h"
#include "tdcore/TDOMIdKinds.h"
#include "tdcore/TDRefnumImp.h"

namespace {

using Flatten1Proc = MgErr(uint64_t session, uint32_t* size, LStrHandle data);
using Flatten2Proc = MgErr(uint64_t session, uint32_t* size, LStrHandle data, uint32_t flags, void* context,
                           const void* refnum);
using Flatten3Proc = MgErr(uint64_t session, LStrHandle* data, uint32_t flags, void* context, int64_t key,
                           LStrHandle* name);
using UnflattenProc = MgErr(uint64_t* session, LStrHandle* data);
using ClassInfoProc = MgErr(int32_t what, LStrHandle* text);

struct Flat {
    AutoDSHandle<LStrHandle> data, name;
};

template <class Call>
MgErr FlattenTwice(Call call, Flat* flat) {
    uint32_t size = 0;
    if (const MgErr err = call(&size, nullptr)) return err;
    if (!size) return kErrNone;
    if (size > INT32_MAX) return kErrNoMemory;
    *flat->data.Var() = reinterpret_cast<LStrHandle>(DSNewHClr(sizeof(int32_t) + size_t{size}));
    if (!flat->data) return kErrNoMemory;
    (*flat->data)->cnt = static_cast<int32_t>(size);
    const MgErr err = call(&size, flat->data.Get());
    return err || static_cast<uint32_t>((*flat->data)->cnt) == size ? err : MgErr{kErrGeneric};
}

// *saves: whether the library of the kind can save sessions.
MgErr FlattenNow(const OMRCGenTypeProps& props, uint64_t session, const void* value, bool* saves, Flat* flat) {
    const KeptModes kept;
    Flatten3Proc* flatten3;
    Flatten2Proc* flatten2;
    Flatten1Proc* flatten1;
    if (const MgErr err = props.Resolve(kProcFlatten3, &flatten3)) return err;
    if (flatten3) return flatten3(session, flat->data.Var(), 0, nullptr, -1, flat->name.Var());
    if (const MgErr err = props.Resolve(kProcFlatten2, &flatten2)) return err;
    if (flatten2)
        return FlattenTwice(
            [&](uint32_t* size, LStrHandle data) { return flatten2(session, size, data, 0, nullptr, value); }, flat);
    if (const MgErr err = props.Resolve(kProcFlatten, &flatten1)) return err;
    if (flatten1)
        return FlattenTwice([&](uint32_t* size, LStrHandle data) { return flatten1(session, size, data); }, flat);
    *saves = false;
    return kErrNone;
}

// What the thread has got from libraries for the value that it saves, by the refnum and the address of its value.
thread_local int32_t gSavings;
thread_local std::map<std::pair<const RefObject*, const void*>, FlatSession> gSaved;
const FlatSession* FindSaved(const RefObject* refnum, const void* value) {
    if (!gSavings) return nullptr;
    const auto found = gSaved.find({refnum, value});
    return found == gSaved.end() ? nullptr : &found->second;
}

std::string BytesOf(UHandle data) {
    return LStrHandleToStdString(reinterpret_cast<LStrHandle>(data));
}
UHandle AsBlock(LStrHandle text) {
    return reinterpret_cast<UHandle>(text);
}

// The saved data of the refnum's session. The library is asked twice, for the size and for the data, and both answers
// must agree: the first call remembers for the second. A refnum may occur several times in the saved value.
std::string SavedData(const TDImpPtr& type, const void* value, bool write, bool remember, size_t* nameSize) {
    RefObject* const refnum = RefObjOfValue(value);
    const OMRCGenTypeProps* const props = FindSesnProps(GetOMIdPtr(type));
    *nameSize = 0;
    if (const FlatSession* const saved = FindSaved(refnum, value)) {
        if (saved->name) *nameSize = sizeof(int32_t) + saved->name->size();
        return saved->data;
    }
    uint64_t session = 0;
    bool isOpen = false;
    std::string kept;
    {
        const RefObjHold hold(refnum);
        UserDefinedRefObject* const object = hold ? AsUserDefinedRefObject(refnum) : nullptr;
        if (!object) return {};
        kept = BytesOf(object->registryData);
        if (write || remember) {
            auto known = object->flattened.extract(value);
            if (known && write) return std::move(known.mapped().data);
        }
        if (!object->sessions.empty() && !object->closing) {
            session = object->sessions[0].session;
            // A session may have the number 0, and so have data that could not become a session.
            isOpen = session || kept.empty();
        }
    }
    if (!isOpen || !props) return kept;
    Flat flat;
    bool saves = true;
    MgErr err = kErrGeneric;
    try {
        err = FlattenNow(*props, session, value, &saves, &flat);
    } catch (...) {
        DbgMsg(kDWarn) << "An exception was thrown while saving data in external library. Qarnix can't continue";
    }
    if (err) {
        DbgMsg(kDWarn) << "An error occurred while saving data in an external library, data will not be saved";
        flat.data.Reset();
        flat.name.Reset();
    }
    if (!saves) return kept;
    const std::string bytes = LStrHandleToStdString(flat.data.Get());
    if (!remember && !gSavings) return bytes;
    FlatSession known{bytes, {}};
    if (remember && flat.name) {  // otherwise the refnum's own name has been written, or counted
        known.name = LStrHandleToStdString(flat.name.Get());
        *nameSize = sizeof(int32_t) + known.name->size();
    }
    if (gSavings) {
        gSaved[{refnum, value}] = std::move(known);
        return bytes;
    }
    const RefObjHold hold(refnum);
    UserDefinedRefObject* const object = hold ? AsUserDefinedRefObject(refnum) : nullptr;
    if (object) object->flattened[value] = std::move(known);
    return bytes;
}

SesnKindInfo KindOf(const TDImpPtr& type, const void* value) {
    if (const OMRCGenTypeProps* const props = FindSesnProps(GetOMIdPtr(type))) return props->Info();
    SesnKindInfo info;
    RefObject* const refnum = RefObjOfValue(value);
    const RefObjHold hold(refnum);
    if (const UserDefinedRefObject* const object = hold ? AsUserDefinedRefObject(refnum) : nullptr) {
        info.SetLibrary(object->savedLibrary);
        info.procs[kProcClassInfo] = object->savedInfo;
        info.libraryFlag = object->savedLibraryFlag;
    }
    return info;
}

}  // namespace

OneSaving::OneSaving() {
    gSavings++;
}
OneSaving::~OneSaving() {
    if (!--gSavings) gSaved.clear();
}

int32_t GMFlatRefnumData(const TDImpPtr& type, const void* value, QXDataWriter& writer, bool write, size_t nameSize) {
    const SesnKindInfo info = KindOf(type, value);
    const std::string library = info.LibraryPath(), &classInfo = info.procs[kProcClassInfo];
    size_t ownNameSize;
    const std::string data = SavedData(type, value, write, !write && !writer.HasFlag1(), &ownNameSize);
    if (write) {
        writer.WriteLStrString(library);
        writer.WriteLStrString(classInfo);
        writer.WriteInt32(static_cast<int32_t>(info.libraryFlag));
        writer.WriteLStrString(data);
    }
    size_t size = 4 * sizeof(int32_t) + library.size() + classInfo.size() + data.size();
    if (!write && ownNameSize) size += ownNameSize - nameSize;
    return static_cast<int32_t>(size);
}

bool GMWriteFlatName(const void* value, QXDataWriter& writer) {
    RefObject* const refnum = RefObjOfValue(value);
    std::optional<std::string> name;
    if (const FlatSession* const saved = FindSaved(refnum, value)) {
        name = saved->name;
    } else {
        const RefObjHold hold(refnum);
        UserDefinedRefObject* const object = hold ? AsUserDefinedRefObject(refnum) : nullptr;
        if (!object) return false;
        if (const auto known = object->flattened.find(value); known != object->flattened.end())
            name.swap(known->second.name);
    }
    if (name) writer.WriteLStrString(*name);
    return name.has_value();
}

// Reading.

namespace {

std::string EngineFolder() {
    Path path = FEmptyPath(nullptr);
    char* text = nullptr;
    if (path && !FResDir(path)) FPathToCStrPtr(path, &text);
    if (path) FDestroyPath(&path);
    const AutoDSPtr<char> owner(text);
    return text ? text : "";
}

// Asks the library for the names of its functions.
MgErr DescribeKind(SesnKindInfo* info) {
    constexpr int8_t kSelections[] = {kProcUnflatten,
                                      kProcFlatten,
                                      kProcOpen,
                                      kProcClose,
                                      kProcCloseProxy,
                                      kProcDuplicate,
                                      -1,
                                      -1,
                                      kProcEventReg,
                                      kProcEventFree,
                                      kProcOpenWithContext,
                                      kProcOpenWithContextProxy,
                                      kProcFlatten2,
                                      -1,
                                      kProcLeafClassForTag,
                                      kProcFlatten3};
    const OMRCGenTypeProps props(*info);
    ClassInfoProc* describe;
    if (const MgErr err = props.Resolve(kProcClassInfo, &describe)) return err;
    for (int32_t what = 0; what < static_cast<int32_t>(std::size(kSelections)); what++) {
        AutoDSHandle<LStrHandle> text;
        try {
            if (const MgErr err = describe(what, text.Var())) return err;
        } catch (...) {
            DbgMsg(kDWarn) << "External library called by Qarnix caused an exception";
            return kErrLibraryThrew;
        }
        if (kSelections[what] >= 0)
            info->procs[static_cast<size_t>(kSelections[what])] = LStrHandleToStdString(text.Get());
    }
    return kErrNone;
}

MgErr MakeKind(const TDOMIdImpPtr& id, const std::string& library, const std::string& classInfo, uint32_t flag) {
    SesnKindInfo info;
    info.SetLibrary(library);
    info.folder = EngineFolder();
    info.onlyInFolder = true;
    info.libraryFlag = flag;
    info.cleanupMode = static_cast<uint32_t>(kSesnCleanupNever);
    info.inheritanceMode = SesnKindInfo::UsualInheritance(OMIdTypeName(id) ? OMIdTypeName(id) : "");
    info.procs[kProcClassInfo] = classInfo;
    if (info.file.empty() || classInfo.empty() || info.folder.empty()) return kErrNoMemory;
    const MgErr err = DescribeKind(&info);
    return err ? err : GMDefineKindClass(id, info);
}

// *handled: the data have become a session, or aren't needed.
MgErr MakeSession(const TDImpPtr& type, RefObject* refnum, LStrHandle* data, bool* handled) {
    const OMRCGenTypeProps* const props = FindSesnProps(GetOMIdPtr(type));
    UnflattenProc* unflatten = nullptr;
    if (const MgErr err = props ? props->Resolve(kProcUnflatten, &unflatten) : MgErr{kErrNone}) return err;
    *handled = true;
    if (!unflatten) return kErrNone;
    uint64_t session = 0;
    const KeptModes kept;
    try {
        if (const MgErr err = unflatten(&session, data)) {
            *handled = false;
            return err;
        }
    } catch (...) {
        DbgMsg(kDWarn) << "An exception was thrown while registering data in external library";
        return kErrNone;
    }
    if (const MgErr err =
            GMRegisterSesnTDR(nullptr, session, refnum, nullptr, type, static_cast<uint32_t>(kSesnCleanupNever)))
        return err;
    const RefObjHold hold(refnum);
    if (UserDefinedRefObject* const object = hold ? AsUserDefinedRefObject(refnum) : nullptr)
        DSDisposeHandleVar(&object->registryData);  // of a session that could not be made earlier
    return kErrNone;
}

}  // namespace

MgErr GMFlatRefnumDataUnflatten(const TDImpPtr& type, void* value, QXDataReader& reader) {
    return TryMgErr([&]() -> MgErr {
        std::string library, classInfo;
        reader.ReadLStrString(library);
        reader.ReadLStrString(classInfo);
        const uint32_t flag = reader.ReadUInt32();
        AutoDSHandle<LStrHandle> data(reader.ReadLStrHandle());
        if (const MgErr err = reader.Status()) return err;

        const TDOMIdImpPtr& id = GetOMIdPtr(type);
        MgErr err = FindGenericClass(id) ? MgErr{kErrNone} : MakeKind(id, library, classInfo, flag);
        if (!data || !(*data)->cnt) return kErrNone;  // a refnum without a session, of any kind
        RefObject* refnum = RefObjOfValue(value);
        if (!IsValidRefObj(refnum)) {
            if (const MgErr failed =
                    FindOrAddRefObjEx(nullptr, &refnum, type, true, nullptr, kDefaultRefObjOwner, kCaseOfClass))
                return err ? err : failed;
            SetRefObjValue(value, refnum);
        }
        bool handled = false;
        if (!err) err = MakeSession(type, refnum, data.Var(), &handled);
        if (handled) return err;

        if (const MgErr failed =
                GMRegisterSesnTDR(nullptr, 0, refnum, nullptr, type, static_cast<uint32_t>(kSesnCleanupNever)))
            return failed;
        const RefObjHold hold(refnum);
        if (UserDefinedRefObject* const object = hold ? AsUserDefinedRefObject(refnum) : nullptr) {
            DSDisposeHandleVar(&object->registryData);
            object->registryData = AsBlock(data.Release());
            object->savedLibrary = library;
            object->savedInfo = classInfo;
            object->savedLibraryFlag = flag;
        }
        return kErrNone;
    });
}
