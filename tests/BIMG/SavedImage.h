// Images of applications and packed libraries for tests, made of VIs that are saved for them:
//
//     SavedImage image;
//     image.Save<diagram>("callee.vi", 1);
//     image.Save<diagram>("caller.vi", 2, "callee.vi");
//     image.exports = {"caller.vi"};
//     folder.Write("Tools.qxlibp", image.Bytes());
#pragma once
#include <map>

#include "saveload/SavedVI.h"

// The file of a built application or library, with its image.
inline void WriteProgramFile(const std::string& name, const std::string& image) {
    PathRef path = P(name);
    uint32_t file = 0;
    EXPECT_EQ(0, RCreateFile(&path, 1, FourCC("QRNX"), FourCC("QXAR"), 0600));
    EXPECT_EQ(0, ROpenFile(&path, 0, &file, nullptr, nullptr));
    EXPECT_EQ(0, RAdd(HandleOf(image), file, FourCC("BIMG"), 0, nullptr));
    EXPECT_EQ(0, RCloseFile(file));
    // The resource file is closed by now, so these bytes land behind all that it wrote. The length
    // is given because the text has zero bytes in it, at which it would otherwise end.
    std::ofstream(name, std::ios::app | std::ios::binary).write("APPB\0\0\0\4\0\0\0\x41\0\0\0\0", 16);
}

// Names and texts get a number at first use, and the lists and library elements refer to them by
// it. SaveWith shares that numbering with the VIs being saved; Bytes then reads their files back
// and arranges the resources in sections. Set the public fields before calling Bytes, and keep the
// object where it is, since m_tables points into it.
class SavedImage {
public:
    // library: the file name of a packed library, which is the first name of its items.
    explicit SavedImage(std::string library = {}) : m_library(std::move(library)) {
        // Takes number 0, for an application with the empty name, so the names of VIs start at 1
        // in both cases. Strings gives this item the path of the image itself.
        Identity(m_library);
        for (const char* const type : {kLibraryType, kVIType}) Text(type);
        m_tables.identityOf = [this](const std::string& name) { return Identity(name); };
        // Only the VIs of a packed library share one list of types. Bytes writes it as a section,
        // and Resources leaves out the VCTP of each VI in return.
        if (!m_library.empty()) m_tables.types = &m_types;
    }

    template <Diagram diagram>
    void Save(const char* name, uint8_t number, const char* callee = nullptr, bool controls = false,
              bool runsWhenOpened = false) {
        SaveWith(name, [&] { SaveVI<diagram>(m_folder, name, number, callee, 0, controls, runsWhenOpened); });
    }
    // Any VI that save writes into folder(). A role of the library of controls has that in front of its name.
    template <class F>
    void SaveWith(const std::string& name, F save) {
        // The tables are in force only while save runs, so VIs that a test saves elsewhere stay
        // out of this numbering.
        gSavedFor = &m_tables;
        save();
        gSavedFor = nullptr;
        // The order of saving is the order in the image: the runs, the mixed sections and the load
        // list all follow m_vis.
        m_vis.push_back(name);
    }
    const TempFolder& Folder() const { return m_folder; }

    // Names as given to Save, with the prefix of controls where they have one. Bytes writes them
    // without checking that such a VI was saved.
    std::vector<std::string> exports;
    std::vector<std::string> refees;  // paths of packed libraries, as texts
    // Goes into the header alone; the types and the library elements are written with
    // kRunningVersion whatever this says.
    uint32_t version = kRunningVersion;
    std::string menuFile = "menu";     // what menu.rtm holds, beside notes.txt
    // Has to stay two bytes long, as the fixed header size of 34 counts on it.
    std::string machine = "\x13\x09";  // a system and a processor
    bool callersAdapt = false;         // of a packed library
    bool hasLibrary = false;           // with all VIs: that of a packed library has its name, others libraryName. With
                                       // controls, a packed library has theirs as an item
    static constexpr const char* libraryName = "Tank.qxlib";
    std::string controls;  // the library of an application, when it has some of the VIs: those that are named so. It
                           // makes controls, or is a class or a plain one
    std::map<std::string, std::string> properties;  // of that library, all of the type "Bin"
    // The keys are full names, with any prefix of controls, because Element looks them up before
    // it cuts that off.
    std::map<std::string, std::string> listedAs;    // VIs whose names the library's own element has otherwise
    std::string friendVI;                           // of a plain library
    // Changes the contents of the section at this place in the file, before it is compressed.
    std::map<int, std::function<void(std::string*)>> damage;

