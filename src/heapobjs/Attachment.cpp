/*
 * Links an attachment to its host and picks its look and place. The link is kept twice, in
 * attachedObject and in the host's list in the attachment storage, and the two have to agree.
 * SetHost changes both together; loading, copying and AttachmentsForgetHost write one side
 * directly and bring the other into line. UpdateArrow then chooses between marker and arrow
 * through SetStyle and computes the bounds from the comment and the host.
 */
#include "heapobjs/Attachment.h"

#include <algorithm>
#include <utility>

#include "heapobjs/AttachmentStorage.h"
#include "heapobjs/DocMods.h"
#include "heapobjs/HeapObjSaveTable.h"
#include "heapobjs/ObjectQueries.h"
#include "heapobjs/PanelImages.h"
#include "heapobjs/Selection.h"

static HeapClassRegistration<Attachment> gClass(kAttachmentClass, "Attachment", kCosmeticClass, "COSM");

static const SaveField kFields[] = {Saved<&Attachment::attachedObject>("attachedObject", kSaveReference)};
const HeapObjSaveTable& Attachment::SaveTable() const {
    static const HeapObjSaveTable table(kFields, &Cosmetic::Table());
    return table;
}

// Adds to the host's list without a search for duplicates, so callers must not register an
// attachment twice.
static void Register(Attachment* attachment, BasicObject* host) {
    if (host) HObjListInsert(GetAttachmentStorageMap().FindOrAdd(host), attachment, kHObjListEnd);
}
static void Unregister(Attachment* attachment, const BasicObject* host) {
    const HObjListHandle list = host ? GetAttachmentStorageMap().Find(host) : nullptr;
    if (!list) return;
    HObjListSearchDelete(list, attachment);
    // An empty list leaves the map at once. The map owns the handle, so list must not be used
    // after this.
    if (!(*list)->cnt) GetAttachmentStorageMap().Erase(host);
}

BasicObject* AttachmentGetHost(const BasicObject* attachment) {
    return ObjIsKindOf(attachment, kAttachmentClass) ? static_cast<const Attachment*>(attachment)->attachedObject
                                                     : nullptr;
}
static bool SetHost(BasicObject* object, BasicObject* host) {
    if (!ObjIsKindOf(object, kAttachmentClass)) return false;
    auto* attachment = static_cast<Attachment*>(object);
    // The early return also keeps an attachment from being registered twice with the same host.
    if (attachment->attachedObject == host) return false;
    Unregister(attachment, attachment->attachedObject);
    Register(attachment, host);
    attachment->attachedObject = host;
    return true;
}
void AttachmentSetHost(BasicObject* attachment, BasicObject* host) {
    // Only this way marks the document as changed. Disposal and RedirectToScratch call SetHost
    // directly and leave no such mark.
    if (SetHost(attachment, host)) SetHeapDocMod(attachment->heap, kCommentTargetChanged);
}

constexpr int16_t kMarkerSize = 12;
BasicObject* Attachment::Init(Point place, int16_t templateId) {
    attachedObject = nullptr;
    style = kMarker;
    if (!Cosmetic::Init(place, templateId)) return nullptr;
    // Set after the template is loaded, so that the size is fixed: a place of v 20, h 30 gives top
    // 20, left 30, bottom 32, right 42.
    bounds = {place.v, place.h, int16_t(place.v + kMarkerSize), int16_t(place.h + kMarkerSize)};
    return this;
}
MgErr Attachment::EndLoadData(HeapLoad& load) {
    constexpr int32_t kOldArrowImage = 771;
    // The file brings only the pointer, not the list. SetHost would see no change here and do
    // nothing, so Register is called directly.
    Register(this, attachedObject);
    if (!attachedObject) {
        objFlags |= kObjHidden;
        if (image && image == GetPanelImage(kOldArrowImage)) {
            // SetStyle returns early if the style is unchanged and an image exists. Setting kArrow
            // first makes it load the marker in place of the old image.
            style = kArrow;
            SetStyle(kMarker);
        }
    }
    return Cosmetic::EndLoadData(load);
}

bool Attachment::SetStyle(int32_t newStyle) {
    constexpr int16_t kArrowTemplate = 3639, kMarkerTemplate = 3640;
    // Without an image the style is loaded again, even if it is the current one.
    if (newStyle == style && image) return false;
    if (newStyle == kArrow || newStyle == kArrowAsItIs) objFlags &= ~kObjHidden;
    // Records the style and shows the attachment, but keeps image and bounds, so the look counts
    // as unchanged.
    if (newStyle == kArrowAsItIs) {
        style = newStyle;
        return false;
    }
    const Rect place = bounds;
    const int32_t oldImage = std::exchange(image, 0);
    // Calls the base class on purpose: Attachment::Init would clear attachedObject while the
    // host's list still names this attachment. Image and bounds are saved before and put back on
    // failure, and the old image is disposed only when the new one is there.
    if (!Cosmetic::Init({}, newStyle == kArrow ? kArrowTemplate : kMarkerTemplate) || !image) {
        image = oldImage;
        bounds = place;
        return false;
    }
    bounds = place;
    style = newStyle;
    QXDisposeImage(oldImage);
    return true;
}

