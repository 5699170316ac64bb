// Objects on other controllers. Programs' requests for them are sent to the service there. Attributes and methods that
// only this machine's libraries have are answered by a second object here.
#include <algorithm>
#include <cstring>

#include "mgcore/DebugStream.h"
#include "mgcore/MGAppInterface.h"
#include "mgcore/MemoryManager.h"
#include "mgcore/StringUtils.h"
#include "qxrt/DynamicVariables.h"
#include "tdcore/QxVariant.h"
#include "tdcore/SharedTDs.h"
#include "tdcore/TDArray.h"
#include "tdcore/TDCluster.h"
#include "tdcore/TDOther.h"
#include "tdcore/TDVariant.h"
#include "typedesc/DSTM.h"
#include "variable/Status.h"
#include "variable/URL.h"
#include "variable/dynamic/ClassNames.h"
#include "variable/dynamic/ExportCalls.h"
#include "variable/dynamic/IOProxy.h"
#include "variable/dynamic/ObjectRefnums.h"
#include "variable/dynamic/RemoteConfiguration.h"
#include "wuq_shared/Exception.h"
#include "wuq_shared/TextEncoding.h"
#include "wuq_shared/qx/EngineText.h"

using namespace zd::variable;
using namespace zd::variable::dynamic;

namespace {

IOObjectProxied* ProxyOf(IObject* object, Status* status) {  // null, with an error in the status, if it is no proxy
    IOObjectProxied* const proxy = object ? object->AsIOObjectProxied() : nullptr;
    if (object && !proxy) DbgMsg(kDWarn) << "Object in proxied function should be of type IOObjectProxied";
    if (!proxy) Fail(status, kErrBadArg, __LINE__);
    return proxy;
}
template <class Work>
MgErr WithProxy(uint32_t refnum, Work work) {
    return Try([&](Status* status) {
        const auto object = gObjects.Find(refnum);
        if (IOObjectProxied* const proxy = ProxyOf(object ? object.Get().get() : nullptr, status)) work(*proxy, status);
    });
}

const char* TextOr(const char* text) {
    return text ? text : "";
}
HeaderLines HeadersOf(const VariableRemoteCall& call) {
    return HeaderLines()
        .Add("x-zd-library-path-name", TextOr(call.library))
        .Add("x-zd-func-name", TextOr(call.function))
        .Add("x-zd-class-name", TextOr(call.className))
        .Add("x-zd-calling-convention", call.convention);
}

std::string Base64(const LStrHandle* text) {
    const std::string bytes = text ? LStrHandleToStdString(*text) : std::string();
    return zd::pemso::Base64Encode({bytes.data(), static_cast<uint32_t>(bytes.size())}).CStr();
}

// ---- Opening

using OpenProc = MgErr (*)(LStrHandle*, LStrHandle, LStrHandle, uint64_t*);

void OpenProxied(LStrHandle* name, LStrHandle* leafClass, LStrHandle* tag, const VariableRemoteMethod& call,
                 OpenProc openHere, uint64_t* refnum, Status* status) {
    const URL::Ptr url = ParseURL(NarrowString(LStrHandleToStdString(*tag).c_str()), nullptr, status);
    if (!url) return;
    const std::string leaf = LStrHandleToStdString(*leafClass);
    std::string session = "0";
    if (call.session) {
        const auto other = gObjects.Find(static_cast<uint32_t>(call.session));
        IOObjectProxied* const proxy = ProxyOf(other ? other.Get().get() : nullptr, status);
        if (!proxy) return;
        session = proxy->GetRemoteSession();
    }
    FormFields form;
    form.Add("name", Base64(name)).Add("leafClassName", leaf).Add("resolvedTag", Base64(tag));
    form.Add("remoteSession", session).Add("clientQXVersion", MGApp() ? MGApp()->GetAppAPIVersion() : 0);

    const auto proxy = std::make_shared<IOObjectProxied>(url->Clone(), call.call.wait);
    proxy->Create(HeadersOf(call.call), form, call.call.wait, status);
    const bool isEngine = IsKindOfClass(leaf, "IOVariableEngine");
    if (isEngine || IsKindOfClass(leaf, "IOVariable")) {
        uint64_t local = 0;
        const MgErr opened = openHere(nullptr, *leafClass, *tag, &local);
        if (opened >= 0) {
            *status = Status();
            status->SetWarning(opened);
            proxy->localRefnum = static_cast<uint32_t>(local);
            proxy->isLocalEngine = isEngine;
        } else if (status->IsError()) {
            *status = Status();
            Fail(status, opened, __LINE__);
        }
    }
    // Done even if the object couldn't be made there, since the program closes the refnum.
    *refnum = gObjects.Add(proxy);
}

MgErr CloseProxied(uint32_t refnum, const VariableRemoteCall* call) {
    return Try([&](Status* status) {
        {
            const auto object = gObjects.Find(refnum);
            if (!ProxyOf(object ? object.Get().get() : nullptr, status)) return;
        }
        const IObject::Ptr object = gObjects.Remove(refnum);
        IOObjectProxied* const proxy = ProxyOf(object.get(), status);
        if (!proxy) return;
        proxy->Delete(HeadersOf(*call), call->wait, status);
        if (!proxy->localRefnum) return;
        Fail(status,
             (proxy->isLocalEngine ? zd_variable_dynamic_VariableEngine_TagClose
                                   : zd_variable_dynamic_VariableObject_TagClose)(proxy->localRefnum),
             __LINE__);
    });
}

// ---- Attributes

struct Batch {
    const DSTM* types;
    bool goesOn;
    std::string errorSource;
};
enum Operation : int32_t { kGet = 0 };

TDImpPtr TypeOf(const Batch& batch, const VariableAttributeRequest& request) {
    return TypeForText(batch.types->Get(request.type).type);
}

void RunThere(const IOObjectProxied& proxy, const Batch& batch, VariableAttributeRequest* requests, int32_t count,
              const VariableRemoteCall* calls, Status* status) {
    const uint32_t version = proxy.GetNegotiatedVersion();
    FormFields form;
    form.Add("errStr", batch.errorSource).Add("ignoreErrors", batch.goesOn).Add("argc", count);
    size_t functions = 0;
    for (int32_t i = 0; i < count; i++) {
        if (!calls[i].className) continue;
        form.Add("funcName", functions, TextOr(calls[i].function)).Add("className", functions, calls[i].className);
        form.Add("callingConvention", functions++, std::to_string(calls[i].convention));
    }
    form.Add("numberOfBatches", static_cast<int64_t>(functions));
    const VariableRemoteCall* owner = calls;
    for (int32_t i = 0; i < count; i++) {
        const auto index = static_cast<size_t>(i);
        const VariableAttributeRequest& request = requests[i];
        const TDImpPtr type = TypeOf(batch, request);
        std::string text;
        if (calls[i].className) owner = &calls[i];
        form.Add("libraryPathName", index, TextOr(owner->library));
        Fail(status, TypeToHexText(type, version, &text), __LINE__);
        form.Add("tdr", index, text);
        if (request.operation != kGet) {
            Fail(status, ValueToHexText(type, version, request.data, &text), __LINE__);
            form.Add("value", index, text);
        }
        form.Add("action", index, std::to_string(request.operation));
        form.Add("id", index, std::to_string(request.attribute));
        form.Add("flags", index, std::to_string(static_cast<int32_t>(request.flags)));
    }
    const std::string reply = proxy.GetProperties(form, calls->wait, status);
    if (status->IsError()) {
        for (int32_t i = 0; i < count; i++) requests[i].result = status->code;
        return;
    }
    ReplyFields fields(reply);
    for (int32_t i = 0; i < count; i++) {
        VariableAttributeRequest& request = requests[i];
        request.result = kErrNone;
        if (request.operation == kGet) {
            const TDImpPtr type = TypeOf(batch, request);
            request.result = HexTextToValue(type, version, fields.NextOrEmpty(), request.data);
            if (!request.result && calls[i].rewritesURLs) proxy.RewriteLocalURLs(type, request.data, status);
        }
        Status own;
        const auto code = static_cast<int32_t>(fields.NextNumber(&own));
        if (own.IsError())
            *status = own, request.result = own.code;
        else if (!request.result)
            request.result = code;
        Fail(status, request.result, __LINE__);
    }
}

MgErr RunBatch(bool isEngine, uint32_t refnum, const DSTM* types, int32_t goesOn, const LStrHandle* errorSource,
               int32_t count, VariableAttributeRequest* requests, const VariableRemoteCall* calls) {
    return WithProxy(refnum, [&](const IOObjectProxied& proxy, Status* status) {
        const Batch batch = {types, goesOn != 0, errorSource ? LStrHandleToStdString(*errorSource) : std::string()};
        const auto isHere = [&](const VariableAttributeRequest& request) {
            return proxy.localRefnum && request.attribute >= 18 && request.attribute <= 22;
        };
        for (int32_t at = 0, end; at < count; at = end) {
            for (end = at + 1; end < count && isHere(requests[end]) == isHere(requests[at]);) end++;
            Status own;
            if (isHere(requests[at])) {
                const auto run = isEngine ? zd_variable_dynamic_VariableEngine_TagBatch
                                          : zd_variable_dynamic_VariableObject_TagBatch;
                Fail(&own, run(proxy.localRefnum, 0, goesOn, 0, end - at, requests + at), __LINE__);
            } else {
                RunThere(proxy, batch, requests + at, end - at, calls + at, &own);
            }
            MergeStatusError(status, own.code, own.IsError(), QX_SOURCE_NAME, __LINE__);
            if (status->IsError() && !goesOn) return;
        }
    });
}

// ---- Methods

using MethodProc = MgErr (*)(uint32_t, uint64_t, const uintptr_t*);
constexpr int32_t kFirstMethod = 3;
constexpr MethodProc kEngineMethods[] = {zd_variable_dynamic_IOEngine_SyncToIOScan,
                                         zd_variable_dynamic_IOEngine_RefreshAutoPublished,
                                         zd_variable_dynamic_IOEngine_ClearForcing,
                                         zd_variable_dynamic_IOEngine_SetFault,
                                         zd_variable_dynamic_IOEngine_ClearFault,
                                         zd_variable_dynamic_IOEngine_ClearAllFaults,
                                         zd_variable_dynamic_IOEngine_AddFaultConfig,
                                         zd_variable_dynamic_IOEngine_ClearFaultConfig,
                                         nullptr,
                                         nullptr,
                                         zd_variable_dynamic_IOEngine_GetFaultListTimeCritical};
constexpr MethodProc kVariableMethods[] = {nullptr,
                                           nullptr,
                                           nullptr,
                                           nullptr,
                                           nullptr,
                                           nullptr,
                                           nullptr,
                                           nullptr,
                                           zd_variable_dynamic_IOVariable_Force,
                                           zd_variable_dynamic_IOVariable_Unforce};

template <size_t count>
MethodProc MethodOf(const MethodProc (&methods)[count], int32_t method) {
    const auto index = static_cast<size_t>(method - kFirstMethod);
    return method >= kFirstMethod && index < count ? methods[index] : nullptr;
}

// Stores the code where the last parameter points to, as methods do that run here.
void GiveCode(const TDImpPtr& type, const uintptr_t* parameters, int32_t code) {
    const uint32_t count = type.NumElts();
    const TDImpPtr last = count ? GetEltTDR(type, count - 1) : TDImpPtr();
    if (!code || !last || !last.IsPtrTo() || GetEltTDRFromContainer(last).DataSize() != sizeof code) return;
    void* const place =
        *reinterpret_cast<void* const*>(reinterpret_cast<const uint8_t*>(parameters) + type.EltOffset(count - 1));
    if (place) std::memcpy(place, &code, sizeof code);
}
MgErr Invoke(MethodProc here, uint32_t refnum, int32_t method, const VariableRemoteMethod& call, uintptr_t* parameters,
             const DSTM* types, uint32_t type) {
    uint32_t local = 0;
    const MgErr err = WithProxy(refnum, [&](const IOObjectProxied& proxy, Status* status) {
        if (here) local = proxy.localRefnum;
        if (local) return;
        const TDImpPtr& block = types->Get(type).type;
        InvokeThere(proxy, method, call, parameters, block, status);
        GiveCode(block, parameters, status->code);
    });
    return local ? here(local, 0, parameters) : err;
}

}  // namespace

