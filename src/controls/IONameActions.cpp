// The names that an I/O name control offers, and what the user does with them.
#include <algorithm>
#include <cctype>
#include <unordered_map>
#include <unordered_set>

#include "IO/Above.h"
#include "IO/TagService.h"
#include "QXManager/Colors.h"
#include "QXManager/TextRecord.h"
#include "controls/Array.h"
#include "controls/IOName.h"
#include "controls/NameDialogs.h"
#include "controls/Refnum.h"
#include "controls/TextBoxes.h"
#include "execsupp/TextResults.h"
#include "heapobjs/Above.h"
#include "heapobjs/DoitPaths.h"
#include "heapobjs/EventContexts.h"
#include "heapobjs/FindPart.h"
#include "heapobjs/HeapLoad.h"
#include "heapobjs/HeapObjSaveTable.h"
#include "heapobjs/LabelEditing.h"
#include "heapobjs/OHExtension.h"
#include "heapobjs/ObjWatcher.h"
#include "heapobjs/ObjectDrawing.h"
#include "heapobjs/ObjectQueries.h"
#include "heapobjs/ObjectState.h"
#include "mgcore/DataBuffers.h"
#include "mgcore/Endianizer.h"
#include "mgcore/MemoryManager.h"
#include "mgcore/ResFile.h"
#include "mgcore/ResourceManager.h"
#include "mgcore/StringUtils.h"
#include "objmgr/SessionKinds.h"
#include "panelmenus/AppMenus.h"
#include "panelmenus/ShortcutMenus.h"
#include "qxrt/ObjectReferences.h"
#include "tdcore/QXData.h"
#include "tdcore/QxVariant.h"
#include "tdcore/SharedTDs.h"
#include "tdcore/TDOMIdKinds.h"
#include "tdcore/TDOMIdRefnum.h"
#include "tdcore/TDRefnumImp.h"
#include "tdcore/TDTag.h"
#include "vi/VI.h"
#include "windows/EventQueue.h"
#include "windows/Input.h"

// These numbers arrive as the "id" of a provider's entry. There 0 marks a plain name that can be
// chosen, and -1 a separator; both are handled where entries are read, not here.
enum Command : int32_t {  // commands of the providers of names
    kBrowse = 2,
    kRefresh = 3,
    kFilter = 4,
    kAllowOthers = 5,
    kAllowOthers2 = 6,
    kAllowSeveral = 7,
};
enum Item : int32_t { kSeveralNames = 345, kUndefinedNames = 347, kFiltering = 562 };  // items of shortcut menus
// Browse and refresh have no item of their own and give 0, so callers must deal with them first.
// kAllowOthers and kAllowOthers2 share one item, which is why a chosen item can't tell them apart
// later.
static int32_t ItemOfCommand(uint32_t command) {                                       // 0: none
    return command == kFilter                                    ? int32_t{kFiltering}
           : command == kAllowSeveral                            ? int32_t{kSeveralNames}
           : command == kAllowOthers || command == kAllowOthers2 ? int32_t{kUndefinedNames}
                                                                 : 0;
}
// Browse and refresh take their text from the application's strings. The rest borrow the text of
// the menu item, parsed in place in the same Pascal string buffer before it is converted.
static std::string TextOfCommand(int32_t command) {
    if (command == kBrowse || command == kRefresh) return GetAppIndString(command == kBrowse ? 3322 : 3323, 1);
    uint8_t text[256];
    GetAppMenuItemName(ItemOfCommand(uint32_t(command)), text);
    ParseAppMenuItemText(text, text, nullptr);
    return PStrToStdString(text);
}

// The attributes come from the saved panel and from the type.

