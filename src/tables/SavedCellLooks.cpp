/*
 * Reads a saved array of cell looks into a vector. LoadCellLooks runs a LooksLoader, which sizes
 * the vector first and then lets a fresh LookLoader fill each element. The items of a look come
 * under one of two numberings, small list numbers or the tags of their names, and both lead to the
 * same fields. The numberings share one number, so what was read earlier in the same look decides
 * its meaning.
 */
#include "tables/SavedCellLooks.h"

#include <cstring>
#include <utility>

#include "heapobjs/SaveTags.h"
#include "saveload/ObjectLoaders.h"

namespace {

enum Item { kRow, kCol, kFont, kMode, kForeground, kBackground, kWidth, kHeight, kFlags, kGlyph };
// These are names of fields, too, and binary files may use the numbers of those fields.
const SLTag kItems[] = {{kRow, "cellPosRow"},
                        {kCol, "cellPosCol"},
                        {kFont, "font"},
                        {kMode, "mode"},
                        {kForeground, "fgColor"},
                        {kBackground, "bgColor"},
                        {kWidth, "width"},
                        {kHeight, "height"},
                        {kFlags, "flags"},
                        {kGlyph, "glyphIndex"},  // or bgColor, which has the same number
                        {SaveTag("cellPosRow"), "cellPosRow"},
                        {SaveTag("cellPosCol"), "cellPosCol"},
                        {SaveTag("font"), "font"},
                        {SaveTag("mode"), "mode"},
                        {SaveTag("fgColor"), "fgColor"},
                        {SaveTag("width"), "width"},
                        {SaveTag("height"), "height"},
                        {SaveTag("flags"), "flags"},
                        {SaveTag("glyphIndex"), "glyphIndex"},
                        kEndOfTags};
// Both numberings use this number, so the table has a single entry for it, and LoadItem tells the
// two meanings apart. If the tag differed from kGlyph, bgColor would need a tagged entry of its
// own.
static_assert(SaveTag("bgColor") == kGlyph);

struct LookLoader final : ISpecificObjectLoader {
    explicit LookLoader(CellLook& to) : ISpecificObjectLoader(nullptr, 0, kItems), look(to) {}
    SaveLoadErr LoadItem(LoadFormat& reader, const SLTag& item) override {
        const auto read = [&reader](uint32_t* to) { return reader.ReadInt32(reinterpret_cast<int32_t*>(to)); };
        m_hasFieldTags |= item.id > kGlyph;  // the first item tells which numbers are used
        // Most names stand in the table twice. The search stops at the first entry, whose id is an
        // Item, so a tagged "font" gives kFont. It has no check for the end and relies on item
        // coming from kItems.
        const SLTag* first = kItems;
        while (std::strcmp(first->name, item.name)) first++;
        switch (m_hasFieldTags && item.id == kGlyph ? kBackground : first->id) {
            case kRow:
                return reader.ReadInt32(&look.cells.row);
            case kCol:
                return reader.ReadInt32(&look.cells.col);
            case kFont:
                return reader.ReadInt32(&look.font);
            case kMode:
                return read(&look.textMode);
            case kForeground:
                return reader.ReadColor(&look.textColor);
            case kBackground:
                return reader.ReadColor(&look.backColor);
            case kWidth:
                return reader.ReadInt32(&look.width);
            case kHeight:
                return reader.ReadInt32(&look.height);
            case kFlags:
                return read(&look.attributes);
            default:
                return reader.ReadInt32(&look.glyph);
        }
    }
    CellLook& look;

private:
    bool m_hasFieldTags = false;
};
struct LooksLoader final : IGenericArrayLoader {
    SaveLoadErr SetSize(int32_t count) override {
        // All looks start with default values, which remain where a saved look lacks an item.
        looks.assign(size_t(count), {});
        return kSLDone;
    }
    SaveLoadErr LoadElement(LoadFormat& reader, int32_t index) override {
        return LookLoader(looks[size_t(index)]).Load(reader);
    }
    std::vector<CellLook> looks;
};

}  // namespace

SaveLoadErr LoadCellLooks(LoadFormat& reader, std::vector<CellLook>* looks) {
    LooksLoader loader;
    // The caller's vector is replaced even after an error, so the result must be looked at before
    // the looks are used.
    const SaveLoadErr err = loader.Load(reader);
    *looks = std::move(loader.looks);
    return err;
}
