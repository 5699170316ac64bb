/*
 * Carries the texts of an element tree over into the objects of a panel; it adds and removes no
 * objects. ImportPanelStrings collects the panel's objects and Objects pairs them with elements.
 * Control then hands child elements to the method for their kind, and parts, clusters and tab
 * pages lead back into Control or Objects, so the recursion follows the nesting of the panel. Old
 * and new texts are compared before writing, and hasChanged gathers whether anything was written.
 * An element that doesn't fit the panel ends in Fail, which must not return; what was changed
 * until then is not undone here.
 */
#include "panel/ObjectStringsImport.h"

#include <algorithm>

#include "QXManager/Fonts.h"
#include "QXManager/TextRecord.h"
#include "controls/Array.h"
#include "controls/Cluster.h"
#include "controls/PathControl.h"
#include "controls/TabControl.h"
#include "editor/DocMods.h"
#include "editor/osupport.h"
#include "graphs/Graph.h"
#include "graphs/GraphData.h"
#include "heapobjs/FPDCO.h"
#include "heapobjs/MultiLabel.h"
#include "heapobjs/ObjNames.h"
#include "mgcore/MemoryManager.h"
#include "mgcore/StringUtils.h"
#include "panel/DoitPaths.h"
#include "panel/ObjectRefArrays.h"
#include "panel/TextProperties.h"
#include "qxrt/Strings.h"
#include "tables/Listbox.h"
#include "tables/TableControl.h"
#include "tdcore/QXDataPtr.h"
#include "tdcore/TDContainer.h"

// Joins the root, the element's own text and, for each SEP child, a slash and its text. An
// absolute path with the text "usr" and one SEP child "lib" becomes "/usr/lib", a relative one
// "usr/lib".
PathRef ReadStringsPath(const StringsElement& path) {
    // An empty type counts as absolute.
    static constexpr std::pair<std::string_view, PathRef::RootKind> kKinds[] = {
        {"", PathRef::kAbsolute}, {"absolute", PathRef::kAbsolute}, {"relative", PathRef::kRelative}};
    const std::string kind = path.Attribute("type");
    if (kind == "not-a-path" || kind == "unc") return {};
    const auto* const found =
        std::find_if(std::begin(kKinds), std::end(kKinds), [&](const auto& one) { return one.first == kind; });
    // Fail has to leave the function: found is dereferenced right after this and would point past
    // the table.
    if (found == std::end(kKinds)) path.Fail(kBadAttribute);
    std::string text = found->second == PathRef::kAbsolute ? "/" : "";
    text += path.text;
    for (const StringsElement& next : path.children) {
        if (next.tag != "SEP") next.Fail(kOtherTag);
        text += "/" + next.text;
    }
    return PathRef(text, PathRefFormatUnix());
}

namespace {

class Import {
public:
    bool hasChanged = false;

    // In their order: of several that the element fits, the first that is left.
    void Objects(const StringsElement& content, std::vector<BasicObject*> objects) {
        // Tags that are not named here are passed over, such as the DESC of a page, which Control
        // has read already.
        for (const StringsElement& one : content.children) {
            if (one.tag == "GROUPER" || one.tag == "PAGE" || one.tag == "CONTENT") {
                Objects(one, objects);
            } else if (one.tag == "CONTROL") {
                const auto found = FindControl(one, objects);
                // The pointer is taken out first, as erase makes the iterator invalid. Erasing
                // claims the control: a second element with the same ID and name gets the next one
                // that is left.
                BasicObject* const control = *found;
                objects.erase(found);
                Control(one, control);
            } else if (one.tag == "LABEL") {
                // Labels are matched by class and order alone, not by their text: the second LABEL
                // gets the second label.
                const auto found = std::find_if(objects.begin(), objects.end(), [](const BasicObject* object) {
                    return ObjClassId(object) == kLabelClass;
                });
                if (found == objects.end()) one.Fail(kOtherClass);
                Text(one, static_cast<Label*>(*found));
                objects.erase(found);
            }
        }
    }

private:
    using Found = std::vector<BasicObject*>::iterator;
    // Fails with one of two reasons, so that a control of the wrong kind can be told from one with
    // another name: first the class ID is looked for alone, then ID and name together. The
    // iterator points into the caller's vector and holds until that is changed.
    static Found FindControl(const StringsElement& element, std::vector<BasicObject*>& objects) {
        const int32_t wanted = element.Number("ID");
        const std::string name = element.Attribute("name");
        const auto isKind = [wanted](const BasicObject* object) { return ObjClassId(object) == wanted; };
        if (std::none_of(objects.begin(), objects.end(), isKind)) element.Fail(kOtherClass);
        const auto found = std::find_if(objects.begin(), objects.end(), [&](const BasicObject* object) {
            return isKind(object) && DDOName(object) == name;
        });
        if (found == objects.end()) element.Fail(kOtherName);
        return found;
    }

