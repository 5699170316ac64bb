// Reads the sections of an image. In all of them VIs and libraries stand in the order in which they are loaded.
#include "BIMG/BIMGLoader.h"
#include "BIMG/BIMGLoaderPriv.h"
#include "archives/QXLibp.h"
#include "execsys/CodeBlock.h"
#include "linker/FileLocator.h"
#include "mgcore/DebugStream.h"
#include "mgcore/PathExtensions.h"
#include "mgcore/QXExcept.h"
#include "mgcore/ResourceManager.h"
#include "qxrt/Errors.h"
#include "tdcore/QXData.h"
#include "tdcore/TD80ReadWrite.h"

// Sections stand in one flat array with kQuartiles slots for each part, so piece 2 of part 3 is
// slot 38; a section that isn't divided uses slot 0. The reader is a view of the section's bytes
// and carries its error, so call this once the section is complete and before FreeData, after
// which it would read as empty.
SectionReader BIMGLoader::Read(uint32_t section, uint32_t quartile) const {
    return m_sections[section * kQuartiles + quartile]->Read();
}

// The form of most sections: the length, 7 bits a byte | so many bytes, as QXDataReader reads them.
template <class F>
MgErr BIMGLoader::ReadStream(uint32_t section, uint32_t quartile, F read) {
    SectionReader in = Read(section, quartile);
    const std::span<const uint8_t> bytes = in.ReadBlock();
    // A length that runs past the section, or a section that failed to decompress, ends here,
    // before a reader is set up over an empty span.
    if (const MgErr err = in.Status()) return err;
    MemInputBuf buffer(bytes.data(), bytes.size());
    QXDataReader reader(&buffer, kRunningVersion, m_identity.GetContext(), GetSwappingEndianizer(),
                        QXDataReader::kFromFile);
    // An error that the callback returns goes first. If it returns none, the reader's own status
    // still reports a stream that ended too early, so callbacks needn't test each read.
    const MgErr err = read(reader);
    return err ? err : reader.Status();
}

// The sections follow each other behind the header, and fill the image.
MgErr BIMGLoader::ReadSections(uint32_t) {
    // Starts at the length that the header states, not at a fixed size, since older headers are
    // shorter. ReadImageHeader has refused lengths beyond the image, which subspan relies on.
    SectionReader in(GetImage().subspan(m_header.length));
    const auto take = [&](uint32_t part, uint32_t quartile) {
        LoadSection& section = *m_sections[part * kQuartiles + quartile];
        const MgErr err = section.Take(in);
        // Comes after Take, which marks a compressed section as pending. For a plain one this does
        // nothing, because Take has already reported it complete.
        if (!err) section.QueueIfReady(*m_engine);
        return err;
    };
    // Sections have no tag or offset, so this order alone tells which is which; one step out of
    // place would give every later section the wrong part. The sum is 9 here, 36 pieces of code,
    // panels and others, 7 between them, 1 for the extra paths and 24 pieces at the end: 77.
    for (const uint32_t part :
         {kExports, kMiscellaneous, kRefees, kTypes, kStrings, kLoadList, kResourceTable, kSaveRecords, kLibraryNames})
        if (const MgErr err = take(part, 0)) return err;
    for (uint32_t i = 0; i < kQuartiles; i++) {
        for (const uint32_t part : {kCode, kPanels, kOther})
            if (const MgErr err = take(part, i)) return err;
        // The seven undivided sections stand between the first and the second round of pieces.
        if (i) continue;
        for (const uint32_t part :
             {kLibraries, kTypeMaps, kDefaults, kConnectorPanes, kVILinks, kDataSpaceLinks, kPasswords})
            if (const MgErr err = take(part, 0)) return err;
    }
    if (const MgErr err = take(kExtraPaths, 0)) return err;
    for (const uint32_t part : {kNonEssential, kExtraData})
        for (uint32_t i = 0; i < kQuartiles; i++)
            if (const MgErr err = take(part, i)) return err;
    // Bytes behind the last section mean that image and reader disagree about the layout. After an
    // error BytesLeft is 0, so the error itself is returned.
    return in.BytesLeft() ? MgErr{kErrPastEnd} : in.Status();
}

