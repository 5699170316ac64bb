/*
 * Checks how values are written to binary files and read back, by path or through an open refnum.
 * The fixture's Write and Read work on one file, "f", and turn type texts into entries of m_map;
 * Read answers the error and the saved form of the value in one string, so a test pins down both.
 * The tests go through element counts, byte orders, files that end too soon, packed booleans and
 * reading in place. Others fill a small disk, use the older saved form, or read random bytes.
 */
#include "execsupp/FileBinary.h"

#include "DebugCapture.h"
#include "Fuzz.h"
#include "UDClass/MadeClasses.h"
#include "data/StartWaveforms.h"
#include "execsupp/Files.h"
#include "qxrt/TypedData.h"
#include "tdcore/TDArray.h"
#include "tdcore/TDCollection.h"
#include "tdcore/TDString.h"
#include "tdcore/TDSubString.h"

using namespace std::string_literals;

namespace {

class FileBinary : public FileRoutines {
protected:
    // The 1 goes with a path, where an open refnum takes 0. As no refnum is asked for, the file
    // does not stay open after the call.
    MgErr Write(const char* type, const void* data, uint32_t options, uint16_t order) {
        return FPWriteBinary(AsFile(At("f")), 1, data, &m_map, Type(type), nullptr, options, order);
    }
    // count: null for one value. Answers "error: saved form of what was read".
    std::string Read(const char* type, const char* element, const int32_t* count, uint32_t nDims, uint16_t order = 0,
                     uint32_t options = 0) {
        // The value is appended even after an error, because what a failed read leaves behind is
        // part of the expected result. A missing count or element type is passed as -1.
        Value value(TypeFromText(type));
        const int32_t countType = count ? static_cast<int32_t>(Type(nDims > 1 ? "cluster { i32, i32 }" : "i32")) : -1;
        const MgErr err =
            FPReadBinary(AsFile(At("f")), 1, nullptr, count, value.Data(), &m_map, countType,
                         element ? static_cast<int32_t>(Type(element)) : -1, Type(type), order, options, nullptr);
        return std::to_string(err) + ": " + Saved(value.Type(), value.Data());
    }
};

// Programs call their methods whatever has happened to the file.
TEST_F(FileBinary, ObjectsThatCannotBeReadHaveTheDefaultsOfTheirClass) {
    const StartClasses classes;
    MadeClass pump("Pump.qxclass", {.data = TypeFromText("cluster { i32 }")}), fan("Fan.qxclass", {});
    const uint32_t type = AddType(m_map, pump->InstanceTD());
    const Inst other(*fan);
    // A well-formed file, but of the wrong class: it reaches a later check than the missing file
    // does, and gives another error.
    const std::string saved = Saved(fan->InstanceTD(), &other.value);
    m_folder.Write("fan", saved);
    Inst value(*pump);
    for (const auto& [file, err] : {std::pair("missing", 7), std::pair("fan", 1400)}) {
        // Set again before each read, so that an object left untouched would not pass for the
        // default one.
        value.At<int32_t>(0) = 7;
        EXPECT_EQ(err, FPReadBinary(AsFile(At(file)), 1, nullptr, nullptr, &value, &m_map, -1,
                                    static_cast<int32_t>(type), type, 0, 0, nullptr));
        EXPECT_EQ(pump->DefaultInst(), value.value);
    }
    value.At<int32_t>(0) = 7;
    // Reading from a text in memory must fall back to the default object in the same way.
    EXPECT_NE(0, UnFlattenFromLStrDSTM(LongText(saved).Get(), &m_map, type, &value, 0, nullptr, 1, 0, nullptr, 0));
    EXPECT_EQ(pump->DefaultInst(), value.value);
}

TEST_F(FileBinary, WritesTheSavedForm) {
    PlainArray<int32_t> numbers({3}, {1, 2, 3});
    PlainArray<int32_t> empty({0, 0}, {});
    PlainArray<uint8_t> bytes({3}, {7, 8, 9});
    const TextArray texts({2}, {"a", ""});
    LongText text("abc");
    const LStrHandle none = nullptr;
    const UHandle textArray = const_cast<TextArray&>(texts).Var()[0];
    const int16_t number = 0x0102;
    // Order 0 puts the highest byte first, 1 and 2 the lowest here: 0x0102 is written as 1 2 or as
    // 2 1. Without kWriteSizes just the outermost size is left out; the texts inside an array keep
    // theirs, or nobody could tell where one ends. A null string handle counts as an empty text,
    // so it gives four zero bytes or nothing. The s after the literals is needed because they
    // contain zeros, at which a plain C string would end.
    const struct {
        const char* type;
        const void* data;
        uint32_t options;
        uint16_t order;
        std::string expected;
    } cases[] = {
        {"array i32", numbers.Var(), kWriteSizes, 0, "\0\0\0\3\0\0\0\1\0\0\0\2\0\0\0\3"s},
        {"array i32", numbers.Var(), 0, 0, "\0\0\0\1\0\0\0\2\0\0\0\3"s},
        {"array i32", numbers.Var(), kWriteSizes, 2, "\3\0\0\0\1\0\0\0\2\0\0\0\3\0\0\0"s},
        {"array 2 i32", empty.Var(), kWriteSizes, 0, "\0\0\0\0\0\0\0\0"s},
        {"array u8", bytes.Var(), 0, 0, "\7\x8\x9"},
        {"array string", &textArray, 0, 0, "\0\0\0\1a\0\0\0\0"s},
        {"array string", &textArray, kWriteSizes, 1, "\2\0\0\0\1\0\0\0a\0\0\0\0"s},
        {"string", text.Var(), kWriteSizes, 0, "\0\0\0\3abc"s},
        {"string", text.Var(), 0, 0, "abc"},
        {"string", &none, kWriteSizes, 0, "\0\0\0\0"s},
        {"string", &none, 0, 0, ""},
        {"i16", &number, 0, 0, "\1\2"},
        {"i16", &number, 0, 2, "\2\1"},
    };
    for (const auto& c : cases) {
        EXPECT_EQ(0, Write(c.type, c.data, c.options, c.order)) << c.type;
        // The whole file is compared, so a short case after a longer one also shows that nothing
        // of the earlier contents stays behind.
        EXPECT_EQ(c.expected, m_folder.Read("f")) << c.type << c.options << c.order;
    }
}

TEST_F(FileBinary, AFileWithMoreThanAnArrayHoldsIsNotCutOff) {
    m_folder.Write("f", "abc");
    // 2147483648 bytes, one more than an int32 size can count. The file is extended without
    // writing data, so it normally takes little space on disk.
    std::filesystem::resize_file(m_folder / "f", uint64_t{1} << 31);
    const int32_t all = -1;
    // The answer is error 2 and an empty value, not the part that would have fitted.
    EXPECT_EQ("2: \0\0\0\0"s, Read("array u8", "u8", &all, 1));
    EXPECT_EQ("2: \0\0\0\0"s, Read("string", nullptr, &all, 1));
}

TEST_F(FileBinary, LargeArraysComeBackInEveryOrder) {
    std::vector<double> numbers(10000);
    // Most thirds have no short binary form and so fill the bytes of the number, which makes bytes
    // in the wrong order show up.
    for (size_t i = 0; i < numbers.size(); i++) numbers[i] = static_cast<double>(i) / 3;
    PlainArray<double> array({100, 100}, numbers), back(2);
    const int32_t counts[] = {100, 100};
    const uint32_t type = Type("array 2 dbl"), count = Type("cluster { i32, i32 }"), element = Type("dbl");
    for (const uint16_t order : {0, 1, 2}) {
        EXPECT_EQ(0, Write("array 2 dbl", array.Var(), 0, order));
        // 10000 numbers of 8 bytes and no sizes, since the options are 0. The reader has to be
        // given the shape through counts.
        EXPECT_EQ(80000u, m_folder.Read("f").size());
        EXPECT_EQ(0, FPReadBinary(AsFile(At("f")), 1, nullptr, counts, back.Var(), &m_map, static_cast<int32_t>(count),
                                  static_cast<int32_t>(element), type, order, 0, nullptr));
        EXPECT_EQ((std::vector<int32_t>{100, 100}), back.Sizes());
        EXPECT_TRUE(numbers == back.Elements());
    }
}

TEST_F(FileBinary, ExtendedNumbersComeBackInEveryOrder) {
    PlainArray<long double> numbers({4}, {1.5L, -2, 3e100L, 0.1L});
    const int32_t all = -1;
    m_folder.Write("f", "");
    for (const uint16_t order : {0, 1, 2}) {
        EXPECT_EQ(0, Write("array ext", numbers.Var(), 0, order));
        const std::string four = "0: " + Saved(TypeFromText("array ext"), numbers.Var());
        // The file holds no count, so the 4 follows from its length. The saved form does not
        // depend on the order in the file, so one expected text serves the three rounds.
        EXPECT_EQ(four, Read("array ext", "ext", &all, 1, order)) << order;
    }
}

TEST_F(FileBinary, ReadsWhatIsThere) {
    HandleWatch watch;
    // -1 asks for as many whole elements as the file holds; -2 is refused with error 1.
    const int32_t all = -1, two = 2, five = 5, wrong = -2, matrix[] = {3, 4}, zero = 0;
    // With -1 a rest too short for an element is dropped without an error: five bytes give two
    // i16. With a fixed count the same file gives error 4, and the elements that were there are
    // kept. A matrix keeps its row length: 3 x 4 wanted and 5 bytes present give 2 x 4, with the
    // last three places 0.
    const struct {
        const char* what;
        std::string file;
        // For a string the element type decides the meaning. With "string" as the element, a
        // length is read first and then that many characters. Without one the characters are read
        // bare, either count of them or the whole file.
        const char *type, *element;
        const int32_t* count;
        uint32_t nDims;
        // Elements with sizes of their own can go wrong in two ways. A size of 200 with a single
        // byte left counts as a cut-off end, so the complete element before it is returned. The
        // bytes 2 0 0 0 read as 33554432, which gives error 116 and an empty array. Elements that
        // take no bytes can't be counted by the file's length, so asking for all of them gives
        // none.
        std::string expected;
    } cases[] = {
        {"all, and half an element", "\0\1\0\2\0"s, "array i16", "i16", &all, 1, "0: \0\0\0\2\0\1\0\2"s},
        {"none", "\0\1"s, "array i16", "i16", &zero, 1, "0: \0\0\0\0"s},
        {"fewer than wanted", "\0\1\0\2\0"s, "array i16", "i16", &five, 1, "4: \0\0\0\2\0\1\0\2"s},
        {"wrong count", "\0\1"s, "array i16", "i16", &wrong, 1, "1: \0\0\0\0"s},
        {"half a matrix", "\1\2\3\4\5", "array 2 u8", "u8", matrix, 2, "4: \0\0\0\2\0\0\0\4\1\2\3\4\5\0\0\0"s},
        {"a value", "\0\0\0\2ab"s, "string", "string", nullptr, 1, "0: \0\0\0\2ab"s},
        {"nothing left", "", "i32", "i32", nullptr, 1, "4: \0\0\0\0"s},
        {"strings", "\0\0\0\1a\0\0\0\0\0\0\0\2b"s, "array string", "string", &all, 1, "0: \0\0\0\2\0\0\0\1a\0\0\0\0"s},
        {"two strings", "\0\0\0\1a\0\0\0\1b\0\0\0\1c"s, "array string", "string", &two, 1,
         "0: \0\0\0\2\0\0\0\1a\0\0\0\1b"s},
        {"a length beyond the file", "\0\0\0\1a\x7F\xFF\xFF\xFF b"s, "array string", "string", &two, 1,
         "116: \0\0\0\0"s},
        {"an array that is cut short", "\0\0\0\1a\0\0\0\xC8x"s, "array cluster { array u8 }", "cluster { array u8 }",
         &all, 1, "0: \0\0\0\1\0\0\0\1a"s},
        {"an array's size in another byte order", "\2\0\0\0ab"s, "array cluster { array u8 }", "cluster { array u8 }",
         &all, 1, "116: \0\0\0\0"s},
        {"clusters", "\1\0\2\3\0\4\5"s, "array cluster { u8, i16 }", "cluster { u8, i16 }", &all, 1,
         "0: \0\0\0\2\1\0\2\3\0\4"s},
        {"all that take no bytes", "\1", "array cluster { void }", "cluster { void }", &all, 1, "0: \0\0\0\0"s},
        {"characters", "abc", "string", nullptr, &two, 1, "0: \0\0\0\2ab"s},
        {"all characters", "abc", "string", nullptr, nullptr, 1, "0: \0\0\0\3abc"s},
        {"too many characters", "abc", "string", nullptr, &five, 1, "4: \0\0\0\3abc"s},
    };
    for (const auto& c : cases) {
        m_folder.Write("f", c.file);
        DebugCapture capture;
        EXPECT_EQ(c.expected, Read(c.type, c.element, c.count, c.nDims)) << c.what;
    }
}

TEST_F(FileBinary, ASetThatEndsTooSoonIsTheEndOfTheFile) {
    Value set(MakeSetTD(GetInt32TDR()));
    const uint32_t type = AddType(m_map, set.Type());
    // The size promises two numbers, but after the first one there are three bytes of the second.
    m_folder.Write("f", "\0\0\0\2\0\0\0\1\0\0\0"s);
    EXPECT_EQ(4, FPReadBinary(AsFile(At("f")), 1, nullptr, nullptr, set.Data(), &m_map, -1, static_cast<int32_t>(type),
                              type, 0, 0, nullptr));
}

TEST_F(FileBinary, ALackOfMemoryIsNotTheEndOfTheFile) {
    const TDImpPtr tooLong = MakeStringTD(nullptr, (1 << 28) + 1).Canonical();  // there is never memory for such a text
    // The text has to be inside an array so that memory for it is needed while the record is being
    // read, not when the Value is made.
    const TDImpPtr record = (MakeClusterTD() << MakeArrayTD(1, tooLong)).Canonical();
    Value records(MakeArrayTD(1, record));
    const int32_t all = -1;
    // One record whose inner array has one text of length 0. The file is complete, so the failure
    // can only come from the memory. As all records are asked for, mistaking it for a cut-off end
    // would give error 0 and fewer records.
    m_folder.Write("f", "\0\0\0\1\0\0\0\0"s);
    EXPECT_EQ(
        2, FPReadBinary(AsFile(At("f")), 1, nullptr, &all, records.Data(), &m_map, static_cast<int32_t>(Type("i32")),
                        static_cast<int32_t>(AddType(m_map, record)), AddType(m_map, records.Type()), 0, 0, nullptr));
}

TEST_F(FileBinary, ReadsPackedBooleansOfOldPrograms) {
    const int32_t three = 3, matrix[] = {2, 3};
    // Each row starts a new 16-bit word, with its first value in the highest bit: 0xA0 begins with
    // 1 0 1 and 0x60 with 0 1 1. The single row of three reads just the first word.
    m_folder.Write("f", "\xA0\0\x60\0"s);
    EXPECT_EQ("0: \0\0\0\3\1\0\1"s, Read("array bool", "bool", &three, 1, 0, kReadOldLayout));
    EXPECT_EQ("0: \0\0\0\2\0\0\0\3\1\0\1\0\1\1"s, Read("array 2 bool", "bool", matrix, 2, 0, kReadOldLayout));
}

TEST_F(FileBinary, FillsArraysInPlace) {
    m_folder.Write("f", "\0\1\0\2\0\3\0\4\0\5"s);
    const MagicCookie refnum = Open("f", kFileOpen);
    PlainArray<int16_t> array({2}, {9, 9});
    int32_t count;
    // An array read in place keeps its length of 2, so two of the five numbers are taken and the
    // refnum stays in front of the third.
    EXPECT_EQ(0, FPReadBinaryInPlace(refnum, array.Var(), &m_map, static_cast<int32_t>(Type("array i16")), 0, &count,
                                     nullptr));
    EXPECT_EQ(2, count);
    EXPECT_EQ((std::vector<int16_t>{1, 2}), array.Elements());

    int16_t memory[] = {9, 9, 9, 9, 9, 9, 9};  // every other one
    const SliceRec view = {reinterpret_cast<uint8_t*>(memory), {{4, 4}}};
    const auto type = static_cast<int32_t>(AddType(m_map, MakeSubArrayTD(1, GetInt16TDR())));
    // The view steps 4 bytes over 2-byte numbers and so covers places 0, 2, 4 and 6. Three numbers
    // are left in the file: they go to the first three of these, count says 3, the error is 4, and
    // place 6 keeps its 9.
    EXPECT_EQ(4, FPReadBinaryInPlace(refnum, const_cast<SliceRec*>(&view), &m_map, type, 0, &count, nullptr));
    EXPECT_EQ(3, count);
    EXPECT_EQ((std::vector<int16_t>{3, 9, 4, 9, 5, 9, 9}), std::vector<int16_t>(memory, memory + 7));
    EXPECT_EQ(0, RTFPClose(refnum));
    // A closed refnum is refused with error 1.
    EXPECT_EQ(1, FPReadBinaryInPlace(refnum, array.Var(), &m_map, type, 0, &count, nullptr));
}

TEST_F(FileBinary, ARefnumThatIsAskedForStaysOpen) {
    const int16_t number = 0x0102;
    MagicCookie refnum = 0;
    // Given a place for the refnum, the call leaves the file open, and the caller has to close it.
    // The second write goes on behind the first, so the file ends up with both.
    EXPECT_EQ(0, FPWriteBinary(AsFile(At("f")), 1, &number, &m_map, Type("i16"), &refnum, 0, 0));
    EXPECT_EQ(0, FPWriteBinary(refnum, 0, &number, &m_map, Type("i16"), nullptr, 0, 0));
    EXPECT_EQ(0, RTFPClose(refnum));
    EXPECT_EQ("\1\2\1\2", m_folder.Read("f"));
    EXPECT_EQ(1, FPWriteBinary(refnum, 0, &number, &m_map, Type("i16"), nullptr, 0, 0));
}

TEST_F(FileBinary, AFullDiskIsNoSuccess) {
    const SmallDisk disk(m_folder / "disk");
    if (!disk.IsMounted()) GTEST_SKIP() << "only root can mount a disk";
    // Both sizes have to report the full disk. A small block could sit in a buffer and look
    // written until the file is flushed or closed.
    PlainArray<uint8_t> bytes({4000}, std::vector<uint8_t>(4000, 1));
    PlainArray<uint8_t> many({100000}, std::vector<uint8_t>(100000, 1));
    m_folder.Write("disk/filler", std::string(65536, 'x'));
    for (UHandle* const data : {bytes.Var(), many.Var()})
        EXPECT_EQ(9, FPWriteBinary(AsFile(At("disk/f")), 1, data, &m_map, Type("array u8"), nullptr, 0, 0));
}

// Half a block would shift all that a program writes once there is room again, and nobody could read them.
TEST_F(FileBinary, BlocksStayWholeOnADiskThatWasFull) {
    const SmallDisk disk(m_folder / "disk");
    if (!disk.IsMounted()) GTEST_SKIP() << "only root can mount a disk";
    constexpr int32_t kLarge = 9999, kSmall = 99;
    for (const int32_t size : {kLarge, kSmall}) {
        for (const bool goesToEnd : {false, true}) {
            std::filesystem::remove(m_folder / "disk/f");
            // Takes up room that can be given back later by removing the file, which leaves the
            // file under test as it is.
            m_folder.Write("disk/filler", std::string(20000, 'x'));
            const MagicCookie refnum = Open("disk/f", kFileReplaceOrCreate);
            // Collects just the blocks whose write reported success, so at the end the file must
            // hold these and nothing else.
            std::string expected;
            const auto write = [&](uint8_t value) -> MgErr {
                int64_t end = 0;
                // A remnant of a failed block would do harm either way: after a seek to the end
                // the next block would land behind it, and without one the position might have
                // moved on.
                const MgErr err = goesToEnd ? FPSeek(refnum, nullptr, DSTM::kNoValue, 1, nullptr, &end, 0) : 0;
                if (err) return err;
                PlainArray<uint8_t> block({size}, std::vector<uint8_t>(static_cast<size_t>(size), value));
                // With its size in front, a block takes 4 + 9999 or 4 + 99 bytes, so a reader
                // relies on each block being complete to find the next.
                const MgErr written =
                    FPWriteBinary(refnum, 0, block.Var(), &m_map, Type("array u8"), nullptr, kWriteSizes, 0);
                if (!written) expected += Saved(TypeFromText("array u8"), block.Var());
                return written;
            };
            uint8_t value = 0;
            // Writes blocks of 0s, 1s, 2s and so on until one fails; value then names the block
            // that didn't fit. The limit of 1000 keeps the loop from running on if no error ever
            // comes.
            for (int i = 0; i < 1000 && !write(value); i++) value++;
            // The same block fails again while the disk is full, and must go in once the filler is
            // gone. Two failures in a row must leave no trace either.
            EXPECT_EQ(9, write(value));
            std::filesystem::remove(m_folder / "disk/filler");
            EXPECT_EQ(0, write(value));
            EXPECT_EQ(0, RTFPClose(refnum));
            // Compared inside EXPECT_TRUE so that a failure doesn't print the whole file.
            EXPECT_TRUE(expected == m_folder.Read("disk/f")) << size << goesToEnd;
        }
    }
}

TEST_F(FileBinary, TheFormOfVersion4HoldsTimeStampsButNoWaveformsOrVariants) {
    const StartWaveforms waveforms;
    constexpr uint32_t kOldForm = 1;
    PlainArray<ATime128> times({2}, {{0, 5}, {0, 6}});
    EXPECT_EQ(0, Write("array time", times.Var(), kOldForm | kWriteSizes, 0));
    // Each time stamp takes 16 bytes, with the half that holds the 5 or 6 first, although it is
    // the second member in memory. The 15 zeros are the 8 of the first stamp's other half and the
    // 7 in front of the 6.
    const std::string saved = "\0\0\0\2"s + "\0\0\0\0\0\0\0\5"s + std::string(15, '\0') + "\6" + std::string(8, '\0');
    EXPECT_EQ(saved, m_folder.Read("f"));
    // Both option values must read the stamps back alike.
    for (const uint32_t options : {0u, 1u << 22}) {
        Value back(TypeFromText("array time"));
        EXPECT_EQ(0, FPReadBinary(AsFile(At("f")), 1, nullptr, nullptr, back.Data(), &m_map, -1,
                                  static_cast<int32_t>(Type("array time")), Type("array time"), 0, options, nullptr));
        EXPECT_EQ(saved, Saved(back.Type(), back.Data())) << options;
    }
    Value waveform(TypeFromText("waveform"));
    EXPECT_EQ(116, Write("waveform", waveform.Data(), kOldForm, 0));
    QxVariant* variant = nullptr;
    EXPECT_EQ(0, QxVariantCreate(&variant));
    EXPECT_EQ(0, Write("variant", &variant, kOldForm, 0));
    // An empty variant has nothing to lose and is written as 16 zero bytes. Once it holds a number
    // the same call is refused.
    EXPECT_EQ(std::string(16, '\0'), m_folder.Read("f"));
    const int32_t number = 5;
    EXPECT_EQ(0, GetInt32TDR().CopyDataConvert(GetVariantTDR(), &number, &variant));
    EXPECT_EQ(116, Write("variant", &variant, kOldForm, 0)) << "it would be lost";
    // The variant was created by this test, so it has to be destroyed here too.
    QxVariantDestroy(variant);
}

// Files of others, read as anything.
TEST_F(FileBinary, FuzzedFilesDoNoHarm) {
    const StartWaveforms waveforms;
    constexpr const char* kTypes[] = {
        "array i32", "array 2 dbl",    "array string", "string", "cluster { array string, i16 }",
        "variant",   "array waveform", "ext",          "path",   "array bool",
        "time"};
    uint32_t read = 0;
    const uint32_t all = Fuzz(400, [&](FuzzRandom& random) {
        std::string bytes(random() % 80, '\0');
        // About three quarters of the bytes stay 0 and most others are below 8, so that sizes read
        // from them are often small enough for reading to get further.
        for (char& byte : bytes)
            if (random() % 4 == 0) byte = static_cast<char>(random() % 8 ? random() % 8 : random());
        std::filesystem::remove(m_folder / "f");
        m_folder.Write("f", bytes);
        const char* const type = kTypes[random() % std::size(kTypes)];
        const bool isMatrix = std::string_view(type) == "array 2 dbl",
                   isArray = std::string_view(type).starts_with("array");
        // Usually between -1 and 4, which covers "all", none and a few; one time in eight any
        // number at all.
        const int32_t counts[] = {static_cast<int32_t>(random() % 8 ? random() % 6 : random()) - 1,
                                  static_cast<int32_t>(random() % 8 ? random() % 6 : random()) - 1};
        const bool counted = isArray && random() % 2;
        // Cutting off "array " leaves the element type, as in "array string". The matrix is named
        // separately because the same cut would leave "2 dbl".
        const std::string element = isMatrix ? "dbl" : isArray ? std::string(type).substr(6) : "";
        read += Read(type, counted ? element.c_str() : nullptr, counted ? counts : nullptr, isMatrix ? 2 : 1,
                     static_cast<uint16_t>(random() % 3), static_cast<uint32_t>(random() % 2) * kWriteSizes)
                    .starts_with("0:");
    });
    // More than one read in twenty has to succeed, or the random files would hardly test anything
    // beyond the first checks.
    EXPECT_LT(all / 20, read);
}

}  // namespace
