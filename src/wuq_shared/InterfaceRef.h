// Holds one reference to an interface, and gives it back at the end.
#pragma once

template <class Interface>
class InterfaceRef {
public:
    explicit InterfaceRef(Interface* object = nullptr) : m_object(object) {}  // takes the caller's reference
    static InterfaceRef Share(Interface* object) {                            // takes one of its own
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
    Interface** Var() { return &m_object; }  // for functions that answer an interface; only while it holds none
    Interface* Detach() {                    // the reference is the caller's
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
