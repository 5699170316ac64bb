/*
 * Tests how elements get from a writer to a reader, first through the converters alone and then
 * through whole streams within one process. The converter tests flatten a type, ask the factory
 * for a converter by format number and move values into a StreamBuffer or a ring and back. The
 * stream tests create two endpoints, connect the writer to the reader's URL and then transfer by
 * refnum, so the order is open, connect, transfer, close. Types are passed as indexes into the
 * fixture's type map, and the outcome of the latest transfer stays in fixture fields that the next
 * one overwrites.
 */
#include <cstring>

#include "ConfigFixture.h"
#include "Texts.h"
#include "data/StartWaveforms.h"
#include "events/ProgramEvents.h"
#include "execsupp/RefObjList.h"
#include "execsys/DSHeader.h"
#include "mgcore/OccurrenceManager.h"
#include "mgcore/ThThread.h"
#include "objmgr/SessionKinds.h"
#include "objmgr/Sessions.h"
#include "qxrt/DynamicVariables.h"
#include "qxrt/Sessions.h"
#include "tdcore/FlexData.h"
#include "tdcore/QXDataPtr.h"
#include "tdcore/QxVariant.h"
#include "tdcore/Slices.h"
#include "tdcore/TDArray.h"
#include "tdcore/TDCluster.h"
#include "tdcore/TDNumeric.h"
#include "tdcore/TDRefnumImp.h"
#include "tdcore/Values.h"
#include "typedesc/DSTM.h"
#include "variable/StreamConverters.h"
#include "variable/VariableManager.h"
#include "variable/dynamic/StreamBuffer.h"
#include "variable/dynamic/Streams.h"

