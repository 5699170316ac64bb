// Small libraries that pass for the real ones of HTTP and TLS: the loader finds one that is in the process already by
// its name.
#pragma once
#include <dlfcn.h>
#include <gtest/gtest.h>

#include <cstdlib>
#include <string>

#include "TempFolder.h"

constexpr char kTlsLibrary[] = "libzdsslinit.so.13", kHttpLibrary[] = "libcurlimpl.so.13";

constexpr char kTlsCode[] = R"(
    int gInits, gUninits;
    void* ZDSSLINIT_Init(void) { gInits++; return &gInits; }
    void ZDSSLINIT_Uninit(void* context) { gUninits += context == (void*)&gInits; }
)";
// What the library must have, and nobody here calls. The test's own code has the rest.
constexpr char kUnusedHttpCode[] = R"(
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
)";

// C code as a library in this process.
class BuiltLibrary {
public:
    BuiltLibrary(const TempFolder& folder, const std::string& name, const std::string& code, const char* options = "") {
        const std::string source = folder.Write("source.c", code), file = folder / name;
        const std::string command =
            "cc -w -shared -fPIC -Wl,-soname," + name + " " + options + " -o " + file + " " + source;
        EXPECT_EQ(0, std::system(command.c_str()));
        m_handle = dlopen(file.c_str(), RTLD_NOW);
        EXPECT_NE(nullptr, m_handle);
    }
    ~BuiltLibrary() { dlclose(m_handle); }
    BuiltLibrary(const BuiltLibrary&) = delete;
    BuiltLibrary& operator=(const BuiltLibrary&) = delete;

    template <class T>
    T& Variable(const char* name) const {
        return *static_cast<T*>(dlsym(m_handle, name));
    }

private:
    void* m_handle;
};