// Has to run before the steps that index m_vis or use its resources.
MgErr BIMGLoader::SizeTables(uint32_t) {
    // The callback is kept by the resources, which the loader owns through m_vis. A shared pointer
    // here would close a circle and keep the loader alive for ever; with the weak one, resources
    // that outlive the loader get kErrNotInFile.
    const std::weak_ptr<BIMGLoader> self = weak_from_this();
    const auto loadRest = [self]() -> MgErr {
        const std::shared_ptr<BIMGLoader> loader = self.lock();
        return loader ? loader->LoadTo(kAllResources) : MgErr{kErrNotInFile};
    };
    m_vis.resize(m_header.vis);
    for (VI& vi : m_vis) vi.resources = std::make_shared<ImageResources>(loadRest);
    return kErrNone;
}

// --- Resources

// Resources that weren't compressed have other type names for their readers.
static uint32_t KeyOfType(uint32_t type) {
    // The resource table and the mixed sections pass their types through here, so that they agree
    // with the keys that FileResources uses: "VICD" becomes "VCDD", under which the code section
    // is filed. Other types stay as they are.
    return type == FourCC("VICD")   ? FourCC("VCDD")
           : type == FourCC("DFDS") ? FourCC("DFDD")
           : type == FourCC("TM80") ? FourCC("TM8D")
                                    : type;
}

// For each VI: u32 types | for each its code, u32 resources
MgErr BIMGLoader::ReadResourceTable(uint32_t) {
    SectionReader in = Read(kResourceTable);
    for (VI& vi : m_vis) {
        // The count isn't checked beforehand; a false one ends at the first read past the section,
        // as the status then stops the loop.
        for (uint32_t left = in.ReadUInt32(); left && !in.Status(); left--) {
            const uint32_t type = KeyOfType(in.ReadTypeCode()), count = in.ReadUInt32();
            if (in.Status()) break;
            if (count > GetImage().size()) return kErrPastEnd;  // counting that many would take for ever
            if (const MgErr err = vi.resources->Expect(type, count)) return err;
        }
    }
    return in.Status();
}

// u32 count | for each resource: its size, or all ones for none; the bytes
MgErr BIMGLoader::ReadRun(SectionReader& in, VI& vi, uint32_t type, std::vector<std::unique_ptr<CodeBlock>>* code) {
    // In the 7-bit form this value takes five bytes, FF FF FF FF 0F.
    constexpr uint32_t kAbsent = 0xFFFFFFFF;
    const uint32_t count = in.ReadUInt32();
    for (uint32_t i = 0; i < count && !in.Status(); i++) {
        const uint32_t size = in.ReadVarUInt();
        const std::span<const uint8_t> bytes = size == kAbsent ? std::span<const uint8_t>() : in.ReadBytes(size);
        if (in.Status()) break;
        // An absent resource and an empty one both have size 0. The pointer tells them apart for
        // Add: null for absent, not null for empty.
        const void* const data = size == kAbsent ? nullptr
                                 : bytes.empty() ? ""
                                                 : static_cast<const void*>(bytes.data());
        if (const MgErr err = vi.resources->Add(type, i, data, bytes.size())) return err;
        if (!code) continue;
        // The code is prepared here, on many threads. Code that is refused is refused again, and reported, when the VI
        // is loaded.
        MgErr err;
        // An absent or empty resource gets a null entry too, so that the position in the vector
        // stays equal to the resource's index i.
        code->push_back(bytes.empty() ? nullptr : CodeBlock::Create(bytes, &err));
    }
    return in.Status();
}

