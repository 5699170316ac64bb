// The documents that help the user. They are known by numbers; a topic is a place in one. For the UI thread.
#pragma once
#include "mgcore/MgTypes.h"

bool HelpDocumentExists(int32_t document);
MgErr OpenHelpTopic(int32_t document, const char* topic);
