#include "wuq_shared/HttpClient.h"

#include <string>
#include <thread>

#include "wuq_shared/HttpLibraries.h"

namespace zd::pemso {

namespace {

const std::string kHttpCode = std::string(kUnusedHttpCode) + R"(
    long option;
    void* curl_easy_init(void) { return &option; }
    int zdcurl_easy_setopt(void* easy, int id, va_list args) { *(long*)easy = va_arg(args, long); return id == 78 ? 0 : 48; }
    int curl_easy_perform(void* easy) { return *(long*)easy == 30 ? 0 : 7; }
    int zdcurl_easy_getinfo(void* easy, int id, va_list args) { *va_arg(args, long*) = *(long*)easy + id; return 0; }
    void curl_easy_cleanup(void* easy) { *(long*)easy = 0; }
    void* curl_slist_append(void* list, const char* text) { return (void*)(text + (list != 0)); }
    void curl_slist_free_all(void* list) {}
)";

}  // namespace

TEST(HttpClientThreadTest, LoadsAllOrNothing) {
    const TempFolder folder;
    EXPECT_EQ(nullptr, HttpEasyInit());
    EXPECT_EQ(2, HttpEasyPerform(nullptr));
    EXPECT_EQ(2, HttpEasySetOpt(nullptr, 78, 30L));
    EXPECT_EQ(2, HttpEasyGetInfo(nullptr, 1));
    EXPECT_EQ(nullptr, HttpSListAppend(nullptr, "a"));
    HttpEasyCleanup(nullptr);

    const BuiltLibrary tls(folder, kTlsLibrary, kTlsCode);
    {
        const BuiltLibrary incomplete(folder, kHttpLibrary, kHttpCode, "-DLACKS_LAST");
        EXPECT_EQ(nullptr, HttpEasyInit());
        EXPECT_EQ(2, HttpEasyPerform(nullptr));
        EXPECT_EQ(1, tls.Variable<int>("gInits"));
        EXPECT_EQ(1, tls.Variable<int>("gUninits"));
    }
    const BuiltLibrary http(folder, kHttpLibrary, kHttpCode);
    std::thread other([] { EXPECT_EQ(0, LoadHttpClientLibrary()); });
    void* easy = HttpEasyInit();
    other.join();
    ASSERT_NE(nullptr, easy);
    EXPECT_EQ(2, tls.Variable<int>("gInits"));
    EXPECT_EQ(0, HttpEasySetOpt(easy, 78, 30L));
    EXPECT_EQ(0, HttpEasyPerform(easy));
    long info = 0;
    EXPECT_EQ(0, HttpEasyGetInfo(easy, 5, &info));
    EXPECT_EQ(35, info);
    const char* text = "abc";
    EXPECT_EQ(text, HttpSListAppend(nullptr, text));
    HttpSListFreeAll(nullptr);
    HttpEasyCleanup(easy);
    EXPECT_EQ(7, HttpEasyPerform(easy));
    UnloadHttpClientLibrary();
    EXPECT_EQ(2, tls.Variable<int>("gUninits"));
    EXPECT_EQ(2, HttpEasyPerform(easy));
}

}  // namespace zd::pemso
