// Images behind refnums as bytes and back. The engine does not know their format: a library that the setting
// "ImageServiceLibrary" names does, with the functions "Priv_Flatten3Image" or "Priv_FlattenImage", and
// "Priv_UnflattenImage". Without one every call answers 0x8BBB0066.
#pragma once
#include <memory>
#include <mutex>

#include "mgcore/MemoryManager.h"
#include "tdcore/FlexData.h"

// What is kept with the object of an image: its bytes, from the call for their size to the one that fetches them.
struct FlatImage {
    std::mutex mutex;  // guards what follows; free while the library works
    AutoDSHandle<LStrHandle> bytes;
    uint32_t uses = 0;  // calls for the size that have not fetched the bytes yet
};

// How the value of a refnum leads to its object, which only the library looks into, and back.
struct ImageRefnums {
    void* (*find)(const void* refnum, std::shared_ptr<FlatImage>* flat);  // null when there is none
    void (*set)(void* refnum, void* object);
};

class VisionHelper final : public IFlexImageFlattener {
public:
    explicit VisionHelper(const ImageRefnums& refnums) : m_refnums(refnums) {}
    ~VisionHelper() { Unload(); }

    // Called for the size first, then with room for the bytes.
    MgErr FlattenVisionImage(const void* refnum, uint8_t* destination, uint32_t* size) override;
    MgErr UnflattenVisionImage(void* refnum, const uint8_t* bytes, uint32_t size) override;
    const TDImpPtr& GetVisionImageType() override;
    void Unload();  // it is not loaded again

private:
    bool Load();
    MgErr FlattenNow(void* image, LStrHandle* bytes) const;

    const ImageRefnums m_refnums;
    std::once_flag m_loadAttempted;
    void* m_library = nullptr;
    int32_t (*m_flatten)(void* image, LStrHandle* bytes) = nullptr;
    int32_t (*m_flattenTwice)(void* image, void* destination, uint32_t* size) = nullptr;
    int32_t (*m_unflatten)(void** image, const void* bytes, uint32_t size) = nullptr;
};
VisionHelper& GetVisionHelper();
