/*
 * Implements paths as handles on counted elements of a shared tree. A change doesn't rename an
 * element: it hands WalkPath a start element and a function that appends names, and so arrives at
 * another element. Because equal paths share an element, exact comparison is a comparison of
 * pointers, while ignoring case or finding an order means climbing both chains in Agree.
 * SetElement trades one counted element for another, and Init must run before the first path is
 * made.
 */
#include "mgcore/PathRef.h"

#include <algorithm>
#include <new>

#include "mgcore/DebugStream.h"
#include "mgcore/MGSingleton.h"
#include "mgcore/PathExtensions.h"
#include "mgcore/PathItemElementPriv.h"
#include "mgcore/PathRefPriv.h"
#include "mgcore/QXExcept.h"
#include "mgcore/StringUtils.h"

bool gDebugPathRef;
bool gUTF8Paths;

namespace {

PathRef* gNotAPath;  // set while the model runs

struct SpecialTexts {
    std::string notAPath, tooLong;
    uint8_t notAPathShort[256] = {}, tooLongShort[256] = {};
};

// Compares two paths under one root: the number of equal leading names, and the order of the first different ones.
struct Agreement {
    uint32_t names;
    int32_t order;
};
// Climbs from the shorter depth towards the root and overwrites the result at each differing name,
// so the difference nearest the root wins. For /a/b/c and /a/x/c the last names agree, b against x
// gives {1, negative}, and the loop ends at the shared /a. The order stays 0 when one path merely
// continues the other.
Agreement Agree(const PathItemElement* a, const PathItemElement* b, PathRef::ComparePolicy policy) {
    const uint32_t shorter = std::min(a->Depth(), b->Depth());
    Agreement result{shorter, 0};
    a = a->Ancestor(shorter);
    b = b->Ancestor(shorter);
    for (; a != b; a = a->Parent(), b = b->Parent())  // above a shared element everything is shared
        if (const int32_t order = PathNameCompare(a->Name(), b->Name(), policy)) result = {a->Depth() - 1, order};
    return result;
}

bool IgnoresCase(PathRef::ComparePolicy policy) {
    if (policy > PathRef::kExactLexical) DbgMsg(kDWarnInternal) << "Unexpected PathRef::ComparePolicy";
    return policy == PathRef::kIgnoreCase;
}

}  // namespace

bool PathNameEqual(const std::string& a, const std::string& b, PathRef::ComparePolicy policy) {
    return IgnoresCase(policy) ? StdStringCaseEqual(a, b) : a == b;
}

int32_t PathNameCompare(const std::string& a, const std::string& b, PathRef::ComparePolicy policy) {
    return IgnoresCase(policy) ? StdStringCaseCmp(a, b) : a.compare(b);
}

// ---- Life

MgErr PathRef::Init() {
    static MgErr result;
    // gNotAPath doubles as the sign that the model runs: a repeated call returns the first
    // outcome, even an error, without another PathItemStorage::Init. After Uninit the pointer is
    // null, and Init starts afresh.
    if (gNotAPath) return result;
    result = PathItemStorage::Init();
    gNotAPath = new (std::nothrow) PathRef;
    if (!gNotAPath) result = kErrNoMemory;
    return result;
}

MgErr PathRef::Uninit() {
    PathItemStorage::ReportLeaks();
    delete gNotAPath;
    gNotAPath = nullptr;
    DisposeExtensionLists();
    return PathItemStorage::Uninit();
}

const PathRef* GetNotAPath() {
    if (!gNotAPath) DbgMsg(kDAbort) << "Call to GetNotAPath before PathRef::Init() or after PathRef::Uninit()?";
    return gNotAPath;
}

PathRef::PathRef(RootKind kind) {
    PathItemElement* root;
    if (!PathItemStorage::GetStandard(kind, &root)) SetElement(root);
}

PathRef::PathRef(Path path) {
    if (path) SetElement(path->m_element);
}