SaveLoadErr StdTag::LoadObjectData(HeapLoad& load, const SLTag& tag, const SaveField& field) {
    // Despite the tag's name, the saved number isn't an index but the ID of a "STR " resource that
    // holds the flattened attributes. Every other tag goes to the base class.
    if (tag.id != SaveTag("variantIndex")) return StdString::LoadObjectData(load, tag, field);
    int32_t resource = 0;
    UHandle flat = nullptr;
    if (SaveLoadErr err = load.reader.ReadInt32(&resource)) return err;
    // A control without such a resource, or whose resource can't be fetched, still loads without
    // an error; it just has no saved attributes.
    if (resource <= 0 || !load.resources || load.resources->GetHandle(FourCC("STR "), resource, &flat)) return {};
    const AutoDSHandle<> data(flat);
    MemInputBuf in(*flat, size_t(DSGetHandleSize(flat)));
    QXDataReader reader(&in, load.version, ContextOfVI(HeapGetVI(load.heap)), GetSwappingEndianizer(),
                        QXDataReader::kFromFile);
    QxVariant* variant = nullptr;
    if (!QxVariantReadFlattened(reader, &variant) && variant) SetTagVariant(*this, &variant);
    // This runs after a failed read too, which may have left a variant behind.
    QxVariantDestroy(variant);
    return {};
}
// The index is set to -1 before the release, so that a second call can't release it again. The
// answers must go as well, because they are kept by the control's address, which a later control
// may get.
MgErr StdTag::Dispose(int32_t mode) {
    if (variantIndex >= 0) ReleaseTagVariant(std::exchange(variantIndex, -1));
    ForgetAnswers();
    return StdString::Dispose(mode);
}
MgErr StdTag::CompleteCopy(BasicObject* source, int32_t mode) {
    TransferTagVariant(*static_cast<StdTag*>(source), *this);
    return StdString::CompleteCopy(source, mode);
}

// When the control sits in a refnum, the class of the names is part of the refnum's type, so that
// type counts and not the one of the text inside.
TDImpPtr StdTag::NamedType() {
    StdRefNum* const refnum = OwningRefnum();
    return ObjGetTDR(refnum ? static_cast<BasicObject*>(refnum) : this);
}

void StdTag::TakeAttributesFromType(const TDImpPtr& type) {
    // Each query comes through here, so the work is done once per type: the pointer of the last
    // type is remembered and merely compared. A control whose type is replaced gets the attributes
    // of the new one.
    if (m_attributesOf == type.Get()) return;
    m_attributesOf = type.Get();
    const TDRead<TDRCRefnumImp> session(type);
    // User data that the type carries goes into "tdData". For a session refnum it is read from the
    // refnum's implementation, for other types through TagUserData.
    if (const QxVariant* const data = session ? session->GetUserData() : TagUserData(type))
        SetTagVariantAttr(*this, "tdData", data);
    const TDOMIdImpPtr id = type.IsRefnum() ? GetOMIdPtr(type) : TDOMIdImpPtr();
    const char* const className = id ? IOClassName(id) : nullptr;
    // Tags of other kinds stop here with "tdData" alone; the class attributes below are set just
    // for these four, and just when the type names a class.
    const bool isNamed = tagType == kTagIVI || tagType == kTagVISA || tagType == kTagOfClass || tagType == kTagMotion;
    if (!className || !isNamed) return;
    AutoDSHandle<LStrHandle> name;
    if (CToLHStr(className, name.Var())) return;
    SetTagStringAttr(*this, "typeClass", name.Get());
    std::string shown;
    // VISA controls get a second attribute with the class name from the object manager. If that
    // can't be found, "typeClass" still stands on its own.
    if (tagType == kTagVISA && !OMGetClassName(id, &shown)) {
        name.Reset(StdStringToLStrHandle(shown));
        SetTagStringAttr(*this, "classString", name.Get());
    }
    constexpr uint32_t kWithInstruments = 0x2000;
    // The bit is passed as false for a class name that begins with "zd", in capitals or not, and
    // as true for all other IVI classes.
    if (tagType == kTagIVI) SetTagFilterBits(*this, kWithInstruments, !StrNCaseEqual(className, "zd", 2));
}

// Keeps what the query is about while providers answer: they may run programs that change the control.
struct StdTag::HeldQuery : NameQuery {
    // The order matters: the type's attributes are put into the control first, so that the variant
    // handed to m_held has them. tagClass stays empty for a tagType outside 1 to kTagKinds - 1,
    // and RequestNames then asks nobody.
    explicit HeldQuery(StdTag& control) {
        const TDImpPtr type = control.NamedType();
        control.TakeAttributesFromType(type);
        context = ContextOfVI(HeapGetVI(control.heap));
        if (control.tagType > 0 && control.tagType < int32_t{kTagKinds})
            tagClass = GetTagClass(uint32_t(control.tagType), type);
        TransferTagVariant(control, m_held);
        // The attributes are looked up through m_held and not through the control, whose own index
        // is released when it is disposed of. So the query outlives the control.
        if (m_held.variantIndex >= 0) attributes = GetTagVariant(m_held.variantIndex);
    }
    ~HeldQuery() {
        if (m_held.variantIndex >= 0) ReleaseTagVariant(m_held.variantIndex);
    }
    // A copy would release the same index a second time.
    HeldQuery(const HeldQuery&) = delete;
    HeldQuery& operator=(const HeldQuery&) = delete;

private:
    TagVariantUser m_held;
};
// The query can't be copied, yet it can be returned by value, since it is built directly in the
// caller's variable or argument. As an argument it lives until the call has ended.
StdTag::HeldQuery StdTag::Query() {
    return HeldQuery(*this);
}

