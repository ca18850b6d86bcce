#include "versions/version.h"

// Takes the place of the function in the library.
std::string versions::CurrentVersion() { return "v2.10.0"; }
