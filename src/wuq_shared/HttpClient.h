// The HTTP client, a build of libcurl that is loaded on the first use together with the library that prepares TLS for
// it. Handles, options and results are libcurl's.
#pragma once
#include <cstdint>

namespace zd::pemso {

int32_t LoadHttpClientLibrary();  // returns 0, or 1 when something is missing; then nothing stays loaded
void UnloadHttpClientLibrary();   // only when the client isn't in use

void* HttpEasyInit();  // loads the library when needed; null when that fails
// These functions need an HttpEasyInit that has succeeded. Without one they return 2, null or nothing.
int32_t HttpEasySetOpt(void* easy, int32_t option, ...);
int32_t HttpEasyPerform(void* easy);
int32_t HttpEasyGetInfo(void* easy, int32_t info, ...);
void HttpEasyCleanup(void* easy);
void* HttpSListAppend(void* list, const char* text);
void HttpSListFreeAll(void* list);

}  // namespace zd::pemso
