// Undo for the signatures of interfaces' methods. For the UI thread.
#pragma once

class MethodVI;

void BkUpSignature(MethodVI& vi);  // call it before a change
