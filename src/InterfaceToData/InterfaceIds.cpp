// Identifiers of the interfaces that objects answer to the outside.
#include "qxrt/DataInterfaces.h"
#include "wuq_shared/IUnknown.h"

// A const at namespace scope is private to its file unless an earlier declaration says extern.
// Other files can link to these only while a header included above declares them, so a new
// identifier needs its declaration there too.
const InterfaceId IID_IUnknown = kIUnknownId;
// Each identifier is 128 bits, given as 32, 16, 16 and 64. MakeInterfaceId can run at compile
// time, so these values are in place before objects in other files, such as kArray, are set up
// from them when the program starts.
const InterfaceId IID_IQXData = MakeInterfaceId(0x4A4264A2, 0xD5D8, 0x468D, 0x96756F1DF777B295);
const InterfaceId IID_IQXBoolean = MakeInterfaceId(0x7AB091D1, 0x4154, 0x48E2, 0xBF9855CC20335184);
// Arrays in handles and views of arrays both answer this one. It does not tell them apart; their
// class identifiers do.
const InterfaceId IID_IQXArray = MakeInterfaceId(0x5B5E5197, 0x5580, 0x431A, 0xAD739AB7261D394D);
const InterfaceId IID_IQXCluster = MakeInterfaceId(0x5377527D, 0xA5AA, 0x4819, 0x8933ADBF444E9FF4);
const InterfaceId IID_IQXString = MakeInterfaceId(0xC021AE89, 0x68D7, 0x47E9, 0x9ED769D9501C4F24);
const InterfaceId IID_IQXWideString = MakeInterfaceId(0x1880D842, 0xAFEA, 0x49E6, 0x911B6879EA0F8DB7);
const InterfaceId IID_IQXPath = MakeInterfaceId(0xCF1AC521, 0xB134, 0x4B10, 0x904A18254E1A3F11);
const InterfaceId IID_IQXRefnum = MakeInterfaceId(0x811D64D1, 0xEF54, 0x488B, 0xB654C93769D77094);
const InterfaceId IID_IQXVariant = MakeInterfaceId(0xA87F3EDA, 0x5164, 0x41C3, 0x96B6622888E99B41);
const InterfaceId IID_IQXTimestamp = MakeInterfaceId(0x49875119, 0x4A8F, 0x483B, 0xAA2F940843E6A13E);
const InterfaceId IID_IQXAnalogWaveform = MakeInterfaceId(0x6EC4C0C4, 0xF65B, 0x40C6, 0x8DC627FDD8DB342F);
// A value and its type are separate objects, so the descriptors have identifiers of their own from
// here on.
const InterfaceId IID_IQXTypeDescriptor = MakeInterfaceId(0x09A66B9C, 0x3683, 0x4F5C, 0xB4CEB7E428FC3914);
const InterfaceId IID_IQXBooleanTypeDescriptor = MakeInterfaceId(0x234324FE, 0x6E30, 0x4CCA, 0x98F0155793F2C682);
const InterfaceId IID_IQXNumericTypeDescriptor = MakeInterfaceId(0xDA09AD59, 0xF1B8, 0x46B3, 0xABA04B48C98A8AFB);
const InterfaceId IID_IQXArrayTypeDescriptor = MakeInterfaceId(0xC2D6F738, 0xF5B3, 0x4DB1, 0xA1FA5672FDEAF60F);
const InterfaceId IID_IQXStringTypeDescriptor = MakeInterfaceId(0x7B4EF86E, 0xE843, 0x41F4, 0xA4D888A2F2372365);
const InterfaceId IID_IQXClusterTypeDescriptor = MakeInterfaceId(0xFC873D27, 0xAD8E, 0x45DA, 0xBD26E3F42C3D8157);
const InterfaceId IID_IQXRefnumTypeDescriptor = MakeInterfaceId(0x6DF371E9, 0xF3B3, 0x40FC, 0x88C3ED8D58200145);
const InterfaceId IID_IQXPathTypeDescriptor = MakeInterfaceId(0xE7AC20EC, 0x4FDF, 0x47C1, 0x94AA48DDBBCC19C1);
const InterfaceId IID_IQXVariantTypeDescriptor = MakeInterfaceId(0xBD2B3BE4, 0x7893, 0x48DB, 0xBB27E85335955EBB);
const InterfaceId IID_IQXTimestampTypeDescriptor = MakeInterfaceId(0x74254D42, 0x66FC, 0x41DA, 0x9D779C8464680834);
const InterfaceId IID_IQXAnalogWaveformTypeDescriptor = MakeInterfaceId(0x57B7ADE1, 0x0928, 0x4702, 0xB8A265AD5F5D433F);
// Each number type has its own value interface because GetValue and SetValue pass the number
// itself: one byte here, ten for IQXFloatExt. A caller holding the wrong interface would read
// another size or format. Their types share IQXNumericTypeDescriptor, which covers enumerations as
// well.
const InterfaceId IID_IQXInt8 = MakeInterfaceId(0xF3EE3676, 0x1E8E, 0x42C2, 0x8355E4C07D4EB769);
const InterfaceId IID_IQXInt16 = MakeInterfaceId(0x8567DFB4, 0x0D6D, 0x46D0, 0xB87FA5B680D3CD82);
const InterfaceId IID_IQXInt32 = MakeInterfaceId(0x878FCD1E, 0xC70F, 0x4940, 0x8E54461A4D1BB5B3);
const InterfaceId IID_IQXInt64 = MakeInterfaceId(0x0344D202, 0x0F76, 0x4EFB, 0xAD02DEEC0B480E47);
const InterfaceId IID_IQXuInt8 = MakeInterfaceId(0x35CE47F1, 0x7A7A, 0x43C2, 0xA663A6340CD72EBB);
const InterfaceId IID_IQXuInt16 = MakeInterfaceId(0xF1D1B174, 0xCE67, 0x4C6E, 0xADA6064F3F49BA42);
const InterfaceId IID_IQXuInt32 = MakeInterfaceId(0xEDFCFA65, 0x5FE2, 0x45B9, 0xA372467946433E84);
const InterfaceId IID_IQXuInt64 = MakeInterfaceId(0xB173FE84, 0x2CE5, 0x4D23, 0xB1B2DA1F469E2C31);
const InterfaceId IID_IQXFloat32 = MakeInterfaceId(0x947AB4F3, 0x5A0C, 0x491A, 0x9F3E1FFA6CA9B3AF);
const InterfaceId IID_IQXFloat64 = MakeInterfaceId(0x6BA720B2, 0x7641, 0x4657, 0x9A88E4805C07D953);
const InterfaceId IID_IQXFloatExt = MakeInterfaceId(0x35B495A1, 0xEF73, 0x4602, 0xA91E5307EA364870);
const InterfaceId IID_IQXComplex64 = MakeInterfaceId(0xB34B09A6, 0xE681, 0x4B7B, 0xB81F27718A7AC22D);
const InterfaceId IID_IQXComplex128 = MakeInterfaceId(0x29CF50FF, 0x334A, 0x416B, 0x8E624305D724EA74);
const InterfaceId IID_IQXComplexExt = MakeInterfaceId(0x09B41F06, 0x659B, 0x4FB8, 0x8C8C6641FDE83303);
