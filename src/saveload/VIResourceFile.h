// The resource file that a VI is read from: its own file, or the archive it lies in. A VI may carry its code and what
// goes with it in a group of resources that is compressed as a whole; they are found before those of the file itself.
#pragma once
#include "qxrt/Paths.h"

class VIResourceFile {
public:
    VIResourceFile() = default;
    ~VIResourceFile() { Close(); }
    VIResourceFile(const VIResourceFile&) = delete;
    VIResourceFile& operator=(const VIResourceFile&) = delete;

    void DisableEmbedded() { m_usesEmbedded = false; }  // before it has a file: the group stays folded
    // Takes an open file, whatever it answers. savedVersion 0: what the file says.
    MgErr Attach(uint32_t file, uint32_t savedVersion = 0);
    MgErr Open(Path path);           // of an archive its main VI
    MgErr OpenVersioned(Path path);  // the very file
    MgErr Close();                   // the first error
    void Detach();                   // lets go of everything, which stays open

    uint32_t GetRefnum() const { return m_chain ? m_chain : m_file; }  // what resources are read by
    uint32_t GetFileRefnum() const { return m_file; }
    bool IsOpen() const { return GetRefnum(); }

private:
    MgErr OpenEmbedded();
    uint32_t m_chain = 0, m_embedded = 0, m_file = 0;
    bool m_usesEmbedded = true;
};
