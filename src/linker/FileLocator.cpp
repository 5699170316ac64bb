/*
 * Finds the file of an item that a program needs. Locate goes from the cheapest place to the
 * dearest: a file sent along or the recorded path, then the owning library's folder and the search
 * paths, and last the user. Each candidate passes through Try, which puts it into m_found and lets
 * CheckFile, overridden for VIs and for XML files, accept or refuse it. Throughout, kErrNotFound
 * means that the next place may be tried, while success and other errors end the search. The load
 * state is shared with other items: it holds the indexes, the folders of found files, the items
 * already missed and the user's wish to stop.
 */
#include "linker/FileLocator.h"

#include <filesystem>

#include "archives/ArchiveReading.h"
#include "archives/PseudoPaths.h"
#include "archives/QXFileContainer.h"
#include "archives/QXLibp.h"
#include "context/BoundFile.h"
#include "linker/Above.h"
#include "linker/InstanceVIs.h"
#include "linker/LinkObj.h"
#include "linker/SearchIndex.h"
#include "mgcore/PathExtensions.h"
#include "mgcore/QXExcept.h"
#include "mgcore/Settings.h"
#include "mgcore/StringUtils.h"
#include "mgcore/ThThread.h"
#include "mgcore/Time.h"
#include "qxrt/Archives.h"
#include "qxrt/Errors.h"
#include "qxrt/Files.h"
#include "qxrt/Resources.h"
#include "saveload/VIFileInfo.h"
#include "tdcore/QualifiedName.h"

static constexpr char kWithSubfolders[] = "*";  // in search paths: the folder and all below it

PathRef RealPath(const PathRef& path, uint64_t context) {
    return ResolvePseudoPath(path, context);
}
// Paths that differ as text may still name one file, for example through a link. With the error
// code, equivalent returns false for a missing file instead of throwing.
bool IsSameFile(const PathRef& a, const PathRef& b) {
    std::error_code missing;
    return a.Compare(b, PathRef::kExact) ||
           std::filesystem::equivalent(a.ToString(PathRefFormatUnix()), b.ToString(PathRefFormatUnix()), missing);
}

// The name must match in its case too. The identity passed in stands for the folder, and vi must
// already have its name, since it only gets a path here.
MgErr FindVIFileInFolder(const LinkIdentity& folder, LinkIdentity* vi) {
    return TryMgErr([&]() -> MgErr {
        const PathRef place = RealPath(folder);
        const std::vector<std::string> names = ListNamesIn(place.ToString(PathRefFormatUnix()));
        const auto found = std::ranges::find(names, vi->GetName());
        if (found == names.end()) return kErrNotFound;
        *vi = vi->WithPath(AutoPath(PathRef(place).Append(*found)));
        return vi->IsNull() ? MgErr{kErrNoMemory} : MgErr{kErrNone};
    });
}

// Only the answer 1 counts as a file here, while ResolvePathIgnoringCase takes any answer but 0 as
// something that exists.
MgErr FileLocator::CheckFile(bool) {
    return FExistsUseContainer(m_found.GetPath(), nullptr, 0) == 1 ? kErrNone : kErrNotFound;
}

// CheckFile reads the candidate from m_found, so it is set before the check and put back when the
// check refuses it. The next candidate then starts from the same name as this one did.
MgErr FileLocator::Try(const PathRef& path, bool isSearching) {
    const LinkIdentity before = m_found;
    m_found = m_found.WithPath(AutoPath(path));
    if (m_found.IsNull()) return kErrNoMemory;
    const MgErr err = CheckFile(isSearching);
    if (err) m_found = before;
    return err;
}

// The name in a folder or an archive that differs from the given one only in its case. Empty when there is none, or
// several.
static std::string NameIgnoringCase(const std::vector<std::string>& entries, const std::string& name) {
    std::string found;
    for (const std::string& entry : entries) {
        if (!IsSameNameInAnyCase(entry, name)) continue;
        if (!found.empty()) return {};
        found = entry;
    }
    return found;
}

