// What the services for types need to know of a VI and its heaps.
#pragma once
#include <memory>
#include <string>

#include "tdcore/TMTypeList.h"

class IVITypes {
public:
    virtual IVITypes* Master() = 0;  // the VI itself, unless it is a clone
    virtual uint32_t SavedVersion() const = 0;
    virtual uint64_t Context() const = 0;
    virtual TMTypeList* OwnTypes() = 0;  // all types that its saved heaps and data refer to
    // The types of its packed library, which are used instead; null: there are none.
    virtual TMTypeList* LibraryTypes() = 0;
    virtual std::string PathText() const = 0;

protected:
    ~IVITypes() = default;

private:
    friend class TypeManager;
    // The types of its panel's objects, by type index; clones use their master's.
    std::unique_ptr<TMTypeList> m_panelTypes;
};

struct TypedHeap {
    IVITypes* vi;
    uint32_t kind;  // FourCC("FPHP") for a front panel; other heaps have no types
};
