// Random values of random types come back from every form in which programs save them: flat, XML, JSON and variants.
#include <cmath>
#include <random>

#include "Texts.h"
#include "data/DataManager.h"
#include "data/JSONText.h"
#include "data/XMLDataReader.h"
#include "data/XMLDataWriter.h"
#include "qxrt/Paths.h"
#include "qxrt/Variant.h"
#include "tdcore/QxVariant.h"
#include "tdcore/TDArray.h"
#include "tdcore/TDCluster.h"
#include "tdcore/TDCollection.h"
#include "tdcore/TDFixedPoint.h"
#include "tdcore/TDMeasureData.h"
#include "typedesc/DSTM.h"
#include "typedesc/Table.h"
#include "typedesc/TypeText.h"

namespace {

// Values are compared by these bytes, as equal values may have different handles in memory.
std::string Flat(const TDImpPtr& type, const void* data, const FlatForm& form = {}) {
    LongText bytes;
    EXPECT_EQ(0, FlattenToLStrHandle(bytes.Var(), type, data, form));
    return bytes.Str();
}
std::string XML(const TDImpPtr& type, const void* data) {
    LongText text;
    EXPECT_EQ(0, FlattenToXML(text.Var(), type, data, XMLDataWriter::kWithAttributes, false));
    return text.Str();
}

// Makes a type, then the flat bytes of a value for it, all from one generator, so that a seed
// alone reproduces a case. A draw that is added, removed or moved changes the types and values
// that the seeds give.
class RandomValues {
public:
    explicit RandomValues(uint32_t seed) : m_random(seed) {}

    TDImpPtr Type(int depth = 0) {
        // Half of the draws give a plain type, an eighth a variant, and three sixteenths each an
        // array or a cluster. Beyond depth 3 the range shrinks to 8, so only plain types come up
        // and the recursion ends.
        const uint32_t kind = Below(depth > 3 ? 8 : 16);
        if (kind < 8) return Plain()[Below(Plain().size())];
        if (kind < 10) return GetVariantTDR();
        if (kind < 13) {
            const TDImpPtr element = Type(depth + 1);
            // An array isn't made the element of another; the inner one is returned in its place.
            return element.IsArray() ? element : MakeArrayTD(1 + Below(2), element);
        }
        TDWMultiContainer cluster = MakeClusterTD();
        const bool named = Below(2);
        // Below is drawn anew at each turn: 0 always passes, 1 in three cases of four, 2 in two
        // and 3 in one. A cluster thus has one to four elements.
        for (uint32_t i = 0; i <= Below(4); i++) {
            // The name goes on a copy, because the types from Plain are shared. Its < has to be
            // escaped in XML.
            const TDImpPtr element = Type(depth + 1).StrippedCopy();
            if (named) element.SetName("<" + std::to_string(i));
            cluster << element.Canonical();
        }
        return cluster.Canonical();
    }

