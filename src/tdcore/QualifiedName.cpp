/*
 * Edits, compares and stores the list of names that together identify one item. Text enters
 * through Parse and leaves through ToString, while Flatten and Unflatten keep a length for each
 * name: a name that contains ":" survives in flat data but is split when its text is parsed again.
 * The editing functions prepare their new names in a separate string or vector before they touch
 * the list, so their arguments may come from the list itself.
 */
#include "tdcore/QualifiedName.h"

#include <algorithm>

#include "mgcore/DebugStream.h"
#include "mgcore/QXExcept.h"
#include "mgcore/StringUtils.h"
#include "tdcore/QXData.h"

namespace {

// Last answers a reference, so the empty text must outlive the call.
const std::string kNoName;

// Parses "a:b". "::" counts as one separator, and a separator at the end adds no name.
std::vector<std::string> Parse(std::string_view text) {
    std::vector<std::string> names;
    // "a::b:" gives "a" and "b": the second colon is skipped, and after the last one start equals
    // the size, which ends the loop. ":a" gives an empty name and "a".
    for (size_t start = 0; start < text.size();) {
        const size_t end = std::min(text.find(':', start), text.size());
        names.emplace_back(text.substr(start, end - start));
        start = end + 1;
        if (start < text.size() && text[start] == ':') start++;
    }
    return names;
}

}  // namespace

QualifiedName::QualifiedName(ConstPStr name) {
    // The first byte is the length. A null pointer gives no name at all, but an empty string gives
    // one empty name.
    if (name) m_names.emplace_back(reinterpret_cast<const char*>(name + 1), name[0]);
}

const QualifiedName& QualifiedName::Empty() {
    static const QualifiedName empty;
    return empty;
}

const std::string& QualifiedName::Last() const { return m_names.empty() ? kNoName : m_names.back(); }

MgErr QualifiedName::Assign(const QualifiedName& other) {
    return TryMgErr([&] {
        auto names = other.m_names;
        m_names.swap(names);
    });
}

MgErr QualifiedName::InsertBytes(const void* bytes, size_t length, int32_t index) {
    return TryMgErr([&] {
        std::string name(static_cast<const char*>(bytes), length);
        // With three names, index -1 inserts in front and 9 appends.
        m_names.insert(m_names.begin() + std::clamp(index, 0, Size()), std::move(name));
    });
}
MgErr QualifiedName::Insert(const std::string& name, int32_t index) {
    return InsertBytes(name.data(), name.size(), index);
}
MgErr QualifiedName::Insert(ConstPStr name, int32_t index) { return InsertBytes(name + 1, name[0], index); }

void QualifiedName::Remove(int32_t index) {
    // Without names the upper bound would be -1, below the lower one, which std::clamp doesn't
    // allow. Otherwise an index outside the list is moved to the nearest name.
    if (!m_names.empty()) m_names.erase(m_names.begin() + std::clamp(index, 0, Size() - 1));
}

MgErr QualifiedName::PrependNames(const QualifiedName& other, int32_t butLast) {
    return TryMgErr([&] {
        // Of three names, butLast 1 takes the first two, 5 takes none, and a negative value takes
        // all.
        const int32_t count = std::clamp(other.Size() - butLast, 0, other.Size());
        std::vector<std::string> names(other.m_names.begin(), other.m_names.begin() + count);
        names.insert(names.end(), m_names.begin(), m_names.end());
        m_names.swap(names);
    });
}

MgErr QualifiedName::SetFromLStr(const LStr* text) {
    // A null string or a negative count reads as empty text, which leaves no names.
    const size_t length = text && text->cnt > 0 ? text->cnt : 0;
    return TryMgErr([&] { m_names = Parse({length ? reinterpret_cast<const char*>(text->str) : "", length}); });
}
MgErr QualifiedName::SetFromString(const std::string& text) {
    return TryMgErr([&] { m_names = Parse(text); });
}

MgErr QualifiedName::ToString(std::string* text) const {
    text->clear();
    const MgErr err = TryMgErr([&] {
        size_t length = m_names.size();
        for (const std::string& name : m_names) length += name.size();
        text->reserve(length);
        for (size_t i = 0; i < m_names.size(); i++) {
            if (i) *text += ':';
            *text += m_names[i];
        }
    });
    if (err) text->clear();
    return err;
}

int32_t QualifiedName::Compare(const QualifiedName& other) const {
    const auto order = m_names <=> other.m_names;
    return order < 0 ? -1 : order > 0;
}
bool QualifiedName::IsSameInAnyCase(const QualifiedName& other) const {
    return std::ranges::equal(m_names, other.m_names, IsSameNameInAnyCase);
}

bool QualifiedName::StartsWithSameNames(const QualifiedName& other, int32_t count) const {
    if (count > Size() || count > other.Size()) return false;
    // A count of zero or less matches any name.
    return count <= 0 || std::equal(m_names.begin(), m_names.begin() + count, other.m_names.begin());
}

MgErr QualifiedName::Flatten(QXDataWriter& writer) const {
    writer.WriteInt32(Size());
    for (const std::string& name : m_names) writer.WritePStrString(name, 1);
    return writer.Status();
}

MgErr QualifiedName::Unflatten(QXDataReader& reader) {
    const int32_t count = reader.ReadInt32();
    if (const MgErr err = reader.Status()) return err;
    // A count of zero or less reads no names and is no error.
    if (count > 0 && static_cast<size_t>(count) > reader.BytesLeft())
        return kErrPastEnd;  // each name takes at least one byte
    return TryMgErr([&] {
        for (int32_t i = 0; i < count; i++) {
            std::string name;
            reader.ReadPStrString(name, 1);
            if (const MgErr err = reader.Status()) ThrowMgErr(err, "names of a qualified name");
            m_names.push_back(std::move(name));
        }
    });
}

size_t QualifiedName::FlatSize(uint32_t version) const {
    // Runs the real Flatten into a buffer that counts, so the size can't drift from the format.
    PreflightOutputBuf counter;
    QXDataWriter writer(&counter, version, GetSwappingEndianizer());
    Flatten(writer);
    return counter.Count();
}

DebugStream& operator<<(DebugStream& stream, const QualifiedName& name) {
    std::string text;
    // After a failure the text is empty, and an empty name is printed.
    name.ToString(&text);
    return stream << "[QualifiedName \"" << text.c_str() << "]";
}
