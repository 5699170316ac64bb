/*
 * Keeps the tree of path elements in reused slots and gives a slot back when the last reference to
 * its element goes. A new element takes a slot from the free list and is linked below its parent,
 * to which it holds a reference, so releasing a leaf can free a whole chain upwards. Counts above
 * one may change without the lock; child lists, caches, free slots and locations need
 * gPathTreeMutex. Init builds the roots, ReportLeaks gives up the locations, and then Uninit
 * releases the roots and deletes the blocks that have no element in use.
 */
#include "mgcore/PathItemElementPriv.h"

#include <algorithm>
#include <cstring>
#include <new>

#include "mgcore/DebugStream.h"
#include "mgcore/MGAppInterface.h"
#include "mgcore/Time.h"

ThMutex gPathTreeMutex;

static constexpr uint32_t kDeepestCheckedLevel = 511;
// Added for each flushed entry besides its SizeEstimate. Keys aren't measured, so the number of
// freed bytes is an estimate.
static constexpr size_t kCacheEntryOverhead = 16;
static constexpr size_t kMostKeptCapacity = 64;  // the most that the name of a free slot may keep allocated
// AddChildLocked makes more lists when this average would be exceeded.
static constexpr uint32_t kLongestList = 4;      // children in each list, on average

// ---- Cached items

template <class Visit>
void PathItemElement::ForEachChildLocked(Visit visit) const {
    // The sibling link is read after the visit, so a visitor must not unlink or free the child.
    for (uint32_t i = 0; i <= m_listMask; i++)
        for (PathItemElement* child = m_lists[i]; child; child = child->m_sibling) visit(child);
}

bool PathRef::CachedItem::IsKindOf(const char* className) const {
    return std::string_view("CachedItem") == className;
}
bool PathRef::CachedItem::IsExpired() const {
    // The end itself counts as expired, so a lifetime of 0 is over at once.
    return !m_forever && MonotonicMs() >= m_expiry;
}
void PathRef::CachedItem::SetLifetime(uint32_t ms) {
    m_forever = ms == kForever;
    m_expiry = MonotonicMs() + ms;
}
uint32_t PathRef::CachedItem::RemainingTime() const {
    // The difference is negative after the end; without the limit the cast would turn it into a
    // huge remaining time.
    return m_forever ? kForever : static_cast<uint32_t>(std::max<int64_t>(m_expiry - MonotonicMs(), 0));
}
// Classes are told apart by name, and a derived class also asks its base: a CachedBool answers to
// "CachedBool" and to "CachedItem".
bool CachedBool::IsKindOf(const char* className) const {
    return std::string_view("CachedBool") == className || CachedItem::IsKindOf(className);
}
bool CachedPathString::IsKindOf(const char* className) const {
    return std::string_view("CachedPathString") == className || CachedItem::IsKindOf(className);
}

// Tests the element itself first in all directions. Upwards, the nearest ancestor with the key
// wins; downwards, the search is depth-first, so a child's descendants come before the child's
// next sibling. Only the key counts here, not whether the item is still usable.
const PathItemElement* PathItemElement::FindHolderLocked(std::string_view key, CacheDirection direction) const {
    const PathItemElement* holder = this;
    while (holder && !(holder->m_cache && holder->m_cache->contains(key)))
        holder = direction == kUpwards ? holder->m_parent : nullptr;
    if (direction == kDownwards) {
        ForEachChildLocked([&](const PathItemElement* child) {
            if (!holder) holder = child->FindHolderLocked(key, direction);
        });
    }
    return holder;
}

PathRef::CachedItem* PathItemElement::FindCachedLocked(const char* key, const char* className, CacheDirection direction,
                                                       const PathItemElement** holder) const {
    const PathItemElement* found = FindHolderLocked(key, direction);
    // Set even if the item turns out to be expired or of another class, so the caller can tell
    // that from a missing key.
    if (holder) *holder = found;
    if (!found) return nullptr;
    PathRef::CachedItem* item = found->m_cache->find(std::string_view(key))->second.get();
    // The search doesn't go on past an unusable item: looking upwards, an expired item here hides
    // a good one under the same key in the parent. The item also stays in the cache.
    return item->IsExpired() || !item->IsKindOf(className) ? nullptr : item;
}

// Takes over the item and replaces one under the same key; null removes the entry. When memory
// runs out, the new item is destroyed and an old one stays.
MgErr PathItemElement::SetCachedLocked(const char* key, std::unique_ptr<PathRef::CachedItem> item) {
    try {
        if (item) {
            if (!m_cache) m_cache = std::make_unique<Cache>();
            (*m_cache)[key] = std::move(item);
        } else if (m_cache) {
            m_cache->erase(key);
            if (m_cache->empty()) m_cache.reset();
        }
        return kErrNone;
    } catch (const std::bad_alloc&) {
        return kErrNoMemory;
    }
}