// Files one section that holds a single type: a run of resources for each VI, in the order of
// m_vis, without VI numbers. A section must therefore have a run, if only a count of 0, for each
// VI in its range.
template <uint32_t section, uint32_t type>
MgErr BIMGLoader::FileResources(uint32_t quartile) {
    const bool isWhole = section != kCode && section != kPanels;
    const auto count = static_cast<uint32_t>(m_vis.size());
    // The pieces of a divided section cover separate VIs, so tasks for different pieces don't
    // append to the same code vector. With 30 VIs, piece 0 holds VIs 0 and 1, and piece 11 holds
    // 22 to 29.
    const ItemRange range = isWhole ? ItemRange{0, count} : WorkRange(count, quartile);
    SectionReader in = Read(section, quartile);
    for (uint32_t i = range.first; i < range.end; i++)
        if (const MgErr err = ReadRun(in, m_vis[i], type, section == kCode ? &m_vis[i].code : nullptr)) return err;
    // Gives back the decompressed bytes as soon as they are filed, instead of when the loader
    // goes. The section can't be read again afterwards; the local reader still has its status.
    m_sections[section * kQuartiles + quartile]->FreeData();
    return in.Status();
}
// The template's body is in this source file, so a pair of section and type that is used elsewhere
// has to be instantiated here, or it won't link. The types are the keys that KeyOfType gives.
template MgErr BIMGLoader::FileResources<kTypeMaps, FourCC("TM8D")>(uint32_t);
template MgErr BIMGLoader::FileResources<kDefaults, FourCC("DFDD")>(uint32_t);
template MgErr BIMGLoader::FileResources<kConnectorPanes, FourCC("CONP")>(uint32_t);
template MgErr BIMGLoader::FileResources<kSaveRecords, FourCC("QXSR")>(uint32_t);
template MgErr BIMGLoader::FileResources<kVILinks, FourCC("CLIv")>(uint32_t);
template MgErr BIMGLoader::FileResources<kDataSpaceLinks, FourCC("CLId")>(uint32_t);
template MgErr BIMGLoader::FileResources<kLibraryNames, FourCC("LIBN")>(uint32_t);
template MgErr BIMGLoader::FileResources<kPanels, FourCC("FPHb")>(uint32_t);
template MgErr BIMGLoader::FileResources<kCode, FourCC("VCDD")>(uint32_t);

// Until the end: u32 VI | type | its resources
template <uint32_t section>
MgErr BIMGLoader::FileMixedResources(uint32_t quartile) {
    SectionReader in = Read(section, quartile);
    // BytesLeft is 0 after an error too, so a damaged run can't keep the loop going.
    while (in.BytesLeft()) {
        const uint32_t vi = in.ReadUInt32(), type = KeyOfType(in.ReadTypeCode());
        // A failed read gives 0, which would name the first VI, so the status is tested along with
        // the range.
        if (in.Status() || vi >= m_vis.size()) return kErrPastEnd;
        if (const MgErr err = ReadRun(in, m_vis[vi], type, nullptr)) return err;
    }
    m_sections[section * kQuartiles + quartile]->FreeData();
    return in.Status();
}
template MgErr BIMGLoader::FileMixedResources<kOther>(uint32_t);
template MgErr BIMGLoader::FileMixedResources<kNonEssential>(uint32_t);

// --- Names

// The length, then the form that ObjectConsolidatorReader describes.
MgErr BIMGLoader::ReadStrings(uint32_t) {
    // Needs the list from ReadRefees, whose paths serve as base paths after the image's own.
    SectionReader in = Read(kStrings);
    const std::span<const uint8_t> stream = in.ReadBlock();
    if (const MgErr err = in.Status()) return err;
    auto reader = std::make_shared<ObjectConsolidatorReader>(m_identity.GetContext());
    if (const MgErr err = reader->ReadTexts(stream)) return err;
    if (const MgErr err = reader->AddBasePath(PathRef(m_identity.GetPath()))) return err;
    for (const Refee& refee : m_refees)
        if (const MgErr err = reader->AddBasePath(refee.path)) return err;
    // Stored at the end, so a failure above leaves no half-read table behind. The three steps
    // below use the pointer without a test and can't start until this one has succeeded.
    m_consolidator = std::move(reader);
    return kErrNone;
}
MgErr BIMGLoader::UnflattenPaths(uint32_t) {
    return m_consolidator->ReadPaths();
}
MgErr BIMGLoader::UnflattenNames(uint32_t) {
    return m_consolidator->ReadNames();
}
MgErr BIMGLoader::UnflattenIdentities(uint32_t quartile) {
    return m_consolidator->ReadIdentities(quartile);
}

