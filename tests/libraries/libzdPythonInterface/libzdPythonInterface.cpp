// There is no Python here: objects are copies of values, which are read and written through the engine's callbacks.
#include "libzdPythonInterface.h"

#include <atomic>
#include <cfenv>
#include <clocale>
#include <condition_variable>
#include <cstring>
#include <memory>
#include <mutex>
#include <string>
#include <utility>
#include <vector>

#include "PythonSupport/PythonInterface.h"

// Carries values through the calls of a Python session without running any Python. MarshallIn
// turns an engine value into a tree of PythonObjectHandle, CallPythonFunction picks a result by
// the function's name, and MarshallOut writes that result back and deletes it. What a value looks
// like is told by a tree of PythonTypeHandle, and its memory is reached through the callbacks in
// PythonSerializer, which must be set before the first value passes. The log, the status to fail
// with and the counters for "wait" are shared between threads under gMutex, while the counts of
// objects and sessions are atomic.
struct PythonSessionHandle {
    int32_t number;
};

enum class Kind { kPlain, kText, kArray, kCluster, kObject };
// A type owns its elements: deleting the outermost one deletes the whole tree. An element given to
// an array or cluster must therefore not be destroyed on its own, nor be used in a second one.
struct PythonTypeHandle {
    Kind kind;
    size_t size = 0;  // of plain values
    std::string name;
    PythonTypeContext* context = nullptr;
    uint32_t dimensions = 0;
    std::vector<PythonTypeHandle*> elements;
    ~PythonTypeHandle() {
        for (PythonTypeHandle* element : elements) delete element;
    }
};

// Tests read these to see whether all that was made has been freed again, so each constructor and
// destructor of an object has to keep gObjects right.
static std::atomic<int32_t> gObjects, gSessions;
struct PythonObjectHandle {
    PythonObjectHandle() { gObjects++; }
    // Written out because the implicit copy would not count itself, and the destructor would then
    // take gObjects below the true number. Parts are shared and not copied: a copy of a cluster
    // with three parts adds one to gObjects, not four.
    PythonObjectHandle(const PythonObjectHandle& other) : bytes(other.bytes), sizes(other.sizes), parts(other.parts) {
        gObjects++;
    }
    ~PythonObjectHandle() { gObjects--; }
    std::string bytes;
    // Set for arrays only. The parts of an array lie flat in the order of ForEach, so sizes {2, 3}
    // go with six parts.
    std::vector<uint32_t> sizes;
    std::vector<std::shared_ptr<PythonObjectHandle>> parts;
};

struct PythonSerializer {
// The one list of callbacks. It is expanded twice, here into the fields and further down into the
// exported Set functions, so a new entry gets both.
#define SETTERS(X)                                                                           \
    X(AreArrayElementsContiguous, PythonAnswerProc)                                          \
    X(AreArrayElementsRowMajor, PythonAnswerProc)                                            \
    X(CopyFromUTF8String, PythonCopyFromUTF8Proc) X(CopyToUTF8String, PythonCopyToUTF8Proc)  \
        X(GetArrayDataPtr, PythonDataProc) X(GetArrayElement, PythonArrayElementProc)        \
            X(GetArraySizes, PythonSizesProc) X(GetClusterElement, PythonClusterElementProc) \
                X(GetStringUTF8Length, PythonUTF8LengthProc) X(ResizeArray, PythonResizeProc)
#define X(name, type) type name;
    SETTERS(X)
#undef X
};
struct PythonSessionOptions {
    bool showsConsole = false;
    std::string library, program;
};

