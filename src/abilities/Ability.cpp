/*
 * Describes each ability by a row of a constant table, found by number: its name, file, flags and
 * the parameters that a VI of that ability must have. GetSignature turns the text of the
 * parameters into names, directions and types, and puts in the state and data types that the
 * object holds. CheckVI compares that signature with a VI's connector pane, and
 * ConstructCallParams pairs it with the caller's data, so both follow the same text. A GAbility
 * without a row is allowed: its getters give neutral answers, and CheckVI refuses every VI.
 */
#include "abilities/Ability.h"

#include <algorithm>
#include <iterator>

#include "abilities/AbilityTypes.h"
#include "mgcore/DebugStream.h"
#include "qxrt/Errors.h"
#include "tdcore/TDFunction.h"
#include "vi/VI.h"
#include "vi/VICallParams.h"
#include "vi/VISettings.h"

// Parameters are written as "Point; >Diffs:[]Diff": ">" marks an output; a type stands behind ":" unless it is the
// name.
struct AbilityRow {
    // Must ascend from row to row, as the constructor finds a row by binary search. Out of order,
    // a row could be missed with no sign but the warning.
    int32_t number;
    // Not unique, and no key to the file: two rows are called State, and BuildMenu is the name of
    // number 10 but the file of number 9.
    const char* name;
    const char* file;
    uint32_t flags;
    // The order counts, since ConstructCallParams matches data by position, and the names must be
    // those of the terminals, since CheckTerminal looks them up. Parts are separated by a
    // semicolon and a space; a semicolon alone would join two parts into one.
    const char* parameters;
};

