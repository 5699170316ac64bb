// Plain files that a VI depends on. The VI remembers their dates and places, so that editors can ask whether they have
// changed. A VI that is loaded to run doesn't need them.
#pragma once
#include <string>

#include "linker/LinkRef.h"

constexpr uint32_t kFileLink = FourCC("XFil"), kVIToFile = FourCC("VIFl"), kVIToFileNoWarn = FourCC("VIFN");

class FilePathLinkObj final : public LinkObj {
public:
    explicit FilePathLinkObj(const LinkIdentity& identity);
    uint32_t GetType() const override { return kFileLink; }
    uint32_t GetModDate() const { return m_modDate; }  // 0 when the date can't be read

private:
    uint32_t m_modDate = 0;
};
// Finds the object of a file in memory, or searches for the file and makes one. Null and an error when there is no such
// file.
FilePathLinkObj* FindOrCreateFilePathLinkObj(MgErr* err, const LinkIdentity& file, LoadState& load);

class VIToFileLinkRef final : public LinkRef {
public:
    static constexpr uint32_t kNoDate = UINT32_MAX;
    // type: with kVIToFileNoWarn the user isn't asked for a missing file. text: the file as the program names it.
    VIToFileLinkRef(const LinkIdentity& file, LinkObj& refer, uint32_t type, const std::string& text, uint32_t modDate)
        : LinkRef(file, refer), m_type(type), m_text(text), m_modDate(modDate) {}
    uint32_t GetType() const override { return m_type; }
    bool IsKindOf(uint32_t type) const override;
    uint32_t GetRefeeType() const override { return kFileLink; }
    bool IsDeploymentDependency() const override { return false; }
    const std::string& GetFileText() const { return m_text; }
    uint32_t GetModDate() const { return m_modDate; }  // kNoDate while there is no file
    bool HasChanged() const { return m_hasChanged; }   // since the VI was saved

private:
    LinkObj* LoadRefee(LoadState& load, MgErr* err) override;
    void BeforePatch(LinkObj& refee) override;
    MgErr AfterPatch(LinkObj* old) override;
    bool AffectsRefer() const override { return false; }

    const uint32_t m_type;
    const std::string m_text;
    uint32_t m_modDate;
    bool m_hasChanged = false;
};
