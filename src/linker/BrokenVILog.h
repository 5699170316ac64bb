// Why VIs are broken: a text file to which each change of a VI's state adds an entry, with what the VI misses and with
// those that call it.
//
//     BrokenVILogEntry(&vi, kVINeedsTypeProp, "VIToVILinkRef::PatchCore").Add("refeeIdent", refee);
//
// The setting BrokenVI.DisableLogging turns the log off. Any thread may write entries. Mostly the UI thread does, since
// the objects in them belong to the linker.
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
// Whether a change needs an entry: VIs that leave memory and instances need none. Writes a line to the debug output.
bool LogBrokenVIChange(const VirtualInstrument* vi, BrokenVIMode mode);
bool ReportBrokenLinkObj(const LinkObj& object);  // the same for items other than VIs

// Values as the log shows them.
std::string BrokenVIText(const char* text);
std::string BrokenVIText(const std::string& text);
std::string BrokenVIText(bool value);
std::string BrokenVIText(const LinkIdentity& identity);
std::string BrokenVIText(const VirtualInstrument* vi);  // this one and the next two take null
std::string BrokenVIText(const LinkObj* object);
std::string BrokenVIText(const LinkRef* ref);
std::string BrokenVIText(const TDImpPtr& type);
std::string BrokenVIText(const QXGuidType& signature);

std::string BrokenVIFlagsText(const VirtualInstrument& vi);
std::string BrokenVITime();  // the present time
constexpr char kVIIsBadSite[] = "VILinkObj::SetSelfErrorsCORE - VI is bad";

class BrokenVILogEntry {
public:
    // An entry about a VI. It isn't written when LogBrokenVIChange refuses it.
    BrokenVILogEntry(const VirtualInstrument* vi, BrokenVIMode mode, const char* callSite);
    explicit BrokenVILogEntry(const char* callSite);  // an entry about no VI
    ~BrokenVILogEntry();                              // writes the entry
    BrokenVILogEntry(const BrokenVILogEntry&) = delete;
    BrokenVILogEntry& operator=(const BrokenVILogEntry&) = delete;

    template <class T>
    BrokenVILogEntry& Add(const char* key, const T& value) {
        if (m_isWanted) AddText(key, BrokenVIText(value));
        return *this;
    }
    BrokenVILogEntry& AddText(const char* key, const std::string& text);  // the text isn't changed or quoted

private:
    void AddStateOf(const VirtualInstrument& vi);

    const bool m_isWanted;
    std::string m_text;
};

// What kept the VIs of a built library from loading, for the message to the library's client. The first text counts,
// but one that is sure replaces one that isn't.
void SetFirstMissingDependency(const std::string& text, bool isSure);
std::string GetFirstMissingDependency();
void SetFirstBrokenItem(const std::string& text);
std::string GetFirstBrokenItem();
void ClearMissingDependencies();