// In the order of their numbers. The files of nodes' abilities are called XTD_NAME.vi.
static constexpr AbilityRow kRows[] = {
    {1, "XMutationMapAbility", "", 0, "Map Directory:; >Map:"},
    {2, "XMutateObjectAbility", "", 0,
     "Diagram:entry 139; ObjRef:entry 9; Kind:string; Information:string; >Replace?:Boolean"},
    {3, "XSFPMapAbility", "", 0, "Map Directory:; >Map:"},
    {4, "XSFPReplaceObjectAbility", "", 0,
     "XRef (Original Diagram):entry 80; XRef (Scratchpad Diagram):entry 80; Scratchpad Diagram (Contains DAzav):entry "
     "139; >Action:U32; >Custom Warning To Issue:string; >Custom Label:string"},
    {5, "XSFPChangeStateAbility", "", 0,
     "XRef; Version-State Cluster In:version and state; >Action:U32; >Version-State Cluster Out:version and state; "
     ">Custom Warning To Issue:string; >Custom Label:string"},
    {6, "State", "XTD.ctl", 0x11, ""},
    {7, "AdaptToInputs", "AdaptToInputs", 0x2, "State In; >State Out; XRef; Term Types:[]Term Type; >Reply"},
    {8, "AugmentSelf", "AugmentSelf", 0x2,
     "State In; XRef; Terms:[]Code Gen Term; Diagram:entry 147; Argument Strings:[]string; >Augment Self?:Boolean; "
     ">Reply"},
    {9, "BuildPopup", "BuildMenu", 0x26,
     "State In; XRef; Point; >Show Standard Items?:Boolean; >PopUp Specification:[]Menu Item"},
    {10, "BuildMenu", "BuildMenu2", 0x26,
     "State In; XRef; Point; Click Type; >Show Standard Items? (Popup click only):Boolean; >Menu Specification:[]Menu "
     "Item 2"},
    {11, "BuildMenu3", "BuildMenu3", 0x26,
     "State In; XRef; Point; Click Type; >Show Standard Items? (Popup click only):Boolean; >Menu Specification:[]Menu "
     "Item 3"},
    {12, "BuildMenu4", "BuildMenu4", 0x22, "State In; XRef; MenuRef:entry 168; Point; Click Type"},
    {13, "BuildMenu5", "BuildMenu5", 0x22, "State In; XRef; MenuRef:entry 168; Point; Menu Type"},
    {14, "BuildMenuRuntime", "BuildMenuRuntime", 0xA, "State In; XRef; Point; >Menu Specification:[]Menu Item 3"},
    {15, "Feedsthrough", "CalculateFeedthrough", 0x2, "State In; XRef; TermID In:string; >TermIDs Out:[]string"},
    {16, "CanAcceptDataDrag", "CanAcceptDataDrag", 0x6, "State In; XRef; Point; >String?:Boolean; >Path?:Boolean"},
    {17, "CanAcceptDataDrag2", "CanAcceptDataDrag2", 0x6,
     "State In; XRef; Point; ProjectRef:entry 81; >String?:Boolean; >Path?:Boolean; >Project Item?:Boolean"},
    {18, "CanAcceptDataDrag3", "CanAcceptDataDrag3", 0x2,
     "State In; XRef; Point; >String?:Boolean; >Path?:Boolean; >Project Item?:Boolean; >Obj Ref List?:Boolean"},
    {19, "CheckRefeeChange", "CheckRefeeChange", 0x2, "State In; XRef; ID:string; >Record Refee Change?:Boolean"},
    {20, "Compare", "Compare", 0x6, "State In; Data In:data; >Diffs:[]Diff"},
    {21, "Compare2", "Compare2", 0x2, "State In; Data In:data; XRef; XRefOther; >Diffs:[]Diff"},
    {22, "Copy", "Copy", 0x2, "State In; >State Out; XRef; >Reply"},
    {23, "DescribeTextField", "DescribeTextField", 0x2, "State In; XRef; ID:string; >Text Field Info"},
    {24, "ExportStrings", "ExportStrings", 0x2, "State In; XRef; >Strings:[]Key Value Pair"},
    {25, "GenerateCode", "GenerateCode", 0x2,
     "State In; >State Out; XRef; Terms:[]Code Gen Term; Diagram:entry 147; >Generated Code?:Boolean; >Reply"},
    {26, "AutotoolRegions", "GetAutotoolRegions", 0x22, "State In; XRef; >Regions:[]Autotool Region"},
    {27, "GetAutotoolRegionsRuntime", "GetAutotoolRegionsRuntime", 0xA, "State In; XRef; >Regions:[]Autotool Region"},
    {28, "Bounds", "GetBounds", 0x2, "State In; XRef; >Bounds"},
    {29, "GetDataForDrag", "GetDataForDrag", 0x2,
     "State In; XRef; >String:string; >Path:path; >String Valid?:Boolean; >Path Valid?:Boolean"},
    {30, "DisplayName", "GetDisplayName", 0x26, "State In; >Name:string"},
    {31, "GetDisplayName2", "GetDisplayName2", 0x26, "State In; XRef; >Name:string"},
    {32, "GetDisplayName3", "GetDisplayName3", 0x22, "State In; XRef; >Type Name:string; >Instance Name:string"},
    {33, "ListErrors", "GetErrors", 0x6,
     "State In; XRef; Generate Strings?:Boolean; >Details:[]string; >Errors:[]string; >Errors Present?:Boolean"},
    {34, "ListErrors2", "GetErrors2", 0x6,
     "State In; XRef; Generate Strings?:Boolean; >Errors:[]Error; >Errors Present?:Boolean"},
    {35, "GetErrors3", "GetErrors3", 0x2,
     "State In; XRef; Generate Strings?:Boolean; >Errors:[]Error 3; >Errors Present?:Boolean"},
    {36, "GrowInfo", "GetGrowInfo", 0x22, "State In; XRef; >Grow Info"},
    {37, "Help", "GetHelp", 0x22,
     "State In; XRef; Point; >Standard Help Info; >Detailed Help Info; >Subitem Help Info; >Use Detailed "
     "Help?:Boolean; >Use Subitem Help?:Boolean"},
    {38, "Image", "GetImage", 0x2, "State In; XRef; >Image:picture"},
    {39, "Terms", "GetTerms", 0x6, "State In; XRef; >Terms:[]Term"},
    {40, "Terms2", "GetTerms2", 0x6, "State In; XRef; >Terms:[]Term 2"},
    {41, "GetTerms3", "GetTerms3", 0x6, "State In; XRef; >Terms:[]Term 3"},
    {42, "GetTerms4", "GetTerms4", 0x2, "State In; XRef; >Terms:[]Term 4"},
    {43, "TermsRestrictions", "GetTermsRestrictions", 0x2, "State In; XRef; >Restrictions:[]Term Restrictions"},
    {44, "ImportStrings", "ImportStrings", 0x2, "State In; >State Out; XRef; Strings:[]Key Value Pair; >Reply"},
    {45, "Initialize", "Initialize", 0x2, ">State Out"},
    {46, "Message", "Message", 0x2, "State In; >State Out; XRef; Message In:string; >Message Out:string; >Reply"},
    {47, "MessageWithUI", "MessageWithUI", 0x2,
     "State In; >State Out; XRef; Message In:string; >Message Out:string; >Reply"},
    {48, "MessageWithoutEffect", "MessageWithoutEffect", 0x2,
     "State In; XRef; Message In:string; >Message Out:string; >Reply"},
    {49, "MessageWithUIWithoutEffect", "MessageWithUIWithoutEffect", 0x2,
     "State In; XRef; Message In:string; >Message Out:string; >Reply"},
    {50, "ModifyCode", "ModifyCode", 0x2,
     "State In; >State Out; XRef; Terms:[]Code Gen Term; Diagram:entry 147; >Generated Code?:Boolean; >Reply"},
    {51, "Move", "Move", 0x2, "State In; XRef; Argument String:string; >Offset:Point"},
    {52, "DataDrag", "OnDataDrag", 0x6, "State In; >State Out; XRef; Point; String:string; Path:path; >Reply"},
    {53, "DataDrag2", "OnDataDrag2", 0x6,
     "State In; >State Out; XRef; Point; String:string; Path:path; ProjectRef:entry 81; >Reply"},
    {54, "OnDataDrag3", "OnDataDrag3", 0x2,
     "State In; >State Out; XRef; Point; String:string; Path:path; ProjectItemRefs:[]entry 82; GObjRefs:[]entry 44; "
     ">Reply"},
    {55, "DoubleClick", "OnDoubleClick", 0x6, "State In; >State Out; XRef; Point; >Reply"},
    {56, "OnDoubleClick2", "OnDoubleClick2", 0x2, "State In; >State Out; XRef; Point; Mouse Mods; >Reply"},
    {57, "DoubleClickRuntime", "OnDoubleClickRuntime", 0xE, "State In; XRef; Point"},
    {58, "OnDoubleClickRuntime2", "OnDoubleClickRuntime2", 0xA, "State In; XRef; Point; Mouse Mods"},
    {59, "RespondToDrop", "OnDrop", 0x2, "State In; >State Out; XRef; >Reply"},
    {60, "OnFontChange", "OnFontOrLocaleChange", 0x2, "State In; >State Out; XRef; >Reply"},
    {61, "OnLabelChange", "OnLabelChange", 0x2, "State In; >State Out; XRef; Label:string; >Reply"},
    {62, "OperateClick", "OnOperateClick", 0x2, "State In; >State Out; XRef; Point; >Reply"},
    {63, "OnOwnerChange", "OnOwnerChange", 0x2, "State In; >State Out; XRef; Owning Diagram:entry 139; >Reply"},
    {64, "OnTextClick", "OnTextClick", 0x2, "State In; XRef; Point; >Reply"},
    {65, "OnTextChange", "OnTextChange", 0x2, "State In; >State Out; XRef; ID:string; Data:string; >Reply"},
    {66, "RefeeChanged", "OnRefeeChange", 0x2, "State In; >State Out; XRef; IDs:[]string; >Reply"},
    {67, "Size", "OnResize", 0x6, "State In; >State Out; XRef; Bounds:Rect; >Reply"},
    {68, "OnResize2", "OnResize2", 0x2, "State In; >State Out; XRef; Bounds:Rect; Mouse Mods; >Reply"},
    {69, "PrepareToGenerateDFIRCode", "PrepareToGenerateDFIRCode", 0x2,
     "State In; >State Out; XRef; >Asynchronous?:Boolean; >Reply"},
    {70, "ReplaceSelf", "ReplaceSelf", 0x2,
     "State In; XRef; Terms:[]Code Gen Term; Diagram:entry 147; >Replace Self?:Boolean; >Reply"},
    {71, "SelectPopup", "SelectMenu", 0x6, "State In; >State Out; XRef; Item Index:U32; Point; >Reply"},
    {72, "SelectMenu", "SelectMenu2", 0x6, "State In; >State Out; XRef; Item Index:U32; Point; Click Type; >Reply"},
    {73, "SelectMenu3", "SelectMenu3", 0x6,
     "State In; >State Out; XRef; Item Index:U32; Id:string; Point; Click Type; >Reply"},
    {74, "SelectMenu4", "SelectMenu4", 0x2, "State In; >State Out; XRef; Tag:string; Point; Click Type; >Reply"},
    {75, "SelectMenu5", "SelectMenu5", 0x2,
     "State In; >State Out; XRef; Tag:string; Point; Menu Type; >Reply; >Handled?:Boolean; >Multi Object Popup "
     "Options"},
    {76, "SelectMenuRuntime", "SelectMenuRuntime", 0xA, "State In; XRef; Item Index:U32; Id:string; Point"},
    {77, "SpecifyInsertTerm", "SpecifyInsertTerm", 0x2,
     "State In; XRef; Point; Is Source?:Boolean; Type:variant; >Term Out:string"},
    {78, "ToBackgroundForeground", "ToBackgroundForeground", 0x2,
     "State In; >State Out; Top Level Diagram:entry 147; To Background?:Boolean"},
    {79, "UpdateState", "UpdateState", 0x6, ">State Out; Old State:variant; Version; >Is Good?:Boolean; >Reply"},
    {80, "UpdateStateWithRef", "UpdateState2", 0x2,
     ">State Out; XRef; Old State:variant; Version; >Is Good?:Boolean; >Reply"},
    {81, "Data", "Data.ctt", 0x1, ""},
    {82, "State", "State.ctt", 0x1, ""},
    {83, "Facade", "Facade.vit", 0,
     "Display State In; Data In:data; Container State; >Display State Out; >Data Out:data; >Action:entry 474"},
    {84, "Init", "Init.vit", 0,
     "Previous Version:entry 916; Previous State:variant; Container State; >Current State:state"},
    {85, "UnInit", "UnInit.vit", 0x2, "Display State; Container State"},
    {86, "ConvertStateForSave", "ConvertStateForSave.vit", 0x2,
     "Display State; Container State; >Display State To Save:variant"},
    {87, "Method", "Method.vit", 0, "Display State In; Container State; >Display State Out; >error out"},
    {88, "PropertyRead", "PropertyRead.vit", 0,
     "Display State In; Container State; >Value:data; >Display State Out; >error out"},
    {89, "PropertyWrite", "PropertyWrite.vit", 0,
     "Display State In; Container State; Value:data; >Display State Out; >error out"},
};

