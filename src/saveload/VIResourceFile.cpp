// The compressed group: u32 size of what is inside (big-endian), a zlib stream. Inside is a whole resource file.
#include "saveload/VIResourceFile.h"

#include "archives/OpenArchives.h"
#include "mgcore/DebugStream.h"
#include "mgcore/MemoryManager.h"
#include "mgcore/ResourceManager.h"
#include "mgcore/ZUncompress.h"
#include "qxrt/Errors.h"
#include "saveload/VIFileInfo.h"
#include "tdcore/QXData.h"
#include "vi/SaveRecord.h"

constexpr uint32_t kEmbeddedFile = FourCC("CGRS"), kArchiveDirectory = FourCC("ADir"), kPackedFiles = FourCC("QXzp");
constexpr uint32_t kFirstWithEmbedded = 0x08604002;

static bool Has(uint32_t file, uint32_t type) {
    int32_t has = 0;
    return !RHasResource(file, type, 0, &has) && has;
}

// The version decides whether a compressed group is looked for at all; a caller who already knows
// it passes it and spares reading the save record.
MgErr VIResourceFile::Attach(uint32_t file, uint32_t version) {
    if (m_file) {
        DbgMsg(kDWarn) << "Unexpected";
        CloseArchive(file, 0);
        return kErrNone;
    }
    m_file = file;
    // A file with either of these resources gets no chain, so GetRefnum answers the file itself.
    if (Has(file, kArchiveDirectory) || Has(file, kPackedFiles)) return kErrNone;
    if (!version && GetSavedVersion(0, *FindResChain(file), &version) != kInSaveRecord) return kErrNone;
    if (VersionShouldMutateToCurrent(version, kFirstWithEmbedded)) return kErrNone;
    const MgErr err = OpenEmbedded();
    // Closes the attached file too, so after a failure the caller has nothing left to close. The
    // answer is the error of OpenEmbedded, not one from closing.
    if (err) Close();
    return err;
}

MgErr VIResourceFile::OpenEmbedded() {
    UHandle packed;
    if (!m_usesEmbedded) return kErrNone;
    // A file without the group is no failure: m_chain stays 0 and resources are read from m_file
    // alone.
    if (const MgErr err = RGet(m_file, kEmbeddedFile, 0, &packed)) return err == kErrNotInFile ? MgErr{0} : err;
    AutoDSHandle<> bytes;
    const MgErr err = ZUncompressHandle(packed, bytes.Var());
    RRelease(packed);
    if (err) return err;
    if (const MgErr failed = ROpenFileNoCache(bytes.Get(), 1, &m_embedded, nullptr, nullptr)) return failed;
    // The open file now uses these bytes. Giving them up earlier would leak them when
    // ROpenFileNoCache fails.
    bytes.Release();
    // The order is that of the search, so m_embedded must stand before m_file.
    const uint32_t files[] = {m_embedded, m_file};
    return RChain(&m_chain, 2, files);
}

MgErr VIResourceFile::Open(Path path) {
    uint32_t file;
    const MgErr err = OpenVIResFile(path, &file);
    return err ? err : Attach(file);
}

MgErr VIResourceFile::OpenVersioned(Path path) {
    uint32_t file;
    const MgErr err = OpenArchive(path, &file, kOpenArchiveToRead);
    return err ? err : Attach(file);
}

MgErr VIResourceFile::Close() {
    MgErr result = kErrNone;
    const auto note = [&](MgErr err) {
        if (!result) result = err;
    };
    // The chain is built on both files and so goes first. A failed step does not stop the later
    // ones.
    if (m_chain) note(RCloseChain(m_chain));
    if (m_embedded) note(RCloseFile(m_embedded));
    if (m_file) note(CloseArchive(m_file, 0));
    Detach();
    return result;
}

void VIResourceFile::Detach() {
    m_chain = m_embedded = m_file = 0;
}
