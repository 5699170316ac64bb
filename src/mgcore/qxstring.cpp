/*
 * Gives one set of string operations to texts in different storage: views, fixed buffers,
 * variables that hold handles, and text owned by the object. The class m_class tells how the
 * length is stored and whether it may change, and Resize is where these differences are handled.
 * Set, Replace and VPrintf call it when the length changes and write through m_data afterwards,
 * because the bytes may have moved. The functions on LStrHandle variables at the end wrap the
 * variable in such an object or resize it directly.
 */
#include "mgcore/qxstring.h"

#include <algorithm>
#include <string>

#include "mgcore/DebugStream.h"
#include "mgcore/MemoryManager.h"
#include "mgcore/QXExcept.h"
#include "mgcore/StringsPriv.h"

// The longest text that stays inside the object: 255 bytes fit, and 256 go into a handle.
static constexpr int32_t kOwnRoom = 255;

// ---- storage

QXSubString::QXSubString(const void* text, int32_t length, Class storageClass)
    : m_data(static_cast<uint8_t*>(const_cast<void*>(text))),
      m_length(text ? length : 0),
      m_class(storageClass),
      m_var(nullptr) {}

// Of the constructors only this one sets up the object's own storage, and the destructor frees
// nothing for other classes.
QXSubString::QXSubString() : QXSubString(m_own.text, 0, kOwn) {
    m_own.inHandle = 0;
    m_own.handle = nullptr;
}
QXSubString::~QXSubString() {
    if (m_class == kOwn) LStrHandleResize(&m_own.handle, 0);
}

// A view points to the caller's bytes and must not outlive them. A null variable, handle or text
// gives an empty string.
QXSubString::QXSubString(const LStrHandle* var) : QXSubString(var ? *var : nullptr) {}
QXSubString::QXSubString(LStrHandle text) : QXSubString(ViewOf(text).bytes, ViewOf(text).length, kView) {}
QXSubString::QXSubString(const void* text, int32_t length) : QXSubString(text, length, kView) {}
QXSubString::QXSubString(const char* text) : QXSubString(text, text ? static_cast<int32_t>(StrLen(text)) : 0, kView) {}
// Unlike kView, this class lets Replace overwrite bytes as long as the length stays the same.
QXSubString::QXSubString(LStr* text) : QXSubString(ViewOf(text).bytes, ViewOf(text).length, kLStrView) {}
// The capacity includes the final zero, so a buffer of 10 takes at most 9 bytes of text.
QXSubString::QXSubString(int32_t capacity, char* buffer, int32_t length) : QXSubString(buffer, length, kCBuffer) {
    m_capacity = capacity;
}
QXSubString::QXSubString(int32_t capacity, char* text)
    : QXSubString(capacity, text, static_cast<int32_t>(StrLen(text))) {}
QXSubString::QXSubString(Resizable, LStrHandle* var)
    : QXSubString(ViewOf(*var).bytes, ViewOf(*var).length, kHandleVar) {
    // The address of the variable is kept, not the handle, because resizing may put another handle
    // into it.
    m_var = var;
}
QXSubString::QXSubString(Resizable, PStr buffer) : QXSubString(buffer + 1, buffer[0], kPStrBuffer) {}
// The text lies within a larger block, with its length byte at offset and its first character
// behind that. Since m_data points into the block, nobody else may resize it while this object is
// in use.
QXSubString::QXSubString(Resizable, UHandle* var, size_t offset)
    : QXSubString(**var + offset + 1, (**var)[offset], kPStrInHandle) {
    m_blockVar = var;
}

// Needed after each resize of a handle, as its bytes may have moved. A null handle is the empty
// text.
void QXSubString::TakeFromHandle(LStrHandle text) {
    m_data = text ? (*text)->str : nullptr;
    m_length = text ? (*text)->cnt : 0;
}

MgErr QXSubString::ResizeOwn(int32_t length) {
    const bool wasInHandle = m_own.inHandle;
    if (length > kOwnRoom) {
        if (MgErr err = LStrHandleResize(&m_own.handle, length)) return err;
        // Moves the text out of the object when it first outgrows it, as when 200 bytes become
        // 300. The old m_length is still needed here, so it changes only afterwards.
        if (!wasInHandle) std::memcpy((*m_own.handle)->str, m_own.text, static_cast<size_t>(m_length));
        m_own.inHandle = 1;
        TakeFromHandle(m_own.handle);
        return kErrNone;
    }
    if (wasInHandle) {
        // On the way back only the new length is copied: from 300 bytes to 10, the first 10 are
        // kept. This must happen before the handle goes, since m_data points into it.
        std::memcpy(m_own.text, m_data, static_cast<size_t>(length));
        LStrHandleResize(&m_own.handle, 0);
        m_own.inHandle = 0;
    }
    m_data = m_own.text;
    m_length = length;
    return kErrNone;
}

