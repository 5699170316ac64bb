/*
 * Turns the documents of library files, whether plain, in an image or hidden in a VI, into
 * QXLibrary objects with items and link references. In LibraryReader a read method has to succeed
 * first, because Make and MakeAside build from the document, digest and identity that it leaves
 * behind. LoadLibrary surrounds this with searches in memory, and searches again after reading,
 * since only the file tells to which library it belongs. The LoadState carries parsed documents
 * and failed paths from one load to the next. FinishPartialLoad later fetches members that a
 * loaded library refers to but that aren't in memory.
 */
#include "libraries/LibraryLoading.h"

#include <strings.h>

#include <cstdio>
#include <optional>
#include <unordered_map>

#include "BIMG/BIMGLoader.h"
#include "BIMG/BIMGLoaderManager.h"
#include "abilities/InterfaceLinkObj.h"
#include "archives/ArchiveReading.h"
#include "archives/QXLibp.h"
#include "context/ContextParts.h"
#include "context/QXContext.h"
#include "context/QXTarget.h"
#include "libraries/Above.h"
#include "libraries/ItemTypeNames.h"
#include "libraries/LibraryLinkRefs.h"
#include "libraries/ProjectData.h"
#include "libraries/QXLibrary.h"
#include "libraries/StatechartLibrary.h"
#include "libraries/StoredPath.h"
#include "linker/CloseOperation.h"
#include "linker/FileLocator.h"
#include "linker/TestUsersLater.h"
#include "linker/VILinkObj.h"
#include "mgcore/DebugStream.h"
#include "mgcore/MemoryManager.h"
#include "mgcore/PathExtensions.h"
#include "mgcore/QXExcept.h"
#include "mgcore/ResourceManager.h"
#include "qxrt/Errors.h"
#include "qxrt/Files.h"
#include "saveload/LoadFailure.h"
#include "saveload/Prefetch.h"
#include "saveload/VIFileInfo.h"
#include "saveload/VersionCompatibility.h"
#include "tdcore/QXData.h"
#include "tdcore/QualifiedName.h"

