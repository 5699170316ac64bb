// A ring: a number that stands for one of a list of items, which show as texts or pictures. An enumeration is a ring,
// too. Item i has the value i, or one of its own. The user chooses items from a menu or steps through them. Other
// values, which programs write, or the user where that is allowed, show in angle brackets.
#pragma once
#include "controls/Numeric.h"
#include "heapobjs/MultiCosmetic.h"
#include "qxrt/Strings.h"

class MultiLabel;

class StdRing final : public StdNumeric {
public:
    enum Flags : uint32_t {
        kLastIsUndefined = 0x800000,  // the user can't choose the last item
        kTakesOtherValues = 0x4000000,
        kEqualPictures = 0x10000000,
    };
    enum RingContent : int32_t { kTextsOnly = 0, kPicturesOnly = 1, kPicturesAndTexts = 2 };
    static constexpr int32_t kOtherValue = -1;  // stands for a value that is no item's

    int16_t cols;        // columns in the menu of pictures; 0: as many as needed
    UHandle itemFlags;   // a u32 for each item, 0x1: disabled; an array as programs have them; owned
    UHandle itemValues;  // the items' values in the ring's type; owned; null: each item's place

    const HeapObjSaveTable& SaveTable() const override;
    SaveLoadErr LoadObjectData(HeapLoad& load, const SLTag& tag, const SaveField& field) override;
    MgErr EndLoadData(HeapLoad& load) override;
    BasicObject* Init(Point place, int16_t templateId) override;
    MgErr Dispose(int32_t mode) override;
    MgErr CompleteCopy(BasicObject* source, int32_t mode) override;
    MgErr InspectState() override;
    uint32_t Size(const Rect* r, int32_t changedPart) override;
    void* DataPtr(BasicObject* part, int32_t mode) override;
    uint32_t Mouse(const ToolRecord& tool, DoitStep at, ActionRecord& record) override;
    uint32_t Doit(DoitStep at, uint32_t action, ActionRecord& record) override;
    uint32_t DisplayVal(const void* old, const void* value, int32_t form) override;
    void CalcCoordSystemClipRect(BasicObject* child, Rect* clip) override;
    bool CanAcceptFixedPoint() const override { return false; }
    int32_t RefClass() const override;

    MultiLabel* ItemText() const;  // null when the ring has none; also the next
    MultiCosmetic* ItemPictures() const;
    RingContent GetRingForm() const {
        return !ItemPictures() ? kTextsOnly : ItemText() ? kPicturesAndTexts : kPicturesOnly;
    }

    int32_t RingItemCount() const;
    bool RingItemDisabled(int32_t item) const;  // items beyond the ends count as the last or first one
    MgErr DisableItem(int32_t item, bool disabled);
    const void* RingItemValue(int32_t item) const;    // null when the item has no value of its own
    int32_t RingValueIndex(const void* value) const;  // the item with the value, or kOtherValue
    bool MayBeTyped(const void* value) const;         // the value is an item's, or the ring takes others, too
    uint32_t RingSelectItem(int32_t item);            // sets the ring's value, as the user does; reply bits
    uint32_t StepItem(ActionRecord& record);          // see controls/IncDec.h

    // Replaces the items. Without values the value of each item is its place.
    MgErr SetRingItems(CPStrHandle texts, UHandle values);
    // Inserts an item in front of another. Without a picture it shows none. Items get values of their own by
    // SetRingItems.
    MgErr InsertRingItem(ConstPStr text, const MultiCosmetic::Entry* picture, int32_t before, bool disabled);
    MgErr ClearRingItems();
    MgErr CopyRingItems(const StdRing& source);  // replaces the ring's own items; error kErrBadArg: the source has none
    MgErr SyncRingItemCount();                   // makes one flag for each text or picture
    uint32_t RefreshItems();                     // call it after the items have changed

    // Properties and methods for programs, see heapobjs/ObjectProperties.h.
    uint32_t StringsProperty(PropCall& call);
    uint32_t ValuesProperty(PropCall& call);
    uint32_t StringsAndValuesProperty(PropCall& call);
    uint32_t DisabledItemsProperty(PropCall& call);
    uint32_t OtherValuesProperty(PropCall& call);

protected:
    void DrawValueParts(const void* value, int32_t state) override;

private:
    int32_t CountShownItems() const;
    int32_t SelectableCount() const;
    bool ShowItemText(const void* value);
    uint32_t OpenMenu(int32_t partID);
    uint32_t EditOtherValue();
};

// Sets the items of a new ring, or of a new combo box, whose values are texts (an LStrArrayHandle). Of items with the
// same value only the first one stays. Without values the value of an item is its place, or its name in a combo box.
enum NewItemOptions : uint32_t {
    kItemsTakeOthers = 0x1,  // the user may type other values
    kItemsShowNumber = 0x2,  // a ring shows it beside the item
};
MgErr PopulateSparseRingDDO(DDO* control, CPStrHandle names, UHandle values, uint32_t options);
