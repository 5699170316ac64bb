// The names of elements, their attributes and their classes in streams of heap objects. Binary streams have the
// numbers, streams of text the names.
#pragma once
#include "mgcore/MgTypes.h"
#include "saveload/SaveLoadErr.h"

struct SLTag {
    int32_t id;
    const char* name;
};
// The last entry of every table, and the answer for an unknown tag.
constexpr int32_t kEndTag = -1;
inline constexpr SLTag kEndOfTags = {kEndTag, nullptr};

enum AttributeTagId : int32_t {
    kClassAttribute = -2,
    kUIDAttribute = -3,
    kStockObjAttribute = -4,
    kElementsAttribute = -5,
    kIndexAttribute = -6,
    kStockSourceAttribute = -7,
};
enum StructureTagId : int32_t {
    kObjectTag = -3,
    kArrayTag = -4,
    kReferenceTag = -5,
    kArrayElementTag = -6,
    kRootObjectTag = -7,
};
extern const SLTag kAttributeTags[], kStructureTags[];
const SLTag* AttributeTag(int32_t id);  // these functions answer the table's last entry for an unknown tag
const SLTag* StructureTag(int32_t id);
const SLTag* FindTag(const SLTag* table, int32_t id);
const SLTag* FindTag(const SLTag* table, const char* name);

// The elements that a reader expects in one place.
class ISLTagSet {
public:
    virtual const SLTag* FindById(int32_t id) const = 0;
    virtual const SLTag* FindByName(const char* name) const = 0;

protected:
    ~ISLTagSet() = default;
};

class SLTagList final : public ISLTagSet {
public:
    // Tags that are not in the table are looked for in the parent.
    explicit SLTagList(const SLTag* table, const ISLTagSet* parent = nullptr) : m_table(table), m_parent(parent) {}
    const SLTag* FindById(int32_t id) const override;
    const SLTag* FindByName(const char* name) const override;

private:
    const SLTag* const m_table;
    const ISLTagSet* const m_parent;
};

// The attributes of one element. The first of several with the same name counts.
class IAttributeList {
public:
    virtual SaveLoadErr FindValueTag(int32_t attribute, const SLTag* table, const SLTag** out) const = 0;
    virtual SaveLoadErr GetInt(int32_t attribute, int32_t* out) const = 0;

protected:
    ~IAttributeList() = default;
};
