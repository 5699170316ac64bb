#include "wuq_shared/HttpClient.h"

#include <cstdarg>
#include <iterator>
#include <memory>

#include "wuq_shared/Exception.h"
#include "wuq_shared/osdep/SharedLibrary.h"
#include "wuq_shared/osdep/Synchronization.h"

namespace zd::pemso {

namespace {

using osdep::SharedLibrary;

// Functions of libcurl that must all be there. Those that begin with "zdcurl_" take a va_list in place of variable
// arguments.
constexpr const char* kEntryNames[] = {
    "curl_easy_pause",
    "curl_easy_strerror",
    "curl_easy_escape",
    "curl_easy_unescape",
    "zdcurl_formadd",
    "curl_formfree",
    "curl_free",
    "curl_getdate",
    "curl_global_init_mem",
    "curl_slist_append",
    "curl_slist_free_all",
    "curl_version",
    "curl_version_info",
    "curl_easy_init",
    "zdcurl_easy_setopt",
    "curl_easy_perform",
    "curl_easy_cleanup",
    "zdcurl_easy_getinfo",
    "curl_easy_duphandle",
    "curl_easy_reset",
    "curl_easy_recv",
    "curl_easy_send",
    "curl_global_init",
    "curl_global_cleanup",
    "curl_multi_init",
    "curl_multi_add_handle",
    "curl_multi_remove_handle",
    "curl_multi_fdset",
    "curl_multi_wait",
    "curl_multi_perform",
    "curl_multi_cleanup",
    "curl_multi_info_read",
    "curl_multi_strerror",
    "curl_multi_socket",
    "curl_multi_socket_action",
    "curl_multi_socket_all",
    "curl_multi_timeout",
    "zdcurl_multi_setopt",
    "curl_multi_assign",
    "curl_share_init",
    "zdcurl_share_setopt",
    "curl_share_cleanup",
    "curl_share_strerror",
    "curl_url",
    "curl_url_cleanup",
    "curl_url_dup",
    "curl_url_get",
    "curl_url_set",
};
enum Entry {
    kSListAppend = 9,
    kSListFreeAll = 10,
    kEasyInit = 13,
    kEasySetOpt = 14,
    kEasyPerform = 15,
    kEasyCleanup = 16,
    kEasyGetInfo = 17
};

struct EntryTable {
    void* entries[std::size(kEntryNames)];
};

constexpr int32_t kNotLoaded = 2;  // libcurl's code for a failed initialisation

struct Binding {
    osdep::Mutex mutex;  // guards all members, but the table may be read without it
    std::unique_ptr<SharedLibrary> tls;
    void (*tlsUninit)(void*) = nullptr;
    void* tlsContext = nullptr;
    std::unique_ptr<SharedLibrary> http;
    EntryTable* table = nullptr;  // null until the library is loaded

    bool LoadLocked() {
        tls = std::make_unique<SharedLibrary>(L"libzdsslinit.so.13", true);
        const auto init = reinterpret_cast<void* (*)()>(tls->GetSymbol("ZDSSLINIT_Init", true));
        tlsUninit = reinterpret_cast<void (*)(void*)>(tls->GetSymbol("ZDSSLINIT_Uninit", true));
        if (!init || !tlsUninit) return false;
        tlsContext = init();
        if (!tlsContext) return false;

        http = std::make_unique<SharedLibrary>(L"libcurlimpl.so.13", true);
        auto bound = std::make_unique<EntryTable>();
        for (size_t i = 0; i < std::size(kEntryNames); i++) bound->entries[i] = http->GetSymbol(kEntryNames[i], false);
        __atomic_store_n(&table, bound.release(), __ATOMIC_RELEASE);
        return true;
    }

    void UnloadLocked() {
        http.reset();
        delete __atomic_exchange_n(&table, nullptr, __ATOMIC_ACQ_REL);
        if (tlsContext) tlsUninit(tlsContext);
        tlsContext = nullptr;
        tlsUninit = nullptr;
        tls.reset();
    }
};

Binding& GetBinding() {
    static Binding& binding = *new Binding;  // is never destroyed
    return binding;
}

// A function of the library as type F; null when the library isn't loaded.
template <class F>
F* Get(Entry entry) {
    const EntryTable* table = __atomic_load_n(&GetBinding().table, __ATOMIC_ACQUIRE);
    return table ? reinterpret_cast<F*>(table->entries[entry]) : nullptr;
}

}  // namespace

int32_t LoadHttpClientLibrary() {
    Binding& binding = GetBinding();
    const osdep::MutexScope scope(binding.mutex);
    if (binding.table) return 0;
    try {
        if (binding.LoadLocked()) return 0;
    } catch (const std::exception&) {
    }
    binding.UnloadLocked();
    return 1;
}

void UnloadHttpClientLibrary() {
    const osdep::MutexScope scope(GetBinding().mutex);
    GetBinding().UnloadLocked();
}

void* HttpEasyInit() {
    if (LoadHttpClientLibrary()) return nullptr;
    return Get<void*()>(kEasyInit)();
}

int32_t HttpEasySetOpt(void* easy, int32_t option, ...) {
    const auto setOpt = Get<int32_t(void*, int32_t, va_list)>(kEasySetOpt);
    if (!setOpt) return kNotLoaded;
    va_list arguments;
    va_start(arguments, option);
    const int32_t result = setOpt(easy, option, arguments);
    va_end(arguments);
    return result;
}

int32_t HttpEasyGetInfo(void* easy, int32_t info, ...) {
    const auto getInfo = Get<int32_t(void*, int32_t, va_list)>(kEasyGetInfo);
    if (!getInfo) return kNotLoaded;
    va_list arguments;
    va_start(arguments, info);
    const int32_t result = getInfo(easy, info, arguments);
    va_end(arguments);
    return result;
}

int32_t HttpEasyPerform(void* easy) {
    const auto perform = Get<int32_t(void*)>(kEasyPerform);
    return perform ? perform(easy) : kNotLoaded;
}

void HttpEasyCleanup(void* easy) {
    if (const auto cleanup = Get<void(void*)>(kEasyCleanup)) cleanup(easy);
}

void* HttpSListAppend(void* list, const char* text) {
    const auto append = Get<void*(void*, const char*)>(kSListAppend);
    return append ? append(list, text) : nullptr;
}

void HttpSListFreeAll(void* list) {
    if (const auto freeAll = Get<void(void*)>(kSListFreeAll)) freeAll(list);
}

}  // namespace zd::pemso
