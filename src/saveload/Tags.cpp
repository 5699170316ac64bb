/*
 * Holds the tables of attribute and structure tags, finds tags by number or name, and translates
 * between SaveLoadErr and MgErr. FindTag walks a table up to its end entry and returns that entry
 * when nothing matches, so a table without kEndOfTags would be read past its end. SLTagList asks
 * its parent only when its own table has no match.
 */
#include "saveload/Tags.h"

#include <cstring>

const SLTag kAttributeTags[] = {{kClassAttribute, "class"},
                                {kUIDAttribute, "uid"},
                                {kStockObjAttribute, "stockObj"},
                                {kElementsAttribute, "elements"},
                                {kIndexAttribute, "index"},
                                {kStockSourceAttribute, "stockSource"},
                                kEndOfTags};
const SLTag kStructureTags[] = {{kObjectTag, "SL__object"},         {kReferenceTag, "SL__reference"},
                                {kArrayTag, "SL__array"},           {kArrayElementTag, "SL__arrayElement"},
                                {kRootObjectTag, "SL__rootObject"}, kEndOfTags};

const SLTag* AttributeTag(int32_t id) {
    return FindTag(kAttributeTags, id);
}
const SLTag* StructureTag(int32_t id) {
    return FindTag(kStructureTags, id);
}

const SLTag* FindTag(const SLTag* table, int32_t id) {
    while (table->id != kEndTag && table->id != id) table++;
    return table;
}
const SLTag* FindTag(const SLTag* table, const char* name) {
    while (table->id != kEndTag && std::strcmp(table->name, name) != 0) table++;
    return table;
}

const SLTag* SLTagList::FindById(int32_t id) const {
    const SLTag* tag = FindTag(m_table, id);
    // For kEndTag itself the end entry is the match and not a miss, so the parent isn't asked.
    return tag->id == kEndTag && id != kEndTag && m_parent ? m_parent->FindById(id) : tag;
}
const SLTag* SLTagList::FindByName(const char* name) const {
    const SLTag* tag = FindTag(m_table, name);
    return tag->id == kEndTag && m_parent ? m_parent->FindByName(name) : tag;
}

// Translates errors of managers to results of readers, and back. Several results of readers have the same error.
MgErr SaveLoadErrToMgErr(SaveLoadErr err) {
    // Indexed by SaveLoadErr, so the order has to follow the enum. Place 10 fills the gap before
    // kSLVersion, which gives 1615.
    static constexpr MgErr kErrors[] = {0, 42, 4, 2, 42, 42, 42, 42, 1, 42, 42, 1615};
    return err < sizeof kErrors / sizeof *kErrors ? kErrors[err] : 42;
}
SaveLoadErr MgErrToSaveLoadErr(MgErr err) {
    static constexpr struct {
        MgErr from;
        SaveLoadErr to;
    } kErrors[] = {{0, kSLDone}, {1, kSLBadArg}, {2, kSLNoMemory}, {4, kSLPastEnd}, {1615, kSLVersion}};
    for (const auto& one : kErrors) {
        if (one.from == err) return one.to;
    }
    // Errors not in the table end here: kSLWrongNesting becomes 42 and comes back as kSLDamaged.
    return kSLDamaged;
}