namespace zd::variable::dynamic {

void InvokeThere(const IOObjectProxied& proxy, int32_t method, const VariableRemoteMethod& call, uintptr_t* parameters,
                 const TDImpPtr& type, Status* status) {
    const uint32_t version = proxy.GetNegotiatedVersion();
    std::string typeText, block;
    std::vector<std::string> pointerTexts;
    Fail(status, TypeToHexText(type, version, &typeText), __LINE__);
    Fail(status, SerializeParameterBlock(type, version, false, &block, &pointerTexts, parameters), __LINE__);
    FormFields form;
    form.Add("code", method).Add("returnValue", call.returnValue).Add("returnErrClustCode", call.session);
    form.Add("tdr", typeText).Add("struct", block);
    form.Add("numberOfPointers", static_cast<int64_t>(pointerTexts.size()));
    for (size_t i = 0; i < pointerTexts.size(); i++) form.Add("value", i, pointerTexts[i]);
    const std::string reply = proxy.InvokeMethod(HeadersOf(call.call), form, call.call.wait, status);
    if (status->IsError()) return;

    ReplyFields fields(reply);
    fields.Next(status);
    if (status->IsError()) return;
    for (std::string& text : pointerTexts) text = fields.NextOrEmpty();
    Fail(status, UnflattenPointerTexts(type, version, pointerTexts, parameters), __LINE__);
    for (uint32_t i = 0; i < std::min(type.NumElts(), 32u); i++) {
        const TDImpPtr parameter = GetEltTDR(type, i);
        if (!(call.rewrittenParts >> i & 1) || !parameter.IsPtrTo()) continue;
        void* const target = *reinterpret_cast<void**>(reinterpret_cast<uint8_t*>(parameters) + type.EltOffset(i));
        if (target) proxy.RewriteLocalURLs(GetEltTDRFromContainer(parameter), target, status);
    }
}

std::vector<std::string> SearchThere(const IOObjectProxied& proxy, const TDImpPtr& wanted, LStrHandle pattern,
                                     const char* className, const uint8_t* access, Status* status) {
    static const TDImpPtr type =
        (MakeClusterTD() << MakeVariantTD("dataTypeVariant") << MakeStringTD("regularExpression")
                         << MakeStringTD("classId") << MakeNumericTD(kTCInt32, "varClassTMI")
                         << MakePtrToTD((MakeClusterTD("accessCluster") << MakeNumericTD(kTCInt8, "readAccessMode")
                                                                        << MakeNumericTD(kTCInt8, "writeAccessMode"))
                                            .Canonical())
                         << MakePtrToTD(MakeArrayTD(1, GetStringTDR(), "vars"))
                         << MakePtrToTD(MakeNumericTD(kTCInt32, "errorCode")))
            .Canonical();
    constexpr uint32_t kFoundURLs = 1 << 5;
    const VariableRemoteMethod call = {
        {"Qarnix", "zd_variable_dynamic_SharedVariableDynamicSearchMethod", 1, 0, "IOVariableContainer", {}, nullptr},
        0,
        1,
        kFoundURLs};
    QxVariant ofType;
    AutoDSHandle<LStrHandle> name;
    AutoDSHandle<LStrArrayHandle> found;
    int32_t error = 0;
    if (wanted) Fail(status, ofType.SetContents(static_cast<const void*>(nullptr), wanted), __LINE__);
    Fail(status, StdStringToLStrHandleSafe(className, name.Var()), __LINE__);
    VariableSearchRequest block = {wanted ? &ofType : nullptr, pattern, name.Get(), 0, access, found.Var(), &error};
    InvokeThere(proxy, 0, call, reinterpret_cast<uintptr_t*>(&block), type, status);
    pemso::Vector<NarrowString> urls;
    pemso::qx::LStrArrayToStrings(*found.Var(), &urls);
    std::vector<std::string> texts;
    for (const NarrowString& url : urls) texts.emplace_back(url.CStr());
    for (int32_t i = 0; *found.Var() && i < (**found.Var())->cnt; i++)
        DSDisposeHandle(reinterpret_cast<UHandle>((**found.Var())->elt[i]));
    return texts;
}

}  // namespace zd::variable::dynamic

