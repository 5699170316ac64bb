// Takes the place of the library for measurement files in tests. It keeps objects, properties and values in memory and
// writes them to one file of a form of its own, which nobody else can read.
//
// A file has what is in it, and a buffer with what was read, created or written since the last flush. Values and
// properties are added to objects of the buffer and go into the file with a flush. Ids of open files are used again;
// those of objects in files and in buffers are places in lists, behind a number that no 32 bits hold.
#include "libkvrf.h"

#include <algorithm>
#include <atomic>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <map>
#include <memory>
#include <mutex>
#include <string>
#include <utility>
#include <vector>

#include "kvrf/KvsEntryPoints.h"

#define X(name, ...) KVRF_EXPORT int32_t name##_NT(__VA_ARGS__);
KVS_CALLED(X)
#undef X
#define Y(name)                       \
    KVRF_EXPORT int32_t name##_NT() { \
        return 53;                    \
    }
KVS_PRESENT(Y)
#undef Y

namespace {

// ---- What tests see and change

struct Watched {
    int32_t calls = 0, status = 0, times = 0, first = 0;
};
std::atomic<bool> gWatching;
std::mutex gWatchMutex;
std::map<std::string, Watched> gWatched;
std::string gWorkFile;
void (*gWhenClosed)();
int32_t Enter(const char* function) {
    if (!gWatching) return 0;
    const std::lock_guard hold(gWatchMutex);
    Watched& watched = gWatched[std::string(function, std::strlen(function) - 3)];
    watched.calls++;
    if (watched.first > 0) return watched.first--, 0;
    return watched.times > 0 ? watched.times--, watched.status : 0;
}
#define ENTER \
    if (const int32_t refused = Enter(__func__)) return refused

// ---- Files

constexpr uint64_t kNone = ~uint64_t{0}, kFileBase = 0x500000000, kObjectBase = 0x300000000;
constexpr int32_t kBadId = -6201, kNoFile = -6205, kExists = -6206, kReadOnly = -6207, kBadArgument = -6208,
                  kNoDisk = -6209;

struct Property {
    std::string name;
    uint32_t type;
    std::string value;
};
struct Object {
    std::string path;
    uint32_t level = 0;
    std::vector<Property> properties;
    uint32_t type = 0;
    std::string values;
    std::vector<std::string> texts;
    uint64_t indices = 0;  // of advanced files

    // In buffers only.
    uint64_t inFile = kNone;  // where it was read from
    bool isLoaded = false;
    struct {
        uint32_t type;
        uint64_t values, rowBytes;
        bool isSet = false;
    } layout;