size_t PathItemElement::FlushCacheLocked(PathCacheFlush mode) {
    size_t freed = 0;
    // Descendants come first, because an element without a cache of its own returns in the next
    // step.
    if (mode == kFlushTree) ForEachChildLocked([&](PathItemElement* child) { freed += child->FlushCacheLocked(mode); });
    if (!m_cache) return freed;
    // An element without references loses all its items in any mode. Otherwise kFlushInvalidated
    // takes an unexpired CachedBool but leaves an unexpired CachedPathString.
    const bool all = mode == kFlushAll || mode == kFlushTree || mode == kFlushForced || Count() == 0;
    std::erase_if(*m_cache, [&](const auto& entry) {
        const PathRef::CachedItem& item = *entry.second;
        if (!all && !item.IsExpired() && !(mode == kFlushInvalidated && item.FlushOnInvalidate())) return false;
        freed += item.SizeEstimate() + kCacheEntryOverhead;
        return true;
    });
    if (m_cache->empty()) m_cache.reset();
    return freed;
}

// ---- Elements

const PathItemElement* PathItemElement::Ancestor(uint32_t depth) const {
    const PathItemElement* element = this;
    while (element->m_depth > depth) element = element->m_parent;
    return element;
}

// Several threads may make the text at once without the lock. The first one to store it wins, and
// the others' copies are destroyed, so a pointer from UnixText stays good as long as the element
// lives.
void PathItemElement::KeepUnixText(const std::string& text) {
    auto kept = std::make_unique<const std::string>(text);
    const std::string* none = nullptr;
    if (__atomic_compare_exchange_n(&m_unixText, &none, kept.get(), false, __ATOMIC_RELEASE, __ATOMIC_RELAXED))
        kept.release();
}

PathItemElement::~PathItemElement() {
    delete m_unixText;
    // A single list lies within the element itself; only an array comes from the heap.
    if (m_lists != &m_onlyList) delete[] m_lists;
}

void PathItemElement::AddChildLocked(PathItemElement* child) {
    m_childrenChecked = false;
    // Masks go 0, 3, 15, 63, so a masked hash is a valid index. The fifth child brings 4 lists,
    // the 17th brings 16. After a failed allocation the next child tries again.
    const uint32_t mask = m_listMask * 4 + 3;
    if (m_childCount++ >= kLongestList * (m_listMask + 1)) {
        // Without memory the lists just get longer.
        if (PathItemElement** lists = new (std::nothrow) PathItemElement*[mask + 1]()) {
            for (uint32_t i = 0; i <= m_listMask; i++) {
                // Elements are relinked, not copied, so pointers to them stay valid, and the old
                // lists are empty at the end.
                while (PathItemElement* moved = m_lists[i]) {
                    m_lists[i] = moved->m_sibling;
                    moved->m_sibling = lists[moved->m_hash & mask];
                    lists[moved->m_hash & mask] = moved;
                }
            }
            if (m_lists != &m_onlyList) delete[] m_lists;
            m_lists = lists;
            m_listMask = mask;
        }
    }
    PathItemElement*& list = m_lists[child->m_hash & m_listMask];
    child->m_sibling = list;
    list = child;
}

void PathItemElement::RemoveChildLocked(PathItemElement* child) {
    m_childrenChecked = false;
    // Points to the link that leads to the child, either the head of the list or a sibling's
    // m_sibling, so the first child needs no case of its own.
    PathItemElement** at = &m_lists[child->m_hash & m_listMask];
    while (*at && *at != child) at = &(*at)->m_sibling;
    if (!*at) {
        DbgMsg(kDWarnInternal) << "Trying to remove a child, but it didn't exist";
        return;
    }
    *at = child->m_sibling;
    m_childCount--;
}

void PathItemElement::Release() {
    if (!gPathTreeMutex) return;
    // A failed exchange loads the present count, and the loop tests it again. If two holders
    // release at a count of 2, one makes it 1, and the other then sees 1 and takes the lock.
    uint32_t count = Count();
    while (count > 1)  // the last reference is released under the lock, so that nobody finds the element meanwhile
        if (__atomic_compare_exchange_n(&m_count, &count, count - 1, true, __ATOMIC_RELEASE, __ATOMIC_RELAXED)) return;
    ThMutexScope lock(gPathTreeMutex);
    ReleaseLocked();
}

