// Damages the types and elements of network streams, and URLs, at random: they are refused, or make sound values.
#include "Fuzz.h"
#include "data/StartWaveforms.h"
#include "qxrt/DynamicVariables.h"
#include "tdcore/FlexData.h"
#include "tdcore/TDArray.h"
#include "tdcore/TDCluster.h"
#include "tdcore/TDMeasureData.h"
#include "tdcore/Values.h"
#include "variable/Status.h"
#include "variable/StreamConverters.h"
#include "variable/URL.h"
#include "variable/dynamic/StreamBuffer.h"

namespace {

using namespace zd::variable;
using namespace zd::nwstreams;

using Buffer = StreamBuffer<std::vector<char>>;

// Claims two elements but hands out one buffer for both. Next doesn't signal an end, so Count is
// what bounds a reader. The buffer stays the caller's.
class Twice final : public ReadingSequence {  // the same element
public:
    explicit Twice(Buffer* buffer) : m_buffer(buffer) {}
    ElementBuffer* Next() override { return m_buffer; }
    void Rewind() override {}
    uint32_t Count() const override { return 2; }

private:
    Buffer* const m_buffer;
};

void Damage(FuzzRandom& random, std::vector<char>* bytes) {
    for (uint32_t times = random() % 3; times && !bytes->empty(); times--) {
        char& byte = (*bytes)[random() % bytes->size()];
        // Half of the changes put in any byte; the others move it by -2 to 2, so that a count or a
        // code is only slightly wrong and may pass the first checks.
        byte = static_cast<char>(random() % 2 ? random() : byte + random() % 5 - 2);
    }
    // The new size is anything from zero to the old one. The + 1 also keeps the modulo from
    // dividing by zero when there are no bytes.
    if (random() % 8 == 0) bytes->resize(random() % (bytes->size() + 1));
    // Asks for a block no larger than the contents, so that a read past the last byte leaves it
    // instead of landing in spare capacity, where a memory checker would see nothing.
    bytes->shrink_to_fit();
}

TEST(StreamConvertersFuzzTest, NoElementDoesHarm) {
    const StartTypes types;
    const StartWaveforms waveforms;
    const TDImpPtr record =
        (MakeClusterTD() << GetInt8TDR() << GetStringTDR() << MakeArrayTD(1, GetBooleanTDR())).Canonical();
    const TDImpPtr kinds[] = {record,
                              GetFloat64TDR(),
                              GetInt16ArrayTDR(),
                              GetVariantTDR(),
                              GetPathTDR(),
                              MakeArrayTD(1, record),
                              MakeArrayTD(2, GetFloatExtTDR()),
                              MakeArrayTD(3, GetStringTDR()),
                              MakeFloat64WaveformTD()};
    uint32_t read = 0;
    const uint32_t all = Fuzz(2000, [&](FuzzRandom& random) {
        const TDImpPtr& kind = kinds[random() % std::size(kinds)];
        CZDLBlob flat;
        ASSERT_EQ(0, FlattenToVIFlexData(&flat, kind, nullptr, true, false, true)) << kind.TypeCode();
        std::vector<char> type(flat.GetData(), flat.GetData() + flat.GetLength());
        // Half of the types stay whole, so that damaged elements also meet converters of sound
        // types.
        if (random() % 2) Damage(random, &type);
        const auto typeBytes = static_cast<uint32_t>(type.size());
        IDataConverterFactory* const factory = GetDataConverterFactory();
        uint8_t formats[3];
        uint32_t count = 0;
        // Refusing a type is a good end of a round, and there is no converter to release yet. Once
        // a type is accepted, the following calls have to succeed with the same bytes.
        if (factory->GetSupportedFormats(type.data(), typeBytes, formats, &count)) return;
        ASSERT_NE(0u, count);
        IDataConverter* converter;
        ASSERT_EQ(0, factory->CreateConverter(formats[random() % count], type.data(), typeBytes, &converter));
        FlexReadOptions options;
        options.lossless = true;
        TDImpPtr actual;
        // The values are made from the possibly damaged type, not from kind, because that is what
        // the converter was made for.
        ASSERT_EQ(0, UnFlattenFromVIFlexData(&actual, nullptr, type.data(), typeBytes, options));
        const uint32_t dims = actual.IsArrayBase() ? actual.NumDims() : 0;
        // Rows have one dimension more than an element: a number gives a 1-D array, a 2-D array
        // gives a 3-D array of the same element type.
        const TDImpPtr many = MakeArrayTD(dims + 1, dims ? GetEltTDRFromContainer(actual) : actual);
        Value value(actual), rows(many);
        Buffer buffer;
        if (!converter->SerializeElement(value.Data(), &buffer)) {
            // Adds up to 31 zero bytes, so that elements longer than their contents are tried too.
            if (random() % 2) buffer.bytes.resize(buffer.bytes.size() + random() % 32);
            Damage(random, &buffer.bytes);
            read += !converter->DeserializeElement(&buffer, value.Data());
            // This holds whether or not the read succeeded: a read that fails halfway must still
            // leave a value that can be verified and disposed of.
            EXPECT_EQ(0u, actual.VerifyData(value.Data()));
            Twice sequence(&buffer);
            converter->DeserializeElements(&sequence, static_cast<UHandle*>(rows.Data()));
            EXPECT_EQ(0u, many.VerifyData(rows.Data()));
        }
        converter->Release();
    });
    // Without this, converters that refused every element would pass.
    EXPECT_GT(read, all / 8);
}

TEST(StreamConvertersFuzzTest, CanonicalURLsStay) {
    const std::string kParts[] = {"zd.var.sp", "zd.var.vbx",   "zd.var.net", "zd.var.io", "zd.var.file", ":",
                                  "/",         "//",           "localhost",  "[::1]",     "%",           "%2E",
                                  "..",        "%C3%A9",       "%00",        "a b",       "@",           "192.0.2.1",
                                  "X",         "%5B",          "%2F",        "5",         "\xC3\xA9",    "[",
                                  "]",         "%F7%BF%BF%BF", "%ED%A0%80",  "%E4%B8%AD"};
    uint32_t good = 0;
    const uint32_t all = Fuzz(5000, [&](FuzzRandom& random) {
        // The first five parts are the schemes, so they must stay at the front of the list.
        std::string text = kParts[random() % 5] + ":";
        for (uint32_t i = random() % 8; i; i--) text += kParts[random() % std::size(kParts)];
        Status status;
        const URL::Ptr url = ParseURL(NarrowString(text.c_str()), nullptr, &status);
        if (!url) return;
        good++;
        for (const bool isExplicit : {false, true}) {
            const NarrowString canonical = url->ToString(isExplicit);
            if (canonical.IsEmpty()) continue;  // this computer, and nothing of it
            Status second;
            const URL::Ptr again = ParseURL(canonical, nullptr, &second);
            ASSERT_TRUE(again) << text << " -> " << canonical.CStr() << ' ' << std::hex << (second.code & 0xFFFF);
            // Canonical text is a fixed point: parsing and printing it again changes nothing.
            ASSERT_STREQ(canonical.CStr(), again->ToString(isExplicit).CStr()) << text;
            ASSERT_TRUE(url->Equals(*again)) << text << " -> " << canonical.CStr();
        }
        // Nothing is compared here: climbing has to reach a null parent, and each URL on the way
        // has to be printable.
        for (URL::Ptr up = url->Clone(); up; up = up->GetParent()) up->ToString(true);
    });
    EXPECT_GT(good, all / 8);
}

}  // namespace
