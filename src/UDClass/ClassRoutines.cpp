/*
 * Gives compiled code its operations on class values: copying, comparing, resetting, dispatching
 * methods, and finding names, paths and defaults. Dispatch takes two steps: a method's name gives
 * an index into the first row of the class's table, and the index gives the data space to run. If
 * the short path finds no data space, a longer function loads lost methods where it can, and
 * otherwise tells a missing class from a missing or unreserved method. Values arrive as pointers
 * to instance pointers, and the instance may be null. Class files are loaded on the UI thread.
 */
#include "UDClass/ClassRoutines.h"

#include <algorithm>
#include <memory>
#include <string>

#include "QXManager/Above.h"
#include "UDClass/ClassDataVisitor.h"
#include "UDClass/ClassFinishing.h"
#include "UDClass/MutationHistory.h"
#include "UDClass/OMUDClassMgr.h"
#include "UDClass/UDClassInst.h"
#include "UDClass/UDClassLibrary.h"
#include "context/Above.h"
#include "execsys/Above.h"
#include "execsys/DSHeader.h"
#include "execsys/DataSpace.h"
#include "execsys/UIThreadCall.h"
#include "execsys/VIRuns.h"
#include "libraries/LibraryLoading.h"
#include "linker/FileLocator.h"
#include "mgcore/DebugStream.h"
#include "mgcore/MemoryManager.h"
#include "mgcore/PathRef.h"
#include "mgcore/QXExcept.h"
#include "qxrt/Archives.h"
#include "qxrt/Errors.h"
#include "tdcore/TDUDClassInst.h"
#include "typedesc/DSTM.h"
#include "vi/VI.h"
#include "windows/PostWork.h"

// Values.

MgErr UDClassInstCopy(UDClassInst* const* source, UDClassInst** destination) {
    return CopyUDClassInstToContext(*source, destination, 0, 0);
}
MgErr UDClassInstSeparateFromDefaultDefault(UDClassInst** value) {
    return SeparateFromDefaultDefault(value);
}
MgErr DataContainingUDClassInstSeparateFromDefaultDefault(const DSTM* types, uint32_t index, void* data) {
    // The type comes from the table, so an index without an entry is refused before the data are
    // touched.
    const DSTMEntry* const entry = DSTMGetTD(*types, index);
    return entry ? SeparateClassData(entry->type, data) : kErrBadArg;
}

// Two nulls match, but a single null gives kErrNotOfClass. Otherwise the value's class must be the
// target's or one below it: with Circle below Shape, a Circle passes for a Shape target, and a
// Shape fails for a Circle target.
MgErr UDClassInstCompareDowncast(UDClassInst* const* value, UDClassInst* const* target) {
    if (!*value || !*target) return *value == *target ? MgErr{kErrNone} : kErrNotOfClass;
    const OMUDClass &udClass = ClassOf(**value), &wanted = ClassOf(**target);
    return &udClass == &wanted || udClass.IsDescendantOf(wanted) ? MgErr{kErrNone} : kErrNotOfClass;
}

// Resets to the default of the type at this index, whatever class the value has now. An unknown
// index leaves the value alone.
MgErr UDClassInstDeflate(const DSTM* types, uint32_t index, UDClassInst** value) {
    const DSTMEntry* const entry = DSTMGetTD(*types, index);
    return entry ? entry->type.ResetToDefaultData(value) : kErrBadArg;
}
// The value becomes the default of the class that the model has at run time. A null model leaves
// it as it was.
MgErr UDClassInstResetForZeroIteration(UDClassInst* const* model, UDClassInst** value) {
    if (*model) SetToClassDefault(value, ClassOf(**model));
    return kErrNone;
}

int32_t UDClassInstNotEqualTest(UDClassInst* const* a, UDClassInst* const* b) {
    return UDClassInstDiffer(*a, *b);
}
int32_t UDClassInstCompare(UDClassInst* const* a, UDClassInst* const* b) {
    return CompareUDClassInst(*a, *b);
}
MgErr UDClassInstGetParentDefault(UDClassInst* const* value, UDClassInst** parentDefault) {
    // A null value and a class without a parent both give null, and neither is an error.
    OMUDClass* const parent = *value ? ClassOf(**value).GetParentClass() : nullptr;
    *parentDefault = parent ? parent->DefaultInst() : nullptr;
    return kErrNone;
}
void GetOfstOfOneLvlDataOfstForOMUDClass(uint32_t* offset) {
    if (offset) *offset = OMUDClass::LevelOffsetOffset();
}

// Dispatch.