    const Property* Find(const char* name) const {
        for (const Property& property : properties)
            if (property.name == name) return &property;
        return nullptr;
    }
    void Set(const std::string& name, uint32_t code, const std::string& value) {
        for (Property& property : properties)
            if (property.name == name) return void(property = {name, code, value});
        properties.push_back({name, code, value});
    }
};
using Objects = std::vector<Object>;

struct Filter {
    std::string path;
    uint32_t mode;
};
struct File {
    std::string path;
    bool inMemory = false, isAdvanced = false, readOnly = false;
    uint32_t version = 4712;
    Objects objects, buffer;
    std::string stream;  // of advanced files
    uint64_t position = 0;
    std::vector<Filter> filters;
    std::string group;  // where the iterator stands
    int32_t error = 0;
    uint32_t settings[2] = {};
    uint64_t blockSize = 0, minimumBuffer = 0;
};
std::mutex gFilesMutex;
std::vector<std::unique_ptr<File>> gFiles;

File* FileOf(uint64_t id) {
    const std::lock_guard hold(gFilesMutex);
    return id >= kFileBase && id - kFileBase < gFiles.size() ? gFiles[id - kFileBase].get() : nullptr;
}
Object* ObjectOf(File* file, uint64_t id) {
    return file && id >= kObjectBase && id - kObjectBase < file->buffer.size() ? &file->buffer[id - kObjectBase]
                                                                               : nullptr;
}
#define FILE_OF(id)             \
    ENTER;                      \
    File* const f = FileOf(id); \
    if (!f) return kBadId
#define OBJECT_OF(file, id)            \
    ENTER;                             \
    File* const f = FileOf(file);      \
    Object* const o = ObjectOf(f, id); \
    if (!o) return kBadId

uint32_t SizeOf(uint32_t type) {
    static constexpr uint32_t kSizes[] = {0, 1, 2, 4, 8, 1, 2, 4, 8, 4, 8, 10};
    if (type >= 0x10000) return type >> 16;
    if (type < std::size(kSizes)) return kSizes[type];
    return type == 25 ? 4 : type == 26 || type == 79 ? 8 : type == 33 ? 1 : type == 68 ? 16 : 0;
}

uint64_t Find(const Objects& objects, const std::string& path) {
    for (size_t i = 0; i < objects.size(); i++)
        if (objects[i].path == path) return kObjectBase + i;
    return kNone;
}

// ---- Paths of objects: / or /'group' or /'group'/'channel', quotes doubled

std::string Quote(const char* name, int64_t length) {
    std::string text = "/'";
    for (int64_t i = 0; i < length; i++) text.append(name[i] == '\'' ? 2 : 1, name[i]);
    return text + '\'';
}
std::string Part(const std::string& path, int which) {
    std::string part;
    size_t i = 0;
    for (; which >= 0 && i + 1 < path.size(); which--) {
        part.clear();
        for (i += 2; i < path.size(); i++) {
            if (path[i] == '\'' && path[++i] != '\'') break;
            part += path[i];
        }
    }
    return which < 0 ? part : "";
}
uint32_t LevelOf(const std::string& path) {
    return Part(path, 0).empty() ? 0 : Part(path, 1).empty() ? 1 : 2;
}
int32_t Give(char** out, const std::string& text) {
    *out = static_cast<char*>(std::malloc(text.size() + 1));
    std::memcpy(*out, text.c_str(), text.size() + 1);
    return 0;
}

// ---- The form on disk: numbers as they lie in memory, texts with their length in front

void Put(std::string* out, uint64_t number) {
    out->append(reinterpret_cast<const char*>(&number), sizeof number);
}
void Put(std::string* out, const std::string& text) {
    Put(out, text.size());
    *out += text;
}
struct Reader {
    const char* at;
    size_t left;
    bool failed = false;
    uint64_t Number() {
        uint64_t number = 0;
        if (left < sizeof number) return failed = true, 0;
        std::memcpy(&number, at, sizeof number);
        at += sizeof number;
        left -= sizeof number;
        return number;
    }
    std::string Text() {
        const uint64_t size = Number();
        if (size > left) return failed = true, "";
        at += size;
        left -= size;
        return {at - size, size};
    }
};
constexpr uint64_t kMagic = 0x313146565254534B;

std::string Save(const File& file) {
    std::string out;
    Put(&out, kMagic);
    Put(&out, file.version);
    Put(&out, file.stream);
    Put(&out, file.objects.size());
    for (const Object& object : file.objects) {
        Put(&out, object.path);
        Put(&out, object.type);
        Put(&out, object.values);
        Put(&out, object.indices);
        Put(&out, object.texts.size());
        for (const std::string& text : object.texts) Put(&out, text);
        Put(&out, object.properties.size());
        for (const Property& property : object.properties) {
            Put(&out, property.name);
            Put(&out, property.type);
            Put(&out, property.value);
        }
    }
    return out;
}
bool Load(const std::string& bytes, File* file) {
    Reader in{bytes.data(), bytes.size()};
    if (in.Number() != kMagic) return false;
    file->version = static_cast<uint32_t>(in.Number());
    file->stream = in.Text();
    for (uint64_t count = in.Number(); count && !in.failed; count--) {
        Object& object = file->objects.emplace_back();
        object.path = in.Text();
        object.level = LevelOf(object.path);
        object.type = static_cast<uint32_t>(in.Number());
        object.values = in.Text();
        object.indices = in.Number();
        for (uint64_t texts = in.Number(); texts && !in.failed; texts--) object.texts.push_back(in.Text());
        for (uint64_t properties = in.Number(); properties && !in.failed; properties--) {
            std::string name = in.Text();
            const auto type = static_cast<uint32_t>(in.Number());
            object.properties.push_back({std::move(name), type, in.Text()});
        }
    }
    return !in.failed;
}
bool ReadAll(const std::string& path, std::string* bytes) {
    std::FILE* const stream = std::fopen(path.c_str(), "rb");
    if (!stream) return false;
    char part[65536];
    for (size_t got; (got = std::fread(part, 1, sizeof part, stream)) > 0;) bytes->append(part, got);
    std::fclose(stream);
    return true;
}
int32_t WriteAll(const std::string& path, const std::string& bytes) {
    std::FILE* const stream = std::fopen(path.c_str(), "wb");
    if (!stream) return kNoDisk;
    const bool done = std::fwrite(bytes.data(), 1, bytes.size(), stream) == bytes.size();
    return std::fclose(stream) || !done ? kNoDisk : 0;
}
int32_t WriteToDisk(const File& file) {
    return file.inMemory || file.readOnly ? 0 : WriteAll(file.path, Save(file));
}

uint64_t Enter(std::unique_ptr<File> file) {
    const std::lock_guard hold(gFilesMutex);
    const auto free = std::find(gFiles.begin(), gFiles.end(), nullptr);
    const auto place = static_cast<uint64_t>(free - gFiles.begin());
    if (free == gFiles.end())
        gFiles.push_back(std::move(file));
    else
        *free = std::move(file);
    return kFileBase + place;
}
int32_t Leave(uint64_t id) {
    const std::lock_guard hold(gFilesMutex);
    gFiles[id - kFileBase].reset();
    return 0;
}

// ---- Between buffer and file

// What was added in the buffer goes into the file's object. Loaded values are those of the file already.
void Commit(File* file) {
    for (Object& from : file->buffer) {
        uint64_t id = Find(file->objects, from.path);
        if (id == kNone) {
            id = kObjectBase + file->objects.size();
            Object& made = file->objects.emplace_back();
            made.path = from.path;
            made.level = from.level;
            const std::string own = Part(from.path, from.level == 2 ? 1 : 0);
            if (file->version == 4713) made.properties.push_back({"name", 32, own});
        }
        Object& to = file->objects[id - kObjectBase];
        for (const Property& property : from.properties) to.Set(property.name, property.type, property.value);
        to.indices += from.indices;
        if (from.isLoaded) continue;
        if (from.type) to.type = from.type;
        if (to.values.empty())
            to.values.swap(from.values);
        else
            to.values += from.values;
        to.texts.insert(to.texts.end(), from.texts.begin(), from.texts.end());
        from.values.clear();
        from.texts.clear();
        from.indices = 0;
    }
}

uint64_t Create(File* file, const std::string& path, uint32_t level) {
    uint64_t id = Find(file->buffer, path);
    if (id != kNone) return id;
    Object& object = file->buffer.emplace_back();
    object.path = path;
    object.level = level;
    return kObjectBase + file->buffer.size() - 1;
}

uint64_t CountOf(const Object& object) {
    return object.type == 32     ? object.texts.size()
           : SizeOf(object.type) ? object.values.size() / SizeOf(object.type)
                                 : 0;
}
uint64_t Available(const Object& object, uint64_t offset, uint64_t wanted) {
    const uint64_t all = CountOf(object);
    return offset >= all ? 0 : std::min(all - offset, wanted);
}

}  // namespace

