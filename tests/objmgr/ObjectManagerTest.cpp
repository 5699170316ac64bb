/*
 * Exercises the table of classes that the object manager keeps: how classes descend from each
 * other, how they are registered and named, and how events reach whoever waits for them. Classes
 * come from Define of the fixture or from direct registration, and ids built afresh for each call
 * find them again. For events, the class must know the event first, then a refnum with an open
 * session is registered with a queue, and only then does firing deliver data. The last test lets
 * one thread search the table while another adds to it.
 */
#include "objmgr/ObjectManager.h"

#include <atomic>
#include <string>
#include <thread>

#include "Cameras.h"
#include "events/DynamicEvents.h"
#include "events/ProgramEvents.h"
#include "events/UserEvents.h"
#include "mgcore/OccurrenceManager.h"
#include "mgcore/ThThread.h"
#include "tdcore/Above.h"
#include "tdcore/TDContainer.h"
#include "tdcore/TDOMIdRefnum.h"
#include "tdcore/TDOther.h"
#include "tdcore/TDQXObjOMId.h"
#include "tdcore/TDTag.h"
#include "typedesc/DSTM.h"

namespace {

using ObjectManagerTest = Cameras;

// Fails the test if the class has no name, so it is for classes that are known.
std::string NameOf(const TDOMIdImpPtr& id) {
    std::string name;
    EXPECT_EQ(0, OMGetClassName(id, &name));
    return name;
}

TEST_F(ObjectManagerTest, ObjectsDescendAsInTheTable) {
    // An id without a data type stands for the general class.
    const auto id = [](uint16_t classId) { return MakeCanonicalQXObjOMId(classId, {}); };
    constexpr uint16_t kGeneric = 3, kVI = 2, kControl = 6;  // ids as types store them
    for (const uint16_t classId : {kGeneric, kVI, kControl}) EXPECT_NE(nullptr, OMLookupClass(id(classId))) << classId;
    EXPECT_TRUE(OMIsRefnumAncestor(id(kGeneric), id(kControl)));
    EXPECT_FALSE(OMIsRefnumAncestor(id(kControl), id(kGeneric)));
    EXPECT_FALSE(OMIsRefnumAncestor(id(kVI), id(kControl)));

    // A reference that tells the type of a control's data is of a class below that of the control.
    const TDOMIdImpPtr strict = MakeCanonicalQXObjOMId(kControl, GetInt32TDR());
    // Such a class is not in the table beforehand. OMLookupClass only looks, while OMFindClass
    // adds the class below that of the control and tells so through created.
    EXPECT_EQ(nullptr, OMLookupClass(strict));
    bool created = false;
    ASSERT_NE(nullptr, OMFindClass(strict, &created));
    EXPECT_TRUE(created);
    EXPECT_TRUE(OMIsRefnumAncestor(id(kControl), strict));
    TDOMIdImpPtr parent;
    EXPECT_EQ(0, OMGetParentId(strict, &parent));
    EXPECT_TRUE(OMIsSameClass(parent, id(kControl)));
    // The created class has a name of its own and does not borrow that of its parent.
    EXPECT_NE(NameOf(strict), NameOf(parent));
}

// The refnum of a control, say, when the user chooses another class for it.
TEST_F(ObjectManagerTest, ARefnumInAProgramTakesAnotherClass) {
    constexpr uint16_t kFlattened = kRefnumUserDefinedTagFlatten;
    Define("Front", kFlattened);
    // The type starts with the class "Back", which is not defined here, and with a tag type of its
    // own. The class is to change, the tag type is to stay.
    const TDImpPtr old = NewRefnumTDOfKind(kRefnumUserDefinedTag);
    ASSERT_EQ(0, SetOMIdOf(old, MakeSesnKindId(kRefnumUserDefinedTag, "Camera", "Back")));
    const TDImpPtr tag = MakeUserDefinedTagTD(reinterpret_cast<ConstPStr>("\4Lens"));
    ASSERT_EQ(0, static_cast<TDRCRefnumImp&>(*old).SetTagTD(tag));
    DSTM types;
    uint32_t refnum = 0, number = 0;
    EXPECT_EQ(0, types.AddTD(old.Canonical(), 0, &refnum));
    EXPECT_EQ(0, types.AddTD(GetInt32TDR(), 0, &number));
    // The id names no tag, so the adapting call has to find a class of this kind by itself;
    // "Front" is the one defined above.
    const TDOMIdImpPtr unnamed = TDSetOMIdFromKind(kFlattened, "Camera", nullptr);
    EXPECT_EQ(0, OMAdaptRefnumTypeInMap(types, refnum, unnamed));
    const TDOMIdImpPtr id = GetOMIdPtr(types.Get(refnum).type);
    EXPECT_EQ(kFlattened, id->Kind());
    EXPECT_STREQ("Front", IOClassName(id)) << "that of its kind";
    EXPECT_TRUE(OMGetTagTypeForId(id).IsSame(tag));
    // A number is no refnum, so its type is refused with 1.
    EXPECT_EQ(1, OMAdaptRefnumTypeInMap(types, number, unnamed));
    EXPECT_EQ(1, OMAdaptRefnumTypeInMap(types, refnum, NewOMIdOfKind(kRefnumQueue))) << "it has another size";
    // The refused calls have left the type as the first one made it.
    EXPECT_EQ(kFlattened, GetOMIdPtr(types.Get(refnum).type)->Kind());
}

TEST_F(ObjectManagerTest, ClassesAreRegisteredOnce) {
    const TDOMIdImpPtr instrument = NewOMIdOfKind(kRefnumVisa), unknown = NewOMIdOfKind(kRefnumQueue);
    EXPECT_EQ(0, OMRegisterClass(instrument, "", "", "Instr"));
    // Registering again under another name succeeds but changes nothing: the list below still
    // holds "Instr" alone.
    EXPECT_EQ(0, OMRegisterClass(instrument, "", "", "Other"));
    std::vector<std::string> names;
    EXPECT_EQ(0, OMGetClassNamesForMgr(kRefnumVisa, &names));
    EXPECT_EQ(std::vector<std::string>{"Instr"}, names);
    TDOMIdImpPtr id;
    // Names are found whatever the case of their letters.
    EXPECT_EQ(0, OMGetIdForClassName(&id, "INSTR", kRefnumVisa));
    EXPECT_TRUE(OMIsSameClass(id, instrument));
    EXPECT_EQ(1, OMGetIdForClassName(&id, "none", kRefnumVisa));

    // No class can be registered for this kind here. Asking for the parent fails with the same
    // 1112, asking for the name with 1113.
    EXPECT_EQ(1112, OMRegisterClass(unknown, "", "", "x"));
    EXPECT_EQ(1112, OMGetParentId(unknown, &id));
    std::string name;
    EXPECT_EQ(1113, OMGetClassName(unknown, &name));
    EXPECT_EQ("EventReg", NameOf(NewOMIdOfKind(kRefnumEventReg)));
}

TEST_F(ObjectManagerTest, EventsAreSortedAndInherited) {
    Define("Base");
    Define("Derived");
    const auto id = [](const char* tag) { return MakeSesnKindId(kRefnumUserDefinedTag, "Camera", tag); };
    EXPECT_EQ(0, OMAddParent(id("Derived"), id("Base"), 0));
    EXPECT_EQ(0, OMAddParent(id("Derived"), id("Base"), 0));  // once
    EXPECT_EQ(1u, OMLookupClass(id("Derived"))->GetParents()->size());
    EXPECT_EQ(1, OMAddParent(id("Base"), id("Derived"), 0));  // that would be a circle
    // The five entries match the count of 5 passed below.
    const GMEventField fields[] = {
        {3, 0, nullptr}, {3, 0, nullptr}, {3, 0, nullptr}, {3, 0, nullptr}, {10, 1, nullptr}};
    EXPECT_EQ(0, GMAddRCGenEventInfo(21, "Camera", "Base", 5, fields, nullptr, 7));
    // Without fields the call succeeds for event 7, which was added just before, and fails for
    // event 8, which the class does not have.
    EXPECT_EQ(0, GMAddRCGenEventInfo(21, "Camera", "Base", 0, nullptr, nullptr, 7));  // known
    EXPECT_EQ(1, GMAddRCGenEventInfo(21, "Camera", "Base", 0, nullptr, nullptr, 8));
    EXPECT_EQ(1113, GMAddRCGenEventInfo(21, "Camera", "None", 5, fields, nullptr, 7));
    // Only "Base" got the event; "Derived" has it through its parent.
    EXPECT_TRUE(OMClassHasEvent(id("Derived"), 7));
    EXPECT_FALSE(OMClassHasEvent(id("Derived"), 8));
    // The answers tell the reasons apart: 1113 for a class that is not known, 42 for an event the
    // class lacks, and 1 for a known event without a listener.
    EXPECT_EQ(1113, OMEventFired(5, LongText("Cam").Var(), LongText("Base").Var(), 7, nullptr));
    EXPECT_EQ(42, OMEventFired(5, LongText("Camera").Var(), LongText("Base").Var(), 8, nullptr));
    EXPECT_EQ(1, OMEventFired(5, LongText("Camera").Var(), LongText("Base").Var(), 7, nullptr));  // nobody waits
}

TEST_F(ObjectManagerTest, LibrariesHearThatNobodyWaitsAnyMore) {
    // Acquired in this order and released in the opposite one at the end.
    for (IServiceObject* const service : {GetThThreadService(), GetOccurrenceManagerService(), GetEventService()})
        EXPECT_EQ(0, service->Acquire());
    Define("Cam");
    const TDImpPtr type = Type("Cam");
    RefObject* refnums[] = {Named("front", type), Named("back", type)};
    DSTM types;
    // Both calls of AddTD write to index, so it ends as the place of the cluster, which the entry
    // below refers to.
    uint32_t index, registration = 0;
    ASSERT_EQ(0, types.AddTD(GetVoidTDR(), 0, &index));
    ASSERT_EQ(0, types.AddTD((MakeClusterTD() << type << type).Canonical(), 0, &index));
    DynEventRegInfo** const record = DynEventAllocRegInfo(1, 0, &registration);
    ASSERT_TRUE(record);
    DynEventEntry& entry = (*record)->entries[0];
    // Event code 7 in the low bits, with a flag above it. The library is later told the plain 7.
    entry.type = 0x40000007;
    entry.source = kRefnumUserDefinedTag;
    entry.types = &types;
    entry.valueType = int32_t(index);
    entry.parameterType = -1;
    // The array of two pointers has the layout of the cluster of two refnums, so one entry
    // registers both.
    entry.value = refnums;
    EXPECT_EQ(0, DynEventRegister(nullptr, registration, record, 1, 0));
    // Registering alone does not call the library.
    EXPECT_EQ("", Calls());
    // The 5 passed here comes back as the second number in each "forget" of the library.
    EXPECT_EQ(0, DynEventFreeRegInfo(nullptr, 1, &registration, 0, 5, 0));
    std::string expected;
    // The library prints the low 32 bits of the refnum, hence the cast. One line is expected for
    // each refnum, in the order of the cluster.
    for (RefObject* const refnum : refnums)
        expected += "forget[7, 5] " + std::to_string(uint32_t(reinterpret_cast<uintptr_t>(refnum))) + ";";
    EXPECT_EQ(expected, Calls());
    // The registration is gone, so a second attempt fails and the library does not hear of it
    // twice.
    EXPECT_EQ(1, DynEventFreeRegInfo(nullptr, 1, &registration, 0, 5, 0));
    EXPECT_EQ("", Calls());
    for (IServiceObject* const service : {GetEventService(), GetOccurrenceManagerService(), GetThThreadService()})
        EXPECT_EQ(0, service->Release());
}

TEST_F(ObjectManagerTest, ProgramsHearOfASessionsEvents) {
    EXPECT_EQ(0, GetThThreadService()->Acquire());
    EXPECT_EQ(0, GetOccurrenceManagerService()->Acquire());
    Define("Cam");
    DSTM types;
    uint32_t index;
    ASSERT_EQ(0, types.AddTD(MakePtrToTD(GetInt32TDR()), 0, &index));
    // Flags that tell how a field's data are passed: as a C string, as a string with its length in
    // front, or as a type found by index in the table given along.
    constexpr uint32_t kCText = 0x40000000, kShortText = 0x20000000, kIndex = 0x80000000;
    // The first four fields are the standard part of an event. The other five describe text,
    // number, direction, unit and distance of the data below, in this order, and must match its
    // layout.
    const GMEventField fields[] = {{3, 0, nullptr},      {3, 0, nullptr},          {3, 0, nullptr},
                                   {3, 0, nullptr},      {0x34, 0, nullptr},       {3, 0, nullptr},
                                   {kCText, 0, nullptr}, {kShortText, 0, nullptr}, {kIndex | index, 0, nullptr}};
    ASSERT_EQ(0, GMAddRCGenEventInfo(21, "Camera", "Cam", 9, fields, &types, 7));
    const TDImpPtr type = Type("Cam");
    RefObject* refnum = Named("front", type);
    ASSERT_EQ(0, Open(type, &refnum));
    RefObject* other = nullptr;  // another name of the same session, for which nobody registers
    ASSERT_EQ(0, GMRegisterSesnTDR(LongText("back").Var(), SessionOf(refnum), nullptr, &other, type,
                                   static_cast<uint32_t>(kSesnCleanupNever)));
    uint32_t queue;
    ASSERT_EQ(0, AllocEventQueue(0, &queue));
    // Event 7 with the same flag as above, for this one refnum. It is the name "front" that is
    // registered, not its session.
    const EventRegistration registration[] = {{queue, {21, 0x40000007, 0, reinterpret_cast<uint64_t>(refnum)}, true}};
    ASSERT_EQ(0, ChangeEventRegistrations(registration));

    const int32_t distance = 70;
    // Laid out as the library would pass it: texts and the distance are pointers, and "\2mm"
    // carries its length in its first byte.
    const struct {
        int32_t standard[4];
        const char* text;
        int32_t number;
        const char *direction, *unit;
        const int32_t* distance;
    } data = {{}, "moved", 5, "up", "\2mm", &distance};
    // Returns 0, since now a queue waits for the event; without one the answer would be 1, as in
    // the test above.
    EXPECT_EQ(0, OMEventFired(SessionOf(refnum), LongText("Camera").Var(), LongText("Cam").Var(), 7, &data));
    const EventD* const event = FindEventQueue(queue)->Look(true).data;
    ASSERT_NE(nullptr, event);
    // What arrives is a copy in the form programs use: the three kinds of text have become string
    // handles, and the distance is held as a value and no longer as a pointer. The four standard
    // numbers are not part of it.
    struct Received {
        LStrHandle text;
        int32_t number;
        LStrHandle direction, unit;
        int32_t distance;
    };
    // The pointer to the data lies directly behind the event's header.
    const auto* const received = *reinterpret_cast<Received* const*>(event + 1);
    EXPECT_EQ("moved", StrOf(received->text));
    EXPECT_EQ(5, received->number);
    EXPECT_EQ("up", StrOf(received->direction));
    EXPECT_EQ("mm", StrOf(received->unit));
    EXPECT_EQ(70, received->distance);
    // Ends the look begun by Look(true), so the queue can go on to the next event.
    FindEventQueue(queue)->Done();

    // What it reported last is forgotten with the session.
    EXPECT_EQ(0, OMEventFired(SessionOf(refnum), LongText("Camera").Var(), LongText("Cam").Var(), 7, &data));
    const EventKind& kind = registration[0].kind;
    // The event fired just before is still in the queue. Unregistering must take away both the
    // registration and that event, since they refer to a session that has ended.
    GMUnregisterSesn(refnum, {});
    EXPECT_FALSE(IsEventRegistered(kind));
    EXPECT_EQ(nullptr, FindEventQueue(queue)->Look(true).data);
    DestroyEventQueue(queue);
    DisposeEventQueues();
    GetOccurrenceManagerService()->Release();
    GetThThreadService()->Release();
}

using ObjectManagerThreadTest = Cameras;
TEST_F(ObjectManagerThreadTest, ClassesComeWhileOthersLookForOne) {
    Define("Cam");
    std::atomic<int32_t> looks{0};
    std::atomic<bool> haveCome{false};
    std::thread other([&] {
        // The name is never found, so each search goes through the table while the other thread
        // adds classes.
        for (TDOMIdImpPtr id; !haveCome; looks++) EXPECT_EQ(1, OMGetIdForClassName(&id, "none", kRefnumUserDefinedTag));
    });
    // Goes on until the other thread has searched 100 times as well, so that the two surely
    // overlap even if that thread starts late.
    for (int32_t i = 0; i < 100 || looks < 100; i++) Define(("Cam" + std::to_string(i)).c_str());
    // Must come before join, as the other thread runs until it sees this.
    haveCome = true;
    other.join();
}

}  // namespace