GAbility::GAbility(int32_t number) {
    // Zero quietly gives an object without a row; any other number that isn't in the table does
    // the same but leaves a warning.
    if (!number) return;
    // lower_bound gives the first row whose number isn't below the wanted one, which need not be
    // equal: -1 finds row 1 and 90 finds the end. So the end is tested first, then the number.
    const auto found = std::lower_bound(std::begin(kRows), std::end(kRows), number,
                                        [](const AbilityRow& row, int32_t wanted) { return row.number < wanted; });
    if (found != std::end(kRows) && found->number == number)
        m_row = found;
    else
        DbgMsg(kDWarn) << "invalid GAEnum";
}
static bool IsDAzavAbility(int32_t number) {
    // Both ends belong to the range. It decides two things that go together: the XTD_ file name
    // and the extra Fatal Error Out terminal.
    return number >= kFirstDAzavAbility && number <= kLastDAzavAbility;
}
int32_t GAbility::GetGAEnum() const {
    return m_row ? m_row->number : int32_t{kNoAbility};
}
const char* GAbility::GetName() const {
    // Null without a row, so it can't go into a std::string untested.
    return m_row ? m_row->name : nullptr;
}
uint32_t GAbility::GetFlags() const {
    // Zero doesn't prove that there is no row, as rows such as number 1 have no flags either.
    return m_row ? m_row->flags : 0;
}
std::string GAbility::GetMemberFileName() const {
    if (!m_row) return {};
    return IsDAzavAbility(m_row->number) ? "XTD_" + std::string(m_row->file) + ".vi" : m_row->file;
}

