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

// Wrap: also puts the apostrophes around a name that needs them.
WideString QuoteName(const WideString& name, bool wrap);
WideString UnquoteName(const wchar_t* begin, const wchar_t* end);
bool IsAcceptedPathText(const WideString& text);

// One part of a path: a name, or "..", which stands for the parent.
class Segment {
public:
    // separator: the character in front of the segment: a backslash, a period, or 0 for the first one. Other separators
    // and an empty name throw SyntaxError.
    Segment(uint32_t separator, const WideString& name);
    static Segment MakeParentSegment(uint32_t separator);

    const WideString& GetName() const;  // throws SyntaxError when it is a parent
    uint32_t GetSeparator() const { return m_separator; }
    bool IsParent() const { return m_parent; }
    bool IsLeading() const { return m_leading; }
    void SetSeparator(uint32_t separator);  // 0 makes it the leading segment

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

    TrevanoURL() = default;  // a relative path without segments
    explicit TrevanoURL(const wchar_t* text) : TrevanoURL(WideString(text)) {}
    explicit TrevanoURL(const WideString& text);  // malformed text throws SyntaxError
    TrevanoURL(const Segment* first, const Segment* last, uint32_t type);

    uint32_t GetType() const { return m_type; }
    void SetType(uint32_t type);  // 0 throws InvalidArgument
    uint32_t GetSegmentCount() const { return m_segments.Count(); }
    const Segment& operator[](uint32_t index) const { return m_segments[index]; }
    const Segment* begin() const { return m_segments.begin(); }
    const Segment* end() const { return m_segments.end(); }

    // Adds a name. The first segment of a path has no separator, and loses the one that it comes with. Later ones
    // without a separator, and parents, throw SyntaxError.
    void AppendSegment(Segment segment);
    // Parents in the other path remove segments from this one.
    void AppendPath(const TrevanoURL& other, uint32_t separator);
    void RemoveLastSegment();
    void EraseSegments(uint32_t first, uint32_t last);  // last isn't erased
    WideString ToString() const;

private:
    Vector<Segment> m_segments;
    uint32_t m_type = Relative;
};

}  // namespace zd::pemso
