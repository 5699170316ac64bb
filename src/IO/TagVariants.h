// What an I/O name control wants of those who know names: attributes in a variant. Most controls want the same, so each
// different variant is kept once, in a table, and controls hold its index. UI thread.
//
//     "typeClass", "subTypeClass", "device"   strings; the class of names, and what they are restricted to
//     "displayFilter"                         uint32_t; the options that a TagListFilter has
//     "classString"                           string; what the object manager calls the class
//     "tdData"                                variant; data of the control's type
#pragma once
#include <iosfwd>

#include "tdcore/TDImpPtr.h"

class QxVariant;

// The kinds of names, as controls and files number them.
enum TagKind : uint32_t {
    kTagPEMSO = 1,
    kTagOldDAQ = 2,
    kTagIVI = 3,
    kTagVISA = 4,
    kTagOfClass = 5,  // the class that the type names
    kTagRavelunt = 7,
    kTagMotion = 8,
    kTagFirstPlivex = 9,  // the first kind of this family: tasks
    kTagPlivexChannel = 10,
    kTagPlivexDevice = 12,
    kTagTerminal = 13,
    kTagPhysicalChannel = 14,
    kTagTrigger = 15,
    kTagSwitch = 16,
    kTagLastPlivex = 17,
    kTagVISAOpenSessions = 22,
    kTagIVIOpenSessions = 23,
    kTagKinds = 24,
};

struct TagVariantUser {         // an I/O name control
    int32_t variantIndex = -1;  // the index of its attributes; -1: none
    uint64_t refreshFilter = 0;
    enum : uint64_t { kAttributesChanged = 1 };  // the names must be asked for again
};

// These take the variant over, and leave null in its place. -1 for an empty variant, and when memory runs out.
int32_t GetTagVariantIndex(QxVariant** holder);
void SetTagVariant(TagVariantUser& control, QxVariant** holder);
void TransferTagVariant(const TagVariantUser& source, TagVariantUser& copy);  // copy has no attributes yet
void ReleaseTagVariant(int32_t index);
const QxVariant* GetTagVariant(int32_t index);  // null for an unknown index; don't dispose of it
// The caller's copy: empty for an unknown index, null when memory runs out.
QxVariant* CopyTagVariant(int32_t index);

// Single attributes. Missing ones are an empty text or 0.
void SetTagStringAttr(TagVariantUser& control, const char* name, LStrHandle text);  // null removes the attribute
// The caller's copy; null only when memory runs out.
LStrHandle GetTagStringAttr(const TagVariantUser& control, const char* name);
void SetTagVariantAttr(TagVariantUser& control, const char* name, const QxVariant* value);  // an empty value removes it
void SetTagUI32Attr(TagVariantUser& control, const char* name, uint32_t value);
uint32_t GetTagUI32Attr(const TagVariantUser& control, const char* name);
void SetTagFilterBits(TagVariantUser& control, uint32_t mask, bool on);
bool TestTagFilterBits(const TagVariantUser& control, uint32_t mask);

// The same attributes as numbers, as TagClassNames.h gives them.
struct TagInfo {
    int32_t typeClass = -1;
    uint32_t displayFilter = 0;
    int32_t subTypeClass = -1, device = -1;
};
MgErr ConvertTagInfoToTagAttrVar(const TagInfo& info, QxVariant* variant);
MgErr ConvertTagAttrVarToTagInfo(const QxVariant* variant, TagInfo* info);

// The class of a kind, or null. For kTagOfClass the text belongs to the type, and lives as long.
const char* GetTagClass(uint32_t kind);
std::string GetTagClass(uint32_t kind, const TDImpPtr& type);
uint32_t GetTagTypeFromClass(const char* name);

void CleanupTagSupport();  // call it after all panels have gone