// ---- For tests

void KvrfReset() {
    const std::lock_guard hold(gWatchMutex);
    gWatched.clear();
    gWatching = true;
}
int32_t KvrfCalls(const char* function) {
    const std::lock_guard hold(gWatchMutex);
    return gWatched[function].calls;
}
void KvrfFail(const char* function, int32_t status, int32_t times, int32_t first) {
    const std::lock_guard hold(gWatchMutex);
    gWatching = true;
    Watched& watched = gWatched[function];
    watched.status = status;
    watched.times = times;
    watched.first = first;
}
void KvrfWhenClosed(void (*call)()) {
    gWhenClosed = call;
}
const char* KvrfWorkFile() {
    return gWorkFile.c_str();
}
uint64_t KvrfOpenFiles() {
    const std::lock_guard hold(gFilesMutex);
    return static_cast<uint64_t>(
        std::count_if(gFiles.begin(), gFiles.end(), [](const auto& file) { return file != nullptr; }));
}

// ---- Files. Operations: 0 opens, 1 opens or makes, 2 replaces or makes, 3 makes, 4 opens for reading.

int32_t KvsSetAPIFlags_NT(uint32_t) {
    ENTER;
    return 0;
}
int32_t KvsOpenFilesGetCnt_NT(uint64_t* count) {
    ENTER;
    *count = KvrfOpenFiles();
    return 0;
}
int32_t KvsFileVersionGetById_NT(uint32_t* version, uint64_t file) {
    FILE_OF(file);
    *version = f->version;
    return 0;
}
int32_t KvsFileOpenExA_NT(const char* path, int32_t operation, uint32_t flags, uint32_t version, uint64_t* file) {
    ENTER;
    if (!*path || operation < 0 || operation > 4) return kBadArgument;
    auto made = std::make_unique<File>();
    made->path = path;
    made->version = version;
    made->isAdvanced = flags & 0x400;
    made->readOnly = operation == 4;
    std::string bytes;
    const bool exists = ReadAll(path, &bytes);
    if (!exists && (operation == 0 || operation == 4)) return kNoFile;
    if (exists && operation == 3) return kExists;
    if (exists && operation != 2 && !bytes.empty() && !Load(bytes, made.get())) return kNoFile;
    *file = Enter(std::move(made));
    return 0;
}
int32_t KvsFileOpenInMemA_NT(const char* name, uint8_t fromPath, const void* source, uint64_t size, uint64_t* file) {
    ENTER;
    auto made = std::make_unique<File>();
    made->path = name;
    made->inMemory = true;
    std::string bytes;
    if (fromPath && !ReadAll(std::string(static_cast<const char*>(source), size), &bytes)) return kNoFile;
    if (!fromPath && size) bytes.assign(static_cast<const char*>(source), size);
    if (!bytes.empty() && !Load(bytes, made.get())) return kNoFile;
    *file = Enter(std::move(made));
    return 0;
}
int32_t KvsFileInMemDumpToDiskA_NT(uint64_t file, const char* path, uint8_t) {
    FILE_OF(file);
    return f->inMemory ? WriteAll(path, Save(*f)) : kBadArgument;
}
int32_t KvsFileInMemReadBytes_NT(uint64_t file, void* buffer, uint64_t offset, int64_t count, uint64_t* size) {
    FILE_OF(file);
    if (!f->inMemory) return kBadArgument;
    const std::string bytes = Save(*f);
    if (size) *size = bytes.size();
    if (!buffer) return 0;
    if (offset > bytes.size() || static_cast<uint64_t>(count) > bytes.size() - offset) return kBadArgument;
    std::memcpy(buffer, bytes.data() + offset, static_cast<size_t>(count));
    return 0;
}
int32_t KvsIsFileInMem_NT(uint64_t file, uint8_t* inMemory) {
    FILE_OF(file);
    *inMemory = f->inMemory;
    return 0;
}
int32_t KvsFileInMemBlockSizeSet_NT(uint64_t file, uint64_t size) {
    FILE_OF(file);
    f->blockSize = size;
    return 0;
}
int32_t KvsFileInMemBlockSizeGet_NT(uint64_t file, uint64_t* size) {
    FILE_OF(file);
    *size = f->blockSize;
    return 0;
}
int32_t KvsGetFilePathA_NT(char** path, uint64_t file) {
    FILE_OF(file);
    return Give(path, f->path);
}
int32_t KvsFileClose_NT(uint64_t file) {
    FILE_OF(file);
    if (const int32_t status = WriteToDisk(*f)) return status;
    const int32_t status = Leave(file);
    if (const auto call = std::exchange(gWhenClosed, nullptr)) call();
    return status;
}

