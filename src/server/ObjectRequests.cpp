// Properties and methods of the objects of panels, from the reference to the object itself. Each request goes down from
// the panel's root, as a click does: so owners lay out their changed parts, and programs hear of new values.
#include <algorithm>

#include "context/ContextConfig.h"
#include "controls/PlugInDDO.h"
#include "execsys/DataSpace.h"
#include "heapobjs/Above.h"
#include "heapobjs/CoordSystems.h"
#include "heapobjs/DoitPaths.h"
#include "heapobjs/EventContexts.h"
#include "heapobjs/OHExtension.h"
#include "heapobjs/ObjectProperties.h"
#include "mgcore/DebugStream.h"
#include "panel/PanelLoading.h"
#include "panel/UpdateQueue.h"
#include "panes/Pane.h"
#include "server/Above.h"
#include "server/Application.h"
#include "server/ObjectTagMethods.h"
#include "server/ReferencesPriv.h"
#include "server/VIMethodsPriv.h"
#include "typedesc/CompatibilityTypes.h"
#include "undo/Transactions.h"
#include "vi/Above.h"
#include "vi/VI.h"
#include "vicontrols/DIdereda.h"

namespace {

// True for properties that do their work even when the program wants no answer.
bool RunsWithoutData(const PropEntry& entry) {
    const auto does = [](uint32_t id) { return id == 0x6337408 || id == 0x7DBC6401 || id == 0x2710940B; };
    if (!(entry.flags & PropEntry::kHasPath)) return does(entry.id);
    // One matching id anywhere in the path is enough, so a path runs even when its last id is an
    // ordinary property.
    for (int32_t i = 0; entry.path && i < entry.path->count; i++)
        if (does(entry.path->ids[i])) return true;
    return false;
}
constexpr uint32_t kValue = 0x6332012, kDefaultValue = 0x6332013, kSignalValue = 0x6332024;

// True for properties whose types no class tells: their values have types of their own.
bool IsAlwaysKnown(const PropEntry& entry) {
    const bool hasPath = entry.flags & PropEntry::kHasPath;
    const uint32_t id = entry.id;
    // The test is for plain ids only. The same id at the end of a path still goes through the
    // class check in AccessProperty.
    return !hasPath && (id == kValue || id == 0x6342808 || id == 0x6344006 || id == 0x633E001);
}

// Sets *object to null first, so it is null after each error. The panel is loaded when the VI is
// in memory without it, which means that a mere property read can cause a load.
MgErr FindObject(const QXObjRef& ref, BasicObject** object) {
    *object = nullptr;
    VirtualInstrument* const vi = ref.GetVI();
    if (!vi || ref.GetRefFlags() & QXObjRef::kIsClosing) return kErrNoObject;
    if (!vi->GetFPHeap() && LoadPanelHeap(*vi)) return kErrNoPanel;
    *object = ref.GetObject();
    return *object ? kErrNone : MgErr{kErrNoObject};
}

// Hands the action to the root's Doit, which takes it down the path to the object. The outcome
// that callers use is the error in the PropCall or MethodCall, not the value returned here.
uint32_t Send(BasicObject* object, uint32_t action, ActionRecord& record) {
    ObjectHeap* const heap = object->heap;
    const OHExtension* const extension = HeapExtension(heap);
    record.heap = heap;
    NewDoEventContext context;
    const ObjOperationScope operation(heap);
    // The root has no owners to pass through, so its record is filled in directly and no path is
    // built.
    if (extension && extension->root == object) {
        InitDoitRec(context.First(), object, FourCC("FPSC"), kObjectItself, 0);
    } else if (!extension || !extension->root || !ObjBuildDoitPath(object)) {
        // The object has no place in the tree for clicks.
        return action == kPropertyAction ? object->Property(*record.property) : object->Method(*record.method);
    }
    return extension->root->Doit(context.First(), action, record);
}

// Null when nothing tells the type.
TDImpPtr TypeOfProperty(const PropEntry& entry, const BasicObject* object) {
    // The last id of a path names the property that is really read or written, so that id decides
    // the type.
    const PropPath* const path = entry.flags & PropEntry::kHasPath ? entry.path : nullptr;
    const uint32_t id = path && path->count > 0 ? path->ids[path->count - 1] : entry.id;
    const PropInfo* const row = QXObjFindPropertyInfoById(id);
    if (row && row->type > 0) return GetCompatibilityTableTDR(uint32_t(row->type));
    // A value has the type of its object, which no table row can tell. This holds only without a
    // path: the object at hand may not be the one whose value the path ends in.
    const bool isValue = !path && (id == kValue || id == kDefaultValue || id == kSignalValue);
    return isValue ? ObjGetTDR(object) : TDImpPtr();
}

// Checks the class, the caller's rights and the running state, in this order, then fills in a
// missing type and sends the request. Properties for which IsAlwaysKnown is true skip these three
// checks.
MgErr AccessProperty(const QXObjRef& ref, uint32_t options, PropEntry& entry) {
    BasicObject* object;
    if (const MgErr err = FindObject(ref, &object)) return err;
    int32_t classId = ref.GetClassId();
    if (!IsAlwaysKnown(entry)) {
        // UINT64_MAX means that the class doesn't know the property. The class of the reference is
        // tried first, then that of the object itself, and the one that fits goes into the call.
        uint64_t flags = QXObjPropEltFlags(classId, entry);
        if (flags == UINT64_MAX) {  // the reference was opened for a more general class
            classId = GetQXObjClass(object, ref.GetObjSubKind());
            flags = QXObjPropEltFlags(classId, entry);
        }
        if (flags == UINT64_MAX) return kErrNoObjectProperty;
        if (!(options & kLocalRequest) && flags & kPropNotRemote) return kErrForbidden;
        // Only writes are held back here; an entry with kRead set passes whatever the flag says.
        if (!(entry.flags & PropEntry::kRead) && !(flags & kPropWhileRunning)) return kErrNotWhileRunning;
    }
    // An unknown type is an error only when there is data to read or write. Entries without data,
    // which ObjAttrVector lets through for RunsWithoutData, go on without a type.
    if (!entry.type && !(entry.type = TypeOfProperty(entry, object)) && entry.data) return kErrBadArg;
    PropCall call;
    call.prop = &entry;
    call.objRef = const_cast<QXObjRef*>(&ref);
    call.classId = uint32_t(classId);
    ActionRecord record;
    record.property = &call;
    Send(object, kPropertyAction, record);
    return call.error;
}

}  // namespace

