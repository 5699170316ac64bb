/*
 * Compares the engine's file functions with stdio and fstream on the same work: whole arrays,
 * single values, lines of text and records of a data log. Each benchmark builds its own Files,
 * which starts the services, makes a temporary folder and holds the path, the table of types and
 * an array of a million doubles. Both sides use the same file name, so a writer replaces what the
 * other left, and the benchmarks that read fill the file before the timing begins.
 */
#include "qxrt/FileIO.h"

#include <unistd.h>

#include <cstdlib>
#include <cstring>
#include <fstream>
#include <string>
#include <vector>

#include "Bench.h"
#include "appcore/QXMGAppInterface.h"
#include "execsupp/FileRefNums.h"
#include "mgcore/FileManager.h"
#include "mgcore/MGAppInterface.h"
#include "mgcore/MemoryManager.h"
#include "mgcore/PathManager.h"
#include "mgcore/PathRef.h"
#include "mgcore/ServiceRegistry.h"
#include "tdcore/SharedTDs.h"
#include "tdcore/TDArray.h"
#include "tdcore/TDContainerRefnum.h"
#include "tdcore/TypeManager.h"
#include "typedesc/DSTM.h"

namespace {

constexpr int32_t kNumbers = 1000000;

class Files {
public:
    Files() {
        MGSetApp(GetQXMGAppInterface());
        // Static, so the path manager is acquired once in the process and later objects reuse the
        // result. The other two services are acquired by each object, and its destructor releases
        // them.
        static const MgErr started = GetPathManagerService()->Acquire();
        if (started || GetTypeManagerService()->Acquire() || GetFileIOService()->Acquire()) abort();
        // mkdtemp writes the final name over the X's in place, so m_folder has to be a writable
        // array, and m_text can only be built after this call.
        if (!mkdtemp(m_folder)) abort();
        m_text = std::string(m_folder) + "/f";
        m_path.Var()[0] = nullptr;
        FFileSystemCStrToPath(m_text.c_str(), m_path.Var());
        Add(GetFloat64TDR(), &m_double);
        Add(MakeArrayTD(1, GetFloat64TDR()), &m_doubles);
        Add(MakeArrayTD(1, GetStringTDR()), &m_strings);
        Add(GetInt32TDR(), &m_int32);
        Add(MakeDataLogRefnumTD(GetFloat64TDR()), &m_log);
        // An array here is an int32 count, four bytes of padding that align the doubles, and then
        // the elements: 8 + 8 * 1000000 = 8000008 bytes. Only the count is stored here.
        m_numbers = DSNewHClr(8 + 8 * kNumbers);
        *reinterpret_cast<int32_t*>(*m_numbers) = kNumbers;
    }
    // The file has to go before its folder, since rmdir removes only empty ones.
    ~Files() {
        DSDisposeHandle(m_numbers);
        unlink(m_text.c_str());
        rmdir(m_folder);
        GetFileIOService()->Release();
        GetTypeManagerService()->Release();
    }
    // The functions for binary files and text take a path or a refnum in the same argument. The
    // argument after it tells which: 1 goes with this path, 0 with an open refnum.
    uint64_t File() const { return reinterpret_cast<uint64_t>(m_path.Get()); }

    char m_folder[32] = "/tmp/qxrt-bench-XXXXXX";
    std::string m_text;
    AutoPath m_path;
    DSTM m_types;
    uint32_t m_double = 0, m_doubles = 0, m_strings = 0, m_int32 = 0, m_log = 0;  // indices of types
    UHandle m_numbers = nullptr;

private:
    // The file functions name a type by its index in m_types, so each type is entered once and the
    // index kept. A failure aborts, since no benchmark could run without its types.
    void Add(const TDImpPtr& type, uint32_t* index) {
        if (m_types.AddTD(type, 0, index)) abort();
    }
};

}  // namespace

