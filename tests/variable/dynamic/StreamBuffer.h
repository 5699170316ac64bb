#pragma once
#include "variable/StreamConverters.h"

// An element of a network stream, as bytes in a string or a vector.
template <class Bytes>
class StreamBuffer final : public zd::nwstreams::ElementBuffer {
public:
    uint32_t GetSize() const override { return static_cast<uint32_t>(bytes.size()); }
    MgErr Resize(uint32_t size) override {
        bytes.resize(size);
        return kErrNone;
    }
    uint8_t* GetWritableData() override { return reinterpret_cast<uint8_t*>(bytes.data()); }
    const uint8_t* GetData() const override { return reinterpret_cast<const uint8_t*>(bytes.data()); }
    Bytes bytes;
};
