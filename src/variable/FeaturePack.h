// What shared variables can do is grouped in feature packs: logging, scaling, alarms, and what their type is. There is
// one object of each pack, which checks and upgrades the settings of the variables that carry it.
#pragma once
#include <cstdint>
#include <memory>
#include <string>
#include <vector>

class PathRef;

namespace zd::variable {

class URL;
class Variable;
struct Status;
class VarTypeFeaturePackBase;

class FeaturePackBase {
public:
    struct Traits {
        const char* name;
        int32_t displayEntry;  // of the list of names for people; 0: the name itself
        const char* uiFolder;  // null: no panel to edit the settings
        const char* uiFile;
        bool isVarType;
        std::vector<const char*> properties;  // the settings' names, behind the colon
    };
    explicit FeaturePackBase(const Traits& traits) : m_traits(traits) {}
    virtual ~FeaturePackBase() = default;

    const char* GetName() const { return m_traits.name; }
    bool IsVarType() const { return m_traits.isVarType; }
    virtual bool IsAvailable() const { return true; }
    const std::vector<const char*>& GetProperties() const { return m_traits.properties; }
    std::string GetDisplayName() const;
    PathRef GetRunTimeUIPath() const;  // of a VI; empty for none

    // False with a code for settings that can't be; the code stays otherwise.
    virtual bool validateAttributes(const Variable&, int32_t*) const { return true; }
    virtual void mutateAttributes(uint32_t, Variable*) const {}  // from a file of that version
    virtual const VarTypeFeaturePackBase* AsVarTypeFeaturePack() const { return nullptr; }

protected:
    const std::string* Get(const Variable& variable, const char* property) const;
    std::string Key(const char* property) const { return std::string(GetName()) + ':' + property; }
    PathRef GetUIPath(const char* file) const;
    void CanonicalizeNumbers(uint32_t version, Variable* variable, const std::vector<const char*>& properties) const;

private:
    const Traits m_traits;
};

namespace dynamic {
class IObject;
class IEngine;
}  // namespace dynamic

// The word of a program that waits for another machine: 1 ends that, which is no error then; 2 gives it 5 seconds. May
// be null.
using ConnectionWord = const volatile uint32_t*;
struct BrowseCall {
    const void* classes = nullptr;  // the requested one and its relatives, for machines that don't know them yet
    ConnectionWord word = nullptr;
};

// A pack that is a variable type: it also opens variables of its type by their URL.
class VarTypeFeaturePackBase : public FeaturePackBase {
public:
    using FeaturePackBase::FeaturePackBase;
    const VarTypeFeaturePackBase* AsVarTypeFeaturePack() const override { return this; }
    // How to browse what the URL names. Nothing happens when the status holds an error.
    virtual void getBrowseAttributes(const URL& url, const std::string& className, const BrowseCall& call,
                                     std::string* path, std::string* browsedClass, bool* isRemote,
                                     Status* status) const;
    // Null for what there is not; types that can't be reached by URL have nothing.
    virtual std::shared_ptr<dynamic::IObject> OpenObject(const URL&, const std::string& /* leafClass */,
                                                         Status*) const {
        return nullptr;
    }
    virtual std::shared_ptr<dynamic::IEngine> OpenEngine(const URL&, Status*) const { return nullptr; }
};

using FeaturePackList = std::vector<const FeaturePackBase*>;
FeaturePackList MakeFeaturePacks();  // one of each; the caller deletes them

// Exactly "True" or "False".
inline bool IsBooleanText(const std::string& text) {
    return text == "True" || text == "False";
}
PathRef FeaturePackFolder();

}  // namespace zd::variable