void PathItemElement::ReleaseLocked() {
    // A loop instead of recursion, so a deep path needs no deep stack.
    for (PathItemElement* element = this; element;) {
        // Without this test a slot that is already free would enter the free list twice.
        if (element->Count() == 0) {
            DbgMsg(kDWarnInternal) << "name= " << element->m_name.c_str() << " element= " << DbgFmtPtr(element)
                                   << " count= 0";
            DbgMsg(kDWarnInternal) << "Release of PathItemElement, but we did not have enough retains";
            return;
        }
        // Only holders of a reference or of the lock could add one: so the last reference needs no atomic step.
        if (element->Count() > 1 && __atomic_fetch_sub(&element->m_count, 1, __ATOMIC_ACQ_REL) != 1) return;
        // Reached with a count of 1, or when another thread released its reference after the test
        // above and the subtraction took the last one.
        element->m_count = 0;
        // Must be read now, since FreeElementLocked reuses m_parent to link the free slots.
        PathItemElement* parent = element->m_parent;
        PathItemStorage::FreeElementLocked(element);
        element = parent;  // the parent loses the reference that its child held
    }
}

bool PathItemElement::IsSaneAloneLocked() {
    if (m_parent == this) {
        DbgMsg(kDWarn) << "PathItemElement insane because parent is self";
        return false;
    }
    if (m_parent && m_depth != m_parent->m_depth + 1) {
        DbgMsg(kDWarn) << "PathItemElement insane because its parent has count of " << m_parent->m_depth
                       << " but this is " << m_depth;
        return false;
    }
    if (!m_parent && m_depth) {
        DbgMsg(kDWarn) << "PathItemElement insane because it is a base and has a non-zero count";
        return false;
    }
    // Each child holds a reference to its parent, so three children need a count of at least 3.
    if (Count() < m_childCount) {
        DbgMsg(kDWarn) << "PathItemElement insane because not enough refs for children";
        return false;
    }
    if (m_childrenChecked) return true;
    // The visit can only clear this, so one wrong child is enough. A good result is remembered
    // until a child is added or removed, which spares walking long lists on each check.
    m_childrenChecked = true;
    ForEachChildLocked([this](PathItemElement* child) { m_childrenChecked &= child->m_parent == this; });
    if (!m_childrenChecked) DbgMsg(kDWarn) << "PathItemElement insane because of child";
    return m_childrenChecked;
}

bool PathItemElement::IsSaneLocked() {
    uint32_t levels = 0;
    for (PathItemElement* element = this; element; element = element->m_parent) {
        // After 512 elements, levels 0 to 511, the answer is true without a look at the rest.
        if (levels++ > kDeepestCheckedLevel) {
            DbgMsg(kDWarnInternal)
                << "Stopped sanity check because of very deep path. This could represent a recursive "
                   "linkage of the elements.";
            return true;
        }
        if (!element->IsSaneAloneLocked()) return false;
    }
    return true;
}

double PathItemElement::MemoryShareLocked() const {
    size_t bytes = sizeof *this + 4 * m_name.size();
    if (const std::string* text = UnixText()) bytes += sizeof *text + text->capacity();
    if (m_cache) {
        bytes += sizeof *m_cache;
        for (const auto& [key, item] : *m_cache) bytes += item->SizeEstimate();
    }
    // 300 bytes with three references make 100 for each. The 1 keeps an element without references
    // from dividing by zero.
    return static_cast<double>(bytes) / std::max(Count(), 1u);
}

// The root has depth 0 and is left out: for /usr/lib the size is 2, with usr and lib. Up to 32
// elements need no allocation.
PathComponents::PathComponents(const PathItemElement* last) : m_size(last ? last->Depth() : 0), m_first(m_few) {
    if (m_size > std::size(m_few)) {
        m_many.reset(new const PathItemElement*[m_size]);
        m_first = m_many.get();
    }
    // Parents are reached from the last element backwards, so the array is filled from its end.
    for (uint32_t i = m_size; i-- > 0; last = last->Parent()) m_first[i] = last;
}

// ---- Storage

struct PathItemStorage::Block {
    PathItemElement slots[kSlotsPerBlock];
};

PathItemElement* PathItemStorage::s_roots[5];
PathItemElement* PathItemStorage::s_free;
std::vector<PathItemStorage::Block*>* PathItemStorage::s_blocks;
std::map<std::string, PathItemElement*, std::less<>>* PathItemStorage::s_locations;

