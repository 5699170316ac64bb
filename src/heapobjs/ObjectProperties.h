// The properties and methods of panel objects: which classes have them, what programs may do with each, and which
// function handles it. To add one, write that function and a row beside it:
//
//     static uint32_t Pressed(StdBool* control, PropCall& call) { return call.Give(IsBoolTracked(control)); }
//     static constexpr PropRow kRows[] = {
//         {0x6333809, By<Pressed>, kPropBool, kPropStateFlags | kPropReadOnlyFlag},
//         {0x6336800, 0x6336802, By<SizeOfText>},  // a range of ids: the function gets the index within it
//     };
//     static const PropRows gProperties(kBooleanRefClass, kRows);  // a class of typedesc/ObjectClasses.h
//
// Objects have the rows whose functions accept them, so derived classes have the rows of their ancestors. A class's own
// row for an id takes precedence.
#pragma once
#include <cstddef>
#include <cstdint>
#include <type_traits>

#include "heapobjs/PropCall.h"
#include "typedesc/ObjectClasses.h"

enum PropFlags : uint32_t {
    kPropWhileRunning = 0x1,  // can be written, or called, while the VI runs
    kPropNeedsPanel = 0x2,
    kPropNotRemote = 0x8,
    kPropOnUIThread = 0x20,
    kPropOnTargets = 0x10C0,  // on all kinds of targets
    kPropInStrictTypeDefs = 0x200,
    kPropHasRefs = 0x400,  // the value contains references to objects
    kMethodWithoutUndo = 0x800000,
    // The error for writing such a property: 1029, 1043 where only editors may write it, 1058 where it seems to be
    // missing.
    kPropReadOnlyFlag = 0x1000000,
    kPropOfEditors = 0x2000000,
    kPropNotWritten = 0x4000000,

    // Viewers on other machines repeat the method: it changes how the panel looks, and nothing else.
    kMethodForViewers = 0x8000000,
    // Viewers who come later are told what programs have written. Programs choose a plot, a cursor or a scale by its
    // number, and then change it: the property is that number, or belongs to the part that they have chosen.
    kPropChoosesPart = 0x2000,
    kPropOfXScale = 0x4000,
    kPropOfYScale = 0x8000,
    kPropOfPlot = 0x10000,
    kPropOfPlotArea = 0x20000,
    kPropOfCursor = 0x40000,
    kPropOfBus = 0x80000,
    kPropOfThumb = 0x100000,
    kPropPartFlags = 0x1FC000,
    // First they are told what others depend on, since it says what their numbers mean, or which items there are.
    kPropToldFirst = 0x80000000,
    kPropToldSecond = 0xA0000000,
    kPropToldThird = 0xC0000000,
    kPropToldFourth = 0xE0000000,  // all others come next
    kPropToldLast = 0x20000000,

    kPropLookFlags = kPropWhileRunning | kPropNeedsPanel | kPropOnUIThread | kPropOnTargets,
    kPropStateFlags = kPropLookFlags | kPropInStrictTypeDefs,
    kPropRefFlags = kPropStateFlags | kPropHasRefs,
};

// The types of properties, as numbers of compatibility types: typedesc/CompatibilityTypes.h.
enum PropType : int16_t {
    kPropAnyType = -1,  // the caller's type, such as that of the control
    kPropNoData = 0,
    kPropI16 = 2,
    kPropI32 = 3,
    kPropU8 = 5,
    kPropU16 = 6,
    kPropU32 = 7,
    kPropU64 = 8,
    kPropFloat = 9,
    kPropDouble = 10,
    kPropString = 15,
    kPropBool = 16,
    kPropPathType = 17,
    kPropVariant = 21,
    kPropRect = 23,
    kPropPoint = 24,
    kPropTexts = 152,
    kPropWords = 153,
    kPropNumbers = 154,
    kPropPaths = 165,
    // References. In a path, the next id is a property of the class that the reference names.
    kPropGeneric = 33,
    kPropAppRef = 34,
    kPropVIRef = 35,
    kPropProjectRef = 37,
    kPropTargetRef = 38,
    kPropTargetItemRef = 39,
    kPropPanelRef = 48,
    kPropConnectorPaneRef = 49,
    kPropControlRef = 51,
    kPropGObjectRef = 55,
    kPropTextRef = 68,
    kPropNumericTextRef = 72,
    kPropPaneRef = 77,
    kPropDecorationRef = 90,
    kPropScaleRef = 126,
};

struct PropInfo {
    uint32_t first, last;  // the range of ids that share the row
    int16_t type;          // for a method, the type of its result
    uint32_t flags;
    // Some properties limit each other, or are only for the value that the control has just then. Later viewers are told
    // this one instead: an array of such, or a cluster of those with the next ids. 0: none
    uint32_t whole;

    int32_t Turn() const { return int32_t(flags) >> 29; }  // kPropToldFirst has the least one
};

template <class Call>
struct ObjFunction {
    bool (*takes)(const BasicObject& object) = nullptr;
    uint32_t (*answer)(BasicObject& object, uint32_t place, Call& call) = nullptr;  // works as BasicObject::Property
};

