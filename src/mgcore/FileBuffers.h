// Open files as sources and sinks of binary readers and writers. A file that is given stays its owner's, at the
// position behind the last byte consumed or written; one that is given by its path is opened and closed here.
#pragma once
#include <memory>

#include "mgcore/DataBuffers.h"
#include "mgcore/MemoryManager.h"
#include "qxrt/Files.h"

class FileReplacement;

class FileInputBuf final : public InputBuf {
public:
    explicit FileInputBuf(Path path);
    explicit FileInputBuf(File file);
    ~FileInputBuf() override;

    // Of a file that has no known size, such as a pipe, as much as a reader may sensibly expect. What follows is
    // counted from where the buffer started.
    uint64_t Size() const override { return m_error ? 0 : m_size; }
    uint64_t Position() const override { return m_fetched - static_cast<uint64_t>(m_end - m_next); }
    const uint8_t* GetBytes(size_t count, MgErr* error, size_t* got = nullptr, bool peek = false) override;

private:
    void Start();
    void Fetch(size_t count, bool partly);
    void GiveBack();  // bytes that nobody has consumed

    File m_file = nullptr;
    const bool m_owns;
    MgErr m_error = kErrNone;
    AutoDSHandle<> m_buffer;
    size_t m_capacity = 0;
    uint64_t m_size = 0;
    uint64_t m_fetched = 0;  // bytes taken from the file
};
FileInputBuf* NewFileInputBuf(File file);  // deleted by the caller; null when memory runs out

class FileOutputBuf final : public OutputBuf {
public:
    explicit FileOutputBuf(
        Path path);  // creates it, or replaces it once it is whole; after a failure the old one stays
    explicit FileOutputBuf(File file);
    ~FileOutputBuf() override;

    uint8_t* Reserve(size_t count, MgErr* error) override;
    uint64_t Count() const override { return m_written + Pending(); }
    MgErr Status() const { return m_error; }
    File GetFile() const { return m_file; }  // for those who write without the buffer; null after an error
    MgErr Flush();                           // hands what is pending to the file; the first error of all
    // Of the file as well; only what this answers tells that everything has been written. failed: that what has been
    // written is worth nothing.
    MgErr Close(MgErr failed = kErrNone);

private:
    size_t Pending() const { return m_buffer ? static_cast<size_t>(m_next - *m_buffer) : 0; }
    void Fail(MgErr error);

    File m_file = nullptr;
    const bool m_owns;
    MgErr m_error = kErrNone;
    AutoDSHandle<> m_buffer;
    uint64_t m_written = 0;
    std::unique_ptr<FileReplacement> m_replacement;  // null for what is no disk file, such as a pipe
};

// Any number of bytes at once.
MgErr ReadFromFile(File file, void* buffer, size_t count, size_t* got);  // 4 when fewer are left
MgErr WriteToFile(File file, const void* bytes, size_t count);
// From the position to the end; kUnknownFileSize for what has no size, such as a pipe.
constexpr uint64_t kUnknownFileSize = UINT64_MAX;
uint64_t BytesLeftInFile(File file);
