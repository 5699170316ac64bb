/*
 * Looks up a context's errors by index; an index past the end logs a warning and gives a stand-by
 * answer.
 */
#include "context/ContextErrors.h"

#include "mgcore/DebugStream.h"
#include "mgcore/StringUtils.h"

MgErr QXContextErrors::GetCode(size_t index) const {
    if (index < m_errors.size()) return m_errors[index].code;
    DbgMsg(kDWarnInternal) << "QXContextErrors::GetCode: Out of bounds";
    return -1;
}
// The reference points into the list, so it holds only until the next Add or Clear.
const std::string& QXContextErrors::GetMessage(size_t index) const {
    if (index < m_errors.size()) return m_errors[index].message;
    DbgMsg(kDWarnInternal) << "QXContextErrors::GetMessagePStr: Out of bounds";
    return GetEmptyStdString();
}