// A reference to the control, for the providers of names.
namespace {
class ControlRefnum {
public:
    explicit ControlRefnum(StdTag* control) {
        StdRefNum* const refnum = control->OwningRefnum();
        // If no reference can be made, the value is 0. The providers then get 0, and the
        // destructor has nothing to release.
        if (GetObjRefnum(refnum ? static_cast<BasicObject*>(refnum) : control, 0, -1, 0, nullptr, &m_refnum))
            m_refnum = 0;
    }
    ~ControlRefnum() {
        if (m_refnum) QXObjRefRelease(m_refnum);
    }
    ControlRefnum(const ControlRefnum&) = delete;
    ControlRefnum& operator=(const ControlRefnum&) = delete;
    operator uint32_t() const { return m_refnum; }

private:
    uint32_t m_refnum = 0;
};
}  // namespace

// Names.

MgErr StdTag::RequestNames(bool onlyWhenNeeded) {
    // This is returned when no provider was asked, because there is nothing to ask about or the
    // list at hand is enough. Otherwise the caller gets the reply of the providers.
    constexpr int32_t kNothingAsked = 1;
    if (tagType == kTagVISA && !OwningRefnum()) return kNothingAsked;  // the control shows text, and no instrument
    const HeldQuery query = Query();
    if (!query.context || query.tagClass.empty()) return kNothingAsked;
    const bool searchesAgain = selLabFlags & kSearchesAgain;
    // A list that is already there satisfies a caller that passes true, unless a refresh is
    // pending in kSearchesAgain.
    if (onlyWhenNeeded && !searchesAgain && FindTagNames(query)) return kNothingAsked;
    // A pending refresh outranks changed attributes.
    const uint32_t mode = searchesAgain                        ? NameProvider::kSearchAgain
                          : refreshFilter & kAttributesChanged ? NameProvider::kAttributesAreNew
                                                               : NameProvider::kIfChanged;
    const ObjWatcher self(this);
    const MgErr reply = RequestTagNames(query, mode);
    // A provider may have disposed of the control, and then the flags below no longer exist.
    // Callers need an ObjWatcher of their own for the same reason.
    if (!self) return reply;
    // Both marks are cleared whatever the reply was, so that a failed refresh isn't repeated at
    // each later request.
    selLabFlags &= ~uint32_t{kSearchesAgain};
    refreshFilter = 0;
    return reply;
}

void StdTag::WaitForNames() {
    WaitForTagNames(Query());
}

// Calls visit with each entry: its name, its command, its flags and its value.
template <class Visit>
static void ForEachName(const NameQuery& query, Visit visit) {
    // The shared pointer and the lock are held until the last visit has returned. Without a list
    // there are no visits at all.
    const std::shared_ptr<LockedTagNames> shared = FindTagNames(query);
    if (!shared) return;
    AutoLockedTagNames locked(shared);
    const TagNames* const names = locked.Access();
    // A missing entry or attribute reads as 0, so an entry that has nothing but a name counts as a
    // plain, enabled name.
    const auto get = [](const QxVariant* entry, const char* name) {
        uint32_t value = 0;
        if (entry && entry->HasAttribute(name)) entry->GetAttribute(name, &value, GetUInt32TDR());
        return value;
    };
    for (int32_t i = 0; i < names->Count(); i++) {
        const QxVariant* const entry = (*names->attributes)->elt[i];
        AutoDSHandle<LStrHandle> text;
        if (entry && entry->HasAttribute("n")) entry->GetAttribute("n", text.Var(), GetStringTDR());
        // The name is a view into a handle that is freed at the end of this round, so a visitor
        // that wants to keep it must copy it. Returning false ends the loop.
        if (!visit(TextOf(text.Get()), int32_t(get(entry, "id")), get(entry, "f"), get(entry, "g"))) return;
    }
}

