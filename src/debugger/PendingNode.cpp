// The flat form, big-endian: 0 the 14 words | 56 i32 length of the call chain | 60 its pairs, 8 bytes each
#include "debugger/PendingNode.h"

#include <memory>

#include "mgcore/BinData.h"

// The fixed part is 14 words of 4 bytes and the length of the chain, 56 + 4 bytes.
static constexpr size_t kFixedSize = 60, kPairSize = 8;
// Lets loops go through the words without naming them. Their order in Words is thus the order of
// the flat form, and moving a member changes the format.
struct Array {  // the same words as an array
    uint32_t all[14];
};
static_assert(sizeof(PendingNode::Words) == sizeof(Array) && sizeof(Array) == kFixedSize - 4);

// A single node, or one whose end is 0, ends at first + 1. With first 5 and end 8, rangeEnd is 8;
// with kNodeKind2 it is 0 and kind2End is 8 instead. kNodeKind0 sets nodeIdx to 0, but firstIdx
// stays 5. Its priority concerns only nodeKind: if both flags are set, kind2End is still filled.
PendingNode::PendingNode(void* o, uint32_t qeIndex, uint32_t modeBits, uint32_t debugFlags, uint32_t reportedEnd,
                         const NodeDebugDesc& node, uint32_t callerId, uint32_t callerNodeIdx)
    : owner(o) {
    const bool kind2 = node.flags & kNodeKind2, kind0 = node.flags & kNodeKind0, single = node.flags & kNodeSingle;
    const uint32_t next = node.first + 1, end = single || !node.end ? next : node.end;
    words = {
        .qeIndex = qeIndex,
        .rangeEnd = kind2 ? 0 : end,
        .nodeIdx = kind0 ? 0 : node.first,
        .reportedEnd = reportedEnd,
        .modeBits = modeBits,
        .nodeCode = node.code,
        .nodeId = node.flags & kNodeIdMask,
        .firstIdx = node.first,
        .debugFlags = debugFlags,
        .nodeKind = kind0   ? 0u
                    : kind2 ? 2u
                            : 1u,
        .kind2End = kind2 ? end : 0,
        .singleEnd = single ? next : 0,
        .callerId = callerId,
        .callerNodeIdx = callerNodeIdx,
    };
}

uint32_t PendingNode::Release() {
    // The result of the decrement itself decides, so only one of several threads sees 0. It is
    // kept in a local variable, since the members are gone after the deletion.
    const uint32_t left = --m_references;
    if (!left) delete this;
    return left;
}

uint32_t PendingNode::FlatSize() const {
    return static_cast<uint32_t>(kFixedSize + kPairSize * callChain.size());
}

// The buffer needs room for FlatSize() bytes; a chain of two calls makes 76.
uint8_t* PendingNode::Flatten(uint8_t* buffer) const {
    StaticOutputBuf bytes(buffer, FlatSize());
    BinDataWriter out(&bytes, GetSwappingEndianizer());
    for (const uint32_t word : __builtin_bit_cast(Array, words).all) out.Write(word);
    out.Write(static_cast<uint32_t>(callChain.size()));
    for (const auto& [vi, node] : callChain) {
        out.Write(vi);
        out.Write(node);
    }
    return buffer + FlatSize();
}

PendingNode* PendingNode::Unflatten(void* owner, const uint8_t* bytes, size_t size, int32_t* bytesRead) {
    if (bytesRead) *bytesRead = 0;
    if (size < kFixedSize) return nullptr;
    MemInputBuf buffer(bytes, size);
    BinDataReader in(&buffer, GetSwappingEndianizer());
    std::unique_ptr<PendingNode> node(new PendingNode(owner));
    Array words;
    for (uint32_t& word : words.all) word = in.Read<uint32_t>();
    node->words = __builtin_bit_cast(Words, words);
    const int32_t count = in.Read<int32_t>();
    // Checked before anything is added, so a wrong count can't cause a huge allocation, and with a
    // division, since a product could overflow. 76 bytes allow (76 - 60) / 8 = 2 pairs. A negative
    // count passes as an empty chain.
    if (count > 0 && static_cast<size_t>(count) > (size - kFixedSize) / kPairSize) return nullptr;
    for (int32_t i = 0; i < count; i++) {
        // Read in a statement of its own, because the order in which arguments are evaluated isn't
        // fixed.
        const uint32_t vi = in.Read<uint32_t>();
        node->callChain.emplace_back(vi, in.Read<uint32_t>());
    }
    if (bytesRead) *bytesRead = static_cast<int32_t>(buffer.Position());
    return node.release();
}

void WritePendingNode(BinDataWriter& out, const PendingNode& node) {
    std::vector<uint8_t> bytes(node.FlatSize());
    node.Flatten(bytes.data());
    out.WriteBytes(bytes.data(), bytes.size());
}
PendingNodeRef ReadPendingNode(BinDataReader& in) {
    InputBuf& buffer = *in.GetInputBuf();
    MgErr err = kErrNone;
    const size_t left = buffer.BytesLeft();
    // The length of a record is known only after its chain has been read, so Unflatten gets all
    // the bytes that are left. Afterwards the reader moves on by those that were used, or by 0
    // after a failure.
    const uint8_t* const bytes = in.Status() ? nullptr : buffer.GetBytes(left, &err, nullptr, true);
    int32_t size = 0;
    PendingNodeRef node = bytes ? PendingNode::Unflatten(nullptr, bytes, left, &size) : nullptr;
    in.ReadBytes(nullptr, static_cast<size_t>(size));
    return node;
}

int32_t PendingNodeUnflattenInto(const uint8_t* bytes, size_t size, void* owner, PendingNode** variable) {
    int32_t bytesRead;
    PendingNode* node = PendingNode::Unflatten(owner, bytes, size, &bytesRead);
    if (!node) return 0;
    // The new record gets its reference before the old one is released. The variable must be null
    // or own a reference.
    node->AddRef();
    if (*variable) (*variable)->Release();
    *variable = node;
    return bytesRead;
}