bool PathItemStorage::AddBlockLocked() {
    Block* block = nullptr;
    try {
        block = new Block;
        // Contains relies on this order for its binary search.
        s_blocks->insert(std::upper_bound(s_blocks->begin(), s_blocks->end(), block), block);
    } catch (const std::bad_alloc&) {
        delete block;
        DbgMsg(kDWarnInternal) << "Out of memory!";
        return false;
    }
    // Runs backwards so that slot 0 becomes the head and the last slot links to the former free
    // list.
    for (uint32_t i = kSlotsPerBlock; i-- > 0; s_free = &block->slots[i]) block->slots[i].m_parent = s_free;
    return true;
}

PathItemElement* PathItemStorage::NewElementLocked(std::string_view name, uint32_t hash, PathItemElement* parent) {
    if (!s_free && !AddBlockLocked()) return nullptr;
    PathItemElement* element = s_free;
    try {
        // The copy may fail, so it comes before the slot leaves the free list; a failure then
        // changes nothing.
        element->m_name = name;
    } catch (const std::bad_alloc&) {
        return nullptr;
    }
    // Takes the next free slot from m_parent before the real parent overwrites it.
    s_free = element->m_parent;
    element->m_parent = parent;
    element->m_hash = hash;
    element->m_root = parent ? parent->m_root : element;
    element->m_depth = parent ? parent->m_depth + 1 : 0;
    element->m_count = 1;
    __atomic_store_n(&element->m_inUse, 1, __ATOMIC_RELAXED);
    if (parent) parent->AddChildLocked(element);
    return element;
}

// The element's reference to its parent is not released here.
void PathItemStorage::FreeElementLocked(PathItemElement* element) {
    // Comes first, while m_parent still names the parent.
    if (element->m_parent) element->m_parent->RemoveChildLocked(element);
    element->m_cache.reset();
    delete element->m_unixText;
    element->m_unixText = nullptr;
    if (element->m_name.capacity() > kMostKeptCapacity) element->m_name = {};
    element->m_name.clear();
    // No child is left, since each would hold a reference. The next user of the slot starts with a
    // single empty list again.
    if (element->m_lists != &element->m_onlyList) {
        delete[] element->m_lists;
        element->m_lists = &element->m_onlyList;
        element->m_onlyList = nullptr;
        element->m_listMask = 0;
    }
    __atomic_store_n(&element->m_inUse, 0, __ATOMIC_RELAXED);
    element->m_parent = s_free;
    s_free = element;
}

MgErr PathItemStorage::Init() {
    static constexpr const char* kRootNames[5] = {"[absolute]", "[relative]", "[unc]", nullptr, "[NULL]"};
    if (!s_blocks) s_blocks = new (std::nothrow) std::vector<Block*>;
    s_locations = new (std::nothrow) std::map<std::string, PathItemElement*, std::less<>>;
    if (!s_blocks || !s_locations) return kErrNoMemory;
    if (MgErr err = ThMutexCreate(&gPathTreeMutex, "PathItemElement")) return err;
    ThMutexScope lock(gPathTreeMutex);
    for (Block* block : *s_blocks) {  // blocks to which paths from before the last end still refer
        for (PathItemElement& element : block->slots) {
            // An old path may still release this element, so its slot must not be given out.
            if (element.IsInUse()) continue;
            element.m_parent = s_free;
            s_free = &element;
        }
    }
    for (uint32_t kind = 0; kind < 5; kind++) {
        // This kind has no root, and its entry stays null.
        if (!kRootNames[kind]) continue;
        // The count of 1 that a new element starts with is the store's own reference.
        s_roots[kind] = NewElementLocked(kRootNames[kind], HashPathName(kRootNames[kind]), nullptr);
        if (!s_roots[kind]) return kErrNoMemory;
    }
    return kErrNone;
}

// Messages are sent before the tree ends and without any lock, since their receivers may make paths.
void PathItemStorage::ReportLeaks() {
    if (!gPathTreeMutex) return;
    std::vector<std::pair<int32_t, std::string>> messages;
    {
        ThMutexScope lock(gPathTreeMutex);
        // Otherwise the store's references to the locations would be reported as leaks.
        for (const auto& [name, element] : *s_locations) element->ReleaseLocked();
        s_locations->clear();
        size_t reclaimed = 0;
        for (Block* block : *s_blocks) {
            size_t live = 0;
            for (const PathItemElement& element : block->slots) {
                // Counts references other than those of children and, for a root, of the store.
                const uint32_t own = element.m_childCount + (element.m_parent ? 0 : 1);
                if (!element.IsInUse()) continue;
                // A root with only the store's reference doesn't count, since Uninit will release
                // it.
                live += element.m_parent || element.Count() > 1;
                // An element with two children and a count of 3 is reported with 1 leaked
                // reference.
                if (element.Count() > own)
                    messages.emplace_back(kDPrintf, "Leaked Path Element: " + std::to_string(element.Count() - own) +
                                                        " refs to " + element.m_name);
            }
            if (live)
                messages.emplace_back(kDDump,
                                      "Killing a storage buffer with " + std::to_string(live) + " live object(s)");
            else
                reclaimed += sizeof *block;
        }
        for (uint32_t kind = 0; kind < 5; kind++)
            if (s_roots[kind] && s_roots[kind]->Count() > 1)
                messages.emplace_back(kDDump,
                                      "Possible path leak, unable to purge elements of base #" + std::to_string(kind));
        messages.emplace_back(kDPrintf, "Path Garbage Collect: " + std::to_string(reclaimed) + " bytes reclaimed");
    }
    for (const auto& [severity, text] : messages) DbgMsg(severity) << text.c_str();
}

