// Knows the names of one class of I/O resources: instruments, tasks, machines. TagService.h finds the provider of a
// class. UI thread.
#pragma once
#include <string>
#include <vector>

#include "qxrt/Strings.h"
#include "qxrt/Variant.h"

// Arrays of variants as typed data have them; they own their elements, which may be null.
struct VariantArray {
    int32_t cnt;
    int32_t padding;
    QxVariant* elt[1];
};
using VariantArrayHandle = VariantArray**;
MgErr VariantArraySetSize(VariantArrayHandle* var, int32_t count);  // 0 disposes the array

// Names, and for each a variant with the attributes below; a provider may give only one of the two.
//
//     "n"   string; the name. Commands of the engine have none: they are called as the menu calls them
//     "id"  uint32_t; 0 a name, -1 a separator, else a command of the control's menu
//     "g"   uint32_t; the symbol beside it
//     "f"   uint32_t; 1 disabled, 2 checked; 0x10000 shown while the VI runs, 0x20000 while it is edited
struct TagNames {
    TagNames() = default;
    TagNames(const TagNames&) = delete;
    TagNames& operator=(const TagNames&) = delete;
    ~TagNames();
    void Swap(TagNames& other);
    int32_t Count() const { return attributes ? (*attributes)->cnt : 0; }

    LStrArrayHandle names = nullptr;
    VariantArrayHandle attributes = nullptr;
};
std::vector<std::string> ListNames(const TagNames& names);  // without the commands
MgErr SetNameEntryAttributes(QxVariant** entry, const LStr* name, uint32_t symbol, int32_t command);

struct NameQuery {
    uint64_t context = 0;  // the application context whose names are wanted
    std::string tagClass;
    const QxVariant* attributes = nullptr;  // as in TagVariants.h; may be null
    bool takesLater = false;                // the caller asks again when the names aren't there soon
    uint64_t client = 0;                    // who has kept the names of the last answer; 0: nobody
};

class NameProvider {
public:
    enum : int32_t {  // answers of GetIOControlNames beside errors
        kNamesUnchanged = 1,
        kNamesNotReady = 2,  // ask again later
        kNotOffered = 4,
        kNoProvider = 8,  // no provider knows such names
    };
    enum Mode : uint32_t { kIfChanged = 0, kSearchAgain = 1, kAttributesAreNew = 2 };
    virtual MgErr GetIOControlNames(const NameQuery& query, uint32_t mode, TagNames* out) = 0;
    virtual MgErr GetIOControlAttributes(const NameQuery&, LStrHandle name,
                                         LStrArrayHandle* out) = 0;  // what the name stands for
    virtual void ReleasingIOControlNameList(const NameQuery&) {}     // nobody keeps the names any more
    // These serve the menu of a control, whose refnum they get. 0: the provider doesn't know the item.
    enum MenuOption : uint32_t { kMenuOnceMore = 1, kMenuOfPanel = 2, kMenuOfIndicator = 4, kSubMenu = 8 };
    virtual MgErr GetIOControlRtClickMenuItems(const NameQuery&, uint32_t, uint32_t, VariantArrayHandle*) {
        return kNotOffered;
    }
    virtual int32_t HandleIOControlMenuItem(const NameQuery&, uint32_t, LStrHandle, int32_t, bool) { return 0; }
    virtual MgErr GetInfo(const NameQuery&, int32_t, const QxVariant*, QxVariant**) { return kNotOffered; }
    virtual MgErr DoAction(const NameQuery&, uint32_t, int32_t, const QxVariant*, QxVariant**) { return kNotOffered; }
    virtual void AddRef() {}
    virtual void Release() {}
    virtual void ReleasingAppRef(const NameQuery&) {}  // the context won't ask any more

protected:
    virtual ~NameProvider() = default;
};
