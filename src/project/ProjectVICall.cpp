#include "project/ProjectVICall.h"

#include <cstdlib>
#include <cstring>

#include "context/ContextService.h"
#include "execsys/ProxyCaller.h"
#include "mgcore/DebugStream.h"
#include "mgcore/PathRef.h"
#include "mgcore/QXExcept.h"
#include "project/ComObject.h"
#include "project/ProjectModel.h"
#include "project/ProjectTexts.h"
#include "qxrt/References.h"
#include "server/CallVI.h"
#include "tdcore/QXDataPtr.h"
#include "tdcore/TDArray.h"
#include "tdcore/TDContainer.h"
#include "tdcore/TDFunction.h"
#include "vi/VI.h"
#include "vi/VISettings.h"
#include "windows/ManagerSettings.h"
#include "wuq_shared/InterfaceRef.h"

namespace {

// Runs a VI for a module. Parameters keep their values from one call to the next. A module may ask for any terminal as
// any type; values that don't fit are refused.
class CCallVI : public IqxVirtualInstrumentCall4 {
public:
    static const InterfaceMapEntry* GetInterfaceMap() {
        static const InterfaceMapEntry map[] = {{&kIqxVirtualInstrumentCallId, 0, kMapSimple},
                                                {&kIqxVirtualInstrumentCall2Id, 0, kMapSimple},
                                                {&kIqxVirtualInstrumentCall3Id, 0, kMapSimple},
                                                {&kIqxVirtualInstrumentCall4Id, 0, kMapSimple},
                                                kNoMoreFaces};
        return map;
    }
    explicit CCallVI(Held<VIRef> ref) : m_ref(std::move(ref)) {}
    ~CCallVI() { VIRefRelease(m_ref->refnum); }

    HResult Reserved3() override { return kHResultOK; }
    // Nothing to do: the values of the last call are still there.
    HResult RefreshParameters() override { return kHResultOK; }
    HResult ResetParameters() override {
        ProxyCaller* const caller = Caller();
        if (!caller) return kHResultOK;
        const TDImpPtr pane = m_ref->VI()->Settings().conPaneType;
        for (int32_t i = 0; i < caller->Terminals(); i++)
            caller->SetGiven(i, FunctionEltHas(pane, static_cast<uint32_t>(i), kPtabOutput));
        return kHResultOK;
    }
    HResult MarkSupplied(uint32_t index) override {
        const QXDataPtr value = Find(index);
        return value.data ? Supplied(index, kErrNone) : kHResultBadArg;
    }

