/*
 * Registers two classes for old saved objects and describes their saved fields, so that the loader
 * can fill them in. Each SaveTable lists its own fields and continues with those of DDO; fields
 * that need special reading go through LoadObjectData. When loading ends, the label changes from a
 * plain pointer into an owned part. The table also owns a header image, which it must copy and
 * release itself.
 */
#include "tables/OlderTables.h"

// The list boxes and tables of the first panels. They are loaded with the fields that were saved, and show those; their
// text is one of their parts.
#include <utility>

#include "heapobjs/DDO.h"
#include "heapobjs/HeapLoad.h"
#include "heapobjs/HeapObjSaveTable.h"
#include "heapobjs/ObjList.h"
#include "heapobjs/ObjectQueries.h"
#include "heapobjs/PanelImages.h"
#include "typedesc/ObjectClasses.h"

namespace {

class OlderList : public DDO {
public:
    BasicObject* label;  // set only while the table is loaded
    int32_t dsOffset, tdOffset;

    MgErr EndLoadData(HeapLoad& load) override {
        // The pointer is cleared in any case. A label that is the table itself or one of its
        // owners is not adopted, since that would close a loop of owners.
        if (BasicObject* const text = std::exchange(label, nullptr); text && text != this && !IsOwnerOf(text, this)) {
            text->owner = this;
            if (!partsList) partsList = NewObjList(heap, 0);
            if (const MgErr err = ObjListInsert(&partsList, text, 0)) return err;
        }
        // The base class goes last, so it finds the label among the parts already.
        return DDO::EndLoadData(load);
    }
};

class OlderListbox final : public OlderList {
public:
    int32_t listFlags;
    int16_t rowHeight, numRows;
    const HeapObjSaveTable& SaveTable() const override;
};

class OlderTable final : public OlderList {
public:
    int32_t indexPosRow, indexPosCol, labelPosRow, labelPosCol, priv, mclFlags, tableFlags;
    int32_t headerImage;

    bool HasColumns() const { return tableFlags & 1; }
    int32_t RefClass() const override { return HasColumns() ? int32_t{kMulticolumnListboxRefClass} : 0; }
    const HeapObjSaveTable& SaveTable() const override;
    SaveLoadErr LoadObjectData(HeapLoad& load, const SLTag& tag, const SaveField& field) override {
        // The image may have been saved under either name; both fill the same field.
        if (tag.id == SaveTag("headerImage") || tag.id == SaveTag("image")) return LoadImageField(load, &headerImage);
        int32_t fonts;  // the fonts of cells are skipped: the label is all that is shown
        // The number is read and dropped, which moves the reader past it to the next field.
        return tag.id == SaveTag("pMap") ? load.reader.ReadInt32(&fonts) : DDO::LoadObjectData(load, tag, field);
    }
    MgErr Dispose(int32_t mode) override {
        // The field is set to 0 as the image is released, so a second call can't release it again.
        QXDisposeImage(std::exchange(headerImage, 0));
        return DDO::Dispose(mode);
    }
    MgErr CompleteCopy(BasicObject* source, int32_t mode) override {
        // At first the copy holds the same image as its source. The field is 0 while the base
        // class works, so a copy that fails there can be disposed of without releasing the image
        // of the source.
        const int32_t image = std::exchange(headerImage, 0);
        if (const MgErr err = DDO::CompleteCopy(source, mode)) return err;
        headerImage = image;
        return image ? QXCopyImage(&headerImage) : MgErr{kErrNone};
    }
};

const HeapObjSaveTable& OlderListbox::SaveTable() const {
    static const SaveField kFields[] = {
        Saved<&OlderListbox::dsOffset>("dsOffset", kSaveInt32),
        Saved<&OlderListbox::tdOffset>("tdOffset", kSaveInt32),
        Saved<&OlderListbox::label>("label", kSaveOwnObject),
        Saved<&OlderListbox::listFlags>("listFlags", kSaveInt32),
        Saved<&OlderListbox::rowHeight>("rowHeight", kSaveInt16),
        Saved<&OlderListbox::numRows>("numRows", kSaveInt16),
    };
    // Built on the first call and shared by all objects of the class.
    static const HeapObjSaveTable table(kFields, &DDO::Table());
    return table;
}
const HeapObjSaveTable& OlderTable::SaveTable() const {
    // The entries made by SavedByClass name no member; LoadObjectData handles them by their tags,
    // so the names must agree in both places.
    static const SaveField kFields[] = {
        Saved<&OlderTable::dsOffset>("dsOffset", kSaveInt32),
        Saved<&OlderTable::tdOffset>("tdOffset", kSaveInt32),
        Saved<&OlderTable::indexPosRow>("indexPosRow", kSaveInt32),
        Saved<&OlderTable::indexPosCol>("indexPosCol", kSaveInt32),
        Saved<&OlderTable::labelPosRow>("labelPosRow", kSaveInt32),
        Saved<&OlderTable::labelPosCol>("labelPosCol", kSaveInt32),
        Saved<&OlderTable::label>("label", kSaveOwnObject),
        SavedByClass("pMap"),
        Saved<&OlderTable::priv>("priv", kSaveInt32),
        Saved<&OlderTable::mclFlags>("mclFlags", kSaveInt32),
        Saved<&OlderTable::tableFlags>("tableFlags", kSaveInt32),
        SavedByClass("headerImage"),
        SavedByClass("image"),
    };
    static const HeapObjSaveTable table(kFields, &DDO::Table());
    return table;
}

}  // namespace

static HeapClassRegistration<OlderListbox> gListbox(kListboxClass, "Listbox", kDDOClass, "DDO ");
static HeapClassRegistration<OlderTable> gTable(kOlderTableClass, "Table", kDDOClass, "DDO ");

bool OlderTableHasStrictRefs(const BasicObject* table) {
    // The class is tested first because the cast is valid only for an OlderTable.
    return ObjClassId(table) == kOlderTableClass && static_cast<const OlderTable*>(table)->HasColumns();
}
