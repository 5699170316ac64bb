#include "tdcore/TDDictionary.h"

#include <algorithm>

#include "mgcore/MGSingleton.h"
#include "tdcore/StaticTDR.h"
#include "typedesc/TypeUtilities.h"

TDDictionary::~TDDictionary() {
    ReleaseStaticTDRs();
    try {
        TDDictionary::Clear();
    } catch (const std::bad_alloc&) {  // all entries go anyway; only who still holds one can't change it
    }
}

void TDDictionary::Clear() {
    Remove([](const TDImpPtr& reference) {
        if (reference->RefCount() > 1) {  // who holds it may change it from now on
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
    // The copy is made without the lock: its elements and attributes are interned meanwhile.
    TDImpPtr copy = type.MakeNew();
    if (!copy) return {};
    try {
        type.MemberCheckIn(*copy);
    } catch (const std::bad_alloc&) {
        return {};
    }
    if (Insert(copy)) return {};
    if (Count() > __atomic_load_n(&m_collectAt, __ATOMIC_RELAXED)) {
        __atomic_store_n(&m_collectAt, UINT32_MAX, __ATOMIC_RELAXED);  // until it is done
        // There was no memory for that, or there is no UI thread yet.
        if (!CollectTypesSoon()) __atomic_store_n(&m_collectAt, Count() + kFewTypes / 10, __ATOMIC_RELAXED);
    }
    return copy;
}

TDDictionary& GetTDDictionary() { return MGSingleton<TDDictionary>(); }