static bool IsListedName(const NameQuery& query, std::string_view text, bool inAnyCase) {
    bool isListed = false;
    ForEachName(query, [&](std::string_view name, int32_t command, uint32_t, uint32_t) {
        const bool isIt = inAnyCase ? BytesCaseEqual(name.data(), name.size(), text.data(), text.size()) : name == text;
        // Entries with a command don't count as names, even if the user types exactly their text.
        // The visit stops at the first match.
        isListed = !command && isIt;
        return !isListed;
    });
    return isListed;
}

// Signs, blanks and the empty text don't pass, so a caller has to trim first.
static bool IsNumber(std::string_view text) {
    return !text.empty() && std::all_of(text.begin(), text.end(), [](char c) { return c >= '0' && c <= '9'; });
}

// At how many places the control shows a name: as an array's element at several.
static size_t CellsOf(const BasicObject& control) {
    size_t cells = 1;
    // Arrays may be nested, so the cells of each one on the way up are multiplied. A lastCell of v
    // = 1 and h = 3 stands for 2 * 4 = 8 cells, as it counts from 0.
    for (const BasicObject* at = control.owner; at; at = at->owner) {
        if (!ObjIsKindOf(at, kArrayClass)) continue;
        const Point last = static_cast<const IndexArray*>(at)->lastCell;
        cells *= size_t(last.v + 1) * size_t(last.h + 1);
    }
    return cells;
}

// Hashes of the names that the controls show, and have asked about.
static std::unordered_map<StdTag*, std::unordered_set<size_t>>& AskedAbout() {
    // The map is never deleted, so a control that goes while the program ends can still erase its
    // entry.
    static auto* const all = new std::unordered_map<StdTag*, std::unordered_set<size_t>>;
    return *all;
}
// Without its entry the control takes the next name it checks for a new one, and asks the
// providers again even if a list is there.
void StdTag::ForgetAnswers() {
    AskedAbout().erase(this);
}
void ShowWhichNamesAreKnown() {
    for (const auto& [control, names] : AskedAbout()) {
        // An element of an array is drawn at several places, so the whole array is updated instead
        // of it.
        BasicObject* const array = FindOwningArray(control);
        oUpdate(array ? array : control, 0);
    }
}

// "dev1:3, dev5": names, and after one that ends with a number another number may stand for a range.
bool StdTag::IsKnownName(std::string_view text) {
    const ObjWatcher self(this);
    // An instrument may have come meanwhile. But when the same names are drawn again, nobody is asked: drivers may be
    // slow.
    const size_t name = std::hash<std::string_view>()(text);
    std::unordered_set<size_t>& asked = AskedAbout()[this];
    const bool isDrawnAgain = asked.contains(name);
    // A control outside arrays has one cell, so a second name drops the first. In an array with 8
    // cells, up to 8 names are kept, and redrawing them asks nobody again.
    if (!isDrawnAgain && asked.size() >= CellsOf(*this)) asked.clear();  // others are shown now
    asked.insert(name);
    // A new name asks even when a list is there; a name drawn again asks just when there is none.
    // "asked" mustn't be used from here on, since the entry goes with the control.
    RequestNames(isDrawnAgain);
    if (!self) return false;
    // The query is made after the request, because a provider's program may have changed the
    // control's attributes.
    const HeldQuery query = Query();
    // A refnum has the capitals with which a program has first named it.
    const bool inAnyCase = OwningRefnum() && tagType != kTagIVI;
    // Without a list the whole text is one name, and colons and commas are part of it.
    if (!(selLabFlags & kHoldsList)) return !text.empty() && IsListedName(query, text, inAnyCase);
    constexpr std::string_view kBlanks = " \t\n\r\b\f";
    if (text.find_first_not_of(kBlanks) == std::string_view::npos) return false;
    bool endedWithDigit = false;
    // With ranges, "dev1:3, dev5" goes like this: "dev1" is listed and ends with a digit, so "3"
    // passes without being looked up. " dev5" is trimmed, is no number, and must be listed itself.
    for (;;) {
        const size_t end = std::min(text.find_first_of(":,"), text.size());
        // A blank behind the digit means that no range follows.
        const bool endsWithDigit = end && isdigit(uint8_t(text[end - 1]));
        std::string token(text.substr(0, end));
        StdStringTrim(&token, " ", kTrimBoth);
        const bool isRange = selLabFlags & kHasRanges && endedWithDigit && IsNumber(token);
        // An empty place between separators fails the whole text, and so does a separator at the
        // end, as in "dev1,".
        if (token.empty() || (!isRange && !IsListedName(query, token, inAnyCase))) return false;
        endedWithDigit = endsWithDigit;
        if (end == text.size()) return true;
        text.remove_prefix(end + 1);
    }
}