static int32_t Rewrite(const char* path, const char* work, const File& file) {
    if (const int32_t status = WriteAll(work, Save(file))) return status;
    return WriteAll(path, Save(file));
}
int32_t KvsFileDefragmentA_NT(const char* path, const char* workFile) {
    gWorkFile = workFile;
    ENTER;
    std::string bytes;
    File file;
    if (!ReadAll(path, &bytes) || !Load(bytes, &file)) return kNoFile;
    return Rewrite(path, workFile, file);
}
int32_t KvsFileDataDeleteA_NT(const char* path, const char* workFile, const char* group, const char* const* channels,
                              uint32_t channelCount, uint8_t, int64_t, uint8_t, uint64_t, uint64_t, uint64_t,
                              uint64_t) {
    gWorkFile = workFile;
    ENTER;
    std::string bytes;
    File file;
    if (!ReadAll(path, &bytes) || !Load(bytes, &file)) return kNoFile;
    for (uint32_t i = 0; i < channelCount; i++)
        std::erase_if(file.objects, [&](const Object& object) {
            return object.level == 2 && Part(object.path, 0) == group && Part(object.path, 1) == channels[i];
        });
    return Rewrite(path, workFile, file);
}

// ---- What is in a file

int32_t KvsFileGetObjCnt_NT(uint64_t* count, uint64_t file) {
    FILE_OF(file);
    *count = f->objects.size();
    return 0;
}
int32_t KvsFileGetObjPathA_NT(char** path, uint64_t file, uint64_t index) {
    FILE_OF(file);
    return index < f->objects.size() ? Give(path, f->objects[index].path) : kBadId;
}
int32_t KvsFileGetObjIdFromPathA_NT(const char* path, uint64_t file, uint64_t* object) {
    FILE_OF(file);
    *object = Find(f->objects, path);
    return 0;
}
int32_t KvsFilePropGetIdByNameA_NT(const char* name, uint64_t* index, uint64_t file, uint64_t object) {
    FILE_OF(file);
    if (object < kObjectBase || object - kObjectBase >= f->objects.size()) return kBadId;
    const Object& found = f->objects[object - kObjectBase];
    const Property* const property = found.Find(name);
    *index = property ? static_cast<uint64_t>(property - found.properties.data()) : kNone;
    return 0;
}
int32_t KvsFileDiskPropSet_NT(uint32_t property, uint32_t value, uint64_t file) {
    FILE_OF(file);
    return property < 2 ? f->settings[property] = value, 0 : kBadArgument;
}
int32_t KvsFileDiskPropGet_NT(uint32_t property, void* value, uint64_t file) {
    FILE_OF(file);
    return property < 2 ? std::memcpy(value, &f->settings[property], 4), 0 : kBadArgument;
}
int32_t KvsFileIsSubObjSkippedA_NT(const char*, uint8_t* skipped, uint64_t file) {
    FILE_OF(file);
    *skipped = false;
    return 0;
}

