// References: to files, instruments, queues, VIs, controls and more. They show by what name the object is known, or
// what kind of object it is; typed ones also the control that shows their type.
#pragma once
#include <string_view>

#include "heapobjs/DDO.h"

class HeapLinkRef;

// Draws the name of an object's kind, where others have a picture.
void DrawKindName(const Part& part, std::string_view name);

// The reference by which the panel knows the library that makes this control. isExact: only one that merely names the
// library's class. Null for none.
const HeapLinkRef* FindXCtlHeapRef(const BasicObject& object, bool isExact);
// The same for a control that refers to objects of a class which a library of that kind defines. Only QXXC libraries
// make controls.
const HeapLinkRef* FindXCtlRefForRefnum(const BasicObject& refnum, uint32_t libraryKind);

class BaseRefNum : public DDO {
public:
    BasicObject* Init(Point place, int16_t templateId) override;  // without a template
    uint32_t GrowLimits(uint32_t options, GrowRecord& grow, bool passUp) override;
    uint32_t PrepareGrow(uint32_t options, GrowRecord& grow) override;

private:
    bool CanGrow() const;
};

class StdTag;
class StdRefNum final : public BaseRefNum {
public:
    BasicObject* ddo;  // the control in the content area that shows the type; null for none

    DDO* TypeDisplay() const;                      // ddo; null when a damaged file has something else there
    StdTag* NamePart() const;                      // null when the control shows no name
    LStrHandle CopyName(const void* value) const;  // the caller releases it; null without a name
    MgErr UseTypeOfNames(const TDImpPtr& type) { return UseType(type); }
    uint32_t ToggleStyle(int16_t iconWidth);               // switches between an icon and the control of the type
    MgErr StoreName(const uint8_t* name, int32_t length);  // makes the value refer to the object of that name

    BasicObject* ContainedControl() const override { return TypeDisplay(); }
    const HeapObjSaveTable& SaveTable() const override;
    int32_t RefClass() const override;
    void* DataPtr(BasicObject*, int32_t) override { return nullptr; }  // parts don't have the control's value
    bool IsTypeCompatible(const TDImpPtr& type) override;
    MgErr CopyToHeap(ObjectHeap* to, Point offset, uint32_t flags) override;
    uint32_t FindMatch(ObjSearch& search, uint32_t flags, bool* goesIn) override;
    uint32_t OffsetBy(Point offset) override;
    uint32_t Size(const Rect* r, int32_t changedPart) override;
    uint32_t SetIndicator(bool indicator) override;
    void RedirectToScratch() override;
    uint32_t Traverse(ObjTraversal& walk) override;
    uint32_t Mouse(const ToolRecord& tool, DoitStep at, ActionRecord& record) override;
    uint32_t Doit(DoitStep at, uint32_t action, ActionRecord& record) override;
    uint32_t Property(PropCall& call) override;
    void Draw(void* data, int32_t mode) override;
    uint32_t DisplayVal(const void* old, const void* value, int32_t form) override;

    // Properties and methods for programs, see heapobjs/ObjectProperties.h.
    uint32_t SetClass(uint16_t kind, MethodCall& call);

private:
    DoitStep GoToNamePart(DoitStep at);
    uint32_t FitContent();
    uint32_t SizeFrame(Part* frame, Rect place);
};
