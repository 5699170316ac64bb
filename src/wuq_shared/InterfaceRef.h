// Holds a reference to an interface, and releases it at the end.
#pragma once

template <class Interface>
class InterfaceRef {
public:
    explicit InterfaceRef(Interface* object = nullptr) : m_object(object) {}  // takes over the caller's reference
    static InterfaceRef Share(Interface* object) {                            // adds a reference of its own
        if (object) object->AddRef();
        return InterfaceRef(object);
    }
    InterfaceRef(InterfaceRef&& other) noexcept : m_object(other.Detach()) {}
    InterfaceRef& operator=(InterfaceRef&& other) noexcept {
        if (this != &other) Reset(other.Detach());
        return *this;
    }
    ~InterfaceRef() { Reset(); }

    Interface* Get() const { return m_object; }
    Interface* operator->() const { return m_object; }
    explicit operator bool() const { return m_object != nullptr; }
    Interface** Var() { return &m_object; }  // for functions that return an interface; only while this one is null
    Interface* Detach() {                    // the caller owns the reference from now on
        Interface* object = m_object;
        m_object = nullptr;
        return object;
    }
    void Reset(Interface* object = nullptr) {
        Interface* old = m_object;
        m_object = object;
        if (old) old->Release();
    }

private:
    Interface* m_object;
};
