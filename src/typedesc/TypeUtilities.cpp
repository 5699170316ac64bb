/*
 * Serves the engine with work on type descriptors: printing one as an indented tree, finding an
 * element within nested clusters, setting the path of type definitions, collecting unused types
 * and loading the list of types in a file. Printing goes from TDRToText into the recursive
 * AppendType, whose errors are thrown and caught around the whole tree. Collection depends on two
 * flags that GarbageCollectTypesOnVIDispose and HoldTDGarbageCollection share. Loading from a file
 * ends in LoadConsolidatedTypeList, which unpacks a resource and reads the types from it;
 * ConsolidatedTypeLoader asks for the types of a packed library before that.
 */
#include "typedesc/TypeUtilities.h"

#include <algorithm>

#include "mgcore/DebugStream.h"
#include "mgcore/MemoryManager.h"
#include "mgcore/PathRef.h"
#include "mgcore/QXExcept.h"
#include "mgcore/ResFile.h"
#include "mgcore/ResourceManager.h"
#include "mgcore/Settings.h"
#include "mgcore/StringUtils.h"
#include "mgcore/Strings.h"
#include "mgcore/ZUncompress.h"
#include "qxrt/Errors.h"
#include "tdcore/QxVariant.h"
#include "tdcore/TD80ReadWrite.h"
#include "tdcore/TDAttributes.h"
#include "tdcore/TDCluster.h"
#include "tdcore/TypeManager.h"
#include "tdutils/TDColor.h"
#include "tdutils/TDHeapCheck.h"
#include "typedesc/Above.h"
#include "typedesc/DSTM.h"
#include "typedesc/IVITypes.h"
#include "typedesc/OldTD.h"
#include "windows/PostWork.h"

