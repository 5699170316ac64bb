// Tab controls: pages with controls, of which one shows. The user chooses it at the row of tabs; the number of the page
// is the control's value. A hidden page has no tab, unless it is the one that shows.
//
//      +-----+-------+-----+
//      | one |  two  | ... |     the tab array
//     ++-----+       +-----+--+
//     |  the page's controls  |  the content
//     +-----------------------+
#pragma once
#include <string>
#include <vector>

#include "heapobjs/DDO.h"
#include "heapobjs/MultiCosmetic.h"

class TabControl;

class Page final : public BasicObject {
public:
    Rect bounds;
    ObjList* zPlaneList;  // objects on the page, the frontmost first; null for none
    BasicObject* description;

    TabControl* Tabs() const;  // null when the page belongs to something else
    BasicObject* ObjectAt(int32_t index) const;

    int32_t IndexOf(const BasicObject* object) const override {
        return zPlaneList ? ObjListSearch(zPlaneList, object) : -1;
    }
    const HeapObjSaveTable& SaveTable() const override;
    MgErr EndLoadData(HeapLoad& load) override;
    MgErr CopyToHeap(ObjectHeap* to, Point offset, uint32_t flags) override;
    uint32_t OffsetBy(Point offset) override;
    uint32_t Mouse(const ToolRecord& tool, DoitStep at, ActionRecord& record) override;
    uint32_t Doit(DoitStep at, uint32_t action, ActionRecord& record) override;
    uint32_t Message(int32_t code, ObjMessage& message) override;
    void Draw(void* data, int32_t mode) override;
    void GetRect(Rect* out, int32_t selector) override;
    void RedirectToScratch() override;
    uint32_t Traverse(ObjTraversal& walk) override;
    uint32_t Property(PropCall& call) override;
    CLStrObj* GetDescription() const override;
    void SetDescription(CLStrObj* text) override;
};

struct PageInfo {  // what a page's tab shows, and whether the page can be chosen
    enum Flags : uint32_t {
        kOwnCaption = 0x1,
        kHidden = 0x2,
        kDisabled = 0x4,
        kGreyed = 0x8,
        kNoChoice = kHidden | kDisabled | kGreyed,  // the user can't choose the page
        kUTF16 = 0x10,
    };
    uint32_t flags = 0;
    std::string caption;
    uint32_t textColor = 0, backColor = 0;
};

class TabArray final : public DDO {
public:
    enum TabArrayFlags : uint32_t {
        kWidestTab = 0x10000,  // all tabs are as long as the longest one
        kFixedTabs = 0x20000,  // all tabs have the length tabWidth
        kFillsRow = 0x40000,
        kSeveralRows = 0x80000,
        kCaptionsOnly = 0x200000,  // captions also show without any of these flags
        kImagesOnly = 0x400000,
        kImageBehind = 0x800000,  // behind the caption
        kImageBefore = 0x1000000,
        kContents = 0x1E00000,
        kOwnColors = 0x2000000,  // each tab has the colours of its page
        kOnTop = 0x4000000,
        kAtLeft = 0x8000000,
        kAtBottom = 0x10000000,
        kAtRight = 0x40000000,
        kLevel = kOnTop | kAtBottom,
        kSides = kOnTop | kAtLeft | kAtBottom | kAtRight,
    };
    int32_t tabWidth, tdOffset;
    Rect frontRow;
    Point tInset;  // space around captions, in hundredths of the font's height
    int32_t tabArrayFirstTab;
    uint32_t tabArrayFg, tabArrayBg;

    struct Tab {
        int32_t page;
        Rect place;             // empty when the tab doesn't show
        bool isCutOff = false;  // only the part before the arrows shows
    };
    std::vector<Tab> Layout();
    int32_t TabAt(Point p);                     // the page of the tab; -1 for none
    int32_t NextPage(int32_t step, bool wrap);  // the next one that the user may choose, else the current one
    Point SizeOfTab(int32_t page);
    int32_t LengthOfArrows() const;  // both arrows; pages are at least as wide and high
    void SetFlags(uint32_t flags);
    void FitThickness();  // fits the row to captions and images
    void MoveTo(uint32_t side);
    bool ShowsTabs() const;  // false: only the frame around the pages shows
    void ShowTabs(bool show);

