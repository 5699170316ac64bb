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

typedef struct { /* the type definition that a type is an instance of */
    LStrHandle name; /* with those of its owners in front, joined by ":" */
    uint32_t flags;
} GVariantTypedef;
typedef struct {
    int16_t code; /* 0 to 8 the base units from radians to candelas, -1 to -9 polymorphic units */
    int16_t exponent;
} GVariantUnit;
typedef struct {
    LStrHandle name;
    Path path;
    uint32_t access; /* 1 to 4 by its access scope; 0 for none */
    uint32_t isDynamic;
} GVariantMemberVI;
typedef struct {
    UHandle indices; /* i32 count, then u16 each; null for none */
} GVariantIndexList;

/* Arrays: the count, then the elements. */
typedef struct { int32_t cnt; int32_t elt[1]; } GInt32Array;
typedef struct { int32_t cnt; uint32_t elt[1]; } GUInt32Array;
typedef struct { int32_t cnt; GVariantUnit elt[1]; } GUnitArray;
typedef struct { int32_t cnt; int32_t padding; QxVariant* elt[1]; } GVariantArray;
typedef struct { int32_t cnt; int32_t padding; GVariantMemberVI elt[1]; } GMemberVIArray;
typedef struct { int32_t cnt; int32_t padding; GVariantIndexList elt[1]; } GIndexListArray;

/* What every type has. Without a type definition or a name those outputs stay as they are. */
QX_EXPORT MgErr GVariantTDR_GetInfo(QxVariant** variant, uint16_t* typeCode, LStrHandle* name,
                                    GVariantTypedef* typedefInfo);
QX_EXPORT MgErr GVariantTDR_GetTypedefPath(QxVariant** variant, Path* path);
QX_EXPORT MgErr GVariantTDR_GetGenericity(QxVariant** variant, uint32_t* isGeneric, uint32_t* kind);
QX_EXPORT uint8_t GVariantTDR_ContainsTypeDef(QxVariant** variant); /* itself or inside; no error code */

/* Numbers. The representation counts from 0, extended precision, to 14, fixed point. */
QX_EXPORT MgErr GVariantTDR_GetNumericInfo(QxVariant** variant, uint32_t* representation);
QX_EXPORT MgErr GVariantTDR_GetUnitInfo(QxVariant** variant, GUnitArray*** units);        /* untouched without units */
QX_EXPORT MgErr GVariantTDR_GetEnumInfo(QxVariant** variant, LStrArrayHandle* itemNames); /* untouched without items */
/* The configuration of fixed-point numbers: a cluster of a Boolean, u32 and i32 (signed, word length, integer word
 * length); one of three doubles (least, most, step); and whether values tell that they have overflowed. */
QX_EXPORT MgErr GVariantTDR_GetNumericFxpInfo(QxVariant** variant, void* encoding, void* range,
                                              uint8_t* includeOverflowStatus);

/* Containers. Sizes of dimensions are -1 for any size. */
QX_EXPORT MgErr GVariantTDR_GetArrayInfo(QxVariant** variant, QxVariant** element, GInt32Array*** dimSizes);
QX_EXPORT MgErr GVariantTDR_GetColumnVectorInfo(QxVariant** variant, uint8_t* isColumnVector);
QX_EXPORT MgErr GVariantTDR_GetClusterInfo(QxVariant** variant, GVariantArray*** elements);
QX_EXPORT MgErr GVariantTDR_GetSetCollectionInfo(QxVariant** variant, QxVariant** element);
QX_EXPORT MgErr GVariantTDR_GetMapCollectionInfo(QxVariant** variant, QxVariant** key, QxVariant** value);

/* Other kinds. */
QX_EXPORT MgErr GVariantTDR_GetStringInfo(QxVariant** variant, uint32_t* size); /* all bits set for any length */
QX_EXPORT MgErr GVariantTDR_GetTagInfo(QxVariant** variant, uint16_t* kind);
QX_EXPORT MgErr GVariantTDR_GetUserDefinedTagInfo(QxVariant** variant, LStrHandle* className, QxVariant** dataType);
QX_EXPORT MgErr GVariantTDR_GetMDTInfo(QxVariant** variant, uint16_t* kind, QxVariant** cluster); /* measurement data */
QX_EXPORT MgErr GVariantTDR_GetPolyVIInfo(QxVariant** variant, uint32_t* value);
/* classId only of references to objects of a program; text is always empty. */
QX_EXPORT MgErr GVariantTDR_GetRefnumInfo(QxVariant** variant, uint16_t* kind, uint32_t* classId, QxVariant** contained,
                                          LStrHandle* text);
QX_EXPORT MgErr GVariantTDR_GetUserDefinedTagRefnumInfo(QxVariant** variant, LStrHandle* payload, LStrHandle* value,
                                                        QxVariant** dataType);
QX_EXPORT MgErr GVariantTDR_GetUserDefinedRefnumInfo(QxVariant** variant, LStrHandle* payload, LStrHandle* className,
                                                     QxVariant** dataType);
QX_EXPORT MgErr GVariantTDR_GetUserDefinedClassRelationship(const char* payloadA, const char* classA,
                                                            const char* payloadB, const char* classB, int32_t* isSame,
                                                            int32_t* aIsAncestor, int32_t* bIsAncestor);
