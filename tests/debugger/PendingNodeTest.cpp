/*
 * Tests PendingNode, the counted record of a node that waits in the debugger. Its constructor
 * splits a packed description into words, Flatten writes these and the call chain as bytes, and
 * PendingNodeUnflattenInto makes a new record from them and puts it into the caller's variable.
 * The last two tests feed it short, false and damaged bytes, which must be refused or give a
 * record that can be flattened again.
 */
#include "debugger/PendingNode.h"

#include <cstring>
#include <string>
#include "Fuzz.h"

namespace {

class Counted final : public PendingNode {
public:
    // The distinct numbers would show a word that lands in the wrong place.
    explicit Counted(bool* gone) : PendingNode(nullptr, 1, 2, 3, 4, {{}, 5, 6, 7, 8}, 9, 10), m_gone(gone) {}
    ~Counted() override { *m_gone = true; }

private:
    bool* m_gone;
};

TEST(PendingNodeTest, ReadsTheNodesDescription) {
    const struct {
        uint32_t flags, end;
        uint32_t kind, nodeIdx, rangeEnd, kind2End, singleEnd, id;
    } cases[] = {
        {0x40000005, 0, 0, 0, 8, 0, 0, 5},
        {0xA0000000, 12, 2, 7, 0, 8, 8, 0},
        {0, 12, 1, 7, 12, 0, 0, 0},
        {0xC0000001, 12, 0, 0, 0, 12, 0, 1},
    };
    for (const auto& c : cases) {
        const PendingNode node(nullptr, 0, 0, 0, 0, {{}, 0, c.flags, 7, c.end}, 0, 0);
        EXPECT_EQ(c.kind, node.words.nodeKind) << c.flags;
        EXPECT_EQ(c.nodeIdx, node.words.nodeIdx) << c.flags;
        EXPECT_EQ(c.rangeEnd, node.words.rangeEnd) << c.flags;
        EXPECT_EQ(c.kind2End, node.words.kind2End) << c.flags;
        EXPECT_EQ(c.singleEnd, node.words.singleEnd) << c.flags;
        EXPECT_EQ(c.id, node.words.nodeId) << c.flags;
        EXPECT_EQ(7u, node.words.firstIdx);
    }
}

TEST(PendingNodeTest, TravelsInItsFlatForm) {
    bool gone = false;
    PendingNode* variable = new Counted(&gone);
    // This is the one reference, so replacing the record in the variable must destroy it.
    variable->AddRef();
    variable->callChain = {{0x01020304, 2}, {3, 4}, {5, 6}};
    // 56 bytes of words, 4 for the count and 8 for each of three chain entries make 84.
    ASSERT_EQ(84u, variable->FlatSize());
    std::vector<uint8_t> bytes(84);
    EXPECT_EQ(bytes.data() + 84, variable->Flatten(bytes.data()));
    // Numbers are written with the high byte first. The count is at offset 56, and the chain
    // follows it.
    EXPECT_EQ(0, memcmp("\0\0\0\1", &bytes[0], 4));
    EXPECT_EQ(0, memcmp("\0\0\0\3\1\2\3\4\0\0\0\2", &bytes[56], 12));
    // Copies are needed because the record they come from is gone after the next call.
    const PendingNode::Words words = variable->words;
    const auto chain = variable->callChain;
    int owner;
    EXPECT_EQ(84, PendingNodeUnflattenInto(bytes.data(), bytes.size(), &owner, &variable));
    EXPECT_TRUE(gone) << "the record that the variable held";
    EXPECT_EQ(0, memcmp(&words, &variable->words, sizeof words));
    EXPECT_EQ(chain, variable->callChain);
    EXPECT_EQ(&owner, variable->owner);
    variable->ClearReportBit();
    EXPECT_EQ(1u, variable->words.debugFlags);
    EXPECT_EQ(0u, variable->Release());
}

TEST(PendingNodeTest, CountsStayWithinWhatWasReceived) {
    // A record needs 60 bytes, plus 8 for each entry: a count of 1 fails with 67 and passes with
    // 68. A negative count is read as none. For 0x7FFFFFFF, eight times the count would wrap to -8
    // in 32 bits and seem to fit, so it must be refused.
    const struct {
        size_t size;
        const char* count;
        int32_t expected;
    } cases[] = {
        {59, "\0\0\0\0", 0}, {60, "\0\0\0\0", 60}, {60, "\xFF\xFF\xFF\xFF", 60}, {60, "\0\0\0\1", 0},
        {67, "\0\0\0\1", 0}, {68, "\0\0\0\1", 68}, {84, "\x7F\xFF\xFF\xFF", 0},
    };
    for (const auto& c : cases) {
        std::vector<uint8_t> bytes(c.size);
        // With 59 bytes only three of the count are there to be filled.
        memcpy(&bytes[56], c.count, std::min<size_t>(4, c.size - 56));
        PendingNode* node = nullptr;
        EXPECT_EQ(c.expected, PendingNodeUnflattenInto(bytes.data(), bytes.size(), nullptr, &node)) << c.size;
        EXPECT_EQ(c.expected != 0, node != nullptr);
        if (node) node->Release();
    }
}

TEST(PendingNodeTest, FuzzedBytesStayWithinTheirEnd) {
    bool gone = false;
    PendingNode* const node = new Counted(&gone);
    node->AddRef();
    node->callChain = {{0x01020304, 2}, {3, 4}, {5, 6}};
    std::string sound(node->FlatSize(), '\0');
    node->Flatten(reinterpret_cast<uint8_t*>(sound.data()));
    node->Release();
    Fuzz(3000, [&](FuzzRandom& random) {
        const std::string text = Damaged(sound, random);
        // The vector ends exactly where the data does, so a memory checker can notice a read
        // beyond it.
        const std::vector<uint8_t> bytes(text.begin(), text.end() - ptrdiff_t(random() % 8));
        PendingNode* read = nullptr;
        if (!PendingNodeUnflattenInto(bytes.data(), bytes.size(), nullptr, &read)) return;
        // Whatever was accepted must fill exactly the size it claims.
        std::vector<uint8_t> again(read->FlatSize());
        EXPECT_EQ(again.data() + again.size(), read->Flatten(again.data()));
        read->Release();
    });
}

}  // namespace
