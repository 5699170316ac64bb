// Controls that a library makes out of VIs; see abilities/InterfaceLinkObj.h. What shows is the panel of one of them,
// the facade, of which each control has a clone of its own:
//
//     value, run or direction change  -->  events of the facade, and a call of it  -->  a new value, or a new look
//     the user does something there   -->  the same
//
// Until its library is in memory the control only keeps its place, and its value.
#pragma once
#include <string>

#include "mgcore/Strings.h"
#include "vicontrols/SubPanel.h"

class AsyncRef;
class XCtlInstance;
class XCtlInterfaceLinkObj;
struct PropEntry;

// How large a new control is: as the library says, else as its facade is. 1: nobody says it.
MgErr GetInitialDropSize(const XCtlInterfaceLinkObj& library, Point* size);

class DIdereda final : public StdSubPanel {
public:
    enum Change : uint32_t {  // what the facade is told
        kNewValue = 1,
        kNewLook = 2,
        kNewDirection = 4,
        kNewRun = 8,
        kAllIsNew = 15,
    };
    LStrHandle xCtlState;    // its look as it was saved, a flat variant; null for none
    XCtlInstance* instance;  // with its library; owned, null for none

    const HeapObjSaveTable& SaveTable() const override;
    SaveLoadErr LoadObjectData(HeapLoad& load, const SLTag& tag, const SaveField& field) override;
    MgErr Dispose(int32_t mode) override;
    MgErr CompleteCopy(BasicObject* source, int32_t mode) override;
    uint32_t DisplayVal(const void* old, const void* value, int32_t form) override;
    uint32_t SetIndicator(bool indicator) override;
    uint32_t Size(const Rect* r, int32_t changedPart) override;
    uint32_t SetRunMode(int32_t mode) override;
    uint32_t Doit(DoitStep at, uint32_t action, ActionRecord& record) override;
    uint32_t InternalPopUp(ActionRecord& record) override;
    void Draw(void* data, int32_t mode) override;
    uint32_t Property(PropCall& call) override;  // its class is named by its library

    // A new one: its middle comes to the place, and it has no owner yet. 1: the library lacks what it takes.
    MgErr InitFromClass(const XCtlInterfaceLinkObj& library, Point place);
    void SetLibrary(XCtlInterfaceLinkObj* library);  // null: it goes
    void ShowFacade();                               // once its panel is open
    void ReloadFacade();                             // soon, as the library has it now
    void TellFacade(uint32_t changes);               // soon; 0 when only events wait for it
    void Initialise();                               // its state, once; runs a VI
    bool Schedule();                                 // what waits for the library's VIs has its turn soon

    // A property or a method that its library has, by the number under which it lists them.
    static bool HasInLibrary(const BasicObject* object, uint32_t id);
    // With pending the request goes on by itself: 55. Without it programs run meanwhile, which may do anything.
    // program: that asks, or null. 1000: it belongs to the library, and the control waits for it.
    MgErr AskLibrary(const VirtualInstrument* program, uint32_t id, PropEntry* entries, int32_t count, bool isMethod,
                     AsyncRef** pending, std::string* errorText);

private:
    bool HasNoFacade() const;
    bool IsWithinItsOwn() const;
    void TellSize(Rect before);
    uint32_t TakeAnswer();
};
