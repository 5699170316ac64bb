// A typed value that an element of a project document carries under a name.
#pragma once
#include "libraries/ProjectXMLFormat.h"
#include "wuq_shared/IUnknown.h"

class CProjectDataItem;
class PathRef;

class CProjectDataProperty {
public:
    // Null for a copy that is kept outside of documents.
    explicit CProjectDataProperty(CProjectDataItem* owner) : m_owner(owner) {}
    void CopyValue(const CProjectDataProperty& other);  // with its type and whether it is saved

    qxProjectPropType GetType() const { return m_type; }
    bool IsSaved() const { return m_saved; }
    void SetSaved(bool saved) { m_saved = saved; }
    const std::string& GetText() const { return m_text; }  // also the bytes of a Bin
    int64_t GetInteger() const { return m_integer; }       // Int, UInt and Bool
    double GetDouble() const { return m_double; }

    // A new value marks the document as modified when the property is one that is saved.
    void Set(qxProjectPropType type, std::string text);
    void Set(qxProjectPropType type, int64_t value);
    void Set(double value);
    void SetTypeName(std::string_view word);   // and no value; an unknown word changes no type
    HResult SetText(const std::string& text);  // reads what a file holds for the type

    std::string ToFileText() const;  // without escapes, for all types but Ref and PathRel

private:
    void Clear();

    CProjectDataItem* m_owner;
    qxProjectPropType m_type = kNoProp;
    bool m_saved = false;
    int64_t m_integer = 0;
    double m_double = 0;
    std::string m_text;
};