PathRef::PathRef(const PathRef& other) {
    SetElement(other.m_element);
}
PathRef::PathRef(PathRef&& other) noexcept : m_element(other.m_element), m_text(other.m_text) {
    other.m_element = nullptr;
    other.m_text = nullptr;
}

PathRef& PathRef::operator=(const PathRef& other) {
    SetElement(other.m_element);
    return *this;
}

// Swaps instead of releasing, so the former element and text live on in other for now.
PathRef& PathRef::operator=(PathRef&& other) noexcept {
    std::swap(m_element, other.m_element);
    std::swap(m_text, other.m_text);
    return *this;
}

PathRef::~PathRef() {
    if (m_element) m_element->Release();
    delete m_text;
}

// Counts the new element before releasing the old one: if both are the same and this is the last
// reference, the other order could destroy it in between. With adopt the caller's count passes to
// this object. In debug mode the text is made at once, and TryMgErr holds back a failure.
void PathRef::SetElement(PathItemElement* element, bool adopt) {
    if (element && !adopt) element->Retain();
    if (m_element) m_element->Release();
    m_element = element;
    if (gDebugPathRef) TryMgErr([this] { ToString(); });
}

MgErr PathRef::CopyToPath(Path* path) const {
    if (!path) return kErrBadArg;
    if (!*path) *path = new (std::nothrow) PathRef;
    if (!*path) return kErrNoMemory;
    (*path)->SetElement(m_element);
    return kErrNone;
}

MgErr PathRef::SetStandardLocation(const char* name, const PathRef& path) {
    return PathItemStorage::SetLocation(name, path.m_element);
}

PathRef PathRef::FromStandardLocation(const char* name) {
    PathItemElement* element = name ? PathItemStorage::GetLocation(name) : nullptr;
    if (!element) ThrowMgErr(kErrBadArg, "Unknown standardLocationName");
    PathRef path;
    path.SetElement(element, true);
    return path;
}

void PathRef::Fail(MgErr err, const char* detail) {
    SetElement(nullptr);
    ThrowMgErr(err, detail);
}

// ---- Names

static MgErr AppendAll(PathItemWalk& walk, const PathComponents& names, uint32_t from) {
    MgErr err = kErrNone;
    for (uint32_t i = from; i < names.size() && !err; i++) err = walk.Append(names[i]);
    return err;
}

MgErr PathRef::AppendName(std::string_view name) {
    return WalkPath(this, m_element, [&](PathItemWalk& walk) { return walk.Append(name); });
}

PathRef& PathRef::Append(const StringType& name) {
    if (MgErr err = AppendName(name)) Fail(err, "Append(PathRef::StringType)");
    return *this;
}
PathRef& PathRef::Append(const char* name) {
    return Append(StringType(name));
}
PathRef& PathRef::AppendUpDir() {
    return Append(StringType());
}

// Replays the names of the other path one by one, so its up-level steps take effect here: /a/b
// with ../c gives /a/c.
PathRef& PathRef::Append(const PathRef& relativePath) {
    const RootKind kind = GetRootKind(), otherKind = relativePath.GetRootKind();
    if (kind >= kNotAPath || otherKind >= kNotAPath)
        Fail(kErrBadArg, "Append(relativePath): NULL or NotAPath cannot be used");
    if (otherKind != kRelative) Fail(kErrBadArg, "Append(relativePath): Must be appending a relative path");
    const PathComponents names(relativePath.m_element);
    if (MgErr err = WalkPath(this, m_element, [&](PathItemWalk& walk) { return AppendAll(walk, names, 0); }))
        Fail(err, "Append(relativePath)");
    return *this;
}