    // Also reads booleans, which have no function of their own.
    HResult GetI8(uint32_t index, int32_t* out) override {
        const uint16_t code = Find(index).type.IsBoolean() ? kTCBoolean : kTCInt8;
        return Read(index, code, kTCUInt8, out,
                    [](const QXDataPtr& value) { return *static_cast<const int8_t*>(value.data); });
    }
    HResult GetU32(uint32_t index, uint32_t* out) override {
        return Read(index, kTCUInt32, kTCInt32, out,
                    [](const QXDataPtr& value) { return static_cast<uint32_t>(value.GetInt32()); });
    }
    HResult GetBytes(uint32_t index, uint8_t** out, uint32_t* length) override {
        if (!out || !length) return kHResultNullPointer;
        std::string text;
        const HResult result = ReadText(index, &text);
        *out = result ? nullptr : CopyBytes(text);
        *length = *out ? static_cast<uint32_t>(text.size()) : 0;
        return result;
    }
    HResult GetString(uint32_t index, wchar_t** out) override {
        if (!out) return kHResultNullPointer;
        std::string text;
        const HResult result = ReadText(index, &text);
        return result ? result : GiveWideStr(text, out);
    }
    HResult GetStringArray(uint32_t index, wchar_t*** out, uint32_t* count) override {
        if (!out || !count) return kHResultNullPointer;
        std::vector<std::string> texts;
        const HResult result = ReadTexts(index, &texts);
        *out = texts.empty() ? nullptr : static_cast<wchar_t**>(calloc(texts.size(), sizeof(wchar_t*)));
        *count = *out ? static_cast<uint32_t>(texts.size()) : 0;
        for (uint32_t i = 0; i < *count; i++) GiveWideStr(texts[i], &(*out)[i]);
        return result;
    }
    HResult GetStringArrayBytes(uint32_t index, uint32_t* count, uint8_t*** out, uint32_t** lengths) override {
        if (!out || !count || !lengths) return kHResultNullPointer;
        std::vector<std::string> texts;
        const HResult result = ReadTexts(index, &texts);
        *count = static_cast<uint32_t>(texts.size());
        *out = texts.empty() ? nullptr : static_cast<uint8_t**>(calloc(texts.size(), sizeof(uint8_t*)));
        *lengths = *out ? static_cast<uint32_t*>(calloc(texts.size(), sizeof(uint32_t))) : nullptr;
        if (!*lengths) free(std::exchange(*out, nullptr));
        for (size_t i = 0; *out && i < texts.size(); i++) {
            (*out)[i] = texts[i].empty() ? nullptr : CopyBytes(texts[i]);
            (*lengths)[i] = (*out)[i] ? static_cast<uint32_t>(texts[i].size()) : 0;
        }
        return result;
    }
    HResult GetU32Array(uint32_t index, uint32_t** out, uint32_t* count) override {
        return ReadNumbers(index, kTCUInt32, kTCInt32, out, count);
    }
    HResult GetU16Array(uint32_t index, uint16_t** out, uint32_t* count) override {
        return ReadNumbers(index, kTCUInt16, kTCInt16, out, count);
    }
    HResult GetErrorCluster(uint32_t index, uint32_t* status, int32_t* code, wchar_t** source) override {
        const QXDataPtr value = Find(index);
        if (!value.data) return kHResultFail;
        if (!value.type.IsErrorCluster(true)) return kHResultBadArg;
        std::string text;
        value.Element(2).GetString(&text);
        if (status) *status = *static_cast<const uint8_t*>(value.Element(0).data) != 0;
        if (code) *code = value.Element(1).GetInt32();
        return source ? GiveWideStr(text, source) : kHResultOK;
    }

    HResult SetU32(uint32_t index, uint32_t number) override {
        return Write(index, kTCUInt32, kTCInt32, [&](QXDataPtr& value) { memcpy(value.data, &number, sizeof number); });
    }
    HResult SetU64(uint32_t index, uint32_t number) override {
        const uint64_t wide = number;
        return Write(index, kTCUInt64, kTCInt64, [&](QXDataPtr& value) { memcpy(value.data, &wide, sizeof wide); });
    }
    HResult SetBool(uint32_t index, uint32_t on) override {
        return Write(index, kTCBoolean, kTCBoolean,
                     [&](const QXDataPtr& value) { *static_cast<uint8_t*>(value.data) = on != 0; });
    }
    HResult SetString(uint32_t index, const wchar_t* text, uint32_t isPath) override {
        const std::string utf8 = Utf8FromWide(text);
        if (!isPath) return Write(index, kTCString, kTCString, [&](QXDataPtr& value) { return value.SetString(utf8); });
        return Write(index, kTCPath, kTCPath, [&](const QXDataPtr& value) {
            return PathRef(utf8, PathRefFormatDisplay()).CopyToPath(static_cast<Path*>(value.data));
        });
    }
    HResult SetU32Array(uint32_t index, uint32_t count, const uint32_t* values) override {
        return WriteNumbers(index, kTCUInt32, kTCInt32, count, values);
    }
    HResult SetU16Array(uint32_t index, uint32_t count, const uint16_t* values) override {
        return WriteNumbers(index, kTCUInt16, kTCInt16, count, values);
    }
    HResult SetByteArray(uint32_t index, uint32_t count, const uint8_t* values) override {
        return WriteNumbers(index, kTCUInt8, kTCInt8, count, values);
    }
    HResult SetStringArray(uint32_t index, uint32_t count, const wchar_t* const* values) override {
        return WriteArray(index, kTCString, kTCString, count, [&](QXDataPtr& array) {
            MgErr err = array.SetArraySize(static_cast<int32_t>(count));
            for (uint32_t i = 0; !err && i < count; i++)
                err = array.Element(static_cast<int32_t>(i)).SetString(Utf8FromWide(values[i]));
            return err;
        });
    }

