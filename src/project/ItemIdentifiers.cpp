/*
 * Gives CZDIM records deep copies and a fixed order, and hands out lists of them through
 * IEnumZDIM. Enumerators keep their records in a shared constant vector, so a clone copies no
 * records and has just a position of its own. Next fills the caller's array through Assign, which
 * frees what was there: the entries must be valid records, not raw memory.
 */
#include "project/ItemIdentifiers.h"

#include <algorithm>
#include <cstdlib>
#include <cstring>
#include <cwctype>
#include <memory>
#include <new>

#include "project/ComObject.h"
#include "wuq_shared/osdep/WideStr.h"

void ItemIdentifier::Clear(CZDIM* item) {
    WideStrFree(item->name);
    std::free(item->moreTypes);
    *item = {sizeof(CZDIM), nullptr, {}, 0, {}, nullptr, 0};
}

void ItemIdentifier::Assign(CZDIM* to, const CZDIM& from) {
    // A count without an array is taken as 0, so the copy never claims types it doesn't have.
    const uint32_t count = from.moreTypes ? from.moreTypeCount : 0;
    // Owns the array until release, so an exception on the way frees it.
    std::unique_ptr<QXGuidType, decltype(&std::free)> types(nullptr, std::free);
    if (count) {
        types.reset(static_cast<QXGuidType*>(std::malloc(count * sizeof(QXGuidType))));
        if (!types) throw std::bad_alloc();
        std::memcpy(types.get(), from.moreTypes, count * sizeof(QXGuidType));
    }
    wchar_t* name = from.name && *from.name ? WideStrAlloc(from.name) : nullptr;
    const CZDIM made = {sizeof(CZDIM), name, from.id, from.number, from.type, types.release(), count};
    // Cleared only after the copy is complete: running out of memory for the types leaves the
    // target unchanged, and from may even be the same record.
    Clear(to);
    *to = made;
}

static int32_t CompareNames(const wchar_t* a, const wchar_t* b) {
    // A null name equals an empty one and comes before any other: null against "x" gives 0 - 1 =
    // -1.
    if (!a || !b) return (a && *a) - (b && *b);
    for (;; a++, b++) {
        const wint_t left = std::towupper(*a), right = std::towupper(*b);
        if (left != right) return left < right ? -1 : 1;
        if (!left) return 0;
    }
}

int32_t CompareItemIdentifiers(const CZDIM& a, const CZDIM& b) {
    if (const int32_t byType = CompareGuid(a.type, b.type)) return byType;
    if (const int32_t byItem = CompareGuid(a.id, b.id)) return byItem;
    if (const int32_t byName = CompareNames(a.name, b.name)) return byName;
    return a.number == b.number ? 0 : a.number < b.number ? -1 : 1;
}

namespace {

class ItemEnumerator : public IEnumZDIM {
public:
    using Items = std::shared_ptr<const std::vector<ItemIdentifier>>;
    ItemEnumerator(Items items, ShortAnswer whenFewer) : m_items(std::move(items)), m_whenFewer(whenFewer) {}
    virtual ~ItemEnumerator() = default;
    static const InterfaceMapEntry* GetInterfaceMap() {
        static const InterfaceMapEntry map[] = {FaceOf<ItemEnumerator, IEnumZDIM>(kIEnumZDIMId), kNoMoreFaces};
        return map;
    }

    HResult Next(uint32_t count, CZDIM* items, uint32_t* fetched) override {
        if (fetched) *fetched = 0;
        uint32_t delivered = 0;
        try {
            for (; delivered < count && m_next < m_items->size(); delivered++, m_next++)
                ItemIdentifier::Assign(&items[delivered], (*m_items)[m_next]);
        } catch (const std::bad_alloc&) {
            return kHResultNoMemory;
        }
        if (fetched) *fetched = delivered;
        // With two items left and five asked for, kNo gives 1 and kYes gives 0. With none left
        // both give 1.
        return m_whenFewer == ShortAnswer::kYes ? !delivered : delivered < count;
    }
    HResult Skip(uint32_t count) override {
        const size_t left = m_items->size() - m_next;
        // Stops at the end: with two items left, skipping five moves by two and returns 1.
        m_next += std::min<size_t>(count, left);
        return count > left;
    }
    HResult Reset() override {
        m_next = 0;
        return kHResultOK;
    }
    HResult Clone(IEnumZDIM** out) override {
        if (!out) return kHResultNullPointer;
        *out = new (std::nothrow) CZDComObject<ItemEnumerator>(m_items, m_whenFewer);
        if (!*out) return kHResultNoMemory;
        (*out)->AddRef();
        return kHResultOK;
    }

private:
    const Items m_items;
    const ShortAnswer m_whenFewer;
    size_t m_next = 0;
};

}  // namespace

IEnumZDIM* NewItemEnumerator(std::vector<ItemIdentifier> items, ShortAnswer whenFewer) {
    auto shared = std::make_shared<const std::vector<ItemIdentifier>>(std::move(items));
    return NewComObject<ItemEnumerator>(std::move(shared), whenFewer);
}