BENCH(WriteArray, "a million doubles to a file, big-endian") {
    Files files;
    // This gets a path and not a refnum, so opening and closing the file count in the time, as
    // fopen and fclose do below.
    bench.Ours([&] {
        FPWriteBinary(files.File(), 1, &files.m_numbers, &files.m_types, files.m_doubles, nullptr, kWriteSizes, 0);
    });
    bench.Against("swapped in a vector, fwrite", [&] {
        std::vector<uint64_t> swapped(kNumbers);
        // Skips the count and its padding.
        const auto* const numbers = reinterpret_cast<uint64_t*>(*files.m_numbers + 8);
        // The numbers are swapped as integers, so that a reversed pattern is never handled as a
        // double.
        for (int32_t i = 0; i < kNumbers; i++) swapped[i] = __builtin_bswap64(numbers[i]);
        FILE* const file = fopen(files.m_text.c_str(), "w");
        fwrite(swapped.data(), 8, kNumbers, file);
        fclose(file);
    });
}

BENCH(ReadArray, "a million doubles from a file, big-endian") {
    Files files;
    // Fills the file outside the timed code. It passes 0 where WriteArray passes kWriteSizes,
    // since both readers take bare numbers from the first byte on.
    FPWriteBinary(files.File(), 1, &files.m_numbers, &files.m_types, files.m_doubles, nullptr, 0, 0);
    // A count of -1 asks for as many elements as the file has.
    const int32_t all = -1;
    bench.Ours([&] {
        // Starts as null in every run and is disposed of at its end, so the time includes making
        // the array, as it includes making the vector on the other side.
        UHandle array = nullptr;
        FPReadBinary(files.File(), 1, nullptr, &all, &array, &files.m_types, files.m_int32, files.m_double,
                     files.m_doubles, 0, 0, nullptr);
        DSDisposeHandle(array);
    });
    bench.Against("fread into a vector, swapped", [&] {
        std::vector<uint64_t> numbers(kNumbers);
        FILE* const file = fopen(files.m_text.c_str(), "r");
        if (fread(numbers.data(), 8, kNumbers, file) != kNumbers) abort();
        fclose(file);
        for (uint64_t& number : numbers) number = __builtin_bswap64(number);
        Keep(numbers.data());
    });
}

// Ours is slower: for only eight bytes it looks up the refnum, locks the file and examines the type.
BENCH(WriteValues, "a double at a time to an open file") {
    Files files;
    const double number = 1.5;
    bench.Ours([&] {
        MagicCookie refnum;
        // Opened once for a million writes, so that the time is that of the writes. Replacing the
        // file keeps it from growing from run to run, like the mode "w" below.
        FPOpenFilePrim(files.m_path, kFileReplaceOrCreate, 0, &refnum, 0);
        for (int32_t i = 0; i < kNumbers; i++)
            FPWriteBinary(refnum, 0, &number, &files.m_types, files.m_double, nullptr, 0, 0);
        RTFPClose(refnum);
    });
    bench.Against("fwrite", [&] {
        FILE* const file = fopen(files.m_text.c_str(), "w");
        for (int32_t i = 0; i < kNumbers; i++) {
            const uint64_t swapped = __builtin_bswap64(__builtin_bit_cast(uint64_t, number));
            fwrite(&swapped, 8, 1, file);
        }
        fclose(file);
    });
}

