/*
 * Turns the names of types into type descriptors. The records are kept as one text, which is
 * parsed into a single cluster with one record per element, so looking up a record means finding
 * the element of that name. GetAbilityTDR takes off the array prefix, lets Find search the plain
 * types, the numbered entries and the records in this order, and then wraps the result in an
 * array. A new record has to be defined in the text and also listed in its closing cluster, or a
 * lookup can't reach it.
 */
#include "abilities/AbilityTypes.h"

#include <cstdlib>
#include <cstring>
#include <iterator>

#include "mgcore/DebugStream.h"
#include "tdcore/SharedTDs.h"
#include "tdcore/StaticTDR.h"
#include "tdcore/TDArray.h"
#include "tdcore/TDString.h"
#include "typedesc/BuiltinTypes.h"
#include "typedesc/TDTable.h"
#include "typedesc/TypeText.h"

// The VIs of libraries have terminals of exactly these types: names, order and widths never change.
static const char kRecords[] = R"(
type Point cluster { i32 "H", i32 "V" } "Point"
type Rect cluster { i32 "Left", i32 "Top", i32 "Right", i32 "Bottom" } "Rect"
type Bounds cluster { i32 "Width", i32 "Height" } "Bounds"
type Version cluster { u16 "Major", u16 "Minor", u16 "Fix", u16 "Build" } "Version"
type ClickType enum u32 { "Operate Click", "Popup Click" } "Click Type"
type MenuType enum u32 { "Single Object Operate", "Single Object Popup", "Multi Object Popup Master",
    "Multi Object Popup Other" } "Menu Type"
type Tool enum u32 { "Operating Tool", "Placement Tool", "Labelling Tool", "Wiring Tool", "Scroll Tool",
    "Breakpoint Tool", "Probe Tool", "Auto Tool" } "Tool"
type Direction enum u32 { "Auto", "Up", "Down", "Left", "Right", "Center" } "Term Direction"
type Font enum u32 { "User Specified Font", "Application Font", "System Font", "Dialog Font" } "Font"
type Horizontal enum u32 { "Left Justify", "Right Justify", "CenterJustify" } "Horizontal"
type Vertical enum u32 { "Top Justify", "Bottom Justify", "CenterJustify" } "Vertical"
type PopupOptions cluster { array string "Handlers", string "Primary Handler",
    bool "Stop Processing?" } "Multi Object Popup Options"
type TermType cluster { variant "Type", string "Id" } "Term Type"
type Error cluster { string "Error", string "Details", i32 "Help Id" } "Error"
type Error3 cluster { string "Error", string "Details", string "Help File", string "Help Topic" } "Error 3"
type CodeGenTerm cluster { entry 141 "Term", string "Id" } "Code Gen Term"
type Term cluster { string "Id", variant "Type", bool "Input?", bool "Required?", Rect "Bounds", string "Name",
    bool "Recommended?", bool "Hidden?" } "Term"
type Term2 cluster { string "Name", string "Id", variant "Type", Rect "Bounds", bool "Input?", bool "Required?",
    bool "Recommended?", bool "Adaptive?", bool "Hidden?" } "Term 2"
type Term3 cluster { string "Name", string "Id", variant "Type", Rect "Bounds", bool "Input?", bool "Required?",
    bool "Recommended?", bool "Adaptive?", bool "Hidden?", Direction "Direction", bool "Break Wire?" } "Term 3"
type Term4 cluster { string "Name", string "Id", variant "Type", Rect "Bounds", bool "Input?", bool "Required?",
    bool "Recommended?", bool "Adaptive?", bool "Hidden?", Direction "Direction", bool "Break Wire?",
    string "English Name" } "Term 4"
type Restrictions cluster { bool "Disable Wiring Start Point?", bool "Disable Wiring End Point?" } "Term Restrictions"
type GrowInfo cluster { Bounds "Min Bounds", Bounds "Max Bounds", i32 "Vertical Increment", i32 "Horizontal Increment",
    bool "Maintain Aspect?", bool "Oval?", bool "Vertical Only Resize?", bool "Horizontal Only Resize?",
    bool "Resize None?" } "Grow Info"
type Diff cluster { string "Description", bool "Major?", bool "Functional?" } "Diff"
type StandardHelp cluster { string "Description", path "Path", string "Tag" } "Standard Help Info"
type DetailedHelp cluster { picture "Image", Rect "Bounds", array Term "Terms" } "Detailed Help Info"
type SubitemHelp cluster { Term "Term", string "Subitem Name" } "Subitem Help Info"
type MenuItem cluster { bool "Disabled?", string "Item", bool "Checked?", bool "End Sub?", bool "Start Sub?",
    bool "Separator?" } "Menu Item"