std::vector<StdTag::NameEntry> StdTag::GetNameEntries() {
    enum Flags : uint32_t { kDisabled = 1, kWhileRunning = 0x10000, kWhileEdited = 0x20000 };
    std::vector<NameEntry> items;
    const VirtualInstrument* const vi = HeapGetVI(heap);
    // The low four bits of the execution state tell whether the VI runs, from 2 on. Without a VI,
    // the control counts as being edited.
    const uint32_t mode = vi && (vi->GetExecState() & 0xF) >= 2 ? kWhileRunning : kWhileEdited;
    ForEachName(Query(), [&](std::string_view name, int32_t command, uint32_t flags, uint32_t value) {
        // An entry with neither mode flag is shown in both modes, one with a single flag just in
        // that mode.
        if (flags & (kWhileRunning | kWhileEdited) && !(flags & mode)) return true;
        if (name.empty() && command == -1) {
            items.push_back({{"-", true}});
        } else if (name.empty()) {
            const std::string shown = TextOfCommand(command);
            // An entry without a name shows the text of its command. Where that is empty too, the
            // item is disabled, so that nobody can choose a blank line.
            items.push_back({{shown, (flags & kDisabled) != 0 || shown.empty(), command}, value});
        } else {
            items.push_back({{std::string(name), (flags & kDisabled) != 0 || name == "-", command}, value});
        }
        return true;
    });
    return items;
}
std::vector<TextItem> StdTag::GetNameItems() {
    const std::vector<NameEntry> entries = GetNameEntries();
    // Each entry is cut down to its TextItem part, and the provider's value is dropped.
    return {entries.begin(), entries.end()};
}

// Asks for the names when nobody has yet, and makes one grey that is none of them, unless others are allowed.
void StdTag::GreyUnknownName() {
    Label* const text = TextPart();
    if (!text || !tagType || (tagType == kTagVISA && !OwningRefnum())) return;
    const std::string shown(TextOf(text->GetText()));  // a copy: the providers may change the control's text
    // Nothing is greyed here, as any text will do. Still, a control that the user can change gets
    // its names requested while it is drawn.
    if (shown.empty() || selLabFlags & kAllowsOtherNames) {
        if (!(objFlags & kObjIndicator)) RequestNames(true);  // now, since the user's first click needs them at once
        return;
    }
    const ObjWatcher self(this);
    // The order of the tests counts: IsKnownName may run programs, so the control must be proved
    // to exist before its text part is compared. A replaced or hidden text isn't painted on.
    if (IsKnownName(shown) || !self || text != TextPart() || ObjIsHidden(this, true)) return;
    uint32_t color = 0, background = kNoColor;
    if (text->textRec) TGetFontAndColor(text->textRec, &color, &background);
    Rect inside = text->bounds;
    DInsetRect(&inside, 1, 1);
    PaintRectOrGreyOut(inside, background == kNoColor ? GetObjCanvasColor(this, kCanvasColor) : background, true);
}
void AskForNamesAgain(ObjectHeap* panel) {
    // This neither asks nor redraws; the next check of each control's name does the asking. The
    // test for the exact class is what makes the cast valid.
    BroadcastCall(panel, [](BasicObject* object) {
        if (ObjClassId(object) == kTagClass) static_cast<StdTag*>(object)->ForgetAnswers();
    });
}
void StdTag::Draw(void* data, int32_t mode) {
    // The text is drawn first, since the grey goes over it. GreyUnknownName comes last because the
    // control may be gone when it returns.
    StdString::Draw(data, mode);
    GreyUnknownName();
}

// Choosing.

