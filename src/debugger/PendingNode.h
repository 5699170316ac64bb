// A node that waits to run while its VI is single-stepped or its execution is shown. The debugger's queue contains
// these records, and they are sent between a debugging host and its target.
#pragma once
#include <atomic>
#include <cstddef>
#include <utility>
#include <vector>

#include "mgcore/MgTypes.h"

class BinDataReader;
class BinDataWriter;

// The compiled code's description of a node. The unused words are never read.
struct NodeDebugDesc {
    uint32_t unused[3];
    uint32_t code;
    uint32_t flags;  // kNodeKind2, kNodeKind0 and kNodeSingle; the other bits are the node's identifier
    uint32_t first;  // the index of the first node
    uint32_t end;    // the index behind the last node; 0 means first + 1
};
static_assert(offsetof(NodeDebugDesc, code) == 12);

enum : uint32_t {
    kNodeKind2 = 0x80000000,
    kNodeKind0 = 0x40000000,  // has priority over kNodeKind2
    kNodeSingle = 0x20000000,
    kNodeIdMask = 0x1FFFFFFF,
    kNodeReport = 2,  // a flag in debugFlags
};

// The order of the virtual functions is fixed.
class PendingNode {
public:
    struct Words {  // in the order of the flat form
        uint32_t qeIndex;
        uint32_t rangeEnd;
        uint32_t nodeIdx;
        uint32_t reportedEnd;
        uint32_t modeBits;
        uint32_t nodeCode;
        uint32_t nodeId;
        uint32_t firstIdx;
        uint32_t debugFlags;
        uint32_t nodeKind;
        uint32_t kind2End;
        uint32_t singleEnd;
        uint32_t callerId;  // 0 when there is no caller, like the next one
        uint32_t callerNodeIdx;
    };

    PendingNode(void* owner, uint32_t qeIndex, uint32_t modeBits, uint32_t debugFlags, uint32_t reportedEnd,
                const NodeDebugDesc& node, uint32_t callerId, uint32_t callerNodeIdx);
    virtual ~PendingNode() = default;
    PendingNode(const PendingNode&) = delete;
    PendingNode& operator=(const PendingNode&) = delete;

    virtual void AddRef() { m_references++; }  // a new record has no references
    virtual uint32_t Release();                // releasing the last reference deletes the record

    uint32_t FlatSize() const;
    uint8_t* Flatten(uint8_t* buffer) const;  // answers the end of the written bytes
    // Makes a new record without references. Null for invalid bytes. bytesRead may be null.
    static PendingNode* Unflatten(void* owner, const uint8_t* bytes, size_t size, int32_t* bytesRead);
    void ClearReportBit() { words.debugFlags &= ~kNodeReport; }

    void* const owner;  // set by the creator; not part of the flat form
    Words words{};
    // VI and node index of each call; the immediate caller comes first.
    std::vector<std::pair<uint32_t, uint32_t>> callChain;

private:
    explicit PendingNode(void* o) : owner(o) {}
    std::atomic<uint32_t> m_references{0};
};

class PendingNodeRef {  // holds a reference
public:
    PendingNodeRef(PendingNode* node = nullptr) : m_node(node) {
        if (node) node->AddRef();
    }
    PendingNodeRef(const PendingNodeRef& other) : PendingNodeRef(other.m_node) {}
    PendingNodeRef(PendingNodeRef&& other) noexcept : m_node(std::exchange(other.m_node, nullptr)) {}
    PendingNodeRef& operator=(PendingNodeRef other) noexcept {
        std::swap(m_node, other.m_node);
        return *this;
    }
    ~PendingNodeRef() {
        if (m_node) m_node->Release();
    }
    PendingNode* operator->() const { return m_node; }
    PendingNode& operator*() const { return *m_node; }
    explicit operator bool() const { return m_node; }
    bool operator==(const PendingNodeRef&) const = default;

private:
    PendingNode* m_node;
};

void WritePendingNode(BinDataWriter& out, const PendingNode& node);
PendingNodeRef ReadPendingNode(BinDataReader& in);  // null for invalid bytes

// Reads a record, and puts it into the variable with one reference. The old record is released. Answers the number of
// bytes; 0 for invalid ones, and then the variable is unchanged.
int32_t PendingNodeUnflattenInto(const uint8_t* bytes, size_t size, void* owner, PendingNode** variable);