// ---- Names

int32_t KvsCreateObjPathEx_NT(char* path, const char* group, int64_t groupLength, const char* channel,
                              int64_t channelLength) {
    ENTER;
    std::string text = groupLength ? Quote(group, groupLength) : "/";
    if (channelLength) text += Quote(channel, channelLength);
    std::memcpy(path, text.c_str(), text.size() + 1);
    return 0;
}
int32_t KvsGroupNameFromObjPathA_NT(char** name, const char* path) {
    ENTER;
    return Give(name, Part(path, 0));
}
int32_t KvsChannelNameFromObjPathA_NT(char** name, const char* path) {
    ENTER;
    return Give(name, Part(path, 1));
}
int32_t KvsMemFree_NT(void** block) {
    std::free(*block);
    *block = nullptr;
    return 0;
}
int32_t KvsConvertToFullType_NT(uint32_t type, uint32_t* fullType, uint8_t* known) {
    ENTER;
    *fullType = type == 12 ? 0x8000C : type == 13 ? 0x10000D : type;
    *known = type <= 13 || (type >= 25 && type <= 27) || type == 32 || type == 33 || type == 68 || type == 79 ||
             type == 0x8000C || type == 0x10000D;
    return 0;
}

// ---- The buffer

int32_t KvsFileBufGetObjIdFromPathA_NT(const char* path, uint64_t file, uint64_t* object) {
    FILE_OF(file);
    *object = Find(f->buffer, path);
    return 0;
}
int32_t KvsFileBufIsTransactionPending_NT(uint64_t file) {
    FILE_OF(file);
    return std::any_of(f->buffer.begin(), f->buffer.end(), [](const Object& object) { return !object.isLoaded; }) ? 0
                                                                                                                  : -1;
}
// Modes: 0 an object, 1 one of its properties, 2 a group and its channels, 4 the channels alone.
int32_t KvsFileBufFilterAddA_NT(const char* path, uint32_t mode, uint64_t file) {
    FILE_OF(file);
    f->filters.push_back({path, mode});
    return 0;
}
int32_t KvsFileBufPropFilterAddA_NT(const char* path, const char*, uint32_t, uint64_t file) {
    FILE_OF(file);
    f->filters.push_back({path, 0});
    return 0;
}
int32_t KvsFileBufFilterClear_NT(uint64_t file) {
    FILE_OF(file);
    f->filters.clear();
    return 0;
}
int32_t KvsFileBufIteratorSetA_NT(uint32_t, const char* group, uint64_t file) {
    FILE_OF(file);
    f->group = group ? group : "/";
    for (size_t i = 0; !group && i < f->objects.size() && f->group == "/"; i++)
        if (f->objects[i].level == 1) f->group = f->objects[i].path;
    return 0;
}
int32_t KvsFileBufIteratorGroupPathGetA_NT(char** path, uint64_t file) {
    FILE_OF(file);
    return Give(path, f->group);
}
int32_t KvsFileBufIteratorGroupSetActiveStatus_NT(uint8_t, uint64_t file) {
    FILE_OF(file);
    return 0;
}
int32_t KvsFileBufReadEx_NT(uint32_t selector, uint32_t* status, uint64_t file) {
    FILE_OF(file);
    bool hasChannel = false;
    for (const Filter& filter : f->filters) {
        for (const Object& object : f->objects) {
            const bool inGroup = filter.mode && Part(object.path, 0) == filter.path &&
                                 (object.level == 2 || (filter.mode == 2 && object.level == 1));
            if (filter.mode ? !inGroup : object.path != filter.path) continue;
            if (object.level == 2 && hasChannel && (selector & 0x10)) continue;
            hasChannel |= object.level == 2;
            if (const uint64_t id = Find(f->buffer, object.path); id != kNone) {  // gets the properties that it lacks
                for (const Property& property : object.properties)
                    if (!f->buffer[id - kObjectBase].Find(property.name.c_str()))
                        f->buffer[id - kObjectBase].properties.push_back(property);
                continue;
            }
            Object& loaded = f->buffer.emplace_back(object);
            loaded.isLoaded = true;
            loaded.indices = 0;
        }
    }
    *status = 1;
    return 0;
}
int32_t KvsFileBufReadMulti_NT(void** buffers, uint64_t, uint64_t offset, int64_t count, uint64_t file) {
    FILE_OF(file);
    for (const Object& object : f->buffer) {
        const uint64_t values = Available(object, offset, static_cast<uint64_t>(count));
        if (object.level != 2 || object.type == 32 || !values) continue;
        if (!*buffers) return 0;
        std::memcpy(*buffers++, object.values.data() + offset * SizeOf(object.type), values * SizeOf(object.type));
    }
    return 0;
}
int32_t KvsFileBufClear_NT(uint64_t file) {
    FILE_OF(file);
    f->buffer.clear();
    return 0;
}
// Modes: 0 into the file as it lies in memory, others to the disk as well.
int32_t KvsFileBufFlush_NT(uint32_t mode, uint64_t file) {
    FILE_OF(file);
    Commit(f);
    return mode ? WriteToDisk(*f) : 0;
}
int32_t KvsFileBufGetObjCnt_NT(uint64_t* count, uint64_t file) {
    FILE_OF(file);
    *count = f->buffer.size();
    return 0;
}
int32_t KvsFileBufGetFirstObjId_NT(uint64_t* object, uint64_t file) {
    FILE_OF(file);
    *object = f->buffer.empty() ? kNone : kObjectBase;
    return 0;
}
int32_t KvsFileBufGetNextObjId_NT(uint64_t* next, uint64_t file, uint64_t object) {
    FILE_OF(file);
    *next = object + 1 - kObjectBase < f->buffer.size() ? object + 1 : kNone;
    return 0;
}
int32_t KvsFileBufGetObjPathA_NT(char** path, uint64_t file, uint64_t object) {
    OBJECT_OF(file, object);
    return Give(path, o->path);
}
int32_t KvsFileBufHasPathUpdate_NT(uint64_t file) {
    FILE_OF(file);
    return -1;
}
int32_t KvsFileBufErrorSet_NT(int32_t code, uint64_t file) {
    FILE_OF(file);
    f->error = code;
    return 0;
}
int32_t KvsFileBufErrorGet_NT(int32_t* code, uint64_t file) {
    FILE_OF(file);
    *code = f->error;
    return 0;
}

