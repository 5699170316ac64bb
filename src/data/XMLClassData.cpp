// The parts of a class instance's XML text that aren't values: the names and versions of its classes, and clusters that
// another version of a class has saved.
#include <charconv>
#include <cstring>
#include <vector>

#include "data/SavedNumbers.h"
#include "data/XMLDataFormat.h"
#include "data/XMLDataReader.h"
#include "mgcore/Numerics.h"
#include "tdcore/TDCluster.h"

using std::string_view;

// Gives 0 for an empty element, and also when the element can't be read or isn't a number; the
// reader's error, not the count, tells these cases apart.
uint32_t XMLReadNumLevelsElement(XMLDataReader& reader) {
    string_view text;
    uint32_t count = 0;
    if (reader.ReadTextElement("NumLevels", &text) && !text.empty() && !ReadNumberText(text, kNumU32, &count))
        reader.SetError(kErrXMLBadNumber);
    return count;
}

// The name is a Pascal string: a length byte, then up to 255 bytes, so the buffer needs room for
// 256. On failure it is empty, and the reader holds the error.
void XMLReadClassElement(XMLDataReader& reader, PStr name) {
    string_view text;
    name[0] = 0;
    if (!reader.ReadTextElement("Class", &text)) return;
    const std::string decoded = DecodeXMLEntities(text);
    // The length is taken after decoding, so an entity counts as the one character it stands for.
    // What is longer than 255 bytes is cut off, since the length byte can't say more.
    name[0] = static_cast<uint8_t>(std::min<size_t>(decoded.size(), 255));
    std::memcpy(name + 1, decoded.data(), name[0]);
}

// Splits the text at its first three points. Empty parts count as 0: "1..3." gives 1, 0, 3, 0.
// With fewer than three points it fails, and the parts behind the failing one aren't written.
MgErr XMLReadVersionElement(XMLDataReader& reader, uint16_t parts[4]) {
    string_view text;
    if (!reader.ReadTextElement("Version", &text)) return reader.GetError();
    for (int i = 0; i < 4; i++) {
        const size_t end = i < 3 ? text.find('.') : text.size();
        parts[i] = 0;
        if (end == string_view::npos || (end && !ReadNumberText(text.substr(0, end), kNumU16, &parts[i]))) {
            reader.SetError(kErrXMLBadNumber);
            break;
        }
        text.remove_prefix(i < 3 ? end + 1 : end);
    }
    return reader.GetError();
}

// Works in two passes, because the saved cluster may have other elements, or the same ones in
// another order. The first pass notes where each saved element starts, and its name. The second
// goes through the elements of the type and reads the first unused match for each, or gives it a
// default value.
MgErr XMLDataReader::ReadClusterByName(const TDImpPtr& type, void* data, const void* prototype) {
    const Nesting nesting(*this);
    size_t open, close;
    if (!NextTag(&open, &close, kErrXMLNoElement)) return m_error;
    if (Text().substr(open + 1, close - open - 1) == "Cluster/") {  // the cluster has its default value
        m_cursor = close + 1;
        return kErrNone;
    }
    const XMLElementName* const cluster = ReadTypeTag();
    if (!cluster) return m_error;
    if (cluster->typeCode != kTCCluster) return SetError(kErrXMLWrongElement), m_error;
    if (PeekTag("Cluster")) return ExpectEndTag("Cluster"), m_error;  // a cluster with neither a name nor elements
    int32_t count;
    // Without data the cursor stops behind the name, as it does in ReadData.
    if (!ReadNameElement() || !data || !ReadCount("NumElts", &count)) return m_error;

    struct Saved {
        const XMLElementName* element;
        std::string name;
        size_t start;
        bool used;
    };
    std::vector<Saved> saved;
    for (int32_t i = 0; i < count; i++) {
        // The tag is only looked at here. The cursor goes back because SkipElement has to see the
        // start tag itself.
        const size_t start = m_cursor;
        Tag tag;
        if (!ReadTag(&tag)) return m_error;
        m_cursor = start;
        if (tag.kind == kEndTag) {  // the cluster has fewer elements than its count says
            if (tag.name != "Cluster") SetError(kErrXMLWrongElement);
            break;
        }
        Saved element{FindXMLElementName(tag.name), {}, start, false};
        if (!element.element) SetError(kErrXMLWrongElement);
        if (!SkipElement()) return m_error;
        if (tag.kind == kEmptyTag) continue;  // an empty element: the default value is used
        const size_t end = m_cursor;
        m_cursor = start;
        // Reads the element's beginning a second time, now for its name, and then returns to its
        // end.
        if (!ReadTag(&tag) || !ReadNameElement(&element.name)) return m_error;
        m_cursor = end;
        saved.push_back(std::move(element));
    }
    size_t end = m_cursor;

    for (uint32_t i = 0; i < type.NumElts() && !m_error; i++) {
        const TDImpPtr& element = GetEltTDR(type, i);
        uint16_t code = element.TypeCode();
        // The XML names know no units, so a number with a unit is matched as the plain number in
        // its low four bits. Other codes must be equal: an element saved as I32 doesn't match a
        // DBL, which gets its default value.
        if (code >= kTCUnitFloat32 && code <= kTCUnitComplexExt) code &= 15;
        if (code == kTCPict) code = kTCString;  // pictures are written as strings
        const ConstPStr label = element.GetName();
        const string_view name(reinterpret_cast<const char*>(label + 1), *label);
        const uint32_t offset = type.EltOffset(i);
        void* const value = static_cast<uint8_t*>(data) + offset;
        Saved* match = nullptr;
        for (Saved& candidate : saved) {
            // An element without a name matches by type alone. The used mark makes two unnamed I32
            // elements take the first and the second saved I32 rather than the same one twice.
            if (candidate.used || candidate.element->typeCode != code || (element.HasName() && candidate.name != name))
                continue;
            match = &candidate;
            break;
        }
        if (!match) {
            element.DeflateDataEx(value, true);
            SetError(element.InflateDefData(value, false, true));
            continue;
        }
        match->used = true;
        m_cursor = match->start;
        const size_t length = m_text.size();
        ReadData(element, value, prototype ? static_cast<const uint8_t*>(prototype) + offset : nullptr);
        if (m_text.size() == length) continue;
        // The reader has rewritten an old waveform, which moved the text behind it.
        const size_t moved = m_text.size() - length;
        // Saved positions are offsets into the text and must follow it. If the text has become
        // shorter, the unsigned difference wraps around, and adding it still gives the right
        // position.
        for (Saved& other : saved)
            if (other.start > match->start) other.start += moved;
        end += moved;
    }
    // The elements were read in the order of the type, so the cursor may be anywhere. It must be
    // behind the last saved element before the end tag is checked.
    m_cursor = end;
    ExpectEndTag("Cluster");
    return m_error;
}
