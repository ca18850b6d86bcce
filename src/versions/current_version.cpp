#include "versions/version.h"

// Alone in this file: only it is compiled anew for another version, and the tests link another one.
std::string versions::CurrentVersion() { return "v" QUENRIFT_VERSION; }
