// Names this process in a folder for temporary files. Containers that share one have the same process numbers.
#pragma once
#include <string>

std::string ProcessMark();  // "1234", in a container "1234-4026532210"
