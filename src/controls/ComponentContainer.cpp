/*
 * Keeps a component's saved token and data stream through loading, copying and disposal, and draws
 * a labelled frame in its place. LoadObjectData fills the two fields that SaveTable adds to those
 * of DDO; the object owns both, so CompleteCopy has to duplicate them and Dispose has to free
 * them. Making a new object and adopting one are refused with a debug message. Sizing, mouse and
 * pop-up calls go on to DDO, with an argument or the answer changed, or the call left out, where
 * the control's state asks for it.
 */
#include "controls/ComponentContainer.h"

#include <memory>
#include <string>
#include <utility>

#include "QXManager/Colors.h"
#include "QXManager/Fonts.h"
#include "QXManager/Pens.h"
#include "QXManager/TextRecord.h"
#include "heapobjs/HeapLoad.h"
#include "heapobjs/HeapObjSaveTable.h"
#include "heapobjs/ObjectDrawing.h"
#include "heapobjs/ObjectProperties.h"
#include "heapobjs/ObjectQueries.h"
#include "heapobjs/ObjectState.h"
#include "heapobjs/PanelState.h"
#include "heapobjs/PartProperties.h"
#include "heapobjs/ResizeParts.h"
#include "mgcore/MemoryManager.h"
#include "mgcore/ResourceManager.h"
#include "qxrt/Errors.h"
#include "saveload/ObjectLoaders.h"

static HeapClassRegistration<StdContainer> gClass(kActiveXContainerClass, "ActiveX Container", kDDOClass, "DDO ");

// LoadObjectData compares tags with SaveTag of these same names. A name changed here must be
// changed there too, or its field would fall through to DDO.
static const SaveField kFields[] = {SavedByClass("embedToken"), SavedByClass("streamData")};
const HeapObjSaveTable& StdContainer::SaveTable() const {
    static const HeapObjSaveTable table(kFields, &DDO::Table());
    return table;
}

namespace {

constexpr SLTag kClasses[] = {{900, "EmbedObject"}, kEndOfTags};
constexpr SLTag kItems[] = {{0, "Type"}, {1, "Flags"}, kEndOfTags};

class EmbedObjectLoader final : public ISpecificObjectLoader {
public:
    explicit EmbedObjectLoader(ComponentToken& to) : ISpecificObjectLoader(kClasses, 900, kItems), m_to(to) {}

private:
    // The ids are those of kItems: 0 goes to type, 1 to flags. Values are read signed and kept
    // unsigned, so -1 becomes 0xFFFFFFFF.
    SaveLoadErr LoadItem(LoadFormat& reader, const SLTag& field) override {
        int32_t value = 0;
        if (const SaveLoadErr err = reader.ReadInt32(&value)) return err;
        (field.id ? m_to.flags : m_to.type) = uint32_t(value);
        return kSLDone;
    }
    ComponentToken& m_to;
};

}  // namespace

SaveLoadErr StdContainer::LoadObjectData(HeapLoad& load, const SLTag& tag, const SaveField& field) {
    if (tag.id == SaveTag("streamData")) return ReadLStrData(load.reader, &streamData);
    if (tag.id != SaveTag("embedToken")) return DDO::LoadObjectData(load, tag, field);
    // Read into a separate token first, so that a failed load leaves the earlier embedToken as it
    // was. make_unique zeroes the new one, so state, which isn't read here, starts as 0.
    auto token = std::make_unique<ComponentToken>();
    if (const SaveLoadErr err = EmbedObjectLoader(*token).Load(load.reader)) return err;
    delete std::exchange(embedToken, token.release());
    return kSLDone;
}
BasicObject* StdContainer::Init(Point, int16_t) {
    DbgMsg(kDWarn) << "Unsupported function";  // the component of a new one would have to be chosen first
    return nullptr;
}
MgErr StdContainer::Dispose(int32_t mode) {
    delete std::exchange(embedToken, nullptr);
    DSDisposeHandleVar(reinterpret_cast<UHandle*>(&streamData));
    return DDO::Dispose(mode);
}
// On entry both fields are taken to hold the source's own pointers. They are taken out without
// being freed and then duplicated; if they were shared, disposing of both objects would free the
// same memory twice.
MgErr StdContainer::CompleteCopy(BasicObject* source, int32_t mode) {
    constexpr uint32_t kOfOriginal = 0x20;
    const ComponentToken* const token = std::exchange(embedToken, nullptr);
    const auto stream = reinterpret_cast<UHandle>(std::exchange(streamData, nullptr));
    if (token) {
        embedToken = new ComponentToken(*token);
        embedToken->state[1] &= ~kOfOriginal;
    }
    // A failure here doesn't stop DDO from completing its share of the copy. When both fail, the
    // stream's error is the one returned.
    const MgErr err = stream ? DSCopyHandle(reinterpret_cast<UHandle*>(&streamData), stream) : kErrNone;
    const MgErr failed = DDO::CompleteCopy(source, mode);
    return err ? err : failed;
}

