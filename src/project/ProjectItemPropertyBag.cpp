/*
 * Gives COM clients access to the properties of a project data element, whether it belongs to a
 * live item, a separate document or a library. Getters go through Read or ReadText and setters
 * through Write; these all end in With, which checks pointers, takes the lock, refuses removed
 * items and turns caught errors into result codes. Write then tells observers once With has
 * released the lock. The derived bags add a layer each: one converts bytes to and from their
 * stored form, the next supplies defaults for missing library properties. The functions at the end
 * create the bags and find the item or element behind one.
 */
#include "project/ProjectItemPropertyBag.h"

#include <cstdio>
#include <cstdlib>
#include <cstring>

#include "libraries/BytesProperty.h"
#include "libraries/ProjectDataBuilder.h"
#include "libraries/ProjectDataWriter.h"
#include "libraries/QXLibrary.h"
#include "mgcore/PathRef.h"
#include "mgcore/QXExcept.h"
#include "project/LibraryDefaults.h"
#include "project/Project.h"
#include "project/ProjectItemNotify.h"
#include "project/ProjectItemUtils.h"
#include "project/ProjectItemWrapper.h"
#include "project/ProjectTexts.h"

namespace {

// A negative answer rather than an error: callers that test for results below zero take it as
// success. IsMissing compares with the literal 1, so the two must agree.
constexpr HResult kHResultNothing = 1;

// Walks a copy of the names made when it was created. Properties added or removed later don't show
// up, and no lock is needed while walking.
class PropertyNames : public OneFace<IqxEnumPropertyTag, kIqxEnumPropertyTagId> {
public:
    explicit PropertyNames(std::vector<std::string> names, size_t next = 0) : m_names(std::move(names)), m_next(next) {}
    HResult GetCount(uint32_t* count) override {
        if (!count) return kHResultNullPointer;
        *count = static_cast<uint32_t>(m_names.size());
        return kHResultOK;
    }
    // Gives up to count names and reports how many through fetched, which may be null. With five
    // names and the position at 3, a request for 4 gives two names and returns kHResultNothing.
    // The position moves only after a name was handed out, so one that GiveWideStr fails on is
    // offered again by the next call.
    HResult Next(uint32_t count, wchar_t** names, uint32_t* fetched) override {
        if (!names) return kHResultNullPointer;
        uint32_t given = 0;
        while (given < count && m_next < m_names.size() && !GiveWideStr(m_names[m_next], &names[given]))
            m_next++, given++;
        if (fetched) *fetched = given;
        return given == count ? kHResultOK : kHResultNothing;
    }
    // With five names and the position at 3, Skip(1) moves to 4, but Skip(2) fails and leaves the
    // position at 3. The position never exceeds the number of names, so the subtraction can't wrap
    // around.
    HResult Skip(uint32_t count) override {
        // Fails even when exactly the remaining ones are skipped.
        if (count >= m_names.size() - m_next) return kHResultFail;
        m_next += count;
        return kHResultOK;
    }
    HResult Reset() override {
        m_next = 0;
        return kHResultOK;
    }
    // The copy starts at the current position, not at the first name, and then moves
    // independently.
    HResult Clone(IqxEnumPropertyTag** out) override {
        if (!out) return kHResultNullPointer;
        *out = NewComObject<PropertyNames>(m_names, m_next);
        return kHResultOK;
    }

private:
    const std::vector<std::string> m_names;
    size_t m_next;
};

// Hands out a block from malloc, to be released with free. It has one byte more than the size
// tells, for the closing zero: three bytes take a block of four and report 3. Empty input thus
// still asks for a nonempty block, and a null from malloc can only mean that memory ran out.
HResult GiveBytes(const std::string& bytes, uint32_t* size, uint8_t** out) {
    *out = static_cast<uint8_t*>(malloc(bytes.size() + 1));
    if (!*out) return kHResultNoMemory;
    memcpy(*out, bytes.c_str(), bytes.size() + 1);
    *size = static_cast<uint32_t>(bytes.size());
    return kHResultOK;
}

// Works in one of two modes, fixed by the constructor. With an item, m_life tells whether that
// still exists, and changes are announced to observers. With a document, m_life is null, there is
// nobody to tell, and m_document keeps the data alive.
class CProjectItemPropertyBag : public IqxProjectPropertyBag3,
                                public ILibraryPropertyBag,
                                public IqxPropertyBagMutable {
public:
    static const InterfaceMapEntry* GetInterfaceMap() {
        using Self = CProjectItemPropertyBag;
        // The three ids of the property bag share one face, so clients asking for an older one get
        // the same object.
        static const InterfaceMapEntry map[] = {FaceOf<Self, IqxProjectPropertyBag3>(kIqxProjectPropertyBagId),
                                                FaceOf<Self, IqxPropertyBagMutable>(kIqxPropertyBagMutableId),
                                                FaceOf<Self, IqxProjectPropertyBag3>(kIqxProjectPropertyBag2Id),
                                                FaceOf<Self, IqxProjectPropertyBag3>(kIqxProjectPropertyBag3Id),
                                                kNoMoreFaces};
        return map;
    }
    // The item must be in a project, as the lock is taken from there. The bag shares that lock, so
    // it can still be locked after the project is gone.
    explicit CProjectItemPropertyBag(const CProjectItem& item)
        : m_life(item.GetLife()), m_lock(item.GetProject()->GetLock()), m_element(item.GetDataItem()) {}
    // There is no project to share a lock with, but With needs one in either mode, so the bag
    // makes its own.
    CProjectItemPropertyBag(std::shared_ptr<CProjectData> document, CProjectDataItem::Ref element)
        : m_lock(std::make_shared<ProjectLock>()), m_document(std::move(document)), m_element(std::move(element)) {}

    HResult EnumProperties(IqxEnumPropertyTag** out) override {
        return With(out, [&] {
            *out = NewComObject<PropertyNames>(m_element->EnumPropertyNames());
            return kHResultOK;
        });
    }
    HResult HasProperty(const wchar_t* name) override {
        // Neither answer is negative, so callers must compare with kHResultOK instead of testing
        // for failure.
        return With(name, [&] { return m_element->HasProperty(Utf8FromWide(name)) ? kHResultOK : kHResultNothing; });
    }
    HResult RemoveProperty(const wchar_t* name) override {
        // Uses With and not Write, so observers aren't told about the removal.
        return With(name, [&] { return m_element->RemoveProperty(Utf8FromWide(name)); });
    }
    HResult RemoveAllProperties() override {
        // There is no pointer argument to check, so this stands in as one that is never null.
        return With(this, [&] {
            m_element->RemoveAllProperties();
            return kHResultOK;
        });
    }
    HResult GetPropertyType(const wchar_t* name, uint32_t* out) override {
        return Read(name, out, [&](const std::string& key) {
            *out = m_element->GetPropertyType(key);
            // A missing property is an error here, though HasProperty answers the same case with
            // kHResultNothing. The type is written to out in both cases.
            return *out == kNoProp ? kHResultBadArg : kHResultOK;
        });
    }
    HResult IsPropertyFlagSet(const wchar_t* name) override {
        return With(name,
                    [&] { return m_element->IsPropertySaved(Utf8FromWide(name)) ? kHResultOK : kHResultNothing; });
    }

    HResult GetBooleanProperty(const wchar_t* name, uint32_t* out) override {
        return Read(name, out, [&](const std::string& key) {
            bool value = false;
            const HResult result = m_element->GetBool(key, &value);
            // On failure out keeps what the caller had in it.
            if (!result) *out = value;
            return result;
        });
    }
    HResult GetIntegerProperty(const wchar_t* name, int32_t* out) override {
        return Read(name, out, [&](const std::string& key) { return m_element->GetInt(key, out); });
    }
    HResult GetUnsignedProperty(const wchar_t* name, uint32_t* out) override {
        return Read(name, out, [&](const std::string& key) { return m_element->GetUInt(key, out); });
    }
    HResult GetDoubleProperty(const wchar_t* name, double* out) override {
        return Read(name, out, [&](const std::string& key) { return m_element->GetDouble(key, out); });
    }
    HResult GetStringProperty(const wchar_t* name, wchar_t** out) override {
        return ReadText(name, out,
                        [&](const std::string& key, std::string* text) { return m_element->GetString(key, text); });
    }
    HResult GetString8Property(const wchar_t* name, wchar_t** out) override {
        return ReadText(name, out,
                        [&](const std::string& key, std::string* text) { return m_element->GetXml(key, text); });
    }
    HResult GetItemReferenceProperty(const wchar_t* name, wchar_t** out) override {
        return ReadText(name, out,
                        [&](const std::string& key, std::string* id) { return m_element->GetRefVerified(key, id); });
    }
    HResult GetItemReferencePropertyRaw(const wchar_t* name, wchar_t** out) override {
        return ReadText(name, out, [&](const std::string& key, std::string* id) { return m_element->GetRef(key, id); });
    }
    HResult GetBinaryProperty(const wchar_t* name, uint32_t* size, uint8_t** out) override {
        // Read checks only the name and out, so the size needs its own test.
        if (!size) return kHResultNullPointer;
        return Read(name, out, [&](const std::string& key) {
            std::string bytes;
            if (const HResult result = m_element->GetBin(key, &bytes)) return result;
            return GiveBytes(bytes, size, out);
        });
    }
    HResult GetPathProperty(const wchar_t* name, Path* out) override {
        return Read(name, out, [&](const std::string& key) {
            PathRef path;
            const HResult result = m_element->GetPath(key, &path);
            return result ? result : path.CopyToPath(out) ? kHResultNoMemory : kHResultOK;
        });
    }
    HResult GetPath2Property(const wchar_t* name, Path* out) override {
        return Read(name, out, [&](const std::string& key) {
            PathRef path;
            const HResult result = m_element->GetPathRel(key, &path);
            return result ? result : path.CopyToPath(out) ? kHResultNoMemory : kHResultOK;
        });
    }

    // As in the other setters, the lambda returns the old value as text for Write to pass on.
    // Reading and writing happen under one lock, so no other change can slip in between. A
    // property that didn't exist is reported with the starting value: setting a new one to true
    // tells observers that it was "false" before.
    HResult SetBooleanProperty(const wchar_t* name, uint32_t value, uint32_t saved) override {
        return Write(name, [&](const std::string& key) {
            bool old = false;
            m_element->GetBool(key, &old);
            m_element->SetBool(key, value != 0, saved != 0);
            return std::string(old ? "true" : "false");
        });
    }
    HResult SetIntegerProperty(const wchar_t* name, int32_t value, uint32_t saved) override {
        return Write(name, [&](const std::string& key) {
            int32_t old = 0;
            m_element->GetInt(key, &old);
            m_element->SetInt(key, value, saved != 0);
            return std::to_string(old);
        });
    }
    HResult SetUnsignedProperty(const wchar_t* name, uint32_t value, uint32_t saved) override {
        return Write(name, [&](const std::string& key) {
            uint32_t old = 0;
            m_element->GetUInt(key, &old);
            m_element->SetUInt(key, value, saved != 0);
            return std::to_string(static_cast<int32_t>(old));  // observers have always got the number as a signed one
        });
    }
    HResult SetDoubleProperty(const wchar_t* name, double value, uint32_t saved) override {
        return Write(name, [&](const std::string& key) {
            double old = 0;
            m_element->GetDouble(key, &old);
            m_element->SetDouble(key, saved != 0, value);
            char text[32];
            // Observers get six significant digits: 0.123456789 is reported as 0.123457.
            snprintf(text, sizeof text, "%g", old);
            return std::string(text);
        });
    }
    HResult SetStringProperty(const wchar_t* name, const wchar_t* value, uint32_t saved) override {
        return Write(name, [&](const std::string& key) {
            std::string old;
            m_element->GetString(key, &old);
            m_element->SetString(key, Utf8FromWide(value), saved != 0);
            return old;
        });
    }
    // The file gets this text as it is, but for single characters: one that isn't XML would keep the whole document from
    // being saved.
    HResult SetString8Property(const wchar_t* name, const wchar_t* value, uint32_t saved) override {
        // The wrapping element lets a fragment without a single root pass: "x<c/>" is accepted,
        // "<b>x" is not. Forbidden characters are replaced for this test only; the text is stored
        // as given.
        const auto check = [&] { return IsWellFormedXML("<a>" + ReplaceForbidden(Utf8FromWide(value)) + "</a>"); };
        // The test runs inside With to get its check of the name and its handling of errors.
        // Unsaved text isn't tested, as it never gets into the document's file.
        const HResult refused = With(name, [&] { return !saved || check() ? kHResultOK : kHResultBadArg; });
        if (refused) return refused;
        return Write(name, [&](const std::string& key) {
            std::string old;
            m_element->GetXml(key, &old);
            m_element->SetXml(key, Utf8FromWide(value), saved != 0);
            return old;
        });
    }
    HResult SetItemReferenceProperty(const wchar_t* name, const wchar_t* value, uint32_t saved) override {
        return Write(name, [&](const std::string& key) {
            std::string old;
            m_element->GetRef(key, &old);
            m_element->SetRef(key, Utf8FromWide(value), saved != 0);
            return old;
        });
    }
    HResult SetBinaryProperty(const wchar_t* name, uint32_t size, const uint8_t* bytes, uint32_t saved) override {
        // Null is allowed for an empty value only.
        if (size && !bytes) return kHResultNullPointer;
        return Write(name, [&](const std::string& key) {
            m_element->SetBin(key, std::string(reinterpret_cast<const char*>(bytes), size), saved != 0);
            // As in TextOfProperty, bytes and paths have no text form, so the old value is
            // reported as empty.
            return std::string();
        });
    }
    HResult SetPathProperty(const wchar_t* name, Path value, uint32_t saved) override {
        return Write(name, [&](const std::string& key) {
            m_element->SetPath(key, PathRef(value), saved != 0);
            return std::string();
        });
    }
    HResult SetPath2Property(const wchar_t* name, Path value, uint32_t saved) override {
        return Write(name, [&](const std::string& key) {
            m_element->SetPathRel(key, PathRef(value), saved != 0);
            return std::string();
        });
    }

    // Null both for a document's bag and after the item was removed.
    CProjectItem* GetItem() const { return m_life ? *m_life : nullptr; }
    // Unlike GetItem, this still gives the element of a document's bag. After the item was removed
    // it gives null, although m_element is still held.
    CProjectDataItem::Ref GetElement() const { return m_life && !*m_life ? nullptr : m_element; }

    // Properties of other kinds of bags are copied one by one; after an error this bag is unchanged.
    HResult CopyFrom(IqxProjectPropertyBag* source, uint32_t clear) override {
        const auto* const other = dynamic_cast<const CProjectItemPropertyBag*>(source);
        return With(source, [&] {
            // Without this test, clearing would empty the source before anything was copied from
            // it.
            if (other && other->m_element == m_element) return kHResultOK;
            // Copying whole elements is right only when both bags store bytes in the same form.
            // Otherwise the copy goes through the getters and setters, which convert them.
            if (other && other->HasFlatBytes() == HasFlatBytes()) {
                m_element->CopyPropertiesFrom(*other->m_element, clear != 0);
                return kHResultOK;
            }
            // A detached copy of the properties, made before clearing, to go back to if the
            // copying fails halfway.
            const CProjectDataItem::Ref before = m_element->Clone(false);
            before->CopyPropertiesFrom(*m_element, false);
            if (clear) m_element->RemoveAllProperties();
            // The setters called from here lock again on the same thread, so the mutex must allow
            // that.
            const HResult result = CopyPropertyBag(source, static_cast<IqxProjectPropertyBag3*>(this), true);
            // Clearing is needed here too, to drop properties that were already copied. Results
            // above zero aren't failures and are reported as kHResultOK.
            if (result < 0) m_element->CopyPropertiesFrom(*before, true);
            return result < 0 ? result : kHResultOK;
        });
    }

protected:
    // Whether the bag converts bytes to flat variants for storing. CopyFrom compares this for both
    // bags.
    virtual bool HasFlatBytes() const { return false; }

private:
    // Every access to the element passes through here. A null pointer is refused before locking.
    // The item is looked up under the lock, and a removed item or a missing element gives
    // kHResultBadArg. The work's own result is passed on, while any error caught by TryMgErr is
    // reported as kHResultNoMemory.
    template <class Work>
    HResult With(const void* needed, Work work) {
        if (!needed) return kHResultNullPointer;
        const std::lock_guard hold(m_lock->mutex);
        if ((m_life && !*m_life) || !m_element) return kHResultBadArg;
        HResult result = kHResultOK;
        return TryMgErr([&] { result = work(); }) ? kHResultNoMemory : result;
    }
    template <class Work>
    HResult Read(const wchar_t* name, const void* out, Work work) {
        // Merges two checks into the single pointer that With tests: it gets null if either one is
        // missing. The name is converted inside, so that an error there is caught as well.
        return With(name && out ? name : nullptr, [&] { return work(Utf8FromWide(name)); });
    }
    template <class Work>
    HResult ReadText(const wchar_t* name, wchar_t** out, Work work) {
        return Read(name, out, [&](const std::string& key) {
            std::string text;
            const HResult result = work(key, &text);
            // The text is handed out only after a successful read, so a failing one leaves out
            // alone.
            return result ? result : GiveWideStr(text, out);
        });
    }
    // Observers are called without the lock. Properties are written only on the UI thread.
    template <class Work>
    HResult Write(const wchar_t* name, Work work) {
        // Only bags of items are bound to the thread; a document's bag can be written from others.
        // The test comes first, so a refused call neither waits for the lock nor changes anything.
        if (m_life && !IsOnProjectThread()) return kHResultFail;
        // Declared outside the lambda because both are still needed after the lock is released.
        std::string key, old;
        const HResult result = With(name, [&] {
            key = Utf8FromWide(name);
            old = work(key);
            return kHResultOK;
        });
        // Nobody is told after a failure, and for a document's bag GetItem gives null.
        if (CProjectItem* const item = result ? nullptr : GetItem()) TellPropertyChange(*item, key, old);
        return result;
    }

    const std::shared_ptr<CProjectItem*> m_life;  // null when the element has no item in an open project
    const std::shared_ptr<ProjectLock> m_lock;
    const std::shared_ptr<CProjectData> m_document;  // null when the element has an item
    // The reference keeps the element's memory valid after the item was removed, but With refuses
    // to use it then.
    const CProjectDataItem::Ref m_element;
};

// The properties of a library's file, or of an item in it. Bytes are read as they were written, though documents store
// them as flat variants.
class CRTLibraryPropertyBag : public CProjectItemPropertyBag {
public:
    using CProjectItemPropertyBag::CProjectItemPropertyBag;
    // Replaces the map of the base class, as the faces must be computed for this class and
    // ILibraryPropertyBag has to be offered too. CLibraryProperty has no map of its own and
    // inherits this one.
    static const InterfaceMapEntry* GetInterfaceMap() {
        using Self = CRTLibraryPropertyBag;
        static const InterfaceMapEntry map[] = {FaceOf<Self, ILibraryPropertyBag>(kILibraryPropertyBagId),
                                                FaceOf<Self, IqxProjectPropertyBag3>(kIqxProjectPropertyBagId),
                                                FaceOf<Self, IqxProjectPropertyBag3>(kIqxProjectPropertyBag2Id),
                                                FaceOf<Self, IqxProjectPropertyBag3>(kIqxProjectPropertyBag3Id),
                                                FaceOf<Self, IqxPropertyBagMutable>(kIqxPropertyBagMutableId),
                                                kNoMoreFaces};
        return map;
    }
    HResult GetBinaryProperty(const wchar_t* name, uint32_t* size, uint8_t** out) override {
        uint8_t* stored = nullptr;
        // The base class fills a temporary block with the stored form, and size first holds the
        // length of that. GiveBytes later replaces it with the length of the converted bytes.
        if (const HResult result = CProjectItemPropertyBag::GetBinaryProperty(name, size, &stored)) return result;
        const std::string property(reinterpret_cast<const char*>(stored), *size);
        // Released before converting, so the failing return below has nothing to free.
        free(stored);
        std::string bytes;
        if (TryMgErr([&] { return BytesFromProperty(property, &bytes); })) return kHResultFail;
        return GiveBytes(bytes, size, out);
    }
    HResult SetBinaryProperty(const wchar_t* name, uint32_t size, const uint8_t* bytes, uint32_t saved) override {
        // The base class has the same test, but the bytes are already used by the conversion here.
        if (size && !bytes) return kHResultNullPointer;
        std::string property;
        if (TryMgErr([&] { return PropertyFromBytes({reinterpret_cast<const char*>(bytes), size}, &property); }))
            return kHResultFail;
        // The size passed on is that of the converted form, not the caller's. The call must name
        // the base class, or it would end up in this method again.
        return CProjectItemPropertyBag::SetBinaryProperty(name, static_cast<uint32_t>(property.size()),
                                                          reinterpret_cast<const uint8_t*>(property.data()), saved);
    }

protected:
    bool HasFlatBytes() const override { return true; }
};

// The properties of a library in memory. Properties that its file doesn't contain have default values.
class CLibraryProperty : public CRTLibraryPropertyBag {
public:
    using CRTLibraryPropertyBag::CRTLibraryPropertyBag;
    HResult GetBooleanProperty(const wchar_t* name, uint32_t* out) override {
        bool value = false;
        const HResult result = CRTLibraryPropertyBag::GetBooleanProperty(name, out);
        // If there is no default either, the caller gets the first error, not that of the second
        // lookup. Getters that aren't overridden in this class, such as those for doubles and
        // paths, don't look for defaults.
        if (!IsMissing(result, name) || GetLibraryDefaults().GetBool(Utf8FromWide(name), &value)) return result;
        *out = value;
        return kHResultOK;
    }
    HResult GetIntegerProperty(const wchar_t* name, int32_t* out) override {
        const HResult result = CRTLibraryPropertyBag::GetIntegerProperty(name, out);
        // Here the result of the default lookup replaces the first one, even if it fails too.
        return IsMissing(result, name) ? GetLibraryDefaults().GetInt(Utf8FromWide(name), out) : result;
    }
    HResult GetUnsignedProperty(const wchar_t* name, uint32_t* out) override {
        const HResult result = CRTLibraryPropertyBag::GetUnsignedProperty(name, out);
        return IsMissing(result, name) ? GetLibraryDefaults().GetUInt(Utf8FromWide(name), out) : result;
    }
    HResult GetStringProperty(const wchar_t* name, wchar_t** out) override {
        std::string text;
        const HResult result = CRTLibraryPropertyBag::GetStringProperty(name, out);
        if (!IsMissing(result, name) || GetLibraryDefaults().GetString(Utf8FromWide(name), &text)) return result;
        return GiveWideStr(text, out);
    }

private:
    // kHResultBadArg alone isn't enough, as With also returns it when there is no element.
    // HasProperty then gives kHResultBadArg as well, not 1, so no default hides the error. A
    // property that exists but can't be read as the wanted type keeps its error, too.
    bool IsMissing(HResult result, const wchar_t* name) { return result == kHResultBadArg && HasProperty(name) == 1; }
};

}  // namespace

