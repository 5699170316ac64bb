/*
 * Builds the variable types from traits and lists of feature packs, and answers where a type's
 * files are, which icon it has and which data it supports. The base class does nearly all the work
 * from the traits; the subclasses mostly supply those, though Global and Deterministic_Shared each
 * add a method here. ApplyTo turns a variable into one of the type by exchanging its packs. Apart
 * from the icon cache, which has its own mutex, a type doesn't change after construction.
 */
#include "variable/VarType.h"

#include <algorithm>

#include "archives/PseudoPaths.h"
#include "mgcore/DebugStream.h"
#include "mgcore/PathRef.h"
#include "qxrt/Images.h"
#include "tdcore/TDCluster.h"
#include "variable/Variable.h"
#include "variable/VariableManager.h"
#include "wuq_shared/Exception.h"

namespace zd::variable {

// The packs are borrowed: VariableManager owns and deletes them, so a type that is kept longer
// must not touch them.
VarTypeBase::VarTypeBase(const Traits& traits, const FeaturePackList& required, const FeaturePackList& optional)
    : m_traits(traits) {
    for (const FeaturePackBase* const pack : required) {
        if (!pack->IsAvailable()) ZDThrow(pemso::exception::InvalidArgument());
        m_required.push_back(pack);
    }
    for (const FeaturePackBase* const pack : optional)
        if (pack->IsAvailable()) m_optional.push_back(pack);
}

VarTypeBase::~VarTypeBase() {
    for (const auto& [path, image] : m_icons) IRelease(image);
}

const FeaturePackBase* VarTypeBase::GetOwnFeaturePack() const {
    // With several such packs, the first in the order of the type's list wins.
    const auto own =
        std::find_if(m_required.begin(), m_required.end(), [](const auto* pack) { return pack->IsVarType(); });
    return own == m_required.end() ? nullptr : *own;
}

const VarTypeFeaturePackBase* VarTypeBase::GetVarTypeFeaturePack() const {
    if (const FeaturePackBase* const own = GetOwnFeaturePack()) return own->AsVarTypeFeaturePack();
    // The broken type has no packs at all, so null is its normal answer and gets no warning.
    if (this != VariableManager::Instance().GetBrokenType().get()) DbgMsg(kDWarnInternal) << "Unable to find VarType";
    return nullptr;
}

// A type without such a file gives an empty path; with a file, the folder must not be null.
// Global's icon, for example, is globvar/GlobalVariable.png below the folder of variables.
std::string VarTypeBase::FilePath(const char* folder, const char* file) const {
    if (!file) return {};
    return CreatePseudoPath(kPseudoVILib, "variable")
        .Append(PathRef(folder, PathRefFormatUnix()))
        .Append(file)
        .ToString();
}
std::string VarTypeBase::GetIconPath(const Variable&) const {
    return FilePath(m_traits.folder, m_traits.icon);
}
std::string VarTypeBase::GetBitmapPath(const Variable&) const {
    return FilePath(m_traits.folder, m_traits.bitmap);
}
std::string VarTypeBase::GetScriptingVIPath() const {
    return FilePath(m_traits.scriptingFolder ? m_traits.scriptingFolder : m_traits.folder, m_traits.scriptingVI);
}

int32_t VarTypeBase::GetIconImage(const Variable& variable) {
    const std::string path = GetIconPath(variable);
    // Held while the file is read, too, so that two threads can't add the same icon twice.
    const std::lock_guard lock(m_mutex);
    for (const auto& [known, image] : m_icons)
        if (known == path) return image;
    const AutoPath file(ResolvePseudoPath(PathRef(path, PathRefFormatDisplay()), 0));
    int32_t image = 0;
    // A failure isn't remembered, so the next call tries the file again.
    if (!file.Get() || IGetFile(file, &image, 0)) return 0;
    m_icons.emplace_back(path, image);
    return image;
}

MgErr VarTypeBase::Unsupported(const char* action) const {
    DbgMsg(kDWarn) << "Trying to " << action << " unsupported variable type.";
    return kErrNotSupported;
}

MgErr VarTypeBase::ApplyTo(Variable* variable) {
    const VariableManager& manager = VariableManager::Instance();
    // A copy, since RemoveFeaturePack shortens the variable's own list during the loop.
    const std::vector<std::string> names = variable->GetFeaturePacks();
    for (const std::string& name : names) {
        const FeaturePackBase* const pack = manager.FindFeaturePack(name);
        // Packs that don't stand for a type stay, as do names the manager doesn't know. Settings
        // of a removed pack aren't erased.
        if (pack && pack->IsVarType()) variable->RemoveFeaturePack(name);
    }
    // On a CacheVariable each of these calls matches the type anew, so it can have the broken type
    // until the last required pack is in.
    for (const FeaturePackBase* const pack : m_required) variable->AddFeaturePack(pack->GetName());
    const FeaturePackBase* const own = GetOwnFeaturePack();
    variable->SetVarTypeName(own ? own->GetName() : GetName());
    return kErrNone;
}

BrokenVarType::BrokenVarType()
    : VarTypeBase({.name = "Broken Variable",
                   .folder = "unknown",
                   .icon = "unknown.png",
                   .bitmap = "unknown.bmp",
                   .scriptingVI = "Unknown_DoScripting.vi",
                   .capabilities = {true, true},
                   .localities = {1, 3}},
                  {}, {}) {}

Global::Global(const FeaturePackList& required, const FeaturePackList& optional)
    : VarTypeBase({.name = "Global",
                   .folder = "globvar",
                   .icon = "GlobalVariable.png",
                   .bitmap = "GlobalVariable.bmp",
                   .scriptingVI = "GlobVar_DoScripting.vi"},
                  required, optional) {}

MgErr Global::ApplyTo(Variable* variable) {
    const MgErr err = VarTypeBase::ApplyTo(variable);
    // Replaces any earlier setting; NewVariable starts with the same value.
    if (!err) variable->SetAttribute("Global:EnableTimestamp", "False");
    return err;
}

File::File(const FeaturePackList& required, const FeaturePackList& optional)
    : VarTypeBase({.name = "File", .folder = "filevar", .icon = "FileVariable.png", .bitmap = "FileVariable.bmp"},
                  required, optional) {}

VBX::VBX(const FeaturePackList& required, const FeaturePackList& optional)
    : VarTypeBase({.name = "VBX", .localities = {2, 3}}, required, optional) {}

Deterministic_Shared::Deterministic_Shared(const FeaturePackList& required, const FeaturePackList& optional)
    : VarTypeBase({.name = "Time-Triggered",
                   .folder = "detnetvarcommon",
                   .icon = "DetNetworkVariable.ico",
                   .bitmap = "DetNetworkVariable.bmp",
                   .scriptingFolder = "detnetvar",
                   .scriptingVI = "DetNetVar_DoScripting.vi",
                   .capabilities = {true, false},
                   .localities = {1, 1},
                   .singleVariable = true},
                  required, optional) {}

static bool IsPlainNumber(const TDImpPtr& type) {
    const uint16_t code = type.TypeCode();
    return code >= kTCInt8 && code <= kTCComplexExt;
}

static bool IsClusterOfNumbers(const TDImpPtr& type) {  // also true for clusters of Booleans, and of such clusters
    if (type.TypeCode() != kTCCluster) return false;
    // Clusters may nest, but one string or array inside refuses the whole cluster. An empty
    // cluster passes, as nothing in it objects.
    for (uint32_t i = 0; i < type.NumElts(); i++) {
        const TDImpPtr element = GetEltTDR(type, i);
        if (!IsPlainNumber(element) && element.TypeCode() != kTCBoolean && !IsClusterOfNumbers(element)) return false;
    }
    return true;
}

bool Deterministic_Shared::IsDataTypeSupported(const TDImpPtr& type) const {
    const uint16_t code = type.TypeCode();
    // Arrays must have one dimension, and their elements face a narrower choice than single
    // values: a Boolean or a string is accepted alone but not as an element.
    if (code == kTCArray || code == kTCArrayInterface) {
        const TDImpPtr element = GetEltTDRFromContainer(type);
        return type.NumDims() == 1 && (IsPlainNumber(element) || IsClusterOfNumbers(element));
    }
    return IsPlainNumber(type) || code == kTCBoolean || code == kTCString || IsClusterOfNumbers(type);
}

}  // namespace zd::variable
