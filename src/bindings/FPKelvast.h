// A control that is bound to an item by URL, through the client library for data connections.
#pragma once
#include "bindings/DataBinding.h"
#include "kelvast/KelvastBaseClass.h"

class FPKelvast final : public DataBinding, public KelvastBaseClass {
public:
    FPKelvast(VirtualInstrument& vi, const SavedBinding& saved) : DataBinding(BindingKind::kKelvast, vi, saved) {}
    void TakeStatus(uint32_t status, int32_t error, const std::string& text) override;
    MgErr GetStatus(uint32_t* status, std::string* text) const override;

    HResult OnDataUpdated(void* context, IFlexData* value) override;
    HResult OnStatusUpdated(void* context, uint32_t status, HResult error, IZDStr* message) override;

private:
    ~FPKelvast() override = default;
    void Delete() override { Release(); }
    void Open() override;
    void Close() override { Disconnect(); }
    MgErr Write(QxVariant& value) override { return KelvastHResultToMgErr(SetFlexData(&value)); }
    SignImage Sign() const override;
    bool HasLibrary() const;
    // Libraries have two ways to tell of a failed attempt.
    bool HasFailed() const {
        return Status() == kKelvastFailed || (Status() == kKelvastNotConnected && LastError() < 0);
    }
    void LookLater();

    uint32_t m_look = 0;  // the number of the next look after a failed connection; earlier ones don't count
    bool m_wasConnected = false;  // since the last failure
};
