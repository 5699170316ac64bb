#include "project/ProjectItemProperties.h"

#include <utility>

#include "context/ContextParts.h"
#include "context/QXTarget.h"
#include "libraries/ProjectXMLFormat.h"
#include "mgcore/MemoryManager.h"
#include "mgcore/PathRef.h"
#include "mgcore/QXExcept.h"
#include "mgcore/StringUtils.h"
#include "project/Project.h"
#include "project/ProjectItemNotify.h"
#include "tdcore/QXData.h"
#include "tdcore/QXDataPtr.h"
#include "tdcore/QxVariant.h"
#include "tdcore/SharedTDs.h"

// A path that is stored relative to the project says so.
static constexpr const char* kIsRelative = "ZD_LIBPROP_PERSISTRELATIVE";

static MgErr ReadProperty(CProjectDataItem& element, const std::string& name, QxVariant& out) {
    const auto give = [&out](const auto& value, const TDImpPtr& type) { return out.SetContents(&value, type); };
    const auto giveText = [&](const std::string& text) {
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
            return element.GetBool(name, &on) ? MgErr{kErrBadArg} : give(static_cast<uint8_t>(on), GetBooleanTDR());
        }
        case kPathProp:
        case kPathRelProp: {
            const bool isRelative = element.GetPropertyType(name) == kPathRelProp;
            if (isRelative ? element.GetPathRel(name, &path) : element.GetPath(name, &path)) return kErrBadArg;
            const AutoPath value(path);
            const Path its = value;
            if (const MgErr err = give(its, GetPathTDR())) return err;
            const uint8_t on = 1;
            return isRelative ? out.SetAttribute(kIsRelative, &on, GetBooleanTDR()) : MgErr{kErrNone};
        }
        case kBinProp: {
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

MgErr GetItemPropertyAsVariant(const CProjectItem& item, const std::string& name, QxVariant** out, bool* found) {
    const CProjectDataItem::Ref& element = item.GetDataItem();
    return element ? GetPropertyAsVariant(*element, name, out, found) : MgErr{kErrBadArg};
}
MgErr GetPropertyAsVariant(CProjectDataItem& element, const std::string& name, QxVariant** out, bool* found) {
    const bool isThere = element.HasProperty(name);
    if (found) *found = isThere;
    if (!out) return kErrNone;
    delete std::exchange(*out, nullptr);
    if (!isThere) return kErrNone;
    *out = QxVariant::Create();
    if (!*out) return kErrNoMemory;
    const MgErr err = TryMgErr([&] { return ReadProperty(element, name, **out); });
    if (err) delete std::exchange(*out, nullptr);
    return err;
}

static MgErr WriteProperty(CProjectDataItem& element, const std::string& name, const QxVariant& value, bool saved,
                           bool isXml) {
    const QXDataPtr data{value.Type(), value.Data()};
    const auto isWithin = [&](double least, double most) {
        const double number = data.GetDouble();
        return number >= least && number <= most;
    };
    const TDImpPtr& type = value.Type();
    const uint16_t code = type.PlainCode();
    std::string text;
    if (type.IsBoolean()) {
        element.SetBool(name, *static_cast<const uint8_t*>(value.Data()) != 0, saved);
    } else if (type.IsString() && !data.GetString(&text)) {
        isXml ? element.SetXml(name, text, saved) : element.SetString(name, text, saved);
    } else if (type.IsPath()) {
        const Path path = *static_cast<const Path*>(value.Data());
        uint8_t isRelative = 0;
        if (value.HasAttribute(kIsRelative)) value.GetAttribute(kIsRelative, &isRelative, GetBooleanTDR());
        isRelative ? element.SetPathRel(name, PathRef(path), saved) : element.SetPath(name, PathRef(path), saved);
    } else if (code >= kTCUInt8 && code <= kTCUInt64 && isWithin(0, UINT32_MAX)) {
        element.SetUInt(name, static_cast<uint32_t>(data.GetInt32()), saved);
    } else if (code >= kTCInt8 && code <= kTCInt64 && isWithin(INT32_MIN, INT32_MAX)) {
        element.SetInt(name, data.GetInt32(), saved);
    } else if (code == kTCFloat32 || code == kTCFloat64) {
        element.SetDouble(name, saved, data.GetDouble());
    } else {
        AutoDSHandle<LStrHandle> flat;
        if (const MgErr err = QxVariantFlattenExp(&value, flat.Var(), kRunningVersion)) return err;
        element.SetBin(name, LStrHandleToStdString(flat.Get()), saved);
    }
    return kErrNone;
}

MgErr SetItemProperty(CProjectItem& item, const std::string& name, const QxVariant& value, bool saved, bool isXml) {
    const CProjectDataItem::Ref element = item.GetDataItem();
    if (!element) return kErrBadArg;
    std::string old;
    element->GetString(name, &old);
    // The address of a machine is that of its context, too.
    const QXContext* const context = name == "alias.value" && item.GetTarget() == &item && element->HasProperty(name)
                                         ? item.GetItemAppContext()
                                         : nullptr;
    if (const MgErr err = TryMgErr([&] { return WriteProperty(*element, name, value, saved, isXml); })) return err;
    std::string address;
    if (context && !element->GetString(name, &address)) context->Parts().binding->SetAddress(address);
    TellPropertyChange(item, name, old);
    return kErrNone;
}