template <class Call>
struct ObjRow : PropInfo {
    constexpr ObjRow(uint32_t id, ObjFunction<Call> its, PropFlags besides)
        : ObjRow(id, its, kPropAnyType, kPropLookFlags | besides) {}
    constexpr ObjRow(uint32_t id, ObjFunction<Call> its, int16_t of = kPropAnyType, uint32_t with = kPropLookFlags,
                     uint32_t whole = 0)
        : ObjRow(id, id, its, of, with, whole) {}
    constexpr ObjRow(uint32_t from, uint32_t to, ObjFunction<Call> its, int16_t of = kPropAnyType,
                     uint32_t with = kPropLookFlags, uint32_t whole = 0)
        : PropInfo{from, to, of, with, whole}, function(its) {}
    ObjFunction<Call> function;
};
using PropRow = ObjRow<PropCall>;
using MethodRow = ObjRow<MethodCall>;

template <class Call>
class ObjRows {  // must be static: the rows are registered for good
public:
    template <size_t N>
    ObjRows(int32_t itsClass, const ObjRow<Call> (&its)[N]) : rows(its), count(N), classId(itsClass), next(s_first) {
        s_first = this;
    }
    ObjRows(const ObjRows&) = delete;
    ObjRows& operator=(const ObjRows&) = delete;
    static const ObjRows* First() { return s_first; }

    const ObjRow<Call>* const rows;
    const size_t count;
    const int32_t classId;
    const ObjRows* const next;

private:
    inline static const ObjRows* s_first = nullptr;
};
using PropRows = ObjRows<PropCall>;
using MethodRows = ObjRows<MethodCall>;

// Makes the function for a row from a function of an object and a call, or from a member function. Further parameters
// between these two are given here (By<PartSize, kFramePart, 0>); the last one may be left out, and gets the id's index
// in the row's range.
struct PlaceInRow {
    uint32_t place;
    template <class T>
    constexpr operator T() const {
        return static_cast<T>(place);
    }
};
template <class Object>
bool TakesObject(const BasicObject& object) {
    if constexpr (std::is_same_v<std::remove_const_t<Object>, BasicObject>)
        return true;
    else
        return dynamic_cast<const Object*>(&object);
}
template <auto kFunction, auto... kGiven, class Object, class... Others>
constexpr auto ForRow(uint32_t (*)(Object*, Others...)) {
    using Call = std::remove_reference_t<typename decltype((std::type_identity<Others>(), ...))::type>;
    return ObjFunction<Call>{TakesObject<Object>, [](BasicObject& object, uint32_t place, Call& call) {
                                 auto* const its = static_cast<Object*>(&object);
                                 if constexpr (sizeof...(Others) > sizeof...(kGiven) + 1)
                                     return kFunction(its, kGiven..., PlaceInRow{place}, call);
                                 else
                                     return kFunction(its, kGiven..., call);
                             }};
}
template <auto kMember, class Object, class... Others>
uint32_t CallMember(Object* object, Others... others) {
    return (object->*kMember)(others...);
}
template <auto kFunction, auto... kGiven, class Object, class... Others>
constexpr auto ForRow(uint32_t (Object::*)(Others...)) {
    return ForRow<CallMember<kFunction, Object, Others...>, kGiven...>(CallMember<kFunction, Object, Others...>);
}
template <auto kFunction, auto... kGiven>
inline constexpr auto By = ForRow<kFunction, kGiven...>(kFunction);

// A parameter of a method, or the room for a result. No data: it isn't wired, or an older caller doesn't know it.
inline QXDataPtr ParameterOf(const MethodCall& call, int32_t i) {
    return i < call.count ? QXDataPtr{call.parameters[i].type, call.parameters[i].data} : QXDataPtr();
}

// Rows for properties and methods that only editors have, or that don't exist here.
template <MgErr kError>
uint32_t RefuseProperty(BasicObject*, PropCall& call) {
    return call.Fail(kError);
}
template <MgErr kError>
uint32_t RefuseMethod(BasicObject*, MethodCall& call) {
    return call.Fail(kError);
}
template <MgErr kError>
inline constexpr auto Refuse = By<RefuseProperty<kError>>;
template <MgErr kError>
inline constexpr auto RefuseCall = By<RefuseMethod<kError>>;

constexpr int32_t kMostPropPathIds = 10;
// Ids that not only their rows name.
constexpr uint32_t kRevealMethod = 0x632A401, kKeyFocusProperty = 0x6332002, kTextOfLabel = 0x632D800;
constexpr uint32_t kTextsOfButton = 0x6333804, kNamesOfItems = 0x633C807;

// Describes a property; null when neither the class nor its ancestors have it. With a path, describes the last id, and
// the class is that of the object at which the path begins.
const PropInfo* QXObjClassPropertyInfo(int32_t classId, uint32_t id, const PropPath* path = nullptr);
const PropInfo* QXObjClassMethodInfo(int32_t classId, uint32_t id);
const PropInfo* QXObjFindPropertyInfoById(uint32_t id);  // finds the id in any class
const PropInfo* QXObjFindMethodInfoById(uint32_t id);
// Answers the last id of a path, and sets *classId to the class that has it. UINT32_MAX when a step leads nowhere.
uint32_t QXObjResolvePropertyPath(int32_t* classId, const PropPath& path);
// The flags of a property. All bits are set when neither the class nor the entry describes it.
uint64_t QXObjPropEltFlags(int32_t classId, const PropEntry& entry);
