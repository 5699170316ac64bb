// Asks for the format and the destination of a control's picture, and makes it. For the UI thread.
#pragma once

class BasicObject;

void ShowExportImageDialog(BasicObject* control);