// In a list the chosen name replaces the one at the caret. end: where it ends.
static std::string ReplaceToken(Label& label, const std::string& name, size_t* end) {
    const std::string text(TextOf(label.GetText()));
    // Without an active text record, the caret counts as being at the end, so the last name is
    // replaced.
    int32_t start = int32_t(text.size()), unused = start;
    if (label.textRec) TGetSelection(label.textRec, &start, &unused);
    const auto from = std::clamp<size_t>(size_t(std::max(start, 0)), 0, text.size());
    // The search begins before the caret, so a caret right in front of a comma means the name to
    // its left. At 0 there is no search, as from - 1 would wrap round and look through the whole
    // text.
    const size_t before = from ? text.find_last_of(":,", from - 1) : std::string::npos;
    size_t first = before == std::string::npos ? 0 : before + 1;
    // With "dev1, dev5", the caret at 8 and "dev7" chosen, the comma is at 4, the blank is skipped
    // and the name starts at 6. The result is "dev1, dev7" with *end = 10.
    const size_t last = std::min(text.find_first_of(":,", from), text.size());
    while (first < last && text[first] == ' ') first++;
    *end = first + name.size();
    return text.substr(0, first) + name + text.substr(last);
}

// Tells the providers of names which one the control has now.
void StdTag::TellChange(const std::string& from, const std::string& to) {
    enum : int32_t { kNameChanged = 1 };
    QxVariant* answer = nullptr;
    QxVariant change;
    const AutoDSHandle<LStrHandle> before(StdStringToLStrHandle(from)), after(StdStringToLStrHandle(to));
    const LStrHandle texts[] = {before.Get(), after.Get()};
    change.SetAttribute("oldValue", &texts[0], GetStringTDR());
    change.SetAttribute("newValue", &texts[1], GetStringTDR());
    // The query and the reference are temporaries that last until the call returns, even if the
    // control goes meanwhile. The answer isn't looked at, but has to be destroyed.
    DoNameAction(Query(), ControlRefnum(this), kNameChanged, &change, &answer);
    QxVariantDestroy(answer);
}

uint32_t StdTag::TakeName(const std::string& name) {
    const bool isInList = TextPart() && selLabFlags & kHoldsList;
    size_t end = name.size();
    const ObjWatcher self(this);
    const uint32_t reply = TakeText(isInList ? ReplaceToken(*TextPart(), name, &end) : name);
    // In a list the caret is put behind the inserted name, ready for the next separator. A single
    // name is selected as a whole, from 0 to its end.
    if (self && TextPart()) SelectChosenText(TextPart(), isInList ? int32_t(end) : 0, int32_t(end));
    return reply;
}
uint32_t StdTag::TakeText(const std::string& whole) {
    Label* const label = TextPart();
    if (!label) return kReplyFailed;
    const ObjWatcher self(this);
    // The providers hear of the change before it is stored, while the label still has the old
    // text. If their programs remove the control or its label, nothing is stored and the reply is
    // 0.
    TellChange(std::string(TextOf(label->GetText())), whole);
    if (!self || label != TextPart()) return 0;
    if (StoreTyped(reinterpret_cast<const uint8_t*>(whole.data()), int32_t(whole.size()))) return kReplyFailed;
    SetTextHasChanged(label, false);
    StdRefNum* const refnum = OwningRefnum();
    const void* const value = refnum ? nullptr : owner->DataPtr(this, kDataWritten);
    return kReplyValueChanged | (refnum ? DisplayVal(nullptr, value, 0) : DisplayObjNow(this, nullptr, value, 0));
}

uint32_t StdTag::DoCommand(int32_t command) {
    const ObjWatcher self(this);
    const std::string text(TextPart() ? TextOf(TextPart()->GetText()) : "");
    AutoDSHandle<LStrHandle> shown(StdStringToLStrHandle(text));
    const VirtualInstrument* const vi = HeapGetVI(heap);
    // The providers come first. When they have handled the command, or the control has gone, the
    // standard handling below is skipped.
    if (HandleNameMenuItem(Query(), ControlRefnum(this), shown.Get(), command, vi && (vi->GetExecState() & 0xF) >= 2) ||
        !self)
        return 0;
    if (command == kRefresh) {
        // The flag makes RequestNames search again instead of being content with its list, and is
        // cleared there once the providers have replied.
        selLabFlags |= kSearchesAgain;
        RequestNames(false);
        if (self) oUpdate(this, 0);
        return 0;
    }
    if (command == kBrowse) {
        BrowseNames(ControlRefnum(this), tagType, Query().tagClass);
        return 0;
    }
    if (command == kFilter) {
        if (tagType == kTagVISA)
            FilterNames(ControlRefnum(this));
        else
            DbgMsg(kDWarnInternal) << "miFilteringDotDotDot on unsupported tag type!!!";
        return 0;
    }
    const uint32_t option = command == kAllowSeveral                              ? uint32_t{kHoldsList}
                            : command == kAllowOthers || command == kAllowOthers2 ? uint32_t{kAllowsOtherNames}
                                                                                  : 0;
    if (!option) return 0;
    // The same command turns the option on and off. It changes which names are accepted, but not
    // the value, hence the reply.
    selLabFlags ^= option;
    oUpdate(this, 0);
    return kReplyLookChanged;
}

