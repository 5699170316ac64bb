/* Prints the registers of an FPGA's bitfile: where each lies, and of which type it is. */
#include <stdio.h>
#include <unistd.h>

#include "qxrt/Bitfiles.h"
#include "qxrt/Client.h"
#include "qxrt/Hosts.h"
#include "qxrt/MemoryManager.h"
#include "qxrt/Variant.h"
#include "qxrt/VariantTypes.h"

static const char* NameOfType(uint16_t code) {
    static const struct {
        uint16_t code;
        const char* name;
    } names[] = {{1, "I8"},
                 {2, "I16"},
                 {3, "I32"},
                 {4, "I64"},
                 {5, "U8"},
                 {6, "U16"},
                 {7, "U32"},
                 {8, "U64"},
                 {9, "SGL"},
                 {10, "DBL"},
                 {0x15, "enumeration"},
                 {0x16, "enumeration"},
                 {0x17, "enumeration"},
                 {0x21, "Boolean"},
                 {0x30, "string"},
                 {0x40, "array"},
                 {0x50, "cluster"},
                 {0x5F, "fixed-point number"}};
    for (size_t i = 0; i < sizeof names / sizeof *names; i++)
        if (names[i].code == code) return names[i].name;
    return "no type";
}

static void Print(const FPGAQxRegister* reg) {
    const int32_t length = *(const int32_t*)*reg->flattenedType;
    QxVariant* type = NULL;
    LStrHandle name = NULL;
    GVariantTypedef definition = {NULL, 0};
    uint16_t code = 0;
    if (length > 0 && !QxVariantUnFlattenExp(&type, *reg->flattenedType + 4, length, 0x22308000, 0))
        GVariantTDR_GetInfo(&type, &code, &name, &definition);
    QxVariantDestroy(type);
    DSDisposeHandle((UHandle)name);
    DSDisposeHandle((UHandle)definition.name);
    printf("%-9s 0x%05x %4u bits  %-18s %.*s\n", reg->indicator ? "indicator" : "control", reg->offset, reg->sizeInBits,
           NameOfType(code), (int)(*reg->name)->cnt, (const char*)(*reg->name)->str);
}

int main(int count, char** arguments) {
    if (count != 2) {
        printf("usage: %s BITFILE\n", arguments[0]);
        return 0;
    }
    if (access(arguments[1], R_OK)) {
        perror(arguments[1]);
        return 1;
    }
    QXClientRef client = NULL;
    MgErr err = InitQXClient(&client, kGenericClient, NULL);
    if (err) {
        fprintf(stderr, "The engine did not start: error %d\n", err);
        return 1;
    }
    BitfileParser* parser = NULL;
    UHandle registers = NULL;
    err = FPGAQxBitfile_GetBitfileParser(&parser, arguments[1]);
    if (!err) err = FPGAQxBitfileGet_RegisterMapInfo(parser, &registers, 1);
    if (err) {
        char text[256];
        GetCInterfaceFunctionTable()->GetErrorText(err, text);
        fprintf(stderr, "%s can't be read: error %d, %s\n", arguments[1], err, text);
    } else {
        const FPGAQxRegister* reg = (const FPGAQxRegister*)(*registers + 8); /* behind the count */
        for (int32_t left = *(const int32_t*)*registers; left > 0; left--) Print(reg++);
    }
    FPGAQxBitfile_DeleteBitfileParser(parser);
    const MgErr stopped = UninitQXClient(client);
    return err || stopped;
}
