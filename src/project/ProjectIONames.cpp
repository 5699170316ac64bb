#include "project/ProjectIONames.h"

#include <atomic>

#include "IO/NameProvider.h"
#include "IO/TagService.h"
#include "context/Above.h"
#include "mgcore/QXExcept.h"
#include "mgcore/StringUtils.h"
#include "project/ProjectTexts.h"
#include "project/Providers.h"
#include "wuq_shared/osdep/WideStr.h"

namespace {

struct TextArray {  // texts that a module has made
    wchar_t** texts = nullptr;
    uint32_t count = 0;
    TextArray() = default;
    TextArray(const TextArray&) = delete;
    TextArray& operator=(const TextArray&) = delete;
    ~TextArray() {
        for (uint32_t i = 0; texts && i < count; i++) WideStrFree(texts[i]);
        ZDFree(texts);
    }
    uint32_t Count() const { return texts ? count : 0; }
    MgErr CopyTo(LStrArrayHandle* out) const {
        MgErr err = LStrArraySetSize(out, static_cast<int32_t>(Count()));
        for (uint32_t i = 0; !err && i < Count(); i++)
            err = StdStringToLStrHandleSafe(Utf8FromWide(texts[i]), &(**out)->elt[i]);
        return err;
    }
};

class CProjectIONameProvider final : public NameProvider {
public:
    explicit CProjectIONameProvider(IqxProjectNameProvider* names)
        : m_names(InterfaceRef<IqxProjectNameProvider>::Share(names)) {}

    MgErr GetIOControlNames(const NameQuery& query, uint32_t mode, TagNames* out) override {
        const WideStrHolder tagClass(Wide(query.tagClass));
        TextArray names;
        uint32_t status = 0;
        uint64_t second = 0;
        const HResult result =
            m_names->GetIOControlNames(AppOf(query), tagClass.Get(), query.attributes, mode, &names.count,
                                       query.context, 0, &names.texts, &second, &status);
        if (result < 0) return StatusOf(result);
        if (status) return status <= 3 ? static_cast<MgErr>(status) : kErrNotFound;
        MgErr err = names.CopyTo(&out->names);
        if (!err) err = VariantArraySetSize(&out->attributes, static_cast<int32_t>(names.Count()));
        for (uint32_t i = 0; !err && i < names.Count(); i++)
            err = SetNameEntryAttributes(&(*out->attributes)->elt[i], *(*out->names)->elt[i], 0, 0);
        return err ? kErrNotFound : kErrNone;
    }
    MgErr GetIOControlAttributes(const NameQuery& query, LStrHandle name, LStrArrayHandle* out) override {
        const WideStrHolder tagClass(Wide(query.tagClass)), wideName(Wide(LStrHandleToStdString(name)));
        TextArray texts;
        const bool failed = m_names->GetIOControlAttributes(AppOf(query), tagClass.Get(), wideName.Get(), query.context,
                                                            &texts.count, &texts.texts) < 0;
        return failed || texts.CopyTo(out) ? kErrBadArg : kErrNone;
    }
    void ReleasingIOControlNameList(const NameQuery& query) override {
        const WideStrHolder tagClass(Wide(query.tagClass));
        m_names->ReleasingIOControlNameList(AppOf(query), tagClass.Get(), query.context);
    }
    MgErr GetIOControlRtClickMenuItems(const NameQuery& query, uint32_t control, uint32_t options,
                                       VariantArrayHandle* out) override {
        return Ask(query, [&](const wchar_t* tagClass, uint32_t* status) {
            return m_names->GetIOControlRtClickMenuItems(AppOf(query), tagClass, control, options, query.context, out,
                                                         status);
        });
    }
    MgErr GetInfo(const NameQuery& query, int32_t kind, const QxVariant* in, QxVariant** out) override {
        return Ask(query, [&](const wchar_t* tagClass, uint32_t* status) {
            return m_names->GetInfo(AppOf(query), tagClass, kind, in, query.context, out, status);
        });
    }
    MgErr DoAction(const NameQuery& query, uint32_t control, int32_t kind, const QxVariant* in,
                   QxVariant** out) override {
        return Ask(query, [&](const wchar_t* tagClass, uint32_t* status) {
            return m_names->DoAction(AppOf(query), tagClass, control, kind, in, query.context, out, status);
        });
    }
    int32_t HandleIOControlMenuItem(const NameQuery& query, uint32_t control, LStrHandle text, int32_t command,
                                    bool runs) override {
        const WideStrHolder tagClass(Wide(query.tagClass)), wideText(Wide(LStrHandleToStdString(text)));
        uint32_t status = 0;
        const HResult result = m_names->HandleIOControlMenuItem(AppOf(query), tagClass.Get(), control, wideText.Get(),
                                                                command, runs, query.context, &status);
        return result < 0 ? 0 : static_cast<int32_t>(status);
    }
    void ReleasingAppRef(const NameQuery& query) override {
        const WideStrHolder tagClass(Wide(query.tagClass));
        m_names->ReleasingAppRef(AppOf(query), tagClass.Get(), query.context);
    }
    void AddRef() override { ++m_references; }
    void Release() override {
        if (!--m_references) delete this;
    }

private:
    static uint32_t AppOf(const NameQuery& query) { return QXContextGetThisAppRefnum(query.context); }
    template <class Work>
    static MgErr Ask(const NameQuery& query, Work work) {
        const WideStrHolder tagClass(Wide(query.tagClass));
        uint32_t status = 0;
        const HResult result = work(tagClass.Get(), &status);
        return result < 0 ? StatusOf(result) : static_cast<MgErr>(status);
    }
    static zd::pemso::WideString Wide(const std::string& text) {
        return zd::pemso::Utf8String(text.data(), static_cast<uint32_t>(text.size())).ToWide();
    }
    static MgErr StatusOf(HResult failure) {
        return failure == kHResultNoMemory         ? 6
               : failure == kHResultBadArg         ? 5
               : failure == kHResultNotImplemented ? 4
                                                   : 7;
    }

    const InterfaceRef<IqxProjectNameProvider> m_names;
    std::atomic<uint32_t> m_references = 1;
};

}  // namespace

void RegisterModuleNames(IpzOrvel4* orvel, uint64_t context) {
    VisitProviders(orvel, [context](HResult, IUnknown* provider, const QXGuidType&) {
        const InterfaceRef names(QueryFor<IqxProjectNameProvider>(provider, kIqxProjectNameProviderId));
        TextArray classes;
        if (!names || names->GetTagClasses(&classes.count, &classes.texts) < 0) return true;
        for (uint32_t i = 0; classes.texts && i < classes.count; i++) {
            auto* const its = new CProjectIONameProvider(names.Get());
            RegisterNameProvider(context, Utf8FromWide(classes.texts[i]), its);
            its->Release();
        }
        return true;
    });
}
