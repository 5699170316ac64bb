#include "mgcore/QXExcept.h"

#include <cstdio>
#include <cstring>
#include <new>
#include <typeinfo>

#include "mgcore/DebugStream.h"

QXExcept::QXExcept(MgErr code, const char* detail, const char* file, int32_t line) : m_code(code), m_line(line) {
    if (!file) file = "";
    const size_t length = std::strlen(file);
    const size_t cut = length > sizeof m_file - 1 ? length - (sizeof m_file - 1) : 0;
    std::snprintf(m_file, sizeof m_file, "%s", file + cut);
    std::snprintf(m_detail, sizeof m_detail, "%s", detail ? detail : "");
    std::snprintf(m_description, sizeof m_description - 1, "QXExcept. Err=%d, File=%s, Line=%d, Detail='%s'", code,
                  m_file, line, m_detail);
    m_stack.Record(1);
}

QXExcept::~QXExcept() = default;
const char* QXExcept::what() const noexcept { return m_description; }
MgErr QXExcept::GetErrorCode() const { return m_code; }
const char* QXExcept::GetFileName() const { return m_file; }
int32_t QXExcept::GetLineNumber() const { return m_line; }
const char* QXExcept::GetDetail() const { return m_detail; }
const StackChain& QXExcept::GetStackChain() const { return m_stack; }

QXExcept& GetExceptionInCatch(QXExcept& out, const char* file, int32_t line) {
    try {
        throw;
    } catch (const std::bad_alloc&) {
        out = QXExcept(kErrNoMemory, "converted from std::bad_alloc", file, line);
    } catch (const std::bad_cast&) {
        out = QXExcept(kErrGeneric, "converted from std::bad_cast", file, line);
    } catch (const QXExcept& caught) {
        out = caught;
    } catch (const std::exception&) {
        out = QXExcept(kErrGeneric, "converted from std::exception", file, line);
    } catch (...) {
        DbgMsg(kDWarn) << "GetExceptionInCatch() called from inside catch(...) -- " << file << " Line " << line;
        throw;
    }
    return out;
}

void ThrowQXExcept(MgErr code, const char* detail, const char* file, int32_t line) {
    throw QXExcept(code, detail, file, line);
}
