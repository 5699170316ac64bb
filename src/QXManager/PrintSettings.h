// The settings of the print manager.
#pragma once
#include <string>

#include "mgcore/CfgSettings.h"

class PrintMgrCfgData final : public CfgSettingsData {
public:
    template <class T, uint32_t code>
    using Item = CfgData_T<T, code>;
    using Flag = CfgData_T<int32_t, FourCC("Bool")>;
    using Margin = CfgData_T<float, FourCC("F32 ")>;
    using Text = CfgData_T<std::string, FourCC("NStr")>;

    int32_t Count() const override { return 14; }
    CfgData* GetCfgData(int32_t id) override;

    Flag printUsingBitmap{"printUsingBitmap", 0};
    CfgData_T<int32_t, FourCC("I32 ")> bitmapPrintScale{"lbitmapPrintScale", 4};
    Flag printerDithering{"printerDithering", 0};
    Flag postScriptPrinting{"postScriptPrinting", 1};
    Flag postScriptLevel2{"postScriptLevel2", 1};
    Flag colorPrinting{"colorPrinting", 1};
    Flag useMargins{"useMargins", 0};          // for VIs without margins of their own
    Flag marginUnitInch{"marginUnitInch", 1};  // 0: centimetres
    Margin marginT{"marginT", 0.0f}, marginL{"marginL", 0.0f}, marginB{"marginB", 0.0f}, marginR{"marginR", 0.0f};
    Text xprOptions{"print.xprOptions", ""};  // options of the program that converts bitmaps
    Text command{"print.command", "lpr"};     // gets the document as its input
};

class PrintMgrSettingsValidator final : public CfgDataValidator {
public:
    int32_t GetPolicy(int32_t id) const override;
    int32_t Validate(CfgData& data, MgErr status, int32_t flags, int32_t id, CfgSettings* settings) override;
};

using PrintMgrSettings = CfgSettings_T<PrintMgrCfgData, PrintMgrSettingsValidator>;
PrintMgrSettings& GetPrintMgrSettings();  // loaded when they are first asked for
inline PrintMgrCfgData& PrintConfig() {
    return *GetPrintMgrSettings().Data();
}

// These functions obey the rules of this platform: printing is always by PostScript.
void SetPrintUsingBitmap(PrintMgrSettings& settings, const uint32_t* on);
void SetPostScriptPrinting(PrintMgrSettings& settings, const uint32_t* on);
void SetColorPrinting(PrintMgrSettings& settings, const uint32_t* on);
