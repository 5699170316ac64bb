// Objects that must outlive every service: built by placement in static storage, and destroyed, newest first, when the
// memory manager stops. MGSingleton makes them.
#pragma once

class MGPlacementDeletor {
public:
    MGPlacementDeletor() = default;
    virtual ~MGPlacementDeletor() = default;
    MGPlacementDeletor(const MGPlacementDeletor&) = delete;
    MGPlacementDeletor& operator=(const MGPlacementDeletor&) = delete;

    static void Register(MGPlacementDeletor* deletor);  // takes ownership
    static void DeleteAll();

private:
    MGPlacementDeletor* m_next = nullptr;
};

// Destroys the object and clears the variable that holds it, so that the next use makes a new one.
template <class T>
class MGPlacementDelete final : public MGPlacementDeletor {
public:
    explicit MGPlacementDelete(T*& variable) : m_variable(variable) {}
    ~MGPlacementDelete() override {
        m_variable->~T();
        m_variable = nullptr;
    }

private:
    T*& m_variable;
};
