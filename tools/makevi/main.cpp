// Makes a VI of its panel, as text, and of its diagram, which is compiled for any address (program.ld):
//
//     makevi counter.vi counter.bin panel.xml out:i32 out:f64 in:bool
//
// The last words are its terminals, in the order of the controls. It has the history of a chart as well.
#include <cstring>
#include <fstream>
#include <iostream>
#include <iterator>
#include <map>

#include "appcore/EngineCore.h"
#include "panel/WindowAreas.h"
#include "saveload/SavedVI.h"
#include "tdcore/TDArray.h"
#include "windows/Windows.h"

namespace {

std::string ReadFile(const char* path) {
    std::ifstream file(path, std::ios::binary);
    return {std::istreambuf_iterator<char>(file), {}};
}

bool ReadTerminals(int count, char** words, std::vector<Terminal>* terminals) {
    const std::map<std::string, TDImpPtr> types = {
        {"i32", GetInt32TDR()}, {"f64", GetFloat64TDR()}, {"bool", GetBooleanTDR()}, {"string", GetStringTDR()}};
    for (int i = 0; i < count; i++) {
        const std::string word = words[i];
        const bool isOutput = word.starts_with("out:");
        const auto type = types.find(word.substr(std::min(word.size(), size_t{isOutput ? 4u : 3u})));
        if ((!isOutput && !word.starts_with("in:")) || type == types.end()) {
            std::cerr << "no terminal: " << word << "\n";
            return false;
        }
        terminals->push_back({type->second, isOutput});
    }
    return true;
}

TDImpPtr ChartType() {
    const TDImpPtr points = MakeArrayTD(1, GetFloat64TDR()).Canonical();
    const TDImpPtr ring = (MakeClusterTD() << GetInt32TDR() << GetInt32TDR() << GetInt32TDR() << points).Canonical();
    return (MakeClusterTD() << ring << GetInt32TDR() << GetInt16TDR() << GetInt16TDR() << GetUInt64TDR() << ring)
        .Canonical();
}

// The linker has put three places in front: of the entry, of the table of routines, and of the chart's place.
std::string MakeBlock(std::string code, uint32_t chart) {
    constexpr uint32_t kStart = 64;
    const auto word = [](const std::string& from, size_t at) {
        uint32_t value = 0;
        if (at + sizeof value <= from.size()) std::memcpy(&value, from.data() + at, sizeof value);
        return value;
    };
    const uint32_t entry = word(code, 0), routines = word(code, 4);
    code.replace(word(code, 8), sizeof chart, Raw(chart));

    std::string fixups;
    uint32_t count = 0;
    for (uint32_t at = routines; const uint32_t routine = word(code, at); at += 8, count++) {
        constexpr uint16_t kAddress = 1, kSection = 0;
        fixups += Raw(routine) + Raw(1u) + Raw(kAddress) + Raw(kSection) + Raw(at) + Raw(0);
    }
    std::string block = Block(code, {"makevi"});
    block.replace(0, 4, Raw(kStart + entry));
    block.replace(8, 4, Raw(static_cast<uint32_t>(block.size())));
    return block + Raw(0xBADEEBAD) + Raw(count) + Raw(1u) + Raw(uint64_t{0}) + Raw(kStart) + fixups + Raw(uint64_t{0});
}

}  // namespace

int main(int count, char** words) {
    if (count < 4) {
        std::cerr << "usage: makevi VI CODE PANEL TERMINAL...\n";
        return 2;
    }
    const std::string code = ReadFile(words[2]);
    if (code.size() < 16 || StartEngineCore(0, nullptr, nullptr)) {
        std::cerr << words[2] << " is no code, or the engine doesn't start\n";
        return 1;
    }
    const TempFolder folder;
    bool isGood;
    {
        SavedMore more;
        more.value = ChartType();
        more.windowKind = kDecoratedStyle | kCloseBoxStyle | kMinimizableStyle;
        more.windowFlags = kFrameStatePanel;
        more.panel = ReadFile(words[3]);
        more.code = [&](DSTM& types) { return MakeBlock(code, types.Offset(kMoreValue)); };
        isGood = ReadTerminals(count - 4, words + 4, &more.terminals);
        if (isGood) SaveVI<nullptr>(folder, "made.vi", 0, nullptr, 0, true, true, more);
    }
    StopEngineCore();
    if (!isGood || testing::UnitTest::GetInstance()->Failed()) return 1;
    std::ofstream(words[1], std::ios::binary) << folder.Read("made.vi");
    return 0;
}
