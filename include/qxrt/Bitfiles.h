/* Reads the bitfiles that contain compiled FPGA VIs: signatures, registers with their types, channels, the bitstream.
 *
 *     BitfileParser* parser;
 *     UHandle registers = NULL; // FPGAQxRegister
 *     MgErr err = FPGAQxBitfile_GetBitfileParser(&parser, "/home/me/Counter.bit");
 *     if (!err) err = FPGAQxBitfileGet_RegisterMapInfo(parser, &registers, 1);
 *     FPGAQxBitfile_DeleteBitfileParser(parser);
 *
 * One thread at a time uses a parser. Results are error codes: 1 for a missing address or file, -61069 for a bitfile of
 * a later version, -61499 where something is missing or the file is damaged, -61070 for a bad value. */
#ifndef QXRT_BITFILES_H
#define QXRT_BITFILES_H

#include "qxrt/Paths.h"
#include "qxrt/Strings.h"

#ifdef __cplusplus
class BitfileParser;
struct BitfileInfo;
struct VIName;
struct BitfileIcon;
struct RegisterMapInfo;
struct DmaChannelInfo;
struct VIInfo;
struct ProjectInfo;
struct BitfileAll;
struct BitstreamBytes;
#else
typedef struct BitfileParser BitfileParser;
typedef struct BitfileInfo BitfileInfo;
typedef struct VIName VIName;
typedef struct BitfileIcon BitfileIcon;
typedef struct RegisterMapInfo RegisterMapInfo;
typedef struct DmaChannelInfo DmaChannelInfo;
typedef struct VIInfo VIInfo;
typedef struct ProjectInfo ProjectInfo;
typedef struct BitfileAll BitfileAll;
typedef struct BitstreamBytes BitstreamBytes;
#endif

/* Even after an error there is a parser, which must be deleted. */
QX_EXPORT MgErr FPGABitfile_GetBitfileParser(BitfileParser** parser, const char* path);
QX_EXPORT MgErr FPGABitfile_DeleteBitfileParser(BitfileParser* parser);

/* These records can only be read by the engine itself. The variable must hold null before the call. Each record has
 * its own function to destroy it, which also takes null. */
QX_EXPORT MgErr FPGABitfileGet_BitfileInfo(BitfileParser* parser, BitfileInfo** record);
QX_EXPORT MgErr FPGABitfileGet_Destroy_BitfileInfo(BitfileInfo* record);
QX_EXPORT MgErr FPGABitfileGet_VIName(BitfileParser* parser, VIName** record);
QX_EXPORT MgErr FPGABitfileGet_Destroy_VIName(VIName* record);
QX_EXPORT MgErr FPGABitfileGet_Icon(BitfileParser* parser, BitfileIcon** record);
QX_EXPORT MgErr FPGABitfileGet_Destroy_Icon(BitfileIcon* record);
QX_EXPORT MgErr FPGABitfileGet_RegisterMapInfo(BitfileParser* parser, RegisterMapInfo** record);
QX_EXPORT MgErr FPGABitfileGet_Destroy_RegisterMapInfo(RegisterMapInfo* record);
QX_EXPORT MgErr FPGABitfileGet_DmaChannelInfo(BitfileParser* parser, DmaChannelInfo** record);
QX_EXPORT MgErr FPGABitfileGet_Destroy_DmaChannelInfo(DmaChannelInfo* record);
QX_EXPORT MgErr FPGABitfileGet_VIInfo(BitfileParser* parser, VIInfo** record);
QX_EXPORT MgErr FPGABitfileGet_Destroy_VIInfo(VIInfo* record);
QX_EXPORT MgErr FPGABitfileGet_ProjectInfo(BitfileParser* parser, ProjectInfo** record);
QX_EXPORT MgErr FPGABitfileGet_Destroy_ProjectInfo(ProjectInfo* record);
QX_EXPORT MgErr FPGABitfileGet_All(BitfileParser* parser, BitfileAll** record);
QX_EXPORT MgErr FPGABitfileGet_Destroy_All(BitfileAll* record);
QX_EXPORT MgErr FPGABitfileGet_Bitstream(BitfileParser* parser, BitstreamBytes** record);
QX_EXPORT MgErr FPGABitfileGet_Destroy_Bitstream(BitstreamBytes* record);

