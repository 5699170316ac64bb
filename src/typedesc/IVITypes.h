// What the type services ask of a VI and of its heaps.
#pragma once
#include <memory>
#include <string>

#include "tdcore/TMTypeList.h"

class IVITypes {
public:
    virtual IVITypes* Master() = 0;  // itself, but for a clone
    virtual uint32_t SavedVersion() const = 0;
    virtual uint64_t Context() const = 0;
    virtual TMTypeList* OwnTypes() = 0;      // all that its saved heaps and data refer to
    virtual TMTypeList* LibraryTypes() = 0;  // those of its library, which take their place; null when there are none
    virtual std::string PathText() const = 0;

protected:
    ~IVITypes() = default;

private:
    friend class TypeManager;
    std::unique_ptr<TMTypeList> m_panelTypes;  // of its panel's objects, by type index. A clone has its master's
};

struct TypedHeap {
    IVITypes* vi;
    uint32_t kind;  // FourCC("FPHP") for a front panel, which alone has types
};
