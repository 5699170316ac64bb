#include "tdcore/TDDictionary.h"

#include <algorithm>

#include "mgcore/MGSingleton.h"
#include "tdcore/StaticTDR.h"
#include "typedesc/TypeUtilities.h"

TDDictionary::~TDDictionary() {
    ReleaseStaticTDRs();
    try {
        TDDictionary::Clear();
    // All entries are dropped anyway; types that are still held just stay unchangeable.
    } catch (const std::bad_alloc&) {
    }
}

void TDDictionary::Clear() {
    Remove([](const TDImpPtr& reference) {
        if (reference->RefCount() > 1) {  // its holder may change it from now on
            reference->m_flags &= ~kTDInterned;
            reference->m_knownSize = 0;
        }
        return true;
    });
}

void TDDictionary::Purge() {
    Dictionary::Purge();
    __atomic_store_n(&m_collectAt, std::max(kFewTypes, 2 * Count()), __ATOMIC_RELAXED);
}

TDImpPtr TDDictionary::Intern(const TDImp& type) {
    if (TDImpPtr found = Find(type)) return found;
    // The copy is made without the lock, since its elements and attributes are interned meanwhile.
    TDImpPtr copy = type.MakeNew();
    if (!copy) return {};
    try {
        type.MemberCheckIn(*copy);
    } catch (const std::bad_alloc&) {
        return {};
    }
    if (Insert(copy)) return {};
    if (Count() > __atomic_load_n(&m_collectAt, __ATOMIC_RELAXED)) {
        // Prevents further requests until the collection is done.
        __atomic_store_n(&m_collectAt, UINT32_MAX, __ATOMIC_RELAXED);
        // Memory ran out, or there is no UI thread yet.
        if (!CollectTypesSoon()) __atomic_store_n(&m_collectAt, Count() + kFewTypes / 10, __ATOMIC_RELAXED);
    }
    return copy;
}

TDDictionary& GetTDDictionary() { return MGSingleton<TDDictionary>(); }