    // For changes to what the panel displays. Default marks the document with a flag of its own
    // instead.
    void Changed(BasicObject* object) {
        hasChanged = true;
        SetHeapDocMod(object->heap, kLooksChanged);
        oUpdate(object, 0);
    }
    void Description(const StringsElement& element, BasicObject* object, ObjText which) {
        // A null string counts as empty, so an empty element doesn't create one. The length comes
        // from cnt, not from a terminator.
        const LStr* const old = GetObjDescriptionString(object, which);
        if (old ? std::string_view(reinterpret_cast<const char*>(old->str), size_t(old->cnt)) == element.text
                : element.text.empty())
            return;
        AutoDSHandle<LStrHandle> text;
        if (LStrFromPtr(text.Var(), int32_t(element.text.size()), element.text.data()) ||
            SetObjDescriptionString(object, *text.Get(), which))
            element.Fail(kChangeFailed);
        hasChanged = true;
    }

    void Text(const StringsElement& element, Label* label);
    void Items(const StringsElement& element, BasicObject* part);
    void Part(const StringsElement& element, BasicObject* owner);
    void Control(const StringsElement& element, BasicObject* control);
    void Default(const StringsElement& element, BasicObject* control);
    bool Value(const StringsElement& element, QXDataPtr value);
    void Private(const StringsElement& element, BasicObject* control);

    // Texts for what has one already, in order: nothing is left for empty ones.
    template <class Get>
    bool Strings(const StringsElement* list, size_t count, bool skipsEmpty, const Get& get) {
        // A list that is left out changes nothing; this is how callers can pass the result of
        // Child unchecked.
        if (!list) return false;
        bool changed = false;
        // With skipsEmpty, the texts "a", "", "c" and a list of X and Y, X replaces "a", the empty
        // one is stepped over, and Y replaces "c". Without it, Y would go into the empty one.
        size_t at = 0;
        for (const StringsElement& one : list->children) {
            if (one.tag != "STRING") one.Fail(kOtherTag);
            while (skipsEmpty && at < count && get(at).empty()) at++;
            // A list with too many strings fails; one with too few leaves the remaining texts as
            // they are.
            if (at >= count) one.Fail(kOtherCount);
            std::string& text = get(at++);
            // The comparison must come before the assignment. What get refers to is overwritten at
            // once, so a caller that wants nothing changed when a later string fails has to pass
            // copies.
            changed |= text != one.text;
            text = one.text;
        }
        return changed;
    }
    bool Names(const StringsElement* list, const std::vector<LStrHandle*>& names) {
        // Works on copies and writes the handles after the whole list has fitted, so a list of the
        // wrong length leaves all names alone. LStrFromPtr gets the address of the handle, not its
        // value.
        std::vector<std::string> texts;
        for (LStrHandle* const name : names) texts.push_back(LStrHandleToStdString(*name));
        if (!Strings(list, texts.size(), false, [&](size_t i) -> std::string& { return texts[i]; })) return false;
        for (size_t i = 0; i < names.size(); i++)
            if (LStrFromPtr(names[i], int32_t(texts[i].size()), texts[i].data())) list->Fail(kChangeFailed);
        return true;
    }
};

// Attributes that are left out stay as they were in the run before.
struct RunFont {
    // Owned: one reference, taken in the constructor or handed over to Replace, and disposed of by
    // the destructor. Copying is off because two owners would dispose of it twice.
    int32_t font;
    bool hasColor = false;
    uint32_t color = 0;

