// Cosmetics with several images, of which their owner's value says one: the faces of a Boolean, the pictures of a ring.
// The image, the colours and the bounds that all cosmetics have are those of the one that is shown.
#pragma once
#include "heapobjs/Cosmetic.h"

class MultiCosmetic : public Cosmetic {  // all in the same bounds and colours
public:
    struct Entry {
        Rect bounds;
        uint32_t fgColor, bgColor;
        int32_t image;  // owned; the cosmetic's own is the same one
    };
    int16_t index;  // of what is shown
    int32_t count;
    Entry* entries;  // owned

    // One more, without an image, in the place and the colours of the first one; it shows then. Beyond them it is the
    // last.
    MgErr InsertPicture(int32_t at);
    void RemovePicture(int32_t at);  // harmless when there is no such one
    void CenterPicture(int32_t at, Point middle);

    int32_t ImageCount() const override { return count; }
    int32_t ImageAt(int32_t i) const override;  // pinned; 0 when there are none

    const HeapObjSaveTable& SaveTable() const override;
    SaveLoadErr LoadObjectData(HeapLoad& load, const SLTag& tag, const SaveField& field) override;
    MgErr EndLoadData(HeapLoad& load) override;
    BasicObject* Init(Point place, int16_t templateId) override;
    MgErr Dispose(int32_t mode) override;
    MgErr CompleteCopy(BasicObject* source, int32_t mode) override;
    void Draw(void* data, int32_t mode) override;  // data: a 16-bit index, or null for the same as before
    uint32_t DisplayVal(const void* old, const void* data, int32_t form) override;

protected:
    virtual void Show(uint32_t wanted);  // the index is pinned
    virtual SaveLoadErr LoadEntry(HeapLoad& load, Entry& entry);
    bool SetCount(int32_t wanted);
};

class BigMultiCosmetic final : public MultiCosmetic {  // each in its own
public:
    BasicObject* Init(Point place, int16_t templateId) override;
    uint32_t OffsetBy(Point offset) override;
    uint32_t Size(const Rect* r, int32_t changedPart) override;
    uint32_t SetColors(int32_t partID, int32_t partOrder, uint32_t fore, uint32_t back, uint32_t mask) override;
    // Of one of them. Mask 0x100: the foreground, 0x200: the background. Reply 0x100 when one is new.
    uint32_t SetEntryColors(int32_t entry, uint32_t fore, uint32_t back, uint32_t mask);
    void CoordinatesAreAbsolute(bool isOld) override;
    void GetRect(Rect* out, int32_t selector) override;  // of all; 1: of the one that is shown
    int32_t RefClass() const override;

protected:
    void Show(uint32_t wanted) override;
    SaveLoadErr LoadEntry(HeapLoad& load, Entry& entry) override;
};
