// Makes all menus of the application. Their definitions also have what only an editor offers. These items are deleted
// again; the numbers of the others stay as they are.
#include "editor/InitMenus.h"

#include <initializer_list>
#include <utility>

#include "controls/ColorMenu.h"
#include "dialogs/Above.h"
#include "editor/DirectoryMenus.h"
#include "editor/RecentFiles.h"
#include "help/HelpDocuments.h"
#include "menus/LinePictMenus.h"
#include "menus/MenuItems.h"
#include "menus/MenuManager.h"
#include "mgcore/MGAppInterface.h"
#include "mgcore/ServiceRegistry.h"
#include "mgcore/Settings.h"
#include "panelmenus/Above.h"
#include "panelmenus/MenuDefinitions.h"
#include "panelmenus/MenuTrees.h"
#include "panelmenus/RunTimeMenus.h"
#include "windows/ManagerSettings.h"

namespace {

using Items = std::initializer_list<uint16_t>;

struct Submenu {
    int32_t submenu, menu;
    uint16_t item;
};
void Attach(std::initializer_list<Submenu> submenus) {
    for (const auto& [submenu, menuID, item] : submenus) {
        BaseMenu* const menu = MenuMgrGetMenu(menuID);
        const int32_t position = MenuFindItem(menu, item);
        if (position) MenuSetItemSubMenu(menu, position, MenuMgrGetMenu(submenu));
    }
}
void Make(Items menus) {
    for (const uint16_t id : menus) MakeAppMenu(id);
}
void MakeOfType1(Items menus) {
    for (const uint16_t id : menus) {
        SetMenuIDType(id, kApplicationMenu);
        MakeAppMenu(id);
    }
}
void MakeEmpty(Items menus) {
    for (const uint16_t id : menus) MakeEmptyAppMenu(id);
}
void SetTypes(int32_t first, int32_t last, uint32_t type) {
    for (int32_t id = first; id <= last; id++) SetMenuIDType(id, type);
}

// Deletes the first item with each number. When two items have the same number, it is listed twice.
void Delete(int32_t menuID, Items items) {
    BaseMenu* const menu = MenuMgrGetMenu(menuID);
    for (const uint16_t item : items)
        if (const int32_t position = MenuFindItem(menu, item)) MenuDeleteItem(menu, position);
}
void DeleteIfEmpty(int32_t submenu, int32_t menu, uint16_t item) {
    if (!MenuCountItems(MenuMgrGetMenu(submenu))) Delete(menu, {item});
}

struct Bar {
    int32_t menu;
    Items titles, pullDowns;
};
const Bar kBars[] = {
    {1, {971, 972, 977}, {30, 29, 33}},
    {10, {971, 972, 979, 1146, 973, 974, 976, 977}, {41, 42, 43, 44, 267, 36, 28, 33}},
    {11, {971, 972, 979, 1146, 973, 974, 976, 977}, {41, 26, 43, 44, 27, 36, 28, 33}},
    {4, {971, 972, 973, 977}, {30, 29, 27, 33}},
    {3, {971, 972, 979, 1146, 973, 974, 976, 977}, {25, 26, 43, 44, 27, 36, 28, 33}},
    {8, {971, 972, 979, 1146, 973, 974, 976, 977}, {25, 26, 43, 44, 49, 36, 28, 33}},
};

void TrimFileMenu(int32_t menuID) {
    Delete(menuID, {642, 991, 644, 992, 641, 640, 638, 637, 639, 632, 633, 1517, 1459, 1506, 1426});
    if (MenuMgrGetMenu(kRecentFilesMenu))
        Attach({{kRecentFilesMenu, menuID, 647}, {kRecentProjectsMenu, menuID, 1312}});
    else
        Delete(menuID, {647, 1312, 994});
}

void BuildMenuBars() {
    Make({75, 65, 74, 73, 269, 76});
    MakeOfType1({268, 270, 271, 266, 267});
    Attach({{75, 25, 1517},
            {65, 36, 755},
            {73, 36, 1327},
            {269, 36, 623},
            {74, 65, 1358},
            {76, 39, 1569},
            {246, 270, 1254},
            {245, 270, 1256},
            {45, 43, 677},
            {39, 43, 776},
            {47, 44, 771},
            {266, 44, 1218},
            {75, 41, 1517}});
    for (const Bar& bar : kBars)
        for (size_t i = 0; i < bar.titles.size(); i++)
            Attach({{bar.pullDowns.begin()[i], bar.menu, bar.titles.begin()[i]}});
    TrimFileMenu(41);
}

// Deletes what concerns source code.
void TrimEditMenu(bool isLimited) {
    if (isLimited) Delete(26, {743});
    Delete(26, {746, 1117, 1180, 991, 671,  672, 742, 744, 1315, 1316, 684, 992, 675, 993,
                994, 679,  1419, 680, 1488, 995, 762, 681, 630,  665,  666, 975, 676, 1331});
    Delete(26, {1608, 1589, 994});  // nothing here carries out these commands
    Delete(29, {699, 698, 992, 991});
    static constexpr std::pair<uint16_t, uint16_t> kSameCommands[] = {{689, 665}, {690, 666}, {691, 667}, {692, 668},
                                                                      {693, 669}, {694, 670}, {695, 219}};
    BaseMenu* const menu = MenuMgrGetMenu(29);
    for (const auto& [old, now] : kSameCommands)
        if (const int32_t position = MenuFindItem(menu, old)) MenuSetItemID(menu, position, now);
}
void TrimOperateMenu(bool isLimited) {
    if (isLimited) Delete(27, {630, 739, 740, 741, 991});
    Delete(27, {994, 1119, 738, 747, 992, 1111, 1112, 1113, 752});
}
void TrimToolsMenu(bool isLimited) {
    Delete(73, {1326, 865, 764, 1281, 856, 1325});
    Delete(65, {861, 1357, 860, 798, 315, 316, 1508});
    Delete(269, {1118, 696, 1124});
    Delete(36, {1442, 754});
    DeleteIfEmpty(65, 36, 755);
    DeleteIfEmpty(73, 36, 1327);
    DeleteIfEmpty(269, 36, 623);
    if (isLimited) Delete(36, {1327});
    Delete(36, {770, 767, 758, 757, 763, 772, 760, 1452, 750, 755, 756, 991, 992, 993, 994, 773});
}
void TrimWindowsMenu() {
    Delete(kWindowsMenu, {991, 789, 790, 783, 648, 788, 630, 761, 993});
    BaseMenu* const menu = MenuMgrGetMenu(kWindowsMenu);
    uint8_t tag[256];
    constexpr uint64_t kWindows = 875;
    if (const int32_t position = MenuFindItem(menu, kWindows)) {
        MenuGetItemTag(menu, position, tag);
        MenuGroupItems(menu, position, 1, tag);
    }
    Delete(kWindowsMenu, {994});
}
void TrimHelpMenu(bool isLimited) {
    if (!HelpDocumentExists(kMainHelp) || isLimited) Delete(kHelpMenu, {795, 991});
    if (isLimited) Delete(kHelpMenu, {799});
    Delete(kHelpMenu, {794, 630, 803, 800, 801, 802, 804, 991, 992, 881, 1279, 994});
}
void TrimViewMenus() {
    Delete(43, {1223, 781, 1568, 784, 1190, 785, 745, 1120, 787, 1421, 1140, 857, 697, 674, 776});
    Delete(45, {678});
    Delete(39, {780, 1342, 777, 778, 779, 630, 991});
}
void TrimBar() {
    Delete(kDefaultMenuBar, {1146, 979});
    // A host with menus of its own needs only two of these menus.
    if (!gManagerSettings.trimsMenuBar) return;
    Delete(kDefaultMenuBar, {977, 976, 974, 971});
    Delete(27, {741, 994, 1119, 739, 740, 991, 751});
    Delete(26, {684});
}

void RemoveUnofferedItems() {
    const bool isLimited = GetSetting(kLimitCommands);
    TrimFileMenu(kFileMenu);
    TrimEditMenu(isLimited);
    TrimOperateMenu(isLimited);
    TrimToolsMenu(isLimited);
    TrimViewMenus();
    TrimWindowsMenu();
    TrimHelpMenu(isLimited);
    TrimBar();
    MakeDocumentMenus();
    ApplyCustomShortcuts();
    UpdateRecentFileMenus();
    for (int32_t id = kFileMenu; id <= 49; id++) MenuCleanUpSeparators(MenuMgrGetMenu(id), false);
}

class AppMenusService final : public RefcountedServiceObject_T<AppMenusService> {
    const char* GetName() const override { return "Application menus"; }
    MgErr Initialize() override {
        InitRunTimeMenus();
        return kErrNone;
    }
    MgErr Uninitialize() override {
        CleanUpRTMenus();
        ColorMenuShutdown();
        ShutDownQXMenuMgr();
        return kErrNone;
    }
};

}  // namespace

