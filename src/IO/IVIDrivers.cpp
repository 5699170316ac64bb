#include "IO/IVIDrivers.h"

#include <cstring>

#include "IO/Visa.h"
#include "execsupp/RefObjectPtrValidityChecker.h"
#include "extcode/LibraryNames.h"
#include "mgcore/DebugStream.h"
#include "mgcore/KeptModes.h"
#include "mgcore/MemoryManager.h"
#include "mgcore/QXExcept.h"
#include "mgcore/StringUtils.h"
#include "tdcore/TDOMIdKinds.h"
#include "tdcore/TDRefnumImp.h"

IVIClass IVIClassOf(const TDImpPtr& type) {
    const char* const name = type.IsIVIRefnum() ? IOClassName(GetOMIdPtr(type)) : nullptr;
    if (!name || !StrCaseCmp(name, "IVI")) return {};
    return {name, !StrNCaseEqual(name, "ivi", 3)};
}

// Libraries.

MgErr IVIDriver::Load(const std::string& prefix, const std::string& library, const std::string& getter,
                      const std::string& setter, std::shared_ptr<const IVIDriver>* out) {
    const auto driver = std::make_shared<IVIDriver>();
    std::string file = library;
    ExpandLibraryName(&file);
    if (const MgErr err = LoadExternalLib(file.c_str(), &driver->m_library, nullptr)) {
        driver->m_library = nullptr;
        return err;
    }
    MgErr missing = kErrNone;
    const auto find = [&](const std::string& name, auto* function, bool isNeeded) {
        ExtProc found = nullptr;
        const MgErr err = LoadExternalFunc(name.c_str(), driver->m_library, &found);
        if (err && isNeeded && !missing) missing = err;
        *function = err ? nullptr : reinterpret_cast<std::remove_pointer_t<decltype(function)>>(found);
    };
    IVIDriver& d = *driver;
    d.isEngine = library == "ivi.dll";
    if (d.isEngine) {
        find(setter, &d.setInt, true);
        find(setter, &d.setReal, true);
        find(setter, &d.setText, true);
        find(getter, &d.getValue, true);
        find("Ivi_GetAttributeViString", &d.engineGetString, true);
        find("Ivi_ClearErrorInfo", &d.clearError, true);
    } else {
        find(prefix + "_SetAttributeViBoolean", &d.setBoolean, true);
        find(prefix + "_SetAttributeViString", &d.setString, true);
        find(prefix + "_SetAttributeViReal64", &d.setReal64, true);
        find(prefix + "_SetAttributeViInt32", &d.setInt32, true);
        find(prefix + "_SetAttributeViInt64", &d.setInt64, false);
        find(prefix + "_GetAttributeViBoolean", &d.getBoolean, true);
        find(prefix + "_GetAttributeViString", &d.getString, true);
        find(prefix + "_GetAttributeViReal64", &d.getReal64, true);
        find(prefix + "_GetAttributeViInt32", &d.getInt32, true);
        find(prefix + "_GetAttributeViInt64", &d.getInt64, false);
        find(prefix + "_ResetAttribute", &d.reset, false);
        find(prefix + "_GetError", &d.getError, false);
        find(prefix + "_GetErrorInfo", &d.getErrorInfo, !d.getError);
        find(prefix + "_error_message", &d.errorMessage, !d.getError);
        find(prefix + "_GetSpecificDriverCHandle", &d.getSpecificHandle, false);
    }
    if (!missing) *out = driver;
    return missing;
}
IVIDriver::~IVIDriver() {
    if (m_library) UnloadExternalLib(m_library);
}

struct DriverSession {
    uint32_t session = 0;
    std::shared_ptr<const IVIDriver> driver;  // keeps its library loaded
};

// Loads the driver of a session when it is first needed, without the refnum's mutex.
template <class LoadDriver>
static MgErr FindDriver(RefObject* refnum, int32_t entry, LoadDriver load, DriverSession* out) {
    std::shared_ptr<const IVIDriver> made;
    for (;;) {
        {
            const RefObjHold hold(refnum);
            const IORefObject* const object = hold ? AsIORefObject(refnum) : nullptr;
            IVISessionRecord* const record = object ? IVIRecordOf(*object) : nullptr;
            if (!record) return kViInvalidObject;
            auto& place = record->entries[entry != 0];
            if (!place.driver) place.driver = made;
            *out = {place.session, place.driver};
        }
        if (out->driver) return kErrNone;
        if (const MgErr err = TryMgErr([&] { return load(&made); })) return err;
    }
}

// Attributes.

template <class Read>  // calls the library with a size and a buffer
static IVIDriver::Status IVIGetStringAttr(LStrHandle* text, Read read) {
    const IVIDriver::Status size = read(0, nullptr);
    if (size < 1) {
        const MgErr err = DSSetHSzOrNewHClr(reinterpret_cast<UHandle*>(text), sizeof(int32_t));
        if (!err) (**text)->cnt = 0;
        return err ? err : size;
    }
    std::vector<char> buffer(size_t(size) + 1);
    const IVIDriver::Status status = size > 1 ? read(size, buffer.data()) : kErrNone;
    if (size == 1 || status < 0) {
        DSDisposeHandleVar(reinterpret_cast<UHandle*>(text));
        return status;
    }
    const MgErr err = LStrFromPtr(text, size - 1, buffer.data());
    return err ? err : status;
}

