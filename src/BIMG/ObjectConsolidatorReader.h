// Texts, paths, names and identities that the items of an image share. Each stands there once, and is referred to by
// its number.
//
//     u32 sizes of the four lists that follow, in bytes
//     texts: u32 length, the text, 0 | paths: u32 number of the folder, u32 text with the name in it
//     names: u32 count, u32 text of each | identities: u32 path, u32 name
//
// Paths 0 to 3 are empty ones of each kind, then come those of the image and of what it needs.
//
// Each use of a text copies it, and an image of a few bytes can name the same texts any number of times: so these copies
// are counted.
#pragma once
#include <atomic>
#include <string_view>
#include <vector>

#include "BIMG/ImageFormat.h"
#include "linker/LinkIdentity.h"
#include "mgcore/PathRef.h"
#include "tdcore/QualifiedName.h"

class ObjectConsolidatorReader {
public:
    explicit ObjectConsolidatorReader(uint64_t context) : m_context(context) {}
    ObjectConsolidatorReader(const ObjectConsolidatorReader&) = delete;
    ObjectConsolidatorReader& operator=(const ObjectConsolidatorReader&) = delete;

    // The steps, in this order; kErrPastEnd for damaged lists. The bytes stay the caller's and must outlive it.
    MgErr ReadTexts(std::span<const uint8_t> stream);
    MgErr AddBasePath(const PathRef& path);
    MgErr ReadPaths();
    MgErr ReadNames();                     // may run at the same time as ReadTexts
    MgErr ReadIdentities(uint32_t piece);  // pieces below kQuartiles may be read in any order and at the same time

    size_t CountTexts() const { return m_texts.size(); }
    size_t CountPaths() const { return m_paths.size(); }
    size_t CountIdentities() const { return m_identities.size(); }
    // For existing numbers only.
    std::string_view GetText(uint32_t index) const { return m_texts[index]; }
    const PathRef& GetPath(uint32_t index) const { return m_paths[index]; }  // copy the path; don't ask it for its text
    LinkIdentity GetIdentity(uint32_t index) const {                         // null for a number without an identity
        return index < m_identities.size() ? m_identities[index] : LinkIdentity();
    }

private:
    bool MayCopy(const QualifiedName& name);

    const uint64_t m_context;
    std::atomic<size_t> m_copied{0};
    std::span<const uint8_t> m_pathList, m_nameList, m_identityList;
    std::vector<std::string_view> m_texts;
    std::vector<PathRef> m_paths;
    std::vector<QualifiedName> m_names;
    std::vector<LinkIdentity> m_identities;
};