namespace {

struct SignedText {  // a library without a password has no signature
    // Points into the bytes given to SplitSignature, so it is valid only as long as they are.
    std::string_view text;
    std::optional<MD5Bytes> signature;
};
SignedText SplitSignature(std::string_view text) {
    const std::string digits(TakeOffSignature(&text));
    // No signature differs from a wrong one: ReadText compares the presence with what the lock
    // property demands, and the value with the digest.
    if (digits.empty()) return {text, {}};
    MD5Bytes signature = {};  // stays impossible for texts that aren't digits
    const bool isNumber = digits.find_first_not_of("0123456789abcdefABCDEF") == digits.npos;
    // Two digits make one byte, the high half first: a signature that begins with "0aff" gives
    // 0x0a and then 0xff.
    for (size_t i = 0; isNumber && i < signature.size(); i++)
        signature[i] = uint8_t(std::stoul(digits.substr(2 * i, 2), nullptr, 16));
    return {text, signature};
}
// Line breaks don't count, so "a\r\nb" and "a\nb" both give the digest of "ab", and a file keeps
// its signature when its line ends are converted. The same digest decides in ReadText whether a
// cached document can be used again.
MD5Bytes DigestOf(std::string_view text) {
    std::string plain(text);
    std::erase_if(plain, [](char c) { return c == '\r' || c == '\n'; });
    return MD5Of(plain.data(), plain.size());
}

// The view doesn't own the bytes. The handle has to outlive it and must not be resized meanwhile.
std::string_view TextOf(const AutoDSHandle<>& bytes) {
    return {reinterpret_cast<const char*>(*bytes), size_t(DSGetHandleSize(bytes.Get()))};
}

// The result of GetString is ignored, so callers can't tell a missing property from an empty one.
std::string TextProperty(const CProjectDataItem& item, std::string_view name) {
    std::string text;
    item.GetString(name, &text);
    return text;
}
// True for "locked", and for the text that a password gives. Old files have only the beginning of the word.
bool IsLockedText(const std::string& text) {
    // The property's text has to be a beginning of the word, not the other way round: "lock" and
    // "locked" pass, "locked2" doesn't. An empty text passes too, which is why a library without
    // the property needs no password.
    return std::string_view("locked").starts_with(text);
}
// Asks the document before a QXLibrary exists, so that ReadText can refuse a file with a missing
// or superfluous signature before anything is made of it.
bool NeedsPassword(const CProjectDataItem& root) {
    return !IsLockedText(TextProperty(root, "ZD.Lib.Locked"));
}
// Sets one of two things: the word locks the library without a password, and a digest of 32
// hexadecimal digits stands for a password. Other texts are refused as a changed file.
MgErr TakeLock(QXLibrary& library, const std::string& text) {
    constexpr std::string_view kOfNoPassword = "d47674ac2c7e54972b55dccb0338e717";
    if (IsLockedText(text)) {
        library.isLocked = true;
        return kErrNone;
    }
    const bool isDigest =
        text.size() == kOfNoPassword.size() && text.find_first_not_of("0123456789abcdefABCDEF") == std::string::npos;
    // The digest that stands for no password is valid but doesn't count as one. Its digits may be
    // in either case.
    library.hasPassword = isDigest && strcasecmp(text.c_str(), kOfNoPassword.data());
    return isDigest ? kErrNone : MgErr{kErrLibraryChanged};
}

// Images without a target fit every machine.
bool IsForMachineOf(uint64_t context, const ImageHeader& image) {
    // A code of 0 means that the image names no target; other codes have to equal that of the
    // context's platform.
    const uint32_t code = PlatformCodeFor(image.system, image.processor);
    return !code || code == GetPlatformOf(context).GetCode();
}

// Serves for one library. Read, ReadGiven and ReadHidden are alternative ways to get the document;
// after one of them succeeds, Make gives a library connected to the others in memory, and
// MakeAside one that stands alone.
class LibraryReader {
public:
    LibraryReader(const LinkIdentity& wanted, LoadState& load) : m_identity(wanted), m_load(load) {}
    MgErr Read();
    MgErr ReadHidden(const LinkIdentity& vi, std::string_view bytes);
    MgErr ReadGiven(std::string_view bytes);  // reads the bytes of the file
    MgErr Make(QXLibrary** library);
    MgErr MakeAside(QXLibrary** library);
    const LinkIdentity& GetIdentity() const { return m_identity; }  // as the file says

private:
    MgErr Create(QXLibrary** library);
    MgErr Fill(QXLibrary& library);
    MgErr ReadFile();
    MgErr ReadText(const PathRef& path, std::string_view bytes);
    MgErr TakeName(const CProjectDataItem& root);
    // Resolves a path in one of the library's properties.
    bool PathOfText(const QXLibrary& library, const std::string& text, PathRef* path);
    MgErr TakeProperties(QXLibrary& library, const CProjectDataItem& root);
    MgErr TakeVersion(QXLibrary& library, const std::string& text);
    MgErr AddItems(const CProjectDataItem& from, LibraryItem& to);
    MgErr AddItem(CProjectDataItem& from, LibraryItem& to);
    void TellWhyNot(const std::string& text);
    void LeadReferencesToItems();
    static MgErr IdentityOfOther(const CProjectDataItem& entry, const QXLibrary& library, LinkIdentity* other);
    static MgErr AddOthers(const CProjectDataItem& list, QXLibrary& library);
    static LinkIdentity IdentityOf(const CProjectDataItem& item, const LibraryItem& folder);

