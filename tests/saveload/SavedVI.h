// VI files for tests, complete enough to be loaded and run.
#pragma once
#include <gtest/gtest.h>
#include <zlib.h>

#include <algorithm>
#include <functional>
#include <string>

#include "TempFolder.h"
#include "data/ChartHistory.h"
#include "execsys/CodeBlocks.h"
#include "execsys/LoadedVI.h"
#include "execsys/SubVICalls.h"
#include "linker/SavedLinks.h"
#include "mgcore/MD5.h"
#include "mgcore/PathTexts.h"
#include "mgcore/ResFiles.h"
#include "panel/PanelOfVI.h"
#include "saveload/HeapStream.h"
#include "tdcore/TD80ReadWrite.h"
#include "tdcore/Values.h"
#include "typedesc/DataSpaceTypes.h"

constexpr uint32_t kSavedNumber = 2;  // the type with the number
constexpr uint32_t kCallee = 4;       // the type with the call of the other VI: first the memory of that one

// As files have what they compress.
inline std::string Packed(const std::string& bytes) {
    std::string packed(4 + compressBound(bytes.size()), '\0');
    const auto count = static_cast<uint32_t>(bytes.size());
    GetSwappingEndianizer()->Copy32Out(&count, packed.data());
    uLongf length = packed.size() - 4;
    compress(reinterpret_cast<Bytef*>(&packed[4]), &length, reinterpret_cast<const Bytef*>(bytes.data()), bytes.size());
    packed.resize(4 + length);
    return packed;
}

struct SavedMore {
    TDImpPtr value = {};  // a type more, at kMoreValue
    uint32_t links = 0;   // and references
    std::function<void(SavedLinks& links)> addLinks = {};
    std::string owner = {};    // the library that it belongs to
    TDImpPtr methodPane = {};  // what callers see, of a method
    std::string panel = {};    // its objects, in place of the usual ones; only with controls
    std::function<void(SavedLinks& links)> addPanelLink = {};  // what they refer to: one item
    std::vector<std::pair<uint32_t, std::string>> blocks = {};  // that few VIs have
    char kind = kStandardVI;
    MD5Bytes signature = {};               // by which it is told from other versions of it
    std::vector<Terminal> terminals = {};  // of a VI with controls, in place of the usual ones
    std::vector<Terminal> calleeTerminals = {};  // unless they are the same
    std::string firstValue = {};           // flattened, of the first of them
    // Its block of machine code, in place of the diagram's function; the types tell where its values lie.
    std::function<std::string(DSTM& types)> code = {};
    uint8_t menuKind = 0, windowKind = 0, windowFlags = 0;
    bool runsWhereCalled = false;  // otherwise on the thread of the user interface
    bool isReentrant = false;
    int32_t chart = -1;  // the control that is a chart and has its history in `value`
};
constexpr uint32_t kMoreValue = 5;

inline TDImpPtr PaneOf(const std::vector<Terminal>& terminals) {
    const TDImpPtr pane = MakeEmptyFunctionTD();
    for (const Terminal& terminal : terminals) {
        EXPECT_EQ(0, pane.AppendEltTD(terminal.type));
        EXPECT_EQ(0, AppendFunctionPtabEntry(pane, terminal.isOutput ? uint32_t{kPtabOutput} : 0));
    }
    return pane.Canonical();
}

