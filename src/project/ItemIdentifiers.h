// Copies, compares and lists CZDIM records, by which modules name items.
#pragma once
#include <vector>

#include "project/ItemTypes.h"
#include "project/PluginModel.h"

class ItemIdentifier : public CZDIM {  // owns its name and its array
public:
    ItemIdentifier() : CZDIM{sizeof(CZDIM), nullptr, {}, 0, {}, nullptr, 0} {}
    explicit ItemIdentifier(const QXGuidType& item, const QXGuidType& itemType = {}) : ItemIdentifier() {
        id = item;
        type = itemType;
    }
    explicit ItemIdentifier(const CZDIM& other) : ItemIdentifier() { Assign(this, other); }
    ItemIdentifier(const ItemIdentifier& other) : ItemIdentifier(static_cast<const CZDIM&>(other)) {}
    ItemIdentifier& operator=(const ItemIdentifier& other) {
        if (this != &other) Assign(this, other);
        return *this;
    }
    ~ItemIdentifier() { Clear(this); }

    // Assign and Clear are for records that others own. A record must be valid: its old contents are freed.
    static void Assign(CZDIM* to, const CZDIM& from);  // throws std::bad_alloc
    static void Clear(CZDIM* item);
};

// Below 0, 0 or above. Compares types, identifiers, names without regard to case, and numbers, in this order.
int32_t CompareItemIdentifiers(const CZDIM& a, const CZDIM& b);
struct LessItemIdentifier {
    bool operator()(const CZDIM& a, const CZDIM& b) const { return CompareItemIdentifiers(a, b) < 0; }
};

// Makes an enumerator with one reference. Its users expect one of two results of Next when fewer items are left than
// they ask for: 1, or 0 as long as there are any.
enum class ShortAnswer { kNo, kYes };
IEnumZDIM* NewItemEnumerator(std::vector<ItemIdentifier> items, ShortAnswer whenFewer = ShortAnswer::kNo);
