#include "variable/dynamic/IOProxy.h"

#include <algorithm>

#include "mgcore/MGAppInterface.h"
#include "mgcore/QXExcept.h"
#include "objmgr/SessionKinds.h"
#include "qxrt/Errors.h"
#include "tdcore/QXDataPtr.h"
#include "tdcore/SharedTDs.h"
#include "tdcore/TDArray.h"
#include "variable/Status.h"
#include "variable/URL.h"
#include "wuq_shared/TextEncoding.h"

namespace zd::variable::dynamic {

namespace {

std::string HostOf(const URL& url) {
    return NarrowString(url.GetHost()).CStr();
}
std::string Base64(const std::string& text) {
    return pemso::Base64Encode({text.data(), static_cast<uint32_t>(text.size())}).CStr();
}

// The common reflected CRC-32, but it starts at 0 and isn't inverted.
uint32_t ChecksumOf(const std::string& text) {
    uint32_t crc = 0;
    for (const char sign : text) {
        crc ^= static_cast<uint8_t>(sign);
        for (int32_t bit = 0; bit < 8; bit++) crc = crc >> 1 ^ (crc & 1 ? 0xEDB88320u : 0);
    }
    return crc;
}

struct ClassLine {
    ClassLine& operator<<(const std::string& item) {
        text += item + ';';
        return *this;
    }
    ClassLine& operator<<(int32_t number) { return *this << std::to_string(number); }
    std::string text;
};

// Adds the classes that libraries have registered below a class, at all levels.
void AddRegistered(const TDOMIdImpPtr& id, size_t* count, FormFields* form) {
    const OMRCGenClassMgr* const family = FindGenericClassMgr(id);
    const OMClass* const parent = family ? family->FindClassById(id) : nullptr;
    if (!parent) return;
    for (const OMClass* const child : family->FindSubclasses(parent)) {
        const OMRCGenClass* const described = FindGenericClass(child->Id());
        if (!described) continue;
        const SesnKindInfo info = described->props.Info();
        ClassLine line;
        line << family->ClassName() << child->Names().name << info.LibraryPath();
        for (const ProcSelection which : {kProcOpen, kProcClose, kProcCloseProxy, kProcEventReg, kProcEventFree,
                                          kProcOpenWithContext, kProcOpenWithContextProxy, kProcLeafClassForTag})
            line << info.procs[which];
        line << parent->Names().name << OMIdKind(id) << static_cast<int32_t>(info.cleanupMode)
             << static_cast<int32_t>(info.libraryFlag) << int32_t{info.isGeneric} << int32_t{family->HasOrderedNames()};
        form->Add("child", (*count)++, line.text);
        AddRegistered(child->Id(), count, form);
    }
}

class Records {
public:
    explicit Records(const void* begin) : m_begin(static_cast<const char*>(begin)) {}
    const char* Text(uint64_t offset) const { return offset ? m_begin + offset : ""; }
    const ClassRecord* At(uint64_t offset) const {
        return offset ? reinterpret_cast<const ClassRecord*>(m_begin + offset) : nullptr;
    }
    std::string Line(const ClassRecord& record) const {
        ClassLine line;
        line << Text(record.family) << Text(record.name);
        for (const uint64_t text : record.texts) line << Text(text);
        line << Text(record.text);
        for (const uint64_t text : record.moreTexts) line << Text(text);
        const ClassRecord* const parent = At(record.parent);
        line << (parent ? Text(parent->name) : "") << record.kind;
        for (const int32_t value : record.values) line << value;
        return line.text;
    }
    // Adds all classes below a record. If the record has none, only the object manager knows them.
    void AddDescendants(const ClassRecord& record, size_t* count, FormFields* form) const {
        if (!record.firstChild)
            AddRegistered(MakeSesnKindId(static_cast<uint16_t>(record.kind), Text(record.family), Text(record.name)),
                          count, form);
        for (const ClassRecord* child = At(record.firstChild); child; child = At(child->nextSibling)) {
            form->Add("child", (*count)++, Line(*child));
            AddDescendants(*child, count, form);
        }
    }

private:
    const char* const m_begin;
};

}  // namespace

IOObjectProxied::IOObjectProxied(URL::Ptr url, ConnectionWord word)
    : IObject(std::move(url), "", "IOObjectProxied"), m_service(HostOf(GetURL()), word) {}

uint32_t IOObjectProxied::GetAccessCapabilities(Status* status) const {
    Fail(status, kErrOnlyOnItsMachine, __LINE__);
    return 0;
}

// ---- Requests

void IOObjectProxied::Create(const HeaderLines& headers, const FormFields& form, ConnectionWord word, Status* status) {
    const std::string reply = m_service.Send(ControllerService::kPut, "ioobjectproxied", headers, form, word, status);
    if (!status->IsError()) m_session = ReplyFields(reply).Next(status);
}

std::string IOObjectProxied::GetProperties(const FormFields& form, ConnectionWord word, Status* status) const {
    if (m_session.empty()) Fail(status, kErrNoControllerSession, __LINE__);
    return m_service.Send(ControllerService::kPost, "properties/" + m_session, {}, form, word, status);
}
std::string IOObjectProxied::InvokeMethod(const HeaderLines& headers, const FormFields& form, ConnectionWord word,
                                          Status* status) const {
    if (m_session.empty()) Fail(status, kErrNoControllerSession, __LINE__);
    return m_service.Send(ControllerService::kPost, "method/" + m_session, headers, form, word, status);
}
void IOObjectProxied::Delete(const HeaderLines& headers, ConnectionWord word, Status* status) const {
    if (m_session.empty()) Fail(status, kErrNoControllerSession, __LINE__);
    m_service.Send(ControllerService::kDelete, m_session, headers, {}, word, status);
}

// ---- Versions and classes

bool IOObjectProxied::GetVersion(ConnectionWord word, Status* status) {
    constexpr uint32_t kOwnProtocol = 3, kBeforeVersions = 0x11008008;
    const HeaderLines headers =
        HeaderLines().Add("x-zd-client-side-version", kOwnProtocol).Add("x-zd-oldest-compatible-version", kOwnProtocol);
    const std::string reply = m_service.Send(ControllerService::kGet, "version", headers, {}, word, status);
    if (status->IsError()) return false;
    ReplyFields fields(reply);
    if (!fields.NextNumber(status)) return false;
    for (int64_t left = fields.NextNumber(status); left > 0 && !fields.IsAtEnd(); left--) {
        const std::string entry(fields.NextOrEmpty());  // a name and its checksums, each followed by a semicolon
        const size_t name = std::min(entry.find(';'), entry.size());
        std::vector<std::string>& checksums = ChecksumsOf(entry.substr(0, name));
        for (size_t at = name + 1; at < entry.size();) {
            const size_t end = std::min(entry.find(';', at), entry.size());
            const std::string checksum = entry.substr(at, end - at);
            if (std::find(checksums.begin(), checksums.end(), checksum) == checksums.end())
                checksums.push_back(checksum);
            at = end + 1;
        }
    }
    uint32_t version = kBeforeVersions;
    if (!fields.IsAtEnd()) {
        fields.NextOrEmpty();
        version = static_cast<uint32_t>(fields.NextNumber(status));
    }
    m_service.SetNegotiatedVersion(std::min(MGApp() ? MGApp()->GetAppAPIVersion() : version, version));
    return true;
}

std::vector<std::string>& IOObjectProxied::ChecksumsOf(const std::string& className) {
    const auto known = std::find_if(m_classes.begin(), m_classes.end(),
                                    [&](const RegisteredClass& one) { return one.name == className; });
    return known == m_classes.end() ? m_classes.emplace_back(RegisteredClass{className, {}}).checksums
                                    : known->checksums;
}

void IOObjectProxied::RegisterClass(const std::string& className, const void* block, const ClassRecord& record,
                                    bool force, ConnectionWord word, std::string* leafClass, std::string* tag,
                                    Status* status) {
    if (status->IsError()) return;
    const Records records(block);
    std::vector<const ClassRecord*> line;
    for (const ClassRecord* one = &record; one; one = records.At(one->parent)) line.push_back(one);
    FormFields form;
    for (size_t i = 0; i < line.size(); i++) form.Add("parent", i, records.Line(*line[line.size() - 1 - i]));
    form.Add("parentCount", static_cast<int64_t>(line.size()));
    size_t children = 0;
    records.AddDescendants(record, &children, &form);
    form.Add("childCount", static_cast<int64_t>(children));

    const std::string checksum = std::to_string(ChecksumOf(form.Text()));
    std::vector<std::string>& known = ChecksumsOf(className);
    const bool isKnown = std::find(known.begin(), known.end(), checksum) != known.end();
    if (force && isKnown) return;
    HeaderLines headers;
    headers.Add("x-zd-tag", Base64(GetURL().ToString(true).CStr())).Add("x-zd-configured-class", className);
    if (!isKnown) headers.Add("x-zd-class-hierarchy-crc", checksum);
    std::string path = "class/";
    for (const char sign : className) sign == ' ' ? path.append("%20") : path.append(1, sign);
    const std::string reply = m_service.Send(isKnown ? ControllerService::kGet : ControllerService::kPut, path, headers,
                                             isKnown ? FormFields() : form, word, status);
    if (status->IsError()) return;
    ReplyFields fields(reply);
    const std::string first(fields.Next(status)), second(fields.Next(status));
    if (status->IsError()) return;
    if (leafClass) *leafClass = first;
    if (tag) *tag = pemso::Base64Decode(NarrowString(second.c_str())).CStr();
    if (!isKnown) known.push_back(checksum);
}

void IOObjectProxied::ProxyRegisterClasses(const void* records, const ClassRecord& record, ConnectionWord word,
                                           Status* status) {
    RegisterClass(Records(records).Text(record.name), records, record, true, word, nullptr, nullptr, status);
}
void IOObjectProxied::ResolveClass(const std::string& className, const void* records, const ClassRecord& record,
                                   ConnectionWord word, std::string* leafClass, std::string* tag, Status* status) {
    RegisterClass(className, records, record, false, word, leafClass, tag, status);
}

int32_t GetRemoteIOAttributes(const URL& url, const std::string& requested, const BrowseCall& call, std::string* path,
                              std::string* className) {
    Status status;
    IOObjectProxied proxy(url.Clone(), call.word);
    const bool speaks = proxy.GetVersion(call.word, &status);
    if (status.IsError()) return status.code;
    if (!speaks || !call.classes) return kErrControllerProtocol;
    proxy.ResolveClass(requested, call.classes, *static_cast<const ClassRecord*>(call.classes), call.word, className,
                       path, &status);
    return status.code;
}

// ---- URLs

void IOObjectProxied::RewriteLocalURLs(const TDImpPtr& type, void* value, Status* status) const {
    if (status->IsError()) return;
    if (type.IsArrayBase()) {
        const TDImpPtr& element = GetEltTDRFromContainer(type);
        auto* const array = *static_cast<UHandle*>(value);
        if (!array) return;
        size_t count = 1;
        for (uint32_t i = 0; i < type.NumDims(); i++)
            count *= static_cast<uint32_t>(reinterpret_cast<int32_t*>(*array)[i]);
        for (size_t i = 0; i < count; i++)
            RewriteLocalURLs(element, ArrayElts(type, array) + i * element.DataSize(), status);
        return;
    }
    if (!type.IsStringOrSubString() && !type.IsTagRefnum()) return;
    QXLocalValue held(GetStringTDR());  // converts to text: refnums of I/O names have one, too
    std::string text;
    if (type.CopyDataConvert(held.type, value, held.data) || held.GetString(&text)) return;
    if (text.empty()) return;
    const URL::Ptr url = ParseURL(NarrowString(text.c_str()), nullptr, status);
    if (!url || !url->IsLocal() || url->GetPathKind() == URL::kRootless) return;
    const size_t host = text.find("//");  // finds the host's place, since the path may hold the same name
    if (host == std::string::npos || text.compare(host + 2, 9, "localhost")) return;
    std::string remote = HostOf(GetURL());
    if (remote.find(':') != std::string::npos) remote = '[' + remote + ']';
    text.replace(host + 2, 9, remote);
    MgErr err = held.SetString(text);
    if (!err) err = held.type.CopyDataConvert(type, held.data, value);
    Fail(status, err, __LINE__);
}

}  // namespace zd::variable::dynamic