namespace {

// AppendType still writes a type at depth 64 but doesn't go into its parts. The outermost type has
// depth 0, so a tree has at most 65 levels.
constexpr uint32_t kMostNested = 64;                                              // the deepest nesting in texts
constexpr uint32_t kFirstWithList = 0x08602039, kFirstWithObjTypes = 0x22308000;  // versions

// Held: collection is postponed. Pending: it was asked for meanwhile. No lock guards these flags.
bool gCollectionHeld, gCollectionPending;

// Finds the element after *left others. Answers its offset.
int32_t FindElt(const TDImpPtr& cluster, uint32_t* left, uint32_t base, TDImpPtr* found,
                const ITargetPlatformAlignment* layout) {
    // All levels of the recursion count down the same *left. For { a, { b, c }, d } and 2, a
    // leaves 1 and the inner cluster leaves 0, so the call for the inner cluster stops at its
    // first element, b.
    for (uint32_t i = 0; i < cluster.NumElts(); i++) {
        const TDImpPtr& element = GetEltTDR(cluster, i);
        // Offsets add up on the way down: with the inner cluster at 8 and its element at 4, the
        // answer is 12.
        const uint32_t offset = base + cluster.EltOffsetEx(i, layout);
        if (!*left) {
            *found = element;
            return static_cast<int32_t>(offset);
        }
        --*left;
        if (!element.IsCluster()) continue;
        // A negative answer means that the inner elements were counted off without a hit. *left
        // then holds what remains for the elements after this one.
        if (const int32_t inner = FindElt(element, left, offset, found, layout); inner >= 0) return inner;
    }
    return -1;
}

std::string Name(const TDImpPtr& type) {
    std::string name;
    if (type && type->NameAttr()) type->NameAttr()->GetText(&name);
    return name;
}

// The text that `get` makes of the type. All lines but the first begin with the margin.
std::string Lines(MgErr (*get)(const TDImpPtr&, LStrHandle*), const TDImpPtr& type, const std::string& margin) {
    AutoDSHandle<LStrHandle> text;
    // AppendType has no result to carry an error through its recursion, so errors are thrown.
    if (const MgErr err = get(type, text.Var())) ThrowMgErr(err, "a type as text");
    if (!text) return {};
    std::string lines(reinterpret_cast<const char*>((*text)->str), static_cast<size_t>((*text)->cnt));
    StdStringReplaceAll(&lines, "\n", "\n" + margin);
    return lines;
}

// Outside full mode the text ends with a new line and the margin, so that the type's own text
// starts below the definition. In full mode that text follows on the same line, after the time
// stamp and the path.
std::string TypedefText(const TDTypedefImp& definition, const std::string& margin, TDRTextMode mode) {
    constexpr int32_t kTypedefName = 31;
    std::string name;
    definition.Name().ToString(&name);
    const std::string text = GetAppIndString(kTypeNames, kTypedefName) + " '" + name + "'";
    if (mode != kTDRTextFull) return text + "\n" + margin;
    // Enough for 32 bits: 3 characters, at most 8 digits, 3 more characters and the final zero
    // make 15.
    char stamp[16];
    snprintf(stamp, sizeof stamp, "{0x%x, \"", definition.TimeStamp());
    return text + stamp + (definition.GetPath() ? definition.GetPath()->ToString() : "") + "\"} ";
}

void AppendType(std::string& text, const TDImpPtr& type, int32_t indent, int32_t offset, TDRTextMode mode,
                uint32_t depth) {
    constexpr int32_t kAsynchWireText = 16009;
    // A negative indent counts as 0; cast to size_t, it would ask for a huge string.
    const std::string margin(static_cast<size_t>(std::max(indent, 0)) * 4, ' ');
    text += margin;
    char place[24];
    // An offset of 20 gives "@0x0014: ".
    snprintf(place, sizeof place, "@0x%04x: ", static_cast<uint32_t>(offset));
    if (mode == kTDRTextFull) text += place;
    if (const std::string name = Name(type); mode != kTDRTextNames && !name.empty()) text += "'" + name + "': ";
    // The fixed text stands for the whole type, so neither its definition nor its parts follow.
    if (IsAsynchWireTD(type)) {
        text += GetAppStrResource(kAsynchWireText) + "\n";
        return;
    }
    if (type && type->TypedefAttr()) text += TypedefText(*type->TypedefAttr(), margin, mode);
    text += Lines(GetHeapChkString, type, margin);
    if (mode == kTDRTextFull) text += Lines(GetHeapChkDetailsString, type, margin);
    if (mode == kTDRTextCompact) text += Lines(GetHeapChkFullString, type, margin);
    text += "\n";
    if (depth == kMostNested) return;
    std::vector<HeapChkSubElement> parts;
    if (const MgErr err = GetHeapChkSubElements(type, &parts, mode, offset)) ThrowMgErr(err, "a type as text");
    for (const HeapChkSubElement& part : parts) {
        if (!part.label.empty()) text += margin + "    " + part.label + "\n";
        // A part with a negative offset is shown at its parent's. The depth is counted apart from
        // the indent, which the caller may start at any value.
        AppendType(text, part.type, indent + 1, part.offset < 0 ? offset : part.offset, mode, depth + 1);
    }
}

}  // namespace

void MakeTDRFromDSTM(DSTM* map, int32_t index, TDImpPtr* type) {
    if (type) *type = !map || index == -1 ? GetVoidTDR() : map->Get(static_cast<uint32_t>(index)).type;
}
void ClearTDR(TDImpPtr* type) {
    if (type) *type = TDImpPtr();
}
MgErr AddTDRToDSTM(DSTM** map, const TDImpPtr* type, int32_t* index) {
    if (!map || !type || !*type || !index) return kErrBadArg;
    return TryMgErr([&] {
        // A new map belongs to this pointer until AddTD has succeeded. After an error it is
        // deleted, and *map and *index stay as they were.
        std::unique_ptr<DSTM> made(*map ? nullptr : new DSTM);
        uint32_t position;
        if (const MgErr err = (*map ? *map : made.get())->AddTD(*type, 0, &position)) return err;
        if (made) *map = made.release();
        *index = static_cast<int32_t>(position);
        return MgErr{kErrNone};
    });
}
void DisposeDSTM(DSTM* map) {
    delete map;
}
uint32_t CompareTDRForCopy(const TDImpPtr* a, const TDImpPtr* b) {
    // Two null pointers count as equal, which is 0; a single one counts as different.
    if (!a || !b) return a == b ? 0 : uint32_t{kTDDifferent};
    if (a->IsSame(*b)) return 0;
    return a->CmpTDUnwrapped(*b);
}

