// Types that the engine needs again and again are built once, on first use, and kept until the type manager stops:
//
//     const TDImpPtr& GetThingTDR() {
//         static StaticTDR holder;
//         return holder.Get([] { return MakeThingTD(); });
//     }
#pragma once
#include "tdcore/TDImpPtr.h"

class StaticTDR {
public:
    constexpr StaticTDR() = default;
    template <class Make>
    const TDImpPtr& Get(Make make) {
        if (!__atomic_load_n(&m_registered, __ATOMIC_ACQUIRE)) [[unlikely]]
            Fill(make);
        return Type();
    }

private:
    friend void ReleaseStaticTDRs();
    TDImpPtr& Type() { return reinterpret_cast<TDImpPtr&>(m_type); }
    template <class Make>
    [[gnu::noinline, gnu::cold]] void Fill(Make make) {  // apart, so that the common way is short
        Register(make());
    }
    void Register(const TDImpPtr& type);  // the first one wins

    // Holds a TDImpPtr while registered. As one it would have a destructor, and each use would ask a guard whether the
    // holder is there yet.
    alignas(TDImpPtr) unsigned char m_type[sizeof(TDImpPtr)] = {};
    StaticTDR* m_next = nullptr;
    bool m_registered = false;
};

void ReleaseStaticTDRs();  // when no other thread uses them any more; the holders fill again on next use

const TDImpPtr& GetEmptyTDR();  // no type: null
