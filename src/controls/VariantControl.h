// A variant: its type, its value or both as text, which users may read, scroll and copy, but not change.
#pragma once
#include "heapobjs/DDO.h"

constexpr int32_t kVariantClass = 194;

class StdQxVariant final : public DDO {
public:
    enum Flags : uint32_t { kShowsType = 0x10000, kShowsData = 0x20000 };

    BasicObject* Init(Point place, int16_t templateId) override;
    uint32_t Size(const Rect* r, int32_t changedPart) override;
    uint32_t Mouse(const ToolRecord& tool, DoitStep at, ActionRecord& record) override;
    uint32_t Doit(DoitStep at, uint32_t action, ActionRecord& record) override;
    void Draw(void* data, int32_t mode) override;
    uint32_t DisplayVal(const void* old, const void* value, int32_t form) override;

private:
    LStrHandle CopyText(const void* value) const;  // the caller releases it; null when it can't be made
    void ShowText(const void* value);
};
