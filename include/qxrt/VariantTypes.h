/* Types for external code. A type travels in a variant, whose value is the type's default one; an empty variant is the
 * type void. Get functions tell about the type of their first argument, Modify functions put a changed type in its
 * place.
 *
 *     uint16_t CodeOfType(QxVariant* value) {
 *         uint16_t code = 0;
 *         LStrHandle name = NULL;
 *         GVariantTypedef definition = {NULL, 0};
 *         return GVariantTDR_GetInfo(&value, &code, &name, &definition) ? 0 : code; // 10: a double
 *     }
 *
 * Results are error codes: 1 for a missing argument and for a type of another kind than the function is for; 1373 when
 * a class is not in memory. After a failure all outputs are empty: 0, "", the type void, arrays without elements; and a
 * variant that was to be modified is empty, too.
 *
 * Strings, arrays and variants that are put out replace what the variables hold, or are made for null. The caller frees
 * them. */
#ifndef QXRT_VARIANTTYPES_H
#define QXRT_VARIANTTYPES_H

#include "qxrt/Paths.h"
#include "qxrt/Strings.h"
#include "qxrt/Time.h"
#include "qxrt/Variant.h"

typedef struct {     /* the type definition to which a type belongs */
    LStrHandle name; /* the name, after those of the libraries around it, separated by ":" */
    uint32_t flags;
} GVariantTypedef;
typedef struct {
    int16_t code; /* 0 to 8 the base units from radian to candela, -1 to -9 polymorphic units */
    int16_t exponent;
} GVariantUnit;
typedef struct {
    LStrHandle name;
    Path path;
    uint32_t access; /* 1 to 4: the access scope; 0 for none */
    uint32_t isDynamic;
} GVariantMemberVI;
typedef struct {
    UHandle indices; /* a 32-bit count, then u16 for each; null when there are none */
} GVariantIndexList;

/* Arrays: a count, then the elements. */
typedef struct { int32_t cnt; int32_t elt[1]; } GInt32Array;
typedef struct { int32_t cnt; uint32_t elt[1]; } GUInt32Array;
typedef struct { int32_t cnt; GVariantUnit elt[1]; } GUnitArray;
typedef struct { int32_t cnt; int32_t padding; QxVariant* elt[1]; } GVariantArray;
typedef struct { int32_t cnt; int32_t padding; GVariantMemberVI elt[1]; } GMemberVIArray;
typedef struct { int32_t cnt; int32_t padding; GVariantIndexList elt[1]; } GIndexListArray;

/* Information that every type has. If there is no type definition or no name, the output for it is unchanged. */
QX_EXPORT MgErr GVariantTDR_GetInfo(QxVariant** variant, uint16_t* typeCode, LStrHandle* name,
                                    GVariantTypedef* typedefInfo);
QX_EXPORT MgErr GVariantTDR_GetTypedefPath(QxVariant** variant, Path* path);
QX_EXPORT MgErr GVariantTDR_GetGenericity(QxVariant** variant, uint32_t* isGeneric, uint32_t* kind);
/* True for a type definition, and for a type that contains one. */
QX_EXPORT uint8_t GVariantTDR_ContainsTypeDef(QxVariant** variant);

/* Numbers. representation: from 0, extended precision, to 14, fixed point. */
QX_EXPORT MgErr GVariantTDR_GetNumericInfo(QxVariant** variant, uint32_t* representation);
/* *units is unchanged when there are none. */
QX_EXPORT MgErr GVariantTDR_GetUnitInfo(QxVariant** variant, GUnitArray*** units);
/* *itemNames is unchanged when there are no items. */
QX_EXPORT MgErr GVariantTDR_GetEnumInfo(QxVariant** variant, LStrArrayHandle* itemNames);
/* The configuration of fixed-point numbers. encoding: a cluster of a Boolean, u32 and i32 (signed, word length,
 * integer word length); range: a cluster of three doubles (minimum, maximum, step); and whether values contain an
 * overflow status. */
