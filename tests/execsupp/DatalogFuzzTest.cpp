/*
 * Damages a good log of 200 records at random and takes it through the whole life of a file: open,
 * convert if asked, read, seek, write, cut, write again and close. The results of the steps
 * between are ignored, since a damaged log may refuse them; what counts is that closing works and
 * the file stays small.
 */
#include "Fuzz.h"
#include "execsupp/Datalog.h"
#include "execsupp/Files.h"
#include "tdcore/TDContainerRefnum.h"

namespace {

using DatalogFuzz = FileRoutines;

// Damaged logs are opened, converted when they claim to be old, read, written, cut and read again.
TEST_F(DatalogFuzz, NoLogDoesHarm) {
    const uint32_t record = Type("cluster { string, array i16 }"),
                   records = Type("array cluster { string, array i16 }");
    const uint32_t log = AddType(m_map, MakeDataLogRefnumTD(TypeFromText("cluster { string, array i16 }")));
    Value value(TypeFromText("cluster { string, array i16 }"));
    // A log in an old format makes the first call stop and ask. The second call, with no path but
    // the same refnum and a 1, agrees to the conversion. When opening fails, the caller sees it by
    // a refnum of 0.
    const auto open = [&](uint16_t operation) {
        MagicCookie refnum;
        if (RTFPOpen(At("log"), operation, 0, kDenyNeither, &m_map, record, &refnum, 0, nullptr) ==
            kDatalogNeedsConversion)
            RTFPOpen(nullptr, 0, 0, kDenyNeither, &m_map, record, &refnum, 1, nullptr);
        return refnum;
    };
    MagicCookie refnum = open(kFileCreate);
    for (int i = 0; i < 200; i++) EXPECT_EQ(0, FPWriteDatalog(refnum, &m_map, log, record, value.Data(), 0));
    EXPECT_EQ(0, RTFPClose(refnum));
    const std::string good = m_folder.Read("log");

    uint32_t opened = 0;
    const uint32_t runs = Fuzz(1500, [&](FuzzRandom& random) {
        std::string bytes = good;
        for (uint32_t changes = 1 + random() % 4; changes; changes--) {
            // The good log has to be longer than 700 bytes, or this would write past its end.
            const size_t place =
                random() % 3 ? random() % 700 : random() % bytes.size();  // mostly the header, type and index
            bytes[place] = static_cast<char>(random() % 4 ? random() : 0);
        }
        if (random() % 8 == 0) bytes.resize(random() % bytes.size());
        m_folder.Write("log", bytes);
        const MagicCookie damaged = open(kFileOpen);
        if (!damaged) return;
        opened++;
        const int32_t all = -1;
        // Reaches up to 299, beyond the 200 records, so that positions after the end are tried
        // too.
        int64_t position = random() % 300;
        Value array(TypeFromText("array cluster { string, array i16 }"));
        FPReadDatalog(damaged, &all, array.Data(), &m_map, records, 0, log, 0, nullptr);
        FPSeek(damaged, &m_map, log, 0, nullptr, &position, 0);
        FPReadDatalog(damaged, nullptr, value.Data(), &m_map, record, -1, log, 0, nullptr);
        FPWriteDatalog(damaged, &m_map, log, record, value.Data(), 0);
        FPSetNumRecords(damaged, &m_map, log, static_cast<int32_t>(random() % 200));
        FPWriteDatalog(damaged, &m_map, log, record, value.Data(), 0);
        EXPECT_EQ(0, RTFPClose(damaged));
        // A damaged count or offset must not make a later write extend the file to 16 MB or more.
        EXPECT_GT(1u << 24, std::filesystem::file_size(m_folder / "log"));
    });
    EXPECT_LT(runs / 10, opened);
    // A conversion that succeeds or fails leaves no second file in the folder.
    EXPECT_EQ(1, m_folder.Count());
}

}  // namespace
