// An object of a class that the program defines. It shows the icon of the class, or its name, and a mark when its data
// are not those of the class's default value.
#pragma once
#include "controls/Refnum.h"

class UDClassDDO final : public BaseRefNum {
public:
    enum Flags : uint32_t { kIsGeneric = 0x200000, kShowsGreyed = 0x400000 };
    static constexpr int32_t kClassIconPart = 97;

    MgErr CompleteCopy(BasicObject* source, int32_t mode) override;
    uint32_t SetIndicator(bool indicator) override;
    void Draw(void* data, int32_t mode) override;
    uint32_t DisplayVal(const void* old, const void* value, int32_t form) override;

private:
    void DrawClass(const Part& part) const;
};
