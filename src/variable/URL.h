// The names of shared variables, their folders and their engines:
//
//     zd.var.vbx://localhost/Plant/Line%201/Temp        scheme : // host : port / segment / segment
//
// The scheme tells the kind of variable. There are no users, queries or fragments, and I/O and network variables have
// no ports. Whatever is handed out has been parsed whole; a URL belongs to one thread. Codes: 0x8BBB0055 to 0x8BBB005E
// for what is malformed, 0x8BBB0063 for an empty text.
#pragma once
#include <memory>

#include "wuq_shared/String.h"
#include "wuq_shared/Vector.h"

namespace zd::pemso {
class TrevanoURL;
}

namespace zd::variable {

using pemso::NarrowString;
using pemso::WideString;
struct Status;

class URL {
public:
    enum PathKind : uint32_t { kNoPath = 0, kAbsolute = 1, kRootless = 2 };
    using Ptr = std::unique_ptr<URL>;

    virtual ~URL() = default;
    virtual Ptr Clone() const { return Ptr(new URL(*this)); }
    virtual const char* GetTypeName() const { return ""; }  // type of the variables that the URL names

    NarrowString GetText() const { return NarrowString(m_text); }  // the text as it was parsed
    // A text that is the same for all equal URLs. Without explicitLocalhost this machine isn't named.
    NarrowString ToString(bool explicitLocalhost) const;

    // Parts of the URL without escapes; scheme, host and port in lower case, an IPv6 address without its brackets.
    WideString GetScheme() const { return Lower(m_scheme); }
    WideString GetHost() const;
    WideString GetPort() const { return Lower(m_port); }
    bool HasPort() const { return !m_port.IsEmpty(); }
    bool IsLocal() const;  // whether it names no host, or this machine
    PathKind GetPathKind() const { return m_pathKind; }
    uint32_t GetSegmentCount() const { return m_segments.Count(); }
    WideString GetSegment(uint32_t index) const { return Decode(m_segments[index]); }
    WideString GetLastSegment() const;                        // empty when there is no segment
    void GetSegments(pemso::Vector<WideString>* list) const;  // appends the segments

    // Comparisons. Letter case doesn't matter, nor how this machine is named.
    bool IsSameServer(const URL& other) const;
    bool Equals(const URL& other) const { return Compare(other) == 0; }
    bool IsChildOf(const URL& other) const { return Compare(other) == -1; }
    bool IsDescendantOf(const URL& other) const { return Compare(other) < 0; }

    void RemoveLastSegment();
    void RemoveAllSegments();
    Ptr GetParent() const;  // null when there is no path
    // These functions answer null when the status holds an error, then or before.
    Ptr ChangeScheme(const wchar_t* scheme, Status* status) const;
    Ptr ChangeHost(const WideString& host, Status* status) const;

protected:
    URL() = default;
    URL(const URL&) = default;
    virtual void CheckParts(Status*) const {}  // checks that only some schemes need

private:
    friend Ptr ParseURL(const WideString& text, const WideString* defaultScheme, Status* status);
    struct Range {  // a part of the text
        uint32_t begin = 0, end = 0;
        bool IsEmpty() const { return begin >= end; }
    };
    void Init(const WideString& text, uint32_t schemeLength, uint32_t hierBegin, Status* status);
    bool SplitAuthority(Status* status);
    bool SplitPath(Status* status);
    WideString Decode(Range range) const;
    WideString Lower(Range range) const;
    int32_t Compare(const URL& other) const;
    void CutSegments(uint32_t left);

    WideString m_text;
    Range m_scheme, m_hier, m_authority, m_host, m_port, m_path;
    PathKind m_pathKind = kNoPath;
    pemso::Vector<Range> m_segments;
};

#define ZD_VARIABLE_URL(Class, Base, typeName)                        \
    class Class : public Base {                                       \
    public:                                                           \
        Ptr Clone() const override { return Ptr(new Class(*this)); }  \
        const char* GetTypeName() const override { return typeName; } \
    };
ZD_VARIABLE_URL(FileURL, URL, "File")
ZD_VARIABLE_URL(GlobalURL, URL, "Global")
class VBX_URL : public URL {
public:
    Ptr Clone() const override { return Ptr(new VBX_URL(*this)); }
    const char* GetTypeName() const override { return "VBX"; }
    // The same path as the network writes it: \\host\process\folder\item.
    pemso::TrevanoURL ToTrevanoURL(bool explicitLocalhost) const;
    WideString ToTrevanoText(bool explicitLocalhost) const;
    NarrowString ToTrevanoString(bool explicitLocalhost) const {
        return NarrowString(ToTrevanoText(explicitLocalhost));
    }

protected:
    void CheckParts(Status* status) const override;
};
ZD_VARIABLE_URL(NetworkURL, VBX_URL, "Network")
ZD_VARIABLE_URL(IO_URL, VBX_URL, "Industrial")
#undef ZD_VARIABLE_URL

// All of these functions answer null when the status holds an error, then or before.
URL::Ptr ParseURL(const WideString& text, const WideString* defaultScheme, Status* status);
URL::Ptr ParseURL(const NarrowString& text, const char* defaultScheme, Status* status);
// Makes a URL of parts without escapes. If there is a port, an empty host stands for this machine.
URL::Ptr ComposeURL(const WideString& scheme, const WideString& host, const WideString& port,
                    const pemso::Vector<WideString>& segments, Status* status);
URL::Ptr MakeFileURL(bool firstIsVolume, const pemso::Vector<WideString>& segments, Status* status);
URL::Ptr VarURLFromTrevanoURL(const pemso::TrevanoURL& path, Status* status, const wchar_t* scheme);
URL::Ptr IOURLFromTrevanoText(const NarrowString& text, Status* status);

NarrowString EscapeURLComponent(const WideString& text);
WideString UnescapeURLComponent(const WideString& text);  // malformed escapes become "_"

}  // namespace zd::variable
