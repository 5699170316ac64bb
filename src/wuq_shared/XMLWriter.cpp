#include "wuq_shared/XMLWriter.h"

#include <cstring>

#include "wuq_shared/Exception.h"
#include "wuq_shared/NumberText.h"
#include "wuq_shared/TextEncoding.h"

namespace zd::pemso {

static ConstBuffer Bytes(const char* text) {
    return ConstBuffer(text, NumericCast<uint32_t>(std::strlen(text)));
}

XMLWriter::XMLWriter(IOutputBuffer& out) : m_out(out) {
    Write("<?xml version=\"1.0\" encoding=\"utf-8\" standalone=\"yes\"?>\n");
}

void XMLWriter::Write(const char* text) {
    m_out.Write(Bytes(text));
}

void XMLWriter::WriteTabs(uint32_t count) {
    Write(NarrowString(count, '\t').CStr());
}

void XMLWriter::WriteStartElement(const char* name) {
    if (m_state == kOpenTag) Write(">");
    if (m_state != kNoOpenTag) Write("\n");
    WriteTabs(m_open.Count());
    Write("<");
    Write(name);
    m_open.Append(name);
    m_state = kOpenTag;
}

void XMLWriter::WriteAttribute(const char* name, const char* value) {
    if (m_state != kOpenTag)
        ZDThrow(exception::InvalidOperation2(
            "XMLWriter::WriteAttribute(): Trying to write an attribute to an element after other values or elements"));
    const ConstBuffer text = Bytes(value);
    Write(" ");
    Write(name);
    Write("=\"");
    XmlEscape(m_out, text.Data(), text.Size());
    Write("\"");
}

void XMLWriter::StartValue() {
    if (m_state != kOpenTag)
        ZDThrow(exception::InvalidOperation2(
            "XMLWriter::WriteValue(): Cannot write a value if any other tags have been opened or another value written "
            "for this element"));
    Write(">");
    m_state = kValueWritten;
}

void XMLWriter::WriteValue(const char* text) {
    const ConstBuffer bytes = Bytes(text);
    StartValue();
    XmlEscape(m_out, bytes.Data(), bytes.Size());
}

void XMLWriter::WriteValue(const WideString& text) {
    WriteValue(Utf8String(text).CStr());
}
void XMLWriter::WriteValue(int32_t value, int32_t radix) {
    WriteValue(IntegerToString(value, radix));
}
void XMLWriter::WriteValue(uint32_t value, int32_t radix) {
    WriteValue(IntegerToString(value, radix));
}

void XMLWriter::WriteEndElement() {
    if (m_open.IsEmpty())
        ZDThrow(exception::InvalidOperation2("XMLWriter::WriteEndElement(): all elements are already closed."));
    const uint32_t depth = m_open.Count();
    if (m_state == kOpenTag) {
        Write(" />");
    } else {
        if (m_state == kNoOpenTag) WriteTabs(depth - 1);
        Write("</");
        Write(m_open[depth - 1].CStr());
        Write(">");
    }
    Write("\n");
    m_open.Erase(m_open.end() - 1, m_open.end());
    m_state = kNoOpenTag;
}

}  // namespace zd::pemso
