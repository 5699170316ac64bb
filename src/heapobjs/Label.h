// Text on the panel: names and captions of controls, the text in them, and comments.
#pragma once
#include "heapobjs/Cosmetic.h"

struct TextRecord;

enum LabelFlags : uint32_t {
    kFitsWidth = 0x20000,  // fits its width to the text; the next one, the height
    kFitsHeight = 0x40000,
    kBackslashCodes = 0x1000000,
    kInAngleBrackets = 0x8000000,
};

class Label : public Cosmetic {
public:
    BasicObject* attachment;  // the arrow to the object that a comment is about, or null
    TextRecord* textRec;      // owned; null when memory ran out

    const HeapObjSaveTable& SaveTable() const override { return Table(); }
    static const HeapObjSaveTable& Table();
    SaveLoadErr LoadObjectData(HeapLoad& load, const SLTag& tag, const SaveField& field) override;
    MgErr EndLoadData(HeapLoad& load) override;
    BasicObject* Init(Point place, int16_t templateId) override;
    void CoordinatesAreAbsolute(bool isOld) override;
    uint32_t OffsetBy(Point offset) override;
    uint32_t Size(const Rect* r, int32_t changedPart) override;  // null: fits the label to its text, as its flags say
    uint32_t SetColors(int32_t partID, int32_t partOrder, uint32_t fore, uint32_t back, uint32_t mask) override;
    MgErr Dispose(int32_t mode) override;
    MgErr CompleteCopy(BasicObject* source, int32_t mode) override;
    void Draw(void* data, int32_t mode) override;
    uint32_t ShowHide(int32_t partID, int32_t mode, ActionRecord& record, int32_t* status) override;
    uint32_t DisplayVal(const void* old, const void* text, int32_t form) override;  // text: an LStr
    uint32_t Mouse(const ToolRecord& tool, DoitStep at, ActionRecord& record) override;
    uint32_t Doit(DoitStep at, uint32_t action, ActionRecord& record) override;
    uint32_t Message(int32_t code, ObjMessage& message) override;
    uint32_t Property(PropCall& call) override;
    void RedirectToScratch() override;
    int32_t RefClass() const override;

    MgErr SetText(const uint8_t* text, int32_t length);  // lays the text out as the label's flags say
    LStrHandle GetText() const;                          // owned by the text record; null without one
    bool ShowText(const LStr& text);  // whether the text has changed; leaves a text alone that the user is editing
    // Keeps an edited or scrolled text aside while the other elements of an array are drawn with the same label: see
    // DoEditText.
    // True when the label may show another text now.
    bool PutEditAside();

private:
    void SetTextRect(const Rect& frame);
    Rect NaturalFrame(const Rect& frame);
    void ForgetEdit();
};

// Copies the text of an object's label, or of a label itself. False, and an empty text, when there is none.
bool ObjGetLabelText(const BasicObject* object, PStr text);
