#include "kelvast/VBXPath.h"

#include "mgcore/StringUtils.h"
#include "variable/Above.h"
#include "wuq_shared/Exception.h"
#include "wuq_shared/TrevanoURL.h"

using zd::pemso::Segment;
using zd::pemso::TrevanoURL;
using zd::pemso::WideString;

static WideString Wide(const std::string& text) {
    return WideString(UTF8ToWString(text).c_str());
}
static std::string Narrow(const WideString& text) {
    return WStringToUTF8(text.CStr());
}

static TrevanoURL PathOnHost(const WideString& host) {
    TrevanoURL path;
    path.SetType(TrevanoURL::Absolute);
    path.AppendSegment(Segment(0, host));
    return path;
}

static std::string CompletePath(const TrevanoURL& name, uint64_t context) {
    constexpr uint32_t kSeparator = '\\';
    const uint32_t count = name.GetSegmentCount(), type = name.GetType();
    if (count == 1) {
        TrevanoURL path = PathOnHost(L"localhost");
        path.AppendSegment(Segment(kSeparator, L"Qarnix"));
        path.AppendPath(name, kSeparator);
        return Narrow(path.ToString());
    }
    if (count < 2 || (type != TrevanoURL::Absolute && type != TrevanoURL::LocalMachine)) return Narrow(name.ToString());
    const bool hasHost = type == TrevanoURL::Absolute;
    const std::string host = hasHost ? ResolveMachineAlias(context, Narrow(name[0].GetName())) : "localhost";
    TrevanoURL path = PathOnHost(Wide(host));
    path.AppendPath(TrevanoURL(name.begin() + hasHost, name.end(), TrevanoURL::Relative), kSeparator);
    return Narrow(path.ToString());
}

MgErr NameToVBXPath(const std::string& name, uint64_t context, std::string* path) try {
    path->clear();
    const WideString text = Wide(name);
    if (zd::pemso::IsAcceptedPathText(text)) {
        *path = CompletePath(TrevanoURL(text), context);
        return kErrNone;
    }
    // An alias may be no host name.
    if (!name.starts_with("\\\\")) return kErrNone;
    const size_t end = name.find('\\', 2);
    const std::string host = name.substr(2, end - 2), address = ResolveMachineAlias(context, host);
    if (address == host) return kErrNone;
    *path = "\\\\" + address;
    if (end != std::string::npos) *path += Narrow(TrevanoURL(Wide(name.substr(end))).ToString());
    return kErrNone;
} catch (const zd::pemso::exception::Exception&) {
    return kErrBadArg;
}
