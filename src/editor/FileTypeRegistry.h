// The parts that open documents, by type. A handler is registered as long as it exists. For the UI thread.
#pragma once
#include "mgcore/MgTypes.h"

class PathRef;

class FileTypeHandler {
public:
    explicit FileTypeHandler(uint32_t type);  // of several handlers for a type, the first one is used
    virtual ~FileTypeHandler();
    FileTypeHandler(const FileTypeHandler&) = delete;
    FileTypeHandler& operator=(const FileTypeHandler&) = delete;
    virtual MgErr OpenFile(const PathRef& path, uint64_t context, uint16_t mode) = 0;  // mode: see DocumentMode

private:
    uint32_t m_type;
    bool m_isRegistered;
};

constexpr uint32_t kAnyFileType = FourCC("????");
FileTypeHandler* FindFileTypeHandler(uint32_t type);  // else the handler of kAnyFileType, or null
