/* Waveforms for the clients of built libraries. A parameter with one is an object: its first word is the address of a
 * table of functions, all of which take the object first. The engine makes such objects, and takes those that clients
 * make. An object belongs to one thread at a time; only its references may be counted by any.
 *
 *     void PrintWaveform(QXWaveform* wave) {
 *         QXWaveformRecord record = {0};
 *         if (!wave->operations->read(wave, 0, &record)) printf("%d samples, %g s apart\n", record.count, record.dt);
 *     }
 *
 * Results: 0, or 0x80070057 for what cannot be, 0x8007000E when memory runs out, 0x80004001 for what is not supported,
 * and 0x80004005 for other failures. */
#ifndef QXRT_WAVEFORMS_H
#define QXRT_WAVEFORMS_H

#include "qxrt/Time.h"
#include "qxrt/Types.h"

/* The types of samples: signed, unsigned and floating-point numbers with their bits; complex numbers consist of two. */
enum {
    kWaveformFloat32 = 5,
    kWaveformFloat64 = 6,
    kWaveformInt8 = 7,
    kWaveformInt16 = 8,
    kWaveformInt32 = 9,
    kWaveformDigital = 10,
    kWaveformDigitalData = 11, /* has no time */
    kWaveformFloatExt = 12,
    kWaveformUInt8 = 13,
    kWaveformUInt16 = 14,
    kWaveformUInt32 = 15,
    kWaveformInt64 = 16,
    kWaveformUInt64 = 17,
    kWaveformComplex64 = 18,
    kWaveformComplex128 = 19,
    kWaveformComplexExt = 20
};

typedef struct QXWaveform QXWaveform;
typedef struct QXWaveformArray QXWaveformArray;

/* The data of a waveform, for reading and writing. The samples aren't copied. owner: the object that gave the
 * record, or null. */
enum { kReadResizes = 0x1000 }; /* changes the waveform to the count in the record */
typedef struct {
    double dt;
    double t0;
    uint32_t flags;
    int32_t count;
    uint32_t kind;
    uint32_t reserved28;
    void* samples;
    uint64_t sampleSize;
    int32_t error;
    uint32_t reserved52;
    void* owner;
    uint32_t version; /* 4 */
    uint32_t reserved68;
    uint64_t reserved72;
} QXWaveformRecord;
typedef struct { /* with the complete time stamp, and for digital data */
    ATime128 t0;
    double dt;
    uint32_t version; /* 4 */
    uint32_t flags;
    int32_t count;   /* the number of samples, or of rows */
    int32_t columns; /* 1 except for digital data */
    uint32_t kind;
    uint32_t reserved44;
    void* samples;
    void* transitions; /* only for digital data */
    int32_t error;
    uint32_t reserved68;
    void* owner;
} QXWaveformExtendedRecord;

typedef struct {
    int32_t (*query)(void* object, const void* id, void** out); /* no other interfaces can be queried */
    uint32_t (*addRef)(void* object);                           /* this one and the next answer the old count */
    uint32_t (*release)(void* object);
    /* Resets everything else to its initial value. */
    int32_t (*resize)(QXWaveform* object, int32_t count);
    int32_t (*read)(QXWaveform* object, uint32_t flags, QXWaveformRecord* record); /* 16-bit integers and doubles */
    int32_t (*write)(QXWaveform* object, const QXWaveformRecord* record);
    int32_t (*setError)(QXWaveform* object, int32_t code);
    int32_t (*version)(QXWaveform* object);
    /* Attributes. A missing attribute gives the default value. */
    int32_t (*deleteAttribute)(QXWaveform* object, const char* name);
    int32_t (*setText)(QXWaveform* object, const char* name, LStrHandle text);
    int32_t (*getText)(QXWaveform* object, const char* name, LStrHandle* text);
    int32_t (*setInt32)(QXWaveform* object, const char* name, int32_t value);
    int32_t (*getInt32)(QXWaveform* object, const char* name, int32_t* value);
    int32_t (*setFloat64)(QXWaveform* object, const char* name, double value);
    int32_t (*getFloat64)(QXWaveform* object, const char* name, double* value);
    int32_t (*setBoolean)(QXWaveform* object, const char* name, int32_t value);
    int32_t (*getBoolean)(QXWaveform* object, const char* name, int32_t* value);
    int32_t (*resizeDigital)(QXWaveform* object, int32_t rows, int32_t columns, uint32_t withTransitions);
    int32_t (*readExtended)(QXWaveform* object, uint32_t flags, QXWaveformExtendedRecord* record);
    int32_t (*writeExtended)(QXWaveform* object, const QXWaveformExtendedRecord* record);
    /* Numbers, given by their type code. A null buffer only asks for the count. */
    int32_t (*setArray)(QXWaveform* object, const char* name, uint8_t typeCode, const void* values, int32_t count);
    int32_t (*getArray)(QXWaveform* object, const char* name, uint8_t typeCode, void* values, int32_t capacity,
                        int32_t* count);
} QXWaveformOperations;
struct QXWaveform {
    const QXWaveformOperations* operations;
};

