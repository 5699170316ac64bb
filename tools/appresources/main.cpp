// Makes the application's resource file of the lists of texts, and of the dialogs:
//
//     appresources resource/strings.txt qxrt.rsc resource/dialogs/*.txt
#include <fstream>
#include <iostream>
#include <iterator>
#include <map>
#include <sstream>
#include <string>

#include "dialogs/DialogText.h"
#include "mgcore/PathManager.h"
#include "mgcore/PathRef.h"
#include "mgcore/ResourceManager.h"
#include "mgcore/ServiceRegistry.h"

namespace {

constexpr uint32_t kCreator = FourCC("QXRT"), kType = FourCC("QXRS");

using Texts = std::map<int32_t, std::string>;
using Lists = std::map<int32_t, Texts>;

// "list 14100", then "15 \"void\"" for its texts; "text 13000 \"...\"" for a text alone; "type QXIN \"vi\"" for a file
// type and its extension, of which the first one counts; # begins a comment.
bool ReadTexts(const char* file, Lists* lists, Texts* single, std::string* types) {
    std::ifstream stream(file);
    std::string line;
    int32_t list = 0, number = 0;
    while (std::getline(stream, line)) {
        number++;
        std::istringstream words(line);
        std::string first;
        words >> first;
        if (first.empty() || first[0] == '#') continue;
        const size_t open = line.find('"'), close = line.find('"', open + 1);
        const bool hasText = close != std::string::npos && close - open - 1 < 256;
        const std::string text = hasText ? line.substr(open + 1, close - open - 1) : "";
        bool good;
        if (first == "list") {
            good = static_cast<bool>(words >> list) && lists->emplace(list, Texts()).second;
        } else if (first == "text") {
            int32_t id = 0;
            good = words >> id && hasText && single->emplace(id, text).second;
        } else if (first == "type") {
            std::string code;
            good = words >> code && code.size() == 4 && hasText && !text.empty() && text.size() < 8;
            *types += code + text + std::string(8 - text.size() % 8, '\0');
        } else {
            const int index = atoi(first.c_str());
            good = list && index > 0 && index < 10000 && hasText && (*lists)[list].emplace(index, text).second;
        }
        if (good) continue;
        std::cerr << file << ":" << number << ": no text, or one whose number is taken\n";
        return false;
    }
    if (lists->empty()) std::cerr << file << " has no texts\n";
    return !lists->empty();
}

std::string Pack(const Texts& texts) {
    const int32_t count = texts.empty() ? 0 : texts.rbegin()->first;
    std::string packed{static_cast<char>(count >> 8), static_cast<char>(count)};
    for (int32_t i = 1; i <= count; i++) {
        const auto found = texts.find(i);
        const std::string text = found == texts.end() ? "" : found->second;
        packed += static_cast<char>(text.size()) + text;
    }
    return packed;
}

bool ReadDialogs(char** files, Texts* dialogs) {
    for (; *files; files++) {
        std::ifstream stream(*files);
        const std::string text{std::istreambuf_iterator<char>(stream), {}};
        DialogText dialog;
        int32_t line = 0;
        if (ParseDialog(text, &dialog, &line) && dialogs->emplace(dialog.id, text).second) continue;
        std::cerr << *files << ":" << line << ": no dialog, or one whose number is taken\n";
        return false;
    }
    return true;
}

MgErr WriteFile(const Lists& lists, const Texts& single, const std::string& types, const Texts& dialogs,
                const char* file) {
    PathRef path(file, PathRefFormatUnix());
    uint32_t reference = 0;
    if (const MgErr err = RFReadWrite::Create(&path, true, kCreator, kType, 0644)) return err;
    if (const MgErr err = ROpenFile(&path, 0, &reference, nullptr, nullptr)) return err;
    RFReadWrite out(reference);
    for (const auto& [id, texts] : lists) {
        const std::string packed = Pack(texts);
        const auto size = static_cast<uint32_t>(packed.size());
        if (const MgErr err = out.AddFromPtr(packed.data(), size, FourCC("STR#"), id, nullptr)) return err;
    }
    for (const auto& [id, text] : single) {
        const std::string packed = static_cast<char>(text.size()) + text;
        const auto size = static_cast<uint32_t>(packed.size());
        if (const MgErr err = out.AddFromPtr(packed.data(), size, FourCC("STR "), id, nullptr)) return err;
    }
    for (const auto& [id, text] : dialogs) {
        const auto size = static_cast<uint32_t>(text.size());
        if (const MgErr err = out.AddFromPtr(text.data(), size, FourCC("DLG3"), id, nullptr)) return err;
    }
    const std::string packed{0, 0, 0, static_cast<char>(types.size() / 12)};
    const auto size = static_cast<uint32_t>(packed.size() + types.size());
    if (const MgErr err = out.AddFromPtr((packed + types).data(), size, FourCC("EXTL"), 0, nullptr)) return err;
    return RCloseFile(reference);
}

}  // namespace

int main(int argc, char** argv) {
    if (argc < 3) {
        std::cerr << "usage: appresources LISTS FILE [DIALOG...]\n";
        return 2;
    }
    Lists lists;
    Texts single, dialogs;
    std::string types;
    if (!ReadTexts(argv[1], &lists, &single, &types) || !ReadDialogs(argv + 3, &dialogs) || GetPathManagerService()->Acquire() ||
        GetResourceManagerService()->Acquire())
        return 1;
    const MgErr err = WriteFile(lists, single, types, dialogs, argv[2]);
    if (err) std::cerr << argv[2] << " cannot be written: " << err << "\n";
    GetResourceManagerService()->Release();
    GetPathManagerService()->Release();
    return err ? 1 : 0;
}
