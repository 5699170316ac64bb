// A call stack as return addresses, captured without the memory manager; symbols are looked up only for a report.
#pragma once
#include "mgcore/MgTypes.h"

class StackChain {
public:
    virtual ~StackChain() = default;
    // Captures the caller's stack without skip frames, the innermost first. Answers the number of addresses.
    uint64_t Record(int32_t skip);
    uint64_t Count() const { return m_count; }
    virtual void** Addresses() = 0;
    virtual uint64_t Capacity() const = 0;
    void* const* Addresses() const { return const_cast<StackChain*>(this)->Addresses(); }

protected:
    uint64_t m_count = 0;
};

template <int N>
class StackChainFS final : public StackChain {
public:
    using StackChain::Addresses;
    void** Addresses() override { return m_addresses; }
    uint64_t Capacity() const override { return N; }

private:
    void* m_addresses[N] = {};
};

struct StackFrame {
    uint64_t address;
    uint64_t offset;  // the distance from the symbol's start
    char name[256];   // "<unknown>" without a symbol
};

// The frames of a chain in order, without those of the capture itself. Without symbols every frame is "<unknown>".
class StackFrameList {
public:
    StackFrameList() = default;
    StackFrameList(StackFrameList&& other) noexcept : m_frames(other.m_frames), m_count(other.m_count) {
        other.m_frames = nullptr;
        other.m_count = 0;
    }
    StackFrameList& operator=(StackFrameList&&) = delete;
    ~StackFrameList();
    const StackFrame* begin() const { return m_frames; }
    const StackFrame* end() const { return m_frames + m_count; }
    uint64_t Count() const { return m_count; }

private:
    friend StackFrameList DecodeStack(const StackChain& chain, bool withSymbols);
    StackFrame* m_frames = nullptr;
    uint64_t m_count = 0;
};
StackFrameList DecodeStack(const StackChain& chain, bool withSymbols);