HResult NewItemPropertyBag(CProjectItem& item, IqxProjectPropertyBag** out) {
    // An item without data gets no bag, and out isn't written.
    if (!item.GetDataItem()) return kHResultNullPointer;
    *out = static_cast<IqxProjectPropertyBag3*>(NewComObject<CProjectItemPropertyBag>(item));
    return kHResultOK;
}
// The element isn't checked here: with a null one the bag is still made, but With answers its
// calls with kHResultBadArg.
HResult NewElementPropertyBag(std::shared_ptr<CProjectData> document, CProjectDataItem::Ref element,
                              IqxProjectPropertyBag** out) {
    *out = static_cast<IqxProjectPropertyBag3*>(
        NewComObject<CProjectItemPropertyBag>(std::move(document), std::move(element)));
    return kHResultOK;
}
HResult NewLibraryPropertyBag(std::shared_ptr<CProjectData> document, CProjectDataItem::Ref element,
                              ILibraryPropertyBag** out) {
    *out = NewComObject<CRTLibraryPropertyBag>(std::move(document), std::move(element));
    return kHResultOK;
}
// Made from the library's settings and the item's element, without a project item. Writing to it
// therefore tells no observers and isn't bound to the project's thread.
HResult CreateLibraryPropertyBag(LibraryItem& item, ILibraryPropertyBag** out) {
    *out = NewComObject<CLibraryProperty>(item.library.GetSettings(), item.GetBag());
    return kHResultOK;
}
// Null for a null pointer and for bags of other classes. Library bags pass the cast but have no
// item, so they give null as well.
CProjectItem* GetItemOfPropertyBag(IqxProjectPropertyBag* bag) {
    const auto* const its = dynamic_cast<const CProjectItemPropertyBag*>(bag);
    return its ? its->GetItem() : nullptr;
}
// Works for library bags too, since they derive from the same class and hold an element without an
// item.
CProjectDataItem::Ref GetElementOfPropertyBag(IqxProjectPropertyBag* bag) {
    const auto* const its = dynamic_cast<const CProjectItemPropertyBag*>(bag);
    return its ? its->GetElement() : nullptr;
}
