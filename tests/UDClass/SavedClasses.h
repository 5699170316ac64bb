// Class files for tests, with the control that says what the private data are.
#pragma once
#include "UDClass/MadeClasses.h"
#include "libraries/BytesProperty.h"
#include "libraries/ProjectDataProperty.h"
#include "saveload/SavedVI.h"
#include "tdcore/TDUDClassInst.h"

// In the folder: an item of a packed library has that in front of its name.
inline std::string FileOfItem(std::string name) {
    std::replace(name.begin(), name.end(), ':', '/');
    return name;
}

// To a class in the folder, or to one of its items. file: where the class lies, if its name doesn't say so.
inline void AddClassLink(SavedLinks& links, const TempFolder& folder, const std::string& udClass, const char* item,
                         const std::string& file = {}) {
    links.AddBasic("VIPI", (udClass + item).c_str(), 0, (folder / (file.empty() ? FileOfItem(udClass) : file)).c_str());
    links.writer.Align(4);
    for (int i = 0; i < 4; i++) links.writer.WriteUInt16(0xFFFF);
    for (const uint8_t byte : {0, 1, 0}) links.writer.WriteUInt8(byte);
    for (int i = 0; i < 2; i++) links.writer.WriteUInt32(0);
    links.writer.WriteUInt8(0);
    links.writer.WriteUInt32(0);
}

// A control without code, which defines the type. owner: the file of its library; empty for none. uses: another
// control.
inline void SaveControl(const TempFolder& folder, const char* name, const TDImpPtr& type,
                        const std::vector<std::string>& classes, const std::string& owner = {},
                        const LinkIdentity& uses = {}) {
    PathRef path = P(folder / name);
    uint32_t file = 0;
    ASSERT_EQ(0, RCreateFile(&path, 1, FourCC("QRNX"), FourCC("QXCC"), 0600));
    ASSERT_EQ(0, ROpenFile(&path, 0, &file, nullptr, nullptr));
    const auto add = [&](const char(&kind)[5], UHandle data) {
        EXPECT_EQ(0, RAdd(data, file, FourCC(kind), 0, nullptr));
    };
    std::string record("\x22\x30\x80\0", 4);
    record.resize(160);
    record[35] = kControlVI;
    add("QXSR", HandleOf(record));
    TMTypeList own;
    TMTypeList& all = gSavedFor && gSavedFor->types ? *gSavedFor->types : own;
    PersistTDData persist(&all, 0, kRunningVersion);
    UHandle flat = nullptr;
    EXPECT_EQ(0, FlattenOneType(persist, type, &flat));
    add("CONP", flat);
    SavedLinks links(uint32_t(classes.size()) + !owner.empty() + !uses.IsNull(), &persist);
    if (!uses.IsNull())
        links.Add("VICC", uses.GetDisplayString().c_str(), 0, type,
                  PathRef(uses.GetPath()).ToString(PathRefFormatUnix()).c_str());
    if (!owner.empty()) {
        links.AddBasic("VILB", owner.c_str(), 0, (folder / owner).c_str());
        add("LIBN", HandleOf(HeapStream::Number(1) + static_cast<char>(owner.size()) + owner));
    }
    for (const std::string& udClass : classes) AddClassLink(links, folder, udClass, ":\x07");
    add("LIvi", links.Release());
    EXPECT_EQ(0, FlattenListOfTypes(persist, {}, nullptr, &flat, false));
    add("DTHP", flat);
    PersistTDData alone(kRunningVersion);
    EXPECT_EQ(0, FlattenListOfTypes(alone, all, nullptr, &flat, false));
    add("VCTP", HandleOf(Packed(BytesOf(flat))));
    DSDisposeHandle(flat);
    const std::string panel = "<SL__rootObject class=\"part\" uid=\"1\"><objFlags>0</objFlags></SL__rootObject>";
    add("FPHX", HandleOf(HeapStream::Number(static_cast<int32_t>(panel.size())) + panel));
    EXPECT_EQ(0, RCloseFile(file));
}

// As a method has it: the VI that runs depends on the value of the first terminal.
inline TDImpPtr DynamicPane() {
    const TDImpPtr pane = MakeEmptyFunctionTD();
    EXPECT_EQ(0, pane.AppendEltTD(GetInt32TDR()));
    EXPECT_EQ(0, AppendFunctionPtabEntry(pane, kPtabDynamic));
    return pane.Canonical();
}

inline int64_t EndsAtOnce(DSHeader* program, QE* element, int64_t state) {
    return state == kDiagram ? kEndOfDiagram : LoadedVI::Run(program, element, state);
}

// A method in the file, which may lie in a folder of its own. The class without its extension.
inline void SaveMethod(const TempFolder& folder, const std::string& udClass, const std::string& file,
                       const TDImpPtr& pane, uint8_t number = 0, bool hasCode = true, bool isReentrant = false) {
    const std::string library = udClass + ".qxclass", path = folder / library;
    std::filesystem::create_directories(std::filesystem::path(folder / file).parent_path());
    SavedMore more{
        {}, 1, [&](SavedLinks& links) { links.AddBasic("VILB", library.c_str(), 0, path.c_str()); }, library, pane};
    more.isReentrant = isReentrant;
    SaveVI<EndsAtOnce>(folder, file.c_str(), number, nullptr, hasCode ? 0 : FourCC("VCDD"), false, false, more);
}

