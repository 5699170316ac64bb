/*
 * Runs actions on a panel object through HeapDoitEx and checks what surrounds them: the
 * transaction flags, the refusal of nested requests, the current event context and the breadcrumb
 * reports. Each test puts its behaviour into Actor::s_doit, and Do builds a path to the actor in a
 * fresh context and sends the action along it. The actions may throw, or remove the panel or the
 * whole VI while the request is still under way. A last test looks at the contexts alone, without
 * a panel.
 */
#include "actions/Requests.h"

#include <cstring>
#include <functional>
#include <memory>
#include <stdexcept>

#include "DebugCapture.h"
#include "actions/PanelClick.h"
#include "heapobjs/DoitPaths.h"
#include "heapobjs/EventContexts.h"
#include "mgcore/BreadCrumbs.h"
#include "mgcore/StringOutput.h"
#include "qxrt/Threads.h"
#include "undo/Transactions.h"
#include "vi/VIFactory.h"

namespace {

// Does what the test says.
struct Actor final : DDO {
    static inline std::function<uint32_t(Actor& self, uint32_t action)> s_doit;
    uint32_t Doit(DoitStep at, uint32_t action, ActionRecord&) override {
        EXPECT_EQ(this, at->object);
        return s_doit(*this, action);
    }
};
constexpr int32_t kActorClass = 398;
HeapClassRegistration<Actor> gActorClass(kActorClass, "Actor", kDDOClass, "DDO ");

struct RequestsTest : testing::Test {
    // The lambdas capture the test by reference, so none may outlive it in the static.
    void TearDown() override { Actor::s_doit = nullptr; }
    uint32_t Do(uint32_t action = kButtonAction) {
        // The path is built in the current context, so this one must exist before ObjBuildDoitPath
        // and last until HeapDoitEx returns.
        NewDoEventContext context;
        EXPECT_TRUE(ObjBuildDoitPath(actor));
        ActionRecord record;
        return HeapDoitEx(actor->heap, context.First(), action, record);
    }
    // Reads both flags from the VI, so it can't be asked once a test has let go of vi.
    bool IsAtRest() const { return !(vi->flags3 & vi3InTransaction) && !(vi->flags7 & vi7ObjOperation); }

