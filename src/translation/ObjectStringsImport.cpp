/*
 * Puts the texts of an element tree into the objects of a panel: labels, descriptions, menus,
 * default values, and the names in graphs, tables and tabs. ImportPanelStrings lists the objects
 * of all panes, and Import::Objects finds the object for each element. Control then hands the
 * children to the method for their tag, which may lead back to Objects for nested controls. An
 * element that doesn't fit its object ends the import with a StringsFailure. Texts of objects are
 * changed within Keeping, which can restore them later, whereas default values are backed up by
 * BeforeDefaultChanges.
 */
#include "translation/ObjectStringsImport.h"

#include <algorithm>
#include <array>
#include <cstdio>
#include <functional>
#include <memory>
#include <optional>
#include <utility>

#include "QXManager/Fonts.h"
#include "QXManager/TextRecord.h"
#include "controls/Array.h"
#include "controls/Boolean.h"
#include "controls/PathControl.h"
#include "controls/TabControl.h"
#include "controls/Ternary.h"
#include "graphs/CursorLegend.h"
#include "graphs/Graph.h"
#include "graphs/GraphBuses.h"
#include "graphs/GraphData.h"
#include "graphs/GraphSupport.h"
#include "graphs/Scale.h"
#include "graphs/ScaleAttributes.h"
#include "heapobjs/Annex.h"
#include "heapobjs/Cluster.h"
#include "heapobjs/DocMods.h"
#include "heapobjs/DoitPaths.h"
#include "heapobjs/FPDCO.h"
#include "heapobjs/FindPart.h"
#include "heapobjs/KeptObjects.h"
#include "heapobjs/MultiLabel.h"
#include "heapobjs/OHExtension.h"
#include "heapobjs/ObjNames.h"
#include "heapobjs/ObjectQueries.h"
#include "heapobjs/ObjectRefArrays.h"
#include "heapobjs/OwnerReplies.h"
#include "heapobjs/PanelState.h"
#include "heapobjs/TextProperties.h"
#include "mgcore/MemoryManager.h"
#include "mgcore/StringUtils.h"
#include "panelmenus/MenuFiles.h"
#include "panes/Pane.h"
#include "panes/PaneHierarchy.h"
#include "qxrt/Strings.h"
#include "tables/Listbox.h"
#include "tables/TableControl.h"
#include "tdcore/GCollection.h"
#include "tdcore/QXDataPtr.h"
#include "tdcore/TDContainer.h"
#include "translation/Above.h"
#include "undo/Backups.h"
#include "undo/StateBackup.h"

// The element's own text is the first name, and each SEP child brings the name behind it: the text
// "C" with the SEP texts "data" and "a.txt" gives three names. A missing type counts as absolute.
PathRef ReadStringsPath(const StringsElement& element) {
    static constexpr std::pair<std::string_view, PathRef::RootKind> kKinds[] = {{"", PathRef::kAbsolute},
                                                                                {"absolute", PathRef::kAbsolute},
                                                                                {"relative", PathRef::kRelative},
                                                                                {"unc", PathRef::kUNC},
                                                                                {"not-a-path", PathRef::kNotAPath}};
    const std::string kind = element.Attribute("type");
    const auto* const found =
        std::find_if(std::begin(kKinds), std::end(kKinds), [&](const auto& one) { return one.first == kind; });
    if (found == std::end(kKinds)) element.Fail(kBadAttribute);
    PathRef path(found->second);
    if (element.text.empty() && element.children.empty()) return path;
    const auto append = [&](const StringsElement& from) {  // an empty name leads to the parent folder
        // Only relative paths may have empty names. In other kinds one is an error, as is a name
        // that AppendName refuses.
        if ((from.text.empty() && found->second != PathRef::kRelative) || path.AppendName(from.text))
            from.Fail(kBadName);
    };
    append(element);
    for (const StringsElement& next : element.children) {
        if (next.tag != "SEP") next.Fail(kOtherTag);
        append(next);
    }
    return path;
}