PathRef& PathRef::Replace(int32_t index, const StringType& name) {
    if (!m_element) Fail(kErrBadArg, "PathRef replace, NULL parameter");
    const PathComponents names(m_element);
    const int64_t at = index < 0 ? int64_t{names.size()} + index : index;
    if (at < 0 || at >= names.size()) Fail(kErrBadArg, "PathRef replace, invalid element index (element)");
    const uint32_t position = static_cast<uint32_t>(at);
    // An element is tied to its parent, so a new name needs other elements for the names after it
    // as well. For position 1 of /a/b/c the walk starts at /a, appends the new name x and then c,
    // which gives /a/x/c.
    const MgErr err = WalkPath(this, names.begin()[position]->Parent(), [&](PathItemWalk& walk) {
        const MgErr result = walk.Append(name);
        return result ? result : AppendAll(walk, names, position + 1);
    });
    if (err) Fail(err, "PathRef replace, unable to allocate child");
    return *this;
}

PathRef PathRef::Parent() const {
    PathRef parent;
    if (m_element) parent.SetElement(m_element->Parent());
    return parent;
}

const PathRef::StringType& PathRef::Extension() const {
    StringType& text = TextCache("PathRef Extension");
    text = PathStringGetExtension(ElementName());
    return text;
}

PathRef::StringType PathRef::CopyExtension() const {
    return PathStringGetExtension(ElementName());
}

// A name that begins with its only dot has no extension, and stays.
PathRef& PathRef::RemoveExtension() {
    if (!Depth()) ThrowMgErr(kErrBadArg, "PathRef RemoveExtension");
    StringType name = ElementName();
    PathStringStripExtension(&name);
    // An empty name would make Replace take an up-level step, so ".profile", of which nothing is
    // left, is not replaced.
    return name.empty() ? *this : Replace(-1, name);
}

PathRef& PathRef::AppendExtension(const StringType& extension) {
    if (!Depth()) ThrowMgErr(kErrBadArg, "PathRef AppendExtension");
    StringType name = ElementName();
    PathStringAppendExtension(&name, extension);
    return Replace(-1, name);
}

// Exchanges the leading names: /a/b/c, rebased from /a to /x/y, skips one name and becomes
// /x/y/b/c. Both from and to need at least one name. When the answer is false, the path is
// unchanged.
bool PathRef::Rebase(const PathRef& from, const PathRef& to, ComparePolicy policy) {
    const uint32_t depth = from.Depth();
    if (!depth || !to.Depth() || Depth() < depth || m_element->Root() != from.m_element->Root()) return false;
    if (CommonWith(from.m_element, policy) < depth) return false;
    const PathComponents names(m_element);
    if (MgErr err = WalkPath(this, to.m_element, [&](PathItemWalk& walk) { return AppendAll(walk, names, depth); }))
        ThrowMgErr(err, "Rebase");
    return true;
}

// ---- Questions

uint32_t PathRef::Depth() const {
    return m_element ? m_element->Depth() : 0;
}

PathRef::RootKind PathRef::GetRootKind() const {
    if (m_element)
        for (const RootKind kind : {kAbsolute, kRelative, kUNC, kNull})
            if (m_element->Root() == PathItemStorage::Root(kind)) return kind;
    return kNotAPath;
}

bool PathRef::IsOfRootKind(RootKind kind) const {
    return kind == kNotAPath ? !m_element
                             : m_element && kind <= kNull && m_element->Root() == PathItemStorage::Root(kind);
}

bool PathRef::IsAPath() const {
    if (!m_element || !m_element->IsInUse()) return false;
    const RootKind kind = GetRootKind();
    return kind == kAbsolute || kind == kRelative || (kind == kUNC && Depth() > 0);
}

MgErr PathRef::ComponentAt(int32_t index, StringType* name) const {
    const StringType* found = FindItem(index);
    return found ? TryMgErr([&] { *name = *found; }) : MgErr{kErrBadArg};
}

const PathRef::StringType& PathRef::ItemAt(int32_t index) const {
    const StringType* name = FindItem(index);
    if (!name) ThrowMgErr(kErrPastEnd, "PathRef ItemAt, invalid index");
    return *name;
}

