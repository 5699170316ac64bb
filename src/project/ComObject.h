// Objects that modules outside of the engine hold by their interfaces. A class names its interfaces once, and says
// nothing of counts:
//
//     class Sink : public IpzChangeNotify2 {
//     public:
//         static const InterfaceMapEntry* GetInterfaceMap() {
//             static const InterfaceMapEntry map[] = {FaceOf<Sink, IpzChangeNotify2>(kIpzChangeNotifyId),
//                                                     kNoMoreFaces};
//             return map;
//         }
//         ...
//     };
//     InterfaceRef<Sink> sink(NewComObject<Sink>());  // with one reference, which is the caller's
//
// References come and go on any thread; the last one destroys the object where it is given up. A class that cannot end
// just anywhere has a static function End(Class*), which deletes it.
#pragma once
#include <cstdlib>
#include <utility>

#include "wuq_shared/ComSupport.h"

// The place of an interface in the objects of a class. Face: a base class that leads to the interface in only one way.
template <class Class, class Face>
InterfaceMapEntry FaceOf(const InterfaceId& id) {
    constexpr uintptr_t kSomewhere = 4096;
    const auto* face = static_cast<Face*>(reinterpret_cast<Class*>(kSomewhere));
    return {&id, reinterpret_cast<uintptr_t>(face) - kSomewhere, kMapSimple};
}
constexpr InterfaceMapEntry kNoMoreFaces = {nullptr, 0, kMapEnd};

// An object with its counter. Together with an outer object it looks like one object: the outer one's count and
// interfaces come first. The outer object holds this one by GetOwnUnknown, and ends it by releasing that.
template <class T>
class CZDComObject final : public T {
public:
    template <class... Arguments>
    explicit CZDComObject(Arguments&&... arguments) : T(std::forward<Arguments>(arguments)...) {}
    void SetOuter(IUnknown* outer) { m_outer = outer; }  // borrowed
    IUnknown* GetOwnUnknown() { return &m_own; }

    HResult QueryInterface(const InterfaceId& id, void** out) override {
        if (!out) return kHResultNullPointer;
        if (!m_outer) return m_own.QueryInterface(id, out);
        const HResult result = m_outer->QueryInterface(id, out);
        return result >= 0 || IsIUnknownId(id) ? result : QueryOwn(id, out);
    }
    uint32_t AddRef() override { return m_outer ? m_outer->AddRef() : m_own.AddRef(); }
    uint32_t Release() override { return m_outer ? m_outer->Release() : m_own.Release(); }

private:
    class Own final : public IUnknown {
    public:
        explicit Own(CZDComObject* object) : m_object(object) {}
        HResult QueryInterface(const InterfaceId& id, void** out) override {
            if (!out) return kHResultNullPointer;
            if (!IsIUnknownId(id)) return m_object->QueryOwn(id, out);
            *out = static_cast<IUnknown*>(this);
            AddRef();
            return kHResultOK;
        }
        uint32_t AddRef() override {
            const uint32_t count = __atomic_add_fetch(&m_count, 1, __ATOMIC_RELAXED);
            if (!count) std::abort();
            return count;
        }
        uint32_t Release() override {
            const uint32_t count = __atomic_sub_fetch(&m_count, 1, __ATOMIC_ACQ_REL);
            if (count == UINT32_MAX) std::abort();
            if (count) return count;
            m_count = 1;  // so that references which come and go during the end don't end the object again
            if constexpr (requires { T::End(m_object); })
                T::End(m_object);
            else
                delete m_object;
            return 0;
        }

    private:
        CZDComObject* m_object;
        uint32_t m_count = 0;
    };
    HResult QueryOwn(const InterfaceId& id, void** out) {
        return QueryInterfaceFromMap(static_cast<T*>(this), T::GetInterfaceMap(), id, out);
    }

    Own m_own{this};
    IUnknown* m_outer = nullptr;
};

template <class T, class... Arguments>
CZDComObject<T>* NewComObject(Arguments&&... arguments) {
    auto* object = new CZDComObject<T>(std::forward<Arguments>(arguments)...);
    object->AddRef();
    return object;
}

// Asks an object for an interface; null when it has none.
template <class Interface, class Object>
Interface* QueryFor(Object* object, const InterfaceId& id) {
    void* found = nullptr;
    return object && object->QueryInterface(id, &found) >= 0 ? static_cast<Interface*>(found) : nullptr;
}