// Ours is slower: for only eight bytes it looks up the refnum, locks the file and examines the type.
BENCH(ReadValues, "a double at a time from an open file") {
    Files files;
    FPWriteBinary(files.File(), 1, &files.m_numbers, &files.m_types, files.m_doubles, nullptr, 0, 0);
    bench.Ours([&] {
        MagicCookie refnum;
        double number;
        FPOpenFilePrim(files.m_path, kFileOpen, kOpenReadOnly, &refnum, 0);
        // Each read goes on where the last one stopped, so the loop passes once through the
        // 8000000 bytes written above.
        for (int32_t i = 0; i < kNumbers; i++)
            FPReadBinary(refnum, 0, nullptr, nullptr, &number, &files.m_types, -1, files.m_double, files.m_double, 0, 0,
                         nullptr);
        RTFPClose(refnum);
    });
    bench.Against("fread", [&] {
        FILE* const file = fopen(files.m_text.c_str(), "r");
        for (int32_t i = 0; i < kNumbers; i++) {
            uint64_t number;
            if (fread(&number, 8, 1, file) != 1) abort();
            Keep(__builtin_bswap64(number));
        }
        fclose(file);
    });
}

BENCH(ReadLines, "200000 lines of a file as an array of strings") {
    Files files;
    {
        // The block ends the life of the stream, which flushes and closes the file before anything
        // reads it.
        std::ofstream out(files.m_text);
        for (int32_t i = 0; i < 200000; i++) out << "channel " << i << "; 0.12345678; 17\n";
    }
    const int32_t all = -1;
    bench.Ours([&] {
        UHandle lines = nullptr;
        FPReadText(files.File(), 1, &all, 1, 0, &lines, &files.m_types, files.m_strings, files.m_int32, nullptr,
                   nullptr);
        // The array holds a handle for each line. Disposing of the outer handle alone would leave
        // 200000 strings behind, so the release goes through the type, which knows the elements.
        files.m_types.Get(files.m_strings).type.DeflateDataEx(&lines, true);
    });
    bench.Against("getline into a vector of strings", [&] {
        std::ifstream in(files.m_text);
        std::vector<std::string> lines;
        for (std::string line; std::getline(in, line);) lines.push_back(line);
        Keep(lines.data());
    });
}

BENCH(ReadLineByLine, "a million lines of an open file, one at a time") {
    Files files;
    {
        std::ofstream out(files.m_text);
        for (int32_t i = 0; i < kNumbers; i++) out << "channel " << i << "; 0.12345678; 17\n";
    }
    // Declared outside both loops, so that a line can reuse the buffer of the one before.
    std::string line;
    bench.Ours([&] {
        // The loop below ends at the first nonzero result of FReadLine, and reaching the end of
        // the file has to give one.
        File file;
        FMOpen(&file, files.m_path, kOpenReadOnly, kDenyNeither);
        while (!FReadLine(file, INT32_MAX, &line)) Keep(line);
        FMClose(file);
    });
    bench.Against("getline", [&] {
        std::ifstream in(files.m_text);
        while (std::getline(in, line)) Keep(line);
    });
}

// Ours is slower: it locks the file for each record and reads its header again, since others may write to it.
BENCH(WriteRecords, "100000 records, one at a time, to a data log") {
    Files files;
    const double number = 1.5;
    bench.Ours([&] {
        MagicCookie refnum;
        RTFPOpen(files.m_path, kFileReplaceOrCreate, 0, kDenyNeither, &files.m_types, files.m_double, &refnum, 0,
                 nullptr);
        for (int32_t i = 0; i < 100000; i++)
            FPWriteDatalog(refnum, &files.m_types, files.m_log, files.m_double, &number, 0);
        RTFPClose(refnum);
    });
    bench.Against("record and header written, each 128 to the disk", [&] {
        FILE* const file = fopen(files.m_text.c_str(), "w+");
        const char header[16] = {};
        for (int32_t i = 0; i < 100000; i++) {
            fseek(file, 0, SEEK_END);
            fwrite(&number, 8, 1, file);
            fseek(file, 0, SEEK_SET);
            fwrite(header, 16, 1, file);
            // fsync only covers what the kernel already has, so the buffer of stdio must be
            // flushed first.
            fflush(file);
            // True for i = 0, 128, 256 and so on, which makes 782 times for 100000 records.
            if (i % 128 == 0) fsync(fileno(file));
        }
        fclose(file);
    });
}