    // The flat form of a value.
    std::string Bytes(const TDImpPtr& type, int depth = 0) {
        // Simple layouts are put together by hand, and Flat gives the rest, in the default form
        // that Load reads.
        std::string bytes;
        if (type.IsCluster()) {
            for (uint32_t i = 0; i < type.NumElts(); i++) bytes += Bytes(GetEltTDR(type, i), depth + 1);
        } else if (type.IsArray()) {
            uint32_t count = 1;
            // Each dimension writes its size and multiplies the count: 2 and 3 give six elements,
            // and a single 0 gives none.
            for (uint32_t i = 0; i < type.NumDims(); i++) count *= Size(&bytes);
            while (count--) bytes += Bytes(GetEltTDRFromContainer(type), depth + 1);
        } else if (type.IsSetCollection() || type.IsMapCollection()) {  // of numbers, or by them, in ascending order
            // The keys 0, 1, 2 are unique as well as ascending. Each takes the four bytes of an
            // i32, so a set or map added to Plain needs i32 keys.
            for (uint32_t i = 0, count = Size(&bytes); i < count; i++) {
                bytes += {0, 0, 0, static_cast<char>(i)};
                if (type.IsMapCollection()) bytes += Bytes(GetEltTDR(type, 1), depth + 1);
            }
        } else if (type.IsString()) {
            // Texts that look like tags, escapes or comments change if a writer escapes too little
            // or a reader undoes too much. All are short enough for one byte of length.
            constexpr const char* kTexts[] = {"", "a", "<&>;", "&lt;\n\t\"\\", "</Val>", "-->", "<!--", " \x01 "};
            const std::string text = kTexts[Below(std::size(kTexts))];
            bytes = {0, 0, 0, static_cast<char>(text.size())};
            bytes += text;
        } else if (type.IsPath()) {
            Value path(type);
            const std::string text = Below(2) ? "/a&b/<c>" : "../x";
            EXPECT_EQ(0, FTextToPath(text.data(), static_cast<int32_t>(text.size()), static_cast<Path*>(path.Data())));
            bytes = Flat(type, path.Data());
        } else if (type.IsVariant()) {
            QxVariant* variant = nullptr;
            // One in four stays null, the empty variant, which may still get the attribute below.
            if (Below(4)) {
                const TDImpPtr held = Type(depth + 2);
                Value value(held);
                Load(held, Bytes(held, depth + 2), value.Data());
                EXPECT_EQ(0, QxVariantSetContents(&variant, value.Data(), &held));
            }
            if (Below(2)) QxVariantCStrSetI32Attr(&variant, "a<", 5);
            bytes = Flat(type, &variant);
            QxVariantDestroy(variant);
        } else if (type.IsMeasureData() && MeasureDataKind(type) != kMDTTimestamp) {
            bytes = Bytes(MeasureElementTD(type), depth + 1);
        } else if (type.IsNumeric() && type.BasicNumericCode() >= kTCFloat32) {
            // Random bits could be NaNs, whose exact bits a text doesn't keep, so real numbers are
            // used. Starting from a complex number lets one conversion serve real and complex
            // types.
            const double parts[] = {Real(), Real()};
            Value value(type);
            GetComplex128TDR().CopyDataConvert(type, parts, value.Data());
            bytes = Flat(type, value.Data());
        } else {
            Value value(type);
            bytes.resize(Flat(type, value.Data()).size());
            // A Boolean or an enum is zero but for its last and lowest byte, which becomes 0 or 1:
            // an enum u32 may get 0, 0, 0, 1. The enums in Plain have two elements, so both
            // numbers are valid.
            for (char& c : bytes) c = static_cast<char>(type.IsBoolean() || type.HasEnum() ? 0 : Below(256));
            if (type.IsBoolean() || type.HasEnum()) bytes.back() = static_cast<char>(Below(2));
        }
        return bytes;
    }
    // A failed ASSERT leaves only this function, and the caller goes on; the test's loop then ends
    // before the next seed.
    static void Load(const TDImpPtr& type, const std::string& bytes, void* data) {
        ASSERT_EQ(0, UnflattenFromLStrHandleTD(LongText(bytes).Get(), type, data));
    }

private:
    static const std::vector<TDImpPtr>& Plain() {
        static const std::vector<TDImpPtr> all = [] {
            std::vector<TDImpPtr> types = {MakeSetTD(GetInt32TDR()), MakeMapTD(GetInt32TDR(), GetVariantTDR()),
                                           MakeMapTD(GetInt32TDR(), MakeSetTD(GetInt32TDR()))};
            for (const char* text : {"i8",
                                     "i16",
                                     "i32",
                                     "i64",
                                     "u8",
                                     "u16",
                                     "u32",
                                     "u64",
                                     "sgl",
                                     "dbl",
                                     "ext",
                                     "csg",
                                     "cdb",
                                     "cxt",
                                     "bool",
                                     "string",
                                     "path",
                                     "time",
                                     "error",
                                     "enum u8 { \"a\", \"b<&\" }",
                                     "enum u32 { \"x\", \"y\" }"})
                types.push_back(TypeFromText(text));
            const TDWFixedPoint fixed = MakeFixedPointTD();
            fixed->SetEncoding(true, 16, 20);
            types.push_back(fixed.Canonical());
            for (int16_t flavor = 2; flavor <= 20; flavor++)
                if (flavor != 4) types.push_back(MakeMeasureDataTD(flavor).Canonical());
            return types;
        }();
        return all;
    }
    uint32_t Below(size_t count) { return static_cast<uint32_t>(m_random() % count); }
    uint32_t Size(std::string* bytes) {
        const uint32_t size = Below(4);
        *bytes += {0, 0, 0, static_cast<char>(size)};
        return size;
    }
    double Real() {
        // The last entry draws a number even when another is picked, so each call uses up two.
        const double all[] = {0, 1, -0.1, -1e20, 1e-9, static_cast<double>(m_random()) / 1000};
        return all[Below(std::size(all))];
    }
    std::mt19937 m_random;
};

TEST(SavedFormsTest, RandomValuesComeBack) {
    const OpenTable table;
    // Ends after the first seed that fails; the trace puts its number into the message.
    for (uint32_t seed = 1; seed <= 300 && !testing::Test::HasFailure(); seed++) {
        SCOPED_TRACE(seed);
        RandomValues random(seed);
        const TDImpPtr type = random.Type();
        Value value(type);
        random.Load(type, random.Bytes(type), value.Data());
        const std::string flat = Flat(type, value.Data()), xml = XML(type, value.Data());

        // Written and read in the same byte order, then compared in the default one, so a swap
        // missed on one side shows.
        for (const uint16_t order : {0, 1, 2}) {
            const FlatForm form = {kRunningVersion, EndianizerForByteOrder(order)};
            Value again(type);
            EXPECT_EQ(
                0, UnflattenFromLStrHandleTD(LongText(Flat(type, value.Data(), form)).Get(), type, again.Data(), form));
            EXPECT_EQ(flat, Flat(type, again.Data())) << xml;
        }
        Value fromXML(type), variant(GetVariantTDR()), contents(type);
        EXPECT_EQ(0, UnFlattenFromXML(LongText(xml).Get(), type, fromXML.Data(), nullptr, 0)) << xml;
        EXPECT_EQ(xml, XML(type, fromXML.Data()));
        // The text alone tells what a variant holds.
        EXPECT_EQ(0, UnFlattenFromXML(LongText(xml).Get(), variant.Type(), variant.Data(), nullptr, 0)) << xml;
        // A variant's text read into a variant gives that variant itself. Any other value becomes
        // the contents, and its own text stands within the variant's tags.
        EXPECT_EQ(type.IsVariant() ? xml : "<QxVariant>\n<Name></Name>\n" + xml + "</QxVariant>\n",
                  XML(variant.Type(), variant.Data()));

        DSTM map;
        uint32_t index;
        LongText json, again;
        ASSERT_EQ(0, map.AddTD(type, 0, &index));
        // JSON has to stay last, as this would skip any check that came after it.
        if (FlattenJSONDSTM(&map, json.Var(), static_cast<int32_t>(index), value.Data(), nullptr))
            continue;  // not for every type
        const LStrHandle text = json.Get();
        EXPECT_EQ(0, UnFlattenJSONDSTM(&map, static_cast<int32_t>(index), contents.Data(), &text, nullptr, nullptr,
                                       nullptr, nullptr))
            << json.Str();
        const bool hasEmptyArrays = json.Str().find("[]") != std::string::npos;  // which lose their other sizes
        EXPECT_EQ(0, FlattenJSONDSTM(&map, again.Var(), static_cast<int32_t>(index), contents.Data(), nullptr));
        // With an empty array the texts aren't compared, but both calls must still have succeeded.
        EXPECT_TRUE(hasEmptyArrays || json.Str() == again.Str()) << json.Str();
    }
}

}  // namespace