// Signatures.

static AbilityParam ParamFromText(const std::string& text, const TDImpPtr& state, const TDImpPtr& data) {
    // Maps the text of a type to where its value comes from. State In and the like are listed
    // because a parameter without a colon is its own type. The comparison is exact, so state and
    // data in small letters are entries of their own.
    static constexpr struct {
        const char* name;
        AbilityParam::Binding binding;
        const char* type;  // null: the type that the library defines
    } kTypes[] = {
        {"State In", AbilityParam::kState, nullptr},
        {"State Out", AbilityParam::kState, nullptr},
        {"Display State", AbilityParam::kState, nullptr},
        {"Display State In", AbilityParam::kState, nullptr},
        {"Display State Out", AbilityParam::kState, nullptr},
        {"state", AbilityParam::kState, nullptr},
        {"data", AbilityParam::kData, nullptr},
        {"Container State", AbilityParam::kContainer, "entry 457"},
        {"error out", AbilityParam::kErrorOut, "error IO"},
        {"XRef", AbilityParam::kFixed, "entry 80"},
        {"XRefOther", AbilityParam::kFixed, "entry 80"},
        {"Reply", AbilityParam::kFixed, "[]string"},
    };
    AbilityParam param;
    param.isOutput = text[0] == '>';
    // The marker counts as one character: for ">Diffs:[]Diff" begin is 1 and colon is 6, so the
    // name is the 5 characters of Diffs and the type is what follows, []Diff. Without a colon the
    // length is npos and the name takes the rest.
    const size_t begin = param.isOutput, colon = text.find(':');
    param.name = text.substr(begin, colon == std::string::npos ? colon : colon - begin);
    // For ">Reply" the type is Reply too, which the table turns into []string. The first colon
    // separates, so a name can't contain one.
    const std::string type = colon == std::string::npos ? param.name : text.substr(colon + 1);
    for (const auto& known : kTypes) {
        if (type != known.name) continue;
        param.binding = known.binding;
        // An entry without a library type must be bound to the state or to the data: whatever
        // isn't kState gets the data type here.
        param.type = known.type ? GetAbilityTDR(known.type) : known.binding == AbilityParam::kState ? state : data;
        return param;
    }
    // Nothing after the colon, as in "Map Directory:", leaves the type empty instead of asking the
    // library for a nameless one.
    if (!type.empty()) param.type = GetAbilityTDR(type.c_str());
    return param;
}

