#include "BIMG/ImageResources.h"

#include <algorithm>
#include <cstring>

#include "mgcore/DebugStream.h"
#include "mgcore/MemoryManager.h"
#include "mgcore/QXExcept.h"
#include "mgcore/ResourceManager.h"
#include "qxrt/Errors.h"
#include "tdcore/TMTypeList.h"
#include "typedesc/Above.h"

class ImageResources::Item final : public Resource {
public:
    Item(ImageResources& its, uint32_t type, int32_t id) : m_its(its), m_type(type), m_id(id) {}
    AutoDSHandle<> data;  // null for an id without a resource

    MgErr Release() override { return kErrNone; }
    MgErr Changed() override { return kErrNone; }
    MgErr Detach() override {  // the caller keeps the handle, and later readers get a copy
        const std::lock_guard hold(m_its.m_mutex);
        AutoDSHandle<> copy;
        if (const MgErr err = DSSetHandleFromBytes(copy.Var(), *data, DataSize())) return err;
        data.Release();
        data = std::move(copy);
        return kErrNone;
    }
    MgErr SetAttrs(uint32_t) override { return kErrNoPermission; }
    MgErr Size(uint32_t* size) override {
        *size = DataSize();
        return kErrNone;
    }
    MgErr GetInfo(int32_t* id, uint32_t* type, PStr name) override {
        if (id) *id = m_id;
        if (type) *type = m_type;
        if (name) *name = 0;
        return kErrNone;
    }
    MgErr GetAttrs(uint32_t* attributes) override {
        *attributes = 0;
        return kErrNone;
    }
    UHandle GetHandle() override { return data.Get(); }
    void DropData() override {}
    uint32_t DataSize() override { return static_cast<uint32_t>(DSGetHandleSize(data.Get())); }
    uint8_t* DataPtr() override { return *data; }
    bool OwnsHandle(UHandle handle) override { return handle == data.Get(); }

private:
    ImageResources& m_its;
    const uint32_t m_type;
    const int32_t m_id;
};

ImageResources::ImageResources(std::function<MgErr()> loadRest) : m_loadRest(std::move(loadRest)) {}
ImageResources::~ImageResources() = default;

MgErr ImageResources::Expect(uint32_t type, uint32_t count) {
    return TryMgErr([&] {
        const std::lock_guard hold(m_mutex);
        const auto [list, isNew] = m_lists.try_emplace(type);
        if (isNew) m_types.push_back(type);
        list->second.expected = std::min(list->second.expected + uint64_t{count}, uint64_t{INT32_MAX});
    });
}

MgErr ImageResources::Add(uint32_t type, uint32_t id, const void* bytes, size_t size) {
    AutoDSHandle<> data;
    if (bytes || size) {
        data.Reset(DSNewHandle(size));
        if (!data) return kErrNoMemory;
        if (size) std::memcpy(*data, bytes, size);
    }
    return TryMgErr([&] {
        const std::lock_guard hold(m_mutex);
        const auto [list, isNew] = m_lists.try_emplace(type);
        if (isNew) m_types.push_back(type);
        std::vector<std::unique_ptr<Item>>& items = list->second.items;
        while (items.size() <= id) items.push_back(std::make_unique<Item>(*this, type, int32_t(items.size())));
        if (!items[id]->data) items[id]->data = std::move(data);
    });
}

ImageResources::Place ImageResources::FindLocked(uint32_t type, int32_t id, Item** item) const {
    *item = nullptr;
    const auto list = m_lists.find(type);
    if (list == m_lists.end() || id < 0) return kNowhere;
    const List& its = list->second;
    const auto position = static_cast<uint32_t>(id);
    if (position >= its.items.size()) return m_loadRest && position < its.expected ? kComes : kNowhere;
    if (its.items[position]->data) *item = its.items[position].get();
    return *item ? kHere : kNowhere;
}

MgErr ImageResources::Get(uint32_t type, int32_t id, Resource** resource) {
    Item* item = nullptr;
    *resource = nullptr;
    std::unique_lock hold(m_mutex);
    if (FindLocked(type, id, &item) == kComes) {
        const std::function<MgErr()> loadRest = m_loadRest;
        hold.unlock();
        if (const MgErr err = loadRest()) return err;
        hold.lock();
        m_loadRest = nullptr;
        FindLocked(type, id, &item);
    }
    *resource = item;
    return item ? MgErr{kErrNone} : MgErr{kErrNotInFile};
}
bool ImageResources::Has(uint32_t type, int32_t id) {
    Item* item;
    const std::lock_guard hold(m_mutex);
    return FindLocked(type, id, &item) != kNowhere;
}