// A path that outlives the tree must not be used, only destroyed, even after the next start. So its elements stay.
MgErr PathItemStorage::Uninit() {
    if (!gPathTreeMutex) return kErrNone;
    {
        ThMutexScope lock(gPathTreeMutex);
        for (PathItemElement*& root : s_roots) {
            // A root that still has children only loses the store's reference and stays in use,
            // which keeps its block.
            if (root) root->ReleaseLocked();
            root = nullptr;
        }
        std::erase_if(*s_blocks, [](Block* block) {
            const bool live = std::any_of(std::begin(block->slots), std::end(block->slots),
                                          [](const PathItemElement& element) { return element.IsInUse(); });
            if (!live) delete block;
            return !live;
        });
        // The list also ran through deleted blocks. Init links the free slots of the kept ones
        // anew.
        s_free = nullptr;
    }
    ThMutexDestroy(gPathTreeMutex);
    gPathTreeMutex = nullptr;
    if (s_blocks->empty()) {
        delete s_blocks;
        s_blocks = nullptr;
    }
    // Drops the map without releasing its elements; ReportLeaks has to do that before.
    delete s_locations;
    s_locations = nullptr;
    return kErrNone;
}

size_t PathItemStorage::CountBlocks() {
    // Call it only while the tree exists.
    ThMutexScope lock(gPathTreeMutex);
    return s_blocks->size();
}

MgErr PathItemStorage::GetStandard(uint32_t kind, PathItemElement** root) {
    *root = kind <= PathRef::kNull ? s_roots[kind] : nullptr;
    if (kind > PathRef::kNull) return kErrBadArg;
    return *root || kind == PathRef::kNotAPath ? kErrNone : kErrNotFound;
}

bool PathItemStorage::Contains(const PathItemElement* element) {
    if (!gPathTreeMutex) return false;
    ThMutexScope lock(gPathTreeMutex);
    const auto address = reinterpret_cast<uintptr_t>(element);
    // Finds the first block above the address, so only the one before it can contain the slot. The
    // element itself is never read, so any address may be asked about.
    auto block = std::upper_bound(s_blocks->begin(), s_blocks->end(), address,
                                  [](uintptr_t a, const Block* b) { return a < reinterpret_cast<uintptr_t>(b); });
    if (block == s_blocks->begin()) return false;
    const uintptr_t offset = address - reinterpret_cast<uintptr_t>(*--block);
    // An address inside a slot, but not at its start, is refused. A free slot is accepted.
    return offset < sizeof(Block) && offset % sizeof(PathItemElement) == 0;
}

MgErr PathItemStorage::SetLocation(const char* name, PathItemElement* element) {
    if (!gPathTreeMutex) return kErrGeneric;
    ThMutexScope lock(gPathTreeMutex);
    const auto found = s_locations->find(std::string_view(name));
    if (found != s_locations->end()) {
        // A name can't be moved to another element directly; remove it with null first.
        if (element) return kErrBadArg;
        found->second->ReleaseLocked();
        s_locations->erase(found);
        return kErrNone;
    }
    if (!element) return kErrNone;
    try {
        s_locations->emplace(name, element);
    } catch (const std::bad_alloc&) {
        return kErrNoMemory;
    }
    // Only after the entry exists, so a failed insertion leaves no extra reference.
    element->Retain();
    return kErrNone;
}

PathItemElement* PathItemStorage::GetLocation(const char* name) {
    if (!gPathTreeMutex) return nullptr;
    ThMutexScope lock(gPathTreeMutex);
    const auto found = s_locations->find(std::string_view(name));
    if (found == s_locations->end()) return nullptr;
    // Taken under the lock, so that SetLocation can't release the last reference before the caller
    // has its own.
    found->second->Retain();
    return found->second;
}
