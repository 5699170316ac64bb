/*
 * Lets modules read and change a project document and its elements through interfaces. A document
 * face leads to element faces, these lead on to relatives, lists, property bags and back to the
 * document, and each face shares ownership of what it wraps. GiveElement makes a new face whenever
 * an element is handed out, so two faces may stand for one element, and comparing face pointers
 * doesn't tell whether the elements are the same. Calls that may throw mostly run through Try,
 * which turns exceptions into result codes. Changes go straight to the document's own objects, so
 * other faces of the same element see them at once.
 */
#include "project/ProjectDataFace.h"

#include "libraries/Above.h"
#include "libraries/ItemTypeNames.h"
#include "libraries/ProjectData.h"
#include "libraries/ProjectXMLFormat.h"
#include "mgcore/QXExcept.h"
#include "project/ComObject.h"
#include "project/Project.h"
#include "project/ProjectItemPropertyBag.h"
#include "project/ProjectItemWrapper.h"
#include "project/ProjectModel.h"
#include "project/ProjectTexts.h"
#include "tdcore/QXData.h"
#include "wuq_shared/InterfaceRef.h"

namespace {

// A positive result, which COM counts as success: there was nothing to give, or the answer is no.
constexpr HResult kHResultNothing = 1;
using Document = std::shared_ptr<CProjectData>;
using Element = CProjectDataItem::Ref;

// Checks the one pointer that a call can't do without, then runs work. Any exception comes out as
// kHResultNoMemory, whatever its cause; otherwise the caller gets the result of work unchanged.
template <class Work>
HResult Try(const void* needed, Work work) {
    if (!needed) return kHResultNullPointer;
    HResult result = kHResultOK;
    return TryMgErr([&] { result = work(); }) ? kHResultNoMemory : result;
}
// For plain values, which can't throw while they are copied; it needs just the check for null.
template <class Value>
HResult Give(Value value, Value* out) {
    if (!out) return kHResultNullPointer;
    *out = value;
    return kHResultOK;
}
// No is 1 and not an error, so callers must compare with kHResultOK; a test for failure would take
// both answers for yes.
constexpr HResult YesOrNothing(bool is) {
    return is ? kHResultOK : kHResultNothing;
}
// Declared ahead because lists make element faces and element faces make lists. The last argument
// is the result when there is no element.
HResult GiveElement(const Document& document, const Element& element, IqxProjectDataItem** out,
                    HResult without = kHResultNothing);

// A snapshot: the faces are made once, in the constructor, so elements added or removed later
// don't change the count or the order. The faces still show the live elements.
class ElementList : public OneFace<IqxProjectDataItemList, kIUnknownId> {
public:
    ElementList(const Document& document, const std::vector<Element>& elements) {
        for (const Element& one : elements) {
            m_faces.emplace_back();
            GiveElement(document, one, m_faces.back().Var());
        }
    }
    HResult GetCount(uint64_t* out) override { return Give(uint64_t{m_faces.size()}, out); }
    // The caller gets a reference of its own and must release it; PeekItem leaves the count alone.
    HResult GetItem(int64_t index, IqxProjectDataItem** out) override {
        const HResult result = PeekItem(index, out);
        if (!result) (*out)->AddRef();
        return result;
    }
    // Lends the face without a reference, so it is sure to last just as long as the list does.
    // With three faces, the indexes 0 to 2 are good, while -1 and 3 give kHResultBadArg.
    HResult PeekItem(int64_t index, IqxProjectDataItem** out) override {
        if (!out) return kHResultNullPointer;
        if (index < 0 || static_cast<size_t>(index) >= m_faces.size()) return kHResultBadArg;
        return Give(m_faces[static_cast<size_t>(index)].Get(), out);
    }

private:
    std::vector<InterfaceRef<IqxProjectDataItem>> m_faces;
};

// One element as modules see it. It also answers to the ids of property bags, though the bag is a
// separate object.
class ElementFace : public IqxProjectDataItem {
public:
    static const InterfaceMapEntry* GetInterfaceMap() {
        // Runs when a module asks for one of the four bag ids. The bag is fetched at that moment
        // through GiveBag, so which kind it is depends on whether an open project has an item for
        // the element just then.
        const InterfaceQuery bag = [](void* object, const InterfaceId& id, void** out, uintptr_t) {
            InterfaceRef<IqxProjectPropertyBag> its;
            const HResult result = static_cast<const ElementFace*>(object)->GiveBag(its.Var());
            // The local reference is dropped on return. What the module keeps is the reference
            // that this query adds, for the id it asked for.
            return result ? result : its->QueryInterface(id, out);
        };
        static const InterfaceMapEntry map[] = {
            {&kIqxProjectDataItem6Id, 0, kMapSimple}, {&kIqxProjectPropertyBagId, 0, bag},
            {&kIqxProjectPropertyBag2Id, 0, bag},     {&kIqxProjectPropertyBag3Id, 0, bag},
            {&kIqxPropertyBagMutableId, 0, bag},      kNoMoreFaces};
        return map;
    }
    ElementFace(Document document, Element element) : m_document(std::move(document)), m_element(std::move(element)) {}

