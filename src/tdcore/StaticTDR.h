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
    [[gnu::noinline, gnu::cold]] void Fill(Make make) {  // apart from Get, so that the usual path is short
        Register(make());
    }
    void Register(const TDImpPtr& type);  // keeps the first one when two threads have made it

    // The memory of a TDImpPtr, valid while the holder is registered. A member of that type would have a destructor,
    // and then each call would first ask a guard whether the holder exists.
    alignas(TDImpPtr) unsigned char m_type[sizeof(TDImpPtr)] = {};
    StaticTDR* m_next = nullptr;
    bool m_registered = false;
};

void ReleaseStaticTDRs();  // call it when no other thread uses the types; the next use makes them again

const TDImpPtr& GetEmptyTDR();  // no type: null