struct AttributeCall {
    uint32_t session;
    const char* channel;
    uint32_t attribute;
    void* value;
    uint32_t typeCode;
    bool IsTrue() const { return *static_cast<uint8_t*>(value) != 0; }
    std::string Text() const { return LStrHandleToStdString(*static_cast<LStrHandle*>(value)); }
    void SetTrue(uint16_t read) const { *static_cast<uint8_t*>(value) = read != 0; }
};
template <class Function, class... Arguments>
static IVIDriver::Status Call(Function function, const AttributeCall& c, Arguments... arguments) {
    if (!function) ThrowMgErr(kErrNotInFile, "the driver has no such function");
    return function(c.session, c.channel, c.attribute, arguments...);
}
static IVIDriver::Status RefuseType(const char* message) {
    DbgMsg(kDWarnInternal) << message;
    return kErrBadArg;
}

static IVIDriver::Status SetAttribute(const IVIDriver& d, const AttributeCall& c) {
    switch (c.typeCode) {
        case kTCFloat64:
            return Call(d.setReal64, c, *static_cast<double*>(c.value));
        case kTCString:
            return Call(d.setString, c, c.Text().c_str());
        case kTCInt32:
            return Call(d.setInt32, c, *static_cast<int32_t*>(c.value));
        case kTCInt64:
            return Call(d.setInt64, c, *static_cast<int64_t*>(c.value));
        case kTCBoolean:
            return Call(d.setBoolean, c, uint16_t(c.IsTrue()));
        default:
            return RefuseType("IVISetAttribute: Invalid dataType");
    }
}
static IVIDriver::Status GetAttribute(const IVIDriver& d, const AttributeCall& c) {
    uint16_t isTrue = 0;
    IVIDriver::Status status;
    switch (c.typeCode) {
        case kTCFloat64:
            return Call(d.getReal64, c, static_cast<double*>(c.value));
        case kTCString:
            return IVIGetStringAttr(static_cast<LStrHandle*>(c.value),
                                    [&](int32_t size, char* text) { return Call(d.getString, c, size, text); });
        case kTCInt32:
            return Call(d.getInt32, c, static_cast<int32_t*>(c.value));
        case kTCInt64:
            return Call(d.getInt64, c, static_cast<int64_t*>(c.value));
        case kTCBoolean:
            status = Call(d.getBoolean, c, &isTrue);
            c.SetTrue(isTrue);
            return status;
        default:
            return RefuseType("IVIGetAttribute: Invalid dataType");
    }
}

static IVIDriver::Status EngineAttribute(const IVIDriver& d, const AttributeCall& c, bool sets) {
    uint16_t isTrue = 0;
    if (sets) {
        if (c.typeCode == kTCFloat64) return Call(d.setReal, c, 1, *static_cast<double*>(c.value));
        if (c.typeCode == kTCString) return Call(d.setText, c, 1, c.Text().c_str());
        return Call(d.setInt, c, 1, c.typeCode == kTCBoolean ? int32_t{c.IsTrue()} : *static_cast<int32_t*>(c.value));
    }
    if (c.typeCode == kTCString)
        return IVIGetStringAttr(static_cast<LStrHandle*>(c.value),
                                [&](int32_t size, char* text) { return Call(d.engineGetString, c, 1, size, text); });
    if (c.typeCode != kTCBoolean) return Call(d.getValue, c, 1, c.value);
    const IVIDriver::Status status = Call(d.getValue, c, 1, static_cast<void*>(&isTrue));
    c.SetTrue(isTrue);
    return status;
}

// The driver's description of its last error.
static std::string DescribeError(const IVIDriver& d, uint32_t session, IVIDriver::Status status) {
    IVIDriver::Status first = status, second = 0;
    if (d.getError) {
        const int32_t size = d.getError(session, &first, 0, nullptr);
        if (size <= 0) return {};
        std::vector<char> text(size_t(size) + 1);
        return d.getError(session, &first, size, text.data()) < 0 ? "" : text.data();
    }
    char elaboration[4096] = {}, message[4096] = {};
    if (d.getErrorInfo(session, &first, &second, elaboration) < 0 || d.errorMessage(session, status, message) < 0)
        return {};
    std::string text = message;
    message[0] = 0;
    if (second && d.errorMessage(session, second, message) >= 0) text += std::string("\n\n") + message;
    if (elaboration[0]) text += std::string("\n\n") + elaboration;
    return text;
}

