#include "tdutils/VisionHelper.h"

#include <dlfcn.h>

#include <cstring>

#include "mgcore/ConfigManager.h"
#include "mgcore/DebugStream.h"
#include "tdcore/StaticTDR.h"
#include "tdcore/TDOMIdKinds.h"
#include "tdcore/TDRefnumImp.h"
#include "tdcore/TDTag.h"
#include "typedesc/BuiltinTypes.h"

namespace {

constexpr int64_t kOneImage = -1;  // the only key so far

uint32_t SizeOf(const ImageRefObj::Flat& flat) { return flat.bytes ? static_cast<uint32_t>((*flat.bytes)->cnt) : 0; }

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
    std::call_once(m_loadAttempted, [this] {
        const std::string file = LibraryFile();
        if (!file.empty()) m_library = dlopen(file.c_str(), RTLD_NOW);
        if (!m_library) return;
        const bool flattens =
            Find(m_library, m_flatten, "Priv_Flatten3Image") || Find(m_library, m_flattenTwice, "Priv_FlattenImage");
        if (!Find(m_library, m_unflatten, "Priv_UnflattenImage") || !flattens) Unload();
    });
    return m_library;
}

void VisionHelper::Unload() {
    m_flatten = nullptr;
    m_flattenTwice = nullptr;
    m_unflatten = nullptr;
    if (m_library) dlclose(m_library);
    m_library = nullptr;
}

MgErr VisionHelper::FlattenNow(void* image, LStrHandle* bytes) const {
    if (m_flatten) return m_flatten(image, bytes);
    uint32_t size = 0;
    if (const MgErr err = m_flattenTwice(image, nullptr, &size)) return err;
    if (size > INT32_MAX) return kErrNoMemory;
    *bytes = reinterpret_cast<LStrHandle>(DSNewHandle(size_t{size} + sizeof(int32_t)));
    if (!*bytes) return kErrNoMemory;
    (**bytes)->cnt = static_cast<int32_t>(size);
    return m_flattenTwice(image, (**bytes)->str, &size);
}

MgErr VisionHelper::FlattenVisionImage(const void* refnum, uint8_t* destination, uint32_t* size) {
    *size = 0;
    if (!Load()) return kErrNoImageLibrary;
    ImageRefObj* object = refnum ? m_find(refnum) : nullptr;
    if (!object) return kErrNone;
    {
        const ThMutexScope lock(object->mutex);
        const auto found = object->flat.find(kOneImage);
        if (found != object->flat.end()) {
            ImageRefObj::Flat& flat = found->second;
            *size = SizeOf(flat);
            if (!destination) {
                flat.uses++;
                return kErrNone;
            }
            if (*size) std::memcpy(destination, (*flat.bytes)->str, *size);
            if (!--flat.uses) object->flat.erase(found);
            return kErrNone;
        }
    }
    if (destination) {
        DbgMsg(kDWarnInternal) << "FlattenVisionImage: failed to flatten image data";
        return kErrGeneric;
    }
    ImageRefObj::Flat flat;
    if (const MgErr err = FlattenNow(object->image, flat.bytes.Var())) return err;
    const ThMutexScope lock(object->mutex);
    ImageRefObj::Flat& kept = object->flat[kOneImage];  // another thread may have asked meanwhile
    if (!kept.uses) kept.bytes = std::move(flat.bytes);
    *size = SizeOf(kept);
    kept.uses++;
    return kErrNone;
}

MgErr VisionHelper::UnflattenVisionImage(void* refnum, const uint8_t* bytes, uint32_t size) {
    if (!Load()) return kErrNoImageLibrary;
    ImageRefObj* object = m_find(refnum);
    return object ? m_unflatten(&object->image, bytes, size) : MgErr{kErrNotSupported};
}

const TDImpPtr& VisionHelper::GetVisionImageType() {
    static StaticTDR holder;
    return holder.Get([] { return MakeClassRefnumTDR("", "TEVRINImage", kRefnumUserDefinedTagFlatten); });
}

VisionHelper& GetVisionHelper() {
    static VisionHelper helper([](const void*) -> ImageRefObj* { return nullptr; });  // refnums have no objects yet
    return helper;
}
