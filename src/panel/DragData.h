// What is dragged from one control to others: values of any type, each under a name. Names that begin with "QX_" are
// the engine's own, and have the type that the table of DragKind says. For the UI thread.
#pragma once
#include <string>

#include "tdcore/TDImpPtr.h"

enum DragKind : int32_t { kDragText, kDragTreeTag, kDragPath, kDragListRow, kDragListRows, kDragTreeItems };
const char* NameOfDragKind(DragKind kind);
const TDImpPtr& TypeOfDragKind(DragKind kind);

MgErr ValidateDragDataArray(UHandle array);  // of programs; null is none

enum class DragOperations : uint32_t { kCopyOrMove, kCopy, kMove };  // the first one: as the user's keys say

struct DragData {
    DragData() = default;
    ~DragData() { Clear(); }
    DragData(const DragData&) = delete;
    DragData& operator=(const DragData&) = delete;

    void Clear();
    MgErr Add(const std::string& name, const TDImpPtr& type, const void* value);  // of which it keeps a copy
    MgErr Add(DragKind kind, const void* value) { return Add(NameOfDragKind(kind), TypeOfDragKind(kind), value); }
    MgErr AddText(const std::string& text);
    MgErr SetFromArray(UHandle array);  // in place of what there was; on an error only what stands before it

    bool Has(const std::string& name, const TDImpPtr& type) const;
    bool Has(DragKind kind) const { return Has(NameOfDragKind(kind), TypeOfDragKind(kind)); }
    MgErr Get(const std::string& name, const TDImpPtr& type, void* value) const;  // converted
    MgErr Get(DragKind kind, void* value) const;                                  // 1 when there is none of this kind
    bool GetText(std::string* text) const;
    bool HasOtherTexts() const;  // a row of a list, of which that is the first column

    int32_t Count() const;
    UHandle Array() const { return m_array; }  // as programs get it: clusters of name and variant. Null: empty
    MgErr GetNames(UHandle* names) const;      // an array of strings, the caller's

    // What its source says about the drag.
    DragOperations operations = DragOperations::kCopyOrMove;
    bool staysInSource = false;  // only the object itself may take it

private:
    enum class By { kNameAndType, kName };
    int32_t Find(By by, const std::string& name, const TDImpPtr& type) const;  // -1: none
    UHandle m_array = nullptr;
};
