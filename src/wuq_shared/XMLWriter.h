// Writes indented XML in one pass:
//
//     XMLWriter writer(out);                    <?xml version="1.0" encoding="utf-8" standalone="yes"?>
//     writer.WriteStartElement("A");
//     writer.WriteAttribute("x", "1");          <A x="1">
//     writer.WriteStartElement("B");
//     writer.WriteValue("t");                   	<B>t</B>
//     writer.WriteEndElement();
//     writer.WriteEndElement();                 </A>
//
// An element has a value or child elements. Whatever would not be well-formed throws InvalidOperation2 before anything
// is written. Narrow text is UTF-8. Names are written as they are, values with escapes. Elements that are still open at
// the end stay open.
#pragma once
#include "wuq_shared/Buffer.h"
#include "wuq_shared/String.h"
#include "wuq_shared/Vector.h"

namespace zd::pemso {

class XMLWriter {
public:
    explicit XMLWriter(IOutputBuffer& out);  // out must exist as long as the writer
    void WriteStartElement(const char* name);
    void WriteAttribute(const char* name, const char* value);
    void WriteValue(const char* text);
    void WriteValue(const WideString& text);  // writes the text up to its first NUL
    void WriteValue(int32_t value, int32_t radix);
    void WriteValue(uint32_t value, int32_t radix);
    void WriteEndElement();

private:
    enum State : uint32_t { kNoOpenTag, kOpenTag, kValueWritten };
    void Write(const char* text);
    void WriteTabs(uint32_t count);
    void StartValue();

    State m_state = kNoOpenTag;
    IOutputBuffer& m_out;
    Vector<NarrowString> m_open;  // the names of open elements, the innermost last
};

}  // namespace zd::pemso