namespace {

std::string DescriptionOf(const BasicObject* object, ObjText which) {
    // No description reads as an empty one, so an empty element changes nothing in an object that
    // has none.
    const LStr* const text = GetObjDescriptionString(object, which);
    return text ? std::string(reinterpret_cast<const char*>(text->str), size_t(text->cnt)) : "";
}
MgErr SetDescription(BasicObject* object, const std::string& to, ObjText which) {
    AutoDSHandle<LStrHandle> text;
    if (MgErr err = LStrFromPtr(text.Var(), int32_t(to.size()), to.data())) return err;
    return SetObjDescriptionString(object, text.Get() ? *text.Get() : nullptr, which);
}

struct TextRun {
    int32_t font = 0, start = 0, end = 0;
    uint32_t color = 0;
    bool operator==(const TextRun&) const = default;
};
std::vector<TextRun> RunsOf(TextRecord* text) {
    std::vector<TextRun> runs(size_t(std::max(TGetRunCount(text), 0)));
    for (size_t i = 0; i < runs.size(); i++)
        TGetRun(text, int32_t(i), &runs[i].font, &runs[i].color, &runs[i].start, &runs[i].end);
    // The last entry isn't a run but the font and color of the text itself, with an empty range.
    // With it, two texts also differ if only these have changed.
    uint32_t color = 0, background = 0;
    TGetFontAndColor(text, &color, &background);
    runs.push_back({TGetFont(text), 0, 0, color});
    return runs;
}
// The text of a label with its fonts.
struct KeptText {
    std::shared_ptr<TextRecord> record;
    // Compares contents, not pointers, because TextOf makes a new copy each time. Two states
    // without a record are equal, and one without never equals one with.
    bool operator==(const KeptText& other) const {
        if (!record || !other.record) return record == other.record;
        return LStrHandleToStdString(TGetText(record.get())) == LStrHandleToStdString(TGetText(other.record.get())) &&
               RunsOf(record.get()) == RunsOf(other.record.get());
    }
};
// A copy, so that later changes of the label don't reach the kept state. The record is null if the
// label has no text record or the copy failed, and SetTextOf then changes nothing.
KeptText TextOf(const BasicObject* label) {
    TextRecord* const text = static_cast<const Label*>(label)->textRec;
    TextRecord* const copy = text ? TDuplicate(text, false) : nullptr;
    return {copy ? std::shared_ptr<TextRecord>(copy, TDispose) : nullptr};
}
// Fits a text to its new contents, and lets what is around it make room, as when a program changes the text.
void FitText(Part* text) {
    // Needed twice: to see whether the size changes at all, and as the old place of the part when
    // its owner is told.
    Rect before = text->bounds;
    text->Size(nullptr, 0);
    if (DEqualRect(&before, &text->bounds)) return;
    // Goes outward one owner at a time: a wider text may widen its button, that the cluster around
    // it, and so on. The walk ends at the panel's pane, at a scale, or at an owner that kept its
    // bounds.
    for (Part* part = text; ObjIsKindOf(part->owner, kGrouperClass);) {
        auto* const owner = static_cast<Part*>(part->owner);
        const Rect old = owner->bounds;
        if (IsPanelPane(owner) || ObjIsKindOf(owner, kScaleClass)) return;  // scales place their texts by themselves
        // Set anew for each owner, since the replies to a resized part can look up here where the
        // part was before.
        gPanelState.lastRect = before;
        if (owner->ContainedControl() == part) {
            if (ObjIsKindOf(owner, kArrayClass)) ArraySizeContentToElement(static_cast<IndexArray*>(owner));
        } else if (!part->partID && ObjIsKindOf(owner, kClusterClass)) {
            ClusterAutosize(static_cast<StdCluster*>(owner), false);
        } else if (ObjIsKindOf(owner, kBooleanClass) && BoolTextInButton(owner) == part) {
            static_cast<StdBool*>(owner)->FitButtonToText();
        } else if (!IsPane(owner)) {
            DDOCheckReply(owner, part->partID, kReplyResized);
        }
        // A pane doesn't end the walk even if its bounds stay the same, so what is around the pane
        // gets its turn, too.
        if (!IsPane(owner) && DEqualRect(&old, &owner->bounds)) return;
        before = old;
        part = owner;
    }
}
// Shows the current item again from the changed list and then fits it. The order matters, since
// FitText measures the text that is shown.
void ShowNewItems(MultiLabel* items) {
    items->ReplaceText(items->index);
    FitText(items);
    BasicObject* const slide = items->owner ? items->owner->owner : nullptr;  // where they may stand along the scale
    if (ObjIsKindOf(slide, kSlideClass)) FitSlideScaleToRingItems(static_cast<DDO*>(slide));
}
// Has to follow each change of a scale's name, also when an old state is restored. In a graph the
// name is then copied for the part with the same ID and order.
void ScaleHasNewName(Scale* scale) {
    AlignScaleNameLabel(scale);
    if (ObjIsKindOf(scale->owner, kGraphClass))
        CopyScaleName(static_cast<StdGraph*>(scale->owner), scale->partID, scale->partOrder);
}
void SetTextOf(BasicObject* object, const KeptText& text) {
    auto* const label = static_cast<Label*>(object);
    // Copied again, because the label takes over the record that it gets, while the kept state may
    // be restored more than once.
    TextRecord* const copy = text.record && label->textRec ? TDuplicate(text.record.get(), false) : nullptr;
    if (!copy) return;
    Rect place;
    TGetOuterRect(label->textRec, &place);
    // The kept record has the place of its time. The label may have moved since, so the copy takes
    // the present one before it replaces the old record.
    TSetRect(copy, &place);
    TDispose(std::exchange(label->textRec, copy));
    FitText(label);
    if (ObjIsKindOf(label->owner, kScaleClass)) ScaleHasNewName(static_cast<Scale*>(label->owner));
}

// Lets paths serve as states for Keeping, which have to be comparable and need a default value.
struct ComparedPath {
    PathRef path;
    bool operator==(const ComparedPath& other) const { return path.Compare(other.path, PathRef::kExact); }
};

// The names of a graph's plots, cursors and annotations.
struct GraphNames {
    // Pointers into the graph's own data, through which names are read and replaced. They hold
    // only as long as the graph's lists aren't changed. A graph without data has three empty
    // lists.
    std::vector<LStrHandle*> plots, cursors, annotations;
    explicit GraphNames(const BasicObject* graph) {
        const GraphPrivateData* const data = static_cast<const StdGraph*>(graph)->graphData;
        if (!data) return;
        const auto names = [](auto list, auto member) {
            std::vector<LStrHandle*> all;
            for (int32_t i = 0; i < ItemCount(list); i++) all.push_back(&(ItemAt(list, i)->*member));
            return all;
        };
        plots = names(data->plots, &PlotData::plotName);
        cursors = names(data->cursors, &CursorData::name);
        annotations = names(data->annotations, &CursorData::name);
    }
    // The order is that of NamesOf and SetNames, which match the lists by index. The pointers lead
    // into this object, so it has to outlive their use.
    auto Lists() const { return std::array{&plots, &cursors, &annotations}; }
};
using TextLists = std::vector<std::vector<std::string>>;
TextLists NamesOf(const BasicObject* graph) {
    TextLists texts;
    const GraphNames names(graph);
    for (const auto* const list : names.Lists()) {
        texts.emplace_back();
        for (LStrHandle* const name : *list) texts.back().push_back(LStrHandleToStdString(*name));
    }
    return texts;
}
// Legends have copies of the names.
void LegendsFollowNames(StdGraph* graph) {
    const GraphPrivateData& data = *graph->graphData;
    // Each plot's name goes into its legend row, if there is one, and then into the cursor legend.
    // Fitting comes last, when all rows have their new texts.
    for (int32_t i = 0; i < ItemCount(data.plots); i++) {
        const std::string name = LStrHandleToStdString(ItemAt(data.plots, i)->plotName);
        if (PlotLegendRow* const row = ItemAt(data.plotLegend, i))
            LStrFromPtr(&row->name, int32_t(name.size()), name.data());
        CursorLegendPlotNameChanged(graph, i);
    }
    for (int32_t i = 0; i < ItemCount(data.cursors); i++) UpdateCursorLegend(graph, i);
    ScalesShowPlotNames(graph);
    FitPlotLegend(graph);
}
void SetNames(BasicObject* graph, const TextLists& texts) {  // changes only names that still exist
    const GraphNames names(graph);
    for (size_t i = 0; i < texts.size(); i++) {
        const std::vector<LStrHandle*>& list = *names.Lists()[i];
        for (size_t k = 0; k < std::min(list.size(), texts[i].size()); k++)
            LStrFromPtr(list[k], int32_t(texts[i][k].size()), texts[i][k].data());
    }
    // LegendsFollowNames uses the graph's data without a check, so a graph that has none must stop
    // here.
    if (static_cast<StdGraph*>(graph)->graphData) LegendsFollowNames(static_cast<StdGraph*>(graph));
}

std::vector<std::string> CaptionsOf(BasicObject* tabs) {
    std::vector<std::string> captions;
    for (const PageInfo& page : static_cast<TabControl*>(tabs)->Pages()) captions.push_back(page.caption);
    return captions;
}
void SetCaptions(BasicObject* tabs, const std::vector<std::string>& captions) {
    std::vector<PageInfo>& pages = static_cast<TabControl*>(tabs)->Pages();
    // Pages may have come or gone since the captions were kept. Only those that both lists have
    // are changed.
    for (size_t i = 0; i < std::min(pages.size(), captions.size()); i++) pages[i].caption = captions[i];
}

TextLists HeadersOf(BasicObject* table) {
    const TableCells& cells = static_cast<BaseTable*>(table)->Cells();
    // Row headers first, then column headers: SetHeaders relies on this order.
    return {cells.rowHeaders, cells.columnHeaders};
}
void SetHeaders(BasicObject* table, const TextLists& headers) {
    // Keeping answers an empty state for an object that is gone. It has no lists and must not
    // clear the headers.
    if (headers.size() != 2) return;
    TableCells& cells = static_cast<BaseTable*>(table)->Cells();
    cells.rowHeaders = headers[0];
    cells.columnHeaders = headers[1];
    static_cast<BaseTable*>(table)->FitAllRows();
}

using KeptLooks = std::shared_ptr<const CellLooks>;
KeptLooks LooksOf(BasicObject* table) {
    // Shared, so that passing the state around doesn't copy the looks of all cells. Two such
    // states compare by address, not by contents.
    return std::make_shared<const CellLooks>(static_cast<BaseTable*>(table)->Cells().looks);
}
void SetLooks(BasicObject* table, const KeptLooks& looks) {
    if (looks) static_cast<BaseTable*>(table)->Cells().looks = *looks;
}

using KeptItems = std::shared_ptr<const ItemTexts>;
KeptItems ItemsOf(const BasicObject* listbox) {
    return std::make_shared<const ItemTexts>(static_cast<const Listbox*>(listbox)->Data().texts);
}
void SetItems(BasicObject* listbox, const KeptItems& items) {
    // Null is the state of an object that wasn't found, and leaves the items alone.
    if (items) static_cast<Listbox*>(listbox)->ReplaceItems(*items);
}

// Adds the objects in the order of files: the backmost first.
void AddFromBack(const ObjList* list, std::vector<BasicObject*>* objects) {
    std::vector<BasicObject*> found;
    CollectObjects(list, ListedObjects::kAll, &found);
    // CollectObjects lists the frontmost object first, so its result is added in reverse.
    // FindControl depends on this order for objects with the same kind and name.
    objects->insert(objects->end(), found.rbegin(), found.rend());
}

class Import {
public:
    explicit Import(ObjectHeap* panel) : m_panel(std::make_shared<const KeptHeap>(panel)) {}
    bool hasChanged = false;