// For a path, the last id counts: one that ends in kValue is a value property, while one that only
// passes through kValue is not.
bool IsValueProperty(const PropEntry& entry) {
    constexpr uint32_t kHistory = 0x6342808, kIntensityHistory = 0x6344006;
    constexpr uint32_t kAll[] = {kValue, kDefaultValue, kSignalValue, kHistory, kIntensityHistory};
    const PropPath* const path = entry.flags & PropEntry::kHasPath ? entry.path : nullptr;
    return std::ranges::count(kAll, path && path->count > 0 ? path->ids[path->count - 1] : entry.id);
}

// The rest of a request, while its program waits for a property that the library of a control answers.
namespace {

// Stands in for the answer that the program waits for. When the library has answered for entry
// m_first, it sends the entries after it through ObjAttrVector and reports the first error of the
// whole vector. It holds one reference for the program and one for each callback that is still
// due.
class RestOfVector final : public AsyncRef {
public:
    RestOfVector(QXObjRef& ref, const VectorRequest& request, int32_t first, AsyncRef* answer)
        : AsyncRef(ref.owner.get()),
          m_ref(&ref),
          m_request(request),
          m_first(first),
          m_error(request.error),
          m_text(request.errorText) {
        // An earlier entry may have failed already when the vector goes on after errors. That
        // error stays the first one, so it is taken over together with its index.
        errorIndex = request.errorIndex;
        AddRef();  // for the program that waits
        WaitFor(answer, AnswerHasCome);
    }
    const char* GetClassName() const override { return "RestOfVector"; }
    void UserCancel() override {
        // The releases below may drop the last other references, so this one keeps the object
        // alive until the end.
        const Held<RestOfVector> own(this);
        // Taking the callback out first means that the program's reference is given up only once,
        // even if this is called again.
        if (std::exchange(callback, nullptr)) Release();
        if (AsyncRef* const answer = std::exchange(m_answer, nullptr)) {
            answer->UserCancel();
            // This is the reference that WaitFor took, which the callback would otherwise have
            // adopted.
            Release();
        }
    }

private:
    void WaitFor(AsyncRef* answer, Callback then) {
        // The reference travels as userData. AnswerHasCome and RestHasCome adopt it, so each wait
        // needs exactly one.
        AddRef();
        m_answer = answer;
        answer->callback = then;
        answer->userData = this;
    }
    static void AnswerHasCome(AsyncRef* answer, void* self) {
        const auto its = Held<RestOfVector>::Adopt(static_cast<RestOfVector*>(self));
        const auto ended = Held<AsyncRef>::Adopt(answer);
        its->m_answer = nullptr;
        // With 5 entries and m_first 2, next is 3, left is 2 and rest points to entry 3; rest - 1
        // is the entry just answered.
        const int32_t next = its->m_first + 1, left = its->m_request.count - next;
        PropEntry* const rest = its->m_request.entries + next;
        if (ended->error) {
            if (!its->m_error) {
                // Indexes of errors count from 1, so next is the number of the entry that failed.
                its->errorIndex = next;
                its->m_error = ended->error;
                its->m_text = ended->errorText;
            }
            const bool goesOn = its->m_request.options & kGoOnAfterErrors;
            // In the example above, stopping clears 3 entries, 2 to 4; going on clears entry 2
            // alone.
            ClearAnswers(rest - 1, goesOn ? 1 : left + 1);
            if (!goesOn) return its->Finish(its->m_error, its->m_text);
        }
        // A copy, because the stored request still points to the first caller's place for a
        // pending answer. This round needs its own.
        VectorRequest request = its->m_request;
        AsyncRef* pending = nullptr;
        request.entries = rest;
        request.count = left;
        request.pending = &pending;
        const MgErr err = left ? its->owner->ObjAttrVector(*its->m_ref, request) : MgErr{kErrNone};
        // Another entry of the rest is waiting for its library. The new answer does all that
        // remains, so RestHasCome only has to pass its result on.
        if (err == kErrInProgress && pending) return its->WaitFor(pending, RestHasCome);
        // When the vector goes on after errors, ObjAttrVector returns none and leaves the first
        // error in the request, so both are looked at.
        its->End(err ? err : request.error, request.errorIndex, request.errorText);
    }
    static void RestHasCome(AsyncRef* rest, void* self) {
        const auto its = Held<RestOfVector>::Adopt(static_cast<RestOfVector*>(self));
        const auto ended = Held<AsyncRef>::Adopt(rest);
        its->m_answer = nullptr;
        its->End(ended->error, ended->errorIndex, ended->errorText);
    }
    // Called when the remaining properties have been done.
    void End(MgErr err, int32_t index, const std::string& text) {
        if (err && !m_error) {
            // The index counts from 1 within the rest. With m_first 2, the first entry of the rest
            // has index 1 there and 2 + 1 + 1 = 4 in the whole vector.
            errorIndex = m_first + 1 + index;
            m_error = err;
            m_text = text;
        }
        Finish(m_error, m_text);
    }

