// A string with a list of texts to choose from. Each has a name that shows and a value of its own, which mostly is the
// same. Whether the user may type others is an option.
#pragma once
#include "controls/String.h"
#include "heapobjs/SelectionLabels.h"
#include "qxrt/Strings.h"

class Listbox;

class StdComboBox final : public StdString {
public:
    uint32_t selLabFlags;  // ItemOptions
    int32_t selLabData;
    int32_t cboxTdOffset;  // only in older files
    int32_t currentItem;   // the item that is chosen; -1: the value is none of them
    // The items' values; owned; null: none. The value of an item without one is its name.
    LStrArrayHandle values;

    const HeapObjSaveTable& SaveTable() const override;
    SaveLoadErr LoadObjectData(HeapLoad& load, const SLTag& tag, const SaveField& field) override;
    BasicObject* Init(Point place, int16_t templateId) override;
    MgErr Dispose(int32_t mode) override;
    MgErr CompleteCopy(BasicObject* source, int32_t mode) override;
    void* DataPtr(BasicObject* part, int32_t mode) override;  // the list's data is the number of the chosen item
    uint32_t Mouse(const ToolRecord& tool, DoitStep at, ActionRecord& record) override;
    uint32_t Doit(DoitStep at, uint32_t action, ActionRecord& record) override;
    void Draw(void* data, int32_t mode) override;

    std::vector<TextItem> GetComboItems() const;
    // For PopulateSparseRingDDO. Fails when a value comes twice.
    MgErr SetNewItems(std::vector<std::string> names, const std::vector<std::string>& ownValues, uint32_t options);

    // Properties and methods for programs, see heapobjs/ObjectProperties.h.
    uint32_t OptionProperty(uint32_t option, PropCall& call);
    uint32_t ItemsProperty(bool withValues, PropCall& call);

protected:
    const LStr& NameOfValue(const LStr& value) override;
    MgErr StoreTyped(const uint8_t* text, int32_t length) override;
    uint32_t OpenMenu(int32_t menu, Point where) override;
    uint32_t Step(int32_t by) override;
    void CompleteTyped() override;
    uint32_t TakeTypedValue();
    bool TakesDropped(const std::string& text) override;

private:
    Listbox* ItemList() const;  // with the items' names; null in a damaged panel
    std::string ValueOfItem(int32_t index, const std::vector<TextItem>& items) const;
    uint32_t TakeItem(int32_t index, const std::vector<TextItem>& items);
    MgErr AddSecondText(bool isEditable);
    uint32_t SetItems(std::vector<std::string> names, const std::vector<std::string>* ownValues, PropCall& call);
    void DropUnknownValue();
};