namespace {

using namespace zd::variable;
using namespace zd::variable::dynamic;
using namespace zd::nwstreams;

using Buffer = StreamBuffer<std::string>;

// Plays back stored buffers, so that what a converter wrote, or what a test made up, can be read
// as several elements in a row.
class Sequence final : public ReadingSequence {
public:
    // Hands out a pointer into the vector without comparing with its size, so a reader may take at
    // most Count() buffers before it calls Rewind.
    ElementBuffer* Next() override { return &buffers[at++]; }
    void Rewind() override { at = 0; }
    uint32_t Count() const override { return static_cast<uint32_t>(buffers.size()); }
    std::vector<Buffer> buffers;
    size_t at = 0;
};

class StreamConvertersTest : public testing::Test {
protected:
    struct Release {
        void operator()(IDataConverter* converter) const { converter->Release(); }
    };
    using Converter = std::unique_ptr<IDataConverter, Release>;
    // Flattens the type, since the factory takes it as bytes. The code of the creation goes to
    // m_result and the number of formats that suit the type to m_formats, both replaced by the
    // next call. When no converter was made the returned pointer is empty, and its deleter then
    // isn't run.
    Converter Make(const TDImpPtr& type, uint8_t format) {
        CZDLBlob flat;
        EXPECT_EQ(0, FlattenToVIFlexData(&flat, type, nullptr, true, false, true));
        IDataConverter* made = nullptr;
        m_result = GetDataConverterFactory()->CreateConverter(format, flat.GetData(),
                                                              static_cast<uint32_t>(flat.GetLength()), &made);
        // Three places are enough for the largest count that these tests expect, that of an array
        // of booleans.
        uint8_t formats[3];
        m_formats = 0;
        GetDataConverterFactory()->GetSupportedFormats(flat.GetData(), static_cast<uint32_t>(flat.GetLength()), formats,
                                                       &m_formats);
        return Converter(made);
    }
    MgErr m_result = 0;
    uint32_t m_formats = 0;
    StartTypes m_types;
    StartWaveforms m_waveforms;
};

// Format 2 puts the highest byte first and format 3 the lowest, so 0x01020304 becomes 1 2 3 4 or 4
// 3 2 1.
TEST_F(StreamConvertersTest, PlainNumbersAreBytesInEitherOrder) {
    const int32_t number = 0x01020304;
    for (const uint8_t format : {2, 3}) {
        const Converter converter = Make(GetInt32TDR(), format);
        Buffer buffer;
        int32_t back = 0;
        ASSERT_EQ(0, converter->SerializeElement(&number, &buffer));
        EXPECT_EQ(format == 2 ? "\1\2\3\4" : "\4\3\2\1", buffer.bytes);
        EXPECT_EQ(0, converter->DeserializeElement(&buffer, &back));
        EXPECT_EQ(number, back);
        // With one of its four bytes gone the number must be refused, not filled up from
        // somewhere.
        buffer.bytes.pop_back();
        EXPECT_NE(0, converter->DeserializeElement(&buffer, &back));

        Value many(GetInt32ArrayTDR()), read(GetInt32ArrayTDR());
        auto* const array = static_cast<UHandle*>(many.Data());
        ASSERT_EQ(0, SetArraySizeFromTDPtr(GetInt32ArrayTDR(), array, 3));
        // The count stands in front of the elements in an array's block, so the leading 3 and the
        // three numbers can be copied in one go.
        const int32_t content[] = {3, 10, 20, 30};
        std::memcpy(**array, content, sizeof content);
        uint8_t ring[16] = {};
        // Writing begins at byte 12 of 16, so 10 takes bytes 12 to 15, then the ring wraps and 20
        // takes 0 to 3 and 30 takes 4 to 7. The byte that holds 30 is therefore at 7 with the
        // highest byte first and at 4 otherwise.
        EXPECT_EQ(0, converter->SerializeElementsToRing(3, array, ring + 12, ring, ring + 16));
        EXPECT_EQ(30, ring[format == 2 ? 7 : 4]);
        EXPECT_EQ(0, converter->DeserializeElementsFromRing(3, ring + 12, ring, ring + 16,
                                                            static_cast<UHandle*>(read.Data())));
        EXPECT_EQ(0, std::memcmp(**static_cast<UHandle*>(read.Data()), content, sizeof content));
    }
    // Texts have no plain form of fixed size: format 2 is refused for them, and a single format
    // remains.
    Make(GetStringTDR(), 2);
    EXPECT_EQ(42, m_result);
    EXPECT_EQ(1u, m_formats);
    Make(MakeArrayTD(1, GetBooleanTDR()), 3);
    EXPECT_EQ(3u, m_formats);
    // A number that isn't a format at all gives the same code as a format that doesn't suit the
    // type.
    Make(GetInt32TDR(), 4);
    EXPECT_EQ(42, m_result);
}

// Arrays of numbers begin with a length of four bytes that counts itself, too. Three numbers of
// two bytes give 4 + 6 = 10, or 0x0A, and four give 12, or 0x0C.
TEST_F(StreamConvertersTest, LengthsOfArraysAreChecked) {
    const Converter converter = Make(MakeArrayTD(1, GetInt16TDR()), 2);
    Value read(GetInt16ArrayTDR()), rows(MakeArrayTD(2, GetInt16TDR()));
    Buffer three, four;
    // The sizes are given explicitly, because the literals contain zero bytes at which std::string
    // would otherwise stop.
    three.bytes = std::string("\0\0\0\x0A\0\1\0\2\0\3", 10);
    four.bytes = std::string("\0\0\0\x0C\0\1\0\2\0\3\0\4", 12);
    EXPECT_EQ(0, converter->DeserializeElement(&three, read.Data()));
    EXPECT_EQ(3, *reinterpret_cast<int32_t*>(**static_cast<UHandle*>(read.Data())));
    Sequence sequence;
    sequence.buffers = {three, four};
    // Several elements become the rows of one array of two dimensions, which can't hold a row of
    // three next to a row of four.
    EXPECT_EQ(-314007, converter->DeserializeElements(&sequence, static_cast<UHandle*>(rows.Data())));
    Buffer none;
    // A length of 4 covers just the length itself, so this is an empty array. Two of them still
    // count as two rows.
    none.bytes = std::string("\0\0\0\4", 4);
    sequence = {};
    sequence.buffers = {none, none};
    EXPECT_EQ(0, converter->DeserializeElements(&sequence, static_cast<UHandle*>(rows.Data())));
    EXPECT_EQ(2, *reinterpret_cast<int32_t*>(**static_cast<UHandle*>(rows.Data())));
    // 3 is less than the length field itself, 11 leaves 7 bytes, which isn't a whole number of
    // elements and is more than there is, and the last is far beyond the buffer.
    for (const char* const length : {"\0\0\0\3", "\0\0\0\x0B", "\xFF\xFF\xFF\xFF"}) {
        std::memcpy(three.bytes.data(), length, 4);
        EXPECT_EQ(2, converter->DeserializeElement(&three, read.Data()));
    }
}

TEST_F(StreamConvertersTest, RowsOfTextsGoThroughAndBack) {
    const TDImpPtr texts = MakeArrayTD(1, GetStringTDR()), table = MakeArrayTD(2, GetStringTDR());
    const Converter converter = Make(texts, 1);
    Value written(table), read(table);
    auto* const array = static_cast<UHandle*>(written.Data());
    // Makes room for 4 elements first. The two sizes written below then divide them into 2 rows of
    // 2, which leaves the total unchanged.
    ASSERT_EQ(0, SetArraySizeFromTDPtr(table, array, 4));
    const int32_t sizes[] = {2, 2};
    std::memcpy(**array, sizes, sizeof sizes);
    auto* const elements = reinterpret_cast<LStrHandle*>(ArrayElts(table, *array));
    // The swap gives the new text to the array and the array's former handle to the temporary, so
    // neither is copied. The texts have 0 to 3 letters, which puts an empty one into the first
    // row.
    for (int32_t i = 0; i < 4; i++) std::swap(elements[i], *LongText(std::string(static_cast<size_t>(i), 'x')).Var());

    class Written final : public WritingSequence {
    public:
        // The same buffer is lent out for each row, so Commit has to copy it before the next row
        // is written over it.
        ElementBuffer* Next() override { return &m_next; }
        void Commit() override { done.push_back(m_next); }
        std::vector<Buffer> done;

    private:
        Buffer m_next;
    } out;
    // Two elements are written from four texts, as an element of this converter is a whole row.
    ASSERT_EQ(0, converter->SerializeElements(2, array, &out));
    Sequence in;
    in.buffers = out.done;
    ASSERT_EQ(0, converter->DeserializeElements(&in, static_cast<UHandle*>(read.Data())));
    const UHandle back = *static_cast<UHandle*>(read.Data());
    EXPECT_EQ(0, std::memcmp(*back, sizes, sizeof sizes));
    EXPECT_EQ(std::string(3, 'x'), StrOf(reinterpret_cast<LStrHandle*>(ArrayElts(table, back))[3]));
    // Any bytes.
    for (size_t i = 0; i < out.done[1].bytes.size(); i++) {
        for (const char byte : {'\0', '\x7F', '\xFF'}) {
            // Each byte of the second row is replaced in turn, and then the row is cut off just
            // before that byte. Results aren't compared, because a changed letter still makes a
            // valid row; what counts is that reading returns and that the row can be disposed of
            // afterwards.
            Buffer bad = out.done[1];
            bad.bytes[i] = byte;
            Value row(texts);
            converter->DeserializeElement(&bad, row.Data());
            bad.bytes.resize(i);
            converter->DeserializeElement(&bad, row.Data());
        }
    }
}

class NetworkStreamThreadTest : public ConfigTest {
protected:
    // Services are acquired before the types are registered and are released in reverse order by
    // the destructor.
    NetworkStreamThreadTest() {
        MGSetAppPath((std::filesystem::read_symlink("/proc/self/exe").parent_path() / "tests/qxrt").c_str());
        EXPECT_EQ(0, GetThThreadService()->Acquire());
        EXPECT_EQ(0, GetOccurrenceManagerService()->Acquire());
        EXPECT_EQ(0, GetVariableService()->Acquire());
        uint32_t index;
        // The order matters: the tests pass 0 for the element and 1 for the array of elements, and
        // the index that AddTD returns is ignored here.
        for (const TDImpPtr& type : {m_element, MakeArrayTD(1, m_element)}) EXPECT_EQ(0, m_map.AddTD(type, 0, &index));
        // The header is placed on a multiple of 64, which operator new needn't deliver. The 64
        // spare bytes let std::align move it up and still fit. make_unique zeroes the block, so
        // the fields of the header that aren't set here are zero.
        m_program = std::make_unique<uint8_t[]>(sizeof(DSHeader) + 64);
        void* place = m_program.get();
        size_t room = sizeof(DSHeader) + 64;
        m_header = static_cast<DSHeader*>(std::align(64, sizeof(DSHeader), place, room));
        m_header->typeMap = &m_map;
    }
    ~NetworkStreamThreadTest() override {
        GetVariableService()->Release();
        GetOccurrenceManagerService()->Release();
        GetThThreadService()->Release();
        MGSetAppPath(nullptr);
    }
    // Creates the endpoint, has its URL resolved and opens the resolved one; the low 32 bits of
    // the refnum are what the other calls take. Writers in these tests pass 0 as readerSize, and
    // readers pass 0 as writerSize.
    uint32_t Open(const char* url, uint32_t readerSize, uint32_t writerSize, uint32_t type = 0) {
        LongText text(url), leaf, resolved;
        uint32_t failed = 0, isRemote = 7;
        uint64_t refnum = 0;
        EXPECT_EQ(0, NetworkStreamCreateEndpoint(text.Var(), m_header, type, 0, 0, 0, 0, readerSize, writerSize, 0, 0,
                                                 &failed));
        EXPECT_EQ(0, zd_variable_dynamic_DataExchange_TagLeafClassForTag(text.Var(), "", nullptr, leaf.Var(),
                                                                         resolved.Var(), &isRemote, nullptr, nullptr));
        EXPECT_EQ("NetworkStream", leaf.Str());
        EXPECT_EQ(0, zd_variable_dynamic_DataExchange_TagOpen(nullptr, nullptr, resolved.Get(), &refnum));
        return static_cast<uint32_t>(refnum);
    }
    // A full stream isn't an error: the result is 0 then and m_timedOut is 1. Callers therefore
    // have to look at both.
    MgErr Write(uint32_t refnum, void* value, uint32_t type = 0) {
        m_failed = 0;
        return SharedVariableDynamicWriteElements(0, &refnum, m_header, type, 0, value, &m_timedOut, &m_mustWait,
                                                  &m_wait, &m_failed, nullptr);
    }
    MgErr Read(uint32_t refnum, void* value, uint32_t type = 0) {
        // Cleared so that a count left by an earlier call can't be taken for this one's.
        m_failed = 0;
        return SharedVariableDynamicReadElements(0, &refnum, m_header, type, 0, 0, value, nullptr, &m_timedOut,
                                                 &m_mustWait, &m_wait, &m_failed, nullptr);
    }

