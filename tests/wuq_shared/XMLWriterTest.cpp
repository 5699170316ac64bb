#include "wuq_shared/XMLWriter.h"

#include <functional>
#include <string>

#include "wuq_shared/Exception.h"

namespace zd::pemso {

TEST(XMLWriterTest, WritesIndentedElements) {
    MemBufferOutputBuffer out(0);
    XMLWriter writer(out);
    writer.WriteStartElement("A");
    writer.WriteAttribute("x", "1<2");
    writer.WriteStartElement("B");
    writer.WriteValue("a&b");
    writer.WriteEndElement();
    writer.WriteStartElement("C");
    writer.WriteStartElement("D");
    writer.WriteValue(WideString(L"\u00E9\0z", 3));
    writer.WriteEndElement();
    writer.WriteEndElement();
    writer.WriteStartElement("E");
    writer.WriteAttribute("y", "");
    writer.WriteEndElement();
    writer.WriteEndElement();
    writer.WriteStartElement("F");
    writer.WriteValue(-1, 10);
    writer.WriteEndElement();
    writer.WriteStartElement("G");
    writer.WriteValue(255u, 16);
    writer.WriteEndElement();
    const AutoBuffer& bytes = out.GetBuffer();
    EXPECT_EQ(
        "<?xml version=\"1.0\" encoding=\"utf-8\" standalone=\"yes\"?>\n"
        "<A x=\"1&lt;2\">\n"
        "\t<B>a&amp;b</B>\n"
        "\t<C>\n"
        "\t\t<D>\xC3\xA9</D>\n"
        "\t</C>\n"
        "\t<E y=\"\" />\n"
        "</A>\n"
        "<F>-1</F>\n"
        "<G>FF</G>\n",
        std::string(reinterpret_cast<const char*>(bytes.Data()), bytes.Size()));
}

TEST(XMLWriterTest, RefusesWhatIsNotWellFormed) {
    MemBufferOutputBuffer out(0);
    XMLWriter writer(out);
    const auto refuses = [&](const std::function<void()>& write) {
        const uint32_t before = out.GetBuffer().Size();
        EXPECT_THROW(write(), exception::InvalidOperation2);
        EXPECT_EQ(before, out.GetBuffer().Size());
    };
    const auto attribute = [&] { writer.WriteAttribute("x", "1"); };
    const auto value = [&] { writer.WriteValue("t"); };
    refuses([&] { writer.WriteEndElement(); });
    refuses(value);
    writer.WriteStartElement("A");
    writer.WriteStartElement("B");
    value();
    refuses(value);
    refuses(attribute);
    writer.WriteEndElement();
    refuses(value);
    refuses(attribute);
}

}  // namespace zd::pemso
