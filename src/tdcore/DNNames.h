// The names by which .NET knows its assemblies and the classes in them. Letter case never counts.
#pragma once
#include <string>

#include "mgcore/MgTypes.h"

// "Name, Version=1.2.3.4, Culture=neutral, PublicKeyToken=null", where all but the name may be missing.
class DNAssemblyName {
public:
    // kErrBadArg for an invalid name, which leaves *out unchanged.
    static MgErr Parse(const std::string& text, DNAssemblyName* out);
    static MgErr Create(const std::string& name, const std::string& version, const std::string& culture,
                        const std::string& publicKeyToken, DNAssemblyName* out);

    void SetVersion(const std::string& version);  // an empty one clears it
    void SetCulture(const std::string& culture) { m_culture = culture.empty() ? kNeutral : culture; }
    void SetPublicKeyToken(const std::string& token) { m_publicKeyToken = token.empty() ? kNoToken : token; }
    void UpdateFullName();  // call it after the setters
    void ClearVersion();

    const std::string& FullName() const { return m_fullName; }  // as parsed, or as UpdateFullName has made it
    const std::string& Name() const { return m_name; }
    const std::string& Version() const { return m_version; }
    int32_t VersionNumber(int32_t index) const { return m_numbers[index]; }  // index 0 to 3; -1 for a missing number
    const std::string& Culture() const { return m_culture.empty() ? kNeutral : m_culture; }
    const std::string& PublicKeyToken() const { return m_publicKeyToken.empty() ? kNoToken : m_publicKeyToken; }
    bool HasPublicKeyToken() const;

    // strict: for an assembly with a token, compares version and culture, too.
    bool Matches(const DNAssemblyName& other, bool strict) const;
    uint32_t Hash() const;                               // equal for names that match strictly
    int32_t Compare(const DNAssemblyName& other) const;  // -1, 0 or 1; names and cultures sort in descending order

private:
    static const std::string kNeutral, kNoToken;
    void SetPart(const std::string& key, const std::string& value);

    std::string m_fullName, m_name, m_version, m_culture, m_publicKeyToken;
    int32_t m_numbers[4] = {-1, -1, -1, -1};
};

// "Namespace.Class, " and the name of its assembly. Generic arguments stand in square brackets and may contain commas.
class DNTypeName {
public:
    // kErrBadArg for an invalid name, or one without an assembly.
    static MgErr Parse(const std::string& text, DNTypeName* out);
    static MgErr Create(const std::string& type, const std::string& assembly, DNTypeName* out);
    static MgErr Create(const std::string& type, const DNAssemblyName& assembly, DNTypeName* out);

    void ClearVersion();  // clears the assembly's version

    const std::string& QualifiedName() const { return m_qualifiedName; }
    const std::string& TypeName() const { return m_typeName; }
    const std::string& Namespace() const { return m_namespace; }  // empty for none
    const std::string& ClassName() const { return m_className; }
    const DNAssemblyName& Assembly() const { return m_assembly; }

    bool Matches(const DNTypeName& other, bool strict) const;
    uint32_t Hash() const;
    int32_t Compare(const DNTypeName& other) const;

private:
    MgErr SetTypeName(const std::string& type);

    std::string m_qualifiedName, m_typeName, m_namespace, m_className;
    DNAssemblyName m_assembly;
};
