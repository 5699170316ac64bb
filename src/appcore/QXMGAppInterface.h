// The answers of this engine to the questions of the managers.
#pragma once

class MGAppInterface;
MGAppInterface* GetQXMGAppInterface();  // made on first use; lives until the memory manager stops
