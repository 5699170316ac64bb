// How types and typed values reach refnum objects: their names stand for them in texts and saved data.
#include "execsupp/ReferenceManager.h"

#include "execsupp/RsrcObjNames.h"
#include "execsupp/TextResults.h"
#include "tdcore/QXData.h"
#include "tdcore/TDManagers.h"

namespace {

// Values may lie anywhere in packed data.
template <class T>
T ValueAt(const void* value) {
    T read;
    __builtin_memcpy(&read, value, sizeof read);
    return read;
}
// The value is written on failure too. Callers start with a null object or an empty cookie, so
// that is what goes in unless the search has set something else.
template <class T>
MgErr Store(void* value, const T& found, MgErr err) {
    __builtin_memcpy(value, &found, sizeof found);
    return err;
}

// The hold lasts until the name is copied and written. When the object can't be held, the text of
// a null name is written instead, so the writer is called either way.
size_t WriteName(RefObject* object, QXDataWriter& writer) {
    const RefObjHold hold(object);
    return writer.WriteLStrString(std::string(TextOf(hold ? GetRefObjName(object, false) : nullptr)));
}

class ReferenceManagerForTDCore final : public IReferenceManagerForTDCore {
public:
    uint32_t RefObjNameLength(const void* value) override {
        RefObject* const object = ValueAt<RefObject*>(value);
        // The leading colons reach the global function, which the method of the same name hides.
        return ::RefObjNameLength(&object, true);
    }
    uint32_t RefObjNameLengthByCookie(const void* value) override {
        const auto cookie = ValueAt<RefObjCookie>(value);
        return ::RefObjNameLengthByCookie(&cookie, true);
    }
    MgErr CopyRefObjName(const void* value, LStrHandle* name, int32_t strlen) override {
        RefObject* const object = ValueAt<RefObject*>(value);
        // A negative length turns into a large one: -1 arrives as 4294967295.
        return CopyRsrcObjNameToStr(&object, name, static_cast<uint32_t>(strlen));
    }
    MgErr CopyRefObjNameByCookie(const void* value, LStrHandle* name, int32_t strlen) override {
        const auto cookie = ValueAt<RefObjCookie>(value);
        return CopyRefObjNameToStr(&cookie, name, static_cast<uint32_t>(strlen), false);
    }
    MgErr FindRefObjTDR(const LStr* name, void* value, const TDImpPtr& type) override {
        RefObject* object = nullptr;
        const MgErr err = ::FindRefObjTDR(name, &object, type, kDefaultRefObjOwner);
        return Store(value, object, err);
    }
    MgErr FindRefObjTDRCookie(const LStr* name, void* value, const TDImpPtr& type) override {
        RefObjCookie cookie = {};
        const MgErr err = FindRefObjCookieTDR(name, &cookie, type, kDefaultRefObjOwner);
        return Store(value, cookie, err);
    }
    size_t WriteRefObjName(const void* value, QXDataWriter& writer) override {
        return WriteName(ValueAt<RefObject*>(value), writer);
    }
    size_t WriteRefObjNameByCookie(const void* value, QXDataWriter& writer) override {
        const auto cookie = ValueAt<RefObjCookie>(value);
        // A cookie of 0 is not looked up; it goes on as a null object.
        return WriteName(cookie.cookie ? RefObjCookieToRefObj(cookie) : nullptr, writer);
    }
    // Without the colons this would call itself without end.
    bool UDRefnumDataIsCookie() override { return ::UDRefnumDataIsCookie(); }
};

}  // namespace

// The manager is static, so the address handed over stays good after the call. Turning it off
// hands over null in its place.
void InstallReferenceManager(bool on) {
    static ReferenceManagerForTDCore manager;
    SetReferenceManagerForTDCore(on ? &manager : nullptr);
}
