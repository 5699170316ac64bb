// A Boolean: a button, a lamp or a switch. A click changes its value when the button goes down, when it goes up again
// over it, or for as long as it is down. Latched ones go back when the program has read them.
#pragma once
#include "heapobjs/DDO.h"

class StdBool final : public DDO {
public:
    enum Action : uint32_t {  // of its flags; none: when the button goes down
        kBackOnRelease = 0x10000,
        kLatches = 0x20000,
        kOnRelease = 0x40000,
    };
    Point MinButSize;  // the button's, as the user has sized it

    const HeapObjSaveTable& SaveTable() const override;
    uint32_t Size(const Rect* r, int32_t changedPart) override;  // a text within the button is never larger than that
    uint32_t ShowHide(int32_t partID, int32_t mode, ActionRecord& record, int32_t* status) override;
    uint32_t Message(int32_t code, ObjMessage& message) override;
    uint32_t Doit(DoitStep at, uint32_t action, ActionRecord& record) override;
    void* DataPtr(BasicObject* part, int32_t mode) override;
    void Draw(void* data, int32_t mode) override;
    uint32_t DisplayVal(const void* old, const void* value, int32_t form) override;

private:
    uint32_t Toggle();
    uint32_t SetValue(bool value);
    void RememberButtonSize();
    uint32_t SizeButton(const Rect& r);
    uint32_t FitButtonToText();
    uint32_t Press(int32_t event, Point where, int32_t partID);
    uint32_t PressForRelease(int32_t event, Point where);
    uint32_t TakeKey(const ActionRecord& record);
    uint32_t Redisplay();
    int16_t Look(bool value) const;
};