typedef struct {
    int32_t (*query)(void* object, const void* id, void** out);
    uint32_t (*addRef)(void* object);
    uint32_t (*release)(void* object);
    int32_t (*count)(QXWaveformArray* object);
    /* *out shows the element until the next resize. */
    int32_t (*element)(QXWaveformArray* object, int32_t index, QXWaveform** out);
    int32_t (*reserved6)(QXWaveformArray* object);
    /* kind: that of the array, or 1. samples: of each waveform; below 0: unchanged. */
    int32_t (*resize)(QXWaveformArray* object, uint32_t kind, int32_t count, int32_t samples);
    int32_t (*clear)(QXWaveformArray* object);
    int32_t (*reserved9)(QXWaveformArray* object);
    int32_t (*readAll)(QXWaveformArray* object, int32_t count, QXWaveformRecord* records);
    int32_t (*writeAll)(QXWaveformArray* object, int32_t count, const QXWaveformRecord* records);
    int32_t (*readAllExtended)(QXWaveformArray* object, int32_t count, QXWaveformExtendedRecord* records);
    int32_t (*writeAllExtended)(QXWaveformArray* object, int32_t count, const QXWaveformExtendedRecord* records);
} QXWaveformArrayOperations;
struct QXWaveformArray {
    const QXWaveformArrayOperations* operations;
};

typedef struct { /* a single waveform that is used as an array with one element */
    int32_t (*query)(void* object, const void* id, void** out);
    uint32_t (*addRef)(void* object);
    uint32_t (*release)(void* object);
    int32_t (*count)(void* object);
    int32_t (*element)(void* object, int32_t index, QXWaveform** out);
    int32_t (*reserved6)(void* object);
    int32_t (*resize)(void* object, uint32_t kind, int32_t samples); /* kind must be 1 */
    int32_t (*reserved8)(void* object);
    int32_t (*setError)(void* object, int32_t code);
} QXSingleWaveformOperations;

/* Convert measurement data from one flavor to another; flavors are those of types. A null source gives the
 * destination its default value. For dynamic data, a type other than measurement data is given by its negative type
 * code. */
QX_EXPORT MgErr CopyConvertMeasureData(const void* source, void* destination, int16_t sourceFlavor,
                                       int16_t destinationFlavor, uint32_t flags);
QX_EXPORT MgErr CopyConvertDynamicData(const void* source, void* destination, int16_t sourceFlavor,
                                       int16_t destinationFlavor, uint32_t flags);

/* Number: 1 to 3, in the order of the tables above; otherwise null. */
QX_EXPORT const void* GetComVTable(int32_t number);

/* Convert a value of a program to the object of a client, or back. 1 for another direction, and for an object whose
 * samples aren't doubles, unless the engine has made it. */
enum { kOneWaveform = 0, kArrayOfWaveforms = 1 };
QX_EXPORT MgErr BldDllConvertQXDataToZDCOMTDR(const void* value, const TDImpPtr* type, void* object, int32_t direction);
QX_EXPORT MgErr BldDllConvertZDCOMToQXDataTDR(void* object, void* value, const TDImpPtr* type, int32_t direction);

#endif
