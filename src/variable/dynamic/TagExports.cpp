// Functions for sessions of variable refnums: opening, closing, properties, and questions about them. The object
// manager finds them by their names, and nodes call them as library functions. They throw nothing.
#include <unistd.h>

#include <cstring>

#include "context/ContextIds.h"
#include "mgcore/DebugStream.h"
#include "mgcore/QXExcept.h"
#include "mgcore/StringUtils.h"
#include "qxrt/DynamicVariables.h"
#include "tdcore/QxVariant.h"
#include "tdcore/SharedTDs.h"
#include "tdcore/TDArray.h"
#include "typedesc/DSTM.h"
#include "variable/Above.h"
#include "variable/Status.h"
#include "variable/URL.h"
#include "variable/VariableManager.h"
#include "variable/dynamic/Attributes.h"
#include "variable/dynamic/ClassNames.h"
#include "variable/dynamic/DynamicRoutines.h"
#include "variable/dynamic/ExportCalls.h"
#include "variable/dynamic/FileEngine.h"
#include "variable/dynamic/ObjectRefnums.h"
#include "variable/dynamic/RefnumConfiguration.h"
#include "variable/dynamic/Search.h"
#include "variable/dynamic/URLAliases.h"
#include "wuq_shared/Exception.h"
#include "wuq_shared/qx/EngineText.h"

namespace zd::variable::dynamic {
// Holds objects of all classes, network streams included, so whoever needs a certain class must
// check what Find returns.
ObjectRefnums<IObject> gObjects;
// Engines have a table of their own. A refnum must be used with the functions for the table it was
// added to, also when it is closed.
ObjectRefnums<IEngine> gEngines;

// Answers a new URL in each case, so the caller can keep or change it without touching the one
// given. The host is replaced only if the alias leads to another name. Null if the change of the
// host fails.
URL::Ptr ResolveURLHostAlias(uint64_t context, const URL& url, Status* status) {
    const WideString host = url.GetHost();
    if (host.IsEmpty()) return url.Clone();
    const std::string name = NarrowString(host).CStr(), address = ResolveMachineAlias(context, name);
    return address == name ? url.Clone() : url.ChangeHost(WideString(address.c_str()), status);
}
// No id means context 0.
uint64_t ContextOfId(const uint32_t* id) {
    return id ? QXContextFromId(*id) : 0;
}
}  // namespace zd::variable::dynamic

using namespace zd::variable;
using namespace zd::variable::dynamic;
using zd::pemso::Vector;

