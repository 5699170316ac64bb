// The data of a drag from one control to others: values of any type, each under a name. Names that begin with "QX_" are
// the engine's own, and have the types in the table of DragKind. For the UI thread.
#pragma once
#include <string>

#include "tdcore/TDImpPtr.h"

enum DragKind : int32_t { kDragText, kDragTreeTag, kDragPath, kDragListRow, kDragListRows, kDragTreeItems };
const char* NameOfDragKind(DragKind kind);
const TDImpPtr& TypeOfDragKind(DragKind kind);

MgErr ValidateDragDataArray(UHandle array);  // for arrays from programs; null is no array

enum class DragOperations : uint32_t { kCopyOrMove, kCopy, kMove };  // kCopyOrMove: the user's keys decide

struct DragData {
    DragData() = default;
    ~DragData() { Clear(); }
    DragData(const DragData&) = delete;
    DragData& operator=(const DragData&) = delete;

    void Clear();
    MgErr Add(const std::string& name, const TDImpPtr& type, const void* value);  // copies the value
    MgErr Add(DragKind kind, const void* value) { return Add(NameOfDragKind(kind), TypeOfDragKind(kind), value); }
    MgErr AddText(const std::string& text);
    MgErr SetFromArray(UHandle array);  // replaces all data; after an error it has the items before the bad one

    bool Has(const std::string& name, const TDImpPtr& type) const;
    bool Has(DragKind kind) const { return Has(NameOfDragKind(kind), TypeOfDragKind(kind)); }
    MgErr Get(const std::string& name, const TDImpPtr& type, void* value) const;  // converts the value to the type
    // kErrBadArg when there is no data of this kind.
    MgErr Get(DragKind kind, void* value) const;
    bool GetText(std::string* text) const;
    bool HasOtherTexts() const;  // true for a row of a list, whose first column is the text

    int32_t Count() const;
    UHandle Array() const { return m_array; }  // clusters of name and variant, as programs get them; null: empty
    MgErr GetNames(UHandle* names) const;      // an array of strings, which the caller frees

    // How the source allows the data to be used.
    DragOperations operations = DragOperations::kCopyOrMove;
    bool staysInSource = false;  // only the source itself may take the data

private:
    enum class By { kNameAndType, kName };
    int32_t Find(By by, const std::string& name, const TDImpPtr& type) const;  // -1: none
    UHandle m_array = nullptr;
};
