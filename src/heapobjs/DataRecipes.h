// Recipes for converting the value of a control when it replaces another control, or when its type changes. The
// control's class writes the recipe. Its instructions are carried out in order; they read at the recipe's source, write
// at its destination, and move both:
//
//     DataManagerRecipe recipe;                                // for a cluster's second element
//     recipe.Add<BumpSourceDestPtrs_DMInstruction>(8, 4);
//     recipe.Add<CopyConvertNum_DMInstruction>(GetFloat64TDR(), GetFloat32TDR());
//     recipe.source = ...; recipe.destination = ...;
//     MgErr err = recipe.InterpretRecipe();
//
// The first error ends the recipe. It releases the destination's old values, and the new ones belong to the
// destination. For the UI thread.
#pragma once
#include <memory>
#include <vector>

#include "tdcore/TDImpPtr.h"
#include "tdutils/Units.h"

class BasicObject;
class DDO;
class DataManagerRecipe;

class DataManagerRecipeInstruction {
public:
    virtual ~DataManagerRecipeInstruction() = default;
    virtual MgErr Interpret(DataManagerRecipe& recipe) = 0;
};

class DataManagerRecipe {
public:
    virtual ~DataManagerRecipe() = default;
    virtual MgErr InterpretRecipe();
    void AddInstruction(std::unique_ptr<DataManagerRecipeInstruction> instruction);
    void Call(DataManagerRecipe* recipe);  // adds a recipe as an instruction, and owns it; or null
    template <class Instruction, class... Arguments>
    void Add(Arguments&&... arguments) {
        AddInstruction(std::make_unique<Instruction>(std::forward<Arguments>(arguments)...));
    }

    const uint8_t* source = nullptr;
    uint8_t* destination = nullptr;

protected:
    std::vector<std::unique_ptr<DataManagerRecipeInstruction>> m_instructions;
};

// Runs its instructions for each element that both source and destination have: arrays with equal numbers of
// dimensions, else 1. The last instruction must move on to the next element.
class LoopOfSourceNumElts_DMRecipe final : public DataManagerRecipe {
public:
    LoopOfSourceNumElts_DMRecipe(TDImpPtr sourceArray, TDImpPtr destinationArray)
        : m_sourceArray(std::move(sourceArray)), m_destinationArray(std::move(destinationArray)) {}
    MgErr InterpretRecipe() override;

private:
    bool ConvertsOnly(const TDImpPtr& from, const TDImpPtr& to) const;
    const TDImpPtr m_sourceArray, m_destinationArray;
};

struct AssignSrcPtr_DMInstruction final : DataManagerRecipeInstruction {
    explicit AssignSrcPtr_DMInstruction(const void* to) : pointer(to) {}
    MgErr Interpret(DataManagerRecipe& recipe) override;
    const void* const pointer;
};
struct AssignDestPtr_DMInstruction final : DataManagerRecipeInstruction {
    explicit AssignDestPtr_DMInstruction(void* to) : pointer(to) {}
    MgErr Interpret(DataManagerRecipe& recipe) override;
    void* const pointer;
};
struct BumpSourceDestPtrs_DMInstruction final : DataManagerRecipeInstruction {
    BumpSourceDestPtrs_DMInstruction(int32_t ofSource, int32_t ofDestination)
        : sourceBytes(ofSource), destinationBytes(ofDestination) {}
    MgErr Interpret(DataManagerRecipe& recipe) override;
    const int32_t sourceBytes, destinationBytes;
};
struct CallSubRecipe_DMInstruction final : DataManagerRecipeInstruction {  // runs a recipe at the caller's places
    explicit CallSubRecipe_DMInstruction(std::unique_ptr<DataManagerRecipe> called) : recipe(std::move(called)) {}
    MgErr Interpret(DataManagerRecipe& caller) override;
    const std::unique_ptr<DataManagerRecipe> recipe;  // null: does nothing
};

