// The nodes that pass values to Python, call functions, and fetch values back.
#include <cstring>

#include "PythonSupport/PythonSessions.h"
#include "PythonSupport/PythonTypes.h"
#include "execsupp/TextResults.h"
#include "mgcore/KeptModes.h"
#include "mgcore/PathRef.h"
#include "mgcore/QXExcept.h"
#include "mgcore/Settings.h"
#include "qxrt/Errors.h"
#include "qxrt/Python.h"
#include "tdcore/QXDataPtr.h"
#include "tdcore/TDArray.h"
#include "typedesc/DSTM.h"

static bool AllowsNames(uint8_t named) {
    return named && GetSetting("AllowMarshalToNamedTuple");
}

MgErr QXObjectToPyObject(uint32_t session, const void* value, const DSTM* types, uint32_t type, void* object,
                         LStrHandle* errorText) {
    return QXObjectToPyObjectEx2(session, value, types, type, object, errorText, 0, 0);
}
MgErr QXObjectToPyObjectEx(uint32_t session, const void* value, const DSTM* types, uint32_t type, void* object,
                           LStrHandle* errorText, uint8_t numpy) {
    return QXObjectToPyObjectEx2(session, value, types, type, object, errorText, numpy, 0);
}
MgErr QXObjectToPyObjectEx2(uint32_t session, const void* value, const DSTM* types, uint32_t type, void* object,
                            LStrHandle* errorText, uint8_t numpy, uint8_t named) {
    const std::shared_ptr<PythonSession> used = gPythonSessions.Find(session);
    if (!used) return kErrNoPythonSession;
    return TryMgErr([&]() -> MgErr {
        const TDImpPtr& td = types->Get(type).type;
        struct {  // stands in for a refnum
            PythonObjectHandle* object;
            PythonSessionHandle* session;
        } held = {};
        std::shared_ptr<PythonObject> holds;
        if (td.IsPythonObjectRefnum()) {
            uint32_t refnum;
            std::memcpy(&refnum, value, sizeof refnum);
            holds = gPythonObjects.Find(refnum);
            if (!holds) return kErrNoPythonObject;
            if (holds->session != session) return kErrPythonOtherSession;
            held = {holds->handle, used->handle};
        }
        const PythonType python(td, {numpy != 0, AllowsNames(named)});
        const PythonSerializerScope serializer;
        PythonErrorText error;
        const KeptModes kept;  // it may load the libraries of numpy
        const int32_t status = Python().MarshallIn(object, used->handle, holds ? &held : value, python.Get(),
                                                   serializer.Get(), error.text, error.kSize);
        return status ? ReportPythonError(status, error, nullptr, nullptr, errorText) : MgErr{kErrNone};
    });
}

// The type with arrays of any size in place of those whose size is fixed or limited: Python's lists have their own.
// Null when it has no such arrays.
static TDImpPtr WithAnySizes(const TDImpPtr& type) {
    const auto all = [](const TDImpPtr&) { return true; };
    const auto isFixed = [](const TDImpPtr& node) {
        return node.IsArray() && DimSizeCode(node) != TDArrayBaseImp::kVariable;
    };
    if (!type.Traverse([&](const TDImpPtr& node) { return int32_t{isFixed(node)}; }, all)) return {};
    TDImpPtr copy = type.StrippedCopy();
    if (!copy) throw std::bad_alloc();
    copy.TraverseW(
        [&](TDImpPtr& node, bool*) {
            MgErr err = kErrNone;
            for (uint32_t i = 0; node.IsArray() && i < node.NumDims() && !err; i++)
                err = node.SetDimSize(i, TDArrayBaseImp::kVariable);
            return int32_t{err};
        },
        all);
    return copy.Canonical();
}

MgErr PyObjectToQXObject(uint32_t session, void* value, const DSTM* types, uint32_t type, void* object, uint8_t typed,
                         MgErr err, LStrHandle* errorText) {
    if (!object) return err;
    const std::shared_ptr<PythonSession> used = gPythonSessions.Find(session);
    if (!used) return kErrNoPythonSession;
    auto* const given = static_cast<PythonObjectHandle*>(object);
    PythonErrorText error;
    const auto answer = [&](int32_t status) {
        return err || !status ? err : ReportPythonError(status, error, nullptr, nullptr, errorText);
    };
    if (!typed)
        return answer(
            Python().MarshallOut(used->handle, given, value, nullptr, nullptr, false, error.text, error.kSize));
    return TryMgErr([&]() -> MgErr {
        const TDImpPtr& td = types->Get(type).type;
        const TDImpPtr any = WithAnySizes(td);
        const QXLocalValue answered(any ? any : GetVoidTDR());
        if (any) td.CopyDataConvert(any, value, answered.data);  // what Python doesn't know stays, such as paths
        const PythonType python(any ? any : td, {});
        const PythonSerializerScope serializer;
        PythonObjectHandle* held = nullptr;  // has 8 bytes, where the refnum has 4
        const bool isObject = td.IsPythonObjectRefnum();
        void* const out = isObject ? &held : any ? answered.data : value;
        const int32_t status = Python().MarshallOut(used->handle, given, out, python.Get(), serializer.Get(), true,
                                                    error.text, error.kSize);
        if (status) return answer(status);
        if (python.IsOutOfMemory()) return err ? err : MgErr{kErrNoMemory};
        const MgErr converted = any ? any.CopyDataConvert(td, answered.data, value) : MgErr{kErrNone};
        if (!isObject) return err ? err : converted;
        uint32_t refnum = 0;
        const MgErr made = NewPythonObjectRefnum(held, session, &refnum);
        std::memcpy(value, &refnum, sizeof refnum);
        return err ? err : made;
    });
}

MgErr CallPythonFunction(uint32_t session, Path module, LStrHandle function, UHandle parameters, void** result,
                         const DSTM* types, uint32_t resultType, LStrHandle* errorText) {
    return CallPythonFunctionEx(session, module, function, parameters, result, types, resultType, 0, errorText);
}
MgErr CallPythonFunctionEx(uint32_t session, Path module, LStrHandle function, UHandle parameters, void** result,
                           const DSTM* types, uint32_t resultType, uint8_t named, LStrHandle* errorText) {
    constexpr size_t kFirstParameter = 8;
    const std::shared_ptr<PythonSession> used = gPythonSessions.Find(session);
    if (!used) return kErrNoPythonSession;
    return TryMgErr([&]() -> MgErr {
        const PathRef file(module), parent = file.Parent();
        const char* const format = PathRefFormatCommandLine();
        const std::string path = file.ToString(format);
        // Paths without components have no text. A module without a folder is looked for by Python.
        const std::string folder = parent.Depth() ? parent.ToString(format) : path.starts_with('/') ? "/" : "";
        const std::string fileName = file.ElementName(), name = fileName.substr(0, fileName.rfind('.'));
        const std::string called(TextOf(function));
        uint32_t count = 0;
        if (parameters) std::memcpy(&count, *parameters, sizeof count);
        const PythonType python(types->Get(resultType).type, {false, AllowsNames(named)});
        PythonObjectHandle* object = nullptr;
        PythonErrorText error;
        const KeptModes kept;  // the module may load libraries that change the floating-point mode
        const int32_t status = Python().CallPythonFunction(
            &object, used->handle, folder.c_str(), name.c_str(), called.c_str(),
            parameters ? *parameters + kFirstParameter : nullptr, count, python.Get(), error.text, error.kSize);
        if (status) return ReportPythonError(status, error, path.c_str(), called.c_str(), errorText);
        if (result) *result = object;
        return kErrNone;
    });
}