// An arrow shows while the comment and its host are selected; otherwise a marker stands at the comment's corner.
void Attachment::UpdateArrow() {
    // Marks the old place for drawing; the call at the end marks the new one.
    oUpdate(this, 0);
    if (!ObjIsKindOf(owner, kCosmeticClass)) return;
    BasicObject* const host = attachedObject;
    // The pointer no longer leads to a heap object, so it must not be followed. Unregistering is
    // still possible, as it uses the address just as a key.
    if (host && !IsHeapObject(host)) {
        DbgMsg(kDWarn) << "Failed in UpdateArrow... disconnecting attachment for UID: " << uid;
        AttachmentSetHost(this, nullptr);
        style = kDisconnected;
        return;
    }
    const bool stays = host && HeapSelectionContains(owner->heap, owner) && HeapSelectionContains(host->heap, host) &&
                       !FindOwningCluster(host);
    Rect comment;
    owner->GetRect(&comment, 0);
    if (!stays) {
        AttachmentSetHost(this, nullptr);
        SetStyle(kMarker);
        // With the comment's bottom at 100 and its right at 200, the marker gets top 91, left 201,
        // bottom 103, right 213: a square of 12 beside the corner.
        bounds = {int16_t(comment.bottom - 9), int16_t(comment.right + 1), int16_t(comment.bottom + 3),
                  int16_t(comment.right + 1 + kMarkerSize)};
        return;
    }
    SetStyle(kArrow);
    Rect target;
    host->GetRect(&target, 0);
    const Point from = {int16_t((comment.top + comment.bottom) / 2), int16_t((comment.left + comment.right) / 2)};
    const Point to = {int16_t((target.top + target.bottom) / 2), int16_t((target.left + target.right) / 2)};
    const Point leaves = UnpackPoint(DRectExitPt(PackPoint(from), PackPoint(to), &comment));
    // The smaller and larger values are sorted out because the host can lie on any side. From v
    // 50, h 200 to v 30, h 320 the bounds become 30, 200, 50, 320.
    bounds = {std::min(leaves.v, to.v), std::min(leaves.h, to.h), std::max(leaves.v, to.v), std::max(leaves.h, to.h)};
    oUpdate(this, 0);
}

uint32_t Attachment::Doit(DoitStep at, uint32_t action, ActionRecord& record) {
    if (action != kHitAction) return Cosmetic::Doit(at, action, record);
    AttachmentSetHost(this, record.hit.object);
    UpdateArrow();
    return 0;
}
// Connects the copies of a host and its comments after they were copied together.
uint32_t Attachment::Message(int32_t code, ObjMessage& message) {
    if (code == kCopiedMessage && message.options & 1)
        AttachmentRehostScratch(attachedObject ? this : oGetScratch(this));
    return 0;
}
MgErr Attachment::Dispose(int32_t mode) {
    // Has to come before the base class disposes, or the host's list would keep a pointer to a
    // disposed object.
    SetHost(this, nullptr);
    return Cosmetic::Dispose(mode);
}
// A byte copy has no host at first: the code that copies sets it. In a copy of a whole heap, RedirectToScratch finds
// the host's copy.
MgErr Attachment::CompleteCopy(BasicObject* source, int32_t mode) {
    // The copied pointer isn't in the host's list. With null here, a later SetHost to that same
    // host isn't taken for no change and does register the copy.
    attachedObject = nullptr;
    return Cosmetic::CompleteCopy(source, mode);
}
void Attachment::RedirectToScratch() {
    // Read it from the inside: this object's counterpart, that one's host, then that host's
    // counterpart.
    SetHost(this, oGetScratch(AttachmentGetHost(oGetScratch(this))));
    Cosmetic::RedirectToScratch();
}

void AttachmentsForgetHost(const BasicObject* host) {
    const HObjListHandle list = GetAttachmentStorageMap().Find(host);
    if (!list) return;
    // Clears the field directly, since SetHost would remove entries from the list during the loop
    // and might free it. The whole entry goes at the end.
    for (int32_t i = 0; i < (*list)->cnt; i++) {
        auto* const attachment = static_cast<BasicObject*>((*list)->obj[i]);
        if (IsHeapObject(attachment) && attachment->IsKindOf(kAttachmentClass))
            static_cast<Attachment*>(attachment)->attachedObject = nullptr;
    }
    GetAttachmentStorageMap().Erase(host);
}
