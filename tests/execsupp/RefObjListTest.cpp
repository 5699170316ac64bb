/*
 * Checks the lists of named reference objects: which names share an object, how cookies,
 * duplicates and sessions lead to one, and what remains valid after disposal. The fixture's Find
 * looks a name up and adds the object if there is none, so most tests compare the pointers that it
 * returns. Messages collected in m_messages show whether a call complained. The last test lets
 * several threads find and dispose the same objects, where a RefObjHold must guard each access.
 */
#include "execsupp/RefObjList.h"

#include <atomic>
#include <thread>

#include "RefObjects.h"
#include "typedesc/DSTM.h"

namespace {

using RefObjListTest = RefObjects;

TEST_F(RefObjListTest, OneObjectForEachName) {
    const TDImpPtr tasks = ClassType("QUARV", "Task"), others = ClassType("Other");
    // Find runs while the table is being filled, row by row and a before b, so the first of each
    // pair makes the object that the second may find.
    const struct { const char* what; RefObject *a, *b; bool same; } cases[] = {
        {"VISA names whatever the case", Find("com1", m_visa), Find("COM1", m_visa), true},
        {"IVI names by case", Find("dmm", m_ivi), Find("DMM", m_ivi), false},
        {"IVI name again", Find("dmm", m_ivi), Find("dmm", m_ivi), true},
        {"VISA and IVI", Find("dmm", m_visa), Find("dmm", m_ivi), false},
        {"two classes", Find("a", tasks), Find("a", others), false},
        {"class names whatever the case", Find("a", tasks), Find("a", ClassType("quarv")), true},
        {"two owners", Find("a", tasks, 1), Find("a", tasks, 2), false},
        {"case-sensitive class", Find("x", ClassType("vorsk")), Find("X", ClassType("vorsk")), false},
    };
    for (const auto& c : cases) EXPECT_EQ(c.same, c.a == c.b) << c.what;
    EXPECT_EQ(4, AsIORefObject(Find("com1", m_visa))->useCount);  // new, and each time that it was found
    EXPECT_TRUE(m_messages.Messages().empty());

    RefObject* object = cases[0].a;
    // An empty name is no error, but the pointer is cleared. A type that isn't a refnum gives
    // error 1 in the next call.
    EXPECT_EQ(0, FindRefObjTDR(nullptr, &object, m_visa, 0));
    EXPECT_EQ(nullptr, object);
    EXPECT_EQ(1, FindRefObjTDR(*LongText("a"), &object, GetInt32TDR(), 0));
    RefObject* second;
    EXPECT_EQ(0, FindOrAddRefObjEx(nullptr, &object, tasks, true, nullptr, 0, 0));
    EXPECT_EQ(0, FindOrAddRefObjEx(nullptr, &second, tasks, true, nullptr, 0, 0));
    EXPECT_NE(object, second);  // no name, no match
}

// Beyond 64 objects the search halves the list, in which names of all sorts stand.
TEST_F(RefObjListTest, FindsEveryObjectOfALongList) {
    std::vector<std::pair<RefObject*, std::function<RefObject*()>>> all;
    // Keeps the way to find each object next to the object itself, so that all can be looked up
    // again once the list is complete.
    const auto add = [&](std::function<RefObject*()> find) { all.emplace_back(find(), find); };
    for (int i = 0; i < 60; i++) {
        const std::string name =
            std::string(1, static_cast<char>((i % 2 ? 'a' : 'A') + i * 7 % 26)) + std::to_string(i % 5);
        // Flipping bit 0x20 changes the case of the letter: h1 becomes H1, which is another object
        // for IVI. VISA names get no such twin.
        const std::string other = std::string(1, static_cast<char>(name[0] ^ 0x20)) + name.substr(1);
        add([=, this] { return Find(name, m_visa); });
        add([=, this] { return Find(name, m_ivi); });
        add([=, this] { return Find(other, m_ivi); });
        // Owners come unsorted as well, so that their order in the list can't simply be that of
        // arrival.
        for (uint64_t owner : {7, 3, 9}) add([=] { return Find(name, ClassType("Task"), owner); });
    }
    for (const auto& [object, find] : all) ASSERT_EQ(object, find());
    std::set<std::pair<int32_t, std::string>> names;  // and none is there twice
    for (int32_t i = 0; i < GetDefaultListCount(); i++) {
        const RefObject* const object = GetDefaultListRefObjAt(i);
        std::string name = StrOf(object->name);
        // VISA names that differ only in case count as one, so they are compared in lower case.
        // IVI names keep theirs, as h1 and H1 both belong here.
        if (object->kind == kRefObjVisa) name[0] = static_cast<char>(std::tolower(name[0]));
        EXPECT_TRUE(names.emplace(object->kind, name).second) << name;
    }
    // The 60 VISA and 120 IVI names are well beyond the 64 from which on the list is halved.
    EXPECT_GT(names.size(), 64u);
    EXPECT_TRUE(m_messages.Messages().empty());
    EXPECT_EQ(nullptr, GetDefaultListRefObjAt(GetDefaultListCount()));
    EXPECT_TRUE(m_messages.Has(3, "Invalid position in list"));
}

TEST_F(RefObjListTest, MixedCaseSensitivityIsReportedOnce) {
    const TDImpPtr type = ClassType("Mixed");
    RefObject* const sensitive = Find("Name", type, 0, 1);
    // A search that ignores case finds the object that was made as case-sensitive. This mix is
    // what gets reported; the later one with other must add no second report.
    EXPECT_EQ(sensitive, Find("name", type, 0, 0));
    EXPECT_NE(sensitive, Find("NAME", type, 0, 1));
    Find("other", type, 0, 0);
    int32_t reports = 0;
    for (const auto& message : m_messages.Messages())
        reports += message.text == "UserDefinedRefObj wrong/mixed case sensitivity, refObj named: name tagType: 5";
    EXPECT_EQ(1, reports);
}

TEST_F(RefObjListTest, CookiesEndWithTheirObjects) {
    RefObjCookie cookie, again;
    const TDImpPtr type = ClassType("Task");
    DSTM types;
    uint32_t index;
    EXPECT_EQ(0, types.AddTD(type, 0, &index));
    EXPECT_EQ(0, FindRefObjCookie(*LongText("t"), &cookie, &types, index));
    EXPECT_EQ(1, cookie.refListVectorIndex);
    RefObject* object;
    EXPECT_EQ(0, FindRefObj(*LongText("t"), &object, &types, index));
    EXPECT_EQ(object, RefObjCookieToRefObj(cookie));
    EXPECT_TRUE(IsValidRefObj(object));
    // Disposing ends the cookie and the object together. Doing it again with the same cookie does
    // nothing.
    RefObjDisposeByCookie(cookie);
    EXPECT_EQ(nullptr, RefObjCookieToRefObj(cookie));
    RefObjDisposeByCookie(cookie);
    EXPECT_FALSE(IsValidRefObj(object));
    EXPECT_EQ(0, FindRefObjCookie(*LongText("t"), &again, &types, index));
    // The new object has the old name but another cookie, so an old cookie can't lead to it by
    // mistake.
    EXPECT_NE(cookie.cookie, again.cookie);

    m_messages.Messages().clear();
    // List index 0 means no object and is passed over quietly, unlike the indexes below, which
    // belong to no list.
    EXPECT_EQ(nullptr, RefObjCookieToRefObj({0, 1}));
    EXPECT_TRUE(m_messages.Messages().empty());
    for (int32_t bad : {-2, 2, INT32_MIN, INT32_MAX}) {
        m_messages.Messages().clear();
        EXPECT_EQ(nullptr, RefObjCookieToRefObj({bad, 1}));
        EXPECT_TRUE(m_messages.Has(2, "RefObjCookieToRefObj : unsupported/unexpected/bad refListVectorIndex")) << bad;
    }
}

TEST_F(RefObjListTest, VariablesHaveDuplicates) {
    const TDImpPtr type = ClassType("Variable");
    RefObject* const original = Find("v", type);
    RefObject *first = original, *second = original;
    // The pointer passed in is replaced by that of the duplicate, and the cookie below likewise.
    // The original stays the one that is found by name.
    EXPECT_EQ(0, DuplicateRefObj(&first));
    RefObjCookie cookie = original->cookie;
    EXPECT_EQ(0, DuplicateRefObjByCookie(&cookie));
    second = RefObjCookieToRefObj(cookie);
    EXPECT_EQ(3u, (std::set<RefObject*>{original, first, second}.size()));
    // Later duplicates have higher generations, which tells apart objects of the same name.
    EXPECT_LT(AsVariableRefObj(first)->generation, AsVariableRefObj(second)->generation);
    EXPECT_EQ("v", StrOf(second->name));
    EXPECT_EQ(original, Find("v", type));

    // With false at the end the object is kept for reuse, so the next duplicate is first again.
    // With true, as further below, it is gone, and duplicating it gives 1055.
    FreeRefObj(AsVariableRefObj(first), true, false);  // the next duplicate gets it
    RefObject* third = original;
    EXPECT_EQ(0, DuplicateRefObj(&third));
    EXPECT_EQ(first, third);
    FreeRefObj(AsVariableRefObj(third), true, true);
    EXPECT_FALSE(IsValidRefObj(third));
    EXPECT_EQ(1055, DuplicateRefObj(&third));

    RefObject* task = Find("Task", ClassType("Other"), 0, 1);  // of other classes there is only one
    RefObject* const lower = Find("task", ClassType("Other"), 0, 1);
    for (RefObject* object : {task, lower}) {
        RefObject* copy = object;
        // For these classes the call succeeds but leaves the pointer as it is.
        EXPECT_EQ(0, DuplicateRefObj(&copy));
        EXPECT_EQ(object, copy);
    }
}

TEST_F(RefObjListTest, FindsTheObjectOfASession) {
    const LongText className("Task");
    UserDefinedRefObject* const object = AsUserDefinedRefObject(Find("t", ClassType("Task")));
    EXPECT_EQ(0, RefObjAllocSessions(object, 2));
    // The session goes into the second of two places, so the search has to look beyond the first.
    RefObjSetSession(object, 55, 1);
    struct Record : IRefObjSessionRecord {
        bool HasSession(uint64_t session) const override { return session == 66; }
        void Release() override {}
    } record;
    IORefObject* const instrument = AsIORefObject(Find("com1", m_visa));
    instrument->visaSession = &record;
    uint32_t serial = 99, next = 99;
    EXPECT_EQ(object, FindRefObjBySession(55, false, false, true, className.Get(), &serial));
    // A search that finds its object leaves the number alone.
    EXPECT_EQ(99u, serial);
    EXPECT_EQ(instrument, FindRefObjBySession(66, true, false, false, nullptr, &serial));
    // Session 66 belongs to a VISA object, and the first flag, which includes those, is off. The
    // failed search writes a number, and the next failed one gets the number after it.
    EXPECT_EQ(nullptr, FindRefObjBySession(66, false, true, true, className.Get(), &serial));
    EXPECT_EQ(nullptr, FindRefObjBySession(1, true, true, true, nullptr, &next));
    EXPECT_EQ(serial + 1, next);
    // The record lives on this function's stack while the instrument stays in the list, so it must
    // be detached before the test returns.
    instrument->visaSession = nullptr;
}

class RefObjListThread : public RefObjects {};
TEST_F(RefObjListThread, ObjectsComeAndGo) {
    SetDebugOutputProc([](const char*, int32_t, int32_t, uint32_t, const char*, void*) {});  // from several threads
    std::atomic<int32_t> wrong = 0;
    std::vector<std::thread> threads;
    std::atomic<RefObject*> last = nullptr;  // often gone when another thread looks
    const TDImpPtr types[] = {ClassType("A"), ClassType("B"), ClassType("Variable"), m_visa};
    for (int t = 0; t < 4; t++)
        threads.emplace_back([&, t] {
            for (int i = 0; i < 400; i++) {
                RefObject* object = nullptr;
                // Nine names and four types make the threads meet: n0 of class A is asked for by
                // thread 0 at i = 0 and by thread 1 at i = 8.
                wrong += FindRefObjTDR(*LongText("n" + std::to_string((i + t) % 9)), &object, types[i % 4], 0) != 0;
                last = object;
                {
                    // Another thread may dispose the object right after it was found. The name may
                    // be read only if the hold got it, and the inner block lets go before the next
                    // hold is tried.
                    const RefObjHold hold(object);
                    if (hold) wrong += StrOf(object->name)[0] != 'n';
                    if (hold && i % 3 == 0) RefObjDisposeByCookie(object->cookie);
                }
                // The pointer may belong to an object that is long gone; the hold has to notice
                // this by itself.
                const RefObjHold other(last.load());
            }
        });
    for (std::thread& thread : threads) thread.join();
    EXPECT_EQ(0, wrong);
}

}  // namespace
