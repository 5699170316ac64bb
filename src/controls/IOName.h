// The name of a resource of an instrument: a string with a list of the names that there are. In the control of a refnum
// it shows and changes the name of what that refers to.
#pragma once
#include "controls/String.h"
#include "mgcore/Path.h"

class StdRefNum;

class StdTag final : public StdString {
public:
    enum SelLabFlags : uint32_t { kAllowsOtherNames = 0x10, kHoldsList = 0x80 };
    uint32_t selLabFlags, selLabData;
    int32_t tagType;
    Path tagDLLPath;  // saved for the engine's editor: nothing is loaded from there
    LStrHandle tagDLLName;
    uint32_t OMRCFlags;

    StdRefNum* OwningRefnum() const;  // null for one of its own

    const HeapObjSaveTable& SaveTable() const override;
    uint32_t SetIndicator(bool indicator) override;
    uint32_t Property(PropCall& call) override;
    uint32_t DisplayVal(const void* old, const void* value, int32_t form) override;

protected:
    const LStr& NameOfValue(const LStr& value) override;
    MgErr StoreTyped(const uint8_t* text, int32_t length) override;

private:
    uint32_t ShowBrowsePart(bool show);
    uint32_t OptionProperty(uint32_t option, PropCall& call);
    uint32_t RefnumNameProperty(StdRefNum* refnum, int32_t mode, PropCall& call);
};