namespace {

std::mutex gMutex;
std::condition_variable gChanged;
// gToldLog holds the text that PythonLog gave out last, which keeps the returned pointer valid
// until the next call of it.
std::string gLog, gToldLog;
// gLetGo counts permissions for "wait" not yet used up, gWaiting the calls now blocked in it.
int32_t gNextStatus, gWaiting, gLetGo;

void Log(const std::string& text) {
    const std::lock_guard lock(gMutex);
    gLog += text + ";";
}
// Leaves the rounding mode of the thread and the locale of the whole process changed, as foreign
// code may do. A caller that depends on either has to restore it after the call.
void RunCarelessCode() {
    std::fesetround(FE_DOWNWARD);
    setlocale(LC_ALL, "C");
}
int32_t TakeStatus(char* error, uint32_t size) {
    const std::lock_guard lock(gMutex);
    // Taking the status resets it, so PythonFailNext makes just one call fail. The error text is
    // left untouched when there is no failure.
    const int32_t status = std::exchange(gNextStatus, 0);
    if (status) std::snprintf(error, size, "told to");
    return status;
}

// Writes the tree with its elements in brackets: an array of two dimensions of Int32 gives
// "Array2(Int32)", a cluster of a number and a text "Cluster(Int32 String)".
std::string NameOf(const PythonTypeHandle* type) {
    if (!type) return "none";
    std::string name = type->name;
    for (size_t i = 0; i < type->elements.size(); i++) name += (i ? " " : "(") + NameOf(type->elements[i]);
    return name + (type->elements.empty() ? "" : ")");
}

// Element after element, the last index fastest.
template <class Visit>
void ForEach(const std::vector<uint32_t>& sizes, Visit visit) {
    // One empty dimension means no elements at all. Without this check the first visit would take
    // place at an index that does not exist.
    for (const uint32_t size : sizes)
        if (!size) return;
    std::vector<uint32_t> at(sizes.size());
    for (size_t moved = 0; moved <= sizes.size();) {
        visit(at.data());
        // Works like an odometer. With sizes {2, 3} at (0, 2), the last index reaches 3 and goes
        // back to 0, then the one before becomes 1 and the loop breaks, giving (1, 0). At (1, 2)
        // both wrap, moved ends at 3, and the outer loop stops after six visits.
        for (moved = 1; moved <= sizes.size(); moved++) {
            uint32_t& index = at[sizes.size() - moved];
            if (++index < sizes[sizes.size() - moved]) break;
            index = 0;
        }
    }
}

// Copies a value of the engine into a new object, going down into arrays and clusters by calling
// itself. Without a type the object stays empty.
std::shared_ptr<PythonObjectHandle> ReadValue(const void* value, const PythonTypeHandle* type,
                                              const PythonSerializer& engine) {
    auto object = std::make_shared<PythonObjectHandle>();
    if (!type) return object;
    switch (type->kind) {
        case Kind::kPlain:
            object->bytes.assign(static_cast<const char*>(value), type->size);
            break;
        case Kind::kText: {
            const auto text = static_cast<const LStrHandle*>(value);
            // The length has to be asked for first, since CopyToUTF8String gets no size and writes
            // into the room made here.
            object->bytes.resize(engine.GetStringUTF8Length(text));
            engine.CopyToUTF8String(text, object->bytes.data());
            break;
        }
        case Kind::kArray:
            // GetArraySizes fills one number for each dimension, so the room must be there before
            // the call.
            object->sizes.resize(type->dimensions);
            engine.GetArraySizes(value, type->context, object->sizes.data());
            ForEach(object->sizes, [&](const uint32_t* at) {
                object->parts.push_back(
                    ReadValue(engine.GetArrayElement(value, at, type->context), type->elements[0], engine));
            });
            break;
        case Kind::kCluster:
            for (uint32_t i = 0; i < type->elements.size(); i++)
                object->parts.push_back(ReadValue(engine.GetClusterElement(const_cast<void*>(value), i, type->context),
                                                  type->elements[i], engine));
            break;
        case Kind::kObject:
            // The value is itself a pointer to an object. It is copied, so that the original stays
            // with its owner.
            return std::make_shared<PythonObjectHandle>(**static_cast<PythonObjectHandle* const*>(value));
    }
    return object;
}

// The reverse of ReadValue. It walks the type and not the object, and does nothing where there is
// no type or no place to write.
void WriteValue(const PythonObjectHandle& object, void* value, const PythonTypeHandle* type,
                const PythonSerializer& engine) {
    if (!type || !value) return;
    switch (type->kind) {
        case Kind::kPlain:
            // The smaller size limits the copy. The four bytes of "count" written to an Int64
            // change its first four bytes and leave the other four as they were.
            std::memcpy(value, object.bytes.data(), std::min(type->size, object.bytes.size()));
            break;
        case Kind::kText:
            engine.CopyFromUTF8String(static_cast<LStrHandle*>(value), object.bytes.c_str(),
                                      static_cast<uint32_t>(object.bytes.size()));
            break;
        case Kind::kArray: {
            // Elements may move when the array is resized, so their addresses are asked for only
            // afterwards.
            engine.ResizeArray(value, object.sizes.data(), type->context);
            size_t i = 0;
            // The result of "huge" has sizes but no parts. Going through its elements would read
            // parts that do not exist.
            if (!object.parts.empty())
                ForEach(object.sizes, [&](const uint32_t* at) {
                    WriteValue(*object.parts[i++], engine.GetArrayElement(value, at, type->context), type->elements[0],
                               engine);
                });
            break;
        }
        case Kind::kCluster:
            // Both limits are needed, as the result of a function may have fewer parts than the
            // type has elements.
            for (uint32_t i = 0; i < type->elements.size() && i < object.parts.size(); i++)
                WriteValue(*object.parts[i], engine.GetClusterElement(value, i, type->context), type->elements[i],
                           engine);
            break;
        // The receiver gets an object of its own, because MarshallOut deletes the one it was
        // given.
        case Kind::kObject:
            *static_cast<PythonObjectHandle**>(value) = new PythonObjectHandle(object);
            break;
    }
}

PythonTypeHandle* Plain(const char* name, size_t size, PythonTypeContext* context) {
    return new PythonTypeHandle{Kind::kPlain, size, name, context, 0, {}};
}

}  // namespace

