/*
 * Tests what NewVICore builds for each kind of VI, how the single clipboard VI lives, and what is
 * left after a creation that fails. The VIs are made inside a started execution system and a test
 * context, and their identities are interned from a name and that context. A VI is looked for
 * through the set and the lists as well as through its pointer, so that leftovers show.
 */
#include "vi/NewVI.h"

#include <memory>

#include "DebugCapture.h"
#include "context/Contexts.h"
#include "execsys/DataSpace.h"
#include "execsys/Programs.h"
#include "heapobjs/OHExtension.h"
#include "heapobjs/SuperCluster.h"
#include "linker/VILinkObj.h"
#include "tdcore/QualifiedName.h"
#include "vi/VI.h"
#include "vi/VIDisposal.h"
#include "vi/VISet.h"

namespace {

LinkIdentity Named(const char* text, uint64_t context) {
    QualifiedName name;
    EXPECT_EQ(0, name.SetFromString(text));
    return LinkIdentity::Intern(name, context, nullptr);
}

struct NewVIThreadTest : ExecSystemThreadTest {
    NewVIThreadTest() { Start(); }
    TestContext context;
};

TEST_F(NewVIThreadTest, EachKindHasWhatItNeeds) {
    const struct {
        uint16_t kind;
        bool hasPanel, isLinked, isInSet, hasMemory;
    } cases[] = {{kDialogVI, true, false, false, true},   {kProbeVI, true, true, false, false},
                 {kStandardVI, true, true, true, false},  {kClipboardVI, true, true, false, true},
                 {kControlVI, true, true, true, false},   {kHierarchyVI, true, false, false, true},
                 {kPxCallerVI, false, true, true, false}, {kPxCalleeVI, false, true, true, false}};
    // Each round's VI is owned by a unique_ptr and goes before the next is made, so all kinds can
    // use the name New.vi in turn. Two alive at once could clash, as the last test shows for
    // standard VIs.
    for (const auto& c : cases) {
        SCOPED_TRACE(c.kind);
        const LinkIdentity name = Named("New.vi", context);
        const std::unique_ptr<VirtualInstrument> vi(NewVICore(c.kind, name));
        ASSERT_TRUE(vi);
        EXPECT_EQ(c.kind, vi->GetKind());
        EXPECT_EQ(1u, vi->GetExecState());
        EXPECT_EQ(c.hasPanel, vi->GetFPHeap() != nullptr);
        EXPECT_EQ(c.isLinked, vi->linkObj != nullptr);
        EXPECT_EQ(c.isInSet, IsValidVI(vi.get()));
        EXPECT_EQ(c.hasMemory, vi->Execution().DataBlock() != nullptr);
        // The two Px kinds have no panel heap, so there is no root to look at.
        if (c.hasPanel) {
            const auto* const root = HeapExtension(vi->GetFPHeap())->root;
            // This has to stop the test on failure, because the cast below relies on the class of
            // the root.
            ASSERT_TRUE(ObjIsKindOf(root, kFrontPanelClass));
            EXPECT_TRUE(static_cast<const SuperCluster*>(root)->GetPane());
        }
    }
}

TEST_F(NewVIThreadTest, ThereIsOneClipboard) {
    const auto list = [](uint64_t its) {
        std::vector<VirtualInstrument*> all;
        EXPECT_EQ(0, ListSpecialVIs(its, &all));
        return all;
    };
    EXPECT_TRUE(list(0).empty());
    VirtualInstrument* const clipboard = CreateClipboardVI();
    ASSERT_TRUE(clipboard);
    EXPECT_EQ(clipboard, CreateClipboardVI());
    // The clipboard is listed under context 0 and not under the test's own context, so cleaning up
    // that context below must leave it alone.
    EXPECT_EQ(std::vector{clipboard}, list(0));
    EXPECT_TRUE(list(context).empty());
    CleanUpTestSet(context);
    EXPECT_EQ(std::vector{clipboard}, list(0));
    DisposeClipboardVI();
    EXPECT_TRUE(list(0).empty());
    // Disposing of it again, when there is none, has to be harmless.
    DisposeClipboardVI();
    DebugCapture messages;
    EXPECT_EQ(42, ListSpecialVIs(0, nullptr));
}

TEST_F(NewVIThreadTest, NothingStaysOfOneThatFails) {
    DebugCapture messages;
    EXPECT_FALSE(NewVICore(kSubSystemVI, Named("a", context)));
    EXPECT_TRUE(messages.Has(kDWarnInternal, "Bad VI type passed to NewVICore"));
    // The refused kind used the same name and context. That this succeeds shows that the failure
    // didn't leave the name taken.
    const std::unique_ptr<VirtualInstrument> first(NewVICore(kStandardVI, Named("a", context)));
    ASSERT_TRUE(first);
    EXPECT_FALSE(NewVICore(kStandardVI, Named("a", context))) << "there is one of that name";
    // The refused second VI must not replace or remove the entry of the first.
    EXPECT_EQ(first.get(), FindVIByIdentity(Named("a", context)));
}

}  // namespace
