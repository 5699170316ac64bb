// Reads values from data that may not be aligned.
#pragma once
#include <cstring>

template <class T>
T Load(const void* data) {
    T value;
    std::memcpy(&value, data, sizeof value);
    return value;
}
inline const unsigned char* At(const void* data, unsigned long offset) {
    return static_cast<const unsigned char*>(data) + offset;
}