uint32_t StdContainer::Size(const Rect* r, int32_t changedPart) {
    return DDO::Size(r, r && changedPart == kContentPart ? AdjustMaster(this, changedPart) : changedPart);
}
void DrawPlaceholder(Rect place, const std::string& text, uint32_t ground) {
    constexpr uint32_t kBlack = 0;
    const PenScope pen;
    DSelectNormPen(ground, ground);
    DPaintRect(&place);
    DSelectNormPen(kBlack, ground);
    DFrameRect(&place);
    DInsetRect(&place, 1, 1);
    // The colours travel as one 64-bit number: black in the lower half, kNoColor in the upper.
    // kNoColor is widened before the shift, as shifting a 32-bit number by 32 is undefined.
    DDrawTextInRect(&place, kAlignCenter | kCenterVertically, reinterpret_cast<const uint8_t*>(text.data()),
                    int32_t(text.size()), gStandardFonts.application, kBlack | uint64_t{kNoColor} << 32);
}
void StdContainer::Draw(void*, int32_t mode) {
    constexpr uint32_t kIsNotDrawn = 0x400000;
    constexpr int32_t kTexts = 15002, kNotLoaded = 16;
    // drawEverything brings back a hidden control, but not one with kIsNotDrawn set.
    if (objFlags & kIsNotDrawn || (ObjIsHidden(this, true) && !gPanelState.drawEverything)) return;
    const int32_t state = CheckDrawState(heap, mode);
    ForEachPartFromBack([&](BasicObject* part) {
        const bool isPlace = part->IsKindOf(kPartClass) && static_cast<Part*>(part)->partID == kContentPart;
        if (part->IsHidden() && !gPanelState.drawEverything) return;
        // Without a token the content part is drawn by DrawPart like the others. Going from the
        // back lets parts further in front cover the placeholder.
        if (isPlace && embedToken)  // no component can run here: the user is to see that something is missing
            return DrawPlaceholder(static_cast<Part*>(part)->bounds, GetAppIndString(kTexts, kNotLoaded), kCanvasColor);
        DrawPart(this, nullptr, part, state);
    });
    DrawMarks();
}
uint32_t StdContainer::Mouse(const ToolRecord& tool, DoitStep at, ActionRecord& record) {
    // DDO handles the click first, even in a disabled control; only its answer is replaced
    // afterwards. An action of 0 stays 0, and hit tests get the real action.
    const uint32_t action = DDO::Mouse(tool, at, record);
    const bool isOff = action && !HeapTakesAllInput(heap) && ObjIsDisabled(this, true) && tool.kind != kHitTestTool;
    return isOff ? uint32_t{kSwallowedAction} : action;
}
uint32_t StdContainer::InternalPopUp(ActionRecord& record) {
    return HeapTakesAllInput(heap) ? DDO::InternalPopUp(record) : 0;
}
uint32_t StdContainer::Adopt(BasicObject*, int32_t, int32_t, BasicObject**) {
    DbgMsg(kDWarn) << "StdContOAdopt in runtime";
    return 0;
}

// Only a component would have a type and methods.
static constexpr PropRow kRows[] = {
    {0x633A400, 0x633A402, By<PartSizeProperty, kContentPart, 0>},
    {0x633A403, Refuse<kErrBadArg>, kPropAnyType, kPropLookFlags | kPropNotWritten},
};
static constexpr MethodRow kMethods[] = {{0x633A000, 0x633A002, RefuseCall<kErrNotSupported>}};
static const PropRows gProperties(kActiveXContainerRefClass, kRows);
static const MethodRows gMethods(kActiveXContainerRefClass, kMethods);