static int32_t FindMethod(const UDClassInst* value, ConstPStr method) {
    // The method's name is a Pascal string: the first byte is the length, so 3, R, u, n means the
    // three characters from method + 1. The answer is -1 for an unknown name, but also for a null
    // value or an empty table.
    if (!value || !method) return -1;
    const auto table = ClassOf(*value).Dispatch();
    return table && !table->rows.empty()
               ? table->rows.front().Find({reinterpret_cast<const char*>(method + 1), method[0]})
               : -1;
}
// An unknown method gives -1 and no error here. The failure shows up when the index is used for a
// call.
void UDClassInstGetDispatchIndex(UDClassInst* const* value, ConstPStr method, int32_t* index, uint32_t* word) {
    if (index)
        *index = FindMethod(*value, method);
    else
        DbgMsg(kDWarnInternal) << "Cannot pass NULL to UDClassInstGetDispatchIndex";
    if (word) *word = 0;
}
void UDClassInstGetDispatchIndexInterfaceOrClass(UDClassInst* const* value, ConstPStr method, uint32_t* interfaceId,
                                                 int32_t* index, uint32_t* word) {
    // The two results belong together, so neither is written if one of the pointers is null.
    if (interfaceId && index) {
        *index = FindMethod(*value, method);
        *interfaceId = *value ? ClassOf(**value).DispatchId() : 0;
    } else {
        DbgMsg(kDWarnInternal) << "Cannot pass NULL to UDClassInstGetDispatchIndexInterfaceOrClass";
    }
    if (word) *word = 0;
}

// A method of a missing class can't be called: an alert names the class, and the run ends.
static void StopForMissingClass(const OMUDClass& missing, int32_t source, DSHeader* caller) {
    EndRunOfCallers(caller, source, kErrMissingClass);
    // The text is made now and copied into the posted work, which then needs nothing from the
    // class when it runs.
    const std::string name = missing.Identity().GetDisplayString();
    PostWork([name] { ErrDialogStd(kErrMissingClass, name); });  // one alert is enough, even if several calls fail
}

// A class that stayed in memory for its values alone has lost its methods. They come back when one of them is called.
// Without their files the class would be broken, and with it the programs that use a class above it.
static void LoadLostMethods(const OMUDClass& udClass) {
    // Does nothing if the class still has its methods or its files are lost. No result is passed
    // on: callers look into the dispatch table again to see whether loading has helped.
    CallOnUIThread([&udClass] {
        return TryMgErr([&udClass] {
            UDClassLibrary* const library = AsClassLibrary(LookupLinkObj(udClass.Identity(), kClassLink));
            if (!library || !library->HasOnlyValues() || library->HasLostFiles()) return;
            // The load state must exist before ClassLoad, which uses it, and both must last until
            // LoadMethodsAgain has returned.
            const LoadStateScope load(library->GetIdentity(), kLoadQuietly);
            const ClassLoad scope(load.Get());
            library->LoadMethodsAgain();
        });
    });
}

// When isFound is true the table has a VI for the method, and just its data space is missing. For
// a placeholder the caller's run is ended as well, if a caller is given.
static MgErr FailDispatch(const UDClassInst* value, bool isFound, int32_t source, DSHeader* caller) {
    if (!value || !value->udClass->IsPlaceholder()) return isFound ? kErrMethodNotReserved : kErrNoClassMethod;
    DbgMsg(kDWarn) << "the class " << ClassOf(*value).Identity() << " of a value is not in memory";
    if (caller) StopForMissingClass(ClassOf(*value), source, caller);
    return kErrMissingClass;
}
MgErr UDClassInstGetDispatchReservedDSHWithDispatchId(UDClassInst* const* value, uint32_t interfaceId, int32_t index,
                                                      DataSpace** program, int32_t source, DSHeader* caller) {
    if (!program) {
        DbgMsg(kDWarnInternal) << "Cannot pass NULL to UDClassInstGetDispatchDSH";
        return kErrGeneric;
    }
    *program = nullptr;
    // Answers whether the method has a VI, while *program tells whether it has a data space;
    // FailDispatch needs both facts. The table is fetched inside, so a second try sees methods
    // loaded in between.
    const auto find = [&] {
        const auto table = ClassOf(**value).Dispatch();
        const DispatchEntry* const entry = table ? table->Find(interfaceId, index) : nullptr;
        *program = entry ? entry->space : nullptr;
        return entry && entry->vi;
    };
    bool isFound = *value && find();
    // Nothing is loaded for a call without a caller. Placeholders go straight to FailDispatch.
    if (!isFound && *value && caller && !(*value)->udClass->IsPlaceholder()) {
        LoadLostMethods(ClassOf(**value));
        isFound = find();
    }
    return *program ? MgErr{kErrNone} : FailDispatch(*value, isFound, source, caller);
}
// Kept short, since every call of a method passes here. The function below finds out why a call fails.
MgErr UDClassInstGetDispatchReservedDSH(UDClassInst* const* value, int32_t index, DataSpace** program, int32_t source,
                                        DSHeader* caller) {
    if (program && *value) {
        // The cast lets one comparison reject negative and too large indices: -1 becomes
        // 4294967295. An empty slot isn't an error yet, but goes on to the longer function, as
        // null arguments do.
        const auto table = ClassOf(**value).Dispatch();
        DataSpace* const space =
            table && uint32_t(index) < table->spaces.size() ? table->spaces[uint32_t(index)] : nullptr;
        if (space) {
            *program = space;
            return kErrNone;
        }
    }
    return UDClassInstGetDispatchReservedDSHWithDispatchId(value, 0, index, program, source, caller);
}

