/*
 * Formats text and sends it to a file, to standard error or to two other outputs. Printf packs its
 * arguments for VPrintf, which in the base class shuts out nested calls, has the subclass's
 * VPrintData format and write, and then counts. A file output has to be opened before its prints
 * go anywhere, and a fork passes opening, printing and flushing on to both of its outputs.
 */
#include "mgcore/StringOutput.h"

#include <cstring>
#include <initializer_list>
#include <new>

#include "mgcore/FileLoc.h"
#include "mgcore/Strings.h"

uint64_t StringOutputBase::Printf(const char* format, ...) {
    va_list args;
    va_start(args, format);
    const uint64_t prints = VPrintf(format, args);
    va_end(args);
    return prints;
}

uint64_t StringOutputBase::VPrintf(const char* format, va_list args) {
    // The dropped print isn't counted; the caller gets the number of finished prints.
    if (m_busy) return m_prints;
    m_busy = true;
    VPrintData(format, args);
    m_busy = false;
    return ++m_prints;
}

StringOutputFile* StringOutputFile::New(const FileLoc& location) {
    FileLoc* copy = location.Clone();
    auto* made = new (std::nothrow) StringOutputFile(copy);
    // The new object would have owned the copy, so without one the copy must be deleted here.
    if (!made) delete copy;
    return made;
}

StringOutputFile::~StringOutputFile() {
    if (m_stream) fclose(m_stream);
    delete m_location;
}

void StringOutputFile::Open(int32_t mode) {
    // A second Open doesn't change the mode of a file that is already open.
    if (m_stream || !m_location) return;
    m_stream = fopen(m_location->GetPath(), mode == kTruncate ? "we" : "ae");
    if (m_stream && mode == kAppend) fseek(m_stream, 0, SEEK_END);
}

static void Write(FILE* stream, char* buffer, int32_t size, const char* format, va_list args) {
    const int32_t length = SPrintfv(buffer, size, format, static_cast<int32_t>(strlen(format)), args);
    fwrite(buffer, 1, static_cast<size_t>(length), stream);
}

void StringOutputFile::VPrintData(const char* format, va_list args) {
    if (m_stream) Write(m_stream, m_text, sizeof m_text - 1, format, args);
}
void StringOutputFile::Flush() {
    if (m_stream) fflush(m_stream);
}

void StringOutputStdErr::VPrintData(const char* format, va_list args) {
    char text[2048];
    Write(stderr, text, sizeof text - 1, format, args);
}

StringOutputFork::~StringOutputFork() {
    if (!m_owns) return;
    delete m_first;
    delete m_second;
}

void StringOutputFork::Open(int32_t mode) {
    for (StringOutput* output : {m_first, m_second})
        if (output) output->Open(mode);
}

uint64_t StringOutputFork::Printf(const char* format, ...) {
    va_list args;
    va_start(args, format);
    const uint64_t prints = VPrintf(format, args);
    va_end(args);
    return prints;
}

uint64_t StringOutputFork::VPrintf(const char* format, va_list args) {
    uint64_t prints = 0;
    for (StringOutput* output : {m_first, m_second}) {
        if (!output) continue;
        // Formatting uses up a va_list, so each output needs a copy of its own.
        va_list own;
        va_copy(own, args);
        prints = output->VPrintf(format, own);
        va_end(own);
    }
    return prints;
}

void StringOutputFork::Flush() {
    for (StringOutput* output : {m_first, m_second})
        if (output) output->Flush();
}