    HResult GetKind(uint32_t* out) override { return Give(uint32_t{m_element->GetKind()}, out); }
    HResult GetItemPath(wchar_t** out) override {
        return Try(out, [&] { return GiveWideStr(m_element->GetItemPath(), out); });
    }
    // Writes just into a pointer that is null, so a string the caller already holds is never
    // overwritten and lost; in that case the result is kHResultBadArg.
    HResult GetItemPathIfEmpty(wchar_t** out) override { return out && !*out ? GetItemPath(out) : kHResultBadArg; }
    HResult GetID(QXGuidType* out) override { return Give(m_element->GetID(), out); }
    // The document keeps the type as a name; the id is looked up from it at each call.
    HResult GetTypeID(QXGuidType* out) override { return Give(GetItemTypeFromName(m_element->GetType()), out); }
    HResult GetTypeIDText(wchar_t** out) override {
        return Try(out, [&] { return GiveWideStr(GuidToBracedText(GetItemTypeFromName(m_element->GetType())), out); });
    }
    HResult SetType(const wchar_t* type) override {
        return Change(type, [&] { m_element->SetType(Utf8FromWide(type)); });
    }
    HResult GetName(wchar_t** out) override {
        return Try(out, [&] { return GiveWideStr(m_element->GetName(), out); });
    }
    HResult SetLabel(const wchar_t* label) override {
        return Change(label, [&] { m_element->SetLabel(Utf8FromWide(label)); });
    }
    HResult GetURL(wchar_t** out) override {
        return Try(out, [&] {
            std::string url;
            // The text is handed out just if the element could give its URL; otherwise its own
            // result goes back and out isn't written.
            const HResult result = m_element->GetURL(&url);
            return result ? result : GiveWideStr(url, out);
        });
    }
    HResult SetURL(const wchar_t* url) override {
        return Change(url, [&] { m_element->SetURL(Utf8FromWide(url)); });
    }

