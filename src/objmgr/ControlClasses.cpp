// Controls that a library makes out of VIs have a class of their own, below that of all controls. Its name contains
// that of the library: "Knobs.qxlib:Knob.qxxc:Knob". Contexts that have libraries of the same name share the class.
#include <map>

#include "abilities/Above.h"
#include "linker/LinkIdentity.h"
#include "mgcore/QXExcept.h"
#include "objmgr/ObjectManager.h"
#include "qxrt/Errors.h"
#include "tdcore/TDQXObjOMId.h"

std::shared_ptr<const OMClass> RegisterOMClass(const LinkIdentity& library, const std::string& fileName,
                                               const std::string& displayName) {
    constexpr uint16_t kControl = 6;
    static auto& known = *new std::map<std::string, std::weak_ptr<const OMClass>>;  // used on the UI thread alone
    std::shared_ptr<const OMClass> its;
    TryMgErr([&]() -> MgErr {
        QualifiedName name = library.GetQualifiedName();
        if (const MgErr err = name.Insert(fileName, name.Size())) return err;
        std::weak_ptr<const OMClass>& place = known[library.GetDisplayString()];
        if ((its = place.lock())) return kErrNone;
        OMClassMgr* const manager = OMFindClassMgrById(kRefnumQXObj);
        OMClass* const parent = manager ? manager->FindClassById(MakeCanonicalQXObjOMId(kControl, {})) : nullptr;
        if (!parent) return kErrNoRefnumClass;
        const TDCountedRef<OMClass> made(new OMClass);
        made->Init(MakeCanonicalQXObjOMIdFull(kControl, {}, FourCC("QXXC"), name),
                   {displayName, displayName, displayName});
        if (const MgErr err = manager->AddParentForClass(made.Get(), parent, 0)) return err;
        place = its = std::shared_ptr<const OMClass>(made.Get(), [made](const OMClass*) {
            if (OMClassMgr* const now = OMFindClassMgrById(kRefnumQXObj)) now->RemoveClass(made.Get());
        });
        return manager->AddClass(made.Get());
    });
    return its;
}
