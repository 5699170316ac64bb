/*
 * Tests how property and method nodes reach VIs and controls, and the references they use for it.
 * Where the node itself matters, a test fills a block and runs the one-node program, which posts
 * it and sleeps until it is done. Elsewhere a test resolves a refnum and calls the owner of the
 * reference directly. Controls are found by uid, by name or by order, and tests build more of them
 * on the panel where two Booleans aren't enough. Blocks, property lists and answers are memory of
 * the test, so they must last as long as the engine is at work on them.
 */
#include "qxrt/PropertyNodes.h"

#include <functional>
#include <optional>
#include <thread>

#include "QXManager/TextRecord.h"
#include "actions/RunningPanel.h"
#include "context/Contexts.h"
#include "controls/Array.h"
#include "controls/Boolean.h"
#include "controls/PlugInDDO.h"
#include "controls/Refnum.h"
#include "controls/Ring.h"
#include "controls/TabControl.h"
#include "controls/TypeDef.h"
#include "events/EventCallbacks.h"
#include "heapobjs/Cluster.h"
#include "heapobjs/Label.h"
#include "heapobjs/MultiCosmetic.h"
#include "heapobjs/MultiLabel.h"
#include "heapobjs/OHExtension.h"
#include "heapobjs/PropCall.h"
#include "mgcore/QXExcept.h"
#include "mgcore/StringUtils.h"
#include "panel/PanelEvents.h"
#include "panel/PanelOfVI.h"
#include "panel/TextOnPanel.h"
#include "panel/UpdateQueue.h"
#include "qxrt/ObjectReferences.h"
#include "qxrt/References.h"
#include "server/MethodCalls.h"
#include "server/NodePrograms.h"
#include "server/References.h"
#include "tables/Listbox.h"
#include "tdcore/QxVariant.h"
#include "tdcore/SharedTDs.h"
#include "tdcore/TDArray.h"
#include "tdcore/TDCluster.h"
#include "tdcore/TDContainerRefnum.h"
#include "typedesc/CompatibilityTypes.h"
#include "vi/FPDCODataInterface.h"
#include "vi/VIDisposal.h"
#include "windows/MainLoop.h"

