// What the libraries of controls ask of the floors above.
#pragma once
#include <memory>
#include <string>

class BasicObject;
class LinkIdentity;
class OMClass;
class XCtlInterfaceLinkObj;

// References to the library's controls have a class as long as somebody holds this. Null when no class can be made.
std::shared_ptr<const OMClass> RegisterOMClass(const LinkIdentity& library, const std::string& fileName,
                                               const std::string& displayName);

// An object of a panel has found the library that makes it, or has lost it: null. The object may be of any class: a
// file names it.
void SetInterfaceOfObject(BasicObject& object, XCtlInterfaceLinkObj* library);
