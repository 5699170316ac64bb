// A control within a type definition.
#pragma once
#include "actions/PanelClick.h"
#include "controls/TypeDef.h"
#include "heapobjs/ObjList.h"

// The caller puts the definition where the control was.
inline TypeDef* PutIntoTypeDef(BasicObject* object) {
    auto* const control = static_cast<DDO*>(object);
    auto* const definition = static_cast<TypeDef*>(NewObject(control->heap, 0, kTypeDefClass));
    definition->owner = control->owner;
    definition->bounds = control->bounds;
    definition->typeDesc = control->typeDesc;
    definition->partsList = NewObjList(control->heap, 0);
    EXPECT_EQ(0, ObjListInsert(&definition->partsList, control, ObjList::kAtEnd));
    control->owner = definition;
    control->partID = kTypeDefControlPart;
    return definition;
}
// From now on the control comes from a type definition. It lies directly on its panel.
inline void DefineOnPanel(BasicObject* control) {
    auto* const controller = static_cast<FPDCO*>(control->owner);
    controller->ddo = PutIntoTypeDef(control);
}

// Runs a test of a control once more, with all controls from type definitions, where users and programs see no
// difference.
template <class Test>
class WithTypeDefs final : public Test {
public:
    WithTypeDefs() { gOnNewControl = DefineOnPanel; }
    ~WithTypeDefs() override { gOnNewControl = nullptr; }
};
#define ALSO_WITH_TYPE_DEFS(suite, test)                                                          \
    [[maybe_unused]] static const auto* const g##suite##test =                                    \
        testing::RegisterTest(#suite, #test "WithTypeDefs", nullptr, nullptr, __FILE__, __LINE__, \
                              []() -> suite* { return new WithTypeDefs<suite##_##test##_Test>; })
