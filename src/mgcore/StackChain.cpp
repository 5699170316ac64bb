#include "mgcore/StackChain.h"

#include <dlfcn.h>
#include <execinfo.h>

#include <algorithm>
#include <cstdio>
#include <cstdlib>
#include <cstring>

__attribute__((noinline)) uint64_t StackChain::Record(int32_t skip) {
    const int capacity = static_cast<int>(Capacity());
    m_count = 0;
    if (skip >= capacity - 2) return 0;
    skip = std::max(skip, 0);
    constexpr int kInner = 4;  // at least the number of frames of the capture itself
    const int room = capacity + skip + kInner;
    void** scratch = static_cast<void**>(std::malloc(sizeof(void*) * room));
    void** taken = scratch ? scratch : Addresses();  // without memory fewer addresses are kept
    const int count = backtrace(taken, scratch ? room : capacity);
    // The caller's frame is found by its address, since sanitizers put frames of their own before it.
    const int caller = static_cast<int>(std::find(taken, taken + count, __builtin_return_address(0)) - taken);
    const int kept = std::min(count - caller - skip, capacity);
    if (kept > 0) {
        std::memmove(Addresses(), taken + caller + skip, sizeof(void*) * kept);
        m_count = kept;
    }
    std::free(scratch);
    return m_count;
}

// False for frames by which a signal or a report reaches the capture.
static bool DecodeAddress(void* address, StackFrame* frame) {
    Dl_info info;
    const char* name = "<unknown>";
    if (dladdr(address, &info) && info.dli_sname) {
        for (const char* own : {"DumpStdStackCrawl", "RecordStackChain", "__qx_sa_handler", "pthread_kill"})
            if (!std::strcmp(info.dli_sname, own)) return false;
        name = info.dli_sname;
        if (info.dli_saddr) frame->offset = frame->address - reinterpret_cast<uint64_t>(info.dli_saddr);
    }
    std::snprintf(frame->name, sizeof frame->name, "%s", name);
    return true;
}

StackFrameList DecodeStack(const StackChain& chain, bool withSymbols) {
    StackFrameList list;
    list.m_frames = static_cast<StackFrame*>(std::calloc(chain.Count() + 1, sizeof(StackFrame)));
    for (uint64_t i = 0; list.m_frames && i < chain.Count(); i++) {
        StackFrame& frame = list.m_frames[list.m_count];
        frame = {};
        frame.address = reinterpret_cast<uint64_t>(chain.Addresses()[i]);
        if (!withSymbols)
            std::strcpy(frame.name, "<unknown>");
        else if (!DecodeAddress(chain.Addresses()[i], &frame))
            continue;
        list.m_count++;
    }
    return list;
}

StackFrameList::~StackFrameList() { std::free(m_frames); }