    // Begins as the identity that the caller wants, and may change twice: ReadFile takes the place
    // where the file was found, and TakeName puts the names of the surrounding libraries in front.
    LinkIdentity m_identity;
    LinkIdentity m_vi;  // the VI in whose file the library is hidden; null for others
    LoadState& m_load;
    std::shared_ptr<CProjectData> m_document;
    // Remains zero when the document comes from an image, as no text is read then.
    MD5Bytes m_digest = {};
    std::shared_ptr<BIMGLoader> m_image;  // for a packed library
    std::shared_ptr<TMTypeList> m_types;  // the types of the packed library around it
    // Pairs each item of the document with the one made from it, a folder before its contents.
    // LeadReferencesToItems needs both sides, since IDs are looked up in the document but
    // references are set on the items made.
    std::vector<std::pair<CProjectDataItem*, LibraryItem*>> m_items;
};

// For a library in an image the image has already read the document, and knows the name.
MgErr LibraryReader::Read() {
    // Sources are tried in order: the image that contains the path, then a document already in the
    // LoadState, then the file. Only the file goes through ReadText; the others have their version
    // and machine checked at the end here.
    const PathRef path = RealPath(m_identity);
    const bool isPacked = QXLibpPathNameIsPackedLibrary(path);
    std::shared_ptr<BIMGLoader> image = FindImageOfItem(path);
    if (!image && isPacked) image = GetBIMGLoader(m_identity);  // when images are only used where nothing else can be
    if (image && !image->LoadTo(BIMGLoader::kResources)) m_document = image->GetLibrary(path);
    if (m_document && image->IsPackedLibrary()) m_types = image->GetTypes();
    // The loading caller may have brought the document along, or it has been read ahead.
    const LoadState::CachedDocument* const known = m_document ? nullptr : m_load.FindCachedDom(path);
    // A cached document that isn't current is passed over here, but ReadText may still use it when
    // the digest of the file turns out to be the same.
    if (known && known->isCurrent) {
        m_document = known->document;
        m_digest = known->digest;
        if (const MgErr err = TakeName(*m_document->GetRootItem())) return err;
    }
    if (!m_document) return ReadFile();
    // Only the packed library itself holds the image. A library inside it gets just the shared
    // types, so the machine is checked for the packed library alone.
    if (isPacked) m_image = image;
    if (m_image && !IsForMachineOf(m_identity.GetContext(), m_image->GetHeader())) return kErrOtherMachine;
    const uint32_t version = m_document->GetVersion();
    if (version > kRunningVersion) return kErrNewerFile;
    return IsVersionLoadable(version, kRunningVersion) ? MgErr{kErrNone} : kErrOtherFormat;
}

// The extension decides which type of link the locator looks for. The locator owns the bytes, so
// it has to live until ReadGiven has parsed them.
MgErr LibraryReader::ReadFile() {
    const bool makesControls = PathStringTypeFromExtension(m_identity.GetName()) == kXCtlLink;
    XMLFileLocator locator(m_identity, m_load, makesControls ? kXCtlLink : kLibraryLink);
    if (const MgErr err = locator.Locate()) return err;
    // Has to come before ReadGiven, which uses the path for the cache and the file name for the
    // last part of the library's name.
    m_identity = locator.GetFound();
    return ReadGiven(TextOf(locator.GetBytes()));
}
MgErr LibraryReader::ReadGiven(std::string_view bytes) {
    const MgErr err = ReadText(RealPath(m_identity), bytes);
    return err ? err : TakeName(*m_document->GetRootItem());
}
// The name isn't taken from the document, as a hidden library is named after its VI. Only a plain
// library can be hidden: classes and other kinds are refused.
MgErr LibraryReader::ReadHidden(const LinkIdentity& vi, std::string_view bytes) {
    m_vi = vi;
    const MgErr err = ReadText(RealPath(vi), bytes);
    return !err && m_document->GetRootItem()->GetKind() != kLibraryItem ? kErrPastEnd : err;
}
// Checks in the order of cost and dependence: signature, then parsing, then password, then
// version. The document enters the cache only after all have passed, so a refused file is never
// offered to later loads from here.
MgErr LibraryReader::ReadText(const PathRef& path, std::string_view bytes) {
    const SignedText file = SplitSignature(bytes);
    m_digest = DigestOf(file.text);
    if (file.signature && *file.signature != m_digest) return kErrLibraryChanged;
    // With the same digest the parsed document is shared instead of parsing the text again, even
    // if it was cached for an earlier state of the file.
    if (const LoadState::CachedDocument* const known = m_load.FindCachedDom(path); known && known->digest == m_digest)
        m_document = known->document;
    else if (const MgErr err = LoadDomFromBuffer(path, file.text, &m_document))
        return err;
    const CProjectDataItem::Ref& root = m_document->GetRootItem();
    if (!root) return kErrPastEnd;
    // Both directions count: a password without a signature is refused, and so is a signature
    // without a password.
    if (NeedsPassword(*root) != file.signature.has_value()) return kErrLibraryChanged;
    const uint32_t version = m_document->GetVersion();
    if (const MgErr err = CheckLibraryFileVersion(version)) {
        TellWhyNot(LoadFailureReason({err, SavedVersionLoadCode(version)}, version));
        return err;
    }
    m_load.AddCachedDom(path, {m_document, m_digest});
    return kErrNone;
}

// The file says to which library this one belongs.
MgErr LibraryReader::TakeName(const CProjectDataItem& root) {
    QualifiedName name;
    if (const MgErr err = name.SetFromString(TextProperty(root, "ZD.Lib.ContainingLib"))) return err;
    // The file's own name goes last. In a file Inner whose property names Outer, the result is
    // Outer followed by Inner; with an empty property it is Inner alone.
    if (const MgErr err = name.Insert(m_identity.GetName(), name.Size())) return err;
    m_identity = m_identity.WithQualifiedName(name);
    return m_identity.IsNull() ? MgErr{kErrNoMemory} : MgErr{kErrNone};
}

MgErr LibraryReader::TakeVersion(QXLibrary& library, const std::string& text) {
    // Missing parts keep their values: "1.2" sets the first two only. For an empty text sscanf
    // returns a negative number, and the loop doesn't run. Nine digits at most keep each number
    // within 32 bits.
    unsigned parts[4] = {};
    const int found = sscanf(text.c_str(), "%9u.%9u.%9u.%9u", &parts[0], &parts[1], &parts[2], &parts[3]);
    for (int i = 0; i < found; i++) library.version[i] = uint16_t(parts[i]);
    return kErrNone;
}
bool LibraryReader::PathOfText(const QXLibrary& library, const std::string& text, PathRef* path) {
    std::string resolved;
    // False means that the stored text couldn't be resolved; each caller chooses its own error
    // code for that.
    if (!ResolveStoredPath(*m_document, text, &resolved)) return false;
    *path = PathRef(resolved, PathRefFormatDisplay());
    // The base is the folder of the library, not the library file: "help/a.chm" in /lib/X becomes
    // /lib/help/a.chm.
    if (path->IsOfRootKind(PathRef::kRelative))  // paths in images are relative
        *path = PathRef(library.GetIdentity().GetPath()).Parent().Append(*path);
    return true;
}
// Takes the properties in the order of the file. Names that aren't handled here go first to the
// library, whose derived class may know them, and then to the root item. A property outside its
// range of versions, such as a display name in a newer file, takes this way too.
MgErr LibraryReader::TakeProperties(QXLibrary& library, const CProjectDataItem& root) {
    constexpr uint32_t kLastWithDisplayName = 0x8002167, kFirstWithPassword = 0x8004002;
    for (const auto& [name, value] : root.GetProperties()) {
        const std::string& text = value.GetText();
        if (name == "ZD.Lib.Version") {
            TakeVersion(library, text);
        } else if (name == "ZD.Lib.LocalName" ||
                   (name == "ZD.Lib.DisplayName" && library.fileVersion <= kLastWithDisplayName)) {
            if (!text.empty()) library.displayName = text;
        } else if (name == "ZD.Lib.Description") {
            library.description = text;
        } else if (name == "ZD.Lib.HelpTag") {
            library.helpTag = text;
        } else if (name == "ZD.Lib.HelpPath") {
            if (!text.empty() && !PathOfText(library, text, &library.helpPath)) return kErrNoMemory;
        } else if (name == "ZD.Lib.Locked" ||
                   (name == "ZD.Lib.Password" && library.fileVersion >= kFirstWithPassword)) {
            if (const MgErr err = TakeLock(library, text)) return err;
        } else if (name == "ZD.Lib.ContainingLibPath") {
            LinkRef* const owner = library.GetOwnerRef();
            // The path in the file is only a hint for finding the owner. Once the reference has
            // its refee, the path of the loaded library counts.
            PathRef path;
            // Files may keep references that are no longer valid.
            if (!owner || owner->GetRefee() || text.empty()) continue;
            if (!PathOfText(library, text, &path)) return kErrPastEnd;
            // A library that names its own file as its owner would contain itself.
            if (path.Compare(PathRef(library.GetIdentity().GetPath()), PathRef::kExact)) return kErrPastEnd;
            owner->UpdateName(owner->GetIdentity().WithPath(AutoPath(path)));
        } else if (name != "ZD.Lib.ContainingLib") {
            bool isKnown = false;
            MgErr err = library.TakeProperty(name, value, &isKnown);
            if (!err && !isKnown) err = library.root.TakeProperty(name, value);
            if (err) return err;
        }
    }
    return kErrNone;
}

// The name is made of the folder and the item's label. An item without a URL gets an identity
// without a path, and a name that can't be made gives a null identity.
LinkIdentity LibraryReader::IdentityOf(const CProjectDataItem& item, const LibraryItem& folder) {
    std::string url;
    item.GetURL(&url);
    const PathRef path = url.empty() ? PathRef() : PathRef(url, PathRefFormatDisplay());
    QualifiedName name;
    if (NameMember(folder, item.GetLabel(), &name)) return {};
    return LinkIdentity::Intern(name, folder.library.GetIdentity().GetContext(),
                                path.IsAPath() ? AutoPath(path).Get() : nullptr);
}

// Friends and parents have their own names, with those of their libraries in front.
MgErr LibraryReader::IdentityOfOther(const CProjectDataItem& entry, const QXLibrary& library, LinkIdentity* other) {
    std::string url;
    entry.GetURL(&url);
    QualifiedName name;
    // The label holds the complete name, so unlike in IdentityOf neither the folder nor the
    // library adds to it.
    if (const MgErr err = name.SetFromString(entry.GetLabel())) return err;
    const PathRef path(url, PathRefFormatDisplay());
    *other = LinkIdentity::Intern(name, library.GetIdentity().GetContext(), AutoPath(path));
    return other->IsNull() ? MgErr{kErrNoMemory} : MgErr{kErrNone};
}
MgErr LibraryReader::AddOthers(const CProjectDataItem& list, QXLibrary& library) {
    for (const CProjectDataItem::Ref& entry : *list.GetChildren()) {
        const std::string& type = entry->GetType();
        const bool isParent = type == "Parent", isLibrary = type == "Friended Library";
        // The kinds of list don't mix: a list of parents may hold only parents, and a list of
        // friends only libraries and VIs. One wrong entry makes the whole file invalid.
        if (isParent != (list.GetType() == "Parent Libraries") || (!isParent && !isLibrary && type != "Friended VI"))
            return kErrPastEnd;
        LinkIdentity other;
        if (const MgErr err = IdentityOfOther(*entry, library, &other)) return err;
        if (const MgErr err = isParent ? library.AddParent(other) : library.AddFriend(other, isLibrary)) return err;
    }
    return kErrNone;
}

// Whether the path is the file of the library, or of one around it.
static bool IsFileOf(const QXLibrary& library, const PathRef& path) {
    // The owner's path may come from ZD.Lib.ContainingLibPath, which is one reason why Fill takes
    // the properties before the items.
    const LinkRef* const owner = library.GetOwnerRef();
    return path.IsAPath() && (path.Compare(PathRef(library.GetIdentity().GetPath()), PathRef::kExact) ||
                              (owner && path.Compare(PathRef(owner->GetIdentity().GetPath()), PathRef::kExact)));
}

// The reason is kept only for the file that the load started with. A failure in some library
// further down would otherwise be shown as that of the root.
void LibraryReader::TellWhyNot(const std::string& text) {
    const Path file = m_identity.GetPath(), root = m_load.root.GetPath();
    if (file && root && !FPathCmp(file, root)) m_load.whyNot = text;
}
// Makes one item, then its properties, then through AddItems its children, so the recursion
// follows the nesting of the document. Lists of friends and parents sit among the items but become
// references of the library instead.
MgErr LibraryReader::AddItem(CProjectDataItem& from, LibraryItem& to) {
    constexpr int32_t kWhyNot = 14200, kListedTwice = 21;
    QXLibrary& library = to.library;
    if (from.GetType() == "Friends List" || from.GetType() == "Parent Libraries") return AddOthers(from, library);
    LibraryItem* made = nullptr;
    QXGuidType type = GetItemTypeFromName(from.GetType());
    const LibraryItemKind kind = LibraryItemKindOfType(type);
    const bool isOtherFile =
        kind == LibraryItemKind::kVI || kind == LibraryItemKind::kLibrary || kind == LibraryItemKind::kFile;
    // Skipping an item returns success, so the rest of the library is still read. Its children are
    // skipped with it.
    if (library.isHidden) {
        if (kind == LibraryItemKind::kFolder) type = GetItemTypeFromName("IIO Function Block");
        const bool isAlone = kind == LibraryItemKind::kVariable && to.kind != LibraryItemKind::kFunctionBlock;
        if (isOtherFile || isAlone) return kErrNone;  // a VI can't take members from the library to which they belong
    }
    const LinkIdentity identity = IdentityOf(from, to);
    // A library can't be its own member.
    if (isOtherFile && IsFileOf(library, PathRef(identity.GetPath()))) return kErrPastEnd;
    const MgErr failed = library.AddItem(to, type, from.GetLabel(), identity, &made);
    // An item listed twice is the one failure that gets a text of its own. For the caller it
    // becomes kErrPastEnd like the others; only lack of memory keeps its code.
    if (failed == kErrBadArg)
        TellWhyNot(FillIn(GetAppIndString(kWhyNot, kListedTwice),
                          {PathRef(library.GetIdentity().GetPath()).ToString(), from.GetLabel()}));
    if (failed) return failed == kErrNoMemory ? failed : kErrPastEnd;
    LibraryItem& item = *made;
    // Noted before the children are added, so that a folder precedes its contents.
    m_items.emplace_back(&from, &item);
    for (const auto& [name, value] : from.GetProperties())
        if (const MgErr err = item.TakeProperty(name, value)) return err;
    // Has to follow the properties, as these may set the identifier, and precede the children.
    if (item.kind == LibraryItemKind::kPropertyFolder) item.MakeIdentifierUnique();
    return AddItems(from, item);
}
MgErr LibraryReader::AddItems(const CProjectDataItem& from, LibraryItem& to) {
    for (const CProjectDataItem::Ref& child : *from.GetChildren())
        if (const MgErr err = AddItem(*child, to)) return err;
    return kErrNone;
}
// References in the library's settings contain the ID of an item in the file: they are led to the items here.
void LibraryReader::LeadReferencesToItems() {
    // Runs after all items are made, because a reference may point to an item further down in the
    // file. Most work is avoided for libraries without references, as the map stays empty.
    std::unordered_map<const CProjectDataItem*, LibraryItem*> items;  // filled for the first reference
    for (const auto& [from, item] : m_items) {
        for (const auto& [name, value] : from->GetProperties()) {
            std::string text;
            QXGuidType id;
            if (value.GetType() != kRefProp || from->GetRefVerified(name, &text) || !BracedTextToGuid(text, &id))
                continue;
            if (items.empty()) items.insert(m_items.begin(), m_items.end());
            const auto its = items.find(m_document->FindItemByID(id));
            // An ID that leads to no item made here, for instance to a skipped one, is left alone
            // and isn't an error.
            if (its == items.end()) continue;
            // Both ends are needed: the target has to carry the ID before the reference to it is
            // of use.
            its->second->GetBag()->SetID(id);
            item->GetBag()->SetRef(name, text, true);
        }
    }
}

MgErr LibraryReader::Create(QXLibrary** library) {
    const CProjectDataItem& root = *m_document->GetRootItem();
    const ItemKind kind = root.GetKind();
    // Refuses documents whose root is something other than a library, before any object exists
    // that would have to be removed.
    if (kind < kLibraryItem || kind == kEntryItem || kind == kPropertyElement) return kErrPastEnd;
    const uint32_t version = m_document->GetVersion();
    *library = kind == kClassItem        ? NewClassLibrary(m_identity, version, root)
               : kind == kDIderedaItem   ? new XCtlInterfaceLinkObj(m_identity, version)
               : kind == kStatechartItem ? new StatechartLibrary(m_identity, version)
                                         : new QXLibrary(m_identity, version, !m_vi.IsNull());
    return kErrNone;
}
MgErr LibraryReader::Fill(QXLibrary& library) {
    const CProjectDataItem& root = *m_document->GetRootItem();
    // Exceptions from the properties and items become error codes here, so that Make and MakeAside
    // can still remove the half-filled library.
    return TryMgErr([&]() -> MgErr {
        if (const MgErr err = TakeProperties(library, root)) return err;
        return AddItems(root, library.root);
    });
}

MgErr LibraryReader::Make(QXLibrary** made) {
    QXLibrary* library = nullptr;
    if (const MgErr failed = Create(&library)) return failed;
    // These are set before Fill, so the items can already rely on them.
    library->fileDigest = m_digest;
    library->image = m_image;
    library->sharedTypes = m_types;
    MgErr err = TryMgErr([&] {
        if (library->isHidden) new HiddenLibraryToVIRef(m_vi, *library);
        if (m_image)
            for (const LinkIdentity& needed : m_image->GetNeededLibraries()) new LibraryToNeededRef(needed, *library);
    });
    if (!err) err = Fill(*library);
    if (!err) err = TryMgErr([&] { LeadReferencesToItems(); });
    // A cancelled load counts as a failure, so the library is removed again rather than kept
    // incomplete.
    if (!err && m_load.isCancelled) err = kErrCancelled;
    // The users are collected before Complete but tested only after it, when the library can
    // answer for its members. If collecting fails, the load goes on without the remaining tests.
    TestUsersLater tests;  // members may have been loaded before the library
    TryMgErr([&] {
        for (const LinkRef* const ref : library->GetHeldLinkRefs())
            if (const LinkObj* const member =
                    ref->IsKindOf(kLibraryToVI) ? LookupLinkObj(ref->GetIdentity(), kAnyVILink) : nullptr)
                tests.AddUsersOf(*member);
    });
    // Called even after an error, and its own error is used only if there was none before. Removal
    // comes last, for a completed library.
    const MgErr incomplete = library->Complete(&m_load);
    tests.TestNow();
    if (!err) err = incomplete;
    if (!err) err = TryMgErr([&] { return library->ShowData(); });
    if (err) {
        library->Remove();
        return err;
    }
    *made = library;
    return kErrNone;
}
// Makes the library without connecting it to anything in memory.
MgErr LibraryReader::MakeAside(QXLibrary** made) {
    QXLibrary* library = nullptr;
    if (const MgErr failed = Create(&library)) return failed;
    // Set before Fill, so that searches which honour the flag don't take this copy for the real
    // library.
    library->SetFlags(kLinkObjNeverMatches);
    const MgErr err = Fill(*library);
    // Done by hand, since Complete isn't called here; it comes before Remove in case of failure,
    // too.
    library->ClearFlags(kLinkObjIncomplete);
    if (err)
        library->Remove();
    else
        *made = library;
    return err;
}

}  // namespace