namespace {

// Runs work with the object behind a refnum.
template <class T, class Work>
MgErr With(const ObjectRefnums<T>& refnums, uint32_t refnum, MgErr invalid, Work work) {
    return Try([&](Status* status) {
        // The caller chooses the error for an unknown refnum: kErrNoObject for the search method,
        // kErrBadArg for the others.
        if (const auto object = refnums.Find(refnum))
            work(*object.Get(), status);
        else
            Fail(status, invalid, __LINE__);
    });
}

// Finds the feature pack for the URL's type name. A pack that isn't one for variable types is
// refused like a missing one, so null always comes with an error. Callers only borrow the pointer.
const VarTypeFeaturePackBase* PackOf(const URL& url, Status* status) {
    const FeaturePackBase* const pack = VariableManager::Instance().FindFeaturePack(url.GetTypeName());
    const VarTypeFeaturePackBase* const type = pack ? pack->AsVarTypeFeaturePack() : nullptr;
    if (!type) Fail(status, kErrUnspecified, __LINE__);
    return type;
}

// With a null defaultScheme, a URL without a scheme keeps its scheme empty, which
// TagLeafClassForTag relies on to tell such tags apart.
URL::Ptr Parse(LStrHandle text, const char* defaultScheme, Status* status) {
    return ParseURL(NarrowString(LStrHandleToStdString(text).c_str()), defaultScheme, status);
}

// Opens first and checks the class afterwards, because only the opened object tells its real
// class. One of the wrong class is let go without ever getting a refnum, so *refnum is written
// only on success. A null scheme accepts URLs of any scheme.
void OpenTag(LStrHandle leafClass, LStrHandle tag, const char* scheme, const char* className, uint64_t* refnum,
             Status* status) {
    const URL::Ptr url = Parse(tag, scheme, status);
    if (!url) return;
    if (scheme && !(url->GetScheme() == WideString(scheme))) return Fail(status, kErrURLOfOtherClass, __LINE__);
    const VarTypeFeaturePackBase* const pack = PackOf(*url, status);
    if (!pack) return;
    // The requested class decides the table: engines go to gEngines, everything else to gObjects.
    if (IsKindOfClass(className, "VariableEngine")) {
        const IEngine::Ptr engine = pack->OpenEngine(*url, status);
        if (engine && !IsKindOfClass(engine->GetClassName(), className))
            return Fail(status, kErrURLOfOtherClass, __LINE__);
        if (engine) *refnum = gEngines.Add(engine);
        // No engine is an error, even if OpenEngine reported none.
        if (!engine) Fail(status, kErrUnspecified, __LINE__);
        return;
    }
    const IObject::Ptr object = pack->OpenObject(*url, LStrHandleToStdString(leafClass), status);
    if (object && !IsKindOfClass(object->GetClassName(), className)) return Fail(status, kErrURLOfOtherClass, __LINE__);
    if (object) *refnum = gObjects.Add(object);
    if (!object) Fail(status, kErrUnspecified, __LINE__);
}

// What is known about a tag once it is resolved. The initial values, empty texts and not remote,
// are what the caller sees after a failure.
struct LeafClass {
    std::string className, tag;
    bool isRemote = false;
};
// Asks the feature pack of the URL for the class of its object, and checks that it is of the
// requested kind. *leaf is written as the last step, so a failed try leaves it as it was;
// ResolveWithoutScheme needs this when it tries one scheme after the other.
void ResolveLeafClass(const URL& url, const std::string& requested, const BrowseCall& call, LeafClass* leaf,
                      Status* status) {
    if (status->IsError()) return;
    if (!*url.GetTypeName()) return Fail(status, kErrNotAStreamURL, __LINE__);
    const VarTypeFeaturePackBase* const pack = PackOf(url, status);
    if (!pack) return;
    LeafClass found;
    pack->getBrowseAttributes(url, requested, call, &found.tag, &found.className, &found.isRemote, status);
    if (found.className.empty()) return Fail(status, kErrUnspecified, __LINE__);
    if (!IsKindOfClass(found.className, requested)) return Fail(status, kErrURLOfOtherClass, __LINE__);
    // A pack that gives no tag of its own accepts the URL as it stands.
    if (found.tag.empty()) found.tag = url.GetText().CStr();
    *leaf = found;
}

// Finds the class for a tag without a scheme. Its scheme is that of the requested class; if this has none, I/O
// variables are tried first, then network variables.
void ResolveWithoutScheme(const URL& url, const std::string& requested, const BrowseCall& call, LeafClass* leaf,
                          Status* status) {
    // Tries the URL with another scheme. If the scheme can't be changed, own carries the error and
    // *leaf isn't touched.
    const auto resolve = [&](const char* scheme, Status* own) {
        if (const URL::Ptr changed = url.ChangeScheme(WideString(scheme).CStr(), own))
            ResolveLeafClass(*changed, requested, call, leaf, own);
    };
    // A requested class with a scheme of its own leaves nothing to guess, so its result is final.
    if (const char* const scheme = FindSchemeForClassName(requested)) return resolve(scheme, status);
    // Keeps the error of the first scheme that failed. If I/O fails with one error and the network
    // with another, the caller gets that of I/O; if the second scheme succeeds, the first error is
    // forgotten.
    Status first;
    for (const char* const scheme : {"zd.var.io", "zd.var.vbx"}) {
        Status own;
        resolve(scheme, &own);
        // Only the code of the successful try is passed on, as a warning.
        if (!own.IsError()) return status->SetWarning(own.code);
        if (!first.IsError()) first = own;
    }
    *status = first;
    Fail(status, kErrNoNetworkItem, __LINE__);
}

void SetText(const std::string& text, LStrHandle* out, Status* status) {
    Fail(status, StdStringToLStrHandleSafe(text, out), __LINE__);
}

// Other machines can't use a URL that says localhost, so the host of a local URL is replaced by
// this machine's name unless the caller wants to keep it. If the host can't be changed, the text
// is empty and the status has the error.
std::string URLText(const URL& url, bool keepsLocalhost, Status* status) {
    if (keepsLocalhost || !url.IsLocal()) return url.ToString(true).CStr();
    char name[256] = "localhost";
    // The array starts as zeros behind the text, and one byte less than its size is offered, so a
    // name that fills the space still ends with a terminator. If the name can't be read, localhost
    // is put back.
    if (gethostname(name, sizeof name - 1)) std::strcpy(name, "localhost");
    const URL::Ptr named = url.ChangeHost(WideString(name), status);
    return named ? named->GetText().CStr() : "";
}

// Runs the requests in order. The first failure ends this, unless goesOn.
template <class Get, class Set>
void RunBatch(VariableAttributeRequest* requests, int32_t count, bool goesOn, Get get, Set set, Status* status) {
    for (int32_t i = 0; i < count; i++) {
        VariableAttributeRequest& request = requests[i];
        bool failed = true;  // stays true if the request throws
        // Each request has its own status, so its result shows its own outcome and not that of an
        // earlier one.
        request.result = Try([&](Status* own) {
            enum Operation : int32_t { kGet, kSet };
            if (request.operation == kGet)
                get(request.attribute, request.data, own);
            else if (request.operation == kSet)
                set(request.attribute, request.data, own);
            else
                Fail(own, kErrBadArg, __LINE__);
            failed = own->IsError();
        });
        // Warnings are merged too, with failed telling them from errors.
        MergeStatusError(status, request.result, failed, QX_SOURCE_NAME, __LINE__);
        // Of three requests whose second fails, the third isn't run without goesOn, and its result
        // keeps what the caller had put there. With goesOn it runs, and the failure of the second
        // still shows in the status.
        if (status->IsError() && !goesOn) return;
    }
}

}  // namespace

