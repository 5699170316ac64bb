/*
 * Appends each printed text to one counted string while the output is on. The string grows over
 * several calls until Open truncates it or the output is destroyed.
 */
#include "QXManager/LStrOutput.h"

#include <cstring>

#include "mgcore/MemoryManager.h"
#include "mgcore/Strings.h"

LStrOutput::~LStrOutput() {
    DSDisposeHandle(reinterpret_cast<UHandle>(m_text));
}

void LStrOutput::Open(int32_t mode) {
    if (mode == kTruncate) DSDisposeHandleVar(reinterpret_cast<UHandle*>(&m_text));
}

void LStrOutput::VPrintData(const char* format, va_list args) {
    if (!m_on) return;
    char text[4097];  // as long as the longest line of DBPrintf
    const int32_t length = SPrintfv(text, sizeof text, format, static_cast<int32_t>(strlen(format)), args);
    const int32_t former = m_text ? (*m_text)->cnt : 0;
    const size_t size = sizeof(int32_t) + static_cast<size_t>(former) + static_cast<size_t>(length);
    // A text that would overflow the 32-bit count, or finds no memory, is dropped whole: the count
    // changes only after the bytes are in place.
    if (length > INT32_MAX - former || DSSetHandleSizeOrNewHandle(reinterpret_cast<UHandle*>(&m_text), size)) return;
    memcpy((*m_text)->str + former, text, static_cast<size_t>(length));
    (*m_text)->cnt = former + length;
}