/* The same contents as values of programs. Arrays are handles: the count, then the elements at their own alignment.
 * A cluster must be filled with zeros at first; each call reuses or releases its handles, which belong to the
 * caller. utf8: texts are copied as they are in the file, otherwise converted to the system's encoding. */
typedef struct {
    int32_t imageType, imageDepth;
    UHandle image, mask; /* an array of bytes */
    UHandle colors;      /* an array of uint32_t */
    int16_t left, top, right, bottom;
} FPGAQxIcon;
typedef struct {
    UHandle signatureRegister, signatureGuids, signatureNames, bitstreamMD5; /* arrays of bytes */
    LStrHandle timeStamp, compilationStatus;
    uint32_t bitstreamVersion;
} FPGAQxBitfileInfo;
typedef struct {
    LStrHandle name;
    UHandle flattenedType; /* an array of bytes */
    UHandle nameHierarchy; /* an array of LStrHandle */
    UHandle itemOrder;     /* an array of uint32_t */
    uint8_t hasTypedef;
    Path typedefPath;
} FPGAQxSubControl;
typedef struct {
    LStrHandle name;
    uint8_t hidden, indicator;
    UHandle flattenedType; /* bytes of a flattened variant */
    uint8_t grouped;
    UHandle groupNames; /* an array of LStrHandle */
    UHandle groupIds;   /* an array of uint32_t */
    uint32_t offset, sizeInBits, registerClass;
    uint8_t internal, hasTypedef;
    Path typedefPath;
    uint32_t id;
    uint8_t bidirectional, synchronous, mechanicalAction;
    UHandle subControls; /* an array of FPGAQxSubControl */
    uint8_t accessMayTimeout, registerNode;
} FPGAQxRegister;
typedef struct {
    LStrHandle name;
    UHandle registers; /* an array of FPGAQxRegister */
    FPGAQxIcon icon;
} FPGAQxVIInfo;
typedef struct {
    LStrHandle targetClass;
    uint8_t autoRunWhenDownloaded;
    LStrHandle compilationResults;
    uint8_t multipleUserClocks, allowImplicitEnableRemoval;
} FPGAQxProject;
typedef struct {
    FPGAQxBitfileInfo info;
    FPGAQxVIInfo vi;
    FPGAQxProject project;
} FPGAQxAll;

QX_EXPORT MgErr FPGAQxBitfile_GetBitfileParser(BitfileParser** parser, const char* path);
QX_EXPORT MgErr FPGAQxBitfile_DeleteBitfileParser(BitfileParser* parser);
QX_EXPORT MgErr FPGAQxBitfileGet_BitfileInfo(BitfileParser* parser, FPGAQxBitfileInfo* info, uint8_t utf8);
QX_EXPORT MgErr FPGAQxBitfileGet_VIName(BitfileParser* parser, LStrHandle* name, uint8_t utf8);
QX_EXPORT MgErr FPGAQxBitfileGet_Icon(BitfileParser* parser, FPGAQxIcon* icon);
QX_EXPORT MgErr FPGAQxBitfileGet_RegisterMapInfo(BitfileParser* parser, UHandle* registers, uint8_t utf8);
QX_EXPORT MgErr FPGAQxBitfileGet_VIInfo(BitfileParser* parser, FPGAQxVIInfo* info, uint8_t utf8);
QX_EXPORT MgErr FPGAQxBitfileGet_ProjectInfo(BitfileParser* parser, FPGAQxProject* project, uint8_t utf8);
QX_EXPORT MgErr FPGAQxBitfileGet_All(BitfileParser* parser, FPGAQxAll* all, uint8_t utf8);
QX_EXPORT MgErr FPGAQxBitfileGet_Bitstream(BitfileParser* parser, UHandle* bytes);
/* The whole file as text. Files from before version 4 are converted to that version. */
QX_EXPORT MgErr FPGAQxBitfileGet_Utf8BitfileContents(const char* path, LStrHandle* text);
/* The same for sister products. Both arguments are strings of their own type, NarrowString, in UTF-8. */
QX_EXPORT MgErr FPGABitfileGet_BitfileContents(const void* path, void* contents);

/* Converts a bitfile from before version 1, which wasn't XML, to the XML of version 3. text must be an existing
 * string. */
QX_EXPORT MgErr FPGAReadPreVersion1Bitfile(LStrHandle path, LStrHandle text);

#endif