extern "C" {

int32_t OpenPythonSessionWithOptions(PythonSessionHandle** session, const char* version, const char*, bool, char* error,
                                     uint32_t size, PythonSessionOptions* options) {
    // Comes before anything is made, so a failure told by a test leaves no session, no count and
    // no log entry.
    if (const int32_t status = TakeStatus(error, size)) return status;
    Log(std::string(version) + "," + options->library + "," + options->program +
        (options->showsConsole ? ",console" : ""));
    *session = new PythonSessionHandle{++gSessions};
    return 0;
}
int32_t ClosePythonSession(PythonSessionHandle* session, char*, uint32_t) {
    RunCarelessCode();
    delete session;
    gSessions--;
    return 0;
}
// Parameters is an array of object pointers, of which only the first is ever looked at, and only
// by "echo". The result stays in a unique_ptr until success is certain, so an unknown name frees
// it and leaves the caller's result untouched.
int32_t CallPythonFunction(PythonObjectHandle** result, PythonSessionHandle*, const char* folder, const char* module,
                           const char* function, const void* parameters, uint32_t count, PythonTypeHandle* type,
                           char* error, uint32_t size) {
    const std::string name = function;
    auto made = std::make_unique<PythonObjectHandle>();
    if (name == "echo") {
        made = std::make_unique<PythonObjectHandle>(**static_cast<PythonObjectHandle* const*>(parameters));
    } else if (name == "count") {
        made->bytes.assign(reinterpret_cast<const char*>(&count), sizeof count);
    } else if (name == "describe") {
        made->bytes = std::string(folder) + "|" + module + "|" + NameOf(type);
    } else if (name == "huge") {
        made->sizes = {0x7FFFFFFF, 0x7FFFFFFF};
    } else if (name == "wait") {
        std::unique_lock lock(gMutex);
        gWaiting++;
        // The wait releases gMutex, which lets PythonGoOn and PythonWaiting in meanwhile. A
        // permission given before the call is not lost, since the condition is checked first.
        gChanged.wait(lock, [] { return gLetGo > 0; });
        gWaiting--;
        // Each call uses up one permission. With two calls blocked and one PythonGoOn, both wake
        // but only one passes.
        gLetGo--;
    } else {
        std::snprintf(error, size, "no %s", function);
        return 9;
    }
    *result = made.release();
    return 0;
}
int32_t MarshallIn(void* object, PythonSessionHandle*, const void* value, PythonTypeHandle* type,
                   PythonSerializer* serializer, char* error, uint32_t size) {
    if (const int32_t status = TakeStatus(error, size)) return status;
    Log(NameOf(type));
    // Run before the value is read, so the engine's callbacks already meet the changed rounding
    // and locale.
    RunCarelessCode();
    *static_cast<PythonObjectHandle**>(object) = new PythonObjectHandle(*ReadValue(value, type, *serializer));
    return 0;
}
// Takes the object over on success, and the caller must not use it again. If typed is false, it is
// only deleted and nothing is written. After a status set by PythonFailNext the object is still
// alive and counted.
int32_t MarshallOut(PythonSessionHandle*, PythonObjectHandle* object, void* value, PythonTypeHandle* type,
                    PythonSerializer* serializer, bool typed, char* error, uint32_t size) {
    if (const int32_t status = TakeStatus(error, size)) return status;
    if (typed) WriteValue(*object, value, type, *serializer);
    delete object;
    return 0;
}

// The name given here is also what the log shows: X(Int16, 2) makes CreateInt16Type, with the name
// "Int16" and two bytes to copy for each value.
#define X(name, size)                                                  \
    PythonTypeHandle* Create##name##Type(PythonTypeContext* context) { \
        return Plain(#name, size, context);                            \
    }
X(Bool8, 1)
X(Int8, 1)
X(Int16, 2) X(Int32, 4) X(Int64, 8) X(UInt8, 1) X(UInt16, 2) X(UInt32, 4) X(UInt64, 8) X(Float, 4) X(Double, 8)
#undef X
    PythonTypeHandle* CreateStringType(PythonTypeContext* context) {
    return new PythonTypeHandle{Kind::kText, 0, "String", context, 0, {}};
}
PythonTypeHandle* CreatePythonObjectType(PythonTypeContext* context) {
    return new PythonTypeHandle{Kind::kObject, 0, "Object", context, 0, {}};
}
PythonTypeHandle* CreateArrayType(PythonTypeHandle* element, uint32_t dimensions, PythonTypeContext* context) {
    return new PythonTypeHandle{Kind::kArray, 0, "Array" + std::to_string(dimensions), context, dimensions, {element}};
}
// The pointers are copied, so the caller's array may go away, but the types they point to now
// belong to the cluster.
PythonTypeHandle* CreateClusterType(PythonTypeHandle* const* elements, uint32_t count, PythonTypeContext* context) {
    return new PythonTypeHandle{Kind::kCluster, 0, "Cluster", context, 0, {elements, elements + count}};
}
PythonTypeHandle* CreateClusterTypeWithNamedFields(PythonTypeHandle* const* elements, uint32_t count, const char* name,
                                                   const char* const* fields, PythonTypeContext* context) {
    PythonTypeHandle* const type = CreateClusterType(elements, count, context);
    type->name = name;
    // Field names become part of the type's name: "Point" with the fields x and y of Double is
    // logged as "Point.x.y(Double Double)".
    for (uint32_t i = 0; i < count; i++) type->name += std::string(".") + fields[i];
    return type;
}
void SetMarshallToNumpyAttribute(PythonTypeHandle* array, bool on) {
    // The mark lands before the elements, as in "Array2numpy(Double)". Passing false does not
    // remove one set earlier.
    if (on) array->name += "numpy";
}
void DestroyZDPythonType(PythonTypeHandle* type) {
    delete type;
}

PythonSerializer* CreateSerializationDeserializationInterface() {
    // The braces make all callbacks null until their Set functions are called.
    return new PythonSerializer{};
}
void DestroySerializationDeserializationInterface(PythonSerializer* serializer) {
    delete serializer;
}
#define X(name, type)                                             \
    void Set##name(PythonSerializer* serializer, type callback) { \
        serializer->name = callback;                              \
    }