// The library in memory that has been loaded from this file by another path, as symbolic links make them. By a link in
// another folder to the file alone it is another library: its members lie beside it.
static LinkObj* FindByOtherPath(const LinkIdentity& found) {
    const auto real = [](const PathRef& path) {  // not a path for a library without a file
        AutoPath file;
        if (path.IsOfRootKind(PathRef::kAbsolute)) FGetCanonicalPath(AutoPath(path), file.Var());
        return PathRef(file);
    };
    // Resolves the folder but not the file's own name: if /a is a link to /b, /a/X becomes /b/X
    // even when X itself is a link.
    const auto place = [&](const PathRef& path) { return real(path.Parent()).Append(path.ElementName()); };
    for (LinkObj* const one : FindNamesakes(found, kLibraryLink)) {
        // Libraries of other contexts are separate even with the same file, and those made by
        // MakeAside are never handed out.
        if (one->GetIdentity().GetContext() != found.GetContext() || one->GetFlags() & kLinkObjNeverMatches) continue;
        const PathRef wanted = RealPath(found), file = real(wanted), path = RealPath(one->GetIdentity());
        if (!file.IsAPath() || !path.Depth()) continue;
        const PathRef its = place(path);  // in that folder every file may be a link
        if (file.Compare(its, PathRef::kExact) || place(wanted).Compare(its, PathRef::kExact)) return one;
    }
    return nullptr;
}

