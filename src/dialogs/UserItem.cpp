// An item that is drawn and operated by the procedure of its dialog. The procedure gets a DialogItemEvent with the
// reply that any control would give, and puts its own reply there.
#include "dialogs/DialogPanel.h"
#include "heapobjs/DDO.h"
#include "heapobjs/DoitPaths.h"
#include "heapobjs/ObjWatcher.h"
#include "heapobjs/ObjectState.h"
#include "heapobjs/PanelState.h"
#include "windows/EventQueue.h"

namespace {

class UserItem final : public DDO {
public:
    BasicObject* Init(Point, int16_t) override {
        DbgMsg(kDWarnInternal) << "user items are not made on this system";
        return nullptr;
    }
    // The base class answers first. A hit test or a point outside the bounds ends with that
    // answer; otherwise the procedure gets it as the reply to keep or to replace.
    uint32_t Mouse(const ToolRecord& tool, DoitStep at, ActionRecord& record) override {
        const ObjWatcher self(this);
        const uint32_t action = DDO::Mouse(tool, at, record);
        if (!self || tool.kind == kHitTestTool || !DPtInRect(PackPoint(tool.where), &bounds)) return action;
        DialogItemEvent event = {0, action, const_cast<ToolRecord*>(&tool), action, at.path};
        if (!AskDialogOfItem(weDlgUserMouse, this, &event)) return action;
        // The procedure may have done away with this item, so neither its members nor the reply
        // are used any more.
        if (!self) return kSwallowedAction;
        // The base class found no action here but the procedure wants one, so the path has to be
        // made to end at this item.
        if (!action && event.reply) EndAtControl(at, this);
        return event.reply;
    }
    uint32_t Doit(DoitStep at, uint32_t action, ActionRecord& record) override {
        const ObjWatcher self(this);
        const uint32_t reply = DDO::Doit(at, action, record);
        DialogItemEvent event = {0, reply, &record, action, at.path};
        // A failure of the base class is passed on without asking the procedure.
        if (!self || reply == kReplyFailed || !AskDialogOfItem(weDlgUserDoit, this, &event)) return reply;
        return event.reply;
    }
    void Draw(void* data, int32_t mode) override {
        const ObjWatcher self(this);
        DialogItemEvent event = {};
        // Hidden items are left out, unless everything is to be drawn.
        if (!ObjIsHidden(this, true) || gPanelState.drawEverything) AskDialogOfItem(weDlgUserDraw, this, &event);
        // The base class draws after the procedure, and only if the item has outlived it.
        if (self) DDO::Draw(data, mode);
    }
    uint32_t DisplayVal(const void*, const void*, int32_t) override {
        DbgMsg(kDWarn) << "UserItem::DisplayVal: This shouldn't have happened";
        return 0;
    }
};

}  // namespace

static HeapClassRegistration<UserItem> gUserItemClass(kUserItemClass, "UserItem", kDDOClass, "DDO ");