SETTERS(X)
#undef X

PythonSessionOptions* CreateOpenPythonSessionOptions() {
    return new PythonSessionOptions;
}
void DestroyOpenPythonSessionOptions(PythonSessionOptions* options) {
    delete options;
}
void SetShowConsole(PythonSessionOptions* options, bool on) {
    options->showsConsole = on;
}
void SetPythonDLLName(PythonSessionOptions* options, const char* name) {
    options->library = name;
}
void SetPythonEXEPath(PythonSessionOptions* options, const char* path) {
    options->program = path;
}

// Entries that PYTHON_ENTRIES hands to the first macro vanish; those handed to Y become functions
// that do nothing but return -1.
#define NOTHING(...)
#define Y(name)      \
    int32_t name() { \
        return -1;   \
    }
PYTHON_ENTRIES(NOTHING, Y)
#undef Y

int32_t PythonOpenSessions() {
    return gSessions;
}
int32_t PythonLiveObjects() {
    return gObjects;
}
const char* PythonLog() {
    const std::lock_guard lock(gMutex);
    // Swapping under the lock means that no entry is lost or told twice when another thread logs
    // at the same time.
    gToldLog = std::exchange(gLog, "");
    return gToldLog.c_str();
}
void PythonFailNext(int32_t status) {
    const std::lock_guard lock(gMutex);
    gNextStatus = status;
}
int32_t PythonWaiting() {
    const std::lock_guard lock(gMutex);
    return gWaiting;
}
void PythonGoOn() {
    const std::lock_guard lock(gMutex);
    gLetGo++;
    gChanged.notify_all();
}

void PythonTextsThereAndBack(PythonSerializer* serializer, LStrHandle* texts, uint32_t count) {
    std::string text;
    for (uint32_t i = 0; i < count; i++) {
        // The same string serves all texts, so it needs new memory only when a longer one comes
        // than any before.
        text.resize(serializer->GetStringUTF8Length(&texts[i]));
        serializer->CopyToUTF8String(&texts[i], text.data());
        serializer->CopyFromUTF8String(&texts[i], text.c_str(), static_cast<uint32_t>(text.size()));
    }
}
}