static QXLibrary* LoadLibrary(MgErr* err, const LinkIdentity& identity, LoadState& load, bool anyOwner) {
    const auto fail = [&](MgErr code) {
        *err = code;
        return nullptr;
    };
    // Loading by a path alone accepts every owner. Otherwise the name in the file has to match the
    // one asked for, or the library counts as not found.
    const auto isOther = [&](const LinkIdentity& found) {
        if (anyOwner || found.Matches(identity)) return false;
        DbgMsg(kDPrintf) << "Lib nesting mismatch " << found << " not equal " << identity;
        return true;
    };
    *err = kErrNone;
    if (!(load.flags & kLoadFromImage)) {
        const MgErr failed = LoadPackedLibraryOf(identity, load);
        if (failed) return fail(failed);
    }
    // Comes after the packed library is loaded, as that may have brought the wanted library into
    // memory.
    if (LinkObj* const found = FindMatchingLinkObj(identity, kLibraryLink, false))
        return isOther(found->GetIdentity()) ? fail(kErrNotFound) : static_cast<QXLibrary*>(found);
    MgErr before = kErrNone;
    // A file that has failed once in this load isn't read again, so each further user gets the
    // same error at once.
    if (load.HasFailedPath(identity.GetPath(), &before)) return fail(before ? before : kErrPastEnd);

    if (!(load.flags & kLoadFromImage)) PrefetchLibraryImagesForLoad(identity, load);
    QXLibrary* library = nullptr;
    LinkObj* known = nullptr;  // the file isn't where it was, but another load has found it
    *err = TryMgErr([&]() -> MgErr {
        LibraryReader reader(identity, load);
        if (const MgErr failed = reader.Read()) return failed;
        if (isOther(reader.GetIdentity())) return kErrNotFound;
        // The file may have moved or belong to another library than expected, so the first search
        // can have missed it. Making it a second time would give two objects for one library.
        known = FindMatchingLinkObj(reader.GetIdentity(), kLibraryLink, false);
        if (!known) known = FindByOtherPath(reader.GetIdentity());
        return known ? kErrNone : reader.Make(&library);
    });
    if (known) return static_cast<QXLibrary*>(known);
    // A mismatch of names isn't recorded, because the file itself may be fine for a caller that
    // asks for it by its right name or by path.
    if (*err && *err != kErrNotFound) load.AddFailedPath(identity.GetPath(), *err);
    if (!library) return nullptr;
    // A member that can't be loaded would close everything that only it uses.
    const struct Hold {
        QXLibrary& its;
        ~Hold() { its.SetPurgeability(true); }
    } hold{*library};
    library->SetPurgeability(false);
    // Failure to load the owner doesn't fail this library: the result is ignored, and the library
    // works without it.
    if (LinkRef* const owner = library->GetOwnerRef()) owner->LoadTarget(load);
    if (library->IsKindOf(kGInterfaceLink)) PrefetchGIRefsForLoad(*library, load);
    library->FinishLoading(load);
    return library;
}
QXLibrary* LoadQXLibraryFile(MgErr* err, const LinkIdentity& identity, LoadState& load) {
    return LoadLibrary(err, identity, load, false);
}
// A path gives no names of surrounding libraries, so the check of nesting is turned off.
QXLibrary* LoadQXLibraryFromPath(MgErr* err, Path path, uint64_t context, LoadState& load) {
    return LoadLibrary(err, LinkIdentity::InitFromPath(path, context), load, true);
}

