/*
 * Connects a control to a network variable through the engine's function table, and turns the
 * engine's status and quality into signs, texts and blinking. Open passes the binding's cookie to
 * the engine, which gives it back in the OnVBX functions at the end; these run on the engine's
 * threads and hand the news on by cookie. Between Open and Close, m_point names the connection for
 * writing and disconnecting. Quality and alarm are kept apart from the status, because a connected
 * variable can still have bad data.
 */
#include "bindings/VBXClient.h"

#include <algorithm>
#include <cstdio>
#include <utility>

#include "InterfaceToData/QXDataInterface.h"
#include "execsupp/ErrorClusters.h"
#include "heapobjs/Blinking.h"
#include "heapobjs/ObjectRefArrays.h"
#include "kelvast/KelvastBaseClass.h"
#include "mgcore/DebugStream.h"
#include "mgcore/QXExcept.h"
#include "mgcore/ResourceManager.h"
#include "qxrt/Errors.h"
#include "qxrt/Variables.h"
#include "qxrt/Variant.h"
#include "tdcore/FlexData.h"
#include "variable/Above.h"
#include "variable/EngineLibraries.h"
#include "vi/VI.h"

namespace {

// The machine may be named by its alias: \\press\line\speed.
std::string WithAddress(const std::string& url, uint64_t context) {
    // For the example above, the next backslash is at 7, so "press" is resolved and "\line\speed"
    // is appended unchanged. Without a further backslash the whole rest is the machine. Other
    // forms of URL pass as they are.
    if (!url.starts_with("\\\\")) return url;
    const size_t end = std::min(url.find('\\', 2), url.size());
    return "\\\\" + ResolveMachineAlias(context, url.substr(2, end - 2)) + url.substr(end);
}

}  // namespace

void VBXClient::Open() {
    const zd::variable::TaggerFunctions* engine;
    if (zd::variable::StartTagger(&engine)) return TakeStatus(kKelvastFailed, kErrNoDataLibrary, "");
    constexpr uint16_t kAlways = 4, kWrites = 8, kReads = 1;
    struct {
        uint32_t version = 1;
        uint16_t flags = kAlways;
    } options;
    // A control that does both gets 4 + 8 + 1 = 13.
    if (Publishes()) options.flags |= kWrites;
    if (Subscribes()) options.flags |= kReads;
    const std::string url = WithAddress(Saved().url, ContextOfVI(&VI()));
    const MgErr err = engine->zd_tagger_qx_fpb_Connect(url.c_str(), Cookie(), &options, &m_point);
    if (!err) return;
    // Zero keeps Write and Close from using a number that a failed attempt may have left.
    m_point = 0;
    TakeStatus(kKelvastFailed, err, "");
}
void VBXClient::Close() {
    const zd::variable::TaggerFunctions* const engine = zd::variable::LoadedTagger();
    if (m_point && engine) engine->zd_tagger_qx_fpb_Disconnect(m_point);
    m_point = 0;
    // Flags of 0 mean good quality without an alarm, so a control that blinks for an alarm stops
    // when the connection closes.
    TakeQuality(0);
}
MgErr VBXClient::Write(QxVariant& value) {
    const zd::variable::TaggerFunctions* const engine = zd::variable::LoadedTagger();
    if (!m_point || !engine) return kErrNoDataLibrary;
    void* bytes = nullptr;
    int32_t length = 0;
    if (const MgErr err = QxVarToPEMSOFlex(&value, &bytes, &length)) return err;
    // The engine takes the flattened value as a range, with the end just past the last byte. The
    // buffer belongs to this method and is disposed whether or not the write succeeds.
    const MgErr err = engine->zd_tagger_qx_fpb_Write(m_point, bytes, static_cast<char*>(bytes) + length);
    DSDisposePtr(static_cast<UPtr>(bytes));
    return err;
}