// Identities of the libraries | for each, how many VIs are loaded before it | identities of the VIs; all u32
MgErr BIMGLoader::ReadLoadList(uint32_t) {
    return ReadStream(kLoadList, 0, [&](QXDataReader& in) -> MgErr {
        // The stream holds numbers into the consolidator's table, so the identities have to be in
        // that table before this step runs.
        const auto next = [&] { return m_consolidator->GetIdentity(in.ReadUInt32()); };
        const auto addTo = [](PathIndex* paths, const LinkIdentity& identity, uint32_t i) {
            // The key is the real path, as in Find. Items without a path are left out, and can't
            // be found by one.
            if (FIsAPath(identity.GetPath())) paths->emplace(RealPath(identity), i);
        };
        // Checked before the tables grow, so a false count can't claim memory. Each library takes
        // two numbers and each VI one: 3 libraries and 10 VIs need 16 numbers, or 64 bytes. The
        // sum has 64 bits because twice a large 32-bit count would wrap.
        if (in.BytesLeft() / 4 < uint64_t{m_header.libraries} * 2 + m_header.vis) return kErrPastEnd;
        m_libraryIdentities.resize(m_header.libraries);
        m_thresholds.resize(m_header.libraries);
        for (LinkIdentity& identity : m_libraryIdentities) identity = next();
        for (uint32_t& threshold : m_thresholds) {
            threshold = in.ReadUInt32();
            // Equality is allowed: such a library comes after the last VI.
            if (threshold > m_header.vis) return kErrPastEnd;
        }
        for (VI& vi : m_vis) {
            vi.identity = next();
            vi.fileType = PathStringTypeFromExtension(vi.identity.GetName());
            // A null identity fails the whole image, whereas a missing path below is just
            // reported: the VI stays in the load order but gets no entry in m_viPaths.
            if (vi.identity.IsNull()) return kErrPastEnd;
            if (!FIsAPath(vi.identity.GetPath())) DbgMsg(kDWarnInternal) << "Empty path for: " << vi.identity;
            addTo(&m_viPaths, vi.identity, static_cast<uint32_t>(&vi - m_vis.data()));
        }
        // The number filed with each path is the library's position in the load list, which
        // GetLibrary uses as an index into m_libraries.
        for (uint32_t i = 0; i < m_header.libraries; i++) {
            if (m_libraryIdentities[i].IsNull()) return kErrPastEnd;
            addTo(&m_libraryPaths, m_libraryIdentities[i], i);
        }
        return kErrNone;
    });
}

// Relative paths are taken from the image's file itself, so they still hold after the image is
// moved: with the image at /apps/tool, lib/a becomes /apps/tool/lib/a. Paths of other kinds come
// back unchanged.
PathRef BIMGLoader::Absolute(const PathRef& saved) const {
    if (!saved.IsOfRootKind(PathRef::kRelative)) return saved;
    PathRef path(m_identity.GetPath());
    path.Append(saved);
    return path;
}
// Gives an empty PathRef when no path was read. A read error isn't returned here but stays in the
// reader's status, for the caller to test.
static PathRef ReadPathRef(QXDataReader& in) {
    AutoPath path;
    in.ReadPath(path.Var());
    return path ? PathRef(path.Get()) : PathRef();
}
// Reads a count, and refuses it when so many items can't fit: each takes at least a number of bytes.
static MgErr ReadCount(QXDataReader& in, uint32_t* count) {
    // With 100 bytes left, for instance, a count of 12 passes and 13 is refused before anything is
    // stored.
    constexpr uint32_t kLeast = 8;
    *count = in.ReadUInt32();
    if (const MgErr err = in.Status()) return err;
    return *count > in.BytesLeft() / kLeast ? MgErr{kErrPastEnd} : MgErr{kErrNone};
}