// Bytes beyond the old length have no defined value, and the caller has to fill them.
MgErr QXSubString::Resize(int32_t length) {
    if (length < 0) return kErrBadArg;
    switch (m_class) {
        case kView: case kFixedView2: case kFixedView3: case kLStrView: return kErrBadArg;
        case kPStrBuffer:
            // The zero behind the text takes a byte too, so the maximum itself is refused. The
            // kPStrInHandle case writes no zero and accepts it.
            if (length >= kMaxPStrLength) return kErrBadArg;
            m_data[-1] = static_cast<uint8_t>(length);
            m_data[length] = 0;
            break;
        case kCBuffer:
            if (length >= m_capacity) return kErrBadArg;
            m_data[length] = 0;
            break;
        case kHandleVar: {
            const MgErr err = LStrHandleResize(m_var, length);
            // Done after a failure as well, so that m_data and m_length match what the variable
            // holds.
            TakeFromHandle(*m_var);
            return err;
        }
        case kPStrInHandle:
            if (length > kMaxPStrLength) return kErrBadArg;
            if (MgErr err =
                    HandleResizeSpan(m_blockVar, &m_data, static_cast<size_t>(m_length), static_cast<size_t>(length)))
                return err;
            // Written last, because the block may have moved and m_data is up to date only now.
            m_data[-1] = static_cast<uint8_t>(length);
            break;
        case kOwn: return ResizeOwn(length);
        default:
            DbgMsg(kDWarnInternal) << "QXSubString::Resize: Unknown m_class (" << m_class << ")";
            return kErrNone;
    }
    m_length = length;
    return kErrNone;
}

// ---- changes

bool QXSubString::Overlaps(const void* text) const {
    // One unsigned comparison tests both ends. With 10 bytes at 1000, a text at 1005 gives 5 and
    // lies inside, 1010 gives 10 and doesn't, and 995 wraps to a huge number.
    return m_data && static_cast<size_t>(static_cast<const uint8_t*>(text) - m_data) < static_cast<size_t>(m_length);
}

MgErr QXSubString::Set(const void* text, int32_t length) {
    if (text && Overlaps(text)) {  // resizing the storage would change the text
        const std::string copy(static_cast<const char*>(text), static_cast<size_t>(length));
        return Set(copy.data(), length);
    }
    // A null text sets the length alone and leaves the new bytes unset.
    if (MgErr err = Resize(length)) return err;
    if (text && length) std::memcpy(m_data, text, static_cast<size_t>(length));
    return kErrNone;
}
MgErr QXSubString::Set(LStrHandle text) { return Set(ViewOf(text).bytes, ViewOf(text).length); }
MgErr QXSubString::Set(const LStrHandle* var) { return Set(var ? *var : nullptr); }
MgErr QXSubString::Set(const QXSubString& text) { return Set(text.m_data, text.m_length); }
MgErr QXSubString::Set(ConstPStr text) { return Set(text + 1, text[0]); }
MgErr QXSubString::SetCStr(const char* text) { return Set(QXSubString(text)); }

MgErr QXSubString::Replace(const void* text, int32_t length, int32_t at, int32_t count) {
    // A position that is negative or beyond the end means appending; count must then be 0 to pass
    // the next test.
    if (at < 0 || at > m_length) at = m_length;
    if (length < 0 || count < 0 || count > m_length - at) {
        DbgMsg(kDWarn) << "BadParams";
        DbgMsg(kDPrintf) << "Bad Params:at:" << at << "\tdstLen:" << count << "\tSize:" << m_length << " \n";
        return kErrBadArg;
    }
    if (m_class == kView) {
        DbgMsg(kDPrintf) << "Can't Change Fixed Strings!";
        return kErrBadArg;
    }
    if (text && length && Overlaps(text)) {
        const std::string copy(static_cast<const char*>(text), static_cast<size_t>(length));
        return Replace(copy.data(), length, at, count);
    }
    // Added in 64 bits, so that two long texts can't overflow before the limit is tested.
    const int64_t newLength = int64_t{m_length} + length - count;
    if (newLength > kMaxLStrLength) return kErrNoMemory;

    const auto tail = static_cast<size_t>(m_length - at - count);
    const auto moveTail = [&] {
        if (tail) std::memmove(m_data + at + length, m_data + at + count, tail);
    };
    // Growing makes room before the tail moves, and shrinking moves the tail before Resize cuts
    // the end off. Replacing 3 bytes at 2 in "abcdef" by one moves "f" from 5 to 3 and then sets
    // the length to 4. The lambda reads m_data when it is called, so it sees the new place after
    // Resize.
    if (length > count) {
        if (MgErr err = Resize(static_cast<int32_t>(newLength))) return err;
        moveTail();
    } else if (length < count) {
        // Tested before the tail moves, so that a refused call leaves the text as it was.
        if (!IsResizable()) return kErrBadArg;
        moveTail();
        if (MgErr err = Resize(static_cast<int32_t>(newLength))) return err;
    }
    if (text && length) std::memcpy(m_data + at, text, static_cast<size_t>(length));
    return kErrNone;
}
MgErr QXSubString::Replace(const QXSubString& text, int32_t at, int32_t count) {
    return Replace(text.m_data, text.m_length, at, count);
}
MgErr QXSubString::Replace(const char* text, int32_t at, int32_t count) {
    return Replace(QXSubString(text), at, count);
}