    RunFont() : font(TRetainFont(gStandardFonts.application)) {}
    ~RunFont() { TDisposeFont(font); }
    RunFont(const RunFont&) = delete;
    RunFont& operator=(const RunFont&) = delete;

    // Takes over the new font. The argument is evaluated before the old font is disposed of, so it
    // may be derived from that one.
    void Replace(int32_t made) {
        TDisposeFont(font);
        font = made;
    }
    void Apply(const StringsElement& element);
};
void RunFont::Apply(const StringsElement& element) {
    // A standard font replaces everything from earlier runs; the other attributes then modify it.
    // DLGFONT with size 14 gives the dialog font at size 14.
    if (const std::string standard = element.Attribute("predef"); !standard.empty()) {
        const int32_t fonts[] = {gStandardFonts.application, gStandardFonts.system, gStandardFonts.dialog};
        constexpr std::string_view kNames[] = {"APPFONT", "SYSFONT", "DLGFONT"};
        const auto* const known = std::find(std::begin(kNames), std::end(kNames), standard);
        if (known == std::end(kNames)) element.Fail(kBadAttribute);
        Replace(TRetainFont(fonts[known - kNames]));
    }
    uint8_t name[256] = {};
    uint16_t change = 0, style = 0;
    int16_t weight = 0;
    if (const std::string face = element.Attribute("name"); !face.empty()) {
        // A Pascal string has one length byte, so 255 characters are the most that fit into the
        // 256 bytes.
        CToPStr(face.substr(0, 255).c_str(), name);
        change |= kChangeName;
    }
    const int32_t size = element.Number("size");
    // Any other size leaves the size of the run before.
    if (size > 0 && size < 1000) change |= kChangeSize;
    // Asks whether the attribute is there, not whether it has letters: an empty style resets style
    // and weight, a missing one keeps them. The letters replace the earlier style, so "BI"
    // followed by "U" ends as underlined alone.
    if (element.attributes.count("style")) change |= kChangeStyle | kChangeWeight;
    for (const char letter : element.Attribute("style")) {
        // Setting bit 0x20 turns ASCII capitals into small letters, so "B" and "b" are the same.
        switch (letter | 0x20) {
            case 'b':
                weight = kBoldWeight;
                break;
            case 'i':
                style |= kItalic;
                break;
            case 'u':
                style |= kUnderline;
                break;
            case 'o':
                style |= kOutline;
                break;
            case 's':
                style |= kStrikeout;
                break;
            // Accepted, but without effect on the font.
            case 'h':
                break;
            default:
                element.Fail(kBadAttribute);
        }
    }
    if (change) Replace(TModifyFont(font, name, int16_t(size), style, weight, change));
    const std::string wanted = element.Attribute("color");
    // Leaves hasColor and color alone, so the colour of an earlier run goes on.
    if (wanted.empty()) return;
    char* end;
    // Read as hexadecimal: "FF8000" gives 0xFF8000. If characters are left over, end doesn't stand
    // on the terminator and the attribute fails.
    color = uint32_t(strtoul(wanted.c_str(), &end, 16));
    if (*end || !IsPenColor(color)) element.Fail(kBadAttribute);
    hasColor = true;
}

void Import::Text(const StringsElement& element, Label* label) {
    const StringsElement* const styled = element.Child("STEXT");
    if (!styled || !label->textRec) return;
    std::string text = styled->text;
    // The label's text is the STEXT's own text followed by the texts of its runs.
    for (const StringsElement& run : styled->children) text += run.text;
    // An equal text isn't set again, but its runs still get their fonts and colours below.
    const bool isSame = LStrHandleToStdString(label->GetText()) == text;
    if (!isSame && TSetText(label->textRec, reinterpret_cast<const uint8_t*>(text.data()), int32_t(text.size())))
        element.Fail(kChangeFailed);
    // One object for all runs, since each builds on the attributes of the one before.
    RunFont font;
    // Runs begin behind the leading text, whose font isn't touched here. Offsets count bytes: with
    // "Hi " in front, the runs "you" and "!" cover 3 to 6 and 6 to 7.
    auto start = int32_t(styled->text.size());
    for (const StringsElement& run : styled->children) {
        font.Apply(run);
        const int32_t end = start + int32_t(run.text.size());
        TSetRangeFont(label->textRec, font.font, start, end, kChangeAll, false);
        if (font.hasColor) TSetRangeColor(label->textRec, &font.color, start, end);
        start = end;
    }
    // With runs the label counts as changed even if the text is the same, because the old fonts
    // aren't compared.
    if (isSame && styled->children.empty()) return;
    label->Size(nullptr, 0);
    Changed(label);
}
// Of a ring or a Boolean.
void Import::Items(const StringsElement& element, BasicObject* part) {
    const StringsElement* const list = element.Child("STRINGS");
    if (!list || !ObjIsKindOf(part, kMultiLabelClass)) return;
    auto* const label = static_cast<MultiLabel*>(part);
    // Entries are replaced by position, so the counts must agree. This is checked before the first
    // entry is written.
    if (int32_t(list->children.size()) != label->TextCount()) list->Fail(kOtherCount);
    bool changed = false;
    for (int32_t i = 0; i < label->TextCount(); i++) {
        const std::string& text = list->children[size_t(i)].text;
        const ConstPStr old = CPStrIndex(label->buf, i);
        if (PStrToStdString(old) == text) continue;
        if (label->SetEntry(i, text)) list->Fail(kChangeFailed);
        changed = true;
    }
    if (!changed) return;
    label->ReplaceText(label->index);
    label->Size(nullptr, 0);
    // The label is a part here, so the change is reported for the control that owns it, if there
    // is one.
    Changed(label->owner ? label->owner : label);
}

void Import::Part(const StringsElement& element, BasicObject* owner) {
    // ID and order together pick the part; a part that isn't found is an error, not something to
    // skip.
    const int32_t id = element.Number("ID"), order = element.Number("order");
    ::Part* const part = FindPart(owner, id, order);
    if (!part) element.Fail(kOtherPart);
    for (const StringsElement& one : element.children) {
        // The name itself never changes: programs know the control by it.
        if (one.tag == "LABEL" && id != kLabelPart && ObjIsKindOf(part, kLabelClass))
            Text(one, static_cast<Label*>(part));
        else if (one.tag == "MLABEL")
            Items(one, part);
        else if (one.tag == "CONTROL")
            Control(one, part);
    }
}

void Import::Control(const StringsElement& element, BasicObject* control) {
    for (const StringsElement& one : element.children) {
        if (one.tag == "DESC") {
            Description(one, control, kDescriptionText);
        } else if (one.tag == "TIP") {
            Description(one, control, kTipStripText);
        } else if (one.tag == "PARTS") {
            for (const StringsElement& part : one.children)
                if (part.tag == "PART") Part(part, control);
        } else if (one.tag == "DEFAULT") {
            Default(one, control);
        } else if (one.tag == "PRIV") {
            Private(one, control);
        } else if (one.tag == "STRINGS") {
            // Passes the control's own element, not the list, because Private looks for STRINGS
            // among the children of what it is given.
            Private(element, control);
        } else if (one.tag == "CONTENT" && ObjIsKindOf(control, kClusterClass)) {
            std::vector<BasicObject*> members;
            CollectObjects(static_cast<const StdCluster*>(control)->ddoList, ListedObjects::kAll, &members);
            Objects(one, members);
        } else if (one.tag == "PAGE" && ObjIsKindOf(control, kTabControlClass)) {
            // The page's index is the number of PAGE elements before this one: among DESC, PAGE,
            // PAGE the last has index 1. This needs one to be a reference into element.children,
            // not a copy.
            const auto index = int32_t(std::count_if(element.children.data(), &one,
                                                     [](const StringsElement& other) { return other.tag == "PAGE"; }));
            Page* const page = static_cast<const TabControl*>(control)->PageAt(index);
            if (!page) one.Fail(kOtherCount);
            std::vector<BasicObject*> members;
            CollectObjects(page->zPlaneList, ListedObjects::kAll, &members);
            // A page isn't matched by Objects, so its description is set from here.
            if (const StringsElement* const text = one.Child("DESC")) Description(*text, page, kDescriptionText);
            Objects(one, members);
        }
    }
}

// Values. Texts in sets and maps stay: they are their order.
bool Import::Value(const StringsElement& element, QXDataPtr value) {
    // Element and data are walked in step, and the tag must agree with the type of the data at
    // that place. Returns whether something was written; marking the document is left to Default.
    bool changed = false;
    const auto members = [&](int32_t count) {
        // Both the stated and the actual number of children must equal that of the data, so an
        // import can't resize an array. The check comes before the first member is written.
        if (element.Number("nElems") != count || int32_t(element.children.size()) != count) element.Fail(kOtherValue);
        for (int32_t i = 0; i < count; i++) changed |= Value(element.children[size_t(i)], value.Element(i));
    };
    std::string old;
    // These keep their place among the members, so that the ones after them still meet the right
    // data.
    if (element.tag == "NON_STRING" || element.tag == "SET" || element.tag == "MAP") return false;
    if (element.tag == "STRING" && value.type.IsString()) {
        if (value.GetString(&old) || old == element.text) return false;
        if (value.SetString(element.text)) element.Fail(kChangeFailed);
        return true;
    }
    if (element.tag == "PATH" && value.type.IsPath()) {
        const PathRef path = ReadStringsPath(element);
        auto* const to = static_cast<Path*>(value.data);
        // A null path is written in any case, as there is nothing to compare with.
        if (*to && PathRef(*to).Compare(path, PathRef::kExact)) return false;
        if (path.CopyToPath(to)) element.Fail(kChangeFailed);
        return true;
    }
    if (element.tag == "ARRAY" && value.type.IsArray())
        members(value.ArrayElementCount());
    else if (element.tag == "CLUSTER" && value.type.IsCluster())
        members(int32_t(value.type.NumElts()));
    else
        element.Fail(kOtherValue);
    return changed;
}
void Import::Default(const StringsElement& element, BasicObject* control) {
    BasicObject* const controller = FindDCOOwner(control);
    if (!ObjIsKindOf(controller, kFPDCOClass)) return;
    // Points at the control's own data, so what Value writes through it takes effect without being
    // stored back.
    const QXDataPtr value{ObjGetTDR(control), controller->DataPtr(control, 1)};
    if (!value.data || !value.type) element.Fail(kHasNoData);
    bool changed = false;
    for (const StringsElement& one : element.children) {
        // Stands for a default text that equals the control's name, so the text comes from the
        // control and not from the element.
        if (one.tag == "SAME_AS_LABEL") {
            std::string old;
            const std::string name = DDOName(control);
            if (value.GetString(&old) || old == name) continue;
            // SetString can't be called on the const value; the copy points to the same data.
            if (QXDataPtr(value).SetString(name)) one.Fail(kChangeFailed);
            changed = true;
        } else if (ObjIsKindOf(control, kBaseTableClass) && one.tag == "STRING") {
            break;  // its cells in order: what isn't empty has a text
        } else {
            changed |= Value(one, value);
        }
    }
    if (ObjIsKindOf(control, kBaseTableClass) && value.type.IsArray()) {
        // All cells in one flat row, whatever the array's dimensions. The lower bound of 0 keeps a
        // negative count from becoming a huge size.
        std::vector<std::string> cells(size_t(std::max<int64_t>(value.ArrayElementCount(), 0)));
        for (size_t i = 0; i < cells.size(); i++) value.Element(int32_t(i)).GetString(&cells[i]);
        if (Strings(&element, cells.size(), true, [&](size_t i) -> std::string& { return cells[i]; })) {
            // Reached after the whole list has fitted. All cells are written back, also those that
            // stayed the same.
            for (size_t i = 0; i < cells.size(); i++)
                if (value.Element(int32_t(i)).SetString(cells[i])) element.Fail(kChangeFailed);
            changed = true;
        }
    }
    if (!changed) return;
    hasChanged = true;
    SetHeapDocMod(control->heap, kDefaultValueChanged);
}

// What only some kinds of controls have.
void Import::Private(const StringsElement& element, BasicObject* control) {
    if (ObjIsKindOf(control, kPathClass)) {
        static constexpr std::pair<std::string_view, int32_t> kOptions[] = {{"PROMPT", StdPath::kPrompt},
                                                                            {"MTCH_PTN", StdPath::kPattern},
                                                                            {"PTN_LBEL", StdPath::kPatternLabel},
                                                                            {"PTH_BTN_LBL", StdPath::kButtonText}};
        for (const auto& [tag, option] : kOptions) {
            const StringsElement* const text = element.Child(tag);
            const QXDataPtr value = static_cast<const StdPath*>(control)->BrowseOption(option);
            std::string old;
            // An option without an element, without data or with the same text already is left
            // alone.
            if (!text || !value.data || value.GetString(&old) || old == text->text) continue;
            if (QXDataPtr(value).SetString(text->text)) text->Fail(kChangeFailed);
            hasChanged = true;
        }
    } else if (ObjIsKindOf(control, kGraphClass)) {
        const GraphPrivateData* const data = static_cast<const StdGraph*>(control)->graphData;
        if (!data) element.Fail(kHasNoData);
        // Collects the addresses of the name handles inside the list's items. They hold as long as
        // the list itself isn't changed, so they are used up within the same statement.
        const auto names = [](auto list, auto member) {
            std::vector<LStrHandle*> all;
            for (int32_t i = 0; i < ItemCount(list); i++) all.push_back(&(ItemAt(list, i)->*member));
            return all;
        };
        bool changed = Names(element.Child("PLOTS"), names(data->plots, &PlotData::plotName));
        // With |= the lists for cursors and annotations are imported even if a plot name has
        // changed already; || would skip them.
        changed |= Names(element.Child("CURSORS"), names(data->cursors, &CursorData::name));
        changed |= Names(element.Child("ANNOTATIONS"), names(data->annotations, &CursorData::name));
        if (changed) Changed(control);
    } else if (ObjIsKindOf(control, kTabControlClass)) {
        std::vector<PageInfo>& pages = static_cast<TabControl*>(control)->Pages();
        // Goes straight into the tab control's own captions, so Changed is all that is left to do.
        if (Strings(element.Child("PAGE_CAPTIONS"), pages.size(), false,
                    [&](size_t i) -> std::string& { return pages[i].caption; }))
            Changed(control);
    } else if (ObjIsKindOf(control, kBaseTableClass)) {
        auto* const table = static_cast<BaseTable*>(control);
        const auto headers = [&](std::string_view tag, std::vector<std::string>& texts) {
            return Strings(element.Child(tag), texts.size(), true, [&](size_t i) -> std::string& { return texts[i]; });
        };
        // Both calls are made before the test below, as a short-circuit there would leave out the
        // column headers.
        const bool rows = headers("ROW_HEADER", table->Cells().rowHeaders);
        const bool columns = headers("COL_HEADER", table->Cells().columnHeaders);
        if (rows || columns) Changed(control);
        const StringsElement* const items = element.Child("STRINGS");
        if (!items || !ObjIsKindOf(control, kListboxControlClass)) return;
        auto* const listbox = static_cast<Listbox*>(control);
        ItemTexts texts = listbox->Data().texts;
        // Items are numbered row by row: with 3 columns, number 7 is row 2, column 1. With no
        // columns count is 0, so get isn't called and nothing is divided by zero.
        const auto columnsOfItems = size_t(texts.Columns());
        const size_t count = size_t(texts.Rows()) * columnsOfItems;
        if (!Strings(items, count, true, [&](size_t i) -> std::string& {
                return texts.At(int32_t(i / columnsOfItems), int32_t(i % columnsOfItems));
            }))
            return;
        // The listbox gets the edited texts in one go, and not at all if a string failed or none
        // differed.
        listbox->ReplaceItems(std::move(texts));
        hasChanged = true;
    }
}

}  // namespace

// True when something was written. The objects collected are the starting set; those within
// clusters and tab pages are collected on the way.
bool ImportPanelStrings(ObjectHeap* panel, const StringsElement& content) {
    std::vector<BasicObject*> objects;
    CollectPanelObjects(panel, ListedObjects::kAll, &objects);
    Import import;
    import.Objects(content, objects);
    return import.hasChanged;
}
