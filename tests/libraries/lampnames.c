/* A driver that knows the names of lamps: there are none, and command 9 is its own. It rounds in its own way, and
 * chooses the locale "C". */
#include <fenv.h>
#include <locale.h>
#include <stdint.h>
#include <string.h>

#define EXPORT __attribute__((visibility("default")))

EXPORT int32_t GetIOControlNames(uint32_t application, const uint8_t* tagClass, void* names, void* attributes,
                                 const void* variant, uint32_t mode, uint32_t reserved) {
    (void)application, (void)names, (void)attributes, (void)variant, (void)mode, (void)reserved;
    fesetround(FE_DOWNWARD);
    setlocale(LC_ALL, "C");
    return memcmp(tagClass, "\4Lamp", 5) ? 42 : 0;
}
EXPORT int32_t HandleIOControlMenuItem(uint32_t application, const uint8_t* tagClass, uint32_t control,
                                       const void* variant, void* text, int32_t command, uint32_t runs) {
    (void)application, (void)tagClass, (void)control, (void)variant, (void)text, (void)runs;
    return command == 9;
}
EXPORT void ReleasingIOControlNameList(uint32_t application, const uint8_t* tagClass, uint32_t reserved) {
    (void)application, (void)tagClass, (void)reserved;
    fesetround(FE_DOWNWARD);
    setlocale(LC_ALL, "C");
}
