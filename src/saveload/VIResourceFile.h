// The resource file from which a VI is read: its own file, or the archive around it. A VI may have its code and related
// resources in a group that is compressed as a whole; these are found before the resources of the file itself.
#pragma once
#include "qxrt/Paths.h"

class VIResourceFile {
public:
    VIResourceFile() = default;
    ~VIResourceFile() { Close(); }
    VIResourceFile(const VIResourceFile&) = delete;
    VIResourceFile& operator=(const VIResourceFile&) = delete;

    // Leaves the group compressed; call it before the file is opened.
    void DisableEmbedded() { m_usesEmbedded = false; }
    // Takes an open file, also when it fails. savedVersion 0: the version in the file.
    MgErr Attach(uint32_t file, uint32_t savedVersion = 0);
    MgErr Open(Path path);           // in an archive opens its main VI
    MgErr OpenVersioned(Path path);  // opens the archive itself
    MgErr Close();                   // answers the first error
    void Detach();                   // releases all files, which stay open

    uint32_t GetRefnum() const { return m_chain ? m_chain : m_file; }  // the number by which resources are read
    uint32_t GetFileRefnum() const { return m_file; }
    bool IsOpen() const { return GetRefnum(); }

private:
    MgErr OpenEmbedded();
    uint32_t m_chain = 0, m_embedded = 0, m_file = 0;
    bool m_usesEmbedded = true;
};
