/*
 * Wraps scene windows, nodes, textures and drawables in refnums. A maker takes over one reference
 * of the object, puts it into a SceneRef of the object's type and registers that. Property and
 * method calls then go through the SceneRef to the CallScene overload for that type, and the
 * lookups lead from a refnum back to the raw object.
 */
#include "qxscene/SceneRefs.h"

#include <type_traits>
#include <utility>

#include "mgcore/QXExcept.h"
#include "qxrt/References.h"
#include "qxscene/SceneLibrary.h"
#include "typedesc/ObjectClasses.h"

bool IsSceneRefClass(int32_t classId) {
    // Classes that the makers below give out, such as kSceneLightRefClass, are not in this list:
    // they count only through QXObjClassIsA.
    for (const int32_t one : {kSceneWindowRefClass, kSceneNodeRefClass, kSceneTextureRefClass, kSceneDrawableRefClass})
        if (QXObjClassIsA(classId, one)) return true;
    return false;
}

namespace {

template <class Element>
void Dispose(Element* element) {
    ScnDispose(element);
}
// A plain overload beats the template on an exact match, so windows go by their own count and not
// to ScnDispose. It must stay above the templates that call it, or they won't find it.
void Dispose(SceneWindow* window) {
    window->Release();
}

// The part that doesn't depend on the element's type, so that GetSceneElementOf needs one cast for
// all of them.
class AnySceneRef : public ProjRef {
public:
    using ProjRef::ProjRef;
    virtual SceneElement* GetElement() const = 0;
};
template <class Element>
class SceneRef final : public AnySceneRef {
public:
    static constexpr bool kIsElement = std::is_base_of_v<SceneElement, Element>;
    SceneRef(AppRefCore& application, int32_t classId, Element* element)
        : AnySceneRef(application, classId), m_element(element) {}
    Element* Get() const { return m_element; }
    bool HasObject() const override { return m_element; }
    bool IsSameObject(const ProjRef& other) const override {
        const auto* const its = dynamic_cast<const SceneRef*>(&other);
        const ScnLock hold;  // programs compare on any thread, also while one of the two is closed
        // For a reference of another kind its is null, which returns false; otherwise the pointers
        // are equal, and it returns true. Two closed references of one kind match here too, null
        // with null.
        if (!its || m_element == its->m_element) return its;
        if constexpr (kIsElement) return m_element && its->m_element && m_element->IsSame(*its->m_element);
        return false;
    }
    SceneElement* GetElement() const override {
        if constexpr (kIsElement) return m_element;
        return nullptr;
    }
    // The pointer is taken out under the lock, so a second Close finds null and does nothing.
    // Disposal comes after the lock: the last release of a window makes its GL context current
    // before it takes ScnLock itself.
    void Close() override {
        Element* element;
        {
            const ScnLock hold;
            element = std::exchange(m_element, nullptr);
        }
        if (element) Dispose(element);
    }
    // Needs an open reference, as DoMethod does: both dereference m_element. Which of the two
    // pointers is null tells CallScene what it is asked for.
    MgErr AccessProperty(VectorRequest&, PropEntry& entry) override {
        return CallScene(*m_element, {*owner, &entry, nullptr});
    }
    MgErr DoMethod(MethodRequest& request) override { return CallScene(*m_element, {*owner, nullptr, &request}); }

private:
    // Owned until Close, and null from then on. No destructor gives it up, so MakeRef has to when
    // registering fails.
    Element* m_element;
};

template <class Element>
MgErr MakeRef(AppRefCore& application, int32_t classId, Element* element, uint32_t* refnum) {
    *refnum = 0;
    if (!element) return kErrNone;
    TryMgErr([&] {
        const auto ref = Held<SceneRef<Element>>::Adopt(new SceneRef<Element>(application, classId, element));
        *refnum = RegisterProjRef(*ref);
    });
    // The result of TryMgErr isn't used: a refnum still at 0 decides both the disposal and the
    // error.
    if (!*refnum) Dispose(element);
    return *refnum ? kErrNone : MgErr{kErrNoMemory};
}
// Of the class that stands in the list at the element's kind.
template <class Element, size_t n>
MgErr MakeRefOfKind(AppRefCore& application, const int32_t (&classes)[n], Element* element, uint32_t* refnum) {
    *refnum = 0;
    // Null counts as kind 0, so it reaches MakeRef, which gives 0 without an error. Of three
    // classes, kind 2 takes the last; kind 3 is disposed of and refused.
    const uint32_t kind = element ? element->GetKind() : 0;
    if (kind < n) return MakeRef(application, classes[kind], element, refnum);
    Dispose(element);
    return kErrUnknownSceneObject;
}
template <class Element>
Element* ElementOf(uint32_t refnum) {
    const Held<ProjRef> ref = ResolveProjRef(refnum);
    const auto* const its = dynamic_cast<const SceneRef<Element>*>(ref.get());
    return its ? its->Get() : nullptr;
}

}  // namespace

MgErr NewSceneNodeRefnum(AppRefCore& application, SceneNode* node, uint32_t* refnum) {
    // Indexed by GetKind, so the order matters: kind 1 is a light.
    constexpr int32_t kClasses[] = {kSceneObjectRefClass, kSceneLightRefClass, kSceneClipPlaneRefClass};
    return MakeRefOfKind(application, kClasses, node, refnum);
}
MgErr NewSceneGeometryRefnum(AppRefCore& application, SceneDrawable* drawable, uint32_t* refnum) {
    // Also in the order of GetKind: kind 4 is a sphere.
    constexpr int32_t kClasses[] = {kSceneMeshRefClass,     kSceneBoxRefClass,    kSceneConeRefClass,
                                    kSceneCylinderRefClass, kSceneSphereRefClass, kSceneHeightFieldRefClass,
                                    kSceneTextRefClass};
    return MakeRefOfKind(application, kClasses, drawable, refnum);
}
MgErr NewSceneTextureRefnum(AppRefCore& application, SceneTexture* texture, uint32_t* refnum) {
    return MakeRef(application, kSceneTextureRefClass, texture, refnum);
}
MgErr NewSceneWindowRefnum(AppRefCore& application, SceneWindow* window, uint32_t* refnum) {
    return MakeRef(application, kSceneWindowRefClass, window, refnum);
}

SceneElement* GetSceneElementOf(const ProjRef& ref) {
    const auto* const its = dynamic_cast<const AnySceneRef*>(&ref);
    return its ? its->GetElement() : nullptr;
}
SceneNode* GetSceneNodeOfRefnum(uint32_t refnum) {
    return ElementOf<SceneNode>(refnum);
}
SceneTexture* GetSceneTextureOfRefnum(uint32_t refnum) {
    return ElementOf<SceneTexture>(refnum);
}
SceneDrawable* GetSceneDrawableOfRefnum(uint32_t refnum) {
    return ElementOf<SceneDrawable>(refnum);
}

int32_t CompareSceneRefs(uint32_t a, uint32_t b) {
    // Equal numbers are the same without a lookup, even 0 and 0.
    if (a == b) return 1;
    const Held<ProjRef> first = ResolveProjRef(a);
    return first && IsSceneRefClass(first->classId) && CompareProjRefs(a, b);
}
