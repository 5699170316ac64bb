/*
 * Reads small saved streams, written out by hand or put together by HeapStream, through the
 * LoadFormat that MakeHeapLoader gives for their form, and checks what comes out. A test goes
 * through a stream in the order that the reader needs: begin an element, read its value, then end
 * or skip it. Many tests run the same expectations over the same content in several forms, so that
 * a difference between forms shows. The array loaders are tested on top of the same readers. Last,
 * random calls go to damaged streams, where what counts is that they come to an end.
 */
#include "saveload/LoadFormat.h"

#include <gtest/gtest.h>

#include <memory>

#include "DebugCapture.h"
#include "FuzzTexts.h"
#include "Texts.h"
#include "mgcore/PathRef.h"
#include "saveload/HeapStream.h"
#include "saveload/LoadContext.h"
#include "saveload/ObjectLoaders.h"

using namespace std::string_literals;

namespace {

// The 992 takes more than one byte: the legacy sample below writes it as 0x80 0x03 0xE0, and
// 0x03E0 is 992. The last entry ends the table, as no count goes with it.
const SLTag kFields[] = {{5, "five"}, {6, "six"}, {992, "far"}, kEndOfTags};
const SLTag kClasses[] = {{12, "thing"}, kEndOfTags};

// The members are made in the order of their declaration: the context points into m_bytes, and the
// reader is made from the context. So this order has to stay. A Stream must not be moved either,
// since the bytes of a short string may lie within the string object itself.
class Stream {
public:
    explicit Stream(const std::string& bytes, uint32_t form = kBinary2, uint32_t flags = 0)
        : m_bytes(bytes), m_context(m_bytes.data(), m_bytes.size()), m_reader(MakeHeapLoader(form, flags, m_context)) {}
    LoadFormat* operator->() { return m_reader.get(); }
    LoadFormat& operator*() { return *m_reader; }
    // MakeHeapLoader gives no reader for a form that it doesn't know or a stream that it refuses.
    // The two operators above don't check for that, so whoever expects a refusal asks here first.
    explicit operator bool() const { return bool(m_reader); }
    // Errors and tags share one result: error 2 becomes -102, which can't be taken for a tag used
    // here, though some of those are negative too, such as the -6 of array elements. The tag is
    // looked at only when there was no error.
    int32_t Begin(const SLTag* table = kFields) {  // the tag, or minus 100 and the error
        const SLTag* tag;
        const SaveLoadErr err = m_reader->BeginObjectInTable(table, &tag);
        return err ? -100 - int32_t(err) : tag->id;
    }

private:
    const std::string m_bytes;
    LoadContext m_context;
    std::unique_ptr<LoadFormat> m_reader;
};

// Each form has the same element of tag 5 with the value in its own manner.
struct Sample {
    uint32_t form;
    std::string bytes;
};

TEST(LoadFormatTest, EveryFormReadsValues) {
    // In the binary forms the top three bits of the first byte give the size of the payload: 0x44
    // has 2 there, for 0x01 0x2C, which is 300. The second byte of a small tag is 31 more than the
    // tag: 0x24 is 36, so 5. The legacy form puts the tag and a length before the value. The
    // literals end in s because some contain zero bytes, at which a plain one would be cut.
    const Sample numbers[] = {{kBinary2, "\x44\x24\x01\x2C"s},
                              {kBinary3, "\x44\x24\x01\x2C"s},
                              {kLegacyBinary, "\x05\x04\0\0\x01\x2C"s},
                              {kVerboseText, " (five = 300)"s},
                              {kXMLHeap, "<five> 300 </five>\n"s}};
    for (const Sample& sample : numbers) {
        Stream in(sample.bytes, sample.form);
        int32_t value = 0;
        // This ends the test if it fails, since the reads that follow mean something only within
        // an element.
        ASSERT_EQ(5, in.Begin()) << sample.form;
        EXPECT_EQ(kSLDone, in->ReadInt32(&value)) << sample.form;
        EXPECT_EQ(300, value);
        EXPECT_EQ(kSLDone, in->EndObject(kFields[0])) << sample.form;
        EXPECT_TRUE(in->AtEnd()) << sample.form;
    }
    // The order is top, left, bottom, right, with 16 bits for each in the binary forms: 0xFF 0xFE
    // is -2. The verbose sample has blanks in odd places, which must not matter.
    const Sample rects[] = {{kBinary2, HeapStream().Shorts(5, {1, -2, 3, 4}).Bytes()},
                            {kLegacyBinary, "\x05\x08\0\1\xFF\xFE\0\3\0\4"s},
                            {kVerboseText, "(five = ( 1 , -2 ,3,4 ))"s},
                            {kXMLHeap, "<five>(1,-2,3,4)</five>"s}};
    for (const Sample& sample : rects) {
        Stream in(sample.bytes, sample.form);
        Rect r = {};
        ASSERT_EQ(5, in.Begin());
        EXPECT_EQ(kSLDone, in->ReadRect(&r)) << sample.form;
        EXPECT_TRUE(r.top == 1 && r.left == -2 && r.bottom == 3 && r.right == 4) << sample.form;
        EXPECT_EQ(kSLDone, in->EndObject(kFields[0]));
    }
    // The 5 in the verbose sample is the length after decoding: %3C, %20 and %22 count as one
    // character each. XML may mix entities with percent codes. The legacy literal is in two parts
    // because a hexadecimal escape takes all digits that follow: \x05a would be the single byte
    // 0x5A.
    const Sample texts[] = {{kBinary2, HeapStream().Value(5, "a<b \"").Bytes()},
                            {kLegacyBinary,
                             "\x05\x05"
                             "a<b \""s},
                            {kVerboseText, "(five = (5)a%3Cb%20%22 )"s},
                            {kXMLHeap, "<five>\"a&lt;b %22\"</five>"s}};
    for (const Sample& sample : texts) {
        Stream in(sample.bytes, sample.form);
        LongText text;
        ASSERT_EQ(5, in.Begin());
        EXPECT_EQ(kSLDone, in->ReadLStr(text.Var())) << sample.form;
        EXPECT_EQ("a<b \"", text.Str()) << sample.form;
        EXPECT_EQ(kSLDone, in->EndObject(kFields[0]));
    }
    // 1.5 has the bits 0x3FF8000000000000. The text forms give the decimal number and those bits,
    // whose letters may be of either case.
    const Sample doubles[] = {{kBinary2, HeapStream().Value(5, "\x3F\xF8\0\0\0\0\0\0"s).Bytes()},
                              {kVerboseText, "(five = 1.5 (%x3FF8000000000000))"s},
                              {kXMLHeap, "<five>1.5 (%x3ff8000000000000)</five>"s}};
    for (const Sample& sample : doubles) {
        Stream in(sample.bytes, sample.form);
        double value = 0;
        ASSERT_EQ(5, in.Begin());
        EXPECT_EQ(kSLDone, in->ReadFloat64(&value)) << sample.form;
        EXPECT_EQ(1.5, value) << sample.form;
    }
    // 0xE4 has 7 in its top three bits, which is the value true itself, so that no payload
    // follows. The XML sample is written tRUE to show that case doesn't matter.
    const Sample bools[] = {{kBinary2, "\xE4\x24"s},
                            {kLegacyBinary, "\x05\x01\x01"s},
                            {kVerboseText, "(five = TRUE )"s},
                            {kXMLHeap, "<five>tRUE</five>"s}};
    for (const Sample& sample : bools) {
        Stream in(sample.bytes, sample.form);
        bool value = false;
        ASSERT_EQ(5, in.Begin());
        EXPECT_EQ(kSLDone, in->ReadBool(&value)) << sample.form;
        EXPECT_TRUE(value);
    }
}

TEST(LoadFormatTest, EveryFormReadsObjectsReferencesAndArrays) {
    // In the legacy form 0xFD opens an object with 4 bytes of attributes: 0xFE 0x0C is class 12,
    // and 0xFD 0x07 is UID 7. A 0xFD of length 0 closes it. 0xFB holds the UID of a reference, and
    // 0xFC opens and closes an array in the same way, with its count.
    const Sample samples[] = {
        {kBinary2, HeapStream().Object(5, 12, 7).Int(6, 9).Close(5).Reference(6, 8).Array(5, 0).Close(5).Bytes()},
        {kLegacyBinary, "\x05\0\xFD\4\xFE\x0C\xFD\x07\x06\4\0\0\0\x09\xFD\0"s + "\x06\0\xFB\4\0\0\0\x08"s +
                            "\x05\0\xFC\4\0\0\0\0\xFC\0"s},
        {kVerboseText, "(five = {(class=\"thing\" uid=\"7\") (six = 9) } ) (six = \\8\\) (five = [ 0 ])"},
        {kXMLHeap, "<five class=\"thing\" uid=\"7\"><six>9</six></five><six uid=\"8\"/><five elements=\"0\"/>"}};
    for (const Sample& sample : samples) {
        SCOPED_TRACE(sample.form);
        Stream in(sample.bytes, sample.form);
        const SLTag* heapClass = nullptr;
        // These start with values that are wrong for the first checks, so a reader that reports
        // success but stores nothing is noticed.
        bool isReference = true;
        int32_t uid = 0, value = 0, count = 5;
        ASSERT_EQ(5, in.Begin());
        // This question comes first because it decides what may follow: a class, a UID and a body,
        // or just the UID of an object that is elsewhere.
        EXPECT_EQ(kSLDone, in->IsReference(&isReference));
        EXPECT_FALSE(isReference);
        ASSERT_EQ(kSLDone, in->GetClassAndUID(kClasses, &heapClass, &uid));
        EXPECT_EQ(12, heapClass->id);
        EXPECT_EQ(7, uid);
        ASSERT_EQ(6, in.Begin());
        EXPECT_EQ(kSLDone, in->ReadInt32(&value));
        EXPECT_EQ(9, value);
        EXPECT_EQ(kSLDone, in->EndObject(kFields[1]));
        // The end of a body comes as a tag of its own. After it, EndObjectBody leaves the body and
        // EndObject the element that holds it; both are needed before the next element can begin.
        EXPECT_EQ(kEndTag, in.Begin());
        EXPECT_EQ(kSLDone, in->EndObjectBody());
        EXPECT_EQ(kSLDone, in->EndObject(kFields[0]));

        ASSERT_EQ(6, in.Begin());
        EXPECT_EQ(kSLDone, in->IsReference(&isReference));
        EXPECT_TRUE(isReference);
        EXPECT_EQ(kSLDone, in->ReadReferenceUID(&uid));
        EXPECT_EQ(8, uid);
        EXPECT_EQ(kSLDone, in->EndObject(kFields[1]));

        ASSERT_EQ(5, in.Begin());
        EXPECT_EQ(kSLDone, in->BeginArray(&count));
        EXPECT_EQ(0, count);
        // An empty array still has its end, which has to be met before EndArray.
        EXPECT_EQ(kEndTag, in.Begin(kStructureTags));
        EXPECT_EQ(kSLDone, in->EndArray());
        EXPECT_EQ(kSLDone, in->EndObject(kFields[0]));
        EXPECT_TRUE(in->AtEnd());
    }
}

TEST(LoadFormatTest, UnknownElementsAreSkippedWithAllThatIsInThem) {
    // The unknown elements hold others, even the known tag 5 or "five", which must not come up as
    // if it stood at the outer level. The legacy samples differ in what follows a length of zero:
    // 0xFD there opens a body, while another tag means that the value was empty.
    const Sample samples[] = {
        {kBinary2, HeapStream().Open(77).Open(78).Int(5, 1).Close(78).Close(77).Int(992, 3).Bytes()},
        {kLegacyBinary, "\x4D\0\xFD\4\xFE\x0C\xFD\1\x4E\0\xFC\4\0\0\0\1\5\1\1\xFC\0\xFD\0\x80\x03\xE0\4\0\0\0\3"s},
        {kLegacyBinary, "\x4D\0\x80\x03\xE0\4\0\0\0\3"s},  // an empty text
        {kVerboseText, "(what = {(that = (1)a )}) (far = 3)"},
        {kXMLHeap, "<what><that> 1 </that><five/>x</what><far>3</far>"}};
    for (const Sample& sample : samples) {
        Stream in(sample.bytes, sample.form);
        int32_t value = 0;
        // Error 7 says that the table has no such element. By then the reader has passed all of
        // it, so the next call finds 992 without any skipping by the caller.
        EXPECT_EQ(-107, in.Begin()) << sample.form;
        ASSERT_EQ(992, in.Begin()) << sample.form;
        EXPECT_EQ(kSLDone, in->ReadInt32(&value));
        EXPECT_EQ(3, value);
    }
}

TEST(LoadFormatTest, BinaryNumbersTakeAsManyBytesAsTheyNeed) {
    // Numbers are signed and have their highest byte first, so the first bit of the payload is the
    // sign: 0xFF is -1, and 255 needs a zero byte before it. Three bytes 0x80 0 0 give -8388608.
    // No bytes at all, or five, are refused and leave the value as it was.
    const struct {
        std::string payload;
        int32_t value;
        SaveLoadErr err;
    } cases[] = {{"\xFF"s, -1, kSLDone},
                 {"\0\xFF"s, 255, kSLDone},
                 {"\x80\0\0"s, -8388608, kSLDone},
                 {""s, 0, kSLWrongContent},
                 {"12345"s, 0, kSLWrongContent}};
    for (const auto& c : cases) {
        Stream in(HeapStream().Value(5, c.payload).Bytes());
        int32_t value = 0;
        ASSERT_EQ(5, in.Begin());
        EXPECT_EQ(c.err, in->ReadInt32(&value)) << c.payload.size();
        EXPECT_EQ(c.value, value);
        // Skipping works whether the value has been read or refused, so a caller can always get to
        // the next element.
        EXPECT_EQ(kSLDone, in->SkipObject(kFields[0]));
    }
    // Attributes in their short and long forms: class 65536, uid -128.
    Stream in("\x10\x24\x02\xFE\x80\0\0\1\0\0\x80\xFF\xFD\xFF\x80"s);
    // The count 2 comes first. 0xFE is the class attribute; its value would take two bytes, but
    // 0x80 0x00 there says that four follow, 0 1 0 0, which is 65536. The next name starts with
    // 0x80, so it is the two bytes 0xFF 0xFD, or -3, the UID. Its value 0xFF80 is -128 in the
    // usual two bytes.
    const IAttributeList* attributes;
    int32_t value = 0;
    ASSERT_EQ(5, in.Begin());
    EXPECT_EQ(kSLDone, in->GetAttributes(&attributes));
    EXPECT_EQ(kSLDone, attributes->GetInt(kClassAttribute, &value));
    EXPECT_EQ(65536, value);
    EXPECT_EQ(kSLDone, attributes->GetInt(kUIDAttribute, &value));
    EXPECT_EQ(-128, value);
    EXPECT_EQ(kSLNotFound, attributes->GetInt(kIndexAttribute, &value));
}

TEST(LoadFormatTest, NullAndEmptyTextsDiffer) {
    // No payload is the null text and a single zero byte the empty one. So a text that is itself
    // one zero needs two of them, while a zero after a letter is kept as it is.
    const struct {
        std::string payload, text;
    } cases[] = {{""s, "(null)"}, {"\0"s, ""}, {"\0\0"s, "\0"s}, {"a\0"s, "a\0"s}};
    for (const auto& c : cases) {
        Stream in(HeapStream().Value(5, c.payload).Bytes());
        LongText text("before");
        ASSERT_EQ(5, in.Begin());
        EXPECT_EQ(kSLDone, in->ReadLStr(text.Var()));
        EXPECT_EQ(c.text, text.Str());
    }
    // A list is a row of strings with a length byte before each: "a", an empty one and "bc". A
    // lone byte 1 stands for no list, and a length of 3 with one character after it is refused.
    Stream list(HeapStream().Value(5, "\1a\0\2bc"s).Value(5, "\1"s).Value(5, "\3a"s).Bytes());
    CPStrHandle strings = nullptr;
    ASSERT_EQ(5, list.Begin());
    ASSERT_EQ(kSLDone, list->ReadPStrList(&strings));
    EXPECT_EQ(3, (*strings)->cnt);
    EXPECT_EQ("bc", StrOf(CPStrIndex(strings, 2)));
    // The handle belongs to the caller once the list is read. The next read must then overwrite
    // the old pointer with null.
    DSDisposeHandle(reinterpret_cast<UHandle>(strings));
    ASSERT_EQ(kSLDone, list->EndObject(kFields[0]));
    ASSERT_EQ(5, list.Begin());
    EXPECT_EQ(kSLDone, list->ReadPStrList(&strings));
    EXPECT_EQ(nullptr, strings);
    ASSERT_EQ(kSLDone, list->EndObject(kFields[0]));
    ASSERT_EQ(5, list.Begin());
    EXPECT_EQ(kSLWrongContent, list->ReadPStrList(&strings));
}

TEST(LoadFormatTest, PathsOfEveryForm) {
    const PathRef file(std::string("/a/b"), PathRefFormatUnix());
    Path path = nullptr, expected = new PathRef(file);
    // The first call, without a buffer, just tells the size; the second writes into the string
    // that was made for it.
    std::string flat(size_t(FFlattenPath(expected, nullptr)), 0);
    FFlattenPath(expected, reinterpret_cast<uint8_t*>(flat.data()));
    // The values are a path, the null path and one that must be refused: in binary for a byte too
    // many after the path, in text for a word in brackets that isn't NULL. The bad one comes last,
    // as the test doesn't leave that element again.
    const Sample samples[] = {{kBinary2, HeapStream().Value(5, flat).Value(5, "").Value(5, flat + "x").Bytes()},
                              {kVerboseText, "(five = (4)%2Fa%2Fb ) (five = [NULL]) (five = [no])"}};
    for (const Sample& sample : samples) {
        SCOPED_TRACE(sample.form);
        Stream in(sample.bytes, sample.form);
        ASSERT_EQ(5, in.Begin());
        EXPECT_EQ(kSLDone, in->ReadPath(&path));
        EXPECT_TRUE(FPathsEqual(expected, path));
        EXPECT_EQ(kSLDone, in->EndObject(kFields[0]));
        ASSERT_EQ(5, in.Begin());
        EXPECT_EQ(kSLDone, in->ReadPath(&path));
        EXPECT_EQ(nullptr, path);
        EXPECT_EQ(kSLDone, in->EndObject(kFields[0]));
        ASSERT_EQ(5, in.Begin());
        EXPECT_EQ(kSLWrongContent, in->ReadPath(&path));
    }
    FDestroyPath(&expected);
}

TEST(LoadFormatTest, TheNewestFormHasDifferencesAndASideStream) {
    // Three elements with the attribute that stands for the next UID.
    Stream next("\x14\x24\1\xF8\x14\x24\1\xF8\x14\x24\1\xF8"s, kBinary3, kUIDsAsDeltas);
    // The attribute 0xF8 has no value after it. The reader itself counts, beginning with 1, so the
    // elements have to be read in their order.
    for (int32_t expected = 1; expected <= 3; expected++) {
        int32_t uid = 0;
        ASSERT_EQ(5, next.Begin());
        EXPECT_EQ(kSLDone, next->ReadReferenceUID(&uid));
        EXPECT_EQ(expected, uid);
        EXPECT_EQ(kSLDone, next->EndObject(kFields[0]));
    }
    // With this flag the last two numbers are height and width: 10 + 5 is 15 for the bottom, and
    // 20 + 7 is 27 for the right.
    Stream sizes(HeapStream().Shorts(5, {10, 20, 5, 7}).Bytes(), kBinary3, kRectsHaveSizes);
    Rect r = {};
    ASSERT_EQ(5, sizes.Begin());
    EXPECT_EQ(kSLDone, sizes->ReadRect(&r));
    EXPECT_TRUE(r.bottom == 15 && r.right == 27);

    // The element has no payload. The rectangle's 8 bytes lie behind the elements, and the last
    // four bytes of the stream give the length of that part.
    Stream aside("\x04\x24"s + "\0\1\0\2\0\3\0\4"s + "\0\0\0\x08"s, kBinary3, kRectsAside);
    ASSERT_EQ(5, aside.Begin());
    // The elements are used up here, but the stream isn't at its end until the rectangle has been
    // fetched too.
    EXPECT_FALSE(aside->AtEnd());
    EXPECT_EQ(kSLDone, aside->ReadRect(&r));
    EXPECT_TRUE(r.top == 1 && r.right == 4);
    EXPECT_TRUE(aside->AtEnd());
    // The last four bytes ask for 9, and there are 6 in all, so no reader is made.
    EXPECT_FALSE(Stream("\x04\x24\0\0\0\x09"s, kBinary3, kRectsAside));  // longer than all there is
}

TEST(LoadFormatTest, RefusesDamagedStreams) {
    // Begin gives -100 minus the error. Most of these are cut short in some way and give 2; a size
    // code that doesn't exist gives 1, and an end that belongs to another element gives 5. The two
    // huge counts must be compared with the bytes that are left before anything is done with them.
    const struct {
        const char* what;
        std::string bytes;
        int32_t begin;
    } cases[] = {
        {"nothing", "", -102},
        {"cut in a tag", "\x44", -102},
        {"cut in a payload", "\x44\x24\1"s, -102},
        {"no such size", "\xA4\x24"s, -101},
        {"more attributes than bytes", "\x14\x24\xFE\xFF\xFF\xFF\xFF\xFD"s, -102},
        {"more payload than bytes", "\xC4\x24\xFE\xFF\xFF\xFF\xF0"s, -102},
        {"unknown, and never ends", HeapStream().Open(77).Int(5, 1).Bytes(), -102},
        {"unknown, and another one ends", HeapStream().Open(77).Close(78).Bytes(), -105},
    };
    DebugCapture messages;
    for (const auto& c : cases) EXPECT_EQ(c.begin, Stream(c.bytes).Begin()) << c.what;
    // With one element left open the error is 2, for the end of the data. Here it is 1, so the
    // reader gives up at some depth before it gets to the end, and 100000 levels don't use up the
    // stack.
    std::string deep;
    for (int i = 0; i < 100000; i++) deep += HeapStream().Open(77).Bytes();
    EXPECT_EQ(-101, Stream(deep).Begin());
    // The count of an array is not compared with what follows, so 30000 is accepted though no
    // element comes. A negative one is refused.
    for (const int32_t elements : {30000, -1}) {  // most may be missing
        Stream array(HeapStream().Array(5, elements).Bytes());
        int32_t count = 0;
        ASSERT_EQ(5, array.Begin());
        EXPECT_EQ(elements < 0 ? kSLWrongContent : kSLDone, array->BeginArray(&count));
    }
    // Numbers that stand for no form give no reader.
    EXPECT_FALSE(Stream("", 0));
    EXPECT_FALSE(Stream("", 6));
}

TEST(ObjectLoadersTest, ElementsGoWhereTheirIndexSays) {
    struct Loader final : IGenericArrayLoader {
        // Assigning anew clears what the stream before has left, as one loader serves for three
        // streams here.
        SaveLoadErr SetSize(int32_t count) override { return values.assign(size_t(count), 0), kSLDone; }
        // There is no check of the index here: a loader relies on Load to pass none outside the
        // size that it gave to SetSize.
        SaveLoadErr LoadElement(LoadFormat& reader, int32_t index) override {
            return reader.ReadInt32(&values[size_t(index)]);
        }
        std::vector<int32_t> values;
    } loader;
    Stream in("\x10\x24\1\xFB\0\4"s +                        // 4 elements
              "\x34\x19\1\xFA\0\2\x09"s + "\x24\x19\x08"s +  // index 2 is 9, and the next one 8
              HeapStream().Close(5).Bytes());
    ASSERT_EQ(5, in.Begin());
    EXPECT_EQ(kSLDone, loader.Load(*in));
    // Elements 0 and 1 are missing in the stream and keep the zero from SetSize. The one without
    // an index goes to the place after the last, 2 + 1.
    EXPECT_EQ((std::vector<int32_t>{0, 0, 9, 8}), loader.values);
    EXPECT_EQ(kSLDone, in->EndObject(kFields[0]));

    // Index 2 is just past an array of 2. Load has to refuse it before LoadElement writes there.
    Stream beyond("\x10\x24\1\xFB\0\2"s + "\x34\x19\1\xFA\0\2\x09"s + HeapStream().Close(5).Bytes());
    ASSERT_EQ(5, beyond.Begin());
    EXPECT_EQ(kSLWrongContent, loader.Load(*beyond));

    // In the oldest form the bytes of a value may look like an index, as those of the colour 0x00FA01 do.
    Stream old("\5\0\xFC\4\0\0\0\2"s + "\xFA\4\0\0\xFA\1"s + "\xFA\4\0\0\0\7"s + "\xFC\0"s, kLegacyBinary);
    ASSERT_EQ(5, old.Begin());
    EXPECT_EQ(kSLDone, loader.Load(*old));
    EXPECT_EQ((std::vector<int32_t>{0xFA01, 7}), loader.values);
}

TEST(ObjectLoadersTest, ArraysOfSeveralDimensions) {
    struct Loader final : IGenericMultiDimArrayLoader {
        SaveLoadErr AllocateArray(int32_t dimensions, const int32_t* s, int32_t count) override {
            sizes.assign(s, s + dimensions);
            values.assign(size_t(count), 0);
            return kSLDone;
        }
        // The flat index runs through the last dimension fastest. The indices made from it are
        // kept, so after the load they are those of the last element.
        SaveLoadErr LoadElement(LoadFormat& reader, int32_t flatIndex) override {
            GetIndices(flatIndex, last);
            return reader.ReadInt32(&values[size_t(flatIndex)]);
        }
        std::vector<int32_t> sizes, values;
        int32_t last[kMaxDimensions];
    } loader;
    // Sizes of 2 and 3 need 6 elements, so 5 are refused. The good load comes first, because the
    // checks after the loop also show that the refused one has left the loader's arrays untouched.
    for (const int32_t elements : {6, 5}) {
        HeapStream out;
        // Tag 0 holds the list of sizes and tag 1 the elements; -6 is the tag of an element in
        // either array.
        out.Open(5, {{kClassAttribute, 0}}).Array(0, 2).Int(-6, 2).Int(-6, 3).Close(0).Array(1, elements);
        for (int32_t i = 0; i < elements; i++) out.Int(-6, i * 10);
        Stream in(out.Close(1).Close(5).Bytes());
        ASSERT_EQ(5, in.Begin());
        ASSERT_EQ(elements == 6 ? kSLDone : kSLWrongContent, loader.Load(*in));
    }
    EXPECT_EQ((std::vector<int32_t>{2, 3}), loader.sizes);
    EXPECT_EQ((std::vector<int32_t>{0, 10, 20, 30, 40, 50}), loader.values);
    // The last flat index is 5, which is row 1 and column 2, as 1 * 3 + 2 is 5.
    EXPECT_EQ(1, loader.last[0]);
    EXPECT_EQ(2, loader.last[1]);
}

// Reads whatever comes as anything.
void Walk(LoadFormat& in, FuzzRandom& random, int32_t depth, int32_t* steps) {
    const SLTag* tag;
    while (++*steps < 200) {
        // An unknown element has already been passed, so the walk goes on. After any other error
        // the place in the stream means nothing, and at an end tag the caller of this level has to
        // close it.
        if (const SaveLoadErr err = in.BeginObjectInTable(kFields, &tag); err == kSLNotFound)
            continue;
        else if (err || tag->id == kEndTag)
            return;
        int32_t number = 0, size = 0;
        int64_t wide;
        long double real;
        bool is = false;
        uint32_t color;
        uint8_t text[256], pattern[8];
        Rect32 rect;
        CPStrHandle list = nullptr;
        LongText string;
        Path path = nullptr;
        const SLTag* heapClass = nullptr;
        SaveLoadErr err = kSLDone;
        // The read is chosen without regard to what the element holds, since a reader must refuse
        // content that doesn't fit. The numbers 14 and 15 have no case of their own and go to
        // objects and references.
        switch (random() % 16) {
            case 0:
                err = in.ReadInt32(&number);
                break;
            case 1:
                err = in.ReadInt64(&wide);
                break;
            case 2:
                err = in.ReadFloatExt(&real);
                break;
            case 3:
                err = in.ReadBool(&is);
                break;
            case 4:
                err = in.ReadColor(&color);
                break;
            case 5:
                err = in.ReadPStr(text);
                break;
            case 6:
                err = in.ReadStr31(text);
                break;
            case 7:
                err = in.ReadPattern(pattern);
                break;
            case 8:
                err = in.ReadLongRect(&rect);
                break;
            case 9:
                err = in.ReadPStrList(&list);
                break;
            case 10:
                err = in.ReadLStr(string.Var());
                break;
            case 11:
                err = in.ReadPath(&path);
                break;
            case 12:
                if ((err = in.ReadDataSize(&size)) || size < 0) break;
                // The size comes from the damaged stream and is used to allocate memory here, so
                // the reader must not report more than the stream could hold.
                ASSERT_GT(1 << 20, size) << "more than there is";
                // One byte more than needed, so that there is a buffer even for size 0. It lives
                // until the call has returned.
                err = in.ReadBytes(size, std::vector<uint8_t>(size_t(size) + 1).data());
                break;
            case 13:
                if ((err = in.BeginArray(&number))) break;
                // Below the fifth level the body isn't read. The call that ends it then comes too
                // early, which the reader must cope with as well.
                if (depth < 5) Walk(in, random, depth + 1, steps);
                err = in.EndArray();
                break;
            default:
                if ((err = in.IsReference(&is))) break;
                if (is) {
                    err = in.ReadReferenceUID(&number);
                } else if (!(err = in.GetClassAndUID(kClasses, &heapClass, &number))) {
                    if (depth < 5) Walk(in, random, depth + 1, steps);
                    err = in.EndObjectBody();
                }
        }
        // Both start as null and are freed here whatever was read, also when the read failed.
        DSDisposeHandle(reinterpret_cast<UHandle>(list));
        FDestroyPath(&path);
        // An element whose read failed can't be ended in the usual way and is skipped. If neither
        // works, there is no next element to go to.
        if (err ? in.SkipObject(*tag) : in.EndObject(*tag)) return;
    }
}

TEST(LoadFormatTest, FuzzedStreamsOfEveryForm) {
    const std::string binary = HeapStream()
                                   .Object(5, 12, 7)
                                   .Int(6, 9)
                                   .Value(5, "abc\0"s)
                                   .Close(5)
                                   .Reference(6, 8)
                                   .Array(5, 2)
                                   .Int(6, 1)
                                   .Close(5)
                                   .Bytes();
    const Sample samples[] = {
        {kBinary2, binary},
        {kBinary3, binary},
        {kLegacyBinary, "\x05\0\xFD\4\xFE\x0C\xFD\x07\x06\4\0\0\0\x09\xFD\0"s + "\x06\0\xFB\4\0\0\0\x08"s +
                            "\x05\0\xFC\4\0\0\0\0\xFC\0"s},
        {kVerboseText,
         "(five = {(class=\"thing\" uid=\"7\") (six = 9) (five = (4)%2Fa%2Fb ) } ) (six = \\8\\) (five = [ 2 ] (six = "
         "(1, 2, 3, 4)))"},
        {kXMLHeap,
         "<five class=\"thing\" uid=\"7\"><six>9</six><five>(1, 2, 3, 4)</five></five><six uid=\"8\"/><five "
         "elements=\"2\"><SL__arrayElement index=\"1\">&quot;a&#65;&quot;</SL__arrayElement></five>"}};
    Fuzz(6000, [&](FuzzRandom& random) {
        // Text forms are rearranged at their brackets, quotes and blanks, which leaves more of
        // them readable than changed bytes would. Binary ones get damaged bytes.
        const Sample& sample = samples[random() % std::size(samples)];
        const std::string bytes =
            IsTextHeapFormat(sample.form) ? Rearranged(sample.bytes, "<(\" ", random) : Damaged(sample.bytes, random);
        // The flags matter for the newest form, so it gets random ones below 64. With some of them
        // the reader may refuse the stream at once, and then there is nothing to walk.
        Stream in(bytes, sample.form, sample.form == kBinary3 ? random() % 64 : 0);
        int32_t steps = 0;
        if (in) Walk(*in, random, 0, &steps);
    });
}

}  // namespace