    // Each element belongs to the first remaining object that it fits.
    void Objects(const StringsElement& content, std::vector<BasicObject*>& objects) {
        // A container is only a step in the tree: its elements draw on the same list of remaining
        // objects, so it doesn't matter which group holds an object on the panel.
        for (const StringsElement& one : content.children) {
            if (one.tag == "GROUPER" || one.tag == "PARTS" || one.tag == "PAGE" || one.tag == "CONTENT") {
                Objects(one, objects);
            } else if (one.tag == "CONTROL") {
                const auto found = FindControl(one, objects);
                BasicObject* const control = *found;
                // Taken out before its content is read, so that a second element with the same
                // kind and name gets the next object. The pointer was copied first, since erasing
                // ends the iterator.
                objects.erase(found);
                try {
                    Control(one, control);
                } catch (StringsFailure& failure) {
                    // Failures pass through all controls around the element. Only the innermost
                    // one puts its name in, as the field isn't empty afterwards.
                    if (failure.object.empty()) failure.object = one.Attribute("name");
                    throw;
                }
            } else if (one.tag == "LABEL") {
                // Free labels have no name in the file, so they are matched by order alone: the
                // first LABEL gets the backmost label that is left, and so on.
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
    static Found FindControl(const StringsElement& element, std::vector<BasicObject*>& objects) {
        const int32_t wanted = element.Number("ID");
        const std::string name = element.Attribute("name");
        const auto isKind = [wanted](const BasicObject* object) { return ObjClassId(object) == wanted; };
        // Tells two failures apart: no remaining object of this kind at all, or some, but none
        // with this name.
        if (std::none_of(objects.begin(), objects.end(), isKind)) element.Fail(kOtherClass);
        const auto found = std::find_if(objects.begin(), objects.end(), [&](const BasicObject* object) {
            return isKind(object) && DDOName(object) == name;
        });
        if (found == objects.end()) element.Fail(kOtherName);
        return found;
    }

    // See ChangeWithBackup. get and set get the object, which may have moved meanwhile.
    template <class Get, class Set, class Change>
    bool Keeping(BasicObject* object, const Get& get, const Set& set, const Change& change) {
        using State = std::decay_t<decltype(get(object))>;
        // Looks the object up by its number each time, because a state may be restored long after
        // the import. By then the object may have moved or gone, or the panel itself may be
        // closed.
        const auto find = [panel = m_panel, uid = object->uid]() -> BasicObject* {
            return panel->Get() ? HeapUIDToObj(panel->Get(), uid) : nullptr;
        };
        const auto getState = [find, get] {
            BasicObject* const found = find();
            return found ? get(found) : State();
        };
        const auto setState = [find, set](const State& state) {
            // Redraws the old area, sets the state, then looks the object up again before
            // redrawing the new area, since the pointer from before the change may be out of date.
            BasicObject* found = find();
            if (found) oUpdate(found, 0);  // a shorter text leaves room
            if (found) set(found, state);
            if ((found = find())) oUpdate(found, 0);
        };
        oUpdate(object, 0);
        // Text and Items go on only if this is true, so a font that alters nothing doesn't count
        // as a change.
        return ChangeWithBackup(HeapGetVI(object->heap), getState, setState, change);
    }
    void BeforeDefaultChanges(const StringsElement& element) {
        // Does nothing outside of Default. Start paths are read by Value, too, but have their
        // state kept by Keeping.
        if (m_default && BkUpDSObject(m_default->heap, m_default, 1)) element.Fail(kChangeFailed);
    }
    const std::shared_ptr<const KeptHeap> m_panel;
    BasicObject* m_default = nullptr;  // the control whose default value is being read

    // For changes that can be seen: marks the file, redraws the object and tells viewers.
    // Descriptions and menus only set hasChanged.
    void Changed(BasicObject* object) {
        hasChanged = true;
        SetHeapDocMod(object->heap, kLooksChanged);
        oUpdate(object, 0);
        TellViewersOfTexts(*object);
    }
    void Description(const StringsElement& element, BasicObject* object, ObjText which) {
        // An equal text returns before Keeping, so it leaves no state to go back to.
        if (DescriptionOf(object, which) == element.text) return;
        Keeping(
            object, [which](const BasicObject* its) { return DescriptionOf(its, which); },
            [which](BasicObject* its, const std::string& text) { SetDescription(its, text, which); },
            [&] {
                if (SetDescription(object, element.text, which)) element.Fail(kChangeFailed);
            });
        hasChanged = true;
    }

    void Text(const StringsElement& element, Label* label);
    void Items(const StringsElement& element, BasicObject* part);
    void Part(const StringsElement& element, BasicObject* owner);
    void Menu(const StringsElement& element, Annex* annex);
    void Control(const StringsElement& element, BasicObject* control);
    void Contained(const StringsElement& content, BasicObject* control);
    void Default(const StringsElement& element, BasicObject* control);
    bool Value(const StringsElement& element, QXDataPtr value);
    bool Collection(const StringsElement& element, const QXDataPtr& value);
    void Private(const StringsElement& element, BasicObject* control);
    void CellFonts(const StringsElement& element, BaseTable* table);
    void ScaleNames(const StringsElement& element, const std::vector<Scale*>& scales);

    // Replaces the texts that aren't empty, in their order.
    template <class Get>
    bool Strings(const StringsElement* list, size_t count, bool skipsEmpty, const Get& get) {
        // A missing list means no change. Fewer elements than texts leave the rest as they are,
        // but more are an error. With skipsEmpty, the texts "a", "", "b" and the elements "x", "y"
        // give "x", "", "y".
        if (!list) return false;
        bool changed = false;
        size_t at = 0;
        for (const StringsElement& one : list->children) {
            if (one.tag != "STRING") one.Fail(kOtherTag);
            while (skipsEmpty && at < count && get(at).empty()) at++;
            if (at >= count) one.Fail(kOtherCount);
            std::string& text = get(at++);
            // Compared before the text is replaced. The loop goes on after the first difference,
            // so that all elements are checked and used.
            changed |= text != one.text;
            text = one.text;
        }
        return changed;
    }
    bool Names(const StringsElement* list, const std::vector<LStrHandle*>& names) {
        std::vector<std::string> texts;
        for (LStrHandle* const name : names) texts.push_back(LStrHandleToStdString(*name));
        // Works on copies, so that a wrong count or tag is found before a name is changed. After a
        // true answer the list isn't null, and the loop below may use it to fail.
        if (!Strings(list, texts.size(), false, [&](size_t i) -> std::string& { return texts[i]; })) return false;
        for (size_t i = 0; i < names.size(); i++)
            if (LStrFromPtr(names[i], int32_t(texts[i].size()), texts[i].data())) list->Fail(kChangeFailed);
        return true;
    }
};

// Null when the cells have no texts of their own: those of digital tables are their data.
BaseTable* AsTable(BasicObject* control) {
    const bool hasCells = ObjIsKindOf(control, kTableControlClass) || ObjIsKindOf(control, kListboxControlClass) ||
                          ObjIsKindOf(control, kTreeClass);
    return hasCells ? static_cast<BaseTable*>(control) : nullptr;
}

// Missing attributes change nothing.
FontChange ReadFont(const StringsElement& element) {
    FontChange font;
    // A standard font sets name, size, style and weight together. The other attributes are read
    // after it and override single values of it.
    if (const std::string standard = element.Attribute("predef"); !standard.empty()) {
        const int32_t fonts[] = {gStandardFonts.application, gStandardFonts.system, gStandardFonts.dialog};
        constexpr std::string_view kNames[] = {"APPFONT", "SYSFONT", "DLGFONT"};
        const auto* const known = std::find(std::begin(kNames), std::end(kNames), standard);
        if (known == std::end(kNames)) element.Fail(kBadAttribute);
        uint16_t style = 0;
        TGetFontInfo(fonts[known - kNames], font.name, &font.size, &style, &font.weight);
        font.setStyle = style;
        // All bits that aren't set are cleared, so nothing of the former style shines through.
        font.clearStyle = uint16_t(~style);
        font.change = kChangeAll;
    }
    if (const std::string face = element.Attribute("name"); !face.empty()) {
        // A Pascal string has one byte for its length, so the name is cut at 255 bytes.
        CToPStr(face.substr(0, 255).c_str(), font.name);
        font.change |= kChangeName;
    }
    constexpr int32_t kLargest = 1000;
    // Sizes outside of 1 to 1000 are ignored and don't end the import, unlike unknown names,
    // styles or colors.
    if (const int32_t size = element.Number("size"); size > 0 && size <= kLargest) {
        font.size = int16_t(size);
        font.change |= kChangeSize;
    }
    // Asks whether the attribute exists, not whether it has a text: an empty style is a request
    // for plain text.
    if (element.attributes.count("style")) {
        static constexpr std::pair<char, uint16_t> kStyles[] = {{'i', kItalic},    {'u', kUnderline}, {'o', kOutline},
                                                                {'s', kStrikeout}, {'h', 0},          {'b', 0}};
        font.change |= kChangeStyle | kChangeWeight;
        font.setStyle = font.weight = 0;
        for (const char letter : element.Attribute("style")) {
            // Setting bit 0x20 makes a capital letter small, so 'B' and 'b' are the same. Bold is
            // a weight and has no style bit: "bi" gives the italic bit and the bold weight. 'h' is
            // accepted and changes nothing.
            const auto* const known = std::find_if(std::begin(kStyles), std::end(kStyles),
                                                   [letter](const auto& one) { return one.first == (letter | 0x20); });
            if (known == std::end(kStyles)) element.Fail(kBadAttribute);
            font.setStyle |= known->second;
            if (known->first == 'b') font.weight = kBoldWeight;
        }
        font.clearStyle = uint16_t(~font.setStyle);
    }
    if (const std::string wanted = element.Attribute("color"); !wanted.empty()) {
        char* end;
        font.color = uint32_t(strtoul(wanted.c_str(), &end, 16));
        // strtoul stops at the first character that isn't hexadecimal: "FF0000" is read to its
        // end, while "FF00zz" stops at 'z' and fails.
        if (*end || !IsPenColor(font.color)) element.Fail(kBadAttribute);
        font.hasColor = true;
    }
    return font;
}
class RunFont {  // each run begins with the font of the one before
public:
    // Holds one reference to its present font at any time, which the destructor gives back.
    RunFont() : m_font(TRetainFont(gStandardFonts.application)) {}
    ~RunFont() { TDisposeFont(m_font); }
    RunFont(const RunFont&) = delete;
    RunFont& operator=(const RunFont&) = delete;
    void Apply(const StringsElement& run, TextRecord* text, int32_t start, int32_t end) {
        const FontChange change = ReadFont(run);
        // The new font is made from the old one before the exchange, and only then is the old one
        // given back.
        TDisposeFont(std::exchange(m_font, change.AppliedTo(m_font)));
        TSetRangeFont(text, m_font, start, end, kChangeAll, false);
        if (change.hasColor) m_color = change.color;
        // Without a color in this run, that of an earlier run goes on, as the font does.
        if (m_color) TSetRangeColor(text, &*m_color, start, end);
    }

private:
    int32_t m_font;
    std::optional<uint32_t> m_color;  // without one the text keeps its own
};

void Import::Text(const StringsElement& element, Label* label) {
    const StringsElement* const styled = element.Child("STEXT");
    if (!styled || !label->textRec) return;
    constexpr std::string_view kBlanks = " \t";  // blanks before the first font don't count as text
    // The text in front of the first font counts only if it has more than blanks or if there are
    // no fonts at all. Otherwise it is dropped, so that indentation in the file doesn't get into
    // the label.
    const bool startsWithFont =
        !styled->children.empty() && styled->text.find_first_not_of(kBlanks) == std::string::npos;
    std::string text = startsWithFont ? "" : styled->text;
    // Offsets are in bytes. The text "Hi " with the runs "bold" and "!" gives "Hi bold!", and the
    // runs cover 3 to 7 and 7 to 8.
    auto start = int32_t(text.size());
    for (const StringsElement& run : styled->children) text += run.text;
    const bool isSame = LStrHandleToStdString(label->GetText()) == text;
    // Without fonts an equal text needs nothing. With fonts the runs have to be applied first to
    // see whether they differ.
    if (isSame && styled->children.empty()) return;
    const bool changed = Keeping(label, TextOf, SetTextOf, [&] {
        // An equal text isn't set again. Only the fonts are applied to it then.
        if (!isSame && TSetText(label->textRec, reinterpret_cast<const uint8_t*>(text.data()), int32_t(text.size())))
            element.Fail(kChangeFailed);
        RunFont font;
        for (const StringsElement& run : styled->children) {
            const int32_t end = start + int32_t(run.text.size());
            font.Apply(run, label->textRec, start, end);
            start = end;
        }
    });
    if (!changed) return;
    FitText(label);
    Changed(label);
}
// The items of a ring, or the texts of a Boolean.
void Import::Items(const StringsElement& element, BasicObject* part) {
    const StringsElement* const list = element.Child("STRINGS");
    if (!list || !ObjIsKindOf(part, kMultiLabelClass)) return;
    auto* const label = static_cast<MultiLabel*>(part);
    // The items of an enumeration are its type, which programs share.
    const bool isType = label->partID != Ternary::kCheckTextPart && label->owner && ObjGetTDR(label->owner).HasEnum();
    // Items are matched by position, so their number has to be the same. For an enumeration the
    // texts aren't used, and their number doesn't matter.
    if (!isType && int32_t(list->children.size()) != label->TextCount()) list->Fail(kOtherCount);
    const StringsElement* const style = element.Child("FONT");
    // The font covers the whole text that is shown. It is kept as a state of its own, apart from
    // the items, and an enumeration gets it as well.
    bool changed = style && label->textRec && Keeping(label, TextOf, SetTextOf, [&] {
        RunFont().Apply(*style, label->textRec, 0, (*TGetText(label->textRec))->cnt);
    });
    const auto textsOf = [](const BasicObject* its) {
        const auto* const items = static_cast<const MultiLabel*>(its);
        std::vector<std::string> texts;
        for (int32_t i = 0; i < items->TextCount(); i++) texts.push_back(PStrToStdString(CPStrIndex(items->buf, i)));
        return texts;
    };
    const auto setTexts = [](BasicObject* its, const std::vector<std::string>& texts) {
        auto* const items = static_cast<MultiLabel*>(its);
        if (size_t(items->TextCount()) != texts.size()) return;  // the program has changed them since
        for (size_t i = 0; i < texts.size(); i++) items->SetEntry(int32_t(i), texts[i]);
        ShowNewItems(items);
    };
    // For an enumeration the loop does nothing, and only a changed font can lead to the redraw
    // below.
    Keeping(label, textsOf, setTexts, [&] {
        for (int32_t i = 0; i < label->TextCount() && !isType; i++) {
            const std::string& text = list->children[size_t(i)].text;
            // Equal items are passed over, so changed tells whether any item really became
            // another.
            if (PStrToStdString(CPStrIndex(label->buf, i)) == text) continue;
            if (label->SetEntry(i, text)) list->Fail(kChangeFailed);
            changed = true;
        }
    });
    if (!changed) return;
    ShowNewItems(label);
    // Reports the whole control, as the label is only a part of it. A label without an owner
    // stands for itself.
    Changed(label->owner ? label->owner : label);
}

void Import::Part(const StringsElement& element, BasicObject* owner) {
    const int32_t id = element.Number("ID"), order = element.Number("order");
    ::Part* const part = FindPart(owner, id, order);
    // Part ID and order together name a part. A file that names one which the object lacks was
    // made for another state of it, so this fails and isn't passed over.
    if (!part) element.Fail(kOtherPart);
    for (const StringsElement& one : element.children) {
        // The name itself never changes, since programs know the control by it.
        if (one.tag == "LABEL" && id != kLabelPart && ObjIsKindOf(part, kLabelClass))
            Text(one, static_cast<Label*>(part));
        else if (one.tag == "MLABEL")
            Items(one, part);
        else if (one.tag == "CONTROL")
            Control(one, part);
        else if (one.tag == "RTM_STRINGS" && ObjIsKindOf(part, kAnnexClass))
            Menu(one, static_cast<Annex*>(part));
    }
}
// The control's own shortcut menu. Items of the engine, and lines, have no texts in the file.
void Import::Menu(const StringsElement& element, Annex* annex) {
    // The menu is stored as Pascal strings, which are only pieces of one block of bytes. Joined in
    // order they give the flattened menu, which is read by the version stored beside it.
    const int32_t count = annex->rtPopupString && annex->rtPopupVersion ? (*annex->rtPopupString)->cnt : 0;
    std::string bytes;
    for (int32_t i = 0; i < count; i++) bytes += PStrToStdString(CPStrIndex(annex->rtPopupString, i));
    ProgramMenu menu;
    if (bytes.empty() || UnflattenRTMenuData(bytes, uint32_t(annex->rtPopupVersion), &menu)) element.Fail(kHasNoData);
    std::vector<std::string*> names;
    // Pointers into the menu, so that Strings writes the new names straight into its items. The
    // menu must not grow or shrink while they are in use.
    for (ProgramMenuItem& item : menu)
        if (!item.name.empty() && item.name != "-" && !item.tag.starts_with("APP_")) names.push_back(&item.name);
    // The first item stands for the menu itself. Its name is never seen, and may be missing from the file.
    const bool hasRoot =
        menu.size() > 1 && menu[1].level > menu[0].level && !names.empty() && names[0] == &menu[0].name;
    // The name of the first item is left out only if the file has too few elements. With enough of
    // them it gets its text like the others.
    if (hasRoot && element.children.size() < names.size()) names.erase(names.begin());
    if (!Strings(&element, names.size(), false, [&](size_t i) -> std::string& { return *names[i]; })) return;
    constexpr size_t kLongest = 255;
    bytes = FlattenRTMenuData(menu);
    // Rounded up: 600 bytes give (600 + 254) / 255 = 3 pieces, of 255, 255 and 90 bytes. The
    // number of pieces stands in front of them in the machine's byte order.
    const auto pieces = int32_t((bytes.size() + kLongest - 1) / kLongest);
    std::string packed(reinterpret_cast<const char*>(&pieces), sizeof pieces);
    for (size_t at = 0; at < bytes.size(); at += kLongest) {
        const std::string piece = bytes.substr(at, kLongest);
        // One byte for the length, then the piece. This is why a piece can't be longer than 255
        // bytes.
        packed += char(piece.size()) + piece;
    }
    using Stored = std::pair<std::string, int32_t>;
    const auto store = [](BasicObject* its, const Stored& stored) {
        auto* const to = static_cast<Annex*>(its);
        const auto& [texts, version] = stored;
        const MgErr err =
            DSSetHandleFromBytes(reinterpret_cast<UHandle*>(&to->rtPopupString), texts.data(), texts.size());
        // Changed only after the bytes, since it tells how to read them. If storing fails, the old
        // bytes keep their old version.
        if (!err) to->rtPopupVersion = version;
        return err;
    };
    const auto storedIn = [](const BasicObject* its) {
        const auto* const from = static_cast<const Annex*>(its);
        const auto texts = reinterpret_cast<UHandle>(from->rtPopupString);
        // The raw bytes of the handle together with the version, so that store can put back just
        // what was there, in whatever format it was.
        return Stored(texts ? std::string(reinterpret_cast<const char*>(*texts), size_t(DSGetHandleSize(texts))) : "",
                      from->rtPopupVersion);
    };
    Keeping(annex, storedIn, store, [&] {
        if (store(annex, {packed, int32_t(kMenuFormat)})) element.Fail(kChangeFailed);
    });
    hasChanged = true;
}

// The element of an array, or the control that a reference shows. It may be a part of them.
void Import::Contained(const StringsElement& content, BasicObject* control) {
    const StringsElement* const part = content.Child("PART");
    // A list of one object, so that the usual search in Objects checks kind and name here, too.
    std::vector<BasicObject*> objects = {control->ContainedControl()};
    Objects(part ? *part : content, objects);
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
            // Gets the control's element and not the list, because Private looks for STRINGS among
            // the children of what it gets.
            Private(element, control);
        } else if (one.tag == "CONTENT" && control->ContainedControl()) {
            Contained(one, control);
        } else if (one.tag == "CONTENT" && ObjIsKindOf(control, kClusterClass)) {
            const auto* const cluster = static_cast<const StdCluster*>(control);
            std::vector<BasicObject*> members;
            // A cluster with a pane keeps its members in the list of the pane, others have them in
            // ddoList. Either way they are put in the order of the file.
            AddFromBack(IsPane(cluster->paneHierarchy) ? static_cast<const Pane*>(cluster->paneHierarchy)->zPlaneList
                                                       : cluster->ddoList,
                        &members);
            Objects(one, members);
        } else if (one.tag == "PAGE" && ObjIsKindOf(control, kTabControlClass)) {
            // Counts the PAGE elements before this one, since other elements may stand between
            // them: after DESC and PAGE, the next PAGE has index 1.
            const auto index = int32_t(std::count_if(element.children.data(), &one,
                                                     [](const StringsElement& other) { return other.tag == "PAGE"; }));
            Page* const page = static_cast<const TabControl*>(control)->PageAt(index);
            if (!page) one.Fail(kOtherCount);
            std::vector<BasicObject*> members;
            AddFromBack(page->zPlaneList, &members);
            if (const StringsElement* const text = one.Child("DESC")) Description(*text, page, kDescriptionText);
            if (const StringsElement* const text = one.Child("TIP")) Description(*text, page, kTipStripText);
            // Each page has its own list of members, so an element can't be matched with a control
            // on another page.
            Objects(one, members);
        }
    }
}

// Changes the members of a set or a map. The value is built anew, since its order may change.
class MemberImport final : public GDataConverter {
public:
    using Give = std::function<void(const StringsElement& element, const QXDataPtr& value)>;
    // first and step pick the elements for this converter: a set uses 0, 1, 2, the keys of a map
    // 0, 2, 4 and its values 1, 3, 5. The list is held by reference and has to outlive the
    // converter.
    MemberImport(const StringsElement& list, size_t first, size_t step, TDImpPtr type, Give give)
        : m_list(list), m_at(first), m_step(step), m_type(std::move(type)), m_give(std::move(give)) {}
    MgErr Convert(void* data) override {
        // Each call takes the next element, so members must come in the order of the file.
        // Collection has checked the number of elements, which keeps the index in range.
        const StringsElement& element = m_list.children[std::exchange(m_at, m_at + m_step)];
        try {
            m_give(element, {m_type, data});
            return kErrNone;
        } catch (const StringsFailure& thrown) {
            // Transform reports errors as a MgErr, so the exception waits here until Collection
            // throws it again. The code that is returned only makes Transform stop.
            failure = thrown;
            return kErrGeneric;
        }
    }
    std::optional<StringsFailure> failure;

private:
    const StringsElement& m_list;
    size_t m_at;
    const size_t m_step;
    const TDImpPtr m_type;
    const Give m_give;
};
template <class C, class Transform>
void ChangeMembers(const StringsElement& element, C** collection, const Transform& transform) {
    // All changes are made in a copy. A failure, or two members that have become equal, leaves the
    // real value as it was.
    const std::unique_ptr<C> copy((*collection)->Clone());
    bool collided = false;
    if (!copy || transform(*copy, &collided)) element.Fail(kChangeFailed);
    if (collided) element.Fail(element.tag == "SET" ? kSameMember : kSameKey);
    if ((*collection)->Assign(*copy)) element.Fail(kChangeFailed);
}
bool Import::Collection(const StringsElement& element, const QXDataPtr& value) {
    bool changed = false;
    const bool isMap = value.type.IsMapCollection();
    const auto give = [&](const StringsElement& from, const QXDataPtr& to) { changed |= Value(from, to); };
    auto* const collection = *static_cast<GCollection**>(value.data);
    // A collection that was never made counts as empty and fits an element with nElems 0 and no
    // children. A map has two children for each entry: 3 entries need nElems 3 and 6 children.
    const uint64_t size = collection ? collection->Size() : 0;
    if (uint64_t(element.Number("nElems")) != size || element.children.size() != size * (isMap ? 2 : 1))
        element.Fail(kOtherValue);
    if (!size) return false;
    if (isMap) {
        MemberImport keys(element, 0, 2, GetEltTDR(value.type, 0), give);
        MemberImport values(element, 1, 2, GetEltTDR(value.type, 1), give);
        ChangeMembers(element, static_cast<GMap**>(value.data), [&](GMap& map, bool* collided) {
            const MgErr err = map.Transform(&keys, &values, collided);
            // Thrown before err is looked at, which would only say that something failed, not
            // which element or why.
            if (keys.failure) throw *keys.failure;
            if (values.failure) throw *values.failure;
            return err;
        });
    } else {
        MemberImport members(element, 0, 1, GetEltTDRFromContainer(value.type), give);
        ChangeMembers(element, static_cast<GSet**>(value.data), [&](GSet& set, bool* collided) {
            const MgErr err = set.Transform(members, collided);
            if (members.failure) throw *members.failure;
            return err;
        });
    }
    return changed;
}

bool Import::Value(const StringsElement& element, QXDataPtr value) {
    bool changed = false;
    // For arrays and clusters: the number in the attribute, that of the children and that of the
    // value must agree, as the children are matched by position.
    const auto members = [&](int32_t count) {
        if (element.Number("nElems") != count || int32_t(element.children.size()) != count) element.Fail(kOtherValue);
        for (int32_t i = 0; i < count; i++) changed |= Value(element.children[size_t(i)], value.Element(i));
    };
    std::string old;
    // Stands where a value has no text. It keeps the positions of the members after it right.
    if (element.tag == "NON_STRING") return false;
    if ((element.tag == "SET" && value.type.IsSetCollection()) ||
        (element.tag == "MAP" && value.type.IsMapCollection()))
        return Collection(element, value);
    if (element.tag == "STRING" && value.type.IsString()) {
        if (value.GetString(&old) || old == element.text) return false;
        // Called just before the value changes and only if it does, so equal texts cause no
        // backup. Members of a set or a map are changed in a copy, so the backup still finds the
        // old collection.
        BeforeDefaultChanges(element);
        if (value.SetString(element.text)) element.Fail(kChangeFailed);
        return true;
    }
    if (element.tag == "PATH" && value.type.IsPath()) {
        const PathRef path = ReadStringsPath(element);
        auto* const to = static_cast<Path*>(value.data);
        // An unset path always counts as different and is set.
        if (*to && PathRef(*to).Compare(path, PathRef::kExact)) return false;
        BeforeDefaultChanges(element);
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
    // Values shown in an array or a reference have no default value of their own.
    if (!ObjIsKindOf(FindDCOOwner(control), kFPDCOClass) || FindOwningArray(control) || FindOwningRefNum(control))
        return;
    const QXDataPtr value{ObjGetTDR(control), control->owner->DataPtr(control, kDataDefault)};
    if (!value.data || !value.type) element.Fail(kHasNoData);
    // From here on, BeforeDefaultChanges backs up this control.
    m_default = control;
    bool changed = false;
    for (const StringsElement& one : element.children) {
        if (one.tag == "SAME_AS_LABEL") {
            // The file says that the default is the control's name instead of repeating it, so the
            // name is taken from the control itself.
            std::string old;
            const std::string name = DDOName(control);
            if (value.GetString(&old) || old == name) continue;
            BeforeDefaultChanges(one);
            if (QXDataPtr(value).SetString(name)) one.Fail(kChangeFailed);
            changed = true;
        } else if (AsTable(control) && one.tag == "STRING") {
            // The cells of a table are read together below, because empty ones have no element and
            // a single element doesn't tell its place.
            break;  // the cells in order: those that aren't empty have a text
        } else {
            changed |= Value(one, value);
        }
    }
    if (AsTable(control) && value.type.IsArray()) {
        // All cells in one row of strings, in the order of the array. Strings works on this copy,
        // so a wrong count shows before a cell is changed.
        std::vector<std::string> cells(size_t(std::max<int64_t>(value.ArrayElementCount(), 0)));
        for (size_t i = 0; i < cells.size(); i++) value.Element(int32_t(i)).GetString(&cells[i]);
        if (Strings(&element, cells.size(), true, [&](size_t i) -> std::string& { return cells[i]; })) {
            BeforeDefaultChanges(element);
            for (size_t i = 0; i < cells.size(); i++)
                if (value.Element(int32_t(i)).SetString(cells[i])) element.Fail(kChangeFailed);
            changed = true;
        }
    }
    // Must be cleared before other values are read: Value also serves start paths, which would
    // otherwise back up this default.
    m_default = nullptr;
    if (!changed) return;
    hasChanged = true;
    SetHeapDocMod(control->heap, kDefaultValueChanged);
}

// "[row column]", then the font of that cell. The text behind a font is the next place.
void Import::CellFonts(const StringsElement& element, BaseTable* table) {
    // For "[0 1]", a font, "[2 3]" and another font, the first font goes to row 0, column 1. Its
    // own text then leads to row 2, column 3 for the second one.
    const std::string* place = &element.text;
    for (const StringsElement& font : element.children) {
        int32_t row = 0, column = 0, length = 0;
        // sscanf answers 2 even if the closing bracket is missing. But %n is reached only behind
        // the bracket, so a length of 0 shows that it wasn't there.
        if (sscanf(place->c_str(), " [%d %d]%n", &row, &column, &length) != 2 || !length) element.Fail(kBadSyntax);
        table->Cells().looks.SetFont({row, column}, ReadFont(font));
        place = &font.text;
    }
    table->FitAllRows();
    if (!element.children.empty()) Changed(table);
}

void Import::ScaleNames(const StringsElement& element, const std::vector<Scale*>& scales) {
    // Names are matched with scales by position. Fewer names than scales are fine, more are not.
    if (element.children.size() > scales.size()) element.Fail(kOtherCount);
    for (size_t i = 0; i < element.children.size(); i++) {
        const std::string& text = element.children[i].text;
        ::Part* const part = FindPart(scales[i], kTextRingPart);
        auto* const name = ObjIsKindOf(part, kLabelClass) ? static_cast<Label*>(part) : nullptr;
        // A scale without a name label is passed over but still uses up its element, so the names
        // after it stay with their scales.
        if (!name || !name->textRec || LStrHandleToStdString(name->GetText()) == text) continue;
        Keeping(name, TextOf, SetTextOf, [&] {
            if (TSetText(name->textRec, reinterpret_cast<const uint8_t*>(text.data()), int32_t(text.size())))
                element.Fail(kChangeFailed);
        });
        // Only measures the text. FitText would stop at the scale anyway, and the next call aligns
        // the label.
        name->Size(nullptr, 0);
        ScaleHasNewName(scales[i]);
        Changed(name);
    }
}

// The texts of special kinds of controls.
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
            // An option that the file lacks, that the control doesn't have or that is equal
            // already is left alone, and the loop goes on with the next one.
            if (!text || !value.data || value.GetString(&old) || old == text->text) continue;
            const auto textOf = [option = option](const BasicObject* its) {
                // Looked up again for each call: the state may be restored later, when the
                // option's data may be somewhere else.
                const QXDataPtr from = static_cast<const StdPath*>(its)->BrowseOption(option);
                std::string now;
                return from.data && !from.GetString(&now) ? now : "";
            };
            const auto setText = [option = option](BasicObject* its, const std::string& to) {
                QXDataPtr value = static_cast<const StdPath*>(its)->BrowseOption(option);
                return value.data ? value.SetString(to) : MgErr{kErrBadArg};
            };
            Keeping(control, textOf, setText, [&] {
                if (setText(control, text->text)) text->Fail(kChangeFailed);
            });
            hasChanged = true;
        }
        const StringsElement* const start = element.Child("STRT_PTH");
        const StringsElement* const path = start ? start->Child("PATH") : nullptr;
        const QXDataPtr value = static_cast<const StdPath*>(control)->BrowseOption(StdPath::kStartPath);
        const auto startOf = [](const BasicObject* its) {
            // A missing path reads as a default ComparedPath, so that restoring it has something
            // to copy.
            const QXDataPtr from = static_cast<const StdPath*>(its)->BrowseOption(StdPath::kStartPath);
            const Path now = from.data ? *static_cast<Path*>(from.data) : nullptr;
            return now ? ComparedPath{PathRef(now)} : ComparedPath();
        };
        const auto setStart = [](BasicObject* its, const ComparedPath& to) {
            const QXDataPtr value = static_cast<const StdPath*>(its)->BrowseOption(StdPath::kStartPath);
            if (value.data) to.path.CopyToPath(static_cast<Path*>(value.data));
        };
        // Value compares, checks the type and copies. Since m_default is null here, the way back
        // comes from Keeping alone.
        if (path && value.data) Keeping(control, startOf, setStart, [&] { hasChanged |= Value(*path, value); });
    } else if (ObjIsKindOf(control, kGraphClass)) {
        auto* const graph = static_cast<StdGraph*>(control);
        if (!graph->graphData) element.Fail(kHasNoData);
        const GraphNames names(control);
        bool changed = false;
        // All three lists are changed within one Keeping, so they are restored together. The |=
        // calls Names for each list even after a change.
        Keeping(control, NamesOf, SetNames, [&] {
            changed |= Names(element.Child("PLOTS"), names.plots);
            changed |= Names(element.Child("CURSORS"), names.cursors);
            changed |= Names(element.Child("ANNOTATIONS"), names.annotations);
        });
        if (changed) {
            // After all names are set, as the legends copy them from the graph's data.
            LegendsFollowNames(graph);
            Changed(control);
        }
        std::vector<Scale*> scales;
        for (int32_t i = 0; i < ItemCount(graph->graphData->scales); i++) {
            // The order of the graph's own list decides which name belongs to which scale. Entries
            // without a scale object are left out, so they take no name from the file.
            const ScaleAttrEntry* const entry = ItemAt(graph->graphData->scales, i);
            if (Scale* const scale = FindScale(graph, entry->partID, entry->partOrder)) scales.push_back(scale);
        }
        if (const StringsElement* const list = element.Child("SCALE_NAMES")) ScaleNames(*list, scales);
    } else if (ObjIsKindOf(control, kTabControlClass)) {
        const StringsElement* const font = element.Child("PAGE_CAP_FONT");
        ::Part* const caption = FindPart(static_cast<const TabControl*>(control)->Selector(), kTabCaptionPart);
        if (font && !font->children.empty() && ObjIsKindOf(caption, kLabelClass)) {
            TextRecord* const text = static_cast<Label*>(caption)->textRec;
            if (text && Keeping(caption, TextOf, SetTextOf,
                                [&] { RunFont().Apply(font->children[0], text, 0, (*TGetText(text))->cnt); })) {
                // The captions have another font now, so the selector is told before it is
                // redrawn.
                ObjMessage message{};
                oMessage(static_cast<TabControl*>(control)->Selector(), kFontsMessage, message);
                Changed(control);
            }
        }
        std::vector<PageInfo>& pages = static_cast<TabControl*>(control)->Pages();
        bool changed = false;
        // Captions are matched with pages by position. Pages beyond the end of the list keep their
        // captions.
        Keeping(control, CaptionsOf, SetCaptions, [&] {
            changed = Strings(element.Child("PAGE_CAPTIONS"), pages.size(), false,
                              [&](size_t i) -> std::string& { return pages[i].caption; });
        });
        if (changed) Changed(control);
    } else if (BaseTable* const table = AsTable(control)) {
        const auto headers = [&](std::string_view tag, std::vector<std::string>& texts) {
            // Empty headers have no element in the file and are skipped, so a header keeps its
            // place even if those before it are empty.
            return Strings(element.Child(tag), texts.size(), true, [&](size_t i) -> std::string& { return texts[i]; });
        };
        const StringsElement* const fonts = element.Child("CELL_FONTS");
        // Fonts of cells are kept apart from the headers, because they belong to the looks of the
        // table and not to its texts.
        if (fonts && !fonts->children.empty()) Keeping(control, LooksOf, SetLooks, [&] { CellFonts(*fonts, table); });
        bool changed = false;
        Keeping(control, HeadersOf, SetHeaders, [&] {
            changed |= headers("ROW_HEADER", table->Cells().rowHeaders);
            changed |= headers("COL_HEADER", table->Cells().columnHeaders);
        });
        if (changed) {
            table->FitAllRows();
            Changed(control);
        }
        const StringsElement* const items = element.Child("STRINGS");
        if (!items || !ObjIsKindOf(control, kListboxControlClass)) return;
        auto* const listbox = static_cast<Listbox*>(control);
        // A copy, so that a wrong tag or count leaves the listbox as it is. The finished texts
        // replace the items in one step.
        ItemTexts texts = listbox->Data().texts;
        const auto columnsOfItems = size_t(texts.Columns());
        const size_t count = size_t(texts.Rows()) * columnsOfItems;
        if (!Strings(items, count, true, [&](size_t i) -> std::string& {
                // Items are counted row by row: with 3 columns, number 7 is row 2, column 1.
                // Without columns the count is 0, and this is never reached.
                return texts.At(int32_t(i / columnsOfItems), int32_t(i % columnsOfItems));
            }))
            return;
        Keeping(listbox, ItemsOf, SetItems, [&] { listbox->ReplaceItems(std::move(texts)); });
        hasChanged = true;
        TellViewersOfTexts(*listbox);
    }
}

}  // namespace

// Answers whether anything has changed. A StringsFailure passes through to the caller, and changes
// made before it aren't taken back here.
bool ImportPanelStrings(ObjectHeap* panel, const StringsElement& content) {
    std::vector<BasicObject*> objects;
    PaneHWGetAllPanes panes;
    panes.Walk(panel);
    // The objects of all panes go into one list, pane after pane, so an element can find its
    // object in any of them.
    for (const Pane* const pane : panes.found) AddFromBack(pane->zPlaneList, &objects);
    Import import(panel);
    import.Objects(content, objects);
    return import.hasChanged;
}
