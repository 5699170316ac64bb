// Makes the engine's table of fixed types of its readable list:
//
//     typetable resource/tdtable.txt tdtable.tdr
#include <fstream>
#include <iostream>
#include <iterator>
#include <map>
#include <string>

#include "mgcore/Endianizer.h"
#include "mgcore/MemoryManager.h"
#include "mgcore/QXExcept.h"
#include "mgcore/ServiceRegistry.h"
#include "tdcore/TD80ReadWrite.h"
#include "tdcore/TypeManager.h"
#include "typedesc/TDTable.h"
#include "typedesc/TypeText.h"

namespace {

// Types are looked up by index in the entries read so far, so a type can refer only to entries
// above it in the list; for others the lookup gives a null type. An empty map means failure, with
// the message already printed.
std::map<int32_t, TDImpPtr> ReadList(const char* file) {
    std::ifstream stream(file);
    const std::string text(std::istreambuf_iterator<char>(stream), {});
    std::map<int32_t, TDImpPtr> entries;
    TypeTextReader reader(text, [&](int32_t index) {
        const auto found = entries.find(index);
        return found == entries.end() ? TDImpPtr() : found->second;
    });
    try {
        while (!reader.AtEnd()) {
            if (reader.ReadDefinition()) continue;
            const int32_t index = reader.ReadNumber();
            const TDImpPtr type = reader.ReadType();
            if (!type) ThrowMgErr(kErrBadArg, "this type can't be made");
            if (!entries.emplace(index, type.Canonical()).second)
                ThrowMgErr(kErrBadArg, "this index stands there twice");
        }
        // Thrown inside the try, so that an empty list is reported like other errors.
        if (entries.empty()) ThrowMgErr(kErrBadArg, "no types");
    } catch (const QXExcept& wrong) {
        std::cerr << file << ":" << reader.Line() << ": " << wrong.GetDetail() << "\n";
        return {};
    }
    return entries;
}

std::string InBigEndian(size_t value) {
    const auto number = static_cast<uint32_t>(value);
    char bytes[4];
    GetSwappingEndianizer()->Copy32Out(&number, bytes);
    // The length is given because the bytes may contain zeros.
    return {bytes, sizeof bytes};
}

int Run(const char* listFile, const char* tableFile) {
    std::map<int32_t, TDImpPtr> entries = ReadList(listFile);
    if (entries.empty()) return 1;
    const int32_t count = entries.rbegin()->first + 1;
    // Four 4-byte fields come first, then one offset more than there are entries. If the highest
    // index is 2, count is 3 and the records start at 16 + 4 * 4 = 32.
    const size_t start = 16 + 4 * (static_cast<size_t>(count) + 1);
    std::string offsets = InBigEndian(start), records;
    for (int32_t i = 0; i < count; i++) {
        PersistTDData persist(kRunningVersion);
        AutoDSHandle<> flat;
        // For an index that the list skips, operator[] adds a default TDImpPtr, so positions in
        // the table still match the indices.
        if (FlattenOneType(persist, entries[i], flat.Var())) {
            std::cerr << "entry " << i << " cannot be saved\n";
            return 1;
        }
        records.append(reinterpret_cast<char*>(*flat), DSGetHandleSize(flat.Get()));
        // The end of this record is the start of the next; the last offset is the file's size.
        offsets += InBigEndian(start + records.size());
    }
    std::ofstream stream(tableFile, std::ios::binary);
    stream << "TDRG" << InBigEndian(kTDTableVersion) << InBigEndian(kRunningVersion)
           << InBigEndian(static_cast<size_t>(count) + 1) << offsets << records;
    // Closing flushes the buffer, so the check below also catches a late write error.
    stream.close();
    if (!stream) std::cerr << tableFile << " cannot be written\n";
    return stream ? 0 : 1;
}

}  // namespace

int main(int argc, char** argv) {
    if (argc != 3) {
        std::cerr << "usage: typetable LIST TABLE\n";
        return 2;
    }
    if (GetTypeManagerService()->Acquire()) return 1;
    // The map of types is local to Run, so it is gone before Release.
    const int result = Run(argv[1], argv[2]);
    GetTypeManagerService()->Release();
    return result;
}