// Empty bytes mean that the library is read from its usual source. The result isn't connected to
// anything and doesn't appear in searches, so a library already in memory stays as it is.
QXLibrary* ReadQXLibraryFile(MgErr* err, const LinkIdentity& identity, LoadState& load, std::string_view bytes) {
    QXLibrary* library = nullptr;
    *err = TryMgErr([&]() -> MgErr {
        LibraryReader reader(identity, load);
        const MgErr unreadable = bytes.empty() ? reader.Read() : reader.ReadGiven(bytes);
        return unreadable ? unreadable : reader.MakeAside(&library);
    });
    return library;
}

// A null result with kErrNone means that the VI has no hidden library, so callers have to check
// the pointer as well as the error.
QXLibrary* LoadHiddenLibrary(MgErr* err, const LinkIdentity& vi, LoadState& load) {
    QXLibrary* library = nullptr;
    *err = TryMgErr([&]() -> MgErr {
        const LinkIdentity identity = MakeHiddenLibraryIdentity(vi);
        if (identity.IsNull()) return kErrNoMemory;
        for (LinkObj* const known : FindNamesakes(identity, kLibraryLink))
            if (known->GetIdentity().Matches(identity) && !(known->GetFlags() & kLinkObjNeverMatches))
                library = static_cast<QXLibrary*>(known);
        if (library) return kErrNone;
        AutoDSHandle<> text;
        const MgErr failed = ReadVIHiddenLibrary(AutoPath(RealPath(vi)), text.Var());
        if (failed || !text.Get()) return failed;
        LibraryReader reader(identity, load);
        const MgErr unreadable = reader.ReadHidden(vi, TextOf(text));
        return unreadable ? unreadable : reader.Make(&library);
    });
    return library;
}