// The first name belongs to the ancestor at depth 1, hence the + 1. With three names, -1 becomes
// 2, while 3 and -4 give null. Not-a-path has depth 0 and fails the range test before m_element is
// used.
const PathRef::StringType* PathRef::FindItem(int32_t index) const {
    const int64_t depth = Depth(), at = index < 0 ? depth + index : index;
    return at < 0 || at >= depth ? nullptr : &m_element->Ancestor(static_cast<uint32_t>(at) + 1)->Name();
}

// The name of an up-level step is empty too, so only Depth tells a path without names from one
// that ends in "..".
const PathRef::StringType& PathRef::ElementName() const {
    return Depth() ? m_element->Name() : GetEmptyStdString();
}

// Counting from the front is enough, because such steps stand only at the start: ../../a has the
// names "", "" and "a", which gives 2.
uint32_t PathRef::UpDirCount() const {
    const PathComponents names(m_element);
    uint32_t count = 0;
    while (count < names.size() && names[count].empty()) count++;
    return count;
}

// Under the exact policies two different elements are two different paths, so only kIgnoreCase
// goes on to compare names, and only at equal depth under one root.
bool PathRef::Compare(const PathRef& other, ComparePolicy policy) const {
    if (m_element == other.m_element) return true;  // sufficient when names are compared exactly
    return m_element && other.m_element && Depth() == other.Depth() && m_element->Root() == other.m_element->Root() &&
           IgnoresCase(policy) && CommonWith(other.m_element, policy) == Depth();
}

int32_t PathRef::Ordering(const PathRef& other, ComparePolicy policy) const {
    if (m_element == other.m_element) return 0;
    if (!m_element) return 1;
    if (!other.m_element) return -1;
    if (m_element->Root() != other.m_element->Root()) {
        // Indexed by RootKind: network paths come first, then absolute, then relative ones. Only
        // the two policies named below use the ranks; under the others different roots give -1 in
        // both directions, which says that the paths differ but not their order.
        static constexpr int8_t kRanks[] = {1, 2, 0, 3, 3};
        const bool ranked = policy == kExactOrdered || policy == kExactLexical;
        return !ranked || kRanks[GetRootKind()] <= kRanks[other.GetRootKind()] ? -1 : 1;
    }
    const int32_t difference = static_cast<int32_t>(Depth()) - static_cast<int32_t>(other.Depth());
    // Without names on one side the plain difference in depth is the answer: the bare root against
    // /a/b gives -2.
    if (!Depth() || !other.Depth()) return difference;
    const Agreement found = Agree(m_element, other.m_element, policy);
    // If no name differs, the shorter path comes first. /a/b against /a/c has one equal name and
    // gives -2, and so does /a against /a/b; /A against /a gives 0 when case is ignored.
    const int32_t order = found.order ? found.order : difference;
    const int32_t result = static_cast<int32_t>(found.names) + 1;
    return order < 0 ? -result : order ? result : 0;
}

uint32_t PathRef::CommonWith(const PathItemElement* other, ComparePolicy policy) const {
    return Agree(m_element, other, policy).names;
}

// Compares this path's ancestor at the folder's depth with the folder by pointer, so names must
// match exactly. The depth test comes first because a shorter path has no such ancestor.
bool PathRef::IsWithin(const PathRef& folder) const {
    return m_element && folder.m_element && Depth() >= folder.Depth() &&
           m_element->Ancestor(folder.Depth()) == folder.m_element;
}

// Different roots give not-a-path; equal roots without common names give the bare root. The result
// is an ancestor of this path, so when case is ignored it carries this path's spelling.
PathRef PathRef::CommonAncestor(const PathRef& other, ComparePolicy policy) const {
    PathRef common;
    if (m_element && other.m_element && m_element->Root() == other.m_element->Root())
        common.SetElement(const_cast<PathItemElement*>(m_element->Ancestor(CommonWith(other.m_element, policy))));
    return common;
}

