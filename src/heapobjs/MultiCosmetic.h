// Cosmetics with several images, one of which is chosen by their owner's value: the faces of a Boolean, the pictures of
// a ring. The fields of the Cosmetic, such as image, colours and bounds, are those of the shown image.
#pragma once
#include "heapobjs/Cosmetic.h"

class MultiCosmetic : public Cosmetic {  // all images have the same bounds and colours
public:
    struct Entry {
        Rect bounds;
        uint32_t fgColor, bgColor;
        int32_t image;  // owned; Cosmetic::image is a copy of the shown one
    };
    int16_t index;  // the index of the shown image
    int32_t count;
    Entry* entries;  // owned

    // Adds an entry without an image, with the place and the colours of the first one, and shows it. An index beyond
    // the end appends.
    MgErr InsertPicture(int32_t at);
    void RemovePicture(int32_t at);  // does nothing for a missing one
    void CenterPicture(int32_t at, Point middle);

    int32_t ImageCount() const override { return count; }
    int32_t ImageAt(int32_t i) const override;  // the index is pinned; 0 when there are no images

    const HeapObjSaveTable& SaveTable() const override;
    SaveLoadErr LoadObjectData(HeapLoad& load, const SLTag& tag, const SaveField& field) override;
    MgErr EndLoadData(HeapLoad& load) override;
    BasicObject* Init(Point place, int16_t templateId) override;
    MgErr Dispose(int32_t mode) override;
    MgErr CompleteCopy(BasicObject* source, int32_t mode) override;
    void Draw(void* data, int32_t mode) override;  // data: a 16-bit index, or null to keep the current one
    uint32_t DisplayVal(const void* old, const void* data, int32_t form) override;

protected:
    virtual void Show(uint32_t wanted);  // pins the index to the existing ones
    virtual SaveLoadErr LoadEntry(HeapLoad& load, Entry& entry);
    bool SetCount(int32_t wanted);
};

class BigMultiCosmetic final : public MultiCosmetic {  // each image has its own bounds and colours
public:
    BasicObject* Init(Point place, int16_t templateId) override;
    uint32_t OffsetBy(Point offset) override;
    uint32_t Size(const Rect* r, int32_t changedPart) override;
    uint32_t SetColors(int32_t partID, int32_t partOrder, uint32_t fore, uint32_t back, uint32_t mask) override;
    // Sets the colours of an entry. Mask 0x100: the foreground, 0x200: the background. Reply 0x100 when one has
    // changed.
    uint32_t SetEntryColors(int32_t entry, uint32_t fore, uint32_t back, uint32_t mask);
    void CoordinatesAreAbsolute(bool isOld) override;
    void GetRect(Rect* out, int32_t selector) override;  // the bounds of all images; selector 1: of the shown one
    int32_t RefClass() const override;

protected:
    void Show(uint32_t wanted) override;
    SaveLoadErr LoadEntry(HeapLoad& load, Entry& entry) override;
};