    // This face still shares the element afterwards, so it can be used on and placed elsewhere.
    HResult RemoveFromParent() override {
        return Try(this, [&] { return m_element->RemoveFromParent(); });
    }
    HResult RemoveChild(IqxProjectDataItem* child) override {
        // Just faces made by this class have an element inside. For another implementation of the
        // interface the cast gives null, and the result is kHResultBadArg.
        const auto* const its = dynamic_cast<const ElementFace*>(child);
        return Try(child, [&] { return its ? m_element->RemoveChild(its->m_element) : kHResultBadArg; });
    }
    // This and the two insertions differ just in the member function that they pass to Place.
    HResult AppendChild(IqxProjectDataItem* child, IqxProjectDataItem** out) override {
        return Place(child, out, &CProjectDataItem::AppendChild);
    }
    HResult InsertBefore(IqxProjectDataItem* sibling, IqxProjectDataItem** out) override {
        return Place(sibling, out, &CProjectDataItem::InsertBefore);
    }
    HResult InsertAfter(IqxProjectDataItem* sibling, IqxProjectDataItem** out) override {
        return Place(sibling, out, &CProjectDataItem::InsertAfter);
    }
    // The parent is known by a plain pointer, so shared_from_this is needed to get the shared one
    // that a face holds. The topmost element gives null and kHResultNothing, as the steps to
    // children and siblings do at their ends.
    HResult GetParent(IqxProjectDataItem** out) override {
        CProjectDataItem* const parent = m_element->GetParent();
        return GiveElement(m_document, parent ? parent->shared_from_this() : nullptr, out);
    }
    HResult GetFirstChild(IqxProjectDataItem** out) override {
        return GiveElement(m_document, m_element->GetFirstChild(), out);
    }
    HResult GetLastChild(IqxProjectDataItem** out) override {
        return GiveElement(m_document, m_element->GetLastChild(), out);
    }
    HResult GetNextSibling(IqxProjectDataItem** out) override {
        return GiveElement(m_document, m_element->GetNextSibling(), out);
    }
    HResult GetPreviousSibling(IqxProjectDataItem** out) override {
        return GiveElement(m_document, m_element->GetPreviousSibling(), out);
    }
    HResult HasChildren() override { return YesOrNothing(m_element->HasChildren()); }
    HResult GetChildren(IqxProjectDataItemList** out) override { return GiveList(*m_element->GetChildren(), out); }
    HResult FindChildrenByName(const wchar_t* name, IqxProjectDataItemList** out) override {
        // Try checks a single pointer, so null is passed if either of the two is missing.
        return Try(name && out ? name : nullptr, [&] {
            const std::vector<Element> found = m_element->FindChildrenByName(Utf8FromWide(name));
            *out = nullptr;
            // Without a match the caller gets a null list and kHResultNothing, not an empty list.
            return found.empty() ? kHResultNothing : GiveList(found, out);
        });
    }
    HResult RemoveAllChildren() override {
        return Change(this, [&] { m_element->RemoveAllChildren(); });
    }
    HResult Clone(uint32_t deep, IqxProjectDataItem** out) override {
        return Try(out, [&] { return GiveElement(m_document, m_element->Clone(deep != 0), out); });
    }
    HResult GetDocument(IqxProjectData** out) override { return GiveProjectDataFace(m_document, out); }
    HResult GetIndex(uint32_t* out) override { return Give(m_element->GetIndex(), out); }

    HResult GetUserData(uint64_t* out) override { return Give(m_element->GetUserData(), out); }
    HResult SetUserData(uint64_t data) override {
        return Change(this, [&] { m_element->SetUserData(data); });
    }
    HResult GetSavesChildItems() override { return YesOrNothing(m_element->GetSavesChildItems()); }
    HResult SetSavesChildItems(uint32_t saves) override {
        return Change(this, [&] { m_element->SetSavesChildItems(saves != 0); });
    }
    HResult IsSaved() override { return YesOrNothing(m_element->IsSaved()); }
    HResult SetSaved(uint32_t saved) override {
        return Change(this, [&] { m_element->SetSaved(saved != 0); });
    }
    // The string pointer must be null on entry, as in GetItemPathIfEmpty. A property that is
    // missing or isn't a reference gives kHResultFail, and isID then keeps its old value.
    HResult GetRefInfo(const wchar_t* name, wchar_t** out, uint32_t* isID) override {
        if (!name || !out || *out || !isID) return kHResultBadArg;
        return Try(name, [&] {
            const auto& all = m_element->GetProperties();
            const auto found = all.find(Utf8FromWide(name));
            if (found == all.end() || found->second.GetType() != kRefProp) return kHResultFail;
            // A reference is stored as text, and an opening brace marks an id: a text that begins
            // with { sets isID to 1, one such as Folder/Main sets it to 0.
            const std::string& text = found->second.GetText();
            *isID = text.starts_with('{');
            return GiveWideStr(text, out);
        });
    }
    HResult SetPathContext(void*) override { return kHResultNotImplemented; }