// ---- Objects of the buffer

int32_t KvsObjCreateExA_NT(const char* path, uint32_t level, uint64_t file, uint64_t* object) {
    FILE_OF(file);
    if (f->readOnly) return kReadOnly;
    *object = Create(f, path, level);
    return 0;
}
int32_t KvsObjCreateOrGetA_NT(const char* path, uint64_t file, uint64_t* object) {
    return KvsObjCreateExA_NT(path, LevelOf(path), file, object);
}
int32_t KvsObjCreateOrGetExA_NT(const char* path, uint32_t level, uint64_t file, uint64_t* object) {
    ENTER;
    return KvsObjCreateExA_NT(path, level, file, object);
}
int32_t KvsObjGetType_NT(uint32_t* level, uint64_t file, uint64_t object) {
    OBJECT_OF(file, object);
    *level = o->level;
    return 0;
}
int32_t KvsObjGetPropCnt_NT(uint64_t* count, uint64_t file, uint64_t object) {
    OBJECT_OF(file, object);
    *count = o->properties.size();
    return 0;
}
int32_t KvsObjGetIdxCntIM_NT(uint64_t* count, uint64_t file, uint64_t object) {
    OBJECT_OF(file, object);
    const uint64_t id = Find(f->objects, o->path);
    *count = id == kNone ? 0 : f->objects[id - kObjectBase].indices;
    return 0;
}
int32_t KvsObjSetIdx_NT(uint32_t type, int64_t, uint64_t, uint64_t values, uint64_t rowBytes, uint64_t file,
                        uint64_t object) {
    OBJECT_OF(file, object);
    o->type = type;
    o->layout = {type, values, rowBytes, true};
    if (f->isAdvanced) {
        o->indices = 1;
        Commit(f);
    }
    return 0;
}
int32_t KvsObjRawSet_NT(uint32_t type, int64_t count, const void* values, uint64_t file, uint64_t object) {
    OBJECT_OF(file, object);
    o->type = type;
    o->values.append(static_cast<const char*>(values), static_cast<size_t>(count) * SizeOf(type));
    return 0;
}
int32_t KvsSgmtRawSet_NT(uint32_t type, int64_t bytes, const void* data, uint64_t file, uint8_t) {
    FILE_OF(file);
    uint64_t place = 0;
    for (Object& object : f->buffer) {
        if (!object.layout.isSet) continue;
        object.layout.isSet = false;
        for (uint64_t i = 0; i < object.layout.values; i++) {
            const uint64_t at = place + i * object.layout.rowBytes;
            if (at + SizeOf(type) > static_cast<uint64_t>(bytes)) return kBadArgument;
            object.values.append(static_cast<const char*>(data) + at, SizeOf(type));
        }
        place += SizeOf(type);
    }
    return 0;
}
int32_t KvsObjRawSetStringA_NT(uint32_t type, int64_t count, const char* const* texts, const uint32_t* lengths,
                               uint64_t file, uint64_t object) {
    OBJECT_OF(file, object);
    o->type = type;
    for (int64_t i = 0; i < count; i++) o->texts.emplace_back(texts[i] ? texts[i] : "", lengths[i]);
    return 0;
}
int32_t KvsObjRawGetCntIM_NT(uint64_t* count, uint64_t offset, uint32_t, uint64_t file, uint64_t object, uint8_t) {
    OBJECT_OF(file, object);
    *count = Available(*o, offset, *count);
    return 0;
}
int32_t KvsObjRawGetCntAll_NT(uint64_t* count, uint64_t file, uint64_t object) {
    OBJECT_OF(file, object);
    *count = CountOf(*o);
    return 0;
}
int32_t KvsObjRawGetType_NT(uint32_t* type, uint64_t file, uint64_t object) {
    OBJECT_OF(file, object);
    *type = o->type;
    return 0;
}
int32_t KvsObjRawGetString64A_NT(char*** texts, uint32_t** lengths, uint64_t offset, uint64_t* count, uint64_t file,
                                 uint64_t object, uint32_t) {
    OBJECT_OF(file, object);
    *count = Available(*o, offset, *count);
    *texts = static_cast<char**>(std::malloc(*count * sizeof(char*) + 1));
    *lengths = static_cast<uint32_t*>(std::malloc(*count * sizeof(uint32_t) + 1));
    for (uint64_t i = 0; i < *count; i++) {
        const std::string& text = o->texts[offset + i];
        Give(*texts + i, text);
        (*lengths)[i] = static_cast<uint32_t>(text.size());
    }
    return 0;
}
int32_t KvsObjRawMinBufSizeSet_NT(uint64_t size, uint64_t file, uint64_t object) {
    OBJECT_OF(file, object);
    f->minimumBuffer = size;
    return 0;
}
int32_t KvsObjRawMinBufSizeGet_NT(uint64_t* size, uint64_t file, uint64_t object) {
    OBJECT_OF(file, object);
    *size = f->minimumBuffer;
    return 0;
}