    std::string Bytes() {
        const bool isPacked = !m_library.empty();
        // Made long before its section is added, because making the elements hands out names and
        // texts that the section from Strings must hold.
        std::string ofLibraries = hasLibrary ? Block(LibraryElement()) : std::string();
        // A packed library can contain the library of controls. There are two elements then, its
        // own first, and the load list names them in the same order.
        const bool hasBoth = hasLibrary && isPacked && !controls.empty();
        if (hasBoth) ofLibraries = Block(PackedElement()) + ofLibraries;
        std::vector<std::map<uint32_t, std::vector<std::string>>> all;
        for (const std::string& name : m_vis) all.push_back(Resources(name));
        const auto count = static_cast<uint32_t>(all.size());
        const auto runs = [&](const char(&type)[5], uint32_t first, uint32_t end) {
            std::string out;
            // Looking up a type that a VI lacks adds an empty list to its map, which Run writes as
            // a count of 0. The table below must therefore be complete before the first run is
            // made, or it would count types that the VI does not have.
            for (uint32_t i = first; i < end; i++) out += Run(all[i][FourCC(type)]);
            return out;
        };
        std::string types, loadList, table;
        if (isPacked) {
            PersistTDData alone(kRunningVersion);
            UHandle flat = nullptr;
            EXPECT_EQ(0, FlattenListOfTypes(alone, m_types, nullptr, &flat, false));
            types = BytesOf(flat);
            DSDisposeHandle(flat);
        }
        const uint32_t libraries = hasLibrary + hasBoth;
        if (hasBoth) loadList = Word(Identity(m_library));
        if (hasLibrary) loadList += Word(Identity(NameOfLibrary()));
        // With two libraries the list is two identities, two zeros and then the VIs.
        for (uint32_t i = 0; i < libraries; i++) loadList += Word(0);
        for (const std::string& name : m_vis) loadList += Word(Identity(name));
        for (auto& vi : all) {
            table += Word(static_cast<uint32_t>(vi.size()));
            for (const auto& [type, list] : vi) table += Code(type) + Word(static_cast<uint32_t>(list.size()));
        }
        std::string exported = Word(static_cast<uint32_t>(exports.size()));
        // With controls C.qxclass in Tools.qxlibp, the export C.qxclass:Run.vi gets the path
        // Run.vi and the name Tools.qxlibp:C.qxclass:Run.vi.
        for (const std::string& name : exports)
            exported += FlatPath(IsOfControls(name) ? name.substr(name.find(':') + 1) : name) + Short(Qualified(name));
        std::string needed = Word(static_cast<uint32_t>(refees.size()));
        for (const std::string& path : refees) needed += FlatPath(path) + Word(0);
        const std::string misc =
            isPacked ? std::string(1, char(callersAdapt)) + Long("{guid}") + FlatPath("Made.qxproj") + Word(0)
                     : Word(count) + Word(libraries) + Word(0);

        // These are kept out of the essential mixed sections because they get into the image
        // another way: DTHP through mixed(false), the others as runs. A type added here needs such
        // a way too, or it is lost.
        static constexpr const char* kOwnSections[] = {"QXSR", "LIBN", "CONP", "DFDD", "CLIv",
                                                       "CLId", "TM8D", "VCDD", "FPHb", "DTHP"};
        // In a run the position tells the VI, as each VI has an entry. Here a VI can have several
        // entries or none, so each one carries the index and the type.
        const auto mixed = [&](bool essential, uint32_t first, uint32_t end) {
            std::string out;
            for (uint32_t i = first; i < end; i++)
                for (const auto& [type, list] : all[i]) {
                    const bool isOwn = std::any_of(std::begin(kOwnSections), std::end(kOwnSections),
                                                   [&](const char* one) { return !std::memcmp(&type, one, 4); });
                    if (essential ? !isOwn : type == FourCC("DTHP")) out += Word(i) + Code(type) + Run(list);
                }
            return out;
        };
        std::string sections;
        int place = 0;
        // This isPacked means compressed. It hides the outer one, which tells of a packed library.
        const auto add = [&](std::string content, bool isPacked = true) {
            // Places count from 1, and an empty section takes one too. The length is written after
            // the change and the compression, so it fits a damaged section as well.
            if (const auto change = damage.find(++place); change != damage.end()) change->second(&content);
            if (isPacked && !content.empty()) content = Packed(content);
            sections += Word(static_cast<uint32_t>(content.size())) + content;
        };
        add(Block(exported));
        add(Block(misc));
        add(Block(needed), false);
        add(Block(types));
        // A name or text that is new after this point would get a number that this section lacks.
        add(Block(Strings()));
        add(Block(loadList));
        add(table);
        add(runs("QXSR", 0, count));
        add(runs("LIBN", 0, count));
        // Splits the VIs into twelve groups. Up to 12 VIs have a group each and the other groups
        // are empty: with 3 VIs, q = 5 gives 3 to 3. Beyond that the last group takes the
        // remainder: 30 VIs make eleven groups of 2 and one from 22 to 30.
        const auto quartile = [&](uint32_t q) {
            const uint32_t each = count / 12, first = count <= 12 ? std::min(q, count) : q * each;
            return std::pair(first, count <= 12 ? std::min(q + 1, count) : q == 11 ? count : first + each);
        };
        for (uint32_t q = 0; q < 12; q++) {
            const auto [first, end] = quartile(q);
            add(runs("VCDD", first, end));
            add(runs("FPHb", first, end), false);
            add(mixed(true, first, end));
            // What belongs to the whole image follows the first group only, at places 13 to 19. A
            // later group q starts at place 17 + 3q, so q = 1 starts at 20.
            if (q) continue;
            add(ofLibraries);
            add(runs("TM8D", 0, count));
            add(runs("DFDD", 0, count));
            add(runs("CONP", 0, count));
            add(runs("CLIv", 0, count));
            add(runs("CLId", 0, count));
            add(Block(Word(1) + Word(0) + std::string(16, 'p')));
        }
        const std::string builtAs = "/builds/" + (isPacked ? m_library : "program");
        add(Block(Word(1) + Word(1) + FlatPath("notes.txt") + FlatPath(builtAs + "/menu.rtm")));
        for (uint32_t q = 0; q < 12; q++) add(mixed(false, quartile(q).first, quartile(q).second));
        add(Block("\1" + Word(5) + "notes"));
        // The zero byte is made as a string, since a literal of it would be added as an empty
        // text.
        add(Block(std::string(1, '\0') + Long(menuFile)));
        for (uint32_t q = 2; q < 12; q++) add(Block(""));
        // 9 sections in front, 3 for each of 12 groups, 7 after the first group, 1 of paths, 12
        // mixed and 12 of file contents make 77. Adding or dropping one shifts the keys of damage
        // behind it.
        EXPECT_EQ(77, place);
        // The header is 4 + 4 bytes, 2 of machine and six words of 4, which makes 34. The size in
        // it covers header and sections.
        return "BIMG" + Word(34) + machine + Word(static_cast<uint32_t>(34 + sections.size())) + Word(version) +
               Word(34) + Word(libraries) + Word(count) + Word(1) + sections;
    }