// Defines one exported TagOpen for each class in DYNAMIC_VARIABLE_CLASSES. The class name becomes
// part of the function's name, by which it is found, and also the text that OpenTag checks the
// object against, so a name in that list can't be changed for one purpose alone.
#define TAG_OPEN(Class, scheme)                                                                                        \
    MgErr zd_variable_dynamic_##Class##_TagOpen(LStrHandle*, LStrHandle leafClass, LStrHandle tag, uint64_t* refnum) { \
        return Try([&](Status* status) { OpenTag(leafClass, tag, scheme, #Class, refnum, status); });                  \
    }
DYNAMIC_VARIABLE_CLASSES(TAG_OPEN)

MgErr zd_variable_dynamic_TagLeafClassForTag(LStrHandle* tag, const char* requestedClass, uint32_t* context,
                                             LStrHandle* leafClass, LStrHandle* resolvedTag, uint32_t* isRemote,
                                             const void* classes, void* word) {
    // The two texts are the answer, so their handles are required; isRemote may be null.
    if (!leafClass || !resolvedTag) return kErrBadArg;
    const BrowseCall call = {classes, static_cast<ConnectionWord>(word)};
    return Try([&](Status* status) {
        // No default scheme is given, so that a missing one can be seen below and looked for by
        // class.
        const URL::Ptr given = Parse(tag ? *tag : nullptr, nullptr, status);
        if (!given) return;
        const URL::Ptr url = ResolveURLHostAlias(ContextOfId(context), *given, status);
        if (!url) return;
        LeafClass leaf;
        if (url->GetScheme().IsEmpty())
            ResolveWithoutScheme(*url, requestedClass, call, &leaf, status);
        else
            ResolveLeafClass(*url, requestedClass, call, &leaf, status);
        // Written before the check for errors: after a failed resolution leaf still has its
        // initial values, and the answer is 0. The texts are stored only on success.
        if (isRemote) *isRemote = leaf.isRemote;
        if (status->IsError()) return;
        SetText(leaf.className, leafClass, status);
        SetText(leaf.tag, resolvedTag, status);
    });
}

// The refnum is removed before the object is closed, so it is gone even if Close reports an error,
// and closing it a second time fails with kErrBadArg. The pointer that Remove returns keeps the
// object alive during Close.
MgErr zd_variable_dynamic_VariableObject_TagClose(uint64_t refnum) {
    return Try([&](Status* status) {
        const IObject::Ptr object = gObjects.Remove(static_cast<uint32_t>(refnum));
        if (!object) return Fail(status, kErrBadArg, __LINE__);
        object->Close(status);
    });
}
MgErr zd_variable_dynamic_VariableEngine_TagClose(uint64_t refnum) {
    return Try([&](Status* status) {
        // The same order as for objects, but in the table of engines.
        const IEngine::Ptr engine = gEngines.Remove(static_cast<uint32_t>(refnum));
        if (!engine) return Fail(status, kErrBadArg, __LINE__);
        engine->Close(status);
    });
}

// ---- Properties

MgErr zd_variable_dynamic_VariableObject_TagGet(uint32_t refnum, int32_t attribute, void* data) {
    return With(gObjects, refnum, kErrBadArg,
                [&](IObject& object, Status* status) { GetObjectAttribute(object, attribute, data, status); });
}
MgErr zd_variable_dynamic_VariableEngine_TagGet(uint32_t refnum, int32_t attribute, void* data) {
    return With(gEngines, refnum, kErrBadArg,
                [&](IEngine& engine, Status* status) { GetEngineAttribute(engine, attribute, data, status); });
}
MgErr zd_variable_dynamic_FileVariable_TagGet(uint32_t refnum, int32_t attribute, void* data) {
    return With(gObjects, refnum, kErrBadArg,
                [&](IObject& object, Status* status) { GetFileAttribute(object, attribute, data, status); });
}
// Refuses each attribute without looking at the refnum. TagBatch does the same for the set
// requests among its own.
MgErr zd_variable_dynamic_VariableObject_TagSet(uint32_t, int32_t, const void*) {
    return kErrBadArg;
}
MgErr zd_variable_dynamic_VariableEngine_TagSet(uint32_t refnum, int32_t attribute, const void* data) {
    return With(gEngines, refnum, kErrBadArg,
                [&](IEngine& engine, Status* status) { SetEngineAttribute(engine, attribute, data, status); });
}
MgErr zd_variable_dynamic_FileVariable_TagSet(uint32_t, int32_t, const void*) {
    return kErrBadArg;
}

// Without an object, each request fails by itself.
template <class T, class Get, class Set>
static MgErr Batch(const ObjectRefnums<T>& refnums, uint32_t refnum, VariableAttributeRequest* requests, int32_t count,
                   bool goesOn, Get get, Set set) {
    return Try([&](Status* status) {
        const auto object = refnums.Find(refnum);
        // Wraps an accessor for RunBatch, which knows nothing of objects. A missing object is
        // noticed inside each request, so each one gets kErrBadArg as its result and not just the
        // whole batch.
        const auto with = [&object](auto access) {
            return [&object, access](int32_t attribute, auto* data, Status* own) {
                if (!object) return Fail(own, kErrBadArg, __LINE__);
                access(*object.Get(), attribute, data, own);
            };
        };
        RunBatch(requests, count, goesOn, with(get), with(set), status);
        // Needed for a count of 0: no request runs then, and none could report the missing object.
        if (!object) Fail(status, kErrBadArg, __LINE__);
    });
}
MgErr zd_variable_dynamic_VariableObject_TagBatch(uint32_t refnum, uint64_t, int32_t goesOn, uint64_t, int32_t count,
                                                  VariableAttributeRequest* requests) {
    // Stands in for a setter, as these attributes can only be read. In a batch that mixes both,
    // the get requests still work, and without goesOn the first set request ends the batch.
    const auto refuse = [](IObject&, int32_t, const void*, Status* own) { Fail(own, kErrBadArg, __LINE__); };
    return Batch(gObjects, refnum, requests, count, goesOn != 0, GetObjectAttribute, refuse);
}
MgErr zd_variable_dynamic_VariableEngine_TagBatch(uint32_t refnum, uint64_t, int32_t goesOn, uint64_t, int32_t count,
                                                  VariableAttributeRequest* requests) {
    return Batch(gEngines, refnum, requests, count, goesOn != 0, GetEngineAttribute, SetEngineAttribute);
}

// ---- URLs

void zd_variable_dynamic_SplitURL(const char* text, LStrHandle* scheme, LStrHandle* host, LStrHandle* port,
                                  LStrArrayHandle* segments) {
    // The function returns nothing, so a caller can't learn of an error here; if the text can't be
    // parsed, all four outputs stay as they were.
    Try([&](Status* status) {
        const URL::Ptr url = ParseURL(NarrowString(text), nullptr, status);
        if (!url) return;
        SetText(NarrowString(url->GetScheme()).CStr(), scheme, status);
        SetText(NarrowString(url->GetHost()).CStr(), host, status);
        SetText(NarrowString(url->GetPort()).CStr(), port, status);
        std::vector<std::string> names;
        for (uint32_t i = 0; i < url->GetSegmentCount(); i++) names.push_back(NarrowString(url->GetSegment(i)).CStr());
        StoreTexts(names, segments);
    });
}

void zd_variable_dynamic_JoinURL(const char* scheme, const char* host, const char* port, LStrArrayHandle segments,
                                 LStrHandle* url) {
    Try([&](Status* status) {
        // Each part is escaped by itself before it is joined, because the separators added between
        // them must stay unescaped.
        const auto escaped = [](const char* part) { return std::string(EscapeURLComponent(WideString(part)).CStr()); };
        const auto has = [](const char* part) { return part && *part; };
        std::string text;
        if (has(scheme)) text += escaped(scheme) + ':';
        if (has(host)) text += "//" + escaped(host);
        if (has(host) && has(port)) text += ':' + escaped(port);
        Vector<NarrowString> names;
        zd::pemso::qx::LStrArrayToStrings(segments, &names);
        for (const NarrowString& name : names) text += '/' + escaped(name.CStr());
        SetText(text, url, status);
    });
}

// Answers the scheme with its colon, such as "zd.var.io:", or an empty text for a class that has
// none.
void zd_variable_dynamic_FindSchemeForClass(const char* className, LStrHandle* scheme) {
    Try([&](Status* status) {
        const char* const found = FindSchemeForClassName(className);
        SetText(found ? std::string(found) + ':' : "", scheme, status);
    });
}

MgErr zd_variable_dynamic_GetURL(uint32_t refnum, uint64_t, const VariableURLRequest* request) {
    // The error is both stored in the request and returned, so request->error must point to
    // something.
    return *request->error = With(gObjects, refnum, kErrBadArg, [&](IObject& object, Status* status) {
        SetText(URLText(object.GetURL(), *request->keepsLocalhost != 0, status), request->url, status);
    });
}

// ---- Kinds

MgErr zd_variable_dynamic_IsKindOf(uint32_t refnum, uint64_t, const VariableKindRequest* request) {
    *request->answer = 0;
    // The answer was set to 0 before, so an unknown refnum also answers that the object isn't of
    // the class.
    return *request->error = With(gObjects, refnum, kErrBadArg, [&](IObject& object, Status*) {
        *request->answer = IsKindOfClass(object.GetClassName(), LStrHandleToStdString(*request->className));
    });
}
MgErr zd_variable_dynamic_VariableEngine_IsKindOf(uint32_t refnum, uint64_t, const VariableKindRequest* request) {
    *request->answer = 0;
    return With(gEngines, refnum, kErrBadArg, [&](IEngine& engine, Status*) {
        *request->answer = IsKindOfClass(engine.GetClassName(), LStrHandleToStdString(*request->className));
    });
}

// ---- Searches

MgErr zd_variable_dynamic_FindDescendants(uint32_t refnum, uint64_t, const VariableDescendantsRequest* request) {
    // An unknown refnum is answered here already, before anything is written to the request.
    if (!gObjects.Find(refnum)) return kErrBadArg;
    return *request->error = With(gObjects, refnum, kErrBadArg, [&](IObject& object, Status* status) {
        SearchFilter filter;
        const std::string className = LStrHandleToStdString(*request->className);
        // An empty name keeps the default of SearchFilter, so plain variables are searched and not
        // objects of all classes.
        if (!className.empty()) filter.className = className;
        const std::vector<std::string> found = SearchDescendants(object, filter, status);
        // After an error the list may be incomplete, so it is dropped and the caller's array isn't
        // touched.
        if (!status->IsError()) StoreTexts(found, request->found);
    });
}

MgErr zd_variable_dynamic_SharedVariableDynamicSearchMethod(uint32_t refnum, uint64_t,
                                                            const VariableSearchRequest* request) {
    return With(gObjects, refnum, kErrNoObject, [&](IObject& object, Status* status) {
        SearchFilter filter;
        const std::string className = LStrHandleToStdString(request->className);
        if (!className.empty()) filter.className = className;
        filter.pattern = LStrHandleToStdString(request->pattern);
        // Two bytes, first for reading and then for writing, with the values that SearchFilter
        // describes. A null pointer leaves both at any.
        if (request->access) filter.read = request->access[0], filter.write = request->access[1];
        // Only the type of the variant counts; its value isn't looked at.
        if (request->type) filter.type = request->type->Type();
        const std::vector<std::string> found = SearchDescendants(object, filter, status);
        if (!status->IsError()) StoreTexts(found, request->found);
    });
}

// ---- The types of refnums

MgErr zd_variable_dynamic_TagHasEmbeddedDataType(const QxVariant* configuration, uint64_t, uint32_t* answer) {
    *answer = GetEmbeddedDataType(configuration).IsValid();
    return kErrNone;
}
// A refnum without an embedded type is no error: it gives an empty variant.
MgErr zd_variable_dynamic_TagGetEmbeddedDataType(const QxVariant* configuration, uint64_t, QxVariant** type) {
    const TDImpPtr embedded = GetEmbeddedDataType(configuration);
    return embedded ? QxVariant::SetTypedValueInHolder(nullptr, embedded, type) : QxVariantSetToEmpty(type);
}
MgErr zd_variable_dynamic_TagSetEmbeddedDataType(QxVariant** configuration, uint64_t, const QxVariant* type) {
    // The variant must exist before a type can be put into it. A null type is passed on as a null
    // type pointer.
    if (const MgErr err = QxVariantAllocateIfNeeded(configuration)) return err;
    return SetEmbeddedDataType(type ? type->Type() : TDImpPtr(), *configuration);
}
MgErr zd_variable_dynamic_TagCompareUserData(const QxVariant* a, const QxVariant* b, uint64_t, uint32_t* result) {
    return Try([&](Status*) { CompareVariableUserData(false, a, b, result); });
}

// Compares the user data of two refnums, which come as attributes of one variant, and returns the
// result as an attribute of another. Each failure, be it an unknown selector, a missing attribute
// or an error while comparing, is answered with kErrNotFound.
static MgErr GetInfo(bool isStream, uint32_t selector, const QxVariant* input, QxVariant** output) {
    constexpr uint32_t kCompareUserData = 2;
    if (selector != kCompareUserData || !input) return kErrNotFound;
    // The user data may be wrapped in a variant of its own. In that case the attribute's data is a
    // pointer to the inner variant, which is followed for one level; otherwise the attribute
    // itself is the user data.
    const auto find = [input](const char* name) -> const QxVariant* {
        const auto found = input->GetAttributes().find(name);
        if (found == input->GetAttributes().end()) return nullptr;
        const QxVariant* const value = found->second;
        return value->Type().IsVariant() && value->Data() ? *static_cast<QxVariant**>(value->Data()) : value;
    };
    // Both must be there before the comparison, as find would answer null for a missing one.
    if (!input->HasAttribute("userData1") || !input->HasAttribute("userData2")) return kErrNotFound;
    uint32_t result = 0;
    const MgErr err =
        Try([&](Status*) { CompareVariableUserData(isStream, find("userData1"), find("userData2"), &result); });
    // Converted because the attribute is stored from this address as an int32, and the variable
    // must match the type that is named.
    const auto answer = static_cast<int32_t>(result);
    // If the comparison failed, the attribute isn't set and output stays untouched.
    return err || QxVariant::SetAttributeInHolder(output, "result", &answer, GetInt32TDR()) ? kErrNotFound
                                                                                            : MgErr{kErrNone};
}
// Differs from DataExchange_GetInfo only in the flag that tells CompareVariableUserData whether
// the refnums are those of streams.
MgErr Variable_GetInfo(uint64_t, uint64_t, uint64_t, uint64_t, uint32_t selector, const QxVariant* input,
                       QxVariant** output) {
    return GetInfo(false, selector, input, output);
}
MgErr DataExchange_GetInfo(uint64_t, uint64_t, uint64_t, uint64_t, uint32_t selector, const QxVariant* input,
                           QxVariant** output) {
    return GetInfo(true, selector, input, output);
}

// Tells the control to find the names itself, by browsing.
MgErr Variable_GetIOControlNames(uint64_t, uint64_t, uint64_t, UHandle* names) {
    constexpr uint32_t kBrowses = 2, kFlags = 0x30000;
    // Makes room for one variant first; the count at the start of the array is written separately
    // and must match. Only then can the address of the element be taken, since resizing may move
    // the array.
    if (const MgErr err = SetArraySizeFromTDPtr(MakeArrayTD(1, GetVariantTDR()), names, 1)) return err;
    *reinterpret_cast<int32_t*>(**names) = 1;
    auto* const name = reinterpret_cast<QxVariant**>(ArrayElts(MakeArrayTD(1, GetVariantTDR()), *names));
    // If the first attribute can't be set, the second isn't tried and the error is returned.
    const MgErr err = QxVariantCStrSetUI32Attr(name, "id", kBrowses);
    return err ? err : QxVariantCStrSetUI32Attr(name, "f", kFlags);
}
// Streams give the same answer as variables.
MgErr DataExchange_GetIOControlNames(uint64_t a, uint64_t b, uint64_t c, UHandle* names) {
    return Variable_GetIOControlNames(a, b, c, names);
}
