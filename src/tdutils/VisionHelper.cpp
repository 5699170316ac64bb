/*
 * Turns the images behind refnums into bytes and back, with functions taken at run time from a
 * library that the configuration names. Flattening takes two calls of FlattenVisionImage: without
 * a destination it makes the bytes and answers their size, with one it copies them. In between,
 * the refnum's FlatImage keeps the bytes, and its use count, guarded by its mutex, tells how many
 * copies are still due.
 */
#include "tdutils/VisionHelper.h"

#include <dlfcn.h>

#include <cstring>

#include "mgcore/ConfigManager.h"
#include "mgcore/DebugStream.h"
#include "tdcore/StaticTDR.h"
#include "tdcore/TDOMIdKinds.h"
#include "tdcore/TDRefnumImp.h"
#include "tdcore/TDTag.h"
#include "tdutils/Above.h"
#include "typedesc/BuiltinTypes.h"

namespace {

uint32_t SizeOf(const FlatImage& flat) { return flat.bytes ? static_cast<uint32_t>((*flat.bytes)->cnt) : 0; }

template <class Function>
bool Find(void* library, Function& function, const char* name) {
    function = reinterpret_cast<Function>(dlsym(library, name));
    return function != nullptr;
}

std::string LibraryFile() {
    std::string name;
    return CfgGetDefault(FourCC("NStr"), "ImageServiceLibrary", &name) ? std::string() : name;
}

}  // namespace

bool VisionHelper::Load() {
    // There is one attempt only: after a failure, later calls answer false without trying again.
    std::call_once(m_loadAttempted, [this] {
        const std::string file = LibraryFile();
        if (!file.empty()) m_library = dlopen(file.c_str(), RTLD_NOW);
        if (!m_library) return;
        // One of the two is enough; the second isn't looked for when the first is found.
        const bool flattens =
            Find(m_library, m_flatten, "Priv_Flatten3Image") || Find(m_library, m_flattenTwice, "Priv_FlattenImage");
        if (!Find(m_library, m_unflatten, "Priv_UnflattenImage") || !flattens) Unload();
    });
    return m_library;
}

// The function pointers are cleared too, because they lead into code that dlclose may unmap.
void VisionHelper::Unload() {
    m_flatten = nullptr;
    m_flattenTwice = nullptr;
    m_unflatten = nullptr;
    if (m_library) dlclose(m_library);
    m_library = nullptr;
}

// m_flattenTwice is called for the size, then to fill a handle made here. If that second call
// fails, *bytes is already set, so the caller must free it even after an error.
MgErr VisionHelper::FlattenNow(void* image, LStrHandle* bytes) const {
    if (m_flatten) return m_flatten(image, bytes);
    uint32_t size = 0;
    if (const MgErr err = m_flattenTwice(image, nullptr, &size)) return err;
    // The count in front of the characters is a signed 32-bit number.
    if (size > INT32_MAX) return kErrNoMemory;
    *bytes = reinterpret_cast<LStrHandle>(DSNewHandle(size_t{size} + sizeof(int32_t)));
    if (!*bytes) return kErrNoMemory;
    (**bytes)->cnt = static_cast<int32_t>(size);
    return m_flattenTwice(image, (**bytes)->str, &size);
}

MgErr VisionHelper::FlattenVisionImage(const void* refnum, uint8_t* destination, uint32_t* size) {
    *size = 0;
    if (!Load()) return kErrNoImageLibrary;
    std::shared_ptr<FlatImage> flat;  // keeps the data when another thread disposes of the object
    void* const object = refnum ? m_refnums.find(refnum, &flat) : nullptr;
    // No refnum or no object counts as an empty image, with size 0.
    if (!object) return kErrNone;
    {
        const std::lock_guard hold(flat->mutex);
        if (flat->uses) {
            *size = SizeOf(*flat);
            if (!destination) {
                // Each use counted here needs a later call with a destination, even for size 0;
                // the last one frees the bytes.
                flat->uses++;
                return kErrNone;
            }
            if (*size) std::memcpy(destination, (*flat->bytes)->str, *size);
            if (!--flat->uses) flat->bytes.Reset();
            return kErrNone;
        }
    }
    if (destination) {
        DbgMsg(kDWarnInternal) << "FlattenVisionImage: failed to flatten image data";
        return kErrGeneric;
    }
    AutoDSHandle<LStrHandle> bytes;
    if (const MgErr err = FlattenNow(object, bytes.Var())) return err;
    // Flattening ran without the lock, so two threads may both get here with bytes. The first
    // stores its own; the second only raises uses to 2, and both answer the stored size.
    const std::lock_guard hold(flat->mutex);
    if (!flat->uses++) flat->bytes = std::move(bytes);  // another thread may have stored the bytes meanwhile
    *size = SizeOf(*flat);
    return kErrNone;
}

// The image library fills the refnum's object, or makes a new one.
MgErr VisionHelper::UnflattenVisionImage(void* refnum, const uint8_t* bytes, uint32_t size) {
    if (!Load()) return kErrNoImageLibrary;
    std::shared_ptr<FlatImage> flat;
    void* object = m_refnums.find(refnum, &flat);
    const MgErr err = m_unflatten(&object, bytes, size);
    // Also done after an error, so the refnum gets whatever pointer the library left in object.
    m_refnums.set(refnum, object);
    return err;
}

const TDImpPtr& VisionHelper::GetVisionImageType() {
    static StaticTDR holder;
    return holder.Get([] { return MakeClassRefnumTDR("", "TEVRINImage", kRefnumUserDefinedTagFlatten); });
}

// Made at the first call and shared by all callers, so the library is loaded once for them all.
VisionHelper& GetVisionHelper() {
    static VisionHelper helper({FindImageObject, SetImageObject});
    return helper;
}