    static std::string Word(uint32_t value) {
        char bytes[4];
        GetSwappingEndianizer()->Copy32Out(&value, bytes);
        return {bytes, 4};
    }
    uint32_t Identity(const std::string& name) { return NumberOf(name, &m_names, &m_nameNumbers); }

    // Enough for PackedElement and LibraryElement, which need only names. Bytes would also open a
    // file of this name in the folder.
    void AddMember(const std::string& name) {  // without a VI
        m_vis.push_back(name);
        Identity(name);
    }
    // Texts, paths, names and identities; each item has one of each, and its path is the image's with its name.
    std::string Strings() {
        std::string texts, paths, names, identities;
        for (size_t i = 0; i < m_names.size(); i++) {
            const size_t colon = m_names[i].find(':');  // an item of the packed library that this one needs
            const bool isControl = IsOfControls(m_names[i]), isWhole = m_names[i] == m_library;
            const bool isOther = colon != std::string::npos && !isControl;
            const uint32_t own = Text(isOther || isControl ? m_names[i].substr(colon + 1) : m_names[i]);
            // Path 4 is the image, then comes one for each of refees, then the items: with one
            // refee, item 2 has 4 + 1 + 1 + 2 = 8.
            const uint32_t item = 4 + 1 + static_cast<uint32_t>(refees.size() + i);
            const bool isAspect = isControl && m_names[i][colon + 1] < ' ';  // of a class, without a file
            // Items of another library lie under path 5, that of the first refee, whichever
            // library their name has.
            paths += Word(isOther ? 5 : 4) + Word(isAspect ? Text(controls) : own);
            // The parts go from the outermost library inwards, after their count: a.vi has 1 part
            // in an application and 2 in a packed library, where C.qxclass:a.vi has 3 if C.qxclass
            // is controls.
            if (isControl)
                names +=
                    (m_library.empty() ? Word(2) : Word(3) + Word(Text(m_library))) + Word(Text(controls)) + Word(own);
            else if ((m_library.empty() && !isOther) || isWhole)
                names += Word(1) + Word(own);
            else
                names += Word(2) + Word(Text(isOther ? m_names[i].substr(0, colon) : m_library)) + Word(own);
            identities += Word(isWhole ? 4 : item) + Word(static_cast<uint32_t>(i));
        }
        // Has to follow the loop, which still adds texts. The length does not count the closing
        // zero.
        for (const std::string& text : m_texts) texts += Long(text) + '\0';
        return Word(static_cast<uint32_t>(texts.size())) + Word(static_cast<uint32_t>(paths.size())) +
               Word(static_cast<uint32_t>(names.size())) + Word(static_cast<uint32_t>(identities.size())) + texts +
               paths + names + identities;
    }
    // The caller keeps children in step with the elements in inner. Calling this also registers
    // the name, so it must happen before Strings.
    std::string Element(uint32_t kind, const std::string& name, const char* type, const std::string& inner,
                        size_t children, const std::string& properties = {}) {
        const auto other = listedAs.find(name);
        const std::string listed = other == listedAs.end() ? name.substr(name.find(':') + 1) : other->second;
        return Word(kind) + Word(Text(name)) + Word(Identity(name)) + Word(Text(type)) + Word(Text(listed)) +
               Word(static_cast<uint32_t>(children)) + Word(static_cast<uint32_t>(inner.size())) +
               Word(!properties.empty()) + Word(static_cast<uint32_t>(properties.size())) + inner + properties;
    }
    // The packed library with the library of controls, and the VIs that are not in that.
    std::string PackedElement() {
        // The library of controls is listed without members, which are in its own element from
        // LibraryElement. The count starts at 1 for it.
        std::string members = Long(Element(3, controls, kClassType, "", 0));
        uint32_t count = 1;
        for (const std::string& name : m_vis) {
            if (IsOfControls(name)) continue;
            members += Long(Element(3, name, kVIType, "", 0));
            count++;
        }
        return Word(0x8F219B25) + Word(2) + Word(kRunningVersion) + Element(9, m_library, kLibraryType, members, count);
    }
    // The library with each VI as a member, or with those that make its controls.
    std::string LibraryElement() {
        const bool isClass = controls.ends_with(".qxclass"), isPlain = controls.empty() || controls.ends_with(".qxlib");
        std::string members;
        uint32_t count = 0;
        for (const std::string& name : m_vis) {
            if (!controls.empty() && !IsOfControls(name)) continue;
            // The role is the name up to its first dot: Face for Face.vi.
            const std::string own = name.substr(name.find(':') + 1), role = own.substr(0, own.find('.'));
            const std::string says = Word(Text("ZD.XItem.Name")) + '\1' + Word(Text(role));
            members += Long(isPlain || isClass ? Element(3, name, kVIType, "", 0)
                                               : Element(3, name, kRoleType, "", 0, Long(says)));
            count++;
        }
        if (isClass) {
            // For C.qxclass this is C.qxclass:C.ctl, which gets an identity although no VI is
            // saved for it.
            members +=
                Long(Element(3, controls + ":" + controls.substr(0, controls.find('.')) + ".ctl", kDataType, "", 0));
            count++;
        }
        if (!friendVI.empty()) {
            members += Long(Element(3, friendVI, kFriendsType, Long(Element(3, friendVI, kFriendVIType, "", 0)), 1));
            count++;
        }
        std::string own;
        // Here the value is the bytes themselves with their length, where the role above is the
        // number of a text. A plain library is written without these.
        for (const auto& [name, bytes] : properties) own += Long(Word(Text(name)) + '\3' + Long(bytes));
        return Word(0x8F219B25) + Word(2) + Word(kRunningVersion) +
               (isPlain   ? Element(9, NameOfLibrary(), kLibraryType, members, count)
                : isClass ? Element(5, controls, kClassType, members, count, own)
                          : Element(6, controls, kControlsType, members, count, own));
    }

private:
    std::string NameOfLibrary() const {
        return !controls.empty() ? controls : m_library.empty() ? libraryName : m_library;
    }
    // The colon matters: the library itself is not one of its own items, nor is an item of a
    // library whose name merely starts alike.
    bool IsOfControls(const std::string& name) const { return !controls.empty() && name.starts_with(controls + ":"); }
    std::string Qualified(const std::string& name) const { return m_library.empty() ? name : m_library + ":" + name; }
    // Seven bits to a byte, lowest first, with the high bit set on all but the last: 300 becomes
    // AC 02.
    static std::string VarUInt(uint32_t value) {
        std::string out;
        for (; value >= 0x80; value >>= 7) out += static_cast<char>(value | 0x80);
        return out + static_cast<char>(value);
    }
    // Empty content still gives one byte, a length of 0, so such a section is compressed where an
    // empty string is not.
    static std::string Block(const std::string& content) {
        return VarUInt(static_cast<uint32_t>(content.size())) + content;
    }
    // The length is a single byte, so the text can have at most 255.
    static std::string Short(const std::string& text) { return static_cast<char>(text.size()) + text; }
    static std::string Long(const std::string& text) { return Word(static_cast<uint32_t>(text.size())) + text; }
    static std::string Code(uint32_t type) {
        if (type == FourCC("VCDD")) type = FourCC("VICD");
        if (type == FourCC("DFDD")) type = FourCC("DFDS");
        if (type == FourCC("TM8D")) type = FourCC("TM80");
        return {reinterpret_cast<const char*>(&type), 4};
    }
    static std::string Run(const std::vector<std::string>& list) {
        std::string out = Word(static_cast<uint32_t>(list.size()));
        for (const std::string& one : list) out += Block(one);
        return out;
    }
    static std::string FlatPath(const std::string& text) {
        const PathRef path(text, PathRefFormatUnix());
        HandleOutputBuf out(64);
        MgErr err = kErrNone;
        FlattenPathToBuffer(AutoPath(path), &out, GetSwappingEndianizer(), &err);
        EXPECT_EQ(0, err);
        return BytesOf(out.ReleaseHandle(false));
    }
    std::map<uint32_t, std::vector<std::string>> Resources(const std::string& name) const {
        PathRef path = P(m_folder / name.substr(name.find(':') + 1));
        std::map<uint32_t, std::vector<std::string>> all;
        uint32_t file = 0;
        int32_t types = 0;
        EXPECT_EQ(0, ROpenFile(&path, 1, &file, nullptr, nullptr));
        EXPECT_EQ(0, RCountTypes(file, &types));
        for (int32_t i = 1; i <= types; i++) {
            uint32_t type = 0;
            UHandle data = nullptr;
            EXPECT_EQ(0, RGetIndType(file, &type, i));
            EXPECT_EQ(0, RGet(file, type, 0, &data));
            if (type == FourCC("LIvi")) type = FourCC("CLIv");
            if (type == FourCC("LIds")) type = FourCC("CLId");
            std::string bytes = BytesOf(data);
            // Puts the packed library in front of the one name there: the leading count 1 becomes
            // 2. An application has an empty m_library, which is found in any bytes, so its
            // sections stay as they are.
            if (type == FourCC("LIBN") && bytes.find(m_library) == std::string::npos)  // of a library in the packed one
                bytes = HeapStream::Number(2) + Short(m_library) + bytes.substr(HeapStream::Number(1).size());
            if (type != FourCC("VCTP") || m_library.empty()) all[type] = {bytes};
        }
        EXPECT_EQ(0, RCloseFile(file));
        return all;
    }

