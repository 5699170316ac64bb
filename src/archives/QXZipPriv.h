// What the sources of zip containers share.
#pragma once
#include <minizip/unzip.h>

#include <string>
#include <unordered_map>

#include "archives/QXZip.h"

struct ZipDirectory {
    std::unordered_map<std::string, unz64_file_pos> positions;  // by name in lower case
};

// A zip that is open for the length of a scope.
class OpenedZip {
public:
    explicit OpenedZip(const PathRef& path) : m_error(ZipOpen(&m_reader, path, kZipRead)) {}
    ~OpenedZip() { Close(); }
    OpenedZip(const OpenedZip&) = delete;
    OpenedZip& operator=(const OpenedZip&) = delete;
    MgErr Error() const { return m_error; }
    ZipReader Reader() const { return m_reader; }
    void Close() {
        if (m_reader) ZipCloseReader(m_reader);
        m_reader = nullptr;
    }

private:
    ZipReader m_reader = nullptr;
    MgErr m_error;
};

// Whether the file is a zip without entries, which ZipOpen can't read, or has no bytes yet.
bool ZipIsEmpty(const PathRef& zip);

struct ZipEntry {
    unz_file_info64 info = {};
    std::string name;
    bool IsFolder() const { return info.external_fa & 0x10 || name.ends_with('/'); }
};
MgErr ZipReadEntry(ZipReader reader, ZipEntry* entry);  // the current one
std::string ZipReadComment(ZipReader reader, const ZipEntry& entry);