// Searches by the method's name instead of an index, and also wants a VI that can run. *target is
// already set when the answer is kErrNotExecutable, so callers must go by the error and not by the
// pointer.
MgErr FindDispatchTargetDataSpace(const VirtualInstrument& method, const void* value, DataSpace** target) {
    const UDClassInst* const inst = value ? *static_cast<UDClassInst* const*>(value) : nullptr;
    *target = nullptr;
    if (!inst || inst->udClass->IsPlaceholder()) return kErrMissingClass;
    const auto find = [&]() -> MgErr {
        const auto table = ClassOf(*inst).Dispatch();
        if (!table) return kErrNoMemory;
        const int32_t index = table->rows.empty() ? -1 : table->rows.front().Find(method.Identity().GetName());
        const DispatchEntry* const entry = table->Find(0, index);
        if (!entry) return kErrGeneric;
        if (!entry->vi) return kErrNoClassMethod;
        *target = entry->space;
        return !entry->space ? kErrMethodNotReserved : entry->vi->GetExecState() ? MgErr{kErrNone} : kErrNotExecutable;
    };
    const MgErr err = find();
    // Loading can help just where the table has an entry without a VI. Other results, success
    // included, are final.
    if (err != kErrNoClassMethod) return err;
    LoadLostMethods(ClassOf(*inst));
    return find();
}
std::vector<VirtualInstrument*> ListDispatchTargets(const VirtualInstrument& method) {
    std::vector<VirtualInstrument*> all;
    const UDClassLibrary* const library = GetOwningClass(method);
    const std::string& name = method.Identity().GetName();
    if (!library || !library->GetClassObject()) return all;
    // Collects the VIs that the classes of the family would run. Classes that inherit a method
    // share its VI: if B inherits from A and C overrides, the entries A, A, C give a list of two.
    // Entries without a VI are left out.
    library->GetClassObject()->VisitFamily([&](const OMUDClass& one) {
        const auto table = one.Dispatch();
        const bool hasRows = table && !table->rows.empty();
        const DispatchEntry* const entry = hasRows ? table->Find(0, table->rows.front().Find(name)) : nullptr;
        if (entry && entry->vi && std::find(all.begin(), all.end(), entry->vi) == all.end()) all.push_back(entry->vi);
    });
    return all;
}

// Merely checks that an earlier step has filled in *program. A null one is logged and reported as
// kErrNoMemory.
MgErr UDClassGetDSFromHTable(DataSpace** program, void**) {
    if (program && *program) return kErrNone;
    DbgMsg(kDWarnInternal) << "Got a NULL dataSpace in UDClassGetDSFromHTable??";
    return kErrNoMemory;
}
void UDClassDisposeDSHTable(void**) {}

// Names and paths.

MgErr QXClassPathFromInstance(UDClassInst* const* value, Path* path) {
    // *path must not hold a path yet; otherwise the call is refused.
    if (!value || !*value || !path || PathRef(*path).IsAPath()) return kErrBadArg;
    const OMUDClass& udClass = ClassOf(**value);
    if (udClass.IsPlaceholder()) return kErrClassNotInMemory;
    return TryMgErr([&]() -> MgErr {
        // A class with a file gives the file's path. One without gives a relative path made of its
        // name alone, and the root class without a file gives an absolute path with no parts.
        PathRef found(PathRef::kAbsolute);
        const PathRef own(udClass.Identity().GetPath());
        if (own.IsAPath() && own.Depth())
            found = own;
        else if (!udClass.IsRoot())
            found = PathRef(PathRef::kRelative).Append(udClass.Identity().GetName());
        // The path is finished before the swap, so a failure leaves *path as it was.
        AutoPath made(found);
        if (!made) return kErrNoMemory;
        std::swap(*path, *made.Var());
        return kErrNone;
    });
}

// A placeholder knows the name of its class, but is refused here because the class itself isn't
// loaded.
MgErr QXClassNameFromInstance(UDClassInst* const* value, LStrHandle* name) {
    if (!value || !*value || !name) return kErrBadArg;
    if ((*value)->udClass->IsPlaceholder()) return kErrClassNotInMemory;
    return TryMgErr([&]() -> MgErr {
        std::string text;
        const MgErr err = (*value)->udClass->Name().ToString(&text);
        return err ? err : LStrFromPtr(name, int32_t(text.size()), text.data());
    });
}