void InitQXMenus() {
    for (int32_t id = 1; id <= kLastMenuBar; id++) MakeOfType1({uint16_t(id)});
    for (int32_t id = 25; id <= 49; id++) {
        SetMenuIDType(id, kApplicationMenu);
        if (FindMenuDefinition(id)) MakeAppMenu(id);
    }
    SetTypes(55, 76, kApplicationMenu);
    SetTypes(85, 264, kDynamicMenu);
    Make({55, 102});
    constexpr uint32_t kLines = 0, kPanel = 0x100000B;
    const uint32_t colors[] = {kLines, kPanel, gMenuManager.textColor, gMenuManager.backColor};
    ColorMenuCreate(kColorMenu, colors, kPicksByLetters);
    Make({116, 122, 125, 180, 305, 187, 188, 207, 200, 201, 237});
    MakePlotPalettes();
    MakeEmpty({239, 240, 127, 198, 181, 182, 109, 162, 163, 164, 204});
    SetMenuIDType(kObjectMenu, kPopUpMenu);
    constexpr int32_t kLineStyles = 93, kLineWidths = 138;
    BaseMenu* lines = nullptr;
    if (!NewLineStylePictMenu(kLineStyles, &lines)) gMenuManager.StoreMenu(kLineStyles, lines);
    if (!NewLineWidthPictMenu(kLineWidths, &lines)) gMenuManager.StoreMenu(kLineWidths, lines);
    Make({143, 115, 120, 121, 104, 244, 245, 252});
    MakeEmpty({246, 247, 248, 249});
    Attach({{55, 27, 741},           {121, 115, 1050},        {120, 115, 1051}, {104, 115, 1052},
            {kColorMenu, 115, 1055}, {kColorMenu, 245, 1019}, {124, 245, 1020}, {92, 245, 1021},
            {93, 245, 1022},         {138, 245, 1023},        {252, 244, 1251}, {127, 244, 191},
            {139, 116, 999},         {kColorMenu, 116, 1000}, {93, 116, 1001},  {138, 116, 1002},
            {140, 116, 1004},        {103, 116, 1006},        {92, 116, 1007},  {kColorMenu, 125, 1019},
            {124, 125, 1020},        {92, 125, 1021},         {93, 125, 1022},  {138, 125, 1023},
            {188, 187, 1012},        {189, 187, 1013},        {190, 187, 1014}, {191, 187, 1015}});
    if (!MGApp()->IsBoundApp()) MakeEmpty({kRecentFilesMenu, kRecentProjectsMenu});
    Make({257, 258, kExportMenu, 301});
    Attach({{kExportMenu, 116, 1504}, {kExportMenu, 187, 1504}});
    MakeEmpty({289, 302, 303, 306});
    BuildMenuBars();
    Delete(26, {682, 683});
    Delete(36, {980});
    BuildAppMenuDescription();
    RemoveUnofferedItems();
}

IServiceObject* GetAppMenusService() {
    return AppMenusService::Instance();
}