    const Held<QXObjRef> m_ref;
    // Copies the pointer to the entries, not the entries: the array has to stay in place until the
    // answer has come.
    const VectorRequest m_request;
    const int32_t m_first;  // the index of the property for which the program waits
    AsyncRef* m_answer = nullptr;
    MgErr m_error;  // the first error
    std::string m_text;
};

// Offers one entry to the library of a control. *isAsked stays false for paths, for objects that
// can't be found and for ids that the library doesn't have; AccessProperty then does the work or
// reports the error.
MgErr AskLibrary(QXObjRef& ref, VectorRequest& request, int32_t index, bool* isAsked) {
    PropEntry& entry = request.entries[index];
    BasicObject* object;
    *isAsked =
        !(entry.flags & PropEntry::kHasPath) && !FindObject(ref, &object) && DIdereda::HasInLibrary(object, entry.id);
    if (!*isAsked) return kErrNone;
    AsyncRef* answer = nullptr;
    const MgErr err = static_cast<DIdereda*>(object)->AskLibrary(
        request.program, entry.id, &entry, 1, false, request.pending ? &answer : nullptr, &request.errorText);
    // Only a request with a place for a pending answer can wait. Any other result is final, and
    // the loop in ObjAttrVector treats it like that of a built-in property.
    if (err != kErrInProgress || !answer) return err;
    *request.pending = Held<RestOfVector>::Adopt(new RestOfVector(ref, request, index, answer)).get();
    return kErrInProgress;
}

}  // namespace

