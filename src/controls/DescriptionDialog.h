#pragma once

class DDO;

// Shows what its author has written about a control. Where the panel is edited, the user can change it. For the UI
// thread.
void EditDescriptionAndTip(DDO* control);