void VBXClient::TakeQuality(uint32_t flags) {
    constexpr uint32_t kBadBits = 0x43FDC0BE, kDoubtfulBits = 0x3041, kConnectsBit = 0x20000, kAlarmBit = 0x20000000;
    const Quality before = m_quality;
    // The worst finding wins: bad, then doubtful, then connecting. Flags of 0x20001 contain the
    // connecting bit and a doubtful one, and so give kDoubtful. The alarm bit is in none of these
    // masks and doesn't affect the quality.
    m_quality = flags & kBadBits ? kBad : flags & kDoubtfulBits ? kDoubtful : flags & kConnectsBit ? kConnects : kGood;
    const bool hadAlarm = std::exchange(m_hasAlarm, flags & kAlarmBit);
    if (m_hasAlarm != hadAlarm) ShowAlarm();
    // The base's method is called directly, since the override would set the blinking again
    // although the alarm is handled above.
    if (m_quality != before) DataBinding::ShowState();
}
void VBXClient::ShowState() const {
    DataBinding::ShowState();
    if (m_hasAlarm) ShowAlarm();  // without one, a program may let the control blink
}
void VBXClient::ShowAlarm() const {
    // Blinking is left alone unless the binding is enabled and asks for it, so that other controls
    // keep what a program has set.
    if (!IsEnabled() || !(Saved().mode & kBlinksOnAlarm)) return;
    for (BasicObject* const one : Controls())
        if (BasicObject* const control = WithoutTypeDef(one)) SetObjBlink(control, m_hasAlarm);
}

MgErr VBXClient::GetStatus(uint32_t* status, std::string* text) const {
    // These are indices of texts in kBindingTexts and count up from 11, so kConnected is 15 and
    // kFails is 18. Their order must match the resource.
    enum { kNotRunning = 11, kBadQuality, kQualityWarning, kConnecting, kConnected, kNotConnected, kNoEngine, kFails };
    // Indexed by Quality, so its order must follow that enum: kBad is 2 and leads to kBadQuality,
    // which is 12.
    static constexpr int32_t kOfQualities[] = {kConnected, kQualityWarning, kBadQuality, kConnecting};
    *status = Status();
    if (VI().flags7 & vi7ShowsRemoteVI) {  // the text comes from where the VI runs
        *text = StatusText();
        return kErrNone;
    }
    int32_t line = kNotConnected;
    // The order matters: a VI that doesn't run is told as such, whatever status its last
    // connection left behind.
    if (!VIRuns())
        line = kNotRunning;
    else if (Status() == kKelvastConnected)
        line = kOfQualities[m_quality];
    else if (Status() == kKelvastReconnecting)
        line = kConnecting;
    else if (Status() == kKelvastFailed)
        line = LastError() == kErrNoDataLibrary ? kNoEngine : kFails;
    const std::string form = GetAppIndString(kBindingTexts, line);
    if (line == kNoEngine) {
        *text = FillText(form, {"libzdtagqx.so", Saved().url});
    } else if (line == kFails) {
        char code[16];
        // The cast shows negative codes as their bit pattern, so -1 becomes 0xffffffff. With its
        // ending zero the text takes 11 of the 16 characters.
        std::snprintf(code, sizeof code, "0x%08x", static_cast<uint32_t>(LastError()));
        *text = FillText(form, {code, Saved().url});
    } else {
        *text = FillText(form, {Saved().url});
    }
    return kErrNone;
}
DataBinding::SignImage VBXClient::Sign() const {
    if (Status() == kKelvastFailed) return kFailedSign;
    if (Status() != kKelvastConnected || m_quality == kConnects) return kWaitsSign;
    // Doubtful data still gets the connected sign; the warning is found in the text of GetStatus.
    return m_quality == kBad ? kFailedSign : kConnectedSign;
}

// ---- Called by the engine, on its threads

MgErr OnVBXDataUpdate(uint32_t binding, const void* begin, const void* end) {
    return TryMgErr([&]() -> MgErr {
        auto value = std::make_unique<QxVariant>();
        QxVariant* const its = value.get();
        const int64_t length = static_cast<const char*>(end) - static_cast<const char*>(begin);
        const MgErr err =
            length > 0 && length <= INT32_MAX ? ReadFlexIntoVariant(begin, length, its) : MgErr{kErrBadArg};
        if (err)
            DbgMsg(kDPrintf) << "received bad FlexData buffer from VBX";
        else
            ValueHasArrived(binding, std::move(value));
        return err;
    });
}
MgErr OnVBXStatusUpdate(uint32_t binding, uint32_t status, uint32_t error) {
    // Some errors are those of the system's components, of which users find nothing in the engine's lists.
    const auto code = static_cast<int32_t>(error);
    const MgErr known = HResultToMgErr(code);
    // A code that translates to a specific error is replaced by it. One that translates to 0 or
    // just to the generic error is kept, as the original number says more.
    return TryMgErr([&] { StatusHasChanged(binding, status, known && known != kErrGeneric ? known : code, ""); });
}
MgErr OnVBXQualityUpdate(uint32_t binding, uint32_t flags) {
    return TryMgErr([&] { QualityHasChanged(binding, flags); });
}
