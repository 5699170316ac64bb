// The words of the files in which projects and libraries are saved:
//
//     <?xml version='1.0' encoding='UTF-8'?>
//     <Project Type="Project" QXVersion="22308000">
//     	<Property Name="Count" Type="Int">3</Property>
//     	<Item Name="Main.vi" Type="VI" URL="../Main.vi"/>
//     </Project>
//
// All text is UTF-8. Where letter case is ignored, that holds for ASCII letters, whatever the locale: a file means the
// same everywhere.
#pragma once
#include <string>
#include <string_view>

#include "mgcore/QXGuid.h"

enum ItemKind : uint32_t {  // the kind of an element
    kInvalidItem = 0,       // an unknown name
    kProjectItem = 1,
    kLibraryItem = 2,
    kEntryItem = 3,
    kPropertyElement = 4,  // a property of the element around it
    kClassItem = 5,
    kDIderedaItem = 6,
    kDAzavItem = 7,
    kStatechartItem = 8,
    kNewLibraryItem = 9,  // a library that was made in memory
};
const char* GetElementName(ItemKind kind);
ItemKind GetElementKind(std::string_view name);

enum qxProjectPropType : uint32_t {
    kNoProp = 0,
    kStrProp = 1,
    kIntProp = 2,
    kBinProp = 3,
    kRefProp = 4,  // refers to another element of the document
    kDblProp = 5,
    kUIntProp = 6,
    kBoolProp = 7,
    kXmlProp = 8,
    kPathProp = 9,
    kPathRelProp = 10,  // a path that is saved relative to the document
};
const char* GetPropertyTypeName(qxProjectPropType type);
// Compares only the first letters, since older releases wrote other endings; kNoProp for an unknown word.
qxProjectPropType GetPropertyTypeOf(std::string_view word);

int32_t CompareNames(std::string_view a, std::string_view b);  // ignores letter case; below 0, 0 or above
inline bool SameName(std::string_view a, std::string_view b) {
    return a.size() == b.size() && !CompareNames(a, b);
}
struct NameLess {
    using is_transparent = void;
    bool operator()(std::string_view a, std::string_view b) const { return CompareNames(a, b) < 0; }
};

// Characters that must be escaped. A reader would turn CR into LF, and other white space in attributes into blanks.
constexpr std::string_view kContentEscapes = "&<>\r";
constexpr std::string_view kAttributeEscapes = "&<>'\"\t\n\r";
constexpr std::string_view kInnerAttributeEscapes = "&<>\"\t\n\r";  // for attributes of elements within a property
void AppendEscaped(std::string* out, std::string_view text, std::string_view escapes);

// Writes a GUID in braces, with capital letters.
std::string GuidToBracedText(const QXGuidType& guid);
bool BracedTextToGuid(std::string_view text, QXGuidType* guid);

// Who needs a password to change a library signs it: behind its text stands the digest of it, without the line ends, as
// "<?sig 0123456789abcdef0123456789abcdef?>". Some end in ">" alone, which no XML parser takes. Answers the digits and
// leaves what stands before them; without a signature it is empty.
std::string_view TakeOffSignature(std::string_view* text);

// One step of the path that leads from the root to an element: "/Folder/a\/b". Siblings of one name have the long form.
std::string MakePathStep(const std::string& name, const std::string* type);  // type null: the short form
struct PathStep {
    std::string name, type;
    bool hasType;
};
PathStep ReadPathStep(std::string_view step);  // removes the escapes of slashes
