/* The libraries that deploy, as modules of a test: whoever has loaded it says what their functions do. */
#include <stddef.h>
#include <stdint.h>

int32_t (*provideProvider)(void** out);
int32_t (*createExpertManager)(void* const* experts, uint32_t count, void** out);
int32_t (*createEndPoint)(const wchar_t* address, void** out);

int32_t pzGetProvider(uint32_t fresh, void** out) {
    (void)fresh;
    return provideProvider ? provideProvider(out) : -1;
}
int32_t CreateExpertMgr(void* const* experts, uint32_t count, void* a, void* b, void** out) {
    (void)a, (void)b;
    return createExpertManager ? createExpertManager(experts, count, out) : -1;
}
int32_t CreateAssemblyHostEndPoint2(const wchar_t* kind, uint32_t flags, const wchar_t* address, void** out) {
    (void)kind, (void)flags;
    return createEndPoint ? createEndPoint(address, out) : -1;
}
