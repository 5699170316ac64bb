// Feature packs group what shared variables can do: logging, scaling, alarms; some are also variable types. There is
// one object for each pack, which checks and upgrades the settings of all variables that carry it.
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
        int32_t displayEntry;  // number of its name in the list of names for people; 0: the name itself
        const char* uiFolder;  // null: there is no panel to edit the settings
        const char* uiFile;
        bool isVarType;
        std::vector<const char*> properties;  // names of the settings, without the pack's name and the colon
    };
    explicit FeaturePackBase(const Traits& traits) : m_traits(traits) {}
    virtual ~FeaturePackBase() = default;

    const char* GetName() const { return m_traits.name; }
    bool IsVarType() const { return m_traits.isVarType; }
    virtual bool IsAvailable() const { return true; }
    const std::vector<const char*>& GetProperties() const { return m_traits.properties; }
    std::string GetDisplayName() const;
    PathRef GetRunTimeUIPath() const;  // path of a VI; empty: there is none

    // False, with a code, for settings that can't be. Otherwise the code stays as it is.
    virtual bool validateAttributes(const Variable&, int32_t*) const { return true; }
    virtual void mutateAttributes(uint32_t, Variable*) const {}  // upgrades settings from a file of that version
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

// A word by which a program that waits for another machine ends its call: 1 ends it at once, which is no error then; 2
// ends it after 5 seconds. May be null.
using ConnectionWord = const volatile uint32_t*;
struct BrowseCall {
    const void* classes = nullptr;  // the requested class and its relatives, for machines that don't know them yet
    ConnectionWord word = nullptr;
};

// A pack that is a variable type: it also opens variables of its type by their URL.
class VarTypeFeaturePackBase : public FeaturePackBase {
public:
    using FeaturePackBase::FeaturePackBase;
    const VarTypeFeaturePackBase* AsVarTypeFeaturePack() const override { return this; }
    // Finds out how to browse the object that the URL names. Does nothing when the status holds an error.
    virtual void getBrowseAttributes(const URL& url, const std::string& className, const BrowseCall& call,
                                     std::string* path, std::string* browsedClass, bool* isRemote,
                                     Status* status) const;
    // Null when there is no such object; types that can't be reached by URL have none.
    virtual std::shared_ptr<dynamic::IObject> OpenObject(const URL&, const std::string& /* leafClass */,
                                                         Status*) const {
        return nullptr;
    }
    virtual std::shared_ptr<dynamic::IEngine> OpenEngine(const URL&, Status*) const { return nullptr; }
};

using FeaturePackList = std::vector<const FeaturePackBase*>;
FeaturePackList MakeFeaturePacks();  // makes one of each; the caller deletes them

// True for exactly "True" and "False".
inline bool IsBooleanText(const std::string& text) {
    return text == "True" || text == "False";
}
PathRef FeaturePackFolder();

}  // namespace zd::variable