type MenuItem2 cluster { bool "Disabled?", string "Item", bool "Checked?", bool "End Sub?", bool "Start Sub?",
    bool "Separator?", StandardHelp "Help Info" } "Menu Item 2"
type MenuItem3 cluster { string "Item", string "Id", bool "Start Sub?", bool "End Sub?", bool "Checked?",
    bool "Separator?", bool "Disabled?", StandardHelp "Help Info" } "Menu Item 3"
type AutotoolRegion cluster { Rect "Bounds", Tool "Autotool" } "Autotool Region"
type UserFont cluster { string "Font Name", u32 "Size", bool "Strikeout?", bool "Italic?", bool "Underline?",
    bool "Outline?", bool "Shadow?", bool "Bold?" } "User Font"
type Justification cluster { Horizontal, Vertical } "Justification"
type TextField cluster { string "Text", string "ID", Rect, Justification, u32 "Foreground", u32 "Background", Font,
    UserFont "User Specified Font" } "Text Field Info"
type ErrorCluster cluster { bool "Status?", i32 "Code", string "Source" } "Error Cluster"
type MouseMods cluster { bool "Shift?", bool "Menu?", bool "Alt?" } "Mouse Mods"
type KeyValue cluster { string "Key", string "Value" } "Key Value Pair"

cluster { Point, Rect, Bounds, Version, ClickType, MenuType, Tool, Direction, Font, Horizontal, Vertical, PopupOptions,
    TermType, Error, Error3, CodeGenTerm, Term, Term2, Term3, Term4, Restrictions, GrowInfo, Diff, StandardHelp,
    DetailedHelp, SubitemHelp, MenuItem, MenuItem2, MenuItem3, AutotoolRegion, UserFont, Justification, TextField,
    ErrorCluster, MouseMods, KeyValue })";

// The closing cluster gives its elements no names of their own, so a record is found by the quoted
// name after its definition: MenuItem2 in the text is "Menu Item 2" here. The holder is static, so
// callers share one parsed cluster.
static const TDImpPtr& AllRecords() {
    static StaticTDR holder;
    return holder.Get([] { return TypeFromText(kRecords); });
}

// Answers null for a name that no step knows, and leaves the report to GetAbilityTDR, which still
// has the name with its brackets.
static TDImpPtr Find(const char* name) {
    // Holds functions rather than their results: the table is made at compile time, when no type
    // exists yet, and just the getter of the matching name is called.
    static constexpr struct {
        const char* name;
        const TDImpPtr& (*get)();
    } kPlain[] = {
        {"Boolean", GetBooleanTDR}, {"I32", GetInt32TDR},        {"U32", GetUInt32TDR},
        {"string", GetStringTDR},   {"path", GetPathTDR},        {"picture", GetPictTDR},
        {"variant", GetVariantTDR}, {"error IO", GetErrorIOTDR}, {"version and state", GetLibraryVersionStateTDR},
    };
    // The comparison is exact, so case counts: "I32" is found here, while "i32", the spelling of
    // the record text, is not.
    for (const auto& plain : kPlain)
        if (!std::strcmp(plain.name, name)) return plain.get();
    // The array's size counts the closing zero, so one is taken off: six characters are compared,
    // and the digits start at the seventh. "entry 80" thus asks for entry 80.
    constexpr char kEntry[] = "entry ";
    if (!std::strncmp(name, kEntry, std::size(kEntry) - 1))
        return LazyInitTDRTableEntry(std::atoi(name + std::size(kEntry) - 1));
    const TDImpPtr& all = AllRecords();
    // A negative index means that no record has the name. It has to be caught before the cast,
    // which would turn it into a huge element number.
    const int32_t index = all.FindEltByName(name);
    return index < 0 ? TDImpPtr() : GetEltTDR(all, static_cast<uint32_t>(index));
}
// "[]Term" gives an array of one dimension whose elements are the Term record. Just the first
// character is tested and two are skipped, so a name that begins with "[" must go on with "]".
TDImpPtr GetAbilityTDR(const char* name) {
    const bool isArray = name[0] == '[';
    const TDImpPtr type = Find(isArray ? name + 2 : name);
    // The report shows the name as the caller wrote it, brackets included. Null is then passed on
    // without an array around it.
    if (!type) DbgMsg(kDWarn) << "There is no type " << name;
    return isArray && type ? MakeArrayTD(1, type) : type;
}
