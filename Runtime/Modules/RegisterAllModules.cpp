#include "Runtime/Modules/RegisterAllModules.h"

// Provisional: the list of modules is missing.
void RegisterAllModules() {}
