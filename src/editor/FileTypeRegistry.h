// Who opens the documents of a type. Handlers tell of themselves as long as they live. For the UI thread.
#pragma once
#include "mgcore/MgTypes.h"

class PathRef;

class FileTypeHandler {
public:
    explicit FileTypeHandler(uint32_t type);  // the first one of a type stays the one that is found
    virtual ~FileTypeHandler();
    FileTypeHandler(const FileTypeHandler&) = delete;
    FileTypeHandler& operator=(const FileTypeHandler&) = delete;
    virtual MgErr OpenFile(const PathRef& path, uint64_t context, uint16_t mode) = 0;  // see DocumentMode

private:
    uint32_t m_type;
    bool m_isRegistered;
};

constexpr uint32_t kAnyFileType = FourCC("????");
FileTypeHandler* FindFileTypeHandler(uint32_t type);  // or else the one of kAnyFileType, or null