/* A connector pane: per terminal its type, how it is used, and the terminals that follow it. */
QX_EXPORT MgErr GVariantTDR_GetVIInfo(QxVariant** variant, uint16_t* pattern, uint16_t* paneVariant, ATime128* time,
                                      GUInt32Array*** entries, GVariantArray*** terminals, uint8_t* flag8,
                                      uint8_t* flag9, uint8_t* flag10, uint8_t* flag11, GIndexListArray*** followers);

/* Classes. The interfaces must be null or empty. The palette is not supported: 53. */
QX_EXPORT MgErr GVariantTDR_GetQXClassInfo(QxVariant** variant, LStrHandle* className, LStrArrayHandle* qualifiedName);
QX_EXPORT MgErr GVariantTDR_GetQXClassDefaultPaletteInfo(QxVariant** variant, void* palette);
QX_EXPORT MgErr GVariantTDR_GetQXClassParentInterfacesInfo(QxVariant** variant, GVariantArray*** interfaces);
QX_EXPORT MgErr GVariantTDR_GetQXClassParentAndMemberVIInfo(QxVariant** variant, QxVariant** parent,
                                                            GMemberVIArray*** members);

/* Changes. The value becomes the new type's default; the lines with "keeps the value" say where it does not. Null texts
 * and arrays remove what they would set. */
QX_EXPORT MgErr GVariantTDR_ModifyName(QxVariant** variant, const char* name,
                                       const GVariantTypedef* typedefInfo); /* null: as it is */
QX_EXPORT MgErr GVariantTDR_ModifyGenericity(QxVariant** variant, uint32_t kind);
QX_EXPORT MgErr GVariantTDR_ModifyNumeric(QxVariant** variant, LStrArrayHandle itemNames, GUnitArray** units);
QX_EXPORT MgErr GVariantTDR_ModifyNumericFxpBitInfo(QxVariant** variant, void* encoding);
QX_EXPORT MgErr GVariantTDR_ModifyNumericFxpRangeInfo(QxVariant** variant, void* range);
QX_EXPORT MgErr GVariantTDR_ModifyNumericFxpIncludeOverflowStatus(QxVariant** variant, void* include);
QX_EXPORT MgErr GVariantTDR_ModifyArray(QxVariant** variant, QxVariant** element,
                                        GInt32Array** dimSizes); /* null: as they are */
QX_EXPORT MgErr GVariantTDR_ModifyColumnVector(QxVariant** variant,
                                               int32_t isColumnVector); /* more dimensions: empties the variant */
QX_EXPORT MgErr GVariantTDR_ModifyCluster(QxVariant** variant, GVariantArray** elements);
QX_EXPORT MgErr GVariantTDR_ModifySetCollection(QxVariant** variant, QxVariant** element);
QX_EXPORT MgErr GVariantTDR_ModifyMapCollection(QxVariant** variant, QxVariant** key, QxVariant** value);
QX_EXPORT MgErr GVariantTDR_ModifyString(QxVariant** variant,
                                         uint32_t size); /* 1072, and nothing changes; so does the next */
QX_EXPORT MgErr GVariantTDR_ModifyTag(QxVariant** variant, uint16_t kind);
QX_EXPORT MgErr GVariantTDR_ModifyUserDefinedTag(QxVariant** variant, const char* className, QxVariant** dataType);
QX_EXPORT MgErr GVariantTDR_ModifyRefnum(QxVariant** variant, uint32_t kind, uint32_t classId, QxVariant** contained);
QX_EXPORT MgErr GVariantTDR_ModifyRefnumContainedType(QxVariant** variant, QxVariant** contained);
QX_EXPORT MgErr GVariantTDR_ModifyUserDefinedTagRefnum(QxVariant** variant, const char* payload, const char* value,
                                                       QxVariant** dataType); /* keeps the value, as the next does */
QX_EXPORT MgErr GVariantTDR_ModifyUserDefinedRefnum(QxVariant** variant, const char* payload, const char* value,
                                                    QxVariant** dataType);
QX_EXPORT MgErr GVariantTDR_ModifyVI(QxVariant** variant, uint16_t pattern, uint16_t paneVariant, const ATime128* time,
                                     GUInt32Array** entries, GVariantArray** terminals, uint8_t flag8, uint8_t flag9,
                                     uint8_t flag10, uint8_t flag11);
QX_EXPORT MgErr GVariantTDR_DisconnectFromTypeDef(QxVariant** variant); /* all inside too; keeps the value */
QX_EXPORT MgErr GVariantTDR_ScrubTypeNames(QxVariant** variant, int32_t onlyItsOwn);

/* Elements of clusters, by the names that lead there. A value can only be put where its type fits. */
QX_EXPORT MgErr GVariantTDR_GetClusterElementValue(QxVariant** cluster, QxVariant** value, LStrArrayHandle names);
QX_EXPORT MgErr GVariantTDR_SetClusterElementValue(QxVariant** cluster, QxVariant** value, LStrArrayHandle names);
/* Random numbers and Booleans, also in clusters and arrays of one dimension. The bounds are for fixed-point numbers. */
QX_EXPORT MgErr GVariantTDR_GetRandomNumberForType(QxVariant** variant, QxVariant** least, QxVariant** most);

#endif
