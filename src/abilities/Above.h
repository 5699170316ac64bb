// What the libraries of controls ask of the floors above.
#pragma once

class BasicObject;
class XCtlInterfaceLinkObj;

// An object of a panel has found the library that makes it, or has lost it: null. The object may be of any class: a
// file names it.
void SetInterfaceOfObject(BasicObject& object, XCtlInterfaceLinkObj* library);
