#include "heapobjs/PropCall.h"
#include "panel/EventPanel.h"
#include "server/Application.h"
#include "server/ObjectRefs.h"
#include "typedesc/ObjectClasses.h"
#include "typedesc/Table.h"

namespace {

class ValueEventsThreadTest : public EventPanelTest {
protected:
    void SetUp() override {
        ASSERT_NO_FATAL_FAILURE(EventPanelTest::SetUp());
        table = std::make_unique<OpenTable>();
        GetObjInfoTableIdx();
    }
    void TearDown() override {
        DisposeObjInfoTableIdx();
        table.reset();
        EventPanelTest::TearDown();
    }
    void Write(uint32_t id, uint8_t value) {
        uint32_t refnum = 0;
        ASSERT_EQ(0, GetObjRefnum(boolean, 0, -1, 0, nullptr, &refnum));
        PropEntry entry;
        entry.flags = 0;
        entry.id = id;
        entry.type = GetBooleanTDR();
        entry.data = &value;
        VectorRequest request;
        request.entries = &entry;
        request.count = 1;
        ThisApp application(0);
        EXPECT_EQ(0, application.ObjAttrVector(*ResolveQXObjRef(refnum), request));
    }
    std::unique_ptr<OpenTable> table;
};

TEST_F(ValueEventsThreadTest, OnlySignallingWritesRaiseEvents) {
    constexpr uint32_t kValue = 0x6332012, kSignalValue = 0x6332024;
    EventStructure events(Header(), {{7, 0, kValueChangeEvent, kOfControl, boolean->uid}});
    const auto expect = [&](int before, int now) {
        ASSERT_EQ(7, events.Take());
        EXPECT_EQ(before, *static_cast<const uint8_t*>(events.Event<ValueChangedD>().oldValue));
        EXPECT_EQ(now, *static_cast<const uint8_t*>(events.Event<ValueChangedD>().newValue));
        events.Done();
        EXPECT_EQ(-43, events.Take()) << "once";
    };
    Write(kSignalValue, 0);
    expect(0, 0);
    Write(kValue, 1);
    EXPECT_EQ(-43, events.Take());
    EXPECT_TRUE(Ends()) << "the program has the new value";
    ASSERT_EQ(0, program->vi.Execution().Go());
    Write(kSignalValue, 0);
    expect(1, 0);
    EndProgram();
}

}  // namespace
