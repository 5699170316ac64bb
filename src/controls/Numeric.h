// A number: its value as text, arrows that step it, and perhaps its unit, its radix and a lamp for overflow. It may
// have a range: see controls/DataRanges.h. Rings, slides and the controls for colours derive from it.
#pragma once
#include "heapobjs/DDO.h"
#include "tdcore/QXDataPtr.h"

enum NumericMenuItem : int32_t {  // how a number is shown, by the items of the menu of its radix; 6: none of them
    kDecimalItem = 1,
    kHexItem = 2,
    kOctalItem = 3,
    kBinaryItem = 4,
    kPrefixItem = 5,
    kNoFormatItem = 6,
};

class StdNumeric : public DDO {
public:
    enum Flags : uint32_t { kMayBeComplex = 0x20000, kKeepsArrows = 0x40000000 };
    enum RangeItem : int32_t { kMinimum = 0, kMaximum = 1, kIncrement = 2 };
    UHandle minMaxInc;  // the range: three values of the number's type, one behind the other; owned; null: none

    const HeapObjSaveTable& SaveTable() const override { return Table(); }
    static const HeapObjSaveTable& Table();
    SaveLoadErr LoadObjectData(HeapLoad& load, const SLTag& tag, const SaveField& field) override;
    MgErr EndLoadData(HeapLoad& load) override;
    BasicObject* Init(Point place, int16_t templateId) override;
    MgErr Dispose(int32_t mode) override;
    MgErr CompleteCopy(BasicObject* source, int32_t mode) override;
    MgErr InspectState() override { return MakeRange(); }
    MgErr CopyPrivateData(DDO* source) override;  // copies the range
    uint32_t SetIndicator(bool indicator) override;
    uint32_t Size(const Rect* r, int32_t changedPart) override;
    uint32_t ResetPartSize() override;
    uint32_t GrowLimits(uint32_t options, GrowRecord& grow, bool passUp) override;
    uint32_t SetColors(int32_t partID, int32_t partOrder, uint32_t fore, uint32_t back, uint32_t mask) override;
    void* DataPtr(BasicObject* part, int32_t mode) override;
    uint32_t Mouse(const ToolRecord& tool, DoitStep at, ActionRecord& record) override;
    uint32_t Doit(DoitStep at, uint32_t action, ActionRecord& record) override;
    uint32_t Message(int32_t code, ObjMessage& message) override;
    void Draw(void* data, int32_t mode) override;
    uint32_t DisplayVal(const void* old, const void* value, int32_t form) override;
    bool GetValueRange(ValueRange* out) const override;
    bool CanAcceptTypeCode(uint16_t code) const override;
    bool CanAcceptType(const TDImpPtr& type) const override;
    virtual bool CanAcceptComplex() const { return objFlags & kMayBeComplex; }
    virtual bool CanAcceptFixedPoint() const { return true; }

    QXDataPtr GetRangeItem(RangeItem which) const;  // without data when there is no range
    MgErr MakeRange();                              // the whole range of the type, where a number may have one
    uint32_t FitNumberText();                       // call it after a change of format or font: makes room for the text
    NumericMenuItem DisplayItem() const;
    uint32_t SetDisplayItem(NumericMenuItem item);
    uint32_t SetNumberFormat(std::string_view format);  // how the text shows the number

protected:
    DataManagerRecipe* OpDefDataRecipe(RecipeKind kind) override;
    // Draws the parts, the last first. Classes with other parts draw those themselves.
    virtual void DrawValueParts(const void* value, int32_t state);

private:
    bool MayHaveRange() const;
    MgErr AllocRange();
    MgErr CopyRange(const StdNumeric& source);  // the source has the same type
    uint32_t ChooseDisplay(Point where);
    uint32_t ToggleOverflow();
};

// The type of a control's value, or of the first of several numbers in it. Null when it is neither a number nor a time.
TDImpPtr SingleNumberType(const BasicObject* control);
