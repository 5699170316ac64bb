#include "heapobjs/SuperCluster.h"

#include "editor/DocMods.h"
#include "heapobjs/Actions.h"
#include "heapobjs/OHExtension.h"
#include "heapobjs/ObjWatcher.h"
#include "panel/CoordSystems.h"
#include "panel/HeapObjSaveTable.h"
#include "panel/KeyFocus.h"
#include "panel/Replies.h"
#include "windows/EventQueue.h"
#include "windows/Input.h"

static HeapClassRegistration<SuperCluster> gFrontPanelClass(kFrontPanelClass, "Front Panel", kClusterClass, "FPSC");

static const SaveField kFrontPanelFields[] = {
    Saved<&SuperCluster::conPane>("conPane", kSaveReference),
    Saved<&SuperCluster::keyMappingList>("keyMappingList", kSaveOwnObject),
};
const HeapObjSaveTable& SuperCluster::SaveTable() const {
    static const HeapObjSaveTable table(kFrontPanelFields, &StdCluster::Table());
    return table;
}

uint32_t SuperCluster::Mouse(const ToolRecord& tool, DoitStep at, ActionRecord& record) {
    if (!at) return 0;
    InitDoitRec(at, this, FourCC("FPSC"), kElementOfList, -1);
    const bool hasPane = paneHierarchy && paneHierarchy->owner == this;
    const uint32_t action = hasPane ? paneHierarchy->Mouse(tool, at.Next(), record) : 0;
    const bool rests = tool.kind == kOtherTool && action <= kSwallowedAction;
    if (rests) record.cursor = 0;  // over nothing that wants another one
    if (!action) InitDoitRec(at, this, FourCC("FPSC"), kObjectItself, 0);
    return rests ? uint32_t{kIdleAction} : action;
}

static bool IsFocusKey(const WEvent& event) {
    const bool isKey = event.what == weKey || event.what == weKeyRepeat;
    return isKey && (event.input.virtualKey == vkFocusForward || event.input.virtualKey == vkFocusBackward);
}

// To the pane with all that lies there, or to a control by its number.
uint32_t SuperCluster::Doit(DoitStep at, uint32_t action, ActionRecord& record) {
    if (!at || (at->object && at->object != this) || at->kind != FourCC("FPSC")) {
        DbgMsg(kDWarn) << "supC doit: bad id or clan";
        return kReplyFailed;
    }
    const ObjWatcher self(this);
    uint32_t reply = 0;
    if (at->part == kObjectItself) {
        if (action == kResizeAction) {
            if (Size(&record.rect, 0)) return kReplyFailed;
            HeapExtension(heap)->pBounds = record.rect;
            oUpdate(this, 0);
            return kReplyResized;
        }
        return action == kEventAction && IsFocusKey(record.event) ? ChooseNewKbdFocus(this, record) : 0;
    }
    if (at->part == kElementOfList && paneHierarchy && paneHierarchy->owner == this) {
        reply = paneHierarchy->Doit(at.Peek(), action, record);
    } else if (at->part == kInnerElement && ddoList && at->index >= 0 && at->index < ddoList->count) {
        BasicObject* const control = ddoList->At(int32_t(at->index));
        if (!control) return 0;
        ObjConvertArgsFromAncestor(control, this, record);
        reply = control->Doit(at.Peek(), action, record);
    }
    if (self && !(reply & kReplyFailed)) reply = ClusterCheckReply(this, &paneHierarchy, reply);
    if (self && action == kEventAction && reply & kReplyNotTaken && IsFocusKey(record.event))
        reply = (reply & ~uint32_t{kReplyNotTaken | kReplyValueChanged}) | ChooseNewKbdFocus(this, record);
    if (self && reply & kReplyRecolored) SetHeapDocMod(heap, 0x80000200);
    return reply;
}

void SuperCluster::Draw(void*, int32_t mode) {
    if (Pane* pane = GetPane()) pane->Draw(nullptr, mode);
}
void SuperCluster::GetRect(Rect* out, int32_t) {
    const OHExtension* extension = HeapExtension(heap);
    *out = extension ? extension->pBounds : Rect{};
}
void SuperCluster::RedirectToScratch() {
    conPane = oGetScratch(conPane);
    keyMappingList = oGetScratch(keyMappingList);
    StdCluster::RedirectToScratch();
}
