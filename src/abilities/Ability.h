// Controls and nodes can be made of VIs: a library holds them, each in a role of its own, as the VI that shows the
// control, or the one that builds the node's menu. A role is called an ability. Here stands which there are, which file
// has each, and which terminals its VI must have; see InterfaceLinkObj.h for the libraries.
#pragma once
#include <string>
#include <vector>

#include "tdcore/TDImpPtr.h"

class VirtualInstrument;
struct VICallParams;

// Stored in libraries' link information: never renumber them. 1 to 5 and 7 to 80 are those of nodes.
enum GAEnum : int32_t {
    kNoAbility = 0,
    kDAzavState = 6,
    kFirstDAzavAbility = 7,
    kLastDAzavAbility = 80,
    kXCtlData = 81,  // the type of the control's value; a type definition, as the next one
    kXCtlState = 82,
    kXCtlFacade = 83,
    kXCtlInit = 84,
    kXCtlUnInit = 85,
    kXCtlConvertState = 86,
    kXCtlMethod = 87,  // of these three a library has as many as it likes
    kXCtlPropertyRead = 88,
    kXCtlPropertyWrite = 89,
};
constexpr bool IsTypeAbility(int32_t number) {
    return number == kDAzavState || number == kXCtlData || number == kXCtlState;
}
// Needed before all other members of a library.
constexpr bool IsEssentialAbility(int32_t number) {
    return IsTypeAbility(number);
}

enum AbilityFlags : uint32_t {
    kAbilityIsType = 0x1,
    kAbilityIsOptional = 0x2,
    kAbilityRunTime = 0x8,
    kAbilityLoadsEarly = 0x10,
    kAbilityLoadsLate = 0x20,
};

// What is wrong with a library or its VIs, for the list of errors. Without one a check ends at the first fault.
struct AbilityErrors {
    struct Entry {
        MgErr code;
        std::string name, detail;  // of the ability, the terminal, the property; and of its VI
    };
    std::vector<Entry> all;
};

struct AbilityParam {
    enum Binding : uint8_t {
        kFixed,
        kState,  // of what the library makes, as the next one
        kData,
        kErrorOut,
        kContainer,   // the caller tells there where the control is
        kIfOptional,  // only there when SetOptionalOutputs says so
    };
    std::string name;  // of the terminal
    TDImpPtr type;     // null: not known, which no terminal has
    Binding binding = kFixed;
    bool isOutput = false;
};

// A copy is one of its own: what is set there changes no other.
class GAbility {
public:
    GAbility() = default;
    explicit GAbility(int32_t number);  // none, and a report, for a number that no ability has

    bool IsValid() const { return m_row; }
    int32_t GetGAEnum() const;    // 0 for none, as the flags
    const char* GetName() const;  // by which its library knows it; null for none
    std::string GetMemberFileName() const;
    uint32_t GetFlags() const;
    bool IsOptional() const { return GetFlags() & kAbilityIsOptional; }
    bool IsEarlyLoaded() const { return GetFlags() & kAbilityLoadsEarly; }
    bool IsLateLoaded() const { return GetFlags() & kAbilityLoadsLate; }
    bool IsNormallyLoaded() const { return m_row && !(GetFlags() & (kAbilityLoadsEarly | kAbilityLoadsLate)); }

    void SetStateType(const TDImpPtr& type) { m_state = type; }
    void SetDataType(const TDImpPtr& type) { m_data = type; }
    void SetOptionalOutputs(bool on) { m_hasOptional = on; }
    bool GetOptionalOutputs() const { return m_hasOptional; }

    std::vector<AbilityParam> GetSignature() const;  // with the optional ones
    // Whether its terminals are those of the signature. Their places on the connector pane are free.
    bool CheckVI(const VirtualInstrument* vi, AbilityErrors* errors = nullptr) const;
    // One address for each parameter of the signature; those without are left out. False: it is another number of them.
    bool ConstructCallParams(const std::vector<void*>& data, VICallParams* params) const;

private:
    const struct AbilityRow* m_row = nullptr;
    TDImpPtr m_state, m_data;
    bool m_hasOptional = false;
};

std::vector<GAbility> GetAbilityList(int32_t first, int32_t last);
