/*
 * Runs event codes through EventToEventTypeEnum and looks the result up in the enum of type table
 * entry 178. Codes without an item of their own, such as 999 and 1001, must end at "Unknown".
 */
#include "qxrt/Events.h"

#include "tdcore/TDAttributes.h"
#include "typedesc/Table.h"

TEST(EventTypes, AreItemsOfTheEnumeration) {
    OpenTable open;
    const TDEnumImpPtr events = LazyInitTDRTableEntry(178).GetEnum();
    const struct {
        uint32_t event;
        const char* name;
    } kEvents[] = {
        {0x40000001, "Timeout"}, {0x40000002, "Value Change"}, {0x80000037, "Cell Edit?"},
        {0xA000003E, "Drop"},    {0x40000051, "Mouse Wheel"},  {0x4000002D, "Drag Ended"},
        {1000, "User Event"},    {0x40000056, "Unknown"},      {999, "Unknown"},
        {1001, "Unknown"},
    };
    for (const auto& test : kEvents) {
        uint32_t type = 99;
        EventToEventTypeEnum(static_cast<int32_t>(test.event), &type);
        const ConstPStr name = events->ItemName(type);
        ASSERT_TRUE(name) << test.name;
        // The name is a Pascal string: byte 0 holds the length and the text starts at byte 1.
        EXPECT_EQ(test.name, std::string(reinterpret_cast<const char*>(name) + 1, name[0]));
    }
}
