// What the libraries of controls ask of the layers above them.
#pragma once
#include <memory>
#include <string>

class BasicObject;
class LinkIdentity;
class OMClass;
class XCtlInterfaceLinkObj;

// Gives references to the library's controls a class, as long as somebody holds the result. Null when no class can be
// made.
std::shared_ptr<const OMClass> RegisterOMClass(const LinkIdentity& library, const std::string& fileName,
                                               const std::string& displayName);

// Tells a panel's object which library makes it from now on; null: none any more. The object may be of any class, since
// a file names it.
void SetInterfaceOfObject(BasicObject& object, XCtlInterfaceLinkObj* library);