// A VI without terminals, whose diagram is a function of the test; it may use another one in the same folder. Its data
// space has a number at type kSavedNumber. Without one of its resources, if that is named. With controls it has
// terminals.
template <Diagram diagram>
void SaveVI(const TempFolder& folder, const char* name, uint8_t number, const char* callee = nullptr,
            uint32_t without = 0, bool controls = false, bool runsWhenOpened = false, const SavedMore& more = {}) {
    PathRef path = P(folder / name);
    uint32_t file = 0;
    ASSERT_EQ(0, RCreateFile(&path, 1, FourCC("QRNX"), FourCC("QXIN"), 0600));
    ASSERT_EQ(0, ROpenFile(&path, 0, &file, nullptr, nullptr));
    const auto add = [&](const char(&type)[5], UHandle data) {
        if (FourCC(type) == without)
            DSDisposeHandle(data);
        else
            EXPECT_EQ(0, RAdd(data, file, FourCC(type), 0, nullptr));
    };
    std::string record("\x22\x30\x80\0", 4);
    record.resize(160);
    record[6] = runsWhenOpened ? 0x40 : 0;
    record[7] = more.isReentrant ? 0x20 : 0;
    record[15] = static_cast<char>(more.menuKind);
    record[19] = static_cast<char>(more.windowKind);
    record[21] = static_cast<char>(more.windowFlags);
    record[31] = kVIIsIdle;
    record[33] = 1;  // its priority
    record[35] = more.kind;
    if (more.runsWhereCalled) record.replace(36, 4, 4, '\xFF');
    std::ranges::copy(more.signature, record.begin() + 52);
    add("QXSR", HandleOf(record));

    TMTypeList own, map;
    TMTypeList& all = gSavedFor && gSavedFor->types ? *gSavedFor->types : own;
    PersistTDData persist(&all, 0, kRunningVersion);
    std::vector<int32_t> flags;
    const auto value = [&](const TDImpPtr& type, bool isSaved = false) {
        map.Append(type);
        flags.push_back(isSaved);
        return static_cast<uint32_t>(map.Count() - 1);
    };
    std::vector<Terminal> terminals;
    if (controls)  // usually a number that comes in and a text that goes out
        terminals = !more.terminals.empty() ? more.terminals
                                            : std::vector<Terminal>{{GetInt32TDR(), false}, {GetStringTDR(), true}};
    const auto n = static_cast<uint32_t>(terminals.size());
    value(GetDataSpaceHeaderTDR());
    value(MakeAlignedBlockTD(4 * kDSCodeInfoWords, 8), true);
    value(GetInt32TDR(), true);
    const uint32_t table = value(MakeAlignedBlockTD(sizeof(ParamTable) + 16 * (n + 1), 8));
    value(MakeAlignedBlockTD(sizeof(SubVICall), 8), true);
    if (more.value) value(more.value);
    uint32_t info[kDSCodeInfoWords] = {};
    info[13] = 1;
    info[14] = table;
    info[34] = callee != nullptr;
    info[36] = kCallee;
    std::string defaults = std::string(3, '\0') + static_cast<char>(number) + Raw(SubVICall{nullptr, 1, 0});
    TDImpPtr pane = PaneOf(terminals);
    if (controls) {
        info[6] = info[12] = n;
        info[8] = value(MakeAlignedBlockTD(n * sizeof(FPDCOInfo), 8), true);
        info[20] = value(MakeAlignedBlockTD(4 * n, 4), true);
        const TDImpPtr state = (MakeClusterTD() << GetUInt64TDR() << GetUInt64TDR() << GetUInt64TDR()).Canonical();
        std::string goOut, comeIn;
        for (uint32_t i = 0; i < n; i++) {
            const auto& [type, isOutput] = terminals[i];
            FPDCOInfo described = {};
            described.index = static_cast<int16_t>(i);
            described.conNum = static_cast<int8_t>(i);
            described.bufItem = value((MakeClusterTD() << state << type).Canonical());
            described.dataItem = value(type, !i && !more.firstValue.empty());
            described.secondItem = value((MakeClusterTD() << type << GetUInt64TDR()).Canonical());
            const uint32_t slot = value(GetUInt64TDR());
            DSTM layout;
            for (const TDImpPtr& one : map) EXPECT_EQ(0, layout.AddTD(one, 0, nullptr));
            described.paramSlot = layout.Offset(slot);
            if (type.IsArray()) described.eltSize = GetEltTDRFromContainer(type).DataSize();
            defaults += Raw(described);
            info[isOutput ? 23 : 28]++;
            (isOutput ? goOut : comeIn) += Raw(i);
        }
        defaults += goOut + comeIn + more.firstValue;
        if (more.chart >= 0) {
            DSTM layout;
            for (const TDImpPtr& one : map) EXPECT_EQ(0, layout.AddTD(one, 0, nullptr));
            info[15] = 1;
            info[17] = value(MakeAlignedBlockTD(4 + sizeof(ChartHistoryPlace), 4), true);
            defaults += Raw(static_cast<int16_t>(more.chart)) + Raw(int16_t{1}) +
                        Raw(ChartHistoryPlace{kMoreValue, layout.Offset(kMoreValue), 0});
        }
        if (more.kind == kControlVI) pane = terminals[0].type;  // the type that it defines
    }
    value(GetVoidTDR());  // ends the list
    std::string code;
    if (more.code) {
        DSTM layout;
        for (const TDImpPtr& type : map) EXPECT_EQ(0, layout.AddTD(type, 0, nullptr));
        code = more.code(layout);
    } else {
        void (*const init)(CProcs**) = [](CProcs** holder) {
            VINormalInitCProcsHelper(holder, 1);
            (*holder)->runProcs[0] = diagram;
        };
        code = Block("\x48\xB8" + Raw(init) + "\xFF\xE0", {"own"});
    }
    code[13] = 1;  // for desktop targets
    add("VCDD", HandleOf(code));
    flags.insert(flags.end(), 2, 0);
    UHandle flat = nullptr;
    EXPECT_EQ(0, FlattenListOfTypes(persist, map, flags.data(), &flat, false));
    add("TM8D", flat);
    EXPECT_EQ(0, FlattenOneType(persist, pane, &flat));
    add("CONP", flat);
    if (more.methodPane) {
        EXPECT_EQ(0, FlattenOneType(persist, more.methodPane, &flat));
        add("CPC2", flat);
    }
    add("DFDD", HandleOf(std::string(reinterpret_cast<const char*>(info), sizeof info) + defaults));
    std::string calleeName = callee ? callee : "";  // of an item in a packed library it begins with that
    std::replace(calleeName.begin(), calleeName.end(), '/', ':');
    SavedLinks links((callee ? 1 : 0) + more.links, &persist);
    const LinkIdentity self = LinkId("own.vi", 0, (folder / name).c_str());
    if (more.addLinks) more.addLinks(links);
    links.holder = self;
    const TDImpPtr calleePane = more.calleeTerminals.empty() ? pane : PaneOf(more.calleeTerminals);
    if (callee) links.Add("VIVI", calleeName.c_str(), 0, calleePane, (folder / callee).c_str()).writer.WriteUInt8(0);
    add("LIvi", links.Release());
    if (!more.owner.empty())
        add("LIBN", HandleOf(HeapStream::Number(1) + static_cast<char>(more.owner.size()) + more.owner));
    if (callee) {
        DSTM layout;
        for (const TDImpPtr& type : map) EXPECT_EQ(0, layout.AddTD(type, 0, nullptr));
        SavedLinks calls(1, &persist);
        calls.holder = self;
        calls.Add("DSDS", calleeName.c_str(), 0, calleePane, (folder / callee).c_str());
        for (const uint32_t word : {1u, layout.Offset(kCallee), 0u}) calls.writer.WriteUInt32(word);
        add("LIds", calls.Release());
    }

    TMTypeList ofPanel;
    for (const Terminal& terminal : terminals) ofPanel.Append(terminal.type);
    EXPECT_EQ(0, FlattenListOfTypes(persist, ofPanel, nullptr, &flat, false));
    add("DTHP", flat);

    PersistTDData alone(kRunningVersion);
    EXPECT_EQ(0, FlattenListOfTypes(alone, all, nullptr, &flat, false));
    add("VCTP", HandleOf(Packed(BytesOf(flat))));
    DSDisposeHandle(flat);
    if (more.addPanelLink) {
        SavedLinks ofObjects(1, &persist);
        more.addPanelLink(ofObjects);
        add("LIfp", ofObjects.Release());
        add("FPEx", HandleOf(HeapStream::Number(1) + HeapStream::Number(1)));
    }
    const std::string panel = !more.panel.empty() ? more.panel
                              : controls          ? StreamOfPanel(static_cast<int32_t>(n))
                                                  : "<SL__rootObject class=\"part\" uid=\"1\"><objFlags>" +
                                               std::to_string(number) + "</objFlags></SL__rootObject>";
    const std::string stream = HeapStream::Number(static_cast<int32_t>(panel.size())) + panel;
    if (panel[0] == '<')
        add("FPHX", HandleOf(stream));
    else
        add("FPHb", HandleOf(Packed(stream)));
    for (const auto& [type, bytes] : more.blocks) EXPECT_EQ(0, RAdd(HandleOf(bytes), file, type, 0, nullptr));
    EXPECT_EQ(0, RCloseFile(file));
}
