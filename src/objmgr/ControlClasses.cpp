// Controls that a library makes out of VIs have a class of their own, below that of all controls. It is called after
// the library: "Knobs.qxlib:Knob.qxxc:Knob". Contexts that have a library of the same name share the class.
#include <map>

#include "abilities/Above.h"
#include "linker/LinkIdentity.h"
#include "mgcore/QXExcept.h"
#include "objmgr/ObjectManager.h"
#include "qxrt/Errors.h"
#include "tdcore/TDQXObjOMId.h"

static constexpr uint16_t kControl = 6;

static MgErr MakeClass(OMClassMgr& manager, const TDOMIdImpPtr& id, const std::string& name) {
    OMClass* const parent = manager.FindClassById(MakeCanonicalQXObjOMId(kControl, {}));
    if (!parent) return kErrNoRefnumClass;
    const MgErr err = manager.RegisterClass(id, {name, name, name});
    return err ? err : manager.AddParentForClass(manager.FindClassById(id), parent, 0);
}

std::shared_ptr<const OMClass> RegisterOMClass(const LinkIdentity& library, const std::string& fileName,
                                               const std::string& displayName) {
    static auto& known = *new std::map<const OMClass*, std::weak_ptr<const OMClass>>;  // for the UI thread
    std::shared_ptr<const OMClass> made;
    TryMgErr([&]() -> MgErr {
        QualifiedName name = library.GetQualifiedName();
        if (const MgErr err = name.Insert(fileName, name.Size())) return err;
        const TDOMIdImpPtr id = MakeCanonicalQXObjOMIdFull(kControl, {}, FourCC("QXXC"), name);
        OMClassMgr* const manager = OMFindClassMgrForTD(id);
        if (!manager) return kErrNoClassMgr;
        const OMClass* its = manager->FindClassById(id);
        if (const auto found = known.find(its); found != known.end()) made = found->second.lock();
        if (made) return kErrNone;
        if (!its)
            if (const MgErr err = MakeClass(*manager, id, displayName)) return err;
        OMClass* const omClass = manager->FindClassById(id);
        made.reset(omClass, [](OMClass* gone) {
            known.erase(gone);
            if (OMClassMgr* const its = OMFindClassMgrById(kRefnumQXObj)) its->RemoveClass(gone);
        });
        known[omClass] = made;
        return kErrNone;
    });
    return made;
}