// In one pass, so that many replacements in a long text don't move its end each time.
MgErr QXSubString::ReplaceAll(const QXSubString& find, const QXSubString& replacement, int32_t* counter) {
    if (counter) *counter = 0;
    // An empty search text counts as not found; the loop below would not get past it.
    int32_t at = find.m_length ? Find(find) : -1;
    if (at < 0) return kErrNone;
    if (m_class == kView) return Replace(replacement, at, find.m_length);  // fails for a view
    std::string result;
    int32_t done = 0, count = 0;
    // The search goes on behind each match in the old text, so inserted text isn't searched. For
    // "a-b-c" with "-" replaced by "++", the matches at 1 and 3 give "a++b++", the rest adds "c",
    // and count is 2.
    for (; at >= 0; at = Find(find, done), count++) {
        result.append(reinterpret_cast<char*>(m_data + done), static_cast<size_t>(at - done));
        if (replacement.m_length)
            result.append(reinterpret_cast<char*>(replacement.m_data), static_cast<size_t>(replacement.m_length));
        done = at + find.m_length;
    }
    result.append(reinterpret_cast<char*>(m_data + done), static_cast<size_t>(m_length - done));
    if (result.size() > kMaxLStrLength) return kErrNoMemory;
    // The string changes only here, so find and replacement may be views of it, and a result that
    // is too long leaves it untouched.
    if (MgErr err = Set(result.data(), static_cast<int32_t>(result.size()))) return err;
    if (counter) *counter = count;
    return kErrNone;
}
MgErr QXSubString::ReplaceAll(const char* find, const char* replacement, int32_t* counter) {
    return ReplaceAll(QXSubString(find), QXSubString(replacement), counter);
}

MgErr QXSubString::VPrintf(const char* format, va_list args, bool append) {
    const auto formatLength = static_cast<int32_t>(StrLen(format));
    // The arguments are walked twice, first to measure and then to write, and a va_list can't be
    // used again after the first walk. They must not point into this string, as Resize may move
    // its bytes between the two.
    va_list counted;
    va_copy(counted, args);
    const int32_t length = SPrintfv(nullptr, -1, format, formatLength, counted);
    va_end(counted);
    const int32_t start = append ? m_length : 0;
    // Subtracting start keeps the test free of overflow.
    if (length < 0 || length > kMaxLStrLength - start) return kErrNoMemory;
    if (MgErr err = Resize(start + length)) return err;
    if (length) SPrintfv(reinterpret_cast<char*>(m_data + start), length, format, formatLength, args);
    return kErrNone;
}
MgErr QXSubString::Printf(const char* format, ...) {
    va_list args;
    va_start(args, format);
    const MgErr err = VPrintf(format, args, false);
    va_end(args);
    return err;
}
MgErr QXSubString::AppendPrintf(const char* format, ...) {
    va_list args;
    va_start(args, format);
    const MgErr err = VPrintf(format, args, true);
    va_end(args);
    return err;
}

// ---- questions

int32_t QXSubString::Compare(const void* text, int32_t length) const {
    // With an empty side the result is 1, 0 or -1 by which side has text, and no pointer is read,
    // since it may be null.
    if (!m_length || !length) return (m_length != 0) - (length != 0);
    return CompareText({m_data, m_length}, {static_cast<const uint8_t*>(text), length}, CompareBytes);
}
int32_t QXSubString::CaseCompare(const void* text, int32_t length) const {
    if (!m_length || !length) return (m_length != 0) - (length != 0);
    return CompareText({m_data, m_length}, {static_cast<const uint8_t*>(text), length}, CompareBytesNoCase);
}

