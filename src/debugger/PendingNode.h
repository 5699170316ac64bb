// A node that waits to run while its VI is stepped or its execution shown. The debugger's queue holds these, and they
// travel between a debugging host and its target.
#pragma once
#include <atomic>
#include <cstddef>
#include <utility>
#include <vector>

#include "mgcore/MgTypes.h"

class BinDataReader;
class BinDataWriter;

// What the compiled code says about a node. Only the named words are read.
struct NodeDebugDesc {
    uint32_t unused[3];
    uint32_t code;
    uint32_t flags;  // kNodeKind2, kNodeKind0, kNodeSingle, and the node's identifier in the other bits
    uint32_t first;  // index of the first node
    uint32_t end;    // behind the last one; 0 means first + 1
};
static_assert(offsetof(NodeDebugDesc, code) == 12);

enum : uint32_t {
    kNodeKind2 = 0x80000000,
    kNodeKind0 = 0x40000000,  // counts before kNodeKind2
    kNodeSingle = 0x20000000,
    kNodeIdMask = 0x1FFFFFFF,
    kNodeReport = 2,  // of debugFlags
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
        uint32_t callerId;  // 0 without a caller, as the next
        uint32_t callerNodeIdx;
    };

    PendingNode(void* owner, uint32_t qeIndex, uint32_t modeBits, uint32_t debugFlags, uint32_t reportedEnd,
                const NodeDebugDesc& node, uint32_t callerId, uint32_t callerNodeIdx);
    virtual ~PendingNode() = default;
    PendingNode(const PendingNode&) = delete;
    PendingNode& operator=(const PendingNode&) = delete;

    virtual void AddRef() { m_references++; }  // a new one has no reference
    virtual uint32_t Release();                // the last one deletes it

    uint32_t FlatSize() const;
    uint8_t* Flatten(uint8_t* buffer) const;  // returns the end of what it wrote
    // A new record without a reference, or null for bytes that hold none. bytesRead may be null.
    static PendingNode* Unflatten(void* owner, const uint8_t* bytes, size_t size, int32_t* bytesRead);
    void ClearReportBit() { words.debugFlags &= ~kNodeReport; }

    void* const owner;  // the creator's; does not travel
    Words words{};
    std::vector<std::pair<uint32_t, uint32_t>> callChain;  // VI and node index; the immediate caller comes first

private:
    explicit PendingNode(void* o) : owner(o) {}
    std::atomic<uint32_t> m_references{0};
};

class PendingNodeRef {  // one of the references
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
PendingNodeRef ReadPendingNode(BinDataReader& in);  // null for bytes that hold none

// Puts a record with one reference into the variable and releases the one it held. Returns the bytes read; 0 when they
// hold no record, and then the variable stays as it is.
int32_t PendingNodeUnflattenInto(const uint8_t* bytes, size_t size, void* owner, PendingNode** variable);
