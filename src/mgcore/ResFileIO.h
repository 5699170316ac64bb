// Where the bytes of a resource file lie: on disk, in an image in memory, or nowhere yet. Offsets count from the start.
#pragma once
#include "mgcore/FileReplacement.h"
#include "qxrt/Files.h"

class ResFileIO {
public:
    ResFileIO() = default;                    // without any bytes
    ResFileIO(File file, bool readOnly);      // takes the file over
    ResFileIO(UHandle image, bool readOnly);  // image: stays the caller's until SetOwnsImage
    ~ResFileIO();
    ResFileIO(const ResFileIO&) = delete;
    ResFileIO& operator=(const ResFileIO&) = delete;

    bool IsReadOnly() const { return m_readOnly; }
    File GetFile() const { return m_file; }  // null for an image
    // The file's state when it was opened, or last changed by this object.
    const FileState& State() const { return m_state; }
    void NoteState();
    UHandle GetImage() const { return m_image; }
    bool HasBytes() const { return m_file || m_image; }
    bool OwnsImage() const { return m_ownsImage; }
    void SetOwnsImage(bool owns) { m_ownsImage = owns; }

    MgErr GetSize(uint64_t* size) const;
    MgErr Read(uint64_t offset, void* bytes, size_t size) const;  // kErrEOF when there are fewer bytes
    MgErr Write(uint64_t offset, const void* bytes, size_t size);
    MgErr SetSize(uint64_t size);
    MgErr Flush();
    // Makes sure that there is room for writing up to this size. After a failure everything is as before.
    MgErr Reserve(uint64_t size);

    // Gives access to bytes without reading them each time: those of an image, or a part of a read-only file that Map
    // has mapped (or read, if it is small). Null for other bytes. The bytes of a read-only file or image never move.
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
