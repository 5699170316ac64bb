// A Boolean: a button, a lamp or a switch. A click changes its value when the button goes down, when it goes up again
// over it, or for as long as it is down. Latched ones go back when the program has read them.
#pragma once
#include "heapobjs/DDO.h"

class MultiCosmetic;
class MultiLabel;

class StdBool final : public DDO {
public:
    enum Action : uint32_t {  // bits of objFlags; without any, the value changes when the button goes down
        kBackOnRelease = 0x10000,
        kLatches = 0x20000,
        kOnRelease = 0x40000,
    };
    Point MinButSize;  // the button's size, as set by the user

    const HeapObjSaveTable& SaveTable() const override;
    MgErr EndLoadData(HeapLoad& load) override;
    BasicObject* Init(Point place, int16_t templateId) override;
    // A text within the button is never larger than the button.
    uint32_t Size(const Rect* r, int32_t changedPart) override;
    void GetRect(Rect* out, int32_t selector) override;
    uint32_t ResetPartSize() override;
    uint32_t ShowHide(int32_t partID, int32_t mode, ActionRecord& record, int32_t* status) override;
    uint32_t SetColors(int32_t partID, int32_t partOrder, uint32_t fore, uint32_t back, uint32_t mask) override;
    uint32_t Message(int32_t code, ObjMessage& message) override;
    uint32_t Doit(DoitStep at, uint32_t action, ActionRecord& record) override;
    void* DataPtr(BasicObject* part, int32_t mode) override;
    void Draw(void* data, int32_t mode) override;
    void DrawOutline(Point offset, uint32_t mode) override;
    void Invalidate(int32_t mode) override;
    uint32_t DisplayVal(const void* old, const void* value, int32_t form) override;
    uint32_t FitButtonToText();  // also makes it smaller, but not than its user has set it

    // Properties and methods for programs, see heapobjs/ObjectProperties.h.
    uint32_t TextsProperty(PropCall& call);
    uint32_t ColorsProperty(PropCall& call);
    uint32_t LockTextProperty(PropCall& call);
    uint32_t SeveralTextsProperty(PropCall& call);

private:
    bool IsLatched() const;
    bool IsSamePress(const ActionRecord& record) const;
    uint32_t Toggle();
    uint32_t SetValue(bool value);
    uint32_t Press(const ActionRecord& record);
    uint32_t PressForRelease(const ActionRecord& record);
    uint32_t TakeKey(const ActionRecord& record);
    uint32_t Redisplay();

    int16_t Look(const void* value) const;  // the number of the face for a value; null is false
    void DrawFaces(const void* value, int32_t state);
    bool IsDefaultButton() const;   // Enter presses this button
    MultiCosmetic* Button() const;  // null when that part is something else; also the next
    MultiLabel* ButtonText() const;

    void RememberButtonSize();
    uint32_t SizeButton(const Rect& r);
    uint32_t TextsHaveChanged(MultiLabel* text, PropCall& call);
};
