// Questions of programs about the class file behind a wire, by the numbers of runtime_ueh. Both take the address of a
// variant with an object, whose type names the class. 1109 without a type, 1373 while that class isn't in memory.
#include "UDClass/ClassTypes.h"
#include "archives/QXLibp.h"
#include "execsupp/UniversalEscapeHatch.h"
#include "execsys/UIThreadCall.h"
#include "qxrt/Errors.h"
#include "tdcore/QxVariant.h"

namespace {

MgErr FindClassOfVariant(uint64_t holder, OMUDClassRef* found) {
    const QxVariant* const variant = *reinterpret_cast<const QxVariant* const*>(holder);
    if (!variant || !variant->Type() || variant->Type().TypeCode() == kTCVoid) return kErrUnwritableType;
    *found = FindClassOfType(variant->Type());
    return *found ? MgErr{kErrNone} : kErrClassNotInMemory;
}

// "Qarnix Object" has no file: an empty path.
int64_t GetClassFilePathOfClassType(uint64_t, uint64_t holder, uint64_t path) {
    if (!holder || !path) return kErrBadArg;
    OMUDClassRef udClass;
    if (const MgErr err = FindClassOfVariant(holder, &udClass)) return err;
    const Path file = udClass->Identity().GetPath();
    return (file ? PathRef(file) : PathRef(PathRef::kAbsolute)).CopyToPath(reinterpret_cast<Path*>(path));
}

// Whether programs outside of the class's packed library may use the class. True for a class in no packed library.
int64_t IsClassExportedFromPackedLibrary(uint64_t, uint64_t holder, uint64_t flag) {
    if (!holder || !flag) return kErrBadArg;
    OMUDClassRef udClass;
    if (const MgErr err = FindClassOfVariant(holder, &udClass)) return err;
    bool isExported = true;
    const MgErr err = udClass->Identity().IsInPackedLibrary() ? CallOnUIThread([&] {
        isExported = !QXLibpIdentityIsNotExported(udClass->Identity());
        return MgErr{kErrNone};
    })
                                                              : MgErr{kErrNone};
    *reinterpret_cast<uint8_t*>(flag) = isExported;
    return err;
}

[[maybe_unused]] const bool gIsRegistered =
    (UniversalEscapeHatch::RegisterImplementation(3, GetClassFilePathOfClassType),
     UniversalEscapeHatch::RegisterImplementation(5, IsClassExportedFromPackedLibrary), true);

}  // namespace