// Walks down from the root and corrects one element at a time. If the disk has /Lib/sub/a.vi, then
// /lib/sub/A.vi becomes /Lib, /Lib/sub and /Lib/sub/a.vi. An element that exists as written is
// kept, even beside others that differ in case. The path is only changed on success, and true
// doesn't mean that it differs from before.
bool ResolvePathIgnoringCase(PathRef* path, LoadState* load) {
    PathRef found = *path;
    while (found.Depth()) found = found.Parent();
    for (uint32_t i = 0; i < path->Depth(); i++) {
        const std::string& wanted = path->ItemAt(static_cast<int32_t>(i));
        PathRef next = found;
        const AutoPath plain(next.Append(wanted));
        // In a real folder a missing name is just missing. Containers are only asked when the part
        // found so far is no folder, as it is inside an archive.
        if (FExists(plain) <= 0 && (found.IsFolder() || !FExistsUseContainer(plain, nullptr, 0))) {
            // A load has the names of folders in its indexes, which saves listing a folder again
            // for each item; without a load the folder is listed afresh.
            const std::string place = found.ToString(PathRefFormatUnix());
            const std::string name = load ? NameIgnoringCase(load->GetSearchIndexes().NamesIn(place), wanted)
                                          : NameIgnoringCase(ListNamesIn(place), wanted);
            if (name.empty()) return false;
            next = found;
            next.Append(name);
        }
        found = next;
    }
    if (!path->Depth()) return false;
    *path = found;
    return true;
}

// Some applications hold all files that were around them when they were built: the whole path leads on in their own
// file.
static PathRef PathInOwnFile(const LinkIdentity& item, const PathRef& path) {
    constexpr uint32_t kHoldsWholePaths = 0x20;
    // With the application's file at /opt/app, the path /home/a/x.vi becomes /opt/app/home/a/x.vi.
    // An empty path comes back when the item's context has no such file, or one without the flag.
    const std::shared_ptr<IBoundFile> own = GetBoundFile(item.GetContext());
    PathRef inside;
    if (!own || !(own->GetFlags() & kHoldsWholePaths) || own->GetPath(&inside)) return {};
    for (uint32_t i = 0; i < path.Depth(); i++) inside.Append(path.ItemAt(static_cast<int32_t>(i)));
    return inside;
}

MgErr FileLocator::LookForFile() {
    return TryMgErr([&]() -> MgErr {
        // Only an absolute path can be tried as it stands. A copy inside the application's own
        // file wins over one on the disk, and the exact path over one that differs in case.
        PathRef path = RealPath(m_found);
        if (!path.IsOfRootKind(PathRef::kAbsolute) || !path.Depth()) return kErrNotFound;
        if (const PathRef inside = PathInOwnFile(m_found, path); inside.Depth() && !Try(inside, false)) return kErrNone;
        const MgErr err = Try(path, false);
        // Programs may come from systems that ignore the case of names.
        const PathRef wanted = path;
        // An unchanged path has just been refused, so it isn't checked a second time. Errors other
        // than kErrNotFound aren't hidden by trying another spelling.
        if (err != kErrNotFound || !ResolvePathIgnoringCase(&path, &m_load) || path.Compare(wanted, PathRef::kExact))
            return err;
        return Try(path, false);
    });
}

MgErr FileLocator::TellProgress(uint32_t step, const PathRef& path) {
    if (m_load.flags & kLoadWithoutProgress) return kErrNone;
    return Heed(PostLoadProgress(static_cast<LoadStep>(step), m_wanted, path), step);
}

// Turns the answer of the progress window into an error. Answers about searching count only while
// a folder is searched; at other steps they are ignored. All that count give kErrCancelled, so the
// difference lies in the fields: kStopLoad sets isCancelled for the whole load, kBrowseForFile
// sets m_browses so that Locate goes on to AskUser, and kSearchNoMore ends searching for later
// items as well.
MgErr FileLocator::Heed(int32_t answer, uint32_t step) {
    const bool stops = answer == kStopLoad || answer == kStopItem;
    const bool isOfSearch = answer == kSkipSearch || answer == kBrowseForFile || answer == kSearchNoMore;
    if (!stops && !(isOfSearch && step == kSearchesFile)) return kErrNone;
    if (answer == kSearchNoMore) {
        m_load.searchesNoMore = true;
    } else {
        m_load.isCancelled = answer == kStopLoad;
        m_browses = answer == kBrowseForFile;
    }
    return kErrCancelled;
}

