#include "qxrt/VuviSupport.h"

#include <algorithm>
#include <cstdio>
#include <deque>
#include <map>
#include <memory>

#include "execsupp/TextResults.h"
#include "mgcore/CookieManager.h"
#include "mgcore/MemoryManager.h"
#include "mgcore/QXExcept.h"
#include "qxrt/Occurrences.h"
#include "qxrt/Time.h"

namespace {

struct VuviObject {
    int32_t available = 1;  // 1: free; 0: locked; below 0: so many callers wait
    std::deque<MagicCookie> waiters;
    std::string data, name;
    bool isLocked = false;
    double created = 0;
    uint32_t serial = 0, gets = 0, sets = 0, waits = 0;
};

// Changes a string whose handle others hold: the handle stays.
MgErr Put(LStrHandle text, const std::string& value) {
    if (!text) return kErrNone;
    if (const MgErr err = DSSetHandleSize(reinterpret_cast<UHandle>(text), sizeof(int32_t) + value.size())) return err;
    (*text)->cnt = static_cast<int32_t>(value.size());
    std::copy(value.begin(), value.end(), (*text)->str);
    return kErrNone;
}
std::string Hex(MagicCookie object) {
    char text[16];
    std::snprintf(text, sizeof text, "0x%06x", object);
    return text;
}
std::string StringOf(LStrHandle text) {
    return std::string(TextOf(text));
}

}  // namespace

struct VuviStore {
    struct Call {
        MagicCookie* object;
        LStrHandle name, data;
        uint32_t* flags;
        MagicCookie occurrence;
        UHandle* objects;
        LStrHandle errorText;
        VuviObjectInfo* info;
    };

    MgErr Start() { return m_jar.Create(); }
    ~VuviStore() {
        if (!m_jar.IsValid()) return;
        DeleteAll();
        m_jar.Dispose();
    }

    MgErr Run(uint16_t operation, const Call& call) {
        if ((*call.flags & kVuviStatic) && m_static) {
            *call.object = m_static;
            Put(call.errorText, "Using static object " + Hex(m_static) + ".");
        }
        switch (operation) {
            case kVuviOpenStatic:
                *call.flags |= kVuviStatic;
                [[fallthrough]];
            case kVuviOpen:
                return Open(call);
            case kVuviList:
                return List(call);
            case kVuviDeleteAll:
                return DeleteAll();
            default:
                break;
        }
        if (operation > kVuviGetName) {
            Put(call.errorText,
                "Invalid operation (" + std::to_string(operation) + ") on object " + Hex(*call.object) + ".");
            return kErrBadArg;
        }
        VuviObject* object = nullptr;
        if (const MgErr err = m_jar.GetCookieInfo(*call.object, &object)) {
            if (err == kErrBadArg) Put(call.errorText, "Object " + Hex(*call.object) + " is not valid.");
            if (operation == kVuviLock) *call.flags = kVuviNotHeld;
            return err;
        }
        switch (operation) {
            case kVuviGetData:
                return GetData(*object, call);
            case kVuviInfo:
                return Info(*object, call);
            case kVuviLock:
                return Lock(*object, call);
            case kVuviSetDataAndUnlock:
                return SetData(*object, call);
            case kVuviDelete:
                return Delete(*object, call);
            default:
                return *call.flags & kVuviWantName ? Put(call.name, object->name) : MgErr{kErrNone};
        }
    }

private:
    MgErr Open(const Call& call) {
        const uint32_t flags = *call.flags;
        *call.flags = 0;
        const std::string name = StringOf(call.name);
        const auto known = m_byName.find(name);
        MgErr result = kErrNone;
        if (flags & kVuviFind) {
            if (known != m_byName.end()) {
                *call.object = known->second;
                return kErrNone;
            }
            *call.object = 0;
            result = kErrBadArg;
            Put(call.errorText, name.empty() ? "You cannot lookup anonymous objects (name = \"\")."
                                             : "Currently, there exist no object with the name '" + name + "'.");
        }
        if (!(flags & kVuviCreate)) return result;
        if (m_static) {
            *call.object = m_static;
            Put(call.errorText, "Static object (" + Hex(m_static) + ") already exists!");
            return result;
        }
        if (known != m_byName.end()) {
            *call.object = known->second;
            Put(call.errorText, "An object with the name '" + name + "' already exists.");
            return kErrBadArg;
        }
        *call.object = 0;
        auto object = std::make_unique<VuviObject>();
        object->name = name;
        object->data = StringOf(call.data);
        object->serial = m_nextSerial;
        GetFloat64Time(&object->created);
        const MagicCookie cookie = m_jar.NewCookie(object.get());
        if (!cookie) return kErrNoMemory;
        object.release();
        if (!name.empty()) m_byName[name] = cookie;
        m_nextSerial++;
        *call.object = cookie;
        *call.flags = kVuviCreated;
        if (flags & kVuviStatic) m_static = cookie;
        Notify();
        return kErrNone;
    }

