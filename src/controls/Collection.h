// Sets and maps: the elements as a list that can be scrolled and searched, but not edited. An array control shows them;
// its elements are clusters, of an element or of a key and its value.
#pragma once
#include "heapobjs/DDO.h"

class IndexArray;
class QXLocalArray;

constexpr int32_t kSetClass = 389, kMapClass = 390;

class CollectionDDO final : public DDO {
public:
    IndexArray* List() const;  // null for a damaged one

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

    // What programs ask, see heapobjs/ObjectProperties.h.
    uint32_t FirstVisibleProperty(bool firstMember, PropCall& call);
    uint32_t BarShowsProperty(bool isVertical, PropCall& call);
    uint32_t ScrollTo(bool firstMember, MethodCall& call);

private:
    TDImpPtr MembersType() const;      // of the list; null for a value of another type
    void* Members(const void* value);  // the array that the list shows: of this value, for null as it was built last
    void ShowSize(const void* value);
    void FitFrame();
    uint32_t ToggleSizeLabel();
    uint32_t MakeEmpty();

    QXLocalArray* m_members;  // owned; null until it is needed
};