UPtr GetTypeFromQxVariant(ConstQxVariantRef variant) {
    if (!variant) return nullptr;
    // A variant without a type is treated as one of the void type. A null result therefore means a
    // null variant or a failed conversion, and the second also writes a message.
    const TDImpPtr& type = variant->Type() ? variant->Type() : GetVoidTDR();
    const UPtr record = ConvertTDRToOldTD(type, GetRunningVersion());
    if (!record) DbgMsg(kDWarn) << "Can't flatten this type descriptor.  It would be too big!";
    return record;
}
MgErr ResetTypeInQxVariant(QxVariant* variant) {
    return variant ? variant->SetToVoid() : MgErr{kErrBadArg};
}

MgErr SetTypedefPathByName(TDImpPtr* type, const QualifiedName& name, Path path) {
    // The changes go into a copy, and *type is replaced only after the traversal has left no
    // error. Until then the caller's type stays as it was.
    TDImpPtr copy = type->StrippedCopy();
    MgErr err = kErrNone;
    copy.TraverseW(
        [&](TDImpPtr& node, bool*) {
            const TDTypedefImpPtr& definition = node->TypedefAttr();
            if (!definition || !(definition->Name() == name)) return 0;
            // The definition is copied before its path changes, so the one that the node held
            // until now keeps its old path.
            const TDTypedefImpPtr changed = CopyTypedefAttr(definition);
            err = changed ? changed->SetPath(path) : MgErr{kErrNoMemory};
            if (!err) node->SetTypedefAttr(changed);
            return int32_t{err};
        },
        [](const TDImpPtr&) { return true; });
    if (!err) *type = copy.Canonical();
    return err;
}

int32_t FindEltByDepthFirstIndex(const TDImpPtr& cluster, uint32_t index, TDImpPtr* element,
                                 const ITargetPlatformAlignment* layout) {
    *element = TDImpPtr();
    // The parameter is this function's own copy, so FindElt can use it as its counter. *element
    // was emptied above and stays null if the index is too large.
    return FindElt(cluster, &index, 0, element, layout);
}

bool IsAsynchWireTD(const TDImpPtr& type) {
    if (!GetSetting("asynchWiresEnabled") || !type || !type->TypedefAttr()) return false;
    return type->TypedefAttr()->Name().Last().starts_with(')');
}
bool ClusterHasAsynchWireElt(const TDImpPtr& type) {
    // A type that isn't a cluster doesn't enter the loop and gives false.
    for (uint32_t i = 0; type.IsCluster() && i < type.NumElts(); i++)
        if (IsAsynchWireTD(GetEltTDR(type, i))) return true;
    return false;
}

MgErr TDRToText(LStrHandle* text, const TDImpPtr& type, int32_t indent, int32_t offset, TDRTextMode mode) {
    if (!text) return kErrBadArg;
    return TryMgErr([&] {
        // The tree is complete before any of it is appended, so an error while building it leaves
        // the caller's text unchanged.
        std::string tree;
        AppendType(tree, type, indent, offset, mode, 0);
        return LHStrAppendCStr(text, tree.c_str());
    });
}

void DbgPrintTDR(const TDImpPtr& type) {
    constexpr int32_t kPiece = 2034;
    AutoDSHandle<LStrHandle> text;
    if (TDRToText(text.Var(), type, 0, 0, kTDRTextFull) || !text) return;
    const auto* bytes = reinterpret_cast<const char*>((*text)->str);
    // Rounds up: 5000 bytes give (5000 + 2033) / 2034 = 3 pieces, of 2034, 2034 and 932 bytes. An
    // empty text gives none. Pieces are cut by bytes, so a cut can fall within a line.
    const int32_t length = (*text)->cnt, pieces = (length + kPiece - 1) / kPiece;
    for (int32_t i = 0; i < pieces; i++) {
        DebugStream line(QX_SOURCE_NAME, __LINE__, kDDump);
        line << "_TDR(" << i + 1 << "/" << pieces << "):";
        line.AppendBytes(bytes + i * kPiece, bytes + std::min(length, (i + 1) * kPiece));
    }
}