    static MgErr GetData(VuviObject& object, const Call& call) {
        *call.flags = object.isLocked ? kVuviIsLocked : 0;
        const MgErr err = Put(call.data, object.data);
        object.gets++;
        return err;
    }
    MgErr Info(const VuviObject& object, const Call& call) const {
        *call.flags = object.isLocked ? kVuviIsLocked : 0;
        if (VuviObjectInfo* const info = call.info) {
            info->created = object.created;
            info->serial = object.serial;
            info->gets = object.gets;
            info->sets = object.sets;
            info->waits = object.waits;
            info->size = static_cast<int32_t>(object.data.size());
            info->isLocked = object.isLocked;
            if (const MgErr err = SetText(&info->name, *call.object == m_static ? "<Debug Object>" : object.name))
                return err;
        }
        return Put(call.data, object.data);
    }

    // A caller in the queue asks again when its occurrence was raised: it has the lock then.
    static MgErr Lock(VuviObject& object, const Call& call) {
        const uint32_t flags = *call.flags;
        const auto waiting = std::find(object.waiters.begin(), object.waiters.end(), call.occurrence);
        const bool asks = !(flags & kVuviStillWaiting);
        if (asks && --object.available < 0) {
            object.waiters.push_back(call.occurrence);
        } else if (asks || waiting == object.waiters.end()) {
            *call.flags = 0;
            object.isLocked = true;
            return Put(call.data, object.data);
        } else if (flags & kVuviCancel) {
            object.waiters.erase(waiting);
            object.available++;
            *call.flags = kVuviNotHeld;
            return Put(call.data, object.data);
        }
        *call.flags = kVuviNotHeld | kVuviQueued;
        object.waits++;
        return kErrNone;
    }

    static MgErr SetData(VuviObject& object, const Call& call) {
        if (!object.isLocked) {
            Put(call.errorText, "Object " + Hex(*call.object) + " not locked - cannot set data.");
            return kErrFileBusy;
        }
        object.sets++;
        object.isLocked = false;
        MgErr gone = kErrBadArg;
        while (gone && !object.waiters.empty()) {
            const MagicCookie next = object.waiters.front();
            object.waiters.pop_front();
            object.available++;
            gone = Occur(next);
        }
        if (gone) object.available++;
        if (!(*call.flags & kVuviOnlyUnlock)) object.data = StringOf(call.data);
        return kErrNone;
    }

    MgErr Delete(VuviObject& object, const Call& call) {
        Put(call.name, object.name);
        const MgErr err = Put(call.data, object.data);
        Drop(*call.object, &object);
        Notify();
        return err;
    }
    void Drop(MagicCookie cookie, VuviObject* object) {
        const std::unique_ptr<VuviObject> owner(object);
        if (!object->name.empty()) m_byName.erase(object->name);
        m_jar.DisposeCookie(cookie);
        if (cookie == m_static) m_static = 0;
        for (const MagicCookie waiter : object->waiters) Occur(waiter);
    }

    MgErr List(const Call& call) {
        if (call.objects) {
            CookieList list;
            MgErr err = m_jar.GetCookieList(&list);
            const auto count = static_cast<size_t>(err ? 0 : list.count);
            if (!err) err = DSSetHSzOrNewHClr(call.objects, sizeof(int32_t) + count * sizeof(MagicCookie));
            if (!err) {
                auto* const words = reinterpret_cast<uint32_t*>(**call.objects);
                words[0] = static_cast<uint32_t>(count);
                for (size_t i = 0; i < count; i++) words[i + 1] = CookieListGetAt(&list, static_cast<int32_t>(i));
            }
            CookieListDispose(&list);
            if (err) return err;
        }
        if (call.occurrence) m_notify = call.occurrence;
        return kErrNone;
    }

    MgErr DeleteAll() {
        CookieList list;
        const MgErr err = m_jar.GetCookieList(&list);
        for (int32_t i = 0; !err && i < list.count; i++) {
            VuviObject* object = nullptr;
            const MagicCookie cookie = CookieListGetAt(&list, i);
            if (!m_jar.GetCookieInfo(cookie, &object)) Drop(cookie, object);
        }
        CookieListDispose(&list);
        return err;
    }

    void Notify() const {
        if (m_notify) Occur(m_notify);
    }

    CookieJar<VuviObject*> m_jar;
    std::map<std::string, MagicCookie> m_byName;  // names are unique; objects without one are not here
    MagicCookie m_static = 0, m_notify = 0;
    uint32_t m_nextSerial = 0;
};

MgErr VuviSupport_Init(VuviStore** store) {
    return TryMgErr([store]() -> MgErr {
        *store = nullptr;
        auto made = std::make_unique<VuviStore>();
        if (const MgErr err = made->Start()) return err;
        *store = made.release();
        return kErrNone;
    });
}

MgErr VuviSupport_Dispose(VuviStore** store) {
    if (!store || !*store) return kErrBadArg;
    delete *store;
    *store = nullptr;
    return kErrNone;
}

MgErr VuviSupport_Run(VuviStore** store, const uint16_t* operation, MagicCookie* object, LStrHandle name,
                      LStrHandle data, uint32_t* flags, const MagicCookie* occurrence, UHandle* objects,
                      LStrHandle errorText, VuviObjectInfo* info) {
    if (!store || !*store || !operation || !object || !flags) return kErrBadArg;
    return TryMgErr([&] {
        return (*store)->Run(*operation,
                             {object, name, data, flags, occurrence ? *occurrence : 0, objects, errorText, info});
    });
}