MgErr FileLocator::Locate() {
    if (const MgErr err = TellProgress(kLoadsItem, PathRef(m_wanted.GetPath()))) return err;
    const PathRef sent = FindSentFile(m_wanted, false);
    // When a file was sent along, the recorded path isn't tried at all.
    MgErr err = sent.IsAPath() ? Try(sent, true) : LookForFile();
    if (!err) m_how = sent.IsAPath() ? kLocatedElsewhere : kLocatedInPlace;
    // An item that was missed before in this load isn't searched again, nor is the user asked
    // again, unless the load is told to look again.
    const bool isKnownToMiss = !(m_load.flags & kLoadLooksAgain) && m_load.HasSearchedFor(m_wanted);
    if (err == kErrNotFound && !isKnownToMiss && !m_load.searchesNoMore) {
        err = TryMgErr([&] { return Search(); });
        // Returns at once, as m_found has no new path that could be noted as a found folder or a
        // replacement.
        if (err == kErrNotFound && IsFoundOtherwise()) {
            m_how = kLocatedElsewhere;
            return kErrNone;
        }
        // Who doesn't know where a statechart is isn't asked for each of its VIs.
        const bool isOfMissing = IsAmalgamationPieceName(m_wanted.GetQualifiedName()) &&
                                 m_load.HasSearchedFor(GetAmalgamatorIdentity(m_wanted));
        const bool asks = m_browses || (err == kErrNotFound && !isOfMissing);
        if (asks && !m_load.searchesNoMore) err = TryMgErr([&] { return AskUser(); });
        if (!err) m_how = kLocatedElsewhere;
        // Noted after any failure, a cancelled one too. Where the flags forbid searching nothing
        // is noted, because a later load step that may search must still do so.
        if (err && !(m_load.flags & (kLoadSearchesNot | kLoadForReference))) m_load.AddSearchedFor(m_wanted);
    }
    if (err) return err;
    const bool isMoved = m_how == kLocatedElsewhere;
    if (isMoved) m_load.AddFoundFolder(PathRef(m_found.GetPath()).Parent());
    // A replacement is also needed for a file in its old place if CheckFile has given m_found
    // another name, as ResFileLocator does when the file was saved under another library.
    return isMoved || !m_found.Matches(m_wanted) ? m_load.AddReplacement(m_wanted, m_found) : kErrNone;
}

// The user is asked for each missing file. After he has cancelled, the buttons of the progress window work for a
// moment, so that he can end the search for all others. True: he wants to choose this file after all.
bool FileLocator::WantsToChooseAgain() {
    constexpr int64_t kPauseMs = 2000;
    // Cleared first, since Heed leaves it alone for some answers and an old true would otherwise
    // be returned.
    m_browses = false;
    if (m_load.flags & kLoadWithoutProgress) return false;
    const PathRef folder = PathRef(m_wanted.GetPath()).Parent();
    // Polls about every 10 ms for at most 2 seconds, and ends early when nobody sees the window or
    // an answer has been heeded.
    for (const int64_t start = MonotonicMs(); MonotonicMs() - start < kPauseMs; ThSleep(10)) {
        const int32_t answer = PostLoadProgress(kSearchesFile, m_wanted, folder);
        if (answer == kNobodySees || Heed(answer, kSearchesFile)) break;
    }
    return m_browses;
}

// Can only be true while AskUser tries the chosen file, because m_isChosen is set just for that
// call.
bool FileLocator::HasOtherName() const {
    return m_isChosen && PathRef(m_found.GetPath()).ElementName() != m_found.GetName();
}

// Error 7 when nobody can be asked.
MgErr FileLocator::AskUser() {
    // Who has pressed the button to browse is asked in any case, even in a quiet load.
    if (!m_browses) {
        if (m_load.flags & (kLoadQuietly | kLoadSearchesNot | kLoadForReference)) return kErrNotFound;
        if (const MgErr err = WhyRefused(); err != kErrNotFound) return err;
    }
    for (;;) {
        PathRef chosen;
        MgErr err = AskForMissingFile(m_wanted, m_fileType, &chosen);
        m_load.GetSearchIndexes().ForgetNames();  // the user may have moved files to their places meanwhile
        if (err == kErrCancelled && !LookForFile()) return kErrNone;  // its disk was mounted meanwhile
        if (err == kErrCancelled && WantsToChooseAgain()) continue;
        if (err) return err;
        // The overrides of CheckFile read this flag: VIs accept a file with another name then, XML
        // files refuse one. It must not stay set for later candidates.
        m_isChosen = true;
        err = Try(chosen, false);
        m_isChosen = false;
        if (!err) return kErrNone;
        if (!AsksAgainAfter(err, chosen)) return kErrCancelled;
    }
}