    std::unique_ptr<VirtualInstrument> vi{CreateVI(kStandardVI, {}, nullptr)};
    Actor* actor = AddToPane<Actor>(MakePanel(*vi), kActorClass, {10, 10, 20, 20});
};

TEST_F(RequestsTest, AnActionReachesItsObjectWithinATransaction) {
    Actor::s_doit = [&](Actor&, uint32_t action) {
        EXPECT_EQ(kButtonAction, action);
        EXPECT_TRUE(vi->flags3 & vi3InTransaction);
        return uint32_t{kReplyTrackOn};
    };
    EXPECT_EQ(kReplyTrackOn, Do());
    EXPECT_TRUE(IsAtRest());
    // Calling an empty std::function throws, so the 0 below also shows that kNoCallAction doesn't
    // get to the object.
    Actor::s_doit = nullptr;
    EXPECT_EQ(0u, Do(kNoCallAction));
}

TEST_F(RequestsTest, RequestsWithinOneAreRefusedUnlessTheyAreAllowed) {
    int32_t inner = 0;
    Actor::s_doit = [&](Actor&, uint32_t action) -> uint32_t {
        // The inner request answers kReplyFailed too, the same as a refusal, so it is the counter
        // that tells whether it got through.
        if (action == kButtonAction) return inner++, uint32_t{kReplyFailed};
        DebugCapture messages;
        EXPECT_EQ(kReplyFailed, Do());
        EXPECT_TRUE(messages.Has(kDWarnInternal, "invalid nested transaction"));
        EXPECT_EQ(0, inner);
        EXPECT_EQ(1u, SuppressTransactions(vi.get()));
        // The suppression is a switch and not a count: the second call changes nothing and answers
        // 0, and a single end is enough to undo both.
        EXPECT_EQ(0u, SuppressTransactions(vi.get()));
        EXPECT_EQ(kReplyFailed, Do());
        EXPECT_EQ(1u, EndSuppressTransactions(vi.get()));
        EXPECT_EQ(0u, EndSuppressTransactions(vi.get()));
        return 0;
    };
    EXPECT_EQ(0u, Do(kWheelAction));
    EXPECT_EQ(1, inner);
    EXPECT_TRUE(IsAtRest());
}

TEST_F(RequestsTest, APanelSurvivesWhatItsActionsDo) {
    Actor::s_doit = [](Actor&, uint32_t) -> uint32_t { throw std::runtime_error("no"); };
    EXPECT_THROW(Do(), std::runtime_error);
    EXPECT_TRUE(IsAtRest());
    EXPECT_FALSE(CurrentDoEventContext());

    // The action removes the very panel that it runs on, and its reply must still come back.
    Actor::s_doit = [&](Actor&, uint32_t) -> uint32_t { return vi->SetFPHeap(nullptr), uint32_t{kReplyValueChanged}; };
    EXPECT_EQ(kReplyValueChanged, Do());
    // The old actor went with its heap, so the pointer must be replaced before the next Do.
    actor = AddToPane<Actor>(MakePanel(*vi), kActorClass, {});
    Actor::s_doit = [](Actor&, uint32_t) { return 0u; };
    EXPECT_EQ(0u, Do()) << "the VI's next panel takes requests";

    // Here the VI itself goes. Nothing after this may look at vi, which is why IsAtRest isn't
    // asked.
    Actor::s_doit = [&](Actor&, uint32_t) -> uint32_t { return vi.reset(), 0; };
    EXPECT_EQ(0u, Do());
}

TEST_F(RequestsTest, ReportsSayWhichRequestWasUnderWay) {
    struct Lines final : StringOutputBase {
        void Open(int32_t) override {}
        void VPrintData(const char* format, va_list args) override {
            char line[256];
            // One byte is held back for the terminator, which goes to the index that SPrintfv
            // returns as the length.
            line[SPrintfv(line, sizeof line - 1, format, int32_t(std::strlen(format)), args)] = 0;
            text += line;
        }
        std::string text;
    } lines;
    ThRegisterStartUpThread();
    Actor::s_doit = [&](Actor&, uint32_t) -> uint32_t {
        DumpBreadCrumbs(lines);
        vi->SetFPHeap(nullptr);
        // The request is still running, but its heap has gone, so the report may name the action
        // and no longer the VI or the class.
        DumpBreadCrumbs(lines);
        return 0;
    };
    Do();
    EXPECT_NE(lines.text.npos, lines.text.find("GoDoit: VI \"\" (NULL), HeapClass \"FPHP\", Act 80, \n")) << lines.text;
    EXPECT_NE(lines.text.npos, lines.text.find("GoDoit: Act 80, on what has gone\n")) << lines.text;
}

TEST(EventContextsTest, EachEventHasAPathOfItsOwn) {
    EXPECT_FALSE(CurrentDoEventContext());
    NewDoEventContext outer;
    DoitStep at = outer.First();
    // Twice as many steps are written as there is room for. Next gives an empty step after the
    // last one, and InitDoitRec must put up with it.
    for (int32_t i = 0; i < 2 * kMostDoitSteps; i++, at = at.Next()) InitDoitRec(at, nullptr, 1, 0, i);
    EXPECT_FALSE(at);
    EXPECT_EQ(0, DoEventContextSlotsLeft(at));
    {
        NewDoEventContext inner;
        EXPECT_EQ(inner.First(), CurrentDoEventContext());
        EXPECT_EQ(0u, inner.First()->kind);
        EXPECT_EQ(kMostDoitSteps, DoEventContextSlotsLeft(inner.First()));
    }
    EXPECT_EQ(outer.First(), CurrentDoEventContext());
    int32_t steps = 0;
    // The indices must run from 0 without a gap up to kMostDoitSteps, so neither the surplus
    // writes nor the inner context has touched this path.
    for (DoitStep one = outer.First(); one && one->kind; one = one.Peek()) EXPECT_EQ(steps++, one->index);
    EXPECT_EQ(kMostDoitSteps, steps);
}

}  // namespace
