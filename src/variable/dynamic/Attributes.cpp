/*
 * Reads the properties of open objects and engines by number, and sets some of a controller's,
 * through an untyped pointer. The caller must point data at storage of the type that the number
 * stands for, since nothing here can check it. An object is tried as a stream, then as a network
 * variable, then by the properties common to objects; an engine by its common properties and then
 * as a controller. A number that no step accepts ends in kErrBadArg. Failures are left in the
 * status, except that StoreTexts throws.
 */
#include "variable/dynamic/Attributes.h"

#include "mgcore/StringUtils.h"
#include "qxrt/ErrorClusters.h"
#include "tdcore/QxVariant.h"
#include "tdcore/SharedTDs.h"
#include "tdcore/TDArray.h"
#include "variable/EngineLibraries.h"
#include "variable/Status.h"
#include "variable/URL.h"
#include "variable/dynamic/IOEngine.h"
#include "variable/dynamic/NetworkStream.h"
#include "variable/dynamic/Search.h"
#include "variable/dynamic/VBXEngine.h"
#include "wuq_shared/qx/EngineText.h"

namespace zd::variable::dynamic {

namespace {

// The meaning depends on what is asked: 21 is the fault list of a controller but the first number
// of a stream, and 23 is the buffer size of a network variable but number 2 of a stream. Names
// with equal values can't be cases of the same switch.
enum Attribute : int32_t {      // these numbers are stored in programs
    kName = 1,                  // text
    kParent = 2,                // the URL as text, empty at the top
    kChildren = 3,              // an array of URLs
    kEngines = 7,               // an array of URLs
    kClassName = 8,             // text
    kURL = 9,                   // text
    kEngineURL = 10,            // text
    kVariables = 13,            // an array of URLs of all variables below
    kReadable = 14,             // a Boolean
    kWritable = 15,             // a Boolean
    kMachine = 16,              // the URL without port and path
    kDataType = 17,             // a variant without a value
    kAlsoContainer = 11,        // for network variables: the URL, empty when it isn't a container
    kAlsoVariable = 12,         // for network containers: the URL, empty when it has no value
    kBufferSize = 23,           // uint32_t
    kBufferedCount = 24,        // uint32_t
    kIsConnected = 25,          // a Boolean
    kErrorStatus = 26,          // an array of error clusters
    kQuality = 27,              // two 64-bit words
    kScanPeriod = 18,           // up to 22 for controllers: uint32_t
    kScanMode = 19,             // uint32_t; reading it answers the engine's state
    kForcing = 20,              // a Boolean
    kFaults = 21,               // an array
    kFaultConfigurations = 22,  // an array
    kFirstOfStream = 21,        // 21 to 30 for streams
};

// Takes results unchecked, kErrNone included. The line is a parameter because __LINE__ in here
// would name this function and not the place that failed.
void Merge(Status* status, MgErr err, uint32_t line) {
    status->SetError(err, kEngineComponent, QX_SOURCE_NAME, line);
}
std::string TextOf(const URL& url) {
    return url.ToString(true).CStr();
}
// Runs even if the status already has an error, so data still receives a text then, such as the
// empty one when there is no parent.
void Store(const std::string& text, void* data, Status* status) {
    Merge(status, StdStringToLStrHandleSafe(text, static_cast<LStrHandle*>(data)), __LINE__);
}
// Unlike the version for one text, this leaves the array alone after an error, so that a list cut
// short by a failure isn't handed out as complete.
void Store(const std::vector<std::string>& texts, void* data, Status* status) {
    if (!status->IsError()) StoreTexts(texts, static_cast<LStrArrayHandle*>(data));
}

// Builds a new URL from scheme and host alone. If that gives none, the text is empty.
std::string MachineOf(const URL& url, Status* status) {
    const URL::Ptr machine = ComposeURL(url.GetScheme(), url.GetHost(), {}, {}, status);
    return machine ? TextOf(*machine) : std::string();
}

// Reads an attribute that only network variables have. False for other numbers.
bool GetVBXAttribute(const IObject& object, IVBXVariable& variable, int32_t attribute, void* data, Status* status) {
    // True means that the number belongs here, not that reading it worked: failures are in the
    // status, and the caller must not go on to the common properties.
    switch (attribute) {
        case kAlsoContainer:
            // The view is just a test. The text stored is the variable's own URL.
            Store(variable.AsContainerView(status) ? TextOf(object.GetURL()) : "", data, status);
            return true;
        case kBufferSize:
            *static_cast<uint32_t*>(data) = variable.GetBufferSize(status);
            return true;
        case kBufferedCount:
            *static_cast<uint32_t*>(data) = variable.GetBufferedCount(status);
            return true;
        case kIsConnected:
            *static_cast<uint8_t*>(data) = variable.IsConnected(status);
            return true;
        case kErrorStatus: {
            std::vector<TaggerError> errors;
            variable.GetErrorStatus(&errors, status);
            if (status->IsError()) return true;
            const TDImpPtr type = MakeArrayTD(1, GetErrorIOTDR());
            auto* const array = static_cast<UHandle*>(data);
            Merge(status, SetArraySizeFromTDPtr(type, array, errors.size()), __LINE__);
            // A null handle after a resize without error stands for an empty array, which has no
            // size field to write.
            if (status->IsError() || !*array) return true;
            *reinterpret_cast<int32_t*>(**array) = static_cast<int32_t>(errors.size());
            // ArrayElts finds the first element from the type, so nothing here has to assume how
            // the elements are aligned behind the size.
            auto* cluster = reinterpret_cast<ErrorCluster*>(ArrayElts(type, *array));
            for (const TaggerError& error : errors) {
                cluster->status = error.status;
                cluster++->code = error.code;
            }
            return true;
        }
        case kQuality: {
            uint32_t words[2] = {};
            variable.GetQuality(&words[0], &words[1], status);
            // The variable gives two 32-bit words, but data has room for two 64-bit ones.
            // std::copy widens each and writes 16 bytes; copying the 8 bytes as they are would put
            // both words into the first.
            std::copy(words, words + 2, static_cast<uint64_t*>(data));
            return true;
        }
    }
    return false;
}

}  // namespace

void StoreTexts(const std::vector<std::string>& texts, LStrArrayHandle* array) {
    pemso::Vector<NarrowString> list;
    // Passing c_str() means that a text ends at its first zero byte.
    for (const std::string& text : texts) list.Append(NarrowString(text.c_str()));
    pemso::qx::StringsToLStrArray(list, array);
}

void GetObjectAttribute(IObject& object, int32_t attribute, void* data, Status* status) {
    if (NetworkStream* const stream = object.AsNetworkStream()) {
        // Streams count their own properties from 0, so 23 arrives there as 2. This must come
        // first, since the steps below give these numbers other meanings or refuse them. The upper
        // end is left to the stream.
        if (attribute >= kFirstOfStream) return stream->GetAttribute(attribute - kFirstOfStream, data, status);
        const bool isShared = attribute == kName || attribute == kURL || attribute == kReadable ||
                              attribute == kWritable || attribute == kDataType;
        // Below 21 a stream has just these five. Others, such as kParent, are refused here
        // although the switch below would try them.
        if (!isShared) return Merge(status, kErrBadArg, __LINE__);
    }
    IVBXVariable* const network = object.AsVBXVariable();
    // For a number that isn't special to network variables this returns false without touching
    // data, and the switch answers it.
    if (network && GetVBXAttribute(object, *network, attribute, data, status)) return;
    switch (attribute) {
        case kName:
            return Store(object.GetName(), data, status);
        case kParent: {
            const IObject::Ptr parent = object.GetParent(status);
            return Store(parent ? TextOf(parent->GetURL()) : "", data, status);
        }
        case kChildren: {
            // The break leads to kErrBadArg, so an object that isn't a container gives an error
            // and not an empty list.
            if (!object.IsContainer()) break;
            std::vector<IObject::Ptr> children;
            std::vector<std::string> urls;
            object.GetChildren(&children, status);
            for (const IObject::Ptr& child : children)
                if (child) urls.push_back(TextOf(child->GetURL()));
            return Store(urls, data, status);
        }
        case kClassName:
            return Store(object.GetClassName(), data, status);
        case kURL:
            return Store(TextOf(object.GetURL()), data, status);
        case kVariables:
            return Store(SearchDescendants(object, {}, status), data, status);
        case kAlsoVariable:
            // Another class gets kErrBadArg, while a container of this class without a value gets
            // an empty text.
            if (object.GetClassName() != "VBXVariableContainer") break;
            return Store(HasVBXValue(object.GetURL(), status) ? TextOf(object.GetURL()) : "", data, status);
        case kReadable:
        case kWritable: {
            const uint32_t able = object.GetAccessCapabilities(status);
            // Both numbers test the same bits with different masks, and != 0 turns the result into
            // the 0 or 1 of a Boolean byte. After an error data stays as it was.
            if (!status->IsError())
                *static_cast<uint8_t*>(data) = (able & (attribute == kReadable ? kRead : kWrite)) != 0;
            return;
        }
        case kMachine:
            return Store(MachineOf(object.GetURL(), status), data, status);
        case kDataType: {
            const TDImpPtr type = object.GetDataType(status);
            // The null pointer in place of a value makes a variant that carries the type alone. If
            // the type can't be had, the caller's variant isn't touched.
            if (!status->IsError())
                Merge(status, QxVariant::SetTypedValueInHolder(nullptr, type, static_cast<QxVariant**>(data)),
                      __LINE__);
            return;
        }
    }
    Merge(status, kErrBadArg, __LINE__);
}

void GetEngineAttribute(IEngine& engine, int32_t attribute, void* data, Status* status) {
    switch (attribute) {
        case kEngines: {
            std::vector<IEngine::Ptr> engines;
            std::vector<std::string> urls;
            engine.GetEngines(&engines, status);
            for (const IEngine::Ptr& one : engines) urls.push_back(TextOf(one->GetURL()));
            return Store(urls, data, status);
        }
        case kClassName:
            return Store(std::string(engine.GetClassName()), data, status);
        case kURL:
        case kEngineURL:
            return Store(TextOf(engine.GetURL()), data, status);
    }
    const IIOVariableEngine* const controller = engine.AsIOVariableEngine();
    // No attribute is 0, so an engine that isn't a controller matches no case and reaches the
    // error below. Without this, the cases would use a null controller.
    switch (controller ? attribute : 0) {
        case kScanPeriod:
            *static_cast<uint32_t*>(data) = controller->GetIOScanPeriod(status);
            return;
        case kScanMode:
            *static_cast<uint32_t*>(data) = controller->GetEngineState(status);
            return;
        case kForcing:
            *static_cast<uint8_t*>(data) = controller->IsForcingEnabled(status);
            return;
        case kFaults:
            return controller->GetFaultList(true, static_cast<UHandle*>(data), nullptr, status);
        case kFaultConfigurations:
            return controller->GetFaultConfigurations(static_cast<UHandle*>(data), status);
    }
    Merge(status, kErrBadArg, __LINE__);
}

void SetEngineAttribute(IEngine& engine, int32_t attribute, const void* data, Status* status) {
    IIOVariableEngine* const controller = engine.AsIOVariableEngine();
    // As above, 0 keeps other engines out. Just these three numbers can be set; the faults, 21 and
    // 22, can be read but end in kErrBadArg here.
    switch (controller ? attribute : 0) {
        case kScanPeriod:
            return controller->SetIOScanPeriod(*static_cast<const uint32_t*>(data), status);
        // Not the mirror of reading: that asks for the engine's state, so the number read back
        // needn't be the one set here.
        case kScanMode:
            return controller->SetIOScanMode(*static_cast<const uint32_t*>(data), status);
        case kForcing:
            // The Boolean is one byte, and a value other than 0 counts as true.
            return controller->EnableForcing(*static_cast<const uint8_t*>(data) != 0, status);
    }
    Merge(status, kErrBadArg, __LINE__);
}

}  // namespace zd::variable::dynamic
