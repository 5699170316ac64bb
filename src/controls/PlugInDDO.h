// A control that a library draws and operates. Its maker's view of it is qxrt/PlugInControls.h; here the control asks
// the library, and does as other controls what that has no function for. Without a library it shows its parts.
#pragma once
#include <exception>
#include <type_traits>

#include "heapobjs/DDO.h"
#include "heapobjs/ObjWatcher.h"
#include "mgcore/KeptModes.h"
#include "qxrt/Errors.h"
#include "qxrt/PlugInControls.h"

class PathRef;

class PlugInDDO final : public DDO {
public:
    static constexpr int32_t kClass = 238;
    LStrHandle className;              // the name of the library's description file
    LStrHandle libraryFile, function;  // as that file names them, for saving; null: not read so far
    LStrHandle plugInData;             // data that the library has saved with the control; null: none
    const PlugInCallbacks* callbacks;  // null: there is no library
    PlugInInstance* instance;          // belongs to the library

    const HeapObjSaveTable& SaveTable() const override;
    SaveLoadErr LoadObjectData(HeapLoad& load, const SLTag& tag, const SaveField& field) override;
    MgErr EndLoadData(HeapLoad& load) override;
    BasicObject* Init(Point place, int16_t templateId) override;
    MgErr Dispose(int32_t mode) override;
    MgErr CompleteCopy(BasicObject* source, int32_t mode) override;
    void* DataPtr(BasicObject* part, int32_t mode) override;
    void Draw(void* data, int32_t mode) override;
    void Invalidate(int32_t mode) override;
    void DisposeAuxData(void* pair) override;  // pair: two handles
    uint32_t DisplayVal(const void* old, const void* value, int32_t form) override;
    uint32_t Mouse(const ToolRecord& tool, DoitStep at, ActionRecord& record) override;
    uint32_t Doit(DoitStep at, uint32_t action, ActionRecord& record) override;
    uint32_t Message(int32_t code, ObjMessage& message) override;
    uint32_t InternalPopUp(ActionRecord& record) override;
    uint32_t Property(PropCall& call) override;
    uint32_t Method(MethodCall& call) override;

    // Changes the control to another library. Without one it shows its parts.
    MgErr UseLibrary(const PathRef& description);
    MgErr CallOfCode(const uint64_t* values);  // a call of compiled code; see PlugInDDOGenCodeCallBack

private:
    template <class Answer, class... Params, class... Args>
    Answer Call(Answer (*PlugInCallbacks::*callback)(PlugInInstance*, Params...), Args... args);
    PathRef FolderOfLibraries() const;
    MgErr LoadLibrary(const PathRef& description);
    MgErr FindLibrary();
    void MakeInstance();
    void TakeNamesFromProgram(int32_t item);
    uint32_t ChooseLibrary();
    uint32_t MenuOfEditedPanel(ActionRecord& record);
    uint32_t ModeOf(int32_t id);
    void DrawByLibrary(const Part& part, uint32_t mode, const void* value, int32_t state);
    uint32_t DisplayPart(Part& part, const void* old, const void* value);
    uint32_t ActionAt(const Part& part, uint32_t mode, const ToolRecord& tool, ActionRecord& record);
    uint32_t Act(bool after, uint32_t action, ActionRecord& record);
};

// Exists during each call of a library. What the library asks the engine meanwhile is about this control, which may go.
class PlugInCallContext {
public:
    explicit PlugInCallContext(PlugInDDO* control);
    ~PlugInCallContext();
    PlugInCallContext(const PlugInCallContext&) = delete;
    PlugInCallContext& operator=(const PlugInCallContext&) = delete;

    static PlugInCallContext* Innermost();  // null: no library is being called
    PlugInDDO* Control() const { return m_lives ? m_control : nullptr; }
    MgErr AllowRequests(bool on);  // lets the library change the panel during an action on it

    // Calls a function of the library. One that throws has failed; otherwise the application would end. *error: where
    // those that answer something else put their error.
    template <class Function>
    std::invoke_result_t<Function> Run(Function function, MgErr* error = nullptr) const {
        using Answer = std::invoke_result_t<Function>;
        try {
            return function();
        } catch (const std::exception& thrown) {
            ReportException(thrown.what());
        } catch (...) {
            ReportException("of an unknown type");
        }
        if (error) *error = kErrExternalException;
        if constexpr (std::is_same_v<Answer, MgErr>) return kErrExternalException;
        return Answer();
    }

    bool mayChangeValue = false;  // the user can undo what it does to the value
    int32_t menuSection = 0;      // the menu's section for the library's items

private:
    void ReportException(const char* what) const;

    PlugInDDO* const m_control;
    const ObjWatcher m_lives;
    PlugInCallContext* const m_outer;
    const KeptModes m_modes;
    bool m_allows = false;
};

PlugInPort CurrentPlugInPort();  // the port that is drawn on now