// Does the entries in order. When it goes on after errors it returns none, and callers must look
// at request.error; errorIndex counts from 1, and 0 means no error.
MgErr ThisApp::ObjAttrVector(QXObjRef& ref, VectorRequest& request) {
    if (!(request.options & kLocalRequest) && !GetContextConfig(context)->controlPropertiesEnabled)
        return kErrForbidden;
    const bool goesOn = request.options & kGoOnAfterErrors;
    request.error = kErrNone;
    request.errorIndex = 0;
    int32_t done = 0;
    // Captures done by reference, so viewers hear of the entries before the one at which the loop
    // stopped or began to wait.
    const auto tellViewers = [&] { TellViewersOfProperties(ref, request.entries, done); };
    for (; done < request.count; done++) {
        PropEntry& entry = request.entries[done];
        if (!entry.data && !RunsWithoutData(entry)) continue;
        bool isAsked = false;
        MgErr err = AskLibrary(ref, request, done, &isAsked);
        if (err == kErrInProgress) {
            tellViewers();  // the rest is told later
            return err;
        }
        if (!isAsked) err = AccessProperty(ref, request.options, entry);
        if (!err) {
            NotePropertyForViewers(ref, entry);
            continue;
        }
        if (!request.error) {
            request.error = err;
            request.errorIndex = done + 1;
        }
        // If entry 2 of 5 fails, stopping clears entries 2 to 4, since none of them will get an
        // answer.
        ClearAnswers(&entry, goesOn ? 1 : request.count - done);
        if (!goesOn) break;
    }
    tellViewers();
    return goesOn ? kErrNone : request.error;
}