QX_EXPORT MgErr GVariantTDR_GetNumericFxpInfo(QxVariant** variant, void* encoding, void* range,
                                              uint8_t* includeOverflowStatus);

/* Containers. The size of a dimension is -1 when it isn't fixed. */
QX_EXPORT MgErr GVariantTDR_GetArrayInfo(QxVariant** variant, QxVariant** element, GInt32Array*** dimSizes);
QX_EXPORT MgErr GVariantTDR_GetColumnVectorInfo(QxVariant** variant, uint8_t* isColumnVector);
QX_EXPORT MgErr GVariantTDR_GetClusterInfo(QxVariant** variant, GVariantArray*** elements);
QX_EXPORT MgErr GVariantTDR_GetSetCollectionInfo(QxVariant** variant, QxVariant** element);
QX_EXPORT MgErr GVariantTDR_GetMapCollectionInfo(QxVariant** variant, QxVariant** key, QxVariant** value);

/* Other types. */
QX_EXPORT MgErr GVariantTDR_GetStringInfo(QxVariant** variant, uint32_t* size); /* all bits set: any length */
QX_EXPORT MgErr GVariantTDR_GetTagInfo(QxVariant** variant, uint16_t* kind);
QX_EXPORT MgErr GVariantTDR_GetUserDefinedTagInfo(QxVariant** variant, LStrHandle* className, QxVariant** dataType);
/* Types of measurement data. */
QX_EXPORT MgErr GVariantTDR_GetMDTInfo(QxVariant** variant, uint16_t* kind, QxVariant** cluster);
QX_EXPORT MgErr GVariantTDR_GetPolyVIInfo(QxVariant** variant, uint32_t* value);
/* classId is only set for references to objects of a program; text is always empty. */
QX_EXPORT MgErr GVariantTDR_GetRefnumInfo(QxVariant** variant, uint16_t* kind, uint32_t* classId, QxVariant** contained,
                                          LStrHandle* text);
QX_EXPORT MgErr GVariantTDR_GetUserDefinedTagRefnumInfo(QxVariant** variant, LStrHandle* payload, LStrHandle* value,
                                                        QxVariant** dataType);
QX_EXPORT MgErr GVariantTDR_GetUserDefinedRefnumInfo(QxVariant** variant, LStrHandle* payload, LStrHandle* className,
                                                     QxVariant** dataType);
QX_EXPORT MgErr GVariantTDR_GetUserDefinedClassRelationship(const char* payloadA, const char* classA,
                                                            const char* payloadB, const char* classB, int32_t* isSame,
                                                            int32_t* aIsAncestor, int32_t* bIsAncestor);
/* A connector pane: for each terminal its type, its use, and the terminals that follow it. */
QX_EXPORT MgErr GVariantTDR_GetVIInfo(QxVariant** variant, uint16_t* pattern, uint16_t* paneVariant, ATime128* time,
                                      GUInt32Array*** entries, GVariantArray*** terminals, uint8_t* flag8,
                                      uint8_t* flag9, uint8_t* flag10, uint8_t* flag11, GIndexListArray*** followers);

/* Classes. The interfaces must be null or empty before the call. Palettes aren't supported: 53. */
QX_EXPORT MgErr GVariantTDR_GetQXClassInfo(QxVariant** variant, LStrHandle* className, LStrArrayHandle* qualifiedName);
QX_EXPORT MgErr GVariantTDR_GetQXClassDefaultPaletteInfo(QxVariant** variant, void* palette);
QX_EXPORT MgErr GVariantTDR_GetQXClassParentInterfacesInfo(QxVariant** variant, GVariantArray*** interfaces);
QX_EXPORT MgErr GVariantTDR_GetQXClassParentAndMemberVIInfo(QxVariant** variant, QxVariant** parent,
                                                            GMemberVIArray*** members);

/* Change a type. The variant then has the default value of the new type, except where a line says that it keeps the
 * value. Null texts and arrays remove what they would set. */
