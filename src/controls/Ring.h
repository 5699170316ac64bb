// A ring: a number that stands for one of a list of items, which show as texts or pictures. An enumeration is one, too.
// Item i has the value i, or one of its own. The user chooses items from a menu or steps through them; what he typed
// instead, where that is allowed, and what else a program writes shows in angle brackets.
#pragma once
#include "controls/Numeric.h"
#include "heapobjs/MultiCosmetic.h"
#include "qxrt/Strings.h"

class MultiLabel;

class StdRing final : public StdNumeric {
public:
    enum Flags : uint32_t {
        kLastIsUndefined = 0x800000,  // the last item is none that the user can choose
        kTakesOtherValues = 0x4000000,
        kEqualPictures = 0x10000000,
    };
    enum RingContent : int32_t { kTextsOnly = 0, kPicturesOnly = 1, kPicturesAndTexts = 2 };
    static constexpr int32_t kOtherValue = -1;  // in place of an item

    int16_t cols;        // of the menu of pictures; 0: as many as it takes
    UHandle itemFlags;   // a u32 for each item, 0x1: disabled; an array of the program's, owned, as the next
    UHandle itemValues;  // of the ring's type; null: each has its place

    const HeapObjSaveTable& SaveTable() const override;
    SaveLoadErr LoadObjectData(HeapLoad& load, const SLTag& tag, const SaveField& field) override;
    MgErr EndLoadData(HeapLoad& load) override;
    BasicObject* Init(Point place, int16_t templateId) override;
    MgErr Dispose(int32_t mode) override;
    MgErr CompleteCopy(BasicObject* source, int32_t mode) override;
    MgErr InspectState() override;
    void* DataPtr(BasicObject* part, int32_t mode) override;
    uint32_t Mouse(const ToolRecord& tool, DoitStep at, ActionRecord& record) override;
    uint32_t Doit(DoitStep at, uint32_t action, ActionRecord& record) override;
    uint32_t DisplayVal(const void* old, const void* value, int32_t form) override;
    void CalcCoordSystemClipRect(BasicObject* child, Rect* clip) override;
    bool CanAcceptFixedPoint() const override { return false; }
    int32_t RefClass() const override;

    MultiLabel* ItemText() const;  // these two: null without one
    MultiCosmetic* ItemPictures() const;
    RingContent GetRingForm() const {
        return !ItemPictures() ? kTextsOnly : ItemText() ? kPicturesAndTexts : kPicturesOnly;
    }

    int32_t RingItemCount() const;
    bool RingItemDisabled(int32_t item) const;  // pinned
    MgErr DisableItem(int32_t item, bool disabled);
    const void* RingItemValue(int32_t item) const;    // null when it has none of its own
    int32_t RingValueIndex(const void* value) const;  // kOtherValue for none
    bool MayBeTyped(const void* value) const;         // it is an item's, or the ring takes others, too
    uint32_t RingSelectItem(int32_t item);            // as the user does; what has changed
    uint32_t StepItem(ActionRecord& record);          // see controls/IncDec.h

    // New items. Without values each has its place.
    MgErr SetRingItems(CPStrHandle texts, UHandle values);
    // One more, in front of that item. Without a picture it shows none; values of their own come with SetRingItems.
    MgErr InsertRingItem(ConstPStr text, const MultiCosmetic::Entry* picture, int32_t before, bool disabled);
    MgErr ClearRingItems();
    MgErr CopyRingItems(const StdRing& source);  // in the place of those that it has; 1: there are none
    MgErr SyncRingItemCount();                   // one flag for each text or picture
    uint32_t RefreshItems();                     // after they have changed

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

// The items of a new ring, or of a new combo box, whose values are texts (an LStrArrayHandle). Of those with the same
// value only the first one stays. Without values each has its place, or its name.
enum NewItemOptions : uint32_t {
    kItemsTakeOthers = 0x1,  // the user may type values that are no item's
    kItemsShowNumber = 0x2,  // of a ring, beside the item
};
MgErr PopulateSparseRingDDO(DDO* control, CPStrHandle names, UHandle values, uint32_t options);
