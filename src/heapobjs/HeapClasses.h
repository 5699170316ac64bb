// The classes of heap objects, by the numbers that saved panels have for them. Every class registers itself while the
// library is loaded, in the source where its functions are:
//
//     static HeapClassRegistration<Part> gPartClass(201, "Part", 312, "None");
#pragma once
#include <new>

#include "mgcore/MgTypes.h"

class BasicObject;

constexpr int32_t kHeapClasses = 406;

// The classes that the code asks for by number. Files contain the numbers: never change them.
enum HeapClassId : int32_t {
    kGenericClass = 6,
    kListClass = 7,
    kCosmeticClass = 9,
    kLabelClass = 10,
    kMultiCosmeticClass = 11,
    kBigMultiCosmeticClass = 12,
    kMultiLabelClass = 13,
    kBigMultiLabelClass = 14,
    kFPDCOClass = 18,
    kFrontPanelClass = 76,
    kDDOClass = 77,
    kBooleanClass = 79,
    kNumericClass = 80,
    kStringClass = 81,
    kArrayClass = 82,
    kClusterClass = 83,
    kRefNumClass = 85,
    kColorBoxClass = 86,
    kRingClass = 87,
    kSlideClass = 88,
    kKnobClass = 89,
    kPathClass = 91,
    kGraphClass = 94,
    kPictureClass = 95,
    kTypeDefClass = 100,
    kAnnexClass = 104,
    kListboxClass = 105,
    kCrossListClass = 124,
    kExtensionClass = 126,
    kConnectorPaneClass = 127,
    kScaleClass = 143,
    kTagClass = 148,
    kSelectLabelClass = 149,
    kGrouperClass = 172,
    kActiveXContainerClass = 175,
    kComboBoxClass = 181,
    kMeasurementClass = 184,
    kStringListClass = 193,
    kTabControlClass = 195,
    kPageClass = 199,
    kTabArrayClass = 200,
    kPartClass = 201,
    kSubPanelClass = 207,
    kGridClass = 210,
    kTimeStampClass = 223,
    kNumericLabelClass = 224,
    kTableControlClass = 225,
    kDigitalTableClass = 226,
    kListboxControlClass = 230,
    kTreeClass = 231,
    kBaseTableClass = 233,
    kBaseListboxClass = 234,
    kRadioButtonsClass = 239,
    kDIderedaClass = 258,
    kObjectRefClass = 268,
    kBaseRefNumClass = 270,
    kPaneClass = 284,
    kSplitterClass = 285,
    kScrollbarClass = 297,
    kBasicObjectClass = 312,
    kTernaryClass = 332,
    kAttachmentClass = 375,
    kCollectionClass = 402,
};

struct HeapClass {
    int32_t id;
    const char* name;
    int32_t parent;                    // the class from which it is derived; -1: none
    size_t size;                       // the size of an object; lists and texts grow beyond it
    uint32_t kind;                     // 'DDO ', 'COSM', 'GNRC', 'LIST', 'DCO ', 'FPSC', 'BKUP' or 'None'
    BasicObject* (*make)(void* room);  // makes an object in the given room; null for a class without objects
    void (*retype)(BasicObject*);      // turns an object, with its data, into one of this class; mostly null
};

void RegisterHeapClass(const HeapClass* heapClass);  // keeps the pointer; replaces a class with the same number
const HeapClass* HeapClassById(int32_t id);          // null for an unknown number
const HeapClass* HeapClassByName(ConstPStr name);    // the first class of that name, or null
bool ClassIdIsKindOf(int32_t id, int32_t ancestor);  // also true for the same class

// Remembers the answers of ClassIdIsKindOf, since mouse events and redraws ask all the time.
enum Kinship : uint8_t { kNotAsked, kIsKind, kIsNoKind };
extern Kinship gKinship[kHeapClasses][kHeapClasses];

template <class T>
class HeapClassRegistration {
public:
    HeapClassRegistration(int32_t id, const char* name, int32_t parent, const char (&kind)[5],
                          void (*retype)(BasicObject*) = nullptr)
        : m_class{id, name, parent, sizeof(T), FourCC(kind), Make, retype} {
        static_assert(alignof(T) <= 8);
        RegisterHeapClass(&m_class);
    }

private:
    static BasicObject* Make(void* room) { return new (room) T(); }  // fields without an initializer are zero
    const HeapClass m_class;
};
