// Sets and maps: the elements as a list that can be scrolled and searched, but not edited. An array control shows them;
// its elements are clusters, of an element or of a key and its value.
#pragma once
#include "heapobjs/DDO.h"

class IndexArray;
class QXLocalArray;

constexpr int32_t kSetClass = 389, kMapClass = 390;

class CollectionDDO final : public DDO {
public:
    IndexArray* List() const;  // null in a damaged panel

    BasicObject* Init(Point place, int16_t templateId) override;
    MgErr Dispose(int32_t mode) override;
    MgErr CompleteCopy(BasicObject* source, int32_t mode) override;
    void* DataPtr(BasicObject* object, int32_t mode) override;
    void GetRect(Rect* out, int32_t selector) override;
    uint32_t Size(const Rect* r, int32_t changedPart) override;
    uint32_t Mouse(const ToolRecord& tool, DoitStep at, ActionRecord& record) override;
    uint32_t InternalPopUp(ActionRecord& record) override;
    void Draw(void* data, int32_t mode) override;
    uint32_t DisplayVal(const void* old, const void* value, int32_t form) override;

    // Properties and methods for programs, see heapobjs/ObjectProperties.h.
    uint32_t MemberControl(int32_t which, PropCall& call);
    uint32_t FirstVisibleProperty(bool firstMember, PropCall& call);
    uint32_t BarShowsProperty(bool isVertical, PropCall& call);
    uint32_t ScrollTo(bool firstMember, MethodCall& call);

private:
    TDImpPtr MembersType() const;  // the list's type; null when the value is no set or map
    // The array that the list shows, built from the value; for null the array that was built last.
    void* Members(const void* value);
    void ShowSize(const void* value);
    void FitFrame();
    uint32_t ToggleSizeLabel();
    uint32_t MakeEmpty();

    QXLocalArray* m_members;  // owned; null until it is needed
};
