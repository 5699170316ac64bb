/* Measurement files: groups of channels with properties, in a format that the library "libkvrf.so" alone knows. Without
 * it all of these answer -2519. Refnums are the engine's, see KVSFileOpen.
 *
 *     uint32_t file;
 *     UHandle levels = NULL; // types has that of the array at 1, and of a string at 2
 *     if (!KVSFileOpen(path, &file, 0, 0, 0, 0, 0)) {
 *         KVSFileRead(file, &levels, types, 1, &text, NULL, NULL, NULL, 2, 0, NULL, NULL, NULL, 0);
 *         KVSFileClose(file);
 *     }
 *
 * Values lie as their types say; types are given by a map of types and an index in it. Strings are given by the address
 * of their variable unless a line takes the handle itself. Inputs and outputs may be null where nothing else is said.
 * Results are error codes. Any thread may call; calls for one file wait for each other. */
#ifndef QXRT_MEASUREMENTFILES_H
#define QXRT_MEASUREMENTFILES_H

#include "qxrt/Paths.h"

#ifdef __cplusplus
class DSTM;
#else
typedef struct DSTM DSTM;
#endif

/* Opens a file. The values of operation belong to the library. version: 0 for the first file format, 1 for the
 * second. If the program doesn't close the file, it is closed when the program ends; after a host's call see CallVI in
 * qxrt/Hosts.h. */
QX_EXPORT MgErr KVSFileOpen(Path path, uint32_t* refnum, int16_t operation, int16_t optionA, int64_t unused,
                            int16_t version, uint8_t optionB);
QX_EXPORT MgErr KVSFileClose(uint32_t refnum); /* after an error the file is still open, and can be closed again */
QX_EXPORT MgErr KVSFileFlush(uint32_t refnum);
QX_EXPORT MgErr KVSFileDefragment(Path path);
/* Always answers 0; gives not-a-path for an unknown refnum. */
QX_EXPORT MgErr KVSRefNumToPath(uint32_t refnum, Path* path);
/* Gives the library's ids, with all bits set for a missing one. Makes the group and the channel if they don't exist. */
QX_EXPORT MgErr KVSFileRefnumToFileID(uint32_t refnum, LStrHandle* group, LStrHandle* channel, uint64_t* file,
                                      uint64_t* object);

/* Writes an array, a waveform, digital data or dynamic data as channels of one group. names: a string for the first
 * channel, or an array of strings; channels without a name get one. The outputs are the names that were written.
 * layout: 1 writes all channels in one block, column by column; -2533 when that wasn't possible, and the data were
 * written in the usual way. */
QX_EXPORT MgErr KVSFileWrite(uint32_t refnum, const void* value, const DSTM* types, int32_t valueType,
                             const void* names, void* namesOut, int32_t namesType, LStrHandle* group, int16_t layout);
/* Reads channels of one group into a value of the given type. Without names it reads all channels; without a group
 * it uses the library's current one. count: the number of values from each channel; -1 or null reads all. */
QX_EXPORT MgErr KVSFileRead(uint32_t refnum, void* value, const DSTM* types, int32_t valueType, LStrHandle* group,
                            LStrHandle* groupOut, void* names, void* namesOut, int32_t namesType, uint64_t unused,
                            const int64_t* offset, const int64_t* count, uint8_t* endOfData, uint8_t fileOrder);
/* Lists the channels of a group. If all low 32 bits of group are set, it lists the names of all groups, and gives a
 * table of all groups and channels. */
QX_EXPORT MgErr KVSFileListContents(uint32_t refnum, LStrHandle group, UHandle* groups, UHandle* names);

/* Get or set properties of a channel, of a group if there is no channel, or of the file if there is neither. A value
 * whose type is an array gets all properties as variants, and found gets their names. */
QX_EXPORT MgErr KVSFileGetProperties(uint32_t refnum, LStrHandle* group, LStrHandle* channel, void* found, void* value,
                                     LStrHandle* name, const DSTM* types, int32_t valueType);
QX_EXPORT MgErr KVSFileSetProperties(uint32_t refnum, LStrHandle* group, LStrHandle* channel, LStrHandle* groupOut,
                                     LStrHandle* channelOut, void* names, void* values, const DSTM* types,
                                     int32_t valuesType, int32_t namesType);
/* 0 for an unknown property. group and channel are the handles themselves here. */
QX_EXPORT MgErr KVSFileReturnPropertyDataType(const uint32_t* refnum, LStrHandle group, LStrHandle channel,
                                              LStrHandle* name, int32_t* type);

/* Define scales for the values of a channel. The meaning of the numbers is defined by the library. */
QX_EXPORT MgErr KVSScaleCreateLinear(uint64_t a, const uint32_t* refnum, LStrHandle* group, LStrHandle* channel,
                                     uint64_t b, double c, double d);
QX_EXPORT MgErr KVSScaleCreatePolynomial(uint64_t a, uint32_t b, uint64_t c, const uint32_t* refnum, LStrHandle* group,
                                         LStrHandle* channel, uint64_t d);
QX_EXPORT MgErr KVSScaleCreateThermocouple(uint32_t a, uint32_t b, uint64_t c, const uint32_t* refnum,
                                           LStrHandle* group, LStrHandle* channel, uint64_t d);
QX_EXPORT MgErr KVSScaleCreateRTD(uint32_t a, uint64_t b, const uint32_t* refnum, LStrHandle* group,
                                  LStrHandle* channel, uint64_t c, double d, double e, double f, double g, double h,
                                  double i);
QX_EXPORT MgErr KVSScaleCreateTable(uint64_t a, uint32_t b, uint64_t c, uint32_t d, uint64_t e, const uint32_t* refnum,
                                    LStrHandle* group, LStrHandle* channel, uint64_t f);
QX_EXPORT MgErr KVSScaleCreateStrain(uint32_t a, uint64_t b, const uint32_t* refnum, LStrHandle* group,
                                     LStrHandle* channel, uint64_t c, double d, double e, double f, double g, double h,
                                     double i, double j);
QX_EXPORT MgErr KVSScaleCreateThermistor(uint32_t a, uint32_t b, uint64_t c, const uint32_t* refnum, LStrHandle* group,
                                         LStrHandle* channel, uint64_t d, double e, double f, double g, double h,
                                         double i, double j, double k);
QX_EXPORT MgErr KVSScaleCreateReciprocal(uint64_t a, const uint32_t* refnum, LStrHandle* group, LStrHandle* channel,
                                         uint64_t b);

QX_EXPORT MgErr zd_run_internal_tests(void); /* not supported: always 53 */

#endif
