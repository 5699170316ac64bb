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
        if (!__atomic_load_n(&m_registered, __ATOMIC_ACQUIRE)) Register(make());
        return m_type;
    }

private:
    friend void ReleaseStaticTDRs();
    void Register(const TDImpPtr& type);  // the first one wins

    TDImpPtr m_type;
    StaticTDR* m_next = nullptr;
    bool m_registered = false;
};

void ReleaseStaticTDRs();  // when no other thread uses them any more; the holders fill again on next use

const TDImpPtr& GetEmptyTDR();  // no type: null
