// The bytes of a file in a VI archive. New ones are stored as they are; old archives hold compressed ones, too.
#pragma once
#include <memory>

#include "mgcore/MgTypes.h"

class OutputBuf;

class ArchiveData {
public:
    explicit ArchiveData(UHandle resource) : m_resource(resource) {}
    virtual ~ArchiveData();
    ArchiveData(const ArchiveData&) = delete;
    ArchiveData& operator=(const ArchiveData&) = delete;

    virtual uint32_t Size() const = 0;                // what the archive says
    // kErrWrongFileType for damaged data, which may have been written in part.
    virtual MgErr Extract(OutputBuf* out) const = 0;

protected:
    const uint8_t* Bytes() const { return *m_resource; }
    size_t StoredSize() const;
    uint32_t SizeInFront() const;  // 0 when there is none
    UHandle Resource() const { return m_resource; }

private:
    UHandle m_resource;
};

MgErr OpenArchiveData(uint32_t archive, int32_t id, std::unique_ptr<ArchiveData>* data);
MgErr ExtractEntryToHandle(uint32_t archive, int32_t id, UHandle* bytes);  // a new one; null after a failure
