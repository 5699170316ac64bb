// Settings in the folder of a class's property: the names by which programs know the property.
#pragma once

constexpr char kPropertyShortName[] = "ZD.ClassItem.Property.ShortName";
constexpr char kPropertyLongName[] = "ZD.ClassItem.Property.LongName";
// The same for a property of a control that a library makes.
constexpr char kPropertyNodeName[] = "ZD.LibItem.Prop.Localized.LongName";
