// A call stack as return addresses, captured without the memory manager; symbols are looked up only for a report.
#pragma once
#include "mgcore/MgTypes.h"

class StackDecoderImp;

class StackChain {
public:
    virtual ~StackChain() = default;
    uint64_t Record(int32_t skip);                   // the caller's stack less skip frames; the number of addresses kept
    virtual StackDecoderImp* MakeDecoder() const;    // owned by the caller
    virtual void** Addresses() = 0;
    virtual uint64_t Capacity() const = 0;
    uint64_t Count() const { return m_count; }

protected:
    uint64_t m_count = 0;
};

template <int N>
class StackChainFS final : public StackChain {
public:
    void** Addresses() override { return m_addresses; }
    uint64_t Capacity() const override { return N; }

private:
    void* m_addresses[N] = {};
};
