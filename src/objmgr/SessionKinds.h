// The kinds of sessions that libraries define. The manager of a kind keeps its first definition; each of its classes
// has a record of its own, with the library and the names of its functions.
#pragma once
#include <array>

#include "objmgr/ObjectManager.h"
#include "qxrt/ExternalCode.h"

// Saved programs contain these numbers.
enum ProcSelection : uint8_t {
    kProcCompareUserData = 0,
    kProcWidenUserData = 1,
    kProcGetUserDataError = 2,
    kProcOpen = 5,
    kProcClose = 6,
    kProcCloseProxy = 7,
    kProcFlatten = 8,
    kProcUnflatten = 9,
    kProcDuplicate = 10,
    kProcClassInfo = 11,
    kProcEventReg = 12,
    kProcEventRegComplete = 13,
    kProcEventFree = 14,
    kProcOpenWithContext = 15,
    kProcOpenWithContextProxy = 16,
    kProcFlatten2 = 17,
    kProcLeafClassForTag = 20,
    kProcHasEmbeddedDataType = 26,
    kProcGetEmbeddedDataType = 27,
    kProcSetEmbeddedDataType = 28,
    kProcFlatten3 = 31,
    kProcSelections = 32
};
using ProcNames = std::array<std::string, kProcSelections>;  // an empty name: the kind has no such function

// The functions of a class. The library "dir/lib.so" is stored as the folder "dir" and the file "lib.so".
struct SesnKindInfo {
    std::string folder, file;
    ProcNames procs;
    uint32_t libraryFlag = 1, cleanupMode = 1, inheritanceMode = kRelatedByName;
    bool isGeneric = false;
    bool onlyInFolder = false;  // the library is not searched for elsewhere

    static constexpr uint32_t kNoInheritance = 0, kRelatedByName = 2, kStrictInheritance = 3;
    static uint32_t UsualInheritance(const std::string& className, uint32_t ofOthers = kRelatedByName);
    void SetLibrary(const std::string& path);
    std::string LibraryPath() const;
};

// Finds the functions of a record when they are first needed. Any thread may ask.
class OMRCGenTypeProps {
public:
    explicit OMRCGenTypeProps(SesnKindInfo info) : m_info(std::move(info)) {}
    ~OMRCGenTypeProps();
    OMRCGenTypeProps(const OMRCGenTypeProps&) = delete;
    OMRCGenTypeProps& operator=(const OMRCGenTypeProps&) = delete;

    SesnKindInfo Info() const;
    void SetInfo(const SesnKindInfo& info);
    uint32_t CleanupMode() const;
    uint32_t InheritanceMode() const { return m_inheritanceMode; }

    // Null without an error when the kind lacks the function.
    template <class Function>
    MgErr Resolve(ProcSelection which, Function** function) const {
        ExtProc found;
        const MgErr err = ResolveHook(which, &found);
        *function = reinterpret_cast<Function*>(found);
        return err;
    }

private:
    MgErr ResolveHook(ProcSelection which, ExtProc* function) const;
    mutable std::mutex m_mutex;  // guards the fields below; not held while a library is loaded
    SesnKindInfo m_info;
    const uint32_t m_inheritanceMode = m_info.inheritanceMode;
    mutable std::array<ExtProc, kProcSelections> m_functions{};
    mutable std::vector<ExtLib_t*> m_libraries;
};

class OMRCGenClass final : public OMClass {
public:
    explicit OMRCGenClass(SesnKindInfo info) : props(std::move(info)) {}
    bool MatchesId(const TDOMIdImpPtr& id) const override;
    OMRCGenTypeProps props;
};

class OMRCGenClassMgr final : public OMClassMgr {
public:
    OMRCGenClassMgr(const TDOMIdImpPtr& id, SesnKindInfo info, bool hasOrderedNames);
    bool AcceptsKind(uint16_t kind) const override { return kind == m_kind; }
    bool AcceptsId(const TDOMIdImpPtr& id) const override;  // letter case counts in the names of kinds
    const std::string& ClassName() const { return m_className; }
    const std::string& UsualTag() const { return m_usualTag; }
    bool HasOrderedNames() const { return m_hasOrderedNames; }
    OMRCGenTypeProps props;

private:
    OMClass* NewClass(const TDOMIdImpPtr& id) override;
    const uint16_t m_kind;
    const std::string m_className, m_usualTag;  // m_usualTag: the tag of the class that was defined with the kind
    const bool m_hasOrderedNames;
};

// Null for another family. An id without a class of its own uses the record of its kind.
OMRCGenClassMgr* FindGenericClassMgr(const TDOMIdImpPtr& id);
OMRCGenClass* FindGenericClass(const TDOMIdImpPtr& id);
const OMRCGenTypeProps* FindSesnProps(const TDOMIdImpPtr& id);

TDOMIdImpPtr MakeSesnKindId(uint16_t kind, const std::string& className, const std::string& tagName);

// Makes the kind and the class of an id. An existing class gets the functions that are named.
struct SesnKindOptions {
    TDOMIdImpPtr parent;
    bool hasOrderedNames = true;
};
MgErr GMDefineKindClass(const TDOMIdImpPtr& id, SesnKindInfo info, const SesnKindOptions& options = {});

// The compiler's description of a kind, with the classes below and above it. Offsets count bytes from the start of the
// node; 0 means none.
struct GMRCClassDefinition {
    int64_t state;  // the offset of two bytes that tell whether the node, and everything below it, has been registered
    int64_t className, tagName, parent, sibling, firstChild, library;
    int64_t open, close, closeProxy, flatten3, unflatten, duplicate, eventReg, eventRegComplete, eventFree,
        preferredOpen, openProxy, leafClass;
    uint32_t kind, cleanupMode, libraryFlag, isGeneric, nameSearchAlgorithm;
    int32_t inheritanceMode;  // -1: the usual mode

    const char* Text(int64_t offset) const { return offset ? reinterpret_cast<const char*>(this) + offset : ""; }
    const GMRCClassDefinition* Node(int64_t offset) const {
        return offset ? reinterpret_cast<const GMRCClassDefinition*>(Text(offset)) : nullptr;
    }
};
static_assert(offsetof(GMRCClassDefinition, kind) == 152 && sizeof(GMRCClassDefinition) == 176);

MgErr GMRegisterClassDefTree(GMRCClassDefinition* node);  // registers the node, and everything above and below it
MgErr GMRegisterClassDefNode(const GMRCClassDefinition* node);
const GMRCClassDefinition* FindClassDef(const GMRCClassDefinition& tree, std::string_view tagName);  // null for none
// Checks that the class and everything below it are registered; otherwise -315010.
MgErr GMCheckClassTreeLoaded(const GMRCClassDefinition& node);

// An event of a kind, with the type of the data that the library delivers.
class OMRCGenEvent final : public OMEvent {
public:
    OMRCGenEvent(uint32_t code, const TDImpPtr& dataType) : OMEvent({}, code), m_dataType(dataType) {}
    const TDImpPtr& DataType() const { return m_dataType; }

private:
    const TDImpPtr m_dataType;
};