    HResult GetErrorText(wchar_t** out) override { return GiveWideStr(m_error, out); }
    HResult RunDefault() override { return Run(0, 0); }
    // Errors of the VI are among its parameters. The error text tells why it couldn't run at all.
    HResult Run(uint32_t, uint32_t hidesAlerts) override {
        ProxyCaller* const caller = Caller();
        if (!caller) return kHResultFail;
        const ManagerSettings before = gManagerSettings;
        if (hidesAlerts) gManagerSettings.noOneButtonAlerts = gManagerSettings.noTwoButtonAlerts = hidesAlerts;
        const MgErr err = caller->CallAsRoot();
        gManagerSettings.noOneButtonAlerts = before.noOneButtonAlerts;
        gManagerSettings.noTwoButtonAlerts = before.noTwoButtonAlerts;
        m_error = err ? "Error " + std::to_string(err) : std::string();
        return kHResultOK;
    }

private:
    ProxyCaller* Caller() const { return m_ref->IsOpen() ? m_ref->Caller() : nullptr; }
    QXDataPtr Find(uint32_t index) const {
        const ProxyCaller* const caller = Caller();
        const bool isThere = caller && index < static_cast<uint32_t>(caller->Terminals());
        if (!isThere) return {};
        return {caller->Type(static_cast<int32_t>(index)), caller->Value(static_cast<int32_t>(index))};
    }
    static bool IsOf(const TDImpPtr& type, uint16_t code, uint16_t other) {
        // References are read as numbers.
        const bool isReference = type.IsRefnum() && type.DataSize() == sizeof(uint32_t);
        const uint16_t its = isReference ? uint16_t{kTCUInt32} : type.PlainCode();
        return its == code || its == other;
    }
    static bool IsArrayOf(const QXDataPtr& value, uint16_t code, uint16_t other) {
        return value.data && value.type.IsArray() && ArrayNumDims(value.type) == 1 &&
               IsOf(GetEltTDRFromContainer(value.type), code, other);
    }
    // Treats an array of references as one of numbers.
    static QXDataPtr AsNumbers(const QXDataPtr& array) {
        return GetEltTDRFromContainer(array.type).IsRefnum() ? QXDataPtr{MakeArrayTD(1, GetUInt32TDR()), array.data}
                                                             : array;
    }
    static uint8_t* CopyBytes(const std::string& text) {
        auto* const copy = static_cast<uint8_t*>(malloc(text.size() + 1));
        return copy ? static_cast<uint8_t*>(memcpy(copy, text.c_str(), text.size() + 1)) : nullptr;
    }
    HResult Supplied(uint32_t index, MgErr err) {
        if (!err) Caller()->SetGiven(static_cast<int32_t>(index), true);
        return !err ? kHResultOK : err == kErrNoMemory ? kHResultNoMemory : kHResultFail;
    }