// The folders that an entry of the search paths means in this load.
static std::vector<PathRef> FoldersOf(PathRef entry, const LoadState& load, uint64_t context) {
    const bool isSymbolic = entry.Depth() && entry.ItemAt(0).starts_with('<');
    if (isSymbolic && entry.IsOfRootKind(PathRef::kRelative))  // users leave out the slash in front
        entry = PathRef(PathRef::kAbsolute).Append(entry);
    if (isSymbolic && StdStringCaseEqual(entry.ItemAt(0), "<foundvi>")) return load.GetFoundFolders();
    if (GetPseudoPathType(entry) != kPseudoTopVI) {
        std::vector<PathRef> folders = ResolvePseudoFolder(entry, context);
        if (entry.ElementName() == kWithSubfolders)
            for (PathRef& folder : folders) folder = folder.Parent();
        return folders;
    }
    // A load may run inside another; the outermost one has the VI that the user has opened, so its
    // root counts.
    const LoadState* const first = LoadState::Outermost();
    const PathRef top = RealPath((first ? first : &load)->root);
    if (!top.IsOfRootKind(PathRef::kAbsolute) || !top.Depth()) return {};
    PathRef folder = top.Parent();
    // The first item is the symbol and a closing "*" is no folder, so both are left out. With the
    // top VI at /p/main.vi, an entry of the symbol, "lib" and "*" has depth 3, end is 2, and only
    // "lib" is appended: /p/lib.
    const uint32_t end = entry.Depth() - (entry.ElementName() == kWithSubfolders ? 1 : 0);
    for (uint32_t i = 1; i < end; i++) folder.Append(entry.ItemAt(static_cast<int32_t>(i)));
    return {folder};
}

MgErr FileLocator::Search() {
    if (m_load.flags & (kLoadSearchesNot | kLoadForReference)) return kErrNotFound;
    if (const PathRef sent = FindSentFile(m_wanted, true); sent.IsAPath()) return Try(sent, true);
    const QualifiedName& name = m_wanted.GetQualifiedName();
    if (name.Size() > 1) {  // items in a library are searched with it
        QualifiedName owner;
        if (const MgErr err = owner.PrependNames(name, 1)) return err;
        // The library is only looked up in memory. If it isn't there, the search goes on with the
        // search paths.
        const LinkObj* const library =
            LookupLinkObj(LinkIdentity::Intern(owner, m_wanted.GetContext(), nullptr), FourCC("LIBR"));
        const PathRef path = library ? RealPath(library->GetIdentity()) : PathRef();
        if (path.IsOfRootKind(PathRef::kAbsolute) && path.Depth()) {
            PathRef packed;
            if (!QXLibpDivideQXLibpPath(path, &packed, nullptr)) return SearchPackedLibrary(packed);
            // The VIs of a statechart lie in its file, so its folder needn't be searched.
            if (IsAmalgamationPieceName(name)) return Try(PathRef(path).Append(m_wanted.GetName()), true);
            const MgErr err = SearchFolder(path.Parent());
            if (err != kErrNotFound) return err;
        }
    }
    // Runs over a copy, so that the loop stays valid even if the load's list changes during the
    // search.
    for (const PathRef& entry : std::vector<PathRef>(m_load.GetSearchPaths())) {
        for (const PathRef& folder : FoldersOf(entry, m_load, m_wanted.GetContext())) {
            if (!folder.IsOfRootKind(PathRef::kAbsolute) || !folder.Depth()) continue;
            // The "folder" may be an archive.
            const bool isDeep = entry.ElementName() == kWithSubfolders && !folder.IsFile();
            MgErr err = isDeep ? SearchFolder(folder) : MgErr{kErrNotFound};
            // Libraries may have another name here.
            if (err == kErrNotFound) err = Try(PathRef(folder).Append(m_wanted.GetName()), true);
            if (err != kErrNotFound) return err;
        }
    }
    return IsAmalgamationPieceName(name) ? SearchStatechart() : MgErr{kErrNotFound};
}

// An item that isn't in its packed library is nowhere else.
MgErr FileLocator::SearchPackedLibrary(const PathRef& library) {
    // AskUser heeds this flag too, so the user isn't asked for the item either.
    m_load.flags |= kLoadSearchesNot;
    PathRef item;
    const MgErr err = QXLibpFindItemPath(library, m_wanted.GetDisplayString(), &item, m_wanted.GetContext());
    return err ? err : Try(item, true);
}