// u32 count | for each: path within the image's file, short text with its name
MgErr BIMGLoader::ReadExports(uint32_t) {
    return ReadStream(kExports, 0, [&](QXDataReader& in) -> MgErr {
        uint32_t count;
        if (const MgErr err = ReadCount(in, &count)) return err;
        for (; count; count--) {
            const PathRef inner = ReadPathRef(in);
            std::string name;
            in.ReadPStrString(name, 1);
            QualifiedName qualified;
            // Tested before the name is used, so that a cut-off entry isn't taken for a malformed
            // name.
            if (const MgErr err = in.Status()) return err;
            if (const MgErr err = qualified.SetFromString(name)) return err;
            const AutoPath path(Absolute(inner));
            // The identity gets the absolute path, while the map below keeps the inner path as
            // platform-independent text, which doesn't depend on where the image is.
            m_exports.push_back(LinkIdentity::Intern(qualified, m_identity.GetContext(), path));
            m_exportMap.emplace(name, inner.ToString(PathRefFormatPlatformIndependent()));
        }
        return kErrNone;
    });
}

// What the image refers to: u32 count | for each a path, and a text unless it is not-a-path
MgErr BIMGLoader::ReadRefees(uint32_t) {
    return ReadStream(kRefees, 0, [&](QXDataReader& in) -> MgErr {
        for (uint32_t left = in.ReadUInt32(); left && !in.Status(); left--) {
            Refee refee{ReadPathRef(in), {}};
            // An entry that is not-a-path has no text behind it; reading one would put the rest of
            // the stream out of step. Such entries are dropped, so positions in m_refees can
            // differ from those in the image.
            if (!refee.path.IsAPath()) continue;
            in.ReadLStrString(refee.text);
            refee.path = Absolute(refee.path);
            m_refees.push_back(std::move(refee));
        }
        return kErrNone;
    });
}

MgErr BIMGLoader::ReadMiscellaneous(uint32_t) {
    return ReadStream(kMiscellaneous, 0, [&](QXDataReader& in) -> MgErr {
        // The header's counts are the default for loaders whose information doesn't give any. It
        // may lower them but not raise them, as the tables are sized by the header.
        m_visToLoad = m_header.vis;
        m_librariesToLoad = m_header.libraries;
        const MgErr err = ReadMiscellaneousInfo(in);
        if (err || in.Status()) return err;
        return m_visToLoad > m_header.vis || m_librariesToLoad > m_header.libraries ? MgErr{kErrPastEnd}
                                                                                    : MgErr{kErrNone};
    });
}
// u32 each: the numbers of VIs, libraries and referred files
MgErr BIMGAppLoader::ReadMiscellaneousInfo(QXDataReader& in) {
    m_visToLoad = in.ReadUInt32();
    m_librariesToLoad = in.ReadUInt32();
    // The value isn't used, but reading it makes a stream that is too short show up in the status.
    in.ReadUInt32();
    return kErrNone;
}
// u8 whether callers adapt | text that identifies the library | path of its project | u32 number of referred files
MgErr BIMGPPLLoader::ReadMiscellaneousInfo(QXDataReader& in) {
    // m_visToLoad and m_librariesToLoad aren't touched, so all VIs and libraries that the header
    // counts are to be loaded.
    m_callersAdapt = in.ReadUInt8();
    in.ReadLStrString(m_guid);
    m_sourceProject = ReadPathRef(in);
    in.ReadUInt32();
    return kErrNone;
}

// The types that all VIs of a packed library share.
MgErr BIMGLoader::ReadTypes(uint32_t) {
    SectionReader in = Read(kTypes);
    const std::span<const uint8_t> bytes = in.ReadBlock();
    if (const MgErr err = in.Status()) return err;
    auto types = std::make_shared<TMTypeList>();
    PersistTDData persist(nullptr, m_identity.GetContext(), kRunningVersion);
    // A block without bytes stands for an empty list and is no error.
    const MgErr err = bytes.empty()
                          ? MgErr{kErrNone}
                          : UnFlattenListOfTypesFromBuffer(persist, bytes.data(), bytes.size(), *types, nullptr, false);
    if (err) return err;
    m_types = std::move(types);
    // Needs the resources that SizeTables creates. In an application the list is kept in m_types
    // but not handed to the VIs.
    for (VI& vi : m_vis)
        if (IsPackedLibrary()) vi.resources->sharedTypes = m_types;
    return kErrNone;
}

