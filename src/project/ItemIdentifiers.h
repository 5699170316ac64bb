// CZDIM records, by which modules name items: copying, comparing and listing them.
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

    // For records of others, which must be valid: what they had is freed.
    static void Assign(CZDIM* to, const CZDIM& from);  // throws std::bad_alloc
    static void Clear(CZDIM* item);
};

// Below 0, 0 or above: by type, item, name in any case, number.
int32_t CompareItemIdentifiers(const CZDIM& a, const CZDIM& b);
struct LessItemIdentifier {
    bool operator()(const CZDIM& a, const CZDIM& b) const { return CompareItemIdentifiers(a, b) < 0; }
};

// An enumerator with one reference. Two habits of answering Next are known to its users: 1 when fewer came than were
// asked for, or 0 as soon as any came.
enum class ShortAnswer { kNo, kYes };
IEnumZDIM* NewItemEnumerator(std::vector<ItemIdentifier> items, ShortAnswer whenFewer = ShortAnswer::kNo);
