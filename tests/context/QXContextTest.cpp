/*
 * Follows a context from opening to its end: who keeps it, who is told of it and what its number
 * answers afterwards. Dropping the last reference marks a context as refusing references, and a
 * later turn of the main loop removes it, so tests call WMainLoop between the two states.
 * CloseNow, which TestContext uses, needs no such turn. Observers write what they hear into a
 * string, which makes the order of the news part of each comparison.
 */
#include "context/QXContext.h"

#include <gtest/gtest.h>

#include "ConfigFixture.h"
#include "DebugCapture.h"
#include "Texts.h"
#include "context/ContextParts.h"
#include "context/ContextService.h"
#include "context/Contexts.h"
#include "linker/VILinkObj.h"
#include "qxrt/Contexts.h"
#include "qxrt/Loading.h"
#include "vi/VISet.h"
#include "windows/MainLoop.h"

namespace {

class QXContextTest : public ConfigTest {
protected:
    // The context service is not acquired here, so no main context exists until the one test that
    // needs it brings the service up.
    QXContextTest() { EXPECT_EQ(0, GetMainLoopService()->Acquire()); }
    ~QXContextTest() override { GetMainLoopService()->Release(); }
};

// Writes each kind of news as a number and a blank, followed by the old name if there is one. The
// kind is noted before the observer acts on it, and closing comes last because the news may refer
// to the context.
struct Observer final : CntxtObserver {
    void Notify(const CntxtNotification& news) override {
        heard += std::to_string(news.kind) + " ";
        if (news.kind == removesAt) QXContext::Find(news.context)->RemoveACntxtObserver(removes, false);
        if (news.oldName) heard += *news.oldName + " ";
        if (news.kind == closesAt) QXContext::Find(news.context)->CloseNow();
    }
    std::string heard;
    uint32_t removesAt = 0, closesAt = 0;
    CntxtObserver* removes = nullptr;
};

TEST_F(QXContextTest, NumbersAreRefusedWhenTheContextHasGone) {
    MgErr err = -1;
    QXContext* const context = QXContext::Open(&err, "One");
    ASSERT_EQ(0, err);
    const uint64_t number = context->GetNumber();
    const uint32_t id = QXContextGetId(number);
    EXPECT_NE(0u, id);
    EXPECT_EQ(number, QXContextFromId(id));
    EXPECT_EQ(context, QXContext::Find(number));
    EXPECT_EQ(nullptr, QXContext::Open(&err, "One"));
    EXPECT_EQ(1426, err);
    EXPECT_EQ(nullptr, QXContext::Open(&err, ""));
    EXPECT_EQ(1420, err);

    EXPECT_EQ(0u, context->ReleaseRef());
    EXPECT_TRUE(context->RefusesReferences());
    // The count had reached zero, yet the object exists until the loop runs. A reference taken in
    // between cancels the removal, so the next turn leaves the context in place.
    context->AddRef();  // just in time
    WMainLoop(false);
    ASSERT_EQ(context, QXContext::Find(number));
    context->ReleaseRef();
    WMainLoop(false);
    EXPECT_EQ(nullptr, QXContext::Find(number));
    EXPECT_EQ(0u, QXContextFromId(id));
    EXPECT_EQ(0u, QXContextGetId(number));
    EXPECT_TRUE(QXContext::All().empty());
}

TEST_F(QXContextTest, FlagsThatContradictEachOther) {
    const struct {
        // Contradicting flags are cut down first, and the key follows from what is kept. Private
        // with user priority gets 0, while private alone, atomic alone and atomic with build get
        // 0xAAAAAAAA, 0xAAAAAAAB and 0xAAAAAAAC. The last two differ by the order in which they
        // are opened.
        uint32_t given, kept, searchKey;
    } cases[] = {
        {0, 0, 0},
        {kPrivateContext, kPrivateContext, 0xAAAAAAAA},
        {kPrivateButAllowSaveChanges, 0, 0},
        {kPrivateContext | kAtomicContext | kUserPriorityContext, kPrivateContext | kUserPriorityContext, 0},
        {kAtomicContext | kUserPriorityContext, 0, 0},
        {kApplyChanges_ReaderContext | kApplyChanges_NoParticipation, kApplyChanges_NoParticipation, 0},
        {kAtomicContext, kAtomicContext, 0xAAAAAAAB},
        {kAtomicContext | kBuildContext, kAtomicContext | kBuildContext, 0xAAAAAAAC},
    };
    const DebugCapture messages;
    std::vector<std::unique_ptr<TestContext>> open;
    for (const auto& c : cases) {
        open.push_back(std::make_unique<TestContext>(c.given));
        EXPECT_EQ(c.kept, GetContextFlags(*open.back())) << c.given;
        EXPECT_EQ(c.searchKey, ContextSearchKey(*open.back())) << c.given;
    }
    // Closes the seventh of the eight contexts, the atomic one with key 0xAAAAAAAB. Its key
    // becomes free, and the next atomic context gets it instead of a higher one.
    open.erase(open.end() - 2);
    EXPECT_EQ(0xAAAAAAABu, ContextSearchKey(TestContext(kAtomicContext)));
}

TEST_F(QXContextTest, ObserversHearWhatHappens) {
    Observer first, second;
    {
        const TestContext context;
        QXContext& it = *QXContext::Find(context);
        EXPECT_EQ(0, it.InstallACntxtObserver(&first));
        EXPECT_EQ(1, it.InstallACntxtObserver(&first));
        EXPECT_EQ(1, it.InstallACntxtObserver(nullptr));
        EXPECT_EQ(0, it.InstallACntxtObserver(&second));
        const std::string old = it.GetName();
        EXPECT_EQ(0, it.SetName("Another"));
        EXPECT_EQ("1 4 " + old + " ", first.heard);
        first.removesAt = 36;
        first.removes = &second;
        it.NotifyObservers(kContextMayClose);
        // The first observer removed this one during the same round, so the news did not reach it.
        // Being removed with false also left no "2 " in its text, unlike the removal further down.
        EXPECT_EQ("1 4 " + old + " ", second.heard);
        EXPECT_EQ(0, it.InstallACntxtObserver(&second));
        second.isSuspended = true;
        first.heard = second.heard = "";
        NotifyContext(context, kVIHasEnded, nullptr);
        EXPECT_EQ(0, it.RemoveACntxtObserver(&second));
        EXPECT_EQ(1, it.RemoveACntxtObserver(&second));
        // While suspended it missed the 21 that the first observer heard, but its own removal is
        // still told.
        EXPECT_EQ("2 ", second.heard);
    }
    EXPECT_EQ("21 3 ", first.heard);
}

TEST_F(QXContextTest, ApplicationsAreToldByTheirReferences) {
    const TestContext context;
    EXPECT_EQ(context->GetName(), StrOf(QXContextGetName(context)));
    EXPECT_EQ(nullptr, QXContextGetName(1));
    LStrHandle text = nullptr;
    int32_t value = 7;
    // The null result pointer is refused before the context is looked up: with a place for the
    // text, the same number gives 1424.
    EXPECT_EQ(1, TargetURL(1, nullptr));
    EXPECT_EQ(1424, TargetURL(1, &text));
    EXPECT_EQ(1424, TargetAppGetConfigSettings(1, FourCC("I32 "), ShortText("x"), &value));
    EXPECT_EQ(1, TargetAppSetConfigSettings(1, FourCC("I32 "), ShortText(""), &value, 0));
    EXPECT_EQ(1424, TargetAppSetConfigSettings(1, FourCC("I32 "), ShortText("x"), &value, 0));
    EXPECT_EQ(53, TargetGetPPSymbol());
    EXPECT_EQ(nullptr, QXContextGetTargetLibChain(1));
}

TEST_F(QXContextTest, MethodsUnderWayKeepThem) {
    MgErr err = -1;
    QXContext* const context = QXContext::Open(&err, "Called");
    const uint64_t number = context->GetNumber();
    EXPECT_TRUE(context->BeginMethod());
    // A method under way keeps the context alive even without references. Once references are
    // refused no new method may begin, but the one already begun must still end before the loop
    // can remove the context.
    context->ReleaseRef();
    WMainLoop(false);
    ASSERT_EQ(context, QXContext::Find(number));
    context->RefuseReferences();
    EXPECT_FALSE(context->BeginMethod());
    context->EndMethod();
    WMainLoop(false);
    EXPECT_EQ(nullptr, QXContext::Find(number));
}

TEST_F(QXContextTest, ObserversThatGoWithTheContextAreNotTold) {
    Observer first, second;
    {
        const TestContext context;
        context->InstallACntxtObserver(&first);
        context->InstallACntxtObserver(&second);
        first.removesAt = kContextGoes;
        first.removes = &second;
    }
    // The first observer hears 3 and removes the second within that round, so the second hears
    // only its installation.
    EXPECT_EQ("1 3 ", first.heard);
    EXPECT_EQ("1 ", second.heard);
}

TEST_F(QXContextTest, AnObserverMayCloseTheContext) {
    Observer first, second;
    MgErr err = -1;
    QXContext* const context = QXContext::Open(&err, "Brief");
    const uint64_t number = context->GetNumber();
    context->InstallACntxtObserver(&first);
    context->InstallACntxtObserver(&second);
    first.closesAt = kContextMayClose;
    // The context closes inside the first observer's Notify, while this call is still running on
    // it and the second observer has yet to be told.
    context->NotifyObservers(kContextMayClose);
    EXPECT_EQ(nullptr, QXContext::Find(number));
}

TEST_F(QXContextTest, SomeGoWithTheirLastProgram) {
    MgErr err = -1;
    QXContext* const context = QXContext::Open(&err, "Passing", kAutoReleaseWhenEmpty | kAutoReleaseNoMoreAppRefs);
    const uint64_t number = context->GetNumber();
    VirtualInstrument *one = NewTestVI("One.vi", number), *other = NewTestVI("Other.vi", number);
    EXPECT_EQ(0, TestSetInsert(*one));
    EXPECT_EQ(0, TestSetInsert(*other));
    EXPECT_TRUE(DisposeInstrument(*one));
    WMainLoop(false);
    ASSERT_EQ(context, QXContext::Find(number));
    EXPECT_TRUE(DisposeInstrument(*other));
    // Nobody called ReleaseRef: disposing of the last VI had that effect through the flags given
    // at opening. The first disposal changed nothing, as the other VI was still there.
    EXPECT_TRUE(context->RefusesReferences());
    WMainLoop(false);
    EXPECT_EQ(nullptr, QXContext::Find(number));
}

TEST_F(QXContextTest, TheServiceHasThoseOfTheEngine) {
    EXPECT_EQ(nullptr, GetMainContext());
    ASSERT_EQ(0, GetContextService()->Acquire());
    EXPECT_EQ("Main Application Instance", GetMainContext()->GetName());
    EXPECT_FALSE(GetMainContext()->IsPrivate());
    EXPECT_EQ("ZD.QX.Dialog", GetWellKnownContext(kDialogContext)->GetName());
    const uint64_t main = GetMainContext()->GetNumber(), editor = GetWellKnownContext(kEditorContext)->GetNumber();
    EXPECT_EQ(main, RouteMenuCommand(editor, 633, 0));
    EXPECT_EQ(editor, RouteMenuCommand(editor, 25, 0));
    EXPECT_EQ(main, RouteMenuCommand(editor, 0, 60));
    EXPECT_EQ("localhost", FindTargetOf(main)->GetName());
    EXPECT_TRUE(GetWellKnownContext(kCallVIContext)->IsPrivate());
    MgErr err = -1;
    // Without a reference being dropped, this context stays open until the service's release
    // closes it, which the final check on All confirms.
    QXContext::Open(&err, MakeUniqueContextName());  // whose opener forgets it
    VirtualInstrument* const vi = NewTestVI("Left.vi", GetMainContext()->GetNumber());
    EXPECT_EQ(0, TestSetInsert(*vi));
    ASSERT_TRUE(CreateVILinkObj(&err, *vi, kVILink, vi->Identity(), nullptr));
    EXPECT_EQ(vi, FindVIByName("Left.vi"));
    EXPECT_EQ(nullptr, FindVIByName("Other.vi"));
    GetContextService()->Release();
    EXPECT_EQ(nullptr, FindVIByName("Left.vi"));
    // The VI went with its context, so the old pointer may be asked about but not followed.
    EXPECT_FALSE(IsValidVI(vi));
    EXPECT_TRUE(QXContext::All().empty());
}

}  // namespace