// u32 count | for each, in rising order: u32 VI, the digest of its password
MgErr BIMGLoader::ReadPasswords(uint32_t) {
    return ReadStream(kPasswords, 0, [&](QXDataReader& in) -> MgErr {
        // Signed and wider than the VI numbers, so that -1 lets VI 0 come first. Each number must
        // exceed the one before it: 2, 5 passes, while 5, 5 or 5, 2 is refused, so no VI gets two
        // digests.
        int64_t last = -1;
        for (uint32_t left = in.ReadUInt32(); left && !in.Status(); left--) {
            const uint32_t vi = in.ReadUInt32();
            MD5Bytes digest = {};
            in.ReadBytes(digest.data(), digest.size());
            if (in.Status() || vi >= m_vis.size() || vi <= last) return kErrPastEnd;
            m_vis[vi].password = digest;
            last = vi;
        }
        return kErrNone;
    });
}

// --- Other files

// u32 files, u32 menus that programs load | their paths, which may be those on the machine that built the image
MgErr BIMGLoader::ReadExtraPaths(uint32_t) {
    return ReadStream(kExtraPaths, 0, [&](QXDataReader& in) -> MgErr {
        const uint32_t plain = in.ReadUInt32(), menus = in.ReadUInt32();
        // Added in 64 bits, since two large 32-bit counts could wrap to a small sum.
        for (uint64_t left = uint64_t{plain} + menus; left && !in.Status(); left--) {
            const PathRef saved = ReadPathRef(in);
            PathRef inner;
            // In a packed library, a saved path that leads through a packed library is cut down to
            // the part inside it, which is then put behind the image's present path. The folder on
            // the building machine drops out. A path that can't be divided is used whole.
            const bool isInside = IsPackedLibrary() && !QXLibpDivideQXLibpPath(saved, nullptr, &inner);
            const PathRef path = Absolute(isInside ? inner : saved);
            m_extraFiles.push_back({path, path.Depth() ? path.ElementName() : std::string(), {}});
        }
        // The plain files come first and the menus after them, so this count is the border between
        // both in m_extraFiles.
        m_plainExtraFiles = plain;
        return kErrNone;
    });
}
// For each file: u8 whether it is no menu, u32 size, the bytes
MgErr BIMGLoader::ReadExtraData(uint32_t quartile) {
    return ReadStream(kExtraData, quartile, [&](QXDataReader& in) -> MgErr {
        // Uses the number of files, so ReadExtraPaths must be done. Each piece fills just the
        // entries in its own range; with 5 files, pieces 5 to 11 have none.
        const ItemRange range = WorkRange(static_cast<uint32_t>(m_extraFiles.size()), quartile);
        for (uint32_t i = range.first; i < range.end; i++) {
            const bool isPlain = in.ReadUInt8();
            const uint32_t size = in.ReadUInt32();
            // The flag repeats what the position already tells, so a mismatch shows that the data
            // doesn't belong to this list. The size is compared before any bytes are fetched.
            if (in.Status() || isPlain != (i < m_plainExtraFiles) || size > in.BytesLeft()) return kErrPastEnd;
            const uint8_t* const bytes = size ? in.GetBytes(size) : nullptr;
            if (bytes) m_extraFiles[i].data.assign(bytes, bytes + size);
        }
        return kErrNone;
    });
}

// --- Look-ups

int32_t BIMGLoader::Find(const PathIndex& index, const PathRef& path) {
    // Both sides go through RealPath, here and when the index is filled; otherwise two spellings
    // of one file wouldn't meet. The answer is -1 when there is none.
    const auto found = index.find(RealPath(path));
    return found == index.end() ? -1 : static_cast<int32_t>(found->second);
}
int32_t BIMGLoader::FindVIIndex(const PathRef& path) const {
    return Find(m_viPaths, path);
}
std::shared_ptr<CProjectData> BIMGLoader::GetLibrary(const PathRef& path) const {
    const int32_t index = Find(m_libraryPaths, path);
    // The paths are filed by ReadLoadList, which doesn't fill m_libraries, so a known path can
    // have an index beyond its end; the answer is then null.
    return index < 0 || static_cast<size_t>(index) >= m_libraries.size() ? nullptr
                                                                         : m_libraries[static_cast<size_t>(index)];
}
const BIMGLoader::ExtraFile* BIMGLoader::FindExtraFile(const PathRef& path) const {
    const PathRef real = RealPath(path);
    // An exact path wins over all matches by name. The second pass leaves out plain files, so
    // those are found by their full path alone. The pointer returned leads into m_extraFiles and
    // holds while that vector doesn't change.
    for (const ExtraFile& file : m_extraFiles)
        if (file.path.Compare(real, PathRef::kExact)) return &file;
    for (size_t i = m_plainExtraFiles; i < m_extraFiles.size(); i++)  // finds menus of an application that was moved
        if (real.Depth() && m_extraFiles[i].name == real.ElementName()) return &m_extraFiles[i];
    return nullptr;
}