// Its VIs lie in its file.
MgErr FileLocator::SearchStatechart() {
    // The statechart gets a complete search of its own within the same load, including the
    // question to the user. If it is found elsewhere, that is recorded for it as well.
    XMLFileLocator chart(GetAmalgamatorIdentity(m_wanted), m_load, FourCC("QXSC"));
    const MgErr err = chart.Locate();
    return err ? err : Try(PathRef(chart.GetFound().GetPath()).Append(m_wanted.GetName()), true);
}

MgErr FileLocator::SearchFolder(const PathRef& folder) {
    MgErr stopped = TellProgress(kSearchesFile, folder);
    if (stopped) return stopped;
    // Building the index may take long, so progress is told for each folder on the way. A false
    // answer ends the building, and stopped then holds the error to return.
    const SearchIndex* const index =
        m_load.GetSearchIndexes().At(folder.ToString(PathRefFormatUnix()), [&](const std::string& next) {
            stopped = TellProgress(kSearchesFile, PathRef(next, PathRefFormatUnix()));
            return !stopped;
        });
    if (!index) return stopped;
    // Files of the same name may belong to other libraries. CheckFile refuses those with
    // kErrNotFound, and the next one is tried.
    for (const std::string& path : index->Find(m_wanted.GetName(), m_wanted))
        if (const MgErr err = Try(PathRef(path, PathRefFormatUnix()), true); err != kErrNotFound) return err;
    return kErrNotFound;
}

// A file that passed the check stays open for whoever loads it, and is closed here if m_file is
// still set.
ResFileLocator::~ResFileLocator() {
    if (m_file) CloseArchive(m_file, 0);
}

// Compares the name under which the VI was saved, its libraries included, with the wanted one. On
// success m_found takes the saved name and the file stays open in m_file; on each failure after
// opening it is closed again.
MgErr ResFileLocator::CheckFile(bool isSearching) {
    uint32_t file = 0;
    if (const MgErr err = FileLocator::CheckFile(isSearching)) return err;
    // During a search a file that can't be opened is just not the right one, and the search goes
    // on. At a known place the error is reported. Lack of memory ends both.
    if (const MgErr err = OpenVIResFile(m_found.GetPath(), &file))
        return isSearching && err != kErrNoMemory ? MgErr{kErrNotFound} : err;
    QualifiedName name;
    MgErr err = ReadVIOwners(file, &name);
    // A member that is wanted as such keeps the name that its library lists, whose case may differ from that of the
    // file's name.
    const std::string own = PathRef(m_found.GetPath()).ElementName();
    const bool isMember = name.Size() && m_found.GetQualifiedName().Size() > 1;
    const bool isListed = isMember && IsSameNameInAnyCase(own, m_found.GetName());
    // The file's name comes after its libraries. If "Read.vi" of library L is wanted and the file
    // is called read.vi, the name becomes L and "Read.vi", which matches; without this step it
    // would be L and "read.vi".
    if (!err) err = name.Insert(isListed ? m_found.GetName() : own, name.Size());
    LinkIdentity saved = m_found.WithQualifiedName(name);
    if (!err && saved.IsNull()) err = kErrNoMemory;
    if (!err) err = FixAmalgamationPieceIdentity(&saved);  // the statechart may have been renamed since
    if (!err) err = QXLibpQualifyIdentity(&saved);
    // A search must find exactly the wanted name, or it would stop at a namesake from another
    // library. Elsewhere a different name is accepted if the user chose the file, the item was
    // wanted without a library, the load looks again, or the setting allows it.
    const bool takesOthers =
        !isSearching && (m_isChosen || m_found.GetQualifiedName().Size() == 1 || m_load.flags & kLoadLooksAgain ||
                         GetSetting("RelaxQualifiedNameMatching"));
    if (!err && !saved.Matches(m_found) && !takesOthers) err = kErrNotFound;
    if (err) {
        CloseArchive(file, 0);
        return err;
    }
    m_found = saved;
    m_file = file;
    return kErrNone;
}

MgErr XMLFileLocator::CheckFile(bool) {
    if (HasOtherName()) return kErrNotFound;  // names in the file begin with the file's own name
    // A local copy: for a statechart the description inside it is read, but m_found goes on naming
    // the statechart itself, to which SearchStatechart appends the VI's name.
    PathRef path = RealPath(m_found);
    // A statechart contains all its parts, and this description of them.
    if (PathStringTypeFromExtension(path.ElementName()) == FourCC("QXSC")) path.Append("ZD_Embedded_Library.xml");
    // Reading serves as the check, so an accepted file's contents are already in m_bytes.
    return ReadFileUseContainer(path, m_found.GetContext(), m_bytes.Var());
}