// ---- Properties

int32_t KvsPropGetIdByNameA_NT(const char* name, uint64_t* index, uint64_t file, uint64_t object) {
    OBJECT_OF(file, object);
    const Property* const property = o->Find(name);
    *index = property ? static_cast<uint64_t>(property - o->properties.data()) : kNone;
    return 0;
}
int32_t KvsPropGetInfoA_NT(char** name, uint32_t* type, uint64_t file, uint64_t object, uint64_t index) {
    OBJECT_OF(file, object);
    if (index >= o->properties.size()) return kBadId;
    *type = o->properties[index].type;
    return Give(name, o->properties[index].name);
}
int32_t KvsPropGetA_NT(void* value, uint64_t file, uint64_t object, uint64_t index) {
    OBJECT_OF(file, object);
    if (index >= o->properties.size()) return kBadId;
    const Property& property = o->properties[index];
    if (property.type == 32) return Give(static_cast<char**>(value), property.value);
    std::memcpy(value, property.value.data(), property.value.size());
    return 0;
}
int32_t KvsPropSetA_NT(const char* name, uint32_t type, const void* value, uint64_t file, uint64_t object) {
    OBJECT_OF(file, object);
    const auto* const bytes = static_cast<const char*>(value);
    o->Set(name, type, type == 32 ? std::string(bytes) : std::string(bytes, SizeOf(type)));
    return 0;
}

// ---- Scales become properties that tell what came

