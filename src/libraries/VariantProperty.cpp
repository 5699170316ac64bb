/*
 * Copies one property of a project item into a new variant. The stored type of the property
 * selects both the getter and the type descriptor, and the value is then handed over by its
 * address. GetPropertyAsVariant creates the variant and deletes it again on failure, so that
 * ReadProperty can simply return an error or throw.
 */
#include "libraries/VariantProperty.h"

#include <utility>

#include "libraries/ProjectDataItem.h"
#include "mgcore/MemoryManager.h"
#include "mgcore/PathRef.h"
#include "mgcore/QXExcept.h"
#include "mgcore/StringUtils.h"
#include "tdcore/QXData.h"
#include "tdcore/QxVariant.h"
#include "tdcore/SharedTDs.h"

static MgErr ReadProperty(CProjectDataItem& element, const std::string& name, QxVariant& out) {
    // The value goes in as a bare address, so its C++ type must have the layout that the
    // descriptor names, as int32_t has for GetInt32TDR.
    const auto give = [&out](const auto& value, const TDImpPtr& type) { return out.SetContents(&value, type); };
    const auto giveText = [&](const std::string& text) {
        // The string descriptor stands for a handle, not for a std::string. The holder frees the
        // handle on every way out.
        AutoDSHandle<LStrHandle> handle(StdStringToLStrHandle(text));
        return handle.Get() ? give(*handle.Var(), GetStringTDR()) : MgErr{kErrNoMemory};
    };
    std::string text;
    PathRef path;
    switch (element.GetPropertyType(name)) {
        case kStrProp:
            return element.GetString(name, &text) ? MgErr{kErrBadArg} : giveText(text);
        case kXmlProp:
            return element.GetXml(name, &text) ? MgErr{kErrBadArg} : giveText(text);
        case kRefProp:
            return element.GetRef(name, &text) ? MgErr{kErrBadArg} : giveText(text);
        case kIntProp: {
            int32_t number = 0;
            return element.GetInt(name, &number) ? MgErr{kErrBadArg} : give(number, GetInt32TDR());
        }
        case kUIntProp: {
            uint32_t number = 0;
            return element.GetUInt(name, &number) ? MgErr{kErrBadArg} : give(number, GetUInt32TDR());
        }
        case kDblProp: {
            double number = 0;
            return element.GetDouble(name, &number) ? MgErr{kErrBadArg} : give(number, GetFloat64TDR());
        }
        case kBoolProp: {
            bool on = false;
            // Widened to one byte, since the address of a C++ bool need not fit what the Boolean
            // descriptor describes.
            return element.GetBool(name, &on) ? MgErr{kErrBadArg} : give(static_cast<uint8_t>(on), GetBooleanTDR());
        }
        case kPathProp:
        case kPathRelProp: {
            const bool isRelative = element.GetPropertyType(name) == kPathRelProp;
            if (isRelative ? element.GetPathRel(name, &path) : element.GetPath(name, &path)) return kErrBadArg;
            const AutoPath value(path);
            // A plain Path, so that give takes the address of the path itself and not that of its
            // holder.
            const Path its = value;
            if (const MgErr err = give(its, GetPathTDR())) return err;
            const uint8_t on = 1;
            // The attribute is added after the contents, and only for relative paths: its absence
            // marks the other kind.
            return isRelative ? out.SetAttribute(kPathIsRelative, &on, GetBooleanTDR()) : MgErr{kErrNone};
        }
        case kBinProp: {
            // The size is passed on as int32_t, so longer data is refused before the cast.
            if (element.GetBin(name, &text) || text.size() > INT32_MAX) return kErrBadArg;
            QxVariant* value = nullptr;
            MgErr err =
                QxVariantUnFlattenExp(&value, text.data(), static_cast<int32_t>(text.size()), kRunningVersion, 0);
            if (!err) err = out.Copy(value);
            delete value;
            return err;
        }
        case kNoProp:
            break;
    }
    return kErrBadArg;
}

MgErr GetPropertyAsVariant(CProjectDataItem& element, const std::string& name, QxVariant** out, bool* found) {
    const bool isThere = element.HasProperty(name);
    if (found) *found = isThere;
    if (!out) return kErrNone;
    // The caller's old variant is deleted even when the property doesn't exist, so *out must be
    // null or own a variant on entry.
    delete std::exchange(*out, nullptr);
    if (!isThere) return kErrNone;
    *out = QxVariant::Create();
    if (!*out) return kErrNoMemory;
    const MgErr err = TryMgErr([&] { return ReadProperty(element, name, **out); });
    // After a failure *out is null, while *found still says true.
    if (err) delete std::exchange(*out, nullptr);
    return err;
}
