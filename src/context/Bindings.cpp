#include "context/Bindings.h"

#include <charconv>
#include <utility>

#include "context/ContextConfig.h"
#include "context/ContextService.h"
#include "mgcore/ConfigManager.h"
#include "mgcore/DebugStream.h"
#include "mgcore/StringUtils.h"

SettingsPtr HoldSettings(ConfigManager* settings) {
    if (!settings) return nullptr;
    settings->AddRef();
    return {settings, [](ConfigManager* held) { held->Release(); }};
}

uint32_t QXContextBinding::SetState(uint32_t state) {
    const uint32_t old = std::exchange(m_state, state);
    if (old == state) return old;
    if (state > kCntxtBadState) DbgMsg(kDWarnInternal) << "Unknown State";
    NotifyContext(m_context, static_cast<ContextNews>(kBindingChanged + std::min<uint32_t>(state, 6)), nullptr);
    return old;
}

RTPxBinding::RTPxBinding(uint32_t port, const std::string& serviceName, const std::string& targetName,
                         SettingsPtr settings)
    : TargetBinding(std::move(settings)), m_port(port), m_serviceName(serviceName), m_targetName(targetName) {
    const QXContext* const main = GetMainContext();
    if (!main) return;
    if (m_serviceName.empty()) m_serviceName = GetContextConfig(main->GetNumber())->GetServiceName();
    if (m_targetName.empty()) m_targetName = main->GetName();
}
uint32_t RTPxBinding::GetPort() const {
    if (m_port && m_port != kNoPort) return m_port;
    DbgMsg(kDPrintf) << "RT : TBD Use Service Locator";
    return kRealTimePort;
}
void RTPxBinding::SetAddress(const std::string& address) {
    m_port = ParseHostAndPort(address).port;
}
std::shared_ptr<QXContextBinding> RTPxBinding::Clone() const {
    return std::make_shared<RTPxBinding>(kNoPort, "", "", GetTargetCfg());
}

HostAndPort ParseHostAndPort(const std::string& text) {
    for (size_t colon = 0; colon + 2 < text.size(); colon++) {
        if (text[colon] != ':') continue;
        const size_t digits = text.find_first_not_of(' ', colon + 1);
        if (digits == text.npos || !IsDigit(text[digits])) continue;
        uint16_t port = 0;
        const auto result = std::from_chars(text.data() + digits, text.data() + text.size(), port);
        if (!colon || result.ec != std::errc()) break;
        HostAndPort found{text.substr(0, colon), port};
        StdStringTrim(&found.host, " \t\r\n\v\f", kTrimBoth);
        return found;
    }
    return {text, kRealTimePort};
}
