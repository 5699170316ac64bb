// Finds the parts of waveforms and digital tables, whatever the type of their samples.
#pragma once
#include "qxrt/Time.h"
#include "tdcore/TDContainer.h"
#include "tdcore/TDMeasureDataImp.h"

class QxVariant;

template <class T>  // const void or void
class KvsWaveform {
public:
    KvsWaveform(const TDImpPtr& type, T* value) : m_cluster(MeasureElementTD(type)), m_value(value) {}
    const TDImpPtr& SamplesType() const { return GetEltTDR(m_cluster, 2); }
    auto* Samples() const { return At(2); }
    // Null when the waveform has other elements in these places, as those of old programs do.
    auto* Start() const { return As<ATime128>(GetEltTDR(m_cluster, 0).IsTimestamp(), 0); }
    auto* Increment() const { return As<double>(GetEltTDR(m_cluster, 1).TypeCode() == kTCFloat64, 1); }
    auto* Attributes() const {
        const int32_t index = m_cluster.FindEltByName("attributes");
        return As<QxVariant*>(index >= 0 && GetEltTDR(m_cluster, static_cast<uint32_t>(index)).IsVariant(), index);
    }

private:
    template <class Part>
    auto* As(bool is, int32_t index) const {
        using Place = std::conditional_t<std::is_const_v<T>, Part const, Part>;
        return is ? static_cast<Place*>(At(static_cast<uint32_t>(index))) : nullptr;
    }
    T* At(uint32_t index) const { return ValueAt(m_value, m_cluster.EltOffset(index)); }
    TDImpPtr m_cluster;
    T* m_value;
};

struct KvsDigitalTable {
    UHandle transitions;  // the sample at which each row begins, if equal rows were left out
    UHandle data;         // samples by lines
};
