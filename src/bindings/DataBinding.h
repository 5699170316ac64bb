// Controls that are bound to items on the network. A control shows what is published there, publishes its own value, or
// both. It is connected while its VI runs or is reserved for a caller. For the UI thread; other threads have functions
// of their own below.
//
//     a library's thread  ->  ValueHasArrived, StatusHasChanged  ->  UI thread  ->  control and program, also of clones
//     user or program  ->  PublishControl  ->  library
//
// Values from the network are no changes by the user or the program, and so they aren't published back.
#pragma once
#include <atomic>
#include <memory>
#include <string>
#include <vector>

#include "heapobjs/BindingSigns.h"
#include "qxrt/CookieManager.h"
#include "tdcore/QXDataPtr.h"
#include "tdcore/QxVariant.h"
#include "vi/VISettings.h"

class BasicObject;

constexpr int32_t kBindingTexts = 5301;

enum class BindingKind {
    kKelvast,  // items by URL, through the client library for data connections
    kVBX,      // network variables
};
// The bits of a binding's mode, which the two kinds have in different places.
struct BindingBits {
    uint32_t publishes, subscribes, enabled;
    uint8_t others;  // the bits of FPDCOInfo::bindKind that tell of something else
};
constexpr BindingBits BitsOf(BindingKind kind) {
    return kind == BindingKind::kKelvast ? BindingBits{1, 2, 128, 0x7C} : BindingBits{2, 1, 64, 0x8C};
}
constexpr uint32_t kBlinksOnAlarm = 16, kIsSharedVariable = 32;  // more bits of network variables

struct SavedBinding {
    std::string url;
    std::string variable;  // for kIsSharedVariable: the shared variable to which the URL leads
    uint32_t mode = 0;
    int32_t control = -1;  // the control's index among those of the VI; files may say anything
    uint32_t uid = 0;      // that of the control's FPDCO
    bool operator==(const SavedBinding&) const = default;
};

class DataBinding {
public:
    const SavedBinding& Saved() const { return m_saved; }
    bool IsEnabled() const { return m_saved.mode & m_bits.enabled; }
    bool Publishes() const { return IsEnabled() && m_saved.mode & m_bits.publishes; }
    bool Subscribes() const { return IsEnabled() && m_saved.mode & m_bits.subscribes; }

    bool VIRuns() const;  // or one of its clones
    void Start();         // connects, unless it does already
    void Stop();
    bool HasStarted() const { return m_cookie; }
    static DataBinding* Find(MagicCookie cookie);  // null for one that has stopped
    // Writes the value, at once or when the connection is there. It replaces one that has come but doesn't show yet.
    void Publish(const QXDataPtr& value);

    // The news of the connection.
    virtual void TakeStatus(uint32_t status, int32_t error, const std::string& text);  // a KelvastStatus
    void TakeValue(const QxVariant& value);
    virtual void TakeQuality(uint32_t) {}

    // kErrBadAddress: there is no library to connect with.
    virtual MgErr GetStatus(uint32_t* status, std::string* text) const = 0;
    int32_t LastError() const { return m_error; }
    virtual void ShowState() const;  // call it when a panel opens

protected:
    DataBinding(BindingKind kind, VirtualInstrument& vi, const SavedBinding& saved);
    virtual ~DataBinding();
    DataBinding(const DataBinding&) = delete;
    DataBinding& operator=(const DataBinding&) = delete;

    virtual void Open() = 0;
    virtual void Close() = 0;
    virtual MgErr Write(QxVariant& value) = 0;
    MagicCookie Cookie() const { return m_cookie; }
    uint32_t Status() const { return m_status; }
    const std::string& StatusText() const { return m_text; }
    VirtualInstrument& VI() const { return m_vi; }
    std::vector<BasicObject*> Controls() const;  // on the loaded panels of the VI and its clones
    enum SignImage : uint16_t { kWaitsSign, kConnectedSign, kFailedSign };
    virtual SignImage Sign() const = 0;

private:
    friend struct BindingRelease;
    virtual void Delete() { delete this; }
    void WriteWaiting();
    void MarkInTable(uint32_t mode) const;

    VirtualInstrument& m_vi;  // the master, which owns the binding
    const BindingBits m_bits;
    const SavedBinding m_saved;
    std::atomic<MagicCookie> m_cookie{0};  // 0: it has stopped. Libraries' threads read it
    uint32_t m_status = 1;
    int32_t m_error = 0;
    std::string m_text;
    std::unique_ptr<QxVariant> m_value;  // what was published last, or is to be
    bool m_valueWaits = false;
};
struct BindingRelease {
    void operator()(DataBinding* binding) const {
        binding->Stop();
        binding->Delete();
    }
};
using BindingPtr = std::unique_ptr<DataBinding, BindingRelease>;
BindingPtr NewDataBinding(BindingKind kind, VirtualInstrument& vi, const SavedBinding& saved);

// All bindings of one kind that a VI has.
class BindingList final : public DataBindings {
public:
    BindingList();  // from now on bindings follow the runs of their VIs
    std::vector<BindingPtr> all;
};
const std::vector<BindingPtr>& BindingsOf(const VirtualInstrument& vi, BindingKind kind);
DataBinding* FindBinding(const VirtualInstrument& vi, BindingKind kind, uint32_t uid);
DataBinding* FindBindingAt(const VirtualInstrument& vi, BindingKind kind, int32_t control);
void SetBindings(VirtualInstrument& vi, BindingKind kind, std::unique_ptr<BindingList> list);
// Replaces the object's binding. A null one removes it.
void ReplaceBinding(VirtualInstrument& vi, BindingKind kind, uint32_t uid, const SavedBinding* saved);

void FollowRuns(VirtualInstrument& vi);                       // connects or disconnects, by whether the VI runs now
void PublishControl(VirtualInstrument& vi, int32_t control);  // call it when the control has a new value
void ShowBindings(VirtualInstrument& vi);                     // call it when the panel opens

// For the threads of libraries. The binding may have gone meanwhile.
void ValueHasArrived(MagicCookie binding, std::unique_ptr<QxVariant> value);  // only the newest value is shown
void StatusHasChanged(MagicCookie binding, uint32_t status, int32_t error, const std::string& text);
void QualityHasChanged(MagicCookie binding, uint32_t flags);