std::vector<AbilityParam> GAbility::GetSignature() const {
    std::vector<AbilityParam> all;
    if (!m_row) return all;
    const std::string text = m_row->parameters;
    for (size_t at = 0; at < text.size();) {
        // When no separator is left, find answers npos and min turns it into the end of the text.
        // "XRef; Point" has 11 characters: the first part ends at 4, the next runs from 6 to 11,
        // and 13 ends the loop.
        const size_t end = std::min(text.find("; ", at), text.size());
        all.push_back(ParamFromText(text.substr(at, end - at), m_state, m_data));
        at = end + 2;
    }
    // Comes last, so the positions of the listed parameters stay the same. A row with four of them
    // has a signature of five, and data for a call needs five entries, even when the optional
    // terminal is left out.
    if (IsDAzavAbility(m_row->number))
        all.push_back({"Fatal Error Out", GetAbilityTDR("Error Cluster"), AbilityParam::kIfOptional, true});
    return all;
}

static MgErr CheckTerminal(const AbilityParam& param, const TDImpPtr& pane, bool isOmitted) {
    const int32_t index = pane.FindEltByName(param.name.c_str());
    // For a missing terminal index is negative and this becomes a huge number, so each use of it
    // below stands behind a test of index.
    const auto at = static_cast<uint32_t>(index);
    const TDImpPtr type = index < 0 ? TDImpPtr() : GetEltTDR(pane, at);
    // A void terminal counts as absent: right for an omitted parameter, an error for a required
    // one.
    if (type && !type.IsVoid()) {
        if (isOmitted) return kErrAbilityTerminalTooMany;
        // CmpTD answers nonzero for a difference. A parameter without a type is a mismatch too, so
        // an ability that needs a state or data type which isn't set accepts no VI.
        if (!param.type || type.CmpTD(param.type, kCmpTypedefAloneIsFine)) return kErrAbilityTerminalType;
    } else if (!isOmitted) {
        return kErrAbilityLacksTerminal;
    }
    // Also reached for a void terminal of an omitted parameter, whose direction must still be
    // right. With no terminal at all the test is skipped and the omitted parameter is fine.
    return index >= 0 && FunctionEltHas(pane, at, kPtabOutput) != param.isOutput ? MgErr{kErrAbilityTerminalDirection}
                                                                                 : MgErr{kErrNone};
}
bool GAbility::CheckVI(const VirtualInstrument* vi, AbilityErrors* errors) const {
    // This answer, like the one for a pane that is no function, adds nothing to errors; a caller
    // must go by the result and not by an empty list.
    if (!m_row || !vi) return false;
    const std::vector<AbilityParam> signature = GetSignature();
    // Without parameters there is nothing to compare, so any VI passes before its pane is looked
    // at.
    if (signature.empty()) return true;
    const TDImpPtr pane = vi->Settings().conPaneType;
    if (!pane.IsFunction()) return false;  // the type of a control may have the same names
    bool fits = true;
    for (const AbilityParam& param : signature) {
        const bool isOmitted = param.binding == AbilityParam::kIfOptional && !m_hasOptional;
        const MgErr err = CheckTerminal(param, pane, isOmitted);
        if (!err) continue;
        // Without a list one problem settles the answer. With one, the loop goes on so that each
        // parameter that doesn't fit gets its entry.
        if (!errors) return false;
        errors->all.push_back({err, param.name, GetVIDisplayName(vi)});
        fits = false;
    }
    return fits;
}