    template <class Out, class Get>
    HResult Read(uint32_t index, uint16_t code, uint16_t other, Out* out, Get get) const {
        if (!out) return kHResultNullPointer;
        const QXDataPtr value = Find(index);
        if (!value.data || !IsOf(value.type, code, other)) return kHResultBadArg;
        *out = get(value);
        return kHResultOK;
    }
    HResult ReadText(uint32_t index, std::string* text) const {
        const QXDataPtr value = Find(index);
        return value.data && value.type.PlainCode() == kTCString && !value.GetString(text) ? kHResultOK
                                                                                           : kHResultBadArg;
    }
    HResult ReadTexts(uint32_t index, std::vector<std::string>* texts) const {
        const QXDataPtr value = Find(index);
        if (!IsArrayOf(value, kTCString, kTCString)) return kHResultBadArg;
        texts->resize(static_cast<size_t>(value.ArrayElementCount()));
        for (size_t i = 0; i < texts->size(); i++) value.Element(static_cast<int32_t>(i)).GetString(&(*texts)[i]);
        return kHResultOK;
    }
    template <class Number>
    HResult ReadNumbers(uint32_t index, uint16_t code, uint16_t other, Number** out, uint32_t* count) const {
        if (!out || !count) return kHResultNullPointer;
        *out = nullptr;
        *count = 0;
        const QXDataPtr value = Find(index);
        if (!IsArrayOf(value, code, other)) return kHResultBadArg;
        const auto size = static_cast<int32_t>(value.ArrayElementCount());
        *out = size ? static_cast<Number*>(calloc(static_cast<size_t>(size), sizeof(Number))) : nullptr;
        int32_t read = 0;
        if (*out) AsNumbers(value).GetNumericArray(code, *out, size, &read);
        *count = static_cast<uint32_t>(read);
        return kHResultOK;
    }
    template <class Set>
    HResult Write(uint32_t index, uint16_t code, uint16_t other, Set set) {
        QXDataPtr value = Find(index);
        if (!value.data || !IsOf(value.type, code, other)) return kHResultBadArg;
        return Supplied(index, TryMgErr([&] { return set(value); }));
    }
    template <class Set>
    HResult WriteArray(uint32_t index, uint16_t code, uint16_t other, uint32_t count, Set set) {
        QXDataPtr value = Find(index);
        if (!IsArrayOf(value, code, other) || count > INT32_MAX) return kHResultBadArg;
        return Supplied(index, count ? TryMgErr([&] { return set(value); }) : kErrNone);
    }
    template <class Number>
    HResult WriteNumbers(uint32_t index, uint16_t code, uint16_t other, uint32_t count, const Number* values) {
        return WriteArray(index, code, other, count, [&](QXDataPtr& array) {
            return AsNumbers(array).SetNumericArray(code, values, static_cast<int32_t>(count));
        });
    }

    const Held<VIRef> m_ref;  // its number is the caller's reference for the VI
    std::string m_error;
};

HResult MakeCall(MgErr err, const OpenRequest& request, IqxVirtualInstrumentCall3** out) {
    if (!err) err = request.ref->SetReservation(VIRef::kForCalls);
    if (err) {
        if (request.ref) VIRefRelease(request.ref->refnum);
        return kHResultFail;
    }
    *out = NewComObject<CCallVI>(request.ref);
    return kHResultOK;
}

}  // namespace

HResult NewVICall(VirtualInstrument& vi, IqxVirtualInstrumentCall3** out) {
    *out = nullptr;
    OpenRequest request;
    request.open = kOpenTrusted;
    return MakeCall(OpenVIRefCore(vi, request), request, out);
}
HResult NewVICallFromPath(const PathRef& path, IqxVirtualInstrumentCall3** out) {
    *out = nullptr;
    const QXContext* const context = GetWellKnownContext(kCallVIContext);
    const Held<AppRefCore> application = context ? ApplicationOf(context->GetNumber()) : Held<AppRefCore>();
    if (!application) return kHResultFail;
    OpenRequest request;
    request.open = kOpenTrusted;
    const MgErr err = application->OpenVIRefByPath(AutoPath(path), request);
    if (err) DbgMsg(kDWarnInternal) << "CCallVI::Initialize: err:" << err << "; path: " << path;
    return MakeCall(err, request, out);
}