MgErr IVIAttribute(uint32_t operation, RefObject* refnum, LStrHandle channel, const char* names, uint32_t attribute,
                   void* value, uint32_t typeCode, ErrorCluster* error, int32_t argument, DSHeader* dataSpace,
                   uint32_t noError, int32_t entry, uint32_t trace) {
    enum : uint32_t { kGet = 0, kSet = 1 };
    constexpr int32_t kSources = 1920;
    if (!names || (!value && operation <= kSet)) return kErrBadArg;
    const KeptModes kept;
    DriverSession found;
    MgErr status = FindDriver(
        refnum, entry,
        [names](std::shared_ptr<const IVIDriver>* out) {
            std::string each[4];  // the last two are needed for the shared library alone
            const char* next = names;
            for (int i = 0; i < (each[1] == "ivi.dll" ? 4 : 2); i++) {
                each[i] = next;
                next += each[i].size() + 1;
            }
            return IVIDriver::Load(each[0], each[1], each[2], each[3], out);
        },
        &found);
    std::string details;
    bool hasAnswered = false;  // positive codes of drivers are warnings
    if (!status)
        status = TryMgErr([&] {
            const std::string name = LStrHandleToStdString(channel);
            const AttributeCall call = {found.session, name.c_str(), attribute, value, typeCode};
            const IVIDriver& driver = *found.driver;
            IVIDriver::Status result = kErrNone;
            if (!driver.isEngine) {
                result = operation == kGet   ? GetAttribute(driver, call)
                         : operation == kSet ? SetAttribute(driver, call)
                                             : Call(driver.reset, call);
                if (result && error && !noError) details = DescribeError(driver, found.session, result);
            } else if (operation > kSet) {
                DbgMsg(kDWarnInternal) << "don't support old style???";
            } else if (result = EngineAttribute(driver, call, operation == kSet); result < 0) {
                driver.clearError(found.session);
            }
            hasAnswered = true;
            return result;
        });
    if (!status || !error || noError) return status;
    SetErrorIOClustWithArg(error, status < 0 || !hasAnswered, status, kSources, argument + 1, dataSpace, trace);
    if (!details.empty()) {
        const MgErr err = LHStrAppendCStr(&error->source, (" <ERR>\n" + details).c_str());
        if (err) return err;
    }
    return status;
}

MgErr IVIAttributeDSTM(uint32_t operation, RefObject* refnum, LStrHandle channel, const char* names, uint32_t attribute,
                       void* value, uint32_t typeCode, ErrorCluster* error, int32_t argument, DSHeader* dataSpace,
                       uint32_t noError, const DSTM* types, uint32_t index, uint32_t trace) {
    return IVIAttribute(operation, refnum, channel, names, attribute, value, typeCode, error, argument, dataSpace,
                        noError, IVIEntryOf(TypeAt(types, index)), trace);
}

// Sessions.

MgErr IVICookieToSesn(RefObject* refnum, uint32_t* session, int32_t entry) {
    if (!refnum || !session) return kErrBadArg;
    const RefObjHold hold(refnum);
    const IORefObject* const object = hold ? AsIORefObject(refnum) : nullptr;
    if (!object) return kErrNone;
    const IVISessionRecord* const record = IVIRecordOf(*object);
    *session = record ? record->entries[entry != 0].session : 0;
    return kErrNone;
}
MgErr IVICookieToSesnDSTM(RefObject* refnum, uint32_t* session, const DSTM* types, uint32_t index) {
    return IVICookieToSesn(refnum, session, IVIEntryOf(TypeAt(types, index)));
}

// Finds the session that the class driver has opened with the instrument's own driver.
MgErr IVIPrepareDowncastSesn(RefObject* refnum, const DSTM* types, uint32_t specific, uint32_t general) {
    constexpr uint32_t kSpecificPrefix = 1050302;
    const IVIClass of = IVIClassOf(TypeAt(types, general)), to = IVIClassOf(TypeAt(types, specific));
    if (!refnum || of.prefix.empty()) return kErrNoDriverClass;
    DriverSession found;
    const MgErr err = FindDriver(
        refnum, 0,
        [&of](std::shared_ptr<const IVIDriver>* out) { return IVIDriver::Load(of.prefix, of.Library(), {}, {}, out); },
        &found);
    if (err) return err;
    if (!found.session) return kErrNoDriverClass;
    const IVIDriver& driver = *found.driver;
    if (!driver.getString || !driver.getSpecificHandle) return kErrNotInFile;
    AutoDSHandle<LStrHandle> prefix;
    IVIDriver::Status status = IVIGetStringAttr(prefix.Var(), [&](int32_t size, char* text) {
        return driver.getString(found.session, "", kSpecificPrefix, size, text);
    });
    if (status < 0 || !prefix || !(*prefix)->cnt) return status;
    if (!to.isSpecific || !StdStringCaseEqual(to.prefix, LStrHandleToStdString(prefix.Get()))) return kErrOtherDriver;
    uint32_t session = 0;
    status = driver.getSpecificHandle(found.session, &session);
    const RefObjHold hold(refnum);
    const IORefObject* const object = hold ? AsIORefObject(refnum) : nullptr;
    if (object && object->iviSession) IVIRecordOf(*object)->entries[1].session = session;
    return status;
}
