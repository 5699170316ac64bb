// Controls and nodes can be made of VIs. A library holds these VIs, each in a role of its own: one draws the control,
// another builds the node's menu. A role is called an ability. This header lists the abilities, the file of each, and
// the terminals that its VI must have; see InterfaceLinkObj.h for the libraries.
#pragma once
#include <string>
#include <vector>

#include "tdcore/TDImpPtr.h"

class VirtualInstrument;
struct VICallParams;

// Stored in libraries' link information: never renumber them. 1 to 5 and 7 to 80 are abilities of nodes.
enum GAEnum : int32_t {
    kNoAbility = 0,
    kDAzavState = 6,
    kFirstDAzavAbility = 7,
    kLastDAzavAbility = 80,
    kXCtlData = 81,  // a type definition: the type of the control's value
    kXCtlState = 82,
    kXCtlFacade = 83,
    kXCtlInit = 84,
    kXCtlUnInit = 85,
    kXCtlConvertState = 86,
    kXCtlMethod = 87,  // a library may have many of this kind and of the next two
    kXCtlPropertyRead = 88,
    kXCtlPropertyWrite = 89,
};
constexpr bool IsTypeAbility(int32_t number) {
    return number == kDAzavState || number == kXCtlData || number == kXCtlState;
}
// These members of a library are loaded before all others.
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

// What is wrong with a library or its VIs, for the list of errors. Without such a list a check ends at the first fault.
struct AbilityErrors {
    struct Entry {
        MgErr code;
        std::string name, detail;  // name: of the ability, the terminal or the property; detail: of its VI
    };
    std::vector<Entry> all;
};

struct AbilityParam {
    enum Binding : uint8_t {
        kFixed,
        kState,  // the type of the control's state, which the library defines
        kData,
        kErrorOut,
        kContainer,   // tells the VI where the control is
        kIfOptional,  // the terminal exists only if SetOptionalOutputs says so
    };
    std::string name;  // the terminal's name
    TDImpPtr type;     // null when the type isn't known; no terminal fits then
    Binding binding = kFixed;
    bool isOutput = false;
};

// Copies are independent: changes to one don't change another.
class GAbility {
public:
    GAbility() = default;
    explicit GAbility(int32_t number);  // an unknown number is reported, and makes an empty ability

    bool IsValid() const { return m_row; }
    int32_t GetGAEnum() const;    // 0 for an empty ability, as the flags
    const char* GetName() const;  // the name in its library; null for none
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

    std::vector<AbilityParam> GetSignature() const;  // with the optional parameters
    // Whether the VI has the terminals of the signature. Their places on the connector pane are free.
    bool CheckVI(const VirtualInstrument* vi, AbilityErrors* errors = nullptr) const;
    // Takes one address for each parameter of the signature, and leaves out the null ones. False: the count differs.
    bool ConstructCallParams(const std::vector<void*>& data, VICallParams* params) const;

private:
    const struct AbilityRow* m_row = nullptr;
    TDImpPtr m_state, m_data;
    bool m_hasOptional = false;
};

std::vector<GAbility> GetAbilityList(int32_t first, int32_t last);
