// The arrow from a comment to the object that it is about, its host.
#pragma once

class BasicObject;

BasicObject* AttachmentGetHost(const BasicObject* attachment);       // null when it has none
void AttachmentSetHost(BasicObject* attachment, BasicObject* host);  // registers it with the attachment storage
