// A name for this process in a folder for temporary files. Processes of containers that share the folder may have the
// same number.
#pragma once
#include <string>

std::string ProcessMark();  // "1234", in a container "1234-4026532210"
