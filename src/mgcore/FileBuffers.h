// Binary input from files and output to them. An open file stays its owner's, and is left at the position behind the
// last byte consumed or written. A file given by its path is opened and closed here.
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

    // Sources without a known size, such as a pipe, answer the most that a reader may sensibly expect. Counted from
    // where the buffer started.
    uint64_t Size() const override { return m_error ? 0 : m_size; }
    uint64_t Position() const override { return m_fetched - static_cast<uint64_t>(m_end - m_next); }
    const uint8_t* GetBytes(size_t count, MgErr* error, size_t* got = nullptr, bool peek = false) override;

private:
    void Start();
    void Fetch(size_t count, bool partly);
    void GiveBack();  // returns peeked bytes to the file

    File m_file = nullptr;
    const bool m_owns;
    MgErr m_error = kErrNone;
    AutoDSHandle<> m_buffer;
    size_t m_capacity = 0;
    uint64_t m_size = 0;
    uint64_t m_fetched = 0;  // so many bytes have been read from the file
};
FileInputBuf* NewFileInputBuf(File file);  // the caller deletes it; null when memory runs out

class FileOutputBuf final : public OutputBuf {
public:
    explicit FileOutputBuf(
        Path path);  // makes the file, or replaces it once the new one is complete; after a failure the old one stays
    explicit FileOutputBuf(File file);
    ~FileOutputBuf() override;

    uint8_t* Reserve(size_t count, MgErr* error) override;
    uint64_t Count() const override { return m_written + Pending(); }
    MgErr Status() const { return m_error; }
    File GetFile() const { return m_file; }  // for writing without the buffer; null after an error
    MgErr Flush();                           // writes pending bytes to the file; answers the first error of all
    // Also closes the file. Only its answer tells whether everything has been written. failed: an error that makes the
    // written data worthless.
    MgErr Close(MgErr failed = kErrNone);

private:
    size_t Pending() const { return m_buffer ? static_cast<size_t>(m_next - *m_buffer) : 0; }
    void Fail(MgErr error);

    File m_file = nullptr;
    const bool m_owns;
    MgErr m_error = kErrNone;
    AutoDSHandle<> m_buffer;
    uint64_t m_written = 0;
    std::unique_ptr<FileReplacement> m_replacement;  // null for a pipe and the like
};

// These take any number of bytes at once.
MgErr ReadFromFile(File file, void* buffer, size_t count, size_t* got);  // kErrEOF when fewer are left
MgErr WriteToFile(File file, const void* bytes, size_t count);
// The bytes from the position to the end; kUnknownFileSize for a pipe and the like.
constexpr uint64_t kUnknownFileSize = UINT64_MAX;
uint64_t BytesLeftInFile(File file);