// More resources may come while not all have been filed: positions beyond the filed ones count as existing.
int32_t ImageResources::CountLocked(const List& list, int32_t index, int32_t* id) const {
    int32_t count = 0;
    const auto filed = static_cast<int32_t>(list.items.size());
    for (int32_t i = 0; i < filed; i++)
        if (list.items[static_cast<size_t>(i)]->data && ++count == index && id) *id = i;
    const int32_t more = m_loadRest ? std::max(static_cast<int32_t>(list.expected) - filed, 0) : 0;
    if (id && index > count && index - count <= more) *id = filed + index - count - 1;
    return count + more;
}
MgErr ImageResources::Count(uint32_t type, int32_t* count) {
    const std::lock_guard hold(m_mutex);
    const auto list = m_lists.find(type);
    *count = list == m_lists.end() ? 0 : CountLocked(list->second, 0, nullptr);
    return list == m_lists.end() ? MgErr{kErrNotInFile} : MgErr{kErrNone};
}
MgErr ImageResources::GetByIndex(uint32_t type, int32_t index, Resource** resource) {
    int32_t id = -1;
    {
        const std::lock_guard hold(m_mutex);
        const auto list = m_lists.find(type);
        if (list != m_lists.end() && index > 0) CountLocked(list->second, index, &id);
    }
    return Get(type, id, resource);
}
MgErr ImageResources::FindByHandle(UHandle handle, Resource** resource) {
    const std::lock_guard hold(m_mutex);
    *resource = nullptr;
    for (const auto& [type, list] : m_lists)
        for (const std::unique_ptr<Item>& item : list.items)
            if (handle && item->data.Get() == handle) *resource = item.get();
    return *resource ? MgErr{kErrNone} : MgErr{kErrNotInFile};
}
std::vector<uint32_t> ImageResources::GetTypes() {
    const std::lock_guard hold(m_mutex);
    return m_types;
}

namespace {

class ImageResFile final : public ResFile {
public:
    explicit ImageResFile(std::shared_ptr<ImageResources> its) : m_its(std::move(its)) {}
    MgErr Close() override { return kErrNone; }
    MgErr Get(uint32_t type, int32_t id, Resource** resource) override { return m_its->Get(type, id, resource); }
    MgErr Has(uint32_t type, int32_t id, int32_t* has) override {
        *has = m_its->Has(type, id);
        return kErrNone;
    }
    MgErr GetNamed(uint32_t, ConstPStr, Resource** resource) override {  // resources of images have no names
        *resource = nullptr;
        return Unimplemented("RGetNamed");
    }
    MgErr IsLoaded(uint32_t type, int32_t id, uint8_t* loaded) override {
        *loaded = m_its->Has(type, id);
        return *loaded ? MgErr{kErrNone} : MgErr{kErrNotInFile};
    }
    MgErr GetIndPStrPtr(PStr* string, int32_t, int32_t, uint32_t) override {
        *string = nullptr;
        return Unimplemented("RGetIndStringPtr");
    }
    MgErr FindByHandle(UHandle handle, Resource** resource) override { return m_its->FindByHandle(handle, resource); }

    MgErr RUpdateFile() override { return kErrNoPermission; }
    MgErr AddCopy(const void*, uint32_t, uint32_t, int32_t, ConstPStr) override { return kErrResCannotAdd; }
    MgErr Add(UHandle, uint32_t, int32_t, ConstPStr) override { return kErrResCannotAdd; }
    MgErr ReplaceFromPtr(const void*, uint32_t, uint32_t, int32_t) override { return kErrResCannotAdd; }
    MgErr ReplaceFromHandle(UHandle, uint32_t, int32_t) override { return kErrResCannotAdd; }
    MgErr Remove(Resource*) override { return kErrNoPermission; }
    MgErr Count(uint32_t type, int32_t* count) override { return m_its->Count(type, count); }
    MgErr CountTypes(int32_t* count) override {
        *count = static_cast<int32_t>(m_its->GetTypes().size());
        return kErrNone;
    }
    MgErr GetInd(uint32_t type, int32_t index, Resource** resource) override {
        return m_its->GetByIndex(type, index, resource);
    }
    MgErr GetIndType(uint32_t* type, int32_t index) override {
        const std::vector<uint32_t> types = m_its->GetTypes();
        if (index < 1 || static_cast<size_t>(index) > types.size()) return kErrBadArg;
        *type = types[static_cast<size_t>(index) - 1];
        return kErrNone;
    }
    int32_t UniqueID(uint32_t) override { return kErrNoPermission; }
    MgErr RGetModDate(Path, uint32_t* date, int32_t* readOnly) override {
        if (date) *date = 0;
        if (readOnly) *readOnly = 1;
        return kErrNone;
    }
    MgErr GetFileAttrs(uint32_t* attributes) override {
        *attributes = 0;
        return kErrNone;
    }
    MgErr RSetFileAttrs(uint32_t) override { return kErrNoPermission; }
    MgErr RPreAllocFile(uint32_t) override { return kErrNoPermission; }
    MgErr TakeMemImage(UHandle*) override { return kErrNoPermission; }
    MgErr RGetMemFileHandle(UHandle*) override { return kErrNoPermission; }

    const std::shared_ptr<TMTypeList>& SharedTypes() const { return m_its->sharedTypes; }

private:
    static MgErr Unimplemented(const char* name) {
        DbgMsg(kDWarn) << "Unimplemented function '" << name << "'";
        return kErrNotInFile;
    }
    const std::shared_ptr<ImageResources> m_its;
};

}  // namespace

MgErr OpenImageResources(std::shared_ptr<ImageResources> resources, uint32_t* file) {
    *file = 0;
    return TryMgErr([&]() -> MgErr {
        auto made = std::make_unique<ImageResFile>(std::move(resources));
        *file = RegisterResFile(made.get());
        if (!*file) return kErrNoMemory;
        made.release();
        return kErrNone;
    });
}

MgErr LoadPackedLibraryTypes(ResChain& file, uint64_t, uint32_t, TMTypeList* types) {
    const auto* const its = dynamic_cast<const ImageResFile*>(&file);
    if (!its || !its->SharedTypes()) return kErrNotInFile;
    return TryMgErr([&] { *types = *its->SharedTypes(); });
}
