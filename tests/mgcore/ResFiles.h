// Resource files for tests: in memory, opened over their bytes or over a temporary file.
#pragma once
#include <sys/mman.h>
#include <unistd.h>

#include <cstdio>
#include <cstring>
#include <memory>
#include <string>

#include "Texts.h"
#include "mgcore/FileManager.h"
#include "mgcore/ResFileIO.h"
#include "mgcore/qxresfile.h"

inline UHandle HandleOf(const std::string& bytes) {
    UHandle handle = DSNewHandle(bytes.size());
    std::memcpy(*handle, bytes.data(), bytes.size());
    return handle;
}
inline std::string BytesOf(UHandle handle) {
    return {reinterpret_cast<const char*>(*handle), static_cast<size_t>(DSGetHandleSize(handle))};
}
inline std::string BytesOf(Resource* resource) {
    return {reinterpret_cast<const char*>(resource->DataPtr()), resource->DataSize()};
}
// A file without a name, which goes when it is closed.
struct CloseFile {
    void operator()(std::FILE* file) const { std::fclose(file); }
};
using AutoFile = std::unique_ptr<std::FILE, CloseFile>;
inline AutoFile TempFile(const std::string& bytes) {
    AutoFile file(fdopen(memfd_create("test", 0), "r+"));
    EXPECT_EQ(static_cast<ssize_t>(bytes.size()), pwrite(fileno(file.get()), bytes.data(), bytes.size(), 0));
    return file;
}
inline std::string BytesOf(std::FILE* file) {
    std::string bytes(1 << 16, '\0');
    bytes.resize(static_cast<size_t>(pread(fileno(file), bytes.data(), bytes.size(), 0)));
    return bytes;
}

// An open resource file that is closed at the end of the scope.
class OpenResFile {
public:
    enum Mode { kReadWrite, kReadOnly };
    OpenResFile() { m_file.OpenNew(FourCC("QRNX"), FourCC("test")); }  // a new one in memory
    OpenResFile(const std::string& image, Mode mode) {
        auto io = std::make_unique<ResFileIO>(HandleOf(image), mode == kReadOnly);
        io->SetOwnsImage(true);
        Open(std::move(io));
    }
    OpenResFile(std::FILE* file, Mode mode) {  // takes another descriptor of it
        File opened;
        EXPECT_EQ(kErrNone, FOpenDescriptor(dup(fileno(file)), kOpenReadWrite, &opened));
        Open(std::make_unique<ResFileIO>(opened, mode == kReadOnly));
    }
    QXResFile* operator->() { return &m_file; }

    MgErr result = kErrNone;  // of opening it

    MgErr Add(const char (&type)[5], int32_t id, const std::string& data, const std::string& name = "") {
        ShortText text(name);
        return m_file.AddCopy(data.data(), static_cast<uint32_t>(data.size()), FourCC(type), id, text);
    }
    std::string Get(const char (&type)[5], int32_t id) {  // the bytes, or "error n"
        Resource* resource;
        const MgErr err = m_file.Get(FourCC(type), id, &resource);
        return err ? "error " + std::to_string(err) : BytesOf(resource);
    }
    Resource* Find(const char (&type)[5], int32_t id) {
        Resource* resource;
        m_file.Get(FourCC(type), id, &resource);
        return resource;
    }
    std::string Image() {
        AutoDSHandle<> image;
        return m_file.RGetMemFileHandle(image.Var()) ? "" : BytesOf(image.Get());
    }

private:
    void Open(std::unique_ptr<ResFileIO> io) {
        result = m_file.Open(io.get());
        if (!result) io.release();
    }
    QXResFile m_file;
};
