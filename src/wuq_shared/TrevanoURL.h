// Paths of network variables. Names that hold separators or other special characters stand between apostrophes, where
// an apostrophe is written twice.
//
//     \\host\process\folder.item   absolute
//     \\.\process\folder.item      on the local machine
//     \folder.item                 rooted
//     ..\folder.item               relative, here from the parent
#pragma once
#include "wuq_shared/String.h"
#include "wuq_shared/Vector.h"

namespace zd::pemso {

WideString QuoteName(const WideString& name, bool wrap);  // wrap: with the apostrophes around a name that needs them
WideString UnquoteName(const wchar_t* begin, const wchar_t* end);
bool IsAcceptedPathText(const WideString& text);

// One level of a path: a name or, written "..", its parent.
class Segment {
public:
    // The separator stands before it: a backslash, a period, or 0 for the first of a path. Anything else and an empty
    // name throw SyntaxError.
    Segment(uint32_t separator, const WideString& name);
    static Segment MakeParentSegment(uint32_t separator);

    const WideString& GetName() const;  // throws SyntaxError for a parent
    uint32_t GetSeparator() const { return m_separator; }
    bool IsParent() const { return m_parent; }
    bool IsLeading() const { return m_leading; }
    void SetSeparator(uint32_t separator);  // and with it whether it is the leading one

private:
    explicit Segment(uint32_t separator);
    WideString m_name;
    uint32_t m_separator = 0;
    bool m_parent = false;
    bool m_leading = false;
};

class TrevanoURL {
public:
    enum Type : uint32_t { Absolute = 1, LocalMachine = 2, Rooted = 3, Relative = 4 };

    TrevanoURL() = default;  // relative, without segments
    explicit TrevanoURL(const wchar_t* text) : TrevanoURL(WideString(text)) {}
    explicit TrevanoURL(const WideString& text);  // malformed text throws SyntaxError
    TrevanoURL(const Segment* first, const Segment* last, uint32_t type);

    uint32_t GetType() const { return m_type; }
    void SetType(uint32_t type);  // 0 throws InvalidArgument
    uint32_t GetSegmentCount() const { return m_segments.Count(); }
    const Segment& operator[](uint32_t index) const { return m_segments[index]; }
    const Segment* begin() const { return m_segments.begin(); }
    const Segment* end() const { return m_segments.end(); }

    // A name with a separator; only the first may lack it, and loses it. SyntaxError otherwise.
    void AppendSegment(Segment segment);
    void AppendPath(const TrevanoURL& other, uint32_t separator);  // parents in it remove segments from this one
    void RemoveLastSegment();
    void EraseSegments(uint32_t first, uint32_t last);  // the last one excluded
    WideString ToString() const;

private:
    Vector<Segment> m_segments;
    uint32_t m_type = Relative;
};

}  // namespace zd::pemso