MgErr QXClassMyMutationHistoryToG(UDClassInst* const* value, UHandle* history) {
    if (!value || !*value || !history) return kErrBadArg;
    const OMUDClass& udClass = ClassOf(**value);
    // The root class and placeholders are refused before a history is asked for, so a null history
    // below is reported as a lack of memory.
    if (udClass.IsRoot() || udClass.IsPlaceholder()) return kErrGeneric;
    const std::shared_ptr<const MutationHistory> its = udClass.GetHistory();
    return its ? its->ToG(history) : MgErr{kErrNoMemory};
}
MgErr QXClassMyMutationHistoryFromG(UDClassInst* const*, UHandle*) {
    return kErrNotSupported;
}

// With a null value this just tests whether the class can make values. The reason that
// CheckInstantiable gives is replaced by kErrClassUnusable.
static MgErr GiveDefaultInstance(OMUDClass& udClass, UDClassInst** value) {
    if (udClass.CheckInstantiable()) return kErrClassUnusable;
    if (value) SetToClassDefault(value, udClass);
    return kErrNone;
}
static MgErr GiveDefaultInstance(const UDClassLibrary& library, UDClassInst** value) {
    if (OMUDClass* const udClass = library.GetClassObject()) return GiveDefaultInstance(*udClass, value);
    const LinkIdentity& its = library.GetIdentity();
    OMUDClassMgr* const all = OMUDClassMgr::Get();
    OMUDClassRef other;  // from another file: a context has one class of a name
    // The search answers zero when it finds a class, so isTaken means that a class of this name is
    // already loaded in the context, though this library has no class object.
    const bool isTaken =
        all && !all->FindUDClassByName(its.GetQualifiedName(), its.GetContext(), IUDClassMgr::kLoaded, &other);
    return isTaken ? kErrNameIsTaken : kErrClassUnusable;
}
MgErr QXClassDefaultInstanceFromName(LStrHandle name, uint32_t application, UDClassInst** value) {
    if (!OMUDClassMgr::Get()) return kErrNotSupported;
    if (!name || !(*name)->cnt) return kErrBadArg;
    const uint64_t context = ContextOfAppRefnum(application);
    if (!context) return kErrNoContext;
    QualifiedName wanted;
    if (const MgErr err = wanted.SetFromLStr(*name)) return err;
    OMUDClassRef udClass;
    const MgErr err = OMUDClassMgr::Get()->FindUDClassByName(wanted, context, IUDClassMgr::kLoaded, &udClass);
    // No file is opened to look for the class, so a name that isn't found means a class that isn't
    // in memory. Other errors pass unchanged.
    if (err) return err == kErrNotFound ? kErrClassNotInMemory : err;
    return GiveDefaultInstance(*udClass, value);
}

MgErr LoadDefaultInstance(Path path, const QualifiedName& name, uint64_t context, uint32_t options,
                          UDClassInst** value) {
    return TryMgErr([&]() -> MgErr {
        const PathRef file(path);
        if (!file.IsAPath() || !file.Depth()) return kErrNotFound;
        const AutoPath found(RealPath(file));
        if (FExistsUseContainer(found, nullptr, 0) != 1) return kErrOtherKindOfFile;
        // A given name decides twice: here for the identity, and below for the function that
        // loads. Both tests must agree, or the load state would belong to another identity than
        // the library.
        const LinkIdentity identity =
            name.Size() ? LinkIdentity::Intern(name, context, found) : LinkIdentity::InitFromPath(found, context);
        const LoadStateScope load(identity, options);
        MgErr err;
        const UDClassLibrary* const library =
            AsClassLibrary(name.Size() ? LoadQXLibraryFile(&err, identity, load.Get())
                                       : LoadQXLibraryFromPath(&err, found, context, load.Get()));
        if (err) return err;
        err = library ? GiveDefaultInstance(*library, value) : MgErr{kErrOtherKindOfFile};
        // Errors of the load have already returned. This is for a library that did load but gives
        // no value, for example because its class can't be instantiated; it needn't stay if
        // nothing else uses it.
        if (err) CloseUnusedLibraries();
        return err;
    });
}
MgErr QXClassDefaultInstanceFromPath(Path path, uint32_t application, uint32_t options, UDClassInst** value) {
    const uint64_t context = ContextOfAppRefnum(application);
    if (!context) return kErrNoContext;
    // The references in the lambda stay valid because the call waits for the result. The empty
    // name means that the file's own name is used.
    return CallOnUIThread([&] { return LoadDefaultInstance(path, {}, context, options, value); });
}
