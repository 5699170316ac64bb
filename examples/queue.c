/* Puts numbers into a queue, which VIs may obtain by its name, and takes them out again. */
#include <stdio.h>

#include "qxrt/Client.h"
#include "qxrt/MemoryManager.h"
#include "qxrt/Strings.h"
#include "qxrt/Synchronization.h"
#include "qxrt/Types.h"

/* A type is a record of 16-bit words, the high byte first: its size, its code, and what belongs to the code. */
static const uint8_t kDouble[] = {0, 4, 0, 10};
static const uint8_t kDoubles[] = {0, 14, 0, 0x40, 0, 1, 255, 255, 255, 255, 0, 4, 0, 10}; /* 1 dimension of any size */

static MgErr AddType(DSTM** types, const uint8_t* record, int32_t* index) {
    LStrHandle text = NULL;
    QxVariant* value = NULL;
    MgErr err = LStrFromPtr(&text, record[1], record);
    if (!err) err = TypeStringToQxVariant((UHandle)text, &value);
    if (!err) err = AddTDRToDSTM(types, QxVariantGetType(value), index);
    QxVariantDestroy(value);
    DSDisposeHandle((UHandle)text);
    return err;
}

static MgErr UseQueue(const DSTM* types, int32_t number, int32_t numbers) {
    LStrHandle name = NULL;
    uint32_t queue = 0;
    UHandle all = NULL;
    MgErr err = CToLHStr("levels", &name);
    if (!err) err = QueueObtain(NULL, &name, types, number, 1, NULL, &queue, -1, 0);
    for (int32_t i = 0; i < 3 && !err; i++) {
        double level = i + 0.5; /* which the queue takes: the variable holds something else then */
        err = QueueLossyEnqueue(NULL, queue, &level, NULL, 0);
    }
    if (!err) err = QueueFlush(NULL, queue, types, numbers, &all, 0);
    if (!err) {
        const double* const levels = (const double*)(*all + 8); /* behind the count */
        for (int32_t i = 0; i < *(const int32_t*)*all; i++) printf("%g\n", levels[i]);
    }
    DSDisposeHandle(all);
    DSDisposeHandle((UHandle)name);
    const MgErr released = queue ? QueueRelease1(NULL, queue, 0, NULL, NULL, -1, NULL, 0) : 0;
    return err ? err : released;
}

int main(void) {
    QXClientRef client;
    DSTM* types = NULL;
    int32_t number, numbers;
    MgErr err = InitQXClient(&client, kGenericClient, NULL);
    if (err) {
        fprintf(stderr, "The engine did not start: error %d\n", err);
        return 1;
    }
    err = AddType(&types, kDouble, &number);
    if (!err) err = AddType(&types, kDoubles, &numbers);
    if (!err) err = UseQueue(types, number, numbers);
    if (err) fprintf(stderr, "error %d\n", err);
    DisposeDSTM(types);
    const MgErr stopped = UninitQXClient(client);
    return err || stopped;
}
