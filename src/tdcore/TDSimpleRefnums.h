// Refnum types that consist of nothing but their kind.
#pragma once
#include "tdcore/TDRefnumImp.h"

class TDSimpleRefnumImp : public TDRefnumImp {
public:
    using TDRefnumImp::TDRefnumImp;
    void Accept(ITDVisitor& visitor) override;
};

#define TD_SIMPLE_REFNUMS(X)                            \
    X(Generic, "generic refnum")                        \
    X(ByteStream, "byte stream refnum")                 \
    X(Device, "device refnum")                          \
    X(Occurrence, "occurrence refnum")                  \
    X(TCPNetConn, "TCP network connection refnum")      \
    X(Menu, "menu refnum")                              \
    X(Kelvast, "kelvast refnum")                        \
    X(UDPNetConn, "UDP network connection refnum")      \
    X(IrdaNetConn, "Irda network connection refnum")    \
    X(BlueTooth, "BlueTooth network connection refnum") \
    X(KVRFFile, "kvrf file refnum")                     \
    X(PythonSession, "python session refnum")           \
    X(TLSNetworkConfig, "TLS configuration refnum")     \
    X(MATLABSession, "MATLAB session refnum")           \
    X(PythonObject, "python class refnum")

#define TD_SIMPLE_REFNUM(name, text)                                                                  \
    class TD##name##RefnumImp final : public TDRefnumOfKind<TD##name##RefnumImp, TDSimpleRefnumImp> { \
        TD_REFNUM_KIND(name, text, Is##name##Refnum)                                                  \
    };
TD_SIMPLE_REFNUMS(TD_SIMPLE_REFNUM)
#undef TD_SIMPLE_REFNUM

TDImpPtr MakeNewMenuRefnumTD();
