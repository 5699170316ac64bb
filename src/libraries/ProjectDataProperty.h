// A named value with a type, which belongs to an element of a project document.
#pragma once
#include "libraries/ProjectXMLFormat.h"
#include "wuq_shared/IUnknown.h"

class CProjectDataItem;
class PathRef;

class CProjectDataProperty {
public:
    // owner: null for a copy outside of documents.
    explicit CProjectDataProperty(CProjectDataItem* owner) : m_owner(owner) {}
    void CopyValue(const CProjectDataProperty& other);  // copies the type, and whether the property is saved, too

    qxProjectPropType GetType() const { return m_type; }
    bool IsSaved() const { return m_saved; }
    void SetSaved(bool saved) { m_saved = saved; }
    const std::string& GetText() const { return m_text; }  // for Bin, the bytes
    int64_t GetInteger() const { return m_integer; }       // for Int, UInt and Bool
    double GetDouble() const { return m_double; }

    // Sets a new value. The document is marked as modified if the property is one that is saved.
    void Set(qxProjectPropType type, std::string text);
    void Set(qxProjectPropType type, int64_t value);
    void Set(double value);
    void SetTypeName(std::string_view word);   // clears the value; an unknown word changes nothing else
    HResult SetText(const std::string& text);  // reads the text in the form that files have for the type

    std::string ToFileText() const;  // for all types but Ref and PathRel; without escapes

private:
    void Clear();

    CProjectDataItem* m_owner;
    qxProjectPropType m_type = kNoProp;
    bool m_saved = false;
    int64_t m_integer = 0;
    double m_double = 0;
    std::string m_text;
};
