/*
 * Answers what class a name belongs to and which URL scheme goes with it, from a fixed table that
 * links each class to its parent by name. Both scheme functions look a class up there; only names
 * that the table lacks lead on to the object manager. Nothing here is ever written, so the lookups
 * need no lock.
 */
#include "variable/dynamic/ClassNames.h"

#include <algorithm>
#include <cstring>
#include <iterator>

#include "objmgr/ObjectManager.h"
#include "objmgr/SessionKinds.h"
#include "tdcore/TDOMIdKinds.h"

namespace zd::variable::dynamic {

namespace {

struct KnownClass {
    const char *name, *parent, *scheme;  // null when the class has none
};
constexpr KnownClass kClasses[] = {
    {"VariableObject", nullptr, nullptr},
    {"VariableContainer", "VariableObject", nullptr},
    {"VBXVariableContainer", "VariableContainer", "zd.var.vbx"},
    {"IOVariableContainer", "VariableContainer", "zd.var.io"},
    {"Variable", "VariableObject", nullptr},
    {"SingleProcessVariable", "Variable", "zd.var.sp"},
    {"NetworkVariable", "Variable", "zd.var.net"},
    {"VBXVariable", "Variable", "zd.var.vbx"},
    {"IOVariable", "Variable", "zd.var.io"},
    {"FileVariable", "Variable", "zd.var.file"},
    {"FileVariableSpecial", "FileVariable", "zd.var.file"},
    {"VariableEngine", nullptr, nullptr},
    {"SingleProcessVariableEngine", "VariableEngine", "zd.var.sp"},
    {"NetworkVariableEngine", "VariableEngine", "zd.var.net"},
    {"VBXVariableEngine", "VariableEngine", "zd.var.vbx"},
    {"IOVariableEngine", "VariableEngine", "zd.var.io"},
    {"FileVariableEngine", "VariableEngine", "zd.var.file"},
};

const KnownClass* Find(const char* name) {
    // A null name is expected: it is the parent of a root class, and ends the walk in
    // IsKindOfClass.
    if (!name) return nullptr;
    const auto found = std::find_if(std::begin(kClasses), std::end(kClasses),
                                    [name](const KnownClass& one) { return !std::strcmp(one.name, name); });
    return found == std::end(kClasses) ? nullptr : found;
}

TDOMIdImpPtr IdOf(const std::string& className) {
    return MakeSesnKindId(kRefnumUserDefinedTag, kVariableFamily, className);
}

}  // namespace

bool IsKindOfClass(const std::string& className, const std::string& ancestor) {
    if (className == ancestor) return true;
    const KnownClass* const own = Find(className.c_str());
    // For "FileVariableSpecial" and "Variable" the walk passes FileVariableSpecial and
    // FileVariable, and matches at the third step.
    for (const KnownClass* one = own; one; one = Find(one->parent))
        if (one->name == ancestor) return true;
    // When the table has both names, the walk has already settled the answer, and the object
    // manager isn't asked.
    return (!own || !Find(ancestor.c_str())) && OMLookupClass(IdOf(className)) &&
           OMIsRefnumAncestor(IdOf(ancestor), IdOf(className));
}

const char* FindSchemeForClassName(const std::string& className) {
    // A class in the table answers its own scheme even if that is null, so "Variable" gives null
    // without a search.
    if (const KnownClass* const own = Find(className.c_str())) return own->scheme;
    // For other classes the first row with a scheme that is an ancestor decides.
    for (const KnownClass& one : kClasses)
        if (one.scheme && IsKindOfClass(className, one.name)) return one.scheme;
    return nullptr;
}

const char* FindSchemeForRefnumType(const TDImpPtr& refnum) {
    const TDOMIdImpPtr id = refnum.IsRefnum() ? OMGetIdForTD(refnum) : TDOMIdImpPtr();
    const char* const name = id ? IOClassName(id) : nullptr;
    const KnownClass* const own = Find(name);
    return own ? own->scheme : nullptr;
}

}  // namespace zd::variable::dynamic
