/* The end of the deployment on a controller, for tests. It refuses the configuration "refused". */
#include <stdint.h>
#include <string.h>

int32_t CreateDeploymentTarget(const void* handlerFolders, const char* configuration) {
    if (!handlerFolders) return 1;
    return configuration && strstr(configuration, "refused") ? (int32_t)0x80DF001F : 0;
}
void ReleaseDeploymentTarget(uintptr_t a, uintptr_t b, uintptr_t c, uintptr_t d, uintptr_t e, uintptr_t f) {
    (void)a, (void)b, (void)c, (void)d, (void)e, (void)f;
}
