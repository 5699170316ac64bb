/*
 * Measures how bitfiles are read and how clusters are packed into words. The reading benchmarks
 * write a synthetic bitfile with MakeBitfile, time BitfileParser and ReadRecord on it, and delete
 * it afterwards. Two of them compare with ParsePlain, which drives expat directly; the third
 * compares one long register list with ten short ones. Start has to come first, as it sets the
 * application and acquires the path and type services.
 */
#include <expat.h>
#include <fcntl.h>
#include <unistd.h>

#include <cstring>
#include <fstream>

#include "Bench.h"
#include "appcore/QXMGAppInterface.h"
#include "fpga/BitfileParser.h"
#include "fpga/BitfileRecords.h"
#include "mgcore/MGAppInterface.h"
#include "mgcore/PathManager.h"
#include "mgcore/ServiceRegistry.h"
#include "qxrt/PackedBits.h"
#include "tdcore/QXDataPtr.h"
#include "tdcore/QxVariant.h"
#include "tdcore/TDArray.h"
#include "tdcore/TDCluster.h"
#include "tdcore/TypeManager.h"
#include "wuq_shared/TextEncoding.h"

// The text goes in unescaped, which lets Datatype hold nested elements; a text with a bare
// ampersand would spoil the XML.
static std::string Element(const char* name, const std::string& text) {
    return std::string("<") + name + ">" + text + "</" + name + ">\n";
}
static void Start() {
    MGSetApp(GetQXMGAppInterface());
    Keep(GetPathManagerService()->Acquire());
    Keep(GetTypeManagerService()->Acquire());
}
// Writes the bitfile to the temporary folder.
static std::string MakeBitfile(int registers, size_t bitstreamBytes) {
    // Process number, register count and size keep files apart that exist at the same time, such
    // as the two of BitfileManyRegisters.
    const std::string path = "/tmp/qxrt_bench_" + std::to_string(getpid()) + "_" + std::to_string(registers) + "_" +
                             std::to_string(bitstreamBytes) + ".bit";
    std::ofstream file(path);
    file << "<?xml version=\"1.0\"?>\n<Bitfile><BitfileVersion>4.0</BitfileVersion><VI><RegisterList>";
    for (int i = 0; i < registers; i++) {
        file << "<Register>" << Element("Name", "control " + std::to_string(i)) << Element("Hidden", "false")
             << Element("Indicator", "true") << Element("Datatype", "<I16><Name>x</Name></I16>")
             << Element("FlattenedType", "2230800000000001000500020000010000000000000000") << Element("Grouping", "")
             << Element("Offset", std::to_string(4 * i)) << Element("SizeInBits", "16") << Element("Class", "0")
             << Element("Internal", "false") << Element("TypedefPath", "") << Element("TypedefRelativePath", "")
             << Element("ID", std::to_string(i)) << Element("Bidirectional", "true") << Element("Synchronous", "false")
             << Element("MechanicalAction", "2") << Element("AccessMayTimeout", "true")
             << Element("RegisterNode", "false") << Element("SubControlList", "") << "</Register>\n";
    }
    file << "</RegisterList></VI><Bitstream>";
    const std::string line(76, 'Q');
    // A line of 76 Base64 characters stands for 57 bytes, since 76 / 4 * 3 = 57. For 100,000,000
    // bytes that makes 1,754,385 lines, 55 bytes short of the full number, and for 0 none.
    for (size_t left = bitstreamBytes / 57; left; left--) file << line << "\n";
    file << "</Bitstream></Bitfile>\n";
    return path;
}

namespace {
struct Plain {  // the state of a program that uses the XML library directly
    XML_Parser parser;
    std::string text;
    bool isInBitstream = false;
};
}  // namespace
static void ParsePlain(const std::string& path, const char* stopsAt, std::string* bitstream) {
    Plain plain{XML_ParserCreate("utf-8"), {}};
    XML_SetUserData(plain.parser, &plain);
    // The handlers are plain function pointers and can't capture, so the name reaches them through
    // a static that each call sets anew.
    static const char* stop;
    stop = stopsAt;
    XML_SetElementHandler(
        plain.parser,
        [](void* data, const char* name, const char**) {
            static_cast<Plain*>(data)->isInBitstream = !std::strcmp(name, "Bitstream");
        },
        [](void* data, const char* name) {
            if (stop && !std::strcmp(name, stop)) XML_StopParser(static_cast<Plain*>(data)->parser, XML_FALSE);
        });
    XML_SetCharacterDataHandler(plain.parser, [](void* data, const char* text, int length) {
        auto& its = *static_cast<Plain*>(data);
        // Expat hands over each line break in a call of its own, so a look at the first character
        // is enough to drop it. A line may come in several pieces, hence append.
        if (its.isInBitstream && *text != '\n') its.text.append(text, static_cast<size_t>(length));
    });
    const int file = open(path.c_str(), O_RDONLY);
    for (ssize_t count = 1; count > 0;) {
        count = read(file, XML_GetBuffer(plain.parser, 4096), 4096);
        // XML_StopParser makes this call report an error, so the loop ends at the chosen tag. A
        // count below 4096 tells expat that the file is at its end.
        if (XML_ParseBuffer(plain.parser, static_cast<int>(count), count < 4096) != XML_STATUS_OK) break;
    }
    close(file);
    XML_ParserFree(plain.parser);
    bitstream->swap(plain.text);
}

