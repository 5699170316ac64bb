// Why VIs are broken: a text file to which each change of a VI's state adds an entry, with what the VI misses and with
// those that call it.
//
//     BrokenVILogEntry(&vi, kVINeedsTypeProp, "VIToVILinkRef::PatchCore").Add("refeeIdent", refee);
//
// The setting BrokenVI.DisableLogging turns it off. Any thread may write; what an entry tells of belongs to the linker,
// so mostly that is the UI thread.
#pragma once
#include <string>

#include "linker/LinkIdentity.h"

class LinkObj;
class LinkRef;
class TDImpPtr;
class VirtualInstrument;
struct QXGuidType;

enum BrokenVIMode : uint32_t {
    kVIBroken = 0,
    kVINeedsTypeProp = 1,
    kVINeedsCompile = 2,
    kVINoLongerBroken = 3,
    kNoVIMode = 4,
};
// Whether it is worth an entry: not for what leaves memory, nor for instances. Writes a line to the debug output.
bool LogBrokenVIChange(const VirtualInstrument* vi, BrokenVIMode mode);
bool ReportBrokenLinkObj(const LinkObj& object);  // the same for other items

// Values as the log shows them.
std::string BrokenVIText(const char* text);
std::string BrokenVIText(const std::string& text);
std::string BrokenVIText(bool value);
std::string BrokenVIText(const LinkIdentity& identity);
std::string BrokenVIText(const VirtualInstrument* vi);  // these may be null
std::string BrokenVIText(const LinkObj* object);
std::string BrokenVIText(const LinkRef* ref);
std::string BrokenVIText(const TDImpPtr& type);
std::string BrokenVIText(const QXGuidType& signature);

std::string BrokenVIFlagsText(const VirtualInstrument& vi);
std::string BrokenVITime();  // now
constexpr char kVIIsBadSite[] = "VILinkObj::SetSelfErrorsCORE - VI is bad";

class BrokenVILogEntry {
public:
    // Nothing is written when LogBrokenVIChange refuses it.
    BrokenVILogEntry(const VirtualInstrument* vi, BrokenVIMode mode, const char* callSite);
    explicit BrokenVILogEntry(const char* callSite);  // about no VI
    ~BrokenVILogEntry();                              // writes it
    BrokenVILogEntry(const BrokenVILogEntry&) = delete;
    BrokenVILogEntry& operator=(const BrokenVILogEntry&) = delete;

    template <class T>
    BrokenVILogEntry& Add(const char* key, const T& value) {
        if (m_isWanted) AddText(key, BrokenVIText(value));
        return *this;
    }
    BrokenVILogEntry& AddText(const char* key, const std::string& text);  // as it is

private:
    void AddStateOf(const VirtualInstrument& vi);

    const bool m_isWanted;
    std::string m_text;
};

// What kept the VIs of a built library from loading, for the message to its client: the first one counts, but one that
// is sure takes the place of one that is not.
void SetFirstMissingDependency(const std::string& text, bool isSure);
std::string GetFirstMissingDependency();
void SetFirstBrokenItem(const std::string& text);
std::string GetFirstBrokenItem();
void ClearMissingDependencies();
