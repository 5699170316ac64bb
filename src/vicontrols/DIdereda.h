// Controls that a library makes out of VIs; see abilities/InterfaceLinkObj.h. The control shows the panel of one of
// these VIs, the facade. Each control has a clone of its own:
//
//     value, run or direction change  -->  events of the facade, and a call of it  -->  a new value, or a new look
//     an action of the user there     -->  the same
//
// Until the library is in memory the control only keeps its place and its value.
#pragma once
#include <string>

#include "mgcore/Strings.h"
#include "vicontrols/SubPanel.h"

class AsyncRef;
class LoadFormat;
class XCtlInstance;
class XCtlInterfaceLinkObj;
struct PropEntry;

// The size of a new control: that which the library names, else that of its facade. Error kErrBadArg when there is
// neither.
MgErr GetInitialDropSize(const XCtlInterfaceLinkObj& library, Point* size);

class DIdereda final : public StdSubPanel {
public:
    enum Change : uint32_t {  // what has changed, for the facade
        kNewValue = 1,
        kNewLook = 2,
        kNewDirection = 4,
        kNewRun = 8,
        kAllIsNew = 15,
    };
    LStrHandle xCtlState;                     // the saved look, a flat variant; null for none
    uint16_t savedVersion[4] = {1, 0, 0, 0};  // that of the library when the look was saved
    XCtlInstance* instance;                   // exists while the library is in memory; owned

    const HeapObjSaveTable& SaveTable() const override;
    SaveLoadErr LoadObjectData(HeapLoad& load, const SLTag& tag, const SaveField& field) override;
    MgErr Dispose(int32_t mode) override;
    MgErr CompleteCopy(BasicObject* source, int32_t mode) override;
    uint32_t Message(int32_t code, ObjMessage& message) override;
    uint32_t DisplayVal(const void* old, const void* value, int32_t form) override;
    uint32_t SetIndicator(bool indicator) override;
    uint32_t Size(const Rect* r, int32_t changedPart) override;
    uint32_t GrowLimits(uint32_t options, GrowRecord& grow, bool passUp) override;
    uint32_t SetRunMode(int32_t mode) override;
    uint32_t Doit(DoitStep at, uint32_t action, ActionRecord& record) override;
    uint32_t InternalPopUp(ActionRecord& record) override;
    void Draw(void* data, int32_t mode) override;
    uint32_t Property(PropCall& call) override;  // the library names the control's class

    // Makes a new control with its middle at the place, and without an owner. Error kErrBadArg: the library lacks
    // something that it needs.
    MgErr InitFromClass(const XCtlInterfaceLinkObj& library, Point place);
    void SetLibrary(XCtlInterfaceLinkObj* library);  // null: the library leaves memory
    void ShowFacade();                               // call it when the control's panel is open
    void ReloadFacade();                             // the library has changed; takes effect soon
    void TellFacade(uint32_t changes);               // takes effect soon; changes may be 0 when only events wait
    bool Schedule();                                 // has the next VI of the library called soon
    bool FacadeRuns() const;

    // Whether the object's library has the property or method. id: the number under which the library lists it.
    static bool HasInLibrary(const BasicObject* object, uint32_t id);
    // Reads or writes a property of the library, or calls a method. With `pending` the request goes on by itself, and
    // the answer is error kErrInProgress. Without it programs run meanwhile, which may do anything. program: the one
    // that asks, or null. Error kErrNotInThisState: the control waits for that program, perhaps by way of others.
    MgErr AskLibrary(const VirtualInstrument* program, uint32_t id, PropEntry* entries, int32_t count, bool isMethod,
                     AsyncRef** pending, std::string* errorText);

private:
    SaveLoadErr LoadVersion(LoadFormat& from);
    void CallNext();
    bool HasNoFacade() const;
    bool IsWithinItsOwn() const;
    void TellSize(Rect before);
    uint32_t TakeAnswer();
};
