/* An image is a text; flattened it has an "i" in front. */
#include <stdint.h>
#include <stdlib.h>
#include <string.h>

#define EXPORT __attribute__((visibility("default")))

EXPORT int32_t Priv_FlattenImage(const char* image, char* destination, uint32_t* size) {
    if (!image) return 7;
    *size = (uint32_t)strlen(image) + 1;
    if (destination) {
        destination[0] = 'i';
        memcpy(destination + 1, image, *size - 1);
    }
    return 0;
}

EXPORT int32_t Priv_UnflattenImage(char** image, const char* bytes, uint32_t size) {
    if (!size || bytes[0] != 'i') return 8;
    *image = calloc(size, 1);
    memcpy(*image, bytes + 1, size - 1);
    return 0;
}
