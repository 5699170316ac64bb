#include "wuq_shared/TextEncoding.h"

#include <string>

#include "wuq_shared/Exception.h"

namespace zd::pemso {

using namespace std::string_literals;

static ConstBuffer Bytes(const std::string& text) {
    return ConstBuffer(text.data(), static_cast<uint32_t>(text.size()));
}
static std::string Std(const NarrowString& text) {
    return std::string(text.begin(), text.end());
}

TEST(TextEncodingTest, Base64BothWays) {
    const struct {
        std::string bytes, text;
    } cases[] = {
        {"", ""},        {"a", "YQ=="},        {"ab", "YWI="},
        {"abc", "YWJj"}, {"abcd", "YWJjZA=="}, {"\0\xFF\xFE\xFB\xF0"s, "AP/++/A="},
    };
    for (const auto& c : cases) {
        EXPECT_EQ(c.text, Std(Base64Encode(Bytes(c.bytes))));
        EXPECT_EQ(c.bytes, Std(Base64Decode(c.text.c_str()))) << c.text;
    }
    for (const char* text :
         {"YQ=A", "Y===", "====", "=QAA", "YQ==YWJj", "YWJ", "YW Jj", "YWJ\n", "YWJ\xE9", "YWI=YWI="})
        EXPECT_THROW(Base64Decode(text), exception::DeserializationError) << text;
}

TEST(TextEncodingTest, PrintableTextBothWays) {
    const struct {
        std::string bytes, text;
    } cases[] = {
        {"", ""}, {"\0"s, "!!"}, {"\0\0\0"s, "!!!!"}, {"\xFF\xFF", "``]"}, {"\xFF\xFF\xFF\x01", "````!1"},
    };
    for (const auto& c : cases) {
        EXPECT_EQ(c.text, Std(BytesToPrintable(Bytes(c.bytes))));
        const AutoBuffer bytes = PrintableToBytes(c.text.c_str());
        EXPECT_EQ(c.bytes, std::string(reinterpret_cast<const char*>(bytes.Data()), bytes.Size()));
    }
    EXPECT_EQ(0u, PrintableToBytes("!").Size());
}

TEST(TextEncodingTest, EscapesXml) {
    MemBufferOutputBuffer out(0);
    const std::string text = "a<b&\"c'>d\0e"s;
    XmlEscape(out, text.data(), static_cast<uint32_t>(text.size()));
    const AutoBuffer& bytes = out.GetBuffer();
    EXPECT_EQ("a&lt;b&amp;&quot;c&apos;&gt;d", std::string(reinterpret_cast<const char*>(bytes.Data()), bytes.Size()));
}

}  // namespace zd::pemso