void GarbageCollectTypesOnVIDispose() {
    if (!GetSetting("GarbageCollectOnVIDispose")) return;
    // During a hold this notes the request; otherwise it clears an earlier one, as the collection
    // that follows fulfils it.
    gCollectionPending = gCollectionHeld;
    if (!gCollectionHeld) GarbageCollectTypes();
}
void HoldTDGarbageCollection(bool hold) {
    // Holds aren't counted: a second one changes nothing, and a single release ends both.
    if (hold == gCollectionHeld) return;
    // Must change before the call below, which would otherwise just mark the collection as pending
    // again.
    gCollectionHeld = hold;
    if (!hold && gCollectionPending) GarbageCollectTypesOnVIDispose();
}
bool CollectTypesSoon() {
    // The posted function looks at the setting and at a hold when it runs, not now. True therefore
    // means scheduled, not collected.
    return !PostWork(GarbageCollectTypesOnVIDispose);
}

TypeLoadResult LoadConsolidatedTypeList(ResChain& file, uint32_t resourceType, int32_t resourceId, uint64_t context,
                                        uint32_t version, TMTypeList* types) {
    Resource* resource = nullptr;
    if (const MgErr err = file.Get(resourceType, resourceId, &resource)) {
        // A missing list is no failure for versions that this check accepts; the caller gets no
        // types and no error. Lack of memory is a failure for every version.
        if (err != kErrNoMemory && VersionShouldMutateToCurrent(version, kFirstWithList)) return {};
        if (err != kErrNoMemory)
            DbgMsg(kDPrintf) << "failed to load consolidated type list, err: " << err << ", version: " << version;
        return {err, true};
    }
    uint8_t* list = nullptr;
    uint32_t size = 0;
    MgErr err = ZUncompressData(resource->DataPtr(), resource->DataSize(), &list, &size);
    if (!err) {
        PersistTDData persist(nullptr, context, version);
        err = UnFlattenListOfTypesFromBuffer(persist, list, size, *types, nullptr, false);
        // The unpacked bytes are needed only while the types are read, so they are freed whether
        // or not that succeeded.
        free(list);
    }
    return {err, err != kErrNone};
}

TypeLoadResult LoadListOfThisVIsSrcTypes(IVITypes& vi, ResChain& file, int32_t resourceId) {
    // Types from a library take precedence, so the VI's own list isn't loaded beside them.
    // LibraryTypes may be null, while OwnTypes must exist.
    if (vi.LibraryTypes() && vi.LibraryTypes()->Count()) return {};
    if (vi.OwnTypes()->Count()) return {};
    return LoadConsolidatedTypeList(file, FourCC("VCTP"), resourceId, vi.Context(), vi.SavedVersion(), vi.OwnTypes());
}

// The order of the members in the class matters: the list comes first, since m_persist keeps its
// address and Load, which runs for m_error, fills it.
ConsolidatedTypeLoader::ConsolidatedTypeLoader(ResChain& file, int32_t resourceId, const Options& options)
    : m_persist(&m_types, options.context, options.version), m_error(Load(file, resourceId, options)) {}

MgErr ConsolidatedTypeLoader::Load(ResChain& file, int32_t resourceId, const Options& options) {
    const MgErr err = LoadPackedLibraryTypes(file, options.context, options.version, &m_types);
    // Only kErrNotInFile leads on to the file's own list. Success ends here too, with the
    // library's types.
    if (err != kErrNotInFile) return err;
    if (options.skipFile || VersionShouldMutateToCurrent(options.version, kFirstWithList)) return kErrNone;
    int32_t hasObjTypes = 0;
    // If the query itself fails, its output isn't relied on and 'VCTP' is used. Once 'VCTO' is
    // chosen, a failure to load it doesn't fall back to 'VCTP'.
    if (options.preferObjTypes && options.version >= kFirstWithObjTypes && GetSetting("sourceOnlyEnabled") &&
        file.Has(FourCC("VCTO"), resourceId, &hasObjTypes))
        hasObjTypes = 0;
    const uint32_t type = hasObjTypes ? FourCC("VCTO") : FourCC("VCTP");
    const TypeLoadResult result =
        LoadConsolidatedTypeList(file, type, resourceId, options.context, options.version, &m_types);
    // The precise error is dropped: lack of memory also comes out as kErrBadArg.
    return result.failed ? kErrBadArg : kErrNone;
}
