/* Stands for the library of FPGA devices: writes down what it is told. */
#include <stdio.h>
#include <string.h>

#include "qxrt/Strings.h"

static char text[4096];
static int32_t openStatus, addStatus;

static void Note(const void* bytes, int32_t length) {
    const size_t used = strlen(text);
    if (used + (size_t)length < sizeof text) memcpy(text + used, bytes, (size_t)length);
}

/* For tests: what came since the last call, and the next answers. */
const char* FpgaCalls(int32_t nextOpen, int32_t nextAdd) {
    static char last[sizeof text];
    memcpy(last, text, sizeof text);
    memset(text, 0, sizeof text);
    openStatus = nextOpen;
    addStatus = nextAdd;
    return last;
}

int32_t ZdFpgaQx_Open(const char* bitfile, const void* signature, const char* device, uint32_t attributes,
                      uint32_t* reference) {
    char line[512];
    const char* const name = strrchr(bitfile, '/');
    Note(line, snprintf(line, sizeof line, "%s %s %02x %x\n", name ? name + 1 : bitfile, device,
                        *(const unsigned char*)signature, attributes));
    *reference = 77;
    return openStatus;
}
int32_t ZdFpgaQx_AddResources(uint32_t reference, LStrArrayHandle descriptors, const uint32_t* addresses,
                              const uint32_t* flags) {
    char line[64];
    Note(line, snprintf(line, sizeof line, "%u: %d\n", reference, (*descriptors)->cnt));
    for (int32_t i = 0; i < (*descriptors)->cnt; i++) {
        const LStrHandle one = (*descriptors)->elt[i];
        Note((*one)->str, (*one)->cnt);
        Note(line, snprintf(line, sizeof line, " %x %u\n", addresses[i], flags[i]));
    }
    return addStatus;
}

int32_t ZdFpgaQx_GetResourceIndex(void* resource) {
    return *(int32_t*)resource + 1;
}
int32_t ZdFpgaQx_ReleaseResourceIndex(void* resource) {
    *(int32_t*)resource = 0;
    return 5;
}
