// The resources of one VI in an image, as an open file that can only be read. Some are filed when somebody first asks
// for one of them. Files keep them, also when the image has gone.
#pragma once
#include <functional>
#include <memory>
#include <mutex>
#include <unordered_map>
#include <vector>

#include "mgcore/ResFile.h"

// Types and ids are those under which readers ask: the id is the position among those of its type.
class TMTypeList;
class ImageResources {
public:
    // loadRest: files those that are missing yet; called without a lock, at most until it has succeeded.
    explicit ImageResources(std::function<MgErr()> loadRest);
    ~ImageResources();
    ImageResources(const ImageResources&) = delete;
    ImageResources& operator=(const ImageResources&) = delete;

    // While the image is read, in any order and on any thread.
    MgErr Expect(uint32_t type, uint32_t count);                            // so many will come, or none
    MgErr Add(uint32_t type, uint32_t id, const void* bytes, size_t size);  // null: there is none of that id

    // As those of ResFile.
    MgErr Get(uint32_t type, int32_t id, Resource** resource);
    bool Has(uint32_t type, int32_t id);
    MgErr Count(uint32_t type, int32_t* count);
    MgErr GetByIndex(uint32_t type, int32_t index, Resource** resource);
    MgErr FindByHandle(UHandle handle, Resource** resource);
    std::vector<uint32_t> GetTypes();
    std::shared_ptr<TMTypeList> sharedTypes;  // of a packed library; set before anybody reads

private:
    class Item;
    struct List {
        uint32_t expected = 0;
        std::vector<std::unique_ptr<Item>> items;
    };
    enum Place { kNowhere, kComes, kHere };
    Place FindLocked(uint32_t type, int32_t id, Item** item) const;
    int32_t CountLocked(const List& list, int32_t index, int32_t* id) const;  // and the id of the one of that index

    std::mutex m_mutex;  // guards what follows
    std::unordered_map<uint32_t, List> m_lists;
    std::vector<uint32_t> m_types;  // in the order in which they came
    std::function<MgErr()> m_loadRest;
};

MgErr OpenImageResources(std::shared_ptr<ImageResources> resources, uint32_t* file);
