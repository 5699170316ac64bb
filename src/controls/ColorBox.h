// Numbers that show as colours: the colour box, whose value is a colour, and the colour ramp, which has a colour for
// each number of its scale.
#pragma once
#include "controls/Numeric.h"

class Scale;

constexpr int32_t kColorRampClass = 101;

class StdColor final : public StdNumeric {
public:
    static constexpr uint32_t kAllowsTransparent = 0x100000;  // a bit of objFlags
    // How many bits the colours have that users may choose; 0: all colours.
    int32_t depth;

    const HeapObjSaveTable& SaveTable() const override;
    uint32_t Mouse(const ToolRecord& tool, DoitStep at, ActionRecord& record) override;
    uint32_t Doit(DoitStep at, uint32_t action, ActionRecord& record) override;
    uint32_t DisplayVal(const void* old, const void* value, int32_t form) override;
    uint32_t TakeValue(const TDImpPtr& type, const void* value) override;

    // Properties and methods for programs, see heapobjs/ObjectProperties.h.
    uint32_t TransparentProperty(PropCall& call);

protected:
    void DrawValueParts(const void* value, int32_t state) override;

private:
    uint32_t ColorOf(const void* value) const;
    uint32_t SetColor(uint32_t color);
    uint32_t Choose();
};

class StdRamp final : public StdNumeric {
public:
    uint32_t SetColors(int32_t partID, int32_t partOrder, uint32_t fore, uint32_t back, uint32_t mask) override;
    uint32_t Doit(DoitStep at, uint32_t action, ActionRecord& record) override;
    uint32_t DisplayVal(const void* old, const void* value, int32_t form) override;
    uint32_t InternalPopUp(ActionRecord& record) override;

    Scale* GetScale() const;  // null in a damaged panel
    uint32_t ColorOf(const void* value) const;

protected:
    void DrawValueParts(const void* value, int32_t state) override;

private:
    uint32_t ValueAtPointer(const ActionRecord& record);
};

// The user chooses a colour in a menu at the part. False: he has chosen none. depth: how many bits the colours have
// that are offered; 0: all colours.
bool PickColorBelow(const Part* part, bool offersTransparent, uint32_t* color, int32_t depth = 0);
