/*
 * Packs bytes into flat variants and gets bytes or text out of them again. Both readers share Read
 * and differ only in the type they ask of the variant. After an error the caller's string still
 * has its old value.
 */
#include "libraries/BytesProperty.h"

#include <memory>

#include "mgcore/MemoryManager.h"
#include "mgcore/StringUtils.h"
#include "tdcore/QXData.h"
#include "tdcore/QxVariant.h"
#include "tdcore/SharedTDs.h"
#include "tdcore/TDArray.h"

// Arrays of bytes and strings have the same layout in memory.
static MgErr Read(const std::string& property, bool isText, std::string* bytes) {
    // The size is passed on as int32_t, which can't hold a larger one.
    if (property.size() > INT32_MAX) return kErrBadArg;
    QxVariant* read = nullptr;
    const MgErr err =
        QxVariantUnFlattenExp(&read, property.data(), static_cast<int32_t>(property.size()), kRunningVersion, 0);
    // Takes ownership before the error is looked at, so that a variant which came along with an
    // error is deleted too.
    const std::unique_ptr<QxVariant> value(read);
    if (err || !value) return err ? err : MgErr{kErrBadArg};
    // Only text demands a string here; for bytes, GetContents decides whether the variant fits.
    if (isText && !value->Type().IsString()) return kErrBadArg;
    AutoDSHandle<LStrHandle> array;
    if (const MgErr failed = value->GetContents(array.Var(), isText ? GetStringTDR() : GetUInt8ArrayTDR()))
        return failed;
    *bytes = LStrHandleToStdString(array.Get());
    return kErrNone;
}
MgErr BytesFromProperty(const std::string& property, std::string* bytes) {
    return Read(property, false, bytes);
}
MgErr TextFromProperty(const std::string& property, std::string* text) {
    return Read(property, true, text);
}

MgErr PropertyFromBytes(const std::string& bytes, std::string* property) {
    AutoDSHandle<LStrHandle> array(StdStringToLStrHandle(bytes)), flat;
    if (!array.Get()) return kErrNoMemory;
    QxVariant value;
    MgErr err = value.SetContents(array.Var(), GetUInt8ArrayTDR());
    if (!err) err = QxVariantFlattenExp(&value, flat.Var(), kRunningVersion);
    if (!err) *property = LStrHandleToStdString(flat.Get());
    return err;
}