namespace {

constexpr uint32_t kVisible = 0x6332000, kDisabled = 0x6332001, kLabel = 0x6332005, kValue = 0x6332012,
                   kSignalValue = 0x6332024, kText = 0x632D800;

// Lets a test run its own code at the moment a control reports a new value. The registration
// shares ownership of the object, so Register needn't keep it.
class CalledBack final : public EventCallback {
public:
    static void Register(BasicObject* control, std::function<void()> call) {
        EventRegistration change{UINT32_MAX, InterfaceEvent(EventsOfControl(control), kValueChangeEvent), true};
        change.callback = std::make_shared<CalledBack>(std::move(call));
        EXPECT_EQ(0, ChangeEventRegistrations({&change, 1}));
    }
    explicit CalledBack(std::function<void()> call) : m_call(std::move(call)) {}
    MgErr Call(Event&, uint64_t, bool*) override { return m_call(), kErrNone; }

private:
    const std::function<void()> m_call;
};

// The node changes and asks what it is told.
class PropertyNodesThreadTest : public NodeProgramTest {
protected:
    // The node is static and would keep what the test before has left in it, so it is emptied
    // first. The program must exist already, as SetNode takes its queue element.
    void SetUp() override {
        ASSERT_NO_FATAL_FAILURE(NodeProgramTest::SetUp());
        gNode = {};
        SetNode(&gNode.call.node.posted, kPropertyNodeProc);
        gNode.classId = 6;
        gNode.program = program->Get();
    }
    void TearDown() override {
        // Frees the occurrence of whichever block was set last. A test that changes to another
        // block must end the first one itself.
        EndNode();
        NodeProgramTest::TearDown();
    }
    // The list is passed by value so that it lives until the program is idle. Afterwards the
    // pointer in the node is stale until the next run sets it.
    void Run(uint32_t refnum, uint32_t uid, std::vector<NodeParameter> properties) {
        gNode.refnum = refnum;
        gNode.uid = uid;
        gNode.count = int32_t(properties.size());
        gNode.properties = properties.data();
        RunProgram();
    }
    static NodeParameter Bool(uint32_t id, uint8_t* value, uint32_t flags = 0) {
        NodeParameter parameter = {};
        parameter.flags = flags;
        parameter.id = id;
        // Copies the bytes of the type pointer and runs no copy constructor, so the parameter owns
        // no share in the type.
        std::memcpy(&parameter.type, &GetBooleanTDR(), sizeof parameter.type);
        parameter.data = value;
        return parameter;
    }
    inline static PropertyNode gNode;
};

TEST_F(PropertyNodesThreadTest, AProgramHidesAndSetsItsControls) {
    // Both answers start with the opposite of what is expected, so a read that does nothing is
    // noticed. The list is worked through in order: the reads come after the writes and see their
    // results.
    uint8_t off = 0, on = 1, read = 0, visible = 1;
    Run(kImplicitRefnum, booleans[1]->uid,
        {Bool(kVisible, &off), Bool(kValue, &on), Bool(kValue, &read, kNodeReads),
         Bool(kVisible, &visible, kNodeReads)});
    EXPECT_EQ(0, gNode.call.node.code);
    EXPECT_TRUE(booleans[1]->IsHidden());
    EXPECT_FALSE(booleans[0]->IsHidden());
    EXPECT_EQ(1, read);
    EXPECT_EQ(0, visible);
    // This is the value on the panel; the one in the data of the program is checked below.
    EXPECT_EQ(1, *static_cast<uint8_t*>(booleans[1]->owner->DataPtr(booleans[1], 0)));
    uint8_t inProgram = 0;
    ReadDCOTransferData(program->Get(), 1, &inProgram, kReadAlways, nullptr, nullptr);
    EXPECT_EQ(1, inProgram) << "the program's own value follows";
}

// In another VI the implicit reference would mean that VI.
TEST_F(PropertyNodesThreadTest, OtherVIsCanUseTheReferenceThatANodeOfThisVIHandsOn) {
    constexpr uint32_t kHasTitleBar = 505;
    const auto isItsOwn = [&](uint32_t refnum) {
        const Held<VIRef> ref = ResolveVIRef(refnum);
        return ref && ref->VI() == &program->vi;
    };
    uint8_t read = 0;
    gNode.classId = kVIRefClass;
    // With a VI as the class and no uid, the implicit reference stands for the VI of the node. The
    // node must replace it by a real refnum, which other VIs can use.
    Run(kImplicitRefnum, 0, {Bool(kHasTitleBar, &read, kNodeReads)});
    EXPECT_EQ(0, gNode.call.node.code);
    EXPECT_TRUE(isItsOwn(gNode.refnum));
    EXPECT_EQ(0, VIRefRelease(gNode.refnum));
    // The release succeeded but did not close the reference, since the VI itself holds it.
    EXPECT_TRUE(isItsOwn(gNode.refnum)) << "the VI keeps it";
    gNode.classId = 6;
    Run(kImplicitRefnum, booleans[0]->uid, {Bool(kVisible, &read, kNodeReads)});
    // For a control the refnum stays implicit, as the uid says which object is meant.
    EXPECT_EQ(kImplicitRefnum, gNode.refnum) << "of a control";

    // No such method exists; the reference must be handed on even so.
    constexpr uint32_t kNoMethod = 1;
    // Frees the occurrence of the property node first, because SetNode forgets the block before.
    EndNode();
    // Static, because TearDown still reads this block in EndNode, after the body of the test has
    // returned.
    static MethodNode node;
    SetNode(&node.call.posted, kMethodNodeProc);
    node.classId = kVIRefClass;
    node.refnum = kImplicitRefnum;
    node.program = program->Get();
    node.method = kNoMethod;
    RunProgram();
    EXPECT_TRUE(isItsOwn(node.refnum));
}

TEST_F(PropertyNodesThreadTest, TheFirstErrorEndsANodeUnlessItGoesOn) {
    uint32_t refnum = 0;
    ASSERT_EQ(0, QXObjUIDGetImplicitControlRef(&program->vi, booleans[0]->uid, 0, -1, 0, &refnum));
    uint8_t on = 1, off = 0, read = 1;
    // The second id is one that a Boolean doesn't have. The first entry works, the second fails,
    // and the other two show whether the node went on.
    const std::vector<NodeParameter> properties = {Bool(kValue, &on), Bool(0x6332006, &on), Bool(kVisible, &off),
                                                   Bool(kVisible, &read, kNodeReads)};
    Run(refnum, 0, properties);
    EXPECT_EQ(kErrNoObjectProperty, gNode.call.node.code);
    // Properties are counted from 1, so this is the second entry. The control is still visible,
    // which shows that the third was not carried out.
    EXPECT_EQ(2, gNode.call.failedProperty);
    EXPECT_FALSE(booleans[0]->IsHidden());
    EXPECT_EQ(0, read) << "what wasn't asked any more is empty";
    // Now the third entry hides the control, but the node still reports the first error and its
    // place.
    gNode.goesOn = 1;
    Run(refnum, 0, properties);
    EXPECT_EQ(kErrNoObjectProperty, gNode.call.node.code);
    EXPECT_EQ(2, gNode.call.failedProperty);
    EXPECT_TRUE(booleans[0]->IsHidden());

    CastRequest cast;
    // One request serves all three casts. A successful cast gives the same refnum again, and a
    // refused one must set it to 0 and not leave the one from the cast before.
    for (const auto& [type, err] : {std::pair{80, 0}, {51, 0}, {112, 1057}}) {  // a Boolean, a control, no number
        cast.target = GetCompatibilityTableTDR(uint32_t(type));
        const Held<QXObjRef> ref = ResolveQXObjRef(refnum);
        EXPECT_EQ(err, ref->owner->ObjRefTypeCast(*ref, cast)) << type;
        EXPECT_EQ(err ? 0 : refnum, cast.refnum);
    }
    EXPECT_EQ(0, QXObjRefRelease(refnum)) << "the VI keeps it";
    // The reference still works after its release. This also makes the control visible, so an
    // answer left from it would be 1 below.
    Run(refnum, 0, {Bool(kVisible, &on)});
    EXPECT_EQ(0, gNode.call.node.code);
    read = 1;
    for (const uint32_t goesOn : {0, 1}) {
        gNode.goesOn = goesOn;
        // No reference has this number. The answer must be 0 whether or not the node goes on after
        // errors.
        Run(12345, 0, {Bool(kVisible, &on), Bool(kVisible, &read, kNodeReads)});
        EXPECT_EQ(1055, gNode.call.node.code);
        // Checks the answer and sets it to 1 again for the second pass.
        EXPECT_EQ(0, std::exchange(read, 1)) << "nothing is left of the object before";
    }
}

// Whatever its reference was opened as.
TEST_F(PropertyNodesThreadTest, WhatAControlIsDecidesWhatItHas) {
    constexpr uint32_t kControlClass = 6, kPressed = 0x6333809, kModeOfMulticolumnListbox = 0x18D9900D;
    // The call can fail as a whole or for its entry, and the result is whichever error there is.
    // An int32 has room for the Boolean as well as for the number.
    const auto read = [&](const BasicObject* object, uint32_t classId, uint32_t property) {
        uint32_t refnum = 0;
        EXPECT_EQ(0, QXObjUIDGetImplicitControlRef(&program->vi, object->uid, classId, -1, 0, &refnum));
        const Held<QXObjRef> ref = ResolveQXObjRef(refnum);
        int32_t answer = 0;
        PropEntry entry;
        entry.flags = PropEntry::kRead;
        entry.id = property;
        entry.type = property == kPressed ? GetBooleanTDR() : GetInt32TDR();
        entry.data = &answer;
        VectorRequest request;
        request.entries = &entry;
        request.count = 1;
        const MgErr err = ref->owner->ObjAttrVector(*ref, request);
        return err ? err : request.error;
    };
    const auto classOfPart = [&](int32_t classId) {
        uint32_t refnum = 0;
        EXPECT_EQ(0, QXObjUIDGetImplicitControlRef(&program->vi, 7, uint32_t(classId), 0, 1, &refnum));
        return ResolveQXObjRef(refnum)->GetClassId();
    };
    // These references are opened with a class of their own and must report just that class.
    for (const int32_t classId : {kPlotRefClass, kBusRefClass}) EXPECT_EQ(classId, classOfPart(classId));
    // Opened as a control in general, the Boolean still has a property that belongs to Booleans.
    EXPECT_EQ(0, read(booleans[0], kControlClass, kPressed));
    EXPECT_EQ(kErrNoObjectProperty, read(booleans[1], 0, kModeOfMulticolumnListbox));

    auto* const panel = static_cast<SuperCluster*>(HeapExtension(program->vi.GetFPHeap())->root);
    const Rect place = {70, 10, 90, 60};
    auto* const listbox = AddControl<Listbox>(panel, kListboxControlClass, GetInt32TDR(), place);
    EXPECT_EQ(12, GetQXObjClass(listbox));
    // The same object gains the property with this flag, so its state counts as well as its C++
    // type.
    listbox->listboxFlags = BaseListbox::kHasColumns;
    EXPECT_EQ(0, read(listbox, 0, kModeOfMulticolumnListbox));
    // The control is the same each time; only the kind of refnum in its type decides which class
    // it reports.
    const auto classOf = [&](uint16_t kind) {
        return GetQXObjClass(AddControl<StdRefNum>(panel, kRefNumClass, NewRefnumTDOfKind(kind).Canonical(), place));
    };
    EXPECT_EQ(9, classOf(kRefnumQueue));
    EXPECT_EQ(50, classOf(kRefnumVisa));
    EXPECT_EQ(67, classOf(kRefnumUserDefinedTag));
    EXPECT_EQ(135, classOf(kRefnumDataValue));
}

// Who hears of a new value may end the program that has written it. The node's memory is the program's.
TEST_F(PropertyNodesThreadTest, AProgramMayEndWhileItsNodeIsAtWork) {
    uint8_t on = 1, off = 0;
    // Optional, so that the callback can destroy the list while the node is still at work on it.
    std::optional<std::vector<NodeParameter>> properties = {{Bool(kSignalValue, &on), Bool(kVisible, &off)}};
    bool hasEnded = false;
    // Runs inside the write of the first property. It aborts the program and keeps the main loop
    // going until the program is idle, for at most five seconds.
    CalledBack::Register(booleans[0], [&] {
        program->vi.Execution().Abort();
        for (const uint32_t start = MilliSecs(); !hasEnded && MilliSecs() - start < 5000; WMainLoop(false))
            hasEnded = program->vi.GetExecState() == kVIIsIdle;
        // The engine has to count the VI as in use while the node works. If it didn't, the list
        // would be freed here and the node would go on to its second entry in freed memory.
        if (!IsVIInUse(program->vi)) properties.reset();  // it could leave memory
    });
    gNode.uid = booleans[0]->uid;
    gNode.refnum = kImplicitRefnum;
    gNode.count = 2;
    gNode.properties = properties->data();
    ASSERT_EQ(0, program->vi.Execution().Go());
    ASSERT_TRUE(WindowsFixture::PumpUntil([&] { return program->vi.GetExecState() == kVIIsIdle; }));
    EXPECT_TRUE(hasEnded);
    // The use must also end with the node; otherwise the VI could never leave memory.
    EXPECT_FALSE(IsVIInUse(program->vi));
}

// Methods that name a property by a list of ids have its value in a variant.
TEST_F(PropertyNodesThreadTest, PropertiesAreNamedByIdsInPrograms) {
    constexpr uint32_t kSetByIds = 0x6327407, kGetByIds = 0x6327408;
    uint32_t refnum = 0;
    ASSERT_EQ(0, QXObjUIDGetImplicitControlRef(&program->vi, booleans[0]->uid, 0, -1, 0, &refnum));
    const Held<QXObjRef> ref = ResolveQXObjRef(refnum);
    // Eight bytes: a count of 1 in the first four, then the one id.
    UHandle ids = DSNewHClr(8);
    reinterpret_cast<uint32_t*>(*ids)[0] = 1;
    reinterpret_cast<uint32_t*>(*ids)[1] = kVisible;
    QxVariant* value = QxVariant::Create();
    const uint8_t off = 0;
    ASSERT_EQ(0, value->SetContents(&off, GetBooleanTDR()));
    // The first entry is the place of the answer and stays as it is; the list of ids and the
    // variant follow it.
    PropEntry parameters[3];
    parameters[1].data = &ids;
    parameters[2].data = &value;
    parameters[2].type = GetVariantTDR();
    parameters[2].flags = 0;
    MethodRequest request;
    request.id = kSetByIds;
    request.parameters = parameters;
    request.count = 3;
    EXPECT_EQ(0, ref->owner->ObjDoMethod(*ref, request));
    EXPECT_TRUE(booleans[0]->IsHidden());
    request.id = kGetByIds;
    // The same entry now takes the value out of the control. The variant is filled with 1 first,
    // so the 0 found below can only come from the hidden control.
    parameters[2].flags = PropEntry::kRead;
    const uint8_t on = 1;
    ASSERT_EQ(0, value->SetContents(&on, GetBooleanTDR()));
    EXPECT_EQ(0, ref->owner->ObjDoMethod(*ref, request));
    // Neither 0 nor 1, so it shows whether the variant gave anything.
    uint8_t visible = 5;
    EXPECT_EQ(0, value->GetContents(&visible, GetBooleanTDR()));
    EXPECT_EQ(0, visible);

    // What isn't bound to anything has an empty text, in the memory of the one before.
    LStrHandle binding = StdStringToLStrHandle("before");
    PropEntry bound;
    bound.id = 0x6332015;
    bound.type = GetStringTDR();
    bound.data = &binding;
    VectorRequest properties;
    properties.entries = &bound;
    properties.count = 1;
    EXPECT_EQ(0, ref->owner->ObjAttrVector(*ref, properties));
    EXPECT_EQ("", LStrHandleToStdString(binding));
    // The property has reused the handle, which is still the test's to dispose of.
    DSDisposeHandle(reinterpret_cast<UHandle>(binding));

    // A number in place of the list must be refused by its type; its bytes are no handle that
    // could be followed.
    double number = 1e300;  // no list
    parameters[1].data = &number;
    parameters[1].type = GetFloat64TDR();
    EXPECT_EQ(kErrBadArg, ref->owner->ObjDoMethod(*ref, request));
    delete value;
    DSDisposeHandle(ids);
}

// Text that one adds goes behind what the program has written, for instance.
TEST_F(PropertyNodesThreadTest, MethodsFindTheNewestValueOfAPanelThatIsClosed) {
    constexpr uint32_t kStartDrag = 0x6331C0E;
    // Gives the panel data of its own and stops it from following the program, so that a write by
    // the program doesn't reach it by itself.
    SetPanelTypes(program->vi, {GetBooleanTDR(), GetBooleanTDR()});
    ASSERT_EQ(0, program->vi.FPData().Init(program->vi));
    StopFollowingProgram(program->vi);
    program->Get()->showsWrites = 1;
    const uint8_t on = 1;
    // This changes terminal 0 in the program only. The panel has to fetch the value when a method
    // needs it.
    ASSERT_EQ(0, WriteDCOTransferData(program->Get(), 0, &on, kWriteFromDiagram, nullptr, nullptr, false));
    uint32_t refnum = 0;
    ASSERT_EQ(0, QXObjUIDGetImplicitControlRef(&program->vi, booleans[0]->uid, 0, -1, 0, &refnum));
    const Held<QXObjRef> ref = ResolveQXObjRef(refnum);
    MethodRequest request;
    request.id = kStartDrag;
    // Whether the drag itself succeeds doesn't matter here, only that the method is known to the
    // control.
    EXPECT_NE(kErrNoObjectProperty, ref->owner->ObjDoMethod(*ref, request));
    EXPECT_EQ(1, *static_cast<uint8_t*>(program->vi.FPData().GetOperateDataPtr(0)));
}

TEST_F(PropertyNodesThreadTest, MethodsThatOnlyALibraryKnowsReachItsControl) {
    constexpr uint32_t kOwnMethod = 0x47813C05;
    static PlugInCallbacks can = {};
    // The library says whether it has carried out the method: of the id 0x47813C05 it is asked for
    // 5, and it answers 1 for that alone.
    can.method = [](PlugInInstance*, uint32_t id, PlugInValue*, int32_t, MgErr*, uint32_t*) {
        return uint32_t{id == 5};
    };
    auto* const panel = static_cast<SuperCluster*>(HeapExtension(program->vi.GetFPHeap())->root);
    auto* const control = AddControl<PlugInDDO>(panel, PlugInDDO::kClass, GetInt32TDR(), {70, 10, 90, 60});
    control->callbacks = &can;
    // The control with the library accepts the method; the Boolean has no library to ask and gives
    // 1058.
    for (const auto& [uid, err] : {std::pair{control->uid, 0}, std::pair{booleans[0]->uid, 1058}}) {
        uint32_t refnum = 0;
        ASSERT_EQ(0, QXObjUIDGetImplicitControlRef(&program->vi, uid, 0, -1, 0, &refnum));
        const Held<QXObjRef> ref = ResolveQXObjRef(refnum);
        MethodRequest request;
        request.id = kOwnMethod;
        EXPECT_EQ(err, ref->owner->ObjDoMethod(*ref, request));
    }
    // Takes the table away before the panel goes, as nothing but the method is filled in.
    control->callbacks = nullptr;
}

TEST_F(PropertyNodesThreadTest, WhatAMethodThrowsIsTheErrorOfItsNode) {
    static PlugInCallbacks can = {};
    // Leaves by an exception in place of a result, and it must not get through the engine to the
    // main loop.
    can.method = [](PlugInInstance*, uint32_t, PlugInValue*, int32_t, MgErr*, uint32_t*) -> uint32_t {
        ThrowMgErr(kErrNoMemory, "a control's library");
    };
    auto* const panel = static_cast<SuperCluster*>(HeapExtension(program->vi.GetFPHeap())->root);
    auto* const control = AddControl<PlugInDDO>(panel, PlugInDDO::kClass, GetInt32TDR(), {70, 10, 90, 60});
    control->callbacks = &can;
    EndNode();
    // Static for the same reason as in the test of handed-on references: TearDown still needs the
    // block.
    static MethodNode node;
    SetNode(&node.call.posted, kMethodNodeProc);
    node.classId = 6;
    node.refnum = kImplicitRefnum;
    node.program = program->Get();
    node.uid = control->uid;
    node.method = 0x47813C05;
    RunProgram();
    // The node reports an error of foreign code, whatever error was thrown, and the program still
    // comes to its end.
    EXPECT_EQ(kErrExternalException, node.call.code);
    control->callbacks = nullptr;
}

// Who releases them meanwhile is another thread.
TEST_F(PropertyNodesThreadTest, ReferencesAreMadeAndReleasedOnSeveralThreads) {
    std::vector<std::thread> threads;
    for (int32_t t = 0; t < 4; t++)
        threads.emplace_back([&] {
            // The uids go from 1 to 7 and the third number from 0 to 2, so 1200 requests share 21
            // references. Threads therefore often ask for the same one at once.
            for (int32_t i = 0; i < 300; i++) {
                uint32_t refnum = 0;
                EXPECT_EQ(0, QXObjUIDGetImplicitControlRef(&program->vi, uint32_t(1 + i % 7), 0, i % 3, 1, &refnum));
                // A release on one thread must not close what another has just been given, so the
                // refnum still resolves in the comparison.
                EXPECT_EQ(0, QXObjRefRelease(refnum)) << "kept";
                EXPECT_TRUE(CompareQXObjRefs(refnum, refnum));
            }
        });
    for (std::thread& thread : threads) thread.join();
}

TEST_F(PropertyNodesThreadTest, ObjectsAreFoundByTheirNames) {
    constexpr int32_t kBooleanClassId = 8, kNumericClassId = 17;
    // Builds the label by hand, with a text record of its own, so the names exist without any
    // editing of the panel.
    const auto nameIt = [](DDO* control, const char* name) {
        auto* const label = AddPart<Label>(control, kLabelClass, kLabelPart, {0, 0, 10, 40});
        const auto* const text = reinterpret_cast<const uint8_t*>(name);
        label->textRec = TNew(&label->bounds, 0, text, int32_t(std::strlen(name)), 1, 0, 0xFFFFFF);
    };
    nameIt(booleans[0], "Start");
    nameIt(booleans[1], "Stop");
    const Held<AppRefCore> application = ApplicationOf(*context);
    OpenRequest open;
    ASSERT_EQ(0, OpenVIRefCore(program->vi, open));
    // Gives the error together with the object behind the refnum, or null if nothing was found.
    const auto find = [&](FindObjRequest::Kind kind, std::vector<std::string> path, uint32_t order, int32_t classId) {
        FindObjRequest request;
        request.kind = kind;
        request.vi = open.ref.get();
        request.names = std::move(path);
        request.order = order;
        request.type = QXObjClassType(QXObjClassTableIndex(classId));
        const MgErr err = application->GetObjRef(request);
        const Held<QXObjRef> found = ResolveQXObjRef(request.refnum);
        return std::pair<MgErr, BasicObject*>(err, found ? found->GetObject() : nullptr);
    };
    EXPECT_EQ(booleans[1], find(FindObjRequest::kByName, {"Stop"}, 0, kBooleanClassId).second);
    // Upper and lower case count in names.
    EXPECT_EQ(1054, find(FindObjRequest::kByName, {"stop"}, 0, kBooleanClassId).first);
    // The name fits but the class doesn't, which is a different error from finding nothing.
    EXPECT_EQ(1057, find(FindObjRequest::kByName, {"Stop"}, 0, kNumericClassId).first);
    // A list of names leads from the outside in, and a Boolean has nothing inside it.
    EXPECT_EQ(1054, find(FindObjRequest::kByNames, {"Stop", "in it"}, 0, kBooleanClassId).first);
    // The order counts from 0: of two Booleans, 1 is the last and 2 is one too many.
    EXPECT_EQ(0, find(FindObjRequest::kByOrder, {}, 1, kBooleanClassId).first);
    EXPECT_EQ(1054, find(FindObjRequest::kByOrder, {}, 2, kBooleanClassId).first);
    EXPECT_EQ(1054, find(FindObjRequest::kByResource, {"Stop"}, 0, kBooleanClassId).first);

    // A type can tell what values the control has. Each reference is its finder's, who closes it.
    FindObjRequest strict;
    strict.vi = open.ref.get();
    strict.names = {"Stop"};
    // The control is a Boolean, so a type that promises a floating-point value is refused.
    strict.type = MakeQXObjRefnumTDWithType(kBooleanClassId, GetFloat64TDR(), "");
    EXPECT_EQ(1057, application->GetObjRef(strict));
    strict.type = MakeQXObjRefnumTDWithType(kBooleanClassId, GetBooleanTDR(), "");
    ASSERT_EQ(0, application->GetObjRef(strict));
    const uint32_t first = strict.refnum;
    ASSERT_EQ(0, application->GetObjRef(strict));
    EXPECT_TRUE(ResolveQXObjRef(first)->GetRefFlags() & QXObjRef::kIsStrict);
    // Closes the first reference alone. Were both searches given the same one, the second would be
    // gone too.
    EXPECT_EQ(0, QXObjRefRelease(first));
    EXPECT_FALSE(ResolveQXObjRef(first));
    const Held<QXObjRef> second = ResolveQXObjRef(strict.refnum);
    ASSERT_TRUE(second);
    EXPECT_EQ(booleans[1], second->GetObject());

    // Also on the page of a tab control.
    ObjectHeap* const heap = booleans[1]->heap;
    auto* const tabs = static_cast<TabControl*>(NewObject(heap, 0, kTabControlClass));
    auto* const page = static_cast<Page*>(NewObject(heap, 0, kPageClass));
    // A reference to the pointer itself, since the list functions take its address and may change
    // it.
    ObjList*& shown = static_cast<Pane*>(booleans[1]->owner->owner)->zPlaneList;
    page->owner = tabs;
    tabs->pageList = NewObjList(heap, 0);
    page->zPlaneList = NewObjList(heap, 0);
    ASSERT_EQ(0, ObjListInsert(&tabs->pageList, page, ObjList::kAtEnd));
    // Moves the control from the pane to the page, and then puts the tab control in its place.
    // From here on the search finds it only by going through the pages.
    ASSERT_EQ(0, ObjListInsert(&page->zPlaneList, booleans[1]->owner, ObjList::kAtEnd));
    ASSERT_TRUE(ObjListRemove(shown, booleans[1]->owner));
    ASSERT_EQ(0, ObjListInsert(&shown, tabs, ObjList::kAtEnd));
    EXPECT_EQ(booleans[1], find(FindObjRequest::kByName, {"Stop"}, 0, kBooleanClassId).second);

    // The search may begin in the page, or in the pane.
    auto* const root = static_cast<SuperCluster*>(HeapExtension(heap)->root);
    // A search from an object gives a reference in place of the VI and looks below that object.
    // Both starts lie above the control now.
    for (BasicObject* const start : {static_cast<BasicObject*>(page), static_cast<BasicObject*>(root->GetPane())}) {
        uint32_t refnum = 0;
        ASSERT_EQ(0, GetObjRefnum(start, 0, -1, 0, nullptr, &refnum));
        const Held<QXObjRef> within = ResolveQXObjRef(refnum);
        FindObjRequest request;
        request.object = within.get();
        request.names = {"Stop"};
        request.type = QXObjClassType(QXObjClassTableIndex(kBooleanClassId));
        EXPECT_EQ(0, application->GetObjRef(request));
        EXPECT_EQ(0, QXObjRefRelease(request.refnum));
        EXPECT_EQ(0, QXObjRefRelease(refnum));
    }

    // The tab control may have a type definition, and so may a cluster.
    auto* const ofTabs = AddControl<TypeDef>(root, kTypeDefClass, GetBooleanTDR(), {});
    auto* const defined = AddPart<TabControl>(ofTabs, kTabControlClass, kTypeDefControlPart, {});
    page->owner = defined;
    // The page moves to the tab control inside the type definition. The old one is left without a
    // list, so the control can't be found by the former way.
    defined->pageList = std::exchange(tabs->pageList, nullptr);
    EXPECT_EQ(booleans[1], find(FindObjRequest::kByName, {"Stop"}, 0, kBooleanClassId).second);
    auto* const definition = AddControl<TypeDef>(root, kTypeDefClass, GetBooleanTDR(), {70, 10, 90, 60});
    auto* const cluster = AddPart<StdCluster>(definition, kClusterClass, kTypeDefControlPart, {70, 10, 90, 60});
    auto* const element = AddPart<StdBool>(cluster, kBooleanClass, 0, {70, 10, 90, 60});
    // The name is on the type definition, not on the cluster inside it. The path Both, Pause
    // therefore passes the cluster without naming it.
    nameIt(definition, "Both");
    nameIt(element, "Pause");
    cluster->ddoList = NewObjList(heap, 0);
    ASSERT_EQ(0, ObjListInsert(&cluster->ddoList, element, ObjList::kAtEnd));
    EXPECT_EQ(element, find(FindObjRequest::kByNames, {"Both", "Pause"}, 0, kBooleanClassId).second);
    EXPECT_EQ(0, VIRefRelease(open.ref->refnum));
}

// What the rings in a terminal offer, wherever they lie: here both have a type definition, and one is in an array.
TEST_F(PropertyNodesThreadTest, CallersLearnTheItemsOfRings) {
    constexpr uint32_t kDescribe = 1046, kDescribeWithDetails = 1188;
    constexpr Rect kPlace = {70, 10, 90, 60};
    const auto nameIt = [](DDO* control, const char* name) {
        AddText(control, kLabelPart, {0, 0, 10, 40})
            ->SetText(reinterpret_cast<const uint8_t*>(name), int32_t(std::strlen(name)));
    };
    // Builds a type definition called Mode around a ring with two items. The label is on the
    // definition, and the ring itself has no name.
    const auto fill = [&](TypeDef* definition) {
        nameIt(definition, "Mode");
        auto* const ring = AddPart<StdRing>(definition, kRingClass, kTypeDefControlPart, kPlace);
        definition->typeDesc = ring->typeDesc = AddTypeToVI(ring->heap, GetInt32TDR());
        auto* const items = AddPart<MultiLabel>(ring, kMultiLabelClass, kRingTextPart, kPlace);
        // Makes room for both items before they are set.
        EXPECT_EQ(0, CPStrSetEmptyCount(&items->buf, 2));
        EXPECT_EQ(0, items->SetEntry(0, "slow"));
        EXPECT_EQ(0, items->SetEntry(1, "fast"));
        // Brings the ring's own count of items in line with its text.
        EXPECT_EQ(0, ring->SyncRingItemCount());
    };
    auto* const root = static_cast<SuperCluster*>(HeapExtension(booleans[0]->heap)->root);
    auto* const array = AddControl<IndexArray>(root, kArrayClass, MakeArrayTD(1, GetInt32TDR()), kPlace);
    auto* const inArray = AddPart<TypeDef>(array, kTypeDefClass, 0, kPlace);
    auto* const alone = AddControl<TypeDef>(root, kTypeDefClass, GetInt32TDR(), kPlace);
    array->element = inArray;
    nameIt(array, "Modes");
    fill(inArray);
    fill(alone);
    // Takes the Booleans off the terminals, which then go to the array and to the ring that stands
    // alone.
    for (StdBool* const one : booleans) static_cast<FPDCO*>(one->owner)->conNum = -1;
    static_cast<FPDCO*>(array->owner)->conNum = 0;
    static_cast<FPDCO*>(alone->owner)->conNum = 1;

    OpenRequest open;
    ASSERT_EQ(0, OpenVIRefCore(program->vi, open));
    const TDImpPtr texts = MakeArrayTD(1, GetStringTDR()), entry = (MakeClusterTD() << texts << texts).Canonical();
    // Calls the method with twelve parameters, of which only the asked one has a type and a place
    // for data. The answer is an array with one cluster for each terminal.
    const auto ask = [&](uint32_t method, size_t parameter, const TDImpPtr& list) {
        QXLocalValue answer(MakeArrayTD(1, (MakeClusterTD() << list).Canonical()));
        std::vector<MethodParameter> given(12);
        given[parameter] = {answer.type, answer.data};
        CalledMethod call(method, given);
        EXPECT_EQ(0, open.ref->owner->VIDoMethod(*open.ref, call));
        std::string all;
        // Walks through arrays and clusters in depth and adds each string with a space behind it.
        // It is a std::function because it has to call itself.
        const std::function<void(const QXDataPtr&)> add = [&](const QXDataPtr& value) {
            std::string text;
            if (value.type.IsString() && !value.GetString(&text)) all += text + " ";
            const auto parts = int32_t(value.type.IsArray()     ? value.ArrayElementCount()
                                       : value.type.IsCluster() ? value.type.NumElts()
                                                                : 0);
            for (int32_t i = 0; i < parts; i++) add(value.Element(i));
        };
        add(answer);
        return all;
    };
    // Only one of the two rings shows up in this answer.
    EXPECT_EQ("slow fast ", ask(kDescribe, 11, texts));
    // With details each level is named before the items: Modes and Mode for the array and its
    // element, then slow and fast; after that Mode and the same items for the ring alone.
    EXPECT_EQ("Modes Mode slow fast Mode slow fast ", ask(kDescribeWithDetails, 10, MakeArrayTD(1, entry)));
    EXPECT_EQ(0, VIRefRelease(open.ref->refnum));
}

}  // namespace
