// A string: a box with a text, which the user may change. Its value is always the plain bytes; they show as they are,
// with backslash codes, hidden as a password, or as hexadecimal digits.
#pragma once
#include "heapobjs/DDO.h"

class Label;

// Numbers as programs know them.
enum class StringDisplay : int32_t { kNormal = 0, kCodes = 1, kPassword = 2, kHex = 3 };

// The plain bytes of a text with backslash codes. limit: only codes and characters that begin before it count.
std::string TextWithoutCodes(const LStr& text, int32_t limit = INT32_MAX);

class StdString : public DDO {  // combo boxes and names of instruments derive from it
public:
    BasicObject* Init(Point place, int16_t templateId) override;
    uint32_t SetIndicator(bool indicator) override;
    uint32_t Size(const Rect* r, int32_t changedPart) override;  // the frame stays around the text
    uint32_t GrowLimits(uint32_t options, GrowRecord& grow, bool passUp) override;
    uint32_t Mouse(const ToolRecord& tool, DoitStep at, ActionRecord& record) override;
    uint32_t Doit(DoitStep at, uint32_t action, ActionRecord& record) override;
    uint32_t Message(int32_t code, ObjMessage& message) override;
    uint32_t Method(MethodCall& call) override;
    void Draw(void* data, int32_t mode) override;
    uint32_t DisplayVal(const void* old, const void* value, int32_t form) override;
    MgErr MakeDragData(DragData& data) override;  // the selected text

    Label* TextPart() const;  // null when there is none, as in damaged panels
    StringDisplay GetStringDisplayStyle() const;
    uint32_t SetStringDisplayStyle(StringDisplay display);

    // Takes over the text as the user has left it.
    uint32_t CommitStringText(uint32_t reply);
    uint32_t PasteText(std::string_view text);  // over the old one, as if the user had typed it

    // Properties and methods for programs, see heapobjs/ObjectProperties.h.
    uint32_t DisplayProperty(PropCall& call);
    uint32_t UpdatesAtOnceProperty(PropCall& call);
    uint32_t WrapProperty(PropCall& call);
    uint32_t GlyphProperty(PropCall& call);
    uint32_t AppendText(MethodCall& call);
    uint32_t GetLine(MethodCall& call);
    uint32_t FitToText(MethodCall& call);

protected:
    bool HasTextValue() const;                        // false in damaged panels
    const LStr& ShownValue(const void* value) const;  // value: as Draw and DisplayVal get it
    MgErr StoreText(const uint8_t* text, int32_t length);

    // Controls whose values have names answer the name. It is good until the next call.
    virtual const LStr& NameOfValue(const LStr& value) { return value; }
    virtual MgErr StoreTyped(const uint8_t* text, int32_t length) { return StoreText(text, length); }
    enum OwnMenu : int32_t { kDisplayMenu = 301, kItemsMenu = 79 };
    virtual uint32_t OpenMenu(int32_t menu, Point where);

    // Takes the place of `Doit` in controls with a list of texts: the wheel and the arrow keys step through it, and
    // what the user types is completed from it.
    uint32_t DoitWithList(DoitStep at, uint32_t action, ActionRecord& record);
    virtual uint32_t Step(int32_t) { return 0; }
    virtual void CompleteTyped() {}  // the typed text is there, but isn't the value yet
    virtual bool TakesDropped(const std::string&) { return true; }

private:
    // Dragging text: see StringDragging.cpp.
    bool IsOnDraggableText(const ToolRecord& press) const;
    uint32_t MouseWhileDragged(const ToolRecord& tool, DoitStep at);
    uint32_t DoDragAction(uint32_t action, ActionRecord& record);
    uint32_t TrackText(ActionRecord& record);
    uint32_t ShowDropCaret(const ActionRecord& record);
    uint32_t DropText(const ActionRecord& record);
    uint32_t EndTextDrag();

    void DrawStringParts(const void* value, int32_t state);
};
