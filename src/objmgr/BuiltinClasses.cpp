// The managers of the classes that the engine knows from the start. The largest family are the application's own
// objects: their classes stand in the application server's table. References that also tell the type of the object's
// data get classes below these.
#include "mgcore/ResourceManager.h"
#include "objmgr/ObjectManager.h"
#include "tdcore/TDQXObjOMId.h"
#include "tdcore/TDRefnumImp.h"
#include "typedesc/CompatibilityTypes.h"
#include "typedesc/ObjectClasses.h"

namespace {

class OMQXClass final : public OMClass {
    static constexpr uint16_t kAlwaysShown = 71;
    bool MatchesId(const TDOMIdImpPtr& id) const override {
        constexpr uint32_t kNamesBelow = 32;
        return Id() && id && !Id()->Compare(id.Get(), kNamesBelow);
    }
    bool IsShown() const override { return !Id()->IsStrictType() || QXObjClassIDOf(Id()) == kAlwaysShown; }
};

// Initialise registers a class for the rows of the class table and links them to their parents;
// CreateClassOnDemand later hangs strict classes below these. Both rely on FindClassById to decide
// which class an id means.
class OMQXObjClassMgr final : public OMClassMgr {
    bool AcceptsKind(uint16_t kind) const override { return kind == kRefnumQXObj; }
    OMClass* NewClass(const TDOMIdImpPtr&) override { return new OMQXClass; }
    // Answers the class that a library defines, while the library is in memory; else the class from which it descends.
    OMClass* FindClassById(const TDOMIdImpPtr& id) const override {
        const TDOMIdRead<TDQXObjOMIdImp> wanted(id);
        const auto classes = GetClasses();
        // An id of another sort, or one without a class name, makes the count 0 and goes straight
        // to the base class's search. Otherwise the list is searched from its end, and both the
        // name and MatchesId must agree.
        for (size_t i = wanted && wanted->ClassName().Size() ? classes->size() : 0; i-- > 0;) {
            const TDOMIdRead<TDQXObjOMIdImp> its((*classes)[i]->Id());
            if (its && its->ClassName() == wanted->ClassName() && (*classes)[i]->MatchesId(id))
                return (*classes)[i].Get();
        }
        return OMClassMgr::FindClassById(id);
    }

    MgErr Initialise() override {
        const int32_t count = QXObjClassCount();
        for (int32_t row = 0; row < count; row++) {
            const TDOMIdImpPtr& id = GetOMIdPtr(QXObjClassType(row));
            if (!id) return kErrBadArg;
            const std::string name = "QXObj" + std::to_string(row);
            if (const MgErr err = RegisterClass(id, {name, name, name})) return err;
        }
        // A second pass, because a parent may stand in a later row than its child: all classes
        // must be registered before any can be linked.
        for (int32_t row = 0; row < count; row++) {
            const int32_t parent = QXObjClassParent(row);
            if (parent < 0) continue;
            OMClass *const omClass = FindClassById(GetOMIdPtr(QXObjClassType(row))), *const parentClass =
                                                                                         FindClassById(GetOMIdPtr(
                                                                                             QXObjClassType(parent)));
            // Two rows can lead to the same class, which must not become its own parent.
            if (omClass == parentClass) continue;
            if (const MgErr err = AddParentForClass(omClass, parentClass, 0)) return err;
        }
        return kErrNone;
    }

    MgErr CreateClassOnDemand(const TDOMIdImpPtr& id) override {
        // Success doesn't promise a class: for an id that is not strict nothing is made, and the
        // caller still gets kErrNone.
        if (!id->IsStrictFunctionType() && !id->IsStrictType()) return kErrNone;
        // Held from the search to the registration, so that two threads asking for the same id
        // can't both register it.
        const ObjMgrLock lock;
        if (FindClassById(id)) return kErrNone;
        const TDOMIdRead<TDQXObjOMIdImp> strict(id);
        // The same id with its second part left empty, which names the class without the strict
        // type. If the library's class isn't found, FindClassById falls back to an ancestor, which
        // then becomes the parent.
        const TDOMIdImpPtr plain =
            MakeCanonicalQXObjOMIdFull(strict->ClassID(), {}, strict->LibraryCode(), strict->ClassName());
        OMClass* const parent = FindClassById(plain);
        if (!parent) return kErrBadArg;
        // Interface types are numbered from 0 in the order of their creation, and a number is used
        // up even if registering fails. Other strict classes take the parent's name and a suffix
        // from the string resources.
        const std::string name = id->IsStrictFunctionType() ? "VI Interface Type " + std::to_string(m_interfaces++)
                                                            : parent->Names().dataName + StrictSuffix();
        if (const MgErr err = RegisterClass(id, {name, name, name})) return err;
        // RegisterClass answers only an error, so the new class has to be looked up by its id.
        return AddParentForClass(FindClassById(id), parent, 0);
    }

    static std::string StrictSuffix() {
        constexpr int32_t kSuffixes = 19100;
        return GetAppIndString(kSuffixes, 1);
    }
    int32_t m_interfaces = 0;  // guarded by ObjMgrLock
};

class OMSimpleClassMgr : public OMClassMgr {
public:
    explicit OMSimpleClassMgr(uint16_t kind) : m_kind(kind) {}
    bool AcceptsKind(uint16_t kind) const override { return kind == m_kind; }
    OMClass* FindClassById(const TDOMIdImpPtr& id) const override {
        if (m_kind != kRefnumUserEvent) return OMClassMgr::FindClassById(id);
        const auto classes = GetClasses();  // all user events are of one class
        // Null until a first class has been registered; after that, which accepted id is asked for
        // makes no difference.
        return AcceptsId(id) && !classes->empty() ? classes->front().Get() : nullptr;
    }

private:
    const uint16_t m_kind;
};

class OMEventRegClassMgr final : public OMSimpleClassMgr {
public:
    OMEventRegClassMgr() : OMSimpleClassMgr(kRefnumEventReg) {}
    MgErr Initialise() override {
        // The id carries the kind alone. Registering it at the start gives the base class's
        // search, which this kind uses, something to find.
        return RegisterClass(NewOMIdOfKind(kRefnumEventReg), {"EventReg", "EventRegister", "EventReg"});
    }
};

}  // namespace

std::unique_ptr<OMClassMgr> NewQXObjClassMgr() {
    return std::make_unique<OMQXObjClassMgr>();
}
std::unique_ptr<OMClassMgr> NewEventRegClassMgr() {
    return std::make_unique<OMEventRegClassMgr>();
}
std::unique_ptr<OMClassMgr> NewSimpleClassMgr(uint16_t kind) {
    return std::make_unique<OMSimpleClassMgr>(kind);
}
