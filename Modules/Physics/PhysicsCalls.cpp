#include "Modules/Physics/PhysicsCalls.h"

void RegisterPhysicsCalls() {}
