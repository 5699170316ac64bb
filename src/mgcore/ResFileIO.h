// Where the bytes of a resource file lie: on disk, in an image in memory, or nowhere yet. Offsets count from the start.
#pragma once
#include "mgcore/FileReplacement.h"
#include "qxrt/Files.h"

class ResFileIO {
public:
    ResFileIO() = default;                    // nowhere
    ResFileIO(File file, bool readOnly);      // takes the file over
    ResFileIO(UHandle image, bool readOnly);  // borrowed until SetOwnsImage
    ~ResFileIO();
    ResFileIO(const ResFileIO&) = delete;
    ResFileIO& operator=(const ResFileIO&) = delete;

    bool IsReadOnly() const { return m_readOnly; }
    File GetFile() const { return m_file; }  // null when the bytes lie elsewhere
    const FileState& State() const { return m_state; }  // of the file, when it was opened or last changed from here
    void NoteState();
    UHandle GetImage() const { return m_image; }
    bool HasBytes() const { return m_file || m_image; }
    bool OwnsImage() const { return m_ownsImage; }
    void SetOwnsImage(bool owns) { m_ownsImage = owns; }

    MgErr GetSize(uint64_t* size) const;
    MgErr Read(uint64_t offset, void* bytes, size_t size) const;  // 4 when the bytes end before
    MgErr Write(uint64_t offset, const void* bytes, size_t size);
    MgErr SetSize(uint64_t size);
    MgErr Flush();
    // Makes sure that writing up to this size finds room. When there is none, everything is as before.
    MgErr Reserve(uint64_t size);

    // Bytes that need no reading: of an image, or of the part of a read-only file that was mapped (a small one is
    // read). Null when they lie elsewhere. Those of a read-only file or image stay where they are.
    void Map(uint64_t offset, uint64_t size);
    const uint8_t* View(uint64_t offset, size_t size) const;
    void Unmap();

private:
    File m_file = nullptr;
    FileState m_state;
    UHandle m_image = nullptr;
    bool m_readOnly = false;
    bool m_ownsImage = false;
    uint8_t* m_mapping = nullptr;
    uint64_t m_mappingOffset = 0;
    uint64_t m_mappingSize = 0;
    bool m_isCopy = false;  // m_mapping was read, not mapped
};
