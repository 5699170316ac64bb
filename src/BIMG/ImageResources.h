// The resources of one VI in an image, as a file that can only be read. Some are filed when somebody first asks for one
// of them. Open files keep the resources alive after the image has gone.
#pragma once
#include <functional>
#include <memory>
#include <mutex>
#include <unordered_map>
#include <vector>

#include "mgcore/ResFile.h"

class TMTypeList;

// Resources are found by type and id, which is the position among the resources of that type.
class ImageResources {
public:
    // loadRest files the missing resources. It is called without a lock, until it has succeeded once.
    explicit ImageResources(std::function<MgErr()> loadRest);
    ~ImageResources();
    ImageResources(const ImageResources&) = delete;
    ImageResources& operator=(const ImageResources&) = delete;

    // Called while the image is read, in any order and on any thread.
    MgErr Expect(uint32_t type, uint32_t count);                            // count resources will come, or none at all
    MgErr Add(uint32_t type, uint32_t id, const void* bytes, size_t size);  // null bytes: no resource has this id

    // These functions answer as those of ResFile do.
    MgErr Get(uint32_t type, int32_t id, Resource** resource);
    bool Has(uint32_t type, int32_t id);
    MgErr Count(uint32_t type, int32_t* count);
    MgErr GetByIndex(uint32_t type, int32_t index, Resource** resource);
    MgErr FindByHandle(UHandle handle, Resource** resource);
    std::vector<uint32_t> GetTypes();
    std::shared_ptr<TMTypeList> sharedTypes;  // the types of a packed library; set before anybody reads

private:
    class Item;
    struct List {
        uint32_t expected = 0;
        std::vector<std::unique_ptr<Item>> items;
    };
    enum Place { kNowhere, kComes, kHere };
    Place FindLocked(uint32_t type, int32_t id, Item** item) const;
    int32_t CountLocked(const List& list, int32_t index, int32_t* id) const;  // *id: of the resource at that index

    std::mutex m_mutex;  // guards the fields below
    std::unordered_map<uint32_t, List> m_lists;
    std::vector<uint32_t> m_types;  // in the order in which they came
    std::function<MgErr()> m_loadRest;
};

MgErr OpenImageResources(std::shared_ptr<ImageResources> resources, uint32_t* file);