// Takes this path as a folder: one up-level step for each of its names beyond the common ones,
// then the rest of that. From /a/b/c to /a/x one name is common, so two steps and x give ../../x.
// Equal paths give a relative path without names.
PathRef PathRef::GetRelativePathFromThisToThat(const PathRef& that, ComparePolicy policy) const {
    if (!m_element) ThrowMgErr(kErrBadArg, "PathRef GetRelativePathFromThisToThat: this is NotAPath");
    if (!that.m_element) ThrowMgErr(kErrBadArg, "PathRef GetRelativePathFromThisToThat: that is NotAPath");
    if (m_element->Root() != that.m_element->Root()) ThrowMgErr(kErrBadArg, "PathRef GetRelativePathFromThisToThat");
    const uint32_t common = CommonWith(that.m_element, policy);
    const PathComponents names(that.m_element);
    PathRef result;
    const MgErr err = WalkPath(&result, PathItemStorage::Root(kRelative), [&](PathItemWalk& walk) {
        for (uint32_t i = common; i < Depth(); i++)
            if (MgErr failed = walk.Append({})) return failed;
        return AppendAll(walk, names, common);
    });
    if (err) ThrowMgErr(err, "PathRef GetRelativePathFromThisToThat");
    return result;
}

// Not-a-path counts as sound. With quiet the only question is whether the storage knows the
// element; otherwise its structure and root kind are tested too, and the result is logged if it is
// bad.
int32_t PathRef::Validate(bool quiet) const {
    if (!m_element) return 1;
    const bool stored = PathItemStorage::Contains(m_element);
    if (quiet) return stored;
    const char* wrong = nullptr;
    if (!stored) {
        wrong = "mPathElement not in storage";
    } else {
        ThMutexScope lock(gPathTreeMutex);
        if (!m_element->IsSaneLocked())
            wrong = "mPathElement is Insane";
        else if (!IsAPath())
            wrong = "PathRef is not valid";
    }
    if (wrong) DbgMsg(kDWarn) << wrong;
    return !wrong;
}

uint64_t PathRef::MemorySize() const {
    double bytes = static_cast<double>(sizeof *this + (m_text ? sizeof *m_text + 4 * m_text->size() : 0));
    ThMutexScope lock(gPathTreeMutex);
    for (const PathItemElement* element = m_element; element; element = element->Parent())
        bytes += element->MemoryShareLocked();
    return static_cast<uint64_t>(bytes);
}

size_t PathRef::FlushCache() const {
    if (!m_element) return 0;
    ThMutexScope lock(gPathTreeMutex);
    return m_element->FlushCacheLocked(kFlushInvalidated);
}

// ---- Special texts and switches

static void SetSpecialText(const std::string& text, std::string SpecialTexts::*full,
                           uint8_t (SpecialTexts::*cut)[256]) {
    SpecialTexts& texts = MGSingleton<SpecialTexts>();
    texts.*full = text;
    StdStringToPStr(text, texts.*cut);
}

void SetNotAPathString(const std::string& text) {
    SetSpecialText(text, &SpecialTexts::notAPath, &SpecialTexts::notAPathShort);
}
void SetPathTooLongString(const std::string& text) {
    SetSpecialText(text, &SpecialTexts::tooLong, &SpecialTexts::tooLongShort);
}
void SetNotAPathText(ConstPStr text) {
    SetNotAPathString(PStrToStdString(text));
}
void SetPathTooLongText(ConstPStr text) {
    SetPathTooLongString(PStrToStdString(text));
}
const std::string& GetNotAPathString() {
    return MGSingleton<SpecialTexts>().notAPath;
}
ConstPStr GetNotAPathText() {
    return MGSingleton<SpecialTexts>().notAPathShort;
}
ConstPStr GetPathTooLongText() {
    return MGSingleton<SpecialTexts>().tooLongShort;
}

void SetPathRefOption(const char* option) {
    // Null counts as an empty option. Each line below handles one pair of words, so "utf8" leaves
    // the debug switch alone, and an unknown word changes nothing.
    const std::string_view wanted = option ? option : "";
    if (wanted == "debug" || wanted == "nodebug") gDebugPathRef = wanted == "debug";
    if (wanted == "utf8" || wanted == "sysenc") gUTF8Paths = wanted == "utf8";
}
