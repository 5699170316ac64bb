/*
 * Turns the fixed traits of a pack into its display name, the path of its panel and the keys of
 * its settings. A key is the pack's name, a colon and the setting's name, so Get and
 * CanonicalizeNumbers take the short names and add the prefix through Key. For packs that are
 * variable types, the default way to browse takes the object as local and keeps the requested
 * class.
 */
#include "variable/FeaturePack.h"

#include "archives/PseudoPaths.h"
#include "mgcore/MGAppInterface.h"
#include "mgcore/PathRef.h"
#include "mgcore/ResourceManager.h"
#include "tdcore/QXData.h"
#include "variable/Status.h"
#include "variable/URL.h"
#include "variable/Variable.h"

namespace zd::variable {

constexpr int32_t kPackNames = 33200;           // a list of texts
constexpr uint32_t kNumbersAsNow = 0x09004026;  // files before this version wrote numbers in other ways

std::string FeaturePackBase::GetDisplayName() const {
    if (!m_traits.displayEntry) return GetName();
    std::string text;
    // A missing application or a failed lookup, shown by a nonzero result, gives an empty text,
    // not GetName().
    if (!MGApp() || RGetIndStringHandle(MGApp()->GetAppResFile(), text, kPackNames, m_traits.displayEntry)) return {};
    return text;
}

PathRef FeaturePackFolder() {
    return CreatePseudoPath(kPseudoResource, "dialog", "variable");
}

PathRef FeaturePackBase::GetUIPath(const char* file) const {
    // Returns before the file name is appended, as that may be null too when there is no folder.
    if (!m_traits.uiFolder) return PathRef(PathRef::kAbsolute);
    PathRef path = FeaturePackFolder();
    return path.Append("FeaturePacks").Append(m_traits.uiFolder).Append(file);
}
PathRef FeaturePackBase::GetRunTimeUIPath() const {
    return GetUIPath(m_traits.uiFile);
}

const std::string* FeaturePackBase::Get(const Variable& variable, const char* property) const {
    return variable.FindAttribute(Key(property));
}

void FeaturePackBase::CanonicalizeNumbers(uint32_t version, Variable* variable,
                                          const std::vector<const char*>& properties) const {
    if (!VersionShouldMutateToCurrent(version, kNumbersAsNow)) return;
    std::vector<std::string> keys;
    for (const char* const property : properties) keys.push_back(Key(property));
    CanonicalizeNumericAttributes(keys, variable);
}

void VarTypeFeaturePackBase::getBrowseAttributes(const URL& url, const std::string& className, const BrowseCall&,
                                                 std::string* path, std::string* browsedClass, bool* isRemote,
                                                 Status* status) const {
    if (status->IsError()) return;
    *path = url.ToString(false).CStr();
    *browsedClass = className;
    *isRemote = false;
}

}  // namespace zd::variable