int32_t QXSubString::Find(const void* text, int32_t length, int32_t start) const {
    start = std::max(start, 0);
    if (start >= m_length) return -1;
    const void* found =
        memmem(m_data + start, static_cast<size_t>(m_length - start), text, static_cast<size_t>(length));
    // The result counts from the beginning of the text, not from start: "bc" in "abcabc" from 2 is
    // found at 4.
    return found ? static_cast<int32_t>(static_cast<const uint8_t*>(found) - m_data) : -1;
}

int32_t QXSubString::CaseFind(const void* text, int32_t length, int32_t start) const {
    const auto* bytes = static_cast<const uint8_t*>(text);
    // The second condition ends the loop when fewer than length bytes are left, so the comparison
    // stays within the text.
    for (int32_t i = std::max(start, 0); i < m_length && length <= m_length - i; i++)
        if (!CompareBytesNoCase(m_data + i, bytes, static_cast<size_t>(length))) return i;
    return -1;
}
int32_t QXSubString::CaseFind(const char* text, int32_t start) const {
    return CaseFind(text, static_cast<int32_t>(StrLen(text)), start);
}

int32_t QXSubString::FindFirstOf(const void* set, int32_t length, int32_t start) const {
    // The test of length keeps memchr away from an empty set, whose pointer may be null.
    for (int32_t i = std::max(start, 0); i < m_length && length; i++)
        if (std::memchr(set, m_data[i], static_cast<size_t>(length))) return i;
    return -1;
}
int32_t QXSubString::FindFirstOf(const char* set, int32_t start) const {
    return FindFirstOf(set, static_cast<int32_t>(StrLen(set)), start);
}

void QXSubString::ToCStr(char* buffer, int32_t size) const {
    if (size < 1) {
        DbgMsg(kDWarn) << "Bad Arg";
        return;
    }
    // One byte is kept for the zero, so "abcdef" becomes "abc" in a buffer of 4.
    const int32_t length = std::min(size - 1, m_length);
    if (length) std::memmove(buffer, m_data, static_cast<size_t>(length));
    buffer[length] = 0;
}
void QXSubString::ToPStr(PStr p) const {
    const int32_t length = std::min(m_length, kMaxPStrLength);
    // The text is moved before the length byte is written, as p may overlap the text. Longer text
    // is cut at kMaxPStrLength.
    if (length) std::memmove(p + 1, m_data, static_cast<size_t>(length));
    p[0] = static_cast<uint8_t>(length);
}
MgErr QXSubString::ToStdString(std::string* out) const {
    // The assignment can run out of memory, and TryMgErr makes a code of that exception.
    return TryMgErr([&] {
        if (m_length) out->assign(reinterpret_cast<const char*>(m_data), static_cast<size_t>(m_length));
        else out->clear();
    });
}

// ---- long strings in variables

MgErr LStrHandleResize(LStrHandle* var, int32_t length) {
    if (length < 0) return kErrBadArg;
    // A length of 0 asks for no block at all, not for a bare header. The variable can be null
    // afterwards, which is why it is tested before cnt is set.
    const size_t size = length ? kLStrHeaderSize + static_cast<size_t>(length) : 0;
    if (MgErr err = HandleVarResize(reinterpret_cast<UHandle*>(var), size)) return err;
    if (*var) (**var)->cnt = length;
    return kErrNone;
}
// The bytes must not lie in the variable's own block, because it is resized before they are
// copied.
MgErr LStrHandleSetBytes(LStrHandle* var, const void* bytes, int32_t length) {
    const MgErr err = LStrHandleResize(var, length);
    if (!err && *var) std::memcpy((**var)->str, bytes, static_cast<size_t>(length));
    return err;
}
void LStrHandleToCStr(const LStrHandle* var, char* buffer, int32_t size) { QXSubString(var).ToCStr(buffer, size); }
void LStrHandleToPStr(const LStrHandle* var, PStr p) { QXSubString(var).ToPStr(p); }
MgErr LStrHandleToStdString(const LStrHandle* var, std::string* out) { return QXSubString(var).ToStdString(out); }

static MgErr PrintfIntoVar(LStrHandle* var, const char* format, va_list args, bool append) {
    // The temporary object works directly on the variable, so nothing has to be copied back, and
    // its destructor leaves the handle alone. The variable's address must not be null, as the
    // constructor reads it.
    return QXSubString(QXSubString::kResizable, var).VPrintf(format, args, append);
}
MgErr LStrHandlePrintf(LStrHandle* var, const char* format, ...) {
    va_list args;
    va_start(args, format);
    const MgErr err = PrintfIntoVar(var, format, args, false);
    va_end(args);
    return err;
}
MgErr LStrHandleAppendPrintf(LStrHandle* var, const char* format, ...) {
    va_list args;
    va_start(args, format);
    const MgErr err = PrintfIntoVar(var, format, args, true);
    va_end(args);
    return err;
}