MgErr BIMGLoader::GetItemInfo(const PathRef& path, ArchivedFileInfo* info) const {
    const int32_t vi = FindVIIndex(path);
    if (vi < 0 && Find(m_libraryPaths, path) < 0 && !FindExtraFile(path)) return kErrNotFound;
    // Just VIs have a stored type; for libraries and extra files it comes from the extension of
    // the path asked for.
    const uint32_t type = vi < 0 ? PathStringTypeFromExtension(path.ElementName()) : m_vis[size_t(vi)].fileType;
    *info = {type, FourCC("QRNX"), 0, m_date};
    return kErrNone;
}

MgErr BIMGLoader::OpenItemResourceFile(const PathRef& path, uint32_t* file) {
    *file = 0;
    const int32_t vi = FindVIIndex(path);
    // A VI is opened on the resources it shares with the loader, while an extra file below is
    // opened on a copy of its bytes. A path that is known just as a library's gives kErrNotFound.
    if (vi >= 0) return OpenImageResources(m_vis[static_cast<size_t>(vi)].resources, file);
    const ExtraFile* const extra = FindExtraFile(path);
    if (!extra) return kErrNotFound;
    AutoDSHandle<> copy;
    if (const MgErr err = DSSetHandleFromBytes(copy.Var(), extra->data.data(), extra->data.size())) return err;
    const MgErr err = ROpenFileNoCache(copy.Get(), 1, file, nullptr, nullptr);
    // An opened file keeps the handle, so the guard lets go of it; after a failure the guard still
    // frees the copy.
    if (!err) copy.Release();
    return err;
}

MgErr BIMGLoader::ExtractItemToHandle(const PathRef& path, UHandle* bytes) {
    *bytes = nullptr;
    const int32_t vi = FindVIIndex(path);
    if (const ExtraFile* const extra = vi < 0 ? FindExtraFile(path) : nullptr)
        return DSSetHandleFromBytes(bytes, extra->data.data(), extra->data.size());
    if (vi < 0) return kErrNotFound;
    // The VI is put together again from its resources, so all of them must be there before they
    // are listed.
    if (const MgErr err = LoadTo(kAllResources)) return err;
    const VI& its = m_vis[static_cast<size_t>(vi)];
    uint32_t file;
    if (const MgErr err = RCreateMemFile(&file, FourCC("QRNX"), its.fileType)) return err;
    MgErr err = kErrNone;
    for (const uint32_t type : its.resources->GetTypes()) {
        Resource* resource;
        // Indices start at 1, and the first one that GetByIndex refuses ends the type. An error in
        // err also stops the loops for the remaining types.
        for (int32_t i = 1; !err && !its.resources->GetByIndex(type, i, &resource); i++) {
            int32_t id = 0;
            resource->GetInfo(&id, nullptr, nullptr);
            AutoDSHandle<> copy;
            err = DSSetHandleFromBytes(copy.Var(), resource->DataPtr(), resource->DataSize());
            // Release hands the copy over to the file. The id is kept, so the resource has the
            // same one in the new file.
            if (!err) err = RAdd(copy.Release(), file, type, id, nullptr);
        }
    }
    // The bytes are fetched while the file is open. It is closed after an error as well, and the
    // earlier error is the one returned.
    if (!err) err = RGetMemFileHandle(file, bytes);
    const MgErr closed = RCloseFile(file);
    return err ? err : closed;
}
