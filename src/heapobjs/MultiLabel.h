// Labels whose text depends on their owner's value.
#pragma once
#include <string_view>

#include "heapobjs/Label.h"
#include "qxrt/Strings.h"

class MultiLabel : public Label {  // shows one text of a list: the items of a ring, the texts of a Boolean
public:
    int32_t index;    // the index of the shown text
    CPStrHandle buf;  // the texts, owned; null when there are none

    const HeapObjSaveTable& SaveTable() const override { return Table(); }
    static const HeapObjSaveTable& Table();
    MgErr EndLoadData(HeapLoad& load) override;
    uint32_t Size(const Rect* r, int32_t changedPart) override;  // null: makes room for the largest text
    uint32_t Mouse(const ToolRecord& tool, DoitStep at, ActionRecord& record) override;
    uint32_t Doit(DoitStep at, uint32_t action, ActionRecord& record) override;
    uint32_t LocateObject(ObjRecipe& place) override;  // finds one of its texts
    void Draw(void* data, int32_t mode) override;      // data: a 16-bit index, or null to keep the current one
    uint32_t DisplayVal(const void* old, const void* data, int32_t form) override;

    int32_t TextCount() const { return buf ? (*buf)->cnt : 0; }
    MgErr ReplaceText(int32_t i);                             // shows the text again, even if the index is the same
    MgErr SetEntry(int32_t i, std::string_view text);         // cuts the text at 255 bytes
    MgErr SetEntryAndHeld(int32_t i, std::string_view text);  // a button's: also the one for while it is held
    MgErr Rename(std::string_view text);                      // what shows, for programs
    int32_t EntryOfValue() const;  // that of the control's value, also while it is held and another one shows

private:
    // Shows a text, unless one is being edited, and pins the index. True when the shown text has changed.
    bool Show(uint32_t wanted);
};

class NumericLabel final : public Label {  // a number in the form that a format describes
public:
    LStrHandle format;  // owned; null means "%0.2f"

    const HeapObjSaveTable& SaveTable() const override;
    uint32_t Size(const Rect* r, int32_t changedPart) override;  // null: makes room for the lines of the format
    void Draw(void* data, int32_t mode) override;                // data: the owner's value, or null to keep the text
    uint32_t DisplayVal(const void* old, const void* data, int32_t form) override;

private:
    MgErr ShowValue(const void* data);
};

class SelectLabel final : public Label {  // a text with a menu of texts to choose from
public:
    int32_t nVisItems, width;  // the size of the menu

    const HeapObjSaveTable& SaveTable() const override;
};
