/*
 * Checks that the HTTP client loads its libraries completely or not at all, and what its functions
 * return without them. The test compiles two small libraries with the system's C compiler and
 * loads them itself, so that the client meets them under their names. It goes from no library to
 * an incomplete one, then a complete one, and at last unloads. This order matters, as the counters
 * of the TLS library keep counting through the later steps.
 */
#include "wuq_shared/zd/pemso/HttpClient.h"

#include <dlfcn.h>

#include <cstdlib>
#include <memory>
#include <string>
#include <thread>

#include "TempFolder.h"

namespace zd::pemso {

namespace {

// Small libraries that pass for the real ones: the loader finds one that is in the process already by its name.
constexpr char kTls[] = R"(
    int gInits, gUninits;
    void* ZDSSLINIT_Init(void) { gInits++; return &gInits; }
    void ZDSSLINIT_Uninit(void* context) { gUninits += context == (void*)&gInits; }
)";
// The empty functions only have to exist, and LACKS_LAST leaves one out. The others pass a single
// number around: setting an option stores it, perform succeeds when it is 30 and otherwise returns
// 7, and getinfo returns it plus the id.
constexpr char kHttp[] = R"(
    #include <stdarg.h>
    #define E(name) void name(void) {}
    E(curl_easy_pause) E(curl_easy_strerror) E(curl_easy_escape) E(curl_easy_unescape) E(zdcurl_formadd) E(curl_formfree)
    E(curl_free) E(curl_getdate) E(curl_global_init_mem) E(curl_version) E(curl_version_info) E(curl_easy_duphandle)
    E(curl_easy_reset) E(curl_easy_recv) E(curl_easy_send) E(curl_global_init) E(curl_global_cleanup) E(curl_multi_init)
    E(curl_multi_add_handle) E(curl_multi_remove_handle) E(curl_multi_fdset) E(curl_multi_wait) E(curl_multi_perform)
    E(curl_multi_cleanup) E(curl_multi_info_read) E(curl_multi_strerror) E(curl_multi_socket) E(curl_multi_socket_action)
    E(curl_multi_socket_all) E(curl_multi_timeout) E(zdcurl_multi_setopt) E(curl_multi_assign) E(curl_share_init)
    E(zdcurl_share_setopt) E(curl_share_cleanup) E(curl_share_strerror) E(curl_url) E(curl_url_cleanup) E(curl_url_dup)
    E(curl_url_get)
    #ifndef LACKS_LAST
    E(curl_url_set)
    #endif
    long option;
    void* curl_easy_init(void) { return &option; }
    int zdcurl_easy_setopt(void* easy, int id, va_list args) { *(long*)easy = va_arg(args, long); return id == 78 ? 0 : 48; }
    int curl_easy_perform(void* easy) { return *(long*)easy == 30 ? 0 : 7; }
    int zdcurl_easy_getinfo(void* easy, int id, va_list args) { *va_arg(args, long*) = *(long*)easy + id; return 0; }
    void curl_easy_cleanup(void* easy) { *(long*)easy = 0; }
    void* curl_slist_append(void* list, const char* text) { return (void*)(text + (list != 0)); }
    void curl_slist_free_all(void* list) {}
)";

// Keeps a compiled library in the process for as long as the object lives.
class LoadedLibrary {
public:
    LoadedLibrary(const TempFolder& folder, const std::string& name, const char* code, const char* options = "") {
        // The libraries share one source file; each is compiled before the next one overwrites it.
        const std::string source = folder.Write("source.c", code), file = folder / name;
        const std::string command =
            "cc -shared -fPIC -Wl,-soname," + name + " " + options + " -o " + file + " " + source;
        EXPECT_EQ(0, std::system(command.c_str()));
        // Binds all symbols now, and holds the reference that lets Counter read the variables.
        m_handle = dlopen(file.c_str(), RTLD_NOW);
        EXPECT_NE(nullptr, m_handle);
    }
    ~LoadedLibrary() { dlclose(m_handle); }
    int Counter(const char* name) const { return *static_cast<int*>(dlsym(m_handle, name)); }

private:
    void* m_handle;
};

}  // namespace

TEST(HttpClientThreadTest, LoadsAllOrNothing) {
    const TempFolder folder;
    // Without libraries the functions must not crash: those with a status return 2, those with a
    // pointer null.
    EXPECT_EQ(nullptr, HttpEasyInit());
    EXPECT_EQ(2, HttpEasyPerform(nullptr));
    EXPECT_EQ(2, HttpEasySetOpt(nullptr, 78, 30L));
    EXPECT_EQ(2, HttpEasyGetInfo(nullptr, 1));
    EXPECT_EQ(nullptr, HttpSListAppend(nullptr, "a"));
    HttpEasyCleanup(nullptr);

    const LoadedLibrary tls(folder, "libzdsslinit.so.13", kTls);
    {
        // In a block of its own, so that it is unloaded before the complete library is built under
        // the same name.
        const LoadedLibrary incomplete(folder, "libcurlimpl.so.13", kHttp, "-DLACKS_LAST");
        EXPECT_EQ(nullptr, HttpEasyInit());
        EXPECT_EQ(2, HttpEasyPerform(nullptr));
        EXPECT_EQ(1, tls.Counter("gInits"));
        // The TLS library was started before the gap was noticed, and must be stopped again.
        EXPECT_EQ(1, tls.Counter("gUninits"));
    }
    const LoadedLibrary http(folder, "libcurlimpl.so.13", kHttp);
    // Loads at the same time as HttpEasyInit. Two starts in all, one from the failed attempt,
    // prove that only one of the threads did the loading.
    std::thread other([] { EXPECT_EQ(0, LoadHttpClientLibrary()); });
    void* easy = HttpEasyInit();
    other.join();
    ASSERT_NE(nullptr, easy);
    EXPECT_EQ(2, tls.Counter("gInits"));
    EXPECT_EQ(0, HttpEasySetOpt(easy, 78, 30L));
    EXPECT_EQ(0, HttpEasyPerform(easy));
    long info = 0;
    EXPECT_EQ(0, HttpEasyGetInfo(easy, 5, &info));
    // The stored option 30 plus the id 5.
    EXPECT_EQ(35, info);
    const char* text = "abc";
    // The imitation returns the text itself for a null list, so the same pointer shows that both
    // arguments arrived.
    EXPECT_EQ(text, HttpSListAppend(nullptr, text));
    HttpSListFreeAll(nullptr);
    HttpEasyCleanup(easy);
    // Cleanup has set the number to 0, so the library answers 7. After the unloading below, the 2
    // comes from the client itself.
    EXPECT_EQ(7, HttpEasyPerform(easy));
    UnloadHttpClientLibrary();
    EXPECT_EQ(2, tls.Counter("gUninits"));
    EXPECT_EQ(2, HttpEasyPerform(easy));
}

}  // namespace zd::pemso
