// Controls and indicators: what shows a value of the program. The value itself is with their owner: see DataPtr.
//
// A class of controls answers DisplayVal and Draw, and whatever else is its own; the rest it leaves to this one:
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
    // Of its flags. Classes give a meaning of their own to 0x10000 and 0x40000.
    enum DDOFlags : uint32_t {
        kTakesFocusKeys = 0x2000,  // itself, rather than giving the focus up
        kIgnoresWheel = 0x4000,
        kMark10000 = 0x10000,
        kMark40000 = 0x40000,
    };
    static constexpr uint16_t kRangeBits = 0x1E0;  // of dsw: its value has limits

    BasicObject* description;  // a CLStrObj with the text for help; null for none
    uint16_t dsw;
    int16_t ddoIndex;           // among the controls of its panel
    uint32_t typeDesc;          // of its value, in the VI's types; 0: none
    int32_t mouseWheelSupport;  // 0 to 3; it takes the wheel itself with 1 and 3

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
    bool IsTypeCompatible(const TDImpPtr& type) override;  // a value of that type can be its own without a loss
    uint32_t SetIndicator(bool indicator) override;
    uint32_t Size(const Rect* r, int32_t changedPart) override;  // its parts follow its main one
    // 2, 5, 7: the main part; 3: with what belongs to it, and a frame around that; else all parts.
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

    // As if the user had entered it: shown, and with kReplyValueChanged on its way to the program. A value that is
    // something else leaves the control as it is, and sounds.
    virtual uint32_t TakeValue(const TDImpPtr& type, const void* value);

    void TakeFocusAfterClick();  // in panels where clicks give it to any control

    virtual void DrawFocusFrame(Point offset);  // with the current pen
    virtual bool CanAcceptTypeCode(uint16_t) const { return true; }
    virtual bool CanAcceptType(const TDImpPtr&) const { return true; }
    virtual void SetElementData(void*, void*) {}  // of a container, where an element has its value
    virtual bool QueryFlag40000() const;
    virtual bool GetValueRange(ValueRange*) const { return false; }  // of a number; false: it has none
    // Of a scale whose markers stand for the control's items: the text of one, whose value it may change. -1 only asks.
    virtual bool HasItemScale(const Scale*, int32_t, std::string*, double*) const { return false; }

    // Takes over what another one keeps beside its value, as far as it has the same: ranges, say.
    virtual MgErr CopyPrivateData(DDO*) { return kErrNone; }

protected:
    // For its value, or the default one: see heapobjs/PreserveData.h. Null: that stays as it is.
    virtual DataManagerRecipe* OpDefDataRecipe(RecipeKind kind);
    void DrawMarks();  // what lies over a control that has drawn itself: the frame of the focus, grey when disabled
    MgErr UseType(TDImpPtr type);  // a new control has values of it, and is their name
    // Only while no program knows the type that it has, and not in a container, whose type says the same. The value is
    // converted, or else becomes the new type's default.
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

    // Turning the wheel over a panel moves controls under the pointer. They get it only when the mouse has moved.
    WheelState m_wheelState;
    Point m_wheelPoint;
};
