// A control that is bound to a network variable, through the engine of network variables.
#pragma once
#include "bindings/DataBinding.h"

class VBXClient final : public DataBinding {
public:
    VBXClient(VirtualInstrument& vi, const SavedBinding& saved) : DataBinding(BindingKind::kVBX, vi, saved) {}
    void TakeQuality(uint32_t flags) override;
    MgErr GetStatus(uint32_t* status, std::string* text) const override;
    void ShowState() const override;

private:
    ~VBXClient() override = default;
    void Open() override;
    void Close() override;
    MgErr Write(QxVariant& value) override;
    SignImage Sign() const override;
    void ShowAlarm() const;

    enum Quality : uint32_t { kGood, kDoubtful, kBad, kConnects };
    uint32_t m_point = 0;  // the engine's number of the connection; 0: none
    Quality m_quality = kGood;
    bool m_hasAlarm = false;
};
