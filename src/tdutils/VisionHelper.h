// Images behind refnums as bytes and back. The engine does not know their format: a library that the setting
// "ImageServiceLibrary" names does, with the functions "Priv_Flatten3Image" or "Priv_FlattenImage", and
// "Priv_UnflattenImage". Without one every call answers 0x8BBB0066.
#pragma once
#include <map>
#include <mutex>
#include <string>

#include "mgcore/MemoryManager.h"
#include "mgcore/ThMutex.h"
#include "tdcore/FlexData.h"

constexpr MgErr kErrNoImageLibrary = static_cast<MgErr>(0x8BBB0066);

// What this needs of the object behind a refnum.
struct ImageRefObj {
    ThMutex mutex = nullptr;
    void* image = nullptr;  // the library's
    struct Flat {
        AutoDSHandle<LStrHandle> bytes;
        uint32_t uses = 0;  // calls for the size that have not fetched the bytes yet
    };
    std::map<int64_t, Flat> flat;
};

class VisionHelper final : public IFlexImageFlattener {
public:
    using FindObject = ImageRefObj* (*)(const void* refnumData);  // null when there is none
    explicit VisionHelper(FindObject find) : m_find(find) {}
    ~VisionHelper() { Unload(); }

    // Called for the size first, then with room for the bytes.
    MgErr FlattenVisionImage(const void* refnum, uint8_t* destination, uint32_t* size) override;
    MgErr UnflattenVisionImage(void* refnum, const uint8_t* bytes, uint32_t size) override;
    const TDImpPtr& GetVisionImageType() override;
    void Unload();  // it is not loaded again

private:
    bool Load();
    MgErr FlattenNow(void* image, LStrHandle* bytes) const;

    FindObject m_find;
    std::once_flag m_loadAttempted;
    void* m_library = nullptr;
    int32_t (*m_flatten)(void* image, LStrHandle* bytes) = nullptr;
    int32_t (*m_flattenTwice)(void* image, void* destination, uint32_t* size) = nullptr;
    int32_t (*m_unflatten)(void** image, const void* bytes, uint32_t size) = nullptr;
};
VisionHelper& GetVisionHelper();