uint32_t StdTag::OpenMenu(int32_t menu, Point where) {
    Label* const text = TextPart();
    if (menu != kItemsMenu || !text) return StdString::OpenMenu(menu, where);
    const ObjWatcher self(this);
    RequestNames(false);  // the providers may run programs before they answer
    if (!self || text != TextPart()) return 0;
    const std::vector<TextItem> items = GetNameItems();
    const int32_t current = FindTextItem(items, TextOf(text->GetText()), 0, 0);
    // The items are copies, so they can still be used after the menu, when the control may have
    // changed. The control itself is checked again before its methods are called.
    const int32_t chosen = items.empty() ? -1 : DoSelLabelMenu(text, items, current, selLabFlags & kHoldsList);
    if (!self || chosen < 0) return 0;
    const TextItem& item = items[size_t(chosen)];
    return item.command ? DoCommand(item.command) : item.IsChoice() ? TakeName(item.name) : 0;
}

// Goes to the next name, or to the previous one.
uint32_t StdTag::Step(int32_t by) {
    Label* const text = TextPart();
    const ObjWatcher self(this);
    if (text) RequestNames(true);
    // A step of 0 does no more than request the names. In a list no step is made, as it would be
    // unclear which name to move from.
    if (!by || !self || !text || text != TextPart() || selLabFlags & kHoldsList) return 0;
    std::vector<TextItem> names = GetNameItems();
    std::erase_if(names, [](const TextItem& item) { return item.command || !item.IsChoice(); });
    if (names.empty()) return 0;
    std::string_view shown = TextOf(text->GetText());
    // In a refnum the shown text may differ from the list in its capitals. The listed spelling is
    // taken instead, because the search that follows matches case.
    const int32_t listed = OwningRefnum() ? FindTextItem(names, shown, 0, 0) : -1;
    if (listed >= 0) shown = names[size_t(listed)].name;
    const int32_t current = FindTextItemByPrefix(names, shown, 0, kMatchesCase).index;
    // There is no wrapping: with three names, a step up from the last gives 3, which is clamped to
    // 2, the same name, and nothing is stored. A text that isn't found leads to the first name.
    const int32_t next = std::clamp(current < 0 ? 0 : current + by, 0, int32_t(names.size()) - 1);
    return names[size_t(next)].name == shown ? 0 : TakeName(names[size_t(next)].name);
}

uint32_t StdTag::Mouse(const ToolRecord& tool, DoitStep at, ActionRecord& record) {
    const uint32_t action = StdString::Mouse(tool, at, record);
    // A hit test just asks what is under the mouse, so it must return before EndAtControl.
    if (tool.kind == kHitTestTool) return action;
    const bool isOnButton = action == kTrackAction && record.partID == kDropDownPart;
    if (!isOnButton && action != kWheelAction) return action;
    EndAtControl(at, this);
    if (action == kWheelAction) return action;
    // A press on the drop-down button becomes a pop-up click for kItemsMenu, the menu that
    // OpenMenu fills with names.
    record.popUp.menuID = kItemsMenu;
    return kPopUpClickAction;
}

