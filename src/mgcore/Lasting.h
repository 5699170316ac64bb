// An object that stays until the process has gone, as threads may use it to the last. It needs no memory of the heap:
// who frees what a failure has left, perhaps for want of memory, may be the first to ask for it.
//
//     static Lasting<std::map<int, Thing>> things;
//     return *things;
#pragma once

template <class T>
class Lasting {
public:
    Lasting() : m_object() {}
    ~Lasting() {}
    Lasting(const Lasting&) = delete;
    Lasting& operator=(const Lasting&) = delete;
    T& operator*() { return m_object; }

private:
    union {
        T m_object;
    };
};
