/*
 * Compares the C++ event records with the type descriptors that describe the same memory to
 * programs, and checks the conversion of key codes and modifiers. A field that moves in a record
 * without its descriptor moving too would make programs read the wrong bytes.
 */
#include "events/EventRecords.h"

#include "tdcore/TDCluster.h"
#include "typedesc/BuiltinTypes.h"
#include "typedesc/Table.h"

namespace {

// Finds the offset of a member from a pointer to it, by subtracting addresses in an aligned
// buffer. No record is constructed and nothing is read from the buffer.
template <class Record, class Field>
uint32_t OffsetOf(Field Record::*field) {
    alignas(Record) static uint8_t room[sizeof(Record)];
    auto* const record = reinterpret_cast<Record*>(room);
    return static_cast<uint32_t>(reinterpret_cast<uint8_t*>(&(record->*field)) - room);
}

}  // namespace

TEST(EventRecords, LieAsTheirTypesSay) {
    OpenTable open;
    const struct {
        // The slot picks the descriptor in gEventDataTDs, and the element is the field's position
        // in it. Slot 4, for instance, must have element 14 where MouseEventD keeps button and
        // element 16 where it keeps keys.
        int32_t slot;
        uint32_t element, offset;
    } fields[] = {
        {0, 12, offsetof(EventD, ref)},
        {1, 13, OffsetOf(&AppCloseD::quitValue)},
        {2, 14, OffsetOf(&ValueChangedD::newValue)},
        {3, 15, OffsetOf(&MenuSelectedD::path)},
        {4, 14, OffsetOf(&MouseEventD::button)},
        {4, 16, OffsetOf(&MouseEventD::keys)},
        {6, 18, OffsetOf(&KeyEventD::focus)},
        {7, 16, OffsetOf(&KeyUpD::focus)},
        {8, 17, OffsetOf(&ListBoxDblClkD::item)},
        {11, 15, OffsetOf(&PanelSizedD::change)},
        {12, 16, OffsetOf(&TreeDragD::keys)},
        {12, 17, OffsetOf(&TreeDragD::isDrag)},
        {13, 17, OffsetOf(&TreeDblClkD::tag)},
        {15, 16, OffsetOf(&GraphScaleRngChgD::range)},
        {16, 15, OffsetOf(&PlotAttrChgD::before)},
        {16, 16, OffsetOf(&PlotAttrChgD::now)},
        {17, 17, OffsetOf(&CursorEventD::x)},
        {18, 17, OffsetOf(&DragStartingD::data)},
        {18, 18, OffsetOf(&DragStartingD::allowed)},
        {19, 14, OffsetOf(&GiveFeedbackD::cursor)},
        {21, 18, OffsetOf(&DropTargetD::accept)},
        {23, 14, OffsetOf(&SCLCellEditD::row)},
        {24, 14, OffsetOf(&MCLCellEditD::row)},
        {25, 15, OffsetOf(&TreeCellEditD::column)},
        {26, 14, OffsetOf(&PaneSizeD::now)},
        {27, 17, OffsetOf(&PopUpSelectedD::object)},
        {28, 15, OffsetOf(&PopUpActivationD::object)},
        {33, 15, OffsetOf(&MouseWheelD::axis)},
        {33, 16, OffsetOf(&MouseWheelD::buttons)},
        {33, 18, OffsetOf(&MouseWheelD::keys)},
        {34, 15, OffsetOf(&AppCursorChangedD::name)},
    };
    for (const auto& field : fields)
        EXPECT_EQ(gEventDataTDs[field.slot].EltOffset(field.element), field.offset)
            << field.slot << ", element " << field.element;
}

TEST(EventRecords, KeysKeepTheirCodesThereAndBack) {
    // Codes 1 to 58 must survive both conversions. Outside that range there is no way back: 59
    // becomes 27, and 80 becomes 0.
    for (uint16_t key = 1; key <= 58; key++) EXPECT_EQ(key, EventVirtualKey(InputVirtualKey(key)));
    EXPECT_EQ(76, InputVirtualKey(56));
    EXPECT_EQ(27, InputVirtualKey(59));
    EXPECT_EQ(0, EventVirtualKey(80));
    // Of sixteen set bits only bits 0, 1, 3, 4 and 6 remain, which make 0x5B.
    EXPECT_EQ(0x5Bu, EventKeys(0xFFFF).Modifiers());
}
