/*
 * Links each holder of a type into a list when it is first filled, under a lock, so that
 * ReleaseStaticTDRs can find and empty them all.
 */
#include "tdcore/StaticTDR.h"

#include <mutex>
#include <new>

namespace {
std::mutex gRegisterMutex;  // guards registration
StaticTDR* gFirstStatic;    // the list of filled holders
}  // namespace

void StaticTDR::Register(const TDImpPtr& type) {
    if (!type) throw std::bad_alloc();  // the next call tries again
    const std::lock_guard lock(gRegisterMutex);
    if (m_registered) return;
    new (m_type) TDImpPtr(type);
    m_next = gFirstStatic;
    gFirstStatic = this;
    // Set last and with release order: Get reads the flag without the lock and must then find the
    // pointer complete.
    __atomic_store_n(&m_registered, true, __ATOMIC_RELEASE);
}

void ReleaseStaticTDRs() {
    for (StaticTDR* holder = gFirstStatic; holder;) {
        StaticTDR* next = holder->m_next;
        __atomic_store_n(&holder->m_registered, false, __ATOMIC_RELEASE);
        holder->Type().Release();
        holder->m_next = nullptr;
        holder = next;
    }
    gFirstStatic = nullptr;
}

const TDImpPtr& GetEmptyTDR() { return GetNullTDR(); }
