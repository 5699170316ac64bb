// The part of a control for settings beside its value and its look. It never shows.
#pragma once
#include "heapobjs/Part.h"
#include "mgcore/PathRef.h"
#include "mgcore/Strings.h"

class Annex final : public Part {
public:
    enum Access : uint8_t { kHidden = 1, kGreyed = 2, kDisabled = 4 };  // set by the program
    enum Options : uint32_t {
        kDragTextOut = 0x1,
        kDropText = 0x2,
        kDragModeOff = 0x4,
        kDragModeOn = 0x8,
        kDropSwitch = 0x30,
    };
    static constexpr uint32_t kMenuFromFile = 0x2;  // a bit of objFlags

    BasicObject* wizData;
    ObjList* refList;
    ObjList* hGrowNodeList;
    int16_t rsrcID;
    int32_t rtPopupVersion;     // the version of the control's own shortcut menu; 0 for none
    CPStrHandle rtPopupString;  // the menu's texts: a count, then each with its length; or the path of a file with them
    uint32_t annexDDOFlag;      // Options
    uint8_t access;

    const HeapObjSaveTable& SaveTable() const override;
    SaveLoadErr LoadObjectData(HeapLoad& load, const SLTag& tag, const SaveField& field) override;
    MgErr EndLoadData(HeapLoad& load) override;
    MgErr CopyToHeap(ObjectHeap* to, Point offset, uint32_t flags) override;
    MgErr CompleteCopy(BasicObject* source, int32_t mode) override;
    void GetRect(Rect* out, int32_t) override { *out = {}; }
    void RedirectToScratch() override;
    uint32_t Traverse(ObjTraversal& walk) override;
    PathRef MenuFile() const;  // an absolute path when the menu comes from a file, else not-a-path

private:
    uint32_t TraverseLists(ObjTraversal& walk);
};

Annex* FindAnnex(const BasicObject* control);  // null when the control has no annex

// The settings for dragging from, and dropping into, a list, a table or a text. Replies: kReplyFailed without an annex.
enum class DragMode : int32_t { Default = 0, On = 1, Off = 2 };
DragMode GetDragMode(const BasicObject* control);
uint32_t SetDragMode(BasicObject* control, DragMode mode);
bool DropEnabled(const BasicObject* control);
uint32_t SetDropEnabled(BasicObject* control, bool on);
