/*
 * Keeps the value of one property as an integer, a floating-point number or a text, with the type
 * deciding which of them counts. Each change of the value passes through Clear, which empties all
 * three and reports the change to the owning element before the new value goes in. SetText
 * converts by the present type, so the type must be set before the text is read. ToFileText goes
 * the other way, but hands out references and relative paths just as they are held.
 */
#include "libraries/ProjectDataProperty.h"

#include <algorithm>
#include <charconv>

#include "libraries/ProjectData.h"
#include "libraries/ProjectDataItem.h"
#include "wuq_shared/TextEncoding.h"

namespace {

// Reads a number, in the same way in every locale. Blanks and a plus sign may stand before it. Anything else gives 0
// and a failure.
template <class Number, class Value>
HResult ReadNumber(const std::string& text, Value* value) {
    const size_t first = std::min(text.find_first_not_of(" \t\r\n"), text.size());
    const char* begin = text.data() + first;
    const char* const end = text.data() + text.size();
    // std::from_chars takes a minus sign but no plus sign, so "+5" would fail without this step.
    if (begin != end && *begin == '+') begin++;
    Number number{};
    // *value stays untouched here; the 0 after a failure is what the callers put there beforehand.
    if (std::from_chars(begin, end, number).ec != std::errc()) return kHResultBadArg;
    *value = number;
    return kHResultOK;
}

// Writes 16 digits if the same value is read from them, and 17 otherwise.
std::string DoubleText(double value) {
    char text[40];
    for (int digits = 16;; digits++) {
        const char* const end = std::to_chars(text, std::end(text), value, std::chars_format::general, digits).ptr;
        double back = 0;
        std::from_chars(text, end, back);
        // 0.1 comes back the same from 16 digits, while 0.1 + 0.2 needs 17: 0.30000000000000004.
        // NaN never equals itself, so the last test ends the loop for it.
        if (digits == 17 || back == value || value != value) return std::string(text, static_cast<size_t>(end - text));
    }
}

}  // namespace

void CProjectDataProperty::CopyValue(const CProjectDataProperty& other) {
    // Comes before Clear, which asks this flag whether to mark the document. The owner isn't
    // copied. other must be a different property, since Clear would wipe its value.
    m_saved = other.m_saved;
    Clear();
    m_type = other.m_type;
    m_integer = other.m_integer;
    m_double = other.m_double;
    m_text = other.m_text;
}

// Leaves the type alone, since SetText chooses the conversion by it afterwards.
void CProjectDataProperty::Clear() {
    m_text.clear();
    m_integer = 0;
    m_double = 0;
    if (m_saved && m_owner) m_owner->TrackChange();
}

void CProjectDataProperty::Set(qxProjectPropType type, std::string text) {
    Clear();
    m_type = type;
    m_text = std::move(text);
}

void CProjectDataProperty::Set(qxProjectPropType type, int64_t value) {
    Clear();
    m_type = type;
    m_integer = value;
}

void CProjectDataProperty::Set(double value) {
    Clear();
    m_type = kDblProp;
    m_double = value;
}

void CProjectDataProperty::SetTypeName(std::string_view word) {
    Clear();
    if (const qxProjectPropType type = GetPropertyTypeOf(word)) m_type = type;
}

HResult CProjectDataProperty::SetText(const std::string& text) {
    Clear();
    switch (m_type) {
        case kNoProp:
            m_type = kStrProp;
            m_text = text;
            return kHResultOK;
        case kStrProp:
        case kXmlProp:
        case kPathProp:
        case kPathRelProp:
            m_text = text;
            return kHResultOK;
        case kIntProp:
        // Only the low 32 bits count: some programs write signed numbers as unsigned ones, and the other way round.
        case kUIntProp: {
            int64_t value = 0;
            const HResult result = ReadNumber<int64_t>(text, &value);
            // For Int, "4294967295" becomes -1; for UInt, "-1" becomes 4294967295.
            m_integer = m_type == kIntProp ? int64_t{static_cast<int32_t>(value)} : static_cast<uint32_t>(value);
            return result;
        }
        case kDblProp:
            return ReadNumber<double>(text, &m_double);
        case kBoolProp:
            m_integer = SameName(text, "true");
            return kHResultOK;
        case kBinProp: {
            const zd::pemso::AutoBuffer bytes =
                zd::pemso::PrintableToBytes({text.data(), static_cast<uint32_t>(text.size())});
            m_text.assign(reinterpret_cast<const char*>(bytes.Data()), bytes.Size());
            return kHResultOK;
        }
        case kRefProp:
            // Text that starts with neither a brace nor a slash leaves the reference empty,
            // without a failure.
            if (text.starts_with('{')) m_text = text;
            if (text.starts_with('/')) {  // the element may come later in the file, and the root gets its ID later
                const CProjectDataItem* item = m_owner->GetDocument()->FindItemByPath(text);
                const bool hasID = item && !QXGuidEqual(item->GetID(), *QXGuidNull());
                // GetRef turns a path kept here into an ID, once the element can be found and has
                // one.
                m_text = hasID ? GuidToBracedText(item->GetID()) : text;
            }
            return kHResultOK;
    }
    return kHResultFail;
}

std::string CProjectDataProperty::ToFileText() const {
    switch (m_type) {
        case kIntProp:
        case kUIntProp:
            return std::to_string(m_integer);
        case kBoolProp:
            return m_integer ? "true" : "false";
        case kDblProp:
            return DoubleText(m_double);
        case kBinProp: {
            const zd::pemso::NarrowString text =
                zd::pemso::BytesToPrintable({m_text.data(), static_cast<uint32_t>(m_text.size())});
            return std::string(text.begin(), text.end());
        }
        default:
            return m_text;
    }
}
