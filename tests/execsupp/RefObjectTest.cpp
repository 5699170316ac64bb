/*
 * Checks how refnum objects take names from their type, keep sessions and a list of VIs, are found
 * again by class, and tell made-up names from given ones. The fixture disposes the object in
 * m_object before its base class releases the lists.
 */
#include "execsupp/RefObject.h"

#include "RefObjects.h"

namespace {

class RefObjectTest : public RefObjects {
protected:
    // Overwrites m_object, so a test that calls this twice must dispose the first object itself.
    UserDefinedRefObject* New(const TDImpPtr& type) {
        EXPECT_EQ(0, NewUserDefinedRefObject(&m_object, *LongText("n"), type, 3, 0));
        return AsUserDefinedRefObject(m_object);
    }
    ~RefObjectTest() override { DisposeRefObject(m_object); }
    RefObject* m_object = nullptr;
};

TEST_F(RefObjectTest, TakesItsNamesFromTheType) {
    UserDefinedRefObject* object = New(ClassType(std::string(252, 'c').c_str(), "interface"));
    EXPECT_EQ(std::string(252, 'c'), StrOf(object->className));
    EXPECT_EQ("interface", StrOf(object->secondaryName));
    EXPECT_EQ(3u, object->owner);
    DisposeRefObject(object);
    DisposeRefObject(object);  // it is gone, and nothing happens
    // A class name of 252 characters is kept whole; one of 253 leaves the name empty and is not
    // cut.
    object = New(ClassType(std::string(253, 'c').c_str()));
    EXPECT_EQ("", StrOf(object->className));
}

TEST_F(RefObjectTest, KeepsSessions) {
    UserDefinedRefObject* const object = New(ClassType("c"));
    RefObjSetSession(object, 1, 0);
    EXPECT_TRUE(m_messages.Has(2, "Need to allocate session before calling setSession"));
    EXPECT_EQ(2, RefObjAllocSessions(object, -1));
    EXPECT_EQ(0, RefObjAllocSessions(object, 2));
    // Two sessions have the indexes 0 and 1. Index 2 is refused with a message, so session 9 is
    // not found below.
    RefObjSetSession(object, 8, 1);
    RefObjSetSession(object, 9, 2);
    EXPECT_TRUE(m_messages.Has(2, "session index out of range"));
    EXPECT_EQ(0, RefObjAllocSessions(object, 2));  // as many as there are
    // Allocating the same count again kept session 8 in its place.
    EXPECT_EQ(1, RefObjFindSession(object, 8));
    EXPECT_EQ(-1, RefObjFindSession(object, 9));

    // Made-up addresses, good only for comparing.
    const VirtualInstrument *a = reinterpret_cast<VirtualInstrument*>(8), *b = reinterpret_cast<VirtualInstrument*>(16);
    EXPECT_TRUE(RefObjAddVI(object, a));
    EXPECT_FALSE(RefObjAddVI(object, a));
    EXPECT_TRUE(RefObjAddVI(object, b));
    EXPECT_TRUE(RefObjRemoveVI(object, a));
    EXPECT_FALSE(RefObjRemoveVI(object, a));
    EXPECT_TRUE(RefObjHasVI(object, b));
    RefObjFreeSessions(object);
    // Only b is still listed, hence the 1 in the message.
    EXPECT_TRUE(m_messages.Has(2, "Why do we have 1 toplevel VIs still listed when we are deleting a session???"));
    EXPECT_FALSE(RefObjRemoveVI(object, nullptr));
}

TEST_F(RefObjectTest, SessionsAreOfTheirAncestorsClassesToo) {
    const RefObjClassDefInternal* const base = FindOrAddClassDef(nullptr, "Base");
    const RefObjClassDefInternal* const derived = FindOrAddClassDef(base, "Derived");
    EXPECT_EQ(base, FindOrAddClassDef(nullptr, "Base"));
    EXPECT_EQ(derived, FindOrAddClassDef(base, "Derived"));
    // A class is known by its base and name together, so Derived without a base is another class.
    EXPECT_NE(derived, FindOrAddClassDef(nullptr, "Derived"));

    const TDImpPtr type = ClassType("Variable", "Derived");
    UserDefinedRefObject* const object = AsUserDefinedRefObject(Find("v", type));
    EXPECT_NE(object, Find("v", ClassType("Variable", "Alone")));
    EXPECT_EQ(0, RefObjAllocSessions(object, 1));
    // The name is "v" throughout, so the class alone decides. With a Derived session the object
    // also answers for Base, its ancestor, but not for the unrelated Zero.
    object->sessions[0].classDef = derived;
    EXPECT_EQ(object, Find("v", type));
    EXPECT_EQ(object, Find("v", ClassType("Variable", "Base")));
    EXPECT_NE(object, Find("v", ClassType("Variable", "Zero")));
}

TEST_F(RefObjectTest, KnowsMadeUpNames) {
    // The "<" belongs to the prefix, whose case doesn't matter; an empty name counts as unnamed
    // too.
    const struct { const char* name; bool unnamed; } cases[] = {
        {"", true}, {"_unnamedTask<1>", true}, {"_UNNAMEDTASK<", true}, {"_unnamedTask", false}, {"t", false},
    };
    for (const auto& c : cases) {
        RefObject* object;
        EXPECT_EQ(0, NewRefObject(&object, *LongText(c.name), nullptr, nullptr, kRefObjVisa, 0, false));
        EXPECT_EQ(c.unnamed, IsUnnamedRefObj(object)) << c.name;
        DisposeRefObject(object);
    }
}

}  // namespace