    // Gives the properties of the element. If an open project has an item for it, the item's bag is given, whose
    // observers hear of changes.
    HResult GiveBag(IqxProjectPropertyBag** out) const {
        // The same id may also belong to an element of another document object, for instance when
        // a file has been loaded twice. The item's bag is therefore used just if the item holds
        // this very element.
        CProjectItem* const item = FindProjectItemByGUID(m_element->GetID());
        return item && item->GetDataItem() == m_element ? NewItemPropertyBag(*item, out)
                                                        : NewElementPropertyBag(m_document, m_element, out);
    }

private:
    using Placing = HResult (CProjectDataItem::*)(Element, Element*);
    // Does the work of AppendChild, InsertBefore and InsertAfter. The caller may pass a null out
    // if it doesn't want a face for the placed element; other is required.
    HResult Place(IqxProjectDataItem* other, IqxProjectDataItem** out, Placing place) {
        const auto* const its = dynamic_cast<const ElementFace*>(other);
        return Try(other, [&] {
            Element placed;
            // A shared pointer has no operator for calls through member pointers, hence the plain
            // pointer from get.
            const HResult result = its ? (m_element.get()->*place)(its->m_element, &placed) : kHResultBadArg;
            // By now the element is in its place. If making the face fails, the caller gets an
            // error, but the placing isn't undone.
            return result || !out ? result : GiveElement(m_document, placed, out);
        });
    }
    // For calls that return nothing: the result is kHResultOK unless something throws. Callers
    // without a pointer to check pass this.
    template <class Work>
    HResult Change(const void* needed, Work work) {
        return Try(needed, [&] {
            work();
            return kHResultOK;
        });
    }
    HResult GiveList(const std::vector<Element>& elements, IqxProjectDataItemList** out) const {
        return Try(out, [&] {
            *out = NewComObject<ElementList>(m_document, elements);
            return kHResultOK;
        });
    }

    // Keeps the document in memory for as long as a module holds any of its elements, even after
    // the last document face has gone.
    const Document m_document;
    const Element m_element;
};

// A missing element isn't an exception: out becomes null and the result is the one the caller
// chose, kHResultNothing for steps through the tree and kHResultFail for lookups.
HResult GiveElement(const Document& document, const Element& element, IqxProjectDataItem** out, HResult without) {
    return Try(out, [&] {
        *out = element ? NewComObject<ElementFace>(document, element) : nullptr;
        return element ? kHResultOK : without;
    });
}

// The document as modules see it. It keeps no state besides the shared document, so several faces
// of one document can be used side by side.
class DocumentFace : public OneFace<IqxProjectData, kIUnknownId> {
public:
    explicit DocumentFace(Document document) : m_document(std::move(document)) {}

    HResult GetVersion(uint32_t* out) override { return Give(m_document->GetVersion(), out); }
    HResult Reserved4() override { return kHResultNotImplemented; }
    HResult GetPluginVersion(const wchar_t*, uint32_t* out) override {  // files don't store such versions
        // A null out is reported first; otherwise the caller gets the highest 32-bit value
        // together with kHResultNothing.
        const HResult result = Give(UINT32_MAX, out);
        return result ? result : kHResultNothing;
    }
    HResult GetRootKind(uint32_t* out) override {
        const Element& root = m_document->GetRootItem();
        // A document may have no root item, in which case there is no kind to give and the call
        // fails.
        return root ? Give(uint32_t{root->GetKind()}, out) : kHResultFail;
    }
    HResult Load(const wchar_t* url, uint32_t) override {
        return Try(url, [&] { return m_document->Load(Utf8FromWide(url)); });
    }
    // The size goes along with the bytes, so the text needs no terminating zero.
    HResult LoadFromBuffer(const uint8_t* bytes, uint32_t size, uint32_t) override {
        return Try(bytes, [&] { return m_document->LoadFromBuffer({reinterpret_cast<const char*>(bytes), size}); });
    }
    HResult IsLoaded(uint32_t* out) override { return Give(uint32_t{m_document->IsLoaded()}, out); }
    HResult Save(const wchar_t* path) override { return SaveAs(path, kRunningVersion); }
    // A null path is allowed and is passed on as a null target, which is why Try gets this to
    // check and not the path.
    HResult SaveAs(const wchar_t* path, uint32_t version) override {
        return Try(this, [&] {
            const PathRef target = path ? PathRef(Utf8FromWide(path), PathRefFormatDisplay()) : PathRef();
            return m_document->SaveAs(path ? &target : nullptr, version);
        });
    }
    HResult SetURL(const wchar_t* url) override {
        return Try(url, [&] { return m_document->SetURL(Utf8FromWide(url)); });
    }
    HResult GetURL(wchar_t** out) override { return GiveWideStr(m_document->GetURL(), out); }
    HResult IsModified(uint32_t* out) override { return Give(uint32_t{m_document->IsModified()}, out); }
    // The comma runs the call first and then returns kHResultOK; the other setters written this
    // way work alike.
    HResult SetModified(uint32_t modified) override { return m_document->SetModified(modified != 0), kHResultOK; }