bool GAbility::ConstructCallParams(const std::vector<void*>& data, VICallParams* params) const {
    const std::vector<AbilityParam> signature = GetSignature();
    // data goes by position and needs an entry for each parameter, with null for those that are
    // left out. On a wrong number params keeps its old content.
    if (data.size() != signature.size()) {
        DbgMsg(kDWarn) << "wrong number of args passed to " << (m_row ? m_row->name : "") << "'s ConstructCallParams";
        return false;
    }
    params->all.clear();
    for (size_t i = 0; i < data.size(); i++) {
        const AbilityParam& param = signature[i];
        // For State In, XRef, Name and Fatal Error Out, the data {state, null, name, null} gives
        // two parameters, State In and Name. The index runs over the skipped ones as well, so
        // later entries keep their partners.
        if (!data[i] || (param.binding == AbilityParam::kIfOptional && !m_hasOptional)) continue;
        params->all.push_back({param.name, -1, param.isOutput, param.type, data[i]});
    }
    return true;
}

std::vector<GAbility> GetAbilityList(int32_t first, int32_t last) {
    std::vector<GAbility> all;
    // last belongs to the list: 7 to 9 gives three. A number without a row isn't left out but
    // gives an ability without one, so the size is last - first + 1, or 0 when last is below
    // first.
    for (int32_t number = first; number <= last; number++) all.emplace_back(number);
    return all;
}
