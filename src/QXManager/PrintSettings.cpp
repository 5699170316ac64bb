/*
 * Numbers the print settings, decides which of them are validated, and owns the one set that the
 * print manager shares. A setting's id is its place in the array of GetCfgData, and the validator
 * and the setters use the same numbers, so all of them must change together. A setter writes the
 * caller's value first and then lets the validator overrule it.
 */
#include "QXManager/PrintSettings.h"

#include "mgcore/DebugStream.h"

CfgData* PrintMgrCfgData::GetCfgData(int32_t id) {
    CfgData* const items[] = {&printUsingBitmap, &bitmapPrintScale, &printerDithering, &postScriptPrinting,
                              &postScriptLevel2, &colorPrinting,    &useMargins,       &marginUnitInch,
                              &marginT,          &marginL,          &marginB,          &marginR,
                              &xprOptions,       &command};
    if (id >= 0 && id < Count()) return items[id];
    DbgMsg(kDWarn) << "PrintMgrCfgData::GetCfgData(): Missing accessor for preference data ID: " << id;
    return nullptr;
}

int32_t PrintMgrSettingsValidator::GetPolicy(int32_t id) const {
    // Ids 8 to 13 are the four margins and the two texts.
    if (id < 0 || id > 13) return kCfgNeverValidate;
    return id < 3 ? kCfgAlwaysUseDefault : id < 8 ? kCfgNeverValidate : kCfgValidateWhatWasRead;
}
int32_t PrintMgrSettingsValidator::Validate(CfgData& data, MgErr, int32_t, int32_t id, CfgSettings*) {
    const int32_t off = 0, on = 1;
    const float none = 0;
    if (id == 0 || id == 2) data.SetValue(&off);
    if (id == 3) data.SetValue(&on);
    // Written as a negated comparison so that NaN, like -2, becomes 0.
    if (id >= 8 && id <= 11 && !(*static_cast<const float*>(data.ValuePtr()) >= 0)) data.SetValue(&none);
    return 0;
}

PrintMgrSettings& GetPrintMgrSettings() {
    static PrintMgrSettings settings("PrintMgrSettings");
    // As a static it loads just once, on the first call.
    static const MgErr loaded = settings.Load(nullptr, nullptr, -1);  // after an error the defaults stay in force
    static_cast<void>(loaded);
    return settings;
}

static void Store(PrintMgrSettings& settings, int32_t id, const uint32_t* on) {
    CfgData* const data = settings.Item(id);
    const auto value = static_cast<int32_t>(*on);
    data->SetValue(&value);
    PrintMgrSettingsValidator().Validate(*data, kErrNone, 0, id, &settings);
}
// Whatever the caller passes, id 0 ends as 0, because Validate runs after the value is stored.
void SetPrintUsingBitmap(PrintMgrSettings& settings, const uint32_t* on) {
    Store(settings, 0, on);
}
void SetPostScriptPrinting(PrintMgrSettings& settings, const uint32_t* on) {
    Store(settings, 3, on);
}
void SetColorPrinting(PrintMgrSettings& settings, const uint32_t* on) {
    Store(settings, 5, on);
}
