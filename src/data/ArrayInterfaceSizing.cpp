// Resizes arrays that are reached through interfaces.
#include "data/ArrayRoutines.h"
#include "data/InterfaceToDataGenCodeCallbacks.h"
#include "mgcore/DebugStream.h"
#include "typedesc/DSTM.h"

#undef QX_SOURCE_NAME
// Gives one array the dimension sizes of another when both are reached only through interfaces.
// One path stays within the interface's own methods and needs equal numbers of dimensions. The
// other finds the handles behind the interfaces and leaves the work to ArrayResizeTD, with the
// element type given directly or looked up in a type table.
#define QX_SOURCE_NAME "data/datasupp"

MgErr FlatArrayInterfaceResize(IQXArray** slot, IQXArray* like) {
    if (!slot || !*slot || !like) return kErrBadArg;
    uint32_t nDims, likeDims;
    if (const MgErr err = (*slot)->GetNumDims(&nDims)) return err;
    if (const MgErr err = like->GetNumDims(&likeDims)) return err;
    if (nDims != likeDims) return kErrBadArg;
    const AutoDSPtr<uint64_t> sizes(reinterpret_cast<uint64_t*>(DSNewPClr(sizeof(uint64_t) * nDims)));
    if (!sizes) return kErrNoMemory;
    if (const MgErr err = like->GetDimSizes(sizes.Get())) return err;
    return (*slot)->Resize(sizes.Get());
}

MgErr ArrayResize(const TDImpPtr& element, int32_t nDims, IQXArray* array, IQXArray* like) {
    if (!array) return kErrBadArg;
    // Without `like`, likeHandle still points to a null handle, so the last line can dereference
    // it and passes null on.
    UHandle *handle, none = nullptr, *likeHandle = &none;
    HResult result = FindArrayHandle(array, &handle);
    if (result >= 0 && like) result = FindArrayHandle(like, &likeHandle);
    if (result < 0) {
        DbgMsg(kDWarnInternal) << "ArrayResize : We can currently only handle CQXArray interface types";
        return HResultToMgErr(result);
    }
    return ArrayResizeTD(&element, nDims, handle, reinterpret_cast<int32_t**>(*likeHandle));
}

MgErr ArrayInterfaceResizeDSTM(const DSTM* types, uint32_t index, int32_t nDims, IQXArray* array, IQXArray* like) {
    return types ? ArrayResize(DSTMGetTD(*types, index)->type, nDims, array, like) : MgErr{kErrBadArg};
}
