// Converts the images behind refnums to bytes and back. The engine doesn't know the format of images. It uses a
// library, which the setting "ImageServiceLibrary" names, with the functions "Priv_Flatten3Image" or
// "Priv_FlattenImage", and "Priv_UnflattenImage". Without that library every call answers 0x8BBB0066.
#pragma once
#include <memory>
#include <mutex>

#include "mgcore/MemoryManager.h"
#include "tdcore/FlexData.h"

// The bytes of an image, kept with its object from the call that asks for their size to the one that fetches them.
struct FlatImage {
    std::mutex mutex;  // guards what follows; not locked while the library works
    AutoDSHandle<LStrHandle> bytes;
    uint32_t uses = 0;  // how many callers know the size, and haven't fetched the bytes yet
};

// Functions that lead from the value of a refnum to its object, and back. Only the library looks into the object.
struct ImageRefnums {
    void* (*find)(const void* refnum, std::shared_ptr<FlatImage>* flat);  // null when the refnum has no object
    void (*set)(void* refnum, void* object);
};

class VisionHelper final : public IFlexImageFlattener {
public:
    explicit VisionHelper(const ImageRefnums& refnums) : m_refnums(refnums) {}
    ~VisionHelper() { Unload(); }

    // Callers first ask for the size, and then pass room for the bytes.
    MgErr FlattenVisionImage(const void* refnum, uint8_t* destination, uint32_t* size) override;
    MgErr UnflattenVisionImage(void* refnum, const uint8_t* bytes, uint32_t size) override;
    const TDImpPtr& GetVisionImageType() override;
    void Unload();  // afterwards the library isn't loaded again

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