bool gFinishesNoPartialLoads;
// Counts instead of switching, so that calls can nest: after on, on, off the members still aren't
// loaded. Every call with true needs one with false.
void SuppressLibFinishPartialLoadRefeeLoading(QXContext& context, bool on) {
    context.Parts().loadsNoMembers += on ? 1 : -1;
}

MgErr FinishPartialLoad(QXLibrary& library, LoadState& load) {
    if (library.GetFlags() & kLinkObjHasLoadedAll) return kErrNone;
    // Set before the walk, so that libraries which lead back to this one end the recursion. It
    // also stays set after an error, and a second call doesn't try again.
    library.SetFlags(kLinkObjHasLoadedAll);
    if (gFinishesNoPartialLoads) return kErrNone;
    const uint64_t number = library.GetIdentity().GetContext();
    const QXContext* const context = QXContext::Find(number);
    const QXTarget* const target = FindTargetOf(number);
    // Without loading, the walk still goes on into the member libraries that are already in
    // memory.
    const bool loads = !(context && (context->IsPrivate() || context->Parts().loadsNoMembers > 0)) &&
                       !(target && target->IsRealTime());
    MgErr result = kErrNone;
    library.SetPurgeability(false);
    // Libraries come before VIs, so nested libraries are finished by the time the VIs of this one
    // are loaded.
    for (const uint32_t type : {kLibraryToLibrary, kLibraryToVI}) {
        if (type == kLibraryToLibrary && context && context->GetFlags() & kApplyChanges_NoParticipation) continue;
        LinkRefWalk members;
        members.refs = library.GetHeldLinkRefs();
        for (LinkRef* const& member : members.refs) {
            if (!member || !member->IsKindOf(type)) continue;
            const bool isNew = !member->GetRefee();
            MgErr err = isNew && loads ? member->LoadTarget(load) : kErrNone;
            // Loading may change the references, so the entry is read anew instead of being
            // trusted from before the call.
            LinkObj* const object = member ? member->GetRefee() : nullptr;
            if (object && type == kLibraryToLibrary) {
                const MgErr failed = FinishPartialLoad(static_cast<QXLibrary&>(*object), load);
                if (!err) err = failed;
            }
            // Only what this loop has loaded is offered for closing; members that were in memory
            // before are left to their users.
            if (member && member->GetRefee() && isNew) TryClose(*member->GetRefee());
            // The first error is returned, but the walk goes on, so one bad member doesn't keep
            // the others from loading.
            if (!result) result = err;
        }
    }
    library.SetPurgeability(true);
    return result;
}

// Tells newer files from those too old to convert. ReadText uses it for files, while Read reports
// an unsuitable version in an image as kErrOtherFormat.
MgErr CheckLibraryFileVersion(uint32_t version) {
    if (version > kRunningVersion) return kErrNewerFile;
    return IsVersionLoadable(version, kRunningVersion) ? MgErr{kErrNone} : kErrLibraryTooOld;
}