    const HeapObjSaveTable& SaveTable() const override;
    SaveLoadErr LoadObjectData(HeapLoad& load, const SLTag& tag, const SaveField& field) override;
    uint32_t OffsetBy(Point offset) override;
    uint32_t Size(const Rect* r, int32_t changedPart) override;
    uint32_t Mouse(const ToolRecord& tool, DoitStep at, ActionRecord& record) override;
    uint32_t Doit(DoitStep at, uint32_t action, ActionRecord& record) override;
    uint32_t Message(int32_t code, ObjMessage& message) override;
    void Invalidate(int32_t mode) override;
    void Draw(void* data, int32_t mode) override;

private:
    TabControl* Owner() const;
    std::vector<Tab> FitParts(bool marks);  // marks: whether changed parts are drawn again
    int32_t LengthOf(int32_t page) const;
    const MultiCosmetic::Entry* ImageOf(int32_t page) const;  // null when none shows
    Rect PlaceOfImage(const Rect& tab, int32_t page) const;
    void PlaceArrows();
    int32_t ChooseFromMenu(const Part* arrow);  // the current page when nothing is chosen
    void UseColorsOf(int32_t page, Cosmetic* part) const;
    void DrawFrame(Cosmetic* frame, int32_t colorsOf, int32_t mode);
    void DrawFrameOfRows(const Tab& farthest, int32_t mode);
    void DrawTab(const Tab& tab, int32_t mode);
    void DrawArrow(BasicObject* arrow, int32_t mode);
    Rect PlaceOfChosen(const Rect& tab) const;
    Rect RoomForTabs() const;  // the room of one row
    void PlaceRow(std::vector<Tab>& tabs, size_t from, size_t to, int32_t end, int32_t spare) const;
};

class TabControl final : public DDO {
public:
    enum TabControlFlags : uint32_t {
        kFitsPages = 0x10000,         // the control grows with the objects on its pages
        kFitsPagesExactly = 0x20000,  // and shrinks with them, too
        kPassesFocusOn = 0x8000000,
    };
    ObjList* pageList;  // null for none
    int32_t tdOffset;
    std::vector<PageInfo>* pages;  // one for each page in pageList, see Pages; owned

    Page* PageAt(int32_t index) const;  // null when there is none
    int32_t PageCount() const { return pageList ? pageList->count : 0; }
    int32_t IndexOf(const BasicObject* page) const override { return pageList ? ObjListSearch(pageList, page) : -1; }
    std::vector<PageInfo>& Pages();
    int32_t CurrentPage() const;  // -1 when there are no pages
    int32_t NearestShownPage(int32_t page) const;
    uint32_t SelectPage(int32_t page);  // kReplyValueChanged when another one was current
    TabArray* Selector() const;
    uint32_t FitToPages();
    void ShowPageOfValue();  // before the program runs: when the value's page is hidden, the next one that shows

    const HeapObjSaveTable& SaveTable() const override;
    SaveLoadErr LoadObjectData(HeapLoad& load, const SLTag& tag, const SaveField& field) override;
    MgErr EndLoadData(HeapLoad& load) override;
    MgErr Dispose(int32_t mode) override;
    MgErr CompleteCopy(BasicObject* source, int32_t mode) override;
    MgErr CopyToHeap(ObjectHeap* to, Point offset, uint32_t flags) override;
    void* DataPtr(BasicObject* object, int32_t mode) override;
    uint32_t DisplayVal(const void* old, const void* value, int32_t form) override;
    uint32_t OffsetBy(Point offset) override;
    void Draw(void* data, int32_t mode) override;
    void CalcCoordSystemClipRect(BasicObject* child, Rect* clip) override;
    void RedirectToScratch() override;
    uint32_t Traverse(ObjTraversal& walk) override;
    uint32_t Mouse(const ToolRecord& tool, DoitStep at, ActionRecord& record) override;
    uint32_t Doit(DoitStep at, uint32_t action, ActionRecord& record) override;
    uint32_t Message(int32_t code, ObjMessage& message) override;
    uint32_t LocateObject(ObjRecipe& place) override;  // finds pages, and the captions on their tabs

private:
    uint32_t DoitOfPart(DoitStep at, uint32_t action, ActionRecord& record);
    uint32_t FocusPageThenTabs(ActionRecord& record);
    uint32_t PassFocusThroughPage(DoitStep at, ActionRecord& record);
    uint32_t TakeOwnKey(DoitStep at, TabArray* row, ActionRecord& record);
    uint32_t ComeToPage(int32_t index, uint16_t leadingKey);  // leadingKey: 0 for keys that are bound to an action
    uint32_t DoitOnPage(DoitStep at, uint32_t action, ActionRecord& record);
};