inline TDImpPtr InstanceOf(const std::string& file, uint64_t context) {
    uint8_t packed[256];
    QualifiedName name;
    EXPECT_EQ(0, name.SetFromString(file));
    EXPECT_EQ(0, QualifiedNameToPackedPStr(name, packed));
    return MakeUDClassInstTD(0, context, packed, nullptr);
}

struct SavedMethod {
    std::string name;
    bool isStatic = false;
    int scope = 1;
    bool mustOverride = false;
    std::string folder = {};
    std::string property = {};  // that it reads or writes
    TDImpPtr pane = {};         // null: as its kind has it
    std::string more = {};      // properties
};
struct SavedClass {
    std::vector<std::string> parents = {};  // files in the same folder, or in a packed library there
    TDImpPtr data = {};                     // null: an empty cluster
    std::vector<SavedMethod> methods = {};
    bool isInterface = false;
    std::string more = {};                  // properties
    bool hasControl = true;                 // else the type itself is saved, as in built applications
    std::vector<std::string> classes = {};  // files of those whose values the data hold
    std::string savedAs = {};               // the class file that its control was saved in; empty for none
    std::string control = {};               // a file, in place of the usual one
};

inline std::string SavedProperty(const char* name, const char* type, const std::string& value) {
    std::string text = std::string("<Property Name=\"") + name + "\" Type=\"" + type + "\">";
    AppendEscaped(&text, value, "&<>");
    return text + "</Property>\n";
}

inline std::string SavedBytes(const char* name, const std::string& bytes) {
    CProjectDataProperty property(nullptr);
    std::string flat;
    EXPECT_EQ(0, PropertyFromBytes(bytes, &flat));
    property.Set(kBinProp, flat);
    return SavedProperty(name, "Bin", property.ToFileText());
}

inline std::string BytesOfTypes(const std::vector<TDImpPtr>& all) {
    TMTypeList types;
    for (const TDImpPtr& type : all) types.Append(type);
    PersistTDData persist(gSavedFor ? gSavedFor->types : nullptr, 0, kRunningVersion);
    UHandle flat = nullptr;
    EXPECT_EQ(0, FlattenListOfTypes(persist, types, nullptr, &flat, false));
    const std::string bytes = BytesOf(flat);
    DSDisposeHandle(flat);
    return bytes;
}
inline std::string SavedTypes(const char* name, const std::vector<TDImpPtr>& all) {
    return SavedBytes(name, BytesOfTypes(all));
}

// name without the extension.
inline void SaveClass(const TempFolder& folder, const std::string& name, const SavedClass& its) {
    std::string text = "<?xml version='1.0' encoding='UTF-8'?>\n<QXClass QXVersion=\"22308000\">\n" + its.more +
                       SavedProperty("ZD.QXClass.IsInterface", "Bool", its.isInterface ? "true" : "false");
    const std::string control = name + ".ctl";
    if (!its.isInterface)
        text += "<Item Name=\"" + control + "\" Type=\"Class Private Data\" URL=\"" + control + "\"/>\n";
    if (!its.hasControl) {
        text += SavedTypes("ZD.QXClass.PDCType", {its.data, its.data});
    } else if (!its.control.empty()) {
        text += SavedBytes("ZD.QXClass.FlattenedPrivateDataCTL", folder.Read(its.control));
    } else if (!its.isInterface) {
        SaveControl(folder, control.c_str(), its.data ? its.data : TDImpPtr(GetEmptyClusterTDR()), its.classes,
                    its.savedAs);
        text += SavedBytes("ZD.QXClass.FlattenedPrivateDataCTL", folder.Read(control));
        std::filesystem::remove(folder / control);
    }
    for (const SavedMethod& method : its.methods) {
        const std::string file = (method.folder.empty() ? name + " methods/" : method.folder) + method.name;
        const TDImpPtr pane = method.pane || method.isStatic ? method.pane : DynamicPane();
        if (!std::filesystem::exists(folder / file)) SaveMethod(folder, name, file, pane, 0, false);
        if (!method.property.empty()) text += "<Item Name=\"" + method.property + "\" Type=\"Property Definition\">\n";
        text += "<Item Name=\"" + method.name + "\" Type=\"VI\" URL=\"../" + file + "\">" +
                SavedProperty("ZD.LibItem.Scope", "Int", std::to_string(method.scope)) +
                SavedProperty("ZD.ClassItem.IsStaticMethod", "Bool", method.isStatic ? "true" : "false") +
                SavedProperty("ZD.ClassItem.MustOverride", "Bool", method.mustOverride ? "true" : "false") +
                (pane ? SavedTypes("ZD.ClassItem.ConnectorPane", {pane}) : std::string()) + method.more + "</Item>\n";
        if (!method.property.empty()) text += "</Item>\n";
    }
    if (!its.parents.empty()) text += "<Item Name=\"Parent Libraries\" Type=\"Parent Libraries\">\n";
    for (const std::string& parent : its.parents)
        text += "<Item Name=\"" + parent + "\" Type=\"Parent\" URL=\"../" + FileOfItem(parent) + "\"/>\n";
    if (!its.parents.empty()) text += "</Item>\n";
    folder.Write(name + ".qxclass", text + "</QXClass>");
}