    HResult GetRootItem(IqxProjectDataItem** out) override {
        // Having no root is a failure here, whereas a missing parent, child or sibling is an
        // ordinary answer.
        return GiveElement(m_document, m_document->GetRootItem(), out, kHResultFail);
    }
    HResult CreateItem(const wchar_t* type, const wchar_t* label, IqxProjectDataItem** out) override {
        // Folds three checks into one: if type or label is null, Try sees null and nothing is
        // created.
        return Try(type && label ? out : nullptr, [&] {
            return GiveElement(m_document, m_document->CreateItem(Utf8FromWide(type), Utf8FromWide(label)), out);
        });
    }
    HResult FindItemByID(QXGuidType id, IqxProjectDataItem** out) override {
        return GiveFound(m_document->FindItemByID(id), out);
    }
    HResult FindItemByPath(const wchar_t* path, IqxProjectDataItem** out) override {
        return Try(path, [&] { return GiveFound(m_document->FindItemByPath(Utf8FromWide(path)), out); });
    }
    HResult SetIDName(QXGuidType, const wchar_t*) override { return kHResultOK; }  // these names are never used
    HResult RemoveIDName(QXGuidType) override { return kHResultOK; }

    HResult AddObserver(IqxProjectDataObserver* observer) override { return m_document->AddObserver(observer); }
    HResult RemoveObserver(IqxProjectDataObserver* observer) override { return m_document->RemoveObserver(observer); }
    HResult SuspendChanges(uint32_t end) override { return m_document->SuspendChanges(end != 0), kHResultOK; }
    HResult SetConvertPaths(uint32_t convert) override { return m_document->SetConvertPaths(convert != 0), kHResultOK; }
    HResult SetRelativeToDocument(uint32_t relative) override {
        return m_document->SetRelativeToDocument(relative != 0), kHResultOK;
    }

private:
    // Lookups return plain pointers, which are turned into shared ones for the face. An id or path
    // that isn't found gives null and kHResultFail.
    HResult GiveFound(CProjectDataItem* found, IqxProjectDataItem** out) const {
        return GiveElement(m_document, found ? found->shared_from_this() : nullptr, out, kHResultFail);
    }
    const Document m_document;
};

}  // namespace

// Also used by element faces to lead back to their document. A null document gives a null face and
// kHResultFail.
HResult GiveProjectDataFace(const Document& document, IqxProjectData** out) {
    return Try(out, [&] {
        *out = document ? NewComObject<DocumentFace>(document) : nullptr;
        return document ? kHResultOK : kHResultFail;
    });
}
// Makes a face for this one call and drops its own reference on return, so an observer that wants
// to keep the document must add a reference. If the face can't be made, the observer isn't told.
void TellDocumentObserver(IqxProjectDataObserver& observer, uint32_t event, const Document& document) {
    InterfaceRef<IqxProjectData> face;
    if (!GiveProjectDataFace(document, face.Var()))
        observer.OnDocumentEvent(static_cast<IqxProjectDataObserver::Event>(event), face.Get());
}
