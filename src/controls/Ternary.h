// A check box with three states: off, on, and neither. A click goes on to the next one.
#pragma once
#include "heapobjs/DDO.h"

class MultiLabel;

class Ternary final : public DDO {
public:
    static constexpr uint32_t kHasTwoStates = 0x10000;  // a bit of objFlags
    enum PartIds : int32_t { kCheckTextPart = 110, kCheckBoxPart = 111 };
    enum State : int32_t { kOff = 0, kOn = 1, kMixed = 2 };

    BasicObject* Init(Point place, int16_t templateId) override;
    void GetRect(Rect* out, int32_t selector) override;
    uint32_t ResetPartSize() override;
    uint32_t Mouse(const ToolRecord& tool, DoitStep at, ActionRecord& record) override;
    uint32_t Doit(DoitStep at, uint32_t action, ActionRecord& record) override;
    void Draw(void* data, int32_t mode) override;
    uint32_t DisplayVal(const void* old, const void* value, int32_t form) override;

    // Properties and methods for programs, see heapobjs/ObjectProperties.h.
    uint32_t TextsProperty(PropCall& call);

private:
    int32_t StateOf(const void* value) const;  // null counts as off
    int16_t Face(int32_t partID, int32_t state) const;
    uint32_t Advance();
    uint32_t Press(int32_t event, Point where);
    MultiLabel* Text() const;  // null in a damaged panel
};
