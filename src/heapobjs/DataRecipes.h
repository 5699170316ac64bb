// How a control comes by its value when it takes the place of another one, or its type changes: a recipe, which its
// class writes for it. The instructions are done one after the other; they read at the recipe's source, write at its
// destination, and move both:
//
//     DataManagerRecipe recipe;                                // of a cluster's second element
//     recipe.Add<BumpSourceDestPtrs_DMInstruction>(8, 4);
//     recipe.Add<CopyConvertNum_DMInstruction>(GetFloat64TDR(), GetFloat32TDR());
//     recipe.source = ...; recipe.destination = ...;
//     MgErr err = recipe.InterpretRecipe();
//
// The first error ends it. Values that were there are released, and new ones belong to the destination. For the UI
// thread.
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
    void Call(DataManagerRecipe* recipe);  // which is this one's now, or null
    template <class Instruction, class... Arguments>
    void Add(Arguments&&... arguments) {
        AddInstruction(std::make_unique<Instruction>(std::forward<Arguments>(arguments)...));
    }

    const uint8_t* source = nullptr;
    uint8_t* destination = nullptr;

protected:
    std::vector<std::unique_ptr<DataManagerRecipeInstruction>> m_instructions;
};

// Source and destination are arrays of as many dimensions. Its instructions are done for each element that both have;
// the last one moves on to the next. 1 for other dimensions.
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
struct CallSubRecipe_DMInstruction final : DataManagerRecipeInstruction {  // from where this one is
    explicit CallSubRecipe_DMInstruction(std::unique_ptr<DataManagerRecipe> called) : recipe(std::move(called)) {}
    MgErr Interpret(DataManagerRecipe& caller) override;
    const std::unique_ptr<DataManagerRecipe> recipe;  // null: nothing happens
};

// Values of one type. The context is the application that refnums are to be good for; 0: they stay.
struct CopySourceToDest_DMInstruction final : DataManagerRecipeInstruction {
    explicit CopySourceToDest_DMInstruction(TDImpPtr of, uint64_t forContext = 0)
        : type(std::move(of)), context(forContext) {}
    MgErr Interpret(DataManagerRecipe& recipe) override;
    const TDImpPtr type;
    const uint64_t context;
};
struct CopyConvertNum_DMInstruction final
    : DataManagerRecipeInstruction {  // of any two types that have the same meaning
    CopyConvertNum_DMInstruction(TDImpPtr from, TDImpPtr to)
        : sourceType(std::move(from)), destinationType(std::move(to)) {}
    MgErr Interpret(DataManagerRecipe& recipe) override;
    const TDImpPtr sourceType, destinationType;
};
// Of a number, whose unit has another dimension now: it shows the same as before.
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
struct AllocDefDst_DMInstruction final : DataManagerRecipeInstruction {  // the default value; plain numbers stay
    explicit AllocDefDst_DMInstruction(TDImpPtr of) : type(std::move(of)) {}
    MgErr Interpret(DataManagerRecipe& recipe) override;
    const TDImpPtr type;
};

// Of arrays. The destination gets the sizes of the source, and keeps the elements that it has.
struct SzDstHFrSrcNElts_DMInstruction final : DataManagerRecipeInstruction {
    explicit SzDstHFrSrcNElts_DMInstruction(TDImpPtr of) : arrayType(std::move(of)) {}
    MgErr Interpret(DataManagerRecipe& recipe) override;
    const TDImpPtr arrayType;
};
// The destination has another number of dimensions. What they have in common is in its last ones. It has no elements
// when the source's can't become its own.
struct CallAdjArrDimsSrcToDst_DMInstruction final : DataManagerRecipeInstruction {
    CallAdjArrDimsSrcToDst_DMInstruction(TDImpPtr from, TDImpPtr to)
        : sourceType(std::move(from)), destinationType(std::move(to)) {}
    MgErr Interpret(DataManagerRecipe& recipe) override;
    const TDImpPtr sourceType, destinationType;
};

// What the user has typed into a number becomes its value. Without a source it had the one that is there.
struct TextToNum_DMInstruction final : DataManagerRecipeInstruction {
    TextToNum_DMInstruction(BasicObject* number, TDImpPtr from, TDImpPtr to)
        : control(number), sourceType(std::move(from)), destinationType(std::move(to)) {}
    MgErr Interpret(DataManagerRecipe& recipe) override;
    BasicObject* const control;
    const TDImpPtr sourceType, destinationType;
};
struct CopyPrivateData_DMInstruction final : DataManagerRecipeInstruction {  // what the control keeps beside its value
    CopyPrivateData_DMInstruction(DDO* to, DDO* from) : control(to), source(from) {}
    MgErr Interpret(DataManagerRecipe& recipe) override;
    DDO *const control, *const source;
};
struct UpdateDDOFromData_DMInstruction final : DataManagerRecipeInstruction {  // shows the new value
    explicit UpdateDDOFromData_DMInstruction(BasicObject* shown) : control(shown) {}
    MgErr Interpret(DataManagerRecipe& recipe) override;
    BasicObject* const control;
};
