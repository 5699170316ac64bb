// A path: a box in which it shows as text, shortened where there is no room for all of it. What the user types is a
// path in the platform's own form; a text that is none makes the value not-a-path. A button lets him choose a file.
#pragma once
#include "heapobjs/DDO.h"
#include "mgcore/PathRef.h"
#include "tdcore/QXDataPtr.h"

class Label;

class StdPath final : public DDO {
public:
    enum PathFlags : uint32_t { kAbbreviates = 0x40000 };
    enum BrowseMember : int32_t { kPrompt, kPattern, kSelectionMode, kStartPath, kPatternLabel, kButtonText };
    int32_t tdOffset;  // only in older files
    // Options of the button's dialog: a value of the engine's type 465, owned. Null: the default ones.
    void* browseOptions;

    const HeapObjSaveTable& SaveTable() const override;
    SaveLoadErr LoadObjectData(HeapLoad& load, const SLTag& tag, const SaveField& field) override;
    BasicObject* Init(Point place, int16_t templateId) override;
    MgErr Dispose(int32_t mode) override;
    MgErr CompleteCopy(BasicObject* source, int32_t mode) override;
    uint32_t Size(const Rect* r, int32_t changedPart) override;  // the frame stays around the text
    uint32_t SetIndicator(bool indicator) override;
    void* DataPtr(BasicObject* part, int32_t mode) override;
    uint32_t Mouse(const ToolRecord& tool, DoitStep at, ActionRecord& record) override;
    uint32_t Doit(DoitStep at, uint32_t action, ActionRecord& record) override;
    void Draw(void* data, int32_t mode) override;
    uint32_t DisplayVal(const void* old, const void* value, int32_t form) override;
    QXDataPtr BrowseOption(int32_t member) const;  // without data for the default options
    void MakeRoomForButton();

    // Properties and methods for programs, see heapobjs/ObjectProperties.h.
    uint32_t BrowseOptionProperty(int32_t member, PropCall& call);
    uint32_t BrowseOptionsProperty(int32_t members, PropCall& call);
    uint32_t IsShortenedProperty(PropCall& call);

private:
    bool HasPathValue() const;  // false in damaged panels
    PathRef ShownPath(const void* value) const;
    MgErr StorePath(const PathRef& path);
    void ShowPath(const void* value);
    bool ShowsShortPath() const;
    void DrawPathParts(const void* value, int32_t state);
    uint32_t StdPathTextDoit(ActionRecord& record, uint32_t reply);
    uint32_t CommitPathText(uint32_t reply);
    uint32_t ChooseValidity(Point where);
    uint32_t SetPathNotAPath(bool makePath);
    uint32_t DoBrowseButton();
    MgErr AllocBrowseOptions();
};
