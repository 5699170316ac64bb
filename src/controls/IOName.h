// The name of a resource of an instrument: a string with a list of the names that there are. In the control of a refnum
// it shows and changes the name of what that refers to.
#pragma once
#include "IO/TagRequests.h"
#include "IO/TagVariants.h"
#include "controls/String.h"
#include "heapobjs/SelectionLabels.h"
#include "mgcore/Path.h"

class StdRefNum;

class StdTag final : public StdString, public TagVariantUser {
public:
    enum SelLabFlags : uint32_t {
        kAllowsOtherNames = 0x10,
        kHoldsList = 0x80,       // the value is a list of names, with ":" or "," between them
        kHasRanges = 0x800,      // in such a list "dev1:3" is a range of names
        kTakesAnySign = 0x2000,  // separators can be typed where there is a single name, too
        kSearchesAgain = 0x4000  // names are searched anew when they are needed next
    };
    uint32_t selLabFlags, selLabData;
    int32_t tagType;
    Path tagDLLPath;  // saved for the engine's editor: nothing is loaded from there
    LStrHandle tagDLLName;
    uint32_t OMRCFlags;

    uint32_t ShowBrowsePart(bool show);
    StdRefNum* OwningRefnum() const;  // null when the control isn't part of a refnum's

    // Asks the providers for the names to choose from: see IO/TagRequests.h.
    MgErr RequestNames(bool onlyWhenNeeded);
    void WaitForNames();  // for programs; users see the names when they come
    bool IsKnownName(std::string_view text);
    void ForgetAnswers();  // asks about the same names once more
    struct NameEntry : TextItem {
        uint32_t value = 0;
    };
    std::vector<NameEntry> GetNameEntries();  // as the last request has found them
    std::vector<TextItem> GetNameItems();
    void TakeAttributesFromType(const TDImpPtr& type);  // which ones there are depends on the class of the type

    const HeapObjSaveTable& SaveTable() const override;
    int32_t RefClass() const override;
    SaveLoadErr LoadObjectData(HeapLoad& load, const SLTag& tag, const SaveField& field) override;
    MgErr Dispose(int32_t mode) override;
    MgErr CompleteCopy(BasicObject* source, int32_t mode) override;
    uint32_t Mouse(const ToolRecord& tool, DoitStep at, ActionRecord& record) override;
    uint32_t Doit(DoitStep at, uint32_t action, ActionRecord& record) override;
    uint32_t InternalPopUp(ActionRecord& record) override;
    void Draw(void* data, int32_t mode) override;
    uint32_t SetIndicator(bool indicator) override;
    uint32_t Method(MethodCall& call) override;
    uint32_t DisplayVal(const void* old, const void* value, int32_t form) override;

    // Properties and methods for programs, see heapobjs/ObjectProperties.h.
    uint32_t OptionProperty(uint32_t option, PropCall& call);
    uint32_t RefnumNameProperty(StdRefNum* refnum, int32_t mode, PropCall& call);
    uint32_t NameTextProperty(PropCall& call);
    uint32_t DefaultNameProperty(StdRefNum* refnum, PropCall& call);
    uint32_t AllNamesProperty(bool searchesAgain, PropCall& call);
    uint32_t MenuProperty(bool values, PropCall& call);
    uint32_t AttributesProperty(PropCall& call);
    uint32_t TypeDataProperty(PropCall& call);
    uint32_t KindProperty(bool isWritable, PropCall& call);

protected:
    const LStr& NameOfValue(const LStr& value) override;
    MgErr StoreTyped(const uint8_t* text, int32_t length) override;
    uint32_t OpenMenu(int32_t menu, Point where) override;
    uint32_t Step(int32_t by) override;
    void CompleteTyped() override;

private:
    TDImpPtr NamedType();
    void TakeStyleOfKind();
    struct HeldQuery;
    HeldQuery Query();
    void TellChange(const std::string& from, const std::string& to);
    uint32_t TakeName(const std::string& name);  // in a list only the name at the caret is replaced
    uint32_t TakeText(const std::string& whole);
    uint32_t DoCommand(int32_t command);
    void GreyUnknownName();
    uint32_t MenuOptions(const ActionRecord& record) const;
    const TDImp* m_attributesOf;  // the type that the attributes were taken from
};

uint32_t DataOfTypeProperty(const TDImpPtr& type, PropCall& call);  // the variant that the type carries
