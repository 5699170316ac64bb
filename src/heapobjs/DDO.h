// Controls and indicators: objects that show a value of the program. Their owner has the value: see DataPtr.
//
// A class of controls overrides DisplayVal and Draw, and whatever else is special about it; the rest it leaves to this
// one:
//
//     actions      Doit first hands them to this class, which finds the part that they are for and lays out the others
//                  when it has another size. Then the control does what the action means for its value:
//                  BkUpDSObject, the new value through DataPtr(this, kDataWritten), DisplayObjNow, kReplyValueChanged.
//     drawing      the parts, each with its piece of the value, and DrawMarks at the end.
//     properties   its own ids; heapobjs/PropCall.h says more.
#pragma once
#include "heapobjs/CLStrObj.h"
#include "heapobjs/Part.h"
#include "tdcore/TDImpPtr.h"

class Scale;  // graphs/Scale.h
enum RecipeKind : int32_t { kDefaultData = 0, kOperateData = 1 };
struct ValueRange;  // controls/DataRanges.h

struct NewValueMessage : ObjMessage {
    TDImpPtr type;
    const void* data = nullptr;
};

class DDO : public Grouper {
public:
    // Bits of objFlags. Each class has its own meaning for 0x10000 and 0x40000.
    enum DDOFlags : uint32_t {
        kTakesFocusKeys = 0x2000,  // handles the keys that move the focus, rather than giving the focus up
        kIgnoresWheel = 0x4000,
        kMark10000 = 0x10000,
        kMark40000 = 0x40000,
    };
    static constexpr uint16_t kRangeBits = 0x1E0;  // bits of dsw: the value has limits

    BasicObject* description;  // a CLStrObj with the text for help; null for none
    uint16_t dsw;
    int16_t ddoIndex;           // among the controls of its panel
    uint32_t typeDesc;          // the index of the value's type in the VI's types; 0: none
    int32_t mouseWheelSupport;  // 0 to 3; with 1 and 3, the control handles the wheel itself

    const HeapObjSaveTable& SaveTable() const override { return Table(); }
    static const HeapObjSaveTable& Table();
    SaveLoadErr LoadObjectData(HeapLoad& load, const SLTag& tag, const SaveField& field) override;
    MgErr EndLoadData(HeapLoad& load) override;
    BasicObject* Init(Point place, int16_t templateId) override;
    MgErr CopyToHeap(ObjectHeap* to, Point offset, uint32_t flags) override;
    uint32_t TypeDescIndex() const override { return typeDesc; }
    DataManagerRecipe* PrivateDataRecipe() override;
    DataManagerRecipe* OperateDataRecipe() override { return OpDefDataRecipe(kOperateData); }
    DataManagerRecipe* DefaultDataRecipe() override { return OpDefDataRecipe(kDefaultData); }
    bool IsTypeCompatible(const TDImpPtr& type) override;  // whether such values can be converted without a loss
    uint32_t SetIndicator(bool indicator) override;
    uint32_t Size(const Rect* r, int32_t changedPart) override;  // fits the parts to the main part
    // selector 2, 5, 7: the main part; 3: the main part with its companions, and a frame around them; others: all
    // parts.
    void GetRect(Rect* out, int32_t selector) override;
    uint32_t GrowLimits(uint32_t options, GrowRecord& grow, bool passUp) override;
    uint32_t PrepareGrow(uint32_t options, GrowRecord& grow) override;
    uint32_t Mouse(const ToolRecord& tool, DoitStep at, ActionRecord& record) override;
    uint32_t Doit(DoitStep at, uint32_t action, ActionRecord& record) override;
    void Draw(void* data, int32_t mode) override;
    void DrawOutline(Point offset, uint32_t mode) override;
    uint32_t ShowHide(int32_t partID, int32_t mode, ActionRecord& record, int32_t* status) override;
    bool GetLabelRect(Rect* out) override;
    uint32_t Message(int32_t code, ObjMessage& message) override;
    uint32_t Adopt(BasicObject* child, int32_t argument, int32_t mode, BasicObject** adopted) override;
    void RedirectToScratch() override;
    CLStrObj* GetDescription() const override;
    void SetDescription(CLStrObj* text) override { description = text; }
    uint32_t Traverse(ObjTraversal& walk) override;
    void Invalidate(int32_t mode) override;

    // Shows a value as if the user had entered it, and answers kReplyValueChanged, which brings it to the program.
    // Beeps for a value of an unsuitable type, and leaves the control unchanged.
    virtual uint32_t TakeValue(const TDImpPtr& type, const void* value);

    void TakeFocusAfterClick();  // for panels where a click gives any control the focus

    virtual void DrawFocusFrame(Point offset);  // uses the current pen
    virtual bool CanAcceptTypeCode(uint16_t) const { return true; }
    virtual bool CanAcceptType(const TDImpPtr&) const { return true; }
    virtual void SetElementData(void*, void*) {}  // tells a container where an element has its value
    virtual bool QueryFlag40000() const;
    virtual bool GetValueRange(ValueRange*) const { return false; }  // the limits of a number; false: it has none
    // For a scale whose markers stand for the control's items: finds the text of an item, and may change its value.
    // Index -1 only asks whether there are such items.
    virtual bool HasItemScale(const Scale*, int32_t, std::string*, double*) const { return false; }

    // Copies what another control keeps beside its value, such as ranges, as far as this one has the same.
    virtual MgErr CopyPrivateData(DDO*) { return kErrNone; }

protected:
    // The recipe for the value, or for the default value: see heapobjs/PreserveData.h. Null: the value stays as it is.
    virtual DataManagerRecipe* OpDefDataRecipe(RecipeKind kind);
    void DrawMarks();  // draws the focus frame, and greys a disabled control; call it after drawing the control
    MgErr UseType(TDImpPtr type);  // adds the type, with the control's name, to the VI's types; for new controls
    // Changes the type, and converts the value, which becomes the new type's default if that fails. Only while no
    // program knows the old type, and not inside a container, whose own type depends on it.
    MgErr ChangeType(const TDImpPtr& type);

private:
    enum WheelState : uint8_t { kWheelIsAway, kWheelEnters, kWheelIsArmed };
    void NoteWheel(const ToolRecord& tool);
    uint32_t WheelActionAt(ActionRecord& record) const;
    uint32_t ActionOutsideEditing(const ToolRecord& tool, uint32_t action, ActionRecord& record);
    uint32_t DoitItself(uint32_t action, ActionRecord& record);
    uint32_t TakeKeyEvent(ActionRecord& record);
    uint32_t TakeFocus();
    uint32_t GiveUpFocus(uint32_t reply);

    // Turning the wheel scrolls the panel, and moves controls under the pointer. These get the wheel only after the
    // mouse has moved.
    WheelState m_wheelState;
    Point m_wheelPoint;
};