// Copies a value of the same type. context: the application for which copied refnums are to be valid; 0: leaves them
// alone.
struct CopySourceToDest_DMInstruction final : DataManagerRecipeInstruction {
    explicit CopySourceToDest_DMInstruction(TDImpPtr of, uint64_t forContext = 0)
        : type(std::move(of)), context(forContext) {}
    MgErr Interpret(DataManagerRecipe& recipe) override;
    const TDImpPtr type;
    const uint64_t context;
};
struct CopyConvertNum_DMInstruction final
    : DataManagerRecipeInstruction {  // converts between any types with the same meaning
    CopyConvertNum_DMInstruction(TDImpPtr from, TDImpPtr to)
        : sourceType(std::move(from)), destinationType(std::move(to)) {}
    MgErr Interpret(DataManagerRecipe& recipe) override;
    const TDImpPtr sourceType, destinationType;
};
// Converts a number to another unit, so that the control shows the same number as before.
struct UnitConvert_DMInstruction final : DataManagerRecipeInstruction {
    UnitConvert_DMInstruction(TDImpPtr from, TDImpPtr to, CompiledUnit ofSource, CompiledUnit ofDestination)
        : sourceType(std::move(from)),
          destinationType(std::move(to)),
          sourceUnit(std::move(ofSource)),
          destinationUnit(std::move(ofDestination)) {}
    MgErr Interpret(DataManagerRecipe& recipe) override;
    const TDImpPtr sourceType, destinationType;
    const CompiledUnit sourceUnit, destinationUnit;
};
// Sets the default value; leaves plain numbers alone.
struct AllocDefDst_DMInstruction final : DataManagerRecipeInstruction {
    explicit AllocDefDst_DMInstruction(TDImpPtr of) : type(std::move(of)) {}
    MgErr Interpret(DataManagerRecipe& recipe) override;
    const TDImpPtr type;
};

// Resizes the destination array to the source's sizes. Existing elements stay.
struct SzDstHFrSrcNElts_DMInstruction final : DataManagerRecipeInstruction {
    explicit SzDstHFrSrcNElts_DMInstruction(TDImpPtr of) : arrayType(std::move(of)) {}
    MgErr Interpret(DataManagerRecipe& recipe) override;
    const TDImpPtr arrayType;
};
// Resizes the destination when it has another number of dimensions: the last dimensions match. It becomes empty when
// the source's elements can't be converted.
struct CallAdjArrDimsSrcToDst_DMInstruction final : DataManagerRecipeInstruction {
    CallAdjArrDimsSrcToDst_DMInstruction(TDImpPtr from, TDImpPtr to)
        : sourceType(std::move(from)), destinationType(std::move(to)) {}
    MgErr Interpret(DataManagerRecipe& recipe) override;
    const TDImpPtr sourceType, destinationType;
};

// Reads the text that the user has typed into a number. The old value, with which the text is compared, is the
// source's, or else the destination's.
struct TextToNum_DMInstruction final : DataManagerRecipeInstruction {
    TextToNum_DMInstruction(BasicObject* number, TDImpPtr from, TDImpPtr to)
        : control(number), sourceType(std::move(from)), destinationType(std::move(to)) {}
    MgErr Interpret(DataManagerRecipe& recipe) override;
    BasicObject* const control;
    const TDImpPtr sourceType, destinationType;
};
struct CopyPrivateData_DMInstruction final : DataManagerRecipeInstruction {  // copies the settings beside the value
    CopyPrivateData_DMInstruction(DDO* to, DDO* from) : control(to), source(from) {}
    MgErr Interpret(DataManagerRecipe& recipe) override;
    DDO *const control, *const source;
};
struct UpdateDDOFromData_DMInstruction final : DataManagerRecipeInstruction {  // shows the new value
    explicit UpdateDDOFromData_DMInstruction(BasicObject* shown) : control(shown) {}
    MgErr Interpret(DataManagerRecipe& recipe) override;
    BasicObject* const control;
};
