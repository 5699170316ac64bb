// Images are objects of user-defined refnums. Their library looks into them; the engine only finds them.
#include <cstring>

#include "execsupp/RefObjList.h"
#include "tdcore/Above.h"
#include "tdutils/Above.h"
#include "tdutils/VisionHelper.h"

// The refnum's data is either a cookie or the object's address. On nullptr, flat stays unchanged.
// The first call for an image creates its FlatImage, and later calls share it.
void* FindImageObject(const void* refnum, std::shared_ptr<FlatImage>* flat) {
    static_assert(sizeof(RefObjCookie) == sizeof(RefObject*));
    RefObject* object = nullptr;
    if (UDRefnumDataIsCookie()) {
        RefObjCookie cookie;
        std::memcpy(&cookie, refnum, sizeof cookie);
        if (!IsNullRefObjCookie(cookie)) object = RefObjCookieToRefObj(cookie);
    } else {
        std::memcpy(&object, refnum, sizeof object);
    }
    // Keeps the object only until the return; the pointer handed back is not held by it.
    const RefObjHold hold(object);
    UserDefinedRefObject* const image = hold ? AsUserDefinedRefObject(object) : nullptr;
    if (!image) return nullptr;
    if (!image->flatImage) image->flatImage = std::make_shared<FlatImage>();
    *flat = image->flatImage;
    return image;
}

void SetImageObject(void* refnum, void* object) {
    if (!UDRefnumDataIsCookie()) {
        std::memcpy(refnum, &object, sizeof object);
        return;
    }
    // An object that can't be held is stored as a default cookie. Its cookie must be read while
    // the hold lasts.
    auto* const image = static_cast<RefObject*>(object);
    const RefObjHold hold(image);
    const RefObjCookie cookie = hold ? image->cookie : RefObjCookie{};
    std::memcpy(refnum, &cookie, sizeof cookie);
}