// Whether the key types a separator between names. It can't be typed where there is only one name.
static bool SeparatesNames(const WEvent& event, bool hasRanges) {
    const uint32_t character = IsKey(event) && event.input.virtualKey == vkAscii ? event.input.character : 0;
    return character == ',' || (character == ':' && hasRanges);
}
uint32_t StdTag::Doit(DoitStep at, uint32_t action, ActionRecord& record) {
    const bool isSingle = !(selLabFlags & (kHoldsList | kTakesAnySign));
    // The separator is swallowed: the key is reported as handled and never reaches the text.
    if (action == kEventAction && isSingle && SeparatesNames(record.event, selLabFlags & kHasRanges))
        return kReplyTrackOn;
    return DoitWithList(at, action, record);
}
// Completes the typed name, in a list the last one. The end of a range of numbers isn't completed.
void StdTag::CompleteTyped() {
    const std::string text(TextPart() ? TextOf(TextPart()->GetText()) : std::string_view());
    const size_t separator = selLabFlags & kHoldsList ? text.find_last_of(",:") : std::string::npos;
    size_t from = 0;
    if (separator != std::string::npos) {
        constexpr const char* kDigits = "0123456789";
        from = StartOfLastName(text);
        // In "dev1:3" the colon follows a digit and just digits come after it, so "3" is the end
        // of a range and stays as typed. "dev1:d" is completed. Testing separator first keeps the
        // index from falling below 0.
        const bool isRange = selLabFlags & kHasRanges && text[separator] == ':' && separator &&
                             std::isdigit(uint8_t(text[separator - 1]));
        if (from == text.size() || (isRange && text.find_first_not_of(kDigits, from) == std::string::npos))
            return;
    }
    const ObjWatcher self(this);
    RequestNames(true);
    if (!self || !TextPart()) return;
    std::vector<TextItem> items = GetNameItems();
    std::erase_if(items, [](const TextItem& item) { return item.command || !item.IsChoice(); });
    if (!items.empty()) CompleteSelLabel(TextPart(), items, -1, selLabFlags | kTakesOtherTexts, from);
}

// The shortcut menu has items that the providers of names add. Their own commands come with a text, the others have
// that of the engine's item.
uint32_t StdTag::MenuOptions(const ActionRecord& record) const {
    return NameProvider::kMenuOfPanel |
           (record.popUp.phase == kBuildMenuForRunning ? uint32_t{NameProvider::kMenuOnceMore} : 0) |
           (objFlags & kObjIndicator ? uint32_t{NameProvider::kMenuOfIndicator} : 0);
}
uint32_t StdTag::InternalPopUp(ActionRecord& record) {
    // The top bit makes the item number negative, which keeps it apart from the engine's items.
    // Command 9 is added as 0x80000009, and subtracting kOwnItems from the chosen item gives 9
    // again.
    constexpr uint32_t kOwnItems = 0x80000000;  // plus the provider's command
    enum Flags : uint32_t { kDisabled = 1, kChecked = 2 };
    record.popUp.section++;
    // The method serves two phases: either it adds items to a menu being built, or it carries out
    // the item that was chosen.
    if (!BuildsShortcutMenu(record)) {
        const int32_t chosen = ChosenShortcutItem(record);
        return chosen < 0                  ? DoCommand(int32_t(uint32_t(chosen) - kOwnItems))
               : chosen == kSeveralNames   ? DoCommand(kAllowSeveral)
               : chosen == kUndefinedNames ? DoCommand(kAllowOthers)
               : chosen == kFiltering      ? DoCommand(kFilter)
                                           : 0;
    }
    VariantArrayHandle items = nullptr;
    const uint32_t options = selLabFlags;  // the control may go while others answer
    const MgErr err = GetNameMenuItems(Query(), ControlRefnum(this), MenuOptions(record), &items);
    for (int32_t i = 0; !err && items && i < (*items)->cnt; i++) {
        uint32_t command = 0, flags = 0;
        AutoDSHandle<LStrHandle> text;
        QxVariantCStrGetUI32Attr(&(*items)->elt[i], "id", &command);
        QxVariantCStrGetUI32Attr(&(*items)->elt[i], "f", &flags);
        QxVariantCStrGetStringAttr(&(*items)->elt[i], "n", text.Var());
        const int32_t item = ItemOfCommand(command);
        const uint32_t option = item == kSeveralNames     ? uint32_t{kHoldsList}
                                : item == kUndefinedNames ? uint32_t{kAllowsOtherNames}
                                                          : 0;
        // For the two options the check mark shows the control's own state, and the provider's
        // flag is ignored.
        const bool isEnabled = !(flags & kDisabled), isChecked = option ? (options & option) != 0 : flags & kChecked;
        if (int32_t(command) == -1) {
            AddShortcutSeparator(record);
        } else if (command && command < kOwnItems && !TextOf(text.Get()).empty()) {
            const std::string name(TextOf(text.Get()));
            AddOwnShortcutItem(record, name, kOwnItems | command, isEnabled, isChecked);
        } else if (item) {
            AddShortcutItem(record, item, isEnabled, isChecked);
        }
    }
    // The array is emptied on the error path too, as some elements may have been added by then.
    VariantArraySetSize(&items, 0);
    return 0;
}