    // Members are constructed in the order of declaration, so the standard types are there before
    // m_element is built from them.
    StartTypes m_types;
    StartWaveforms m_waveforms;
    const TDImpPtr m_element = (MakeClusterTD() << GetStringTDR() << GetNumericRepresentationTD()).Canonical();
    DSTM m_map;
    std::unique_ptr<uint8_t[]> m_program;
    // Points into m_program, which owns the memory.
    DSHeader* m_header;
    uint8_t m_timedOut = 0, m_mustWait = 0;
    uint32_t m_wait = 0, m_failed = 0;
};

TEST_F(NetworkStreamThreadTest, AReaderGetsWholeWhatAWriterSends) {
    // Values of type m_element are read and written through this struct, so its fields must keep
    // the order and sizes of that cluster.
    struct Record {
        LStrHandle text;
        int32_t number;
    };
    // Each end has room for 2 elements, so 4 fit between the writer and the reader as long as
    // nobody reads.
    const uint32_t writer = Open("zd.dex:/Out", 0, 2), reader = Open("zd.dex:/In", 2, 0);
    const LongText other("zd.dex:/In");
    const LStrHandle otherURL = other.Get();
    uint32_t failed = 0, occurrence = 0;
    uint8_t mustWait = 0;
    // Nobody has connected yet, so the reader is told to wait.
    EXPECT_EQ(0, NetworkStreamIsLinked(reader, &occurrence, &mustWait, 0, 0, &failed));
    EXPECT_EQ(1, mustWait);
    EXPECT_EQ(0, NetworkStreamConnect(&writer, m_header, &otherURL, &failed));
    EXPECT_EQ(0u, failed);

    Value sent(m_element), got(m_element);
    auto& out = *static_cast<Record*>(sent.Data());
    auto& in = *static_cast<Record*>(got.Data());
    EXPECT_EQ(0, Read(reader, &in));
    EXPECT_EQ(1, m_timedOut);  // nothing yet
    EXPECT_NE(0u, m_wait);
    std::swap(out.text, *LongText("first").Var());
    // Numbers 1 to 4 fill both ends. The loop leaves out.number at 5, and the write after it finds
    // no room, so 5 isn't in the stream yet.
    for (out.number = 1; out.number <= 4; out.number++) EXPECT_EQ(0, Write(writer, &out));
    EXPECT_EQ(0, Write(writer, &out));
    EXPECT_EQ(1, m_timedOut);  // no room
    EXPECT_EQ(0, Read(reader, &in));
    EXPECT_EQ(0, m_timedOut);
    EXPECT_EQ("first", StrOf(in.text));
    EXPECT_EQ(1, in.number);

    // Two at a time.
    Value many(MakeArrayTD(1, m_element));
    const int32_t two = 2;
    // Takes 2 and 3, so the second element of the array has number 3 and number 4 stays behind.
    EXPECT_EQ(0, NetworkStreamReadMany(0, &two, &reader, m_header, 1, 0, 0, many.Data(), 0, &m_timedOut, &m_mustWait,
                                       &m_wait, &m_failed));
    const UHandle array = *static_cast<UHandle*>(many.Data());
    ASSERT_NE(nullptr, array);
    EXPECT_EQ(2, *reinterpret_cast<int32_t*>(*array));
    EXPECT_EQ(3, reinterpret_cast<Record*>(ArrayElts(MakeArrayTD(1, m_element), array))[1].number);
    uint64_t count = 0;
    // One element was read alone and two together, which makes 3.
    EXPECT_EQ(0, zd_variable_dynamic_VariableObject_TagGet(reader, 30, &count));
    EXPECT_EQ(3u, count);
    uint8_t readable = 0;
    EXPECT_EQ(0, zd_variable_dynamic_VariableObject_TagGet(reader, 14, &readable));
    EXPECT_EQ(1, readable);
    // The stream goes one way, so writing at the reader's end is refused.
    EXPECT_EQ(-314352, Write(reader, &out));

    // A part of an array, as compiled code hands it over. It begins behind the first element.
    uint32_t view = 0;
    ASSERT_EQ(0, m_map.AddTD(GetSliceTDR(MakeArrayTD(1, m_element)), 0, &view));
    SliceRec part;
    MakeSliceFromHandle(MakeArrayTD(1, m_element), &part, array);
    // The array holds 2 and 3. Moving on by one stride and cutting the size to 1 leaves a view of
    // the element with number 3, without a copy.
    part.data += part.dims[0].stride;
    part.dims[0].size = 1;
    EXPECT_EQ(
        0, NetworkStreamWriteMany(0, &writer, m_header, view, 0, &part, &m_timedOut, &m_mustWait, &m_wait, &m_failed));
    // Number 4 was still waiting and comes first, then the 3 that was sent through the view.
    EXPECT_EQ(0, Read(reader, &in));
    EXPECT_EQ(4, in.number);
    EXPECT_EQ(0, Read(reader, &in));
    EXPECT_EQ(3, in.number);
    EXPECT_EQ("first", StrOf(in.text));
    EXPECT_EQ(0, Write(writer, &out));

    // The reader learns that the writer has ended, once it has read everything, however often that was opened.
    constexpr uint32_t kOpen = 23779;
    constexpr uint8_t kOnlyWrites[] = {2, 1};
    uint32_t timeoutMs = 0;
    EXPECT_EQ(
        0, SharedVariableDynamicOpen(kOpen, &writer, m_header, 0, 0, kOnlyWrites, 0, &occurrence, &timeoutMs, &failed));
    // The writer has been opened twice by now, but this one close ends it. Number 5 was written
    // before and must still arrive.
    EXPECT_EQ(0, zd_variable_dynamic_VariableObject_TagClose(writer));
    EXPECT_EQ(0, Read(reader, &in));
    EXPECT_EQ(out.number, in.number);
    EXPECT_EQ(-314340, Read(reader, &in));
    EXPECT_EQ(1u, m_failed);
    // A failed read must not leave the former text behind. A null handle and a text of length 0
    // both mean empty.
    EXPECT_TRUE(!in.text || !(*in.text)->cnt);
    EXPECT_EQ(0, zd_variable_dynamic_VariableObject_TagClose(reader));
    // After the close the refnum itself is unknown, which is another code than that for an ended
    // writer.
    EXPECT_EQ(1055, Read(reader, &in));
}

// Compiled code writes into that room without asking.
TEST_F(NetworkStreamThreadTest, ArraysOfLimitedSizeKeepTheirRoom) {
    // The bound of 4 is set on a copy of the array type before Canonical is called on it, and the
    // cluster is built from the result.
    TDImpPtr four = MakeArrayTD(1, GetInt32TDR()).StrippedCopy();
    ASSERT_EQ(0, four.SetDimSize(0, 4));
    const TDImpPtr element = (MakeClusterTD() << four.Canonical()).Canonical(), two = MakeArrayTD(1, element);
    uint32_t type = 0, ofTwo = 0, failed = 0;
    ASSERT_EQ(0, m_map.AddTD(element, 0, &type));
    ASSERT_EQ(0, m_map.AddTD(two, 0, &ofTwo));
    const uint32_t writer = Open("zd.dex:/Out", 0, 3, type), reader = Open("zd.dex:/In", 3, 0, type);
    const LongText other("zd.dex:/In");
    const LStrHandle otherURL = other.Get();
    EXPECT_EQ(0, NetworkStreamConnect(&writer, m_header, &otherURL, &failed));

    QXLocalValue sent(element), got(element), many(two);
    // Two of the four possible elements are used, so that the size in use and the room differ.
    EXPECT_EQ(0, sent.Element(0).SetArraySize(2));
    sent.Element(0).Element(1).SetInt32(7);
    for (int i = 0; i < 3; i++) EXPECT_EQ(0, Write(writer, sent.data, type));
    EXPECT_EQ(0, Read(reader, got.data, type));
    const int32_t count = 2;
    EXPECT_EQ(0, NetworkStreamReadMany(0, &count, &reader, m_header, ofTwo, 0, 0, many.data, 0, &m_timedOut,
                                       &m_mustWait, &m_wait, &m_failed));
    ASSERT_EQ(2, many.ArrayElementCount());
    // One value comes from a single read and one from reading many, as both have to keep the room.
    for (const QXDataPtr& read : {QXDataPtr(got), many.Element(1)}) {
        const QXDataPtr array = read.Element(0);
        EXPECT_EQ(2, array.ArrayElementCount());
        EXPECT_EQ(7, array.Element(1).GetInt32());
        // The handle needs the count and four numbers, 5 times 4 or 20 bytes, although the array
        // holds only two.
        EXPECT_LE(5 * sizeof(int32_t), DSGetHandleSize(*static_cast<UHandle*>(array.data)));
    }
    for (const uint32_t end : {writer, reader}) EXPECT_EQ(0, zd_variable_dynamic_VariableObject_TagClose(end));
}

// A program registers for an event after 3 elements. The class and its events are defined first,
// then the writer gets a session refnum that serves as the source of the event, and last a queue
// is registered for that source.
TEST_F(NetworkStreamThreadTest, AProgramHearsHowManyElementsWereWritten) {
    EXPECT_EQ(0, GetRefObjListService()->Acquire());
    constexpr uint32_t kEveryN = 1, kNumber = 3, kLongNumber = 4;
    const TDOMIdImpPtr id = MakeSesnKindId(kRefnumUserDefinedTag, "DataExchange", "NetworkStream");
    EXPECT_EQ(0, GMDefineKindClass(id, {}));
    const GMEventField fields[] = {{kNumber, 0, nullptr},
                                   {kNumber, 0, nullptr},
                                   {kNumber, 0, nullptr},
                                   {kLongNumber, 0, nullptr},  // all events'
                                   {kNumber, 0, nullptr}};
    ASSERT_EQ(0,
              GMAddRCGenEventInfo(kRefnumUserDefinedTag, "DataExchange", "NetworkStream", 5, fields, nullptr, kEveryN));

    const uint32_t writer = Open("zd.dex:/Out", 0, 9), reader = Open("zd.dex:/In", 9, 0);
    const LongText other("zd.dex:/In");
    const LStrHandle otherURL = other.Get();
    EXPECT_EQ(0, NetworkStreamConnect(&writer, m_header, &otherURL, &m_failed));
    RefObject* refnum = nullptr;
    ASSERT_EQ(0,
              GMRegisterSesnTDR(LongText("zd.dex:/Out").Var(), writer, nullptr, &refnum, MakeCanonicalRefnumTD(id), 0));
    uint32_t queue;
    ASSERT_EQ(0, AllocEventQueue(0, &queue));
    const EventRegistration registration[] = {
        {queue, {kRefnumUserDefinedTag, 0x40000000 + kEveryN, 0, reinterpret_cast<uint64_t>(refnum)}, true}};
    ASSERT_EQ(0, ChangeEventRegistrations(registration));
    Value sent(m_element);
    EXPECT_EQ(0, Write(writer, sent.Data()));  // which opens it
    // The parameter is handed over as a pointer to a pointer to the number.
    const uint32_t n = 3, *const every = &n;
    EXPECT_EQ(0, zd_variable_dynamic_DataExchange_RegisterEvent(writer, kEveryN, 0, &every));
    EXPECT_EQ(0, zd_variable_dynamic_DataExchange_RegisterEventComplete(writer, kEveryN));
    // One element was written before the registration and two follow. The event must come with the
    // third, so elements from before the registration count.
    for (int32_t i = 0; i < 2; i++) EXPECT_EQ(0, Write(writer, sent.Data()));
    const EventD* const event = FindEventQueue(queue)->Look(true).data;
    ASSERT_NE(nullptr, event);
    // Behind the event's header stands a pointer to its data, which begins with the number of
    // elements. It is read before Done gives the event back.
    EXPECT_EQ(3, **reinterpret_cast<const int32_t* const*>(event + 1));
    FindEventQueue(queue)->Done();

    // The streams are closed while their session and the queue still exist, so an event raised by
    // closing would still find both.
    for (const uint32_t end : {writer, reader}) EXPECT_EQ(0, zd_variable_dynamic_VariableObject_TagClose(end));
    GMUnregisterSesn(refnum, {});
    DestroyEventQueue(queue);
    DisposeEventQueues();
    EXPECT_EQ(0, GetRefObjListService()->Release());
}

}  // namespace