BENCH(BitfileRegisters, "the 1000 registers of a bitfile with 100 MB of bitstream") {
    Start();
    static const std::string path = MakeBitfile(1000, 100000000);
    bench.Ours([] {
        BitfileParser parser;
        parser.Load(path);
        RegisterMapInfo map;
        ReadRecord(parser, &map);
        Keep(map.registers.size());
    });
    // Ours also keeps the elements as a tree, and makes records of them.
    bench.Against("expat up to their end", [] {
        std::string bitstream;
        // RegisterList ends before Bitstream starts, so the 100 MB stay unread apart from what the
        // last buffer holds.
        ParsePlain(path, "RegisterList", &bitstream);
    });
    unlink(path.c_str());
}

BENCH(BitfileBitstream, "100 MB of bitstream") {
    Start();
    static const std::string path = MakeBitfile(10, 100000000);
    bench.Ours([] {
        BitfileParser parser;
        parser.Load(path);
        BitstreamBytes bitstream;
        ReadRecord(parser, &bitstream);
        Keep(bitstream.bytes.size());
    });
    bench.Against("expat, then Base64", [] {
        std::string bitstream;
        ParsePlain(path, nullptr, &bitstream);
        zd::pemso::Base64Decode(&bitstream);
        Keep(bitstream.size());
    });
    unlink(path.c_str());
}

BENCH(BitfileManyRegisters, "10000 registers") {
    Start();
    static const std::string many = MakeBitfile(10000, 0), few = MakeBitfile(1000, 0);
    const auto read = [](const std::string& path) {
        BitfileParser parser;
        parser.Load(path);
        RegisterMapInfo map;
        ReadRecord(parser, &map);
        Keep(map.registers.size());
    };
    bench.Ours([=] { read(many); });
    // Equal times mean that the cost grows in step with the number of registers. If it grew with
    // their square, ours would take ten times as long: 10,000 * 10,000 against 10 * 1000 * 1000.
    bench.Against("ten times 1000", [=] {
        for (int i = 0; i < 10; i++) read(few);
    });
    unlink(many.c_str());
    unlink(few.c_str());
}

BENCH(PackedClusters, "a million clusters of 10 numbers packed for an FPGA") {
    // Has to match the members of the cluster below in order and width, because the variant's data
    // is read through this type.
    struct Numbers {
        uint8_t a, b;
        uint16_t c, d;
        uint32_t e;
        uint16_t f;
        uint8_t g, h;
        uint32_t i;
        uint16_t j;
    };
    constexpr int32_t kCount = 1000000;
    Start();
    const TDImpPtr &u8 = GetUInt8TDR(), &u16 = GetUInt16TDR(), &u32 = GetUInt32TDR();
    const TDImpPtr cluster =
        (MakeClusterTD() << u8 << u8 << u16 << u16 << u32 << u16 << u8 << u8 << u32 << u16).Canonical();
    const TDImpPtr array = MakeArrayTDWithDims(1, cluster);
    array.SetDimSize(0, TDArrayBaseImp::Fixed(kCount));
    static QxVariant* value;
    const TDImpPtr type = array.Canonical();
    QxVariantSetContents(&value, nullptr, &type);
    static const auto* const numbers =
        reinterpret_cast<const Numbers*>(ArrayElts(type, *static_cast<UHandle*>(QxVariantGetDataPtr(value))));
    static UHandle words;
    bench.Ours([] { Keep(BitwiseFlattenTDR(0, &value, &words)); });
    // In the alternative the compiler knows the cluster. Ours reads the offset and the number of bits of each element
    // from a list.
    bench.Against("shifts by hand", [] {
        static std::vector<uint32_t> packed(kCount * 6);
        uint32_t* to = packed.data();
        for (const Numbers* one = numbers; one < numbers + kCount; one += 4) {  // 4 clusters of 176 bits take 22 words
            uint64_t open = 0;
            uint32_t used = 0;
            // At most 31 unwritten bits remain from before, so 32 more still fit in open; bits
            // already written drift upwards and the cast drops them. After d, 16 bits wait; e
            // makes 48, so a word with d and the upper half of e goes out and 16 bits stay.
            const auto put = [&](uint32_t number, uint32_t bits) {
                open = open << bits | number;
                used += bits;
                if (used < 32) return;
                used -= 32;
                *to++ = static_cast<uint32_t>(open >> used);
            };
            for (int i = 0; i < 4; i++) {
                const Numbers& n = one[i];
                // The widths add up to 160 bits, five words for each cluster, so used is 0 again
                // after j.
                put(n.a, 8), put(n.b, 8), put(n.c, 16), put(n.d, 16), put(n.e, 32);
                put(n.f, 16), put(n.g, 8), put(n.h, 8), put(n.i, 32), put(n.j, 16);
            }
        }
        Keep(packed[0]);
    });
}