static int32_t Scale(const char* kind, uint64_t file, uint64_t object, std::initializer_list<double> numbers) {
    Object* const o = ObjectOf(FileOf(file), object);
    if (!o) return kBadId;
    std::string text = kind;
    for (const double number : numbers) {
        char digits[32];
        std::snprintf(digits, sizeof digits, " %g", number);
        text += digits;
    }
    o->Set("ZD_Scale[0]", 32, text);
    return 0;
}
int32_t KvsScaleCreateLinear_NT(uint64_t a, uint64_t file, uint64_t object, uint64_t b, double c, double d) {
    return Scale("linear", file, object, {double(a), double(b), c, d});
}
int32_t KvsScaleCreatePolynomial_NT(uint64_t a, uint32_t b, uint64_t c, uint64_t file, uint64_t object, uint64_t d) {
    return Scale("polynomial", file, object, {double(a), double(b), double(c), double(d)});
}
int32_t KvsScaleCreateThermocouple_NT(uint32_t a, uint32_t b, uint64_t c, uint64_t file, uint64_t object, uint64_t d) {
    return Scale("thermocouple", file, object, {double(a), double(b), double(c), double(d)});
}
int32_t KvsScaleCreateRTD_NT(uint32_t a, uint64_t b, uint64_t file, uint64_t object, uint64_t c, double d, double e,
                             double f, double g, double h, double i) {
    return Scale("rtd", file, object, {double(a), double(b), double(c), d, e, f, g, h, i});
}
int32_t KvsScaleCreateTable_NT(uint64_t a, uint32_t b, uint64_t c, uint32_t d, uint64_t e, uint64_t file,
                               uint64_t object, uint64_t f) {
    return Scale("table", file, object, {double(a), double(b), double(c), double(d), double(e), double(f)});
}
int32_t KvsScaleCreateStrain_NT(uint32_t a, uint64_t b, uint64_t file, uint64_t object, uint64_t c, double d, double e,
                                double f, double g, double h, double i, double j) {
    return Scale("strain", file, object, {double(a), double(b), double(c), d, e, f, g, h, i, j});
}
int32_t KvsScaleCreateThermistor_NT(uint32_t a, uint32_t b, uint64_t c, uint64_t file, uint64_t object, uint64_t d,
                                    double e, double f, double g, double h, double i, double j, double k) {
    return Scale("thermistor", file, object, {double(a), double(b), double(c), double(d), e, f, g, h, i, j, k});
}
int32_t KvsScaleCreateReciprocal_NT(uint64_t a, uint64_t file, uint64_t object, uint64_t b) {
    return Scale("reciprocal", file, object, {double(a), double(b)});
}

// ---- Advanced files: a stream of bytes

int32_t KvsIsFileAdv_NT(uint8_t* advanced, uint64_t file) {
    FILE_OF(file);
    *advanced = f->isAdvanced;
    return 0;
}
int32_t KvsAdvIsFileAsync_NT(uint8_t* asynchronous, uint64_t file) {
    FILE_OF(file);
    *asynchronous = false;
    return 0;
}
int32_t KvsAdvIsFileUnbufed_NT(uint8_t* unbuffered, uint64_t file) {
    FILE_OF(file);
    *unbuffered = false;
    return 0;
}
int32_t KvsAdvGetReadBufSize_NT(uint64_t* bytes, uint64_t file) {
    FILE_OF(file);
    *bytes = f->stream.size() - std::min<uint64_t>(f->position, f->stream.size());
    return 0;
}
int32_t KvsAdvSetNextFilePos_NT(int64_t position, int32_t, uint8_t, uint64_t file, uint64_t object) {
    OBJECT_OF(file, object);
    f->position = static_cast<uint64_t>(position) * SizeOf(o->type);
    return 0;
}
int32_t KvsAdvWriteRawData_NT(const void* data, uint32_t bytes, uint64_t, uint64_t file) {
    FILE_OF(file);
    f->stream.append(static_cast<const char*>(data), bytes);
    return 0;
}
int32_t KvsAdvReadRawData_NT(void** data, uint32_t bytes, uint64_t, uint64_t file) {
    FILE_OF(file);
    if (f->position + bytes > f->stream.size()) return kBadArgument;
    std::memcpy(*data, f->stream.data() + f->position, bytes);
    f->position += bytes;
    return 0;
}
int32_t KvsAdvFileClose_NT(uint32_t, uint32_t, uint64_t file) {
    FILE_OF(file);
    if (const int32_t status = WriteToDisk(*f)) return status;
    return Leave(file);
}
int32_t KvsAdvFlushBufedMetaData_NT(uint32_t, uint64_t file) {
    FILE_OF(file);
    Commit(f);
    return 0;
}
int32_t KvsAdvIsEDVRAsyncIOConfigured_NT(uint8_t, uint8_t* configured, uint64_t file) {
    FILE_OF(file);
    *configured = false;
    return 0;
}
