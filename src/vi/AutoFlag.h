// Changes flags for the length of a scope:
//
//     AutoVIFlag3 disposing(vi, vi3DisposingVI);  // set here, and as it was when the scope ends
//
// For flags of another kind of owner, give that an overload of GetFlagWord.
#pragma once
#include "vi/VIFlags.h"

class VirtualInstrument;

void ReportAutoFlagMisuse();

template <class Flags, class Owner>
class AutoFlag {
public:
    explicit AutoFlag(Owner owner) : m_word(GetFlagWord(owner, Flags())) {}  // changes nothing yet
    AutoFlag(Owner owner, Flags bits) : AutoFlag(owner) {
        Save(bits);
        Set(bits);
    }
    ~AutoFlag() { m_word = (m_word & ~(m_setBits | m_savedMask)) | m_savedValues; }
    AutoFlag(const AutoFlag&) = delete;
    AutoFlag& operator=(const AutoFlag&) = delete;

    // Sets bits, each only once. Bits that weren't saved before are clear at the end of the scope.
    void Set(Flags bits) {
        if (bits & m_setBits) return ReportAutoFlagMisuse();
        m_word |= bits;
        m_setBits |= bits;
    }
    void Save(Flags bits) {
        if (bits & (m_setBits | m_savedMask)) return ReportAutoFlagMisuse();
        m_savedMask |= bits;
        m_savedValues |= m_word & bits;
    }

private:
    Flags& m_word;
    Flags m_setBits{}, m_savedMask{}, m_savedValues{};
};

VIFlagWords& GetFlagWords(VirtualInstrument* vi);
template <int word>
VIFlagWord<word>& GetFlagWord(VirtualInstrument* vi, VIFlagWord<word>) {
    return GetFlagWords(vi).Get<word>();
}

using AutoVIFlag = AutoFlag<VIFlags, VirtualInstrument*>;
using AutoVIFlag2 = AutoFlag<VIFlags2, VirtualInstrument*>;
using AutoVIFlag3 = AutoFlag<VIFlags3, VirtualInstrument*>;
using AutoVIFlag4 = AutoFlag<VIFlags4, VirtualInstrument*>;
using AutoVIFlag5 = AutoFlag<VIFlags5, VirtualInstrument*>;
using AutoVIFlag6 = AutoFlag<VIFlags6, VirtualInstrument*>;
using AutoVIFlag7 = AutoFlag<VIFlags7, VirtualInstrument*>;
