// Labels whose text comes from their owner's value.
#pragma once
#include <string_view>

#include "heapobjs/Label.h"
#include "qxrt/Strings.h"

class MultiLabel : public Label {  // one of a list: the items of a ring, the texts of a Boolean
public:
    int32_t index;    // of what is shown
    CPStrHandle buf;  // the texts; owned, null for none

    const HeapObjSaveTable& SaveTable() const override { return Table(); }
    static const HeapObjSaveTable& Table();
    MgErr EndLoadData(HeapLoad& load) override;
    uint32_t Size(const Rect* r, int32_t changedPart) override;  // null: so that each of its texts has room
    uint32_t Mouse(const ToolRecord& tool, DoitStep at, ActionRecord& record) override;
    uint32_t Doit(DoitStep at, uint32_t action, ActionRecord& record) override;
    uint32_t LocateObject(ObjRecipe& place) override;  // of one of its texts
    void Draw(void* data, int32_t mode) override;      // data: a 16-bit index, or null for the same as before
    uint32_t DisplayVal(const void* old, const void* data, int32_t form) override;

    int32_t TextCount() const { return buf ? (*buf)->cnt : 0; }
    MgErr ReplaceText(int32_t i);                      // shows it anew, also when it is the same one
    MgErr SetEntry(int32_t i, std::string_view text);  // cut at 255 bytes

private:
    bool Show(uint32_t wanted);  // unless one is edited; the index is pinned. Whether the text is another one now
};

class NumericLabel final : public Label {  // a number as its format has it
public:
    LStrHandle format;  // owned; null stands for "%0.2f"

    const HeapObjSaveTable& SaveTable() const override;
    uint32_t Size(const Rect* r, int32_t changedPart) override;  // null: as many lines as its format has
    void Draw(void* data, int32_t mode) override;  // data: the owner's value, or null for the same text as before
    uint32_t DisplayVal(const void* old, const void* data, int32_t form) override;

private:
    MgErr ShowValue(const void* data);
};

class SelectLabel final : public Label {  // with a menu of texts to choose from
public:
    int32_t nVisItems, width;  // of the menu

    const HeapObjSaveTable& SaveTable() const override;
};