#define OPEN_PROXIED(Class)                                                                                      \
    MgErr zd_variable_dynamic_##Class##_TagOpenProxied(LStrHandle* name, LStrHandle* leafClass, LStrHandle* tag, \
                                                       const VariableRemoteMethod* call, uint64_t* refnum) {     \
        return Try([&](Status* status) {                                                                         \
            OpenProxied(name, leafClass, tag, *call, zd_variable_dynamic_##Class##_TagOpen, refnum, status);     \
        });                                                                                                      \
    }
REMOTE_VARIABLE_CLASSES(OPEN_PROXIED)

MgErr zd_variable_dynamic_VariableObject_TagCloseProxied(uint32_t refnum, const VariableRemoteCall* call) {
    return CloseProxied(refnum, call);
}
MgErr zd_variable_dynamic_VariableEngine_TagCloseProxied(uint32_t refnum, const VariableRemoteCall* call) {
    return CloseProxied(refnum, call);
}

MgErr zd_variable_dynamic_ProxyRegisterClasses(uint32_t refnum, const void* classes, const uint32_t* wait) {
    return WithProxy(refnum, [&](IOObjectProxied& proxy, Status* status) {
        proxy.ProxyRegisterClasses(classes, *static_cast<const ClassRecord*>(classes), wait, status);
    });
}

MgErr zd_variable_dynamic_VariableObject_TagBatchProxied(uint32_t refnum, const DSTM* types, int32_t goesOn,
                                                         const LStrHandle* errorSource, int32_t count,
                                                         VariableAttributeRequest* requests,
                                                         const VariableRemoteCall* calls) {
    return RunBatch(false, refnum, types, goesOn, errorSource, count, requests, calls);
}
MgErr zd_variable_dynamic_VariableEngine_TagBatchProxied(uint32_t refnum, const DSTM* types, int32_t goesOn,
                                                         const LStrHandle* errorSource, int32_t count,
                                                         VariableAttributeRequest* requests,
                                                         const VariableRemoteCall* calls) {
    return RunBatch(true, refnum, types, goesOn, errorSource, count, requests, calls);
}

MgErr zd_variable_dynamic_VariableObject_InvokeMethodProxied(uint32_t refnum, int32_t method,
                                                             const VariableRemoteMethod* call, uintptr_t* parameters,
                                                             const DSTM* types, uint32_t type) {
    return Invoke(MethodOf(kVariableMethods, method), refnum, method, *call, parameters, types, type);
}
MgErr zd_variable_dynamic_VariableEngine_InvokeMethodProxied(uint32_t refnum, int32_t method,
                                                             const VariableRemoteMethod* call, uintptr_t* parameters,
                                                             const DSTM* types, uint32_t type) {
    return Invoke(MethodOf(kEngineMethods, method), refnum, method, *call, parameters, types, type);
}
