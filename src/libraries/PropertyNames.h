// What the folder of a class's property has saved: the names by which programs know it.
#pragma once

constexpr char kPropertyShortName[] = "ZD.ClassItem.Property.ShortName";
constexpr char kPropertyLongName[] = "ZD.ClassItem.Property.LongName";
constexpr char kPropertyNodeName[] = "ZD.LibItem.Prop.Localized.LongName";  // the same of a control's library
