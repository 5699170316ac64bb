#include "heapobjs/MultiLabel.h"

#include <algorithm>
#include <string>

#include "execsupp/TextResults.h"
#include "heapobjs/OHExtension.h"
#include "panel/DisplayText.h"
#include "panel/HeapObjSaveTable.h"

static HeapClassRegistration<MultiLabel> gMultiClass(kMultiLabelClass, "MultiLabel", kLabelClass, "COSM");
static HeapClassRegistration<NumericLabel> gNumericClass(kNumericLabelClass, "Numeric Label", kLabelClass, "COSM");
static HeapClassRegistration<SelectLabel> gSelectClass(kSelectLabelClass, "SelLabel", kLabelClass, "COSM");

static const SaveField kMultiFields[] = {Saved<&MultiLabel::index>("index", kSaveInt32),
                                         Saved<&MultiLabel::buf>("buf", kSavePStrList)};
const HeapObjSaveTable& MultiLabel::Table() {
    static const HeapObjSaveTable table(kMultiFields, &Label::Table());
    return table;
}
static const SaveField kNumericFields[] = {Saved<&NumericLabel::format>("format", kSaveLStr)};
const HeapObjSaveTable& NumericLabel::SaveTable() const {
    static const HeapObjSaveTable table(kNumericFields, &Label::Table());
    return table;
}
static const SaveField kSelectFields[] = {Saved<&SelectLabel::nVisItems>("nVisItems", kSaveInt32),
                                          Saved<&SelectLabel::width>("width", kSaveInt32)};
const HeapObjSaveTable& SelectLabel::SaveTable() const {
    static const HeapObjSaveTable table(kSelectFields, &Label::Table());
    return table;
}

bool MultiLabel::Show(uint32_t wanted) {
    const int32_t count = TextCount();
    if (!count) {
        DbgMsg(kDWarn) << "bad mlabel length";
        return false;
    }
    const int32_t shown = int32_t(std::min(wanted, uint32_t(count) - 1));
    if (shown == index) return false;
    ReplaceText(shown);
    return true;
}
MgErr MultiLabel::ReplaceText(int32_t i) {
    static constexpr uint8_t kNone[] = {0};
    index = i;
    ConstPStr const text = i >= 0 && i < TextCount() ? CPStrIndex(buf, i) : kNone;
    return SetText(text + 1, text[0]);
}
MgErr MultiLabel::EndLoadData(HeapLoad& load) {
    if (buf) Show(uint32_t(std::exchange(index, -1)));
    return Label::EndLoadData(load);
}
void MultiLabel::Draw(void* data, int32_t mode) {
    if (data) Show(*static_cast<const uint16_t*>(data));
    Label::Draw(nullptr, mode);
}
uint32_t MultiLabel::DisplayVal(const void*, const void* data, int32_t) {
    if (!data) {
        DbgMsg(kDWarn) << "MultiLabel::DisplayVal: no execute data";
        return kReplyFailed;
    }
    if (!Show(*static_cast<const uint16_t*>(data)) || IsHidden()) return 0;
    oUpdate(this, 0);
    return kReplyRedrawn;
}

MgErr NumericLabel::ShowValue(const void* data) {
    constexpr uint32_t kStaysEmpty = 0x10000000;
    constexpr size_t kLongest = 1024;
    std::string text;
    if (!(objFlags & kStaysEmpty) && HeapGetVI(heap) && owner) {
        const TDImpPtr type = ObjGetTDR(owner);
        const std::string_view how = format ? TextOf(format) : "%0.2f";
        if (!type) return kErrBadArg;
        if (const MgErr err = FormatDataForDisplay(how, type, data, this, &text)) return err;
        if (text.size() > kLongest) return kErrBadArg;
    }
    const LStrHandle old = GetText();
    if (old && TextOf(old) == text) return kErrNone;
    return SetText(reinterpret_cast<const uint8_t*>(text.data()), int32_t(text.size()));
}
void NumericLabel::Draw(void* data, int32_t mode) {
    if (data) ShowValue(data);
    Label::Draw(nullptr, mode);
}
uint32_t NumericLabel::DisplayVal(const void*, const void* data, int32_t) {
    if (!data || ShowValue(data)) return kReplyFailed;
    if (IsHidden()) return 0;
    oUpdate(this, 0);
    return kReplyRedrawn;
}