// Reads or writes a property that the first parameter names, as a list of ids. The value is a variant.
static MgErr AccessByIds(QXObjRef& ref, bool reads, const MethodRequest& request) {
    const UHandle* const ids = MethodParameters(request).Numbers(1, sizeof(uint32_t));
    if (request.count < 3 || !ids || !request.parameters[2].data) return kErrBadArg;
    const PropEntry& given = request.parameters[2];
    // An empty list can be a null handle, so it is tested before the data behind it is read as a
    // path.
    auto* const path = *ids ? reinterpret_cast<PropPath*>(**ids) : nullptr;
    if (!given.type.IsVariant() || !path || path->count < 1) return kErrBadArg;
    if (path->count > kMostPropPathIds) {
        DbgMsg(kDWarn) << "Invalid number of indices";
        return kErrNoObjectProperty;
    }
    PropEntry entry;
    // A list with one id becomes a plain property, which lets it reach a control's library and the
    // value rules that paths are kept from.
    entry.flags = (reads ? uint32_t{PropEntry::kRead} : 0) | (path->count > 1 ? uint32_t{PropEntry::kHasPath} : 0);
    entry.id = path->ids[0];
    entry.path = path;
    entry.type = TypeOfProperty(entry, ref.GetObject());
    if (!entry.type)
        return QXObjFindPropertyInfoById(path->ids[path->count - 1]) ? MgErr{kErrNotSupported} : kErrNoObjectProperty;
    MgErr err = kErrNone;
    // The property works on a value of its own type. A write converts the variant into it before
    // the request, a read converts it back into the variant afterwards.
    QXLocalValue value(entry.type, &err);
    if (!err) err = value.InitDefault();
    if (!err && !reads) err = given.type.CopyDataConvert(entry.type, given.data, value.data);
    if (err) return err;
    entry.data = value.data;
    VectorRequest property;
    property.program = request.program;
    property.options = request.options;
    property.entries = &entry;
    property.count = 1;
    err = ref.owner->ObjAttrVector(ref, property);
    return err || !reads ? err : entry.type.CopyDataConvert(given.type, value.data, given.data);
}
static uint32_t PropertyByIds(BasicObject*, bool reads, MethodCall& call) {
    return call.Fail(call.request && call.objRef ? AccessByIds(*call.objRef, reads, *call.request)
                                                 : MgErr{kErrNotSupported});
}
static constexpr MethodRow kGenericMethods[] = {
    {0x6327407, 0x6327408, By<PropertyByIds>, kPropNoData, kPropStateFlags},
};
static const MethodRows gGenericMethods(kGenericRefClass, kGenericMethods);

// Runs one method: a control's library comes first, then the methods of the classes. Unlike a
// vector there is nothing left to do after a library's answer, so request.pending goes to it
// directly.
MgErr ThisApp::ObjDoMethod(QXObjRef& ref, MethodRequest& request) {
    if (!(request.options & kLocalRequest) && !GetContextConfig(context)->controlPropertiesEnabled)
        return kErrForbidden;
    BasicObject* object;
    if (const MgErr err = FindObject(ref, &object)) return err;
    if (DIdereda::HasInLibrary(object, request.id))
        return static_cast<DIdereda*>(object)->AskLibrary(request.program, request.id, request.parameters,
                                                          request.count, true, request.pending, &request.errorText);
    int32_t classId = ref.GetClassId();
    const PropInfo* row = QXObjClassMethodInfo(classId, request.id);
    // As for properties, the reference may have been opened for a more general class than the
    // object has.
    if (!row) {
        classId = GetQXObjClass(object, ref.GetObjSubKind());
        row = QXObjClassMethodInfo(classId, request.id);
    }
    // The library of a plug-in control may have methods that no class has.
    if (!row && ObjClassId(object) != PlugInDDO::kClass) return kErrNoObjectProperty;
    if (!(request.options & kLocalRequest) && row && row->flags & kPropNotRemote) return kErrForbidden;
    // Brings waiting updates to the panel before the method runs, so that it doesn't work on an
    // old state.
    if (DataSpace* const program = ref.GetVI()->Execution().DataBlock()) ProcessUpdateQueue(program->Header());
    if (const MgErr err = FindObject(ref, &object)) return err;  // code that heard of a value may have closed the panel
    ShowNewestValue(object);                                     // closed panels aren't told of new values
    // Looked up once more, because the object found before may be gone after the value was shown.
    if (const MgErr err = FindObject(ref, &object)) return err;
    MethodCall call;
    call.id = request.id;
    call.parameters = request.parameters;
    call.count = request.count;
    call.objRef = &ref;
    call.request = &request;
    call.classId = uint32_t(classId);
    ActionRecord record;
    record.method = &call;
    Send(object, kMethodAction, record);
    if (!call.error) TellViewersOfMethod(ref, request);
    return call.error;
}