    uint32_t Text(const std::string& text) { return NumberOf(text, &m_texts, &m_textNumbers); }
    static uint32_t NumberOf(const std::string& text, std::vector<std::string>* all,
                             std::map<std::string, uint32_t>* numbers) {
        // The number is the position that the text gets in the list, so entries must not be
        // removed or reordered. A known text keeps its first number.
        const auto [found, isNew] = numbers->emplace(text, static_cast<uint32_t>(all->size()));
        if (isNew) all->push_back(text);
        return found->second;
    }

    const std::string m_library;
    const TempFolder m_folder;
    static constexpr const char *kLibraryType = "{CF31838A-5E97-4315-AE50-9EBA613BCBBB}",
                                *kVIType = "{D60740D6-F254-4BBC-5675-8858F35B810E}",
                                *kDataType = "{64A9BF48-4C55-45DB-8F18-9C796DA0C113}",
                                *kClassType = "{EFD740D6-F254-4BBC-5675-8858F35B820E}",
                                *kControlsType = "{2E4BD3AC-4E04-45C9-B6C5-AD138962C435}",
                                *kFriendsType = "{8BBF5BEC-12D5-4814-B3D9-15AC438E80A3}",
                                *kFriendVIType = "{66AFDC2B-F789-4AD6-8EAC-EF32962D25FB}",
                                *kRoleType = "{DAABD3DA-4F44-4C3D-8BA3-E5D035A4F27A}";
    ImageTables m_tables;
    TMTypeList m_types;
    std::vector<std::string> m_vis, m_names, m_texts;
    std::map<std::string, uint32_t> m_nameNumbers, m_textNumbers;
};