QX_EXPORT MgErr GVariantTDR_ModifyName(QxVariant** variant, const char* name,
                                       const GVariantTypedef* typedefInfo); /* null: unchanged */
QX_EXPORT MgErr GVariantTDR_ModifyGenericity(QxVariant** variant, uint32_t kind);
QX_EXPORT MgErr GVariantTDR_ModifyNumeric(QxVariant** variant, LStrArrayHandle itemNames, GUnitArray** units);
QX_EXPORT MgErr GVariantTDR_ModifyNumericFxpBitInfo(QxVariant** variant, void* encoding);
QX_EXPORT MgErr GVariantTDR_ModifyNumericFxpRangeInfo(QxVariant** variant, void* range);
QX_EXPORT MgErr GVariantTDR_ModifyNumericFxpIncludeOverflowStatus(QxVariant** variant, void* include);
QX_EXPORT MgErr GVariantTDR_ModifyArray(QxVariant** variant, QxVariant** element,
                                        GInt32Array** dimSizes); /* null: unchanged */
/* If the array has more than one dimension, the variant becomes empty. */
QX_EXPORT MgErr GVariantTDR_ModifyColumnVector(QxVariant** variant, int32_t isColumnVector);
QX_EXPORT MgErr GVariantTDR_ModifyCluster(QxVariant** variant, GVariantArray** elements);
QX_EXPORT MgErr GVariantTDR_ModifySetCollection(QxVariant** variant, QxVariant** element);
QX_EXPORT MgErr GVariantTDR_ModifyMapCollection(QxVariant** variant, QxVariant** key, QxVariant** value);
QX_EXPORT MgErr GVariantTDR_ModifyString(QxVariant** variant,
                                         uint32_t size); /* answers 1072 and changes nothing, like the next one */
QX_EXPORT MgErr GVariantTDR_ModifyTag(QxVariant** variant, uint16_t kind);
QX_EXPORT MgErr GVariantTDR_ModifyUserDefinedTag(QxVariant** variant, const char* className, QxVariant** dataType);
QX_EXPORT MgErr GVariantTDR_ModifyRefnum(QxVariant** variant, uint32_t kind, uint32_t classId, QxVariant** contained);
QX_EXPORT MgErr GVariantTDR_ModifyRefnumContainedType(QxVariant** variant, QxVariant** contained);
QX_EXPORT MgErr GVariantTDR_ModifyUserDefinedTagRefnum(QxVariant** variant, const char* payload, const char* value,
                                                       QxVariant** dataType); /* keeps the value, like the next one */
QX_EXPORT MgErr GVariantTDR_ModifyUserDefinedRefnum(QxVariant** variant, const char* payload, const char* value,
                                                    QxVariant** dataType);
QX_EXPORT MgErr GVariantTDR_ModifyVI(QxVariant** variant, uint16_t pattern, uint16_t paneVariant, const ATime128* time,
                                     GUInt32Array** entries, GVariantArray** terminals, uint8_t flag8, uint8_t flag9,
                                     uint8_t flag10, uint8_t flag11);
QX_EXPORT MgErr GVariantTDR_DisconnectFromTypeDef(QxVariant** variant); /* also for the types inside; keeps the value */
QX_EXPORT MgErr GVariantTDR_ScrubTypeNames(QxVariant** variant, int32_t onlyItsOwn);

/* Elements of clusters, found by a list of names. A value can only be stored where its type fits. */
QX_EXPORT MgErr GVariantTDR_GetClusterElementValue(QxVariant** cluster, QxVariant** value, LStrArrayHandle names);
QX_EXPORT MgErr GVariantTDR_SetClusterElementValue(QxVariant** cluster, QxVariant** value, LStrArrayHandle names);
/* Gives random numbers and Booleans, also in clusters and in arrays with one dimension. The limits are for
 * fixed-point numbers. */
QX_EXPORT MgErr GVariantTDR_GetRandomNumberForType(QxVariant** variant, QxVariant** least, QxVariant** most);

#endif
