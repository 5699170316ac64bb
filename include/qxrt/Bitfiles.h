/* What is in the bitfiles that hold compiled FPGA VIs: signatures, registers with their types, channels, the bitstream.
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

/* There is a parser to delete also after an error. */
QX_EXPORT MgErr FPGABitfile_GetBitfileParser(BitfileParser** parser, const char* path);
QX_EXPORT MgErr FPGABitfile_DeleteBitfileParser(BitfileParser* parser);

/* Records of the engine's own, which it alone can look into. The variable holds null before; the record must be given
 * back to its own destroyer, which takes null as well. */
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

/* The same as values of programs. Arrays are handles: the count, and the elements at their own alignment. A cluster
 * begins as zeros; what it holds is used again or released by the next call, and belongs to the caller. utf8: texts as
 * they are in the file, else in the system's encoding. */
typedef struct {
    int32_t imageType, imageDepth;
    UHandle image, mask; /* bytes */
    UHandle colors;      /* uint32_t */
    int16_t left, top, right, bottom;
} FPGAQxIcon;
typedef struct {
    UHandle signatureRegister, signatureGuids, signatureNames, bitstreamMD5; /* bytes */
    LStrHandle timeStamp, compilationStatus;
    uint32_t bitstreamVersion;
} FPGAQxBitfileInfo;
typedef struct {
    LStrHandle name;
    UHandle flattenedType; /* bytes */
    UHandle nameHierarchy; /* LStrHandle */
    UHandle itemOrder;     /* uint32_t */
    uint8_t hasTypedef;
    Path typedefPath;
} FPGAQxSubControl;
typedef struct {
    LStrHandle name;
    uint8_t hidden, indicator;
    UHandle flattenedType; /* bytes of a flattened variant */
    uint8_t grouped;
    UHandle groupNames; /* LStrHandle */
    UHandle groupIds;   /* uint32_t */
    uint32_t offset, sizeInBits, registerClass;
    uint8_t internal, hasTypedef;
    Path typedefPath;
    uint32_t id;
    uint8_t bidirectional, synchronous, mechanicalAction;
    UHandle subControls; /* FPGAQxSubControl */
    uint8_t accessMayTimeout, registerNode;
} FPGAQxRegister;
typedef struct {
    LStrHandle name;
    UHandle registers; /* FPGAQxRegister */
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
/* The whole file as text; one that is older than version 4 as that version has it. */
QX_EXPORT MgErr FPGAQxBitfileGet_Utf8BitfileContents(const char* path, LStrHandle* text);
/* The same for sister products, whose strings these are: NarrowString, in UTF-8. */
QX_EXPORT MgErr FPGABitfileGet_BitfileContents(const void* path, void* contents);

/* Bitfiles from before version 1, which were no XML, as the XML of version 3. The text is an existing string. */
QX_EXPORT MgErr FPGAReadPreVersion1Bitfile(LStrHandle path, LStrHandle text);

#endif
